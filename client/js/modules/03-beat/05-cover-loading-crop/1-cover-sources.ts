// Where covers come from: a web address, a stored picture, a file of the user's. Each becomes a square canvas for
// applyCoverCanvas. The newest request wins, whichever arrives last.

/** How a cover comes in, from its address to its relief. */
interface CoverApplyOptions {
  /** The value of `trackSwitchToken` under which the cover is wanted; without one it stays wanted. */
  trackToken?: number;
  /** The relief is built in idle time, with this delay and idle time-out in ms, and waits while the user interacts. */
  deferHeavy?: boolean;
  delay?: number;
  timeout?: number;
  /** With any of these three, a missing cover leaves the previous one in the scene. */
  seamlessTrackSwitch?: boolean;
  trackSwitch?: boolean;
  seamlessCover?: boolean;
  noCoverTransition?: boolean;
  colorMixDuration?: number;
  fromResolutionChange?: boolean;
  /** Set on the way, for the depth cache and for loading the same cover again. */
  coverKey?: string;
  coverSourceKind?: 'url' | 'data';
  coverSource?: string;
}

/** A square part of a picture, in its own px. */
interface CropSquare {
  sx: number;
  sy: number;
  sSize: number;
}

var coverRequestSeq = 0;
/** Files are taken one after the other, so that the last one picked is the one that stays. */
var coverFileQueue: Promise<void> = Promise.resolve();

/** Whether the track that the cover is for is still wanted. */
function coverApplyStillCurrent(opts?: CoverApplyOptions | null): boolean {
  return !opts?.trackToken || isTokenOfCurrentTrack(opts.trackToken);
}

/** Loads through the backend's proxy, whose pixels can be read, and directly when that fails. */
async function loadCoverFromUrl(directUrl: string, opts: CoverApplyOptions = {}) {
  if (!coverApplyStillCurrent(opts)) return;
  const isWanted = requestCover(opts);
  if (isProxyableCoverUrl(directUrl)) {
    for (const src of [coverProxySrc(directUrl), directUrl]) {
      const img = await loadCoverImage(src, opts.trackToken ? trackRequests.signal : undefined);
      if (!isWanted()) return;
      if (!img) continue;
      showCoverImage(img, src, { ...opts, coverKey: directUrl, coverSourceKind: 'url', coverSource: directUrl });
      return;
    }
  }
  clearCover(opts);
}

/** Shows a picture that needs no loading: the user's own cover. */
async function applyCoverDataUrl(dataUrl: string, opts: CoverApplyOptions = {}) {
  if (!dataUrl || !coverApplyStillCurrent(opts)) return;
  const isWanted = requestCover(opts);
  const img = await loadCoverImage(dataUrl);
  if (img && isWanted()) showCoverImage(img, dataUrl, { ...opts, coverSourceKind: 'data', coverSource: dataUrl });
}

/** Makes a picture file the cover of the song that is current now; one that isn't square is cropped first. */
function loadCoverFromFile(file: File, opts?: CoverApplyOptions) {
  const song = currentCoverSong();
  coverFileQueue = coverFileQueue.then(async () => {
    const dataUrl = await readFileAsDataUrl(file).catch(() => '');
    const img = dataUrl && (await loadCoverImage(dataUrl));
    if (!img) showToast('封面图片读取失败，请换一张图片');
    else if (Math.abs(img.naturalWidth - img.naturalHeight) > 1) openCoverCropModal(img, dataUrl, song);
    else commitCustomCoverCanvas(makeSquareCoverCanvas(img), opts, song);
  });
}

/**
 * Starts a request and gives the test whether it's still the one to show. A reload of the shown cover never pushes a
 * new cover aside: it's dropped when that one comes first.
 */
function requestCover(opts: CoverApplyOptions): () => boolean {
  const shown = currentCoverSource;
  const isReload = !!opts.fromResolutionChange;
  const seq = isReload ? coverRequestSeq : ++coverRequestSeq;
  return () => seq === coverRequestSeq && coverApplyStillCurrent(opts) && (!isReload || currentCoverSource === shown);
}

/** Null when it's no picture, or when the signal has ended the loading. */
function loadCoverImage(src: string, signal?: AbortSignal): Promise<HTMLImageElement | null> {
  return new Promise(resolve => {
    const img = new Image();
    img.crossOrigin = 'anonymous';
    img.decoding = 'async';
    img.onload = () => resolve(img);
    img.onerror = () => resolve(null);
    img.src = src;
    signal?.addEventListener('abort', () => {
      if (!img.complete) img.src = '';
    });
  });
}

/** Rejects when the file can't be read. */
function readFileAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error('FONT_READ_FAILED'));
    reader.readAsDataURL(file);
  });
}

function showCoverImage(img: HTMLImageElement, shownSrc: string, opts: CoverApplyOptions) {
  const canvas = makeSquareCoverCanvas(img, coverTextureSizeForResolution(fx.coverResolution));
  setAlbumBackground(shownSrc);
  applyCoverCanvas(canvas, shownSrc, opts);
}

function clearCover(opts: CoverApplyOptions) {
  const keep = opts.seamlessTrackSwitch || opts.trackSwitch || opts.seamlessCover;
  if (!keep || uniforms.uHasCover.value <= 0.5) {
    currentCoverSource = null;
    coverProcessToken++;
    uniforms.uHasCover.value = 0;
    setCoverDepthState(0, 0, 1);
    setAlbumBackground('');
  }
  document.getElementById('thumb-cover')?.removeAttribute('src');
  setControlCoverSrc('');
}

/** Scales the given square of a picture, else its middle, into a canvas whose pixels are quick to read. */
function makeSquareCoverCanvas(
  img: HTMLImageElement | HTMLCanvasElement,
  size = 512,
  crop?: CropSquare | null,
): HTMLCanvasElement {
  const { width, height } = pictureSize(img);
  const side = Math.min(width, height);
  const { sx, sy, sSize } = crop ?? { sx: (width - side) / 2, sy: (height - side) / 2, sSize: side };
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = size;
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!;
  ctx.imageSmoothingQuality = 'high';
  ctx.drawImage(img, sx, sy, sSize, sSize, 0, 0, size, size);
  return canvas;
}

/** Px, whichever of the two it is. */
function pictureSize(img: HTMLImageElement | HTMLCanvasElement) {
  const natural = img instanceof HTMLImageElement && img.naturalWidth > 0;
  return natural ? { width: img.naturalWidth, height: img.naturalHeight } : { width: img.width, height: img.height };
}
