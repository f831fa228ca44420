// Colours of the stage lyrics as the scene uses them: read from colour texts and lifted until they can be read.

/** The lyrics' colour when nobody has chosen one. */
const defaultLyricColor = '#d6f8ff';

/** "#" and three or six digits, rgb(…), or anything else that names a colour; the fallback where it doesn't. */
function cssColorToThreeColor(css?: string | null, fallback = defaultLyricColor): THREE.Color {
  const text = css?.trim() || fallback;
  if (/^#([0-9a-f]{3}){1,2}$/i.test(text)) return new THREE.Color(normalizeHexColor(text));
  const rgb = /^rgba?\(\s*(-?[\d.]+)[\s,]+(-?[\d.]+)[\s,]+(-?[\d.]+)/i.exec(text);
  if (rgb) {
    const [r, g, b] = rgb.slice(1).map(channel => clamp01(Number(channel) / 255));
    return new THREE.Color(r, g, b);
  }
  // A text that it can't read leaves the colour as it was.
  const color = new THREE.Color(-1, -1, -1).setStyle(text);
  return color.r < 0 ? new THREE.Color(fallback) : color;
}

/** Lifts a colour that is darker than `minLum` towards white. */
function lyricThreeColor(css?: string | null, fallback = defaultLyricColor, minLum = 0.34): THREE.Color {
  const color = cssColorToThreeColor(css, fallback);
  const lift = minLum - colorLuma(color);
  if (lift <= 0) return color;
  return color.setRGB(Math.min(1, color.r + lift), Math.min(1, color.g + lift), Math.min(1, color.b + lift));
}

/** Brightness as the eye weighs the channels, in their own scale. */
function colorLuma(c: { r: number; g: number; b: number }): number {
  return 0.299 * c.r + 0.587 * c.g + 0.114 * c.b;
}

/** What glows when the palette names no colour for it. */
function lyricResolvedGlowColor(pal?: Partial<LyricPalette> | null, fallback = '#9cffdf'): string {
  return pal?.glowColor || pal?.secondary || pal?.highlight || pal?.primary || fallback;
}

/** The palette's glow, bright enough to be seen. The light on sung words is the same with a brighter `minLum`. */
function lyricStageGlowThreeColor(
  pal?: Partial<LyricPalette> | null,
  fallback = '#9cffdf',
  minLum = 0.36,
): THREE.Color {
  return lyricThreeColor(lyricResolvedGlowColor(pal, fallback), fallback, minLum);
}

/** The glow colour that the user chose apart from the palette. */
function lyricDetachedGlowThreeColor(fallback = '#008aff', minLum = 0.36): THREE.Color {
  return lyricThreeColor(fx.lyricGlowColor || fxDefaults.lyricGlowColor, fallback, minLum);
}

/** The glow of one row: the palette's, or the colour that the user chose for it. */
function lyricRowGlowThreeColor(pal?: Partial<LyricPalette> | null, isTranslation = false): THREE.Color {
  const fallback = isTranslation ? '#fff2bf' : '#9cffdf';
  const minLum = isTranslation ? 0.34 : 0.4;
  if (fx.lyricGlowLinked === false) return lyricDetachedGlowThreeColor(fallback, minLum);
  return lyricStageGlowThreeColor(pal, fallback, minLum);
}

/** Dark or light ink, whichever reads on a background of that colour. */
function readableInkForHex(hex?: string | null): string {
  return colorLuma(hexToRgb(hex || '#00f5d4')) / 255 > 0.54 ? '#06100f' : '#f8fbff';
}
