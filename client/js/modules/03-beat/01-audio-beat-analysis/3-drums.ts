// The drums that the analysis finds by itself: sudden rises of the lowest band, and a grid laid over them.

interface LowOnset {
  frame: number;
  /** How far it stands out from the half second before. */
  score: number;
}

/** An onset stands out from so many frames before it. */
const ONSET_CONTEXT = 50;

async function findLowOnsets({ low, frames }: BeatBands, superseded: () => boolean): Promise<LowOnset[] | null> {
  const onsets: LowOnset[] = [];
  const search = (from: number, to: number) => addLowOnsets(onsets, low.rises, Math.max(ONSET_CONTEXT, from), to);
  return (await workInSlices(frames - 5, 4000, () => !superseded(), search)) ? onsets : null;
}

/** Adds the onsets among the frames from `start` to before `end`. */
function addLowOnsets(onsets: LowOnset[], rises: Float32Array, start: number, end: number): void {
  let last = onsets.at(-1)?.frame ?? -Infinity;
  for (let frame = start; frame < end; frame++) {
    const rise = rises[frame];
    // Most frames fall out here; on a plateau the first one counts.
    if (rise <= rises[frame - 1] || rise < rises[frame + 1] || frame - last < 12) continue;
    let sum = 0;
    let squares = 0;
    for (let i = frame - ONSET_CONTEXT; i < frame; i++) {
      sum += rises[i];
      squares += rises[i] * rises[i];
    }
    const mean = sum / ONSET_CONTEXT;
    const deviation = Math.sqrt(Math.max(0, squares / ONSET_CONTEXT - mean * mean));
    const threshold = mean + deviation * 2.35 + 0.0045;
    if (rise <= threshold) continue;
    onsets.push({ frame, score: (rise - threshold) / Math.max(0.006, deviation + mean * 0.35) });
    last = frame;
  }
}

function describeOnsets(bands: BeatBands, onsets: LowOnset[]): BeatEvent[] {
  const scores = onsets.map(({ score }) => score);
  const usual = scores.length ? percentileOf(scores, 0.75) : 1;
  const strong = scores.length ? percentileOf(scores, 0.92) : 1;
  return onsets.map(({ frame, score }, index) => {
    const { low, body, snap, drumLike } = readDrumTone(bands, frame);
    const strength = clampRange((score - usual * 0.36) / Math.max(0.001, strong - usual * 0.36), 0.18, 1);
    return {
      time: frame * bands.frameSec,
      strength,
      confidence: clampRange(score / Math.max(0.001, strong), 0.22, 1),
      primary: drumLike && strength >= 0.5,
      camera: drumLike && strength >= 0.42,
      low,
      body,
      snap,
      mass: clampRange(low * 0.72 + body * 0.36 + strength * 0.2, 0.25, 1),
      sharpness: clampRange(snap * 1.55 + strength * 0.1, 0.08, 1),
      index,
    };
  });
}

/**
 * The beats for the camera, as the drums have them, and the seconds between two, 0 without a steady rhythm. Changes the
 * records: those that fit the rhythm become main beats more easily.
 */
function layDrumGrid(bands: BeatBands, records: BeatEvent[]): { beats: BeatEvent[]; step: number } {
  const strongTimes = records.filter(beat => beat.camera && beat.strength! > 0.55).map(({ time }) => time);
  const step = medianGap(strongTimes, 0.26, 0.86);
  if (step) {
    records.forEach((beat, i) => {
      const gapBefore = i ? beat.time - records[i - 1].time : step;
      const gapAfter = i + 1 < records.length ? records[i + 1].time - beat.time : step;
      const fits = Math.min(Math.abs(gapBefore - step), Math.abs(gapAfter - step)) <= step * 0.32;
      beat.primary = beat.camera && beat.strength! >= (fits ? 0.42 : 0.58);
    });
  }
  if (step < 0.38 || step > 0.88 || strongTimes.length < 4) {
    return { beats: records.filter(beat => beat.camera), step };
  }

  const beats: BeatEvent[] = [];
  let time = strongTimes[0];
  while (time - step > 0.2) time -= step;
  while (time <= bands.duration - 0.05) {
    const drum = nearestBeat(records, time, Math.min(0.18, step * 0.3));
    if (drum?.camera) {
      drum.primary = true;
      drum.strength = Math.max(0.54, drum.strength!);
      drum.confidence = Math.max(0.58, drum.confidence!);
      beats.push(drum);
      // From the drum's own time: the step is rounded, and its error would grow with every beat.
      time = drum.time;
    } else {
      const { low, body, snap, drumLike } = readDrumTone(bands, beatFrameAt(bands, time));
      if (drumLike) {
        beats.push({
          time,
          strength: 0.53,
          confidence: 0.6,
          primary: true,
          low,
          body,
          snap,
          mass: clampRange(low * 0.72 + body * 0.36 + 0.16, 0.35, 0.82),
          sharpness: clampRange(snap * 1.25, 0.08, 0.65),
          index: beats.length,
        });
      }
    }
    time += step;
  }
  return { beats, step };
}

/** The first of the nearest ones closer than `windowSec`. */
function nearestBeat(beats: BeatEvent[], time: number, windowSec: number): BeatEvent | undefined {
  let nearest: BeatEvent | undefined;
  for (const beat of beats) {
    const away = Math.abs(beat.time - time);
    if (away < windowSec) {
      nearest = beat;
      windowSec = away;
    } else if (beat.time > time) {
      break;
    }
  }
  return nearest;
}
