/*
 * Checks the hosts that the player runs in: the desktop one through `window.desktopWindow`, the
 * phone one through `window.vorlaneAndroid`. The desktop tests open the page with the player's
 * loader blocked and call the host through a handle, so what is saved or changed comes from the
 * test alone.
 */
import { expect, test, type Page } from '@playwright/test';
import type { DesktopWindow } from '../hosts/desktop';

const host = (page: Page) =>
  page.evaluateHandle(() => (window as unknown as { desktopWindow: DesktopWindow }).desktopWindow);

// The host alone: the player would save settings and change the window on its own account.
async function openHost(page: Page) {
  await page.route('**/js/index-loader.js*', route => route.abort());
  await page.goto('/app/?host=desktop');
  return host(page);
}

test('the desktop host remembers files and settings across reloads', async ({ page }) => {
  await (
    await openHost(page)
  ).evaluate(async desktop => {
    await desktop.writeLyricCache('song:1', { lyric: '[00:01.00]晚风' });
    await desktop.saveCurrentFxAutosave({ lyricColor: '#ffcc00' });
    await desktop.setCacheSettings({ rootPath: 'E:\\Music' });
  });
  // The reload drops the page's objects, so the host is fetched anew below. The block on the
  // loader stays, as it belongs to the page in Playwright.
  await page.reload();
  const found = await (
    await host(page)
  ).evaluate(async desktop => ({
    lyric: await desktop.readLyricCache('song:1'),
    missing: await desktop.readLyricCache('song:2'),
    rootPath: (await desktop.getCacheSettings()).settings.rootPath,
    payload: desktop.readCurrentFxAutosaveSync().payload,
  }));
  // `song:2` was not written, so it must come back as a miss, not an error.
  expect(found).toMatchObject({
    lyric: { hit: true, payload: { lyric: '[00:01.00]晚风' } },
    missing: { hit: false },
    rootPath: 'E:\\Music',
    payload: { lyricColor: '#ffcc00' },
  });
});

test('window states are sent whole, also on the way back from the taskbar', async ({ page }) => {
  const desktop = await openHost(page);
  const states = await desktop.evaluateHandle(desktop => {
    // This array lives in the page and fills up there; it is copied out once, by `jsonValue` at
    // the end.
    const states: object[] = [];
    desktop.onStateChange(state => states.push(state));
    return states;
  });
  await desktop.evaluate(desktop => desktop.minimize());
  await page.getByRole('button', { name: '沃澜声' }).click();
  await desktop.evaluate(desktop => desktop.toggleFullscreen());
  const seen = (await states.jsonValue()) as { isMinimized: boolean; isVisible: boolean; isFullScreen: boolean }[];
  // Each message must carry the three fields, not just the changed one. Minimized still counts as
  // visible.
  expect(seen.map(({ isMinimized, isVisible, isFullScreen }) => [isMinimized, isVisible, isFullScreen])).toEqual([
    [true, true, false],
    [false, true, false],
    [false, true, true],
  ]);
});

test('a player that has exited is gone until it’s opened again', async ({ page }) => {
  const desktop = await openHost(page);
  // `void` keeps `evaluate` from waiting for what `close` returns.
  await desktop.evaluate(desktop => void desktop.close('exit'));
  const reopen = page.getByRole('button', { name: '重新打开' });
  await expect(reopen).toBeVisible();
  await expect(page.locator('#bottom-bar')).toHaveCount(0);
  await reopen.click();
  await expect(page.locator('#bottom-bar')).toHaveCount(1);
});

test('the phone shell says that it is Android', async ({ page }) => {
  await page.goto('/app/?host=android');
  const platform = await page.evaluate(() =>
    (window as unknown as { vorlaneAndroid: { getPlatform(): string } }).vorlaneAndroid.getPlatform(),
  );
  expect(platform).toBe('android');
});
