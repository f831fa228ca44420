// While a list loads into the queue, the cover particles dissolve part way into a mist. A track switch never shows it:
// there the covers fade into each other.

const LOADING_FORM_LEVEL = 0.56;
const LOADING_FORM_MIN_MS = 72;

var loadingTween: number | null = null;
var loadingHideTimer: number | null = null;
/** 0 once settled. */
var loadingShownAt = 0;

/** A track switch never shows it. */
function showLoading(opts: { trackSwitch?: boolean; seamlessCover?: boolean } = {}) {
  if (opts.trackSwitch || opts.seamlessCover) {
    forceLoadingSettled('seamless-track-switch');
    return;
  }
  loadingShownAt = performance.now();
  cancelLoadingHide();
  const level = uniforms.uLoading.value;
  tweenLoading(Math.max(level, LOADING_FORM_LEVEL), level > 0.04 ? 86 : 118);
}

/** A mist that has just come stays long enough not to flicker. */
function hideLoading() {
  cancelLoadingHide();
  if (document.hidden || isDeepBackgroundMode()) {
    forceLoadingSettled('background-hide');
    return;
  }
  const shownFor = loadingShownAt ? performance.now() - loadingShownAt : Infinity;
  loadingHideTimer = window.setTimeout(
    () => {
      loadingHideTimer = null;
      const level = uniforms.uLoading.value;
      if (level <= 0.015) endLoadingTween();
      else tweenLoading(0, level > 0.38 ? 126 : 96);
    },
    Math.max(0, LOADING_FORM_MIN_MS - shownFor),
  );
}

function tweenLoading(to: number, durationMs?: number, onComplete?: () => void) {
  stopTween(loadingTween);
  const loading = uniforms.uLoading;
  const from = loading.value;
  runFrameTween(
    Math.max(1, durationMs || 1),
    frame => (loadingTween = frame),
    eased => {
      loading.value = THREE.MathUtils.lerp(from, to, eased);
      if (eased === 1) onComplete?.();
    },
  );
}

function endLoadingTween() {
  stopTween(loadingTween);
  loadingTween = null;
  uniforms.uLoading.value = 0;
}

function cancelLoadingHide() {
  if (loadingHideTimer !== null) clearTimeout(loadingHideTimer);
  loadingHideTimer = null;
}

function forceLoadingSettled(label?: string) {
  cancelLoadingHide();
  endLoadingTween();
  loadingShownAt = 0;
  if (label && (window as any).__vorlaneDebugLoading) console.log('[LoadingSettled]', label);
}

/** Brings picture and sound back after the page was out of sight. */
function recoverVisualsAfterBackground(label?: string) {
  applyRendererPowerMode();
  ensureAudiblePlaybackGain(label || 'background-restore');
  scheduleMainRendererViewportRefresh(label || 'restore');
  const isPlaying = audio && (audio.currentSrc || audio.src) && !audio.paused;
  const isLoadingShown = uniforms.uLoading.value > 0.015 || loadingTween !== null || loadingHideTimer !== null;
  if (isPlaying && isLoadingShown) forceLoadingSettled(label || 'restore');
  markRenderInteraction('restore', 1100);
}
