// The second half of a local file's start. It asks nothing of the backend and has no fallback.

/** True when the file plays. */
async function playLocalQueueSong(
  song: Song | null | undefined,
  idx: number,
  token: number,
  firstVisualPlay: boolean,
  opts: PlayQueueOptions = {},
  restoredAt = 0,
): Promise<boolean> {
  if (!song?.localUrl) {
    showToast('本地文件已失效，请重新导入后继续');
    forcePlaybackControlsInteractive();
    return false;
  }
  const start: PlaybackInvocation = { song, idx, token };
  const { localUrl } = song;
  const isCurrentFile = () => token === trackSwitchToken && currentLocalSong?.localKey === song.localKey;
  currentLocalSong = playQueue[idx] = song;
  updateCustomCoverButton();

  const media = prepareAudioForNewSource('local-track-switch');
  await applyAudioOutputDevice(media);
  if (!playbackInvocationStillCurrent(start, media)) {
    disposeStalePlaybackInvocationMedia(media);
    return false;
  }
  media.src = localUrl;
  claimMediaForStart(start, media);
  resetLyricGlow();
  // A first file dropped on a page that hasn't shown its scene yet has to bring the light itself.
  if (!uniforms.uAlpha.value) tweenParticleAlpha(0, 1, 220);
  media.onloadedmetadata = () => {
    if (!isCurrentFile()) return;
    song.duration = Number.isFinite(media.duration) ? media.duration : 0;
    if (lyricSourceMode === 'custom') applyCustomLyricState(song, true);
    safeRenderQueuePanel('local-metadata', { scrollCurrent: miniQueueOpen });
  };
  scheduleAudioResumePosition(media, opts.resumeAt ?? restoredAt, token);
  if (restoredAt > 0) pendingPlaybackResumeAt = 0;

  currentBeatMap = null;
  beatMapNextIdx = 0;
  resetAudioVisualState();
  resetBeatCameraSync(0);
  cancelBeatAnalysisTimer();
  beatMapToken++;
  setDjModeActive(false);

  media.autoplay = true;
  const sounds = await playAudio({
    manual: opts.manual,
    silent: opts.startupAutoplay || !opts.manual,
    startupAutoplay: opts.startupAutoplay,
    trackSwitch: true,
    resumeRecovery: opts.resumeRecovery,
  });
  if (!playedStartStillCurrent(start, media, sounds)) return false;
  forcePlaybackControlsInteractive();
  if (!sounds) {
    if (opts.startupAutoplay) return false;
    tellPlayFailure(opts, () => {
      if (opts.manual) showToast('播放启动失败，请重新选择本地音乐');
      else showSourceFallbackNotice('本地音乐已载入', '点击播放器中间的播放按钮继续播放。');
    });
    return false;
  }

  beginListenSession(song, null);
  showTitleLineAsLyrics();
  safeRenderQueuePanel('play-local-queue', { scrollCurrent: miniQueueOpen });
  scheduleShelfRebuild('play-local-queue', true);
  scheduleAlbumGaplessPreloadForCurrent(token, 'local-started');
  setTimeout(
    () => {
      if (isCurrentFile()) prepareLocalBeatAnalysis(song, localUrl);
    },
    firstVisualPlay ? 680 : 520,
  );
  return true;
}
