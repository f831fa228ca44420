// Everything worth knowing about the running player in one record, for the diagnostics.

const HEAP_SAMPLE_GAP_MS = 12_000;

/**
 * The function below is hoisted, so it can get this second name before its declaration.
 */
var __vorlanePerfSnapshot = collectRuntimePerfSnapshot;

/** Costly: not for use in every frame. */
function collectRuntimePerfSnapshot(now = performance.now()) {
  // Comes before the renderer is touched, so the cache counts are fresh even if reading the
  // renderer throws. `trimRuntimeCaches` relies on that effect and ignores the returned record.
  sampleRuntimeMemory(now);
  const render = renderPerfState;
  const canvas = renderer.domElement;
  const { memory, render: drawn } = renderer.info;
  // `hardware` has to stay above `budget`: it measures the surface in place, and the budget level
  // is worked out from the result. With 12 cores and "high", a 2560x1440 window at ratio 1.25 has
  // 5,760,000 pixels, a large surface, so the level drops from 2 to 1 and `perfScale` is 0.84.
  // `runtime` is the live object, not a copy, and changes with later samples.
  return {
    render: render && {
      mode: render.mode,
      fps: render.fps,
      targetFps: render.targetFps,
      displayHz: render.displayHz,
      adaptiveDivisor: render.adaptiveDivisor,
      adaptiveKind: render.adaptiveKind,
      adaptivePressure: render.adaptivePressure,
      adaptiveFrameCostMs: render.adaptiveFrameCostMs,
      foregroundFpsMode: render.foregroundFpsMode,
      interactionBoost: render.interactionBoost,
      skipped: render.skipped,
      longFrames: render.longFrames,
    },
    runtime: runtimePerfState,
    gpu: gpuDiagnostics ?? (gpuDiagnosticsError ? { error: gpuDiagnosticsError } : null),
    hardware: withMeasuredSurface(runtimeHardwareProfile),
    budget: {
      qualityRank: performanceQualityRank(),
      level: runtimePerfBudgetLevel(),
      perfScale: runtimePerfScale(),
      audioScale: runtimeAudioAnalysisScale(),
    },
    renderer: {
      geometries: memory.geometries,
      textures: memory.textures,
      calls: drawn.calls,
      triangles: drawn.triangles,
    },
    viewport: {
      width: innerWidth,
      height: innerHeight,
      devicePixelRatio: devicePixelRatio || 1,
      renderPixelRatio: roundTo(renderer.getPixelRatio(), 3),
      canvasWidth: canvas.width,
      canvasHeight: canvas.height,
      renderPixels: canvas.width * canvas.height,
      targetFps: getAdaptiveRenderFps(),
      displayHz: roundTo(estimatedDisplayRefreshHz(), 1),
      adaptiveLoad: adaptiveFrameLoadSnapshot(),
      foregroundFpsMode: normalizeForegroundFpsMode(fx.foregroundFpsMode),
      interactionBoost: isRenderInteractionActive(now),
      interactionReason: renderInteractionReason,
    },
    frameGates: collectFrameGateSnapshot(mainFrameGates),
    deepSleep: isDeepBackgroundMode(),
    probe: PerfProbe?.summary() ?? null,
  };
}

function sampleRuntimeMemory(now: number) {
  const counts = runtimePerfState.cacheCounts;
  counts.playlistCovers = Object.keys(playlistCoverCache).length;
  counts.coverDepth = Object.keys(coverDepthCache).length;
  counts.beatMaps = Object.keys(beatMapCache).length;
  counts.djBeatMaps = Object.keys(djBeatMapCache).length;
  counts.stageLyricTrack = stageLyricTrackCache?.entries?.length ?? 0;

  // `performance.memory` is non-standard; where it's missing, `heapMB` stays 0.
  const heap = (performance as any).memory?.usedJSHeapSize;
  // The last sample starts at 0, so nothing is read in the page's first 12 seconds: at 8000 ms
  // `heapMB` is still 0.
  if (!heap || now - runtimePerfState.lastHeapSampleAt <= HEAP_SAMPLE_GAP_MS) return;
  runtimePerfState.lastHeapSampleAt = now;
  runtimePerfState.heapMB = Math.round(heap / 1_048_576);
}

/** For records that people read. */
function roundTo(value: number, decimals: number) {
  // 59.9437 with 1 decimal becomes 599.437, then 599, then 59.9.
  const unit = 10 ** decimals;
  return Math.round(value * unit) / unit;
}
