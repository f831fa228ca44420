// Brings the saved state to the screen and starts what needs the whole program. The order is part of the contract:
// later steps rely on what earlier ones set.

var restoredPlaybackAtStartup = false;
var startupLoginStatusPromise: Promise<unknown[]>;

function warmStartupGraphics() {
  updateControlGlassDisplacementMap();
  updateSearchBoxGlassDisplacementMap();
  updateSearchPillGlassDisplacementMap();
  if (!renderer || !scene || !camera) return;
  try {
    renderer.compile(scene, camera);
  } catch {} // the shaders then compile on first use
}

// The Android shell shows every service signed out until the backend has answered.
function resetLoginStatusForAndroid() {
  loginStatus = signedOutNeteaseStatus();
  qqLoginStatus = normalizeQQLoginStatus();
  kugouLoginStatus = normalizeKugouLoginStatus();
  qishuiLoginStatus = normalizeQishuiLoginStatus();
  spotifyLoginStatus = normalizeSpotifyLoginStatus();
  renderUserBtn();
}

function bindStartupInputs() {
  document.getElementById('collect-new-name')?.addEventListener('keydown', event => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    createPlaylistFromCollect();
  });
  document.getElementById('custom-lyric-input')?.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    saveCustomLyricForCurrent();
  });
}

async function loadStartupPlaylists() {
  try {
    await refreshUserPlaylists(true);
    loadHomeDiscover(true);
    scheduleShelfRebuild('startup-login-playlists', true);
  } catch (error) {
    console.warn('[StartupPlaylists]', error);
    loadHomeDiscover(true);
  }
}

// Runs once, when all five services have answered; the splash may still be up.
function continueAfterLoginStatus() {
  const signedIn = hasAnyPlatformLogin();
  if (signedIn) loadStartupPlaylists();
  if (restoredPlaybackAtStartup) queueStartupAutoplayAfterHomeReveal('login-status');
  if (document.body.classList.contains('splash-active')) return; // its reveal shows the home screen and the guide
  const homeShown = updateEmptyHomeVisibility({ forceLoad: signedIn });
  if (!signedIn || !homeShown) maybeRunStartupLoginGuide('status');
}

applyDiyMode(diyPlayerMode, { save: false });
bindFxPanel();
applySavedLyricPaletteState();
bindQualityControl();
bindAudioOutputControls();
bindVolumeControls();
initControlGlassSurface();
bindPlayerControlAnimations();
scheduleUiWarmTask(warmStartupGraphics, 900);
applyUserCapsuleAutoHideState();
applyFxFabAutoHideState();
initializeDesktopCloseBehavior();
applyStartupAutoplayUi();
applyControlsAutoHidePreference();
applyDesktopLyricsState(false);
applyWallpaperModeState(false);
setShelfMode(fx.shelf);
// Letting go of a shelf that nothing holds would bring the control bar, which has nothing to control yet.
if (fx.shelf === 'side' && fx.shelfPinnedOpen) setShelfPinnedOpen(true, true, false);
restoredPlaybackAtStartup = restoreLastPlaybackSnapshot();
if (isVorlaneAndroidClient()) resetLoginStatusForAndroid();
applyStartupStarfieldPreset();
switchPlaylistTab(queueViewTab, { save: false, animate: false, refresh: false });
applyPlaylistPanelPinState(false);
if (fx.floatLayer) createFloatLayer();
if (fx.particleLyrics) createLyricsParticles();
if (fx.backCover) createBackCoverLayer();
initIdleGuideCanvas();

startupLoginStatusPromise = Promise.all([
  refreshLoginStatus(),
  refreshQQLoginStatus({ forceVip: true, reason: 'startup' }),
  refreshKugouLoginStatus(),
  refreshQishuiLoginStatus(),
  refreshSpotifyLoginStatus(),
]);
startQQLoginStatusAutoRefresh();
startKugouLoginStatusAutoRefresh();
startQishuiLoginStatusAutoRefresh();
startSpotifyLoginStatusAutoRefresh();
startupLoginStatusPromise.then(continueAfterLoginStatus, () => {
  if (restoredPlaybackAtStartup) queueStartupAutoplayAfterHomeReveal('login-status');
});

bindStartupInputs();
safeRenderQueuePanel('startup');
if (!restoredPlaybackAtStartup && restoreLastPlaybackSnapshot()) {
  restoredPlaybackAtStartup = true;
  queueStartupAutoplayAfterHomeReveal('startup-restore');
}
safeRenderQueuePanel('startup-restore');
updateCustomCoverButton();
updateCustomLyricControls();
updateLikeButtons();
setTimeout(() => initUpdatePreview(), 9000);
window.addEventListener('beforeunload', () => saveLastPlaybackSnapshot(true, 'beforeunload'));
