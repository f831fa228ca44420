// The 3D scene, its main camera and the renderer, and how finely and how often they draw on this display.

interface RenderQualityProfile {
  /** Highest and lowest pixel ratio, and how many pixels the drawing buffer may hold between them. */
  cap: number;
  min: number;
  budget: number;
}

const MAX_REFRESH_SAMPLES = 36;
const FRAME_COST_SHARE = 0.78;

// Colours are the plain sRGB numbers that a designer wrote, from the shader to the screen.
THREE.ColorManagement.enabled = false;

/** The one scene. Cards, lyrics and particles all stand in it. */
var scene = new THREE.Scene();
/** Who wants to move it changes `orbit` or the free camera: `updateCamera` places it anew in every frame. */
var camera = new THREE.PerspectiveCamera(45, innerWidth / Math.max(1, innerHeight), 0.1, 100);
/** Draws only from the main loop. Size and pixel ratio belong to `applyRendererPowerMode`. */
var renderer = createSceneRenderer();
/** Without a graphics card, or with one that the browser doesn't trust, the processor does its work. */
var drawsInSoftware = isSoftwareRenderer();
document.documentElement.classList.toggle('draws-in-software', drawsInSoftware);
var compilingObjects: THREE.Object3D[] = [];

/** The display's rate, from the gaps between animation frames (milliseconds, the newest last). */
var displayRefreshState = { lastRafAt: 0, hz: 60, stableHz: 60, samples: [] as number[] };
var sortedRefreshSamples = new Float64Array(MAX_REFRESH_SAMPLES);

/** How much of a frame's time the main loop takes: a pressure of 0..8, and its level 0..2. */
var adaptiveFrameLoad = { avgMs: 0, lastCostMs: 0, lastTargetFps: 0, pressure: 0, level: 0 };

/** While the user does something, the frame gates run at their higher rates until this time. */
var renderInteractionBoostUntil = 0;
/** What the user did, for the diagnostics. */
var renderInteractionReason = '';

function createSceneRenderer() {
  const created = createWebGLRenderer({ antialias: false, alpha: true, powerPreference: 'high-performance' });
  created.outputColorSpace = THREE.LinearSRGBColorSpace;
  created.setClearColor(0x000000, 0);
  // Reading the compilers' reports would have to wait for the graphics card.
  created.debug.checkShaderErrors = false;
  // Remembers the answer, which later would have to wait for everything that's being drawn.
  created.capabilities.getMaxAnisotropy();
  created.setDrawingBufferSize(innerWidth, innerHeight, getRenderPixelRatio());
  const canvas = created.domElement;
  canvas.style.cssText = 'display: block; width: 100%; height: 100%; background: transparent';
  canvas.tabIndex = 0;
  document.getElementById('canvas-container')?.append(canvas);
  return created;
}

/** Where the browser has no WebGL, as many without a graphics card, a word stands in the scene's place; all else works. */
function createWebGLRenderer(options: THREE.WebGLRendererParameters) {
  try {
    return new THREE.WebGLRenderer(options);
  } catch {
    const created = new THREE.WebGLRenderer({ ...options, context: makeIdleContext() });
    Object.assign(created, { render() {}, compile() {}, initTexture() {} });
    const word = document.createElement('p');
    word.textContent = '浏览器没有提供 WebGL，画面无法显示，音乐照常播放';
    document.getElementById('canvas-container')?.append(word);
    return created;
  }
}

/** Takes every call and draws nothing. Its constants are their own names: the browser may not know them either. */
function makeIdleContext() {
  const parameters: Record<string, unknown> = {
    VERSION: 'WebGL 2.0',
    RENDERER: 'software',
    SCISSOR_BOX: [0, 0, 1, 1],
    VIEWPORT: [0, 0, 1, 1],
  };
  const answers = {
    getContextAttributes: () => ({ alpha: true }),
    getParameter: (name: string) => parameters[name] ?? 4096,
    getShaderPrecisionFormat: () => ({ precision: 23 }),
  };
  return new Proxy(answers, {
    get: (_, name) => Reflect.get(answers, name) ?? (/^[A-Z\d_]+$/.test(String(name)) ? name : () => null),
  }) as unknown as WebGL2RenderingContext;
}

function isSoftwareRenderer(): boolean {
  const gl = renderer.getContext();
  let name = gl.getParameter(gl.RENDERER);
  if (name === 'WebKit WebGL') {
    // Most browsers tell more only when asked like this. Firefox has told all, and warns of the question.
    const info = gl.getExtension('WEBGL_debug_renderer_info');
    if (info) name = gl.getParameter(info.UNMASKED_RENDERER_WEBGL);
  }
  return /swiftshader|llvmpipe|software|basic render/i.test(name);
}

/**
 * The context of a canvas that becomes a texture. It's drawn where the graphics card is, or by the processor where there
 * is none: the scene and the canvas would then wait for each other, up to seconds.
 */
function textureContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  return canvas.getContext('2d', { willReadFrequently: drawsInSoftware })!;
}

/** Draws the object from when its shaders are compiled. Drawn earlier, it would hold the whole page up until then. */
function drawOnceCompiled(object: THREE.Object3D) {
  object.layers.disableAll();
  renderer.compile(object, camera, scene);
  if (compilingObjects.push(object) === 1) setTimeout(drawCompiledObjects);
}

/** All at once: asking for a program's uniforms waits for whatever is being drawn, so nothing should be by then. */
async function drawCompiledObjects() {
  // What comes meanwhile has its turn afterwards.
  while (compilingObjects.length) {
    const objects = [...compilingObjects];
    await shadersCompiled();
    for (const program of renderer.info.programs ?? []) program.getUniforms();
    for (const { layers } of objects) layers.enable(0);
    if (drawsInSoftware) await drawBesideCanvas(objects);
    compilingObjects.splice(0, objects.length);
  }
}

/**
 * A processor in the graphics card's place builds a program only when it's first drawn with, which takes up to a quarter
 * of a second. The page has to wait for what is drawn on its canvas, so that keeps its picture until then.
 */
async function drawBesideCanvas(objects: THREE.Object3D[]) {
  const beside = new THREE.WebGLRenderTarget(1, 1, { stencilBuffer: true });
  renderer.setRenderTarget(beside);
  // Each by itself, since many are still hidden, and then as the scene will show them.
  for (const object of [...objects, scene]) {
    // What has been taken out meanwhile has also freed its memory.
    if (!isInScene(object)) continue;
    const { visible } = object;
    object.visible = true;
    camera.layers.enable(0);
    renderer.render(object, camera);
    object.visible = visible;
    // The frames of the meantime draw nothing, or they'd pile up.
    camera.layers.disableAll();
    // One at a time: whoever else draws, like the splash, has to wait for it.
    await cardFinished();
  }
  camera.layers.enable(0);
  renderer.setRenderTarget(null);
  beside.dispose();
}

function isInScene(object: THREE.Object3D) {
  let found = object === scene;
  object.traverseAncestors(ancestor => (found ||= ancestor === scene));
  return found;
}

async function shadersCompiled() {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  if (renderer.extensions.has('KHR_parallel_shader_compile')) {
    // The library's own wait would compile once more what has been released meanwhile, and nobody would free that.
    const isCompiling = (program: object) => !(program as { isReady(): boolean }).isReady();
    while (!gl.isContextLost() && renderer.info.programs?.some(isCompiling)) {
      await new Promise(resolve => setTimeout(resolve, 8));
    }
    return;
  }
  // Here the graphics card's queue compiles them in their turn.
  await cardFinished();
}

/** Waits until the graphics card has done all that it has been asked for so far. */
async function cardFinished() {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const mark = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
  if (!mark) return;
  gl.flush();
  while (!gl.isContextLost() && gl.getSyncParameter(mark, gl.SYNC_STATUS) !== gl.SIGNALED) {
    await new Promise(resolve => setTimeout(resolve, 8));
  }
  gl.deleteSync(mark);
}

function renderQualityProfile(): RenderQualityProfile {
  const { lowSpec } = runtimeHardwareProfile;
  switch (normalizePerformanceQuality(fx.performanceQuality)) {
    case 'ultra':
      return { cap: 1.75, min: 0.85, budget: 7_800_000 };
    case 'high':
      return lowSpec ? { cap: 1.12, min: 0.66, budget: 3_600_000 } : { cap: 1.35, min: 0.72, budget: 5_200_000 };
    case 'balanced':
      return { cap: lowSpec ? 0.98 : 1.12, min: 0.62, budget: lowSpec ? 2_800_000 : 3_800_000 };
    default:
      return { cap: lowSpec ? 0.88 : 0.95, min: 0.52, budget: lowSpec ? 1_900_000 : 2_400_000 };
  }
}

/** The sharpest picture that quality, window and machine allow. */
function getRenderPixelRatio() {
  const deviceRatio = devicePixelRatio || 1;
  if (isDeepBackgroundMode()) return Math.min(deviceRatio, 0.3);
  const { cap, min, budget } = renderQualityProfile();
  const budgetCap = Math.sqrt(budget / Math.max(1, innerWidth * innerHeight));
  return Math.max(min, Math.min(deviceRatio, cap, budgetCap));
}

/** Takes the time of one animation frame and gives the smoothed estimate. Stalled and doubled frames don't count. */
function sampleDisplayRefreshHz(now: number) {
  const state = displayRefreshState;
  const time = Number.isFinite(now) ? now : performance.now();
  const gap = time - state.lastRafAt;
  const isFirst = !state.lastRafAt;
  state.lastRafAt = time;
  if (isFirst || gap < 4 || gap > 40) return state.stableHz;

  const { samples } = state;
  if (samples.length === MAX_REFRESH_SAMPLES) samples.shift();
  samples.push(gap);
  sortedRefreshSamples.fill(Infinity);
  for (let i = 0; i < samples.length; i++) sortedRefreshSamples[i] = samples[i];
  sortedRefreshSamples.sort();
  const median = sortedRefreshSamples[Math.floor(samples.length / 2)];

  state.hz = clampRange(1000 / Math.max(1, median), 48, 240);
  const jumped = Math.abs(state.hz - state.stableHz) > 18;
  state.stableHz = jumped ? state.hz : 0.9 * state.stableHz + 0.1 * state.hz;
  return state.stableHz;
}

/** Hz, measured from the frames so far. */
function estimatedDisplayRefreshHz() {
  return clampRange(displayRefreshState.stableHz, 48, 240);
}

/** Takes one frame's work time and its target rate (0 for the display's). */
function sampleAdaptiveFrameCost(costMs: number, targetFps?: number) {
  const load = adaptiveFrameLoad;
  if (Number.isFinite(costMs) && costMs >= 0) {
    const fps = Math.max(1, targetFps || estimatedDisplayRefreshHz());
    const budget = (1000 / fps) * FRAME_COST_SHARE;
    load.avgMs = load.avgMs ? 0.92 * load.avgMs + 0.08 * costMs : costMs;
    load.lastCostMs = costMs;
    load.lastTargetFps = fps;
    const change = load.avgMs > budget ? 0.7 : load.avgMs < 0.62 * budget ? -0.3 : -0.1;
    load.pressure = clampRange(load.pressure + change, 0, 8);
    load.level = load.pressure >= 4 ? 2 : load.pressure >= 2 ? 1 : 0;
  }
  return adaptiveFrameLoadSnapshot();
}

/** How hard the frames press on their time: `level` 0 fits, 2 is far too much. */
function adaptiveFrameLoadSnapshot() {
  const { avgMs, lastCostMs, lastTargetFps, pressure, level } = adaptiveFrameLoad;
  return {
    avgMs: roundTo(avgMs, 3),
    lastCostMs: roundTo(lastCostMs, 3),
    lastTargetFps: roundTo(lastTargetFps, 1),
    pressure: roundTo(pressure, 2),
    level,
  };
}

/** Opens the boost or extends it; a shorter hold never ends it sooner. */
function markRenderInteraction(label?: string, holdMs?: number) {
  if (isDeepBackgroundMode()) return;
  renderInteractionBoostUntil = Math.max(renderInteractionBoostUntil, performance.now() + (holdMs ?? 900));
  renderInteractionReason = label || renderInteractionReason || 'interaction';
}

/** Whether the user is doing something: motion then runs at its best and heavy work waits. */
function isRenderInteractionActive(now = performance.now()) {
  return now < renderInteractionBoostUntil;
}
