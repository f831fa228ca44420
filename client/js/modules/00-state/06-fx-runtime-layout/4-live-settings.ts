// `fx`, the live record of the visual settings. A reset replaces it whole: read it by its name, keep no reference.

/** Settings under development, locked to a value; none is at present. */
const DEVELOPMENT_LOCKED_FX: Partial<FxSettings> = {};

/** The preset that playback shows; `fx.preset` is the one on screen. */
var playbackVisualPreset = readSavedPlaybackVisualPreset();
/** The start-up preview shows its own preset in place of the playback preset. */
var startupVisualPreviewActive = false;
/**
 * Every visual setting in force. Whoever changes one applies it and calls `saveLyricLayout`. A reset replaces the
 * record: keep no reference.
 */
var fx: FxSettings = { ...fxDefaults, ...readSavedLyricLayout() };

function readSavedPlaybackVisualPreset(): number {
  try {
    const stored = readCurrentFxAutosave();
    return fxFields.preset.read(stored.preset, stored);
  } catch {
    return fxDefaults.preset;
  }
}

/** The stored settings, each in its valid form; after a failure only the lyric settings that people miss most. */
function readSavedLyricLayout(): Partial<FxSettings> {
  let stored: CurrentFxAutosavePayload | null = null;
  try {
    stored = readCurrentFxAutosave();
    const saved = readFxSettings(stored);
    saved.backgroundColorMode = savedBackgroundColorMode(stored);
    saved.backgroundColorCustom = saved.backgroundColorMode === 'custom';
    if (saved.foregroundFpsMode === 'adaptive') saved.foregroundFpsMode = 'vsync';
    const modeAngle = shelfDefaultAngleForCameraMode(saved.shelfCameraMode);
    saved.shelfAngleY = saved.shelfAngleYManual
      ? layoutNumber(stored.shelfAngleY ?? modeAngle, modeAngle, -30, 30)
      : modeAngle;
    return saved;
  } catch (error) {
    return readSavedLyricLayoutCriticalFallback(stored, error);
  }
}

/** Older copies name no mode: there a colour or a see-through background is the user's own. */
function savedBackgroundColorMode(stored: CurrentFxAutosavePayload): 'cover' | 'custom' {
  const { backgroundColorMode: mode, backgroundColorCustom: custom } = stored;
  if (mode === 'cover' || mode === 'custom') return mode;
  const coloured = fxFields.backgroundColor.read(stored.backgroundColor, stored) !== '#000000';
  const seeThrough = fxFields.backgroundOpacity.read(stored.backgroundOpacity, stored) < 1;
  return custom === true || (custom !== false && coloured) || seeThrough ? 'custom' : 'cover';
}

function readSavedLyricLayoutCriticalFallback(payload: unknown, error: unknown): Partial<FxSettings> {
  console.warn('[FxAutosave] startup layout read fallback:', error);
  const stored = plainCurrentFxAutosavePayload(payload);
  if (!stored) return {};
  const colour = (key: 'lyricColor' | 'lyricHighlightColor' | 'lyricGlowColor') =>
    normalizeHexColor(stored[key], fxDefaults[key]);
  return {
    ...readFxSettings(stored, [
      'lyricColorMode',
      'lyricHighlightMode',
      'lyricGlowLinked',
      'lyricDisplayMode',
      'lyricTranslationMode',
      'lyricMotionStyle',
      'lyricVerticalFloat',
      'lyricCustomLineCount',
      'controlGlassChromaticOffset',
    ]),
    lyricColor: colour('lyricColor'),
    lyricHighlightColor: colour('lyricHighlightColor'),
    lyricGlowColor: colour('lyricGlowColor'),
  };
}

function isDevelopmentLockedFx(key: string): boolean {
  return Object.hasOwn(DEVELOPMENT_LOCKED_FX, key);
}

/** Call after settings have come from elsewhere. */
function normalizeDevelopmentLockedFxState(): void {
  Object.assign(fx, DEVELOPMENT_LOCKED_FX);
}

normalizeDevelopmentLockedFxState();
applyPlaylistPanelFxSettings();
