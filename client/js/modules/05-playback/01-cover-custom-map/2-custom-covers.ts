// Covers that the user has given to songs, kept by song key in `customCoverMap` and carried by the songs themselves.

/** Also the key of a song's custom lyrics. Not the queue's key: see queueItemKey. */
function songCustomCoverKey(song?: Song | null): string {
  if (!song) return '';
  if (song.customCoverKey) return String(song.customCoverKey);
  const byName = `${song.name || ''}|${song.artist || ''}`;
  if (songNamesService(song, 'qq')) return `qq:${song.mid || song.songmid || song.id || byName}`;
  if (songNamesService(song, 'qishui')) return `qishui:${song.id || song.providerSongId || byName}`;
  if (songNamesService(song, 'kugou') || song.hash || song.audioHash) {
    return `kugou:${song.hash || song.fileHash || song.audioHash || song.id || byName}`;
  }
  if (song.localKey) return `local:${song.localKey}`;
  if (song.type === 'podcast' && song.programId) return `podcast:${song.programId}`;
  if (song.id != null && song.id !== '') return `id:${song.id}`;
  const title = String(song.name || song.title || '').trim();
  const artist = String(song.artist || '').trim();
  return title || artist ? `meta:${`${title}|${artist}`.slice(0, 220)}` : '';
}

/** Empty when the user has given the song none. */
function getCustomCoverForSong(song?: Song | null): string {
  if (!song) return '';
  const key = songCustomCoverKey(song);
  return song.customCover || (key && customCoverMap[key]) || '';
}

/** Gives the record the custom cover that is kept for it. */
function hydrateCustomCover<T extends Song | null | undefined>(song: T): T {
  const cover = getCustomCoverForSong(song);
  if (song && cover) song.customCover = cover;
  return song;
}

/** The user's own cover, else the service's in the wanted size. Empty when there is none. */
function songCoverSrc(song?: Song | null, size?: number): string {
  return getCustomCoverForSong(song) || coverUrlWithSize(song?.cover, size);
}

function readCustomCoverMap(stored = readStoredJson(CUSTOM_COVER_STORE_KEY)): Record<string, string> {
  const covers: Record<string, string> = Object.create(null);
  for (const [key, cover] of Object.entries(plainRecord(stored))) if (typeof cover === 'string') covers[key] = cover;
  return covers;
}

function saveCustomCoverMap(): boolean {
  return saveSharedRecord(CUSTOM_COVER_STORE_KEY, 'custom cover save failed:');
}

// The song itself and, under the same key, its copies in the queue and the local song being played.
function copiesOfCoverSong(song: Song, key = songCustomCoverKey(song)): Song[] {
  const others = [...playQueue, currentLocalSong].filter(other => other && key && songCustomCoverKey(other) === key);
  return [song, ...(others as Song[])];
}

/** Without `song`, the current one gets the cover; null stands for none: then only the scene shows it. */
function setCustomCoverForCurrent(dataUrl: string, opts?: CoverApplyOptions, song: Song | null = currentCoverSong()) {
  if (!dataUrl) return;
  let message = '已应用临时封面';
  let isShown = true;
  if (song) {
    const key = songCustomCoverKey(song);
    const copies = copiesOfCoverSong(song, key);
    const current = currentCoverSong();
    isShown = !!current && copies.includes(current);
    for (const copy of copies) copy.customCover = dataUrl;
    message = '封面已应用';
    if (key) {
      customCoverMap[key] = dataUrl;
      message = saveCustomCoverMap() ? '封面已保存' : '封面已应用，存储空间不足';
    }
  }
  if (isShown) applyCoverDataUrl(dataUrl, opts);
  renderChangedCovers('custom-cover-apply');
  showToast(message);
}

function clearCustomCoverForCurrent() {
  const song = currentCoverSong();
  const cover = getCustomCoverForSong(song);
  if (!song || !cover) {
    showToast(song ? '当前没有自定义封面' : '先播放或选择一首歌');
    updateCustomCoverButton();
    return;
  }
  const key = songCustomCoverKey(song);
  const copies = copiesOfCoverSong(song, key);
  if (key && customCoverMap[key]) {
    delete customCoverMap[key];
    saveCustomCoverMap();
  }
  delete playlistCoverCache[cover];
  for (const copy of copies) delete copy.customCover;
  loadCoverFromUrl(coverUrlWithSize(playQueue[currentIdx]?.cover, 400));
  renderChangedCovers('custom-cover-clear');
  showToast('已恢复默认封面');
}

function renderChangedCovers(label: string) {
  safeRenderQueuePanel(label, { scrollCurrent: miniQueueOpen });
  safeShelfRebuild(label);
  updateCustomCoverButton();
}

/** The button that takes the user's own cover away again; the search box makes room for it. */
function updateCustomCoverButton() {
  const hasCover = !!getCustomCoverForSong(currentCoverSong());
  document.getElementById('search-area')?.classList.toggle('has-cover-action', hasCover);
  const button = document.getElementById('clear-cover-btn');
  if (!button) return;
  button.classList.toggle('has-cover', hasCover);
  button.title = hasCover ? '取消自定义封面' : '当前没有自定义封面';
  button.setAttribute('aria-label', button.title);
}

/** Another tab has given covers to songs or taken them away: the songs here carry copies. */
function takeCustomCovers(covers: Record<string, string>): void {
  const before = customCoverMap;
  const current = currentCoverSong();
  customCoverMap = covers;
  for (const song of new Set([...playQueue, currentLocalSong])) {
    const key = songCustomCoverKey(song);
    if (!song || before[key] === covers[key]) continue;
    if (covers[key]) song.customCover = covers[key];
    else delete song.customCover;
    if (song !== current) continue;
    if (covers[key]) applyCoverDataUrl(covers[key]);
    else loadCoverFromUrl(coverUrlWithSize(song.cover, 400));
  }
  renderChangedCovers('custom-cover-shared');
}

shareRecord(CUSTOM_COVER_STORE_KEY, { read: readCustomCoverMap, get: () => customCoverMap, set: takeCustomCovers });
