// One dialog for three sides of a song: the song itself with its comments, its album and its artist. A view is built at
// once from what the song says and completed by one request, whose reply counts while `trackDetailSeq` stands.

/** What every view starts from. */
interface DetailSubject {
  song: Song;
  seq: number;
  cover: string;
  title: string;
  artists: string[];
  source: string;
}

interface DetailView {
  heading: string;
  cover: string; // markup, as `section`
  title: string;
  titleId?: string;
  subtitle: string;
  subtitleId?: string;
  rows: [label: string, value?: string][];
  chips: string[];
  section: string;
  load(): void;
}

// How the songs of an album and of an artist differ in their rows: the operations are called by name from the markup.
interface DetailSongList {
  play: string;
  collect: string;
  queueNext: string;
  about(song: Song): string;
}

/** Number of the latest details: a reply for earlier ones changes nothing. */
var trackDetailSeq = 0;
var detailCommentSong: Song | null = null; // the song of the open view

function openTrackDetailModal(type?: string, songOverride?: Song | null) {
  const song = songOverride || controlBarSong();
  if (!song) {
    showToast('先播放或选择一首歌');
    return;
  }
  if (immersiveMode) setImmersiveMode(false);
  const heading = document.getElementById('track-detail-heading');
  const body = document.getElementById('track-detail-body');
  if (!heading || !body) return;

  detailCommentSong = song;
  const subject: DetailSubject = {
    song,
    seq: ++trackDetailSeq,
    cover: songCoverSrc(song, 180),
    title: song.name || '当前歌曲',
    artists: currentArtistNames(song),
    source: songSourceLabel(song),
  };
  const view =
    type === 'album'
      ? albumDetailView(subject)
      : type === 'artist'
        ? artistDetailView(subject)
        : songDetailView(subject);
  heading.textContent = view.heading;
  body.innerHTML = detailViewHtml(view);
  body.scrollTop = 0;
  bindTrackDetailScrollers();
  openAnimatedModal(document.getElementById('track-detail-modal'));
  view.load();
}

function closeTrackDetailModal() {
  closeAnimatedModal(document.getElementById('track-detail-modal'), () => {
    detailCommentSong = null;
    detailCommentSubmitBusy = false;
  });
}

/** Call after drawing: new lists have to learn the eased wheel. */
function bindTrackDetailScrollers() {
  const body = document.getElementById('track-detail-body');
  if (!body) return;
  for (const scroller of [body, ...body.querySelectorAll<HTMLElement>('.detail-list')]) bindSmoothWheelScroll(scroller);
}

function songDetailView({ song, seq, cover, title, source }: DetailSubject): DetailView {
  const comments = detailCommentsConfig(song);
  const lyricSource =
    lyricSourceMode === 'custom' ? '自定义歌词' : lyricsTimingSource === 'fallback' ? '占位歌词' : '原词';
  const chips = [source];
  if (isSongLiked(song)) chips.push('红心喜欢');
  if (getCustomCoverForSong(song)) chips.push('自定义封面');
  if (hasCustomLyricForSong(song)) chips.push('自定义歌词');
  return {
    heading: '歌曲详情',
    cover: detailCoverHtml(cover),
    title,
    subtitle: song.artist || (isLocalSong(song) ? LOCAL_FILE_ARTIST : '未知歌手'),
    rows: [
      ['歌曲名', title],
      ['歌手', song.artist || '未知歌手'],
      ['专辑', detailAlbumTitle(song)],
      ['时长', songDurationLabel(song)],
      ['来源', source],
      ['歌词源', lyricSource],
    ],
    chips,
    section: `
      <div class="detail-section-head"><h3>${escHtml(comments?.title ?? `${source}评论`)}</h3></div>
      ${renderDetailCommentComposer(comments)}
      <div id="song-comments" class="detail-list"></div>`,
    load: () => void loadDetailComments(song, seq),
  };
}

// ---- Texts ----

/** Where the song comes from, in the user's words. */
function songSourceLabel(song?: Song | null): string {
  if (!song) return '未知';
  const service = songProviderKey(song);
  if (service === 'netease') {
    if (isLocalSong(song)) return '本地上传';
    if (song.type === 'podcast' || song.source === 'podcast') return '网易云播客';
  }
  return SERVICE_NAMES[service].name;
}

function songDurationLabel(song?: Song | null): string {
  const playing = audio?.duration ?? 0;
  const seconds = playbackDurationFromSong(song) || (Number.isFinite(playing) ? playing : 0);
  return seconds > 0 ? formatProgramTime(seconds) : '未知';
}

function currentArtistNames(song: Song): string[] {
  return (song.artist ?? '')
    .split(/[/,、]/)
    .map(name => name.trim())
    .filter(Boolean);
}

function detailAlbumTitle(song: Song): string {
  return songAlbumTitle(song) || (isPodcastSong(song) ? song.radioName || 'Podcast' : '');
}

// ---- Markup ----

function detailViewHtml(view: DetailView): string {
  const idAttribute = (id?: string) => (id ? ` id="${id}"` : '');
  return `
    <div class="detail-hero">
      ${view.cover}
      <div class="detail-title"${idAttribute(view.titleId)}>${escHtml(view.title)}</div>
      <div class="detail-sub"${idAttribute(view.subtitleId)}>${escHtml(view.subtitle)}</div>
    </div>
    <div class="detail-rows">${view.rows.map(([label, value]) => detailRow(label, value)).join('')}</div>
    <div class="detail-chips">${view.chips.map(chip => `<span class="chip">${escHtml(chip)}</span>`).join('')}</div>
    <section class="detail-section">${view.section}</section>`;
}

function detailRow(label: string, value?: string): string {
  return `<div class="detail-row"><span>${escHtml(label)}</span><b>${escHtml(value || '未知')}</b></div>`;
}

function detailCoverHtml(src: string): string {
  const attributes = 'class="detail-cover" onerror="this.src = BLANK_PICTURE"';
  return pictureHtml(src, attributes, '<div class="detail-cover"></div>');
}

/** The small square of a song or playlist row. */
function mediaCoverHtml(src: string): string {
  const attributes = 'class="media-cover" onerror="this.style.opacity = 0.18"';
  return pictureHtml(src, attributes, '<i class="media-cover"></i>');
}

/** What a list says instead of rows. Takes plain text. */
function emptyLineHtml(text: string): string {
  return `<div class="empty-line">${escHtml(text)}</div>`;
}

/** Says in a list's place why it has no rows. */
function showDetailListMessage(id: string, text: string) {
  const list = document.getElementById(id);
  if (list) list.innerHTML = emptyLineHtml(text);
}

function detailSongListHtml(songs: Song[], { play, collect, queueNext, about }: DetailSongList): string {
  const action = (operation: string, i: number, title: string, path: string) => `
    <button class="icon-button" title="${title}" aria-label="${title}"
      onclick="event.stopPropagation(); ${operation}(${i})"><svg class="icon" viewBox="0 0 24 24" aria-hidden="true">
      <path d="${path}" /></svg></button>`;
  return songs
    .map((song, i) => {
      const length = song.duration ? ` · ${songDurationLabel(song)}` : '';
      return `
        <div class="media-row" role="button" tabindex="0" onclick="${play}(${i})">
          <span class="media-index">${String(i + 1).padStart(2, '0')}</span>
          ${mediaCoverHtml(songCoverSrc(song, 80))}
          <span class="media-text"><b>${escHtml(song.name)}</b><small>${escHtml(about(song) + length)}</small></span>
          ${action(collect, i, '收藏到歌单', 'M5 7h13M5 12h8M5 17h6M17 13v7M13.5 16.5h7')}
          ${action(queueNext, i, '下一首播放', 'M12 5v14M5 12h14')}
        </div>`;
    })
    .join('');
}

/** Replaces the queue with a list of the dialog and plays from it. */
function playDetailSongs(songs: Song[], i: number, label: string, tag: string, opts?: PlayQueueOptions) {
  replaceQueue(songs, i);
  safeRenderQueuePanel(label);
  safeShelfRebuild(label, true);
  closeTrackDetailModal();
  playQueueAt(i, opts).catch(error => console.warn(tag, error));
}
