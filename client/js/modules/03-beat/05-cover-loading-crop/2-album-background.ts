// The cover's light behind the scene: two layers that take turns, the style sheet fades between them.

const ALBUM_BACKGROUND_CLEAR_MS = 900;
/** Side of the light's own picture, where a script makes it. */
const ALBUM_LIGHT_SIZE = 256;

// 0: "album-bg-next" takes the next picture; 1: "album-bg" does.
var albumBackgroundSlot = 0;
var albumBackgroundClearTimer = 0;
var albumBackgroundCurrentSrc = '';

/** Fades over to the cover's light; without an address, to none. `preserve` then keeps the last one. */
function setAlbumBackground(src: string, opts: { preserve?: boolean } = {}) {
  const first = document.getElementById('album-bg');
  const second = document.getElementById('album-bg-next');
  if (!first || (!src && opts.preserve)) return;
  albumBackgroundCurrentSrc = src || '';
  if (!src) {
    for (const layer of [first, second]) {
      layer?.classList.remove('visible');
      if (layer) layer.style.backgroundImage = '';
    }
  } else {
    const [incoming, outgoing] = albumBackgroundSlot || !second ? [first, second] : [second, first];
    incoming.style.backgroundImage = cssBackgroundUrl(src);
    if (drawsInSoftware) paintAlbumLight(incoming, src);
    incoming.classList.add('visible');
    if (outgoing) {
      outgoing.classList.remove('visible');
      albumBackgroundSlot = 1 - albumBackgroundSlot;
      clearTimeout(albumBackgroundClearTimer);
      albumBackgroundClearTimer = window.setTimeout(() => {
        albumBackgroundClearTimer = 0;
        if (!outgoing.classList.contains('visible')) outgoing.style.backgroundImage = '';
      }, ALBUM_BACKGROUND_CLEAR_MS);
    }
  }
  refreshCustomBackgroundAlbumMedia();
}

/**
 * Without a graphics card, the layer's filter takes the processor seconds, and the page waits for it. The layer draws nothing
 * then, and a canvas after it shows the same light: made small, and enlarged.
 */
async function paintAlbumLight(layer: HTMLElement, src: string) {
  let canvas = layer.nextElementSibling as HTMLCanvasElement;
  if (canvas.className !== 'album-light') {
    canvas = document.createElement('canvas');
    canvas.className = 'album-light';
    layer.after(canvas);
  }
  canvas.width = canvas.height = ALBUM_LIGHT_SIZE; // empties it, too
  const cover = new Image();
  cover.src = src;
  try {
    await cover.decode();
  } catch {
    return; // dark, as without a cover
  }
  if (albumBackgroundCurrentSrc !== src) return;
  const context = textureContext(canvas);
  const blur = (120 * ALBUM_LIGHT_SIZE) / Math.max(innerWidth, innerHeight);
  context.filter = `blur(${blur}px) brightness(0.18) saturate(1.5)`;
  context.drawImage(cover, 0, 0, ALBUM_LIGHT_SIZE, ALBUM_LIGHT_SIZE);
}

function refreshCustomBackgroundAlbumMedia() {
  if (customBackgroundUsesAlbumCover()) updateCustomBackgroundControls();
}
