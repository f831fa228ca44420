/*
 * Moves a mouse or a finger about the player and checks which panels carry the class `peek` a
 * while later. openEdges gives each test the same start: empty answers from the API, the pointer
 * in the middle and the search glass ready. From there the steps alternate between input, pass,
 * which runs the page's clock and waits for the panels, and peeking, which reads what is open. The
 * milliseconds between steps are part of what is checked.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';

test.use({ viewport: { width: 1100, height: 620 } });

async function openEdges(page: Page) {
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' }, held: true });
  await page.mouse.move(550, 300);
  await pass(page, 300);
  await expect(page.locator('html')).toHaveClass(/search-glass-ready/);
}

// Lets time pass, and waits until the panels that it has sent off have arrived.
async function pass(page: Page, ms: number) {
  await page.clock.runFor(ms);
  await atRest(page);
}

/**
 * Ids come in document order, and '' means that nothing peeks. Comparing with a single id thus
 * also shows that no second panel has come.
 */
const peeking = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('.peek')].map(panel => panel.id).join(' '));

const EDGES = [
  { panel: 'search-area', at: [550, 30] },
  { panel: 'playlist-panel', at: [60, 300] },
  { panel: 'fx-panel', at: [1050, 560] },
] as const;

for (const { panel, at } of EDGES) {
  test(`${panel} comes with the very move and leaves a pointer that keeps moving`, async ({ page }) => {
    await openEdges(page);
    await page.evaluate(panel => {
      // Reads the class while the first move is still being dispatched, so a panel that a timer
      // opens later would give false.
      const note = () => ((window as any).came = document.getElementById(panel)!.classList.contains('peek'));
      window.addEventListener('mousemove', note, { once: true });
    }, panel);
    await page.mouse.move(at[0], at[1]);
    expect(await page.evaluate(() => (window as any).came)).toBe(true);
    expect(await peeking(page)).toBe(panel);

    await pass(page, 800);
    // 25 moves, 16 ms apart, take the pointer from x 500 to 596 in 400 ms. A closing that each
    // move put off anew would still be pending at the end.
    for (let i = 0; i < 25; i++) {
      await page.mouse.move(500 + 4 * i, 330);
      await page.clock.runFor(16);
    }
    expect(await peeking(page)).toBe('');
  });
}

test('the playlist panel leaves the control bar and its corner alone', async ({ page }) => {
  await openEdges(page);
  const opensAt = async (x: number, y: number) => {
    // The answer is read before the clock runs, so it belongs to the move itself. The 700 ms back
    // in the middle let the panel close before the next call.
    await page.mouse.move(x, y);
    const opened = await peeking(page);
    await page.mouse.move(550, 300);
    await pass(page, 700);
    return opened;
  };
  // With the bar suppressed, (95, 495) opens the panel but the corner at (50, 512) does not. Once
  // the bar is revealed, (95, 495) opens nothing either.
  await page.evaluate(() => suppressBottomControlsForShelf(0));
  expect(await opensAt(50, 512)).toBe('');
  expect(await opensAt(95, 495)).toBe('playlist-panel');
  await page.evaluate(() => revealBottomControls());
  await atRest(page);
  expect(await opensAt(95, 495)).toBe('');
});

test('a panel stays for whoever is there first, comes back in time, opened it with its button or pinned it', async ({
  page,
}) => {
  await openEdges(page);
  // The pointer enters at y 560, where fx-panel opens, then climbs to 300 at the same x. The panel
  // must keep it there, without the shelf being wanted as well.
  for (const y of [560, 400, 300]) await page.mouse.move(1050, y);
  await pass(page, 500);
  expect(await peeking(page)).toBe('fx-panel');
  expect(await page.evaluate(() => focusHover.wantType), 'the shelf behind it').toBe(null);
  await page.mouse.move(550, 300);
  await pass(page, 700);
  expect(await peeking(page)).toBe('');

  // Opened and closed in one go, then opened again after 30 ms: the closing begun before must not
  // take the panel away later.
  await page.evaluate(() => {
    setPeek($playlistPanel, true, 'pl');
    setPeek($playlistPanel, false, 'pl');
  });
  await page.clock.runFor(30);
  await page.evaluate(() => setPeek($playlistPanel, true, 'pl'));
  await pass(page, 200);
  expect(await peeking(page)).toBe('playlist-panel');

  await page.evaluate(() => setPlaylistPanelPinned(true, true));
  await page.mouse.move(900, 300);
  await pass(page, 200);
  expect(await peeking(page)).toBe('playlist-panel');

  await page.evaluate(() => {
    setPlaylistPanelPinned(false, true);
    togglePlaylistPanel(true);
  });
  await pass(page, 800);
  await page.mouse.move(905, 300);
  await pass(page, 200);
  await expect(page.locator('#playlist-panel')).toHaveClass(/show/);
});

test('beside another display only a pointer that stays opens the playlist panel', async ({ page }) => {
  await openEdges(page);
  await page.evaluate(() => {
    window.desktopWindow = { isDesktop: true };
    Object.assign(desktopWindowState, { isPrimaryDisplay: false, hasDisplayOnLeft: true });
  });
  // Even 350 ms of rest at x 3 open nothing. At x 60 the panel is still out after 100 ms and in
  // after 350, so the place counts as well as the time.
  for (const x of [90, 50, 15, 3]) await page.mouse.move(x, 300);
  await pass(page, 350);
  expect(await peeking(page)).toBe('');

  await page.mouse.move(60, 300);
  await pass(page, 100);
  expect(await peeking(page)).toBe('');
  await pass(page, 250);
  expect(await peeking(page)).toBe('playlist-panel');

  // Once the panel has come in, the way back to the other display closes it.
  await page.mouse.move(3, 300);
  await pass(page, 700);
  await page.mouse.move(2, 300);
  await pass(page, 700);
  expect(await peeking(page)).toBe('');
});

test('search waits for new glass only briefly, and not at all once it has been sent away', async ({ page }) => {
  await openEdges(page);
  const shows = () => page.evaluate(() => $searchArea.classList.contains('peek'));
  const ask = () =>
    page.evaluate(() => {
      document.getElementById('search-box')!.style.width = `${200 + Math.random() * 90}px`;
      setSearchGlassReady(false);
      setSearchGlassPriming(true); // whoever set it never gets ready
      setPeek($searchArea, true, 'search');
    });
  await ask();
  expect(await shows()).toBe(false);
  // Withdrawn while it waits, the panel must not appear when the wait runs out. The second request
  // is left standing and shows within 250 ms, though the glass never gets ready.
  await page.evaluate(() => setPeek($searchArea, false, 'search'));
  await pass(page, 250);
  expect(await shows()).toBe(false);
  await ask();
  await pass(page, 250);
  expect(await shows()).toBe(true);
});

test('the keyboard finds the search field while its bar waits above the window', async ({ page }) => {
  await openEdges(page);
  await page.locator('#search-input').focus();
  await pass(page, 300);
  expect(await peeking(page)).toBe('search-area');
});

test('the search bar stays while its field is in use', async ({ page }) => {
  await openEdges(page);
  await page.mouse.move(500, 30);
  await page.locator('#search-input').click();
  // The pointer has left the bar by now, so the focus in the field is what keeps it.
  await page.mouse.move(500, 400);
  await pass(page, 300);
  expect(await peeking(page)).toBe('search-area');
});

test.describe('with a finger', () => {
  test.use({ hasTouch: true });

  test('a tap brings the panel at the edge, the pop-ups and the bar, and a tap beside sends them away', async ({
    page,
  }) => {
    await openEdges(page);
    await page.touchscreen.tap(60, 300);
    await pass(page, 600);
    expect(await peeking(page)).toBe('playlist-panel');
    await page.touchscreen.tap(385, 300); // so near that a mouse would still hold it
    await pass(page, 700);
    expect(await peeking(page)).toBe('');
    expect(await page.evaluate(() => focusHover.wantType)).toBe(null);

    // What a pointer keeps by staying, a finger has for a while, or until it taps beside it.
    await page.evaluate(() => revealBottomControls());
    await page.locator('#volume-btn').tap();
    await pass(page, 600);
    await expect(page.locator('.volume-popover')).toBeVisible();
    await page.evaluate(() => setImmersiveMode(true));
    await pass(page, 1200);
    await expect(page.locator('#play-btn')).toBeHidden();
    // Immersive mode has hidden the bar, and a tap in the open scene brings it back.
    await page.touchscreen.tap(550, 200);
    await pass(page, 1200);
    await expect(page.locator('#play-btn')).toBeVisible();
  });
});
