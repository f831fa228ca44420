// A song's plan: sections by bars, and when each word is sung. Sound, lyrics and beat maps all follow it.
import { Chance } from './seeded';
import type { Recording } from './catalogue';

export interface SungWord {
  text: string;
  step: number; // sixteenths from the start of the line
  steps: number;
}
export interface SungLine {
  text: string;
  translation: string;
  bar: number;
  bars: number;
  words: SungWord[];
}
export interface Section {
  name: string;
  bar: number;
  bars: number;
  energy: number; // 0..1
  lines: SungLine[];
}
export interface Arrangement {
  sections: Section[];
  bars: number;
  barSeconds: number;
  firstFrame: number; // of the piece: not 0 for a movement of a longer one
  frames: number;
  seconds: number;
}

export const sampleRate = 44_100;

const energies: Record<string, number> = { intro: 0.35, verse: 0.6, chorus: 1, break: 0.7, bridge: 0.45, outro: 0.3 };
const instrumentalForm = 'intro 4, verse 8, chorus 8, break 4, verse 8, chorus 8, bridge 8, chorus 8, outro 4';
const suiteForm =
  'intro 8, verse 16, chorus 8, break 8, verse 8, chorus 16, bridge 8, verse 8, chorus 8, bridge 8, verse 8, outro 8';
const suiteCuts = [0, 32, 64, 88]; // bars at which the movements begin
const ringOut = 3.2; // seconds for the last notes to fade

// Syllables for scripts that write them one by one, words for the others; blanks belong to what precedes them.
const syllables = (text: string) =>
  text.match(
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]\s*|[^\s\p{L}]*[\p{L}\p{N}'’,.!?-]+\s*/gu,
  ) ?? [text];

function sing(text: string, bars: number, chance: Chance): SungWord[] {
  const parts = syllables(text);
  const room = bars * 16 - (bars > 1 ? 4 : 2);
  const base = parts.length * 2 > room ? 1 : 2;
  const lengths = parts.map(() => base);
  // What is left over goes to the last word first, then to others, in eighths as the beat has them.
  let spare = Math.min(room, parts.length * 4) - base * parts.length;
  for (let turn = 0; spare >= 2 && turn < 60; turn++) {
    const place = turn === 0 ? parts.length - 1 : chance.whole(0, parts.length - 1);
    if (lengths[place] > 4) continue;
    lengths[place] += 2;
    spare -= 2;
  }
  // Here and there a word comes a sixteenth early or late.
  for (let place = 0; place + 1 < parts.length; place += 2) {
    if (lengths[place + 1] < 2 || chance.next() > 0.3) continue;
    lengths[place]++;
    lengths[place + 1]--;
  }
  let step = 0;
  return parts.map((part, index) => {
    const word = { text: part, step, steps: lengths[index] };
    step += lengths[index];
    return word;
  });
}

const plans = new Map<number, Arrangement>();

export function arrange(recording: Recording): Arrangement {
  const known = plans.get(recording.index);
  if (known) return known;
  const chance = new Chance(recording.seed);
  const barSeconds = 240 / recording.bpm;
  const sections: Section[] = [];
  const stanzas = new Map<string, string[]>();
  let bar = 0;
  const add = (heading: string, lines: string[]) => {
    const [name, count] = heading.trim().split(' ');
    if (lines.length) stanzas.set(name, lines);
    const sung = lines.length || count ? lines : (stanzas.get(name) ?? []);
    const lineBars = recording.bpm > 150 ? 1 : 2;
    const section: Section = {
      name,
      bar,
      bars: Number(count) || sung.length * lineBars,
      energy: energies[name],
      lines: [],
    };
    for (const [index, line] of sung.entries()) {
      const [text, translation = ''] = line.split('|');
      section.lines.push({
        text,
        translation,
        bar: bar + index * lineBars,
        bars: lineBars,
        words: sing(text, lineBars, chance),
      });
    }
    bar += section.bars;
    sections.push(section);
  };
  if (recording.text) {
    for (const part of recording.text.split('# ').slice(1)) {
      const [heading, ...lines] = part.trim().split('\n');
      add(heading, lines);
    }
  } else {
    const form = recording.form ?? (recording.suite ? suiteForm : instrumentalForm);
    form.split(', ').forEach(heading => add(heading, []));
  }
  const movement = recording.suite?.movement ?? -1;
  const end = bar * barSeconds + ringOut + (recording.suite?.silence ?? 0);
  const frameAt = (seconds: number) => Math.round(seconds * sampleRate);
  const isCut = movement >= 0 && movement < suiteCuts.length - 1;
  const firstFrame = frameAt(movement < 0 ? 0 : suiteCuts[movement] * barSeconds);
  const frames = frameAt(isCut ? suiteCuts[movement + 1] * barSeconds : end) - firstFrame;
  const plan = { sections, bars: bar, barSeconds, firstFrame, frames, seconds: frames / sampleRate };
  plans.set(recording.index, plan);
  return plan;
}
