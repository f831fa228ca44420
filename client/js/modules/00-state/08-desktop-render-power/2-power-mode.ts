// Whether anybody can see the player. In deep background the renderer shrinks to almost nothing and memory is given back.

/** What the host says of its window; without a host the page's own visibility counts instead. */
var desktopRuntimeState = {
  desktop: Boolean(window.desktopWindow),
  minimized: false,
  visible: true,
  fullscreen: false,
};

/** As last applied to the renderer. */
var renderPowerState = { mode: '', width: 0, height: 0, pixelRatio: 0 };

/** The host's record as it came; null without a host. */
var gpuDiagnostics: unknown = null;
/** Why there's no `gpuDiagnostics`. */
var gpuDiagnosticsError = '';

/** The next three are asked in every frame: settings are compared as they stand, without the normalisers. */
function isLiveBackgroundKeepMode() {
  return fx.liveBackgroundKeep === true || fx.performanceBackground === 'keep';
}

/** Whether the user wants memory given back while nobody looks. */
function isBackgroundReleaseMode() {
  return !isLiveBackgroundKeepMode() && fx.performanceBackground === 'release';
}

/** Whether nobody can see the player: the renderer sleeps. The host's word counts before the page's. */
function isDeepBackgroundMode() {
  if (isLiveBackgroundKeepMode()) return false;
  const { desktop, minimized, visible } = desktopRuntimeState;
  return desktop ? minimized || !visible : document.hidden;
}

/** Whether frames and idle times are rare: work then runs on timers. */
function isHiddenForBackgroundOptimization() {
  return document.hidden && !isLiveBackgroundKeepMode();
}

/** Takes the drawn layers off the page while nobody looks. */
function updateRenderPowerClasses() {
  document.body.classList.toggle('render-deep-sleep', isDeepBackgroundMode());
}

/** Gives the renderer the size and pixel ratio of the moment; touches it only for a real change. */
function applyRendererPowerMode() {
  if (!renderer) return;
  const asleep = isDeepBackgroundMode();
  const mode = asleep ? 'sleep' : 'active';
  const width = asleep ? 4 : Math.max(1, innerWidth);
  const height = asleep ? 4 : Math.max(1, innerHeight);
  const pixelRatio = getRenderPixelRatio();
  const last = renderPowerState;
  const sameSize = mode === last.mode && width === last.width && height === last.height;
  if (sameSize && Math.abs(pixelRatio - last.pixelRatio) < 0.001) return;

  renderPowerState = { mode, width, height, pixelRatio };
  renderer.setDrawingBufferSize(width, height, pixelRatio);
  if (uniforms) uniforms.uPixel.value = renderer.getPixelRatio();
  // A resized canvas is blank until it's drawn: the next frame mustn't be skipped.
  resetFixedRenderCadenceState();

  if (asleep) {
    renderer.renderLists.dispose();
    scheduleBackgroundCacheTrim();
    requestBackgroundAppMemoryTrim('renderer-deep-sleep', isBackgroundReleaseMode() ? 900 : 2200);
  }
}

function refreshRenderPower() {
  updateRenderPowerClasses();
  applyRendererPowerMode();
}

/** Takes the host's whole window state; fields that are missing mean a visible window without fullscreen. */
function updateDesktopRuntimeState(state?: HostWindowState | null) {
  const wasFullscreen = desktopRuntimeState.fullscreen;
  const wasDeep = isDeepBackgroundMode();
  desktopRuntimeState.desktop = Boolean(window.desktopWindow);
  desktopRuntimeState.minimized = Boolean(state?.isMinimized);
  desktopRuntimeState.visible = state?.isVisible !== false;
  desktopRuntimeState.fullscreen = Boolean(
    state?.isFullScreen || state?.isNativeFullScreen || state?.isHtmlFullScreen || state?.isWindowFullScreen,
  );

  refreshRenderPower();
  if (desktopRuntimeState.minimized || !desktopRuntimeState.visible) flushLyricLayoutSave();
  if (fx.desktopLyrics || fx.wallpaperMode) setTimeout(syncDesktopOverlayState);
  if (wasDeep && !isDeepBackgroundMode()) recoverVisualsAfterBackground('desktop-runtime-state');
  if (wasFullscreen !== desktopRuntimeState.fullscreen) {
    scheduleMainRendererViewportRefresh('desktop-runtime-state');
  }
}

/** Called once, when the renderer and the shared uniforms stand. */
function installRenderPowerHooks() {
  const returnToView = (label: string) => {
    refreshRenderPower();
    if (!isDeepBackgroundMode()) recoverVisualsAfterBackground(label);
  };
  document.addEventListener('visibilitychange', () => returnToView('visibilitychange'));
  window.addEventListener('focus', () => returnToView('focus'));
  window.addEventListener('blur', refreshRenderPower);

  updateRenderPowerClasses();
  readGpuDiagnostics();
  const host = getDesktopWindowApi();
  if (!host?.onStateChange) return;
  host.onStateChange(updateDesktopRuntimeState);
  readHostWindowState(host);
}

async function readHostWindowState(host: Partial<DesktopWindow>) {
  let state: HostWindowState | undefined;
  try {
    state = await host.getState?.();
  } catch {
    // The host reports the next change by itself.
  }
  if (state) updateDesktopRuntimeState(state);
}

async function readGpuDiagnostics() {
  const host = getDesktopWindowApi();
  if (!host?.getGpuDiagnostics) return;
  try {
    gpuDiagnostics = await host.getGpuDiagnostics();
  } catch (error: any) {
    gpuDiagnosticsError = error?.message || 'GPU_DIAGNOSTICS_FAILED';
  }
}
