// What the wallpaper hears: the page hands it spectra, and it makes of them what the terrain moves by: eight bands, a few
// features of the sound, two detectors that start ripples and meteors, and how long it has been quiet.

const BINS = 512;

/** Last bin of each band, and what its sum is divided by. Higher bins count for the whole and for the meteors only. */
const BANDS = [
  { end: 4, divisor: 5 },
  { end: 12, divisor: 9 },
  { end: 24, divisor: 13 },
  { end: 45, divisor: 21 },
  { end: 81, divisor: 37 },
  { end: 120, divisor: 40 },
  { end: 180, divisor: 61 },
  { end: 255, divisor: 76 },
];

const noFeatures = {
  bass: 0,
  mid: 0,
  energy: 0,
  subBass: 0,
  lowMid: 0,
  highMid: 0,
  presence: 0,
  brilliance: 0,
  air: 0,
  /** Shares of the lower and of the higher half of the bands. */
  warmth: 0,
  brightness: 0,
  /** How fast the sound turns brighter. */
  sharpness: 0,
  /** 1 while the spectrum stands still. */
  smoothness: 0,
  /** Share of the bands that stand out. */
  density: 0,
};

/** All about 0..1, smoothed over time. */
export type AudioFeatures = typeof noFeatures;

export type TriggerAction = 'Pulse' | 'Meteor';

/** Finds the onsets within one band of the spectrum: it fires just after a rise has been steepest. */
export class FreqTrigger {
  enabled = true;
  /** Frames of 1/60 s for which it rests after it has fired. */
  beatHold = 0;
  fluxHistory = new Float64Array(40);
  fluxHistoryIndex = 0;
  smoothedFlux = 0;

  constructor(
    readonly action: TriggerAction,
    public sensitivity: number,
    /** What `beatHold` starts from. */
    public cooldown: number,
    readonly bandStart: number,
    readonly bandEnd: number,
    /** Factor of the value that it reports. */
    readonly pulseStrength: number,
  ) {}

  hears(bin: number): boolean {
    return bin >= this.bandStart && bin <= this.bandEnd;
  }

  /** How far a rise must stand out from the last forty. */
  threshold(): number {
    let sum = 0;
    for (const flux of this.fluxHistory) sum += flux;
    const mean = sum / this.fluxHistory.length;
    let squares = 0;
    for (const flux of this.fluxHistory) squares += (flux - mean) ** 2;
    const deviation = Math.sqrt(squares / this.fluxHistory.length);
    return Math.max(0.05, mean + deviation * Math.max(0.1, 5 - 4 * this.sensitivity));
  }
}

export class AudioAnalyzer {
  /** The latest spectrum, from the lowest note up. */
  wallpaperAudioData = new Float64Array(BINS);
  wallpaperAudioReceived = false;
  prevData = new Float64Array(BINS);
  prevBrightness = 0;
  smoothedData: AudioFeatures = { ...noFeatures };
  /** From the first step on. */
  isPlaying = false;
  /** Louder than this on average is music. */
  idleEnergyThreshold = 0.02;
  lastActiveTime = 0;
  lastIdleTime = 0;
  /** When the quiet that lasts now was noticed; 0 while there's none. */
  idleStartTime = 0;
  /** Seconds of quiet before the idle wave rises, and seconds that it takes to rise or fall. */
  debounceDuration = 1;
  idleFadeOutDuration = 1;
  currentIdleIntensity = 0;
  pulseTrigger = new FreqTrigger('Pulse', 0.22, 45, 0, 12, 0.25);
  meteorTrigger = new FreqTrigger('Meteor', 0.4, 180, 92, 340, 0.5);
  onFreqTrigger?: (value: number, kind: 'Kick', action: TriggerAction) => void;

  private bandSums = new Float64Array(BANDS.length);

  /** Takes a spectrum of any length. */
  setWallpaperAudioData(samples: ArrayLike<number>) {
    if (!this.wallpaperAudioReceived) {
      this.lastActiveTime = performance.now();
      this.lastIdleTime = 0;
    }
    this.wallpaperAudioReceived = true;
    const length = samples.length || 128;
    for (let bin = 0; bin < BINS; bin++) {
      this.wallpaperAudioData[bin] = samples[Math.floor((bin * length) / BINS)] || 0;
    }
  }

  getWallpaperAudioData() {
    return this.wallpaperAudioData;
  }

  /** Listens for one step, in seconds: moves the features on and fires the triggers. */
  getAudioData(step = 0.016): AudioFeatures {
    this.isPlaying = true;
    const sums = this.bandSums.fill(0);
    let total = 0;
    let change = 0;
    let pulseFlux = 0;
    let meteorFlux = 0;
    let band = 0;
    for (let bin = 0; bin < BINS; bin++) {
      const value = this.wallpaperAudioData[bin];
      const rise = value - this.prevData[bin];
      this.prevData[bin] = value;
      total += value;
      change += Math.abs(rise);
      if (rise > 0 && this.pulseTrigger.hears(bin)) pulseFlux += rise;
      if (rise > 0 && this.meteorTrigger.hears(bin)) meteorFlux += rise;
      if (bin > BANDS[band]?.end) band++;
      if (band < BANDS.length) sums[band] += value;
    }

    const mean = total / BINS;
    if (mean > this.idleEnergyThreshold) this.lastActiveTime = performance.now();
    else this.lastIdleTime = performance.now();
    this.evaluateTrigger(this.pulseTrigger, pulseFlux, step);
    this.evaluateTrigger(this.meteorTrigger, meteorFlux, step);

    const low = sums[0] + sums[1] + sums[2];
    const middle = sums[3] + sums[4];
    const brightness = total && (sums[5] + sums[6] + sums[7]) / total;
    let standingOut = 0;
    for (let i = 0; i < BANDS.length; i++) if (sums[i] / BANDS[i].divisor > 1.5 * mean) standingOut++;

    // The same for every frame rate.
    const share = 1 - (1 - (total > 0 ? 0.15 : 0.08)) ** (step * 60);
    const features = this.smoothedData;
    features.bass += (low / 27 - features.bass) * share;
    features.mid += (middle / 58 - features.mid) * share;
    features.energy += (mean - features.energy) * share;
    features.subBass += (sums[0] / BANDS[0].divisor - features.subBass) * share;
    features.lowMid += (sums[2] / BANDS[2].divisor - features.lowMid) * share;
    features.highMid += (sums[4] / BANDS[4].divisor - features.highMid) * share;
    features.presence += (sums[5] / BANDS[5].divisor - features.presence) * share;
    features.brilliance += (sums[6] / BANDS[6].divisor - features.brilliance) * share;
    features.air += (sums[7] / BANDS[7].divisor - features.air) * share;
    features.warmth += ((total && (low + sums[3]) / total) - features.warmth) * share;
    features.brightness += (brightness - features.brightness) * share;
    features.sharpness += (Math.max(0, brightness - this.prevBrightness) * 10 - features.sharpness) * share;
    features.smoothness += (Math.max(0, 1 - (2 * change) / BINS) - features.smoothness) * share;
    features.density += (standingOut / BANDS.length - features.density) * share;
    this.prevBrightness = brightness;
    return { ...features };
  }

  /** One step of a trigger, whose band has risen by `flux`. */
  evaluateTrigger(trigger: FreqTrigger, flux: number, step: number) {
    if (!trigger.enabled) return;
    const before = trigger.smoothedFlux;
    const now = before + (flux - before) * 0.4;
    trigger.smoothedFlux = now;
    trigger.fluxHistory[trigger.fluxHistoryIndex] = now;
    trigger.fluxHistoryIndex = (trigger.fluxHistoryIndex + 1) % trigger.fluxHistory.length;
    if (trigger.beatHold > 0) {
      trigger.beatHold -= step * 60;
    } else if (before - now > 0.0001 && before > trigger.threshold()) {
      trigger.beatHold = trigger.cooldown;
      this.onFreqTrigger?.(before * 2.2 * trigger.pulseStrength, 'Kick', trigger.action);
    }
  }

  /** How far the terrain breathes by itself, 0..1, one step further. */
  getIdleWaveIntensity(step = 0.016): number {
    const reach = step / this.idleFadeOutDuration;
    const way = this.idleTarget() - this.currentIdleIntensity;
    this.currentIdleIntensity += Math.min(reach, Math.max(-reach, way));
    return this.currentIdleIntensity;
  }

  private idleTarget(): number {
    if (!this.wallpaperAudioReceived) return this.isPlaying ? 0 : 1;
    if (this.lastActiveTime > this.lastIdleTime) {
      this.idleStartTime = 0;
      return 0;
    }
    const now = performance.now();
    this.idleStartTime ||= now;
    return now - this.idleStartTime >= this.debounceDuration * 1000 ? 1 : 0;
  }

  setIdleWaveDebounce(seconds: number) {
    this.debounceDuration = seconds;
  }

  setIdleFadeOutDuration(seconds: number) {
    this.idleFadeOutDuration = seconds;
  }
}

/** The page's only one: the terrain and the player card listen to it together. */
export const audioAnalyzer = new AudioAnalyzer();
