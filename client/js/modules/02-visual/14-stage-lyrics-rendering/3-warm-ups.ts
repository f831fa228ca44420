// The moments that need a line soon: new lyrics, a restored position, playback that goes on, a line that nobody has
// prepared. Each asks for its meshes, and for a short time the line driver waits for the first one.

const STAGE_LYRIC_RESTORE_MIN_SEC = 0.35;
const STAGE_LYRIC_RESTORE_LIFE_MS = 18_000;
/** This close to the restored position, the audio has arrived there. */
const STAGE_LYRIC_RESTORE_ARRIVED_SEC = 1.25;
/** After a track switch, the clock may still be the old track's. */
const STAGE_LYRIC_TRACK_SWITCH_MS = 4800;
const STAGE_LYRIC_PLAYBACK_WARMUP_PAUSE_MS = 680;

/** Until then, an empty stage waits for its first line. */
var stageLyricWarmup = { until: 0 };
/** Where the audio is on its way to, and for which track (0: any). */
var stageLyricRestoreWarmup = { time: 0, token: 0, until: 0 };
// The last warm-up for playback that goes on.
var stageLyricPlaybackWarmupLastAt = 0;
var stageLyricPlaybackWarmupLastIndex = -1;
/** Raised by every change of lyrics, so that no track of earlier ones fits the new. */
var stageLyricTrackGeneration = 0;

// ---- Waiting for the first line ----

/** For `ms` at most, an empty stage waits for a prepared line instead of drawing one at once. */
function requestStageLyricWarmup(_label?: string, ms = 0): void {
  stageLyricWarmup.until = Math.max(stageLyricWarmup.until, stageLyricNowMs() + clampRange(ms || 120, 24, 900));
}

/** The first line is there. */
function clearStageLyricWarmup(): void {
  stageLyricWarmup.until = 0;
}

/** Whether an empty stage does well to wait. */
function stageLyricWarmupPending(): boolean {
  if (stageLyricPrewarm.mesh) return false;
  if (stageLyricPrewarmUnderWay()) return true;
  const first = stageLyricSingleLineBootstrapIndex();
  if (first >= 0 && stageLyricSingleLineIndexPrewarmReady(first)) return false;
  return stageLyricWarmup.until > stageLyricNowMs();
}

// ---- Restored position ----

/** Playback starts at a saved position: its line is shown before the audio gets there. False when it's the beginning. */
function requestStageLyricRestoreWarmup(
  seconds: number,
  token = 0,
  reason: StageLyricPrewarmReason = 'startup-restore',
): boolean {
  if (!(seconds >= STAGE_LYRIC_RESTORE_MIN_SEC)) return false;
  stageLyricRestoreWarmup = { time: seconds, token, until: stageLyricNowMs() + STAGE_LYRIC_RESTORE_LIFE_MS };
  requestStageLyricWarmup(reason, 220);
  scheduleStageLyricRestorePrewarm(reason, 16);
  scheduleStageLyricFullTrackWarmup('track-ready-fast', 140);
  return true;
}

/** From now on the audio is the clock. */
function clearStageLyricRestoreWarmup(): void {
  stageLyricRestoreWarmup = { time: 0, token: 0, until: 0 };
}

/** The position that the audio is on its way to, or null. Once it has arrived, the audio alone is the clock. */
function stageLyricRestoreWarmupSeconds(): number | null {
  const { time, token, until } = stageLyricRestoreWarmup;
  if (!time) return null;
  if ((token && token !== trackSwitchToken) || until < stageLyricNowMs()) {
    clearStageLyricRestoreWarmup();
    return null;
  }
  const heard = audio?.currentTime || 0;
  if (heard <= STAGE_LYRIC_RESTORE_MIN_SEC || heard < time - STAGE_LYRIC_RESTORE_ARRIVED_SEC) return time;
  clearStageLyricRestoreWarmup();
  return heard;
}

/** The line of a playback time, the first one before it starts; -1 without lyrics. */
function stageLyricIndexForSeconds(seconds: number): number {
  return lyricsLines.length ? Math.max(0, findStageLyricIndexAtTime(getAdjustedLyricPlaybackTime(seconds))) : -1;
}

/** Prepares the line at the restored position. */
function scheduleStageLyricRestorePrewarm(reason: StageLyricPrewarmReason = 'startup-restore', delay = 16): void {
  const seconds = stageLyricRestoreWarmupSeconds();
  if (seconds !== null) scheduleStageLyricPrewarmForIndex(stageLyricIndexForSeconds(seconds), reason, delay);
}

// ---- New lyrics ----

/** Drops everything prepared for the old lyrics. Their mesh stays on the stage until the line driver replaces it. */
function invalidateStageLyricPayloadForNewLyrics(
  reason: 'new-lyrics' | 'renderLyrics' | 'track-switch-pending' = 'new-lyrics',
): void {
  stageLyricTrackGeneration++;
  invalidateLyricQualityTextures();
  cancelStageLyricResidentBuild();
  clearStageLyricFullTrackWarmup();
  disposeStageLyricPrewarmMesh();
  clearStageLyricSingleLinePrewarmCache();
  if (reason === 'track-switch-pending') {
    stageLyricTrackSwitchBootstrapUntil = stageLyricNowMs() + STAGE_LYRIC_TRACK_SWITCH_MS;
  }
  stageLyricTrackCache = emptyStageLyricTrackCache();
  // The old track stands there for a moment more, but the new lines aren't for it.
  const shown = stageLyrics.current?.userData.lyric;
  if (shown) shown.trackPersistent = false;

  if (stageLyrics.currentIdx >= 0) {
    stageLyrics.currentIdx = -1;
    stageLyrics.currentDisplayKey = '';
    stageLyrics.currentPayload = null;
  }
  stageLyrics.renderSignature = '';
}

// ---- Demand and playback ----

/** A line is due that nobody has prepared. */
function requestStageLyricDemandPrewarm(payload?: StageLyricPayload | null): void {
  if (!payload) return;
  const { trackLightweight } = payload;
  const trackIndex = givenNumber(payload.trackIndex);
  requestStageLyricWarmup('track-demand', 180);
  if (stageLyricPayloadIsSingleLine(payload)) {
    if (trackIndex === undefined) scheduleStageLyricPrewarm('single-line-demand', 0);
    else scheduleStageLyricSingleLineCachePrewarm(trackIndex, 'single-line-demand', 0);
  } else {
    const reason = trackLightweight ? 'track-demand-light' : 'track-demand';
    if (trackIndex === undefined) scheduleStageLyricPrewarm(reason, 16);
    else scheduleStageLyricPrewarmForIndex(trackIndex, reason, 16);
  }
  if (trackLightweight) scheduleStageLyricFullTrackWarmup('lightweight-upgrade', 120);
}

/** Playback goes on and the shown line is missing. Bursts of such notices count once. */
function ensureStageLyricPlaybackWarmup(reason: StageLyricPrewarmReason = 'playback-resume', delay = 16): void {
  if (!stageLyricsWanted()) return;
  const index = stageLyrics.currentIdx >= 0 ? stageLyrics.currentIdx : chooseStageLyricPrewarmIndex();
  const now = stageLyricNowMs();
  const recent =
    index === stageLyricPlaybackWarmupLastIndex &&
    now - stageLyricPlaybackWarmupLastAt < STAGE_LYRIC_PLAYBACK_WARMUP_PAUSE_MS;
  if (recent && (stageLyricPrewarmUnderWay() || stageLyricPrewarm.mesh || stageLyricFullTrackWarmupTimer)) return;

  stageLyricPlaybackWarmupLastAt = now;
  stageLyricPlaybackWarmupLastIndex = index;
  requestStageLyricWarmup(reason, 220);
  scheduleStageLyricPrewarmForIndex(index, reason, delay);
  scheduleStageLyricFullTrackWarmup('track-ready-fast', 96);
}
