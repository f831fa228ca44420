// What happens when a queue item can't be played: another signed-in service's copy of it, then the next item, then a
// clean stop. One recovery ties the starts of these steps together: they share its time and its limits, and a start of
// the user's own cancels it.

const SOURCE_FALLBACK_RECOVERY_TIMEOUT_MS = 20000;
const SOURCE_FALLBACK_SEARCH_TIMEOUT_MS = 6500;
const SOURCE_FALLBACK_DIRECT_PROVIDERS: ServiceKey[] = ['netease', 'qq', 'kugou'];
const SOURCE_FALLBACK_MAX_PROVIDER_ATTEMPTS = 4;
const SOURCE_FALLBACK_MAX_QUEUE_ADVANCES = 2;
const MAX_RECENT_AUTO_QUEUE_FAILURES = 12;
const RECENT_PLAYBACK_FAILURE_MS = 18000;
const REFUSAL_LOGIN_DELAY_MS = 520;
const SOURCE_FALLBACK_TIME_LIMIT_TEXT = '自动恢复已达到时间上限，请稍后手动重试。';

interface SourceFallbackRecovery {
  id: string;
  startedAt: number;
  deadlineAt: number;
  // The failed start that opened it.
  rootIndex: number;
  rootToken: number;
  queueAdvances: number;
  providerAttempts: number;
  /** Opened by start-up playback: no notices. */
  silent: boolean;
  // Content keys of the songs tried or skipped to, and with a service each, the searches made.
  visitedSongKeys: Set<string>;
  attemptedProviderKeys: Set<string>;
  // How it ended, one of three: given up, superseded, playing.
  terminal: boolean;
  terminalAt: number;
  cancelled: boolean;
  cancelReason: string;
  completed: boolean;
}

interface QueueSkipOptions {
  silent?: boolean;
  // For the next item's start.
  playbackOpts?: PlayQueueOptions;
  sourceFallbackRecovery?: SourceFallbackRecovery | null;
}

var activeSourceFallbackRecovery: SourceFallbackRecovery | null = null;
var sourceFallbackRecoverySerial = 0;
/** Set by the first streamed start: the particles have appeared. */
var firstPlayDone = false;

/** What a wait gives when the recovery's time is up. */
const sourceFallbackBudgetTimeoutResult = Symbol('source fallback out of time');

// ---- The recovery ----

/** The one that the options carry while it's live; a new one when they carry none. */
function ensureSourceFallbackRecovery(
  opts: PlayQueueOptions & QueueSkipOptions,
  song: Song | null | undefined,
  idx: number,
  token: number,
): SourceFallbackRecovery | null {
  const carried = sourceFallbackRecoveryFromOptions(opts);
  if (carried) return sourceFallbackRecoveryIdentityActive(carried) ? carried : null;
  cancelSourceFallbackRecovery('new-recovery');
  const startedAt = Date.now();
  activeSourceFallbackRecovery = {
    id: `source-fallback-${startedAt}-${++sourceFallbackRecoverySerial}`,
    startedAt,
    deadlineAt: startedAt + SOURCE_FALLBACK_RECOVERY_TIMEOUT_MS,
    rootIndex: idx,
    rootToken: token,
    queueAdvances: 0,
    providerAttempts: 0,
    silent: !!opts.startupAutoplay,
    visitedSongKeys: new Set(song ? [sourceFallbackRecoveryContentKey(song)] : []),
    attemptedProviderKeys: new Set(),
    terminal: false,
    terminalAt: 0,
    cancelled: false,
    cancelReason: '',
    completed: false,
  };
  return activeSourceFallbackRecovery;
}

/** Whether a track start with these options may run. One without a recovery ends the active one. */
function beginSourceFallbackPlaybackInvocation(opts?: PlayQueueOptions): boolean {
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  if (recovery) return sourceFallbackRecoveryCanContinue(recovery);
  cancelSourceFallbackRecovery('new-root-playback');
  return true;
}

function cancelSourceFallbackRecovery(label = 'superseded'): boolean {
  const recovery = activeSourceFallbackRecovery;
  if (!recovery || recovery.terminal || recovery.completed) return false;
  recovery.cancelled = true;
  recovery.cancelReason = label;
  activeSourceFallbackRecovery = null;
  return true;
}

function completeSourceFallbackRecovery(recovery?: SourceFallbackRecovery | null): boolean {
  if (!recovery || recovery.terminal || recovery.cancelled) return false;
  recovery.completed = true;
  if (activeSourceFallbackRecovery === recovery) activeSourceFallbackRecovery = null;
  return true;
}

/** The recovery that a track start belongs to, if any. */
function sourceFallbackRecoveryFromOptions(
  opts?: (PlayQueueOptions & QueueSkipOptions) | null,
): SourceFallbackRecovery | null {
  return opts?.sourceFallbackRecovery ?? opts?.playbackOpts?.sourceFallbackRecovery ?? null;
}

function sourceFallbackRecoveryIdentityActive(recovery?: SourceFallbackRecovery | null): boolean {
  if (!recovery || recovery !== activeSourceFallbackRecovery) return false;
  return !recovery.terminal && !recovery.cancelled && !recovery.completed;
}

function sourceFallbackRecoveryRemainingMs(recovery?: SourceFallbackRecovery | null): number {
  return recovery && sourceFallbackRecoveryIdentityActive(recovery)
    ? clampRange(recovery.deadlineAt - Date.now(), 0, SOURCE_FALLBACK_RECOVERY_TIMEOUT_MS)
    : 0;
}

function sourceFallbackRecoveryCanContinue(recovery?: SourceFallbackRecovery | null): boolean {
  return sourceFallbackRecoveryRemainingMs(recovery) > 0;
}

/** Waits for the result no longer than the recovery has time. The request itself runs on unobserved. */
async function awaitSourceFallbackBudget<T>(
  result: Promise<T>,
  recovery?: SourceFallbackRecovery | null,
): Promise<T | typeof sourceFallbackBudgetTimeoutResult> {
  if (!recovery) return result;
  let timer = 0;
  const timeUp = new Promise<typeof sourceFallbackBudgetTimeoutResult>(resolve => {
    const remaining = sourceFallbackRecoveryRemainingMs(recovery);
    if (remaining) timer = setTimeout(resolve, remaining, sourceFallbackBudgetTimeoutResult);
    else resolve(sourceFallbackBudgetTimeoutResult);
  });
  try {
    return await Promise.race([timeUp, result]);
  } finally {
    clearTimeout(timer);
  }
}

/** For another start under the recovery: without the copy that was tried and the streams that were handed over. */
function sourceFallbackQueuePlaybackOptions(
  opts: PlayQueueOptions | undefined,
  recovery: SourceFallbackRecovery,
): PlayQueueOptions {
  const next = { ...opts, fallbackDepth: 0, sourceFallbackRecovery: recovery };
  delete next.fallbackOriginalSong;
  delete next.fallbackCandidateSong;
  delete next.preResolvedPlaybackData;
  delete next.preloadedAudio;
  delete next.preloadedData;
  delete next.preloadedProxyAudioUrl;
  return next;
}

/** For starting anew what had been handed a ready stream or element. */
function withoutPreparedStream(opts?: PlayQueueOptions): PlayQueueOptions {
  return {
    ...opts,
    preResolvedPlaybackData: undefined,
    albumGaplessHandoff: false,
    albumGaplessMixed: false,
    tamskethAutoMix: false,
    preloadedAudio: undefined,
    preloadedData: undefined,
    preloadedProxyAudioUrl: undefined,
  };
}

function sourceFallbackRecoveryFailureOptions(opts?: PlayQueueOptions): QueueSkipOptions | null {
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  if (!recovery) return null;
  return {
    silent: recovery.silent,
    playbackOpts: sourceFallbackQueuePlaybackOptions(opts, recovery),
    sourceFallbackRecovery: recovery,
  };
}

// ---- The same song by title and artist ----

/** Lower case, without bracketed parts, blanks and punctuation. */
function normalizeMatchText(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/[（(【[].*?[）)】\]]/gs, '')
    .replace(/[\s·・\-—_.,，。:："'“”‘’/\\|]+/g, '');
}

/** A song's artists one by one, written as `normalizeMatchText` writes them. */
function artistNameParts(song?: Song | null): string[] {
  const listed = Array.isArray(song?.artists) ? song.artists.map(artist => artist?.name) : [];
  const written = String(song?.artist ?? '').split(/[/,、&]|\s(?:feat|ft)\.?\s/i);
  return [...listed, ...written].map(normalizeMatchText).filter(Boolean);
}

function isSameTitleArtist(a?: Song | null, b?: Song | null): boolean {
  if (!a || !b) return false;
  const title = normalizeMatchText(a.name || a.title);
  if (!title || title !== normalizeMatchText(b.name || b.title)) return false;
  const artists = artistNameParts(b);
  return artistNameParts(a).some(name => artists.includes(name));
}

/** Shared by a song's copies on every service. */
function sourceFallbackRecoveryContentKey(song: Song): string {
  const title = normalizeMatchText(song.name || song.title);
  const artists = artistNameParts(song);
  return title && artists.length ? `${title}|${artists.sort().join(',')}` : queueItemKey(song);
}

function sourceFallbackProviderAttemptKey(song: Song, provider: ServiceKey): string {
  return `${sourceFallbackRecoveryContentKey(song)}|${normalizeAccountProviderKey(provider)}`;
}

// ---- Other services ----

function sourceFallbackProviderReady(provider: ServiceKey): boolean {
  const key = normalizeAccountProviderKey(provider);
  const status = platformStatus(key);
  if (!SOURCE_FALLBACK_DIRECT_PROVIDERS.includes(key) || !status?.loggedIn) return false;
  return key === 'netease' || status.playbackKeyReady === true;
}

/** The services that may take the song over, in the user's order. */
function alternatePlaybackProviders(song?: Song | null): ServiceKey[] {
  const own = songProviderKey(song);
  return accountProviderOrder().filter(provider => provider !== own && sourceFallbackProviderReady(provider));
}

function alternatePlaybackProvider(song?: Song | null): ServiceKey | '' {
  return alternatePlaybackProviders(song)[0] ?? '';
}

function sourceFallbackProviderTitle(provider: ServiceKey): string {
  return SERVICE_NAMES[SOURCE_FALLBACK_DIRECT_PROVIDERS.includes(provider) ? provider : 'netease'].notice;
}

/** Reserves one search: each song once a service, four in all. */
function beginSourceFallbackProviderAttempt(
  recovery: SourceFallbackRecovery,
  song: Song,
  provider: ServiceKey,
): boolean {
  const key = sourceFallbackProviderAttemptKey(song, provider);
  if (!sourceFallbackRecoveryCanContinue(recovery) || recovery.attemptedProviderKeys.has(key)) return false;
  if (recovery.providerAttempts >= SOURCE_FALLBACK_MAX_PROVIDER_ATTEMPTS) return false;
  recovery.attemptedProviderKeys.add(key);
  recovery.providerAttempts++;
  return true;
}

/** The song as another service has it. Fails when the search request does. */
async function searchAlternatePlatformSong(
  song: Song,
  provider = alternatePlaybackProvider(song),
  recovery?: SourceFallbackRecovery | null,
): Promise<Song | null> {
  const outOfTime = () => !!recovery && !sourceFallbackRecoveryCanContinue(recovery);
  if (!provider || !sourceFallbackProviderReady(provider) || outOfTime()) return null;
  const artist = song.artist || artistNameParts(song)[0];
  const query = [song.name || song.title, artist].filter(Boolean).join(' ').trim();
  if (!query) return null;
  const url = serviceSearchUrl(provider, query, provider === 'netease' ? 12 : 8);
  const found = await awaitSourceFallbackBudget(fetchFoundSongs(url, SOURCE_FALLBACK_SEARCH_TIMEOUT_MS), recovery);
  if (found === sourceFallbackBudgetTimeoutResult || outOfTime()) return null;
  const match = found.find(
    candidate => !sourceCandidateRejectReason(song, candidate, provider) && isSameTitleArtist(song, candidate),
  );
  return match ? cloneSong(match) : null;
}

// ---- Falling back ----

/**
 * Looks for something to play instead. True when it plays, false when the fallback gave up or was superseded, null when
 * it doesn't apply and the caller explains the refusal.
 */
async function tryAutoPlaybackFallback(
  song: Song | null | undefined,
  data: SongUrlReply | null | undefined,
  idx: number,
  token: number,
  opts: PlayQueueOptions = {},
): Promise<boolean | null> {
  if (opts.fallbackDepth) {
    restoreSourceFallbackQueueItem(idx, opts.fallbackOriginalSong, opts.fallbackCandidateSong, token);
    return false;
  }
  if (!song || isLocalSong(song) || song.type === 'podcast' || song.source === 'podcast') return null;
  const providers = alternatePlaybackProviders(song);
  if (!providers.length && playbackRefusal(song, data) === 'login_required') return null;
  const recovery = ensureSourceFallbackRecovery(opts, song, idx, token);
  if (!recovery) return false;
  const skipOpts: QueueSkipOptions = {
    silent: recovery.silent,
    playbackOpts: { ...sourceFallbackQueuePlaybackOptions(opts, recovery), startupAutoplay: true },
    sourceFallbackRecovery: recovery,
  };
  const inTime = () => sourceFallbackRecoveryCanContinue(recovery);
  const stop = () => settleSourceFallbackTerminal(idx, token, SOURCE_FALLBACK_TIME_LIMIT_TEXT, skipOpts);
  if (!inTime()) return stop();
  if (!providers.length) {
    return skipFailedQueueItem(idx, token, '当前歌曲不可播放，且没有其它已登录、已授权的音乐平台可接管。', skipOpts);
  }
  const service = playbackProviderLabel(song);
  if (!opts.startupAutoplay) {
    const titles = providers.map(sourceFallbackProviderTitle).join('、');
    showSourceFallbackNotice('正在自动换源', `${service} 当前不可播，正在检查 ${titles} 的同名同歌手版本。`);
  }

  // Queue edits may move the item while this waits for a service, or take it out.
  const stillWanted = () => {
    idx = currentQueueIndexOf(song);
    return token === trackSwitchToken && idx >= 0;
  };
  for (const provider of providers) {
    if (!beginSourceFallbackProviderAttempt(recovery, song, provider)) {
      if (!inTime()) return stop();
      continue;
    }
    let putBack = () => {};
    try {
      const candidate = await searchAlternatePlatformSong(song, provider, recovery);
      if (!stillWanted()) return false;
      if (!inTime()) return stop();
      if (!candidate) continue;
      const stream = await awaitSourceFallbackBudget(resolveAlbumGaplessPlaybackData(candidate), recovery);
      if (!stillWanted()) return false;
      if (stream === sourceFallbackBudgetTimeoutResult || !inTime()) return stop();
      if (!stream?.url) continue;

      const replaced = playQueue[idx];
      putBack = () => {
        restoreSourceFallbackQueueItem(currentQueueIndexOf(candidate), replaced, candidate, token);
        idx = currentQueueIndexOf(song);
      };
      candidate.autoFallbackFrom = songProviderKey(song);
      keepAlbumPlace(candidate, song);
      playQueue[idx] = hydrateCustomCover(candidate);
      showQueueEditOfFallback('source-fallback-provisional');
      const start = playQueueAt(idx, {
        fallbackDepth: 1,
        startupAutoplay: opts.startupAutoplay,
        preserveHomeState: opts.preserveHomeState,
        suppressPlayFailureNotice: true,
        preResolvedPlaybackData: stream,
        fallbackOriginalSong: replaced,
        fallbackCandidateSong: candidate,
        sourceFallbackRecovery: recovery,
        qqQualityTried: ['hires', 'lossless', 'exhigh', 'standard'],
        resumeAt: newestStartSeconds || opts.resumeAt, // a seek may have moved it meanwhile
      });
      token = trackSwitchToken;
      const plays = await start;
      // The candidate's start may itself have started again, for another copy: only a start of the user's own cancels.
      if (recovery.cancelled) return false;
      token = trackSwitchToken;
      if (plays === true) {
        completeSourceFallbackRecovery(recovery);
        if (!opts.startupAutoplay) {
          const title = sourceFallbackProviderTitle(provider);
          showSourceFallbackNotice('已自动切换音源', `${song.name || '当前歌曲'} 已从 ${service} 切到 ${title}。`);
        }
        return true;
      }
      putBack();
      if (!inTime()) return stop();
    } catch (error) {
      if (token !== trackSwitchToken) return false;
      putBack();
      if (!inTime()) return stop();
      console.warn('[SourceFallback]', provider, (error as Error)?.message);
    }
  }
  if (!stillWanted()) return false;
  return skipFailedQueueItem(idx, token, '没有找到可播放的已登录平台版本，正在播放下一首。', skipOpts);
}

/** Where the song is in the queue while it's the current item, else -1. */
function currentQueueIndexOf(song: Song): number {
  return playQueue[currentIdx] && queueItemKey(playQueue[currentIdx]) === queueItemKey(song) ? currentIdx : -1;
}

function showQueueEditOfFallback(label: string): void {
  safeRenderQueuePanel(label, { scrollCurrent: miniQueueOpen });
  safeShelfRebuild(label);
}

/** Puts the song back whose place another service's copy had taken. */
function restoreSourceFallbackQueueItem(
  idx: number,
  replaced: Song | null | undefined,
  candidate: Song | null | undefined,
  expectedToken?: number,
): boolean {
  if (!replaced || !candidate || !playQueue[idx] || idx !== currentIdx) return false;
  if (expectedToken != null && expectedToken !== trackSwitchToken) return false;
  if (queueItemKey(playQueue[idx]) !== queueItemKey(candidate)) return false;
  playQueue[idx] = hydrateCustomCover(replaced);
  showTrackNames(replaced);
  showQueueEditOfFallback('source-fallback-rollback');
  return true;
}

/** Goes on to the next item that may play. True when one does. */
async function skipFailedQueueItem(
  idx: number,
  token: number,
  message?: string,
  opts: QueueSkipOptions = {},
): Promise<boolean> {
  if (token !== trackSwitchToken) return false;
  const song = playQueue[idx];
  const recovery = ensureSourceFallbackRecovery(opts, song, idx, token);
  if (!recovery) return false;
  const stopOpts = { ...opts, sourceFallbackRecovery: recovery };
  const stop = (text?: string) => settleSourceFallbackTerminal(idx, token, text, stopOpts);
  if (!sourceFallbackRecoveryCanContinue(recovery)) return stop(SOURCE_FALLBACK_TIME_LIMIT_TEXT);

  hideLoading();
  markQueueItemPlaybackFailed(idx, recovery);
  if (song) recovery.visitedSongKeys.add(sourceFallbackRecoveryContentKey(song));
  if (playQueue.length <= 1) return stop('当前歌曲不可播放，队列里没有其他歌曲。');
  const failureLimit = Math.min(MAX_RECENT_AUTO_QUEUE_FAILURES, playQueue.length);
  if (recentQueuePlaybackFailureCount(recovery) >= failureLimit) return stop();
  if (recovery.queueAdvances >= SOURCE_FALLBACK_MAX_QUEUE_ADVANCES) {
    return stop('已停止自动切换，避免无可用音源时反复扫描整条队列。');
  }
  const next = nextUnblockedQueueIndex(idx, recovery);
  if (next < 0) return stop('已尝试绕开受限歌曲，当前队列没有新的可播放项。');

  if (!opts.silent) {
    showSourceFallbackNotice('已跳过受限歌曲', message || '未找到同名同歌手的另一个平台版本，正在播放下一首。');
  }
  recovery.queueAdvances++;
  recovery.visitedSongKeys.add(sourceFallbackRecoveryContentKey(playQueue[next]));
  const plays = await playQueueAt(next, {
    ...withoutPreparedStream(sourceFallbackQueuePlaybackOptions(opts.playbackOpts, recovery)),
    skipShuffleOrder: true,
    // These spoke of the failed item.
    resumeAt: undefined,
    autoRepeat: false,
    qualitySwitch: false,
    qualityOverride: undefined,
    qqQualityTried: undefined,
    neteaseSourceMatchRetryDepth: 0,
    resumeRecovery: false,
  });
  if (plays === true) {
    completeSourceFallbackRecovery(recovery);
    return true;
  }
  if (sourceFallbackRecoveryIdentityActive(recovery) && !sourceFallbackRecoveryCanContinue(recovery)) {
    settleSourceFallbackTerminal(currentIdx, trackSwitchToken, SOURCE_FALLBACK_TIME_LIMIT_TEXT, stopOpts);
  }
  return false;
}

// ---- Giving up ----

/** Stops playback with an empty element and says why, if the item is still the current one. Always false. */
function settleSourceFallbackTerminal(
  idx: number,
  token: number,
  message?: string,
  opts?: QueueSkipOptions | null,
): false {
  if (token !== trackSwitchToken || idx !== currentIdx) return false;
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  if (recovery) {
    if (!sourceFallbackRecoveryIdentityActive(recovery)) return false;
    recovery.terminal = true;
    recovery.terminalAt = Date.now();
    activeSourceFallbackRecovery = null;
  }
  playToggleBusy = false;
  markQueueItemPlaybackFailed(idx, recovery);

  clearAlbumGaplessPreload('source-fallback-terminal');
  resetTamskethAutoMix('source-fallback-terminal');
  clearPlaybackResumeWatchdogs();
  playbackResumeRecovery.serial++;
  playbackResumeRecovery.pending = false;
  audioFadeSerial++;
  clearAudioFadeTimers();
  if (audio) {
    audio.onended = null;
    emptyMediaElement(audio);
    audio.__vorlaneQueueItemKey = undefined;
    audio.__vorlaneTrackSwitchToken = undefined;
  }
  syncPlaybackStateFromAudioEvent('source-fallback-terminal');
  if (!opts?.silent) {
    showSourceFallbackNotice(
      '当前没有可用音源',
      message || '当前歌曲不可播放，并且没有其它已登录、已授权的音源可接管。',
    );
  }
  return false;
}

/** Ends a recovery whose time ran out during one of its starts. */
function settleExpiredSourceFallbackPlayback(
  idx: number,
  token: number,
  opts: PlayQueueOptions,
  message = SOURCE_FALLBACK_TIME_LIMIT_TEXT,
): false {
  if (!sourceFallbackRecoveryIdentityActive(sourceFallbackRecoveryFromOptions(opts))) return false;
  restoreSourceFallbackQueueItem(idx, opts.fallbackOriginalSong, opts.fallbackCandidateSong, token);
  return settleSourceFallbackTerminal(
    currentIdx,
    trackSwitchToken,
    message,
    sourceFallbackRecoveryFailureOptions(opts),
  );
}

/** Explains a refusal that no fallback takes care of, and opens the login where that helps, else the other services. */
function handlePlaybackUnavailable(song: Song, data?: SongUrlReply | null): void {
  hideLoading();
  forcePlaybackControlsInteractive();
  const needsLogin = playbackRefusal(song, data) === 'login_required';
  if (needsLogin && isLoginLeftToDesktop(songProviderKey(song))) {
    showSourceFallbackNotice(
      `${playbackProviderLabel(song)}只能在桌面版登录`,
      '这首歌在手机上听不了，可以换一个平台版本。',
    );
    offerOtherSources(song);
    return;
  }
  const { title, body, toast } = playbackRestrictionNotice(song, data);
  showToast(toast);
  showSourceFallbackNotice(title, body);
  if (!needsLogin) return;
  setTimeout(() => {
    if (document.getElementById('login-modal')?.classList.contains('show')) return;
    openProviderLogin(songProviderKey(song));
  }, REFUSAL_LOGIN_DELAY_MS);
}

// ---- Marks of failed queue items ----

function markQueueItemPlaybackFailed(idx: number, recovery?: SourceFallbackRecovery | null): void {
  const song = playQueue[idx];
  if (!song) return;
  song._lastPlaybackFailAt = Date.now();
  song._lastPlaybackFailRecoveryId = recovery?.id ?? '';
}

function isQueueItemRecentlyPlaybackFailed(idx: number): boolean {
  return hasRecentPlaybackFailure(playQueue[idx]);
}

function hasRecentPlaybackFailure(song?: Song | null, recovery?: SourceFallbackRecovery | null): boolean {
  if (!song?._lastPlaybackFailAt || timeSince(song._lastPlaybackFailAt) >= RECENT_PLAYBACK_FAILURE_MS) return false;
  return !recovery || song._lastPlaybackFailRecoveryId === recovery.id;
}

function recentQueuePlaybackFailureCount(recovery?: SourceFallbackRecovery | null): number {
  const failed = playQueue.filter(song => hasRecentPlaybackFailure(song, recovery));
  return Math.min(failed.length, MAX_RECENT_AUTO_QUEUE_FAILURES);
}

/** The next item, round to the one before `idx`, that neither failed a moment ago nor was tried by the recovery. */
function nextUnblockedQueueIndex(idx: number, recovery?: SourceFallbackRecovery | null): number {
  for (let step = 1; step < playQueue.length; step++) {
    const next = (idx + step) % playQueue.length;
    const song = playQueue[next];
    if (recovery?.visitedSongKeys.has(sourceFallbackRecoveryContentKey(song))) continue;
    if (!hasRecentPlaybackFailure(song, recovery)) return next;
  }
  return -1;
}

// ---- QQ Music at a lower quality ----

/** Starts the track again one level down after its stream wouldn't start. True when that plays. */
async function retryQQPlaybackWithCompatibleQuality(
  song: Song,
  idx: number,
  token: number,
  opts: PlayQueueOptions,
  data: SongUrlReply | null | undefined,
  requestedQuality: string,
): Promise<boolean> {
  const needsLogin = playbackRefusal(song, data) === 'login_required';
  if (needsLogin || playbackRestrictionMissingPlaybackKey(data) || token !== trackSwitchToken) return false;
  const tried = [...(opts.qqQualityTried ?? []), requestedQuality, data?.level].map(normalizePlaybackQuality);
  const quality = qqPlaybackRetryQualities(requestedQuality, data?.level).find(level => !tried.includes(level));
  if (!quality) return false;
  markPlaybackQualityRuntimeCap(song, 'qq', quality, 'qq-url-unavailable');
  if (!opts.startupAutoplay) {
    showSourceFallbackNotice('QQ 音质自动兼容', `当前音质启动失败，正在切到 ${playbackQualityLabel(quality, 'qq')}。`);
  }
  const startupResumeAt = opts.startupAutoplay && pendingPlaybackResumeAt > 0 ? pendingPlaybackResumeAt : undefined;
  const plays = await playQueueAt(idx, {
    ...withoutPreparedStream(opts),
    qualityOverride: quality,
    qqQualityTried: [...new Set(tried)],
    resumeAt: opts.resumeAt ?? startupResumeAt,
  });
  return plays === true;
}

function qqPlaybackRetryQualities(requestedQuality?: string, replyLevel?: string): string[] {
  const requested = normalizePlaybackQualityForProvider(requestedQuality || getProviderPlaybackQuality('qq'), 'qq');
  const levels = [requested, String(replyLevel ?? '').toLowerCase()];
  const ladder = ['exhigh', 'standard'];
  if (levels.includes('hires') || levels.includes('lossless')) return ladder.filter(level => level !== requested);
  return levels.includes('exhigh') && requested !== 'standard' ? ['standard'] : [];
}
