// The splash: an intro picture and sound over the starting player, until the user enters or it enters by itself.
// When it has gone it shows the home screen and tells autoplay, tour and login guide that they may begin.

const SPLASH_READY_MS = 800;
/**
 * Counted from startSplash, like SPLASH_READY_MS, so the splash stays ready for 1400 ms before it
 * enters by itself.
 */
const SPLASH_AUTO_ENTER_MS = 2200;
const SPLASH_EXIT_MS = 620; // as long as the style sheet's exit
/**
 * Has to outlast the master gain, which reaches its last level at 5.28 s plus the 0.02 s lead; an
 * earlier close would cut the tail. Dismissing the splash closes the sound sooner.
 */
const SPLASH_SOUND_MS = 5400;

/**
 * Position and radius are in layout pixels. The velocities are pixels per drawn frame, not per
 * second.
 */
interface SplashDust {
  x: number;
  y: number;
  vx: number;
  vy: number;
  radius: number;
  alpha: number;
  phase: number;
}
/**
 * `speed` is multiplied by 240 and by the seconds elapsed. `angle` is in radians, and `color` is a
 * bare "r, g, b" list that the drawing code wraps in rgba().
 */
interface SplashStreak {
  x: number;
  y: number;
  length: number;
  width: number;
  speed: number;
  angle: number;
  phase: number;
  color: string;
  delay: number;
  alpha: number;
}
/**
 * `ox` and `oy` are offsets from the middle of the picture, scaled while the shards spread. `skew`
 * shifts the lower edge in pixels and also tilts the shard a little.
 */
interface SplashShard {
  ox: number;
  oy: number;
  w: number;
  h: number;
  skew: number;
  phase: number;
  color: string;
  alpha: number;
}
/**
 * The locations belong to the one linked program. A uniform the linker has dropped gives null, and
 * WebGL ignores writes to a null location.
 */
interface SplashUniforms {
  aPosition: number;
  uResolution: WebGLUniformLocation | null;
  uTime: WebGLUniformLocation | null;
}

/**
 * Read once while the script runs, so the answer holds even if the class is taken away later.
 */
var splashDisabledForAndroid = document.documentElement.classList.contains('vorlane-android-preload');
var reduceSplashMotion = splashDisabledForAndroid;
/**
 * The frame loop and the resize handler both stop at this flag. Once false it stays false, so the
 * picture can't be restarted.
 */
var splashAnimating = true;
/**
 * Time zero of the picture is when this script runs, not DOMContentLoaded. The sound keeps its own
 * clock.
 */
var splashStartedAt = performance.now();

var splashCanvas: HTMLCanvasElement | null = null;
/**
 * At most one of splashCtx and splashGl is set, and drawVorlaneSplash picks the renderer by it.
 */
var splashCtx: CanvasRenderingContext2D | null = null;
var splashGl: WebGLRenderingContext | null = null;
var splashGlProgram: WebGLProgram | null = null;
var splashGlBuffer: WebGLBuffer | null = null;
var splashGlUniforms: SplashUniforms | null = null;
/**
 * Size in layout pixels, the unit of the 2D drawing. The canvas itself is larger by
 * splashPixelRatio.
 */
var splashW = 1;
var splashH = 1;
var splashPixelRatio = 1;
var splashDust: SplashDust[] = [];
var splashStreaks: SplashStreak[] = [];
var splashShards: SplashShard[] = [];

/**
 * Set just before the sound is built. Start, first press and entering all ask for the sound, and
 * this keeps it to one playing.
 */
var splashSoundPlayed = false;
var splashAudioCtx: AudioContext | null = null;
var splashSoundFallbackArmed = false;
/**
 * Holds the timer that makes the splash ready, or 0 when none is waiting. The timer for entering
 * by itself isn't kept here.
 */
var splashTimer = 0;
var splashReadyToEnter = false;

function splashClamp01(value: number) {
  return Math.min(1, Math.max(0, value));
}

/**
 * Rises from 0 at edge0 to 1 at edge1, flat at both ends: with edges 0.72 and 1.95, x = 1.335
 * gives s = 0.5 and a result of 0.5. The edges must ascend, so a fade-out is written as 1 minus
 * this. The tiny minimum avoids a division by zero for equal edges.
 */
function splashSmoothstep(edge0: number, edge1: number, x: number) {
  const s = splashClamp01((x - edge0) / Math.max(0.0001, edge1 - edge0));
  return s * s * (3 - 2 * s);
}

/**
 * Fast at first, then slowing: t = 0.5 already gives 1 - 0.125 = 0.875. Values outside 0 to 1 are
 * clamped.
 */
function splashEaseOutCubic(t: number) {
  return 1 - (1 - splashClamp01(t)) ** 3;
}

/**
 * Is 1 at `center` and about 0.37 one `width` away. It tails off without a clear end, so callers
 * compare it with a small threshold before they draw.
 */
function splashBump(x: number, center: number, width: number) {
  return Math.exp(-(((x - center) / width) ** 2));
}

function isVorlaneAndroidStartup(): boolean {
  const root = document.documentElement.classList;
  return splashDisabledForAndroid || root.contains('vorlane-android-preload') || root.contains('vorlane-mobile-shell');
}

// ---- The picture ----

function initVorlaneSplashCanvas() {
  splashCanvas = document.getElementById('splash-canvas') as HTMLCanvasElement | null;
  if (!splashCanvas) return;
  if (isVorlaneAndroidStartup()) {
    // With the flag down, a resize or frame call returns at once. The canvas is hidden here
    // because startSplash runs later.
    splashAnimating = false;
    splashCanvas.setAttribute('aria-hidden', 'true');
    splashCanvas.style.display = 'none';
    return;
  }
  // Nobody would see it, and a GL context is slow to make and to lose.
  if (startupFastSkipPreference) return;
  if (!initVorlaneSplashWebgl(splashCanvas)) {
    // A canvas that has once given a GL context gives no 2D one.
    const fresh = splashCanvas.cloneNode() as HTMLCanvasElement;
    // The clone keeps the attributes, id included, so styles and later lookups still find the
    // canvas. It must take the old one's place before the 2D context is used.
    splashCanvas.replaceWith(fresh);
    splashCanvas = fresh;
    splashCtx = fresh.getContext('2d');
  }
  // Size first, then draw: the first frame is drawn synchronously and, in 2D, needs the particles
  // that resizing scatters.
  resizeSplashCanvas();
  window.addEventListener('resize', resizeSplashCanvas);
  drawVorlaneSplash();
}

function resizeSplashCanvas() {
  if (!splashAnimating || !splashCanvas) return;
  // Capped at 1.6 to limit the pixels to fill: a 1280 by 720 window at ratio 2 gets a canvas of
  // 2048 by 1152.
  splashPixelRatio = Math.min(1.6, Math.max(1, devicePixelRatio || 1));
  splashW = innerWidth;
  splashH = innerHeight;
  // Setting the size clears the canvas and resets the 2D state, so the transform below has to be
  // set again after it. The minimum of 1 covers a window without area.
  splashCanvas.width = Math.max(1, Math.floor(splashW * splashPixelRatio));
  splashCanvas.height = Math.max(1, Math.floor(splashH * splashPixelRatio));
  splashGl?.viewport(0, 0, splashCanvas.width, splashCanvas.height);
  if (splashCtx) {
    splashCtx.setTransform(splashPixelRatio, 0, 0, splashPixelRatio, 0, 0);
    // Positions, lengths and speeds derive from the window size, so a resize replaces all
    // particles instead of moving them.
    scatterSplashParticles();
  }
}

function drawVorlaneSplash() {
  if (!splashAnimating || !(splashGl || splashCtx)) return;
  // The next frame is booked before this one is drawn. Lowering splashAnimating ends the loop at
  // the following call, with no frame id to cancel.
  requestAnimationFrame(drawVorlaneSplash);
  const elapsed = (performance.now() - splashStartedAt) / 1000;
  if (splashGl) drawVorlaneSplashWebgl(elapsed);
  else drawVorlaneSplash2d(splashCtx!, elapsed);
}

// Frees the GL context: nothing draws on the canvas any more.
function stopSplashCanvas() {
  splashAnimating = false;
  const gl = splashGl;
  // Cleared at once so that a second call books no second release; the local variable keeps the
  // context for the timer. In 2D there is no context to lose, and the flag alone ends the drawing.
  splashGl = null;
  // While the player comes up behind the splash, the graphics card is busy, and the page would have to wait for it.
  if (gl) setTimeout(() => gl.getExtension('WEBGL_lose_context')?.loseContext(), 4000);
}

/**
 * Returns false when there is no context or a shader fails. The shared splashGl variables are
 * written only after a successful link, so a failure leaves them null and the caller can turn to
 * 2D.
 */
function initVorlaneSplashWebgl(canvas: HTMLCanvasElement): boolean {
  // One opaque triangle covers the whole canvas in every frame, so depth, stencil, smoothed edges
  // and the previous frame's pixels aren't needed.
  const options: WebGLContextAttributes = {
    alpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    premultipliedAlpha: false,
    preserveDrawingBuffer: false,
    powerPreference: 'high-performance',
  };
  let gl: WebGLRenderingContext | null = null;
  try {
    // Older browsers know WebGL only by the second name. An unsupported name gives null, which
    // leads to the 2D picture.
    gl = (canvas.getContext('webgl', options) ??
      canvas.getContext('experimental-webgl', options)) as WebGLRenderingContext | null;
  } catch {}
  if (!gl) return false;

  const program = gl.createProgram();
  const stages: [number, string][] = [
    [gl.VERTEX_SHADER, SPLASH_VERTEX_SHADER],
    [gl.FRAGMENT_SHADER, SPLASH_FRAGMENT_SHADER],
  ];
  for (const [type, text] of stages) {
    const shader = gl.createShader(type)!;
    gl.shaderSource(shader, text);
    gl.compileShader(shader);
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) {
      console.warn('Splash shader compile failed:', gl.getShaderInfoLog(shader));
      return false;
    }
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    console.warn('Splash shader link failed:', gl.getProgramInfoLog(program));
    return false;
  }

  splashGl = gl;
  splashGlProgram = program;
  splashGlUniforms = {
    aPosition: gl.getAttribLocation(program, 'aPosition'),
    uResolution: gl.getUniformLocation(program, 'uResolution'),
    uTime: gl.getUniformLocation(program, 'uTime'),
  };
  splashGlBuffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, splashGlBuffer);
  // A single triangle with corners (-1, -1), (3, -1) and (-1, 3) covers the whole clip square from
  // -1 to 1. The rest is clipped, and there is no diagonal seam as with two triangles.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  gl.enableVertexAttribArray(splashGlUniforms.aPosition);
  // Two floats a corner, tightly packed. Buffer, attribute and program stay bound, so a frame sets
  // just the two uniforms before it draws.
  gl.vertexAttribPointer(splashGlUniforms.aPosition, 2, gl.FLOAT, false, 0, 0);
  gl.useProgram(program);
  gl.disable(gl.DEPTH_TEST);
  gl.disable(gl.CULL_FACE);
  return true;
}

function drawVorlaneSplashWebgl(elapsed: number) {
  const gl = splashGl!;
  // The real drawing buffer is asked, since the browser may give a smaller one than the canvas
  // size requests.
  gl.uniform2f(splashGlUniforms!.uResolution, gl.drawingBufferWidth, gl.drawingBufferHeight);
  gl.uniform1f(splashGlUniforms!.uTime, elapsed);
  gl.drawArrays(gl.TRIANGLES, 0, 3);
}

/**
 * vUv turns clip coordinates into 0 to 1 across the visible canvas: -1 becomes 0 and 1 becomes 1.
 * The parts of the triangle beyond that are clipped.
 */
const SPLASH_VERTEX_SHADER = `
attribute vec2 aPosition;
varying vec2 vUv;
void main() {
  vUv = aPosition * 0.5 + 0.5;
  gl_Position = vec4(aPosition, 0.0, 1.0);
}`;

// Three coloured, slowly turning fields of rings and threads; a light blade ignites at 0.74 s, the climax is at 3.62 s.
const SPLASH_FRAGMENT_SHADER = `
precision highp float;
uniform vec2 uResolution;
uniform float uTime;
varying vec2 vUv;

float ease(float v) { v = clamp(v, 0.0, 1.0); return v * v * (3.0 - 2.0 * v); }
float bump(float x, float c, float w) { float d = (x - c) / w; return exp(-d * d); }
float hash(vec2 c) { return fract(sin(dot(c, vec2(127.1, 311.7))) * 43758.5453123); }
float noise(vec2 p) {
  vec2 i = floor(p);
  vec2 f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  return mix(mix(hash(i), hash(i + vec2(1.0, 0.0)), f.x),
             mix(hash(i + vec2(0.0, 1.0)), hash(i + vec2(1.0, 1.0)), f.x), f.y);
}

float loops(vec2 q, float t, float k) {
  float turn = 0.28 + 0.12 * sin(0.18 * t);
  float c = cos(turn);
  float s = sin(turn);
  q = mat2(c, s, -s, c) * q + vec2(0.055 * sin(0.30 * t + k), 0.040 * cos(0.24 * t + 1.7 * k));
  float a = atan(q.y, q.x);
  float neon = length(q) + 0.078 * sin(3.0 * a + 0.72 * t + 1.9 * k) + 0.020 * sin(7.0 * a - 0.54 * t + k);
  float warp = length(q * vec2(1.34 + 0.06 * sin(0.25 * t), 0.82 + 0.04 * cos(0.31 * t)))
    + 0.026 * sin(4.4 * q.x + 0.62 * t) + 0.018 * sin(5.2 * q.y - 0.45 * t);
  float diamond = 1.20 * abs(q.x) + 0.84 * abs(q.y);
  float d = mix(mix(warp, diamond, 0.32), neon, 0.20 + 0.04 * sin(0.18 * t + k));
  float pattern = mod(
    0.62 * (q.x + q.y) + 0.015 * sin(5.5 * q.x + t) + 0.012 * sin(7.0 * q.y - 0.75 * t), 0.20);
  float light = 0.0;
  for (int n = 1; n <= 6; n++) {
    float i = float(n);
    float ring = 4.70 * fract(0.152 * t - 0.018 * k + 0.011 * i) - d + pattern;
    light += 0.00110 * i * i / max(abs(ring), 0.0065);
  }
  float h = 0.92 * q.x - 0.58 * q.y + 0.030 * sin(5.2 * q.x + 0.72 * t);
  light += 0.0065 / max(abs(sin(27.0 * (h + 0.10 * t + 0.035 * k))), 0.070) * (0.50 + 0.30 * sin(1.2 * a + t + k));
  return min(light, 1.95);
}

void main() {
  float t = uTime;
  vec2 p = 2.0 * vUv - 1.0;
  p.x *= uResolution.x / max(uResolution.y, 1.0);

  float intro = ease(t / 0.72);
  float bloomIn = ease((t - 0.10) / 1.10);
  float climax = bump(t, 3.62, 0.58);
  float preClimax = ease((t - 2.15) / 1.25) * (1.0 - ease((t - 3.86) / 0.72));
  float afterglow = bump(t, 4.14, 0.62);
  float calm = 1.0 - 0.22 * ease((t - 4.75) / 0.70);
  float settle = 1.0 - 0.34 * ease((t - 5.05) / 0.52);

  vec2 flow = normalize(vec2(0.86, -0.50));
  vec2 across = vec2(-flow.y, flow.x);
  float lane = dot(p, flow);
  float crossLane = dot(p, across);
  vec2 u = p * (0.98 + 0.05 * sin(0.25 * t)) + vec2(0.0, -0.025);
  u += flow * 0.055 * climax * sin(5.4 * crossLane + 1.1 * lane - 1.85 * t);
  u += across * 0.034 * climax * sin(7.2 * lane + 1.25 * t);
  u *= 1.0 + 0.045 * preClimax - 0.020 * climax;

  vec3 red = vec3(1.00, 0.13, 0.31);
  vec3 teal = vec3(0.16, 1.00, 0.86);
  vec3 amber = vec3(1.00, 0.76, 0.28);
  vec3 loopColor = red * loops(u, t, 0.0)
    + teal * loops(1.018 * u + vec2(0.012, -0.008), t + 0.18, 1.0)
    + amber * loops(0.986 * u + vec2(-0.010, 0.010), t + 0.35, 2.0);
  float tunnel = loops(1.42 * u + vec2(0.08 * sin(0.2 * t), 0.05 * cos(0.17 * t)), 1.12 * t + 1.7, 2.7);
  loopColor += mix(teal, amber, 0.35 + 0.25 * sin(t)) * tunnel * (0.30 + 0.24 * preClimax);

  float band = bump(lane + 0.08 * sin(0.72 * t), 0.0, 0.62);
  float thread1 = pow(0.5 + 0.5 * sin(13.5 * crossLane + 2.2 * lane - 3.1 * t), 8.0);
  float thread2 = pow(0.5 + 0.5 * sin(9.0 * crossLane - 5.4 * lane + 2.4 * t), 10.0);
  vec3 climaxColor = (mix(teal, amber, 0.36) * thread1 + 0.52 * red * thread2) * band * climax
    + mix(red, teal, vUv.x) * bump(lane, 0.34, 0.72) * afterglow * 0.13;

  float beam = exp(-24.0 * abs(p.y + 0.005 * sin(3.0 * t))) * (0.14 + 0.52 * bump(t, 0.74, 0.34));
  float mask = smoothstep(-1.55, -0.08, p.x) * (1.0 - smoothstep(0.08, 1.55, p.x));
  vec3 blade = mix(red, teal, vUv.x) * beam * mask * (0.40 + 0.28 * climax);
  float flare = exp(-3.6 * dot(p, p)) * bump(t, 0.88, 0.40);
  float glintLane = 1.2 * lane + 0.10 * crossLane;
  float glint = exp(-glintLane * glintLane / 0.030) * climax;

  vec3 color = vec3(0.002, 0.004, 0.005)
    + loopColor * (0.56 + 0.46 * bloomIn) * calm * settle
    + 0.22 * climaxColor + blade
    + 0.18 * flare * vec3(1.0, 0.78, 0.42) + 0.07 * glint * vec3(1.0, 0.86, 0.58);

  color *= 0.92 + 0.08 * sin(0.72 * (vUv.y * uResolution.y + 52.0 * t));
  color += 0.018 * (noise(0.52 * vUv * uResolution + 17.0 * t) - 0.5);
  color = max(color * intro - vec3(0.010, 0.012, 0.012), 0.0);
  color = 1.0 - exp(-color * (0.62 + 0.18 * climax));
  float v = 1.0 - smoothstep(0.20, 1.52, length(p * vec2(0.78, 1.04)));
  gl_FragColor = vec4(color * (0.38 + 0.86 * v) + vec3(0.020, 0.010, 0.014) * (1.0 - v), 1.0);
}`;

// ---- The picture without a shader, in layout pixels ----

const SPLASH_GOLD = '244, 210, 138';
const SPLASH_TEAL = '122, 215, 194';
const SPLASH_RED = '255, 83, 103';
const SPLASH_WHITE = '255, 255, 255';
/**
 * The particles choose by index % 4, so the length of this list and that divisor must change
 * together.
 */
const SPLASH_PALETTE = [SPLASH_GOLD, SPLASH_TEAL, SPLASH_RED, '157, 184, 207'];

function scatterSplashParticles() {
  const random = Math.random;
  const w = splashW;
  const h = splashH;
  const turn = 2 * Math.PI;
  splashDust = Array.from({ length: 84 }, () => ({
    x: w * random(),
    y: h * random(),
    vx: (random() - 0.5) * 0.18,
    vy: (random() - 0.5) * 0.11,
    radius: 1.35 * random() + 0.28,
    alpha: 0.105 * random() + 0.025,
    phase: turn * random(),
  }));
  // Speeds work out at about 0.067 to 0.168 window widths a second once multiplied by 240: 67 to
  // 168 pixels in a window 1000 wide. The angle is up to 10 degrees either way, and the start
  // height lies between 20 and 82 percent.
  splashStreaks = Array.from({ length: 22 }, (_, index) => ({
    x: w * random(),
    y: h * (0.2 + 0.62 * random()),
    length: w * (0.12 + 0.24 * random()),
    width: 0.75 + 2.1 * random(),
    speed: w * (0.00028 + 0.00042 * random()),
    angle: ((-10 + 20 * random()) * Math.PI) / 180,
    phase: turn * random(),
    color: SPLASH_PALETTE[index % 4],
    delay: 1.1 * random(),
    alpha: 0.18 + 0.36 * random(),
  }));
  splashShards = Array.from({ length: 34 }, (_, index) => ({
    ox: (random() - 0.5) * 0.92 * w,
    oy: (random() - 0.5) * 0.22 * h,
    w: 18 + 86 * random(),
    h: 1 + 5 * random(),
    skew: (random() - 0.5) * 20,
    phase: turn * random(),
    color: SPLASH_PALETTE[index % 4],
    alpha: 0.1 + 0.24 * random(),
  }));
}

/**
 * Paints from back to front: backdrop, scan lines and dust normally, then streaks, slit, flashes,
 * wave and shards as added light. Except for the dust, everything is computed from `t`, so a
 * dropped frame doesn't slow it down.
 */
function drawVorlaneSplash2d(ctx: CanvasRenderingContext2D, t: number) {
  const w = splashW;
  const h = splashH;
  // Each stop is position, "r, g, b" and alpha. The coordinates are in the transform that is
  // current when the fill is used, which is why a streak can give its own from -half to half.
  const gradient = (x0: number, y0: number, x1: number, y1: number, stops: [number, string, number][]) => {
    const fill = ctx.createLinearGradient(x0, y0, x1, y1);
    for (const [at, color, alpha] of stops) fill.addColorStop(at, `rgba(${color}, ${alpha})`);
    return fill;
  };

  // The previous frame ended in 'lighter' and may have left a blur. Without this reset the
  // backdrop would be added as light, and the dust could get a glow.
  ctx.globalCompositeOperation = 'source-over';
  ctx.shadowBlur = 0;
  // The backdrop is partly transparent, so earlier frames would show through if they weren't
  // cleared.
  ctx.clearRect(0, 0, w, h);
  ctx.fillStyle = gradient(0, 0, w, h, [
    [0, '1, 6, 7', 0.68],
    [0.45, '10, 9, 12', 0.74],
    [1, '0, 0, 0', 0.84],
  ]);
  ctx.fillRect(0, 0, w, h);
  ctx.fillStyle = `rgba(${SPLASH_WHITE}, ${0.035 * 0.22})`;
  for (let y = -((28 * t) % 36); y < h; y += 36) ctx.fillRect(0, y, w, 1);

  for (const mote of splashDust) {
    mote.x += mote.vx;
    mote.y += mote.vy;
    mote.phase += 0.018;
    // The margin of 10 pixels is larger than any mote's radius, so a mote changes sides out of
    // sight.
    if (mote.x < -10) mote.x = w + 10;
    else if (mote.x > w + 10) mote.x = -10;
    if (mote.y < -10) mote.y = h + 10;
    else if (mote.y > h + 10) mote.y = -10;
    const alpha = Math.max(0, mote.alpha * (0.58 + 0.34 * Math.sin(mote.phase + 0.8 * t)));
    ctx.fillStyle = `rgba(${SPLASH_WHITE}, ${alpha})`;
    ctx.beginPath();
    ctx.arc(mote.x, mote.y, mote.radius, 0, 2 * Math.PI);
    ctx.fill();
  }

  // From here colours add up, so overlapping glows get brighter. The mode stays on until the next
  // frame resets it.
  ctx.globalCompositeOperation = 'lighter';
  for (const streak of splashStreaks) {
    // A delay of 1 starts the streak at 0.55 s and has it in full at 1.07 s. All streaks fade out
    // together from 3.52 to 4.12 s.
    const appear = splashSmoothstep(0.55 * streak.delay, 0.55 * streak.delay + 0.52, t);
    const fade = appear * (1 - splashSmoothstep(3.52, 4.12, t));
    if (fade <= 0) continue;
    const way = t * streak.speed * 240 + streak.x + 28 * Math.sin(0.8 * t + streak.phase);
    // With the shift in the translate below, the centre runs from length + 90 pixels left of the
    // window to 90 pixels right of it, then starts over. For a width of 1000 and a length of 200
    // that is -290 to 1090, a cycle of 1380.
    const travel = way % (w + streak.length + 180);
    const half = streak.length / 2;
    // Restoring afterwards undoes the translation, rotation and shadow, which would otherwise
    // build up from streak to streak.
    ctx.save();
    ctx.translate(travel - streak.length - 90, streak.y + 18 * Math.sin(0.75 * t + streak.phase));
    ctx.rotate(streak.angle);
    ctx.strokeStyle = gradient(-half, 0, half, 0, [
      [0, streak.color, 0],
      [0.52, streak.color, streak.alpha * fade],
      [1, SPLASH_WHITE, 0],
    ]);
    ctx.lineWidth = streak.width;
    ctx.shadowColor = `rgba(${streak.color}, ${0.34 * fade})`;
    ctx.shadowBlur = 18;
    ctx.beginPath();
    ctx.moveTo(-half, 0);
    ctx.lineTo(half, 0);
    ctx.stroke();
    ctx.restore();
  }

  // The slit of light; its glow also colours the flash that follows.
  const lineT = splashEaseOutCubic((t - 0.12) / 1.18);
  // Shared by slit, wave and shards so that they vanish together: 1 until 3.58 s, 0 from 4.12 s.
  const exitFade = 1 - splashSmoothstep(3.58, 4.12, t);
  const centerY = h / 2 + 1.6 * Math.sin(1.4 * t);
  // Grows from 16 to 88 percent of the width. At t = 0.71 the easing gets 0.5 and lineT is 0.875,
  // so a window 1000 wide has a slit of 790 pixels, starting at 105.
  const slitWidth = w * (0.16 + 0.72 * lineT);
  const slitLeft = (w - slitWidth) / 2;
  if (lineT > 0 && exitFade > 0) {
    ctx.strokeStyle = gradient(slitLeft, 0, slitLeft + slitWidth, 0, [
      [0, SPLASH_RED, 0],
      [0.18, SPLASH_RED, 0.18 * exitFade],
      [0.5, SPLASH_WHITE, (0.34 + 0.58 * lineT) * exitFade],
      [0.68, SPLASH_GOLD, 0.38 * exitFade],
      [0.84, SPLASH_TEAL, 0.2 * exitFade],
      [1, SPLASH_TEAL, 0],
    ]);
    ctx.lineWidth = 1.4 + 2.2 * lineT;
    ctx.lineCap = 'round';
    // Set without save and restore, so the colour also applies to the flashes and the wave drawn
    // below.
    ctx.shadowColor = `rgba(${SPLASH_GOLD}, ${0.48 * exitFade})`;
    ctx.shadowBlur = 42 + 42 * lineT;
    ctx.beginPath();
    ctx.moveTo(slitLeft, centerY);
    ctx.lineTo(slitLeft + slitWidth, centerY);
    ctx.stroke();
  }

  const ignition = splashBump(t, 0.72, 0.26);
  // Above the threshold from roughly 0.20 to 1.24 s. Outside that the band would be too faint and
  // thin to be worth a gradient.
  if (ignition > 0.018) {
    ctx.fillStyle = gradient(0, 0, w, 0, [
      [0, SPLASH_TEAL, 0],
      [0.46, SPLASH_TEAL, 0.07 * ignition],
      [0.5, SPLASH_WHITE, 0.16 * ignition],
      [0.54, SPLASH_RED, 0.08 * ignition],
      [1, SPLASH_GOLD, 0],
    ]);
    ctx.fillRect(0, centerY - 48 * ignition, w, 96 * ignition);
  }

  const waveAlpha = splashSmoothstep(0.72, 1.95, t) * exitFade;
  if (waveAlpha > 0) {
    ctx.strokeStyle = `rgba(${SPLASH_GOLD}, ${0.22 * waveAlpha})`;
    ctx.lineWidth = 1;
    ctx.shadowBlur = 20;
    ctx.beginPath();
    for (let i = 0; i <= 82; i++) {
      const u = i / 82;
      // The amplitude is 0 at both ends of the slit and at most 22 pixels in the middle. A quarter
      // of the way along, 0.5 ** 1.4 leaves about 38 percent of it. Math.max keeps rounding from
      // giving a negative base, whose fractional power would be NaN.
      const amplitude = (4 + 18 * lineT) * Math.max(0, 1 - 2 * Math.abs(u - 0.5)) ** 1.4 * waveAlpha;
      const wave = Math.sin(34 * u + 8.2 * t) + 0.18 * Math.sin(87 * u - 5.1 * t);
      // On an empty path the first lineTo acts as a moveTo, so the loop needs no special first
      // point.
      ctx.lineTo(slitLeft + slitWidth * u, centerY + amplitude * wave);
    }
    ctx.stroke();
  }

  // Drives both brightness and spread: shards start near the centre line, move outwards until 2.45
  // s and draw in again as exitFade falls.
  const shardT = splashSmoothstep(0.72, 2.45, t) * exitFade;
  for (const shard of splashShards) {
    const alpha = shard.alpha * shardT * (0.62 + 0.38 * Math.sin(5 * t + shard.phase));
    if (alpha <= 0) continue;
    ctx.save();
    ctx.translate(
      w / 2 + shard.ox * (0.18 + 0.82 * shardT) + 22 * Math.sin(1.7 * t + shard.phase),
      centerY + shard.oy * (0.2 + 0.92 * shardT),
    );
    // A tilt of -6 degrees, give or take one, since skew lies between -10 and 10.
    ctx.rotate(((-6 + 0.1 * shard.skew) * Math.PI) / 180);
    ctx.fillStyle = `rgba(${shard.color}, ${alpha})`;
    ctx.shadowColor = `rgba(${shard.color}, ${Math.min(0.38, 1.2 * alpha)})`;
    ctx.shadowBlur = 14;
    ctx.beginPath();
    ctx.moveTo(-shard.w / 2, -shard.h / 2);
    ctx.lineTo(shard.w / 2, -shard.h / 2);
    ctx.lineTo(shard.w / 2 + shard.skew, shard.h / 2);
    ctx.lineTo(-shard.w / 2 + shard.skew, shard.h / 2);
    ctx.fill();
    ctx.restore();
  }

  const flash = splashBump(t, 2.52, 0.38);
  // Drawn from about 1.74 to 3.30 s, strongest at 2.52 s, when the band is 92 pixels high.
  if (flash > 0.015) {
    ctx.fillStyle = gradient(0, 0, w, 0, [
      [0, SPLASH_RED, 0],
      [0.48, SPLASH_WHITE, 0.2 * flash],
      [0.52, SPLASH_GOLD, 0.24 * flash],
      [1, SPLASH_TEAL, 0],
    ]);
    ctx.fillRect(0, centerY - 46 * flash, w, 92 * flash);
  }
}

// ---- The sound ----

function playVorlaneIntroSound() {
  // Can be called again at any time: it returns once the sound has been started, and stays silent
  // where there is no AudioContext.
  if (splashSoundPlayed || !window.AudioContext) return;
  try {
    splashAudioCtx ??= new AudioContext();
    if (splashAudioCtx.state === 'suspended') {
      // While the browser withholds sound, the promise may stay pending until the user acts; then
      // this runs again. Several calls may be waiting, and the first to get through sets
      // splashSoundPlayed, which turns the others away.
      splashAudioCtx.resume().then(playVorlaneIntroSound, () => {});
      if (splashAudioCtx.state === 'suspended') return;
    }
    splashSoundPlayed = true;
    buildSplashIntroSound(splashAudioCtx);
    setTimeout(stopSplashIntroSound, SPLASH_SOUND_MS);
  } catch {}
}

/**
 * Schedules the whole sound in advance on the audio clock: noise, a falling tone and four chords,
 * all through one master gain. Times are seconds after t0, which lies slightly ahead so that the
 * first events aren't already past.
 */
function buildSplashIntroSound(ctx: AudioContext) {
  const t0 = ctx.currentTime + 0.02;

  // A gain that follows the given levels, [seconds, level], from the first one on.
  const shape = (param: AudioParam, points: [number, number][]) => {
    // An exponential ramp can't reach 0, so silence is written as 0.0001 throughout. The first
    // point is set outright because a ramp needs an event to start from.
    points.forEach(([at, level], index) => {
      if (index) param.exponentialRampToValueAtTime(level, t0 + at);
      else param.setValueAtTime(level, t0 + at);
    });
  };
  // A new gain stands at 1 until its first point. A source feeding it must therefore not start
  // earlier than that point, or it would be heard at full level.
  const gainTo = (output: AudioNode, points: [number, number][]) => {
    const gain = ctx.createGain();
    shape(gain.gain, points);
    gain.connect(output);
    return gain;
  };
  // Sources are stopped a little after their gain has faded, for instance at 2.46 s for a fade
  // ending at 2.42 s, so that the stop makes no click.
  const play = (node: AudioScheduledSourceNode, output: AudioNode, from: number, to: number) => {
    node.connect(output);
    node.start(t0 + from);
    node.stop(t0 + to);
  };
  const tone = (type: OscillatorType, frequency: number, detune = 0) => {
    const oscillator = ctx.createOscillator();
    oscillator.type = type;
    oscillator.frequency.value = frequency;
    oscillator.detune.value = detune;
    return oscillator;
  };
  const filter = (type: BiquadFilterType, frequencies: [number, number][]) => {
    const node = ctx.createBiquadFilter();
    node.type = type;
    node.Q.value = 0.72;
    shape(node.frequency, frequencies);
    return node;
  };

  // Every level below is multiplied by this one, so it sets the overall loudness and the final
  // fade.
  const master = gainTo(ctx.destination, [
    [0, 0.0001],
    [0.16, 0.052],
    [3.35, 0.034],
    [5.28, 0.0001],
  ]);

  const length = Math.floor(ctx.sampleRate * 2.45);
  const swell = ctx.createBuffer(1, length, ctx.sampleRate);
  const samples = swell.getChannelData(0);
  // White noise from -1 to 1 that fades to nothing by itself; halfway through, about 39 percent is
  // left. The band filter and its gain then shape it further.
  for (let i = 0; i < length; i++) samples[i] = (Math.random() * 2 - 1) * (1 - i / length) ** 1.35;
  const noise = ctx.createBufferSource();
  noise.buffer = swell;
  const band = filter('bandpass', [
    [0, 720],
    [2.2, 2400],
  ]);
  band.connect(
    gainTo(master, [
      [0, 0.0001],
      [0.12, 0.02],
      [1.6, 0.01],
      [2.42, 0.0001],
    ]),
  );
  play(noise, band, 0, 2.46);

  const sweep = tone('sine', 86);
  // Slides down an octave in one second; until 0.18 s the tone holds the 86 it was made with.
  shape(sweep.frequency, [
    [0.18, 86],
    [1.18, 43],
  ]);
  const sweepGain = gainTo(master, [
    [0.12, 0.0001],
    [0.3, 0.032],
    [1.34, 0.0001],
  ]);
  play(sweep, sweepGain, 0.12, 1.4);

  // Start and duration are in seconds; the peak applies to each note, before the master gain.
  const chords: [start: number, duration: number, peak: number, frequencies: number[]][] = [
    [0.48, 0.92, 0.013, [220, 261.63, 329.63, 392]],
    [1.48, 0.96, 0.012, [174.61, 220, 261.63, 329.63]],
    [2.5, 0.98, 0.0115, [261.63, 329.63, 392, 493.88]],
    [3.54, 1.12, 0.0125, [196, 246.94, 293.66, 329.63]],
  ];
  // A short linear rise, then an exponential decay. The first note of the first chord starts at
  // 0.48 s, peaks at 0.013 at 0.506 s and is down to 0.0001 at 1.4 s.
  const pluck = (output: AudioNode, from: number, attack: number, peak: number, to: number) => {
    const gain = gainTo(output, [[from, 0.0001]]);
    gain.gain.linearRampToValueAtTime(peak, t0 + from + attack);
    gain.gain.exponentialRampToValueAtTime(0.0001, t0 + to);
    return gain;
  };
  for (const [start, duration, peak, frequencies] of chords) {
    // Each note starts 36 ms after the one before and ends 18 ms later, so a chord is rolled: in
    // the first, the fourth note runs from 0.588 to 1.454 s.
    frequencies.forEach((frequency, i) => {
      const from = start + 0.036 * i;
      const to = start + duration + 0.018 * i;
      const soft = filter('lowpass', [
        [from, 2350],
        [to, 1450],
      ]);
      soft.connect(pluck(master, from, 0.026, peak, to));
      // Neighbouring notes are detuned in opposite directions by 2.5 cents, which keeps the chord
      // from sounding rigid.
      play(tone('triangle', frequency, i % 2 ? 2.5 : -2.5), soft, from, to + 0.04);
      // A quiet square tone an octave higher, with 11 percent of the peak, sharpens the attack. It
      // fades within 0.34 s while the soft note goes on.
      const edge = pluck(master, from, 0.012, 0.11 * peak, Math.min(to, from + 0.34));
      play(tone('square', 2 * frequency), edge, from, to + 0.04);
    });
  }
}

// The platform may refuse sound before the user has done anything: the first press then plays it.
function armSplashSoundFallback() {
  if (splashSoundFallbackArmed) return;
  splashSoundFallbackArmed = true;
  const play = () => {
    // Whichever event comes first removes both listeners, so one press gives one attempt.
    document.removeEventListener('pointerdown', play, true);
    document.removeEventListener('keydown', play, true);
    playVorlaneIntroSound();
  };
  // Listening in the capture phase hears the press even if a handler further down stops it from
  // bubbling.
  document.addEventListener('pointerdown', play, true);
  document.addEventListener('keydown', play, true);
}

function stopSplashIntroSound() {
  splashAudioCtx?.close().catch(() => {});
  // Cleared so that the second of the two callers, the end-of-sound timer and the dismissal, finds
  // nothing to close.
  splashAudioCtx = null;
}

// ---- Entering ----

// The splash element while it can still be entered.
function openSplashElement(): HTMLElement | null {
  const splash = document.getElementById('splash');
  return splash && !splash.classList.contains('hide') && !splash.classList.contains('exiting') ? splash : null;
}

function markSplashReadyToEnter() {
  const splash = openSplashElement();
  // The timer may fire when the splash is already leaving; it must not become a button again then.
  if (!splash) return;
  markAppPerf('splash-ready');
  splashReadyToEnter = true;
  splashTimer = 0;
  splash.classList.add('ready');
  splash.setAttribute('role', 'button');
  splash.setAttribute('tabindex', '0');
  splash.setAttribute('aria-label', '点击进入沃澜声');
}

function hideSplash(splash: HTMLElement) {
  splash.classList.add('hide');
  splash.style.display = 'none';
  stopSplashCanvas();
  // Removing splash-active also switches off the key handler and the automatic entry in
  // startSplash, which both test for it.
  document.body.classList.remove('splash-active', 'splash-revealing');
}

function dismissSplash(opts: { instant?: boolean } = {}) {
  // Click, key and timer can all lead here. The first adds `exiting` or `hide`, after which this
  // lookup gives null, so the home screen is revealed once.
  const splash = openSplashElement();
  if (!splash) return;
  markAppPerf(opts.instant ? 'splash-skip' : 'splash-dismiss');
  clearTimeout(splashTimer);
  splashTimer = 0;
  splashReadyToEnter = false;
  splash.classList.remove('ready');
  // On a normal exit the sound runs on for 240 ms into the 620 ms fade; a skip ends it in the next
  // task.
  setTimeout(stopSplashIntroSound, opts.instant ? 0 : 240);
  if (opts.instant) {
    hideSplash(splash);
    revealIdleParticles(0, 520);
    finishSplashReveal(true, { fastSkip: true, reason: 'fast-skip' });
    return;
  }
  // Started before the splash begins to fade, so that the preview is behind it as it turns
  // transparent.
  if (shouldUseIdleWallpaperPreview(true)) activateHomeWallpaperPreview();
  revealIdleParticles(0, 920);
  document.body.classList.add('splash-revealing');
  splash.classList.add('exiting');
  // splash-active stays on the body until the exit has finished, and everything that waits for the
  // splash to go waits for this as well.
  setTimeout(() => {
    hideSplash(splash);
    finishSplashReveal(true, { reason: 'splash-dismiss' });
  }, SPLASH_EXIT_MS);
}

function finishSplashReveal(forceLoad?: boolean, opts: { fastSkip?: boolean; reason?: string } = {}) {
  markAppPerf('home-revealed');
  releaseStartupFastSkipPreload();
  requestAnimationFrame(() => {
    // Leaving forceLoad out counts as true; only an explicit false turns it off.
    const home = { forceLoad: forceLoad !== false };
    let shown = updateEmptyHomeVisibility(home);
    if (!shown && shouldForceEmptyHomeAfterSplash()) {
      // Both flags must change before the second attempt, which is made only if the first one
      // didn't show the home screen.
      homeSuppressed = false;
      homeForcedOpen = true;
      shown = updateEmptyHomeVisibility(home);
    }
    // Waits one more frame, so that autoplay and the guides start after the home screen's changes
    // have had a frame of their own.
    requestAnimationFrame(() => {
      markStartupHomeReadyForAutoplay(opts.reason || 'splash', opts.fastSkip ? 240 : 100);
      if (isVorlaneAndroidStartup()) return;
      const tourStarted = maybeRunStartupVisualGuide('splash');
      // The tour comes first. The login guide runs only if no tour started, and then only when no
      // platform is logged in or the home screen isn't shown.
      if (!tourStarted && (!hasAnyPlatformLogin() || !shown)) maybeRunStartupLoginGuide('splash');
      setTimeout(() => maybeShowUploadTipOnce(), 5200);
    });
  });
}

// At once, never in an animation frame: while a host hands its window over, frames may not arrive, and the gate hides
// the scene and all controls.
function releaseStartupFastSkipPreload(): boolean {
  const root = document.documentElement.classList;
  if (!root.contains('startup-fast-skip-preload')) return false;
  // Added before the gate goes, so there is no moment at which neither class applies.
  document.body.classList.add('startup-fast-skip-revealing');
  root.remove('startup-fast-skip-preload');
  setTimeout(() => document.body.classList.remove('startup-fast-skip-revealing'), 520);
  return true;
}

function startSplash() {
  const splash = document.getElementById('splash');
  if (!splash) return;
  markAppPerf('dom-content-loaded');
  if (isVorlaneAndroidStartup()) {
    // Hidden directly instead of through dismissSplash: there is no exit to play and no sound to
    // end.
    hideSplash(splash);
    Object.assign(splash.style, { opacity: '0', pointerEvents: 'none' });
    reduceSplashMotion = true;
    finishSplashReveal(true, { fastSkip: true, reason: 'android-no-splash' });
    return;
  }
  if (startupFastSkipPreference) {
    dismissSplash({ instant: true });
    return;
  }
  armSplashSoundFallback();
  prewarmHomeWallpaperPreview();
  const isActive = () => document.body.classList.contains('splash-active');
  const enter = () => {
    // Asked for first, while the click or key press still counts as a user action that permits
    // sound.
    playVorlaneIntroSound();
    // An early press comes before the ready timer. Marking it here keeps the order of the
    // performance marks, ready before dismiss.
    if (!splashReadyToEnter) markSplashReadyToEnter();
    dismissSplash();
  };
  splash.addEventListener('click', enter);
  // On the document, so the splash needs no focus. The listener stays for good, so it has to let
  // keys through once the splash has gone; preventDefault keeps Space from scrolling.
  document.addEventListener('keydown', event => {
    if (!isActive() || (event.key !== 'Enter' && event.code !== 'Space')) return;
    event.preventDefault();
    enter();
  });
  playVorlaneIntroSound();
  splashTimer = window.setTimeout(markSplashReadyToEnter, SPLASH_READY_MS);
  // This timer is never cancelled; the check makes it harmless once the user has entered.
  setTimeout(() => {
    if (isActive()) enter();
  }, SPLASH_AUTO_ENTER_MS);
}

if (!splashDisabledForAndroid) document.body.classList.add('splash-active');
// Has to come after the constants above: the shader texts and the palette can't be read before
// their declarations have run.
initVorlaneSplashCanvas();
document.addEventListener('DOMContentLoaded', startSplash);
