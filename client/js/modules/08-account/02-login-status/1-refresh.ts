// Asks the backend who is signed in, and lets the rest of the program follow: playlists, likes, the home page and the
// account button. Owns the five login records together with the steps of the login dialog.

const LOGIN_STATUS_INTERVAL_MS = 45000;
const QQ_FORCED_CHECK_GAP_MS = 8000;

// The services that are asked again and again; NetEase is asked at the start and after a sign-in, until it answers.
type TimedLoginService = Exclude<ServiceKey, 'netease'>;

interface TimedLoginRules {
  label: string;
  path: string;
  toRecord: (reply?: any) => ProviderLoginStatus;
  // Notices: the session ran out, the account is signed out, the session may have run out.
  expired: string;
  signedOut: string;
  stale?: string;
}

interface LoginCheck {
  number: number;
  before: ProviderLoginStatus;
}

const timedLoginRules: Record<TimedLoginService, TimedLoginRules> = {
  qq: {
    label: 'QQ',
    path: '/api/qq/login/status',
    toRecord: normalizeQQLoginStatus,
    expired: 'QQ 音乐登录已失效',
    signedOut: 'QQ 音乐已掉登录',
    stale: 'QQ 音乐登录状态可能已失效',
  },
  kugou: {
    label: 'Kugou',
    path: '/api/kugou/login/status',
    toRecord: normalizeKugouLoginStatus,
    expired: '酷狗音乐登录已失效',
    signedOut: '酷狗音乐已掉登录',
    stale: '酷狗音乐登录状态可能已失效',
  },
  qishui: {
    label: 'Qishui',
    path: '/api/qishui/status',
    toRecord: normalizeQishuiLoginStatus,
    expired: '汽水音乐授权已清除',
    signedOut: '汽水音乐授权已清除',
  },
  spotify: {
    label: 'Spotify',
    path: '/api/spotify/status',
    toRecord: normalizeSpotifyLoginStatus,
    expired: 'Spotify 登录已失效',
    signedOut: 'Spotify 已退出',
  },
};

var loginCheckCount = 0;
// Which check a record came from. Those of sign-ins and sign-outs came from none.
const loginCheckNumbers = new WeakMap<ProviderLoginStatus, number>();
var qqForegroundChecksBound = false;

// ---- Which reply counts ----

function beginLoginCheck(provider: ServiceKey): LoginCheck {
  return { number: ++loginCheckCount, before: platformStatus(provider) };
}

/** Whether a later check, a sign-in or a sign-out has replaced the record meanwhile. */
function isLoginCheckOvertaken(provider: ServiceKey, { number, before }: LoginCheck): boolean {
  const record = platformStatus(provider);
  return record !== before && !(loginCheckNumbers.get(record)! < number);
}

/** What hangs on a login record may fail without harm to the record. */
function runLoginStep(tag: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    console.warn(tag, error);
  }
}

// ---- NetEase ----

/** The backend's reply, or nothing when it couldn't be had. */
async function refreshLoginStatus(): Promise<any> {
  const check = beginLoginCheck('netease');
  let reply: any;
  try {
    reply = await apiJson(`/api/login/status?t=${Date.now()}`);
  } catch (error) {
    console.warn('Login status failed:', error);
    loginStatusChecked = true;
    loginStatusCheckFailed = true;
    runLoginStep('[LoginRender]', renderUserBtn);
    return;
  }
  loginStatusChecked = true;
  loginStatusCheckFailed = false;
  if (isLoginCheckOvertaken('netease', check)) return loginStatus;

  loginStatus = reply || { loggedIn: false };
  loginCheckNumbers.set(loginStatus, check.number);
  runLoginStep('[LoginAudit]', () => auditProviderVipState('netease', loginStatus));
  if (loginStatus.loggedIn && !check.before.loggedIn) showFirstAccount();
  runLoginStep('[LoginRender]', renderUserBtn);
  if (loginStatus.loggedIn) {
    loadAccountLibrary();
    syncLikeStatusForSongs([...playQueue, ...playlist]);
  } else {
    myPodcastCollections = [];
    myPodcastItems = {};
    likedSongMap = {};
    dropAccountPlaylists('netease', ACCOUNT_PROVIDER_KEYS.slice(1).flatMap(playlistCatalogProviderArray));
    updateLikeButtons();
  }
  return reply;
}

// ---- The other services ----

function refreshQQLoginStatus(options?: true | { forceVip?: boolean; reason?: string }): Promise<ProviderLoginStatus> {
  const forced = options === true || options?.forceVip;
  return refreshTimedLogin('qq', forced ? '&forceVip=1' : '');
}

function refreshKugouLoginStatus(): Promise<ProviderLoginStatus> {
  return refreshTimedLogin('kugou');
}

function refreshQishuiLoginStatus(): Promise<ProviderLoginStatus> {
  return refreshTimedLogin('qishui');
}

/** Asks the backend, and fills `spotifyLoginStatus` and all that shows it. */
function refreshSpotifyLoginStatus(): Promise<ProviderLoginStatus> {
  return refreshTimedLogin('spotify');
}

/** Has the backend check the QQ membership anew, though not at every call. */
async function refreshQQVipStatusNow(label = 'manual'): Promise<ProviderLoginStatus> {
  if (timeSince(qqLoginStatusLastForcedAt) < QQ_FORCED_CHECK_GAP_MS) return qqLoginStatus;
  qqLoginStatusLastForcedAt = Date.now();
  return refreshQQLoginStatus({ forceVip: true, reason: label });
}

async function refreshTimedLogin(service: TimedLoginService, query = ''): Promise<ProviderLoginStatus> {
  const { label, path, toRecord } = timedLoginRules[service];
  const check = beginLoginCheck(service);
  let reply: any;
  let failed = false;
  try {
    reply = await apiJson(`${path}?t=${Date.now()}${query}`);
  } catch (error) {
    console.warn(`${label} login status failed:`, error);
    failed = true;
  }
  const before = platformStatus(service);
  if (isLoginCheckOvertaken(service, check)) return before;

  const status = failed ? unreachedLoginRecord(service) : toRecord(reply);
  setPlatformStatus(service, status);
  loginCheckNumbers.set(status, check.number);
  if (!failed) {
    runLoginStep('[LoginAudit]', () => auditProviderVipState(service, status));
    followTimedLogin(service, before, status);
  }
  runLoginStep('[LoginRender]', renderUserBtn);
  return status;
}

/** A QQ session outlives a backend that doesn't answer; its membership then counts as unsure. */
function unreachedLoginRecord(service: TimedLoginService): ProviderLoginStatus {
  if (service !== 'qq' || !qqLoginStatus.loggedIn) return timedLoginRules[service].toRecord();
  const unsure = { stale: true, membershipStale: true, vipProbeAvailable: false, vipSyncState: 'stale' };
  return normalizeQQLoginStatus({ ...qqLoginStatus, ...unsure });
}

function followTimedLogin(service: TimedLoginService, before: ProviderLoginStatus, status: ProviderLoginStatus): void {
  const { expired, signedOut, stale } = timedLoginRules[service];
  const wasLoggedIn = keepWasLoggedIn(service, status.loggedIn);
  if (!status.loggedIn) {
    if (before.loggedIn || wasLoggedIn) showToast(status.stale ? expired : signedOut);
    homeDiscoverState.loaded = false;
    dropAccountPlaylists(service);
  } else if (!userPlaylists.some(pl => pl.provider === service)) {
    // An account may have none: what has been asked for once isn't asked for at every check.
    const catalogue = playlistCatalogSyncState.providers[service];
    const hasNone = wasLoggedIn && catalogue?.enabled && !catalogue.error && !catalogue.loaded;
    if (!hasNone) loadAccountLibrary(service !== 'kugou');
  } else if (status.stale && stale) {
    showToast(stale);
  }
  const isFound = status.loggedIn && !before.loggedIn;
  if (isFound || !hasPlatformLogin(activeAccountProvider)) showFirstAccount();
}

/** The first in the user's order, whichever service has answered first. */
function showFirstAccount(): void {
  activeAccountProvider = accountProviderOrder().find(hasPlatformLogin) ?? 'netease';
}

/** Remembers whether the service was found signed in, and tells how it was found before. */
function keepWasLoggedIn(service: TimedLoginService, loggedIn: boolean): boolean {
  const before = {
    qq: qqLoginWasLoggedIn,
    kugou: kugouLoginWasLoggedIn,
    qishui: qishuiLoginWasLoggedIn,
    spotify: spotifyLoginWasLoggedIn,
  };
  if (service === 'qq') qqLoginWasLoggedIn = loggedIn;
  else if (service === 'kugou') kugouLoginWasLoggedIn = loggedIn;
  else if (service === 'qishui') qishuiLoginWasLoggedIn = loggedIn;
  else spotifyLoginWasLoggedIn = loggedIn;
  return before[service];
}

// ---- What an account brings and takes along ----

function loadAccountLibrary(withHome = true): void {
  Object.assign(homeDiscoverState, { loaded: false, loggedIn: true });
  refreshUserPlaylists(true).catch(error => console.warn('[LoginPlaylists]', error));
  if (withHome) loadHomeDiscover(true);
}

function dropAccountPlaylists(provider: ServiceKey, others?: PlaylistRecord[]): void {
  const kept = userPlaylists.filter(pl => normalizeAccountProviderKey(pl.provider) !== provider);
  const hadSome = kept.length < userPlaylists.length;
  setPlaylistCatalogProviderArray(provider, []);
  userPlaylists = others ?? kept;
  applyUserPlaylistOrder();
  playlistCatalogRevision++;
  if (!hadSome) return;
  refreshUserPlaylists().catch(error => console.warn('[LoginPlaylists]', error));
  scheduleShelfRebuild('account-signed-out');
}

// ---- Again and again ----

function startQQLoginStatusAutoRefresh(): void {
  clearInterval(qqLoginAutoRefreshTimer);
  qqLoginAutoRefreshTimer = window.setInterval(() => {
    // The backend may start after the player.
    if (loginStatusCheckFailed) refreshLoginStatus();
    refreshQQLoginStatus({ reason: 'auto' });
  }, LOGIN_STATUS_INTERVAL_MS);
  if (qqForegroundChecksBound) return;
  qqForegroundChecksBound = true;
  const recheck = (label: string) => {
    if (!document.hidden && (qqLoginStatus.loggedIn || qqLoginWasLoggedIn)) refreshQQVipStatusNow(label);
  };
  window.addEventListener('focus', () => recheck('window-focus'));
  document.addEventListener('visibilitychange', () => recheck('visibility'));
}

function startKugouLoginStatusAutoRefresh(): void {
  clearInterval(kugouLoginAutoRefreshTimer);
  kugouLoginAutoRefreshTimer = window.setInterval(refreshKugouLoginStatus, LOGIN_STATUS_INTERVAL_MS);
}

function startQishuiLoginStatusAutoRefresh(): void {
  clearInterval(qishuiLoginAutoRefreshTimer);
  qishuiLoginAutoRefreshTimer = window.setInterval(refreshQishuiLoginStatus, LOGIN_STATUS_INTERVAL_MS);
}

function startSpotifyLoginStatusAutoRefresh(): void {
  clearInterval(spotifyLoginAutoRefreshTimer);
  spotifyLoginAutoRefreshTimer = window.setInterval(refreshSpotifyLoginStatus, LOGIN_STATUS_INTERVAL_MS);
}
