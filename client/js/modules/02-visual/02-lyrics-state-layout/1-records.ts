// The records of the lyrics on stage: what is shown, its rasters, its rows and its meshes.

/** Colour texts: "#" with six digits, or rgb(r,g,b). */
interface LyricPalette {
  primary: string;
  secondary: string;
  highlight: string;
  glowColor?: string;
  shadow?: string;
  glow?: string;
}

/** What a row is to the current line. Decides size, strength and colour. */
type StageLyricRole = 'current' | 'prev' | 'next' | 'context' | 'translation';

/** One row of lyrics, translations included. */
interface StageLyricEntry {
  text: string;
  role: StageLyricRole;
  alpha: number;
  /** Size of the row's font relative to the raster's. */
  scale: number;
  weight?: number;
  /** Vertical shift, in line heights. */
  lineOffset?: number;
  translation?: string;
  translationLine?: boolean;
  parentRole?: StageLyricRole | '';
  parentIndex?: number;
  lineIndex?: number;
  /** Position on the whole song's track, in row slots. */
  virtualIndex?: number;
}

/** What the stage shows at one moment, normalised. */
interface StageLyricPayload {
  mode: string;
  key: string;
  entries: StageLyricEntry[];
  activeLine: number;
  activeLayer: boolean;
  trackIndex: number | null;
  trackKey: string;
  trackEntries: StageLyricEntry[] | null;
  trackStart: number | null;
  trackEnd: number | null;
  trackLightweight: boolean;
  trackTextOnly: boolean;
  text: string;
  combinedText: string;
}

/** Measures of a lyric raster, in px of that raster; the logical ones are those before any downsizing. */
interface LyricMaskMetrics {
  texture: THREE.CanvasTexture | null;
  width: number;
  height: number;
  textWidth: number;
  activeTextWidth: number;
  textHeight: number;
  fontSize: number;
  lineHeight: number;
  lineY0: number;
  lines: string[];
  entries: StageLyricEntry[];
  activeLine: number;
  fitScaleX: number;
  /** Left and right edge of the active line, as fractions of the width. */
  textMin: number;
  textMax: number;
  stoneSeed?: number;
  logicalWidth?: number;
  logicalHeight?: number;
  logicalFontSize?: number;
  logicalLineHeight?: number;
  logicalLineY0?: number;
  logicalTextWidth?: number;
  logicalActiveTextWidth?: number;
  logicalTextHeight?: number;
  rasterScale?: number;
}

/** One drawn layer of a row: its text, its shadow or its glow. */
type LyricPlane = THREE.Mesh<THREE.PlaneGeometry, THREE.Material>;

/** One row on stage: its text, the shadow that keeps it legible, and its glow. */
interface LyricRowLayer {
  mesh: LyricPlane;
  mat: THREE.Material;
  readability: LyricPlane | null;
  readabilityMat: THREE.Material | null;
  glow: LyricPlane | null;
  glowMat: THREE.Material | null;
  readabilityBuild: LyricReadabilityBuild | null;
  glowBuild: LyricGlowBuild | null;
  lineMask: LyricMaskMetrics;
  baseLineTexture: THREE.Texture | null;

  /** The sharper raster that the row shows, builds or waits for. */
  qualityTexture: THREE.Texture | null;
  qualityPendingTexture: THREE.Texture | null;
  qualityTier: number;
  qualityPendingTier: number;
  qualityRasterKey: string;
  qualityPendingKey: string;
  qualityQueuedKey: string;
  qualityBytes: number;
  qualityPendingBytes: number;
  qualityGeneration: number;
  qualityLastUsedAt: number;
  qualityHotUntil: number;
  qualityWanted: boolean;
  qualityFallbackUntil: number;
  qualitySelectionFrame: number;
  qualityProjectedPoolBytes: number;
  qualityProjectedTier: number;

  lineWorldW: number;
  lineWorldH: number;
  text: string;
  isActive: boolean;
  isPrimary: boolean;
  isTranslation: boolean;
  targetAlpha: number;
  baseY: number;
  baseZ: number;
  baseScale: number;
  fontScale: number;
  virtualIndex: number;
  lineIndex?: number;
  parentIndex?: number;
  parentRole: string;
  delta: number;

  renderWindowActive: boolean;
  renderRevealAt: number;
  renderLineUploaded: boolean;
  renderReadabilityUploaded: boolean;
  renderGlowUploaded: boolean;
}

/** The parts of a lyric mesh, in the `lyric` field of its group's user data. */
interface LyricMeshData {
  mask: LyricMaskMetrics;
  activeMask: LyricMaskMetrics | null;
  sparks: THREE.Points<THREE.BufferGeometry, THREE.ShaderMaterial>;
  sparkMat: THREE.ShaderMaterial;
  textMat: THREE.Material;
  rowLayerGroup: THREE.Group;
  rowLayers: LyricRowLayer[];
  activeRowMesh: LyricPlane;
  contextGroup: THREE.Group | null;
  readabilityGroup: THREE.Group | null;
  usesTrack: boolean;
  displayMode: string;
  trackKey: string;
  trackStart: number | null;
  trackEnd: number | null;
  trackLightweight: boolean;
  trackTargetIndex: number;
  trackTargetVirtualIndex: number;
  trackTargetLineIndex: number;
  trackVisibleRadius: number;
  trackScrollOffset: number;
  renderInitialTextReady: boolean;
  renderInitialTextReadyAt: number;
  basePositions: Float32Array;
  textWorldW: number;
  textWorldH: number;
  worldW: number;
  worldH: number;
  lineWorldStep: number;
  translationLineStepWorld: number;
  singleLineSwap: boolean;

  globalOpacity?: number;
  trackScrollPrimed?: boolean;
  trackScrollWindowKey?: string;
  trackScrollSnapUntil?: number;
  trackTargetCommittedAt?: number;
  /** A line that waits for its rows, and how far it's sung meanwhile. */
  trackPendingPayload?: StageLyricPayload | null;
  trackPendingProgress?: { value: number; nativeKaraoke: boolean } | null;

  /** The whole song's track grows while it's shown: how its rows are drawn, and the lines that have one. */
  trackPersistent?: boolean;
  persistentMaskLayout?: LyricLayoutOverride;
  trackResidentRows?: Map<string, LyricRowLayer>;
  trackResidentStart?: number;
  trackResidentEnd?: number;
  trackResidentPrimaryCount?: number;
  /** Where it grows next, as seen from the shown line. */
  trackTextRunwayDirection?: 'next' | 'previous';
}

/** A lyric mesh's own motion, in its group's user data. */
interface LyricMeshState {
  age: number;
  lastLyricProgress: number;
  targetLyricProgress: number;
  shownLyricProgress: number;
  nativeKaraokeProgress: boolean;
  enterDirection: number;
  exitDirection: number;
  motionStyle: string;
  floatSeed: number;
  glitchSeed: number;
  glitchBurst: number;
  glitchHold: number;
  glitchNextAt: number;
  glitchLastBeatAt: number;
  displayKey: string;
  payload: StageLyricPayload | null;
  lyric: LyricMeshData;

  /** Where it stood when its exit began. */
  exitStartY?: number;
  exitStartZ?: number;
  /** In the skull's mouth: it has jumped to its resting place there. */
  skullMouthMeshLocked?: boolean;
  /** While the progress bar is dragged, the mesh keeps its pose; afterwards its motion blends in again. */
  progressPreviewMotionLocked?: boolean;
  progressPreviewMotionBlend?: number;
  progressPreviewHoldX?: number;
  progressPreviewHoldY?: number;
  progressPreviewHoldZ?: number;
  progressPreviewHoldScale?: number;
  progressPreviewHoldRotationZ?: number;
}

/** One line of lyrics on the stage, or the whole song's track, with all that moves it. */
type LyricMesh = THREE.Group & { userData: LyricMeshState };
