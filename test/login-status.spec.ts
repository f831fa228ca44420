/*
 * Drives the player in a browser page against canned service answers and checks what it shows as
 * accounts appear, lapse, race or fail. `openWith` installs the answers before the player loads
 * and reads `replies` again on each request, so a test changes that object in place and then
 * triggers a refresh. The array it returns keeps growing, which lets a test count requests before
 * and after a step. Page globals are called or swapped inside `page.evaluate`, so a swap lasts
 * until the test puts it back or ends.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer, repliesHeard } from './player';

const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });

const statusPaths = {
  netease: '/api/login/status',
  qq: '/api/qq/login/status',
  kugou: '/api/kugou/login/status',
  qishui: '/api/qishui/status',
  spotify: '/api/spotify/status',
};
/**
 * A service left out answers as signed out. 'down' aborts the request, so the page sees a network
 * failure and not a reply.
 */
type Replies = Partial<Record<keyof typeof statusPaths, object | 'down'>>;

const qq = { loggedIn: true, userId: '7', nickname: '青柠', membershipKnown: true, playbackKeyReady: true };

// Opens the player with services that answer as `replies` says at the time. Everything else answers with nothing.
async function openWith(page: Page, replies: Replies, storage: Record<string, string> = {}) {
  const asked: string[] = [];
  // Must come before `openPlayer`, because the player already asks for statuses while it opens.
  await page.route('**/api/**', route => {
    const { pathname, search } = new URL(route.request().url());
    // The query is kept for tests that look for a parameter such as `forceVip=1`; the lookup below
    // compares the bare pathname.
    asked.push(pathname + search);
    // Yields undefined for a path that isn't a status, which the cast hides. The `if (service)`
    // below tells the two cases apart.
    const service = Object.entries(statusPaths).find(([, path]) => path === pathname)?.[0] as keyof Replies;
    const reply = replies[service] ?? { loggedIn: false };
    if (service) return reply === 'down' ? route.abort() : route.fulfill(json(reply));
    const isList = pathname === '/api/qq/user/playlists';
    return route.fulfill(json(isList ? { playlists: [{ id: 1, name: '夜', trackCount: 3 }] } : {}));
  });
  await openPlayer(page, { storage });
  return asked;
}

const toast = (page: Page) => page.locator('#toast');
const pills = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.top-account-pill')].map(pill => pill.dataset.accountProvider),
  );

test('an account that signs out is announced once and takes its playlists along', async ({ page }) => {
  const replies: Replies = { qq };
  await openWith(page, replies);
  await expect(page.locator('#user-btn')).toHaveAttribute('title', '青柠 / 账号与登录接入');
  await expect.poll(() => page.evaluate(() => userPlaylists.length)).toBe(1);

  // The route handler holds this same object, so replacing the property is enough to change the
  // next reply.
  replies.qq = { loggedIn: false };
  await page.evaluate(() => refreshQQLoginStatus());
  await expect(toast(page)).toHaveText('QQ 音乐已掉登录');
  await expect(page.locator('#user-btn')).toHaveText('登录');
  expect(await page.evaluate(() => [userPlaylists.length, qqPlaylists.length])).toEqual([0, 0]);

  // The same signed-out reply arrives a second time. Collecting texts through a replaced
  // `showToast` keeps the first toast, perhaps still on screen, from being mistaken for a new one.
  const again = await page.evaluate(async () => {
    const texts: string[] = [];
    window.showToast = text => void texts.push(String(text));
    await refreshQQLoginStatus();
    return texts;
  });
  expect(again).toEqual([]);
});

test('a backend out of reach signs out nobody for good', async ({ page }) => {
  const kugou = { loggedIn: true, nickname: '山谷', playbackKeyReady: true };
  const replies: Replies = { netease: { loggedIn: true, nickname: '晚风' }, qq, kugou };
  const asked = await openWith(page, replies);
  const down = { netease: 'down', qq: 'down', kugou: 'down' } as const;
  const check = () =>
    page.evaluate(async () => {
      await Promise.all([refreshLoginStatus(), refreshQQLoginStatus(), refreshKugouLoginStatus()]);
      const { loggedIn, stale } = qqLoginStatus;
      return [loginStatus.loggedIn, loginStatusCheckFailed, loggedIn, stale, kugouLoginStatus.loggedIn];
    });
  // A copy is needed because the next line overwrites three keys of `replies` itself.
  const before = { ...replies };
  Object.assign(replies, down);
  // NetEase and QQ stay signed in, one marked as a failed check and the other as stale, while
  // Kugou reads as signed out until its service answers again.
  expect(await check()).toEqual([true, true, true, true, false]);
  Object.assign(replies, before);
  // NetEase is asked anew only because it gave no answer.
  const tick = () =>
    page.evaluate(async () => {
      const repeat = window.setInterval;
      let refresh = () => {};
      // Catches the periodic task instead of scheduling it, so the test decides when a tick
      // happens. The real `setInterval` is back before the task runs.
      window.setInterval = (task => ((refresh = task as () => void), 0)) as typeof setInterval;
      startQQLoginStatusAutoRefresh();
      window.setInterval = repeat;
      refresh();
    });
  const askedNetease = () => asked.filter(url => url.startsWith(statusPaths.netease)).length;
  const times = askedNetease();
  await tick();
  // `tick` doesn't wait for the refresh it starts. The second tick has to begin after the flag has
  // cleared, or it would ask NetEase again.
  await expect.poll(() => page.evaluate(() => loginStatusCheckFailed)).toBe(false);
  await tick();
  expect(await check()).toEqual([true, false, true, false, true]);
  // The first tick asks once, the second not at all, and the last `check` once more: times + 2.
  expect(askedNetease()).toBe(times + 2);
});

test('a reply from before a sign-out or a newer reply is dropped', async ({ page }) => {
  await openWith(page, { qq });
  const seen = await page.evaluate(async () => {
    const answers: ((reply: object) => void)[] = [];
    // Each call leaves its resolver in `answers` in calling order, so the test can answer the
    // second request before the first.
    window.apiJson = () => new Promise(resolve => answers.push(resolve));
    const first = refreshQQLoginStatus();
    const second = refreshQQLoginStatus();
    answers[1]({ loggedIn: true, nickname: 'new' });
    await second;
    answers[0]({ loggedIn: true, nickname: 'old' });
    await first;
    const { nickname } = qqLoginStatus;
    const third = refreshQQLoginStatus();
    // Resets the status as a sign-out would while the third request is still open. Its late
    // "signed in" must not undo that.
    qqLoginStatus = normalizeQQLoginStatus();
    answers.at(-1)!({ loggedIn: true });
    await third;
    return [nickname, qqLoginStatus.loggedIn];
  });
  expect(seen).toEqual(['new', false]);
});

test('coming back to the window checks the QQ membership, at most once in 8 seconds', async ({ page }) => {
  const asked = await openWith(page, { qq });
  const forced = () => asked.filter(url => url.includes('forceVip=1')).length;
  // Opening the player already makes one forced check, so three focus events may add just one
  // more.
  expect(forced()).toBe(1);
  await page.evaluate(() => {
    for (let i = 0; i < 3; i++) window.dispatchEvent(new Event('focus'));
  });
  await expect.poll(forced).toBe(2);
  await repliesHeard(page);
  // Reaching 2 doesn't rule out a third request right behind it, so the count is read once more
  // after waiting.
  expect(forced()).toBe(2);
});

test('a membership that lapsed while the player was closed is told once, and only to its owner', async ({ page }) => {
  const seen = { provider: 'qq', loggedIn: true, userId: '7', vipLevel: 'svip', isVip: true, checkedAt: 1 };
  // The notice stays until the test looks.
  await page.addInitScript(() => {
    // Init scripts run before the page's own, whose definition would replace this one. Waiting for
    // DOMContentLoaded puts the override last.
    document.addEventListener('DOMContentLoaded', () => Object.assign(window, { removeNoticeCard() {} }));
  });
  // The stored record says user 7 had SVIP and the service now reports user 7 without a level,
  // which is the loss to be announced.
  await openWith(page, { qq }, { 'vorlane-provider-vip-audit-v1': JSON.stringify({ qq: seen }) });
  await expect(page.getByText('QQ 音乐 SVIP 状态掉了')).toBeVisible();
  const told = await page.evaluate(() => {
    const texts: unknown[] = [];
    window.showSourceFallbackNotice = title => void texts.push(title);
    window.showToast = text => void texts.push(text);
    const check = (userId: string, vipLevel: string) =>
      auditProviderVipState('qq', { loggedIn: true, userId, vipLevel });
    // The loss was told at opening, so 'none' for user 7 is silent now. User 8 never had a
    // membership here, so that 'none' is silent too. The two 'vip' calls account for the two
    // messages.
    check('7', 'none');
    check('7', 'vip');
    check('8', 'none');
    check('', 'vip');
    return texts;
  });
  expect(told).toEqual(['QQ 音乐 VIP 已同步', 'QQ 音乐 VIP 已同步']);
});

test('a stream proves a Kugou account signed in, and a membership only when verified', async ({ page }) => {
  await openWith(page, {});
  const levels = await page.evaluate(() => {
    const reply = { provider: 'kugou', loggedIn: true, playbackReady: true, vipLevel: 'svip', isSvip: true };
    const after = (extra: object) => {
      const changed = applyKugouPlaybackStatusEvidence({ ...reply, ...extra });
      const { loggedIn, playbackKeyReady, vipLevel } = kugouLoginStatus;
      return [changed, loggedIn, playbackKeyReady, vipLevel].join(' ');
    };
    // The calls run from top to bottom on one shared `kugouLoginStatus`, so each row starts from
    // what the row before left. A claimed 'svip' counts once it is both verified and from the
    // accepted source.
    return [
      after({ loggedIn: false }),
      after({}),
      after({ membershipVerified: true, membershipSource: 'guess' }),
      after({ membershipVerified: true, membershipSource: 'kugou-vip-api' }),
    ];
  });
  expect(levels).toEqual([
    'false false false none',
    'true true true none',
    'true true true none',
    'true true true svip',
  ]);
});

test('the corner shows the first account in the user’s order, whichever answers first', async ({ page }) => {
  const replies: Replies = { netease: { loggedIn: true, nickname: 'Kite' } };
  await openWith(page, replies, { 'vorlane-account-provider-order-v1': '["qq"]' });
  expect(await pills(page)).toEqual(['netease']);
  replies.qq = qq;
  await page.evaluate(() => refreshQQLoginStatus());
  expect(await pills(page)).toEqual(['qq']);
});

test('pills follow the chosen order, drag into another, and a click opens its own account', async ({ page }) => {
  await page.setViewportSize({ width: 1000, height: 500 }); // a narrow window shows one pill
  // If this name were parsed as HTML, the image would fail to load and set `window.hit`. It has to
  // appear as plain text.
  const name = '"><img src=x onerror="window.hit=1">';
  await openWith(
    page,
    { netease: { loggedIn: true, nickname: name }, qq, spotify: { loggedIn: true, nickname: 'Kite' } },
    {
      'vorlane-account-provider-visible-v1': '["spotify","kugou","qq","netease"]',
      'vorlane-account-provider-order-v1': '["qq","spotify"]',
    },
  );
  // The stored order puts qq and spotify first, and netease follows though the order doesn't list
  // it. Kugou is set visible but isn't signed in, so it gets no pill.
  expect(await pills(page)).toEqual(['qq', 'spotify', 'netease']);
  await expect(page.locator('.top-account-name').last()).toHaveText(name);
  expect(await page.evaluate(() => 'hit' in window)).toBe(false);

  // A handle keeps pointing at the array in the page, so later `jsonValue` calls also see what was
  // pushed since.
  const opened = await page.evaluateHandle(() => {
    const opened: unknown[] = [];
    window.showLoginModal = opts => void opened.push(opts?.provider);
    return opened;
  });
  const spotify = page.locator('[data-account-provider="spotify"]');
  await spotify.click();
  expect(await opened.jsonValue()).toEqual(['spotify']);

  const { x, y } = (await spotify.boundingBox())!;
  await page.mouse.move(x + 60, y + 20);
  await page.mouse.down();
  // Moves 70 pixels down in six steps, so the page gets the in-between mouse moves a drag consists
  // of.
  await page.mouse.move(x + 60, y + 90, { steps: 6 });
  await page.mouse.up();
  expect(await pills(page)).toEqual(['qq', 'netease', 'spotify']);
  // Releasing the button after a drag must not count as a click, so the earlier entry is still the
  // only one.
  expect(await opened.jsonValue()).toEqual(['spotify']);
  // Each call works on the order the one before left. Moving spotify before itself changes
  // nothing, and with an unknown target kugou lands ahead of netease, not at the end.
  const order = await page.evaluate(() => [
    accountProviderOrder().join(' '),
    moveAccountProviderBefore('spotify', 'spotify').join(' '),
    moveAccountProviderBefore('kugou', 'unheard-of').join(' '),
  ]);
  expect(order).toEqual([
    'qq netease kugou qishui spotify',
    'qq netease kugou qishui spotify',
    'qq kugou netease qishui spotify',
  ]);
});
