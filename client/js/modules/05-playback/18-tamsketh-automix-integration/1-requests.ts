// What automix needs to know before two songs can be joined: their beats, their words, the backend's plan, and where the
// next song's sound is.

interface AutoMixAudioDescriptor {
  proxyUrl: string;
  /** Stands in for the stream reply when the song is handed over. */
  playbackData: SongUrlReply;
  /** Milliseconds since 1970. */
  expiresAt: number;
}

/** The transition that a rating speaks of. */
interface AutoMixFeedbackContext {
  pair: Record<'fromKey' | 'toKey' | 'fromTitle' | 'fromArtist' | 'toTitle' | 'toArtist', string>;
  transition: {
    recipe: string;
    transitionRecipe: string;
    executionMode: string;
    tier: string;
    /** Left out when the plan has none. */
    score?: number;
    evalScore?: number;
    risks: string[];
    exitTime: number;
    entryTime: number;
  };
}

const TAMSKETH_ADDRESS_LIFE_MS = 4 * 60 * 1000;
const TAMSKETH_LYRIC_TIMEOUT_MS = 4200;
const TAMSKETH_LYRIC_LINES = 800;
const TAMSKETH_LATEST_ENTRY_SECONDS = 32;

/** By song key. */
var tamskethAudioDescriptorCache: Record<string, AutoMixAudioDescriptor> = {};

// ---- Beats ----

/** The picture is changing: work that could cost it a frame waits. */
function tamskethAutoMixVisualTransitionBusy(): boolean {
  return isRenderInteractionActive() || colorMixTween !== null || coverDepthTween !== null || loadingTween !== null;
}

/** True once the song's beat map is in memory. Analyses the song if nothing else is being analysed. */
async function ensureTamskethAutoMixBeatMap(
  song: Song | null | undefined,
  key: string,
  context: PrepareContext,
): Promise<boolean> {
  if (!song || !key) return false;
  if (beatMapCache[key]) return true;
  // A preview's beats aren't the song's.
  const plays = () => !song.trial && key === beatMapSongKey(playQueue[currentIdx]);
  if (context.currentIndex === currentIdx && currentBeatMap && plays()) {
    keepTamskethBeatMap(key, currentBeatMap, song);
    return true;
  }
  if (await readBeatDiskCache(key, song)) return true;

  const beatToken = beatMapToken;
  const isCurrent = () =>
    context.token === trackSwitchToken && context.currentIndex === currentIdx && beatToken === beatMapToken;
  const isWanted = () => isCurrent() && !localBeatAnalysis.active;
  const mayAnalyse = () => isWanted() && !beatMapBusy && !tamskethAutoMixVisualTransitionBusy();
  if (!mayAnalyse() || !tamskethAutoMixEnabled || !isBeatPrefetchCandidate(song)) return false;
  const descriptor = await tamskethAutoMixAudioDescriptor(song);
  if (!descriptor || beatMapCache[key] || !mayAnalyse()) return !!beatMapCache[key];
  const options = { background: true, prefetch: true, song, isWanted };
  const map = await analyzeAudioBeats(descriptor.proxyUrl, 0, beatToken, options);
  if (!map || !isCurrent()) return false;
  keepTamskethBeatMap(key, map, song);
  // The playing song's own analysis won't run any more.
  if (plays() && !currentBeatMap) applyBeatMapCacheForCurrent(key, map, beatToken);
  return true;
}

function keepTamskethBeatMap(key: string, map: BeatMap, song: Song): void {
  beatMapCache[key] = map;
  void writeBeatDiskCache(key, map, song, 'tamsketh');
}

// ---- Words: nobody should be cut off in the middle of a line ----

/** As LRC; '' when there are none to be had. `current` says that the song plays. */
async function tamskethLyricTextForSong(song: Song | null | undefined, current = false): Promise<string> {
  if (!song) return '';
  try {
    const shown = originalLyricsState.lines.length ? originalLyricsState.lines : lyricsLines;
    const text = current ? tamskethLinesToLrc(shown) : '';
    if (text) return text;

    const stored = await readPersistentLyricCache(song);
    const reply: LyricReply | null =
      stored ?? (await apiJson(lyricEndpointForSong(song), { timeoutMs: TAMSKETH_LYRIC_TIMEOUT_MS }));
    if (!reply) return '';
    const parsed = parseLyricResponseToOriginalState(song, reply);
    if (!stored && parsed.usableLyric) writePersistentLyricCache(song, reply);
    return reply.lyric?.trim() || tamskethLinesToLrc(parsed.lines);
  } catch {
    return ''; // songs without words can be joined, too
  }
}

function tamskethLinesToLrc(lines?: (Partial<LyricLine> & { time?: number })[] | null): string {
  const rows: string[] = [];
  for (const line of lines?.slice(0, TAMSKETH_LYRIC_LINES) ?? []) {
    const seconds = Math.max(0, Number(line?.t ?? line?.time));
    const text = String(line?.text ?? '')
      .replace(/[\r\n]+/g, ' ')
      .trim();
    if (!text || line.fallback || !Number.isFinite(seconds)) continue;
    const minutes = Math.floor(seconds / 60);
    const rest = (seconds - minutes * 60).toFixed(3);
    rows.push(`[${String(minutes).padStart(2, '0')}:${rest.padStart(6, '0')}]${text}`);
  }
  return rows.join('\n');
}

// ---- The plan ----

async function planTamskethTransition(
  fromKey: string,
  toKey: string,
  { currentSong, nextSong }: PrepareContext,
): Promise<TransitionPlan | null> {
  const [fromLrc, toLrc] = await Promise.all([
    tamskethLyricTextForSong(currentSong, true),
    tamskethLyricTextForSong(nextSong),
  ]);
  return postTamskethJson('/api/tamsketh/transition', {
    fromKey,
    toKey,
    fromLrc,
    toLrc,
    exitBias: 'late',
    maxEntryTime: TAMSKETH_LATEST_ENTRY_SECONDS,
  });
}

function postTamskethJson(path: string, body: unknown): Promise<any> {
  return apiJson(path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
}

// ---- The next song's sound ----

/** Asks the song's service, and again once the address may have run out. Null when it has no whole song. */
async function tamskethAutoMixAudioDescriptor(song: Song): Promise<AutoMixAudioDescriptor | null> {
  const key = beatMapSongKey(song);
  const known = tamskethAudioDescriptorCache[key];
  if (known?.expiresAt > Date.now()) return known;
  const url = await fetchBeatPrefetchAudioUrl(song);
  if (!url) return null;
  const descriptor = {
    proxyUrl: url,
    playbackData: { url, source: songProviderKey(song), level: '' },
    expiresAt: Date.now() + TAMSKETH_ADDRESS_LIFE_MS,
  };
  for (const [old, { expiresAt }] of Object.entries(tamskethAudioDescriptorCache)) {
    if (expiresAt <= Date.now()) delete tamskethAudioDescriptorCache[old];
  }
  if (key) tamskethAudioDescriptorCache[key] = descriptor;
  return descriptor;
}

function tamskethPendingDescriptor(
  pending: PendingTransition,
): Pick<AutoMixAudioDescriptor, 'proxyUrl' | 'playbackData'> | null {
  const { audioUrl } = pending;
  if (!audioUrl) return null;
  return typeof audioUrl === 'string' ? { proxyUrl: audioUrl, playbackData: { url: audioUrl } } : audioUrl;
}

/** Taken while the queue entries still name the pair. */
function tamskethFeedbackContext(pending: PendingTransition): AutoMixFeedbackContext {
  const { plan, executionMode, fromKey, toKey, exitTime, entryTime } = pending;
  const { recipe, transitionRecipe, score, evaluation } = plan.chosen ?? {};
  const from = playQueue[pending.currentIndex];
  const to = playQueue[pending.nextIndex];
  return {
    pair: {
      fromKey,
      toKey,
      fromTitle: from?.name || from?.title || '',
      fromArtist: from?.artist || '',
      toTitle: to?.name || to?.title || '',
      toArtist: to?.artist || '',
    },
    transition: {
      recipe: recipe || '',
      transitionRecipe: transitionRecipe || executionMode || '',
      executionMode: executionMode || '',
      tier: evaluation?.tier || '',
      score,
      evalScore: evaluation?.score,
      risks: evaluation?.risks ?? [],
      exitTime,
      entryTime,
    },
  };
}
