// The tempo tracker: finds the beats of a whole song in its sound, mixed down to one channel. It listens for rises in
// three registers, sees at which tempo they repeat, and lays the path of beats through the song that meets most of them.
// Loaded as a script of its own, since it runs on a worker thread.
import FFT from 'fft.js';

declare global {
  /**
   * `tempo` in beats a minute, `beats` in seconds; 0 and none for silence. Of a fast song, `beats` are every other one
   * and `between` the rest.
   */
  var trackTempo: (mono: Float32Array, sampleRate: number) => { tempo: number; beats: number[]; between: number[] };
}

/** Rises of the sound, frame by frame: the whole of it, and its registers from the kick drum to the snare's rattle. */
interface Rises {
  all: Float32Array;
  low: Float32Array;
  mid: Float32Array;
  high: Float32Array;
  frameSec: number;
}

/** A quarter of the usual sample rate finds the same beats in half the time. */
const HEARD_RATE = 11025;
const FRAME_SEC = 0.01;
const WINDOW = 512;
/** A rise is measured over so many frames. */
const RISE_FRAMES = 2;
/** Upper ends of the registers in hertz. */
const LOW_END = 160;
const MID_END = 1000;
const HIGH_END = 4500;

/** Seconds between beats that are tried, in steps of a 36th of an octave. */
const SHORTEST_BEAT = 0.31;
const LONGEST_BEAT = 0.84;
const TEMPO_STEP = 2 ** (1 / 36);
/** Faster beats than this are told as every other one. */
const SHORTEST_TOLD_BEAT = 0.42;
const LONGEST_TOLD_BEAT = 1.02;
/** Between the told beats of a fast song: the shortest gap, and how strong every other beat and those between are. */
const FASTEST_BEAT = 0.3;
const ALIKE = 0.6;
const BETWEEN_SHARE = 0.25;

// What a path of beats pays, in units of a usual rise: for a gap off its tempo (times the square of the share), for a
// step to the next tempo, and for two kicks or two snares in a row.
const UNEVEN_COST = 4000;
const UNEVEN_REACH = 0.03;
const TEMPO_COST = 10;
const SLIP_COST = 20;
const TEMPO_WEIGHT = 4;
/** Above this, beats lie on one grid; 1 is perfect. */
const STEADY_FIT = 0.8;
const START_WEIGHT = 0.8;

globalThis.trackTempo = (mono, sampleRate) => {
  const rises = hearRises(mono, sampleRate);
  const { frameSec } = rises;
  const [all, low, mid, high] = [rises.all, rises.low, rises.mid, rises.high].map(rise => evenOut(rise, frameSec));
  const onsets = blend([all, 1], [mid, 1]);
  // Beats take turns: one has the kick drum, the next the snare. That tells them from the notes between them.
  const kicks = blend([mid, 1], [all, 0.3], [low, 0.8]);
  const snares = blend([mid, 1], [all, 0.3], [high, 0.8]);
  const followed = onsets.some(value => value > 0) ? followBeats(onsets, kicks, snares, frameSec) : [];
  if (followed.length < 8) return { tempo: 0, beats: [], between: [] };
  const path = mendSlips(followed, onsets.length);
  const onBeat = choosePhase(path, low, rises.all, frameSec);
  const told = thinBeats(onBeat, kicks, rises.all, frameSec);
  const timesOf = (frames: number[]) => frames.map(frame => placeBeat(onsets, frame) * frameSec);
  const beats = timesOf(told);
  const tempo = 60 / medianOf(beats.slice(1).map((beat, i) => beat - beats[i]));
  return { tempo, beats, between: timesOf(findBetween(told, onsets, high, frameSec)) };
};

const medianOf = (values: number[]) => [...values].sort((a, b) => a - b)[values.length >> 1];

// ---- Hearing ----

function hearRises(mono: Float32Array, sampleRate: number): Rises {
  const fold = Math.max(1, Math.round(sampleRate / HEARD_RATE));
  const rate = sampleRate / fold;
  const length = Math.floor(mono.length / fold);
  // With silence around it, so that the first and the last window are whole.
  const sound = new Float32Array(length + WINDOW);
  for (let i = 0, from = 0; i < length; i++) {
    let sum = 0;
    for (let k = 0; k < fold; k++) sum += mono[from++];
    sound[i + WINDOW / 2] = sum / fold;
  }
  const hop = Math.round(rate * FRAME_SEC);
  const frames = Math.floor(length / hop);

  // Bands a sixth of an octave wide, or one line of the spectrum where that is wider.
  const lineHz = rate / WINDOW;
  const edges: number[] = [];
  for (let hz = 30; hz < Math.min(10000, rate * 0.45); hz *= 2 ** (1 / 6)) {
    const line = Math.round(hz / lineHz);
    if (line > (edges.at(-1) ?? 0)) edges.push(line);
  }
  const bands = edges.length - 1;
  const curve = () => new Float32Array(frames);
  const rises: Rises = { all: curve(), low: curve(), mid: curve(), high: curve(), frameSec: hop / rate };
  const beyond = curve(); // counts in the whole only
  const registers = Array.from({ length: bands }, (_, band) => {
    const hz = ((edges[band] + edges[band + 1]) / 2) * lineHz;
    return hz < LOW_END ? rises.low : hz < MID_END ? rises.mid : hz < HIGH_END ? rises.high : beyond;
  });

  const readSpectrum = spectrumReader();
  const recent = Array.from({ length: RISE_FRAMES + 1 }, () => new Float32Array(bands));
  for (let frame = 0; frame < frames; frame++) {
    const lines = readSpectrum(sound, frame * hop);
    const levels = recent[frame % recent.length];
    const before = recent[(frame + 1) % recent.length];
    for (let band = 0; band < bands; band++) {
      let sum = 0;
      for (let line = edges[band]; line < edges[band + 1]; line++) sum += lines[line];
      levels[band] = sum / (edges[band + 1] - edges[band]);
      const rise = levels[band] - before[band];
      if (rise <= 0 || frame < RISE_FRAMES) continue;
      rises.all[frame] += rise;
      registers[band][frame] += rise;
    }
  }
  return rises;
}

/** Reads the magnitudes of a window of sound. Each call overwrites the last result. */
function spectrumReader() {
  const shape = Float64Array.from(
    { length: WINDOW },
    (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * (i + 0.5)) / WINDOW),
  );
  const fourier = new FFT(WINDOW);
  const shaped = new Float64Array(WINDOW);
  const parts = new Float64Array(2 * WINDOW);
  const lines = new Float64Array(WINDOW / 2);
  return (sound: Float32Array, start: number) => {
    for (let i = 0; i < WINDOW; i++) shaped[i] = sound[start + i] * shape[i];
    fourier.realTransform(parts, shaped);
    for (let i = 0; i < lines.length; i++) lines[i] = Math.sqrt(parts[2 * i] ** 2 + parts[2 * i + 1] ** 2);
    return lines;
  };
}

/** Takes away what sounds all the time and brings quiet passages up towards loud ones; a usual peak is 2 or 3. */
function evenOut(curve: Float32Array, frameSec: number): Float32Array {
  const centred = curve.map(subtractMean(runningSum(curve), Math.round(0.5 / frameSec)));
  const power = runningSum(centred.map(value => value * value));
  const whole = Math.sqrt(power[curve.length] / curve.length);
  if (!whole) return centred;
  const mean = meanAround(power, Math.round(5 / frameSec));
  return centred.map((value, frame) => Math.min(4, value / (Math.sqrt(mean(frame)) + 0.3 * whole)));
}

function runningSum(curve: Float32Array): Float64Array {
  const sums = new Float64Array(curve.length + 1);
  for (let i = 0; i < curve.length; i++) sums[i + 1] = sums[i] + curve[i];
  return sums;
}

function meanAround(sums: Float64Array, radius: number) {
  return (frame: number) => {
    const from = Math.max(0, frame - radius);
    const until = Math.min(sums.length - 1, frame + radius + 1);
    return Math.max(0, sums[until] - sums[from]) / (until - from);
  };
}

function subtractMean(sums: Float64Array, radius: number) {
  const mean = meanAround(sums, radius);
  return (value: number, frame: number) => value - mean(frame);
}

/** The weighted sum of curves, softened so that a beat may miss its frame by one. */
function blend(...parts: [curve: Float32Array, weight: number][]): Float32Array {
  const sum = new Float32Array(parts[0][0].length);
  for (const [curve, weight] of parts) for (let i = 0; i < sum.length; i++) sum[i] += curve[i] * weight;
  return sum.map((value, i) => ((sum[i - 1] ?? 0) + 2 * value + (sum[i + 1] ?? 0)) / 4);
}

// ---- Following ----

/** How well each gap between beats fits the song around each moment, from -1 to 1; a row for every three seconds. */
function weighTempos(onsets: Float32Array, gaps: number[], frameSec: number) {
  const span = Math.min(onsets.length, Math.round(12 / frameSec));
  const stride = Math.round(3 / frameSec);
  const furthest = Math.min(span - 1, Math.ceil(gaps.at(-1)! * 4.2));
  const rows: Float32Array[] = [];
  const likeness = new Float32Array(furthest + 1);
  for (let centre = 0; centre < onsets.length; centre += stride) {
    const from = Math.max(0, Math.min(onsets.length - span, centre - (span >> 1)));
    const part = onsets.subarray(from, from + span);
    const power = part.reduce((sum, value) => sum + value * value, 0) || 1;
    for (let lag = 20; lag <= furthest; lag++) {
      let sum = 0;
      for (let i = lag; i < span; i++) sum += part[i] * part[i - lag];
      likeness[lag] = (sum / power) * (span / (span - lag));
    }
    // A beat repeats, and so do its pairs and bars: that tells it from other regular gaps.
    const repeats = (lag: number) => {
      const slack = Math.max(1, Math.round(lag * 0.012));
      let best = -1;
      for (let i = Math.round(lag) - slack; i <= Math.round(lag) + slack; i++) best = Math.max(best, likeness[i] ?? -1);
      return best;
    };
    rows.push(
      Float32Array.from(
        gaps,
        gap => (repeats(gap) + repeats(gap * 2) + repeats(gap * 3) / 2 + repeats(gap * 4) * 1.5) / 4,
      ),
    );
  }
  const whole = Float32Array.from(gaps, (_, i) => rows.reduce((sum, row) => sum + row[i], 0) / rows.length);
  const fits = rows.map(row => row.map((fit, i) => (fit + whole[i]) / 2));
  return (frame: number) => fits[Math.min(fits.length - 1, Math.round(frame / stride))];
}

/**
 * The frames of the best path of beats. A state is a tempo and whether the beat is a kick's or a snare's; each frame
 * keeps the best path that ends there in each state. `kicks` and `snares` say what a beat is worth.
 */
function followBeats(onsets: Float32Array, kicks: Float32Array, snares: Float32Array, frameSec: number): number[] {
  const frames = onsets.length;
  const gaps: number[] = [];
  for (let gap = SHORTEST_BEAT; gap <= LONGEST_BEAT; gap *= TEMPO_STEP) gaps.push(gap / frameSec);
  const tempoFits = weighTempos(onsets, gaps, frameSec);
  // Counted by the second: otherwise faster tempos would win by having more beats.
  const fitWeights = gaps.map(gap => (TEMPO_WEIGHT * gap * frameSec) / 0.6);
  const steps = gaps.map(gap => {
    const reach = Math.max(1, Math.round(gap * UNEVEN_REACH));
    const shortest = Math.round(gap) - reach;
    const costs = Float32Array.from({ length: 2 * reach + 1 }, (_, i) => UNEVEN_COST * ((shortest + i) / gap - 1) ** 2);
    return { shortest, costs };
  });

  const states = gaps.length * 2;
  const latest = 128; // frames: more than the longest gap, and a power of two
  const worth = new Float32Array(states);
  // What a path may go on with in each state, and the state it comes from, for the latest frames.
  const onward = new Float32Array(latest * states);
  const origin = new Uint8Array(latest * states);
  // The beat before: its state and how many frames back; 0 where a path begins.
  const previous = new Uint16Array(frames * states);
  const lastStart = frames - Math.round(LONGEST_BEAT / frameSec);
  let end = { worth: -Infinity, frame: 0, state: 0 };

  for (let frame = 0; frame < frames; frame++) {
    const fits = tempoFits(frame);
    for (let state = 0; state < states; state++) {
      const tempo = state >> 1;
      let best = 0;
      let back = 0;
      const { shortest, costs } = steps[tempo];
      if (frame >= shortest + costs.length - 1) {
        best = -Infinity;
        let length = 0;
        for (let i = 0; i < costs.length; i++) {
          const reached = onward[state * latest + ((frame - shortest - i) & (latest - 1))] - costs[i];
          if (reached <= best) continue;
          best = reached;
          length = shortest + i;
        }
        back = (length << 8) | origin[state * latest + ((frame - length) & (latest - 1))];
      }
      worth[state] = best + (fits[tempo] - 0.2) * fitWeights[tempo] + (state & 1 ? snares : kicks)[frame];
      previous[frame * states + state] = back;
      if (frame >= lastStart && worth[state] > end.worth) end = { worth: worth[state], frame, state };
    }
    for (let state = 0; state < states; state++) {
      const place = state * latest + (frame & (latest - 1));
      let best = -Infinity;
      for (let from = Math.max(0, (state & ~1) - 2); from < Math.min(states, (state & ~1) + 4); from++) {
        const cost = (from >> 1 === state >> 1 ? 0 : TEMPO_COST) + ((from ^ state) & 1 ? 0 : SLIP_COST);
        if (worth[from] - cost <= best) continue;
        best = worth[from] - cost;
        origin[place] = from;
      }
      onward[place] = best;
    }
  }

  const path: number[] = [];
  for (let { frame, state } = end; ;) {
    path.push(frame);
    const back = previous[frame * states + state];
    if (!back) return path.reverse();
    frame -= back >> 8;
    state = back & 255;
  }
}

/**
 * In a quiet passage the path may slip by half a beat. Most songs keep one tempo throughout: then the beats lie on one
 * grid, and so do the places between them, and the path is laid along it from the first frame to the last.
 */
function mendSlips(path: number[], frames: number): number[] {
  const usual = medianOf(path.slice(1).map((frame, i) => frame - path[i]));
  let grid = { fit: 0, gap: usual, phase: 0 };
  const finest = 0.05 / path.length;
  for (let stretch = -0.02; stretch <= 0.02; stretch += finest) {
    const gap = usual * (1 + stretch);
    let [x, y] = [0, 0];
    for (const frame of path) {
      const turn = (4 * Math.PI * frame) / gap; // two turns a beat: halves count as one
      x += Math.cos(turn);
      y += Math.sin(turn);
    }
    const fit = Math.hypot(x, y) / path.length;
    if (fit > grid.fit) grid = { fit, gap, phase: (Math.atan2(y, x) / (4 * Math.PI)) * gap };
  }
  if (grid.fit < STEADY_FIT) return path;
  const { gap, phase } = grid;
  const places = path.flatMap((frame, i) => (i ? [(frame + path[i - 1]) / 2, frame] : [frame]));
  const beats: number[] = [];
  let near = 0;
  for (let frame = phase - Math.floor(phase / gap) * gap; frame < frames - 1; frame += gap) {
    while (near + 1 < places.length && Math.abs(places[near + 1] - frame) <= Math.abs(places[near] - frame)) near++;
    beats.push(Math.round(Math.abs(places[near] - frame) < gap / 16 ? places[near] : frame));
  }
  return beats;
}

/**
 * Notes between the beats can be as regular as the beats. But music sets in and grows on a beat, and the kick drum mostly
 * falls on one: the path moves to where both speak for it.
 */
function choosePhase(path: number[], low: Float32Array, rises: Float32Array, frameSec: number): number[] {
  // Where in its gap each rise lies that is stronger than all before it: the sum of their directions, a beat being a turn.
  let strongest = rises.reduce((sum, rise) => sum + rise, 0) / rises.length;
  let [x, y, total] = [0, 0, 0];
  let next = 1;
  for (let frame = 0; frame < rises.length; frame++) {
    if (rises[frame] <= strongest || rises[frame + 1] > rises[frame]) continue;
    while (next + 1 < path.length && path[next] < frame) next++;
    const turn = (2 * Math.PI * (frame - path[next])) / (path[next] - path[next - 1]);
    const growth = Math.log(rises[frame] / strongest);
    x += growth * Math.cos(turn);
    y += growth * Math.sin(turn);
    total += growth;
    strongest = rises[frame];
  }

  // The path of a fast song may have every other beat only: then it can be off by a quarter, too.
  const gapSec = ((path.at(-1)! - path[0]) / (path.length - 1)) * frameSec;
  const parts = gapSec < 2 * SHORTEST_BEAT ? 2 : 4;
  const wide = [2 * path[0] - path[1], ...path, 2 * path.at(-1)! - path.at(-2)!];
  let best = { worth: -Infinity, beats: path };
  for (let part = 0; part < parts; part++) {
    const share = part / parts;
    const beats = wide
      .slice(1)
      .map((frame, i) => Math.round(wide[i] + (frame - wide[i]) * share))
      .filter(frame => frame >= 0 && frame < rises.length);
    const kicks = beats.reduce((sum, frame) => sum + peakNear(low, frame), 0) / beats.length;
    const start = (x * Math.cos(2 * Math.PI * share) + y * Math.sin(2 * Math.PI * share)) / total;
    const worth = kicks + START_WEIGHT * start;
    if (worth > best.worth) best = { worth, beats };
  }
  return best.beats;
}

/** The highest value that a beat may have missed by two frames. */
function peakNear(curve: Float32Array, frame: number): number {
  return Math.max(...curve.subarray(Math.max(0, frame - 2), frame + 3));
}

// ---- Telling ----

/**
 * Leaves out the beats in the silence before and after the song. Where they come too fast to be counted, or where
 * nothing sounds on every other one, those with the kick drum stay.
 */
function thinBeats(path: number[], kicks: Float32Array, rises: Float32Array, frameSec: number): number[] {
  const silence = 0.015 * medianOf(path.map(frame => peakNear(rises, frame)).filter(level => level > 0));
  const sounds = (frame: number) => peakNear(rises, frame) > silence;
  const beats = path.slice(path.findIndex(sounds), path.findLastIndex(sounds) + 1);

  const gapSec = ((beats.at(-1)! - beats[0]) / (beats.length - 1)) * frameSec;
  const turns = [0, 1].map(turn => beats.filter((_, i) => i % 2 === turn));
  const sparse = turns.some(turn => turn.filter(sounds).length < turn.length / 20);
  if (gapSec >= SHORTEST_TOLD_BEAT && !(sparse && gapSec * 2 <= LONGEST_TOLD_BEAT)) return beats;
  const weight = turns.map(turn => turn.reduce((sum, frame) => sum + kicks[frame], 0) / turn.length);
  return turns[weight[1] > weight[0] ? 1 : 0];
}

/**
 * The beats that a fast song has between the told ones. Those are all alike then, and something strikes between them; in
 * a slow song the snare comes on every other one.
 */
function findBetween(told: number[], onsets: Float32Array, high: Float32Array, frameSec: number): number[] {
  const gap = (told.at(-1)! - told[0]) / (told.length - 1);
  if (gap * frameSec < 2 * FASTEST_BEAT || gap * frameSec >= 2 * SHORTEST_TOLD_BEAT) return [];
  const strike = (curve: Float32Array, frames: number[]) =>
    frames.reduce((sum, frame) => sum + peakNear(curve, frame), 0) / frames.length;
  const turns = [0, 1].map(turn =>
    strike(
      high,
      told.filter((_, i) => i % 2 === turn),
    ),
  );
  const between = [...told, told.at(-1)! + gap].map(frame => Math.round(frame - gap / 2));
  const isFast =
    Math.min(...turns) > ALIKE * Math.max(...turns) && strike(onsets, between) > BETWEEN_SHARE * strike(onsets, told);
  // The first and the last lie outside the told ones, and perhaps outside the song.
  return between.filter((frame, i) => isFast && ((i && i < told.length) || peakNear(onsets, frame) > 0.3));
}

/** The exact place of the peak beside a beat, in frames. Without a peak the beat stays. */
function placeBeat(onsets: Float32Array, frame: number): number {
  let peak = frame;
  for (let near = frame - 2; near <= frame + 2; near++) if (onsets[near] > onsets[peak]) peak = near;
  const before = onsets[peak - 1];
  const after = onsets[peak + 1];
  const bend = before - 2 * onsets[peak] + after;
  return bend < 0 && onsets[peak] > 0 ? peak + clamp((before - after) / (2 * bend), 0.5) : frame;
}

const clamp = (value: number, limit: number) => Math.max(-limit, Math.min(limit, value));
