// The colours that the user gives the interface: highlight, home screen, icons, and the tint of the particle field.
// Each becomes custom properties of the root element, from which the style sheets take it.

function defaultUiAccentColor(): string {
  return normalizeHexColor(fxDefaults.uiAccentColor, '#ffffff');
}

/** A colour as the `-rgb` properties write it, for use in rgba(). */
function cssRgbChannels(color: string): string {
  // Relies on hexToRgb giving nothing but the three channels, in the order red, green, blue: 255,
  // 128 and 0 become `255,128,0`.
  return Object.values(hexToRgb(color)).join(',');
}

/** Shows a colour on the row `name`: in its input and, unless the row says something else, as its text. */
function showColorRow(name: string, color: string, text = color.toUpperCase()): void {
  // The name `home-accent` leads to the elements `home-accent-picker` and `home-accent-value`.
  showColorControl(`${name}-picker`, `${name}-value`, color, text);
}

function showColorControl(pickerId: string, valueId: string, color: string, text: string): void {
  const picker = document.getElementById(pickerId) as HTMLInputElement | null;
  // A colour input takes only the form `#rrggbb` and turns anything else into black, so callers
  // pass normalized colours.
  if (picker) picker.value = color;
  const value = document.getElementById(valueId);
  if (value) value.textContent = text;
}

/**
 * The notice may be `false`, which is what `!silent && ...` yields during a drag: the colour is
 * saved, but no toast appears.
 */
function saveInterfaceColor(reason: FxSaveReason, notice?: string | false): void {
  saveLyricLayout({ user: true, reason });
  if (notice) showToast(notice);
}

// ---- Highlight ----

function uiAccentColorNow(): string {
  // The default stands in for an empty setting and is also handed over as the fallback for
  // normalizing.
  return normalizeHexColor(fx.uiAccentColor || defaultUiAccentColor(), defaultUiAccentColor());
}

function applyUiAccentColor(): void {
  const color = uiAccentColorNow();
  const rgb = cssRgbChannels(color);
  // The border and the focus shadow are built from the same channels, since a hex colour can't be
  // given an opacity inside rgba(). The four shadows are joined with commas into one list, the
  // form that a shadow property expects.
  setStyleProperties(document.documentElement, {
    '--fc-accent': color,
    '--fc-accent-hov': color,
    '--fc-accent-rgb': rgb,
    '--glass-border': `rgba(${rgb},.30)`,
    '--glass-shadow-focus': [
      '0 24px 72px rgba(0,0,0,.34)',
      `0 0 0 1px rgba(${rgb},.13)`,
      `0 0 42px rgba(${rgb},.075)`,
      'inset 0 1px 0 rgba(255,255,255,.20)',
    ].join(','),
  });
}

function updateUiAccentControls(): void {
  // Only reads the setting and saves nothing, so it can be run whenever the page has to catch up
  // with `fx`.
  applyUiAccentColor();
  showColorRow('ui-accent', uiAccentColorNow());
}

function setUiAccentColor(color: unknown, silent?: boolean): void {
  // Stored first, because everything below reads the colour from `fx` and not from the argument.
  fx.uiAccentColor = normalizeHexColor(color || defaultUiAccentColor(), defaultUiAccentColor());
  updateUiAccentControls();
  // Comes after the new properties are on the root element. The shelf may not exist yet, hence the
  // optional calls.
  shelfManager?.refreshTheme?.();
  saveInterfaceColor('uiAccentColor', !silent && `界面高亮: ${fx.uiAccentColor.toUpperCase()}`);
}

function resetUiAccentColor(): void {
  // Goes the same way as a choice by the user, so the reset is saved and announced too.
  setUiAccentColor(defaultUiAccentColor());
}

// ---- Home screen ----

function homeAccentColorNow(): string {
  return normalizeHexColor(fx.homeAccentColor || '#00f5d4');
}

function applyHomeAccentColor(): void {
  const color = homeAccentColorNow();
  setStyleProperties(document.documentElement, { '--home-accent': color, '--home-accent-rgb': cssRgbChannels(color) });
}

function updateHomeAccentControls(): void {
  applyHomeAccentColor();
  showColorRow('home-accent', homeAccentColorNow());
}

function setHomeAccentColor(color: unknown, silent?: boolean): void {
  // An empty colour becomes the same value that homeAccentColorNow falls back on, so the stored
  // and the shown colour agree.
  fx.homeAccentColor = normalizeHexColor(color || '#00f5d4');
  updateHomeAccentControls();
  saveInterfaceColor('homeAccentColor', !silent && `Home 填充: ${fx.homeAccentColor.toUpperCase()}`);
}

function resetHomeAccentColor(): void {
  setHomeAccentColor(fxDefaults.homeAccentColor);
}

// ---- Icons ----

function homeIconColorNow(): string {
  // Three steps: the user's colour, the default of the settings, then the literal as the fallback
  // for normalizing.
  return normalizeHexColor(fx.homeIconColor || fxDefaults.homeIconColor, '#f4d28a');
}

function visualIconColorNow(): string {
  return normalizeHexColor(fx.visualIconColor || fxDefaults.visualIconColor, '#7fd8ff');
}

function applyIconAccentColors(): void {
  const home = homeIconColorNow();
  const visual = visualIconColorNow();
  // Both icon colours are written together, whichever was changed; setStyleProperties skips the
  // one that's still the same.
  setStyleProperties(document.documentElement, {
    '--home-icon-color': home,
    '--home-icon-rgb': cssRgbChannels(home),
    '--visual-icon-color': visual,
    '--visual-icon-rgb': cssRgbChannels(visual),
  });
}

function updateIconAccentControls(): void {
  applyIconAccentColors();
  showColorRow('home-icon', homeIconColorNow());
  showColorRow('visual-icon', visualIconColorNow());
}

function setHomeIconColor(color: unknown, silent?: boolean): void {
  fx.homeIconColor = normalizeHexColor(color || fxDefaults.homeIconColor, '#f4d28a');
  updateIconAccentControls();
  saveInterfaceColor('homeIconColor', !silent && `主页图标: ${fx.homeIconColor.toUpperCase()}`);
}

function resetHomeIconColor(): void {
  setHomeIconColor(fxDefaults.homeIconColor);
}

function setVisualIconColor(color: unknown, silent?: boolean): void {
  fx.visualIconColor = normalizeHexColor(color || fxDefaults.visualIconColor, '#7fd8ff');
  updateIconAccentControls();
  saveInterfaceColor('visualIconColor', !silent && `视觉图标: ${fx.visualIconColor.toUpperCase()}`);
}

function resetVisualIconColor(): void {
  setVisualIconColor(fxDefaults.visualIconColor);
}

// ---- The tint of the particle field ----

function updateVisualTintControls(): void {
  const color = normalizeHexColor(fx.visualTintColor || '#9db8cf');
  const isCustom = fx.visualTintMode === 'custom';
  // The property holds the stored tint even while the cover decides; only the text and the button
  // show that the mode is automatic.
  setStyleProperties(document.documentElement, { '--visual-tint': color });
  showColorRow('visual-tint', color, isCustom ? color.toUpperCase() : '封面取色');
  document.getElementById('visual-tint-auto-btn')?.classList.toggle('active', !isCustom);
}

/** Gives the particle field a fixed tint instead of the cover's; `silent` while the user is still choosing. */
function setVisualTintCustom(color: unknown, silent?: boolean): void {
  // Normalized here, since changeVisualTint stores the colour just as it gets it.
  const tint = normalizeHexColor(color || '#9db8cf');
  changeVisualTint('custom', tint, 'visualTintColor', !silent && `视觉主色: ${tint.toUpperCase()}`);
}

/** Gives the field the cover's own colours; the tint stays for later. */
function setVisualTintAuto(): void {
  // Handing the stored tint back means that only the mode changes, so the user's colour is still
  // there when the mode is custom again.
  changeVisualTint('auto', fx.visualTintColor, 'visualTintAuto', '视觉主色: 封面取色');
}

function resetVisualTintColor(): void {
  // Unlike setVisualTintAuto, this gives up the user's colour as well.
  changeVisualTint('auto', fxDefaults.visualTintColor || '#9db8cf', 'visualTintReset', '视觉主色已恢复默认');
}

function changeVisualTint(
  mode: FxSettings['visualTintMode'],
  color: string,
  reason: FxSaveReason,
  notice: string | false,
) {
  // Mode and colour are both in place before the controls read them, and the save comes last.
  fx.visualTintMode = mode;
  fx.visualTintColor = color;
  updateVisualTintControls();
  syncFxUniforms();
  saveInterfaceColor(reason, notice);
}
