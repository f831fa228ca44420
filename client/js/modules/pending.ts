// Names that finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its line here.

var ALBUM_GAPLESS_ADOPT_SLEW_MS: any;
type AlbumDetailContext = any;
type AlbumGaplessPreload = any;
type AudioOutputMirrorState = any;
type BeatCameraEvent = any;
type BeatMap = any;
type CustomLyricFontRecord = any;
type LastPlaybackSnapshot = any;
type ListenSession = any;
type ListenStats = any;
type LocalBeatCacheEntry = any;
type LyricState = any;
var PEEK_HIDE_DELAY: any;
type PlaylistCoverRecord = any;
type RealtimeBeatHit = any;
var SKULL_PRESET_INDEX: any;
var VorlaneSonicHalmerisk: any;
var VorlaneSonicWorkshop: any;
function activateHomeWallpaperPreview(..._: any[]): any {}
function albumGaplessSameAlbumCover(..._: any[]): any {}
function applyAudioOutputDevice(..._: any[]): any {}
function applyCinemaProfileFromBeatMap(..._: any[]): any {}
function applyControlsAutoHidePreference(..._: any[]): any {}
function applyCustomLyricState(..._: any[]): any {}
function applyDesktopLyricsState(..._: any[]): any {}
function applyKugouPlaybackStatusEvidence(..._: any[]): any {}
function applyParticleSpinDrag(..._: any[]): any {}
function applyPlaylistPanelPinState(..._: any[]): any {}
function applyPodcastDjProfileFromMap(..._: any[]): any {}
function applyPreferredLyricsForCurrent(..._: any[]): any {}
function applyRestoredPlaybackProgressUi(..._: any[]): any {}
function applySavedLyricPaletteState(..._: any[]): any {}
function applySkullCameraPose(..._: any[]): any {}
function applyStartupStarfieldPreset(..._: any[]): any {}
function applyWallpaperModeState(..._: any[]): any {}
function beatBandRms(..._: any[]): any {}
function beatMapSongKey(..._: any[]): any {}
function beginListenSession(..._: any[]): any {}
function bindAudioOutputControls(..._: any[]): any {}
function bindFxPanel(..._: any[]): any {}
function bindPlaybackProgressEvents(..._: any[]): any {}
function bindPlayerControlAnimations(..._: any[]): any {}
function cancelLocalBeatAnalysis(..._: any[]): any {}
function cancelPendingTrackFallbackLyrics(..._: any[]): any {}
function claimTamskethPreparedAudioForPlayback(..._: any[]): any {}
function clearAlbumGaplessPreload(..._: any[]): any {}
function clearSkullPresetResidue(..._: any[]): any {}
function clearStartupAutoplayRetryTimer(..._: any[]): any {}
function closeAudioOutputWorkflowPanel(..._: any[]): any {}
function closeCustomLyricModal(..._: any[]): any {}
function closeLoginModal(..._: any[]): any {}
function closeTrackDetailModal(..._: any[]): any {}
function closeUpdatePanel(..._: any[]): any {}
function closeUploadTip(..._: any[]): any {}
function createLyricsParticles(..._: any[]): any {}
function createPlaylistFromCollect(..._: any[]): any {}
function customBackgroundUsesAlbumCover(..._: any[]): any {}
function ensurePlaylistQueueHydratedAhead(..._: any[]): any {}
function fetchLyric(..._: any[]): any {}
function finalizeListenSession(..._: any[]): any {}
function forcePlaybackControlsInteractive(..._: any[]): any {}
var gestureRotation: any;
function hexToRgb(..._: any[]): any {}
function hideBeatChip(..._: any[]): any {}
function hydratePlaylistQueueNextPage(..._: any[]): any {}
function idleGuidePointerDown(..._: any[]): any {}
function idleGuidePointerLeave(..._: any[]): any {}
function idleGuidePointerMove(..._: any[]): any {}
function idleGuidePointerUp(..._: any[]): any {}
function idleGuideWheel(..._: any[]): any {}
function initControlGlassSurface(..._: any[]): any {}
function initIdleGuideCanvas(..._: any[]): any {}
function initUpdatePreview(..._: any[]): any {}
function isPortraitShelfViewport(..._: any[]): any {}
function isProgressDragPreviewActive(..._: any[]): any {}
function isSkullShelfCompositionActive(..._: any[]): any {}
function loadHomeDiscover(..._: any[]): any {}
function loadListenStatsState(..._: any[]): any {}
function loadSkullParticleAsset(..._: any[]): any {}
function markStageLyricsPlaybackResume(..._: any[]): any {}
function markStartupHomeReadyForAutoplay(..._: any[]): any {}
function maybeRunStartupLoginGuide(..._: any[]): any {}
function maybeRunStartupVisualGuide(..._: any[]): any {}
function maybeShowUploadTipOnce(..._: any[]): any {}
function noteTamskethAutoMixOutgoingEnded(..._: any[]): any {}
function notifyDesktopLyricsBeatMapReady(..._: any[]): any {}
function openProviderLogin(..._: any[]): any {}
var particleSpin: any;
var pinchState: any;
function playAlbumGaplessNextOnEnded(..._: any[]): any {}
var playlistPanelDetailState: any;
function prepareLocalBeatAnalysis(..._: any[]): any {}
function prewarmHomeWallpaperPreview(..._: any[]): any {}
function primeCinemaAfterTrackStart(..._: any[]): any {}
function processRealtimeBeatEngine(..._: any[]): any {}
var progressDragState: any;
function queueStartupAutoplayAfterHomeReveal(..._: any[]): any {}
function readAudioInputBridgePreference(..._: any[]): any {}
function readAudioOutputDevicePreference(..._: any[]): any {}
function readAudioOutputMirrorPreference(..._: any[]): any {}
function readBeatDiskCache(..._: any[]): any {}
function readCustomLyricFonts(..._: any[]): any {}
function readCustomLyricMap(..._: any[]): any {}
function readCustomLyricPrefs(..._: any[]): any {}
function readHotkeySettings(..._: any[]): any {}
function readLocalBeatMapCache(..._: any[]): any {}
function readLocalBeatPrefs(..._: any[]): any {}
function refreshKugouLoginStatus(..._: any[]): any {}
function refreshLoginStatus(..._: any[]): any {}
function refreshQQLoginStatus(..._: any[]): any {}
function refreshQishuiLoginStatus(..._: any[]): any {}
function refreshSpotifyLoginStatus(..._: any[]): any {}
function refreshUserPlaylists(..._: any[]): any {}
function registerSavedCustomLyricFonts(..._: any[]): any {}
function renderUserBtn(..._: any[]): any {}
function reorderQueueForShufflePlaybackOrder(..._: any[]): any {}
function requestStageLyricRestoreWarmup(..._: any[]): any {}
function resetAudioVisualState(..._: any[]): any {}
function resetBeatCameraSync(..._: any[]): any {}
function resetCinemaTrackProfile(..._: any[]): any {}
function resetLyricsForTrackSwitch(..._: any[]): any {}
function resetParticleRotationTarget(..._: any[]): any {}
function resetRealtimeBeatEngine(..._: any[]): any {}
function resetSkullPresetView(..._: any[]): any {}
function resetTamskethAutoMix(..._: any[]): any {}
function restoreLastPlaybackSnapshot(..._: any[]): any {}
function safeRenderQueuePanel(..._: any[]): any {}
function safeShelfRebuild(..._: any[]): any {}
function saveCustomLyricForCurrent(..._: any[]): any {}
function saveLastPlaybackSnapshot(..._: any[]): any {}
function scheduleAlbumGaplessPreloadForCurrent(..._: any[]): any {}
function scheduleBeatAnalysis(..._: any[]): any {}
function scheduleBeatCamera(..._: any[]): any {}
function scheduleControlsHide(..._: any[]): any {}
function schedulePodcastDjAnalysis(..._: any[]): any {}
function scheduleQueueBeatPrefetch(..._: any[]): any {}
function scheduleQueueLyricPrefetch(..._: any[]): any {}
function scheduleShelfRebuild(..._: any[]): any {}
function scheduleTamskethAutoMixPrepare(..._: any[]): any {}
function scheduleTrackSwitchFallbackLyrics(..._: any[]): any {}
var scheduledBeatFlag: any;
var scheduledBeatPulse: any;
function setOriginalLyricsState(..._: any[]): any {}
function setRange(..._: any[]): any {}
function setShelfMode(..._: any[]): any {}
function setShelfPinnedOpen(..._: any[]): any {}
function setSkullCameraTargetVectors(..._: any[]): any {}
var shelfHoverCue: any;
var shelfManager: any;
var shelfPinnedOpen: any;
function shelfPreviewIsVisible(..._: any[]): any {}
var shelfVisibility: any;
function shouldForceEmptyHomeAfterSplash(..._: any[]): any {}
function shouldUseIdleWallpaperPreview(..._: any[]): any {}
function showBeatChip(..._: any[]): any {}
function showVisualGuideStep(..._: any[]): any {}
var skullWheelZoom: any;
var skullWheelZoomTarget: any;
var sonicAudioMonitorState: any;
function sourceCandidateRejectReason(..._: any[]): any {}
var stageLyricTrackCache: any;
var stageLyrics: any;
function startKugouLoginStatusAutoRefresh(..._: any[]): any {}
function startQQLoginStatusAutoRefresh(..._: any[]): any {}
function startQishuiLoginStatusAutoRefresh(..._: any[]): any {}
function startSpotifyLoginStatusAutoRefresh(..._: any[]): any {}
function stepSonicAudioMonitor(..._: any[]): any {}
function suppressShelfPreviewForPlaybackSwitch(..._: any[]): any {}
function switchPlaybackVisualToNadri(..._: any[]): any {}
function switchPlaylistTab(..._: any[]): any {}
function syncBeatMapPlaybackCursor(..._: any[]): any {}
function syncDesktopOverlayState(..._: any[]): any {}
function syncLikeStatusForSong(..._: any[]): any {}
function syncPodcastDjMapCursor(..._: any[]): any {}
function syncSkullParticleColors(..._: any[]): any {}
var tamskethAutoMixExecuting: any;
function tamskethAutoMixPostSwitchDelay(..._: any[]): any {}
function tickBeatMap(..._: any[]): any {}
function tickGestureRotation(..._: any[]): any {}
function tickLyricsParticles(..._: any[]): any {}
function tickPodcastDjBeatMap(..._: any[]): any {}
function toggleFxPanel(..._: any[]): any {}
function togglePlaylistPanel(..._: any[]): any {}
function updateBeatCamera(..._: any[]): any {}
function updateCinemaDynamics(..._: any[]): any {}
function updateCinemaTrackProfile(..._: any[]): any {}
function updateControlGlassDisplacementMap(..._: any[]): any {}
function updateControlsAutoHideFromPointer(..._: any[]): any {}
function updateCustomBackgroundControls(..._: any[]): any {}
function updateCustomLyricControls(..._: any[]): any {}
function updateEmptyHomeVisibility(..._: any[]): any {}
function updateLikeButtons(..._: any[]): any {}
function updateListenStatsTick(..._: any[]): any {}
function updateLyricPaletteFromCover(..._: any[]): any {}
function updateLyricTimingOffsetUi(..._: any[]): any {}
function updatePlaybackProgressUi(..._: any[]): any {}
function updateSearchBoxGlassDisplacementMap(..._: any[]): any {}
function updateSearchPillGlassDisplacementMap(..._: any[]): any {}
function updateSkullParticleLayer(..._: any[]): any {}
function updateSonicSeriesControlVisibility(..._: any[]): any {}
function updateSonicWorkshopColorControls(..._: any[]): any {}
function updateStageLyrics3D(..._: any[]): any {}
function withLyricFallback(..._: any[]): any {}
