// Plans how one song passes into the next: out at the last phrase that nobody sings over, in before the next voice.
import type { FastifyInstance } from 'fastify';
import { arrange, sampleRate } from './arrangement';
import type { Service } from './accounts';
import { storedGrid } from './beatmaps';
import { findSong } from './catalogue';
import { note } from './demo';

interface Deck {
  seconds: number;
  beat: number; // seconds
  bars: number[]; // where they begin
  phrases: number[]; // those of the bars that begin a section
  voice: { from: number; until: number } | null;
}

const shortestSong = 30;
const longIntro = 12;
const longestLine = 8;
const audibleDrift = 0.06; // seconds, by the end of the fade, when the first song is hardly heard
const warmUp = 4; // seconds that the next song runs unheard before the fade

// A line at the very beginning names the musicians or says that nobody sings. The last line lasts as long as most do.
function voiceOf(lyrics: unknown) {
  if (typeof lyrics !== 'string') return null;
  const times = [...lyrics.matchAll(/^\[(\d+):(\d+(?:\.\d+)?)\]\s*\S/gm)]
    .map(([, min, sec]) => +min * 60 + +sec)
    .filter(time => time > 0)
    .sort((a, b) => a - b);
  if (!times.length) return null;
  const lengths = times.slice(1).map((time, index) => time - times[index]);
  const usual = lengths.sort((a, b) => a - b)[lengths.length >> 1] ?? longestLine;
  return { from: times[0], until: times.at(-1)! + Math.min(usual, longestLine) };
}

async function deckOf(key: string, lyrics: unknown): Promise<Deck | null> {
  const [service, id] = key.split(':');
  const recording = findSong((service === 'song' ? 'netease' : service) as Service, id);
  const voice = voiceOf(lyrics);
  if (recording) {
    const { sections, bars, barSeconds, firstFrame, seconds } = arrange(recording);
    const timeOf = (bar: number) => bar * barSeconds - firstFrame / sampleRate;
    const isHeard = (time: number) => time > -0.001 && time < seconds;
    return {
      seconds,
      beat: barSeconds / 4,
      bars: Array.from({ length: bars }, (_, bar) => timeOf(bar)).filter(isHeard),
      phrases: sections.map(({ bar }) => timeOf(bar)).filter(isHeard),
      voice,
    };
  }
  const grid = await storedGrid(key);
  if (!grid?.duration) return null;
  // Of a fast song the map also holds beats that move nothing: those have neither a role in the bar nor a flag.
  const counted = (grid.cameraBeats ?? []).filter(row => row.length < 9 || row[7] || row[8]);
  const bars = counted.filter((_, index) => index % 4 === 0).map(([time]) => time);
  const phrases = bars.filter((_, index) => index % 8 === 0);
  return { seconds: grid.duration, beat: grid.gridStep || 0.5, bars, phrases, voice };
}

// Tempos that differ by a factor of two still beat together, as long as they don't drift apart in the time.
function beatTogether(one: number, other: number, seconds: number) {
  const octaves = Math.log2(one / other);
  return Math.abs(2 ** (octaves - Math.round(octaves)) - 1) * seconds < audibleDrift;
}

async function planTransition(body: Record<string, unknown>) {
  const from = await deckOf(String(body.fromKey ?? ''), body.fromLrc);
  const to = await deckOf(String(body.toKey ?? ''), body.toLrc);
  if (!from || !to) return { ok: false, error: 'BEATMAP_MISSING', message: '还没有这两首歌的节拍' };
  if (Math.min(from.seconds, to.seconds) < shortestSong) return { ok: false, error: 'TOO_SHORT', message: '歌曲太短' };

  // Over by the time the next song is sung, if it isn't sung at once.
  const firstVoice = to.voice?.from ?? 0;
  const longestFade = to.voice ? Math.min(9, Math.max(4, firstVoice)) : 9;
  const fadeOf = (beats: number) => Math.min(longestFade, Math.max(4, from.beat * beats));
  const together = beatTogether(from.beat, to.beat, fadeOf(16));
  const fade = fadeOf(together ? 16 : 8);
  const lastExit = from.seconds - fade - 0.5;
  const voiceEnd = (from.voice?.until ?? 0) - 1;
  const exits = from.phrases.filter(time => time >= from.seconds / 2 && time <= lastExit);
  const bars = from.bars.filter(time => time <= lastExit);
  // Without a phrase of its own to leave in, the song is left with the first bar after the singing.
  const exit = exits.filter(time => time >= voiceEnd).at(-1) ?? bars.find(time => time >= voiceEnd) ?? bars.at(-1);
  if (exit === undefined) return { ok: false, error: 'NO_BEAT', message: '这首歌没有稳定的节拍' };
  const sungOver = exit < voiceEnd;

  // A long quiet beginning is laid whole under the end of the other song.
  const bed = !together && firstVoice >= longIntro;
  const latestEntry = bed ? 0 : Math.min(Number(body.maxEntryTime) || 32, firstVoice - fade);
  const entry = to.phrases.filter(time => time <= latestEntry).at(-1) ?? 0;
  const voicesMeet = Boolean(to.voice) && firstVoice < entry + fade;

  const recipe = together ? 'anchor-aligned-beatmix' : bed ? 'intro-bed' : 'simple-crossfade';
  const confidence = 0.86 + (together ? 0.08 : 0) - (sungOver ? 0.3 : 0) - (voicesMeet ? 0.1 : 0);
  const score = Math.round(confidence * 100) / 100;
  return {
    ok: true,
    chosen: {
      transitionRecipe: recipe,
      recipe,
      mixConfidence: score,
      mixType: together ? 'beatmix' : 'crossfade',
      score,
      evaluation: {
        tier: score >= 0.9 ? 'magic' : score >= 0.64 ? 'usable' : 'weak',
        risks: sungOver ? ['closed outgoing phrase'] : [],
        score,
      },
      exit: { time: exit },
      entry: { time: entry },
      recipeCandidate: { fadeSec: fade, fadeStartA: exit, bFadeStart: entry },
      timeline: [
        { t: -warmUp, deck: 'B', op: 'play', at: entry },
        { t: 0, deck: 'AB', op: 'crossfade', duration: Math.round(fade * 1000) },
      ],
    },
  };
}

export function automixRoutes(server: FastifyInstance) {
  server.post('/api/tamsketh/transition', request => planTransition((request.body ?? {}) as Record<string, unknown>));
  server.post('/api/tamsketh/feedback', request => {
    const { rating } = (request.body ?? {}) as { rating?: unknown };
    if (rating !== 1 && rating !== 2 && rating !== 3) return { ok: false, error: 'BAD_RATING' };
    note('混音评分', request.body);
    return { ok: true };
  });
}
