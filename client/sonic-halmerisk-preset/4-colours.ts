// The sound terrain's colours: the cover's as the lyrics have them, or four that the user chose.

interface GroundTheme {
  /** Columns in the dark, and their lit heads. */
  base1: THREE.Color;
  base2: THREE.Color;
  /** What high columns shine in, outside and in the middle. */
  coolCore: THREE.Color;
  /**
   * Not chosen by anyone: both edges are mixed from their core and base1 once those are known.
   */
  coolEdge: THREE.Color;
  warmCore: THREE.Color;
  warmEdge: THREE.Color;
  ripple: THREE.Color;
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

/**
 * These objects are filled in place, so whoever keeps a reference sees the next theme in it, and
 * whoever alters one spoils the stored result until a source changes.
 */
var groundTheme: GroundTheme = {
  base1: new THREE.Color(),
  base2: new THREE.Color(),
  coolCore: new THREE.Color(),
  coolEdge: new THREE.Color(),
  warmCore: new THREE.Color(),
  warmEdge: new THREE.Color(),
  ripple: new THREE.Color(),
};
/** What `groundTheme` was made from: reading colours takes time, and they seldom change. */
var groundThemeSources: unknown[] = [];

function currentGroundTheme(settings: TerrainSettings): GroundTheme {
  const palette = stageLyrics.coverPalette || stageLyrics.palette;
  let changed = false;
  let i = 0;
  // noteValue has to stand before the ||. The other way round, the first change would skip the
  // remaining calls and leave old values noted, which would then count as changes on later calls.
  // The index runs on into the palette's loop, so each source keeps a slot of its own.
  for (const key of GROUND_THEME_SETTINGS) changed = noteValue(groundThemeSources, i++, settings[key]) || changed;
  for (const key of GROUND_PALETTE_COLORS) changed = noteValue(groundThemeSources, i++, palette?.[key]) || changed;
  if (!changed) return groundTheme;

  if (settings.sonicGroundColorMode === 'custom') sonicCustomGroundTheme(settings, groundTheme);
  else sonicCoverGroundTheme(settings, palette, groundTheme);
  // Both edges read a core and base1, so they have to follow whichever function filled these: 34%
  // of the way to the dark base for the cool one, 26% for the warm one.
  groundTheme.coolEdge.lerpColors(groundTheme.coolCore, groundTheme.base1, 0.34);
  groundTheme.warmEdge.lerpColors(groundTheme.warmCore, groundTheme.base1, 0.26);
  return groundTheme;
}

/** Keeps the value in its place among the noted ones. Returns whether it's another than before. */
function noteValue(noted: unknown[], index: number, value: unknown): boolean {
  // The length check makes a first undefined count as new. Without it, an absent setting would
  // equal the empty slot.
  if (index < noted.length && noted[index] === value) return false;
  noted[index] = value;
  return true;
}

/**
 * Works without a palette too: each of the three colours has its own fallback, the primary one
 * taken from the tint setting.
 */
function sonicCoverGroundTheme(
  settings: TerrainSettings,
  palette: Partial<LyricPalette> | null | undefined,
  out: GroundTheme,
): void {
  const primary = new THREE.Color(sonicPaletteHex(palette?.primary, groundColor(settings, 'visualTintColor'), 0.42));
  const secondary = new THREE.Color(sonicPaletteHex(palette?.secondary, '#0066ff', 0.42));
  const highlight = new THREE.Color(sonicPaletteHex(palette?.highlight, '#33e6ff', 0.42));
  // Only 16% of the primary colour is left in the dark base. base2 starts from this result, so the
  // order matters.
  out.base1.lerpColors(primary, new THREE.Color('#05070c'), 0.84);
  out.base2.lerpColors(out.base1, highlight, 0.14);
  out.coolCore.lerpColors(primary, GROUND_WHITE, 0.08);
  out.warmCore.lerpColors(secondary, new THREE.Color('#ffb15a'), 0.18);
  out.ripple.lerpColors(highlight, GROUND_WHITE, 0.1);
}

function sonicCustomGroundTheme(settings: TerrainSettings, out: GroundTheme): void {
  const tint = new THREE.Color(settings.visualTintColor || '#62d6ff');
  const isTinted = settings.visualTintMode === 'custom';
  out.base1.set(groundColor(settings, 'sonicGroundBaseColor'));
  out.base2.lerpColors(out.base1, GROUND_WHITE, 0.12);
  // A weight of 0 leaves the chosen colour as it is, so the tint counts only in its custom mode,
  // and then just slightly.
  out.coolCore.set(groundColor(settings, 'sonicGroundCoolColor')).lerp(tint, isTinted ? 0.08 : 0);
  out.warmCore.set(groundColor(settings, 'sonicGroundWarmColor')).lerp(tint, isTinted ? 0.05 : 0);
  out.ripple.set(groundColor(settings, 'sonicGroundAccentColor'));
}
