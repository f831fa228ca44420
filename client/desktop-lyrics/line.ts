// Fits the line into the window: first the font shrinks, then the line is squeezed, and what is still too long scrolls
// while it is sung. And the fill that follows the singing.
import { element, pen, setRootVar, stage, surface } from './look';
import { sendHotBounds } from './pointer';
import { clamp, currentRawProgress, defaultFont, state } from './state';

const viewport = element('lyricViewport');
const line = element('line');

let baseFontSize = 58;
let renderedFontSize = 58;
let fitScaleX = 1;
/** What the last fit was made for. */
let layoutKey = '';
export let displayedProgress = 0;

/** Lengths in px. `offset` runs from 0 to -`limit`; before `holdUntil` (ms) a new line stands still. */
const scrollState = { needed: false, limit: 0, overflow: 0, offset: 0, holdUntil: 0 };

/** Puts another text in place, from the left end, and has it come in. */
export function startLine(text: string) {
  displayedProgress = state.progress;
  restartScroll();
  line.textContent = line.dataset.text = text;
  layoutKey = '';
  line.classList.remove('in');
  void line.offsetWidth; // the animation only starts again for a style that has been without it
  line.classList.add('in');
}

// ---- Fit ----

export function resize() {
  const ratio = clamp(devicePixelRatio, 1, 1.5, 1);
  surface.width = Math.max(1, Math.round(innerWidth * ratio));
  surface.height = Math.max(1, Math.round(innerHeight * ratio));
  pen.scale(ratio, ratio);
  fitLyricText(true);
}

function measureLineWidth(fontSize: number) {
  const text = line.textContent || 'Vorlane';
  pen.font = `${state.fontWeight} ${fontSize}px ${state.fontFamily || defaultFont}`;
  const gaps = Math.max(0, [...text].length - 1);
  return Math.max(1, pen.measureText(text).width + gaps * fontSize * state.letterSpacing);
}

/** Does nothing when nothing has changed that the fit depends on, unless forced. */
export function fitLyricText(force: boolean) {
  const { innerWidth: width, innerHeight: height } = window;
  baseFontSize = Math.round(58 * clamp(state.size, 0.72, 1.55, 1));
  const { fontFamily, fontWeight, letterSpacing, lineHeight } = state;
  const look = [line.textContent, baseFontSize, fontFamily, fontWeight, letterSpacing, lineHeight];
  const key = [...look, width, height].join('|');
  if (!force && key === layoutKey) return;
  layoutKey = key;

  const safeWidth = Math.max(300, width - 8);
  const edge = Math.round(clamp(0.085 * safeWidth, 54, 116));
  const viewportWidth = Math.round(Math.max(280, Math.min(width - clamp(0.13 * width, 88, 240), safeWidth - 12)));
  const clearWidth = Math.max(160, viewportWidth - 2 * edge);
  stage.style.width = stage.style.maxWidth = `${safeWidth}px`;
  viewport.style.width = `${viewportWidth}px`;
  viewport.style.maxWidth = `${Math.max(280, safeWidth - 12)}px`;
  setRootVar('--lyric-edge-width', `${edge}px`);

  const size = fittingFontSize(clearWidth, Math.max(64, height - 188));
  const measured = measureLineWidth(size);
  fitScaleX = measured > 1.82 * clearWidth ? clamp((1.82 * clearWidth) / measured, 0.72, 1) : 1;
  renderedFontSize = Math.round(size);
  fitScroll(measured * fitScaleX, clearWidth, edge, size);

  setRootVar('--lyric-size', `${renderedFontSize}px`);
  setRootVar('--lyric-letter-spacing', `${(renderedFontSize * letterSpacing).toFixed(2)}px`);
  setRootVar('--lyric-fit-x', fitScaleX.toFixed(4));
  sendHotBounds();
}

function fittingFontSize(clearWidth: number, maxHeight: number) {
  const smallest = clamp(0.55 * baseFontSize, 24, 32);
  let size = baseFontSize;
  for (let round = 0; round < 24 && size > smallest; round++) {
    if (size * state.lineHeight <= maxHeight && measureLineWidth(size) <= 1.76 * clearWidth) break;
    size = Math.max(smallest, size - Math.max(1.25, 0.062 * size));
  }
  return size;
}

function fitScroll(lineWidth: number, clearWidth: number, edge: number, size: number) {
  const travel = Math.max(0, lineWidth - clearWidth);
  scrollState.needed = travel > Math.max(16, 0.18 * size);
  const fade = scrollState.needed ? Math.round(clamp(0.44 * edge, 26, 58)) : edge;
  // Beside the clear width there's room that doesn't fade: each end of a long line may stand there.
  const room = edge - fade;
  const tail = Math.max(58, Math.min(1.18 * edge, 1.08 * size));
  const centredTail = lineWidth > 1.28 * clearWidth ? Math.max(0, lineWidth / 2 - 0.18 * clearWidth) : 0;
  const limit = travel ? Math.max(travel / 2 + tail, centredTail) : 0;
  scrollState.limit = limit;
  scrollState.overflow = 2 * limit;
  // The style sheet centres the line, whatever its width.
  const start = scrollState.needed ? travel / 2 - clamp((travel - limit) / 2, 0, room) : 0;
  // On the way to the limit, a very long line moves by more than the offset, so that its last word is seen, too.
  const reach = scrollState.needed ? Math.max(1, (travel - 2 * room) / limit) : 1;

  if (!scrollState.needed) scrollState.offset = scrollState.holdUntil = 0;
  else if (!(Math.abs(scrollState.offset) <= limit + 8)) restartScroll();
  setRootVar('--lyric-mask-edge-width', `${fade}px`);
  setRootVar('--lyric-start-x', `${start.toFixed(2)}px`);
  setRootVar('--lyric-reach', reach.toFixed(4));
  writeScroll();
}

// ---- Scroll ----

function restartScroll() {
  scrollState.offset = 0;
  scrollState.holdUntil = performance.now() + lyricScrollInitialHoldMs();
}

const writeScroll = () => setRootVar('--lyric-scroll-x', `${scrollState.offset.toFixed(2)}px`);

/** How long a new line stands still, in ms. */
const lyricScrollInitialHoldMs = () => Math.round(clamp(130 * state.progressSpan, 140, 520, 320));

function lyricScrollEase(x: number) {
  const t = clamp(x, 0, 1);
  return t ** 3 * (t * (6 * t - 15) + 10);
}

/** Within a line it only goes on, never back. */
export function updateLyricScroll(nowMs: number, progress = state.progress) {
  if (!scrollState.needed) return;
  const { limit, offset, holdUntil } = scrollState;
  // Towards the end the scroll keeps closer to the singing than the fill does.
  const sung = currentRawProgress();
  const p = Math.max(clamp(progress, 0, 1), sung - 0.1 * clamp((sung - 0.88) / 0.12, 0, 1));

  const startGate = clamp(lyricScrollInitialHoldMs() / Math.max(450, 1000 * state.progressSpan), 0.035, 0.18);
  const longBias = clamp(limit / Math.max(260, innerWidth), 0, 0.3);
  const shortBias = clamp((4.8 - state.progressSpan) / 8, 0, 0.16);
  const endGate = Math.max(startGate + 0.12, clamp(0.84 - 0.38 * longBias - 0.5 * shortBias, 0.62, 0.88));

  const holds = nowMs < holdUntil && p < startGate;
  const target = holds ? 0 : -limit * lyricScrollEase((p - startGate) / (endGate - startGate));
  scrollState.offset = clamp(Math.min(offset, target), -limit, 0);
  writeScroll();
}

// ---- Fill ----

/** One frame further: forward it follows soon, but a late correction only makes it creep back. */
export function currentDisplayProgress() {
  const target = currentRawProgress();
  const delta = target - displayedProgress;
  if (delta < -0.018 && target > 0.035 && displayedProgress < 0.985) {
    displayedProgress += Math.max(-0.0028, 0.018 * delta);
    return displayedProgress;
  }
  const pace = delta >= 0 ? Math.min(0.3, 0.074 + 0.5 * delta) : Math.min(0.03, 0.008 - 0.045 * delta);
  displayedProgress = clamp(displayedProgress + delta * pace, 0, 1);
  return displayedProgress;
}
