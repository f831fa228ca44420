// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

var gestureActive: any;
var handLmLastSeen: any;
var handLmSmooth: any;
var wallpaperEngineNativeSessionId = '';
var wallpaperEngineDesktopPreviewActive = false;
var wallpaperEngineDesktopPreviewUsesAsset = false;
var wallpaperEngineHostBoundsPreparing = false;
var wallpaperEngineHostBoundsUnsubscribe: (() => void) | null = null;
var wallpaperEngineHostRecoveryInFlight = false;
var wallpaperEngineHostRecoveryAttempt = 0;
var wallpaperEngineHostRecoveryRetryTimer = 0;
var WALLPAPER_ENGINE_HOST_RECOVERY_MAX_ATTEMPTS = 3;

function closeUploadTip(..._: unknown[]): void {}
function closeVisualGuide(_markSeen?: boolean): void {}
function getVorlaneMobileLyricLayout(..._: any[]): any {}
function idleGuidePointerDown(..._: unknown[]): void {}
function idleGuidePointerLeave(..._: unknown[]): void {}
function idleGuidePointerMove(..._: unknown[]): void {}
function idleGuidePointerUp(..._: unknown[]): void {}
function idleGuideWheel(..._: unknown[]): void {}
function initIdleGuideCanvas(..._: unknown[]): void {}
function maybeRunStartupVisualGuide(..._: unknown[]): boolean {
  return false;
}
function maybeShowUploadTipOnce(..._: unknown[]): void {}
function nextVisualGuideStep(): void {}
function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
function shouldVorlaneMobileLockLyrics(..._: unknown[]): boolean {
  return false;
}
function showVisualGuideStep(..._: unknown[]): void {}
function startVisualGuide(_opts?: { manual?: boolean; source?: string }): void {}
function startGestureControl(): void {}
function stopGestureControl(): void {}
function syncWallpaperEngineCaptureFrameRate(): Promise<unknown> {
  return Promise.resolve();
}

// Live wallpapers: running a scene, its window's changes, and playing the layer's video.
function cancelWallpaperEngineFirstFrameWait(): void {}
function cancelWallpaperEngineHostRecovery(): void {}
function cancelWallpaperEngineVideoRetry(): void {}
function clearWallpaperEngineFreezeFrame(_immediate?: boolean): void {}
/** The subscriber of the host's bounds events. */
function handleWallpaperEngineHostBoundsChange(_event: object): void {}
/** The page is being left. */
function handleWallpaperEnginePageHide(): void {}
/** The page has been hidden or shown while the selection, of kind "engine", is active. */
function handleWallpaperEngineSceneVisibilityChange(): void {}
function queueWallpaperEnginePointerActivity(_event?: MouseEvent): void {}
function reportWallpaperEngineCaptureResult(_sessionId: string, _ok: boolean): Promise<unknown> {
  return Promise.resolve({ ok: false });
}
function requestWallpaperEngineVideoPlayback(
  video: HTMLVideoElement,
  _item: WallpaperEngineProject | undefined,
  _kind: 'engine' | 'media',
  token: number,
  revealLayer: boolean,
  _attempt: number,
): void {
  video.play().catch(() => {});
  if (revealLayer) wallpaperEngineLayerReady('video', token);
}
function restartWallpaperEngineAfterHostBoundsChange(): void {}
function scheduleWallpaperEngineGlassSamplerCapture(_sessionId: string, _token: number, _attempt: number): boolean {
  return false;
}
function startWallpaperEngineNativeBackground(_item: WallpaperEngineProject, _token: number): Promise<void> {
  return Promise.reject(new Error('WALLPAPER_ENGINE_RUNTIME_UNAVAILABLE'));
}
function stopWallpaperEngineCaptureStream(_keepPreparedStreams?: boolean): void {}
function stopWallpaperEngineGlassCaptureStream(_keepPreparedStreams?: boolean): void {}
function stopWallpaperEngineNativeSession(_sessionId?: string): Promise<unknown> {
  return Promise.resolve({ ok: true });
}
function wallpaperEngineDesktopHostIsVisible(): boolean {
  return !document.hidden;
}
function wallpaperEngineNativeHostUnavailable(): boolean {
  return document.hidden;
}
function wallpaperEngineRuntimeErrorText(_error: unknown): string {
  return 'WE 引擎运行失败';
}
