// The desktop host's window as the page knows it. In a plain browser there's no host and the state stays empty.

/** What the host reports about its window; a report may carry any part of it. */
interface HostWindowState {
  isMinimized?: boolean;
  isVisible?: boolean;
  isFocused?: boolean;
  isMaximized?: boolean;
  isFullScreen?: boolean;
  isNativeFullScreen?: boolean;
  isHtmlFullScreen?: boolean;
  isWindowFullScreen?: boolean;
  isDesktopEmbedded?: boolean;
  isDesktopInteractive?: boolean;
  isPrimaryDisplay?: boolean;
  hasDisplayOnLeft?: boolean;
}

interface Window {
  /** The bridge that the desktop host injects. An older host lacks members: test each before calling it. */
  desktopWindow?: Partial<DesktopWindow>;
}

/** All that a current host offers. */
type DesktopWindow = import('../../../../../hosts/desktop').DesktopWindow;

/** All reports merged in place, so that whoever holds the record sees every change. */
var desktopWindowState: HostWindowState = {};
/** Fullscreen by any of the host's means or the page's own. */
var desktopFullscreenActive = false;
var documentFullscreenActive = false;

/** By any of the host's means or the page's own. */
function isPlayerFullscreen(): boolean {
  return (
    desktopRuntimeState.fullscreen ||
    desktopFullscreenActive ||
    !!document.fullscreenElement ||
    document.body.classList.contains('desktop-fullscreen')
  );
}

/** The host's bridge, null in a plain browser. */
function getDesktopWindowApi() {
  const host = window.desktopWindow;
  return host?.isDesktop === true ? host : null;
}

/** Makes a call whose answer nobody needs: a host that fails at it, at once or later, harms nothing. */
async function tellDesktopHost(call: () => unknown): Promise<void> {
  try {
    await call();
  } catch {} // the next change tells it anew
}
