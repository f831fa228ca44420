// Keeps a streamed track playing through a stale address and a stalled stream: its address is resolved anew and it goes
// on where it was. Also the fast resume after a pause.

const STALL_PROGRESS_SECONDS = 0.08;
const STALL_LATE_PROGRESS_SECONDS = 0.28;
const STALL_LATE_CHECK_MS = 3000;
const FRESH_URL_GAP_MS = 1200;
const FRESH_URL_ATTEMPTS = 1;
// A refreshed stream that has played this long was worth its address. Less may come from the end of a broken one.
const FRESH_URL_PROVEN_SECONDS = 1;
const MIN_LONG_PAUSE_MS = 30_000;

// Qishui streams can hang in the decoder at their very start; a small step forward frees them.
const QISHUI_START_SECONDS = 0.18;
const QISHUI_STALLED_SECONDS = 0.24;
const QISHUI_NUDGE_SECONDS = 0.22;
const QISHUI_END_MARGIN_SECONDS = 0.75;
const QISHUI_NOTICE_GAP_MS = 8000;

interface StallRecoveryOptions extends PlayAttemptOptions {
  fastResume?: boolean;
  // From a media event: the element that fired, and what it stood for then.
  ownerMedia?: HTMLAudioElement;
  ownerToken?: number;
  ownerQueueItemKey?: string;
}

/** Whether the element is still the current one, with the address that it had. */
function isSameAudioPlaybackTarget(media: HTMLMediaElement | null, address: string): boolean {
  return !!media && media === audio && mediaSourceAddress(media) === address;
}

function playbackTargetStillRuns(media: HTMLMediaElement, address: string, token: number): boolean {
  return isSameAudioPlaybackTarget(media, address) && token === trackSwitchToken && isMediaPlaying(media);
}

function currentResumeSeconds(fallback?: number): number {
  const position = audio?.currentTime ?? 0;
  return position > 0 && Number.isFinite(position) ? position : Math.max(0, Number(fallback) || 0);
}

// ---- Pause marker and long pause ----

function updatePlaybackResumePauseMarker(reason: PlaybackStateReason): void {
  const record = playbackResumeRecovery;
  const song = playQueue[currentIdx];
  const address = mediaSourceAddress(audio);
  if ((reason === 'pause' || reason === 'manual-pause') && song && audio && address && !audio.ended) {
    record.pausedAt = Date.now();
    record.pausedSongKey = queueItemKey(song);
    record.pausedSrc = address;
    record.pausedPosition = audio.currentTime || 0;
  } else if (/^(pause|manual-pause|play|playing|ended|emptied|abort|error|track-switch)$/.test(reason)) {
    record.pausedAt = 0;
    record.pausedSongKey = '';
    record.pausedSrc = '';
    record.pausedPosition = 0;
  }
}

/** Local files have no address to refresh, and Spotify tracks play through matches of their own. */
function canRefreshCurrentPlaybackUrlForResume(song?: Song | null): boolean {
  if (!song || isLocalSong(song)) return false;
  return ['netease', 'qq', 'kugou', 'qishui'].includes(songProviderKey(song));
}

function playbackResumePausedLongEnough(song?: Song | null): boolean {
  const { pausedAt, pausedSongKey, pausedSrc } = playbackResumeRecovery;
  if (!pausedAt || !song || !canRefreshCurrentPlaybackUrlForResume(song)) return false;
  const key = queueItemKey(song);
  const address = mediaSourceAddress(audio);
  if (pausedSongKey && key && pausedSongKey !== key) return false;
  if (pausedSrc && address && pausedSrc !== address) return false;
  const limit = PLAYBACK_RESUME_LONG_PAUSE_PROVIDER_MS[songProviderKey(song)] ?? PLAYBACK_RESUME_LONG_PAUSE_MS;
  return timeSince(pausedAt) >= Math.max(MIN_LONG_PAUSE_MS, limit);
}

// ---- Fresh address ----

function resetPlaybackFreshUrlRecoveryBudget(song?: Song | null): void {
  playbackResumeRecovery.freshUrlSongKey = queueItemKey(song);
  playbackResumeRecovery.freshUrlAttemptCount = 0;
}

function currentStreamPlayedSeconds(): number {
  const played = audio?.played;
  let seconds = 0;
  for (let i = 0; i < (played?.length ?? 0); i++) seconds += played!.end(i) - played!.start(i);
  return seconds;
}

/** The fallback recovery that a restart of the current song belongs to. */
function playbackStallRecoveryTransaction(song: Song): SourceFallbackRecovery | null {
  const active = activeSourceFallbackRecovery;
  if (active && sourceFallbackRecoveryIdentityActive(active)) {
    const key = sourceFallbackRecoveryContentKey(song);
    if (!key || active.visitedSongKeys.has(key)) return active;
  }
  return ensureSourceFallbackRecovery({}, song, currentIdx, trackSwitchToken);
}

/** Starts the current song again, at its position, on a newly resolved address. True when it plays. */
async function recoverCurrentTrackPlaybackFromFreshUrl(
  label: string,
  opts: { resumeAt?: number; silent?: boolean } = {},
): Promise<boolean> {
  const record = playbackResumeRecovery;
  const index = currentIdx;
  const song = playQueue[index];
  if (!song || !canRefreshCurrentPlaybackUrlForResume(song)) return false;
  if (record.freshUrlSongKey !== queueItemKey(song)) resetPlaybackFreshUrlRecoveryBudget(song);
  if (record.pending) return false;
  if (record.lastAttemptAt && performance.now() - record.lastAttemptAt < FRESH_URL_GAP_MS) return false;

  const recovery = playbackStallRecoveryTransaction(song);
  if (!recovery) return false;
  // Silent as it may have begun: the listener has to know why the music has ended.
  const giveUp = (message: string) =>
    settleSourceFallbackTerminal(index, trackSwitchToken, message, { sourceFallbackRecovery: recovery });
  if (currentStreamPlayedSeconds() >= FRESH_URL_PROVEN_SECONDS) resetPlaybackFreshUrlRecoveryBudget(song);
  const spent = record.freshUrlAttemptCount ?? 0;
  if (spent >= FRESH_URL_ATTEMPTS) return giveUp('当前歌曲重新取链后仍无法播放，已停止自动重试。');

  record.freshUrlAttemptCount = spent + 1;
  record.pending = true;
  record.lastAttemptAt = performance.now();
  record.lastReason = label;
  record.serial++;
  clearPlaybackResumeWatchdogs();
  const resumeAt = currentResumeSeconds(opts.resumeAt);
  saveLastPlaybackSnapshot(true, label); // if the stream can't be had again, a later press of play goes on from here
  if (!opts.silent) showSourceFallbackNotice('播放恢复保护', '旧播放链接可能已失效，正在重新取链并回到原进度。');
  try {
    const started = await playQueueAt(index, {
      manual: true,
      resumeAt,
      preserveHomeState: true,
      suppressPlayFailureNotice: true,
      resumeRecovery: true,
      sourceFallbackRecovery: recovery,
    });
    if (started === true) {
      // The stream may have answered and still hold back the place where the music broke off.
      if (await restartReachesItsPosition()) return true;
      return settleSourceFallbackTerminal(currentIdx, trackSwitchToken, '当前歌曲的音频数据中断，已停止播放。');
    }
    if (!sourceFallbackRecoveryIdentityActive(recovery)) return false;
    return giveUp('当前歌曲重新取链后仍无法播放，已停止自动重试。');
  } catch (error) {
    console.warn('[PlaybackResumeRecovery]', label, error);
    return sourceFallbackRecoveryIdentityActive(recovery) && giveUp('当前歌曲恢复失败，已停止自动重试。');
  } finally {
    record.pending = false;
    forcePlaybackControlsInteractive();
  }
}

/** False when it's still on its way there after the time that a start has. Whatever the listener does meanwhile wins. */
async function restartReachesItsPosition(): Promise<boolean> {
  const media = audio;
  const token = trackSwitchToken;
  const { commitSerial } = progressDragState;
  if (!media?.seeking || (await waitForMediaEvent(media, ['seeked'], AUDIO_PLAY_REQUEST_TIMEOUT_MS))) return true;
  return !playbackAttemptStillCurrent(media, token) || media.paused || commitSerial !== progressDragState.commitSerial;
}

// ---- Stall watch: has the position moved on? ----

function clearPlaybackResumeWatchdogs(): void {
  playbackResumeRecovery.timerIds.forEach(clearTimeout);
  playbackResumeRecovery.timerIds = [];
}

function playbackStallRecoveryOwnerStillCurrent(
  media: HTMLAudioElement,
  address: string,
  token: number,
  serial: number,
  key?: string,
): boolean {
  return (
    isSameAudioPlaybackTarget(media, address) &&
    token === trackSwitchToken &&
    serial === playbackResumeRecovery.serial &&
    !media.paused &&
    !media.ended &&
    (!media.seeking || !!media.error) && // a seek into a broken stream never ends
    (!key || media.__vorlaneQueueItemKey === key) &&
    playbackMediaMatchesCurrentQueueItem(media)
  );
}

/** Replaces the watch under way. An ordinary track start is watched for Qishui songs only. */
function schedulePlaybackStallRecovery(label?: string, opts: StallRecoveryOptions = {}): void {
  const media = opts.ownerMedia ?? audio;
  if (!media || media !== audio) return;
  const token = trackSwitchToken;
  const key = opts.ownerQueueItemKey || media.__vorlaneQueueItemKey;
  if ((opts.ownerToken ?? token) !== token || key !== media.__vorlaneQueueItemKey) return;
  if (!playbackMediaMatchesCurrentQueueItem(media)) return;
  const song = playQueue[currentIdx];
  if (opts.trackSwitch && !opts.resumeRecovery && songProviderKey(song) !== 'qishui') return;
  if (!canRefreshCurrentPlaybackUrlForResume(song)) return;

  clearPlaybackResumeWatchdogs();
  const serial = ++playbackResumeRecovery.serial;
  const address = mediaSourceAddress(media);
  const start = media.currentTime || 0;
  const ownerCurrent = () => playbackStallRecoveryOwnerStillCurrent(media, address, token, serial, key);
  const startStalled = () => isQishuiTrackStartStalled(song, opts, media, start, media.currentTime || 0);

  const check = async (delay: number) => {
    const late = delay >= STALL_LATE_CHECK_MS;
    const least = late ? STALL_LATE_PROGRESS_SECONDS : STALL_PROGRESS_SECONDS;
    const runs = () => Math.abs((media.currentTime || 0) - start) >= least; // a seek back has moved it, too
    if (!ownerCurrent() || runs()) return;

    if (!late && startStalled()) {
      await ensureAudibleGraph(
        'qishui-start-stall-before-nudge',
        '[PlaybackResumeRecovery] qishui graph precheck failed:',
      );
      if (ownerCurrent()) await nudgeQishuiTrackStart(media, address, token);
      return;
    }
    const hasData =
      !media.error &&
      media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA &&
      media.networkState !== HTMLMediaElement.NETWORK_NO_SOURCE;
    if (!late && hasData) return; // the second check decides

    await ensureAudibleGraph('resume-stall-before-refresh', '[PlaybackResumeRecovery] graph precheck failed:');
    await waitForLostBackend(() => ownerCurrent() && !runs());
    if (!ownerCurrent() || runs()) return;
    const qishuiStart = startStalled();
    const recovered = await recoverCurrentTrackPlaybackFromFreshUrl(
      qishuiStart ? 'qishui-track-start-stalled' : label || 'resume-stalled',
      {
        resumeAt: qishuiStart
          ? qishuiTrackStartResumeSeconds(media, media.currentTime || 0, start)
          : media.currentTime || start,
        silent: opts.silent,
      },
    );
    if (qishuiStart && !recovered && ownerCurrent()) showQishuiTrackStartStallNotice();
  };
  playbackResumeRecovery.timerIds = PLAYBACK_RESUME_STALL_DELAYS.map(delay => setTimeout(check, delay, delay));
}

async function ensureAudibleGraph(label: string, failure: string): Promise<void> {
  try {
    await ensurePlaybackAudioGraph(label);
    ensureAudiblePlaybackGain(label);
  } catch (error) {
    console.warn(failure, error);
  }
}

// ---- Qishui's start ----

function isQishuiTrackStartStalled(
  song: Song | null | undefined,
  opts: StallRecoveryOptions,
  media: HTMLMediaElement | null,
  start: number,
  position: number,
): boolean {
  if (!(opts.trackSwitch || opts.manual || opts.fastResume) || opts.resumeRecovery) return false;
  if (songProviderKey(song) !== 'qishui' || !media || media.seeking || media.ended) return false;
  return start < QISHUI_START_SECONDS && position < QISHUI_STALLED_SECONDS;
}

function qishuiNudgeSeconds(media: HTMLMediaElement): number {
  const end = media.duration > 0 ? media.duration - QISHUI_END_MARGIN_SECONDS : Infinity;
  return Math.max(0.05, Math.min(QISHUI_NUDGE_SECONDS, end));
}

function qishuiTrackStartResumeSeconds(media: HTMLMediaElement, position: number, start: number): number {
  const end = media.duration > 0 ? Math.max(0, media.duration - QISHUI_END_MARGIN_SECONDS) : Infinity;
  return Math.max(0, Math.min(Math.max(position, start, qishuiNudgeSeconds(media)), end));
}

/** True when the element runs afterwards. */
async function nudgeQishuiTrackStart(media: HTMLAudioElement, address: string, token: number): Promise<boolean> {
  const stalled = () => playbackTargetStillRuns(media, address, token) && media.currentTime < QISHUI_STALLED_SECONDS;
  try {
    if (!stalled()) return false;
    if (media.readyState < HTMLMediaElement.HAVE_METADATA) {
      await waitForAudioReadyToPlay(media, 700);
      if (!stalled()) return false;
    }
    const target = qishuiNudgeSeconds(media);
    media.currentTime = target;
    syncBeatMapPlaybackCursor(target, true);
    syncPodcastDjMapCursor(target, true);
    updatePlaybackProgressUi();
    await media.play();
    return playbackTargetStillRuns(media, address, token);
  } catch (error) {
    console.warn('[PlaybackResumeRecovery] qishui start nudge failed:', error);
    return false;
  }
}

function showQishuiTrackStartStallNotice(): void {
  const now = performance.now();
  const last = playbackResumeRecovery.lastQishuiStartNoticeAt;
  if (last != null && now - last < QISHUI_NOTICE_GAP_MS) return;
  playbackResumeRecovery.lastQishuiStartNoticeAt = now;
  showSourceFallbackNotice(
    '汽水播放未响应',
    '音频开头解码卡住，已尝试重新接入；如果仍不播放，请拖动一下进度或切换音质。',
  );
}

// ---- Fast resume: sound first, checks afterwards ----

function canResumePausedAudioFast({ manual, trackSwitch, resumeRecovery }: PlayAttemptOptions): boolean {
  if (!manual || trackSwitch || resumeRecovery || !audio) return false;
  return audio.paused && !audio.ended && !audio.error && playbackMediaMatchesCurrentQueueItem(audio);
}

/** True when it plays, false when another track or a new pause took over, nothing when the full attempt has to try. */
async function resumePausedAudioFast(opts: PlayAttemptOptions): Promise<boolean | undefined> {
  if (!canResumePausedAudioFast(opts)) return;
  const media = audio!;
  const address = mediaSourceAddress(media);
  const token = trackSwitchToken;
  try {
    restorePlaybackGain();
    await awaitMediaPlayWithTimeout(media, media.play(), token);
    if (!isSameAudioPlaybackTarget(media, address) || token !== trackSwitchToken) return false;
    switchPlaybackVisualToNadri();
    playing = true;
    soundingTrackToken = token;
    setPlayIcon(true);
    setTimeout(() => {
      if (playbackTargetStillRuns(media, address, token)) markStageLyricsPlaybackResume('manual-resume-fast');
    });
    forcePlaybackControlsInteractive();
    hideLoading();
    const resumed = { manual: true, silent: true, fastResume: true };
    schedulePausedAudioResumeMaintenance(media, address, token, 'manual-resume-fast', resumed);
    return true;
  } catch (error: any) {
    if (error?.name === 'AbortError') return false; // paused again while it was loading
    console.warn('[PlaybackResumeFast]', error?.message);
  }
}

function schedulePausedAudioResumeMaintenance(
  media: HTMLAudioElement,
  address: string,
  token: number,
  label: string,
  opts: StallRecoveryOptions,
): void {
  setTimeout(async () => {
    if (!playbackTargetStillRuns(media, address, token)) return;
    try {
      await applyAudioOutputDevice(media);
      await ensurePlaybackAudioGraph(`${label}-deferred-graph`);
      ensureAudiblePlaybackGain(`${label}-deferred-gain`);
    } catch (error) {
      console.warn('[PlaybackResumeFast] deferred maintenance failed:', error);
    }
    if (!playbackTargetStillRuns(media, address, token)) return;
    schedulePlaybackAnalyserRecovery(label);
    schedulePlaybackStallRecovery(label, opts);
  }, 48);
}
