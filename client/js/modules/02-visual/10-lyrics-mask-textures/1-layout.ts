// How the lines of a payload lie on their raster: its size, one font size for all, the baselines and the span that the
// karaoke fill sweeps across. A build measures one line a step, so that long payloads can be spread over idle time.

/** The usual raster width in px, which lines are fitted to. */
const LYRIC_RASTER_WIDTH = 2048;
const LYRIC_RASTER_MAX_WIDTH = 6144;
/** Lines are measured once at this size, which is also the largest that fitting gives. */
const LYRIC_MEASURE_SIZE = 128;

/** Measures to keep instead of fitting the text, so that all rows have letters of one size. */
interface LyricLayoutOverride {
  fontSize?: number;
  lineHeight?: number;
}

/** Where everything lies on a raster, in px. */
interface LyricMaskLayout {
  payload: StageLyricPayload;
  entries: StageLyricEntry[];
  lines: string[];
  activeLine: number;
  canvasWidth: number;
  canvasHeight: number;
  fontSize: number;
  lineHeight: number;
  /** Horizontal squeeze of lines that even the widest raster can't take. */
  fitScaleX: number;
  textWidth: number;
  activeTextWidth: number;
  textHeight: number;
  lineY0: number;
  textMin: number;
  textMax: number;
}

/** A layout under way, one line a step. */
interface LyricMaskLayoutBuild {
  payload: StageLyricPayload;
  layoutOverride: LyricLayoutOverride;
  /** The width that lines are fitted to, and the widest that a raster may become. */
  baseCanvasW: number;
  maxCanvasW: number;
  entries: StageLyricEntry[];
  lines: string[];
  activeLine: number;
  canvasHeight: number;
  ctx: CanvasRenderingContext2D;
  /** How many lines the raster is laid out for. */
  maxLines: number;
  /** NaN where the font size follows from the lines. */
  lockedFontSize: number;
  /** The lines that must fit; the others may stick out. */
  fitMeasureIndexes: number[];
  /** The font size at which each line is measured once, and the widths there. */
  layoutMeasureBaseSize: number;
  layoutBaseWidthCache: Map<string, number>;
  measureCursor: number;
  completedPhases: number;
  totalPhases: number;
  lastPhase: string;
  result: LyricMaskLayout | null;
  done: boolean;
}

/** The whole layout at once. */
function measureLyricMaskLayout(
  input?: string | StageLyricPayloadDraft | null,
  layoutOverride?: LyricLayoutOverride | null,
): LyricMaskLayout {
  const state = beginLyricMaskLayoutBuild(input, layoutOverride);
  while (!stepLyricMaskLayoutBuild(state, 1024));
  return state.result!;
}

function beginLyricMaskLayoutBuild(
  input?: string | StageLyricPayloadDraft | null,
  layoutOverride?: LyricLayoutOverride | null,
): LyricMaskLayoutBuild {
  const payload = normalizeStageLyricPayload(input) ?? emptyStageLyricPayload();
  const { entries, activeLine } = payload;
  const heights = [384, 384, 384, 512, 608, 704, 832, 960, 1088, 1216, 1344];
  const visible = payload.activeLayer ? [] : [...entries.keys()].filter(i => !(entries[i].alpha <= 0.001));
  const fitMeasureIndexes = visible.length ? visible : [activeLine];
  return {
    payload,
    layoutOverride: layoutOverride ?? {},
    baseCanvasW: LYRIC_RASTER_WIDTH,
    maxCanvasW: Math.max(LYRIC_RASTER_WIDTH, lyricLargestRasterSide()),
    entries,
    lines: entries.map(entry => entry.text),
    activeLine,
    canvasHeight: heights[Math.min(entries.length, heights.length - 1)],
    ctx: makeLyricCanvas(1, 1),
    maxLines: Math.max(STAGE_LYRIC_MAX_LINES, entries.length),
    lockedFontSize: Number(layoutOverride?.fontSize),
    fitMeasureIndexes,
    layoutMeasureBaseSize: LYRIC_MEASURE_SIZE,
    layoutBaseWidthCache: new Map(),
    measureCursor: 0,
    completedPhases: 0,
    totalPhases: fitMeasureIndexes.length + 1,
    lastPhase: '',
    result: null,
    done: false,
  };
}

function emptyStageLyricPayload(): StageLyricPayload {
  return {
    mode: 'single',
    key: '',
    entries: [{ text: '', role: 'current', alpha: 1, scale: 1 }],
    activeLine: 0,
    activeLayer: false,
    trackIndex: null,
    trackKey: '',
    trackEntries: null,
    trackStart: null,
    trackEnd: null,
    trackLightweight: false,
    trackTextOnly: false,
    text: '',
    combinedText: '',
  };
}

/** Px that the graphics card can take. */
function lyricLargestRasterSide(): number {
  return Math.min(LYRIC_RASTER_MAX_WIDTH, renderer.capabilities.maxTextureSize || 4096);
}

/** Measures up to `maxEntries` lines; with none left, works the layout out and returns true. */
function stepLyricMaskLayoutBuild(state?: LyricMaskLayoutBuild | null, maxEntries = 1): boolean {
  if (!state || state.done) return true;
  const { fitMeasureIndexes } = state;
  const from = state.measureCursor;
  const to = Math.min(fitMeasureIndexes.length, from + Math.max(1, Math.floor(maxEntries) || 1));
  if (from === to) {
    finalizeLyricMaskLayoutBuild(state);
    return true;
  }
  for (const index of fitMeasureIndexes.slice(from, to)) measureLyricMaskLayoutBaseEntry(state, index);
  state.measureCursor = to;
  state.completedPhases += to - from;
  state.lastPhase = 'entry';
  return false;
}

function measureLyricMaskLayoutBaseEntry(state: LyricMaskLayoutBuild, index: number): number {
  const text = state.lines[index];
  const weight = lyricEntryWeight(state.entries[index]);
  const key = lyricMaskLayoutCacheKey(text, weight);
  const known = state.layoutBaseWidthCache.get(key);
  if (known !== undefined) return known;
  const width: number = lyricMeasureTextAtSize(state.ctx, text, state.layoutMeasureBaseSize, weight);
  state.layoutBaseWidthCache.set(key, width);
  return width;
}

function lyricMaskLayoutCacheKey(text?: string | null, weight?: number): string {
  return `${lyricEntryWeight({ weight })}|${text ?? ''}`;
}

/** Width of a line at any font size, by proportion. */
function scaledLyricMaskLayoutWidth(state: LyricMaskLayoutBuild, index: number, size?: number): number {
  const baseSize = state.layoutMeasureBaseSize;
  const scale = Math.max(0.01, Number(size) || baseSize) / baseSize;
  return measureLyricMaskLayoutBaseEntry(state, index) * scale * (state.entries[index].scale || 1);
}

function finalizeLyricMaskLayoutBuild(state: LyricMaskLayoutBuild): LyricMaskLayout {
  const { payload, entries, lines, activeLine, canvasHeight, fitMeasureIndexes, layoutOverride } = state;
  const gaps = lines.length - 1;
  const fontSize = lyricMaskLayoutFontSize(state);
  const exactWidth = (index: number) => {
    const size = fontSize * (entries[index].scale || 1);
    return Math.max(1, lyricMeasureTextAtSize(state.ctx, lines[index], size, lyricEntryWeight(entries[index])));
  };

  const scaledWidths = fitMeasureIndexes.map(index => scaledLyricMaskLayoutWidth(state, index, fontSize));
  const widestLine = fitMeasureIndexes[scaledWidths.indexOf(Math.max(...scaledWidths))];
  const widest = exactWidth(widestLine);
  const activeWidth = activeLine === widestLine ? widest : exactWidth(activeLine);
  const wanted = Math.max(state.baseCanvasW, widest + Math.max(220, 2.2 * fontSize));
  const canvasWidth = Math.ceil(Math.min(state.maxCanvasW, wanted));
  const drawable = canvasWidth - 48;
  const fitScaleX = Math.max(0.01, Math.min(1, drawable / widest));
  const activeTextWidth = Math.min(drawable, activeWidth * fitScaleX);

  const ownLineHeight = fontSize * lyricMaskLineSpacing(lines.length) * (gaps ? lyricContextSpreadValue() : 1);
  const lineHeight = positiveNumber(layoutOverride.lineHeight) ?? ownLineHeight;
  // The active line stands in the middle, as far as the block keeps its margins.
  const margin = 22;
  let lineY0 = canvasHeight / 2 + 0.36 * fontSize - activeLine * lineHeight;
  const top = lineY0 - 0.84 * fontSize;
  const bottom = lineY0 + gaps * lineHeight + 0.24 * fontSize;
  lineY0 += Math.max(0, margin - top) - Math.max(0, bottom - (canvasHeight - margin));

  state.result = {
    payload,
    entries,
    lines,
    activeLine,
    canvasWidth,
    canvasHeight,
    fontSize,
    lineHeight,
    fitScaleX,
    textWidth: Math.min(drawable, widest * fitScaleX),
    activeTextWidth,
    textHeight: fontSize + gaps * lineHeight,
    lineY0,
    textMin: 0.5 - activeTextWidth / canvasWidth / 2,
    textMax: 0.5 + activeTextWidth / canvasWidth / 2,
  };
  state.done = true;
  state.lastPhase = 'finalize';
  state.completedPhases++;
  return state.result;
}

/** The locked font size, else the largest multiple of 4 at which every fit line and the block of lines have room. */
function lyricMaskLayoutFontSize(state: LyricMaskLayoutBuild): number {
  const locked = positiveNumber(state.lockedFontSize);
  if (locked) return clampRange(locked, 42, 160);

  const count = state.lines.length;
  const largest = state.layoutMeasureBaseSize;
  const maxWidth = state.baseCanvasW - 88;
  const maxHeight = state.canvasHeight - 76;
  const widthAt = (size: number) =>
    Math.max(1, ...state.fitMeasureIndexes.map(index => scaledLyricMaskLayoutWidth(state, index, size)));
  const heightAt = (size: number) => size * (1 + (count - 1) * lyricMaskLineSpacing(count));
  const fits = (size: number) => widthAt(size) <= maxWidth && heightAt(size) <= maxHeight;

  const floor = state.maxLines <= 2 ? 40 : 44;
  const ratio = Math.min(1, maxWidth / widthAt(largest), maxHeight / heightAt(largest));
  let size = clampRange(Math.floor((largest * ratio) / 4) * 4, floor, largest);
  while (size < largest && fits(size + 4)) size += 4;
  while (size > floor && !fits(size)) size -= 4;
  return size;
}

/** Line height in font sizes, before the spread of the context lines. */
function lyricMaskLineSpacing(lineCount: number): number {
  return (lineCount > 1 ? 0.98 : 1) * lyricLineHeightFactor();
}

/** The value, or undefined. */
function positiveNumber(value?: number): number | undefined {
  return Number.isFinite(value) && value! > 0 ? value : undefined;
}

/** A mask's measures, before there's a mask. */
function lyricMaskLayoutMetricsFromLayout(layout: LyricMaskLayout): LyricMaskMetrics {
  const { payload: _, canvasWidth: width, canvasHeight: height, ...rest } = layout;
  return { texture: null, width, height, ...rest };
}

/** What a finished build has measured. */
function finishLyricMaskLayoutMetricsBuild(state?: LyricMaskLayoutBuild | null): LyricMaskMetrics | null {
  return state?.result ? lyricMaskLayoutMetricsFromLayout(state.result) : null;
}
