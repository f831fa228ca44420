// Edits of the queue. All but `replaceQueue` and `clearQueue` keep the list object, since a long playlist may still be
// loading into it, and leave `currentIdx` on the song that is current.

interface QueueReorderOptions {
  reason?: string;
  // What follows a new order; each happens unless it's false.
  renderPanel?: boolean;
  rebuildShelf?: boolean;
  persistSnapshot?: boolean;
}

/** Counts what the listener chose to hear: songs, lists, the next track. */
var queueChoiceSerial = 0;

/**
 * Every choice of the listener passes here. The answer tells whether it's still the newest: a list that was slow to come
 * leaves the queue to whatever they chose since.
 */
function beginQueueChoice(): () => boolean {
  const serial = ++queueChoiceSerial;
  return () => serial === queueChoiceSerial;
}

/** Puts another list in the queue's place and makes one of its songs current; the caller starts it. */
function replaceQueue(songs: Song[], index = 0): void {
  beginQueueChoice();
  cancelPlaylistQueueHydration();
  playQueue = songs;
  currentIdx = index;
}

/** The listener's press on a queued song. */
function playQueuedSong(idx: number, opts?: PlayQueueOptions): Promise<boolean | undefined> {
  beginQueueChoice();
  return playQueueAt(idx, opts);
}

function queuedIndexOf(song: Song): number {
  const key = queueItemKey(song);
  return key ? playQueue.findIndex(item => queueItemKey(item) === key) : -1;
}

function followQueueEdit(label: string): void {
  safeRenderQueuePanel(label);
  safeShelfRebuild(label);
  scheduleAlbumGaplessPreloadForCurrent(trackSwitchToken, label);
}

// ---- Play next ----

/** The song's index in the queue, -1 without one. Next, a queued song is moved rather than doubled. */
function queueSong(song?: Song | null, opts: { position?: 'next' } = {}): number {
  if (!song) return -1;
  let item = cloneSong(song);
  let at = playQueue.length;
  if (opts.position === 'next') {
    const queuedAt = queuedIndexOf(item);
    if (queuedAt >= 0) {
      if (queuedAt === currentIdx) return currentIdx;
      [item] = playQueue.splice(queuedAt, 1);
      if (queuedAt < currentIdx) currentIdx--;
    }
    at = playQueue[currentIdx] ? currentIdx + 1 : playQueue.length;
  }
  playQueue.splice(at, 0, item);
  followQueueEdit('queue-song');
  return at;
}

function queueSongNext(song?: Song | null): number {
  return queueSong(song, { position: 'next' });
}

function queueSongNextWithToast(song?: Song | null): void {
  if (!song) return;
  queueSongNext(song);
  showToast(`已设为下一首: ${song.name || ''}`);
}

function queueSearchResult(idx: number): void {
  queueSongNextWithToast(playlist[idx]);
}

/** For a row of the shelf or the details. A podcast itself can't be queued: nothing happens. */
function queueDetailSongNext(song?: Song | null): void {
  if (song?.type !== 'podcast-radio') queueSongNextWithToast(song);
}

function queueIndexNext(idx: number): void {
  queueSongNextWithToast(playQueue[idx]);
}

function openQueueArtist(idx: number): void {
  if (playQueue[idx]) openArtistDetailForSong(playQueue[idx]);
}

// ---- Moves ----

/** 0, or -1 for an item that isn't there. Sets `currentIdx`; its caller starts a track. */
function moveQueueIndexToTop(idx: number): number {
  const from = Number(idx);
  if (!playQueue[from]) return -1;
  playQueue.unshift(...playQueue.splice(from, 1));
  if (currentIdx === from) currentIdx = 0;
  else if (currentIdx >= 0 && currentIdx < from) currentIdx++;
  return 0;
}

/** True when the item has moved; `to` is clamped into the queue. */
function moveQueueIndex(from: number, to: number, opts: QueueReorderOptions = {}): boolean {
  from = Math.round(from);
  if (!playQueue[from] || !Number.isFinite(to)) return false;
  to = clampRange(Math.round(to), 0, playQueue.length - 1);
  if (from === to) return false;
  const current = playQueue[currentIdx];
  playQueue.splice(to, 0, ...playQueue.splice(from, 1));
  currentIdx = playQueue.indexOf(current);
  followQueueReorder('queue-reorder', opts);
  scheduleAlbumGaplessPreloadForCurrent(trackSwitchToken, 'queue-reorder');
  return true;
}

function followQueueReorder(label: string, opts: QueueReorderOptions): void {
  if (opts.renderPanel !== false) {
    safeRenderQueuePanel(label, { animate: false, scrollCurrent: false, deferWhenHidden: false });
  }
  if (opts.rebuildShelf !== false) safeShelfRebuild(label, true);
  if (opts.persistSnapshot !== false) saveLastPlaybackSnapshot(true, label);
}

/** Brings a search result to the head of the queue and starts it. */
function playSearchResult(idx: number): void {
  const song = playlist[idx];
  if (!song) return;
  beginQueueChoice();
  homeForcedOpen = false;
  homeSuppressed = false;
  setHomeControlsLocked(false);
  const queuedAt = queuedIndexOf(song);
  if (queuedAt >= 0) moveQueueIndexToTop(queuedAt);
  else playQueue.unshift(cloneSong(song));
  currentIdx = 0;
  $results.classList.remove('show');
  $input.value = '';
  $input.blur();
  searchWasLeft = true;
  playQueueAt(currentIdx);
  setPeek($searchArea, false, 'search');
}

// ---- Shuffle ----

/** Puts the item at the head and the others behind it in random order. 0, or -1 for an empty queue. */
function reorderQueueForShufflePlaybackOrder(startIdx: number, opts: QueueReorderOptions = {}): number {
  if (!playQueue.length) return -1;
  let first = Math.round(startIdx);
  if (!playQueue[first]) first = playQueue[currentIdx] ? currentIdx : 0;
  const [song] = playQueue.splice(first, 1);
  shuffleArrayInPlace(playQueue).unshift(song);
  currentIdx = 0;
  followQueueReorder(opts.reason || 'shuffle-playback-order', opts);
  if (isPlaylistPanelVisibleForRender()) scrollPlaylistPanelToCurrent();
  return 0;
}

function shuffleArrayInPlace<T>(list: T[]): T[] {
  for (let i = list.length - 1; i > 0; i--) {
    const j = Math.floor(Math.random() * (i + 1));
    [list[i], list[j]] = [list[j], list[i]];
  }
  return list;
}

function shuffleQueue(): void {
  reorderQueueForShufflePlaybackOrder(currentIdx, { reason: 'shuffle-queue' });
  showToast('队列已随机');
}

// ---- Removal: what plays goes on playing, and what still loads gives way to the next ----

function removeFromQueue(idx: number): void {
  if (!playQueue[idx]) return;
  const list = focusFromKeyboard && document.activeElement?.closest('#queue-list, #mini-queue-list');
  const [song] = playQueue.splice(idx, 1);
  const wasLoading = idx === currentIdx && unsettledStartToken === trackSwitchToken;
  if (idx === currentIdx) songOutOfQueue ??= song;
  if (idx < currentIdx) currentIdx--;
  currentIdx = Math.min(currentIdx, playQueue.length - 1);
  followQueueRemoval('remove-queue-item');
  if (wasLoading) startSteppedTrack();
  if (list && !list.contains(document.activeElement)) focusLastQueueRow(list);
}

/** For the keyboard, once the last row is gone: no other takes its place. */
function focusLastQueueRow(list: Element): void {
  const row = [...list.querySelectorAll<HTMLElement>('[data-queue-index]')].at(-1);
  const opener = list.id === 'queue-list' ? '.playlist-tabs .active' : '#mini-queue-btn';
  (row ?? document.querySelector<HTMLElement>(opener))?.focus({ preventScroll: true });
}

/** Also forgets what would be restored at the next start. */
function clearQueue(): void {
  songOutOfQueue = controlBarSong();
  replaceQueue([], -1);
  currentLocalSong = null;
  startupRestoreHomePending = false;
  pendingPlaybackResumeAt = 0;
  restoredLastPlaybackSnapshot = null;
  if (ownsLastPlaybackSnapshot()) removeStoredText(LAST_PLAYBACK_STORE_KEY);
  followQueueRemoval('clear-queue');
}

function followQueueRemoval(label: string): void {
  followQueueEdit(label);
  updateCustomCoverButton();
  updateCustomLyricControls();
  updateEmptyHomeVisibility({ forceLoad: false });
}
