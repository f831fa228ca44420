/*
 * Opens the player as a phone shows it and works it with taps, drags and the Back key. The tests
 * use an Android user agent, except for the group at the end, which has that of an iPhone. Plain
 * taps go through Playwright, while a drag or a held touch is sent through the DevTools protocol.
 * The checks then read the page's elements and the globals of the player's scripts, often by
 * polling, since panels and requests take their time.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';

test.use({
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  userAgent: 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Mobile',
});

/**
 * Sends a swipe as raw touch events, with five moves at equal steps between the two points. From
 * (350, 620) to (345, 450), the first move lands on (349, 586). It needs a Chromium browser, since
 * other engines have no CDP session. The list of points is empty for touchEnd because no finger is
 * left on the screen.
 */
async function drag(page: Page, [x, y]: [number, number], [toX, toY]: [number, number]) {
  const cdp = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    cdp.send('Input.dispatchTouchEvent', { type, touchPoints });
  const path = [0.2, 0.4, 0.6, 0.8, 1].map(part => ({ x: x + (toX - x) * part, y: y + (toY - y) * part }));
  // Without a wait in between, in which a slow machine would take it for a long touch.
  await Promise.all([
    touch('touchStart', [{ x, y }]),
    ...path.map(point => touch('touchMove', [point])),
    touch('touchEnd', []),
  ]);
}

test('a phone has its layout, turned as well, and its Back key leaves what is open', async ({ page }) => {
  await openPlayer(page, { at: 'home' });
  const root = page.locator('html');
  const layout = () => page.evaluate(() => getVorlaneMobileLyricLayout());
  await expect(root).toHaveClass(/vorlane-mobile-shell vorlane-mobile-portrait/);
  expect(await layout()).toEqual({ active: true, scale: 0.52, x: 0, y: 0.48, z: 1.34 });
  // One hundredth of the window's height: 844 / 100.
  expect(await page.evaluate(() => document.documentElement.style.getPropertyValue('--vorlane-vh'))).toBe('8.44px');

  await page.locator('.home-card').first().waitFor();
  await page.touchscreen.tap(195, 500);
  // The panel is opened first and the dialog over it, so Back has to take them in reverse: the
  // dialog, then the panel. With nothing left open, the third Back only shows the toast that asks
  // for another press to leave.
  await page.evaluate(() => {
    openPlaylistPanelTab('playlists', true);
    openAnimatedModal(document.getElementById('collect-modal'));
  });
  await expect(page.locator('#collect-modal')).toBeVisible();
  await page.goBack();
  await expect(page.locator('#collect-modal')).toBeHidden();
  await expect(page.locator('#playlist-panel')).toHaveClass(/peek|show/);
  await page.goBack();
  await expect(page.locator('#playlist-panel')).not.toHaveClass(/peek|show/);
  await page.goBack();
  await expect(page.locator('#toast')).toHaveText('再按一次返回键退出');

  await page.setViewportSize({ width: 844, height: 390 });
  await expect(root).toHaveClass(/vorlane-mobile-landscape/);
  expect(await layout()).toEqual({ active: true, scale: 0.7, x: 0, y: 0.18, z: 1.02 });
  // User agent and touch are the same as before, so it is the size alone that ends the phone
  // layout here.
  await page.setViewportSize({ width: 1280, height: 800 }); // a tablet
  await expect(root).not.toHaveClass(/vorlane-mobile-shell/);
  expect(await layout()).toEqual({ active: false });
});

test('the client ids of earlier versions are signed out of all services, once', async ({ page }) => {
  const signedOut: string[] = [];
  await page.route('**/api/**/logout', route => {
    signedOut.push(`${route.request().headers()['x-vorlane-client-id']} ${new URL(route.request().url()).pathname}`);
    return route.fulfill({ json: {} });
  });
  // A request is answered by one handler only, so a logout is noted once even if both patterns
  // should match its path.
  await page.route('**/api/logout', route => {
    signedOut.push(`${route.request().headers()['x-vorlane-client-id']} ${new URL(route.request().url()).pathname}`);
    return route.fulfill({ json: {} });
  });
  await openPlayer(page, {
    storage: { 'vorlane-android-client-id-v3': 'three', 'vorlane-android-client-id-v7': 'seven' },
  });
  // Written in sorted order, as are the ids, because the requests may arrive in any order and are
  // sorted before comparing. Two ids and five paths make ten entries, from "seven
  // /api/kugou/logout" to "three /api/spotify/logout".
  const paths = ['/api/kugou/logout', '/api/logout', '/api/qishui/logout', '/api/qq/logout', '/api/spotify/logout'];
  const all = ['seven', 'three'].flatMap(id => paths.map(path => `${id} ${path}`));
  await expect.poll(() => [...signedOut].sort()).toEqual(all);
  await page.reload();
  // Waiting for the login status of the second start gives it the chance to send logouts again.
  // The count has to stay at ten, and no key from v2 to v7 may be left.
  await page.evaluate(() => startupLoginStatusPromise);
  expect(signedOut).toHaveLength(all.length);
  expect(await page.evaluate(() => Object.keys(localStorage).filter(key => /client-id-v[2-7]/.test(key)))).toEqual([]);
});

test('a finger presses what it taps, and one pop-up at a time stands over the control bar', async ({ page }) => {
  await openPlayer(page, { query: '?host=android' });
  await page.locator('#search-input').fill('海');
  // Its cover lies where the scene's edge calls the playlists.
  await page.locator('.search-result.netease-source img').nth(1).tap();
  await expect(page.locator('#bottom-bar')).toBeVisible();
  await expect(page.locator('#search-area')).not.toHaveClass(/peek/);
  await expect(page.locator('#playlist-panel')).not.toHaveClass(/peek/);

  const lyrics = page.locator('#lyrics-toggle-btn');
  await expect(lyrics).toHaveAttribute('aria-pressed', 'true');
  await lyrics.tap();
  await expect(lyrics).toHaveAttribute('aria-pressed', 'false');
  await lyrics.tap();
  const popups = page.locator('#lyric-timing-popover, #mini-queue-popover, #control-source-switcher');
  for (const [opener, popup] of [
    ['#lyrics-toggle-btn', 'lyric-timing-popover'],
    ['#mini-queue-btn', 'mini-queue-popover'],
    ['.control-source-chip', 'control-source-switcher'],
    ['#mini-queue-btn', 'mini-queue-popover'],
  ]) {
    // The second tap above, which switched the lyrics on again, has already opened the first
    // pop-up. Another tap here would switch them off. The queue comes twice, so that it follows
    // two different pop-ups and is open for the check after the loop.
    if (opener !== '#lyrics-toggle-btn') await page.locator(opener!).tap();
    await expect(popups.filter({ visible: true })).toHaveCount(1);
    await expect(popups.filter({ visible: true })).toHaveId(popup!);
  }
  // The notice of a preview has the same place.
  await page.evaluate(() => showTrialBanner({ loggedIn: true }, 'netease'));
  // A trial tap presses nothing but waits until the item could receive it. A banner lying over the
  // queue would let this time out.
  await page.locator('.mini-queue-item').tap({ trial: true, timeout: 10_000 });
});

test('a double tap on the way from the sign-in to the search leaves the search its focus', async ({ page }) => {
  await openPlayer(page, { query: '?host=android' });
  await page.evaluate(() => showLoginModal({ provider: 'netease' }));
  await page.getByRole('button', { name: '先搜索一首歌' }).click();
  await expect(page.locator('#search-input')).toBeFocused();
  // Plays the second press of a double click, at the place where the button was clicked. The
  // sign-in has gone by then, so the press meets whatever lies beneath and must not take the focus
  // from the field.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await expect(page.locator('#search-input')).toBeFocused();
});

test('a song whose service only the desktop signs in to is offered elsewhere', async ({ page }) => {
  await openPlayer(page, { query: '?host=android' });
  await page.evaluate(async () => {
    await startupLoginStatusPromise;
    const { songs } = await (await fetch('/api/qishui/search?keywords=海')).json();
    // The queue holds a single song, so there is no next one that could play in its place.
    replaceQueue(songs.slice(0, 1));
    await playQueueAt(0, { manual: true });
  });
  await expect(page.locator('.source-fallback-card')).toContainText('汽水音乐只能在桌面版登录');
  await expect(page.locator('.control-source-option:enabled:not(.active)').first()).toBeVisible();
});

test.describe('in the browser of a phone', () => {
  test.use({
    userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 Version/18.0 Mobile/15E148',
  });

  test('a finger on a row means its song, wherever it comes down', async ({ page }) => {
    await openPlayer(page, { account: true });
    await page.locator('#search-input').fill('光');
    const openPlaylist = async () => {
      await page.evaluate(() => openPlaylistPanelTab('playlists'));
      await page.locator('#pl-list .pl-card').first().tap();
    };
    const openQueue = () => page.evaluate(() => openPlaylistPanelTab('queue'));
    // Each row names the artist links, the song names and, where the list is not on screen yet,
    // how to open it. The search results are there already, so the first row has no opener.
    for (const [artists, names, open] of [
      ['.search-artist-link', '.search-title > :first-child'],
      ['button.pl-detail-row-artist', '.pl-detail-row-title', openPlaylist],
      ['.queue-artist-link', '.qi-name', openQueue],
    ] as const) {
      await open?.();
      const artist = page.locator(artists).nth(1);
      await page.locator(names).nth(1).tap({ trial: true }); // the list may still glide
      const name = (await page.locator(names).nth(1).textContent())!;
      // With force, Playwright skips its own checks, among them whether the link itself would
      // receive the touch. That is why the trial tap above has to wait for the list to stand
      // still.
      await artist.tap({ force: true });
      await expect(page.locator('#control-title-text')).toHaveText(name);
    }
    await expect(page.locator('#track-detail-modal')).toBeHidden();

    // A tap beside the panel only closes it.
    const panel = page.locator('#playlist-panel');
    const song = (await page.locator('#control-title-text').textContent())!;
    // The same button is tapped twice in what follows. With the panel open, the tap closes it and
    // the song stays; after the panel's own button has closed it, the tap goes on to another song.
    await page.locator('#next-btn').tap();
    await expect(panel).not.toHaveClass(/peek/);
    await expect(page.locator('#control-title-text')).toHaveText(song);
    await openQueue();
    // While it slides away after its own button, taps are heard already.
    await panel.getByRole('button', { name: '关闭' }).tap();
    await page.locator('#next-btn').tap();
    await expect(panel).not.toHaveClass(/peek/);
    await expect(page.locator('#control-title-text')).not.toHaveText(song);
  });

  test('a long touch pins the shelf once, whether the browser has a menu event or not, and a drag leafs', async ({
    page,
  }) => {
    await openPlayer(page, { account: true });
    const cdp = await page.context().newCDPSession(page);
    const touch = (type: 'touchStart' | 'touchEnd') =>
      cdp.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x: 195, y: 300 }] });
    const isPinned = () => page.evaluate(() => shelfPinnedOpen);
    // The first touch pins the shelf and the second unpins it. In the second round a menu event
    // follows the long touch, and if it counted as another one, the shelf would be pinned again.
    for (const [hasMenu, pinned] of [
      [false, true],
      [true, false],
    ]) {
      await touch('touchStart');
      await expect.poll(isPinned).toBe(pinned);
      if (hasMenu) await page.locator('#canvas-container canvas').dispatchEvent('contextmenu');
      await touch('touchEnd');
      // A frame is let through after the finger has lifted, so that a late second switch would
      // show.
      await page.evaluate(() => new Promise(requestAnimationFrame));
      expect(await isPinned()).toBe(pinned);
    }
    await page.evaluate(() => setShelfPinnedOpen(true, true));
    await drag(page, [350, 620], [345, 450]);
    await expect.poll(() => page.evaluate(() => shelfManager.getCenterIdx())).toBeGreaterThan(0);
  });

  test('a finger that scrolls the console leaves the slider alone that it starts on', async ({ page }) => {
    await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' } });
    const slider = page.locator('#fx-bgopacity');
    await page.evaluate(() => {
      toggleFxPanel(true);
      fxConsoleFocusEntry(fxConsoleEntryForElement(document.getElementById('fx-bgopacity'))!);
    });
    await atRest(page);
    await slider.scrollIntoViewIfNeeded();
    const before = await page.evaluate(() => captureFxConsoleState());
    const { x, y, width, height } = (await slider.boundingBox())!;
    await drag(page, [x + width / 3, y + height / 2], [x + width / 3, y + 120]);
    // Proves that the drag has scrolled the console. Without this, the checks below would also
    // pass if the touch had reached nothing.
    await expect.poll(async () => (await slider.boundingBox())!.y).not.toBe(y);
    const changes = await page.evaluate(before => fxConsoleChangedKeys(before, captureFxConsoleState()), before);
    expect(changes).toEqual({ fx: [], prefs: [] });
    expect(await page.evaluate(() => fxConsoleHistory.length)).toBe(0);
  });
});
