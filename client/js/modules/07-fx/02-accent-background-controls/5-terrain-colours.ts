// The four ground colours of the sound terrain. They follow the cover together; choosing one fixes all four.

type SonicGroundColorKey =
  'sonicGroundBaseColor' | 'sonicGroundCoolColor' | 'sonicGroundWarmColor' | 'sonicGroundAccentColor';

interface SonicGroundColorControl {
  key: SonicGroundColorKey;
  /** Element ids. */
  picker: string;
  /**
   * The element that shows the colour as text.
   */
  value: string;
  label: string;
}

/**
 * The order counts for nothing; entries are found by key or picker id. The helper can be called
 * above its declaration because function declarations are hoisted.
 */
const SONIC_GROUND_COLOR_CONTROLS = [
  sonicGroundControl('base', 'sonicGroundBaseColor', '地形暗部'),
  sonicGroundControl('cool', 'sonicGroundCoolColor', '冷色峰值'),
  sonicGroundControl('warm', 'sonicGroundWarmColor', '暖色峰值'),
  sonicGroundControl('accent', 'sonicGroundAccentColor', '涟漪高光'),
];

function sonicGroundControl(name: string, key: SonicGroundColorKey, label: string): SonicGroundColorControl {
  // For `base` the ids are `sonic-ground-base-picker` and `sonic-ground-base-value`, which must
  // match the page's elements.
  return { key, picker: `sonic-ground-${name}-picker`, value: `sonic-ground-${name}-value`, label };
}

// ---- Colours as the two sound presets read them ----

function sonicHexRgb(hex: unknown, fallback = '#ffffff'): { r: number; g: number; b: number } {
  // The fallback serves twice: for a missing or empty value, and as the normalizer's own way out.
  return hexToRgb(normalizeHexColor(hex || fallback, fallback));
}

/** A palette's colour as it is, from either notation. */
function sonicRawPaletteHex(value: unknown, fallback = '#ffffff'): string {
  const text = String(value ?? '').trim();
  const otherwise = normalizeHexColor(fallback, '#ffffff');
  // Takes the first three numbers and leaves out the alpha: `rgba(12, 34, 56, 0.5)` gives 12, 34
  // and 56. Commas or spaces may part them.
  const rgb = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)/i.exec(text)?.slice(1).map(Number);
  // A part such as `1.2.3` passes the pattern but becomes NaN; like any text that isn't rgb, it
  // then goes to the hex normalizer with the fallback.
  return rgb?.every(Number.isFinite) ? rgbToHexColor(rgb[0], rgb[1], rgb[2]) : normalizeHexColor(text, otherwise);
}

// ---- The controls ----

function findSonicGroundColor(keyOrPicker: unknown): SonicGroundColorControl | undefined {
  return SONIC_GROUND_COLOR_CONTROLS.find(({ key, picker }) => key === keyOrPicker || picker === keyOrPicker);
}

/** The ground colours that the cover gives. */
function sonicGroundCoverPreviewColors(): Record<SonicGroundColorKey, string> {
  const palette: Partial<LyricPalette> = stageLyrics.coverPalette || stageLyrics.palette || {};
  const { primary, secondary, highlight } = palette;
  // The three picks try the same palette colours in a different order. A full palette thus gives
  // each its own source, while a palette with a single colour feeds them all, and an empty one
  // leaves the fixed fallbacks.
  const main = lyricPaletteColorToHex(primary || secondary || highlight, '#33e6ff', 0.42);
  return {
    sonicGroundBaseColor: mixHex('#05070c', main, 0.12),
    sonicGroundCoolColor: main,
    sonicGroundWarmColor: lyricPaletteColorToHex(highlight || primary || secondary, '#ffd070', 0.48),
    sonicGroundAccentColor: lyricPaletteColorToHex(secondary || primary || highlight, '#7fd8ff', 0.4),
  };
}

function updateSonicGroundColorControls(): void {
  const isCustom = fx.sonicGroundColorMode === 'custom';
  const cover = sonicGroundCoverPreviewColors();
  for (const { key, picker, value } of SONIC_GROUND_COLOR_CONTROLS) {
    // The stored colours are ignored while the cover is followed, even though they are still
    // there.
    const color = isCustom ? normalizeHexColor(fx[key], fxDefaults[key] || '#33e6ff') : cover[key];
    showColorControl(picker, value, color, `${isCustom ? '' : '封面 '}${color.toUpperCase()}`);
  }
}

/** Fixes one ground colour, and with it the others at what was last chosen for them. */
function setSonicGroundColor(key: string, color: unknown, silent?: boolean): void {
  const control = findSonicGroundColor(key);
  if (!control) return;
  const chosen = normalizeHexColor(color, fxDefaults[control.key] || '#33e6ff');
  // The mode is shared, so the other three stop following the cover too and show their stored
  // values. Straight after a reset those are the defaults, not the colours that the cover gave a
  // moment ago.
  fx.sonicGroundColorMode = 'custom';
  fx[control.key] = chosen;
  saveSonicGroundColors(control.key, !silent && `${control.label}: ${chosen.toUpperCase()}`);
}

function setSonicGroundColorFromPicker(pickerId: string, color: unknown, silent?: boolean): void {
  // Takes picker ids alone, whereas `findSonicGroundColor` would accept a settings key as well.
  const control = SONIC_GROUND_COLOR_CONTROLS.find(({ picker }) => picker === pickerId);
  if (control) setSonicGroundColor(control.key, color, silent);
}

/** Lets all four follow the cover again. */
function resetSonicGroundColor(key: string): void {
  // The key merely has to be a known one; whichever it is, all four are reset.
  if (!findSonicGroundColor(key)) return;
  fx.sonicGroundColorMode = 'cover';
  for (const control of SONIC_GROUND_COLOR_CONTROLS) {
    // Overwrites earlier choices, so fixing one colour later starts the others from the defaults.
    fx[control.key] = normalizeHexColor(fxDefaults[control.key], '#33e6ff');
  }
  saveSonicGroundColors('sonicGroundColorAuto', '声廓流光颜色: 封面取色');
}

function saveSonicGroundColors(reason: FxSaveReason, notice?: string | false): void {
  // The controls read their colours from `fx`, so callers change it before they call this.
  updateSonicGroundColorControls();
  syncFxUniforms();
  saveLyricLayout({ user: true, reason });
  if (notice) showToast(notice);
}
