// When the home screen shows: while nothing plays or waits in the queue, or when the user asks for it. Also the lock that
// keeps the control bar away from a home screen that was asked for.

// When the home screen came up last, on the page's clock.
var emptyHomeShownAt = 0;

/** The first line that applies decides. */
function shouldShowEmptyHome(): boolean {
  if (document.body.classList.contains('splash-active') || immersiveMode) return false;
  if (homeForcedOpen) return true;
  if (homeSuppressed) return false;
  return isStageFreeForHome();
}

/** Once the splash has gone, whatever the user has asked for or dismissed before. */
function shouldForceEmptyHomeAfterSplash(): boolean {
  return !immersiveMode && isStageFreeForHome();
}

function isStageFreeForHome(): boolean {
  if (shelfPinnedOpen || isShelfContentOpen()) return false;
  if (shouldShowHomeForPausedStartupRestore()) return true;
  return !hasRestoredPlaybackCandidate() && !playQueue.length && !playing;
}

/** Shows or hides the home screen by its rule, and tells which. `forceLoad` asks for new suggestions. */
function updateEmptyHomeVisibility(opts: { forceLoad?: boolean } = {}): boolean {
  const wasActive = emptyHomeActive;
  emptyHomeActive = shouldShowEmptyHome();
  if (emptyHomeActive && !wasActive) emptyHomeShownAt = performance.now();
  document.body.classList.toggle('empty-home-active', emptyHomeActive);
  if (!emptyHomeActive) {
    setHomeControlsLocked(false);
    deactivateHomeWallpaperPreview();
    // It came with the home screen, and a finger can't leave it. Whoever still searches keeps it.
    const searches = () => document.activeElement === $input || $results.classList.contains('show');
    if (wasActive && !searches()) setPeek($searchArea, false, 'search');
    return false;
  }
  activateHomeWallpaperPreview();
  setPeek(document.getElementById('search-area'), true, 'search');
  renderHomeDiscover();
  if (hasAnyPlatformLogin()) {
    renderHomeDiscover();
    scheduleVisualApply(() => loadHomeDiscover(!!opts.forceLoad), 220, 1200);
  } else {
    resetHomeDiscover();
    renderHomeDiscover();
  }
  return true;
}

/** Resolves when no suggestions are being loaded, at the latest after `timeout` ms. */
async function waitForHomeDiscoverIdle(timeout?: number): Promise<void> {
  const startedAt = performance.now();
  while (homeDiscoverState.loading && performance.now() - startedAt < (timeout || 2200)) {
    await new Promise(resolve => setTimeout(resolve, 80));
  }
}

// ---- The control bar ----

/** A locked bar is away, whatever its own state says. */
function setHomeControlsLocked(locked: boolean): void {
  document.body.classList.toggle('home-controls-locked', !!locked);
  const bar = document.getElementById('bottom-bar');
  if (!locked) bar?.classList.remove('soft-hidden');
  else if (!hasActivePlaybackControls()) bar?.classList.add('soft-hidden');
  if (locked) closeMiniQueue();
}

function openHomePlayerConsole(): void {
  setHomeControlsLocked(false);
  const bar = document.getElementById('bottom-bar');
  if (bar) {
    bar.classList.add('visible');
    bar.classList.remove('soft-hidden');
    bar.style.pointerEvents = '';
  }
  wakeBottomHandle(2800);
  setControlsHidden(false);
  forcePlaybackControlsInteractive();
  updateControlsChromeState();
  if (controlsAutoHide) scheduleControlsHide(1800);
  showToast('播放器控制台已展开');
}

// ---- Opening and dismissing ----

/** The Home button and key: opens the home screen, or dismisses it. */
function goHome(): void {
  if (homeForcedOpen || emptyHomeActive) {
    dismissHomePage();
    showToast('已关闭 Home');
    return;
  }
  homeSuppressed = false;
  homeForcedOpen = true;
  setHomeControlsLocked(true);
  if (isShelfContentOpen()) safeShelfCloseContent('open-empty-home');
  setShelfPinnedOpen(false, true);
  togglePlaylistPanel(false);
  setPeek(document.getElementById('playlist-panel'), false, 'pl');
  setPeek(document.getElementById('fx-panel'), false, 'fx');
  setPeek(document.getElementById('search-area'), true, 'search');
  setFocusZone(null, true);
  orbit.focus.active = false;
  updateEmptyHomeVisibility({ forceLoad: true });
  showToast('已回到 Home');
}

/** Hides the home screen until something asks for it again. */
function dismissHomePage(): void {
  homeForcedOpen = false;
  homeSuppressed = true;
  setHomeControlsLocked(false);
  updateEmptyHomeVisibility({ forceLoad: false });
  setPeek(document.getElementById('search-area'), false, 'search');
  setFocusZone(null, true);
}

// What stands over the home screen, or on it: a press there isn't one beside it.
const HOME_SOLID_SELECTOR = `button, a, input, textarea, select, [contenteditable='true'],
  #desktop-titlebar, #search-area, #top-right, #bottom-bar, #bottom-handle, #fx-fab, #fx-fab-hide-btn, #fx-panel,
  #playlist-panel, #mini-queue-popover, #visual-guide, #splash, #upload-tip, #toast, #trial-banner, #source-fallback-notice,
  .modal-mask, .modal, .track-detail-modal, .cover-color-pop, .color-lab-pop`;

/** A plain press on the home screen's free surface, which shows the scene behind it. */
function isHomeBlankDismissClick(e?: MouseEvent | null): boolean {
  if (!emptyHomeActive || !e || e.defaultPrevented) return false;
  if (e.button || e.ctrlKey || e.metaKey || e.altKey || e.shiftKey) return false;
  // Whoever presses the splash again and again, or a page that was too busy to answer, doesn't mean what came up since.
  if (e.detail > 1 || e.timeStamp < emptyHomeShownAt) return false;
  // Text selected in the search field may end beside it.
  if (e.detail && searchPress !== 'beside') return false;
  const target = e.target as Element | null;
  if (!target?.closest || target.closest(HOME_SOLID_SELECTOR)) return false;
  const home = document.getElementById('empty-home')?.getBoundingClientRect();
  return isPointInsideRectWithPad(e.clientX, e.clientY, home, 0) && !isPointNearHomeContent(e.clientX, e.clientY);
}

function isPointNearHomeContent(x: number, y: number): boolean {
  const blocks = document.querySelectorAll(':is(.home-card, .home-tile, .home-chip)');
  return [...blocks].some(block => isPointInsideRectWithPad(x, y, block.getBoundingClientRect(), 12));
}

function isPointInsideRectWithPad(x: number, y: number, rect?: DOMRect | null, pad = 0): boolean {
  if (!rect || !(rect.width > 0) || !(rect.height > 0)) return false;
  const margin = Number(pad) || 0;
  return x >= rect.left - margin && x <= rect.right + margin && y >= rect.top - margin && y <= rect.bottom + margin;
}

// Before anything below hears of it: the press only clears the view.
document.addEventListener(
  'click',
  event => {
    if (!isHomeBlankDismissClick(event)) return;
    event.preventDefault();
    event.stopPropagation();
    dismissHomePage();
  },
  true,
);
