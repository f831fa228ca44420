/*
 * Checks how cover pictures are addressed, loaded, cropped, stored and shown, and how depth maps
 * are made from them. Test pictures are drawn in the page by stripes and, where a request is
 * involved, served by a route through png, so a colour tells which picture, or which part of it,
 * arrived. coverOf reads the outcome back from the canvas behind the cover texture. The tests on
 * competing loads control which one finishes last, since the outcome must not depend on network
 * order. The depth tests read the red channel of the map as nearness.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// A picture of three upright stripes, the middle one as wide as the picture is high.
function stripes(page: Page, width: number, height: number, colors = ['#00f', '#f00', '#0f0']): Promise<string> {
  // Drawn in the page because a canvas is needed. For 600x400 the side stripes are 100 wide and
  // the middle one 400; for a square picture the sides have no width and the middle colour fills
  // everything.
  return page.evaluate(
    ([width, height, [left, middle, right]]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const ctx = canvas.getContext('2d')!;
      const side = (width - height) / 2;
      ctx.fillStyle = left;
      ctx.fillRect(0, 0, side, height);
      ctx.fillStyle = middle;
      ctx.fillRect(side, 0, height, height);
      ctx.fillStyle = right;
      ctx.fillRect(side + height, 0, side, height);
      return canvas.toDataURL('image/png');
    },
    [width, height, colors] as const,
  );
}

/**
 * The header lets the page read pixels of a picture from another origin; without it the canvas
 * would be tainted and getImageData would throw. The body is the part of the data URL after the
 * comma.
 */
const png = (dataUrl: string) => ({
  contentType: 'image/png',
  headers: { 'access-control-allow-origin': '*' },
  body: Buffer.from(dataUrl.split(',')[1], 'base64'),
});

/**
 * Samples the first and last pixel of one row, without alpha. Both have the middle colour only if
 * the side stripes were cut off.
 */
const coverOf = (page: Page) =>
  page.evaluate(() => {
    const canvas = coverTex.image as HTMLCanvasElement;
    const pixel = (x: number) => [...canvas.getContext('2d')!.getImageData(x, 9, 1, 1).data].slice(0, 3).join();
    return { side: canvas.width, left: pixel(0), right: pixel(canvas.width - 1), source: currentCoverSource };
  });

test('cover addresses ask for a size and pass through the proxy', async ({ page }) => {
  await openPlayer(page);
  const web = 'https://a.test/c.jpg';
  // A size of 0 adds nothing. An existing size such as 300Y300 is replaced whatever its case,
  // while the 300x300 form is kept and the new one joined with '&'. Data URLs stay as they are.
  const sized: [string, number, string][] = [
    [web, 80, `${web}?param=80y80`],
    [web, 0, web],
    [`${web}?PARAM=300Y300`, 80, `${web}?param=80y80`],
    [`${web}?param=300x300`, 80, `${web}?param=300x300&param=80y80`],
    ['data:image/png;base64,AA', 80, 'data:image/png;base64,AA'],
  ];
  for (const [url, size, expected] of sized) {
    expect(await page.evaluate(([url, size]) => coverUrlWithSize(url, size), [url, size] as const)).toBe(expected);
  }
  // Web addresses go through the proxy and blob addresses pass unchanged; a bare file name, a
  // script address and an empty one all give an empty string.
  expect(
    await page.evaluate(
      web => [web, 'blob:x', 'cover.jpg', 'javascript:alert(1)', ''].map(url => coverProxySrc(url)),
      web,
    ),
  ).toEqual([`/api/cover?url=${encodeURIComponent(web)}`, 'blob:x', '', '', '']);
  // The backslash and the quote are both escaped, so the text can't end the url() early.
  expect(await page.evaluate(() => cssBackgroundUrl('a\\"); b'))).toBe('url("a\\\\\\"); b")');
  // 万 is ten thousand and 亿 a hundred million. 12300 is 1.23万 and rounds to 1万; 99995000 is
  // 9999.5万 and rounds up to 10000万, as the larger unit starts only at 1e8.
  expect(await page.evaluate(() => [0, 'x', 9999, 12300, 99995000, 1e8, 1.5e8].map(compactHomeCount))).toEqual([
    '',
    '',
    '9999',
    '1万',
    '10000万',
    '1亿',
    '1.5亿',
  ]);
});

test('each kind of song has its own cover key', async ({ page }) => {
  await openPlayer(page);
  // The order of precedence: a custom key beats everything, the type beats the provider, and a
  // hash decides even against a provider and an id. An id of 0 still counts as an id, a long title
  // is cut to 220 characters, and a song without any data gets no key.
  const keys: [Song, string][] = [
    [{ customCoverKey: 'mine', provider: 'qq', mid: 'm' }, 'mine'],
    [{ provider: 'netease', type: 'qq', songmid: 's', id: 1 }, 'qq:s'],
    [{ source: 'qishui', name: 'a', artist: 'b' }, 'qishui:a|b'],
    [{ provider: 'netease', id: 1, hash: 'h' }, 'kugou:h'],
    [{ type: 'local', localKey: 'l', id: 1 }, 'local:l'],
    [{ type: 'podcast', programId: 5, id: 1 }, 'podcast:5'],
    [{ provider: 'netease', id: 0 }, 'id:0'],
    [{ title: 'x'.repeat(300) }, `meta:${'x'.repeat(220)}`],
    [{}, ''],
  ];
  for (const [song, key] of keys) expect(await page.evaluate(song => songCustomCoverKey(song), song)).toBe(key);
});

test('a web cover shows its middle square, directly when the proxy fails', async ({ page }) => {
  await openPlayer(page);
  const picture = await stripes(page, 600, 400);
  await page.route('https://pics.test/**', route => route.fulfill(png(picture)));
  for (const proxyWorks of [true, false]) {
    // The route added last is asked first, so in the second pass this one aborts although the
    // first is still registered.
    await page.route('**/api/cover?*', route => (proxyWorks ? route.fulfill(png(picture)) : route.abort()));
    // Each pass has its own address, so the second can't be served by what the first has loaded.
    const src = `https://pics.test/${proxyWorks}.png`;
    await page.evaluate(src => {
      fx.coverResolution = 1.2;
      return loadCoverFromUrl(src);
    }, src);
    // The source remains the original address in both passes; only the address shown below
    // differs, depending on whether the proxy answered.
    expect(await coverOf(page)).toEqual({
      side: 384,
      left: '255,0,0',
      right: '255,0,0',
      source: { kind: 'url', src },
    });
    const shown = proxyWorks ? `/api/cover?url=${encodeURIComponent(src)}` : src;
    await expect(page.locator('#thumb-cover')).toHaveAttribute('src', shown);
    expect(await page.evaluate(() => albumBackgroundCurrentSrc)).toBe(shown);
  }
});

test('the newest cover request wins, and a song without a cover keeps the scene only in a track switch', async ({
  page,
}) => {
  await openPlayer(page);
  const slow = await stripes(page, 40, 40, ['#00f', '#00f', '#00f']);
  const fast = await stripes(page, 40, 40);
  let answerSlow = () => {};
  // A gate for the proxy's answer: the slow request stays open until answerSlow is called, after
  // the fast cover has been applied.
  const released = new Promise<void>(resolve => (answerSlow = resolve));
  await page.route('**/api/cover?*', async route => {
    await released;
    await route.fulfill(png(slow));
  });
  // The promise is deliberately not returned. Waiting for it here would never end, as its answer
  // is released only further down. The title tells when the slow load is through.
  await page.evaluate(() => void loadCoverFromUrl('https://pics.test/slow.png').then(() => (document.title = 'late')));
  await page.evaluate(src => applyCoverDataUrl(src), fast);
  answerSlow();
  // Without this wait the colour could be checked before the late picture had its chance to
  // overwrite the newer one.
  await expect(page).toHaveTitle('late');
  expect((await coverOf(page)).left).toBe('255,0,0');

  const shown = () =>
    page.evaluate(() => [uniforms.uHasCover.value, !!currentCoverSource, !!albumBackgroundCurrentSrc]);
  // In a track switch the texture, its source and the background stay, while the small tile in the
  // bar is emptied. Without the option, the next call clears the scene too.
  await page.evaluate(() => loadCoverFromUrl('', { seamlessTrackSwitch: true }));
  expect(await shown()).toEqual([1, true, true]);
  await expect(page.locator('#control-cover')).toHaveClass(/cover-empty/);
  await page.evaluate(() => loadCoverFromUrl(''));
  expect(await shown()).toEqual([0, false, false]);
});

test('a cover loaded again for its resolution gives way to a new one, and leaves emptied tiles empty', async ({
  page,
}) => {
  await openPlayer(page);
  const [blue, red] = [await stripes(page, 40, 40, ['', '#00f', '']), await stripes(page, 40, 40)];
  await page.evaluate(src => applyCoverDataUrl(src), blue);
  await page.evaluate(() => loadCoverFromUrl('', { seamlessTrackSwitch: true }));
  // Loads the picture of the scene again, not a cover for the current song, so the tile must not
  // be filled by it.
  await page.evaluate(src => applyCoverDataUrl(src, { fromResolutionChange: true }), blue);
  await expect(page.locator('#control-cover')).toHaveClass(/cover-empty/);
  // Both loads start in the same step and the reload comes second, yet the new red cover has to
  // win: being later is not enough for a reload.
  await page.evaluate(
    ([blue, red]) => Promise.all([applyCoverDataUrl(red), applyCoverDataUrl(blue, { fromResolutionChange: true })]),
    [blue, red] as const,
  );
  expect((await coverOf(page)).left).toBe('255,0,0');
});

test('dark covers keep their relief, and the maps used last stay cached', async ({ page }) => {
  await openPlayer(page);
  const result = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 512, height: 512 });
    const ctx = canvas.getContext('2d')!;
    ctx.fillRect(0, 0, 512, 512);
    // The map is 256 pixels wide with four bytes each, half the canvas size, so pixel 128,128
    // starts at byte (128 * 256 + 128) * 4 = 131584.
    const pixel = (map: ImageData, x: number, y: number) => [
      ...map.data.slice((y * 256 + x) * 4, (y * 256 + x) * 4 + 4),
    ];
    const black = buildEdgeAndDepth(canvas);
    ctx.fillStyle = '#fff';
    // The white half begins at 256 on the canvas, which is column 128 of the map; the edge is
    // looked for there.
    ctx.fillRect(256, 0, 256, 512);
    const halves = buildEdgeAndDepth(canvas);

    for (let i = 0; i < 18; i++) setCoverDepthCache(`k${i}`, black, false);
    // Eighteen entries fill the cache. Reading k0 makes it the one used last, so adding k18 pushes
    // out k1 instead.
    getCoverDepthCache('k0');
    setCoverDepthCache('k18', black, false);
    return {
      black: [pixel(black, 128, 128), pixel(black, 0, 0)],
      edge: pixel(halves, 128, 60)[1] > 60 && pixel(halves, 40, 60)[1] === 0,
      border: Array.from({ length: 256 }, (_, x) => pixel(halves, x, 0)[1]).every(green => green === 0),
      kept: ['k0', 'k1', 'k2', 'k18', ''].map(key => !!getCoverDepthCache(key)),
      id: coverDepthCacheId('abc'),
    };
  });
  // Even a fully black cover is raised in the middle, with 140 in red, and falls to 0 in the
  // corner. Edges are read from green, which must be 0 along the whole top row.
  expect(result).toEqual({
    black: [
      [140, 0, 84, 0],
      [0, 0, 0, 0],
    ],
    edge: true,
    border: true,
    kept: [true, false, true, true, false],
    id: '3:7aigaz',
  });
});

test('a cropped cover belongs to the song for which the dialog was opened', async ({ page }) => {
  await openPlayer(page);
  const picture = await stripes(page, 800, 400);
  await page.evaluate(async picture => {
    // The first and third entries are the same song, so one saved cover has to reach both.
    playQueue = [
      { provider: 'netease', id: 1, name: 'A' },
      { provider: 'netease', id: 2, name: 'B' },
      { provider: 'netease', id: 1, name: 'A' },
    ];
    currentIdx = 0;
    const blob = await (await fetch(picture)).blob();
    loadCoverFromFile(new File([blob], 'wide.png'));
  }, picture);
  const stage = page.locator('#cover-crop-stage');
  await expect(stage).toBeVisible();
  await expect.poll(() => page.evaluate(() => coverCropState?.stageSize)).toBe(312);
  // The picture is 800x400, so the largest square is 400 wide and starts at (800 - 400) / 2 = 200.
  expect(await page.evaluate(() => currentCoverCropRect())).toEqual({ sx: 200, sy: 0, sSize: 400 });

  await stage.hover(); // waits until the dialog has come to rest
  const box = (await stage.boundingBox())!;
  await page.mouse.move(box.x + 20, box.y + 20);
  await page.mouse.down();
  // The stage shows 400 picture pixels on 312, so dragging 270 to the right asks for about 346,
  // but only 200 are left: sx stops at 0. The height fits exactly, so sy can't move.
  await page.mouse.move(box.x + 290, box.y + 40, { steps: 4 });
  await page.mouse.up();
  expect(await page.evaluate(() => currentCoverCropRect())).toEqual({ sx: 0, sy: 0, sSize: 400 });
  // Each turn of the wheel adds 0.1 to the zoom.
  for (let i = 0; i < 3; i++) await page.mouse.wheel(0, -100);
  await expect(page.locator('#cover-crop-zoom')).toHaveValue('1.3');

  // The song changes while the dialog is open. The cover must still go to song 1, and the scene,
  // which now belongs to song 2, must stay without one.
  await page.evaluate(() => void (currentIdx = 1));
  await page.getByRole('button', { name: '使用封面' }).click();
  await expect(page.locator('#toast')).toHaveText('封面已保存');
  await expect(page.locator('#cover-crop-modal')).toBeHidden();
  const after = await page.evaluate(() => ({
    covers: playQueue.map(song => song.customCover?.slice(0, 16)),
    stored: Object.keys(readCustomCoverMap()),
    scene: uniforms.uHasCover.value,
    closed: coverCropState === null,
  }));
  const cover = 'data:image/webp;';
  expect(after).toEqual({ covers: [cover, undefined, cover], stored: ['id:1'], scene: 0, closed: true });
});

test('a picture file that can’t be read is told, and the cover stays', async ({ page }) => {
  await openPlayer(page);
  const cover = await page.evaluate(() => {
    playQueue = [{ id: 1, name: 'Tide', customCover: 'data:image/png;base64,AAAA' }];
    currentIdx = 0;
    // The name and ending promise a picture but the content is plain text, so the failure shows
    // only when it is decoded.
    handleCoverFiles([new File(['no picture'], 'cover.png')]);
    return playQueue[0].customCover;
  });
  await expect(page.locator('#toast')).toHaveText('封面图片读取失败，请换一张图片');
  expect(await page.evaluate(() => playQueue[0].customCover)).toBe(cover);
});

// ReduceMean(pixel_values, axes [1]): takes a picture's light for its depth.
const brightnessModel =
  'CAc6pAEKSQoMcGl4ZWxfdmFsdWVzEg9wcmVkaWN0ZWRfZGVwdGgiClJlZHVjZU1lYW4qCwoEYXhlc0ABoAEHKg8KCGtlZXBkaW1zGACgAQISAWdaKgoMcGl4ZWxfdmFsdWVzEhoKGAgBEhQKAxIBbgoDEgFjCgMSAWgKAxIBd2IoCg9wcmVkaWN0ZWRfZGVwdGgSFQoTCAESDwoDEgFuCgMSAWgKAxIBd0ICEA0=';

test('an estimated depth replaces the guessed one, only from an unchanged runner with a model to load', async ({
  page,
}) => {
  const size = { height: 28, width: 28 };
  // The files of a tiny model, looked up by the last part of the requested address.
  const hub = {
    'config.json': JSON.stringify({ model_type: 'depth_anything' }),
    'preprocessor_config.json': JSON.stringify({ image_processor_type: 'DPTImageProcessor', do_resize: true, size }),
    'model_quantized.onnx': Buffer.from(brightnessModel, 'base64'),
  };
  let isOnline = false;
  await page.context().route('https://huggingface.co/**', route => {
    const body = hub[route.request().url().split('/').at(-1) as keyof typeof hub];
    return isOnline ? route.fulfill({ headers: { 'Access-Control-Allow-Origin': '*' }, body }) : route.abort();
  });
  // Only the first request for the runner gets the changed text; later ones get the real file.
  await page.route('**/depth-model-runner.js', route => route.fulfill({ body: 'changed' }), { times: 1 });
  await openPlayer(page);
  const estimate = () =>
    page.evaluate(async () => {
      fx.aiDepth = true;
      // Allows the failure to be told again. Together with the emptied toast, it makes sure that a
      // message read below comes from this attempt.
      aiDepthFailureTold = false;
      showToast('');
      // White at the border: the middle must still end up near.
      const cover = Object.assign(document.createElement('canvas'), { width: 256, height: 256 });
      const ctx = cover.getContext('2d')!;
      ctx.fillStyle = '#fff';
      ctx.fillRect(0, 0, 256, 256);
      ctx.fillStyle = '#444';
      ctx.fillRect(64, 64, 128, 128);
      const map = buildEdgeAndDepth(cover);
      const depth = await estimateAIDepth(cover, coverProcessToken);
      if (!depth) return document.getElementById('toast')!.textContent;
      mergeAIDepthIntoEdgeTexture(map, depth);
      // Dividing by 16 leaves some room for rounding: 16 stands for 248 or more, and 0 for less
      // than 8.
      return [map.data[(128 * 256 + 128) * 4], map.data[0]].map(near => Math.round(near / 16));
    });
  const failure = 'AI 深度模型无法加载，请检查网络；封面保持原有景深';
  // The first attempt meets the changed runner, the second the real one without a reachable model,
  // and only the third has both.
  expect(await estimate()).toBe(failure);
  expect(await estimate()).toBe(failure);
  isOnline = true;
  expect(await estimate()).toEqual([16, 0]);
  await expect(page.locator('#ai-depth-chip')).not.toHaveClass(/show/);
});

test('an estimated depth of one grey lies flat, whatever the grey', async ({ page }) => {
  await openPlayer(page);
  const depths = await page.evaluate(() => {
    const depth = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
    const ctx = depth.getContext('2d')!;
    return [0, 123, 125, 161, 255].map(grey => {
      ctx.fillStyle = `rgb(${grey} ${grey} ${grey})`;
      ctx.fillRect(0, 0, 64, 64);
      // The map starts with zeros, so any red value above 0 must come from the merge. A single
      // grey has no range that could be stretched, whatever its level.
      const { data } = mergeAIDepthIntoEdgeTexture(new ImageData(256, 256), depth);
      return Math.max(...data.filter((_, i) => i % 4 === 0));
    });
  });
  expect(depths).toEqual([0, 0, 0, 0, 0]);
});

test('album backgrounds take turns, and the loading form settles', async ({ page }) => {
  await openPlayer(page);
  // The outgoing picture is taken away soon after.
  const layers = (next = '') =>
    page.evaluate(next => {
      if (next) setAlbumBackground(next);
      return ['album-bg', 'album-bg-next'].map(id => {
        const layer = document.getElementById(id)!;
        return `${layer.style.backgroundImage} ${layer.classList.contains('visible')}`;
      });
    }, next);
  // The first picture goes to the second layer, the next one to the first, and so on in turn. The
  // replaced layer loses its class at once but keeps its picture for a while.
  expect(await layers('blob:a')).toEqual([' false', 'url("blob:a") true']);
  expect(await layers('blob:b')).toEqual(['url("blob:b") true', 'url("blob:a") false']);
  await expect.poll(() => layers()).toEqual(['url("blob:b") true', ' false']);

  // Without a graphics card, a canvas shows the layer's light.
  const light = () =>
    page.evaluate(async () => {
      const cover = Object.assign(document.createElement('canvas'), { width: 8, height: 8 });
      const ctx = cover.getContext('2d')!;
      ctx.fillStyle = '#fff';
      ctx.fillRect(0, 0, 8, 8);
      drawsInSoftware = true;
      setAlbumBackground(cover.toDataURL());
      const canvas = document.querySelector<HTMLCanvasElement>('.visible + .album-light')!;
      // The light is drawn some time after the background is set; a non-zero alpha in the centre
      // shows that it has been painted.
      await until(() => canvas.getContext('2d')!.getImageData(128, 128, 1, 1).data[3]);
      return canvas.getContext('2d')!.getImageData(128, 128, 1, 1).data[0] / 255;
    });
  // Two digits allow a difference of 0.005, so for a white cover the centre may be 45, 46 or 47
  // out of 255.
  expect(await light()).toBeCloseTo(0.18, 2);

  const level = () => page.evaluate(() => Math.round(uniforms.uLoading.value * 100) / 100);
  await page.evaluate(() => showLoading());
  await expect.poll(level).toBe(0.56);
  await page.evaluate(() => hideLoading());
  await expect.poll(level).toBe(0);
  // The last step is too small to be seen.
  await expect.poll(() => page.evaluate(() => [loadingTween, loadingHideTimer])).toEqual([null, null]);
});
