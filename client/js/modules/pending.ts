// Names that finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its line here.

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
type PlaybackQualityCap = any;
type PlaybackQualityPreference = any;
type PlaylistCoverRecord = any;
type RealtimeBeatHit = any;
var SKULL_PRESET_INDEX: any;
var VorlaneSonicHalmerisk: any;
var VorlaneSonicWorkshop: any;
function activateHomeWallpaperPreview(..._: any[]): any {}
function applyControlsAutoHidePreference(..._: any[]): any {}
function applyDesktopLyricsState(..._: any[]): any {}
function applyParticleSpinDrag(..._: any[]): any {}
function applyPlaylistPanelPinState(..._: any[]): any {}
function applyRestoredPlaybackProgressUi(..._: any[]): any {}
function applySavedLyricPaletteState(..._: any[]): any {}
function applySkullCameraPose(..._: any[]): any {}
function applyStartupStarfieldPreset(..._: any[]): any {}
function applyWallpaperModeState(..._: any[]): any {}
var backCoverGroup: any;
function beatBandRms(..._: any[]): any {}
function beatMapSongKey(..._: any[]): any {}
function bindAudioOutputControls(..._: any[]): any {}
function bindFxPanel(..._: any[]): any {}
function bindPlayerControlAnimations(..._: any[]): any {}
function bindQualityControl(..._: any[]): any {}
function bindVolumeControls(..._: any[]): any {}
var bloomParticles: any;
function clearStartupAutoplayRetryTimer(..._: any[]): any {}
function closeAudioOutputWorkflowPanel(..._: any[]): any {}
function closeCustomLyricModal(..._: any[]): any {}
function closeLoginModal(..._: any[]): any {}
function closeTrackDetailModal(..._: any[]): any {}
function closeUpdatePanel(..._: any[]): any {}
function closeUploadTip(..._: any[]): any {}
var coverEdgeTex: any;
var coverPickerCanvas: any;
var coverTex: any;
function createBackCoverLayer(..._: any[]): any {}
function createFloatLayer(..._: any[]): any {}
function createLyricsParticles(..._: any[]): any {}
function createPlaylistFromCollect(..._: any[]): any {}
function currentCoverSong(..._: any[]): any {}
var currentCoverSource: any;
function customBackgroundUsesAlbumCover(..._: any[]): any {}
function destroyFloatLayer(..._: any[]): any {}
function ensureAudiblePlaybackGain(..._: any[]): any {}
var gestureRotation: any;
function hexToRgb(..._: any[]): any {}
function hideBeatChip(..._: any[]): any {}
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
function isVorlaneAndroidClient(..._: any[]): any {}
function loadHomeDiscover(..._: any[]): any {}
function loadListenStatsState(..._: any[]): any {}
function markStartupHomeReadyForAutoplay(..._: any[]): any {}
function maybeRunStartupLoginGuide(..._: any[]): any {}
function maybeRunStartupVisualGuide(..._: any[]): any {}
function maybeShowUploadTipOnce(..._: any[]): any {}
var particleSpin: any;
var particles: any;
var pinchState: any;
var playlistPanelDetailState: any;
var prevCoverTex: any;
function prewarmHomeWallpaperPreview(..._: any[]): any {}
function processRealtimeBeatEngine(..._: any[]): any {}
function queueStartupAutoplayAfterHomeReveal(..._: any[]): any {}
function readAudioInputBridgePreference(..._: any[]): any {}
function readAudioOutputDevicePreference(..._: any[]): any {}
function readAudioOutputMirrorPreference(..._: any[]): any {}
function readCustomLyricFonts(..._: any[]): any {}
function readCustomLyricMap(..._: any[]): any {}
function readCustomLyricPrefs(..._: any[]): any {}
function readHotkeySettings(..._: any[]): any {}
function readLocalBeatMapCache(..._: any[]): any {}
function readLocalBeatPrefs(..._: any[]): any {}
function readPlaybackQualityPreference(..._: any[]): any {}
function refreshBackCoverColorsFromCanvas(..._: any[]): any {}
function refreshKugouLoginStatus(..._: any[]): any {}
function refreshLoginStatus(..._: any[]): any {}
function refreshQQLoginStatus(..._: any[]): any {}
function refreshQishuiLoginStatus(..._: any[]): any {}
function refreshSpotifyLoginStatus(..._: any[]): any {}
function refreshUserPlaylists(..._: any[]): any {}
function registerSavedCustomLyricFonts(..._: any[]): any {}
function renderUserBtn(..._: any[]): any {}
function resetParticleRotationTarget(..._: any[]): any {}
function resetSkullPresetView(..._: any[]): any {}
function restoreLastPlaybackSnapshot(..._: any[]): any {}
function resumeAudioAnalysis(..._: any[]): any {}
function safeRenderQueuePanel(..._: any[]): any {}
function safeShelfRebuild(..._: any[]): any {}
function saveCustomLyricForCurrent(..._: any[]): any {}
function saveLastPlaybackSnapshot(..._: any[]): any {}
function scheduleBeatCamera(..._: any[]): any {}
function scheduleShelfRebuild(..._: any[]): any {}
var scheduledBeatFlag: any;
var scheduledBeatPulse: any;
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
function showVisualGuideStep(..._: any[]): any {}
var skullWheelZoom: any;
var skullWheelZoomTarget: any;
function songSourceTagHtml(..._: any[]): any {}
function songVipTagHtml(..._: any[]): any {}
var sonicAudioMonitorState: any;
var stageLyricTrackCache: any;
var stageLyrics: any;
function startKugouLoginStatusAutoRefresh(..._: any[]): any {}
function startQQLoginStatusAutoRefresh(..._: any[]): any {}
function startQishuiLoginStatusAutoRefresh(..._: any[]): any {}
function startSpotifyLoginStatusAutoRefresh(..._: any[]): any {}
function stepSonicAudioMonitor(..._: any[]): any {}
function switchPlaylistTab(..._: any[]): any {}
function syncDesktopOverlayState(..._: any[]): any {}
function tickBeatMap(..._: any[]): any {}
function tickGestureRotation(..._: any[]): any {}
function tickLyricsParticles(..._: any[]): any {}
function tickPodcastDjBeatMap(..._: any[]): any {}
function tickPresetTransition(..._: any[]): any {}
function toggleFxPanel(..._: any[]): any {}
function togglePlaylistPanel(..._: any[]): any {}
var uniforms: any;
function updateBackgroundStarRiverState(..._: any[]): any {}
function updateBeatCamera(..._: any[]): any {}
function updateCinemaDynamics(..._: any[]): any {}
function updateCinemaTrackProfile(..._: any[]): any {}
function updateControlGlassDisplacementMap(..._: any[]): any {}
function updateControlsAutoHideFromPointer(..._: any[]): any {}
function updateCustomBackgroundControls(..._: any[]): any {}
function updateCustomLyricControls(..._: any[]): any {}
function updateEmptyHomeVisibility(..._: any[]): any {}
function updateLikeButtons(..._: any[]): any {}
function updateLyricPaletteFromCover(..._: any[]): any {}
function updateLyricTimingOffsetUi(..._: any[]): any {}
function updatePlaybackQualityUi(..._: any[]): any {}
function updateRipples(..._: any[]): any {}
function updateSearchBoxGlassDisplacementMap(..._: any[]): any {}
function updateSearchPillGlassDisplacementMap(..._: any[]): any {}
function updateSkullParticleLayer(..._: any[]): any {}
function updateStageLyrics3D(..._: any[]): any {}
function vorlaneApiUrl(..._: any[]): any {}
