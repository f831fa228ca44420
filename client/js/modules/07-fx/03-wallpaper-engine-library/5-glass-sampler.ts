// The control bar's glass bends what lies under it in the page, but a scene that the host draws behind the player isn't
// in the page. So the host draws it once more, into a window of its own that is captured into a video under the bar.
// That window stays blank until the host is told to go on, so changed pixels prove that the scene has arrived. Everything
// here waits on timers: a transparent window can count as hidden and then gets no animation frames.

const WALLPAPER_ENGINE_GLASS_PAUSE_MS = 90;
const WALLPAPER_ENGINE_GLASS_LAST_ATTEMPT = 4;
const WALLPAPER_ENGINE_GLASS_MAX_FPS = 60;
const WALLPAPER_ENGINE_SAMPLE_WIDTH = 24;
const WALLPAPER_ENGINE_SAMPLE_HEIGHT = 14;
/** The mean difference per colour value, of 255, from which a picture counts as another one. */
const WALLPAPER_ENGINE_CHANGED_PIXELS = 1.25;

/** How the last attempt to sample the scene ended. */
interface WallpaperEngineGlassSamplerState {
  ok: boolean;
  sessionId: string;
  captureMode: 'dwm-glass-svg-sampler';
  videoWidth?: number;
  videoHeight?: number;
  meanAbsoluteRgbFromPriming?: number;
  trackSettings?: MediaTrackSettings | null;
  error?: string;
}

interface WallpaperEnginePixelChange {
  sample: Uint8Array;
  difference: number;
}

/** What the video under the bar shows. */
var wallpaperEngineGlassCaptureStream: MediaStream | null = null;
/** Raised by each stop and each new attempt: an older attempt finds another number and ends. */
var wallpaperEngineGlassCaptureToken = 0;
var wallpaperEngineGlassCaptureRetryTimer = 0;
/** Of the scheduled or running attempt. */
var wallpaperEngineGlassCaptureRetryAttempt = 0;
var __vorlaneWallpaperEngineGlassSamplerState: WallpaperEngineGlassSamplerState | undefined;

function wallpaperEngineGlassSamplerVideo(): HTMLVideoElement | null {
  return document.getElementById('wallpaper-engine-glass-sampler-video') as HTMLVideoElement | null;
}

/** Tries to sample the scene a little later, each time after a longer pause. False when that's of no use. */
function scheduleWallpaperEngineGlassSamplerCapture(sessionId: string, layerToken: number, attempt?: number): boolean {
  clearTimeout(wallpaperEngineGlassCaptureRetryTimer);
  wallpaperEngineGlassCaptureRetryTimer = 0;
  const next = Math.max(0, Number(attempt) || 0);
  wallpaperEngineGlassCaptureRetryAttempt = next;
  if (next > WALLPAPER_ENGINE_GLASS_LAST_ATTEMPT || layerToken !== wallpaperEngineLayerToken) return false;
  if (sessionId !== wallpaperEngineNativeSessionId) return false;
  const pause = next === 0 ? WALLPAPER_ENGINE_GLASS_PAUSE_MS : Math.min(2400, 260 * 1.8 ** next);
  wallpaperEngineGlassCaptureRetryTimer = window.setTimeout(() => {
    wallpaperEngineGlassCaptureRetryTimer = 0;
    ensureWallpaperEngineGlassSamplerCapture(sessionId, layerToken, next);
  }, pause);
  return true;
}

function wallpaperEngineGlassSamplerIsCurrent(sessionId: string, layerToken: number, captureToken: number): boolean {
  const { active, kind } = wallpaperEngineSelection;
  return (
    captureToken === wallpaperEngineGlassCaptureToken &&
    layerToken === wallpaperEngineLayerToken &&
    sessionId === wallpaperEngineNativeSessionId &&
    active &&
    kind === 'engine' &&
    wallpaperEngineCaptureMode === 'dwm-thumbnail' &&
    document.body.classList.contains('wallpaper-engine-dwm-active')
  );
}

/** One attempt; a failed one schedules the next. True once the glass has the scene under it. */
async function ensureWallpaperEngineGlassSamplerCapture(
  sessionId: string,
  layerToken: number,
  attempt = 0,
): Promise<boolean> {
  const host = wallpaperEngineDesktopApi();
  const video = wallpaperEngineGlassSamplerVideo();
  if (typeof host?.prepareWallpaperEngineGlassCapture !== 'function' || !video) return false;
  if (!isWallpaperEngineId(sessionId) || sessionId !== wallpaperEngineNativeSessionId) return false;
  if (layerToken !== wallpaperEngineLayerToken || wallpaperEngineCaptureMode !== 'dwm-thumbnail') return false;
  const running = wallpaperEngineGlassCaptureStream?.getVideoTracks()[0];
  if (running?.readyState === 'live' && video.dataset.wallpaperEngineSession === sessionId) {
    document.body.classList.add('wallpaper-engine-glass-sampler-ready');
    return true;
  }

  syncWallpaperEngineControlGlassSurface(true);
  stopWallpaperEngineGlassCaptureStream();
  const captureToken = ++wallpaperEngineGlassCaptureToken;
  wallpaperEngineGlassCaptureRetryAttempt = attempt;
  const isCurrent = () => wallpaperEngineGlassSamplerIsCurrent(sessionId, layerToken, captureToken);
  const again = (next: number) => {
    stopWallpaperEngineGlassCaptureStream();
    scheduleWallpaperEngineGlassSamplerCapture(sessionId, layerToken, next);
  };
  try {
    await new Promise(resolve => setTimeout(resolve, WALLPAPER_ENGINE_GLASS_PAUSE_MS));
    if (!isCurrent()) return false;
    const fps = Math.min(WALLPAPER_ENGINE_GLASS_MAX_FPS, wallpaperEngineRuntimeCaptureFps());
    const prepared = await host.prepareWallpaperEngineGlassCapture({ sessionId, fps });
    if (!isCurrent()) {
      stopWallpaperEnginePreparedGlassCaptureStreams(sessionId);
      return false;
    }
    if (prepared?.ok !== true || prepared.capturePrepared !== true) {
      throw new Error(prepared?.error || 'WALLPAPER_GLASS_CAPTURE_PREPARE_FAILED');
    }

    const stream = takeWallpaperEnginePreparedGlassCaptureStream(sessionId);
    const track = stream?.getVideoTracks()[0];
    if (!stream || !track) {
      stopWallpaperEngineMediaStream(stream);
      throw new Error('WALLPAPER_GLASS_CAPTURE_PREPARED_STREAM_MISSING');
    }
    showWallpaperEngineGlassStream(video, stream, sessionId);
    const hasFrame = await waitForWallpaperEngineGlassSamplerFrame(video, stream, 5000);
    if (!hasFrame || !isCurrent() || video.srcObject !== stream) {
      throw new Error('WALLPAPER_GLASS_CAPTURE_FIRST_FRAME_TIMEOUT');
    }
    const blank = sampleWallpaperEngineGlassSamplerPixels(video);
    await activateWallpaperEngineGlassSurface(sessionId, isCurrent);
    const change = await waitForWallpaperEngineGlassSamplerPixelChange(video, stream, blank, 3600);
    if (!change || !isCurrent()) throw new Error('WALLPAPER_GLASS_CAPTURE_LIVE_PIXELS_TIMEOUT');

    wallpaperEngineGlassCaptureRetryAttempt = 0;
    document.body.classList.add('wallpaper-engine-glass-sampler-ready');
    __vorlaneWallpaperEngineGlassSamplerState = {
      ok: true,
      sessionId,
      captureMode: 'dwm-glass-svg-sampler',
      videoWidth: video.videoWidth,
      videoHeight: video.videoHeight,
      meanAbsoluteRgbFromPriming: change.difference,
      trackSettings: track.getSettings?.() ?? null,
    };
    track.onended = video.onerror = () => {
      if (isCurrent()) again(1);
    };
    return true;
  } catch (error) {
    if (captureToken !== wallpaperEngineGlassCaptureToken) return false;
    __vorlaneWallpaperEngineGlassSamplerState = {
      ok: false,
      sessionId,
      captureMode: 'dwm-glass-svg-sampler',
      error: wallpaperEngineFailureText(error, 500, 'WALLPAPER_GLASS_CAPTURE_FAILED'),
    };
    again(attempt + 1);
    return false;
  }
}

function showWallpaperEngineGlassStream(video: HTMLVideoElement, stream: MediaStream, sessionId: string): void {
  wallpaperEngineGlassCaptureStream = stream;
  video.dataset.wallpaperEngineSession = sessionId;
  video.muted = video.playsInline = true;
  video.loop = false;
  video.srcObject = stream;
  preferWallpaperEngineMotion(stream.getVideoTracks()[0]);
  // Not waited for: without a first picture it would never answer, and the wait for that picture has an end.
  video.play()?.catch(() => {});
}

// From here on the host's window shows the scene.
async function activateWallpaperEngineGlassSurface(sessionId: string, isCurrent: () => boolean): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.activateWallpaperEngineDwmSurface !== 'function') {
    throw new Error('WALLPAPER_ENGINE_DWM_ACTIVATE_HANDLER_MISSING');
  }
  const reply: { ok?: boolean; active?: boolean; error?: string } | null = await host.activateWallpaperEngineDwmSurface(
    { sessionId },
  );
  if (reply?.ok !== true || reply.active !== true || !isCurrent()) {
    throw new Error(reply?.error || 'WALLPAPER_ENGINE_DWM_SURFACE_FAILED');
  }
}

/** Ends the glass's capture. With `keepPreparedStreams`, streams that wait to be taken go on waiting. */
function stopWallpaperEngineGlassCaptureStream(keepPreparedStreams?: boolean): void {
  wallpaperEngineGlassCaptureToken++;
  clearTimeout(wallpaperEngineGlassCaptureRetryTimer);
  wallpaperEngineGlassCaptureRetryTimer = 0;
  wallpaperEngineGlassCaptureRetryAttempt = 0;
  if (!keepPreparedStreams) stopWallpaperEnginePreparedGlassCaptureStreams();
  const stream = wallpaperEngineGlassCaptureStream;
  wallpaperEngineGlassCaptureStream = null;
  stopWallpaperEngineMediaStream(stream);
  const video = wallpaperEngineGlassSamplerVideo();
  if (video) {
    video.onloadeddata = video.onerror = null;
    video.pause();
    if (video.srcObject) video.srcObject = null;
  }
  document.body.classList.remove('wallpaper-engine-glass-sampler-ready');
}

// ---- Looking at the captured pictures ----

/** Whether the video has a picture of the stream before the time is up. */
async function waitForWallpaperEngineGlassSamplerFrame(
  video: HTMLVideoElement,
  stream: MediaStream,
  timeoutMs = 5000,
): Promise<boolean> {
  const deadline = performance.now() + Math.max(1000, timeoutMs);
  for (;;) {
    const state = stream.getVideoTracks()[0]?.readyState;
    if (video.srcObject === stream && state === 'live' && hasWallpaperEngineFrame(video)) return true;
    if (state === 'ended' || performance.now() >= deadline) return false; // an ended track never comes back
    await new Promise(resolve => setTimeout(resolve, 40));
  }
}

function hasWallpaperEngineFrame(video: HTMLVideoElement): boolean {
  return video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && video.videoWidth >= 2 && video.videoHeight >= 2;
}

/** The video's picture, much reduced, as red, green and blue values; null when it can't be read. */
function sampleWallpaperEngineGlassSamplerPixels(video: HTMLVideoElement): Uint8Array | null {
  if (!hasWallpaperEngineFrame(video)) return null;
  const [width, height] = [WALLPAPER_ENGINE_SAMPLE_WIDTH, WALLPAPER_ENGINE_SAMPLE_HEIGHT];
  try {
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const context = canvas.getContext('2d', { alpha: false, willReadFrequently: true })!;
    context.drawImage(video, 0, 0, width, height);
    const { data } = context.getImageData(0, 0, width, height);
    return Uint8Array.from(data.filter((_, index) => index % 4 !== 3));
  } catch {
    return null;
  }
}

/** The mean difference per colour value, 0 to 255. */
function wallpaperEngineGlassSamplerPixelDifference(
  first?: ArrayLike<number> | null,
  second?: ArrayLike<number> | null,
): number {
  if (!first?.length || first.length !== second?.length) return 0;
  let sum = 0;
  for (let i = 0; i < first.length; i++) sum += Math.abs(first[i] - second[i]);
  return sum / first.length;
}

/** The first picture that differs from the baseline; null when none does before the time is up, or the stream ends. */
async function waitForWallpaperEngineGlassSamplerPixelChange(
  video: HTMLVideoElement,
  stream: MediaStream,
  baseline: ArrayLike<number> | null,
  timeoutMs = 3200,
): Promise<WallpaperEnginePixelChange | null> {
  const deadline = performance.now() + Math.max(800, timeoutMs);
  for (let pause = 80; ; pause = 45) {
    await new Promise(resolve => setTimeout(resolve, pause));
    if (video.srcObject !== stream || stream.getVideoTracks()[0]?.readyState !== 'live') return null;
    const sample = sampleWallpaperEngineGlassSamplerPixels(video);
    const difference = wallpaperEngineGlassSamplerPixelDifference(baseline, sample);
    if (sample && (!baseline || difference >= WALLPAPER_ENGINE_CHANGED_PIXELS)) return { sample, difference };
    if (performance.now() >= deadline) return null;
  }
}
