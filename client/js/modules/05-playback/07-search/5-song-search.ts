// A search in all services at once: one page of each, merged into one list. `searchRequestSeq` says which request is the
// newest; whatever takes an answer compares it first.

const MUSIC_SEARCH_PROVIDER_ORDER = ACCOUNT_PROVIDER_KEYS;
const MUSIC_SEARCH_PAGE_SIZES: Record<ServiceKey, number> = { netease: 18, qq: 12, kugou: 12, qishui: 12, spotify: 10 };
const MUSIC_SEARCH_MAX_RESULTS = 180;

// How far one service has been read.
interface SearchProviderPage {
  offset: number;
  limit: number;
  nextOffset: number;
  hasMore: boolean;
  total: number;
  failed: boolean;
}
type SearchProviderPages = Partial<Record<ServiceKey, SearchProviderPage>>;

interface MusicSearchAnswer {
  songs: Song[];
  providerPages: SearchProviderPages;
  hasMore: boolean;
}

/** The search's field. */
const $input = document.getElementById('search-input') as HTMLInputElement;
/** The search's results, songs and podcasts alike. */
const $results = document.getElementById('search-results')!;

/** Number of the latest search, for songs or podcasts: a reply to an earlier one changes nothing. */
var searchRequestSeq = 0;
/** The search that waits for the typing to pause. */
var searchTimer = 0;
/** Result key of the song list on screen; empty without one. */
var searchLastResultQuery = '';
// Why there are no songs, in the words of a service or of the missing sign-in.
var searchProviderNotice = '';

function searchResultKey(q: string, mode?: SearchMode): string {
  return `${mode || searchMode || 'song'}|${q.trim()}`;
}

/** Whether the answer to this request may still be shown. */
function isSearchWanted(seq: number, mode: SearchMode, query: string): boolean {
  return seq === searchRequestSeq && mode === searchMode && query === $input.value.trim();
}

function showSearchMessage(text: string): void {
  setSearchHistorySurface(false);
  $results.innerHTML = `<div class="search-empty">${escHtml(text)}</div>`;
  $results.classList.add('show');
}

function showSearchingLine(query: string): void {
  showSearchMessage(`正在搜索 “${query}”…`);
}

// ---- Services ----

function searchProviderCanSearch(provider: ServiceKey): boolean {
  const status = platformStatus(provider);
  if (status?.searchReady === true || status?.publicCatalog === true) return true;
  if (provider !== 'spotify' || status?.capabilities?.search === true) return true;
  return !!status?.loggedIn && !status.reauthRequired;
}

function searchModeProvider(mode: SearchMode): ServiceKey | '' {
  return isServiceKey(mode) ? mode : '';
}

function activeSearchProvidersForMode(mode: SearchMode): ServiceKey[] {
  const only = searchModeProvider(mode);
  return (only ? [only] : MUSIC_SEARCH_PROVIDER_ORDER).filter(searchProviderCanSearch);
}

function searchProviderLoginNotice(mode: SearchMode): string {
  const provider = searchModeProvider(mode);
  return provider
    ? `${SERVICE_NAMES[provider].name} 搜索能力暂未就绪，请先完成该平台连接`
    : '当前没有可用的音乐目录搜索源';
}

/** The request that searches one service for songs. */
function serviceSearchUrl(provider: ServiceKey, query: string, limit: number): string {
  const path = provider === 'netease' ? '/api/search' : `/api/${provider}/search`;
  return `${path}?keywords=${urlPart(query)}&limit=${limit}`;
}

function searchProviderUrl(provider: ServiceKey, q: string, limit: number, offset?: number): string {
  return `${serviceSearchUrl(provider, q, limit)}&offset=${Math.max(0, Number(offset) || 0)}`;
}

/** The songs that one service finds, as at such an address. Fails when the request does. */
async function fetchFoundSongs(url: string, timeoutMs?: number): Promise<Song[]> {
  const reply = await apiJson(url, { timeoutMs });
  return replyRecords([reply?.songs, reply?.result].find(Array.isArray));
}

function searchProviderPagesHaveMore(providerPages: SearchProviderPages): boolean {
  return Object.values(providerPages).some(page => page.hasMore);
}

// ---- One page of every service ----

/** A service that fails lacks its songs and isn't asked again. Sets `searchProviderNotice`. */
async function fetchMusicSearchResults(
  q: string,
  mode: SearchMode,
  previousPages?: SearchProviderPages,
): Promise<MusicSearchAnswer> {
  searchProviderNotice = '';
  const providers = activeSearchProvidersForMode(mode);
  if (!providers.length) {
    searchProviderNotice = searchProviderLoginNotice(mode);
    return { songs: [], providerPages: {}, hasMore: false };
  }

  const providerPages = { ...previousPages };
  const songs: Partial<Record<ServiceKey, Song[]>> = {};
  const messages: Partial<Record<ServiceKey, string>> = {};
  const fetchPage = async (provider: ServiceKey) => {
    const offset = previousPages?.[provider]?.nextOffset ?? 0;
    const limit = MUSIC_SEARCH_PAGE_SIZES[provider];
    try {
      const reply = await apiJson(searchProviderUrl(provider, q, limit, offset));
      const found = replyRecords<Song>(reply?.songs);
      const given = Number(reply?.nextOffset);
      const nextOffset = Number.isFinite(given) && given > offset ? given : offset + found.length;
      const hasMore =
        found.length > 0 && (reply.hasMore === undefined ? found.length >= limit : reply.hasMore === true);
      const [pageSize, total] = [Number(reply?.limit) || limit, Number(reply?.total) || 0];
      providerPages[provider] = { offset, limit: pageSize, nextOffset, hasMore, total, failed: false };
      songs[provider] = found;
      if (!found.length && reply?.message) messages[provider] = String(reply.message);
    } catch (error) {
      console.warn('[Search]', provider, error);
      const page = providerPages[provider] ?? { offset, limit, nextOffset: offset, total: 0 };
      providerPages[provider] = { ...page, hasMore: false, failed: true };
    }
  };
  await Promise.all(providers.filter(provider => previousPages?.[provider]?.hasMore !== false).map(fetchPage));

  searchProviderNotice = providers.map(provider => messages[provider]).find(Boolean) ?? '';
  const { netease, qq, kugou, qishui, spotify } = songs;
  return {
    songs: mergeSongSearchResults(netease, qq, kugou, qishui, spotify, MUSIC_SEARCH_MAX_RESULTS, q),
    providerPages,
    hasMore: searchProviderPagesHaveMore(providerPages),
  };
}

// ---- Search ----

async function doSearch(q: string): Promise<void> {
  clearTimeout(searchTimer);
  const query = q.trim();
  const mode = searchMode;
  if (!query) return showSearchStart();
  if (mode === 'podcast') return doPodcastSearch(query);

  const seq = ++searchRequestSeq;
  disconnectSearchLoadMoreObserver();
  showSearchingLine(query);
  try {
    const { songs, providerPages, hasMore } = await fetchMusicSearchResults(query, mode);
    if (!isSearchWanted(seq, mode, query)) return;
    if (songs.length) {
      const key = searchResultKey(query, mode);
      searchLastResultQuery = key;
      rememberSearchQuery(query);
      pendingSearchProviderPages = { key, query, mode, providerPages, hasMore };
      renderSongSearchResults(songs);
      return;
    }
    const pages = Object.values(providerPages);
    const allFailed = pages.length > 0 && pages.every(page => page.failed);
    showNoSongs(allFailed ? '搜索暂时失败，请稍后重试' : searchProviderNotice || '没有找到相关歌曲');
  } catch (error) {
    console.error('Search:', error);
    if (seq === searchRequestSeq) showNoSongs('搜索暂时失败，请稍后重试');
  }
}

function showNoSongs(message: string): void {
  resetSearchMusicRenderState();
  playlist = [];
  searchLastResultQuery = '';
  showSearchMessage(message);
}
