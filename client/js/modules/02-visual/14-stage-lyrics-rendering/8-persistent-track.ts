// The track on the stage becomes the whole song's. At first it holds the lines around the current one; the others join it
// while it's shown: the text of the visible lines, text ahead of them, the visible lines' shadow and glow, and then the
// rest of the song from both sides. Shadow and glow far away are given up again; text stays.

/** Line numbers, both included. */
interface StageLyricLineRange {
  start: number;
  end: number;
}

/** How much the stage needs the rows. */
interface StageLyricTrackRequest {
  label?: string;
  /** The stage waits for the line. */
  urgent?: boolean;
  /** Stands for a burst of requests. */
  coalesced?: boolean;
  /** The progress bar is being dragged: the shown lines matter most. */
  interactive?: boolean;
}

// Lines that need rows in one build of text.
const STAGE_LYRIC_TEXT_CHUNK = 28;
const STAGE_LYRIC_DRAG_TEXT_CHUNK = 8;

// ---- From a page to the whole song ----

/** Runs when a mesh comes to the stage. False when it has no track. */
function initializeStageLyricPersistentTrack(mesh: LyricMesh, payload: StageLyricPayload): boolean {
  const data = mesh.userData.lyric;
  if (!data?.usesTrack || stageLyricPayloadIsSingleLine(payload) || !lyricsLines.length) return false;
  if (!data.trackPersistent) {
    const whole = { trackStart: 0, trackEnd: lyricsLines.length - 1, trackLightweight: false };
    Object.assign(data, whole);
    if (mesh.userData.payload) Object.assign(mesh.userData.payload, whole);
    data.trackPersistent = true;
    data.trackScrollWindowKey = data.trackKey || payload.trackKey;
    data.trackScrollPrimed = true;
    data.trackTextRunwayDirection = 'next';
    data.persistentMaskLayout = stableStageLyricRowMaskLayout();
    data.activeMask = null;
    data.rowLayers.forEach(levelStageLyricTrackRow);
    updateStageLyricPersistentResidentBounds(data);
  }
  clearStageLyricFullTrackWarmup();
  const line = payload.trackIndex ?? data.trackTargetLineIndex;
  ensureStageLyricPersistentTrackRows(mesh, line, { label: 'persistent-track-bootstrap' });
  return true;
}

/** Whether the stage holds the whole song's track, which grows in place. */
function stageLyricCurrentUsesPersistentTrack(): boolean {
  return !!stageLyrics.current?.userData.lyric?.trackPersistent;
}

function stageLyricCurrentUsesLightweightTrack(): boolean {
  return !!stageLyrics.current?.userData.lyric?.trackLightweight;
}

/** Whether a line stands on the stage, with nothing to prepare before it goes on. */
function stageLyricCurrentCanResumeWithoutWarmup(): boolean {
  const { current, currentPayload, currentIdx: shownIndex } = stageLyrics;
  return !!current && !!currentPayload && shownIndex >= 0 && !stageLyricCurrentUsesLightweightTrack();
}

/** Whether a page of the track is being built, or waits for the stage. The whole song comes after it. */
function stageLyricLightweightPrewarmAwaitingTakeover(): boolean {
  const { build, lightweight, timer, workTimer, workRaf } = stageLyricPrewarm;
  if (build?.lightweight || (lightweight && (timer || workTimer || workRaf))) return true;
  return !!stageLyricPrewarmPayload()?.trackLightweight && stageLyrics.currentIdx < 0;
}

// ---- Lines and their rows ----

/** The nearest line that there is. */
function stageLyricLineInSong(index?: number | null): number {
  return clampRange(Math.round(index || 0), 0, lyricsLines.length - 1);
}

/** The lines that the track shows around one, with so many more before and after. */
function stageLyricTrackLinesAround(data: LyricMeshData, line: number, before = 0, after = 0): StageLyricLineRange {
  const offsets = lyricDisplayOffsetsForMode(data.displayMode || fx.lyricDisplayMode);
  return {
    start: stageLyricLineInSong(line + offsets[0] - before),
    end: stageLyricLineInSong(line + offsets[offsets.length - 1] + after),
  };
}

/** The rows by their keys. Rows only ever join a track. */
function stageLyricPersistentResidentRowMap(data: LyricMeshData): Map<string, LyricRowLayer> {
  if (data.trackResidentRows?.size !== data.rowLayers.length) {
    data.trackResidentRows = new Map(data.rowLayers.map(row => [stageLyricResidentRowKey(row), row]));
  }
  return data.trackResidentRows!;
}

/** Whether all rows of the line pass the test, its translation's included. A line without text needs none. */
function everyStageLyricRowOfLine(
  data: LyricMeshData,
  lineIndex: number,
  test: (row: LyricRowLayer) => boolean,
  rows = stageLyricPersistentResidentRowMap(data),
): boolean {
  const line = Math.round(lineIndex);
  if (!lyricLineDisplayTextAt(line)) return true;
  const passes = (row?: LyricRowLayer) => !!row && test(row);
  if (!passes(rows.get(`${line}|primary`))) return false;
  return !lyricLineHasTranslationAt(line) || passes(rows.get(`${line}|translation`));
}

function stageLyricPersistentLineRowsResident(
  data: LyricMeshData,
  lineIndex: number,
  rows?: Map<string, LyricRowLayer>,
): boolean {
  return everyStageLyricRowOfLine(data, lineIndex, () => true, rows);
}

function stageLyricPersistentLineEffectsResident(
  data: LyricMeshData,
  lineIndex: number,
  rows?: Map<string, LyricRowLayer>,
): boolean {
  return everyStageLyricRowOfLine(data, lineIndex, row => !!row.readability && !!row.glow, rows);
}

/** Whether every text around the line has been drawn once, so that the line can take the stage. */
function stageLyricPersistentTargetRowsReady(mesh?: LyricMesh | null, targetIndex?: number | null): boolean {
  const data = mesh?.userData.lyric;
  if (!data?.trackPersistent || !lyricsLines.length) return false;
  const { start, end } = stageLyricTrackLinesAround(data, stageLyricLineInSong(targetIndex));
  let hasText = false;
  for (let line = start; line <= end; line++) {
    if (!everyStageLyricRowOfLine(data, line, row => row.renderLineUploaded)) return false;
    hasText ||= !!lyricLineDisplayTextAt(line);
  }
  return hasText;
}

/** Moves on to the line that waited for its rows, once they're there. */
function commitStageLyricPersistentPendingTarget(mesh?: LyricMesh | null): boolean {
  const payload = mesh?.userData.lyric?.trackPendingPayload;
  if (!payload || payload.trackIndex === null) return false;
  return stageLyricPersistentTargetRowsReady(mesh, payload.trackIndex) && setLyricTrackTarget(mesh, payload);
}

// ---- What to build next ----

/** Has the next missing rows around the line built. False when the mesh isn't the track on the stage. */
function ensureStageLyricPersistentTrackRows(
  mesh?: LyricMesh | null,
  targetIndex?: number | null,
  request: StageLyricTrackRequest = {},
): boolean {
  const data = mesh?.userData.lyric;
  if (!mesh || !data?.trackPersistent || !lyricsLines.length || mesh !== stageLyrics.current) return false;

  const target = stageLyricLineInSong(targetIndex);
  const dragging = isProgressDragPreviewActive();
  const interactive = request.interactive || dragging;
  const visible = stageLyricTrackLinesAround(data, target);
  const wanted = stageLyricTrackLinesAround(data, target, interactive ? 4 : 6, interactive ? 10 : 24);
  const rows = stageLyricPersistentResidentRowMap(data);
  const lacksRows = (line: number) => !stageLyricPersistentLineRowsResident(data, line, rows);

  const missingVisible = stageLyricLinesThat(visible, lacksRows);
  const missing = missingVisible ?? stageLyricLinesThat(wanted, lacksRows);
  if (!missing) return ensureStageLyricTrackEffects(mesh, target, visible, interactive, request.label);
  if (request.urgent && !request.coalesced && dragging) return scheduleStageLyricResidentDemand(mesh, target, request);
  cancelStageLyricResidentDemand();

  const running = stageLyricResidentJobFor(mesh);
  if (running && !missingVisible) return true;
  if (running && (!interactive || running.textOnly) && rangeHoldsStageLyricLines(running, visible)) return true;

  let { start, end } = missingVisible ? visible : { start: missing.start, end: missing.start };
  if (!interactive || !missingVisible) {
    const shown = lyricDisplayLineCountForMode(data.displayMode);
    const limit = Math.max(interactive ? STAGE_LYRIC_DRAG_TEXT_CHUNK : STAGE_LYRIC_TEXT_CHUNK, shown);
    let count = 0;
    for (let line = start; line <= end; line++) if (lacksRows(line)) count++;
    while (end < wanted.end && count < limit) if (lacksRows(++end)) count++;
  }
  const label = request.label || (lacksRows(target) ? 'persistent-track-demand' : 'persistent-track-ahead');
  return startStageLyricResidentBuild(mesh, target, start, end, { label, textOnly: true, interactive });
}

/** All text around the line is there: builds the visible lines' shadow and glow, and then the rest of the song. */
function ensureStageLyricTrackEffects(
  mesh: LyricMesh,
  target: number,
  visible: StageLyricLineRange,
  interactive: boolean,
  label?: string,
): boolean {
  const data = mesh.userData.lyric;
  const rows = stageLyricPersistentResidentRowMap(data);
  const running = stageLyricResidentJobFor(mesh);
  cancelStageLyricResidentDemand();

  const bare = stageLyricLinesThat(visible, line => !stageLyricPersistentLineEffectsResident(data, line, rows));
  if (bare) {
    // A build that brings some of them may end, or in a fast song none ever would.
    if (running && !running.textOnly && running.start <= bare.start && running.end >= bare.start) return true;
    return startStageLyricResidentBuild(mesh, target, visible.start, visible.end, {
      label: label || 'persistent-track-visible-effects',
      interactive,
    });
  }
  if (!interactive && !data.trackPendingPayload) {
    if (running) return true;
    const next = stageLyricPersistentNextTextRunwayRange(data, target, rows);
    if (next) {
      return startStageLyricResidentBuild(mesh, target, next.start, next.end, {
        label: label || 'persistent-track-full-text-runway',
        textOnly: true,
      });
    }
  }
  trimStageLyricPersistentTrackRows(mesh, target);
  return true;
}

/** From the first to the last line of the range that passes the test, or null when none does. */
function stageLyricLinesThat(
  { start, end }: StageLyricLineRange,
  test: (line: number) => boolean,
): StageLyricLineRange | null {
  while (start <= end && !test(start)) start++;
  while (end > start && !test(end)) end--;
  return start <= end ? { start, end } : null;
}

function rangeHoldsStageLyricLines(range: StageLyricLineRange, lines: StageLyricLineRange): boolean {
  return range.start <= lines.start && range.end >= lines.end;
}

/** The next lines without text rows, in turns after and before the target. Null when the whole song has them. */
function stageLyricPersistentNextTextRunwayRange(
  data?: LyricMeshData | null,
  targetIndex?: number | null,
  rows?: Map<string, LyricRowLayer>,
): StageLyricLineRange | null {
  if (!data || !lyricsLines.length) return null;
  const lacksRows = (line: number) => !stageLyricPersistentLineRowsResident(data, line, rows);
  const target = stageLyricLineInSong(targetIndex);
  const last = lyricsLines.length - 1;
  const after = stageLyricLinesThat({ start: target, end: last }, lacksRows);
  const before = stageLyricLinesThat({ start: 0, end: target - 1 }, lacksRows);
  if (!after && !before) return null;

  const chunk = lyricTranslationLayoutActive() ? 24 : 36;
  if (before && (!after || data.trackTextRunwayDirection === 'previous')) {
    data.trackTextRunwayDirection = 'next';
    return { start: Math.max(0, before.end - chunk + 1), end: before.end };
  }
  data.trackTextRunwayDirection = 'previous';
  return { start: after!.start, end: Math.min(last, after!.start + chunk - 1) };
}

/** Frees the shadow and glow of far rows; true when there were any. After a drag, the line it began at keeps its own. */
function trimStageLyricPersistentTrackRows(
  mesh?: LyricMesh | null,
  targetIndex?: number | null,
  { interactive = false, preserveTargetIndex }: { interactive?: boolean; preserveTargetIndex?: number } = {},
): boolean {
  const data = mesh?.userData.lyric;
  if (!data?.trackPersistent || !lyricsLines.length) return false;
  const target = stageLyricLineInSong(targetIndex);
  const kept = [stageLyricTrackLinesAround(data, target, interactive ? 3 : 6, interactive ? 5 : 24)];
  if (interactive && preserveTargetIndex !== undefined) {
    kept.push(stageLyricTrackLinesAround(data, stageLyricLineInSong(preserveTargetIndex), 2, 2));
  }
  let trimmed = false;
  for (const row of data.rowLayers) {
    const line = stageLyricResidentRowLine(row);
    if (line === undefined || kept.some(({ start, end }) => line >= start && line <= end)) continue;
    for (const effect of STAGE_LYRIC_ROW_EFFECTS) {
      if (!row[effect.plane]) continue;
      disposeLyricMesh(row[effect.plane]);
      row[effect.plane] = row[effect.material] = null;
      row[effect.uploaded] = false;
      trimmed = true;
    }
  }
  updateStageLyricPersistentResidentBounds(data);
  return trimmed;
}
