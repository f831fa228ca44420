// Turns the tracker's beat times into an even grid and lines it up with the drums that the analysis found itself.

/** The upper median of the gaps from `minGap` to `maxGap` between times that follow each other; 0 when there's none. */
function medianGap(times: number[], minGap: number, maxGap: number): number {
  const gaps: number[] = [];
  for (let i = 1; i < times.length; i++) {
    const gap = times[i] - times[i - 1];
    if (gap >= minGap && gap <= maxGap) gaps.push(gap);
  }
  gaps.sort((a, b) => a - b);
  return gaps[gaps.length >> 1] ?? 0;
}

/** Of a fast grid every other beat is left: the camera can't follow more. */
function normalizeTempoTrackerBeats(times: number[], duration?: number): number[] {
  const beats = timesWithinTrack(times, duration).sort((a, b) => a - b);
  if (beats.length < 4) return beats;
  const gap = medianGap(beats, 0.2, 1.2);
  const minGap = gap && gap < 0.42 ? Math.min(0.44, gap * 1.65) : 0.36;
  const kept: number[] = [];
  for (const time of beats) {
    if (!kept.length || time - kept[kept.length - 1] >= minGap) kept.push(time);
  }
  return kept;
}

function timesWithinTrack(times: number[], duration?: number): number[] {
  return times.filter(time => Number.isFinite(time) && time >= 0.05 && (!duration || time < duration - 0.05));
}

/**
 * The seconds by which the tracker's beats are off the drums, 0 when too little or too unclear. `step` is the grid's.
 * Collects each drum's distance from its nearest beat and looks where most of them gather.
 */
function estimateTempoPhaseOffset(
  tempoBeats: number[],
  beatCandidates: BeatEvent[],
  step: number,
  duration?: number,
): number {
  if (tempoBeats.length < 8 || beatCandidates.length < 4 || !step) return 0;
  const maxOffset = Math.min(0.26, Math.max(0.12, step * 0.58));
  const binSec = 0.025;
  const bins = new Map<number, number>();
  const drums: { offset: number; weight: number; bin: number }[] = [];
  let total = 0;
  let nearest = 0;
  for (const { time, strength, camera, primary, low, mass } of beatCandidates) {
    if (!Number.isFinite(time) || (duration && (time < 1 || time > duration - 0.5))) continue;
    const loud = clamp01(strength ?? 0);
    if (camera === false && loud < 0.54) continue;
    if (low !== undefined && low < 0.18 && loud < 0.66) continue;
    while (
      nearest + 1 < tempoBeats.length &&
      Math.abs(tempoBeats[nearest + 1] - time) <= Math.abs(tempoBeats[nearest] - time)
    ) {
      nearest++;
    }
    const offset = time - tempoBeats[nearest];
    if (Math.abs(offset) > maxOffset) continue;

    let weight = 0.2 + loud * loud * 1.35;
    if (primary !== false) weight *= 1.35;
    if (camera !== false) weight *= 1.18;
    if (mass !== undefined) weight *= 0.82 + clamp01(mass) * 0.42;
    if (Math.abs(offset) < binSec) weight *= 0.72;
    const bin = Math.round(offset / binSec);
    bins.set(bin, (bins.get(bin) ?? 0) + weight);
    drums.push({ offset, weight, bin });
    total += weight;
  }
  if (drums.length < 4 || total <= 0) return 0;

  let bestBin = 0;
  let bestScore = 0;
  for (const [bin, weight] of bins) {
    const score = weight + 0.72 * ((bins.get(bin - 1) ?? 0) + (bins.get(bin + 1) ?? 0));
    if (score <= bestScore) continue;
    bestScore = score;
    bestBin = bin;
  }
  if (bestScore < total * 0.26) return 0;
  const gathered = drums.filter(({ bin }) => Math.abs(bin - bestBin) <= 1);
  const sum = gathered.reduce((sum, { weight }) => sum + weight, 0);
  const mean = gathered.reduce((sum, { offset, weight }) => sum + offset * weight, 0) / sum;
  return Math.abs(mean) >= 0.045 ? clampRange(mean, -maxOffset, maxOffset) : 0;
}
