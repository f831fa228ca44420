// Which fields a save may write. A user's save writes what its reason names; an automatic one writes everything,
// but never lays defaults over what the user has chosen, and keeps quiet while the player starts.

/**
 * What a save is for. It decides which settings a user's save writes: one with those that belong to it, a group, or,
 * by the last line, all.
 */
type FxSaveReason =
  | FxKey
  | `reset:${FxKey}`
  | `lyric${'Color' | 'Highlight'}${'Auto' | 'Custom'}`
  | 'lyricFontRemove'
  | 'backgroundColorCover'
  | 'backgroundMediaCrop'
  | 'visualTintAuto'
  | 'visualTintReset'
  | 'sonicGroundColorAuto'
  | 'sonicWorkshopRegionColors'
  | 'shelfMode'
  | ('archiveApply' | 'resetFx' | 'consoleHistoryUndo' | 'layout' | 'patch' | 'flush' | 'fallback');

/** How a save came about. */
interface FxSaveOptions {
  /** The save follows a user's action. */
  user?: boolean;
  reason?: FxSaveReason;
  /** Write the host's disk mirror before returning. */
  syncDisk?: boolean;
  /** The waiting saves that this one stands for too. */
  earlier?: Pick<FxSaveOptions, 'reason' | 'fields'>[];
  /** What has changed, when the reason stands for all settings: enough once another tab has saved some, too. */
  fields?: string[];
}

const FX_AUTOSAVE_QUIET_MS = 7000;

var currentFxAutosaveBootAt = Date.now();
var currentFxAutosaveUserDirty = false;
var currentFxAutosaveLastUserReason = '';
var currentFxAutosaveWrittenAt = currentFxAutosaveBootAt;
/** Another tab has saved settings that this one doesn't show: what's stored is more than this tab's look. */
var currentFxAutosaveShared = false;

/** The user has changed something: automatic saves may write from now on. */
function markCurrentFxAutosaveUserDirty(reason?: FxSaveReason): void {
  currentFxAutosaveUserDirty = true;
  currentFxAutosaveLastUserReason = String(reason || currentFxAutosaveLastUserReason || 'user');
}

/** The save's reason, or the best guess at it. */
function currentFxAutosaveSaveReason(opts: FxSaveOptions = {}, fallback = ''): FxSaveReason {
  const reason = opts.reason || (opts.user && currentFxAutosaveLastUserReason) || fallback || 'save';
  return String(reason).slice(0, 80) as FxSaveReason;
}

/** The fields that a reason names; null stands for all of them. */
function currentFxAutosaveTouchedKeys(reason: string, payload: CurrentFxAutosavePayload): string[] | null {
  const lyricColor = ['lyricColorMode', 'lyricColor'];
  const lyricHighlight = ['lyricHighlightMode', 'lyricHighlightColor'];
  const lyricGlow = ['lyricGlowLinked', 'lyricGlowColor'];
  const backgroundColor = ['backgroundColorMode', 'backgroundColor', 'backgroundColorCustom'];
  const backgroundOpacity = ['backgroundOpacity', 'backgroundColorMode', 'backgroundColorCustom'];
  const backgroundMedia = ['backgroundImage', 'backgroundMedia', 'backgroundAlbumCover'];
  const tint = ['visualTintMode', 'visualTintColor'];
  const ground = ['Base', 'Cool', 'Warm', 'Accent'].map(part => `sonicGround${part}Color`);
  const theme = ['sonicWorkshopColorMode', 'sonicWorkshopTheme', 'sonicWorkshopCustomColor'];
  const regions = ['Base', 'Warm', 'Cool', 'Ripple', 'Peak'].map(part => [
    `sonicWorkshop${part}ColorMode`,
    `sonicWorkshop${part}Color`,
  ]);
  const background = ['performanceBackground', 'liveBackgroundKeep'];
  const alone =
    'preset lyricDisplayMode lyricTranslationMode lyricMotionStyle lyricVerticalFloat lyricGlitchCameraBind lyricFont ' +
    'windowBackgroundOpacity backgroundGlassOpacity uiAccentColor homeAccentColor homeIconColor visualIconColor ' +
    'shelfAccentColor desktopLyrics desktopLyricsClickThrough desktopLyricsFps performanceQuality memorySystemMask ' +
    'memorySystemIntervalMin memorySystemThresholdPercent';
  const groups: Record<string, string[]> = {
    ...Object.fromEntries(alone.split(' ').map(key => [key, [key]])),
    lyricFontRemove: ['lyricFont'],
    lyricColorAuto: lyricColor,
    lyricColorCustom: lyricColor,
    lyricHighlightAuto: lyricHighlight,
    lyricHighlightCustom: lyricHighlight,
    lyricGlowLinked: lyricGlow,
    lyricGlowColor: lyricGlow,
    lyricCustomLineCount: ['lyricCustomLineCount', 'lyricDisplayMode'],
    backgroundColor,
    backgroundColorCover: backgroundColor,
    backgroundOpacity,
    'reset:backgroundOpacity': backgroundOpacity,
    backgroundImage: backgroundMedia,
    backgroundMedia,
    backgroundAlbumCover: backgroundMedia,
    backgroundMediaCrop: ['backgroundMediaCropX', 'backgroundMediaCropY', 'backgroundMediaZoom'],
    visualTintAuto: tint,
    visualTintReset: tint,
    visualTintColor: tint,
    // The start pushes the end of the band on before it.
    sonicAudioBandStart: ['sonicAudioBandStart', 'sonicAudioBandEnd'],
    sonicGroundColorAuto: ['sonicGroundColorMode', ...ground],
    ...Object.fromEntries(ground.map(key => [key, ['sonicGroundColorMode', key]])),
    sonicWorkshopColorMode: theme,
    sonicWorkshopTheme: theme,
    sonicWorkshopCustomColor: theme,
    sonicWorkshopRegionColors: [...theme, ...regions.flat()],
    ...Object.fromEntries(regions.map(region => [region[1], region])),
    shelfMode: ['shelf', 'shelfPinnedOpen', 'shelfPresence'],
    shelfPinnedOpen: ['shelfPinnedOpen', 'shelfPresence'],
    shelfPresence: ['shelfPresence', 'shelfPinnedOpen'],
    shelfCameraMode: ['shelfCameraMode', 'shelfAngleY', 'shelfAngleYManual'],
    'reset:shelfAngleY': ['shelfAngleY', 'shelfAngleYManual'],
    performanceBackground: background,
    liveBackgroundKeep: background,
  };
  const name = reason.trim();
  if (Object.hasOwn(groups, name)) return groups[name];
  const key = name.replace(/^reset:/, '');
  return Object.hasOwn(payload, key) ? [key] : null;
}

/** Lays the fields that a user's save names over the stored settings; any other payload passes unchanged. */
function scopeCurrentFxAutosavePayload(
  payload: CurrentFxAutosavePayload,
  opts: FxSaveOptions = {},
): CurrentFxAutosavePayload {
  if (!plainCurrentFxAutosavePayload(payload) || !opts.user) return payload;
  const saves = [...(opts.earlier ?? []), { ...opts, reason: currentFxAutosaveSaveReason(opts, '') }];
  const touched = saves.map(({ reason }) => currentFxAutosaveTouchedKeys(reason!, payload));
  const changed = saves.map(({ fields }, i) => touched[i] ?? fields);
  if (changed.includes(undefined)) return payload;
  const stored = readCurrentFxAutosave();
  if (!isCurrentFxAutosaveShared(stored) && touched.includes(null)) return payload;
  const scoped: CurrentFxAutosavePayload = {
    ...stored,
    ...currentFxAutosaveStamps(opts, 'scoped'),
  };
  for (const key of ['autosavedAt', 'autosaveReason', ...changed.flat()] as string[]) {
    if (Object.hasOwn(payload, key)) scoped[key] = payload[key];
  }
  return scoped;
}

/**
 * Tabs keep the look that they show, so that no scene changes by itself: each one saves only what the user changes in
 * it, as soon as another has saved something. The next start has the last change of each setting.
 */
function isCurrentFxAutosaveShared(stored: CurrentFxAutosavePayload | null): boolean {
  const savedAt = currentFxAutosaveTimestamp(stored);
  // A time to come dates from before the clock was set back.
  currentFxAutosaveShared ||= savedAt > currentFxAutosaveWrittenAt && savedAt <= Date.now();
  return currentFxAutosaveShared;
}

whenStoredElsewhere(CURRENT_FX_AUTOSAVE_STORE_KEY, () => (currentFxAutosaveShared = true));

/** Whether an automatic save would do more harm than good. */
function shouldSkipCurrentFxAutosaveWrite(payload: CurrentFxAutosavePayload, opts: FxSaveOptions = {}): boolean {
  if (opts.user) return false;
  const stored = readCurrentFxAutosaveStorageRaw();
  if (isCurrentFxAutosaveShared(stored)) return true;
  if (currentFxAutosaveHasUserVisualState(stored) && currentFxAutosavePayloadLooksDefaultCritical(payload)) return true;
  return !currentFxAutosaveUserDirty && Date.now() - currentFxAutosaveBootAt < FX_AUTOSAVE_QUIET_MS;
}
