// From the addresses that songs, lists and accounts carry to those that the page loads.

/** A picture that the page holds itself: it needs neither the proxy nor a size. */
function isInlineCoverSrc(src: unknown): boolean {
  return /^(data:image\/|blob:)/i.test(String(src ?? ''));
}

function isProxyableCoverUrl(url: unknown): boolean {
  return /^https?:\/\//i.test(String(url ?? ''));
}

/** Asks the service for a picture of `size` pixels. */
function coverUrlWithSize(url?: string | null, size?: number): string {
  if (!url || !size || !isProxyableCoverUrl(url)) return url || '';
  const param = `param=${size}y${size}`;
  const given = /([?&])param=\d+y\d+/i;
  if (given.test(url)) return url.replace(given, `$1${param}`);
  return url + (url.includes('?') ? '&' : '?') + param;
}

/** The backend's address of a web picture; inline pictures are their own address, anything else has none. */
function coverProxySrc(url?: string | null, cacheBust = false): string {
  if (!url) return '';
  if (isInlineCoverSrc(url)) return url;
  if (!isProxyableCoverUrl(url)) return '';
  return vorlaneApiUrl(`/api/cover?url=${urlPart(url)}${cacheBust ? `&v=${Date.now()}` : ''}`);
}

function avatarSrc(url?: string | null): string {
  return coverProxySrc(url, true);
}

/** The address, if a picture may be loaded from it: from the web, inline or from the player itself, never a script's. */
function pictureAddress(src: unknown): string {
  const address = String(src ?? '').trim();
  const hasScheme = /^[^/?#]*:/.test(address);
  return !hasScheme || isInlineCoverSrc(address) || isProxyableCoverUrl(address) ? address : '';
}

/** Takes the place of a picture that doesn't load: the browser would draw a broken one. */
const BLANK_PICTURE = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" />';

/** An img of the picture at `src`, or `blank` when there is none to load. */
function pictureHtml(src: unknown, attributes: string, blank: string): string {
  const address = pictureAddress(src);
  return address ? `<img src="${escHtml(address)}" alt="" ${attributes} />` : blank;
}

/** An address made safe for the double quotes of a style's url(). */
function cssImageUrl(url?: string | null): string {
  return String(url ?? '')
    .replaceAll('\\', '\\\\')
    .replaceAll('"', '%22');
}

/** The style value that shows the picture at `src`. */
function cssBackgroundUrl(src: string): string {
  return `url("${src.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}")`;
}
