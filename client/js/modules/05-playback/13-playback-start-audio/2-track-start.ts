// The one way in which a track starts. A start takes over the current item, the screen, the lyrics and the cover, then
// goes on with the song's stream or file. It's never cancelled, only overtaken: a newer start raises `trackSwitchToken`,
// and an older one finds out after its next wait and leaves everything as it is.

interface PlayQueueOptions {
  /** The user asked for this very track: if it won't sound, tell them instead of playing another. */
  manual?: boolean;
  /** Where a local file that can't be read makes way for another: 1 on, -1 back. A manual start stays with its file. */
  passesUnreadable?: 1 | -1;
  /** Start-up playback: no notices. */
  startupAutoplay?: boolean;
  /** Seconds. Without one, the position restored at start-up may apply. */
  resumeAt?: number | null;
  /** The same track at another quality: lyrics, cover and beats stay. */
  qualitySwitch?: boolean;
  qualityOverride?: string;
  preserveHomeState?: boolean;
  context?: PlaybackContext | null;
  /** The caller tells a failure, with `tellUntoldPlayFailure` or in words of its own. */
  suppressPlayFailureNotice?: boolean;
  autoRepeat?: boolean;
  skipShuffleOrder?: boolean;
  /** A restart by stall recovery. */
  resumeRecovery?: boolean;
  /** False starts at full volume. */
  fade?: boolean;

  // Set by the fallback for the starts that it makes. The depth is 1 inside another service's copy.
  fallbackDepth?: number;
  sourceFallbackRecovery?: SourceFallbackRecovery | null;
  fallbackOriginalSong?: Song | null;
  fallbackCandidateSong?: Song | null;
  qqQualityTried?: string[];
  neteaseSourceMatchRetryDepth?: number;
  /** Used instead of a new request. */
  preResolvedPlaybackData?: SongUrlReply | null;

  // A hand-over: the element is loaded, and when mixed already audible. Needs the first, the element and the reply.
  albumGaplessHandoff?: boolean;
  albumGaplessMixed?: boolean;
  preloadedAudio?: HTMLAudioElement | null;
  preloadedData?: SongUrlReply | null;
  preloadedProxyAudioUrl?: string;
  /** The element comes from automix. */
  tamskethAutoMix?: boolean;

  // Labels that callers add for the log.
  albumGaplessReleaseReason?: string;
  sourceSwitch?: boolean;
}

interface HTMLMediaElement {
  /** The token whose end automix has taken care of. */
  __vorlaneTamskethEndedRecoveryToken?: number;
}

/** What a start is known by after a wait. */
interface PlaybackInvocation {
  song: Song;
  idx: number;
  token: number;
}

interface TrackStart extends PlaybackInvocation {
  opts: PlayQueueOptions;
  /** For the log. */
  phase: string;
  handoff: boolean;
  mixed: boolean;
  firstVisualPlay: boolean;
  sameAlbumCover: boolean;
  /** The position restored at start-up, when it's this song's. */
  restoredAt: number;
  beatKey: string;
  isPodcast: boolean;
  lyricsRequested: boolean;
}

// What the newest start would have told of its failure, had its caller not kept it quiet.
var untoldPlayFailure: (() => void) | null = null;
// The song of the newest start, whose cover the scene shows. Callers may have moved `currentIdx` on already.
var newestStartedSong: Song | null = null;
/** Where the newest start begins. A seek moves it while the track is on its way. */
var newestStartSeconds = 0;
/** The newest start until it's settled, by sound, a pause or a failure. */
var unsettledStartToken = -1;

/** Starts a queue item. True only when its sound started, or that of what was started in its place. */
async function playQueueAt(idx: number, opts: PlayQueueOptions = {}): Promise<boolean | undefined> {
  if (!beginSourceFallbackPlaybackInvocation(opts) || !playQueue[idx]) return false;
  wakeAudioContext();
  ensurePlaylistQueueHydratedAhead(idx);
  const keepsOrder = opts.skipShuffleOrder || opts.autoRepeat || opts.qualitySwitch || opts.resumeRecovery;
  if (playMode === 'shuffle' && !keepsOrder && !opts.fallbackDepth) {
    idx = reorderQueueForShufflePlaybackOrder(idx, {
      reason: 'shuffle-play-queue-at',
      renderPanel: false,
      rebuildShelf: false,
      persistSnapshot: false,
    });
  }
  startupRestoreHomePending = false;
  if (opts.qualitySwitch) markRenderInteraction('quality-switch', 520);
  else markRenderInteraction('track-switch', 1500);

  const handoff = !!(opts.albumGaplessHandoff && opts.preloadedAudio && opts.preloadedData);
  const start: TrackStart = {
    song: playQueue[idx],
    idx,
    token: 0,
    opts,
    phase: 'start',
    handoff,
    mixed: handoff && !!opts.albumGaplessMixed,
    firstVisualPlay: !firstPlayDone,
    sameAlbumCover: false,
    restoredAt: 0,
    beatKey: '',
    isPodcast: false,
    lyricsRequested: false,
  };
  try {
    leavePreviousTrack(start);
    unsettledStartToken = start.token;
    showStartedTrack(start);
    startTrackLyrics(start);
    startTrackCover(start);
    safePlaybackStep('trial-banner-reset', hideTrialBanner);
    if (isLocalSong(start.song)) {
      markPlayPhase(start, 'local-audio');
      const { song, token, firstVisualPlay, restoredAt } = start;
      const plays = await playLocalQueueSong(song, start.idx, token, firstVisualPlay, opts, restoredAt);
      if (plays) completeSourceFallbackRecovery(sourceFallbackRecoveryFromOptions(opts));
      return plays;
    }
    revealSceneForTrack(start);
    try {
      return await playTrackStream(start);
    } catch (error) {
      // Start-up playback tries again by itself.
      const isStartup = sourceFallbackRecoveryFromOptions(opts)?.silent ?? opts.startupAutoplay;
      if (!isStartup && (await waitForLostBackend(() => trackStartStillCurrent(start)))) {
        // From the beginning, since its words and cover are missing, too. A recovery has run out of time meanwhile.
        // The listener may have moved the start, too.
        const resumeAt = newestStartSeconds === start.restoredAt ? opts.resumeAt : newestStartSeconds;
        return await playQueueAt(start.idx, { ...opts, resumeAt, sourceFallbackRecovery: null });
      }
      return await settleFailedStart(start, error, 'Play failed:', '当前歌曲加载失败，正在尝试队列里的下一首。');
    }
  } catch (error) {
    return await settleFailedStart(start, error, 'Play setup failed:', '当前歌曲切换失败，正在尝试队列里的下一首。');
  } finally {
    if (unsettledStartToken === start.token) unsettledStartToken = -1;
  }
}

/**
 * Whether lyrics or a cover asked for under the token are this track's. A change of quality starts the track anew, and
 * what was on its way still belongs to it.
 */
function isTokenOfCurrentTrack(token: number): boolean {
  const { first, last } = currentTrackTokens;
  return token === trackSwitchToken || (last === trackSwitchToken && token >= first && token < last);
}

function markPlayPhase(start: TrackStart, phase: string): void {
  start.phase = phase;
}

/** Whether the start is still the newest, its song the current item and the element the one that plays. */
function playbackInvocationStillCurrent(start: PlaybackInvocation, media: HTMLMediaElement | null): boolean {
  return !!media && audio === media && trackStartStillCurrent(start);
}

/** The same after the play attempt, whose sound may come from a fresh element that the audio graph needed. */
function playedStartStillCurrent(start: PlaybackInvocation, media: HTMLMediaElement, sounds: boolean): boolean {
  return playbackInvocationStillCurrent(start, sounds ? audio : media);
}

/** Follows the song to where queue edits have moved it. */
function trackStartStillCurrent(start: PlaybackInvocation): boolean {
  if (start.token !== trackSwitchToken || currentQueueIndexOf(start.song) < 0) return false;
  start.idx = currentIdx;
  return true;
}

/** The element may be the current one again, wired by a newer start: then it's left alone. */
function disposeStalePlaybackInvocationMedia(media: HTMLMediaElement | null): void {
  if (media && media !== audio) emptyMediaElement(media);
}

// ---- The switch ----

/** Makes the item the current one and ends what belonged to the previous track. Takes the start's token. */
function leavePreviousTrack(start: TrackStart): void {
  const { opts } = start;
  markPlayPhase(start, 'session-finalize');
  safePlaybackStep('session-finalize', () => finalizeListenSession(false));
  homeForcedOpen = false;
  if (!opts.preserveHomeState) homeSuppressed = false;
  currentIdx = start.idx;
  trackSwitchToken++;
  currentTrackTokens.last = trackSwitchToken;
  if (!opts.qualitySwitch) {
    currentTrackTokens.first = trackSwitchToken;
    trackRequests.abort();
    trackRequests = new AbortController();
  }
  untoldPlayFailure = null;

  markPlayPhase(start, 'cancel-previous-track');
  cancelBeatAnalysisTimer();
  cancelBeatPrefetchTimer();
  hideBeatChip();
  const keepsMix = !!opts.tamskethAutoMix;
  resetTamskethAutoMix(keepsMix ? 'tamsketh-handoff' : 'track-switch', {
    preservePreparedAudio: keepsMix,
    preserveExecution: keepsMix,
  });
  if (!start.handoff) clearAlbumGaplessPreload('track-switch');
  // A seek that is still loading would go on showing its position, unless the same track starts again there.
  if (!opts.resumeRecovery && !opts.qualitySwitch) {
    endProgressDrag(null, false);
    clearProgressPreviewHold();
  }
  if (localBeatAnalysis.active) cancelLocalBeatAnalysis();
  closeAnimatedModal(document.getElementById('local-beat-modal'));
  beatMapToken++;
  start.token = trackSwitchToken;
}

function showStartedTrack(start: TrackStart): void {
  const { song, opts } = start;
  markPlayPhase(start, 'track-setup');
  safePlaybackStep('hydrate-song', () => hydrateCustomCover(song));
  start.sameAlbumCover = !!newestStartedSong && albumGaplessSameAlbumCover(newestStartedSong, song);
  newestStartedSong = song;
  songOutOfQueue = null;

  start.restoredAt = restoredPositionForStart(start);
  newestStartSeconds = opts.resumeAt ?? start.restoredAt;
  if (start.restoredAt > 0) requestStageLyricRestoreWarmup(start.restoredAt, start.token, 'startup-restore');
  activeRadioContext = opts.context ?? song.radioContext ?? null;
  safeRenderQueuePanel('play-queue-at-switch', { scrollCurrent: miniQueueOpen });
  safePlaybackStep('shelf-preview-suppress', () => suppressShelfPreviewForPlaybackSwitch());

  if (start.handoff) {
    playToggleBusy = false;
    forcePlaybackControlsInteractive();
  } else {
    pauseCurrentAudioForTrackSwitch();
  }

  start.beatKey = safePlaybackStep('beatmap-key', () => beatMapSongKey(song)) ?? '';
  start.isPodcast = safePlaybackStep('podcast-mode', () => isPodcastSong(song)) ?? false;
  safePlaybackStep('dj-mode', () => setDjModeActive(start.isPodcast, song));
  safePlaybackStep('visual-switch', switchPlaybackVisualToNadri);
  currentLocalSong = null;

  safePlaybackStep('cover-button', updateCustomCoverButton);
  safePlaybackStep('like-buttons', () => updateLikeButtons(song));
  safePlaybackStep('like-status', () => syncLikeStatusForSong(song));
  if (!opts.qualitySwitch) safePlaybackStep('cinema-track-profile', () => resetCinemaTrackProfile(song));
  if (!opts.preserveHomeState) safePlaybackStep('empty-home', () => updateEmptyHomeVisibility());
  else if (emptyHomeActive) safePlaybackStep('home-dashboard', renderHomeDashboard); // it names the song and the next
  safePlaybackStep('track-ui', () => {
    document.getElementById('hint')!.hidden = true;
    showTrackNames(song);
    document.getElementById('thumb-wrap')!.classList.add('visible');
  });
}

/** The position at which the player was left, for the song that played then. */
function restoredPositionForStart({ song, opts }: TrackStart): number {
  const restored = restoredLastPlaybackSnapshot?.current;
  if (!restored || opts.resumeAt != null || opts.autoRepeat || opts.qualitySwitch) return 0;
  return queueItemKey(song) === queueItemKey(restored) ? Math.max(0, pendingPlaybackResumeAt) : 0;
}

/** In the small cover card and in the control bar. */
function showTrackNames(song: Song): void {
  document.getElementById('thumb-title')!.textContent = song.name || song.title || '';
  document.getElementById('thumb-artist')!.textContent = song.artist || '';
  updateControlTrackInfo(song);
}

// ---- Lyrics and cover ----

function startTrackLyrics(start: TrackStart): void {
  const { song, token, opts } = start;
  markPlayPhase(start, 'lyric-prep');
  safePlaybackStep('lyric-prep', () => {
    if (opts.qualitySwitch) {
      cancelPendingTrackFallbackLyrics();
      markStageLyricsPlaybackResume('quality-switch-preserve-lyrics');
      applyPreferredLyricsForCurrent(true);
    } else {
      resetLyricsForTrackSwitch();
      startTrackLyricFetch(start);
      scheduleTrackSwitchFallbackLyrics(song, token, 1500);
    }
  });
}

/** Asks for the words alongside the stream. False when there is nothing to ask for, or it's been done. */
function startTrackLyricFetch(start: TrackStart): boolean {
  const { song, token } = start;
  if (start.lyricsRequested || song.type === 'podcast' || isLocalSong(song)) return false;
  start.lyricsRequested = true;
  setTimeout(() => {
    if (token === trackSwitchToken) fetchLyric(song, token);
  }, 0);
  return true;
}

/** The title stands in for the words of podcasts and local files. */
function showTitleLineAsLyrics(): void {
  cancelPendingTrackFallbackLyrics();
  safePlaybackStep('title-line-lyrics', () => {
    setOriginalLyricsState(withLyricFallback([]), false, 'fallback');
    applyPreferredLyricsForCurrent(true);
  });
}

function startTrackCover(start: TrackStart): void {
  const { song, firstVisualPlay, sameAlbumCover } = start;
  if (start.opts.qualitySwitch) return;
  markPlayPhase(start, 'cover-load');
  safePlaybackStep('cover-load', () => {
    const opts: CoverApplyOptions = {
      trackToken: start.token,
      deferHeavy: true,
      delay: firstVisualPlay ? 320 : sameAlbumCover ? 80 : 520,
      timeout: firstVisualPlay ? 1300 : 1700,
      seamlessTrackSwitch: !firstVisualPlay,
      noCoverTransition: sameAlbumCover,
      colorMixDuration: sameAlbumCover ? 1 : undefined,
    };
    const customCover = getCustomCoverForSong(song);
    if (customCover) applyCoverDataUrl(customCover, opts);
    else loadCoverFromUrl(coverUrlWithSize(song.cover, 400), opts);
  });
}

function resetLyricGlow(): void {
  lyricSunEnergy = lyricSunTarget = lyricSunHold = lyricSunAvg = 0;
  lyricSunPeak = 0.55;
}

// ---- The media element ----

/** Leaves the current element (the first time, a new one) silent, wired and ready for a new source. */
function prepareAudioForNewSource(label: string): HTMLAudioElement {
  if (audio) {
    audioFadeSerial++;
    clearAudioFadeTimers();
    audio.pause();
  } else {
    audio = takeSpareDeck();
  }
  const media = rewireAudioForSource(label);
  applyVolumeToAudio();
  return media;
}

/** The graph's reset may replace `audio`, so the element is taken afterwards. */
function rewireAudioForSource(label: string): HTMLAudioElement {
  resetPlaybackAudioGraphForSourceSwitch(label);
  const media = audio!;
  media.preload = 'auto';
  bindPlaybackProgressEvents(media);
  return media;
}

/** Marks the element as this start's. */
function claimMediaForStart(start: PlaybackInvocation, media: HTMLMediaElement): void {
  media.__vorlaneQueueItemKey = queueItemKey(start.song);
  media.__vorlaneTrackSwitchToken = start.token;
  updatePlaybackProgressUi();
  media.onended = () => continueAfterTrackEnd(media, start.token);
}

function continueAfterTrackEnd(media: HTMLMediaElement, token: number): void {
  if (token !== trackSwitchToken || media.__vorlaneTamskethEndedRecoveryToken === token) return;
  if (tamskethAutoMixExecuting) {
    noteTamskethAutoMixOutgoingEnded(media, token, currentIdx);
    return;
  }
  finalizeListenSession(true);
  if (!playQueue.length) {
    // The queue was cleared while the track played. Its events no longer count as the current item's.
    syncPlaybackStateFromAudioEvent('ended');
    return;
  }
  media.__vorlaneTamskethEndedRecoveryToken = token; // a transition given up just now mustn't advance once more
  if (playAlbumGaplessNextOnEnded(token)) return;
  setTimeout(() => {
    if (playMode !== 'single') return nextTrack();
    const opts = { autoRepeat: true, preserveHomeState: true, suppressPlayFailureNotice: true };
    playQueueAt(currentIdx, opts).then(tellUntoldPlayFailure);
  }, 0);
}

// ---- Failure ----

/** After an error: the next item where that helps, else the reason in words. */
async function settleFailedStart(
  start: TrackStart,
  error: unknown,
  label: string,
  skipMessage: string,
): Promise<boolean | undefined> {
  const { token, opts } = start;
  // What the screen shows belongs to a newer start, which has also called this one's requests off.
  if (token && token !== trackSwitchToken) return;
  console.error(label, start.phase, error);
  hideLoading();
  forcePlaybackControlsInteractive();
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  if (recovery ? opts.fallbackDepth : opts.startupAutoplay) return false;
  const maySkip = token && !opts.manual && !isPlaybackRecursionError(error);
  if (maySkip && (recovery || playQueue.length > 1)) {
    const skipOpts = sourceFallbackRecoveryFailureOptions(opts) ?? { playbackOpts: opts };
    return skipFailedQueueItem(start.idx, token, skipMessage, skipOpts);
  }
  const text = playbackFailureToastText(error);
  tellPlayFailure(opts, () => {
    showToast(text);
    showSourceFallbackNotice('播放失败', text);
  });
  return false;
}

function tellPlayFailure(opts: PlayQueueOptions, tell: () => void): void {
  if (opts.suppressPlayFailureNotice) untoldPlayFailure = tell;
  else tell();
}

/** For the last caller of a quiet start: music never ends without a word. */
function tellUntoldPlayFailure(): void {
  untoldPlayFailure?.();
  untoldPlayFailure = null;
}
