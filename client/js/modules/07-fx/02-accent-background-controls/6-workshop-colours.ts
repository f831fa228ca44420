// The six colour regions of the workshop wallpaper. Each follows the cover or is fixed; a named theme fixes them all.

interface SonicWorkshopColorControl {
  /**
   * Equal to the role except for `theme`, whose role is `primary`. The other five ids also name
   * the fields of a `SonicWorkshopTheme`.
   */
  id: 'theme' | 'base' | 'warm' | 'cool' | 'ripple' | 'peak';
  /** Which of the cover's colours it takes. */
  role: SonicWorkshopRole;
  /**
   * The setting that says whether the region is fixed. Just the value `custom` does; anything else
   * follows the cover.
   */
  modeKey: SonicWorkshopModeKey;
  /**
   * Holds the fixed colour, and keeps it while the region follows the cover.
   */
  colorKey: SonicWorkshopColorKey;
  picker: string;
  value: string;
  /**
   * The button that lights up while the region follows the cover.
   */
  button: string;
  /**
   * Stands in where a colour can't be normalized.
   */
  fallback: string;
  label: string;
}

type SonicWorkshopRole = 'primary' | 'base' | 'warm' | 'cool' | 'ripple' | 'peak';
type SonicWorkshopPart = 'Base' | 'Warm' | 'Cool' | 'Ripple' | 'Peak';
/**
 * The template spells out the five region keys, such as `sonicWorkshopWarmColorMode`; the theme
 * region's key doesn't fit the pattern and is listed by itself.
 */
type SonicWorkshopModeKey = 'sonicWorkshopColorMode' | `sonicWorkshop${SonicWorkshopPart}ColorMode`;
type SonicWorkshopColorKey = 'sonicWorkshopCustomColor' | `sonicWorkshop${SonicWorkshopPart}Color`;

interface SonicWorkshopTheme {
  label: string;
  /** Of the theme region. */
  color: string;
  /**
   * From here on the field names must stay equal to the region ids, because
   * `applySonicWorkshopTheme` looks the colours up by id.
   */
  base: string;
  warm: string;
  cool: string;
  ripple: string;
  peak: string;
}

/**
 * The theme region is written out because its keys and element ids don't follow the pattern that
 * `sonicWorkshopRegion` builds for the others.
 */
const SONIC_WORKSHOP_COLOR_CONTROLS: SonicWorkshopColorControl[] = [
  {
    id: 'theme',
    role: 'primary',
    modeKey: 'sonicWorkshopColorMode',
    colorKey: 'sonicWorkshopCustomColor',
    picker: 'sonic-workshop-cover-picker',
    value: 'sonic-workshop-theme-value',
    button: 'sonic-workshop-cover-btn',
    fallback: '#cb6c89',
    label: '主题基色',
  },
  sonicWorkshopRegion('base', 'Base', '#16060f', '地形底色'),
  sonicWorkshopRegion('warm', 'Warm', '#cb6c89', '暖色主体'),
  sonicWorkshopRegion('cool', 'Cool', '#99c4ff', '上层高光'),
  sonicWorkshopRegion('ripple', 'Ripple', '#f8d8ff', '波纹亮区'),
  sonicWorkshopRegion('peak', 'Peak', '#99c4ff', '峰值高光'),
];

/**
 * The keys are what the settings store, so renaming one calls for an alias below. The first colour
 * belongs to the theme region and needn't equal the warm one, as `ocean-deep` shows.
 */
const SONIC_WORKSHOP_THEMES: Record<string, SonicWorkshopTheme> = {
  'coral-mirage': sonicWorkshopTheme('珊瑚', '#cb6c89 #16060f #cb6c89 #99c4ff #f8d8ff #99c4ff'),
  'ocean-deep': sonicWorkshopTheme('深海', '#1b6fb8 #031025 #2e8ed4 #7fdcff #b7f5ff #80b8ff'),
  'arctic-aurora': sonicWorkshopTheme('冰蓝', '#79e1c4 #05161d #79e1c4 #99c4ff #e6fbff #b7e6ff'),
  'cyber-forest': sonicWorkshopTheme('翠绿', '#3fc78a #04150d #3fc78a #74f5ff #b9ffd8 #d1ffe9'),
  'minimal-monochrome': sonicWorkshopTheme('极简', '#d9dde3 #0b0c0e #d9dde3 #ffffff #ffffff #f2f5f8'),
  'neon-tokyo': sonicWorkshopTheme('霓虹', '#ff4fb8 #100018 #ff4fb8 #39d7ff #ffd6f2 #e8ff6e'),
  'golden-hour': sonicWorkshopTheme('金色', '#e8b44c #160d02 #e8b44c #89c8ff #fff0b8 #ffffff'),
  'ember-fire': sonicWorkshopTheme('热火', '#f27a28 #180603 #f27a28 #76c8ff #ffd2a1 #fff2cf'),
  'crimson-sunset': sonicWorkshopTheme('深红', '#d84252 #180307 #d84252 #8ec7ff #ffd5df #fff1f4'),
};

/** Names that settings and archives of earlier versions hold. */
const SONIC_WORKSHOP_THEME_ALIASES: Record<string, string> = {
  'minimal-mono': 'minimal-monochrome',
  'arctic-blue': 'arctic-aurora',
  'emerald-forest': 'cyber-forest',
  crimson: 'crimson-sunset',
  aurora: 'arctic-aurora',
  'violet-dream': 'neon-tokyo',
};

function sonicWorkshopRegion(
  id: Exclude<SonicWorkshopRole, 'primary'>,
  part: SonicWorkshopPart,
  fallback: string,
  label: string,
): SonicWorkshopColorControl {
  // The id and the part are the same word in two spellings: `warm` makes the element ids, `Warm`
  // the settings keys. A mismatched pair would compile and tie one region's controls to another's
  // colours.
  return {
    id,
    role: id,
    modeKey: `sonicWorkshop${part}ColorMode`,
    colorKey: `sonicWorkshop${part}Color`,
    picker: `sonic-workshop-${id}-picker`,
    value: `sonic-workshop-${id}-value`,
    button: `sonic-workshop-${id}-btn`,
    fallback,
    label,
  };
}

/** The colours of the theme, base, warm, cool, ripple and peak regions. */
function sonicWorkshopTheme(label: string, colors: string): SonicWorkshopTheme {
  // Split at single spaces and read by position: a doubled space would shift all the colours after
  // it.
  const [color, base, warm, cool, ripple, peak] = colors.split(' ');
  return { label, color, base, warm, cool, ripple, peak };
}

/** Finds a region by its record, or by any of its names and keys. */
function sonicWorkshopRegionControl(
  region: string | { id: string } | null | undefined,
): SonicWorkshopColorControl | undefined {
  // Without a region the name is undefined, which equals none of the strings below, so nothing is
  // found.
  const name = typeof region === 'string' ? region : region?.id;
  return SONIC_WORKSHOP_COLOR_CONTROLS.find(({ id, role, picker, colorKey, modeKey }) =>
    [id, role, picker, colorKey, modeKey].some(own => own === name),
  );
}

// ---- Themes ----

function normalizeSonicWorkshopTheme(name: unknown): string {
  const key = String(name ?? '');
  // Asks for own keys alone, so that a stored name like `constructor` doesn't find something
  // inherited. `aurora` becomes `arctic-aurora`; an unknown name falls through to the default
  // theme.
  const theme = Object.hasOwn(SONIC_WORKSHOP_THEME_ALIASES, key) ? SONIC_WORKSHOP_THEME_ALIASES[key] : key;
  return Object.hasOwn(SONIC_WORKSHOP_THEMES, theme) ? theme : fxDefaults.sonicWorkshopTheme || 'coral-mirage';
}

/** The theme whose range of hues holds the colour. */
function sonicWorkshopThemeForColor(hex: unknown): string {
  const { r, g, b } = sonicHexRgb(hex, '#cb6c89');
  const { h, s } = rgbToHsl(r, g, b);
  // Has to come first: a grey has no real hue, and its 0 would make it a red.
  if (s < 0.08) return 'minimal-monochrome';
  // Hues run from 0 to 1 and red lies at both ends, hence the two conditions. From here each line
  // relies on the ones before it having taken the lower hues. Pure blue, 240° or 0.667, passes the
  // 0.66 limit and gives `ocean-deep`.
  if (h < 0.035 || h >= 0.94) return 'crimson-sunset';
  if (h < 0.1) return 'coral-mirage';
  if (h < 0.14) return 'ember-fire';
  if (h < 0.18) return 'golden-hour';
  if (h < 0.42) return 'cyber-forest';
  if (h < 0.66) return 'arctic-aurora';
  return h < 0.74 ? 'ocean-deep' : 'neon-tokyo';
}

function currentSonicWorkshopTheme(): string {
  // The stored name counts just while the theme region is fixed. Otherwise the theme is worked out
  // anew from the cover's primary colour, and the stored name waits unused.
  if (fx.sonicWorkshopColorMode === 'custom') return normalizeSonicWorkshopTheme(fx.sonicWorkshopTheme);
  return sonicWorkshopThemeForColor(sonicWorkshopCoverHex('primary'));
}

// ---- The controls ----

/** The colour that a region shows now. */
function sonicWorkshopRegionHex(region: string | { id: string }): string {
  const control = sonicWorkshopRegionControl(region);
  if (!control) return '#cb6c89';
  const isCustom = fx[control.modeKey] === 'custom';
  // The stored colour is normalized on reading too, with the region's own fallback, so the result
  // can go straight to a picker.
  return normalizeHexColor(isCustom ? fx[control.colorKey] : sonicWorkshopCoverHex(control.role), control.fallback);
}

/** Shows the wallpaper preset's theme and colours in the console. */
function updateSonicWorkshopColorControls(): void {
  // Comes first because the theme and the colours below read the palette. It may start loading the
  // cover; when that is done, this function is called again.
  ensureSonicWorkshopCoverPaletteForUi();
  const theme = currentSonicWorkshopTheme();
  // The second choice covers a default theme that isn't in the table.
  const { label } = SONIC_WORKSHOP_THEMES[theme] ?? SONIC_WORKSHOP_THEMES['coral-mirage'];
  for (const control of SONIC_WORKSHOP_COLOR_CONTROLS) {
    const isCustom = fx[control.modeKey] === 'custom';
    const color = sonicWorkshopRegionHex(control);
    // The theme region's text also names the theme, even when that was just derived from the
    // cover.
    const text = `${isCustom ? '固定' : '封面'} ${color.toUpperCase()}${control.id === 'theme' ? ` / ${label}` : ''}`;
    showColorControl(control.picker, control.value, color, text);
    document.getElementById(control.button)?.classList.toggle('active', !isCustom);
  }
  const isThemed = fx.sonicWorkshopColorMode === 'custom';
  for (const button of document.querySelectorAll<HTMLElement>('[data-sonic-workshop-theme]')) {
    // Brought to the current name first, so a button that carries an old alias still lights up.
    const own = normalizeSonicWorkshopTheme(button.dataset.sonicWorkshopTheme);
    button.classList.toggle('active', isThemed && own === theme);
  }
}

/** Brings the controls, the wallpaper and the stored settings in line with changed colours. */
function pushSonicWorkshopColorChange(reason: FxSaveReason = 'sonicWorkshopRegionColors'): void {
  updateSonicWorkshopColorControls();
  VorlaneSonicWorkshop?.pushProperties?.(true);
  syncFxUniforms();
  saveLyricLayout({ user: true, reason });
}

/** "custom" shows the colour that was fixed last, anything else the cover's. */
function setSonicWorkshopRegionColorMode(region: string | { id: string }, mode: unknown, silent?: boolean): void {
  const control = sonicWorkshopRegionControl(region);
  if (!control) return;
  // The colour itself isn't touched, which is what lets it come back when the region is fixed
  // again.
  fx[control.modeKey] = mode === 'custom' ? 'custom' : 'cover';
  pushSonicWorkshopColorChange(control.id === 'theme' ? 'sonicWorkshopColorMode' : control.colorKey);
  if (!silent) showToast(`声廓流光·WE ${control.label}: ${mode === 'custom' ? '固定颜色' : '封面取色'}`);
}

function setSonicWorkshopTheme(name: unknown, silent?: boolean): void {
  // After this the name can be looked up in the table; unknown ones have become the default.
  const theme = normalizeSonicWorkshopTheme(name);
  applySonicWorkshopTheme(theme, SONIC_WORKSHOP_THEMES[theme].color);
  if (!silent) showToast(`声廓流光·WE: ${SONIC_WORKSHOP_THEMES[theme].label}`);
}

/** Fixes the colour of the theme region, and the others by the theme that goes with it. */
function setSonicWorkshopThemeFromPicker(color: unknown, silent?: boolean): void {
  const chosen = normalizeHexColor(color, '#cb6c89');
  // The chosen colour stays exact, and the other five come from the theme for its hue: `#0000ff`
  // keeps itself in the theme region and brings `ocean-deep`'s base `#031025` and the rest.
  applySonicWorkshopTheme(sonicWorkshopThemeForColor(chosen), chosen);
  if (!silent) showToast(`声廓流光·WE 主题基色: ${chosen.toUpperCase()}`);
}

function applySonicWorkshopTheme(theme: string, color: string): void {
  fx.sonicWorkshopTheme = theme as FxSettings['sonicWorkshopTheme'];
  for (const { id, modeKey, colorKey } of SONIC_WORKSHOP_COLOR_CONTROLS) {
    // All six regions become fixed, so colours chosen for single regions before are overwritten.
    fx[modeKey] = 'custom';
    fx[colorKey] = id === 'theme' ? color : SONIC_WORKSHOP_THEMES[theme][id];
  }
  // Once, after the loop: the wallpaper and the saved settings get the six colours together, not a
  // half-changed set.
  pushSonicWorkshopColorChange();
}

function setSonicWorkshopRegionColorFromPicker(
  region: string | { id: string },
  color: unknown,
  silent?: boolean,
): void {
  const control = sonicWorkshopRegionControl(region);
  if (!control) return;
  // Goes its own way because it changes the other regions and the stored theme as well. For the
  // rest, just the region's own mode and colour change, and the theme's name stays.
  if (control.id === 'theme') {
    setSonicWorkshopThemeFromPicker(color, silent);
    return;
  }
  const chosen = normalizeHexColor(color, control.fallback);
  fx[control.modeKey] = 'custom';
  fx[control.colorKey] = chosen;
  pushSonicWorkshopColorChange(control.colorKey);
  if (!silent) showToast(`声廓流光·WE ${control.label}: ${chosen.toUpperCase()}`);
}
