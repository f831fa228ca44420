// The songs of the open playlist, below its card. They come in pages and scroll with the panel; a reply counts only
// while the playlist that asked for it is open. The heights here are those of the style sheet.

const PLAYLIST_DETAIL_TIMEOUT_MS = 12000;
// Where an opened card comes to stand: right above it, the panel's head and toolbar stay.
const PLAYLIST_DETAIL_CARD_TOP = 126;

// The playlists whose collecting is on its way to their service.
const collectingPlaylists = new Set<string>();

interface PlaylistPanelDetailState {
  /** Service and id; empty when no playlist is open. */
  key: string;
  loading: boolean;
  loadingMore: boolean;
  playlist: PlaylistRecord | null;
  tracks: Song[];
  // Raised by each opening.
  token: number;
  total: number;
  nextOffset: number;
  hasMore: boolean;
  controller: AbortController | null;
  warmTimer: number;
  error: string;
  message: string;
}

interface PlaylistRowsWindow {
  // How far the rows have gone above the panel's top, and the panel's height.
  scrollTop: number;
  viewport: number;
}

var playlistPanelDetailState: PlaylistPanelDetailState = {
  key: '',
  loading: false,
  loadingMore: false,
  playlist: null,
  tracks: [],
  token: 0,
  total: 0,
  nextOffset: 0,
  hasMore: false,
  controller: null,
  warmTimer: 0,
  error: '',
  message: '',
};

// ---- Open and close ----

/** Opens a playlist in place of the one that is open; the open one it closes. */
async function openPlaylistPanelDetail(provider: unknown, pid: unknown, title = ''): Promise<void> {
  if (!pid) return;
  const key = playlistPanelKey(provider, pid);
  if (key === playlistPanelDetailState.key) {
    closePlaylistPanelDetail();
    return;
  }
  cancelPlaylistPanelDetailRequest();
  const playlist = userPlaylists.find(pl => playlistReorderKey(pl) === key) ?? {
    id: String(pid),
    provider: normalizeAccountProviderKey(provider),
    name: title || '歌单详情',
  };
  playlistPanelDetailState = {
    key,
    loading: true,
    loadingMore: false,
    playlist,
    tracks: [],
    token: playlistPanelDetailState.token + 1,
    total: Number(playlist.trackCount) || 0,
    nextOffset: 0,
    hasMore: true,
    controller: null,
    warmTimer: 0,
    error: '',
    message: '',
  };
  renderUserPlaylistsList();
  scrollPlaylistPanelDetailIntoView(key);
  await loadMorePlaylistPanelDetailTracks('initial');
}

/** Reads the playlist's songs anew if it's open: they have changed. Those that are there stay until the new ones come. */
function reloadPlaylistPanelDetail(provider: unknown, pid: unknown): void {
  if (playlistPanelDetailState.key !== playlistPanelKey(provider, pid)) return;
  cancelPlaylistPanelDetailRequest();
  playlistPanelDetailState.token++;
  playlistPanelDetailState.loadingMore = false;
  loadMorePlaylistPanelDetailTracks('initial');
}

/** The account's list of liked songs follows the heart, in its count and, where it's open, in its songs. */
function updateLikedPlaylist(song: Song, liked: boolean): void {
  const provider = songProviderKey(song);
  const own = userPlaylists.filter(pl => playlistPanelGroupKey(pl) === provider && !pl.subscribed);
  const playlist =
    own.find(({ specialType }) => Number(specialType) === 5) ?? own.find(pl => isLikedPlaylistContext(pl.id, '', pl));
  if (!playlist) return;
  const change = liked ? 1 : -1;
  playlist.trackCount = Math.max(0, (Number(playlist.trackCount) || 0) + change);
  const state = playlistPanelDetailState;
  if (state.key === playlistReorderKey(playlist)) {
    const loaded = state.tracks.length;
    const others = state.tracks.filter(track => songAccountStateKey(track) !== songAccountStateKey(song));
    state.tracks = liked ? [cloneSong(song), ...others] : others;
    state.total = playlist.trackCount;
    state.nextOffset += state.tracks.length - loaded;
  }
  playlistCatalogRevision++;
  renderUserPlaylistsList({ preserveScroll: true });
  scheduleShelfRebuild('playlist-like', true);
}

function closePlaylistPanelDetail(): void {
  cancelPlaylistPanelDetailRequest();
  Object.assign(playlistPanelDetailState, { key: '', tracks: [], playlist: null, error: '', message: '' });
  renderUserPlaylistsList();
}

function cancelPlaylistPanelDetailRequest(): void {
  const state = playlistPanelDetailState;
  clearTimeout(state.warmTimer);
  state.controller?.abort();
  state.warmTimer = 0;
  state.controller = null;
}

/** The service key and the id, which may itself hold a colon. */
function playlistPanelDetailIds(): [ServiceKey, string] {
  const { key } = playlistPanelDetailState;
  const colon = key.indexOf(':');
  return [normalizeAccountProviderKey(key.slice(0, colon)), key.slice(colon + 1)];
}

// ---- Pages ----

/** A page of a playlist's songs: the parameters follow in the order given, without the empty ones. */
function playlistTracksEndpoint(provider: unknown, id: unknown, params: Record<string, unknown> = {}): string {
  const key = normalizeAccountProviderKey(provider);
  const path = key === 'netease' ? '/api/playlist/tracks' : `/api/${key}/playlist/tracks`;
  const given = Object.entries(params).filter(([, value]) => value != null && value !== '');
  const query = given.map(([name, value]) => `&${urlPart(name)}=${urlPart(value)}`);
  return `${path}?id=${urlPart(id)}${query.join('')}`;
}

/** The first page, one more for a short list, or the next where the list was scrolled to. True when it brought songs. */
async function loadMorePlaylistPanelDetailTracks(reason: 'initial' | 'warm' | 'scroll'): Promise<boolean> {
  const state = playlistPanelDetailState;
  const { key, token } = state;
  const initial = reason === 'initial';
  if (!key || state.loadingMore || (!initial && (state.loading || !state.hasMore))) return false;
  const isOpen = () => playlistPanelDetailState.token === token && playlistPanelDetailState.key === key;
  const [provider, pid] = playlistPanelDetailIds();
  const offset = initial ? 0 : state.nextOffset || state.tracks.length;
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), PLAYLIST_DETAIL_TIMEOUT_MS);
  state.controller = controller;
  if (!initial) {
    state.loadingMore = true;
    renderPlaylistPanelDetailRows();
  }

  let appended = 0;
  try {
    const url = playlistTracksEndpoint(provider, pid, { limit: PLAYLIST_DETAIL_BATCH_SIZE, offset });
    const reply = await apiJson(url, { signal: controller.signal });
    if (!isOpen()) return false;
    appended = takePlaylistPanelDetailPage(reply, offset);
  } catch (error) {
    if (!isOpen()) return false;
    console.warn('[PlaylistPanelDetailPage]', pid, reason, error);
    state.hasMore = false;
    state.error = 'PLAYLIST_DETAIL_PAGE_FAILED';
    state.message = '歌单详情加载失败，请稍后重试';
  } finally {
    clearTimeout(timer);
    if (state.controller === controller) state.controller = null;
  }

  state.loading = false;
  state.loadingMore = false;
  if (!initial) renderPlaylistPanelDetailRows();
  else {
    renderUserPlaylistsList();
    scrollPlaylistPanelDetailIntoView(key);
    if (state.hasMore) {
      state.warmTimer = window.setTimeout(() => {
        if (isOpen()) loadMorePlaylistPanelDetailTracks('warm');
      }, 320);
    }
  }
  return appended > 0;
}

/** The number of songs that a reply has added. An error with songs is told below them; without, it's a failure. */
function takePlaylistPanelDetailPage(reply: any, offset: number): number {
  const state = playlistPanelDetailState;
  const tracks = replyRecords<Song>(reply?.tracks);
  if (reply?.error && !tracks.length) throw new Error(reply.message || reply.error);
  if (!offset) state.tracks = [];
  const appended = appendPlaylistPanelDetailTracks(state.tracks, tracks.map(cloneSong));
  const total = Number(reply?.total || reply?.playlist?.trackCount) || 0;
  state.total = Math.max(state.total, total, state.tracks.length);
  state.nextOffset = Math.max(offset + tracks.length, Number(reply?.nextOffset) || 0);
  state.hasMore = !!reply?.hasMore && tracks.length > 0 && (appended > 0 || state.nextOffset > offset);
  state.error = reply?.error || '';
  state.message = reply?.message || reply?.warning || '';
  if (reply?.playlist) state.playlist = { ...state.playlist, ...reply.playlist };
  return appended;
}

/** Adds the songs that aren't there yet, and says how many they were. */
function appendPlaylistPanelDetailTracks(target: Song[], incoming: (Song | null | undefined)[]): number {
  const length = target.length;
  const known = new Set(target.map((song, i) => queuePanelItemKey(song, `old:${i}`)));
  for (const [i, song] of incoming.entries()) {
    const key = song && queuePanelItemKey(song, `new:${i}`);
    if (!key || known.has(key)) continue;
    known.add(key);
    target.push(song);
  }
  return target.length - length;
}

function queuePanelItemKey(song: Song, fallback: string): string {
  return queueItemKey(song) || fallback;
}

/** Near the end of the open playlist: asks for its next page. */
function maybeGrowPlaylistPanelDetailRenderLimit(): void {
  const { hasMore, loadingMore } = playlistPanelDetailState;
  const panel = playlistPanelElement();
  const detail = hasMore && !loadingMore && panel?.querySelector('.pl-inline-detail[data-pl-detail]');
  if (!panel || !detail) return;
  const below = detail.getBoundingClientRect().bottom - panel.getBoundingClientRect().bottom;
  if (below <= 8 * PLAYLIST_DETAIL_ROW_STEP) loadMorePlaylistPanelDetailTracks('scroll');
}

// ---- Drawing ----

function renderPlaylistPanelDetailRows(): void {
  if (playlistPanelDetailState.key) renderUserPlaylistsList({ animate: false, preserveScroll: true });
}

/** The height that the open playlist takes in the list: head, rows or notice, and footer. */
function playlistPanelDetailShellHeight(): number {
  const { tracks, loading, loadingMore, hasMore, error } = playlistPanelDetailState;
  const rows = tracks.length || (loading ? 1 : 0);
  const hasFooter = error || hasMore || loadingMore || rows > PLAYLIST_DETAIL_INITIAL_RENDER;
  const content = rows * PLAYLIST_DETAIL_ROW_STEP || 74;
  return PLAYLIST_DETAIL_OUTER_CHROME_HEIGHT + content + (hasFooter ? PLAYLIST_DETAIL_OUTER_FOOTER_HEIGHT : 12);
}

/** The open playlist. Without a window its songs are left out: the list sets them row by row. */
function playlistPanelDetailHtml(pl: PlaylistRecord, provider: ServiceKey, detailWindow?: PlaylistRowsWindow): string {
  const { key, loading, tracks, total } = playlistPanelDetailState;
  if (!key || key !== playlistPanelKey(provider, pl.id)) return '';
  const loaded = tracks.length;
  const expected = Math.max(loaded, total || Number(pl.trackCount) || 0);
  const count = loading && !loaded ? '载入中' : `${loaded}${expected > loaded ? `/${expected}` : ''}`;
  const collected = pl.subscribed && !pl.virtual && ['netease', 'qishui', 'spotify'].includes(provider);
  const button = (attribute: string, text: string) =>
    `<button type="button" class="fx-mini-btn ghost pl-detail-top-btn" ${attribute}>${text}</button>`;
  return `<div class="pl-inline-detail" data-pl-detail="${escHtml(key)}" style="height: ${playlistPanelDetailShellHeight()}px">
    <div class="pl-detail-sticky">
      <div class="pl-detail-head">
        ${pictureHtml(
          playlistCoverSrc(pl, provider, 96),
          'class="pl-detail-cover" decoding="async" onerror="this.style.opacity = 0.2"',
          '<i class="pl-detail-cover" aria-hidden="true"></i>',
        )}
        <div class="pl-detail-title">${escHtml(pl.name || '歌单详情')}</div>
        <div class="pl-detail-sub">${expected} 首 · ${escHtml(pl.creator || SERVICE_NAMES[provider].name)}</div>
        <div class="pl-detail-count">${count}</div>
      </div>
      <div class="pl-detail-actions">
        <button type="button" class="pl-detail-play" data-pl-detail-play="${escHtml(key)}">
          <svg viewBox="0 0 24 24" aria-hidden="true"><path d="M7 4.500v15l12.500-7.500z" /></svg>播放歌单
        </button>
        ${collected ? button('data-pl-detail-collection="0"', '取消收藏') : ''}
        ${button('data-pl-detail-top="1"', '回到顶部')}
      </div>
    </div>
    <div class="pl-detail-list" data-pl-detail-scroll="${escHtml(key)}">${detailWindow ? playlistPanelDetailRowsHtml(detailWindow) : ''}</div>
  </div>`;
}

function playlistPanelDetailRowsHtml(options: PlaylistRowsWindow): string {
  return playlistPanelDetailRows(options).join('');
}

function playlistPanelDetailRows({ scrollTop, viewport }: PlaylistRowsWindow): string[] {
  const { tracks, loading, error, message } = playlistPanelDetailState;
  if (!tracks.length)
    return [loading ? playlistDetailLoadingHtml() : playlistPanelNoticeHtml(message || error, !!error)];
  const step = PLAYLIST_DETAIL_ROW_STEP;
  const visible = Math.ceil(Math.max(280, viewport) / step);
  const first = Math.floor(scrollTop / step);
  const [start, end] = virtualRows(tracks.length, first, visible, PLAYLIST_DETAIL_VIRTUAL_OVERSCAN);
  return [
    virtualSpacerHtml('pl-detail-virtual-spacer', start * step),
    ...tracks.slice(start, end).map((song, i) => playlistPanelDetailRowHtml(song, start + i)),
    virtualSpacerHtml('pl-detail-virtual-spacer', (tracks.length - end) * step),
    playlistDetailFooterHtml(),
  ];
}

function playlistDetailLoadingHtml(): string {
  return `<div class="pl-detail-row pl-detail-loading-row">
    <i class="queue-hydration-spinner spinning"></i>
    <div class="pl-detail-row-title">正在载入首批歌曲</div>
    <div class="pl-detail-row-artist">首批完成后即可浏览和播放</div>
  </div>`;
}

function playlistPanelDetailRowHtml(song: Song, i: number): string {
  return `<div class="pl-detail-row" data-pl-detail-row="${i}" role="group" tabindex="0" aria-label="${escHtml(song.name)}">
    ${rowCoverHtml(songCoverSrc(song, 60))}
    <div class="pl-detail-row-title">${escHtml(song.name)}</div>
    <button type="button" class="pl-detail-row-artist" data-pl-detail-artist="${i}">${escHtml(song.artist || '未知歌手')}</button>
  </div>`;
}

function playlistDetailFooterHtml(): string {
  const { tracks, total, hasMore, loadingMore, error } = playlistPanelDetailState;
  const line = (content: string) => `<div class="pl-detail-progress">${content}</div>`;
  if (error) return line('后续歌曲载入失败，重新打开歌单可继续');
  if (hasMore || loadingMore) {
    const text = loadingMore ? '正在预载后续歌曲' : '继续滚动加载';
    const spinner = `<i class="queue-hydration-spinner${loadingMore ? ' spinning' : ''}"></i>`;
    return line(`${spinner}<span>${text} ${tracks.length}${total ? `/${total}` : ''}</span>`);
  }
  return tracks.length > PLAYLIST_DETAIL_INITIAL_RENDER ? line(`已加载全部 ${tracks.length} 首`) : '';
}

function playlistPanelNoticeHtml(text: unknown, isError?: boolean): string {
  const notice = String(text ?? '').trim() || '歌单暂无可播放歌曲';
  return `<div class="pl-detail-notice${isError ? ' error' : ''}">${escHtml(notice)}</div>`;
}

// ---- Scrolling ----

/** Brings the open playlist's card to the top of the panel, unless another tab is shown by now. */
function scrollPlaylistPanelDetailIntoView(key: string): void {
  const panel = playlistPanelElement();
  if (!panel || !key) return;
  requestAnimationFrame(() => {
    const detail = panel.querySelector(`[data-pl-detail="${CSS.escape(key)}"]`);
    if (!detail?.checkVisibility()) return;
    const before = detail.previousElementSibling;
    const anchor = before?.matches('.pl-card') ? before : detail;
    smoothScrollTo(panel, offsetInScroller(panel, anchor) - PLAYLIST_DETAIL_CARD_TOP, 0.32);
  });
}

function scrollPlaylistPanelToTop(): void {
  const panel = playlistPanelElement();
  if (panel) smoothScrollTo(panel, 0, 0.32);
}

// ---- What its buttons and rows do ----

function playPlaylistPanelDetail(): void {
  const { key, playlist } = playlistPanelDetailState;
  if (key) loadPlaylistIntoQueueById(playlistPanelProviderId(...playlistPanelDetailIds()), true, playlist?.name || '');
}

/** Plays the playlist from this song on, with the songs that are already here. */
function playPlaylistPanelDetailTrack(index: number): void {
  const { tracks, playlist, total, nextOffset, hasMore } = playlistPanelDetailState;
  if (!tracks[index]) return;
  loadPlaylistIntoQueueById(playlistPanelProviderId(...playlistPanelDetailIds()), true, playlist?.name || '', {
    seedTracks: tracks,
    startIndex: index,
    total,
    nextOffset,
    hasMore,
    preserveHomeState: true,
  });
}

function openPlaylistPanelDetailArtist(index: number): void {
  const song = playlistPanelDetailState.tracks[index];
  if (song) openArtistDetailForSong(song);
}

/** Adds the open playlist to the account's collection or takes it out, and then closes it if it's still open. */
async function togglePlaylistPanelCollection(collected: boolean): Promise<void> {
  const { key, playlist } = playlistPanelDetailState;
  if (!key || !playlist || collectingPlaylists.has(key)) return;
  const [provider, id] = playlistPanelDetailIds();
  const path = provider === 'netease' ? '/api/playlist/subscribe' : `/api/${provider}/playlist/collect`;
  const { spotifyUri = '' } = playlist;
  collectingPlaylists.add(key);
  try {
    const reply = await apiJson(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ id, playlistId: id, subscribed: collected, collected, spotifyUri }),
    });
    if (!reply || reply.error || reply.success === false) {
      throw new Error(reply?.message || reply?.error || 'PLAYLIST_COLLECTION_FAILED');
    }
  } catch (error) {
    const needsAuthorization = /scope|permission/i.test(String(error));
    showToast(needsAuthorization ? '请重新授权后再修改歌单收藏' : '歌单收藏操作失败');
    return;
  } finally {
    collectingPlaylists.delete(key);
  }
  showToast('已取消收藏歌单');
  if (playlistPanelDetailState.key === key) closePlaylistPanelDetail();
  await refreshUserPlaylists(true);
  renderUserPlaylistsList();
}
