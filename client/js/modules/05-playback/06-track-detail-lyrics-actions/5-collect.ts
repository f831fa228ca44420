// Collecting a song into one of the listener's own playlists, and making a new one for it. Sets `collectTargetSong`, the
// song that the dialog is open for, and `collectBusy`.

var collectRefresh: object | null = null; // the load of the playlists that the dialog waits for
/**
 * Kept as text, like the row attributes it is compared with. It outlives a redraw of the list, so
 * the mark can be put back on the new rows.
 */
var collectBusyPid = ''; // the playlist that a song is being added to
/**
 * Stops a second request for the same song while the first one runs.
 */
var newPlaylistSong: Song | null = null; // the song that a playlist is being made for

function openCollectModal(song?: Song | null) {
  const provider = songAccountProvider(song);
  if (!canCollect(provider)) {
    showToast(songAccountUnsupportedMessage(provider, 'collect'));
    return;
  }
  // A missing song was already turned away above as 'local', so the test for it mainly serves the
  // type checker.
  if (!song || !ensureLoggedInForAction(provider)) return;
  // Has to be set before the refresh, which draws the dialog for this song at once, before its
  // first wait.
  collectTargetSong = song;
  void refreshCollectPlaylists();
  openAnimatedModal(document.getElementById('collect-modal'));
}

function openCollectModalForCurrent() {
  openCollectModal(controlBarSong());
}

function collectSearchResult(i: number) {
  collectDetailSong(playlist[i]);
}

function collectQueueIndex(i: number) {
  collectDetailSong(playQueue[i]);
}

/** For a row of the shelf or the details: asks which playlist takes the song. */
function collectDetailSong(song?: Song | null) {
  // Rows pass whatever their index finds. Without the test a missing song would bring up the
  // message for local files.
  if (song) openCollectModal(song);
}

/** Also forgets which song was to be collected. */
function closeCollectModal() {
  // The clearing is handed over as a callback, so code after a call can't count on
  // `collectTargetSong` being null yet.
  closeAnimatedModal(document.getElementById('collect-modal'), () => {
    collectTargetSong = null;
    const input = document.getElementById('collect-new-name') as HTMLInputElement | null;
    if (input) input.value = '';
    document.getElementById('collect-list')?.replaceChildren();
  });
}

/**
 * A true result also narrows the type to a service, which `ensureLoggedInForAction` requires.
 */
function canCollect(provider: SongAccount): provider is ServiceKey {
  const adapter = songAccountAdapter(provider);
  return !!(adapter?.collect && adapter.playlistAddUrl);
}

// ---- The dialog ----

/** Shows what is known already, then the playlists as the services have them now. */
async function refreshCollectPlaylists() {
  // A new object marks this load. If a second one starts before the first ends, the first finds
  // another object here and leaves it in place. It is set before drawing so that an empty list
  // shows as loading.
  const refresh = (collectRefresh = {});
  renderCollectModal();
  try {
    await refreshUserPlaylists(true);
  } finally {
    // Cleared before the redraw, or an empty list would go on showing as loading. A dialog that
    // was closed meanwhile has no song and isn't drawn.
    if (collectRefresh === refresh) collectRefresh = null;
    if (collectTargetSong) renderCollectModal();
  }
}

function renderCollectModal() {
  const current = document.getElementById('collect-current');
  const list = document.getElementById('collect-list');
  if (!current || !list) return;
  const song = collectTargetSong ?? {};
  current.innerHTML = `
    <div class="media-row">${mediaCoverHtml(songCoverSrc(song, 80))}
      <span class="media-text"><b>${escHtml(song.name || '当前歌曲')}</b><small>${escHtml(song.artist)}</small></span>
    </div>`;

  // Read before the rows are replaced. The list is animated when rows first appear, and the redraw
  // after loading doesn't play it again.
  const hadRows = !!list.querySelector('[data-collect-pid]');
  list.innerHTML = collectListHtml(songAccountProvider(song));
  // The new rows have lost their 'busy' class, so an addition under way is marked again.
  setCollectBusyPid(collectBusyPid, collectBusy);
  if (!hadRows) animateListItems(list, '[data-collect-pid]', { x: 0, y: 6, stagger: 0.012, duration: 0.18, limit: 18 });
}

function collectListHtml(provider: SongAccount): string {
  const adapter = songAccountAdapter(provider);
  if (!adapter?.collect) return emptyLineHtml(songAccountUnsupportedMessage(provider, 'collect'));
  if (!isSongAccountLoggedIn(adapter.provider)) return emptyLineHtml(`登录${adapter.label}后显示你的歌单`);
  // The placeholder is for a first load with nothing to show; playlists known already stay visible
  // while they are refreshed.
  if (!userPlaylists.length && collectRefresh) return miniQueueSkeleton();
  // A song can go only into a playlist of its own service. Subscribed and virtual playlists are
  // left out.
  const writable = userPlaylists.filter(
    record => playlistAccountProvider(record) === provider && !record.subscribed && !record.virtual,
  );
  if (!writable.length) {
    // Tells a failed load apart from an account that has no playlist to write to.
    const failed = playlistCatalogSyncState.providers[adapter.provider]?.error;
    return emptyLineHtml(failed ? '歌单载入失败，请稍后再试' : '还没有可写入的歌单，可以先新建一个');
  }
  // The id sits in a data attribute and the handler reads it from there, so it needs escaping for
  // HTML but not for script.
  return writable
    .map(
      ({ id, name, cover, trackCount }) => `
        <button class="media-row" data-collect-pid="${escHtml(id)}"
          onclick="addCollectTargetToPlaylist(this.dataset.collectPid)">
          ${mediaCoverHtml(coverUrlWithSize(cover, 80))}
          <span class="media-text"><b>${escHtml(name)}</b><small>${Number(trackCount) || 0} 首</small></span>
        </button>`,
    )
    .join('');
}

function setCollectBusyPid(pid: string | number, busy: boolean) {
  collectBusyPid = busy ? String(pid) : '';
  for (const row of document.querySelectorAll<HTMLElement>('#collect-list [data-collect-pid]')) {
    row.classList.toggle('busy', busy && row.dataset.collectPid === collectBusyPid);
  }
}

// ---- Adding ----

async function addCollectTargetToPlaylist(pid?: string | number) {
  // Held in a local variable, because the dialog may be closed or opened for another song during
  // the request.
  const song = collectTargetSong;
  // One flag serves all songs, so a second addition is ignored until the first has ended.
  if (collectBusy || !song || !pid) return;
  const provider = songAccountProvider(song);
  const adapter = songAccountAdapter(provider);
  if (!adapter || !canCollect(provider)) {
    showToast(songAccountUnsupportedMessage(provider, 'collect'));
    return;
  }
  // Tested again although opening did so, since the sign-in may have ended while the dialog stood
  // open.
  if (!ensureLoggedInForAction(provider)) return;

  collectBusy = true;
  setCollectBusyPid(pid, true);
  updateLikeButtons();
  showToast('正在收藏到歌单...');
  try {
    const id = songAccountId(song, provider);
    // Thrown inside the try, so the busy state set above is cleared on this path too.
    if (!id) throw new Error(`当前歌曲缺少${adapter.label}歌曲标识`);
    const reply = await apiJson(adapter.playlistAddUrl!, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ pid, id, song }),
    });
    if (!reply || reply.error || reply.success === false) throw new Error(collectResultMessage(reply));
    showToast('已收藏到歌单');
    if (collectTargetSong === song) closeCollectModal(); // it may be open for another song by now
    // The service is put in front because the bare id doesn't tell it. Adding to the liked list
    // changes the heart, so its state is asked for again.
    if (isLikedPlaylistContext(`${provider}:${pid}`)) syncLikeStatusForSongs([song]);
    void refreshUserPlaylists(true);
    reloadPlaylistPanelDetail(provider, pid);
    // Runs after the listener has been told of the success. A song that isn't found leads to a
    // console warning and undoes nothing.
    setTimeout(async () => {
      if (await verifySongInPlaylist(pid, song)) return;
      console.warn(`${provider} collect submitted but verify did not find song yet:`, pid, id);
    }, 900);
  } catch (error) {
    showToast(requestErrorText(error) || '收藏失败');
  } finally {
    // Must be false before `updateLikeButtons`, which reads it for the collect button.
    collectBusy = false;
    setCollectBusyPid(pid, false);
    updateLikeButtons();
  }
}

function collectResultMessage(reply?: any): string {
  const text = String(reply?.error || reply?.message || reply?.msg || '');
  if (/LOGIN_REQUIRED|AUTH_REQUIRED/i.test(text)) return '平台登录状态已失效，请重新登录';
  if (/SCOPE|PERMISSION/i.test(text)) return '当前授权缺少收藏写入权限，请重新授权';
  // "The playlist does not exist" says the opposite of "exists already".
  const affirmed = text.replace(/(no[tn]|n['’]?t|no longer)[\s_-]*exist/gi, '');
  // 'playlist does not exist' loses 'not exist' and falls through to the general failure, while
  // 'track already exists' stays whole and matches.
  if (/exist|already|重复|已存在/i.test(affirmed)) return '歌曲已在歌单中';
  return text ? `收藏失败: ${text}` : '收藏失败';
}

// ---- Checking that it arrived ----

/** Looks at the playlist's first and last page, where services put new songs, up to three times. */
async function verifySongInPlaylist(pid: string | number, song: Song): Promise<boolean> {
  const provider = songAccountProvider(song);
  const adapter = songAccountAdapter(provider);
  if (!pid || !adapter?.playlistTracksUrl || !songAccountId(song, provider)) return false;
  const limit = provider === 'spotify' || provider === 'qishui' ? 50 : 200;
  // Pauses before each attempt in milliseconds; the three together wait 1180 besides the requests.
  for (const delay of [0, 360, 820]) {
    if (delay) await new Promise(resolve => setTimeout(resolve, delay));
    try {
      const first = await apiJson(playlistTracksPageUrl(adapter, pid, 0, limit));
      if (playlistContainsAccountSong(first?.tracks, song, provider)) return true;
      const size = Number(first?.total || first?.playlist?.trackCount) || 0;
      // The first page held everything, or the size is unknown, so there is no last page to read
      // and the next attempt follows.
      if (size <= limit) continue;
      // With 230 songs and a limit of 200 the offset is 30, which covers songs 30 to 229. The
      // overlap with the first page does no harm.
      const last = await apiJson(playlistTracksPageUrl(adapter, pid, size - limit, limit));
      if (playlistContainsAccountSong(last?.tracks, song, provider)) return true;
    } catch (error) {
      // An error costs one attempt; the remaining ones still run.
      console.warn(`${provider} collect verify failed:`, error);
    }
  }
  return false;
}

function playlistTracksPageUrl(adapter: SongAccountAdapter, pid: string | number, offset = 0, limit = 0): string {
  // Zero leaves a parameter out, so a first page has no offset: '?id=7&limit=200'.
  const page = (limit ? `&limit=${limit}` : '') + (offset ? `&offset=${offset}` : '');
  return `${adapter.playlistTracksUrl}?id=${urlPart(pid)}${page}`;
}

function playlistContainsAccountSong(tracks: Song[] | undefined, song: Song, provider?: SongAccount): boolean {
  // One shared identifier is enough, because a playlist may name the song by another of its fields
  // than the one that was sent.
  const expected = new Set(songAccountIdentityValues(song, provider));
  return !!tracks?.some(track => songAccountIdentityValues(track, provider).some(value => expected.has(value)));
}

// ---- A new playlist ----

async function createPlaylistFromCollect() {
  const song = collectTargetSong;
  const provider = songAccountProvider(song);
  const adapter = songAccountAdapter(provider);
  if (!adapter?.createPlaylist || !adapter.playlistCreateUrl) {
    showToast(`${adapter?.label ?? '当前平台'}暂不支持在 Vorlane 内新建歌单`);
    return;
  }
  // Blocks the same song only. By here `song` isn't null, since a missing one has no adapter.
  if (newPlaylistSong === song || !ensureLoggedInForAction(adapter.provider)) return;
  const input = document.getElementById('collect-new-name') as HTMLInputElement | null;
  const name = input?.value.trim();
  if (!input || !name) {
    showToast('先输入歌单名称');
    return;
  }
  newPlaylistSong = song;
  try {
    const reply = await apiJson(adapter.playlistCreateUrl, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ name }),
    });
    if (reply?.error || reply?.success === false) throw new Error(reply.error);
    input.value = '';
    showToast('歌单已创建');
    // Waits for the new list, so that the new playlist can have its row before the song is added
    // to it.
    await refreshCollectPlaylists();
    // If the dialog was closed or moved to another song meanwhile, the playlist stays without the
    // song.
    if (reply?.playlist?.id && collectTargetSong === song) void addCollectTargetToPlaylist(reply.playlist.id);
  } catch {
    showToast('创建歌单失败');
  } finally {
    // Another song may have taken the variable since, and its mark must stay.
    if (newPlaylistSong === song) newPlaylistSong = null;
  }
}
