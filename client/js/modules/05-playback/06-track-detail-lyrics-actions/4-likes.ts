// Likes on the listener's accounts, and what every action on an account shares: which services allow it, how they name
// a song, and whether somebody is signed in. Owns the contents of `likedSongMap` and `likeBusyMap`.

const QISHUI_LIKE_ACCOUNT_ACTIONS_ENABLED = true;
/**
 * Turning this off makes `collect` false and empties `playlistAddUrl` in the qishui entry below,
 * while `playlistTracksUrl` stays, so its playlists can still be read.
 */
const QISHUI_PLAYLIST_WRITE_ACTIONS_ENABLED = true;

/** A service, or "local" for what no account holds. */
type SongAccount = ServiceKey | 'local';

/**
 * The booleans say what a service allows and the addresses say where to send it. Callers test
 * both, so an entry with a flag but no address counts as unsupported.
 */
interface SongAccountAdapter {
  provider: ServiceKey;
  label: string;
  like: boolean;
  collect: boolean;
  createPlaylist: boolean;
  /**
   * Chooses the wording of the refusal and blocks nothing by itself; the false flags beside it do
   * that.
   */
  readOnly?: boolean;
  likeCheckUrl?: string;
  /**
   * Name of the query parameter that carries the comma-joined identifiers in a like check.
   */
  likeCheckParam?: string;
  likeUrl?: string;
  playlistAddUrl?: string;
  playlistCreateUrl?: string;
  playlistTracksUrl?: string;
}

/**
 * The Record type makes the compiler ask for an entry for every service. These objects also serve
 * as Map keys in `syncLikeStatusForSongs`, so look-ups must hand out the same object each time and
 * not a copy, or one service would be split into several groups.
 */
const SONG_ACCOUNT_ACTION_ADAPTERS: Record<ServiceKey, SongAccountAdapter> = {
  netease: {
    provider: 'netease',
    label: SERVICE_NAMES.netease.name,
    like: true,
    collect: true,
    createPlaylist: true,
    likeCheckUrl: '/api/song/like/check',
    likeCheckParam: 'ids',
    likeUrl: '/api/song/like',
    playlistAddUrl: '/api/playlist/add-song',
    playlistCreateUrl: '/api/playlist/create',
    playlistTracksUrl: '/api/playlist/tracks',
  },
  kugou: {
    provider: 'kugou',
    label: SERVICE_NAMES.kugou.name,
    like: true,
    collect: true,
    createPlaylist: false,
    likeCheckUrl: '/api/kugou/song/like/check',
    likeCheckParam: 'hashes',
    likeUrl: '/api/kugou/song/like',
    playlistAddUrl: '/api/kugou/playlist/add-song',
    playlistCreateUrl: '',
    playlistTracksUrl: '/api/kugou/playlist/tracks',
  },
  spotify: {
    provider: 'spotify',
    label: SERVICE_NAMES.spotify.name,
    like: true,
    collect: true,
    createPlaylist: true,
    likeCheckUrl: '/api/spotify/song/like/check',
    likeCheckParam: 'ids',
    likeUrl: '/api/spotify/song/like',
    playlistAddUrl: '/api/spotify/playlist/add-song',
    playlistCreateUrl: '/api/spotify/playlist/create',
    playlistTracksUrl: '/api/spotify/playlist/tracks',
  },
  qishui: {
    provider: 'qishui',
    label: SERVICE_NAMES.qishui.name,
    like: QISHUI_LIKE_ACCOUNT_ACTIONS_ENABLED,
    collect: QISHUI_PLAYLIST_WRITE_ACTIONS_ENABLED,
    createPlaylist: false,
    likeCheckUrl: QISHUI_LIKE_ACCOUNT_ACTIONS_ENABLED ? '/api/qishui/song/like/check' : '',
    likeCheckParam: 'ids',
    likeUrl: QISHUI_LIKE_ACCOUNT_ACTIONS_ENABLED ? '/api/qishui/song/like' : '',
    playlistAddUrl: QISHUI_PLAYLIST_WRITE_ACTIONS_ENABLED ? '/api/qishui/playlist/add-song' : '',
    playlistCreateUrl: '',
    playlistTracksUrl: '/api/qishui/playlist/tracks',
  },
  qq: {
    provider: 'qq',
    label: SERVICE_NAMES.qq.name,
    like: false,
    collect: false,
    createPlaylist: false,
    readOnly: true,
  },
};

// ---- A song on its service's account ----

/** The account that knows the song. */
function songAccountProvider(song?: Song | null): SongAccount {
  // No song at all and podcasts count as 'local' too, which keeps account actions away from them
  // without a test of their own.
  const isOwn = !song || isLocalSong(song) || song.type === 'podcast' || song.source === 'podcast';
  return isOwn ? 'local' : songProviderKey(song);
}

function songAccountAdapter(songOrProvider?: Song | SongAccount | null): SongAccountAdapter | null {
  // A string is taken as the name of a service, anything else as a song. 'local' has no adapter,
  // so callers must expect null.
  const provider = typeof songOrProvider === 'string' ? songOrProvider : songAccountProvider(songOrProvider);
  return isServiceKey(provider) ? SONG_ACCOUNT_ACTION_ADAPTERS[provider] : null;
}

/** All identifiers by which the service may name the song, the best first. */
function songAccountIdentityValues(song?: Song | null, provider = songAccountProvider(song)): string[] {
  const { id, providerSongId, hash, audioHash, fileHash, spotifyId, trackId, track_id } = song ?? {};
  // The order matters: the first value that isn't empty is sent to the service and forms the state
  // key. The others only help to recognise the same song in a playlist.
  const ids: Partial<Record<SongAccount, (string | number | undefined)[]>> = {
    kugou: [hash, audioHash, fileHash, providerSongId, id],
    spotify: [spotifyId, providerSongId, id, spotifyTrackIdFromUri(song?.spotifyUri || song?.uri)],
    qishui: [providerSongId, trackId, track_id, id],
  };
  // A service without a list above is known by `id` alone. Missing values become empty texts here
  // and are dropped in the next step.
  const texts = (ids[provider] ?? [id]).map(value => String(value ?? '').trim());
  // Kugou values are lowercased so that one hash written in two cases stays one identifier. With
  // hash 'AB12', audioHash 'ab12' and id 7 the result is ['ab12', '7'].
  return [...new Set(provider === 'kugou' ? texts.map(text => text.toLowerCase()) : texts)].filter(Boolean);
}

function spotifyTrackIdFromUri(uri?: string): string {
  // 'spotify:track:abc' gives 'abc'; a URI of another kind gives an empty text, which the caller
  // filters out.
  return uri && /^spotify:track:/i.test(uri) ? uri.slice(uri.lastIndexOf(':') + 1) : '';
}

function songAccountId(song?: Song | null, provider?: SongAccount): string {
  return songAccountIdentityValues(song, provider)[0] ?? '';
}

function songAccountStateKey(song?: Song | null): string {
  const id = songAccountId(song);
  // Gives 'netease:42' for a netease song with id 42. Without an identifier the result is empty
  // and not 'netease:', so callers can test the key itself. `checkLikedBatch` builds the same form
  // by hand, so the two must change together.
  return id && `${songAccountProvider(song)}:${id}`;
}

function playlistAccountProvider(playlist?: Partial<PlaylistRecord> | null): ServiceKey {
  return normalizeAccountProviderKey(String(playlist?.provider || playlist?.source || '').toLowerCase());
}

// ---- What an account allows ----

function isSongAccountLoggedIn(provider?: ServiceKey): boolean {
  // Two services need more than `loggedIn`: Kugou also its playback key, Qishui also a web session
  // or a cookie. Until then their actions ask for a sign-in.
  const { loggedIn, playbackKeyReady, webSession, cookieReady } = platformStatus(provider);
  if (provider === 'kugou') return !!(loggedIn && playbackKeyReady);
  if (provider === 'qishui') return !!(loggedIn && (webSession || cookieReady));
  return !!loggedIn;
}

/** Asks for a sign-in when there is none; the action then ends here. */
function ensureLoggedInForAction(provider: ServiceKey = 'netease'): boolean {
  if (isSongAccountLoggedIn(provider)) return true;
  showToast(`登录${songAccountAdapter(provider)?.label ?? '对应平台'}后可同步账号收藏`);
  showLoginModal({ provider });
  return false;
}

function songAccountUnsupportedMessage(provider: SongAccount, action: 'like' | 'collect'): string {
  const adapter = songAccountAdapter(provider);
  // Read-only comes first, so such a service gets its own explanation. The action changes the
  // wording for local files alone.
  if (adapter?.readOnly) return `${adapter.label}当前仅支持读取账号收藏，暂不支持写回`;
  if (provider === 'qishui') return '汽水音乐当前会话暂不支持此账号操作';
  if (provider === 'local') return `本地文件暂不支持同步${action === 'collect' ? '到歌单' : '红心'}`;
  return `${adapter?.label ?? '当前平台'}暂不支持此操作`;
}

// ---- Liked state ----

/** As its service last told; for a song that nobody has asked about, false. */
function isSongLiked(song?: Song | null): boolean {
  return !!likedSongMap[songAccountStateKey(song)];
}

/**
 * Records what the caller already knows, without asking a service or redrawing hearts. Songs
 * without an identifier are skipped, as they have no key.
 */
function markSongsLiked(songs: Song[] | undefined, liked: boolean) {
  for (const song of songs ?? []) {
    const key = songAccountStateKey(song);
    if (key) likedSongMap[key] = !!liked;
  }
}

/** Asks the services which of the songs are liked, each in batches, all at once. */
function syncLikeStatusForSongs(songs?: Song[] | null, request?: ApiRequestOptions) {
  // One set of identifiers per service, so a song that is listed twice is asked about once.
  const groups = new Map<SongAccountAdapter, Set<string>>();
  for (const song of songs ?? []) {
    const adapter = songAccountAdapter(song);
    const id = songAccountId(song);
    // Skipped songs keep whatever state the map already holds for them; being signed out doesn't
    // clear it.
    if (!adapter?.like || !adapter.likeCheckUrl || !id || !isSongAccountLoggedIn(adapter.provider)) continue;
    groups.set(adapter, (groups.get(adapter) ?? new Set()).add(id));
  }
  // Leaves before the token is raised, so a call with nothing to ask doesn't age the checks under
  // way.
  if (!groups.size) return;

  // Numbers the checks in order of their start. A check with token 5 is still accepted when the
  // counter stands at 8 and is dropped at 9.
  const token = ++likeStatusToken;
  const sizes: Partial<Record<ServiceKey, number>> = { spotify: 40, qishui: 40, kugou: 50 };
  // Replies stay welcome until three newer checks have started.
  const isCurrent = () => token >= likeStatusToken - 3;
  const checks = [...groups].flatMap(([adapter, idSet]) => {
    const ids = [...idSet];
    const size = sizes[adapter.provider] ?? 200;
    // Ninety Spotify songs at 40 a batch make Math.ceil(90 / 40) = 3 requests with 40, 40 and 10
    // identifiers.
    return Array.from({ length: Math.ceil(ids.length / size) }, (_, batch) =>
      checkLikedBatch(adapter, ids.slice(batch * size, (batch + 1) * size), isCurrent, request),
    );
  });
  // Each batch catches its own errors, so one that fails doesn't keep the others from being shown.
  // The hearts are redrawn once, after the last batch.
  void Promise.all(checks).then(() => {
    if (isCurrent()) refreshLikeControls('like-status-sync', { scrollCurrent: miniQueueOpen });
  });
}

async function checkLikedBatch(
  adapter: SongAccountAdapter,
  ids: string[],
  isCurrent: () => boolean,
  request?: ApiRequestOptions,
) {
  const { provider, likeCheckUrl, likeCheckParam } = adapter;
  try {
    const reply = await apiJson(`${likeCheckUrl}?${likeCheckParam}=${urlPart(ids.join(','))}`, request);
    // Tested after the wait, because newer checks may have started in the meantime.
    if (!reply?.liked || !isCurrent()) return;
    for (const id of ids) {
      const liked = reply.liked[id];
      // A list that Qishui hasn't read to its end can't say that a song is missing.
      const isUnsure = provider === 'qishui' && reply.complete === false && !liked;
      // An identifier that the reply leaves out keeps its old state. With an incomplete Qishui
      // list a true is stored and a false is ignored.
      if (liked != null && !isUnsure) likedSongMap[`${provider}:${id}`] = !!liked;
    }
  } catch (error) {
    if ((error as Error).name !== 'AbortError') console.warn(`${provider} like check failed:`, error);
  }
}

function syncLikeStatusForSong(song?: Song | null) {
  // Where the service has no likes, there is nothing to ask and the heart is just redrawn from the
  // map.
  if (song && songAccountAdapter(song)?.like) syncLikeStatusForSongs([song], { forTrack: true });
  else updateLikeButtons(song);
}

/** Whether a playlist is the account's own list of liked songs; its id may carry the service in front. */
function isLikedPlaylistContext(id: unknown, title?: string, meta?: Partial<PlaylistRecord> | null): boolean {
  // 'kugou:12' splits into 'kugou' and '12'. A plain '12' doesn't match, so the service comes from
  // `meta` and the whole id is compared.
  const [, service, plainId] = /^(netease|qq|kugou|qishui|spotify):(.*)$/.exec(String(id ?? '')) ?? [];
  const provider = service ?? playlistAccountProvider(meta);
  // Service and id must both match, since two services may use the same id.
  const own = userPlaylists.find(
    playlist => playlistAccountProvider(playlist) === provider && String(playlist.id) === (plainId ?? String(id ?? '')),
  );
  if (Number(own?.specialType) === 5) return true;
  // The given title goes before the name in `meta`, and the name in `userPlaylists` comes last. A
  // caller that passes just an id, as collecting does, relies on that last one.
  const text = String(title || meta?.name || '').trim() || own?.name || '';
  return /我喜欢|喜欢的音乐|liked/i.test(text);
}

// ---- Hearts ----

function refreshLikeControls(label: string, queueOpts?: { scrollCurrent: boolean }) {
  // Hearts stand in the control bar, the queue and the search results, and all read
  // `likedSongMap`. A change to the map has to be followed by this, or they disagree.
  updateLikeButtons();
  safeRenderQueuePanel(label, queueOpts);
  refreshSearchResultActionStates();
}

/** The heart and the collect button of the control bar. */
function updateLikeButtons(song: Song | null = controlBarSong()) {
  // The default applies when the argument is left out or undefined. An explicit null stays null
  // and shows an empty heart.
  const heart = document.getElementById('heart-btn');
  if (heart) {
    showHeartState(heart, song);
    heart.classList.toggle('busy', !!likeBusyMap[songAccountStateKey(song)]);
  }
  document.getElementById('collect-btn')?.classList.toggle('busy', collectBusy);
}

function refreshSearchResultActionStates() {
  // The index points into `playlist` as it is now, so the rows must have been drawn from that same
  // list.
  for (const heart of $results?.querySelectorAll<HTMLElement>('[data-like-index]') ?? []) {
    showHeartState(heart, playlist[Number(heart.dataset.likeIndex)]);
  }
}

function showHeartState(heart: HTMLElement, song?: Song | null) {
  const liked = isSongLiked(song);
  heart.classList.toggle('liked', liked);
  heart.title = liked ? '取消红心' : '红心喜欢';
  heart.setAttribute('aria-label', heart.title);
}

function heartIconSvg(): string {
  return (
    '<svg class="heart-svg" viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">' +
    '<path d="M12 19.3C7 16 4.4 13 4.4 9.7a4.2 4.2 0 0 1 7.6-2.5 4.2 4.2 0 0 1 7.6 2.5c0 3.3-2.6 6.3-7.6 9.6Z"/></svg>'
  );
}

function playlistPlusIconSvg(): string {
  return (
    '<svg width="15" height="15" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.9" ' +
    'stroke-linecap="round" aria-hidden="true"><path d="M5 7h13M5 12h8M5 17h6M17 13v7M13.5 16.5h7"/></svg>'
  );
}

// ---- Liking ----

/** The heart turns at once and turns back when the service refuses. */
async function toggleLikeSong(song?: Song | null) {
  const provider = songAccountProvider(song);
  const adapter = songAccountAdapter(provider);
  // Support is tested before the sign-in, so nobody is asked to sign in for something the service
  // can't do.
  if (!adapter?.like || !adapter.likeUrl) {
    showToast(songAccountUnsupportedMessage(provider, 'like'));
    return;
  }
  if (!ensureLoggedInForAction(adapter.provider)) return;
  const id = songAccountId(song);
  const key = songAccountStateKey(song);
  if (!key) {
    showToast(`当前歌曲缺少${adapter.label}歌曲标识`);
    return;
  }
  // A second click on the same song is ignored until the first is answered. Other songs have keys
  // of their own and can be toggled meanwhile.
  if (likeBusyMap[key]) return;

  // A song that nobody has asked about counts as not liked, so its first click likes it.
  const next = !likedSongMap[key];
  likeBusyMap[key] = true;
  likedSongMap[key] = next;
  refreshLikeControls('like-toggle-optimistic');
  try {
    const reply = await apiJson(adapter.likeUrl, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ id, like: next, song }),
    });
    // An empty reply counts as accepted here, whereas collecting a song treats it as a failure.
    if (reply?.error || reply?.success === false) throw new Error(reply.error || reply.message || 'LIKE_FAILED');
    // The service's own answer goes before the wish. If it tells false after a like, the heart
    // turns back and the liked playlist is left alone.
    likedSongMap[key] = !!(reply?.liked ?? next);
    if (likedSongMap[key] === next) updateLikedPlaylist(song!, next);
    showToast(next ? '已加入红心喜欢' : '已取消红心');
  } catch (error) {
    likedSongMap[key] = !next;
    showToast(likeFailureMessage(requestErrorText(error), adapter.label));
  } finally {
    // The busy mark has to go before the redraw, because `updateLikeButtons` reads it to set the
    // 'busy' class.
    delete likeBusyMap[key];
    refreshLikeControls('like-toggle-final');
  }
}

function likeFailureMessage(text: string, label: string): string {
  // Missing rights are looked for first, so a text that mentions both rights and a login asks for
  // a new authorisation.
  if (/scope|permission/i.test(text)) return '当前授权缺少收藏写入权限，请重新授权';
  if (/LOGIN_REQUIRED|AUTH_REQUIRED/.test(text)) return `${label}登录状态已失效，请重新登录`;
  return text ? `红心操作失败: ${text}` : '红心操作失败';
}

function toggleLikeCurrent() {
  return toggleLikeSong(controlBarSong());
}

function toggleLikeSearchResult(i: number) {
  // Without this test an index outside the list would count as a local song and bring up the
  // message for local files.
  if (playlist[i]) return toggleLikeSong(playlist[i]);
}

function toggleLikeQueueIndex(i: number) {
  if (playQueue[i]) return toggleLikeSong(playQueue[i]);
}

function toggleLikeDetailSong(song?: Song | null) {
  if (song) return toggleLikeSong(song);
}
