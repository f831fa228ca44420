// The cover's colours for the workshop regions. The shared cover palette usually has them; where it has none for the
// current cover, the console samples the cover itself and lays the result over it.

/** The last cover that was sampled here. */
var sonicWorkshopCoverUiSample = {
  key: '',
  palette: null as Partial<CoverPalette> | null,
  loading: false,
  /** A canvas is being applied: what that sets off must not start the next one. */
  refreshing: false,
  token: 0,
};

// ---- The current cover ----

function sonicWorkshopCurrentSong(): Song | null {
  return playQueue[currentIdx] ?? playlist[currentIdx] ?? null;
}

/** The address of the cover that the page shows. */
function sonicWorkshopCurrentCoverDomSource(): string {
  const thumb = document.getElementById('thumb-cover') as HTMLImageElement | null;
  const shown = currentCoverSource?.src || thumb?.currentSrc || thumb?.getAttribute('src');
  if (shown) return shown;
  const wall = document.getElementById('album-bg');
  // Asking for the computed style lays out the page: only where a picture is set.
  return (
    (wall?.style.backgroundImage && /url\((["']?)(.*?)\1\)/.exec(getComputedStyle(wall).backgroundImage)?.[2]) || ''
  );
}

/** Names the current cover; empty without one. */
function sonicWorkshopCurrentCoverKey(): string {
  const song = sonicWorkshopCurrentSong();
  return sonicWorkshopCurrentCoverDomSource() || String(songCoverSrc(song, 400) || song?.cover || song?.id || '');
}

/** Where the cover can be loaded so that its pixels may be read. */
function sonicWorkshopCurrentCoverSampleSrc(): string {
  const src = sonicWorkshopCurrentCoverDomSource() || songCoverSrc(sonicWorkshopCurrentSong(), 256);
  return isInlineCoverSrc(src) || isCoverProxyAddress(src) ? src : coverProxySrc(src) || src;
}

// ---- Palettes ----

/** Null for a canvas without a visible pixel, or one that can't be read. */
function buildSonicWorkshopUiPaletteFromCanvas(
  canvas?: HTMLCanvasElement | null,
  key = '',
): Partial<CoverPalette> | null {
  if (!canvas?.width || !canvas.height) return null;
  try {
    const { width, height } = canvas;
    const { data } = canvas.getContext('2d', { willReadFrequently: true })!.getImageData(0, 0, width, height);
    const step = Math.max(2, Math.floor(Math.max(width, height) / 96));
    const buckets: Record<string, CoverAreaBucket> = {};
    const sum = { r: 0, g: 0, b: 0 };
    let count = 0;
    for (let y = 0; y < height; y += step) {
      for (let x = 0; x < width; x += step) {
        const i = 4 * (y * width + x);
        if (data[i + 3] < 128) continue;
        lyricCoverAddAreaBucket(buckets, data[i], data[i + 1], data[i + 2]);
        sum.r += data[i];
        sum.g += data[i + 1];
        sum.b += data[i + 2];
        count++;
      }
    }
    const areas = lyricCoverAreaPaletteFromBuckets(buckets);
    if (!areas) return null;
    const colors = {
      rawAreaPrimary: lyricCoverSampleCss(areas.primary, '#cb6c89'),
      rawAreaBase: lyricCoverSampleCss(areas.base, '#16060f'),
      rawAreaWarm: lyricCoverSampleCss(areas.warm, '#cb6c89'),
      rawAreaCool: lyricCoverSampleCss(areas.cool, '#99c4ff'),
      rawAreaLight: lyricCoverSampleCss(areas.light, '#f8d8ff'),
      rawAreaAccent: lyricCoverSampleCss(areas.accent, '#99c4ff'),
      rawAverage: rgbCss({
        r: Math.round(sum.r / count),
        g: Math.round(sum.g / count),
        b: Math.round(sum.b / count),
      }),
    };
    const coverColors: string[] = [];
    for (const color of Object.values(colors)) lyricCoverPushUniqueColor(coverColors, color);
    return {
      ...colors,
      sonicWorkshopColors: areas.colors.slice(0, 10),
      coverColors,
      coverSourceKey: key,
      sonicWorkshopCoverKey: key,
    };
  } catch {
    return null;
  }
}

/** Whether a palette has area colours, and those of the cover that the key names. */
function sonicWorkshopPaletteLooksCurrent(palette?: Partial<CoverPalette> | null, key = ''): boolean {
  if (!palette?.rawAreaPrimary && !palette?.rawPrimary && !palette?.sonicWorkshopColors?.length) return false;
  return !key || (palette.sonicWorkshopCoverKey || palette.coverSourceKey || '') === key;
}

function sonicWorkshopUiPaletteForKey(key = sonicWorkshopCurrentCoverKey()): Partial<CoverPalette> | null {
  const { palette } = sonicWorkshopCoverUiSample;
  return sonicWorkshopPaletteLooksCurrent(palette, key) ? palette : null;
}

function sonicWorkshopPaletteForUi(): Partial<CoverPalette> {
  return sonicWorkshopUiPaletteForKey() ?? stageLyrics.coverPalette ?? stageLyrics.palette ?? {};
}

/** The colour that the cover gives a role. */
function sonicWorkshopCoverHex(role: string): string {
  return workshopCoverHex(role, sonicWorkshopPaletteForUi(), sonicRawPaletteHex);
}

// ---- Sampling ----

/** Takes the colours of a cover's canvas into the shared cover palette. Returns whether there are any. */
function applySonicWorkshopCoverCanvasForUi(canvas?: HTMLCanvasElement | null, key = ''): boolean {
  const sample = sonicWorkshopCoverUiSample;
  if (!canvas || sample.refreshing) return false;
  sample.refreshing = true;
  try {
    const palette = buildSonicWorkshopUiPaletteFromCanvas(canvas, key);
    if (palette) {
      sample.palette = palette;
      stageLyrics.coverPalette = { ...stageLyrics.coverPalette, ...palette };
    }
    // Builds the shared palette anew, lyric colours and all.
    updateLyricPaletteFromCover(canvas);
    const shared = stageLyrics.coverPalette;
    if (shared) {
      stageLyrics.coverPalette = {
        ...shared,
        ...palette,
        sonicWorkshopCoverKey: key || shared.sonicWorkshopCoverKey,
        coverSourceKey: key || shared.coverSourceKey,
      };
    }
    sample.key = key || sample.key;
    return !!palette || !!shared;
  } catch (error) {
    console.warn('sonic workshop cover UI palette failed:', error);
    return false;
  } finally {
    sample.refreshing = false;
  }
}

/** Makes sure that there are colours of the current cover, loading it where nothing else has them. */
function ensureSonicWorkshopCoverPaletteForUi(): void {
  const sample = sonicWorkshopCoverUiSample;
  if (sample.refreshing) return;
  const key = sonicWorkshopCurrentCoverKey();
  if (sonicWorkshopUiPaletteForKey(key)) return;
  if (sonicWorkshopPaletteLooksCurrent(stageLyrics.coverPalette ?? stageLyrics.palette, key)) return;
  if (applySonicWorkshopCoverCanvasForUi(coverPickerCanvas, key)) return;
  const src = sonicWorkshopCurrentCoverSampleSrc();
  if (src && !(sample.loading && sample.key === key)) loadSonicWorkshopCoverForUi(src, key);
}

async function loadSonicWorkshopCoverForUi(src: string, key: string): Promise<void> {
  const sample = sonicWorkshopCoverUiSample;
  const token = ++sample.token;
  Object.assign(sample, { loading: true, key });
  const picture = await loadCoverImage(src);
  if (token !== sample.token) return;
  sample.loading = false;
  if (!picture) return;
  try {
    applySonicWorkshopCoverCanvasForUi(makeSquareCoverCanvas(picture, 96), key);
    updateSonicWorkshopColorControls();
    VorlaneSonicWorkshop?.pushProperties?.(true);
  } catch (error) {
    console.warn('sonic workshop cover UI sample failed:', error);
  }
}
