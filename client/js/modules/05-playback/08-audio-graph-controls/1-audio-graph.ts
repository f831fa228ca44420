// Puts the playing element into the audio graph: source → analyser → gain → output, and source → beat analyser.
// Where an element can't be bound, it keeps playing by itself and its capture stream feeds the analysers.

const ANALYSER_HEALTH_DELAYS = [720, 1600, 2800];
const ANALYSER_SILENCE_LEVEL = 0.0025;
// The platform leaves a resume pending for as long as it wants to see a gesture first.
const CONTEXT_RESUME_WAIT_MS = 700;

interface HTMLMediaElement {
  // What the element was loaded for.
  __vorlaneQueueItemKey?: string;
  __vorlaneTrackSwitchToken?: number;
  /** Bound to a media-element source once, which holds for the element's lifetime: no second one can be made. */
  __vorlaneMediaSourceBound?: boolean;
  __vorlaneMediaSource?: MediaElementAudioSourceNode;
  // Comes with an element that automix has prepared.
  __vorlanePreparedAudioGraph?: PreparedAudioGraph | null;
  _vorlaneProgressBound?: boolean;
}

interface AudioNode {
  __vorlaneUsesCapture?: boolean;
}

interface PreparedAudioGraph {
  context: AudioContext;
  source: AudioNode;
  analyser: AnalyserNode;
  beatAnalyser: AnalyserNode;
  gainNode: GainNode;
  adopted: boolean;
}

// Raised by each health watch: an older one stops.
var playbackAnalyserRecoverySerial = 0;

/** What the element plays or loads; '' once its source was taken away, when `currentSrc` still names the old one. */
function mediaSourceAddress(media: HTMLMediaElement | null | undefined): string {
  return media?.src ?? '';
}

function audioGraphHealthy(): boolean {
  return (
    !!audio &&
    audioReady &&
    !!audioCtx &&
    audioCtx.state !== 'closed' &&
    !!source &&
    audioSourceMedia === audio &&
    !!analyser &&
    !!beatAnalyser &&
    !!(gainNode || analysisSinkNode)
  );
}

/** Builds the graph for `audio`, which it may replace. False when there can't be one now. */
function initAudio(): boolean {
  if (!audio) return false;
  if (audioGraphHealthy()) return true;
  if (typeof AudioContext === 'undefined') return false;
  if (audioCtx?.state === 'closed') replaceAudioElementForGraphRecovery('closed-context');
  if (!openPlaybackContext()) return false;

  disconnectAudioGraphNodes(!!source && audioSourceMedia === audio && source.context === audioCtx);
  if (!source && !createPlaybackSource()) return false;
  wirePlaybackSource(audioCtx!, source!);
  applyVolumeToAudio();
  frequencyData.fill(0);
  beatFrequencyData.fill(0);
  beatTimeDomainData.fill(128);
  resetRealtimeBeatEngine();
  audioReady = true;
  applyAudioOutputDevice(audio);
  return true;
}

/**
 * For the press that starts a song: Safari lets a context sound only if it was made or resumed in one, and the song's
 * address may come long after it.
 */
function wakeAudioContext(): void {
  if (openPlaybackContext() && isAudioContextAsleep()) resumeAudioAnalysis();
}

function openPlaybackContext(): boolean {
  try {
    audioCtx ??= new AudioContext();
  } catch (error) {
    console.warn('audio context unavailable:', error);
  }
  return !!audioCtx;
}

// Sets `source` and `audioSourceMedia`. A capture stream is taken only where even a fresh element can't be bound: an
// element that was bound once and then runs on its capture stream can freeze its clock for good at the next source.
function createPlaybackSource(): boolean {
  let node: AudioNode | null = null;
  if (!audio!.__vorlaneMediaSourceBound) {
    node = bindMediaElementSource('media element source unavailable:');
    audio!.__vorlaneMediaSourceBound = true;
  }
  if (!node) {
    replaceAudioElementForGraphRecovery('media-source-rebind');
    if (!openPlaybackContext()) return false;
    node = bindMediaElementSource('media element source recovery failed:') ?? createCaptureSource();
  }
  source = node;
  audioSourceMedia = node && audio;
  return !!node;
}

function bindMediaElementSource(failure: string): AudioNode | null {
  try {
    return mediaElementSource(audioCtx!, audio!);
  } catch (error: any) {
    console.warn(failure, error?.message);
    return null;
  }
}

/** Binds the element to the context, unless it is already. */
function mediaElementSource(context: AudioContext, media: HTMLMediaElement): MediaElementAudioSourceNode {
  media.__vorlaneMediaSource ??= context.createMediaElementSource(media);
  media.__vorlaneMediaSourceBound = true;
  return media.__vorlaneMediaSource;
}

function createCaptureSource(): AudioNode | null {
  let stream: MediaStream | undefined;
  try {
    stream = audio!.captureStream?.();
  } catch (error: any) {
    console.warn('capture stream source unavailable:', error?.message);
  }
  if (!stream) return null;
  try {
    const node: AudioNode = audioCtx!.createMediaStreamSource(stream);
    node.__vorlaneUsesCapture = true;
    return node;
  } catch (error: any) {
    console.warn('capture stream graph unavailable:', error?.message);
    return null;
  }
}

function wirePlaybackSource(ctx: AudioContext, from: AudioNode): void {
  analyser = ctx.createAnalyser();
  analyser.fftSize = FFT_SIZE;
  analyser.smoothingTimeConstant = 0.58;
  beatAnalyser = ctx.createAnalyser();
  beatAnalyser.fftSize = BEAT_FFT_SIZE;
  beatAnalyser.smoothingTimeConstant = 0.1;

  const end = ctx.createGain();
  if (from.__vorlaneUsesCapture) {
    // Only keeps the analysis branch running: the element is heard by itself.
    end.gain.value = 0;
    analysisSinkNode = end;
  } else {
    gainNode = end;
  }
  from.connect(analyser).connect(end).connect(ctx.destination);
  from.connect(beatAnalyser);
}

/** Sets every handle but the context (and the source, when it's kept) to none. */
function disconnectAudioGraphNodes(keepSource = false): void {
  for (const node of [source, analyser, beatAnalyser, gainNode, analysisSinkNode]) {
    try {
      node?.disconnect();
    } catch {}
  }
  if (!keepSource) {
    source = null;
    audioSourceMedia = null;
  }
  analyser = null;
  beatAnalyser = null;
  gainNode = null;
  analysisSinkNode = null;
  audioReady = false;
}

/** For a new track, after the old one was paused and before the element gets its source. May replace `audio`. */
function resetPlaybackAudioGraphForSourceSwitch(label?: string): void {
  if (!audio) return;
  const ownSource = !!source && audioSourceMedia === audio;
  if (ownSource && source!.__vorlaneUsesCapture) {
    replaceAudioElementForGraphRecovery(label || 'capture-track-switch', { preservePlayback: false });
    return;
  }
  disconnectAudioGraphNodes(ownSource);

  // An element that plays already has had its prepared graph taken apart just now: a new one is wired for the next track.
  const prepared = audio.__vorlanePreparedAudioGraph;
  if (!prepared || ownSource || prepared.context.state === 'closed') return;
  if (!prepared.source || !prepared.analyser || !prepared.beatAnalyser || !prepared.gainNode) return;
  audioCtx = prepared.context;
  source = prepared.source;
  analyser = prepared.analyser;
  beatAnalyser = prepared.beatAnalyser;
  gainNode = prepared.gainNode;
  audioSourceMedia = audio;
  audio.__vorlaneMediaSourceBound = true;
  prepared.adopted = true;
  audioReady = true;
}

/**
 * Puts a fresh element with the old one's source, position and handlers in its place, and closes the context.
 * The new element loads but doesn't play yet.
 */
function replaceAudioElementForGraphRecovery(label?: string, { preservePlayback = true } = {}): boolean {
  if (!audio) return false;
  const old = audio;
  const address = preservePlayback ? mediaSourceAddress(old) : '';
  const seconds = preservePlayback && Number.isFinite(old.currentTime) ? old.currentTime : 0;
  const wasPaused = old.paused;
  try {
    old.pause();
  } catch {}
  disconnectAudioGraphNodes();
  if (audioCtx && audioCtx.state !== 'closed') audioCtx.close().catch(() => {});
  audioCtx = null;

  const media = new Audio();
  media.crossOrigin = 'anonymous';
  media.preload = old.preload || 'auto';
  if (preservePlayback) {
    media.onended = old.onended;
    media.onloadedmetadata = old.onloadedmetadata;
  }
  media.__vorlaneQueueItemKey = old.__vorlaneQueueItemKey;
  media.__vorlaneTrackSwitchToken = old.__vorlaneTrackSwitchToken;
  audio = media;
  bindPlaybackProgressEvents(media);
  applyVolumeToAudio();
  if (address) {
    media.src = address;
    restoreMediaTimeWhenReady(media, seconds);
    if (!wasPaused) media.load();
  }
  media.playbackRate = old.playbackRate || 1; // a new source has just set it back
  applyAudioOutputDevice(media);
  console.warn('audio graph recovery:', label || 'unknown');
  return true;
}

function restoreMediaTimeWhenReady(media: HTMLMediaElement | null, seconds: number): void {
  const position = Math.max(0, Number(seconds) || 0);
  if (!media || !position) return;
  const apply = () => {
    const end = Number.isFinite(media.duration) ? Math.max(0, media.duration - 0.25) : Infinity;
    try {
      media.currentTime = Math.min(position, end);
    } catch {}
  };
  apply();
  media.addEventListener('loadedmetadata', apply, { once: true });
}

/** Suspended, or interrupted by a call or another app, as Safari says. */
function isAudioContextAsleep(): boolean {
  return audioCtx?.state === 'suspended' || audioCtx?.state === 'interrupted';
}

async function resumeAudioAnalysis(): Promise<void> {
  if (audioCtx?.state === 'closed') {
    replaceAudioElementForGraphRecovery('resume-closed-context');
    initAudio();
  }
  if (!isAudioContextAsleep()) return;
  try {
    await audioCtx!.resume();
  } catch (error) {
    console.warn('audio context resume failed:', error);
  }
}

/** Whether the graph is healthy in the end. */
async function ensurePlaybackAudioGraph(label?: string): Promise<boolean> {
  if (!audio) return false;
  for (let pass = 0; pass < 2; pass++) {
    if (!audioGraphHealthy()) initAudio();
    if (audioCtx && audioCtx.state !== 'running') {
      await Promise.race([resumeAudioAnalysis(), new Promise(done => setTimeout(done, CONTEXT_RESUME_WAIT_MS))]);
    }
  }
  const healthy = audioGraphHealthy();
  if (!healthy) console.warn('audio graph still unhealthy:', label || 'playback');
  return healthy;
}

// ---- Health watch: a track that runs must be heard by the analysers ----

function schedulePlaybackAnalyserRecovery(label?: string): void {
  const serial = ++playbackAnalyserRecoverySerial;
  const token = trackSwitchToken;
  const media = audio;
  const address = mediaSourceAddress(media);
  let lastSeconds = media?.currentTime || 0;
  let silentSamples = 0;

  const sample = () => {
    if (serial !== playbackAnalyserRecoverySerial || token !== trackSwitchToken || !media || media !== audio) return;
    if (media.paused || media.ended || !address || mediaSourceAddress(media) !== address) return;
    if (!audioReady || !analyser || !source) {
      ensurePlaybackAudioGraph(`analyser-health-missing-${label || 'playback'}`);
      return;
    }
    const seconds = media.currentTime || 0;
    const advanced = seconds - lastSeconds >= 0.08;
    lastSeconds = seconds;
    // A clock that stands still is a stall, never a silent graph.
    if (seconds < 0.45 || !advanced || readPlaybackAnalyserSignal() > ANALYSER_SILENCE_LEVEL) {
      silentSamples = 0;
      return;
    }
    if (++silentSamples < 2 || source.__vorlaneUsesCapture || !media.captureStream) return;
    rebuildPlaybackGraphWithCapture(label || 'silent-after-track-switch');
    ensurePlaybackAudioGraph(`analyser-health-capture-${label || 'playback'}`);
  };
  for (const delay of ANALYSER_HEALTH_DELAYS) setTimeout(sample, delay);
}

/** Mean deviation of the waveform plus mean of the spectrum, from 256 values each. Fills the shared buffers. */
function readPlaybackAnalyserSignal(): number {
  if (!analyser) return 0;
  try {
    analyser.getByteTimeDomainData(timeDomainData);
    analyser.getByteFrequencyData(frequencyData);
  } catch {
    return 0;
  }
  const mean = (data: Uint8Array, level: (value: number) => number) => {
    const stride = Math.max(1, Math.floor(data.length / 256));
    let sum = 0;
    let count = 0;
    for (let i = 0; i < data.length; i += stride, count++) sum += level(data[i]);
    return sum / count;
  };
  return mean(timeDomainData, value => Math.abs(value - 128) / 128) + mean(frequencyData, value => value / 255);
}

/** Wires the element's one source to new analysers and a new gain node. */
function rebuildPlaybackGraphWithCapture(label?: string): boolean {
  if (!audio?.captureStream || !audioCtx || !source) return false;
  if (source.__vorlaneUsesCapture || audioSourceMedia !== audio) return false;
  disconnectAudioGraphNodes(true);
  const rebuilt = initAudio();
  if (rebuilt) console.warn('audio analyser reconnected with lifetime media source:', label || 'silent-graph');
  return rebuilt;
}
