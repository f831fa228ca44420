// The second half of a local file's start, which asks nothing of the backend, and what becomes of a file that can't be
// read.

const NAMED_FILES = 3;
const LOST_FILE_TEXT = '本地文件已失效，请重新导入后继续';

/** Each is named once, however often the queue comes round to it. */
var namedUnreadableFiles = new WeakSet<Song>();
/** The start whose file has broken off. */
var lostFileToken = 0;

/** True when the file plays, or what was started in its place. */
async function playLocalQueueSong(
  song: Song | null | undefined,
  idx: number,
  token: number,
  firstVisualPlay: boolean,
  opts: PlayQueueOptions = {},
  restoredAt = 0,
): Promise<boolean> {
  if (!song?.localUrl) {
    forcePlaybackControlsInteractive();
    if (song) return passUnreadableFile({ song, idx, token }, opts);
    showToast(LOST_FILE_TEXT);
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
  scheduleQueueBeatPrefetch(start.idx);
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
    if (audio?.error) return passUnreadableFile(start, opts);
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
  // What starts by itself leaves the home screen as it is.
  const wasChosen = opts.manual || !opts.preserveHomeState;
  setTimeout(
    () => {
      if (isCurrentFile()) prepareLocalBeatAnalysis(song, localUrl, wasChosen);
    },
    firstVisualPlay ? 680 : 520,
  );
  return true;
}

/**
 * Names a file that is damaged, empty or gone, and plays the next item that can be read, each being tried once. A file
 * that the user chose keeps its place.
 */
async function passUnreadableFile(start: PlaybackInvocation, opts: PlayQueueOptions): Promise<boolean> {
  markQueueItemPlaybackFailed(start.idx);
  const unreadable = [start.song];
  let next: Song | undefined;
  for (const song of itemsToTryInstead(start.idx, opts)) {
    const readable = !isLocalSong(song) || (!!song.localUrl && (await isMediaReadable(song.localUrl)));
    if (!trackStartStillCurrent(start)) return false;
    if (readable) {
      next = song;
      break;
    }
    unreadable.push(song);
  }

  const idx = next ? playQueue.indexOf(next) : -1;
  if (idx >= 0) {
    const unnamed = unreadable.filter(song => !namedUnreadableFiles.has(song));
    if (unnamed.length && !opts.startupAutoplay) nameUnreadableFiles('已跳过无法读取的本地文件', unnamed);
    const onward = { ...opts, resumeAt: undefined, autoRepeat: false, skipShuffleOrder: true };
    return !!(await playQueueAt(idx, onward));
  }
  if (opts.startupAutoplay) return false;
  tellPlayFailure(opts, () => {
    showToast(start.song.localUrl ? '播放启动失败，请重新选择本地音乐' : LOST_FILE_TEXT);
    nameUnreadableFiles('无法读取本地文件', unreadable);
  });
  return false;
}

/** The rest of the queue in the order in which the listener would come to it; nothing for a file that they chose. */
function itemsToTryInstead(idx: number, { manual, passesUnreadable }: PlayQueueOptions): Song[] {
  const direction = passesUnreadable ?? (manual ? 0 : 1);
  if (!direction) return [];
  const others = [...playQueue.slice(idx + 1), ...playQueue.slice(0, idx)];
  if (direction < 0) others.reverse();
  return others.filter(song => !hasRecentPlaybackFailure(song));
}

function nameUnreadableFiles(title: string, songs: Song[]): void {
  for (const song of songs) namedUnreadableFiles.add(song);
  const names = songs.slice(0, NAMED_FILES).map(song => `“${song.name}”`);
  const rest = songs.length > NAMED_FILES ? ` 等 ${songs.length} 个文件` : '';
  showSourceFallbackNotice(title, `${names.join('、')}${rest}可能已损坏、为空或被移走，请重新导入。`);
}

/**
 * Goes on when a file breaks off: damaged further in, or moved while it played, for whose rest the element only waits.
 * While it's paused, the next press of play finds out.
 */
async function leaveLostFile(media: HTMLAudioElement, song: Song): Promise<void> {
  const start: PlaybackInvocation = { song, idx: currentIdx, token: trackSwitchToken };
  if (!media.error && (await isMediaReadable(song.localUrl!))) return;
  if (!trackStartStillCurrent(start) || lostFileToken === start.token) return;
  if (media.paused && !progressDragState.resumeAfterSeek) return;
  lostFileToken = start.token;
  media.pause();
  passUnreadableFile(start, { preserveHomeState: true });
}
