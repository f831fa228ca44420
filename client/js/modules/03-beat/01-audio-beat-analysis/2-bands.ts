// What the analysis hears: the track's level in four frequency bands, in frames of ten milliseconds.

interface BeatBand {
  /** Each frame's level, and its rise since the frame before. */
  levels: Float32Array;
  rises: Float32Array;
  /** What counts as a full level and a full rise in this track. */
  fullLevel: number;
  fullRise: number;
}

interface BeatBands {
  low: BeatBand;
  body: BeatBand;
  vocal: BeatBand;
  snap: BeatBand;
  frames: number;
  /** Seconds. */
  frameSec: number;
  duration: number;
}

/** High-pass and low-pass in hertz, of the low, body, vocal and snap band. */
const BEAT_BAND_FILTERS = [
  [38, 155],
  [130, 420],
  [420, 2600],
  [1800, 9000],
];

/** Where frames leave no time over, a step of the analysis comes so often all the same. */
const BEAT_ANALYSIS_WAIT_MS = 60;

/**
 * Does `work` piece by piece, from the first item to before the last, in the time between frames. False when no longer
 * wanted.
 */
async function workInSlices(
  end: number,
  size: number,
  wanted: () => boolean,
  work: (from: number, to: number) => void,
): Promise<boolean> {
  let stepEnd = 0;
  for (let from = 0; from < end; from += size) {
    if (performance.now() >= stepEnd) {
      const spareMs = await waitForSpareTime();
      if (!wanted()) return false;
      stepEnd = performance.now() + clampRange(spareMs, 2, 30);
    }
    work(from, Math.min(end, from + size));
  }
  return true;
}

/** Gives the milliseconds that are there until the next frame; where there are none, an eighth of those waited. */
async function waitForSpareTime(): Promise<number> {
  if (isHiddenForBackgroundOptimization() || !hasIdleCallbacks()) {
    await yieldToPaint();
    return 8;
  }
  const start = performance.now();
  return new Promise(resolve => {
    const take = (idle: IdleDeadline) =>
      resolve(idle.didTimeout ? (performance.now() - start) / 8 : idle.timeRemaining());
    requestIdleCallback(take, { timeout: BEAT_ANALYSIS_WAIT_MS });
  });
}

/** Null when superseded, or when a band can't be rendered. */
async function measureBeatBands(
  track: AudioBuffer,
  options: BeatAnalysisOptions,
  superseded: () => boolean,
): Promise<BeatBands | null> {
  const frameSize = Math.floor(track.sampleRate * 0.01);
  const frames = Math.floor(track.length / frameSize);
  const wanted = () => !superseded();
  const render = ([highpass, lowpass]: number[]) =>
    renderBeatBand(track, highpass, lowpass).catch(error => console.warn('[BeatAnalysis]', error));
  // The playing track's are rendered side by side. A next one has time, and leaves the processor to the picture.
  const renders = options.prefetch ? [] : BEAT_BAND_FILTERS.map(render);
  const bands: BeatBand[] = [];
  for (const [i, filters] of BEAT_BAND_FILTERS.entries()) {
    const sound = await (renders[i] ?? render(filters));
    await yieldToIdle(beatAnalysisYieldMs(options, 110, 620));
    if (!sound || !wanted()) return null;
    const levels = new Float32Array(frames);
    const measure = (from: number, to: number) => measureFrames(sound, frameSize, levels.subarray(from, to), from);
    if (!(await workInSlices(frames, 2000, wanted, measure))) return null;
    bands.push(describeBeatBand(levels));
  }
  const [low, body, vocal, snap] = bands;
  return { low, body, vocal, snap, frames, frameSec: frameSize / track.sampleRate, duration: track.duration };
}

/** The renderer works on a thread of its own. */
async function renderBeatBand(track: AudioBuffer, highpassHz: number, lowpassHz: number): Promise<Float32Array> {
  const context = new OfflineAudioContext(1, track.length, track.sampleRate);
  const highest = track.sampleRate * 0.45;
  const source = new AudioBufferSourceNode(context, { buffer: track });
  // Mixed down before the filters rather than behind them: the sound is the same, the work half.
  const highpass = new BiquadFilterNode(context, {
    type: 'highpass',
    frequency: Math.min(highpassHz, highest),
    Q: 0.85,
    channelCount: 1,
    channelCountMode: 'explicit',
  });
  const lowpass = new BiquadFilterNode(context, { type: 'lowpass', frequency: Math.min(lowpassHz, highest), Q: 0.9 });
  source.connect(highpass).connect(lowpass).connect(context.destination);
  source.start();
  return (await context.startRendering()).getChannelData(0);
}

function describeBeatBand(levels: Float32Array): BeatBand {
  const rises = levels.map((level, frame) => (frame ? Math.max(0, level - levels[frame - 1]) : 0));
  return {
    levels,
    rises,
    fullLevel: Math.max(0.0008, percentileOf(levels, 0.86)),
    fullRise: Math.max(0.00025, percentileOf(rises, 0.88)),
  };
}

/** Fills in the levels from a frame on. */
function measureFrames(sound: Float32Array, frameSize: number, levels: Float32Array, firstFrame: number): void {
  let at = firstFrame * frameSize;
  for (let frame = 0; frame < levels.length; frame++) {
    let sum = 0;
    for (const end = at + frameSize; at < end; at++) sum += sound[at] * sound[at];
    levels[frame] = Math.sqrt(sum / frameSize);
  }
}

function percentileOf(values: ArrayLike<number>, share: number): number {
  return Float64Array.from(values).sort()[Math.floor(values.length * share)] ?? 0.001;
}

/** The frame at a time, within the track. */
function beatFrameAt({ frames, frameSec }: BeatBands, time: number): number {
  return clampRange(Math.round(time / frameSec), 0, frames - 1);
}

/** A band's level around a frame, 1 being full. */
function bandTone({ levels, fullLevel }: BeatBand, frame: number, limit = 2): number {
  const before = levels[Math.max(0, frame - 1)];
  const after = levels[Math.min(levels.length - 1, frame + 1)];
  return Math.min(limit, (before + 2 * levels[frame] + after) / 4 / fullLevel);
}

function bandRise({ rises, fullRise }: BeatBand, frame: number, limit = 2.5): number {
  return Math.min(limit, rises[frame] / fullRise);
}

/** What sounds in a frame, and whether it's a drum. */
function readDrumTone(bands: BeatBands, frame: number) {
  const lowTone = bandTone(bands.low, frame);
  const bodyTone = bandTone(bands.body, frame);
  const vocalTone = bandTone(bands.vocal, frame);
  const snapTone = bandTone(bands.snap, frame);
  const total = Math.max(0.001, lowTone + bodyTone * 0.72 + snapTone * 0.58);
  const low = lowTone / total;
  const dominance = lowTone / Math.max(0.001, vocalTone * 0.84 + bodyTone * 0.36 + snapTone * 0.1);
  return {
    lowTone,
    bodyTone,
    vocalTone,
    snapTone,
    /** Of the low band over the others. */
    dominance,
    /** Shares that add up to 1. */
    low,
    body: (bodyTone * 0.72) / total,
    snap: (snapTone * 0.58) / total,
    drumLike: lowTone > 0.38 && (low > 0.42 || dominance > 0.72),
  };
}
