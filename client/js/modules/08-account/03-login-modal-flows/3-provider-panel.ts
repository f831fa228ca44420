// The drawer's panel for the chosen service. It keeps nothing: whoever changes an account or starts a sign-in has it drawn
// anew, which also puts the resting text into the status line. So a sign-in first draws, then says how it stands.

/** Colours of the status line: neutral, signed in, failed. */
type LoginTone = 'preview' | 'scan' | 'fail';

interface LoginPanel {
  title: string;
  /** Markup, like `note`. */
  desc: string;
  status: string;
  card: string;
  isCardDisabled: boolean;
  action: string;
  onAction: () => void;
  isActionDisabled: boolean;
  placeholder: string;
  note: string;
  save: string;
  isSaving: boolean;
}

// ---- The status line ----

/** Where the sign-in dialog says how it goes. */
function loginStatusLine(): HTMLElement | null {
  return document.getElementById('qr-status');
}

/** Says in the sign-in dialog, or in another `line`, how it goes. */
function setLoginStatus(text: string, tone?: LoginTone, line = loginStatusLine()): void {
  if (!line) return;
  setText(line, text);
  for (const name of ['preview', 'scan', 'fail']) line.classList.toggle(name, name === tone);
}

/** Says how a sign-in stands, unless the user has gone on to another service than `shown`. */
function reportLogin(shown: ServiceKey, text: string, tone?: LoginTone): void {
  if (loginProvider === shown) setLoginStatus(text, tone);
}

/** Why a service, its window or the backend said no. */
function loginRefusalText(reply: any, fallback: string): string {
  return reply?.message || reply?.error || fallback;
}

/** What to tell about a failed request; `fallback` when the error itself says nothing. */
function loginErrorText(error: unknown, fallback: string): string {
  return requestErrorText(error, '连不上登录服务，请检查网络后重试') || fallback;
}

// ---- Drawing ----

/** Draws the sign-in dialog for `loginProvider`. */
function updateLoginProviderUi(): void {
  updateLoginNodeGraphUi();
  const provider = loginProvider;
  const panel = loginPanelOf(provider);
  const isSpotify = provider === 'spotify';
  const isManual = isManualCookieOpenForProvider(provider);
  const takesPhoneCode = provider === 'netease' && isVorlaneMobileLoginSurface();
  const showsPhoneForm = takesPhoneCode && !isManual;
  const show = (id: string, name: string, on: boolean) => document.getElementById(id)?.classList.toggle(name, on);

  document.querySelector('#login-modal .modal')?.classList.toggle('mobile-phone-login', takesPhoneCode);
  setText(document.getElementById('login-modal-title'), panel.title);
  const desc = document.getElementById('login-modal-desc');
  if (desc) setListRows(desc, [`<span>${panel.desc}</span>`]);
  setLoginStatus(panel.status, 'preview');

  const hasNeteaseWindow = !!window.desktopWindow?.openNeteaseMusicLogin;
  const showsQr = provider === 'netease' && !hasNeteaseWindow && !isManual;
  show('qr-shell', 'web-login-preview', !showsQr && !showsPhoneForm);
  show('qr-shell', 'qq-preview', provider === 'qq');
  show('qr-shell', 'netease-preview', provider === 'netease' && hasNeteaseWindow && !showsPhoneForm);
  const card = document.querySelector<HTMLButtonElement>('#qq-web-login-card');
  if (card) {
    card.className = provider;
    card.disabled = panel.isCardDisabled;
    setText(card.querySelector('b'), SERVICE_NAMES[provider].tag);
    setText(card.querySelector('span'), panel.card);
  }

  show('qq-cookie-panel', 'show', isManual || isSpotify);
  show('qq-cookie-panel', 'spotify-guide-panel', isSpotify);
  show('qq-cookie-toggle-btn', 'show', !isSpotify);
  const manualName = provider === 'qishui' ? 'Token 导入' : 'Cookie 导入';
  setText(document.getElementById('qq-cookie-toggle-btn'), isManual ? '收起导入' : manualName);
  const input = loginInput();
  if (input) input.placeholder = panel.placeholder;
  const note = document.querySelector('.qq-cookie-note');
  if (note) setListRows(note, [`<div>${panel.note}</div>`]);
  const save = document.querySelector<HTMLButtonElement>('#qq-cookie-save-btn');
  if (save) {
    setText(save, panel.save);
    save.disabled = isSpotify && isSpotifyLoginBusy();
    save.classList.toggle('busy', panel.isSaving);
  }

  const action = document.querySelector<HTMLButtonElement>('#refresh-qr-btn');
  if (action) {
    setText(action, panel.action);
    action.onclick = panel.onAction;
    action.disabled = panel.isActionDisabled;
  }
  show('netease-phone-panel', 'show', showsPhoneForm);
  if (showsPhoneForm) {
    updateNeteasePhoneButtons();
    ensureNeteasePhoneInputsUsable();
  }
}

function loginPanelOf(provider: ServiceKey): LoginPanel {
  switch (provider) {
    case 'qq':
      return qqLoginPanel();
    case 'kugou':
      return kugouLoginPanel();
    case 'qishui':
      return qishuiLoginPanel();
    case 'spotify':
      return spotifyLoginPanel();
    default:
      return neteaseLoginPanel();
  }
}

function cookieNote(host: string): string {
  return `从 ${host} 的登录会话导入。`;
}

function neteaseLoginPanel(): LoginPanel {
  const hasWindow = !!window.desktopWindow?.openNeteaseMusicLogin;
  const panel: LoginPanel = {
    title: '扫码登录网易云音乐',
    desc: '使用 <b>网易云音乐 App</b> 扫码，可同步歌单、红心与播客。',
    status: '正在生成二维码…',
    card: neteaseWebLoginBusy ? '等待扫码确认' : '打开官方登录窗口',
    isCardDisabled: neteaseWebLoginBusy,
    action: '刷新二维码',
    onAction: refreshQr,
    isActionDisabled: neteaseWebLoginBusy,
    placeholder: 'MUSIC_U=...; __csrf=...',
    note: cookieNote('music.163.com'),
    save: '保存 Cookie',
    isSaving: qqCookieBusy,
  };
  if (hasWindow) {
    panel.desc = '打开 <b>网易云音乐官方网页登录窗口</b> 扫码，避开接口二维码风控；成功后会自动同步账号会话。';
    panel.status = '点击“网页登录”打开网易云官方窗口';
    panel.action = neteaseWebLoginBusy ? '等待扫码…' : '网页登录';
    panel.onAction = openNeteaseWebLogin;
  }
  if (isVorlaneMobileLoginSurface() && !neteaseManualCookieOpen) {
    panel.title = '手机号登录网易云音乐';
    panel.desc = '输入网易云绑定手机号，使用短信验证码登录并同步歌单。';
    panel.status = '请输入手机号并获取验证码登录网易云音乐';
    panel.action = neteasePhoneLoginBusy ? '登录中...' : '手机号登录';
    panel.onAction = submitNeteasePhoneLogin;
    panel.isActionDisabled = neteasePhoneLoginBusy;
  }
  return panel;
}

function qqLoginPanel(): LoginPanel {
  const { loggedIn } = qqLoginStatus;
  const needsAuthorization = qqLoginNeedsAuthorizationRefresh();
  const needsMembership = loggedIn && !hasProviderVip('qq');
  let action = loggedIn ? '刷新状态' : '扫码登录';
  if (needsMembership) action = '同步会员';
  if (needsAuthorization) action = '重新授权';
  if (qqWebLoginBusy) action = '等待扫码…';
  const card = loggedIn ? '重新打开官方窗口同步会员' : '打开官方扫码窗口';
  return {
    title: '扫码登录QQ 音乐',
    desc: '打开 <b>QQ 音乐官方网页登录窗口</b> 扫码，成功后会自动同步账号会话。',
    status: qqLoginStatusText(),
    card: qqWebLoginBusy ? '等待扫码确认' : card,
    isCardDisabled: qqWebLoginBusy,
    action,
    onAction: loggedIn && !needsAuthorization && !needsMembership ? refreshQr : openQQWebLogin,
    isActionDisabled: qqWebLoginBusy,
    placeholder: 'uin=...; qqmusic_key=...; qm_keyst=...',
    note: cookieNote('y.qq.com'),
    save: '保存 Cookie',
    isSaving: qqCookieBusy,
  };
}

function kugouLoginPanel(): LoginPanel {
  const { loggedIn, nickname } = kugouLoginStatus;
  return {
    title: '扫码登录酷狗音乐',
    desc: '打开 <b>酷狗音乐官方网页登录窗口</b> 登录，成功后会自动同步账号会话。',
    status: loggedIn ? `已保存酷狗音乐会话 · ${nickname || ''}` : '点击“登录”打开酷狗音乐官方窗口',
    card: kugouWebLoginBusy ? '等待登录确认' : '打开官方登录窗口',
    isCardDisabled: kugouWebLoginBusy,
    action: kugouWebLoginBusy ? '等待登录…' : '登录',
    onAction: openKugouWebLogin,
    isActionDisabled: kugouWebLoginBusy,
    placeholder: 'KuGoo=...; token=...; userid=...; kg_mid=...',
    note: cookieNote('www.kugou.com'),
    save: '保存 Cookie',
    isSaving: kugouCookieBusy,
  };
}

function qishuiLoginPanel(): LoginPanel {
  const hasReader = !!window.desktopWindow?.openQishuiMusicLogin;
  const isDisabled = qishuiTokenBusy || qishuiOAuthBusy || !hasReader;
  let action = qishuiTokenBusy && !hasReader ? '保存中…' : '读取本机汽水';
  if (qishuiOAuthBusy) action = '正在读取…';
  return {
    title: '导入汽水音乐',
    desc: hasReader
      ? '读取本机 <b>汽水音乐 PC 客户端</b> 的当前登录态，导入后可同步我的喜欢、歌单并解析播放地址。'
      : '本地汽水登录态只能由 Vorlane 桌面版读取；请在桌面版中完成导入。',
    status: qishuiLoginStatusText(),
    card: qishuiOAuthBusy ? '正在读取本机会话' : '读取本机汽水',
    isCardDisabled: isDisabled,
    action,
    onAction: openQishuiWebLogin,
    isActionDisabled: isDisabled,
    placeholder: 'access-token / Bearer ...',
    note: qishuiLoginStatus.oauthConfigured
      ? '备用入口：也可以粘贴抖音开放平台 access-token，需要 luna.openapi.platform.play_core 权限。'
      : '可选：粘贴 access-token 后增强官方推荐；不粘贴也能用汽水搜索匹配。',
    save: '保存授权',
    isSaving: qishuiTokenBusy,
  };
}

function isSpotifyLoginBusy(): boolean {
  return spotifyConfigBusy || spotifyOAuthBusy;
}

function spotifyLoginPanel(): LoginPanel {
  const hasClientId = !!spotifyLoginStatus.oauthConfigured;
  const hasWindow = !!window.desktopWindow?.openSpotifyMusicLogin;
  const isDisabled = isSpotifyLoginBusy() || !hasWindow;
  const busy = spotifyConfigBusy ? '保存中…' : spotifyOAuthBusy ? '等待授权…' : '';
  const card = hasClientId ? '打开 Spotify 授权' : '先保存 Client ID';
  return {
    title: '连接 Spotify',
    desc: hasWindow
      ? '粘贴 <b>Spotify Client ID</b> 后保存并授权，用于同步 Premium/Free 状态、歌单和 Liked Songs；播放仍按匹配源自动换源。'
      : '当前环境不支持桌面授权桥；请在 Vorlane 桌面版中连接 Spotify。',
    status: spotifyLoginStatusText(),
    card: spotifyOAuthBusy ? '等待 Spotify 授权' : card,
    isCardDisabled: isDisabled || !hasClientId,
    action: busy || (hasClientId ? '连接 Spotify' : '保存并授权'),
    onAction: hasClientId ? openSpotifyWebLogin : submitSpotifyConfigLogin,
    isActionDisabled: isDisabled,
    placeholder: hasClientId ? '已保存 Client ID；可粘贴新的 Client ID 覆盖' : '粘贴 Spotify Client ID',
    note: `<b>Spotify 玩家接入三步</b>
      <p>1. 打开网页，创建 App</p>
      <p>2. 回调填 <code>${SPOTIFY_REDIRECT_URI}</code></p>
      <p>3. 复制 Client ID，粘到这里</p>
      <div class="spotify-guide-actions">
        <button class="button" onclick="openSpotifyDeveloperDashboard()">打开网页</button>
        <button class="button" onclick="copySpotifyRedirectUri()">复制回调</button>
        <small>PKCE 不用填 Client Secret</small>
      </div>`,
    save: busy || '保存并授权',
    isSaving: spotifyConfigBusy,
  };
}

// ---- How Qishui and Spotify stand ----

function qishuiLoginStatusText(record?: any): string {
  const info = record ?? qishuiLoginStatus;
  if (info.webSession) return '已导入本机汽水 PC 登录态 · 可同步我的喜欢、歌单并直接播放';
  if (info.loggedIn) return `已保存汽水 OpenAPI 授权 · ${info.userId || info.playbackMode || ''}`;
  return '请先在本机汽水音乐 PC 客户端完成登录，再点击“读取本机汽水”';
}

function spotifyLoginStatusText(record?: any): string {
  const info = record ?? spotifyLoginStatus;
  if (info.loggedIn) {
    const product = String(info.product || '');
    const plan = product === 'premium' ? 'Premium' : product.toUpperCase() || '方案未知';
    return `Spotify 已连接 / ${plan} / 可同步歌单和 Liked Songs`;
  }
  if (info.reauthRequired) return 'Spotify 长期授权已到期，请重新连接官方 OAuth';
  if (info.stale) return 'Spotify 登录已过期，请重新连接官方 OAuth';
  if (info.localConfigMissing) return 'Spotify 未连接：粘贴 Spotify Client ID 后点击“保存并授权”';
  if (info.oauthConfigured) return 'Spotify Client ID 已保存，点击“连接 Spotify”打开官方授权窗口';
  if (info.configured || info.searchReady) return 'Spotify 搜索已可用；登录后可同步会员状态、歌单和红心歌单';
  const missing = info.oauthMissing?.length ? ` 缺少: ${info.oauthMissing.join(', ')}` : '';
  return `粘贴 Spotify Client ID，并在 Spotify Developer Dashboard 登记回调地址 ${SPOTIFY_REDIRECT_URI}${missing}`;
}

// ---- Ways out of the panel ----

/** Qishui can be searched without an account: that's what a browser offers in place of its sign-in. */
function openQishuiPublicSearch(): void {
  closeLoginModal();
  setSearchMode('qishui');
  setTimeout(() => document.getElementById('search-input')?.focus({ preventScroll: true }), 60);
  showToast('汽水搜索已切换为匹配源');
}

function openSpotifyDeveloperDashboard(): void {
  window.open('https://developer.spotify.com/dashboard', '_blank', 'noopener');
  showToast('已打开 Spotify 开发者网页');
}
