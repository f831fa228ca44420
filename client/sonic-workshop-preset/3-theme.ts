// The wallpaper's colours. It has six regions, each of which follows the cover or keeps the colour that the user chose;
// the theme is made from them anew for every message.

const WORKSHOP_THEME_COLORS: Record<string, string> = {
  nocturnal: '#7d3fff',
  'ocean-deep': '#1b6fb8',
  'arctic-aurora': '#79e1c4',
  'cyber-forest': '#3fc78a',
  'golden-hour': '#e8b44c',
  'ember-fire': '#f27a28',
  'crimson-sunset': '#d84252',
  'coral-mirage': '#cb6c89',
  'neon-tokyo': '#ff4fb8',
  'minimal-monochrome': '#d9dde3',
};

/** The cover colours that suit a region, the best first, and its colour without a cover. */
const WORKSHOP_COVER_ROLES: Record<SonicWorkshopRole, [fallback: string, ...fields: (keyof CoverPalette)[]]> = {
  primary: ['#cb6c89', 'rawAreaPrimary', 'rawPrimary', 'primary', 'highlight', 'secondary'],
  base: ['#16060f', 'rawAreaBase', 'rawDark', 'rawAverage', 'secondary', 'rawAreaPrimary', 'rawPrimary', 'primary'],
  warm: ['#cb6c89', 'rawAreaWarm', 'rawAreaPrimary', 'rawWarm', 'rawPrimary', 'secondary', 'primary', 'highlight'],
  cool: [
    '#99c4ff',
    'rawAreaCool',
    'rawAreaLight',
    'rawCool',
    'rawLight',
    'highlight',
    'rawAreaPrimary',
    'rawPrimary',
    'primary',
  ],
  ripple: [
    '#f8d8ff',
    'rawAreaLight',
    'rawAreaAccent',
    'rawLight',
    'rawAccent',
    'rawAreaCool',
    'rawCool',
    'highlight',
    'primary',
  ],
  peak: [
    '#99c4ff',
    'rawAreaAccent',
    'rawAreaCool',
    'rawAreaLight',
    'rawCool',
    'rawAccent',
    'rawLight',
    'highlight',
    'primary',
  ],
};

/**
 * A missing region is derived from the others in `workshopCustomThemeForRegions`.
 */
type WorkshopRegions = Partial<Record<SonicWorkshopRole, string>>;

// ---- Regions ----

/** The name of one of the ten themes, from any name. */
function normalizeWorkshopTheme(name: unknown): string {
  const text = String(name ?? '');
  // `hasOwn` keeps names that every object inherits, such as "constructor", from passing as an
  // alias or a theme. An alias is followed once, and its target is checked like any other name.
  const theme = Object.hasOwn(SONIC_WORKSHOP_THEME_ALIASES, text) ? SONIC_WORKSHOP_THEME_ALIASES[text] : text;
  return Object.hasOwn(WORKSHOP_THEME_COLORS, theme) ? theme : 'coral-mirage';
}

function workshopThemeColor(name: unknown): string {
  return WORKSHOP_THEME_COLORS[normalizeWorkshopTheme(name)];
}

/** What a palette has for a region, as `read` makes it a hex colour. An unknown role counts as "primary". */
function workshopCoverHex(
  role: string = 'primary',
  palette: Partial<CoverPalette> = workshopPalette(),
  read = cssColorToHex,
): string {
  const isRole = Object.hasOwn(WORKSHOP_COVER_ROLES, role);
  const [fallback, ...fields] = WORKSHOP_COVER_ROLES[isRole ? (role as SonicWorkshopRole) : 'primary'];
  // The first field with a value decides: if `read` can't make a colour of it, the fallback is
  // used and later fields aren't tried. A palette with nothing but `highlight` gives "cool" that
  // colour, but "base" doesn't list the field and gets '#16060f'.
  return read(palette[fields.find(field => palette[field]) ?? 'primary'], fallback);
}

/**
 * The cover's own palette goes before the general one; the empty object lets each role end at its
 * fallback.
 */
function workshopPalette(): Partial<CoverPalette> {
  return stageLyrics.coverPalette || stageLyrics.palette || {};
}

function workshopRegionHex(
  settings: Partial<FxSettings>,
  role: SonicWorkshopRole,
  colorKey: SonicWorkshopColorKey,
  modeKey: SonicWorkshopModeKey,
  fallback: string,
): string {
  const otherwise = normalizeHex(fallback, '#cb6c89');
  // Any mode but 'custom', even a missing one, follows the cover, and `fallback` then has no
  // effect. It only stands in for a custom colour that can't be read.
  return settings[modeKey] === 'custom' ? cssColorToHex(settings[colorKey], otherwise) : workshopCoverHex(role);
}

function workshopRegionsFromFx(settings: Partial<FxSettings>): Record<SonicWorkshopRole, string> {
  // The setting names are put together from `part`, so it must match their spelling, capital
  // included.
  const region = (role: SonicWorkshopRole, part: SonicWorkshopPart, fallback: string) =>
    workshopRegionHex(settings, role, `sonicWorkshop${part}Color`, `sonicWorkshop${part}ColorMode`, fallback);
  const themed = workshopThemeColor(settings.sonicWorkshopTheme);
  // Worked out before the others because base and warm fall back on it. It has its own call since
  // its setting names don't follow the pattern of `region`.
  const primary = workshopRegionHex(settings, 'primary', 'sonicWorkshopCustomColor', 'sonicWorkshopColorMode', themed);
  return {
    primary,
    base: region('base', 'Base', mixHex('#000000', primary, 0.12)),
    warm: region('warm', 'Warm', primary),
    cool: region('cool', 'Cool', '#99c4ff'),
    ripple: region('ripple', 'Ripple', '#f8d8ff'),
    peak: region('peak', 'Peak', '#99c4ff'),
  };
}

// ---- The theme ----

/** Brightness and saturation, 0..1. */
function workshopHexInfo(hex: unknown): { luma: number; chroma: number } {
  const rgb = hexToRgb(normalizeHex(hex, '#cb6c89'));
  return { luma: colorLuma(rgb) / 255, chroma: rgbToHsl(rgb.r, rgb.g, rgb.b).s };
}

/** Regions may be missing; more colourful ones glow more. */
function workshopCustomThemeForRegions(regions: WorkshopRegions = {}): WorkshopCustomTheme {
  // Each colour is normalized before it's mixed or measured, and the order matters: base and warm
  // lean on primary, peak on cool, ripple on peak and then cool.
  const primary = normalizeHex(regions.primary, '#cb6c89');
  const base = normalizeHex(regions.base || mixHex('#000000', primary, 0.16), '#16060f');
  const warm = normalizeHex(regions.warm, primary);
  const cool = normalizeHex(regions.cool, '#99c4ff');
  // Only a missing ripple passes on to peak or cool. One that is there but malformed becomes
  // '#f8d8ff' instead.
  const ripple = normalizeHex(regions.ripple || regions.peak || cool, '#f8d8ff');
  const peak = normalizeHex(regions.peak || cool, '#99c4ff');

  const { luma, chroma } = workshopHexInfo(primary);
  const highlights = Math.max(workshopHexInfo(cool).chroma, workshopHexInfo(peak).chroma);
  // Starts at the lower limit and only adds. With chroma 0.5, highlights 1 and luma 0.58 it's 0.62
  // + 0.05 + 0.08 + 0.012 = 0.762. Brightness counts only above 0.38.
  const glow = 0.62 + 0.1 * chroma + 0.08 * highlights + 0.06 * Math.max(0, luma - 0.38);
  // The two edges are their cores darkened towards black, to 48 % for cool and 56 % for warm, so
  // they follow any change of the region. `toFixed` gives text, hence the `Number` around it.
  return {
    name: 'Vorlane Region Palette',
    id: 'vorlane-custom',
    __primaryColor: primary,
    uGlowIntensity: Number(clampRange(glow, 0.62, 0.96).toFixed(3)),
    uBaseColor1: mixHex('#000000', base, 0.2),
    uBaseColor2: mixHex(base, primary, 0.22),
    uCoolCore: cool,
    uCoolEdge: mixHex('#000000', cool, 0.48),
    uWarmCore: warm,
    uWarmEdge: mixHex('#000000', warm, 0.56),
    uRippleColor: ripple,
    uPeakColor: peak,
  };
}
