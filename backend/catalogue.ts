// What the five services have: recordings with the ids that each service knows them by, and the records sent for them.
import type { FastifyRequest } from 'fastify';
import { createHash } from 'node:crypto';
import type { Service } from './accounts';
import { arrange } from './arrangement';
import { Chance, hashOf } from './seeded';
import { archiveWords, songbook, words, type Offer, type SongEntry } from './songbook';

export interface Recording extends SongEntry {
  /**
   * The position in recordings. Ids and default tempos are worked out from it, so inserting or
   * moving an entry changes those of all that follow.
   */
  index: number;
  /**
   * Feeds the generator that arranges the song, so the same seed gives the same choices.
   */
  seed: number;
  bpm: number;
  text: string; // words by sections; empty without any
}

const archiveLength = 10_000; // recordings beyond the songbook, for long playlists
/**
 * Counted from the start of recordings, where the songbook stands before the archive.
 */
const searchable = 700; // how many of all the recordings a search can find

const archiveArtists = ['潮汐档案馆', '午后电梯', '白噪乐园', 'Ivory Tramway', '林间广播', 'Kite & Anchor', '玻璃海豚'];
/**
 * Lists are picked from by remainder, so their order and length decide the titles; a changed title
 * also changes the recording's seed.
 */
const firstWords = '银色,迟到的,透明,七月的,无名,会飞的,安静的,失眠的,薄荷,逆光的,旧时,星期天的'.split(',');
const secondWords = '车站,海岸线,信号,花园,电影院,雨季,屋顶,河流,邮筒,月台,风筝,唱片,图书馆,灯笼,候鸟'.split(',');
const archiveScenes = 'sea garden city ribbons ridges aurora orbit lotus dunes fireworks'.split(' ');
const archiveStyles = ['pop', 'house', 'lofi', 'synthwave', 'folk', 'ballad'] as const;

function archiveEntry(number: number): SongEntry {
  // A generator of its own for each number, so an entry doesn't depend on which others were made
  // before it.
  const chance = new Chance(number * 7919 + 11);
  // Twelve first words and fifteen second ones make 180 titles before they repeat with a number.
  // Entry 200 is in round 1 at place 20, which picks 薄荷 and 海岸线 and gives "薄荷海岸线 No.2".
  const round = Math.floor(number / (firstWords.length * secondWords.length));
  const place = number % (firstWords.length * secondWords.length);
  const name = firstWords[place % firstWords.length] + secondWords[Math.floor(place / firstWords.length)];
  // Twelve entries in a row share a volume. Artist and cover follow from the volume and not from
  // the entry, so an album has one of each: entries 192 to 203 are Vol.17 by Ivory Tramway.
  const volume = Math.floor(number / 12) + 1;
  // Everything in the archive is on netease, and the other services have a share by divisibility:
  // entry 200 is also on qq, spotify and qishui, but not on kugou.
  const on: SongEntry['on'] = { netease: 'free' };
  if (number % 2 === 0) on.qq = 'free';
  if (number % 3 === 0) on.kugou = 'free';
  if (number % 4 === 0) on.spotify = 'free';
  if (number % 5 === 0) on.qishui = 'free';
  return {
    title: round ? `${name} No.${round + 1}` : name,
    artist: archiveArtists[volume % archiveArtists.length],
    album: `潮汐档案 Vol.${volume}`,
    cover: `${archiveScenes[volume % archiveScenes.length]}:${100 + (volume % 40)}`,
    style: chance.pick(archiveStyles),
    words: 'archive',
    on,
  };
}

/**
 * Beats per minute. Unless an entry brings its own, its index moves this by -4 to 4, so pop runs
 * from 112 to 120.
 */
const tempos = { ballad: 76, folk: 94, lofi: 78, synthwave: 108, house: 124, pop: 116, drift: 70 };

/**
 * Movements of a suite are seeded by their album alone, so they are arranged alike and can be cut
 * from one piece. Entries without words get an empty text, which arrange takes as instrumental.
 */
export const recordings: Recording[] = [
  ...songbook,
  ...Array.from({ length: archiveLength }, (_, number) => archiveEntry(number)),
].map((entry, index) => ({
  ...entry,
  index,
  seed: hashOf(entry.suite ? `${entry.album}` : `${entry.title}|${entry.artist}|${entry.album}`),
  bpm: entry.bpm ?? tempos[entry.style] + (index % 9) - 4,
  text: entry.words === 'archive' ? archiveWords(index) : (words[entry.words ?? ''] ?? ''),
}));
export const archive = recordings.slice(songbook.length);

/**
 * The first match counts, and part of the artist's name is enough. The assertion hides a miss: a
 * title that isn't there gives undefined, so callers must name one that is.
 */
export const byTitle = (title: string, artist = '') =>
  recordings.find(entry => entry.title === title && entry.artist.includes(artist))!;

// Ids look the way each service's do. Songs, albums and artists are numbered apart.
const digest = (text: string) => createHash('md5').update(text).digest('hex');
/**
 * The 128 bits of the hash are too many for an ordinary number, hence BigInt. Zeros in front keep
 * the length fixed.
 */
const digits = (text: string, length: number) =>
  (BigInt('0x' + digest(text)) % 10n ** BigInt(length)).toString().padStart(length, '0');
/**
 * The signs that base64 has besides letters and digits become x, so an id can stand in an address
 * unescaped.
 */
const letters = (text: string, length: number) =>
  createHash('sha256').update(text).digest('base64').replace(/[+/=]/g, 'x').slice(0, length);

/**
 * Must give the same id for the same key every time, since the maps below are filled with it and
 * requests are looked up by it. A song's key is its index, an album's is albumKey, an artist's is
 * the name. The kind is hashed along, so an artist and an album of the same name differ. Netease
 * songs are counted instead: index 10 becomes 1800000370.
 */
export function idOf(service: Service, kind: 'song' | 'album' | 'artist' | 'playlist', key: string | number): string {
  const text = `${kind} ${key}`;
  if (service === 'netease') return kind === 'song' ? String(1_800_000_000 + Number(key) * 37) : '3' + digits(text, 8);
  if (service === 'qq') return kind === 'playlist' ? '7' + digits(text, 9) : '00' + letters(text, 12);
  if (service === 'kugou') return kind === 'song' ? digest(text) : '4' + digits(text, 7);
  if (service === 'qishui') return '7' + digits(text, 18);
  return letters(text, 22);
}
/**
 * QQ songs have this number beside the id made of letters, and findSong accepts either. Index 10
 * gives 230000410.
 */
export const qqNumber = (recording: Recording) => 230_000_000 + recording.index * 41;

/**
 * The cover is part of the key, so two albums that merely share a title stay apart.
 */
const albumKey = (recording: Recording) => `${recording.album}|${recording.cover}`;
export const artistNames = (recording: Recording) => recording.artist.split('/').filter(Boolean);

// Everything by every id that a request may name it with.
const songIds = new Map<string, Recording>();
const albums = new Map<string, Recording[]>();
const artists = new Map<string, { name: string; songs: Recording[] }>();
/**
 * Returns the list or record kept under the key, making and storing it first if there is none, so
 * callers can push straight into the result.
 */
const collect = <Value>(map: Map<string, Value>, key: string, fresh: () => Value) => {
  const known = map.get(key) ?? fresh();
  map.set(key, known);
  return known;
};
for (const recording of recordings) {
  // A recording is entered only for the services that have it; elsewhere its id finds nothing.
  for (const service of Object.keys(recording.on) as Service[]) {
    songIds.set(`${service} ${idOf(service, 'song', recording.index)}`, recording);
    if (service === 'qq') songIds.set(`qq ${qqNumber(recording)}`, recording);
    // Everything beyond this point can be found by its song id alone. Albums and artists list only
    // what a search could find too, in the order of the catalogue.
    if (recording.index >= searchable) continue;
    if (recording.album) {
      collect(albums, `${service} ${idOf(service, 'album', albumKey(recording))}`, () => []).push(recording);
    }
    for (const name of artistNames(recording)) {
      const key = `${service} ${idOf(service, 'artist', name)}`;
      collect(artists, key, () => ({ name, songs: [] })).songs.push(recording);
    }
  }
}

/**
 * The id goes through a template, so a number and its text find the same song. Kugou's hashes are
 * stored in small letters and may arrive in capitals.
 */
export const findSong = (service: Service, id: unknown) =>
  songIds.get(`${service} ${service === 'kugou' ? String(id).toLowerCase() : id}`);
export const findAlbum = (service: Service, id: unknown) => albums.get(`${service} ${id}`);
export const findArtist = (service: Service, id: unknown) => artists.get(`${service} ${id}`);

/**
 * In milliseconds. The first call works out the whole arrangement, and later ones find it stored
 * by index.
 */
export const durationOf = (recording: Recording) => Math.round(arrange(recording).seconds * 1000);

export const originOf = (request: FastifyRequest) => `${request.protocol}://${request.host}`;
/**
 * A cover such as "lotus:117" becomes lotus-117.jpg; without a cover the text stays empty instead
 * of pointing at a picture.
 */
export const coverUrl = (request: FastifyRequest, cover: string) =>
  cover && `${originOf(request)}/media/covers/${cover.replace(':', '-')}.jpg`;
/**
 * The same name gets the same one of a thousand portraits.
 */
export const avatarUrl = (request: FastifyRequest, name: string) =>
  coverUrl(request, `portrait:${hashOf(name) % 1000}`);

// What a list says of a song, with the identifiers of this service and no other's.
export function toSong(request: FastifyRequest, recording: Recording, service: Service) {
  const id = idOf(service, 'song', recording.index);
  const album = recording.album ? idOf(service, 'album', albumKey(recording)) : undefined;
  // Artists of a nameless recording go without an id, so the page gets nothing to open them with.
  const people: { name: string; id?: string }[] = artistNames(recording).map(name =>
    recording.nameless ? { name } : { name, id: idOf(service, 'artist', name) },
  );
  // A recording that isn't on this service is described as if it were free there.
  const offer: Offer = recording.on[service] ?? 'free';
  // A vip or paid song still counts as playable and is only marked by its fee. A song that needs a
  // login is unplayable in QQ's records alone. A condition that fails spreads false, which adds no
  // field.
  const song = {
    provider: service,
    id,
    name: recording.title,
    artist: artistNames(recording).join(' / '),
    artists: people as { name: string; id?: string; mid?: string }[],
    album: recording.album ?? '',
    cover: coverUrl(request, recording.cover ?? ''),
    duration: durationOf(recording),
    playable: offer !== 'provider_limited' && !(service === 'qq' && offer === 'login_required'),
    popularity: Math.max(8, 96 - (recording.index % 89)),
    ...(offer === 'vip' && { fee: 1, vipRequired: true }),
    ...(offer === 'paid_required' && { fee: 4 }),
  };
  // Netease song ids go out as numbers, and findSong turns them back into the same text.
  if (service === 'netease') return { ...song, id: Number(id), albumId: album, artistId: people[0]?.id };
  if (service === 'qq') {
    // QQ's id is the plain number here, while the one made of letters moves to mid, for the
    // artists as well.
    return {
      ...song,
      id: String(qqNumber(recording)),
      qqId: qqNumber(recording),
      mid: id,
      mediaMid: letters(`media ${recording.index}`, 14),
      albumMid: album,
      artistMid: people[0]?.id,
      artists: people.map(({ name, id: mid }) => ({ name, mid })),
    };
  }
  if (service === 'kugou') {
    const audio = digits(`kugou audio ${recording.index}`, 9);
    // Derived from the song's own hash, so the three stay the same from one request to the next.
    const qualities = { hqHash: digest(id + 'hq'), sqHash: digest(id + 'sq'), resHash: digest(id + 'res') };
    return { ...song, hash: id, albumId: album, albumAudioId: audio, mixSongId: audio, ...qualities };
  }
  if (service === 'qishui') return { ...song, providerSongId: id, trackId: id, albumId: album };
  return { ...song, spotifyId: id, spotifyUri: `spotify:track:${id}`, albumId: album };
}
export type SongRecord = ReturnType<typeof toSong>;

// The recordings that a service finds for a text: every word must stand in the title, the artists or the album.
export function searchRecordings(service: Service, text: string): Recording[] {
  const wanted = text.toLowerCase().split(/\s+/).filter(Boolean);
  // Without this a blank search would find everything, as every holds for an empty list.
  if (!wanted.length) return [];
  const whole = text.trim().toLowerCase();
  // The whole title comes first, then titles that begin with the text, then those that contain it,
  // and last the matches by artist, album or scattered words. Sorting is stable, so equals stay in
  // the order of the catalogue.
  const rank = ({ title }: Recording) => {
    const name = title.toLowerCase();
    return name === whole ? 0 : name.startsWith(whole) ? 1 : name.includes(whole) ? 2 : 3;
  };
  return recordings
    .slice(0, searchable)
    .filter(entry => entry.on[service])
    .filter(entry => {
      // The fields are joined by blanks and a wanted word holds none, so no word can match across
      // the border between two fields.
      const all = `${entry.title} ${entry.artist} ${entry.album ?? ''}`.toLowerCase();
      return wanted.every(word => all.includes(word));
    })
    .sort((one, other) => rank(one) - rank(other));
}
