// A live scene is bound to the desktop host's window. Before that window moves, resizes, hides or becomes the desktop,
// the host says so: the scene ends, under a still copy of its last picture (the freeze frame), the project's preview or
// the user's own background, and starts anew when the host asks for it. Also tells the host where the pointer is.

/** Starts in one recovery, before the preview takes the scene's place. */
const WALLPAPER_ENGINE_HOST_RECOVERY_MAX_ATTEMPTS = 3;
/** The style sheet's fade takes a little less. */
const WALLPAPER_ENGINE_FREEZE_FADE_MS = 180;
const WALLPAPER_ENGINE_FREEZE_RELEASE_MS = WALLPAPER_ENGINE_FREEZE_FADE_MS + 30;
const WALLPAPER_ENGINE_POINTER_ACTIVITY_INTERVAL_MS = 8;
const WALLPAPER_ENGINE_PREVIEW_TIMEOUT_MS = 5000;

interface WallpaperEngineHostBoundsEvent {
  /** Missing: "restart". */
  phase?: 'prepare' | 'restart';
  sessionId?: string;
  /** Such as "resize" or "window-minimize". */
  reason?: string;
  /** The window can be seen, whatever the page believes. */
  forceVisibleHost?: boolean;
}

/** What becomes of the scene while its window changes. */
interface WallpaperEngineBoundsAnswer {
  ok: boolean;
  /** Its last picture stays on the screen. */
  frozen: boolean;
  /** It's gone, and the user's own background shows. */
  suspended?: boolean;
  /** There's no scene that this could concern. */
  skipped?: boolean;
  reason?: string;
  error?: string;
}

/** What the player shows while it's the desktop. */
interface WallpaperEnginePreviewAnswer {
  ok: boolean;
  preview: boolean;
  selectedEngine: boolean;
  skipped?: boolean;
  /** The user's own background shows. */
  fallback?: boolean;
  reason?: string;
  error?: string;
}

/** The scene waits for a restart: until then none can be started. */
var wallpaperEngineHostBoundsPreparing = false;
/** Ends the subscription to the host's events. */
var wallpaperEngineHostBoundsUnsubscribe: (() => void) | null = null;
/** The player is the desktop, and something still takes the scene's place: */
var wallpaperEngineDesktopPreviewActive = false;
/** the project's preview picture, else the user's own background. */
var wallpaperEngineDesktopPreviewUsesAsset = false;
var wallpaperEngineHostRecoveryInFlight = false;
/** Starts made in this recovery. */
var wallpaperEngineHostRecoveryAttempt = 0;
/** The next start, after a failed one. */
var wallpaperEngineHostRecoveryRetryTimer = 0;
var wallpaperEngineFreezeReleaseTimer = 0;
/** Raised by each capture and each clearing of the freeze frame. */
var wallpaperEngineFreezeGeneration = 0;
var wallpaperEngineFreezeVisible = false;
var wallpaperEnginePointerActivityTimer = 0;
var wallpaperEnginePointerActivityLastSentAt = 0;
/** 0 to 65535 from edge to edge. */
var wallpaperEnginePointerActivityLatestX = 32768;
var wallpaperEnginePointerActivityLatestY = 32768;
/** Before the first move, nobody knows where the pointer is. */
var wallpaperEnginePointerActivityHasPoint = false;

// ---- Whether a scene can show ----

/** Whether the host announces its window's changes; else the page's own visibility decides. */
function wallpaperEngineUsesDesktopHostLifecycle(): boolean {
  return typeof wallpaperEngineDesktopApi()?.onWallpaperEngineHostBoundsChanged === 'function';
}

function wallpaperEngineDesktopHostIsVisible(): boolean {
  if (!wallpaperEngineUsesDesktopHostLifecycle()) return !document.hidden;
  return desktopRuntimeState?.visible !== false && desktopRuntimeState?.minimized !== true;
}

function wallpaperEngineNativeHostUnavailable(): boolean {
  return wallpaperEngineHostBoundsPreparing || (!wallpaperEngineUsesDesktopHostLifecycle() && document.hidden);
}

// ---- Before the window changes ----

/** Called by the host before its window moves, resizes or hides. A window that stays in view keeps the last picture. */
function __vorlanePrepareWallpaperEngineHostBoundsChange(
  sessionId?: unknown,
  reason?: unknown,
): WallpaperEngineBoundsAnswer {
  const { active, kind } = wallpaperEngineSelection;
  if (!active || kind !== 'engine') return { ok: true, frozen: false, skipped: true };
  if (isOtherWallpaperEngineSession(sessionId)) {
    return { ok: false, frozen: false, error: 'WALLPAPER_ENGINE_SESSION_MISMATCH' };
  }
  const cause = String(reason ?? '').slice(0, 80);
  if (/(^|[-_])(hidden|hide|minimized?|tray)([-_]|$)/i.test(cause)) {
    cancelWallpaperEngineHostRecovery();
    holdWallpaperEngineScene();
    showUserBackgroundForWallpaperEngine();
    return { ok: true, frozen: false, suspended: true, reason: cause };
  }
  const frozen = wallpaperEngineHostBoundsPreparing
    ? wallpaperEngineFreezeVisible
    : captureWallpaperEngineFreezeFrame();
  if (!frozen) return { ok: false, frozen, error: 'WALLPAPER_BOUNDS_FREEZE_UNAVAILABLE' };
  if (wallpaperEngineHostBoundsPreparing) return { ok: true, frozen, error: '' };
  holdWallpaperEngineScene();
  stopWallpaperEngineCaptureStream();
  return { ok: true, frozen, reason: cause };
}

// A late call, for a session that has been replaced since.
function isOtherWallpaperEngineSession(sessionId: unknown): boolean {
  const id = String(sessionId ?? '');
  return id !== '' && id !== wallpaperEngineNativeSessionId;
}

// No scene starts until the host asks for it, and whatever is on its way ends quietly. The host ends the session.
function holdWallpaperEngineScene(): void {
  wallpaperEngineHostBoundsPreparing = true;
  overtakeWallpaperEngineAttempt();
  wallpaperEngineNativeSessionId = '';
  wallpaperEngineCaptureMode = '';
}

function overtakeWallpaperEngineAttempt(): number {
  cancelWallpaperEngineSwitchTimer();
  cancelWallpaperEngineVideoRetry();
  cancelWallpaperEngineFirstFrameWait();
  return ++wallpaperEngineLayerToken;
}

function showUserBackgroundForWallpaperEngine(): void {
  restoreOriginalBackgroundAfterWallpaperEngine();
  clearWallpaperEngineFreezeFrame(true);
  clearWallpaperEngineLayerMedia(0);
}

/** Called by the host before the player becomes the desktop: a still picture takes the scene's place there. */
async function __vorlanePrepareWallpaperEngineDesktopPreview(
  sessionId?: unknown,
  reason?: unknown,
): Promise<WallpaperEnginePreviewAnswer> {
  const { active, kind, id } = wallpaperEngineSelection;
  if (!active || kind !== 'engine') return { ok: true, preview: false, selectedEngine: false, skipped: true };
  const answer = { preview: false, selectedEngine: true };
  if (isOtherWallpaperEngineSession(sessionId)) {
    return { ok: false, ...answer, error: 'WALLPAPER_ENGINE_SESSION_MISMATCH' };
  }
  const cause = String(reason || 'full-desktop-passive').slice(0, 80);
  const project = wallpaperEngineProjectById(id);
  wallpaperEngineDesktopPreviewActive = true;
  wallpaperEngineDesktopPreviewUsesAsset = false;
  cancelWallpaperEngineHostRecovery();
  holdWallpaperEngineScene();
  const token = wallpaperEngineLayerToken;
  showUserBackgroundForWallpaperEngine();

  const { layer, image } = wallpaperEngineLayerElements();
  if (!project?.hasPreview || !layer || !image) {
    updateWallpaperEngineEntryUi('桌面被动模式 · 已显示原背景');
    return { ok: true, ...answer, fallback: true, reason: cause };
  }
  updateWallpaperEngineEntryUi('正在准备桌面壁纸预览…');
  const error = await loadWallpaperEngineDesktopPreview(image, wallpaperEngineMediaUrl(project, 'preview'));
  const selected = wallpaperEngineSelection;
  const stillSelected = selected.active && selected.kind === 'engine' && selected.id === id;
  if (token !== wallpaperEngineLayerToken || !stillSelected) {
    return { ok: false, ...answer, error: 'WALLPAPER_DESKTOP_PREVIEW_SUPERSEDED' };
  }
  if (error) {
    restoreOriginalBackgroundAfterWallpaperEngine();
    clearWallpaperEngineLayerMedia(0);
    updateWallpaperEngineEntryUi('桌面被动模式 · 已显示原背景');
    return { ok: true, ...answer, fallback: true, reason: cause, error };
  }
  wallpaperEngineDesktopPreviewUsesAsset = true;
  wallpaperEngineLayerReady('image', token);
  updateWallpaperEngineEntryUi('桌面被动模式 · 项目预览');
  return { ok: true, ...answer, preview: true, reason: cause };
}

// The failure's code; empty once the picture is there. Its listeners are its own: by the time it gives up, the layer's
// picture may already be loading for somebody else.
function loadWallpaperEngineDesktopPreview(image: HTMLImageElement, src: string): Promise<string> {
  return new Promise(resolve => {
    const listening = new AbortController();
    const settle = (error: string) => {
      clearTimeout(timer);
      listening.abort();
      resolve(error);
    };
    const { signal } = listening;
    const timer = setTimeout(settle, WALLPAPER_ENGINE_PREVIEW_TIMEOUT_MS, 'WALLPAPER_DESKTOP_PREVIEW_LOAD_TIMEOUT');
    image.addEventListener('load', () => settle(''), { signal });
    image.addEventListener('error', () => settle('WALLPAPER_DESKTOP_PREVIEW_LOAD_FAILED'), { signal });
    image.src = src;
  });
}

// ---- And afterwards ----

/** What the host says of its window's changes. */
function handleWallpaperEngineHostBoundsChange(event: WallpaperEngineHostBoundsEvent): void {
  const { phase = 'restart', sessionId, reason, forceVisibleHost } = event;
  if (phase === 'prepare') __vorlanePrepareWallpaperEngineHostBoundsChange(sessionId, reason);
  if (phase !== 'restart' || (!wallpaperEngineHostBoundsPreparing && !wallpaperEngineDesktopPreviewActive)) return;
  if (document.hidden && forceVisibleHost !== true) return; // starts when the page comes into view
  wallpaperEngineDesktopPreviewActive = wallpaperEngineDesktopPreviewUsesAsset = false;
  wallpaperEngineHostBoundsPreparing = false;
  restartWallpaperEngineAfterHostBoundsChange();
}

/** Starts the chosen scene anew. */
async function restartWallpaperEngineAfterHostBoundsChange(): Promise<void> {
  const { active, kind, id } = wallpaperEngineSelection;
  if (!active || kind !== 'engine' || wallpaperEngineNativeHostUnavailable()) return;
  const item = wallpaperEngineProjectById(id);
  if (!item?.enginePlayable) return clearWallpaperEngineFreezeFrame();
  const token = overtakeWallpaperEngineAttempt();
  wallpaperEngineHostRecoveryInFlight = true;
  wallpaperEngineHostRecoveryAttempt++;
  wallpaperEngineRuntimeError = '';
  updateWallpaperEngineEntryUi(`正在恢复 ${item.title || 'Wallpaper Engine'}…`);
  try {
    await startWallpaperEngineNativeBackground(item, token);
  } catch (error) {
    reportWallpaperEngineStartFailure(error, item, token, '[Wallpaper Engine Scene bounds restart]');
  }
}

/** Forgets the starts made so far, too. */
function cancelWallpaperEngineHostRecovery(): void {
  clearTimeout(wallpaperEngineHostRecoveryRetryTimer);
  wallpaperEngineHostRecoveryRetryTimer = 0;
  wallpaperEngineHostRecoveryInFlight = false;
  wallpaperEngineHostRecoveryAttempt = 0;
}

/** For a live scene. A host that announces its window's changes has the last word. */
function handleWallpaperEngineSceneVisibilityChange(): void {
  if (wallpaperEngineDesktopPreviewActive) return;
  if (!document.hidden) {
    if (!wallpaperEngineHostBoundsPreparing || !wallpaperEngineProjectById(wallpaperEngineSelection.id)) return;
    wallpaperEngineHostBoundsPreparing = false;
    restartWallpaperEngineAfterHostBoundsChange();
  } else if (!wallpaperEngineUsesDesktopHostLifecycle()) {
    __vorlanePrepareWallpaperEngineHostBoundsChange(wallpaperEngineNativeSessionId, 'document-hidden');
    stopWallpaperEngineNativeSession();
  }
}

/** The page goes away; the host ends the session by itself. */
function handleWallpaperEnginePageHide(): void {
  wallpaperEngineHostBoundsUnsubscribe?.();
  wallpaperEngineHostBoundsUnsubscribe = null;
  overtakeWallpaperEngineAttempt();
  cancelWallpaperEnginePointerActivity();
  stopWallpaperEngineCaptureStream();
  clearWallpaperEngineFreezeFrame(true);
}

// ---- The freeze frame ----

/** Lays a copy of the scene's picture over the layer. False when there's none to copy. */
function captureWallpaperEngineFreezeFrame(): boolean {
  const { layer, video } = wallpaperEngineLayerElements();
  const canvas = document.getElementById('wallpaper-engine-freeze') as HTMLCanvasElement | null;
  if (!layer || !canvas || !video || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return false;
  const { videoWidth, videoHeight } = video;
  if (!videoWidth || !videoHeight) return false;
  clearTimeout(wallpaperEngineFreezeReleaseTimer);
  wallpaperEngineFreezeGeneration++;

  const scale = Math.min(1, 3840 / videoWidth, 2160 / videoHeight);
  // Only the part that the enlarged video shows.
  const visible = (size: number, factor: number) => clampRange(Math.round(size / Math.max(1, factor)), 1, size);
  const width = visible(videoWidth, wallpaperEngineCaptureViewportScaleX);
  const height = visible(videoHeight, wallpaperEngineCaptureViewportScaleY);
  try {
    canvas.width = Math.max(1, Math.round(videoWidth * scale));
    canvas.height = Math.max(1, Math.round(videoHeight * scale));
    const context = canvas.getContext('2d', { alpha: false, desynchronized: true }) ?? canvas.getContext('2d')!;
    context.globalCompositeOperation = 'copy';
    context.drawImage(video, 0, 0, width, height, 0, 0, canvas.width, canvas.height);
  } catch {
    return false;
  }
  wallpaperEngineFreezeVisible = true;
  layer.classList.add('ready', 'video-ready', 'engine-ready', 'freeze-ready');
  document.body.classList.add('wallpaper-engine-active');
  return true;
}

/** Fades it out, or takes it away at once, and gives its memory back. */
function clearWallpaperEngineFreezeFrame(immediate?: boolean): void {
  clearTimeout(wallpaperEngineFreezeReleaseTimer);
  const generation = ++wallpaperEngineFreezeGeneration;
  wallpaperEngineFreezeVisible = false;
  document.getElementById('wallpaper-engine-layer')?.classList.remove('freeze-ready');
  const release = () => {
    const canvas = document.getElementById('wallpaper-engine-freeze') as HTMLCanvasElement | null;
    if (!canvas || generation !== wallpaperEngineFreezeGeneration || wallpaperEngineFreezeVisible) return;
    canvas.width = canvas.height = 1;
  };
  if (immediate) release();
  else wallpaperEngineFreezeReleaseTimer = window.setTimeout(release, WALLPAPER_ENGINE_FREEZE_RELEASE_MS);
}

// ---- The pointer ----

/** Tells the host soon where the pointer is, so that a captured scene can follow it. */
function queueWallpaperEnginePointerActivity(event?: MouseEvent): void {
  if (event) rememberWallpaperEnginePointerPosition(event);
  if (!wallpaperEnginePointerActivityHasPoint || wallpaperEnginePointerActivityTimer) return;
  if (!wallpaperEnginePointerActivityReady()) return;
  const sinceLast = performance.now() - wallpaperEnginePointerActivityLastSentAt;
  const pause = Math.max(0, WALLPAPER_ENGINE_POINTER_ACTIVITY_INTERVAL_MS - sinceLast);
  wallpaperEnginePointerActivityTimer = window.setTimeout(flushWallpaperEnginePointerActivity, pause);
}

function rememberWallpaperEnginePointerPosition({ clientX, clientY }: { clientX: number; clientY: number }): void {
  if (!Number.isFinite(clientX) || !Number.isFinite(clientY)) return;
  const { clientWidth, clientHeight } = document.documentElement;
  const unit = (at: number, size: number) => Math.round(clamp01(at / Math.max(1, size - 1)) * 65535);
  wallpaperEnginePointerActivityLatestX = unit(clientX, clientWidth || innerWidth);
  wallpaperEnginePointerActivityLatestY = unit(clientY, clientHeight || innerHeight);
  wallpaperEnginePointerActivityHasPoint = true;
}

/** Whether a captured scene shows that could follow the pointer. */
function wallpaperEnginePointerActivityReady(): boolean {
  const { active, kind } = wallpaperEngineSelection;
  if (!active || kind !== 'engine' || !wallpaperEngineCaptureStream || wallpaperEngineHostBoundsPreparing) return false;
  return (
    isWallpaperEngineId(wallpaperEngineNativeSessionId) &&
    wallpaperEngineDesktopHostIsVisible() &&
    document.getElementById('wallpaper-engine-layer')?.classList.contains('engine-ready') === true
  );
}

function flushWallpaperEnginePointerActivity(): void {
  wallpaperEnginePointerActivityTimer = 0;
  if (!wallpaperEnginePointerActivityHasPoint || !wallpaperEnginePointerActivityReady()) return;
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.reportWallpaperEnginePointerActivity !== 'function') return;
  wallpaperEnginePointerActivityLastSentAt = performance.now();
  const report = {
    sessionId: wallpaperEngineNativeSessionId,
    xUnit: wallpaperEnginePointerActivityLatestX,
    yUnit: wallpaperEnginePointerActivityLatestY,
  };
  tellDesktopHost(() => host.reportWallpaperEnginePointerActivity!(report));
}

function cancelWallpaperEnginePointerActivity(): void {
  clearTimeout(wallpaperEnginePointerActivityTimer);
  wallpaperEnginePointerActivityTimer = 0;
  wallpaperEnginePointerActivityLastSentAt = 0;
}
