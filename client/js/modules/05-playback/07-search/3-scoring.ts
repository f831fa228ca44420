// How well a song answers a search, and the merge of the services' answers into one list without copies.

// The one singer whose names are known in every script, for queries in another one than the service's.
const SEARCH_KNOWN_ARTIST = /苏晚舟|蘇晚舟|wanzhou\s*su/;
// A query's words that name a service rather than the music.
const SEARCH_SERVICE_WORDS = ['qq', '网易云', '网易云音乐', '酷狗', '酷狗音乐', '汽水', '汽水音乐', 'spotify'];

const SEARCH_VERSION_MARKERS = {
  acoustic: /\bacoustic\b|不插电|木吉他版/,
  cover: /\bcover\b|翻唱|致敬版/,
  demo: /\bdemo\b|试听版/,
  instrumental: /\binstrumental\b|伴奏|纯音乐/,
  live: /\blive\b|现场|演唱会/,
  remix: /\b(re)?mix\b|混音|重混|dj版|dj\s+version/,
  slowed: /slowed|慢速版/,
  sped: /sped\s*up|加速版|变速版/,
};
const SEARCH_DERIVATIVE_MARKERS = new RegExp(
  [
    '翻唱|cover|伴奏|instrumental|remix|片段|demo|女声|男声|karaoke|抖音版|dj版|合唱版|改编版|超燃|硬曲|剪辑|二创|氛围',
    '浴室|节奏版|进行曲|加速版|慢速版|变速|串烧|tribute|made\\s*famous\\s*by|海盐版',
  ].join('|'),
  'i',
);

interface SearchTokenCoverage {
  total: number;
  matched: number;
  titleMatched: number;
  artistMatched: number;
}

// ---- Texts ----

/** Lower case, without bracketed parts, blanks and punctuation. */
function simpleSearchNorm(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/[(（【[].*?[)）】\]]/gs, '')
    .replace(/[\s·・,，。.!！?？'"“”‘’|\-_/]+/g, '');
}

function searchQueryTokens(text: unknown): string[] {
  const pieces = foldSearchText(text).split(/[\s·・，。,.!?！？"“”‘’()（）【】[\]\-_/]+/);
  const tokens = pieces.map(simpleSearchNorm).filter(token => token && !SEARCH_SERVICE_WORDS.includes(token));
  return [...new Set(tokens)];
}

function foldSearchText(text: unknown): string {
  return String(text ?? '')
    .normalize('NFKC')
    .toLowerCase();
}

/** The kinds of version that the text names, "live+remix"; empty for the studio version. */
function searchVersionSignature(text: unknown): string {
  const folded = foldSearchText(text);
  const kinds = Object.entries(SEARCH_VERSION_MARKERS).filter(([, marker]) => marker.test(folded));
  return kinds.map(([kind]) => kind).join('+');
}

/** Whether the text tells of something made out of a song: a cover, a backing track, a cut. */
function searchLooksLikeDerivative(text: unknown): boolean {
  return SEARCH_DERIVATIVE_MARKERS.test(String(text ?? ''));
}

function searchSongText(song: Song): string {
  return `${song.name ?? ''} ${song.artist ?? ''} ${songAlbumTitle(song)}`.toLowerCase();
}

// ---- Score ----

function searchTokenCoverage(tokens: string[], song: Song): SearchTokenCoverage {
  const [title, artist, album] = [song.name, song.artist, songAlbumTitle(song)].map(simpleSearchNorm);
  const countIn = (...texts: string[]) => tokens.filter(token => texts.some(text => text.includes(token))).length;
  return {
    total: tokens.length,
    matched: countIn(title, artist, album),
    titleMatched: countIn(title),
    artistMatched: countIn(artist),
  };
}

function searchMentionsKnownArtist(q: unknown, artist: unknown): boolean {
  if (!artist) return false;
  const isKnown = (text: unknown) => SEARCH_KNOWN_ARTIST.test(String(text ?? '').toLowerCase());
  if (isKnown(q) && isKnown(artist)) return true;
  const name = simpleSearchNorm(artist);
  return name.length >= 2 && simpleSearchNorm(q).includes(name);
}

/** 0 to 26, from what the service says of the song and where in its answer the song stood. */
function searchPopularityScore(song: Song, sourceIndex: number): number {
  const { popularity, hot, heat, hotScore, score, playCount, playcount, listenCount, rankScore } = song;
  const fields = [popularity, hot, heat, hotScore, score, playCount, playcount, listenCount, rankScore];
  const value = Number(fields.find(Boolean));
  let points = Math.max(0, 12 - 0.55 * Math.max(0, sourceIndex || 0));
  // Services count in percent or in listeners.
  if (Number.isFinite(value) && value > 0) {
    points += value <= 100 ? Math.min(12, value / 8) : Math.min(14, 1.2 * Math.log(value + 1));
  }
  return points;
}

function scoreSongSearchResult(song: Song, q: string, sourceIndex: number): number {
  const query = simpleSearchNorm(q);
  const [title, artist, album] = [song.name, song.artist, songAlbumTitle(song)].map(simpleSearchNorm);
  const holds = (text: string, part: string) => !!text && !!part && text.includes(part);
  let score = searchPopularityScore(song, sourceIndex);

  if (title === query) score += 170;
  else if (holds(query, title)) score += 112;
  else if (holds(title, query)) score += title.startsWith(query) ? 82 : 58;

  if (searchMentionsKnownArtist(q, song.artist) || holds(query, artist)) score += 88;
  else if (holds(artist, query)) score += 32;

  if (holds(query, album)) score += 12;

  const { total, matched, titleMatched, artistMatched } = searchTokenCoverage(searchQueryTokens(q), song);
  if (total) {
    score += 34 * titleMatched + 26 * artistMatched;
    score += matched === total ? 54 : -46 * (total - matched);
  }

  const text = searchSongText(song);
  const [wanted, version] = [q, text].map(searchVersionSignature);
  if (wanted) score += version === wanted ? 64 : -72;
  else if (version) score -= 46;
  else if (searchLooksLikeDerivative(text)) score -= 34;

  if (song.playable === false) score -= 6;
  return score;
}

// ---- Merge ----

/** One entry of one service. */
function searchCopyKey(song: Song): string {
  return `${songProviderKey(song)}:${song.mid || song.id || `${song.name}|${song.artist}`}`;
}

/** Shared by the copies of a recording on all services; empty when title or artists are missing. */
function searchCanonicalSongKey(song: Song): string {
  const title = simpleSearchNorm(song.name);
  const artists = artistNameParts(song).slice(0, 3).sort();
  if (!title || !artists.length) return '';
  const version = searchVersionSignature(`${song.name} ${songAlbumTitle(song)}`);
  return `${title}|${artists.join('/')}|${version || 'studio'}`;
}

/** The first pages, best answer first. Of a recording's copies only the best stays. Sets each song's `_searchScore`. */
function mergeSongSearchResults(
  neteaseSongs: Song[] | null | undefined,
  qqSongs: Song[] | null | undefined,
  kugouSongs: Song[] | null | undefined,
  qishuiSongs: Song[] | null | undefined,
  spotifySongs: Song[] | null | undefined,
  limit: number,
  q: string,
): Song[] {
  const merged: Song[] = [];
  const seen = new Set<string>();
  const places = new Map<string, number>();
  for (const songs of [neteaseSongs, qqSongs, kugouSongs, qishuiSongs, spotifySongs]) {
    songs?.forEach((song, sourceIndex) => {
      if (!song?.name || seen.has(searchCopyKey(song))) return;
      seen.add(searchCopyKey(song));
      song._searchScore = scoreSongSearchResult(song, q, sourceIndex);
      const recording = searchCanonicalSongKey(song);
      const place = places.get(recording);
      if (place === undefined) {
        if (recording) places.set(recording, merged.length);
        merged.push(song);
      } else if (song._searchScore > merged[place]._searchScore!) {
        merged[place] = song;
      }
    });
  }
  return merged.sort((a, b) => b._searchScore! - a._searchScore!).slice(0, limit);
}

/** A further page behind the songs already listed, which keep their places. */
function mergeUniqueSearchSongPools(existing: Song[], incoming: Song[]): Song[] {
  const merged: Song[] = [];
  const seen = new Set<string>();
  for (const song of [...existing, ...incoming]) {
    if (merged.length >= MUSIC_SEARCH_MAX_RESULTS) break;
    if (!song?.name) continue;
    const keys = [searchCopyKey(song), searchCanonicalSongKey(song)].filter(Boolean);
    if (keys.some(key => seen.has(key))) continue;
    keys.forEach(key => seen.add(key));
    merged.push(song);
  }
  return merged;
}
