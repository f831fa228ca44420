// Signing in with something pasted: a service's login cookie, for Qishui an access token. What it's worth is for the
// backend to say; the field is emptied as soon as it was taken.

interface LoginImportRules {
  /** One flag for two services: only one of them at a time. */
  busy: 'qqCookieBusy' | 'kugouCookieBusy' | 'qishuiTokenBusy';
  path: string;
  saving: string;
  /** Failures: nothing pasted, the backend doesn't take it, anything else. */
  empty: string;
  refused: string;
  failed: string;
}

const loginImportRules: Record<ManualLoginService, LoginImportRules> = {
  netease: {
    busy: 'qqCookieBusy',
    path: '/api/login/cookie',
    saving: '正在保存网易云会话…',
    empty: '先粘贴网易云 MUSIC_U cookie',
    refused: '网易云会话不可用',
    failed: '网易云会话保存失败',
  },
  qq: {
    busy: 'qqCookieBusy',
    path: '/api/qq/login/cookie',
    saving: '正在保存 QQ 会话…',
    empty: '先粘贴 QQ 音乐 cookie',
    refused: 'QQ 会话不可用',
    failed: 'QQ 会话保存失败',
  },
  kugou: {
    busy: 'kugouCookieBusy',
    path: '/api/kugou/login/cookie',
    saving: '正在保存酷狗会话…',
    empty: '先粘贴酷狗音乐 cookie',
    refused: '酷狗会话不可用',
    failed: '酷狗会话保存失败',
  },
  qishui: {
    busy: 'qishuiTokenBusy',
    path: '/api/qishui/login/token',
    saving: '正在保存汽水授权…',
    empty: '先粘贴汽水 OpenAPI access-token',
    refused: '汽水授权不可用',
    failed: '汽水授权保存失败',
  },
};

/** The panel's save button, whatever the service. */
function submitQQCookieLogin(): Promise<void> {
  if (loginProvider === 'spotify') return submitSpotifyConfigLogin();
  if (loginProvider === 'qishui') return submitQishuiTokenLogin();
  if (loginProvider === 'netease') return submitNeteaseCookieLogin();
  return importLogin(loginProvider);
}

function submitNeteaseCookieLogin(): Promise<void> {
  return importLogin('netease');
}

function submitQishuiTokenLogin(): Promise<void> {
  return importLogin('qishui');
}

async function importLogin(service: ManualLoginService): Promise<void> {
  const { busy, saving, empty, failed } = loginImportRules[service];
  if (window[busy] || (service === 'qishui' && qishuiOAuthBusy)) return;
  const credential = loginInput()?.value.trim();
  if (!credential) return setLoginStatus(empty, 'fail');

  const shown = loginProvider;
  window[busy] = true;
  updateLoginProviderUi();
  setLoginStatus(saving, 'preview');
  try {
    const [text, toast] = await takeLoginImport(service, credential);
    window[busy] = false;
    updateLoginProviderUi();
    reportLogin(shown, text, 'scan');
    closeLoginModalSoon(shown, toast);
  } catch (error) {
    window[busy] = false;
    updateLoginProviderUi();
    reportLogin(shown, loginErrorText(error, failed), 'fail');
  }
}

async function takeLoginImport(service: ManualLoginService, credential: string): Promise<[string, string]> {
  const { path, refused } = loginImportRules[service];
  const reply = await postLogin(path, service === 'qishui' ? { token: credential } : { cookie: credential });
  if (!reply?.loggedIn) throw new Error(loginRefusalText(reply, refused));

  takeLoginReply(service, reply);
  clearLoginInput();
  setManualCookieOpenForProvider(service, false);
  const library = loadLoginLibrary(service);
  if (service === 'netease') await library;
  offerLoginCookieExport(service, reply);
  if (service === 'qishui') return ['汽水 OpenAPI 授权已保存', '汽水音乐已授权为匹配源'];
  return loginSuccessTexts(service, reply, reply.playbackKeyReady === true);
}
