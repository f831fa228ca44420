// The artist side of a song's details, and finding an artist's page for songs that don't name one.

var detailArtistSongs: Song[] = [];

/**
 * Builds only the frame, with an empty list container. `load` has to run once this markup is in
 * the document, because the loading code finds its elements by id.
 */
function artistDetailView(subject: DetailSubject): DetailView {
  const { song, title, artists, source } = subject;
  const shownName = artists.join(' / ') || song.artist || '未知歌手';
  // Spreading splits by code point, so a first character outside the basic plane isn't cut in
  // half.
  const initial = shownName === '未知歌手' ? '歌' : [...shownName][0];
  return {
    heading: '歌手详情',
    cover: `<div id="artist-detail-cover" class="detail-cover">${escHtml(initial)}</div>`,
    title: shownName,
    subtitle: `来自当前播放 · ${title}`,
    rows: [
      ['当前歌曲', title],
      ['关联歌手', shownName],
      ['所属专辑', detailAlbumTitle(song)],
      ['来源', source],
    ],
    chips: artists.length ? artists : ['未知歌手'],
    section: `
      <div class="detail-section-head"><h3>热门歌曲</h3></div>
      <div id="artist-hot-songs" class="detail-list"></div>`,
    load: () => void loadArtistDetail(subject),
  };
}

/**
 * `seq` is the view's number at opening. It is compared with `trackDetailSeq` after the request,
 * so a late reply or failure can't write into a newer view.
 */
async function loadArtistDetail({ song, seq, artists }: DetailSubject) {
  const isQq = songProviderKey(song) === 'qq';
  const url = artistDetailUrl(song);
  if (!url) {
    const missing = isQq ? '当前 QQ 歌曲缺少 singerMid，无法打开 QQ 歌手主页。' : '当前歌曲缺少可用的歌手主页信息';
    showDetailListMessage('artist-hot-songs', missing);
    return;
  }
  showDetailListMessage('artist-hot-songs', isQq ? '正在载入 QQ 歌手主页...' : '正在载入歌手主页...');
  try {
    const reply = await apiJson(url);
    if (seq !== trackDetailSeq) return;
    // Without a list of artists the song's own artist text is expected. If that is missing too,
    // the list is empty and the name check is skipped.
    showArtistReply(reply, artists.length ? artists : [song.artist ?? ''].filter(Boolean));
  } catch {
    if (seq === trackDetailSeq) showDetailListMessage('artist-hot-songs', '歌手主页加载失败');
  }
  bindTrackDetailScrollers();
}

/**
 * The name is checked before anything is written, so a mismatch leaves title and cover as they
 * were. A reply that names no artist passes unchecked.
 */
function showArtistReply(reply: any, expectedNames: string[]) {
  const { name, avatar } = reply?.artist ?? {};
  if (name && expectedNames.length && !artistNameMatches(expectedNames, name)) {
    showDetailListMessage('artist-hot-songs', '歌手资料与当前歌曲不匹配，已停止展示错误主页。');
    return;
  }
  if (name) document.querySelector('#track-detail-body .detail-title')?.replaceChildren(name);
  if (avatar) {
    // The initial gives way only when there is a picture.
    document.getElementById('artist-detail-cover')?.replaceChildren();
    showDetailCover(avatar);
  }
  const list = document.getElementById('artist-hot-songs');
  if (!reply || reply.error) showDetailListMessage('artist-hot-songs', '歌手主页加载失败');
  else if (list) list.innerHTML = renderArtistSongList(replyRecords(reply.songs));
}

// ---- Which artist ----

function artistDetailUrl(song: Song): string {
  const id = currentArtistId(song);
  if (id) return `/api/artist/detail?id=${urlPart(id)}&limit=36`;
  const mid = currentQQArtistMid(song);
  // An empty mid is returned as it is, and the caller takes the empty address for "no page".
  return mid && `/api/qq/artist/detail?mid=${urlPart(mid)}&limit=36`;
}

function currentArtistId(song: Song): string {
  if (songAccountProvider(song) !== 'netease' || !songAccountId(song)) return '';
  // Zero counts as missing: `artistId` 0 with artists whose ids are 0 and 77 gives "77".
  return String(song.artistId || song.artists?.find(artist => artist.id)?.id || '');
}

function currentQQArtistMid(song: Song): string {
  if (songProviderKey(song) !== 'qq') return '';
  // A QQ artist's number isn't the name of a page.
  const unlessNumber = (id?: string | number) => (/^\d*$/.test(String(id ?? '')) ? '' : String(id));
  const own = song.artistMid || song.singerMid || unlessNumber(song.artistId);
  return own || (song.artists ?? []).map(artist => artist.mid || unlessNumber(artist.id)).find(Boolean) || '';
}

/**
 * Drops the brackets but keeps what they hold: "Foo-Bar (Live)" becomes "foobarlive".
 */
function normalizeArtistNameForMatch(name: unknown): string {
  return String(name ?? '')
    .toLowerCase()
    .replace(/[\s·・,，、/\\|&＋+_-]+/g, '')
    .replace(/[()（）[\]【】"'“”‘’]/g, '');
}

function artistNameMatches(expectedNames: string[], actualName: unknown): boolean {
  const actual = normalizeArtistNameForMatch(actualName);
  if (!actual) return false;
  return expectedNames.map(normalizeArtistNameForMatch).some(name => {
    // Either name may contain the other, so "Foo" matches "Foo Band". Empty names are ruled out
    // first, since every text contains the empty one.
    return !!name && (name.includes(actual) || actual.includes(name));
  });
}

/** Opens the artist of any song in a list; without a page of its own, the first artist's page is searched for. */
async function openArtistDetailForSong(song?: Song | null) {
  if (!song) {
    showToast('未找到歌手信息');
    return;
  }
  if (currentArtistId(song) || currentQQArtistMid(song)) {
    openTrackDetailModal('artist', song);
    return;
  }
  // "A / B" gives "A". "feat" and "ft" split only between spaces, so names containing those
  // letters stay whole; `find` skips an empty first piece.
  const artist = (song.artist ?? '').split(/\s*[/,]\s*|[、&]| (?:feat|ft)\.? /i).find(Boolean);
  if (!artist) {
    showToast('当前歌曲缺少歌手主页信息');
    return;
  }
  showToast(`正在查找歌手主页: ${artist}`);
  const seq = ++trackDetailSeq; // a view opened while the search runs stays
  const found = await resolveArtistSongForDetail(song, artist).catch(() => null);
  // A failed search counts as nothing found. The details then open with a copy narrowed to the one
  // artist, leaving the caller's song unchanged.
  if (seq === trackDetailSeq) openTrackDetailModal('artist', found ?? { ...song, artist });
}

/**
 * Songs from other services are searched at NetEase, as only it and QQ have an artist address
 * here. The first match with a page wins; a failed request rejects.
 */
async function resolveArtistSongForDetail(song: Song, artist: string): Promise<Song | null> {
  const isQq = songProviderKey(song) === 'qq';
  const songs = await fetchFoundSongs(serviceSearchUrl(isQq ? 'qq' : 'netease', artist, isQq ? 8 : 10));
  const hasPage = (other: Song) => !!(currentArtistId(other) || currentQQArtistMid(other));
  return songs.find(other => artistNameMatches([artist], other.artist) && hasPage(other)) ?? null;
}

// ---- Songs ----

function renderArtistSongList(songs: Song[]): string {
  // The row handlers take an index into this array, so it is replaced even by an empty list.
  detailArtistSongs = songs.map(cloneSong);
  if (!songs.length) return emptyLineHtml('暂无热门歌曲');
  return detailSongListHtml(detailArtistSongs, {
    play: 'playArtistDetailSong',
    collect: 'collectArtistDetailSong',
    queueNext: 'queueArtistDetailSongNext',
    about: song => songAlbumTitle(song) || '未知专辑',
  });
}

function playArtistDetailSong(i: number) {
  if (!detailArtistSongs[i]) return;
  // The whole list goes along with the chosen index, as fresh copies that keep playback's songs
  // separate from the listed ones.
  playDetailSongs(detailArtistSongs.map(cloneSong), i, 'artist-detail-play', '[ArtistDetailPlay]');
}

function collectArtistDetailSong(i: number) {
  collectDetailSong(detailArtistSongs[i]);
}

function queueArtistDetailSongNext(i: number) {
  // The check ignores an index that the current list no longer has.
  if (detailArtistSongs[i]) queueDetailSongNext(detailArtistSongs[i]);
}
