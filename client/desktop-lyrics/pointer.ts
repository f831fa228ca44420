// Dragging, closing and the hint above the line. The window itself belongs to the desktop host: the page asks it to
// move, and says where and when it wants the pointer. The lock is set outside, so the page only shows it.
import { applyVisibility, element, stage } from './look';
import { clamp, isLocked, state } from './state';

declare global {
  interface Window {
    /** What the desktop host puts into the page; any of it may be missing. */
    desktopOverlay?: Partial<import('../../hosts/desktop/lyrics').DesktopOverlay>;
  }
}

const viewport = element('lyricViewport');
const hint = element('lockHint');
const hintText = element('lockText');
const closeButton = element('closeLyricsBtn');

/** The pointer was last seen over what it can use. */
let hoverInside = false;
let lastPointerEvent: MouseEvent | null = null;
let hintTimer = 0;
let hintVisible = false;
/** What the host was last asked for. */
let hoverCapture = false;
let dragging = false;
let dragPointerId: number | null = null;
/** On the screen, since the page moves with the pointer. */
const dragLast = { x: 0, y: 0 };

/** An answer isn't needed, and a host that can't is none of the page's worries. */
async function tellHost(request: () => unknown) {
  try {
    await request();
  } catch {}
}

export function syncLockClasses() {
  const locked = isLocked();
  document.body.classList.toggle('locked', locked);
  document.body.classList.toggle('unlocked', !locked);
  hintText.textContent = locked ? '中键解锁' : '中键锁定';
}

// ---- Where the pointer is wanted ----

export function sendHotBounds() {
  const { left, top, right, bottom } = viewport.getBoundingClientRect();
  const x = clamp(0.038 * innerWidth, 26, 72);
  const y = clamp(0.052 * innerHeight, 24, 56);
  const bounds = { left: left - x, top: top - y, right: right + x, bottom: bottom + y };
  tellHost(() => window.desktopOverlay?.setLyricsHotBounds?.(bounds));
}

function pointInRect({ clientX, clientY }: MouseEvent, rect: DOMRect, padX = 0, padY = 0) {
  return (
    clientX >= rect.left - padX &&
    clientX <= rect.right + padX &&
    clientY >= rect.top - padY &&
    clientY <= rect.bottom + padY
  );
}

function pointInStage(event?: MouseEvent | null) {
  if (!state.enabled || !event) return false;
  if (dragging) return true;
  if (!isLocked()) return pointInRect(event, stage.getBoundingClientRect());
  const x = clamp(0.034 * innerWidth, 24, 68);
  const y = clamp(0.045 * innerHeight, 22, 46);
  return (
    pointInRect(event, viewport.getBoundingClientRect(), x, y) ||
    pointInRect(event, hint.getBoundingClientRect(), 10, 10)
  );
}

export function setPointerCapture(active: boolean) {
  if (active === hoverCapture) return;
  hoverCapture = active;
  tellHost(() => window.desktopOverlay?.setLyricsPointerCapture?.(active));
}

// ---- Hover and hint ----

function updateHover(event?: MouseEvent) {
  hoverInside = pointInStage(event);
  if (event) lastPointerEvent = event;
  const active = hoverInside || dragging;
  stage.classList.toggle('hover', active);
  if (active) scheduleInteractionHint();
  else hideInteractionHint();
  setPointerCapture(!isLocked() && active);
  return hoverInside;
}

function scheduleInteractionHint() {
  if (hintVisible || hintTimer) return;
  hintTimer = window.setTimeout(() => {
    hintTimer = 0;
    if (hoverInside && pointInStage(lastPointerEvent)) setHintVisible(true);
  }, 1500);
}

function setHintVisible(visible: boolean) {
  hintVisible = visible;
  stage.classList.toggle('hint-visible', visible);
  setPointerCapture(!isLocked() && (visible || dragging) && hoverInside);
}

export function hideInteractionHint() {
  hoverInside = false;
  lastPointerEvent = null;
  clearTimeout(hintTimer);
  hintTimer = 0;
  setHintVisible(false);
  stage.classList.remove('hover');
}

// ---- Press and drag ----

function press(event: PointerEvent) {
  if (!pointInStage(event) || closeButton.contains(event.target as Node)) return;
  if (event.button === 1) {
    event.preventDefault();
    hideInteractionHint();
  } else if (isLocked()) {
    hideInteractionHint();
    setPointerCapture(false);
  } else if (event.button === 0) {
    dragging = true;
    dragPointerId = event.pointerId;
    dragLast.x = event.screenX;
    dragLast.y = event.screenY;
    setPointerCapture(true);
    try {
      stage.setPointerCapture(event.pointerId);
    } catch {} // the pointer may be gone already
    event.preventDefault();
  }
}

function moveDrag({ screenX, screenY }: PointerEvent) {
  if (!dragging || isLocked()) return;
  const dx = screenX - dragLast.x;
  const dy = screenY - dragLast.y;
  dragLast.x = screenX;
  dragLast.y = screenY;
  if (dx || dy) tellHost(() => window.desktopOverlay?.moveLyricsBy?.(dx, dy));
}

/** Of any pointer, or only if it's the event's. */
function endDrag(event?: PointerEvent) {
  if (!dragging || (event && event.pointerId !== dragPointerId)) return;
  const pointer = dragPointerId!;
  dragging = false;
  dragPointerId = null;
  try {
    if (stage.hasPointerCapture(pointer)) stage.releasePointerCapture(pointer);
  } catch {}
  setPointerCapture(false);
}

function close(event: MouseEvent) {
  event.preventDefault();
  event.stopPropagation();
  state.enabled = false;
  applyVisibility();
  hideInteractionHint();
  setPointerCapture(false);
  tellHost(() => window.desktopOverlay?.closeLyrics?.());
}

export function listenToPointer() {
  const page = document.documentElement;
  addEventListener('pointermove', event => {
    if (dragging && !(event.buttons & 1)) endDrag();
    updateHover(event);
    moveDrag(event);
  });
  addEventListener('mousemove', event => {
    if (!dragging) updateHover(event);
  });
  page.addEventListener('pointerleave', () => {
    if (dragging) setPointerCapture(true);
    else hideInteractionHint();
  });
  page.addEventListener('mouseleave', () => {
    if (!dragging) hideInteractionHint();
  });
  addEventListener('pointerdown', press);
  addEventListener('pointerup', endDrag);
  addEventListener('pointercancel', endDrag);
  stage.addEventListener('lostpointercapture', endDrag);
  addEventListener('blur', () => {
    endDrag();
    hideInteractionHint();
  });
  addEventListener('auxclick', event => {
    if (event.button === 1 && pointInStage(event)) event.preventDefault();
  });
  closeButton.addEventListener('click', close);
}
