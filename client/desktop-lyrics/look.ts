// How the line looks: the style sheet draws everything from the variables that are written here.
import { clamp, defaultColors, defaultFont, state } from './state';

/**
 * The cast hides a null, so the page must have the element before this module runs.
 */
export const element = <Type extends HTMLElement>(id: string) => document.getElementById(id) as Type;

export const stage = element('stage');

/** Never drawn on: it measures text and reads colours. */
export const surface = element<HTMLCanvasElement>('fx');
/**
 * One context serves measuring and colours. Resizing the canvas resets its font and fill, so each
 * user sets what it needs first.
 */
export const pen = surface.getContext('2d')!;

/**
 * The last value written for each variable, so that frames that change nothing leave the styles
 * alone. This holds only while nothing else sets these variables on the root.
 */
const written = new Map<string, string>();

export function setRootVar(name: string, value: string) {
  if (written.get(name) === value) return;
  written.set(name, value);
  document.documentElement.style.setProperty(name, value);
}

/** Any colour that a style sheet takes; what can't be read gives the fallback. */
function parseCssColor(color: unknown, fallback = '#ffffff') {
  // A canvas ignores a fill that it can't read and keeps the former one. So the order matters:
  // white, the fallback, then the colour, and the last readable one stays. Read back, it has a
  // normal form: 'red' becomes #ff0000, a translucent colour rgba(...).
  pen.fillStyle = '#ffffff';
  pen.fillStyle = fallback;
  if (color) pen.fillStyle = String(color);
  const normal = String(pen.fillStyle);
  if (/^#[0-9a-f]{6}$/i.test(normal)) {
    const rgb = parseInt(normal.slice(1), 16);
    return { r: rgb >> 16, g: (rgb >> 8) & 255, b: rgb & 255, a: 1 };
  }
  const parts = /^rgba?\(([^)]+)\)$/i
    .exec(normal)?.[1]
    .split(/[\s,/]+/)
    .map(Number);
  if (!parts || parts.length < 3 || parts.some(Number.isNaN)) return { r: 255, g: 255, b: 255, a: 1 };
  const [r, g, b, a = 1] = parts;
  return { r: Math.round(r), g: Math.round(g), b: Math.round(b), a: clamp(a, 0, 1) };
}

function normalizeLyricColor(color: unknown, fallback?: string) {
  const { r, g, b } = parseCssColor(color, fallback);
  return `rgb(${r},${g},${b})`;
}

/**
 * The given alpha replaces the colour's own.
 */
function colorWithAlpha(color: unknown, alpha: unknown) {
  const { r, g, b } = parseCssColor(color);
  return `rgba(${r},${g},${b},${clamp(alpha, 0, 1, 1)})`;
}

export function applyLook() {
  const { colors, displayColors } = state;
  displayColors.primary = normalizeLyricColor(colors.primary, defaultColors.primary);
  displayColors.secondary = normalizeLyricColor(colors.secondary, defaultColors.secondary);
  displayColors.highlight = normalizeLyricColor(colors.highlight, defaultColors.highlight);
  // Without a glow colour the secondary one is taken, and only without both the default.
  displayColors.glow = normalizeLyricColor(colors.glow || colors.secondary, defaultColors.glow);

  setRootVar('--lyric-primary', displayColors.primary);
  setRootVar('--lyric-highlight', displayColors.highlight);
  setRootVar('--lyric-glow', displayColors.glow);
  setRootVar('--lyric-shadow-soft', colorWithAlpha(displayColors.primary, 0.36));
  setRootVar('--lyric-shadow-glow', colorWithAlpha(displayColors.primary, 0.28));
  setRootVar('--lyric-font', state.fontFamily || defaultFont);
  setRootVar('--lyric-weight', String(state.fontWeight));
  setRootVar('--lyric-line-height', String(state.lineHeight));
  setRootVar('--lyric-feather', `${(100 * state.feather).toFixed(2)}%`);
}

/** Shows or hides the whole page as `state.enabled` says. */
export function applyVisibility() {
  // `toggle` needs a real boolean here, since undefined would flip the class instead; `tidyState`
  // makes it one before this runs.
  document.body.classList.toggle('show', state.enabled);
  document.body.style.opacity = state.enabled ? String(clamp(state.opacity, 0.28, 1, 0.92)) : '0';
}
