// What the shelf's canvases share: the covers, one load for each address, and small things drawn on them.

interface PlaylistCoverRecord {
  loaded: boolean;
  loading: boolean;
  failed: boolean;
  img: HTMLImageElement | null;
  // Who waits for the load under way.
  waiters: PlaylistCoverWaiter[];
}

type PlaylistCoverWaiter = (img: HTMLImageElement | null) => void;

/** Fills `playlistCoverCache`. The callback gets the picture, or null when there's none. */
function requestPlaylistCover(url?: string | null, cb?: PlaylistCoverWaiter): void {
  if (!url) {
    cb?.(null);
    return;
  }
  const known = playlistCoverCache[url];
  if (known?.loaded) {
    if (cb) setTimeout(cb, 0, known.img);
  } else if (known?.loading) {
    if (cb) known.waiters.push(cb);
  } else {
    const record = { loaded: false, loading: true, failed: false, img: null, waiters: cb ? [cb] : [] };
    playlistCoverCache[url] = record;
    loadPlaylistCover(url, record);
  }
}

function loadPlaylistCover(url: string, record: PlaylistCoverRecord): void {
  const img = new Image();
  // A canvas that draws it may then still become a texture.
  if (!isInlineCoverSrc(url)) img.crossOrigin = 'anonymous';
  const src = coverProxySrc(url);
  if (!src) {
    settlePlaylistCover(record, null);
    return;
  }
  img.onload = () => settlePlaylistCover(record, img);
  img.onerror = () => settlePlaylistCover(record, null);
  img.src = src;
}

function settlePlaylistCover(record: PlaylistCoverRecord, img: HTMLImageElement | null): void {
  record.loading = false;
  record.loaded = !!img;
  record.failed = !img;
  record.img = img;
  for (const cb of record.waiters.splice(0)) setTimeout(cb, 0, img);
}

/** 12345 as "1.2万". */
function compactCount(n: unknown): string {
  const count = Number(n) || 0;
  if (count >= 1e8) return `${(Math.round(count / 1e7) / 10).toFixed(1)}亿`;
  if (count >= 1e4) return `${(Math.round(count / 1e3) / 10).toFixed(1)}万`;
  return String(count);
}

/** A filled heart. `cy` is a little below its middle. */
function drawCanvasHeart(ctx: CanvasRenderingContext2D, cx: number, cy: number, size?: number, color?: string): void {
  const scale = (size || 20) / 28;
  ctx.save();
  ctx.translate(cx, cy);
  ctx.scale(scale, scale);
  ctx.beginPath();
  ctx.moveTo(0, 10.2);
  ctx.bezierCurveTo(-8.9, 2.6, -13.8, -1.9, -13.8, -7.4);
  ctx.bezierCurveTo(-13.8, -12, -10.3, -15.2, -5.9, -15.2);
  ctx.bezierCurveTo(-3.2, -15.2, -1.1, -13.9, 0, -11.9);
  ctx.bezierCurveTo(1.1, -13.9, 3.2, -15.2, 5.9, -15.2);
  ctx.bezierCurveTo(10.3, -15.2, 13.8, -12, 13.8, -7.4);
  ctx.bezierCurveTo(13.8, -1.9, 8.9, 2.6, 0, 10.2);
  ctx.closePath();
  ctx.fillStyle = color || '#ff7a90';
  ctx.fill();
  ctx.restore();
}
