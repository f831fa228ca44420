/*
 * Checks that fonts, colours and texture clarity chosen in the lyric settings reach the stage, and
 * that fonts and colours outlast a reload. Tests act through events on the controls or by calling
 * page functions, then read the result from `fx`, `stageLyrics.palette` or the elements. Each test
 * begins in a newly opened player whose `animate` has been replaced by an empty function. A reload
 * brings the real one back, so `stopScene` has to be called again after it.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { wideFont } from './wide-font';

/**
 * Sends the event straight to the element, without the visibility and position checks of a real
 * click, so controls in closed or scrolled panels can be pressed.
 */
const press = (page: Page, selector: string) => page.locator(selector).dispatchEvent('click');
/**
 * `void` keeps `evaluate` from trying to send the window object back as the result.
 */
const stopScene = (page: Page) => page.evaluate(() => void Object.assign(window, { animate: () => {} }));

test.beforeEach(async ({ page }) => {
  await page.setViewportSize({ width: 800, height: 500 });
  await openPlayer(page);
  await stopScene(page);
});

test.describe('fonts', () => {
  const upload = (page: Page, name: string, buffer = Buffer.from(wideFont, 'base64'), mimeType = 'font/woff') =>
    page.setInputFiles('#lyric-font-input', { name, mimeType, buffer });
  const uploaded = (page: Page) => page.locator('#lyric-font-grid [data-custom-font]');

  test('an uploaded font is used at once, after a restart, and until its mark is pressed', async ({ page }) => {
    const widths = () =>
      page.evaluate(() => [fx.lyricFont, lyricMeasureTextAtSize(makeLyricCanvas(1, 1), 'AAA', 100)] as const);
    await upload(page, 'My_Font-Bold.woff');
    await expect(page.locator('#toast')).toHaveText('歌词字体已上传');
    await expect(uploaded(page)).toHaveText('My Font Bold×');
    await expect(uploaded(page)).toHaveClass('active');
    const [key, width] = await widths();
    // Three letters at size 100 measure 900, or 300 each. A fallback font would give another
    // width, so this shows that the uploaded one is really in use.
    expect(width).toBe(900);

    await page.reload();
    await stopScene(page);
    await expect(uploaded(page)).toHaveClass('active');
    // Polls because the stored font may become usable only some time after the page has loaded.
    await expect.poll(widths).toEqual([key, 900]);

    await press(page, '[data-font="song"]');
    await expect(page.locator('#lyric-font-grid .active')).toHaveText('宋体');
    // Removing a font that isn't in use leaves the choice alone. Further down the font in use is
    // removed, and the choice falls back to 'sans'.
    await press(page, '.font-remove');
    expect((await widths())[0]).toBe('song');
    await upload(page, 'Other.woff');
    await expect(uploaded(page)).toHaveText('Other×');
    await page.locator('.font-remove').dispatchEvent('keydown', { key: 'Enter' });
    expect((await widths())[0]).toBe('sans');
    await expect(uploaded(page)).toHaveCount(0);
    expect(await page.evaluate(() => readCustomLyricFonts())).toEqual([]);
  });

  test('six uploaded fonts are kept, one of each name', async ({ page }) => {
    // Newest first, the list after 'f' is f e d c b a. The second 'c' replaces the old one and
    // moves to the front, then 'g' pushes out 'a', leaving g c f e d b.
    for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'c', 'g']) {
      await upload(page, `${name}.woff`);
      // Waits for each font to arrive, or the uploads could overtake each other and mix up the
      // order.
      await expect(uploaded(page).first()).toHaveText(`${name}×`);
    }
    await expect(uploaded(page)).toHaveText(['g×', 'c×', 'f×', 'e×', 'd×', 'b×']);
  });

  test('files that are no use are refused with the reason', async ({ page }) => {
    // 3.6 × 1024 × 1024 is 3,774,873.6, so this is the first whole size above the limit. The same
    // buffer less one byte passes the size check and fails later, at loading.
    const big = Buffer.alloc(3_774_874);
    const notices = [
      ['notes.txt', Buffer.from('A'), 'text/plain', '没有找到可用字体文件'],
      ['big.ttf', big, 'font/ttf', '字体文件太大，建议小于 3.6MB'],
      ['big.TTF', big.subarray(1), '', '字体加载失败，请换一个字体文件'],
      ['page.ttf', Buffer.from('A'), 'text/html', '字体文件读取失败'],
    ] as const;
    for (const [name, buffer, type, notice] of notices) {
      await upload(page, name, buffer, type);
      await expect(page.locator('#toast')).toHaveText(notice);
    }
    await page.evaluate(() => {
      // Makes reading fail at once. The event fires inside the call, so the page must have
      // attached its handler before it starts reading.
      FileReader.prototype.readAsDataURL = function () {
        this.dispatchEvent(new ProgressEvent('error'));
      };
    });
    await upload(page, 'gone.woff');
    await expect(page.locator('#toast')).toHaveText('字体上传失败');
    await expect(uploaded(page)).toHaveCount(0);
  });
});

test('chosen colours show on the stage and come back after a restart', async ({ page }) => {
  const stage = () => page.evaluate(() => ({ ...stageLyrics.palette }));
  const auto = await stage();
  await press(page, '.lyric-swatch[title="玫红"]');
  await expect(page.locator('.lyric-swatch.active')).toHaveAttribute('data-color', '#d76a8d');
  await expect(page.locator('#lyric-color-value')).toHaveText('#D76A8D');
  await page.evaluate(() => setLyricHighlightCustom('#0F0', true));
  const rose = await stage();
  expect(rose.primary).not.toBe(auto.primary);
  // The short '#0F0' is read as '#00ff00' and then lightened: the zero channels rise to 153, while
  // green stays at 255.
  expect(rose.highlight).toBe('rgb(153,255,153)');
  expect(rose.glowColor).not.toBe(rose.secondary);

  await page.reload();
  await stopScene(page);
  expect(await stage()).toEqual(rose);
  await expect(page.locator('#lyric-highlight-picker')).toHaveValue('#00ff00');

  await press(page, '#lyric-highlight-auto-btn');
  await press(page, '.lyric-swatch.auto');
  // Preset 18 must leave the automatic colours in place, with AUTO still marked.
  await page.evaluate(() => setLyricColorPreset(18));
  expect(await stage()).toEqual(auto);
  await expect(page.locator('.lyric-swatch.active')).toHaveText('AUTO');
});

test('the glow parts from the highlight by its row, which then opens its colour once', async ({ page }) => {
  await page.evaluate(() => {
    const picker = document.getElementById('lyric-glow-picker')!;
    picker.addEventListener('click', event => {
      // Keeps the browser's own colour chooser shut and adds a '+' for each opening, so a second
      // one would show as '++'.
      event.preventDefault();
      picker.dataset.opened = `${picker.dataset.opened ?? ''}+`;
    });
    fx.lyricGlowColor = '';
    fx.lyricHighlightColor = '#ff8800';
  });
  const row = page.locator('#lyric-glow-row');
  // Presses the small text inside the row, so the click has to bubble up to the row to take
  // effect.
  await press(page, '#lyric-glow-row small');
  await expect(page.locator('#lyric-glow-picker')).toHaveAttribute('data-opened', '+');
  await expect(row).toContainText('#FF8800');
  await expect(row).not.toHaveClass(/linked/);
  const glow = () => page.evaluate(() => stageLyrics.palette.glowColor);
  // Once parted, the glow takes the primary colour of a palette built from the highlight. Linked
  // again, it equals the stage's secondary colour.
  expect(await glow()).toBe(await page.evaluate(() => lyricPaletteFromHex('#ff8800').primary));

  await press(page, '#lyric-glow-link-btn');
  await expect(row).toHaveClass(/linked/);
  await expect(row).toContainText('跟随高亮');
  expect(await glow()).toBe(await page.evaluate(() => stageLyrics.palette.secondary));
  await expect(page.locator('#lyric-glow-picker')).toHaveAttribute('data-opened', '+');
});

test('a point of the cover gives its colour, up to the very edge', async ({ page }) => {
  const open = () => press(page, '#visual-tint-auto-btn');
  const pop = page.locator('#cover-color-pop');
  await open();
  await expect(page.locator('#toast')).toHaveText('暂无封面，已切换为自动封面取色');
  await expect(pop).not.toHaveClass(/show/);

  await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#204060';
    ctx.fillRect(0, 0, 64, 64);
    ctx.fillStyle = '#f08010';
    // Only the last pixel is orange. A click at the very edge scales to 64, one past the last
    // index 63, so finding this colour shows that the position is held within the canvas.
    ctx.fillRect(63, 63, 1, 1);
    coverPickerCanvas = canvas;
  });
  const at = async (x: number, y: number) => {
    const box = (await page.locator('#cover-color-art').boundingBox())!;
    return { clientX: box.x + x * box.width, clientY: box.y + y * box.height };
  };
  for (const [x, y, color] of [
    [0.5, 0.5, '#204060'],
    [1, 1, '#F08010'],
  ] as const) {
    await open();
    await expect(pop).toHaveClass(/show/);
    // A box measured while the panel is still animating would put the pointer in the wrong place.
    await pop.evaluate(el => Promise.all(el.getAnimations().map(({ finished }) => finished)));
    await page.locator('#cover-color-art').dispatchEvent('mousemove', await at(x, y));
    await expect(page.locator('#cover-color-loupe')).toHaveCSS('background-position', `${x * 100}% ${y * 100}%`);
    await page.locator('#cover-color-art').dispatchEvent('click', await at(x, y));
    await expect(page.locator('#toast')).toHaveText(`视觉主色: ${color}`);
    await expect(pop).not.toHaveClass(/show/);
  }
  await open();
  // Pressing the button a second time closes the panel without choosing a colour.
  await open();
  await expect(pop).not.toHaveClass(/show/);
});

test('sharper lyrics are asked for once, and the first tier frees the sharper textures', async ({ page }) => {
  const calls = await page.evaluate(() => {
    const calls: unknown[] = [];
    Object.assign(window, { invalidateLyricQualityTextures: (...args: unknown[]) => calls.push(args[1]) });
    // Four calls leave three records: the repeated 3 changes nothing, 3 and 1.25 keep the sharper
    // textures, and 1 releases them.
    for (const tier of [3, 3, 1.25, 1]) setLyricTextureClarity(tier);
    return calls;
  });
  expect(calls).toEqual([{ release: false }, { release: false }, { release: true }]);
  await expect(page.locator('#lyric-texture-quality-seg [aria-pressed=true]')).toHaveText(/1×/);
  await expect(page.locator('#toast')).toHaveText('歌词清晰度: 1× 标清');
});
