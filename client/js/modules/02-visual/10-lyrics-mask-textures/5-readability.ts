// The layer behind a row that keeps its text legible over any scene: a soft shadow and a thin light outline, both along
// the glyphs. Each pass is one step of a build.

/** From the back to the front. Blurs and strokes are px of a full-size raster; `Em` measures are font sizes. */
const lyricReadabilityPasses = [
  { label: 'shadow-wide', color: '#000', blur: 14, minBlur: 1, alpha: 0.18, stroke: 18, strokeEm: 0.16, dropEm: 0.018 },
  { label: 'shadow-mid', color: '#000', blur: 5, minBlur: 0.8, alpha: 0.32, stroke: 9, strokeEm: 0.075, dropEm: 0.012 },
  { label: 'outline-wide', color: '#fff', blur: 4, minBlur: 0.7, alpha: 0.15, stroke: 9, strokeEm: 0.07 },
  { label: 'outline-fine', color: '#fff', blur: 1.2, minBlur: 0.45, alpha: 0.26, stroke: 3.2, strokeEm: 0.03 },
];
/** Steps of one build. */
const LYRIC_READABILITY_BUILD_PHASES = lyricReadabilityPasses.length;

/** A soft layer of lyric text that is drawn pass by pass. */
interface LyricPassBuild extends LyricTextBlock {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  W: number;
  H: number;
  /** First baseline. */
  y0: number;
  /** Size of the raster relative to the layout it shows; what is measured in px shrinks with it. */
  pixelScale: number;
  /** Of the pass in progress; its colour, alpha and stroke are those of the context. */
  blur: number;
  phase: number;
  lastPhase: string;
  texture: THREE.CanvasTexture<HTMLCanvasElement> | null;
  done: boolean;
}

/** A shadow under way, one pass a step. */
interface LyricReadabilityBuild extends LyricPassBuild {
  mask: Partial<LyricMaskMetrics> | null;
}

/** Step it with `stepLyricReadabilityTextureBuild` until it's done. */
function beginLyricReadabilityTextureBuild(mask?: Partial<LyricMaskMetrics> | null): LyricReadabilityBuild {
  const W = mask?.width || 2048;
  const H = mask?.height || 384;
  const fontSize = mask?.fontSize || 128;
  const lines = mask?.lines?.length ? mask.lines : [''];
  const lineHeight = mask?.lineHeight || fontSize * lyricLineHeightFactor();
  const activeLine = clampRange(mask?.activeLine || 0, 0, lines.length - 1);
  const ctx = makeLyricCanvas(W, H);
  return {
    mask: mask ?? null,
    canvas: ctx.canvas,
    ctx,
    W,
    H,
    fontSize,
    lines,
    entries: mask?.entries ?? [],
    lineHeight,
    fitScaleX: mask?.fitScaleX || 1,
    activeLine,
    y0: mask?.lineY0 ?? H / 2 + 0.36 * fontSize - activeLine * lineHeight,
    pixelScale: clampRange(mask?.rasterScale ?? 1, 0.2, 1),
    blur: 0,
    phase: 0,
    lastPhase: '',
    texture: null,
    done: false,
  };
}

/** Draws one pass; true once the texture is made. */
function stepLyricReadabilityTextureBuild(state?: LyricReadabilityBuild | null): boolean {
  if (!state || state.done) return true;
  const { ctx, fontSize, pixelScale } = state;
  const pass = lyricReadabilityPasses[state.phase++];
  state.lastPhase = pass.label;
  ctx.save();
  ctx.strokeStyle = pass.color;
  ctx.globalAlpha = pass.alpha;
  ctx.lineWidth = Math.max(pass.stroke * pixelScale, pass.strokeEm * fontSize);
  state.blur = Math.max(pass.minBlur, pass.blur * pixelScale);
  drawLyricReadabilityStrokeLines(state, 0, (pass.dropEm ?? 0) * fontSize);
  ctx.restore();
  if (state.phase < LYRIC_READABILITY_BUILD_PHASES) return false;

  const fade = 0.62 * lyricEdgeFadeValue();
  applyLyricVerticalEdgeFade(ctx, state.W, state.H, fade, state.activeLine, state.lines.length);
  state.texture = makeLyricCanvasTexture(state.canvas);
  return (state.done = true);
}

/** Draws what's left and gives the texture. */
function finishLyricReadabilityTextureBuild(
  state?: LyricReadabilityBuild | null,
): THREE.CanvasTexture<HTMLCanvasElement> | null {
  while (!stepLyricReadabilityTextureBuild(state));
  return state?.texture ?? null;
}

/** Strokes every line as the pass in progress says; translations get thinner, fainter strokes. */
function drawLyricReadabilityStrokeLines(state: LyricReadabilityBuild, dx: number, dy: number): void {
  const { ctx, pixelScale, blur } = state;
  drawLyricLines(ctx, state, state.W / 2 + dx, state.y0 + dy, (text, fontSize, entry) => {
    const isTranslation = !!entry?.translationLine;
    ctx.globalAlpha *= clampRange(entry?.alpha ?? 1, isTranslation ? 0.1 : 0.22, 1) * (isTranslation ? 0.62 : 1);
    if (isTranslation) ctx.lineWidth = Math.max(1.8 * pixelScale, 0.52 * ctx.lineWidth);
    drawLyricBlurred(ctx, blur, text, fontSize, layer => lyricStrokeText(layer, text, 0, 0, fontSize));
  });
}
