// Lyrics that the user has written or pasted for a song, kept by song key in `customLyricMap`, and their editor. The
// user's choice between them and the service's stands in `customLyricPrefs`.

interface CustomLyricEntry {
  text: string;
  /** Milliseconds since the epoch; 0 when an earlier version saved it. */
  updatedAt: number;
}

/**
 * A song without an entry has made no choice, which is not the same as 'original'. Deleting a
 * song's lyrics removes its entry here too.
 */
type CustomLyricPrefs = Record<string, 'custom' | 'original'>;

// The song of the open editor: the next track may start while the user writes.
var customLyricEditorSong: Song | null = null;
/**
 * The pending close after a save. Opening, closing or saving again cancels it, so an old timer
 * can't shut an editor that has just been reopened.
 */
var customLyricCloseTimer = 0;
/** What has been typed and not saved, by song key: a click beside the editor closes it. */
const customLyricDrafts = new Map<string, string>();

function readCustomLyricMap(stored = readStoredJson(CUSTOM_LYRIC_STORE_KEY)): Record<string, CustomLyricEntry> {
  // An object without a prototype, so that a song key such as "constructor" finds nothing instead
  // of an inherited member.
  const entries: Record<string, CustomLyricEntry> = Object.create(null);
  for (const [key, value] of Object.entries(plainRecord(stored))) {
    // An entry may be a bare string or an object with `text`. Null and entries without a text are
    // dropped, so one damaged entry doesn't cost the rest.
    const text = typeof value === 'string' ? value : value?.text;
    // A bare string has no `updatedAt`: Number(undefined) is NaN, which becomes 0.
    if (typeof text === 'string') entries[key] = { text, updatedAt: Number(value.updatedAt) || 0 };
  }
  return entries;
}

function readCustomLyricPrefs(stored = readStoredJson(CUSTOM_LYRIC_PREF_STORE_KEY)): CustomLyricPrefs {
  const prefs: CustomLyricPrefs = Object.create(null);
  for (const [key, value] of Object.entries(plainRecord(stored))) {
    // Other values are dropped, which leaves the song without a choice.
    if (value === 'custom' || value === 'original') prefs[key] = value;
  }
  return prefs;
}

/**
 * The result decides what the editor reports after a save. The lyrics are already in memory by
 * then and stay usable when storing fails.
 */
function saveCustomLyricMap(): boolean {
  return saveSharedRecord(CUSTOM_LYRIC_STORE_KEY, 'custom lyric save failed:');
}

function saveCustomLyricPrefs(): void {
  saveSharedRecord(CUSTOM_LYRIC_PREF_STORE_KEY);
}

function getCustomLyricEntry(song?: Song | null): CustomLyricEntry | undefined {
  return customLyricMap[songCustomCoverKey(song)];
}

function hasCustomLyricForSong(song?: Song | null): boolean {
  // Text of nothing but white space counts as no lyrics.
  return !!getCustomLyricEntry(song)?.text.trim();
}

/** Text with time tags keeps its times; other text is spread evenly over the track. Times of single words are left out. */
function parseCustomLyricText(source = ''): LyricLine[] {
  // Tags such as <00:12.30> would otherwise end up in the displayed text. Line tags in square
  // brackets stay for parseLyricText.
  const text = source.replace(/<\d+:\d+(\.\d+)?>/g, '');
  const timed = parseLyricText(text);
  if (hasUsableLyricLines(timed)) return timed.map(line => ({ ...line, source: 'custom-lrc' }));
  const rows = text.split('\n').filter(row => !isNoLyricText(row));
  const length = audio?.duration ?? 0;
  // Seconds per row. A track of 240 s with 40 rows gives 6 s, so the third row starts at 12 s; 100
  // rows would give 2.4 s, raised to 2.8, and 10 rows 24 s, cut to 7.2. While the length is
  // unknown, or 8 s or less, each row gets 4.8 s.
  const step = Number.isFinite(length) && length > 8 ? clampRange(length / rows.length, 2.8, 7.2) : 4.8;
  return finalizeLyricLineDurations(
    rows.map((row, i) => ({ t: i * step, duration: step, text: row.trim(), source: 'custom-text' })),
  );
}

/** Shows the song's own lyrics. False when there are none to show. */
function applyCustomLyricState(
  song: Song | null = currentCoverSong(),
  silent = false,
  renderOptions?: LyricRenderOptions,
): boolean {
  const text = getCustomLyricEntry(song)?.text.trim();
  const lines = text ? parseCustomLyricText(text) : [];
  if (!lines.length) {
    // There is text but no row to show, so a message says so. With no text at all the editor opens
    // instead. `silent` holds back both, for callers that handle the failure themselves.
    if (!silent && text) showToast('自定义歌词内容为空');
    else if (!silent) openCustomLyricModal();
    updateCustomLyricControls();
    return false;
  }
  lyricSourceMode = 'custom';
  // The first line's source stands for all: one parse yields either 'custom-lrc' or 'custom-text'
  // throughout, never a mix.
  applyLyricsState(lines, false, lines[0].source, [], 'none', renderOptions);
  return true;
}

/** The user's switch. Choosing "custom" opens the editor too. */
function setLyricSourceMode(mode: string, silent = false): boolean {
  const song = currentCoverSong();
  // Any mode other than 'custom' counts as the original.
  const source = mode === 'custom' ? 'custom' : 'original';
  if (source === 'original') applyOriginalLyricsState();
  // Applied silently because the next step opens the editor itself; otherwise a song without
  // lyrics would open it twice.
  const shown = source === 'original' || applyCustomLyricState(song, true);
  if (source === 'custom' && !silent) openCustomLyricModal();
  // Without lyrics to show, the choice isn't stored and the earlier preference stands. Saving in
  // the editor sets it later.
  if (!shown) return false;

  const key = songCustomCoverKey(song);
  if (key) {
    customLyricPrefs[key] = source;
    saveCustomLyricPrefs();
  }
  if (!silent) showToast(source === 'custom' ? '已切换到自定义歌词' : '已切换到原歌词');
  return true;
}

/** The switch between the service's lyrics and the user's own. */
function updateCustomLyricControls(): void {
  const original = document.getElementById('lyric-source-original');
  const custom = document.getElementById('lyric-source-custom');
  if (!original || !custom) return;
  const hasLyrics = hasCustomLyricForSong(currentCoverSong());
  original.classList.toggle('active', lyricSourceMode !== 'custom');
  custom.classList.toggle('active', lyricSourceMode === 'custom');
  // Independent of 'active': the button can mark stored lyrics while the service's are on show.
  custom.classList.toggle('has-lyrics', hasLyrics);
  custom.title = hasLyrics ? '打开并编辑自定义歌词' : '新增自定义歌词';
}

// ---- Editor ----

function customLyricInput(): HTMLTextAreaElement {
  return document.getElementById('custom-lyric-input') as HTMLTextAreaElement;
}

function openCustomLyricModal(): void {
  const song = currentCoverSong();
  if (!song) {
    showToast('先播放或选择一首歌');
    return;
  }
  if (immersiveMode) setImmersiveMode(false);
  // A save made just before may still be about to close the dialog.
  clearTimeout(customLyricCloseTimer);
  customLyricEditorSong = song;
  const entry = getCustomLyricEntry(song);
  const artist = song.artist || (isPodcastSong(song) ? 'Podcast' : '');
  const hint = entry ? '已保存自定义歌词' : '可粘贴 LRC 或逐行输入';
  document.getElementById('custom-lyric-title')!.textContent = song.name || '当前歌曲';
  document.getElementById('custom-lyric-sub')!.textContent = [artist, hint].filter(Boolean).join(' · ');
  const draft = customLyricDrafts.get(songCustomCoverKey(song));
  // A draft goes before the saved text. An empty draft doesn't count, so a field that was cleared
  // and closed shows the saved text again. Setting the value from code fires no input event and
  // therefore creates no draft.
  customLyricInput().value = draft || entry?.text || '';
  if (draft) setCustomLyricStatus('还有未保存的修改');
  else if (entry) setCustomLyricStatus('已读取本地自定义歌词', 'good');
  else setCustomLyricStatus('提示：带 [00:12.00] 时间轴会更精准；纯文本会自动铺开');
  openAnimatedModal(document.getElementById('custom-lyric-modal'));
  setTimeout(() => customLyricInput().focus(), 120);
}

function closeCustomLyricModal(): void {
  clearTimeout(customLyricCloseTimer);
  closeAnimatedModal(document.getElementById('custom-lyric-modal'), () => {
    // The song is let go once the dialog has closed; its draft stays in the map for the next
    // opening.
    customLyricEditorSong = null;
  });
}

function setCustomLyricStatus(text: string, tone?: 'good' | 'fail'): void {
  const status = document.getElementById('custom-lyric-status')!;
  status.textContent = text;
  status.classList.toggle('good', tone === 'good');
  status.classList.toggle('fail', tone === 'fail');
}

function saveCustomLyricForCurrent(): void {
  // The editor's song comes first, so that lyrics typed for one track aren't stored under the next
  // one.
  const song = customLyricEditorSong ?? currentCoverSong();
  const key = songCustomCoverKey(song);
  const text = customLyricInput().value.trim();
  if (!key) {
    setCustomLyricStatus('请先播放或选择一首歌', 'fail');
    showToast('先播放或选择一首歌');
    return;
  }
  // Parsed just to count the rows that can be shown. This comes before any change, so rejected
  // text leaves the draft and the stored lyrics as they were.
  const { length } = parseCustomLyricText(text);
  if (!length) {
    setCustomLyricStatus(text ? '没有识别到可显示的歌词行' : '请输入歌词内容', 'fail');
    return;
  }
  customLyricDrafts.delete(key);
  // The raw text is stored, not the parsed lines, so plain text is spread afresh over the track
  // each time it is applied.
  customLyricMap[key] = { text, updatedAt: Date.now() };
  customLyricPrefs[key] = 'custom';
  const saved = saveCustomLyricMap();
  saveCustomLyricPrefs();
  // If another track has taken over, its lyrics stay on screen and these wait in the map.
  if (isShownLyricKey(key)) applyCustomLyricState(song, true);
  if (saved) setCustomLyricStatus(`已保存 ${length} 行，并切换为自定义歌词`, 'good');
  else setCustomLyricStatus('已应用，但本地存储空间不足', 'fail');
  showToast(saved ? '自定义歌词已保存' : '自定义歌词已应用');
  clearTimeout(customLyricCloseTimer);
  // Leaves the status readable for about half a second before the dialog closes.
  customLyricCloseTimer = window.setTimeout(closeCustomLyricModal, 520);
}

function deleteCustomLyricForCurrent(): void {
  const key = songCustomCoverKey(customLyricEditorSong ?? currentCoverSong());
  // Also catches an empty key, and the message then asks for a song instead.
  if (!customLyricMap[key]) {
    setCustomLyricStatus(key ? '当前歌曲没有自定义歌词' : '请先播放或选择一首歌', 'fail');
    return;
  }
  customLyricDrafts.delete(key);
  delete customLyricMap[key];
  // A 'custom' left behind would point to lyrics that no longer exist.
  delete customLyricPrefs[key];
  saveCustomLyricMap();
  saveCustomLyricPrefs();
  if (isShownLyricKey(key)) applyOriginalLyricsState();
  customLyricInput().value = '';
  setCustomLyricStatus('已删除，恢复原歌词', 'good');
  showToast('已恢复原歌词');
}

function isShownLyricKey(key: string): boolean {
  return songCustomCoverKey(currentCoverSong()) === key;
}

// Runs while the script loads, so the text field has to be in the page by then.
customLyricInput().addEventListener('input', () => {
  customLyricDrafts.set(songCustomCoverKey(customLyricEditorSong), customLyricInput().value);
});

shareRecord(CUSTOM_LYRIC_STORE_KEY, {
  read: readCustomLyricMap,
  get: () => customLyricMap,
  set: lyrics => {
    const key = songCustomCoverKey(currentCoverSong());
    // Has to be compared before the map is replaced. Only the text of the current song counts: a
    // change to another song, or to `updatedAt` alone, doesn't redraw the lyrics.
    const isShown = lyrics[key]?.text === customLyricMap[key]?.text;
    customLyricMap = lyrics;
    if (!isShown) applyPreferredLyricsForCurrent();
  },
});
shareRecord(CUSTOM_LYRIC_PREF_STORE_KEY, {
  read: readCustomLyricPrefs,
  get: () => customLyricPrefs,
  set: prefs => {
    const key = songCustomCoverKey(currentCoverSong());
    // As above, for the choice: going from 'custom' to no entry counts as a change, while no entry
    // on both sides doesn't.
    const isShown = prefs[key] === customLyricPrefs[key];
    customLyricPrefs = prefs;
    if (!isShown) applyPreferredLyricsForCurrent();
  },
});
