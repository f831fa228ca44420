// The control bar's comings and goings, the handle that brings it back, and the mouse cursor that hides when idle.
// The bar is gone, "visible", or "visible" and "soft-hidden": slid away, until the pointer comes near its place.

const HANDLE_LIT_MS = 2000;
const HIDE_AFTER_LEAVING_MS = 70;
const HIDE_AFTER_HANDLE_MS = 900;
const HOLD_AFTER_TAP_MS = 3200;
/** A hide that had to wait for the hold comes a little after its end. */
const HOLD_MARGIN_MS = 32;
const PLAYBACK_BUTTONS = [
  'play-btn',
  'prev-btn',
  'next-btn',
  'mini-queue-btn',
  'heart-btn',
  'play-mode-btn',
  'collect-btn',
];

/** The control bar. */
const $bottomBar = document.getElementById('bottom-bar');
const $bottomHandle = document.getElementById('bottom-handle');

/** When the pending hide comes, on the page's clock. */
var controlsHideDueAt = 0;
/** The keyboard's focus came into the bar, and no pointer has taken over since. */
var controlsFocused = false;

// ---- Whether there's something to control ----

function hasRestoredPlaybackCandidate(): boolean {
  const snapshot = restoredLastPlaybackSnapshot;
  if (!snapshot) return false;
  return !!currentLocalSong || !!playQueue[currentIdx] || (pendingPlaybackResumeAt > 0 && !!snapshot.current);
}

function hasPlaybackControlCandidate(): boolean {
  return !!currentLocalSong || !!playQueue[currentIdx] || hasRestoredPlaybackCandidate();
}

function hasActivePlaybackControls(): boolean {
  return playing || isAudioRunning() || hasPlaybackControlCandidate();
}

/** An element whose stream failed still says that it isn't paused. */
function isAudioRunning(): boolean {
  return !!audio && !audio.paused && !audio.error;
}

function shouldShowHomeForPausedStartupRestore(): boolean {
  return startupRestoreHomePending && !!restoredLastPlaybackSnapshot && !playing && !isAudioRunning() && !immersiveMode;
}

// ---- What keeps the bar away, and what keeps it there ----

function isBottomControlsSuppressedForShelf(): boolean {
  return !!shelfPinnedOpen || isShelfContentOpen() || controlsShelfSuppressUntil > performance.now();
}

/** Whether a card is open. */
function isShelfContentOpen(): boolean {
  try {
    return !!shelfManager?.hasOpenContent?.();
  } catch {
    return false;
  }
}

function desktopWallpaperKeepsPlayerConsoleVisible(): boolean {
  const { classList } = document.body;
  if (!classList.contains('desktop-wallpaper-mode') || !classList.contains('desktop-wallpaper-interactive')) {
    return false;
  }
  if (classList.contains('empty-home-active') || classList.contains('home-controls-locked')) return false;
  return !isBottomControlsSuppressedForShelf();
}

function controlsHoldLeftMs(): number {
  return controlsRevealHoldUntil - performance.now();
}

/** Its menus count too, also the one that stands beside it in the page. */
function isBottomBarInUse(): boolean {
  return controlsHovering || controlsFocused || miniQueueOpen || controlSourceSwitcherState.open;
}

// ---- Show and hide ----

/** Hides only with auto-hide on, and never while somebody uses the bar or something holds it. */
function setControlsHidden(hidden: boolean): void {
  if (!$bottomBar) return;
  const hides =
    hidden && !isBottomBarInUse() && controlsHoldLeftMs() <= 0 && !desktopWallpaperKeepsPlayerConsoleVisible();
  const { classList } = $bottomBar;
  classList.toggle('soft-hidden', hides && controlsAutoHide && classList.contains('visible'));
  if (hides) closeLyricTimingPopover(true);
  $bottomBar.style.pointerEvents = '';
  updateControlsChromeState();
}

/** Tells the rest of the page and the bar's handle whether the bar can be seen now. */
function updateControlsChromeState(): void {
  const shown = isBottomBarShown();
  document.body.classList.toggle('controls-visible', shown);
  $bottomHandle?.classList.toggle('active', shown);
}

/** Whether the bar can be seen now, not whether it belongs there. */
function isBottomBarShown(): boolean {
  const classes = $bottomBar?.classList;
  return !!classes?.contains('visible') && !classes.contains('soft-hidden');
}

/** Replaces the pending hide. The hold and the pointer count again when the time has come. */
function scheduleControlsHide(delay = 480): void {
  cancelControlsHide();
  if (!controlsAutoHide) return;
  if (desktopWallpaperKeepsPlayerConsoleVisible()) {
    setControlsHidden(false);
    return;
  }
  const held = controlsHoldLeftMs();
  const wait = Math.max(Number(delay) || 0, held > 0 ? Math.ceil(held) + HOLD_MARGIN_MS : 0);
  controlsHideDueAt = performance.now() + wait;
  controlsHideTimer = window.setTimeout(() => {
    controlsHideTimer = 0;
    if (controlsHoldLeftMs() > 0) scheduleControlsHide(0);
    else if (!controlsHovering) setControlsHidden(true);
  }, wait);
}

function cancelControlsHide(): void {
  clearTimeout(controlsHideTimer);
  controlsHideTimer = 0;
}

/** A pointer that keeps moving asks again and again, and must not put the hide off with that. */
function hideControlsWithin(delay: number): void {
  if (!controlsHideTimer || controlsHideDueAt > performance.now() + delay) scheduleControlsHide(delay);
}

/** Shows the bar, unless the home screen or the shelf keeps it away. With auto-hide it leaves after `delay` ms. */
function revealBottomControls(delay = 520): void {
  if (!$bottomBar || document.body.classList.contains('home-controls-locked') || isBottomControlsSuppressedForShelf()) {
    return;
  }
  $bottomBar.classList.toggle('visible', true);
  wakeBottomHandle();
  setControlsHidden(false);
  if (controlsAutoHide) scheduleControlsHide(delay);
}

function holdBottomControlsVisible(duration: number): void {
  const hold = Math.max(900, Number(duration) || 0);
  controlsRevealHoldUntil = Math.max(controlsRevealHoldUntil, performance.now() + hold);
  revealBottomControls(hold + HOLD_MARGIN_MS);
}

function wakeBottomHandle(duration = HANDLE_LIT_MS): void {
  document.body.classList.toggle('controls-handle-awake', true);
  clearTimeout(controlsHandleDimTimer);
  controlsHandleDimTimer = window.setTimeout(() => {
    document.body.classList.toggle('controls-handle-awake', false);
  }, duration);
}

// ---- The pointer ----

/** Whether a point lies in a box, or within so many pixels to its left, to its right, above it and below it. */
function isNearBox(x: number, y: number, box: DOMRect, left: number, right = left, above = left, below = above) {
  return x >= box.left - left && x <= box.right + right && y >= box.top - above && y <= box.bottom + below;
}

/** Whether a point (client px) lies on the element or within these px of its sides. */
function isNearElement(
  x: number,
  y: number,
  el: Element | null,
  left: number,
  right?: number,
  above?: number,
  below?: number,
) {
  return !!el && isNearBox(x, y, el.getBoundingClientRect(), left, right, above, below);
}

/** Runs on every pointer move. Never brings back a bar that is gone, only one that has slid away. */
function updateControlsAutoHideFromPointer(x: number, y: number): void {
  if (!$bottomBar?.classList.contains('visible')) return;
  if (document.body.classList.contains('home-controls-locked') || isBottomControlsSuppressedForShelf()) return;
  if (!controlsAutoHide) {
    setControlsHidden(false);
    return;
  }
  if (diyPlayerMode && isOverVisualConsole(x, y)) {
    hideControlsWithin(80);
    return;
  }
  const overHandle = isNearElement(x, y, $bottomHandle, 18, 18, 12, 14);
  if (overHandle || isNearElement(x, y, $bottomBar, 18, 18, 18, 14) || isOverMiniQueue(x, y)) {
    revealBottomControls(overHandle ? HIDE_AFTER_HANDLE_MS : undefined);
  } else {
    controlsFocused = false;
    hideControlsWithin(HIDE_AFTER_LEAVING_MS);
  }
}

function isOverVisualConsole(x: number, y: number): boolean {
  const panel = document.getElementById('fx-panel');
  return (
    (!!panel?.classList.contains('peek') && isNearElement(x, y, panel, 18)) ||
    isNearElement(x, y, document.getElementById('fx-fab'), 18)
  );
}

function isOverMiniQueue(x: number, y: number): boolean {
  return miniQueueOpen && isNearElement(x, y, document.getElementById('mini-queue-popover'), 16);
}

function toggleBottomControlsFromHandle(): void {
  revealBottomControls(HIDE_AFTER_HANDLE_MS);
}

function initControlsAutoHide(): void {
  if (!$bottomBar) return;
  const leave = () => {
    controlsHovering = false;
    scheduleControlsHide(HIDE_AFTER_LEAVING_MS);
    wakeBottomHandle(900);
  };
  $bottomBar.addEventListener('mouseenter', () => {
    controlsHovering = true;
    wakeBottomHandle();
    setControlsHidden(false);
    cancelControlsHide();
  });
  $bottomBar.addEventListener('mouseleave', leave);
  $bottomBar.addEventListener('focusin', event => {
    controlsFocused = (event.target as Element).matches(':focus-visible');
  });
  $bottomBar.addEventListener('focusout', () => {
    controlsFocused = false;
    scheduleControlsHide(HIDE_AFTER_HANDLE_MS);
  });
  $bottomHandle?.addEventListener('mouseenter', () => {
    controlsHovering = true;
    revealBottomControls(HIDE_AFTER_HANDLE_MS);
  });
  $bottomHandle?.addEventListener('mouseleave', leave);
  $bottomHandle?.addEventListener('click', event => {
    event.preventDefault();
    event.stopPropagation();
    toggleBottomControlsFromHandle();
  });
  $bottomBar.addEventListener('click', keepOnePopupOverControls, true);
  // A finger can't stay near the bar: its tap on the scene brings it for a while.
  document.addEventListener('click', event => {
    if (!controlsAutoHide || (event as PointerEvent).pointerType !== 'touch' || isPointerOverUi(event)) return;
    if ($bottomBar.classList.contains('visible')) holdBottomControlsVisible(HOLD_AFTER_TAP_MS);
  });
  updateControlsChromeState();
}

// ---- Its pop-ups ----

/** They all stand over the bar, so a press that opens one closes the others. Pointer and focus open the lyric timing. */
function keepOnePopupOverControls(event: Event): void {
  const isIn = (control: string) => !!(event.target as Element).closest(control);
  const opens = '#mini-queue-btn, .control-source-chip, #quality-control, #volume-control, #lyric-timing-control';
  if (!isIn(opens)) return;
  if (miniQueueOpen && !isIn('#mini-queue-btn')) closeMiniQueue();
  if (controlSourceSwitcherState.open && !isIn('.control-source-chip')) closeControlSourceSwitcher();
  if (!isIn('#volume-control')) closeVolumePanel();
  if (!isIn('#quality-control')) document.getElementById('quality-control')?.classList.remove('open');
}

// ---- What playback and the shelf ask for ----

/** Takes the bar away whole, whatever the auto-hide preference says. */
function suppressBottomControlsForShelf(duration = 900): void {
  controlsShelfSuppressUntil = performance.now() + duration;
  controlsHovering = false;
  cancelControlsHide();
  document.body.classList.toggle('controls-handle-awake', false);
  if (miniQueueOpen) closeMiniQueue();
  if ($bottomBar) {
    $bottomBar.classList.remove('visible', 'soft-hidden');
    $bottomBar.style.pointerEvents = '';
  }
  updateControlsChromeState();
}

/** Brings the bar back that the shelf has taken away. */
function restoreBottomControlsAfterShelfExit(label = 'shelf-exit'): void {
  controlsShelfSuppressUntil = 0;
  cancelControlsHide();
  if (isBottomControlsSuppressedForShelf() || (controlsAutoHide && !hasActivePlaybackControls())) return;
  try {
    bringBackBottomBar(controlsAutoHide ? 1400 : 2600, 900);
  } catch (error) {
    console.warn('[ShelfControlsRestore]', label, error);
  }
}

/** A track from the last session waits: shows the bar for a while, shorter when it plays by itself. */
function showRestoredPlaybackControls(reason?: 'restore' | 'startup-autoplay'): void {
  if (!hasActivePlaybackControls()) return;
  try {
    const autoplays = reason === 'startup-autoplay';
    homeForcedOpen = false;
    bringBackBottomBar(autoplays ? 2600 : 3600, autoplays ? 2200 : 3600);
  } catch (error) {
    console.warn('[RestoredPlaybackControls]', error);
  }
}

function bringBackBottomBar(handleLitMs: number, hideAfterMs: number): void {
  setHomeControlsLocked(false);
  $bottomBar?.classList.toggle('visible', true);
  wakeBottomHandle(handleLitMs);
  setControlsHidden(false);
  scheduleControlsHide(hideAfterMs);
}

/** Playback has something to control: unlocks the bar and its buttons. A bar that slid away stays away. */
function forcePlaybackControlsInteractive(): void {
  try {
    if (!hasActivePlaybackControls()) return;
    document.body.classList.toggle('home-controls-locked', false);
    if ($bottomBar) {
      $bottomBar.style.pointerEvents = '';
      if (!controlsAutoHide) {
        $bottomBar.classList.toggle('visible', true);
        $bottomBar.classList.toggle('soft-hidden', false);
      }
    }
    for (const id of PLAYBACK_BUTTONS) {
      const button = document.getElementById(id) as HTMLButtonElement | null;
      if (!button) continue;
      button.disabled = false;
      button.classList.toggle('busy', false);
    }
    updateControlsChromeState();
    if ($bottomBar?.classList.contains('visible') && controlsAutoHide && !controlsHovering) scheduleControlsHide(220);
  } catch (error) {
    console.warn('[PlaybackControlsRestore]', error);
  }
}

// ---- The preference ----

/** Flips and stores `controlsAutoHide`. */
function toggleControlsAutoHide(): void {
  controlsAutoHide = !controlsAutoHide;
  saveBooleanPreference(CONTROLS_AUTO_HIDE_STORE_KEY, controlsAutoHide);
  applyControlsAutoHidePreference();
  if (controlsAutoHide) scheduleControlsHide(520);
  showToast(controlsAutoHide ? '控制条自动隐藏已开启' : '控制条保持显示');
}

/** Shows `controlsAutoHide` on its button and on the bar. */
function applyControlsAutoHidePreference(): void {
  syncControlsAutoHideButton();
  setControlsHidden(false);
}

/** Also takes back a pending hide once the bar is to stay. */
function syncControlsAutoHideButton(): void {
  document.getElementById('controls-hide-btn')?.classList.toggle('active', controlsAutoHide);
  if (!controlsAutoHide) cancelControlsHide();
}

// ---- The cursor ----

function isCursorAutoHideMode(): boolean {
  return !document.hidden;
}

function setCursorHidden(hidden: boolean): void {
  document.body.classList.toggle('cursor-hidden', hidden && isCursorAutoHideMode());
}

function clearCursorAutoHideTimer(): void {
  clearTimeout(cursorHideTimer);
  cursorHideTimer = 0;
}

function scheduleCursorHide(delay = CURSOR_HIDE_DELAY): void {
  clearCursorAutoHideTimer();
  cursorHideTimer = window.setTimeout(() => {
    cursorHideTimer = 0;
    setCursorHidden(true);
  }, delay);
}

/** Shows the cursor, which hides again once it rests. */
function syncCursorAutoHideMode(): void {
  setCursorHidden(false);
  if (isCursorAutoHideMode()) scheduleCursorHide();
  else clearCursorAutoHideTimer();
}

initControlsAutoHide();
for (const type of ['mousemove', 'pointermove', 'mousedown', 'wheel', 'touchstart']) {
  window.addEventListener(type, syncCursorAutoHideMode, { capture: true, passive: true });
}
syncCursorAutoHideMode();
