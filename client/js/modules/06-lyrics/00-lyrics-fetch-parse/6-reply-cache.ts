// The desktop host keeps lyric replies across restarts, so that a song's words are there as soon as it starts. While a
// track plays, the next song's are fetched ahead, one song a track. Unusable replies are never kept.

var lyricQueuePrefetchTimer = 0;
var lyricQueuePrefetchBusy = false;
// A fetch ahead ends when the next one has been planned.
var lyricQueuePrefetchToken = 0;
// Each song is tried once while the page lives.
var lyricQueuePrefetchKeys = new Set<string>();

function persistentLyricCacheKey(song: Song): string {
  const id = firstPresent(song.id, song.mid, song.songmid, song.hash);
  const artist = song.artist || song.singer || song.artists?.map(({ name }) => name).join('/');
  return ['lyrics-v1', songProviderKey(song), id, song.name || song.title, artist].join('|');
}

async function readPersistentLyricCache(song: Song): Promise<LyricReply | undefined> {
  try {
    const entry = await window.desktopWindow?.readLyricCache?.(persistentLyricCacheKey(song));
    return entry?.ok && entry.hit ? (entry.payload ?? undefined) : undefined;
  } catch {
    return undefined; // the backend has it too
  }
}

async function writePersistentLyricCache(song: Song, reply?: LyricReply | null): Promise<void> {
  try {
    if (reply) await window.desktopWindow?.writeLyricCache?.(persistentLyricCacheKey(song), reply);
  } catch {
    // The next start asks the backend again.
  }
}

/** Stores the service's present reply for the song's next start; the screen stays as it is. */
async function refreshPersistentLyricCache(song: Song): Promise<void> {
  try {
    const reply = mergeInlineLyricResponseForSong(song, await apiJson(lyricEndpointForSong(song)));
    if (parseLyricResponseToOriginalState(song, reply).usableLyric) writePersistentLyricCache(song, reply);
  } catch {
    // What is stored stays.
  }
}

/** False when there is nothing to fetch, or a fetch is under way. */
function scheduleQueueLyricPrefetch(fromIdx = currentIdx, delay = 2400): boolean {
  clearTimeout(lyricQueuePrefetchTimer);
  lyricQueuePrefetchTimer = 0;
  if (lyricQueuePrefetchBusy || playQueue.length < 2) return false;
  const token = ++lyricQueuePrefetchToken;
  lyricQueuePrefetchTimer = window.setTimeout(runQueueLyricPrefetch, Math.max(1200, delay), fromIdx, token);
  return true;
}

async function runQueueLyricPrefetch(fromIdx: number, token = lyricQueuePrefetchToken): Promise<void> {
  if (token !== lyricQueuePrefetchToken || lyricQueuePrefetchBusy || audio?.paused) return;
  lyricQueuePrefetchTimer = 0;
  const song = nextQueueLyricPrefetchSong(fromIdx);
  if (!song) return;
  lyricQueuePrefetchKeys.add(persistentLyricCacheKey(song));
  lyricQueuePrefetchBusy = true;
  const stored = await readPersistentLyricCache(song);
  if (!stored && token === lyricQueuePrefetchToken) await refreshPersistentLyricCache(song);
  lyricQueuePrefetchBusy = false;
}

function nextQueueLyricPrefetchSong(fromIdx: number): Song | undefined {
  const from = Math.round(fromIdx);
  const current = playQueue[currentIdx];
  return [...playQueue.slice(from + 1), ...playQueue.slice(0, Math.max(0, from))].find(
    song =>
      song !== current &&
      lyricQueuePrefetchCandidate(song) &&
      !lyricQueuePrefetchKeys.has(persistentLyricCacheKey(song)),
  );
}

function lyricQueuePrefetchCandidate(song: Song): boolean {
  const { id, mid, songmid, hash, name, title } = song;
  return !isPodcastSong(song) && !isLocalSong(song) && !!firstPresent(id, mid, songmid, hash, name, title);
}
