// Gets the words of the track that starts. The desktop host's copy shows first; without one, the song's service is
// asked. `trackSwitchToken` tells replies of earlier tracks.

// The title line waits until the words had their chance to arrive.
var pendingTrackFallbackLyricTimer = 0;

/** The request path. A bare id is NetEase's. */
function lyricEndpointForSong(song: Song | string | number): string {
  if (typeof song !== 'object') song = { id: song };
  const path = (base: string, query: Record<string, string | number | undefined>) =>
    `${base}/lyric?${Object.entries(query)
      .map(([name, value]) => `${name}=${urlPart(value)}`)
      .join('&')}`;
  const { id, hash, fileHash, audioHash, providerSongId, spotifyId } = song;
  switch (songProviderKey(song)) {
    case 'qq': {
      // Only an id made of digits may fill the `id` parameter. One with letters can still stand in
      // for `mid`.
      const number = /^\d+$/.test(String(id)) ? id : '';
      return path('/api/qq', { mid: firstPresent(song.mid, song.songmid, id), id: firstPresent(song.qqId, number) });
    }
    case 'kugou':
      return path('/api/kugou', {
        hash: firstPresent(hash, fileHash, audioHash, id),
        albumAudioId: firstPresent(song.albumAudioId, song.album_audio_id, song.mixSongId),
        duration: playbackDurationFromSong(song) || '',
      });
    case 'qishui':
      return path('/api/qishui', { id: firstPresent(id, providerSongId) });
    case 'spotify':
      return path('/api/spotify', { id: firstPresent(id, providerSongId, spotifyId) });
    default:
      return path('/api', { id });
  }
}

async function fetchLyric(song: Song, token: number, attempt = 0): Promise<void> {
  try {
    const stored = await readPersistentLyricCache(song);
    // The stored copy isn't written back to the store it came from. If it holds no usable words,
    // the service is asked as if there were no copy.
    if (stored && applyFetchedLyricResponse(song, token, stored, { persist: false })?.usableLyric) {
      refreshPersistentLyricCache(song);
      return;
    }
    const reply = await apiJson(lyricEndpointForSong(song), { forTrack: true });
    const result = applyFetchedLyricResponse(song, token, reply);
    // No result means that another track has started, so nothing is left to do. A reply without
    // usable words goes on to the retry below.
    if (!result || result.usableLyric) return;
  } catch {
    // Failed requests and replies that can't be parsed both end up here. The title line then shows
    // at once instead of waiting for its timer.
    if (!isTokenOfCurrentTrack(token)) return;
    cancelPendingTrackFallbackLyrics();
    showTitleLineOfSong(song);
  }
  if (shouldRetryStartupLyricFetch(song, token, attempt)) scheduleStartupLyricFetchRetry(song, token, attempt);
}

/** Nothing when another track has started since. */
function applyFetchedLyricResponse(
  song: Song | null,
  token: number,
  reply?: LyricReply | null,
  { persist = true } = {},
): LyricParseResult | undefined {
  // Comes before any change to shared state, so a late reply can't overwrite the lyrics of the
  // track that plays now.
  if (!isTokenOfCurrentTrack(token)) return;
  const merged = mergeInlineLyricResponseForSong(song, reply);
  cancelPendingTrackFallbackLyrics();
  const result = parseLyricResponseToOriginalState(song, merged);
  const { lines, hasNativeKaraoke, timingSource, translationLines, translationSource } = result;
  setOriginalLyricsState(lines, hasNativeKaraoke, timingSource, translationLines, translationSource);
  applyPreferredLyricsForCurrent();
  if (!song) return result;
  scheduleNeteaseLyricTranslationFallback(song, token, result);
  // Stores the merged reply, so the copy also holds the words that came with the song.
  if (result.usableLyric && persist) writePersistentLyricCache(song, merged);
  return result;
}

/** Fills what the reply lacks from the lyrics that came with the song. */
function mergeInlineLyricResponseForSong(song?: Song | null, reply?: LyricReply | null): LyricReply {
  // Empty texts count as lacking too. A translation in the reply wins under any of its names and
  // ends up in `tlyric`.
  return {
    ...reply,
    lyric: reply?.lyric || song?.lyric,
    tlyric: lyricTranslationTextFromAliases(reply) || lyricTranslationTextFromAliases(song),
    yrc: reply?.yrc || song?.yrc || song?.qrc,
    ytlrc: reply?.ytlrc || song?.ytlrc,
  };
}

// ---- While a restored track starts, the network may still be on its way ----

function shouldRetryStartupLyricFetch(song: Song | null, token: number, attempt: number): boolean {
  // The limit matches the three delays in `scheduleStartupLyricFetchRetry`: attempts 0, 1 and 2
  // wait 700, 1600 and 3200 ms, and attempt 3 is the last.
  if (!song || !isTokenOfCurrentTrack(token) || attempt >= 3) return false;
  if (isLocalSong(song) || song.localKey || isPodcastSong(song)) return false;
  return startupAutoplayPreference || !!restoredLastPlaybackSnapshot || pendingPlaybackResumeAt > 0;
}

function scheduleStartupLyricFetchRetry(song: Song, token: number, attempt: number): void {
  const retry = () => {
    if (isTokenOfCurrentTrack(token)) fetchLyric(song, token, attempt + 1);
  };
  setTimeout(retry, [700, 1600, 3200][attempt]);
}

// ---- Track switches ----

/** Empties the fetched and the shown lyrics until the new track's arrive. */
function resetLyricsForTrackSwitch(): void {
  cancelPendingTrackFallbackLyrics();
  // With no lines stored, the title timer finds nothing usable and may show the title later.
  setOriginalLyricsState([], false, 'pending');
  setShownLyricsState(originalLyricsState);
  invalidateStageLyricPayloadForNewLyrics('track-switch-pending');
  updateCustomLyricControls();
}

function scheduleTrackSwitchFallbackLyrics(song: Song | null, token: number, delay = 720): void {
  cancelPendingTrackFallbackLyrics();
  const showTitle = () => {
    pendingTrackFallbackLyricTimer = 0;
    // Checked when the timer fires, not when it is set: words that arrived meanwhile stay.
    if (token === trackSwitchToken && !hasUsableLyricLines(originalLyricsState.lines)) showTitleLineOfSong(song);
  };
  // The default 720 ms stays as it is without warm-up load and becomes 1850 ms with it; a delay of
  // 0 still waits 180 ms.
  const wait = Math.max(delay, stageLyricMultiLineWarmupLoad() ? 1850 : 180);
  pendingTrackFallbackLyricTimer = window.setTimeout(showTitle, wait);
}

function cancelPendingTrackFallbackLyrics(): void {
  clearTimeout(pendingTrackFallbackLyricTimer);
  pendingTrackFallbackLyricTimer = 0;
}

function showTitleLineOfSong(song: Song | null): void {
  // An empty list makes the helper build the title line. When no title is found either, the lyrics
  // stay empty.
  setOriginalLyricsState(withLyricFallbackForSong(song ?? currentCoverSong(), []));
  applyPreferredLyricsForCurrent();
}
