// The whole song's track is heavy to build. It's asked for once in a burst of requests, late enough to leave the first
// paint alone, and begun in a quiet moment. A track that already stands on the stage gets the missing rows instead.

/** The whole track is asked for when it ends. */
var stageLyricFullTrackWarmupTimer = 0;
// When that timer ends on the stage clock.
var stageLyricFullTrackWarmupTargetAt = 0;
var stageLyricFullTrackWarmupIdle = 0;

/** In ms. */
function stageLyricFullTrackWarmupDelay(delay = 0, reason: StageLyricPrewarmReason | '' = ''): number {
  const base = Math.max(64, delay || 180);
  if (!stageLyricMultiLineWarmupLoad() || reason === 'lyrics-ready-preload') return base;
  if (/lightweight-upgrade|track-ready-fast|playback-resume|playback-started|startup-restore/i.test(reason)) {
    return Math.max(420, base);
  }
  if (/track-demand/i.test(reason)) return Math.max(260, base);
  const translations = normalizeLyricTranslationMode(fx.lyricTranslationMode);
  const perSongLine = translations === 'off' ? 3 : 4.8;
  const calm =
    760 +
    Math.min(1200, lyricsLines.length * perSongLine) +
    38 * lyricDisplayLineCountForMode(fx.lyricDisplayMode) +
    (translations === 'multi' ? 260 : 0);
  return Math.max(calm, base);
}

/** Asks for the whole song's track, once for a burst of requests. */
function scheduleStageLyricFullTrackWarmup(reason?: StageLyricPrewarmReason, delay = 0): void {
  if (growShownStageLyricTrack(reason || 'persistent-track-warmup') || stageLyricFullTrackWarmupIdle) return;
  const { build } = stageLyricPrewarm;
  if (build && !build.lightweight) return;
  const prepared = stageLyricPrewarmPayload();
  if (prepared && !prepared.trackLightweight) return;
  startStageLyricFullTrackWarmupTimer(reason, stageLyricFullTrackWarmupDelay(delay, reason));
}

/** Puts a run off for a moment. */
function queueStageLyricFullTrackWarmupRetry(reason?: StageLyricPrewarmReason, delay = 0): void {
  startStageLyricFullTrackWarmupTimer(reason, clampRange(delay || 140, 96, 420));
}

/** Only a clearly earlier time replaces a waiting one. */
function startStageLyricFullTrackWarmupTimer(reason: StageLyricPrewarmReason | undefined, wait: number): void {
  const targetAt = stageLyricNowMs() + wait;
  if (stageLyricFullTrackWarmupTimer && !isSoonerStageLyricRequest(targetAt, stageLyricFullTrackWarmupTargetAt)) return;
  clearTimeout(stageLyricFullTrackWarmupTimer);
  stageLyricFullTrackWarmupTargetAt = targetAt;
  stageLyricFullTrackWarmupTimer = setTimeout(() => {
    stageLyricFullTrackWarmupTimer = stageLyricFullTrackWarmupTargetAt = 0;
    runStageLyricFullTrackWarmup(reason || 'track-ready');
  }, wait);
}

function runStageLyricFullTrackWarmup(reason: StageLyricPrewarmReason = 'track-ready'): void {
  if (growShownStageLyricTrack(reason)) return;
  // The page that shows first comes before the whole.
  if (stageLyricLightweightPrewarmAwaitingTakeover()) {
    queueStageLyricFullTrackWarmupRetry(reason);
    return;
  }
  const severalLines = stageLyricMultiLineWarmupLoad();
  const request = () => {
    if (stageLyricLightweightPrewarmAwaitingTakeover()) queueStageLyricFullTrackWarmupRetry(reason);
    else scheduleStageLyricPrewarm(reason, severalLines ? 96 : 24);
  };
  if (!severalLines || !hasIdleCallbacks()) {
    request();
    return;
  }
  cancelStageLyricFullTrackIdleWait();
  stageLyricFullTrackWarmupIdle = requestIdleCallback(
    () => {
      stageLyricFullTrackWarmupIdle = 0;
      request();
    },
    { timeout: 1500 },
  );
}

/** Takes the request back. */
function clearStageLyricFullTrackWarmup(): void {
  clearTimeout(stageLyricFullTrackWarmupTimer);
  stageLyricFullTrackWarmupTimer = stageLyricFullTrackWarmupTargetAt = 0;
  cancelStageLyricFullTrackIdleWait();
}

function cancelStageLyricFullTrackIdleWait(): void {
  if (stageLyricFullTrackWarmupIdle) cancelIdleCallback(stageLyricFullTrackWarmupIdle);
  stageLyricFullTrackWarmupIdle = 0;
}

/** Asks the song's track on the stage for its missing rows. False when there's none. */
function growShownStageLyricTrack(label: string): boolean {
  if (!stageLyricCurrentUsesPersistentTrack()) return false;
  const { current, currentIdx: shownIndex } = stageLyrics;
  ensureStageLyricPersistentTrackRows(current, shownIndex, { label });
  return true;
}
