// Makes one record of each analysed spectrum of the playing track: what the scene, the camera and the panel know of the
// sound at this moment.

/** All levels 0..1. */
interface SonicAudioFrame extends SonicHzBands, SonicKick, SonicTrigger {
  sonicDetailed: boolean;
  sonicHzDetailed: boolean;
  treble: number;
  /** The strongest of the drum heard, the trigger and the beat map's pulse; `kickEnvelope` is the same. */
  beat: number;
  /** The low and the high end's share of the sound. */
  warmth: number;
  brightness: number;
  sharpness: number;
  smoothness: number;
  density: number;
}

interface SonicAudioStepOptions {
  fx?: Partial<FxSettings> | null;
  /** False lets the frame fade. */
  playing?: boolean;
  /** The main loop's pulse. */
  beat?: number;
  sampleRate?: number;
  fftSize?: number;
  /** Of playback, in seconds. */
  currentTime?: number;
}

/** `frame` is what the scene moves by; the rest is the monitor's own. */
var sonicAudioMonitorState = {
  /** The latest spectrum, and the one before it as levels 0..1. */
  raw: new Uint8Array(SONIC_AUDIO_BASE_BINS),
  prev: new Float32Array(SONIC_AUDIO_BASE_BINS),
  smooth: {} as Partial<SonicHzBands & { treble: number }>,
  beat: null as SonicBeatState | null,
  kick: createSonicKickEnvelope(),
  trigger: createSonicTriggerState(),
  autoTrack: {
    frames: [],
    lastAt: 0,
    windowIndex: 1,
    hzStart: 52,
    hzEnd: 165,
    start: 1,
    end: 2,
    sensitivity: 0.85,
  } as SonicAutoTrack,
  meta: null as SonicAudioMeta | null,
  frame: null as SonicAudioFrame | null,
  panelOpen: false,
  /** The panel's next animation frame, 0 while it doesn't draw. */
  raf: 0,
  lastDrawAt: 0,
  /** Of the last kick, in milliseconds of the page. */
  lastOnsetAt: 0,
  /** Position of playback in the last step, in seconds. */
  lastAudioTime: 0,
};

/** What sinks once the music pauses. The rest keeps its last value. */
const SONIC_FADING_FIELDS = [
  ...['subBass', 'bass', 'lowMid', 'mid', 'highMid', 'presence', 'brilliance', 'air'],
  ...['body', 'vocal', 'snap', 'lowDrive', 'treble', 'energy', 'beat'],
  ...['kickEnvelope', 'kickLevel', 'kickFlux', 'kickOnset', 'kickConfidence', 'kickLowDominance'],
  ...['triggerEnergy', 'triggerPulse'],
] as (keyof SonicAudioFrame)[];

/** One step of `dt` seconds. Every playing one makes a new frame, so that whoever keeps one keeps it as it was. */
function stepSonicAudioMonitor(
  rawData: SonicSpectrum | null | undefined,
  dt: number,
  opts: SonicAudioStepOptions = {},
): SonicAudioFrame | null {
  const state = sonicAudioMonitorState;
  const settings = normalizeSonicAudioSettings(opts.fx);
  if (opts.playing === false || !rawData?.length || !settings.enabled) return sonicAudioDecayFrame(dt);
  const step = dt || 1 / 60;
  const meta = (state.meta = sonicAudioResolveAnalysisMeta(rawData, opts));
  if (state.raw.length !== rawData.length) {
    state.raw = new Uint8Array(rawData.length);
    state.prev = new Float32Array(rawData.length);
  }
  followSonicPlayback(opts.currentTime, meta);
  state.raw.set(rawData);

  const bands = sonicAudioComputeHzBands(rawData, meta);
  if (settings.autoTrack) sonicAudioTrackAutoPulse(rawData, performance.now(), meta, bands);
  const { subBass, bass, lowMid, mid, highMid, presence, brilliance, air } = bands;
  const low = subBass + bass + lowMid + 0.42 * mid;
  const middle = 0.58 * mid + highMid + 0.26 * presence;
  const high = 0.74 * presence + brilliance + air;
  const total = Math.max(0.001, low + middle + high);
  const brightness = high / total;
  const treble = clamp01(0.42 * presence + 0.38 * brilliance + 0.2 * air);
  const melody = clamp01(0.58 * mid + 0.42 * highMid);
  const smooth = smoothSonicBands(bands, treble, step);

  const kick = sonicAudioStepBeatDetector(rawData, step, settings, meta, bands);
  const trigger = sonicAudioEvaluateSelectedTrigger(rawData, settings, step, meta, kick);
  for (let bin = 0; bin < rawData.length; bin++) state.prev[bin] = rawData[bin] / 255;

  const beat = clamp01(Math.max(kick.kickEnvelope, trigger.triggerPulse, Number(opts.beat) || 0));
  state.frame = {
    sonicDetailed: true,
    sonicHzDetailed: true,
    beat,
    warmth: low / total,
    brightness,
    sharpness: clamp01(0.42 * brightness + 0.14 * bands.snap + 0.28 * kick.kickOnset),
    smoothness: clamp01(1 - 0.32 * treble + 0.12 * melody),
    density: clamp01(0.4 + 0.24 * treble + 0.12 * bands.vocal + 0.16 * beat),
    ...smooth,
    ...kick,
    ...trigger,
    kickEnvelope: beat,
  };
  return state.frame;
}

/** A jump back, to an earlier place or into the next track, makes the monitor listen anew. */
function followSonicPlayback(currentTime: number | undefined, meta: SonicAudioMeta): void {
  const state = sonicAudioMonitorState;
  if (!Number.isFinite(currentTime)) return;
  if (state.lastAudioTime > 0 && currentTime! + 0.3 < state.lastAudioTime) {
    sonicAudioResetTransientState(meta);
    state.prev.fill(0);
    state.smooth = {};
  }
  state.lastAudioTime = currentTime!;
}

/** Bands rise faster than they fall. */
function smoothSonicBands(bands: SonicHzBands, treble: number, dt: number) {
  const { smooth } = sonicAudioMonitorState;
  for (const name in bands) {
    const band = name as keyof SonicHzBands;
    smooth[band] = sonicAudioFollowValue(smooth[band], bands[band], 34, 10, dt);
  }
  smooth.treble = sonicAudioFollowValue(smooth.treble, treble, 30, 9, dt);
  // The energy leads the bands.
  smooth.energy = sonicAudioFollowValue(smooth.energy, bands.energy, 28, 8, dt);
  return smooth as Required<typeof smooth>;
}

/** For a pause, silence or a monitor that is off: the frame sinks to 8 % of its levels in a second. */
function sonicAudioDecayFrame(dt: number): SonicAudioFrame | null {
  const { frame, trigger } = sonicAudioMonitorState;
  if (!frame) return null;
  const factor = 0.08 ** Math.max(0.001, dt || 1 / 60);
  const levels = frame as unknown as Record<string, number>;
  for (const field of SONIC_FADING_FIELDS) levels[field] = sonicAudioClamp01((levels[field] || 0) * factor);
  trigger.pulse = frame.triggerPulse;
  return frame;
}
