// Turns a whole track into its beat map: downloads and decodes it, listens to four frequency bands, finds the drums in
// the lowest and settles the beats that move the camera. It works in small steps beside the playing track and stops as
// soon as `beatMapToken` has moved on.

interface BeatAnalysisOptions {
  song?: Song | null;
  /** The track plays while it's analysed. */
  background?: boolean;
  /** The track doesn't play yet. */
  prefetch?: boolean;
  skipTempoTracker?: boolean;
  /** False ends it, as a newer track does. */
  isWanted?: () => boolean;
}

// A newer one may begin while the last still notices that nobody wants it: the flag and the chip are the newer one's.
var beatAnalysisSerial = 0;

/** Null when it fails or another track has started. The length is the decoded one's, whatever the caller thinks. */
async function analyzeAudioBeats(
  audioUrl: string,
  _durationSec: number,
  token: number,
  options: BeatAnalysisOptions = {},
): Promise<BeatMap | null> {
  const serial = ++beatAnalysisSerial;
  beatMapBusy = true;
  let map: BeatMap | null = null;
  try {
    map = await makeBeatMap(audioUrl, token, options);
  } catch (error) {
    console.warn('[BeatAnalysis]', error);
  }
  if (serial !== beatAnalysisSerial) return map;
  beatMapBusy = false;
  if (!map || options.prefetch) hideBeatChip();
  else showBeatChip('节奏缓冲中…');
  return map;
}

async function makeBeatMap(audioUrl: string, token: number, options: BeatAnalysisOptions): Promise<BeatMap | null> {
  const superseded = () => token !== beatMapToken || options.isWanted?.() === false;
  const profile = cinemaAnalysisProfileForSong(options.song);
  if (options.prefetch) showBeatChip('预热下一首节奏…');
  else if (options.background) showBeatChip('后台缓冲节奏…');
  await yieldToIdle(beatAnalysisYieldMs(options, 140, 760));
  if (superseded()) return null;
  showBeatChip('正在分析节奏…');

  const track = await downloadTrack(audioUrl, superseded);
  if (!track) return null;
  const tracking = options.skipTempoTracker ? null : analyzeTempoTrackerInWorker(track, token);
  const bands = await measureBeatBands(track, options, superseded);
  if (!bands) return null;
  const onsets = await findLowOnsets(bands, superseded);
  if (!onsets) return null;
  const records = describeOnsets(bands, onsets);
  const drums = layDrumGrid(bands, records);

  const reply = await tracking;
  if (superseded()) return null;
  const tracked = placeTrackerBeats(bands, records, reply, drums.step, profile);
  const cameraBeats = tracked?.beats ?? drums.beats;
  const pulses = choosePulseBeats(cameraBeats);
  await yieldToPaint();
  if (superseded()) return null;
  return {
    kicks: records.map(({ time }) => time),
    beats: records,
    ...pulses,
    cameraBeats,
    gridStep: tracked?.step || drums.step,
    tempoSource: tracked ? TEMPO_TRACKER_SOURCE : 'local',
    duration: track.duration,
    analyzedAt: Date.now(),
  };
}

async function downloadTrack(
  audioUrl: string,
  superseded: () => boolean,
  beforeDecoding?: () => void,
): Promise<AudioBuffer | null> {
  const bytes = await downloadInPieces(audioUrl, superseded);
  if (!bytes || typeof OfflineAudioContext !== 'function') return null;
  beforeDecoding?.();
  const context = new AudioContext();
  try {
    const track = await context.decodeAudioData(bytes);
    return superseded() ? null : track;
  } finally {
    void context.close();
  }
}

/** Ends a request once its track has been left: one that hangs would keep all later tracks from being analysed. */
async function requestUntilSuperseded<T>(
  superseded: () => boolean,
  request: (signal: AbortSignal) => Promise<T>,
): Promise<T | null> {
  const ending = new AbortController();
  const watch = setInterval(() => superseded() && ending.abort(), 400);
  try {
    return await request(ending.signal);
  } catch (error) {
    if (ending.signal.aborted) return null;
    throw error;
  } finally {
    clearInterval(watch);
  }
}

/** The platform's own way to join a response takes so long for a whole track that the picture stutters. */
async function downloadInPieces(url: string, superseded: () => boolean): Promise<ArrayBuffer | null> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  await requestUntilSuperseded(superseded, async signal => {
    const reader = (await fetch(url, { signal })).body!.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      pieces.push(part.value);
      length += part.value.length;
    }
  });
  if (superseded()) return null;
  const bytes = new Uint8Array(length);
  let at = 0;
  const join = (i: number) => {
    bytes.set(pieces[i], at);
    at += pieces[i].length;
  };
  return (await workInSlices(pieces.length, 1, () => !superseded(), join)) ? bytes.buffer : null;
}

/** A pulse for every beat that moves the camera and is strong enough to be seen. */
function choosePulseBeats(cameraBeats: BeatEvent[]): Pick<BeatMap, 'pulseBeats' | 'visualBeatCount'> {
  const active = cameraBeats.filter(beat => beat.primary !== false && beat.camera !== false && beat.pulse !== false);
  const pulseBeats = active
    .filter(({ strength = 0, impact = strength }) => strength >= 0.38 || impact >= 0.2)
    .map(({ time, strength, impact = strength, combo, low, body, snap }) => {
      return { time, strength, impact, combo, low, body, snap };
    });
  return { pulseBeats, visualBeatCount: active.length };
}
