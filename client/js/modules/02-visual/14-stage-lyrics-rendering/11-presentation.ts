// Puts a line on the stage. Where the shown mesh is a track that holds the line, the track scrolls there; otherwise a
// mesh that was prepared takes over, and the old one plays its exit.

/**
 * Whether it stands on the stage now. A redraw replaces the shown mesh at once. With `noSyncBuild`, a mesh that nobody
 * has prepared is asked for instead of built.
 */
function showStageLine(
  input: string | StageLyricPayloadDraft | null,
  redrawOnly = false,
  { noSyncBuild = false } = {},
): boolean {
  createLyricsParticles();
  const { group, current } = stageLyrics;
  if (!group) return false;
  const payload = normalizeStageLyricPayload(input);
  if (!payload) {
    clearStageLyrics();
    return false;
  }

  // Onward in the song, lines rise: the new one from below, the old one away.
  const lineStep = clampRange(stageLyrics.transitionLineStep || 0, -2, 2);
  const exitDirection = Math.sign(lineStep);
  const enterDirection = 0 - exitDirection;
  if (!redrawOnly && current && setLyricTrackTarget(current, payload)) {
    noteShownStageLyric(payload);
    current.userData.enterDirection = enterDirection;
    return true;
  }

  let mesh: LyricMesh | null = null;
  if (!noSyncBuild || !shouldDeferStageLyricSyncBuild(payload, redrawOnly)) {
    mesh = takeStageLyricSingleLinePrewarmMesh(payload) || takeStageLyricPrewarmMesh(payload);
  }
  if (!mesh && noSyncBuild) {
    requestStageLyricDemandPrewarm(payload);
    return false;
  }
  mesh ??= buildLyricMesh(payload);

  const singleLine = stageLyricPayloadIsSingleLine(payload);
  if (singleLine && !redrawOnly) markRenderInteraction('lyric-swap', 360);
  if (current && redrawOnly) {
    disposeLyricMesh(current);
  } else if (current) {
    current.userData.age = 0;
    current.userData.exitDirection = exitDirection;
    stageLyrics.outgoing.push(current);
  }
  noteShownStageLyric(payload);
  resetPreparedStageLyricMesh(mesh, payload, lineStep);
  mesh.userData.enterDirection = enterDirection;
  if (!redrawOnly) primeLyricMeshOpacity(mesh, singleLine ? 0 : lineStep ? 0.34 : 0.24);
  group.add(mesh);
  stageLyrics.current = mesh;
  initializeStageLyricPersistentTrack(mesh, payload);
  return true;
}

function noteShownStageLyric(payload: StageLyricPayload): void {
  stageLyrics.currentText = payload.text;
  stageLyrics.currentDisplayKey = payload.key;
  stageLyrics.currentPayload = payload;
}

/** Draws the shown line again, in the style that holds now, without another entrance. */
function refreshCurrentLyricStyle(): void {
  cancelStageLyricResidentBuild();
  clearStageLyricSingleLinePrewarmCache();
  disposeStageLyricPrewarmMesh();
  if (!stageLyrics.currentText || !stageLyrics.current) return;

  const progress = stageLyrics.current.userData.lastLyricProgress || 0;
  stageLyrics.transitionLineStep = 0;
  // Another number of lines may be wanted now. The text of a page of the track is quick to build; its shadow and glow,
  // and the other rows, follow.
  const line = stageLyrics.currentIdx;
  const payload = line >= 0 ? buildStageLyricDisplayPayload(line, { lightweightTrack: true }) : null;
  if (payload?.trackKey) payload.trackTextOnly = true;
  if (!showStageLine(payload ?? stageLyrics.currentPayload ?? stageLyrics.currentText, true)) return;
  updateLyricMeshProgress(stageLyrics.current, progress);
  stageLyrics.current.userData.age = 0.48;
}

/** Empties the stage and drops everything that was prepared for it. */
function clearStageLyrics(): void {
  invalidateLyricQualityTextures('clear-stage-lyrics');
  cancelStageLyricResidentBuild();
  clearStageLyricFullTrackWarmup();
  disposeStageLyricPrewarmMesh();
  clearStageLyricSingleLinePrewarmCache();
  clearStageLyricWarmup();

  disposeLyricMesh(stageLyrics.current);
  forgetCurrentStageLyric();
  stageLyrics.renderSignature = '';
  stageLyrics.transitionLineStep = 0;
  while (stageLyrics.outgoing.length) disposeLyricMesh(stageLyrics.outgoing.pop());
}

/** Whether the mesh holds one line that makes room for the next, as opposed to a track that scrolls. */
function stageLyricUsesSingleLineSwap(mesh?: LyricMesh | null): boolean {
  const state = mesh?.userData;
  if (!state || state.lyric?.usesTrack) return false;
  return normalizeLyricDisplayMode(state.lyric?.displayMode || state.payload?.mode || fx.lyricDisplayMode) === 'single';
}
