// The player as a window of the desktop host: frameless, with a title bar of its own. Also fullscreen, which works in
// every browser. This file is the last of its module, since it starts everything above while the page loads.

const WINDOW_MINIMIZE_MS = 150;
const WINDOW_RESTORE_MS = 280;

/**
 * Both handles keep their last value after the timer has fired. Clearing a spent handle, or the
 * initial 0, does nothing, so they need no reset.
 */
var desktopWindowMinimizeTimer = 0;
var desktopWindowRestoreTimer = 0;

// ---- Minimise and restore ----

function prefersReducedWindowMotion(): boolean {
  // Asked afresh on each call, so a change of the system setting counts from the next animation
  // on.
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** Ends both animations where they are. */
function clearDesktopWindowAnimations(): void {
  clearTimeout(desktopWindowMinimizeTimer);
  clearTimeout(desktopWindowRestoreTimer);
  document.body.classList.remove('desktop-window-minimizing', 'desktop-window-restoring');
}

/**
 * The host is asked only after the class has been on the body for 150 ms. Anything that clears the
 * animations within that time also cancels the minimising itself.
 */
function animateDesktopWindowMinimize(host: Partial<DesktopWindow>): void {
  if (!host.minimize) return;
  if (prefersReducedWindowMotion()) {
    host.minimize();
    return;
  }
  // A second click after 100 ms drops the first timer and waits another 150 ms, so the host gets
  // one call, not two.
  clearDesktopWindowAnimations();
  document.body.classList.add('desktop-window-minimizing');
  desktopWindowMinimizeTimer = window.setTimeout(() => {
    document.body.classList.remove('desktop-window-minimizing');
    host.minimize!();
  }, WINDOW_MINIMIZE_MS);
}

function animateDesktopWindowRestore(): void {
  clearDesktopWindowAnimations();
  if (prefersReducedWindowMotion()) return;
  document.body.classList.add('desktop-window-restoring');
  desktopWindowRestoreTimer = window.setTimeout(() => {
    document.body.classList.remove('desktop-window-restoring');
  }, WINDOW_RESTORE_MS);
}

// ---- Fullscreen ----

/** The host's fullscreen where there's one, else the page's own. */
function toggleFullscreen(): void {
  const host = getDesktopWindowApi();
  // The page's own fullscreen is checked first, since it can be on inside a host that has its own
  // toggle, and the button must then end what is showing.
  if (document.fullscreenElement) {
    document.exitFullscreen().catch(() => {});
    scheduleMainRendererViewportRefresh('document-fullscreen-exit');
  } else if (host?.toggleFullscreen) {
    host.toggleFullscreen();
    scheduleMainRendererViewportRefresh('desktop-fullscreen-toggle');
  } else if (desktopFullscreenActive && host?.exitFullscreenWindowed) {
    host.exitFullscreenWindowed();
    scheduleMainRendererViewportRefresh('desktop-fullscreen-exit');
  } else {
    requestDocumentFullscreen();
  }
}

async function requestDocumentFullscreen(): Promise<void> {
  try {
    await document.documentElement.requestFullscreen();
  } catch {
    showToast('全屏被浏览器拒绝');
  }
}

// ---- The window's state ----

function isDesktopWindowHidden(): boolean {
  // Strict comparisons, so a field the host hasn't reported yet counts as a window that shows.
  return desktopWindowState.isMinimized === true || desktopWindowState.isVisible === false;
}

/** Merges a report of the host, whole or in part, into `desktopWindowState` and brings the page in line with it. */
function applyDesktopWindowState(state?: HostWindowState | null): void {
  // Must be read before the merge, which overwrites the fields it looks at.
  const wasHidden = isDesktopWindowHidden();
  // A null or missing state merges nothing, and everything below is then worked out again from the
  // fields already held.
  Object.assign(desktopWindowState, state);
  if (wasHidden && !isDesktopWindowHidden()) animateDesktopWindowRestore();

  const { isFullScreen, isNativeFullScreen, isHtmlFullScreen, isWindowFullScreen } = desktopWindowState;
  const wasFullscreen = desktopFullscreenActive;
  // One flag is enough. If a partial report sets isFullScreen to false while isHtmlFullScreen is
  // still true, the page stays in fullscreen.
  const fullscreen = !!(
    isFullScreen ||
    isNativeFullScreen ||
    isHtmlFullScreen ||
    isWindowFullScreen ||
    document.fullscreenElement
  );
  desktopFullscreenActive = fullscreen;
  document.body.classList.toggle('desktop-maximized', !!desktopWindowState.isMaximized);
  document.body.classList.toggle('desktop-fullscreen', fullscreen);

  const embedded = desktopWindowState.isDesktopEmbedded === true;
  const interactive = desktopWindowState.isDesktopInteractive === true;
  syncDesktopWallpaperBodyClasses(desktopWallpaperRuntimeState, embedded, interactive);
  applyDesktopWallpaperSafeArea(desktopWallpaperRuntimeState, embedded);
  scheduleDesktopIconShieldReport(!(embedded && interactive));
  updateDesktopModeControl();
  scheduleDesktopPointerRouteReport(null, true);

  desktopRuntimeState.fullscreen = fullscreen;
  // Runs on each report that finds fullscreen on, while the block below runs only when it changes.
  if (fullscreen) layoutFullscreenDiyZone();
  if (fullscreen !== wasFullscreen) {
    scheduleMainRendererViewportRefresh('desktop-shell-state');
    if (!fullscreen) {
      document.body.classList.remove('fullscreen-diy-peek');
      setTimeout(clearPlayerControlFocusState, 80, 'desktop-fullscreen-exit');
    }
  }
  syncCursorAutoHideMode();
  showDesktopFullscreenButton(fullscreen);
}

async function readDesktopWindowState(host: Partial<DesktopWindow>): Promise<void> {
  let state: HostWindowState | undefined;
  try {
    state = await host.getState?.();
  } catch {} // the next change brings it
  // Also runs when the host has no getState or the call failed: the page is then set from the
  // state already held.
  applyDesktopWindowState(state);
}

function showDesktopFullscreenButton(fullscreen: boolean): void {
  const button = document.querySelector<HTMLElement>('[data-window-action="maximize"]');
  if (!button) return;
  button.title = button.ariaLabel = fullscreen ? '退出全屏' : '全屏';
  // Goes by position: the first child element is the icon for entering, the second the one for
  // leaving.
  const [maximizeIcon, restoreIcon] = button.children;
  maximizeIcon?.toggleAttribute('hidden', fullscreen);
  restoreIcon?.toggleAttribute('hidden', !fullscreen);
}

/** The page's own fullscreen has begun or ended. */
function followDocumentFullscreen(host: Partial<DesktopWindow>): void {
  const wasFullscreen = documentFullscreenActive;
  // Written into the shared state, too, or an earlier true there would keep the page in fullscreen
  // after it has ended.
  documentFullscreenActive = desktopWindowState.isHtmlFullScreen = !!document.fullscreenElement;
  if (wasFullscreen && !documentFullscreenActive) host.exitFullscreenWindowed?.();
  applyDesktopWindowState();
}

// ---- What the user does outside the page ----

/** The lyrics window was locked or unlocked there. */
function followDesktopLyricsLock(state?: { locked?: boolean } | null): void {
  // Anything but an explicit false counts as locked, even a missing state. For the enabled report
  // below, only an explicit true counts.
  const locked = state?.locked !== false;
  if (locked === fx.desktopLyricsClickThrough) return;
  fx.desktopLyricsClickThrough = locked;
  updateFxInputs();
  saveLyricLayout({ user: true, reason: 'desktopLyricsClickThrough' });
  pushDesktopLyricsState(true);
  showToast(locked ? '桌面歌词已锁定' : '桌面歌词可移动');
}

/** The lyrics window was opened or closed there, so the host needn't be told. */
function followDesktopLyricsEnabled(state?: { enabled?: boolean } | null): void {
  const enabled = state?.enabled === true;
  if (enabled === fx.desktopLyrics) return;
  fx.desktopLyrics = enabled;
  updateFxInputs();
  saveLyricLayout({ user: true, reason: 'desktopLyrics' });
  showToast(enabled ? '桌面歌词已开启' : '桌面歌词已关闭');
}

// ---- Start ----

(function initDesktopWindowShell() {
  const host = getDesktopWindowApi();
  if (!host) return;
  document.documentElement.classList.add('desktop-shell-root');
  document.body.classList.add('desktop-shell');
  document.body.classList.remove('desktop-fullscreen');
  desktopFullscreenActive = false;
  syncCursorAutoHideMode();

  const actions: Record<string, () => void> = {
    minimize: () => animateDesktopWindowMinimize(host),
    maximize: toggleFullscreen,
    close: () => {
      // Saved before the host is asked, as the page may be gone afterwards.
      saveLastPlaybackSnapshot(true, 'window-close');
      host.close?.(closeBehaviorPreference);
    },
  };
  for (const button of document.querySelectorAll<HTMLElement>('[data-window-action]')) {
    button.addEventListener('click', event => {
      event.preventDefault();
      event.stopPropagation();
      // An action that isn't in the table does nothing, but its click has been stopped all the
      // same.
      actions[button.dataset.windowAction!]?.();
    });
  }
  host.onDesktopLyricsLockState?.(followDesktopLyricsLock);
  host.onDesktopLyricsEnabledState?.(followDesktopLyricsEnabled);

  initDesktopModeControls(host);
  initDesktopIconShieldReporter(host);
  initDesktopWallpaperRuntimeBridge(host);

  // Subscribed before the first read, so a change that comes while the read is under way isn't
  // missed.
  host.onStateChange?.(applyDesktopWindowState);
  readDesktopWindowState(host);
  document.addEventListener('fullscreenchange', () => followDocumentFullscreen(host));
})();
