/*
 * Checks the colour lab, the popup in which the console's colours are chosen, together with the
 * colour conversions and the two sound presets that take their colours from the cover. openConsole
 * brings the console to a tab and opens one of its groups, dragField moves the mouse over the
 * lab's field, and the outcome is read from the page's globals or from the text of rows and
 * toasts. Where the length of a press matters, the page's clock is moved by hand with runFor.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

async function openConsole(page: Page, tab: string, group: string) {
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' }, held: true });
  await page.evaluate(
    ([tab, group]) => {
      toggleFxPanel();
      setFxPanelTab(tab);
      const head = document.querySelector<HTMLElement>(`#fx-console-${tab}-${group}-head`)!;
      // A click on an open group would close it, so only a closed one is clicked.
      if (head.getAttribute('aria-expanded') !== 'true') head.click();
    },
    [tab, group],
  );
}

const lab = (page: Page) => page.locator('#color-lab-pop');
const labState = (page: Page) => page.evaluate(() => ({ ...colorLabState, picker: null }));
/**
 * Reads the setting and the CSS variable together, so a colour that is set but not shown fails as
 * well.
 */
const accent = (page: Page) =>
  page.evaluate(() => [fx.uiAccentColor, document.documentElement.style.getPropertyValue('--fc-accent-rgb')]);

/**
 * Points are fractions of the field, from its top left corner: [1, 0] is the top right. The button
 * stays down through all of them, which makes them one drag.
 */
async function dragField(page: Page, ...points: [x: number, y: number][]) {
  const box = (await page.locator('#color-lab-sv').boundingBox())!;
  const at = ([x, y]: [number, number]) => [box.x + x * box.width, box.y + y * box.height] as const;
  await page.mouse.move(...at(points[0]));
  await page.mouse.down();
  for (const point of points.slice(1)) await page.mouse.move(...at(point));
  await page.mouse.up();
}

test('a colour is chosen beside its row, at once, and is still there after a restart', async ({ page }) => {
  await openConsole(page, 'interface', 'colors');
  await page.evaluate(() => setUiAccentColor('#3366cc', true));
  const row = page.locator('.lyric-color-row:has(#ui-accent-picker)');
  await row.locator('.fx-color-row-label').click();
  await expect(lab(page)).toHaveClass(/show/);
  await expect(page.locator('#color-lab-hex')).toHaveValue('#3366CC');
  await atRest(page); // the lab slides in
  const [own, anchor] = [(await lab(page).boundingBox())!, (await row.boundingBox())!];
  // The lab has to stand wholly to the left of its row, so that the row stays visible.
  expect(own.x + own.width).toBeLessThan(anchor.x);

  // A grey in between keeps the hue.
  await dragField(page, [0.5, 0], [0, 0.5], [1, 0]);
  // #3366cc has a hue of 220 degrees, and the grey at [0, 0.5] has none to read back. Full
  // saturation and brightness at 220 degrees give 0, 85, 255, so the hue must have been
  // remembered.
  expect(await accent(page)).toEqual(['#0055ff', '0,85,255']);
  await page.locator('#color-lab-presets [title="孔雀绿"]').click();
  await expect(page.locator('#toast')).toHaveText('颜色: #006B5B');
  // The short form doubles each digit, #F80 becoming #ff8800. It's kept although a click
  // elsewhere, not Enter, ends the typing.
  await page.locator('#color-lab-hex').fill('#F80');
  await page.locator('.fx-title').click();
  await expect(lab(page)).not.toHaveClass(/show/);
  expect(await accent(page)).toEqual(['#ff8800', '255,136,0']);

  await page.reload();
  expect(await accent(page)).toEqual(['#ff8800', '255,136,0']);
});

test('looking at a colour changes nothing, however long the press', async ({ page }) => {
  await openConsole(page, 'lyrics', 'colors');
  const picker = page.locator('#lyric-color-picker');
  await picker.hover();
  await page.mouse.down();
  // The time passes while the button is down, which makes this a long press without any real
  // waiting.
  await page.clock.runFor(400);
  await page.mouse.up();
  await expect(lab(page)).toHaveClass(/show/);
  await picker.click();
  await expect(lab(page)).not.toHaveClass(/show/);
  // Opening and closing the lab must not count as choosing a colour, which would take the mode off
  // 'auto'.
  expect(await page.evaluate(() => fx.lyricColorMode)).toBe('auto');

  // The linked glow parts from the highlight first.
  await page.locator('#lyric-glow-row .fx-color-row-label').click();
  await page.clock.runFor(50);
  await expect(lab(page)).toHaveClass(/show/);
  expect((await labState(page)).id).toBe('lyric-glow-picker');
  expect(await page.evaluate(() => fx.lyricGlowLinked)).toBe(false);
});

test('the lab works from the keyboard, and its steps can be undone', async ({ page }) => {
  await openConsole(page, 'interface', 'colors');
  await page.locator('#ui-accent-picker').focus();
  await page.keyboard.press('Enter');
  await expect(page.locator('#color-lab-sv')).toBeFocused();
  // One step with Shift takes a tenth off the brightness: white falls to 0.9 × 255 = 229.5,
  // rounded to 230, which is e6.
  await page.keyboard.press('Shift+ArrowDown');
  expect((await accent(page))[0]).toBe('#e6e6e6');
  // Going back twice from the field passes the lab's start and comes round to the last preset, so
  // the focus doesn't leave the lab.
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Shift+Tab');
  await expect(page.locator('#color-lab-presets button').last()).toBeFocused();
  // Escape closes only the lab, and the focus returns to the picker that opened it; the console
  // stays.
  await page.keyboard.press('Escape');
  await expect(lab(page)).not.toHaveClass(/show/);
  await expect(page.locator('#ui-accent-picker')).toBeFocused();
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
  await page.evaluate(() => undoFxConsoleHistory());
  expect((await accent(page))[0]).toBe('#ffffff');
  // The picker still has the focus, so Enter opens the lab again, and closing the console has to
  // take it along.
  await page.keyboard.press('Enter');
  await page.evaluate(() => toggleFxPanel(false));
  await expect(lab(page)).not.toHaveClass(/show/);
});

test('under a finger rows scroll, and open their colour when tapped', async ({ browser }) => {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 }, hasTouch: true });
  await openConsole(page, 'interface', 'colors');
  const label = page.locator('.lyric-color-row:has(#home-icon-picker) .fx-color-row-label');
  // A finger that has just come down may be about to scroll, so only the complete tap opens the
  // lab.
  await label.dispatchEvent('pointerdown', { pointerType: 'touch', bubbles: true });
  await expect(lab(page)).not.toHaveClass(/show/);
  await label.tap();
  await expect(lab(page)).toHaveClass(/show/);
  await atRest(page);
  const [own, anchor] = [(await lab(page).boundingBox())!, (await label.boundingBox())!];
  expect(own.x).toBeGreaterThanOrEqual(14);
  // A narrow screen has no room beside the row: the lab must lie wholly below or above the label
  // instead of covering it.
  expect(own.y > anchor.y + anchor.height || own.y + own.height < anchor.y).toBe(true);
  await page.close();
});

test('colours between their notations', async ({ page }) => {
  await openPlayer(page);
  const result = await page.evaluate(() => ({
    hexes: ['#000000', '#808080', '#c8a96a', '#002fa7', '#f8d8ff', '#12ab34'].filter(hex => {
      const { r, g, b } = hexToRgb(hex);
      const { h, s, v } = rgbToHsv(r, g, b);
      // Keeps the colours that don't survive the way to HSV and back, so an empty list is the good
      // result. Hue counts in turns: one whole turn less must give the same colour.
      return hsvToHex(h, s, v) !== hex || hsvToHex(h - 1, s, v) !== hex;
    }),
    mixes: [
      sonicMixHex('#000000', '#ffffff', 0.5),
      sonicMixHex('#000', '#fff', 2),
      sonicMixHex('#123456', '#fff', NaN),
    ],
    raw: ['rgba(300, 4, 12.6, .5)', 'rgb(1, -2, 3)', '#1234', '#ABC'].map(text => sonicRawPaletteHex(text, '#cb6c89')),
  }));
  // A share of 2 is held at 1, and NaN counts as 0. Among the raw texts, 300 is cut to 255 and
  // 12.6 rounds to 13, while a negative channel or four digits give the fallback colour.
  expect(result).toEqual({
    hexes: [],
    mixes: ['#808080', '#ffffff', '#123456'],
    raw: ['#ff040d', '#cb6c89', '#cb6c89', '#aabbcc'],
  });
});

test('the two sound presets follow the cover until a colour is fixed', async ({ page }) => {
  await openPlayer(page);
  const value = (name: string) => page.locator(`#sonic-${name}-value`);
  await expect(value('ground-base')).toHaveText('封面 #1E2429');
  await page.evaluate(() => setSonicGroundColor('sonic-ground-cool-picker', '#0AF'));
  await expect(page.locator('#toast')).toHaveText('冷色峰值: #00AAFF');
  await expect(value('ground-cool')).toHaveText('#00AAFF');
  await expect(value('ground-base')).toHaveText('#05070C');
  // Fixing the cool colour has taken the base off the cover as well. Resetting the warm one, which
  // nobody had set by itself, brings the cool one back to the cover.
  await page.evaluate(() => resetSonicGroundColor('sonicGroundWarmColor'));
  await expect(value('ground-cool')).toHaveText('封面 #D6F8FF');

  // A cover that nobody has sampled yet.
  await page.evaluate(() => {
    // A cover of a single colour makes the sampled result predictable: #C01030 exactly.
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#c01030';
    ctx.fillRect(0, 0, 64, 64);
    currentCoverSource = { kind: 'data', src: canvas.toDataURL() };
    updateSonicWorkshopColorControls();
  });
  await expect(value('workshop-theme')).toHaveText('封面 #C01030 / 深红');
  await expect(value('workshop-cool')).toHaveText('固定 #FFFFFF');
  await page.evaluate(() => setSonicWorkshopTheme('violet-dream'));
  await expect(page.locator('#toast')).toHaveText('声廓流光·WE: 霓虹');
  await expect(value('workshop-theme')).toHaveText('固定 #FF4FB8 / 霓虹');
  await expect(value('workshop-peak')).toHaveText('固定 #E8FF6E');
  // Only this region goes back to the cover, after the theme had fixed it.
  await page.evaluate(() => setSonicWorkshopRegionColorMode('peak', 'cover'));
  await expect(value('workshop-peak')).toHaveText('封面 #C01030');
  const themes = await page.evaluate(() =>
    ['#cb6c89', '#808080', '#0000ff', '#00ff00'].map(color => sonicWorkshopThemeForColor(color)),
  );
  expect(themes).toEqual(['crimson-sunset', 'minimal-monochrome', 'ocean-deep', 'cyber-forest']);
});
