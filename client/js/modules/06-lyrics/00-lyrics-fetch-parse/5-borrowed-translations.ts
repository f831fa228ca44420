// When another service's lyrics come without a translation, the same song's on NetEase is borrowed, in the background.

const LYRIC_TRANSLATION_RETRY_MS = 10 * 60 * 1000;
/**
 * The limit holds for each of the two maps on its own, translations found and failures alike.
 */
const LYRIC_TRANSLATIONS_KEPT = 60;

// By title, artist and album: what was borrowed, and when a lookup failed.
var lyricTranslationFallbackCache = new Map<string, LyricTranslationPayload>();
var lyricTranslationFallbackMissCache = new Map<string, number>();

/**
 * No service id goes in, so the same recording met on two services shares one entry, for a hit as
 * for a miss.
 */
function lyricTranslationFallbackKey(song: Song): string {
  return [song.name || song.title, song.artist, songAlbumTitle(song)].map(part => simpleSearchNorm(part)).join('|');
}

function shouldFetchNeteaseLyricTranslationFallback(song: Song, result: LyricParseResult): boolean {
  if (!result.usableLyric || result.translationLines.length || !(song.name || song.title)?.trim()) return false;
  if (isLocalSong(song) || isPodcastSong(song) || songProviderKey(song) === 'netease') return false;
  // A key without a recorded failure counts as failed infinitely long ago, so it passes the
  // ten-minute wait below.
  const failedAt = lyricTranslationFallbackMissCache.get(lyricTranslationFallbackKey(song)) ?? -Infinity;
  return timeSince(failedAt) >= LYRIC_TRANSLATION_RETRY_MS;
}

function scheduleNeteaseLyricTranslationFallback(song: Song, token: number, result: LyricParseResult): void {
  if (!shouldFetchNeteaseLyricTranslationFallback(song, result)) return;
  const key = lyricTranslationFallbackKey(song);
  const borrowed = lyricTranslationFallbackCache.get(key);
  if (borrowed) {
    // Even a cached translation waits for the next task: the merge reads the current lyrics state,
    // so the caller's synchronous work has to finish first.
    setTimeout(() => mergeNeteaseFallbackTranslationsIntoCurrent(song, token, borrowed, key), 0);
    return;
  }
  setTimeout(async () => {
    await yieldToIdle(1800);
    fetchNeteaseLyricTranslationFallback(song, token, key);
  }, 420);
}

/** True when the current lyrics got a translation. */
async function fetchNeteaseLyricTranslationFallback(song: Song, token: number, key: string): Promise<boolean> {
  if (!isTokenOfCurrentTrack(token)) return false;
  // Asked again because another lookup for the same key may have filled the cache during the
  // delay.
  const borrowed = lyricTranslationFallbackCache.get(key);
  if (borrowed) return mergeNeteaseFallbackTranslationsIntoCurrent(song, token, borrowed, key);
  try {
    const candidate = await findNeteaseLyricFallbackCandidate(song);
    if (!candidate?.id || !isTokenOfCurrentTrack(token)) return false;
    const reply = await apiJson(`/api/lyric?id=${urlPart(candidate.id)}`, { timeoutMs: 5200 });
    // The track can change during each await. A reply that comes too late is dropped here, and
    // counts neither as a hit nor as a failure.
    if (!isTokenOfCurrentTrack(token)) return false;
    const payload = buildLyricTranslationPayload(reply);
    if (payload.lines.length) {
      setInBoundedMap(lyricTranslationFallbackCache, key, payload, LYRIC_TRANSLATIONS_KEPT);
      return mergeNeteaseFallbackTranslationsIntoCurrent(song, token, payload, key);
    }
  } catch (error) {
    console.warn('[LyricTranslationFallback]', error);
  }
  // Reached when the reply held no translation lines or something above threw; the key then rests
  // for LYRIC_TRANSLATION_RETRY_MS.
  setInBoundedMap(lyricTranslationFallbackMissCache, key, Date.now(), LYRIC_TRANSLATIONS_KEPT);
  return false;
}

function lyricNeteaseFallbackSearchQuery(song: Song): string {
  // Only the first of several artists is searched for: "Ann & Bob" with the title "Rain" gives
  // "Rain Ann".
  const [firstArtist] = (song.artist || '').split(/[/,&]/);
  return `${song.name || song.title || ''} ${firstArtist.trim()}`.trim();
}

/** A song of the same title and artist, else the best match that is good enough. */
async function findNeteaseLyricFallbackCandidate(song: Song): Promise<Song | undefined> {
  const query = lyricNeteaseFallbackSearchQuery(song);
  if (!query) return;
  const found = await fetchFoundSongs(serviceSearchUrl('netease', query, 8), 4800);
  const candidates = found.filter(candidate => !sourceCandidateRejectReason(song, candidate, 'netease'));
  const same = candidates.find(candidate => isSameTitleArtist(song, candidate));
  if (same) return same;
  // Being unplayable costs 20 in the order but not in the threshold: a playable 30 beats an
  // unplayable 40 (rank 20), yet that 40 on its own still passes the 28, since only its lyrics are
  // wanted.
  const [best] = candidates
    .map(candidate => ({ candidate, score: scoreSongSearchResult(candidate, query, 0) }))
    .map(match => ({ ...match, rank: match.score - (match.candidate.playable === false ? 20 : 0) }))
    .sort((a, b) => b.rank - a.rank);
  return best?.candidate.id && best.score >= 28 ? best.candidate : undefined;
}

/** The current song must still have the key for which the translation was borrowed. */
function mergeNeteaseFallbackTranslationsIntoCurrent(
  _song: Song,
  token: number,
  payload: LyricTranslationPayload,
  key: string,
): boolean {
  const current = currentCoverSong();
  const { lines, hasNativeKaraoke, timingSource, translationLines } = originalLyricsState;
  if (
    !isTokenOfCurrentTrack(token) ||
    translationLines.length ||
    !current ||
    lyricTranslationFallbackKey(current) !== key
  ) {
    return false;
  }
  const translated = attachLyricTranslations(lines, payload.lines);
  // If no line found its counterpart, the state stays untouched.
  if (!translated.some(line => line.translation)) return false;
  const source = `netease-fallback+${payload.source || 'tlyric'}`;
  // Storing the borrowed lines as the translation also makes any later merge for these lyrics stop
  // at the check above.
  setOriginalLyricsState(translated, hasNativeKaraoke, timingSource, payload.lines, source);
  // The user's own lyrics may stay on view if they are preferred; the result is true all the same.
  applyPreferredLyricsForCurrent();
  return true;
}
