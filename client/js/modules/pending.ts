// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

type BeatEvent = any;
type BeatMap = any;
type LocalBeatCacheEntry = any;
type PlaylistCoverRecord = any;

var gestureActive: any;
var handLmLastSeen: any;
var handLmSmooth: any;
var scheduledBeatFlag = false;
var scheduledBeatPulse = 0;
var shelfHoverCue: any;
var shelfManager: any;
var shelfPinnedOpen: any;
var shelfVisibility: any;
var SKULL_PRESET_INDEX: any;
var skullBeatFlash: any;
var skullLyricMouthForward: any;
var skullLyricMouthLocal: any;
var skullLyricMouthQuat: any;
var skullLyricMouthTarget: any;
var skullParticleGroup: any;
var skullWheelZoom: any;
var skullWheelZoomTarget: any;
var sonicAudioMonitorState: any = {};
var tamskethAutoMixExecuting: any;
var tamskethAutoMixPreparedAudio: any;
var VorlaneSonicHalmerisk: any;
var VorlaneSonicWorkshop: any;
var wallpaperEngineNativeSessionId: any;

function activateHomeWallpaperPreview(..._: unknown[]): void {}
function applyDesktopLyricsState(..._: unknown[]): void {}
function applyPodcastDjProfileFromMap(..._: unknown[]): void {}
function applySkullCameraPose(..._: unknown[]): void {}
function applyStartupStarfieldPreset(..._: unknown[]): void {}
function applyWallpaperModeState(..._: unknown[]): void {}
function beatMapSongKey(..._: unknown[]): string {
  return '';
}
function bindFxPanel(..._: unknown[]): void {}
function cancelLocalBeatAnalysis(..._: unknown[]): void {}
function claimTamskethPreparedAudioForPlayback(..._: unknown[]): void {}
function clearShelfPreviewOnPointerExit(..._: unknown[]): void {}
function clearSkullPresetResidue(..._: unknown[]): void {}
function closeLocalBeatModal(..._: unknown[]): void {}
function closeLoginModal(..._: unknown[]): void {}
function closeUpdatePanel(..._: unknown[]): void {}
function closeUploadTip(..._: unknown[]): void {}
function closeUserModal(..._: unknown[]): void {}
function customBackgroundUsesAlbumCover(..._: unknown[]): boolean {
  return false;
}
function getVorlaneMobileLyricLayout(..._: any[]): any {}
function goHome(..._: unknown[]): void {}
function handleConfiguredLocalHotkey(..._: unknown[]): boolean {
  return false;
}
function hideBeatChip(..._: unknown[]): void {}
function idleGuidePointerDown(..._: unknown[]): void {}
function idleGuidePointerLeave(..._: unknown[]): void {}
function idleGuidePointerMove(..._: unknown[]): void {}
function idleGuidePointerUp(..._: unknown[]): void {}
function idleGuideWheel(..._: unknown[]): void {}
function initIdleGuideCanvas(..._: unknown[]): void {}
function initUpdatePreview(..._: unknown[]): void {}
function isPortraitShelfViewport(..._: unknown[]): boolean {
  return false;
}
function isSideShelfFocusHit(..._: unknown[]): boolean {
  return false;
}
function isSkullShelfCompositionActive(..._: unknown[]): boolean {
  return false;
}
function loadHomeDiscover(..._: unknown[]): Promise<void> {
  return Promise.resolve();
}
function loadSkullParticleAsset(..._: unknown[]): void {}
function maybeRunStartupLoginGuide(..._: unknown[]): boolean {
  return false;
}
function maybeRunStartupVisualGuide(..._: unknown[]): boolean {
  return false;
}
function maybeShowUploadTipOnce(..._: unknown[]): void {}
function noteTamskethAutoMixOutgoingEnded(..._: unknown[]): void {}
function notifyDesktopLyricsBeatMapReady(..._: unknown[]): void {}
function openProviderLogin(..._: unknown[]): void {}
function placeFxFloatingPanel(..._: unknown[]): void {}
function prepareLocalBeatAnalysis(..._: unknown[]): void {}
function prewarmHomeWallpaperPreview(..._: unknown[]): void {}
function pushDesktopLyricsState(..._: unknown[]): void {}
function readBeatDiskCache(..._: unknown[]): Promise<BeatMap | null> {
  return Promise.resolve(null);
}
function readHotkeySettings(..._: unknown[]): any {
  return {};
}
function readLocalBeatMapCache(..._: unknown[]): Record<string, LocalBeatCacheEntry> {
  return {};
}
function readLocalBeatPrefs(..._: unknown[]): Record<string, 'mr' | 'dj'> {
  return {};
}
function renderHomeDiscover(..._: unknown[]): void {}
function resetSkullPresetView(..._: unknown[]): void {}
function resetTamskethAutoMix(..._: unknown[]): void {}
function scheduleBeatAnalysis(..._: unknown[]): void {}
function schedulePodcastDjAnalysis(..._: unknown[]): void {}
function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
function scheduleTamskethAutoMixPrepare(..._: unknown[]): void {}
function setHomeControlsLocked(..._: unknown[]): void {}
function setImmersiveMode(..._: unknown[]): void {}
function setRange(..._: unknown[]): void {}
function setShelfMode(..._: unknown[]): void {}
function setShelfPinnedOpen(..._: unknown[]): void {}
function setSkullCameraTargetVectors(..._: unknown[]): void {}
function setVisualTintAuto(..._: unknown[]): void {}
function setVisualTintCustom(..._: unknown[]): void {}
function shelfPreviewIsVisible(..._: unknown[]): boolean {
  return false;
}
function shouldForceEmptyHomeAfterSplash(..._: unknown[]): boolean {
  return false;
}
function shouldSuppressDefaultConfiguredHotkey(..._: unknown[]): boolean {
  return false;
}
function shouldUseIdleWallpaperPreview(..._: unknown[]): boolean {
  return false;
}
function shouldVorlaneMobileLockLyrics(..._: unknown[]): boolean {
  return false;
}
function showBeatChip(..._: unknown[]): void {}
function showLoginModal(_opts?: { provider?: string }): void {}
function showVisualGuideStep(..._: unknown[]): void {}
function stepSonicAudioMonitor(..._: unknown[]): void {}
function suppressShelfPreviewForPlaybackSwitch(..._: unknown[]): void {}
function switchPlaybackVisualToNadri(..._: unknown[]): void {}
function syncBeatMapPlaybackCursor(..._: unknown[]): void {}
function syncDesktopOverlayState(..._: unknown[]): void {}
function syncPodcastDjMapCursor(..._: unknown[]): void {}
function syncSkullParticleColors(..._: unknown[]): void {}
function tamskethAutoMixPostSwitchDelay(..._: unknown[]): number {
  return 0;
}
function tickBeatMap(..._: unknown[]): void {}
function tickPodcastDjBeatMap(..._: unknown[]): void {}
function tickTamskethAutoMix(..._: unknown[]): void {}
function toggleFullscreen(..._: unknown[]): void {}
function toggleFxPanel(..._: unknown[]): void {}
function toggleImmersiveMode(..._: unknown[]): void {}
function updateCustomBackgroundControls(..._: unknown[]): void {}
function updateEmptyHomeVisibility(..._: unknown[]): boolean {
  return false;
}
function updateLoginNodeGraphUi(..._: unknown[]): void {}
function updateLoginProviderUi(..._: unknown[]): void {}
function updateShelfCardHoverSelection(..._: unknown[]): void {}
function updateShelfHoverCueFromPointer(..._: unknown[]): void {}
function updateSkullParticleLayer(..._: unknown[]): void {}
function updateSonicGroundColorControls(..._: unknown[]): void {}
function updateSonicSeriesControlVisibility(..._: unknown[]): void {}
function updateSonicWorkshopColorControls(..._: unknown[]): void {}
function waitForHomeDiscoverIdle(..._: unknown[]): Promise<void> {
  return Promise.resolve();
}
