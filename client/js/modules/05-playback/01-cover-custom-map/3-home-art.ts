// Small pieces of the home screen's cards: a background picture and a short play count.

function setHomeArt(id: string, url?: string | null, size = 260) {
  const art = document.getElementById(id);
  if (!art) return;
  const src = coverUrlWithSize(url, size);
  art.style.backgroundImage = src ? `url("${cssImageUrl(src)}")` : '';
  art.classList.toggle('has-cover', !!src);
  art.classList.toggle('home-skeleton', !src && homeDiscoverState.loading);
}

function compactHomeCount(n: unknown): string {
  const count = Number(n) || 0;
  if (count >= 1e8) return `${Math.round(count / 1e7) / 10}亿`;
  if (count >= 1e4) return `${Math.round(count / 1e4)}万`;
  return count ? String(count) : '';
}
