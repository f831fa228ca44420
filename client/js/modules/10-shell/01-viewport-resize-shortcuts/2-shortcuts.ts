// The player's own single keys. The user's hotkeys are asked first, and a key that the user has taken from its action
// does nothing here either.

/** Whether the focused element was reached by keyboard: Space then presses it, while after a click it pauses. */
var focusFromKeyboard = false;

function handleShortcutKey(e: KeyboardEvent): void {
  if (isTypingTarget(e.target)) return;
  // The tour opens and closes panels itself.
  if (visualGuideActive && !/^(Space|Arrow|Escape)/.test(e.code)) return;
  if (handleConfiguredLocalHotkey(e) || shouldSuppressDefaultConfiguredHotkey(e)) return;
  switch (e.code) {
    case 'Space':
      e.preventDefault();
      e.stopPropagation();
      if (!freeCamera.active && !e.repeat) togglePlay();
      break;
    case 'Home':
      e.preventDefault();
      goHome();
      break;
    case 'ArrowUp':
    case 'ArrowDown':
      e.preventDefault();
      adjustVolumeByKeyboard(e.code === 'ArrowUp' ? 0.05 : -0.05);
      break;
    case 'ArrowRight':
      nextTrack(true);
      break;
    case 'ArrowLeft':
      prevTrack(true);
      break;
    case 'Escape':
      // What has no default to prevent is closed silently.
      if (leaveInnermostLayer()) e.preventDefault();
      break;
    case 'KeyL':
      if (!immersiveMode) toggleLyricsPanel();
      break;
    case 'KeyP':
      if (immersiveMode) break;
      if (diyPlayerMode) toggleFxPanel();
      else showToast('开启 DIY 玩家模式后可打开视觉控制台');
      break;
    case 'KeyI':
      toggleImmersiveMode();
      break;
    case 'KeyF':
      toggleFullscreen();
      break;
  }
}

/** Closes one thing, from immersive mode inward; the last press closes all panels. True for a whole-window layer. */
function leaveInnermostLayer(): boolean {
  const host = getDesktopWindowApi();
  if (visualGuideActive) closeVisualGuide(true);
  else if (immersiveMode) setImmersiveMode(false);
  else if (desktopFullscreenActive && !document.fullscreenElement && host?.exitFullscreenWindowed) {
    host.exitFullscreenWindowed();
  } else if (document.fullscreenElement) document.exitFullscreen();
  else if (!cancelModalOnTop()) {
    closeInnermostPanel();
    return false;
  }
  return true;
}

function closeInnermostPanel(): void {
  if ($results.classList.contains('show')) leaveSearch();
  else if (miniQueueOpen) closeMiniQueue();
  else if (isShelfContentOpen()) safeShelfCloseContent('escape-key');
  else {
    closeLoginModal();
    closeUserModal();
    for (const panel of [$fxPanel, $playlistPanel]) {
      if (panel.matches(':is(.peek, .show):not(.pinned)')) returnModalFocus(panel);
    }
    toggleFxPanel(false);
    togglePlaylistPanel(false);
    // Opened by a button, it waits for a pointer to leave it: a remote and a finger have none.
    setPeek($playlistPanel, false, 'pl');
  }
}

/** The Back key of a remote or a phone does what Escape does. False when there was nothing to leave. */
function leaveLayerByBackKey(): boolean {
  const searching = $results.classList.contains('show') && !openModalLayer();
  const focused = searching ? $input : (document.activeElement ?? document.body);
  const open =
    '#visual-guide.show, #fx-panel.peek, #playlist-panel:is(.peek, .show):not(.pinned), .control-source-switcher.show';
  const leaves =
    isTypingTarget(focused) ||
    immersiveMode ||
    miniQueueOpen ||
    isShelfContentOpen() ||
    !!(document.fullscreenElement || openModalLayer() || document.querySelector(open));
  if (leaves) {
    focused.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }),
    );
  }
  return leaves;
}

/** Browsers would ring what the mouse has pressed as soon as any key follows. Sets `focusFromKeyboard`. */
function markFocusLeader(keyboard: boolean): void {
  focusFromKeyboard = keyboard;
  document.documentElement.classList.toggle('focus-by-mouse', !keyboard);
}

/** For scripts: whatever comes by a press of the mouse leaves Space with playback. Sets `focusFromKeyboard`. */
function giveFocus(element: HTMLElement, byKeyboard: boolean): void {
  element.focus({ preventScroll: true });
  if (!byKeyboard) markFocusLeader(false);
}

/** A slider that the mouse has moved would keep Space and the arrows from playback. */
function leaveSliderAfterMouse(): void {
  const slider = document.activeElement;
  if (!focusFromKeyboard && slider instanceof HTMLInputElement && slider.type === 'range') slider.blur();
}

document.addEventListener('keydown', handleShortcutKey);
// What the slider has to tell of its change comes right after this.
document.addEventListener('mouseup', () => setTimeout(leaveSliderAfterMouse));
// Asked while the focus arrives: any later key would turn the answer.
document.addEventListener('focusin', e => markFocusLeader((e.target as Element).matches(':focus-visible')));
// Sliders let the focus stay where it was.
document.addEventListener('pointerdown', () => markFocusLeader(false), true);
