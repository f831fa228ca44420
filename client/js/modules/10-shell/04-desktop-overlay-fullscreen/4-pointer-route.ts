// On the desktop the player shares the pointer with the icons. The page tells the host what lies under it: the player's
// own interface, the dock, or neither; the host then decides who gets the press.

/** How long moves are gathered before the place of the last one is looked at. */
const DESKTOP_ROUTE_GAP_MS = 48;
/** The corner of the work area that brings the dock. */
const DESKTOP_DOCK_ZONE = { width: 92, height: 104 };

/** The last known place of the pointer (page px), and what the host knows of it. */
var desktopPointerRouteReporter = {
  timer: 0,
  x: 0,
  y: 0,
  hasPointer: false,
  /** Both flags as last sent; empty before the first report. */
  lastKey: '',
  forcePending: false,
  overControls: false,
};

function desktopPointInClientRect(x: number, y: number, rect?: DOMRect | null): boolean {
  return !!rect && x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

/** Where a point (page px) lies in respect of the dock. */
function desktopControlPointState(x: number, y: number) {
  const style = getComputedStyle(document.documentElement);
  const top = parseFloat(style.getPropertyValue('--desktop-safe-top')) || 0;
  const right = innerWidth - (parseFloat(style.getPropertyValue('--desktop-safe-right')) || 0);
  const overRevealEdge =
    x >= Math.max(0, right - DESKTOP_DOCK_ZONE.width) &&
    x < Math.max(0, right) &&
    y >= top &&
    y < top + DESKTOP_DOCK_ZONE.height;
  const isOver = (id: string) => {
    const element = document.getElementById(id);
    return (
      desktopIconShieldElementVisible(element, { ignoreAriaHidden: true }) &&
      desktopPointInClientRect(x, y, element!.getBoundingClientRect())
    );
  };
  const overHotspot = isOver('desktop-mode-control-handle');
  const overPanel = desktopModeControlDockState.open && isOver('desktop-mode-control-panel');
  return { overRevealEdge, overHotspot, overPanel, overControls: overRevealEdge || overHotspot || overPanel };
}

function desktopPointerOverSoftwareUi(x: number, y: number): boolean {
  return collectDesktopIconShieldRects().rects.some(
    rect =>
      rect.kind !== 'desktop-controls' &&
      x >= rect.x &&
      x < rect.x + rect.width &&
      y >= rect.y &&
      y < rect.y + rect.height,
  );
}

/** Has the host told soon, and at once when forced or when the pointer comes to the dock or leaves it. */
function scheduleDesktopPointerRouteReport(event?: MouseEvent | null, force?: boolean): void {
  const reporter = desktopPointerRouteReporter;
  let urgent = force === true;
  if (event && Number.isFinite(event.clientX) && Number.isFinite(event.clientY)) {
    reporter.x = event.clientX;
    reporter.y = event.clientY;
    reporter.hasPointer = true;
    const overControls =
      desktopIconShieldModeState().active && desktopControlPointState(reporter.x, reporter.y).overControls;
    if (overControls !== reporter.overControls) urgent = true;
    reporter.overControls = overControls;
  }
  if (urgent) reporter.forcePending = true;
  if (reporter.timer && !urgent) return;
  clearTimeout(reporter.timer);
  reporter.timer = window.setTimeout(
    () => {
      const forced = reporter.forcePending;
      reporter.forcePending = false;
      flushDesktopPointerRouteReport(forced);
    },
    urgent ? 0 : DESKTOP_ROUTE_GAP_MS,
  );
}

/** Looks where the pointer is, has the dock follow it, and tells the host what has changed, or all when forced. */
function flushDesktopPointerRouteReport(force?: boolean): void {
  const reporter = desktopPointerRouteReporter;
  clearTimeout(reporter.timer);
  reporter.timer = 0;
  const host = getDesktopWindowApi();
  if (!host?.updateDesktopPointerRoute) return;

  const route = { overSoftwareUi: false, overDesktopControls: false };
  if (reporter.hasPointer && desktopIconShieldModeState().active) {
    route.overDesktopControls = desktopControlPointState(reporter.x, reporter.y).overControls;
    moveDesktopDockWithPointer(route.overDesktopControls);
    route.overSoftwareUi = desktopPointerOverSoftwareUi(reporter.x, reporter.y);
  }
  const key = `${route.overSoftwareUi} ${route.overDesktopControls}`;
  if (force !== true && key === reporter.lastKey) return;
  reporter.lastKey = key;
  tellDesktopHost(() => host.updateDesktopPointerRoute!(route));
}

function moveDesktopDockWithPointer(overControls: boolean): void {
  if (overControls) {
    setDesktopModeControlPeek(true);
    cancelDesktopModeControlHide();
    cancelDesktopModeControlPeekHide();
  } else if (desktopModeControlDockState.open) {
    // A locked player has nothing else to offer, so its desktop is free again at once.
    scheduleDesktopModeControlHide(desktopWallpaperRuntimeState.softwareInteractionLocked === true ? 120 : 680);
  } else {
    scheduleDesktopModeControlPeekHide(980);
  }
}

/** The page goes: nothing of it is under the pointer any more. */
function endDesktopPointerRoute(): void {
  cancelDesktopModeControlHide();
  cancelDesktopModeControlPeekHide();
  desktopPointerRouteReporter.hasPointer = false;
  desktopPointerRouteReporter.overControls = false;
  flushDesktopPointerRouteReport(true);
}
