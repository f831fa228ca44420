/*
 * Takes the login dialog through its ways in, by desktop window, pasted cookie, QR code and phone
 * code, then through signing out, the startup invitation and the update panel. `openWith` answers
 * requests from a `replies` table that tests edit between steps, and records the requests that
 * matter to them. Where timing counts, a test replaces page functions such as `apiJson` to hold
 * one reply back and deliver it after the dialog closed or the user signed out. Steps within a
 * test build on each other, because field contents, dialog state and sign-ins carry over.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });
/**
 * A complete session. Tests spread it and turn `playbackKeyReady` off to get an account that is
 * signed in but can't fully play.
 */
const account = { loggedIn: true, nickname: '林间', userId: '7', playbackKeyReady: true, membershipKnown: true };

interface Asked {
  path: string;
  body: string | null;
}

// A backend that knows nobody, except what `replies` says by path. "hold" leaves a request without an answer.
async function openWith(page: Page, replies: Record<string, object | 'down' | 'hold'> = {}, asked: Asked[] = []) {
  await page.route('**/api/**', route => {
    const path = new URL(route.request().url()).pathname;
    const body = route.request().postData();
    // Requests without a body are left out unless they belong to the QR flow, so background status
    // checks don't disturb the exact comparisons on `asked`.
    if (body || path.includes('/qr/')) asked.push({ path, body });
    const reply = replies[path] ?? {};
    // Returning without fulfilling or aborting leaves the request pending in the page.
    if (reply === 'hold') return;
    return reply === 'down' ? route.abort() : route.fulfill(json(reply));
  });
  await openPlayer(page);
  // Drops what was sent while opening. Emptying the array in place matters, since the route
  // handler goes on pushing to this same one.
  asked.length = 0;
  return asked;
}

const status = (page: Page) => page.locator('#qr-status');
const modal = (page: Page) => page.locator('#login-modal');
const isOpen = /show/;

test('signs in to each service through the window that the host opens', async ({ page }) => {
  const said: string[] = [];
  // Listens before the player opens, so messages logged during loading are searched for the cookie
  // too.
  page.on('console', message => said.push(message.text()));
  const replies: Record<string, object> = { '/api/spotify/status': { oauthConfigured: true } };
  const asked = await openWith(page, replies);
  await page.evaluate(() => {
    const answers = { ok: true, cookie: 'uin=1; key=geheim', webSession: true };
    const host: any = { isDesktop: true, answers, openSpotifyMusicLogin: async () => ({ ok: true }) };
    // The functions read `host.answers` when called, so `answer` can change the outcome later
    // without replacing them. Spotify's window has a fixed answer and hands over no cookie.
    for (const name of ['Netease', 'QQ', 'Kugou', 'Qishui']) host[`open${name}MusicLogin`] = async () => host.answers;
    window.desktopWindow = host;
  });
  const answer = (answers: object) =>
    page.evaluate(answers => Object.assign(window.desktopWindow!, { answers }), answers);

  // A closed window, then a session without the right to play: both say so, and the dialog waits for another try.
  await page.evaluate(() => showLoginModal());
  await answer({ ok: false, message: '窗口已关闭' });
  await page.evaluate(() => selectLoginProviderNode('qq'));
  await expect(status(page)).toHaveText('窗口已关闭');
  await expect(status(page)).toHaveClass(/fail/);
  replies['/api/qq/login/cookie'] = account;
  // `partial` wins over the backend: the account reply says `playbackKeyReady: true`, yet the
  // dialog reports the playback right as incomplete and stays open.
  await answer({ ok: true, cookie: 'uin=1; key=geheim', partial: true });
  await page.locator('#refresh-qr-btn').click();
  await expect(status(page)).toHaveText(/播放授权未完成；请重新打开 QQ 音乐登录/);
  await expect(page.locator('#cookie-export-title')).toHaveText('是否导出 QQ 音乐 登录 cookie 到桌面？');
  await page.getByRole('button', { name: '暂不导出' }).click();
  await expect(modal(page)).toHaveClass(isOpen);

  await answer({ ok: true, cookie: 'uin=1; key=geheim', webSession: true });
  const paths = {
    netease: '/api/login/cookie',
    qq: '/api/qq/login/cookie',
    kugou: '/api/kugou/login/cookie',
    qishui: '/api/qishui/login/cookie',
    spotify: '/api/spotify/status',
  };
  for (const [service, path] of Object.entries(paths) as [ServiceKey, string][]) {
    replies[path] = { ...account, webSession: true, nickname: `${service} 的林间` };
    // Derives the status path from the cookie path: '/api/qishui/login/cookie' becomes
    // '/api/qishui/login/status' and then '/api/qishui/status'. Spotify's path contains neither
    // piece and stays as it is.
    replies[path.replace('cookie', 'status').replace('qishui/login', 'qishui')] = replies[path]; // if it's asked again
    await page.evaluate(service => {
      // Clears the export prompt that the service before may have left, so that each round starts
      // with the dialog alone.
      dismissCookieExportPrompt();
      showLoginModal({ provider: service });
      selectLoginProviderNode(service);
    }, service);
    await expect(modal(page)).not.toHaveClass(isOpen);
    await expect(page.locator(`[data-account-provider="${service}"]`)).toContainText(`${service} 的林间`);
  }
  // QQ comes first once more because of the partial attempt above. After it the four cookie
  // services follow in loop order, each sent its cookie once, and `slice` leaves out Spotify.
  expect(asked.filter(({ body }) => body?.includes('geheim')).map(({ path }) => path)).toEqual([
    paths.qq,
    ...Object.values(paths).slice(0, 4),
  ]);
  // Once used, the cookie may be found neither in the page's markup nor in localStorage nor in the
  // console output.
  const kept = await page.evaluate(() => document.documentElement.outerHTML + JSON.stringify(localStorage));
  expect(kept + said.join()).not.toContain('geheim');
});

test('takes a pasted cookie, keeps it only while it is wanted and shows it to no other service', async ({ page }) => {
  const replies: Record<string, object | 'down'> = {
    '/api/qq/login/cookie': { loggedIn: false, error: 'BAD', message: '没有找到 uin' },
    '/api/kugou/login/cookie': 'down',
  };
  const asked = await openWith(page, replies);
  const field = page.locator('#qq-cookie-input');
  const save = page.locator('#qq-cookie-save-btn');
  await page.evaluate(() => {
    showLoginModal({ provider: 'qq' });
    selectLoginMode('cookie');
  });
  await field.fill('  ');
  await save.click();
  await expect(status(page)).toHaveText('先粘贴 QQ 音乐 cookie');
  // A blank field is turned down in the page, before a request is made.
  expect(asked).toEqual([]);
  await field.fill(' key=1 ');
  await save.click();
  await expect(status(page)).toHaveText('没有找到 uin');
  // The cookie is sent trimmed, but after a refusal the field keeps the text just as typed, so the
  // user can correct it.
  await expect(field).toHaveValue(' key=1 ');
  expect(asked).toEqual([{ path: '/api/qq/login/cookie', body: '{"cookie":"key=1"}' }]);

  // Another service's panel starts empty; without a network it says what to do.
  await page.evaluate(() => {
    setLoginProvider('kugou');
    selectLoginMode('cookie');
  });
  await expect(field).toHaveValue('');
  await field.fill('userid=2');
  await save.click();
  await expect(status(page)).toHaveText('连不上登录服务，请检查网络后重试');

  replies['/api/kugou/login/cookie'] = { ...account, playbackKeyReady: false };
  // The field still holds 'userid=2' from the failed attempt, so saving again needs no new input.
  await save.click();
  // An incomplete playback right is a warning and not a failure: the field is emptied, the dialog
  // closes and the account counts as synced.
  await expect(status(page)).toHaveText('酷狗账号已同步，播放授权不完整，部分歌曲可能需要重登');
  await expect(field).toHaveValue('');
  await expect(modal(page)).not.toHaveClass(isOpen);
  await expect(page.locator('#toast')).toHaveText('酷狗账号已同步: 林间');
  await page.getByRole('button', { name: '导出到桌面' }).click();
  // This test sets up no `desktopWindow`, so the export can only point to the desktop version.
  await expect(page.locator('#toast')).toHaveText('桌面版才支持导出登录 cookie');

  const configs = await page.evaluate(() =>
    [
      '0123abcd',
      'Client ID: a1\nredirect_uri = http://127.0.0.1:1/x\nhttps://example.com',
      '{"spotify":{"client_id":"b2","market":"DE"}}',
      '{broken; id=c3',
      'market=DE; 4d5e',
      ' ',
    ].map(parseSpotifyConfigInput),
  );
  // A bare word is taken as the client id, also next to a labelled value as in 'market=DE; 4d5e'.
  // Text that starts like JSON but doesn't parse falls back to reading labels. The JSON form fills
  // absent fields with empty strings, while the text form leaves them out.
  expect(configs).toEqual([
    { clientId: '0123abcd' },
    { clientId: 'a1', redirectUri: 'http://127.0.0.1:1/x' },
    { clientId: 'b2', redirectUri: '', market: 'DE', scope: '' },
    { clientId: 'c3' },
    { market: 'DE', clientId: '4d5e' },
    {},
  ]);
});

test('a QR code signs in once, and nothing goes on behind a closed dialog', async ({ page }) => {
  const replies: Record<string, object | 'hold'> = {
    '/api/login/qr/key': { key: 'k 1' },
    '/api/login/qr/create': { img: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' },
    '/api/login/qr/check': { code: 802 },
  };
  const asked = await openWith(page, replies);
  const checks = () => asked.filter(({ path }) => path === '/api/login/qr/check').length;
  await page.evaluate(() => {
    showLoginModal();
    selectLoginProviderNode('netease');
  });
  await expect(status(page)).toHaveText('已扫码, 请在手机确认…');
  await expect(page.locator('#qr-img')).toHaveAttribute('src', /^data:image/);

  // Elsewhere in the dialog the code has nothing to say.
  await page.evaluate(async () => {
    setLoginProvider('kugou');
    // Runs a check by hand, as a late poll would, while Kugou is the chosen service. The status
    // line must keep Kugou's text.
    await checkQr();
  });
  await expect(status(page)).toHaveText('点击“登录”打开酷狗音乐官方窗口');

  // Closed while the next code is being made.
  replies['/api/login/qr/create'] = 'hold';
  const polls = await page.evaluate(async () => {
    setLoginProvider('netease');
    const { apiJson } = window;
    let create = (_reply: object) => {};
    // Holds back the reply that carries the QR image and lets other requests through, so the
    // dialog can be closed at exactly this point.
    window.apiJson = url => (url.includes('create') ? new Promise(resolve => (create = resolve)) : apiJson(url));
    const refresh = refreshQr();
    // Waits until the key is there, which means the refresh has got past its first request. Only
    // then does closing hit the image step.
    await until(() => qrKey);
    closeLoginModal();
    create({ img: 'data:image/gif;base64,' });
    await refresh;
    window.apiJson = apiJson;
    return qrPollTimer;
  });
  // The image arrived after closing, so no polling timer may have been started for it.
  expect(polls).toBeNull();

  replies['/api/login/qr/check'] = { code: 803, hasCookie: true };
  // The status service doesn't know the account yet, although the check reports a sign-in with a
  // cookie. This leads to the `pendingProfile` state expected below.
  replies['/api/login/status'] = { loggedIn: false };
  const before = checks();
  const welcomes = await page.evaluate(async () => {
    const texts: string[] = [];
    window.showToast = text => void texts.push(String(text));
    qrKey = 'k 2';
    // Both checks go out before either is answered, hence two requests. The sign-in may still be
    // welcomed just once.
    await Promise.all([checkQr(), checkQr()]);
    return texts;
  });
  expect(checks() - before).toBe(2);
  expect(welcomes).toHaveLength(1);
  expect(await page.evaluate(() => loginStatus)).toMatchObject({ loggedIn: true, pendingProfile: true });
});

test('a phone signs in with a code, and its number leaves the form', async ({ page }) => {
  const replies: Record<string, object> = {
    '/api/login/phone/captcha': { ok: false, message: '这个号码收不到验证码' },
  };
  const asked = await openWith(page, replies);
  await page.evaluate(() => {
    document.documentElement.classList.add('vorlane-mobile-shell');
    showLoginModal();
    selectLoginMode('official');
  });
  const phone = page.locator('#netease-phone-input');
  const code = page.locator('#netease-phone-captcha-input');
  const send = page.locator('#netease-phone-code-btn');
  // Enter in the code field without a phone number asks for the number first.
  await code.press('Enter');
  await expect(page.locator('#netease-phone-note')).toHaveText('请先输入网易云绑定手机号');
  await phone.fill('+86 138-001 38');
  await phone.press('Enter');
  await expect(page.locator('#netease-phone-note')).toHaveText('这个号码收不到验证码');
  // After a refusal the button keeps its label, so the user can ask again without sitting out a
  // countdown.
  await expect(send).toHaveText('获取验证码');
  // A reply without `ok: false` counts as sent: the countdown starts and the focus moves to the
  // code field.
  replies['/api/login/phone/captcha'] = {};
  await send.click();
  await expect(send).toHaveText(/^\d+s$/);
  await expect(code).toBeFocused();
  await code.fill('123');
  // In this mode the refresh button submits the phone form. Three digits are too few, four are
  // accepted below.
  await page.locator('#refresh-qr-btn').click();
  await expect(status(page)).toHaveText('请输入短信验证码');
  replies['/api/login/phone/login'] = account;
  await code.fill('1234');
  await page.locator('#netease-phone-login-btn').click();
  await expect(modal(page)).not.toHaveClass(isOpen);
  await expect(phone).toHaveValue('');
  await expect(code).toHaveValue('');
  // `find` returns the first login request, and it carries '1234', so the three-digit try was
  // never sent. The number '+86 138-001 38' is reduced to its digits, 8613800138, with the country
  // code given separately as well.
  expect(asked.find(({ path }) => path === '/api/login/phone/login')?.body).toBe(
    '{"phone":"8613800138","captcha":"1234","countrycode":"86"}',
  );
});

test('signs out everywhere, whatever a service says, and lets nothing of the account come back', async ({ page }) => {
  const replies: Record<string, object | 'down'> = {
    '/api/qq/login/status': account,
    '/api/qq/user/playlists': { playlists: [{ id: 1, name: '夜' }] },
  };
  await openWith(page, replies);
  await expect.poll(() => page.evaluate(() => userPlaylists.length)).toBe(1);
  // Playwright dismisses dialogs when nobody listens, which would answer the sign-out question
  // with no.
  page.on('dialog', dialog => dialog.accept());
  const toasts = await page.evaluate(async () => {
    const texts: string[] = [];
    window.showToast = text => void texts.push(String(text));
    // Suggestions on their way when the user signs out.
    const { apiJson } = window;
    let suggest = (_reply: object) => {};
    window.apiJson = (url, opts) =>
      url.includes('discover') ? new Promise(resolve => (suggest = resolve)) : apiJson(url, opts);
    // Clears the loading mark first, so the forced load below starts from an idle state.
    homeDiscoverState.loading = false;
    const suggestions = loadHomeDiscover(true);
    // The dialog shows Kugou while the account belongs to QQ. Signing out everywhere must not
    // depend on the service on display.
    showLoginModal({ provider: 'kugou' });
    await logoutAllAccountsAndResetEasterEgg();
    // Delivered after the sign-out has finished. These songs belong to the old account and must
    // not reach the home page.
    suggest({ loggedIn: true, dailySongs: [{ id: 1, name: '旧歌' }] });
    await suggestions;
    return texts;
  });
  expect(toasts).toEqual(['已退出全部账号']);
  // The QQ status service still answers "signed in" at this point, but the page stays signed out
  // with empty lists.
  expect(await page.evaluate(() => [userPlaylists, homeDiscoverState.songs, hasAnyPlatformLogin()])).toEqual([
    [],
    [],
    false,
  ]);
  await expect(page.locator('#user-btn')).toHaveText('登录');
  await expect(page.locator('#pl-list')).toHaveText('登录后显示个人歌单');
  await page.evaluate(() => showLoginModal());
  await expect(page.getByRole('dialog', { name: '账号与登录接入' })).toBeVisible();
  await expect(page.locator('#login-reset-all-btn')).toBeHidden();

  // The next check finds what the user knows already; a service out of reach may still hold its session.
  replies['/api/qq/login/status'] = { loggedIn: false };
  replies['/api/spotify/logout'] = 'down';
  const later = await page.evaluate(async () => {
    const texts: string[] = [];
    window.showToast = text => void texts.push(String(text));
    await refreshQQLoginStatus();
    await logoutAllAccountsAndResetEasterEgg();
    return texts;
  });
  // The refresh adds no toast of its own. The single message comes from the second sign-out, which
  // the unreachable Spotify logout turns from done into unfinished.
  expect(later).toEqual(['清理未完成，请重启后重试']);

  // Nobody is signed in, but something is kept.
  await page.evaluate(() => showLoginModal());
  for (const [path, kept] of [
    ['/api/spotify/status', { oauthConfigured: true }],
    ['/api/qq/login/status', { stale: true }],
  ] as const) {
    // The empty reply undoes the kept one, so the button hides again and the second service is
    // tested with nothing left over from the first.
    for (const reply of [kept, {}]) {
      replies[path] = reply;
      await page.evaluate(() => Promise.all([refreshSpotifyLoginStatus(), refreshQQLoginStatus()]));
      await expect(page.locator('#login-reset-all-btn')).toBeVisible({ visible: reply === kept });
    }
  }
});

test('leads new listeners to the sign-in, and tells of a newer version', async ({ page }) => {
  // Has to precede opening the player, so that the timers it sets on loading already run on the
  // controlled clock.
  await page.clock.install();
  const links = Array.from({ length: 7 }, (_, i) => ({ label: `<b>|线路${i}`, url: `https://example.com/${i}` }));
  await openWith(page, {
    '/api/update/latest': {
      updateAvailable: true,
      latestVersion: '3.0',
      release: {
        notes: ['<i>更快</i>', '2', '3', '4', '5'],
        downloadPages: [{ url: 'http://example.com' }, ...links, links[0]],
      },
      externalUrl: 'https://example.org/drive',
    },
  });
  // From here on, time in the page moves only when the test calls `runFor`.
  await page.clock.pauseAt(Date.now() + 60_000);
  // Clearing `loginGuideShown` lets the guide run again in the same page. The 3 seconds don't yet
  // bring up the dialog, so each round can put an obstacle in the way before the next 5 run.
  const invite = async () => {
    await page.evaluate(() => {
      loginGuideShown = false;
      maybeRunStartupLoginGuide('status');
    });
    await page.clock.runFor(3000);
  };
  await invite();
  await page.evaluate(() => trackSwitchToken++); // a song is chosen, and hasn't sounded yet
  await page.clock.runFor(5000);
  await expect(modal(page)).not.toHaveClass(isOpen);
  // Takes the obstacle away again, so the next round tests the search text alone.
  await page.evaluate(() => trackSwitchToken--);
  await invite();
  const search = page.locator('#search-input');
  await search.fill('月光');
  await page.clock.runFor(5000);
  await expect(modal(page)).not.toHaveClass(isOpen);
  // `fill` leaves the field focused, so it is now empty but still active.
  await search.fill('');
  await invite();
  await page.clock.runFor(5000);
  await expect(modal(page)).not.toHaveClass(isOpen); // about to type
  await search.blur();
  await invite();
  await page.evaluate(() => openProviderLogin('qq')); // faster than the invitation
  await page.clock.runFor(5000);
  // The invitation must not switch a dialog that the user has already opened for QQ to another
  // service.
  expect(await page.evaluate(() => loginProvider)).toBe('qq');
  await page.evaluate(() => closeLoginModal());
  await page.clock.runFor(1000);
  await invite();
  await page.clock.runFor(5000);
  // With no obstacle left the dialog does open, which shows that the earlier silence was due to
  // the obstacles and not to a guide that never runs.
  await expect(modal(page)).toHaveClass(isOpen);

  const opened = await page.evaluate(async () => {
    closeLoginModal();
    await initUpdatePreview();
    openUpdatePanel();
    const addresses: unknown[] = [];
    const texts = [
      updatePreviewState.downloadPages.map(({ label }) => label).join(),
      ...['update-btn-label', 'update-list'].map(id => document.getElementById(id)!.textContent),
    ];
    // Returning null is what a browser does when it blocks a popup, and it leads to the blocked
    // message in the footnote.
    window.open = (address?: string | URL) => (addresses.push(address), null);
    // Index 2 is 线路1, because the drive link takes the first place in the list.
    openUpdateDownloadSource(2);
    await startUpdatePreviewDownload();
    texts.push(document.getElementById('update-footnote')!.textContent);
    // Starts with `opener` set, so that the null expected below can only come from the page
    // cutting the link back to itself.
    const other = { opener: window };
    window.open = () => other as Window;
    await startUpdatePreviewDownload();
    return { addresses, texts, status: updatePreviewState.status, opener: other.opener };
  });
  // Six sources remain: the drive link and the first five lines. The entry with a plain http
  // address is gone, and the labels lose their angle brackets and bars. Four of the five notes are
  // shown, with markup kept as text.
  expect(opened).toEqual({
    addresses: ['https://example.com/1'],
    texts: [
      '网盘下载,b线路0,b线路1,b线路2,b线路3,b线路4',
      '前往网盘下载',
      '<i>更快</i>234',
      '无法打开下载页：OPEN_UPDATE_PAGE_BLOCKED',
    ],
    status: 'opened',
    opener: null,
  });
});
