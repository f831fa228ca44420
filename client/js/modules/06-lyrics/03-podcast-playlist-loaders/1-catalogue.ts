// The catalogue: the playlists of every signed-in account as one list (`userPlaylists`), and the podcast collections.
// The first pages of all services come at once, the rest one after the other in the background. A new sync replaces
// `playlistCatalogSyncState`, and the replies of the older one no longer count.

const CATALOG_PAGE_TIMEOUT_MS = 15000;
const PODCAST_CATALOG_TIMEOUT_MS = 12000;
/**
 * Pause between two background pages, counted from the end of one to the start of the next.
 */
const CATALOG_PAGE_GAP_MS = 180;
// A refresh joins a sync as young as this, when forced and when not. An older one may never end.
const CATALOG_SHARED_SYNC_MS = { forced: 1200, idle: 20_000 };

// What a refresh is to replace, by service. It comes back when the first page can't be had.
var replacedCatalogPlaylists: Partial<Record<ServiceKey, PlaylistRecord[]>> = {};

// ---- The services' lists ----

function playlistCatalogProviderLoggedIn(provider: ServiceKey): boolean {
  return isServiceKey(provider) && hasPlatformLogin(provider);
}

/**
 * Hands out the stored array itself, not a copy. A key outside the five gets a new empty array.
 */
function playlistCatalogProviderArray(provider: ServiceKey): PlaylistRecord[] {
  switch (provider) {
    case 'netease':
      return neteasePlaylists;
    case 'qq':
      return qqPlaylists;
    case 'kugou':
      return kugouPlaylists;
    case 'qishui':
      return qishuiPlaylists;
    case 'spotify':
      return spotifyPlaylists;
    default:
      return [];
  }
}

/**
 * Anything but an array empties the list. Each call also drops the rows set aside for that
 * service, so rows must be set aside after this call, not before.
 */
function setPlaylistCatalogProviderArray(provider: ServiceKey, rows: unknown): void {
  const list: PlaylistRecord[] = Array.isArray(rows) ? rows : [];
  if (provider === 'netease') neteasePlaylists = list;
  else if (provider === 'qq') qqPlaylists = list;
  else if (provider === 'kugou') kugouPlaylists = list;
  else if (provider === 'qishui') qishuiPlaylists = list;
  else if (provider === 'spotify') spotifyPlaylists = list;
  delete replacedCatalogPlaylists[provider];
}

/**
 * Only NetEase and Spotify get a range in the address, with the offset held at 0 or above, the
 * limit at 1 or above and Spotify's limit at 500 or below. An unknown service gives an empty
 * string.
 */
function playlistCatalogPageUrl(provider: ServiceKey, offset = 0, limit = PLAYLIST_CATALOG_FIRST_PAGE_SIZE): string {
  const from = Math.max(0, offset);
  const count = Math.max(1, limit);
  switch (provider) {
    case 'netease':
      return `/api/user/playlists?paged=1&limit=${count}&offset=${from}`;
    case 'spotify':
      return `/api/spotify/user/playlists?limit=${Math.min(count, 500)}&offset=${from}`;
    default:
      return isServiceKey(provider) ? `/api/${provider}/user/playlists` : '';
  }
}

/** Every playlist once, marked with its service. */
function mergePlaylistCatalogRows(
  existing: PlaylistRecord[],
  incoming: PlaylistRecord[],
  provider: ServiceKey,
): PlaylistRecord[] {
  const merged = new Map<string, PlaylistRecord>();
  // The first row with an id wins, so [A, B] and incoming [B, C] give A, B, C with the B that was
  // there before. Rows without an id are dropped.
  for (const row of [...existing, ...incoming]) {
    const id = String(row?.id ?? '');
    if (id && !merged.has(id)) merged.set(id, { ...row, provider, source: provider });
  }
  return [...merged.values()];
}

/** Makes `userPlaylists` anew from the services' lists, in the user's order, and shows it wherever it stands. */
function rebuildUserPlaylistsFromCatalog(
  opts: { animate?: boolean; preserveScroll?: boolean; reason?: string } = {},
): void {
  const { animate = false, preserveScroll = true, reason = 'playlist-catalog-page' } = opts;
  // This groups the list by service, so the user's order must be applied again each time, before
  // the revision rises and the list is drawn.
  userPlaylists = ACCOUNT_PROVIDER_KEYS.flatMap(playlistCatalogProviderArray);
  applyUserPlaylistOrder();
  playlistCatalogRevision++;
  renderUserPlaylistsList({ animate, preserveScroll });
  // The collect dialog waits for the first pages by itself; those that follow are shown as they come.
  if (collectTargetSong && !collectRefresh) renderCollectModal();
  if (emptyHomeActive) renderHomeDiscover();
  scheduleShelfRebuild(reason, true);
}

// ---- A sync ----

/** Shows what is known, joins the running sync or starts a new one. Fulfils once the first pages are there. */
async function refreshUserPlaylists(force = false): Promise<void> {
  const lists = ['pl-list', 'podcast-list'].map(id => document.getElementById(id));
  if (!hasAnyPlatformLogin()) {
    for (const [i, text] of ['登录后显示个人歌单', '登录后显示我的播客'].entries()) {
      if (lists[i]) lists[i].innerHTML = emptyLineHtml(text);
    }
    return;
  }
  const signedIn = ACCOUNT_PROVIDER_KEYS.filter(playlistCatalogProviderLoggedIn);
  const running = playlistCatalogSyncState;
  // A service signed in since the sync began isn't enabled there, so the running sync doesn't
  // cover it and a new one starts.
  const isCovered = running.loading && signedIn.every(provider => running.providers[provider]?.enabled);
  const sharedFor = force ? CATALOG_SHARED_SYNC_MS.forced : CATALOG_SHARED_SYNC_MS.idle;
  // At 1.5 seconds of age a sync is still joined by a plain refresh (1500 < 20000) but replaced by
  // a forced one (1500 ≥ 1200). Joining returns at once, without waiting for the pages.
  if (isCovered && timeSince(running.startedAt!) < sharedFor) {
    if (userPlaylists.length) renderCatalogPlaylists();
    return;
  }
  // A plain refresh with anything in memory only draws it and asks no service.
  if (!force && (userPlaylists.length || myPodcastCollections.length)) {
    renderCatalogPlaylists();
    renderCatalogPodcasts();
    return;
  }

  // The new state must stand before the loaders start, since each takes the current sync as its
  // own when called.
  const sync = beginPlaylistCatalogSync(force);
  if (lists[0]) lists[0].innerHTML = miniQueueSkeleton();
  if (lists[1] && loginStatus.loggedIn) lists[1].innerHTML = miniQueueSkeleton();
  animateListItems(lists[0], '.mini-queue-skeleton', { x: 0, y: 6, stagger: 0.018, duration: 0.18, limit: 3 });
  // The loaders catch their own request errors, so one failing service doesn't keep the others
  // from being awaited.
  await Promise.all([
    ...signedIn.map(provider => loadPlaylistCatalogProviderPage(provider, 'first-page')),
    loadPodcastCatalog(),
  ]);
  // A newer sync has taken over during the wait and does its own drawing and paging.
  if (sync !== playlistCatalogSyncState) return;
  sync.loading = playlistCatalogHasPendingPages();
  // Drawn even if no page came: a failed first page with nothing to bring back draws nothing
  // itself, and the skeleton would stay.
  renderCatalogPlaylists();
  if (sync.loading) requestNextPlaylistCatalogPage('after-first-pages');
}

function beginPlaylistCatalogSync(force: boolean): PlaylistCatalogSyncState {
  // A timer left running would act on the new sync, because its callback reads the current state
  // when it fires.
  clearTimeout(playlistCatalogSyncState.timer);
  const providers: PlaylistCatalogSyncState['providers'] = {};
  for (const provider of ACCOUNT_PROVIDER_KEYS) {
    const enabled = playlistCatalogProviderLoggedIn(provider);
    // A forced refresh with 40 playlists empties the list and sets the 40 aside. A second one
    // before any reply finds 0 rows and carries the same 40 over.
    if (force && enabled) {
      const rows = playlistCatalogProviderArray(provider);
      // The refresh before this one may have brought nothing yet.
      const replaced = rows.length ? rows : replacedCatalogPlaylists[provider];
      // Has to come before the next line, because the setter deletes what is set aside.
      setPlaylistCatalogProviderArray(provider, []);
      replacedCatalogPlaylists[provider] = replaced;
    }
    const { length } = playlistCatalogProviderArray(provider);
    const rest = { nextOffset: 0, loading: false, error: '' };
    // An enabled service starts with `hasMore` true, or its first page would never be asked for; a
    // signed-out one starts false and so never counts as pending.
    providers[provider] = { enabled, hasMore: enabled, loaded: length, total: length, ...rest };
  }
  if (force) {
    userPlaylists = [];
    playlistCatalogRevision++;
  }
  playlistCatalogSyncState = {
    token: playlistCatalogSyncState.token + 1,
    loading: true,
    timer: 0,
    providers,
    error: '',
    startedAt: Date.now(),
  };
  return playlistCatalogSyncState;
}

function renderCatalogPlaylists(animate = isPlaylistPanelVisibleForRender()): void {
  renderUserPlaylistsList({ animate, preserveScroll: true });
}

function renderCatalogPodcasts(): void {
  renderMyPodcastCollections({ animate: isPlaylistPanelVisibleForRender() });
}

async function loadPodcastCatalog(): Promise<void> {
  const { token } = playlistCatalogSyncState;
  if (loginStatus.loggedIn) {
    try {
      const reply = await apiJson('/api/podcast/my', { timeoutMs: PODCAST_CATALOG_TIMEOUT_MS });
      // No drawing here: the newer sync loads and draws the podcasts itself.
      if (token !== playlistCatalogSyncState.token) return;
      // The login is checked again, as it may have ended during the request. A failed request
      // leaves the earlier collections in place.
      if (loginStatus.loggedIn) myPodcastCollections = replyRecords(reply?.collections);
    } catch (error) {
      if (token !== playlistCatalogSyncState.token) return;
      console.warn('[PodcastCatalog]', error);
    }
  }
  renderCatalogPodcasts();
}

// ---- Pages ----

function playlistCatalogHasPendingPages(): boolean {
  return Object.values(playlistCatalogSyncState.providers).some(entry => entry.loading || entry.hasMore);
}

/** True when the page brought playlists. */
async function loadPlaylistCatalogProviderPage(provider: ServiceKey, label?: string): Promise<boolean> {
  const sync = playlistCatalogSyncState;
  const entry = sync.providers[provider];
  if (!entry || entry.loading || !entry.hasMore) return false;
  if (!playlistCatalogProviderLoggedIn(provider)) {
    entry.hasMore = false;
    return false;
  }
  const isCurrent = () => sync.token === playlistCatalogSyncState.token;
  // Decides the page size and whether the rows replace the service's list or are added to it.
  const isFirst = !entry.nextOffset && !entry.loaded;
  const size = isFirst ? PLAYLIST_CATALOG_FIRST_PAGE_SIZE : PLAYLIST_CATALOG_BACKGROUND_PAGE_SIZE;
  entry.loading = true;
  try {
    const url = playlistCatalogPageUrl(provider, entry.nextOffset, size);
    const reply = await apiJson(url, { timeoutMs: CATALOG_PAGE_TIMEOUT_MS });
    if (!isCurrent()) return false;
    if (!playlistCatalogProviderLoggedIn(provider)) {
      entry.hasMore = false;
      return false;
    }
    const count = takePlaylistCatalogPage(provider, entry, reply, isFirst);
    const animate = isFirst && isPlaylistPanelVisibleForRender();
    // Only the first page may animate and let go of the scroll position; later pages arrive while
    // the user may be reading the list.
    rebuildUserPlaylistsFromCatalog({ animate, preserveScroll: !isFirst, reason: label });
    return count > 0;
  } catch (error) {
    if (!isCurrent()) return false;
    console.warn('[PlaylistCatalogPage]', provider, error);
    entry.error = sync.error = (error as Error)?.message || 'PLAYLIST_CATALOG_PAGE_FAILED';
    // Ends this service's paging for the current sync, so the background loading moves on to the
    // next service.
    entry.hasMore = false;
    // Rows are set aside only until a page is taken. If page 1 fails, the old list returns; if
    // page 3 fails, pages 1 and 2 stay.
    const replaced = replacedCatalogPlaylists[provider];
    if (replaced) {
      setPlaylistCatalogProviderArray(provider, replaced);
      entry.loaded = entry.total = replaced.length;
      rebuildUserPlaylistsFromCatalog({ reason: label });
    } else if (userPlaylists.length) {
      renderCatalogPlaylists(false);
    }
    return false;
  } finally {
    // Runs before the caller continues, so the pending check that follows no longer counts this
    // page as loading.
    entry.loading = false;
  }
}

/** The number of playlists that a reply holds. */
function takePlaylistCatalogPage(
  provider: ServiceKey,
  entry: PlaylistCatalogProviderState,
  reply: any,
  isFirst: boolean,
): number {
  const rows = replyRecords<PlaylistRecord>(reply?.playlists);
  // An error without rows goes to the caller's catch; with rows, the page is kept and the error
  // only noted.
  if (reply?.error && !rows.length) throw new Error(reply.message || reply.error);
  const merged = mergePlaylistCatalogRows(isFirst ? [] : playlistCatalogProviderArray(provider), rows, provider);
  setPlaylistCatalogProviderArray(provider, merged);
  const isPaged = provider === 'netease' || provider === 'spotify';
  entry.loaded = merged.length;
  entry.total = Math.max(merged.length, Number(reply?.total) || 0);
  // Counts the rows received, not those merged: offset 30 with 30 rows, 5 of them duplicates, goes
  // on at 60. An offset named by the reply comes first.
  entry.nextOffset = Math.max(0, Number(reply?.nextOffset ?? entry.nextOffset + rows.length) || 0);
  // An empty page ends the paging even if the reply promises more. With a total of 100, offset 60
  // goes on; without a reported total, the merged count is the limit. Unpaged services stop after
  // one reply.
  entry.hasMore = isPaged && !!reply?.hasMore && rows.length > 0 && entry.nextOffset < entry.total;
  entry.error = reply?.error || '';
  return rows.length;
}

/** Keeps the background loading going; true when it has started a page. */
function requestNextPlaylistCatalogPage(label = 'background'): boolean {
  const sync = playlistCatalogSyncState;
  const order: ServiceKey[] = ['netease', 'spotify', 'qq', 'kugou', 'qishui'];
  // The order is a priority: NetEase's remaining pages all come before Spotify's.
  const next = order.find(provider => sync.providers[provider]?.hasMore && !sync.providers[provider].loading);
  if (!next) {
    sync.loading = playlistCatalogHasPendingPages();
    return false;
  }
  // The loader handles request errors itself, so this step also follows a failed page and the
  // chain continues.
  loadPlaylistCatalogProviderPage(next, label).then(() => {
    if (sync !== playlistCatalogSyncState) return;
    clearTimeout(sync.timer);
    sync.timer = 0;
    if (playlistCatalogHasPendingPages()) {
      // The timer is kept on the sync so that the start of a newer one can clear it.
      sync.timer = window.setTimeout(() => requestNextPlaylistCatalogPage('background'), CATALOG_PAGE_GAP_MS);
      return;
    }
    sync.loading = false;
    renderCatalogPlaylists(false);
  });
  return true;
}
