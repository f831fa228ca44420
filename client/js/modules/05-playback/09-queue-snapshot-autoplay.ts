// Picks up where the player stopped: the last playback is stored all along, restored when the program starts and, if
// the user wants that, played once the home screen shows.

const SNAPSHOT_SAVE_GAP_MS = 2500;
const SNAPSHOT_QUEUE_ITEMS = 120;
const SNAPSHOT_ARTISTS = 6;
// What is kept of a song, with the types that it may have. No `localUrl`: a file's address ends with the page.
const SNAPSHOT_SONG_FIELDS = {
  provider: 'string',
  source: 'string',
  type: 'string',
  id: 'string number',
  mid: 'string',
  songmid: 'string',
  mediaMid: 'string',
  media_mid: 'string',
  qqId: 'string number',
  spotifyId: 'string',
  spotifyUri: 'string',
  spotifyUrl: 'string',
  uri: 'string',
  albumUri: 'string',
  hash: 'string',
  fileHash: 'string',
  audioHash: 'string',
  albumId: 'string number',
  album_id: 'string number',
  albumMid: 'string',
  albummid: 'string',
  albumAudioId: 'string number',
  album_audio_id: 'string number',
  mixSongId: 'string number',
  hqHash: 'string',
  sqHash: 'string',
  resHash: 'string',
  name: 'string',
  title: 'string',
  artist: 'string',
  album: 'string object',
  cover: 'string',
  duration: 'number',
  durationMs: 'number',
  dt: 'number',
  fee: 'string number',
  playable: 'boolean',
  playbackMode: 'string',
  recommendationSource: 'string',
  programId: 'string number',
  radioId: 'string number',
  radioName: 'string',
  localKey: 'string',
} satisfies Partial<Record<keyof Song, string>>;

// By attempts made so far.
const STARTUP_AUTOPLAY_RETRY_DELAYS = [80, 260, 620, 1100, 1800, 2800, 4200, 6200, 8800, 12_000, 16_000, 22_000];
const STARTUP_AUTOPLAY_MAX_ATTEMPTS = 12;
const STARTUP_AUTOPLAY_CHECK_MS = 260;
const STARTUP_HOME_SONGS_WAIT_MS = 1800;
const STARTUP_HOME_SONGS_CHECK_MS = 360;
const STARTUP_HOME_SONGS_RETRY_MS = 420;

// Another tab has stored its queue since this one last did.
var lastPlaybackIsAnothers = false;
// The listener's newest choice when start-up autoplay began its job.
var startupAutoplayQueueChoice = 0;

/** Who asks for the restored music: after a sign-in or a press of the setting, it starts sooner. */
type StartupAutoplayReason = 'startup' | 'startup-restore' | 'login-status' | 'setting-toggle';

interface LastPlaybackSnapshot {
  version: 1;
  savedAt: number;
  reason: string;
  currentIdx: number;
  // Seconds.
  currentTime: number;
  duration: number;
  playing: boolean;
  current: Song;
  queue: Song[];
}

// ---- Saving ----

function playbackRestoreSongSnapshot(song: Song): Song {
  const kept: Record<string, unknown> = {};
  for (const field of Object.keys(SNAPSHOT_SONG_FIELDS) as (keyof typeof SNAPSHOT_SONG_FIELDS)[]) {
    const value = song[field];
    if (value != null && value !== '') kept[field] = value;
  }
  if (Array.isArray(song.artists)) kept.artists = song.artists.slice(0, SNAPSHOT_ARTISTS);
  if (song.type === 'local' || song.localKey) kept.localMissing = true;
  return kept;
}

/** Unless forced, at most every few seconds. Sets `lastPlaybackSnapshotSavedAt`. */
function saveLastPlaybackSnapshot(force?: boolean, label = ''): void {
  if (!force && timeSince(lastPlaybackSnapshotSavedAt) < SNAPSHOT_SAVE_GAP_MS) return;
  const song = currentCoverSong();
  if (!song || !ownsLastPlaybackSnapshot()) return;
  const key = queueItemKey(song);
  // What was restored stands until something has played.
  if (!audio && restoredLastPlaybackSnapshot && queueItemKey(restoredLastPlaybackSnapshot.current) === key) return;
  const { currentTime, duration } = currentPlaybackPosition(song, key);
  const snapshot: LastPlaybackSnapshot = {
    version: 1,
    savedAt: Date.now(),
    reason: label,
    currentIdx,
    currentTime: duration ? Math.min(currentTime, duration) : currentTime,
    duration,
    playing: isMediaPlaying(audio),
    current: playbackRestoreSongSnapshot(song),
    queue: playQueue
      .slice(0, SNAPSHOT_QUEUE_ITEMS)
      .map(playbackRestoreSongSnapshot)
      .filter(({ id, mid, localKey, name }) => id || mid || localKey || name),
  };
  if (!saveStoredJson(LAST_PLAYBACK_STORE_KEY, snapshot)) return;
  lastPlaybackSnapshotSavedAt = snapshot.savedAt;
  lastPlaybackIsAnothers = false;
}

/** It belongs to the tab that played last: one that is silent leaves the queue of another alone. */
function ownsLastPlaybackSnapshot(): boolean {
  return isMediaPlaying(audio) || !lastPlaybackIsAnothers;
}

/**
 * The element can hold another track (after a queue edit, or while this one's address is resolved) or none (loading, or
 * after its stream broke off). The song is then where it was last stored.
 */
function currentPlaybackPosition(song: Song, key: string): { currentTime: number; duration: number } {
  const duration = playbackDurationFromSong(song);
  const held = audio?.__vorlaneQueueItemKey || key;
  if (audio && held === key && audio.readyState !== HTMLMediaElement.HAVE_NOTHING) {
    return {
      currentTime: audio.currentTime || 0,
      duration: Number.isFinite(audio.duration) && audio.duration > 0 ? audio.duration : duration,
    };
  }
  const stored = readLastPlaybackSnapshot();
  if (queueItemKey(stored?.current) !== key) return { currentTime: 0, duration };
  return { currentTime: stored!.currentTime, duration: stored!.duration || duration };
}

/** Null when nothing is stored, or something else than a snapshot. */
function readLastPlaybackSnapshot(): LastPlaybackSnapshot | null {
  const stored = readStoredJson(LAST_PLAYBACK_STORE_KEY);
  if (stored?.version !== 1 || !stored.current) return null;
  return {
    ...stored,
    currentIdx: Math.round(Number(stored.currentIdx) || 0),
    currentTime: Math.max(0, Number(stored.currentTime) || 0),
    duration: Math.max(0, Number(stored.duration) || 0),
    current: readSnapshotSong(stored.current),
    queue: Array.isArray(stored.queue) ? stored.queue.map(readSnapshotSong) : [],
  };
}

/** A field of another type would stop those who draw or play the song. */
function readSnapshotSong(stored: unknown): Song {
  const { artists, localMissing, ...fields } = plainRecord(stored);
  const hasName = (value: unknown) => typeof plainRecord(value).name === 'string';
  const song: Record<string, unknown> = {};
  for (const [field, types] of Object.entries(SNAPSHOT_SONG_FIELDS)) {
    const value = fields[field];
    if (types.includes(typeof value) && (typeof value !== 'object' || hasName(value))) song[field] = value;
  }
  if (Array.isArray(artists)) song.artists = artists.filter(hasName);
  if (localMissing === true) song.localMissing = true;
  return song;
}

// ---- Restoring ----

/** True when it restored a snapshot now. Nothing plays yet: the play control or start-up autoplay starts the item. */
function restoreLastPlaybackSnapshot(): boolean {
  const snapshot = restoredLastPlaybackSnapshot ? null : readLastPlaybackSnapshot();
  if (!snapshot) return false;
  const current = cloneSong(snapshot.current);
  const isLocal = current.type === 'local' || !!current.localKey || !!current.localMissing;
  restoredLastPlaybackSnapshot = snapshot;
  startupRestoreHomePending = !startupAutoplayPreference;
  pendingPlaybackResumeAt = startupResumeSecondsFromSnapshot(snapshot);
  if (isLocal) {
    currentLocalSong = current;
    currentIdx = -1;
    playQueue = [];
  } else {
    restorePlayQueue(snapshot, current);
  }
  showRestoredSong(currentCoverSong() ?? current, isLocal);
  applyRestoredPlaybackProgressUi({ ...snapshot, currentTime: pendingPlaybackResumeAt });
  showRestoredPlaybackControls('restore');
  return true;
}

/** Sets `playQueue` and `currentIdx`; the current song is in the queue afterwards, whatever was stored. */
function restorePlayQueue(snapshot: LastPlaybackSnapshot, current: Song): void {
  const queue = snapshot.queue.map(cloneSong).filter(({ id, mid, name }) => id || mid || name);
  const isCurrent = (song?: Song) => queueItemKey(song) === queueItemKey(current);
  let idx = clampRange(snapshot.currentIdx, 0, Math.max(0, queue.length - 1));
  if (!isCurrent(queue[idx])) idx = queue.findIndex(isCurrent);
  if (idx < 0) {
    queue.unshift(current);
    idx = 0;
  }
  playQueue = queue;
  currentIdx = idx;
  currentLocalSong = null;
}

function showRestoredSong(song: Song, isLocal: boolean): void {
  updateControlTrackInfo(song);
  document.getElementById('thumb-title')!.textContent = song.name || song.title || '上一首';
  document.getElementById('thumb-artist')!.textContent = isLocal
    ? '本地文件 · 需要重新导入'
    : song.artist || songSourceLabel(song);
  document.getElementById('thumb-wrap')!.classList.add('visible');
  if (isLocal || !songCoverSrc(song)) return;
  setTimeout(() => {
    if (audio || queueItemKey(playQueue[currentIdx]) !== queueItemKey(song)) return;
    const opts: CoverApplyOptions = { deferHeavy: true, delay: 120, timeout: 700 };
    const customCover = getCustomCoverForSong(song);
    if (customCover) applyCoverDataUrl(customCover, opts);
    else loadCoverFromUrl(songCoverSrc(song, 400), opts);
  }, 180);
}

function applyRestoredPlaybackProgressUi(snapshot: LastPlaybackSnapshot): void {
  renderProgressPreview(snapshot.currentTime, snapshot.duration || playbackDurationFromSong(snapshot.current));
}

// ---- Start-up autoplay: when ----

/** True when it will start or waits for the home screen. */
function queueStartupAutoplayAfterHomeReveal(reason: StartupAutoplayReason = 'startup'): boolean {
  if (!startupAutoplayPreference) return false;
  if (isStartupHomeReadyForAutoplay()) return scheduleStartupAutoplayFromSnapshot(reason);
  startupAutoplayHomeQueuedReason = reason;
  return true;
}

function isStartupHomeReadyForAutoplay(): boolean {
  return startupHomeRevealReady || !document.body.classList.contains('splash-active');
}

/** The splash calls it when it has made room for the home screen. */
function markStartupHomeReadyForAutoplay(label?: string, delay?: number): void {
  startupHomeRevealReady = true;
  flushStartupAutoplayAfterHomeReveal(label, delay);
}

function flushStartupAutoplayAfterHomeReveal(_label?: string, delay = 120): boolean {
  const queued = startupAutoplayHomeQueuedReason;
  if (!queued || !startupAutoplayPreference || !isStartupHomeReadyForAutoplay()) return false;
  startupAutoplayHomeQueuedReason = '';
  setTimeout(
    () => {
      if (startupAutoplayPreference && !startupAutoplayAttempted) scheduleStartupAutoplayFromSnapshot(queued);
    },
    Math.max(0, delay),
  );
  return true;
}

/** Starts the one job of this program run. Sets `startupAutoplayAttempted`. */
function scheduleStartupAutoplayFromSnapshot(reason: StartupAutoplayReason = 'startup'): boolean {
  if (!isStartupHomeReadyForAutoplay()) {
    startupAutoplayHomeQueuedReason = reason;
    return true;
  }
  if (!canStartupAutoplayRestoredSnapshot()) {
    const unavailable = startupAutoplayUnavailableReason();
    if (unavailable) {
      startupAutoplayAttempted = true;
      handleStartupAutoplayUnavailable(unavailable);
    }
    return false;
  }
  const jobId = beginStartupAutoplayJob();
  startupAutoplayAttempted = true;
  showRestoredPlaybackControls('startup-autoplay');
  const delay = reason === 'login-status' ? 360 : reason === 'setting-toggle' ? 40 : 900;
  scheduleStartupAutoplayRetry(jobId, reason, delay);
  return true;
}

function canStartupAutoplayRestoredSnapshot(): boolean {
  if (!startupAutoplayPreference || startupAutoplayAttempted || !restoredLastPlaybackSnapshot) return false;
  return !startupAutoplayUnavailableReason();
}

/** Why what was restored can't play; empty when it can, or when there is nothing to say about it. */
function startupAutoplayUnavailableReason(): '' | 'local-missing' | 'queue-empty' {
  if (!startupAutoplayPreference || startupAutoplayAttempted || !restoredLastPlaybackSnapshot) return '';
  if (currentLocalSong && !playQueue.length) return 'local-missing';
  return playQueue[currentIdx] ? '' : 'queue-empty';
}

function handleStartupAutoplayUnavailable(reason: string): void {
  const jobId = beginStartupAutoplayJob();
  const replaceable = reason === 'local-missing' || reason === 'queue-empty';
  if (!replaceable || !tryStartupAutoplayHomeFallback(jobId)) restoreHomeAfterStartupAutoplayFallback();
}

// ---- Start-up autoplay: the job. Each step of it checks that no newer one has taken over. ----

function beginStartupAutoplayJob(): number {
  clearStartupAutoplayRetryTimer();
  startupAutoplayAttemptCount = 0;
  startupAutoplayHomeFallbackTried = false;
  startupAutoplayQueueChoice = queueChoiceSerial;
  return ++startupAutoplayJobId;
}

/** Once the listener chooses something to hear, the job is over, however long their choice takes to load. */
function isStartupAutoplayJobCurrent(jobId: number): boolean {
  if (startupAutoplayQueueChoice !== queueChoiceSerial) return false;
  return startupAutoplayPreference && jobId === startupAutoplayJobId;
}

/** The listener sees to the music: no attempt may start it anew under their hands. */
function leaveStartupAutoplay(): void {
  startupAutoplayJobId++;
  clearStartupAutoplayRetryTimer();
}

function isStartupAutoplayPlaying(): boolean {
  return isMediaPlaying(audio);
}

function clearStartupAutoplayRetryTimer(): void {
  clearTimeout(startupAutoplayRetryTimer);
  startupAutoplayRetryTimer = 0;
}

function startupAutoplayRetryDelay(attempt: number): number {
  return STARTUP_AUTOPLAY_RETRY_DELAYS[attempt] ?? STARTUP_AUTOPLAY_RETRY_DELAYS.at(-1)!;
}

function scheduleStartupAutoplayRetry(jobId: number, label = 'retry', delay?: number): boolean {
  clearStartupAutoplayRetryTimer();
  if (!isStartupAutoplayJobCurrent(jobId)) return false;
  if (isStartupAutoplayPlaying()) return true;
  startupAutoplayRetryTimer = setTimeout(
    () => {
      startupAutoplayRetryTimer = 0;
      runStartupAutoplayAttempt(jobId, label);
    },
    delay ?? startupAutoplayRetryDelay(startupAutoplayAttemptCount),
  );
  return true;
}

/** The user may start the music first: then there is nothing left to retry, whatever they do next. */
function noteSoundForStartupAutoplay(): void {
  if (startupAutoplayRetryTimer) finishStartupAutoplayJob(true);
}

/** The current item, or the next when it failed a moment ago; -1 for an empty queue. */
function startupAutoplayNextPlayableIndex(): number {
  if (!playQueue.length) return -1;
  if (!playQueue[currentIdx]) return 0;
  const next = isQueueItemRecentlyPlaybackFailed(currentIdx) ? nextUnblockedQueueIndex(currentIdx) : -1;
  return next >= 0 ? next : currentIdx;
}

/** Sets `currentIdx`. True when it plays or tries to. */
function runStartupAutoplayAttempt(jobId: number, label: string): boolean {
  if (!isStartupAutoplayJobCurrent(jobId) || !restoredLastPlaybackSnapshot) return false;
  if (isStartupAutoplayPlaying()) {
    finishStartupAutoplayJob(true);
    return true;
  }
  const idx = startupAutoplayNextPlayableIndex();
  if (idx < 0) {
    finishStartupAutoplayJob(false);
    return false;
  }
  const replays =
    startupAutoplayAttemptCount > 0 &&
    idx === currentIdx &&
    !!mediaSourceAddress(audio) &&
    !isQueueItemRecentlyPlaybackFailed(idx);
  startupAutoplayAttemptCount++;
  currentIdx = idx;
  showRestoredPlaybackControls('startup-autoplay');
  startStartupAutoplayItem(jobId, label, replays);
  return true;
}

async function startStartupAutoplayItem(jobId: number, label: string, replays: boolean): Promise<void> {
  try {
    if (replays) await playAudio({ silent: true, startupAutoplay: true });
    else await playQueueAt(currentIdx, { manual: false, startupAutoplay: true });
  } catch (error) {
    console.warn('[StartupAutoplay]', error);
  }
  if (!isStartupAutoplayJobCurrent(jobId)) return;
  setTimeout(() => {
    if (!isStartupAutoplayJobCurrent(jobId)) return;
    if (isStartupAutoplayPlaying()) finishStartupAutoplayJob(true);
    else if (startupAutoplayAttemptCount >= STARTUP_AUTOPLAY_MAX_ATTEMPTS) finishStartupAutoplayJob(false);
    else scheduleStartupAutoplayRetry(jobId, `retry-after-${label}`);
  }, STARTUP_AUTOPLAY_CHECK_MS);
}

function finishStartupAutoplayJob(success: boolean): void {
  clearStartupAutoplayRetryTimer();
  if (success) {
    startupRestoreHomePending = false;
    forcePlaybackControlsInteractive();
  } else if (!tryStartupAutoplayHomeFallback(startupAutoplayJobId)) {
    restoreHomeAfterStartupAutoplayFallback();
  }
}

// ---- Start-up autoplay: the day's songs instead, else the home screen ----

function tryStartupAutoplayHomeFallback(jobId: number): boolean {
  if (startupAutoplayHomeFallbackTried || !hasAnyPlatformLogin()) return false;
  startupAutoplayHomeFallbackTried = true;
  playHomeSongsAtStartup(jobId);
  return true;
}

async function playHomeSongsAtStartup(jobId: number): Promise<void> {
  const token = trackSwitchToken;
  // A song that the user has started meanwhile keeps its queue.
  const wanted = () => isStartupAutoplayJobCurrent(jobId) && token === trackSwitchToken && !isStartupAutoplayPlaying();
  try {
    await waitForHomeDiscoverIdle(STARTUP_HOME_SONGS_WAIT_MS);
    const { loaded, loading, songs } = homeDiscoverState;
    if (!loaded || (!songs.length && !loading)) await loadHomeDiscover(true);
    if (!wanted()) return;
    if (!homeDiscoverState.songs.length) {
      restoreHomeAfterStartupAutoplayFallback();
      return;
    }
    replaceQueue(homeDiscoverState.songs.map(cloneSong));
    startupAutoplayQueueChoice = queueChoiceSerial;
    currentLocalSong = null;
    pendingPlaybackResumeAt = 0;
    startupRestoreHomePending = false;
    startupAutoplayAttemptCount = 0;
    safeRenderQueuePanel('startup-autoplay-home-fallback', { scrollCurrent: miniQueueOpen });
    safeShelfRebuild('startup-autoplay-home-fallback', true);
    forcePlaybackControlsInteractive();
    await playQueueAt(0, { manual: false, startupAutoplay: true });
    setTimeout(() => {
      if (!isStartupAutoplayJobCurrent(jobId)) return;
      if (isStartupAutoplayPlaying()) finishStartupAutoplayJob(true);
      else scheduleStartupAutoplayRetry(jobId, 'home-fallback-retry', STARTUP_HOME_SONGS_RETRY_MS);
    }, STARTUP_HOME_SONGS_CHECK_MS);
  } catch (error) {
    console.warn('[StartupAutoplayHomeFallback]', error);
    if (isStartupAutoplayJobCurrent(jobId) && !isStartupAutoplayPlaying()) restoreHomeAfterStartupAutoplayFallback();
  }
}

function restoreHomeAfterStartupAutoplayFallback(): void {
  startupRestoreHomePending = true;
  forcePlaybackControlsInteractive();
  showRestoredPlaybackControls('restore');
  updateEmptyHomeVisibility({ forceLoad: true });
}

// Not with `whenStoredElsewhere`: two tabs' queues aren't put together.
window.addEventListener('storage', ({ key, newValue }) => {
  if (key === LAST_PLAYBACK_STORE_KEY) lastPlaybackIsAnothers = newValue !== null;
});
