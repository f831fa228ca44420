// Saves the live settings. Whoever changes `fx` calls `saveLyricLayout`, or `scheduleLyricLayoutSave` during a drag.

/** The save that waits on its timer. */
var lyricLayoutSaveOpts: FxSaveOptions | null = null;
var lyricLayoutSaveTimer = 0;
var currentFxAutosaveStampedAt = 0;

/** The user has been told that there's no room for settings. */
var fxUnstoredTold = false;

/** Saves all visual settings, not only the lyrics'. A user's save writes only what its `reason` names. */
function saveLyricLayout(opts: FxSaveOptions = {}): void {
  // A large picture in the record takes long to write: quick changes then wait for the last of them.
  if (opts.user && hasLargeBackgroundPicture() && !changesBackgroundPicture(opts)) scheduleLyricLayoutSave(0, opts);
  else saveLyricLayoutNow(opts);
}

function changesBackgroundPicture({ reason }: FxSaveOptions): boolean {
  return /^background(Image|Media|AlbumCover)$/.test(reason ?? '');
}

function saveLyricLayoutNow(opts: FxSaveOptions): void {
  const waiting = takeWaitingLyricLayoutSave();
  if (waiting) saveLyricLayoutNow(waiting);
  if (opts.user) markCurrentFxAutosaveUserDirty(opts.reason || 'layout');
  try {
    const look = currentFxAutosavePayload(opts);
    const payload = scopeCurrentFxAutosavePayload(look, opts);
    if (shouldSkipCurrentFxAutosaveWrite(payload, opts)) return;
    const stored = writeCurrentFxAutosavePayload(payload, opts);
    // Who chooses a picture tells by itself when it's too large; a host keeps the settings on its disk.
    if (!stored && opts.user && !changesBackgroundPicture(opts) && !getDesktopWindowApi()) tellFxUnstored();
    if (payload === look) currentFxAutosaveShared = false;
  } catch (error) {
    console.warn('[FxAutosave] full save failed:', error);
    try {
      saveCurrentFxAutosavePatch(currentFxAutosaveCriticalPatch(), {
        ...opts,
        reason: currentFxAutosaveSaveReason(opts, 'fallback'),
      });
    } catch (patchError) {
      console.warn('[FxAutosave] fallback save failed:', patchError);
    }
  }
}

/** Once, after the notice of the change itself. */
function tellFxUnstored(): void {
  if (fxUnstoredTold) return;
  fxUnstoredTold = true;
  setTimeout(() => showToast('本地存储空间不足，视觉设置只保留到页面关闭'));
}

/** Saves once the changes pause; one save then stands for all that came in. */
function scheduleLyricLayoutSave(delay?: number, opts: FxSaveOptions = {}): void {
  const waiting = takeWaitingLyricLayoutSave();
  lyricLayoutSaveOpts = { ...waiting, fields: undefined, ...opts };
  if (waiting) {
    const { earlier = [], fields } = waiting;
    const reason = currentFxAutosaveSaveReason(waiting, 'layout');
    // Each step of a drag has the same one.
    const isKnown = earlier.some(save => save.reason === reason && save.fields === fields);
    lyricLayoutSaveOpts.earlier = isKnown ? earlier : [...earlier, { reason, fields }];
  }
  const wait = Math.max(80, Math.round(Number(delay) || 280));
  lyricLayoutSaveTimer = window.setTimeout(() => saveLyricLayoutNow(takeWaitingLyricLayoutSave() ?? {}), wait);
}

function takeWaitingLyricLayoutSave(): FxSaveOptions | null {
  clearTimeout(lyricLayoutSaveTimer);
  lyricLayoutSaveTimer = 0;
  const waiting = lyricLayoutSaveOpts;
  lyricLayoutSaveOpts = null;
  return waiting;
}

/** Saves at once, the disk mirror included: the page may be gone the next moment. */
function flushLyricLayoutSave(reason?: FxSaveReason): void {
  const waiting = takeWaitingLyricLayoutSave();
  saveLyricLayoutNow({ ...waiting, syncDisk: true, reason: waiting?.reason || reason || 'flush' });
  if (currentFxDiskPayload) persistCurrentFxAutosaveDisk(currentFxDiskPayload, true);
}

/** Lays a few fields over the stored settings. Returns whether they were written. */
function saveCurrentFxAutosavePatch(patch: Record<string, unknown>, opts: FxSaveOptions = {}): boolean {
  if (!plainCurrentFxAutosavePayload(patch)) return false;
  if (opts.user) markCurrentFxAutosaveUserDirty(opts.reason || 'patch');
  const payload = scopeCurrentFxAutosavePayload(
    { ...readCurrentFxAutosave(), ...patch, ...currentFxAutosaveStamps(opts, 'patch') },
    opts,
  );
  return !shouldSkipCurrentFxAutosaveWrite(payload, opts) && writeCurrentFxAutosavePayload(payload, opts);
}

/** All settings as they are now, with the stamps of this save. */
function currentFxAutosavePayload(opts: FxSaveOptions): CurrentFxAutosavePayload {
  const previewing = startupVisualPreviewActive && !playing && currentIdx < 0;
  return {
    ...currentFxAutosaveStamps(opts, 'layout'),
    ...readFxSettings(fx),
    preset: fxFields.preset.read(previewing ? playbackVisualPreset : fx.preset, fx),
    // Immersive mode shows the lyrics in any case, and the page may close in it.
    particleLyrics: immersiveMode ? immersiveState.lyrics : fx.particleLyrics,
    homeIconColor: normalizeHexColor(fx.homeIconColor, '#f4d28a'),
    visualIconColor: normalizeHexColor(fx.visualIconColor, '#7fd8ff'),
    // A large picture stands in `backgroundImage` alone, from which it's read back.
    ...((isBackgroundVideoUnstored() || hasLargeBackgroundPicture()) && { backgroundMedia: null }),
  };
}

/** The time always moves on, so that of two copies the later one is known even within a millisecond. */
function currentFxAutosaveStamps(opts: FxSaveOptions, fallbackReason: string) {
  currentFxAutosaveStampedAt = Math.max(Date.now(), currentFxAutosaveStampedAt + 1);
  return {
    currentAutosaveSchema: CURRENT_FX_AUTOSAVE_SCHEMA,
    autosavedAt: currentFxAutosaveStampedAt,
    autosaveUser: opts.user === true,
    autosaveReason: currentFxAutosaveSaveReason(opts, fallbackReason),
    visualPresetSchema: VISUAL_PRESET_SCHEMA,
    desktopLyricsSchema: DESKTOP_LYRICS_SCHEMA,
  };
}

/** The settings that must survive even when a full save fails. */
function currentFxAutosaveCriticalPatch(): Partial<FxSettings> {
  if (!fx) return {};
  return readFxSettings(fx, [
    'lyricColorMode',
    'lyricColor',
    'lyricHighlightMode',
    'lyricHighlightColor',
    'lyricGlowLinked',
    'lyricGlowColor',
    'lyricDisplayMode',
    'lyricTranslationMode',
    'lyricMotionStyle',
    'lyricCustomLineCount',
    'lyricGlitchCameraBind',
    'lyricGlitchIntensity',
    'lyricGlitchSlice',
    'lyricGlitchChroma',
    'lyricGlitchRate',
    'lyricGlitchJitter',
    'lyricContextOpacity',
    'lyricContextSpread',
    'lyricTranslationGap',
    'lyricTranslationScale',
    'lyricTranslationOpacity',
    'lyricEdgeFade',
    'lyricMotionSoftness',
    'lyricFont',
    'lyricLetterSpacing',
    'lyricLineHeight',
    'lyricWeight',
    'lyricTextureClarity',
    'foregroundFpsMode',
    'lyricGlow',
    'lyricGlowBeat',
    'lyricGlowParticles',
    'lyricVerticalFloat',
    'lyricPauseHold',
    'controlGlassChromaticOffset',
    'shelf',
    'shelfPinnedOpen',
    'shelfCameraMode',
    'shelfPresence',
    'shelfShowPodcasts',
    'shelfMergeCollections',
    'shelfSize',
    'shelfOffsetX',
    'shelfOffsetY',
    'shelfOffsetZ',
    'shelfAngleY',
    'shelfAngleYManual',
    'shelfOpacity',
    'shelfBgOpacity',
    'shelfAccentColor',
  ]);
}

window.addEventListener('beforeunload', () => flushLyricLayoutSave());
window.addEventListener('pagehide', () => flushLyricLayoutSave());
document.addEventListener('visibilitychange', () => {
  if (document.hidden) flushLyricLayoutSave();
});
