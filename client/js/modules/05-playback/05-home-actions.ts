// What a press on the home screen leads to: a search, a new queue that plays, a playlist, the library or the tour.

interface HomePlayOptions {
  /** Marks the start as the user's own choice and goes into the listening record. */
  context?: PlaybackContext;
  /** Draws the queue around the song. */
  scrollCurrent?: boolean;
}

/** Signed out everywhere, as far as the page or the backend knows. */
function isHomeSignedOut(): boolean {
  return !hasAnyPlatformLogin() && !homeDiscoverState.loggedIn;
}

/** Makes copies of these songs the queue and plays the one at `index`, or the nearest. */
function playSongsFromHome(songs: Song[], index: number, label: string, opts: HomePlayOptions = {}) {
  const { context, scrollCurrent } = opts;
  replaceQueue(songs.map(cloneSong), clampRange(Number(index) || 0, 0, songs.length - 1));
  safeRenderQueuePanel(label, scrollCurrent ? { scrollCurrent } : undefined);
  safeShelfRebuild(label, true);
  forcePlaybackControlsInteractive();
  return context ? playQueueAt(currentIdx, { manual: true, context }) : playQueueAt(currentIdx);
}

// ---- Search ----

function runHomeSearch(query?: unknown): void {
  releaseHome();
  updateEmptyHomeVisibility();
  if (searchMode === 'podcast') setSearchMode('song');
  const text = String(query ?? '').trim();
  setPeek(document.getElementById('search-area'), true, 'search');
  const input = document.getElementById('search-input') as HTMLInputElement | null;
  if (input) {
    input.value = text;
    input.focus();
  }
  if (text) doSearch(text);
  else renderSearchHistory();
}

function skipLoginAndFocusSearch(): void {
  closeLoginModal();
  setTimeout(() => runHomeSearch(''), 180);
}

/** Searches for what the user hears most. */
function openHomeInsight(): void {
  const { topArtist, topSong } = homeListenSummary();
  const name = topArtist?.name || topSong?.name;
  if (name) runHomeSearch(name);
  else showToast('播放几首歌后会生成听歌画像');
}

// ---- The day's songs ----

// Waits for suggestions that are on their way, and asks for them when `missing` says that there are none.
async function awaitHomeSuggestions(missing: () => boolean): Promise<void> {
  await waitForHomeDiscoverIdle(2200);
  if (!homeDiscoverState.loaded || (missing() && !homeDiscoverState.loading)) await loadHomeDiscover(true);
}

async function playHomeDaily(): Promise<void> {
  releaseHome();
  if (isHomeSignedOut()) return showLoginModal({ provider: 'netease' });
  await awaitHomeSuggestions(() => !homeDiscoverState.songs.length);
  const { songs } = homeDiscoverState;
  if (!songs.length) return runHomeSearch('每日推荐');
  await startFromHome('[HomeDailyPlay]', () => playSongsFromHome(songs, 0, 'home-daily'));
}

/** The day's songs, else the first suggested playlist, else the library. */
async function playHomePrivateRadio(): Promise<void> {
  releaseHome();
  if (isHomeSignedOut()) return showLoginModal({ provider: 'netease' });
  await awaitHomeSuggestions(() => !homeDiscoverState.songs.length && !homeDiscoverState.playlists.length);
  const { songs, playlists } = homeDiscoverState;
  if (songs.length) {
    await startFromHome('[HomePrivatePlay]', () => playSongsFromHome(songs, 0, 'home-private-radio'));
  } else if (playlists[0]?.id) {
    await loadPlaylistIntoQueueById(playlists[0].id, true, playlists[0].name || '私人雷达');
  } else {
    openHomeLibrary();
  }
}

/** Plays the day's songs from this one on. */
function playHomeSong(index: number): void {
  releaseHome();
  const { songs } = homeDiscoverState;
  if (!songs[index]) {
    if (index > 0) playHomePrivateRadio();
    else playHomeDaily();
    return;
  }
  startFromHome('[HomeSongPlay]', () => playSongsFromHome(songs, index, 'home-song-card'));
}

// ---- Playlists and the library ----

function openHomePlaylist(index: number): void {
  releaseHome();
  if (isHomeSignedOut()) return runHomeSearch('');
  openPlaylistPanelTab('playlists', true);
  const pl = homeDiscoverState.playlists[index];
  if (pl?.id) startFromHome('[HomePlaylistPlay]', () => loadPlaylistIntoQueueById(pl.id, true, pl.name || ''));
  else openHomeLibrary();
}

function openHomeLibrary(): void {
  if (isHomeSignedOut()) return openHomeProductGuide();
  homeSuppressed = false;
  setHomeControlsLocked(false);
  openPlaylistPanelTab('playlists', true);
  refreshUserPlaylists(true);
}

function openHomeProductGuide(): void {
  closeLoginModal();
  setTimeout(() => startVisualGuide({ manual: true, source: 'home' }), 160);
}

// ---- What was heard ----

/** The song that a listening record tells of, as far as it can be played again. */
function songFromListenRecord(record?: ListenRecord | null): Song | null {
  if (!record) return null;
  const provider = record.sourceKey || (record.type === 'qq' || record.mid ? 'qq' : 'netease');
  const mid = record.mid || '';
  return {
    provider,
    source: provider,
    type: record.type || (provider === 'qq' ? 'qq' : 'song'),
    id: record.id || mid || record.key || '',
    mid,
    songmid: mid,
    mediaMid: record.mediaMid || '',
    name: record.name || '继续听',
    artist: record.artist || '',
    cover: record.cover || '',
    // What only some services need.
    hash: record.hash || undefined,
    mixSongId: record.mixSongId || undefined,
    albumId: record.albumId || undefined,
    providerSongId: record.providerSongId || undefined,
    spotifyId: record.spotifyId || undefined,
    uri: record.uri || undefined,
    programId: /^podcast:(.+)/.exec(record.key)?.[1],
  };
}

/** Plays a record's song again; without one, the last heard. */
async function playHomeRecent(record?: ListenRecord | null): Promise<void> {
  const heard = record ?? homeListenSummary().recent;
  if (!heard) return showToast('还没有听歌记录');
  // A local file's address isn't in its record: the song itself has to be still about.
  const local = homeDashboardLocalSongs().find(song => queueItemKey(song) === heard.key);
  const song = heard.type === 'local' ? local : songFromListenRecord(heard);
  if (!song?.id && !song?.mid && !song?.localUrl) return runHomeSearch(heard.name || '');
  activeRadioContext = null;
  await playSongsFromHome([song], 0, 'home-recent-song');
}
