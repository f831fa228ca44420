// The playlists tab: every account's playlists, grouped by service, with the songs of the open one below its card. All
// entries have known heights, which the style sheet must give them, and only those near the visible part are drawn.

type PlaylistPanelEntry =
  | { type: 'label'; key: ServiceKey; label: string; height: number }
  // `sourceIndex` is the playlist's place in `userPlaylists`.
  | { type: 'card'; pl: PlaylistRecord; sourceIndex: number; height: number }
  | { type: 'detail'; pl: PlaylistRecord; provider: ServiceKey; height: number };

interface PlaylistPanelVirtualCache {
  // What the entries were made from: the catalogue and the open playlist.
  revision: number;
  detailKey: string;
  detailSig: string;
  entries: PlaylistPanelEntry[];
  // Where each entry begins, and at last where the list ends.
  offsets: number[];
  totalHeight: number;
  raf: number;
}

var playlistPanelVirtualCache: PlaylistPanelVirtualCache = {
  revision: -1,
  detailKey: '',
  detailSig: '',
  entries: [],
  offsets: [0],
  totalHeight: 0,
  raf: 0,
};

// ---- Names and keys ----

/** Tells playlists apart: an id alone may be another service's, too. */
function playlistPanelKey(provider: unknown, id: unknown): string {
  return `${normalizeAccountProviderKey(provider)}:${id ?? ''}`;
}

/** The id by which the queue loader knows the playlist. */
function playlistPanelProviderId(provider: unknown, id: unknown): string {
  const key = normalizeAccountProviderKey(provider);
  return key === 'netease' ? `${id ?? ''}` : `${key}:${id ?? ''}`;
}

function playlistPanelGroupKey(pl?: PlaylistRecord | null): ServiceKey {
  return normalizeAccountProviderKey(pl?.provider);
}

/** Liked songs and lists that the service composes stand first. */
function playlistCardPriority(pl?: PlaylistRecord | null): number {
  if (!pl) return 10;
  return pl.virtual || pl.id === 'spotify-liked' || Number(pl.specialType) === 5 ? 0 : 1;
}

function playlistCoverSrc({ cover }: PlaylistRecord, provider: ServiceKey, size: number): string {
  return provider === 'netease' ? coverUrlWithSize(cover, size) : cover || '';
}

// ---- Entries ----

function playlistPanelBuildVirtualEntries(): PlaylistPanelVirtualCache {
  const { key, loading, loadingMore, tracks, total, hasMore, error } = playlistPanelDetailState;
  const detailSig = [key, +loading, +loadingMore, tracks.length, total, +hasMore, error].join('|');
  const old = playlistPanelVirtualCache;
  if (old.revision === playlistCatalogRevision && old.detailKey === key && old.detailSig === detailSig) return old;

  const cards = userPlaylists.map((pl, sourceIndex) => ({ type: 'card' as const, pl, sourceIndex, height: 69 }));
  const entries: PlaylistPanelEntry[] = [];
  for (const provider of ACCOUNT_PROVIDER_KEYS) {
    const group = cards.filter(card => playlistPanelGroupKey(card.pl) === provider);
    group.sort((a, b) => playlistCardPriority(a.pl) - playlistCardPriority(b.pl));
    const space = provider === 'spotify' ? ' ' : ''; // between Latin and Chinese
    const label = SERVICE_NAMES[provider].notice + space + '歌单';
    if (group.length) entries.push({ type: 'label', key: provider, label, height: 31 });
    for (const card of group) {
      entries.push(card);
      if (playlistPanelKey(provider, card.pl.id) !== key) continue;
      entries.push({ type: 'detail', pl: card.pl, provider, height: playlistPanelDetailShellHeight() });
    }
  }
  const offsets = [0];
  for (const { height } of entries) offsets.push(offsets.at(-1)! + height);
  playlistPanelVirtualCache = {
    revision: playlistCatalogRevision,
    detailKey: key,
    detailSig,
    entries,
    offsets,
    totalHeight: offsets.at(-1)!,
    raf: old.raf,
  };
  return playlistPanelVirtualCache;
}

/** The index of the entry at a height. */
function playlistPanelOffsetIndex(offsets: number[], value: number): number {
  let low = 0;
  let high = offsets.length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (offsets[middle] <= value) low = middle;
    else high = middle - 1;
  }
  return clampRange(low, 0, Math.max(0, offsets.length - 2));
}

// ---- Drawing ----

/** Draws the rows in view and just around them, with the songs of the open playlist. */
function renderUserPlaylistsList(opts: { animate?: boolean; preserveScroll?: boolean } = {}): void {
  const list = document.getElementById('pl-list');
  if (!list) return;
  if (!userPlaylists.length) {
    const { loading, error } = playlistCatalogSyncState;
    list.innerHTML = loading
      ? miniQueueSkeleton() + playlistCatalogFooterHtml()
      : emptyLineHtml(error ? '歌单载入失败，请稍后刷新' : '未找到歌单');
    return;
  }
  const panel = playlistPanelElement();
  const scrollTop = panel?.scrollTop ?? 0;
  const { entries, offsets, totalHeight } = playlistPanelBuildVirtualEntries();
  const hidden = panel ? scrolledAwayHeight(list, panel) : 0;
  const viewport = Math.max(420, panel?.clientHeight || 620);
  const start = playlistPanelOffsetIndex(offsets, hidden - PLAYLIST_CARD_VIRTUAL_OVERSCAN_PX);
  const end = playlistPanelOffsetIndex(offsets, hidden + viewport + PLAYLIST_CARD_VIRTUAL_OVERSCAN_PX) + 1;

  const rows = [virtualSpacerHtml('playlist-virtual-spacer', offsets[start])];
  let songRows: string[] = [];
  for (let i = start; i < end; i++) {
    const entry = entries[i];
    if (entry.type === 'label') rows.push(`<div class="pl-section-label">${entry.label}</div>`);
    else if (entry.type === 'card') rows.push(playlistCardHtml(entry.pl, entry.sourceIndex));
    else {
      rows.push(playlistPanelDetailHtml(entry.pl, entry.provider));
      // The open playlist scrolls with the panel: what has gone above decides its first row.
      const scrollTop = Math.max(0, hidden - offsets[i] - PLAYLIST_DETAIL_OUTER_CHROME_HEIGHT);
      songRows = playlistPanelDetailRows({ scrollTop, viewport });
    }
  }
  rows.push(virtualSpacerHtml('playlist-virtual-spacer', totalHeight - offsets[end]), playlistCatalogFooterHtml());
  const focused = keyboardFocusIn(list);
  const oldSongs = list.querySelector('.pl-detail-list');
  setListRows(list, rows);
  const songs = list.querySelector('.pl-detail-list');
  if (songs && oldSongs && songs !== oldSongs) songs.append(...oldSongs.childNodes);
  if (songs) setListRows(songs, songRows);
  returnListFocus(list, focused);

  // Even an equal value would stop a smooth scroll.
  if (opts.preserveScroll && panel && panel.scrollTop !== scrollTop) panel.scrollTop = scrollTop;
  if (end >= entries.length - 8) requestNextPlaylistCatalogPage('panel-near-end');
  if (opts.animate) animateVisiblePanelList(list, '.pl-card', panel);
}

function playlistCardHtml(pl: PlaylistRecord, sourceIndex: number): string {
  const provider = playlistPanelGroupKey(pl);
  const expanded = playlistPanelKey(provider, pl.id) === playlistPanelDetailState.key;
  return `<div class="pl-card${expanded ? ' expanded' : ''}" role="button" tabindex="0" aria-expanded="${expanded}"
    data-playlist-provider="${provider}" data-playlist-id="${escHtml(pl.id)}"
    data-playlist-title="${escHtml(pl.name)}" data-playlist-index="${sourceIndex}">
    ${rowCoverHtml(playlistCoverSrc(pl, provider, 88))}
    <div class="pl-name">${escHtml(pl.name)}<span class="tag-source ${provider}">${SERVICE_NAMES[provider].tag}</span></div>
    <div class="pl-sub">${Number(pl.trackCount) || 0} 首${rowOwnerHtml(pl.creator)}</div>
  </div>`;
}

/** Tells how the catalogue comes in, and that a part of it is missing. */
function playlistCatalogFooterHtml(): string {
  const { loading, error } = playlistCatalogSyncState;
  const providers = Object.values(playlistCatalogSyncState.providers);
  if (!error && !loading && !providers.some(state => state.hasMore || state.loading)) return '';
  const loaded = providers.reduce((sum, state) => sum + (state.loaded || 0), 0);
  const total = providers.reduce((sum, state) => sum + Math.max(state.total || 0, state.loaded || 0), 0);
  const text = error
    ? `部分歌单载入失败 · 已显示 ${userPlaylists.length} 个`
    : `正在后台载入歌单 · ${loaded}${total ? `/${total}` : ''}`;
  return `<div class="playlist-catalog-status"><i class="queue-hydration-spinner spinning"></i><span>${text}</span></div>`;
}

function schedulePlaylistPanelVirtualRender(): void {
  playlistPanelVirtualCache.raf ||= requestAnimationFrame(() => {
    playlistPanelVirtualCache.raf = 0;
    // What an empty catalogue shows doesn't depend on the scroll position.
    if (queueViewTab !== 'playlists' || !userPlaylists.length) return;
    renderUserPlaylistsList({ animate: false, preserveScroll: true });
  });
}

// ---- Clicks ----

function onPlaylistListClick(event: MouseEvent): void {
  // The second press of a double click hits what the first has brought there.
  if (event.detail > 1) return;
  const target = event.target as Element;
  const actions: [string, (data: DOMStringMap) => unknown][] = [
    ['[data-pl-detail-top]', () => scrollPlaylistPanelToTop()],
    ['[data-pl-detail-play]', () => playPlaylistPanelDetail()],
    ['[data-pl-detail-collection]', data => togglePlaylistPanelCollection(data.plDetailCollection === '1')],
    ['[data-pl-detail-artist]', data => openPlaylistPanelDetailArtist(Number(data.plDetailArtist))],
    ['[data-pl-detail-row]', data => playPlaylistPanelDetailTrack(Number(data.plDetailRow))],
  ];
  for (const [selector, act] of actions) {
    const element = target.closest<HTMLElement>(selector);
    if (!element) continue;
    event.preventDefault();
    event.stopPropagation();
    act(element.dataset);
    return;
  }
  const card = target.closest<HTMLElement>('.pl-card');
  if (!card) return;
  const { playlistProvider = 'netease', playlistId = '', playlistTitle = '' } = card.dataset;
  openPlaylistPanelDetail(playlistProvider, playlistId, playlistTitle);
}

document.getElementById('pl-list')?.addEventListener('click', onPlaylistListClick);
