// What lies behind the scene, from the settings to the page: the cover's light, a colour, a picture, a looping video or
// the current cover itself, behind an optional veil of frosted glass.

/** Where the media is cut: percent of the free room, and a factor. */
interface CustomBackgroundCrop {
  /**
   * From 0 to 100, with 50 in the middle; customBackgroundCropSnapshot sees to the range.
   */
  x: number;
  y: number;
  /**
   * From 1 to 2.8, where 1 leaves the size as it is.
   */
  zoom: number;
}

/** The stored video that `customBgObjectUrl` belongs to. */
var customBgObjectId = '';
// The picture that each element shows.
var customBgShownPictures = new WeakMap<HTMLElement, string>();

// ---- What there is to show ----

/** The media in force; null when there's none. */
function customBackgroundActiveMedia(): CustomBackgroundMedia | null {
  // `backgroundImage` counts only when `backgroundMedia` is empty.
  const media = normalizeCustomBackgroundMedia(fx.backgroundMedia || fx.backgroundImage);
  // The cover is used when its switch is on or when the chosen media is itself of the type
  // `album`. From here on the user's own picture or video is passed over, even if no cover is
  // found.
  if (fx.backgroundAlbumCover !== true && media?.type !== 'album') return media;
  const src = customBackgroundAlbumCoverSource();
  // The cover goes on as an ordinary picture, so applyCustomBackground needs no case of its own
  // for it; `album` is left for the preview's label.
  return src ? { type: 'image', src, album: true } : null;
}

function customBackgroundAlbumCoverSource(): string {
  const thumb = document.getElementById('thumb-cover') as HTMLImageElement | null;
  const song = playQueue[currentIdx] ?? playlist[currentIdx];
  // The first address that isn't empty wins: covers already in use come before the one worked out
  // from the song.
  const src =
    albumBackgroundCurrentSrc ||
    currentCoverSource?.src ||
    thumb?.currentSrc ||
    thumb?.getAttribute('src') ||
    songCoverSrc(song, 640);
  // An address that already leads through the proxy isn't wrapped a second time. If the proxy
  // gives no address, the original one stays.
  return isProxyableCoverUrl(src) && !isCoverProxyAddress(src) ? coverProxySrc(src) || src : src;
}

/** Whether the backend serves the picture already, under its own or a full address. */
function isCoverProxyAddress(src: string): boolean {
  // Matches `/api/cover?` at the very start or straight after a host; `/x/api/cover?` doesn't
  // match.
  return /^(https?:\/\/[^/]+)?\/api\/cover\?/i.test(src);
}

function customBackgroundCropNumber(
  key: 'backgroundMediaCropX' | 'backgroundMediaCropY' | 'backgroundMediaZoom',
  fallback: number,
  min: number,
  max: number,
): number {
  // 0 is a place like any other.
  const given = [fx[key], fallback].find(value => value != null && Number.isFinite(Number(value)));
  // A setting that's null or not a finite number has been passed over for the fallback by now, and
  // `min` steps in if that's unusable too. A stored 140 with a maximum of 100 gives 100.
  return clampRange(Number(given ?? min), min, max);
}

function customBackgroundCropSnapshot(): CustomBackgroundCrop {
  return {
    x: customBackgroundCropNumber('backgroundMediaCropX', fxDefaults.backgroundMediaCropX ?? 50, 0, 100),
    y: customBackgroundCropNumber('backgroundMediaCropY', fxDefaults.backgroundMediaCropY ?? 50, 0, 100),
    zoom: customBackgroundCropNumber('backgroundMediaZoom', fxDefaults.backgroundMediaZoom ?? 1, 1, 2.8),
  };
}

// ---- Onto the page ----

/** Shows a picture in a style property. Its address may be megabytes long, so it's written only when it's another. */
function setPictureStyle(element: HTMLElement | null, name: string, src: string, none: string): void {
  // The memory is kept for each element, not for each property, so an element may show only one
  // picture property through this function. On the first call nothing is remembered, so even an
  // empty address gets written.
  if (!element || customBgShownPictures.get(element) === src) return;
  customBgShownPictures.set(element, src);
  element.style.setProperty(name, src ? `url("${cssImageUrl(src)}")` : none);
}

/** Writes only what has changed. */
function setStyleProperties(element: HTMLElement | null | undefined, values: Record<string, string>): void {
  if (!element) return;
  for (const [name, value] of Object.entries(values)) {
    // Compares text with text, which is why callers give numbers a fixed count of decimals: the
    // same value then always reads the same.
    if (element.style.getPropertyValue(name) !== value) element.style.setProperty(name, value);
  }
}

function applyCustomBackgroundCropVars(root?: HTMLElement | null, layer?: HTMLElement | null): void {
  // Root and layer get the same three values, and either may be missing. An x of 33.333 is written
  // as `33.3%`, a zoom of 1.25 as `1.250`.
  const { x, y, zoom } = customBackgroundCropSnapshot();
  for (const element of [root, layer]) {
    setStyleProperties(element, {
      '--custom-bg-position-x': `${x.toFixed(1)}%`,
      '--custom-bg-position-y': `${y.toFixed(1)}%`,
      '--custom-bg-zoom': zoom.toFixed(3),
    });
  }
}

function applyCustomBackground(): void {
  // Null and undefined take the fallback, while a stored 0 stays 0. What isn't a number becomes 0.
  const share = (value: unknown, fallback: number) => clamp01(Number(value ?? fallback) || 0);
  const color = normalizeHexColor(fx.backgroundColor, '#000000');
  const isAlbum = fx.backgroundAlbumCover === true;
  const media = customBackgroundActiveMedia();
  const opacity = share(fx.backgroundOpacity, 1);
  const windowOpacity = share(fx.windowBackgroundOpacity, fxDefaults.windowBackgroundOpacity);
  const glass = share(fx.backgroundGlassOpacity, fxDefaults.backgroundGlassOpacity);
  // A glass of 0.001 or less counts as none, just as a window opacity from 0.999 up counts as
  // solid below.
  const hasGlass = glass > 0.001;
  const isSeeThrough = windowOpacity < 0.999;
  const isColored = fx.backgroundColorMode === 'custom' || fx.backgroundColorCustom === true;
  // One reason is enough. The album switch counts even when no cover has been found.
  const overrides = isAlbum || !!media || isColored || opacity < 1 || isSeeThrough || hasGlass;

  const root = document.documentElement;
  const layer = document.getElementById('custom-bg');
  setStyleProperties(root, {
    '--custom-bg-color': color,
    '--custom-bg-color-rgb': Object.values(hexToRgb(color)).join(', '),
    '--custom-bg-album-opacity': isAlbum ? opacity.toFixed(3) : '1',
  });
  applyCustomBackgroundCropVars(root, layer);
  // For a video or no media the address is empty, which takes an earlier picture off the layer.
  setPictureStyle(layer, '--custom-bg-image', media?.type === 'image' ? media.src : '', 'none');
  // With a picture and glass at 0.5 the overlay is the larger of 0.18 and 0.21, so `0.210`, the
  // blur is `16.0px` and the saturation `1.275`. At a glass of 0.2 the overlay would only come to
  // 0.084, so the 0.18 that media call for holds.
  setStyleProperties(layer, {
    '--custom-bg-image-opacity': media?.type === 'image' ? opacity.toFixed(3) : '0',
    '--custom-bg-video-opacity': media?.type === 'video' ? opacity.toFixed(3) : '0',
    '--custom-bg-base-opacity': windowOpacity.toFixed(3),
    '--custom-bg-overlay-opacity': Math.max(media || isAlbum ? 0.18 : 0, hasGlass ? glass * 0.42 : 0).toFixed(3),
    '--custom-bg-glass-opacity': glass.toFixed(3),
    '--custom-bg-glass-blur': `${(hasGlass ? glass * 32 : 0).toFixed(1)}px`,
    '--custom-bg-glass-saturate': (1 + glass * 0.55).toFixed(3),
    '--custom-bg-glass-brightness': (1 + glass * 0.08).toFixed(3),
    '--custom-bg-glass-veil': (glass * 0.075).toFixed(3),
  });

  const { classList } = document.body;
  classList.toggle('custom-background-override', overrides);
  // Flat means that the background is overridden but has neither picture nor video, only colour,
  // opacity or glass.
  classList.toggle('custom-background-flat', overrides && !media);
  classList.toggle('custom-background-album-cover', isAlbum);
  classList.toggle('custom-background-video', media?.type === 'video');
  classList.toggle('custom-window-transparent', isSeeThrough);
  classList.toggle('custom-bg-glass-active', hasGlass);
  applyCustomBackgroundVideo(media?.type === 'video' ? media : null);
}

// ---- The video ----

/** Plays the video behind the scene, or lets go of the last one. Sets `customBgApplyToken` and `customBgObjectUrl`. */
function applyCustomBackgroundVideo(media: Extract<CustomBackgroundMedia, { type: 'video' }> | null): void {
  // Raised on every call, whatever the media, so a stored video still loading for an earlier call
  // finds its token outdated and is dropped.
  const token = ++customBgApplyToken;
  const video = document.getElementById('custom-bg-video') as HTMLVideoElement | null;
  if (!video) return;
  if (!media) {
    // Only an element that has a source is reset, so repeated calls without a video do nothing
    // here. Removing the attribute alone doesn't unload the video; `load()` does.
    if (video.hasAttribute('src')) {
      video.pause();
      video.removeAttribute('src');
      video.load();
    }
    releaseCustomBackgroundUrl();
  } else if (isWallpaperEngineActive()) {
    // The source stays in place, so the video can go on once the wallpaper is gone and the
    // background is applied again.
    video.pause();
  } else if (/^(data:video\/|https?:)/i.test(media.src)) {
    playCustomBackgroundVideo(video, media.src);
  } else if (media.id && media.id === customBgObjectId) {
    // The object address of this video still exists, so the blob needn't be read from the store
    // again.
    playCustomBackgroundVideo(video, customBgObjectUrl);
  } else if (media.id) {
    playStoredCustomBackgroundVideo(video, media.id, token);
  }
}

async function playStoredCustomBackgroundVideo(video: HTMLVideoElement, id: string, token: number): Promise<void> {
  try {
    const blob = await getCustomBackgroundBlob(id);
    // Checked after the wait, because the user may have chosen something else meanwhile. If the
    // blob is gone, whatever was playing is left as it is.
    if (!blob || token !== customBgApplyToken) return;
    // Has to come before the two assignments, since it clears both variables.
    releaseCustomBackgroundUrl();
    customBgObjectId = id;
    customBgObjectUrl = URL.createObjectURL(blob);
    // A wallpaper may have come up during the load. The address is kept all the same, so the next
    // call finds it under its id.
    if (isWallpaperEngineActive()) video.pause();
    else playCustomBackgroundVideo(video, customBgObjectUrl);
  } catch (error) {
    console.warn('background video load failed:', error);
  }
}

function playCustomBackgroundVideo(video: HTMLVideoElement, src: string): void {
  // Playing another source makes the stored video's address useless. For that address itself it
  // must not be revoked, or the video would lose its data.
  if (src !== customBgObjectUrl) releaseCustomBackgroundUrl();
  // Compares the attribute, since the `src` property gives the resolved address. Setting the same
  // source again would start the video over.
  if (video.getAttribute('src') !== src) video.src = src;
  playMutedLoop(video);
}

function playMutedLoop(video: HTMLVideoElement): void {
  // Muted before the start, because browsers as a rule refuse to start video with sound unasked.
  video.muted = video.loop = video.playsInline = true;
  // A browser that won't start it shows its first picture.
  video.play().catch(() => {});
}

function releaseCustomBackgroundUrl(): void {
  if (customBgObjectUrl) URL.revokeObjectURL(customBgObjectUrl);
  // Both are cleared together; an id left behind would make applyCustomBackgroundVideo play a
  // revoked address.
  customBgObjectUrl = customBgObjectId = '';
}

/** A wallpaper of the library lies in place of the user's own background. */
function isWallpaperEngineActive(): boolean {
  return document.body.classList.contains('wallpaper-engine-active');
}

// ---- Its controls ----

/** Applies the background and shows its settings in the console. */
function updateCustomBackgroundControls(): void {
  applyCustomBackground();
  const isCustom = fx.backgroundColorMode === 'custom' || fx.backgroundColorCustom === true;
  const color = normalizeHexColor(fx.backgroundColor, '#000000');
  showColorRow('bg-color', color, isCustom ? color.toUpperCase() : '封面渐变');
  document.getElementById('bg-color-picker')?.closest('.lyric-color-row')?.classList.toggle('bg-cover-mode', !isCustom);

  const { x, y, zoom } = customBackgroundCropSnapshot();
  // `??` lets a stored 0 show as 0 instead of jumping to the default.
  setRange('fx-bgopacity', fx.backgroundOpacity ?? 1);
  setRange('fx-windowbgopacity', fx.windowBackgroundOpacity ?? fxDefaults.windowBackgroundOpacity);
  setRange('fx-bgglassopacity', fx.backgroundGlassOpacity ?? fxDefaults.backgroundGlassOpacity);
  setRange('fx-bgcropx', x);
  setRange('fx-bgcropy', y);
  setRange('fx-bgzoom', zoom);

  const label = document.getElementById('bg-image-value');
  // Names the stored media even while the album cover is shown in its place; the crop button and
  // the preview go by what's in force.
  if (label) label.textContent = customBackgroundMediaLabel(fx.backgroundMedia || fx.backgroundImage);
  const album = document.getElementById('bg-album-toggle-btn');
  album?.classList.toggle('active', customBackgroundUsesAlbumCover());
  album?.setAttribute('aria-pressed', String(customBackgroundUsesAlbumCover()));
  const media = customBackgroundActiveMedia();
  const crop = document.getElementById('bg-media-crop-btn') as HTMLButtonElement | null;
  if (crop) {
    crop.disabled = !media;
    crop.title = media ? '重新裁切已设置的背景媒体' : '先选择封面、图片或视频';
  }
  updateCustomBackgroundMediaPreview(media);
  applyBackgroundMediaHint();
}

/**
 * Only a call without an argument looks the media up. A null that's passed in means there is none
 * and shows the empty tile.
 */
function updateCustomBackgroundMediaPreview(media: CustomBackgroundMedia | null = customBackgroundActiveMedia()): void {
  const tile = document.getElementById('bg-media-preview');
  if (!tile) return;
  tile.classList.toggle('empty', !media);
  tile.classList.toggle('video', media?.type === 'video');
  // For a video the address is empty, and the empty last argument then removes the property
  // altogether instead of writing `none`.
  setPictureStyle(tile, 'background-image', media?.type === 'image' ? media.src : '', '');
  if (media?.type === 'image') tile.dataset.kind = media.album ? 'COV' : 'IMG';
  else if (media) tile.dataset.kind = 'VID';
  else delete tile.dataset.kind;
}
