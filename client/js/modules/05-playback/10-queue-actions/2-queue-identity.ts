// When two records are the same track, which song is the current one, and what readers of a song's record share.

/** The first value that is there: 0 counts, null and empty text don't. */
function firstPresent<T>(...values: T[]): T | undefined {
  return values.find(value => value != null && value !== '');
}

/**
 * The identity of a queue item. Custom covers and lyrics, the host's lyric cache and beat maps have keys of their own,
 * since each takes the identifiers in another order.
 */
function queueItemKey(song?: Song | null): string {
  if (!song) return '';
  const byName = `${song.name ?? ''}|${song.artist ?? ''}`;
  if (songNamesService(song, 'spotify') || song.spotifyId || song.spotifyUri) {
    return `spotify:${firstPresent(song.spotifyId, song.id, song.spotifyUri, song.uri) ?? byName}`;
  }
  if (songNamesService(song, 'qq')) return `qq:${firstPresent(song.mid, song.songmid, song.id) ?? byName}`;
  if (songNamesService(song, 'kugou') || song.hash || song.audioHash) {
    return `kugou:${firstPresent(song.hash, song.fileHash, song.audioHash, song.id) ?? byName}`;
  }
  if (song.type === 'podcast' && firstPresent(song.programId) != null) return `podcast:${song.programId}`;
  if (song.localKey) return `local:${song.localKey}`;
  return firstPresent(song.id) != null ? `song:${song.id}` : byName;
}

/** A file of the user's own: no service has it. */
function isLocalSong(song: Song): boolean {
  return song.type === 'local' || song.source === 'local' || !!song.localUrl;
}

/** Some services send the album as a text, others as a record. */
function songAlbumTitle(song: Song): string {
  const album = song.album || song.albumName || '';
  return typeof album === 'object' ? album.name || '' : album;
}

/** A copy with the user's own cover; nested lists stay shared. Lists that hand songs to the queue copy them with it. */
function cloneSong(song: Song): Song {
  return hydrateCustomCover({ ...song });
}

/** What was removed from the queue and still stands in the control bar, where it may play on. */
var songOutOfQueue: Song | null = null;

/** The song that the control bar shows, and that its buttons act on. */
function controlBarSong(): Song | null {
  return songOutOfQueue ?? currentCoverSong();
}

/** The queue's current song, else the local file that plays or waits outside it. */
function currentCoverSong(): Song | null {
  return playQueue[currentIdx] ?? currentLocalSong;
}
