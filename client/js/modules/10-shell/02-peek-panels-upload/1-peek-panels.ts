// The panels that wait at an edge of the window and slide in when the pointer comes there: search at the top, the visual
// console at the bottom right, the playlist panel at the left. The same pointer moves choose the focus camera's zone.

type PeekKey = 'search' | 'fx' | 'pl';

interface PlaylistPanel extends HTMLElement {
  // Times on the page's clock.
  __movingUntil?: number;
  __listAnimatedAt?: number;
}

/** How long search and console stay after the pointer has left; the focus camera waits as long. */
const PEEK_HIDE_DELAY = 170;
const PLAYLIST_PANEL_HIDE_DELAY = 72;
const SEARCH_GLASS_WAIT_MS = 140;
/** The search comes for a pointer this near to the top. */
const SEARCH_EDGE_PX = 66;

const PLAYLIST_PANEL_MOTION_MS = 360;
const PLAYLIST_PANEL_OPEN_ANIM_COOLDOWN = 520;
const PLAYLIST_PANEL_OPEN_DURATION_RANGE = { min: 0.08, max: 0.72, fallback: 0.28 };
const PLAYLIST_PANEL_CLOSE_DURATION_RANGE = { min: 0.06, max: 0.48, fallback: 0.18 };

// Widths from the left edge, in pixels.
const PLAYLIST_PANEL_EDGE_TRIGGER_X = 104;
const PLAYLIST_PANEL_FULLSCREEN_EDGE_TRIGGER_X = 128;
const PLAYLIST_PANEL_HOME_EDGE_TRIGGER_X = 16;
const PLAYLIST_PANEL_FULLSCREEN_FOCUS_HOLD_X = 14;
const PLAYLIST_PANEL_FULLSCREEN_EDGE_LEAVE_TOLERANCE_X = -8;
const PLAYLIST_PANEL_BOTTOM_LEFT_BLOCK_X = 176;

// Where another display lies to the left, the pointer often just crosses the edge. There the panel opens only once the
// pointer has stayed for a moment in a band beside the seam.
const SECONDARY_PLAYLIST_EDGE_MIN_X = 14;
const SECONDARY_PLAYLIST_EDGE_MAX_X = 112;
const SECONDARY_PLAYLIST_EDGE_DWELL_MS = 220;
const SECONDARY_PLAYLIST_SEAM_CLOSE_X = 6;

const $fxPanel = document.getElementById('fx-panel')!;
const $fxFab = document.getElementById('fx-fab');
const $playlistPanel: PlaylistPanel = document.getElementById('playlist-panel')!;

/** The pending hide of each panel, 0 for none. */
var peekTimers: Record<PeekKey, number> = { search: 0, fx: 0, pl: 0 };
var searchPeekRevealToken = 0;
var searchPeekRevealPending = false;
/** The playlist panel was opened from elsewhere: it stays until the pointer has been there, or has pressed again. */
var playlistPanelAwaitsPointer = false;
// The pointer's stay beside the seam: since when, and where it was last.
var secondaryPlaylistEdgeGuard = { enteredAt: 0, timer: 0, x: 0, y: 0, H: 0 };

// ---- Show and hide ----

/** Shows a panel at once or hides it after a moment, unless it's shown again by then. */
function setPeek(el: HTMLElement | null | undefined, on: boolean, key: PeekKey): void {
  if (!el || (on ? !mayPeek(key) : mustStay(key))) return;
  if (on) showPeek(el, key);
  else hidePeek(el, key);
}

function mayPeek(key: PeekKey): boolean {
  return key === 'pl' || (!immersiveMode && (key !== 'fx' || diyPlayerMode));
}

function mustStay(key: PeekKey): boolean {
  return key === 'search' ? emptyHomeActive && !immersiveMode : key === 'pl' && playlistPanelPinned;
}

function showPeek(el: HTMLElement, key: PeekKey): void {
  const opens = !el.classList.contains('peek');
  cancelPeekHide(key);
  if (key === 'search') {
    if (opens && !prepareSearchGlassBeforePeek()) {
      revealSearchWithItsGlass(el);
      return;
    }
    cancelPendingSearchPeekReveal();
  } else if (key === 'fx') {
    document.body.classList.toggle('fullscreen-diy-peek', false);
    el.classList.toggle('closing', false);
    $fxFab?.classList.toggle('active', true);
  } else {
    resetSecondaryPlaylistEdgeGuard();
    el.classList.toggle('playlist-panel-closing', false);
    if (opens) openPlaylistPeek(el);
  }
  el.classList.toggle('peek', true);
}

// The panel slides in first; its list is drawn and animated when the page has a moment.
function openPlaylistPeek(panel: HTMLElement): void {
  const animates = shouldAnimatePlaylistPanelOpen(panel);
  preparePlaylistPanelTabOnOpen(panel);
  panel.classList.toggle('peek', true);
  markPlaylistPanelMotion(panel, playlistPanelMotionMs('open'));
  scheduleUiWarmTask(() => {
    flushDeferredQueuePanel('playlist-panel-peek');
    if (animates) animatePlaylistPanelCurrentTab(panel, { scrollActive: false });
  }, 180);
}

function hidePeek(el: HTMLElement, key: PeekKey): void {
  if (key === 'search') cancelPendingSearchPeekReveal();
  if (key === 'pl') resetSecondaryPlaylistEdgeGuard();
  cancelPeekHide(key);
  const delay = key === 'pl' ? PLAYLIST_PANEL_HIDE_DELAY : PEEK_HIDE_DELAY;
  peekTimers[key] = window.setTimeout(() => {
    peekTimers[key] = 0;
    if (key === 'pl') {
      const closeMs = playlistPanelMotionMs('close');
      el.classList.toggle('playlist-panel-closing', true);
      markPlaylistPanelMotion(el, closeMs);
      setTimeout(() => el.classList.toggle('playlist-panel-closing', false), closeMs + 80);
      leaveQueueFocus();
    }
    el.classList.toggle('peek', false);
    if (key === 'fx') $fxFab?.classList.toggle('active', false);
  }, delay);
}

/** The camera turns back from the closed playlist panel, also when no pointer moves away from it. */
function leaveQueueFocus(): void {
  if (focusHover.wantType === 'queue') setFocusZone(null);
}

/** The panel stays. */
function cancelPeekHide(key: PeekKey): void {
  clearTimeout(peekTimers[key]);
  peekTimers[key] = 0;
}

// ---- The search bar waits for its glass, but not for long ----

function revealSearchWithItsGlass(el: HTMLElement): void {
  const token = ++searchPeekRevealToken;
  const startedAt = performance.now();
  searchPeekRevealPending = true;
  const check = () => {
    if (token !== searchPeekRevealToken) return;
    if (!isSearchGlassSettled() && performance.now() - startedAt <= SEARCH_GLASS_WAIT_MS) {
      requestAnimationFrame(check);
      return;
    }
    searchPeekRevealPending = false;
    if (!immersiveMode) el.classList.toggle('peek', true);
  };
  requestAnimationFrame(check);
}

function isSearchGlassSettled(): boolean {
  const { classList } = document.documentElement;
  return (
    !classList.contains('control-glass-svg-ok') ||
    classList.contains('search-glass-ready') ||
    classList.contains('search-glass-fallback')
  );
}

function cancelPendingSearchPeekReveal(): void {
  searchPeekRevealToken++;
  searchPeekRevealPending = false;
}

// ---- The playlist panel's motion ----

/** How long the playlist panel slides: "close", or anything else for opening. */
function playlistPanelMotionMs(type?: string): number {
  const closes = type === 'close';
  const seconds = closes ? fx.playlistPanelCloseDuration : fx.playlistPanelOpenDuration;
  const { min, max, fallback } = closes ? PLAYLIST_PANEL_CLOSE_DURATION_RANGE : PLAYLIST_PANEL_OPEN_DURATION_RANGE;
  return Math.round(1000 * (Number.isFinite(seconds) ? clampRange(seconds, min, max) : fallback));
}

/** The panel counts as moving from now on, for so many milliseconds. */
function markPlaylistPanelMotion(panel: PlaylistPanel | null, duration = PLAYLIST_PANEL_MOTION_MS): void {
  if (panel) panel.__movingUntil = performance.now() + duration;
}

/** True at most once in a while; whoever gets it plays the list's entry. */
function shouldAnimatePlaylistPanelOpen(panel: PlaylistPanel | null): boolean {
  const now = performance.now();
  if (!panel || now - (panel.__listAnimatedAt ?? -Infinity) < PLAYLIST_PANEL_OPEN_ANIM_COOLDOWN) return false;
  panel.__listAnimatedAt = now;
  return true;
}

function isPlaylistPanelOpening(panel: PlaylistPanel): boolean {
  return (panel.__movingUntil ?? 0) > performance.now() && !panel.classList.contains('playlist-panel-closing');
}

function isPlaylistPanelActiveState(panel: PlaylistPanel | null): boolean {
  if (!panel) return false;
  return panel.classList.contains('peek') || panel.classList.contains('show') || isPlaylistPanelOpening(panel);
}

// ---- Where the playlist panel listens ----

function isSecondaryPlaylistSeamGuarded(): boolean {
  const { isPrimaryDisplay, hasDisplayOnLeft } = desktopWindowState;
  return isPrimaryDisplay === false && hasDisplayOnLeft === true && !!getDesktopWindowApi() && !isPlayerFullscreen();
}

// Clear of what stands at the top and at the bottom.
function isInPlaylistEdgeBand(y: number, H = innerHeight): boolean {
  const fullscreen = isPlayerFullscreen();
  const above = clampRange(Math.round(H * (fullscreen ? 0.1 : 0.14)), 82, 132);
  const below = clampRange(Math.round(H * (fullscreen ? 0.13 : 0.16)), 104, 150);
  return y > above && y < H - below;
}

function isPlaylistEdgeInControls(x: number, y: number): boolean {
  if (y >= innerHeight - 112 && x < PLAYLIST_PANEL_BOTTOM_LEFT_BLOCK_X) return true;
  if (isNearElement(x, y, $bottomHandle, 28, 28, 18, 22)) return true;
  if (!$bottomBar || !(isBottomBarShown() || document.body.classList.contains('controls-visible'))) return false;
  const bar = $bottomBar.getBoundingClientRect();
  return isNearBox(x, y, bar, 22, 22, 28, 22) && x <= bar.left + 300;
}

function isInSecondarySafeBand(x: number, y: number, H = innerHeight): boolean {
  return (
    x >= SECONDARY_PLAYLIST_EDGE_MIN_X &&
    x < SECONDARY_PLAYLIST_EDGE_MAX_X &&
    isInPlaylistEdgeBand(y, H) &&
    !isPlaylistEdgeInControls(x, y)
  );
}

/** Ends the pointer's stay beside the seam to another display. */
function resetSecondaryPlaylistEdgeGuard(): void {
  clearTimeout(secondaryPlaylistEdgeGuard.timer);
  secondaryPlaylistEdgeGuard.timer = 0;
  secondaryPlaylistEdgeGuard.enteredAt = 0;
}

// True once the pointer has stayed long enough. A pointer that then rests opens the panel without another move.
function dwellBesideSeam(x: number, y: number): boolean {
  const guard = secondaryPlaylistEdgeGuard;
  const now = performance.now();
  guard.x = x;
  guard.y = y;
  guard.H = innerHeight;
  guard.enteredAt ||= now;
  guard.timer ||= window.setTimeout(() => {
    guard.timer = 0;
    if (isSecondaryPlaylistSeamGuarded() && isInSecondarySafeBand(guard.x, guard.y, guard.H)) {
      setPeek($playlistPanel, true, 'pl');
    }
  }, SECONDARY_PLAYLIST_EDGE_DWELL_MS);
  return now - guard.enteredAt >= SECONDARY_PLAYLIST_EDGE_DWELL_MS;
}

function isInPlaylistTrigger(x: number, y: number, width: number, seamGuarded: boolean): boolean {
  if (seamGuarded && isInSecondarySafeBand(x, y)) return dwellBesideSeam(x, y);
  resetSecondaryPlaylistEdgeGuard();
  return !seamGuarded && x >= 0 && x < width && isInPlaylistEdgeBand(y) && !isPlaylistEdgeInControls(x, y);
}

function isFullscreenPlaylistFocusHeld(x: number, y: number): boolean {
  return (
    x >= PLAYLIST_PANEL_FULLSCREEN_EDGE_LEAVE_TOLERANCE_X &&
    x <= PLAYLIST_PANEL_FULLSCREEN_FOCUS_HOLD_X &&
    isPlayerFullscreen() &&
    isPlaylistPanelActiveState($playlistPanel) &&
    isInPlaylistEdgeBand(y) &&
    !isPlaylistEdgeInControls(x, y)
  );
}

/** In fullscreen the pointer at the very edge still means the open panel. */
function isFullscreenPlaylistQueueFocusLockedAtEdge(e?: { clientX?: number; clientY?: number } | null): boolean {
  return isFullscreenPlaylistFocusHeld(e?.clientX ?? 0, e?.clientY ?? (shelfHoverCue.y || innerHeight / 2));
}

// ---- The rules, on every pointer move ----

/** Where a panel stands once open, wherever it's sliding now: the pointer may be there first. */
function openPanelBox({ offsetLeft, offsetTop, offsetWidth, offsetHeight }: HTMLElement): DOMRect {
  return new DOMRect(offsetLeft, offsetTop, offsetWidth, offsetHeight);
}

function updateSearchPeek(x: number, y: number): void {
  const peeking = $searchArea.classList.contains('peek');
  const wanted =
    y < SEARCH_EDGE_PX ||
    // In narrow windows the results are wider than the area.
    (peeking && [$searchArea, $results].some(part => isNearElement(x, y, part, 24, 24, 22, 42))) ||
    document.activeElement === $input ||
    !!document.getElementById('upload-tip')?.classList.contains('show') ||
    isUploadImportActive();
  if (wanted) {
    // A reveal under way must not start anew with every move.
    if (peekTimers.search || (!peeking && !searchPeekRevealPending)) setPeek($searchArea, true, 'search');
  } else if (peeking ? !peekTimers.search : searchPeekRevealPending) {
    setPeek($searchArea, false, 'search');
  }
}

/** Returns whether the pointer is at the console. */
function updateFxPeek(x: number, y: number): boolean {
  const peeking = $fxPanel.classList.contains('peek');
  const held = diyPlayerMode && isInFxZone(x, y, peeking);
  if (held) {
    if (!peeking || peekTimers.fx) setPeek($fxPanel, true, 'fx');
  } else if (peeking && !peekTimers.fx && !colorLabState.picker) {
    // The colour lab stays open for a look at the scene, and its console with it.
    setPeek($fxPanel, false, 'fx');
  }
  return held;
}

function isInFxZone(x: number, y: number, peeking: boolean): boolean {
  const button = $fxFab?.getBoundingClientRect() ?? new DOMRect(innerWidth, innerHeight, 0, 0);
  if (isNearBox(x, y, button, 18)) return true;
  if (!peeking) return false;
  const panel = openPanelBox($fxPanel);
  if (isNearBox(x, y, panel, 24)) return true;
  // The way from one to the other.
  return x >= Math.min(panel.left, button.left) - 18 && y >= panel.bottom - 10 && y <= button.bottom + 18;
}

/** Returns whether the pointer is at the panel or at its edge. */
function updatePlaylistPeek(e: MouseEvent): boolean {
  const { clientX: x, clientY: y } = e;
  const panel = $playlistPanel;
  const active = isPlaylistPanelActiveState(panel);
  const seamGuarded = isSecondaryPlaylistSeamGuarded();
  const overHome = emptyHomeActive && !active && !!(e.target as Element | null)?.closest?.('#empty-home');
  const width = overHome
    ? PLAYLIST_PANEL_HOME_EDGE_TRIGGER_X
    : isPlayerFullscreen()
      ? PLAYLIST_PANEL_FULLSCREEN_EDGE_TRIGGER_X
      : PLAYLIST_PANEL_EDGE_TRIGGER_X;
  let held = isInPlaylistTrigger(x, y, width, seamGuarded);
  const atSeam = seamGuarded && x < SECONDARY_PLAYLIST_SEAM_CLOSE_X;
  if (active) {
    const box = openPanelBox(panel);
    const focusRight = box.right + (seamGuarded ? 30 : 42);
    // Between the edge and the panel.
    const inBridge =
      x >= 0 && x <= focusRight && y >= Math.max(0, box.top - 34) && y <= Math.min(innerHeight, box.bottom + 34);
    // At the seam the pointer is on its way to the other display.
    held ||= !atSeam && (inBridge || isNearBox(x, y, box, 26, 28, 30, 30));
    if (!held && !playlistPanelAwaitsPointer && panel.classList.contains('peek') && !peekTimers.pl) {
      const arriving = isPlaylistPanelOpening(panel) && x < focusRight;
      const outside = !arriving && (atSeam || x > box.right + (seamGuarded ? 28 : 46));
      if (outside || isPlaylistEdgeInControls(x, y)) setPeek(panel, false, 'pl');
    }
  }
  if (held) playlistPanelAwaitsPointer = false;
  if (held && (peekTimers.pl || !panel.matches('.peek, .show'))) setPeek(panel, true, 'pl');
  return held || isFullscreenPlaylistFocusHeld(x, y);
}

function chooseFocusZone(e: MouseEvent, atPlaylist: boolean, atConsole: boolean): void {
  // A console that's still sliding in doesn't cover the shelf yet, but the pointer means it.
  const takesInput = !atConsole && !!shelfManager?.canInteract?.();
  if (atPlaylist) setFocusZone('queue', true);
  else if (isShelfContentOpen()) setFocusZone('shelf-detail');
  else if (takesInput && isSideShelfFocusHit(e)) setFocusZone('shelf-side');
  else if (takesInput && shelfManager.getMode() === 'stage' && e.clientY > innerHeight * 0.55)
    setFocusZone('shelf-stage');
  else setFocusZone(null);
}

// A finger can't hover at an edge: it taps, and what it taps there is meant itself, unless that's the scene.
function isTapOnContent(e: MouseEvent): boolean {
  const { sourceCapabilities } = e as { sourceCapabilities?: { firesTouchEvents: boolean } | null };
  return !!sourceCapabilities?.firesTouchEvents && !(e.target as Element).closest('#canvas-container');
}

function handlePeekPointerMove(e: MouseEvent): void {
  const { clientX: x, clientY: y } = e;
  updateUserCapsuleAutoHideFromPointer(x, y);
  updateFxFabAutoHideFromPointer(x, y);
  updateFullscreenDiyPeekFromPointer(x, y);
  if (document.body.classList.contains('splash-active')) {
    updateShelfHoverCueFromPointer(null);
    updateShelfCardHoverSelection(null);
    setFocusZone(null);
    return;
  }
  updateShelfHoverCueFromPointer(e);
  updateShelfCardHoverSelection(e);
  // Who reaches an edge while turning the scene or over a dialog wants no panel there, the console stays for whoever
  // chooses a colour beside it, and the tour opens and closes panels itself.
  const elsewhere = '.modal-mask, #color-lab-pop, #cover-color-pop, #visual-guide';
  if (orbit.rotating || isTapOnContent(e) || (e.target as Element | null)?.closest?.(elsewhere)) return;
  let atConsole = false;
  if (immersiveMode) {
    updateControlsAutoHideFromPointer(x, y);
  } else {
    // In narrow windows, the DIY button stands where search would come and cover it.
    const isAtDiyButton = !!(e.target as Element | null)?.closest?.('#fullscreen-diy-zone');
    if (!isAtDiyButton || $searchArea.classList.contains('peek')) updateSearchPeek(x, y);
    atConsole = updateFxPeek(x, y);
  }
  const atPlaylist = updatePlaylistPeek(e);
  // A pin on a shelf that shows nothing would keep the control bar away.
  if (!immersiveMode && !shelfManager?.canInteract?.() && !isShelfContentOpen()) {
    shelfPinnedOpen = false;
    fx.shelfPinnedOpen = false;
  }
  chooseFocusZone(e, atPlaylist, atConsole);
}

// The second press of a double click belongs to the one that opened the panel.
function notePressBesidePlaylist(e: MouseEvent): void {
  if (e.detail < 2) playlistPanelAwaitsPointer = false;
}

function closePlaylistPanelOnWindowLeave(e: MouseEvent): void {
  const { clientX: x, clientY: y } = e;
  if (e.relatedTarget || playlistPanelPinned || !$playlistPanel.matches('.peek, .show')) return;
  if (x > 12 && x < innerWidth - 2 && y > 2 && y < innerHeight - 2) return;
  if (x <= 2 && isPlayerFullscreen() && isInPlaylistEdgeBand(y)) return;
  closePlaylistPanelSoft('window-leave');
}

var playlistTapBesideAt = -Infinity;

// A finger can't move away from the panel: it taps beside it, and means nothing that lies there.
function closePlaylistPanelOnTapBeside(e: PointerEvent | TouchEvent): void {
  if ((e instanceof PointerEvent && e.pointerType !== 'touch') || playlistPanelPinned || layerOnTop()) return;
  // The second of a double tap finds it closed.
  if (!$playlistPanel.matches('.peek, .show') && e.timeStamp - playlistTapBesideAt > 350) return;
  if (e.composedPath().includes($playlistPanel)) return;
  e.stopImmediatePropagation();
  if (e.type !== 'touchstart') return;
  e.preventDefault(); // else a click follows
  if (closePlaylistPanelSoft('tap-beside')) playlistTapBesideAt = e.timeStamp;
}

window.addEventListener('mousemove', handlePeekPointerMove);
document.addEventListener('mousedown', notePressBesidePlaylist, true);
for (const type of ['pointerdown', 'touchstart'] as const) {
  window.addEventListener(type, closePlaylistPanelOnTapBeside, { capture: true, passive: false });
}
document.addEventListener('mouseleave', closePlaylistPanelOnWindowLeave, true);
window.addEventListener('blur', () => {
  if (!playlistPanelPinned) setTimeout(() => closePlaylistPanelSoft('window-blur'), 60);
});
