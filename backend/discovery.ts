// What the services suggest: the home screen's daily songs and each service's recommendations.
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { accountOf, membership, signedIn, type Service } from './accounts';
import { archive, byTitle, recordings, toSong, type Recording } from './catalogue';
import { discoveredPlaylists, likedSongs } from './library';
import { popularChannels } from './podcasts';

/**
 * Everything before the archive. This holds only while the archive is the tail of recordings.
 */
const written = recordings.slice(0, recordings.length - archive.length);
/**
 * The 200 are cut before the filter, so fewer may remain.
 */
const playable = (service: Service) =>
  [...written, ...archive.slice(0, 200)].filter(entry => entry.on[service] === 'free');

// Another choice every day, and with `turn` at every refresh.
function todays(service: Service, count: number, turn = 0): Recording[] {
  const songs = playable(service);
  // Whole days since 1970 in UTC, so the choice changes at midnight UTC. A turn counts like one
  // more day.
  const day = Math.floor(Date.now() / 86_400_000) + turn;
  // With 50 songs, day 10 starts at 70 % 50 = 20 and goes on with 23 and 26. The index wraps, so a
  // short list repeats songs; with no playable song the entries would be undefined.
  return Array.from({ length: count }, (_, index) => songs[(day * 7 + index * 3) % songs.length]);
}

const favourites = ['月光港', '霓虹慢车', '夜明けの駅', '种花的人', 'Glass Elevator', '새벽 정원'].map(title =>
  byTitle(title),
);

/**
 * One counter for all listeners and services, moved on only by members' requests.
 */
let refreshes = 0;

function recommend(request: FastifyRequest, service: Service) {
  if (!signedIn(request, service)) {
    const error = service === 'spotify' ? 'SPOTIFY_OAUTH_NOT_CONFIGURED' : 'AUTH_REQUIRED';
    return { songs: [], error, message: '连接账号后才有推荐' };
  }
  const traits = accountOf(request, service)?.traits ?? {};
  // A newcomer's empty list is a proper answer; the stale account gets the same list with an
  // error.
  if (traits.newcomer) return { songs: [] };
  if (traits.stale) return { songs: [], error: 'UPSTREAM_FAILED' };
  const isMember = membership(request, service) !== 'none';
  const limit = Math.min(50, Number((request.query as { limit?: string }).limit) || 12);
  // Members get a new choice at each request, others their latest likes.
  const chosen = isMember ? todays(service, limit, ++refreshes) : likedSongs(service).slice(0, limit);
  // The Set drops repeats, so fewer than limit may come back: 12 playable songs in steps of 3
  // yield only 4.
  const songs = [...new Set(chosen)].map(recording => toSong(request, recording, service));
  if (service === 'qishui') return { songs, fallback: !isMember };
  return service === 'spotify' ? { songs, mode: isMember ? 'personal-top' : 'liked-affinity' } : { songs };
}

export function discoveryRoutes(server: FastifyInstance) {
  server.get('/api/discover/home', request => {
    const loggedIn = signedIn(request, 'netease');
    // A newcomer gets the same empty lists as someone signed out, but still with mode 'member'.
    const isEmpty = !loggedIn || accountOf(request, 'netease')?.traits.newcomer;
    const songs = isEmpty ? [] : [...new Set([...favourites, ...todays('netease', 30)])];
    return {
      loggedIn,
      mode: loggedIn ? 'member' : 'starter',
      dailySongs: songs.map(recording => toSong(request, recording, 'netease')),
      playlists: isEmpty ? [] : discoveredPlaylists(request),
      podcasts: isEmpty ? [] : popularChannels(request, 6),
      updatedAt: Date.now(),
    };
  });
  server.get('/api/qishui/feed', request => recommend(request, 'qishui'));
  server.get('/api/kugou/recommendations', request => recommend(request, 'kugou'));
  server.get('/api/spotify/recommendations', request => recommend(request, 'spotify'));
}
