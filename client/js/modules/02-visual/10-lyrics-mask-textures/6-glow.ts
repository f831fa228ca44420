// The halo of a row: its text under ever wider blurs, and once more in a small ring of directions. Each pass is one step
// of a build.

/** Blurs and strokes are px of a full-size raster; `strokeEm` is in font sizes. */
const lyricGlowPasses = [
  { label: 'blur-14', blur: 14, minBlur: 1, alpha: 0.46, stroke: 10, strokeEm: 0.1 },
  { label: 'blur-34', blur: 34, minBlur: 1.5, alpha: 0.34, stroke: 18, strokeEm: 0.18 },
  { label: 'blur-78', blur: 78, minBlur: 2, alpha: 0.22, stroke: 28, strokeEm: 0.26 },
  { label: 'blur-116', blur: 116, minBlur: 3, alpha: 0.13, stroke: 42, strokeEm: 0.4 },
];
const LYRIC_GLOW_DIRECTIONS = 8;
/** Steps of one build. */
const LYRIC_GLOW_BUILD_PHASES = lyricGlowPasses.length + LYRIC_GLOW_DIRECTIONS;

/** A glow under way, one pass a step. */
interface LyricGlowBuild extends Omit<LyricPassBuild, 'lines'> {
  text: string;
  drawLines: string[];
  measuredWidth: number;
}

/** At which resolution a row's glow is drawn. */
interface LyricGlowRaster {
  /** Glow px a logical px. */
  scale: number;
  fontSize: number;
  textWidth: number;
  lineHeight: number;
  widthBudget: number;
  sourceScale: number;
}

function lyricGlowTextureWidthBudget(): number {
  const { factor, min, max } = {
    high: { factor: 1.25, min: 2048, max: 3072 },
    balanced: { factor: 1.12, min: 1792, max: 2560 },
    low: { factor: 1, min: 1536, max: 2048 },
  }[lyricHardwareClass()];
  const budget = Math.ceil(clampRange(lyricSurfaceWidth() * factor, min, max) / 64) * 64;
  return Math.max(1024, Math.min(budget, renderer.capabilities.maxTextureSize || budget));
}

/** Never coarser than the row's own raster, and as fine as the budget and a smallest glyph size ask for. */
function lyricGlowRasterMetrics(mask: LyricMaskMetrics): LyricGlowRaster {
  const sourceScale = clampRange(mask.rasterScale ?? 1, 0.01, 1);
  const fontSize = Math.max(1, mask.logicalFontSize || (mask.fontSize || 128) / sourceScale);
  const drawnWidth = mask.activeTextWidth || mask.textWidth || 1;
  const textWidth = Math.max(1, mask.logicalActiveTextWidth || mask.logicalTextWidth || drawnWidth / sourceScale);
  const drawnLineHeight = mask.lineHeight / sourceScale || fontSize * lyricLineHeightFactor();
  const lineHeight = Math.max(1, mask.logicalLineHeight || drawnLineHeight);

  const widthBudget = lyricGlowTextureWidthBudget();
  const glowWidth = textWidth + 2 * Math.max(160, 1.45 * fontSize);
  const smallestFont = { high: 80, balanced: 72, low: 64 }[lyricHardwareClass()];
  const scale = Math.min(1, Math.max(sourceScale, widthBudget / glowWidth, smallestFont / fontSize));
  return {
    scale,
    fontSize: fontSize * scale,
    textWidth: textWidth * scale,
    lineHeight: lineHeight * scale,
    widthBudget,
    sourceScale,
  };
}

/** The whole glow at once. */
function makeLyricGlowTexture(
  ...layout: Parameters<typeof beginLyricGlowTextureBuild>
): THREE.CanvasTexture<HTMLCanvasElement> | null {
  return finishLyricGlowTextureBuild(beginLyricGlowTextureBuild(...layout));
}

/** `sourceMask` plays no part: the glow has a frame of its own, with room for the halo. */
function beginLyricGlowTextureBuild(
  text: string,
  fontSize: number,
  textWidth?: number | null,
  lines?: string[] | null,
  lineHeight?: number | null,
  fitScaleX?: number | null,
  entries?: StageLyricEntry[] | null,
  activeLine?: number | null,
  _sourceMask?: LyricMaskMetrics | null,
  rasterScale?: number | null,
): LyricGlowBuild {
  text = normalizeStageLyricText(text);
  lines = lines?.length ? lines : [text];
  lineHeight ||= 1.04 * fontSize;
  fitScaleX ||= 1;
  entries ??= [];
  activeLine = clampRange(activeLine || 0, 0, lines.length - 1);
  const pixelScale = clampRange(rasterScale ?? 1, 0.2, 1);

  const measuring = makeLyricCanvas(1, 1);
  const widths = lines.map((line, i) => {
    const entry = entries.at(i);
    const size = fontSize * (entry?.scale || 1);
    return fitScaleX * lyricMeasureTextAtSize(measuring, line, size, lyricEntryWeight(entry));
  });
  const ownWidth = positiveNumber(textWidth ?? 0) ?? fitScaleX * lyricMeasureTextAtSize(measuring, text, fontSize);
  const measuredWidth = Math.max(1, ownWidth, ...widths);
  const marginX = Math.max(160 * pixelScale, 1.45 * fontSize);
  const marginY = Math.max(86 * pixelScale, 0.78 * fontSize);
  const W = Math.ceil(measuredWidth + 2 * marginX);
  const H = Math.ceil(fontSize + (lines.length - 1) * lineHeight + 2 * marginY);
  const ctx = makeLyricCanvas(W, H);
  return {
    text,
    drawLines: lines,
    entries,
    canvas: ctx.canvas,
    ctx,
    W,
    H,
    measuredWidth,
    fontSize,
    lineHeight,
    fitScaleX,
    activeLine,
    y0: H / 2 + 0.36 * fontSize - activeLine * lineHeight,
    pixelScale,
    blur: 0,
    phase: 0,
    lastPhase: '',
    texture: null,
    done: false,
  };
}

/** Draws one pass; true once the texture is made. */
function stepLyricGlowTextureBuild(state?: LyricGlowBuild | null): boolean {
  if (!state || state.done) return true;
  const { fontSize, pixelScale } = state;
  const pass = lyricGlowPasses.at(state.phase);
  if (pass) {
    const stroke = Math.max(pass.stroke * pixelScale, pass.strokeEm * fontSize);
    drawLyricGlowBlurPass(state, Math.max(pass.minBlur, pass.blur * pixelScale), pass.alpha, stroke);
    state.lastPhase = pass.label;
  } else {
    const direction = state.phase - lyricGlowPasses.length;
    drawLyricGlowRadialPass(state, direction, direction + 1);
    state.lastPhase = `radial-${direction + 1}`;
  }
  state.phase++;
  if (state.phase === LYRIC_GLOW_BUILD_PHASES) finishLyricGlowTexturePixels(state);
  return state.done;
}

/** Draws what's left and gives the texture. */
function finishLyricGlowTextureBuild(state?: LyricGlowBuild | null): THREE.CanvasTexture<HTMLCanvasElement> | null {
  while (!stepLyricGlowTextureBuild(state));
  return state?.texture ?? null;
}

function drawLyricGlowBlurPass(state: LyricGlowBuild, blur: number, alpha: number, strokeWidth: number): void {
  const { ctx } = state;
  ctx.save();
  ctx.globalAlpha = alpha;
  ctx.lineWidth = strokeWidth;
  state.blur = blur;
  drawLyricGlowText(state, 0, 0);
  ctx.restore();
}

/** Adds the text shifted in some of the directions of a small ellipse. */
function drawLyricGlowRadialPass(state: LyricGlowBuild, firstDirection: number, endDirection: number): void {
  const { ctx, pixelScale } = state;
  ctx.save();
  ctx.globalCompositeOperation = 'lighter';
  ctx.globalAlpha = 0.26;
  state.blur = Math.max(0.8, 8 * pixelScale);
  for (let k = firstDirection; k < endDirection; k++) {
    const angle = (k / LYRIC_GLOW_DIRECTIONS) * 2 * Math.PI;
    drawLyricGlowText(state, 7 * pixelScale * Math.cos(angle), 4 * pixelScale * Math.sin(angle));
  }
  ctx.restore();
}

/** Strokes and fills every line as the pass in progress says; translations glow less. */
function drawLyricGlowText(state: LyricGlowBuild, dx: number, dy: number): void {
  const { ctx, pixelScale, blur, drawLines: lines } = state;
  drawLyricLines(ctx, { ...state, lines }, state.W / 2 + dx, state.y0 + dy, (text, fontSize, entry) => {
    const isTranslation = !!entry?.translationLine;
    ctx.globalAlpha *= clampRange(entry?.alpha ?? 1, isTranslation ? 0.08 : 0.22, 1) * (isTranslation ? 0.34 : 1);
    if (isTranslation) ctx.lineWidth = Math.max(1.8 * pixelScale, 0.48 * ctx.lineWidth);
    drawLyricBlurred(
      ctx,
      blur,
      text,
      fontSize,
      layer => lyricStrokeText(layer, text, 0, 0, fontSize),
      layer => lyricFillText(layer, text, 0, 0, fontSize),
    );
  });
}

/** Lets the halo run out before the edges of its frame and makes the texture. */
function finishLyricGlowTexturePixels(state: LyricGlowBuild): void {
  const { ctx, W, H } = state;
  for (const [downwards, edge] of [
    [false, 0.1],
    [true, 0.16],
  ] as const) {
    fadeLyricRaster(ctx, W, H, downwards, [
      [0, 0],
      [edge, 1],
      [1 - edge, 1],
      [1, 0],
    ]);
  }
  const texture = makeLyricCanvasTexture(state.canvas);
  texture.anisotropy = 1;
  // By these, a plane gives the text inside the halo the size of the row.
  Object.assign(texture.userData, { width: W, height: H, textWidth: state.measuredWidth, matchMask: false });
  state.texture = texture;
  state.done = true;
}
