// The splash's picture, drawn by a shader over the whole window, and in 2D (next file) where there's none.

interface SplashUniforms {
  aPosition: number;
  uResolution: WebGLUniformLocation | null;
  uTime: WebGLUniformLocation | null;
}

/** False for good once the splash has gone. */
var splashAnimating = true;
/**
 * Both pictures count their seconds from here, not from the first frame, so a late start joins the
 * intro part-way. performance.now() never runs backwards, unlike the system clock.
 */
var splashStartedAt = performance.now();
var splashCanvas: HTMLCanvasElement | null = null;
var splashCtx: CanvasRenderingContext2D | null = null;
/**
 * At most one of splashGl and splashCtx is set: the 2D context is asked for only after WebGL setup
 * has failed. The draw loop and the resize handler choose their path by which one is there.
 */
var splashGl: WebGLRenderingContext | null = null;
var splashGlProgram: WebGLProgram | null = null;
var splashGlBuffer: WebGLBuffer | null = null;
var splashGlUniforms: SplashUniforms | null = null;
/** The canvas in layout pixels. */
var splashW = 1;
var splashH = 1;
/**
 * Canvas pixels per layout pixel, held between 1 and 1.6.
 */
var splashPixelRatio = 1;

/** Starts the picture, unless nobody would see it. */
function initVorlaneSplashCanvas() {
  splashCanvas = document.getElementById('splash-canvas') as HTMLCanvasElement | null;
  if (!splashCanvas) return;
  if (isVorlaneAndroidStartup()) {
    splashAnimating = false;
    splashCanvas.setAttribute('aria-hidden', 'true');
    splashCanvas.style.display = 'none';
    return;
  }
  // Nobody would see it, and a GL context is slow to make and to lose.
  if (startupFastSkipPreference) return;
  // False can also mean that a context was made but a shader didn't compile or link, so the canvas
  // may already be bound to WebGL here.
  if (!initVorlaneSplashWebgl(splashCanvas)) {
    // A canvas that has once given a GL context gives no 2D one.
    const fresh = splashCanvas.cloneNode() as HTMLCanvasElement;
    splashCanvas.replaceWith(fresh);
    splashCanvas = fresh;
    // This may be null as well. The draw function then returns at its first check, and no frame
    // loop starts.
    splashCtx = fresh.getContext('2d');
  }
  // Must come before the first frame: it gives the canvas its real size, and in 2D it also deals
  // the particles, whose lists are empty until then.
  resizeSplashCanvas();
  window.addEventListener('resize', resizeSplashCanvas);
  drawVorlaneSplash();
}

function resizeSplashCanvas() {
  if (!splashAnimating || !splashCanvas) return;
  // The cap limits the work per frame. A 1920 x 1080 window at ratio 2 gets 3072 x 1728 pixels
  // instead of 3840 x 2160, which is 64% as many.
  splashPixelRatio = Math.min(1.6, Math.max(1, devicePixelRatio || 1));
  splashW = innerWidth;
  splashH = innerHeight;
  // A window of zero width or height still gets a canvas of one pixel.
  splashCanvas.width = Math.max(1, Math.floor(splashW * splashPixelRatio));
  splashCanvas.height = Math.max(1, Math.floor(splashH * splashPixelRatio));
  // WebGL doesn't move its viewport when the canvas changes size. Without this call the picture
  // would keep its old extent.
  splashGl?.viewport(0, 0, splashCanvas.width, splashCanvas.height);
  if (splashCtx) {
    // Setting width or height has reset the 2D state, so the scale is set again here. From then on
    // the 2D code can draw in layout pixels.
    splashCtx.setTransform(splashPixelRatio, 0, 0, splashPixelRatio, 0, 0);
    // Positions, lengths and speeds were dealt for the old size, so each resize replaces all the
    // particles rather than moving them.
    scatterSplashParticles();
  }
}

function drawVorlaneSplash() {
  // This is also how the loop ends: a frame that was already requested when stopSplashCanvas ran
  // comes here once more and requests no other.
  if (!splashAnimating || !(splashGl || splashCtx)) return;
  // Asked for before drawing, so an exception in one frame doesn't end the animation.
  requestAnimationFrame(drawVorlaneSplash);
  const elapsed = (performance.now() - splashStartedAt) / 1000;
  if (splashGl) drawVorlaneSplashWebgl(elapsed);
  else drawVorlaneSplash2d(splashCtx!, elapsed);
}

/** Frees the GL context: nothing draws on the canvas any more. */
function stopSplashCanvas() {
  splashAnimating = false;
  // The local variable keeps the context for the timer, while clearing splashGl at once makes
  // drawing and resizing skip it. A second call finds null and sets no second timer.
  const gl = splashGl;
  splashGl = null;
  // While the player comes up behind the splash, the graphics card is busy, and the page would have to wait for it.
  if (gl) setTimeout(() => gl.getExtension('WEBGL_lose_context')?.loseContext(), 4000);
}

/**
 * Returns true only when the picture is ready to draw. The globals are filled after the link has
 * succeeded, so each false return leaves splashGl null and the caller can fall back to 2D.
 */
function initVorlaneSplashWebgl(canvas: HTMLCanvasElement): boolean {
  // One flat triangle needs neither depth nor stencil. Since it repaints every pixel in each
  // frame, the previous frame needn't be preserved either.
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
  // Whether getContext throws or gives null, gl stays null and the check below reports failure.
  // The second name is the one older browsers used.
  try {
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
  // Locations exist only once the program is linked. A uniform that the compiler has dropped as
  // unused gives null, and WebGL silently ignores values set on null.
  splashGlUniforms = {
    aPosition: gl.getAttribLocation(program, 'aPosition'),
    uResolution: gl.getUniformLocation(program, 'uResolution'),
    uTime: gl.getUniformLocation(program, 'uTime'),
  };
  splashGlBuffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, splashGlBuffer);
  // One triangle larger than the view: its long side, x + y = 2, runs through the corner (1, 1),
  // so the whole square from -1 to 1 is covered and the rest is clipped. Two triangles would need
  // six vertices and share an edge across the picture.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  gl.enableVertexAttribArray(splashGlUniforms.aPosition);
  // The pointer remembers the buffer bound at this moment, so bindBuffer has to come first. Each
  // vertex is two floats, with no gap between vertices.
  gl.vertexAttribPointer(splashGlUniforms.aPosition, 2, gl.FLOAT, false, 0, 0);
  // Program, buffer and attribute stay set from here on, which is why a frame only has to set two
  // uniforms and draw.
  gl.useProgram(program);
  gl.disable(gl.DEPTH_TEST);
  gl.disable(gl.CULL_FACE);
  return true;
}

function drawVorlaneSplashWebgl(elapsed: number) {
  const gl = splashGl!;
  // The size of the real drawing buffer, which the browser may make smaller than the canvas asked
  // for. The shader uses its aspect ratio to keep shapes from stretching, and its height to space
  // the fine horizontal lines.
  gl.uniform2f(splashGlUniforms!.uResolution, gl.drawingBufferWidth, gl.drawingBufferHeight);
  // The shader keeps nothing between frames: all movement and every fade follows from this number.
  // At 0.36 s, for example, ease(t / 0.72) gives 0.5, so the fade-in is half done. Dropped frames
  // therefore don't slow the intro.
  gl.uniform1f(splashGlUniforms!.uTime, elapsed);
  gl.drawArrays(gl.TRIANGLES, 0, 3);
}

/**
 * Turns positions from -1 to 1 into vUv from 0 to 1, with y pointing up. The corners at 3 become
 * 2, but those parts are clipped, so visible pixels stay within 0 to 1.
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
