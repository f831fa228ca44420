// A snapshot is the player's whole look as one flat record: the visual settings without the background's own media and
// the full-desktop mode, the camera's view and the turn of the particle field. Archives, share codes and undo use it.

type FxArchiveSnapshot = Record<string, any>;

/** A member's place in this list is its number in share codes: it's never reordered, and new ones go to its end. */
const USER_FX_SHARE_KEYS = `
  visualPresetSchema preset intensity cinemaShake depth coverResolution point speed twist color scatter bgFade
  bloomStrength lyricGlowStrength lyricBackgroundAdapt lyricScale lyricOffsetX lyricOffsetY lyricOffsetZ
  lyricTiltX lyricTiltY lyricCameraLock lyricColorMode lyricColor lyricHighlightMode lyricHighlightColor
  lyricGlowLinked lyricGlowColor lyricDisplayMode lyricTranslationMode lyricMotionStyle lyricCustomLineCount
  lyricGlitchCameraBind lyricGlitchIntensity lyricGlitchSlice lyricGlitchChroma lyricGlitchRate lyricGlitchJitter
  lyricContextOpacity lyricContextSpread lyricTranslationGap lyricTranslationScale lyricTranslationOpacity
  lyricEdgeFade lyricMotionSoftness lyricFont lyricLetterSpacing lyricLineHeight lyricWeight visualTintMode
  visualTintColor uiAccentColor homeAccentColor homeIconColor visualIconColor backgroundColorMode backgroundColor
  backgroundOpacity backgroundAlbumCover backgroundMediaCropX backgroundMediaCropY backgroundMediaZoom
  controlGlassChromaticOffset playlistPanelGlassBlur playlistPanelGlassDensity playlistPanelOpenDuration
  playlistPanelCloseDuration backgroundColorCustom floatLayer cinema edge aiDepth bloom lyricGlow lyricGlowBeat
  lyricGlowParticles lyricVerticalFloat lyricPauseHold desktopLyrics desktopLyricsSize desktopLyricsOpacity
  desktopLyricsY desktopLyricsClickThrough desktopLyricsCinema desktopLyricsHighlight desktopLyricsFps
  performanceBackground performanceQuality foregroundFpsMode memoryAutoTrimApp memoryAutoTrimOnBackground
  memoryAutoSystemTrim memorySystemAutoElevate memorySystemIntervalMin memorySystemThresholdPercent
  memorySystemMask memorySafetyRevision liveBackgroundKeep sonicGroundAmplitude sonicGroundMotionSpeed
  sonicGroundDensity sonicGroundRange sonicGroundLower sonicGroundDepth sonicGroundAutoRotate sonicGroundColorMode
  sonicGroundBaseColor sonicGroundCoolColor sonicGroundWarmColor sonicGroundAccentColor sonicGroundGlow
  sonicGroundSubBass sonicGroundBass sonicGroundLowMid sonicGroundMid sonicGroundHighMid sonicGroundPresence
  sonicGroundBrilliance sonicGroundAir sonicGroundFloatingEnabled sonicGroundFloatingIntensity
  sonicGroundFloatingMinSize sonicGroundFloatingMaxSize sonicGroundFloatingSpeed sonicGroundFloatingCount
  sonicAudioMonitorEnabled sonicAudioAutoTrack sonicAudioSensitivity sonicAudioBandStart sonicAudioBandEnd
  sonicAudioThreshold sonicAudioPulseStrength sonicWorkshopInputGain sonicWorkshopAudioIntensity
  sonicWorkshopResponseRange sonicWorkshopPeakIntensity sonicWorkshopColorMode sonicWorkshopTheme
  sonicWorkshopCustomColor sonicWorkshopBaseColorMode sonicWorkshopBaseColor sonicWorkshopWarmColorMode
  sonicWorkshopWarmColor sonicWorkshopCoolColorMode sonicWorkshopCoolColor sonicWorkshopRippleColorMode
  sonicWorkshopRippleColor sonicWorkshopPeakColorMode sonicWorkshopPeakColor particleLyrics backCover shelf
  shelfPinnedOpen shelfCameraMode shelfPresence shelfShowPodcasts shelfMergeCollections shelfSize shelfOffsetX
  shelfOffsetY shelfOffsetZ shelfAngleY shelfAngleYManual shelfOpacity shelfBgOpacity shelfAccentColor
  shelfDetailOffsetX shelfDetailOffsetY shelfDetailOffsetZ shelfDetailScale shelfDetailAngleX shelfDetailAngleY
  shelfDetailRowGap shelfDetailOpenDuration shelfDetailCloseDuration shelfDetailRowDuration
  shelfDetailIntroStrength shelfDetailParallax shelfSummonOpenDuration shelfSummonCloseDuration shelfSummonSlide
  shelfSummonStagger shelfSummonScale shelfSummonParallax shelfCameraEnterSpeed shelfCameraExitSpeed cam
  cameraViewSaved cameraViewMode cameraOrbitTheta cameraOrbitPhi cameraOrbitRadius cameraFreePositionX
  cameraFreePositionY cameraFreePositionZ cameraFreeYaw cameraFreePitch cameraFreeRoll cameraFreeFov
  visualRotationSaved visualRotationX visualRotationY windowBackgroundOpacity backgroundGlassOpacity
  backgroundStarRiver lyricTextureClarity
`
  .trim()
  .split(/\s+/);

// Members that came later stand in the record beside their kin.
const FX_ARCHIVE_KEYS = USER_FX_SHARE_KEYS.slice(0, -4);
// The slice above drops the last four members and the splices from here on put them back, so its
// count and the splices must change together: a member missing from this list is missing from
// every normalised snapshot, though it still has its number in share codes.
FX_ARCHIVE_KEYS.splice(FX_ARCHIVE_KEYS.indexOf('lyricWeight') + 1, 0, 'lyricTextureClarity');
// indexOf gives -1 for a name that isn't in the list, and the pair would then land at the very
// front.
FX_ARCHIVE_KEYS.splice(
  FX_ARCHIVE_KEYS.indexOf('backgroundMediaZoom') + 1,
  0,
  'windowBackgroundOpacity',
  'backgroundGlassOpacity',
);
FX_ARCHIVE_KEYS.splice(FX_ARCHIVE_KEYS.indexOf('lyricVerticalFloat') + 1, 0, 'backgroundStarRiver');

// ---- Reading: whatever comes in, a snapshot is complete and in range ----

/** The member as a number in its range. */
function archiveNumber(raw: any, key: string, fallback: number, min: number, max: number): number {
  // A missing or null member takes the fallback before the range is looked at, while a 0 goes on
  // to layoutNumber as it is.
  return layoutNumber(raw?.[key] ?? fallback, fallback, min, max);
}

/** The member when the pattern matches it. */
function archiveMode(raw: any, key: string, pattern: RegExp, fallback: string): string {
  // The pattern has to bring its own ^ and $, as the one for cameraViewMode does: without them
  // 'freely' would match 'free' and be kept.
  const text = String(raw?.[key] ?? fallback);
  return pattern.test(text) ? text : fallback;
}

/** Whether the member belongs to the view and not to the settings. */
function isCameraArchiveKey(key: string): boolean {
  // The flags cameraViewSaved and visualRotationSaved match as well. Names such as cam and
  // shelfCameraMode don't, and stay settings.
  return /^(cameraView|cameraOrbit|cameraFree|visualRotation)/.test(key);
}

/**
 * Without the flag, one view member that isn't null is enough: { cameraOrbitRadius: 5 } counts as
 * holding a view, and its other members take their defaults.
 */
function archiveHasCameraState(raw: any): boolean {
  return raw?.cameraViewSaved === true || hasArchiveMember(raw, /^camera(ViewMode|Orbit|Free)/);
}

/**
 * A 0 counts as present, since only null and undefined are passed over: { visualRotationX: 0 }
 * holds a turn, namely none.
 */
function archiveHasVisualRotationState(raw: any): boolean {
  return raw?.visualRotationSaved === true || hasArchiveMember(raw, /^visualRotation[XY]$/);
}

function hasArchiveMember(raw: any, pattern: RegExp): boolean {
  // The first test keeps null and plain values away from the member lookup. Only listed names are
  // tried, so an unknown member that would fit the pattern changes nothing.
  return Object(raw) === raw && USER_FX_SHARE_KEYS.some(key => pattern.test(key) && raw[key] != null);
}

/** A new, valid snapshot from any record; null for anything else. */
function normalizeFxArchiveSnapshot(raw: any): FxArchiveSnapshot | null {
  if (!raw || typeof raw !== 'object') return null;
  const view = readArchiveView(raw);
  // Going by the key list drops unknown members and gives the snapshots one order. The view is
  // asked first, with ?? and not ||, because false and 0 are proper values in it.
  return Object.fromEntries(FX_ARCHIVE_KEYS.map(key => [key, view[key] ?? readArchiveSetting(raw, key as FxKey)]));
}

/**
 * Fills in both cameras and the turn even when the record has none of them, so only the two Saved
 * flags tell whether there was a view or a turn to take.
 */
function readArchiveView(raw: any): FxArchiveSnapshot {
  const turns = 8 * Math.PI;
  // Angles are in radians. Turning may add up to four full rounds either way (about 25.13), but
  // tilting stops short of straight up or down: 0.45π is 81° for the orbit and 0.49π is 88.2° for
  // the free camera.
  return {
    cameraViewSaved: archiveHasCameraState(raw),
    cameraViewMode: archiveMode(raw, 'cameraViewMode', /^(orbit|free)$/, 'orbit'),
    cameraOrbitTheta: archiveNumber(raw, 'cameraOrbitTheta', 0, -turns, turns),
    cameraOrbitPhi: archiveNumber(raw, 'cameraOrbitPhi', 0.08, -0.45 * Math.PI, 0.45 * Math.PI),
    cameraOrbitRadius: archiveNumber(raw, 'cameraOrbitRadius', 6.6, 2.4, 14),
    cameraFreePositionX: archiveNumber(raw, 'cameraFreePositionX', 0, -80, 80),
    cameraFreePositionY: archiveNumber(raw, 'cameraFreePositionY', 0, -80, 80),
    cameraFreePositionZ: archiveNumber(raw, 'cameraFreePositionZ', 6.6, -80, 80),
    cameraFreeYaw: archiveNumber(raw, 'cameraFreeYaw', 0, -turns, turns),
    cameraFreePitch: archiveNumber(raw, 'cameraFreePitch', 0, -0.49 * Math.PI, 0.49 * Math.PI),
    cameraFreeRoll: archiveNumber(raw, 'cameraFreeRoll', 0, -Math.PI, Math.PI),
    cameraFreeFov: archiveNumber(raw, 'cameraFreeFov', BASE_FOV, 26, 72),
    visualRotationSaved: archiveHasVisualRotationState(raw),
    visualRotationX: archiveNumber(raw, 'visualRotationX', 0, -turns, turns),
    visualRotationY: archiveNumber(raw, 'visualRotationY', 0, -turns, turns),
  };
}

// As the stored settings are read, except where archives have always been read in another way: a missing member that
// isn't a number or a colour doesn't always take its default.
function readArchiveSetting(raw: any, key: FxKey | 'visualPresetSchema'): unknown {
  // The result always carries the current schema, whatever the record said. The record's own one
  // still counts below, where the preset is read.
  if (key === 'visualPresetSchema') return VISUAL_PRESET_SCHEMA;
  const value = raw[key];
  const field: FxField<unknown> = fxFields[key];
  if (field.range) return archiveNumber(raw, key, field.default as number, ...field.range);
  // A colour is known by its default alone, so a setting whose default begins with # is read here
  // without being listed.
  if (typeof field.default === 'string' && field.default.startsWith('#')) {
    const isLight = /^(lyric(|Highlight|Glow)|visualTint)Color$/.test(key);
    // A missing or empty colour takes the field's default through ||. The pale grey is only the
    // second argument, for lyricColor, lyricHighlightColor, lyricGlowColor and visualTintColor.
    return normalizeHexColor(value || field.default, isLight ? '#a9b8c8' : field.default);
  }
  // Only members with neither a range nor a colour as default get this far, so a case for one of
  // those would never run.
  switch (key) {
    case 'preset': {
      const preset = field.read(value, raw);
      // A 3 from a record without the current schema becomes STAR_RIVER_PRESET_INDEX; with the
      // current schema it stays 3. As a normalised snapshot carries that schema, reading it again
      // doesn't move the preset a second time.
      return preset === 3 && raw.visualPresetSchema !== VISUAL_PRESET_SCHEMA ? STAR_RIVER_PRESET_INDEX : preset;
    }
    case 'backgroundColorMode':
      // This case and the next ask the same two members, so the results agree even if the record
      // contradicts itself: mode 'cover' with a truthy backgroundColorCustom gives 'custom' and
      // true.
      return raw.backgroundColorMode === 'custom' || raw.backgroundColorCustom ? 'custom' : 'cover';
    case 'backgroundColorCustom':
      return raw.backgroundColorMode === 'custom' || !!raw.backgroundColorCustom;
    case 'backgroundAlbumCover':
      // Only a real true counts; 1 or 'true' gives false, and so does a missing member.
      return value === true;
    case 'foregroundFpsMode':
      return normalizeForegroundFpsMode(value === 'adaptive' ? 'vsync' : value);
    case 'floatLayer':
    case 'edge':
    case 'aiDepth':
    case 'bloom':
    case 'desktopLyrics':
    case 'backCover':
      // A missing member is off here, even if the setting's default is on.
      return !!value;
  }
  return field.read(value, raw);
}

// ---- The live look ----

function captureFxArchiveSnapshot(): FxArchiveSnapshot {
  // The schema has to be in the record, or a live preset of 3 would be taken for one of another
  // schema and changed. The camera's state comes last so that it wins over members of the same
  // name in fx.
  return normalizeFxArchiveSnapshot({
    visualPresetSchema: VISUAL_PRESET_SCHEMA,
    ...fx,
    ...captureCameraArchiveState(),
  })!;
}

/**
 * Takes both cameras, whichever is in use, and leaves the ranges to normalizeFxArchiveSnapshot. A
 * locked free camera counts as free, which is also how applyCameraArchiveState brings one back.
 */
function captureCameraArchiveState(): FxArchiveSnapshot {
  const { position, yaw, pitch, roll, fov } = freeCamera;
  const { x, y } = particles.rotation;
  return {
    cameraViewSaved: true,
    cameraViewMode: freeCamera.active || freeCamera.locked ? 'free' : 'orbit',
    cameraOrbitTheta: finiteOr(orbit.userTheta, 0),
    cameraOrbitPhi: finiteOr(orbit.userPhi, 0.08),
    cameraOrbitRadius: finiteOr(orbit.userRadius, 6.6),
    cameraFreePositionX: position.x,
    cameraFreePositionY: position.y,
    cameraFreePositionZ: position.z,
    cameraFreeYaw: yaw,
    cameraFreePitch: pitch,
    cameraFreeRoll: roll,
    cameraFreeFov: fov,
    visualRotationSaved: true,
    visualRotationX: finiteOr(x, 0),
    visualRotationY: finiteOr(y, 0),
  };
}

/** Makes a snapshot the player's look and saves it. Returns false, changing nothing, when it isn't a record. */
function applyFxArchiveSnapshot(
  snapshot: unknown,
  save: FxSaveOptions = { user: true, reason: 'archiveApply' },
): boolean {
  const data = normalizeFxArchiveSnapshot(snapshot);
  if (!data) return false;
  // The schema isn't a setting and the preset goes through setPreset, so neither is assigned to
  // fx. The rest is a new object: deleting the view from it leaves data whole for the two steps
  // that need the view.
  const { visualPresetSchema, preset, ...settings } = data;
  for (const key of Object.keys(settings)) if (isCameraArchiveKey(key)) delete settings[key];
  Object.assign(fx, settings);
  // The snapshot has no background media of its own, so what the player had stays in fx unless the
  // album cover takes its place.
  if (fx.backgroundAlbumCover) {
    fx.backgroundMedia = null;
    fx.backgroundImage = '';
  }
  normalizeDevelopmentLockedFxState();
  // Saving is left to saveLyricLayout at the end, when all parts have been set.
  setPreset(preset, { silent: true, noSave: true, commitPlaybackPreset: true });
  // The camera's view clears the turn of the field.
  applyCameraArchiveState(data);
  applyVisualRotationArchiveState(data);
  applyCoverParticleResolution(fx.coverResolution, { reload: true });

  applyFxSceneParts();
  setShelfMode(fx.shelf);
  if (fx.shelf === 'side') setShelfPinnedOpen(fx.shelfPinnedOpen, true, false);
  shelfManager?.rebuild?.(true);
  shelfManager?.refreshTheme?.();
  setCamMode(fx.cam);

  updateFxInputs();
  applySavedLyricPaletteState();
  refreshCurrentLyricStyle();
  applyDesktopLyricsState(true);
  applyWallpaperModeState(true);
  updateRenderPowerClasses();
  applyRendererPowerMode();
  saveLyricLayout(save);
  return true;
}

/** For whoever replaces all settings at once: makes or removes what exists only while its setting is on. */
function applyFxSceneParts(): void {
  // Reads fx and takes no arguments, so the new settings must be in there before the call.
  if (fx.floatLayer) createFloatLayer();
  else destroyFloatLayer();
  setParticleLyricsSilently(fx.particleLyrics);
  if (fx.backCover) createBackCoverLayer();
  else destroyBackCoverLayer();
  applyAIDepthSetting();
}

/** Takes the view of a normalised snapshot, if it holds one. */
function applyCameraArchiveState(data: FxArchiveSnapshot): boolean {
  if (data.cameraViewSaved !== true) return false;
  const isFree = data.cameraViewMode === 'free';
  // A flight or reset still under way is ended first, so that it can't carry the camera off from
  // the archived view.
  stopFreeCameraFlight();
  freeCamera.resetTween = null;
  freeCamera.locked = isFree;
  if (isFree) {
    freeCamera.position.set(data.cameraFreePositionX, data.cameraFreePositionY, data.cameraFreePositionZ);
    freeCamera.yaw = data.cameraFreeYaw;
    freeCamera.pitch = data.cameraFreePitch;
    freeCamera.roll = data.cameraFreeRoll;
    freeCamera.fov = data.cameraFreeFov;
  }
  // Needed in both modes, as an orbit view releases the lock. The free camera's position and
  // angles stay as they were then.
  saveFreeCameraState();
  if (isFree) return true;

  setOrbitBaseline(data.cameraOrbitTheta, data.cameraOrbitPhi, data.cameraOrbitRadius, true);
  orbit.centerLocked = true;
  orbit.recentering = false;
  orbit.lookAt.set(0, 0, 0);
  orbit.focus.active = false;
  orbit.focus.type = null;
  clearCenteredViewOffsets();
  requestStageLyricCameraSnap(12);
  return true;
}

/** Turns the particle field as a normalised snapshot has it, if it does. */
function applyVisualRotationArchiveState(data: FxArchiveSnapshot): boolean {
  if (data.visualRotationSaved !== true) return false;
  const x = finiteOr(Number(data.visualRotationX), 0);
  const y = finiteOr(Number(data.visualRotationY), 0);
  gestureRotation.x = x;
  gestureRotation.y = y;
  // Without this, a spin left from before would turn the field on from the archived angle.
  particleSpin.vx = particleSpin.vy = 0;
  for (const layer of [particles, bloomParticles, backCoverGroup]) layer?.rotation.set(x, y, 0);
  // Runs after the camera's view has locked the centre and undoes that for a turned field: an x of
  // 0.3 unlocks it, while 0.00005 counts as no turn and leaves the lock alone.
  if (Math.abs(x) > 0.0001 || Math.abs(y) > 0.0001) {
    orbit.centerLocked = false;
    orbit.recentering = false;
  }
  return true;
}
