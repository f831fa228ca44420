// `stageLyrics`: what stands on the lyric stage and how it is lit. One record for the whole program, never replaced.

/** What stands on the stage, and how it looks. */
interface StageLyrics {
  /** Holds every lyric mesh and the star river. */
  group: THREE.Group | null;
  current: LyricMesh | null;
  /** Fading out, newest last. */
  outgoing: LyricMesh[];
  /**
   * The line shown: -1 none, -2 the title before the first line; any other negative value makes the due line a new one.
   */
  currentIdx: number;
  currentText: string;

  highBloom: number;
  beatGlow: number;
  /** How far the glow follows the beat camera. */
  glowFollowX: number;
  glowFollowY: number;
  glowFollowRoll: number;
  /** The colours in force, and those of the cover. */
  palette: LyricPalette;
  coverPalette: CoverPalette;

  starRiver: THREE.Points<THREE.BufferGeometry, THREE.ShaderMaterial> | null;
  starRiverWidth: number;
  starRiverHeight: number;

  /** Keeps lyrics that are locked to the camera inside the picture. */
  lockFitScale: number;
  /** Coming frames in which they jump with the camera instead of easing after it. */
  snapCameraLockFrames: number;

  /** Lines from the line before to this one, -2..2; gives the direction in which they leave and enter. */
  transitionLineStep: number;
  currentDisplayKey: string;
  currentPayload: StageLyricPayload | null;
  /** Of the lyrics that the stage shows. */
  renderSignature?: string;
}

const DEFAULT_STAGE_LYRIC_PALETTE: LyricPalette = {
  primary: '#d6f8ff',
  secondary: '#9cffdf',
  highlight: '#eef7ff',
  shadow: 'rgba(2,8,12,0.42)',
  glow: 'rgba(143,233,255,0.34)',
};

/** What stands on the stage now. Only the line driver changes the current mesh. */
var stageLyrics: StageLyrics = {
  group: null,
  current: null,
  outgoing: [],
  currentIdx: -1,
  currentText: '',
  highBloom: 0,
  beatGlow: 0,
  glowFollowX: 0,
  glowFollowY: 0,
  glowFollowRoll: 0,
  palette: { ...DEFAULT_STAGE_LYRIC_PALETTE },
  coverPalette: { ...DEFAULT_STAGE_LYRIC_PALETTE },
  starRiver: null,
  starRiverWidth: 4.2,
  starRiverHeight: 0.58,
  lockFitScale: 1,
  snapCameraLockFrames: 0,
  transitionLineStep: 0,
  currentDisplayKey: '',
  currentPayload: null,
};

/** The light on the lyrics in loud passages, of the palette in force. */
var lyricSunColor = new THREE.Color('#ffe6a4');
/** Its brightest part. */
var lyricSunHotColor = new THREE.Color('#fff4cc');
