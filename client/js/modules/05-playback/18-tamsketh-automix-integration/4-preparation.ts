// When automix looks ahead: some seconds into every song, it prepares the way into the next, and the playing element's
// clock lets the transition begin.

const TAMSKETH_AUTOMIX_NORMAL_START_SETTLE_MS = 4200;
const TAMSKETH_AUTOMIX_HANDOFF_SETTLE_MS = 5200;
const TAMSKETH_PREPARE_DELAY_MS = 1200;
/**
 * Lower bound for the wait: even a delay of 0 leaves 260 ms before the preparation runs.
 */
const TAMSKETH_SHORTEST_PREPARE_DELAY_MS = 260;
const TAMSKETH_BUSY_DELAY_MS = 900;
const TAMSKETH_RETRY_DELAY_MS = 2600;
/**
 * Attempts 0, 1 and 2 may each be followed by another, so a pair of songs gets up to four tries.
 * Rounds that were held up don't count.
 */
const TAMSKETH_RETRIES = 3;

/** The engine. */
var tamskethAutoMix: AutoMixEngine | null = null;
var tamskethAutoMixPrepareTimer = 0;

function initTamskethAutoMix(): AutoMixEngine {
  if (tamskethAutoMix) return tamskethAutoMix;
  tamskethAutoMix = TamskethAutoMix.createTamskethAutoMix({
    minMixConfidence: 0.64,
    getKey: beatMapSongKey,
    ensureBeatMap: ensureTamskethAutoMixBeatMap,
    planTransition: planTamskethTransition,
    prepareAudioUrl: tamskethAutoMixAudioDescriptor,
  });
  // A new engine learns the switch's state here. Later changes reach it through
  // `toggleTamskethAutoMix`, because the early return above skips this line.
  tamskethAutoMix.setEnabled(tamskethAutoMixEnabled);
  return tamskethAutoMix;
}

/** -1 when no other song follows by itself. */
function tamskethAutoMixNextIndex(index?: number): number {
  if (playQueue.length < 2 || playMode === 'single') return -1;
  // Wraps at the end: in a queue of five songs, index 4 is followed by 0.
  return (tamskethIndex(index) + 1) % playQueue.length;
}

function tamskethIndex(index?: number): number {
  // Testing for a finite number keeps index 0 valid; a missing index or NaN means the playing
  // song.
  return Number.isFinite(index) ? Math.round(index!) : currentIdx;
}

/** The album plays on without a gap: there is nothing to mix. */
function tamskethAutoMixBlockedByAlbumGapless(index?: number): boolean {
  return albumGaplessQueueCanAdvance(tamskethIndex(index));
}

function tamskethAutoMixPostSwitchDelay(isHandoff?: boolean): number {
  return isHandoff ? TAMSKETH_AUTOMIX_HANDOFF_SETTLE_MS : TAMSKETH_AUTOMIX_NORMAL_START_SETTLE_MS;
}

/** True when the next song will be prepared after the delay. */
function scheduleTamskethAutoMixPrepare(
  token: number,
  index?: number,
  delay = TAMSKETH_PREPARE_DELAY_MS,
  attempt = 0,
): boolean {
  // One timer serves all calls, so a new call drops the waiting preparation even when it then
  // returns false, for example because playback is paused.
  clearTimeout(tamskethAutoMixPrepareTimer);
  tamskethAutoMixPrepareTimer = 0;
  if (!tamskethAutoMixEnabled || !audio || audio.paused || playQueue.length < 2) return false;
  initTamskethAutoMix();
  const from = tamskethIndex(index);
  const next = tamskethAutoMixNextIndex(from);
  if (tamskethAutoMixBlockedByAlbumGapless(from) || next < 0 || next === from) return false;
  updateTamskethAutoMixUi('preparing');
  const run = () => {
    tamskethAutoMixPrepareTimer = 0;
    runTamskethAutoMixPrepare(token, from, next, attempt);
  };
  tamskethAutoMixPrepareTimer = window.setTimeout(run, Math.max(TAMSKETH_SHORTEST_PREPARE_DELAY_MS, delay));
  return true;
}

async function runTamskethAutoMixPrepare(
  token: number,
  currentIndex: number,
  nextIndex: number,
  attempt: number,
): Promise<void> {
  // Checked again after the await, since the track may change while the engine works.
  const isCurrent = () => token === trackSwitchToken && currentIndex === currentIdx;
  if (!tamskethAutoMixEnabled || !tamskethAutoMix || !isCurrent()) return;
  if (tamskethAutoMixBlockedByAlbumGapless(currentIndex)) return;
  if (tamskethAutoMixVisualTransitionBusy()) {
    // Waiting for the visuals passes `attempt` on unchanged, so it uses up no retry.
    scheduleTamskethAutoMixPrepare(token, currentIndex, TAMSKETH_BUSY_DELAY_MS, attempt);
    return;
  }
  const currentSong = playQueue[currentIndex];
  const nextSong = playQueue[nextIndex];
  if (!currentSong || !nextSong) return;
  updateTamskethAutoMixUi('preparing');
  // Taken before the await: if the queue is edited meanwhile, the same indexes may hold other
  // songs, and only the keys show it.
  const keys = [currentSong, nextSong].map(beatMapSongKey);
  const { status, pending } = await tamskethAutoMix.prepare({
    token,
    currentIndex,
    nextIndex,
    currentSong,
    nextSong,
    leadSec: 4,
    introBedLeadSec: 12,
  });
  // A pause ends the round here without scheduling a retry.
  if (!isCurrent() || !audio || audio.paused) return;
  if ([currentIndex, nextIndex].some((index, i) => beatMapSongKey(playQueue[index]) !== keys[i])) return;
  updateTamskethAutoMixUi(status);
  if (pending) {
    prepareTamskethPendingAudio(pending);
    showToast('Tamsketh 已准备下一首过渡');
  } else if (attempt < TAMSKETH_RETRIES && ['waiting-beatmap', 'missing-audio', 'busy'].includes(status)) {
    // An analysis under way takes the time that it takes.
    const isHeldUp = beatMapBusy || tamskethAutoMixVisualTransitionBusy();
    // From attempt 1, a held-up round is scheduled as 1 again, any other as 2. Statuses not listed
    // above end the retries at once.
    scheduleTamskethAutoMixPrepare(token, currentIndex, TAMSKETH_RETRY_DELAY_MS, attempt + (isHeldUp ? 0 : 1));
  }
}

/** Asked with every step of the playing element's clock. */
function tickTamskethAutoMix(): void {
  // The clock keeps ticking during a transition; `tamskethAutoMixExecuting` keeps those ticks from
  // starting a second one.
  if (!tamskethAutoMixEnabled || !tamskethAutoMix || tamskethAutoMixExecuting || !audio) return;
  const context = { token: trackSwitchToken, currentIndex: currentIdx, currentTime: audio.currentTime };
  if (!tamskethAutoMix.shouldTrigger(context)) return;
  const pending = tamskethAutoMix.consumePending();
  if (pending) executeTamskethAutoMix(pending);
}
