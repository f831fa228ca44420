// The shelf's cue: a warm glow with a few drifting motes at the right edge, where the side shelf stands. The tour raises
// it. It has a canvas and a frame loop of its own, which only looks in now and then while there's nothing to draw.

const SHELF_CUE_POLL_MS = 140;
const SHELF_CUE_MOTES = 10;

var idleGuideCanvas: HTMLCanvasElement | null = null;
var idleGuideCtx: CanvasRenderingContext2D | null = null;
/** The window's size in layout pixels, and the drawing buffer's pixels to each. */
var idleGuideW = 0;
var idleGuideH = 0;
var idleGuideDpr = 1;
var idleGuideStartedAt = 0;
var idleGuideLastFrameAt = 0;
var idleGuideDelayTimer = 0;
var idleGuideVisible = false;

function initIdleGuideCanvas(): void {
  idleGuideCanvas = document.getElementById('idle-guide-canvas') as HTMLCanvasElement | null;
  idleGuideCtx = idleGuideCanvas?.getContext('2d') ?? null;
  if (!idleGuideCtx) return;
  idleGuideStartedAt = performance.now();
  resizeIdleGuideCanvas();
  window.addEventListener('resize', resizeIdleGuideCanvas);
  drawIdleGuideFrame();
}

function resizeIdleGuideCanvas(): void {
  if (!idleGuideCanvas || !idleGuideCtx) return;
  idleGuideDpr = Math.min(devicePixelRatio || 1, 1.6);
  idleGuideW = innerWidth;
  idleGuideH = innerHeight;
  idleGuideCanvas.width = Math.max(1, Math.floor(idleGuideW * idleGuideDpr));
  idleGuideCanvas.height = Math.max(1, Math.floor(idleGuideH * idleGuideDpr));
  idleGuideCanvas.style.width = `${idleGuideW}px`;
  idleGuideCanvas.style.height = `${idleGuideH}px`;
  idleGuideCtx.setTransform(idleGuideDpr, 0, 0, idleGuideDpr, 0, 0);
}

// ---- The frame loop ----

/** Each frame asks for one successor: at once, or after `delay` ms. */
function scheduleIdleGuideFrame(delay = 0): void {
  clearTimeout(idleGuideDelayTimer);
  idleGuideDelayTimer = 0;
  if (delay > 0) idleGuideDelayTimer = window.setTimeout(scheduleIdleGuideFrame, delay);
  else requestAnimationFrame(drawIdleGuideFrame);
}

function drawIdleGuideFrame(): void {
  const ctx = idleGuideCtx;
  if (!idleGuideCanvas || !ctx) return;
  const now = performance.now();
  const dt = clampRange((now - idleGuideLastFrameAt) / 1000 || 1 / 60, 1 / 120, 0.05);
  idleGuideLastFrameAt = now;
  const value = tickShelfHoverCue(dt);
  const show = shouldShowShelfHoverCue(value);
  if (show || idleGuideVisible) ctx.clearRect(0, 0, idleGuideW, idleGuideH);
  setIdleGuideVisible(show);
  if (show) {
    ctx.globalCompositeOperation = 'lighter';
    drawShelfGuideCue(ctx, (now - idleGuideStartedAt) / 1000, value);
    ctx.globalCompositeOperation = 'source-over';
  }
  scheduleIdleGuideFrame(show ? 0 : SHELF_CUE_POLL_MS);
}

function setIdleGuideVisible(show: boolean, interactive = false): void {
  const { classList } = document.body;
  classList.toggle('idle-guide-on', show);
  classList.toggle('idle-guide-interactive', interactive);
  if (!interactive) classList.remove('idle-guide-dragging');
  idleGuideVisible = show;
}

/** The tour shows the cue whatever the shelf does; otherwise a dialog, a pin or an open list comes first. */
function shouldShowShelfHoverCue(value?: number): boolean {
  if (document.body.classList.contains('splash-active')) return false;
  const { guide, target, value: own } = shelfHoverCue;
  if (guide) return true;
  return (target > 0 || (value || own) > 0.015) && mayShelfCueFade();
}

function mayShelfCueFade(): boolean {
  return (
    !shelfPinnedOpen &&
    !!shelfManager?.canInteract?.() &&
    !shelfManager.hasOpenContent() &&
    shelfManager.getMode() === 'side' &&
    !document.querySelector('.modal-mask.show')
  );
}

// ---- The drawing ----

const cueWhite = (alpha: number) => `rgba(255, 255, 255, ${alpha.toFixed(3)})`;
const cueGold = (alpha: number) => `rgba(244, 210, 138, ${alpha.toFixed(3)})`;

/** Draws the cue at `t` seconds with a strength of 0..1, by default the cue's own. */
function drawShelfGuideCue(ctx: CanvasRenderingContext2D, t: number, strength = shelfHoverCue.value): void {
  const s = clampRange(strength, 0, 1);
  if (!(s > 0.01)) return;
  const { left, top, width, height, right } = shelfCueRect();
  const centre = shelfCueCenter();
  const pulse = 0.5 + 0.5 * Math.sin(1.55 * t);
  const float = 8 * s * Math.sin(0.92 * t);
  ctx.save();
  ctx.globalCompositeOperation = 'lighter';

  const edge = ctx.createLinearGradient(left, 0, right, 0);
  edge.addColorStop(0, cueWhite(0));
  edge.addColorStop(0.58, cueWhite(0.01 * s));
  edge.addColorStop(0.82, cueGold((0.024 + 0.012 * pulse) * s));
  edge.addColorStop(1, cueWhite(0.035 * s));
  ctx.fillStyle = edge;
  ctx.fillRect(left, top - 26, width + 18, height + 52);

  const [haloX, haloY] = [centre.x + 0.18 * width, centre.y + float];
  const halo = ctx.createRadialGradient(haloX, haloY, 0, haloX, haloY, 0.62 * width);
  halo.addColorStop(0, cueGold((0.07 + 0.026 * pulse) * s));
  halo.addColorStop(0.45, cueWhite(0.02 * s));
  halo.addColorStop(1, cueWhite(0));
  ctx.fillStyle = halo;
  ctx.fillRect(left, top - 40, width, height + 80);

  for (let i = 0; i < SHELF_CUE_MOTES; i++) {
    const seed = 19.17 * i;
    const phase = (t * (0.1 + 0.014 * (i % 4)) + 0.113 * i) % 1;
    const alpha = (0.035 + 0.05 * Math.sin(Math.PI * phase)) * s;
    const x = left + width * (0.45 + 0.13 * (i % 4)) + 12 * Math.sin(0.44 * t + seed);
    const y = top + height * (0.18 + ((0.137 * i + Math.sin(seed)) % 0.64)) + float * (0.42 + 0.1 * (i % 3));
    ctx.fillStyle = cueGold(alpha);
    ctx.beginPath();
    ctx.arc(x, y, 0.9 + 0.26 * (i % 3) + 0.18 * pulse, 0, 2 * Math.PI);
    ctx.fill();
  }
  ctx.restore();
}

// ---- Pointer input ----

// The scene tells here of each press, move and turn of the wheel. The cue needs none of them: they are for tools, which
// replace these functions to listen.
function idleGuidePointerDown(_e?: MouseEvent): void {}
function idleGuidePointerMove(_e?: MouseEvent): void {}
function idleGuidePointerUp(): void {}
function idleGuidePointerLeave(): void {}
function idleGuideWheel(_e?: WheelEvent): boolean {
  return false;
}
