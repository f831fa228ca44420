// Deck B: a second element on which the next song waits, starts unheard and fades in while the playing one, deck A, fades
// out. Its nodes are built like the playback graph's, which takes them over with the element.

/** Which transition is meant, and what it leaves. */
interface AutoMixTransitionContext {
  generation: number;
  outgoingMedia: HTMLAudioElement;
  /** The track start and the queue entry that deck A belongs to. */
  outgoingToken: number;
  outgoingIndex: number;
}

interface HTMLMediaElement {
  /** Its graph failed after the element was bound: no sound can come out of it any more. */
  __vorlanePreparedGraphFailed?: boolean;
}

interface TamskethDelayWaiter {
  timer: number;
  done: (inTime: boolean) => void;
}

const TAMSKETH_WAIT_STEP_MS = 24;
const TAMSKETH_FADE_STEP_MS = 40;
/** How long deck A may keep the fade waiting: for its start, and for its end. */
const TAMSKETH_LATE_START_MS = 7000;
const TAMSKETH_LATE_END_MS = 1800;
/** So close to its end, deck A isn't heard any more. */
const TAMSKETH_LAST_MOMENT_SECONDS = 0.15;

const TAMSKETH_SHORTEST_FADE_MS = 360;
const TAMSKETH_USUAL_FADE_MS = 1400;
/** How much lower both decks go in the middle of the fade. */
const TAMSKETH_HEADROOM = 0.1;
const TAMSKETH_BEATMIX_HEADROOM = 0.16;

/** So far into the fade, nobody hears yet how deck B gets in step. */
const TAMSKETH_QUIET_PROGRESS = 0.2;
/** Deck B makes up for a delay by its speed, and for a longer one than this by a seek. */
const TAMSKETH_FARTHEST_STEP_SECONDS = 0.2;
/** Deck B waits for deck A for so long, and rather runs up from further back if there's more time. */
const TAMSKETH_LONGEST_WAIT_SECONDS = 1;
/** A heard deck B that is as close as this is left alone. */
const TAMSKETH_HEARD_STEP_SECONDS = 0.03;
/** A stream that has run dry for so long counts as ended. */
const TAMSKETH_STALL_MS = 600;

/** Deck B, until the player takes it over. */
var tamskethAutoMixPreparedAudio: HTMLAudioElement | null = null;
/** Raised by every transition and every reset. */
var tamskethTransitionGeneration = 0;
var tamskethDelayWaiters: TamskethDelayWaiter[] = [];
/** What a seek of deck B takes, as the last one has shown, and the one under way. */
var tamskethSeekSeconds = 0;
var tamskethSeek: { media: HTMLMediaElement; place: number } | null = null;
/** Raised by every start and every end of a crossfade. */
var tamskethMediaFadeSerial = 0;
var tamskethMediaFadeFrame = 0;
var tamskethMediaFadeTimer = 0;
var tamskethMediaFadeDone: ((completed: boolean) => void) | null = null;

// ---- The element and its graph ----

/** Null where there can be none: the element then fades by its own volume. */
function tamskethCreatePreparedAudioGraph(media: HTMLAudioElement): PreparedAudioGraph | null {
  if (media.__vorlanePreparedAudioGraph) return media.__vorlanePreparedAudioGraph;
  if (!audioCtx || audioCtx.state === 'closed') initAudio();
  const context = audioCtx;
  if (!context?.createMediaElementSource || context.state === 'closed') return null;
  const nodes: AudioNode[] = [];
  const keep = <T extends AudioNode>(node: T): T => {
    nodes.push(node);
    return node;
  };
  try {
    const source = keep(mediaElementSource(context, media));
    const analyser = keep(context.createAnalyser());
    analyser.fftSize = FFT_SIZE;
    analyser.smoothingTimeConstant = 0.58;
    const beatAnalyser = keep(context.createAnalyser());
    beatAnalyser.fftSize = BEAT_FFT_SIZE;
    beatAnalyser.smoothingTimeConstant = 0.1;
    const gainNode = keep(context.createGain());
    gainNode.gain.value = 0;
    source.connect(analyser).connect(gainNode).connect(context.destination);
    source.connect(beatAnalyser);
    const graph = { context, source, analyser, beatAnalyser, gainNode, adopted: false };
    media.__vorlanePreparedAudioGraph = graph;
    return graph;
  } catch (error: any) {
    nodes.forEach(disconnectTamskethNode);
    if (media.__vorlaneMediaSourceBound) media.__vorlanePreparedGraphFailed = true;
    media.__vorlanePreparedAudioGraph = null;
    console.warn('[TamskethAutoMix] prepared audio graph fallback:', error?.message);
    return null;
  }
}

function disconnectTamskethNode(node: AudioNode): void {
  try {
    node.disconnect();
  } catch {} // it wasn't connected yet
}

/** Leaves a graph alone that the player has taken over. */
function disposeTamskethPreparedAudioGraph(media: HTMLMediaElement | null): void {
  const graph = media?.__vorlanePreparedAudioGraph;
  if (!graph || graph.adopted) return;
  [graph.source, graph.analyser, graph.beatAnalyser, graph.gainNode].forEach(disconnectTamskethNode);
  media.__vorlanePreparedAudioGraph = null;
}

/** Sets deck B's level and gives it back. */
function tamskethWriteIncomingGain(media: HTMLMediaElement, level: number): number {
  const gain = clamp01(Number(level) || 0);
  const node = media.__vorlanePreparedAudioGraph?.gainNode;
  if (node) node.gain.value = gain;
  media.volume = node ? 1 : gain;
  media.muted = false;
  return gain;
}

/** Loads the next song, silent, at its entry. Null when it has no address. */
function prepareTamskethPendingAudio(pending: PendingTransition): HTMLAudioElement | null {
  const descriptor = tamskethPendingDescriptor(pending);
  if (!descriptor?.proxyUrl) return null;
  if (pending.preparedAudio && mediaSourceAddress(pending.preparedAudio)) return pending.preparedAudio;
  stopTamskethPreparedAudio();

  let media = takeSpareDeck();
  tamskethCreatePreparedAudioGraph(media);
  if (media.__vorlanePreparedGraphFailed) {
    emptyMediaElement(media);
    media = createDeck();
  }
  pending.timelineExecution = tamskethTimelineExecution(pending) ?? undefined;
  tamskethWriteIncomingGain(media, 0);
  media.src = descriptor.proxyUrl;
  tamskethSetMediaTime(media, pending.timelineExecution?.bStart ?? 0);
  pending.preparedAudio = media;
  tamskethAutoMixPreparedAudio = media;
  return media;
}

function tamskethTimelineExecution(pending: PendingTransition): TimelineExecution | null {
  if (!tamskethPendingDescriptor(pending)?.proxyUrl) return null;
  const { timeline, entryTime, executionMode } = pending;
  return TamskethTimelineExecutor.buildTamskethTimelineExecution({ timeline, entryTime, executionMode });
}

/** At once, or as soon as the element can be moved. */
function tamskethSetMediaTime(media: HTMLMediaElement, seconds: number): void {
  const move = () => {
    try {
      media.currentTime = Math.max(0, Number(seconds) || 0);
    } catch {} // it plays from where it is
  };
  if (media.readyState >= HTMLMediaElement.HAVE_METADATA) {
    move();
    return;
  }
  media.addEventListener('loadedmetadata', move, { once: true });
  // Emptied before that, the element serves another song.
  media.addEventListener('emptied', () => media.removeEventListener('loadedmetadata', move), { once: true });
}

/** Lets deck B go, unless it has become the playing track. */
function stopTamskethPreparedAudio(media: HTMLAudioElement | null = tamskethAutoMixPreparedAudio): void {
  if (!media) return;
  if (media === audio) {
    claimTamskethPreparedAudioForPlayback(media);
    return;
  }
  disposeTamskethPreparedAudioGraph(media);
  emptyMediaElement(media);
  if (tamskethAutoMixPreparedAudio === media) tamskethAutoMixPreparedAudio = null;
}

/** The player takes the element over: from now on it's none of automix's business. */
function claimTamskethPreparedAudioForPlayback(media?: HTMLMediaElement | null): boolean {
  if (!media) return false;
  cancelTamskethMediaFade();
  if (media.__vorlanePreparedAudioGraph) media.__vorlanePreparedAudioGraph.adopted = true;
  if (tamskethAutoMixPreparedAudio === media) tamskethAutoMixPreparedAudio = null;
  return true;
}

// ---- Waiting ----

/** Completes with whether the transition is still the one that waited. */
function tamskethDelay(ms: number, generation: number): Promise<boolean> {
  return new Promise(done => {
    const waiter: TamskethDelayWaiter = { timer: 0, done };
    const finish = () => {
      tamskethDelayWaiters.splice(tamskethDelayWaiters.indexOf(waiter), 1);
      done(generation === tamskethTransitionGeneration);
    };
    waiter.timer = window.setTimeout(finish, Math.max(0, Number(ms) || 0));
    tamskethDelayWaiters.push(waiter);
  });
}

/** Ends every wait and the crossfade: whoever waits goes on at once, with false. */
function clearTamskethTimelineTimers(): void {
  for (let waiter = tamskethDelayWaiters.pop(); waiter; waiter = tamskethDelayWaiters.pop()) {
    clearTimeout(waiter.timer);
    waiter.done(false);
  }
  cancelTamskethMediaFade();
}

/** Both songs are still where they were, and deck A plays or has just ended. */
function tamskethTransitionStillCurrent(
  pending: PendingTransition | null | undefined,
  context: AutoMixTransitionContext | null | undefined,
): boolean {
  if (!pending || !context || !tamskethAutoMixEnabled) return false;
  const { generation, outgoingMedia } = context;
  if (generation !== tamskethTransitionGeneration || !outgoingMedia || outgoingMedia !== audio) return false;
  if (pending.token !== trackSwitchToken || pending.currentIndex !== currentIdx) return false;
  return (!outgoingMedia.paused || outgoingMedia.ended) && isTamskethPairQueued(pending);
}

function isTamskethPairQueued({ fromKey, toKey, currentIndex, nextIndex }: PendingTransition): boolean {
  return (
    (!fromKey || beatMapSongKey(playQueue[currentIndex]) === fromKey) &&
    (!toKey || beatMapSongKey(playQueue[nextIndex]) === toKey)
  );
}

/** False when the transition is off, or the song ends or hangs before it gets there. `onStep` is called while it waits. */
async function tamskethWaitForMediaTime(
  media: HTMLMediaElement,
  seconds: number,
  pending: PendingTransition,
  context: AutoMixTransitionContext,
  onStep?: () => void,
): Promise<boolean> {
  const target = Math.max(0, Number(seconds) || 0);
  const missing = () => target - media.currentTime - 0.012;
  const deadline = performance.now() + Math.max(0, missing() * 1000) + TAMSKETH_LATE_START_MS;
  while (missing() > 0) {
    if (media.ended || performance.now() >= deadline || !tamskethTransitionStillCurrent(pending, context)) return false;
    if (!(await tamskethDelay(TAMSKETH_WAIT_STEP_MS, context.generation))) return false;
    onStep?.();
  }
  return tamskethTransitionStillCurrent(pending, context);
}

// ---- The transition itself ----

/** Deck A's position at which the decks begin to cross. */
function tamskethFadeStart(pending: PendingTransition, execution: TimelineExecution): number {
  if (Number.isFinite(pending.fadeStartA)) return pending.fadeStartA;
  return Math.max(0, pending.triggerAt + Math.max(0, execution.fadeStartDelayMs) / 1000);
}

/** From deck B's silent start to its full level. False when it can't be: deck A then has whatever level it had. */
async function runTamskethTimeline(
  pending: PendingTransition,
  media: HTMLAudioElement,
  context: AutoMixTransitionContext,
): Promise<boolean> {
  const execution = (pending.timelineExecution ??= tamskethTimelineExecution(pending) ?? undefined);
  if (!execution) return false;
  clearTamskethTimelineTimers();
  const outgoing = context.outgoingMedia;
  pending.fadeStartA = tamskethFadeStart(pending, execution);
  if (!Number.isFinite(pending.bFadeStart)) pending.bFadeStart = execution.bStart;
  const entry = Math.max(0, pending.bFadeStart);
  const behind = () => entry + outgoing.currentTime - pending.fadeStartA - media.currentTime;
  // Nobody hears deck B yet, so it can be in step by the time that it's heard, however long a seek takes.
  const warmUp = () => keepTamskethDeckInStep(media, behind(), true);
  if (!(await tamskethWaitForMediaTime(outgoing, pending.fadeStartA, pending, context, warmUp))) return false;
  if (media.readyState < HTMLMediaElement.HAVE_CURRENT_DATA && !media.seeking) return false;
  const apart = Math.min(Math.abs(behind()), Math.abs(media.currentTime - entry));
  if (!media.seeking && apart > 0.04 && isTamskethPlaceInReach(media, entry)) tamskethSetMediaTime(media, entry);
  const { fadeDurationMs } = execution;
  const plannedMs = fadeDurationMs || pending.fadeSec * 1000 || TAMSKETH_USUAL_FADE_MS;
  // A song that ends in the middle of the fade would end with a jump.
  const leftMs = outgoing.duration > 0 ? (outgoing.duration - outgoing.currentTime) * 1000 : plannedMs;
  const fadeMs = Math.max(TAMSKETH_SHORTEST_FADE_MS, Math.min(plannedMs, leftMs));
  const completed = await tamskethRunEqualPowerCrossfade(pending, media, fadeMs, context);
  return completed && tamskethTransitionStillCurrent(pending, context);
}

/**
 * Follows deck A's position, so that a short stall holds the fade and deck A's end completes it. Completes with whether
 * it came to its end.
 */
function tamskethRunEqualPowerCrossfade(
  pending: PendingTransition,
  media: HTMLAudioElement,
  fadeMs: number,
  context: AutoMixTransitionContext,
): Promise<boolean> {
  cancelTamskethMediaFade();
  cancelAudioElementFadeFrame(); // a fade-in of deck A would go on writing its level
  const serial = tamskethMediaFadeSerial;
  const outgoing = context.outgoingMedia;
  const fadeStart = Number.isFinite(pending.fadeStartA) ? pending.fadeStartA : outgoing.currentTime || 0;
  const incomingStart = Number.isFinite(pending.bFadeStart) ? pending.bFadeStart : media.currentTime || 0;
  const duration = Math.max(1, Number(fadeMs) || 0);
  const deadline = performance.now() + duration + TAMSKETH_LATE_END_MS;
  // Deck A fades from where it is.
  const outgoingShare = clamp01(currentAudioOutputGain() / Math.max(AUDIO_SILENCE_GAIN, targetVolume));
  const depth = pending.mixType === 'beatmix' ? TAMSKETH_BEATMIX_HEADROOM : TAMSKETH_HEADROOM;
  const hasOutgoingRunDry = watchTamskethStream(outgoing);
  const hasIncomingRunDry = watchTamskethStream(media);

  return new Promise(resolve => {
    const finish = (completed: boolean) => {
      cancelAnimationFrame(tamskethMediaFadeFrame);
      clearInterval(tamskethMediaFadeTimer);
      tamskethMediaFadeDone = null;
      media.playbackRate = 1;
      resolve(completed);
    };
    const step = () => {
      if (serial !== tamskethMediaFadeSerial || performance.now() >= deadline) return finish(false);
      if (!tamskethTransitionStillCurrent(pending, context)) return finish(false);

      const position = (outgoing.currentTime || fadeStart) - fadeStart;
      const hasEnded = hasOutgoingRunDry() || outgoing.duration - outgoing.currentTime <= 0.025;
      const progress = hasEnded ? 1 : clamp01((position * 1000) / duration);
      const behind = incomingStart + position - media.currentTime;
      const isUnheard = progress < TAMSKETH_QUIET_PROGRESS;
      // Until deck B is heard, it may take its time for a seek.
      if (!isUnheard && hasIncomingRunDry()) return finish(false);
      keepTamskethDeckInStep(media, behind, isUnheard);

      const eased = progress * progress * (3 - 2 * progress);
      const angle = (eased * Math.PI) / 2;
      const headroom = 1 - Math.sin(Math.PI * eased) * depth;
      const volume = clamp01(targetVolume);
      const isOver = progress >= 1;
      writeAudioOutputGain(isOver ? 0 : volume * outgoingShare * Math.cos(angle) * headroom);
      tamskethWriteIncomingGain(media, isOver ? volume : volume * Math.sin(angle) * headroom);
      if (isOver) finish(true);
    };
    const onFrame = () => {
      tamskethMediaFadeFrame = requestAnimationFrame(onFrame);
      step();
    };
    tamskethMediaFadeDone = finish;
    tamskethMediaFadeFrame = requestAnimationFrame(onFrame);
    tamskethMediaFadeTimer = window.setInterval(step, TAMSKETH_FADE_STEP_MS);
  });
}

/** Says, asked again and again, whether the element has come to an end of its sound, whatever the reason. */
function watchTamskethStream(media: HTMLMediaElement): () => boolean {
  let drySince = 0;
  let place = -1;
  return () => {
    const now = performance.now();
    // After a seek, WebKit may go on for long without saying that it has data.
    const stands = media.currentTime === place;
    place = media.currentTime;
    const isDry = stands && media.readyState > 0 && media.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
    drySince = isDry ? drySince || now : 0;
    return media.ended || !!media.error || (isDry && now - drySince > TAMSKETH_STALL_MS);
  };
}

/** A stream without byte ranges only goes back to its beginning. */
function isTamskethPlaceInReach({ seekable }: HTMLMediaElement, seconds: number): boolean {
  return seconds >= 0 && (!seekable?.length || seconds <= seekable.end(seekable.length - 1));
}

/**
 * Called again and again, brings deck B to its place beside deck A: by its speed, a heard deck by no more than nobody
 * notices. While it's unheard, it also stands still until deck A is there, or seeks to where it belongs when the seek is
 * over.
 */
function keepTamskethDeckInStep(media: HTMLMediaElement, behindSeconds: number, isUnheard: boolean): void {
  if (media.seeking || !(media.readyState >= HTMLMediaElement.HAVE_FUTURE_DATA)) return;
  if (media === tamskethSeek?.media) {
    // Some browsers call a seek done long before the sound goes on.
    if (media.currentTime < tamskethSeek.place + 0.02) return;
    tamskethSeekSeconds = Math.max(0, tamskethSeekSeconds + behindSeconds);
    tamskethSeek = null;
  }
  const place = media.currentTime + behindSeconds + tamskethSeekSeconds;
  const isFar = behindSeconds > TAMSKETH_FARTHEST_STEP_SECONDS || behindSeconds < -TAMSKETH_LONGEST_WAIT_SECONDS;
  if (isUnheard && isFar && isTamskethPlaceInReach(media, place)) {
    tamskethSeek = { media, place };
    tamskethSetMediaTime(media, place);
    media.playbackRate = 1;
    return;
  }
  const distance = Math.abs(behindSeconds);
  const isWorthwhile = distance > TAMSKETH_HEARD_STEP_SECONDS && distance <= TAMSKETH_FARTHEST_STEP_SECONDS;
  const fastest = isUnheard ? 5 : isWorthwhile ? 1 : 0;
  const waits = isUnheard && behindSeconds < -TAMSKETH_HEARD_STEP_SECONDS;
  const rate = waits ? 0 : 1 + Math.round(clampRange(behindSeconds * 60, -fastest, fastest)) / 20;
  if (media.playbackRate !== rate) media.playbackRate = rate;
}

/**
 * For a press of play: in deck A's last moment, it means the song that is heard. True when deck B takes over, which it has
 * done by the next task.
 */
function finishTamskethMediaFade(): boolean {
  if (!tamskethMediaFadeDone || audio!.duration - audio!.currentTime > TAMSKETH_LAST_MOMENT_SECONDS) return false;
  tamskethMediaFadeDone(true);
  return true;
}

/** Both decks stay at the levels that they have. */
function cancelTamskethMediaFade(): void {
  tamskethMediaFadeSerial++;
  tamskethMediaFadeDone?.(false);
}
