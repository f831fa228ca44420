// The search box: what is typed, where it is searched, and the searches made before.

const SEARCH_HISTORY_STORE_KEY = 'vorlane-search-history';
/**
 * Written with the list but not consulted on reading, where the shape of the stored data decides.
 */
const SEARCH_HISTORY_STORE_VERSION = 3;
const SEARCH_HISTORY_LIMIT = 10;
/**
 * The order matters when one list a mode is read from the store: the lists are joined in this
 * order, so the earlier modes' queries come first and survive the limit.
 */
const SEARCH_HISTORY_MODES: SearchMode[] = ['song', ...ACCOUNT_PROVIDER_KEYS, 'podcast'];
const SEARCH_TYPING_PAUSE_MS = 180;

interface SearchHistoryState {
  version: number;
  /** Newest first. */
  items: string[];
}

/** The user has left the search: the next one starts from the field. */
var searchWasLeft = false;

/** Where the pointer went down last: "ahead" of the field, which was on its way there. */
var searchPress: 'beside' | 'inside' | 'ahead' = 'beside';

/** The whole search, with field, modes and results: what slides in from the top. */
const $searchArea = document.getElementById('search-area')!;

// ---- Modes: all services, one of them, or podcasts ----

function isMusicSearchMode(mode: string): boolean {
  return mode !== 'podcast';
}

function setSearchMode(mode: string): void {
  searchWasLeft = false;
  // An unknown mode falls back to all services. Choosing the current mode again stops at the next
  // line and keeps its list.
  const known = SEARCH_HISTORY_MODES.find(known => known === mode) ?? 'song';
  if (known === searchMode) return;
  searchMode = known;
  updateSearchModeTabs();
  // Must come before `doSearch`: it raises the request number and drops the timer, which would
  // otherwise hit the new search.
  clearSearchResults();
  setPeek($searchArea, true, 'search');
  doSearch($input.value);
}

function updateSearchModeTabs(): void {
  for (const mode of SEARCH_HISTORY_MODES) {
    const tab = document.getElementById(`search-mode-${mode}`);
    tab?.classList.toggle('active', mode === searchMode);
    tab?.setAttribute('aria-selected', String(mode === searchMode));
  }
  // A mode without an entry, such as 'song', gets the general text below.
  const placeholders: Partial<Record<SearchMode, string>> = {
    podcast: '搜索播客、电台...',
    kugou: '搜索酷狗音乐...',
    qq: '搜索 QQ 音乐...',
    netease: '搜索网易云音乐...',
    qishui: '搜索汽水音乐匹配源...',
    spotify: '搜索 Spotify 匹配源...',
  };
  $input.placeholder = placeholders[searchMode] ?? '搜索歌曲、歌手...';
  requestAnimationFrame(() => updateSearchPillGlassDisplacementMap());
}

// ---- The list's states ----

/** Drops the list and whatever is still on its way to it. */
function clearSearchResults(): void {
  // Stops a search that still waits for the typing pause; the next call deals with those already
  // sent.
  clearTimeout(searchTimer);
  forgetSearchAnswers();
  playlist = [];
  podcastResults = [];
  podcastPrograms = [];
  podcastCurrentRadio = null;
  hideSearchList();
}

/**
 * Answers under way fail their test against the raised number. Without a last query, song lists no
 * longer count as current, so frames and pages that were waiting for them add nothing.
 */
function forgetSearchAnswers(): void {
  searchRequestSeq++;
  searchLastResultQuery = '';
  resetSearchMusicRenderState();
}

function hideSearchList(): void {
  $results.innerHTML = '';
  $results.classList.remove('show');
  setSearchHistorySurface(false);
}

function setSearchHistorySurface(on: boolean): void {
  $results.classList.toggle('search-history-surface', on);
}

/**
 * Runs from the observer at the end of the file, so code that fills or hides the list needn't call
 * it. History chips under an empty field don't count as results, except in podcast mode.
 */
function syncSearchAreaResultState(): void {
  const isOpen = $results.classList.contains('show') && $results.children.length > 0;
  const hasIntent = !!$input.value.trim() || searchMode === 'podcast';
  $searchArea.classList.toggle('has-results', isOpen && hasIntent);
}

/** What an empty box offers. */
function showSearchStart(): void {
  // The call does the drawing too: it shows the chips, or hides the list when there are none.
  // Popular podcasts are fetched only in the latter case.
  if (!renderSearchHistory() && searchMode === 'podcast') loadPodcastHot();
}

// ---- History ----

function emptySearchHistoryState(): SearchHistoryState {
  return { version: SEARCH_HISTORY_STORE_VERSION, items: [] };
}

/**
 * Keeps the first spelling of queries that differ only in case or outer spaces, and their order:
 * ['Jazz ', 'jazz', '', 'Rock'] gives ['Jazz', 'Rock']. Anything but an array gives an empty list.
 */
function normalizeSearchHistoryItems(items: unknown): string[] {
  const byText = new Map<string, string>();
  for (const item of Array.isArray(items) ? items : []) {
    const text = String(item ?? '').trim();
    if (text && !byText.has(text.toLowerCase())) byText.set(text.toLowerCase(), text);
  }
  return [...byText.values()].slice(0, SEARCH_HISTORY_LIMIT);
}

/** Also reads what earlier versions stored: a bare list, or one list a mode. */
function readSearchHistoryState(): SearchHistoryState {
  const stored = readStoredJson(SEARCH_HISTORY_STORE_KEY);
  // The lists of the modes stand either under `modes` or directly in the stored object.
  const modes = stored?.modes && typeof stored.modes === 'object' ? stored.modes : stored;
  const list = [stored, stored?.items].find(Array.isArray);
  // Without a single list, those of the modes are joined: { song: ['a'], qq: ['b', 'A'] } gives a,
  // b, A, of which normalizing leaves a and b.
  const items = list ?? SEARCH_HISTORY_MODES.flatMap(mode => (Array.isArray(modes?.[mode]) ? modes[mode] : []));
  return { version: SEARCH_HISTORY_STORE_VERSION, items: normalizeSearchHistoryItems(items) };
}

function writeSearchHistoryState(state: SearchHistoryState): void {
  saveStoredJson(SEARCH_HISTORY_STORE_KEY, {
    version: SEARCH_HISTORY_STORE_VERSION,
    items: normalizeSearchHistoryItems(state?.items),
  });
}

function readSearchHistory(): string[] {
  return readSearchHistoryState().items;
}

function writeSearchHistory(items: string[]): void {
  writeSearchHistoryState({ version: SEARCH_HISTORY_STORE_VERSION, items });
}

function rememberSearchQuery(q: string): void {
  // Putting the query in front is enough: on writing, its older copy drops out as a duplicate, and
  // an eleventh entry falls off the end.
  if (q?.trim()) writeSearchHistory([q, ...readSearchHistory()]);
}

function clearSearchHistory(): void {
  // Stored first, because `showSearchStart` reads the history anew.
  writeSearchHistoryState(emptySearchHistoryState());
  showSearchStart();
}

function runSearchHistory(q: string): void {
  const query = q?.trim();
  if (!query) return;
  // Setting the value by script fires no input event, so the search is started here. With the text
  // in place, the focus below doesn't bring the history back.
  $input.value = query;
  setPeek($searchArea, true, 'search');
  doSearch(query);
  $input.focus();
}

/** False when there's none to show. */
function renderSearchHistory(): boolean {
  // The chips replace song rows: without a key the scroll listener stays idle, and a page still
  // loading can't append to them.
  resetSearchMusicRenderState();
  const chips = readSearchHistory()
    .map(escHtml)
    .map(text => `<button type="button" class="search-history-chip" data-history-query="${text}">${text}</button>`);
  if (!chips.length) {
    hideSearchList();
    return false;
  }
  $results.innerHTML =
    '<div class="search-history"><div><span>搜索历史</span>' +
    '<button type="button" class="search-history-clear" data-clear-history="1">清空</button></div>' +
    `<div class="search-history-list">${chips.join('')}</div></div>`;
  setSearchHistorySurface(true);
  $results.classList.add('show');
  requestAnimationFrame(() => updateSearchPillGlassDisplacementMap());
  return true;
}

// ---- Input ----

function followSearchTyping(): void {
  // Each change starts the pause anew, so a search runs only once typing rests.
  clearTimeout(searchTimer);
  forgetSearchAnswers();
  const query = $input.value.trim();
  if (!query) {
    playlist = [];
    showSearchStart();
    return;
  }
  if (isMusicSearchMode(searchMode)) showSearchingLine(query);
  searchTimer = window.setTimeout(() => doSearch($input.value), SEARCH_TYPING_PAUSE_MS);
}

function followSearchFocus(): void {
  // Without the tabs nobody could lead it back to all services.
  if (searchWasLeft && !diyPlayerMode) setSearchMode('song');
  searchWasLeft = false;
  setPeek($searchArea, true, 'search');
  // A click beside the search only hides the list and leaves its rows, which can therefore be
  // shown again without a new search.
  if (!$input.value.trim()) showSearchStart();
  else if ($results.children.length) $results.classList.add('show');
}

function followSearchKey(event: KeyboardEvent): void {
  // An input method's own keys: Enter takes a suggested word.
  if (event.isComposing) return;
  if (event.key === 'Enter') {
    event.preventDefault();
    // Otherwise the search waiting for the typing pause would run as well.
    clearTimeout(searchTimer);
    // If the songs of this very query are listed, Enter merely shows them. A list of radios has an
    // empty `playlist` and is searched again.
    const isListed = searchResultKey($input.value) === searchLastResultQuery && playlist.length > 0;
    if ($input.value.trim() && isListed) $results.classList.add('show');
    else doSearch($input.value);
  } else if (event.key === 'ArrowDown' && $results.classList.contains('show')) {
    event.preventDefault();
    focusLeader = 'remote'; // the next arrow goes on in the list, even if the field was clicked
    $results.querySelector<HTMLElement>('button, [role="button"]')?.focus();
  } else if (event.key === 'Escape') {
    leaveSearch();
  }
}

/**
 * The text stays in the field, unlike the list. On the empty home page the search area isn't
 * pushed out.
 */
function leaveSearch(): void {
  $input.blur();
  searchWasLeft = true;
  clearSearchResults();
  if (!emptyHomeActive) setPeek($searchArea, false, 'search');
}

function followSearchPress({ target, pointerType, clientY }: PointerEvent): void {
  searchPress = $searchArea.contains(target as Element) ? 'inside' : 'beside';
  const isComing = searchPeekRevealPending || $searchArea.classList.contains('peek');
  // The pointer is in the strip at the top edge while the field is still higher up, for instance
  // with its bottom at -20 and the pointer at 5.
  const isAbove = clientY < SEARCH_EDGE_PX && $input.getBoundingClientRect().bottom < clientY;
  // A press on some other control belongs to that control; only the search itself or the canvas
  // lets the field claim it.
  const isFree = searchPress === 'inside' || (target as Element).closest('#canvas-container');
  if (isComing && isAbove && isFree && pointerType !== 'touch') searchPress = 'ahead';
}

function followPageClick(event: MouseEvent): void {
  // Who lets go elsewhere has selected text, and the click is then their common parent's. Keys and scripts press nothing.
  const press = event.detail ? searchPress : $searchArea.contains(event.target as Element) ? 'inside' : 'beside';
  if (press === 'ahead') {
    // The click was meant for the field, so what happens to lie under the pointer mustn't get it.
    event.stopPropagation();
    $input.focus();
  }
  if (press !== 'beside') return;
  searchWasLeft = true;
  $results.classList.remove('show');
  // At the edge the pointer has just brought the field.
  const isAtEdge = !!event.detail && event.clientY < SEARCH_EDGE_PX;
  if (!emptyHomeActive && !isAtEdge) setPeek($searchArea, false, 'search');
}

function followSearchListClick(event: MouseEvent): void {
  const target = event.target as Element;
  const chip = target.closest<HTMLElement>('[data-history-query]');
  // Pressing the line also brings more, which helps where no `IntersectionObserver` exists.
  if (target.closest('[data-search-load-more]')) appendNextSearchResults();
  else if (target.closest('[data-clear-history]')) clearSearchHistory();
  else if (chip) runSearchHistory(chip.dataset.historyQuery!);
  else return;
  event.stopPropagation();
}

$input.addEventListener('input', followSearchTyping);
$input.addEventListener('focus', followSearchFocus);
$input.addEventListener('keydown', followSearchKey);
document.getElementById('search-box')?.addEventListener('click', () => $input.focus());

// Listens on the container, because the chips and the line at the end are replaced again and
// again.
$results.addEventListener('click', followSearchListClick);
$results.addEventListener(
  'scroll',
  () => {
    if (!searchMusicRenderState.key || !$results.classList.contains('show')) return;
    // With a height of 1000, scrolled by 540 and 400 visible, 60 px are left, which is within the
    // margin. Firing alongside the observer does no harm: `appendNextSearchResults` refuses while
    // rows or a page are on their way.
    const below = $results.scrollHeight - $results.scrollTop - $results.clientHeight;
    if (below <= SEARCH_LOAD_MORE_MARGIN) appendNextSearchResults();
  },
  { passive: true },
);

// Before anybody keeps them to himself.
document.addEventListener('pointerdown', followSearchPress, true);
document.addEventListener('click', followPageClick, true);

if (typeof MutationObserver === 'function') {
  // Watches the list's own children and class, not deeper ones; the class that the callback sets
  // is on the search area and doesn't trigger it again.
  const changes = { childList: true, attributes: true, attributeFilter: ['class'] };
  new MutationObserver(syncSearchAreaResultState).observe($results, changes);
}
// Brings tabs and placeholder in line with the initial mode, without starting a search.
updateSearchModeTabs();
