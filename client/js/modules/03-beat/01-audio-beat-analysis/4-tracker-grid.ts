// The tracker's beats as beats of the player: each is weighed by what sounds there, and gets its place in a bar of four.

/** What a beat of the tracker's is judged by. */
interface TrackerBeat extends ReturnType<typeof readDrumTone> {
  time: number;
  /** The drum that the analysis found here. */
  drum?: BeatEvent;
  lowRise: number;
  bodyRise: number;
  snapRise: number;
  power: number;
}

type TrackerMeasure = 'power' | 'lowTone' | 'bodyTone' | 'snapTone' | 'lowRise' | 'bodyRise' | 'snapRise';

/** Null when the tracker has found too little. `drumStep` stands in for a grid without a step of its own. */
function placeTrackerBeats(
  bands: BeatBands,
  records: BeatEvent[],
  reply: TempoTrackerReply | null,
  drumStep: number,
  profile: CinemaAnalysisProfile,
): { beats: BeatEvent[]; step: number } | null {
  const { duration } = bands;
  let times = normalizeTempoTrackerBeats(reply?.beats ?? [], duration);
  let between = timesWithinTrack(reply?.between ?? [], duration);
  const step = medianGap(times, 0.36, 1);
  if (times.length < 4) return null;
  const offset = estimateTempoPhaseOffset(times, records, step || drumStep, duration);
  const moved = moveBeats(times, offset, duration);
  // Kicks and swung notes gather beside the beat, too: a grid on which something strikes already stays there.
  if (offset && strikesMet(bands, moved) > 1.5 * strikesMet(bands, times)) {
    times = moved;
    between = moveBeats(between, offset, duration);
  }
  if (profile.softGroove && profile.phaseScan) {
    times = moveBeats(times, estimateSoftGrooveTempoOffset(bands, times, step), duration);
  }
  if (profile.softGroove && profile.localRefine) {
    times = times.map(time => refineSoftGrooveBeatTime(bands, time, step).time);
  }

  const beats = weighTrackerBeats(bands, times, records, step, profile.softGroove);
  if (beats.length < 4) return null;
  if (profile.sparseCamera) return { beats: thinSoftGrooveCameraBeats(bands, beats, step, profile), step };
  const all = [...beats, ...between.map(time => beatHeldBack(bands, time))];
  return { beats: all.sort((a, b) => a.time - b.time), step };
}

/** It's known, but moves nothing: with every beat of a fast song, the picture would be restless. */
function beatHeldBack(bands: BeatBands, time: number): BeatEvent {
  const { low, body, snap } = readDrumTone(bands, beatFrameAt(bands, time));
  const flags = { primary: false, camera: false, pulse: false };
  return { time, strength: 0.3, confidence: 0.52, impact: 0.1, low, body, snap, ...flags };
}

/** Those that stay within the track. */
function moveBeats(times: number[], offset: number, duration: number): number[] {
  return timesWithinTrack(
    times.map(time => time + offset),
    duration,
  );
}

/** How strongly the sound rises at these times, together. */
function strikesMet(bands: BeatBands, times: number[]): number {
  const strike = (frame: number) =>
    bandRise(bands.low, frame) + bandRise(bands.body, frame) + bandRise(bands.snap, frame);
  return times.reduce((sum, time) => {
    const frame = clampRange(beatFrameAt(bands, time), 2, bands.frames - 3);
    return sum + Math.max(...[-2, -1, 0, 1, 2].map(away => strike(frame + away)));
  }, 0);
}

function weighTrackerBeats(
  bands: BeatBands,
  times: number[],
  records: BeatEvent[],
  step: number,
  softGroove: boolean,
): BeatEvent[] {
  const windowSec = clampRange((step || 0.6) * 0.24, 0.095, 0.16);
  const tracked = times.map((time): TrackerBeat => {
    const frame = beatFrameAt(bands, time);
    const tone = readDrumTone(bands, frame);
    const drum = nearestBeat(records, time, windowSec);
    const lowRise = bandRise(bands.low, frame);
    const bodyRise = bandRise(bands.body, frame);
    const snapRise = bandRise(bands.snap, frame);
    let power =
      tone.lowTone * 0.44 + tone.bodyTone * 0.16 + tone.snapTone * 0.08 + Math.min(1.8, tone.dominance) * 0.16;
    if (softGroove) power = softGroovePower(bands, frame, tone);
    power += (drum?.strength ?? 0) * (softGroove ? 0.3 : 0.46);
    return { ...tone, time, drum, lowRise, bodyRise, snapRise, power };
  });

  // Each measure counts by where it lies among the track's beats.
  const relative = (measure: TrackerMeasure, ceilingShare = 0.9) => {
    const values = tracked.map(beat => beat[measure]);
    const floor = Math.max(0.001, percentileOf(values, 0.25));
    const ceiling = Math.max(floor + 0.001, percentileOf(values, ceilingShare));
    return (beat: TrackerBeat) => clamp01((beat[measure] - floor) / (ceiling - floor));
  };
  const measures = {
    power: relative('power'),
    low: relative('lowTone', 0.88),
    body: relative('bodyTone'),
    snap: relative('snapTone'),
    lowRise: relative('lowRise'),
    bodyRise: relative('bodyRise'),
    snapRise: relative('snapRise'),
  };
  return tracked.map((beat, index) => {
    const power = measures.power(beat);
    const low = measures.low(beat);
    const body = measures.body(beat);
    const lowRise = measures.lowRise(beat);
    const bodyRise = measures.bodyRise(beat);
    const grooveEvidence = lowRise * 0.52 + bodyRise * 0.48 + low * 0.2 + body * 0.18;
    const levels = { power, low, body, lowRise, bodyRise, grooveEvidence };
    const weight = softGroove
      ? weighSoftGrooveBeat({ ...levels, snapRise: measures.snapRise(beat) }, beat.drum, index)
      : weighBeat({ ...levels, snap: measures.snap(beat) }, beat.drum, index);
    const { impact, strength, camera, pulse } = weight;

    const lowShare = clampRange(beat.low * 0.82 + low * 0.18, 0.22, 0.78);
    const confidence = beat.drum ? Math.max(0.6, beat.drum.confidence!) : Math.max(0.52, 0.48 + power * 0.28);
    return {
      time: beat.time,
      strength,
      confidence,
      primary: camera,
      camera,
      pulse,
      impact,
      grooveEvidence,
      low: lowShare,
      body: beat.body,
      snap: beat.snap,
      mass: clampRange(lowShare * 0.68 + beat.body * 0.24 + strength * 0.16, 0.35, 0.86),
      sharpness: clampRange(beat.snap * 1.18, 0.08, 0.65),
      combo: LOCAL_BEAT_COMBOS[1 + (index % 4)],
      index,
    };
  });
}

interface BeatWeight {
  impact: number;
  strength: number;
  camera: boolean;
  pulse: boolean;
}

/** The first beat of a bar passes more easily and strikes harder, the third a little. */
function weighBeat(
  { power, low, body, snap }: Record<'power' | 'low' | 'body' | 'snap', number>,
  drum: BeatEvent | undefined,
  index: number,
): BeatWeight {
  const slot = index % 4;
  let impact = clamp01(power * 0.5 + low * 0.24 + body * 0.18 + snap * 0.08);
  if (drum) impact = Math.max(impact, Math.min(1, drum.strength! * 0.58 + (drum.primary ? 0.08 : 0)));
  const camera = impact >= 0.2 || (slot === 0 && impact >= 0.15 && (low > 0.2 || body > 0.26));
  const pulse = impact >= 0.24 || (slot === 0 && impact >= 0.18);

  let strength = 0.26 + power * 0.23 + low * 0.1 + body * 0.08 + snap * 0.04;
  if (camera) strength += slot === 0 ? 0.14 : slot === 2 ? 0.06 : 0;
  if (drum) strength = Math.max(strength, 0.42 + drum.strength! * 0.28);
  if (camera && slot === 0) strength = Math.max(strength, 0.54 + impact * 0.16);
  if (!camera) strength = Math.min(strength, 0.36);
  return { impact, strength: clampRange(strength, 0.3, 0.82), camera, pulse };
}
