// Where the rows of a lyric mesh stand, how deep and how large they are, and what all of them are drawn with: the raster
// of one line and the plain material of translations, shadows and glows.

/** What an entry and a row layer both tell about their place. */
interface LyricRowPlace {
  translationLine?: boolean;
  isTranslation?: boolean;
  parentRole?: string;
  parentIndex?: number;
  lineIndex?: number;
  /** Position on the whole song's track, in row slots. */
  virtualIndex?: number;
}

/** How the rows of a mesh are looked at. Its positions are in row slots, its steps in world units. */
interface LyricRowView {
  /** The place of the lit line. */
  shownVirtualIndex: number;
  scrollOffset: number;
  lineStep: number;
  translationStep: number;
  /** How far the other lines have moved with the song since the lit one began. */
  drift: number;
  usesTrack: boolean;
}

/** World units; the lit line's scale is 1. */
interface LyricRowPose {
  y: number;
  z: number;
  scale: number;
}

interface LyricReadableMaterialOptions {
  map?: THREE.Texture | null;
  color?: THREE.ColorRepresentation;
  opacity?: number;
  blending?: THREE.Blending;
}

const LYRIC_READABLE_VERTEX_SHADER = `
varying vec2 vUv;
void main() {
  // The texture begins at the top.
  vUv = vec2(uv.x, 1.0 - uv.y);
  gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
}`;

/** From behind, the text reads from left to right all the same. */
const LYRIC_READABLE_FRAGMENT_SHADER = `
uniform sampler2D uMap;
uniform vec3 uColor;
uniform float uOpacity;
varying vec2 vUv;
void main() {
  vec2 uv = gl_FrontFacing ? vUv : vec2(1.0 - vUv.x, vUv.y);
  gl_FragColor = vec4(uColor, texture2D(uMap, uv).a * uOpacity);
}`;

/** The shadow's colour over dark backdrops. */
var lyricReadabilityLightColor = new THREE.Color('#ffffff');
/** The shadow's colour over bright backdrops. */
var lyricReadabilityDarkColor = new THREE.Color('#04070c');
/** What lies between them: the last answer of `lyricReadabilityColorForBrightBackdrop`. */
var lyricReadabilityMixColor = new THREE.Color();

// ---- Distances between rows, in world units ----

/** Between primary lines. */
function lyricTrackLineStepWorld(mask: Partial<LyricMaskMetrics> | null | undefined, worldH: number): number {
  const spread = clampRange(1 + 0.32 * (lyricContextSpreadValue() - 1), 0.86, 1.45);
  const room = lyricTranslationLayoutActive() ? 1.06 : 1;
  return clampRange(lyricLineHeightWorld(mask, worldH) * spread * room, 0.22, 0.94);
}

/** The distance that a mesh was built with. */
function lyricMeshLineStep(data: LyricMeshData): number {
  return clampRange(data.lineWorldStep || 0.38, 0.2, 0.94);
}

/** The unit of its gaps between a line and its translation. */
function lyricMeshTranslationStep(data: LyricMeshData): number {
  return clampRange(data.translationLineStepWorld || lyricMeshLineStep(data), 0.2, 0.78);
}

/** The unit of the gap between a line and its translation. */
function lyricTranslationLineStepWorld(mask: Partial<LyricMaskMetrics> | null | undefined, worldH: number): number {
  const room = lyricTranslationLayoutActive() ? 1.04 : 1;
  return clampRange(lyricLineHeightWorld(mask, worldH) * room, 0.2, 0.78);
}

function lyricLineHeightWorld(mask: Partial<LyricMaskMetrics> | null | undefined, worldH: number): number {
  const lineHeight = mask?.lineHeight || mask?.fontSize || 128;
  return (worldH * lineHeight) / Math.max(1, mask?.height || 384);
}

// ---- Places on the track, in row slots ----

function isLyricTranslationPlace(place: LyricRowPlace): boolean {
  return !!(place.translationLine || place.isTranslation);
}

/** On the whole song's track. */
function lyricRowVirtualIndex(place: LyricRowPlace, fallbackIndex?: number): number {
  const { parentIndex, lineIndex, virtualIndex } = place;
  if (isLyricTranslationPlace(place) && Number.isFinite(parentIndex)) return lyricTranslationVirtualIndex(parentIndex!);
  if (Number.isFinite(lineIndex)) return lyricPrimaryVirtualIndex(lineIndex!);
  return givenNumber(virtualIndex) ?? (Number(fallbackIndex) || 0);
}

/** Within a build: without a track, rows follow each other slot by slot. */
function lyricLayerVirtualIndex(
  place: LyricRowPlace,
  fallbackIndex: number,
  focusedVirtualIndex: number,
  usesTrack: boolean,
): number {
  if (usesTrack) return lyricRowVirtualIndex(place, fallbackIndex);
  if (!isLyricTranslationPlace(place) || place.parentRole !== 'current') return Number(fallbackIndex) || 0;
  return (givenNumber(focusedVirtualIndex) ?? 0) + lyricTranslationVisualGapValue();
}

/**
 * World Y of a translation. It hangs one gap below its line and moves with it; only translations around the focused
 * line's own one drift.
 */
function lyricTranslationAnchoredY(
  place: LyricRowPlace,
  fallbackIndex: number,
  focusedVirtualIndex: number,
  lineStep: number,
  translationStep: number,
  scrollOffset?: number,
  rowDrift = 0,
  isCurrentTranslation = false,
  usesTrack = false,
): number {
  const gap = lyricTranslationVisualGapValue();
  const offset = givenNumber(scrollOffset) ?? focusedVirtualIndex;
  const own =
    givenNumber(place.virtualIndex) ?? lyricLayerVirtualIndex(place, fallbackIndex, focusedVirtualIndex, usesTrack);

  let side: number;
  let parentDelta: number;
  if (usesTrack) {
    const parentIndex = givenNumber(place.parentIndex) ?? givenNumber(place.lineIndex);
    const parent = parentIndex === undefined ? focusedVirtualIndex : lyricPrimaryVirtualIndex(parentIndex);
    side = own >= parent ? 1 : -1;
    parentDelta = parent - offset;
  } else {
    side = own >= offset ? 1 : -1;
    parentDelta = own - offset - side * gap;
  }
  const drift = isCurrentTranslation ? 0 : rowDrift * clampRange(0.7 + 0.1 * Math.abs(parentDelta), 0.65, 1.2);
  return drift - parentDelta * lineStep - side * gap * translationStep;
}

/** Whether the mode shows the line while `targetLineIndex` is the current one. */
function lyricLineAllowedForDisplayMode(
  lineIndex: number | null | undefined,
  targetLineIndex: number | null | undefined,
  mode: unknown,
): boolean {
  if (!Number.isFinite(lineIndex)) return true;
  const row = Math.round(lineIndex! - (targetLineIndex || 0)) + lyricDisplayLinesAbove(mode);
  return row >= 0 && row < lyricDisplayLineCountForMode(mode);
}

/** The earlier of two equally near lines. */
function lyricNearestPrimaryLineIndexForVirtual(virtualIndex: number, fallbackLineIndex = 0): number {
  if (!lyricsLines.length || !Number.isFinite(virtualIndex)) return Math.max(0, Math.round(fallbackLineIndex) || 0);
  let low = 0;
  let high = lyricsLines.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (lyricPrimaryVirtualIndex(middle) < virtualIndex) low = middle + 1;
    else high = middle;
  }
  const before = Math.max(0, low - 1);
  const distance = (index: number) => Math.abs(lyricPrimaryVirtualIndex(index) - virtualIndex);
  // Sums of slot steps are a rounding error off.
  return distance(before) <= distance(low) + 1e-9 ? before : low;
}

// ---- Depth, size and order ----

/** Rows this many slots from the focus, and all beyond them, are equally far. */
const LYRIC_ROW_FARTHEST = 5.5;
/** How far a row's shadow lies behind its text. */
const LYRIC_READABILITY_Z = -0.012;
/** How far a row's glow lies behind its text. */
const LYRIC_GLOW_Z = -0.03;
/** Where the rows of a mesh begin in the order of drawing, until the stage says otherwise. */
const LYRIC_RENDER_BASE = 43;

/** World Z of a row that stands `distance` slots from the focus. */
function lyricRowDepthZ(distance: number): number {
  return 0.055 - 0.145 * Math.min(LYRIC_ROW_FARTHEST, Math.abs(distance)) ** 1.06;
}

/** Size of a row that stands `distance` slots from the focus. */
function lyricRowDepthScale(distance: number): number {
  return clampRange(1 - 0.026 * Math.min(LYRIC_ROW_FARTHEST, Math.abs(distance)), 0.84, 1.02);
}

/** Near rows are drawn over far ones, and the lit line over all. */
function lyricLineRenderOrder(renderBase: number, isActive: boolean, distance: number): number {
  return renderBase + (isActive ? 0.4 : -0.4 - 0.015 * Math.min(LYRIC_ROW_FARTHEST, Math.abs(distance)));
}

/** Under the text of all lines, but for translations. */
function lyricGlowRenderOrder(renderBase: number, isTranslation: boolean): number {
  return renderBase - (isTranslation ? 0.02 : 0.52);
}

/**
 * Where a row stands and how large it is, written to `pose`. `distance` is from the middle of the view, in row slots;
 * `focus` says how much a translation belongs to the lit line.
 */
function poseLyricRow(
  pose: LyricRowPose,
  row: LyricRowLayer,
  index: number,
  view: LyricRowView,
  distance: number,
  isAnchor: boolean,
  focus: number,
): void {
  const delta = (givenNumber(row.virtualIndex) ?? index) - view.scrollOffset;
  const drift = isAnchor ? 0 : view.drift;
  pose.y = drift * clampRange(0.7 + 0.1 * Math.abs(delta), 0.65, 1.2) - delta * view.lineStep;
  pose.z = lyricRowDepthZ(distance) - 0.18 * Math.abs(drift);
  pose.scale = lyricRowDepthScale(isAnchor ? 0 : distance);
  if (!row.isTranslation) return;
  pose.y = lyricTranslationAnchoredY(
    row,
    index,
    view.shownVirtualIndex,
    view.lineStep,
    view.translationStep,
    view.scrollOffset,
    view.drift,
    isAnchor,
    view.usesTrack,
  );
  pose.z += 0.065 * focus;
  pose.scale *= clampRange(row.fontScale || 1, 0.72, 1.34) * (1 + 0.16 * focus);
}

/** By how much the user's size of translations differs from the usual one. */
function lyricTranslationMeshScale(entry: Partial<StageLyricEntry>): number {
  if (!entry.translationLine) return 1;
  const usual = fxDefaults.lyricTranslationScale;
  const usualScale =
    entry.parentRole === 'current' ? clampRange(1.08 * usual, 0.7, 1.12) : clampRange(0.92 * usual, 0.5, 0.96);
  return clampRange((givenNumber(entry.scale) ?? lyricTranslationScaleValue()) / usualScale, 0.72, 1.34);
}

/** A raster that was made wider for a long line gets a wider plane, so that its glyphs keep their size. */
function lyricRowLogicalWorldWidth(mask: Partial<LyricMaskMetrics> | null | undefined, baseWorldW?: number): number {
  const logicalWidth = mask?.logicalWidth || mask?.width || LYRIC_RASTER_WIDTH;
  return Math.max(0.1, baseWorldW || LYRIC_BLOCK_WORLD_W) * clampRange(logicalWidth / LYRIC_RASTER_WIDTH, 1, 3);
}

// ---- Drawing one row ----

/** The raster of a single line, with glyphs of the size that the base raster was laid out for. */
function makeLyricLineMask(
  entry: StageLyricEntry,
  baseMask?: Partial<LyricMaskMetrics> | null,
  asActive = false,
): LyricMaskMetrics {
  const scale = entry.translationLine ? (givenNumber(entry.scale) ?? lyricTranslationScaleValue()) : 1;
  const role = asActive ? 'current' : entry.role || 'context';
  const drawn = cloneStageLyricEntryForLayer(entry, { role, alpha: 1, scale });
  // Smaller text hangs from the top of its row: a translation stands nearer to its own line than to the next.
  if (entry.translationLine) drawn.lineOffset = -0.6 * (1 - scale);
  return makeCompactLyricMask(
    { mode: 'single', activeLine: 0, entries: [drawn] },
    {
      fontSize: baseMask?.logicalFontSize || baseMask?.fontSize,
      lineHeight: baseMask?.logicalLineHeight || baseMask?.lineHeight,
    },
  );
}

/** Unlit, and layered by render order alone. */
function makeLyricBackfaceReadableMaterial({
  map = null,
  color = '#ffffff',
  opacity = 0,
  blending = THREE.NormalBlending,
}: LyricReadableMaterialOptions = {}): THREE.ShaderMaterial {
  return new THREE.ShaderMaterial({
    uniforms: {
      uMap: { value: map },
      uColor: { value: new THREE.Color(color) },
      uOpacity: { value: clamp01(Number(opacity) || 0) },
    },
    vertexShader: LYRIC_READABLE_VERTEX_SHADER,
    fragmentShader: LYRIC_READABLE_FRAGMENT_SHADER,
    transparent: true,
    depthTest: false,
    depthWrite: false,
    side: THREE.DoubleSide,
    blending,
  });
}

// These three know the materials of all row planes.

/** Knows the materials of all row planes, as the next two do. */
function setLyricTextureMaterialOpacity(mat: THREE.Material | null | undefined, value: number): void {
  if (!mat) return;
  const opacity = clamp01(Number(value) || 0);
  const shaderOpacity = lyricShaderValues(mat)?.uOpacity;
  if (shaderOpacity) shaderOpacity.value = opacity;
  else mat.opacity = opacity;
}

/** 0 without a material. */
function getLyricTextureMaterialOpacity(mat?: THREE.Material | null): number {
  const shaderOpacity = lyricShaderValues(mat)?.uOpacity;
  return Number(shaderOpacity ? shaderOpacity.value : mat?.opacity) || 0;
}

/** Copies the colour. */
function setLyricTextureMaterialColor(mat?: THREE.Material | null, color?: THREE.Color | null): void {
  if (!mat || !color) return;
  const own: THREE.Color | undefined = lyricShaderValues(mat)?.uColor?.value ?? (mat as THREE.MeshBasicMaterial).color;
  own?.copy(color);
}

// ---- Legibility over bright backdrops ----

/** The same colour object every time. */
function lyricReadabilityColorForBrightBackdrop(strength: number): THREE.Color {
  const dark = clampRange(0.92 * (Number(strength) || 0), 0, 0.92);
  return lyricReadabilityMixColor.lerpColors(lyricReadabilityLightColor, lyricReadabilityDarkColor, dark);
}

/** How much the shadow follows the backdrop. */
function lyricBackgroundAdaptStrengthValue(): number {
  return lyricSettingValue('lyricBackgroundAdapt', 0, 1);
}

/** Whether it follows at all. */
function lyricSonicBackdropAdaptActive(): boolean {
  return lyricBackgroundAdaptStrengthValue() > 0.001;
}
