// The relief behind a cover: a map of depth (red), edges (green), foreground (blue) and luminance (alpha), and the cache
// of the maps built last. They are raw pixels, since a canvas loses the colours of transparent ones.

const COVER_DEPTH_SIDE = 256;
const COVER_DEPTH_BLUR_RADIUS = 4;
const COVER_DEPTH_CACHE_MAX = 18;

/** The cover's relief, guessed from its light and its middle. */
function buildEdgeAndDepth(cover: CanvasImageSource): ImageData {
  const side = COVER_DEPTH_SIDE;
  const last = side - 1;
  const map = readScaledPixels(cover, side, side);
  const { data } = map;
  const luminance = new Float32Array(side * side);
  for (let i = 0; i < luminance.length; i++) luminance[i] = pixelLuminance(data, i);
  const rows = blurLines(luminance, 1, side);
  const soft = blurLines(rows, side, 1);

  for (let y = 0, i = 0; y < side; y++) {
    const cy = (y / last - 0.5) * 2;
    for (let x = 0; x < side; x++, i++) {
      const cx = (x / last - 0.5) * 2;
      let edge = 0;
      if (x > 0 && y > 0 && x < last && y < last) {
        const above = i - side;
        const below = i + side;
        const across =
          soft[above + 1] + 2 * soft[i + 1] + soft[below + 1] - soft[above - 1] - 2 * soft[i - 1] - soft[below - 1];
        const down =
          soft[below - 1] + 2 * soft[below] + soft[below + 1] - soft[above - 1] - 2 * soft[above] - soft[above + 1];
        edge = Math.min(1, 1.4 * Math.sqrt(across * across + down * down));
      }
      const centre = 1 - Math.min(1, 0.75 * Math.sqrt(cx * cx + cy * cy));
      const depth = Math.min(1, 0.45 * soft[i] + 0.55 * centre);
      const at = i * 4;
      data[at] = Math.round(255 * depth);
      data[at + 1] = Math.round(255 * edge);
      data[at + 2] = Math.round(255 * Math.min(1, 0.6 * depth + 0.5 * edge));
      data[at + 3] = Math.round(255 * luminance[i]);
    }
  }
  return map;
}

/** The picture's pixels at another size. */
function readScaledPixels(image: CanvasImageSource, width: number, height: number): ImageData {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!;
  ctx.drawImage(image, 0, 0, width, height);
  return ctx.getImageData(0, 0, width, height);
}

/** 0..1. */
function pixelLuminance(data: Uint8ClampedArray, pixel: number): number {
  const at = pixel * 4;
  return (0.299 * data[at] + 0.587 * data[at + 1] + 0.114 * data[at + 2]) / 255;
}

/**
 * A box blur in one direction: `step` leads along a line, `lineStep` to the next line. Beyond the border, the border
 * pixel counts.
 */
function blurLines(from: Float32Array, step: number, lineStep: number): Float32Array {
  const last = COVER_DEPTH_SIDE - 1;
  const radius = COVER_DEPTH_BLUR_RADIUS;
  const to = new Float32Array(from.length);
  for (let line = 0; line <= last; line++) {
    const base = line * lineStep;
    let sum = from[base] * radius;
    for (let k = 0; k <= radius; k++) sum += from[base + k * step];
    for (let k = 0; k <= last; k++) {
      to[base + k * step] = sum / (2 * radius + 1);
      sum += from[base + Math.min(last, k + radius + 1) * step] - from[base + Math.max(0, k - radius) * step];
    }
  }
  return to;
}

/** The key's length and its 32-bit FNV-1a hash. */
function coverDepthCacheId(key: string): string {
  if (!key) return '';
  let hash = 0x811c9dc5;
  for (let i = 0; i < key.length; i++) hash = Math.imul(hash ^ key.charCodeAt(i), 0x01000193);
  return `${key.length}:${(hash >>> 0).toString(36)}`;
}

/** Marks the relief as just used. */
function getCoverDepthCache(key: string) {
  const id = coverDepthCacheId(key);
  const entry = id && coverDepthCache[id];
  if (!entry) return null;
  markCoverDepthUsed(id);
  return entry;
}

/** `ai` says that the model has improved it. */
function setCoverDepthCache(key: string, map: ImageData | null, ai: boolean) {
  const id = coverDepthCacheId(key);
  if (!id || !map) return;
  coverDepthCache[id] = { canvas: map, ai };
  markCoverDepthUsed(id);
  while (coverDepthCacheKeys.length > COVER_DEPTH_CACHE_MAX) delete coverDepthCache[coverDepthCacheKeys.shift()!];
}

function markCoverDepthUsed(id: string) {
  const at = coverDepthCacheKeys.indexOf(id);
  if (at >= 0) coverDepthCacheKeys.splice(at, 1);
  coverDepthCacheKeys.push(id);
}
