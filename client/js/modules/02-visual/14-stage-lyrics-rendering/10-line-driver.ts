// Decides which line the stage shows: reads the lyric clock, has the line shown that's due, and tells it how far it's
// sung. It never builds a line in a frame; one that isn't ready is asked for, and the old one stays until then.

/** `currentIdx` while the song's title stands in for lines that are still to come. -1 means that nothing is shown. */
const STAGE_LYRIC_INTRO = -2;
/** A line is due this much before its start. */
const STAGE_LYRIC_LEAD_SEC = 0.05;
/** A mesh of this age is past the first moments of its entrance. */
const STAGE_LYRIC_SETTLED_SEC = 0.18;

// The last time that playback resumed: when, and at which line.
var stageLyricResumeWarmupLastAt = 0;
var stageLyricResumeWarmupLastIndex = -1;
/** The title as a line that fills until the first one starts. */
var stageLyricIntroLine: LyricLine = { t: 0, duration: 0, text: '', charCount: 1, fallback: true };

/** The last line that has started, or -1 before the first. */
function findStageLyricIndexAtTime(seconds: number): number {
  const target = (Number(seconds) || 0) + STAGE_LYRIC_LEAD_SEC;
  let first = 0;
  let end = lyricsLines.length;
  while (first < end) {
    const middle = (first + end) >> 1;
    if ((lyricsLines[middle].t || 0) <= target) first = middle + 1;
    else end = middle;
  }
  return first - 1;
}

/** Whether the stage still lacks what belongs to this moment of the song. */
function stageLyricLineIsLate(): boolean {
  if (!playing) return false;
  const { current, currentIdx: shownIndex } = stageLyrics;
  const index = findStageLyricIndexAtTime(getAdjustedLyricPlaybackTime(stageLyricPlaybackSeconds()));
  const isShown = !!current && shownIndex === (index < 0 ? STAGE_LYRIC_INTRO : index);
  return !isShown || !!current.userData.lyric?.trackPendingPayload;
}

/** Runs before the frame's stage update, which animates what is shown here. */
function tickLyricsParticles(): void {
  if (!fx.particleLyrics) {
    if (stageLyrics.current || stageLyrics.currentText || stageLyrics.outgoing.length) clearStageLyrics();
    return;
  }
  if (!audio || audio.ended || !lyricsLines.length) {
    retireCurrentStageLyricForIdle();
    return;
  }
  if (!playing && !isProgressDragPreviewActive()) {
    // Right after a press of play, the element is neither paused nor playing: the line stays through that, too.
    if (fx.lyricPauseHold !== false && audio.src) settleCurrentStageLyric();
    else retireCurrentStageLyricForIdle();
    return;
  }

  const time = getAdjustedLyricPlaybackTime(stageLyricPlaybackSeconds());
  const index = findStageLyricIndexAtTime(time);
  if (index < 0) {
    tickStageLyricIntro(time);
    return;
  }
  // Until the first line is ready, the title stays.
  if ((stageLyrics.currentIdx < 0 || !stageLyrics.current) && stageLyricWarmupPending()) {
    aimStageLyricPrewarmAt(index);
    return;
  }

  const shown = stageLyrics.current && index === stageLyrics.currentIdx ? stageLyrics.currentPayload : null;
  const payload = shown ?? buildStageLyricPlaybackPayload(index);
  if (!payload) {
    clearStageLyrics();
    return;
  }
  const isNew = index !== stageLyrics.currentIdx || stageLyrics.currentDisplayKey !== payload.key;
  if (isNew && !showDueStageLyric(index, payload)) {
    if (stageLyricLookAheadIsDue()) keepStageLyricLinesComing(index, time, 'single-line-demand');
    return;
  }
  tickStageLyricProgress(index, time, isNew);
}

/**
 * An empty stage gets the lines around the due one first. What else is being built, for a line that has passed or of the
 * whole song, would keep it empty for long.
 */
function aimStageLyricPrewarmAt(index: number): void {
  const page = stageLyricPrewarm.build?.payload;
  if (!page) return;
  const isSingleLine = stageLyricPayloadIsSingleLine(page);
  if ((isSingleLine || page.trackLightweight) && index >= page.trackStart! && index <= page.trackEnd!) return;
  // A line by itself is built by those that look ahead.
  if (isSingleLine) cancelStageLyricPrewarmBuildOnly();
  else scheduleStageLyricPrewarmForIndex(index, 'track-demand-light', 0);
}

/** Before the first line, the stage shows the song's title and gets the line ready. */
function tickStageLyricIntro(time: number): void {
  // The shown text is normalised, so the title has to be.
  const title = normalizeStageLyricText(currentLyricFallbackText());
  if (!title) {
    clearStageLyrics();
    return;
  }
  if (stageLyrics.currentIdx !== STAGE_LYRIC_INTRO || stageLyrics.currentText !== title) {
    stageLyrics.currentIdx = STAGE_LYRIC_INTRO;
    stageLyrics.transitionLineStep = 0;
    if (isProgressDragPreviewActive() && stageLyrics.current) {
      requestStageLyricWarmup('intro-first-line', 100);
      scheduleStageLyricPrewarmForIndex(0, 'intro-first-line', 24);
      return;
    }
    // The title counts as shown from now on; without a payload, its mesh is still to come.
    stageLyrics.currentText = title;
    stageLyrics.currentDisplayKey = '';
    stageLyrics.currentPayload = null;
  }
  if (!stageLyrics.currentPayload) {
    if (stageLyricTitleIsAwaited(title)) return;
    showStageLine(title);
    requestStageLyricWarmup('intro-first-line', 140);
    scheduleStageLyricPrewarmForIndex(0, 'intro-first-line', 24);
    scheduleStageLyricFullTrackWarmup('track-ready', 180);
  }
  if (!stageLyrics.current) return;
  const line = stageLyricIntroLine;
  const firstStart = lyricsLines[0].t;
  line.text = title;
  line.charCount = title.length;
  line.duration = Math.max(0.8, firstStart > 0 ? firstStart : Math.min(audio!.duration || 4.8, 4.8));
  updateLyricMeshProgress(stageLyrics.current, getLyricLineProgress(line, null, time));
}

/** Whether the line stands on the stage now. Sets `currentIdx` and `transitionLineStep` of the stage. */
function showDueStageLyric(index: number, payload: StageLyricPayload): boolean {
  const from = stageLyrics.currentIdx;
  stageLyrics.transitionLineStep = from >= 0 ? clampRange(index - from, -2, 2) : 0;
  const show = (wanted: StageLyricPayload | null) => !!wanted && showStageLine(wanted, false, { noSyncBuild: true });

  let { trackLightweight } = payload;
  if (!show(payload)) {
    requestStageLyricDemandPrewarm(payload);
    if (trackLightweight || !stageLyricMultiLineWarmupLoad()) return false;
    if (!show(buildStageLyricDisplayPayload(index, { lightweightTrack: true }))) return false;
    trackLightweight = true;
  }
  stageLyrics.currentIdx = index;
  if (trackLightweight) scheduleStageLyricFullTrackWarmup('lightweight-upgrade', 96);
  return true;
}

function tickStageLyricProgress(index: number, time: number, isNew: boolean): void {
  if (!stageLyrics.current) return;
  const line = lyricsLines[index];
  const progress = getLyricLineProgress(line, lyricsLines[index + 1], time);
  updateLyricMeshProgress(stageLyrics.current, progress, { nativeKaraoke: lyricLineHasNativeKaraoke(line) });
  if (isNew || (progress > 0.35 && stageLyricLookAheadIsDue())) {
    keepStageLyricLinesComing(index, time, isNew ? 'single-line-next' : 'single-line-tail');
  }
}

/** Where lines show one at a time, each has to be ready when it's due. Those that can't be are left out. */
function keepStageLyricLinesComing(index: number, time: number, label: string): void {
  if (stageLyricMultiLineWarmupLoad()) return;
  const from = Math.max(index, stageLyricSingleLineInReach() - 1);
  dropUnwantedStageLyricSingleLines(index, from);
  scheduleStageLyricSingleLineNextPrewarm(from, time, label);
}

/** Sends the shown line into its exit. */
function retireCurrentStageLyricForIdle(): void {
  const mesh = stageLyrics.current;
  if (!mesh) return;
  mesh.userData.age = 0;
  stageLyrics.outgoing.push(mesh);
  forgetCurrentStageLyric();
}

/** Its mesh belongs to the caller. */
function forgetCurrentStageLyric(): void {
  stageLyrics.current = null;
  stageLyrics.currentIdx = -1;
  stageLyrics.currentText = '';
  stageLyrics.currentDisplayKey = '';
  stageLyrics.currentPayload = null;
}

/** The shown line goes on in place, without another entrance. */
function settleCurrentStageLyric(): void {
  const state = stageLyrics.current?.userData;
  if (state) state.age = Math.max(STAGE_LYRIC_SETTLED_SEC, state.age);
}

/** Playback goes on: the shown line stays, or what's missing is prepared, once for a burst of notifications. */
function markStageLyricsPlaybackResume(reason: StageLyricPrewarmReason = 'playback-resume'): void {
  stageLyricTrackSwitchBootstrapUntil = 0;
  settleCurrentStageLyric();

  const now = stageLyricNowMs();
  const index = stageLyrics.currentIdx >= 0 ? stageLyrics.currentIdx : chooseStageLyricPrewarmIndex();
  const repeated = index >= 0 && index === stageLyricResumeWarmupLastIndex && now - stageLyricResumeWarmupLastAt < 760;
  stageLyricResumeWarmupLastIndex = index;
  stageLyricResumeWarmupLastAt = now;
  if (!stageLyricCurrentCanResumeWithoutWarmup()) {
    if (!repeated) ensureStageLyricPlaybackWarmup(reason, 96);
    scheduleStageLyricSingleLineBootstrapPrewarm(reason, 24);
  }
  resetStageLyricResumeFrameGates();
}

/** The time that playback stood still is no frame time. */
function resetStageLyricResumeFrameGates(): void {
  // Playback may resume before the main loop exists.
  if (!mainFrameGates) return;
  resetFrameGate(mainFrameGates.lyricsParticles);
  resetFrameGate(mainFrameGates.stageLyrics);
}
