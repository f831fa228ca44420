// Keeps the caches that grow while music plays from growing for ever, and asks the host to compact the process when
// nobody looks. What is on screen or close in the queue stays.

// How many entries each cache keeps.
const ACTIVE_CACHE_LIMITS = { playlistCovers: 180, coverDepth: 10, beatMaps: 36, djBeatMaps: 12 };
const BACKGROUND_CACHE_LIMITS = { playlistCovers: 72, coverDepth: 4, beatMaps: 12, djBeatMaps: 4 };
const APP_MEMORY_TRIM_GAP_MS = 30_000;

/** What the trimming did and what the caches hold, for the diagnostics. */
var runtimePerfState = {
  lastCacheTrimAt: 0,
  lastAppMemoryTrimAt: 0,
  lastAppMemoryTrimReason: '',
  lastAppMemoryTrimResult: null as { ok: boolean; error?: string; skipped?: boolean; reason?: string } | null,
  cacheTrimCount: 0,
  lastCacheTrimReason: '',
  lastHeapSampleAt: 0,
  heapMB: 0,
  cacheCounts: { playlistCovers: 0, coverDepth: 0, beatMaps: 0, djBeatMaps: 0, stageLyricTrack: 0 },
};

var appMemoryTrimTimer = 0;
var appMemoryTrimBusy = false;

/** The main loop asks in every frame and on every tick in the background. */
function maybeTrimRuntimeCaches(now: number) {
  const deep = isDeepBackgroundMode();
  const release = deep && isBackgroundReleaseMode();
  const gap = release ? 3600 : deep ? 7000 : 45_000;
  if (now - runtimePerfState.lastCacheTrimAt < gap) return;
  trimRuntimeCaches(release ? 'release-frame' : deep ? 'deep-frame' : 'active-frame', deep);
}

/** Gives the number of entries dropped. */
function trimRuntimeCaches(label?: string, aggressive = false) {
  const limits = aggressive ? BACKGROUND_CACHE_LIMITS : ACTIVE_CACHE_LIMITS;
  const covers = protectedCoverAddresses();
  const maps = protectedBeatMapKeys();
  const dropped =
    trimKeyedCache(playlistCoverCache, limits.playlistCovers, key => {
      return covers.has(key) || playlistCoverCache[key]?.loading;
    }) +
    trimCoverDepthCache(limits.coverDepth) +
    trimKeyedCache(beatMapCache, limits.beatMaps, key => maps.has(key)) +
    trimKeyedCache(djBeatMapCache, limits.djBeatMaps, key => maps.has(key));

  if (aggressive) {
    stageLyricTrackCache = emptyStageLyricTrackCache();
    try {
      renderer.renderLists.dispose();
    } catch {}
  }

  const now = performance.now();
  runtimePerfState.lastCacheTrimAt = now;
  runtimePerfState.cacheTrimCount++;
  runtimePerfState.lastCacheTrimReason = label || (aggressive ? 'deep' : 'active');
  collectRuntimePerfSnapshot(now);
  return dropped;
}

/** Deletes the oldest entries beyond `keep`, passing over those that are spared. */
function trimKeyedCache(cache: Record<string, unknown>, keep: number, isSpared: (key: string) => boolean) {
  const keys = Object.keys(cache);
  const excess = keys.length - keep;
  let dropped = 0;
  for (const key of keys) {
    if (dropped >= excess) break;
    if (isSpared(key)) continue;
    delete cache[key];
    dropped++;
  }
  return dropped;
}

function trimCoverDepthCache(keep: number) {
  const dropMissingIds = () => {
    coverDepthCacheKeys = coverDepthCacheKeys.filter(id => id in coverDepthCache);
  };
  dropMissingIds();
  if (coverDepthCacheKeys.length <= keep) return 0;
  const kept = protectedCoverDepthIds();
  for (const id of coverDepthCacheKeys.slice(-keep)) kept.add(id);
  let dropped = 0;
  for (const id of Object.keys(coverDepthCache)) {
    if (kept.has(id)) continue;
    delete coverDepthCache[id];
    dropped++;
  }
  dropMissingIds();
  return dropped;
}

/** The next three leave out what can't be read at the moment: a partial set only costs a reload. */
function protectedCoverAddresses() {
  const addresses = new Set<string>();
  try {
    const song = currentCoverSong();
    if (song) {
      if (song.cover) addresses.add(song.cover);
      for (const size of [60, 360, 400]) addresses.add(songCoverSrc(song, size));
    }
    if (currentCoverSource) addresses.add(currentCoverSource.src);
    const playlistCover = playlistPanelDetailState?.playlist?.cover;
    if (playlistCover) {
      addresses.add(playlistCover);
      for (const size of [88, 96]) addresses.add(coverUrlWithSize(playlistCover, size));
    }
    for (const card of shelfManager?.getCards() ?? []) addresses.add(card?.item?.cover);
    for (const row of shelfManager?.getContentList?.()?.getRows() ?? []) addresses.add(songCoverSrc(row.song, 80));
  } catch {}
  return addresses;
}

function protectedBeatMapKeys() {
  const keys = new Set<string>();
  try {
    for (const song of playQueue.slice(Math.max(0, currentIdx - 5), currentIdx + 6)) keys.add(beatMapSongKey(song));
    if (djMode.songKey) keys.add(djMode.songKey);
    if (localBeatAnalysis.song) keys.add(beatMapSongKey(localBeatAnalysis.song));
  } catch {}
  return keys;
}

function protectedCoverDepthIds() {
  const ids = new Set<string>();
  try {
    const image = coverTex?.image;
    const size = `|tex=${image?.width || 0}x${image?.height || 0}`;
    const song = currentCoverSong();
    const addresses = [currentCoverSource?.src, ...(song ? [songCoverSrc(song, 360), songCoverSrc(song, 400)] : [])];
    for (const address of addresses) if (address) ids.add(coverDepthCacheId(address + size));
  } catch {}
  return ids;
}

/** For the moment after the window has gone; a quick return cancels it. */
function scheduleBackgroundCacheTrim() {
  clearTimeout(backgroundCacheTrimTimer);
  backgroundCacheTrimTimer = setTimeout(() => {
    backgroundCacheTrimTimer = 0;
    if (!isDeepBackgroundMode()) return;
    trimRuntimeCaches('deep-background', true);
    requestBackgroundAppMemoryTrim('deep-background', isBackgroundReleaseMode() ? 900 : 1800);
  }, 900);
}

/** Has the host compact the process a little later, if the window is still away then. Replaces a pending request. */
function requestBackgroundAppMemoryTrim(label?: string, delayMs?: number) {
  if (!mayTrimAppMemory()) return;
  clearTimeout(appMemoryTrimTimer);
  appMemoryTrimTimer = setTimeout(
    trimAppMemoryInBackground,
    Math.max(500, delayMs || 1800),
    label || 'deep-background',
  );
}

function mayTrimAppMemory() {
  const last = runtimePerfState.lastAppMemoryTrimAt;
  return (
    Boolean(getDesktopWindowApi()?.trimAppMemory) &&
    isDeepBackgroundMode() &&
    fx.memoryAutoTrimApp !== false &&
    fx.memoryAutoTrimOnBackground !== false &&
    !appMemoryTrimBusy &&
    (!last || performance.now() - last >= APP_MEMORY_TRIM_GAP_MS)
  );
}

async function trimAppMemoryInBackground(label: string) {
  appMemoryTrimTimer = 0;
  if (!mayTrimAppMemory()) return;
  if (fx.memoryAutoSystemTrim) configureMemoryReductFromFx('deep-background', true);
  appMemoryTrimBusy = true;
  runtimePerfState.lastAppMemoryTrimAt = performance.now();
  runtimePerfState.lastAppMemoryTrimReason = label;
  try {
    runtimePerfState.lastAppMemoryTrimResult = await getDesktopWindowApi()!.trimAppMemory!({ reason: label });
  } catch (error: any) {
    runtimePerfState.lastAppMemoryTrimResult = { ok: false, error: error?.message || 'APP_MEMORY_TRIM_FAILED' };
  } finally {
    appMemoryTrimBusy = false;
  }
}
