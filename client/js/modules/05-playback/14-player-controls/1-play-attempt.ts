// Turns a loaded element into running sound. An attempt whose track or element was replaced meanwhile ends quietly, so
// every wait is followed by the test for it.

const AUDIO_PLAY_REQUEST_TIMEOUT_MS = 9000;
const MEDIA_PROBE_MS = 3000;

interface PlayAttemptOptions {
  /** The user asked for it. */
  manual?: boolean;
  silent?: boolean;
  startupAutoplay?: boolean;
  /** False plays at full gain at once. */
  fade?: boolean;
  /** With `fade` false: the gain stays as it is. */
  preserveGain?: boolean;
  /** The sound of a track start, and of one that stall recovery made. */
  trackSwitch?: boolean;
  resumeRecovery?: boolean;
  expectedMedia?: HTMLAudioElement | null;
  expectedToken?: number;
}

/** The newest track start that has sounded. Until then its own attempts look after the stream, not the stall watch. */
var soundingTrackToken = 0;
/** The newest track start in which the listener has pressed play or pause: it leaves the sound to them. */
var pressedTrackToken = -1;

function playbackAttemptStillCurrent(media: HTMLMediaElement | null | undefined, token: number): boolean {
  return !!media && media === audio && token === trackSwitchToken;
}

/** False for an element that still holds what the queue has moved on from. */
function playbackMediaMatchesCurrentQueueItem(media: HTMLMediaElement | null): boolean {
  const key = media?.__vorlaneQueueItemKey;
  return !!key && !!mediaSourceAddress(media) && key === queueItemKey(playQueue[currentIdx]);
}

/** True with the first of the events that counts, false when the element fails, nothing when the time is up. */
function waitForMediaEvent(
  media: HTMLMediaElement,
  names: string[],
  timeoutMs: number,
  counts = () => true,
): Promise<boolean | undefined> {
  return new Promise(resolve => {
    const listening = new AbortController();
    const finish = (result?: boolean) => {
      clearTimeout(timer);
      listening.abort();
      resolve(result);
    };
    const timer = setTimeout(finish, timeoutMs);
    const { signal } = listening;
    for (const name of names) media.addEventListener(name, () => counts() && finish(true), { signal });
    media.addEventListener('error', () => finish(false), { signal });
  });
}

async function waitForAudioReadyToPlay(media: HTMLMediaElement | null, timeoutMs = 0): Promise<boolean> {
  const ready = () => !!media && media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  if (!media || ready()) return ready();
  return (await waitForMediaEvent(media, ['canplay', 'loadeddata'], timeoutMs || 1000)) ?? ready();
}

/** Whether the browser finds sound or a film there. A slow disk gets the benefit of the doubt. */
async function isMediaReadable(address: string): Promise<boolean> {
  const probe = document.createElement('video');
  probe.preload = 'metadata';
  probe.src = address;
  const found = await waitForMediaEvent(probe, ['loadedmetadata'], MEDIA_PROBE_MS);
  emptyMediaElement(probe);
  return found !== false;
}

/** Passes the request's outcome on, but pauses the element and fails when there's none in time. */
function awaitMediaPlayWithTimeout(
  media: HTMLMediaElement,
  request: Promise<void>,
  token: number,
  timeoutMs = 0,
): Promise<void> {
  const limit = Math.max(1000, timeoutMs || AUDIO_PLAY_REQUEST_TIMEOUT_MS);
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      try {
        if (playbackAttemptStillCurrent(media, token)) media.pause();
      } catch {}
      reject(Object.assign(new Error(`AUDIO_PLAY_TIMEOUT: ${limit} ms`), { code: 'AUDIO_PLAY_TIMEOUT' }));
    }, limit);
    request.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Plays the current element for a track start or start-up playback. */
function playAudio(opts: PlayAttemptOptions = {}): Promise<boolean> {
  return attemptAudioPlay({
    manual: !!opts.manual,
    silent: !!(opts.silent || opts.startupAutoplay || opts.trackSwitch),
    startupAutoplay: !!opts.startupAutoplay,
    fade: opts.fade,
    preserveGain: !!opts.preserveGain,
    trackSwitch: !!opts.trackSwitch,
    resumeRecovery: !!opts.resumeRecovery,
    expectedMedia: opts.expectedMedia ?? audio,
    expectedToken: opts.expectedToken ?? trackSwitchToken,
  });
}

/**
 * True when sound runs in the end, by this attempt or by a recovery that it started, or when the listener has paused what
 * was still loading. Never fails.
 */
async function attemptAudioPlay(opts: PlayAttemptOptions = {}): Promise<boolean> {
  const token = opts.expectedToken ?? trackSwitchToken;
  let media = opts.expectedMedia ?? audio;
  if (!media || !playbackAttemptStillCurrent(media, token)) return false;
  if (opts.trackSwitch && token === pressedTrackToken) return true;
  try {
    if (resumesStalePause(opts)) {
      const recovered = await recoverCurrentTrackPlaybackFromFreshUrl('long-pause-stale-source', {
        resumeAt: currentResumeSeconds(playbackResumeRecovery.pausedPosition),
        silent: opts.silent !== false,
      });
      if (recovered) return true;
      if (!playbackAttemptStillCurrent(media, token)) return false;
    }
    if (canResumePausedAudioFast(opts)) {
      const resumed = await resumePausedAudioFast(opts);
      if (resumed !== undefined) return resumed;
      if (!playbackAttemptStillCurrent(media, token)) return false;
    }

    if (!audioGraphHealthy()) {
      initAudio();
      media = audio!; // the graph may have needed a fresh element
    }
    if (opts.fade !== false) preparePlaybackFadeIn();
    // A failed stream neither plays on nor refuses to: its request would only run out of time.
    if (media.error) throw media.error;
    if (!(await requestAudioPlay(media, token, opts))) return false;
    return await completeAudioPlayStart(opts, 'playback-started', media, token);
  } catch (error) {
    return await recoverFailedAudioPlay(error, opts, media, token);
  }
}

// A press of play after so long a pause that the stream's address may have gone stale.
function resumesStalePause({ manual, trackSwitch, resumeRecovery }: PlayAttemptOptions): boolean {
  if (!manual || trackSwitch || resumeRecovery) return false;
  if (!audio || !mediaSourceAddress(audio) || !audio.paused || audio.ended) return false;
  return playbackResumePausedLongEnough(playQueue[currentIdx]);
}

// Manual and track starts ask for sound before anything is awaited, while the user's gesture still counts.
async function requestAudioPlay(media: HTMLAudioElement, token: number, opts: PlayAttemptOptions): Promise<boolean> {
  const early = opts.manual || opts.trackSwitch;
  let request = early ? media.play() : null;
  let label = opts.manual ? 'manual' : 'track-switch';
  request?.catch(() => {}); // awaited below, unless the attempt ends before
  await applyAudioOutputDevice(media);
  if (!playbackAttemptStillCurrent(media, token)) return false;
  if (!request) {
    label = opts.startupAutoplay ? 'startup' : 'auto';
    await ensurePlaybackAudioGraph(`${label}-before-play`);
    if (!playbackAttemptStillCurrent(media, token)) return false;
    request = media.play();
    request.catch(() => {});
  }
  await ensurePlaybackAudioGraph(`${label}-after-play-request`);
  // What was mixed in sounds already, and WebKit may leave a second request without an answer.
  if (!opts.preserveGain || !isMediaPlaying(media)) await awaitMediaPlayWithTimeout(media, request, token);
  return playbackAttemptStillCurrent(media, token);
}

/** What follows every start of sound. Sets `playing`. */
async function completeAudioPlayStart(
  opts: PlayAttemptOptions,
  reason: StageLyricPrewarmReason = 'playback-started',
  media: HTMLAudioElement | null = audio,
  token = trackSwitchToken,
): Promise<boolean> {
  if (!playbackAttemptStillCurrent(media, token)) return false;
  await ensurePlaybackAudioGraph(reason);
  if (!playbackAttemptStillCurrent(media, token)) return false;
  if (token === pressedTrackToken && (media?.paused || audioFadeOutDone)) return true;
  switchPlaybackVisualToNadri();
  playing = true;
  soundingTrackToken = token;
  setPlayIcon(true);
  markStageLyricsPlaybackResume(reason);
  if (opts.trackSwitch) {
    primeCinemaAfterTrackStart(reason);
    if (!opts.resumeRecovery) resetPlaybackFreshUrlRecoveryBudget(playQueue[currentIdx]);
  }
  schedulePlaybackAnalyserRecovery(reason);
  if (opts.fade !== false) startPlaybackFadeIn();
  else if (!opts.preserveGain) restorePlaybackGain();
  schedulePlaybackStallRecovery(reason, opts);
  forcePlaybackControlsInteractive();
  hideLoading();
  return true;
}

async function recoverFailedAudioPlay(
  error: any,
  opts: PlayAttemptOptions,
  media: HTMLAudioElement,
  token: number,
): Promise<boolean> {
  if (!playbackAttemptStillCurrent(media, token)) return false;
  const isPaused = (failure: any) => failure?.name === 'AbortError' && media.paused && !!mediaSourceAddress(media);
  if (isPaused(error)) return true;
  const isUnreadableFile = !!media.error && !!currentLocalSong;
  if (opts.trackSwitch && mediaSourceAddress(media) && !isUnreadableFile) {
    try {
      return !!(await retryTrackSwitchAudioPlayOnce(opts, error, media, token));
    } catch (retryError) {
      if (!playbackAttemptStillCurrent(media, token)) return false;
      if (isPaused(retryError)) return true;
      error = retryError;
    }
  }
  console.warn('Audio play blocked:', error?.message);
  if (!opts.trackSwitch && !opts.resumeRecovery) {
    if (await recoverCurrentTrackPlaybackFromFreshUrl('play-rejected', { silent: opts.silent })) return true;
  }
  if (!playbackAttemptStillCurrent(media, token)) return false;
  restorePlaybackGain();
  playing = false;
  setPlayIcon(false);
  hideLoading();
  forcePlaybackControlsInteractive();
  if (!opts.silent && !opts.trackSwitch) {
    showToast(opts.manual ? '播放启动失败, 请重新选择歌曲' : '播放被系统拦截, 请点击播放按钮');
  }
  return false;
}

/** One more try on the same element. Completes with nothing when the attempt was superseded. */
async function retryTrackSwitchAudioPlayOnce(
  opts: PlayAttemptOptions,
  firstError: unknown,
  media: HTMLAudioElement | null,
  token: number,
): Promise<boolean | undefined> {
  const address = mediaSourceAddress(media);
  if (!media || !address) throw firstError;
  await waitForAudioReadyToPlay(media, opts.manual ? 650 : 900);
  if (!playbackAttemptStillCurrent(media, token) || mediaSourceAddress(media) !== address) return;
  if (media.readyState === HTMLMediaElement.HAVE_NOTHING || media.networkState === HTMLMediaElement.NETWORK_EMPTY) {
    media.load();
  }
  if (!audioGraphHealthy()) initAudio();
  await applyAudioOutputDevice(media);
  if (!playbackAttemptStillCurrent(media, token)) return;
  await ensurePlaybackAudioGraph('track-switch-retry-before-play');
  if (!playbackAttemptStillCurrent(media, token)) return;
  const request = media.play();
  request.catch(() => {});
  await ensurePlaybackAudioGraph('track-switch-retry-after-play-request');
  await awaitMediaPlayWithTimeout(media, request, token);
  if (!playbackAttemptStillCurrent(media, token)) return;
  return completeAudioPlayStart(opts, 'track-switch-retry-started', media, token);
}
