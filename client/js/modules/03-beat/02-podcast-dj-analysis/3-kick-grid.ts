// Lays a steady grid over the kicks of a DJ mix or a podcast: one beat on every line, four to a bar, each as strong as
// the kick beside it. The grid follows the kicks, and its step may drift slowly from section to section.

interface KickRhythm {
  band: DjKickBand;
  kicks: DjKickCandidate[];
  /** Powers of a faint, a middling and an outstanding kick of this track. */
  faint: number;
  middling: number;
  outstanding: number;
  /** Seconds between two beats, of the track and of each of its sections. */
  step: number;
  sectionSec: number;
  sectionSteps: number[];
}

/** The phase is sought in so many seconds, from so many kicks. */
const DJ_PHASE_SEC = 180;
const DJ_PHASE_ANCHORS = 72;
const DJ_SHORTEST_STEP = 0.31;
const DJ_LONGEST_STEP = 0.86;

/** The beat map of a decoded track; null when `token` is outdated or DJ mode is left. The beat chip stays on. */
async function buildPodcastDjLowOnlyBeatMap(
  buffer: AudioBuffer | null | undefined,
  token: number,
): Promise<BeatMap | null> {
  if (!buffer) return null;
  const wanted = () => isDjAnalysisWanted(token);
  const stopped = () => {
    hideBeatChip();
    return null;
  };
  showBeatChip('DJ kick scan 0%');
  const band = await measureKickBand(buffer, wanted);
  if (!band) return stopped();
  showBeatChip('DJ locking kick grid...');
  const kicks = await findKicks(band, wanted);
  if (!kicks) return stopped();
  const { duration } = band;
  if (!kicks.length) {
    const none = { kicks: [], beats: [], pulseBeats: [], cameraBeats: [], visualBeatCount: 0 };
    return { ...none, tempoSource: 'podcast-dj-low-empty', duration, analyzedAt: Date.now() };
  }

  const { rhythm, start } = findKickRhythm(band, kicks);
  await yieldToPaint();
  if (!wanted()) return stopped();
  const beats = walkKickGrid(rhythm, start);
  const cameraBeats = beats.filter(beat => beat.camera);
  return {
    kicks: beats.map(({ time }) => time),
    beats,
    pulseBeats: beats
      .filter(beat => beat.pulse)
      .map(({ time, strength, impact, combo, low, body, snap }) => {
        return { time, strength, impact, combo, low, body, snap, dj: true };
      }),
    cameraBeats,
    gridStep: rhythm.step,
    sectionSteps: rhythm.sectionSteps,
    tempoSource: 'podcast-dj-low-offline',
    duration,
    visualBeatCount: cameraBeats.length,
    analyzedAt: Date.now(),
  };
}

// ---- Step and phase ----

/** `start` is the first line of the grid. */
function findKickRhythm(band: DjKickBand, kicks: DjKickCandidate[]): { rhythm: KickRhythm; start: number } {
  const [faint, middling, strong, outstanding] = percentilesOf(
    kicks.map(({ power }) => power),
    [0.3, 0.5, 0.9, 0.965],
  );
  // With some room, or of equal kicks every other one might fall out and suggest a slower step.
  let strongKicks = kicks.filter(({ power, lowTone }) => power >= 0.85 * middling && lowTone > 0.34);
  if (strongKicks.length < 16) strongKicks = kicks;
  const estimate = estimateKickStep(strongKicks) || estimateKickStep(kicks) || 0.5;
  const step = clampRange(estimate, 0.32, DJ_LONGEST_STEP);
  const rhythm: KickRhythm = {
    band,
    kicks,
    faint,
    middling,
    outstanding: Math.max(middling + 0.002, strong + 0.001, outstanding),
    step,
    sectionSec: band.duration > 3600 ? 96 : 72,
    sectionSteps: [],
  };

  const opening = Math.min(band.duration, DJ_PHASE_SEC);
  const anchors = strongKicks.filter(({ time }) => time < opening).slice(0, DJ_PHASE_ANCHORS);
  let anchor = strongKicks[0].time;
  let best = -Infinity;
  for (const { time } of anchors) {
    const score = scoreKickPhase(rhythm, time, step);
    if (score <= best) continue;
    best = score;
    anchor = time;
  }
  if (step / 2 >= DJ_SHORTEST_STEP && scoreKickPhase(rhythm, anchor, step / 2) > 1.04 * best) rhythm.step = step / 2;
  rhythm.sectionSteps = followKickSteps(rhythm, strongKicks);
  return { rhythm, start: gridStart(rhythm, anchor) };
}

/**
 * The seconds between two beats that most gaps between kicks are multiples of; 0 for fewer than three kicks. The gaps
 * vote in bins of 6 ms; the winner's longest gaps then tell the step as exactly as a long track needs it.
 */
function estimateKickStep(kicks: DjKickCandidate[]): number {
  if (kicks.length < 3) return 0;
  const binSec = 0.006;
  const bins = Math.round(DJ_LONGEST_STEP / binSec) + 2;
  const weights = new Float64Array(bins);
  const gapSums = new Float64Array(bins);
  const beatSums = new Float64Array(bins);
  for (let i = 0; i < kicks.length; i++) {
    for (let ahead = 1; ahead <= 9 && i + ahead < kicks.length; ahead++) {
      const gap = kicks[i + ahead].time - kicks[i].time;
      if (gap > 2.55) break;
      if (gap < 0.24) continue;
      const power = Math.sqrt(Math.max(0.001, kicks[i].power * kicks[i + ahead].power));
      for (let beats = 1; beats <= 6 && gap / beats >= DJ_SHORTEST_STEP; beats++) {
        const step = gap / beats;
        if (step > DJ_LONGEST_STEP) continue;
        const weight = power / Math.sqrt(ahead * beats);
        const bin = Math.round(step / binSec);
        weights[bin] += weight;
        gapSums[bin] += weight * beats * gap;
        beatSums[bin] += weight * beats * beats;
      }
    }
  }
  let winner = 0;
  let best = 0;
  for (let bin = 1; bin < bins - 1; bin++) {
    const score = weights[bin] + 0.72 * (weights[bin - 1] + weights[bin + 1]);
    if (score <= best) continue;
    best = score;
    winner = bin;
  }
  if (!winner) return 0;
  const around = (sums: Float64Array) => sums[winner - 1] + sums[winner] + sums[winner + 1];
  return around(gapSums) / around(beatSums);
}

function firstGridTime(anchor: number, step: number): number {
  return anchor - Math.max(0, Math.ceil((anchor - step - 0.05) / step)) * step;
}

/** How well a grid through `anchor` meets the kicks of the track's opening. */
function scoreKickPhase({ band, kicks, faint }: KickRhythm, anchor: number, step: number): number {
  const windowSec = clampRange(0.18 * step, 0.055, 0.125);
  const end = Math.min(band.duration, DJ_PHASE_SEC);
  let sum = 0;
  let lines = 0;
  for (let time = firstGridTime(anchor, step); time < end; time += step) {
    const found = findKickNear(kicks, time, windowSec, 0.44);
    sum += found ? found.weight : -0.08 * faint;
    lines++;
  }
  return lines ? sum / lines : -Infinity;
}

/** The strongest kick near a time, of which those further away count for less. */
function findKickNear(kicks: DjKickCandidate[], time: number, windowSec: number, loss: number) {
  let first = 0;
  for (let end = kicks.length; first < end;) {
    const middle = (first + end) >> 1;
    if (kicks[middle].time < time - windowSec) first = middle + 1;
    else end = middle;
  }
  let kick: DjKickCandidate | null = null;
  let weight = -Infinity;
  for (let i = first; i < kicks.length && kicks[i].time <= time + windowSec; i++) {
    const near = kicks[i].power * (1 - (loss * Math.abs(kicks[i].time - time)) / windowSec);
    if (near <= weight) continue;
    kick = kicks[i];
    weight = near;
  }
  return kick && { kick, weight };
}

/** The grid's first line, found by going back from kick to kick. */
function gridStart({ kicks, step }: KickRhythm, anchor: number): number {
  let time = anchor;
  while (time - step > 0.05) {
    time -= step;
    time = findKickNear(kicks, time, gridWindow(step), 0.42)?.kick.time ?? time;
  }
  return time;
}

/** So far a kick may lie from its line. */
function gridWindow(step: number): number {
  return clampRange(0.2 * step, 0.06, 0.135);
}

/** Each section's step, near the one before it and not far from the track's. */
function followKickSteps({ band, step, sectionSec }: KickRhythm, strongKicks: DjKickCandidate[]): number[] {
  const steps: number[] = [];
  let previous = step;
  for (let start = 0; !steps.length || start < band.duration; start += sectionSec) {
    const within = strongKicks.filter(({ time }) => time >= start && time < start + sectionSec);
    const local = clampRange(estimateKickStep(within) || previous, 0.94 * previous, 1.06 * previous);
    previous = 0.3 * clampRange(local, 0.86 * step, 1.14 * step) + 0.7 * previous;
    steps.push(previous);
  }
  return steps;
}

// ---- Beats ----

function walkKickGrid(rhythm: KickRhythm, start: number): BeatEvent[] {
  const { band, kicks, sectionSec, sectionSteps } = rhythm;
  const beats: BeatEvent[] = [];
  for (let time = start; time < band.duration - 0.04;) {
    const step = sectionSteps[clampRange(Math.floor(time / sectionSec), 0, sectionSteps.length - 1)];
    const windowSec = gridWindow(step);
    const kick = findKickNear(kicks, time, windowSec, 0.42)?.kick ?? null;
    const beat = makeKickBeat(rhythm, beats.length, time, step, kick, windowSec);
    beats.push(beat);
    // From the beat's own time: the step is never exact, and its error would grow with every beat.
    time = beat.time + step;
  }
  return beats;
}

/** A beat on a line of the grid, moved towards its kick. */
function makeKickBeat(
  { band, faint, outstanding }: KickRhythm,
  index: number,
  gridTime: number,
  step: number,
  kick: DjKickCandidate | null,
  windowSec: number,
): BeatEvent {
  const frame = Math.round(gridTime / band.frameSec);
  const level = kickLevelAt(band.levels, 4 * frame, 4);
  const gridTone = Math.min(2.6, level / band.lowRef);
  const gridHit = Math.min(2.6, kickLevelAt(band.hits, frame, 1) / band.hitRef);
  const lowTone = kick ? Math.max(0.62 * gridTone, kick.lowTone) : gridTone;
  const hitTone = kick ? Math.max(0.62 * gridHit, kick.hitTone) : gridHit;
  const power = kick
    ? kick.power * (1 - 0.26 * Math.min(1, Math.abs(kick.time - gridTime) / windowSec))
    : 0.25 * gridTone + 0.06 * gridHit;
  const floor = 0.78 * faint;
  const powerRel = clamp01((power - floor) / Math.max(0.001, outstanding - floor));
  const lowRel = relativeKickLevel(band, level);
  const kickRel = clamp01(0.74 * powerRel + 0.22 * lowRel + 0.04 * clamp01((hitTone - 0.26) / 1.7));

  const isFirst = index % 4 === 0;
  const combo = !isFirst && kickRel > 0.84 ? 'accent' : LOCAL_BEAT_COMBOS[1 + (index % 4)];
  // The loudest kicks stand out less than they measure.
  const v = kickRel > 0.76 ? 0.76 + 0.52 * (kickRel - 0.76) : kickRel;
  const lift = !isFirst ? 0 : v > 0.18 ? 0.016 + 0.036 * v : 0.028 * v;
  let impact = clampRange(0.022 + 0.86 * v ** 1.62 + lift, 0.02, 0.88);
  let strength = clampRange(0.13 + 0.68 * v ** 1.12 + 0.7 * lift, 0.12, 0.93);
  if ((!kick && lowRel < 0.2) || kickRel < 0.16) {
    impact *= isFirst ? 0.48 : 0.3;
    strength *= 0.58 + 0.22 * clamp01((kickRel - 0.1) / 0.58);
  }

  const pull = 0.24 + 0.46 * clamp01((kickRel - 0.25) / 0.65);
  const camera = impact >= 0.13 || (isFirst && kickRel >= 0.14) || (!!kick && kickRel >= 0.18);
  const low = clampRange(0.52 + 0.32 * v + 0.035 * lowTone - (combo === 'accent' ? 0.1 : 0), 0.42, 0.9);
  const bodyLift = combo === 'push' ? 0.18 : combo === 'drop' ? 0.24 : 0;
  const snapLift = combo === 'accent' ? 0.4 : combo === 'rebound' ? 0.08 : 0;
  const snap = clampRange(0.026 + snapLift + 0.038 * v, 0.015, 0.62);
  return {
    time: kick ? gridTime + (kick.time - gridTime) * pull : gridTime,
    strength,
    confidence: clampRange(0.46 + 0.43 * kickRel + (kick ? 0.08 : -0.03), 0.44, 0.99),
    impact,
    primary: camera,
    camera,
    pulse: impact > 0.16 || (isFirst && kickRel >= 0.18),
    combo,
    low,
    body: clampRange(0.06 + 0.12 * v + bodyLift, 0.035, 0.54),
    snap,
    mass: clampRange(0.72 * low + 0.24 * v ** 1.22, 0.36, 0.94),
    sharpness: clampRange(1.18 * snap, 0.03, 0.28),
    step,
    index,
    dj: true,
    grid: true,
    kickOnly: true,
  };
}
