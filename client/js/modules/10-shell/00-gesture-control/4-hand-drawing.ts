// What the user sees of the hand control: a sketch of light over the scene, drawn once for each picture of the camera,
// and the panel that names the gesture.

interface HandPoint {
  /**
   * Coordinates are viewport pixels once `onScreen` has scaled a landmark; before that they are
   * shares of the picture.
   */
  x: number;
  y: number;
}
/** A colour and its alpha. */
type HandLight = [color: { r: number; g: number; b: number }, alpha: number];

const HAND_WHITE = { r: 255, g: 255, b: 255 };
const HAND_GOLD = { r: 244, g: 210, b: 138 };
const HAND_MINT = { r: 156, g: 255, b: 223 };
const HAND_ICE = { r: 226, g: 247, b: 255 };
const HAND_BLUE = { r: 143, g: 233, b: 255 };
/**
 * `primary` colours the rings, the outer ends of the beams and the fingertips, while `core` and
 * `soft` fill the glow around the palm from the middle outwards.
 */
const HAND_LIGHTS: Record<'fist' | 'pinch' | 'open', { primary: HandLight; soft: HandLight; core: HandLight }> = {
  fist: { primary: [HAND_GOLD, 0.92], soft: [HAND_GOLD, 0.18], core: [HAND_GOLD, 0.26] },
  pinch: { primary: [HAND_MINT, 0.95], soft: [HAND_MINT, 0.2], core: [HAND_WHITE, 0.22] },
  open: { primary: [HAND_ICE, 0.92], soft: [HAND_BLUE, 0.18], core: [HAND_WHITE, 0.22] },
};

// There from the first successful start on.
var handCanvas: HTMLCanvasElement | null = null;
/**
 * Stays null when the element or its 2D context can't be had; resizing, clearing and drawing then
 * do nothing.
 */
var handCtx: CanvasRenderingContext2D | null = null;

function showHandCanvas() {
  handCanvas = document.getElementById('hand-canvas') as HTMLCanvasElement | null;
  handCtx = handCanvas?.getContext('2d') ?? null;
  resizeHandCanvas();
  handCanvas?.classList.add('show');
}

/** Everything is drawn in the viewport's pixels. */
function resizeHandCanvas() {
  if (!handCanvas || !handCtx) return;
  // Sharpness stops at two buffer pixels per viewport pixel: at a ratio of 3, a window 1280 wide
  // still gets a buffer of 2560.
  const ratio = Math.min(2, devicePixelRatio || 1);
  // Setting the size wipes the canvas and resets its context, so the transform has to be set after
  // both assignments.
  handCanvas.width = innerWidth * ratio;
  handCanvas.height = innerHeight * ratio;
  handCanvas.style.width = `${innerWidth}px`;
  handCanvas.style.height = `${innerHeight}px`;
  handCtx.setTransform(ratio, 0, 0, ratio, 0, 0);
}

function clearHandCanvas() {
  handCtx?.clearRect(0, 0, innerWidth, innerHeight);
}

/**
 * Three decimals keep the CSS short: an alpha of 0.0378 becomes 0.038.
 */
function handLightCss([color, alpha]: HandLight) {
  return rgbCss(color, Number(alpha.toFixed(3)));
}

/** `stops` are the lights from the middle to the rim, each with its place. */
function fillHandGlow(ctx: CanvasRenderingContext2D, at: HandPoint, radius: number, stops: [number, HandLight][]) {
  const glow = ctx.createRadialGradient(at.x, at.y, 0, at.x, at.y, radius);
  for (const [place, light] of stops) glow.addColorStop(place, handLightCss(light));
  fillHandDisc(ctx, at, radius, glow);
}

function fillHandDisc(ctx: CanvasRenderingContext2D, at: HandPoint, radius: number, fill: string | CanvasGradient) {
  ctx.beginPath();
  ctx.arc(at.x, at.y, radius, 0, 2 * Math.PI);
  ctx.fillStyle = fill;
  ctx.fill();
}

/**
 * Expects landmarks already mirrored and smoothed, as `processHandFrame` passes them. Each call
 * clears the canvas and draws the whole sketch anew.
 */
function drawHandSkeleton(lm: HandLandmark[], isPinch: boolean, openness = 1, isFist = false) {
  const ctx = handCtx;
  if (!ctx) return;
  const open = clamp01(openness);
  const lights = HAND_LIGHTS[isFist ? 'fist' : isPinch ? 'pinch' : 'open'];
  const onScreen = ({ x, y }: HandPoint) => ({ x: x * innerWidth, y: y * innerHeight });
  const palm = onScreen(palmCenter(lm));
  clearHandCanvas();
  ctx.save();
  // Overlapping lights add up and grow brighter. The surrounding `save` and `restore` keep this
  // mode, and the pinch line's shadow, out of the next picture.
  ctx.globalCompositeOperation = 'lighter';
  ctx.lineCap = ctx.lineJoin = 'round';

  fillHandGlow(ctx, palm, 2.15 * (26 + 34 * open), [
    [0, lights.core],
    [0.28, lights.soft],
    [1, [HAND_WHITE, 0]],
  ]);
  // Each ring breathes by 2 pixels, one radian apart from its neighbour. At an openness of 0.5 the
  // radii swing around 58, 71 and 84, and the alphas fall from 0.18 to 0.135 and 0.09.
  for (let ring = 0; ring < 3; ring++) {
    const radius = 34 + 48 * open + 13 * ring + 2 * Math.sin(1.5 * uniforms.uTime.value + ring);
    ctx.beginPath();
    ctx.arc(palm.x, palm.y, radius, 0, 2 * Math.PI);
    ctx.lineWidth = 1.2 + 0.55 * ring;
    ctx.strokeStyle = handLightCss([lights.primary[0], 0.18 - 0.045 * ring + (isFist ? 0.08 : 0)]);
    ctx.stroke();
  }
  for (const tip of [4, 8, 12, 16, 20]) {
    drawHandBeam(ctx, palm, onScreen(lm[tip]), lights.primary, open, tip <= 8, isFist);
  }
  fillHandDisc(ctx, palm, isFist ? 7.2 : 5.4, handLightCss([HAND_WHITE, isFist ? 0.82 : 0.62]));
  // Comes last because it sets a shadow, which would blur whatever was drawn after it.
  if (isPinch) drawPinchLine(ctx, onScreen(lm[4]), onScreen(lm[8]));
  ctx.restore();
}

// From the palm to a finger's tip, a little bent. Thumb and index finger are the stronger ones.
function drawHandBeam(
  ctx: CanvasRenderingContext2D,
  palm: HandPoint,
  tip: HandPoint,
  primary: HandLight,
  open: number,
  isStrong: boolean,
  isFist: boolean,
) {
  const dx = tip.x - palm.x;
  const dy = tip.y - palm.y;
  // Longer beams are fainter: at 72 pixels 0.26 - 0.1 gives 0.16, which a closed hand lowers to
  // 0.088. Beyond about 155 pixels the first factor stays at 0.045.
  const alpha = clampRange(0.26 - Math.hypot(dx, dy) / 720, 0.045, 0.18) * (0.55 + 0.45 * open);
  const beam = ctx.createLinearGradient(palm.x, palm.y, tip.x, tip.y);
  beam.addColorStop(0, handLightCss([HAND_WHITE, 0.2 * alpha]));
  beam.addColorStop(0.65, handLightCss([HAND_WHITE, 0.42 * alpha]));
  beam.addColorStop(1, handLightCss([primary[0], Math.min(0.72, alpha + 0.14)]));
  ctx.beginPath();
  ctx.moveTo(palm.x, palm.y);
  // The control point lies 42% along the beam and 5% of its length to the side. For a tip 100
  // pixels to the right, that is 42 across and 5 down from the palm.
  ctx.quadraticCurveTo(palm.x + 0.42 * dx - 0.05 * dy, palm.y + 0.42 * dy + 0.05 * dx, tip.x, tip.y);
  ctx.lineWidth = isStrong ? 1.7 : 1.05;
  ctx.strokeStyle = beam;
  ctx.stroke();
  fillHandGlow(ctx, tip, 4.2 * ((isStrong ? 4.2 : 3) + (isFist ? 0.8 : 0)), [
    [0, [HAND_WHITE, 0.92]],
    [0.32, primary],
    [1, [HAND_WHITE, 0]],
  ]);
}

function drawPinchLine(ctx: CanvasRenderingContext2D, thumb: HandPoint, index: HandPoint) {
  ctx.beginPath();
  ctx.moveTo(thumb.x, thumb.y);
  ctx.lineTo(index.x, index.y);
  ctx.lineWidth = 2;
  ctx.strokeStyle = 'rgba(220, 255, 241, 0.88)';
  ctx.shadowColor = 'rgba(126, 226, 168, 0.82)';
  ctx.shadowBlur = 20;
  ctx.stroke();
}

/** `progress` is 0..1. */
function showGestureHUD(label?: string, progress?: number, detail?: string) {
  // Looked up on each call, so a page without the panel or one of its parts is tolerated. Empty
  // texts fall back to the idle ones.
  const panel = document.getElementById('gesture-hud');
  if (!panel) return;
  setText(document.getElementById('gesture-label'), label || '待命');
  setText(document.getElementById('gesture-confirm'), detail || '将手放进摄像头视野');
  const fill = document.getElementById('gesture-fill');
  // A missing progress empties the bar; 0.4 fills 40% of it.
  if (fill) fill.style.width = `${clamp01(progress || 0) * 100}%`;
  panel.classList.add('show');
}

// A resize also erases the sketch, which returns with the next picture that has a hand.
window.addEventListener('resize', resizeHandCanvas);
