// What follows every sign-in: the account goes into its record, its library is loaded, and its cookie may be saved as a
// file. The page passes the cookie on to the backend and never keeps it.

/** The service whose cookie the open prompt offers. */
var pendingCookieExportProvider: ServiceKey | '' = '';

/** Hands a credential to the backend; the answer is the account's new status. */
function postLogin(path: string, credential: object): Promise<any> {
  const headers = { 'Content-Type': 'application/json' };
  return apiJson(path, { method: 'POST', headers, body: JSON.stringify(credential) });
}

/** Makes the backend's reply the service's account, shown first. */
function takeLoginReply(service: ManualLoginService, reply: any): void {
  if (service === 'netease') return setNeteaseLogin(reply);
  setPlatformStatus(service, timedLoginRules[service].toRecord(reply));
  if (service === 'qq') auditProviderVipState('qq', qqLoginStatus);
  activeAccountProvider = service;
  renderUserBtn();
}

/** What to say of a new account: in the status line, and once the dialog has closed. */
function loginSuccessTexts(service: 'netease' | 'qq' | 'kugou', reply: any, isReady: boolean): [string, string] {
  const name = reply.nickname || reply.userId || '';
  if (service === 'netease') return ['网易云会话已保存', `网易云已登录: ${name}`];
  if (service === 'qq') {
    return isReady
      ? [qqLoginStatusText(), `QQ 音乐已登录: ${name}`]
      : ['QQ 账号已同步，播放授权不完整，部分歌曲会自动换源', `QQ 账号已同步: ${name}`];
  }
  return isReady
    ? ['酷狗音乐会话已保存', `酷狗音乐已登录: ${name}`]
    : ['酷狗账号已同步，播放授权不完整，部分歌曲可能需要重登', `酷狗账号已同步: ${name}`];
}

// ---- The library ----

/** Loads what a new account brings. Done at once where nothing of the sign-in depends on it. */
async function loadLoginLibrary(provider: ServiceKey): Promise<void> {
  if (provider === 'netease') {
    await syncLoginProviderLibraryAfterLogin('netease', loginStatusLine());
    return;
  }
  const playlists = refreshUserPlaylists(true);
  if (provider === 'qq' || provider === 'kugou') return;
  await playlists;
  loadHomeDiscover(true);
}

/** Loads a new account's playlists and all that shows them; says so in `line`. False when that failed. */
async function syncLoginProviderLibraryAfterLogin(provider: ServiceKey, line?: HTMLElement | null): Promise<boolean> {
  const shown = loginProvider;
  const say = (text: string, tone: LoginTone) => {
    if (line && loginProvider === shown) setLoginStatus(text, tone, line);
  };
  say('登录成功，正在同步歌单...', 'preview');
  try {
    await refreshUserPlaylists(true);
    loadHomeDiscover(true);
    scheduleShelfRebuild('login-library-sync', true);
    if (userPlaylists.length) renderUserPlaylistsList({ animate: true, preserveScroll: false });
    say('歌单已同步', 'scan');
    return true;
  } catch (error) {
    console.warn('[LoginLibrarySync]', provider, error);
    say(`登录成功，但歌单同步失败：${loginErrorText(error, '请稍后重试')}`, 'fail');
    return false;
  }
}

// ---- The cookie as a file ----

/** Marks the service connected and asks whether to save its cookie. */
function offerLoginCookieExport(provider: ServiceKey, status?: ProviderLoginStatus | null): void {
  const key = normalizeAccountProviderKey(provider);
  if (!hasPlatformLogin(key) && !status?.loggedIn) return;
  markLoginWorkflowConnected(key);
  updateLoginNodeGraphUi();
  pendingCookieExportProvider = key;
  const label = SERVICE_NAMES[key].name;
  const title = `是否导出 ${label} 登录 cookie 到桌面？`;
  const desc = `文件名会保存为“${label}_登录cookie.txt”，用于备份当前平台登录态。`;
  setText(document.getElementById('cookie-export-title'), title);
  setText(document.getElementById('cookie-export-desc'), desc);
  const prompt = document.getElementById('cookie-export-prompt');
  if (!prompt) return;
  prompt.classList.add('show');
  focusModal(prompt);
}

function dismissCookieExportPrompt(): void {
  pendingCookieExportProvider = '';
  const prompt = document.getElementById('cookie-export-prompt');
  if (!prompt) return;
  returnModalFocus(prompt);
  prompt.classList.remove('show');
}

/** The host writes the file. */
async function confirmCookieExportPrompt(): Promise<void> {
  const provider = pendingCookieExportProvider;
  dismissCookieExportPrompt();
  if (!provider) return;
  const host = window.desktopWindow;
  if (!host?.exportLoginCookie) return showToast('桌面版才支持导出登录 cookie');
  try {
    const answer: any = await host.exportLoginCookie(provider);
    showToast(answer?.ok ? '登录 cookie 已导出到桌面' : loginRefusalText(answer, '没有可导出的登录 cookie'));
  } catch {
    showToast('导出登录 cookie 失败');
  }
}
