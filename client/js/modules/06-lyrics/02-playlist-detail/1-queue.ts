// The queue tab. Of a long queue only the rows around the visible ones exist, here and in the mini queue; spacers stand
// in for the others, so every row measures exactly `QUEUE_VIRTUAL_ROW_STEP`, gap included.

interface QueueRowWindow {
  // The rows drawn, `end` not included, and the heights of the spacers above and below them.
  start: number;
  end: number;
  top: number;
  bottom: number;
}

/** `scrollCurrent` draws the rows around the current song, for whoever then scrolls there. */
function renderQueuePanel(opts: QueuePanelRenderOptions = {}): void {
  const list = document.getElementById('queue-list')!;
  const panel = playlistPanelElement();
  if (!playQueue.length) {
    list.innerHTML = emptyLineHtml('队列为空，搜索后点 + 设为下一首');
    renderMiniQueuePanel();
    // A panel that has just opened, and draws what it missed, has chosen its tab already.
    const leavesTab = opts.deferWhenHidden !== false && queueViewTab === 'queue' && !playlistPanelPinned;
    if (leavesTab && panel?.matches('.show, .peek')) switchPlaylistTab('playlists', { save: false });
    return;
  }
  const forceIndex = opts.scrollCurrent ? currentIdx : -1;
  const rows = queuePanelVirtualWindow(list, panel, playQueue.length, false, forceIndex);
  setListRows(list, [...queueWindowRows(rows, queueRowHtml), queueHydrationFooterHtml(false)]);
  if (opts.animate) {
    const draw = opts.scrollCurrent ? () => renderQueuePanel({ scrollCurrent: true }) : undefined;
    animateVisiblePanelList(list, '.queue-item', panel, '.queue-item.now', { draw });
  }
  renderMiniQueuePanel({ scrollCurrent: opts.scrollCurrent !== false && miniQueueOpen });
  // Where nobody scrolls there, the rows on view must come back.
  if (opts.scrollCurrent) scheduleQueuePanelVirtualRender();
}

// ---- Rows ----

function queueWindowRows({ start, end, top, bottom }: QueueRowWindow, rowHtml: (idx: number) => string): string[] {
  const rows = Array.from({ length: end - start }, (_, i) => rowHtml(start + i));
  return [queueVirtualSpacerHtml(top), ...rows, queueVirtualSpacerHtml(bottom)];
}

function queueVirtualSpacerHtml(height: number): string {
  const px = Math.round(Math.max(0, height || 0));
  return px ? virtualSpacerHtml('queue-virtual-spacer', px) : '';
}

function virtualSpacerHtml(className: string, px: number): string {
  return `<div class="${className}" style="height: ${px}px" aria-hidden="true"></div>`;
}

/** The start of a row's markup: a press plays it. The second of a double click may have been meant for a playlist's song
    that stood there. */
function queueRowOpening(idx: number, className: string): string {
  const { name, artist } = playQueue[idx];
  const now = idx === currentIdx;
  const label = escHtml([name, artist].filter(Boolean).join(' · '));
  return `<div class="${className}${now ? ' now' : ''}" data-queue-index="${idx}" role="group" tabindex="0"
    aria-label="${label}"${now ? ' aria-current="true"' : ''}
    onclick="if (event.detail < 2 && !__vorlaneSuppressReorderClick) playQueuedSong(${idx})">`;
}

function queueRowHtml(idx: number): string {
  const song = playQueue[idx];
  const liked = isSongLiked(song);
  return `${queueRowOpening(idx, 'queue-item')}
    ${rowCoverHtml(songCoverSrc(song, 60))}
    <div class="qi-info">
      <div class="qi-name">${escHtml(song.name)}</div>
      <div class="qi-sub">
        <button type="button" class="queue-artist-link" onclick="event.stopPropagation(); openQueueArtist(${idx})">${escHtml(song.artist || '未知歌手')}</button>
      </div>
    </div>
    <div class="qi-act" onclick="event.stopPropagation()">
      ${rowButtonHtml(liked ? '取消红心' : '红心喜欢', heartIconSvg(), `toggleLikeQueueIndex(${idx})`, liked ? 'liked' : '')}
      ${rowButtonHtml('下一首播放', '下', `queueIndexNext(${idx})`, 'queue-next')}
      ${rowButtonHtml('收藏到歌单', playlistPlusIconSvg(), `collectQueueIndex(${idx})`)}
      ${rowButtonHtml('移除', '×', `removeFromQueue(${idx})`)}
    </div>
  </div>`;
}

// ---- The window ----

/** `selfScroll`: the list is its own scroller. A valid `forceIndex` is in the window, wherever the list is scrolled. */
function queuePanelVirtualWindow(
  list: Element | null,
  scroller: Element | null,
  total: number,
  selfScroll: boolean,
  forceIndex: number,
): QueueRowWindow {
  const step = QUEUE_VIRTUAL_ROW_STEP;
  const count = Math.max(0, Number(total) || 0);
  const visible = Math.ceil(Math.max(scroller?.clientHeight || 9 * step, 4 * step) / step);
  let first = 0;
  if (forceIndex >= 0 && forceIndex < count) first = forceIndex - visible * 0.42;
  else if (selfScroll) first = (scroller?.scrollTop ?? 0) / step;
  else if (list && scroller) first = scrolledAwayHeight(list, scroller) / step;
  const [start, end] = virtualRows(count, Math.floor(first), visible, QUEUE_VIRTUAL_OVERSCAN);
  return { start, end, top: start * step, bottom: (count - end) * step };
}

/** Start and end of the rows to draw: the visible ones and `overscan` more on either side, or as many near the ends. */
function virtualRows(total: number, first: number, visible: number, overscan: number): [number, number] {
  const count = Math.min(total, visible + 2 * overscan);
  const start = clampRange(first - overscan, 0, total - count);
  return [start, start + count];
}

/** How much of a list has gone above its scroller's top edge. */
function scrolledAwayHeight(list: Element, scroller: Element): number {
  return Math.max(0, scroller.getBoundingClientRect().top - list.getBoundingClientRect().top);
}

// ---- Scrolling ----

/** Draws the visible queues anew in the next frame, however often it's called until then. */
function scheduleQueuePanelVirtualRender(): void {
  queuePanelVirtualState.raf ||= requestAnimationFrame(() => {
    queuePanelVirtualState.raf = 0;
    const still = { animate: false, scrollCurrent: false };
    // The panel's queue brings the mini queue along.
    if (queueViewTab === 'queue' && isPlaylistPanelVisibleForRender()) renderQueuePanel(still);
    else if (miniQueueOpen) renderMiniQueuePanel(still);
  });
}

/** Near the end of a playlist that is still coming in: asks for its next page. */
function maybeRequestPlaylistQueuePageFromScroller(scroller?: HTMLElement | null): boolean {
  if (!scroller) return false;
  const below = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
  return below <= 6 * QUEUE_VIRTUAL_ROW_STEP && requestPlaylistQueueHydrationForBrowse();
}

function bindMiniQueueLazyRender(): void {
  const list = document.getElementById('mini-queue-list');
  if (!list || miniQueueLazyBound) return;
  miniQueueLazyBound = true;
  const onScroll = () => {
    if (!miniQueueOpen) return;
    scheduleQueuePanelVirtualRender();
    maybeRequestPlaylistQueuePageFromScroller(list);
  };
  list.addEventListener('scroll', onScroll, { passive: true });
}

function bindPlaylistPanelLazyRender(): void {
  bindMiniQueueLazyRender();
  const panel = playlistPanelElement();
  if (!panel || playlistPanelLazyBound) return;
  playlistPanelLazyBound = true;
  const onScroll = () => {
    if (queueViewTab === 'queue') {
      scheduleQueuePanelVirtualRender();
      maybeRequestPlaylistQueuePageFromScroller(panel);
    } else if (queueViewTab === 'playlists') {
      schedulePlaylistPanelVirtualRender();
      maybeGrowPlaylistPanelDetailRenderLimit();
    }
  };
  panel.addEventListener('scroll', onScroll, { passive: true });
}
