// What the player's lists share: markup that is replaced row by row, rows that come in one after another, and scrolling
// that eases towards its target.

// The rows around a list's target are drawn before it scrolls there, this far in either direction.
const SCROLL_APPROACH_PX = 480;

interface EasedScroller extends HTMLElement {
  __smoothWheelBound?: boolean;
  // Tells the wheel's easing where a programmatic scroll is going.
  __syncSmoothWheelTarget?(top: number): void;
  __lastCurrentScrollAt?: number;
}

interface ListAnimationOptions {
  limit?: number;
  x?: number;
  y?: number;
  duration?: number;
  stagger?: number;
  ease?: string;
}

// The markup that each row was made of, before animations and failed covers left their marks on it.
const listRowMarkup = new WeakMap<Node, string>();

// ---- Content ----

/**
 * Sets a list's content, one element's markup a row. Rows that stay as they are keep their element, and with it the
 * loaded cover and the focus: a step of scrolling makes only the rows that come into view.
 */
function setListRows(list: Element, rows: string[]): void {
  const focused = keyboardFocusIn(list);
  const wanted = new Set(rows);
  const kept = new Map<string, Node>();
  for (const node of [...list.childNodes]) {
    const markup = listRowMarkup.get(node);
    if (markup && wanted.has(markup) && !kept.has(markup)) kept.set(markup, node);
    else node.remove();
  }
  let at = list.firstChild;
  for (const markup of rows.filter(Boolean)) {
    const row = kept.get(markup) ?? listRowElement(markup);
    kept.delete(markup);
    if (row === at) at = at.nextSibling;
    else list.insertBefore(row, at);
  }
  returnListFocus(list, focused);
}

/**
 * What the keyboard has focused in a list, for `returnListFocus` once the list has changed. The browser would also name
 * what the mouse has pressed, as soon as any key has followed.
 */
function keyboardFocusIn(list: Element): HTMLElement | null {
  return focusFromKeyboard ? list.querySelector(':focus') : null;
}

/** A focus that went with its row comes to the same place of the row that says the same in its data attributes. */
function returnListFocus(list: Element, focused: HTMLElement | null): void {
  if (!focused || focused === document.activeElement) return;
  if (focused.isConnected) {
    focused.focus({ preventScroll: true });
    return;
  }
  let old = focused;
  while (old.parentElement) old = old.parentElement;
  const data = JSON.stringify(old.dataset);
  const row = ([...list.children] as HTMLElement[]).find(({ dataset }) => JSON.stringify(dataset) === data);
  const place = [...old.querySelectorAll<HTMLElement>('button')].indexOf(focused);
  // A row shows its buttons only while it has the focus.
  row?.focus({ preventScroll: true });
  row?.querySelectorAll('button')[place]?.focus({ preventScroll: true });
}

function listRowElement(markup: string): Element {
  const template = document.createElement('template');
  template.innerHTML = markup;
  const row = template.content.firstElementChild!;
  listRowMarkup.set(row, markup);
  return row;
}

/** Writes a text only where it differs, so that nothing is read out twice. */
function setText(element: Element | null | undefined, text: string): void {
  if (element && element.textContent !== text) element.textContent = text;
}

/** The small cover of a list's row; without an address, an empty square. */
function rowCoverHtml(src: string, blankClass = 'row-cover'): string {
  const attributes = 'loading="lazy" decoding="async" draggable="false" onerror="this.style.opacity = 0.2"';
  return pictureHtml(src, attributes, `<i class="${blankClass}" aria-hidden="true"></i>`);
}

/** Whose it is, behind a row's count; without an owner the dot isn't to be seen either. */
function rowOwnerHtml(owner?: string): string {
  return `<span${owner ? '' : ' hidden'}> · ${escHtml(owner)}</span>`;
}

/** A button in a row: its action is a call by name, its tooltip also its accessible name. */
function rowButtonHtml(title: string, content: string, action: string, className = ''): string {
  const classes = className && ` class="${className}"`;
  return `<button type="button"${classes} title="${title}" aria-label="${title}" onclick="${action}">${content}</button>`;
}

/** Grey rows for any list that is still loading. */
function miniQueueSkeleton(): string {
  return '<div class="mini-queue-skeleton" aria-hidden="true"></div>'.repeat(3);
}

// Rows hold buttons, so they can't be buttons themselves.
function pressFocusedRow(event: KeyboardEvent): void {
  const row = event.target as HTMLElement;
  if (event.key === 'Enter' && row.matches('.queue-item, .mini-queue-item, .pl-detail-row')) row.click();
}

// ---- Entrance ----

function listsMayMove(): boolean {
  return typeof gsap !== 'undefined' && !matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** Lets the first rows come in one after another; those beyond the limit are there at once. */
function animateListItems(container: Element | null, selector: string, opts: ListAnimationOptions = {}): void {
  if (!container || !listsMayMove()) return;
  const { limit = 18, x = -6, y = 8, duration = 0.22, stagger = 0.012, ease = 'power2.out' } = opts;
  const items = [...container.querySelectorAll(selector)].slice(0, limit);
  if (!items.length) return;
  gsap.killTweensOf(items);
  gsap.fromTo(
    items,
    { opacity: 0.1, x, y }, // a hidden row would lose the focus, and the arrow keys pass over what can't be seen
    { opacity: 1, x: 0, y: 0, duration, stagger, ease, overwrite: true, clearProps: 'opacity,transform' },
  );
}

/** In the next frame: the rows come in, and the scroller goes to the active one. Until then others may have drawn only
    the rows on view: `draw` brings the active one back. */
function animateVisiblePanelList(
  listEl: Element | null,
  selector: string,
  scroller?: HTMLElement | null,
  activeSelector = '',
  opts: { scrollActive?: boolean; draw?: () => void } = {},
): void {
  requestAnimationFrame(() => {
    opts.draw?.();
    const active = activeSelector && opts.scrollActive !== false ? listEl?.querySelector(activeSelector) : null;
    smoothScrollToItem(scroller, active, { duration: 0.32 });
    animateListItems(listEl, selector, { x: -8, y: 6, stagger: 0.01, duration: 0.2, limit: 16 });
  });
}

// ---- Scrolling ----

function offsetInScroller(scroller: HTMLElement, item: Element): number {
  return item.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;
}

/** `align` is the item's place in the room that it leaves free: 0 for the top, 1 for the bottom. What stays at the
    scroller's top (its scroll padding) never covers it. */
function smoothScrollToItem(
  scroller?: HTMLElement | null,
  item?: Element | null,
  { align = 0.42, duration = 0.3 } = {},
): void {
  if (!scroller || !item) return;
  const room = Math.max(0, scroller.clientHeight - item.getBoundingClientRect().height);
  const covered = parseFloat(getComputedStyle(scroller).scrollPaddingTop) || 0;
  smoothScrollTo(scroller, offsetInScroller(scroller, item) - Math.max(align * room, covered), duration);
}

/** From far away only the last stretch is seen moving: the rows before it aren't drawn. */
function smoothScrollTo(scroller: EasedScroller, to: number, duration: number): void {
  const target = clampRange(to, 0, Math.max(0, scroller.scrollHeight - scroller.clientHeight));
  if (!listsMayMove()) {
    scroller.scrollTo({ top: target, behavior: typeof gsap === 'undefined' ? 'smooth' : 'auto' });
    return;
  }
  scroller.__syncSmoothWheelTarget?.(target);
  stopValueTween(scroller, 'scrollTop');
  scroller.scrollTop = clampRange(scroller.scrollTop, target - SCROLL_APPROACH_PX, target + SCROLL_APPROACH_PX);
  gsap.to(scroller, { scrollTop: target, duration, ease: 'power2.out' });
}

/** Eases the wheel. At either end it's left to the browser, so that an outer area can scroll. */
function bindSmoothWheelScroll(scroller?: EasedScroller | null): void {
  if (!scroller || scroller.__smoothWheelBound) return;
  scroller.__smoothWheelBound = true;
  let target = 0;
  let tween: ReturnType<typeof gsap.to> | null = null;

  scroller.__syncSmoothWheelTarget = top => {
    tween?.kill();
    tween = null;
    target = Number.isFinite(top) ? top : scroller.scrollTop;
  };

  const onWheel = (event: WheelEvent) => {
    const end = scroller.scrollHeight - scroller.clientHeight;
    const { deltaX, deltaY, deltaMode } = event;
    if (event.defaultPrevented || event.ctrlKey || end <= 0 || Math.abs(deltaX) >= Math.abs(deltaY)) return;
    if (!listsMayMove()) return;

    const unit = [1, 18, scroller.clientHeight][deltaMode];
    const from = tween ? target : scroller.scrollTop;
    const to = clampRange(from + deltaY * unit, 0, end);
    const atEnd = deltaY < 0 ? scroller.scrollTop <= 0 : scroller.scrollTop >= end - 1;
    if (to === from && atEnd) {
      target = scroller.scrollTop;
      return;
    }
    event.preventDefault();
    target = to;
    stopValueTween(scroller, 'scrollTop');
    tween = gsap.to(scroller, {
      scrollTop: to,
      duration: 0.24,
      ease: 'power2.out',
      onComplete() {
        tween = null;
        target = scroller.scrollTop;
      },
    });
  };
  scroller.addEventListener('wheel', onWheel, { passive: false });
  // A finger on the list, or the pointer on its scrollbar, takes over.
  const stopScroll = () => {
    if (typeof gsap !== 'undefined') stopValueTween(scroller, 'scrollTop');
    scroller.__syncSmoothWheelTarget!(NaN);
  };
  scroller.addEventListener('pointerdown', stopScroll, { passive: true });
  const followScroll = () => {
    if (!tween) target = scroller.scrollTop;
  };
  scroller.addEventListener('scroll', followScroll, { passive: true });
}

function bindSmoothQueueScrolling(): void {
  if (smoothWheelScrollBound) return;
  smoothWheelScrollBound = true;
  for (const id of ['mini-queue-list', 'search-results', 'fx-panel', 'playlist-panel', 'track-detail-body']) {
    bindSmoothWheelScroll(document.getElementById(id));
  }
}

bindSmoothQueueScrolling();
for (const id of ['playlist-panel', 'mini-queue-list']) {
  document.getElementById(id)?.addEventListener('keydown', pressFocusedRow);
}
