// Hears kicks as they sound: a sudden rise of the low bands counts when it stands out from voices and instruments and
// fits the tempo found so far. Owns `rtBeat`. Music and DJ mixes are heard with constants of their own.

type KickBandName = 'sub' | 'low' | 'body' | 'vocal' | 'snap';
/** A constant for music and one for DJ mode. */
type ByMode = readonly [music: number, dj: number];

interface KickBand {
  /** The fields of `rtBeat` that belong to this band. */
  fast: `${KickBandName}Fast`;
  slow: `${KickBandName}Slow`;
  peak: `${KickBandName}Peak`;
  prev: `prev${Capitalize<KickBandName>}`;
  /** Seconds in which the fast and the slow follower rise and fall. */
  fastSec: readonly [rise: number, fall: number];
  slowSec: readonly [rise: number, fall: number];
  /** The peak's least value, and what it keeps of itself in a sixtieth of a second. */
  minPeak: number;
  decay: ByMode;
  /** The level counts as full from this share of the peak on, but never below the least one. */
  minFull: number;
  fullShare: ByMode;
  /** This step's level, its growth since the last step, the fast follower's lead over the slow one, how full it is. */
  level: number;
  flux: number;
  rise: number;
  norm: number;
}

interface SonicCameraSample {
  lowPresence: number;
  lowAttack: number;
  score: number;
  strength: number;
  lowDominance: number;
  lowFluxDominance: number;
}

/** A kick heard live, with all that the camera's choice depends on. */
interface RealtimeBeatHit {
  hit: true;
  /** Seconds of playback. */
  time: number;
  strength: number;
  confidence: number;
  low: number;
  body: number;
  snap: number;
  mass: number;
  sharpness: number;
  /** It fell where the tempo expected it. */
  tempoAssist: boolean;
  /** Its role in the bar. */
  combo: string;
  score: number;
  lowDominance: number;
}

const NO_KICK = { hit: false } as const;
/** What the beats of a bar do, in turn. */
const BAR_ROLES = ['downbeat', 'push', 'drop', 'rebound'];
/** `rtBeat` as it was created. */
const KICK_START = { ...rtBeat };

/** First and last bin of each band, by the spectrum's shape and the band's frequencies. */
var beatBandRangeCache: Record<string, [first: number, last: number]> = {};

/** In the order of `KickBand`: followers, least peak and decay, least full level and share. */
var kickBands: Record<KickBandName, KickBand> = {
  sub: kickBand('sub', [0.018, 0.064], [0.32, 0.52], 0.045, [0.99, 0.988], 0.045, [0.7, 0.72]),
  low: kickBand('low', [0.016, 0.07], [0.3, 0.54], 0.06, [0.989, 0.987], 0.06, [0.72, 0.74]),
  body: kickBand('body', [0.02, 0.082], [0.36, 0.6], 0.04, [0.99, 0.988], 0.045, [0.72, 0.74]),
  vocal: kickBand('vocal', [0.026, 0.09], [0.34, 0.58], 0.04, [0.99, 0.988], 0.045, [0.72, 0.72]),
  snap: kickBand('snap', [0.012, 0.06], [0.3, 0.52], 0.035, [0.99, 0.988], 0.04, [0.72, 0.78]),
};
var kickBandList = Object.values(kickBands);

/** What this step heard, and what it is taken for. */
var kickStep = {
  rmsFlux: 0,
  drumOnset: 0,
  /** How far the onset stands out from the last seconds, 0..1. */
  score: 0,
  lowPresence: 0,
  lowAttack: 0,
  /** The low bands against all others: their levels, and their growth. */
  lowDominance: 0,
  lowFluxDominance: 0,
  monitorStrength: 0,
  monitorKick: false,
  strong: false,
  tempoAssist: false,
  tempoLocked: false,
};

/** The spectrum monitor's opinion, refilled in place. */
var sonicCameraSample: SonicCameraSample = {
  lowPresence: 0,
  lowAttack: 0,
  score: 0,
  strength: 0,
  lowDominance: 0,
  lowFluxDominance: 0,
};

function kickBand(
  name: KickBandName,
  fastSec: KickBand['fastSec'],
  slowSec: KickBand['slowSec'],
  minPeak: number,
  decay: ByMode,
  minFull: number,
  fullShare: ByMode,
): KickBand {
  const title = (name[0].toUpperCase() + name.slice(1)) as Capitalize<KickBandName>;
  const fields = { fast: `${name}Fast`, slow: `${name}Slow`, peak: `${name}Peak`, prev: `prev${title}` } as const;
  const measured = { level: 0, flux: 0, rise: 0, norm: 0 };
  return { ...fields, fastSec, slowSec, minPeak, decay, minFull, fullShare, ...measured };
}

/** The first number for music, the second in DJ mode. */
function byMode(music: number, dj: number) {
  return djMode.active ? dj : music;
}

/** The next hit must again be a clear one. */
function resetRealtimeBeatEngine() {
  Object.assign(rtBeat, KICK_START);
  rtBeat.warmupUntil = (audio?.currentTime || 0) + byMode(0.48, 0.24);
}

/** One step of `dt` seconds; null while nothing plays. */
function processRealtimeBeatEngine(dt?: number): RealtimeBeatHit | typeof NO_KICK | null {
  if (!beatAnalyser || !audioCtx || !audio || audio.paused) return null;
  const step = clampRange(dt || 0.016, 0.001, 0.08);
  const now = audio.currentTime;
  beatAnalyser.getByteFrequencyData(beatFrequencyData);
  beatAnalyser.getByteTimeDomainData(beatTimeDomainData);
  measureKickBands(audioCtx.sampleRate || 44100, step);
  measureOnset(step);
  weighLowBands();

  rtBeat.primedFrames++;
  const warmingUp = now < rtBeat.warmupUntil || rtBeat.primedFrames < byMode(10, 5);
  const hit = (!warmingUp || kickStep.monitorKick) && isKick(now - rtBeat.lastHitAt);
  rtBeat.tempoConfidence *= byMode(0.996, 0.992) ** (60 * step);
  return hit ? takeKick(now) : NO_KICK;
}

/** Uses the two beat buffers; sets `kickBands` and `rmsFlux`. */
function measureKickBands(sampleRate: number, dt: number) {
  const { sub, low, body, vocal, snap } = kickBands;
  const kick = beatBandRms(beatFrequencyData, sampleRate, BEAT_FFT_SIZE, 52, 165);
  sub.level = beatBandRms(beatFrequencyData, sampleRate, BEAT_FFT_SIZE, 38, 74);
  low.level = Math.min(1, kick * 0.86 + sub.level * 0.42);
  body.level = beatBandRms(beatFrequencyData, sampleRate, BEAT_FFT_SIZE, 165, 420);
  vocal.level = beatBandRms(beatFrequencyData, sampleRate, BEAT_FFT_SIZE, 420, 2600);
  snap.level = beatBandRms(beatFrequencyData, sampleRate, BEAT_FFT_SIZE, 1800, 9200);

  const mode = djMode.active ? 1 : 0;
  for (const band of kickBandList) {
    const { level, fast, slow, peak, prev, fastSec, slowSec } = band;
    rtBeat[fast] = followInTime(rtBeat[fast], level, fastSec[0] * byMode(1, 0.86), fastSec[1] * byMode(1, 0.94), dt);
    rtBeat[slow] = followInTime(rtBeat[slow], level, slowSec[0] * byMode(1, 1.06), slowSec[1] * byMode(1, 1.06), dt);
    rtBeat[peak] = Math.max(rtBeat[peak] * band.decay[mode] ** (60 * dt), level, band.minPeak);
    band.flux = Math.max(0, level - rtBeat[prev]);
    band.rise = Math.max(0, rtBeat[fast] - rtBeat[slow]);
    band.norm = clamp01(level / Math.max(band.minFull, rtBeat[peak] * band.fullShare[mode]));
    rtBeat[prev] = level;
  }
  const rms = waveformRms(beatTimeDomainData);
  kickStep.rmsFlux = Math.max(0, rms - rtBeat.prevRms);
  rtBeat.prevRms = rms;
}

function followInTime(value: number, target: number, riseSec: number, fallSec: number, dt: number) {
  return value + (target - value) * (1 - Math.exp(-dt / (target > value ? riseSec : fallSec)));
}

/** Uses `kickBands`; sets `drumOnset` and `score`. */
function measureOnset(dt: number) {
  const { sub, low, body, vocal, snap } = kickBands;
  const drum = sub.rise * 0.88 + sub.flux * 0.66 + low.rise * 1.62 + low.flux * 1.34;
  const musical =
    body.rise * 0.34 +
    body.flux * 0.24 +
    vocal.rise * 0.52 +
    vocal.flux * 0.36 +
    snap.rise * 0.08 +
    snap.flux * 0.06 +
    kickStep.rmsFlux * 0.2;
  const onset = drum * byMode(1, 1.05) + musical * byMode(0.16, 0.07);

  rtBeat.onsetAvg = followInTime(rtBeat.onsetAvg, onset, byMode(1.1, 0.88), byMode(0.34, 0.3), dt);
  rtBeat.onsetPeak = Math.max(rtBeat.onsetPeak * byMode(0.988, 0.986) ** (60 * dt), onset, 0.032);
  const floor = rtBeat.onsetAvg * byMode(0.84, 0.88);
  kickStep.drumOnset = drum;
  kickStep.score = clamp01((onset - floor) / Math.max(byMode(0.014, 0.013), rtBeat.onsetPeak - floor));
}

/** Uses `kickBands` and the spectrum monitor's opinion; sets the low measures and raises `score`. */
function weighLowBands() {
  const { sub, low, body, vocal, snap } = kickBands;
  const step = kickStep;
  step.lowPresence = Math.max(low.norm, sub.norm * 0.74);
  step.lowAttack = low.rise + low.flux * 0.72 + sub.rise * 0.58 + sub.flux * 0.4;
  step.lowDominance = low.level / Math.max(0.001, vocal.level * 0.84 + body.level * 0.36 + snap.level * 0.1);
  step.lowFluxDominance =
    (low.flux + sub.flux * 0.58) / Math.max(0.001, vocal.flux * 0.72 + body.flux * 0.42 + snap.flux * 0.16);

  const sample = readSonicRealtimeCameraSample();
  step.monitorStrength = sample?.strength ?? 0;
  step.monitorKick = !!sample && sample.score > 0.44 && sample.lowPresence > 0.42 && sample.lowDominance > 0.96;
  if (!sample) return;
  step.lowPresence = Math.max(step.lowPresence, sample.lowPresence);
  step.score = Math.max(step.score, sample.score);
  step.lowDominance = Math.max(step.lowDominance, sample.lowDominance);
  step.lowFluxDominance = Math.max(step.lowFluxDominance, sample.lowFluxDominance);
  step.lowAttack = Math.max(sample.lowAttack, step.lowAttack + sample.lowAttack * 0.35);
}

/** Null until the monitor has looked closely. Its frame is the one of the step before. */
function readSonicRealtimeCameraSample(): SonicCameraSample | null {
  const frame = sonicAudioMonitorState?.frame;
  if (frame?.sonicDetailed !== true) return null;
  const level = (value: unknown) => clamp01(Number(value) || 0);
  const low = clamp01(level(frame.subBass) * 0.58 + level(frame.bass) * 0.78 + level(frame.lowMid) * 0.28);
  const kick = Math.max(level(frame.kickEnvelope), level(frame.triggerPulse), level(frame.beat));
  const dominance = level(frame.kickLowDominance);
  const onset = clamp01(
    (Number(frame.kickFlux) || 0) * 1.55 +
      (Number(frame.kickOnset) || 0) * 0.24 +
      (Number(frame.triggerOnset) || 0) * 0.16 +
      (Number(frame.triggerPulse) || 0) * 0.18,
  );
  const competing = level(frame.mid) * 0.58 + level(frame.highMid) * 0.32 + level(frame.presence) * 0.18;

  const sample = sonicCameraSample;
  sample.lowPresence = clamp01(low + kick * 0.26);
  sample.lowAttack = clampRange(onset * 0.055 + kick * 0.018 + dominance * 0.018, 0, 0.14);
  sample.score = clamp01((Number(frame.kickConfidence) || 0) * 0.52 + onset * 0.3 + kick * 0.16 + dominance * 0.12);
  sample.strength = clamp01(0.34 + kick * 0.26 + low * 0.22 + onset * 0.24);
  sample.lowDominance = Math.max(0.7, low / Math.max(0.001, competing), 0.78 + dominance * 0.7);
  sample.lowFluxDominance = Math.max(0.96, 0.82 + onset * 1.28 + dominance * 0.24);
  return sample;
}

/** Whether this step is a kick, `gap` seconds after the last one. Sets what `kickStep` takes it for. */
function isKick(gap: number) {
  const { score, drumOnset, lowPresence, lowAttack, lowDominance, lowFluxDominance, monitorKick } = kickStep;
  const { onsetAvg, tempoGap, tempoConfidence } = rtBeat;
  const dj = djMode.active;
  const subNorm = kickBands.sub.norm;

  const voice =
    kickBands.vocal.norm > byMode(0.6, 0.64) &&
    lowDominance < byMode(0.8, 0.88) &&
    lowFluxDominance < byMode(1.04, 1.02) &&
    (!dj || subNorm < 0.5) &&
    !monitorKick;
  const drum =
    !voice &&
    lowPresence > byMode(0.34, 0.38) &&
    lowAttack > Math.max(byMode(0.011, 0.012), onsetAvg * byMode(0.26, 0.3)) &&
    (lowDominance > byMode(0.64, 0.78) ||
      lowFluxDominance > byMode(0.92, 1.04) ||
      subNorm > byMode(0.48, 0.54) ||
      monitorKick);
  if (!drum) return false;

  const strong = score > byMode(0.46, 0.48) && (drumOnset > onsetAvg * byMode(0.66, 0.72) || monitorKick);
  const kick = score > byMode(0.34, 0.36) && lowAttack > Math.max(byMode(0.014, 0.015), onsetAvg * byMode(0.34, 0.4));
  const fastGroove = tempoGap > 0 && tempoGap < byMode(0.52, 0.48);
  const fast = (fastGroove || monitorKick) && score > byMode(0.32, 0.34) && lowPresence > byMode(0.38, 0.42);
  const tempoAssist =
    tempoGap > 0 &&
    Math.abs(gap - tempoGap) < clampRange(tempoGap * 0.16, 0.055, 0.105) &&
    tempoConfidence > 0.34 &&
    lowPresence > byMode(0.36, 0.42) &&
    score > byMode(0.18, 0.24) &&
    lowAttack > Math.max(0.012, onsetAvg * byMode(0.26, 0.34));
  const tempoLocked =
    tempoGap >= byMode(0.42, 0.32) && tempoGap <= byMode(0.88, 0.92) && tempoConfidence > byMode(0.38, 0.36);
  kickStep.strong = strong;
  kickStep.tempoAssist = tempoAssist;
  kickStep.tempoLocked = tempoLocked;
  if (!strong && !kick && !fast && !tempoAssist) return false;

  if (rtBeat.lastHitAt < 0) return (strong || monitorKick) && score > 0.5 && lowPresence > byMode(0.4, 0.44);

  const looseGap = byMode(Math.max(0.255, beatCam.realtimeMinInterval * 0.72), 0.285);
  let minGap = looseGap;
  let inRhythm: boolean;
  if (tempoLocked) {
    const reach = clampRange(tempoGap * byMode(0.16, 0.17), byMode(0.07, 0.062), byMode(0.11, 0.118));
    minGap = clampRange(tempoGap * byMode(0.56, 0.54), 0.255, byMode(0.46, 0.43));
    inRhythm =
      (Math.abs(gap - tempoGap) <= reach && (kick || strong || fast)) ||
      (Math.abs(gap - tempoGap * 2) <= reach * 1.35 && strong && score > byMode(0.58, 0.54)) ||
      (gap > tempoGap * 1.2 && (strong || fast) && lowPresence > byMode(0.38, 0.44)) ||
      (dj && gap > tempoGap * 1.24 && strong && score > 0.56 && lowDominance > 0.92);
  } else {
    inRhythm =
      gap >= looseGap &&
      (strong || (kick && score > byMode(0.4, 0.42)) || fast) &&
      score > byMode(0.42, 0.46) &&
      lowPresence > byMode(0.38, 0.44);
  }
  const spaced =
    gap >= minGap ||
    ((fast || monitorKick) && gap > minGap * 0.78 && score > byMode(0.4, 0.42) && lowPresence > byMode(0.38, 0.44));
  return inRhythm && spaced;
}

/** Learns the tempo from a kick and describes it. */
function takeKick(now: number): RealtimeBeatHit {
  const { score, lowPresence, lowDominance, rmsFlux, strong, tempoAssist } = kickStep;
  const bodyNorm = kickBands.body.norm;
  const snapNorm = kickBands.snap.norm;
  const dj = djMode.active;
  const shift = rtBeat.lastHitAt > 0 ? learnTempo(now - rtBeat.lastHitAt) : 0;
  rtBeat.lastHitAt = now;
  rtBeat.beatCount++;
  if (dj) djMode.sectionChange = Math.max(djMode.sectionChange, Math.min(1, shift * 1.4));

  const { tempoConfidence } = rtBeat;
  let strength = dj
    ? 0.18 + score * 0.38 + lowPresence * 0.34 + Math.min(1.35, lowDominance) * 0.08 + rmsFlux * 0.72
    : 0.24 + score * 0.36 + lowPresence * 0.34 + Math.min(1.25, lowDominance) * 0.07 + rmsFlux * 0.95;
  strength = Math.max(clamp01(strength), kickStep.monitorStrength);
  if (tempoAssist) strength = Math.max(strength, byMode(0.48, 0.46) + tempoConfidence * 0.1 + lowPresence * 0.14);

  const place = (rtBeat.beatCount - 1) % BAR_ROLES.length;
  let combo = BAR_ROLES[place];
  if (place && (strength > 0.84 || (dj && strength > 0.78 && snapNorm > 0.56))) combo = 'accent';
  // A DJ who changes the tempo begins a new bar.
  if (dj && shift > 0.14 && strong && lowPresence > 0.52) combo = 'downbeat';

  return {
    hit: true,
    time: dj ? Math.max(0, now - 0.026) : now,
    strength,
    confidence: clamp01(score * byMode(0.62, 0.58) + lowPresence * byMode(0.26, 0.3) + tempoConfidence * 0.12),
    low: Math.max(0.05, lowPresence),
    body: Math.max(0.02, bodyNorm * byMode(0.62, 0.5)),
    snap: Math.max(0.02, snapNorm * byMode(1, 0.86)),
    mass: clamp01(lowPresence * byMode(0.76, 0.84) + bodyNorm * byMode(0.2, 0.1)),
    sharpness: clamp01(snapNorm * byMode(0.7, 0.58) + bodyNorm * byMode(0.12, 0.1)),
    tempoAssist,
    combo,
    score,
    lowDominance,
  };
}

/**
 * Takes in the seconds between two kicks, folded into the range of tempos; gives the share by which they differ from
 * it.
 */
function learnTempo(gap: number) {
  while (gap > byMode(0.88, 0.96)) gap /= 2;
  while (gap < byMode(0.42, 0.32)) gap *= 2;
  const { tempoGap } = rtBeat;
  const { tempoLocked, tempoAssist, strong, lowDominance } = kickStep;
  const shift = tempoGap && Math.abs(gap - tempoGap) / tempoGap;
  let ease = tempoLocked ? byMode(0.1, 0.12) : byMode(0.22, 0.24);
  if (djMode.active && shift > 0.16 && strong && lowDominance > 0.95) ease = Math.min(0.36, ease + shift * 0.45);
  rtBeat.tempoGap = tempoGap ? tempoGap + (gap - tempoGap) * ease : gap;
  rtBeat.tempoConfidence = Math.min(1, rtBeat.tempoConfidence + (tempoAssist ? 0.04 : byMode(0.18, 0.16)));
  return shift;
}

/** The mean level, 0..1, of a byte spectrum between two frequencies. */
function beatBandRms(data: Uint8Array, sampleRate: number, fftSize: number, hz0: number, hz1: number) {
  const key = `${data.length}|${sampleRate}|${fftSize}|${hz0}|${hz1}`;
  const range = (beatBandRangeCache[key] ??= beatBandRange(data.length, sampleRate / fftSize, hz0, hz1));
  const [first, last] = range;
  const span = Math.max(1, last - first + 1);
  const stride = span > 72 ? runtimeAnalysisStride('wide-band', span) : 1;
  let sum = 0;
  let count = 0;
  for (let i = first; i <= last; i += stride) {
    const level = data[i] / 255;
    sum += level * level;
    count++;
  }
  return count ? Math.sqrt(sum / count) : 0;
}

function beatBandRange(length: number, binWidth: number, hz0: number, hz1: number): [number, number] {
  return [Math.max(1, Math.floor(hz0 / binWidth)), Math.min(length - 1, Math.ceil(hz1 / binWidth))];
}
