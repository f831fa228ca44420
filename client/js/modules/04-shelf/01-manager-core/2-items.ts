// What the shelf holds: the playlists and podcast collections of the signed-in services, or else the queue.

/** The items of the last rebuild. Each is made when it's asked for: a queue can hold thousands. */
interface ShelfItemList {
  length: number;
  isQueue: boolean;
  at(index: number): ShelfItem;
}

type ShelfPane = 'mine' | 'fav';

var shelfPlaylistPanes = { revision: -1, source: userPlaylists, mine: userPlaylists, fav: userPlaylists };

function shelfShowsPodcasts(): boolean {
  return fx?.shelfShowPodcasts !== false;
}

/** Whether the collected playlists follow the user's own; else each has a pane. */
function shelfMergesCollections(): boolean {
  return fx?.shelfMergeCollections === true;
}

function shelfShowsLibrary(): boolean {
  return hasAnyPlatformLogin() && (userPlaylists.length > 0 || myPodcastCollections.length > 0);
}

function readShelfItems(pane: ShelfPane): ShelfItemList {
  if (shelfShowsLibrary()) {
    const playlists = activeShelfPlaylists(pane);
    const withPodcasts = shelfShowsPodcasts() && (pane === 'mine' || shelfMergesCollections());
    const podcasts = withPodcasts ? myPodcastCollections : [];
    const length = playlists.length + podcasts.length;
    const at = (index: number) =>
      index < playlists.length
        ? playlistShelfItem(playlists[index])
        : podcastShelfItem(podcasts[index - playlists.length]);
    if (length) return { length, isQueue: false, at };
  }
  const songs = playQueue.slice();
  return { length: songs.length, isQueue: true, at: index => queueShelfItem(songs[index], index) };
}

// ---- Items ----

function playlistShelfItem(playlist: PlaylistRecord): ShelfItem {
  const provider = normalizeAccountProviderKey(playlist.provider);
  const prefix = provider === 'netease' ? '' : `${provider}:`;
  const id = String(playlist.id);
  const isPrefixed = provider === 'spotify' && id.startsWith(prefix);
  const pane = playlistPaneField(playlist);
  const collected = pane ? pane === 'fav' : playlist.subscribed;
  return {
    type: 'playlist',
    title: playlist.name || playlist.title || '',
    sub: `${SERVICE_NAMES[provider].tag} · ${playlist.trackCount || 0} 首 · 播放 ${compactCount(playlist.playCount)}`,
    tag: collected ? '收藏歌单' : provider === 'qishui' ? '汽水歌单' : '我的歌单',
    cover: playlist.cover || '',
    playlistId: isPrefixed ? id : prefix + id,
    provider,
  };
}

function podcastShelfItem({ title, count, cover, key, itemType }: PodcastCollection): ShelfItem {
  return {
    type: 'podcastCollection',
    title: title || '',
    sub: `${count || 0} items`,
    tag: '我的播客',
    cover: cover || '',
    podcastKey: key,
    itemType,
  };
}

function queueShelfItem(song: Song, index: number): ShelfItem {
  return {
    type: 'queue',
    title: song.name || '',
    sub: song.artist || '未知歌手',
    tag: index === currentIdx ? '正在播放' : `#${index + 1}`,
    cover: songCoverSrc(song, 360),
    queueIndex: index,
  };
}

function isPlayingShelfItem({ type, tag }: ShelfItem): boolean {
  return type === 'queue' && tag === '正在播放';
}

function shelfCardAction({ type, playlistId, podcastKey, title, queueIndex }: ShelfItem): ShelfCardAction {
  switch (type) {
    case 'playlist':
      return { kind: 'loadPlaylist', playlistId: playlistId!, title };
    case 'podcastCollection':
      return { kind: 'loadPlaylist', playlistId: `podcast:${podcastKey}`, title };
    case 'queue':
      return { kind: 'playQueue', index: queueIndex! };
    default:
      return { kind: 'empty' };
  }
}

// ---- Panes ----

function playlistPaneField({ shelfPane, shelf_pane }: PlaylistRecord): ShelfPane | '' {
  const pane = shelfPane || shelf_pane;
  return pane === 'mine' || pane === 'fav' ? pane : '';
}

/** The playlists by pane, split anew only when the catalogue has changed. */
function splitShelfPlaylists(): Record<ShelfPane, PlaylistRecord[]> {
  const { revision, source } = shelfPlaylistPanes;
  if (revision !== playlistCatalogRevision || source !== userPlaylists) {
    const mine: PlaylistRecord[] = [];
    const fav: PlaylistRecord[] = [];
    for (const playlist of userPlaylists) {
      const pane = playlistPaneField(playlist) || (playlist.subscribed === true ? 'fav' : 'mine');
      (pane === 'fav' ? fav : mine).push(playlist);
    }
    shelfPlaylistPanes = { revision: playlistCatalogRevision, source: userPlaylists, mine, fav };
  }
  return shelfPlaylistPanes;
}

/** The playlists that stand on the shelf; an empty pane gives way to the other. */
function activeShelfPlaylists(pane: ShelfPane): PlaylistRecord[] {
  const { mine, fav } = splitShelfPlaylists();
  if (shelfMergesCollections()) return [...mine, ...fav];
  const [shown, other] = pane === 'mine' ? [mine, fav] : [fav, mine];
  return shown.length ? shown : other;
}

// ---- Changes ----

/** A text that changes when the items do. It looks at both ends of the list only: it's read again and again. */
function shelfItemsSignature(pane: ShelfPane): string {
  if (!shelfShowsLibrary()) {
    const ends = bothEnds(playQueue).map(song => [queueItemKey(song), song?.name]);
    return JSON.stringify(['queue', playQueue.length, currentIdx, ends]);
  }
  const shown = activeShelfPlaylists(pane);
  const ends = bothEnds(shown).map(playlist => {
    const { id, name, trackCount, subscribed } = playlist;
    return [normalizeAccountProviderKey(playlist.provider), id, name, trackCount, subscribed];
  });
  const settings = [pane, shelfMergesCollections(), shelfShowsPodcasts()];
  return JSON.stringify(['platform', ...settings, shown.length, myPodcastCollections.length, ends]);
}

/** The first three and the last three, none of them twice. */
function bothEnds<T>(list: T[]): T[] {
  return list.length > 6 ? [...list.slice(0, 3), ...list.slice(-3)] : list;
}
