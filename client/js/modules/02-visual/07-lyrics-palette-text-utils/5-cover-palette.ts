// The colours of a cover: those of its most telling pixels, those of its largest areas, and a lyric palette from them.

interface CoverColorSample {
  r: number;
  g: number;
  b: number;
  /** How well it suits its role; below 0: unset. */
  score: number;
  lum: number;
  /**
   * The gap between the strongest and the weakest channel, 0 to 1; greys have 0.
   */
  chroma: number;
  hsl: HslColor;
  /** Of an area: its pixels. */
  count?: number;
}

/** Sums of the pixels whose colour falls into one cell. */
interface CoverAreaBucket {
  r: number;
  g: number;
  b: number;
  count: number;
}

/**
 * One sample may fill several roles, because a role without a match of its own falls back to
 * `primary` or `light`.
 */
interface CoverAreaPalette {
  primary: CoverColorSample;
  base: CoverColorSample;
  warm: CoverColorSample;
  cool: CoverColorSample;
  light: CoverColorSample;
  accent: CoverColorSample;
  colors: string[];
}

/** Before the first cover only the lyric colours are there. */
interface CoverPalette extends LyricPalette {
  /**
   * The raw colours are CSS texts as sampled, not lifted for reading; a role that no pixel filled
   * holds a text colour instead.
   */
  rawPrimary?: string;
  rawWarm?: string;
  rawCool?: string;
  rawLight?: string;
  rawDark?: string;
  rawAccent?: string;
  rawAverage?: string;
  rawAreaPrimary?: string;
  rawAreaBase?: string;
  rawAreaWarm?: string;
  rawAreaCool?: string;
  rawAreaLight?: string;
  rawAreaAccent?: string;
  sonicWorkshopColors?: string[];
  /** All of the above, each once. */
  coverColors?: string[];
  coverSourceKey?: string;
  sonicWorkshopCoverKey?: string;
}

/** Samples a cover, sets the cover palette and, unless the user chose a colour, blends it in on the stage. */
function updateLyricPaletteFromCover(coverCanvas?: HTMLCanvasElement | null): void {
  try {
    const palette = coverCanvas && coverPaletteFromCanvas(coverCanvas);
    if (!palette) return;
    // Kept even while the user's own colour is in force, since `effectiveLyricPalette` turns to it
    // when it is given no palette.
    stageLyrics.coverPalette = palette;
    if (fx.lyricColorMode !== 'custom') setStageLyricPalette(palette);
    updateLyricColorControls();
    updateLyricHighlightControls();
    updateLyricGlowControls();
    updateSonicGroundColorControls();
    updateSonicWorkshopColorControls();
    VorlaneSonicWorkshop?.pushProperties(true);
  } catch {
    // A cover whose pixels can't be read leaves the colours as they are.
  }
}

/** Null for a cover without a visible pixel. */
function coverPaletteFromCanvas(canvas: HTMLCanvasElement): CoverPalette | null {
  const { width, height } = canvas;
  // Throws for a canvas without area or one tainted by an image from another origin;
  // `updateLyricPaletteFromCover` catches that.
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height);
  const buckets: Record<string, CoverAreaBucket> = {};
  // All roles share this one object, and `offer` replaces it rather than writing to it, so
  // identity tells later whether a role was filled. Real scores are never negative and beat its
  // -1.
  const unset = lyricCoverSample(0, 0, 0, -1);
  const roles = { best: unset, warm: unset, cool: unset, light: unset, dark: unset, accent: unset };
  const sum = { r: 0, g: 0, b: 0, chroma: 0 };
  let count = 0;
  let maxChroma = 0;
  let colorful = 0;
  let usableColorful = 0;

  // The first of equals keeps its role.
  const offer = (role: keyof typeof roles, pixel: CoverColorSample, score: number) => {
    if (score > roles[role].score) roles[role] = { ...pixel, score };
  };
  // Every eighth pixel both ways is enough: a cover of 400 by 400 gives 2500 samples.
  for (let y = 0; y < height; y += 8) {
    for (let x = 0; x < width; x += 8) {
      const i = (y * width + x) * 4;
      if (data[i + 3] < 128) continue;
      const pixel = lyricCoverSample(data[i], data[i + 1], data[i + 2], 0);
      const { r, g, b, lum, chroma } = pixel;
      const { h, s } = pixel.hsl;
      count++;
      sum.r += r;
      sum.g += g;
      sum.b += b;
      sum.chroma += chroma;
      maxChroma = Math.max(maxChroma, chroma);
      if (chroma > 0.055 && s > 0.075) colorful++;
      // Stricter than `colorful`: tints close to black or white don't count here.
      if (chroma > 0.08 && s > 0.1 && lum > 0.08 && lum < 0.92) usableColorful++;
      lyricCoverAddAreaBucket(buckets, r, g, b);

      // Colour counts far more than medium brightness, which adds 0.225 at the most: chroma 0.5 at
      // lum 0.5 gives 0.8 + 0.225 = 1.025.
      const base = 1.6 * chroma + 0.45 * (0.5 - Math.abs(lum - 0.5));
      const vivid = chroma * (0.72 + (0.28 * data[i + 3]) / 255);
      // Hue is a circle, so reds lie at both ends. Outside the warm range the weight falls off
      // with the distance to the nearer of two anchors: hue 0.25 is 0.17 from 0.08, which gives 1
      // - 0.17 / 0.26, about 0.35.
      const warmth = h < 0.18 || h > 0.9 ? 1 : Math.max(0, 1 - Math.min(Math.abs(h - 0.08), Math.abs(h - 0.98)) / 0.26);
      const coolness = h > 0.42 && h < 0.78 ? 1 : Math.max(0, 1 - Math.abs(h - 0.58) / 0.3);
      // The hue of near-greys and of very dark or bright pixels says little. Among the rest,
      // warmth and coolness only weigh, so a cover that is blue throughout still fills `warm`.
      const hasHue = lum > 0.1 && lum < 0.92 && chroma > 0.045;
      if (lum > 0.08 && lum < 0.92) offer('best', pixel, base);
      if (hasHue) offer('warm', pixel, base + 0.88 * warmth + 0.45 * vivid);
      if (hasHue) offer('cool', pixel, base + 0.88 * coolness + 0.45 * vivid);
      if (lum > 0.46) offer('light', pixel, base + 0.82 * lum + 0.28 * vivid);
      if (lum < 0.48) offer('dark', pixel, base + 0.68 * (1 - lum) + 0.24 * vivid);
      if (lum > 0.12 && lum < 0.88 && chroma > 0.06) offer('accent', pixel, base + 0.88 * vivid);
    }
  }
  const areas = lyricCoverAreaPaletteFromBuckets(buckets);
  // Every counted pixel is also in a bucket, so no areas means a `count` of 0; leaving here keeps
  // the divisions below from yielding NaN.
  if (!areas) return null;

  const avgL = colorLuma(sum) / count / 255;
  const avgChroma = sum.chroma / count;
  // Brightness and chroma are means over the pixels, not those of the mean colour: half red and
  // half cyan average to grey, yet their mean chroma is 1.
  const average: CoverColorSample = {
    ...lyricCoverSample(Math.round(sum.r / count), Math.round(sum.g / count), Math.round(sum.b / count), 0),
    lum: avgL,
    chroma: avgChroma,
  };
  // Happens when every sample is nearly black or nearly white. The average has score 0 and so
  // counts as set.
  if (roles.best === unset) roles.best = average;
  const colorfulRatio = colorful / count;
  const monochrome = lyricCoverLooksMonochrome(maxChroma, avgChroma, colorfulRatio, usableColorful / count);
  // Faint tints may have won these roles; on a grey cover they must not pass for its colours.
  if (monochrome) roles.warm = roles.cool = roles.accent = average;

  const text = lyricTextPaletteFromHsl(roles.best.hsl, avgL, roles.best.chroma, {
    avgChroma,
    maxChroma,
    colorfulRatio,
    monochrome,
  });
  const raw = {
    rawAreaPrimary: lyricCoverSampleCss(areas.primary),
    rawAreaBase: lyricCoverSampleCss(areas.base),
    rawAreaWarm: lyricCoverSampleCss(areas.warm),
    rawAreaCool: lyricCoverSampleCss(areas.cool),
    rawAreaLight: lyricCoverSampleCss(areas.light),
    rawAreaAccent: lyricCoverSampleCss(areas.accent),
    rawPrimary: lyricCoverSampleCss(roles.best, text.primary),
    rawWarm: lyricCoverSampleCss(roles.warm, text.secondary),
    rawCool: lyricCoverSampleCss(roles.cool, text.primary),
    rawLight: lyricCoverSampleCss(roles.light, text.highlight),
    rawDark: lyricCoverSampleCss(roles.dark, text.secondary),
    rawAccent: lyricCoverSampleCss(roles.accent, text.highlight),
    rawAverage: lyricCoverSampleCss(average),
  };
  const coverColors: string[] = [];
  // The order of `raw` decides the order of the list, area colours first; a later duplicate is
  // dropped.
  for (const color of [...Object.values(raw), text.primary, text.secondary, text.highlight])
    lyricCoverPushUniqueColor(coverColors, color);
  // Taken from the queue, not from the canvas, so the cover's song must be the current one when
  // this runs.
  const key = lyricCurrentCoverPaletteKey();
  return {
    ...text,
    ...raw,
    sonicWorkshopColors: areas.colors,
    coverColors,
    coverSourceKey: key,
    sonicWorkshopCoverKey: key,
  };
}

function lyricCoverSample(r: number, g: number, b: number, score: number): CoverColorSample {
  return {
    r,
    g,
    b,
    score,
    lum: colorLuma({ r, g, b }) / 255,
    chroma: (Math.max(r, g, b) - Math.min(r, g, b)) / 255,
    hsl: rgbToHsl(r, g, b),
  };
}

function lyricCoverLooksMonochrome(
  maxChroma: number,
  avgChroma: number,
  colorfulRatio: number,
  usableRatio: number,
): boolean {
  // One sign is enough. With 2500 samples, fewer than 15 usable colourful ones make a cover
  // monochrome.
  return maxChroma < 0.095 || avgChroma < 0.026 || colorfulRatio < 0.014 || usableRatio < 0.006;
}

/** Adds a pixel to the cell of its colour: twelve steps a channel. */
function lyricCoverAddAreaBucket(buckets: Record<string, CoverAreaBucket>, r: number, g: number, b: number): void {
  // For example, 130, 20, 250 falls into cell "5:1:10".
  const key = `${Math.round(r / 24)}:${Math.round(g / 24)}:${Math.round(b / 24)}`;
  const bucket = (buckets[key] ??= { r: 0, g: 0, b: 0, count: 0 });
  bucket.r += r;
  bucket.g += g;
  bucket.b += b;
  bucket.count++;
}

/** The mean colours of all cells, the commonest first. */
function lyricCoverAreaBucketList(buckets: Record<string, CoverAreaBucket>): CoverColorSample[] {
  // The count doubles as the score, so `lyricCoverSampleCss` takes these samples as set. Among
  // equally common cells the more colourful comes first.
  return Object.values(buckets)
    .map(({ r, g, b, count }) => ({
      ...lyricCoverSample(Math.round(r / count), Math.round(g / count), Math.round(b / count), count),
      count,
    }))
    .sort((a, b) => b.count - a.count || b.chroma - a.chroma);
}

function lyricCoverAreaPaletteFromBuckets(buckets: Record<string, CoverAreaBucket>): CoverAreaPalette | null {
  const list = lyricCoverAreaBucketList(buckets);
  if (!list.length) return null;
  const hasHue = (c: CoverColorSample) => c.chroma > 0.055 && c.hsl.s > 0.08;

  const primary = lyricCoverPickAreaColor(list, c => c.lum > 0.035 && c.lum < 0.965, list[0])!;
  // At most 0.1 brighter than the primary and below 0.46: a primary of 0.2 allows up to 0.3. A
  // near-black that was passed over as primary can be picked here.
  const darkest = Math.min(0.46, (primary.lum || 0.5) + 0.1);
  const base = lyricCoverPickAreaColor(list, c => c.lum < darkest, primary)!;
  const warm = lyricCoverPickAreaColor(list, c => hasHue(c) && (c.hsl.h < 0.18 || c.hsl.h > 0.9), primary)!;
  const isCool = (c: CoverColorSample) => hasHue(c) && c.hsl.h > 0.42 && c.hsl.h < 0.78;
  // Where `warm` fell back to a blue primary, the distance makes this look for another blue before
  // it settles for the primary, too.
  const cool = lyricCoverPickAreaColor(list, isCool, primary, warm, 0.055)!;
  const light = lyricCoverPickAreaColor(list, c => c.lum > 0.52, primary)!;
  const isAccent = (c: CoverColorSample) => c.chroma > 0.075 && c.hsl.s > 0.1 && c.lum > 0.1 && c.lum < 0.92;
  const accent = lyricCoverPickAreaColor(list, isAccent, light, primary, 0.075)!;
  return { primary, base, warm, cool, light, accent, colors: list.slice(0, 10).map(c => lyricCoverSampleCss(c)) };
}

/** The commonest colour that passes the test and differs enough from the one to avoid. */
function lyricCoverPickAreaColor(
  list: CoverColorSample[],
  test: (sample: CoverColorSample) => boolean,
  fallback?: CoverColorSample | null,
  avoid?: CoverColorSample | null,
  minDistance?: number,
): CoverColorSample | null {
  const isApart = (sample: CoverColorSample) =>
    !avoid || lyricCoverAreaDistance(sample, avoid) >= (minDistance || 0.06);
  // The list is sorted by count, so the first match is the commonest. The fallback is not tested
  // for distance; null needs an empty list and no fallback.
  return list.find(sample => test(sample) && isApart(sample)) ?? fallback ?? list[0] ?? null;
}

function lyricCoverAreaDistance(a?: CoverColorSample | null, b?: CoverColorSample | null): number {
  // Black to white is about 1.73; a distance of 0.055 is some 14 steps of one channel.
  return a && b ? Math.hypot(a.r - b.r, a.g - b.g, a.b - b.b) / 255 : 1;
}

function lyricCoverSampleCss(sample?: CoverColorSample | null, fallback?: string): string {
  if (!sample || !Number.isFinite(sample.score) || sample.score < 0) return fallback || defaultLyricColor;
  const channel = (value: number) => Math.round(clampRange(value, 0, 255));
  return rgbCss({ r: channel(sample.r), g: channel(sample.g), b: channel(sample.b) });
}

function lyricCoverPushUniqueColor(list: string[], value?: string | null): void {
  const text = String(value ?? '').trim();
  // Only blanks and case are levelled, so "#fff" and "rgb(255,255,255)" remain two entries.
  const plain = (color: string) => color.replace(/\s+/g, '').toLowerCase();
  if (text && !list.some(color => plain(color) === plain(text))) list.push(text);
}

/** Names the cover of the current song; empty without one. */
function lyricCurrentCoverPaletteKey(): string {
  const song = playQueue[currentIdx] ?? playlist[currentIdx];
  return song ? String(songCoverSrc(song, 400) || song.cover || song.id || '') : '';
}
