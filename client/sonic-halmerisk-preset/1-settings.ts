// The sound terrain, preset 7: a field of columns under the lyrics that rises with the bands of the music. Here are its
// measures and what it reads from the visual settings, which may lack some when they come from an older archive.

const TERRAIN_RIPPLE_MAX = 10;
/** Seconds on the terrain's clock, as the next one. */
const RIPPLE_LIFETIME = 4.8;
const RIPPLE_SOFT_FADE_START = 2.1;
const METEOR_MAX = 20;
const TRAIL_MAX = 200;
const DEFAULT_FLOATING_BLOCK_COUNT = 80;

/** Side of the field, in its own units. */
const TERRAIN_BASE_SIZE = 168;
/** Of a column's drawn faces. */
const COLUMN_VERTICES = 18;
/** Columns a side. */
const TERRAIN_MIN_GRID_SIZE = 96;
const TERRAIN_MAX_GRID_SIZE = 224;
const QUALITY_GRID_CAP: Record<string, number> = { eco: 112, balanced: 160, high: 192, ultra: TERRAIN_MAX_GRID_SIZE };

/** How strongly each band answers, from the lowest. */
const GROUND_BAND_KEYS = [
  'sonicGroundSubBass',
  'sonicGroundBass',
  'sonicGroundLowMid',
  'sonicGroundMid',
  'sonicGroundHighMid',
  'sonicGroundPresence',
  'sonicGroundBrilliance',
  'sonicGroundAir',
] as const;

/** The sliders of 0..100, with what counts where a record has none. */
const GROUND_LEVEL_FALLBACKS = {
  sonicGroundAmplitude: 50,
  sonicGroundMotionSpeed: 50,
  sonicGroundDensity: 46,
  sonicGroundRange: 82,
  sonicGroundLower: 68,
  sonicGroundDepth: 62,
  sonicGroundAutoRotate: 50,
  sonicGroundGlow: 68,
  sonicGroundSubBass: 90,
  sonicGroundBass: 92,
  sonicGroundLowMid: 50,
  sonicGroundMid: 50,
  sonicGroundHighMid: 50,
  sonicGroundPresence: 50,
  sonicGroundBrilliance: 50,
  sonicGroundAir: 48,
  sonicGroundFloatingIntensity: 55,
  sonicGroundFloatingMinSize: 9,
  sonicGroundFloatingMaxSize: 26,
  sonicGroundFloatingSpeed: 77,
  sonicGroundFloatingCount: DEFAULT_FLOATING_BLOCK_COUNT,
};

const GROUND_COLOR_FALLBACKS = {
  sonicGroundBaseColor: '#05070c',
  sonicGroundCoolColor: '#0066ff',
  sonicGroundWarmColor: '#ff3c19',
  sonicGroundAccentColor: '#33e6ff',
  visualTintColor: '#62d6ff',
};

type TerrainSettings = Partial<FxSettings>;

interface TerrainGrid {
  /** Columns a side. */
  gridSize: number;
  /** From column to column. */
  spacing: number;
  columnWidth: number;
  floatingCount: number;
}

/** A slider of the terrain, 0 to 100. */
function groundLevel(settings: TerrainSettings, key: keyof typeof GROUND_LEVEL_FALLBACKS): number {
  const fallback = GROUND_LEVEL_FALLBACKS[key];
  return clampRange(finiteOr(Number(settings[key] ?? fallback), fallback), 0, 100);
}

function groundColor(settings: TerrainSettings, key: keyof typeof GROUND_COLOR_FALLBACKS): string {
  const color = String(settings[key] ?? '').trim();
  return /^#[0-9a-f]{6}$/i.test(color) ? color : GROUND_COLOR_FALLBACKS[key];
}

function deriveTerrainGridSettings(settings: TerrainSettings): TerrainGrid {
  const wanted = TERRAIN_MIN_GRID_SIZE + (128 * groundLevel(settings, 'sonicGroundDensity')) / 100;
  const cap = QUALITY_GRID_CAP[settings.performanceQuality ?? ''] ?? QUALITY_GRID_CAP.balanced;
  const gridSize = clampRange(4 * Math.round(wanted / 4), TERRAIN_MIN_GRID_SIZE, cap);
  const spacing = TERRAIN_BASE_SIZE / gridSize;
  return {
    gridSize,
    spacing,
    columnWidth: (spacing * 0.9) / 1.05,
    floatingCount: Math.round(groundLevel(settings, 'sonicGroundFloatingCount')),
  };
}
