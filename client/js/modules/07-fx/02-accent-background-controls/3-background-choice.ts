// Choosing what lies behind the scene: a colour, the current cover, or a picture or video of the user's own.

const CUSTOM_BG_PICTURE_SIDE = 2200;
// The largest video that is held in memory when it can't be stored.
const CUSTOM_BG_UNSTORED_BYTES = 18 * 1024 * 1024;

// Files take their time to read: the one that was chosen last stays, whichever is ready first.
var customBackgroundFileSeq = 0;

function saveCustomBackground(reason: FxSaveReason, notice?: string | false): void {
  updateCustomBackgroundControls();
  saveLyricLayout({ user: true, reason });
  if (notice) showToast(notice);
}

// ---- Colour ----

/** Only `custom` false leaves the cover's light in place. */
function setCustomBackgroundColor(color?: unknown, silent?: boolean, custom?: boolean): void {
  fx.backgroundColor = normalizeHexColor(color, '#000000');
  fx.backgroundColorCustom = custom !== false;
  fx.backgroundColorMode = fx.backgroundColorCustom ? 'custom' : 'cover';
  if (fx.backgroundColorCustom) unchosenBackgroundColor = '';
  saveCustomBackground('backgroundColor', !silent && `背景颜色: ${fx.backgroundColor.toUpperCase()}`);
}

/** Lets the cover's light show again; the colour stays for later. */
function setCustomBackgroundCoverMode(silent?: boolean): void {
  fx.backgroundColor = normalizeHexColor(fx.backgroundColor, '#000000');
  fx.backgroundColorCustom = false;
  fx.backgroundColorMode = 'cover';
  saveCustomBackground('backgroundColorCover', !silent && '背景颜色: 封面渐变');
}

function resetCustomBackgroundColor(): void {
  setCustomBackgroundCoverMode(false);
}

// ---- Media ----

/** Shows the current song's cover as it is; it takes the place of a chosen picture or video. */
function setCustomBackgroundAlbumCover(enabled: boolean, silent?: boolean): void {
  fx.backgroundAlbumCover = enabled === true;
  if (fx.backgroundAlbumCover) {
    fx.backgroundMedia = null;
    fx.backgroundImage = '';
  }
  const notice = fx.backgroundAlbumCover ? '背景媒体: 封面原图' : '背景媒体: 已关闭封面';
  saveCustomBackground('backgroundAlbumCover', !silent && notice);
}

function toggleCustomBackgroundAlbumCover(): void {
  setCustomBackgroundAlbumCover(!customBackgroundUsesAlbumCover());
}

function setCustomBackgroundImage(address: unknown, silent?: boolean): void {
  const src = normalizeCustomBackgroundImage(address);
  fx.backgroundImage = src;
  fx.backgroundMedia = src ? { type: 'image', src } : null;
  fx.backgroundAlbumCover = false;
  saveCustomBackground('backgroundImage', !silent && (src ? '背景图片已应用' : '背景图片已清除'));
}

function clearCustomBackgroundImage(): void {
  setCustomBackgroundImage('');
}

function setCustomBackgroundMedia(value: unknown, silent?: boolean): void {
  const media = normalizeCustomBackgroundMedia(value);
  if (media?.type === 'album') {
    setCustomBackgroundAlbumCover(true, silent);
    return;
  }
  fx.backgroundMedia = media;
  fx.backgroundImage = media?.type === 'image' ? media.src : '';
  fx.backgroundAlbumCover = false;
  const notice = !media ? '背景媒体已清除' : media.type === 'video' ? '背景视频已应用' : '背景图片已应用';
  saveCustomBackground('backgroundMedia', !silent && notice);
}

// ---- Files ----

function readBackgroundMediaFile(file?: File | null): void {
  if (!file) return;
  if (/^image\//i.test(file.type)) readBackgroundImageFile(file);
  else if (/^video\//i.test(file.type)) readBackgroundVideoFile(file);
  else showToast('请选择图片或视频文件');
}

/** Keeps the picture in the settings, no larger than a big screen needs it. */
async function readBackgroundImageFile(file: File): Promise<void> {
  if (!/^image\//i.test(file.type)) {
    showToast('请选择图片文件');
    return;
  }
  const seq = ++customBackgroundFileSeq;
  let src: string;
  try {
    src = await shrinkBackgroundPicture(file);
  } catch {
    showToast('背景图片读取失败');
    return;
  }
  if (seq !== customBackgroundFileSeq) return;
  setCustomBackgroundImage(src);
  if (!getDesktopWindowApi() && readCurrentFxAutosave().backgroundImage !== src) {
    showToast('背景图片已应用，但存储空间不足，重启后需重新选择');
  }
  openCustomBackgroundCropModalSoon();
}

async function shrinkBackgroundPicture(file: File): Promise<string> {
  const original = await readFileAsDataUrl(file);
  const picture = await loadCoverImage(original);
  if (!picture) throw new Error('BACKGROUND_DECODE_FAILED');
  const { width, height } = pictureSize(picture);
  const scale = Math.min(1, CUSTOM_BG_PICTURE_SIDE / Math.max(width, height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const ctx = canvas.getContext('2d')!;
  ctx.imageSmoothingQuality = 'high';
  ctx.drawImage(picture, 0, 0, canvas.width, canvas.height);
  // Encoded beside the running page, which goes on drawing. An encoder without WebP answers with a PNG.
  for (const [type, quality] of [
    ['image/webp', 0.84],
    ['image/jpeg', 0.86],
  ] as const) {
    const encoded = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, type, quality));
    if (encoded?.type === type) return readFileAsDataUrl(encoded);
  }
  return original;
}

/** Keeps the video in the blob store; the settings hold only its id. */
async function readBackgroundVideoFile(file: File): Promise<void> {
  if (!/^video\//i.test(file.type)) {
    showToast('请选择视频文件');
    return;
  }
  const { name, type: mime, size } = file;
  const seq = ++customBackgroundFileSeq;
  const id = `bg-video-${Date.now()}-${Math.random().toString(16).slice(2)}`;
  try {
    await putCustomBackgroundBlob(id, file, { name, mime, size });
  } catch (error) {
    console.warn('background video store failed:', error);
    await useUnstoredBackgroundVideo(file, seq);
    return;
  }
  if (seq !== customBackgroundFileSeq) return;
  const putBack = keepBackground();
  setCustomBackgroundMedia({ type: 'video', id, name, mime, size });
  settleBackgroundVideo(file, putBack);
}

/** Shows a video for this run only: the page's storage has no room for it, and would keep no other setting with it. */
async function useUnstoredBackgroundVideo(file: File, seq: number): Promise<void> {
  const { name, type: mime, size } = file;
  if (size > CUSTOM_BG_UNSTORED_BYTES) {
    showToast('视频较大，当前环境无法保存，请换小一点的视频');
    return;
  }
  let src: string;
  try {
    src = await readFileAsDataUrl(file);
  } catch {
    showToast('背景视频读取失败');
    return;
  }
  if (seq !== customBackgroundFileSeq) return;
  const putBack = keepBackground();
  customBackgroundUnstoredSrc = src;
  setCustomBackgroundMedia({ type: 'video', src, name, mime, size }, true);
  showToast('背景视频已应用，但当前环境无法保存，重启后需重新选择');
  settleBackgroundVideo(file, putBack);
}

/** Keeps what is behind the scene: the answer puts it back. */
function keepBackground(): () => void {
  const { backgroundMedia, backgroundImage, backgroundAlbumCover } = fx;
  const unstoredSrc = customBackgroundUnstoredSrc;
  return () => {
    Object.assign(fx, { backgroundMedia, backgroundImage, backgroundAlbumCover });
    customBackgroundUnstoredSrc = unstoredSrc;
  };
}

/** Offers to cut a new video. What only calls itself one makes way for what was there before. */
async function settleBackgroundVideo(file: File, putBack: () => void): Promise<void> {
  const chosen = fx.backgroundMedia;
  const address = URL.createObjectURL(file);
  const readable = await isMediaReadable(address);
  URL.revokeObjectURL(address);
  if (fx.backgroundMedia !== chosen) return;
  if (readable) {
    openCustomBackgroundCropModalSoon();
    return;
  }
  putBack();
  saveCustomBackground('backgroundMedia', '背景视频读取失败');
}
