// Moves a track to another line. Nothing is built for that: the row of the line takes over the song's progress, and the
// row update scrolls there. On the whole song's track, a line whose rows aren't drawn yet waits until they are.

/** A jump holds the scroll at its target for this long. */
const LYRIC_TRACK_SNAP_MS = 120;
/** On the way to a far line, only so many are scrolled through. */
const LYRIC_TRACK_GLIDE_LINES = 3;

/** Whether the track goes to the payload's line, now or once it's drawn. False when it can't show it. */
function setLyricTrackTarget(mesh?: LyricMesh | null, payload?: StageLyricPayload | null): boolean {
  const data = mesh?.userData.lyric;
  if (!mesh || !data?.usesTrack || !data.rowLayers?.length || !payload) return false;
  if (data.trackLightweight && !data.trackPersistent && !payload.trackLightweight) return false;
  if (!payload.trackKey || payload.trackKey !== data.trackKey || !Number.isFinite(payload.trackIndex)) return false;
  const line = payload.trackIndex!;
  if (!data.trackPersistent && (line < (data.trackStart ?? -Infinity) || line > (data.trackEnd ?? Infinity))) {
    return false;
  }

  const waiting = data.trackPendingPayload;
  if (waiting && (waiting.trackIndex !== line || waiting.key !== payload.key)) data.trackPendingProgress = null;

  const target = lyricPrimaryVirtualIndex(line);
  const row = data.rowLayers.find(each => isLyricTrackRowOfLine(each, line, target));
  const ready = !data.trackPersistent || stageLyricPersistentTargetRowsReady(mesh, line);
  if (!row || !lyricShaderValues(row.mat) || !ready) {
    if (!data.trackPersistent) return false;
    data.trackPendingPayload = payload;
    ensureStageLyricPersistentTrackRows(mesh, line, { label: 'persistent-track-demand', urgent: true });
    return true;
  }
  scrollLyricTrackTo(data, target, line, payload);
  commitLyricTrackTarget(mesh, row, target, line, payload);
  scheduleLyricTrackBoundaryPrewarm(data, line);
  trimStageLyricPersistentTrackRows(mesh, line);
  return true;
}

function isLyricTrackRowOfLine(row: LyricRowLayer, line: number, virtualIndex: number): boolean {
  if (!row.isPrimary) return false;
  if (Number.isFinite(row.lineIndex)) return row.lineIndex === line;
  return Math.abs((row.virtualIndex || 0) - virtualIndex) <= 0.015;
}

function commitLyricTrackTarget(
  mesh: LyricMesh,
  row: LyricRowLayer,
  target: number,
  line: number,
  payload: StageLyricPayload,
): void {
  const state = mesh.userData;
  const data = state.lyric;
  const progress = data.trackPendingProgress;
  data.trackPendingPayload = data.trackPendingProgress = null;
  data.trackTargetIndex = data.trackTargetVirtualIndex = target;
  data.trackTargetLineIndex = line;
  data.trackTargetCommittedAt = stageLyricNowMs();
  data.textMat = row.mat;
  data.activeRowMesh = row.mesh;

  const shown = clamp01(progress?.value || 0);
  state.payload = payload;
  state.targetLyricProgress = state.shownLyricProgress = state.lastLyricProgress = shown;
  state.nativeKaraokeProgress = !!progress?.nativeKaraoke;
  const shader = lyricShaderValues(row.mat);
  if (shader?.uProgress) shader.uProgress.value = shown;
}

/** How far the line is sung. While another line waits for its rows, that's for the other one. */
function updateLyricMeshProgress(
  mesh?: LyricMesh | null,
  progress = 0,
  { nativeKaraoke = false }: { nativeKaraoke?: boolean } = {},
): void {
  const state = mesh?.userData;
  const data = state?.lyric;
  if (!state || !data) return;
  const value = clamp01(Number(progress) || 0);
  if (data.trackPersistent && data.trackPendingPayload) {
    data.trackPendingProgress = { value, nativeKaraoke };
    return;
  }
  state.targetLyricProgress = state.lastLyricProgress = value;
  state.nativeKaraokeProgress = nativeKaraoke;
  const shader = lyricShaderValues(data.textMat);
  if (shader?.uProgress && !Number.isFinite(shader.uProgress.value)) shader.uProgress.value = value;
}

// ---- Scroll ----

/** Lines near the shown ones are scrolled to, others jumped to. The whole song's track always scrolls. */
function scrollLyricTrackTo(data: LyricMeshData, target: number, line: number, payload: StageLyricPayload): void {
  const key = lyricTrackScrollWindowKey(payload);
  const scrollsOn =
    data.trackPersistent &&
    data.trackScrollPrimed &&
    Number.isFinite(data.trackScrollOffset) &&
    (!data.trackScrollWindowKey || data.trackScrollWindowKey === key);
  if (!scrollsOn && shouldSnapLyricTrackScroll(data, target, line, payload)) {
    snapLyricTrackScroll(data, target, payload);
    return;
  }
  data.trackScrollPrimed = true;
  data.trackScrollWindowKey = key || data.trackScrollWindowKey || '';
}

/** Scroll positions mean the same for payloads with the same key. */
function lyricTrackScrollWindowKey(payload?: StageLyricPayload | null): string {
  return payload?.trackKey || '';
}

function shouldSnapLyricTrackScroll(
  data: LyricMeshData | null | undefined,
  target: number,
  line: number,
  payload?: StageLyricPayload | null,
): boolean {
  if (!data) return false;
  if (!Number.isFinite(data.trackScrollOffset) || !data.trackScrollPrimed) return true;
  const key = lyricTrackScrollWindowKey(payload);
  if (key && data.trackScrollWindowKey && key !== data.trackScrollWindowKey) return true;

  const radius = Math.max(1.2, data.trackVisibleRadius || 3);
  if (Math.abs(target - data.trackScrollOffset) > Math.max(2.75, 1.55 * radius)) return true;
  // False without a line to come from.
  return Math.abs(line - data.trackTargetLineIndex) > Math.max(6, 2.7 * radius);
}

function snapLyricTrackScroll(
  data: LyricMeshData | null | undefined,
  target: number,
  payload?: StageLyricPayload | null,
): void {
  if (!data || !Number.isFinite(target)) return;
  data.trackScrollOffset = target;
  data.trackScrollPrimed = true;
  data.trackScrollWindowKey = lyricTrackScrollWindowKey(payload) || data.trackScrollWindowKey || '';
  data.trackScrollSnapUntil = stageLyricNowMs() + LYRIC_TRACK_SNAP_MS;
}

/** Scrolling through a whole song takes seconds: the track goes on from close to a line that's out of sight. */
function skipFarLyricTrackLines(data: LyricMeshData): void {
  if (!data.trackPersistent || data.trackPendingPayload) return;
  const way = data.trackTargetVirtualIndex - data.trackScrollOffset;
  const glide = LYRIC_TRACK_GLIDE_LINES * lyricPrimarySlotStepValue();
  if (!(Math.abs(way) > 2 * glide)) return;
  const skipped = way - Math.sign(way) * glide;
  data.trackScrollOffset += skipped;
  for (const { mesh, readability, glow } of data.rowLayers) {
    mesh.position.y += skipped * data.lineWorldStep;
    readability?.position.setY(mesh.position.y);
    glow?.position.setY(mesh.position.y);
  }
}

// ---- Ahead of the scroll ----

/** Asks for what comes next: rows of the whole song's track, or the neighbour of a page whose edge is near. */
function scheduleLyricTrackBoundaryPrewarm(data: LyricMeshData | null | undefined, line: number): void {
  if (!data) return;
  if (data.trackPersistent) {
    ensureStageLyricPersistentTrackRows(stageLyrics.current, line, { label: 'persistent-track-ahead' });
    return;
  }
  const { trackStart: start, trackEnd: end, trackLightweight: lightweight } = data;
  if (!Number.isFinite(start) || !Number.isFinite(end) || !lyricsLines.length) return;
  const last = lyricsLines.length - 1;
  const size = Math.max(1, end! - start! + 1);
  const margin = clampRange(Math.ceil(0.18 * size), 4, 18);
  const advance = Math.max(1, Math.floor(0.5 * size));
  if (line >= end! - margin && end! < last) {
    const reason = lightweight ? 'track-demand-light' : 'track-boundary-next';
    scheduleStageLyricPrewarmForIndex(Math.min(last, end! + advance), reason, 24);
  } else if (line <= start! + margin && start! > 0) {
    const reason = lightweight ? 'track-demand-light' : 'track-boundary-prev';
    scheduleStageLyricPrewarmForIndex(Math.max(0, start! - advance), reason, 24);
  }
  if (lightweight) scheduleStageLyricFullTrackWarmup('lightweight-upgrade', 120);
}
