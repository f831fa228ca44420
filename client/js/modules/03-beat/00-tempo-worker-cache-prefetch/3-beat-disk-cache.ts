// The backend keeps beat maps on its disk, so that a track is analysed once. Without that, maps live in memory until the
// page is left. Nothing of this shows to the user.

/** Asks the backend the first time. Once switched off, the cache stays off for this page. */
async function ensureBeatDiskCacheStatus() {
  if (!beatDiskCacheStatus.checked) {
    let reply: any;
    try {
      reply = await apiJson(`/api/beatmap/cache/status?t=${Date.now()}`);
    } catch {
      reply = { enabled: false, mode: 'memory-only', reason: 'STATUS_FAILED' };
    }
    updateBeatDiskCacheStatus(reply);
  }
  return beatDiskCacheStatus;
}

/** Takes over what a reply says of the cache. */
function updateBeatDiskCacheStatus(reply?: any): void {
  if (!reply) return;
  const status = beatDiskCacheStatus;
  status.checked = true;
  status.enabled = reply.enabled === true || reply.mode === 'disk';
  status.mode = reply.mode || (status.enabled ? 'disk' : 'memory-only');
  status.reason = reply.reason || '';
  if (status.enabled || beatDiskCacheNoticeLogged) return;
  beatDiskCacheNoticeLogged = true;
  console.log('节拍磁盘缓存不可用，已降级为本次运行内存缓存:', status.reason || 'unknown');
}

/**
 * From memory, else from the backend. Adds what it finds to `beatMapCache`. With a song, a preview's map that was stored
 * as its own counts as none.
 */
async function readBeatDiskCache(key: string, song?: Song | null): Promise<BeatMap | null> {
  if (!key) return null;
  if (beatMapCache[key]) return beatMapCache[key];
  if (!(await ensureBeatDiskCacheStatus()).enabled) return null;
  try {
    const reply = await apiJson(`/api/beatmap/cache?key=${urlPart(key)}&t=${Date.now()}`);
    if (reply?.enabled === false) updateBeatDiskCacheStatus(reply);
    const map = reply?.hit ? unpackLocalBeatMap(reply.map) : null;
    if (!map || (key === beatMapSongKey(song) && !beatMapCoversSong(map, song))) return null;
    return (beatMapCache[key] = map);
  } catch (error) {
    console.warn('[BeatDiskCache] read', key, error);
    return null;
  }
}

/** True when the backend has stored the map. The mode says which analysis made it. */
async function writeBeatDiskCache(
  key: string,
  map: BeatMap | null | undefined,
  song?: Song | null,
  mode: 'mr' | 'dj' | 'tamsketh' = 'mr',
): Promise<boolean> {
  if (!key || !map || !(await ensureBeatDiskCacheStatus()).enabled) return false;
  try {
    const body = {
      key,
      mode,
      provider: songProviderKey(song),
      title: song?.name,
      artist: song?.artist,
      map: packLocalBeatMap(map),
    };
    const reply = await apiJson('/api/beatmap/cache', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    });
    if (reply?.enabled === false) updateBeatDiskCacheStatus(reply);
    return reply?.ok === true;
  } catch (error) {
    console.warn('[BeatDiskCache] write', key, error);
    return false;
  }
}

// ---- Tracks that don't play yet ----

/** Whether a track may be analysed before it plays. */
function isBeatPrefetchCandidate(song?: Song | null): boolean {
  if (!song || isPodcastSong(song) || isLocalSong(song)) return false;
  return beatMapSongKey(song) !== '';
}

/** Where the whole sound of a song can be read; empty when its service has none or only a preview. */
async function fetchBeatPrefetchAudioUrl(song?: Song | null): Promise<string> {
  const reply = await resolveAlbumGaplessPlaybackData(song);
  if (!reply?.url || reply.trial) return '';
  return vorlaneApiUrl(`/api/audio?url=${urlPart(reply.url)}`);
}
