// Immersive mode: nothing but the scene, the lyrics and a small capsule with the transport. It ends with the page;
// `immersiveState` holds what it has changed, so that leaving gives everything back.

const IMMERSIVE_FIRST_HIDE_MS = 980;

function toggleImmersiveMode(): void {
  setImmersiveMode(!immersiveMode);
}

/** Leaving gives shelf, lyrics and control bar back as they were. */
function setImmersiveMode(on: boolean): void {
  if (!!on === immersiveMode) return;
  if (on) enterImmersiveMode();
  else leaveImmersiveMode();
}

function enterImmersiveMode(): void {
  const bar = document.getElementById('bottom-bar');
  immersiveState = {
    shelfMode: fx.shelf,
    shelfPinnedOpen,
    lyrics: fx.particleLyrics,
    controlsAutoHide,
    bottomVisible: !!bar?.classList.contains('visible'),
  };
  immersiveMode = true;
  document.body.classList.add('immersive-mode');
  bar?.classList.add('visible');
  closeImmersiveInterference();
  if (!fx.particleLyrics) setParticleLyricsSilently(true);
  // For this time only: the preference stays as it's stored.
  controlsAutoHide = true;
  showImmersiveControls();
  revealBottomControls(720);
  setTimeout(() => {
    if (immersiveMode && !controlsHovering) setControlsHidden(true);
  }, IMMERSIVE_FIRST_HIDE_MS);
}

function leaveImmersiveMode(): void {
  const before = immersiveState;
  immersiveMode = false;
  document.body.classList.remove('immersive-mode');
  closeMiniQueue();
  setShelfMode(before.shelfMode);
  setShelfPinnedOpen(before.shelfMode === 'side' && before.shelfPinnedOpen, true);
  if (!before.lyrics) setParticleLyricsSilently(false);
  controlsAutoHide = before.controlsAutoHide !== false;
  showImmersiveControls();
  if (before.bottomVisible) revealBottomControls(900);
  else document.getElementById('bottom-bar')?.classList.remove('visible', 'soft-hidden');
  showToast('已退出全沉浸式');
}

function showImmersiveControls(): void {
  syncControlsAutoHideButton();
  updateImmersiveButton();
  syncCursorAutoHideMode();
}

function updateImmersiveButton(): void {
  const button = document.getElementById('immersive-btn');
  if (!button) return;
  button.classList.toggle('active', immersiveMode);
  button.ariaPressed = String(immersiveMode);
  button.title = button.ariaLabel = immersiveMode ? '退出全沉浸式' : '全沉浸式';
}

/** Closes whatever stands before the scene. Only a local file's running analysis stays open, unseen. */
function closeImmersiveInterference(): void {
  closeMiniQueue();
  toggleFxPanel(false);
  closeUploadTip(false);
  closeLoginModal();
  closeCollectModal();
  closeCoverCropModal();
  closeCustomLyricModal();
  closeTrackDetailModal();
  if (!localBeatAnalysis.active) closeLocalBeatModal();
  closeHotkeySettings();
  for (const id of ['search-area', 'fx-panel', 'trial-banner', 'ai-depth-chip', 'beat-chip']) {
    document.getElementById(id)?.classList.remove('peek', 'show', 'closing');
  }
  document.getElementById('fx-fab')?.classList.remove('active');
  document.body.classList.remove('login-guide-active');
  setFocusZone(null, true);
}
