// Plays an arrangement: composes it bar by bar and mixes it to 16-bit stereo. Runs in the studio's threads.
import { sampleRate, type Arrangement, type Section } from './arrangement';
import type { Recording } from './catalogue';
import { Chance, hashOf } from './seeded';
import type { Style } from './songbook';

type Sound = Float32Array;

// Patterns have a sign for each sixteenth: a digit is a stroke's loudness, a dot is silence.
interface Band {
  kick: string;
  snare: string;
  hat: string;
  open: string;
  /**
   * Other digits have no interval in playBass. A note is held until the next digit, so the dots
   * here also set its length.
   */
  bass: string; // digits count steps of the chord: 1 root, 5 fifth, 8 octave
  swing: number; // share of a sixteenth by which every second one is late
  duck: number; // how far a kick pushes the rest down
  room: number;
  pad: number;
  keys: 'piano' | 'electric' | 'guitar' | 'pluck';
  /**
   * The digits go from 1 to 4, since composeBar always builds chords of four notes and sorts them
   * from low to high.
   */
  keyPattern: string; // digits choose a note of the chord, * plays it whole
  solo: 'piano' | 'electric' | 'bell';
}

const bands: Record<Style, Band> = {
  ballad: {
    kick: '8.........6.....',
    snare: '........7.......',
    hat: '3...3...3...3...',
    open: '................',
    bass: '1.......1.....5.',
    swing: 0,
    duck: 0.1,
    room: 0.34,
    pad: 0.75,
    keys: 'piano',
    keyPattern: '1.2.3.4.3.2.3.4.',
    solo: 'piano',
  },
  folk: {
    kick: '8.......6.......',
    snare: '....4.......5...',
    hat: '3.5.3.5.3.5.3.54',
    open: '................',
    bass: '1.....1.5.......',
    swing: 0.06,
    duck: 0.08,
    room: 0.22,
    pad: 0.4,
    keys: 'guitar',
    keyPattern: '1.3.24.31.3.42.3',
    solo: 'bell',
  },
  lofi: {
    kick: '9......5..8.....',
    snare: '....7.......7..2',
    hat: '5.4.5.4.5.4.5.43',
    open: '................',
    bass: '1......1..5.8...',
    swing: 0.3,
    duck: 0.3,
    room: 0.2,
    pad: 0.35,
    keys: 'electric',
    keyPattern: '*......3..*...2.',
    solo: 'electric',
  },
  synthwave: {
    kick: '9.......9.7.....',
    snare: '....9.......9...',
    hat: '4.4.6.4.4.4.6.44',
    open: '..............5.',
    bass: '1.1.1.8.1.1.1.8.',
    swing: 0,
    duck: 0.32,
    room: 0.3,
    pad: 0.85,
    keys: 'pluck',
    keyPattern: '1234234134124231',
    solo: 'bell',
  },
  house: {
    kick: '9...9...9...9...',
    snare: '....8.......8...',
    hat: '3.343.343.343.34',
    open: '..6...6...6...6.',
    bass: '..1...1..11...8.',
    swing: 0.08,
    duck: 0.55,
    room: 0.24,
    pad: 0.8,
    keys: 'pluck',
    keyPattern: '*..*..*...*..*..',
    solo: 'bell',
  },
  pop: {
    kick: '9.....6.9.......',
    snare: '....9.......9...',
    hat: '5.3.5.3.5.3.5.35',
    open: '..............4.',
    bass: '1...1.1.1...5.8.',
    swing: 0,
    duck: 0.22,
    room: 0.22,
    pad: 0.6,
    keys: 'piano',
    keyPattern: '*...3...*..2..3.',
    solo: 'electric',
  },
  drift: {
    kick: '6...............',
    snare: '................',
    hat: '2.......2.....2.',
    open: '................',
    bass: '1...............',
    swing: 0,
    duck: 0.05,
    room: 0.5,
    pad: 1,
    keys: 'electric',
    keyPattern: '1.....3.....4...',
    solo: 'bell',
  },
};

const major = [0, 2, 4, 5, 7, 9, 11];
const minor = [0, 2, 3, 5, 7, 8, 10];
/**
 * Each digit is a step of the scale, counted from 0, and stands for the chord of one bar. In major
 * '0453' is the first, fifth, sixth and fourth chord; after four bars it starts again.
 */
const progressions = {
  major: ['0453', '5304', '3425', '0534', '3045'],
  minor: ['0526', '5604', '0354', '5260', '0653'],
};
/**
 * Note 69 is 440 Hz, and twelve notes less halve it: 57 gives 220 Hz.
 */
const hertz = (midi: number) => 440 * 2 ** ((midi - 69) / 12);

// ---- Instruments: each gives one stroke or note as mono samples ----

const tableSize = 2048;

// One period of a tone, from how loud each of its partials is.
function period(frequency: number, loudness: (partial: number, hertz: number) => number): Sound {
  // One sample more than a period, equal to the first, so that readPeriod can look at the
  // right-hand neighbour of the last place without a wrap.
  const table = new Float32Array(tableSize + 1);
  // Stops at 15 kHz, or at 90 partials for low notes. At 440 Hz there is room for 34; higher ones
  // could fold back as false tones.
  const partials = Math.min(90, Math.floor(15_000 / frequency));
  for (let partial = 1; partial <= partials; partial++) {
    const amount = loudness(partial, partial * frequency);
    if (Math.abs(amount) < 0.0004) continue;
    const turn = (2 * Math.PI * partial) / tableSize;
    const factor = 2 * Math.cos(turn);
    const phase = partial * partial * 0.7; // spread, so that no sharp peak adds up
    // Each sine follows from the two before it: sin(a + t) = 2·cos(t)·sin(a) − sin(a − t). That
    // needs no Math.sin for each sample, but both starting values must be exactly one turn apart.
    let [before, value] = [Math.sin(phase - turn), Math.sin(phase)];
    for (let index = 0; index <= tableSize; index++) {
      table[index] += amount * value;
      [before, value] = [value, factor * value - before];
    }
  }
  return table;
}

function readPeriod(table: Sound, phase: number): number {
  // Phases are counted in whole periods and not in radians. Only the fraction counts, and floor
  // makes this right for negative phases too.
  const place = (phase - Math.floor(phase)) * tableSize;
  const index = place | 0;
  return table[index] + (table[index + 1] - table[index]) * (place - index);
}

const seconds = (length: number) => new Float32Array(Math.ceil(length * sampleRate));
let noise = new Chance('noise'); // begun anew for every sound, so that a song is the same whenever it's played
const hiss = () => noise.next() * 2 - 1;

// Sums partials that fade on their own: strings, bars and bells.
function struck(length: number, partials: { hertz: number; loudness: number; fade: number }[]): Sound {
  const sound = seconds(length);
  for (const { hertz: frequency, loudness, fade } of partials) {
    if (frequency > 16_000) continue;
    const turn = (2 * Math.PI * frequency) / sampleRate;
    // After `fade` seconds a partial has sunk to 1/e, about 37 percent.
    const shrink = Math.exp(-1 / (fade * sampleRate));
    // Turns a point (x, y) by one sample's angle and shrinks it in the same step, so y is a fading
    // sine. It starts at y = 0 and has no jump at the beginning.
    const [cosine, sine] = [Math.cos(turn) * shrink, Math.sin(turn) * shrink];
    let [x, y] = [loudness, 0];
    for (let index = 0; index < sound.length; index++) {
      sound[index] += y;
      const next = x * cosine - y * sine;
      y = x * sine + y * cosine;
      x = next;
    }
  }
  return soften(sound, 0.002, 0.05);
}

// Fades the ends, so that nothing clicks.
function soften(sound: Sound, attack: number, release: number): Sound {
  // The ramps are cut to the sound's own length, so a short sound works too. The samples are
  // changed in place, and the returned array is the one that came in.
  const rise = Math.min(sound.length, attack * sampleRate);
  const fall = Math.min(sound.length, release * sampleRate);
  for (let index = 0; index < rise; index++) sound[index] *= index / rise;
  for (let index = 0; index < fall; index++) sound[sound.length - 1 - index] *= index / fall;
  return sound;
}

function piano(midi: number): Sound {
  const base = hertz(midi);
  const partials = [];
  for (let partial = 1; partial <= 14; partial++) {
    // Stiff strings sound their upper partials a little too high: the 14th lies at about 14.54
    // times the base instead of 14.
    const stretched = partial * Math.sqrt(1 + 0.0004 * partial * partial);
    const loudness = (0.3 * Math.abs(Math.sin(partial * 0.41))) / partial ** (0.75 + (midi - 40) / 60);
    const fade = (2.2 * 2 ** ((60 - midi) / 20)) / (1 + 0.4 * partial);
    // Two strings for each partial, slightly apart. They beat slowly against each other, and the
    // second fades later, so the note goes on moving while it dies away.
    partials.push({ hertz: base * stretched * 0.9996, loudness, fade });
    partials.push({ hertz: base * stretched * 1.0005, loudness: loudness * 0.8, fade: fade * 1.3 });
  }
  // High notes are short and low ones long, up to 3.2 seconds: note 72 rings for 1.4 + 0.8 = 2.2
  // seconds. The shortest is still longer than the 900 samples of hammer noise added below.
  const sound = struck(Math.min(3.2, 1.4 * 2 ** ((72 - midi) / 18) + 0.8), partials);
  let thud = 0;
  for (let index = 0; index < 900; index++) {
    thud += (hiss() - thud) * 0.12;
    sound[index] += thud * 0.12 * (1 - index / 900);
  }
  return sound;
}

function electric(midi: number): Sound {
  const sound = seconds(2.4);
  const turn = hertz(midi) / sampleRate;
  const table = period(1, partial => (partial === 1 ? 1 : 0));
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    const phase = index * turn;
    const tine = readPeriod(table, phase * 14) * 0.1 * Math.exp(-time * 16);
    // The tone bends its own phase, by up to a quarter of a period at first and a twentieth later.
    // That makes the stroke bright and the rest mellow.
    const bite = readPeriod(table, phase) * (0.05 + 0.2 * Math.exp(-time * 3));
    sound[index] = 0.34 * (readPeriod(table, phase + bite) + tine) * Math.exp(-time * 1.5);
  }
  return soften(sound, 0.003, 0.3);
}

// A plucked string: a burst of noise that runs round and loses its edge.
function guitar(midi: number): Sound {
  const sound = seconds(2.2);
  // Averaging two neighbours in the loop below delays the wave by half a sample. Without taking
  // that off here, notes would be flat, and high ones the most.
  const length = sampleRate / hertz(midi) - 0.5;
  const whole = Math.floor(length);
  const string = new Float32Array(whole + 1);
  let smooth = 0;
  for (let index = 0; index <= whole; index++) string[index] = smooth += (hiss() - smooth) * 0.42;
  // The loop hardly damps a constant offset, so the mean of the noise is taken out before the
  // string starts.
  const middle = string.reduce((sum, value) => sum + value) / string.length;
  for (let index = 0; index <= whole; index++) string[index] -= middle;
  const share = length - whole;
  let [place, last] = [0, 0];
  let body = 0;
  for (let index = 0; index < sound.length; index++) {
    const next = (place + 1) % (whole + 1);
    // The string's length is seldom a whole number of samples. Reading between two neighbours in
    // proportion to the fraction keeps the pitch true.
    const value = string[place] * share + string[next] * (1 - share);
    // Twice 0.4985 is 0.997: each round loses a little of everything, and the averaging takes more
    // from the high partials. At 0.5 or more the string would not lose its low tones or would even
    // grow.
    string[place] = (value + last) * 0.4985;
    last = value;
    place = next;
    body += (value - body) * 0.35;
    sound[index] = body * 0.95;
  }
  return soften(sound, 0.001, 0.4);
}

const bell = (midi: number) =>
  struck(
    2.6,
    [1, 2.0, 3.01, 4.2, 5.43, 6.8].map((ratio, index) => ({
      hertz: hertz(midi) * ratio,
      loudness: [0.34, 0.12, 0.1, 0.06, 0.04, 0.02][index],
      fade: 1.1 / (1 + index * 0.9),
    })),
  );

// A synthesiser's tone that begins bright and closes.
function closing(midi: number, length: number, close: number, loudness: number): Sound {
  const frequency = hertz(midi);
  const bright = period(frequency, partial => 1 / partial);
  const dark = period(frequency, partial => 1 / partial ** 2.6);
  const sound = seconds(length);
  const turn = frequency / sampleRate;
  for (let index = 0; index < sound.length; index++) {
    const open = Math.exp(-index / (close * sampleRate));
    const phase = index * turn;
    // Fades from the bright wave to the dark one. The slightly higher phase of the second lets the
    // two drift apart while both sound.
    const saw = readPeriod(bright, phase) * open + readPeriod(dark, phase * 1.003) * (1 - open);
    sound[index] = loudness * saw * Math.exp(-index / (length * 0.45 * sampleRate));
  }
  return soften(sound, 0.002, 0.06);
}

function bass(midi: number, length: number): Sound {
  const frequency = hertz(midi);
  const body = period(frequency, partial => (partial === 1 ? 1 : 0.7 / partial ** 1.9));
  const edge = period(frequency, partial => 1 / partial ** 1.1);
  const sound = seconds(length);
  for (let index = 0; index < sound.length; index++) {
    const phase = (index * frequency) / sampleRate;
    const open = 0.4 * Math.exp(-index / (0.09 * sampleRate));
    sound[index] = 0.44 * (readPeriod(body, phase) + readPeriod(edge, phase) * open);
  }
  return soften(sound, 0.004, 0.07);
}

function pad(midi: number, length: number, side: number): Sound {
  const frequency = hertz(midi);
  const table = period(frequency, (partial, height) => 1 / partial / (1 + (height / 1500) ** 2));
  // The 0.9 seconds reach into the next bar, where the new chord rises in 0.35 seconds, so the
  // chords overlap without a gap.
  const sound = seconds(length + 0.9);
  // `side` is -1 or 1 and mirrors the detuning of the three voices. Left and right then differ a
  // little, which makes the chord wide.
  const turns = [-0.0042, 0.0009, 0.0051].map(detune => (frequency * (1 + detune * side)) / sampleRate);
  const start = side * 0.31 + 0.5;
  for (let index = 0; index < sound.length; index++) {
    let value = 0;
    for (let voice = 0; voice < 3; voice++) value += readPeriod(table, start * (voice + 1) + index * turns[voice]);
    sound[index] = value * 0.055;
  }
  return soften(sound, 0.35, 0.9);
}

// Resonances of a mouth that sings ah, oh, eh and oo.
const vowels = [
  [800, 1250, 2800],
  [480, 850, 2700],
  [560, 1850, 2600],
  [360, 760, 2500],
];
/**
 * Outlives a single Player: a table depends only on the pitch and the vowel in its key, so songs
 * played in the same thread can share it.
 */
const vowelTables = new Map<string, Sound>();

function sung(midi: number, from: number, length: number, vowel: number): Sound {
  const key = `${midi} ${vowel}`;
  const frequency = hertz(midi);
  const table =
    vowelTables.get(key) ??
    period(frequency, (partial, height) => {
      const formants = vowels[vowel].map((centre, index) => {
        const width = 90 + index * 70;
        return [1, 0.55, 0.28][index] / (1 + ((height - centre) / width) ** 2);
      });
      return (formants[0] + formants[1] + formants[2] + 0.07) / partial ** 0.25;
    });
  vowelTables.set(key, table);
  const sound = seconds(length + 0.08);
  // The voice starts at the note before and glides to the new one within a few hundredths of a
  // second. Leaps are cut to five semitones, so that a wide one doesn't howl.
  const slide = Math.max(-5, Math.min(5, from - midi));
  let phase = 0;
  let breath = 0;
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    // Vibrato waits 0.22 seconds and is at its full depth a third of a second later, so short
    // words are sung straight.
    const depth = Math.min(1, Math.max(0, (time - 0.22) * 3));
    const shift = slide * Math.exp(-time * 38) + 0.22 * depth * Math.sin(time * 34);
    // The pitch changes from sample to sample, so the phase has to be added up; index times
    // frequency would jump. 0.0595 is the step of one semitone as a share of the frequency.
    phase += (frequency * (1 + shift * 0.0595)) / sampleRate;
    breath += (hiss() - breath) * 0.5;
    const air = breath * (0.018 + 0.12 * Math.exp(-time * 45));
    sound[index] = 0.3 * (readPeriod(table, phase) + air);
  }
  return soften(sound, 0.028, 0.09);
}

function kick(): Sound {
  const sound = seconds(0.42);
  let phase = 0;
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    // Falls from 47 + 210 + 900 = 1157 Hz to about 47 Hz. The fastest part is only heard as the
    // click of the beater.
    phase += (47 + 210 * Math.exp(-time * 38) + 900 * Math.exp(-time * 400)) / sampleRate;
    sound[index] = Math.tanh(1.9 * Math.sin(2 * Math.PI * phase) * Math.exp(-time * 8.5)) * 0.95;
  }
  return soften(sound, 0.0005, 0.05);
}

function snare(): Sound {
  const sound = seconds(0.34);
  let [low, last] = [0, 0];
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    const raw = hiss();
    low += (raw - low) * 0.55;
    // The difference between neighbouring samples keeps the highs of the noise and drops the lows.
    const rattle = low - last;
    last = low;
    const skin = Math.sin(2 * Math.PI * (182 * time + 2.2 * (1 - Math.exp(-time * 60)))) * Math.exp(-time * 24);
    sound[index] = 0.42 * skin + 1.1 * rattle * Math.exp(-time * 15) + 0.1 * low * Math.exp(-time * 11);
  }
  return soften(sound, 0.0005, 0.06);
}

// Metal: six clashing squares and hiss, without the lows.
function metal(length: number, fade: number): Sound {
  const sound = seconds(length);
  const tones = [2050, 3040, 3695, 4280, 5220, 6370];
  let [last, high] = [0, 0];
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    let raw = hiss() * 1.6;
    for (const tone of tones) raw += (time * tone) % 1 < 0.5 ? 0.28 : -0.28;
    high = 0.72 * (high + raw - last);
    last = raw;
    sound[index] = 0.16 * high * Math.exp(-time / fade);
  }
  return soften(sound, 0.0005, length * 0.3);
}

function tom(frequency: number): Sound {
  const sound = seconds(0.5);
  let phase = 0;
  for (let index = 0; index < sound.length; index++) {
    const time = index / sampleRate;
    phase += (frequency * (1 + 0.6 * Math.exp(-time * 30))) / sampleRate;
    sound[index] = 0.6 * Math.sin(2 * Math.PI * phase) * Math.exp(-time * 9);
  }
  return soften(sound, 0.001, 0.1);
}

// ---- Room ----

class Room {
  private readonly combs: { line: Sound; place: number; low: number }[][];
  private readonly passes: { line: Sound; place: number }[][];

  constructor() {
    const lengths = [1116, 1277, 1422, 1617, 1188, 1356];
    this.combs = [0, 23].map(spread =>
      lengths.map(length => ({ line: new Float32Array(length + spread), place: 0, low: 0 })),
    );
    this.passes = [0, 23].map(spread =>
      [556, 341, 225].map(length => ({ line: new Float32Array(length + spread), place: 0 })),
    );
  }

  // Adds the echo of `send` to one side.
  add(send: Sound, side: number, target: Sound, count: number) {
    // The delay lines keep their contents from one call to the next. Each side must therefore get
    // every piece once and in order; a piece left out or added twice would be heard in the echo.
    const wet = new Float32Array(count);
    for (const comb of this.combs[side]) {
      const { line } = comb;
      let { place, low } = comb;
      for (let index = 0; index < count; index++) {
        const value = line[place];
        wet[index] += value;
        // A low-pass in the feedback: each round of the echo is duller than the last. With the
        // factor 0.86 below 1 on the next line, it also gets quieter and dies out.
        low = value * 0.74 + low * 0.26;
        line[place] = send[index] + low * 0.86;
        if (++place === line.length) place = 0;
      }
      comb.place = place;
      comb.low = low;
    }
    for (const pass of this.passes[side]) {
      const { line } = pass;
      let { place } = pass;
      for (let index = 0; index < count; index++) {
        const value = line[place];
        line[place] = wet[index] + value * 0.5;
        // Uses the input before it's overwritten, after the line has stored it. These passes
        // spread the echoes in time without favouring a pitch.
        wet[index] = value - wet[index];
        if (++place === line.length) place = 0;
      }
      pass.place = place;
    }
    for (let index = 0; index < count; index++) target[index] += wet[index] * 0.16;
  }
}

// ---- The band ----

interface Stroke {
  gain: number;
  pan?: number; // -1 left .. 1 right
  room?: number;
  drums?: boolean; // not pushed down by the kick
  push?: number; // how far it pushes the others down
}

/**
 * Space behind the bar for what rings on. strike() cuts off a sound that would reach beyond it, so
 * a much longer instrument needs a larger value.
 */
const tailFrames = 9 * sampleRate;

/**
 * Holds the state of one performance: buses, echo, the kick's push and the last sung note all
 * carry over from bar to bar. play() therefore has to run once on each instance and forward only;
 * another performance needs a new Player.
 */
export class Player {
  private readonly band: Band;
  private readonly scale: number[];
  private readonly root: number;
  private readonly chords: Record<string, string>;
  private readonly sounds = new Map<string, Sound>();
  private readonly room = new Room();
  private readonly stepSeconds: number;
  private readonly buses: Record<'drumsLeft' | 'drumsRight' | 'left' | 'right' | 'send', Sound>;
  private kicks: { frame: number; push: number }[] = [];
  private push = 0;
  private sungBefore = 0;

  constructor(
    private readonly recording: Recording,
    private readonly plan: Arrangement,
  ) {
    // The draws below come from one seeded row: key, root, then the three progressions. Adding a
    // draw or changing their order gives the existing songs different music.
    const chance = new Chance(recording.seed);
    const mood = chance.next() < 0.5 ? 'minor' : 'major';
    this.band = bands[recording.style];
    this.scale = mood === 'minor' ? minor : major;
    this.root = 43 + Math.floor(chance.next() * 9);
    const verse = chance.pick(progressions[mood]);
    // The chorus never gets the verse's chords, since that progression is filtered out. The bridge
    // is drawn from the full list and may be the same as either.
    const chorus = chance.pick(progressions[mood].filter(other => other !== verse));
    this.chords = { intro: verse, verse, chorus, break: chorus, bridge: chance.pick(progressions[mood]), outro: verse };
    this.stepSeconds = plan.barSeconds / 16;
    // Bars are rounded to whole frames and can differ by one in length; the two extra frames leave
    // room for that.
    const length = Math.ceil(plan.barSeconds * sampleRate) + 2 + tailFrames;
    const bus = () => new Float32Array(length);
    this.buses = { drumsLeft: bus(), drumsRight: bus(), left: bus(), right: bus(), send: bus() };
  }

  // The track in pieces of a bar. A movement starts two bars early, so that what rang before it goes on ringing.
  *play(): Generator<Int16Array> {
    const { plan } = this;
    // Counted from the start each time. Adding up a rounded bar length would drift away from the
    // plan over a long track.
    const frameAt = (bar: number) => Math.round(bar * plan.barSeconds * sampleRate);
    const end = plan.firstFrame + plan.frames;
    // The 0.001 catches a start that should be a whole bar but comes out a hair below it: 7.9999
    // counts as 8, and playing begins with bar 6.
    let bar = Math.max(0, Math.floor(plan.firstFrame / sampleRate / plan.barSeconds + 0.001) - 2);
    for (let frame = frameAt(bar); frame < end; bar++) {
      // After the last bar nothing new is struck, but the mixing goes on until the planned end, so
      // that tails and silence are delivered too.
      if (bar < plan.bars) this.composeBar(bar);
      const next = Math.min(end, frameAt(bar + 1));
      const mixed = this.mix(next - frame);
      // The early bars are mixed and thrown away, because mixing is what moves the buses and fills
      // the room. The offset is doubled since each frame is two samples, left and right.
      if (next > plan.firstFrame) yield mixed.subarray(Math.max(0, plan.firstFrame - frame) * 2);
      frame = next;
    }
  }

  private sound(key: string, make: () => Sound): Sound {
    const known = this.sounds.get(key);
    if (known) return known;
    // The key seeds the noise and finds the sound again, so it must name everything that `make`
    // depends on. Two different sounds under one key would both come out as the first.
    noise = new Chance(key);
    const sound = make();
    this.sounds.set(key, sound);
    return sound;
  }

  // Puts a sound into the mix, `step` sixteenths after the bar's start.
  private strike(step: number, sound: Sound, { gain, pan = 0, room = 0, drums = false, push = 0 }: Stroke) {
    // Only the whole part of the step decides whether it swings, so a chord's notes at 2, 2.06 and
    // 2.12 stay together. A step above 15 is allowed and lands in the next bar.
    const late = Math.floor(step) % 2 ? this.band.swing : 0;
    const start = Math.round((step + late) * this.stepSeconds * sampleRate);
    if (push) this.kicks.push({ frame: start, push });
    const { buses } = this;
    const left = drums ? buses.drumsLeft : buses.left;
    const right = drums ? buses.drumsRight : buses.right;
    const count = Math.min(sound.length, left.length - start);
    // Square roots keep the power equal wherever a sound stands: in the middle each side gets
    // about 0.71 of the gain, at the edge one side gets it whole.
    const [toLeft, toRight, toRoom] = [gain * Math.sqrt((1 - pan) / 2), gain * Math.sqrt((1 + pan) / 2), gain * room];
    for (let index = 0; index < count; index++) {
      const value = sound[index];
      left[start + index] += value * toLeft;
      right[start + index] += value * toRight;
      if (toRoom) buses.send[start + index] += value * toRoom;
    }
  }

  private pitch(degree: number): number {
    // Steps beyond the seventh go on in the next octave: step 8 in major is the root plus 12 plus
    // 2. floor also handles negative steps.
    const octave = Math.floor(degree / 7);
    return this.root + octave * 12 + this.scale[degree - octave * 7];
  }

  private chordAt(section: Section, bar: number): number {
    const chords = this.chords[section.name];
    return Number(chords[(bar - section.bar) % chords.length]);
  }

  private composeBar(bar: number) {
    const section = this.plan.sections.find(({ bar: first, bars }) => bar >= first && bar < first + bars);
    if (!section) return;
    const { energy } = section;
    const place = bar - section.bar;
    // The intro gathers its players, the outro sends them away.
    const grows = section.name === 'intro' ? place / section.bars : 0;
    const leaves = section.name === 'outro' ? place / section.bars : 0;
    const level = energy + grows * 0.3 - leaves * 0.25;
    // Seeded anew from the bar's number, so a bar has the same strokes whether the track is played
    // from its beginning or starts shortly before it.
    const chance = new Chance(this.recording.seed + bar * 31);
    const degree = this.chordAt(section, bar);
    // Root, third and fifth, with a ninth on even bars and a seventh on odd ones.
    const notes = [0, 2, 4, place % 2 ? 6 : 8].map(step => {
      const note = this.pitch(degree + step);
      // Moves each note by octaves into the range from 55 to 66: 43 becomes 55, 60 stays, 67 comes
      // down to 55. Chords then change with small steps instead of leaping with their roots.
      return note + 12 * Math.ceil((55 - note) / 12);
    });
    notes.sort((one, other) => one - other);

    this.playDrums(section, place, level, chance);
    this.playBass(degree, level);
    this.playKeys(notes, level, chance);
    const padGain = this.band.pad * (0.2 + 0.34 * energy);
    for (const note of notes.slice(0, 3)) {
      for (const side of [-1, 1]) {
        const sound = this.sound(`pad ${note} ${side}`, () => pad(note, this.plan.barSeconds, side));
        this.strike(0, sound, { gain: padGain, pan: side * 0.8, room: 0.5 });
      }
    }
    // Voice and solo never share a bar: a section with lines that are sung gets no solo, even in
    // bars between two lines.
    if (section.lines.length && this.recording.lyrics !== 'instrumental') this.singBar(section, bar);
    else if (place >= section.bars / 3 || energy > 0.5) this.playSolo(section, bar, level);
  }

  private playDrums(section: Section, place: number, level: number, chance: Chance) {
    const { band } = this;
    const isLast = place === section.bars - 1;
    // The last bar of a loud section ends with toms. They take over the last four sixteenths, so
    // the patterns stop at step 12. A style without a snare, such as 'drift', gets no fill.
    const fills = isLast && level > 0.55 && /\d/.test(band.snare);
    const line = (pattern: string, sound: Sound, gain: number, options: Partial<Stroke> = {}) => {
      for (let step = 0; step < 16; step++) {
        if (pattern[step] === '.' || (fills && step >= 12)) continue;
        // 9 is full loudness. Each stroke draws from the bar's chance, which playKeys uses
        // afterwards, so another number of strokes here also changes the loudness of the keys.
        const stroke = (Number(pattern[step]) / 9) * gain * (0.72 + 0.3 * level) * chance.between(0.9, 1.05);
        this.strike(step, sound, { gain: stroke, drums: true, ...options });
      }
    };
    // The thresholds let the band come in one after the other as the level rises: hat above 0.38,
    // kick above 0.42, bass from 0.45, snare above 0.52 and open hat above 0.68.
    if (level > 0.42) line(band.kick, this.sound('kick', kick), 1.45, { push: band.duck });
    if (level > 0.52) line(band.snare, this.sound('snare', snare), 0.95, { room: band.room * 0.5 });
    if (level > 0.38)
      line(
        band.hat,
        this.sound('hat', () => metal(0.09, 0.022)),
        1.7,
        { pan: 0.25 },
      );
    if (level > 0.68)
      line(
        band.open,
        this.sound('open', () => metal(0.3, 0.11)),
        1.1,
        { pan: -0.2 },
      );
    if (place === 0 && level > 0.65) {
      const crash = this.sound('crash', () => metal(2.2, 0.6));
      this.strike(0, crash, { gain: 0.7, pan: -0.35, room: 0.3, drums: true });
    }
    if (!fills) return;
    [170, 170, 130, 95].forEach((frequency, index) => {
      const drum = this.sound(`tom ${frequency}`, () => tom(frequency));
      this.strike(12 + index, drum, { gain: 0.6 + index * 0.1, pan: index * 0.3 - 0.4, room: 0.25, drums: true });
    });
  }

  private playBass(degree: number, level: number) {
    if (level < 0.45) return;
    const { bass: pattern } = this.band;
    // Roots above 47 go down an octave, which keeps the basic bass note between 36 and 50. The
    // pattern's 5 and 8 are added on top of that.
    const low = this.pitch(degree) - (this.pitch(degree) > 47 ? 12 : 0);
    for (let step = 0; step < 16; step++) {
      if (pattern[step] === '.') continue;
      let length = 1;
      while (step + length < 16 && pattern[step + length] === '.') length++;
      const note = low + { '1': 0, '5': 7, '8': 12 }[pattern[step]]!;
      const held = Math.min(length, 8) * this.stepSeconds * 0.94;
      const sound = this.sound(`bass ${note} ${length}`, () => bass(note, held));
      this.strike(step, sound, { gain: 0.95 });
    }
  }

  private playKeys(notes: number[], level: number, chance: Chance) {
    const { keys, keyPattern, room } = this.band;
    const make = { piano, electric, guitar, pluck: (note: number) => closing(note, 0.5, 0.07, 0.26) }[keys];
    const gain = { piano: 0.56, electric: 1, guitar: 0.95, pluck: 0.95 }[keys] * (0.45 + 0.5 * level);
    for (let step = 0; step < 16; step++) {
      const sign = keyPattern[step];
      // In quiet bars only the signs on the four beats are played.
      if (sign === '.' || (level < 0.4 && step % 4)) continue;
      const chosen = sign === '*' ? notes : [notes[Number(sign) - 1]];
      chosen.forEach((note, index) => {
        const sound = this.sound(`keys ${note}`, () => make(note + (keys === 'pluck' ? 12 : 0)));
        // Shares the loudness out: each of the four notes of a whole chord gets half of what a
        // single note gets.
        const loudness = (gain * chance.between(0.8, 1)) / Math.sqrt(chosen.length);
        // A hand never strikes a whole chord at once.
        this.strike(step + index * 0.06, sound, { gain: loudness, pan: index * 0.22 - 0.35, room });
      });
    }
  }

  // Steps through the scale, and lands on the chord where the beat is heavy. The same line always has the same tune.
  private *tune(section: Section, line: number, steps: { step: number }[]) {
    const chance = new Chance(this.recording.seed ^ hashOf(section.name + 'abac'[line % 4]));
    let degree = section.name === 'chorus' ? 11 : 8;
    for (const [index, { step }] of steps.entries()) {
      const chord = this.chordAt(section, section.bar + Math.floor(step / 16));
      degree += chance.pick([-2, -1, -1, 0, 1, 1, 2]);
      degree = Math.max(5, Math.min(section.name === 'chorus' ? 15 : 13, degree));
      if (step % 8 === 0 || index === steps.length - 1) {
        const towards = degree > 10 ? -1 : 1;
        // Moves on until the note is root, third or fifth of the bar's chord. The remainder is
        // taken twice because a JavaScript remainder can be negative: step 5 over chord 6 gives
        // -1, which becomes 6.
        while (![0, 2, 4].includes((((degree - chord) % 7) + 7) % 7)) degree += towards;
      }
      yield this.pitch(degree);
    }
  }

  private singBar(section: Section, bar: number) {
    // A line is sung whole in the bar where it begins, and its later words land beyond that bar's
    // end in the tail of the buses. Bars without a beginning have nothing left to do.
    const index = section.lines.findIndex(line => line.bar === bar);
    if (index < 0) return;
    const line = section.lines[index];
    // Words count their steps from the line's start, but tune() counts from the section's. Without
    // this offset the notes would land on the chords of the wrong bars.
    const offset = (line.bar - section.bar) * 16;
    const pitches = [
      ...this.tune(
        section,
        index,
        line.words.map(({ step }) => ({ step: step + offset })),
      ),
    ];
    line.words.forEach((word, place) => {
      const midi = pitches[place];
      const vowel = hashOf(word.text.trim().toLowerCase()) % vowels.length;
      // 0 means that nothing has been sung yet, and the first note then starts at its own pitch
      // without a glide.
      const voice = sung(midi, this.sungBefore || midi, word.steps * this.stepSeconds * 0.97, vowel);
      this.sungBefore = midi;
      this.strike(word.step, voice, { gain: 0.85, room: this.band.room * 0.8 });
      const isHeld = word.steps > 3 || place === line.words.length - 1;
      if (isHeld) this.strike(word.step + 6, voice, { gain: 0.14, pan: place % 2 ? 0.7 : -0.7, room: 0.5 });
      if (section.name === 'chorus') {
        const third = this.sound(`harmony ${midi} ${word.steps}`, () =>
          sung(this.below(midi), midi, word.steps * this.stepSeconds * 0.97, 3),
        );
        this.strike(word.step, third, { gain: 0.32, pan: 0.5, room: this.band.room });
      }
    });
  }

  // The note of the scale a third lower.
  private below(midi: number): number {
    const has = (note: number) => this.scale.includes((((note - this.root) % 12) + 12) % 12);
    // Takes three semitones if that note belongs to the scale, else four. Above a major root, the
    // third at +4 finds +1 missing and goes to the root itself.
    return has(midi - 3) ? midi - 3 : midi - 4;
  }

  private playSolo(section: Section, bar: number, level: number) {
    const place = bar - section.bar;
    // A phrase covers two bars and is struck whole in the first, so odd bars add nothing. Its last
    // note starts before step 28 of 32, which leaves a breath before the next phrase.
    if (place % 2) return;
    const { solo, room } = this.band;
    const chance = new Chance(this.recording.seed ^ hashOf(section.name + 'abac'[(place / 2) % 4]));
    const steps: { step: number }[] = [];
    for (let step = 0; step < 28; step += chance.pick([2, 2, 4, 4, 6, 3])) steps.push({ step: step + place * 16 });
    const make = { piano, electric, bell }[solo];
    const octave = solo === 'bell' ? 12 : 0;
    const pitches = [...this.tune(section, place / 2, steps)].map(pitch => pitch + octave);
    steps.forEach(({ step }, index) => {
      const sound = this.sound(`solo ${pitches[index]}`, () => make(pitches[index]));
      const at = step - place * 16;
      const gain = (0.5 + 0.35 * level) * (at % 4 ? 0.85 : 1);
      this.strike(at, sound, { gain, pan: 0.1, room: room * 1.2 });
      this.strike(at + 6, sound, { gain: gain * 0.22, pan: index % 2 ? 0.7 : -0.7, room });
    });
  }

  private mix(frames: number): Int16Array {
    const { drumsLeft, drumsRight, left, right, send } = this.buses;
    const output = new Int16Array(frames * 2);
    const recover = Math.exp(-1 / (0.13 * sampleRate));
    this.kicks.sort((one, other) => one.frame - other.frame);
    let next = 0;
    for (let index = 0; index < frames; index++) {
      // Kicks are met in order of their frames, hence the sorting above. After the last one the
      // comparison is with undefined and stays false. A new kick sets the push and doesn't add to
      // what is left of the old one.
      if (this.kicks[next]?.frame <= index) this.push = this.kicks[next++].push;
      const keep = 1 - this.push;
      this.push *= recover;
      left[index] *= keep;
      right[index] *= keep;
    }
    this.kicks = [];
    // The echo is added after the pushing down, so it isn't ducked itself and fills the gaps that
    // the kick makes.
    this.room.add(send, 0, left, frames);
    this.room.add(send, 1, right, frames);
    for (let index = 0; index < frames; index++) {
      output[index * 2] = limit(drumsLeft[index] + left[index]);
      output[index * 2 + 1] = limit(drumsRight[index] + right[index]);
    }
    for (const bus of Object.values(this.buses)) {
      // Moves what is still ringing to the front, where the next bar begins. The end has to be
      // cleared afterwards, or the copied tail would be heard a second time later on.
      bus.copyWithin(0, frames);
      bus.fill(0, bus.length - frames);
    }
    return output;
  }
}

// Bends peaks instead of cutting them.
function limit(value: number): number {
  const loud = value * 0.78;
  if (loud >= 3) return 32_000;
  if (loud <= -3) return -32_000;
  // Nearly straight for quiet values and flatter for loud ones. At 3 the fraction is 3 · 36 / 108
  // = 1, so it meets the fixed 32,000 above without a step, and the result stays inside 16 bits.
  return Math.round((32_000 * loud * (27 + loud * loud)) / (27 + 9 * loud * loud));
}
