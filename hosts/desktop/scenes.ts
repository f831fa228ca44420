// Live wallpapers: scenes drawn on a canvas. The page captures it in place of a window, or, for a composited scene, lies
// over it. Before the window changes, the page is told; the scene then ends and the page asks for a new one.
import { addOutsideAction, sayOnce, Signal } from './kit';
import { windowControl, windowIsAway } from './window';

interface SceneRequest {
  id: string;
  width: number;
  height: number;
  fps: number;
}
interface Session {
  sessionId: string;
}

// What the page offers its host, under these names.
interface Page {
  __vorlanePrepareWallpaperEngineCapture?: PrepareCapture;
  __vorlanePrepareWallpaperEngineGlassCapture?: PrepareCapture;
  __vorlanePrepareWallpaperEngineHostBoundsChange?: (sessionId: string, reason: string) => { frozen: boolean };
  __vorlanePrepareWallpaperEngineDesktopPreview?: (sessionId: string, reason: string) => Promise<object>;
}
type PrepareCapture = (sessionId: string, fps: number, sourceId: string) => Promise<{ ok: boolean; error?: string }>;
/**
 * The same window under another type. The handlers are looked up at the moment of each call, so
 * the page may set them after this module has loaded.
 */
const page = window as unknown as Page;

// ---- The picture ----

// Where the pointer is, from -1 to 1: near things follow it further than far ones.
const pointer = { x: 0, y: 0 };
/**
 * Trails the pointer: paint() closes 12% of the gap per frame, so a jump from 0 to 1 gives 0.12,
 * then about 0.23. It outlives a scene, and the next one goes on from the same place.
 */
const eased = { x: 0, y: 0 };

/**
 * Positions are fractions of the canvas, computed from the index alone, so the sky is the same in
 * each scene. The irrational steps spread the stars without visible rows, and the exponent crowds
 * them towards the top.
 */
const stars = Array.from({ length: 170 }, (_, index) => ({
  x: (index * 0.618034) % 1,
  y: ((index * 0.754878) % 1) ** 1.4 * 0.74,
  size: 0.5 + (index % 5) * 0.28,
  pace: 0.4 + (index % 7) * 0.13,
}));
/**
 * Listed from back to front, as each ridge is painted over those before it. The larger the depth,
 * the further a ridge moves with the pointer.
 */
const ridges = [
  { colour: '#1d3354', top: 0.66, height: 0.09, depth: 0.012 },
  { colour: '#13243f', top: 0.74, height: 0.08, depth: 0.022 },
  { colour: '#0a1528', top: 0.84, height: 0.06, depth: 0.04 },
];

// Drawn in the page's own memory, a captured picture needn't wait for a graphics card that's busy or missing.
const capturedContext = (canvas: HTMLCanvasElement) => canvas.getContext('2d', { willReadFrequently: true })!;

function paint(canvas: HTMLCanvasElement, seconds: number) {
  const context = capturedContext(canvas);
  const { width, height } = canvas;
  eased.x += (pointer.x - eased.x) * 0.12;
  eased.y += (pointer.y - eased.y) * 0.12;

  const sky = context.createLinearGradient(0, 0, 0, height);
  for (const [at, colour] of [
    [0, '#070d1f'],
    [0.45, '#1a2b55'],
    [0.68, '#56598f'],
    [0.8, '#d08f86'],
  ] as const) {
    sky.addColorStop(at, colour);
  }
  context.fillStyle = sky;
  context.fillRect(0, 0, width, height);

  context.fillStyle = '#fff';
  for (const { x, y, size, pace } of stars) {
    // The sine swings the brightness between 0 and 0.7, with x shifting the phase so that stars
    // don't twinkle together. The last factor dims them towards the horizon: at y = 0.5 at most
    // 0.35 is left.
    context.globalAlpha = (0.35 + 0.35 * Math.sin(seconds * pace + x * 40)) * (1 - y);
    // The remainder brings a star that drifts out on the right back in on the left: 1.05 becomes
    // 0.05.
    const left = ((x + seconds * 0.002 * pace - eased.x * 0.006 * size) % 1) * width;
    context.fillRect(left, (y - eased.y * 0.006 * size) * height, (size * height) / 500, (size * height) / 500);
  }
  // Without this the moon and the ridges would be painted with the last star's transparency.
  context.globalAlpha = 1;

  const moon = { x: width * (0.74 - eased.x * 0.008), y: height * (0.27 - eased.y * 0.008), r: height * 0.055 };
  const glow = context.createRadialGradient(moon.x, moon.y, moon.r * 0.9, moon.x, moon.y, moon.r * 5);
  glow.addColorStop(0, '#ffe9c866');
  glow.addColorStop(1, '#ffe9c800');
  context.fillStyle = glow;
  context.fillRect(moon.x - moon.r * 5, moon.y - moon.r * 5, moon.r * 10, moon.r * 10);
  context.fillStyle = '#ffeed4';
  context.beginPath();
  // An angle of 7 is a little more than a full turn, so the circle closes.
  context.arc(moon.x, moon.y, moon.r, 0, 7);
  context.fill();

  for (const { colour, top, height: rise, depth } of ridges) {
    context.fillStyle = colour;
    context.beginPath();
    context.moveTo(0, height);
    // Adding 0.02 again and again can end slightly above 1. The margin keeps that last point,
    // without which the ridge would fall short of the right edge.
    for (let x = 0; x <= 1.001; x += 0.02) {
      // The depth also shifts the phase, by 2.4, 4.4 and 8, so the three ridges don't repeat one
      // outline.
      const at = x * 7 + depth * 200 + eased.x * depth * 7;
      const wave = Math.sin(at) * 0.5 + Math.sin(at * 2.3) * 0.3 + Math.sin(at * 5.1) * 0.1;
      context.lineTo(x * width, (top - wave * rise - eased.y * depth * 0.5) * height);
    }
    context.lineTo(width, height);
    context.fill();
  }
}

/**
 * Paints the first frame before it returns, so the canvas is never handed out blank, but painted()
 * is also called once before the caller has the result. The timer then runs until end() is called;
 * removing the canvas doesn't stop it.
 */
export function runScene(width: number, height: number, painted = () => {}) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const step = () => {
    paint(canvas, performance.now() / 1000);
    painted();
  };
  step();
  const timer = setInterval(step, 1000 / 30);
  return { canvas, end: () => clearInterval(timer) };
}

// ---- One scene at a time ----

const newSessionId = () =>
  [...crypto.getRandomValues(new Uint8Array(12))].map(byte => byte.toString(16).padStart(2, '0')).join('');

/**
 * At most one scene runs. Its session id ties the page's later calls to it: an id from a scene
 * that has ended no longer matches.
 */
let scene: (ReturnType<typeof runScene> & Session) | null = null;
const isRunning = ({ sessionId }: Session) => scene?.sessionId === sessionId;

/**
 * Also fine to call when nothing runs. Clearing glass.live makes the glass of the next scene wait
 * for its own activation.
 */
function endScene() {
  scene?.end();
  scene?.canvas.remove();
  scene = null;
  glass.live = false;
}

// The scene once more, for the glass of a page that only lies over it: blank until the page has it activated.
const glass = { canvas: Object.assign(document.createElement('canvas'), { width: 640, height: 360 }), live: false };
/**
 * Runs after each frame of a composited scene. The first time, runScene() hasn't returned and
 * scene is still null, so the glass starts out blank.
 */
function paintGlass() {
  const context = capturedContext(glass.canvas);
  const { width, height } = glass.canvas;
  if (glass.live && scene) context.drawImage(scene.canvas, 0, 0, width, height);
  else context.fillRect(0, 0, width, height);
}

// What the page's capture request gets, and nobody is asked.
let captured: HTMLCanvasElement | null = null;
if (navigator.mediaDevices) {
  // Taken before the replacement below and bound, since the browser's method fails when called
  // without its own object.
  const askForScreen = navigator.mediaDevices.getDisplayMedia?.bind(navigator.mediaDevices);
  navigator.mediaDevices.getDisplayMedia = async options => captured?.captureStream(30) ?? askForScreen(options);
}

async function prepareCapture(
  prepare: PrepareCapture | undefined,
  canvas: HTMLCanvasElement,
  session: Session,
  fps = 0,
) {
  // Set just for the time the page's handler runs: a getDisplayMedia() call made meanwhile gets a
  // stream of this canvas, while one made at another time goes to the browser.
  captured = canvas;
  const answer = await prepare?.(session.sessionId, fps, '');
  captured = null;
  return answer ?? { ok: false, error: 'WALLPAPER_CAPTURE_PREPARE_HANDLER_MISSING' };
}

// A composited scene has the corners that the page gives its window.
function roundCorners() {
  if (scene) scene.canvas.style.clipPath = getComputedStyle(document.body).clipPath;
}

/**
 * Ends the running scene before it starts another. A composited scene is put behind the page and
 * reported at once; any other stays out of the document and is offered to the page for capture. If
 * the page can't capture it, the scene runs on and the answer is still ok, with captureError
 * added.
 */
export async function startScene({ width, height, fps }: SceneRequest, composited: boolean) {
  sayOnce('Live scenes are drawn on a canvas: there is no wallpaper program to run them.');
  endScene();
  const session = { sessionId: newSessionId() };
  scene = { ...runScene(width, height, composited ? paintGlass : undefined), ...session };
  const { canvas } = scene;
  if (composited) {
    canvas.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;z-index:-1';
    document.documentElement.append(canvas);
    roundCorners();
    return { ok: true, ...session, width, height, captureMode: 'dwm-thumbnail' };
  }
  const { ok, error } = await prepareCapture(page.__vorlanePrepareWallpaperEngineCapture, canvas, session, fps);
  return { ok: true, ...session, width, height, captureMode: 'main-prepared', ...(!ok && { captureError: error }) };
}

// ---- Changes of the window ----

const boundsChanges = new Signal<{ phase: 'prepare' | 'restart'; reason: string }>();
const restart = (reason: string) => boundsChanges.send({ phase: 'restart', reason });

/**
 * The pending timer, or 0. It lets further resize events postpone the restart even after the first
 * of them has ended the scene.
 */
let settled = 0;
function resizeScene() {
  if (windowIsAway() || (!scene && !settled)) return;
  clearTimeout(settled);
  const prepare = page.__vorlanePrepareWallpaperEngineHostBoundsChange;
  // The page freezes its last picture and says so, or answers that it can't yet. Only a frozen
  // page can lose the scene without showing a gap.
  const isFrozen = prepare?.(scene?.sessionId ?? '', 'resize').frozen;
  if (isFrozen) endScene();
  if (scene?.canvas.isConnected) return; // composited: it's stretched
  settled = window.setTimeout(() => {
    // Reset first, so that a retry goes on only if there's still a scene. It then asks the page
    // again every 350 ms until it freezes.
    settled = 0;
    if (isFrozen) restart('resize');
    else resizeScene(); // it was still starting
  }, 350);
}
addEventListener('resize', resizeScene);
addOutsideAction('窗口：改变大小', resizeScene);

let wasAway = false;
windowControl.onStateChange(({ isMinimized, isDesktopEmbedded }) => {
  setTimeout(roundCorners); // the page hears of it now
  // State is sent whole after any change, focus included, so only a switch between away and back
  // counts here.
  if (isDesktopEmbedded || wasAway === windowIsAway()) return;
  wasAway = windowIsAway();
  const reason = isMinimized ? 'minimize' : 'hidden';
  if (!wasAway) return void setTimeout(restart, 0, 'show');
  // The page is told while the scene still runs, so it can prepare before the picture stops.
  boundsChanges.send({ phase: 'prepare', reason });
  endScene();
});

// While the player is the desktop, a still picture takes the scene's place.
export async function leaveScenesToDesktop() {
  // Awaited, so the scene keeps running until the page has its still picture.
  await page.__vorlanePrepareWallpaperEngineDesktopPreview?.(scene?.sessionId ?? '', 'full-desktop-passive');
  endScene();
}
export const takeScenesBack = () => restart('full-desktop-exit');

export const scenes = {
  async stopWallpaperEngineScene({ sessionId, all }: Session & { all?: boolean }) {
    // A late request that names an earlier session leaves the present scene alone, unless it asks
    // for all.
    if (all || isRunning({ sessionId })) endScene();
    return { ok: true };
  },
  async reportWallpaperEngineCaptureResult({ sessionId, ok }: Session & { ok: boolean }) {
    const accepted = isRunning({ sessionId });
    return { ok: true, accepted, captureReady: accepted && ok };
  },
  async prepareWallpaperEngineGlassCapture({ sessionId, fps }: Session & { fps: number }) {
    if (!isRunning({ sessionId })) return { ok: false, error: 'WALLPAPER_ENGINE_SESSION_MISMATCH' };
    const prepare = page.__vorlanePrepareWallpaperEngineGlassCapture;
    const { ok, error } = await prepareCapture(prepare, glass.canvas, { sessionId }, fps);
    return { ok, capturePrepared: ok, error };
  },
  async activateWallpaperEngineDwmSurface(session: Session) {
    // An outdated session also turns the glass blank again.
    glass.live = isRunning(session);
    return { ok: glass.live, active: glass.live };
  },
  updateWallpaperEngineGlassSurface: async (_surface: unknown) => {},
  async reportWallpaperEnginePointerActivity({ xUnit, yUnit }: Session & { xUnit: number; yUnit: number }) {
    // Maps 0 to -1 and 65535 to 1, with the middle of the screen at 0.
    pointer.x = (xUnit / 65535) * 2 - 1;
    pointer.y = (yUnit / 65535) * 2 - 1;
  },
  onWallpaperEngineHostBoundsChanged: boundsChanges.on,
};
