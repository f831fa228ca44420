// One update of a lyric mesh's rows: the track scrolls to its line, and every row's text, shadow and glow ease to their
// places and strengths. A layer's texture goes to the graphics card when the layer is first shown, which is slow; so one
// layer or one sharper texture a frame is shown for the first time, for all meshes together.
//
// Lengths are in world units, and places on the track in row slots.

interface LyricRowUpdateOptions {
  /** Of the whole mesh, of the shadows, and of all lines but the current one and its translation. */
  opacity?: number;
  readability?: number;
  contextIntro?: number;
  /** How far the current line is sung, and how far that moves the other lines. */
  shownProgress?: number;
  contextDrift?: number;
  style?: string;
  /** Of the visual clock, in seconds. */
  time?: number;
  seed?: number;
  renderBase?: number;
  /** The line to scroll to; the mesh knows its own. */
  targetLineIndex?: number;
  targetVirtualIndex?: number;
  rowGlow?: number;
  rowGlowBeat?: number;
  jitterX?: number;
  jitterY?: number;
  glitchPulse?: number;
  previewMotionLock?: boolean;
  motionBlend?: number;
  /** Shares of the way that rows and scroll go in a sixtieth of a second. */
  ease?: number;
  trackEase?: number;
  deltaTime?: number;
  qualityRootPriority?: number;
  /** The widest that a line may be. Longer ones are shown smaller. */
  lineRoom?: number;
}

type LyricRowLayerPart = 'text' | 'readability' | 'glow' | 'quality';

// Milliseconds from a row's text to its shadow and its glow.
const LYRIC_READABILITY_DELAY = 18;
const LYRIC_GLOW_DELAY = 40;
/** From here on, layers are only shown because nothing nearer needs the frame's upload. */
const LYRIC_FAR_PRIORITY = 300;

var lyricRenderUploadFrameBudget = { frame: 0, remaining: 1, consumed: 0, maxConsumed: 0 };
/** To look at in the console: a record for each change, so that frames can be compared. */
var __vorlaneLyricUploadBudgetStats = { ...lyricRenderUploadFrameBudget };

/** What holds for all rows of the mesh in turn: the options within their ranges, and what follows from them. */
var lyricRowUpdate = {
  now: 0,
  opacity: 0,
  readability: 0,
  contextIntro: 1,
  shownProgress: 0,
  style: '',
  time: 0,
  seed: 0,
  renderBase: 0,
  rowGlow: 0,
  rowGlowBeat: 0,
  jitterX: 0,
  jitterY: 0,
  glitchPulse: 0,
  previewMotionLock: false,
  motionBlend: 1,
  floats: true,
  ease: 0,
  trackEase: 0,
  qualityRoot: 0,
  tier: 1,
  /** Over bright backdrops, shadows are darker and stronger. */
  adapt: 0,
  readabilityColor: null as THREE.Color | null,

  displayMode: 'single' as LyricDisplayMode,
  translationMode: 'off' as LyricTranslationMode,
  usesTrack: false,
  /** The whole song's track, on its way: it never jumps. */
  scrollsOn: false,
  /** The texts of a new track appear together, once all of them have been uploaded. */
  awaitsTexts: false,
  justCommitted: false,

  /** The line that waits for its rows, if any, and the one that's lit. */
  pendingLine: undefined as number | undefined,
  shownLine: 0,
  shownVirtualIndex: 0,
  scrollOffset: 0,
  /** The middle of the view: the scroll, or what's on the screen while the user drags far. */
  viewOffset: 0,
  visibleRadius: 0,
  drift: 0,
  slotStep: 1,
  lineStep: 0,
  translationStep: 0,
  lineRoom: Infinity,
};

/** What the row in turn is to the view, and what it eases to. Filled anew for each row. */
var lyricRowInTurn = {
  virtualIndex: 0,
  /** From the scroll, and from the middle of the view. */
  delta: 0,
  distance: 0,
  isActive: false,
  isCurrentTranslation: false,
  /** One of the two: these neither drift nor fade with the distance. */
  isAnchor: false,
  /** Its line, or that of which it's the translation. */
  line: undefined as number | undefined,
  /** How much a translation belongs to the lit line. */
  focus: 0,
  /** A translation that stands still while single lines change. */
  keepsPlace: false,
  isInWindow: false,
  isBesideWindow: false,
  isInPendingWindow: false,
  contextOpacity: 0,
  fade: 0,
  textMayShow: false,
  readabilityMayShow: false,
  glowMayShow: false,
  /** What it eases to. */
  opacity: 0,
  depthFade: 0,
  y: 0,
  z: 0,
  scale: 1,
};

/** What the rows ask of the pool of sharper textures. */
var lyricRowQualityCandidates: LyricQualityCandidate[] = [];
/** The best of the layers that were never shown so far. */
var lyricReveal = { row: null as LyricRowLayer | null, part: 'text' as LyricRowLayerPart, priority: Infinity };
/** Layers of far lines that had their turn, but whose textures wait until their line is next. */
var lyricPlanesToSend = new WeakSet<LyricPlane>();

// ---- One upload a frame ----

/** Begins a frame: one new texture may go to the graphics card in each. */
function resetLyricRenderUploadFrameBudget(deferQualityFinalize = false): void {
  const budget = lyricRenderUploadFrameBudget;
  budget.frame++;
  budget.remaining = 1;
  budget.consumed = 0;
  beginLyricQualitySelectionFrame(deferQualityFinalize);
  __vorlaneLyricUploadBudgetStats = { ...budget };
}

/** Takes the frame's upload; false when it's gone. */
function consumeLyricRenderUploadFrameBudget(): boolean {
  const budget = lyricRenderUploadFrameBudget;
  if (budget.remaining <= 0) return false;
  budget.remaining--;
  budget.consumed++;
  budget.maxConsumed = Math.max(budget.maxConsumed, budget.consumed);
  __vorlaneLyricUploadBudgetStats = { ...budget };
  return true;
}

// ---- The rows of one mesh ----

/** Moves, lights and reveals all rows of one mesh for this frame. */
function updateLyricRowLayers(data?: LyricMeshData | null, options: LyricRowUpdateOptions = {}): void {
  if (!data?.rowLayers?.length) return;
  const update = lyricRowUpdate;
  beginLyricRowUpdate(data, options);
  scrollLyricRows(data, options);
  setLyricRowBackdrop();
  if (data.rowLayerGroup) data.rowLayerGroup.renderOrder = update.renderBase;
  if (data.contextGroup) data.contextGroup.renderOrder = update.renderBase;
  if (data.readabilityGroup) data.readabilityGroup.renderOrder = update.renderBase;

  let activeRow: LyricRowLayer | null = null;
  for (let i = 0; i < data.rowLayers.length; i++) {
    const row = data.rowLayers[i];
    locateLyricRow(row, i);
    if (!row.mesh) continue;
    if (row.isActive) activeRow = row;
    offerLyricRowQuality(data, row);
    showLyricRowLayers(data, row, i);
    aimLyricRow(row, i);
    moveLyricRowText(row);
    moveLyricRowReadability(row);
    moveLyricRowGlow(row);
  }

  const buildDeferred = isProgressDragPreviewActive();
  registerLyricQualityCandidates(data, lyricRowQualityCandidates, update.tier, update.qualityRoot, buildDeferred);
  lyricRowQualityCandidates.length = 0;
  if (!lyricQualityState.deferFinalize) finalizeLyricQualitySelectionFrame();
  revealLyricLayer();
  updateLyricQualityStats(update.tier);

  if (update.awaitsTexts && areLyricTextsUploaded(data)) {
    data.renderInitialTextReady = true;
    data.renderInitialTextReadyAt = update.now;
    // They start to fade in at once.
    updateLyricRowLayers(data, options);
  } else if (activeRow && lyricShaderValues(activeRow.mat)) {
    data.textMat = activeRow.mat;
    data.activeRowMesh = activeRow.mesh;
  }
}

function beginLyricRowUpdate(data: LyricMeshData, options: LyricRowUpdateOptions): void {
  const update = lyricRowUpdate;
  update.now = lyricQualityNowMs();
  update.opacity = clamp01(options.opacity || 0);
  update.readability = clamp01(options.readability || 0.58);
  update.contextIntro = clamp01((options.contextIntro ?? 1) || 0);
  update.shownProgress = clamp01(options.shownProgress || 0);
  update.style = options.style || 'glass';
  update.time = options.time || 0;
  update.seed = options.seed || 0;
  update.renderBase = givenNumber(options.renderBase) ?? LYRIC_RENDER_BASE;
  update.rowGlow = clamp01(options.rowGlow || 0);
  update.rowGlowBeat = clampRange(options.rowGlowBeat || 0, 0, 1.5);
  update.glitchPulse = options.glitchPulse || 0;
  update.qualityRoot = options.qualityRootPriority || 0;
  update.tier = lyricTextureClarityScale();
  update.lineRoom = options.lineRoom ?? Infinity;

  update.previewMotionLock = options.previewMotionLock === true;
  update.motionBlend = update.previewMotionLock ? 0 : clamp01((options.motionBlend ?? 1) || 0);
  update.jitterX = (options.jitterX || 0) * update.motionBlend;
  update.jitterY = (options.jitterY || 0) * update.motionBlend;
  update.floats = update.motionBlend > 0.001 && lyricVerticalFloatEnabled();
  update.drift = (0.5 - update.shownProgress) * (options.contextDrift || 0) * update.motionBlend;

  const ease = clampRange(options.ease || 0.16, 0.04, 1);
  const trackEase =
    options.trackEase === undefined
      ? clampRange(1.16 * ease, 0.08, 0.34)
      : clampRange(options.trackEase || 0.18, 0.04, 0.6);
  const { deltaTime = 0 } = options;
  const frames = deltaTime > 0 && deltaTime < Infinity ? clampRange(60 * deltaTime, 0.25, 3) : 1;
  update.ease = 1 - (1 - ease) ** frames;
  update.trackEase = 1 - (1 - trackEase) ** frames;

  update.displayMode = normalizeLyricDisplayMode(data.displayMode || fx.lyricDisplayMode);
  update.translationMode = normalizeLyricTranslationMode(fx.lyricTranslationMode);
  update.usesTrack = data.usesTrack;
  update.awaitsTexts = data.usesTrack && !data.renderInitialTextReady;
  update.justCommitted = !!data.trackPersistent && update.now - (data.trackTargetCommittedAt ?? -Infinity) <= 34;
  update.visibleRadius = Math.max(0.85, data.trackVisibleRadius || 3);
  update.lineStep = lyricMeshLineStep(data);
  update.translationStep = lyricMeshTranslationStep(data);
}

/** Moves the scroll toward the target line, and finds the line that's lit meanwhile. */
function scrollLyricRows(data: LyricMeshData, options: LyricRowUpdateOptions): void {
  const update = lyricRowUpdate;
  const pendingLine = data.trackPersistent ? givenNumber(data.trackPendingPayload?.trackIndex) : undefined;
  const targetLine = pendingLine ?? givenNumber(options.targetLineIndex) ?? givenNumber(data.trackTargetLineIndex) ?? 0;
  const committed = givenNumber(options.targetVirtualIndex) ?? givenNumber(data.trackTargetVirtualIndex);
  const target = (pendingLine === undefined ? committed : undefined) ?? lyricPrimaryVirtualIndex(targetLine);
  const isPrimed = !!data.trackPersistent && !!data.trackScrollPrimed;
  update.pendingLine = pendingLine;
  update.scrollsOn = isPrimed && data.usesTrack;
  update.slotStep = update.scrollsOn ? lyricSlotStepAt(targetLine) : 1;

  const offset = data.trackScrollOffset;
  const reach = Math.max(3.2, 1.85 * Math.max(1.2, data.trackVisibleRadius || 3));
  const jumps = update.now <= (data.trackScrollSnapUntil ?? -Infinity) || Math.abs(target - offset) > reach;
  if (!Number.isFinite(offset) || (jumps && !isPrimed && !update.previewMotionLock)) {
    data.trackScrollOffset = target;
    data.trackScrollPrimed = true;
  } else {
    const longest = update.scrollsOn ? 0.68 * update.slotStep : Infinity;
    data.trackScrollOffset += clampRange((target - offset) * update.trackEase, -longest, longest);
  }
  update.scrollOffset = update.viewOffset = data.trackScrollOffset;
  update.shownLine = targetLine;
  update.shownVirtualIndex = target;

  // While the user drags, the lines that pass are lit, not the far target.
  if (!update.previewMotionLock || !data.usesTrack || !data.trackPersistent) return;
  const displayed = stageLyricResidentDisplayedScrollOffset(data, update.scrollOffset);
  if (!(Math.abs(displayed - target) > 0.2)) return;
  update.viewOffset = displayed;
  update.shownLine = lyricNearestPrimaryLineIndexForVirtual(displayed, targetLine);
  update.shownVirtualIndex = lyricPrimaryVirtualIndex(update.shownLine);
}

/** From a line to its neighbour. */
function lyricSlotStepAt(line: number): number {
  const neighbour = line < lyricsLines.length - 1 ? line + 1 : Math.max(0, line - 1);
  const step = Math.abs(lyricPrimaryVirtualIndex(neighbour) - lyricPrimaryVirtualIndex(line));
  return step >= 0.25 ? step : 1;
}

function setLyricRowBackdrop(): void {
  const update = lyricRowUpdate;
  update.adapt = lyricSonicBackdropAdaptActive() ? lyricBackgroundAdaptStrengthValue() : 0;
  // Dark well before full strength: grey edges would cloud the text over a bright cover.
  update.readabilityColor =
    update.adapt > 0.001 ? lyricReadabilityColorForBrightBackdrop(1.4 * update.adapt) : lyricReadabilityLightColor;
}

function areLyricTextsUploaded({ rowLayers }: LyricMeshData): boolean {
  let count = 0;
  for (const row of rowLayers) {
    if (!row.renderWindowActive) continue;
    if (!row.renderLineUploaded) return false;
    count++;
  }
  return count > 0;
}

// ---- Where a row belongs ----

function locateLyricRow(row: LyricRowLayer, index: number): void {
  const update = lyricRowUpdate;
  const state = lyricRowInTurn;
  state.virtualIndex = givenNumber(row.virtualIndex) ?? index;
  state.delta = state.virtualIndex - update.scrollOffset;
  state.distance = Math.abs(state.virtualIndex - update.viewOffset);
  state.line = givenNumber(row.lineIndex);
  const fromShown = Math.abs(state.virtualIndex - update.shownVirtualIndex);
  state.isActive = row.isPrimary && (state.line === undefined ? fromShown < 0.015 : state.line === update.shownLine);
  row.delta = state.delta;
  row.isActive = state.isActive;

  state.isCurrentTranslation = state.keepsPlace = false;
  state.focus = 0;
  if (row.isTranslation) locateLyricTranslation(row);
  else state.contextOpacity = clampRange(row.targetAlpha * (1 - 0.07 * Math.max(0, fromShown - 0.25)), 0.16, 0.92);
  state.isAnchor = state.isActive || state.isCurrentTranslation;

  const { line } = state;
  const { displayMode, shownLine, pendingLine } = update;
  state.isInWindow = lyricLineAllowedForDisplayMode(line, shownLine, displayMode);
  state.isBesideWindow =
    !state.isInWindow &&
    update.usesTrack &&
    !update.awaitsTexts &&
    (lyricLineAllowedForDisplayMode(line! - 1, shownLine, displayMode) ||
      lyricLineAllowedForDisplayMode(line! + 1, shownLine, displayMode));
  state.isInPendingWindow = pendingLine !== undefined && lyricLineAllowedForDisplayMode(line, pendingLine, displayMode);
  if (!state.isInWindow) state.contextOpacity = state.focus = 0;

  state.fade = state.isAnchor ? 1 : visualEase((update.visibleRadius + 1.1 - state.distance) / 1.1);
  if (!state.isInWindow) state.fade = 0;
  setLyricRowRenderWindow(row, state.isInWindow && state.fade > 0.002);
}

/** A translation follows its line. */
function locateLyricTranslation(row: LyricRowLayer): void {
  const { usesTrack, shownLine, viewOffset, displayMode, translationMode } = lyricRowUpdate;
  const state = lyricRowInTurn;
  const ownPlace = givenNumber(row.virtualIndex);
  const besideOwnPlace = ownPlace === undefined ? undefined : ownPlace - lyricTranslationVisualGapValue();
  const line = givenNumber(row.parentIndex) ?? besideOwnPlace ?? shownLine;
  const distance = Math.abs(line - shownLine);
  state.line = line;
  state.isCurrentTranslation = distance < 0.001;
  const isOfCurrent = state.isCurrentTranslation || row.parentRole === 'current';
  state.keepsPlace = isOfCurrent && displayMode === 'single' && !usesTrack;
  if (usesTrack) state.distance = Math.abs(lyricPrimaryVirtualIndex(line) - viewOffset);
  else if (isOfCurrent) state.distance = 0;

  if (translationMode !== 'dual') state.focus = visualEase((0.82 - distance) / 0.34);
  else if (state.isCurrentTranslation) state.focus = 1;
  else state.focus = Math.abs(line - shownLine - 1) <= 0.001 ? 0.56 : 0;

  const lit = lyricTranslationOpacityValue();
  state.contextOpacity = lit * state.focus;
  if (translationMode !== 'multi') return;
  const unlit = clampRange(row.targetAlpha * (1 - 0.16 * Math.max(0, distance - 0.35)), 0.08, 0.58);
  state.contextOpacity = clampRange(state.contextOpacity + unlit * (1 - state.focus), 0.08, Math.max(0.58, lit));
}

/** Rows that come into view appear one after the other, from the middle outward. */
function setLyricRowRenderWindow(row: LyricRowLayer, isShown: boolean): void {
  const { isAnchor, distance } = lyricRowInTurn;
  if (!isShown) {
    row.renderRevealAt = 0;
  } else if (!row.renderWindowActive) {
    let delay = 0;
    if (!row.renderLineUploaded) {
      if (!isAnchor) delay += 10 + 14 * Math.min(5, Math.round(distance));
      if (row.isTranslation) delay += 8;
    }
    row.renderRevealAt = lyricRowUpdate.now + delay;
  }
  row.renderWindowActive = isShown;
}

/** What fits the row: the lit line, its translation, or any other one. */
function forLyricRow(active: number, currentTranslation: number, other: number): number {
  const { isActive, isCurrentTranslation } = lyricRowInTurn;
  return isActive ? active : isCurrentTranslation ? currentTranslation : other;
}

// ---- Sharper textures ----

function offerLyricRowQuality(data: LyricMeshData, row: LyricRowLayer): void {
  const { tier, awaitsTexts, qualityRoot } = lyricRowUpdate;
  const { distance, isBesideWindow, isInPendingWindow } = lyricRowInTurn;
  if (tier <= 1) {
    if (row.qualityTexture || row.qualityPendingTexture || row.qualityQueuedKey) releaseLyricRowQuality(row);
    return;
  }
  if (awaitsTexts || !(row.renderWindowActive || isBesideWindow || isInPendingWindow)) return;
  const candidate = (row.qualityCandidate ??= { row, priority: 0, hotMs: 0 });
  candidate.priority = forLyricRow(10, 12, isBesideWindow ? 34 : 24 + Math.min(8, distance));
  candidate.hotMs = row.renderWindowActive ? 1100 : 620;
  lyricRowQualityCandidates.push(candidate);
  if (lyricQualityState.deferFinalize && row.renderLineUploaded && row.qualityPendingTexture) {
    registerLyricQualityCommitCandidate(data, row, qualityRoot + 240 + candidate.priority);
  }
}

// ---- Layers, shown for the first time one by one ----

function showLyricRowLayers(data: LyricMeshData, row: LyricRowLayer, index: number): void {
  const { now, awaitsTexts, readability, rowGlow, rowGlowBeat, shownLine, pendingLine, qualityRoot } = lyricRowUpdate;
  const state = lyricRowInTurn;
  const near = Math.min(8, state.distance);
  const later = row.isTranslation ? 1 : 0;
  const rank = forLyricRow(0, 1, 20 + 6 * near + later);
  const since = now - (row.renderRevealAt || now);

  state.textMayShow = row.renderWindowActive && (awaitsTexts || since >= 0);
  const textIsSent = row.renderLineUploaded && !lyricPlanesToSend.has(row.mesh);
  row.mesh.visible = state.textMayShow && textIsSent;
  if (!textIsSent) {
    if (state.textMayShow) offerLyricReveal(row, 'text', rank);
    else if (state.isBesideWindow) {
      offerLyricReveal(row, 'text', 80 + Math.abs(Math.round(state.line! - shownLine)) + later);
    }
  } else if (row.renderWindowActive && lyricRowHasUnshownQuality(row)) {
    const priority = 50 + forLyricRow(0, 1, near);
    if (lyricQualityState.deferFinalize) registerLyricQualityCommitCandidate(data, row, qualityRoot + priority);
    else offerLyricReveal(row, 'quality', priority);
  }

  const effectsMayShow = state.textMayShow && !awaitsTexts;
  state.readabilityMayShow = effectsMayShow && readability > 0.001 && since >= LYRIC_READABILITY_DELAY;
  if (row.readability) {
    const isSent = row.renderReadabilityUploaded && !lyricPlanesToSend.has(row.readability);
    row.readability.visible = state.readabilityMayShow && isSent;
    if (state.readabilityMayShow && !isSent) offerLyricReveal(row, 'readability', 100 + rank);
  }
  const isGlowing = rowGlow > 0.001 || rowGlowBeat > 0.001 || getLyricTextureMaterialOpacity(row.glowMat) > 0.004;
  state.glowMayShow = effectsMayShow && isGlowing && since >= LYRIC_GLOW_DELAY;
  if (row.glow) {
    const isSent = row.renderGlowUploaded && !lyricPlanesToSend.has(row.glow);
    row.glow.visible = state.glowMayShow && isSent;
    if (state.glowMayShow && !isSent) offerLyricReveal(row, 'glow', 200 + rank);
  }

  // Ahead of time: what the line will need that waits for its rows, then the whole song in its order.
  if (pendingLine !== undefined && state.isInPendingWindow) {
    offerNextLyricReveal(row, 4 + 4 * Math.abs((state.line ?? pendingLine) - pendingLine) + later);
  }
  if (data.trackPersistent && data.usesTrack && !awaitsTexts) {
    const line = Math.max(0, Math.round(givenNumber(row.lineIndex) ?? index));
    offerNextLyricReveal(row, LYRIC_FAR_PRIORITY + 0.01 * (2 * line + later));
  }
}

/** The row's first layer that was never shown, or that still waits for its texture to be sent. */
function offerNextLyricReveal(row: LyricRowLayer, priority: number): void {
  const { mesh, readability, glow } = row;
  const waits = (plane: LyricPlane) => priority < LYRIC_FAR_PRIORITY && lyricPlanesToSend.has(plane);
  if (!row.renderLineUploaded || waits(mesh)) offerLyricReveal(row, 'text', priority);
  else if (readability && (!row.renderReadabilityUploaded || waits(readability))) {
    offerLyricReveal(row, 'readability', priority + 100);
  } else if (glow && (!row.renderGlowUploaded || waits(glow))) offerLyricReveal(row, 'glow', priority + 200);
}

function offerLyricReveal(row: LyricRowLayer, part: LyricRowLayerPart, priority: number): void {
  if (priority >= lyricReveal.priority) return;
  lyricReveal.row = row;
  lyricReveal.part = part;
  lyricReveal.priority = priority;
}

function revealLyricLayer(): void {
  const { row, part, priority } = lyricReveal;
  lyricReveal.row = null;
  lyricReveal.priority = Infinity;
  if (!row || !consumeLyricRenderUploadFrameBudget()) return;
  if (part === 'quality') {
    commitLyricRowQuality(row);
    return;
  }
  let plane: LyricPlane = row.mesh;
  if (part === 'text') {
    row.renderLineUploaded = true;
  } else if (part === 'readability') {
    row.renderReadabilityUploaded = true;
    plane = row.readability!;
  } else {
    row.renderGlowUploaded = true;
    plane = row.glow!;
  }
  plane.visible = true;
  // Planes outside the picture aren't drawn, so nearby textures are sent by hand. Those of a whole song would fill the
  // graphics card: they go when their line is next.
  if (priority >= LYRIC_FAR_PRIORITY) {
    lyricPlanesToSend.add(plane);
  } else {
    lyricPlanesToSend.delete(plane);
    sendLyricPlane(plane);
  }
}

/** Sends what the plane shows ahead of the frame that first draws it. */
function sendLyricPlane(plane: LyricPlane): void {
  sendLyricTexture(lyricShaderValues(plane.material)?.uMap?.value);
}

/** Ahead of the frame that first draws with it. */
function sendLyricTexture(texture?: THREE.Texture | null): void {
  if (texture) renderer.initTexture(texture);
}

// ---- Motion ----

/** Where the row eases to, how large and how strong. */
function aimLyricRow(row: LyricRowLayer, index: number): void {
  const update = lyricRowUpdate;
  const state = lyricRowInTurn;
  const { isAnchor, distance, focus } = state;
  state.opacity = update.opacity * state.fade;
  if (!state.isActive) state.opacity *= state.contextOpacity;
  if (!isAnchor) state.opacity *= update.contextIntro;
  state.depthFade = isAnchor ? 1 : state.fade * clampRange(1 - 0.055 * distance, 0.54, 1);

  if (state.keepsPlace) {
    state.y = row.baseY;
    state.z = row.baseZ;
    state.scale = row.baseScale;
  } else {
    poseLyricRow(state, row, index, update, distance, isAnchor, focus);
  }
  if (update.lineRoom < Infinity) {
    const { textMin, textMax } = row.lineMask;
    state.scale = Math.min(state.scale, update.lineRoom / (row.lineWorldW * (textMax - textMin)));
  }
  if (isAnchor || !update.floats) return;
  const sway = Math.sin(0.68 * update.time + update.seed + 0.71 * state.virtualIndex);
  state.scale *= 1 + sway * (update.style === 'float' ? 0.012 : 0.004) * update.motionBlend;
}

function moveLyricRowText(row: LyricRowLayer): void {
  const { jitterX, jitterY, glitchPulse, floats, ease, scrollsOn, slotStep, lineStep, renderBase } = lyricRowUpdate;
  const state = lyricRowInTurn;
  const { mesh } = row;
  const { position } = mesh;
  const x = jitterX * forLyricRow(1, 0.82, 0.28);
  const y = state.y + (floats ? jitterY * forLyricRow(1, 0.78, 0.24) : 0);
  const longest = scrollsOn ? 0.66 * slotStep * lineStep : Infinity;
  position.x += (x - position.x) * (glitchPulse ? 0.48 : 0.13);
  position.y += clampRange((y - position.y) * ease, -longest, longest);
  position.z += (state.z - position.z) * ease;
  mesh.scale.setScalar(mesh.scale.x + (state.scale - mesh.scale.x) * ease);

  if (row.isTranslation) mesh.renderOrder = renderBase + 0.05 + (state.isCurrentTranslation ? 0.34 : 0.3 * state.focus);
  else mesh.renderOrder = lyricLineRenderOrder(renderBase, state.isActive, state.delta);
  lightLyricRowText(row);
}

function lightLyricRowText(row: LyricRowLayer): void {
  const { usesTrack, awaitsTexts, justCommitted, ease, shownProgress, glitchPulse } = lyricRowUpdate;
  const { isActive } = lyricRowInTurn;
  const isHidden = usesTrack && !row.mesh.visible;
  const target = isHidden ? 0 : lyricRowInTurn.opacity * lyricRowInTurn.depthFade;
  let opacity = getLyricTextureMaterialOpacity(row.mat);
  opacity += (target - opacity) * ease;
  if (justCommitted && target > 0.001 && row.renderLineUploaded && opacity < 0.004) opacity = Math.min(target, 0.004);
  setLyricTextureMaterialOpacity(row.mat, awaitsTexts ? 0 : opacity);

  const shader = lyricShaderValues(row.mat);
  if (!shader) return;
  const { uProgress, uActiveMix, uSolar, uGlitchBurst } = shader;
  if (uProgress) uProgress.value = isActive ? shownProgress : 0;
  if (uActiveMix) {
    if (isActive) uActiveMix.value += 0.34 * (1 - uActiveMix.value);
    else uActiveMix.value = uActiveMix.value * 0.38 < 0.015 ? 0 : uActiveMix.value * 0.38;
  }
  // The lit line's own is the mesh's to set.
  if (uSolar && !isActive) uSolar.value = uSolar.value * 0.52 < 0.003 ? 0 : uSolar.value * 0.52;
  if (uGlitchBurst && glitchPulse) uGlitchBurst.value = isActive ? glitchPulse : 0.35 * glitchPulse;
}

function moveLyricRowReadability(row: LyricRowLayer): void {
  const { readability: plane, readabilityMat: mat, mesh } = row;
  if (!plane || !mat) return;
  const update = lyricRowUpdate;
  const state = lyricRowInTurn;
  const { position, scale } = plane;
  const { ease } = update;
  const x = update.jitterX * forLyricRow(0.46, 0.4, 0.16);
  const y = state.y + (update.floats ? update.jitterY * forLyricRow(0.4, 0.34, 0.12) : 0);
  position.x += (x - position.x) * (update.glitchPulse ? 0.42 : 0.12);
  position.y = update.scrollsOn ? mesh.position.y : position.y + (y - position.y) * ease;
  position.z += (state.z + LYRIC_READABILITY_Z - position.z) * ease;
  scale.setScalar(scale.x + (state.scale - scale.x) * ease);
  plane.renderOrder = mesh.renderOrder - 0.04;

  setLyricTextureMaterialColor(mat, update.readabilityColor);
  const isHidden = update.usesTrack && !plane.visible;
  const mix = row.isTranslation ? 0.46 + 0.18 * state.focus : state.isActive ? 0.74 : 0.52;
  const boost = 1 + update.adapt * forLyricRow(0.86, 0.62, 0.46);
  const target = isHidden ? 0 : state.opacity * update.readability * mix * boost * state.depthFade;
  const opacity = getLyricTextureMaterialOpacity(mat);
  setLyricTextureMaterialOpacity(mat, update.awaitsTexts ? 0 : opacity + (target - opacity) * ease);
}

function moveLyricRowGlow(row: LyricRowLayer): void {
  const { glow: plane, glowMat: mat, mesh } = row;
  if (!plane || !mat) return;
  const update = lyricRowUpdate;
  const state = lyricRowInTurn;
  const { position, scale } = plane;
  const sticks = update.scrollsOn || update.previewMotionLock || state.isAnchor || state.focus > 0.001;
  const ease = sticks ? 1 : Math.max(update.ease, 0.22);
  const easeX = sticks ? 1 : update.glitchPulse ? 0.52 : Math.max(ease, 0.26);
  position.x += (mesh.position.x - position.x) * easeX;
  position.y += (mesh.position.y - position.y) * ease;
  position.z += (mesh.position.z + LYRIC_GLOW_Z - position.z) * ease;
  scale.setScalar(scale.x + (mesh.scale.x - scale.x) * ease);
  plane.renderOrder = lyricGlowRenderOrder(update.renderBase, row.isTranslation);

  const beat = update.rowGlowBeat;
  const other = row.isTranslation ? (0.3 + 0.06 * beat) * state.focus : 0;
  const strength = update.rowGlow * forLyricRow(1 + 0.46 * beat, 0.46 + 0.08 * beat, other) * (1 - 0.3 * update.adapt);
  const isHidden = update.usesTrack && !plane.visible;
  const target = isHidden ? 0 : state.opacity * strength * state.depthFade;
  let opacity = getLyricTextureMaterialOpacity(mat);
  opacity += (target - opacity) * (target > opacity ? 0.2 : 0.34);
  if (update.awaitsTexts || (!state.isActive && opacity < 0.004)) opacity = 0;
  setLyricTextureMaterialOpacity(mat, opacity);
}
