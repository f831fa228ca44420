// The queue in short, above the control bar, and the line below either queue that tells how a long playlist comes in.

function setMiniQueueOpen(open: boolean): void {
  miniQueueOpen = !!open;
  const popover = document.getElementById('mini-queue-popover')!;
  if (miniQueueOpen) noteModalOpener(popover);
  else if (popover.contains(document.activeElement)) returnModalFocus(popover);
  popover.classList.toggle('show', miniQueueOpen);
  document.getElementById('mini-queue-btn')?.classList.toggle('active', miniQueueOpen);
  if (!miniQueueOpen) return;
  const seq = ++miniQueueRenderSeq;
  requestAnimationFrame(() => {
    if (miniQueueOpen && seq === miniQueueRenderSeq) renderMiniQueuePanel({ animate: true, scrollCurrent: true });
  });
  revealBottomControls(1300);
}

function toggleMiniQueue(event?: Event): void {
  event?.preventDefault();
  event?.stopPropagation();
  setMiniQueueOpen(!miniQueueOpen);
}

/** The short queue above the control bar, not the panel's. */
function closeMiniQueue(): void {
  setMiniQueueOpen(false);
}

/** While it's closed, only its count is kept up to date. */
function renderMiniQueuePanel(opts: { animate?: boolean; scrollCurrent?: boolean } = {}): void {
  const list = document.getElementById('mini-queue-list');
  const count = document.getElementById('mini-queue-count');
  if (!list || !count) return;
  count.textContent = miniQueueCountText();
  if (!miniQueueOpen && !opts.animate && !opts.scrollCurrent) return;
  if (!playQueue.length) {
    list.innerHTML = '<div class="mini-queue-empty">队列为空，先搜索或打开歌单</div>';
    return;
  }
  const draw = () => {
    const forceIndex = opts.scrollCurrent ? currentIdx : -1;
    const rows = queuePanelVirtualWindow(list, list, playQueue.length, true, forceIndex);
    setListRows(list, [...queueWindowRows(rows, miniQueueRowHtml), queueHydrationFooterHtml(true)]);
  };
  draw();
  if (!opts.animate && !opts.scrollCurrent) return;
  requestAnimationFrame(() => {
    if (!playQueue.length) return;
    draw(); // others may have drawn only the rows on view
    smoothScrollToItem(list, list.querySelector('.mini-queue-item.now'));
    animateListItems(list, '.mini-queue-item', { x: 0, y: 6, stagger: 0.01, duration: 0.2, limit: 16 });
  });
}

function miniQueueCountText(): string {
  const length = playQueue.length;
  if (!length) return '0 首';
  const total = queueHydrationExpectedTotal();
  const position = playQueue[currentIdx] ? ` · 正在播放 ${currentIdx + 1}` : '';
  return `${length}${total > length ? `/${total}` : ''} 首${position}`;
}

function miniQueueRowHtml(idx: number): string {
  const song = playQueue[idx];
  return `${queueRowOpening(idx, 'mini-queue-item')}
    ${rowCoverHtml(songCoverSrc(song, 60), 'mini-queue-cover')}
    <div class="qi-info">
      <div class="qi-name">${escHtml(song.name)}</div>
      <div class="qi-sub">${escHtml(song.artist)}</div>
    </div>
    <div class="qi-act" onclick="event.stopPropagation()">
      ${rowButtonHtml('下一首播放', '下', `queueIndexNext(${idx})`)}
      ${rowButtonHtml('移除', '×', `removeFromQueue(${idx})`)}
    </div>
  </div>`;
}

// ---- A playlist that is still coming in ----

function queueHydrationIsBound(): boolean {
  return queueHydrationState.queueRef === playQueue;
}

function queueHydrationExpectedTotal(): number {
  const { active, loading, error, total } = queueHydrationState;
  const expectsMore = queueHydrationIsBound() && (active || loading || error);
  return expectsMore ? Math.max(playQueue.length, total) : playQueue.length;
}

function queueHydrationFooterHtml(compact?: boolean): string {
  const { active, loading, error } = queueHydrationState;
  const length = playQueue.length;
  // Once all pages are here there's no total to reach, even if songs were removed since.
  const total = queueHydrationExpectedTotal();
  if (!queueHydrationIsBound() || (!active && !error && length >= total)) return '';
  const progress = total ? `${length}/${total}` : `${length}`;
  const button = (text: string, action: string) =>
    `<button type="button" class="queue-hydration-retry" onclick="event.stopPropagation(); ${action}()">${text}</button>`;
  let label = `已准备 ${progress} · 播放或滚动到末尾时继续`;
  let next = button('再载一批', 'requestPlaylistQueueHydrationForBrowse');
  if (error) {
    label = `后续歌曲载入中断 · 已准备 ${progress}`;
    next = button('重试', 'retryPlaylistQueueHydration');
  } else if (loading) {
    label = `正在载入下一批 · ${progress}`;
    next = '';
  }
  return `<div class="queue-hydration-status${compact ? ' compact' : ''}">
    <i class="queue-hydration-spinner${loading ? ' spinning' : ''}"></i><span>${label}</span>${next}
  </div>`;
}

document.addEventListener('click', event => {
  // The path is older than the click's effects, which may have replaced what was clicked.
  if (miniQueueOpen && !event.composedPath().includes(document.getElementById('bottom-bar')!)) closeMiniQueue();
});
