// The spectrum as the wallpaper hears it: without its noise and well below full, so that peaks have room, and with a
// lift of the lowest levels on a beat.

const WORKSHOP_AUDIO_TARGET_MAX_SAMPLE = 0.52;
const WORKSHOP_AUDIO_BODY_GAIN = 0.33;
const WORKSHOP_AUDIO_PEAK_GAIN = 0.12;
const WORKSHOP_AUDIO_GAMMA = 1.55;
const WORKSHOP_AUDIO_MIN_FLOOR = 0.035;
const WORKSHOP_AUDIO_LOW_LIFT = 0.035;
const WORKSHOP_AUDIO_PAUSED_GAIN = 0.12;
const WORKSHOP_AUDIO_SAMPLES = 512;
/** So many of the lowest levels are lifted, the lowest most. */
const WORKSHOP_AUDIO_LIFTED = 36;

/** Levels of the moment, 0..1: the main loop's, or the spectrum monitor's. */
interface WorkshopBands {
  beat?: number;
  kickEnvelope?: number;
  triggerPulse?: number;
  subBass?: number;
  bass?: number;
}

interface WorkshopAudioStats {
  /** What lies below it is noise. */
  floor: number;
  /** What lies above it stands out. */
  peakFloor: number;
  bodyGain: number;
}

/** A loud spectrum has higher floors. */
function workshopAudioFrameStats(spectrum: Uint8Array): WorkshopAudioStats {
  let sum = 0;
  for (let i = 0; i < WORKSHOP_AUDIO_SAMPLES; i++) sum += workshopSpectrumLevel(spectrum, i);
  const mean = sum / WORKSHOP_AUDIO_SAMPLES;
  return {
    floor: clampRange(0.48 * mean, WORKSHOP_AUDIO_MIN_FLOOR, 0.2),
    peakFloor: clampRange(1.72 * mean, 0.38, 0.76),
    bodyGain: clampRange(WORKSHOP_AUDIO_BODY_GAIN - 0.1 * mean, 0.28, WORKSHOP_AUDIO_BODY_GAIN),
  };
}

function workshopSpectrumLevel(spectrum: Uint8Array, position: number): number {
  return (spectrum[Math.floor((position * spectrum.length) / WORKSHOP_AUDIO_SAMPLES)] || 0) / 255;
}

/** `lift` is what the lowest level gains. */
function shapeWorkshopAudioValue(value: number, position: number, stats: WorkshopAudioStats, lift: number): number {
  const { floor, peakFloor, bodyGain } = stats;
  const body = clamp01((value - floor) / (1 - floor)) ** WORKSHOP_AUDIO_GAMMA;
  const peak = clamp01((value - peakFloor) / (1 - peakFloor)) ** 1.08;
  const lifted = lift * Math.max(0, 1 - position / WORKSHOP_AUDIO_LIFTED);
  const shaped = body * bodyGain + peak * WORKSHOP_AUDIO_PEAK_GAIN + lifted;
  return clampRange(shaped, 0, WORKSHOP_AUDIO_TARGET_MAX_SAMPLE);
}

function buildAudioSamples(bands?: WorkshopBands | null): WorkshopAudioFrame {
  const level = (band: keyof WorkshopBands) => finiteOr(Number(bands?.[band]), 0);
  const beat = Math.max(level('beat'), level('kickEnvelope'), level('triggerPulse'));
  const bassDrive = Math.max(level('subBass'), level('bass'));
  const lift = WORKSHOP_AUDIO_LOW_LIFT * beat + 0.022 * bassDrive;
  const inputGain = workshopSetting('sonicWorkshopInputGain', 82, 40, 100) / 100;
  const gain = inputGain * (isTrackPlaying() ? 1 : WORKSHOP_AUDIO_PAUSED_GAIN);
  const stats = workshopAudioFrameStats(frequencyData);
  return Array.from(
    { length: WORKSHOP_AUDIO_SAMPLES },
    (_, i) => gain * shapeWorkshopAudioValue(workshopSpectrumLevel(frequencyData, i), i, stats, lift),
  );
}
