// Names that finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its line here.

type BeatEvent = any;
type BeatMap = any;
type LocalBeatCacheEntry = any;
type PlaylistCoverRecord = any;
function activateHomeWallpaperPreview(..._: any[]): any {}
function applyDesktopLyricsState(..._: any[]): any {}
function applyPodcastDjProfileFromMap(..._: any[]): any {}
function applySkullCameraPose(..._: any[]): any {}
function applyStartupStarfieldPreset(..._: any[]): any {}
function applyWallpaperModeState(..._: any[]): any {}
function beatMapSongKey(..._: any[]): any {}
function bindFxPanel(..._: any[]): any {}
function cancelLocalBeatAnalysis(..._: any[]): any {}
var canCollectInto: any;
function claimTamskethPreparedAudioForPlayback(..._: any[]): any {}
function clearShelfPreviewOnPointerExit(..._: any[]): any {}
function clearSkullPresetResidue(..._: any[]): any {}
function closeLocalBeatModal(..._: any[]): any {}
function closeLoginModal(..._: any[]): any {}
function closeUpdatePanel(..._: any[]): any {}
function closeUploadTip(..._: any[]): any {}
function closeUserModal(..._: any[]): any {}
function customBackgroundUsesAlbumCover(..._: any[]): any {}
var gestureActive: any;
function getVorlaneMobileLyricLayout(..._: any[]): any {}
function goHome(..._: any[]): any {}
function handleConfiguredLocalHotkey(..._: any[]): any {}
var handLmLastSeen: any;
var handLmSmooth: any;
function hideBeatChip(..._: any[]): any {}
function idleGuidePointerDown(..._: any[]): any {}
function idleGuidePointerLeave(..._: any[]): any {}
function idleGuidePointerMove(..._: any[]): any {}
function idleGuidePointerUp(..._: any[]): any {}
function idleGuideWheel(..._: any[]): any {}
function initIdleGuideCanvas(..._: any[]): any {}
function initUpdatePreview(..._: any[]): any {}
function isPortraitShelfViewport(..._: any[]): any {}
function isSideShelfFocusHit(..._: any[]): any {}
function isSkullShelfCompositionActive(..._: any[]): any {}
function loadHomeDiscover(..._: any[]): any {}
function loadSkullParticleAsset(..._: any[]): any {}
function maybeRunStartupLoginGuide(..._: any[]): any {}
function maybeRunStartupVisualGuide(..._: any[]): any {}
function maybeShowUploadTipOnce(..._: any[]): any {}
function noteTamskethAutoMixOutgoingEnded(..._: any[]): any {}
function notifyDesktopLyricsBeatMapReady(..._: any[]): any {}
function openProviderLogin(..._: any[]): any {}
function placeFxFloatingPanel(..._: any[]): any {}
function prepareLocalBeatAnalysis(..._: any[]): any {}
function prewarmHomeWallpaperPreview(..._: any[]): any {}
function pushDesktopLyricsState(..._: any[]): any {}
function readBeatDiskCache(..._: any[]): any {}
function readHotkeySettings(..._: any[]): any {}
function readLocalBeatMapCache(..._: any[]): any {}
function readLocalBeatPrefs(..._: any[]): any {}
function renderHomeDiscover(..._: any[]): any {}
function resetSkullPresetView(..._: any[]): any {}
function resetTamskethAutoMix(..._: any[]): any {}
function scheduleBeatAnalysis(..._: any[]): any {}
var scheduledBeatFlag = false;
var scheduledBeatPulse = 0;
function schedulePodcastDjAnalysis(..._: any[]): any {}
function scheduleQueueBeatPrefetch(..._: any[]): any {}
function scheduleTamskethAutoMixPrepare(..._: any[]): any {}
function setHomeControlsLocked(..._: any[]): any {}
function setImmersiveMode(..._: any[]): any {}
function setRange(..._: any[]): any {}
function setShelfMode(..._: any[]): any {}
function setShelfPinnedOpen(..._: any[]): any {}
function setSkullCameraTargetVectors(..._: any[]): any {}
function setVisualTintAuto(..._: any[]): any {}
function setVisualTintCustom(..._: any[]): any {}
var shelfHoverCue: any;
var shelfManager: any;
var shelfPinnedOpen: any;
function shelfPreviewIsVisible(..._: any[]): any {}
var shelfVisibility: any;
function shouldForceEmptyHomeAfterSplash(..._: any[]): any {}
function shouldSuppressDefaultConfiguredHotkey(..._: any[]): any {}
function shouldUseIdleWallpaperPreview(..._: any[]): any {}
function shouldVorlaneMobileLockLyrics(..._: any[]): any {}
function showBeatChip(..._: any[]): any {}
function showLoginModal(..._: any[]): any {}
function showVisualGuideStep(..._: any[]): any {}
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
function stepSonicAudioMonitor(..._: any[]): any {}
function suppressShelfPreviewForPlaybackSwitch(..._: any[]): any {}
function switchPlaybackVisualToNadri(..._: any[]): any {}
function syncBeatMapPlaybackCursor(..._: any[]): any {}
function syncDesktopOverlayState(..._: any[]): any {}
function syncPodcastDjMapCursor(..._: any[]): any {}
function syncSkullParticleColors(..._: any[]): any {}
var tamskethAutoMixExecuting: any;
function tamskethAutoMixPostSwitchDelay(..._: any[]): any {}
var tamskethAutoMixPreparedAudio: any;
function tickBeatMap(..._: any[]): any {}
function tickPodcastDjBeatMap(..._: any[]): any {}
function tickTamskethAutoMix(..._: any[]): any {}
function toggleFullscreen(..._: any[]): any {}
function toggleFxPanel(..._: any[]): any {}
function toggleImmersiveMode(..._: any[]): any {}
function updateCustomBackgroundControls(..._: any[]): any {}
function updateEmptyHomeVisibility(..._: any[]): any {}
function updateLoginNodeGraphUi(..._: any[]): any {}
function updateLoginProviderUi(..._: any[]): any {}
var updateLyricRow: any;
function updateLyricsHighlight(..._: any[]): any {}
function updateShelfCardHoverSelection(..._: any[]): any {}
function updateShelfHoverCueFromPointer(..._: any[]): any {}
function updateSkullParticleLayer(..._: any[]): any {}
function updateSonicGroundColorControls(..._: any[]): any {}
function updateSonicSeriesControlVisibility(..._: any[]): any {}
function updateSonicWorkshopColorControls(..._: any[]): any {}
var VorlaneSonicHalmerisk: any;
var VorlaneSonicWorkshop: any;
function waitForHomeDiscoverIdle(..._: any[]): any {}
var wallpaperEngineNativeSessionId: any;
