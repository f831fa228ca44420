// What all lyric rasters are drawn with: canvases, lines of text, blurs, fades, the seeds of the stone print, textures.

/** How lines of text stand on a raster. */
interface LyricTextBlock {
  lines: string[];
  entries: StageLyricEntry[];
  activeLine: number;
  fontSize: number;
  lineHeight: number;
  fitScaleX: number;
}

// Where shapes are drawn and blurred before they go on a raster. Just as large as needed: a blur takes the whole canvas.
var lyricShapeLayer = makeLyricCanvas(1, 1);
var lyricSoftLayer = makeLyricCanvas(1, 1);

/** The context of a new canvas, set up for text that is centred on its anchor. */
function makeLyricCanvas(width: number, height: number): CanvasRenderingContext2D {
  const ctx = textureContext(document.createElement('canvas'));
  sizeLyricCanvas(ctx, width, height);
  return ctx;
}

function sizeLyricCanvas(ctx: CanvasRenderingContext2D, width: number, height: number): void {
  ctx.canvas.width = Math.max(1, width);
  ctx.canvas.height = Math.max(1, height);
  ctx.textAlign = 'center';
  ctx.lineJoin = ctx.lineCap = 'round';
  ctx.miterLimit = 2;
  ctx.fillStyle = ctx.strokeStyle = '#fff';
}

function clearLyricLayer(layer: CanvasRenderingContext2D, width: number, height: number): void {
  if (layer.canvas.width === width && layer.canvas.height === height) layer.clearRect(0, 0, width, height);
  else sizeLyricCanvas(layer, width, height);
}

/** Calls `draw` for each line, with the line's font set and the origin in the middle of its baseline. */
function drawLyricLines(
  ctx: CanvasRenderingContext2D,
  block: LyricTextBlock,
  x: number,
  firstBaseline: number,
  draw: (text: string, fontSize: number, entry?: StageLyricEntry) => void,
): void {
  block.lines.forEach((text, i) => {
    const entry = block.entries.at(i);
    const fontSize = block.fontSize * (entry?.scale || 1);
    ctx.save();
    ctx.font = lyricFontCss(fontSize, lyricEntryWeight(entry));
    ctx.translate(x, firstBaseline + (i + lyricEntryLineOffset(entry)) * block.lineHeight);
    ctx.scale(block.fitScaleX, 1);
    draw(text, fontSize, entry);
    ctx.restore();
  });
}

/**
 * Draws a line of text under a Gaussian blur, with the context's font, colour, alpha and place. Each of `paints` (its
 * outline, its fill) is blurred as a whole. Soft shapes need few pixels: they are made on a smaller canvas, which is then
 * enlarged.
 */
function drawLyricBlurred(
  ctx: CanvasRenderingContext2D,
  blur: number,
  text: string,
  fontSize: number,
  ...paints: ((layer: CanvasRenderingContext2D) => void)[]
): void {
  const shrink = clampRange(blur / 2, 1, 4);
  const { left, top, width, height } = lyricBlurBox(ctx, blur, text, fontSize, shrink);
  if (width <= 0 || height <= 0) return;
  const shape = lyricShapeLayer;
  const soft = lyricSoftLayer;
  clearLyricLayer(soft, width, height);
  soft.save();
  soft.globalCompositeOperation = ctx.globalCompositeOperation;
  soft.globalAlpha = ctx.globalAlpha;
  // Every browser blurs shadows, not all have filters. The sharp shapes themselves stay off the canvas.
  soft.shadowColor = ctx.strokeStyle as string;
  soft.shadowBlur = (2 * blur) / shrink;
  soft.shadowOffsetX = 2 * width;
  for (const paint of paints) {
    clearLyricLayer(shape, width, height);
    shape.save();
    shape.translate(-left, -top);
    shape.scale(1 / shrink, 1 / shrink);
    const { a, b, c, d, e, f } = ctx.getTransform();
    shape.transform(a, b, c, d, e, f);
    shape.font = ctx.font;
    shape.lineWidth = ctx.lineWidth;
    paint(shape);
    shape.restore();
    soft.drawImage(shape.canvas, -2 * width, 0);
  }
  soft.restore();

  ctx.save();
  ctx.resetTransform();
  ctx.globalAlpha = 1;
  ctx.drawImage(soft.canvas, left * shrink, top * shrink, width * shrink, height * shrink);
  ctx.restore();
}

/** What a line and its blur can reach of the canvas, in px of the smaller one: less is quicker to blur. */
function lyricBlurBox(ctx: CanvasRenderingContext2D, blur: number, text: string, fontSize: number, shrink: number) {
  const { a, d, e, f } = ctx.getTransform();
  const { actualBoundingBoxAscent: above, actualBoundingBoxDescent: below } = ctx.measureText(text);
  const margin = 3 * blur + ctx.lineWidth + 2;
  const reach = (lyricMeasureText(ctx, text, fontSize) / 2) * a + margin;
  const left = Math.max(0, Math.floor((e - reach) / shrink));
  const top = Math.max(0, Math.floor((f - above * d - margin) / shrink));
  const right = Math.ceil(Math.min(ctx.canvas.width, e + reach) / shrink);
  const bottom = Math.ceil(Math.min(ctx.canvas.height, f + below * d + margin) / shrink);
  return { left, top, width: right - left, height: bottom - top };
}

/** Fades the first and last lines of a block towards the edges of its raster. */
function applyLyricVerticalEdgeFade(
  ctx: CanvasRenderingContext2D,
  width: number,
  height: number,
  strength: number,
  activeLine: number,
  lineCount: number,
): void {
  const s = clamp01(Number(strength) || 0);
  if (!s || lineCount < 2) return;
  const top = 0.08 + 0.16 * s;
  const bottom = Math.min(0.28, 0.08 + 0.18 * s);
  const inner = activeLine > 0 && activeLine < lineCount - 1 ? 0.018 * s : 0;
  const edge = Number((0.34 + 0.2 * s).toFixed(3));
  fadeLyricRaster(ctx, width, height, true, [
    [0, 0],
    [0.45 * top, edge],
    [top + inner, 1],
    [1 - bottom - inner, 1],
    [1 - 0.45 * bottom, edge],
    [1, 0],
  ]);
}

/** Multiplies the raster's alpha by a gradient, given as positions and alphas: 0 at both ends and 1 in the middle. */
function fadeLyricRaster(
  ctx: CanvasRenderingContext2D,
  width: number,
  height: number,
  downwards: boolean,
  stops: [number, number][],
): void {
  const length = downwards ? height : width;
  const gradient = ctx.createLinearGradient(0, 0, downwards ? 0 : length, downwards ? length : 0);
  for (const [position, alpha] of stops) gradient.addColorStop(position, `rgba(0,0,0,${1 - alpha})`);
  const whole = stops.filter(([, alpha]) => alpha === 1).map(([position]) => position * length);
  const first = Math.ceil(whole[0]);
  const last = Math.floor(whole.at(-1)!);
  ctx.save();
  // Takes away what the gradient leaves open, and only there: to keep what it covers, canvases need another layer.
  ctx.globalCompositeOperation = 'destination-out';
  ctx.fillStyle = gradient;
  if (downwards) {
    ctx.fillRect(0, 0, width, first);
    ctx.fillRect(0, last, width, height - last);
  } else {
    ctx.fillRect(0, 0, first, height);
    ctx.fillRect(last, 0, width - last, height);
  }
  ctx.restore();
}

/** A texture that is freed with the lyric mesh that shows it. Only its alpha counts. */
function makeLyricCanvasTexture(canvas: HTMLCanvasElement): THREE.CanvasTexture<HTMLCanvasElement> {
  const texture = new THREE.CanvasTexture(canvas);
  texture.minFilter = texture.magFilter = THREE.LinearFilter;
  texture.generateMipmaps = false;
  texture.anisotropy = Math.min(8, renderer.capabilities.getMaxAnisotropy() || 1);
  // As canvases store it: nothing to convert on the way to the graphics card.
  texture.premultiplyAlpha = true;
  texture.flipY = false;
  texture.userData.__vorlaneLyricOwned = true;
  return texture;
}

/** The seed that gives equal lines the same stone print at every redraw. */
function lyricMaskStoneSeed(lines: string[], entries: StageLyricEntry[], fontSize: number): number {
  const rows = entries.map(entry => {
    const kind = entry.translationLine ? 't' : 'p';
    return `${kind}:${lyricEntryWeight(entry)}:${Math.round((entry.scale || 1) * 1000)}|`;
  });
  return lyricStableHash(`${lines.join('\u241e')}|${Math.round(fontSize) || 0}|${rows.join('')}`);
}

/** FNV-1a over the text's UTF-16 units. */
function lyricStableHash(text?: string | null): number {
  const source = text ?? '';
  let hash = 2166136261;
  for (let i = 0; i < source.length; i++) hash = Math.imul(hash ^ source.charCodeAt(i), 16777619);
  return hash >>> 0;
}

/** Mulberry32: numbers from 0 up to 1, the same ones for the same seed. */
function lyricSeededRandom(seed: number): () => number {
  let state = seed >>> 0 || 0x6d2b79f5;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let z = Math.imul(state ^ (state >>> 15), state | 1);
    z ^= z + Math.imul(z ^ (z >>> 7), z | 61);
    return ((z ^ (z >>> 14)) >>> 0) / 2 ** 32;
  };
}
