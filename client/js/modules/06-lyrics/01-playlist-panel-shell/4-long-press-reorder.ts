// A long press picks up a row of either queue, or a playlist card; it then moves wherever the pointer goes in its list.

const reorderLongPressMs = 520;
/**
 * Movement in pixels that still counts as holding still before the drag starts. A shift of 6 by 6
 * is about 8.5 and keeps the press, while 6 by 7 is about 9.2 and ends it.
 */
const reorderMoveCancelPx = 9;
const REORDER_BLOCKERS =
  'button, a, input, textarea, select, .pl-inline-detail, [data-pl-load-more], [data-pl-detail-load-more], ' +
  '[data-pl-detail-top], [data-pl-detail-play], [data-pl-detail-artist], [data-pl-detail-row]';
const REORDER_LISTS = '#queue-list, #mini-queue-list, #pl-list';

/**
 * `index` is a place in `playQueue` or in `userPlaylists`, depending on `kind`. Queue hits carry
 * an empty `provider`, so the provider comparison in `panelReorderHitAtPoint` holds for them.
 */
interface PanelReorderHit {
  kind: 'queue' | 'playlist';
  element: HTMLElement;
  rootId: string;
  index: number;
  provider: string;
}

interface PanelReorderState {
  timer: number;
  /** The press has lasted long enough: the item is being dragged. */
  active: boolean;
  /**
   * Null means that no press is under way. Every handler compares against it, so clearing it is
   * what ends a press.
   */
  pointerId: number | null;
  kind: PanelReorderHit['kind'];
  rootId: string;
  provider: string;
  startX: number;
  startY: number;
  /**
   * Follows the item through each move, so it is the item's present index and not the one where
   * the press began.
   */
  currentIndex: number;
  /**
   * A `performance.now()` time, handed on from one press to the next.
   */
  suppressClickUntil: number;
}

var panelReorderState: PanelReorderState = {
  timer: 0,
  active: false,
  pointerId: null,
  kind: 'queue',
  rootId: '',
  provider: '',
  startX: 0,
  startY: 0,
  currentIndex: -1,
  suppressClickUntil: 0,
};
/** Read by the rows' markup: the click that ends a drag plays nothing. */
var __vorlaneSuppressReorderClick = false;

// ---- What lies under the pointer ----

function panelReorderBlockedTarget(target: Element): boolean {
  return !!target.closest(REORDER_BLOCKERS);
}

function panelReorderHitFromTarget(target: EventTarget | null): PanelReorderHit | null {
  if (!(target instanceof Element) || panelReorderBlockedTarget(target)) return null;
  const row = target.closest<HTMLElement>(':is(.queue-item, .mini-queue-item)[data-queue-index]');
  const queue = row?.closest('#queue-list, #mini-queue-list');
  if (row && queue) {
    const index = Number(row.dataset.queueIndex);
    return Number.isFinite(index) ? { kind: 'queue', element: row, rootId: queue.id, index, provider: '' } : null;
  }
  const card = target.closest<HTMLElement>('#pl-list .pl-card[data-playlist-index]');
  if (!card) return null;
  const { playlistIndex, playlistProvider = '' } = card.dataset;
  const index = Number(playlistIndex);
  // A card without an index gives NaN, which fails this comparison just as a negative number does.
  return index >= 0 ? { kind: 'playlist', element: card, rootId: 'pl-list', index, provider: playlistProvider } : null;
}

/** Only what the dragged item may change places with. Special playlists always stand before the others. */
function panelReorderHitAtPoint(x: number, y: number, state: PanelReorderState): PanelReorderHit | null {
  // A dragging finger's events keep the element it first touched as their target, so the row now
  // below it has to be looked up by position.
  const hit = panelReorderHitFromTarget(document.elementFromPoint(x, y));
  if (!hit || hit.kind !== state.kind || hit.rootId !== state.rootId || hit.provider !== state.provider) return null;
  // Indices refer to `userPlaylists`, but the cards are drawn grouped by service and priority. A
  // card with priority 0 therefore can't change places with one of priority 1, even within the
  // same service.
  const priority = (index: number) => playlistCardPriority(userPlaylists[index]);
  return hit.kind === 'playlist' && priority(hit.index) !== priority(state.currentIndex) ? null : hit;
}

// ---- Marks ----

function markPanelReorderItem(state: PanelReorderState): void {
  // Runs a frame after it was asked for. If the drag has ended by then, marking would leave
  // classes that nothing clears until the next press.
  if (!state.active) return;
  const root = document.getElementById(state.rootId);
  root?.classList.add('is-reordering-list');
  root
    ?.querySelector(`[data-${state.kind === 'queue' ? 'queue' : 'playlist'}-index="${state.currentIndex}"]`)
    ?.classList.add('is-reordering');
}

function clearPanelReorderClasses(): void {
  const marks = ['panel-reordering', 'reorder-pressing', 'is-reordering', 'is-reordering-list'];
  for (const element of document.querySelectorAll(marks.map(mark => `.${mark}`).join())) {
    element.classList.remove(...marks);
  }
}

function showPanelReorderDrag(state: PanelReorderState): void {
  clearPanelReorderClasses();
  document.body.classList.add('panel-reordering');
  requestAnimationFrame(() => markPanelReorderItem(state));
}

// ---- Press, drag, release ----

function startPanelReorderPress(event: PointerEvent): void {
  // Only the main button, a touch or a pen contact may start a press; other mouse buttons have a
  // higher number.
  const hit = event.button > 0 ? null : panelReorderHitFromTarget(event.target);
  if (!hit) return;
  // Stops the timer of an earlier press, such as another finger's, before its state is replaced.
  // From here on only the new pointer counts.
  cancelPanelReorder(false);
  const state: PanelReorderState = {
    timer: window.setTimeout(() => startPanelReorderDrag(state), reorderLongPressMs),
    active: false,
    pointerId: event.pointerId,
    kind: hit.kind,
    rootId: hit.rootId,
    provider: hit.provider,
    startX: event.clientX,
    startY: event.clientY,
    currentIndex: hit.index,
    suppressClickUntil: panelReorderState.suppressClickUntil,
  };
  panelReorderState = state;
  hit.element.classList.add('reorder-pressing');
}

function startPanelReorderDrag(state: PanelReorderState): void {
  // A timer belongs to the press that created it, so it does nothing once that press has ended or
  // another has taken its place.
  if (state !== panelReorderState || state.pointerId === null) return;
  state.timer = 0;
  state.active = true;
  showPanelReorderDrag(state);
  markRenderInteraction('panel-reorder', 900);
}

function movePanelReorder(event: PointerEvent): void {
  const state = panelReorderState;
  if (event.pointerId !== state.pointerId) return;
  const { clientX: x, clientY: y } = event;
  if (!state.active) {
    // Moving early means a scroll or a swipe, so the press is given up and the browser handles the
    // gesture as usual.
    if (Math.hypot(x - state.startX, y - state.startY) > reorderMoveCancelPx) cancelPanelReorder(false);
    return;
  }
  event.preventDefault();
  event.stopPropagation();
  markRenderInteraction('panel-reorder', 900);
  // Over a gap, another list or an item that can't be swapped, the item stays where it is.
  const target = panelReorderHitAtPoint(x, y, state)?.index ?? state.currentIndex;
  if (target === state.currentIndex) return;
  // The queue moves at every row crossed, so the snapshot is not saved here but once, at release,
  // by `cancelPanelReorder`.
  const moved =
    state.kind === 'queue'
      ? moveQueueIndex(state.currentIndex, target, { persistSnapshot: false })
      : moveUserPlaylistIndex(state.currentIndex, target);
  if (!moved) return;
  state.currentIndex = target;
  showPanelReorderDrag(state);
}

/** Ends a press or a drag. After a finished drag (`markSuppress`) the queue is saved and the click that follows ignored. */
function cancelPanelReorder(markSuppress?: boolean): void {
  const state = panelReorderState;
  clearTimeout(state.timer);
  // Has to come before the reset below, which clears `active` and with it the sign that this was a
  // drag and not a short press.
  if (markSuppress && state.active) {
    if (state.kind === 'queue') saveLastPlaybackSnapshot(true, 'queue-reorder-final');
    markPanelReorderSuppressed(520);
  }
  clearPanelReorderClasses();
  state.timer = 0;
  state.active = false;
  state.pointerId = null;
}

function markPanelReorderSuppressed(ms = 420): void {
  panelReorderState.suppressClickUntil = performance.now() + ms;
  __vorlaneSuppressReorderClick = true;
  // A little later, since timers may come a moment early.
  setTimeout(() => {
    // Asks the deadline again instead of just clearing the flag. If one drag ends at 0 ms and
    // another at 400 ms, the first timer fires at 530 ms, finds the deadline at 920 ms and leaves
    // the flag set; the second clears it at 930 ms.
    __vorlaneSuppressReorderClick = panelReorderClickSuppressed();
  }, ms + 10);
}

function panelReorderClickSuppressed(): boolean {
  return performance.now() < panelReorderState.suppressClickUntil;
}

function bindLongPressPanelReorder(): void {
  const page: Document & { __vorlanePanelReorderBound?: boolean } = document;
  if (page.__vorlanePanelReorderBound) return;
  page.__vorlanePanelReorderBound = true;

  const endPress = (event: PointerEvent) => {
    // Only a release counts as a finished drag. When the browser cancels the pointer, no click
    // needs to be ignored.
    if (event.pointerId === panelReorderState.pointerId) cancelPanelReorder(event.type === 'pointerup');
  };
  page.addEventListener('pointerdown', startPanelReorderPress, true);
  // Must not be passive, or `preventDefault` in `movePanelReorder` would have no effect.
  page.addEventListener('pointermove', movePanelReorder, { capture: true, passive: false });
  page.addEventListener('pointerup', endPress, true);
  page.addEventListener('pointercancel', endPress, true);
  // Playlist cards are opened by a listener on their list that doesn't read the flag, so the click
  // is stopped here, in the capture phase, before it gets there. Clicks outside the lists pass
  // through.
  const swallowClick = (event: MouseEvent) => {
    if (!panelReorderClickSuppressed() || !(event.target as Element).closest(REORDER_LISTS)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  page.addEventListener('click', swallowClick, true);

  // A finger that drags must neither scroll the list nor open the browser's menu. Its moves go to the element that it
  // first touched, even when a new order has replaced that row.
  const holdStill = (event: Event) => {
    if (panelReorderState.active) event.preventDefault();
  };
  // Adding the same function to the same element again has no effect, so repeated touches of a row
  // don't pile up listeners.
  const watchFinger = (event: Event) => event.target!.addEventListener('touchmove', holdStill, { passive: false });
  for (const list of page.querySelectorAll(REORDER_LISTS)) {
    list.addEventListener('touchstart', watchFinger, { passive: false });
    list.addEventListener('contextmenu', event => {
      // Tests the press and not `active`, because a touch menu may appear before the drag begins.
      // A right click starts no press, so its menu still opens.
      if (panelReorderState.pointerId !== null) event.preventDefault();
    });
  }
}

bindLongPressPanelReorder();
