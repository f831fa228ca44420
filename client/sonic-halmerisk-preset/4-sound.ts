// What the sound terrain hears: the spectrum monitor's frame, or the main loop's five levels spread over its bands. The
// two lowest bands follow the kick rather than their level, so that the ground strikes with the drum.

interface TerrainAudio {
  subBass: number;
  bass: number;
  lowMid: number;
  mid: number;
  highMid: number;
  presence: number;
  brilliance: number;
  air: number;
  treble: number;
  energy: number;
  kickEnvelope: number;
  sharpness: number;
  smoothness: number;
  density: number;
}

/** From the lowest, as `GROUND_BAND_KEYS`. */
const TERRAIN_BANDS = ['subBass', 'bass', 'lowMid', 'mid', 'highMid', 'presence', 'brilliance', 'air'] as const;

/** The shaders' limits for the bands that follow the kick, and the kick that drives them there. */
const MAX_SHADER_SUB_BASS = 1.2;
const MAX_SHADER_BASS = 1.15;
const MAX_KICK_DEFORM = 0.75;

function soundLevel(value: unknown): number {
  return clamp01(Number(value) || 0);
}

/** Writes the levels, all 0..1, into `out`. */
function readVorlaneAudio(raw: any, out = {} as TerrainAudio): TerrainAudio {
  raw ??= {};
  const detailed = raw.sonicDetailed || (raw.subBass ?? raw.lowMid ?? raw.highMid) != null;
  const bass = soundLevel(raw.bass);
  const mid = soundLevel(raw.mid);
  const energy = soundLevel(raw.energy);
  const kick = soundLevel(detailed ? (raw.kickEnvelope ?? raw.beat) : raw.beat);
  const treble = soundLevel(raw.treble || (detailed && (raw.brilliance || raw.air)));

  out.energy = energy;
  out.kickEnvelope = kick;
  out.treble = treble;
  out.sharpness = soundLevel((detailed && raw.sharpness) || 0.7 * treble + 0.2 * kick);
  out.smoothness = soundLevel((detailed ? raw.smoothness : null) ?? 1 - 0.42 * treble + 0.14 * mid);
  out.density = soundLevel((detailed ? raw.density : null) ?? 0.45 + 0.35 * treble + 0.1 * kick);
  if (detailed) {
    for (const band of TERRAIN_BANDS) out[band] = soundLevel(raw[band]);
    return out;
  }
  out.subBass = clamp01(0.58 * bass + 0.48 * kick);
  out.bass = clamp01(0.76 * bass + 0.26 * kick);
  out.lowMid = clamp01(0.54 * mid + 0.16 * bass + 0.08 * energy);
  out.mid = clamp01(0.86 * mid + 0.08 * energy);
  out.highMid = clamp01(0.48 * treble + 0.22 * mid);
  out.presence = clamp01(0.62 * treble + 0.1 * kick);
  out.brilliance = clamp01(0.74 * treble + 0.06 * energy);
  out.air = clamp01(0.45 * treble + 0.1 * energy);
  return out;
}

/** A band's level as its slider has it: 50 leaves it, more lifts it, less keeps the faint parts back. */
function applyGroundEqBandValue(value: number, bands: ArrayLike<number>, index: number, max = 1): number {
  const delta = (finiteOr(bands[index], 50) - 50) / 50;
  if (delta >= 0) return clampRange(value * (1 + 1.8 * delta), 0, max);
  return clampRange(Math.max(0, value + 0.35 * delta) * (1 + 0.35 * delta), 0, max);
}

/** Writes where the bands should go into `out`. */
function deriveGroundBands(data: TerrainAudio, responses: ArrayLike<number>, out: Float64Array): void {
  const kick = clampRange(finiteOr(data.kickEnvelope, 0), 0, MAX_KICK_DEFORM) / MAX_KICK_DEFORM;
  out[0] = applyGroundEqBandValue(0.22 * data.subBass + 1.28 * kick, responses, 0, MAX_SHADER_SUB_BASS);
  out[1] = applyGroundEqBandValue(0.2 * data.bass + 1.15 * kick, responses, 1, MAX_SHADER_BASS);
  for (let i = 2; i < TERRAIN_BANDS.length; i++) {
    out[i] = applyGroundEqBandValue(data[TERRAIN_BANDS[i]], responses, i);
  }
}
