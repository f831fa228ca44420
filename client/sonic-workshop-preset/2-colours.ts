// Colours as the workshop wallpaper reads them: "#rrggbb", in either case.

/** Three digits are doubled, anything but a colour gives the fallback. */
function normalizeHex(value: unknown, fallback?: string): string {
  const text = String(value ?? '');
  if (/^#[0-9a-f]{6}$/i.test(text)) return text;
  if (/^#[0-9a-f]{3}$/i.test(text)) return text.replace(/[0-9a-f]/gi, '$&$&');
  return fallback || '#ffffff';
}

/** Reads "#" and "rgb(" notation; gives anything else the fallback, even an empty one. */
function cssColorToHex(value: unknown, fallback = ''): string {
  const text = String(value ?? '').trim();
  if (/^#([0-9a-f]{3}){1,2}$/i.test(text)) return normalizeHex(text);
  const number = String.raw`\s*(\d+\.?\d*|\.\d+)\s*`;
  const rgb = new RegExp(`^rgba?\\(${number},${number},${number}`, 'i').exec(text);
  return rgb ? rgbToHexColor(Number(rgb[1]), Number(rgb[2]), Number(rgb[3])) : fallback;
}

/** The colour at the share `t` of the way from one to the other. */
function mixHex(a: unknown, b: unknown, t: number): string {
  const from = hexToRgb(normalizeHexColor(a, '#000000'));
  const to = hexToRgb(normalizeHexColor(b, '#ffffff'));
  const share = clamp01(Number(t) || 0);
  const mix = (channel: 'r' | 'g' | 'b') => from[channel] + (to[channel] - from[channel]) * share;
  return rgbToHexColor(mix('r'), mix('g'), mix('b'));
}

/** The colour as three shares with blanks between them. */
function hexToSchemeColor(hex: unknown): string {
  const { r, g, b } = hexToRgb(normalizeHex(hex, '#cb6c89'));
  return `${r / 255} ${g / 255} ${b / 255}`;
}

/** A copy that has every field. */
function cloneWorkshopTheme(theme?: Partial<WorkshopCustomTheme> | null): WorkshopCustomTheme {
  const colors = {} as WorkshopThemeColors;
  for (const key of WORKSHOP_THEME_COLOR_KEYS) colors[key] = normalizeHex(theme?.[key], '#000000');
  return {
    name: theme?.name || 'Vorlane Region Palette',
    id: theme?.id || 'vorlane-custom',
    __primaryColor: normalizeHex(theme?.__primaryColor, '#cb6c89'),
    uGlowIntensity: Number(theme?.uGlowIntensity) || 1,
    ...colors,
  };
}
