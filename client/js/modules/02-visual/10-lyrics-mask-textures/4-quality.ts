// Sharper redraws of row masks, at two to four times the row's raster and within a memory budget.

const MEBIBYTE = 1024 * 1024;

/** What a redraw would be, to judge whether it's worth it. */
interface LyricQualityTarget {
  tier: number;
  /** Raster px a logical px. */
  scale: number;
  width: number;
  height: number;
  bytes: number;
  logicalWidth: number;
  logicalHeight: number;
}

interface LyricQualityRaster {
  texture: THREE.CanvasTexture<HTMLCanvasElement>;
  tier: number;
  width: number;
  height: number;
  bytes: number;
  key: string;
}

/** How sharp the user wants lyrics, 1 to 4; at 1, the rows' own rasters do. */
function lyricTextureClarityScale(): number {
  return normalizeLyricTextureClarity(fx.lyricTextureClarity);
}

/** 1 to 4; 1 is the row's own raster. */
function lyricQualityTier(value: number): number {
  return clampRange(Math.round(value) || 1, 1, 4);
}

/** Memory for all sharper rasters together. */
function lyricQualityPoolBudgetBytes(tier: number): number {
  const mebibytes = { high: 64, balanced: 48, low: 32 }[lyricHardwareClass()];
  return (lyricQualityTier(tier) - 1) * mebibytes * MEBIBYTE;
}

/** Rows that may be sharper at a time. */
function lyricQualityMaxResidentRows(): number {
  return { high: 8, balanced: 6, low: 4 }[lyricHardwareClass()];
}

/** What a redraw at that tier would be, or null when it gains nothing. */
function lyricQualityTargetMetrics(mask: LyricMaskMetrics | null | undefined, tier: number): LyricQualityTarget | null {
  tier = lyricQualityTier(tier);
  if (!mask || tier === 1) return null;
  const logicalWidth = Math.max(1, mask.logicalWidth || mask.width || 1);
  const logicalHeight = Math.max(1, mask.logicalHeight || mask.height || 1);
  const baseWidth = Math.max(1, mask.width || logicalWidth);
  const targetAt = (scale: number): LyricQualityTarget => {
    const width = Math.max(1, Math.floor(logicalWidth * scale));
    const height = Math.max(1, Math.floor(logicalHeight * scale));
    return { tier, scale, width, height, bytes: Math.ceil(width * height * 8.8), logicalWidth, logicalHeight };
  };

  const largestScale = lyricLargestRasterSide() / Math.max(logicalWidth, logicalHeight);
  let target = targetAt(Math.min((baseWidth / logicalWidth) * tier, largestScale));
  const cap = Math.min(64 * MEBIBYTE, 0.55 * lyricQualityPoolBudgetBytes(tier));
  if (target.bytes > cap) target = targetAt(target.scale * Math.sqrt(cap / target.bytes));
  const isLarger = target.width > baseWidth + 8 && target.height > (mask.height || logicalHeight) + 4;
  return isLarger ? target : null;
}

/** Tells whether two rasters of a row would be the same. */
function lyricQualityRasterKey(target: Pick<LyricQualityTarget, 'tier' | 'width' | 'height'>, stoneSeed = 0): string {
  return `${target.tier}x|${target.width}x${target.height}|${stoneSeed}`;
}

/** The row's text, drawn again in the same frame with more pixels. */
function makeLyricQualityTexture(mask: LyricMaskMetrics | null | undefined, tier: number): LyricQualityRaster | null {
  const target = lyricQualityTargetMetrics(mask, tier);
  if (!mask || !target) return null;
  const { width, height, bytes, scale, logicalWidth, logicalHeight } = target;
  const rasterScale = mask.rasterScale || 1;
  const lines = mask.lines?.length ? mask.lines : [''];
  const entries = mask.entries ?? [];
  const fontSize = mask.logicalFontSize || (mask.fontSize || 128) / rasterScale;
  const block: LyricTextBlock = {
    lines,
    entries,
    fontSize,
    lineHeight: mask.logicalLineHeight || mask.lineHeight / rasterScale,
    fitScaleX: mask.fitScaleX || 1,
    activeLine: clampRange(mask.activeLine || 0, 0, lines.length - 1),
  };
  const firstBaseline = mask.logicalLineY0 ?? mask.lineY0 / rasterScale;
  const stoneSeed = mask.stoneSeed ?? lyricMaskStoneSeed(lines, entries, fontSize);

  const ctx = makeLyricCanvas(width, height);
  ctx.scale(scale, scale);
  drawLyricMaskText(ctx, block, logicalWidth, logicalHeight, firstBaseline, stoneSeed);
  return {
    texture: makeLyricCanvasTexture(ctx.canvas),
    tier: target.tier,
    width,
    height,
    bytes,
    key: lyricQualityRasterKey(target, stoneSeed),
  };
}
