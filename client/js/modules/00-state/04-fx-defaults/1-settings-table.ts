// The visual settings: one row a setting, with its default and the form that a stored value takes when it is read.
// The record's type `FxSettings` and `fxDefaults` follow from the table; the live record is `fx`.

/** One entry of the settings table. */
interface FxField<T> {
  default: T;
  /** Turns a stored value (undefined when absent) into a valid one; `all` is the record that it was stored in. */
  read: (stored: any, all: any) => T;
  /** What a plain number is limited to. */
  range?: readonly [min: number, max: number];
}

/** The type of `fx`: every setting of the table by its name. */
type FxSettings = { -readonly [K in keyof typeof fxFields]: (typeof fxFields)[K]['default'] };
/** The name of a setting. */
type FxKey = keyof FxSettings;
/** The settings that hold numbers: `fx[key as FxNumberKey] = 0.5`. */
type FxNumberKey = { [K in FxKey]: FxSettings[K] extends number ? K : never }[FxKey];

/** The one list of the visual settings: default, valid values and range of each. A new setting begins here. */
const fxFields = {
  // Scene and particles
  preset: fxField(0, v => clampRange(Math.round(Number(v) || 0), 0, MAX_VISUAL_PRESET_INDEX)),
  intensity: fxNumber(0.85, 0.2, 1.6), // response to the music
  cinemaShake: fxNumber(0.5, 0, 1.8),
  depth: fxNumber(0.2, 0.2, 1.8),
  coverResolution: fxField(1.55, v => normalizeCoverResolution(v)), // density of the cover particle field
  point: fxNumber(1.0, 0.5, 2.2), // particle size
  speed: fxNumber(1.0, 0.2, 2.5),
  twist: fxNumber(0.0, 0, 0.6),
  color: fxNumber(1.1, 0.5, 2.0),
  scatter: fxNumber(0.0, 0, 0.5),
  bgFade: fxNumber(0.2, 0, 1.2), // background darkening
  bloomStrength: fxNumber(0.62, 0, 1.6),
  floatLayer: fxOff(false),
  cinema: fxOn(true), // cinema camera moves
  edge: fxOff(false),
  aiDepth: fxOff(false), // in-page depth estimation of the cover
  bloom: fxOff(false),
  backgroundStarRiver: fxOn(true),
  backCover: fxOff(false),

  // Stage lyrics
  particleLyrics: fxOn(true),
  lyricGlowStrength: fxNumber(0.28, 0, 0.85),
  lyricBackgroundAdapt: fxNumber(0.72, 0, 1), // how far the glow is held back over bright backgrounds
  lyricScale: fxNumber(1.0, 0.35, 1.65),
  lyricOffsetX: fxNumber(0, -4.0, 4.0),
  lyricOffsetY: fxNumber(0, -2.4, 2.7),
  lyricOffsetZ: fxNumber(0, -3.2, 3.2),
  lyricTiltX: fxNumber(0, -84, 84), // degrees, as lyricTiltY
  lyricTiltY: fxNumber(0, -84, 84),
  lyricColorMode: fxChoice('auto', ['auto', 'custom']),
  lyricColor: fxColor('#7ec8d8', { empty: '#a9b8c8', invalid: '#a9b8c8' }),
  lyricHighlightMode: fxChoice('auto', ['auto', 'custom']),
  lyricHighlightColor: fxColor('#fff0b8', { invalid: '#a9b8c8' }),
  lyricGlowLinked: fxOn(true), // the glow follows the lyric palette
  lyricGlowColor: fxColor('#9db8cf', { invalid: '#a9b8c8' }),
  lyricDisplayMode: fxField<LyricDisplayMode>('cinema', v => normalizeLyricDisplayMode(v || 'cinema')),
  lyricTranslationMode: fxField<LyricTranslationMode>('multi', v => normalizeLyricTranslationMode(v || 'multi')),
  lyricMotionStyle: fxField<LyricMotionStyle>('float', v => normalizeLyricMotionStyle(v)),
  lyricCustomLineCount: fxInteger(10, 1, 10),
  lyricGlitchCameraBind: fxField<boolean>(true, v => !!v), // the glitch style follows the beat
  lyricGlitchIntensity: fxNumber(1.0, 0, 1.5),
  lyricGlitchSlice: fxNumber(0.72, 0, 1.4),
  lyricGlitchChroma: fxNumber(0.86, 0, 1.6),
  lyricGlitchRate: fxNumber(1.0, 0.45, 2.2),
  lyricGlitchJitter: fxNumber(0.72, 0, 1.8),
  lyricContextOpacity: fxNumber(0.54, 0.25, 1), // the lines around the current one
  lyricContextSpread: fxNumber(1.96, 0.6, 2.4),
  lyricTranslationGap: fxNumber(0.92, 0.28, 2.2),
  lyricTranslationScale: fxNumber(0.65, 0.46, 1.12),
  lyricTranslationOpacity: fxNumber(0.86, 0.2, 1),
  lyricEdgeFade: fxNumber(0.32, 0, 1),
  lyricMotionSoftness: fxNumber(0.72, 0.15, 1.2),
  lyricFont: fxField<string>('sans', v => normalizeLyricFontKey(v)),
  lyricLetterSpacing: fxNumber(0, -0.04, 0.18), // fraction of the font size
  lyricLineHeight: fxNumber(1.0, 0.72, 1.8),
  lyricWeight: fxInteger(750, 500, 900, 900),
  lyricTextureClarity: fxField(1, v => normalizeLyricTextureClarity(v)),
  lyricGlow: fxOn(true),
  lyricGlowBeat: fxOn(true),
  lyricGlowParticles: fxField<boolean>(false, v => !!v),
  lyricVerticalFloat: fxOn(true),
  lyricPauseHold: fxOn(true), // the lyrics stay while playback is paused
  lyricCameraLock: fxField<boolean>(false, v => !!v),

  // Interface colours, glass and background
  visualTintMode: fxChoice('auto', ['auto', 'custom']),
  visualTintColor: fxColor('#9db8cf', { invalid: '#a9b8c8' }),
  uiAccentColor: fxColor('#ffffff'),
  homeAccentColor: fxColor('#ffffff', { empty: '#00f5d4', invalid: '#a9b8c8' }),
  homeIconColor: fxColor('#ffffff', { invalid: '#f4d28a' }),
  visualIconColor: fxColor('#ffffff', { invalid: '#7fd8ff' }),
  backgroundColorMode: fxField<'cover' | 'custom'>('cover', (_, all) =>
    usesCustomBackground(all) ? 'custom' : 'cover',
  ),
  backgroundColor: fxColor('#000000'),
  backgroundOpacity: fxRange(1, 0, 1),
  windowBackgroundOpacity: fxRange(1, 0, 1),
  backgroundGlassOpacity: fxRange(0, 0, 1),
  controlGlassChromaticOffset: fxNumber(50, 30, 140),
  playlistPanelGlassBlur: fxRange(14, 14, 60), // pixels
  playlistPanelGlassDensity: fxRange(0.55, 0.55, 1),
  playlistPanelOpenDuration: fxRange(0.72, 0.08, 0.72), // seconds, as all durations
  playlistPanelCloseDuration: fxRange(0.48, 0.06, 0.48),
  backgroundColorCustom: fxField<boolean>(false, (_, all) => usesCustomBackground(all)),
  backgroundImage: fxField<string>('', (v, all) => (usesAlbumBackground(all) ? '' : normalizeCustomBackgroundImage(v))),
  backgroundMedia: fxField<CustomBackgroundMedia | null>(null, (v, all) =>
    usesAlbumBackground(all) ? null : normalizeCustomBackgroundMedia(v || all.backgroundImage),
  ),
  backgroundAlbumCover: fxField<boolean>(false, (_, all) => usesAlbumBackground(all)),
  backgroundMediaCropX: fxNumber(50, 0, 100), // percent, as backgroundMediaCropY
  backgroundMediaCropY: fxNumber(50, 0, 100),
  backgroundMediaZoom: fxNumber(1, 1, 2.8),

  // Desktop lyrics and full-desktop mode
  desktopLyrics: fxOff(false),
  desktopLyricsSize: fxField(1.0, v => clampRange(Number(v) || 1.0, 0.72, 1.55), [0.72, 1.55]),
  desktopLyricsOpacity: fxRange(0.92, 0.28, 1),
  desktopLyricsY: fxRange(0.76, 0.08, 0.92), // fraction of the screen height
  desktopLyricsClickThrough: fxOff(false),
  desktopLyricsCinema: fxOn(false), // beat shake
  desktopLyricsHighlight: fxOff(false),
  desktopLyricsFps: fxField(0, v => normalizeDesktopLyricsFps(v)),
  wallpaperMode: fxField<boolean>(false, () => false), // full-desktop mode, on for the current run only
  wallpaperOpacity: fxRange(1, 0.35, 1),
  wallpaperFps: fxField(60, v => normalizeWallpaperFps(v)),

  // Performance, memory and camera gesture
  performanceBackground: fxField<PerformanceBackgroundMode>('release', (v, all) =>
    normalizePerformanceBackgroundMode(v, all.liveBackgroundKeep),
  ),
  performanceQuality: fxField<PerformanceQuality>('eco', v => normalizePerformanceQuality(v)),
  foregroundFpsMode: fxField<ForegroundFpsMode>('vsync', v => normalizeForegroundFpsMode(v)),
  memoryAutoTrimApp: fxOn(true),
  memoryAutoTrimOnBackground: fxOn(true),
  memoryAutoSystemTrim: fxOff(true),
  memorySystemAutoElevate: fxOff(true),
  memorySystemIntervalMin: fxWholeRange(30, 5, 180),
  memorySystemThresholdPercent: fxWholeRange(78, 50, 98),
  memorySystemMask: fxWholeRange(29, 1, 29),
  memorySafetyRevision: fxField<number>(3, () => 3),
  liveBackgroundKeep: fxField<boolean>(
    false,
    (v, all) => normalizePerformanceBackgroundMode(all.performanceBackground, v) === 'keep',
  ),
  cam: fxChoice('off', ['off', 'gesture']), // camera hand gestures

  // Sound terrain
  sonicGroundAmplitude: fxRange(50, 0, 100),
  sonicGroundMotionSpeed: fxRange(50, 0, 100),
  sonicGroundDensity: fxRange(46, 0, 100),
  sonicGroundRange: fxRange(82, 0, 100),
  sonicGroundLower: fxRange(68, 0, 100), // keeps the terrain clear of the lyrics
  sonicGroundDepth: fxRange(62, 0, 100),
  sonicGroundAutoRotate: fxRange(50, 0, 100),
  sonicGroundColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicGroundBaseColor: fxColor('#05070c'),
  sonicGroundCoolColor: fxColor('#0066ff'),
  sonicGroundWarmColor: fxColor('#ff3c19'),
  sonicGroundAccentColor: fxColor('#33e6ff'),
  sonicGroundGlow: fxRange(20, 0, 100),
  sonicGroundSubBass: fxRange(90, 0, 100), // weights of the bands, from here on
  sonicGroundBass: fxRange(92, 0, 100),
  sonicGroundLowMid: fxRange(50, 0, 100),
  sonicGroundMid: fxRange(50, 0, 100),
  sonicGroundHighMid: fxRange(50, 0, 100),
  sonicGroundPresence: fxRange(25, 0, 100),
  sonicGroundBrilliance: fxRange(50, 0, 100),
  sonicGroundAir: fxRange(48, 0, 100),
  sonicGroundFloatingEnabled: fxOn(true), // blocks above the terrain
  sonicGroundFloatingIntensity: fxRange(36, 0, 100),
  sonicGroundFloatingMinSize: fxRange(9, 0, 100),
  sonicGroundFloatingMaxSize: fxRange(12, 0, 100),
  sonicGroundFloatingSpeed: fxRange(59, 0, 100),
  sonicGroundFloatingCount: fxRange(80, 0, 100),

  // Spectrum monitor
  sonicAudioMonitorEnabled: fxOn(true),
  sonicAudioAutoTrack: fxOn(true),
  sonicAudioSensitivity: fxRange(100, 0, 100),
  sonicAudioBandStart: fxRange(1, 0, 510),
  sonicAudioBandEnd: fxRange(4, 2, 512),
  sonicAudioThreshold: fxRange(32, 0, 100),
  sonicAudioPulseStrength: fxRange(62, 0, 100),

  // Workshop preset
  sonicWorkshopInputGain: fxRange(82, 40, 100),
  sonicWorkshopAudioIntensity: fxRange(1.15, 0.3, 2.5),
  sonicWorkshopResponseRange: fxRange(1.3, 0.3, 2),
  sonicWorkshopPeakIntensity: fxRange(0.62, 0, 1.4),
  sonicWorkshopColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicWorkshopTheme: fxChoice('minimal-monochrome', [
    'coral-mirage',
    'ocean-deep',
    'arctic-blue',
    'arctic-aurora',
    'emerald-forest',
    'cyber-forest',
    'minimal-mono',
    'minimal-monochrome',
    'neon-tokyo',
    'golden-hour',
    'ember-fire',
    'crimson',
    'crimson-sunset',
    'aurora',
    'violet-dream',
  ]),
  sonicWorkshopCustomColor: fxColor('#d9dde3'),
  sonicWorkshopBaseColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicWorkshopBaseColor: fxColor('#0b0c0e'),
  sonicWorkshopWarmColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicWorkshopWarmColor: fxColor('#d9dde3'),
  sonicWorkshopCoolColorMode: fxChoice('custom', ['cover', 'custom'], 'cover'),
  sonicWorkshopCoolColor: fxColor('#ffffff'),
  sonicWorkshopRippleColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicWorkshopRippleColor: fxColor('#ffffff'),
  sonicWorkshopPeakColorMode: fxChoice('cover', ['cover', 'custom']),
  sonicWorkshopPeakColor: fxColor('#f2f5f8'),

  // Shelf
  shelf: fxField<ShelfMode>('side', v => savedShelfMode(v)),
  shelfPinnedOpen: fxField<boolean>(
    false,
    (v, all) =>
      v === true && savedShelfMode(all.shelf) === 'side' && normalizeShelfPresence(all.shelfPresence) === 'always',
  ),
  shelfCameraMode: fxField<ShelfCameraMode>('dynamic', v => normalizeShelfCameraMode(v)),
  shelfPresence: fxField<ShelfPresence>('auto', (v, all) =>
    savedShelfMode(all.shelf) === 'off' ? 'auto' : normalizeShelfPresence(v),
  ),
  shelfShowPodcasts: fxOn(false),
  shelfMergeCollections: fxOff(true),
  shelfSize: fxRange(0.92, 0.65, 1.45),
  shelfOffsetX: fxRange(-0.34, -1.2, 1.2),
  shelfOffsetY: fxRange(-0.2, -0.9, 0.9),
  shelfOffsetZ: fxRange(0.12, -0.9, 0.9),
  shelfAngleY: fxRange(-11, -30, 30), // degrees, as all shelf angles
  shelfAngleYManual: fxOff(true), // else the camera mode's own angle applies
  shelfOpacity: fxRange(1, 0.25, 1),
  shelfBgOpacity: fxRange(0.79, 0.25, 0.98),
  shelfAccentColor: fxColor('#ffffff'),
  shelfDetailOffsetX: fxRange(0, -4.8, 4.8), // the opened card's song list
  shelfDetailOffsetY: fxRange(0, -3.6, 3.6),
  shelfDetailOffsetZ: fxRange(0, -3.6, 3.6),
  shelfDetailScale: fxRange(1.35, 0.72, 1.35),
  shelfDetailAngleX: fxRange(0, -24, 24),
  shelfDetailAngleY: fxRange(-13, -28, 28),
  shelfDetailRowGap: fxRange(1, 0.72, 1.32),
  shelfDetailOpenDuration: fxRange(0.6, 0.12, 1.2),
  shelfDetailCloseDuration: fxRange(0.18, 0.08, 0.8),
  shelfDetailRowDuration: fxRange(0.72, 0.16, 1.6),
  shelfDetailIntroStrength: fxRange(1, 0, 1.8),
  shelfDetailParallax: fxRange(1, 0, 1.8),
  shelfSummonOpenDuration: fxRange(0.91, 0.08, 2),
  shelfSummonCloseDuration: fxRange(0.46, 0.08, 1.6),
  shelfSummonSlide: fxRange(1.9, 0, 4),
  shelfSummonStagger: fxRange(1, 0, 3),
  shelfSummonScale: fxRange(1, 0, 3),
  shelfSummonParallax: fxRange(1, 0, 2.5),
  shelfCameraEnterSpeed: fxRange(0.24, 0.2, 1.5),
  shelfCameraExitSpeed: fxRange(0.24, 0.2, 1.5),
};

/** The default of every setting; never changed. */
var fxDefaults = Object.fromEntries(
  Object.entries(fxFields).map(([key, field]) => [key, field.default]),
) as Readonly<FxSettings>;

/** Every setting, or the ones named, read from a stored record or from `fx` itself, each in its valid form. */
function readFxSettings(source: any): FxSettings;
function readFxSettings<Key extends FxKey>(source: any, keys: readonly Key[]): Pick<FxSettings, Key>;
function readFxSettings(source: any, keys = Object.keys(fxFields) as readonly FxKey[]): any {
  return Object.fromEntries(keys.map(key => [key, fxFields[key].read(source[key], source)]));
}

function fxField<T>(initial: T, read: FxField<T>['read'], range?: FxField<T>['range']): FxField<T> {
  return { default: initial, read, range };
}

/** What doesn't convert to a number becomes the fallback; null and the empty text count as 0. */
function fxNumber(initial: number, min: number, max: number): FxField<number> {
  return fxField(initial, v => layoutNumber(v, initial, min, max), [min, max]);
}

function fxInteger(initial: number, min: number, max: number, fallback = initial): FxField<number> {
  return fxField(initial, v => layoutInteger(v, fallback, min, max), [min, max]);
}

/** As `fxNumber`, but null also takes the default. */
function fxRange(initial: number, min: number, max: number): FxField<number> {
  return fxField(initial, v => layoutNumber(v ?? initial, initial, min, max), [min, max]);
}

function fxWholeRange(initial: number, min: number, max: number): FxField<number> {
  return fxField(initial, v => layoutInteger(v ?? initial, initial, min, max), [min, max]);
}

/** True unless stored as false. */
function fxOn(initial: boolean): FxField<boolean> {
  return fxField(initial, v => v !== false);
}

/** False unless stored as true. */
function fxOff(initial: boolean): FxField<boolean> {
  return fxField(initial, v => v === true);
}

function fxChoice<const T extends string>(initial: T, choices: readonly T[], otherwise: T = initial): FxField<T> {
  return fxField(initial, v => (choices.includes(v) ? v : otherwise));
}

function fxColor(initial: string, { empty = initial, invalid = initial } = {}): FxField<string> {
  return fxField(initial, v => normalizeHexColor(v || empty, invalid));
}

function usesCustomBackground(all: any): boolean {
  return all.backgroundColorMode === 'custom' || all.backgroundColorCustom === true;
}

function usesAlbumBackground(all: any): boolean {
  return all.backgroundAlbumCover === true || normalizeCustomBackgroundMedia(all.backgroundMedia)?.type === 'album';
}
