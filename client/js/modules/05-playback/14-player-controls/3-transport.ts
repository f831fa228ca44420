// Play and pause, next and previous.

const CONTROLS_HIDE_AFTER_PAUSE_MS = 520;

/** True shows the pause symbol, and on the home screen that its song is on. */
function setPlayIcon(on: boolean): void {
  document.getElementById('empty-home')?.classList.toggle('song-on', on);
  const shape = document.querySelector('#play-icon path');
  shape?.setAttribute('d', on ? 'M7 5h3.5v14H7zM13.5 5H17v14h-3.5z' : 'M8 5v14l11-7z');
}

/** What the play button and its keys do. A song that isn't loaded is started. */
async function togglePlay(): Promise<void> {
  if (playToggleBusy) {
    // What was to play may still have to load: a second press takes that back.
    if (isMediaPlaying(audio) && audio!.readyState < HTMLMediaElement.HAVE_FUTURE_DATA) audio!.pause();
    return;
  }
  finishAlbumGaplessMix();
  playToggleBusy = true;
  leaveStartupAutoplay();
  try {
    if (finishTamskethMediaFade()) await new Promise(done => setTimeout(done));
    forcePlaybackControlsInteractive();
    const loaded = !!mediaSourceAddress(audio) && !audio!.error;
    if (playQueue.length && currentIdx >= 0) {
      const song = playQueue[currentIdx];
      const startsAt = newestStartedSong === song ? newestStartSeconds : 0;
      if (!loaded) {
        // Where its start, still under way, was to begin, or where its stream broke off.
        const brokeOffAt = audio ? currentPlaybackPosition(song, queueItemKey(song)).currentTime : 0;
        const resumeAt = soundingTrackToken !== trackSwitchToken && startsAt ? startsAt : brokeOffAt;
        await playQueueAt(currentIdx, { manual: true, ...(resumeAt && { resumeAt }) });
        return;
      }
      // After a queue edit, the element may still hold a song that isn't the current one.
      if (!playbackMediaMatchesCurrentQueueItem(audio) || audioHoldsPreviousTrack()) {
        // Or its start is still under way, maybe somewhere inside the song.
        await playQueueAt(currentIdx, {
          manual: true,
          suppressPlayFailureNotice: true,
          ...(startsAt && { resumeAt: startsAt }),
        });
        tellUntoldPlayFailure();
        return;
      }
    }
    if (!loaded && currentLocalSong && (currentLocalSong.localMissing || !currentLocalSong.localUrl)) {
      showToast('上次播放的是本地文件，请重新导入后继续');
      return;
    }
    // Songs were queued before anything had played.
    if (!loaded && playQueue.length) {
      await playQueueAt(0, { manual: true });
      return;
    }
    if (!audio) return;
    pressedTrackToken = trackSwitchToken;
    if (isMediaPlaying(audio)) await pausePlayback();
    else await attemptAudioPlay({ manual: true });
  } catch (error) {
    console.warn('[TogglePlay]', error);
    playing = isMediaPlaying(audio);
    setPlayIcon(playing);
    hideLoading();
    forcePlaybackControlsInteractive();
    if (!mediaSourceAddress(audio)) showToast('播放控制失败');
  } finally {
    playToggleBusy = false;
  }
}

async function pausePlayback(): Promise<void> {
  if (tamskethAutoMixExecuting) resetTamskethAutoMix('manual-pause');
  const { preload } = albumGaplessState;
  if (preload?.mixPending || preload?.mixStarted) clearAlbumGaplessPreload('manual-pause');
  setPlayIcon(false); // answers the press, while the sound fades
  // What is still loading has nothing to fade, and its start would undo the pause.
  if (soundingTrackToken !== trackSwitchToken) audio!.pause();
  else if (!(await fadeOutAndPauseAudio())) {
    // A seek or a new track has taken the sound over.
    setPlayIcon(playing);
    return;
  }
  safePlaybackStep('listen-stats-pause', () => updateListenStatsTick(true));
  safePlaybackStep('sync-pause-state', () => syncPlaybackStateFromAudioEvent('manual-pause'));
  safePlaybackStep('pause-controls-hide', () => scheduleControlsHide(CONTROLS_HIDE_AFTER_PAUSE_MS));
}

/** Sets `currentIdx`, except at the end of a queue that is still loading: then its next page comes first. */
function nextTrack(manual?: boolean): void {
  if (!playQueue.length) return;
  if (manual) beginQueueChoice();
  playToggleBusy = false;
  forcePlaybackControlsInteractive();
  const { queueRef, active, loading, error } = queueHydrationState;
  if (currentIdx >= playQueue.length - 1 && queueRef === playQueue && (active || loading) && !error) {
    playAfterQueueTail(manual);
    return;
  }
  currentIdx = (currentIdx + 1) % playQueue.length;
  startSteppedTrack(manual);
}

function prevTrack(manual?: boolean): void {
  if (!playQueue.length) return;
  if (manual) beginQueueChoice();
  playToggleBusy = false;
  forcePlaybackControlsInteractive();
  currentIdx = (currentIdx - 1 + playQueue.length) % playQueue.length;
  startSteppedTrack(manual, -1);
}

async function playAfterQueueTail(manual?: boolean): Promise<void> {
  const tail = currentIdx;
  const queue = playQueue;
  const token = trackSwitchToken;
  await hydratePlaylistQueueNextPage('queue-tail');
  // Whoever chose another song meanwhile keeps it.
  if (queue !== playQueue || token !== trackSwitchToken || tail !== currentIdx) return;
  const grown = playQueue.length > tail + 1;
  if (!grown && queueHydrationState.error) {
    showToast('后续歌曲载入失败，当前歌曲保持不变');
    return;
  }
  currentIdx = grown ? tail + 1 : 0;
  startSteppedTrack(manual);
}

async function startSteppedTrack(manual?: boolean, direction: 1 | -1 = 1): Promise<void> {
  try {
    await playQueueAt(currentIdx, {
      // Whoever is on the home screen stays there when the player goes on by itself.
      ...(manual ? { manual: true } : { preserveHomeState: true }),
      passesUnreadable: direction,
      suppressPlayFailureNotice: true,
      // The queue is shuffled already: walk it.
      ...(playMode === 'shuffle' && { skipShuffleOrder: true }),
    });
    tellUntoldPlayFailure();
  } catch (error) {
    console.warn('[TrackStep]', error);
  }
  forcePlaybackControlsInteractive();
}
