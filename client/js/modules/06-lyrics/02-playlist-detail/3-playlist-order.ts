// The user's own order of the playlists, kept as the list of their keys.

const PLAYLIST_REORDER_STORE_KEY = 'vorlane-playlist-reorder-v1';

function playlistReorderKey(pl?: PlaylistRecord | null): string {
  return pl ? playlistPanelKey(pl.provider, pl.id) : '';
}

function readPlaylistReorderKeys(): string[] {
  const keys = readStoredJson(PLAYLIST_REORDER_STORE_KEY);
  return Array.isArray(keys) ? keys : [];
}

function savePlaylistReorderKeys(): void {
  saveStoredJson(PLAYLIST_REORDER_STORE_KEY, userPlaylists.map(playlistReorderKey).filter(Boolean));
}

/** Brings `userPlaylists` into the kept order, with unknown playlists last. Its caller raises the catalogue's revision. */
function applyUserPlaylistOrder(): boolean {
  const keys = readPlaylistReorderKeys();
  if (!userPlaylists.length || !keys.length) return false;
  const places = new Map<string, number>();
  for (const [place, key] of keys.entries()) if (!places.has(key)) places.set(key, place);
  const placeOf = (pl: PlaylistRecord) => places.get(playlistReorderKey(pl)) ?? keys.length;
  userPlaylists.sort((a, b) => placeOf(a) - placeOf(b));
  return true;
}

/** True when the playlist has moved; `toIdx` is limited to the list. */
function moveUserPlaylistIndex(
  fromIdx: number,
  toIdx: number,
  opts: { renderPanel?: boolean; rebuildShelf?: boolean } = {},
): boolean {
  const from = Math.round(fromIdx);
  const to = clampRange(Math.round(toIdx), 0, userPlaylists.length - 1);
  if (!userPlaylists[from] || !Number.isFinite(toIdx) || from === to) return false;
  userPlaylists.splice(to, 0, ...userPlaylists.splice(from, 1));
  playlistCatalogRevision++;
  savePlaylistReorderKeys();
  if (opts.renderPanel !== false) renderUserPlaylistsList({ animate: false });
  if (opts.rebuildShelf !== false) safeShelfRebuild('playlist-reorder', true);
  return true;
}

whenStoredElsewhere(PLAYLIST_REORDER_STORE_KEY, () => {
  if (!applyUserPlaylistOrder()) return;
  playlistCatalogRevision++;
  renderUserPlaylistsList({ animate: false });
  safeShelfRebuild('playlist-reorder', true);
});
