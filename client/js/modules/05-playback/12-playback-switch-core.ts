// What every track switch and every change of the playing state goes through. `playing` follows the element, never an
// intention.

/** Why the playing state may have changed: an event of the element, or what the player did to it. */
type PlaybackStateReason =
  | ('play' | 'playing' | 'pause' | 'ended' | 'emptied' | 'abort' | 'error')
  | ('track-switch' | 'manual-pause' | 'source-fallback-terminal');

const MIN_RESUME_SECONDS = 0.35;
const RESUME_END_MARGIN_SECONDS = 0.45;
const RESUME_RETRY_MS = 520;

/** Silences the track that a new start replaces. Its element stays, with its source. */
function pauseCurrentAudioForTrackSwitch(): void {
  playToggleBusy = false;
  if (!audio) return;
  try {
    audioFadeSerial++;
    clearAudioFadeTimers();
    audio.onended = null;
    audio.pause();
  } catch {
    // The new track takes the element over all the same.
  }
  syncPlaybackStateFromAudioEvent('track-switch');
}

/** Sets `playing`. */
function syncPlaybackStateFromAudioEvent(reason: PlaybackStateReason): void {
  updatePlaybackResumePauseMarker(reason);
  playing = isMediaPlaying(audio);
  setPlayIcon(playing);
  if (!playing) hideLoading();
  if (reason === 'play' || reason === 'playing') {
    switchPlaybackVisualToNadri();
    markStageLyricsPlaybackResume(reason);
  }
  forcePlaybackControlsInteractive();
}

/** An element whose stream has failed still says that it isn't paused. */
function isMediaPlaying(media: HTMLMediaElement | null): boolean {
  return !!media && !!mediaSourceAddress(media) && !media.paused && !media.ended && !media.error;
}

/** Stops an element for good: it holds no stream afterwards. */
function emptyMediaElement(media: HTMLMediaElement): void {
  media.pause();
  media.removeAttribute('src');
  media.load();
}

/** Runs one step of a set-up that may go on without it. */
function safePlaybackStep<T>(label: string, fn: () => T): T | undefined {
  try {
    return fn();
  } catch (error) {
    console.warn('[PlaybackSetupStep]', label, error);
  }
}

/** Puts a freshly loaded element at a position as soon as it has its metadata, unless another track starts first. */
function scheduleAudioResumePosition(media: HTMLMediaElement | null, seconds: number, token: number): void {
  const position = Number(seconds) || 0;
  if (!media || position < MIN_RESUME_SECONDS) return;
  let applied = false;
  const apply = () => {
    // Without metadata, the element would keep the position for whatever it loads next.
    if (applied || token !== trackSwitchToken || media.readyState === HTMLMediaElement.HAVE_NOTHING) return;
    const end = media.duration > 0 ? Math.max(0, media.duration - RESUME_END_MARGIN_SECONDS) : Infinity;
    const target = Math.min(position, end);
    try {
      media.currentTime = target;
    } catch {
      return;
    }
    applied = true;
    syncBeatMapPlaybackCursor(target, true);
    syncPodcastDjMapCursor(target, true);
    updatePlaybackProgressUi();
  };
  apply();
  media.addEventListener('loadedmetadata', apply, { once: true });
  media.addEventListener('canplay', apply, { once: true });
  setTimeout(apply, RESUME_RETRY_MS);
}

// ---- Why a start failed, in the user's words ----

function playbackErrorText(err: any): string {
  return String(err?.message || err || '').trim();
}

function isPlaybackRecursionError(err: unknown): boolean {
  return err instanceof RangeError || /maximum call stack size exceeded/i.test(playbackErrorText(err));
}

/** Nothing unless the error names a restriction of the service. */
function playbackFailureNoticeFromError(err: unknown): PlaybackRestrictionNotice | null {
  const message = playbackErrorText(err);
  const refusals: [RegExp, PlaybackRefusal][] = [
    [/vip|paid_required|trial_only|member|会员|付费|购买/i, 'vip_required'],
    [/401|403|login_required|auth|cookie|credential|forbidden/i, 'login_required'],
    [/copyright|not playable|unavailable/i, 'copyright_unavailable'],
    [/url.*empty|no url|no supported source/is, 'url_unavailable'],
  ];
  const reason = refusals.find(([words]) => words.test(message))?.[1];
  return reason ? playbackRestrictionNotice(playQueue[currentIdx], { reason, message }) : null;
}

function playbackFailureToastText(err: unknown): string {
  const notice = playbackFailureNoticeFromError(err);
  if (notice) return `${notice.title}：${notice.body}`;
  if (isPlaybackRecursionError(err)) return '播放准备异常，已保持播放器可操作';
  const message = playbackErrorText(err);
  const texts: [RegExp, string][] = [
    [/notallowederror|play\(\) failed|user gesture|autoplay/i, '播放失败：浏览器拦截了自动播放，请点一次播放按钮'],
    [/notsupportederror|decode/i, '播放失败：音频格式或解码失败，建议换源或降低音质'],
    [/notfounderror|sink|output device|audio output/i, '播放失败：当前输出设备不可用，请切回系统默认输出'],
    [/aborterror|aborted|interrupted/i, '播放已被新的切歌操作中断'],
    [
      /network|failed to fetch|timeout|econnreset|etimedout|err_connection|http 5|502|503|504/i,
      '播放失败：音频网络请求超时或服务端不可用',
    ],
  ];
  const known = texts.find(([words]) => words.test(message))?.[1];
  return known ?? `播放失败：${message || '未知原因，请尝试换源或重新登录'}`;
}
