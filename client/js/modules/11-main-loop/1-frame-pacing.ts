// When the main loop runs, which frames it draws, and how often each updater behind a frame gate gets its turn.

/** The main loop's own figures. */
interface RenderPerfState {
  /** "vsync", or a cap such as "45fps". */
  mode: string;
  /** Drawn per second, measured over windows of a second. */
  fps: number;
  frames: number;
  /** Frames left out under a cap. */
  skipped: number;
  longFrames: number;
  /** 0 for no cap. */
  targetFps: number;
  displayHz: number;
  /** Every so manieth frame of the display is drawn. */
  adaptiveDivisor: number;
  adaptiveKind: string;
  adaptiveCadenceTick: number;
  adaptivePressure: number;
  adaptiveFrameCostMs: number;
  foregroundFpsMode: string;
  interactionBoost: boolean;
  lastRenderAt: number;
  lastSampleAt: number;
}

const LONG_FRAME_SEC = 0.034;
/** So much earlier or later than expected, a frame still counts as on time. */
const FRAME_JITTER_MS = 1;

/** Changed in place in every frame. */
var renderPerfState: RenderPerfState = {
  mode: 'vsync',
  fps: 0,
  frames: 0,
  skipped: 0,
  longFrames: 0,
  targetFps: 0,
  displayHz: 60,
  adaptiveDivisor: 1,
  adaptiveKind: '',
  adaptiveCadenceTick: 0,
  adaptivePressure: 0,
  adaptiveFrameCostMs: 0,
  foregroundFpsMode: '',
  interactionBoost: false,
  lastRenderAt: 0,
  lastSampleAt: performance.now(),
};
var __vorlaneRenderPerf = renderPerfState;
PerfProbe.registerRenderState(renderPerfState);

/** The updaters that needn't run in every frame, with their rates when nothing else is said. */
var mainFrameGates = {
  audio: createFrameGate('main.audio', 60),
  shelf: createFrameGate('main.shelf', 30),
  lyricsParticles: createFrameGate('main.lyricsParticles', 45),
  stageLyrics: createFrameGate('main.stageLyrics', 45),
  skullParticles: createFrameGate('main.skullParticles', 45),
  homeAudio: createFrameGate('main.homeAudio', 15),
  desktopOverlay: createFrameGate('main.desktopOverlay', 12),
};
var __vorlaneMainFrameGates = mainFrameGates;

/** A frame is on its way. */
var mainLoopFrameRequested = false;
var mainLoopBackgroundTimer = 0;

/** The foreground frame-rate setting as last seen, and what follows from it. */
var foregroundCadence = { setting: '', mode: 'vsync', fps: 0, label: 'vsync', key: '' };
/** The credit of frames owed under a cap that may not divide the display's rate. */
var fixedRenderCadence = { key: '', lastCheckAt: 0, phase: 0 };

/** At most one request is ever outstanding. */
function requestMainLoopAnimationFrame() {
  if (mainLoopFrameRequested) return;
  mainLoopFrameRequested = true;
  requestAnimationFrame(animate);
}

/** The next frame, or a slow tick while nobody looks. */
function scheduleNextMainLoopFrame() {
  const delay = mainLoopBackgroundDelayMs();
  if (!delay) {
    requestMainLoopAnimationFrame();
  } else if (!mainLoopBackgroundTimer) {
    mainLoopBackgroundTimer = setTimeout(() => {
      mainLoopBackgroundTimer = 0;
      requestMainLoopAnimationFrame();
    }, delay);
  }
}

/** Somebody looks again: the next frame comes at once. */
function wakeMainLoopFromBackground() {
  clearTimeout(mainLoopBackgroundTimer);
  mainLoopBackgroundTimer = 0;
  requestMainLoopAnimationFrame();
}

/** Whether the loop only ticks, because nobody looks and nothing is to be kept running. */
function mainLoopDeepBackgroundSleeping() {
  return isDeepBackgroundMode() && !isLiveBackgroundKeepMode();
}

function mainLoopBackgroundDelayMs() {
  if (!mainLoopDeepBackgroundSleeping()) return 0;
  if (fx.desktopLyrics || fx.wallpaperMode) return 250;
  return isBackgroundReleaseMode() ? 1500 : 1000;
}

/** Asleep, only the statistics and the windows on the desktop go on. */
function tickDeepBackgroundFrame(now: number, dt: number) {
  sampleRenderPerf(now, dt);
  if (fx.desktopLyrics || fx.wallpaperMode) syncDesktopOverlayState();
}

/** Frames per second that the foreground setting allows, 0 for no cap. */
function getAdaptiveRenderFps() {
  return isDeepBackgroundMode() ? 1 : readForegroundCadence().fps;
}

function readForegroundCadence() {
  const setting = fx.foregroundFpsMode;
  if (foregroundCadence.setting !== setting) {
    const mode = normalizeForegroundFpsMode(setting);
    const fps = foregroundFixedFpsForMode(mode) || 0;
    foregroundCadence = { setting, mode, fps, label: fps ? `${fps}fps` : 'vsync', key: `${mode}:${fps}` };
  }
  return foregroundCadence;
}

/** Whether this frame is left out under the user's cap. */
function shouldSkipAdaptiveRenderFrame(now: number) {
  sampleDisplayRefreshHz(now);
  const displayHz = estimatedDisplayRefreshHz();
  const cadence = readForegroundCadence();
  const state = renderPerfState;
  state.displayHz = Math.round(displayHz * 10) / 10;
  state.mode = cadence.label;
  state.targetFps = cadence.fps;
  state.foregroundFpsMode = cadence.mode;
  state.interactionBoost = isRenderInteractionActive(now);
  state.adaptiveDivisor = 0;
  state.adaptiveKind = '';

  if (!cadence.fps) {
    resetFixedRenderCadenceState();
  } else if (shouldSkipFixedRenderCadenceFrame(now, cadence.key, cadence.fps, displayHz)) {
    state.skipped++;
    PerfProbe.count('frame.skipped');
    return true;
  }
  state.lastRenderAt = now;
  return false;
}

/** Keeps the average at the cap: 45 of 60 frames means three drawn and one skipped. */
function shouldSkipFixedRenderCadenceFrame(now: number, key: string, fps: number, displayHz = 60) {
  const cadence = fixedRenderCadence;
  const elapsed = now - cadence.lastCheckAt;
  const stalled = elapsed > Math.max(50, (4 * 1000) / displayHz);
  const restart = key !== cadence.key || !cadence.lastCheckAt || elapsed < 0 || stalled;
  cadence.key = key;
  cadence.lastCheckAt = now;
  if (restart || fps >= 0.98 * displayHz) {
    cadence.phase = 0;
    return false;
  }
  const jitter = (FRAME_JITTER_MS * fps) / 1000;
  cadence.phase += (elapsed * fps) / 1000;
  if (cadence.phase < 1 - jitter) return true;
  // What a slow moment has missed isn't made up for by going over the cap.
  cadence.phase = clampRange(cadence.phase - 1, 0, 1);
  // Held in the middle, the rhythm doesn't slide to where jitter would break it.
  if (cadence.phase < jitter) cadence.phase *= 0.9;
  return false;
}

/** The next frame is drawn whatever the cap says. */
function resetFixedRenderCadenceState() {
  // The renderer gets its first size before the loop starts.
  if (!fixedRenderCadence) return;
  fixedRenderCadence.key = '';
  fixedRenderCadence.lastCheckAt = 0;
  fixedRenderCadence.phase = 0;
}

/** Counts a drawn frame. */
function sampleRenderPerf(now: number, dt: number) {
  const state = renderPerfState;
  state.frames++;
  if (dt > LONG_FRAME_SEC) state.longFrames++;
  const elapsed = now - state.lastSampleAt;
  if (elapsed >= 1000) {
    state.fps = Math.round((state.frames * 1000) / elapsed);
    state.frames = 0;
    state.lastSampleAt = now;
  }
  maybeTrimRuntimeCaches(now);
}

/** Whether the element runs, too: `playing` alone is only the wish. */
function isTrackPlaying() {
  return playing && !!audio && !audio.paused;
}

/** Motion that the eye follows runs with the display while something moves it. */
function visibleMotionFollowVsync() {
  if (readForegroundCadence().mode !== 'vsync') return false;
  return isRenderInteractionActive() || isTrackPlaying() || isProgressDragPreviewActive();
}

function capMainLoopFpsToDisplay(fps: number) {
  return Math.max(1, Math.min(fps || 60, Math.max(48, estimatedDisplayRefreshHz())));
}

/** The rate that the performance budget allows. The floor may lie above the display's rate, which means every frame. */
function capMainLoopFpsForBudget(fps: number, floor: number) {
  return Math.max(floor, capMainLoopFpsToDisplay(Math.round(fps * runtimePerfScale())));
}

/** Rates are runs a second, 0 for every frame. */
function targetMainAudioFps() {
  const interacting = isRenderInteractionActive();
  if (!isTrackPlaying()) return interacting ? 30 : 24;
  const fps = Math.round((interacting ? 72 : 54) * runtimeAudioAnalysisScale());
  return capMainLoopFpsToDisplay(Math.max(30, fps));
}

/** At its best while cards move. */
function targetMainShelfFps() {
  if (fx.shelf === 'off') return 12;
  const moves =
    isRenderInteractionActive() ||
    shelfManager?.hasOpenContent() ||
    shelfPreviewIsVisible() ||
    shelfPinnedOpen ||
    fx.shelfPresence === 'always';
  return moves ? 0 : capMainLoopFpsForBudget(38, 18);
}

/** For the stage lyrics, too: with the display while something moves them. */
function targetMainLyricsParticleFps() {
  return fx.particleLyrics ? followingFps(48) : 12;
}

/** Slow while another preset shows. */
function targetMainSkullParticleFps() {
  return fx.preset === SKULL_PRESET_INDEX ? followingFps(45) : 10;
}

function followingFps(playingFloor: number) {
  if (visibleMotionFollowVsync()) return 0;
  if (isRenderInteractionActive()) return capMainLoopFpsForBudget(120, 72);
  return isTrackPlaying() ? capMainLoopFpsForBudget(60, playingFloor) : 24;
}

/** Slow while the home screen is closed. */
function targetMainHomeAudioFps() {
  if (!emptyHomeActive) return 6;
  return isRenderInteractionActive() ? 30 : 15;
}

/** The user's own rate for the lyrics window. */
function targetMainDesktopOverlayFps() {
  if (!fx.desktopLyrics && !fx.wallpaperMode) return 6;
  if (fx.desktopLyricsFps === 0 || isRenderInteractionActive()) return 0;
  const fps = Number(fx.desktopLyricsFps);
  return Number.isFinite(fps) ? clampRange(fps, 24, 120) : 60;
}
