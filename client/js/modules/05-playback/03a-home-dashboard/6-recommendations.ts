// The recommendation centre: a dialog with what each service itself suggests. A service that suggests nothing gets an
// empty page, never search results in its place.

const HOME_PLATFORM_DAILY_ROW_HEIGHT = 84; // a card and the gap below it
const HOME_PLATFORM_DAILY_GAP = 8;
/**
 * Rows drawn beyond each edge of the visible part, so a short scroll meets finished cards before
 * the next frame redraws.
 */
const HOME_PLATFORM_DAILY_OVERSCAN_ROWS = 3;
/**
 * Counted in cards, so the number of rows depends on the columns: 24 rows in one column, 12 in
 * two. This cap wins over the overscan.
 */
const HOME_PLATFORM_DAILY_MAX_RENDERED_CARDS = 24;
/**
 * Stands in for the list's height in pixels while it measures 0, as an element without layout
 * does.
 */
const HOME_PLATFORM_DAILY_FALLBACK_HEIGHT = 500;
/**
 * Limits each of two waits, one before and one after loading, so together they can take a little
 * over 5 seconds.
 */
const HOME_DISCOVER_WAIT_MS = 2600;

/**
 * Written into each card and read back on a press. What precedes `-song` must be the service's
 * key, because the press handler cuts the suffix off to find the feed.
 */
type RecommendationCardKind = 'netease-playlist' | `${ServiceKey}-song`;

/**
 * `loaded` means that an attempt has ended, not that it brought songs. After a failure it is true
 * as well, so coming back to the tab shows the error and only a forced load asks again.
 */
interface RecommendationFeedState {
  loading: boolean;
  loaded: boolean;
  songs: Song[];
  /** A code, '' for none. */
  error: string;
  /** The backend's own words. */
  message: string;
  /**
   * Chooses Spotify's wording in `feedWords`: 'liked-affinity' and 'personal-top' have their own,
   * any other value gets the standard texts of the config.
   */
  mode: string;
  /** Qishui: the user's own songs in place of the feed. */
  fallback: boolean;
}

/**
 * `playlistName` goes along with playback as its context; the three other texts are drawn in the
 * dialog.
 */
interface RecommendationFeedConfig {
  endpoint: string;
  sectionTitle: string;
  cardLabel: string;
  readyText: string;
  playlistName: string;
}

interface HomePlatformRecommendationState {
  open: boolean;
  /** The tab's service. */
  source: ServiceKey;
  previousFocus: HTMLElement | null;
  /**
   * Noted at opening and handed to `giveFocus` at closing, since by then the last input may have
   * been of another kind.
   */
  openedByKeyboard: boolean;
  /**
   * Separate from `homeDiscoverState.loading`, because it also covers the waiting and the podcast
   * request around that load.
   */
  neteaseLoading: boolean;
  /** Of the services that recommend songs by themselves. */
  feeds: Partial<Record<ServiceKey, RecommendationFeedState>>;
}

// The part of the daily songs that is drawn, and the rows that stand empty above and below it.
interface DailyGridRange {
  /**
   * Indexes into the full song list: `start` is included, `end` is not. The two row counts are
   * whole grid rows, not cards or pixels.
   */
  start: number;
  end: number;
  topRows: number;
  bottomRows: number;
}

/**
 * A function, so that each service gets an object and a song array of its own; one shared constant
 * would mix their feeds.
 */
const emptyRecommendationFeed = (): RecommendationFeedState => ({
  loading: false,
  loaded: false,
  songs: [],
  error: '',
  message: '',
  mode: '',
  fallback: false,
});

/**
 * NetEase has no entry under `feeds`, since its suggestions live in `homeDiscoverState`. A service
 * needs both an entry here and a config below to load a feed; with either missing it gets the
 * empty page.
 */
var homePlatformRecommendationState: HomePlatformRecommendationState = {
  open: false,
  source: 'netease',
  previousFocus: null,
  openedByKeyboard: false,
  neteaseLoading: false,
  feeds: {
    qishui: emptyRecommendationFeed(),
    kugou: emptyRecommendationFeed(),
    spotify: emptyRecommendationFeed(),
  },
};
/**
 * Becomes true only when mask and list have been found, so a call made before they exist can be
 * repeated later.
 */
var homePlatformRecommendationControlsBound = false;
/**
 * The id of the frame that is already booked, 0 when there is none.
 */
var homePlatformRecommendationDailyRenderRaf = 0;

/**
 * Every endpoint must already carry a query string, because the loader appends `&t=…` to it.
 */
function homePlatformRecommendationFeedConfig(source: ServiceKey): RecommendationFeedConfig | null {
  switch (source) {
    case 'qishui':
      return {
        endpoint: '/api/qishui/feed?limit=12',
        sectionTitle: '推荐 Feed',
        cardLabel: '汽水推荐 Feed',
        readyText: '来自汽水推荐 Feed',
        playlistName: '汽水推荐 Feed',
      };
    case 'kugou':
      return {
        endpoint: '/api/kugou/recommendations?limit=12',
        sectionTitle: '推荐 FM',
        cardLabel: '酷狗推荐 FM',
        readyText: '来自酷狗 FM 推荐',
        playlistName: '酷狗推荐 FM',
      };
    case 'spotify':
      return {
        endpoint: '/api/spotify/recommendations?limit=12',
        sectionTitle: '个性化推荐',
        cardLabel: 'Spotify 推荐',
        readyText: '来自 Spotify 个性化推荐',
        playlistName: 'Spotify 个性化推荐',
      };
    default:
      return null;
  }
}

function homePlatformRecommendationSourceLabel(source: string): string {
  return isServiceKey(source) ? SERVICE_NAMES[source].centre : '当前平台';
}

function recommendationList(): HTMLElement | null {
  return document.getElementById('home-platform-recommend-list');
}

// ---- Opening and closing ----

/** Opens the centre on a service; without one, on the first that has something to say. */
function openHomePlatformRecommendations(preferredSource?: ServiceKey): void {
  // Repeated at each opening in case the elements weren't there the first time; once bound, the
  // call does nothing.
  bindHomePlatformRecommendationControls();
  const mask = document.getElementById('home-platform-recommend-mask');
  if (!mask) return;
  const state = homePlatformRecommendationState;
  // Must be read before the tab takes the focus below, or closing would return the focus into the
  // hidden dialog.
  state.previousFocus = document.activeElement as HTMLElement | null;
  state.openedByKeyboard = focusFromKeyboard;
  state.open = true;
  mask.classList.add('show');
  mask.setAttribute('aria-hidden', 'false');
  const source = isServiceKey(preferredSource) ? preferredSource : defaultRecommendationSource();
  loadHomePlatformRecommendations(source);
  // Waits until the current event has run its course, then moves the focus to the tab. It doesn't
  // wait for the suggestions.
  setTimeout(() => document.querySelector<HTMLElement>(`[data-home-recommend-source="${source}"]`)?.focus(), 0);
}

/**
 * The first match wins: with NetEase logged out, Qishui configured and Kugou logged in, the answer
 * is 'qishui'. For Qishui and Spotify being configured is enough. With no account at all it is
 * 'netease', whose page then asks for a login.
 */
function defaultRecommendationSource(): ServiceKey {
  if (loginStatus.loggedIn) return 'netease';
  if (qishuiLoginStatus.loggedIn || qishuiLoginStatus.configured) return 'qishui';
  if (kugouLoginStatus.loggedIn) return 'kugou';
  return spotifyLoginStatus.loggedIn || spotifyLoginStatus.configured ? 'spotify' : 'netease';
}

function openHomeDashboardRadio(): void {
  openHomePlatformRecommendations();
}

function openHomeDashboardCharts(): void {
  openHomePlatformRecommendations('netease');
}

function closeHomePlatformRecommendations(): void {
  const mask = document.getElementById('home-platform-recommend-mask');
  if (!mask) return;
  mask.classList.remove('show');
  mask.setAttribute('aria-hidden', 'true');
  const state = homePlatformRecommendationState;
  state.open = false;
  // Taken out before the state is cleared, so the timer keeps its own reference and the state no
  // longer holds on to an element that may leave the page.
  const { previousFocus, openedByKeyboard } = state;
  state.previousFocus = null;
  if (previousFocus?.focus) setTimeout(() => giveFocus(previousFocus, openedByKeyboard), 0);
}

// ---- Loading ----

/** Selects a service's tab and loads what it shows. */
async function loadHomePlatformRecommendations(source: ServiceKey, force = false): Promise<void> {
  const key = source || 'netease';
  homePlatformRecommendationState.source = key;
  // Marks the new tab at once, before any reply. Drawing goes by the source selected at that
  // moment, so a late reply for a tab the user has left redraws the current tab and doesn't bring
  // the old one back.
  renderHomePlatformRecommendations();
  try {
    if (key === 'netease') await loadHomePlatformNeteaseRecommendations(force);
    else await loadHomePlatformFeedRecommendations(key, force);
  } catch (error) {
    // Callers don't await this function, so an error that got past here would become an unhandled
    // rejection.
    console.warn('[HomePlatformRecommendations]', error);
  }
  renderHomePlatformRecommendations();
}

/** NetEase's tab shows what the home screen has loaded anyway. */
async function loadHomePlatformNeteaseRecommendations(force = false): Promise<void> {
  const state = homePlatformRecommendationState;
  // A refresh pressed during a load is dropped, not queued.
  if (state.neteaseLoading) return;
  state.neteaseLoading = true;
  renderHomePlatformRecommendations();
  try {
    // The home screen may have started the same load. Waiting for it first lets an unforced call
    // use its result and skip a second request.
    if (homeDiscoverState.loading) await waitForHomeDiscoverIdle(HOME_DISCOVER_WAIT_MS);
    if (force || !homeDiscoverState.loaded) await loadHomeDiscover(force);
    if (homeDiscoverState.loading) await waitForHomeDiscoverIdle(HOME_DISCOVER_WAIT_MS);
    // These podcasts are stored for the home screen; this dialog draws none of them. An empty or
    // malformed reply leaves the earlier list in place.
    if (force || !homeDiscoverState.podcasts.length) {
      const { podcasts } = await apiJson(`/api/podcast/hot?limit=8&t=${Date.now()}`, { timeoutMs: 12_000 });
      if (Array.isArray(podcasts) && podcasts.length) homeDiscoverState.podcasts = podcasts;
    }
  } catch (error) {
    console.warn('[HomePlatformNetease]', error);
  } finally {
    // Runs after a failure too; otherwise the tab would show its loading text for good and refuse
    // every later load.
    state.neteaseLoading = false;
    renderHomePlatformRecommendations();
  }
}

async function loadHomePlatformFeedRecommendations(source: ServiceKey, force = false): Promise<void> {
  const config = homePlatformRecommendationFeedConfig(source);
  const feed = homePlatformRecommendationState.feeds[source];
  // Without `force` a feed is asked for once. Even with it, a running request isn't doubled.
  if (!config || !feed || feed.loading || (feed.loaded && !force)) return;
  // The old songs stay in the feed meanwhile, but the view checks `loading` first and so doesn't
  // show them.
  Object.assign(feed, { loading: true, error: '', message: '' });
  renderHomePlatformRecommendations();
  try {
    const reply = await apiJson(`${config.endpoint}&t=${Date.now()}`, { timeoutMs: 14_000 });
    // `??` passes over only null and undefined: an empty `songs` array is taken as the answer, and
    // `tracks` isn't looked at.
    const songs = reply.songs ?? reply.tracks ?? reply.items ?? reply.recommendations;
    feed.songs = Array.isArray(songs) ? songs.filter(Boolean).map(cloneSong) : [];
    // A reply can carry an error code without throwing. If it brings songs as well, the view shows
    // the songs and the code stays unseen.
    feed.error = String(reply.error ?? '');
    feed.message = String(reply.message ?? '');
    feed.mode = String(reply.mode ?? '');
    feed.fallback = !!reply.fallback;
  } catch (error: any) {
    console.warn(`[HomePlatformFeed:${source}]`, error);
    Object.assign(feed, { songs: [], error: error?.message || 'PLATFORM_FEED_FAILED', message: '' });
  } finally {
    // Set on success and failure alike, and before the drawing that follows, which would otherwise
    // still show the loading text.
    Object.assign(feed, { loaded: true, loading: false });
    renderHomePlatformRecommendations();
  }
}

// ---- Drawing ----

function renderHomePlatformRecommendations(): void {
  const mask = document.getElementById('home-platform-recommend-mask');
  const list = recommendationList();
  const status = document.getElementById('home-platform-recommend-status');
  if (!mask || !list || !status) return;
  const { source, feeds } = homePlatformRecommendationState;
  for (const tab of document.querySelectorAll<HTMLElement>('[data-home-recommend-source]')) {
    const selected = tab.dataset.homeRecommendSource === source;
    tab.setAttribute('aria-selected', String(selected));
    tab.classList.toggle('active', selected);
  }
  const feed = feeds[source];
  const config = homePlatformRecommendationFeedConfig(source);
  const view =
    source === 'netease'
      ? neteaseRecommendationView()
      : feed && config
        ? feedRecommendationView(source, feed, config)
        : {
            status: `${homePlatformRecommendationSourceLabel(source)} 暂无平台推荐接口`,
            html: homePlatformRecommendationEmptyHtml(source),
          };
  setText(status, view.status);
  status.classList.toggle('is-error', !!view.failed);
  list.innerHTML = view.html;
  // The grid has to be in the page first, because its columns and position are measured. The
  // markup above replaced the old grid with an empty one, so the cards are drawn anew each time.
  if (source === 'netease') renderHomePlatformDailyWindow(true);
}

interface RecommendationView {
  status: string;
  html: string;
  failed?: boolean;
}

const RECOMMENDATIONS_LOADING_HTML = '<div class="home-platform-recommend-loading">正在同步推荐内容</div>';

function neteaseRecommendationView(): RecommendationView {
  const { loading, loggedIn, error, songs } = homeDiscoverState;
  // Loading hides songs that are already there, also during a refresh.
  if (loading || homePlatformRecommendationState.neteaseLoading) {
    return { status: '正在读取网易云平台推荐…', html: RECOMMENDATIONS_LOADING_HTML };
  }
  // Cut from the front, so a card's index is also its index in the full list, which
  // `openHomePlaylist` relies on.
  const playlists = homeDiscoverState.playlists.slice(0, 6);
  if (!playlists.length && !songs.length) {
    const message = loggedIn
      ? '平台本次没有返回推荐内容，未使用搜索结果补位。'
      : '登录网易云后可读取推荐歌单与每日推荐，未使用关键词搜索替代。';
    return {
      status: error ? '网易云推荐读取失败' : '网易云暂未返回推荐内容',
      html: homePlatformRecommendationEmptyHtml('netease', message),
      failed: !!error,
    };
  }
  let html = '';
  if (playlists.length) {
    const cards = playlists.map((pl, i) => homePlatformRecommendationCard('netease-playlist', i, pl, '网易云推荐歌单'));
    html += recommendationSectionHtml('推荐歌单', cards);
  }
  if (songs.length) {
    // The grid and the count are left empty here; `renderHomePlatformDailyWindow` finds both by id
    // and fills them.
    html += `<section>
      <h3>每日推荐<span id="home-platform-daily-count" class="home-platform-daily-count"></span></h3>
      <div id="home-platform-daily-grid" class="home-platform-daily-grid" role="list" aria-label="全部每日推荐"></div>
    </section>`;
  }
  const status = songs.length
    ? `已读取全部 ${songs.length} 首每日推荐；滚动时仅渲染视窗附近歌曲`
    : '来自网易云推荐歌单';
  return { status, html };
}

function feedRecommendationView(
  source: ServiceKey,
  feed: RecommendationFeedState,
  config: RecommendationFeedConfig,
): RecommendationView {
  const label = homePlatformRecommendationSourceLabel(source);
  if (feed.loading) return { status: `正在读取${label}平台推荐…`, html: RECOMMENDATIONS_LOADING_HTML };
  if (feed.songs.length) {
    const { title, cardLabel, status } = feedWords(source, feed, config);
    const cards = feed.songs.map((song, i) => homePlatformRecommendationCard(`${source}-song`, i, song, cardLabel));
    return { status, html: recommendationSectionHtml(title, cards) };
  }
  // A missing account isn't a failure: 'LOGIN_REQUIRED' gives the hint to connect, while
  // 'PLATFORM_FEED_FAILED' gives the error text and the error style. No songs and no code also
  // lead to the hint.
  const needsAccount = /AUTH_REQUIRED|LOGIN_REQUIRED|NOT_CONFIGURED/i.test(feed.error);
  const failed = !!feed.error && !needsAccount;
  const message =
    feed.message ||
    (failed ? '推荐接口当前不可用，未使用关键词搜索补位。' : `连接${label}后可读取平台推荐，未使用关键词搜索替代。`);
  return {
    status: `${label}${failed ? '推荐读取失败' : '暂未返回推荐内容'}`,
    html: homePlatformRecommendationEmptyHtml(source, message),
    failed,
  };
}

// Songs that aren't the service's choice but the user's own are called that.
function feedWords(source: ServiceKey, feed: RecommendationFeedState, config: RecommendationFeedConfig) {
  if (source === 'qishui' && feed.fallback) {
    const status = '汽水推荐 Feed 暂不可用，当前显示你的喜欢与最近播放';
    return { title: '你的音乐', cardLabel: '汽水喜欢 / 最近播放', status };
  }
  if (source === 'spotify' && feed.mode === 'liked-affinity') {
    return { title: '你的喜欢', cardLabel: 'Spotify 喜欢的歌曲', status: '来自 Spotify Web API 的喜欢歌曲' };
  }
  if (source === 'spotify' && feed.mode === 'personal-top') {
    return { title: '你的常听', cardLabel: 'Spotify 常听歌曲', status: '来自 Spotify Web API 的个人常听' };
  }
  return { title: config.sectionTitle, cardLabel: config.cardLabel, status: config.readyText };
}

/**
 * Title and cards go in as markup, so the title must be fixed text and the cards must have escaped
 * their own contents.
 */
function recommendationSectionHtml(title: string, cards: string[]): string {
  return `<section><h3>${title}</h3><div class="home-platform-recommend-grid">${cards.join('')}</div></section>`;
}

function homePlatformRecommendationEmptyHtml(source: string, message?: string): string {
  const text = message || '当前版本没有可验证的平台推荐接口，未使用关键词搜索替代。';
  return `<div class="home-platform-recommend-empty">
    <b>${homePlatformRecommendationSourceLabel(source)} 暂无可用推荐</b><span>${escHtml(text)}</span>
  </div>`;
}

function homePlatformRecommendationCard(
  kind: RecommendationCardKind,
  index: number,
  item: Song | PlaylistRecord,
  label: string,
): string {
  const subtitle =
    kind === 'netease-playlist'
      ? recommendedPlaylistSubtitle(item as PlaylistRecord)
      : homeDashboardSubtitle(item as Song) || label;
  const cover = item.cover || item.picUrl || homeDashboardSongCover(item as Song, 180);
  // An empty cover makes the whole expression empty, so no style attribute is written. The
  // escaping also covers the quotes around the URL, which would otherwise end the attribute.
  const style = cover && ` style="${escHtml(`background-image: url("${cssImageUrl(cover)}")`)}"`;
  return `<button type="button" class="home-platform-recommend-card" data-home-recommend-kind="${kind}"
    data-home-recommend-index="${index}">
    <span class="home-platform-recommend-cover"${style}></span>
    <span class="home-platform-recommend-copy">
      <span class="home-platform-recommend-label">${escHtml(label)}</span>
      <b>${escHtml(item.name || item.title || '未命名内容')}</b>
      <small>${escHtml(subtitle)}</small>
    </span>
    <span aria-hidden="true">›</span>
  </button>`;
}

function recommendedPlaylistSubtitle({ trackCount, playCount }: PlaylistRecord): string {
  const plays = compactHomeCount(playCount);
  return `${trackCount ? `${trackCount} 首` : '推荐歌单'}${plays && ` · ${plays} 播放`}`;
}

// ---- The daily songs: only the rows near the visible part are drawn ----

function renderHomePlatformDailyWindow(force = false): void {
  if (homePlatformRecommendationState.source !== 'netease') return;
  const list = recommendationList();
  const grid = document.getElementById('home-platform-daily-grid');
  if (!list || !grid) return;
  const { songs } = homeDiscoverState;
  const columns = homePlatformRecommendationGridColumns(grid);
  // Where the grid begins within the list's scrolled content, the same at any scroll position: a
  // grid 100 px above the list's top edge after scrolling 400 px begins at 300.
  const offsetTop = grid.getBoundingClientRect().top - list.getBoundingClientRect().top + list.scrollTop;
  const range = homePlatformRecommendationDailyRange(
    songs.length,
    columns,
    list.scrollTop,
    list.clientHeight,
    offsetTop,
  );
  const { start, end, topRows, bottomRows } = range;
  // Names what was drawn, so scrolling within the same rows leaves the cards untouched. It holds
  // the number of songs but not which they are, so other songs of equal number need `force`.
  const signature = [songs.length, columns, start, end].join('|');
  if (!force && grid.dataset.renderWindow === signature) return;
  const cards = songs
    .slice(start, end)
    .map((song, i) => homePlatformRecommendationCard('netease-song', start + i, song, '网易云每日推荐'));
  grid.innerHTML =
    homePlatformRecommendationSpacer(topRows, 'top') +
    cards.join('') +
    homePlatformRecommendationSpacer(bottomRows, 'bottom');
  grid.dataset.renderWindow = signature;
  grid.ariaLabel = `全部每日推荐，共 ${songs.length} 首`;
  const count = songs.length ? ` · ${start + 1}–${end} / ${songs.length}` : '';
  setText(document.getElementById('home-platform-daily-count'), count);
}

/**
 * Works in whole rows. For 100 songs in 2 columns, scrolled 1000 px in a 500 px list with the grid
 * at 160: 840 px are past, so row 10 is the first visible and 6 rows fit. With 3 extra on each
 * side, rows 7 to 18 are drawn: songs 14 to 37, with 7 empty rows above and 31 below.
 */
function homePlatformRecommendationDailyRange(
  total: number,
  columns: number,
  scrollTop: number,
  viewportHeight: number,
  gridOffsetTop: number,
): DailyGridRange {
  const count = Math.max(0, Number(total) || 0);
  const width = Math.max(1, Number(columns) || 1);
  const rows = Math.ceil(count / width);
  if (!rows) return { start: 0, end: 0, topRows: 0, bottomRows: 0 };
  const scrolled = Math.max(0, (Number(scrollTop) || 0) - (Number(gridOffsetTop) || 0));
  const height = Number(viewportHeight) || HOME_PLATFORM_DAILY_FALLBACK_HEIGHT;
  const firstVisible = Math.floor(scrolled / HOME_PLATFORM_DAILY_ROW_HEIGHT);
  const visible = Math.max(1, Math.ceil(height / HOME_PLATFORM_DAILY_ROW_HEIGHT));
  const most = Math.max(1, Math.floor(HOME_PLATFORM_DAILY_MAX_RENDERED_CARDS / width));
  const drawn = Math.min(most, visible + 2 * HOME_PLATFORM_DAILY_OVERSCAN_ROWS);
  let first = Math.max(0, firstVisible - HOME_PLATFORM_DAILY_OVERSCAN_ROWS);
  const last = Math.min(rows, first + drawn);
  // At the end of the list the window moves back to keep its full size: with 50 rows and 12 to
  // draw, a first row of 43 becomes 38.
  if (last === rows) first = Math.max(0, last - drawn);
  return {
    start: first * width,
    end: Math.min(count, last * width),
    topRows: first,
    bottomRows: rows - last,
  };
}

/**
 * The computed value lists one width per column, so '280px 280px' gives 2. Without a grid layout
 * the width decides.
 */
function homePlatformRecommendationGridColumns(grid: HTMLElement): number {
  const template = getComputedStyle(grid).gridTemplateColumns;
  if (template && template !== 'none') return template.trim().split(/\s+/).length;
  return grid.clientWidth > 560 ? 2 : 1;
}

function homePlatformRecommendationSpacer(rows: number, position: 'top' | 'bottom'): string {
  if (!(rows > 0)) return '';
  // One gap is left out, because the grid adds its own between the spacer and the next row: 7 rows
  // make 7 × 84 − 8 = 580 px.
  const height = Math.max(0, rows * HOME_PLATFORM_DAILY_ROW_HEIGHT - HOME_PLATFORM_DAILY_GAP);
  return `<div class="home-platform-recommend-spacer" data-home-recommend-spacer="${position}" aria-hidden="true" style="height: ${height}px"></div>`;
}

function scheduleHomePlatformDailyWindowRender(): void {
  // While a frame is booked the right side isn't evaluated, so a burst of scroll events costs one
  // drawing. The id is cleared first in the frame, so the next scroll can book again.
  homePlatformRecommendationDailyRenderRaf ||= requestAnimationFrame(() => {
    homePlatformRecommendationDailyRenderRaf = 0;
    renderHomePlatformDailyWindow();
  });
}

// ---- Presses ----

function bindHomePlatformRecommendationControls(): void {
  const mask = document.getElementById('home-platform-recommend-mask');
  const list = recommendationList();
  if (homePlatformRecommendationControlsBound || !mask || !list) return;
  homePlatformRecommendationControlsBound = true;
  const on = (id: string, act: (event: MouseEvent) => void) =>
    document.getElementById(id)?.addEventListener('click', act);
  on('home-platform-recommend-tabs', ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>('[data-home-recommend-source]');
    if (tab) loadHomePlatformRecommendations(normalizeAccountProviderKey(tab.dataset.homeRecommendSource));
  });
  on('home-platform-recommend-close', closeHomePlatformRecommendations);
  on('home-platform-recommend-done', closeHomePlatformRecommendations);
  on('home-platform-recommend-refresh', () =>
    loadHomePlatformRecommendations(homePlatformRecommendationState.source, true),
  );
  // Listens on the list, not on the cards, because every drawing replaces them.
  list.addEventListener('click', onRecommendationCardClick);
  list.addEventListener('scroll', scheduleHomePlatformDailyWindowRender, { passive: true });
  window.addEventListener('resize', scheduleHomePlatformDailyWindowRender, { passive: true });
  mask.addEventListener('click', event => {
    // A press inside the dialog bubbles up to the mask too, but with another target.
    if (event.target === mask) closeHomePlatformRecommendations();
  });
  document.addEventListener('keydown', event => {
    // This listener stays for the life of the page, so it acts only while the dialog is the
    // topmost layer; one above it gets Escape first.
    if (event.key !== 'Escape' || layerOnTop() !== mask) return;
    // The player's own Escape would go on to close what lies behind.
    event.preventDefault();
    event.stopImmediatePropagation();
    closeHomePlatformRecommendations();
  });
}

function onRecommendationCardClick({ target }: MouseEvent): void {
  const card = (target as Element).closest<HTMLElement>('[data-home-recommend-kind]');
  if (!card) return;
  const { homeRecommendKind: kind = '', homeRecommendIndex } = card.dataset;
  const index = Number(homeRecommendIndex) || 0;
  closeHomePlatformRecommendations();
  if (kind === 'netease-playlist') openHomePlaylist(index);
  else if (kind === 'netease-song') playHomeSong(index);
  else playHomePlatformFeedSong(normalizeAccountProviderKey(kind.replace(/-song$/, '')), index);
}

function playHomePlatformFeedSong(source: ServiceKey, index: number): void {
  const config = homePlatformRecommendationFeedConfig(source);
  const songs = homePlatformRecommendationState.feeds[source]?.songs;
  if (!config || !songs?.length) return;
  releaseHome();
  const context = { type: 'home-platform-recommendation', playlistName: config.playlistName };
  // Hands over the whole feed with the pressed index, not the one song.
  startFromHome(`[HomePlatformFeedPlay:${source}]`, () =>
    playSongsFromHome(songs, index, `home-platform-${source}`, { context, scrollCurrent: true }),
  );
}
