// The lyrics window: the desktop-lyrics page in a transparent frame above the player, with the bridge it expects.
import { addOutsideAction, draw, sayOnce, Signal } from './kit';

interface LyricsPayload {
  enabled?: boolean;
  clickThrough?: boolean;
  y?: number;
  beatMapKey?: string;
  beatMap?: unknown;
  customFont?: { id: string; dataUrl?: string } | null;
}

const height = 300;
const lockChanges = new Signal<{ locked: boolean }>();
const enabledChanges = new Signal<{ enabled: boolean }>();
const states = new Signal<LyricsPayload>();
let latest: LyricsPayload = {};
let frame: HTMLIFrameElement | null = null;
let moved = { x: 0, y: 0 };
let hot = { left: 0, top: 0, right: 0, bottom: 0 };
let takesClicks = false;

// Font files and beat maps come only when they change. The last ones are kept for a page that has yet to load: again
// and again, they would have it start its beats anew.
function take(payload: LyricsPayload) {
  const { customFont, beatMap, beatMapKey } = latest;
  latest = { ...payload };
  if (payload.customFont && payload.customFont.id === customFont?.id) {
    latest.customFont = { ...customFont, ...payload.customFont };
  }
  if (!payload.beatMap && payload.beatMapKey === beatMapKey) latest.beatMap = beatMap;
  place();
  states.send(payload);
}

function place() {
  if (!frame) return;
  const width = Math.min(1280, innerWidth);
  frame.style.width = `${width}px`;
  frame.style.left = `${(innerWidth - width) / 2 + moved.x}px`;
  frame.style.top = `${innerHeight * (latest.y ?? 0.8) - height / 2 + moved.y}px`;
}

// While the page takes clicks, it also shows a button above the line.
const isHot = (x: number, y: number) =>
  x >= hot.left && x <= hot.right && y >= hot.top - (takesClicks ? 40 : 0) && y <= hot.bottom;

// Outside the line the frame lets the pointer through, so it is the player that notices the way back in.
addEventListener('pointermove', ({ clientX, clientY }) => {
  if (!frame) return;
  const { left, top } = frame.getBoundingClientRect();
  frame.style.pointerEvents = isHot(clientX - left, clientY - top) ? 'auto' : 'none';
});

function watch(page: Window) {
  page.addEventListener('pointermove', ({ clientX, clientY, buttons }) => {
    if (frame && !buttons && !isHot(clientX, clientY)) frame.style.pointerEvents = 'none';
  });
  page.addEventListener('auxclick', event => {
    if (event.button === 1) toggleLock();
  });
  page.addEventListener('click', ({ clientX, clientY }) => {
    if (takesClicks || !frame) return;
    const { left, top } = frame.getBoundingClientRect();
    frame.style.pointerEvents = 'none';
    const below = document.elementFromPoint(left + clientX, top + clientY);
    if (below instanceof HTMLElement) below.click();
  });
}

const toggleLock = () => lockChanges.send({ locked: latest.clickThrough === false });

const overlay = {
  onLyricsState(listener: (payload: LyricsPayload) => void) {
    listener(latest);
    return states.on(listener);
  },
  setLyricsHotBounds: (bounds: typeof hot) => void (hot = bounds),
  setLyricsPointerCapture: (captured: boolean) => void (takesClicks = captured),
  moveLyricsBy(x: number, y: number) {
    moved = { x: moved.x + x, y: moved.y + y };
    place();
  },
  closeLyrics() {
    closeWindow();
    enabledChanges.send({ enabled: false });
  },
  setLyricsLockState: () => {},
};

export type DesktopOverlay = typeof overlay;

async function openWindow() {
  if (frame) return;
  const opened = (frame = draw('iframe', ''));
  frame.title = '桌面歌词';
  frame.style.height = `${height}px`;
  place();
  const address = new URL('desktop-lyrics/index.html', location.href).href;
  const response = await fetch(address).catch(() => null);
  if (frame !== opened) return;
  if (!response?.ok) return sayOnce('The lyrics page is not there, so the lyrics window stays empty.');
  // The bridge has to exist before the page's own scripts, so the page is written into the frame behind it.
  const page = opened.contentWindow!;
  const html = await response.text();
  if (frame !== opened) return;
  page.document.open();
  Object.assign(page, { desktopOverlay: overlay });
  page.document.write(html.replace(/<head[^>]*>/, head => `${head}<base href="${address}">`));
  page.document.close();
  watch(page);
}

function closeWindow() {
  frame?.remove();
  frame = null;
  takesClicks = false;
  states.clear();
}

addOutsideAction('歌词：锁定 / 解锁', toggleLock);
addOutsideAction('歌词：开 / 关', () => {
  const enabled = !frame;
  if (enabled) void openWindow();
  else closeWindow();
  enabledChanges.send({ enabled });
});

export const lyrics = {
  async setDesktopLyricsEnabled(enabled: boolean, payload: LyricsPayload = {}) {
    if (enabled) void openWindow();
    else closeWindow();
    take(payload);
    return { ok: true, enabled };
  },
  updateDesktopLyrics: async (payload: LyricsPayload) => take(payload),
  onDesktopLyricsLockState: lockChanges.on,
  onDesktopLyricsEnabledState: enabledChanges.on,
};
