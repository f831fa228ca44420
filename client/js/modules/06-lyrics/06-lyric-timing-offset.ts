// Moves a song's lyrics against its sound, in tenths of a second, when they come early or late. Only the clock that the
// lyrics are read by moves; the lines stay. A positive offset shows them earlier.

const LYRIC_TIMING_OFFSET_STORE_KEY = 'vorlane-lyric-timing-offsets-v1';
const LYRIC_TIMING_OFFSET_LIMIT = 500;

interface LyricTimingOffsetEntry {
  offset: number;
  updatedAt: number;
  title: string;
  artist: string;
}

// By queue item key.
var lyricTimingOffsetMap: Record<string, LyricTimingOffsetEntry> = readLyricTimingOffsetMap();
// The current song's key, for readers that ask in every frame.
var lyricTimingActiveSong: Song | null = null;
var lyricTimingActiveKey = '';
// Runs while the pop-up is held closed under the pointer.
var lyricTimingPopoverCloseTimer = 0;

// ---- Clock ----

/** The position by which all lyrics go: the song's, moved by the user's offset for it. */
function getAdjustedLyricPlaybackTime(seconds: number): number {
  return Math.max(0, (Number.isFinite(seconds) ? seconds : 0) + getActiveLyricTimingOffsetSeconds());
}

function getActiveLyricTimingOffsetSeconds(): number {
  const song = controlBarSong();
  if (song !== lyricTimingActiveSong) {
    lyricTimingActiveSong = song;
    lyricTimingActiveKey = lyricTimingSongKey(song);
  }
  return lyricTimingOffsetEntryValue(lyricTimingOffsetMap[lyricTimingActiveKey]);
}

function getLyricTimingOffsetForSong(song?: Song | null): number {
  return lyricTimingOffsetEntryValue(lyricTimingOffsetMap[lyricTimingSongKey(song)]);
}

function lyricTimingSongKey(song?: Song | null): string {
  return queueItemKey(song ?? controlBarSong());
}

// ---- Changes ----

function adjustCurrentLyricTimingOffset(delta: number): number {
  return setCurrentLyricTimingOffset(getLyricTimingOffsetForSong() + (Number.isFinite(delta) ? delta : 0));
}

/** The offset that holds afterwards. */
function setCurrentLyricTimingOffset(offset: number, { silent = false } = {}): number {
  const song = controlBarSong();
  const key = lyricTimingSongKey(song);
  const seconds = key ? normalizeLyricTimingOffsetSeconds(offset) : 0;
  const stored = getLyricTimingOffsetForSong(song);
  if (seconds !== stored) {
    const { name, title, artist } = song!;
    delete lyricTimingOffsetMap[key];
    if (seconds) {
      lyricTimingOffsetMap[key] = {
        offset: seconds,
        updatedAt: Date.now(),
        title: (name || title || '').slice(0, 80),
        artist: (artist || '').slice(0, 80),
      };
    }
    writeLyricTimingOffsetMap();
  }
  updateLyricTimingOffsetUi(song);
  if (key && (!seconds || seconds !== stored)) refreshLyricTimingAfterOffsetChange();
  if (!silent) showToast(key ? lyricTimingToastText(seconds) : '请先播放歌曲');
  return seconds;
}

function normalizeLyricTimingOffsetSeconds(value: unknown): number {
  const seconds = Number(value);
  return Number.isFinite(seconds) ? Math.round(clampRange(seconds, -5, 5) * 10) / 10 || 0 : 0;
}

/** Earlier versions stored plain numbers for entries. */
function lyricTimingOffsetEntryValue(entry?: { offset?: unknown } | number | null): number {
  return normalizeLyricTimingOffsetSeconds(typeof entry === 'object' ? entry?.offset : entry);
}

/** Has the stage and the desktop lyrics choose their line again. */
function refreshLyricTimingAfterOffsetChange(): void {
  if (stageLyrics) Object.assign(stageLyrics, { currentIdx: -999, currentDisplayKey: '' });
  pushDesktopLyricsState(true);
}

// ---- Storage ----

/** Earlier versions stored the bare map. */
function readLyricTimingOffsetMap(
  stored = readStoredJson(LYRIC_TIMING_OFFSET_STORE_KEY),
): Record<string, LyricTimingOffsetEntry> {
  const entries: Record<string, LyricTimingOffsetEntry> = {};
  const items = plainRecord((stored?.version === 1 && stored.items) || stored);
  for (const [key, item] of Object.entries(items)) {
    const offset = lyricTimingOffsetEntryValue(item);
    if (!offset) continue;
    entries[key] = {
      offset,
      updatedAt: Number(item.updatedAt) || 0,
      title: String(item.title ?? '').slice(0, 80),
      artist: String(item.artist ?? '').slice(0, 80),
    };
  }
  return entries;
}

function writeLyricTimingOffsetMap(): void {
  keepNewestLyricTimingOffsets(lyricTimingOffsetMap);
  saveSharedRecord(LYRIC_TIMING_OFFSET_STORE_KEY);
}

/** The songs changed last. */
function keepNewestLyricTimingOffsets(offsets: Record<string, LyricTimingOffsetEntry>): void {
  const newest = Object.entries(offsets).sort(([, a], [, b]) => b.updatedAt - a.updatedAt);
  lyricTimingOffsetMap = Object.fromEntries(newest.slice(0, LYRIC_TIMING_OFFSET_LIMIT));
}

// ---- Pop-up over the lyrics button ----

function formatLyricTimingOffset(offset: number): string {
  return `${offset > 0 ? '+' : ''}${offset.toFixed(1)}s`;
}

function lyricTimingToastText(offset: number): string {
  return offset ? `歌词${offset > 0 ? '提前' : '延后'} ${Math.abs(offset).toFixed(1)}s` : '歌词校准已重置';
}

function updateLyricTimingOffsetUi(shownSong?: Song | null): void {
  const control = document.getElementById('lyric-timing-control');
  if (!control) return;
  const song = shownSong ?? controlBarSong();
  const offset = getLyricTimingOffsetForSong(song);
  control.classList.toggle('has-offset', offset !== 0);
  document.getElementById('lyric-timing-value')!.textContent = formatLyricTimingOffset(offset);
  document.getElementById('lyric-timing-song')!.textContent = song
    ? song.name || song.title || '当前歌曲'
    : '未选择歌曲';
  for (const button of control.querySelectorAll<HTMLButtonElement>('.lyric-timing-steps button')) {
    button.disabled = !lyricTimingSongKey(song);
  }
}

function bindLyricTimingOffsetControls(): void {
  const control = document.getElementById('lyric-timing-control');
  if (!control) return;
  const enter = (event: Event) => {
    // A finger is only there while it presses.
    if ((event as PointerEvent).pointerType === 'touch') control.classList.add('open');
    setVolumePanelSiblingSuppressed(true);
    clearTimeout(lyricTimingPopoverCloseTimer);
    control.classList.remove('closing');
    updateLyricTimingOffsetUi();
  };
  const leave = () =>
    setTimeout(() => {
      if (!control.matches(':hover, :focus-within')) setVolumePanelSiblingSuppressed(false);
    }, 70);
  control.addEventListener('pointerenter', enter);
  control.addEventListener('focusin', enter);
  control.addEventListener('pointerleave', leave);
  control.addEventListener('focusout', leave);
  document.getElementById('lyric-timing-popover')?.addEventListener('click', handleLyricTimingOffsetClick);
  const closeFromOutside = (event: Event) => {
    if (!control.contains(event.target as Node)) closeLyricTimingPopover();
  };
  document.addEventListener('pointerdown', closeFromOutside, true);
  updateLyricTimingOffsetUi();
}

function handleLyricTimingOffsetClick(event: MouseEvent): void {
  const button = (event.target as Element).closest<HTMLElement>('.lyric-timing-steps button');
  if (!button || event.defaultPrevented) return;
  event.preventDefault();
  event.stopPropagation();
  if ('lyricOffsetReset' in button.dataset) setCurrentLyricTimingOffset(0);
  else adjustCurrentLyricTimingOffset(Number(button.dataset.lyricOffsetStep));
  // Focus would keep the pop-up open once the pointer has left; the keyboard still needs it there.
  if (event.detail) releaseLyricTimingFocus();
}

function releaseLyricTimingFocus(): void {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && focused.closest('#lyric-timing-control')) focused.blur();
}

/** Hides the pop-up at once, even under the pointer; it may show again a moment later. */
function closeLyricTimingPopover(force = false): void {
  const control = document.getElementById('lyric-timing-control');
  if (!control) return;
  clearTimeout(lyricTimingPopoverCloseTimer);
  releaseLyricTimingFocus();
  control.classList.remove('open');
  control.classList.add('closing');
  lyricTimingPopoverCloseTimer = window.setTimeout(() => control.classList.remove('closing'), force ? 220 : 160);
  setVolumePanelSiblingSuppressed(false);
}

shareRecord(LYRIC_TIMING_OFFSET_STORE_KEY, {
  read: readLyricTimingOffsetMap,
  get: () => lyricTimingOffsetMap,
  set: offsets => {
    keepNewestLyricTimingOffsets(offsets);
    updateLyricTimingOffsetUi();
    refreshLyricTimingAfterOffsetChange();
  },
  pack: items => (Object.keys(items).length ? { version: 1, savedAt: Date.now(), items } : null),
});
bindLyricTimingOffsetControls();
