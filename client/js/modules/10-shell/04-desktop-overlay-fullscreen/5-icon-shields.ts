// On the desktop the player lies among the icons. The page tells the host which rectangles its interface takes up right
// now, so that no icon gets in the way there.

/** Elements to shield, by what they're called for the host. */
interface DesktopIconShieldTarget {
  selector: string;
  kind: string;
  /** Counts though it takes no pointer input. */
  visual?: boolean;
  /** Counts though it's hidden from assistive technology. */
  ignoreAriaHidden?: boolean;
}

/** Whole page px, inside the window. */
interface DesktopIconShieldRect {
  x: number;
  y: number;
  width: number;
  height: number;
  kind: string;
}

/**
 * The order counts: rectangles are gathered from top to bottom and cut at the limit, so an early
 * entry outlives a late one. The kind matters inside the page too: the pointer route leaves out
 * "desktop-controls" when it asks whether the pointer is over the player's interface, because it
 * tells the host of the dock separately.
 */
const DESKTOP_ICON_SHIELD_TARGETS: DesktopIconShieldTarget[] = [
  { selector: '#bottom-bar', kind: 'player-control' },
  { selector: '#search-area', kind: 'search' },
  { selector: '#top-right', kind: 'account-actions' },
  { selector: '#desktop-mode-control-handle', kind: 'desktop-controls' },
  { selector: '#desktop-mode-control-panel', kind: 'desktop-controls' },
  { selector: '#fx-panel', kind: 'fx-panel' },
  { selector: '#fx-fab', kind: 'fx-launcher' },
  { selector: '#fx-fab-hide-btn', kind: 'fx-launcher-toggle' },
  { selector: '#playlist-panel', kind: 'playlist-panel' },
  { selector: '#empty-home', kind: 'home' },
  { selector: '#desktop-titlebar', kind: 'window-controls' },
  { selector: '#fullscreen-diy-zone', kind: 'fullscreen-tools', ignoreAriaHidden: true },
  { selector: '#upload-panel', kind: 'upload-panel' },
  { selector: '#upload-tip', kind: 'upload-tip' },
  { selector: '#bottom-handle', kind: 'player-handle' },
  { selector: '#mini-queue-popover', kind: 'mini-queue' },
  { selector: '#thumb-wrap', kind: 'cover-control' },
  { selector: '#trial-banner', kind: 'trial-banner' },
  { selector: '#source-fallback-notice', kind: 'source-notice' },
  { selector: '#ai-depth-chip', kind: 'depth-chip' },
  { selector: '#beat-chip', kind: 'beat-chip' },
  { selector: '#cover-color-pop', kind: 'cover-color' },
  { selector: '#color-lab-pop', kind: 'color-lab' },
  { selector: '.quality-popover', kind: 'quality-popover' },
  { selector: '.volume-popover', kind: 'volume-popover' },
  { selector: '#lyric-timing-popover', kind: 'lyric-timing-popover' },
  { selector: '#control-source-switcher', kind: 'source-switcher' },
  { selector: '#tamsketh-feedback', kind: 'tamsketh-feedback' },
  { selector: '#cookie-export-prompt', kind: 'cookie-export' },
  { selector: '.modal-mask', kind: 'modal', visual: true },
  { selector: '#toast', kind: 'toast', visual: true },
  { selector: '#visual-guide', kind: 'guide', visual: true },
  { selector: '#drop-overlay', kind: 'drop', visual: true },
  { selector: '#splash', kind: 'splash', visual: true },
];
/**
 * The whole list as one selector, for telling whether a node is, contains or lies in a target.
 */
const DESKTOP_ICON_SHIELD_SELECTOR = DESKTOP_ICON_SHIELD_TARGETS.map(target => target.selector).join(',');

/**
 * Rectangles in one report, not elements: an element with several boxes uses up several places.
 */
const DESKTOP_ICON_SHIELD_LIMIT = 64;
/**
 * Runs from the first request. Later ones join it without putting it off, so steady activity can't
 * hold a report back.
 */
const DESKTOP_ICON_SHIELD_GATHER_MS = 100;
/**
 * The shelf is drawn by WebGL, so no observer notices its cards moving. It's looked at this often
 * instead.
 */
const DESKTOP_ICON_SHIELD_SHELF_MS = 250;

var desktopIconShieldReporter = {
  timer: 0,
  /** The pending report is to say that nothing is in the way. */
  forceEmptyPending: false,
  /** The last report as text: an equal one isn't sent. */
  lastKey: '',
  mutationObserver: null as MutationObserver | null,
  resizeObserver: null as ResizeObserver | null,
  shelfTimer: 0,
  observedElements: [] as Element[],
};
/**
 * Scratch vector for projecting corners. Each use overwrites it, so its numbers have to be taken
 * out before the next corner is set.
 */
var desktopIconShieldCorner = new THREE.Vector3();

/** Whether the full-desktop mode is on, takes input and can be seen. The window's own flags count before the status. */
function desktopIconShieldModeState() {
  const { isDesktopEmbedded, isDesktopInteractive, isVisible, isMinimized } = desktopWindowState;
  const status = desktopWallpaperRuntimeState;
  const body = document.body.classList;
  // Until the status carries a boolean for either flag, the class on the body decides.
  const reported = typeof status.enabled === 'boolean' || typeof status.active === 'boolean';
  // An explicit false from the window stands: with isDesktopEmbedded false the mode is off even if
  // the status says on. Only null or undefined passes the question on.
  const enabled =
    isDesktopEmbedded ?? (reported ? isWallpaperStatusOn(status) : body.contains('desktop-wallpaper-mode'));
  const interactive = isDesktopInteractive ?? status.interactive ?? body.contains('desktop-wallpaper-interactive');
  // Unknown window flags count as visible; it takes isVisible false or isMinimized true to say
  // otherwise.
  const visible = document.visibilityState !== 'hidden' && isVisible !== false && isMinimized !== true;
  return { enabled, interactive, active: enabled && interactive && visible };
}

// ---- Rectangles ----

/** Whether anybody can see the element and, unless it's only there to look at, press it. */
function desktopIconShieldElementVisible(
  element?: Element | null,
  target: Partial<DesktopIconShieldTarget> = {},
): boolean {
  // The instanceof test also rejects null, so callers may pass the result of a lookup directly and
  // use the element once this has returned true.
  if (!(element instanceof Element) || (element as HTMLElement).hidden) return false;
  if (target.ignoreAriaHidden !== true && element.getAttribute('aria-hidden')?.toLowerCase() === 'true') return false;
  const style = getComputedStyle(element);
  if (style.display === 'none' || style.visibility === 'hidden' || style.visibility === 'collapse') return false;
  // Something that is fading counts until its own opacity has come down to 0.01.
  if (style.contentVisibility === 'hidden' || parseFloat(style.opacity) <= 0.01) return false;
  // The computed value includes what is inherited, so a control inside a parent with
  // pointer-events none is left out too, unless it sets its own.
  if (target.visual !== true && style.pointerEvents === 'none') return false;
  // Under a parent with display none the element's own computed display looks normal, but it has
  // no boxes. This catches that case.
  return element.getClientRects().length > 0;
}

/** The part of a box that lies in the window, on whole pixels; null where nothing is left. */
function desktopIconShieldClippedRect(
  rect: { left: number; top: number; right: number; bottom: number },
  viewportWidth: number,
  viewportHeight: number,
  kind = 'ui',
): DesktopIconShieldRect | null {
  // Rounds outwards so that no partly covered pixel is lost: left 10.4 and right 50.2 give x 10
  // and width 51 - 10 = 41. A left edge of -20 becomes 0, and NaN becomes 0 as well.
  const x = Math.max(0, Math.floor(rect.left) || 0);
  const y = Math.max(0, Math.floor(rect.top) || 0);
  // Measured from the clipped x, so a box beyond the right edge comes out negative: x 2000 in a
  // window of 1920 gives -80, and the result is null. A NaN edge fails the test below in the same
  // way.
  const width = Math.min(viewportWidth, Math.ceil(rect.right)) - x;
  const height = Math.min(viewportHeight, Math.ceil(rect.bottom)) - y;
  return width > 0 && height > 0 ? { x, y, width, height, kind } : null;
}

/** Where a card of the shelf is on the screen, with `pad` px around it. */
function desktopIconShieldMeshRect(
  mesh: THREE.Mesh<THREE.PlaneGeometry> | null | undefined,
  viewportWidth: number,
  viewportHeight: number,
  kind?: string,
  pad?: number,
): DesktopIconShieldRect | null {
  if (!mesh?.geometry || !renderer || !camera) return null;
  // In three.js an invisible parent hides its children without changing their own flag, so the
  // whole chain has to be walked.
  for (let node: THREE.Object3D | null = mesh; node; node = node.parent) if (node.visible === false) return null;
  const xs: number[] = [];
  const ys: number[] = [];
  try {
    const { width, height } = mesh.geometry.parameters;
    // A side counts as at least 0.02 units, so that a plane without a usable size still has
    // corners that lie apart.
    const halfWidth = Math.max(0.02, width || 0) / 2;
    const halfHeight = Math.max(0.02, height || 0) / 2;
    // Brings the mesh and its parents up to date, not its children. Otherwise the corners could be
    // placed by the matrix of the last drawn frame.
    mesh.updateWorldMatrix(true, false);
    for (const [x, y] of [
      [-1, -1],
      [1, -1],
      [1, 1],
      [-1, 1],
    ]) {
      const corner = desktopIconShieldCorner.set(x * halfWidth, y * halfHeight, 0);
      corner.applyMatrix4(mesh.matrixWorld).project(camera);
      // From -1..1 to page px: 0.5 in a window 1920 wide gives 1.5 * 1920 / 2 = 1440. The y axis
      // points up in projected space and down on the page, so 0.5 at a height of 1080 gives 270.
      xs.push(((corner.x + 1) * viewportWidth) / 2);
      ys.push(((1 - corner.y) * viewportHeight) / 2);
    }
  } catch {
    return null;
  }
  // A corner in the plane of the camera divides by zero. One such number would spoil the minimum
  // and maximum below, so the card is dropped.
  if (![...xs, ...ys].every(Number.isFinite)) return null;
  // A missing or zero pad means 32 px, not none.
  const margin = clampRange(Number(pad) || 32, 12, 96);
  const box = {
    left: Math.min(...xs) - margin,
    top: Math.min(...ys) - margin,
    right: Math.max(...xs) + margin,
    bottom: Math.max(...ys) + margin,
  };
  return desktopIconShieldClippedRect(box, viewportWidth, viewportHeight, kind);
}

/** The smallest rectangle around all of them. */
function desktopIconShieldUnionRects(
  rects: DesktopIconShieldRect[],
  viewportWidth: number,
  viewportHeight: number,
  kind?: string,
): DesktopIconShieldRect | null {
  if (!rects.length) return null;
  // Boxes at x 100 with width 50 and x 300 with width 100 give left 100 and right 400, so the gap
  // between them is covered too.
  const box = {
    left: Math.min(viewportWidth, ...rects.map(rect => rect.x)),
    top: Math.min(viewportHeight, ...rects.map(rect => rect.y)),
    right: Math.max(0, ...rects.map(rect => rect.x + rect.width)),
    bottom: Math.max(0, ...rects.map(rect => rect.y + rect.height)),
  };
  return desktopIconShieldClippedRect(box, viewportWidth, viewportHeight, kind);
}

// ---- The 3D shelf ----

/** How the shelf is used now; what can't be read counts as not in use. */
function desktopIconShieldShelfUse() {
  const use = { mode: 'off', usable: false, contentOpen: false, sideShown: shelfPinnedOpen === true };
  try {
    // Asked first, and on its own line, so that a later failure can be told from closed content.
    // The catch has to take it back, since it may already be true by then.
    use.contentOpen = !!shelfManager?.hasOpenContent();
    use.mode = shelfManager?.getMode() || 'off';
    use.usable = !!shelfManager?.canInteract();
    // A pinned shelf counts as shown without the two questions being asked.
    use.sideShown ||= shelfAlwaysVisible() || shelfPreviewIsVisible();
  } catch {
    use.contentOpen = false;
  }
  return use;
}

/** The one rectangle that the shelf takes up, or none. */
function desktopIconShieldShelfRects(viewportWidth: number, viewportHeight: number): DesktopIconShieldRect[] {
  const { mode, usable, contentOpen, sideShown } = desktopIconShieldShelfUse();
  const inUse = usable && (mode === 'stage' || (mode === 'side' && (sideShown || contentOpen)));
  // Open content is shielded even when the shelf itself can't be used or its mode is off.
  if (!inUse && !contentOpen) return [];

  const rects: DesktopIconShieldRect[] = [];
  // The limit is for the shared list, not for one call: after 28 cards there is room for 24 rows,
  // after 10 cards for 42. Faces without a rectangle take no place. The kinds given here end with
  // the union, which gets one of its own.
  const project = (faces: ShelfFace[], kind: string, pad: number, limit: number) => {
    for (const face of faces) {
      if (rects.length >= limit) return;
      const rect = desktopIconShieldMeshRect(face.mesh, viewportWidth, viewportHeight, kind, pad);
      if (rect) rects.push(rect);
    }
  };
  try {
    project(shelfManager?.getCards() ?? [], 'shelf-card', 42, 28);
    if (contentOpen) project(shelfManager?.getContentList()?.getRows() ?? [], 'shelf-detail-row', 28, 52);
  } catch {
    // A partial list would give a rectangle that is too small, so it's thrown away and the usual
    // band is used.
    rects.length = 0;
  }
  const kind = contentOpen ? 'shelf-detail' : mode === 'stage' ? 'shelf-stage' : 'shelf-side';
  const shelf = rects.length
    ? desktopIconShieldUnionRects(rects, viewportWidth, viewportHeight, kind)
    : desktopIconShieldShelfBand(viewportWidth, viewportHeight, mode === 'stage', contentOpen);
  return shelf ? [shelf] : [];
}

/** Where the shelf usually is, for when its cards can't be found. */
function desktopIconShieldShelfBand(viewportWidth: number, viewportHeight: number, stage: boolean, open: boolean) {
  // The lower part of the window over its full width: at a height of 1080 it starts at 497. Open
  // content makes no difference here.
  if (stage) {
    const box = { left: 0, top: Math.round(0.46 * viewportHeight), right: viewportWidth, bottom: viewportHeight };
    return desktopIconShieldClippedRect(box, viewportWidth, viewportHeight, 'shelf-stage-fallback');
  }
  // At 1920 wide that is 1306 px with open content and 806 without. In a window of 900 the closed
  // shelf gets its minimum of 390, not 378.
  const width = open
    ? Math.max(560, Math.round(0.68 * viewportWidth))
    : Math.max(390, Math.round(0.42 * viewportWidth));
  // Lies against the right edge; the inner minimum keeps left from going below 0 in a narrow
  // window. At 1920 by 1080 a closed shelf runs from 1114 to 1920 and from 56 to 994. A window too
  // low for both margins gives null.
  const box = {
    left: viewportWidth - Math.min(viewportWidth, width),
    top: Math.max(56, Math.round(0.04 * viewportHeight)),
    right: viewportWidth,
    bottom: viewportHeight - Math.max(84, Math.round(0.08 * viewportHeight)),
  };
  const kind = open ? 'shelf-detail-fallback' : 'shelf-side-fallback';
  return desktopIconShieldClippedRect(box, viewportWidth, viewportHeight, kind);
}

/** Whether the shelf's cards may be moving on the screen, which no element of the page tells. */
function desktopIconShieldShelfNeedsGeometryTracking(): boolean {
  const { mode, usable, contentOpen, sideShown } = desktopIconShieldShelfUse();
  // Open content alone isn't enough here, unlike for the rectangle: the shelf must also be usable.
  return usable && (mode === 'stage' || (mode === 'side' && (sideShown || contentOpen)));
}

// ---- Reports ----

/** Everything of the player's that is on the screen now. */
function collectDesktopIconShieldRects() {
  const width = Math.max(0, Math.round(innerWidth || document.documentElement.clientWidth || 0));
  const height = Math.max(0, Math.round(innerHeight || document.documentElement.clientHeight || 0));
  const rects: DesktopIconShieldRect[] = [];
  if (!width || !height) return { width, height, rects };
  for (const target of DESKTOP_ICON_SHIELD_TARGETS) {
    for (const element of document.querySelectorAll(target.selector)) {
      if (!desktopIconShieldElementVisible(element, target)) continue;
      // An inline element that wraps has a box for each line, and they are reported one by one,
      // without the space between.
      for (const box of element.getClientRects()) {
        const rect = desktopIconShieldClippedRect(box, width, height, target.kind);
        if (rect) rects.push(rect);
      }
    }
  }
  // The shelf comes last and adds at most one rectangle, so its cards needn't be projected when
  // the list is already full.
  if (rects.length < DESKTOP_ICON_SHIELD_LIMIT) rects.push(...desktopIconShieldShelfRects(width, height));
  // The minimum matters: setting the length to the limit outright would pad a shorter list with
  // holes.
  rects.length = Math.min(rects.length, DESKTOP_ICON_SHIELD_LIMIT);
  return { width, height, rects };
}

/** Asks for a report, an empty one where nothing is to be shielded. Requests that come close together give one report. */
function scheduleDesktopIconShieldReport(forceEmpty?: boolean): void {
  const reporter = desktopIconShieldReporter;
  // The latest request decides. An empty one followed by a plain one within the same 100 ms gives
  // a plain report, which still has no rectangles if the page is hidden, because the mode isn't
  // active then.
  reporter.forceEmptyPending = forceEmpty === true;
  if (reporter.timer) return;
  reporter.timer = window.setTimeout(() => {
    const empty = reporter.forceEmptyPending;
    reporter.forceEmptyPending = false;
    flushDesktopIconShieldReport(empty);
  }, DESKTOP_ICON_SHIELD_GATHER_MS);
}

/** Tells the host at once, unless it knows all of it. */
function flushDesktopIconShieldReport(forceEmpty?: boolean): void {
  const reporter = desktopIconShieldReporter;
  // A direct call replaces the waiting report. The timer is set back before any early return, or
  // later requests would take it for pending and never start another.
  clearTimeout(reporter.timer);
  reporter.timer = 0;
  const host = getDesktopWindowApi();
  if (!host?.updateDesktopIconShields) return;

  const { enabled, interactive, active } = desktopIconShieldModeState();
  // When inactive the host still gets a report, with no rectangles, which replaces those it was
  // told before.
  const { width, height, rects } =
    active && forceEmpty !== true
      ? collectDesktopIconShieldRects()
      : { width: Math.max(0, Math.round(innerWidth)), height: Math.max(0, Math.round(innerHeight)), rects: [] };
  const payload = {
    enabled,
    interactive,
    viewport: { width, height, scaleFactor: Math.max(0.25, devicePixelRatio || 1) },
    runtimeGeneration: Math.max(-1, Number(desktopWallpaperRuntimeState.generation) || 0),
    rects,
  };
  // Covers the whole payload, so a new scale factor or generation is sent even if no rectangle has
  // moved.
  const key = JSON.stringify(payload);
  if (key === reporter.lastKey) return;
  reporter.lastKey = key;
  tellDesktopHost(() => host.updateDesktopIconShields!(payload));
}

// ---- What asks for reports ----

function desktopIconShieldMutationRelevant({ target, type, addedNodes, removedNodes }: MutationRecord): boolean {
  // The mode can be read from classes on the body, so a change there may alter everything.
  if (target === document.documentElement || target === document.body) return true;
  if (target instanceof Element && target.closest(DESKTOP_ICON_SHIELD_SELECTOR)) return true;
  if (type !== 'childList') return false;
  // Nodes put in or taken out elsewhere may bring a target with them, at the top or deeper down. A
  // removed node keeps its subtree, so it can still be searched.
  return [...addedNodes, ...removedNodes].some(
    node =>
      node instanceof Element &&
      (node.matches(DESKTOP_ICON_SHIELD_SELECTOR) || !!node.querySelector(DESKTOP_ICON_SHIELD_SELECTOR)),
  );
}

/**
 * Matches the watched elements to those in the page now. Does nothing until the observer has been
 * created.
 */
function refreshDesktopIconShieldResizeTargets(): void {
  const { resizeObserver, observedElements } = desktopIconShieldReporter;
  if (!resizeObserver) return;
  const elements = [...document.querySelectorAll(DESKTOP_ICON_SHIELD_SELECTOR)];
  for (const element of observedElements) if (!elements.includes(element)) resizeObserver.unobserve(element);
  // Those already watched are skipped, because starting to observe an element fires the callback
  // even if its size hasn't changed.
  for (const element of elements) if (!observedElements.includes(element)) resizeObserver.observe(element);
  desktopIconShieldReporter.observedElements = elements;
}

/** Starts the reports. Called once, inside the desktop host. */
function initDesktopIconShieldReporter(host: Partial<DesktopWindow>): void {
  if (!host.updateDesktopIconShields) return;
  const reporter = desktopIconShieldReporter;
  const report = () => scheduleDesktopIconShieldReport();

  // Must be stored before the next call, which takes it from the reporter.
  reporter.resizeObserver = new ResizeObserver(report);
  refreshDesktopIconShieldResizeTargets();
  reporter.mutationObserver = new MutationObserver(mutations => {
    const relevant = mutations.filter(desktopIconShieldMutationRelevant);
    if (relevant.some(mutation => mutation.type === 'childList')) refreshDesktopIconShieldResizeTargets();
    if (relevant.length) report();
  });
  // The attribute filter turns attribute watching on by itself. Changes of inline style don't come
  // through here.
  reporter.mutationObserver.observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'hidden', 'aria-hidden'],
  });

  window.addEventListener('resize', report, { passive: true });
  // Caught in the capture phase, so a handler further in that stops the event doesn't keep it from
  // here. The two end events let the place be measured where a movement has come to rest.
  for (const type of ['transitionend', 'animationend', 'click', 'contextmenu', 'input', 'change']) {
    document.addEventListener(type, report, true);
  }
  document.addEventListener('visibilitychange', () => scheduleDesktopIconShieldReport(document.hidden));
  // Asking this often is cheap for the host: if the shelf hasn't moved, the payload is the same
  // and isn't sent.
  reporter.shelfTimer = window.setInterval(() => {
    if (desktopIconShieldModeState().active && desktopIconShieldShelfNeedsGeometryTracking()) report();
  }, DESKTOP_ICON_SHIELD_SHELF_MS);
  window.addEventListener(
    'pagehide',
    () => {
      clearInterval(reporter.shelfTimer);
      reporter.shelfTimer = 0;
      // Sent directly, since a page that is going may not live to see the gathering timer run out.
      flushDesktopIconShieldReport(true);
    },
    { once: true },
  );
  report();
}
