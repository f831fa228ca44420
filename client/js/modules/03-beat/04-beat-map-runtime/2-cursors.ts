// Plays the current map along with the track: each audio step hands the camera the beats that are about to sound and
// turns those that sound into the scheduled pulse. Music maps and DJ maps have cursors of their own; DJ mode decides
// which of them move.

/** The strongest pulse since the main loop last took it over, fading, and whether one has fired since. */
var scheduledBeatPulse = 0;
var scheduledBeatFlag = false;

function cameraBeatList(map: BeatMap): BeatEntry[] {
  return map.cameraBeats ?? map.beats ?? map.kicks ?? [];
}

function pulseBeatList(map: BeatMap): BeatEntry[] {
  return map.pulseBeats ?? map.kicks ?? [];
}

/** Moves `nextIdx` of `beatCam` and `beatMapNextIdx`. */
function tickBeatMap(): void {
  if (djMode.active || !currentBeatMap || !audio || audio.paused) return;
  const now = audio.currentTime;
  const cameraBeats = cameraBeatList(currentBeatMap);
  const pulseBeats = pulseBeatList(currentBeatMap);
  // Beats without a grid give way to the kicks heard live. They're passed over all the same, or they'd come late.
  const onGrid = currentBeatMap.tempoSource === TEMPO_TRACKER_SOURCE && cameraBeats.length >= 4;
  const fires = onGrid || !liveBeatsHoldLock(now);

  const due = now + beatCam.lookahead;
  for (; beatCam.nextIdx < cameraBeats.length; beatCam.nextIdx++) {
    const beat = cameraBeats[beatCam.nextIdx];
    // A beat without a time is never late; the camera ignores it.
    if ((typeof beat === 'number' ? beat : beat.time) > due) break;
    if (fires) scheduleBeatCamera(beat, 'map');
  }
  for (; beatMapNextIdx < pulseBeats.length; beatMapNextIdx++) {
    const beat = pulseBeats[beatMapNextIdx];
    if (beatEventTime(beat) > now) break;
    if (fires) triggerScheduledBeat(beat);
  }
}

function liveBeatsHoldLock(now: number): boolean {
  return rtBeat.lastHitAt > 0 && now - rtBeat.lastHitAt < Math.max(0.5, rtBeat.tempoGap * 1.18);
}

/** Moves `djBeatMapNextIdx` and `djBeatPulseNextIdx`. */
function tickPodcastDjBeatMap(): void {
  if (!djMode.active || !currentDjBeatMap || !audio || audio.paused) return;
  const now = audio.currentTime || 0;
  const due = now + beatCam.lookahead;
  const { partialUntilSec } = currentDjBeatMap;
  if (partialUntilSec && now > partialUntilSec + beatCam.lookahead) return;
  const cameraBeats = cameraBeatList(currentDjBeatMap);
  const pulseBeats = pulseBeatList(currentDjBeatMap);
  while (djBeatMapNextIdx < cameraBeats.length && beatEventTime(cameraBeats[djBeatMapNextIdx]) <= due) {
    scheduleBeatCamera(cameraBeats[djBeatMapNextIdx++], 'djmap');
  }
  while (djBeatPulseNextIdx < pulseBeats.length && beatEventTime(pulseBeats[djBeatPulseNextIdx]) <= now) {
    triggerScheduledBeat(pulseBeats[djBeatPulseNextIdx++]);
  }
}

/** Adds a beat that sounds now to the scheduled pulse, unless it's too faint for this track. */
function triggerScheduledBeat(beat: BeatEntry): void {
  const event = typeof beat === 'number' ? null : beat;
  const strength = clamp01(event?.strength ?? 0.42);
  const impact = clamp01(event?.impact ?? strength);
  if (impact < 0.18 && strength < 0.52) return;
  if ((cinemaTrackProfile.scale || 1) < 0.52 && impact < 0.46 && strength < 0.74) return;

  const barLift = event?.combo === 'downbeat' ? 0.08 : event?.combo === 'drop' ? 0.04 : 0;
  const dynamics = cameraDynamicsScale(0.88 + impact * 0.16);
  let pulse: number;
  if (event?.dj) {
    const level = 0.12 + strength * 0.5 + impact * 0.28 + barLift * 0.7;
    pulse = Math.min(0.92, level * clampRange(dynamics, 0.78, 1.18));
  } else {
    const level = 0.14 + strength * 0.46 + impact * 0.18 + clamp01(event?.body ?? 0) * 0.08 + barLift;
    pulse = Math.min(0.78, level * dynamics);
  }
  scheduledBeatPulse = Math.max(scheduledBeatPulse, pulse);
  scheduledBeatFlag = true;
}

// ---- After a jump, and for a new map ----

function firstBeatFrom(beats: BeatEntry[], time: number): number {
  const next = beats.findIndex(beat => beatEventTime(beat) >= time);
  return next < 0 ? beats.length : next;
}

/** Sets the cursors to `t` seconds. `preserveVisualState` lets the punches in flight run on. */
function syncBeatMapPlaybackCursor(t: number, preserveVisualState = false): void {
  if (djMode.active) {
    syncPodcastDjMapCursor(t, preserveVisualState);
    return;
  }
  const time = finiteOr(t, 0);
  beatMapNextIdx = currentBeatMap ? firstBeatFrom(pulseBeatList(currentBeatMap), time) : 0;
  if (preserveVisualState) alignBeatCameraCursorToTime(time);
  else syncBeatCameraToTime(time);
}

/** The same for DJ maps. Beats that have only just passed still fire. */
function syncPodcastDjMapCursor(t: number, preserveVisualState = false): void {
  const time = finiteOr(t, 0);
  const map = currentDjBeatMap;
  djBeatMapNextIdx = map ? firstBeatFrom(cameraBeatList(map), Math.max(0, time - 0.025)) : 0;
  djBeatPulseNextIdx = map ? firstBeatFrom(pulseBeatList(map), Math.max(0, time - 0.035)) : 0;
  if (!preserveVisualState) resetBeatCameraSync(time);
}
