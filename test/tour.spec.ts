import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

const isOpen = (page: Page, id: string) =>
  page.evaluate(id => document.getElementById(id)!.matches('.peek, .show'), id);

test('a first visit is led round by itself, can be left at any step, and comes only once', async ({ page }) => {
  await openPlayer(page, { storage: { 'vorlane-visual-guide-seen-v2': '' }, at: 'home' });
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

test('the import tip waits for a dialog, shows once, and leaves by itself', async ({ page }) => {
  await page.clock.install();
  await openPlayer(page, { storage: { 'vorlane-upload-tip-seen': '', 'vorlane-diy-player-mode-v1': '1' } });
  const tip = page.locator('#upload-tip');
  await page.evaluate(() => document.getElementById('cover-crop-modal')!.classList.add('show'));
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
