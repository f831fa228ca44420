/*
 * Checks what the player says when a song can't be played: the category and title it derives from
 * account, song and reply, the wording of the message, and the cards that show such notices. The
 * first two are asked of the page's functions directly, with the login status set by hand. The
 * cards are followed on a clock that only the test moves.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test.beforeEach(({ page }) => openPlayer(page));

type Status = Partial<ProviderLoginStatus>;

/**
 * The first two rows differ only in missingPlaybackKey, which turns a lack of membership into a
 * lack of authorisation. In the last two the membership is still uncertain, so the title must not
 * claim that there is none.
 */
const refusals: [what: string, status: Status, song: Song, reply: SongUrlReply, category: string, title: string][] = [
  [
    'a members’ song',
    { loggedIn: true },
    { fee: 1 },
    { reason: 'login_required' },
    'vip_required',
    '当前平台没有会员状态',
  ],
  [
    'no authorisation to play',
    { loggedIn: true },
    { fee: 1 },
    { reason: 'login_required', missingPlaybackKey: true },
    'login_required',
    '平台播放授权未完成',
  ],
  ['an album to buy', { loggedIn: true }, {}, { error: '专辑' }, 'vip_required', '当前平台没有会员状态'],
  ['signed out', { loggedIn: false }, {}, { error: 'HTTP 403' }, 'login_required', '当前平台未登录'],
  [
    'a member without rights',
    { loggedIn: true, vipLevel: 'vip' },
    { fee: 1 },
    {},
    'url_unavailable',
    '当前平台没有可用音源',
  ],
  [
    'a broken stream',
    { loggedIn: true },
    {},
    { category: 'media_start_failed' },
    'media_start_failed',
    '当前平台没有可用音源',
  ],
  [
    'a membership not known yet',
    { loggedIn: true, vipSyncState: 'unknown' },
    { provider: 'qq', fee: 1 },
    { reason: 'login_required' },
    'login_required',
    '当前平台未登录',
  ],
  [
    'a refusal before the membership is known',
    { loggedIn: true, membershipStale: true },
    { provider: 'qq' },
    { reason: 'paid_required' },
    'paid_required',
    'QQ 会员状态待同步',
  ],
];

test('a refusal is explained by what the account lacks', async ({ page }) => {
  for (const [what, status, song, reply, category, title] of refusals) {
    const notice = await page.evaluate(
      ([status, song, reply]) => {
        // Both statuses are replaced for each row, so songs with and without provider 'qq' find
        // the same account and nothing is left from the row before.
        loginStatus = qqLoginStatus = { loggedIn: false, ...status };
        return playbackRestrictionNotice(song, reply);
      },
      [status, song, reply] as const,
    );
    expect(notice, what).toMatchObject({ category, title });
  }
});

test('the service’s own words come first', async ({ page }) => {
  const body = await page.evaluate(() => {
    loginStatus = { loggedIn: true };
    return playbackRestrictionMessage({ fee: 1 }, { message: '仅限会员。' });
  });
  expect(body).toBe('仅限会员。 当前状态是 普通账号。 可以登录会员账号、降低音质或切换到其它音源。');
});

test('four notice cards at most, each for its own time, and none of them markup', async ({ page }) => {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(60_000);
  const cards = page.locator('.source-fallback-card:not(.leaving) b');
  await page.evaluate(() => [1, 2, 3, 4].forEach(n => showSourceFallbackNotice(`${n}`, 'x')));
  await page.clock.runFor(3000);
  await page.evaluate(() => {
    showSourceFallbackNotice('5');
    showSourceFallbackNotice('<i>6</i>');
  });
  // Six cards were asked for, so the two oldest have gone, and the newest stands first. The tags
  // show as text.
  await expect(cards).toHaveText(['<i>6</i>', '5', '4', '3']);
  await page.locator('.source-fallback-card button').first().dispatchEvent('click');
  await expect(cards).toHaveText(['5', '4', '3']);
  // Cards 3 and 4 are now 5700 ms old and gone, while 5 has had only 2700 ms.
  await page.clock.runFor(2700);
  await expect(cards).toHaveText(['5']);
  await page.evaluate(() => closeSourceFallbackNotice());
  await page.clock.runFor(300);
  await expect(page.locator('.source-fallback-card')).toHaveCount(0);
});
