// Small functions that the whole program shares: limits, number forms, gaps of time, colours and text for markup.

/** The value, or the limit that it passed. */
function clampRange(v: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, v));
}

/** The value within 0..1. */
function clamp01(v: number): number {
  return clampRange(v, 0, 1);
}

/** The value as a number, else the fallback, else `min`; limited to the range. */
function layoutNumber(value: unknown, fallback: unknown, min: number, max: number): number {
  let n = Number(value);
  if (!Number.isFinite(n)) n = Number(fallback);
  return Number.isFinite(n) ? clampRange(n, min, max) : min;
}

/** As `layoutNumber`, rounded. */
function layoutInteger(value: unknown, fallback: unknown, min: number, max: number): number {
  return Math.round(layoutNumber(value, fallback, min, max));
}

/** Milliseconds since a time of `Date.now()`. One that is still to come dates from before the clock was set back. */
function timeSince(time: number): number {
  const gap = Date.now() - time;
  return gap < 0 ? Infinity : gap;
}

/** The share of the way to a target that one frame of `dt` seconds covers, with the time constant `seconds`. */
function durationEaseFactor(seconds: number, dt: number): number {
  const time = Math.max(0.016, Number(seconds) || 0.016);
  const frame = Math.max(1 / 240, Number(dt) || 1 / 60);
  return clampRange(1 - Math.exp(-frame / time), 0.001, 1);
}

/** "#" and six lower-case digits from three or six in any case; anything else gives the fallback. */
function normalizeHexColor(value: unknown, fallback?: string): string {
  const text = String(value ?? '').trim();
  if (/^#[0-9a-f]{6}$/i.test(text)) return text.toLowerCase();
  if (/^#[0-9a-f]{3}$/i.test(text)) return text.toLowerCase().replace(/[0-9a-f]/g, '$&$&');
  return /^#[0-9a-f]{6}$/i.test(fallback ?? '') ? fallback!.toLowerCase() : '#a9b8c8';
}

/** Channels 0..255; an unreadable colour counts as "#a9b8c8". */
function hexToRgb(color: unknown): { r: number; g: number; b: number } {
  const rgb = parseInt(normalizeHexColor(color).slice(1), 16);
  return { r: rgb >> 16, g: (rgb >> 8) & 255, b: rgb & 255 };
}

/** Channels 0..255, fractions allowed. */
function rgbToHexColor(r: number, g: number, b: number): string {
  const hex = (channel: number) =>
    Math.round(clampRange(channel, 0, 255))
      .toString(16)
      .padStart(2, '0');
  return `#${hex(r)}${hex(g)}${hex(b)}`;
}

/** Channels 0..255 to hue, saturation and lightness 0..1. */
function rgbToHsl(r: number, g: number, b: number): { h: number; s: number; l: number } {
  r /= 255;
  g /= 255;
  b /= 255;
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const l = (max + min) / 2;
  const spread = max - min;
  if (!spread) return { h: 0, s: 0, l };
  const s = spread / (l > 0.5 ? 2 - max - min : max + min);
  let sector: number;
  if (max === r) sector = (g - b) / spread + (g < b ? 6 : 0);
  else if (max === g) sector = (b - r) / spread + 2;
  else sector = (r - g) / spread + 4;
  return { h: sector / 6, s, l };
}

/** The inverse of `rgbToHsl`, in whole channels. */
function hslToRgb(h: number, s: number, l: number): { r: number; g: number; b: number } {
  const reach = s * Math.min(l, 1 - l);
  const channel = (offset: number) => {
    const k = (offset + h * 12) % 12;
    return Math.round(255 * (l - reach * clampRange(Math.min(k - 3, 9 - k), -1, 1)));
  };
  return { r: channel(0), g: channel(8), b: channel(4) };
}

/** Without an alpha, an opaque colour. */
function rgbCss(c: { r: number; g: number; b: number }, a?: number | null): string {
  return a == null ? `rgb(${c.r},${c.g},${c.b})` : `rgba(${c.r},${c.g},${c.b},${a})`;
}

/** Text for generated markup: safe as an element's content and between double quotes. */
function escHtml(s: unknown): string {
  const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
  return String(s ?? '').replace(/[&<>"]/g, char => entities[char]);
}
