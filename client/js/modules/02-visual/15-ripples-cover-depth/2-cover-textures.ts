// A cover's way into the particle field: at once as its colours, faded over from the previous cover's, and in idle time
// as relief, back-cover colours and lyric palette. Each application has its own value of `coverProcessToken`.

const PREVIOUS_COVER_MAX_SIDE = 256;

// The pending frame of each running tween, null while none of its kind runs.
var colorMixTween: number | null = null;
var alphaTween: number | null = null;
var coverDepthTween: number | null = null;

var neutralCoverEdgeCanvasCache: HTMLCanvasElement | null = null;

/** Shows a square canvas as the current cover. Sets the cover textures, `coverPickerCanvas` and `currentCoverSource`. */
function applyCoverCanvas(cv: HTMLCanvasElement | null, thumbSrc: string, opts: CoverApplyOptions = {}) {
  if (!cv || !coverApplyStillCurrent(opts)) return;
  const token = ++coverProcessToken;
  const isStale = () => token !== coverProcessToken || !coverApplyStillCurrent(opts);
  const heavy = !!opts.deferHeavy;
  if (opts.coverSource && opts.coverSourceKind) {
    currentCoverSource = { kind: opts.coverSourceKind, src: opts.coverSource };
  }
  const cacheKey = `${opts.coverKey || thumbSrc || ''}|tex=${cv.width}x${cv.height}`;
  const cached = getCoverDepthCache(cacheKey);

  if (!opts.noCoverTransition && uniforms.uHasCover.value > 0.5) keepPreviousCover();
  setTextureImage(coverTex, cv);
  coverPickerCanvas = cv;
  uniforms.uHasCover.value = 1;

  if (cached) {
    setTextureImage(coverEdgeTex, cached.canvas);
    setCoverDepthState(1, cached.ai ? 1 : 0.55, heavy ? 180 : 120);
  } else {
    applyNeutralCoverEdgeTexture(Math.min(cv.width || 64, 128));
    setCoverDepthState(0, 0, heavy ? 96 : 1);
  }

  // A reload concerns the scene alone: a song without a cover may have emptied the tiles since.
  if (thumbSrc && !opts.fromResolutionChange) {
    document.getElementById('thumb-cover')?.setAttribute('src', thumbSrc);
    setControlCoverSrc(thumbSrc);
  }
  shelfManager?.onCoverChange?.(thumbSrc);

  if (opts.noCoverTransition) {
    stopTween(colorMixTween);
    colorMixTween = null;
    uniforms.uColorMixT.value = 1;
  } else {
    startColorMixTween(coverColorMixMs(opts));
  }

  const refreshColors = () => {
    if (isStale()) return;
    if (backCoverGroup) refreshBackCoverColorsFromCanvas(cv);
    updateLyricPaletteFromCover(cv);
  };
  if (cached) {
    scheduleVisualApply(refreshColors, heavy ? 260 : 90, heavy ? 1200 : 700);
    if (!cached.ai) queueAIDepthForCover(cv, cached.canvas, token, opts, cacheKey);
    return;
  }

  const timeout = opts.timeout || (heavy ? 1800 : 900);
  const buildRelief = () => {
    if (isStale()) return;
    if (heavy && isRenderInteractionActive()) {
      scheduleVisualApply(buildRelief, 420, timeout);
      return;
    }
    const edge = buildEdgeAndDepth(cv);
    setCoverDepthCache(cacheKey, edge, false);
    setTextureImage(coverEdgeTex, edge);
    setCoverDepthState(1, 0.55, heavy ? 260 : 180);
    // In a task of its own: either takes its time.
    setTimeout(refreshColors);
    queueAIDepthForCover(cv, edge, token, opts, cacheKey);
  };
  scheduleVisualApply(buildRelief, opts.delay || (heavy ? 620 : 120), timeout);
}

/** The library allocates a texture once, for one size: a picture of another size needs it allocated anew. */
function setTextureImage(texture: THREE.Texture, image: HTMLCanvasElement | ImageData) {
  const old = texture.image as { width: number; height: number } | null;
  if (old && (old.width !== image.width || old.height !== image.height)) texture.dispose();
  texture.image = image;
  texture.needsUpdate = true;
}

function keepPreviousCover() {
  const shown = coverTex.image as HTMLCanvasElement | null;
  if (!shown) return;
  const { width = 256, height = 256 } = shown;
  const scale = Math.min(1, PREVIOUS_COVER_MAX_SIDE / Math.max(width, height, 1));
  const copy = document.createElement('canvas');
  copy.width = Math.max(1, Math.round(width * scale));
  copy.height = Math.max(1, Math.round(height * scale));
  try {
    textureContext(copy).drawImage(shown, 0, 0, copy.width, copy.height);
  } catch {
    return; // The fade starts from an older cover.
  }
  setTextureImage(prevCoverTex, copy);
}

function coverColorMixMs(opts: CoverApplyOptions): number {
  const sheet = fx.preset === 0;
  if (opts.fromResolutionChange) return sheet ? 300 : 520;
  if (opts.colorMixDuration) return opts.colorMixDuration;
  if (opts.seamlessTrackSwitch) return sheet ? 320 : 460;
  return sheet ? 520 : 960;
}

/** A flat map: depth in the middle, no edges, no foreground. */
function neutralCoverEdgeCanvas(size?: number): HTMLCanvasElement {
  const asked = Math.round(Number(size ?? 64));
  const side = Number.isNaN(asked) ? 64 : clampRange(asked, 4, 512);
  if (neutralCoverEdgeCanvasCache?.width === side) return neutralCoverEdgeCanvasCache;
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = side;
  const ctx = textureContext(canvas);
  ctx.fillStyle = 'rgb(128, 0, 0)';
  ctx.fillRect(0, 0, side, side);
  neutralCoverEdgeCanvasCache = canvas;
  return canvas;
}

function applyNeutralCoverEdgeTexture(size?: number) {
  setTextureImage(coverEdgeTex, neutralCoverEdgeCanvas(size));
}

/** Slow at both ends; takes and gives 0..1. */
function visualEase(t: number): number {
  const x = clamp01(t);
  return x * x * (3 - 2 * x);
}

/**
 * Calls `step` with an eased 0..1 on every frame and `setFrame` with the pending frame, null before the last step.
 * Nobody sees a hidden page, and it may get no frames at all: there the tween ends at once.
 */
function runFrameTween(durationMs: number, setFrame: (frame: number | null) => void, step: (eased: number) => void) {
  if (document.hidden || isDeepBackgroundMode()) {
    setFrame(null);
    step(1);
    return;
  }
  const start = performance.now();
  const frame = () => {
    const t = (performance.now() - start) / durationMs;
    setFrame(t < 1 ? requestAnimationFrame(frame) : null);
    step(visualEase(t));
  };
  setFrame(requestAnimationFrame(frame));
}

/** Takes the handle that the tween's variable holds. */
function stopTween(frame: number | null) {
  if (frame !== null) cancelAnimationFrame(frame);
}

function startColorMixTween(durationMs?: number) {
  stopTween(colorMixTween);
  const mix = uniforms.uColorMixT;
  mix.value = 0;
  runFrameTween(
    Math.max(1, durationMs || 1),
    frame => (colorMixTween = frame),
    eased => (mix.value = eased),
  );
}

/** Fades the whole field. */
function tweenParticleAlpha(from: number, to: number, durationMs: number) {
  stopTween(alphaTween);
  runFrameTween(
    durationMs,
    frame => (alphaTween = frame),
    eased => (uniforms.uAlpha.value = THREE.MathUtils.lerp(from, to, eased)),
  );
}

/** Moves how far the depth map counts and how strong its relief is. */
function setCoverDepthState(depthTo: number, aiTo: number, durationMs?: number) {
  stopTween(coverDepthTween);
  coverDepthTween = null;
  const { uHasDepth, uAiBoost } = uniforms;
  const depth = clamp01(Number(depthTo) || 0);
  const boost = clamp01(Number(aiTo) || 0);
  const depthFrom = uHasDepth.value;
  const boostFrom = uAiBoost.value;
  const duration = Math.max(1, durationMs || 1);
  const isThere = Math.abs(depthFrom - depth) <= 0.001 && Math.abs(boostFrom - boost) <= 0.001;
  if (duration === 1 || isThere) {
    uHasDepth.value = depth;
    uAiBoost.value = boost;
    return;
  }
  runFrameTween(
    duration,
    frame => (coverDepthTween = frame),
    eased => {
      uHasDepth.value = THREE.MathUtils.lerp(depthFrom, depth, eased);
      uAiBoost.value = THREE.MathUtils.lerp(boostFrom, boost, eased);
    },
  );
}

/** Called when the splash goes: what floats in front of the cover stays out of the scene. */
function revealIdleParticles(_target?: number, _durationMs?: number) {
  uniforms.uFloatAlpha.value = 0;
}
