/*
 * Runs the archive panel in a real browser, partly by clicks and partly through the page's own
 * globals inside page.evaluate. openArchives comes first in each test: it answers the API with
 * empty objects, opens the player and brings up the panel that the locators then look into. A
 * card's data-slot is the index of its archive in userFxArchives. The checks read the toast, that
 * list, or what is left after the page is loaded again.
 */
import { readFile } from 'node:fs/promises';
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

// The packaged look, as every copy of the player writes it.
const DEFAULT_CODE = 'VO ??2:1.JWzEsWyJkIixbMTg3LHRydWUsMTk5LHRydWVdXV0.0OJ0GX8';

/**
 * The caller's storage is spread last, so it can overrule the preset key. The route is set before
 * the player opens, so that requests made at the start are answered too.
 */
async function openArchives(page: Page, storage: Record<string, string> = {}) {
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1', ...storage } });
  await page.evaluate(() => {
    renderer.render = () => {};
    toggleFxPanel();
    fxConsoleFocusEntry(fxConsoleRegistry.find(({ title }) => title === '用户存档')!);
  });
}

const slots = (page: Page) => page.evaluate(() => userFxArchives.map(({ name, snapshot }) => [name, !!snapshot]));
const card = (page: Page, index: number) => page.locator(`#user-archive-grid [data-slot="${index}"]`);
const button = (page: Page, index: number, name: string) =>
  card(page, index).getByRole('button', { name, exact: true });
const toast = (page: Page) => page.locator('#toast');

test('a look comes back the same on another machine, by code and by file', async ({ page, browser }) => {
  await openArchives(page);
  await page.evaluate(() => {
    setPreset(4);
    Object.assign(fx, { speed: 1.73, lyricColorMode: 'custom', lyricColor: '#c78aa4', shelf: 'off', backCover: true });
    updateFxInputs();
    setOrbitBaseline(0.4, 0.2, 8.25, true);
  });
  await page.locator('.is-new').click();
  await expect(page.locator('#user-archive-input-1')).toBeFocused();
  await page.keyboard.type('夜航 a:b?c');
  await page.keyboard.press('Enter');
  await button(page, 1, '保存').click();
  await expect(toast(page)).toHaveText('已保存到 夜航 a:b?c');
  const look = await page.evaluate(() => userFxArchives[1].snapshot!);
  expect(look).toMatchObject({ preset: 4, speed: 1.73, cameraOrbitRadius: 8.25, shelfPresence: 'auto' });
  const code = await page.evaluate(() => encodeUserFxArchiveShareCode(userFxArchives[1]));
  const download = page.waitForEvent('download');
  await button(page, 1, '文件').click();
  const file = await download;
  expect(file.suggestedFilename()).toBe('夜航 a-b-c.json');
  const text = await readFile(await file.path(), 'utf8');

  // A new browser context shares no storage with the first one, so whatever arrives here came
  // through the code or the file.
  const other = await (await browser.newContext()).newPage();
  await openArchives(other);
  // The code sits between other words and has to be picked out of them. It carries the look
  // without the name, hence the general name in the toast.
  await other.locator('#user-archive-share-input').fill(`看看这个：${code}。`);
  await other.locator('#user-archive-share-input').press('Control+Enter');
  await expect(toast(other)).toHaveText('已导入短码 短代码存档');
  await expect(other.locator('#user-archive-share-input')).toHaveValue('');
  const chooser = other.waitForEvent('filechooser');
  await other.getByText('导入 JSON').click();
  await (await chooser).setFiles({ name: 'look.JSON', mimeType: 'application/json', buffer: Buffer.from(text) });
  await expect(toast(other)).toHaveText('已导入 夜航 a:b?c');

  await openArchives(other);
  // The default look goes on before each archive. Without that, slot 2 would pass on the look that
  // slot 1 had left behind, even if applying it did nothing.
  for (const index of [1, 2]) {
    await button(other, 0, '应用').click();
    await expect(toast(other)).toHaveText('已应用 默认测试');
    await button(other, index, '应用').click();
    expect(await other.evaluate(() => captureFxArchiveSnapshot())).toEqual(look);
  }
  await other.context().close();
});

test('share codes are read and written as ever, and bad ones refused', async ({ page }) => {
  await openArchives(page);
  const found = await page.evaluate(async DEFAULT_CODE => {
    // Puts a valid checksum behind any content, so that a bad payload is refused for its own fault
    // and not for the checksum. With content given, the payload isn't used, hence the zeros below.
    const wrap = (
      payload: unknown,
      content = `1.J${bytesToBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}`,
    ) => `VO ??2:${content}.${userFxShareChecksum(content)}`;
    // About 1.6 million characters, 400,000 times four, that gzip packs very small: the code is
    // short enough to be let in, so it must be refused for what it unpacks to.
    const bomb = await gzipUserFxShareText(`[1,["d",[${'0,0,'.repeat(400_000)}0]]]`);
    // After 'd' come pairs of key index and value: in named, 7 and 2 give speed 2, while the last
    // 8 has no value and must not upset the rest. After 'f' come values by position, so the second
    // one in inThree gives preset 3, and what is missing takes its default.
    const codes = {
      lowerCase: DEFAULT_CODE.slice(0, -7) + DEFAULT_CODE.slice(-7).toLowerCase(),
      named: wrap({ s: 1, n: ' 海  边 ', a: 5000, v: ['d', [7, 2, 206, 1, -1, 1, 8]] }),
      inThree: wrap([1, '三项', ['f', ['skull-preset-v2', 3]]]),
      damaged: DEFAULT_CODE.replace('JWz', 'JWy'),
      newer: wrap(0, '2.JAAAA'),
      otherSchema: wrap([2, ['d', []]]),
      noLook: wrap([1, 'x', 'y']),
      unknownCodec: wrap(0, '1.XAAAA'),
      endless: wrap(0, `1.G${bytesToBase64Url(bomb!)}`),
      tooLong: wrap(0, `1.J${'A'.repeat(65536)}`),
      cut: 'VO ??2:1.JWzEs',
    };
    const results: Record<string, unknown> = {};
    for (const [name, code] of Object.entries(codes)) {
      results[name] = await decodeUserFxArchiveShareCode(code).then(
        ({ name, savedAt, snapshot }) => [name, savedAt === 5000, snapshot!.preset, snapshot!.speed, snapshot!.cinema],
        error => error.message,
      );
    }
    // Alternating true and 0.7 makes so many keys differ from the defaults that the full form 'f'
    // is chosen over pairs.
    const mixed = Object.fromEntries(USER_FX_SHARE_KEYS.map((key, i) => [key, i % 2 ? 0.7 : true]));
    return {
      written: await encodeUserFxArchiveShareCode(createPackagedDefaultUserFxArchiveSlot()),
      oneChange: compactUserFxArchiveSnapshot(normalizeFxArchiveSnapshot({ ...fxDefaults, speed: 2 })),
      manyChanges: compactUserFxArchiveSnapshot(mixed)![0],
      results,
    };
  }, DEFAULT_CODE);
  expect(found).toEqual({
    written: DEFAULT_CODE,
    oneChange: ['d', [7, 2, 187, true, 199, true]],
    manyChanges: 'f',
    results: {
      lowerCase: ['短代码存档', false, 0, 1, true],
      named: ['海 边', true, 0, 2, true],
      inThree: ['三项', false, 3, 1, true],
      damaged: 'BAD_SHARE_CHECKSUM',
      newer: 'UNSUPPORTED_SHARE_VERSION',
      otherSchema: 'INVALID_SHARE_PAYLOAD',
      noLook: 'INVALID_SHARE_SNAPSHOT',
      unknownCodec: 'UNSUPPORTED_SHARE_CODEC',
      endless: 'INVALID_SHARE_PAYLOAD',
      tooLong: 'INVALID_SHARE_CODE',
      cut: 'INVALID_SHARE_CODE',
    },
  });
});

test('a code reaches the clipboard, or a window to copy it from', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await openArchives(page);
  await button(page, 0, '复制码').click();
  await expect(toast(page)).toHaveText('用户存档短码已复制');
  await page.getByText('从剪贴板粘贴').click();
  await expect(toast(page)).toHaveText('短码已粘到输入框');
  await expect(page.locator('#user-archive-share-input')).toHaveValue(DEFAULT_CODE);

  // The listener must be in place before the click and has to close the window itself, because the
  // page stands still while a prompt is open.
  const prompted = page.waitForEvent('dialog').then(async dialog => {
    await dialog.dismiss();
    return dialog.defaultValue();
  });
  await page.evaluate(() => {
    Object.defineProperty(navigator, 'clipboard', { value: undefined });
    document.execCommand = () => false;
  });
  await button(page, 0, '复制码').click();
  expect(await prompted).toBe(DEFAULT_CODE);
});

test('slots last, also when all are gone, and keep their names in order', async ({ page }) => {
  // The first entry has neither a look nor a creation time and is dropped, as is the bare 3. The
  // blank name becomes number 2 after its place in the stored list, not in what is left. The long
  // name gets spaces for line breaks and is cut to 28 characters.
  const stored = [
    { name: 'x', createdAt: 0 },
    { name: ' \n ', createdAt: 7 },
    { name: 'a\nb'.repeat(20), snapshot: {} },
    3,
  ];
  await openArchives(page, { 'vorlane-user-fx-archives-v1': JSON.stringify(stored) });
  expect(await slots(page)).toEqual([
    ['用户存档 2', false],
    ['a ba ba ba ba ba ba ba ba ba', true],
  ]);
  await expect(button(page, 0, '应用')).toBeDisabled();

  // An input method's Enter takes a word; only the next one ends the renaming.
  await button(page, 0, '命名').click();
  const field = page.locator('#user-archive-input-0');
  await field.fill('"远山" <b>');
  await field.evaluate(input => {
    input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }));
  });
  await field.press('Enter');
  await expect(toast(page)).toHaveText('已命名为 "远山" <b>');
  await expect(card(page, 0)).toHaveAttribute('title', '"远山" <b>');

  // A key that is held on a button must not go through all cards.
  await button(page, 0, '删除').focus();
  // The first Enter deletes card 0, and focus moves to the card that takes its place, not to its
  // delete button, so the second Enter finds nothing to press.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  expect(await slots(page)).toHaveLength(1);
  await expect(card(page, 0)).toBeFocused();
  await button(page, 0, '删除').click();
  await page.reload();
  // An emptied list stays empty after loading; the default slot doesn't come back.
  expect(await slots(page)).toEqual([]);
});

test("what the storage doesn't take isn't reported as kept", async ({ page }) => {
  await openArchives(page);
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError');
    };
  });
  for (const act of [
    () => page.locator('.is-new').click(),
    () => button(page, 1, '确定').click(),
    () => button(page, 1, '保存').click(),
    () => page.evaluate(DEFAULT_CODE => importUserFxArchiveText(DEFAULT_CODE, ''), DEFAULT_CODE),
    () => button(page, 0, '删除').click(),
  ]) {
    // The toast is cleared first, or the same message from the step before would satisfy the
    // check.
    await page.evaluate(() => showToast(''));
    await act();
    await expect(toast(page)).toHaveText('用户存档保存失败，本地存储空间可能不足');
  }
  // In memory the steps still took effect: the list grew from the default to three slots and, with
  // the default deleted, went back to two.
  expect(await slots(page)).toEqual([
    ['用户存档 2', true],
    ['短代码存档', true],
  ]);
});

test('dropped files are archives here, not music', async ({ page }) => {
  await openArchives(page);
  const notices = await page.evaluate(async () => {
    const notices: string[] = [];
    const show = showToast;
    (window as any).showToast = (text: string) => (notices.push(text), show(text));
    const dataTransfer = new DataTransfer();
    for (const [name, text] of [
      ['a.png', ''],
      ['月.json', '{"speed": 2}'],
      ['b.json', '123'],
    ]) {
      dataTransfer.items.add(new File([text], name));
    }
    const area = document.getElementById('user-archive-grid')!;
    for (const type of ['dragenter', 'dragover', 'drop']) {
      area.firstElementChild!.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
    }
    // The files may finish in any order, so all three notices are awaited and then sorted.
    await until(() => notices.length === 3);
    return [notices.sort(), document.querySelectorAll('.dragover, #drop-overlay.show').length];
  });
  expect(notices).toEqual([['导入失败，文件不是有效的用户存档', '已导入 月', '请导入 JSON 用户存档'], 0]);
  expect(await page.evaluate(() => userFxArchives[1].snapshot!.speed)).toBe(2);
});
