// Performs a prepared transition: deck B starts unheard, the decks cross, and the player takes deck B over as its current
// element. Whatever goes wrong, one song plays on: deck A, the next one started the ordinary way, or the one after an end
// that came in the meantime.

const TAMSKETH_RESTORE_MS = 120;
/** A deck B that hasn't started by then, nor by the planned fade, is given up. */
const TAMSKETH_DECK_START_SECONDS = 3;
/** Why automix drops what it has prepared. */
type TamskethResetReason =
  ('manual-pause' | 'manual-seek' | 'track-switch' | 'tamsketh-handoff') | ('source-fallback-terminal' | 'disabled');

/** These leave deck A's level to whoever acts next. */
const TAMSKETH_RESETS_WITHOUT_RESTORE: TamskethResetReason[] = [
  'manual-pause',
  'manual-seek',
  'track-switch',
  'tamsketh-handoff',
];

/** The player leaves levels, ends and gapless albums alone meanwhile. */
var tamskethAutoMixExecuting = false;
var tamskethActiveTransitionContext: AutoMixTransitionContext | null = null;

async function executeTamskethAutoMix(pending: PendingTransition): Promise<void> {
  const { token, currentIndex } = pending;
  if (tamskethAutoMixExecuting || !audio || token !== trackSwitchToken || currentIndex !== currentIdx) return;
  if (tamskethAutoMixBlockedByAlbumGapless(currentIndex)) {
    stopTamskethPreparedAudio(pending.preparedAudio);
    tamskethAutoMix?.reset('album-gapless-priority');
    updateTamskethAutoMixUi('waiting');
    return;
  }
  if (!isTamskethPairQueued(pending)) return;

  const context: AutoMixTransitionContext = {
    generation: ++tamskethTransitionGeneration,
    outgoingMedia: audio,
    outgoingToken: trackSwitchToken,
    outgoingIndex: currentIdx,
  };
  tamskethAutoMixExecuting = true;
  tamskethActiveTransitionContext = context;
  updateTamskethAutoMixUi('handoff');
  const media = prepareTamskethPendingAudio(pending);
  const failure = media ? await crossTamskethDecks(pending, media, context) : 'missing-audio';
  if (media && !failure) await handOverTamskethDeck(pending, media, context);
  else abandonTamskethTransition(pending, media, context, failure);
}

function endTamskethTransition(context: AutoMixTransitionContext): void {
  if (tamskethActiveTransitionContext !== context) return;
  tamskethAutoMixExecuting = false;
  tamskethActiveTransitionContext = null;
}

/** Deck A is still the current track, and its end hasn't come. */
function isTamskethOutgoingCurrent({ outgoingMedia, outgoingToken, outgoingIndex }: AutoMixTransitionContext): boolean {
  const isCurrent = outgoingMedia === audio && outgoingToken === trackSwitchToken && outgoingIndex === currentIdx;
  return isCurrent && !outgoingMedia.ended;
}

/** Gives the song back to deck A, or to the next one if deck A has ended. */
function abandonTamskethTransition(
  pending: PendingTransition,
  media: HTMLAudioElement | null,
  context: AutoMixTransitionContext,
  status: string,
): void {
  endTamskethTransition(context);
  if (media) stopTamskethPreparedAudio(media);
  // A reset has seen to the level and the status itself.
  if (context.generation === tamskethTransitionGeneration) {
    if (isTamskethOutgoingCurrent(context)) easeAudioOutputBack(TAMSKETH_RESTORE_MS);
    updateTamskethAutoMixUi(status);
  }
  recoverTamskethAutoMixEndedOutgoing(pending, context, status);
}

/** Completes with '' once deck B alone is heard, else with what to tell. */
async function crossTamskethDecks(
  pending: PendingTransition,
  media: HTMLAudioElement,
  context: AutoMixTransitionContext,
): Promise<'' | 'fallback' | 'error'> {
  const outgoing = context.outgoingMedia;
  const fadeStart = tamskethFadeStart(pending, pending.timelineExecution!);
  try {
    tamskethSetMediaTime(media, pending.timelineExecution!.bStart);
    tamskethWriteIncomingGain(media, 0);
    media.playbackRate = 0; // it runs once its place beside deck A has come
    await applyAudioOutputDevice(media);
    if (!tamskethTransitionStillCurrent(pending, context)) return 'fallback';
    // A stream that won't start mustn't keep the player waiting when deck A has ended.
    const latestStart = Math.max(fadeStart, outgoing.currentTime + TAMSKETH_DECK_START_SECONDS);
    await Promise.race([media.play(), tamskethWaitForMediaTime(outgoing, latestStart, pending, context)]);
  } catch (error) {
    if (context.generation !== tamskethTransitionGeneration) return 'fallback'; // a reset has stopped it
    console.warn('[TamskethAutoMix] deck B failed to start:', error);
    showToast('Tamsketh AutoMix：下一首预载失败');
    return 'error';
  }
  pending.fadeStartA = tamskethReachableFadeStart(fadeStart, outgoing);
  return (await runTamskethTimeline(pending, media, context)) ? '' : 'fallback';
}

/** A moment that has passed, by a seek or while the plan was made, comes again a whole number of bars later. */
function tamskethReachableFadeStart(fadeStart: number, outgoing: HTMLMediaElement): number {
  const late = outgoing.currentTime - fadeStart;
  if (late <= 0) return fadeStart;
  const bar = 4 * (currentBeatMap?.gridStep || 0);
  const next = bar ? fadeStart + Math.ceil(late / bar) * bar : outgoing.currentTime;
  return next + bar < outgoing.duration ? next : outgoing.currentTime;
}

// ---- The hand-over ----

/** Makes deck B the current element by way of an ordinary track start; if that fails, its song starts anew. */
async function handOverTamskethDeck(
  pending: PendingTransition,
  media: HTMLAudioElement,
  context: AutoMixTransitionContext,
): Promise<void> {
  const { nextIndex } = pending;
  const { proxyUrl, playbackData } = tamskethPendingDescriptor(pending)!;
  let feedback: AutoMixFeedbackContext | null = tamskethFeedbackContext(pending);
  let plays = false;
  try {
    const started = await playQueueAt(nextIndex, {
      preserveHomeState: true,
      albumGaplessHandoff: true,
      albumGaplessMixed: true,
      preloadedAudio: media,
      preloadedData: playbackData,
      preloadedProxyAudioUrl: proxyUrl,
      tamskethAutoMix: true,
      fade: false,
      skipShuffleOrder: true,
    });
    plays = !!started && audio === media && currentIdx === nextIndex && isMediaPlaying(media);
  } catch (error) {
    console.warn('[TamskethAutoMix] handoff failed:', error);
    feedback = null;
  }
  // Any reset meanwhile, of a pause or another song, means that the listener has the word.
  const isOvertaken = tamskethActiveTransitionContext !== context;
  if (!plays && !isOvertaken) plays = await restartTamskethNextSong(pending, media, context).catch(() => false);
  if (!plays) {
    abandonTamskethTransition(pending, media, context, 'error');
    if (!isOvertaken) updateTamskethAutoMixUi('error');
    return;
  }
  endTamskethTransition(context);
  updateTamskethAutoMixUi('ready');
  showTamskethFeedback(feedback);
}

/** The ordinary way for a song that couldn't be handed over. True when it plays. */
async function restartTamskethNextSong(
  { nextIndex }: PendingTransition,
  media: HTMLAudioElement,
  { outgoingMedia, outgoingToken }: AutoMixTransitionContext,
): Promise<boolean> {
  if (trackSwitchToken !== outgoingToken + 1 || currentIdx !== nextIndex) return false;
  if (audio === media) {
    emptyMediaElement(media);
    emptyMediaElement(outgoingMedia);
  } else if (audio === outgoingMedia) {
    stopTamskethPreparedAudio(media);
  } else {
    return false;
  }
  const opts = { preserveHomeState: true, skipShuffleOrder: true, suppressPlayFailureNotice: true };
  return !!(await playQueueAt(nextIndex, opts)) && currentIdx === nextIndex && isMediaPlaying(audio);
}

// ---- Deck A's end ----

/** Hears of each end that is left to the running transition: for tools, which replace it to listen. */
function noteTamskethAutoMixOutgoingEnded(media?: HTMLMediaElement | null, _token?: number, _idx?: number): boolean {
  return !!media;
}

/** Makes up for the advance that deck A's end left to a transition which has come to nothing. False without such an end. */
function recoverTamskethAutoMixEndedOutgoing(
  _pending: PendingTransition | null,
  context: AutoMixTransitionContext | null,
  status = 'fallback',
): boolean {
  if (!context) return false;
  const { outgoingMedia: media, outgoingToken: token, outgoingIndex: index } = context;
  const isUnchanged = () => media === audio && token === trackSwitchToken && index === currentIdx;
  if (!media?.ended || !isUnchanged()) return false;
  if (media.__vorlaneTamskethEndedRecoveryToken === token) return true;
  media.__vorlaneTamskethEndedRecoveryToken = token;
  tamskethAutoMixExecuting = false;
  if (tamskethActiveTransitionContext === context) tamskethActiveTransitionContext = null;
  finalizeListenSession(true);
  updateTamskethAutoMixUi(status);
  setTimeout(() => {
    if (!isUnchanged()) return;
    if (playMode === 'single') playQueueAt(index, { autoRepeat: true, suppressPlayFailureNotice: true });
    else nextTrack(false);
  }, 0);
  return true;
}

// ---- Resets ----

/** Ends what is prepared or under way. The hand-over's own reset preserves both. */
function resetTamskethAutoMix(
  reason?: TamskethResetReason,
  { preservePreparedAudio = false, preserveExecution = false } = {},
): void {
  const context = tamskethActiveTransitionContext;
  const restores =
    !!context && !TAMSKETH_RESETS_WITHOUT_RESTORE.includes(reason!) && isTamskethOutgoingCurrent(context);
  tamskethTransitionGeneration++;
  clearTimeout(tamskethAutoMixPrepareTimer);
  tamskethAutoMixPrepareTimer = 0;
  clearTamskethTimelineTimers();
  if (!preservePreparedAudio) stopTamskethPreparedAudio();
  if (restores) easeAudioOutputBack(TAMSKETH_RESTORE_MS);
  if (!preserveExecution) {
    tamskethAutoMixExecuting = false;
    tamskethActiveTransitionContext = null;
  }
  tamskethAutoMix?.reset(reason || 'reset');
  updateTamskethAutoMixUi(reason || 'idle');
}
