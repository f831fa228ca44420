// Lyric meshes take longer to build than a frame lasts, so they are prepared ahead of need. Here are the keys that tell
// whether a prepared one fits what's to be shown, and the slot that holds it.

interface StageLyricPrewarmSlot {
  /** The wait before the next build, and when it ends on the stage clock. */
  timer: number;
  dueAt: number;
  /** The running build and its next slice. */
  build: StageLyricPrewarmJob | null;
  workTimer: number;
  workRaf: number;
  /** The prepared mesh: hidden, without a parent, and the slot's own until somebody takes it. */
  mesh: LyricMesh | null;
  key: string;
  /** Raised by every request; work for an older one stops. */
  token: number;
  /** The line that the work is for; null when it's chosen as the build begins. */
  targetIndex: number | null;
  /** A page of the track instead of the whole song. */
  lightweight: boolean;
}

/** For so short a song, a build in the frame is bearable when its lines show one at a time. */
const STAGE_LYRIC_SHORT_SONG_LINES = 24;
/** Without a gliding scroll for this long after a prepared track enters. */
const STAGE_LYRIC_ENTER_SNAP_MS = 120;

/** The mesh that's being prepared, or ready. There's one: a new request takes its place. */
var stageLyricPrewarm: StageLyricPrewarmSlot = {
  timer: 0,
  dueAt: 0,
  build: null,
  workTimer: 0,
  workRaf: 0,
  mesh: null,
  key: '',
  token: 0,
  targetIndex: null,
  lightweight: false,
};

// ---- Keys ----

/** Every setting that changes how lyrics are drawn and, unless left out, the colours in force. */
function stageLyricPrewarmStyleKey({ omitLivePalette = false } = {}): string {
  const scaled = (value: number, factor: number, missing = 0) => Math.round((Number(value) || missing) * factor);
  const { primary, secondary, highlight, glowColor }: Partial<LyricPalette> = stageLyrics.palette ?? {};
  const palette = [primary, secondary, highlight, glowColor].map(stageLyricColorSignature);
  return [
    normalizeLyricDisplayMode(fx.lyricDisplayMode),
    normalizeLyricTranslationMode(fx.lyricTranslationMode),
    scaled(lyricContextSpreadValue(), 1000),
    scaled(lyricContextOpacityValue(), 1000),
    scaled(lyricTranslationGapValue(), 1000),
    scaled(lyricTranslationScaleValue(), 1000),
    scaled(lyricTranslationOpacityValue(), 1000),
    scaled(fx.lyricLineHeight, 1000, 1),
    scaled(fx.lyricLetterSpacing, 1000),
    scaled(fx.lyricWeight, 10, 700),
    scaled(fx.lyricCustomLineCount, 10),
    fx.lyricMotionStyle,
    fx.lyricColorMode,
    fx.lyricColor,
    fx.lyricHighlightMode,
    fx.lyricHighlightColor,
    fx.lyricGlowLinked === false ? 'glow-detached' : 'glow-linked',
    fx.lyricGlowColor,
    ...(omitLivePalette ? [] : palette),
  ].join('|');
}

/** Colours of the scene count by their value. */
function stageLyricColorSignature(color?: string | THREE.Color): string {
  return color instanceof THREE.Color ? color.getHexString() : (color ?? '');
}

/** While this stays the same, a running build is good. New colours don't end it: they are put on the finished mesh. */
function stageLyricPrewarmBuildGuardKey(): string {
  return stageLyricPrewarmStyleKey({ omitLivePalette: true });
}

/** Payloads with the same key look the same. */
function stageLyricPreparedKey(input?: string | StageLyricPayloadDraft | null): string {
  const payload = input ? normalizeStageLyricPayload(input) : null;
  if (!payload) return '';
  return [
    payload.key,
    payload.trackKey,
    payload.trackStart,
    payload.trackEnd,
    payload.trackLightweight ? 'light' : 'full',
    payload.trackEntries?.length ?? 0,
    stageLyricPrewarmStyleKey(),
  ].join('::');
}

/** The lyrics and the style that they show in; empty when no lyrics are applied. */
function stageLyricRenderSignatureForCurrentState(): string {
  const lyrics = currentAppliedLyricRenderSignature();
  return lyrics && `${lyrics}::style::${stageLyricPrewarmStyleKey()}`;
}

/** Whether these lyrics are on the stage, or on their way there, in this style. */
function stageLyricCanPreserveSameRender(signature?: string): boolean {
  if (!signature || signature !== stageLyrics.renderSignature) return false;
  const shows = stageLyrics.current || stageLyrics.currentPayload || stageLyrics.currentDisplayKey;
  return !!(shows || stageLyricPrewarm.mesh) || stageLyricPrewarmUnderWay();
}

// ---- What can serve a payload ----

/** Whether lyrics are switched on and there are any. */
function stageLyricsWanted(): boolean {
  return !!fx.particleLyrics && lyricsLines.length > 0;
}

/** Whether it shows one line, without a track. */
function stageLyricPayloadIsSingleLine(payload?: StageLyricPayload | null): boolean {
  return !!payload && normalizeLyricDisplayMode(payload.mode || fx.lyricDisplayMode) === 'single';
}

/** Where several lines show, a mesh is a track of many rows, and heavy to build. */
function stageLyricMultiLineWarmupLoad(): boolean {
  return normalizeLyricDisplayMode(fx.lyricDisplayMode) !== 'single';
}

/** Whether the mesh is a track that holds the payload's line. A page of the song can't stand in for the whole. */
function stageLyricMeshCanServePayload(mesh?: LyricMesh | null, payload?: StageLyricPayload | null): boolean {
  const data = mesh?.userData.lyric;
  if (!data?.usesTrack || !data.rowLayers?.length || !payload?.trackKey || payload.trackKey !== data.trackKey) {
    return false;
  }
  if (data.trackLightweight && !payload.trackLightweight) return false;
  const { trackIndex } = payload;
  return (
    trackIndex !== null && trackIndex >= (data.trackStart ?? -Infinity) && trackIndex <= (data.trackEnd ?? Infinity)
  );
}

/** Whether a prepared mesh fits the payload. */
function stageLyricPrewarmCanServePayload(payload?: StageLyricPayload | null): boolean {
  if (stageLyricSingleLinePrewarmCanServePayload(payload)) return true;
  const { mesh, key } = stageLyricPrewarm;
  const wanted = mesh && stageLyricPreparedKey(payload);
  return !!wanted && (wanted === key || stageLyricMeshCanServePayload(mesh, payload));
}

/** Whether the mesh on the stage fits the payload. */
function stageLyricCurrentMeshAlreadyPreparedForPayload(payload?: StageLyricPayload | null): boolean {
  const { current, currentDisplayKey } = stageLyrics;
  if (!current || !payload) return false;
  if (payload.trackKey && payload.trackIndex !== null) return stageLyricMeshCanServePayload(current, payload);
  return currentDisplayKey === payload.key;
}

/** What the ready mesh shows. */
function stageLyricPrewarmPayload(): StageLyricPayload | null {
  return stageLyricPrewarm.mesh?.userData.payload ?? null;
}

/** What to show for a line when the slot holds the whole song's track; null when it doesn't. */
function stageLyricPreparedFullPayloadForIndex(index?: number | null): StageLyricPayload | null {
  const prepared = stageLyricPrewarmPayload();
  if (!prepared?.trackKey || prepared.trackLightweight || !lyricsLines.length) return null;
  const payload = buildStageLyricDisplayPayload(clampRange(Math.round(index || 0), 0, lyricsLines.length - 1));
  const served = !payload?.trackLightweight && stageLyricMeshCanServePayload(stageLyricPrewarm.mesh, payload);
  return served ? payload : null;
}

/** Whether the ready mesh is the whole song's track. */
function stageLyricPrewarmFullCanServeIndex(index?: number | null): boolean {
  return !!stageLyricPreparedFullPayloadForIndex(index);
}

/** Whether the payload is a whole track that nobody has prepared: far too much to build within a frame. */
function shouldDeferStageLyricSyncBuild(payload?: StageLyricPayload | null, redrawOnly = false): boolean {
  if (redrawOnly || !payload || !lyricsLines.length) return false;
  if (stageLyricPayloadIsSingleLine(payload) || payload.trackLightweight) return false;
  if (!stageLyricMultiLineWarmupLoad() && lyricsLines.length < STAGE_LYRIC_SHORT_SONG_LINES) return false;
  if (!Number.isFinite(payload.trackIndex) || !payload.trackKey) return false;
  return !stageLyricMeshCanServePayload(stageLyrics.current, payload) && !stageLyricPrewarmCanServePayload(payload);
}

// ---- The slot ----

/** Whether a build runs or waits for its time. */
function stageLyricPrewarmUnderWay(): boolean {
  const { timer, workTimer, workRaf, build } = stageLyricPrewarm;
  return !!(timer || workTimer || workRaf || build);
}

/** Stops the running build. A prepared mesh and a waiting request stay. */
function cancelStageLyricPrewarmBuildOnly(): void {
  const slot = stageLyricPrewarm;
  clearTimeout(slot.workTimer);
  cancelAnimationFrame(slot.workRaf);
  slot.workTimer = slot.workRaf = 0;
  if (slot.build) cancelCooperativeLyricMeshBuild(slot.build.state);
  slot.build = null;
  __vorlaneLyricBuildStats.active = false;
}

/** Empties the slot, with all that's under way for it. */
function disposeStageLyricPrewarmMesh(): void {
  const slot = stageLyricPrewarm;
  clearTimeout(slot.timer);
  cancelStageLyricPrewarmBuildOnly();
  dropPreparedStageLyricMesh();
  slot.timer = slot.dueAt = 0;
  slot.targetIndex = null;
  slot.lightweight = false;
}

/** Frees the ready mesh; a build under way goes on. */
function dropPreparedStageLyricMesh(): void {
  disposeLyricMesh(stageLyricPrewarm.mesh);
  stageLyricPrewarm.mesh = null;
  stageLyricPrewarm.key = '';
}

/** Hands the prepared mesh over if it fits, on the payload's line. One that doesn't is stale: it goes. */
function takeStageLyricPrewarmMesh(payload?: StageLyricPayload | null): LyricMesh | null {
  const slot = stageLyricPrewarm;
  const { mesh } = slot;
  const key = mesh && stageLyricPreparedKey(payload);
  if (!key) return null;
  if (key !== slot.key && !(stageLyricMeshCanServePayload(mesh, payload) && setLyricTrackTarget(mesh, payload))) {
    disposeStageLyricPrewarmMesh();
    return null;
  }
  slot.mesh = null;
  slot.key = '';
  slot.targetIndex = null;
  slot.dueAt = 0;
  return mesh;
}

/** Prepared meshes wait unseen. */
function hidePreparedStageLyricMesh(mesh: LyricMesh): void {
  primeLyricMeshOpacity(mesh, 0);
  mesh.visible = false;
}

/** Sets a mesh to the beginning of its entrance. */
function resetPreparedStageLyricMesh(
  mesh: LyricMesh | null,
  payload: StageLyricPayload,
  lineStep: number,
): LyricMesh | null {
  if (!mesh) return null;
  const state = mesh.userData;
  const data = state.lyric;

  mesh.removeFromParent();
  mesh.visible = true;
  placeEnteringLyricMesh(mesh, lineStep, stageLyricPayloadIsSingleLine(payload));

  state.age = 0;
  state.lastLyricProgress = -1;
  state.targetLyricProgress = state.shownLyricProgress = 0;
  state.exitDirection = 0;
  state.glitchBurst = state.glitchHold = 0;
  state.progressPreviewMotionLocked = false;
  state.progressPreviewMotionBlend = 1;
  state.progressPreviewHoldX = state.progressPreviewHoldY = state.progressPreviewHoldZ = undefined;
  state.progressPreviewHoldScale = state.progressPreviewHoldRotationZ = undefined;
  state.displayKey = payload.key;
  state.payload = payload;
  if (Number.isFinite(data.trackTargetVirtualIndex)) {
    data.trackScrollOffset = data.trackTargetVirtualIndex;
    data.trackScrollPrimed = true;
    data.trackScrollSnapUntil = stageLyricNowMs() + STAGE_LYRIC_ENTER_SNAP_MS;
  }
  primeLyricMeshOpacity(mesh, 0);
  updateLyricMeshProgress(mesh, 0);
  return mesh;
}
