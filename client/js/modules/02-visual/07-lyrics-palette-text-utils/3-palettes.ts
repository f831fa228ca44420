// The palette in force on the stage: built from a colour so that text always reads bright and saturated, overlaid with
// the user's highlight and glow, and blended in. Owns the one running blend.

/** Hue, saturation and lightness, 0..1. */
interface HslColor {
  h: number;
  s: number;
  l: number;
}

interface LyricTextTone extends HslColor {
  neutral: boolean;
  sampledBright: boolean;
}

/** What is known of the whole cover besides the colour that was picked from it. */
interface LyricCoverMeasures {
  avgChroma?: number;
  maxChroma?: number;
  /** Share of pixels with colour in them. */
  colorfulRatio?: number;
  monochrome?: boolean;
}

/** For covers without a colour to use. */
const silverBlueLyricPalette: LyricPalette = { primary: '#d8f1ff', secondary: '#9db8cf', highlight: '#eef7ff' };

/** The frame request of the running blend. */
var lyricPaletteTween: { frame: number } | null = null;

/** Raises a colour to the saturation and lightness at which it carries as text; greys stay grey. */
function lyricHighImpactTextHsl(
  hsl: HslColor | null | undefined,
  opts: { avgL?: number; sampledBright?: boolean; minS?: number } = {},
): LyricTextTone {
  const { h, s, l } = hsl ?? { h: 0.52, s: 0.72, l: 0.72 };
  const minS = opts.minS ?? 0.88;
  const neutral = s < 0.035;
  const sampledBright = l >= 0.62 || (opts.avgL ?? l) >= 0.64 || opts.sampledBright === true;
  return {
    h,
    s: neutral ? 0 : Math.min(1, Math.max(sampledBright ? s : s * 1.2, minS)),
    l: sampledBright ? Math.min(0.94, Math.max(l, 0.7)) : Math.min(0.9, Math.max(l + 0.3, 0.74)),
    neutral,
    sampledBright,
  };
}

/** A whole palette around one colour. */
function lyricPaletteFromHex(hex?: string | null): LyricPalette {
  const { r, g, b } = hexToRgb(hex);
  const tone = lyricHighImpactTextHsl(rgbToHsl(r, g, b), { minS: 0.86 });
  return {
    primary: lyricToneCss(tone, 0, 1, 0, tone.l),
    secondary: lyricToneCss(tone, 0.055, 0.92, 0.8, clampRange(tone.l - 0.1, 0.58, 0.86)),
    highlight: lyricToneCss(tone, 0.018, 0.82, 0.74, clampRange(tone.l + 0.12, 0.8, 0.96)),
  };
}

/** The palette for a colour sampled from a cover; covers that are too dark or too grey get the silver-blue one. */
function lyricTextPaletteFromHsl(
  hsl: HslColor | null | undefined,
  avgL: number,
  chroma: number,
  opts: LyricCoverMeasures = {},
): LyricPalette {
  const source = hsl ?? { h: 0.52, s: 0, l: 0.7 };
  chroma = Number(chroma) || 0;
  const { avgChroma = chroma, maxChroma = chroma, colorfulRatio = chroma > 0.055 ? 1 : 0, monochrome } = opts;
  const isColorless =
    monochrome || chroma < 0.055 || avgChroma < 0.026 || maxChroma < 0.095 || colorfulRatio < 0.014 || source.s < 0.06;
  // Reds and purples of a dark cover turn to neon when they are lifted.
  const isDarkRed = avgL < 0.3 && (source.h < 0.06 || source.h > 0.75);
  if (isColorless || avgL < 0.16 || isDarkRed) return { ...silverBlueLyricPalette };

  const tone = lyricHighImpactTextHsl(source, { avgL, minS: 0.9 });
  return {
    primary: lyricToneCss(tone, 0, 1, 0, tone.l),
    secondary: lyricToneCss(tone, 0.08, 0.9, 0.78, clampRange(tone.l - 0.1, 0.58, 0.86)),
    highlight: lyricToneCss(tone, 0.03, 0.82, 0.72, clampRange(tone.l + 0.12, 0.8, 0.96)),
  };
}

/** A relative of the tone, with its hue turned and its saturation scaled but no lower than `minS`. */
function lyricToneCss(tone: LyricTextTone, turn: number, scaleS: number, minS: number, l: number): string {
  const s = tone.neutral ? 0 : Math.min(1, Math.max(tone.s * scaleS, minS));
  return rgbCss(hslToRgb((tone.h + turn) % 1, s, l));
}

/** The palette with the user's highlight and glow laid over it. */
function effectiveLyricPalette(pal?: Partial<LyricPalette> | null): LyricPalette & { glowColor: string } {
  const source: Partial<LyricPalette> = pal ?? stageLyrics.coverPalette ?? stageLyrics.palette ?? {};
  const secondary = source.secondary || '#9cffdf';
  const effective = {
    primary: source.primary || defaultLyricColor,
    secondary,
    highlight: source.highlight || '#eef7ff',
    glowColor: secondary,
  };
  const isGlowLinked = fx.lyricGlowLinked !== false;
  if (fx.lyricHighlightMode === 'custom') {
    const custom = lyricPaletteFromHex(fx.lyricHighlightColor);
    effective.highlight = custom.primary;
    if (isGlowLinked) effective.glowColor = custom.secondary;
  }
  if (!isGlowLinked) effective.glowColor = lyricPaletteFromHex(fx.lyricGlowColor || fxDefaults.lyricGlowColor).primary;
  return effective;
}

/** Puts the colours that the settings choose on the stage: the user's own, else the cover's. */
function applySavedLyricPaletteState(): void {
  if (!stageLyrics) return;
  setStageLyricPalette(currentLyricPaletteSource());
  updateLyricColorControls();
  updateLyricHighlightControls();
  updateLyricGlowControls();
}

/** Makes a palette the one in force, blended in over `durationMs` where lyrics can be seen. */
function setStageLyricPalette(
  pal?: Partial<LyricPalette> | null,
  opts: { immediate?: boolean; durationMs?: number; label?: string } = {},
): void {
  const target = effectiveLyricPalette(pal);
  const from = effectiveLyricPalette(stageLyrics.palette ?? target);
  const wantedMs = Number(opts.durationMs ?? 520);
  const isHidden = isHiddenForBackgroundOptimization() || isDeepBackgroundMode();
  const isShown = !!stageLyrics.current || stageLyrics.outgoing.length > 0;

  if (lyricPaletteTween) cancelAnimationFrame(lyricPaletteTween.frame);
  lyricPaletteTween = null;
  if (opts.immediate || isHidden || !isShown || wantedMs <= 1) {
    applyStageLyricPaletteNow(target);
    return;
  }

  const start = performance.now();
  const durationMs = clampRange(wantedMs, 120, 1200);
  const tween = (lyricPaletteTween = { frame: requestAnimationFrame(step) });

  function step() {
    const share = clamp01((performance.now() - start) / durationMs);
    if (share < 1) {
      tween.frame = requestAnimationFrame(step);
      applyStageLyricPaletteNow(mixStageLyricPalette(from, target, visualEase(share)));
    } else {
      lyricPaletteTween = null;
      applyStageLyricPaletteNow(target);
    }
  }
}

function mixStageLyricPalette(from: LyricPalette, to: LyricPalette, t: number): LyricPalette {
  return {
    primary: lerpStageLyricPaletteColor(from.primary, to.primary, t, defaultLyricColor, 0.38),
    secondary: lerpStageLyricPaletteColor(from.secondary, to.secondary, t, '#9cffdf', 0.36),
    highlight: lerpStageLyricPaletteColor(from.highlight, to.highlight, t, '#fff0b8', 0.48),
    glowColor: lerpStageLyricPaletteColor(
      from.glowColor || from.secondary,
      to.glowColor || to.secondary,
      t,
      '#9cffdf',
      0.36,
    ),
  };
}

function lerpStageLyricPaletteColor(
  fromCss: string,
  toCss: string,
  t: number,
  fallback?: string,
  minLum?: number,
): string {
  const to = lyricThreeColor(toCss, fallback, minLum);
  return `#${lyricThreeColor(fromCss, fallback, minLum)
    .lerp(to, clamp01(Number(t) || 0))
    .getHexString()}`;
}

/** Sets the palette in force and repaints everything on stage that follows it. */
function applyStageLyricPaletteNow(pal: LyricPalette): void {
  stageLyrics.palette = pal;
  lyricSunColor.copy(lyricStageGlowThreeColor(pal, '#ffe6a4', 0.44));
  lyricSunHotColor.copy(lyricStageGlowThreeColor(pal, '#fff4cc', 0.54));
  applyLyricPaletteToMesh(stageLyrics.current);
  for (const mesh of stageLyrics.outgoing) applyLyricPaletteToMesh(mesh);
  applyLyricPaletteToMesh(stageLyricPrewarm?.mesh);
  syncSkullParticleColors();
}
