// A scene that the user's Wallpaper Engine runs live in a window of the desktop host: a scene session. The host either
// lets the player capture that window, or draws the scene behind the transparent player by itself ("dwm-thumbnail").
// Whatever waits here asks afterwards whether its session is still wanted, and ends one that nobody else knows.

/** By then a new capture must have shown its first picture. */
const WALLPAPER_ENGINE_FIRST_FRAME_TIMEOUT_MS = 8000;
const WALLPAPER_ENGINE_PLAY_RETRY_MS = 160;
const WALLPAPER_ENGINE_MAX_PLAY_RETRIES = 2;

/** What the host says of a scene that it has started, or of the reason why not. */
interface WallpaperEngineSceneResult {
  ok?: boolean;
  /** Comes with some failures, too. */
  sessionId?: string;
  error?: string;
  /** "dwm-thumbnail", "main-prepared"; anything else is a stream that the page prepared. */
  captureMode?: string;
  /** Why there's no stream of the window. */
  captureError?: string;
  sourceWindowAligned?: boolean;
  hostWindowRect?: { left?: number; top?: number; right?: number; bottom?: number };
  sourceWindowVisibleWidth?: number;
  sourceWindowVisibleHeight?: number;
  width?: number;
  height?: number;
}

/** The host's answer to a report; only all three together confirm that the session is shown. */
interface WallpaperEngineCaptureAck {
  ok?: boolean;
  accepted?: boolean;
  captureReady?: boolean;
  error?: string;
}

interface WallpaperEngineFirstFrameWait {
  video: HTMLVideoElement;
  timer: number;
  /** Of `requestVideoFrameCallback`; 0 when that isn't used. */
  videoFrame: number;
  /** Without such callbacks: the listener for the first data, and the two paints after it. */
  onLoadedData: (() => void) | null;
  firstPaint: number;
  secondPaint: number;
}

/** Of the live scene session; empty without one. */
var wallpaperEngineNativeSessionId = '';
/** How the live session reaches the player; empty while none shows. */
var wallpaperEngineCaptureMode: '' | 'dwm-thumbnail' | 'main-prepared' | 'renderer-prepared' = '';
/** What the layer's video shows. */
var wallpaperEngineCaptureStream: MediaStream | null = null;
var wallpaperEngineFirstFrameWait: WallpaperEngineFirstFrameWait | null = null;
var wallpaperEngineVideoRetryTimer = 0;
/** How much the layer's video is enlarged, so that what a captured picture holds beyond the scene falls outside. */
var wallpaperEngineCaptureViewportScaleX = 1;
var wallpaperEngineCaptureViewportScaleY = 1;

// ---- Starting a scene ----

/** Whether the project is still the one to show, and a scene can show at all. */
function wallpaperEngineNativeStartIsCurrent(item: WallpaperEngineProject, token: number): boolean {
  const { active, id } = wallpaperEngineSelection;
  return token === wallpaperEngineLayerToken && active && id === item.id && !wallpaperEngineNativeHostUnavailable();
}

/** Has the host run the project's scene and takes it into use. Rejects with a failure code when that comes to nothing;
 *  afterwards `wallpaperEngineLayerReady` and `wallpaperEngineLayerFailed` tell how it goes on. */
async function startWallpaperEngineNativeBackground(item: WallpaperEngineProject, token: number): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.startWallpaperEngineScene !== 'function') throw new Error('WALLPAPER_ENGINE_RUNTIME_UNAVAILABLE');
  if (!wallpaperEngineNativeStartIsCurrent(item, token)) throw new Error('WALLPAPER_ENGINE_START_SUPERSEDED');

  const scene: WallpaperEngineSceneResult | null = await host.startWallpaperEngineScene({
    id: item.id,
    width: clampRange(Math.round(innerWidth) || 1920, 640, 3840),
    height: clampRange(Math.round(innerHeight) || 1080, 360, 2160),
    fps: wallpaperEngineCaptureFpsPreference(),
  });
  const sessionId = String(scene?.sessionId ?? '');
  if (!scene || scene.ok === false) {
    if (isWallpaperEngineId(sessionId)) await giveUpWallpaperEngineSession(sessionId);
    throw new Error(scene?.error || 'WALLPAPER_ENGINE_SCENE_START_FAILED');
  }
  if (!isWallpaperEngineId(sessionId)) throw new Error('WALLPAPER_ENGINE_SESSION_INVALID');
  if (!wallpaperEngineNativeStartIsCurrent(item, token)) {
    await giveUpWallpaperEngineSession(sessionId);
    throw new Error('WALLPAPER_ENGINE_START_SUPERSEDED');
  }
  if (scene.captureMode === 'dwm-thumbnail') await useWallpaperEngineThumbnail(item, token, sessionId);
  else await useWallpaperEngineCapture(item, token, sessionId, scene);
}

/** Takes a rejected start to the failure policy, unless something newer has taken its place. */
function reportWallpaperEngineStartFailure(
  error: unknown,
  item: WallpaperEngineProject,
  token: number,
  label: string,
): void {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const superseded = `${code} ${message}`.includes('WALLPAPER_ENGINE_START_SUPERSEDED');
  if (superseded || token !== wallpaperEngineLayerToken || wallpaperEngineNativeHostUnavailable()) return;
  console.warn(label, error);
  wallpaperEngineRuntimeError = wallpaperEngineRuntimeErrorText(error);
  wallpaperEngineLayerFailed(item, 'engine', token);
}

// The host draws the scene behind the player: the page shows nothing of its own.
async function useWallpaperEngineThumbnail(
  item: WallpaperEngineProject,
  token: number,
  sessionId: string,
): Promise<void> {
  stopWallpaperEngineCaptureStream();
  wallpaperEngineCaptureMode = 'dwm-thumbnail';
  wallpaperEngineNativeSessionId = sessionId;
  const ack = await reportWallpaperEngineCaptureResult(sessionId, true);
  if (!wallpaperEngineNativeStartIsCurrent(item, token) || sessionId !== wallpaperEngineNativeSessionId) return;
  if (!isWallpaperEngineCaptureConfirmed(ack)) {
    wallpaperEngineRuntimeError = wallpaperEngineRuntimeErrorText(ack.error || 'WALLPAPER_ENGINE_DWM_SURFACE_FAILED');
    wallpaperEngineLayerFailed(item, 'engine', token);
    return;
  }
  wallpaperEngineLayerReady('dwm', token);
  clearWallpaperEngineFreezeFrame();
}

async function useWallpaperEngineCapture(
  item: WallpaperEngineProject,
  token: number,
  sessionId: string,
  scene: WallpaperEngineSceneResult,
): Promise<void> {
  stopWallpaperEngineGlassCaptureStream();
  const stream = takeWallpaperEnginePreparedCaptureStream(sessionId);
  const video = document.getElementById('wallpaper-engine-video') as HTMLVideoElement | null;
  if (!stream || !video) {
    stopWallpaperEngineMediaStream(stream);
    await giveUpWallpaperEngineSession(sessionId);
    if (stream) throw new Error('WALLPAPER_ENGINE_VIDEO_LAYER_MISSING');
    throw new Error(scene.captureError || 'WALLPAPER_CAPTURE_PREPARED_STREAM_MISSING');
  }

  stopWallpaperEngineCaptureStream(true);
  wallpaperEngineCaptureStream = stream;
  wallpaperEngineCaptureMode = scene.captureMode === 'main-prepared' ? 'main-prepared' : 'renderer-prepared';
  wallpaperEngineNativeSessionId = sessionId;

  const fail = () => wallpaperEngineLayerFailed(item, 'engine', token);
  const play = () => requestWallpaperEngineVideoPlayback(video, item, 'engine', token, false, 0);
  video.muted = video.playsInline = true;
  video.loop = false;
  video.onloadedmetadata = () => {
    if (token !== wallpaperEngineLayerToken) return;
    calibrateWallpaperEngineCaptureViewport(video, scene);
    play();
  };
  video.onerror = fail;
  video.srcObject = stream;
  waitForWallpaperEngineVideoFirstFrame(video, item, token, sessionId, scene);
  const [track] = stream.getVideoTracks();
  if (track) {
    preferWallpaperEngineMotion(track);
    track.onended = () => {
      if (!wallpaperEngineNativeHostUnavailable()) fail();
    };
  }
  play();
}

// ---- The first picture ----

/** The layer is revealed only once a picture of the new scene is on the screen and the host has heard of it. */
function waitForWallpaperEngineVideoFirstFrame(
  video: HTMLVideoElement,
  item: WallpaperEngineProject,
  token: number,
  sessionId: string,
  scene?: WallpaperEngineSceneResult | null,
): void {
  cancelWallpaperEngineFirstFrameWait();
  const isWanted = () =>
    wallpaperEngineNativeStartIsCurrent(item, token) && sessionId === wallpaperEngineNativeSessionId;
  const isShown = () =>
    isWanted() && wallpaperEngineCaptureStream !== null && video.srcObject === wallpaperEngineCaptureStream;

  const wait: WallpaperEngineFirstFrameWait = {
    video,
    timer: 0,
    videoFrame: 0,
    onLoadedData: null,
    firstPaint: 0,
    secondPaint: 0,
  };
  wallpaperEngineFirstFrameWait = wait;
  wait.timer = window.setTimeout(() => {
    if (wait !== wallpaperEngineFirstFrameWait) return;
    cancelWallpaperEngineFirstFrameWait();
    if (isWanted()) wallpaperEngineLayerFailed(item, 'engine', token);
  }, WALLPAPER_ENGINE_FIRST_FRAME_TIMEOUT_MS);

  const onFrame = async () => {
    if (wait !== wallpaperEngineFirstFrameWait) return;
    cancelWallpaperEngineFirstFrameWait();
    if (!isShown()) return;
    const ack = await reportWallpaperEngineCaptureResult(sessionId, true);
    if (!isShown()) return;
    if (!isWallpaperEngineCaptureConfirmed(ack)) {
      const error = ack.error || 'WALLPAPER_CAPTURE_CONFIRMATION_FAILED';
      wallpaperEngineRuntimeError = wallpaperEngineRuntimeErrorText(error);
      wallpaperEngineLayerFailed(item, 'engine', token);
      return;
    }
    calibrateWallpaperEngineCaptureViewport(video, scene);
    wallpaperEngineLayerReady('video', token);
    clearWallpaperEngineFreezeFrame();
  };
  if (typeof video.requestVideoFrameCallback === 'function') {
    wait.videoFrame = video.requestVideoFrameCallback(onFrame);
    return;
  }
  // The element has served other sessions: its data alone doesn't prove that the new scene is on the screen.
  wait.onLoadedData = () => {
    wait.firstPaint = requestAnimationFrame(() => {
      wait.secondPaint = requestAnimationFrame(onFrame);
    });
  };
  video.addEventListener('loadeddata', wait.onLoadedData, { once: true });
}

function cancelWallpaperEngineFirstFrameWait(): void {
  const wait = wallpaperEngineFirstFrameWait;
  if (!wait) return;
  wallpaperEngineFirstFrameWait = null;
  clearTimeout(wait.timer);
  if (wait.videoFrame) wait.video.cancelVideoFrameCallback?.(wait.videoFrame);
  if (wait.onLoadedData) wait.video.removeEventListener('loadeddata', wait.onLoadedData);
  cancelAnimationFrame(wait.firstPaint);
  cancelAnimationFrame(wait.secondPaint);
}

// ---- Playing the layer's video ----

/** Plays the layer's video, of a scene as well as of a project's own film. `revealLayer`: shows the layer once it plays,
 *  or once it's clear that it can't play for now. */
function requestWallpaperEngineVideoPlayback(
  video: HTMLVideoElement | null,
  item: WallpaperEngineProject | null,
  kind: 'engine' | 'media',
  token: number,
  revealLayer: boolean,
  attempt: number,
): void {
  cancelWallpaperEngineVideoRetry();
  if (!video || !isWallpaperEngineAttemptWanted(token)) return;
  const reveal = () => {
    if (revealLayer && isWallpaperEngineAttemptWanted(token)) wallpaperEngineLayerReady('video', token);
  };
  if (isWallpaperEngineVideoHeldBack(kind)) {
    video.pause();
    reveal();
    return;
  }
  const fail = (error: unknown) =>
    handleWallpaperEngineVideoPlayFailure(error, video, item, kind, token, revealLayer, attempt);
  try {
    const playing: Promise<void> | undefined = video.play();
    if (playing) playing.then(reveal, fail);
    else reveal();
  } catch (error) {
    fail(error);
  }
}

/** An interrupted start is tried again; any other refusal ends the attempt to show the project. */
function handleWallpaperEngineVideoPlayFailure(
  error: unknown,
  video: HTMLVideoElement,
  item: WallpaperEngineProject | null,
  kind: 'engine' | 'media',
  token: number,
  revealLayer: boolean,
  attempt: number,
): void {
  if (!isWallpaperEngineAttemptWanted(token)) return;
  const { name, message } = (error ?? {}) as { name?: unknown; message?: unknown };
  const heldBack = isWallpaperEngineVideoHeldBack(kind);
  const interrupted = name === 'AbortError' || /interrupted|pause\(\)|new load request/i.test(String(message ?? ''));
  if (!heldBack && !interrupted) return wallpaperEngineLayerFailed(item, kind, token);
  if (revealLayer) wallpaperEngineLayerReady('video', token);
  if (heldBack || attempt >= WALLPAPER_ENGINE_MAX_PLAY_RETRIES) return;
  cancelWallpaperEngineVideoRetry();
  wallpaperEngineVideoRetryTimer = window.setTimeout(() => {
    wallpaperEngineVideoRetryTimer = 0;
    requestWallpaperEngineVideoPlayback(video, item, kind, token, false, attempt + 1);
  }, WALLPAPER_ENGINE_PLAY_RETRY_MS);
}

function cancelWallpaperEngineVideoRetry(): void {
  clearTimeout(wallpaperEngineVideoRetryTimer);
  wallpaperEngineVideoRetryTimer = 0;
}

function isWallpaperEngineAttemptWanted(token: number): boolean {
  return token === wallpaperEngineLayerToken && wallpaperEngineSelection.active;
}

// Nobody could see it play.
function isWallpaperEngineVideoHeldBack(kind: 'engine' | 'media'): boolean {
  return kind === 'engine' ? wallpaperEngineNativeHostUnavailable() : document.hidden;
}

// ---- The part of a captured picture that is the scene ----

/** On a scaled display a captured picture can reach further right and down than the scene does: enlarges the video from
 *  its upper left corner until only the scene is in view. */
function calibrateWallpaperEngineCaptureViewport(
  video: HTMLVideoElement | null,
  scene?: WallpaperEngineSceneResult | null,
): { scaleX: number; scaleY: number } {
  resetWallpaperEngineCaptureViewport(video);
  if (!video || scene?.sourceWindowAligned !== true) return { scaleX: 1, scaleY: 1 };
  const content = wallpaperEngineCaptureContentSize(scene);
  let scaleX = wallpaperEngineViewportFactor(video.videoWidth || scene.width, content.width);
  let scaleY = wallpaperEngineViewportFactor(video.videoHeight || scene.height, content.height);
  // Both come from the one scale of the display; what lies between them is rounding.
  if (scaleX !== 1 && scaleY !== 1 && Math.abs(scaleX - scaleY) <= 0.035) scaleX = scaleY = (scaleX + scaleY) / 2;

  wallpaperEngineCaptureViewportScaleX = scaleX;
  wallpaperEngineCaptureViewportScaleY = scaleY;
  const [x, y] = [scaleX.toFixed(6), scaleY.toFixed(6)];
  video.style.transformOrigin = '0 0';
  video.style.transform = scaleX === 1 && scaleY === 1 ? '' : `scale(${x}, ${y})`;
  const layer = document.getElementById('wallpaper-engine-layer');
  if (layer) Object.assign(layer.dataset, { captureScaleX: x, captureScaleY: y });
  return { scaleX, scaleY };
}

// Factors too close to 1 are measuring errors, those beyond 4 no display's.
function wallpaperEngineViewportFactor(frame: unknown, content: number): number {
  const factor = content > 0 ? (Number(frame) || 0) / content : 1;
  return factor > 1.015 && factor < 4.01 ? factor : 1;
}

function wallpaperEngineCaptureContentSize(scene?: WallpaperEngineSceneResult | null) {
  const { left, top, right, bottom } = scene?.hostWindowRect ?? {};
  const width = Math.abs(Number(right) - Number(left)) || Number(scene?.sourceWindowVisibleWidth);
  const height = Math.abs(Number(bottom) - Number(top)) || Number(scene?.sourceWindowVisibleHeight);
  return { width: width > 0 ? width : 0, height: height > 0 ? height : 0 };
}

function resetWallpaperEngineCaptureViewport(
  video = document.getElementById('wallpaper-engine-video') as HTMLVideoElement | null,
): void {
  wallpaperEngineCaptureViewportScaleX = wallpaperEngineCaptureViewportScaleY = 1;
  if (video) video.style.transform = video.style.transformOrigin = '';
  const layer = document.getElementById('wallpaper-engine-layer');
  delete layer?.dataset.captureScaleX;
  delete layer?.dataset.captureScaleY;
}

// ---- Ending ----

/** Ends the capture, not the session. With `keepPreparedStreams`, streams that wait to be taken go on waiting. */
function stopWallpaperEngineCaptureStream(keepPreparedStreams?: boolean): void {
  cancelWallpaperEngineFirstFrameWait();
  cancelWallpaperEnginePointerActivity();
  if (!keepPreparedStreams) stopWallpaperEnginePreparedCaptureStreams();
  const stream = wallpaperEngineCaptureStream;
  wallpaperEngineCaptureStream = null;
  wallpaperEngineCaptureMode = '';
  stopWallpaperEngineMediaStream(stream);
  stopWallpaperEngineGlassCaptureStream(keepPreparedStreams);
  const video = document.getElementById('wallpaper-engine-video') as HTMLVideoElement | null;
  resetWallpaperEngineCaptureViewport(video);
  if (!video) return;
  video.onloadedmetadata = null;
  if (video.srcObject) video.srcObject = null; // even setting null again would reload a project's own film
}

// A session that the layer doesn't show.
async function giveUpWallpaperEngineSession(sessionId: string): Promise<void> {
  stopWallpaperEnginePreparedCaptureStreams(sessionId);
  await reportWallpaperEngineCaptureResult(sessionId, false);
  await stopWallpaperEngineNativeSession(sessionId);
}

/** Has the host end one session; without an argument, every one. */
async function stopWallpaperEngineNativeSession(sessionId?: string): Promise<unknown> {
  const all = sessionId === undefined;
  const ended = sessionId || wallpaperEngineNativeSessionId;
  if (ended === wallpaperEngineNativeSessionId) wallpaperEngineNativeSessionId = '';
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.stopWallpaperEngineScene !== 'function') return { ok: true };
  try {
    return await host.stopWallpaperEngineScene({ sessionId: ended, all });
  } catch {
    return { ok: false };
  }
}

/** Tells the host whether the player shows the session. */
async function reportWallpaperEngineCaptureResult(sessionId: string, ok: boolean): Promise<WallpaperEngineCaptureAck> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.reportWallpaperEngineCaptureResult !== 'function') return { ok: false };
  try {
    const report = { sessionId: String(sessionId), ok: ok === true };
    return (await host.reportWallpaperEngineCaptureResult(report)) ?? { ok: false };
  } catch {
    return { ok: false };
  }
}

function isWallpaperEngineCaptureConfirmed({ ok, accepted, captureReady }: WallpaperEngineCaptureAck): boolean {
  return ok === true && accepted === true && captureReady === true;
}

// ---- What the user reads ----

/** The first text whose code the failure names. */
function wallpaperEngineRuntimeErrorText(error: any): string {
  const failure = String(error?.code || error?.message || (error ?? ''));
  const texts: [RegExp, string][] = [
    [
      /WALLPAPER_ENGINE_HOST_ELEVATED/,
      'Vorlane 正以管理员身份运行，无法捕获 WE 实时窗口；请取消“以管理员身份运行”后重启播放器',
    ],
    [/WALLPAPER_ENGINE_NOT_INSTALLED/, '未找到 Wallpaper Engine 本体'],
    [/WALLPAPER_ENGINE_SIGNATURE_INVALID/, 'Wallpaper Engine 运行时签名无效'],
    [
      /WALLPAPER_ENGINE_WINDOW_CLOSE_FAILED/,
      '上一次 Vorlane 实时壁纸窗口仍在收尾，请稍后重试；Wallpaper Engine 本体会保留',
    ],
    [
      /WALLPAPER_ENGINE_DWM_SURFACE_FAILED|WALLPAPER_ENGINE_PARALLAX_RELAY_FAILED/,
      'WE 原生鼠标视差连接失败，本次会话已关闭；请再次点击重连',
    ],
    [/WALLPAPER_ENGINE_CONTROL_FAILED/, 'WE 场景控制暂时未就绪，请稍后重试'],
    [/WALLPAPER_ENGINE_WINDOW_TIMEOUT/, 'WE 场景窗口启动超时'],
    [/WALLPAPER_ENGINE_CAPTURE_UNAVAILABLE|WALLPAPER_CAPTURE_UNSUPPORTED/, '当前系统不支持实时窗口捕获'],
    [/InvalidStateError/, 'WE 实时画面连接需要 Vorlane 保持在前台'],
    [/NotAllowedError|Permission denied|PermissionDismissed/i, 'WE 实时画面捕获权限被拒绝'],
    [/NotReadableError/, 'WE 实时捕获通道暂时忙，已清理本次会话；请再次点击重连'],
    [/WALLPAPER_ENGINE_REFRESH_SUPERSEDED/, 'WE 实时窗口正在切换，请重试'],
    [/WALLPAPER_CAPTURE_PREPARE_TIMEOUT/, 'WE 实时画面连接超时'],
    [
      /WALLPAPER_CAPTURE_PREPARE_HANDLER_MISSING|WALLPAPER_CAPTURE_PREPARED_STREAM_MISSING/,
      'WE 实时画面连接尚未准备完成',
    ],
    [/WALLPAPER_CAPTURE_FAILED|WALLPAPER_CAPTURE_STREAM_EMPTY/, 'WE 实时画面连接失败'],
    [/WALLPAPER_SCENE_PACKAGE_INVALID/, '所选 .pkg/.pak 不是有效的 Wallpaper Engine PKGV 场景包'],
    [/WALLPAPER_SCENE_MANIFEST_INVALID/, '该场景缺少有效的 project.json'],
    [/WALLPAPER_SCENE_NOT_FOUND/, '没有找到该项目的有效场景包'],
  ];
  return texts.find(([code]) => code.test(failure))?.[1] ?? 'WE 引擎运行失败';
}
