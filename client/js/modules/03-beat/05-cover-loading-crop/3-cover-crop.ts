// The dialog in which the user chooses the square of a picture that becomes a song's cover.

const COVER_CROP_MAX_ZOOM = 3.2;
const CUSTOM_COVER_SIDE = 512;

/** The open dialog: its picture, and which part of it lies in the frame. */
interface CoverCropState {
  /** The song for which the dialog opened: it may not be the current one any more when the user is done. */
  song: Song | null;
  img: HTMLImageElement;
  dataUrl: string;
  naturalW: number;
  naturalH: number;
  /** The stage's side, and the page pixels of one picture pixel at zoom 1. */
  stageSize: number;
  baseScale: number;
  scaleFactor: number;
  /** Where the picture's centre lies, from the stage's centre, in page pixels. */
  x: number;
  y: number;
  dragging: boolean;
  lastX: number;
  lastY: number;
}

/** Asks which square of the picture becomes the song's cover. */
function openCoverCropModal(img: HTMLImageElement, dataUrl: string, song: Song | null = currentCoverSong()) {
  bindCoverCropModal();
  const modal = document.getElementById('cover-crop-modal');
  const picture = document.getElementById('cover-crop-img') as HTMLImageElement | null;
  const zoom = document.getElementById('cover-crop-zoom') as HTMLInputElement | null;
  if (!modal || !picture || !zoom || !document.getElementById('cover-crop-stage')) return;
  const { width, height } = pictureSize(img);
  picture.src = dataUrl;
  zoom.value = '1';
  coverCropState = {
    song,
    img,
    dataUrl,
    naturalW: width,
    naturalH: height,
    stageSize: 0,
    baseScale: 1,
    scaleFactor: 1,
    x: 0,
    y: 0,
    dragging: false,
    lastX: 0,
    lastY: 0,
  };
  openAnimatedModal(modal);
  requestAnimationFrame(() => {
    initCoverCropGeometry();
    pulseCoverCropStage();
  });
}

function bindCoverCropModal() {
  const stage = document.getElementById('cover-crop-stage');
  const zoom = document.getElementById('cover-crop-zoom') as HTMLInputElement | null;
  if (coverCropBound || !stage || !zoom) return;
  coverCropBound = true;

  const setZoom = (factor: number) => {
    if (!coverCropState) return;
    coverCropState.scaleFactor = clampRange(factor, 1, COVER_CROP_MAX_ZOOM);
    updateCoverCropTransform();
  };
  const endDrag = () => {
    if (coverCropState) coverCropState.dragging = false;
    stage.classList.remove('dragging');
  };
  stage.addEventListener('pointerdown', event => {
    if (!coverCropState) return;
    event.preventDefault();
    Object.assign(coverCropState, { dragging: true, lastX: event.clientX, lastY: event.clientY });
    stage.classList.add('dragging');
    try {
      stage.setPointerCapture(event.pointerId);
    } catch {
      // The drag then ends where the pointer leaves the stage.
    }
  });
  stage.addEventListener('pointermove', event => {
    const crop = coverCropState;
    if (!crop?.dragging) return;
    event.preventDefault();
    crop.x += event.clientX - crop.lastX;
    crop.y += event.clientY - crop.lastY;
    crop.lastX = event.clientX;
    crop.lastY = event.clientY;
    updateCoverCropTransform();
  });
  stage.addEventListener('pointerup', endDrag);
  stage.addEventListener('pointercancel', endDrag);
  stage.addEventListener(
    'wheel',
    event => {
      if (!coverCropState) return;
      event.preventDefault();
      setZoom(coverCropState.scaleFactor + (event.deltaY < 0 ? 0.1 : -0.1));
      zoom.value = String(coverCropState.scaleFactor);
    },
    { passive: false },
  );
  zoom.addEventListener('input', () => setZoom(Number(zoom.value) || 1));
}

function initCoverCropGeometry() {
  const crop = coverCropState;
  if (!crop) return;
  // The layout's width: the dialog is still growing when this runs.
  const stage = document.getElementById('cover-crop-stage');
  crop.stageSize = stage ? Math.max(220, stage.offsetWidth) : 312;
  crop.baseScale = crop.stageSize / Math.min(crop.naturalW, crop.naturalH);
  crop.x = crop.y = 0;
  updateCoverCropTransform();
}

function clampCoverCropPan() {
  const crop = coverCropState;
  if (!crop) return;
  const scale = crop.baseScale * crop.scaleFactor;
  const maxX = Math.max(0, (crop.naturalW * scale - crop.stageSize) / 2);
  const maxY = Math.max(0, (crop.naturalH * scale - crop.stageSize) / 2);
  crop.x = clampRange(crop.x, -maxX, maxX);
  crop.y = clampRange(crop.y, -maxY, maxY);
}

function updateCoverCropTransform() {
  const crop = coverCropState;
  const picture = document.getElementById('cover-crop-img');
  if (!crop || !picture) return;
  clampCoverCropPan();
  picture.style.width = `${crop.naturalW * crop.baseScale}px`;
  picture.style.height = `${crop.naturalH * crop.baseScale}px`;
  picture.style.transform = `translate(-50%, -50%) translate(${crop.x}px, ${crop.y}px) scale(${crop.scaleFactor})`;
  drawCoverCropPreview();
}

function currentCoverCropRect(): CropSquare | null {
  const crop = coverCropState;
  if (!crop) return null;
  const scale = crop.baseScale * crop.scaleFactor;
  const sSize = crop.stageSize / scale;
  return {
    sx: clampRange((crop.naturalW - sSize) / 2 - crop.x / scale, 0, crop.naturalW - sSize),
    sy: clampRange((crop.naturalH - sSize) / 2 - crop.y / scale, 0, crop.naturalH - sSize),
    sSize,
  };
}

function drawCoverCropPreview() {
  const canvas = document.getElementById('cover-crop-preview') as HTMLCanvasElement | null;
  const ctx = canvas?.getContext('2d');
  const rect = currentCoverCropRect();
  if (!canvas || !ctx || !rect) return;
  ctx.clearRect(0, 0, canvas.width, canvas.height);
  ctx.drawImage(coverCropState!.img, rect.sx, rect.sy, rect.sSize, rect.sSize, 0, 0, canvas.width, canvas.height);
}

/** The stage of a crop window settles as the window opens. */
function pulseCoverCropStage(stage = '#cover-crop-stage') {
  if (typeof gsap === 'undefined') return;
  gsap.fromTo(stage, { scale: 0.985 }, { scale: 1, duration: 0.72, ease: 'expo.out' });
}

/** Gives the song the square in the frame. */
function commitCoverCrop() {
  const rect = currentCoverCropRect();
  if (!coverCropState || !rect) return;
  const { img, song } = coverCropState;
  commitCustomCoverCanvas(makeSquareCoverCanvas(img, CUSTOM_COVER_SIDE, rect), undefined, song);
  closeCoverCropModal();
}

/** Leaves the song as it is. */
function closeCoverCropModal() {
  closeAnimatedModal(document.getElementById('cover-crop-modal'), () => {
    document.getElementById('cover-crop-img')?.removeAttribute('src');
    coverCropState = null;
  });
}

/** Stores a square as the song's cover; without a song, as the current one's. */
function commitCustomCoverCanvas(cv: HTMLCanvasElement, opts?: CoverApplyOptions, song?: Song | null) {
  const cover = cv.width === CUSTOM_COVER_SIDE ? cv : makeSquareCoverCanvas(cv, CUSTOM_COVER_SIDE);
  setCustomCoverForCurrent(coverCanvasToDataUrl(cover), opts, song);
}

function coverCanvasToDataUrl(cv: HTMLCanvasElement): string {
  // An encoder without WebP answers with a PNG.
  const webp = cv.toDataURL('image/webp', 0.88);
  return /^data:image\/webp/i.test(webp) ? webp : cv.toDataURL('image/jpeg', 0.88);
}
