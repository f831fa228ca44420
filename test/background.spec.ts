/*
 * Opens the player in a browser and checks how its background is chosen, shown, cut, stored and
 * restored. The tests act through the file input or call the page's global functions inside
 * `page.evaluate`. They then read the outcome from the `custom-` classes of the body, the
 * `--custom-bg-` properties of the layer, the page's elements or the settings object `fx`. Where
 * storing matters, a reload in the middle of the test shows what was really kept.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { shortVideo } from './short-video';

/**
 * `void` keeps `evaluate` from sending the whole window back as its result. The replacement lasts
 * only until the page is reloaded.
 */
const stopScene = (page: Page) => page.evaluate(() => void Object.assign(window, { animate: () => {} }));
/**
 * The bytes come from memory and the type is merely claimed, so a test can offer a video that
 * isn't one.
 */
const choose = (page: Page, name: string, mimeType: string, buffer: ReturnType<typeof Buffer.from>) =>
  page.setInputFiles('#background-image-input', { name, mimeType, buffer });
const chooseVideo = (page: Page, name = 'waves.webm') =>
  choose(page, name, 'video/webm', Buffer.from(shortVideo, 'base64'));
const classes = (page: Page) =>
  page.evaluate(() =>
    [...document.body.classList].filter(name => /^custom-/.test(name)).map(name => name.replace(/^custom-/, '')),
  );
/**
 * Reads the inline style and not the computed one, so the values come back as the page's code
 * wrote them, such as `0.420`.
 */
const layer = (page: Page, ...names: string[]) =>
  page.evaluate(
    names => names.map(name => document.getElementById('custom-bg')!.style.getPropertyValue(`--custom-bg-${name}`)),
    names,
  );

test.beforeEach(async ({ page }) => {
  await openPlayer(page);
  await stopScene(page);
});

test('each setting of the background has its effect on the page', async ({ page }) => {
  const apply = (settings: object) =>
    page.evaluate(settings => {
      // The defaults go in first, so nothing of the previous case remains. `fx` itself stays the
      // same object, and the call after it carries the values to the page.
      Object.assign(fx, fxDefaults, settings);
      updateCustomBackgroundControls();
    }, settings);
  const picture = 'data:image/png;base64,AAAA';
  expect(await classes(page)).toEqual([]);
  // Values next to the limit count as the limit: a glass opacity of 0.001 is none and a window
  // opacity of 0.999 is full, while 0.998 already makes the window transparent.
  const cases = [
    [{ backgroundGlassOpacity: 1 }, ['background-override', 'background-flat', 'bg-glass-active']],
    [{ backgroundGlassOpacity: 0.001, windowBackgroundOpacity: 0.999 }, []],
    [{ windowBackgroundOpacity: 0.998 }, ['background-override', 'background-flat', 'window-transparent']],
    [{ backgroundMedia: { type: 'image', src: picture }, backgroundOpacity: 0.5 }, ['background-override']],
    [{ backgroundAlbumCover: true }, ['background-override', 'background-flat', 'background-album-cover']],
  ] as const;
  for (const [settings, expected] of cases) {
    await apply(settings);
    // Both sides are sorted, since the order in which classes were added doesn't matter.
    expect((await classes(page)).sort()).toEqual([...expected].sort());
  }
  // The loop ended with the album cover, so the glass case has to be applied again before its
  // values are read.
  await apply(cases[0][0]);
  const glass = await layer(page, 'overlay-opacity', 'glass-blur', 'glass-saturate', 'glass-brightness', 'glass-veil');
  expect(glass).toEqual(['0.420', '32.0px', '1.550', '1.080', '0.075']);
  await apply(cases[3][0]);
  const shown = await layer(page, 'image', 'image-opacity', 'video-opacity', 'overlay-opacity');
  expect(shown).toEqual([`url("${picture}")`, '0.500', '0', '0.180']);
});

test('a picture is kept in the size of a screen and can be cut', async ({ page }) => {
  const png = await page.evaluate(() =>
    Object.assign(document.createElement('canvas'), { width: 3000, height: 2250 }).toDataURL(),
  );
  await choose(page, 'dawn.png', 'image/png', Buffer.from(png.split(',')[1], 'base64'));
  const modal = page.locator('#background-crop-modal');
  await expect(modal).toHaveClass(/show/);
  // 3000 by 2250 shrinks to 2200 by 1650, which keeps the ratio of 4 to 3.
  await expect(page.locator('#background-crop-img')).toHaveJSProperty('naturalWidth', 2200);
  await expect(page.locator('#background-crop-img')).toHaveJSProperty('naturalHeight', 1650);

  const crop = () => page.evaluate(() => customBackgroundCropSnapshot());
  const stage = page.locator('#background-crop-stage');
  // Each number is a share of the stage's width and is added to the pointer's last place, all
  // within one press. Measuring the stage keeps the result independent of the window's size.
  const drag = async (...ways: number[]) => {
    await stage.dispatchEvent('pointerdown', { clientX: 0, clientY: 0 });
    let clientX = 0;
    for (const way of ways) {
      clientX += way * (await stage.evaluate((el: HTMLElement) => el.offsetWidth));
      await stage.dispatchEvent('pointermove', { clientX, clientY: 0 });
    }
    await stage.dispatchEvent('pointerup');
  };
  // Thirty turns of the wheel are more than enough to reach the largest zoom, 2.8, and the centre
  // must not move meanwhile.
  for (let i = 0; i < 30; i++) await stage.dispatchEvent('wheel', { deltaY: -1 });
  expect(await crop()).toEqual({ x: 50, y: 50, zoom: 2.8 });
  // A drag moves `x` against the pointer by 100 points a stage width, divided by the zoom. The
  // first way would take it from 50 to -50 and stops at 0; the second adds 10. Were the overshoot
  // remembered, `x` would not come back to 10.
  await drag(2.8, -0.28);
  expect((await crop()).x).toBeCloseTo(10);
  await page.evaluate(() => cancelCustomBackgroundCropModal());
  // Cancelling gives up both the drag and the zoom.
  expect(await crop()).toEqual({ x: 50, y: 50, zoom: 1 });

  await expect(modal).not.toHaveClass(/show/);
  await page.evaluate(() => openCustomBackgroundCropModal());
  // At zoom 1 a fifth of the width is 20 points, so `x` goes from 50 to 30.
  await drag(0.2);
  await page.evaluate(() => commitCustomBackgroundCropModal());
  const kept = await crop();
  expect(kept.x).toBeCloseTo(30);
  await page.reload();
  expect(await crop()).toEqual(kept);
  // The two values are joined by a comma. The chosen PNG is kept as WebP, and the position comes
  // back with it.
  expect((await layer(page, 'image', 'position-x')).join()).toMatch(/^url\("data:image\/webp.*30\.0%$/);
});

test('a video plays on while other settings change, and again after a restart', async ({ page }) => {
  const video = page.locator('#custom-bg-video');
  await chooseVideo(page);
  await expect(video).toHaveAttribute('src', /^blob:/);
  await expect(page.locator('#bg-image-value')).toHaveText('视频已设置');
  await expect(page.locator('#background-crop-video')).toHaveJSProperty('paused', false);
  const src = await video.getAttribute('src');
  await page.evaluate(() => setCustomBackgroundColor('#123456', true));
  await page.evaluate(() => applyCustomBackgroundCropSnapshot({ x: 0, y: 50, zoom: 2 }));
  // A new address would make the element load the video from its start, so an unchanged one shows
  // that neither the colour nor the cut disturbed it.
  await expect(video).toHaveAttribute('src', src!);

  await page.reload();
  // A blob address ends with the page that made it, so this one must have been made anew from the
  // stored video.
  await expect(video).toHaveAttribute('src', /^blob:/);
  await expect(video).toHaveJSProperty('paused', false);
  await page.evaluate(() => {
    document.body.classList.add('wallpaper-engine-active');
    // The call makes the page take note of the new class, under which the video has to pause.
    applyCustomBackground();
  });
  await expect(video).toHaveJSProperty('paused', true);
  await page.evaluate(() => clearCustomBackgroundImage());
  await expect(video).not.toHaveAttribute('src');
});

test('a video that can’t be stored lasts for this run, and the other settings stay safe', async ({ page }) => {
  await page.evaluate(() => {
    // Every write to IndexedDB now fails as if the disk were full, until the reload below brings
    // the real `put` back.
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('full', 'QuotaExceededError');
    };
  });
  await chooseVideo(page);
  await expect(page.locator('#toast')).toHaveText('背景视频已应用，但当前环境无法保存，重启后需重新选择');
  // The video is held in the address itself here, where a stored one has a blob address.
  await expect(page.locator('#custom-bg-video')).toHaveAttribute('src', /^data:video\/webm/);
  await choose(page, 'broken.webm', 'video/webm', Buffer.from('no video'));
  await expect(page.locator('#toast')).toHaveText('背景视频读取失败');
  await page.evaluate(() => setHomeIconColor('#123456'));
  await page.reload();
  // The video is gone after the reload, but the colour set after the failed writes was kept.
  expect(await page.evaluate(() => [fx.backgroundMedia, fx.homeIconColor])).toEqual([null, '#123456']);
});

test('a file that is no picture or video leaves the background as it was', async ({ page }) => {
  // There has to be a background already, or the test couldn't tell whether a failed choice leaves
  // it alone.
  await page.evaluate(() => setCustomBackgroundImage('data:image/png;base64,AAAA'));
  // The two messages differ, so the second wait can't be met by the toast of the first round.
  for (const [name, type, text] of [
    ['waves.webm', 'video/webm', '背景视频读取失败'],
    ['dawn.png', 'image/png', '背景图片读取失败'],
  ]) {
    await choose(page, name, type, Buffer.from('neither'));
    await expect(page.locator('#toast')).toHaveText(text);
    expect(await page.evaluate(() => fx.backgroundMedia)).toEqual({ type: 'image', src: 'data:image/png;base64,AAAA' });
  }
});

test('a large picture outlasts a reload, other settings and an undone reset', async ({ page }) => {
  const src = `data:image/webp;base64,${'A'.repeat(400_000)}`;
  await page.evaluate(src => {
    setCustomBackgroundImage(src);
    // Two further changes follow the picture, so saving another setting must not drop or cut the
    // 400,000 characters.
    for (const color of ['#111111', '#123456']) setHomeIconColor(color, true);
  }, src);
  await page.reload();
  const kept = await page.evaluate(() => [fx.backgroundMedia, fx.backgroundImage, fx.homeIconColor]);
  expect(kept).toEqual([{ type: 'image', src }, src, '#123456']);

  const reset = page.locator('[onclick="resetFx()"]');
  const undo = page.locator('#fx-console-undo');
  const shown = () => page.evaluate(() => fx.backgroundImage);
  // The event is sent straight to the button, which needn't be visible for it.
  await reset.dispatchEvent('click');
  expect(await shown()).toBe('');
  await expect(undo).toBeEnabled();
  await undo.dispatchEvent('click');
  expect(await shown()).toBe(src);
  await reset.dispatchEvent('click');
  await expect(undo).toBeEnabled();
  // A picture chosen after the reset is newer than the one the undo remembers, so the undo must
  // leave it in place.
  await page.evaluate(() => setCustomBackgroundImage('data:image/png;base64,AAAA'));
  await undo.dispatchEvent('click');
  expect(await shown()).toBe('data:image/png;base64,AAAA');
});

test('the current cover takes the place of a chosen picture', async ({ page }) => {
  await page.evaluate(() => {
    setCustomBackgroundImage('https://example.org/a.jpg');
    toggleCustomBackgroundAlbumCover();
  });
  await expect(page.locator('#bg-media-crop-btn')).toBeDisabled();
  await page.evaluate(() => setAlbumBackground('https://example.org/cover.jpg'));
  // A foreign cover is shown through the backend's proxy, with its address encoded as one query
  // value.
  const proxied = '/api/cover?url=https%3A%2F%2Fexample.org%2Fcover.jpg';
  expect(await layer(page, 'image')).toEqual([`url("${proxied}")`]);
  await expect(page.locator('#bg-media-preview')).toHaveAttribute('data-kind', 'COV');
  await page.evaluate(() => toggleCustomBackgroundAlbumCover());
  // Nothing is active once the cover is switched off: it had replaced the chosen picture and not
  // merely hidden it.
  expect(await page.evaluate(() => customBackgroundActiveMedia())).toBeNull();
});

test('stored media are read in every form, and broken ones as none', async ({ page }) => {
  const read = await page.evaluate(() =>
    [
      'https://example.org/a.mp4',
      'data:video/mp4;base64,AA',
      'javascript:alert(1)',
      { type: 'cover' },
      { type: 'video' },
      { type: 'video', id: 'x', src: ' y ', name: 'n'.repeat(200), size: -4 },
    ].map(value => normalizeCustomBackgroundMedia(value)),
  );
  // The results stand in the order of the inputs. A plain web address counts as a picture even if
  // it ends in `.mp4`, and a video with neither id nor source is none. In the last one the source
  // is trimmed, the name cut from 200 to 120 characters, the missing type left empty and the
  // negative size raised to 0.
  expect(read).toEqual([
    { type: 'image', src: 'https://example.org/a.mp4' },
    { type: 'video', src: 'data:video/mp4;base64,AA' },
    null,
    { type: 'album' },
    null,
    { type: 'video', id: 'x', src: 'y', name: 'n'.repeat(120), mime: '', size: 0 },
  ]);
});
