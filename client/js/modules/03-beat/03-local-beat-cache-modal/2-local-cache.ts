// Beat maps of local files, by local key: one for music, one for DJ mixes. They stay in memory for the whole run; the
// storage keeps the newest, the backend all. 00-state reads the stored ones while it starts.

interface LocalBeatCacheEntry {
  /** Milliseconds since 1970, 0 when unknown. */
  updatedAt: number;
  mr?: BeatMap;
  dj?: BeatMap;
}

type LocalBeatMode = 'mr' | 'dj';

/** Which analysis made the map, as every notice names it. */
function localBeatModeLabel(mode: string): string {
  return mode === 'dj' ? 'DJ' : 'VO 音乐';
}

// ---- Storage ----

/** A map that can't be read is left out; the others stay. */
function readLocalBeatMapCache(): Record<string, LocalBeatCacheEntry> {
  const cache: Record<string, LocalBeatCacheEntry> = Object.create(null);
  for (const [localKey, stored] of Object.entries(plainRecord(readStoredJson(LOCAL_BEATMAP_STORE_KEY)))) {
    const entry: LocalBeatCacheEntry = { updatedAt: stored?.updatedAt || 0 };
    for (const mode of ['mr', 'dj'] as const) {
      try {
        const map = unpackLocalBeatMap(stored?.[mode]);
        if (map && hasReadableBeats(map)) entry[mode] = map;
      } catch (error) {
        console.warn('[LocalBeatCache]', localKey, mode, error);
      }
    }
    cache[localKey] = entry;
  }
  return cache;
}

/** Maps of later versions come as they were stored, with anything in them. */
function hasReadableBeats({ kicks, beats, cameraBeats, pulseBeats, sectionSteps }: BeatMap): boolean {
  const lists: unknown[] = [kicks, beats, cameraBeats, pulseBeats, sectionSteps];
  return lists.every(list => list == null || (Array.isArray(list) && !list.includes(null)));
}

function readLocalBeatPrefs(stored = readStoredJson(LOCAL_BEAT_PREF_STORE_KEY)): Record<string, LocalBeatMode> {
  const prefs: Record<string, LocalBeatMode> = Object.create(null);
  for (const [localKey, mode] of Object.entries(plainRecord(stored))) {
    if (mode === 'mr' || mode === 'dj') prefs[localKey] = mode;
  }
  return prefs;
}

function saveLocalBeatPrefs(): void {
  saveSharedRecord(LOCAL_BEAT_PREF_STORE_KEY);
}

/** The newest entries as they're stored; all of them without a number. */
function packLocalBeatCache(maxEntries?: number) {
  const newest = Object.entries(localBeatMapCache)
    .sort(([, one], [, other]) => (other.updatedAt || 0) - (one.updatedAt || 0))
    .slice(0, maxEntries || undefined);
  const packed: Record<string, { updatedAt: number; mr?: PackedBeatMap; dj?: PackedBeatMap }> = Object.create(null);
  for (const [localKey, { updatedAt, mr, dj }] of newest) {
    packed[localKey] = { updatedAt: updatedAt || Date.now() };
    if (mr) packed[localKey].mr = packLocalBeatMap(mr)!;
    if (dj) packed[localKey].dj = packLocalBeatMap(dj)!;
  }
  return packed;
}

/** Stores fewer maps when they don't fit. False when not even three do: then the old ones stay stored. */
function saveLocalBeatMapCache(): boolean {
  if (isStoredElsewhere(LOCAL_BEATMAP_STORE_KEY)) takeStoredBeatMaps();
  return [12, 8, 5, 3].some(count => saveStoredJson(LOCAL_BEATMAP_STORE_KEY, packLocalBeatCache(count)));
}

/** Maps that another tab has made. Where both have one, the newer stays. */
function takeStoredBeatMaps(): void {
  for (const [localKey, stored] of Object.entries(readLocalBeatMapCache())) {
    const own = localBeatMapCache[localKey];
    const isNewer = stored.updatedAt > (own?.updatedAt ?? -1);
    localBeatMapCache[localKey] = isNewer ? { ...own, ...stored } : { ...stored, ...own };
  }
}

// ---- One file's maps ----

function getLocalBeatEntry(localKey: string | undefined, mode: string): BeatMap | undefined {
  return localBeatMapCache[localKey ?? '']?.[mode === 'dj' ? 'dj' : 'mr'];
}

/** The next start of the file asks for this kind of map first. */
function setLocalBeatPreference(localKey: string | undefined, mode: string): void {
  if (!localKey) return;
  localBeatMapPrefs[localKey] = mode === 'dj' ? 'dj' : 'mr';
  saveLocalBeatPrefs();
}

/** `skipDisk` is for maps that the backend has already. */
function storeLocalBeatEntry(
  localKey: string | undefined,
  mode: string,
  map: BeatMap | null | undefined,
  song?: Song | null,
  opts: { skipDisk?: boolean } = {},
): void {
  if (!localKey || !map) return;
  const kind = mode === 'dj' ? 'dj' : 'mr';
  const entry = (localBeatMapCache[localKey] ??= { updatedAt: 0 });
  entry[kind] = map;
  entry.updatedAt = Date.now();
  setLocalBeatPreference(localKey, kind);
  saveLocalBeatMapCache();
  if (opts.skipDisk) return;
  void writeBeatDiskCache(localBeatDiskKey(localKey, kind), map, song ?? { type: 'local', localKey }, kind);
}

/** Makes a map current for the local song that plays. False without a key or a map. */
function applyLocalBeatMap(
  song: Song | null | undefined,
  mode: string,
  map: BeatMap | null | undefined,
  fromCache = false,
): boolean {
  if (!song?.localKey || !map) return false;
  setLocalBeatPreference(song.localKey, mode);
  const now = audio?.currentTime ?? 0;
  if (mode === 'dj') {
    setDjModeActive(true, song);
    currentDjBeatMap = djBeatMapCache[djSongKey(song)] = map;
    applyPodcastDjProfileFromMap(map);
    syncPodcastDjMapCursor(now, true);
    maybeAnnounceDjMode();
  } else {
    setDjModeActive(false, song);
    currentBeatMap = beatMapCache[`local:${song.localKey}`] = map;
    applyCinemaProfileFromBeatMap(map);
    syncBeatMapPlaybackCursor(now, true);
  }
  hideBeatChip();
  notifyDesktopLyricsBeatMapReady();
  if (fromCache) showToast(`${localBeatModeLabel(mode)} 本地节奏缓存已载入`);
  return true;
}

/**
 * For a local file that has just started: takes its map from memory or from the backend. Without one, it asks how to make
 * it, if `mayAsk` says that somebody is there for the question, and not writing just now.
 */
function prepareLocalBeatAnalysis(song?: Song | null, audioUrl?: string, mayAsk = true): void {
  if (!song?.localKey || !audioUrl) return;
  const { localKey } = song;
  const modes: LocalBeatMode[] = localBeatMapPrefs[localKey] === 'dj' ? ['dj', 'mr'] : ['mr', 'dj'];
  const known = modes.find(mode => getLocalBeatEntry(localKey, mode));
  if (known) applyLocalBeatMap(song, known, getLocalBeatEntry(localKey, known), true);
  else void fetchLocalBeatMap(song, audioUrl, modes, mayAsk);
}

async function fetchLocalBeatMap(song: Song, audioUrl: string, modes: LocalBeatMode[], mayAsk: boolean): Promise<void> {
  const { localKey } = song;
  const token = trackSwitchToken;
  const stillPlays = () => token === trackSwitchToken && currentLocalSong?.localKey === localKey;
  const ask = () => {
    if (mayAsk && !isTypingTarget(document.activeElement)) openLocalBeatModal(song, audioUrl);
  };
  try {
    for (const mode of modes) {
      const map = await readBeatDiskCache(localBeatDiskKey(localKey, mode));
      if (!stillPlays()) return;
      if (!map) continue;
      storeLocalBeatEntry(localKey, mode, map, song, { skipDisk: true });
      applyLocalBeatMap(song, mode, map, true);
      return;
    }
    ask();
  } catch (error) {
    console.warn('[LocalBeatCache]', song.name, error);
    if (stillPlays()) ask();
  }
}

shareRecord(LOCAL_BEAT_PREF_STORE_KEY, {
  read: readLocalBeatPrefs,
  get: () => localBeatMapPrefs,
  set: prefs => (localBeatMapPrefs = prefs),
});
