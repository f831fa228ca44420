// For songs whose groove is soft and whose voice is strong: beats are judged by how the drums rise rather than by how
// loud they are, moved to the nearest groove, and thinned to the few that the song is felt by.

type BeatProfileFlags = Pick<CinemaAnalysisProfile, 'introPattern'>;

interface GrooveSpot {
  frame: number;
  time: number;
  /**
   * Never below `centreScore`, as the search starts from that and moves on only to something
   * better. For a frame beside the centre, the discount for distance is already taken off.
   */
  score: number;
  /** The score where the search began. */
  centreScore: number;
}

/** How clearly the drums rise in a frame over the voice, 0 and up. */
function softGrooveFrameScore(bands: BeatBands, frame: number): number {
  const f = clampRange(Math.round(frame), 0, bands.frames - 1);
  const tone = (band: BeatBand) => bandTone(band, f, 2.2);
  const rise = (band: BeatBand) => bandRise(band, f, 2.6);
  const lowRise = rise(bands.low);
  const bodyRise = rise(bands.body);
  // A rise weighs about twice as much as a level, so a held bass note scores far less than a
  // struck one.
  const drums =
    lowRise * 0.52 +
    bodyRise * 0.42 +
    rise(bands.snap) * 0.08 +
    tone(bands.low) * 0.24 +
    tone(bands.body) * 0.22 +
    tone(bands.snap) * 0.05;
  // The voice counts only as far as the vocal band exceeds what the drums explain, since a hit can
  // sound there too. With all rises and the vocal level at 1, 1 + 0.3 - 1.08 - 0.18 leaves 0.04,
  // which costs next to nothing.
  const voice = rise(bands.vocal) + tone(bands.vocal) * 0.3 - (lowRise + bodyRise) * 0.54 - 0.18;
  return Math.max(0, drums - Math.max(0, voice) * 0.18);
}

/** A tracker beat's power without its drum. */
function softGroovePower(bands: BeatBands, frame: number, tone: ReturnType<typeof readDrumTone>): number {
  const lowRise = bandRise(bands.low, frame);
  const bodyRise = bandRise(bands.body, frame);
  const voice = bandRise(bands.vocal, frame) + tone.vocalTone * 0.22 - (lowRise + bodyRise) * 0.5 - 0.14;
  // This can fall slightly below 0 where a voice sounds without drums. That does no harm:
  // `weighTrackerBeats` ranks the power among the track's beats and clamps it.
  return (
    tone.lowTone * 0.26 +
    tone.bodyTone * 0.24 +
    lowRise * 0.34 +
    bodyRise * 0.32 +
    bandRise(bands.snap, frame) * 0.06 +
    Math.min(1.7, tone.dominance) * 0.1 -
    Math.max(0, voice) * 0.16
  );
}

/**
 * The counterpart of `weighBeat`, with rises weighed in. The levels lie between 0 and 1 relative
 * to the track's other beats, except `grooveEvidence`, which can reach 1.38.
 */
function weighSoftGrooveBeat(
  levels: Record<'power' | 'low' | 'body' | 'lowRise' | 'bodyRise' | 'snapRise' | 'grooveEvidence', number>,
  drum: BeatEvent | undefined,
  index: number,
): BeatWeight {
  const { power, low, body, lowRise, bodyRise, snapRise, grooveEvidence } = levels;
  const slot = index % 4;
  let impact = clamp01(power * 0.34 + low * 0.18 + body * 0.18 + lowRise * 0.24 + bodyRise * 0.24 + snapRise * 0.04);
  // A drum can only raise the impact, and to no more than 0.72. A main one of strength 0.5 gives
  // 0.21 + 0.06 = 0.27, enough for both camera and pulse by itself.
  if (drum) impact = Math.max(impact, Math.min(0.72, drum.strength! * 0.42 + (drum.primary ? 0.06 : 0)));
  const camera = impact >= 0.19 || (slot === 0 && impact >= 0.135 && grooveEvidence >= 0.32);
  const pulse = impact >= 0.23 || (slot === 0 && impact >= 0.165 && grooveEvidence >= 0.28);

  let strength = 0.24 + power * 0.18 + low * 0.08 + body * 0.08 + lowRise * 0.13 + bodyRise * 0.12;
  if (camera) strength += 0.9 * (slot === 0 ? 0.14 : slot === 2 ? 0.06 : 0);
  if (drum) strength = Math.max(strength, 0.36 + drum.strength! * 0.22);
  if (camera && slot === 0) strength = Math.max(strength, 0.5 + impact * 0.15);
  if (camera && slot === 2) strength = Math.max(strength, 0.43 + impact * 0.1);
  // Has to come after the drum's minimum, which is above 0.36 and would otherwise lift a beat that
  // doesn't move the camera.
  if (!camera) strength = Math.min(strength, 0.34);
  return { impact, strength: clampRange(strength, 0.28, 0.76), camera, pulse };
}

// ---- Where the groove is ----

function bestSoftGrooveFrameNear(bands: BeatBands, time: number, radiusSec = 0.04): GrooveSpot {
  const centre = beatFrameAt(bands, time);
  const radius = Math.max(1, Math.round(Math.max(0.01, radiusSec) / bands.frameSec));
  const centreScore = softGrooveFrameScore(bands, centre);
  let frame = centre;
  let score = centreScore;
  for (let f = Math.max(0, centre - radius); f <= Math.min(bands.frames - 1, centre + radius); f++) {
    // The discount grows to 16% at the edge of the radius, so a frame there must score over 1.19
    // times the centre's to win. On a tie the centre stays, or else the earlier frame.
    const candidate = softGrooveFrameScore(bands, f) * (1 - (0.16 * Math.abs(f - centre)) / radius);
    if (candidate <= score) continue;
    frame = f;
    score = candidate;
  }
  return { frame, time: frame * bands.frameSec, score, centreScore };
}

/** How well the grid fits the groove when it's moved by `offset` seconds. */
function scoreSoftGrooveTempoOffset(bands: BeatBands, times: number[], offset: number, step: number): number {
  // Kept narrow, 0.0225 s for a step of 0.5: with a wide radius, neighbouring offsets would find
  // the same hits and score alike.
  const radiusSec = clampRange((step || 0.55) * 0.045, 0.014, 0.026);
  // In long lists every second beat is enough. `k` stays even then, so only the first and third
  // beats of each bar are scored, still with their own weights.
  const stride = times.length > 720 ? 2 : 1;
  let sum = 0;
  let weights = 0;
  for (let k = 0; k < times.length; k += stride) {
    const time = times[k] + offset;
    if (!(time >= 1 && time <= bands.duration - 0.4)) continue;
    const weight = [1.22, 0.88, 1.06, 0.88][k % 4];
    sum += weight * bestSoftGrooveFrameNear(bands, time, radiusSec).score;
    weights += weight;
  }
  // A mean rather than a sum, so an offset isn't marked down for pushing beats out of the range
  // that counts.
  return weights ? sum / weights : 0;
}

/** The seconds by which the whole grid should move. */
function estimateSoftGrooveTempoOffset(bands: BeatBands, times: number[], step: number): number {
  if (times.length < 8 || !step) return 0;
  // Less than half a step, so that the grid can't slide onto the notes halfway between beats. A
  // step of 0.5 is searched from -0.16 to 0.16 s.
  const furthest = clampRange(step * 0.32, 0.075, 0.2);
  const unmoved = scoreSoftGrooveTempoOffset(bands, times, 0, step);
  let best = 0;
  let bestScore = unmoved;
  for (let k = 0; -furthest + k * 0.01 <= furthest; k++) {
    const offset = -furthest + k * 0.01;
    const score = scoreSoftGrooveTempoOffset(bands, times, offset, step);
    if (score <= bestScore) continue;
    best = offset;
    bestScore = score;
  }
  // The whole grid moves only for a clear gain: a score of 0.8 where it stands must be beaten by
  // more than 0.844, and by a shift of at least 14 ms.
  return Math.abs(best) >= 0.014 && bestScore > unmoved * 1.055 ? best : 0;
}

/** Moves one beat to the groove beside it, if that is clearly better. */
function refineSoftGrooveBeatTime(bands: BeatBands, time: number, step: number) {
  const best = bestSoftGrooveFrameNear(bands, time, clampRange((step || 0.55) * 0.095, 0.024, 0.058));
  // Rounding to frames alone shifts a time by up to 5 ms, which is no reason to move. The better
  // score is the discounted one, so a frame at the radius's edge needs about 1.24 times the
  // centre's.
  const stays = Math.abs(best.time - time) < 0.011 || best.score < best.centreScore * 1.045;
  return { time: stays ? time : best.time, score: best.score, centreScore: best.centreScore };
}

// ---- The few beats that count ----

/** A beat and how much of the song's mood it carries. */
interface MoodBeat {
  beat: BeatEvent;
  mood: number;
}

/** Follows the pattern of the intro where there is one, else takes a beat about every two seconds. */
function thinSoftGrooveCameraBeats(
  bands: BeatBands,
  events: BeatEvent[],
  step: number,
  { introPattern }: BeatProfileFlags,
): BeatEvent[] {
  if (events.length < 6) return events;
  const { duration } = bands;
  // A step of 0 falls through to the median gap and then to 0.82. It has to be above 0, because
  // the doubling below would never get 0 to 1.35.
  const gridStep = Math.max(
    0.001,
    step ||
      medianGap(
        events.map(({ time }) => time),
        0.3,
        1.2,
      ) ||
      0.82,
  );
  // The mood isn't limited to 1, as `grooveEvidence` isn't either. The thresholds further down are
  // set against this sum, so changing a weight here shifts them all.
  const moods = events.map((beat): MoodBeat => {
    const { grooveEvidence = 0, impact = 0, strength = 0, low = 0, body = 0 } = beat;
    return { beat, mood: grooveEvidence * 0.56 + impact * 0.34 + strength * 0.18 + low * 0.1 + body * 0.08 };
  });
  const pattern = introPattern ? followSoftGrooveIntro(bands, moods) : [];
  if (pattern.length >= 8) return pattern;

  // Doubling keeps the rail on the grid's beats: 0.5 becomes 2 s, and every fourth beat lies on
  // the rail.
  let railStep = gridStep;
  while (railStep < 1.35) railStep *= 2;
  railStep = clampRange(railStep, 1.42, 2.12);
  let multiple = Math.max(1, Math.round(railStep / gridStep));
  if (multiple === 1 && gridStep < 1.2) multiple = 2;
  const phaseOf = ({ beat }: MoodBeat, position: number) => (beat.index ?? position) % multiple;
  const phases = new Array<number>(multiple).fill(0);
  moods.forEach((entry, position) => {
    const { time } = entry.beat;
    if (time < 1 || time > duration - 0.65) return;
    // Each beat votes with its mood for its phase, the first 70 seconds a little more. The phase
    // with the highest sum becomes the rail, the earliest one on a tie.
    phases[phaseOf(entry, position)] += entry.mood * (time < 70 ? 1.18 : time < 205 ? 1 : 0.94);
  });
  const bestPhase = phases.indexOf(Math.max(...phases));

  const minGap = Math.max(1.12, railStep * 0.68);
  const onRail = (entry: MoodBeat, position: number) => phaseOf(entry, position) === bestPhase;
  let kept = selectSoftGrooveBeats(moods, minGap, onRail);
  // One beat per 3.2 seconds, 75 for a track of 240. If the rail yields fewer, it's given up: all
  // active beats then compete under the lower threshold, with only the gap between them.
  const expected = Math.max(16, Math.floor((duration || 0) / 3.2));
  if (kept.length < expected) {
    const active = moods.filter(({ beat }) => beat.camera !== false && beat.pulse !== false);
    kept = selectSoftGrooveBeats(active, minGap, () => true);
  }
  return kept.length >= 4 ? kept : events.filter(({ camera }) => camera !== false);
}

/** Beats off the rail are taken only as accents. */
function selectSoftGrooveBeats(
  moods: MoodBeat[],
  minGap: number,
  onRail: (entry: MoodBeat, position: number) => boolean,
): BeatEvent[] {
  const kept: BeatEvent[] = [];
  let last: MoodBeat | null = null;
  moods.forEach((entry, position) => {
    const { beat, mood } = entry;
    const gap = last ? beat.time - last.beat.time : Infinity;
    const accent = !onRail(entry, position);
    // An accent needs more than the minimum gap, so it's always added below and never replaces a
    // beat already kept.
    if (mood < (accent ? 0.82 : 0.28) || (accent && gap < minGap * 1.18)) return;
    const combo = kept.length % 2 ? 'rebound' : 'downbeat';
    const taken = { ...softGrooveCopy(entry, accent), combo };
    if (gap >= minGap) kept.push(taken);
    else if (mood > last!.mood + 0.05) kept[kept.length - 1] = taken;
    else return;
    // Only a beat that was taken moves the reference. Those passed over don't shorten the gap of
    // the next.
    last = entry;
  });
  return kept;
}

/**
 * The flags are set whatever they were, since being chosen is what lets a beat move the camera.
 * The source stays unchanged; its time, confidence and shares carry over.
 */
function softGrooveCopy({ beat, mood }: MoodBeat, accent: boolean): BeatEvent {
  const impact = (beat.impact ?? beat.strength ?? 0.3) * (accent ? 0.76 : 0.66) + mood * 0.07;
  const strength = (beat.strength ?? 0.34) * (accent ? 0.76 : 0.68) + mood * 0.055;
  return {
    ...beat,
    primary: true,
    camera: true,
    pulse: true,
    impact: clampRange(impact, 0.18, accent ? 0.58 : 0.5),
    strength: clampRange(strength, 0.3, accent ? 0.64 : 0.56),
    mass: clampRange((beat.mass ?? 0.48) * 0.78, 0.28, 0.6),
    sharpness: clampRange((beat.sharpness ?? 0.1) * 0.66, 0.05, 0.32),
  };
}

// ---- The intro's pattern ----

function upperMedian(values: number[]): number {
  // Sorts a copy, as callers still need the order. Of an even number it takes the upper middle
  // one, 1.9 from 1.4 and 1.9, and of none it gives 0.
  return [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;
}

/** One or two gaps between the intro's clearest beats, carried on to the track's end; empty when they're unclear. */
function followSoftGrooveIntro(bands: BeatBands, moods: MoodBeat[]): BeatEvent[] {
  const duration = bands.duration || 34;
  const rows = moods.filter(({ beat }) => beat.time >= 1.2 && beat.time <= Math.min(duration, 34));
  if (rows.length < 6) return [];
  const scores = rows.map(({ mood }) => mood).sort((a, b) => a - b);
  const floor = Math.max(0.34, scores[Math.min(scores.length - 1, Math.floor(scores.length * 0.58))]);
  const hits: MoodBeat[] = [];
  for (const row of rows) {
    // A beat below the floor still passes with a strong low share, if its mood is over 78% of the
    // floor.
    if (row.mood < floor && !((row.beat.low ?? 0) > 0.42 && row.mood > floor * 0.78)) continue;
    const last = hits[hits.length - 1];
    // Of beats closer than 1.08 s, the one with the most mood stays.
    if (!last || row.beat.time - last.beat.time >= 1.08) hits.push(row);
    else if (row.mood > last.mood) hits[hits.length - 1] = row;
  }
  if (hits.length < 5) return [];

  const gaps = hits
    .slice(1)
    .map(({ beat }, i) => beat.time - hits[i].beat.time)
    .filter(gap => gap >= 1.18 && gap <= 2.45);
  if (gaps.length < 4) return [];
  const first = gaps.slice(0, 8);
  const odd = upperMedian(first.filter((_, i) => i % 2 === 0));
  const even = upperMedian(first.filter((_, i) => i % 2 === 1));
  // Gaps of 1.5, 1.9, 1.5, 1.9 differ by more than 0.16 and stay a cycle of two. With 1.6 and 1.7
  // in turn, one gap of 1.7 serves for all.
  const cycle =
    odd && even && Math.abs(odd - even) > 0.16
      ? [clampRange(odd, 1.3, 2.22), clampRange(even, 1.3, 2.22)]
      : [clampRange(upperMedian(first), 1.42, 2.12)];
  const usualMood = Math.max(0.35, upperMedian(hits.map(({ mood }) => mood)));

  const meanGap = cycle.reduce((sum, gap) => sum + gap, 0) / cycle.length;
  const refineSec = clampRange(meanGap * 0.1, 0.14, 0.22);
  const searchSec = clampRange(meanGap * 0.13, 0.18, 0.26);
  const beats: BeatEvent[] = [];
  let time = hits[0].beat.time;
  for (let i = 0; i <= 800 && time < duration - 0.55; i++) {
    const spot = bestSoftGrooveFrameNear(bands, time, refineSec);
    // The search radius is rounded to whole frames, so a spot can lie slightly beyond `refineSec`.
    const refined = Math.abs(spot.time - time) <= refineSec ? spot.time : time;
    const match = moodiestNear(moods, refined, searchSec) ?? moodiestNear(moods, time, searchSec);
    const opens = i % cycle.length === 0;
    const beat = match
      ? softGrooveCopy(match, opens)
      : softGrooveBeatAt(bands, refined, Math.max(0.26, spot.score / Math.max(1, usualMood * 2.2)));
    beats.push({ ...beat, time: refined, index: i, combo: opens ? 'downbeat' : 'rebound' });
    // Goes on from the pattern's own time, not the refined one, so that small corrections don't
    // add up and pull the pattern away.
    time += cycle[i % cycle.length];
  }
  return beats;
}

/** The beat that counts most within the radius; the further away, the less it does. */
function moodiestNear(moods: MoodBeat[], time: number, radiusSec: number): MoodBeat | null {
  let best: MoodBeat | null = null;
  for (const { beat, mood } of moods) {
    const away = Math.abs(beat.time - time);
    if (away > radiusSec) continue;
    const score = Math.max(0, mood * (1 - (0.18 * away) / radiusSec));
    // Keeps the discounted mood, which later candidates are compared with and `softGrooveCopy`
    // then uses. At the edge of the radius, 0.8 counts as 0.656.
    if (!best || score > best.mood) best = { beat, mood: score };
  }
  return best;
}

/** A beat where the tracker has none. */
function softGrooveBeatAt(bands: BeatBands, time: number, mood: number): BeatEvent {
  const { low, body, snap } = readDrumTone(bands, beatFrameAt(bands, time));
  // With the lowest mood handed over, 0.26, strength is 0.314 and impact 0.196. Both are under the
  // limits in `choosePulseBeats`, so such a beat moves the camera without a pulse.
  return {
    time,
    strength: clampRange(0.3 + mood * 0.055, 0.3, 0.52),
    confidence: clampRange(0.46 + mood * 0.08, 0.46, 0.66),
    impact: clampRange(0.18 + mood * 0.06, 0.18, 0.48),
    primary: true,
    camera: true,
    pulse: true,
    low: clampRange(low, 0.22, 0.74),
    body,
    snap,
    mass: clampRange(low * 0.58 + body * 0.2, 0.3, 0.58),
    sharpness: clampRange(snap * 0.72, 0.05, 0.28),
  };
}
