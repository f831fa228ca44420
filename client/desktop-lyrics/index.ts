// The desktop lyrics window: one line of lyrics that moves with the beat, over whatever else is on the desktop. The
// player tells it now and then what is sung; in between it goes on by itself, frame by frame.
import { applyDesktopBeatMapPayload, tickDesktopBeatMap } from './beats';
import { currentDisplayProgress, displayedProgress, fitLyricText, resize, startLine, updateLyricScroll } from './line';
import { applyLook, applyVisibility, setRootVar } from './look';
import { applyStageMotion, updateMotion } from './motion';
import { hideInteractionHint, listenToPointer, setPointerCapture, syncLockClasses } from './pointer';
import {
  clamp,
  currentDesktopPlaybackTime,
  motionFields,
  state,
  type CustomFont,
  type LyricsPayload,
  type Playback,
} from './state';

declare global {
  interface Window {
    /** For a host that has no other way in. */
    __vorlaneDesktopLyricsApplyState?: typeof applyState;
  }
}

let lastText = '';
// The font that was last taken, also when it can't be loaded.
const customFontState = { id: '', family: '' };
let lastDrawAt = 0;

// ---- What the player tells ----

/** What a payload lacks stays as it is; only colours are merged one by one. */
function applyState(next?: LyricsPayload | null) {
  const payload = next ?? {};
  const colors = { ...state.colors, ...payload.colors };
  Object.assign(state, payload, { colors });
  applyCustomFontPayload(payload.customFont);
  // The clock first: new beats are taken up from where it stands.
  if (payload.playback) applyDesktopPlayback(payload.playback);
  applyDesktopBeatMapPayload(payload);
  for (const field of motionFields) {
    const value = payload.motion?.[field];
    if (value != null) Object.assign(state, { [field]: value });
  }
  tidyState();
  applyLook();
  applyVisibility();
  document.body.classList.toggle('paused', !state.playing);
  document.body.classList.toggle('highlight', state.highlightFollow === true);
  syncLockClasses();
  if (!state.enabled) {
    hideInteractionHint();
    setPointerCapture(false);
  }
  // The same words sung again are a new line, too.
  const startsOver = state.playing && displayedProgress > 0.9 && state.progress < 0.2;
  if (state.text !== lastText || startsOver) {
    lastText = state.text;
    startLine(lastText);
  }
  fitLyricText(false);
}

function tidyState() {
  state.text =
    String(state.text ?? '')
      .replace(/\s+/g, ' ')
      .trim() || 'Vorlane';
  state.enabled = !!state.enabled;
  state.playing = !!state.playing;
  state.progress = clamp(state.progress, 0, 1);
  state.progressSpan = clamp(state.progressSpan, 0.75, 18, 4.8);
  state.progressReceivedAt = performance.now();
  state.fontFamily = String(state.fontFamily || '');
  state.fontWeight = 50 * Math.round(clamp(state.fontWeight, 500, 900, 900) / 50);
  state.letterSpacing = clamp(state.letterSpacing, -0.04, 0.18, 0);
  state.lineHeight = clamp(state.lineHeight, 0.86, 1.35, 1);
  state.frameRate = normalizeFrameRate(state.frameRate);
  state.lyricGlow = !!state.lyricGlow;
  state.lyricGlowBeat = !!state.lyricGlowBeat;
  state.lyricGlowStrength = clamp(state.lyricGlowStrength, 0, 0.85, 0.35);
  state.highBloom = clamp(state.highBloom, 0, 1.45);
  state.beatGlow = clamp(state.beatGlow, 0, 1.7);
  state.beatPulse = clamp(state.beatPulse, 0, 1.4);
  state.bass = clamp(state.bass, 0, 1.2);
  state.feather = clamp(state.feather, 0.03, 0.075, 0.055);
}

/** 0 sets no limit. */
function normalizeFrameRate(value: unknown) {
  const fps = Number(value);
  if (!(fps > 0)) return 0;
  if (fps <= 26) return 24;
  if (fps <= 45) return 30;
  return fps <= 90 ? 60 : 120;
}

function applyDesktopPlayback({ time, duration, rate }: Playback) {
  state.playbackTime = Math.max(0, Number(time) || 0);
  state.playbackDuration = Math.max(0, Number(duration) || 0);
  state.playbackRate = clamp(Number(rate) || 1, 0.25, 4);
  state.playbackReceivedAt = performance.now();
}

/** The file comes once; a payload that names no font makes the next file count as new. */
function applyCustomFontPayload(font?: CustomFont | null) {
  if (!font) {
    customFontState.id = customFontState.family = '';
    return;
  }
  const [id, family] = [String(font.id ?? ''), String(font.family ?? '')];
  if (!id || !family || !font.dataUrl || !('FontFace' in window)) return;
  if (id === customFontState.id && family === customFontState.family) return;
  Object.assign(customFontState, { id, family });
  loadCustomFont(family, String(font.dataUrl));
}

async function loadCustomFont(family: string, dataUrl: string) {
  let face: FontFace;
  try {
    face = new FontFace(family, `url(${JSON.stringify(dataUrl)})`);
  } catch (error) {
    console.warn('[DesktopLyrics] custom font register failed', error);
    return;
  }
  try {
    document.fonts.add(await face.load());
  } catch (error) {
    console.warn('[DesktopLyrics] custom font load failed', error);
    return;
  }
  if (!state.fontFamily.includes(family)) return;
  fitLyricText(true);
  drawFrame(performance.now(), 1 / 60);
}

// ---- Frames ----

const frameIntervalMs = () => (state.frameRate ? 1000 / state.frameRate : 0);

function draw(nowMs: number) {
  const interval = frameIntervalMs();
  const isEarly = lastDrawAt > 0 && nowMs - lastDrawAt < Math.max(4, interval - 1.25);
  if (!(state.enabled && interval && isEarly)) {
    const dt = lastDrawAt ? clamp((nowMs - lastDrawAt) / 1000, 0.001, 0.12) : 1 / 60;
    lastDrawAt = nowMs;
    if (state.enabled) drawFrame(nowMs, dt);
  }
  scheduleNextDraw();
}

function drawFrame(nowMs: number, dt: number) {
  const progress = currentDisplayProgress();
  setRootVar('--lyric-progress', `${(100 * progress).toFixed(2)}%`);
  const sample = tickDesktopBeatMap(currentDesktopPlaybackTime(nowMs), dt);
  updateMotion(nowMs / 1000, sample);
  applyStageMotion(nowMs / 1000);
  updateLyricScroll(nowMs, progress);
}

function scheduleNextDraw() {
  if (state.enabled) requestAnimationFrame(draw);
  else setTimeout(requestAnimationFrame, 250, draw);
}

// ---- Start ----

/** For a look at the page without a player. */
function applyQueryState() {
  const given = new URLSearchParams(location.search).get('state');
  if (!given) return;
  try {
    applyState(JSON.parse(given));
  } catch {} // not JSON
}

listenToPointer();
window.__vorlaneDesktopLyricsApplyState = applyState;
addEventListener('message', ({ origin, data }) => {
  if (origin === location.origin && data?.type === 'vorlane-desktop-lyrics-state') applyState(data.payload);
});
addEventListener('resize', resize);
resize();
applyQueryState();
window.desktopOverlay?.onLyricsState?.(applyState);
requestAnimationFrame(draw);
