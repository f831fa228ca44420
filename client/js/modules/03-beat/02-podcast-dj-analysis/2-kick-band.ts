// What the DJ analysis hears: the kick drum's band of a whole track, in frames of about ten milliseconds, and the
// strokes that stand out in it. Tracks of an hour and more go through in one pass.

interface DjKickBand {
  /** The level of a frame's length from each quarter frame on, and each frame's loudest sample. */
  levels: Float32Array;
  hits: Float32Array;
  frames: number;
  frameSec: number;
  duration: number;
  /** The levels that count as silence, as a usual kick and as the loudest ones in this track. */
  lowFloor: number;
  lowRef: number;
  lowCeil: number;
  hitRef: number;
}

interface DjKickCandidate {
  /** Seconds. */
  time: number;
  /** Of the band and of its loudest sample, 1 being a usual kick. */
  lowTone: number;
  hitTone: number;
  /** How much of a kick it is. */
  power: number;
}

/** Above this length, frames are a quarter longer. */
const DJ_LONG_TRACK_SEC = 4200;
const DJ_SLICE_FRAMES = 720;

/** Null when no longer wanted. */
async function measureKickBand(track: AudioBuffer, wanted: () => boolean): Promise<DjKickBand | null> {
  const rate = track.sampleRate || 44100;
  const duration = track.duration || track.length / rate || 0;
  const quarter = Math.max(64, Math.floor((rate * (duration > DJ_LONG_TRACK_SEC ? 0.0125 : 0.01)) / 4));
  const hop = 4 * quarter;
  const frames = Math.max(1, Math.floor(track.length / hop));
  const levels = new Float32Array(4 * frames);
  const hits = new Float32Array(frames);
  const channels = Array.from({ length: track.numberOfChannels }, (_, i) => track.getChannelData(i));
  const cutLows = biquadFilter('highpass', 32, 0.72, rate);
  const cutHighs = biquadFilter('lowpass', 178, 0.82, rate);
  const sound = new Float32Array(DJ_SLICE_FRAMES * hop);
  const measure = (from: number, to: number) => {
    const slice = sound.subarray(0, (to - from) * hop);
    mixSlice(channels, from * hop, slice);
    cutLows(slice);
    cutHighs(slice);
    measureKickFrames(slice, quarter, levels.subarray(4 * from), hits.subarray(from));
    if (from % (6 * DJ_SLICE_FRAMES) === 0) {
      showBeatChip(`DJ kick scan ${Math.min(99, Math.round((100 * from) / frames))}%`);
    }
  };
  const done =
    (await workInSlices(frames, DJ_SLICE_FRAMES, wanted, measure)) &&
    (await workInSlices(levels.length, 50_000, wanted, (from, to) => spreadKickLevels(levels, from, to)));
  if (!done) return null;

  const [floor, middle, usual, loudest] = percentilesOf(levels, [0.22, 0.58, 0.86, 0.96]);
  const lowFloor = Math.max(0.0004, floor);
  const lowRef = Math.max(lowFloor + 0.0004, middle + 0.0002, usual);
  const lowCeil = Math.max(lowRef + 0.0004, loudest);
  const hitRef = Math.max(0.0004, percentilesOf(hits, [0.86])[0]);
  return { levels, hits, frames, frameSec: hop / rate, duration, lowFloor, lowRef, lowCeil, hitRef };
}

/** Fills a slice with what all channels have from `start` on. */
function mixSlice(channels: Float32Array[], start: number, slice: Float32Array): void {
  slice.fill(0);
  for (const channel of channels) {
    const part = channel.subarray(start, start + slice.length);
    addScaled(slice, part, 1 / channels.length, 0, part.length);
  }
  // What isn't a number would stay in the filters for good.
  for (let i = 0; i < slice.length; i++) slice[i] ||= 0;
}

/** Filters pieces of one sound in place, each going on where the last has ended. `q` is no decibel value. */
function biquadFilter(type: 'highpass' | 'lowpass', hz: number, q: number, rate: number) {
  const w = (2 * Math.PI * clampRange(hz, 8, 0.45 * rate)) / rate;
  const alpha = Math.sin(w) / (2 * q);
  const a0 = 1 + alpha;
  const a1 = (-2 * Math.cos(w)) / a0;
  const a2 = (1 - alpha) / a0;
  const b1 = (type === 'highpass' ? -(1 + Math.cos(w)) : 1 - Math.cos(w)) / a0;
  const b0 = Math.abs(b1) / 2;
  const memory = new Float64Array(4);
  return (sound: Float32Array) => {
    let [x1, x2, y1, y2] = memory;
    for (let i = 0; i < sound.length; i++) {
      const x = sound[i];
      const y = b0 * (x + x2) + b1 * x1 - a1 * y1 - a2 * y2;
      x2 = x1;
      x1 = x;
      y2 = y1;
      y1 = y;
      sound[i] = y;
    }
    memory.set([x1, x2, y1, y2]);
  };
}

/** Fills in the energy of each quarter frame, and each frame's loudest sample. */
function measureKickFrames(sound: Float32Array, quarter: number, energies: Float32Array, hits: Float32Array): void {
  for (let at = 0, q = 0; at < sound.length; q++) {
    let sum = 0;
    let loudest = 0;
    for (const end = at + quarter; at < end; at++) {
      const sample = sound[at];
      sum += sample * sample;
      if (sample > loudest) loudest = sample;
      else if (-sample > loudest) loudest = -sample;
    }
    energies[q] = sum / quarter;
    hits[q >> 2] = Math.max(hits[q >> 2], loudest);
  }
}

/** Turns a stretch of the quarters' energies into the levels of a whole frame from each of them on. */
function spreadKickLevels(energies: Float32Array, from: number, to: number): void {
  const last = Math.min(to, energies.length - 3);
  for (let q = from; q < last; q++) {
    energies[q] = Math.sqrt((energies[q] + energies[q + 1] + energies[q + 2] + energies[q + 3]) / 4);
  }
  // The track ends before the frame does.
  for (let q = Math.max(from, last); q < to; q++) energies[q] = Math.sqrt(energies[q]);
}

/** Of a long list, 14000 values speak for the rest. */
function percentilesOf(values: ArrayLike<number>, shares: number[]): number[] {
  const count = Math.min(14000, values.length);
  const stride = count > 1 ? (values.length - 1) / (count - 1) : 0;
  const sorted = Float64Array.from({ length: count }, (_, i) => values[Math.floor(i * stride)] || 0).sort();
  return shares.map(share => sorted[Math.min(count - 1, Math.floor(count * share))] || 0.001);
}

/** A frame's level, with its neighbours counting half. */
function kickLevelAt(track: Float32Array, i: number, stride: number): number {
  const last = track.length - 1;
  const at = clampRange(i, 0, last);
  return (track[Math.max(0, at - stride)] + 2 * track[at] + track[Math.min(last, at + stride)]) / 4;
}

function relativeKickLevel({ lowFloor, lowCeil }: DjKickBand, level: number): number {
  return clamp01((level - lowFloor) / Math.max(0.0001, lowCeil - lowFloor));
}

// ---- Strokes ----

interface KickRises {
  /** How suddenly the band rises in each frame, and in which quarter of the track that is. */
  rises: Float32Array;
  quarters: Uint32Array;
}

function measureKickRises({ levels, hits }: DjKickBand, { rises, quarters }: KickRises, from: number, to: number) {
  for (let f = Math.max(4, from); f < to; f++) {
    const hit = 0.1 * Math.max(0, hits[f] - 0.84 * hits[f - 2]);
    let steepest = 0;
    // Equal kicks rise equally wherever they lie in their frame.
    for (let q = 4 * f; q < 4 * f + 4; q++) {
      const before = 0.62 * levels[q - 4] + 0.28 * levels[q - 8] + 0.1 * levels[q - 12];
      const rise = Math.max(0, levels[q] - before);
      const wide = Math.max(0, (levels[q] + levels[q - 4] - levels[q - 12] - levels[q - 16]) / 2);
      const total = 1.72 * rise + 0.86 * wide + hit;
      if (total <= steepest) continue;
      steepest = total;
      quarters[f] = q;
    }
    rises[f] = steepest;
  }
}

/** In order of time; null when no longer wanted. */
async function findKicks(band: DjKickBand, wanted: () => boolean): Promise<DjKickCandidate[] | null> {
  const rises = { rises: new Float32Array(band.frames), quarters: new Uint32Array(band.frames) };
  const kicks: DjKickCandidate[] = [];
  const addKicks = kickPicker(band, rises, kicks);
  const done =
    (await workInSlices(band.frames, 3600, wanted, (from, to) => measureKickRises(band, rises, from, to))) &&
    (await workInSlices(band.frames - 4, 3600, wanted, addKicks));
  return done ? kicks : null;
}

/** Adds the kicks among frames that must follow each other. A kick stands out from the 0.8 s before it. */
function kickPicker(band: DjKickBand, { rises, quarters }: KickRises, kicks: DjKickCandidate[]) {
  const { frameSec, lowRef } = band;
  const context = Math.max(52, Math.round(0.82 / frameSec));
  const minGap = Math.max(18, Math.round(0.215 / frameSec));
  let lastFrame = -Infinity;
  return (from: number, to: number) => {
    const first = Math.max(context + 4, from);
    let sum = 0;
    let squares = 0;
    for (let f = first - context; f < first; f++) {
      sum += rises[f];
      squares += rises[f] * rises[f];
    }
    for (let f = first; f < to; f++) {
      const rise = rises[f];
      const mean = sum / context;
      const deviation = Math.sqrt(Math.max(0, squares / context - mean * mean));
      const threshold = mean + 1.66 * deviation + 0.0038 * lowRef;
      const gone = rises[f - context];
      sum += rise - gone;
      squares += rise * rise - gone * gone;
      if (rise <= threshold || rise < rises[f - 1] || rise <= rises[f + 1]) continue;

      const score = (rise - threshold) / Math.max(0.0006, deviation + 0.38 * mean + 0.012 * lowRef);
      const frame = strongestKickFrame(band, rises, f);
      const kick = weighKick(band, quarters[frame], score);
      if (!kick) continue;
      if (frame - lastFrame >= minGap) kicks.push(kick);
      else if (kick.power > kicks[kicks.length - 1].power) kicks[kicks.length - 1] = kick;
      else continue;
      lastFrame = frame;
    }
  };
}

function strongestKickFrame({ levels }: DjKickBand, rises: Float32Array, peak: number): number {
  const weight = (f: number) => rises[f] + 0.1 * levels[4 * f];
  let strongest = peak;
  for (let f = peak - 2; f <= peak + 3; f++) {
    if (weight(f) > weight(strongest)) strongest = f;
  }
  return strongest;
}

/** Null when too little sounds there. */
function weighKick(band: DjKickBand, quarter: number, score: number): DjKickCandidate | null {
  const level = kickLevelAt(band.levels, quarter, 4);
  const lowTone = Math.min(2.6, level / band.lowRef);
  const hitTone = Math.min(2.6, kickLevelAt(band.hits, quarter >> 2, 1) / band.hitRef);
  const lowRel = relativeKickLevel(band, level);
  if (score <= 0.16 || (lowTone <= 0.32 && lowRel <= 0.22 && hitTone <= 0.52)) return null;
  const power =
    0.56 * score + 0.34 * clamp01((lowTone - 0.22) / 1.42) ** 0.82 + 0.08 * Math.min(1.5, hitTone) + 0.1 * lowRel;
  // It begins a little before it rises most.
  return { time: ((quarter - 1) / 4) * band.frameSec, lowTone, hitTone, power };
}
