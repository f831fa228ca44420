// The panel at the left edge: open, pinned, and which of its three lists it shows (`queueViewTab`). What the pointer
// does to it is the edge panels' affair. The mark data-preserve-tab-on-open keeps the tab for one opening.

interface PlaylistTabOptions {
  // Each happens unless it's false.
  save?: boolean;
  refresh?: boolean;
  animate?: boolean;
}

const CURRENT_SCROLL_GAP_MS = 650;

/** The panel at the left, as its eased scrolling sees it. */
function playlistPanelElement(): EasedScroller | null {
  return document.getElementById('playlist-panel');
}

// ---- Open and close ----

/** Without an argument: the other way round. */
function togglePlaylistPanel(force?: boolean): void {
  const panel = playlistPanelElement();
  if (!panel?.classList.toggle('show', force)) return;
  markPlaylistPanelMotion(panel, playlistPanelMotionMs('open'));
  const animates = shouldAnimatePlaylistPanelOpen(panel);
  scheduleUiWarmTask(() => {
    flushDeferredQueuePanel('playlist-panel-open');
    preparePlaylistPanelTabOnOpen(panel);
    if (animates) animatePlaylistPanelCurrentTab(panel, { scrollActive: false });
  }, 180);
}

/** Chooses what an opening panel shows: never an empty queue, unless that was asked for. */
function preparePlaylistPanelTabOnOpen(panel = playlistPanelElement()): void {
  if (!panel) return;
  if (panel.dataset.preserveTabOnOpen === '1') delete panel.dataset.preserveTabOnOpen;
  else if (!playQueue.length && queueViewTab === 'queue') {
    switchPlaylistTab('playlists', { save: false, refresh: false, animate: false });
  }
  if (queueViewTab === 'queue') scrollPlaylistPanelToCurrent();
  else refreshUserPlaylists(false);
}

function scrollPlaylistPanelToCurrent(): void {
  const panel = playlistPanelElement();
  if (!panel || queueViewTab !== 'queue' || !playQueue.length) return;
  const now = performance.now();
  if (now - (panel.__lastCurrentScrollAt ?? -Infinity) < CURRENT_SCROLL_GAP_MS) return;
  panel.__lastCurrentScrollAt = now;
  requestAnimationFrame(() => {
    renderQueuePanel({ animate: false, scrollCurrent: true });
    smoothScrollToItem(panel, panel.querySelector('.queue-item.now'), { duration: 0.28, align: 0.34 });
  });
}

/** True when the panel was open and now slides out; a pinned one stays, and one that the tour shows. */
function closePlaylistPanelSoft(_label?: string): boolean {
  const panel = playlistPanelElement();
  if (!panel || playlistPanelPinned || visualGuideActive || !panel.matches('.peek, .show')) return false;
  const closeMs = playlistPanelMotionMs('close');
  clearTimeout(peekTimers.pl);
  resetSecondaryPlaylistEdgeGuard();
  panel.classList.add('playlist-panel-closing');
  panel.classList.remove('peek', 'show');
  leaveQueueFocus();
  markPlaylistPanelMotion(panel, closeMs);
  setTimeout(() => panel.classList.remove('playlist-panel-closing'), closeMs + 80);
  return true;
}

/** For a finger, whose × also ends the pin: on a phone the panel covers everything else. */
function closePlaylistPanel(): void {
  if (playlistPanelPinned) setPlaylistPanelPinned(false);
  returnModalFocus($playlistPanel);
  closePlaylistPanelSoft('close-button');
}

// ---- Pin ----

function applyPlaylistPanelPinState(openPanel?: boolean): void {
  const panel = playlistPanelElement();
  panel?.classList.toggle('pinned', playlistPanelPinned);
  if (panel && (playlistPanelPinned || openPanel)) {
    panel.dataset.preserveTabOnOpen = '1';
    setPeek(panel, true, 'pl');
  }
  const button = document.getElementById('playlist-pin-btn');
  if (!button) return;
  button.classList.toggle('active', playlistPanelPinned);
  button.title = playlistPanelPinned ? '取消常开歌单' : '常开歌单';
  button.ariaLabel = button.title;
}

/** Once unpinned, the panel stays until the pointer leaves it. */
function setPlaylistPanelPinned(on: boolean, silent?: boolean): void {
  playlistPanelPinned = !!on;
  saveBooleanPreference(PLAYLIST_PANEL_PIN_STORE_KEY, playlistPanelPinned);
  applyPlaylistPanelPinState(playlistPanelPinned);
  if (!silent) showToast(playlistPanelPinned ? '左侧歌单已常开' : '左侧歌单已恢复自动隐藏');
}

function togglePlaylistPanelPinned(): void {
  setPlaylistPanelPinned(!playlistPanelPinned);
}

// ---- Tabs ----

/** Sets `queueViewTab`; with `save: false` for this time only. */
function switchPlaylistTab(tab: unknown, opts: PlaylistTabOptions = {}): void {
  queueViewTab = normalizePlaylistPanelTab(tab);
  if (opts.save !== false) savePlaylistPanelTabPreference(queueViewTab);
  const tabs = [
    ['queue', 'tab-queue', 'queue-pane'],
    ['playlists', 'tab-pl', 'pl-pane'],
    ['podcasts', 'tab-podcast', 'podcast-pane'],
  ];
  const focused = document.querySelector('#playlist-panel :focus-visible');
  for (const [name, button, pane] of tabs) {
    document.getElementById(button)?.classList.toggle('active', name === queueViewTab);
    document.getElementById(pane)?.toggleAttribute('hidden', name !== queueViewTab);
  }
  // Who plays a playlist with the keyboard comes along to the queue.
  if (focused?.checkVisibility() === false) {
    document.querySelector<HTMLElement>('.playlist-tabs .active')?.focus({ preventScroll: true });
  }
  if (queueViewTab !== 'queue' && opts.refresh !== false) refreshUserPlaylists(false);

  // The tabs share one scroll position: what comes into view was drawn for another.
  if (queueViewTab === 'playlists') schedulePlaylistPanelVirtualRender();
  if (queueViewTab === 'queue' && playQueue.length) renderQueuePanel({ scrollCurrent: false });
  if (opts.animate !== false) animatePlaylistPanelCurrentTab();
}

function animatePlaylistPanelCurrentTab(panel = playlistPanelElement(), opts: { scrollActive?: boolean } = {}): void {
  const [id, items, active] = {
    queue: ['queue-list', '.queue-item', '.queue-item.now'],
    playlists: ['pl-list', '.pl-card'],
    podcasts: ['podcast-list', '.pl-card'],
  }[queueViewTab];
  const scrolls = active && playQueue.length && opts.scrollActive !== false;
  const draw = scrolls ? () => renderQueuePanel({ scrollCurrent: true }) : undefined;
  animateVisiblePanelList(document.getElementById(id), items, panel, active, { ...opts, draw });
}

function openPlaylistPanelTab(tab: unknown, preserve?: boolean): void {
  const panel = playlistPanelElement();
  if (!panel) return;
  if (preserve !== false) panel.dataset.preserveTabOnOpen = '1';
  switchPlaylistTab(tab);
  setPeek(panel, true, 'pl');
  playlistPanelAwaitsPointer = true;
  noteModalOpener(panel);
  if (focusFromKeyboard) panel.querySelector<HTMLElement>('.playlist-tabs .active')?.focus({ preventScroll: true });
}

bindPlaylistPanelLazyRender();
bindModalBackdropClose();
