// Optional: a depth-estimation model replaces the guessed depth of the shown cover, in the background. Its runner is an
// optional library that works in a worker; the model comes from its hub when it's first wanted.

const DEPTH_RUNNER_FILE = 'depth-model-runner.js';
const DEPTH_RUNTIME_FILE = 'depth-model-runtime.wasm';
const DEPTH_MODEL = 'Xenova/depth-anything-small-hf';
const DEPTH_INPUT_SIDE = 160;
const DEPTH_FAILURE_PAUSE_MS = 120000;

/** The depth model, as its library gives it. */
type DepthPipeline = (image: string | HTMLCanvasElement) => Promise<{ depth: DepthMap }>;
type DepthMap = CanvasImageSource | { toCanvas(): HTMLCanvasElement };

/** Each failing cover would say it again: it's said once, and again when the user switches the model on. */
var aiDepthFailureTold = false;
/** A cover has got its depth from the model since that was last switched on. */
var aiDepthShown = false;

/** `token` is the value of `coverProcessToken` under which the cover was applied. */
function queueAIDepthForCover(
  cover: HTMLCanvasElement | null,
  map: ImageData | null,
  token: number,
  opts: CoverApplyOptions,
  cacheKey: string,
  force = false,
) {
  if (!fx.aiDepth || !cover || !map) return;
  if (!force && isHiddenForBackgroundOptimization()) return;
  const now = performance.now();
  if (now < aiDepthFailUntil || aiDepthBusy) return;
  if (!force && aiDepthLastRunAt && now - aiDepthLastRunAt < aiDepthMinGapMs) return;
  aiDepthLastRunAt = now;

  const isWanted = () => fx.aiDepth && token === coverProcessToken && coverApplyStillCurrent(opts);
  const run = async () => {
    if (!isWanted()) return;
    await yieldToIdle(force ? 900 : 2600);
    if (!isWanted()) return;
    const depth = await estimateAIDepth(cover, token);
    if (!depth || !isWanted()) return;
    setTextureImage(coverEdgeTex, mergeAIDepthIntoEdgeTexture(map, depth));
    setCoverDepthState(1, 1, 360);
    setCoverDepthCache(cacheKey, map, true);
    aiDepthShown = true;
    showToast('AI 深度已后台增强');
  };
  scheduleVisualApply(run, force ? 240 : 1800, force ? 1200 : 3000);
}

/** For when the user switches the model on or off: earlier failures no longer count, and neither does what it made. */
function applyAIDepthSetting() {
  if (fx.aiDepth) {
    aiDepthFailUntil = 0;
    aiDepthFailureTold = false;
    queueAIDepthForCurrentCover(true);
  } else if (aiDepthShown) {
    aiDepthShown = false;
    // The maps can't be told apart any more.
    coverDepthCache = Object.create(null);
    coverDepthCacheKeys = [];
    scheduleCoverResolutionReload();
  }
}

function queueAIDepthForCurrentCover(force?: boolean) {
  const cover = coverTex.image;
  const map = coverEdgeTex.image;
  // A depth that is still fading out belongs to the neutral map, which has nothing to merge into.
  if (!cover || !(map instanceof ImageData) || !uniforms.uHasCover.value || !uniforms.uHasDepth.value) return;
  queueAIDepthForCover(cover, map, coverProcessToken, {}, '', force);
}

async function ensureAIDepthPipeline(): Promise<DepthPipeline | null> {
  if (aiDepthReady) return aiDepthPipeline;
  if (aiDepthBusy) return null;
  aiDepthBusy = true;
  showAIDepthChip('加载 AI 深度模型 (首次需下载 50MB)…');
  try {
    aiDepthPipeline = await loadDepthModel();
    aiDepthReady = true;
    return aiDepthPipeline;
  } catch (error) {
    console.warn('AI depth pipeline failed:', error);
    if (!aiDepthFailureTold) showToast('AI 深度模型无法加载，请检查网络；封面保持原有景深');
    aiDepthFailureTold = true;
    return null;
  } finally {
    aiDepthBusy = false;
  }
}

async function loadDepthModel(): Promise<DepthPipeline> {
  const [runner, runtime] = await Promise.all(
    [DEPTH_RUNNER_FILE, DEPTH_RUNTIME_FILE].map(name => fetchVerifiedFile(RUNTIME_PACKAGE_BASE + name)),
  );
  const worker = new Worker(runner, { type: 'module' });
  const ask = (request: object) =>
    new Promise<any>((resolve, reject) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => ('error' in data ? reject(data.error) : resolve(data.result));
      worker.onerror = reject;
      worker.postMessage(request, [port2]);
    });
  try {
    await ask({ load: DEPTH_MODEL, runtime });
  } catch (error) {
    worker.terminate();
    throw error;
  } finally {
    URL.revokeObjectURL(runner);
    URL.revokeObjectURL(runtime);
  }
  return async image => ({ depth: await ask({ image }) });
}

async function estimateAIDepth(cover: HTMLCanvasElement, token: number): Promise<CanvasImageSource | null> {
  if (!fx.aiDepth || performance.now() < aiDepthFailUntil) return null;
  showAIDepthChip('后台增强封面深度…');
  try {
    const pipeline = await ensureAIDepthPipeline();
    if (!pipeline || token !== coverProcessToken) return null;
    const { depth } = await pipeline(encodeDepthInput(makeAIDepthInputCanvas(cover)));
    if (token !== coverProcessToken) return null;
    return 'toCanvas' in depth ? depth.toCanvas() : depth;
  } catch (error) {
    console.warn('AI depth estimation failed:', error);
    aiDepthFailUntil = performance.now() + DEPTH_FAILURE_PAUSE_MS;
    return null;
  } finally {
    hideAIDepthChip();
  }
}

function makeAIDepthInputCanvas(cover: HTMLCanvasElement): HTMLCanvasElement {
  try {
    return makeSquareCoverCanvas(cover, DEPTH_INPUT_SIDE);
  } catch {
    return cover;
  }
}

function encodeDepthInput(canvas: HTMLCanvasElement): string | HTMLCanvasElement {
  try {
    return canvas.toDataURL('image/jpeg', 0.82);
  } catch {
    return canvas;
  }
}

/** Writes the estimated depth, stretched to its full range, into the map's red channel. */
function mergeAIDepthIntoEdgeTexture(map: ImageData, depth: CanvasImageSource): ImageData {
  const { width, height, data } = map;
  const estimate = readScaledPixels(depth, width, height).data;
  const values = new Float32Array(width * height);
  let low = 1;
  let high = 0;
  let centre = 0;
  let centreCount = 0;
  let border = 0;
  let borderCount = 0;
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      const value = pixelLuminance(estimate, i);
      values[i] = value;
      if (value < low) low = value;
      if (value > high) high = value;
      const r = Math.hypot(x / (width - 1) - 0.5, y / (height - 1) - 0.5);
      if (r < 0.22) {
        centre += value;
        centreCount++;
      } else if (r > 0.46) {
        border += value;
        borderCount++;
      }
    }
  }
  // Models differ in what is white: the middle of a cover counts as near. Averages of equal values differ by a hair.
  const inverted = border / Math.max(1, borderCount) - centre / Math.max(1, centreCount) > 1e-6;
  const range = Math.max(0.001, high - low);
  for (let i = 0; i < values.length; i++) {
    const near = (values[i] - low) / range;
    data[i * 4] = Math.round(255 * (inverted ? 1 - near : near));
  }
  return map;
}

function showAIDepthChip(text = 'AI 深度估计…') {
  const label = document.getElementById('ai-depth-text');
  if (label) label.textContent = text;
  document.getElementById('ai-depth-chip')?.classList.add('show');
}

function hideAIDepthChip() {
  document.getElementById('ai-depth-chip')?.classList.remove('show');
}
