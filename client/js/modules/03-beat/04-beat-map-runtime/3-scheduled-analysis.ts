// From a track start to its beat map: once playback has settled, the track is analysed in idle time, and the map takes
// over in a calm moment. A newer track start raises `beatMapToken`, and older work drops out at its next step.

/** Called at a track's start when no map of it is known. `songId` is its key. */
function scheduleBeatAnalysis(
  songId: string | number | undefined,
  audioUrl: string,
  token: number,
  song?: Song | null,
): void {
  if (!songId || !audioUrl) return;
  cancelBeatAnalysisTimer();
  hideBeatChip();
  if (djMode.active) return;

  const key = String(songId);
  // Set until the analysis begins, so that nobody else begins one meanwhile.
  const wait = (step: () => void, ms: number) => void (beatAnalysisTimer = window.setTimeout(step, ms));
  /** A track that's paused by now goes without a map until its next start. */
  const isGivenUp = () => {
    if (token !== beatMapToken) return true;
    if (audio && !audio.paused) return false;
    beatAnalysisTimer = 0;
    return true;
  };
  const startWhenSettled = () => {
    if (isGivenUp()) return;
    const missingSec = beatAnalysisConfig.minPlaybackSec - audio!.currentTime;
    if (missingSec > 0) wait(startWhenSettled, Math.max(500, missingSec * 1000));
    else scheduleAnalysisTask(start, beatAnalysisConfig.idleTimeout);
  };
  const start = async () => {
    if (isGivenUp()) return;
    // Whoever prepares the next songs may have made it meanwhile.
    const stored = await readBeatDiskCache(key, song);
    if (stored) {
      if (applyBeatMapCacheForCurrent(key, stored, token, 'beatmap 磁盘缓存命中:')) beatAnalysisTimer = 0;
      return;
    }
    if (isGivenUp()) return;
    if (beatMapBusy) return wait(() => scheduleAnalysisTask(start, 260), 420);
    beatAnalysisTimer = 0;
    try {
      const skipTempoTracker = beatAnalysisConfig.skipTempoTrackerWhilePlaying;
      const map = await analyzeAudioBeats(audioUrl, 0, token, { background: true, song, skipTempoTracker });
      if (map && token === beatMapToken) smoothBeatMapHandoff(key, map, token, song);
    } catch (error) {
      console.warn('[BeatAnalysis]', error);
      hideBeatChip();
    }
  };
  wait(startWhenSettled, beatAnalysisConfig.delayMs);
}

/** Makes a new map current. The livelier the scene is, the longer that waits, so that nothing jolts. */
function smoothBeatMapHandoff(songId: string, map: BeatMap | null, token: number, song?: Song | null): void {
  if (!map) return;
  showBeatChip('节奏缓冲中…');
  const apply = () => {
    if (!takeOverBeatMap(songId, map, token)) return;
    const count = map.visualBeatCount || map.cameraBeats?.length || 0;
    showToast(`节奏分析完成: ${count} 个视觉主拍`);
    void writeBeatDiskCache(songId, map, song, 'mr');
  };
  scheduleVisualApply(apply, clampRange(340 + 260 * (beatPulse + beatCam.punch), 260, 720), 460);
}

/** Makes a stored map current at once; true when its track still plays. `message` goes to the console. */
function applyBeatMapCacheForCurrent(songId: string, map: BeatMap | null, token: number, message?: string): boolean {
  if (!songId || !map || !takeOverBeatMap(songId, map, token)) return false;
  if (message) console.log(message, songId, map.visualBeatCount ?? 0);
  return true;
}

/** False when the track has been left. Sets `currentBeatMap` and its cursors; punches in flight run on. */
function takeOverBeatMap(songId: string, map: BeatMap, token: number): boolean {
  if (token !== beatMapToken) return false;
  beatMapCache[songId] = map;
  currentBeatMap = map;
  applyCinemaProfileFromBeatMap(map);
  syncBeatMapPlaybackCursor(audio?.currentTime ?? 0, true);
  hideBeatChip();
  notifyDesktopLyricsBeatMapReady();
  return true;
}
