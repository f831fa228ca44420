// The progress bar. While the user drags, the sound rests and a preview position stands in for the playback clock: bar
// and lyrics follow the finger, and the element seeks once, on release. The preview is held until the element has
// arrived and the stage shows the line there.

const PROGRESS_TICK_MS = 200;
const PREVIEW_HOLD_MS = 2800;
const PREVIEW_HOLD_EXTENSION_MS = 420;
const PREVIEW_SETTLE_LIMIT_MS = 5200;
const PREVIEW_RELEASE_MS = 96;
const SEEK_TIMEOUT_MS = 1800;
const SEEK_RETRY_TIMEOUT_MS = 1200;
const KEY_SEEK_SECONDS = 5;
// At its very end, an element starts over when it's asked to play.
const SEEK_END_MARGIN_SECONDS = 0.04;
const PARTICLE_GAP_MS = 46;
const PARTICLE_LIFE_MS = 700;

interface ProgressPointer {
  clientX: number;
  clientY: number;
  emitParticles: boolean;
}

interface ProgressPointerPreview {
  ratio: number;
  time: number;
  duration: number;
  rect: DOMRect;
}

interface HTMLMediaElement {
  _vorlaneProgressBound?: boolean;
}

const $progressBar = document.getElementById('progress-bar')!;
const $progressFill = document.getElementById('progress-fill')!;
const $progressThumb = document.getElementById('progress-thumb')!;
const $timeDisplay = document.getElementById('time-display')!;

/** The one drag and its preview. Positions are in seconds, times in milliseconds on the page's clock. */
var progressDragState = {
  active: false,
  lastParticleAt: 0,
  // A preview exists while its duration is above 0.
  previewTime: 0,
  previewDuration: 0,
  // The element that the drag began on, and whether it played then.
  resumeAfterSeek: false,
  media: null as HTMLAudioElement | null,
  mediaSrc: '',
  /** Raised by every commit: older ones stop. */
  commitSerial: 0,
  // The hold after a commit; its serial is that commit's, 0 for no hold.
  previewHoldUntil: 0,
  previewHoldSerial: 0,
  previewClockBase: 0,
  previewClockStartedAt: 0,
  previewClockRunning: false,
  previewClockShouldRun: false,
  previewAudioSettled: false,
  previewReleaseAt: 0,
  previewReleaseDelay: PREVIEW_RELEASE_MS,
  previewSettleStartedAt: 0,
  previewSettleMedia: null as HTMLAudioElement | null,
  previewSettleMediaSrc: '',
  // The commit that has asked for sound.
  resumePlaySerial: 0,
  /** Whether the music, stopped for a place that an outage holds back, is still to go on there. */
  awaitsBackend: () => false,
  barRect: null as DOMRect | null,
  // Waits for the next display frame.
  pendingPointer: null as ProgressPointer | null,
  pointerPreviewRaf: 0,
};
var progressLyricPreviewRaf = 0;

// ---- Position and display ----

/** In seconds, 0 when unknown. A number above `mostSeconds` counts as milliseconds. */
function normalizePlaybackDurationSeconds(value: unknown, mostSeconds = 1000): number {
  const duration = Number(value);
  if (!Number.isFinite(duration) || duration <= 0) return 0;
  return duration > mostSeconds ? duration / 1000 : duration;
}

/**
 * A song's length in seconds, 0 when unknown. Nobody else decides on its unit: services send milliseconds or seconds and
 * don't say which, while the player measures its own songs, the local files, in seconds.
 */
function playbackDurationFromSong(song?: Song | null, mostSeconds?: number): number {
  if (!song) return 0;
  const length = song.duration || song.durationMs || song.dt;
  return normalizePlaybackDurationSeconds(length, isLocalSong(song) ? Infinity : mostSeconds);
}

/** The same for whoever has to do with mixes of hours. */
function longMixDurationFromSong(song?: Song | null): number {
  return playbackDurationFromSong(song, 10000);
}

/** The current element holds the previous track until the next one's stream is known. */
function audioHoldsPreviousTrack(): boolean {
  const token = audio?.__vorlaneTrackSwitchToken;
  return token != null && token !== trackSwitchToken;
}

/** The newest start has yet to sound. Until then, the element may hold the previous track, or nothing. */
function isTrackOnItsWay(): boolean {
  return soundingTrackToken !== trackSwitchToken || audio?.readyState === HTMLMediaElement.HAVE_NOTHING;
}

/** The current track's length, 0 when there's none to seek in. */
function seekableSeconds(): number {
  return audio || isTrackOnItsWay() ? getPlaybackDurationSeconds() : 0;
}

function getPlaybackDurationSeconds(): number {
  const duration = audioHoldsPreviousTrack() ? 0 : (audio?.duration ?? 0);
  return duration > 0 && Number.isFinite(duration) ? duration : playbackDurationFromSong(currentCoverSong());
}

function getPlaybackCurrentSeconds(): number {
  const waits = !audio || audioHoldsPreviousTrack() || audio.readyState === HTMLMediaElement.HAVE_NOTHING;
  const position = waits ? newestStartSeconds : audio!.currentTime;
  return position > 0 && Number.isFinite(position) ? position : 0;
}

function setProgressVisual(percent: number): void {
  const width = `${clampRange(percent, 0, 100)}%`;
  if ($progressFill.style.width === width) return;
  $progressFill.style.width = width;
  $progressThumb.style.left = width;
}

function renderProgressPreview(currentSec: unknown, durationSec: unknown): void {
  const duration = Math.max(0, Number(durationSec) || 0);
  const position = Math.min(Math.max(0, Number(currentSec) || 0), duration || Infinity);
  setProgressVisual(duration ? (position / duration) * 100 : 0);
  const text = `${formatProgramTime(position)} / ${formatProgramTime(duration)}`;
  if ($timeDisplay.textContent === text) return;
  $timeDisplay.textContent = text;
  $progressBar.setAttribute('aria-valuetext', text);
  $progressBar.setAttribute('aria-valuenow', String(Math.round(position)));
  $progressBar.setAttribute('aria-valuemax', String(Math.round(duration)));
}

/** Shows the song's position, or during a drag the one it would get. */
function updatePlaybackProgressUi(): void {
  if (isProgressDragPreviewActive()) {
    renderProgressPreview(getProgressPreviewClockSeconds(), progressDragState.previewDuration);
  } else {
    renderProgressPreview(getPlaybackCurrentSeconds(), getPlaybackDurationSeconds());
  }
}

// ---- The preview ----

/** Whether the preview position stands in for the playback clock. Also extends the hold or ends it. */
function isProgressDragPreviewActive(): boolean {
  const state = progressDragState;
  if (state.previewDuration <= 0) return false;
  if (state.active) return true;
  if (!state.previewHoldSerial) {
    state.previewClockRunning = false;
    return false;
  }
  const now = performance.now();
  if (state.previewAudioSettled && progressSeekPreviewVisualReady()) {
    state.previewReleaseAt ||= now + Math.max(34, state.previewReleaseDelay || PREVIEW_RELEASE_MS);
    if (now < state.previewReleaseAt) return true;
  } else {
    state.previewReleaseAt = 0;
    if (now < state.previewHoldUntil) return true;
    const mayStillSettle =
      now - state.previewSettleStartedAt < PREVIEW_SETTLE_LIMIT_MS &&
      isSameAudioPlaybackTarget(state.previewSettleMedia, state.previewSettleMediaSrc);
    if (mayStillSettle) {
      state.previewHoldUntil = now + PREVIEW_HOLD_EXTENSION_MS;
      return true;
    }
  }
  clearProgressPreviewHold(state.previewHoldSerial);
  return false;
}

function progressSeekPreviewVisualReady(): boolean {
  if (!lyricsLines.length || !fx.particleLyrics) return true;
  return stageLyricProgressSeekVisualReady(getProgressPreviewClockSeconds());
}

/** Runs on from the target once the seek has settled, so that the lyrics don't wait for the release. */
function getProgressPreviewClockSeconds(): number {
  const state = progressDragState;
  const now = performance.now();
  if (!state.active && state.previewClockRunning && now < state.previewHoldUntil) {
    const time = state.previewClockBase + Math.max(0, now - state.previewClockStartedAt) / 1000;
    state.previewTime = state.previewDuration > 0 ? Math.min(time, state.previewDuration) : time;
  }
  return state.previewTime;
}

/** The time that the stage lyrics show, while there is a preview. */
function getProgressDragPreviewSeconds(): number | null {
  return isProgressDragPreviewActive() ? getProgressPreviewClockSeconds() : null;
}

function ownsProgressPreviewHold(serial?: number): boolean {
  const { previewHoldSerial } = progressDragState;
  return !serial || !previewHoldSerial || previewHoldSerial === serial;
}

function clearProgressPreviewHold(serial?: number): boolean {
  if (!ownsProgressPreviewHold(serial)) return false;
  Object.assign(progressDragState, {
    previewHoldUntil: 0,
    previewHoldSerial: 0,
    previewReleaseAt: 0,
    previewSettleStartedAt: 0,
    previewClockRunning: false,
    previewClockShouldRun: false,
    previewAudioSettled: false,
    previewSettleMedia: null,
    previewSettleMediaSrc: '',
  });
  return true;
}

function beginProgressPreviewHold(
  serial: number,
  holdMs: number,
  runClock: boolean,
  media: HTMLAudioElement,
  mediaSrc: string,
): void {
  const state = progressDragState;
  const now = performance.now();
  Object.assign(state, {
    previewHoldSerial: serial || state.previewHoldSerial,
    previewHoldUntil: now + Math.max(1200, holdMs || PREVIEW_HOLD_MS),
    previewClockBase: state.previewTime,
    previewClockStartedAt: now,
    previewClockRunning: false,
    previewClockShouldRun: runClock,
    previewAudioSettled: false,
    previewReleaseAt: 0,
    previewReleaseDelay: PREVIEW_RELEASE_MS,
    previewSettleStartedAt: now,
    previewSettleMedia: media,
    previewSettleMediaSrc: mediaSrc,
  });
  scheduleProgressLyricPreviewTick();
}

/** The seek has settled: the preview goes on from where the element is, until the stage is ready. */
function finishProgressPreviewHold(serial?: number, settleMs?: number): void {
  if (!ownsProgressPreviewHold(serial)) return;
  const state = progressDragState;
  const position = state.previewSettleMedia?.currentTime;
  if (position != null && Number.isFinite(position)) state.previewTime = Math.max(0, position);
  state.previewAudioSettled = true;
  state.previewReleaseDelay = Math.max(34, settleMs || PREVIEW_RELEASE_MS);
  if (state.previewClockShouldRun) {
    state.previewClockRunning = true;
    state.previewClockBase = state.previewTime;
    state.previewClockStartedAt = performance.now();
  }
  scheduleProgressLyricPreviewTick();
}

/** Keeps the main loop awake while the preview lasts: only the loop moves the lyrics. */
function scheduleProgressLyricPreviewTick(): void {
  markRenderInteraction('progress-drag', 420);
  wakeMainLoopFromBackground();
  progressLyricPreviewRaf ||= requestAnimationFrame(() => {
    progressLyricPreviewRaf = 0;
    if (isProgressDragPreviewActive()) scheduleProgressLyricPreviewTick();
  });
}

// ---- The pointer ----

function progressPointerPreviewFromEvent(event: { clientX: number }): ProgressPointerPreview | null {
  const duration = seekableSeconds();
  if (!duration) return null;
  const rect = progressDragState.barRect ?? $progressBar.getBoundingClientRect();
  const ratio = clamp01((event.clientX - rect.left) / Math.max(1, rect.width));
  return { ratio, time: ratio * duration, duration, rect };
}

function queueProgressPointerPreview({ clientX, clientY }: PointerEvent, emitParticles: boolean): void {
  const state = progressDragState;
  state.pendingPointer = { clientX, clientY, emitParticles };
  state.pointerPreviewRaf ||= requestAnimationFrame(() => {
    const pointer = state.pendingPointer;
    state.pointerPreviewRaf = 0;
    state.pendingPointer = null;
    if (state.active && pointer) previewProgressPointer(pointer, pointer.emitParticles);
  });
}

/** Shows the last position at once. Losing the capture gives none, so the pending one counts. */
function flushProgressPointerPreview(event?: PointerEvent | null): void {
  const state = progressDragState;
  const pending = state.pendingPointer;
  cancelAnimationFrame(state.pointerPreviewRaf);
  state.pointerPreviewRaf = 0;
  state.pendingPointer = null;
  const pointer = Number.isFinite(event?.clientX) ? event! : pending;
  if (pointer) previewProgressPointer(pointer, false);
}

function previewProgressPointer(event: { clientX: number }, emitParticles: boolean): boolean {
  const preview = progressPointerPreviewFromEvent(event);
  if (!preview) return false;
  const { time, duration, rect } = preview;
  progressDragState.previewTime = time;
  progressDragState.previewDuration = duration;
  progressDragState.previewClockRunning = false;
  renderProgressPreview(time, duration);
  scheduleProgressLyricPreviewTick();
  if (emitParticles) emitProgressDragParticles(event.clientX, rect.top + rect.height / 2);
  return true;
}

function emitProgressDragParticles(x: number, y: number): void {
  const now = performance.now();
  if (now - progressDragState.lastParticleAt < PARTICLE_GAP_MS) return;
  progressDragState.lastParticleAt = now;
  for (let i = 0; i < 3; i++) {
    const particle = document.createElement('div');
    particle.className = 'progress-drag-particle';
    particle.style.setProperty('--px', `${x}px`);
    particle.style.setProperty('--py', `${y}px`);
    particle.style.setProperty('--dx', `${(Math.random() - 0.5) * 34}px`);
    particle.style.setProperty('--dy', `${-10 - Math.random() * 28}px`);
    document.body.append(particle);
    setTimeout(() => particle.remove(), PARTICLE_LIFE_MS);
  }
}

// A transition under way belongs to the position that the listener leaves.
function stopTransitionForSeek(): void {
  resetTamskethAutoMix('manual-seek');
  const { preload } = albumGaplessState;
  if (!preload?.mixPending && !preload?.mixStarted) return;
  clearAlbumGaplessPreload('manual-seek');
  scheduleAlbumGaplessPreloadForCurrent(trackSwitchToken, 'manual-seek');
}

function beginProgressDrag(event: PointerEvent): void {
  const duration = seekableSeconds();
  if (!duration || event.button > 0) return;
  const sounds = isMediaPlaying(audio) || playbackTransitionHasAudibleNextDeck();
  stopTransitionForSeek();

  const state = progressDragState;
  state.active = true;
  // A track on its way may come with another element, and sound before the drag ends.
  if (!isTrackOnItsWay()) {
    state.media = audio;
    state.mediaSrc = mediaSourceAddress(audio);
    // A second finger finds the element at rest already.
    state.resumeAfterSeek ||= (playing && sounds) || state.awaitsBackend();
  }
  state.previewTime = getPlaybackCurrentSeconds();
  state.previewDuration = duration;
  state.barRect = $progressBar.getBoundingClientRect();
  $progressBar.classList.add('is-dragging');
  if (state.resumeAfterSeek) {
    setAudioOutputGainImmediate(0);
    audio!.pause();
  }
  try {
    $progressBar.setPointerCapture(event.pointerId);
  } catch {} // the pointer may be gone already
  previewProgressPointer(event, true);
}

function endProgressDrag(event?: PointerEvent | null, commit?: boolean): void {
  const state = progressDragState;
  if (!state.active) return;
  flushProgressPointerPreview(event);
  state.active = false;
  state.barRect = null;
  $progressBar.classList.remove('is-dragging');
  try {
    if (event?.pointerId != null) $progressBar.releasePointerCapture(event.pointerId);
  } catch {} // it was lost before
  if (commit !== false) {
    commitProgressSeek(state.previewTime, state.resumeAfterSeek || (playing && isMediaPlaying(audio)));
  } else {
    clearProgressPreviewHold();
    state.resumePlaySerial = 0;
    if (isSameAudioPlaybackTarget(state.media, state.mediaSrc)) restorePlaybackGain();
    updatePlaybackProgressUi();
  }
  state.media = null;
  state.mediaSrc = '';
  state.resumeAfterSeek = false;
  if (commit !== false) scheduleTamskethAutoMixPrepare(trackSwitchToken, currentIdx, 900);
}

// ---- The keyboard ----

/** Left and right move the position while the bar has the focus, instead of changing the track. */
function seekByKey(event: KeyboardEvent): void {
  const step = { ArrowLeft: -KEY_SEEK_SECONDS, ArrowRight: KEY_SEEK_SECONDS }[event.key];
  if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  event.stopPropagation();
  if (!seekableSeconds() || progressDragState.active) return;
  stopTransitionForSeek();
  const from = getProgressDragPreviewSeconds() ?? getPlaybackCurrentSeconds();
  commitProgressSeek(from + step, playing || progressDragState.awaitsBackend());
  scheduleTamskethAutoMixPrepare(trackSwitchToken, currentIdx, 900);
}

// ---- The seek ----

/** An element without its track would keep the position for whatever it loads next, so the start takes it there. */
function moveTrackStart(seconds: number): void {
  newestStartSeconds = Math.max(seconds, MIN_RESUME_SECONDS); // less would leave it where it was to begin
  clearStageLyricRestoreWarmup();
  if (!audioHoldsPreviousTrack()) scheduleAudioResumePosition(audio, newestStartSeconds, trackSwitchToken);
  updatePlaybackProgressUi();
}

/** False where the server knows no byte ranges: the element would begin anew. */
function isWithinReach({ seekable }: HTMLMediaElement, seconds: number): boolean {
  return !seekable?.length || seconds <= seekable.end(seekable.length - 1);
}

/** Moves the element there, silent until it has arrived. True when it has. */
async function commitProgressSeek(targetTime: number, resumeAfterSeek = false): Promise<boolean> {
  const state = progressDragState;
  const duration = (state.media && state.previewDuration) || seekableSeconds();
  if (!duration) return false;
  const target = clampRange(Number(targetTime) || 0, 0, duration);
  if (!state.media && isTrackOnItsWay()) {
    moveTrackStart(target);
    return false;
  }
  const media = state.media ?? audio!;
  const mediaSrc = state.media ? state.mediaSrc : mediaSourceAddress(media);
  const position = Math.min(target, Math.max(0, duration - SEEK_END_MARGIN_SECONDS));
  const serial = ++state.commitSerial;
  const superseded = () => serial !== state.commitSerial || !isSameAudioPlaybackTarget(media, mediaSrc);
  if (superseded()) {
    clearProgressPreviewHold();
    state.resumePlaySerial = 0;
    return false;
  }
  if (!isWithinReach(media, position)) {
    clearProgressPreviewHold();
    updatePlaybackProgressUi();
    showToast('这首歌的音源不支持跳转');
    if (resumeAfterSeek && media.paused) attemptAudioPlay({ manual: true, silent: true });
    else restorePlaybackGain();
    return false;
  }

  state.previewTime = target;
  state.previewDuration = duration;
  beginProgressPreviewHold(serial, PREVIEW_HOLD_MS, resumeAfterSeek, media, mediaSrc);
  setAudioOutputGainImmediate(0);
  try {
    media.currentTime = position;
  } catch (error) {
    console.warn('[ProgressSeek] commit failed:', (error as Error).message);
    state.previewClockShouldRun = false;
    finishProgressPreviewHold(serial, 48);
    restoreProgressSeekAudio(media, mediaSrc, false, serial);
    return false;
  }
  clearStageLyricRestoreWarmup(); // the lyrics no longer wait for a restored position
  if (resumeAfterSeek) primeProgressSeekPlayback(media, mediaSrc, serial);
  const { paused } = media;
  renderProgressPreview(target, duration);
  syncBeatMapPlaybackCursor(target, true);
  saveLastPlaybackSnapshot(true, 'seek');

  let reached = await waitForProgressSeekReady(media, target, serial, SEEK_TIMEOUT_MS);
  if (superseded()) return false;
  if (!reached) {
    try {
      media.currentTime = position;
    } catch {} // the wait tells
    reached = await waitForProgressSeekReady(media, target, serial, SEEK_RETRY_TIMEOUT_MS);
    if (superseded()) return false;
    if (!reached) console.warn('[ProgressSeek] target did not settle before fallback handoff');
  }
  // A press of play or pause meanwhile isn't undone. Its event may be yet to come.
  if (media.paused !== paused) state.previewClockShouldRun = paused;
  const isLost = state.previewClockShouldRun && !reached;
  restoreProgressSeekAudio(media, mediaSrc, state.previewClockShouldRun && reached, serial);
  if (isLost) resumeLostSeek(target, () => !superseded() && media.paused);
  return reached;
}

/** The music has stopped for a place that didn't come: it goes on there after an outage, else the listener is told. */
async function resumeLostSeek(resumeAt: number, isWanted: () => boolean): Promise<void> {
  progressDragState.awaitsBackend = isWanted;
  const isBack = await waitForLostBackend(isWanted);
  if (progressDragState.awaitsBackend === isWanted) progressDragState.awaitsBackend = () => false;
  if (isBack) recoverCurrentTrackPlaybackFromFreshUrl('seek-lost', { resumeAt, silent: true });
  else if (isWanted()) showToast('这一段还没有载入，请稍后再播放');
}

/** Asks for sound at the target; it fades in once it runs. */
function primeProgressSeekPlayback(media: HTMLAudioElement, mediaSrc: string, serial: number): boolean {
  if (serial !== progressDragState.commitSerial || !isSameAudioPlaybackTarget(media, mediaSrc)) return false;
  progressDragState.resumePlaySerial = serial;
  attemptAudioPlay({ manual: true, silent: true, fade: true });
  return true;
}

function restoreProgressSeekAudio(
  media: HTMLAudioElement,
  mediaSrc: string,
  resumeAfterSeek: boolean,
  serial: number,
): void {
  const state = progressDragState;
  if (serial !== state.commitSerial) return;
  if (!isSameAudioPlaybackTarget(media, mediaSrc)) {
    clearProgressPreviewHold(serial);
    return;
  }
  if (resumeAfterSeek) {
    if (state.resumePlaySerial !== serial || media.paused) primeProgressSeekPlayback(media, mediaSrc, serial);
    finishProgressPreviewHold(serial, PREVIEW_RELEASE_MS);
  } else {
    state.resumePlaySerial = 0;
    finishProgressPreviewHold(serial, PREVIEW_RELEASE_MS);
    media.pause();
    restorePlaybackGain();
  }
}

function progressSeekTargetReached(media: HTMLMediaElement, targetTime: number, serial: number): boolean {
  const { commitSerial, previewSettleMediaSrc } = progressDragState;
  if (serial !== commitSerial || !isSameAudioPlaybackTarget(media, previewSettleMediaSrc)) return false;
  if (media.seeking || media.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return false;
  return media.currentTime >= Math.max(0, targetTime - 0.45) && media.currentTime <= targetTime + 1.5;
}

async function waitForProgressSeekReady(
  media: HTMLMediaElement | null,
  targetTime: number,
  serial: number,
  timeoutMs = 0,
): Promise<boolean> {
  if (!media) return false;
  const reached = () => progressSeekTargetReached(media, targetTime, serial);
  if (reached()) return true;
  const signs = ['seeked', 'timeupdate', 'canplay', 'loadeddata', 'playing'];
  return (await waitForMediaEvent(media, signs, timeoutMs || SEEK_TIMEOUT_MS, reached)) ?? reached();
}

// ---- The current element's events, and the tick ----

/** Binds an element for its whole life: what it tells counts while it is the current one and holds the current item. */
function bindPlaybackProgressEvents(media: HTMLAudioElement | null): void {
  if (!media || media._vorlaneProgressBound) return;
  media._vorlaneProgressBound = true;
  for (const name of ['loadedmetadata', 'durationchange', 'timeupdate', 'seeked', 'play', 'pause', 'emptied']) {
    media.addEventListener(name, updatePlaybackProgressUi);
  }
  media.addEventListener('timeupdate', () => tickTamskethAutoMix());

  const isCurrent = () => media === audio && media.__vorlaneTrackSwitchToken === trackSwitchToken;
  for (const name of ['play', 'playing', 'pause', 'ended', 'emptied', 'abort', 'error'] as const) {
    media.addEventListener(name, () => {
      if (!isCurrent() || (name !== 'emptied' && !playbackMediaMatchesCurrentQueueItem(media))) return;
      // A track that ends says first that it's paused.
      if ((name === 'ended' || media.ended) && playbackTransitionHasAudibleNextDeck()) return;
      syncPlaybackStateFromAudioEvent(name);
      saveLastPlaybackSnapshot(name === 'pause' || name === 'ended', name);
      if (name === 'playing') noteSoundForStartupAutoplay();
    });
  }
  for (const name of ['error', 'stalled', 'waiting']) {
    media.addEventListener(name, () => {
      if (!isCurrent() || soundingTrackToken !== trackSwitchToken) return;
      if (!playbackMediaMatchesCurrentQueueItem(media)) return;
      if (currentLocalSong) {
        leaveLostFile(media, currentLocalSong);
        return;
      }
      if (name === 'waiting') return;
      if (name === 'error' && !canRefreshCurrentPlaybackUrlForResume(playQueue[currentIdx])) {
        const isNetwork = media.error?.code === MediaError.MEDIA_ERR_NETWORK;
        showSourceFallbackNotice('播放失败', playbackFailureToastText(isNetwork ? 'network' : 'decode'));
        return;
      }
      schedulePlaybackStallRecovery(name, {
        silent: name === 'stalled',
        ownerMedia: media,
        ownerToken: trackSwitchToken,
        ownerQueueItemKey: String(media.__vorlaneQueueItemKey ?? ''),
      });
    });
  }
}

/** Whether a crossfade has the next track sounding already: it then hands the queue over itself. */
function playbackTransitionHasAudibleNextDeck(): boolean {
  const sounds = (next?: HTMLMediaElement | null) =>
    !!next && next !== audio && !next.paused && !next.ended && !next.error && next.volume > SILENT_VOLUME;
  const { preload } = albumGaplessState;
  return (
    (!!tamskethAutoMixExecuting && sounds(tamskethAutoMixPreparedAudio)) ||
    (!!preload?.mixStarted && sounds(preload.media))
  );
}

function tickPlaybackProgress(): void {
  if (!audio && !isTrackOnItsWay() && restoredLastPlaybackSnapshot && pendingPlaybackResumeAt > 0) {
    applyRestoredPlaybackProgressUi(restoredLastPlaybackSnapshot);
    return;
  }
  const follows = !!audio && !progressDragState.active;
  if (follows) updateListenStatsTick(false);
  updatePlaybackProgressUi();
  if (!follows) return;
  saveLastPlaybackSnapshot(false, 'tick');
  if (getPlaybackCurrentSeconds() > 0) updateLyricsHighlight();
}

$progressBar.addEventListener('keydown', seekByKey);
$progressBar.addEventListener('mousedown', event => event.preventDefault()); // the focus is for the keyboard
$progressBar.addEventListener('pointerdown', beginProgressDrag);
$progressBar.addEventListener('pointermove', event => {
  if (progressDragState.active) queueProgressPointerPreview(event, true);
});
$progressBar.addEventListener('pointerup', event => endProgressDrag(event, true));
$progressBar.addEventListener('lostpointercapture', () => endProgressDrag(null, true));
$progressBar.addEventListener('pointercancel', event => endProgressDrag(event, false));
setInterval(tickPlaybackProgress, PROGRESS_TICK_MS);
