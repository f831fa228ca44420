// What listeners keep: liked songs and playlists on each service. Lives in memory.
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { accountOf, loginRequired, prefixOf, services, signedIn, type Service } from './accounts';
import { archive, byTitle, coverUrl, findSong, idOf, recordings, toSong, type Recording } from './catalogue';

/**
 * One list serves every account of its service; what differs by account is worked out in
 * playlistsOf and recordOf.
 */
interface Playlist {
  /**
   * Kept as text even for NetEase, where recordOf sends a number.
   */
  id: string;
  service: Service;
  name: string;
  cover: string;
  creator: string; // empty for the listener's own
  /**
   * A function, so that a list of liked songs can be read from the current likes at each call.
   */
  songs: () => Recording[];
  /**
   * addSong refuses these.
   */
  virtual?: boolean;
  /**
   * 5 makes addSong write to the liked set in place of the list.
   */
  specialType?: number;
  // What goes wrong with it
  trouble?: 'second-page' | 'some-missing' | 'warning' | 'SCOPE' | 'AUTH_REQUIRED';
  listed: boolean; // among the listener's playlists; others are only found by discovery
}

/**
 * The first likes on each service, as far as it has the song. The last title here counts as the
 * latest like.
 */
const songbookTitles = '月光港,晚风来信,霓虹慢车,种花的人,Paper Boats,Glass Elevator,Slow Light,夜明けの駅'.split(',');

// ---- Liked songs, the latest first ----

const liked = Object.fromEntries(
  services.map(service => [
    service,
    new Set(songbookTitles.map(title => byTitle(title).index).filter(index => recordings[index].on[service])),
  ]),
) as Record<Service, Set<number>>;
/**
 * A Set keeps the order of insertion, so reversing a copy puts the latest first. Liking a song
 * again doesn't move it; unliking it first does.
 */
export const likedSongs = (service: Service) => [...liked[service]].reverse().map(index => recordings[index]);

// ---- Playlists ----

const playlists: Playlist[] = [];

/**
 * Drops songs that the service doesn't have and appends the list to playlists. The id comes from
 * the name, so a second list of the same name on a service needs its own id in rest.
 */
function addPlaylist(service: Service, name: string, songs: Recording[], rest: Partial<Playlist> = {}) {
  const held = songs.filter(recording => recording.on[service]);
  // The default cover follows from the number of lists so far: with 7 there, 7 % 6 = 1 and 50 + 7
  // give 'aurora:57'. Adding a list earlier in the module therefore changes later default covers.
  // rest is spread last and wins over any default.
  const playlist: Playlist = {
    id: idOf(service, 'playlist', name),
    service,
    name,
    cover: `${['lotus', 'aurora', 'garden', 'sea', 'orbit', 'ribbons'][playlists.length % 6]}:${50 + (playlists.length % 30)}`,
    creator: '',
    // Returns the same array at every call, which is what lets addSong's unshift last. Filtering
    // in here would lose added songs.
    songs: () => held,
    listed: true,
    ...rest,
  };
  playlists.push(playlist);
  return playlist;
}

/**
 * Relies on the archive being the tail of recordings.
 */
const written = recordings.slice(0, recordings.length - archive.length);
/**
 * Past the end of the archive this gives fewer songs or none, without an error.
 */
const from = (start: number, count: number) => archive.slice(start, start + count);
/**
 * Filters before it cuts, so the count is reached whenever the service has enough songs. Songs
 * that aren't free count too.
 */
const onService = (service: Service, count: number) => archive.filter(entry => entry.on[service]).slice(0, count);

// The empty list is only a placeholder: songs in rest replaces it with a live view of the likes.
addPlaylist('netease', '我喜欢的音乐', [], { songs: () => likedSongs('netease'), specialType: 5, cover: 'sea:4' });
addPlaylist('netease', '夜航四百首', [...written.slice(6, 18), ...from(0, 400)], { cover: 'sea:11' });
addPlaylist('netease', '写给海的歌', [...written.slice(0, 21)], { cover: 'sea:21' });
addPlaylist(
  'netease',
  '四季回环 · 不间断',
  written.filter(({ suite }) => suite),
  { cover: 'orbit:8' },
);
addPlaylist('netease', '通勤四十八首', from(40, 48));
addPlaylist('netease', '九十七个黄昏', from(90, 97), { cover: 'dunes:7' });
addPlaylist('netease', '单曲循环', [byTitle('种花的人')], { cover: 'garden:4' });
addPlaylist('netease', '还没开始的歌单', []);
// The same run three times over, so a song occurs more than once in one list and a song's id can't
// serve as a key for its row.
addPlaylist('netease', '重复的一天', [...from(3, 30), ...from(3, 30), ...from(3, 30)]);
addPlaylist('netease', '听歌排行', from(200, 100), { virtual: true });
addPlaylist(
  'netease',
  '会员与版权',
  written.filter(({ on }) => on.netease && on.netease !== 'free'),
  { cover: 'ribbons:4' },
);
addPlaylist('netease', '潮汐档案全集', archive, { creator: '潮汐档案馆', cover: 'ridges:2' });
addPlaylist('netease', '霓虹下的雨', from(300, 60), { creator: '北岸电台', cover: 'city:2' });
// With the default page of 48 the first page loads, and the request at offset 48 fails.
addPlaylist('netease', '只有第一页', from(400, 120), { creator: '断章', trouble: 'second-page' });
addPlaylist('netease', '缺了几首', from(500, 20), { creator: '断章', trouble: 'some-missing' });
addPlaylist('netease', '正在整理', [], { creator: '断章', trouble: 'warning' });
/**
 * Unlisted, so they reach a listener's playlists only after collectPlaylist. The runs start 45
 * apart and are 40 long (60 to 99, 105 to 144), so no two lists share a song.
 */
const shownByDiscovery = [
  '花开的声音',
  '深夜便利店',
  '骑车去海边',
  '雨天不出门',
  '雪地脚印',
  '星际慢递',
  '第一缕光',
  '纸灯笼',
].map((name, index) =>
  addPlaylist('netease', name, from(60 + index * 45, 40), { creator: '沃澜编辑部', listed: false }),
);

addPlaylist('qq', '我喜欢', [], { songs: () => likedSongs('qq'), virtual: true, cover: 'garden:4' });
addPlaylist('qq', '青柠味的夜晚', onService('qq', 130), { id: '7000000001', cover: 'lotus:12' });
addPlaylist('qq', '月光港的所有版本', written.slice(0, 6), { cover: 'sea:4' });
addPlaylist('kugou', '我喜欢', [], { songs: () => likedSongs('kugou'), cover: 'city:2' });
addPlaylist('kugou', '山谷回声', onService('kugou', 120), { cover: 'ridges:6' });
addPlaylist('qishui', '我喜欢的音乐', [], { songs: () => likedSongs('qishui'), cover: 'fireworks:3' });
// The same id as a QQ list, so a lookup by id alone would find the wrong one.
addPlaylist('qishui', '气泡与海盐', onService('qishui', 110), { id: '7000000001', cover: 'fireworks:8' });
addPlaylist('qishui', '编辑的收藏', onService('qishui', 30), { creator: '汽水编辑', cover: 'aurora:5' });
addPlaylist('spotify', 'Liked Songs', [], { id: 'spotify-liked', songs: () => likedSongs('spotify'), virtual: true });
addPlaylist('spotify', 'Northern Windows', onService('spotify', 140), { cover: 'aurora:9' });
// Only adding a song runs into this trouble and the next one; their tracks are read as usual.
addPlaylist('spotify', 'Read Only', onService('spotify', 12), { trouble: 'SCOPE' });
addPlaylist('spotify', 'Expired Session', onService('spotify', 12), { trouble: 'AUTH_REQUIRED' });
addPlaylist('spotify', 'Borrowed Mornings', onService('spotify', 25), { creator: 'Kite & Anchor', cover: 'dunes:12' });

// An account that has kept everything it ever met.
const hoard = Array.from({ length: 260 }, (_, index) =>
  addPlaylist('netease', `第 ${index + 1} 个收藏`, from(index * 9, 12 + (index % 30)), {
    creator: index % 3 ? '路过的人' : '',
    listed: false,
  }),
);

/**
 * Makes the record that the player gets. The count is taken from the songs as they are now. An
 * empty creator is shown as the account's nickname, and a filled one marks the list as subscribed.
 */
function recordOf(request: FastifyRequest, playlist: Playlist) {
  const { id, name, creator, virtual = false, specialType, service } = playlist;
  // The play count is derived from the name and so stays the same between requests: 1,234,567 %
  // 900,000 + 100 = 334,667. It asks for a NetEase id on every service because that one is used as
  // a number.
  return {
    id: service === 'netease' ? Number(id) : id,
    name,
    cover: coverUrl(request, playlist.cover),
    trackCount: playlist.songs().length,
    playCount: (Number(idOf('netease', 'playlist', name)) % 900_000) + 100,
    creator: creator || (accountOf(request, service)?.traits.nickname ?? ''),
    subscribed: Boolean(creator),
    virtual,
    specialType,
    ...(service === 'spotify' && { spotifyUri: `spotify:playlist:${id}` }),
  };
}
/**
 * Goes by the fixed eight and not by listed, so a list that was collected still appears here.
 */
export const discoveredPlaylists = (request: FastifyRequest) =>
  shownByDiscovery.map(playlist => recordOf(request, playlist));

// 'newcomer', 'collector' and 'hoarder' are accounts to choose at sign-in.
function playlistsOf(request: FastifyRequest, service: Service): Playlist[] {
  const traits = accountOf(request, service)?.traits ?? {};
  if (traits.newcomer) return [];
  const own = playlists.filter(playlist => playlist.service === service && playlist.listed);
  // Leaves the lists of others, which have a creator, and hides the listener's own.
  if (traits.collector) return own.filter(({ creator }) => creator);
  // The hoard isn't listed, so other accounts don't see it here, though findPlaylist finds its
  // lists for anyone.
  return traits.hoarder && service === 'netease' ? [...own, ...hoard] : own;
}

/**
 * The fallback is for a missing or empty value only. Text such as 'abc' becomes 0 and is then
 * raised to least, so a bad limit gives 1 and not 48. '2.9' gives 2, and '-5' with least 0 gives
 * 0.
 */
const numberIn = (value: string | undefined, least: number, fallback: number) =>
  Math.max(least, Math.floor(Number(value || fallback)) || 0);
/**
 * Ids arrive as numbers or text, so both are compared as text. The service belongs to the key,
 * since two services share an id.
 */
const findPlaylist = (service: Service, id: unknown) =>
  playlists.find(playlist => playlist.service === service && playlist.id === String(id));

/**
 * Builds the regular page first; the troubles then change or add to it.
 */
function tracksPage(request: FastifyRequest, service: Service) {
  const query = request.query as Record<string, string | undefined>;
  const playlist = findPlaylist(service, query.id);
  if (!playlist) return { tracks: [], total: 0, hasMore: false, error: 'PLAYLIST_NOT_FOUND', message: '歌单不见了' };
  const offset = numberIn(query.offset, 0, 0);
  const limit = Math.min(500, numberIn(query.limit, 1, 48));
  const songs = playlist.songs();
  // Of 120 songs, offset 48 and limit 48 give nextOffset 96 with more to come; offset 96 gives 120
  // and no more. An offset past the end gives no tracks.
  const page = {
    playlist: recordOf(request, playlist),
    total: songs.length,
    nextOffset: Math.min(songs.length, offset + limit),
    hasMore: offset + limit < songs.length,
    tracks: songs.slice(offset, offset + limit).map(recording => toSong(request, recording, service)),
  };
  // nextOffset stays where it was and hasMore stays true, so a player that tries again asks for
  // the same page.
  if (playlist.trouble === 'second-page' && offset > 0) {
    return {
      ...page,
      tracks: [],
      nextOffset: offset,
      hasMore: true,
      error: 'UPSTREAM_FAILED',
      message: '后面的歌曲暂时读不到',
    };
  }
  // The tracks that were read come along with the error, so an error here doesn't mean an empty
  // page.
  if (playlist.trouble === 'some-missing') return { ...page, error: 'PARTIAL', message: '有几首歌曲暂时读不到' };
  if (playlist.trouble === 'warning') return { ...page, warning: '歌单正在整理，稍后再来' };
  return page;
}

type Body = Record<string, unknown>;

function createPlaylist(request: FastifyRequest, service: Service) {
  if (!signedIn(request, service)) return loginRequired;
  // Trimmed, then cut to 40 characters, so a name of blanks alone is refused below and a long one
  // is shortened without a word.
  const name = String((request.body as Body)?.name ?? '')
    .trim()
    .slice(0, 40);
  if (!name) return { success: false, error: 'NAME_REQUIRED', message: '给歌单起个名字吧' };
  // Held by the closure below, so this one array lasts and takes the songs added later.
  const songs: Recording[] = [];
  // The number of lists goes into the id, so two lists of the same name don't get the same one.
  // Lists are never removed from playlists, so the number doesn't come back.
  const id = idOf(service, 'playlist', `${name} ${playlists.length}`);
  const playlist = addPlaylist(service, name, [], { id, songs: () => songs });
  return { success: true, playlist: recordOf(request, playlist) };
}

function addSong(request: FastifyRequest, service: Service) {
  if (!signedIn(request, service)) return loginRequired;
  const { pid, id } = (request.body ?? {}) as Body;
  const playlist = findPlaylist(service, pid);
  const recording = findSong(service, id);
  // A creator marks somebody else's list. An unknown list gets the same answer.
  if (!playlist || playlist.creator || playlist.virtual) return { success: false, message: '这个歌单不能添加歌曲' };
  if (playlist.trouble === 'SCOPE') return { success: false, error: 'INSUFFICIENT_SCOPE' };
  if (playlist.trouble === 'AUTH_REQUIRED') return { success: false, error: 'AUTH_REQUIRED' };
  if (!recording) return { success: false, message: '这个服务里没有这首歌' };
  // Compares the objects themselves, which works because lists hold entries of recordings and no
  // copies.
  if (playlist.songs().includes(recording)) return { success: false, message: '歌曲已存在' };
  // likedSongs builds a new array at each call, so an unshift on it would be lost; the like goes
  // into the set that it reads from.
  if (playlist.specialType === 5) liked[service].add(recording.index);
  else playlist.songs().unshift(recording);
  return { success: true };
}

function collectPlaylist(request: FastifyRequest, service: Service) {
  if (!signedIn(request, service)) return loginRequired;
  const { id, subscribed, collected } = (request.body ?? {}) as Body;
  const playlist = findPlaylist(service, id);
  // The listener's own lists have no creator and are refused like unknown ones.
  if (!playlist?.creator) return { success: false, error: 'PLAYLIST_NOT_FOUND', message: '这个歌单不能收藏' };
  // With ??, a subscribed of false counts and isn't passed over for collected. The flag sits on
  // the shared list, so it changes for every account of the service. The list itself stays and can
  // be collected again.
  playlist.listed = Boolean(subscribed ?? collected);
  return { success: true };
}

export function libraryRoutes(server: FastifyInstance) {
  // Fastify's own limit is 1 MiB, and a larger body would be turned down before the handler runs.
  const large = { bodyLimit: 4 * 1024 * 1024 }; // songs may carry the listener's own cover
  for (const service of services) {
    const prefix = prefixOf(service);
    server.get(`${prefix}/user/playlists`, request => {
      // Keeps the shape of a page, so a reader of playlists finds an empty list.
      if (!signedIn(request, service)) return { ...loginRequired, playlists: [], total: 0, hasMore: false };
      const all = playlistsOf(request, service);
      const { limit, offset } = request.query as Record<string, string | undefined>;
      const start = numberIn(offset, 0, 0);
      // Without a limit the page runs to the end. With 21 lists, offset 20 and limit 48, end is
      // 68, so nextOffset is held at 21 and hasMore is false.
      const end = limit ? start + numberIn(limit, 1, 48) : all.length;
      const page = all.slice(start, end).map(playlist => recordOf(request, playlist));
      return { playlists: page, total: all.length, nextOffset: Math.min(end, all.length), hasMore: end < all.length };
    });
    server.get(`${prefix}/playlist/tracks`, request => tracksPage(request, service));
    // QQ stops here: a route for every service has to stand above this line, and the ones that
    // write or check likes below it.
    if (service === 'qq') continue;

    server.post(`${prefix}/playlist/add-song`, large, request => addSong(request, service));
    server.get(`${prefix}/song/like/check`, request => {
      const { ids, hashes } = request.query as Record<string, string | undefined>;
      // Hashes win over ids when both are given. What comes after the first 200 is left out of the
      // answer.
      const wanted = (hashes ?? ids ?? '').split(',').filter(Boolean).slice(0, 200);
      if (!signedIn(request, service)) return { liked: {} };
      // Indexes start at 0, so -1 is never in the set and an unknown song counts as not liked.
      const marks = wanted.map(id => [id, liked[service].has(findSong(service, id)?.index ?? -1)]);
      // Qishui only knows the likes that it has read so far.
      return { liked: Object.fromEntries(marks), ...(service === 'qishui' && { complete: false }) };
    });
    server.post(`${prefix}/song/like`, large, request => {
      if (!signedIn(request, service)) return loginRequired;
      const { id, like } = (request.body ?? {}) as Body;
      const recording = findSong(service, id);
      if (!recording) return { success: false, message: '这个服务里没有这首歌' };
      // Liking twice or removing what isn't there changes nothing and still succeeds. The liked
      // playlists read this same set and show the change at their next request.
      if (like) liked[service].add(recording.index);
      else liked[service].delete(recording.index);
      return { success: true, liked: Boolean(like) };
    });
  }
  for (const service of ['netease', 'spotify'] as const) {
    server.post(`${prefixOf(service)}/playlist/create`, request => createPlaylist(request, service));
  }
  server.post('/api/playlist/subscribe', request => collectPlaylist(request, 'netease'));
  server.post('/api/qishui/playlist/collect', request => collectPlaylist(request, 'qishui'));
  server.post('/api/spotify/playlist/collect', request => collectPlaylist(request, 'spotify'));
}
