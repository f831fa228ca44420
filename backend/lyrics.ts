// Lyrics as each service sends them, timed by the same plan that the song is played from.
import type { FastifyInstance } from 'fastify';
import { prefixOf, services, type Service } from './accounts';
import { arrange } from './arrangement';
import { findSong, type Recording } from './catalogue';

// What a service knows beyond plain lines.
const knows: Record<Service, { words: boolean; translations: boolean }> = {
  netease: { words: true, translations: true },
  qq: { words: true, translations: true },
  kugou: { words: true, translations: false },
  qishui: { words: false, translations: true },
  spotify: { words: false, translations: false },
};

/**
 * Rounds to whole hundredths before splitting, so a carry reaches the minutes: 59.999 seconds
 * become 6000 hundredths and give [01:00.00], where rounding the seconds alone could give 60.
 */
function tag(seconds: number): string {
  const hundredths = Math.round(seconds * 100);
  const pad = (value: number) => String(value).padStart(2, '0');
  return `[${pad(Math.floor(hundredths / 6000))}:${pad(Math.floor(hundredths / 100) % 60)}.${pad(hundredths % 100)}]`;
}

export function lyricsOf(recording: Recording, service: Service) {
  // Two kinds of silence: 'none' leaves out the lyric field altogether, while a recording without
  // text still gets a single line to show.
  if (recording.lyrics === 'none') return {};
  if (!recording.text || recording.lyrics === 'instrumental') return { lyric: '[00:00.00]纯音乐，请欣赏' };
  const { sections, barSeconds } = arrange(recording);
  const lines = sections.flatMap(section => section.lines);
  // The credit stands only in `lyric`; the translated and word-timed texts start with the first
  // sung line.
  const credit = /^[A-Z]/.test(recording.artist) ? [`[00:00.00]${recording.artist} & Ida Wren`] : [];
  const reply: { lyric: string; yrc?: string; tlyric?: string } = {
    lyric: [...credit, ...lines.map(line => tag(line.bar * barSeconds) + line.text)].join('\n'),
  };
  if (knows[service].translations && recording.lyrics !== 'untranslated') {
    reply.tlyric = lines.map(line => tag(line.bar * barSeconds) + line.translation).join('\n');
  }
  if (knows[service].words && recording.lyrics !== 'lines') {
    // Words are placed in sixteenths of a bar, here in milliseconds. With bars of 2 seconds a step
    // is 125, so a word of 2 steps at step 4 of bar 3 becomes (6500,250,0).
    const step = (barSeconds * 1000) / 16;
    reply.yrc = lines
      .map(line => {
        const start = line.bar * barSeconds * 1000;
        const words = line.words.map(word => {
          const from = Math.round(start + word.step * step);
          return `(${from},${Math.round(word.steps * step)},0)${word.text}`;
        });
        // Each line needs at least one word here. The line's length runs from the start of its
        // bar, not from its first word, because `step` counts from there.
        const last = line.words.at(-1)!;
        return `[${Math.round(start)},${Math.round((last.step + last.steps) * step)}]${words.join('')}`;
      })
      .join('\n');
  }
  return reply;
}

export function lyricRoutes(server: FastifyInstance) {
  for (const service of services) {
    server.get(`${prefixOf(service)}/lyric`, request => {
      const { id, mid, hash } = request.query as Record<string, string | undefined>;
      const recording = findSong(service, service === 'qq' ? mid || id : service === 'kugou' ? hash : id);
      return recording ? lyricsOf(recording, service) : {};
    });
  }
}
