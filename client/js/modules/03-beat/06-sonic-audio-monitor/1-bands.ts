// The spectrum monitor's measures: what a frequency range of the playing track's spectrum holds, and the user's settings.
// Positions that the user sees are base bins: 512 equal steps from 0 Hz to half the sample rate, whatever the analyser's
// own bins are.

/** Steps from 0 Hz to half the sample rate, in which the user chooses bands. */
const SONIC_AUDIO_BASE_BINS = 512;
const SONIC_AUDIO_MAX_BAND_START = SONIC_AUDIO_BASE_BINS - 2;
const SONIC_AUDIO_MAX_BAND_END = SONIC_AUDIO_BASE_BINS;
const SONIC_AUDIO_DEFAULT_SAMPLE_RATE = 44100;

/** The bands that the scene moves by, each with its edges in hertz. */
const SONIC_AUDIO_BAND_EDGES = [
  ['subBass', 32, 58],
  ['bass', 58, 118],
  ['lowMid', 118, 260],
  ['mid', 260, 720],
  ['highMid', 720, 1800],
  ['presence', 1800, 4200],
  ['brilliance', 4200, 9000],
  ['air', 9000, 16000],
] as const;

/** The analyser's bytes, lowest frequency first: 255 is a full level. */
type SonicSpectrum = ArrayLike<number>;

/** How a spectrum is to be read. */
interface SonicAudioMeta {
  /** Bins. */
  len: number;
  sampleRate: number;
  fftSize: number;
  nyquist: number;
  /** A bin's width. */
  binHz: number;
}

type SonicBandName = (typeof SONIC_AUDIO_BAND_EDGES)[number][0];

/** Levels 0..1; `lowDominance` goes beyond 1 where the low end covers everything else. */
interface SonicHzBands extends Record<SonicBandName, number> {
  kickSub: number;
  kickCore: number;
  kickPunch: number;
  kickWide: number;
  body: number;
  vocal: number;
  snap: number;
  lowDrive: number;
  lowDominance: number;
  energy: number;
}

// ---- Settings ----

interface SonicAudioSettings {
  enabled: boolean;
  /** The trigger follows the kick drum; otherwise it's the user's band, in base bins. */
  autoTrack: boolean;
  sensitivity: number;
  bandStart: number;
  bandEnd: number;
  threshold: number;
  pulseStrength: number;
}

/** Of the live settings, unless others are given. */
function normalizeSonicAudioSettings(sourceFx?: Partial<FxSettings> | null): SonicAudioSettings {
  const source = sourceFx ?? fx ?? {};
  const whole = (value: unknown, fallback: number, min: number, max: number) =>
    Math.round(sonicAudioClamp(value ?? fallback, min, max));
  const bandStart = whole(source.sonicAudioBandStart, fxDefaults.sonicAudioBandStart, 0, SONIC_AUDIO_MAX_BAND_START);
  const bandEnd = whole(source.sonicAudioBandEnd, fxDefaults.sonicAudioBandEnd, 2, SONIC_AUDIO_MAX_BAND_END);
  return {
    enabled: source.sonicAudioMonitorEnabled !== false,
    autoTrack: source.sonicAudioAutoTrack !== false,
    sensitivity: whole(source.sonicAudioSensitivity, fxDefaults.sonicAudioSensitivity, 0, 100),
    bandStart,
    bandEnd: Math.max(bandEnd, bandStart + 1),
    threshold: whole(source.sonicAudioThreshold, fxDefaults.sonicAudioThreshold, 0, 100),
    pulseStrength: whole(source.sonicAudioPulseStrength, fxDefaults.sonicAudioPulseStrength, 0, 100),
  };
}

/** Brings the monitor's settings to their valid form, in place. */
function sonicAudioNormalizeFx(sourceFx?: Partial<FxSettings> | null): void {
  const target = sourceFx ?? fx;
  if (!target) return;
  const settings = normalizeSonicAudioSettings(target);
  target.sonicAudioMonitorEnabled = settings.enabled;
  target.sonicAudioAutoTrack = settings.autoTrack;
  target.sonicAudioSensitivity = settings.sensitivity;
  target.sonicAudioBandStart = settings.bandStart;
  target.sonicAudioBandEnd = settings.bandEnd;
  target.sonicAudioThreshold = settings.threshold;
  target.sonicAudioPulseStrength = settings.pulseStrength;
}

// ---- Numbers that move ----

/** What isn't a number becomes `min`. */
function sonicAudioClamp(value: unknown, min: number, max: number): number {
  return clampRange(finiteOr(Number(value), min), min, max);
}

/** Whatever isn't a number counts as 0. */
function sonicAudioClamp01(value: unknown): number {
  return sonicAudioClamp(value, 0, 1);
}

/** The share of the way that a value moving at `rate` per second covers in `dt` seconds. */
function sonicAudioBlendForRate(rate: number, dt: number): number {
  return clamp01(1 - Math.exp(-Math.max(0, rate) * Math.max(0, dt || 1 / 60)));
}

function sonicAudioFollowValue(
  previous: number | undefined,
  next: number,
  attackRate: number,
  releaseRate: number,
  dt: number,
): number {
  const from = Number(previous) || 0;
  const to = sonicAudioClamp01(next);
  return from + (to - from) * sonicAudioBlendForRate(to > from ? attackRate : releaseRate, dt);
}

// ---- Hertz and bins ----

/** `opts` wins over what the playing audio tells. */
function sonicAudioResolveAnalysisMeta(
  data?: SonicSpectrum | null,
  opts?: { sampleRate?: number; fftSize?: number },
): SonicAudioMeta {
  const len = Math.max(1, data ? data.length : SONIC_AUDIO_BASE_BINS);
  let sampleRate = Number(opts?.sampleRate || audioCtx?.sampleRate);
  if (!Number.isFinite(sampleRate) || sampleRate < 8000) sampleRate = SONIC_AUDIO_DEFAULT_SAMPLE_RATE;
  let fftSize = Number(opts?.fftSize || analyser?.fftSize);
  if (!Number.isFinite(fftSize) || fftSize < 2 * len) fftSize = 2 * len;
  return { len, sampleRate, fftSize, nyquist: sampleRate / 2, binHz: sampleRate / fftSize };
}

/** Never bin 0: it holds no sound. */
function sonicAudioHzToBin(
  meta: SonicAudioMeta | null | undefined,
  hz: number,
  mode?: 'floor' | 'ceil' | 'round',
): number {
  const { binHz, len } = meta ?? sonicAudioResolveAnalysisMeta();
  const bin = hz / Math.max(0.001, binHz || 1);
  const whole = mode === 'floor' ? Math.floor(bin) : mode === 'ceil' ? Math.ceil(bin) : Math.round(bin);
  return clampRange(whole, 1, Math.max(1, len - 1));
}

function sonicAudioHzToBase(meta: SonicAudioMeta | null | undefined, hz: number): number {
  const { nyquist } = meta ?? sonicAudioResolveAnalysisMeta();
  const share = hz / Math.max(1, nyquist || SONIC_AUDIO_DEFAULT_SAMPLE_RATE / 2);
  return Math.round(clamp01(share) * SONIC_AUDIO_BASE_BINS);
}

function sonicAudioBaseRangeToHz(meta: SonicAudioMeta | null | undefined, baseStart: number, baseEnd: number) {
  const { nyquist } = meta ?? sonicAudioResolveAnalysisMeta();
  const toHz = (base: number) =>
    (sonicAudioClamp(base, 0, SONIC_AUDIO_BASE_BINS) / SONIC_AUDIO_BASE_BINS) * Math.max(1, nyquist);
  const [one, other] = [toHz(baseStart), toHz(baseEnd)];
  return { startHz: Math.min(one, other), endHz: Math.max(one, other) };
}

/** A range's mean level. `weighted` counts its edges for a third of its centre. */
function sonicAudioHzRangeAverage(
  data: SonicSpectrum | null | undefined,
  meta: SonicAudioMeta | null | undefined,
  startHz: number,
  endHz: number,
  weighted = false,
): number {
  if (!data?.length) return 0;
  const start = sonicAudioHzToBin(meta, startHz, 'floor');
  const end = sonicAudioHzToBin(meta, endHz, 'ceil');
  const first = Math.min(start, end);
  const last = Math.max(start, end);
  const centre = (first + last) / 2;
  const half = Math.max(1, (last - first + 1) / 2);
  let sum = 0;
  let weights = 0;
  for (let bin = first; bin <= last; bin++) {
    const weight = weighted ? 0.35 + 0.65 * (1 - Math.min(1, Math.abs(bin - centre) / half)) : 1;
    sum += (data[bin] || 0) * weight;
    weights += weight;
  }
  return sum / 255 / weights;
}

function sonicAudioComputeHzBands(data: SonicSpectrum, meta: SonicAudioMeta): SonicHzBands {
  const bands = {} as SonicHzBands;
  let sum = 0;
  for (const [name, startHz, endHz] of SONIC_AUDIO_BAND_EDGES) {
    sum += bands[name] = sonicAudioHzRangeAverage(data, meta, startHz, endHz);
  }
  const kickSub = (bands.kickSub = sonicAudioHzRangeAverage(data, meta, 38, 78, true));
  const kickCore = (bands.kickCore = sonicAudioHzRangeAverage(data, meta, 52, 165, true));
  bands.kickPunch = sonicAudioHzRangeAverage(data, meta, 72, 190, true);
  bands.kickWide = sonicAudioHzRangeAverage(data, meta, 38, 220, true);
  const body = (bands.body = sonicAudioHzRangeAverage(data, meta, 165, 420, true));
  const vocal = (bands.vocal = sonicAudioHzRangeAverage(data, meta, 420, 2600));
  const snap = (bands.snap = sonicAudioHzRangeAverage(data, meta, 1800, 9200));
  bands.lowDrive = clamp01(0.86 * kickCore + 0.42 * kickSub + 0.1 * body);
  bands.lowDominance = bands.lowDrive / Math.max(0.001, 0.72 * vocal + 0.34 * body + 0.12 * snap);
  bands.energy = clamp01((0.82 * sum) / SONIC_AUDIO_BAND_EDGES.length + 0.18 * bands.lowDrive);
  return bands;
}
