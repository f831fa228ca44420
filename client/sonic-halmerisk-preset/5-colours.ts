// The sound terrain's colours: the cover's as the lyrics have them, or four that the user chose.

interface GroundColors {
  /** Columns in the dark, and their lit heads. */
  base1: THREE.Color;
  base2: THREE.Color;
  /** What high columns shine in, outside and in the middle. */
  coolCore: THREE.Color;
  warmCore: THREE.Color;
  ripple: THREE.Color;
}

interface GroundTheme extends GroundColors {
  coolEdge: THREE.Color;
  warmEdge: THREE.Color;
}

const GROUND_THEME_SETTINGS = [
  'sonicGroundColorMode',
  'sonicGroundBaseColor',
  'sonicGroundCoolColor',
  'sonicGroundWarmColor',
  'sonicGroundAccentColor',
  'visualTintColor',
  'visualTintMode',
] as const;
const GROUND_PALETTE_COLORS = ['primary', 'secondary', 'highlight'] as const;

const GROUND_WHITE = new THREE.Color('#ffffff');

var groundTheme: GroundTheme;
/** What `groundTheme` was made from: reading colours takes time, and they seldom change. */
var groundThemeSources: unknown[] = [];

function currentGroundTheme(settings: TerrainSettings): GroundTheme {
  const palette = stageLyrics.coverPalette || stageLyrics.palette;
  let changed = false;
  let i = 0;
  for (const key of GROUND_THEME_SETTINGS) changed = noteValue(groundThemeSources, i++, settings[key]) || changed;
  for (const key of GROUND_PALETTE_COLORS) changed = noteValue(groundThemeSources, i++, palette?.[key]) || changed;
  if (!changed) return groundTheme;

  const isCustom = settings.sonicGroundColorMode === 'custom';
  const colors = isCustom ? sonicCustomGroundTheme(settings) : sonicCoverGroundTheme(settings);
  groundTheme = {
    ...colors,
    coolEdge: colors.coolCore.clone().lerp(colors.base1, 0.34),
    warmEdge: colors.warmCore.clone().lerp(colors.base1, 0.26),
  };
  return groundTheme;
}

/** Keeps the value in its place among the noted ones. Returns whether it's another than before. */
function noteValue(noted: unknown[], index: number, value: unknown): boolean {
  if (index < noted.length && noted[index] === value) return false;
  noted[index] = value;
  return true;
}

function sonicCoverGroundTheme(settings: TerrainSettings): GroundColors {
  const palette: Partial<LyricPalette> = stageLyrics.coverPalette || stageLyrics.palette || {};
  const primary = new THREE.Color(
    lyricPaletteColorToHex(palette.primary, groundColor(settings, 'visualTintColor'), 0.42),
  );
  const secondary = new THREE.Color(lyricPaletteColorToHex(palette.secondary, '#0066ff', 0.42));
  const highlight = new THREE.Color(lyricPaletteColorToHex(palette.highlight, '#33e6ff', 0.42));
  const base1 = primary.clone().lerp(new THREE.Color('#05070c'), 0.84);
  return {
    base1,
    base2: base1.clone().lerp(highlight, 0.14),
    coolCore: primary.lerp(GROUND_WHITE, 0.08),
    warmCore: secondary.lerp(new THREE.Color('#ffb15a'), 0.18),
    ripple: highlight.lerp(GROUND_WHITE, 0.1),
  };
}

function sonicCustomGroundTheme(settings: TerrainSettings): GroundColors {
  const tint = new THREE.Color(settings.visualTintColor || '#62d6ff');
  const isTinted = settings.visualTintMode === 'custom';
  const base1 = new THREE.Color(groundColor(settings, 'sonicGroundBaseColor'));
  return {
    base1,
    base2: base1.clone().lerp(GROUND_WHITE, 0.12),
    coolCore: new THREE.Color(groundColor(settings, 'sonicGroundCoolColor')).lerp(tint, isTinted ? 0.08 : 0),
    warmCore: new THREE.Color(groundColor(settings, 'sonicGroundWarmColor')).lerp(tint, isTinted ? 0.05 : 0),
    ripple: new THREE.Color(groundColor(settings, 'sonicGroundAccentColor')),
  };
}
