// Valid values of single settings, from whatever was stored or asked for, and the sizes that follow from them.

// How many lines of lyrics the stage shows, which of them with a translation, and how they move.
const STAGE_LYRIC_DISPLAY_MODES = ['single', 'dual', 'triple', 'cinema', 'custom'] as const;
const STAGE_LYRIC_TRANSLATION_MODES = ['off', 'current', 'dual', 'multi'] as const;
const STAGE_LYRIC_MOTION_STYLES = ['glass', 'smooth', 'float', 'quick', 'shine', 'glitch'] as const;

type LyricDisplayMode = (typeof STAGE_LYRIC_DISPLAY_MODES)[number];
type LyricTranslationMode = (typeof STAGE_LYRIC_TRANSLATION_MODES)[number];
type LyricMotionStyle = (typeof STAGE_LYRIC_MOTION_STYLES)[number];
/** What happens while nobody looks: the player decides, goes on as ever, or gives its memory back. */
type PerformanceBackgroundMode = 'auto' | 'keep' | 'release';
/** Decides pixel ratio and frame rates, from the most thrifty to the finest. */
type PerformanceQuality = 'eco' | 'balanced' | 'high' | 'ultra';
/** "vsync" draws every frame of the display; so does "adaptive", by an older name. A number is a cap. */
type ForegroundFpsMode = 'vsync' | 'adaptive' | '45' | '60' | '75' | '90' | '120';
/** Where the playlist cards stand: nowhere, beside the scene, or as its subject. */
type ShelfMode = 'off' | 'side' | 'stage';
/** Whether the camera turns to the shelf. */
type ShelfCameraMode = 'dynamic' | 'static';
/** Whether the side shelf comes with the pointer or is always there. */
type ShelfPresence = 'auto' | 'always';

/** The value when it is one of the texts listed, else `otherwise`. */
function oneOf<const T extends string>(value: unknown, choices: readonly T[], otherwise: T): T {
  return choices.find(choice => choice === String(value)) ?? otherwise;
}

/** Anything unknown means "single". */
function normalizeLyricDisplayMode(mode: unknown): LyricDisplayMode {
  return oneOf(mode, STAGE_LYRIC_DISPLAY_MODES, 'single');
}

/** Anything unknown means "off". */
function normalizeLyricTranslationMode(mode: unknown): LyricTranslationMode {
  return oneOf(mode, STAGE_LYRIC_TRANSLATION_MODES, 'off');
}

/** Anything unknown means "float". */
function normalizeLyricMotionStyle(style: unknown): LyricMotionStyle {
  return oneOf(style, STAGE_LYRIC_MOTION_STYLES, 'float');
}

/** A built-in font, or "custom:" and the id of an imported one that is still there. */
function normalizeLyricFontKey(value: unknown): string {
  const key = String(value || 'sans');
  const builtIn = 'sans hei song bold-song stone-song kai-song serif-en gothic editorial humanist round mono display';
  const known = builtIn.split(' ').includes(key) || customLyricFonts?.some(font => key === `custom:${font.id}`);
  return known ? key : 'sans';
}

/** Raster multiplier 1..4; older settings stored 1.25 and 1.5 for 2 and 4. */
function normalizeLyricTextureClarity(v: unknown): number {
  const n = layoutNumber(v, 1, -Infinity, Infinity);
  if (Math.abs(n - 1.25) <= 0.001) return 2;
  if (Math.abs(n - 1.5) <= 0.001) return 4;
  return clampRange(Math.round(n), 1, 4);
}

/** 0.75..1.55; decides how many particles the cover has. */
function normalizeCoverResolution(v: unknown): number {
  return clampRange(Number(v) || 1, 0.75, 1.55);
}

/** Side of the cover particle grid: odd, so that one particle sits in the middle. */
function coverParticleGridForResolution(v: unknown): number {
  const side = clampRange(Math.round(118 * normalizeCoverResolution(v)), 88, 183);
  return side % 2 ? side : side + 1;
}

/** For the console: "119x119". */
function coverParticleCountLabel(v: unknown): string {
  const side = coverParticleGridForResolution(v);
  return `${side}x${side}`;
}

/** Px of the square that covers are loaded into. */
function coverTextureSizeForResolution(v: unknown): number {
  const resolution = normalizeCoverResolution(v);
  if (resolution >= 1.32) return 512;
  return resolution >= 1.1 ? 384 : 256;
}

/** `liveKeepFallback` is the older switch for "keep". */
function normalizePerformanceBackgroundMode(v: unknown, liveKeepFallback?: unknown): PerformanceBackgroundMode {
  return liveKeepFallback === true ? 'keep' : oneOf(v, ['auto', 'keep', 'release'], 'auto');
}

/** Anything unknown means the default. */
function normalizePerformanceQuality(v: unknown): PerformanceQuality {
  return oneOf(v, ['eco', 'balanced', 'high', 'ultra'], fxDefaults.performanceQuality);
}

/** Accepts numbers, too. */
function normalizeForegroundFpsMode(value: unknown): ForegroundFpsMode {
  const text = String(value).trim().toLowerCase();
  return oneOf(text, ['vsync', 'adaptive', '45', '60', '75', '90', '120'], fxDefaults.foregroundFpsMode);
}

/** Frames a second; 0 follows the display, null sets no fixed cap. */
function foregroundFixedFpsForMode(mode: unknown): number | null {
  const known = normalizeForegroundFpsMode(mode);
  if (known === 'adaptive') return null;
  return known === 'vsync' ? 0 : Number(known);
}

/** 24, 30 or 60, whichever is near. */
function normalizeWallpaperFps(value: unknown): number {
  const fps = Number(value);
  if (!Number.isFinite(fps) || fps <= 0) return 30;
  if (fps <= 26) return 24;
  return fps <= 45 ? 30 : 60;
}

/** 0 sets no cap. */
function normalizeDesktopLyricsFps(value: unknown): number {
  const fps = Number(value);
  if (!Number.isFinite(fps) || fps <= 0) return 0;
  if (fps <= 26) return 24;
  if (fps <= 45) return 30;
  return fps <= 90 ? 60 : 120;
}

/** Anything unknown means "side". */
function savedShelfMode(value: unknown): ShelfMode {
  return oneOf(value, ['off', 'side', 'stage'], 'side');
}

/** Anything unknown means "dynamic". */
function normalizeShelfCameraMode(value: unknown): ShelfCameraMode {
  return oneOf(value, ['dynamic', 'static'], 'dynamic');
}

/** Degrees. */
function shelfDefaultAngleForCameraMode(mode: unknown): number {
  return normalizeShelfCameraMode(mode) === 'static' ? -15 : 0;
}

/** Anything unknown means "auto". */
function normalizeShelfPresence(value: unknown): ShelfPresence {
  return oneOf(value, ['auto', 'always'], 'auto');
}
