// The lyric text as a mask: white glyphs whose alpha the materials read. Row masks are drawn at full size and then
// brought down to a width that the screen and the machine can use.

/** What the machine can bear. */
type LyricHardwareClass = 'high' | 'balanced' | 'low';

/** Decides how large the textures of lyrics may be, and how many of them are kept. */
function lyricHardwareClass(): LyricHardwareClass {
  if (runtimeHardwareProfile?.lowSpec) return 'low';
  return runtimeHardwareProfile?.balancedSpec ? 'balanced' : 'high';
}

/** Draws the text at its full size. */
function makeLyricMask(
  input?: string | StageLyricPayloadDraft | null,
  layoutOverride?: LyricLayoutOverride | null,
): LyricMaskMetrics {
  return drawLyricMask(measureLyricMaskLayout(input, layoutOverride));
}

/** Draws the text no wider than a row's budget. The logical measures are those of its full size. */
function makeCompactLyricMask(
  input?: string | StageLyricPayloadDraft | null,
  layoutOverride?: LyricLayoutOverride | null,
): LyricMaskMetrics {
  const layout = measureLyricMaskLayout(input, layoutOverride);
  const scale = lyricRowRasterScale(layout.canvasWidth);
  const mask = drawLyricMask(layout, scale);
  noteLogicalLyricMetrics(mask);
  if (scale < 1) shrinkLyricMaskMetrics(mask, mask.texture!.image as HTMLCanvasElement, scale);
  return mask;
}

function drawLyricMask(layout: LyricMaskLayout, scale = 1): LyricMaskMetrics {
  const { canvasWidth, canvasHeight, lines, entries, fontSize } = layout;
  const stoneSeed = lyricMaskStoneSeed(lines, entries, fontSize);
  const ctx = makeLyricCanvas(Math.round(canvasWidth * scale), Math.round(canvasHeight * scale));
  ctx.scale(scale, scale);
  drawLyricMaskText(ctx, layout, canvasWidth, canvasHeight, layout.lineY0, stoneSeed);
  return { ...lyricMaskLayoutMetricsFromLayout(layout), texture: makeLyricCanvasTexture(ctx.canvas), stoneSeed };
}

/** Draws a block's lines, worn and faded as the settings want them. */
function drawLyricMaskText(
  ctx: CanvasRenderingContext2D,
  block: LyricTextBlock,
  width: number,
  height: number,
  firstBaseline: number,
  stoneSeed: number,
): void {
  drawLyricLines(ctx, block, width / 2, firstBaseline, (text, fontSize, entry) => {
    ctx.globalAlpha = entry?.alpha ?? 1;
    lyricFillText(ctx, text, 0, 0, fontSize);
  });
  applyStonePrintTexture(ctx, width, height, block.fontSize, lyricSeededRandom(stoneSeed));
  applyLyricVerticalEdgeFade(ctx, width, height, 0.74 * lyricEdgeFadeValue(), block.activeLine, block.lines.length);
}

/** What the first layout said stays known, however often the raster changes. */
function noteLogicalLyricMetrics(mask: LyricMaskMetrics, width = mask.width, height = mask.height): void {
  mask.logicalWidth = positiveNumber(mask.logicalWidth) ?? width;
  mask.logicalHeight = positiveNumber(mask.logicalHeight) ?? height;
  mask.logicalFontSize = positiveNumber(mask.logicalFontSize) ?? (mask.fontSize || 128);
  mask.logicalLineHeight = positiveNumber(mask.logicalLineHeight) ?? (mask.lineHeight || mask.logicalFontSize * 1.08);
  if (!Number.isFinite(mask.logicalLineY0)) mask.logicalLineY0 = mask.lineY0 || 0;
  mask.logicalTextWidth = positiveNumber(mask.logicalTextWidth) ?? (mask.textWidth || width);
  mask.logicalActiveTextWidth =
    positiveNumber(mask.logicalActiveTextWidth) ?? (mask.activeTextWidth || mask.logicalTextWidth);
  mask.logicalTextHeight = positiveNumber(mask.logicalTextHeight) ?? (mask.textHeight || mask.logicalFontSize);
}

function shrinkLyricMaskMetrics(mask: LyricMaskMetrics, raster: HTMLCanvasElement, scale: number): void {
  mask.width = raster.width;
  mask.height = raster.height;
  for (const key of ['textWidth', 'activeTextWidth', 'textHeight', 'fontSize', 'lineHeight', 'lineY0'] as const) {
    mask[key] *= scale;
  }
  mask.rasterScale = (mask.rasterScale ?? 1) * scale;
}

/** By how much a raster of that width shrinks to its budget. */
function lyricRowRasterScale(width: number): number {
  const budget = lyricRowTextureWidthBudget();
  return width <= budget + 8 ? 1 : budget / width;
}

/** How wide a row's raster may be: about as wide as the drawing surface. */
function lyricRowTextureWidthBudget(): number {
  const cap = { high: 3072, balanced: 1536, low: 1024 }[lyricHardwareClass()];
  const budget = Math.ceil(clampRange(lyricSurfaceWidth(), 1024, 3072) / 64) * 64;
  return Math.max(768, Math.min(budget, cap, renderer.capabilities.maxTextureSize || budget));
}

/** Width of the drawing surface in device pixels. */
function lyricSurfaceWidth(): number {
  return renderer.domElement.width || Math.max(1, innerWidth || 1280) * Math.max(1, devicePixelRatio || 1);
}
