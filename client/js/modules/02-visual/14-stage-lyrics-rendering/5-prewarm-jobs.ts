// The lyric clock, and the builds that fill the prewarm slot. A mesh grows by one short slice after each painted frame, so
// that the picture never waits for it.

/** A build in slices. */
interface StageLyricPrewarmJob {
  state: LyricMeshBuildState;
  payload: StageLyricPayload;
  /** In the colours that held at the start; the mesh is kept under those that hold in the end. */
  key: string;
  /** The style that it's drawn in, and the request that it's for. */
  guardKey: string;
  token: number;
  lightweight: boolean;
  startedAt: number;
  /** When its last slice ended. */
  slicedAt: number;
  lastPhase: string;
  /** All parts are drawn: the next slice puts them together. */
  readyToFinish: boolean;
}

/**
 * What a mesh is prepared for. A first paint and a switch of quality begin with a page of the track, the others with the
 * whole, sooner or later by `stageLyricFullTrackWarmupDelay`.
 */
type StageLyricPrewarmReason =
  | (typeof STAGE_LYRIC_FIRST_PAINT_REASONS)[number]
  | `quality-switch-${'preserve-lyrics' | 'audio-ready' | 'lyrics-kept'}`
  | `track-${'demand' | 'boundary-next' | 'boundary-prev' | 'ready' | 'ready-fast' | 'switch-retry-started'}`
  | 'lightweight-upgrade'
  | 'lyrics-ready-preload'
  | 'single-line-demand'
  // Playback goes on with the lyrics that are there.
  | ('play' | 'playing' | 'manual-resume-fast')
  | ('same-lyrics-state' | 'preserve-same-lyrics' | 'applyPreferredLyricsForCurrent');

/** An empty stage: a page of the track is there soonest. */
const STAGE_LYRIC_FIRST_PAINT_REASONS = [
  'intro-first-line',
  'renderLyrics',
  'renderLyrics-title',
  'toggleLyricsPanel',
  'setParticleLyricsSilently',
  'track-demand-light',
  'startup-restore',
  'startup-restore-lyrics',
  'playback-resume',
  'playback-started',
] as const;
// A request replaces a waiting one that would begin more than this much later.
const STAGE_LYRIC_SOONER_MS = 8;
/** What a build may take of a frame. A longer slice is followed by a pause. */
const STAGE_LYRIC_SLICE_MS = 4.2;
/** Within this time, a slice of a single line begins another phase: many are tiny. */
const STAGE_LYRIC_LINE_PHASES_MS = 3;
/** The same for a track, which leaves more of the frame to the others. */
const STAGE_LYRIC_TRACK_PHASES_MS = 1.5;
/** A frame that takes longer isn't waited for. */
const STAGE_LYRIC_SLOW_FRAME_MS = 40;
/** Slow frames leave more time to a slice: this share of the wait for it. Or fast songs would run ahead of their words. */
const STAGE_LYRIC_WAIT_SHARE = 0.1;
/** While the stage lacks the line that's sung, nothing in the picture matters more: slices get this much, and this share. */
const STAGE_LYRIC_LATE_SLICE_MS = 8;
const STAGE_LYRIC_LATE_WAIT_SHARE = 0.4;
const STAGE_LYRIC_LONGEST_SLICE_MS = 32;

/** Until then, an empty stage prepares the first line whatever the clock says. */
var stageLyricTrackSwitchBootstrapUntil = 0;
/** Of the last build, to look at in the console. */
var __vorlaneLyricBuildStats = freshStageLyricBuildStats();

// ---- The clock, and the line to prepare ----

/** The clock of every wait and deadline of the stage lyrics. */
function stageLyricNowMs(): number {
  return performance.now();
}

/** The time that the stage shows: a dragged position, one that's being restored, or the audio's. */
function stageLyricPlaybackSeconds(): number {
  const seconds = getProgressDragPreviewSeconds() ?? stageLyricRestoreWarmupSeconds() ?? audio?.currentTime;
  return Math.max(0, seconds || 0);
}

/** Whether the stage shows the line of that time, drawn completely. A seek holds its preview until then. */
function stageLyricProgressSeekVisualReady(seconds: number): boolean {
  const { current, currentIdx: shownIndex } = stageLyrics;
  if (!lyricsLines.length || !current) return false;
  const index = findStageLyricIndexAtTime(getAdjustedLyricPlaybackTime(Math.max(0, seconds || 0)));
  if (index < 0) return shownIndex === STAGE_LYRIC_INTRO;
  if (shownIndex !== index) return false;
  const data = current.userData.lyric;
  if (!data?.trackPersistent) return true;
  return (
    data.trackTargetLineIndex === index &&
    !data.trackPendingPayload &&
    stageLyricPersistentTargetRowsReady(current, index)
  );
}

/** The line that's due now. */
function chooseStageLyricPrewarmIndex(): number {
  const switching = stageLyricTrackSwitchBootstrapUntil > stageLyricNowMs() && stageLyrics.currentIdx < 0;
  return switching && lyricsLines.length ? 0 : stageLyricIndexForSeconds(stageLyricPlaybackSeconds());
}

/** Where lines show one at a time, the one to begin with; -1 elsewhere. */
function stageLyricSingleLineBootstrapIndex(): number {
  if (!lyricsLines.length || stageLyricMultiLineWarmupLoad()) return -1;
  const { currentIdx: shownIndex } = stageLyrics;
  return shownIndex >= 0 ? Math.min(shownIndex, lyricsLines.length - 1) : chooseStageLyricPrewarmIndex();
}

function stageLyricLightPrewarmReason(reason = ''): boolean {
  return STAGE_LYRIC_FIRST_PAINT_REASONS.some(first => first === reason) || /^quality-switch/i.test(reason);
}

function stageLyricShouldBuildCooperatively(payload: StageLyricPayload): boolean {
  return !stageLyricPayloadIsSingleLine(payload) && (payload.trackEntries?.length ?? 0) > 2;
}

// ---- Requests ----

/** Prepares the line that the stage begins with. */
function scheduleStageLyricPrewarm(reason?: StageLyricPrewarmReason, delay?: number): void {
  const first = stageLyricSingleLineBootstrapIndex();
  scheduleStageLyricPrewarmForIndex(first < 0 ? null : first, reason, delay);
}

/** Prepares the line's mesh after `delay` ms; null leaves the choice of the line to that moment. */
function scheduleStageLyricPrewarmForIndex(
  targetIndex?: number | null,
  reason?: StageLyricPrewarmReason,
  delay?: number | null,
): void {
  const slot = stageLyricPrewarm;
  const line = Number.isFinite(targetIndex) ? stageLyricLineInSong(targetIndex) : null;
  const lightweight = stageLyricLightPrewarmReason(reason);
  const wait = Math.max(0, givenNumber(delay) ?? 90);
  if (lightweight && stageLyricPrewarmFullCanServeIndex(line ?? chooseStageLyricPrewarmIndex())) return;
  if (!lightweight && stageLyricLightweightPrewarmAwaitingTakeover()) {
    queueStageLyricFullTrackWarmupRetry(reason, Math.max(96, wait));
    return;
  }

  const dueAt = stageLyricNowMs() + wait;
  if (slot.lightweight === lightweight) {
    const sameLine = slot.targetIndex === line;
    if (slot.build && (sameLine || slot.build.payload.trackIndex === line)) return;
    if (slot.timer && sameLine && !isSoonerStageLyricRequest(dueAt, slot.dueAt)) return;
  }
  clearTimeout(slot.timer);
  cancelStageLyricPrewarmBuildOnly();
  const token = ++slot.token;
  if (!stageLyricsWanted()) {
    disposeStageLyricPrewarmMesh();
    return;
  }
  slot.targetIndex = line;
  slot.lightweight = lightweight;
  slot.dueAt = dueAt;
  slot.timer = setTimeout(() => {
    slot.timer = slot.dueAt = 0;
    if (token === slot.token && stageLyricsWanted()) {
      prepareStageLyricLine(line ?? chooseStageLyricPrewarmIndex(), lightweight, reason);
    }
  }, wait);
}

/** Whether a new request is worth putting a waiting one aside. */
function isSoonerStageLyricRequest(dueAt: number, pendingDueAt: number): boolean {
  return dueAt < pendingDueAt - STAGE_LYRIC_SOONER_MS;
}

function prepareStageLyricLine(index: number, lightweight: boolean, label = ''): void {
  const slot = stageLyricPrewarm;
  if (lightweight && stageLyricPrewarmFullCanServeIndex(index)) return;
  const payload = buildStageLyricDisplayPayload(index, { lightweightTrack: lightweight });
  const key = stageLyricPreparedKey(payload);
  if (!payload || !key || stageLyricCurrentMeshAlreadyPreparedForPayload(payload)) {
    if (slot.mesh) disposeStageLyricPrewarmMesh();
    return;
  }
  if (slot.mesh && slot.key === key) return;
  dropPreparedStageLyricMesh();
  try {
    // A page begins with its text alone, or the stage would wait several times as long. On the stage, it gets the rest.
    payload.trackTextOnly = lightweight && !stageLyricPayloadIsSingleLine(payload);
    startStageLyricCooperativePrewarm(payload, key, slot.token, lightweight, label);
  } catch {
    disposeStageLyricPrewarmMesh(); // the next request begins anew
  }
}

function installStageLyricPrewarmMesh(mesh: LyricMesh, key: string, lightweight: boolean): void {
  hidePreparedStageLyricMesh(mesh);
  stageLyricPrewarm.mesh = mesh;
  stageLyricPrewarm.key = key;
  stageLyricPrewarm.lightweight = lightweight;
  clearStageLyricWarmup();
  // Meanwhile the song's track may have come to the stage: then it needs rows, not a second one.
  if (!lightweight && growShownStageLyricTrack('discard-full-track-takeover')) disposeStageLyricPrewarmMesh();
}

// ---- Builds in slices ----

function startStageLyricCooperativePrewarm(
  payload: StageLyricPayload,
  key: string,
  token: number,
  lightweight: boolean,
  label = '',
): void {
  cancelStageLyricPrewarmBuildOnly();
  const state = beginCooperativeLyricMeshBuild(payload);
  const job: StageLyricPrewarmJob = {
    state,
    payload,
    key,
    guardKey: stageLyricPrewarmBuildGuardKey(),
    token,
    lightweight,
    startedAt: stageLyricNowMs(),
    slicedAt: stageLyricNowMs(),
    lastPhase: 'queued',
    readyToFinish: false,
  };
  stageLyricPrewarm.build = job;
  const { totalRows, totalPhases } = state;
  __vorlaneLyricBuildStats = {
    ...freshStageLyricBuildStats(),
    active: true,
    reason: label,
    lightweight,
    totalRows,
    totalPhases,
    lastPhase: 'queued',
  };
  scheduleStageLyricCooperativeWork(job, 0);
}

/** The next slice runs `delay` ms from now, right after a frame has been painted. */
function scheduleStageLyricCooperativeWork(job: StageLyricPrewarmJob, delay = 0): void {
  const slot = stageLyricPrewarm;
  if (slot.build !== job) return;
  const runIn = (ms: number) => {
    clearTimeout(slot.workTimer);
    slot.workTimer = setTimeout(() => {
      cancelAnimationFrame(slot.workRaf);
      slot.workRaf = 0;
      runStageLyricCooperativePrewarm(job);
    }, ms);
  };
  const afterPaint = () => {
    runIn(document.hidden ? 12 : STAGE_LYRIC_SLOW_FRAME_MS);
    if (document.hidden) return;
    slot.workRaf = requestAnimationFrame(() => {
      slot.workRaf = 0;
      runIn(0);
    });
  };
  if (delay > 0) slot.workTimer = setTimeout(afterPaint, delay);
  else afterPaint();
}

function runStageLyricCooperativePrewarm(job: StageLyricPrewarmJob): void {
  stageLyricPrewarm.workTimer = 0;
  if (stageLyricPrewarm.build !== job) return;
  if (!stageLyricPrewarmJobIsCurrent(job)) {
    cancelStageLyricPrewarmBuildOnly();
    return;
  }
  if (stageLyricShouldYieldToPendingInput()) {
    scheduleStageLyricCooperativeWork(job, 16);
    return;
  }
  if (job.readyToFinish) {
    finishStageLyricCooperativePrewarm(job);
    return;
  }
  const start = stageLyricNowMs();
  const isTrack = stageLyricShouldBuildCooperatively(job.payload);
  try {
    const forMs = isTrack ? STAGE_LYRIC_TRACK_PHASES_MS : STAGE_LYRIC_LINE_PHASES_MS;
    job.readyToFinish = runStageLyricBuildPhases(job.state, stageLyricSliceMs(forMs, start - job.slicedAt));
  } catch {
    cancelStageLyricPrewarmBuildOnly();
    return;
  }
  job.slicedAt = stageLyricNowMs();
  const chunkMs = job.slicedAt - start;
  job.lastPhase = job.state.lastPhase;
  updateStageLyricBuildStats(job, true, chunkMs);
  scheduleStageLyricCooperativeWork(job, stageLyricCooperativeNextDelay(job, chunkMs));
}

/** How long a slice may begin phases: `usualMs`, or more where slices have to wait for each other. */
function stageLyricSliceMs(usualMs: number, waitedMs: number): number {
  const [leastMs, share] = stageLyricLineIsLate()
    ? [Math.max(usualMs, STAGE_LYRIC_LATE_SLICE_MS), STAGE_LYRIC_LATE_WAIT_SHARE]
    : [usualMs, STAGE_LYRIC_WAIT_SHARE];
  return Math.max(leastMs, Math.min(waitedMs * share, STAGE_LYRIC_LONGEST_SLICE_MS));
}

/** Begins phases for so many ms. True once all parts are drawn. */
function runStageLyricBuildPhases(state: LyricMeshBuildState, forMs: number): boolean {
  const end = stageLyricNowMs() + forMs;
  let drawn: boolean;
  do drawn = stepCooperativeLyricMeshBuild(state, 1, STAGE_LYRIC_SLICE_MS);
  while (!drawn && stageLyricNowMs() < end);
  return drawn;
}

function stageLyricPrewarmJobIsCurrent(job: StageLyricPrewarmJob): boolean {
  return (
    job.token === stageLyricPrewarm.token && stageLyricsWanted() && job.guardKey === stageLyricPrewarmBuildGuardKey()
  );
}

function finishStageLyricCooperativePrewarm(job: StageLyricPrewarmJob): void {
  if (stageLyricPrewarm.build !== job) return;
  const start = stageLyricNowMs();
  let mesh: LyricMesh | null;
  try {
    mesh = finishCooperativeLyricMeshBuild(job.state);
  } catch {
    cancelStageLyricPrewarmBuildOnly();
    return;
  }
  stageLyricPrewarm.build = null;
  job.lastPhase = 'mesh-finalize';
  if (mesh) {
    // The cover may have brought new colours since the build began.
    applyLyricPaletteToMesh(mesh);
    dropPreparedStageLyricMesh();
    installStageLyricPrewarmMesh(mesh, stageLyricPreparedKey(job.payload), job.lightweight);
  }
  updateStageLyricBuildStats(job, false, stageLyricNowMs() - start);
}

/** Slices that ran long leave the next frames alone. */
function stageLyricCooperativeNextDelay(job: Pick<StageLyricPrewarmJob, 'lightweight'>, chunkMs: number): number {
  if (chunkMs >= 8) return 24;
  if (chunkMs >= 5) return 14;
  if (chunkMs >= 3.5) return 8;
  return job.lightweight ? 0 : 6;
}

/** Whether the browser says that input waits, pointer moves included. Not every browser does. */
function stageLyricShouldYieldToPendingInput(): boolean {
  const { scheduling } = navigator as { scheduling?: { isInputPending?(options: object): boolean } };
  return scheduling?.isInputPending?.({ includeContinuous: true }) ?? false;
}

function freshStageLyricBuildStats() {
  return {
    active: false,
    reason: '',
    lightweight: false,
    totalRows: 0,
    totalPhases: 0,
    builtRows: 0,
    builtPhases: 0,
    lastPhase: '',
    lastChunkMs: 0,
    maxChunkMs: 0,
    // The longest slice of each phase.
    phaseMaxMs: {} as Record<string, number>,
    elapsedMs: 0,
    lastBuildMs: 0,
  };
}

function updateStageLyricBuildStats(job: StageLyricPrewarmJob, active: boolean, chunkMs: number): void {
  const stats = __vorlaneLyricBuildStats;
  const { state, lastPhase } = job;
  stats.active = active;
  stats.totalRows = state.totalRows;
  stats.totalPhases = state.totalPhases;
  stats.builtRows = state.rowState?.cursor ?? (active ? stats.builtRows : state.totalRows);
  stats.builtPhases = state.completedPhases;
  stats.lastPhase = lastPhase;
  stats.lastChunkMs = chunkMs;
  stats.maxChunkMs = Math.max(stats.maxChunkMs, chunkMs);
  stats.phaseMaxMs[lastPhase] = Math.max(stats.phaseMaxMs[lastPhase] ?? 0, chunkMs);
  stats.elapsedMs = stageLyricNowMs() - job.startedAt;
  if (!active) stats.lastBuildMs = stats.elapsedMs;
}
