// Video streams of the native windows that the desktop host names: the scene's own, and the one in which the host draws
// it for the control bar's glass. The host has a stream opened while it holds the window ready; the stream then waits
// under the id of its scene session until the player takes it.

/** A stream that nobody takes is stopped after this time. */
const WALLPAPER_ENGINE_PREPARED_STREAM_TTL_MS = 12000;
const WALLPAPER_ENGINE_CAPTURE_MIN_FPS = 24;
const WALLPAPER_ENGINE_CAPTURE_MAX_FPS = 240;

/** "source-id-media" asks for the very window; "display-media" relies on the host to answer with it. */
type WallpaperEngineCapturePath = 'source-id-media' | 'display-media';

interface WallpaperEngineCaptureOptions {
  purpose?: 'scene' | 'dwm-glass';
  /** The host draws no pointer into this window, so nobody needs to confirm that. */
  trustedCursorFreeSurface?: boolean;
}

interface WallpaperEngineCaptureAttempt {
  path: WallpaperEngineCapturePath;
  ok: boolean;
  cursorSuppressed: boolean;
  settings: MediaTrackSettings | null;
  constraints: MediaTrackConstraints | null;
  error: string;
}

/** How the last stream of its purpose was opened. */
interface WallpaperEngineCaptureDiagnostics {
  sessionId: string;
  sourceId: string;
  maxFrameRate: number;
  attempts: WallpaperEngineCaptureAttempt[];
  selectedPath: WallpaperEngineCapturePath | '';
  purpose: 'scene' | 'dwm-glass';
  trustedCursorFreeSurface: boolean;
}

interface WallpaperEnginePreparedStream {
  stream: MediaStream;
  expiry: number;
}
/** By session id. */
type WallpaperEnginePreparedStreams = Map<string, WallpaperEnginePreparedStream>;

interface MediaStream {
  /** The pointer isn't drawn into any of its pictures, as each track has confirmed. */
  __vorlaneCursorSuppressed?: boolean;
  __vorlaneCapturePath?: WallpaperEngineCapturePath;
  /** Taken although no track has confirmed that. */
  __vorlaneUnverifiedCursorCapture?: boolean;
}
interface MediaTrackConstraintSet {
  /** Whether the pointer is drawn into a captured window. */
  cursor?: ConstrainDOMString;
}
interface MediaTrackSettings {
  cursor?: string;
}

var wallpaperEnginePreparedCaptureStreams: WallpaperEnginePreparedStreams = new Map();
var wallpaperEnginePreparedGlassCaptureStreams: WallpaperEnginePreparedStreams = new Map();
var __vorlaneWallpaperEngineCaptureDiagnostics: WallpaperEngineCaptureDiagnostics | undefined;
var __vorlaneWallpaperEngineGlassCaptureDiagnostics: WallpaperEngineCaptureDiagnostics | undefined;
/** For trials on a machine whose captures confirm nothing about the pointer; the player never sets it. */
var __vorlaneAllowUnverifiedSourceCapture: boolean | undefined;

/** What a failure says of itself, for records and for the host. */
function wallpaperEngineFailureText(error: any, length: number, fallback: string): string {
  return String(error?.message || error?.name || (error ?? '')).slice(0, length) || fallback;
}

// ---- Frame rates ----

/** The user's fixed frame rate; 0 when frames follow the display. */
function wallpaperEngineCaptureFpsPreference(): number {
  const fps = foregroundFixedFpsForMode(fx.foregroundFpsMode);
  return fps ? wallpaperEngineResolvedCaptureFps(fps) : 0;
}

/** The given rate, else the display's. */
function wallpaperEngineResolvedCaptureFps(value: unknown): number {
  const wanted = Number(value);
  const fps = Math.round(wanted > 0 ? wanted : estimatedDisplayRefreshHz()) || 60;
  return clampRange(fps, WALLPAPER_ENGINE_CAPTURE_MIN_FPS, WALLPAPER_ENGINE_CAPTURE_MAX_FPS);
}

function wallpaperEngineRuntimeCaptureFps(): number {
  return wallpaperEngineCaptureFpsPreference() || wallpaperEngineResolvedCaptureFps(0);
}

/** Has the running capture follow a changed frame rate. */
async function syncWallpaperEngineCaptureFrameRate(): Promise<{
  ok: boolean;
  fps?: number;
  skipped?: boolean;
  error?: string;
}> {
  const track = wallpaperEngineCaptureStream?.getVideoTracks()[0];
  if (typeof track?.applyConstraints !== 'function') return { ok: false, skipped: true };
  let fps = wallpaperEngineRuntimeCaptureFps();
  try {
    const { min = 0, max = 0 } = track.getCapabilities().frameRate ?? {};
    if (min > 0) fps = Math.max(fps, min);
    if (max > 0) fps = Math.min(fps, max);
  } catch {
    // A track that doesn't know its limits is asked all the same.
  }
  try {
    await track.applyConstraints({ frameRate: { ideal: fps, max: fps } });
  } catch (error) {
    return { ok: false, error: wallpaperEngineFailureText(error, 240, 'FRAME_RATE_CONSTRAINT_FAILED') };
  }
  preferWallpaperEngineMotion(track);
  return { ok: true, fps };
}

/** When a picture can't come in time, its sharpness gives way rather than its flow. */
function preferWallpaperEngineMotion(track: MediaStreamTrack): void {
  try {
    track.contentHint = 'motion';
  } catch {}
}

// ---- Opening a stream ----

/** Opens the stream of a native window, without sound and, as far as the platform lets us, without the pointer. */
async function openWallpaperEngineCaptureStream(
  sessionId: unknown,
  fps?: unknown,
  sourceId?: unknown,
  options: WallpaperEngineCaptureOptions = {},
): Promise<MediaStream> {
  const media: Partial<MediaDevices> | undefined = navigator.mediaDevices;
  const canCapture = typeof media?.getUserMedia === 'function' || typeof media?.getDisplayMedia === 'function';
  if (!canCapture || !isWallpaperEngineId(sessionId)) throw new Error('WALLPAPER_CAPTURE_UNSUPPORTED');

  const record: WallpaperEngineCaptureDiagnostics = {
    sessionId: String(sessionId),
    sourceId: String(sourceId ?? ''),
    maxFrameRate: wallpaperEngineResolvedCaptureFps(fps),
    attempts: [],
    selectedPath: '',
    purpose: options.purpose === 'dwm-glass' ? 'dwm-glass' : 'scene',
    trustedCursorFreeSurface: options.trustedCursorFreeSurface === true,
  };
  if (record.purpose === 'scene') __vorlaneWallpaperEngineCaptureDiagnostics = record;
  else __vorlaneWallpaperEngineGlassCaptureDiagnostics = record;

  let sourceError: any;
  if (/^window:\d+:\d+$/.test(record.sourceId) && typeof media.getUserMedia === 'function') {
    try {
      const request = () => media.getUserMedia!(wallpaperEngineSourceConstraints(record));
      const stream = await tryWallpaperEngineCapture(record, 'source-id-media', request);
      const confirmed = stream.__vorlaneCursorSuppressed === true;
      if (confirmed || record.trustedCursorFreeSurface || __vorlaneAllowUnverifiedSourceCapture === true) {
        stream.__vorlaneUnverifiedCursorCapture = !confirmed;
        record.selectedPath = 'source-id-media';
        return stream;
      }
      stopWallpaperEngineMediaStream(stream);
      sourceError = new Error('WALLPAPER_CAPTURE_CURSOR_SUPPRESSION_UNVERIFIED');
    } catch (error) {
      sourceError = error;
    }
  }

  let displayError: any;
  if (typeof media.getDisplayMedia === 'function') {
    try {
      const { maxFrameRate } = record;
      const frameRate = { ideal: maxFrameRate, max: maxFrameRate };
      const request = () =>
        media.getDisplayMedia!({ audio: false, video: { frameRate, displaySurface: 'window', cursor: 'never' } });
      const stream = await tryWallpaperEngineCapture(record, 'display-media', request);
      record.selectedPath = 'display-media';
      return stream;
    } catch (error) {
      displayError = error;
    }
  }

  const name = displayError?.name || 'Error';
  const message = displayError?.message || 'display-media unavailable';
  const source = sourceError?.message || sourceError?.name || 'source-id-media unavailable';
  throw new Error(`WALLPAPER_CAPTURE_FAILED: ${name}: ${message} (source: ${source})`);
}

// Only the older form of a request can name a window of the desktop.
function wallpaperEngineSourceConstraints(record: WallpaperEngineCaptureDiagnostics): MediaStreamConstraints {
  const { sourceId: chromeMediaSourceId, maxFrameRate } = record;
  const mandatory = { chromeMediaSource: 'desktop', chromeMediaSourceId, maxFrameRate };
  const video: MediaTrackConstraints & { mandatory: object } = { mandatory, cursor: { exact: 'never' } };
  return { audio: false, video };
}

// One path, entered in the record however it ends.
async function tryWallpaperEngineCapture(
  record: WallpaperEngineCaptureDiagnostics,
  path: WallpaperEngineCapturePath,
  request: () => Promise<MediaStream>,
): Promise<MediaStream> {
  const attempt: WallpaperEngineCaptureAttempt = {
    path,
    ok: false,
    cursorSuppressed: false,
    settings: null,
    constraints: null,
    error: '',
  };
  record.attempts.push(attempt);
  try {
    const stream = await request();
    const track = stream?.getVideoTracks()[0];
    if (!track) {
      stopWallpaperEngineMediaStream(stream);
      throw new Error('WALLPAPER_CAPTURE_STREAM_EMPTY');
    }
    await hardenWallpaperEngineCaptureStream(stream);
    stream.__vorlaneCapturePath = path;
    attempt.ok = true;
    attempt.cursorSuppressed = stream.__vorlaneCursorSuppressed === true;
    attempt.settings = track.getSettings?.() ?? null;
    attempt.constraints = track.getConstraints?.() ?? null;
    return stream;
  } catch (error) {
    attempt.error = wallpaperEngineFailureText(error, 500, 'WALLPAPER_CAPTURE_FAILED');
    throw error;
  }
}

/** Takes the sound out of a stream and has the pointer left out of its pictures. */
async function hardenWallpaperEngineCaptureStream(stream?: MediaStream | null): Promise<MediaStream | null> {
  if (!stream) return null;
  for (const track of stream.getAudioTracks()) {
    try {
      stream.removeTrack(track);
      track.stop();
    } catch {}
  }
  const hidden = await Promise.all(stream.getVideoTracks().map(hideCapturedPointer));
  stream.__vorlaneCursorSuppressed = hidden.length > 0 && hidden.every(Boolean);
  return stream;
}

// True once the track itself says so.
async function hideCapturedPointer(track: MediaStreamTrack): Promise<boolean> {
  try {
    await track.applyConstraints({ cursor: 'never' });
    return track.getSettings().cursor === 'never';
  } catch {
    return false;
  }
}

function stopWallpaperEngineMediaStream(stream?: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) {
    try {
      track.stop();
    } catch {}
  }
}

// ---- Streams that wait to be taken ----

function storePreparedWallpaperStream(streams: WallpaperEnginePreparedStreams, id: string, stream: MediaStream): void {
  stopPreparedWallpaperStreams(streams, id);
  const expiry = window.setTimeout(stopPreparedWallpaperStreams, WALLPAPER_ENGINE_PREPARED_STREAM_TTL_MS, streams, id);
  streams.set(id, { stream, expiry });
}

function takePreparedWallpaperStream(streams: WallpaperEnginePreparedStreams, id: string): MediaStream | null {
  const prepared = streams.get(id);
  if (!prepared) return null;
  clearTimeout(prepared.expiry);
  streams.delete(id);
  return prepared.stream;
}

function stopPreparedWallpaperStreams(streams: WallpaperEnginePreparedStreams, id?: string): void {
  for (const key of id === undefined ? [...streams.keys()] : [id]) {
    stopWallpaperEngineMediaStream(takePreparedWallpaperStream(streams, key));
  }
}

/** Whoever takes a stream stops it. */
function takeWallpaperEnginePreparedCaptureStream(sessionId: string): MediaStream | null {
  return takePreparedWallpaperStream(wallpaperEnginePreparedCaptureStreams, sessionId);
}
/** Without an id, all of them. */
function stopWallpaperEnginePreparedCaptureStreams(sessionId?: string): void {
  stopPreparedWallpaperStreams(wallpaperEnginePreparedCaptureStreams, sessionId);
}

/** Whoever takes a stream stops it. */
function takeWallpaperEnginePreparedGlassCaptureStream(sessionId: string): MediaStream | null {
  return takePreparedWallpaperStream(wallpaperEnginePreparedGlassCaptureStreams, sessionId);
}
/** Without an id, all of them. */
function stopWallpaperEnginePreparedGlassCaptureStreams(sessionId?: string): void {
  stopPreparedWallpaperStreams(wallpaperEnginePreparedGlassCaptureStreams, sessionId);
}

// ---- What the host calls ----

/** While a scene starts: opens the stream of its window. */
function __vorlanePrepareWallpaperEngineCapture(sessionId: unknown, fps?: unknown, sourceId?: unknown) {
  return prepareWallpaperEngineStream(sessionId, fps, sourceId, { purpose: 'scene' });
}

/** While the glass asks for it: opens the stream of the window that the host draws for it. */
function __vorlanePrepareWallpaperEngineGlassCapture(sessionId: unknown, fps?: unknown, sourceId?: unknown) {
  const options = { purpose: 'dwm-glass', trustedCursorFreeSurface: true } as const;
  return prepareWallpaperEngineStream(sessionId, fps, sourceId, options);
}

function __vorlaneSyncWallpaperEngineCaptureFrameRate() {
  return syncWallpaperEngineCaptureFrameRate();
}

async function prepareWallpaperEngineStream(
  sessionId: unknown,
  fps: unknown,
  sourceId: unknown,
  options: WallpaperEngineCaptureOptions,
): Promise<{ ok: boolean; error?: string }> {
  const id = String(sessionId ?? '');
  if (!isWallpaperEngineId(id)) return { ok: false, error: 'WALLPAPER_ENGINE_SESSION_INVALID' };
  const [streams, fallback] =
    options.purpose === 'scene'
      ? [wallpaperEnginePreparedCaptureStreams, 'WALLPAPER_CAPTURE_PREPARE_FAILED']
      : [wallpaperEnginePreparedGlassCaptureStreams, 'WALLPAPER_GLASS_CAPTURE_PREPARE_FAILED'];
  try {
    storePreparedWallpaperStream(streams, id, await openWallpaperEngineCaptureStream(id, fps, sourceId, options));
    return { ok: true };
  } catch (error) {
    stopPreparedWallpaperStreams(streams, id);
    return { ok: false, error: wallpaperEngineFailureText(error, 500, fallback) };
  }
}
