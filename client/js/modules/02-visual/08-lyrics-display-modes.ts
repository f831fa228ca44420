// What the user has chosen for the lyrics on stage: how many lines and which translations show, where each row stands on
// the song's track, and how lines move.

/** Numbers of a way to move, before the user's softness. */
type LyricMotionNumbers = [
  enter: number,
  exit: number,
  slide: number,
  easing: number,
  contextDrift: number,
  edgeBoost: number,
  sweep: number,
  shimmer: number,
  glowLift: number,
  floatAmp: number,
];

/** How lines move, in the user's style and softness. */
interface LyricMotionProfile {
  style: LyricMotionStyle;
  /** Seconds that a line takes to appear and to leave, and the way it goes meanwhile. */
  enter: number;
  exit: number;
  slide: number;
  /** Share of the way that the shown progress moves in every update. */
  progressEase: number;
  contextDrift: number;
  edgeBoost: number;
  sweep: number;
  shimmer: number;
  glitch: number;
  glitchSlice: number;
  glitchChroma: number;
  glitchRate: number;
  glitchJitter: number;
  glitchCameraBind: boolean;
  glowLift: number;
  floatAmp: number;
}

/** Lines that each mode shows; "custom" leaves their number to the user. */
const lyricDisplayLineCounts = { single: 1, dual: 2, triple: 3, cinema: 5 };
/** The fewest lines that a raster is laid out for. */
const STAGE_LYRIC_MAX_LINES = 1;
const lyricMotionNumbers: Record<LyricMotionStyle, LyricMotionNumbers> = {
  glass: [0.62, 0.52, 0.38, 0.9, 0.066, 1.18, 0.72, 0.22, 1, 1],
  smooth: [0.72, 0.62, 0.24, 0.72, 0.03, 0.62, 0.18, 0.05, 0.74, 0.55],
  float: [0.86, 0.76, 0.54, 0.66, 0.12, 1.04, 0.36, 0.14, 1.16, 1.45],
  quick: [0.36, 0.32, 0.22, 1.34, 0.034, 0.7, 0.28, 0.1, 0.86, 0.62],
  shine: [0.5, 0.44, 0.34, 1.02, 0.052, 1.42, 1.22, 0.34, 1.3, 0.82],
  glitch: [0.4, 0.36, 0.3, 1.24, 0.035, 1.18, 0.54, 0.28, 1.08, 0.7],
};

/**
 * Where the lines of a song stand on its track, as far as anybody has asked. Good for these lyrics and distances only.
 */
var lyricPrimaryVirtualPrefixCache = { lines: lyricsLines, primaryStep: 0, contextStep: 0, values: [0] };

// ---- Lines shown ----

/** Lines without their translations. */
function lyricDisplayLineCountForMode(mode: unknown): number {
  const known = normalizeLyricDisplayMode(mode);
  return known === 'custom' ? lyricCustomLineCountValue() : lyricDisplayLineCounts[known];
}

/** The lines shown, top to bottom, counted from the current one. */
function lyricDisplayOffsetsForMode(mode: unknown): number[] {
  const above = lyricDisplayLinesAbove(mode);
  return Array.from({ length: lyricDisplayLineCountForMode(mode) }, (_, i) => i - above);
}

/** How many of them stand above the current one. */
function lyricDisplayLinesAbove(mode: unknown): number {
  return mode === 'dual' ? 0 : Math.floor(lyricDisplayLineCountForMode(mode) / 2);
}

// ---- Settings ----

/** A numeric setting within its range, its default where it holds no number. */
function lyricSettingValue(key: FxNumberKey, min: number, max: number): number {
  return layoutNumber(fx[key] ?? fxDefaults[key], fxDefaults[key], min, max);
}

/** The user's own number of lines. These readers give settings in their range. */
function lyricCustomLineCountValue(): number {
  return Math.round(lyricSettingValue('lyricCustomLineCount', 1, 10));
}

/** Of the lines around the current one. */
function lyricContextOpacityValue(): number {
  return lyricSettingValue('lyricContextOpacity', 0.25, 1);
}

/** How far the lines around the current one stand apart. */
function lyricContextSpreadValue(): number {
  return lyricSettingValue('lyricContextSpread', 0.6, 2.4);
}

/** From a line to its translation, as the user sets it. */
function lyricTranslationGapValue(): number {
  return lyricSettingValue('lyricTranslationGap', 0.28, 2.2);
}

/** A translation's size, the line's own being 1. */
function lyricTranslationScaleValue(): number {
  return lyricSettingValue('lyricTranslationScale', 0.46, 1.12);
}

/** 0.2 to 1, while its line is sung. */
function lyricTranslationOpacityValue(): number {
  return lyricSettingValue('lyricTranslationOpacity', 0.2, 1);
}

/** How much the upper and lower lines fade. */
function lyricEdgeFadeValue(): number {
  return lyricSettingValue('lyricEdgeFade', 0, 1);
}

/** 0 while the glow is off. */
function lyricGlowStrengthValue(): number {
  return fx.lyricGlow ? lyricSettingValue('lyricGlowStrength', 0, 0.85) : 0;
}

function lyricMotionSoftnessValue(): number {
  return lyricSettingValue('lyricMotionSoftness', 0.15, 1.2);
}

function lyricGlitchIntensityValue(): number {
  return lyricSettingValue('lyricGlitchIntensity', 0, 1.5);
}

function lyricGlitchSliceValue(): number {
  return lyricSettingValue('lyricGlitchSlice', 0, 1.4);
}

function lyricGlitchChromaValue(): number {
  return lyricSettingValue('lyricGlitchChroma', 0, 1.6);
}

function lyricGlitchRateValue(): number {
  return lyricSettingValue('lyricGlitchRate', 0.45, 2.2);
}

function lyricGlitchJitterValue(): number {
  return lyricSettingValue('lyricGlitchJitter', 0, 1.8);
}

// ---- Places on the track, in row slots ----

/** Whether the track keeps room for translations. */
function lyricTranslationLayoutActive(): boolean {
  return normalizeLyricTranslationMode(fx.lyricTranslationMode) !== 'off';
}

/** From a line to its translation. */
function lyricTranslationVisualGapValue(): number {
  const size = Math.max(0, lyricTranslationScaleValue() - 0.66);
  return clampRange(0.98 + 0.36 * (lyricTranslationGapValue() - 0.28) + 0.12 * size, 0.92, 2.2);
}

/** From a line to the next one, with a translation between them. */
function lyricPrimarySlotStepValue(): number {
  if (!lyricTranslationLayoutActive()) return 1;
  return clampRange(lyricTranslationVisualGapValue() + 0.82 + 0.14 * lyricTranslationScaleValue(), 1.78, 2.88);
}

/** The same without a translation, while others have one. */
function lyricContextSlotStepValue(): number {
  return clampRange(1.04 + 0.1 * (lyricContextSpreadValue() - 1), 0.96, 1.24);
}

/** Whether the line has text in the second language. */
function lyricLineHasTranslationAt(index: number): boolean {
  if (!lyricTranslationLayoutActive()) return false;
  const line = lyricsLines[Math.max(0, Math.round(index) || 0)];
  return !!normalizeLyricTranslationText(line?.translation);
}

function lyricLineSlotStepValue(index: number): number {
  if (!lyricTranslationLayoutActive()) return 1;
  const n = Math.round(index) || 0;
  const hasTranslation = lyricLineHasTranslationAt(n) || (n >= 0 && lyricLineHasTranslationAt(n + 1));
  return hasTranslation ? lyricPrimarySlotStepValue() : lyricContextSlotStepValue();
}

/** Where a line stands on the song's track, in row slots: translations need room, too. */
function lyricPrimaryVirtualIndex(index: number): number {
  const n = Number.isFinite(index) ? Math.round(index) || 0 : 0;
  if (!n || !lyricTranslationLayoutActive()) return n;
  const primaryStep = lyricPrimarySlotStepValue();
  if (n < 0) return n * primaryStep;

  const contextStep = lyricContextSlotStepValue();
  let cache = lyricPrimaryVirtualPrefixCache;
  if (cache.lines !== lyricsLines || cache.primaryStep !== primaryStep || cache.contextStep !== contextStep) {
    cache = lyricPrimaryVirtualPrefixCache = { lines: lyricsLines, primaryStep, contextStep, values: [0] };
  }
  const { values } = cache;
  while (values.length <= n) values.push(values[values.length - 1] + lyricLineSlotStepValue(values.length - 1));
  return values[n];
}

/** Where a line's translation stands on the track, in row slots. */
function lyricTranslationVirtualIndex(parentIndex: number): number {
  return lyricPrimaryVirtualIndex(parentIndex) + lyricTranslationVisualGapValue();
}

// ---- Motion ----

/** The one in force. */
function lyricMotionProfile(): LyricMotionProfile {
  const style = normalizeLyricMotionStyle(fx.lyricMotionStyle);
  const soft = lyricMotionSoftnessValue();
  const [enter, exit, slide, easing, contextDrift, edgeBoost, sweep, shimmer, glowLift, floatAmp] =
    lyricMotionNumbers[style];
  // Word timings are followed more closely.
  const progressEase = ((lyricsHasNativeKaraoke ? 0.34 : 0.18) * easing) / clampRange(soft, 0.35, 1.2);
  const glitches = style === 'glitch';
  const glitch = glitches ? lyricGlitchIntensityValue() : 0;
  return {
    style,
    enter: enter * soft,
    exit: exit * soft,
    slide: slide * clampRange(0.8 + 0.35 * soft, 0.75, 1.28),
    progressEase: clampRange(progressEase, 0.08, 0.72),
    contextDrift,
    edgeBoost,
    sweep,
    shimmer,
    glitch,
    glitchSlice: glitches ? lyricGlitchSliceValue() : 0,
    glitchChroma: glitches ? lyricGlitchChromaValue() : 0,
    glitchRate: glitches ? lyricGlitchRateValue() : 1,
    glitchJitter: glitches ? lyricGlitchJitterValue() : 0,
    glitchCameraBind: glitches && !!fx.lyricGlitchCameraBind,
    glowLift: glowLift + 0.1 * glitch,
    floatAmp,
  };
}
