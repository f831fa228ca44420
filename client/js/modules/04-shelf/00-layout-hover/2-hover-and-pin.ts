// Whether the side shelf shows: the hover cue that lets it peek out under the pointer, the pin that holds it open, and
// the guard that keeps it away while a track starts. Owns the shelf's shared state.

/** A pointer's place in the window. */
interface ShelfPoint {
  clientX: number;
  clientY: number;
}

// A pointer that rests this long at the edge means the shelf.
const SHELF_CUE_DWELL_MS = 260;
const SHELF_CUE_TIMEOUT_MS = 650;
// What lies under a resting pointer is looked up this often.
const SHELF_CUE_PROBE_MS = 200;
const SHELF_SWITCH_GUARD_MS = 1120;

/** The shelf's operations; there once its module has loaded. */
var shelfManager: ShelfManager;
/** The side shelf stays without the pointer, as a right click wants it. */
var shelfPinnedOpen = false;
/** When the side shelf's cards began to come in, in seconds of the scene's clock. */
var shelfOpenAnimAt = -10;
/** How visible the shelf is, 0..1. */
var shelfVisibility = 0;
/** `value` glides towards `target`, 0 or 1; `x` and `y` are the last pointer's. The tour sets `guide`. */
var shelfHoverCue = { target: 0, value: 0, x: 0, y: 0, lastAt: 0, enteredAt: 0, zoneActive: false, guide: false };
/** Until then, in milliseconds of the page's clock, the side shelf stays away. */
var shelfPlaybackSwitchGuardUntil = 0;
var shelfCueProbe = { at: 0, overUi: false };

function shelfPlaybackSwitchGuardActive(now = performance.now()): boolean {
  return now < shelfPlaybackSwitchGuardUntil;
}

/** Something of the side shelf shows or is about to, pinned or not. */
function shelfPreviewIsVisible(): boolean {
  const { guide, zoneActive, target, value } = shelfHoverCue;
  if (shelfPlaybackSwitchGuardActive()) return false;
  return guide || zoneActive || target > 0 || value > 0.1 || shelfVisibility > 0.12;
}

function shelfAutoHiddenInputReady(): boolean {
  const { guide, zoneActive, value } = shelfHoverCue;
  if (shelfPlaybackSwitchGuardActive()) return false;
  if (shelfPinnedOpen || shelfAlwaysVisible() || isShelfContentOpen()) return true;
  return guide || zoneActive || value > 0.18 || shelfVisibility > 0.16;
}

// ---- Hover cue ----

function leaveShelfCueZone(): void {
  shelfHoverCue.target = 0;
  shelfHoverCue.zoneActive = false;
  shelfHoverCue.enteredAt = 0;
}

function resetShelfHoverCue(): void {
  leaveShelfCueZone();
  shelfHoverCue.value = 0;
  shelfHoverCue.guide = false;
}

/** The tour shows the cue while it speaks of the shelf. */
function setShelfGuideCueActive(on: boolean): void {
  const cue = shelfHoverCue;
  cue.guide = !!on;
  cue.target = on ? 1 : 0;
  if (!on) return;
  const { x, y } = shelfCueCenter();
  cue.value = Math.max(cue.value, 0.72);
  cue.x = x;
  cue.y = y;
  cue.lastAt = performance.now();
}

/** Whether a pointer there brings the hidden side shelf out. */
function canShowShelfHoverCueAt(e?: ShelfPoint | null): boolean {
  return canShowShelfHoverCue() && isInShelfCueZone(e) && !isPointerOverUi(e);
}

function canShowShelfHoverCue(): boolean {
  return (
    !shelfPlaybackSwitchGuardActive() &&
    !visualGuideActive &&
    !emptyHomeActive &&
    !homeForcedOpen &&
    !shelfPinnedOpen &&
    shelfManager?.getMode() === 'side' &&
    !isShelfContentOpen() &&
    !document.body.classList.contains('splash-active')
  );
}

function isInShelfCueZone(e?: ShelfPoint | null): boolean {
  return isShelfClickZone(e) || (isShelfPreviewUseZone(e) && shelfPreviewIsVisible());
}

/** Called with every move of the pointer, or with none to let the cue go. */
function updateShelfHoverCueFromPointer(e?: ShelfPoint | null): void {
  const cue = shelfHoverCue;
  const now = performance.now();
  if (shelfPlaybackSwitchGuardActive(now)) {
    resetShelfHoverCue();
    return;
  }
  if (e && canShowShelfHoverCueAt(e)) {
    if (!cue.zoneActive) cue.enteredAt = now;
    cue.zoneActive = true;
    cue.target = 1;
  } else {
    leaveShelfCueZone();
    if (cue.guide) cue.target = 1;
  }
  if (!e) return;
  cue.x = e.clientX;
  cue.y = e.clientY;
  cue.lastAt = now;
}

/** Moves the cue on by `dt` seconds and gives its strength, 0..1. */
function tickShelfHoverCue(dt?: number): number {
  const cue = shelfHoverCue;
  const now = performance.now();
  if (shelfPlaybackSwitchGuardActive(now)) {
    resetShelfHoverCue();
    return 0;
  }
  if (!cue.guide) followRestingPointer(now);
  const target = cue.guide ? 1 : cue.target;
  if (!target && !cue.value) return 0;
  const { openDuration, closeDuration } = shelfSummonSettings();
  const seconds = Math.max(0.05, 0.5 * (target > cue.value ? openDuration : closeDuration));
  cue.value += (target - cue.value) * durationEaseFactor(seconds, dt as number);
  if (!target && cue.value < 0.006) cue.value = 0;
  return cue.value;
}

// The pointer may rest while what is under it changes.
function followRestingPointer(now: number): void {
  const cue = shelfHoverCue;
  if (!cue.zoneActive) {
    if (now - cue.lastAt > SHELF_CUE_TIMEOUT_MS) cue.target = 0;
    return;
  }
  const point = { clientX: cue.x, clientY: cue.y };
  if (now - shelfCueProbe.at > SHELF_CUE_PROBE_MS) {
    shelfCueProbe.at = now;
    shelfCueProbe.overUi = isPointerOverUi(point);
  }
  if (shelfCueProbe.overUi || !canShowShelfHoverCue() || !isInShelfCueZone(point)) leaveShelfCueZone();
  else if (now - cue.enteredAt > SHELF_CUE_DWELL_MS) cue.target = 1;
}

// ---- Pin ----

/** Holds the side shelf open or lets it go; `immediate` is for the camera. With an open song list nothing is saved. */
function setShelfPinnedOpen(pinned: boolean, immediate?: boolean, persist?: boolean): void {
  if (pinned) suppressBottomControlsForShelf(980);
  if (pinned && !shelfPinnedOpen) startShelfReveal();
  shelfPinnedOpen = fx.shelfPinnedOpen = !!pinned;
  if (!pinned) {
    resetShelfHoverCue();
    // The stage keeps its cards: they never were behind the pin.
    if (shelfManager?.getMode() !== 'stage') shelfVisibility = 0;
    shelfManager?.clearSelected();
  }
  const listOpen = isShelfContentOpen();
  document.getElementById('hint')?.classList.toggle('shelf-hidden', shelfPinnedOpen || listOpen);
  if (pinned) setPeek(document.getElementById('search-area'), false, 'search');
  updateEmptyHomeVisibility({ forceLoad: false });
  if (listOpen) return;

  setFocusZone(pinned ? 'shelf-side' : null, immediate);
  if (!pinned) requestAnimationFrame(() => restoreBottomControlsAfterShelfExit('shelf-pin-close'));
  if (persist !== false) scheduleLyricLayoutSave(220, { user: true, reason: 'shelfPinnedOpen' });
}

// Cards that already peek out stay where they are; hidden ones come in now.
function startShelfReveal(): void {
  const now = uniforms?.uTime.value ?? performance.now() / 1000;
  const shows = shelfHoverCue.guide || shelfHoverCue.value > 0.28 || shelfVisibility > 0.2;
  shelfOpenAnimAt = shows ? now - shelfSummonSettings().openDuration : now;
  leaveShelfCueZone();
}

/** The pointer has left the window: whatever it had opened at the side closes. */
function clearShelfPreviewOnPointerExit(e?: Event | null): void {
  if (shelfManager?.getMode() !== 'side') return;
  const queueHeld = isFullscreenPlaylistQueueFocusLockedAtEdge(e as MouseEvent | null);
  const listWasOpen = isShelfContentOpen();
  updateShelfHoverCueFromPointer(null);
  leaveShelfCueZone();
  shelfHoverCue.value = 0;
  shelfManager.clearSelected();
  if (listWasOpen) safeShelfCloseContent('shelf-mode-reset');
  if (shelfPinnedOpen) setShelfPinnedOpen(false, true);
  shelfVisibility = 0;
  setFocusZone(queueHeld ? 'queue' : null, queueHeld);
}

// ---- While a track starts ----

function markShelfPlaybackSwitchGuard(ms?: number): void {
  const end = performance.now() + Math.max(220, ms || 980);
  shelfPlaybackSwitchGuardUntil = Math.max(shelfPlaybackSwitchGuardUntil, end);
  resetShelfHoverCue();
  shelfVisibility = 0;
  shelfManager?.clearSelected();
  setFocusZone(null, true);
}

/** Called when a track begins to start and once it plays: the scene turns to it, not to a shelf that only peeks. */
function suppressShelfPreviewForPlaybackSwitch(): void {
  if (shelfManager?.getMode() !== 'side' || shelfPinnedOpen || isShelfContentOpen()) return;
  markShelfPlaybackSwitchGuard(SHELF_SWITCH_GUARD_MS);
}
