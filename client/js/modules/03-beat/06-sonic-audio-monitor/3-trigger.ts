// The trigger that the user sees in the monitor's panel: it follows the kick drum by itself, or fires on a band and a
// threshold of the user's.

interface SonicTriggerState {
  smoothedFlux: number;
  previousSmoothedFlux: number;
  history: number[];
  historyIndex: number;
  /** Steps that are left until the automatic trigger may fire again; seconds for the user's band. */
  beatHold: number;
  cooldownRemaining: number;
  lastEnergy: number;
  lastThreshold: number;
  /** 0..1, falling after each firing. */
  pulse: number;
}

/** Positions are base bins, energy and threshold what the panel shows, `triggerOnset` is 1 in the step of a firing. */
interface SonicTrigger {
  triggerBandStart: number;
  triggerBandEnd: number;
  triggerHzStart: number;
  triggerHzEnd: number;
  triggerEnergy: number;
  triggerThreshold: number;
  triggerPulse: number;
  triggerOnset: number;
}

/** The window whose recent rises look most like a kick drum. */
interface SonicAutoTrack {
  /** The last 1.45 s, `time` in milliseconds of the page. */
  frames: SonicTrackedStep[];
  lastAt: number;
  windowIndex: number;
  hzStart: number;
  hzEnd: number;
  start: number;
  end: number;
  sensitivity: number;
}

interface SonicTrackedStep {
  time: number;
  levels: number[];
  lowDominance: number;
  body: number;
  vocal: number;
  snap: number;
}

const SONIC_TRACKED_MS = 1450;
const SONIC_TRACK_INTERVAL_MS = 360;
/** Two windows this near to each other count as equal, and the lower one wins. */
const SONIC_SCORE_TIE = 0.003;

function createSonicTriggerState(): SonicTriggerState {
  return {
    smoothedFlux: 0,
    previousSmoothedFlux: 0,
    history: Array(40).fill(0),
    historyIndex: 0,
    beatHold: 0,
    cooldownRemaining: 0,
    lastEnergy: 0,
    lastThreshold: 0,
    pulse: 0,
  };
}

/** After a jump back: nothing that was heard holds any more. */
function sonicAudioResetTransientState(meta?: SonicAudioMeta | null): void {
  const state = sonicAudioMonitorState;
  state.beat = createSonicBeatState();
  state.kick = createSonicKickEnvelope();
  state.trigger = createSonicTriggerState();
  state.autoTrack.frames = [];
  state.autoTrack.lastAt = 0;
  chooseSonicWindow(1, meta);
}

function chooseSonicWindow(windowIndex: number, meta?: SonicAudioMeta | null): void {
  const { startHz, endHz } = SONIC_AUDIO_BEAT_WINDOWS[windowIndex];
  const start = Math.min(SONIC_AUDIO_MAX_BAND_START, sonicAudioHzToBase(meta, startHz));
  const end = Math.max(start + 1, sonicAudioHzToBase(meta, endHz));
  Object.assign(sonicAudioMonitorState.autoTrack, { windowIndex, hzStart: startHz, hzEnd: endHz, start, end });
}

/** Notes a step at `now` ms, and from time to time chooses the window anew. */
function sonicAudioTrackAutoPulse(data: SonicSpectrum, now: number, meta: SonicAudioMeta, bands: SonicHzBands): void {
  const track = sonicAudioMonitorState.autoTrack;
  const { frames } = track;
  const { lowDominance, body, vocal, snap } = bands;
  frames.push({ time: now, levels: sonicAudioWindowLevels(data, meta), lowDominance, body, vocal, snap });
  while (now - frames[0].time > SONIC_TRACKED_MS) frames.shift();
  if (now - track.lastAt <= SONIC_TRACK_INTERVAL_MS || frames.length < 8) return;
  track.lastAt = now;

  const ranked = SONIC_AUDIO_BEAT_WINDOWS.map((window, index) => {
    return { window, index, score: scoreSonicWindow(frames, window, index) };
  });
  ranked.sort((one, other) => {
    if (Math.abs(one.score - other.score) > SONIC_SCORE_TIE) return other.score - one.score;
    return one.window.endHz - other.window.endHz || other.window.startHz - one.window.startHz;
  });
  const { index, score } = ranked[0];
  if (score < 0.01) return;
  chooseSonicWindow(index, meta);
  track.sensitivity = clampRange(0.72 + Math.min(0.24, 2.8 * score), 0.72, 0.96);
}

/** By its rises, above all the largest; those under a voice count for less. */
function scoreSonicWindow(frames: SonicTrackedStep[], { startHz, endHz, bias }: SonicBeatWindow, index: number) {
  const width = clampRange(Math.sqrt(82 / Math.max(1, endHz - startHz)), 0.68, 1.16);
  let sum = 0;
  let largest = 0;
  for (let i = 1; i < frames.length; i++) {
    const { levels, lowDominance, body, vocal, snap } = frames[i];
    const rise = Math.max(0, levels[index] - frames[i - 1].levels[index]);
    const mask = 0.58 * vocal + 0.22 * snap + 0.18 * body;
    const dominance = clampRange(lowDominance, 0.65, 2.2) / 2.2;
    const bodyFactor = endHz > 160 ? 1 / (1 + 0.42 * body + 0.22 * mask) : 1;
    const weighted = (rise * bias * width * bodyFactor * (0.72 + 0.6 * dominance)) / (1 + 0.78 * mask);
    sum += weighted;
    largest = Math.max(largest, weighted);
  }
  return 0.7 * largest + (0.3 * sum) / Math.max(1, frames.length - 1);
}

function sonicAudioEvaluateSelectedTrigger(
  data: SonicSpectrum,
  settings: SonicAudioSettings,
  dt: number,
  meta: SonicAudioMeta,
  beatData: SonicKick,
): SonicTrigger {
  const { trigger, autoTrack } = sonicAudioMonitorState;
  const auto = settings.autoTrack;
  const start = Math.round(sonicAudioClamp(auto ? autoTrack.start : settings.bandStart, 0, SONIC_AUDIO_MAX_BAND_START));
  const end = Math.round(sonicAudioClamp(auto ? autoTrack.end : settings.bandEnd, start + 1, SONIC_AUDIO_MAX_BAND_END));
  const { startHz, endHz } = auto
    ? { startHz: autoTrack.hzStart, endHz: autoTrack.hzEnd }
    : sonicAudioBaseRangeToHz(meta, start, end);

  const strength = auto
    ? stepAutomaticTrigger(settings, beatData, sonicBandFlux(data, meta, startHz, endHz))
    : stepManualTrigger(settings, dt, sonicAudioHzRangeAverage(data, meta, startHz, endHz));
  trigger.pulse = Math.max(trigger.pulse * 0.1 ** Math.max(0.001, dt), strength ?? 0);
  return {
    triggerBandStart: start,
    triggerBandEnd: end,
    triggerHzStart: startHz,
    triggerHzEnd: endHz,
    triggerEnergy: trigger.lastEnergy,
    triggerThreshold: trigger.lastThreshold,
    triggerPulse: trigger.pulse,
    triggerOnset: strength === null ? 0 : 1,
  };
}

/** How much a range has risen since the step before, for each of its bins. */
function sonicBandFlux(data: SonicSpectrum, meta: SonicAudioMeta, startHz: number, endHz: number): number {
  const { prev } = sonicAudioMonitorState;
  const first = sonicAudioHzToBin(meta, startHz, 'floor');
  const last = sonicAudioHzToBin(meta, endHz, 'ceil');
  let sum = 0;
  for (let bin = first; bin <= last; bin++) {
    const rise = (data[bin] || 0) / 255 - (prev[bin] || 0);
    if (rise > 0.01) sum += rise;
  }
  return sum / (last - first + 1);
}

/** The strength with which it fires, null when it doesn't. */
function stepAutomaticTrigger(settings: SonicAudioSettings, kick: SonicKick, bandFlux: number): number | null {
  const { trigger, autoTrack } = sonicAudioMonitorState;
  const flux = Math.max(bandFlux, 0.72 * kick.kickFlux);
  const before = trigger.previousSmoothedFlux;
  trigger.smoothedFlux += (flux - trigger.smoothedFlux) * 0.48;
  trigger.previousSmoothedFlux = trigger.smoothedFlux;
  trigger.history[trigger.historyIndex] = trigger.smoothedFlux;
  trigger.historyIndex = (trigger.historyIndex + 1) % trigger.history.length;
  const { avg, stdDev } = sonicAudioFluxStats(trigger.history);
  const threshold = Math.max(0.01, avg + Math.max(0.1, 5 - 4 * autoTrack.sensitivity) * stdDev);
  trigger.lastEnergy = Math.max(kick.kickLevel, 8 * trigger.smoothedFlux);
  trigger.lastThreshold = 8 * threshold;

  if (trigger.beatHold > 0) {
    trigger.beatHold--;
    return null;
  }
  if (!kick.kickOnset && !(flux > threshold && flux > 1.04 * before)) return null;
  const force = settings.pulseStrength / 100;
  trigger.beatHold = Math.max(3, Math.round(8 + 10 * (1 - force)));
  return clamp01(Math.max(24 * flux, 0.68 * kick.kickConfidence + 0.32 * kick.kickLevel) * force);
}

/** As the automatic one, for the user's band. */
function stepManualTrigger(settings: SonicAudioSettings, dt: number, energy: number): number | null {
  const { trigger } = sonicAudioMonitorState;
  const threshold = settings.threshold / 100;
  trigger.cooldownRemaining = Math.max(0, trigger.cooldownRemaining - dt);
  trigger.lastEnergy = energy;
  trigger.lastThreshold = threshold;
  if (trigger.cooldownRemaining || energy <= threshold) return null;
  trigger.cooldownRemaining = 0.18;
  return clamp01((energy - threshold) / Math.max(0.05, 1 - threshold) + settings.pulseStrength / 220);
}
