// The cover's light behind the scene: two layers that take turns, the style sheet fades between them.

const ALBUM_BACKGROUND_CLEAR_MS = 900;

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

function refreshCustomBackgroundAlbumMedia() {
  if (customBackgroundUsesAlbumCover()) updateCustomBackgroundControls();
}
