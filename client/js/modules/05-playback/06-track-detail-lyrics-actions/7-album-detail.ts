// The album side of a song's details: its tracks, keeping it on the listener's account, and joining its tracks without
// a gap.

interface DetailAlbum {
  name?: string;
  artist?: string;
  cover?: string;
  id?: string | number;
  /**
   * These four fields all name the album. `loadAlbumDetail` tries `albumId`, `id`, `albumMid` and
   * `mid` in that order when the songs themselves give no key.
   */
  albumId?: string | number;
  albumMid?: string;
  mid?: string;
}

/** What gapless play knows of an album; without an `albumKey` it can't tell its tracks apart from others. */
interface AlbumDetailContext {
  provider: ServiceKey;
  albumKey: string;
  album: DetailAlbum;
  /**
   * Empty until the album's tracks have been loaded.
   */
  songs: Song[];
}

// How a service keeps albums for its listener.
interface AlbumCollection {
  provider: ServiceKey;
  albumId: string;
  /**
   * Place of this album in `detailAlbumCollectionState`, made by `albumCollectionKey`.
   */
  key: string;
  url: string;
  field: string; // carries the wanted state
  label: string;
  /**
   * Missing where the state can't be asked for, as with Qishui. Such an album shows as not
   * collected until it is toggled here.
   */
  checkUrl?: string;
  checkField?: string;
}

/**
 * The rows call their handlers with an index into this list, so it must hold the songs in the
 * order shown.
 */
var detailAlbumSongs: Song[] = [];
var detailAlbumContext: AlbumDetailContext | null = null;
var detailAlbumGaplessEnabled = true;
var detailAlbumGaplessUserTouched = false; // in the view that is open
/**
 * Not emptied between views, so an album that is opened again shows its last known state while the
 * check runs.
 */
var detailAlbumCollectionState: Record<string, boolean> = {};

function albumDetailView(subject: DetailSubject): DetailView {
  const { song, cover, title, source } = subject;
  const albumTitle = detailAlbumTitle(song) || '未知专辑';
  const albumKey = currentAlbumKey(song);
  const provider = songProviderKey(song);
  // Made from the song alone, so the gapless switch can work before the tracks arrive.
  // `loadAlbumDetail` replaces it with the full one.
  detailAlbumContext = {
    provider,
    albumKey,
    album: {
      name: albumTitle,
      cover,
      artist: song.artist || '',
      id: song.albumId || song.album_id || '',
      albumMid: song.albumMid || song.albummid || '',
    },
    songs: [],
  };
  detailAlbumSongs = [];
  // The choice made in an earlier view doesn't count here; the switch starts from the default
  // again.
  detailAlbumGaplessUserTouched = false;
  detailAlbumGaplessEnabled = !!albumGaplessDefaultEnabledForContext(detailAlbumContext);

  const artist = song.artist || '未知歌手';
  // Leaves the button out where the service keeps no albums. `refreshAlbumCollectionToggle` copes
  // with its absence.
  const collectionToggle = albumCollectionConfig(song)
    ? '<button id="album-collection-toggle" class="button" onclick="toggleAlbumCollection()"></button>'
    : '';
  return {
    heading: '专辑详情',
    cover: detailCoverHtml(cover),
    title: albumTitle,
    titleId: 'album-detail-title',
    subtitle: `${artist} · ${source}`,
    subtitleId: 'album-detail-sub',
    rows: [
      ['当前歌曲', title],
      ['专辑', albumTitle],
      ['歌手', artist],
      ['来源', source],
    ],
    chips: [source, '按专辑顺序播放'],
    section: `
      <div class="detail-section-head">
        <h3>专辑曲目</h3>
        ${collectionToggle}
        <button id="album-gapless-toggle" class="button" onclick="toggleAlbumGaplessPlayback()"></button>
      </div>
      <div id="album-song-list" class="detail-list"></div>`,
    // To be called once the markup is in the page, because everything here finds its elements by
    // id. The buttons start without text and get it from the first two calls.
    load() {
      refreshAlbumCollectionToggle();
      refreshAlbumGaplessToggle();
      void checkAlbumCollected(song);
      void loadAlbumDetail(subject, albumTitle);
    },
  };
}

async function loadAlbumDetail({ song, seq, cover, source }: DetailSubject, albumTitle: string) {
  const url = albumDetailUrlForSong(song);
  if (!url) {
    showDetailListMessage('album-song-list', missingAlbumText(song));
    return;
  }
  showDetailListMessage('album-song-list', '正在载入专辑曲目...');
  try {
    const reply = await apiJson(url);
    // Another details view may have opened during the request. Its number differs, and this reply
    // must not overwrite its context or its elements.
    if (seq !== trackDetailSeq) return;
    if (!reply || reply.error) throw new Error(reply?.error);
    const songs = replyRecords<Song>(reply.songs).map(cloneSong);
    const album: DetailAlbum = reply.album ?? {};
    const provider = reply.provider || songProviderKey(song);
    // Tries the song, then the first track, then the ids in the reply, and at last the title, as
    // in 'netease:Some Title'. The key is therefore not empty after loading, and the switch
    // becomes usable.
    const albumKey =
      currentAlbumKey(song) ||
      (songs[0] && currentAlbumKey(songs[0])) ||
      `${provider}:${album.albumId || album.id || album.albumMid || album.mid || albumTitle}`;
    detailAlbumContext = { provider, albumKey, album, songs };
    // A choice made while the tracks were loading stays; otherwise the default is worked out
    // again, now with the songs known.
    if (!detailAlbumGaplessUserTouched) {
      detailAlbumGaplessEnabled = !!albumGaplessDefaultEnabledForContext(detailAlbumContext);
    }
    // Turns gapless play on but doesn't turn it off here, so merely looking at an album leaves an
    // earlier context alone.
    if (detailAlbumGaplessEnabled) setAlbumGaplessPlaybackContext(true, detailAlbumContext);

    // Puts the name in as plain text, so markup characters in it have no effect.
    const show = (id: string, text: string) => document.getElementById(id)?.replaceChildren(text);
    if (album.name) show('album-detail-title', album.name);
    show('album-detail-sub', `${album.artist || song.artist || '未知歌手'} · ${source}`);
    showDetailCover(album.cover || songs[0]?.cover || cover);
    const list = document.getElementById('album-song-list');
    if (list) list.innerHTML = renderAlbumSongList(songs);
    refreshAlbumGaplessToggle();
  } catch {
    if (seq === trackDetailSeq) showDetailListMessage('album-song-list', '专辑详情加载失败');
  }
  // Reached after a failure as well, but not after an outdated reply, which has returned by then.
  bindTrackDetailScrollers();
}

function showDetailCover(src?: string) {
  const cover = document.querySelector<HTMLElement>('#track-detail-body .detail-cover');
  const sized = pictureAddress(coverUrlWithSize(src, 180));
  // Without a usable address the cover that is there already stays.
  if (!cover || !sized) return;
  // The cover may be an image or another element that shows its picture as a background.
  if (cover instanceof HTMLImageElement) cover.src = sized;
  else cover.style.backgroundImage = `url("${cssImageUrl(sized)}")`;
}

function currentAlbumKey(song: Song): string {
  const provider = songProviderKey(song);
  let id = song.albumId || song.album_id;
  // QQ albums go by their mid, and a numeric `albumId` isn't used in its place. The detail address
  // below expects that value.
  if (provider === 'qq') id = song.albumMid || song.albummid || song.album_mid;
  if (provider === 'spotify') id = song.albumId || song.spotifyAlbumId;
  return id ? `${provider}:${id}` : '';
}

function albumDetailUrlForSong(song: Song): string {
  const provider = songProviderKey(song);
  const paths: Partial<Record<ServiceKey, [start: string, limit: number]>> = {
    qq: ['/api/qq/album/detail?mid=', 120],
    spotify: ['/api/spotify/album/detail?id=', 100],
    netease: ['/api/album/detail?id=', 120],
  };
  // Cuts off the service and the colon: 'qq:00ab' loses 3 characters and leaves '00ab'. An empty
  // key stays empty.
  const id = currentAlbumKey(song).slice(provider.length + 1);
  // Services without a path give no address, and the caller shows `missingAlbumText` instead.
  const [start, limit] = paths[provider] ?? [];
  if (!id || !start) return '';
  return `${start}${urlPart(id)}&limit=${limit}`;
}

function missingAlbumText(song: Song): string {
  const provider = songProviderKey(song);
  // Kugou and Qishui have no detail path above, so they get texts of their own. The last text is
  // for a song without a usable album id.
  if (provider === 'kugou') return '当前酷狗歌曲缺少稳定专辑详情接口，暂不能按当前音源打开专辑。';
  if (provider === 'qishui') return '汽水当前作为匹配源接入，暂不能按当前音源打开专辑详情。';
  return '当前歌曲缺少可用专辑 ID，重新搜索或播放新版结果后再打开专辑。';
}

// ---- Tracks ----

function renderAlbumSongList(songs: Song[]): string {
  // Stored before the test for an empty list, so the songs of an earlier album don't stay behind.
  detailAlbumSongs = songs.map(cloneSong);
  if (!songs.length) return emptyLineHtml('暂无专辑曲目');
  // The handlers are passed by name as text, so renaming one of these functions means changing it
  // here too.
  return detailSongListHtml(detailAlbumSongs, {
    play: 'playAlbumDetailSong',
    collect: 'collectAlbumDetailSong',
    queueNext: 'queueAlbumDetailSongNext',
    about: song => song.artist || '未知歌手',
  });
}

/** Plays in the album's order, whatever the play mode. */
function playAlbumDetailSong(i: number) {
  if (!detailAlbumSongs[i]) return;
  const songs = tagAlbumSongsForGapless(detailAlbumSongs);
  // Set before playing starts, with the same key that the songs have just been tagged with.
  setAlbumGaplessPlaybackContext(detailAlbumGaplessEnabled, detailAlbumContext);
  playDetailSongs(songs, i, 'album-detail-play', '[AlbumDetailPlay]', { skipShuffleOrder: true });
}

function tagAlbumSongsForGapless(songs: Song[]): Song[] {
  const __albumGaplessKey = detailAlbumContext?.albumKey ?? '';
  // Tags copies with the album's key and their place in it, counted from 0, and leaves the shown
  // songs untagged.
  return songs.map((song, __albumTrackIndex) => ({ ...cloneSong(song), __albumGaplessKey, __albumTrackIndex }));
}

function collectAlbumDetailSong(i: number) {
  collectDetailSong(detailAlbumSongs[i]);
}

function queueAlbumDetailSongNext(i: number) {
  if (detailAlbumSongs[i]) queueDetailSongNext(detailAlbumSongs[i]);
}

// ---- Gapless switch ----

function toggleAlbumGaplessPlayback() {
  if (!detailAlbumContext?.albumKey) return;
  // Keeps `loadAlbumDetail` from putting the default back when the tracks arrive after the click.
  detailAlbumGaplessUserTouched = true;
  detailAlbumGaplessEnabled = !detailAlbumGaplessEnabled;
  setAlbumGaplessPlaybackContext(detailAlbumGaplessEnabled, detailAlbumContext, { userToggle: true });
  refreshAlbumGaplessToggle();
  showToast(detailAlbumGaplessEnabled ? '专辑无缝衔接已开启' : '专辑无缝衔接已关闭');
}

// Off and out of reach as long as the album has no key.
function refreshAlbumGaplessToggle() {
  const toggle = document.getElementById('album-gapless-toggle') as HTMLButtonElement | null;
  if (!toggle) return;
  toggle.disabled = !detailAlbumContext?.albumKey;
  // The flag itself isn't changed, so the switch can show on as soon as a key is known.
  const on = detailAlbumGaplessEnabled && !toggle.disabled;
  showDetailToggle(toggle, on, on ? '无缝衔接 开' : '无缝衔接 关');
}

function showDetailToggle(toggle: HTMLElement, on: boolean, text: string) {
  toggle.classList.toggle('on', on);
  toggle.setAttribute('aria-pressed', String(on));
  toggle.textContent = text;
}

// ---- On the listener's account ----

function albumCollectionKey(song?: Song | null): string {
  // Separate from `currentAlbumKey`, which names QQ albums by mid; the two keys must not be
  // exchanged.
  return `${songProviderKey(song)}:${song?.albumId || song?.album_id || song?.spotifyAlbumId || ''}`;
}

function albumCollectionConfig(song?: Song | null): AlbumCollection | null {
  const albumId = String(song?.albumId || song?.album_id || song?.spotifyAlbumId || '');
  const provider = songProviderKey(song);
  const at = { provider, albumId, key: albumCollectionKey(song), label: SERVICE_NAMES[provider].notice };
  if (!albumId) return null;
  if (provider === 'netease') {
    const url = '/api/album/subscribe';
    // The field that is sent and the field that is read have the same name here, while Spotify
    // below uses 'like' and 'liked'.
    return { ...at, url, field: 'subscribed', checkUrl: `${url}/check`, checkField: 'subscribed' };
  }
  if (provider === 'spotify') {
    const url = '/api/spotify/album/like';
    return { ...at, url, field: 'like', checkUrl: `${url}/check`, checkField: 'liked' };
  }
  // Qishui has no check address, and the other services give null, which also hides the button.
  return provider === 'qishui' ? { ...at, url: '/api/qishui/album/collect', field: 'collected' } : null;
}

async function checkAlbumCollected(song: Song) {
  const target = albumCollectionConfig(song);
  if (!target?.checkUrl || !target.checkField || !isSongAccountLoggedIn(target.provider)) return;
  // A failed request becomes null and leaves the known state as it is, without a message.
  const reply = await apiJson(`${target.checkUrl}?ids=${urlPart(target.albumId)}`).catch(() => null);
  const collected = reply?.[target.checkField];
  if (!collected || reply.error) return;
  // An album that the reply doesn't mention counts as not collected. A late reply is stored under
  // its own album's key, so it can't change the state of another one.
  detailAlbumCollectionState[target.key] = !!collected[target.albumId];
  refreshAlbumCollectionToggle();
}

/** The state of the album that the dialog shows at this moment. */
function refreshAlbumCollectionToggle() {
  const toggle = document.getElementById('album-collection-toggle');
  // Read at the time of the call and not passed in, so a reply for an earlier album redraws the
  // button with the state of the present one.
  const target = albumCollectionConfig(detailCommentSong);
  if (!toggle || !target) return;
  const collected = !!detailAlbumCollectionState[target.key];
  showDetailToggle(toggle, collected, collected ? '已收藏专辑' : '收藏专辑');
}

async function toggleAlbumCollection() {
  const target = albumCollectionConfig(detailCommentSong ?? currentCoverSong());
  if (!target) {
    showToast('当前平台暂不支持收藏专辑');
    return;
  }
  if (!ensureLoggedInForAction(target.provider)) return;
  const { albumId, key, url, field, label } = target;
  const wanted = !detailAlbumCollectionState[key];
  // Held on to, so that the class is removed from the same button even if the view changes during
  // the request.
  const toggle = document.getElementById('album-collection-toggle');
  toggle?.classList.add('busy');
  try {
    // For Spotify album 'abc' the body is { id: 'abc', albumId: 'abc', like: true }; `field`
    // supplies the last name.
    const reply = await apiJson(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ id: albumId, albumId, [field]: wanted }),
    });
    if (!reply || reply.error || reply.success === false) throw new Error(reply?.message || reply?.error);
    // Changed after the service has accepted, unlike the heart, so a failure has nothing to turn
    // back.
    detailAlbumCollectionState[key] = wanted;
    refreshAlbumCollectionToggle();
    showToast(wanted ? `专辑已收藏到${label}` : '已取消收藏专辑');
  } catch (error) {
    const isRefused = /scope|permission/i.test((error as Error).message);
    showToast(isRefused ? '请重新授权后再收藏专辑' : '专辑收藏操作失败');
  } finally {
    toggle?.classList.remove('busy');
  }
}
