// The list of found songs. It grows at its end as the user scrolls: first by songs already fetched, then by further
// pages. Rows call their actions by their index in `playlist`, so a listed song never changes its place.

const MUSIC_SEARCH_INITIAL_VISIBLE = 18;
const MUSIC_SEARCH_APPEND_BATCH = 14;
/** How close to its end the list grows, px. */
const SEARCH_LOAD_MORE_MARGIN = 96;

// What a finished search hands to the first render of its songs.
interface SearchRenderPlan {
  key: string;
  query: string;
  mode: SearchMode;
  providerPages: SearchProviderPages;
  hasMore: boolean;
}

interface SearchRenderState {
  key: string;
  query: string;
  mode: SearchMode;
  // The same list as `playlist`, and how many of it have rows.
  songs: Song[];
  visibleCount: number;
  // Rows wait for their frame; a further page is on its way.
  appending: boolean;
  loadingMore: boolean;
  providerPages: SearchProviderPages;
  remoteHasMore: boolean;
}

var pendingSearchProviderPages: SearchRenderPlan | null = null;
var searchMusicRenderState = emptySearchMusicRenderState();
var searchLoadMoreObserver: IntersectionObserver | null = null;

function emptySearchMusicRenderState(): SearchRenderState {
  return {
    key: '',
    query: '',
    mode: 'song',
    songs: [],
    visibleCount: 0,
    appending: false,
    loadingMore: false,
    providerPages: {},
    remoteHasMore: false,
  };
}

/** Work under way for the old list finds its record replaced. */
function resetSearchMusicRenderState(): void {
  disconnectSearchLoadMoreObserver();
  searchMusicRenderState = emptySearchMusicRenderState();
  pendingSearchProviderPages = null;
}

function isSearchListCurrent(list: SearchRenderState, key = list.key): boolean {
  return !!key && list === searchMusicRenderState && key === list.key && key === searchLastResultQuery;
}

/** Sets `playlist`. */
function renderSongSearchResults(songs: Song[]): void {
  const plan = pendingSearchProviderPages;
  resetSearchMusicRenderState();
  playlist = songs;
  const visibleCount = Math.min(songs.length, MUSIC_SEARCH_INITIAL_VISIBLE);
  const { hasMore: remoteHasMore = false, ...search } = plan ?? {};
  searchMusicRenderState = { ...searchMusicRenderState, ...search, songs, visibleCount, remoteHasMore };
  const shown = songs.slice(0, visibleCount);
  $results.innerHTML = shown.map(searchSongResultHtml).join('') + searchLoadMoreSentinelHtml();
  $results.scrollTop = 0;
  $results.classList.add('show');
  syncLikeStatusForSongs(shown);
  animateListItems($results, '.search-result', { limit: visibleCount, x: 0, y: 6, duration: 0.18, stagger: 0.012 });
  observeSearchLoadMoreSentinel();
}

// ---- Growing ----

/** True when rows or a page are on their way. */
function appendNextSearchResults(expectedKey?: string): boolean {
  const list = searchMusicRenderState;
  if (!isSearchListCurrent(list, expectedKey) || list.appending || list.loadingMore) return false;
  if (list.visibleCount >= list.songs.length) {
    const hasMore = list.remoteHasMore;
    if (hasMore) loadNextMusicSearchPage(list.key);
    else refreshSearchLoadMoreSentinel();
    return hasMore;
  }
  list.appending = true;
  disconnectSearchLoadMoreObserver();
  requestAnimationFrame(() => {
    list.appending = false;
    if (!isSearchListCurrent(list)) return;
    const from = list.visibleCount;
    const added = list.songs.slice(from, from + MUSIC_SEARCH_APPEND_BATCH);
    const rows = added.map((song, i) => searchSongResultHtml(song, from + i)).join('');
    const sentinel = searchLoadMoreSentinel();
    if (sentinel) sentinel.insertAdjacentHTML('beforebegin', rows);
    else $results.insertAdjacentHTML('beforeend', rows);
    list.visibleCount += added.length;
    syncLikeStatusForSongs(added);
    refreshSearchLoadMoreSentinel();
  });
  return true;
}

/** Appends the services' next pages and sets `playlist`. True when there's more to show. */
async function loadNextMusicSearchPage(expectedKey?: string): Promise<boolean> {
  const list = searchMusicRenderState;
  if (!isSearchListCurrent(list, expectedKey) || list.loadingMore || !list.remoteHasMore) return false;
  if (list.songs.length >= MUSIC_SEARCH_MAX_RESULTS) {
    list.remoteHasMore = false;
    refreshSearchLoadMoreSentinel();
    return false;
  }
  list.loadingMore = true;
  refreshSearchLoadMoreSentinel();
  const seq = searchRequestSeq;
  const { query, mode } = list;
  try {
    const answer = await fetchMusicSearchResults(query, mode, list.providerPages);
    list.loadingMore = false;
    if (!isSearchListCurrent(list) || !isSearchWanted(seq, mode, query)) return false;
    const before = list.songs.length;
    list.songs = playlist = mergeUniqueSearchSongPools(list.songs, answer.songs);
    list.providerPages = answer.providerPages;
    const grew = list.songs.length > before;
    list.remoteHasMore = grew && answer.hasMore && list.songs.length < MUSIC_SEARCH_MAX_RESULTS;
    if (grew) return appendNextSearchResults(list.key);
  } catch (error) {
    console.warn('[SearchLoadMore]', error);
    list.loadingMore = list.remoteHasMore = false;
    if (!isSearchListCurrent(list)) return false;
  }
  refreshSearchLoadMoreSentinel();
  return false;
}

// ---- The line at the end of the list that brings more ----

function searchLoadMoreSentinel(): Element | null {
  return $results.querySelector('[data-search-load-more]');
}

function searchLoadMoreSentinelHtml(): string {
  const { songs, visibleCount, loadingMore, remoteHasMore } = searchMusicRenderState;
  const left = songs.length - visibleCount;
  let text = '继续滚动加载更多歌曲';
  if (loadingMore) text = '正在加载更多歌曲…';
  else if (left > 0) text = `继续滚动加载 · 当前还有 ${left} 首`;
  else if (!remoteHasMore) return '';
  return `<div class="search-empty search-load-more" role="status" data-search-load-more="1">${text}</div>`;
}

function refreshSearchLoadMoreSentinel(): void {
  disconnectSearchLoadMoreObserver();
  searchLoadMoreSentinel()?.remove();
  $results.insertAdjacentHTML('beforeend', searchLoadMoreSentinelHtml());
  observeSearchLoadMoreSentinel();
}

/** A new observer reports at once, so rows follow until the visible part is full. */
function observeSearchLoadMoreSentinel(): void {
  disconnectSearchLoadMoreObserver();
  const sentinel = searchLoadMoreSentinel();
  if (!sentinel || typeof IntersectionObserver !== 'function') return;
  const { key } = searchMusicRenderState;
  searchLoadMoreObserver = new IntersectionObserver(
    entries => {
      if (entries.some(entry => entry.isIntersecting)) appendNextSearchResults(key);
    },
    { root: $results, rootMargin: `0px 0px ${SEARCH_LOAD_MORE_MARGIN}px 0px`, threshold: 0.01 },
  );
  searchLoadMoreObserver.observe(sentinel);
}

function disconnectSearchLoadMoreObserver(): void {
  searchLoadMoreObserver?.disconnect();
  searchLoadMoreObserver = null;
}

// ---- Rows ----

function searchSongResultHtml(song: Song, i: number): string {
  const liked = isSongLiked(song);
  const title = escHtml(song.name);
  const tags = songSourceTagHtml(song) + songVipTagHtml(song);
  const button = (attributes: string, face: string) => `<button type="button" ${attributes}>${face}</button>`;
  return (
    `<div class="search-result ${songProviderKey(song)}-source">` +
    searchPlayAreaHtml(`playSearchResult(${i})`, songCoverSrc(song, 80), title, tags, searchResultMetaHtml(song, i)) +
    button(
      `class="song-action-btn${liked ? ' liked' : ''}" data-like-index="${i}" ` +
        `title="${liked ? '取消红心' : '红心喜欢'}" onclick="toggleLikeSearchResult(${i})"`,
      heartIconSvg(),
    ) +
    button(`class="song-action-btn" title="收藏到歌单" onclick="collectSearchResult(${i})"`, playlistPlusIconSvg()) +
    button(`class="add-btn" title="下一首播放" onclick="queueSearchResult(${i})"`, '+') +
    '</div>'
  );
}

/** What a press on a row of any kind plays or opens. `title`, `tags` and `meta` are markup. */
function searchPlayAreaHtml(action: string, cover: string | undefined, title: string, tags: string, meta: string) {
  return (
    `<div class="search-play" role="button" tabindex="0" onclick="${action}">${searchThumbHtml(cover)}` +
    `<div class="search-title"><span>${title}</span>${tags}</div><div class="search-meta">${meta}</div></div>`
  );
}

function searchThumbHtml(src?: string | null): string {
  return pictureHtml(coverUrlWithSize(src, 80), 'loading="lazy" onerror="this.style.opacity = 0.2"', '<i></i>');
}

function searchResultMetaHtml(song: Song, index: number): string {
  const artist = String(song.artist ?? '').trim();
  if (!artist) return escHtml(searchResultMetaText(song));
  const details = searchResultDetails(song);
  const open = `event.stopPropagation(); openSearchResultArtist(${index})`;
  return (
    `<button type="button" class="search-artist-link" onclick="${open}">${escHtml(artist)}</button>` +
    (details && ` · ${escHtml(details)}`)
  );
}

function searchResultMetaText(song: Song): string {
  return searchResultDetails(song) || songSourceLabel(song);
}

/** The album and, for a song that its service may not play by itself, what that takes. */
function searchResultDetails(song: Song): string {
  const notes: Partial<Record<ServiceKey, string>> = {
    qq: 'QQ 播放需会话/授权',
    kugou: '酷狗播放需会话/授权',
    qishui: '汽水匹配源，播放会自动换源',
    spotify: 'Spotify 匹配源，播放会自动换源',
  };
  return [songAlbumTitle(song), !song.playable && notes[songProviderKey(song)]].filter(Boolean).join('  ·  ');
}

function openSearchResultArtist(index: number): void {
  if (playlist[index]) openArtistDetailForSong(playlist[index]);
}
