// Where the songs come from: the first page when the list opens, further ones as the user nears its end, and covers a
// little ahead of both. What was asked for by an earlier opening no longer counts.

// The next page is asked for when so few songs are left.
const CONTENT_PREFETCH_AHEAD = Math.max(24, Math.floor(0.75 * PLAYLIST_LAZY_BATCH_SIZE));
const CONTENT_COVER_PREFETCH_LIMIT = 18;
const CONTENT_WARM_PAGE_MS = 360;
const CONTENT_RETRY_MS = 5000;

function contentSongKey({ id, mid, qqId, localKey, name, artist }: Song): string {
  const byName = name || artist ? `${name ?? ''}|${artist ?? ''}` : '';
  return String(firstPresent(id, mid, qqId, localKey, byName) ?? '');
}

/** Takes over the opening's answer, or shows why there's none. */
async function loadFirstContentPage(playlistId: string): Promise<void> {
  const list = shelfList;
  const token = list.requestToken;
  const { source, kind } = list;
  const podcast = kind === 'podcast';
  const key = urlPart(playlistId.replace(/^podcast:/, ''));
  const url = source ? contentPageUrl(source, 0) : `/api/podcast/my/items?key=${key}&limit=${PLAYLIST_LAZY_BATCH_SIZE}`;
  let reply: any;
  let songs: Song[];
  try {
    reply = await apiJson(url);
    songs = readContentSongs(reply, podcast ? 'items' : 'tracks');
  } catch (error) {
    if (token !== list.requestToken) return;
    console.warn('[ShelfContentLoadApi]', playlistId, error);
    showContentPlaceholder('歌单加载失败', '[ShelfContentErrorRender]');
    showToast('歌单加载失败');
    return;
  }
  if (token !== list.requestToken) return;
  if (!songs.length) {
    showContentPlaceholder(podcast ? '播客为空' : '歌单为空', '[ShelfContentReadyRender]');
    return;
  }
  try {
    setContentSongs(songs);
    if (source) {
      list.nextOffset = Number(reply.nextOffset) || songs.length;
      list.totalCount = replyTrackTotal(reply);
      list.hasMore = !!reply.hasMore;
    }
    showLoadedContent();
    prefetchContentCoversAround(0);
    syncLikeStatusForSongs(songs);
    scheduleContentWarmPrefetch();
  } catch (error) {
    console.warn('[ShelfContentReadyRender]', playlistId, error);
    showToast('歌单已载入，3D列表刷新失败');
  }
}

/** The answer's songs; one that names an error and has none is a failure. */
function readContentSongs(reply: any, field: 'tracks' | 'items'): Song[] {
  const songs = replyRecords<Song>(reply?.[field]);
  if (reply?.error && !songs.length) throw new Error(reply.message || reply.error);
  return songs;
}

function setContentSongs(songs: Song[]): void {
  shelfList.tracks = songs.slice();
  shelfList.trackKeys = new Set(songs.map(contentSongKey));
}

function contentPageUrl({ provider, id }: PlaylistQueueSource, offset: number): string {
  return playlistTracksEndpoint(provider, id, { limit: PLAYLIST_LAZY_BATCH_SIZE, offset });
}

// ---- Further pages ----

function maybeLoadMoreContentRows(label: string): void {
  const { hasMore, loadingMore, tracks, centerTarget, retryAt } = shelfList;
  if (!hasMore || loadingMore || performance.now() < retryAt) return;
  if (tracks.length - 1 - Math.round(centerTarget) <= CONTENT_PREFETCH_AHEAD) loadMoreContentRows(label);
}

/** Appends the next page; true when it brought songs. */
async function loadMoreContentRows(label: string): Promise<boolean> {
  const list = shelfList;
  const { source, requestToken: token, nextOffset: offset } = list;
  if (!list.isOpen || list.loadingMore || !list.hasMore || !source) return false;
  list.loadingMore = list.panelDirty = true;
  try {
    const reply = await apiJson(contentPageUrl(source, offset));
    if (token !== list.requestToken) return false;
    const songs = readContentSongs(reply, 'tracks');
    const added = appendContentTracks(songs);
    list.nextOffset = Math.max(offset + songs.length, Number(reply.nextOffset) || 0);
    list.totalCount = Math.max(list.totalCount, replyTrackTotal(reply));
    list.hasMore = !!reply.hasMore && added > 0;
    list.retryAt = 0;
    list.rowsDirty = true;
    prefetchContentCoversAround(list.centerTarget);
    syncLikeStatusForSongs(songs);
    return added > 0;
  } catch (error) {
    if (token !== list.requestToken) return false;
    console.warn('[ShelfContentLoadMore]', label, error);
    // Whoever waits at the end is told once, not with every attempt.
    if (!list.retryAt) showToast('歌单后续加载失败');
    list.retryAt = performance.now() + CONTENT_RETRY_MS;
    return false;
  } finally {
    if (token === list.requestToken) {
      list.loadingMore = false;
      list.panelDirty = true;
    }
  }
}

/** Gives the number of songs that weren't listed yet. */
function appendContentTracks(songs: Song[]): number {
  const { tracks, trackKeys } = shelfList;
  const before = tracks.length;
  for (const song of songs) {
    const key = song ? contentSongKey(song) : '';
    if (!key || trackKeys.has(key)) continue;
    trackKeys.add(key);
    tracks.push(song);
  }
  return tracks.length - before;
}

// The second page comes without being asked for: whoever opens a list will scroll.
function scheduleContentWarmPrefetch(): void {
  clearTimeout(shelfList.warmTimer);
  if (!shelfList.hasMore) return;
  shelfList.warmTimer = window.setTimeout(() => {
    shelfList.warmTimer = 0;
    loadMoreContentRows('warm-prefetch');
  }, CONTENT_WARM_PAGE_MS);
}

// ---- Covers ----

function prefetchContentCoversFrom(start: number, count: number): void {
  const from = Math.max(0, start);
  for (const song of shelfList.tracks.slice(from, from + count)) {
    const cover = songCoverSrc(song, 80);
    if (cover && !playlistCoverCache[cover]) requestPlaylistCover(cover);
  }
}

/** Asks for the covers around a place and for those at the end, where the next page will join. */
function prefetchContentCoversAround(center: number): void {
  const { tracks, coversAskedAt: asked } = shelfList;
  const from = Math.max(0, Math.round(center));
  if (isShelfSpinning() || (from === asked.center && tracks.length === asked.count)) return;
  asked.center = from;
  asked.count = tracks.length;
  if (isLoadingContent()) return;
  prefetchContentCoversFrom(from - 2, CONTENT_COVER_PREFETCH_LIMIT);
  prefetchContentCoversFrom(from + 5, CONTENT_COVER_PREFETCH_LIMIT);
  prefetchContentCoversFrom(tracks.length - 2 * CONTENT_COVER_PREFETCH_LIMIT, 14);
}
