// Who may hear what: answers where a song's stream is, or why there is none.
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { accountOf, membership, prefixOf, services, signedIn, type Service } from './accounts';
import { findSong, idOf, type Recording } from './catalogue';
import { findEpisode } from './podcasts';
import { streamUrl, type Flaw } from './media';
import type { Offer } from './songbook';

type Query = Record<string, string | undefined>;

// Best first, with the bits that a second takes.
const qualities = { jymaster: 4_608_000, hires: 2_304_000, lossless: 1_411_000, exhigh: 320_000, standard: 128_000 };
type Quality = keyof typeof qualities;
/**
 * Relies on the order in which `qualities` is written: index 0 is the best and the last index the
 * plainest. Sorting that object differently would turn the comparisons below round.
 */
const order = Object.keys(qualities) as Quality[];

const refusals: Partial<Record<Offer | 'no-stream', string>> = {
  paid_required: '这首歌需要单独购买',
  login_required: '请先登录这个服务',
  provider_limited: '这个服务只能帮忙找到它',
  copyright_unavailable: '暂时没有版权',
  url_unavailable: '没有找到播放地址',
};
/**
 * `extra` is spread last and may replace the fields before it. A reason without an entry in
 * `refusals` gets an undefined message, which JSON leaves out.
 */
const refuse = (reason: string, extra: object = {}) => ({
  error: reason,
  reason,
  message: refusals[reason as Offer],
  ...extra,
});

// The best quality that the account may hear and the recording has.
function levelFor(request: FastifyRequest, service: Service, offer: Offer, asked: string): Quality {
  const level = membership(request, service);
  const best = offer === 'low' ? 'standard' : level === 'svip' ? 'jymaster' : level === 'vip' ? 'hires' : 'exhigh';
  const wanted = order.includes(asked as Quality) ? (asked as Quality) : 'exhigh';
  // A higher index means a lower quality, so the maximum picks the more modest of the two. Asked
  // for 'lossless' (2) by an account without membership (best 'exhigh', 3), it gives 'exhigh';
  // 'standard' (4) stays 'standard' even for 'svip'.
  return order[Math.max(order.indexOf(wanted), order.indexOf(best))];
}

function answer(request: FastifyRequest, recording: Recording, service: Service, asked = '') {
  const offer = recording.on[service] ?? 'free';
  const account = { loggedIn: signedIn(request, service), vipLevel: membership(request, service) };
  const level = levelFor(request, service, offer, asked);
  // A function, so that an address is only made once the checks below have let the request
  // through.
  const stream = (flaw: Flaw | '' = '', extra: object = {}) => ({
    url: streamUrl(request, [recording], flaw, level),
    level,
    br: qualities[level],
    provider: service,
    source: service,
    ...account,
    ...extra,
  });
  // Refusals that belong to the song come before those that belong to the account, so signing in
  // doesn't change them.
  if (offer in refusals) return refuse(offer, account);
  // Compared with false on purpose: a missing account or an unset trait doesn't count as a missing
  // key.
  if (offer === 'no-key' || accountOf(request, service)?.traits.playbackKeyReady === false) {
    return refuse('login_required', { ...account, missingPlaybackKey: account.loggedIn });
  }
  if (!account.loggedIn && (service === 'qishui' || service === 'spotify')) return refuse('login_required', account);
  if (offer === 'vip') {
    return account.vipLevel === 'none'
      ? stream('preview', { trial: true, vipRequired: true, reason: 'trial_only' })
      : stream();
  }
  // Indexes below that of 'exhigh' are the three better qualities. Asking again for 'exhigh' or
  // less gives a stream that plays.
  if (offer === 'lossless-dead') return stream(order.indexOf(level) < order.indexOf('exhigh') ? 'dead' : '');
  return stream(offer === 'slow' || offer === 'stops' || offer === 'dead' ? offer : '');
}

// Songs that NetEase only has as other copies of the same track: how many of their four copies are broken.
const brokenCopies: Partial<Record<Offer, number>> = { copy: 0, 'second-copy': 1, 'no-copy': 4 };

function answerCopy(request: FastifyRequest, recording: Recording, broken: number, query: Query) {
  const copies = [1, 2, 3, 4].map(copy => `${idOf('netease', 'song', recording.index)}${copy}`);
  // Splitting an empty string gives one empty entry, which the filter drops.
  const tried = (query.excludeIds ?? '').split(',').filter(Boolean);
  // The first copy not yet tried is offered, and its id goes back in the list of tried ones. For
  // 'second-copy' the first answer is dead; asked again with that id excluded, it gives the second
  // copy, which plays.
  const copy = copies.find(id => !tried.includes(id));
  if (!copy) return refuse('url_unavailable', { sourceMatchTriedIds: tried });
  const level = levelFor(request, 'netease', 'copy', query.quality ?? '');
  return {
    url: streamUrl(request, [recording], copies.indexOf(copy) < broken ? 'dead' : '', level),
    level,
    br: qualities[level],
    provider: 'netease',
    loggedIn: signedIn(request, 'netease'),
    vipLevel: membership(request, 'netease'),
    sourceMatch: true,
    resolvedNeteaseId: copy,
    resolvedSongId: copy,
    matchKind: 'same-track',
    matchScore: 96,
    matchedSong: { album: `${recording.album} (再版)` },
    sourceMatchTriedIds: [...tried, copy],
  };
}

const songId: Record<Service, (query: Query) => unknown> = {
  netease: ({ id }) => id,
  qq: ({ mid }) => mid,
  kugou: ({ hash }) => hash,
  qishui: ({ id }) => id,
  // An address such as 'spotify:track:abc' gives 'abc'. Empty values fall through to the next
  // source as well.
  spotify: ({ spotifyId, id, uri }) => spotifyId || id || uri?.split(':').pop(),
};

export function streamRoutes(server: FastifyInstance) {
  for (const service of services) {
    server.get(`${prefixOf(service)}/song/url`, request => {
      const query = request.query as Query;
      const id = songId[service](query);
      // Episodes share NetEase's ids and are looked up before songs.
      const episode = service === 'netease' && findEpisode(id);
      if (episode) {
        if (episode.refusal) return refuse(episode.refusal);
        return {
          url: streamUrl(request, episode.tracks),
          level: 'standard',
          br: qualities.standard,
          provider: service,
        };
      }
      const recording = findSong(service, id);
      if (!recording) return refuse('url_unavailable');
      const broken = service === 'netease' ? brokenCopies[recording.on.netease ?? 'free'] : undefined;
      // Compared with undefined, because 0 broken copies is a valid entry and still needs
      // answerCopy.
      if (broken !== undefined) return answerCopy(request, recording, broken, query);
      const reply = answer(request, recording, service, query.quality);
      // Kugou's answers sign the account in on the page, so they only say so when it is.
      if (service === 'kugou' && 'url' in reply && reply.loggedIn)
        return { ...reply, playbackReady: true, playbackKeyReady: true };
      return reply;
    });
  }
}
