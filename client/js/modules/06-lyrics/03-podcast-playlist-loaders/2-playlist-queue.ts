// Fills the queue with a playlist of any length. The first page plays at once; the others are appended to the same list
// when playback or browsing comes near its end. Owns `queueHydrationState`: a page counts only while the state, its
// token and the queue that it fills are still the same.

const PLAYLIST_QUEUE_TIMEOUT_MS = 16000;
const PLAYLIST_QUEUE_WARM_PAGE_MS = 180;

interface PlaylistQueueSource {
  provider: ServiceKey;
  // The service's own id, and the one that carries the service in front.
  id: string;
  requestId: string;
}

interface PlaylistQueueOptions {
  preserveHomeState?: boolean;
  startIndex?: number;
  /** Songs that the caller has already, with what it knows of the pages behind them. */
  seedTracks?: Song[];
  total?: number;
  nextOffset?: number;
  hasMore?: boolean;
}

// ---- Requests ----

function playlistQueueSource(id: unknown): PlaylistQueueSource {
  const requestId = String(id ?? '');
  const [, provider, plainId] = /^(qq|kugou|qishui|spotify):(.*)$/s.exec(requestId) ?? [];
  return { provider: normalizeAccountProviderKey(provider), id: plainId ?? requestId, requestId };
}

function playlistQueuePageSize(provider: ServiceKey, initial?: boolean): number {
  if (provider === 'kugou' || provider === 'qishui') return 50;
  if (initial || provider === 'qq') return PLAYLIST_QUEUE_INITIAL_BATCH_SIZE;
  return provider === 'spotify' ? 100 : PLAYLIST_QUEUE_BACKGROUND_BATCH_SIZE;
}

function playlistQueuePageUrl({ provider, id }: PlaylistQueueSource, offset: number, limit: number): string {
  return playlistTracksEndpoint(provider, id, { offset: Math.max(0, offset), limit: Math.max(1, limit) });
}

function replyTrackTotal(reply: any): number {
  return Number(reply?.total || reply?.playlist?.trackCount) || 0;
}

// ---- Loading a playlist ----

/** True once the playlist is in the queue. */
async function loadPlaylistIntoQueueById(
  id: unknown,
  autoplay?: boolean,
  title = '',
  opts: PlaylistQueueOptions = {},
): Promise<boolean> {
  if (!id) return false;
  if (!opts.preserveHomeState) {
    homeForcedOpen = false;
    homeSuppressed = false;
    updateEmptyHomeVisibility();
  }
  showLoading();
  cancelPlaylistQueueHydration('new-playlist');
  const isWanted = beginQueueChoice();
  const source = playlistQueueSource(id);

  let reply: any = null;
  let tracks = opts.seedTracks ?? [];
  try {
    if (!tracks.length) {
      const url = playlistQueuePageUrl(source, 0, playlistQueuePageSize(source.provider, true));
      reply = await apiJson(url, { timeoutMs: PLAYLIST_QUEUE_TIMEOUT_MS });
      tracks = replyRecords(reply?.tracks);
    }
  } catch (error) {
    console.warn('[PlaylistLoadFirstPage]', source.requestId, error);
    if (isWanted()) showToast('歌单首批加载失败');
    return false;
  } finally {
    hideLoading();
  }
  if (!isWanted()) return false;
  if (!tracks.length) {
    showToast(reply?.message || reply?.error || '歌单为空');
    return false;
  }

  try {
    const state = installPlaylistQueue(source, tracks.map(cloneSong), title, reply, opts);
    showLoadedQueue('playlist-load-first-page');
    const hasStarted = !autoplay || (await startLoadedPlaylist(!!opts.preserveHomeState));
    // Another queue has its own notices.
    if (!playlistQueueHydrationValid(state, state.token)) return true;
    forcePlaybackControlsInteractive();
    if (state.active && state.warmPagesRemaining > 0) {
      state.warmPagesRemaining--;
      schedulePlaylistQueueHydration(PLAYLIST_QUEUE_WARM_PAGE_MS, 'initial-warm-page');
    }
    const name = title || `歌单 ${source.requestId}`;
    if (hasStarted) showToast(state.active ? '已开始播放，后续歌曲会按需流式加入队列' : `载入: ${name}`);
    return true;
  } catch (error) {
    console.warn('[PlaylistLoadState]', error);
    forcePlaybackControlsInteractive();
    showToast('歌单已载入，界面刷新失败');
    return false;
  }
}

async function startLoadedPlaylist(preserveHomeState: boolean): Promise<boolean> {
  try {
    await playQueueAt(currentIdx, { preserveHomeState });
    return true;
  } catch (error) {
    console.warn('[PlaylistAutoplay]', error);
    showToast('歌单已载入，播放启动失败');
    return false;
  }
}

/** Makes the songs the queue, and notes where the playlist goes on. */
function installPlaylistQueue(
  source: PlaylistQueueSource,
  songs: Song[],
  title: string,
  reply: any,
  opts: PlaylistQueueOptions,
): QueueHydrationState {
  const { provider, id, requestId } = source;
  replaceQueue(songs, clampRange(Math.trunc(Number(opts.startIndex)) || 0, 0, songs.length - 1));
  const known = userPlaylists.find(pl => playlistPanelKey(pl.provider, pl.id) === playlistPanelKey(provider, id));
  const total = Math.max(songs.length, replyTrackTotal(reply) || Number(opts.total || known?.trackCount) || 0);
  const nextOffset = Math.max(reply?.tracks?.length ?? songs.length, Number(reply?.nextOffset || opts.nextOffset) || 0);
  const hasMore = total > nextOffset || !!(opts.hasMore ?? reply?.hasMore);
  const liked = isLikedPlaylistContext(requestId, title, reply?.playlist);
  if (liked) markSongsLiked(songs, true);
  else if (provider === 'netease') syncLikeStatusForSongs(songs);
  queueHydrationState = {
    token: queueHydrationState.token + 1,
    active: hasMore,
    loading: false,
    provider,
    playlistId: requestId,
    sourceId: id,
    total,
    nextOffset,
    hasMore,
    error: '',
    promise: null,
    timer: 0,
    queueRef: songs,
    liked,
    warmPagesRemaining: hasMore ? 1 : 0,
  };
  return queueHydrationState;
}

/** Brings a new queue to the panel and the shelf. */
function showLoadedQueue(label: string): void {
  safeRenderQueuePanel(label, { animate: true, scrollCurrent: true, deferWhenHidden: false });
  safeSwitchPlaylistTab('queue', label);
  safeShelfRebuild(label, true);
  forcePlaybackControlsInteractive();
}

// ---- The pages behind the first ----

function playlistQueueHydrationValid(state: QueueHydrationState, token: number): boolean {
  return state === queueHydrationState && state.token === token && queueHydrationIsBound();
}

function playlistQueueCanHydrate(): boolean {
  return queueHydrationState.active && !queueHydrationState.error && queueHydrationIsBound();
}

/** Appends the next page; who asks while one is on its way shares it. True when it brought songs. */
function hydratePlaylistQueueNextPage(label = 'background'): Promise<boolean> {
  const state = queueHydrationState;
  if (!playlistQueueCanHydrate()) return Promise.resolve(false);
  if (state.promise) return state.promise;
  const page = loadNextPlaylistQueuePage(state, label);
  Object.assign(state, { loading: true, promise: page });
  renderHydratedQueue('playlist-queue-hydrate-start');
  return page;
}

/** Whoever browses a queue stays where they are while its pages come in. */
function renderHydratedQueue(label: string): void {
  safeRenderQueuePanel(label, { animate: false, scrollCurrent: false });
}

async function loadNextPlaylistQueuePage(state: QueueHydrationState, label: string): Promise<boolean> {
  const { token, sourceId, playlistId } = state;
  const provider = normalizeAccountProviderKey(state.provider);
  const offset = state.nextOffset || playQueue.length;
  const settle = () => Object.assign(state, { loading: false, promise: null });
  try {
    const source = { provider, id: sourceId, requestId: playlistId };
    const url = playlistQueuePageUrl(source, offset, playlistQueuePageSize(provider));
    const reply = await apiJson(url, { timeoutMs: PLAYLIST_QUEUE_TIMEOUT_MS });
    if (!playlistQueueHydrationValid(state, token)) return false;
    const count = appendPlaylistQueuePage(state, reply, offset);
    settle();
    renderHydratedQueue(state.active ? 'playlist-queue-hydrate' : 'playlist-queue-hydrate-complete');
    return count > 0;
  } catch (error) {
    if (!playlistQueueHydrationValid(state, token)) return false;
    console.warn('[PlaylistQueueHydration]', playlistId, label, error);
    state.error = (error as Error)?.message || 'PLAYLIST_QUEUE_PAGE_FAILED';
    state.active = false;
    settle();
    renderHydratedQueue('playlist-queue-hydrate-error');
    return false;
  }
}

/** The number of songs appended. What is queued keeps its place. */
function appendPlaylistQueuePage(state: QueueHydrationState, reply: any, offset: number): number {
  const songs = replyRecords<Song>(reply?.tracks).map(cloneSong);
  if (reply?.error && !songs.length) throw new Error(reply.message || reply.error);
  if (state.liked) markSongsLiked(songs, true);
  else if (state.provider === 'netease') syncLikeStatusForSongs(songs);
  if (playMode === 'shuffle') shuffleArrayInPlace(songs);
  playQueue.push(...songs);
  state.nextOffset = Math.max(offset + (reply?.tracks?.length ?? 0), Number(reply?.nextOffset) || 0);
  // Songs that the listener has added don't count: the playlist would seem to go on for ever.
  state.total = Math.max(state.total, replyTrackTotal(reply), state.nextOffset);
  state.hasMore = !!reply?.hasMore && songs.length > 0 && state.nextOffset > offset;
  state.active = state.hasMore || state.total > state.nextOffset;
  return songs.length;
}

// ---- What asks for a page ----

function schedulePlaylistQueueHydration(delay?: number, label = 'background'): boolean {
  if (!playlistQueueCanHydrate()) return false;
  const state = queueHydrationState;
  clearTimeout(state.timer);
  state.timer = window.setTimeout(
    () => {
      state.timer = 0;
      hydratePlaylistQueueNextPage(label);
    },
    Math.max(0, Number(delay) || 0),
  );
  return true;
}

/** Called with every track that starts. */
function ensurePlaylistQueueHydratedAhead(index: number): boolean {
  const left = playQueue.length - Math.max(0, Number(index) || 0);
  return left <= PLAYLIST_QUEUE_PLAYBACK_AHEAD_THRESHOLD && schedulePlaylistQueueHydration(0, 'playback-ahead');
}

/**
 * Called when a track sounds, so the backend answers: a page that an outage has cost is asked for again. Otherwise the
 * music would begin anew where the list broke off.
 */
function resumePlaylistQueueHydration(index: number): void {
  const left = playQueue.length - index;
  if (queueHydrationState.error && left <= PLAYLIST_QUEUE_PLAYBACK_AHEAD_THRESHOLD) retryPlaylistQueueHydration();
}

function requestPlaylistQueueHydrationForBrowse(): boolean {
  return !queueHydrationState.loading && schedulePlaylistQueueHydration(0, 'queue-browse-tail');
}

function retryPlaylistQueueHydration(): boolean {
  const state = queueHydrationState;
  if (!queueHydrationIsBound()) return false;
  state.error = '';
  state.active = state.hasMore || !state.total || state.nextOffset < state.total;
  if (state.active) hydratePlaylistQueueNextPage('retry');
  return state.active;
}

function cancelPlaylistQueueHydration(_label?: string): void {
  const state = queueHydrationState;
  clearTimeout(state.timer);
  state.token++;
  Object.assign(state, { active: false, loading: false, promise: null, timer: 0 });
}
