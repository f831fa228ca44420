// Albums, artists and what people write below a song.
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { loginRequired, prefixOf, signedIn, type Service } from './accounts';
import { avatarUrl, findAlbum, findArtist, findSong, toSong } from './catalogue';
import { Chance } from './seeded';

/**
 * Values as they were posted or queried, not yet checked, so text is made with String before use.
 */
type Fields = Record<string, unknown>;

/**
 * QQ albums are found by mid, those of the other services by id. An unknown album still answers
 * with an empty songs list.
 */
function albumDetail(request: FastifyRequest, service: Service) {
  const { id, mid, limit } = request.query as Record<string, string | undefined>;
  // A limit that is absent, zero or not a number becomes 120.
  const songs = findAlbum(service, service === 'qq' ? mid : id)?.slice(0, Number(limit) || 120);
  if (!songs) return { provider: service, error: 'ALBUM_NOT_FOUND', songs: [] };
  const records = songs.map(recording => toSong(request, recording, service));
  // The album has no record of its own here: name, artist and cover are those of its first song.
  // An album that is found must therefore have at least one.
  const { album: name, artist, cover } = records[0];
  // The key goes back under two names, and QQ's pair differs from that of the others.
  const key = service === 'qq' ? { albumMid: mid, mid } : { albumId: id, id };
  return { provider: service, album: { name, artist, cover, ...key }, songs: records };
}

/**
 * From the artist's name in the catalogue to the one shown on the artist page. The avatar is still
 * asked for under the catalogue's name.
 */
const renamed: Record<string, string> = { 很长很长很长的名字乐队与他们在全国各地巡演时认识的朋友们: '短短' };

function artistDetail(request: FastifyRequest, service: Service) {
  const { id, mid, limit } = request.query as Record<string, string | undefined>;
  const artist = findArtist(service, service === 'qq' ? mid : id);
  if (!artist) return { error: 'ARTIST_NOT_FOUND', songs: [] };
  return {
    artist: { name: renamed[artist.name] ?? artist.name, avatar: avatarUrl(request, artist.name) },
    songs: artist.songs.slice(0, Number(limit) || 36).map(recording => toSong(request, recording, service)),
  };
}

/**
 * Only content is certain to be filled. The fourth generated comment has an empty user and neither
 * likes nor time.
 */
interface Comment {
  user: { nickname?: string; avatar?: string };
  likedCount?: number;
  time?: number;
  content: string;
}

const people = '迟到的云,一只橘猫,夜里三点的便利店,Ida Wren,不会游泳的鱼,山脚下的邮差,薄荷糖,月台上的人'.split(',');
const remarks = [
  '第一次听是在末班车上，窗外下着雨，刚好唱到副歌。',
  '前奏一响，整个房间都变成了海边。',
  '循环到第七遍，终于听懂了最后一句。',
  '把这首歌送给今天没有人说晚安的你。',
  '鼓进来的那一刻，鸡皮疙瘩都起来了。',
  'Found this by accident, stayed for the whole album.',
  '外婆的花园里也有这样的晚风。',
  '耳机里的雪，一直下到春天。',
  '如果歌有颜色，这首是傍晚六点半的橙色。',
  '听完以后，给很久没联系的朋友发了消息。',
];
/**
 * Comments by service and song id, newest first, at most 50 a song. Kept in memory and shared by
 * all listeners.
 */
const posted = new Map<string, Comment[]>();

/**
 * Joins what postComment has stored with comments generated from the song's index. The stored ones
 * come first, and both count towards the limit, 18 by default.
 */
function commentsOn(request: FastifyRequest, service: Service) {
  const { id, mid, limit } = request.query as Record<string, string | undefined>;
  // Has to be spelt as in postComment, or posted comments would not be found again. A mid wins
  // over an id when both are given.
  const key = `${service} ${mid || id}`;
  // A song that isn't found counts as index 0 and gets that song's generated comments, not an
  // error.
  const index = findSong(service, mid || id)?.index ?? 0;
  const chance = new Chance(index + 5);
  // Every seventh song has none yet.
  const count = index % 7 === 6 ? 0 : chance.whole(5, 40);
  const comments: Comment[] = Array.from({ length: count }, (_, place) => {
    const nickname = chance.pick(people);
    // Steps of 3 through ten remarks meet all ten before one returns. Index 2 gives remarks 2, 5,
    // 8, then 11 % 10 = 1.
    const content = remarks[(index + place * 3) % remarks.length];
    if (place === 3) return { user: {}, content };
    // Months count from 0, so 2 is March. Place 0 falls on 5 March; place 4 with a draw of 2.5
    // lies ten days earlier, on 23 February. Each comment draws anew, so the times needn't fall
    // steadily down the list.
    const time = Date.UTC(2026, 2, 5) - place * chance.between(1, 9) * 86_400_000;
    // Likes shrink with the place: a draw of 0.5 gives 1000 at place 0 and 200 at place 4.
    return {
      user: { nickname, avatar: avatarUrl(request, nickname) },
      likedCount: Math.round((2000 * chance.next()) / (place + 1)),
      time: Math.round(time),
      content,
    };
  });
  return { comments: [...(posted.get(key) ?? []), ...comments].slice(0, Number(limit) || 18) };
}

function postComment(request: FastifyRequest, service: Service) {
  if (!signedIn(request, service)) return loginRequired;
  const { id, content: text } = (request.body ?? {}) as Fields;
  // Trimmed before it is measured, so blanks alone count as empty. The length is in UTF-16 units,
  // in which many emoji take two.
  const content = String(text ?? '').trim();
  if (!content || content.length > 280) return { success: false, error: 'BAD_LENGTH', message: '评论要在 280 字以内' };
  // A way to bring about a refusal by hand: any comment with this word gets it.
  if (content.includes('广告')) return { success: false, error: 'REFUSED', message: '评论没有通过审核' };
  const key = `${service} ${id}`;
  const comment = {
    user: { nickname: '我', avatar: avatarUrl(request, '我') },
    likedCount: 0,
    time: Date.now(),
    content,
  };
  // Stores a new list with the latest in front; the 51st comment pushes out the oldest.
  posted.set(key, [comment, ...(posted.get(key) ?? [])].slice(0, 50));
  return { success: true, created: true };
}

/**
 * Entries read 'service id', so equal ids on two services stay apart. check and collect must build
 * them alike.
 */
const collectedAlbums = new Set<string>();

export function detailRoutes(server: FastifyInstance) {
  for (const service of ['netease', 'qq', 'spotify'] as const) {
    server.get(`${prefixOf(service)}/album/detail`, request => albumDetail(request, service));
  }
  for (const service of ['netease', 'qq'] as const) {
    server.get(`${prefixOf(service)}/artist/detail`, request => artistDetail(request, service));
  }
  for (const service of ['netease', 'qq', 'qishui'] as const) {
    server.get(`${prefixOf(service)}/song/comments`, request => commentsOn(request, service));
  }
  for (const service of ['netease', 'qishui'] as const) {
    server.post(`${prefixOf(service)}/song/comments`, request => postComment(request, service));
  }

  // Makes a handler that answers under the field name its service uses. With 7 collected, ids=7,8
  // gives { subscribed: { 7: true, 8: false } }; no ids give an empty record. It asks for no
  // sign-in.
  const check = (service: Service, field: string) => (request: FastifyRequest) => {
    const ids = String((request.query as Fields).ids ?? '')
      .split(',')
      .filter(Boolean);
    return { [field]: Object.fromEntries(ids.map(id => [id, collectedAlbums.has(`${service} ${id}`)])) };
  };
  // The field is the flag in the posted body, and it can differ from the one in check: Spotify
  // posts 'like' and reads 'liked'. A body without the flag removes the album.
  const collect = (service: Service, field: string) => (request: FastifyRequest) => {
    if (!signedIn(request, service)) return loginRequired;
    const body = (request.body ?? {}) as Fields;
    // Comes before the set is touched, so an unknown album is refused for removal too.
    if (!findAlbum(service, body.id)) return { success: false, error: 'ALBUM_NOT_FOUND', message: '没有找到这张专辑' };
    if (body[field]) collectedAlbums.add(`${service} ${body.id}`);
    else collectedAlbums.delete(`${service} ${body.id}`);
    return { success: true };
  };
  server.get('/api/album/subscribe/check', check('netease', 'subscribed'));
  server.post('/api/album/subscribe', collect('netease', 'subscribed'));
  server.get('/api/spotify/album/like/check', check('spotify', 'liked'));
  server.post('/api/spotify/album/like', collect('spotify', 'like'));
  server.post('/api/qishui/album/collect', collect('qishui', 'collected'));
}
