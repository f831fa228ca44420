// The mouse on the shelf: clicks bring a card to the middle and open it, the right button pins the side shelf, the wheel
// leafs, and the card under the pointer lifts.

const SHELF_CARD_MARGIN = 72;
// An unpinned shelf that is always there leaves the scene around its cards alone.
const SHELF_PASSIVE_MARGIN = 18;
const SHELF_PREVIEW_MARGIN = 24;
// About a row of an open list on a phone.
const SHELF_DRAG_STEP_PX = 54;

function raycasterFromPointerEvent(e: ShelfPoint): THREE.Raycaster {
  const raycaster = new THREE.Raycaster();
  camera.updateMatrixWorld();
  raycaster.setFromCamera(new THREE.Vector2(pointerNdcX(e.clientX), pointerNdcY(e.clientY)), camera);
  return raycaster;
}

function pointerCardHit(raycaster: THREE.Raycaster, e: ShelfPoint, screenPad?: number): ShelfCardHit | null {
  return shelfManager.raycastCards(raycaster) ?? shelfManager.pickCardAtScreen(e.clientX, e.clientY, screenPad);
}

function shelfCardUnder(e: ShelfPoint, screenPad = shelfCardMargin()): ShelfCardHit | null {
  return pointerCardHit(raycasterFromPointerEvent(e), e, screenPad);
}

function isPassiveSideShelf(): boolean {
  return shelfManager.getMode() === 'side' && !shelfPinnedOpen && shelfAlwaysVisible();
}

function shelfCardMargin(): number {
  return isPassiveSideShelf() ? SHELF_PASSIVE_MARGIN : SHELF_CARD_MARGIN;
}

/** Whether the hit falls on the button that plays a playlist at once. */
function isShelfPlaylistPlayHit(hit?: ShelfCardHit | null): boolean {
  if (hit?.card.item.type !== 'playlist') return false;
  const { x, y } = hit.uv;
  return x >= 0.49 && x <= 0.72 && y >= 0.13 && y <= 0.42;
}

// ---- Moving ----

/** Whether the pointer is on the side shelf, which turns the camera to it. */
function isSideShelfFocusHit(e?: ShelfPoint | null): boolean {
  if (!e || shelfManager?.getMode() !== 'side' || shelfPlaybackSwitchGuardActive()) return false;
  if (shelfPinnedOpen) return true;
  if (shelfAlwaysVisible()) return !!shelfCardUnder(e, SHELF_PASSIVE_MARGIN);
  if (!shelfAutoHiddenInputReady()) return false;
  if (shelfVisibility > 0.34 && (isShelfClickZone(e) || isShelfPreviewUseZone(e))) return true;
  return shelfPreviewIsVisible() && !!shelfCardUnder(e, SHELF_PREVIEW_MARGIN);
}

/** Highlights the card under the pointer; without an event none. */
function updateShelfCardHoverSelection(e?: ShelfPoint | null): void {
  if (!shelfManager?.setSelected || !shelfManager.clearSelected) return;
  const hit = e && takesShelfHover(e) ? shelfCardUnder(e) : null;
  if (hit) shelfManager.setSelected(hit.card.index);
  else shelfManager.clearSelected();
}

function takesShelfHover(e: ShelfPoint): boolean {
  const mode = shelfManager.getMode();
  return (
    mode !== 'off' &&
    !shelfPlaybackSwitchGuardActive() &&
    !shelfManager.hasOpenContent() &&
    shelfManager.canInteract() &&
    (mode !== 'side' || shelfAutoHiddenInputReady()) &&
    !document.body.classList.contains('splash-active') &&
    !isPointerOverUi(e)
  );
}

// ---- Clicking ----

/** What the last click met: a double click whose first has opened or closed a list doesn't mean what is there now. */
var shelfListOpenAtClick = false;

function clickShelf(e: MouseEvent): void {
  if (!shelfManager || shelfManager.getMode() === 'off' || shelfPlaybackSwitchGuardActive()) return;
  if (document.body.classList.contains('splash-active') || isPointerOverUi(e)) return;
  if (mouseDownAt.hadDrag) {
    mouseDownAt.hadDrag = false;
    return;
  }
  const listOpen = shelfManager.hasOpenContent();
  if (e.detail > 1 && listOpen !== shelfListOpenAtClick) return;
  shelfListOpenAtClick = listOpen;
  if (listOpen) {
    clickShelfContent(e);
    return;
  }
  const side = shelfManager.getMode() === 'side';
  if (side && !shelfPinnedOpen && !shelfAlwaysVisible()) {
    tellHowToPinShelf(e);
    return;
  }
  const hit = shelfCardUnder(e);
  if (!hit) {
    if (side && shelfPinnedOpen) setShelfPinnedOpen(false, true);
    return;
  }
  if (side) setShelfPinnedOpen(true, true);
  const { index } = hit.card;
  const steps = index - shelfManager.getCenterIdx();
  if (Math.abs(steps) >= 0.5) shelfManager.scrollBy(steps);
  else if (!isShelfPlaylistPlayHit(hit) || !shelfManager.playPlaylistAt(index)) shelfManager.openContent(index);
}

/** A shelf that only peeks out takes no clicks, though its buttons look as if. */
function tellHowToPinShelf(e: MouseEvent): void {
  if (!shelfPreviewIsVisible() || !shelfCardUnder(e, SHELF_PREVIEW_MARGIN)) return;
  const press = (e as PointerEvent).pointerType === 'touch' ? '长按' : '点右键';
  showToast(`先${press}固定歌单架，再选歌单`);
}

function clickShelfContent(e: MouseEvent): void {
  const list = shelfManager.getContentList()!;
  const raycaster = raycasterFromPointerEvent(e);
  const hit = list.raycastRows(raycaster) ?? list.pickRowAtScreen(e.clientX, e.clientY);
  if (hit) {
    clickContentRow(list, hit);
    return;
  }
  const card = shelfManager.raycastCards(raycaster)?.card;
  safeShelfCloseContent('shelf-card-return');
  if (shelfManager.getMode() === 'side') setShelfPinnedOpen(true, true);
  if (card) shelfManager.scrollBy(card.index - shelfManager.getCenterIdx());
}

function clickContentRow(list: ShelfContentList, { row, uv }: ShelfRowHit): void {
  const { song, index } = row;
  list.pulseRow(row, 0.72);
  const steps = index - list.getCenterIdx();
  const radio = song.type === 'podcast-radio';
  const zone = Math.abs(steps) < 0.5 ? contentRowZone(uv) : '';
  if (zone === 'like' && !radio) toggleLikeDetailSong(song);
  else if (zone === 'collect' && !radio) collectDetailSong(song);
  else if (zone === 'next' && !radio) queueDetailSongNext(song);
  else if (song.id || radio || zone === 'play') list.playRow(row);
  else list.scrollBy(steps);
}

/** The button of the middle row that a place on it falls on. */
function contentRowZone({ x, y }: { x: number; y: number }): '' | 'like' | 'collect' | 'next' | 'play' {
  if (y <= 0.2 || y >= 0.82 || x <= 0.61) return '';
  return x < 0.68 ? 'like' : x < 0.75 ? 'collect' : x < 0.82 ? 'next' : 'play';
}

// ---- The right button ----

function toggleShelfPinFromMenu(e: MouseEvent): void {
  if (document.body.classList.contains('splash-active') || shelfPlaybackSwitchGuardActive() || isPointerOverUi(e))
    return;
  e.preventDefault();
  e.stopPropagation();
  suppressBottomControlsForShelf(980);
  if (!shelfManager) return;
  if (shelfManager.getMode() === 'off') setShelfMode('side');
  if (shelfManager.getMode() === 'stage') return;

  if (shelfManager.hasOpenContent()) {
    const list = shelfManager.getContentList()!;
    const row = list.raycastRows(raycasterFromPointerEvent(e))?.row;
    if (row?.song.id && row.song.type !== 'podcast-radio') {
      list.pulseRow(row, 0.88);
      queueDetailSongNext(row.song);
    } else {
      safeShelfCloseContent('shelf-context-toggle');
      setShelfPinnedOpen(true, true);
    }
    return;
  }
  setShelfPinnedOpen(!shelfPinnedOpen, true);
  if (!shelfPinnedOpen) setFocusZone(null, true);
}

/** A long touch is a finger's right button. Safari doesn't say so, and others may do it later: whoever is first counts. */
function bindLongTouchOnShelf(canvas: HTMLCanvasElement): void {
  let timer = 0;
  let isDone = false;
  let start = { clientX: 0, clientY: 0 };
  const stop = () => clearTimeout(timer);
  const begin = ({ touches }: TouchEvent) => {
    stop();
    if (touches.length > 1) return;
    const { clientX, clientY } = touches[0];
    start = { clientX, clientY };
    timer = window.setTimeout(() => {
      canvas.dispatchEvent(new MouseEvent('contextmenu', { ...start, bubbles: true, cancelable: true }));
      isDone = true;
    }, reorderLongPressMs);
  };
  const follow = ({ touches: [{ clientX, clientY }] }: TouchEvent) => {
    if (Math.hypot(clientX - start.clientX, clientY - start.clientY) > reorderMoveCancelPx) stop();
  };
  const end = (e: TouchEvent) => {
    stop();
    if (isDone && e.cancelable) e.preventDefault(); // else a click follows
    isDone = false;
  };
  canvas.addEventListener('touchstart', begin, { passive: true });
  canvas.addEventListener('touchmove', follow, { passive: true });
  canvas.addEventListener('touchend', end);
  canvas.addEventListener('touchcancel', end);
  canvas.addEventListener('contextmenu', e => {
    stop();
    if (!isDone) return;
    e.preventDefault();
    e.stopImmediatePropagation();
  });
}

// ---- The wheel, and a finger that does the same ----

function leafShelfByWheel(e: WheelEvent): void {
  // With Shift held, browsers turn the wheel sideways.
  if (!leafShelf(e, (e.deltaY || e.deltaX) > 0 ? 1 : -1)) return;
  // The scene would zoom.
  e.preventDefault();
  e.stopImmediatePropagation();
}

/** False when the shelf isn't there, or not under the pointer. */
function leafShelf(e: ShelfPoint & { shiftKey?: boolean }, steps: number): boolean {
  if (!shelfManager || shelfManager.getMode() === 'off' || shelfPlaybackSwitchGuardActive() || isPointerOverUi(e))
    return false;
  markRenderInteraction('shelf-wheel', 900);
  const list = shelfManager.hasOpenContent() ? shelfManager.getContentList() : null;
  const takes = list ? isPointerOverContentList(e) : shelfManager.canInteract() && isPointerInShelfArea(e);
  if (takes) (list ?? shelfManager).scrollBy(steps);
  return takes;
}

function bindFingerOnShelf(canvas: HTMLCanvasElement): void {
  let start: Touch;
  let leafedTo = 0;
  const begin = ({ touches }: TouchEvent) => {
    start = touches[0];
    leafedTo = start.clientY;
  };
  const follow = ({ touches }: TouchEvent) => {
    const steps = Math.trunc((leafedTo - touches[0].clientY) / SHELF_DRAG_STEP_PX);
    if (!steps || touches.length > 1) return;
    leafedTo -= steps * SHELF_DRAG_STEP_PX;
    leafShelf(start, steps);
  };
  canvas.addEventListener('touchstart', begin, { passive: true });
  canvas.addEventListener('touchmove', follow, { passive: true });
}

function isPointerOverContentList(e: ShelfPoint): boolean {
  const list = shelfManager.getContentList()!;
  const raycaster = raycasterFromPointerEvent(e);
  return (
    !!list.raycastRows(raycaster) || !!list.raycastPanel(raycaster) || list.screenContainsPanel(e.clientX, e.clientY)
  );
}

function isPointerInShelfArea(e: ShelfPoint & { shiftKey?: boolean }): boolean {
  const side = shelfManager.getMode() === 'side';
  const ready = !side || shelfPinnedOpen || shelfAlwaysVisible() || shelfAutoHiddenInputReady();
  if (!ready) return false;
  if (e.shiftKey) return true;
  const inStrip = side && !isPassiveSideShelf() && isShelfWheelZone(e);
  return inStrip || !!shelfCardUnder(e);
}

renderer.domElement.addEventListener('click', clickShelf);
bindLongTouchOnShelf(renderer.domElement);
bindFingerOnShelf(renderer.domElement);
renderer.domElement.addEventListener('contextmenu', toggleShelfPinFromMenu);
renderer.domElement.addEventListener('wheel', leafShelfByWheel, { capture: true, passive: false });
