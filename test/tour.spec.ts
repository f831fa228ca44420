/*
 * Leads the tour through the page and checks that it starts, moves on, frames its subjects and
 * cleans up after itself; the upload tip and the light of the shelf cue are checked as well. Most
 * tests install Playwright's clock, so that delays of seconds are run through by `runFor` instead
 * of being waited for. `framing` runs inside the page and judges the current step, and the loop
 * over window kinds calls it for each step in both modes. Panels count as open by their classes,
 * read from the document.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

const isOpen = (page: Page, id: string) =>
  page.evaluate(id => document.getElementById(id)!.matches('.peek, .show'), id);

test('a first visit is led round by itself, can be left at any step, and comes only once', async ({ page }) => {
  // Time waits for the account: without one there's no tour.
  await page.clock.install();
  // The clock can be paused only at a time still to come, so the pause lies a minute ahead. The
  // page's timers stand still from there until `resume`.
  await page.clock.pauseAt(Date.now() + 60_000);
  await openPlayer(page, { storage: { 'vorlane-visual-guide-seen-v2': '' }, at: 'splash', account: true });
  // `void` drops the login's result: the test needs the moment at which it is in, not its content.
  await page.evaluate(async () => void (await startupLoginStatusPromise));
  await page.clock.resume();
  const progress = page.locator('#visual-guide-progress');
  await expect(progress).toBeVisible();
  await expect(page.locator('body')).toHaveClass(/empty-home-active/);

  // A press on the surface goes on, one on the button doesn't count twice, Enter does the same.
  await page.locator('#visual-guide-title').click();
  await expect(progress).toHaveText('2 / 6');
  await page.locator('#visual-guide-next').click();
  await expect(progress).toHaveText('3 / 6');
  // The home screen would keep the bar away.
  await page.evaluate(() => setHomeControlsLocked(true));
  await expect(page.locator('#bottom-bar')).toBeVisible();
  // The ring may still be on its way to the bar, so both boxes are measured anew until they fit.
  // The ring has to begin 10 pixels before the bar, give or take 2: for a bar at x = 100, between
  // 88 and 92.
  await expect(async () => {
    const ring = (await page.locator('#visual-guide-ring').boundingBox())!;
    const bar = (await page.locator('#bottom-bar').boundingBox())!;
    expect(Math.abs(bar.x - ring.x - 10)).toBeLessThan(2);
    expect(Math.abs(bar.y - ring.y - 10)).toBeLessThan(2);
  }).toPass();
  await page.keyboard.press('Enter');
  await expect(progress).toHaveText('4 / 6');

  // In the other mode it starts over, and opens the panels that it speaks of.
  await page.evaluate(() => toggleDiyMode());
  await expect(progress).toHaveText('1 / 6');
  await page.evaluate(() => showVisualGuideStep(2));
  await expect.poll(() => isOpen(page, 'playlist-panel')).toBe(true);
  await page.evaluate(() => showVisualGuideStep(3));
  await expect.poll(() => isOpen(page, 'playlist-panel')).toBe(false);
  expect(await isOpen(page, 'fx-panel')).toBe(true);
  await page.keyboard.press('Escape');
  await expect(page.locator('#visual-guide')).toBeHidden();
  await expect.poll(() => isOpen(page, 'fx-panel')).toBe(false);

  // The three answers differ by one condition at a time: already seen gives `false`, not seen but
  // playing gives `false`, and not seen with nothing playing gives `true`.
  const again = await page.evaluate(() => {
    const answers = [maybeRunStartupVisualGuide('splash')];
    localStorage.removeItem('vorlane-visual-guide-seen-v2');
    playing = true;
    answers.push(maybeRunStartupVisualGuide('splash'));
    playing = false;
    answers.push(maybeRunStartupVisualGuide('splash'));
    markVisualGuideSeen();
    return answers;
  });
  expect(again).toEqual([false, false, true]);
});

// Whether the step's subject can be seen whole, in the ring and beside the card.
function framing() {
  // Playwright sends this function to the page as text, so it can use the page's globals but
  // nothing from this module. It answers with a word instead of a boolean, so that a failed step
  // names its reason; the first check that fails decides.
  const { selector } = activeVisualGuideSteps()[visualGuideStep];
  if (!selector) return 'whole';
  let target = document.querySelector(selector)!;
  // The fullscreen button stands in where the usual one isn't shown.
  if (selector === '#diy-mode-btn' && !target.checkVisibility())
    target = document.getElementById('fullscreen-diy-btn')!;
  if (!target.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return 'hidden';
  const { left, top, right, bottom, width, height } = target.getBoundingClientRect();
  const ring = document.getElementById('visual-guide-ring')!.getBoundingClientRect();
  if (left < ring.left || top < ring.top || right > ring.right || bottom > ring.bottom) return 'outside the ring';
  const card = document.getElementById('visual-guide-card')!.getBoundingClientRect();
  // Two boxes overlap when each begins before the other ends, across and down. Boxes that merely
  // touch pass.
  if (left < card.right && right > card.left && top < card.bottom && bottom > card.top) return 'below the card';
  // The points lie 4 pixels inside the middle of each edge. For a box of 100 by 40 at the origin
  // they are (4, 20), (96, 20), (50, 4) and (50, 36).
  const middles = [
    [left + 4, top + height / 2],
    [right - 4, top + height / 2],
    [left + width / 2, top + 4],
    [left + width / 2, bottom - 4],
  ];
  const covered = middles.some(([x, y]) => {
    // The guide's own layers are looked through, as they lie over the page. A point outside the
    // window finds no element, and `contains(null)` is false, so it counts as covered.
    const seen = document.elementsFromPoint(x, y).find(element => !element.closest('#visual-guide'));
    return !target.contains(seen ?? null);
  });
  return covered ? 'covered' : 'whole';
}

for (const { name, query, home, width, height, hasTouch } of [
  { name: 'home', query: '', home: true, width: 1280, height: 720, hasTouch: false },
  { name: 'scene', query: '', home: false, width: 1280, height: 720, hasTouch: false },
  { name: 'desktop window', query: '?host=desktop', home: false, width: 1920, height: 1080, hasTouch: false },
  { name: 'small window', query: '', home: true, width: 390, height: 844, hasTouch: true },
  { name: 'phone', query: '?host=android', home: false, width: 390, height: 844, hasTouch: true },
]) {
  test.describe(name, () => {
    // Options set by `test.use` hold for a whole group, hence one `describe` for each kind of
    // window.
    test.use({ viewport: { width, height }, hasTouch });
    test('each step of the tour frames what it speaks of, and leaves no trace', async ({ page }) => {
      await page.clock.install();
      await page.emulateMedia({ reducedMotion: 'reduce' });
      await openPlayer(page, { query, at: home ? 'home' : 'scene', still: true });
      await page.clock.runFor(1000);
      // The traces that a tour could leave: its mark on the body, open panels and a visible bottom
      // bar. They are compared in each mode with what was there before the tour.
      const state = () =>
        page.evaluate(() => [
          document.body.dataset.visualGuide,
          ...[...document.querySelectorAll('.peek, #bottom-bar.visible')].map(open => open.id),
        ]);
      for (const diy of [false, true]) {
        await page.evaluate(diy => applyDiyMode(diy), diy);
        const before = await state();
        await page.evaluate(() => startVisualGuide());
        for (let step = 1; step <= 6; step++) {
          await expect(page.locator('#visual-guide-progress')).toHaveText(`${step} / 6`);
          // Phones have no choice of quality.
          const expected = name === 'phone' && diy && step === 5 ? 'hidden' : 'whole';
          const message = `step ${step}, DIY ${diy}`;
          await expect.poll(() => page.evaluate(framing), { message, intervals: [100] }).toBe(expected);
          // Pointer moves, a key and a lost focus could open or close panels behind the tour. The
          // 600 ms let timers that they set run out before the frame is judged again.
          for (const x of [0.3, 0.6, 0.9]) await page.mouse.move(x * width, 0.5 * height);
          await page.keyboard.press('p');
          await page.evaluate(() => window.dispatchEvent(new Event('blur')));
          await page.clock.runFor(600);
          expect(await page.evaluate(framing), `${message}, after moves`).toBe(expected);
          if (step === 4) {
            await page.setViewportSize({ width: 700, height: 900 });
            await expect.poll(() => page.evaluate(framing), { message: `${message}, resized` }).toBe(expected);
            // The old size has to be back before the press below, whose place is reckoned from
            // `width` and `height`.
            await page.setViewportSize({ width, height });
          }
          // On the surface, beside everything.
          if (hasTouch) await page.touchscreen.tap(width - 4, 0.6 * height);
          else await page.mouse.click(width - 4, 0.6 * height);
        }
        await expect(page.locator('#visual-guide')).toBeHidden();
        await page.clock.runFor(1000);
        expect(await state()).toEqual(before);
      }
    });
  });
}

test('the import tip waits for a dialog, shows once, and leaves by itself', async ({ page }) => {
  await page.clock.install();
  await openPlayer(page, { storage: { 'vorlane-upload-tip-seen': '', 'vorlane-diy-player-mode-v1': '1' } });
  const tip = page.locator('#upload-tip');
  await page.evaluate(() => document.getElementById('cover-crop-modal')!.classList.add('show'));
  // The dialog stays open for nine seconds. The tip has tried by then, but mustn't be marked as
  // seen, or it would be lost without having been shown.
  await page.clock.runFor(9000);
  expect(await page.evaluate(() => [uploadTipAttempts > 0, uploadTipWasSeen()])).toEqual([true, false]);
  await page.evaluate(() => document.getElementById('cover-crop-modal')!.classList.remove('show'));
  await page.clock.runFor(2600);
  await expect(tip).toBeVisible();
  expect(await page.evaluate(() => uploadTipWasSeen())).toBe(true);
  await page.clock.runFor(8000);
  await expect(tip).toBeHidden();
  await page.evaluate(() => maybeShowUploadTipOnce());
  await expect(tip).toBeHidden();
});

test('the shelf cue glows at the right edge while the tour speaks of the shelf', async ({ page }) => {
  await openPlayer(page, { at: 'home' });
  const lit = () =>
    page.evaluate(() => {
      const { width, height } = idleGuideCanvas!;
      const pixels = idleGuideCtx!.getImageData(0, 0, width, height).data;
      // `i` counts bytes, four to a pixel, so `(i / 4) % width` is the column. With a width of
      // 100, byte 820 belongs to pixel 205, column 5, in the left half.
      const left = pixels.some((value, i) => value > 0 && (i / 4) % width < width / 2);
      return { any: pixels.some(value => value > 0), left };
    });
  await page.evaluate(() => setShelfMode('off'));
  expect(await lit()).toEqual({ any: false, left: false });
  await page.evaluate(() => setShelfGuideCueActive(true));
  await expect.poll(lit).toEqual({ any: true, left: false });
  await page.evaluate(() => setShelfGuideCueActive(false));
  await expect.poll(lit).toEqual({ any: false, left: false });
});
