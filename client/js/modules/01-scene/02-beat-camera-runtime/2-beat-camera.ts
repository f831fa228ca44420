// Turns beats into camera punches. A beat becomes an event: an envelope on the playback clock with amplitudes chosen by
// the beat's sound and its place in the bar. Each frame the strongest event leads the kicks in `beatCam`.

interface CameraBeat extends BeatEvent {
  /** Heard live, while the track's beat map is still to come. */
  preview?: boolean;
}

/**
 * A bare number is a time in playback seconds; `readCameraBeat` fills in the rest.
 */
type CameraBeatInput = number | CameraBeat;
/**
 * `map` beats get the music shaping even in DJ mode; `djmap` and `live` beats get the DJ shaping
 * while that mode is on.
 */
type CameraBeatSource = 'map' | 'djmap' | 'live';

/** One beat's swing of the camera. */
interface BeatCameraEvent {
  /** Seconds of playback: where the envelope begins, and the beat itself. */
  start: number;
  hit: number;
  /**
   * The envelope's height at its peak. Multiplied by the envelope it gives the punch, and the
   * event with the greatest punch leads the frame.
   */
  amp: number;
  attack: number;
  hold: number;
  release: number;
  zoomAmp: number;
  thetaAmp: number;
  phiAmp: number;
  rollAmp: number;
  /**
   * Chosen once from the beat's sound. It picks the amplitudes when the event is made; while the
   * event plays, only `snap` still matters, for the extra roll of DJ events.
   */
  mode: 'deep' | 'body' | 'snap';
  combo: string;
  /** The sign of its sine is the side to which the camera turns. */
  phase: number;
  /** Shares of the beat's sound. */
  body: number;
  snap: number;
  mass: number;
  /**
   * Kept with the event, so a swing that began under the DJ rules ends under them even if the mode
   * changes meanwhile.
   */
  dj: boolean;
}

type BeatMotion = Pick<
  BeatCameraEvent,
  'amp' | 'zoomAmp' | 'phiAmp' | 'thetaAmp' | 'rollAmp' | 'attack' | 'hold' | 'release'
>;
/**
 * Multipliers; an amplitude that is left out stays as it is.
 */
type BeatMotionFactors = Partial<BeatMotion>;
type BeatReading = ReturnType<typeof readCameraBeat>;

const MUSIC_ROLE_FACTORS: Record<string, BeatMotionFactors> = {
  downbeat: { amp: 1.1, zoomAmp: 1.18, phiAmp: 0.72 },
  push: { amp: 0.84, zoomAmp: 0.88, phiAmp: 0.62 },
  drop: { amp: 0.96, zoomAmp: 0.72, phiAmp: 1.22 },
  rebound: { amp: 0.74, zoomAmp: 0.62, phiAmp: 0.78 },
  accent: { amp: 1.14, zoomAmp: 1.08, rollAmp: 1.35 },
};

/** This frame's kicks as the lead event wants them. */
var beatMotionTarget = { theta: 0, phi: 0, radius: 0, roll: 0 };

// ---- From a beat to an event ----

/** Where every beat comes in. Decides whether it moves the camera, and how. */
function scheduleBeatCamera(input: CameraBeatInput, source: CameraBeatSource) {
  const beat = readCameraBeat(input);
  // A time of NaN would fail each "too soon" comparison and then be stored as the last trigger
  // time, which would switch off the spacing of later beats.
  if (!fx.cinema || !Number.isFinite(beat.time)) return;
  const dj = djMode.active && source !== 'map';
  // The order matters: `claimBeatTime` records the beat's time, so a beat too weak to move the
  // camera must be turned away first, or it would block a stronger one right after it.
  if (!beatMovesCamera(beat, source, dj) || !claimBeatTime(beat, source)) return;

  const mode = dj ? djBeatMode(beat) : musicBeatMode(beat);
  const motion = dj ? djBeatMotion(beat, source, mode) : musicBeatMotion(beat, source, mode);
  const live = source === 'live';
  const event: BeatCameraEvent = {
    ...motion,
    // A live beat is already sounding; one from a map peaks on time.
    start: live ? beatCameraClock() - motion.attack * 0.42 : beat.time - motion.attack,
    hit: beat.time,
    mode,
    combo: beat.combo,
    phase: beat.index * 2.399963 + (beat.snapShare - beat.lowShare) * 1.4,
    body: beat.bodyShare,
    snap: beat.snapShare,
    mass: beat.mass,
    dj,
  };
  // When a planned event takes the live beat in, the new event is dropped, so one kick doesn't
  // swing the camera twice.
  if (live && mergeRealtimeBeatCamera(beat.time, event.amp, event)) return;
  const { events } = beatCam;
  events.push(event);
  // Drops the oldest entries beyond the limit: with 9 events in music mode one goes. With fewer
  // than 8 the count is negative, which `splice` treats as zero.
  events.splice(0, events.length - byMode(8, 12));
}

/** The beat with everything that it leaves open filled in. */
function readCameraBeat(input: CameraBeatInput) {
  const bare = typeof input === 'number';
  const beat: CameraBeat = bare ? { time: input } : input;
  // `||` turns a strength of 0 into 0.72 as well, while the `??` of the sound levels below keeps a
  // given 0.
  const strength = clamp01(beat.strength || 0.72);
  const low = Math.max(0, beat.low ?? 0.62);
  const body = Math.max(0, beat.body ?? 0.22);
  const snap = Math.max(0, beat.snap ?? 0.16);
  // The least value avoids a division by zero when all three levels are 0. The default levels add
  // up to 1, so for a bare time the shares equal them: 0.62, 0.22 and 0.16.
  const sum = Math.max(0.001, low + body + snap);
  const lowShare = low / sum;
  const bodyShare = body / sum;
  const snapShare = snap / sum;
  // An index that is missing or 0 is estimated from the time. A bare beat at 2 s gets floor(5.4) =
  // 5, and 5 % 4 = 1 makes it a `push`.
  const index = beat.index || Math.floor(beat.time * 2.7);
  return {
    time: beat.time,
    strength,
    confidence: clamp01(beat.confidence || 0.72),
    impact: clamp01(beat.impact ?? strength),
    secondary: beat.primary === false,
    preview: !!beat.preview,
    step: beat.step,
    low,
    body,
    snap,
    lowShare,
    bodyShare,
    snapShare,
    sharpness: clamp01(beat.sharpness ?? snapShare),
    mass: clamp01(beat.mass ?? (bare ? lowShare : lowShare * 0.72 + bodyShare * 0.36 + strength * 0.2)),
    index,
    combo: beat.combo || BAR_ROLES[Math.abs(index) % BAR_ROLES.length],
  };
}

/** Weak beats don't move the camera, and fewer do in a soft track. */
function beatMovesCamera(beat: BeatReading, source: CameraBeatSource, dj: boolean) {
  const { strength, confidence, impact } = beat;
  const track = cinemaTrackProfile.scale || 1;
  if (source === 'live') return track >= 0.5 || strength >= (dj ? 0.58 : 0.84) || impact >= (dj ? 0.42 : 0.56);
  if (source === 'djmap') return true;
  // In a soft track the last condition decides: a primary beat with strength 0.6, impact 0.3 and
  // confidence 0.5 passes at a track scale of 0.58, but not at 0.5.
  return (
    !beat.secondary &&
    (impact >= 0.18 || strength >= 0.56) &&
    (confidence >= 0.3 || strength >= 0.68) &&
    (track >= 0.58 || strength >= 0.72 || impact >= 0.46)
  );
}

/** False for a beat too soon after the last one, unless it's a strong one. Sets the times of the last beats. */
function claimBeatTime({ time, strength, step }: BeatReading, source: CameraBeatSource) {
  const sinceTrigger = time - beatCam.lastTriggerAt;
  if (source === 'live') {
    // Live beats are spaced among themselves by `lastRealtimeAt`, so a map beat just before
    // doesn't hold one back; it can then merge with that beat's event.
    if (time - beatCam.lastRealtimeAt < liveBeatSpacing() && strength < byMode(0.68, 0.66)) return false;
    beatCam.lastRealtimeAt = time;
    // A live beat holds back map beats that follow closely. The maximum keeps the trigger time
    // from moving backwards when a map beat further ahead has already been claimed.
    beatCam.lastTriggerAt = Math.max(beatCam.lastTriggerAt, time);
    return true;
  }
  // For a DJ map, a step of 0.5 s asks for 0.26 s between beats, 0.4 s is raised to 0.255, 1 s is
  // cut to 0.47, and a missing step gives 0.32.
  const tooSoon =
    source === 'djmap'
      ? sinceTrigger < clampRange(step ? step * 0.52 : 0.32, 0.255, 0.47) && strength < 0.86
      : sinceTrigger < beatCam.minInterval * 0.82 && strength < 0.88;
  // A refused beat leaves the time alone, so the spacing counts from the last accepted beat and a
  // run of close beats can't block itself for good.
  if (!tooSoon) beatCam.lastTriggerAt = time;
  return !tooSoon;
}

/**
 * Uses the tempo that the kick detector has learned. In DJ mode a gap of 0.5 s gives 0.27 s, and
 * an unknown tempo (0) gives 0.3 s. In music mode a fast groove shortens the spacing, down to
 * 0.255 s at the least.
 */
function liveBeatSpacing() {
  const { tempoGap } = rtBeat;
  if (djMode.active) return clampRange(tempoGap ? tempoGap * 0.54 : 0.3, 0.255, 0.43);
  const fastGroove = tempoGap > 0 && tempoGap < 0.52;
  return Math.max(0.255, beatCam.realtimeMinInterval * (fastGroove ? 0.62 : 0.72));
}

/**
 * Compares shares of the sound, whereas `djBeatMode` compares the levels themselves. With low 0.7,
 * body 0.4 and snap 0.1 the body's share is 0.33, so this gives `deep`, while the DJ rule gives
 * `body` because 0.4 exceeds 0.7 * 0.56 = 0.392.
 */
function musicBeatMode({ lowShare, bodyShare, snapShare }: BeatReading) {
  if (snapShare > 0.42 && snapShare > lowShare * 1.18 && snapShare > bodyShare * 1.08) return 'snap';
  return bodyShare > 0.46 && bodyShare > lowShare * 1.12 ? 'body' : 'deep';
}

function djBeatMode({ low, body, snap }: BeatReading) {
  if (snap > 0.58 && snap > low * 0.86 && snap > body * 1.08) return 'snap';
  return body > 0.36 && body > low * 0.56 ? 'body' : 'deep';
}

/**
 * Impact and mass are both within 0..1, so the number handed on lies between 0.92 and 1.12.
 */
function beatDynamics({ impact, mass }: BeatReading) {
  return cameraDynamicsScale(0.92 + impact * 0.12 + mass * 0.08);
}

/**
 * Changes `motion` in place and touches just the keys present in `factors`. A key present with the
 * value undefined would turn its amplitude into NaN.
 */
function scaleBeatMotion(motion: BeatMotion, factors: BeatMotionFactors) {
  for (const key of Object.keys(factors) as (keyof BeatMotion)[]) motion[key] *= factors[key]!;
}

function musicBeatMotion(beat: BeatReading, source: CameraBeatSource, mode: BeatCameraEvent['mode']): BeatMotion {
  const { strength, confidence, impact, mass, sharpness, lowShare, bodyShare, snapShare } = beat;
  // A bare time from a map, with strength, confidence and impact 0.72 and mass 0.62, gets about
  // 0.525 here, 0.531 after the impact factor and 0.595 after the `deep` one, before dynamics and
  // role are applied.
  let amp = 0.15 + strength * 0.34 + confidence * 0.06 + mass * 0.13 + snapShare * 0.04;
  amp = clampRange(amp, 0.18, 0.72);
  if (source === 'map') amp *= 0.68 + impact * 0.46;
  if (beat.secondary) amp *= 0.62;
  if (source === 'live') amp *= beat.preview ? 0.78 : 0.92;
  if (mode === 'deep') amp = Math.min(0.62, amp * 1.12);

  const dynamics = beatDynamics(beat);
  const zoom = 0.07 + mass * 0.19 + (mode === 'deep' ? 0.095 : 0.018) + strength * 0.045;
  const phi = 0.002 + { body: 0.012, snap: 0.005, deep: 0.002 }[mode];
  const roll = mode === 'snap' ? 0.003 + snapShare * 0.004 : 0.0008;
  // Heavy beats ring out longer and sharp ones stop sooner. The limits below hold before the
  // preview factors, which may stretch a release of 0.255 s to about 0.296 s.
  const release = beatCam.release * (0.76 + mass * 0.56 + bodyShare * 0.18 - sharpness * 0.18);
  const motion: BeatMotion = {
    amp: amp * dynamics,
    attack: clampRange(beatCam.attack * (1.18 - sharpness * 0.55), 0.014, 0.038),
    hold: clampRange(beatCam.hold * (0.62 + lowShare * 0.55 + bodyShare * 0.25), 0.014, 0.052),
    release: clampRange(release, 0.11, 0.255),
    zoomAmp: zoom * (0.76 + dynamics * 0.28),
    phiAmp: phi * (0.82 + dynamics * 0.2),
    thetaAmp: 0.00035,
    rollAmp: roll * (0.78 + dynamics * 0.24),
  };
  scaleBeatMotion(motion, MUSIC_ROLE_FACTORS[beat.combo] ?? {});

  if (source === 'live' && beat.preview) {
    // How far a preview beat can be relied on. The weights add up to 1, but `low` has no upper
    // limit, hence the clamp. The amplitude keeps 72% at 0 and 88% at 1.
    const sure = clamp01(impact * 0.54 + beat.low * 0.22 + confidence * 0.18 + strength * 0.06);
    scaleBeatMotion(motion, {
      amp: 0.72 + sure * 0.16,
      zoomAmp: 0.62 + sure * 0.18,
      phiAmp: 0.7 + sure * 0.12,
      thetaAmp: 0.7 + sure * 0.12,
      rollAmp: 0.54 + sure * 0.16,
      release: 1.08 + sure * 0.08,
    });
  }
  // Comes last, since the role and preview factors above can carry the amplitude out of its range.
  motion.amp = clampRange(motion.amp, 0.08, 0.68);
  return motion;
}

function djBeatMotion(beat: BeatReading, source: CameraBeatSource, mode: BeatCameraEvent['mode']): BeatMotion {
  const { strength, confidence, mass } = beat;
  // Stretches the useful part of each level over 0..1: a low of 0.42 or less gives 0, 0.69 gives
  // 0.5, and 0.96 or more gives 1.
  const low = clamp01((beat.low - 0.42) / 0.54);
  const body = clamp01((beat.body - 0.24) / 0.58);
  const snap = clamp01((beat.snap - 0.3) / 0.6);
  // Built anew on each call, so the scaling in place that follows can't leak into later beats.
  const motion: BeatMotion = {
    deep: {
      amp: 0.16 + strength * 0.2 + low * 0.25 + confidence * 0.05,
      attack: 0.017,
      hold: 0.038 + beat.lowShare * 0.014,
      release: 0.178 + mass * 0.04,
      zoomAmp: 0.115 + low * 0.17 + strength * 0.036,
      phiAmp: 0.0016 + body * 0.0022,
      thetaAmp: 0.0006 + body * 0.0012,
      rollAmp: 0.0006 + snap * 0.0016,
    },
    body: {
      amp: 0.12 + strength * 0.15 + body * 0.18 + low * 0.06,
      attack: 0.015,
      hold: 0.026,
      release: 0.14,
      zoomAmp: 0.052 + low * 0.052,
      phiAmp: 0.0075 + body * 0.018,
      thetaAmp: 0.0018 + body * 0.0046,
      rollAmp: 0.0014 + snap * 0.0022,
    },
    snap: {
      amp: 0.08 + strength * 0.11 + snap * 0.13,
      attack: 0.01,
      hold: 0.014,
      release: 0.104,
      zoomAmp: 0.026 + low * 0.024,
      phiAmp: 0.0024 + body * 0.004,
      thetaAmp: 0.0009 + snap * 0.0018,
      rollAmp: 0.0048 + snap * 0.0095,
    },
  }[mode];
  if (beat.secondary) motion.amp *= 0.62;
  if (source === 'live') motion.amp *= 0.62;
  motion.amp *= clampRange(beatDynamics(beat), 0.72, 1.16);

  const deep = mode === 'deep';
  const roleFactors: Record<string, BeatMotionFactors> = {
    downbeat: { amp: 1.12, zoomAmp: deep ? 1.28 : 1.06, phiAmp: 0.76 },
    push: { amp: deep ? 0.76 : 0.68, zoomAmp: 0.62, thetaAmp: 1.15 },
    drop: { amp: 0.82, zoomAmp: 0.5, phiAmp: 1.38 },
    rebound: { amp: 0.62, zoomAmp: 0.4, phiAmp: 0.7 },
    accent: { amp: mode === 'snap' ? 0.78 : 0.94, zoomAmp: mode === 'snap' ? 0.42 : 0.78, rollAmp: 1.58 },
  };
  scaleBeatMotion(motion, roleFactors[beat.combo] ?? {});

  if (source === 'live') {
    motion.amp = clampRange(motion.amp, 0.04, 0.34);
  } else {
    // Only `djmap` beats get here. The two lines below bend high values instead of cutting them,
    // so strong beats still differ: an amplitude of 0.9 becomes about 0.83, a zoom of 0.4 becomes
    // 0.352.
    shapeDjMapMotion(motion, beat, mode, low, body, snap);
    if (motion.amp > 0.74) motion.amp = 0.74 + (motion.amp - 0.74) * 0.56;
    if (motion.zoomAmp > 0.3) motion.zoomAmp = 0.3 + (motion.zoomAmp - 0.3) * 0.52;
    motion.amp = clampRange(motion.amp, 0.018, 0.92);
  }
  return motion;
}

/**
 * A DJ map knows the whole mix: its strong beats are drawn out, the highest peaks tamed, quiet passages calmed. `low`,
 * `body` and `snap` say how much of each the beat has to spare.
 */
function shapeDjMapMotion(
  motion: BeatMotion,
  { impact, strength, combo }: BeatReading,
  mode: BeatCameraEvent['mode'],
  low: number,
  body: number,
  snap: number,
) {
  // Impact 0.16 gives 0, 0.52 about 0.48, and 0.88 or more gives 1. The clamp must come before the
  // power, as a negative base with a fractional exponent is NaN.
  const contrast = clamp01((impact - 0.16) / 0.72) ** 1.06;
  const roleDrive: Record<string, number> = {
    downbeat: 0.96 + contrast * 0.38,
    drop: 0.8 + contrast * 0.26,
    accent: 0.74 + contrast * 0.3,
    push: 0.68 + contrast * 0.16,
  };
  // Roles without an entry, such as `rebound`, get the lowest share. At full contrast and strength
  // a downbeat reaches 1.8 * 1.34 = 2.41, which the caller bends back into range.
  const drive = (0.72 + contrast * 0.94 + strength ** 1.22 * 0.14) * (roleDrive[combo] ?? 0.52 + contrast * 0.12);
  const modeFactors: Record<BeatCameraEvent['mode'], BeatMotionFactors> = {
    deep: {
      amp: drive * 1.38,
      zoomAmp: 1.14 + contrast * 0.68 + low * 0.2,
      phiAmp: 0.72 + contrast * 0.22,
      thetaAmp: 0.72 + contrast * 0.2,
      release: 0.98 + contrast * 0.2,
    },
    body: {
      amp: drive * 1.24,
      zoomAmp: 0.9 + contrast * 0.32,
      phiAmp: 1 + contrast * 0.42 + body * 0.18,
      thetaAmp: 0.98 + contrast * 0.36 + body * 0.14,
      release: 0.96 + contrast * 0.12,
    },
    snap: {
      amp: drive * 0.94,
      zoomAmp: 0.52 + contrast * 0.24,
      phiAmp: 0.84 + contrast * 0.28,
      thetaAmp: 0.86 + contrast * 0.3,
      rollAmp: 1.02 + contrast * 0.76 + snap * 0.22,
      attack: 0.92,
      release: 0.78 + contrast * 0.14,
    },
  };
  scaleBeatMotion(motion, modeFactors[mode]);
  const roleFactors: Record<string, BeatMotionFactors> = {
    downbeat: { zoomAmp: mode === 'deep' ? 1.04 + contrast * 0.18 : 0.96 + contrast * 0.12 },
    drop: { phiAmp: 0.96 + contrast * 0.28 },
    accent: { rollAmp: 1.02 + contrast * 0.34, zoomAmp: 0.72 + contrast * 0.2 },
  };
  scaleBeatMotion(motion, roleFactors[combo] ?? {});

  // Zero up to an impact of 0.76, 1 at full impact. There a downbeat loses 12% of its amplitude,
  // other roles about 10%.
  const peak = clamp01((impact - 0.76) / 0.24) ** 1.35;
  const weight = combo === 'downbeat' ? 1 : 0.58;
  scaleBeatMotion(motion, {
    amp: 1 - peak * (0.07 + weight * 0.05),
    zoomAmp: 1 - peak * (0.06 + weight * 0.05),
    phiAmp: 1 - peak * 0.035,
    release: 1 - peak * 0.045,
  });

  const section =
    clamp01((djMode.sectionLow - 0.03) / 0.32) * 0.58 + clamp01((djMode.sectionEnergy - 0.045) / 0.4) * 0.34;
  const passage = Math.max(section, impact * 0.82);
  // Below an impact of 0.12 the beat's own part of `passage` stays under 0.1, so it's the
  // section's energy that decides whether the beat is calmed.
  if (impact >= 0.12 || passage >= 0.18) return;
  // With impact 0.1 in a silent section, `passage` is 0.082 and `calm` about 0.50: the amplitude
  // is halved, while the zoom keeps about 75%.
  const calm = Math.min(1, (0.54 + clamp01(passage) ** 0.78 * 0.46) * (0.72 + impact * 1.1));
  scaleBeatMotion(motion, {
    amp: calm,
    zoomAmp: 0.58 + calm * 0.34,
    phiAmp: 0.62 + calm * 0.3,
    thetaAmp: 0.62 + calm * 0.28,
    rollAmp: 0.66 + calm * 0.24,
    release: 0.86 + calm * 0.16,
  });
}

/** Lets a live beat take over the event that a map has planned for the same kick; false when there's none. */
function mergeRealtimeBeatCamera(time: number, amp: number, tone: BeatCameraEvent) {
  let nearest: BeatCameraEvent | null = null;
  // Starts at the window's width and shrinks with each closer event. An event exactly at the
  // window's edge doesn't count, and of two equally near ones the first in the list wins.
  let distance = beatCam.realtimeMergeWindow;
  for (const event of beatCam.events) {
    const away = Math.abs(event.hit - time);
    if (away >= distance) continue;
    distance = away;
    nearest = event;
  }
  if (!nearest) return false;
  nearest.hit = time;
  // The kick is already sounding, so the envelope is entered 42% into its attack instead of at its
  // foot.
  nearest.start = beatCameraClock() - nearest.attack * 0.42;
  // The larger amplitude wins, but a planned 0.8 is brought down to 0.62. Role, phase, mass and
  // the envelope's durations stay as planned.
  nearest.amp = Math.min(0.62, Math.max(nearest.amp, amp));
  for (const key of ['zoomAmp', 'thetaAmp', 'phiAmp', 'rollAmp', 'body', 'snap'] as const) {
    nearest[key] = Math.max(nearest[key], tone[key]);
  }
  nearest.mode = tone.mode;
  nearest.dj ||= tone.dj;
  return true;
}

// ---- Every frame ----

function beatCameraClock(): number {
  // Without an audio element the scene's time stands in, so live beats can still be given a start.
  return audio ? audio.currentTime : uniforms.uTime.value;
}

/** Turns the beats under way into this frame's kicks in `beatCam`. */
function updateBeatCamera(dt: number) {
  if (!audio || audio.paused) {
    // Powers of `dt` make the fade independent of the frame rate: after a second 5% of the kicks
    // and 8% of the punch remain.
    const fade = 0.05 ** dt;
    beatCam.punch *= 0.08 ** dt;
    beatCam.thetaKick *= fade;
    beatCam.phiKick *= fade;
    beatCam.radiusKick *= fade;
    beatCam.rollKick *= fade;
    beatCam.events.length = 0;
    return; // a jump made meanwhile is met once it plays on
  }
  const now = beatCameraClock();
  // A negative previous time means there's nothing to compare with yet. Jumps in both directions
  // count, and the check must run before `prevAudioTime` is overwritten.
  if (beatCam.prevAudioTime >= 0 && Math.abs(now - beatCam.prevAudioTime) > 0.55) {
    if (djMode.active) syncPodcastDjMapCursor(now, false);
    else syncBeatCameraToTime(now);
  }
  beatCam.prevAudioTime = now;

  // Must run before the lines below, as it also fills `beatMotionTarget`.
  const punch = aimBeatCamera(now);
  const target = beatMotionTarget;
  beatCam.punch = followKick(beatCam.punch, punch, byMode(0.72, 0.82), byMode(0.38, 0.44));
  beatCam.thetaKick = followKick(beatCam.thetaKick, target.theta, byMode(0.7, 0.8), byMode(0.36, 0.42));
  beatCam.phiKick = followKick(beatCam.phiKick, target.phi, byMode(0.7, 0.8), byMode(0.36, 0.42));
  beatCam.radiusKick = followKick(beatCam.radiusKick, target.radius, byMode(0.72, 0.82), byMode(0.34, 0.4));
  beatCam.rollKick = followKick(beatCam.rollKick, target.roll, byMode(0.72, 0.82), byMode(0.38, 0.44));
}

/** One share of the way when the kick grows, to either side, another when it fades. */
function followKick(value: number, target: number, grow: number, fade: number) {
  // With a growing share of 0.72, a kick at 0 heading for 0.5 goes to 0.36, then to about 0.46.
  return value + (target - value) * (Math.abs(target) > Math.abs(value) ? grow : fade);
}

/** Gives the punch to go for and sets `beatMotionTarget`. Drops the events that are over. */
function aimBeatCamera(now: number) {
  const { events } = beatCam;
  let lead: BeatCameraEvent | null = null;
  let punch = 0;
  let leadValue = 0;
  // Runs backwards so that removing an event doesn't skip its neighbour. With equal punches the
  // later entry leads.
  for (let i = events.length - 1; i >= 0; i--) {
    const event = events[i];
    const value = beatEnvelope(event, now - event.start);
    // Only -1 means over. An event yet to begin gives 0: it stays in the list but can't lead.
    if (value < 0) {
      events.splice(i, 1);
    } else if (value * event.amp > punch) {
      lead = event;
      leadValue = value;
      punch = value * event.amp;
    }
  }
  const target = beatMotionTarget;
  // The branches below set only some of the fields, so the last frame's values must go first.
  // Events without `dj` leave theta at 0.
  target.theta = target.phi = target.radius = target.roll = 0;
  if (!lead) return 0;

  const { combo, zoomAmp, phiAmp, rollAmp } = lead;
  const side = Math.sin(lead.phase) >= 0 ? 1 : -1;
  // 0 at the envelope's peak, 0.5 at a height of 0.625, 1 from 0.25 down; it gives the roll more
  // weight on the way in and out.
  const flick = 1 - clamp01((leadValue - 0.25) / 0.75);
  if (combo === 'push') {
    target.radius = punch * zoomAmp * 0.72;
    target.phi = punch * -0.0014;
  } else if (combo === 'drop') {
    target.radius = punch * zoomAmp * 0.46;
    target.phi = punch * phiAmp * 0.92;
  } else if (combo === 'rebound') {
    target.radius = punch * zoomAmp * 0.3;
    target.phi = punch * phiAmp * -0.22;
  } else if (combo === 'accent') {
    target.radius = punch * zoomAmp * 0.9;
    target.phi = punch * -0.0022;
    target.roll = side * punch * rollAmp * (0.45 + flick * 0.3);
  } else {
    // Downbeats and unknown roles take the full zoom. Only `drop` and `rebound` use `phiAmp`; the
    // other roles tilt by a small fixed share of the punch.
    target.radius = punch * zoomAmp;
    target.phi = punch * -0.0032;
  }
  if (!lead.dj) return punch;

  target.theta = side * punch * lead.thetaAmp * (0.7 + lead.body * 0.65 + lead.snap * 0.35);
  // Adds to the roll that an accent has already set above.
  if (lead.mode === 'snap' || combo === 'accent') target.roll += side * punch * rollAmp * (0.52 + flick * 0.34);
  if (combo === 'downbeat') target.radius *= 1.06;
  if (combo === 'drop') target.phi *= 1.18;
  return Math.min(0.9, punch * (1.04 + lead.mass * 0.1));
}

/** The envelope's height 0..1 so many seconds after its start; -1 once it's over. */
function beatEnvelope({ attack, hold, release }: BeatCameraEvent, seconds: number) {
  if (seconds < 0) return 0;
  if (seconds < attack) return easeBeatCamera(seconds / attack);
  if (seconds < attack + hold) return 1;
  const fading = (seconds - attack - hold) / release;
  // With attack 0.02, hold 0.03 and release 0.2, the height 0.15 s after the start is 0.5.
  return fading <= 1 ? 1 - easeBeatCamera(fading) : -1;
}

/** Slow at both ends; takes any number, gives 0..1. */
function easeBeatCamera(x: number) {
  const t = clamp01(x);
  return t * t * (3 - 2 * t);
}

// ---- Track starts and jumps ----

/** Forgets all beats, for playback from `t` seconds on. `preserveMomentum` lets the camera swing on. */
function resetBeatCameraSync(t: number, options: { preserveMomentum?: boolean } = {}) {
  beatCam.nextIdx = 0;
  beatCam.events.length = 0;
  // Far enough back that a beat at 0 s isn't refused as too soon.
  beatCam.lastTriggerAt = -10;
  beatCam.lastRealtimeAt = -10;
  // Noting the new position keeps `updateBeatCamera` from taking the same jump for another one.
  beatCam.prevAudioTime = finiteOr(t, -1);
  resetRealtimeBeatEngine();
  if (options.preserveMomentum) return;
  beatCam.punch = 0;
  beatCam.thetaKick = 0;
  beatCam.phiKick = 0;
  beatCam.radiusKick = 0;
  beatCam.rollKick = 0;
  camPunch = 0;
}

function syncBeatCameraToTime(t: number) {
  // The reset puts the cursor at 0, so it has to come before the alignment.
  resetBeatCameraSync(t);
  alignBeatCameraCursorToTime(t);
}

/** Moves the cursor past the beats that are too near to be met in time. */
function alignBeatCameraCursorToTime(t: number) {
  if (currentBeatMap) beatCam.nextIdx = firstBeatFrom(cameraBeatList(currentBeatMap), t + beatCam.lookahead);
}

/** A small punch to open a track with, and room for its first beat. */
function primeCinemaAfterTrackStart(_label?: string) {
  if (!fx.cinema || cameraShake() <= 0.001) return;
  cinemaDynamics.scale = Math.max(cinemaDynamics.scale, 0.92);
  // Puts the last trigger at least 0.48 s back; an older time stays.
  beatCam.lastTriggerAt = Math.min(beatCam.lastTriggerAt || -10, (audio?.currentTime || 0) - 0.48);
  // The maxima keep a stronger swing already under way from being cut down.
  beatCam.punch = Math.max(beatCam.punch, 0.16);
  beatCam.radiusKick = Math.max(beatCam.radiusKick, 0.085);
  beatCam.phiKick = Math.max(beatCam.phiKick, 0.0048);
  // Pushes on to the side the camera already leans to; from 0 it goes to the positive side.
  beatCam.thetaKick += beatCam.thetaKick < 0 ? -0.0022 : 0.0022;
  camPunch = Math.max(camPunch, 0.11);
}
