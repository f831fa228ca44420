// Builds the rows of a lyric mesh. Each row is a plane with its text, one behind it that keeps the text legible and mostly
// one with its glow. A build runs in phases, one piece of canvas work each, and leaves all planes hidden.

/** Lines around the sung one whose rows go to the graphics card as soon as they're drawn. */
const LYRIC_SENT_AHEAD = 4;

/** A mesh's rows under way, one layer of a row a step. */
interface LyricRowLayerBuildState {
  payload: StageLyricPayload | null;
  /** The measures that all rows share, and the world size of a row's plane. */
  mask: Partial<LyricMaskMetrics> | null;
  worldW: number;
  worldH: number;
  pal: LyricPalette;
  motionProfile: LyricMotionProfile;
  /** The groups are gone after a cancelled build. */
  root: THREE.Group | null;
  contextGroup: THREE.Group | null;
  readabilityGroup: THREE.Group | null;
  /** The finished rows. */
  rows: LyricRowLayer[];
  usesTrack: boolean;
  /** The focused line, and its place in row slots. */
  activeLineIndex: number;
  activeLine: number;
  entries: StageLyricEntry[];
  /** Each row takes these as they are when its text is drawn. */
  lineStepWorld: number;
  translationLineStepWorld: number;
  visibleRadius: number;
  textOnly: boolean;
  activeMesh: LyricPlane | null;
  activeMat: THREE.Material | null;
  activeWorldH: number;
  activeTargetLineIndex: number;
  /** The next entry. */
  cursor: number;
  totalPhases: number;
  completedPhases: number;
  /** The row whose shadow or glow is being drawn. */
  pendingRow: LyricRowLayer | null;
  pendingPhase: 'line' | 'readability' | 'glow';
  lastPhase: string;
  done: boolean;
}

/** What a finished build hands over; its objects belong to whoever takes them. */
interface LyricRowLayerBundle {
  group: THREE.Group;
  contextGroup: THREE.Group;
  readabilityGroup: THREE.Group;
  rows: LyricRowLayer[];
  activeMesh: LyricPlane | null;
  activeMat: THREE.Material | null;
  activeWorldH: number;
  usesTrack: boolean;
  displayMode: string;
  trackKey: string;
  trackStart: number | null;
  trackEnd: number | null;
  trackLightweight: boolean;
  trackTextOnly: boolean;
  trackTargetIndex: number;
  trackTargetVirtualIndex: number;
  trackTargetLineIndex: number;
  trackVisibleRadius: number;
  lineStepWorld: number;
  translationLineStepWorld: number;
}

/** What a glow plane needs to know about its row. */
interface LyricGlowRow {
  text: string;
  lineMask: LyricMaskMetrics | null;
  lineWorldH?: number;
  isTranslation?: boolean;
  baseX?: number;
  baseY: number;
  baseZ: number;
  baseScale?: number;
}

// ---- A build from begin to end ----

/** Builds all rows at once. */
function makeLyricRowLayerGroup(...args: Parameters<typeof beginLyricRowLayerGroupBuild>): LyricRowLayerBundle {
  const state = beginLyricRowLayerGroupBuild(...args);
  while (!stepLyricRowLayerGroupBuild(state, 1024));
  return finishLyricRowLayerGroupBuild(state)!;
}

/** Step it with `stepLyricRowLayerGroupBuild` until it's done. */
function beginLyricRowLayerGroupBuild(
  input: string | StageLyricPayloadDraft | null | undefined,
  mask: Partial<LyricMaskMetrics> | null,
  worldW: number,
  worldH: number,
  pal: LyricPalette,
  motionProfile: LyricMotionProfile,
): LyricRowLayerBuildState {
  const payload = normalizeStageLyricPayload(input);
  const track = payload && payload.mode !== 'single' && payload.trackIndex !== null ? payload.trackEntries : null;
  const usesTrack = !!track;
  const activeLineIndex = (usesTrack ? payload?.trackIndex : payload?.activeLine) ?? 0;
  const entries = track ?? payload?.entries ?? [];
  const textOnly = !!payload?.trackTextOnly;

  const root = new THREE.Group();
  const contextGroup = new THREE.Group();
  const readabilityGroup = new THREE.Group();
  root.renderOrder = LYRIC_RENDER_BASE;
  root.add(contextGroup, readabilityGroup);
  return {
    payload,
    mask,
    worldW,
    worldH,
    pal,
    motionProfile,
    root,
    contextGroup,
    readabilityGroup,
    rows: [],
    usesTrack,
    activeLineIndex,
    activeLine: usesTrack ? lyricPrimaryVirtualIndex(activeLineIndex) : activeLineIndex,
    entries,
    lineStepWorld: lyricTrackLineStepWorld(mask, worldH),
    translationLineStepWorld: lyricTranslationLineStepWorld(mask, worldH),
    visibleRadius: Math.max(0.85, 0.5 * lyricDisplayLineCountForMode(payload?.mode) * lyricPrimarySlotStepValue()),
    textOnly,
    activeMesh: null,
    activeMat: null,
    activeWorldH: 0.72,
    activeTargetLineIndex: activeLineIndex,
    cursor: 0,
    totalPhases: entries.reduce((sum, entry) => sum + lyricRowPhaseCount(entry, usesTrack, textOnly), 0),
    completedPhases: 0,
    pendingRow: null,
    pendingPhase: 'line',
    lastPhase: '',
    done: !entries.length,
  };
}

function lyricRowPhaseCount(entry: StageLyricEntry, usesTrack: boolean, textOnly: boolean): number {
  if (textOnly) return 1;
  const glowPhases = lyricRowHasGlow(!!entry.translationLine, entry.parentRole, usesTrack)
    ? LYRIC_GLOW_BUILD_PHASES
    : 1;
  return 1 + LYRIC_READABILITY_BUILD_PHASES + glowPhases;
}

/** Beside a track, only the focused line's translation glows. */
function lyricRowHasGlow(isTranslation: boolean, parentRole: string | undefined, usesTrack: boolean): boolean {
  return !isTranslation || usesTrack || parentRole === 'current';
}

/** Runs phases until `maxPhases` are over or the time is used up, but at least one. True once all rows are built. */
function stepLyricRowLayerGroupBuild(
  state?: LyricRowLayerBuildState | null,
  maxPhases = 1,
  budgetMs?: number,
): boolean {
  if (!state || state.done) return true;
  const deadline = budgetMs! > 0 ? performance.now() + budgetMs! : Infinity;
  for (let phases = 1; appendLyricRowLayerBuildPhase(state); phases++) {
    if (state.done || !(phases < maxPhases) || performance.now() >= deadline) break;
  }
  return state.done;
}

/** Null after a cancelled build. */
function finishLyricRowLayerGroupBuild(state?: LyricRowLayerBuildState | null): LyricRowLayerBundle | null {
  if (!state?.root) return null;
  const { payload } = state;
  return {
    group: state.root,
    contextGroup: state.contextGroup!,
    readabilityGroup: state.readabilityGroup!,
    rows: state.rows,
    activeMesh: state.activeMesh,
    activeMat: state.activeMat,
    activeWorldH: state.activeWorldH,
    usesTrack: state.usesTrack,
    displayMode: payload?.mode ?? '',
    trackKey: payload?.trackKey ?? '',
    trackStart: payload?.trackStart ?? null,
    trackEnd: payload?.trackEnd ?? null,
    trackLightweight: !!payload?.trackLightweight,
    trackTextOnly: state.textOnly,
    trackTargetIndex: state.activeLine,
    trackTargetVirtualIndex: state.activeLine,
    trackTargetLineIndex: state.activeTargetLineIndex,
    trackVisibleRadius: state.visibleRadius,
    lineStepWorld: state.lineStepWorld,
    translationLineStepWorld: state.translationLineStepWorld,
  };
}

/** Frees the rows that nobody has taken. */
function cancelLyricRowLayerGroupBuild(state?: LyricRowLayerBuildState | null): void {
  if (!state) return;
  releaseLyricRowLayerBuildCanvas(state.pendingRow?.readabilityBuild);
  releaseLyricRowLayerBuildCanvas(state.pendingRow?.glowBuild);
  disposeLyricMesh(state.root);
  state.pendingRow = state.root = state.contextGroup = state.readabilityGroup = null;
  state.activeMesh = state.activeMat = null;
  state.entries = [];
  state.rows = [];
  state.done = true;
}

/** Frees a shadow or glow that nobody will finish. */
function releaseLyricRowLayerBuildCanvas(build?: LyricReadabilityBuild | LyricGlowBuild | null): void {
  if (!build) return;
  build.texture?.dispose();
  build.texture = null;
  build.canvas.width = build.canvas.height = 1;
  build.entries = [];
  if ('mask' in build) {
    build.lines = [];
    build.mask = null;
  } else {
    build.drawLines = [];
  }
  build.done = true;
}

// ---- The phases of a row: each returns whether it did anything ----

function appendLyricRowLayerBuildPhase(state: LyricRowLayerBuildState): boolean {
  if (state.done) return false;
  if (!state.pendingRow) return beginLyricRowLayerBuildEntry(state);
  return state.pendingPhase === 'readability'
    ? appendLyricRowReadabilityLayer(state)
    : finishLyricRowLayerBuildEntry(state);
}

/** Draws the next entry's text and puts its plane in place. */
function beginLyricRowLayerBuildEntry(state: LyricRowLayerBuildState): boolean {
  if (state.done || state.pendingRow) return false;
  const row = makeLyricRowLayer(state, state.entries[state.cursor], state.cursor);
  (row.isActive ? state.root! : state.contextGroup!).add(row.mesh);
  state.pendingRow = row;
  state.pendingPhase = 'readability';
  noteLyricRowLayerPhase(state, 'row-line');
  if (state.textOnly) fileLyricRowLayer(state, row);
  return true;
}

/** Draws one pass of the shadow that keeps the text legible; after the last one it gets its plane. */
function appendLyricRowReadabilityLayer(state: LyricRowLayerBuildState): boolean {
  const row = state.pendingRow;
  if (!row || state.pendingPhase !== 'readability') return false;
  const build = (row.readabilityBuild ??= beginLyricReadabilityTextureBuild(row.lineMask));
  const drawn = stepLyricReadabilityTextureBuild(build);
  noteLyricRowLayerPhase(state, `row-readability-${build.lastPhase || 'step'}`);
  if (!drawn) return true;

  const map = finishLyricReadabilityTextureBuild(build);
  row.readabilityMat = makeLyricBackfaceReadableMaterial({ map });
  row.readability = makeLyricRowPlane(row.lineWorldW, row.lineWorldH, row.readabilityMat, row.mesh.renderOrder - 0.05);
  placeLyricRowPlane(row.readability, row.baseY, row.baseZ + LYRIC_READABILITY_Z, row.baseScale);
  state.readabilityGroup!.add(row.readability);
  row.readabilityBuild = null;
  state.pendingPhase = 'glow';
  return true;
}

/** Draws one pass of the glow, if the row has one. With nothing left to draw, the row is finished. */
function finishLyricRowLayerBuildEntry(state: LyricRowLayerBuildState): boolean {
  const row = state.pendingRow;
  if (!row || state.pendingPhase !== 'glow') return false;
  if (!lyricRowHasGlow(row.isTranslation, row.parentRole, state.usesTrack)) {
    noteLyricRowLayerPhase(state, 'row-glow-skip');
    fileLyricRowLayer(state, row);
    return true;
  }
  const build = (row.glowBuild ??= beginLyricGlowTextureBuild(...lyricRowGlowLayout(row.text, row.lineMask)));
  const drawn = stepLyricGlowTextureBuild(build);
  noteLyricRowLayerPhase(state, `row-glow-${build.lastPhase || 'step'}`);
  if (!drawn) return true;

  const glow = makeLyricRowGlowMesh(row, state.pal, row.lineWorldW, finishLyricGlowTextureBuild(build));
  row.glowBuild = null;
  if (glow) {
    row.glow = glow.mesh;
    row.glowMat = glow.mat;
    state.readabilityGroup!.add(glow.mesh);
  }
  fileLyricRowLayer(state, row);
  return true;
}

function noteLyricRowLayerPhase(state: LyricRowLayerBuildState, label: string): void {
  state.lastPhase = label;
  state.completedPhases++;
}

function fileLyricRowLayer(state: LyricRowLayerBuildState, row: LyricRowLayer): void {
  state.rows.push(row);
  // What shows soon goes to the graphics card now, between frames: within one it can take longer than all the rest.
  if (Math.abs((row.lineIndex ?? 0) - state.activeLineIndex) <= LYRIC_SENT_AHEAD) {
    for (const plane of [row.mesh, row.readability, row.glow]) if (plane) sendLyricPlane(plane);
  }
  if (row.isActive) {
    state.activeMesh = row.mesh;
    state.activeMat = row.mat;
    state.activeWorldH = row.lineWorldH;
    state.activeTargetLineIndex = row.lineIndex ?? state.activeTargetLineIndex;
  }
  state.pendingRow = null;
  state.pendingPhase = 'line';
  state.cursor++;
  state.done = state.cursor >= state.entries.length;
}

// ---- Planes ----

function makeLyricRowLayer(state: LyricRowLayerBuildState, entry: StageLyricEntry, position: number): LyricRowLayer {
  const { usesTrack, activeLine, activeLineIndex } = state;
  const isTranslation = !!entry.translationLine;
  const virtualIndex = lyricLayerVirtualIndex(entry, position, activeLine, usesTrack);
  const delta = virtualIndex - activeLine;
  const isFocused = usesTrack ? entry.lineIndex === activeLineIndex : Math.abs(delta) < 0.001;
  const isActive = !isTranslation && isFocused;

  const lineMask = makeLyricLineMask(entry, state.mask, isActive);
  const lineWorldW = lyricRowLogicalWorldWidth(lineMask, state.worldW);
  const lineWorldH = (lineWorldW * lineMask.height) / lineMask.width;
  const baseY = isTranslation
    ? lyricTranslationAnchoredY(
        usesTrack ? entry : { ...entry, virtualIndex },
        position,
        activeLine,
        state.lineStepWorld,
        state.translationLineStepWorld,
        activeLine,
        0,
        false,
        usesTrack,
      )
    : -delta * state.lineStepWorld;
  const baseZ = lyricRowDepthZ(delta);
  const fontScale = lyricTranslationMeshScale(entry);
  const baseScale = lyricRowDepthScale(delta) * fontScale;

  const mat = isTranslation
    ? makeLyricBackfaceReadableMaterial({
        map: lineMask.texture,
        color: lyricThreeColor(state.pal.highlight || state.pal.primary, '#eaf6ff', 0.42),
      })
    : makeLyricShaderMaterial(lineMask, state.pal, state.motionProfile);
  if (!isTranslation) lyricShaderValues(mat)!.uActiveMix.value = isActive ? 1 : 0;
  const mesh = makeLyricRowPlane(lineWorldW, lineWorldH, mat, lyricLineRenderOrder(LYRIC_RENDER_BASE, isActive, delta));
  placeLyricRowPlane(mesh, baseY, baseZ, baseScale);

  return {
    mesh,
    mat,
    readability: null,
    readabilityMat: null,
    glow: null,
    glowMat: null,
    readabilityBuild: null,
    glowBuild: null,
    lineMask,
    baseLineTexture: lineMask.texture,
    qualityTexture: null,
    qualityPendingTexture: null,
    qualityTier: 1,
    qualityPendingTier: 0,
    qualityRasterKey: '',
    qualityPendingKey: '',
    qualityQueuedKey: '',
    qualityBytes: 0,
    qualityPendingBytes: 0,
    qualityGeneration: 0,
    qualityLastUsedAt: 0,
    qualityHotUntil: 0,
    qualityWanted: false,
    qualityFallbackUntil: 0,
    qualitySelectionFrame: 0,
    qualityProjectedPoolBytes: 0,
    qualityProjectedTier: 0,
    lineWorldW,
    lineWorldH,
    text: entry.text,
    isActive,
    isPrimary: !isTranslation,
    isTranslation,
    targetAlpha: isActive ? 1 : clamp01(entry.alpha),
    baseY,
    baseZ,
    baseScale,
    fontScale,
    virtualIndex,
    lineIndex: entry.lineIndex,
    parentIndex: entry.parentIndex,
    parentRole: entry.parentRole ?? '',
    delta,
    renderWindowActive: false,
    renderRevealAt: 0,
    renderLineUploaded: false,
    renderReadabilityUploaded: false,
    renderGlowUploaded: false,
  };
}

/** A hidden plane: the row update shows it once its texture has had a frame of its own to go to the graphics card. */
function makeLyricRowPlane(width: number, height: number, mat: THREE.Material, renderOrder: number): LyricPlane {
  const plane = new THREE.Mesh(new THREE.PlaneGeometry(width, height), mat);
  plane.renderOrder = renderOrder;
  plane.visible = false;
  return plane;
}

function placeLyricRowPlane(plane: LyricPlane, y: number, z: number, scale: number, x = 0): void {
  plane.position.set(x, y, z);
  plane.scale.setScalar(scale);
}

/** The glow's plane. Whatever its size, the text inside the halo lies exactly under that of the row. */
function makeLyricRowGlowMesh(
  row: LyricGlowRow | null | undefined,
  pal: LyricPalette,
  worldW?: number,
  preparedGlowTexture?: THREE.Texture | null,
): { mesh: LyricPlane; mat: THREE.Material } | null {
  const mask = row?.lineMask;
  if (!mask) return null;
  const isTranslation = !!row.isTranslation;
  const rowW = Math.max(0.1, worldW || LYRIC_BLOCK_WORLD_W);
  const rowH = Math.max(0.05, row.lineWorldH || (rowW * mask.height) / mask.width);
  const maskTextWidth = mask.activeTextWidth || mask.textWidth || mask.width;
  const drawnTextW = (rowW * maskTextWidth) / mask.width;
  const textW = clampRange(drawnTextW, 0.1 * rowW, rowW);

  const map = preparedGlowTexture ?? makeLyricGlowTexture(...lyricRowGlowLayout(row.text, mask));
  const raster = map?.userData ?? {};
  const rasterWidth = raster.width || mask.width;
  const widening = Math.max(1, rasterWidth / Math.max(1, raster.textWidth || maskTextWidth));
  const aspect = Math.max(0.001, (raster.height || mask.height) / rasterWidth);
  const margin = rowH * (isTranslation ? 0.42 : 0.62);
  const width = clampRange(
    Math.max(textW + margin, textW * Math.max(widening, isTranslation ? 1.04 : 1.08)),
    textW + 0.62 * margin,
    rowW * (isTranslation ? 1 : 1.08),
  );
  // As flat as its texture: with a share of the width instead, a long line would glow as a thick band.
  const height = clampRange(width * aspect, rowH * (isTranslation ? 0.56 : 0.66), rowH * (isTranslation ? 1.12 : 1.36));

  const mat = makeLyricBackfaceReadableMaterial({
    map,
    color: lyricRowGlowThreeColor(pal, isTranslation),
    blending: THREE.AdditiveBlending,
  });
  const mesh = makeLyricRowPlane(width, height, mat, lyricGlowRenderOrder(LYRIC_RENDER_BASE, isTranslation));
  placeLyricRowPlane(mesh, row.baseY, row.baseZ + LYRIC_GLOW_Z, row.baseScale || 1, row.baseX);
  const haloW = drawnTextW * widening;
  fitLyricPlaneTexture(mesh, width / haloW, height / (haloW * aspect));
  return { mesh, mat };
}

/** Lets the plane show so many times the width and height of its texture, around the middle. */
function fitLyricPlaneTexture(plane: LyricPlane, shareX: number, shareY: number): void {
  const { uv } = plane.geometry.attributes;
  for (let i = 0; i < uv.count; i++) {
    uv.setXY(i, 0.5 + (uv.getX(i) - 0.5) * shareX, 0.5 + (uv.getY(i) - 0.5) * shareY);
  }
}

function lyricRowGlowLayout(text: string, mask: LyricMaskMetrics): Parameters<typeof beginLyricGlowTextureBuild> {
  const { fontSize, textWidth, lineHeight, scale } = lyricGlowRasterMetrics(mask);
  const { lines, fitScaleX, entries, activeLine } = mask;
  return [text, fontSize, textWidth, lines, lineHeight, fitScaleX, entries, activeLine, null, scale];
}
