// The glass of control bar, search and account pills: SVG filters that bend what lies behind through a drawn map, each
// drawn anew only when its surface has changed its size. Where a desktop host draws a wallpaper behind the window, it's
// told where the bar's glass is.

const CONTROL_GLASS_BASE_SHIFT_X = -90;
/**
 * How far red and blue move away from green when the setting is at its maximum.
 */
const CONTROL_GLASS_CHROMA_MAX_SPREAD = 22;
/**
 * Both the upper limit of the setting and the divisor that turns it into a share of the spread.
 */
const CONTROL_GLASS_CHROMA_MAX = 140;
const SEARCH_GLASS_READY_FRAMES = 3;
const GLASS_PICTURE_SHRINK = 4;
const GLASS_SURFACE_INTERVAL_MS = 30;
const GLASS_FOLLOW_MS = 520;

/**
 * The fields of `controlGlassState` that hold a map's size, so that one routine can serve all four
 * surfaces.
 */
type GlassMapKey = 'key' | 'searchBoxKey' | 'searchPillKey' | 'accountPillKey';
type GlassMapGenerator = (width: number, height: number, radius: number) => string;
type GlassBox = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;

/**
 * Empty keys make the first measurable size count as a change. The two tokens only count up: a
 * countdown or a follow loop that finds a newer number than its own stops.
 */
var controlGlassState = {
  // The sizes that the maps were drawn for.
  key: '',
  searchBoxKey: '',
  searchPillKey: '',
  accountPillKey: '',
  searchReadyToken: 0,
  // What the host was told last, and when.
  dwmGeometryKey: '',
  dwmGeometryLastAt: 0,
  dwmGeometryTimer: 0,
  dwmGeometryAnimationToken: 0,
};

function supportsControlGlassSvgFilter(): boolean {
  try {
    const agent = navigator.userAgent;
    // That the value parses doesn't prove that it's painted, so these browsers are told by name.
    // Chrome's agent string contains "Safari" as well, hence the second half of the test.
    if (agent.includes('Firefox') || (agent.includes('Safari') && !agent.includes('Chrome'))) return false;
    const probe = document.createElement('div');
    probe.style.backdropFilter = 'url(#vorlane-control-glass-filter)';
    // A style declaration drops a value that it can't parse, so an empty string means no support.
    return probe.style.backdropFilter !== '';
  } catch {
    return false;
  }
}

// ---- The colour fringe ----

function normalizeControlGlassChromaticOffset(value: unknown): number {
  const offset = Number(value);
  // Text that isn't a number takes the default, while null counts as 0 and ends up at 30. The
  // default passes through the limits as well.
  return clampRange(
    Number.isFinite(offset) ? offset : fxDefaults.controlGlassChromaticOffset,
    30,
    CONTROL_GLASS_CHROMA_MAX,
  );
}

function applyControlGlassChromaticOffset(): void {
  if (!fx) return;
  // Written back to `fx`, because the function that sets the filter reads the setting from there
  // and relies on its being a number within the limits.
  fx.controlGlassChromaticOffset = normalizeControlGlassChromaticOffset(fx.controlGlassChromaticOffset);
  const filter = document.getElementById('vorlane-control-glass-filter');
  applyControlGlassChromaticOffsetToFilter(filter, CONTROL_GLASS_BASE_SHIFT_X, CONTROL_GLASS_CHROMA_MAX_SPREAD, 0.08);
}

function applyControlGlassChromaticOffsetToFilter(
  filter: Element | null,
  baseShiftX: number,
  maxSpread: number,
  verticalFactor = 0.08,
): void {
  // At 140 the spread is the full 22: red gets dx -112 and dy -1.76, green stays at -90 and 0,
  // blue gets -68 and 1.76. At 70 the spread is 11, so red sits at -101 and blue at -79.
  const spread = maxSpread * (fx.controlGlassChromaticOffset / CONTROL_GLASS_CHROMA_MAX);
  const vertical = spread * verticalFactor;
  setControlGlassChannelOffset(filter, 'dispRedShifted', baseShiftX - spread, -vertical);
  setControlGlassChannelOffset(filter, 'dispGreenShifted', baseShiftX, 0);
  setControlGlassChannelOffset(filter, 'dispBlueShifted', baseShiftX + spread, vertical);
}

function setControlGlassChannelOffset(filter: Element | null, result: string, dx: number, dy: number): void {
  // The channels are found by their `result` names, so these must match the filter's markup. A
  // missing filter or step is passed over without an error.
  const shift = filter?.querySelector(`[result="${result}"]`);
  shift?.setAttribute('dx', formatGlassFilterNumber(dx));
  shift?.setAttribute('dy', formatGlassFilterNumber(dy));
}

function formatGlassFilterNumber(value: unknown): string {
  const rounded = Math.round((Number(value) || 0) * 100) / 100;
  return String(rounded || 0); // never "-0"
}

// ---- The maps ----

function glassMapAddress(width: number, height: number, content: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content}</svg>`;
  // Without the encoding, the first "#" of a colour or of `url(#red)` would start the address's
  // fragment and cut the drawing off there.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/** Red bends sideways and blue up and down, both strongest at the rim; the grey middle stays clear. */
function generateControlGlassDisplacementMap(width: number, height: number, radius: number): string {
  // Zero or an unreadable size takes the fallback, and small surfaces are drawn at the minimum of
  // 240 by 48.
  const W = Math.max(240, Math.round(Number(width) || 400));
  const H = Math.max(48, Math.round(Number(height) || 92));
  const R = Math.max(12, Math.round(Number(radius) || 50));
  // The rim is measured from the shorter side. A bar of 400 by 92 gets a rim of 3.22, which leaves
  // a grey field of 393.56 by 85.56.
  const edge = Math.min(W, H) * 0.035;
  const innerWidth = Math.max(1, W - 2 * edge).toFixed(2);
  const innerHeight = Math.max(1, H - 2 * edge).toFixed(2);
  const inset = edge.toFixed(2);
  // The order of the layers matters. Blending by difference lets blue join red without wiping it
  // out, as neither has a share in the other's channel. The grey comes last and is blurred, so the
  // bend fades towards the middle instead of stopping at an edge.
  return glassMapAddress(
    W,
    H,
    `<defs>
<linearGradient id="red" x1="100%" y1="0%" x2="0%" y2="0%"><stop offset="0%" stop-color="#000" stop-opacity="0"/><stop offset="100%" stop-color="#f00"/></linearGradient>
<linearGradient id="blue" x1="0%" y1="0%" x2="0%" y2="100%"><stop offset="0%" stop-color="#000" stop-opacity="0"/><stop offset="100%" stop-color="#00f"/></linearGradient>
</defs>
<rect width="${W}" height="${H}" fill="#000"/>
<rect width="${W}" height="${H}" rx="${R}" fill="url(#red)"/>
<rect width="${W}" height="${H}" rx="${R}" fill="url(#blue)" style="mix-blend-mode:difference"/>
<rect x="${inset}" y="${inset}" width="${innerWidth}" height="${innerHeight}" rx="${R}" fill="hsl(0 0% 50%)" style="filter:blur(11px)"/>`,
  );
}

/** Bends sideways only, a little. */
function generateAccountPillGlassDisplacementMap(
  width: number,
  height: number,
  radius: number,
  minWidth?: number,
  minHeight?: number,
): string {
  // `refreshGlassMap` passes three arguments only, so the minimums are 180 by 44 there.
  const W = Math.max(Math.max(1, Math.round(minWidth || 180)), Math.round(width || 220));
  const H = Math.max(Math.max(1, Math.round(minHeight || 44)), Math.round(height || 44));
  const R = Math.max(20, Math.round(radius || H / 2));
  const edge = Math.min(W, H) * 0.09;
  const innerWidth = Math.max(1, W - 2 * edge).toFixed(2);
  const innerHeight = Math.max(1, H - 2 * edge).toFixed(2);
  const inset = edge.toFixed(2);
  // Only the red value leaves 128, between 112 and 150, while green and blue stay level: that's
  // what limits the bend to one direction. The last rectangle, at 0.36 opacity, weakens the bend
  // inside the rim without removing it.
  return glassMapAddress(
    W,
    H,
    `<defs>
<linearGradient id="bend"><stop offset="0%" stop-color="rgb(112,128,128)"/><stop offset="13%" stop-color="rgb(150,128,128)"/><stop offset="42%" stop-color="rgb(128,128,128)"/><stop offset="72%" stop-color="rgb(120,128,128)"/><stop offset="100%" stop-color="rgb(144,128,128)"/></linearGradient>
<filter id="soft" x="-10%" y="-30%" width="120%" height="160%"><feGaussianBlur stdDeviation="5"/></filter>
</defs>
<rect width="${W}" height="${H}" fill="rgb(128,128,128)"/>
<rect width="${W}" height="${H}" rx="${R}" fill="url(#bend)" filter="url(#soft)" opacity="0.82"/>
<rect x="${inset}" y="${inset}" width="${innerWidth}" height="${innerHeight}" rx="${Math.max(1, R - edge).toFixed(2)}" fill="rgb(128,128,128)" opacity="0.36"/>`,
  );
}

function glassImageHasHref(img: Element | null): boolean {
  // Either form of the attribute counts, since markup may carry the older one.
  return !!(img?.getAttribute('href') || img?.getAttributeNS('http://www.w3.org/1999/xlink', 'href'));
}

function setGlassImageHref(img: Element, address: string): void {
  img.setAttribute('href', address);
  try {
    img.setAttributeNS('http://www.w3.org/1999/xlink', 'href', address);
  } catch {
    // The plain attribute is enough.
  }
}

/**
 * Puts a picture of the map behind it, under the same name in the filter, which then takes the picture: a drawing would be
 * rasterised anew in every frame, once a colour channel. The map is soft enough for a quarter of its size.
 */
async function addGlassMapPicture(img: Element, address: string): Promise<void> {
  const drawing = new Image();
  drawing.src = address;
  try {
    await drawing.decode();
  } catch {
    return; // the drawing itself does it
  }
  // Decoding takes time, and the surface may have changed its size meanwhile. Only the picture of
  // the address that the image still has may go in.
  if (img.getAttribute('href') !== address) return;
  const canvas = document.createElement('canvas');
  // Rounded up, so that even a tiny map keeps a pixel. A map of 400 by 92 becomes a picture of 100
  // by 23.
  canvas.width = Math.ceil(drawing.width / GLASS_PICTURE_SHRINK);
  canvas.height = Math.ceil(drawing.height / GLASS_PICTURE_SHRINK);
  // The canvas is read back right away by `toDataURL`, and the hint asks the browser to keep it
  // where reading is cheap.
  canvas.getContext('2d', { willReadFrequently: true })!.drawImage(drawing, 0, 0, canvas.width, canvas.height);
  // The copy keeps the attributes that place and name the step. It must lose the id, or the
  // document would hold two elements with the one by which the map is looked up.
  const picture = img.cloneNode() as Element;
  picture.removeAttribute('id');
  picture.removeAttributeNS('http://www.w3.org/1999/xlink', 'href');
  picture.setAttribute('href', canvas.toDataURL());
  // An feImage directly after the map is taken for its earlier picture. The filter's markup must
  // therefore not have another one in that place.
  if (img.nextElementSibling?.localName === 'feImage') img.nextElementSibling.remove();
  img.after(picture);
}

// Draws the map for a surface when its size has changed or the image has lost it.
function refreshGlassMap(
  img: Element,
  stateKey: GlassMapKey,
  width: number,
  height: number,
  radius: number,
  generator: GlassMapGenerator = generateControlGlassDisplacementMap,
): void {
  const W = Math.round(width);
  const H = Math.round(height);
  // Rounding keeps fractions of a pixel from causing a new drawing: 812.3 by 91.6 with a radius of
  // 46 gives "812x92:46".
  const key = `${W}x${H}:${Math.round(radius)}`;
  if (controlGlassState[stateKey] === key && glassImageHasHref(img)) return;
  controlGlassState[stateKey] = key;
  // The filter's own small picture gives the map's place and size their meaning.
  const frame = img.closest('svg');
  frame?.setAttribute('width', String(W));
  frame?.setAttribute('height', String(H));
  const address = generator(width, height, radius);
  setGlassImageHref(img, address);
  // Not waited for: the drawing is already in place, and the picture joins it once it has been
  // decoded.
  addGlassMapPicture(img, address);
}

/** True when the image holds a map that fits the element. */
function updateGlassDisplacementMapForElement(
  el: Element | null,
  img: Element | null,
  stateKey: GlassMapKey,
  generator?: GlassMapGenerator,
): boolean {
  if (!el || !img) return false;
  const { width, height } = el.getBoundingClientRect();
  // A hidden element measures zero. Its last map and key stay as they are, so it needs no new
  // drawing if it comes back at the same size.
  if (width < 2 || height < 2) return false;
  const radius = glassCornerRadius(el) || 24;
  refreshGlassMap(img, stateKey, width, height, radius, generator);
  return true;
}

function glassCornerRadius(el: Element): number {
  // Where corners differ, the first number counts. Without a readable one the result is 0, which
  // callers replace with a fallback of their own.
  return parseFloat(getComputedStyle(el).borderRadius) || 0;
}

function updateControlGlassDisplacementMap(): boolean {
  return updateGlassDisplacementMapForElement($bottomBar, document.getElementById('control-glass-map'), 'key');
}

// The largest width, height and radius of surfaces that share one map; none when nothing can be measured.
function largestGlassSurface(
  selector: string,
  minRadius: number,
): { width: number; height: number; radius: number } | null {
  // The radius starts at the minimum and can only grow, whereas width and height start at zero.
  const largest = { width: 0, height: 0, radius: minRadius };
  for (const el of document.querySelectorAll(selector)) {
    const { width, height } = el.getBoundingClientRect();
    if (width < 2 || height < 2) continue;
    // Each measure is compared by itself, so they may come from different elements: 80 by 30 and
    // 120 by 28 give 120 by 30.
    largest.width = Math.max(largest.width, width);
    largest.height = Math.max(largest.height, height);
    largest.radius = Math.max(largest.radius, glassCornerRadius(el) || Math.round(height / 2));
  }
  // Whatever was counted is at least 2 wide, so a width of zero means that nothing was.
  return largest.width ? largest : null;
}

function updateSearchPillGlassDisplacementMap(): boolean {
  const img = document.getElementById('search-pill-glass-map');
  if (!img) return false;
  const pill = largestGlassSurface('#search-mode-tabs button, .search-history-chip', 14);
  // With no pill to measure, a map of 96 by 32 with a radius of 14 is drawn all the same, so one
  // is there before the first pill shows.
  const W = Math.max(96, Math.round(pill?.width ?? 0));
  const H = Math.max(32, Math.round(pill?.height ?? 0));
  // The radius may exceed half the height by 10 at most: 26 for a height of 32.
  const R = Math.max(12, Math.min(Math.round(pill?.radius ?? 14), Math.round(H / 2) + 10));
  refreshGlassMap(img, 'searchPillKey', W, H, R);
  return true;
}

function updateAccountPillGlassDisplacementMap(): void {
  const img = document.getElementById('account-pill-glass-map');
  const pill = img && largestGlassSurface('.top-account-pill', 24);
  // Unlike the search pills, these get no map until one of them can be measured.
  if (!pill) return;
  const W = Math.max(180, Math.round(pill.width));
  const H = Math.max(44, Math.round(pill.height));
  // A single pill of 160 by 40 with a radius of 20 is drawn as 180 by 44. Its radius is raised to
  // 24 by the minimum above and stays below the cap of 30.
  const R = Math.max(20, Math.min(Math.round(pill.radius), Math.round(H / 2) + 8));
  refreshGlassMap(img, 'accountPillKey', W, H, R, generateAccountPillGlassDisplacementMap);
}

// ---- Whether the search box may show: its glass needs a few frames with a new map ----

function setSearchGlassClass(name: string, on: boolean): void {
  // The class goes on the root and on the search area. `hasSearchGlassClass` reads the root's
  // copy, so the two must be changed together.
  document.documentElement.classList.toggle(name, on);
  document.getElementById('search-area')?.classList.toggle(name, on);
}

function setSearchGlassReady(ready: boolean): void {
  setSearchGlassClass('search-glass-ready', ready);
  // Being ready ends the other two states. Taking readiness away leaves them alone, so callers
  // clear or set them as needed.
  if (!ready) return;
  setSearchGlassPriming(false);
  setSearchGlassFallback(false);
}

function setSearchGlassPriming(priming: boolean): void {
  setSearchGlassClass('search-glass-priming', priming);
}

function setSearchGlassFallback(fallback: boolean): void {
  setSearchGlassClass('search-glass-fallback', fallback);
}

function hasSearchGlassClass(name: string): boolean {
  return document.documentElement.classList.contains(name);
}

function hasSearchBoxGlassMap(): boolean {
  return glassImageHasHref(document.getElementById('search-box-glass-map'));
}

/** False while the frames pass; `force` starts over even when ready. */
function queueSearchGlassReadyAfterPaint(force?: boolean): boolean {
  if (!hasSearchBoxGlassMap()) {
    // A higher number stops a countdown that is still running, which would otherwise go on for a
    // map that is gone.
    controlGlassState.searchReadyToken++;
    setSearchGlassReady(false);
    setSearchGlassPriming(false);
    return false;
  }
  if (!force && hasSearchGlassClass('search-glass-ready')) return true;
  // A countdown under way is left to finish, even with `force`. Restarting it at every call could
  // put readiness off again and again.
  if (hasSearchGlassClass('search-glass-priming')) return false;
  const token = ++controlGlassState.searchReadyToken;
  setSearchGlassFallback(false);
  setSearchGlassReady(false);
  setSearchGlassPriming(true);
  // With 3 to begin with, the first two frames only count down and the third one sets the class.
  let framesLeft = SEARCH_GLASS_READY_FRAMES;
  const countDown = () => {
    if (token !== controlGlassState.searchReadyToken) return;
    // The map can disappear between two frames, and then the box must not be called ready.
    if (!hasSearchBoxGlassMap()) {
      setSearchGlassReady(false);
      setSearchGlassPriming(false);
    } else if (--framesLeft > 0) requestAnimationFrame(countDown);
    else setSearchGlassReady(true);
  };
  requestAnimationFrame(countDown);
  return false;
}

function syncSearchGlassReadyState(waitForPaint?: boolean, forcePaint?: boolean): boolean {
  const ready = hasSearchBoxGlassMap();
  // Waiting makes sense only with a map. Without one, the lines below clear both states whatever
  // was asked.
  if (ready && waitForPaint) return queueSearchGlassReadyAfterPaint(forcePaint);
  if (!ready) setSearchGlassPriming(false);
  setSearchGlassReady(ready);
  return ready;
}

function updateSearchBoxGlassDisplacementMap(): boolean {
  // Both have to be read before the update, which overwrites the key and may give the image its
  // first map.
  const keyBefore = controlGlassState.searchBoxKey;
  const hadMap = hasSearchBoxGlassMap();
  const updated = updateGlassDisplacementMapForElement(
    document.getElementById('search-box'),
    document.getElementById('search-box-glass-map'),
    'searchBoxKey',
  );
  // Going on with an unchanged map would set the ready class at once and cut the running countdown
  // short.
  if (updated && hasSearchGlassClass('search-glass-priming')) return true;
  // A first map or another size needs the countdown again, even if the box was ready with the old
  // one.
  const changed = updated && (!hadMap || controlGlassState.searchBoxKey !== keyBefore);
  syncSearchGlassReadyState(changed, changed);
  return updated;
}

/** True when the search may open at once; otherwise its glass is getting ready. */
function prepareSearchGlassBeforePeek(): boolean {
  // Without the SVG glass there is nothing to wait for. `initControlGlassSurface` sets this class,
  // so it has to do that before it calls here.
  if (!hasSearchGlassClass('control-glass-svg-ok')) return true;
  setSearchGlassFallback(false);
  const updated = updateSearchBoxGlassDisplacementMap();
  updateSearchPillGlassDisplacementMap();
  // A box that can't be measured, or an image without a map, doesn't hold the search back: it
  // opens with the fallback look.
  if (!updated || !hasSearchBoxGlassMap()) {
    setSearchGlassPriming(false);
    setSearchGlassFallback(true);
    return true;
  }
  // If the update has just begun a countdown, this gives false and leaves it running.
  return hasSearchGlassClass('search-glass-ready') || syncSearchGlassReadyState(true, false);
}

// ---- The bar's glass over a wallpaper that the desktop host draws ----

function syncWallpaperEngineControlGlassSurface(force?: boolean | number): boolean {
  const host = window.desktopWindow;
  const sessionId = wallpaperEngineNativeSessionId;
  if (!$bottomBar || typeof host?.updateWallpaperEngineGlassSurface !== 'function') return false;
  if (!isWallpaperEngineId(sessionId)) return false;
  const state = controlGlassState;
  const now = performance.now();
  // Calls that come too soon share one timer, so the last position of a burst still gets through.
  // If the host was told at 1000 ms, a call at 1010 sets the timer and the forced one follows at
  // about 1042.
  if (!force && now - state.dwmGeometryLastAt < GLASS_SURFACE_INTERVAL_MS) {
    state.dwmGeometryTimer ||= window.setTimeout(() => {
      state.dwmGeometryTimer = 0;
      syncWallpaperEngineControlGlassSurface(true);
    }, GLASS_SURFACE_INTERVAL_MS + 2);
    return false;
  }

  const box = $bottomBar.getBoundingClientRect();
  const { left, top, width, height } = box;
  const style = getComputedStyle($bottomBar);
  const onScreen = box.right > 0 && box.bottom > 0 && left < innerWidth && top < innerHeight;
  // Two questions are kept apart. This one asks whether the bar has a place on the screen and
  // decides what the host is told. `visible` also asks whether it can be seen, and only switches a
  // class on the sampler.
  const displayed =
    document.body.classList.contains('wallpaper-engine-dwm-active') && style.display !== 'none' && onScreen;
  const visible =
    displayed &&
    isBottomBarShown() &&
    !document.body.classList.contains('home-controls-locked') &&
    style.visibility !== 'hidden' &&
    Number(style.opacity) > 0.01;
  const radius = glassCornerRadius($bottomBar) || Math.min(height / 2, 50);
  const active = displayed && width >= 2 && height >= 2;
  // Done before the comparison below, so the sampler is brought up to date even when the host has
  // nothing new to hear.
  syncWallpaperEngineGlassSamplerGeometry(box, radius, visible, active);

  const measures = [left, top, width, height, radius, innerWidth, innerHeight];
  // Compared in tenths of a pixel, so smaller movements don't reach the host. The session is part
  // of the key because a new one hasn't been told anything, and the window's size because it can
  // change while the bar stays put.
  const key = [sessionId, active ? 1 : 0, ...measures.map(value => Math.round(value * 10))].join(':');
  // Also true when nothing is sent: the host has these values already.
  if (!force && key === state.dwmGeometryKey) return true;
  state.dwmGeometryKey = key;
  state.dwmGeometryLastAt = now;
  const viewport = { viewportWidth: innerWidth, viewportHeight: innerHeight };
  const surface = { sessionId, active, left, top, width, height, radius, ...viewport };
  tellDesktopHost(() => host.updateWallpaperEngineGlassSurface!(surface));
  return true;
}

/** Lays the piece of live wallpaper exactly under the bar. */
function syncWallpaperEngineGlassSamplerGeometry(
  rect: GlassBox | null | undefined,
  radius: number,
  visible: boolean,
  active: boolean,
): boolean {
  const sampler = document.getElementById('wallpaper-engine-glass-sampler');
  if (!sampler || !rect) return false;
  const valid = active === true && rect.width >= 2 && rect.height >= 2;
  // Has to come before the early return, so that the class is also taken off when the surface is
  // no longer valid.
  sampler.classList.toggle('bar-visible', valid && visible === true);
  if (!valid) return false;
  placeGlassLayer(sampler, rect.left, rect.top, rect.width, rect.height);
  sampler.style.setProperty('--wallpaper-engine-glass-radius', `${Math.max(0, radius).toFixed(3)}px`);
  const video = document.getElementById('wallpaper-engine-glass-sampler-video');
  // The video is as large as the window and moved back by the sampler's own offset. With the
  // sampler at 300 and 800 it sits at -300 and -800, so the sampler's corner shows just what
  // belongs at that point of the window.
  if (video) placeGlassLayer(video, -rect.left, -rect.top, Math.max(2, innerWidth), Math.max(2, innerHeight));
  return true;
}

function placeGlassLayer(el: HTMLElement, left: number, top: number, width: number, height: number): void {
  el.style.left = `${left.toFixed(3)}px`;
  el.style.top = `${top.toFixed(3)}px`;
  el.style.width = `${width.toFixed(3)}px`;
  el.style.height = `${height.toFixed(3)}px`;
}

/** Keeps the host in step while the bar moves. A newer call replaces an older one. */
function animateWallpaperEngineControlGlassSurface(duration: number): void {
  const token = ++controlGlassState.dwmGeometryAnimationToken;
  // A missing or unreadable duration counts as 0, which leaves a single forced report in the next
  // frame.
  const deadline = performance.now() + Math.max(0, Number(duration) || 0);
  const follow = () => {
    if (token !== controlGlassState.dwmGeometryAnimationToken) return;
    const over = performance.now() >= deadline;
    // The frames before the deadline are subject to the interval. The last one is forced, so the
    // host ends up with the position where the bar came to rest.
    syncWallpaperEngineControlGlassSurface(over);
    if (!over) requestAnimationFrame(follow);
  };
  requestAnimationFrame(follow);
}

// ---- Set-up ----

function initControlGlassSurface(): void {
  if (supportsControlGlassSvgFilter()) document.documentElement.classList.add('control-glass-svg-ok');
  applyControlGlassChromaticOffset();
  updateControlGlassDisplacementMap();
  prepareSearchGlassBeforePeek();
  // The box may not have its size yet during set-up. Each later try clears the fallback first and
  // measures again, so a failed one isn't final.
  requestAnimationFrame(() => prepareSearchGlassBeforePeek());
  setTimeout(prepareSearchGlassBeforePeek, 140);
  updateAccountPillGlassDisplacementMap();
  watchGlassSurfaces();
}

function watchGlassSurfaces(): void {
  const followBar = () => animateWallpaperEngineControlGlassSurface(GLASS_FOLLOW_MS);
  const updatePills = onNextFrame(() => {
    updateSearchPillGlassDisplacementMap();
    updateAccountPillGlassDisplacementMap();
  });
  // Reading sizes is gathered into one pass a frame, however many observers and events ask for it.
  // The bar's report is forced, as a resize must not wait for the interval.
  const updateAll = onNextFrame(() => {
    updateControlGlassDisplacementMap();
    syncWallpaperEngineControlGlassSurface(true);
    updateSearchBoxGlassDisplacementMap();
    updateSearchPillGlassDisplacementMap();
    updateAccountPillGlassDisplacementMap();
  });

  // An observer also reports once when it starts to watch an element, so a first full pass follows
  // set-up without a call of its own.
  const sizes = new ResizeObserver(updateAll);
  for (const id of ['bottom-bar', 'search-box', 'search-mode-tabs', 'search-results', 'user-btn']) {
    const el = document.getElementById(id);
    if (el) sizes.observe(el);
  }
  const pills = new MutationObserver(updatePills);
  for (const id of ['search-mode-tabs', 'user-btn', 'search-results']) {
    const el = document.getElementById(id);
    // In the results only added and removed elements matter. In the other two a changed class
    // counts as well, since it can change a pill's size.
    const classes = id === 'search-results' ? {} : { attributes: true, attributeFilter: ['class'] };
    if (el) pills.observe(el, { childList: true, subtree: true, ...classes });
  }
  window.addEventListener('resize', () => {
    // The update measures once, in the next frame. The bar may go on moving after that, so it's
    // followed for a while, too.
    updateAll();
    followBar();
  });
  if (!$bottomBar) return;
  // Following writes styles to the sampler and its video, not to the bar itself, so it doesn't set
  // off this observer again.
  new MutationObserver(followBar).observe($bottomBar, { attributes: true, attributeFilter: ['class', 'style'] });
  // This event comes before a transition's delay, so following is under way when the bar starts to
  // move. The end of the transition forces a report of the final place.
  $bottomBar.addEventListener('transitionrun', followBar);
  $bottomBar.addEventListener('transitionend', () => syncWallpaperEngineControlGlassSurface(true));
}

// However often it's asked for before the next frame, it runs once.
function onNextFrame(run: () => void): () => void {
  let frame = 0;
  return () => {
    // Frame numbers are never zero, so zero can stand for no frame being asked for.
    frame ||= requestAnimationFrame(() => {
      // Cleared before the work is done: a request made during `run` gets a frame of its own, and
      // an error in it doesn't block later ones.
      frame = 0;
      run();
    });
  };
}
