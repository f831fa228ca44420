// The window in which the user cuts the background media. Every move shows behind the scene at once; only the last
// button keeps it.

interface CustomBackgroundCropState {
  /**
   * Compared by identity when a stored video has been read, so that a late answer for another
   * medium is dropped.
   */
  media: CustomBackgroundMedia;
  /** To go back to. */
  original: CustomBackgroundCrop;
  dragging: boolean;
  /**
   * Where the pointer was at the last event, in client pixels. A move is measured from there, not
   * from where the drag began.
   */
  lastX: number;
  lastY: number;
}

/**
 * The smallest zoom is 1, set by the same clamp that uses this limit.
 */
const CUSTOM_BG_MAX_ZOOM = 2.8;

/**
 * Null until the first opening and again after a finished close; the stage's handlers do nothing
 * while it is null.
 */
var customBackgroundCropModalState: CustomBackgroundCropState | null = null;
/**
 * The listeners outlive a close. Bound a second time, one turn of the wheel would count twice.
 */
var customBackgroundCropModalBound = false;
/** The address of a stored video that only this window shows. */
var customBackgroundCropModalObjectUrl = '';

function openCustomBackgroundCropModalSoon(): void {
  setTimeout(() => {
    // Asked again when the timer fires: the media may have been cleared meanwhile, and opening
    // without any would show a message that nobody asked for.
    if (customBackgroundActiveMedia()) openCustomBackgroundCropModal();
  }, 80);
}

function openCustomBackgroundCropModal(): void {
  const media = customBackgroundActiveMedia();
  if (!media) {
    showToast('先选择封面、图片或视频');
    return;
  }
  bindCustomBackgroundCropModal();
  releaseCustomBackgroundCropUrl();
  // A new record for each opening. Its `original` is taken before any move, so that cancelling has
  // the crop from before this window to go back to.
  customBackgroundCropModalState = {
    media,
    original: customBackgroundCropSnapshot(),
    dragging: false,
    lastX: 0,
    lastY: 0,
  };
  showCustomBackgroundCropMedia(media);
  updateCustomBackgroundCropModalView();
  openAnimatedModal(document.getElementById('background-crop-modal'));
  pulseCoverCropStage('#background-crop-stage');
}

function showCustomBackgroundCropMedia(media: CustomBackgroundMedia): void {
  if (media.type === 'album') return;
  // The scene already plays this stored video, so its address is borrowed. It never enters
  // `customBackgroundCropModalObjectUrl`, and closing the window therefore doesn't revoke it under
  // the running background.
  const isPlaying = media.type === 'video' && !!media.id && media.id === customBgObjectId;
  const src = isPlaying ? customBgObjectUrl : media.src;
  // Called even with an empty address: that clears what the frames showed before while a stored
  // video is still being read.
  setCustomBackgroundCropModalSource(media, src);
  if (!src && media.type === 'video' && media.id) showStoredCustomBackgroundCropVideo(media, media.id);
}

async function showStoredCustomBackgroundCropVideo(media: CustomBackgroundMedia, id: string): Promise<void> {
  // False once the window has finished closing or was opened for another media object. It is asked
  // after the wait, since either can happen during it.
  const isWanted = () => customBackgroundCropModalState?.media === media;
  try {
    const blob = await getCustomBackgroundBlob(id);
    if (!blob || !isWanted()) return;
    // The old address has to be revoked before the variable is overwritten; afterwards nothing
    // would know it any more.
    releaseCustomBackgroundCropUrl();
    customBackgroundCropModalObjectUrl = URL.createObjectURL(blob);
    setCustomBackgroundCropModalSource(media, customBackgroundCropModalObjectUrl);
  } catch {
    if (isWanted()) showToast('背景视频读取失败');
  }
}

function releaseCustomBackgroundCropUrl(): void {
  if (customBackgroundCropModalObjectUrl) URL.revokeObjectURL(customBackgroundCropModalObjectUrl);
  // Emptied so that a second call does nothing.
  customBackgroundCropModalObjectUrl = '';
}

/** Shows the media on the stage and in the preview; without an address both stay empty. */
function setCustomBackgroundCropModalSource(media: CustomBackgroundMedia | null, src: string): void {
  for (const name of ['stage', 'preview']) {
    const frame = document.getElementById(`background-crop-${name}`);
    const img = frame?.querySelector('img');
    const video = frame?.querySelector('video');
    frame?.classList.toggle('media-image', media?.type === 'image');
    frame?.classList.toggle('media-video', media?.type === 'video');
    img?.removeAttribute('src');
    // Taking the attribute away isn't enough: `load()` makes the element let go of the old video.
    // A video without an address is left alone.
    if (video?.hasAttribute('src')) {
      video.pause();
      video.removeAttribute('src');
      video.load();
    }
    if (!src) continue;
    if (media?.type === 'image' && img) img.src = src;
    if (media?.type === 'video' && video) {
      video.src = src;
      playMutedLoop(video);
    }
  }
}

function updateCustomBackgroundCropModalView(): void {
  // Read from the current crop rather than from the slider, so that dragging, the wheel and the
  // slider all end in the same picture.
  const { x, y, zoom } = customBackgroundCropSnapshot();
  const slider = document.getElementById('background-crop-zoom') as HTMLInputElement | null;
  if (slider) slider.value = String(zoom);
  for (const name of ['stage', 'preview']) {
    setStyleProperties(document.getElementById(`background-crop-${name}`), {
      '--bg-crop-modal-x': `${x.toFixed(1)}%`,
      '--bg-crop-modal-y': `${y.toFixed(1)}%`,
      '--bg-crop-modal-zoom': zoom.toFixed(3),
    });
  }
}

/** Cuts the background so, without keeping it. */
function applyCustomBackgroundCropSnapshot(crop?: CustomBackgroundCrop | null): void {
  // Nothing to restore when the window closes without a state.
  if (!crop) return;
  // What isn't a number counts as 0, the left or top edge, before the clamp to 0–100.
  fx.backgroundMediaCropX = clampRange(Number(crop.x) || 0, 0, 100);
  fx.backgroundMediaCropY = clampRange(Number(crop.y) || 0, 0, 100);
  // Here 0 and NaN count as 1, so the divisions by the zoom while dragging never meet a zero. A
  // zoom of 3.5 ends at 2.8.
  fx.backgroundMediaZoom = clampRange(Number(crop.zoom) || 1, 1, CUSTOM_BG_MAX_ZOOM);
  updateCustomBackgroundControls();
  updateCustomBackgroundCropModalView();
}

function bindCustomBackgroundCropModal(): void {
  const stage = document.getElementById('background-crop-stage');
  const slider = document.getElementById('background-crop-zoom') as HTMLInputElement | null;
  // Without a stage the flag stays unset, so the next opening tries again.
  if (customBackgroundCropModalBound || !stage) return;
  customBackgroundCropModalBound = true;
  const setZoom = (zoom: number) => {
    if (customBackgroundCropModalState) applyCustomBackgroundCropSnapshot({ ...customBackgroundCropSnapshot(), zoom });
  };

  stage.addEventListener('pointerdown', event => {
    const state = customBackgroundCropModalState;
    if (!state) return;
    event.preventDefault();
    // Set before the pointer is captured: the drag works even where capturing fails.
    Object.assign(state, { dragging: true, lastX: event.clientX, lastY: event.clientY });
    stage.classList.add('dragging');
    try {
      stage.setPointerCapture(event.pointerId);
    } catch {
      // The drag then ends where the pointer leaves the stage.
    }
  });
  stage.addEventListener('pointermove', event => {
    const state = customBackgroundCropModalState;
    if (!state?.dragging) return;
    event.preventDefault();
    const { x, y, zoom } = customBackgroundCropSnapshot();
    const { offsetWidth, offsetHeight } = stage;
    const dx = event.clientX - state.lastX;
    const dy = event.clientY - state.lastY;
    // Moved on with every event; otherwise the next one would add the same distance again.
    Object.assign(state, { lastX: event.clientX, lastY: event.clientY });
    // The crop moves against the pointer, so the picture goes along with it, and more slowly when
    // enlarged. On a stage 400 wide at zoom 2, dragging 40 to the right is 10 %, halved to 5: x
    // goes from 50 to 45. A stage without a size counts as 1 pixel, which avoids dividing by zero.
    applyCustomBackgroundCropSnapshot({
      x: x - ((dx / Math.max(1, offsetWidth)) * 100) / zoom,
      y: y - ((dy / Math.max(1, offsetHeight)) * 100) / zoom,
      zoom,
    });
  });
  const endDrag = () => {
    if (customBackgroundCropModalState) customBackgroundCropModalState.dragging = false;
    stage.classList.remove('dragging');
  };
  stage.addEventListener('pointerup', endDrag);
  stage.addEventListener('pointercancel', endDrag);
  stage.addEventListener(
    'wheel',
    event => {
      if (!customBackgroundCropModalState) return;
      // Keeps the page from scrolling. This works because the listener is registered with
      // `passive: false`.
      event.preventDefault();
      // The step is the same however far the wheel turned. Turning down at zoom 1 asks for 0.92,
      // which the clamp brings back to 1.
      setZoom(customBackgroundCropSnapshot().zoom + (event.deltaY < 0 ? 0.08 : -0.08));
    },
    { passive: false },
  );
  slider?.addEventListener('input', () => setZoom(Number(slider.value) || 1));
}

function closeCustomBackgroundCropModal(restore?: boolean): void {
  // Has to come before the close, whose callback drops the state and the original crop with it.
  if (restore) applyCustomBackgroundCropSnapshot(customBackgroundCropModalState?.original);
  // The order in the callback matters: the frames let go of the address first, then it is revoked.
  closeAnimatedModal(document.getElementById('background-crop-modal'), () => {
    setCustomBackgroundCropModalSource(null, '');
    releaseCustomBackgroundCropUrl();
    customBackgroundCropModalState = null;
  });
}

function cancelCustomBackgroundCropModal(): void {
  closeCustomBackgroundCropModal(true);
}

function resetCustomBackgroundCropInModal(): void {
  // Centred and not enlarged. This is a move like any other: cancelling still brings back the
  // original crop.
  applyCustomBackgroundCropSnapshot({ x: 50, y: 50, zoom: 1 });
}

function commitCustomBackgroundCropModal(): void {
  // The settings already hold the crop from the last move, so there is nothing to copy, just to
  // save.
  saveLyricLayout({ user: true, reason: 'backgroundMediaCrop' });
  showToast('背景裁切已更新');
  closeCustomBackgroundCropModal();
}
