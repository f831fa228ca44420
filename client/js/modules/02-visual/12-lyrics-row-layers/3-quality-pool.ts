// Sharper textures for the rows in view, within a budget of memory. In every frame, the row updates name the rows they
// show; the best ones keep a sharper texture or get one. It's drawn in an idle moment and shown in a later frame that
// uploads nothing else, so nobody sees the change but the edges.

interface LyricMeshData {
  /** The mesh is on its way out and gets no more textures. */
  __vorlaneLyricQualityDisposed?: boolean;
}

interface LyricRowLayer {
  /** What the row asks for: one record each, told anew in every frame. */
  qualityCandidate?: LyricQualityCandidate;
  qualityFrameCandidate?: LyricQualityFrameCandidate;
}

/** Lower priorities go first, here and below. */
interface LyricQualityCandidate {
  row: LyricRowLayer;
  priority: number;
  /** How long the texture stays worth drawing once the row is out of view. */
  hotMs: number;
}

interface LyricQualityFrameCandidate extends LyricQualityCandidate {
  data: LyricMeshData;
  tier: number;
  buildDeferred: boolean;
}

interface LyricQualityCommitCandidate {
  data: LyricMeshData;
  row: LyricRowLayer;
  priority: number;
}

interface LyricQualityJob {
  data: LyricMeshData;
  row: LyricRowLayer;
  tier: number;
  key: string;
  priority: number;
  bytes: number;
  /** Work of an older generation is void. */
  rowGeneration: number;
  globalGeneration: number;
}

interface LyricQualityPlan {
  tier: number;
  hardware: LyricHardwareClass;
  target: LyricQualityTarget | null;
  key: string;
}

/** After new lyrics or another clarity, textures in use stay this long for others to replace them. */
const LYRIC_QUALITY_FALLBACK_MS = 3200;

/** The pool of sharper textures. All rows in view compete for it, frame by frame. */
var lyricQualityState = {
  /** In order of priority, like the two lists of the frame. */
  queue: [] as LyricQualityJob[],
  timer: 0,
  idle: 0,
  generation: 1,
  /** Rows that hold a texture, shown or waiting, and the bytes of all of them. */
  residents: [] as LyricRowLayer[],
  bytes: 0,
  lastBuildMs: 0,
  frameCandidates: [] as LyricQualityFrameCandidate[],
  frameCommits: [] as LyricQualityCommitCandidate[],
  selectionFrame: 0,
  /** The frame is still open: nothing is shown before its end. */
  deferFinalize: false,
  /** Until then, the pool may hold one texture more than these bytes. */
  transitionBudgetUntil: 0,
  transitionBaseBytes: 0,
};
/** The rows that a frame has chosen, and the bytes each is counted with. */
var lyricQualityChoice = { rows: [] as LyricRowLayer[], rowBytes: [] as number[], bytes: 0 };
/** What each mask would be redrawn as. */
var lyricQualityPlans = new WeakMap<LyricMaskMetrics, LyricQualityPlan>();
/** To look at in the console. */
var __vorlaneLyricQualityStats = { tier: 1, bytes: 0, budget: 0, rows: 0, pending: 0, targetW: 0, lastBuildMs: 0 };

/** The clock of the pool's waits. */
function lyricQualityNowMs(): number {
  return performance.now();
}

// ---- One frame: the rows in view apply ----

/** Every row has to ask anew. `deferFinalize` keeps what shows. */
function beginLyricQualitySelectionFrame(deferFinalize = false): void {
  const pool = lyricQualityState;
  pool.selectionFrame++;
  pool.frameCandidates.length = pool.frameCommits.length = 0;
  pool.deferFinalize = deferFinalize === true;
  for (const row of pool.residents) row.qualityWanted = false;
  for (const job of pool.queue) job.row.qualityWanted = false;
}

/** The rows of one mesh that want a sharper texture in this frame. */
function registerLyricQualityCandidates(
  data: LyricMeshData | null | undefined,
  candidates: LyricQualityCandidate[],
  tier: number,
  rootPriority = 0,
  buildDeferred = false,
): void {
  if (!lyricQualityOwnerActive(data) || !(tier > 1)) return;
  const { frameCandidates } = lyricQualityState;
  for (const { row, priority = 50, hotMs = 620 } of candidates) {
    if (!row) continue;
    const total = (rootPriority || 0) + priority;
    const candidate = (row.qualityFrameCandidate ??= { data, row, tier, priority: total, hotMs, buildDeferred });
    const at = frameCandidates.indexOf(candidate);
    if (at >= 0) {
      if (candidate.priority <= total) continue;
      frameCandidates.splice(at, 1);
    }
    candidate.data = data;
    candidate.tier = tier;
    candidate.priority = total;
    candidate.hotMs = hotMs;
    candidate.buildDeferred = buildDeferred;
    insertByLyricPriority(frameCandidates, candidate);
  }
}

/** Names a row that has something sharper to show. */
function registerLyricQualityCommitCandidate(
  data: LyricMeshData | null | undefined,
  row: LyricRowLayer,
  priority = 50,
): void {
  if (!lyricQualityOwnerActive(data, row) || !lyricRowHasUnshownQuality(row)) return;
  insertByLyricPriority(lyricQualityState.frameCommits, { data, row, priority });
}

/** Equal priorities stay in the order of their arrival. */
function insertByLyricPriority<T extends { priority: number }>(list: T[], item: T): void {
  let at = list.length;
  for (; at > 0 && list[at - 1].priority > item.priority; at--) list[at] = list[at - 1];
  list[at] = item;
}

function lyricQualityOwnerActive(data?: LyricMeshData | null, row?: LyricRowLayer): data is LyricMeshData {
  if (!data?.rowLayers || data.__vorlaneLyricQualityDisposed) return false;
  return !row || data.rowLayers.includes(row);
}

// ---- The end of the frame: the best ones are chosen ----

/** Gives the textures to the rows that need them most. */
function finalizeLyricQualitySelectionFrame(): void {
  const pool = lyricQualityState;
  const tier = lyricTextureClarityScale();
  const now = lyricQualityNowMs();
  pool.deferFinalize = false;
  if (tier > 1) chooseLyricQualityRows(tier, now);
  releaseUnchosenLyricQuality();
  if (tier > 1) keepChosenLyricRowsSharp(tier, now);
  pruneLyricQualityQueue(now);
  if (tier > 1) commitDeferredLyricQualityRows();
  updateLyricQualityStats(tier);

  const choice = lyricQualityChoice;
  choice.rows.length = choice.rowBytes.length = choice.bytes = 0;
}

/** Sets `lyricQualityChoice`: fallbacks until they have been replaced, then the frame's candidates while they fit. */
function chooseLyricQualityRows(tier: number, now: number): void {
  const { rows } = lyricQualityChoice;
  const maxRows = lyricQualityEffectiveMaxRows();
  while (rows.length < maxRows) {
    const row = latestLyricQualityFallback(now);
    if (!row) break;
    chooseLyricQualityRow(row, row.qualityBytes + row.qualityPendingBytes);
  }

  let largest = 0;
  for (const candidate of lyricQualityState.frameCandidates) {
    if (rows.length >= maxRows) return;
    const { target } = lyricQualityCandidateTarget(candidate);
    if (!target || rows.includes(candidate.row) || !lyricQualityOwnerActive(candidate.data)) continue;
    const replacement = Math.max(largest, target.bytes);
    if (lyricQualityChoice.bytes + target.bytes > lyricQualityEffectiveBudgetBytes(tier, replacement)) continue;
    chooseLyricQualityRow(candidate.row, target.bytes);
    largest = replacement;
  }
}

function latestLyricQualityFallback(now: number): LyricRowLayer | null {
  let latest: LyricRowLayer | null = null;
  for (const row of lyricQualityState.residents) {
    if (row.qualityFallbackUntil <= now || lyricQualityChoice.rows.includes(row)) continue;
    if (!latest || row.qualityLastUsedAt > latest.qualityLastUsedAt) latest = row;
  }
  return latest;
}

function chooseLyricQualityRow(row: LyricRowLayer, bytes: number): void {
  const choice = lyricQualityChoice;
  choice.rows.push(row);
  choice.rowBytes.push(bytes);
  choice.bytes += bytes;
}

function releaseUnchosenLyricQuality(): void {
  const { residents } = lyricQualityState;
  for (let i = residents.length - 1; i >= 0; i--) {
    const row = residents[i];
    if (row && !lyricQualityChoice.rows.includes(row)) releaseLyricRowQuality(row);
  }
  lyricQualityRecount();
}

/** Marks the chosen rows as wanted, and queues the textures they lack. */
function keepChosenLyricRowsSharp(tier: number, now: number): void {
  const { rows, rowBytes, bytes } = lyricQualityChoice;
  for (const row of rows) {
    row.qualityWanted = true;
    if (row.qualityFallbackUntil > now) row.qualityHotUntil = Math.max(row.qualityHotUntil, row.qualityFallbackUntil);
  }
  for (const candidate of lyricQualityState.frameCandidates) {
    const { data, row, priority } = candidate;
    const at = rows.indexOf(row);
    const { target, key } = lyricQualityCandidateTarget(candidate);
    if (at < 0 || !target) continue;
    row.qualityHotUntil = Math.max(row.qualityHotUntil, now + candidate.hotMs);
    row.qualityLastUsedAt = now;
    row.qualitySelectionFrame = lyricQualityState.selectionFrame;
    row.qualityProjectedPoolBytes = Math.max(0, bytes - rowBytes[at] + target.bytes);
    row.qualityProjectedTier = tier;
    if (candidate.buildDeferred || lyricQualityRowMatchesTarget(row, candidate.tier, key)) continue;
    if (row.qualityProjectedPoolBytes > lyricQualityEffectiveBudgetBytes(tier, target.bytes)) continue;
    queueLyricRowQuality(data, row, candidate.tier, priority);
  }
}

function lyricQualityCandidateTarget({ row, tier }: Pick<LyricQualityFrameCandidate, 'row' | 'tier'>) {
  return lyricQualityPlanFor(row.lineMask, tier);
}

/** The redraw of a mask at that tier, worked out once. */
function lyricQualityPlanFor(mask: LyricMaskMetrics, tier: number): LyricQualityPlan {
  const hardware = lyricHardwareClass();
  let plan = lyricQualityPlans.get(mask);
  if (!plan || plan.tier !== tier || plan.hardware !== hardware) {
    const target = lyricQualityTargetMetrics(mask, tier);
    plan = { tier, hardware, target, key: target ? lyricQualityRasterKey(target, mask.stoneSeed) : '' };
    if (mask) lyricQualityPlans.set(mask, plan);
  }
  return plan;
}

/** Whether the row shows that redraw, or will. */
function lyricQualityRowMatchesTarget(row: LyricRowLayer, tier: number, key: string): boolean {
  if (row.qualityTexture && row.qualityTier === tier && row.qualityRasterKey === key) return true;
  return !!row.qualityPendingTexture && row.qualityPendingTier === tier && row.qualityPendingKey === key;
}

// ---- Limits ----

/** While new textures replace those of earlier lyrics, there's room for one of `replacementBytes` besides them. */
function lyricQualityEffectiveBudgetBytes(tier: number, replacementBytes = 0): number {
  const budget = lyricQualityPoolBudgetBytes(tier);
  if (!lyricQualityInTransition()) return budget;
  return Math.max(budget, lyricQualityState.transitionBaseBytes + replacementBytes);
}

function lyricQualityEffectiveMaxRows(): number {
  return lyricQualityMaxResidentRows() + (lyricQualityInTransition() ? 1 : 0);
}

function lyricQualityInTransition(): boolean {
  const pool = lyricQualityState;
  if (!pool.transitionBudgetUntil) return false;
  if (lyricQualityNowMs() < pool.transitionBudgetUntil) return true;
  pool.transitionBudgetUntil = pool.transitionBaseBytes = 0;
  return false;
}

/** Tells whether a texture of that size fits, after freeing those that nobody wants any more. */
function lyricQualityEnsureCapacity(extraBytes: number, pinnedRow: LyricRowLayer, tier: number): boolean {
  const pool = lyricQualityState;
  const budget = lyricQualityEffectiveBudgetBytes(tier, extraBytes);
  const maxRows = lyricQualityEffectiveMaxRows();
  lyricQualityRecount();
  // A second texture never waits behind one that isn't shown yet.
  if (!budget || extraBytes > budget || pool.residents.some(lyricQualityHasPendingTexture)) return false;

  const isResident = lyricQualityResidentIndex(pinnedRow) >= 0;
  const isFull = () => pool.bytes + extraBytes > budget || (!isResident && pool.residents.length >= maxRows);
  const now = lyricQualityNowMs();
  const unwanted = pool.residents
    .filter(row => row !== pinnedRow && !row.qualityWanted && row.qualityFallbackUntil <= now)
    .sort((a, b) => a.qualityLastUsedAt - b.qualityLastUsedAt);
  for (const row of unwanted) {
    if (!isFull()) break;
    releaseLyricRowQuality(row);
  }
  lyricQualityRecount();

  // The row's present texture goes when the new one is shown, so only the outcome has to fit.
  const replaces =
    isResident &&
    !!pinnedRow.qualityTexture &&
    pinnedRow.qualitySelectionFrame === pool.selectionFrame &&
    pinnedRow.qualityProjectedTier === tier &&
    pinnedRow.qualityProjectedPoolBytes > 0;
  return replaces ? pinnedRow.qualityProjectedPoolBytes <= budget : !isFull();
}

// ---- Drawing, one texture in an idle moment ----

function queueLyricRowQuality(data: LyricMeshData, row: LyricRowLayer, tier: number, priority = 50): void {
  if (!lyricQualityOwnerActive(data, row) || !(tier > 1)) return;
  if (!row.qualityWanted || row.qualityHotUntil <= lyricQualityNowMs()) return;
  const { target, key } = lyricQualityPlanFor(row.lineMask, tier);
  if (!target || row.qualityQueuedKey === key || lyricQualityRowMatchesTarget(row, tier, key)) return;
  row.qualityQueuedKey = key;
  insertByLyricPriority(lyricQualityState.queue, {
    data,
    row,
    tier,
    key,
    priority,
    bytes: target.bytes,
    rowGeneration: ++row.qualityGeneration,
    globalGeneration: lyricQualityState.generation,
  });
  scheduleLyricQualityBuild(0);
}

function pruneLyricQualityQueue(now = lyricQualityNowMs()): void {
  const { queue } = lyricQualityState;
  for (let i = queue.length - 1; i >= 0; i--) {
    if (isLyricQualityJobDue(queue[i], now)) continue;
    forgetQueuedLyricQuality(queue[i]);
    queue.splice(i, 1);
  }
}

function isLyricQualityJobDue(job: LyricQualityJob, now: number): boolean {
  return job.row.qualityQueuedKey === job.key && isLyricQualityJobWanted(job, now);
}

function isLyricQualityJobWanted(
  { data, row, rowGeneration, globalGeneration }: LyricQualityJob,
  now: number,
): boolean {
  if (globalGeneration !== lyricQualityState.generation || rowGeneration !== row.qualityGeneration) return false;
  return row.qualityWanted && row.qualityHotUntil > now && lyricQualityOwnerActive(data, row);
}

function forgetQueuedLyricQuality({ row, key }: LyricQualityJob): void {
  if (row.qualityQueuedKey === key) row.qualityQueuedKey = '';
}

function scheduleLyricQualityBuild(delay = 0): void {
  const pool = lyricQualityState;
  if (pool.timer || pool.idle || !pool.queue.length) return;
  if (delay > 0) {
    pool.timer = setTimeout(() => {
      pool.timer = 0;
      scheduleLyricQualityBuild(0);
    }, delay);
  } else if (hasIdleCallbacks()) {
    pool.idle = requestIdleCallback(
      deadline => {
        pool.idle = 0;
        runLyricQualityBuildTurn(deadline.didTimeout ? Infinity : deadline.timeRemaining());
      },
      { timeout: 180 },
    );
  } else {
    pool.timer = setTimeout(() => {
      pool.timer = 0;
      runLyricQualityBuildTurn(Infinity);
    }, 18);
  }
}

function runLyricQualityBuildTurn(idleMs: number): void {
  if (!lyricQualityState.queue.length) return;
  if (isProgressDragPreviewActive() || stageLyricShouldYieldToPendingInput()) scheduleLyricQualityBuild(72);
  else if (idleMs < 5) scheduleLyricQualityBuild(24);
  else scheduleLyricQualityBuild(buildNextLyricQuality());
}

/** Draws the first texture in the queue, which then waits to be shown. Returns how long to leave the next one, in ms. */
function buildNextLyricQuality(): number {
  const pool = lyricQualityState;
  const job = pool.queue.shift()!;
  const { row, tier } = job;
  const isDue = isLyricQualityJobDue(job, lyricQualityNowMs());
  forgetQueuedLyricQuality(job);
  if (!isDue || !lyricQualityEnsureCapacity(job.bytes, row, tier)) return 0;

  const start = lyricQualityNowMs();
  const raster = makeLyricQualityTexture(row.lineMask, tier);
  const now = lyricQualityNowMs();
  pool.lastBuildMs = now - start;
  if (!raster) return 0;
  const isStillWanted = isLyricQualityJobWanted(job, now);
  if (!isStillWanted || !lyricQualityEnsureCapacity(raster.bytes, row, tier)) {
    lyricQualityDisposeTexture(raster.texture);
    return isStillWanted ? 48 : 0;
  }
  row.qualityPendingTexture = raster.texture;
  row.qualityPendingTier = raster.tier;
  row.qualityPendingKey = raster.key;
  row.qualityPendingBytes = raster.bytes;
  row.qualityLastUsedAt = now;
  lyricQualityRememberRow(row);
  updateLyricQualityStats(tier);
  return 0;
}

// ---- Showing ----

/** Lets the first row that is ready show its sharper texture, if the frame has uploaded nothing yet. */
function commitDeferredLyricQualityRows(): boolean {
  for (const { data, row } of lyricQualityState.frameCommits) {
    if (!row.qualityWanted || !lyricRowHasUnshownQuality(row) || !lyricQualityOwnerActive(data, row)) continue;
    return consumeLyricRenderUploadFrameBudget() && commitLyricRowQuality(row);
  }
  return false;
}

/** Whether a sharper texture is ready to be put on. */
function lyricRowHasUnshownQuality(row: LyricRowLayer): boolean {
  if (row.qualityPendingTexture) return true;
  return !!row.qualityTexture && lyricQualityCurrentMap(row) !== row.qualityTexture;
}

/** Whether the row now shows a sharper texture. The one it showed before is freed. */
function commitLyricRowQuality(row?: LyricRowLayer | null): boolean {
  if (!row || lyricQualityState.deferFinalize || !row.qualityWanted) return false;
  const { qualityPendingTexture: next, qualityTexture: last } = row;
  if (!next && !last) return false;
  if (next) {
    row.qualityTexture = next;
    row.qualityTier = row.qualityPendingTier;
    row.qualityRasterKey = row.qualityPendingKey;
    row.qualityBytes = row.qualityPendingBytes;
    row.qualityFallbackUntil = 0;
    clearLyricRowPendingQuality(row);
    sendLyricTexture(next);
  }
  setLyricRowTextureMap(row, row.qualityTexture);
  if (last !== row.qualityTexture && last !== row.baseLineTexture) lyricQualityDisposeTexture(last);
  row.qualityLastUsedAt = lyricQualityNowMs();
  lyricQualityRememberRow(row);
  return true;
}

/** The texture that the row shows. */
function lyricQualityCurrentMap(row?: LyricRowLayer | null): THREE.Texture | null {
  const map = lyricShaderValues(row?.mat)?.uMap;
  return (map ? map.value : (row?.mat as THREE.MeshBasicMaterial | undefined)?.map) ?? null;
}

function setLyricRowTextureMap(row?: LyricRowLayer | null, texture?: THREE.Texture | null): void {
  if (!row?.mat || !texture) return;
  const map = lyricShaderValues(row.mat)?.uMap;
  if (map) map.value = texture;
  else (row.mat as THREE.MeshBasicMaterial).map = texture;
}

// ---- Freeing ----

/** Drops the row's sharper textures. A row about to be freed needn't show its own again. */
function releaseLyricRowQuality(row?: LyricRowLayer | null, restoreBase = true): void {
  if (!row) return;
  const { qualityTexture: shown, qualityPendingTexture: waiting, baseLineTexture: base } = row;
  if (restoreBase && lyricQualityCurrentMap(row) !== base) setLyricRowTextureMap(row, base);
  row.qualityGeneration++;
  row.qualityQueuedKey = row.qualityRasterKey = '';
  row.qualityTexture = null;
  row.qualityTier = 1;
  row.qualityBytes = 0;
  row.qualityWanted = false;
  row.qualityFallbackUntil = row.qualitySelectionFrame = 0;
  row.qualityProjectedPoolBytes = row.qualityProjectedTier = 0;
  clearLyricRowPendingQuality(row);
  lyricQualityForgetRow(row);
  if (shown !== base) lyricQualityDisposeTexture(shown);
  if (waiting !== base && waiting !== shown) lyricQualityDisposeTexture(waiting);
  lyricQualityRecount();
}

function discardLyricRowPendingQuality(row: LyricRowLayer): void {
  const waiting = row.qualityPendingTexture;
  clearLyricRowPendingQuality(row);
  if (waiting !== row.baseLineTexture && waiting !== row.qualityTexture) lyricQualityDisposeTexture(waiting);
}

function clearLyricRowPendingQuality(row: LyricRowLayer): void {
  row.qualityPendingTexture = null;
  row.qualityPendingTier = row.qualityPendingBytes = 0;
  row.qualityPendingKey = '';
}

/** Ends a mesh's part in the pool, before the mesh itself goes. */
function disposeLyricQualityOwner(data?: LyricMeshData | null): void {
  if (!data) return;
  const pool = lyricQualityState;
  const rows = data.rowLayers?.slice() ?? [];
  data.__vorlaneLyricQualityDisposed = true;
  const isOther = (entry: { data: LyricMeshData; row: LyricRowLayer }) =>
    entry.data !== data && !rows.includes(entry.row);
  pool.frameCandidates = pool.frameCandidates.filter(isOther);
  pool.frameCommits = pool.frameCommits.filter(isOther);
  for (const row of rows) releaseLyricRowQuality(row);
  pruneLyricQualityQueue();
  updateLyricQualityStats();
}

/** New lyrics or another clarity: textures in use stay until others replace them, unless they have to go at once. */
function invalidateLyricQualityTextures(
  reason?: 'clear-stage-lyrics' | 'hard-release' | 'texture-clarity-change',
  { release = false }: { release?: boolean } = {},
): void {
  const pool = lyricQualityState;
  const releaseAll = release || reason === 'clear-stage-lyrics' || reason === 'hard-release';
  pool.generation++;
  clearTimeout(pool.timer);
  if (pool.idle) cancelIdleCallback(pool.idle);
  pool.timer = pool.idle = 0;
  for (const { row } of pool.queue) {
    row.qualityGeneration++;
    row.qualityQueuedKey = '';
    row.qualityWanted = false;
  }
  pool.queue.length = 0;

  const fallbackEnd = lyricQualityNowMs() + LYRIC_QUALITY_FALLBACK_MS;
  for (const row of pool.residents.slice()) {
    if (releaseAll) {
      releaseLyricRowQuality(row);
      continue;
    }
    row.qualityGeneration++;
    row.qualityQueuedKey = '';
    row.qualityWanted = !!row.qualityTexture;
    row.qualityHotUntil = Math.max(row.qualityHotUntil, fallbackEnd);
    row.qualityFallbackUntil = Math.max(row.qualityFallbackUntil, fallbackEnd);
    discardLyricRowPendingQuality(row);
  }
  lyricQualityRecount();
  pool.transitionBudgetUntil = releaseAll ? 0 : fallbackEnd;
  pool.transitionBaseBytes = releaseAll ? 0 : pool.bytes;
  updateLyricQualityStats();
}

/** Frees the canvas along with the texture. */
function lyricQualityDisposeTexture(texture?: THREE.Texture | null): void {
  if (!texture) return;
  disposeOwnedLyricTexture(texture);
  const canvas: unknown = texture.image;
  if (canvas instanceof HTMLCanvasElement) canvas.width = canvas.height = 1;
}

// ---- Residents ----

function lyricQualityResidentIndex(row: LyricRowLayer): number {
  return lyricQualityState.residents.indexOf(row);
}

function lyricQualityRememberRow(row: LyricRowLayer): void {
  if (lyricQualityResidentIndex(row) < 0) lyricQualityState.residents.push(row);
  lyricQualityRecount();
}

function lyricQualityForgetRow(row: LyricRowLayer): void {
  const at = lyricQualityResidentIndex(row);
  if (at >= 0) lyricQualityState.residents.splice(at, 1);
}

function lyricQualityHasPendingTexture(row: LyricRowLayer): boolean {
  return !!row.qualityPendingTexture;
}

/** Sets the pool's bytes, and drops rows that hold nothing any more. */
function lyricQualityRecount(): void {
  const pool = lyricQualityState;
  pool.bytes = 0;
  for (let i = pool.residents.length - 1; i >= 0; i--) {
    const row = pool.residents[i];
    if (row?.qualityTexture || row?.qualityPendingTexture) {
      pool.bytes += Math.max(0, row.qualityBytes || 0) + Math.max(0, row.qualityPendingBytes || 0);
    } else {
      pool.residents.splice(i, 1);
    }
  }
}

/** For the diagnostics. */
function updateLyricQualityStats(tier = lyricTextureClarityScale()): void {
  lyricQualityRecount();
  const { residents, queue, bytes, lastBuildMs } = lyricQualityState;
  const stats = __vorlaneLyricQualityStats;
  stats.tier = lyricQualityTier(tier);
  stats.bytes = bytes;
  stats.budget = lyricQualityPoolBudgetBytes(stats.tier);
  stats.rows = residents.length;
  stats.pending = queue.length;
  stats.targetW = 0;
  stats.lastBuildMs = Math.round(lastBuildMs * 100) / 100;
  for (const row of residents) {
    if (row.qualityPendingTexture) stats.pending++;
    const image = (row.qualityPendingTexture ?? row.qualityTexture)?.image as HTMLCanvasElement | undefined;
    stats.targetW = Math.max(stats.targetW, image?.width || 0);
  }
}
