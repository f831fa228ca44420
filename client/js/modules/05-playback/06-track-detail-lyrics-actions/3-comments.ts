// The comments below a song's details, and the line in which the listener writes one.

interface DetailCommentsConfig {
  provider: ServiceKey;
  title: string;
  readUrl: string;
  /**
   * Empty where `canWrite` is false.
   */
  writeUrl: string;
  canWrite: boolean;
  id?: string; // sent with a new comment
}

/**
 * Each field may be missing from the reply; the rendering fills in or leaves out what isn't there.
 */
interface SongComment {
  user?: { nickname?: string; avatar?: string };
  likedCount?: number;
  time?: number;
  content?: string;
}

/**
 * Holds back a second send while one is under way. Closing the dialog resets it as well.
 */
var detailCommentSubmitBusy = false;

/**
 * Null means that there are no comments to ask for: another service, or a song without an id.
 */
function detailCommentsConfig(song: Song): DetailCommentsConfig | null {
  const provider = songProviderKey(song);
  const title = `${SERVICE_NAMES[provider].notice}评论`;
  if (provider === 'qq') {
    const id = urlPart(song.qqId);
    const mid = urlPart(firstPresent<unknown>(song.mid, song.songmid, song.id));
    const readUrl = `/api/qq/song/comments?id=${id}&mid=${mid}&limit=18`;
    return { provider, title, readUrl, writeUrl: '', canWrite: false };
  }
  const isQishui = provider === 'qishui';
  // Qishui songs prefer `providerSongId`, then `trackId`, then `id`. With just a `trackId` of 77
  // the comments are read from /api/qishui/song/comments?id=77&limit=18 and written to the same
  // address without the limit.
  const id = String((isQishui && (song.providerSongId || song.trackId)) || (song.id ?? ''));
  if (!id || (!isQishui && provider !== 'netease')) return null;
  const writeUrl = `/api/${isQishui ? 'qishui/' : ''}song/comments?id=${urlPart(id)}`;
  return { provider, title, readUrl: `${writeUrl}&limit=18`, writeUrl, canWrite: true, id };
}

function renderDetailCommentComposer(config: DetailCommentsConfig | null): string {
  if (!config?.canWrite) return '';
  return `
    <div class="detail-composer">
      <input id="detail-comment-input" type="text" maxlength="280" autocomplete="off"
        placeholder="写下你的评论" aria-label="写下你的评论" />
      <button id="detail-comment-submit" class="button" onclick="submitDetailComment()">发送</button>
    </div>`;
}

async function loadDetailComments(song: Song, seq: number) {
  const config = detailCommentsConfig(song);
  if (!config) {
    showDetailListMessage('song-comments', '当前平台暂无评论接口');
    return;
  }
  showDetailListMessage('song-comments', '正在载入评论...');
  try {
    const reply = await apiJson(config.readUrl);
    // Another view has been opened since, and its list has the same element id: drawing now would
    // put this song's comments under that one.
    if (seq !== trackDetailSeq) return;
    // Joins failed requests in the catch below, so both end in the same message.
    if (!reply || reply.error) throw new Error(reply?.error);
    const list = document.getElementById('song-comments');
    if (list) list.innerHTML = renderDetailComments(replyRecords(reply.comments));
  } catch {
    if (seq === trackDetailSeq) showDetailListMessage('song-comments', '评论加载失败');
  }
  bindTrackDetailScrollers();
}

function renderDetailComments(comments: SongComment[]): string {
  if (!comments.length) return emptyLineHtml('暂无评论');
  return comments
    .map(({ user, likedCount, time, content }) => {
      const avatar = coverUrlWithSize(user?.avatar, 64);
      // Empty parts fall out, a like count of 0 among them. Without a nickname or time, 12 likes
      // give "音乐用户 · 12 赞".
      const about = [user?.nickname || '音乐用户', likedCount && `${likedCount} 赞`, commentTimeLabel(time)];
      return `
        <div class="detail-comment">
          ${pictureHtml(avatar, 'loading="lazy" onerror="this.src = BLANK_PICTURE"', '<i></i>')}
          <small>${escHtml(about.filter(Boolean).join(' · '))}</small>
          <p>${escHtml(content)}</p>
        </div>`;
    })
    .join('');
}

function commentTimeLabel(ms: unknown): string {
  // A missing time or 0 becomes NaN and thus an empty label; otherwise 0 would show as a day
  // around the start of 1970.
  const date = new Date(Number(ms) || NaN);
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString('zh-CN', { month: 'long', day: 'numeric' });
}

async function submitDetailComment() {
  if (detailCommentSubmitBusy || !detailCommentSong) return;
  const config = detailCommentsConfig(detailCommentSong);
  if (!config?.canWrite) {
    showToast('当前平台评论只读');
    return;
  }
  if (!ensureLoggedInForAction(config.provider)) return;
  const input = document.getElementById('detail-comment-input') as HTMLInputElement | null;
  const button = document.getElementById('detail-comment-submit') as HTMLButtonElement | null;
  const content = input?.value.trim();
  if (!input || !content) {
    showToast('先输入评论内容');
    return;
  }

  // Flag and button change together. The flag is set even when the button isn't there.
  const showSending = (sending: boolean) => {
    detailCommentSubmitBusy = sending;
    if (!button) return;
    button.disabled = sending;
    button.textContent = sending ? '发送中' : '发送';
  };
  showSending(true);
  try {
    const reply = await apiJson(config.writeUrl, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ id: config.id, content }),
    });
    // `success` and `created` count as failure when they are exactly false; a reply that lacks
    // them passes.
    if (!reply || reply.error || reply.success === false || reply.created === false) {
      throw new Error(reply?.message || reply?.error || 'COMMENT_CREATE_FAILED');
    }
    // Cleared after success only, so a failed comment can be sent again without retyping.
    input.value = '';
    showToast('评论已发布');
    // Uses the song and number of the view that is open now, which may have changed during the
    // request; after closing there is none. The loader handles its own errors, so a failed reload
    // isn't reported as a failed comment.
    if (detailCommentSong) await loadDetailComments(detailCommentSong, trackDetailSeq);
  } catch (error) {
    const { message } = error as Error;
    showToast(`评论发布失败${message ? `: ${message}` : ''}`);
  } finally {
    showSending(false);
  }
}
