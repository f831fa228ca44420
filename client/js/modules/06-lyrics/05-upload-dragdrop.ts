// Files of the user's own: audio files by picker, folder or drop become the queue and play at once; a picture becomes a
// cover. The search area stays shown while the import panel is open or a picker has the window's place.

const AUDIO_UPLOAD_EXT_RE = /\.(mp3|flac|wav|ogg|m4a|aac|opus)$/i;
const IMAGE_UPLOAD_EXT_RE = /\.(jpe?g|png|webp)$/i;
const UPLOAD_PICKER_MS = 45_000;
const UPLOAD_FOLDER_PICKER_MS = 120_000;
// A chosen file arrives within this time after the window has the focus again.
const UPLOAD_PICKER_RETURN_MS = 900;
// This many files of a large folder are looked up at a time, for about a frame's length.
const AUDIO_IMPORT_STEP = 20;

// On the clock of performance.now(); 0 when no picker is open.
var uploadFilePickerActiveUntil = 0;
// Whether the window's next focus means the return from a picker.
var uploadFilePickerFocusArmed = false;
var uploadFilePickerFocusTimer = 0;
// What dragged files have entered and not left. An element that goes from under them never hears that they leave it.
var dragEntered: Node[] = [];
var dragCount = 0;

// ---- The import panel ----

function isUploadPanelOpen(): boolean {
  return !!document.getElementById('upload-panel')?.classList.contains('show');
}

function isUploadImportActive(): boolean {
  return isUploadPanelOpen() || performance.now() < uploadFilePickerActiveUntil;
}

function toggleUploadPanel(event?: Event): void {
  event?.stopPropagation();
  if (isUploadPanelOpen()) closeUploadPanel();
  else openUploadPanel();
}

/** Where the panel has no place on the screen, the file picker opens in its stead. */
function openUploadPanel(): void {
  closeUploadTip(false);
  const panel = document.getElementById('upload-panel');
  if (!panel) return;
  // A search area that only waits beyond its edge comes in for the panel.
  if (document.getElementById('upload-actions')?.checkVisibility() && !immersiveMode) {
    panel.classList.add('show');
    pinUploadSearchArea();
  } else {
    triggerUploadInput('audio');
  }
}

function closeUploadPanel(opts: { keepPicker?: boolean } = {}): void {
  if (!opts.keepPicker) uploadFilePickerActiveUntil = 0;
  document.getElementById('upload-panel')?.classList.remove('show');
}

function pinUploadSearchArea(): void {
  setPeek(document.getElementById('search-area'), true, 'search');
}

// ---- Pickers ----

/** Opens the picker for a "cover", a "folder" or an audio file. */
function triggerUploadInput(kind: string): void {
  const id = kind === 'cover' || kind === 'folder' ? `${kind}-input` : 'file-input';
  const input = document.getElementById(id);
  if (!input) {
    closeUploadPanel();
    return;
  }
  clearUploadFilePickerFocusTimer();
  keepUploadImportActive(kind === 'folder' ? UPLOAD_FOLDER_PICKER_MS : UPLOAD_PICKER_MS);
  pinUploadSearchArea();
  armUploadFilePickerFocus();
  try {
    input.click();
  } catch (error) {
    console.warn('[LocalImport] failed to open file picker', error);
    finishUploadFilePicker(false);
  }
}

function keepUploadImportActive(ms = 12_000): void {
  uploadFilePickerActiveUntil = Math.max(uploadFilePickerActiveUntil, performance.now() + ms);
}

function armUploadFilePickerFocus(): void {
  uploadFilePickerFocusArmed = true;
  window.addEventListener('focus', handleUploadFilePickerFocus);
}

function disarmUploadFilePickerFocus(): void {
  uploadFilePickerFocusArmed = false;
  window.removeEventListener('focus', handleUploadFilePickerFocus);
}

function clearUploadFilePickerFocusTimer(): void {
  clearTimeout(uploadFilePickerFocusTimer);
  uploadFilePickerFocusTimer = 0;
}

function handleUploadFilePickerFocus(): void {
  disarmUploadFilePickerFocus();
  keepUploadImportActive(UPLOAD_PICKER_RETURN_MS);
  clearUploadFilePickerFocusTimer();
  uploadFilePickerFocusTimer = setTimeout(finishUploadFilePicker, UPLOAD_PICKER_RETURN_MS, true);
}

function finishUploadFilePicker(closePanel: boolean): void {
  uploadFilePickerActiveUntil = 0;
  clearUploadFilePickerFocusTimer();
  disarmUploadFilePickerFocus();
  if (closePanel) closeUploadPanel();
}

function bindUploadInput(id: string, take: (files: File[]) => void): void {
  const input = document.getElementById(id) as HTMLInputElement | null;
  input?.addEventListener('change', () => {
    const files = [...(input.files ?? [])];
    input.value = ''; // the same file may be picked again
    take(files);
  });
}

// ---- Files ----

function isAudioUploadFile(file: File): boolean {
  return /^audio\//i.test(file.type) || AUDIO_UPLOAD_EXT_RE.test(file.name);
}

function isImageUploadFile(file: File): boolean {
  return /^image\//i.test(file.type) || IMAGE_UPLOAD_EXT_RE.test(file.name);
}

/** In the order in which a person would put them: 2 before 10. */
function sortedAudioUploadFiles(files: Iterable<File>): File[] {
  const { compare } = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' });
  return [...files].filter(isAudioUploadFile).sort((a, b) => compare(uploadFileSortKey(a), uploadFileSortKey(b)));
}

function uploadFileSortKey(file: File): string {
  return (file.webkitRelativePath || file.name).toLowerCase();
}

function firstImageUploadFile(files: Iterable<File>): File | undefined {
  return [...files].find(isImageUploadFile);
}

/** Audio files become the queue, a single one with the picture beside it; a picture alone is the current song's cover. */
function handleFiles(files: Iterable<File>): void {
  finishUploadFilePicker(true);
  const audioFiles = sortedAudioUploadFiles(files);
  const coverFile = firstImageUploadFile(files);
  if (audioFiles.length) importAudioFiles(audioFiles, audioFiles.length === 1 ? coverFile : undefined);
  else if (coverFile) handleCoverFiles([coverFile]);
  else showToast('没有找到可导入的音乐或封面文件');
}

/** The browser looks each file up on the disk: a large folder takes seconds, in which the picture goes on. */
async function importAudioFiles(files: File[], coverFile?: File): Promise<void> {
  const isWanted = beginQueueChoice();
  const songs: Song[] = [];
  for (const file of files) {
    songs.push(localSongFromAudioFile(file));
    if (songs.length % AUDIO_IMPORT_STEP) continue;
    await new Promise(done => setTimeout(done));
    if (!isWanted()) return;
  }
  importLocalAudioSongs(songs, { coverFile });
}

function handleCoverFiles(files: Iterable<File>): void {
  finishUploadFilePicker(true);
  const file = firstImageUploadFile(files);
  if (!file) {
    showToast('没有找到可用的封面图片');
    return;
  }
  loadCoverFromFile(file);
  updateCustomCoverButton();
}

/** The song's address into the file holds until the page is left. */
function localSongFromAudioFile(file: File): Song {
  const path = file.webkitRelativePath;
  const filename = file.name || path || '本地音乐';
  const folders = path && path !== filename ? path.split(/[/\\]/).slice(0, -1) : [];
  return hydrateCustomCover({
    type: 'local',
    source: 'local',
    provider: 'local',
    name: filename.replace(/\.[^.]*$/, '') || '本地音乐',
    artist: LOCAL_FILE_ARTIST,
    album: folders.join(' / '),
    localKey: [path || filename, file.size || 0, file.lastModified || 0].join(':'),
    localUrl: URL.createObjectURL(file),
    localPath: path || file.name,
    duration: 0,
  });
}

/** Puts the songs in the queue's place and starts the first. False when there are none. */
function importLocalAudioSongs(songs: (Song | null | undefined)[], opts: { coverFile?: File } = {}): boolean {
  const queue = songs.filter(song => !!song).map(cloneSong);
  if (!queue.length) return false;
  homeForcedOpen = homeSuppressed = false;
  setHomeControlsLocked(false);
  replaceQueue(queue);
  currentLocalSong = activeRadioContext = null;
  safeRenderQueuePanel('local-import', { scrollCurrent: miniQueueOpen });
  if (isPlaylistPanelVisibleForRender()) scrollPlaylistPanelToCurrent();
  safeShelfRebuild('local-import', true);
  forcePlaybackControlsInteractive();
  updateEmptyHomeVisibility({ forceLoad: false });
  showToast(queue.length > 1 ? `已导入 ${queue.length} 首本地音乐` : '正在播放本地音乐');
  playImportedSongs(opts.coverFile);
  return true;
}

async function playImportedSongs(coverFile?: File): Promise<void> {
  const queue = playQueue;
  try {
    await playQueueAt(0, { manual: true, passesUnreadable: 1 });
  } catch (error) {
    console.warn('[LocalImport]', error);
  }
  if (!coverFile || playQueue !== queue || !queue.length || currentIdx !== 0) return;
  loadCoverFromFile(coverFile, { trackToken: trackSwitchToken, deferHeavy: false, delay: 0, timeout: 260 });
}

// ---- Drag and drop ----

/** Shows the sheet while one of the entered elements is still on the page. */
function showDropOverlay(entered: Node[]): void {
  dragEntered = entered.filter(node => node.isConnected);
  dragCount = dragEntered.length;
  document.getElementById('drop-overlay')?.classList.toggle('show', dragCount > 0);
}

/** Not every drag says that it has ended. But while one is on, neither pointer nor keys reach the page. */
function endUnheardDrag(): void {
  if (dragCount) showDropOverlay([]);
}

/** Dropped folders count as what lies in them. */
async function handleDrop({ items, files }: DataTransfer): Promise<void> {
  // The event's end empties them. Not every drop has them.
  const entries = [...(items ?? [])].map(item => item.webkitGetAsEntry());
  if (!entries.some(entry => entry?.isDirectory)) {
    handleFiles(files);
    return;
  }
  const isWanted = beginQueueChoice();
  const found = (await Promise.all(entries.map(filesOfEntry))).flat();
  if (isWanted()) handleFiles(found);
}

/** With their paths, as the folder picker gives them. What can't be read is left out. */
async function filesOfEntry(entry: FileSystemEntry | null): Promise<File[]> {
  if (!entry) return [];
  try {
    if (entry.isFile) {
      const file = await new Promise<File>((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject));
      return [Object.defineProperty(file, 'webkitRelativePath', { value: entry.fullPath.slice(1) })];
    }
    const reader = (entry as FileSystemDirectoryEntry).createReader();
    const found: FileSystemEntry[] = [];
    for (let more = true; more;) {
      const part = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
      found.push(...part);
      more = part.length > 0;
    }
    return (await Promise.all(found.map(filesOfEntry))).flat();
  } catch (error) {
    console.warn('[LocalImport]', entry.fullPath, error);
    return [];
  }
}

/** Also keeps the browser from leaving the player for what was dropped. */
function onPageDrag(type: 'dragenter' | 'dragleave' | 'dragover' | 'drop', act?: (event: DragEvent) => void): void {
  document.addEventListener(type, event => {
    event.preventDefault();
    act?.(event);
  });
}

onPageDrag('dragenter', ({ target, dataTransfer }) => {
  // Text and links of the page can be dragged as well.
  const isFiles = !dataTransfer?.types.length || dataTransfer.types.includes('Files');
  if (isFiles) showDropOverlay([...dragEntered, target as Node]);
});
onPageDrag('dragleave', ({ target }) => {
  // What was never seen to be entered takes the last one along.
  showDropOverlay(dragEntered.toSpliced(dragEntered.lastIndexOf(target as Node), 1));
});
onPageDrag('dragover');
onPageDrag('drop', ({ dataTransfer }) => {
  showDropOverlay([]);
  if (dataTransfer?.files.length) handleDrop(dataTransfer);
});
document.addEventListener('pointermove', endUnheardDrag, true);
document.addEventListener('keydown', endUnheardDrag, true);

bindUploadInput('file-input', handleFiles);
bindUploadInput('folder-input', handleFiles);
bindUploadInput('cover-input', handleCoverFiles);
bindUploadInput('lyric-font-input', handleLyricFontFiles);
// Before the pressed control acts: it may be one that opens the panel.
document.addEventListener(
  'click',
  event => {
    if (isUploadPanelOpen() && !(event.target as Element).closest('#upload-actions')) closeUploadPanel();
  },
  true,
);
document.addEventListener('keydown', event => {
  if (event.key !== 'Escape' || !isUploadPanelOpen() || layerOnTop()) return;
  // The player's own Escape would go on to close what lies behind.
  event.stopImmediatePropagation();
  closeUploadPanel();
});
