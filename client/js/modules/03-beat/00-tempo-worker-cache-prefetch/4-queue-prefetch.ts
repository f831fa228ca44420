// While a song plays, the next ones get their beat maps, so that they move the scene from their first beat. The playing
// song's own map comes first, and its sound and the picture go before all.

const BEAT_PREFETCH_SONGS = 2;
const BEAT_PREFETCH_PAUSE_MS = 2600;
/** A longer mix fills the memory while it's analysed: that can wait until it plays. */
const BEAT_PREFETCH_LONGEST_SEC = 15 * 60;
/** The playing song's last seconds belong to the way into the next one. */
const BEAT_PREFETCH_LAST_SEC = 20;

/**
 * Looks after the delay, and from then on every few seconds, whether a song after the given one lacks its map: the queue
 * may change at any time. `state` has the keys of songs that gave none.
 */
function scheduleQueueBeatPrefetch(
  fromIdx = currentIdx,
  delayMs = BEAT_PREFETCH_PAUSE_MS,
  state = new Set<string>(),
): void {
  cancelBeatPrefetchTimer();
  const timer = window.setTimeout(async () => {
    const song = mayPrefetchBeats() && songsToComeAfter(fromIdx).find(next => lacksBeatMap(next, state));
    if (song) await prefetchBeatMap(song, state);
    if (timer === beatPrefetchTimer) scheduleQueueBeatPrefetch(currentIdx, BEAT_PREFETCH_PAUSE_MS, state);
  }, delayMs);
  beatPrefetchTimer = timer;
}

/** As they will sound: gapless play may have another service's copy ready. */
function songsToComeAfter(index: number): Song[] {
  const { preload } = albumGaplessState;
  const count = playMode === 'single' ? 0 : Math.min(BEAT_PREFETCH_SONGS, playQueue.length - 1);
  return Array.from({ length: count }, (_, i) => {
    const next = (index + 1 + i) % playQueue.length;
    return preload?.index === next ? preload.song : playQueue[next];
  });
}

function lacksBeatMap(song: Song, state: Set<string>): boolean {
  const key = beatMapSongKey(song);
  const isShort = longMixDurationFromSong(song) <= BEAT_PREFETCH_LONGEST_SEC;
  return isBeatPrefetchCandidate(song) && isShort && !beatMapCache[key] && !state.has(key);
}

/** The song plays from what has been loaded, and nothing else needs the machine. */
function mayPrefetchBeats(): boolean {
  if (!isTrackPlaying() || audio!.readyState < HTMLMediaElement.HAVE_ENOUGH_DATA) return false;
  if (audio!.duration - audio!.currentTime < BEAT_PREFETCH_LAST_SEC) return false;
  return !beatMapBusy && !djBeatMapBusy && !isBeatPrefetchHeldUp() && !tamskethAutoMixVisualTransitionBusy();
}

/** The playing song waits for its own analysis, is in it or passes into the next one, or nobody sees the player. */
function isBeatPrefetchHeldUp(): boolean {
  if (beatAnalysisTimer || djBeatAnalysisTimer || localBeatAnalysis.active) return true;
  return tamskethAutoMixExecuting || isDeepBackgroundMode();
}

async function prefetchBeatMap(song: Song, state: Set<string>): Promise<void> {
  const key = beatMapSongKey(song);
  const token = beatMapToken;
  let isDropped = false;
  const isWanted = () => {
    const comes = songsToComeAfter(currentIdx).some(next => beatMapSongKey(next) === key);
    isDropped ||= !comes || token !== beatMapToken || isBeatPrefetchHeldUp();
    return !isDropped;
  };
  try {
    if (await readBeatDiskCache(key, song)) return;
    const url = await beatPrefetchAddress(song);
    if (beatMapCache[key] || beatMapBusy || !isWanted()) return;
    const map = url && (await analyzeAudioBeats(url, 0, token, { background: true, prefetch: true, song, isWanted }));
    if (map) {
      beatMapCache[key] = map;
      void writeBeatDiskCache(key, map, song);
    } else if (isWanted()) {
      state.add(key);
    }
  } catch (error) {
    if (!isWanted()) return; // a track start has called its request off
    state.add(key);
    console.warn('[BeatPrefetch]', song.name, error);
  }
}

/** Gapless play and automix need the same stream: each song's service is asked once. */
async function beatPrefetchAddress(song: Song): Promise<string> {
  const { preload } = albumGaplessState;
  if (preload?.song === song) return preload.data.trial ? '' : preload.proxyAudioUrl;
  return (await tamskethAutoMixAudioDescriptor(song))?.proxyUrl ?? '';
}
