// Hears the kick drum: follows six windows in the low end, listens to the one that carries the kick, and reports its
// strokes. Vocals and basses without a drum don't count.

interface SonicBeatWindow {
  /** The panel shows it. */
  name: string;
  startHz: number;
  endHz: number;
  /** How likely a kick drum lies here. */
  bias: number;
}

const SONIC_AUDIO_BEAT_WINDOWS: readonly SonicBeatWindow[] = [
  { name: 'Deep', startHz: 36, endHz: 82, bias: 1.04 },
  { name: 'Club', startHz: 46, endHz: 118, bias: 1.22 },
  { name: 'Kick', startHz: 54, endHz: 142, bias: 1.16 },
  { name: 'Punch', startHz: 68, endHz: 156, bias: 1.02 },
  { name: 'Body', startHz: 86, endHz: 190, bias: 0.86 },
  { name: 'Wide', startHz: 38, endHz: 155, bias: 0.78 },
];

/** Seconds from one stroke to the next that can count. */
const SONIC_KICK_COOLDOWN = 0.12;

interface SonicBeatState {
  /** The window that carries the kick, and how much each has moved lately. */
  activeWindowIndex: number;
  windowScores: number[];
  previousWindowLevels: number[];
  fluxHistory: number[];
  fluxHistoryIndex: number;
  smoothedFlux: number;
  previousSmoothedFlux: number;
  /** Seconds. */
  cooldownRemaining: number;
}

/** All 0..1; `kickOnset` is 1 in the step of a stroke. */
interface SonicKickEnvelope {
  noiseFloor: number;
  kickLevel: number;
  kickOnset: number;
  kickEnvelope: number;
}

/** What one step has heard. Window positions are base bins. */
interface SonicKick {
  kickLevel: number;
  kickFlux: number;
  kickThreshold: number;
  kickOnset: number;
  kickEnvelope: number;
  kickConfidence: number;
  kickLowDominance: number;
  kickWindowName: string;
  kickWindowStart: number;
  kickWindowEnd: number;
  kickHzStart: number;
  kickHzEnd: number;
}

function createSonicBeatState(): SonicBeatState {
  return {
    activeWindowIndex: 1,
    windowScores: SONIC_AUDIO_BEAT_WINDOWS.map(() => 0),
    previousWindowLevels: SONIC_AUDIO_BEAT_WINDOWS.map(() => 0),
    fluxHistory: Array(90).fill(0),
    fluxHistoryIndex: 0,
    smoothedFlux: 0,
    previousSmoothedFlux: 0,
    cooldownRemaining: 0,
  };
}

function createSonicKickEnvelope(): SonicKickEnvelope {
  return { noiseFloor: 0, kickLevel: 0, kickOnset: 0, kickEnvelope: 0 };
}

/** How far a rise has to stand out, for a sensitivity of 0..100. */
function sonicAudioBeatParams(sensitivity: number) {
  const s = sonicAudioClamp(sensitivity, 0, 100) / 50;
  const between = (strict: number, normal: number, sensitive: number) =>
    s < 1 ? strict + (normal - strict) * s : normal + (sensitive - normal) * (s - 1);
  return {
    thresholdStdDevGain: between(2.6, 1.8, 1.1),
    thresholdFloor: between(0.05, 0.028, 0.016),
    minTriggerFlux: between(0.07, 0.045, 0.025),
  };
}

function sonicAudioFluxStats(history: ArrayLike<number>) {
  const count = Math.max(1, history.length);
  let sum = 0;
  for (let i = 0; i < history.length; i++) sum += Number(history[i]) || 0;
  const avg = sum / count;
  let squares = 0;
  for (let i = 0; i < history.length; i++) squares += ((Number(history[i]) || 0) - avg) ** 2;
  return { avg, stdDev: Math.sqrt(squares / count) };
}

function sonicAudioWindowLevels(data: SonicSpectrum, meta: SonicAudioMeta): number[] {
  return SONIC_AUDIO_BEAT_WINDOWS.map(({ startHz, endHz }) =>
    sonicAudioHzRangeAverage(data, meta, startHz, endHz, true),
  );
}

/** Strikes with each stroke, and breathes a little with the low end between them. */
function sonicAudioStepKickEnvelope(rawKickLevel: number, onset: unknown, dt: number): SonicKickEnvelope {
  const { kick } = sonicAudioMonitorState;
  const level = sonicAudioClamp01(rawKickLevel);
  kick.noiseFloor += (level - kick.noiseFloor) * sonicAudioBlendForRate(level > kick.noiseFloor ? 1.15 : 0.35, dt);
  kick.kickLevel = clamp01(level - kick.noiseFloor - 0.025);
  kick.kickOnset = onset ? 1 : 0;
  const breath = Math.min(0.11, 0.18 * kick.kickLevel);
  const target = onset ? Math.max(0.48, 0.95 * kick.kickLevel) : breath;
  const moved = sonicAudioFollowValue(kick.kickEnvelope, target, 42, 11.5, dt);
  kick.kickEnvelope = clamp01(Math.max(breath, moved));
  return kick;
}

/** Sets `lastOnsetAt` in the step of a stroke. */
function sonicAudioStepBeatDetector(
  data: SonicSpectrum,
  dt: number,
  settings: SonicAudioSettings,
  meta: SonicAudioMeta,
  bands: SonicHzBands,
): SonicKick {
  const state = (sonicAudioMonitorState.beat ??= createSonicBeatState());
  const params = sonicAudioBeatParams(settings.sensitivity);
  const levels = sonicAudioWindowLevels(data, meta);
  const dominance = clampRange(bands.lowDominance, 0.65, 2.25) / 2.25;
  const scores = levels.map((level, i) => {
    const rise = Math.max(0, level - state.previousWindowLevels[i]);
    return state.windowScores[i] * 0.945 + rise * SONIC_AUDIO_BEAT_WINDOWS[i].bias * (0.7 + 0.7 * dominance);
  });
  let active = settings.autoTrack ? sonicAudioMonitorState.autoTrack.windowIndex : state.activeWindowIndex;
  for (let i = 0; i < scores.length; i++) {
    if (scores[i] > 1.1 * scores[active]) active = i;
  }

  const flux = Math.max(0, levels[active] - state.previousWindowLevels[active]);
  const before = state.previousSmoothedFlux;
  const smoothed = before + (flux - before) * 0.46;
  const { avg, stdDev } = sonicAudioFluxStats(state.fluxHistory);
  const threshold = Math.max(params.thresholdFloor, avg + params.thresholdStdDevGain * stdDev);
  const cooldown = Math.max(0, state.cooldownRemaining - dt);

  // A stroke shows as one sudden rise, or as a softer one that has just passed its peak.
  const rises = flux > threshold && flux >= params.minTriggerFlux;
  const peaked = before > threshold && before >= smoothed && before >= 0.86 * params.minTriggerFlux;
  const onset = !cooldown && (rises || peaked) && isSonicDrum(bands, levels[active]);
  const shownFlux = rises ? flux : onset ? Math.max(before, smoothed) : smoothed;

  state.fluxHistory[state.fluxHistoryIndex] = smoothed;
  state.fluxHistoryIndex = (state.fluxHistoryIndex + 1) % state.fluxHistory.length;
  state.activeWindowIndex = active;
  state.windowScores = scores;
  state.previousWindowLevels = levels;
  state.smoothedFlux = state.previousSmoothedFlux = smoothed;
  state.cooldownRemaining = onset ? SONIC_KICK_COOLDOWN : cooldown;
  if (onset) sonicAudioMonitorState.lastOnsetAt = performance.now();

  const envelope = sonicAudioStepKickEnvelope(Math.max(levels[active], bands.lowDrive), onset, dt);
  const { name, startHz, endHz } = SONIC_AUDIO_BEAT_WINDOWS[active];
  return {
    kickLevel: envelope.kickLevel,
    kickFlux: shownFlux,
    kickThreshold: threshold,
    kickOnset: envelope.kickOnset,
    kickEnvelope: envelope.kickEnvelope,
    kickConfidence: clamp01(shownFlux / Math.max(0.001, 1.85 * threshold)),
    kickLowDominance: clamp01(bands.lowDominance / 1.8),
    kickWindowName: name,
    kickWindowStart: sonicAudioHzToBase(meta, startHz),
    kickWindowEnd: sonicAudioHzToBase(meta, endHz),
    kickHzStart: startHz,
    kickHzEnd: endHz,
  };
}

/** False while voices carry the low end. */
function isSonicDrum({ lowDrive, lowDominance, kickSub, vocal, snap }: SonicHzBands, windowLevel: number): boolean {
  const low = lowDrive || windowLevel;
  return low > 0.045 && (lowDominance > 0.78 || low > 1.04 * (0.62 * vocal + 0.16 * snap) || kickSub > 0.085);
}
