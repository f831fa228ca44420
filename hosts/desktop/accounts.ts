// The services' own sign-in windows, as a question, and pages that open outside the player.
import { ask, download } from './kit';

/**
 * Each sign-in is a question whose answers carry their ready result, so closing the window
 * resolves with ok false and doesn't reject. A cookie service finishes inside the page; Spotify
 * goes on to the local backend after consent. The cookie table feeds both the sign-in answers and
 * the export.
 */
interface SignIn {
  ok: boolean;
  cookie?: string;
  partial?: boolean;
  webSession?: boolean;
  message?: string;
  error?: string;
}

// Cookies that the local backend takes for an account: whole, and without the part that gives streams.
const cookies: Record<string, { name: string; whole: string; partial?: string }> = {
  netease: { name: '网易云音乐', whole: 'MUSIC_U=demo-svip; __csrf=demo' },
  qq: { name: 'QQ 音乐', whole: 'uin=20260731; qm_keyst=demo-vip', partial: 'uin=20260731' },
  kugou: {
    name: '酷狗音乐',
    whole: 'KuGoo=demo; userid=20260731; token=demo-vip',
    partial: 'KuGoo=demo; userid=20260731',
  },
  qishui: { name: '汽水音乐', whole: 'sessionid=demo-vip' },
};

/**
 * Binds one service and returns the function that the page calls. The name must be a key of the
 * table: destructuring a missing entry would reject the call.
 */
const signInTo =
  (service: string) =>
  async (_options?: { forceReauth: boolean }): Promise<SignIn> => {
    const { name, whole, partial } = cookies[service];
    const session = service === 'qishui' ? { webSession: true } : {};
    const choices: [string, SignIn][] = [['登录', { ok: true, cookie: whole, ...session }]];
    // Only QQ and Kugou have a partial cookie, so they show four choices and the other two
    // services three.
    if (partial) choices.push(['只登录账号，不授权播放', { ok: true, cookie: partial, partial: true }]);
    choices.push(
      ['登录了，但读不到 Cookie', { ok: true, cookie: '' }],
      ['关闭窗口', { ok: false, message: '登录窗口已关闭' }],
    );
    return ask(`${name} · 官方登录窗口`, choices);
  };

async function authoriseSpotify() {
  const response = await fetch('/demo/', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ action: 'spotify' }),
  });
  // The redirect address comes last in the spread, so it replaces one that the answer may hold.
  return { ...(await response.json()), redirectUri: 'http://127.0.0.1:43879/callback' };
}

// Nothing stays signed in on the host's side, so there is nothing to clear.
const clear = async () => ({ ok: true });

export const accounts = {
  openNeteaseMusicLogin: signInTo('netease'),
  openQQMusicLogin: signInTo('qq'),
  openKugouMusicLogin: signInTo('kugou'),
  openQishuiMusicLogin: signInTo('qishui'),
  async openSpotifyMusicLogin() {
    const agreed = await ask('Spotify · 授权', [
      ['同意', true],
      ['关闭窗口', false],
    ]);
    return agreed ? authoriseSpotify() : { ok: false, message: '授权窗口已关闭' };
  },
  clearNeteaseMusicLogin: clear,
  clearQQMusicLogin: clear,
  clearKugouMusicLogin: clear,
  clearQishuiMusicLogin: clear,
  clearSpotifyMusicLogin: clear,

  async exportLoginCookie(service: string) {
    if (!(service in cookies)) return { ok: false, message: '这个服务没有可导出的 Cookie' };
    // Exports the whole cookie, whichever choice was made at sign-in.
    download(`${cookies[service].name}_登录cookie.txt`, cookies[service].whole, 'text/plain');
    return { ok: true };
  },
  async openUpdatePage(address: string) {
    if (!address.startsWith('https://')) return { ok: false, error: 'BAD_ADDRESS' };
    // With noopener, open() returns null even when the tab appears, so its result can't tell
    // whether it worked.
    open(address, '_blank', 'noopener');
    return { ok: true };
  },
};
