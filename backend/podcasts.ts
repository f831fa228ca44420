// Podcasts: channels whose episodes play the catalogue's songs one after the other, and the beat maps of the long ones.
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { signedIn } from './accounts';
import { arrange } from './arrangement';
import { archive, coverUrl, type Recording } from './catalogue';
import { tracksOf } from './media';

interface Channel {
  id: number;
  name: string;
  cover: string;
  djName?: string;
  category: string;
  subCount?: number;
  episodes: Episode[];
}
/**
 * `refusal` and `lengthUnknown` mark episodes that can't simply be played or timed; both are
 * absent on ordinary ones.
 */
export interface Episode {
  id: number;
  name: string;
  tracks: Recording[];
  refusal?: 'vip_required' | 'copyright_unavailable';
  lengthUnknown?: boolean;
}

const firstChannel = 340_001;
const firstEpisode = 2_600_000_001;
/**
 * Keyed by text, so that an id from a query and one kept as a number find the same episode.
 */
const episodes = new Map<string, Episode & { channel: Channel }>();

// As many songs as fill the minutes.
function mix(start: number, minutes: number, style?: string): Recording[] {
  const fitting = style ? archive.filter(entry => entry.style === style) : archive;
  const tracks: Recording[] = [];
  // The length is checked before each song is added, so the last one may run over: 3 minutes of
  // 100-second songs take two. Zero minutes give no songs. Nothing wraps round, so the fitting
  // songs must reach far enough beyond `start`.
  for (let seconds = 0, place = start; seconds < minutes * 60; place++) {
    tracks.push(fitting[place]);
    seconds += arrange(fitting[place]).seconds;
  }
  return tracks;
}

/**
 * Each row holds name, cover, host, category, minutes per episode, number of episodes and style.
 * Without a style, songs of every kind are mixed.
 */
const channels: Channel[] = (
  [
    ['午夜潮汐', 'sea:20', 'DJ 海盐', '电子', 60, 12, 'house'],
    ['慢车电台', 'city:2', '北岸电台', '音乐', 8, 60, 'synthwave'],
    ['三分钟花园', 'garden:17', '苏晚舟', '生活', 3, 30, 'folk'],
    ['雨天阅览室', 'lotus:12', '沈拾音', '有声书', 12, 18, 'lofi'],
    ['山那边的钢琴', 'ridges:6', '海盐信箱', '音乐', 20, 9, 'ballad'],
    ['星际慢递', 'orbit:23', 'Nova Quill', '科技', 6, 24, undefined],
    ['还没开播', 'aurora:9', '月見里葉', '生活', 0, 0, undefined],
    ['无名频道', 'ribbons:6', undefined, '其他', 4, 5, undefined],
  ] as [string, string, string | undefined, string, number, number, string | undefined][]
).map(([name, cover, djName, category, minutes, count, style], index) => {
  const channel: Channel = { id: firstChannel + index, name, cover, djName, category, episodes: [] };
  // A channel without a host gets no subscriber count: the third, at index 2, has 12,800 - 2740 =
  // 10,060.
  if (djName) channel.subCount = 12_800 - index * 1370;
  for (let number = 0; number < count; number++) {
    // Each channel has a thousand ids to itself, so it must not have more episodes than that.
    // Channel 1, episode 2 gets 2,600,001,003.
    const id = firstEpisode + index * 1000 + number;
    // The newest comes first: of 60 episodes, number 0 is called the 60th. Each starts three songs
    // after the one before it, so long episodes share songs.
    const episode: Episode = { id, name: `${name} 第 ${count - number} 期`, tracks: mix(number * 3, minutes, style) };
    if (index === 1 && number === 1) episode.refusal = 'vip_required';
    if (index === 1 && number === 2) episode.refusal = 'copyright_unavailable';
    if (index === 0 && number === 1) episode.lengthUnknown = true;
    channel.episodes.push(episode);
    // A shallow copy, made after the special cases above are set; a field set on the episode later
    // would not show up in findEpisode.
    episodes.set(String(id), { ...episode, channel });
  }
  return channel;
});

export const findEpisode = (id: unknown) => episodes.get(String(id));

function channelRecord(request: FastifyRequest, { id, name, cover, djName, category, subCount, episodes }: Channel) {
  // Without a host this is undefined, and spreading it adds nothing, so both counts are missing
  // from the record and not zero.
  const counts = djName && { programCount: episodes.length, subCount };
  return { id, name, cover: coverUrl(request, cover), djName, category, ...counts };
}
export const popularChannels = (request: FastifyRequest, limit: number) =>
  channels.slice(0, limit).map(channel => channelRecord(request, channel));

function episodeRecord(request: FastifyRequest, channel: Channel, episode: Episode) {
  // Summed from the same plans that the stream is measured by, so the stated duration fits the
  // sound.
  const seconds = episode.tracks.reduce((sum, track) => sum + arrange(track).seconds, 0);
  return {
    type: 'podcast',
    source: 'podcast',
    id: episode.id,
    programId: episode.id,
    radioId: channel.id,
    radioName: channel.name,
    djName: channel.djName,
    name: episode.name,
    artist: channel.djName ?? channel.name,
    album: channel.name,
    cover: coverUrl(request, channel.cover),
    ...(!episode.lengthUnknown && { duration: Math.round(seconds * 1000) }),
  };
}

/**
 * The voices are kept as channels too, each standing for its first episode. A channel without
 * episodes must therefore stay out of that slice.
 */
const collections = [
  { key: 'subscribed', title: '订阅的播客', itemType: 'radio', items: channels.slice(0, 5) },
  { key: 'created', title: '我的播客', itemType: 'radio', items: [] },
  { key: 'voices', title: '喜欢的声音', itemType: 'voice', items: channels.slice(1, 5) },
] as const;

// Every beat of the songs, as strong as their sections are.
function beatMap(tracks: Recording[], until: number) {
  const beats: Record<string, number | string | boolean>[] = [];
  const sectionSteps: number[] = [];
  // `start` is where the current song begins within the whole stream. The grid step is that of the
  // first song, even if later ones have another tempo.
  let [start, gridStep] = [0, 0.5];
  for (const track of tracks) {
    const { sections, barSeconds, seconds } = arrange(track);
    // Four beats to a bar: bars of 2 seconds give a beat every 0.5.
    const step = barSeconds / 4;
    if (!start) gridStep = step;
    for (const { bar, bars, energy } of sections) {
      // One entry for each section that begins before the limit, whatever its length.
      if (start + bar * barSeconds < until) sectionSteps.push(step);
      for (let beat = 0; beat < bars * 4; beat++) {
        const time = start + bar * barSeconds + beat * step;
        // Leaves only this section; later ones stop at their own first beat, and the check after
        // the song ends the rest.
        if (time >= until) break;
        const isFirst = beat % 4 === 0;
        // The first beat of a bar carries the section's full energy, the others 72 percent: at 0.9
        // that is 0.9 and 0.648.
        const impact = Math.min(1, energy * (isFirst ? 1 : 0.72));
        const combo = ['downbeat', 'push', 'drop', 'rebound'][beat % 4];
        // `snap` is strong on the second and fourth beat of the bar: at energy 0.9 it alternates
        // between 0.27 and 0.72.
        const bands = { low: impact, body: energy * 0.7, snap: beat % 2 ? energy * 0.8 : energy * 0.3 };
        const flags = { step, combo, dj: true, grid: true };
        beats.push({ time, strength: impact, confidence: 0.95, impact, ...bands, ...flags });
      }
    }
    start += seconds;
    if (start >= until) break;
  }
  // Both lists are the same array, so a change to one is a change to the other. `duration` covers
  // whole songs and may pass the limit: with songs of 200 seconds and a limit of 300 it is 400.
  return {
    cameraBeats: beats,
    pulseBeats: beats,
    gridStep,
    sectionSteps,
    duration: start,
  };
}

export function podcastRoutes(server: FastifyInstance) {
  const fields = (request: FastifyRequest) => request.query as Record<string, string | undefined>;

  // A limit that is missing, zero or not a number falls back to 18.
  server.get('/api/podcast/hot', request => ({
    podcasts: popularChannels(request, Number(fields(request).limit) || 18),
  }));
  server.get('/api/podcast/search', request => {
    // Empty keywords find every channel, as any text includes the empty one.
    const wanted = (fields(request).keywords ?? '').trim().toLowerCase();
    const found = channels.filter(({ name, djName, category }) =>
      `${name} ${djName} ${category}`.toLowerCase().includes(wanted),
    );
    return { podcasts: found.map(channel => channelRecord(request, channel)) };
  });
  server.get('/api/podcast/programs', request => {
    const { id, limit } = fields(request);
    const channel = channels.find(known => String(known.id) === id);
    if (!channel) return { programs: [], error: '没有找到这个播客' };
    const programs = channel.episodes.slice(0, Number(limit) || 48);
    return {
      radio: channelRecord(request, channel),
      programs: programs.map(episode => episodeRecord(request, channel, episode)),
    };
  });
  server.get('/api/podcast/my', request => {
    if (!signedIn(request, 'netease')) return { loggedIn: false, collections: [] };
    return {
      loggedIn: true,
      collections: collections.map(({ key, title, itemType, items }, index) => ({
        key,
        title,
        itemType,
        count: items.length,
        sub: `${items.length} 个${itemType === 'voice' ? '声音' : '播客'}`,
        cover: coverUrl(request, items[0]?.cover ?? `lotus:${60 + index}`),
      })),
    };
  });
  server.get('/api/podcast/my/items', request => {
    if (!signedIn(request, 'netease')) return { loggedIn: false, items: [] };
    const collection = collections.find(({ key }) => key === fields(request).key);
    if (!collection) return { loggedIn: true, items: [], error: '没有找到这个合集' };
    // Voices become episodes that can be played at once, the others channels to be opened;
    // `itemType` in the answer tells which.
    const items = collection.items.map(channel =>
      collection.itemType === 'voice'
        ? episodeRecord(request, channel, channel.episodes[0])
        : { ...channelRecord(request, channel), type: 'podcast-radio', artist: channel.djName, radioId: channel.id },
    );
    return { loggedIn: true, itemType: collection.itemType, items };
  });

  // The demo knows its own songs' beats and has nothing to analyse.
  server.get('/api/podcast/dj-beatmap', (request, reply) => {
    const { url, intro } = fields(request);
    const found = tracksOf(url ?? '');
    if (!found) return reply.code(404).send({ ok: false, error: 'NO_SUCH_STREAM' });
    // Without an intro length the map covers all the songs, as no time reaches Infinity.
    const until = Number(intro) || Infinity;
    const map = beatMap(found.tracks, until);
    // Tells the player that the beats stop at this second although the sound goes on.
    const reach = intro ? { partial: true, partialUntilSec: until } : {};
    return { ok: true, map: { ...map, visualBeatCount: map.cameraBeats.length, tempoSource: 'score', ...reach } };
  });
}
