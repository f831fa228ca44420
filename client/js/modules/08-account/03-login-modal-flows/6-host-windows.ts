// Signing in where the service itself asks for it: the desktop host opens the service's own login page in a window, or
// reads the session of its client on the same machine, and hands the cookie over.

interface HostLoginRules {
  busy: 'neteaseWebLoginBusy' | 'qqWebLoginBusy' | 'kugouWebLoginBusy' | 'qishuiOAuthBusy';
  member: 'openNeteaseMusicLogin' | 'openQQMusicLogin' | 'openKugouMusicLogin' | 'openQishuiMusicLogin';
  /** The steps. */
  opening: string;
  syncing: string;
  /** Failures: the host has no session, the backend doesn't take it, anything else. */
  unfinished: string;
  refused: string;
  failed: string;
}

const hostLoginRules: Record<ManualLoginService, HostLoginRules> = {
  netease: {
    busy: 'neteaseWebLoginBusy',
    member: 'openNeteaseMusicLogin',
    opening: '已打开网易云窗口，请在官方页面扫码登录…',
    syncing: '正在同步网易云会话…',
    unfinished: '网易云登录未完成',
    refused: '网易云会话不可用',
    failed: '网易云登录失败',
  },
  qq: {
    busy: 'qqWebLoginBusy',
    member: 'openQQMusicLogin',
    opening: '已打开 QQ 音乐窗口，请扫码并确认登录…',
    syncing: '正在同步 QQ 音乐会话…',
    unfinished: 'QQ 登录未完成',
    refused: 'QQ 会话不可用',
    failed: 'QQ 登录失败',
  },
  kugou: {
    busy: 'kugouWebLoginBusy',
    member: 'openKugouMusicLogin',
    opening: '已打开酷狗音乐窗口，请完成官方登录…',
    syncing: '正在同步酷狗音乐会话…',
    unfinished: '酷狗登录未完成',
    refused: '酷狗会话不可用',
    failed: '酷狗登录失败',
  },
  qishui: {
    busy: 'qishuiOAuthBusy',
    member: 'openQishuiMusicLogin',
    opening: '正在读取本机汽水音乐 PC 客户端登录态…',
    syncing: '正在保存本机会话并验证汽水歌单…',
    unfinished: '没有读取到可用的本机汽水登录态',
    refused: '本机汽水登录态导入后验证失败',
    failed: '本机汽水登录态导入失败',
  },
};

/** Starts the chosen service's own way to sign in. */
function openProviderWebLogin(): void {
  if (loginProvider === 'qq') openQQWebLogin();
  else if (loginProvider === 'kugou') openKugouWebLogin();
  else if (loginProvider === 'spotify') openSpotifyWebLogin();
  else if (loginProvider === 'netease') openNeteaseWebLogin();
  else if (window.desktopWindow?.openQishuiMusicLogin) openQishuiWebLogin();
  else openQishuiPublicSearch();
}

function openNeteaseWebLogin(): Promise<void> {
  return signInThroughHost('netease');
}

function openQQWebLogin(): Promise<void> {
  return signInThroughHost('qq');
}

function openKugouWebLogin(): Promise<void> {
  return signInThroughHost('kugou');
}

function openQishuiWebLogin(): Promise<void> {
  return signInThroughHost('qishui');
}

async function signInThroughHost(service: ManualLoginService): Promise<void> {
  const { busy, member, opening, failed } = hostLoginRules[service];
  if (window[busy] || (service === 'qishui' && qishuiTokenBusy)) return;
  if (!getDesktopWindowApi()?.[member]) return signInWithoutHost(service);

  const shown = loginProvider;
  window[busy] = true;
  updateLoginProviderUi();
  setLoginStatus(opening, 'preview');
  try {
    const { text, toast } = await takeHostLogin(service, shown);
    window[busy] = false;
    updateLoginProviderUi();
    reportLogin(shown, text, toast ? 'scan' : 'preview');
    if (toast) closeLoginModalSoon(shown, toast);
  } catch (error) {
    window[busy] = false;
    updateLoginProviderUi();
    reportLogin(shown, loginErrorText(error, failed), 'fail');
  }
}

/** The last message, and the one for when the dialog has closed; without that it stays open. */
async function takeHostLogin(
  service: ManualLoginService,
  shown: ServiceKey,
): Promise<{ text: string; toast?: string }> {
  const { member, syncing, unfinished, refused } = hostLoginRules[service];
  const host = getDesktopWindowApi()!;
  // Whoever is signed in already wants a new authorisation, not the stored one.
  const forceReauth = qqLoginStatus.loggedIn;
  const result: any = await (service === 'qq' ? host.openQQMusicLogin!({ forceReauth }) : host[member]!());
  const isLocalSession = service === 'qishui';
  if (!result?.ok || !result.cookie || (isLocalSession && !result.webSession)) {
    throw new Error(loginRefusalText(result, unfinished));
  }
  reportLogin(shown, syncing, 'preview');
  const path = service === 'netease' ? '/api/login/cookie' : `/api/${service}/login/cookie`;
  const reply = await postLogin(path, { cookie: result.cookie });
  if (!reply?.loggedIn || (isLocalSession && !reply.webSession)) throw new Error(loginRefusalText(reply, refused));

  takeLoginReply(service, reply);
  if (service !== 'qishui') setManualCookieOpenForProvider(service, false);
  await loadLoginLibrary(service);
  if (service === 'qishui') {
    markLoginWorkflowConnected(service); // as the offer to save a cookie does for the others
    return { text: '本机汽水登录态已导入，可同步歌单并直接播放', toast: '汽水音乐本机会话已导入' };
  }
  offerLoginCookieExport(service, reply);
  const isReady = reply.playbackKeyReady === true && !result.partial;
  if (service === 'qq' && !isReady) {
    showToast('QQ 账号态已同步，播放授权未完成');
    return { text: 'QQ 账号态已同步，但播放授权未完成；请重新打开 QQ 音乐登录并等待进入播放器页后再关闭窗口。' };
  }
  const [text, toast] = loginSuccessTexts(service, reply, isReady);
  return { text, toast };
}

/** Every service has another way in for browsers, except that only a host can read a local session. */
function signInWithoutHost(service: ManualLoginService): void {
  if (service === 'netease') {
    refreshQr();
    return setLoginStatus('当前环境不支持官方网页登录，正在尝试旧二维码…', 'fail');
  }
  if (service !== 'qishui') setManualCookieOpenForProvider(service, true);
  updateLoginProviderUi();
  const text =
    service === 'qishui'
      ? '当前环境不能读取本机汽水 PC 登录态，请使用 Vorlane 桌面版。'
      : '当前环境不支持自动网页登录，可先使用手动导入。';
  setLoginStatus(text, 'fail');
}
