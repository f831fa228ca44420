// Builds rows for the track on the stage, a slice of a few milliseconds in a frame, and adds them where its rows stand at
// that moment, so that a late row never slides in. One range of lines is built at a time.

interface StageLyricResidentJob extends StageLyricLineRange {
  mesh: LyricMesh;
  trackKey: string;
  label: string;
  /** Without shadow and glow. */
  textOnly: boolean;
  /** For a position that's being dragged to. */
  interactive: boolean;
  state: LyricRowLayerBuildState;
  /** The rows that the stage waits for come first, and join the track before the others are built. */
  awaitedRows: number;
  joinedRows: number;
  token: number;
  startedAt: number;
  /** When its last slice ended. */
  slicedAt: number;
}

/** Where new rows belong: around the target line, at the scroll position that's on the screen. */
interface StageLyricResidentSnapshot {
  previewMotionLock: boolean;
  targetLineIndex: number;
  targetVirtualIndex: number;
  scrollOffset: number;
}

type StageLyricRowPlace = Pick<LyricRowLayer, 'isTranslation' | 'lineIndex' | 'parentIndex'>;

/** The planes behind a row's text. */
const STAGE_LYRIC_ROW_EFFECTS = [
  { plane: 'readability', material: 'readabilityMat', uploaded: 'renderReadabilityUploaded', z: LYRIC_READABILITY_Z },
  { plane: 'glow', material: 'glowMat', uploaded: 'renderGlowUploaded', z: LYRIC_GLOW_Z },
] as const;
const STAGE_LYRIC_DEMAND_PAUSE_MS = 48;

var stageLyricResidentBuild = { job: null as StageLyricResidentJob | null, timer: 0, raf: 0, token: 0 };
/** While the progress bar is dragged, many lines are asked for in a row: only the last one counts. */
var stageLyricResidentDemand = emptyStageLyricResidentDemand();
/** The heights of the rows as scroll positions; reused in every frame. */
var stageLyricScrollSamples = new Float64Array(256);
/** Of the last build, to look at in the console. */
var __vorlaneLyricResidentStats: Record<string, string | number | boolean> | null = null;

function emptyStageLyricResidentDemand() {
  return { timer: 0, mesh: null as LyricMesh | null, targetIndex: -1, options: null as StageLyricTrackRequest | null };
}

// ---- Rows ----

/** The line that the row belongs to; a translation belongs to the line it translates. */
function stageLyricResidentRowLine(row: StageLyricRowPlace): number | undefined {
  const line = row.isTranslation ? (row.parentIndex ?? row.lineIndex) : row.lineIndex;
  return Number.isFinite(line) ? Math.round(line!) : undefined;
}

/** One key for a row, whichever build made it. */
function stageLyricResidentRowKey(row: StageLyricRowPlace): string {
  const line = stageLyricResidentRowLine(row);
  return line === undefined ? '' : `${line}|${row.isTranslation ? 'translation' : 'primary'}`;
}

/** Notes which lines have rows. */
function updateStageLyricPersistentResidentBounds(data: LyricMeshData): void {
  if (!data.rowLayers) return;
  const lines = data.rowLayers.flatMap(row => (row.isPrimary && row.lineIndex !== undefined ? [row.lineIndex] : []));
  data.trackResidentPrimaryCount = lines.length;
  data.trackResidentStart = lines.length ? Math.min(...lines) : 0;
  data.trackResidentEnd = Math.max(-1, ...lines);
}

function disposeStageLyricResidentRow(row: LyricRowLayer): void {
  releaseLyricRowQuality(row);
  for (const plane of [row.mesh, row.readability, row.glow]) disposeLyricMesh(plane);
}

// ---- Builds ----

/** What the rows of the lines from `start` to `end` are built from; null when none of them has text. */
function buildStageLyricResidentPayload(
  index: number,
  start: number,
  end: number,
  { textOnly = false } = {},
): StageLyricPayload | null {
  if (!lyricsLines.length) return null;
  const first = stageLyricLineInSong(start);
  const last = Math.max(first, stageLyricLineInSong(end));
  const line = clampRange(Math.round(index || 0), first, last);
  const track = stageLyricTrackRows(line, { start: first, end: last, lightweight: true });
  if (!track.entries.length) return null;

  const mode = normalizeLyricDisplayMode(fx.lyricDisplayMode);
  const trackKey = stageLyricTrackKeyForMode(mode);
  return {
    ...stageLyricLinePayload(mode, 'resident', line, track, trackKey, track),
    key: `resident|${trackKey}|${first}-${last}|${line}`,
    trackTextOnly: textOnly,
  };
}

/** Builds the rows that the range lacks. False when it lacks none. */
function startStageLyricResidentBuild(
  mesh: LyricMesh,
  targetIndex: number,
  start: number,
  end: number,
  { label = '', textOnly = false, interactive = false } = {},
): boolean {
  const data = mesh.userData.lyric;
  if (!data?.trackPersistent) return false;
  keepBuiltStageLyricRows();
  cancelStageLyricResidentBuild();
  const payload = buildStageLyricResidentPayload(targetIndex, start, end, { textOnly });
  const missing = payload?.trackEntries?.filter(entry => stageLyricTrackLacksEntry(data, entry, textOnly));
  if (!payload || !missing?.length) return false;
  payload.trackEntries = missing;

  const layout = (data.persistentMaskLayout ?? stableStageLyricRowMaskLayout()) as LyricMaskMetrics;
  const { worldW, worldH, trackKey, rowLayers } = data;
  const state = beginLyricRowLayerGroupBuild(
    payload,
    layout,
    worldW,
    worldH,
    stageLyrics.palette,
    lyricMotionProfile(),
  );
  // Rows lie as far apart as those of the track that they join.
  state.lineStepWorld = data.lineWorldStep;
  state.translationLineStepWorld = data.translationLineStepWorld;

  const slot = stageLyricResidentBuild;
  const startedAt = stageLyricNowMs();
  const range = { start: payload.trackStart!, end: payload.trackEnd! };
  const { end: lastShown } = stageLyricTrackLinesAround(data, targetIndex);
  const awaitedRows = missing.filter(entry => (entry.parentIndex ?? entry.lineIndex ?? 0) <= lastShown).length;
  const job = { mesh, trackKey, ...range, label, textOnly, interactive, state, awaitedRows, joinedRows: 0 };
  slot.job = { ...job, token: slot.token, startedAt, slicedAt: startedAt };
  __vorlaneLyricResidentStats = {
    active: true,
    rootId: mesh.id,
    trackKey,
    buildStart: range.start,
    buildEnd: range.end,
    reason: label,
    residentPrimaryCount: data.trackResidentPrimaryCount ?? 0,
    residentRows: rowLayers.length,
  };
  scheduleStageLyricResidentBuildWork(slot.job);
  return true;
}

/** Whether the track has no row for the entry yet, or one without its shadow and glow. */
function stageLyricTrackLacksEntry(data: LyricMeshData, entry: StageLyricEntry, textOnly: boolean): boolean {
  const isTranslation = !!entry.translationLine;
  const row = stageLyricPersistentResidentRowMap(data).get(stageLyricResidentRowKey({ ...entry, isTranslation }));
  return !row || (!textOnly && !(row.readability && row.glow));
}

/** The build that's under way for the mesh. */
function stageLyricResidentJobFor(mesh: LyricMesh): StageLyricResidentJob | null {
  const { job } = stageLyricResidentBuild;
  return job?.mesh === mesh ? job : null;
}

function scheduleStageLyricResidentBuildWork(job: StageLyricResidentJob, delay = 0): void {
  const slot = stageLyricResidentBuild;
  if (slot.job !== job) return;
  const run = () => {
    clearTimeout(slot.timer);
    cancelAnimationFrame(slot.raf);
    runStageLyricResidentBuild(job);
  };
  const queue = () => {
    // Where frames come slowly, the stage would wait long for its lines.
    slot.timer = setTimeout(run, document.hidden ? 12 : 24);
    if (!document.hidden) slot.raf = requestAnimationFrame(run);
  };
  if (delay > 0) slot.timer = setTimeout(queue, delay);
  else queue();
}

function runStageLyricResidentBuild(job: StageLyricResidentJob): void {
  const slot = stageLyricResidentBuild;
  if (slot.job !== job || slot.token !== job.token) return;
  slot.timer = slot.raf = 0;
  const { textOnly, interactive, state } = job;
  if (!stageLyricResidentJobFits(job)) {
    cancelStageLyricResidentBuild();
    return;
  }
  if (!textOnly && !interactive && stageLyricShouldYieldToPendingInput()) {
    scheduleStageLyricResidentBuildWork(job, 12);
    return;
  }
  const [phases, budgetMs] = textOnly ? [8, 2.8] : interactive ? [5, 3.4] : [2, STAGE_LYRIC_SLICE_MS];
  const start = stageLyricNowMs();
  const sliceMs = stageLyricSliceMs(budgetMs, start - job.slicedAt);
  let done: boolean;
  try {
    done = stepLyricRowLayerGroupBuild(state, sliceMs > budgetMs ? Infinity : phases, sliceMs);
  } catch (error) {
    // The next request begins anew.
    cancelStageLyricResidentBuild();
    throw error;
  }
  job.slicedAt = stageLyricNowMs();
  if (!done && textOnly && job.joinedRows < job.awaitedRows && state.rows.length >= job.awaitedRows) {
    job.joinedRows = state.rows.length;
    mergeStageLyricResidentBundle(job.mesh, { rows: [...state.rows] });
  }
  const isLong = job.slicedAt - start >= STAGE_LYRIC_SLICE_MS;
  // After a long slice, the rows join the track in one of their own.
  if (done && !isLong) finishStageLyricResidentBuild(job);
  else scheduleStageLyricResidentBuildWork(job, isLong ? 8 : 0);
}

/** Whether the job's mesh is still the track on the stage. */
function stageLyricResidentJobFits({ mesh, trackKey }: StageLyricResidentJob): boolean {
  const data = mesh.userData.lyric;
  return mesh === stageLyrics.current && !!data?.trackPersistent && data.trackKey === trackKey;
}

/** Adds the finished rows to the track, and goes on with the next ones. */
function finishStageLyricResidentBuild(job: StageLyricResidentJob): void {
  const slot = stageLyricResidentBuild;
  if (slot.job !== job) return;
  slot.job = null;
  slot.timer = slot.raf = 0;
  const { mesh, state, textOnly, interactive, startedAt, trackKey } = job;
  const bundle = finishLyricRowLayerGroupBuild(state);
  if (!bundle || !stageLyricResidentJobFits(job)) {
    disposeLyricMesh(bundle?.group);
    return;
  }
  const rows = bundle.rows.slice(job.joinedRows);
  const lastAddedRows = job.joinedRows + mergeStageLyricResidentBundle(mesh, { ...bundle, rows });

  const data = mesh.userData.lyric;
  const pending = data.trackPendingPayload;
  const target = pending?.trackIndex ?? data.trackTargetLineIndex;
  const dragging = isProgressDragPreviewActive();
  if (!pending) {
    trimStageLyricPersistentTrackRows(mesh, target);
  } else if (interactive && textOnly && dragging) {
    // A long drag leaves shadow and glow at its ends only.
    trimStageLyricPersistentTrackRows(mesh, target, {
      interactive: true,
      preserveTargetIndex: data.trackTargetLineIndex,
    });
  }
  ensureStageLyricPersistentTrackRows(mesh, target, {
    label: 'persistent-track-continue',
    urgent: !!pending,
    interactive: interactive || dragging,
  });
  __vorlaneLyricResidentStats = {
    active: !!slot.job,
    rootId: mesh.id,
    trackKey,
    residentStart: data.trackResidentStart!,
    residentEnd: data.trackResidentEnd!,
    residentPrimaryCount: data.trackResidentPrimaryCount!,
    residentRows: data.rowLayers.length,
    lastAddedRows,
    lastBuildMs: Math.max(0, stageLyricNowMs() - startedAt),
  };
}

/** Text that's drawn already joins the track, though its build makes way for another: in a fast song, most builds do. */
function keepBuiltStageLyricRows(): void {
  const { job } = stageLyricResidentBuild;
  if (!job?.textOnly || !stageLyricResidentJobFits(job)) return;
  const bundle = finishLyricRowLayerGroupBuild(job.state);
  if (bundle) mergeStageLyricResidentBundle(job.mesh, { ...bundle, rows: bundle.rows.slice(job.joinedRows) });
}

/** Rows that have joined stay. */
function cancelStageLyricResidentBuild(): void {
  cancelStageLyricResidentDemand();
  const slot = stageLyricResidentBuild;
  clearTimeout(slot.timer);
  cancelAnimationFrame(slot.raf);
  slot.timer = slot.raf = 0;
  slot.token++;
  const { job } = slot;
  slot.job = null;
  if (job) cancelLyricRowLayerGroupBuild(job.state);
  if (__vorlaneLyricResidentStats) __vorlaneLyricResidentStats.active = false;
}

// ---- Requests during a drag ----

/** Asks once for a burst of wishes. */
function scheduleStageLyricResidentDemand(
  mesh: LyricMesh,
  targetIndex: number,
  options: StageLyricTrackRequest = {},
): true {
  const demand = stageLyricResidentDemand;
  demand.mesh = mesh;
  demand.targetIndex = targetIndex;
  demand.options = isProgressDragPreviewActive() ? { ...options, interactive: true } : options;
  demand.timer ||= setTimeout(() => {
    const { mesh: track, targetIndex: target, options: request } = stageLyricResidentDemand;
    stageLyricResidentDemand = emptyStageLyricResidentDemand();
    ensureStageLyricPersistentTrackRows(track, target, { ...request, urgent: false, coalesced: true });
  }, STAGE_LYRIC_DEMAND_PAUSE_MS);
  return true;
}

/** Takes the wish back. */
function cancelStageLyricResidentDemand(): void {
  clearTimeout(stageLyricResidentDemand.timer);
  stageLyricResidentDemand = emptyStageLyricResidentDemand();
}

// ---- Joining the track ----

/** Moves new rows to the track; a row that's already there only gets the shadow and glow it lacks. Returns how many. */
function mergeStageLyricResidentBundle(
  mesh: LyricMesh,
  bundle: Pick<LyricRowLayerBundle, 'rows'> & { group?: THREE.Group },
): number {
  const data = mesh.userData.lyric;
  if (!data || !bundle.rows) return 0;
  const rows = stageLyricPersistentResidentRowMap(data);
  const texts = data.contextGroup ?? data.rowLayerGroup;
  const effects = data.readabilityGroup ?? data.rowLayerGroup;
  const snapshot = stageLyricResidentTransformSnapshot(data);
  let added = 0;
  for (const row of bundle.rows) {
    const key = stageLyricResidentRowKey(row);
    const resident = rows.get(key);
    if (resident) moveStageLyricRowEffects(row, resident, effects);
    if (!key || resident) {
      disposeStageLyricResidentRow(row);
      continue;
    }
    rows.set(key, row);
    data.rowLayers.push(row);
    texts.add(row.mesh);
    for (const effect of [row.readability, row.glow]) if (effect) effects.add(effect);
    row.renderWindowActive = false;
    row.renderRevealAt = 0;
    levelStageLyricTrackRow(row);
    primeStageLyricResidentRowTransform(data, row, snapshot);
    added++;
  }
  data.rowLayers.sort((a, b) => a.virtualIndex - b.virtualIndex);
  disposeLyricMesh(bundle.group);
  updateStageLyricPersistentResidentBounds(data);
  return added;
}

/**
 * Rows are drawn for a moment in which one line is current, larger and brighter than the others. On a track that scrolls
 * on, it will be a line among many: here its rows become like theirs.
 */
function levelStageLyricTrackRow(row: LyricRowLayer): void {
  const wasCurrent = row.isTranslation ? row.parentRole === 'current' : row.isActive;
  const line = wasCurrent ? stageLyricTrackBaseEntry(stageLyricResidentRowLine(row) ?? -1) : null;
  const translation = line && row.isTranslation ? makeStageLyricTranslationEntry(line, false) : null;
  if (translation) {
    const drawnScale = makeStageLyricTranslationEntry(line!, true)!.scale;
    row.fontScale = (lyricTranslationMeshScale(translation) * translation.scale) / drawnScale;
  }
  row.targetAlpha = (translation ?? line)?.alpha ?? row.targetAlpha;
}

function moveStageLyricRowEffects(from: LyricRowLayer, to: LyricRowLayer, group: THREE.Group): void {
  for (const { plane, material, uploaded, z } of STAGE_LYRIC_ROW_EFFECTS) {
    const effect = from[plane];
    if (!effect || to[plane]) continue;
    to[plane] = effect;
    to[material] = from[material];
    to[uploaded] = false;
    from[plane] = from[material] = null;
    group.add(effect);
    alignStageLyricResidentEffectToRow(to, effect, z);
  }
}

function alignStageLyricResidentEffectToRow(row: LyricRowLayer, effect: THREE.Object3D, zOffset = 0): void {
  effect.position.copy(row.mesh.position);
  effect.position.z += zOffset;
  effect.scale.copy(row.mesh.scale);
}

/** The scroll position on the screen, which the rows ease toward the wanted one: the median of the lines' own. */
function stageLyricResidentDisplayedScrollOffset(data: LyricMeshData, fallbackOffset: number): number {
  const step = lyricMeshLineStep(data);
  const { rowLayers } = data;
  if (!rowLayers?.length) return fallbackOffset;
  if (rowLayers.length > stageLyricScrollSamples.length)
    stageLyricScrollSamples = new Float64Array(2 * rowLayers.length);
  const samples = stageLyricScrollSamples;
  let count = 0;
  for (const row of rowLayers) {
    const offset = row.isPrimary && row.mesh ? row.virtualIndex + row.mesh.position.y / step : NaN;
    if (Number.isFinite(offset)) samples[count++] = offset;
  }
  if (!count) return fallbackOffset;
  samples.fill(Infinity, count).sort();
  const middle = count >> 1;
  return count % 2 ? samples[middle] : (samples[middle - 1] + samples[middle]) / 2;
}

function stageLyricResidentTransformSnapshot(data: LyricMeshData): StageLyricResidentSnapshot {
  const previewMotionLock = isProgressDragPreviewActive();
  const dragged = previewMotionLock ? data.trackPendingPayload?.trackIndex : null;
  const targetLineIndex = dragged ?? data.trackTargetLineIndex;
  const targetVirtualIndex = previewMotionLock
    ? lyricPrimaryVirtualIndex(targetLineIndex)
    : data.trackTargetVirtualIndex;
  const scrollOffset = stageLyricResidentDisplayedScrollOffset(data, data.trackScrollOffset);
  return { previewMotionLock, targetLineIndex, targetVirtualIndex, scrollOffset };
}

/** Puts a new row where the row update would have it by now. */
function primeStageLyricResidentRowTransform(
  data: LyricMeshData,
  row: LyricRowLayer,
  snapshot = stageLyricResidentTransformSnapshot(data),
): void {
  if (!row.mesh) return;
  const { targetLineIndex, targetVirtualIndex, scrollOffset } = snapshot;
  const isTarget = stageLyricResidentRowLine(row) === targetLineIndex;
  const ownLine = row.isTranslation ? (row.parentIndex ?? row.lineIndex) : undefined;
  const place = ownLine === undefined ? row.virtualIndex : lyricPrimaryVirtualIndex(ownLine);
  const view: LyricRowView = {
    shownVirtualIndex: targetVirtualIndex,
    scrollOffset,
    lineStep: lyricMeshLineStep(data),
    translationStep: lyricMeshTranslationStep(data),
    drift: 0,
    usesTrack: true,
  };
  const pose = { y: 0, z: 0, scale: 1 };
  poseLyricRow(pose, row, 0, view, Math.abs(place - scrollOffset), isTarget, isTarget ? 1 : 0);
  row.mesh.position.set(0, pose.y, pose.z);
  row.mesh.scale.setScalar(pose.scale);
  for (const { plane, z } of STAGE_LYRIC_ROW_EFFECTS) {
    const effect = row[plane];
    if (effect) alignStageLyricResidentEffectToRow(row, effect, z);
  }
}
