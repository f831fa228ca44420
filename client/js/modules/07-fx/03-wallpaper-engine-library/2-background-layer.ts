// The layer behind the scene in which the chosen project shows, in place of the user's own background. That one is only
// hidden, so it's back at once when the project stops or fails.

/** How long the outgoing picture stays while the layer fades out; the fade itself takes 420 ms. */
const WALLPAPER_ENGINE_SWITCH_FADE_MS = 440;
/** The next picture loads when the outgoing one is gone. */
const WALLPAPER_ENGINE_SWITCH_LOAD_MS = WALLPAPER_ENGINE_SWITCH_FADE_MS + 20;
const WALLPAPER_ENGINE_RECOVERY_PAUSE_MS = 650;
const WALLPAPER_ENGINE_LAYER_CLASSES = ['ready', 'image-ready', 'video-ready', 'engine-ready', 'freeze-ready'];

/** What the layer shows once it's ready; "dwm": nothing, since the host draws the scene behind the window. */
type WallpaperEngineShown = 'image' | 'video' | 'dwm';

/** Raised by whatever starts or ends an attempt to show a project; older work finds another number and stops. */
var wallpaperEngineLayerToken = 0;
/** Waits for the outgoing picture before the next one loads. */
var wallpaperEngineSwitchTimer = 0;
/** The user's text for the last failure; empty when there's none. */
var wallpaperEngineRuntimeError = '';

function wallpaperEngineLayerElements() {
  return {
    layer: document.getElementById('wallpaper-engine-layer'),
    image: document.getElementById('wallpaper-engine-image') as HTMLImageElement | null,
    video: document.getElementById('wallpaper-engine-video') as HTMLVideoElement | null,
  };
}

// ---- On and off ----

/** Makes a project the background, in the best form that it has. */
function activateWallpaperEngineItem(id: unknown): void {
  const item = wallpaperEngineProjectById(id);
  if (!item || !(item.playable || item.enginePlayable || item.hasPreview)) {
    return showToast('该项目没有可安全导入的媒体');
  }
  const kind = item.enginePlayable ? 'engine' : item.playable ? 'media' : 'preview';
  const mediaType = { engine: 'video', media: item.mediaType, preview: 'image' }[kind];
  wallpaperEngineSelection = normalizeWallpaperEngineSelection({ ...item, active: true, kind, mediaType });
  wallpaperEngineDesktopPreviewActive = wallpaperEngineDesktopPreviewUsesAsset = false;
  cancelWallpaperEngineHostRecovery();
  saveWallpaperEngineSelection();
  wallpaperEngineRuntimeError = '';
  applyWallpaperEngineBackground(item);
  closeWallpaperEngineLibrary();
}

/** Gives the user's own background back for good. */
function deactivateWallpaperEngineBackground(quiet?: boolean): void {
  cancelWallpaperEngineHostRecovery();
  wallpaperEngineDesktopPreviewActive = wallpaperEngineDesktopPreviewUsesAsset = false;
  wallpaperEngineSelection.active = false;
  saveWallpaperEngineSelection();
  wallpaperEngineRuntimeError = '';
  cancelWallpaperEngineSwitchTimer();
  cancelWallpaperEngineVideoRetry();
  cancelWallpaperEngineFirstFrameWait();
  wallpaperEngineHostBoundsPreparing = false;
  stopWallpaperEngineCaptureStream();
  stopWallpaperEngineNativeSession();
  wallpaperEngineLayerToken++;
  restoreOriginalBackgroundAfterWallpaperEngine();
  clearWallpaperEngineFreezeFrame(true);
  clearWallpaperEngineLayerMedia(0);
  updateWallpaperEngineEntryUi();
  renderWallpaperEngineLibrary();
  if (!quiet) showToast('已恢复原背景媒体，原设置没有被覆盖');
}

// ---- Showing a project ----

/** Starts to load the given project, else the selected one. False when there's nothing to load. */
function applyWallpaperEngineBackground(item?: WallpaperEngineProject | null, quiet?: boolean): boolean {
  const project = item ?? wallpaperEngineProjectById(wallpaperEngineSelection.id);
  if (!project || !wallpaperEngineSelection.active) {
    wallpaperEngineRuntimeError = project ? '' : '项目离线';
    restoreOriginalBackgroundAfterWallpaperEngine();
    clearWallpaperEngineLayerMedia(0);
    updateWallpaperEngineEntryUi(project ? undefined : '项目离线 · 已显示原背景');
    return false;
  }
  const kind = wallpaperEngineShownKind(project);
  if (kind === 'preview' && !project.hasPreview) {
    wallpaperEngineLayerFailed(project, kind, wallpaperEngineLayerToken);
    return false;
  }

  const { layer, image, video } = wallpaperEngineLayerElements();
  const keepsOutgoing = !!layer?.classList.contains('ready') || wallpaperEngineSwitchTimer !== 0;
  cancelWallpaperEngineSwitchTimer();
  const token = ++wallpaperEngineLayerToken;
  if (kind !== 'engine') stopWallpaperEngineNativeSession();
  restoreOriginalBackgroundAfterWallpaperEngine();
  if (!layer || !image || !video) return false;
  updateWallpaperEngineEntryUi(`正在加载 ${project.title || '壁纸'}…`);

  const load = () => {
    wallpaperEngineSwitchTimer = 0;
    const { active, id } = wallpaperEngineSelection;
    if (token !== wallpaperEngineLayerToken || !active || id !== project.id) return;
    if (kind === 'engine' && wallpaperEngineNativeHostUnavailable()) return;
    clearWallpaperEngineLayerMedia(0);
    if (kind === 'engine') startWallpaperEngineSceneLayer(project, token);
    else if (kind === 'media' && project.mediaType === 'video') loadWallpaperEngineVideo(video, project, token);
    else loadWallpaperEnginePicture(image, project, kind, token);
  };
  if (keepsOutgoing) {
    layer.classList.add('leaving');
    clearWallpaperEngineLayerMedia(WALLPAPER_ENGINE_SWITCH_FADE_MS);
    wallpaperEngineSwitchTimer = window.setTimeout(load, WALLPAPER_ENGINE_SWITCH_LOAD_MS);
  } else {
    clearWallpaperEngineLayerMedia(0);
    load();
  }

  const notices = {
    engine: '正在用 Wallpaper Engine 原生引擎载入 Scene…',
    media: 'Wallpaper Engine 壁纸已启用',
    preview: '已启用安全预览，原背景仍保留',
  };
  if (!quiet) showToast(notices[kind]);
  return true;
}

// A scene that can't run live any more shows its preview, whatever other media it has.
function wallpaperEngineShownKind(item: WallpaperEngineProject): WallpaperEngineKind {
  const { kind } = wallpaperEngineSelection;
  if (kind === 'engine' && item.enginePlayable) return 'engine';
  return kind === 'media' && item.playable ? 'media' : 'preview';
}

// Once the scene has started, it reports by itself whether it shows.
async function startWallpaperEngineSceneLayer(item: WallpaperEngineProject, token: number): Promise<void> {
  try {
    await startWallpaperEngineNativeBackground(item, token);
  } catch (error) {
    reportWallpaperEngineStartFailure(error, item, token, '[Wallpaper Engine Scene]');
  }
}

function loadWallpaperEngineVideo(video: HTMLVideoElement, item: WallpaperEngineProject, token: number): void {
  video.muted = video.loop = video.playsInline = true;
  if (item.hasPreview) video.poster = wallpaperEngineMediaUrl(item, 'preview');
  video.onloadeddata = () => {
    if (token === wallpaperEngineLayerToken) requestWallpaperEngineVideoPlayback(video, item, 'media', token, true, 0);
  };
  video.onerror = () => wallpaperEngineLayerFailed(item, 'media', token);
  video.src = wallpaperEngineMediaUrl(item, 'media');
  video.load();
}

function loadWallpaperEnginePicture(
  image: HTMLImageElement,
  item: WallpaperEngineProject,
  kind: WallpaperEngineKind,
  token: number,
): void {
  image.onload = () => wallpaperEngineLayerReady('image', token);
  image.onerror = () => wallpaperEngineLayerFailed(item, kind, token);
  image.src = wallpaperEngineMediaUrl(item, kind);
}

/** Reveals the layer, once what it is to show is there. */
function wallpaperEngineLayerReady(shown: WallpaperEngineShown, token: number): void {
  if (token !== wallpaperEngineLayerToken || !wallpaperEngineSelection.active) return;
  cancelWallpaperEngineHostRecovery();
  const { layer } = wallpaperEngineLayerElements();
  if (!layer) return;
  hideWallpaperEngineLayer(layer);
  const { classList } = document.body;
  classList.toggle('wallpaper-engine-dwm-active', shown === 'dwm');
  if (shown !== 'dwm') {
    stopWallpaperEngineGlassCaptureStream();
    layer.classList.add('ready', shown === 'video' ? 'video-ready' : 'image-ready');
    if (shown === 'video' && wallpaperEngineSelection.kind === 'engine') {
      layer.classList.add('engine-ready');
      queueWallpaperEnginePointerActivity();
    }
  }
  classList.add('wallpaper-engine-active');
  if (shown === 'dwm') {
    animateWallpaperEngineControlGlassSurface(560);
    scheduleWallpaperEngineGlassSamplerCapture(wallpaperEngineNativeSessionId, token, 0);
  }
  suspendOriginalBackgroundForWallpaperEngine();
  wallpaperEngineRuntimeError = '';
  updateWallpaperEngineEntryUi();
  renderWallpaperEngineLibrary();
}

// ---- When it fails ----

/** Shows the project's preview instead, else the user's own background. A scene first gets its tries to recover. */
function wallpaperEngineLayerFailed(
  item: WallpaperEngineProject | null,
  attemptedKind: WallpaperEngineKind,
  token: number,
): void {
  if (token !== wallpaperEngineLayerToken) return;
  if (attemptedKind === 'engine') {
    const stopped = giveUpWallpaperEngineScene();
    const triesLeft = wallpaperEngineHostRecoveryAttempt < WALLPAPER_ENGINE_HOST_RECOVERY_MAX_ATTEMPTS;
    if (wallpaperEngineHostRecoveryInFlight && triesLeft && wallpaperEngineDesktopHostIsVisible()) {
      retryWallpaperEngineHostRecovery(item, stopped);
      return;
    }
    cancelWallpaperEngineHostRecovery();
  }
  if (attemptedKind !== 'preview' && item?.hasPreview) {
    // Not stored: the next start tries again what the user has chosen.
    Object.assign(wallpaperEngineSelection, { kind: 'preview', mediaType: 'image' });
    const failure = wallpaperEngineRuntimeError || 'Wallpaper Engine 实时运行失败';
    showToast(
      attemptedKind === 'engine'
        ? `${failure}，已切换到项目预览；再次点击可重试`
        : '动态媒体解码失败，已切换到安全预览',
    );
    applyWallpaperEngineBackground(item, true);
    return;
  }
  wallpaperEngineRuntimeError = attemptedKind === 'engine' ? 'WE 引擎运行失败' : '媒体不可用';
  restoreOriginalBackgroundAfterWallpaperEngine();
  clearWallpaperEngineLayerMedia(0);
  updateWallpaperEngineEntryUi();
  showToast('壁纸媒体不可用，已恢复原背景');
}

function giveUpWallpaperEngineScene(): Promise<unknown> {
  cancelWallpaperEngineFirstFrameWait();
  if (isWallpaperEngineId(wallpaperEngineNativeSessionId)) {
    reportWallpaperEngineCaptureResult(wallpaperEngineNativeSessionId, false);
  }
  stopWallpaperEngineCaptureStream();
  return stopWallpaperEngineNativeSession();
}

async function retryWallpaperEngineHostRecovery(
  item: WallpaperEngineProject | null,
  stopped: Promise<unknown>,
): Promise<void> {
  wallpaperEngineHostBoundsPreparing = true;
  wallpaperEngineRuntimeError = '';
  restoreOriginalBackgroundAfterWallpaperEngine();
  clearWallpaperEngineLayerMedia(0);
  updateWallpaperEngineEntryUi(`正在恢复 ${item?.title || 'Wallpaper Engine'}…`);
  await stopped;
  if (!wallpaperEngineHostRecoveryInFlight || wallpaperEngineHostRecoveryRetryTimer) return;
  wallpaperEngineHostRecoveryRetryTimer = window.setTimeout(() => {
    wallpaperEngineHostRecoveryRetryTimer = 0;
    const { active, kind } = wallpaperEngineSelection;
    const wanted = wallpaperEngineHostRecoveryInFlight && active && kind === 'engine';
    if (!wanted || !wallpaperEngineDesktopHostIsVisible()) return;
    wallpaperEngineHostBoundsPreparing = false;
    restartWallpaperEngineAfterHostBoundsChange();
  }, WALLPAPER_ENGINE_RECOVERY_PAUSE_MS);
}

// ---- Emptying the layer ----

/** Now, or after `delay` milliseconds unless another attempt has begun by then. */
function clearWallpaperEngineLayerMedia(delay: number): void {
  cancelWallpaperEngineVideoRetry();
  cancelWallpaperEngineFirstFrameWait();
  const token = wallpaperEngineLayerToken;
  if (!(delay > 0)) return emptyWallpaperEngineLayer();
  setTimeout(() => {
    if (token === wallpaperEngineLayerToken) emptyWallpaperEngineLayer();
  }, delay);
}

function emptyWallpaperEngineLayer(): void {
  const { layer, image, video } = wallpaperEngineLayerElements();
  if (layer) hideWallpaperEngineLayer(layer);
  clearWallpaperEngineFreezeFrame(true);
  if (image) {
    image.onload = image.onerror = null;
    image.removeAttribute('src');
  }
  if (video) {
    video.onloadeddata = video.onerror = null;
    video.pause();
    video.srcObject = null;
    video.removeAttribute('poster');
    video.removeAttribute('src');
    video.load();
  }
  stopWallpaperEngineCaptureStream();
}

function hideWallpaperEngineLayer(layer: HTMLElement): void {
  layer.classList.remove('leaving', ...WALLPAPER_ENGINE_LAYER_CLASSES);
}

function cancelWallpaperEngineSwitchTimer(): void {
  clearTimeout(wallpaperEngineSwitchTimer);
  wallpaperEngineSwitchTimer = 0;
}

// ---- The user's own background ----

function restoreOriginalBackgroundAfterWallpaperEngine(): void {
  document.body.classList.remove('wallpaper-engine-active', 'wallpaper-engine-dwm-active');
  stopWallpaperEngineGlassCaptureStream();
  syncWallpaperEngineControlGlassSurface(true);
  try {
    applyCustomBackground();
  } catch {}
}

function suspendOriginalBackgroundForWallpaperEngine(): void {
  (document.getElementById('custom-bg-video') as HTMLVideoElement | null)?.pause();
}

// ---- Its row in the console ----

/** Says there how things stand, unless a message is given. */
function updateWallpaperEngineEntryUi(message?: string): void {
  const value = document.getElementById('wallpaper-engine-value');
  if (value) value.textContent = message || wallpaperEngineEntryText();
  const restore = document.getElementById('wallpaper-engine-restore-btn') as HTMLButtonElement | null;
  if (restore) restore.disabled = !wallpaperEngineSelection.active;
}

function wallpaperEngineEntryText(): string {
  const { active, kind, title } = wallpaperEngineSelection;
  if (!active) return '未启用 · 原背景保留';
  if (wallpaperEngineRuntimeError) return `${wallpaperEngineRuntimeError} · 已显示原背景`;
  const name = title || '已选择';
  if (kind !== 'engine') return `${name} · 原背景保留`;
  if (!wallpaperEngineDesktopPreviewActive) return `${name} · WE 引擎实时运行`;
  return `${name} · 桌面被动模式 · ${wallpaperEngineDesktopPreviewUsesAsset ? '项目预览' : '原背景'}`;
}

// ---- While the page is hidden ----

/** A hidden video pauses, and a moving picture is let go: neither can be seen, both cost power. */
function handleWallpaperEngineVisibilityChange(): void {
  const { active, kind, id, mediaType, mediaAnimated, previewAnimated } = wallpaperEngineSelection;
  if (!active) return;
  if (kind === 'engine') return handleWallpaperEngineSceneVisibilityChange();
  const { hidden, body } = document;
  const project = wallpaperEngineProjectById(id);
  if (mediaType === 'video') {
    const { video } = wallpaperEngineLayerElements();
    if (!video) return;
    if (hidden) {
      cancelWallpaperEngineVideoRetry();
      video.pause();
    } else if (body.classList.contains('wallpaper-engine-active')) {
      requestWallpaperEngineVideoPlayback(video, project, 'media', wallpaperEngineLayerToken, false, 0);
    }
  } else if (project && (kind === 'media' ? mediaAnimated : previewAnimated)) {
    if (hidden) {
      wallpaperEngineLayerToken++;
      clearWallpaperEngineLayerMedia(0);
    } else {
      applyWallpaperEngineBackground(project, true);
    }
  }
}
