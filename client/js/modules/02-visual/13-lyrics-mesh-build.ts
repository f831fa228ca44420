// Puts a lyric mesh together: the rows of a payload, sparks around them, and the records that its animation works on.
// Either in one go, or in steps short enough to fit between frames; both give the same mesh.

/** World width of the text block. */
const LYRIC_BLOCK_WORLD_W = 6.1;
/**
 * Sizes both attribute buffers of the sparks: 396 floats for the positions and 132 for the seeds,
 * so the two can't disagree on the number of points.
 */
const LYRIC_SPARK_COUNT = 132;
/** Of every row, however many lines a mesh shows. */
const LYRIC_ROW_FONT_SIZE = 128;

/** Points that drift around a lit line. */
const LYRIC_SPARK_VERTEX_SHADER = `
attribute float seed;

uniform float uSize, uPixel;

varying float vTwinkle;

void main() {
  vTwinkle = 0.72 + 0.28 * fract(sin(7.31 * seed) * 91.7);
  vec4 seen = modelViewMatrix * vec4(position, 1.0);
  float jitter = 0.58 + 1.18 * fract(sin(19.17 * seed) * 43758.5453);
  float nearness = clamp(2.2 / max(0.35, -seen.z), 0.54, 1.55);
  gl_Position = projectionMatrix * seen;
  gl_PointSize = uSize * jitter * nearness * uPixel * 120.0;
}
`;

/**
 * Takes just the alpha of the point texture. The colour comes from the uniform, dimmed per point
 * by the twinkle of the vertex shader, which lies between 0.72 and 1.
 */
const LYRIC_SPARK_FRAGMENT_SHADER = `
uniform sampler2D uMap;
uniform float uOpacity;
uniform vec3 uColor;

varying float vTwinkle;

void main() {
  gl_FragColor = vec4(uColor * vTwinkle, texture2D(uMap, gl_PointCoord).a * uOpacity);
}
`;

type LyricMeshInput = string | StageLyricPayloadDraft | null;

/** Rasters that a build in steps has made already; the mesh takes them over. */
interface PreparedLyricMasks {
  /**
   * A field left out or null falls back through `??` in buildLyricMesh, so a build in steps can
   * hand over some masks and leave others open.
   */
  mask?: LyricMaskMetrics | null;
  activeMask?: LyricMaskMetrics | null;
  rowBaseMask?: LyricMaskMetrics | null;
}

/**
 * The block and its rows have separate heights because they come from different masks: the block's
 * from the whole layout, a row's from the single line at the common size.
 */
interface LyricBlockWorldSize {
  worldW: number;
  worldH: number;
  rowWorldH: number;
}

/** A mesh under way, from its layout to its last row. */
interface LyricMeshBuildState {
  payload: StageLyricPayload | null;
  text: string;
  activePayload: StageLyricLayerPayload | null;
  rowBasePayload: StageLyricLayerPayload | null;
  layoutState: LyricMaskLayoutBuild | null;
  layoutPhaseCount: number;
  /** Of the whole block: its measures alone. */
  layoutMask: LyricMaskMetrics | null;
  /** Stays empty: the active row has it. */
  activeMask: LyricMaskMetrics | null;
  /** One line at the size of all rows. */
  rowBaseMask: LyricMaskMetrics | null;
  /**
   * Set once the row base is drawn. Its `done` decides whether the build can be finished.
   */
  rowState: LyricRowLayerBuildState | null;
  /** 0 lays the block out, 1 draws the row base, 2 builds the rows. */
  initPhase: 0 | 1 | 2;
  totalRows: number;
  /** An estimate until the rows begin. */
  totalPhases: number;
  completedPhases: number;
  lastPhase: string;
  /**
   * Cancelled and finished are both end states: stepping then reports true without doing anything,
   * and finishing again gives null.
   */
  cancelled: boolean;
  finished: boolean;
}

// ---- In one go ----

/** The rows and masks are given only by a build in steps. */
function buildLyricMesh(
  input?: LyricMeshInput,
  preparedRowLayerBundle?: LyricRowLayerBundle | null,
  preparedMasks: PreparedLyricMasks = {},
): LyricMesh {
  const payload = normalizeStageLyricPayload(input);
  const source = payload ?? '';
  const { palette } = stageLyrics;
  const motionProfile = lyricMotionProfile();

  // The block's mask gives the proportions of the whole block, the row base those of one row. Both
  // are needed before any row can be sized, so they come ahead of the bundle.
  const mask = preparedMasks.mask ?? makeLyricMask(source);
  const rowBaseMask = preparedMasks.rowBaseMask ?? makeLyricRowBaseMask(rowBaseStageLyricPayload(source));
  const { worldW, worldH, rowWorldH } = lyricBlockWorldSize(mask, rowBaseMask);
  const bundle =
    preparedRowLayerBundle ?? makeLyricRowLayerGroup(source, rowBaseMask, worldW, rowWorldH, palette, motionProfile);
  // The rows have taken its measures.
  disposeCooperativeLyricBuildMask(rowBaseMask);
  // In order of preference: a mask handed over, the one the active row already holds, and last a
  // new drawing. The last uses the block's font size and line height, so that text standing alone
  // matches the measures of the block.
  const activeMask =
    preparedMasks.activeMask ??
    lyricRowLayerBundleActiveMask(bundle) ??
    makeLyricMask(activeStageLyricPayload(source), { fontSize: mask.fontSize, lineHeight: mask.lineHeight });
  // What isn't named here, such as the track's fields, gathers in `track` and is spread into the
  // mesh's lyric data below. A field named here has to be put there by hand.
  const {
    group: rowLayerGroup,
    rows: rowLayers,
    activeMesh,
    activeWorldH: textWorldH,
    lineStepWorld: lineWorldStep,
    ...track
  } = bundle;
  // Where the shown line has no row, its text stands alone.
  const activeRowMesh = activeMesh ?? makeLyricTextPlane(activeMask, worldW, worldH, palette, motionProfile);
  if (!activeMesh) rowLayerGroup.add(activeRowMesh);
  // The share of the mask's width that the text fills, in world units. With a mask 1000 wide and
  // text 500 wide it is 6.1 * 500 / 1000 = 3.05. A missing or zero active width falls back to the
  // full text width.
  const textWorldW = (worldW * (activeMask.activeTextWidth || activeMask.textWidth)) / activeMask.width;
  const sparks = makeLyricSparks(textWorldW, worldH);
  const singleLineSwap = stageLyricPayloadIsSingleLine(payload);

  const mesh = new THREE.Group() as LyricMesh;
  mesh.renderOrder = 42;
  mesh.add(rowLayerGroup, sparks);
  // The animation's whole state. The scroll offset starts at the track's target, so a new mesh
  // doesn't scroll in from elsewhere. The spark positions are copied, which keeps the starting
  // places intact when the buffer itself is changed. Without a track the initial text counts as
  // ready at once.
  mesh.userData = {
    age: 0,
    lastLyricProgress: -1,
    targetLyricProgress: 0,
    shownLyricProgress: 0,
    nativeKaraokeProgress: false,
    enterDirection: 0,
    exitDirection: 0,
    motionStyle: motionProfile.style,
    floatSeed: Math.random() * 100,
    glitchSeed: Math.random() * 997,
    glitchBurst: 0,
    glitchHold: 0,
    glitchNextAt: 0,
    glitchLastBeatAt: -10,
    displayKey: payload?.key ?? '',
    payload,
    lyric: {
      ...track,
      mask,
      activeMask,
      sparks,
      sparkMat: sparks.material,
      textMat: activeRowMesh.material,
      rowLayerGroup,
      rowLayers,
      activeRowMesh,
      trackScrollOffset: track.trackTargetVirtualIndex,
      renderInitialTextReady: !track.usesTrack,
      renderInitialTextReadyAt: 0,
      basePositions: (sparks.geometry.attributes.position.array as Float32Array).slice(),
      textWorldW,
      textWorldH,
      worldW,
      worldH,
      lineWorldStep,
      singleLineSwap,
    },
  };
  // Has to follow the assignment of userData: the placing reads the line step from the lyric data,
  // and the progress update returns early without it.
  placeEnteringLyricMesh(mesh, stageLyrics.transitionLineStep, singleLineSwap);
  updateLyricMeshProgress(mesh, 0);
  return mesh;
}

/** Puts a mesh where its entrance begins: lines further on in the song rise from below, a single line fades in place. */
function placeEnteringLyricMesh(mesh: LyricMesh, lineStep: number, singleLine: boolean): void {
  // Minus one for a positive line step, which puts the mesh one step below its resting height of
  // 0.2 and at depth 1.405. A negative step gives the mirrored start above, and a step of zero or
  // a single line gives no offset at all.
  const enterDirection = singleLine || !lineStep ? 0 : -Math.sign(lineStep);
  const step = lyricMeshLineStep(mesh.userData.lyric);
  mesh.userData.enterDirection = enterDirection;
  mesh.position.set(
    singleLine ? 0 : (Math.random() - 0.5) * 0.045,
    0.2 + enterDirection * step,
    1.46 - 0.055 * Math.abs(enterDirection),
  );
  mesh.scale.setScalar(0.96);
}

/**
 * Stands in for the active row when the bundle has none. It spans the whole block, not the height
 * of one row, and takes the render order of an active line at distance 0.
 */
function makeLyricTextPlane(
  mask: LyricMaskMetrics,
  worldW: number,
  worldH: number,
  pal: LyricPalette,
  motionProfile: LyricMotionProfile,
): LyricPlane {
  const material = makeLyricShaderMaterial(mask, pal, motionProfile);
  const plane = new THREE.Mesh(new THREE.PlaneGeometry(worldW, worldH), material);
  plane.renderOrder = lyricLineRenderOrder(LYRIC_RENDER_BASE, true, 0);
  return plane;
}

/**
 * The fixed layout overrides the size that the text would otherwise be fitted to, so a row's
 * height doesn't depend on how much text the payload carries.
 */
function makeLyricRowBaseMask(payload: StageLyricLayerPayload | null): LyricMaskMetrics {
  return makeLyricMask(payload, stableStageLyricRowMaskLayout());
}

/** Letters of one size for all rows of all songs. */
function stableStageLyricRowMaskLayout(): Required<LyricLayoutOverride> {
  return { fontSize: LYRIC_ROW_FONT_SIZE, lineHeight: LYRIC_ROW_FONT_SIZE * lyricLineHeightFactor() };
}

/**
 * Heights follow from the masks' proportions. A block mask of 2048 by 512 gives 6.1 * 512 / 2048 =
 * 1.525 for the block.
 */
function lyricBlockWorldSize(mask: LyricMaskMetrics, rowBaseMask: LyricMaskMetrics): LyricBlockWorldSize {
  const worldW = LYRIC_BLOCK_WORLD_W;
  return {
    worldW,
    worldH: (worldW * mask.height) / mask.width,
    // A long line widens its plane: its row is as high as any other.
    rowWorldH: (lyricRowLogicalWorldWidth(rowBaseMask, worldW) * rowBaseMask.height) / rowBaseMask.width,
  };
}

/**
 * An active row without a mask of its own is passed over. Null makes the caller draw a mask
 * instead.
 */
function lyricRowLayerBundleActiveMask(bundle?: LyricRowLayerBundle | null): LyricMaskMetrics | null {
  return bundle?.rows.find(row => row.isActive && row.lineMask)?.lineMask ?? null;
}

/**
 * Scatters the points in an elliptic band around the text, wider for longer text, then shifts each
 * a little at random so that the band has no clear edge.
 */
function makeLyricSparks(textWorldW: number, worldH: number): LyricMeshData['sparks'] {
  const positions = new Float32Array(3 * LYRIC_SPARK_COUNT);
  const seeds = new Float32Array(LYRIC_SPARK_COUNT);
  const u = Math.random;
  for (let i = 0; i < LYRIC_SPARK_COUNT; i++) {
    const angle = 2 * Math.PI * u();
    // From 0.78 to 1.36 of the radius. The exponent draws points inwards: a random 0.5 gives about
    // 0.99, where an even spread would give 1.07.
    const ring = 0.78 + 0.58 * u() ** 1.45;
    // Text 4 units wide gets a radius between 2.1 and 2.98. The added 0.1 keeps the band open even
    // for text of no width.
    const radiusX = textWorldW * (0.5 + 0.22 * u()) + 0.1;
    const radiusY = worldH * (0.42 + 0.22 * u()) + 0.08;
    positions[3 * i] = Math.cos(angle) * radiusX * ring + (u() - 0.5) * 0.12 * textWorldW;
    positions[3 * i + 1] = Math.sin(angle) * radiusY * ring + (u() - 0.5) * 0.14 * worldH;
    positions[3 * i + 2] = (u() - 0.5) * 0.24;
    seeds[i] = 1000 * u();
  }
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute('position', new THREE.BufferAttribute(positions, 3));
  geometry.setAttribute('seed', new THREE.BufferAttribute(seeds, 1));

  // The texture and pixel uniforms are the shared objects themselves, so a change of their value
  // reaches these sparks too. Size, opacity and colour belong to this material alone. Opacity
  // starts at 0, so nothing shows until it is raised.
  const material = new THREE.ShaderMaterial({
    uniforms: {
      uMap: uniforms.uDotTex,
      uPixel: uniforms.uPixel,
      uSize: { value: 0.052 },
      uOpacity: { value: 0 },
      uColor: { value: lyricStageGlowThreeColor(stageLyrics.palette, '#fff7d2', 0.3) },
    },
    vertexShader: LYRIC_SPARK_VERTEX_SHADER,
    fragmentShader: LYRIC_SPARK_FRAGMENT_SHADER,
    transparent: true,
    depthTest: false,
    depthWrite: false,
    blending: THREE.AdditiveBlending,
  });
  const sparks = new THREE.Points(geometry, material);
  sparks.renderOrder = 44;
  // Read once, at build time: a later change of the setting doesn't reach this mesh through here.
  sparks.visible = !!fx.lyricGlowParticles;
  return sparks;
}

/** Sets the opacity that a mesh enters with. */
function primeLyricMeshOpacity(mesh?: LyricMesh | null, amount?: number): void {
  const data = mesh?.userData?.lyric;
  if (!data) return;
  // Anything that isn't a number counts as 0, and 0.72 is the ceiling even for a request of 1.
  const opacity = clampRange(Number(amount) || 0, 0, 0.72);
  data.globalOpacity = opacity;
  setLyricTextureMaterialOpacity(data.textMat, opacity);
  for (const row of data.rowLayers) {
    // Rows around the active one enter dimmer. With an opacity of 0.5 and a target alpha of 0.8,
    // such a row gets 0.62 * 0.5 * 0.8 = 0.248, and its readability layer 0.152.
    setLyricTextureMaterialOpacity(row.mat, row.isActive ? opacity : 0.62 * opacity * row.targetAlpha);
    if (row.readabilityMat) setLyricTextureMaterialOpacity(row.readabilityMat, 0.38 * opacity * row.targetAlpha);
  }
}

// ---- In steps ----

/** Draws nothing yet. */
function beginCooperativeLyricMeshBuild(input?: LyricMeshInput): LyricMeshBuildState {
  const payload = normalizeStageLyricPayload(input);
  const layoutState = beginLyricMaskLayoutBuild(payload);
  // In single mode the track entries are ignored and the payload's own entries are counted.
  const track = payload?.mode === 'single' ? null : payload?.trackEntries;
  const totalRows = (track ?? payload?.entries ?? []).length;
  return {
    payload,
    text: payload?.combinedText ?? '',
    activePayload: activeStageLyricPayload(payload),
    rowBasePayload: null,
    layoutState,
    layoutPhaseCount: layoutState.totalPhases,
    layoutMask: null,
    activeMask: null,
    rowBaseMask: null,
    rowState: null,
    initPhase: 0,
    totalRows,
    totalPhases: layoutState.totalPhases + 1 + 3 * totalRows + 1,
    completedPhases: 0,
    lastPhase: '',
    cancelled: false,
    finished: false,
  };
}

/** Whether all is drawn, so that the build can be finished. The limits hold for the rows. */
function stepCooperativeLyricMeshBuild(
  state?: LyricMeshBuildState | null,
  maxPhases?: number,
  budgetMs?: number,
): boolean {
  // True here means there is nothing left to step, which ends a caller's loop. It doesn't promise
  // a mesh: finishing a cancelled build gives null.
  if (!state || state.cancelled || state.finished) return true;
  // One layout phase per call, whatever the limits say. Even the last one returns false, because
  // the row base and the rows are still to come.
  if (state.layoutState) {
    stepLyricMeshLayout(state, state.layoutState);
    return false;
  }
  // The layout mask is certain to exist here: the layout state is cleared only after the mask is
  // stored, or when the build has ended, which the first check catches.
  if (!state.rowState) return startLyricMeshRows(state, state.layoutMask!);

  const { rowState } = state;
  const done = stepLyricRowLayerGroupBuild(rowState, maxPhases, budgetMs);
  // Counted afresh from the row builder's own number. The 1 stands for the row base.
  state.completedPhases = state.layoutPhaseCount + 1 + rowState.completedPhases;
  state.lastPhase = rowState.lastPhase || 'row-phase';
  return done;
}

function stepLyricMeshLayout(state: LyricMeshBuildState, layoutState: LyricMaskLayoutBuild): void {
  const done = stepLyricMaskLayoutBuild(layoutState, 1);
  state.completedPhases = layoutState.completedPhases;
  state.lastPhase = `layout-${layoutState.lastPhase}`;
  if (!done) return;
  state.layoutMask = finishLyricMaskLayoutMetricsBuild(layoutState);
  state.layoutState = null;
  state.initPhase = 1;
}

function startLyricMeshRows(state: LyricMeshBuildState, layoutMask: LyricMaskMetrics): boolean {
  const { payload, layoutPhaseCount, totalRows } = state;
  state.rowBasePayload = rowBaseStageLyricPayload(payload);
  // Kept in the state as soon as it is drawn, so that cancelling during the rows can free it.
  const rowBaseMask = (state.rowBaseMask = makeLyricRowBaseMask(state.rowBasePayload));
  const { worldW, rowWorldH } = lyricBlockWorldSize(layoutMask, rowBaseMask);
  const rowState = beginLyricRowLayerGroupBuild(
    payload,
    rowBaseMask,
    worldW,
    rowWorldH,
    stageLyrics.palette,
    lyricMotionProfile(),
  );
  state.rowState = rowState;
  state.initPhase = 2;
  // Replaces the estimate with the row builder's count, or three phases a row where it gives none.
  // With 5 layout phases and 12 for the rows that makes 5 + 1 + 12 + 1 = 19, the last being the
  // final assembly.
  state.totalPhases = layoutPhaseCount + 1 + (rowState.totalPhases || 3 * totalRows) + 1;
  state.completedPhases++;
  state.lastPhase = 'row-base-mask';
  // Can be true straight away if the row builder has nothing to do.
  return rowState.done;
}

/** The mesh, once all its rows are there. */
function finishCooperativeLyricMeshBuild(state?: LyricMeshBuildState | null): LyricMesh | null {
  if (!state || state.cancelled || state.finished || !state.rowState?.done) return null;
  const { payload, layoutMask, activeMask, rowBaseMask } = state;
  const bundle = finishLyricRowLayerGroupBuild(state.rowState);
  try {
    // From here the mesh owns the layout mask, while the row base is freed inside the call.
    const mesh = buildLyricMesh(payload, bundle, { mask: layoutMask, activeMask, rowBaseMask });
    state.finished = true;
    state.completedPhases = state.totalPhases;
    state.lastPhase = 'mesh-finalize';
    return mesh;
  } catch (error) {
    state.cancelled = true;
    // The rows have left the row state by now, so their group is freed directly. The row base may
    // have been freed already, which its mark on the texture makes harmless.
    disposeLyricMesh(bundle?.group);
    disposeLyricMeshBuildMasks(state);
    throw error;
  } finally {
    // Runs after success and failure alike. It lets go of references without freeing anything, so
    // the masks that the mesh has taken over stay usable.
    dropLyricMeshBuildParts(state);
  }
}

/** Frees what the build has drawn. */
function cancelCooperativeLyricMeshBuild(state?: LyricMeshBuildState | null): void {
  if (!state || state.cancelled || state.finished) return;
  state.cancelled = true;
  // Must come before the parts are dropped, since dropping clears the very fields that lead to the
  // masks and the row state.
  disposeLyricMeshBuildMasks(state);
  if (state.rowState) cancelLyricRowLayerGroupBuild(state.rowState);
  dropLyricMeshBuildParts(state);
}

function disposeLyricMeshBuildMasks(state: LyricMeshBuildState): void {
  for (const mask of [state.layoutMask, state.activeMask, state.rowBaseMask]) disposeCooperativeLyricBuildMask(mask);
}

function dropLyricMeshBuildParts(state: LyricMeshBuildState): void {
  state.layoutState = state.rowState = null;
  state.layoutMask = state.activeMask = state.rowBaseMask = null;
}

/** Frees the mask's texture, once. */
function disposeCooperativeLyricBuildMask(mask?: LyricMaskMetrics | null): void {
  // Masks that are null or carry no texture pass through untouched. The mark sits on the texture,
  // not the mask, so two masks sharing one texture still free it a single time.
  const texture = mask?.texture;
  if (!texture || texture.userData.__vorlaneDisposed) return;
  texture.userData.__vorlaneDisposed = true;
  texture.dispose();
}
