// Lyrics on a canvas: the font in force with its weight, spacing and line height, and text that is measured just as it is
// drawn. Widths of single characters are kept in `lyricTextMeasureCache`.

const LYRIC_MEASURED_FONTS = 64;
const LYRIC_MEASURED_CHARACTERS = 512;

/** Widths by font, then by character. */
var lyricTextMeasureCache = new Map<string, Map<string, number>>();
var lyricTextMeasureWarmupTimer = 0;

// ---- The font in force ----

/** For a canvas's `font`. */
function lyricFontCss(fontSize: number, weight?: number): string {
  return `${roundedLyricWeight(weight) || lyricFontWeightValue()} ${fontSize}px ${lyricFontStackForKey(fx.lyricFont)}`;
}

/** 500 to 900; what the browser draws may be heavier than asked. */
function lyricFontWeightValue(): number {
  const stone = normalizeLyricFontKey(fx.lyricFont) === 'stone-song';
  return (!stone && roundedLyricWeight(fx.lyricWeight)) || 900;
}

/** 0 for no weight. */
function roundedLyricWeight(weight?: number): number {
  const given = Number(weight) || 0;
  return given && 50 * Math.round(clampRange(given, 500, 900) / 50);
}

function lyricLetterSpacingPx(fontSize: number): number {
  return clampRange(Number(fx.lyricLetterSpacing) || 0, -0.04, 0.18) * Math.max(1, fontSize);
}

/** Line height in font sizes. */
function lyricLineHeightFactor(): number {
  return clampRange(Number(fx.lyricLineHeight) || 1, 0.72, 1.8);
}

// ---- Measuring ----

/** The width in the canvas's font, spaced as lyrics of that size. */
function lyricMeasureText(ctx: CanvasRenderingContext2D, text: string, fontSize: number): number {
  return measureTextWithLetterSpacing(ctx, text, lyricLetterSpacingPx(fontSize));
}

/** In the lyrics' own font, whatever the canvas was set to. */
function lyricMeasureTextAtSize(
  ctx: CanvasRenderingContext2D,
  text: string,
  fontSize: number,
  weight?: number,
): number {
  const { font } = ctx;
  ctx.font = lyricFontCss(fontSize, weight);
  const width = lyricMeasureText(ctx, text, fontSize);
  ctx.font = font;
  return width;
}

function measureTextWithLetterSpacing(ctx: CanvasRenderingContext2D, text: string, spacing: number): number {
  const gap = Number(spacing) || 0;
  if (!gap || text.length < 2) return ctx.measureText(text).width;
  const characters = [...text];
  let width = unkernedTextWidth(ctx, text, characters.length);
  if (!Number.isFinite(width)) {
    width = 0;
    for (const character of characters) width += lyricMeasuredCharacterWidth(ctx, character);
  }
  return Math.max(1, width + gap * (characters.length - 1));
}

/** The sum of the characters' widths in one measurement; NaN where the canvas can't turn kerning and ligatures off. */
function unkernedTextWidth(ctx: CanvasRenderingContext2D, text: string, count: number): number {
  const { fontKerning, letterSpacing } = ctx;
  if (fontKerning === undefined || letterSpacing === undefined) return NaN;
  try {
    ctx.fontKerning = 'none';
    // Spaced text has no ligatures.
    ctx.letterSpacing = '0.001px';
    return ctx.measureText(text).width - 0.001 * count;
  } finally {
    ctx.fontKerning = fontKerning;
    ctx.letterSpacing = letterSpacing;
  }
}

function lyricMeasuredCharacterWidth(ctx: CanvasRenderingContext2D, character: string): number {
  let widths = lyricTextMeasureCache.get(ctx.font);
  if (!widths) {
    widths = new Map();
    setInBoundedMap(lyricTextMeasureCache, ctx.font, widths, LYRIC_MEASURED_FONTS);
  }
  let width = widths.get(character);
  if (width === undefined) {
    width = ctx.measureText(character).width;
    setInBoundedMap(widths, character, width, LYRIC_MEASURED_CHARACTERS);
  }
  return width;
}

/** Adds a new entry; a full map loses its oldest one. */
function setInBoundedMap<K, V>(map: Map<K, V>, key: K, value: V, max: number): void {
  if (map.size >= max) map.delete(map.keys().next().value!);
  map.set(key, value);
}

/** For when a font's file has arrived. */
function clearLyricTextMeasureCache(): void {
  lyricTextMeasureCache = new Map();
}

// ---- Drawing ----

/** With the lyrics' letter spacing; the canvas's font has to be set. */
function lyricFillText(ctx: CanvasRenderingContext2D, text: string, x: number, y: number, fontSize: number): void {
  drawTextWithLetterSpacing(ctx, text, x, y, lyricLetterSpacingPx(fontSize));
}

/** As `lyricFillText`, outlines only. */
function lyricStrokeText(ctx: CanvasRenderingContext2D, text: string, x: number, y: number, fontSize: number): void {
  drawTextWithLetterSpacing(ctx, text, x, y, lyricLetterSpacingPx(fontSize), true);
}

function drawTextWithLetterSpacing(
  ctx: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  spacing: number,
  stroke = false,
): void {
  const gap = Number(spacing) || 0;
  const draw = (part: string, at: number) => (stroke ? ctx.strokeText(part, at, y) : ctx.fillText(part, at, y));
  if (!gap || text.length < 2) {
    draw(text, x);
    return;
  }
  const { textAlign } = ctx;
  let cursor = x;
  if (textAlign === 'center') cursor -= measureTextWithLetterSpacing(ctx, text, gap) / 2;
  else if (textAlign === 'right' || textAlign === 'end') cursor -= measureTextWithLetterSpacing(ctx, text, gap);
  ctx.textAlign = 'left';
  for (const character of text) {
    draw(character, cursor);
    cursor += lyricMeasuredCharacterWidth(ctx, character) + gap;
  }
  ctx.textAlign = textAlign;
}

// ---- Warm-up ----

/** Has the font loaded and shaped in an idle moment, before the first lyrics need it. */
function scheduleLyricTextMeasureWarmup(delay = 0): void {
  clearTimeout(lyricTextMeasureWarmupTimer);
  lyricTextMeasureWarmupTimer = setTimeout(
    () => {
      if (hasIdleCallbacks()) requestIdleCallback(warmLyricTextMeasureCache, { timeout: 800 });
      else warmLyricTextMeasureCache();
    },
    Math.max(0, Number(delay) || 0),
  );
}

function warmLyricTextMeasureCache(): void {
  lyricMeasureTextAtSize(makeLyricCanvas(1, 1), '歌词 Lyrics 0123456789', 128);
}

document.fonts?.addEventListener('loadingdone', () => {
  clearLyricTextMeasureCache();
  scheduleLyricTextMeasureWarmup(0);
});
scheduleLyricTextMeasureWarmup(120);
