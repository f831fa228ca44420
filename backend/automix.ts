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
  phrases: number[]; // where they begin
  voice: { from: number; until: number } | null;
}

const shortestSong = 30;
const longIntro = 12;
const warmUp = 4; // seconds that the next song runs unheard before the fade

function voiceOf(lyrics: unknown) {
  if (typeof lyrics !== 'string') return null;
  const times = [...lyrics.matchAll(/^\[(\d+):(\d+(?:\.\d+)?)\]\s*\S/gm)].map(([, min, sec]) => +min * 60 + +sec);
  return times.length ? { from: Math.min(...times), until: Math.max(...times) + 5 } : null;
}

async function deckOf(key: string, lyrics: unknown): Promise<Deck | null> {
  const [service, id] = key.split(':');
  const recording = findSong((service === 'song' ? 'netease' : service) as Service, id);
  const voice = voiceOf(lyrics);
  if (recording) {
    const { sections, barSeconds, firstFrame, seconds } = arrange(recording);
    const phrases = sections
      .map(({ bar }) => bar * barSeconds - firstFrame / sampleRate)
      .filter(time => time >= 0 && time < seconds);
    return { seconds, beat: barSeconds / 4, phrases, voice };
  }
  const grid = await storedGrid(key);
  if (!grid?.duration) return null;
  const beat = grid.gridStep || 0.5;
  const phrases = Array.from({ length: Math.floor(grid.duration / (beat * 32)) }, (_, index) => index * beat * 32);
  return { seconds: grid.duration, beat, phrases, voice };
}

// Tempos that differ by a factor of two still beat together.
function beatsTogether(one: number, other: number) {
  const octaves = Math.log2(one / other);
  return Math.abs(octaves - Math.round(octaves)) < 0.03;
}

async function planTransition(body: Record<string, unknown>) {
  const from = await deckOf(String(body.fromKey ?? ''), body.fromLrc);
  const to = await deckOf(String(body.toKey ?? ''), body.toLrc);
  if (!from || !to) return { ok: false, error: 'BEATMAP_MISSING', message: '还没有这两首歌的节拍' };
  if (Math.min(from.seconds, to.seconds) < shortestSong) return { ok: false, error: 'TOO_SHORT', message: '歌曲太短' };

  const together = beatsTogether(from.beat, to.beat);
  const fade = Math.min(9, Math.max(4, from.beat * (together ? 16 : 8)));
  const lastExit = from.seconds - fade - 0.5;
  const voiceEnd = from.voice?.until ?? 0;
  const exits = from.phrases.filter(time => time >= from.seconds / 2 && time <= lastExit);
  // Without a phrase of its own to leave in, the song is left as soon as the singing is over.
  const exit =
    exits.filter(time => time >= voiceEnd - 1).at(-1) ?? Math.min(lastExit, Math.max(voiceEnd, lastExit - 4));
  const sungOver = exit < voiceEnd - 1;

  // A long quiet beginning is laid whole under the end of the other song.
  const firstVoice = to.voice?.from ?? 0;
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
