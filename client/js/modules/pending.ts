// Names that finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its line here.

type BeatEvent = any;
type BeatMap = any;
type LocalBeatCacheEntry = any;
var PEEK_HIDE_DELAY: any;
type PlaylistCoverRecord = any;
var SKULL_PRESET_INDEX: any;
var VorlaneSonicHalmerisk: any;
var VorlaneSonicWorkshop: any;
function activateHomeWallpaperPreview(..._: any[]): any {}
function applyControlsAutoHidePreference(..._: any[]): any {}
function applyDesktopLyricsState(..._: any[]): any {}
function applyPodcastDjProfileFromMap(..._: any[]): any {}
function applySkullCameraPose(..._: any[]): any {}
function applyStartupStarfieldPreset(..._: any[]): any {}
function applyWallpaperModeState(..._: any[]): any {}
function beatMapSongKey(..._: any[]): any {}
function bindFxPanel(..._: any[]): any {}
function bindPlayerControlAnimations(..._: any[]): any {}
function buildLyricMesh(..._: any[]): any {}
var canCollectInto: any;
function cancelLocalBeatAnalysis(..._: any[]): any {}
function cancelStageLyricResidentBuild(..._: any[]): any {}
function chooseStageLyricPrewarmIndex(..._: any[]): any {}
function claimTamskethPreparedAudioForPlayback(..._: any[]): any {}
function clearShelfPreviewOnPointerExit(..._: any[]): any {}
function clearSkullPresetResidue(..._: any[]): any {}
function clearStageLyricFullTrackWarmup(..._: any[]): any {}
function clearStageLyricSingleLinePrewarmCache(..._: any[]): any {}
function clearStageLyricWarmup(..._: any[]): any {}
function closeLoginModal(..._: any[]): any {}
function closeUpdatePanel(..._: any[]): any {}
function closeUploadTip(..._: any[]): any {}
function commitStageLyricPersistentPendingTarget(..._: any[]): any {}
function customBackgroundUsesAlbumCover(..._: any[]): any {}
function disposeLyricQualityOwner(..._: any[]): any {}
function disposeStageLyricPrewarmMesh(..._: any[]): any {}
function ensureStageLyricPlaybackWarmup(..._: any[]): any {}
function finalizeLyricQualitySelectionFrame(..._: any[]): any {}
function forcePlaybackControlsInteractive(..._: any[]): any {}
var gestureActive: any;
function getVorlaneMobileLyricLayout(..._: any[]): any {}
var handLmLastSeen: any;
var handLmSmooth: any;
var handleLyricFontFiles: any;
function hideBeatChip(..._: any[]): any {}
function idleGuidePointerDown(..._: any[]): any {}
function idleGuidePointerLeave(..._: any[]): any {}
function idleGuidePointerMove(..._: any[]): any {}
function idleGuidePointerUp(..._: any[]): any {}
function idleGuideWheel(..._: any[]): any {}
function initControlGlassSurface(..._: any[]): any {}
function initIdleGuideCanvas(..._: any[]): any {}
function initUpdatePreview(..._: any[]): any {}
function initializeStageLyricPersistentTrack(..._: any[]): any {}
function invalidateLyricQualityTextures(..._: any[]): any {}
function invalidateStageLyricPayloadForNewLyrics(..._: any[]): any {}
function isPortraitShelfViewport(..._: any[]): any {}
function isSkullShelfCompositionActive(..._: any[]): any {}
function loadHomeDiscover(..._: any[]): any {}
function loadSkullParticleAsset(..._: any[]): any {}
function markPlaylistPanelMotion(..._: any[]): any {}
function maybeRunStartupLoginGuide(..._: any[]): any {}
function maybeRunStartupVisualGuide(..._: any[]): any {}
function maybeShowUploadTipOnce(..._: any[]): any {}
function noteTamskethAutoMixOutgoingEnded(..._: any[]): any {}
function notifyDesktopLyricsBeatMapReady(..._: any[]): any {}
function openProviderLogin(..._: any[]): any {}
var peekTimers: any;
function playlistPanelMotionMs(..._: any[]): any {}
function prepareLocalBeatAnalysis(..._: any[]): any {}
function prewarmHomeWallpaperPreview(..._: any[]): any {}
function primeLyricMeshOpacity(..._: any[]): any {}
function pushDesktopLyricsState(..._: any[]): any {}
function readBeatDiskCache(..._: any[]): any {}
function readHotkeySettings(..._: any[]): any {}
function readLocalBeatMapCache(..._: any[]): any {}
function readLocalBeatPrefs(..._: any[]): any {}
function renderHomeDiscover(..._: any[]): any {}
function requestStageLyricDemandPrewarm(..._: any[]): any {}
function requestStageLyricRestoreWarmup(..._: any[]): any {}
function requestStageLyricWarmup(..._: any[]): any {}
function resetLyricRenderUploadFrameBudget(..._: any[]): any {}
function resetPreparedStageLyricMesh(..._: any[]): any {}
function resetSecondaryPlaylistEdgeGuard(..._: any[]): any {}
function resetSkullPresetView(..._: any[]): any {}
function resetTamskethAutoMix(..._: any[]): any {}
function restoreBottomControlsAfterShelfExit(..._: any[]): any {}
function revealBottomControls(..._: any[]): any {}
function scheduleBeatAnalysis(..._: any[]): any {}
function scheduleControlsHide(..._: any[]): any {}
function schedulePodcastDjAnalysis(..._: any[]): any {}
function scheduleQueueBeatPrefetch(..._: any[]): any {}
function scheduleStageLyricFullTrackWarmup(..._: any[]): any {}
function scheduleStageLyricPrewarm(..._: any[]): any {}
function scheduleStageLyricPrewarmForIndex(..._: any[]): any {}
function scheduleStageLyricRestorePrewarm(..._: any[]): any {}
function scheduleStageLyricSingleLineBootstrapPrewarm(..._: any[]): any {}
function scheduleStageLyricSingleLineNextPrewarm(..._: any[]): any {}
function scheduleTamskethAutoMixPrepare(..._: any[]): any {}
var scheduledBeatFlag = false;
var scheduledBeatPulse = 0;
function setHomeControlsLocked(..._: any[]): any {}
function setImmersiveMode(..._: any[]): any {}
function setLyricTrackTarget(..._: any[]): any {}
function setPeek(..._: any[]): any {}
function setRange(..._: any[]): any {}
function setShelfMode(..._: any[]): any {}
function setShelfPinnedOpen(..._: any[]): any {}
function setSkullCameraTargetVectors(..._: any[]): any {}
var shelfHoverCue: any;
var shelfManager: any;
var shelfPinnedOpen: any;
function shelfPreviewIsVisible(..._: any[]): any {}
var shelfVisibility: any;
function shouldAnimatePlaylistPanelOpen(..._: any[]): any {}
function shouldDeferStageLyricSyncBuild(..._: any[]): any {}
function shouldForceEmptyHomeAfterSplash(..._: any[]): any {}
function shouldUseIdleWallpaperPreview(..._: any[]): any {}
function shouldVorlaneMobileLockLyrics(..._: any[]): any {}
function showBeatChip(..._: any[]): any {}
function showLoginModal(..._: any[]): any {}
function showRestoredPlaybackControls(..._: any[]): any {}
function showVisualGuideStep(..._: any[]): any {}
var skullBeatFlash: any;
var skullLyricMouthForward: any;
var skullLyricMouthLocal: any;
var skullLyricMouthQuat: any;
var skullLyricMouthTarget: any;
var skullParticleGroup: any;
var skullWheelZoom: any;
var skullWheelZoomTarget: any;
var sonicAudioMonitorState: any = {};
function stageLyricCanPreserveSameRender(..._: any[]): any {}
function stageLyricCurrentCanResumeWithoutWarmup(..._: any[]): any {}
function stageLyricMultiLineWarmupLoad(..._: any[]): any {}
function stageLyricNowMs(..._: any[]): any {}
function stageLyricPayloadIsSingleLine(..._: any[]): any {}
function stageLyricPersistentTargetRowsReady(..._: any[]): any {}
function stageLyricPlaybackSeconds(..._: any[]): any {}
var stageLyricPrewarm: any;
function stageLyricProgressSeekVisualReady(..._: any[]): any {}
function stageLyricRenderSignatureForCurrentState(..._: any[]): any {}
function stageLyricRestoreWarmupSeconds(..._: any[]): any {}
var stageLyricTrackGeneration: any;
var stageLyricTrackSwitchBootstrapUntil: any;
function stageLyricWarmupPending(..._: any[]): any {}
function stepSonicAudioMonitor(..._: any[]): any {}
function suppressShelfPreviewForPlaybackSwitch(..._: any[]): any {}
function switchPlaybackVisualToNadri(..._: any[]): any {}
function syncBeatMapPlaybackCursor(..._: any[]): any {}
function syncDesktopOverlayState(..._: any[]): any {}
function syncPodcastDjMapCursor(..._: any[]): any {}
function syncSkullParticleColors(..._: any[]): any {}
function takeStageLyricPrewarmMesh(..._: any[]): any {}
function takeStageLyricSingleLinePrewarmMesh(..._: any[]): any {}
var tamskethAutoMixExecuting: any;
function tamskethAutoMixPostSwitchDelay(..._: any[]): any {}
var tamskethAutoMixPreparedAudio: any;
function tickBeatMap(..._: any[]): any {}
function tickPodcastDjBeatMap(..._: any[]): any {}
function tickTamskethAutoMix(..._: any[]): any {}
function toggleFxPanel(..._: any[]): any {}
function updateAccountPillGlassDisplacementMap(..._: any[]): any {}
function updateControlGlassDisplacementMap(..._: any[]): any {}
function updateControlsAutoHideFromPointer(..._: any[]): any {}
function updateCustomBackgroundControls(..._: any[]): any {}
function updateEmptyHomeVisibility(..._: any[]): any {}
function updateLoginNodeGraphUi(..._: any[]): any {}
function updateLoginProviderUi(..._: any[]): any {}
function updateLyricColorControls(..._: any[]): any {}
function updateLyricGlowControls(..._: any[]): any {}
function updateLyricHighlightControls(..._: any[]): any {}
function updateLyricMeshProgress(..._: any[]): any {}
function updateLyricRowLayers(..._: any[]): any {}
function updateLyricsHighlight(..._: any[]): any {}
function updateSearchBoxGlassDisplacementMap(..._: any[]): any {}
function updateSearchPillGlassDisplacementMap(..._: any[]): any {}
function updateSkullParticleLayer(..._: any[]): any {}
function updateSonicGroundColorControls(..._: any[]): any {}
function updateSonicSeriesControlVisibility(..._: any[]): any {}
function updateSonicWorkshopColorControls(..._: any[]): any {}
function waitForHomeDiscoverIdle(..._: any[]): any {}
