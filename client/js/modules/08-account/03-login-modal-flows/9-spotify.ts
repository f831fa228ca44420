// Signing in to Spotify: the client id of an app that the user has registered there goes to the backend, then the desktop
// host has Spotify ask for the user's consent.

interface SpotifyClientConfig {
  clientId?: string;
  redirectUri?: string;
  market?: string;
  scope?: string;
}

/** The address that the user registers for the app: the host listens there for the answer. */
const SPOTIFY_REDIRECT_URI = 'http://127.0.0.1:43879/callback';

// What people call the fields: in JSON, and in lines of "name: value" with blanks and dashes left out.
const spotifyConfigNames: [field: keyof SpotifyClientConfig, json: string[], lines: string[]][] = [
  ['clientId', ['clientId', 'client_id', 'id'], ['clientid', 'spotifyclientid', 'id']],
  [
    'redirectUri',
    ['redirectUri', 'redirect_uri', 'callbackUrl', 'callback_url'],
    ['redirecturi', 'callbackurl', 'callback'],
  ],
  ['market', ['market', 'country'], ['market', 'country']],
  ['scope', ['scope', 'scopes'], ['scope', 'scopes']],
];

// ---- What is pasted ----

/** Takes a client id alone, lines that name what they hold, or JSON. */
function parseSpotifyConfigInput(text: unknown): SpotifyClientConfig {
  const pasted = String(text ?? '').trim();
  return (pasted.startsWith('{') && readSpotifyConfigJson(pasted)) || readSpotifyConfigLines(pasted);
}

function readSpotifyConfigJson(text: string): SpotifyClientConfig | null {
  let record: any;
  try {
    record = JSON.parse(text);
  } catch {
    return null;
  }
  if (record.spotify instanceof Object) record = record.spotify;
  const config: SpotifyClientConfig = {};
  for (const [field, names] of spotifyConfigNames) {
    const name = names.find(name => record[name]);
    config[field] = name ? String(record[name]) : '';
  }
  return config;
}

function readSpotifyConfigLines(text: string): SpotifyClientConfig {
  const config: SpotifyClientConfig = {};
  let loose = '';
  for (const piece of text.split(/[\r\n;]+/).map(part => part.trim())) {
    const [, name, value] = /^([\w\s-]+)[:=]\s*(.+)$/.exec(piece) ?? [];
    if (!name) {
      loose ||= piece;
      continue;
    }
    const key = name.replace(/[\s_-]/g, '').toLowerCase();
    const field = spotifyConfigNames.find(([, , names]) => names.includes(key))?.[0];
    if (field) config[field] = value;
  }
  if (!config.clientId && loose) config.clientId = loose;
  return config;
}

// ---- Signing in ----

/** Saves the client id, then goes on to the authorisation. */
async function submitSpotifyConfigLogin(): Promise<void> {
  if (isSpotifyLoginBusy()) return;
  const config = parseSpotifyConfigInput(loginInput()?.value);
  if (!config.clientId) {
    if (spotifyLoginStatus.oauthConfigured) return openSpotifyWebLogin();
    loginInput()?.focus({ preventScroll: true });
    return setLoginStatus('先粘贴 Spotify Client ID', 'fail');
  }
  const shown = loginProvider;
  spotifyConfigBusy = true;
  updateLoginProviderUi();
  setLoginStatus('正在保存 Spotify Client ID…', 'preview');
  let failure = '';
  try {
    const reply = await postLogin('/api/spotify/config', config);
    if (!reply || reply.error || reply.ok === false) throw new Error(loginRefusalText(reply, ''));
    spotifyLoginStatus = normalizeSpotifyLoginStatus(reply);
    clearLoginInput();
  } catch (error) {
    failure = loginErrorText(error, 'Spotify Client ID 保存失败');
  }
  spotifyConfigBusy = false;
  updateLoginProviderUi();
  if (failure) return reportLogin(shown, failure, 'fail');
  reportLogin(shown, 'Spotify Client ID 已保存，正在打开官方授权…', 'preview');
  await openSpotifyWebLogin();
}

async function openSpotifyWebLogin(): Promise<void> {
  if (spotifyOAuthBusy) return;
  const shown = loginProvider;
  const refuse = (text: string) => {
    updateLoginProviderUi();
    reportLogin(shown, text, 'fail');
  };
  if (!getDesktopWindowApi()?.openSpotifyMusicLogin) {
    return refuse('当前环境不支持 Spotify 本地授权桥，请使用 Vorlane 桌面版。');
  }
  const isConfigured = ({ oauthConfigured, tokenConfigured }: ProviderLoginStatus) =>
    oauthConfigured || tokenConfigured;
  if (!isConfigured(spotifyLoginStatus) && !isConfigured(await refreshSpotifyLoginStatus())) {
    return refuse('先粘贴 Spotify Client ID，然后点击“保存并授权”。');
  }

  spotifyOAuthBusy = true;
  updateLoginProviderUi();
  reportLogin(shown, '正在打开 Spotify 官方授权窗口…', 'preview');
  try {
    await takeSpotifyLogin(shown);
    spotifyOAuthBusy = false;
    updateLoginProviderUi();
    reportLogin(shown, 'Spotify 已连接', 'scan');
    const { nickname, userId } = spotifyLoginStatus;
    closeLoginModalSoon(shown, `Spotify 已连接: ${nickname || userId || ''}`);
  } catch (error) {
    spotifyOAuthBusy = false;
    refuse(loginErrorText(error, 'Spotify 授权失败'));
  }
}

async function takeSpotifyLogin(shown: ServiceKey): Promise<void> {
  const result: any = await getDesktopWindowApi()!.openSpotifyMusicLogin!();
  if (!result?.ok) {
    if (result?.error !== 'SPOTIFY_OAUTH_NOT_CONFIGURED')
      throw new Error(loginRefusalText(result, 'Spotify 授权未完成'));
    const address = result.redirectUri ? ` / 回调地址: ${result.redirectUri}` : '';
    throw new Error((result.message || '请先保存 Spotify Client ID') + address);
  }
  reportLogin(shown, '正在同步 Spotify 账号、会员状态和歌单…', 'preview');
  const status = await refreshSpotifyLoginStatus();
  if (!status.loggedIn) throw new Error(loginRefusalText(status, 'Spotify 登录态不可用'));
  activeAccountProvider = 'spotify';
  renderUserBtn();
  await loadLoginLibrary('spotify');
  offerLoginCookieExport('spotify', status);
}

// ---- The address to register ----

async function copySpotifyRedirectUri(): Promise<void> {
  const text = SPOTIFY_REDIRECT_URI;
  const host: any = window.desktopWindow;
  const ways = [
    async () => !!host?.copyText && (await host.copyText(text))?.ok !== false,
    () => navigator.clipboard.writeText(text).then(() => true),
    async () => copyTextFromField(text),
  ];
  let isCopied = false;
  for (const way of ways) {
    try {
      isCopied ||= await way();
    } catch {} // the next way then
  }
  showToast(isCopied ? '已复制 Spotify 回调地址' : '复制失败，请手动复制回调地址');
}
