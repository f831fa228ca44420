// The pictures on the home screen's cards: songs' covers, drawn ones for cards without, and a change of picture that
// never shows an empty frame.

// Three colours a tone.
const HOME_COVER_PALETTES: Record<string, string[]> = {
  search: ['#9db8cf', '#f8f4ee', '#00f5d4'],
  playlist: ['#9db8cf', '#00f5d4', '#2442ff'],
  library: ['#00f5d4', '#f8f4ee', '#2442ff'],
  mix: ['#f8f4ee', '#00f5d4', '#2442ff'],
};

// The picture last asked for, by element.
const homePictureRequests = new WeakMap<HTMLElement, string>();

/** A record and a note on the tone's colours, with the title's first two characters, as a data address. */
function homeDashboardGeneratedCover(title: unknown, label: unknown, tone: string): string {
  const palette = HOME_COVER_PALETTES[Object.hasOwn(HOME_COVER_PALETTES, tone) ? tone : 'playlist'];
  const letters = String(title || label || '音乐').replace(/\s/g, '');
  const initials = [...letters].slice(0, 2).join('') || '音乐';
  const caption = String(label || 'VORLANE')
    .toUpperCase()
    .slice(0, 14);
  const stops = palette.map((colour, i) => `<stop offset="${[0, 0.52, 1][i]}" stop-color="${colour}"/>`).join('');
  const square = 'width="320" height="320" rx="54"';
  const type = 'font-family="Arial,Microsoft YaHei,sans-serif" fill="#fff"';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 320">
<defs>
<linearGradient id="ground" x1="0" y1="0" x2="1" y2="1">${stops}</linearGradient>
<radialGradient id="light" cx="34%" cy="24%" r="72%"><stop offset="0" stop-color="#fff" stop-opacity="0.55"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient>
</defs>
<rect ${square} fill="#080a10"/>
<rect ${square} fill="url(#ground)" opacity="0.84"/>
<circle cx="242" cy="66" r="98" fill="url(#light)"/>
<circle cx="112" cy="214" r="84" fill="#05060a" opacity="0.34"/>
<circle cx="112" cy="214" r="52" fill="none" stroke="#fff" stroke-width="2" opacity="0.28"/>
<circle cx="112" cy="214" r="22" fill="#fff" opacity="0.18"/>
<path d="M222 118V216C222 235 206 250 183 250C163 250 148 239 148 223C148 206 164 194 186 194C193 194 200 195 206 198V108L278 90V120Z" fill="#fff" opacity="0.32"/>
<text x="28" y="72" ${type} fill-opacity="0.72" font-size="18" font-weight="800" letter-spacing="2">${escHtml(caption)}</text>
<text x="28" y="148" ${type} font-size="58" font-weight="900">${escHtml(initials)}</text>
<rect ${square} fill="none" stroke="#fff" stroke-opacity="0.2"/>
</svg>`;
  // Names can be cut through an emoji, which can't be encoded.
  return `data:image/svg+xml;charset=UTF-8,${encodeURIComponent(svg.replace(/\p{Surrogate}/gu, ''))}`;
}

/** Shows a picture once it has loaded; until then, and if it fails, the old one stays. */
function homeDashboardSetStableBackgroundImage(element: HTMLElement | null, address?: string | null): void {
  const wanted = address || '';
  if (!element || (homePictureRequests.get(element) ?? '') === wanted) return;
  homePictureRequests.set(element, wanted);
  if (!wanted) {
    element.style.backgroundImage = '';
    return;
  }
  const picture = new Image();
  picture.decoding = 'async';
  picture.onload = async () => {
    await picture.decode?.().catch(() => {});
    if (!element.isConnected || homePictureRequests.get(element) !== wanted) return;
    element.style.backgroundImage = `url("${cssImageUrl(wanted)}")`;
  };
  picture.src = wanted;
}

// ---- Songs ----

/** The line under a song's name. */
function homeDashboardSubtitle(song?: Song | null): string {
  return song ? song.artist || song.singer || songAlbumTitle(song) || songSourceLabel(song) : '';
}

/** As `songCoverSrc`, also for records that name their picture otherwise. */
function homeDashboardSongCover(song?: Song | null, size = 320): string {
  if (!song) return '';
  return songCoverSrc(song, size) || song.cover || song.picUrl || '';
}

/** The local files that the page knows of, each once. */
function homeDashboardLocalSongs(): Song[] {
  const known = [playQueue, playlist, ...userPlaylists.map(pl => pl?.songs ?? [])].flat();
  const byKey = new Map<string, Song>();
  for (const song of known) {
    if (song?.type !== 'local') continue;
    const key = queueItemKey(song);
    if (!byKey.has(key)) byKey.set(key, song);
  }
  return [...byKey.values()];
}
