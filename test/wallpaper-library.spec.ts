/*
 * Drives the player's wallpaper library in a real browser, from the rules that tidy its data to
 * what ends up on the screen. Each test opens a player of its own and then works in two ways:
 * through locators, for what a user sees and clicks, and through page.evaluate, for calling the
 * page's global functions and reading its global state. The small helpers only take the page and
 * hold nothing themselves. Within a test the steps build on one another, because searches, stored
 * choices, hidden cards and replaced host functions last from one step to the next.
 */
import { expect, test, type Page } from '@playwright/test';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openPlayer } from './player';

const desktop = '?host=desktop';
const cards = (page: Page) => page.locator('#wallpaper-engine-grid [role="button"]');
/**
 * The title may match any part of a card's text, so '山海之间 1' would find 10 and 100 as well. Use it
 * with titles that no other card contains.
 */
const card = (page: Page, title: string) => cards(page).filter({ hasText: title });
const tool = (page: Page, title: string, hint: string) => card(page, title).getByTitle(hint);
const status = (page: Page) => page.locator('#wallpaper-engine-library-status');
const layer = (page: Page) => page.locator('#wallpaper-engine-layer');
const row = (page: Page) => page.locator('#wallpaper-engine-value');
const toast = (page: Page) => page.locator('#toast');
/**
 * The name is handed over as an argument because the function runs in the page and can't see the
 * test's variables. A key that was never written gives null.
 */
const stored = (page: Page, name: string) =>
  page.evaluate(name => JSON.parse(localStorage.getItem(`vorlane-wallpaper-engine-${name}-v1`) ?? 'null'), name);
const choose = (page: Page, title: string) =>
  page.evaluate(async title => {
    // A wallpaper can be chosen without opening the library, so the list may still be empty here.
    // A title that isn't in it passes undefined on as the id.
    if (!wallpaperEngineProjects.length) await loadWallpaperEngineLibrary();
    activateWallpaperEngineItem(wallpaperEngineProjects.find(project => project.title === title)?.id);
  }, title);

test('what a host sends and what storage holds is put into form', async ({ page }) => {
  // 24 hexadecimal digits, with capitals at the front. The cases below cut it: slice(1) leaves 23
  // digits and slice(4) leaves 20. Adding '-xyz' to those 20 restores the length but not the
  // digits, so that id is refused too.
  const id = 'ABCDEF0123456789abcdef01';
  // Storage is filled with entries of the wrong form. Of the favourites only the full id survives,
  // not the number or the short one. An object in place of the hidden list counts as nothing
  // hidden, and a selection whose id has 20 digits isn't active.
  await openPlayer(page, {
    storage: {
      'vorlane-wallpaper-engine-favorites-v1': JSON.stringify([5, id.slice(1), id]),
      'vorlane-wallpaper-engine-hidden-v1': '{"no":"list"}',
      'vorlane-wallpaper-engine-selection-v1': JSON.stringify({ active: true, id: id.slice(4), kind: 'engine' }),
    },
  });
  const read = await page.evaluate(id => {
    // Taken before anything else, because chosen() below overwrites the selection that came from
    // storage.
    const selection = wallpaperEngineSelection.active;
    const project = (entry: object) => normalizeWallpaperEngineProject({ id, ...entry });
    const details = (entry: object) => normalizeWallpaperEngineProjectDetails({ id, ...entry });
    // The value goes through the normalising of a whole project first, so the label is made from
    // what the page would really hold.
    const value = (value: unknown, options: object[] = []) =>
      wallpaperEnginePropertyValueLabel(details({ properties: [{ key: 'a', value, options }] })!.properties[0]);
    const five = Array.from({ length: 5 }, (_, index) => ({ key: `k${index}` }));
    const levels = [
      { label: '低', value: 0 },
      { label: '高', value: 1 },
    ];

    // The project behind the player changes with the library.
    const chosen = (kind: string, entry: object) => {
      // The selection is set anew for every case, each time with 'video'. Otherwise a case would
      // start from what the one before it left.
      wallpaperEngineSelection = normalizeWallpaperEngineSelection({ id, active: true, kind, mediaType: 'video' });
      // The entry with a bad id and the null must be passed over without spoiling the good one
      // beside them.
      consumeWallpaperEngineSnapshot({ projects: [{ id, projectType: 'scene', ...entry }, { id: 'bad' }, null] });
      return [wallpaperEngineSelection.kind, wallpaperEngineSelection.mediaType];
    };
    const film = { playable: true, mediaType: 'video' };
    // A scene chosen to run live stays so while enginePlayable is set. If only its media can play,
    // it becomes 'media'; if neither can, it becomes 'preview'. A choice of media that can play is
    // left alone.
    const becomes = [
      chosen('engine', { enginePlayable: true }),
      chosen('engine', film),
      chosen('engine', {}),
      chosen('media', film),
    ];

    const address = (updatedAt: unknown, mediaToken: string) => {
      consumeWallpaperEngineSnapshot({ projects: [{ id, updatedAt }], mediaToken });
      return wallpaperEngineMediaUrl(wallpaperEngineProjectById(id)!, 'media');
    };
    // The entries are worked out from top to bottom, and address() replaces the library. So
    // lowerCase is looked up in the list that its second call left, which still holds the id with
    // its capitals: the lookup minds them and finds nothing.
    return {
      favorites: [...favoriteWallpaperEngineIds],
      hidden: hiddenWallpaperEngineIds.size,
      selection,
      ids: [id.slice(1), `${id.slice(4)}-xyz`].map(id => normalizeWallpaperEngineProject({ id })),
      tidy: project({
        title: ' a\u0000\n b ',
        projectType: 'We b!',
        sourceLabel: '',
        propertyCount: '300',
        updatedAt: -4,
      }),
      engines: [project({ enginePlayable: true, projectType: 'web' }), project({ playable: true })].map(
        item => item!.enginePlayable || item!.playable,
      ),
      counts: [details({ propertyCount: 0, properties: five }), details({ propertyCount: 300 })].map(
        item => item!.propertyCount,
      ),
      values: [value(1, levels), value(1 / 3), value(2.5), value(false), value(''), value({})],
      becomes,
      addresses: [address(7, 'AB'.repeat(24)), address(-1, 'a'.repeat(47))],
      lowerCase: wallpaperEngineProjectById(id.toLowerCase()) ?? null,
    };
  }, id);
  // A property count of 300 is cut to 256, and a count of 0 is raised to the five properties that
  // are listed. Times of -4 and -1 become 0. The value 1 takes the label of its option, and 1/3 is
  // cut to three decimals. A token of 48 digits is put into lower case, while one of 47 doesn't
  // get into the address.
  expect(read).toEqual({
    favorites: [id],
    hidden: 0,
    selection: false,
    ids: [null, null],
    tidy: expect.objectContaining({
      id,
      title: 'a b',
      projectType: 'web',
      sourceLabel: '本地项目',
      propertyCount: 256,
      updatedAt: 0,
    }),
    engines: [false, false],
    counts: [5, 256],
    values: ['高', '0.333', '2.5', '关闭', '未设置', '未设置'],
    becomes: [
      ['engine', 'video'],
      ['media', 'image'],
      ['preview', 'image'],
      ['media', 'video'],
    ],
    addresses: [
      `vorlane-wallpaper://media/${id}?v=7&token=${'ab'.repeat(24)}`,
      `vorlane-wallpaper://media/${id}?v=0&token=`,
    ],
    lowerCase: null,
  });
});

test('the library is searched, sorted, thinned out and grows while it’s scrolled', async ({ page }) => {
  await openPlayer(page, { query: desktop });
  await page.evaluate(() => openWallpaperEngineLibrary());
  await expect(status(page)).toHaveText(/^已识别 250 个项目 · .* · 用时 \d+ms$/);
  // The first batch is 240 cards. The other ten wait until the grid is scrolled to its end.
  await expect(cards(page)).toHaveCount(240);
  await expect(cards(page).first().locator('img')).toHaveClass('loaded');
  // The last card is there but out of view, so its picture must not be asked for yet.
  await expect(cards(page).last().locator('img')).not.toHaveAttribute('src');

  const search = page.locator('#wallpaper-engine-search');
  await search.fill('SCENE');
  await expect(cards(page)).toHaveCount(3);
  // The number isn't part of the title it finds, so the search has to look at more than titles.
  await search.fill('1000000001');
  await expect(cards(page)).toHaveText([/雾中的山/]);
  await search.fill('山海之间');
  // The tenth place tells number order from text order: sorted as text, 10 would come right after
  // 1. The \b keeps 100 from passing as 10.
  await expect(cards(page).nth(9)).toHaveText(/山海之间 10\b/);
  await search.fill('nothing like it');
  await expect(page.locator('#wallpaper-engine-grid')).toHaveText('没有符合筛选条件的壁纸');
  await search.fill('');

  // A favourite moves to the front and keeps the focus; the picture doesn't have to load again.
  await card(page, '会动的灯').hover();
  // The star is worked by keyboard on purpose. The card is itself a button around it, so Enter
  // must not reach the card and choose the wallpaper, which the check of the selection below
  // confirms. Moving the card must not lose the focus either.
  await tool(page, '会动的灯', '星标并置顶').focus();
  await page.keyboard.press('Enter');
  await expect(cards(page).first()).toHaveText(/会动的灯/);
  await expect(tool(page, '会动的灯', '取消星标')).toBeFocused();
  expect(await page.evaluate(() => wallpaperEngineSelection.active)).toBe(false);
  await tool(page, '会动的灯', '从列表隐藏').click();
  await expect(card(page, '会动的灯')).toHaveCount(0);
  // Hiding a card doesn't take its star away: both lists hold one id.
  expect([await stored(page, 'favorites'), await stored(page, 'hidden')]).toEqual([
    [expect.any(String)],
    [expect.any(String)],
  ]);

  await page.locator('#wallpaper-engine-grid').evaluate(grid => grid.scrollTo(0, grid.scrollHeight));
  // 250 projects less the hidden one. The scroll adds the nine that the first batch left out.
  await expect(cards(page)).toHaveCount(249);
  await expect(page.getByText('继续加载')).toHaveCount(0);
  await page.getByRole('button', { name: '恢复隐藏' }).click();
  await expect(toast(page)).toHaveText('已恢复全部隐藏壁纸');
  // The star outlived the hiding, so the card returns to the front and not to its place by name.
  await expect(cards(page).first()).toHaveText(/会动的灯/);

  // Nothing moves where nobody looks.
  const animated = card(page, '会动的灯').locator('img');
  await expect(animated).not.toHaveAttribute('src');
  await page.locator('#wallpaper-engine-grid').evaluate(grid => grid.scrollTo(0, 0));
  await expect(animated).toHaveClass('loaded');
  // Scrolled away once more, because a picture that has already loaded must be let go as well, not
  // just one that was never asked for.
  await page.locator('#wallpaper-engine-grid').evaluate(grid => grid.scrollTo(0, grid.scrollHeight));
  await expect(animated).not.toHaveAttribute('src');
  await page.locator('#wallpaper-engine-grid').evaluate(grid => grid.scrollTo(0, 0));
  await expect(animated).toHaveClass('loaded');

  // The drawer shows the project asked for last, and Escape leaves it first.
  await page.evaluate(() => {
    const host = window.desktopWindow as Record<string, any>;
    const own = host.getWallpaperEngineProjectDetails;
    const replies: (() => void)[] = [];
    // Each answer is held back until the test releases it, so the test decides in which order they
    // arrive.
    host.getWallpaperEngineProjectDetails = async (id: string) => {
      await new Promise<void>(resolve => replies.push(resolve));
      return own(id);
    };
    for (const title of ['雾中的山', '潮汐']) {
      showWallpaperEngineProjectDetails(wallpaperEngineProjects.find(project => project.title === title)!.id);
    }
    // The later question is answered first and the earlier one after it. If the drawer took
    // whatever came last, it would end up showing 雾中的山. Both questions must have reached the host
    // by now, or there would be nothing to release.
    replies.reverse().forEach(reply => reply());
  });
  const drawer = page.locator('#wallpaper-engine-details-drawer');
  await expect(drawer.getByRole('heading')).toHaveText('潮汐');
  await expect(drawer).toContainText('已读取 2 项设置 · 检测到 1 项音频控制 · 每次加载自动静音 1 项');
  await expect(drawer.getByRole('button', { name: '创意工坊详情' })).toBeDisabled();
  // A drawer that reached up under the title bar would have its close button covered, so the
  // button's top edge must not lie above the bar's bottom edge.
  const isClearOfTitleBar = await drawer.getByRole('button', { name: '关闭项目设置' }).evaluate(close => {
    const titleBar = document.getElementById('desktop-titlebar')!;
    return close.getBoundingClientRect().top >= titleBar.getBoundingClientRect().bottom;
  });
  expect(isClearOfTitleBar).toBe(true);
  await page.keyboard.press('Escape');
  await expect(drawer).toBeHidden();
  await expect(cards(page).first()).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(cards(page).first()).toBeHidden();
  // Closing the library counts as being out of view: the moving picture is let go there too.
  await expect(animated).not.toHaveAttribute('src');
});

test('folders come and go, and a host that fails never leaves the library waiting', async ({ page }) => {
  await openPlayer(page, { query: desktop });
  await page.evaluate(() => openWallpaperEngineLibrary());
  const folders = page.locator('#wallpaper-engine-manual-roots > *');
  await expect(folders).toHaveCount(1);
  // Hides the file's choose() within this test; this one answers a file dialog and doesn't pick a
  // wallpaper.
  const choose = async (button: string, files: string | string[]) => {
    // The wait starts before the click and is only awaited after it. Started later, it could miss
    // the dialog.
    const picker = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: button }).click();
    await (await picker).setFiles(files);
  };
  // A folder may bear any name, even one that reads as markup. It must appear as plain text in the
  // list, which is checked below.
  const folder = test.info().outputPath('<img src=x onerror=alert(1)>');
  mkdirSync(folder);
  copyFileSync('client/workshop/preview.gif', join(folder, 'sea.gif'));
  const description = join(folder, 'project.json');
  writeFileSync(description, JSON.stringify({ title: '自己的海', type: 'image', file: 'sea.gif', preview: 'sea.gif' }));
  await choose('导入目录', folder);
  await expect(toast(page)).toHaveText('目录已加入壁纸索引，共识别 251 个项目');
  await expect(folders.last()).toContainText('<img src=x onerror=alert(1)>');
  await page.locator('#wallpaper-engine-search').fill('自己的海');
  await card(page, '自己的海').click();
  await expect(layer(page)).toHaveClass('ready image-ready');
  await page.evaluate(() => openWallpaperEngineLibrary());
  await folders.last().getByRole('button').click();
  await expect(toast(page)).toHaveText('已移除手动导入目录，Steam 自动识别不受影响');
  await expect(folders).toHaveCount(1);
  // The search for 自己的海 is still in force, so an empty grid means that this project has gone and
  // not that the library is empty.
  await expect(cards(page)).toHaveCount(0);
  await choose('导入项目 / 场景包', [description, join(folder, 'sea.gif')]);
  await expect(toast(page)).toHaveText('Wallpaper Engine 项目已加入索引；Scene 将由本机官方引擎实时运行');
  await expect(cards(page)).toHaveText([/自己的海/]);

  const outcomes = await page.evaluate(async () => {
    const host = window.desktopWindow as Record<string, any>;
    // Twelve characters are just enough for '已识别 251 个项目 ' and leave out what follows, such as the
    // time taken, which differs from run to run.
    const outcome = () => [
      document.getElementById('toast')!.textContent,
      document.getElementById('wallpaper-engine-library-status')!.textContent!.slice(0, 12),
      wallpaperEngineProjects.length,
      wallpaperEngineLibraryBusy,
    ];
    // The toast still shows the last import. It's reset so that a canceled dialog can be seen to
    // say nothing.
    showToast('');
    host.chooseWallpaperEngineProjectFile = async () => ({ canceled: true });
    await chooseWallpaperEngineProjectFile();
    const canceled = outcome();
    host.chooseWallpaperEngineDirectory = () => Promise.reject(new Error(''));
    await chooseWallpaperEngineDirectory();
    const refused = outcome();

    // One question at a time.
    let asked = 0;
    // Counts how often the host is asked for the list, while the real function still answers.
    const { listWallpaperEngineProjects: list } = host;
    host.listWallpaperEngineProjects = (wish: object) => {
      asked++;
      return list(wish);
    };
    let answer = (_reply: object) => {};
    host.removeWallpaperEngineDirectory = () => new Promise(resolve => (answer = resolve));
    // Not awaited yet: the removal has to be under way while the refresh below is tried. That
    // refresh gives back the 251 projects already known, and asked stays 0.
    const removal = removeWallpaperEngineDirectory('x');
    const meanwhile = [(await refreshWallpaperEngineLibrary()).length, asked];
    answer({ ok: false, error: '磁盘已拔出' });
    await removal;
    const failed = outcome();

    // A reply that is no list empties the library, whereas the failures before it kept all 251
    // projects. In each case the busy mark must be off again, or no later request would get
    // through.
    host.listWallpaperEngineProjects = async () => null;
    await refreshWallpaperEngineLibrary();
    return { canceled, refused, meanwhile, failed, unlisted: outcome(), token: wallpaperEngineMediaToken };
  });
  expect(outcomes).toEqual({
    canceled: ['', '已识别 251 个项目 ', 251, false],
    refused: ['Wallpaper Engine 目录导入失败', '识别失败：导入失败', 251, false],
    meanwhile: [251, 0],
    failed: ['磁盘已拔出', '识别失败：磁盘已拔出', 251, false],
    unlisted: ['Wallpaper Engine 识别失败', '识别失败：扫描失败', 0, false],
    token: '',
  });
  await expect(page.locator('#wallpaper-engine-grid')).toContainText('没有识别到 Wallpaper Engine 项目');
  await expect(folders).toHaveCount(0);
});

test('a video plays behind the player, rests while the window is away and is back after a restart', async ({
  page,
}) => {
  await openPlayer(page, { query: desktop });
  const video = page.locator('#wallpaper-engine-video');
  await choose(page, '潮汐');
  await expect(layer(page)).toHaveClass('ready video-ready');
  await expect(row(page)).toHaveText('潮汐 · 原背景保留');
  await expect(video).toHaveJSProperty('paused', false);
  // The host used here is driven by the page itself: minimize() sends the window away, and the
  // click further down brings it back.
  await page.evaluate(() => window.desktopWindow!.minimize!());
  await expect(video).toHaveJSProperty('paused', true);
  await page.getByRole('button', { name: '沃澜声', exact: true }).click();
  await expect(video).toHaveJSProperty('paused', false);

  // Nothing is chosen after the reload, so the video can only come from the stored selection.
  await page.reload();
  await expect(layer(page)).toHaveClass('ready video-ready');
  await expect(video).toHaveJSProperty('paused', false);

  // The outgoing picture fades out first, and only the last choice loads.
  const switched = await page.evaluate(async () => {
    const image = document.getElementById('wallpaper-engine-image') as HTMLImageElement;
    const sources: string[] = [];
    // Only changes that leave a src count. Taking the attribute away also calls the observer, but
    // isn't a load.
    new MutationObserver(() => image.hasAttribute('src') && sources.push(image.src)).observe(image, {
      attributeFilter: ['src'],
    });
    const byTitle = (title: string) => wallpaperEngineProjects.find(project => project.title === title)!.id;
    activateWallpaperEngineItem(byTitle('山海之间 1'));
    activateWallpaperEngineItem(byTitle('会动的灯'));
    // Read in the same turn as the two choices, so this is the state right after them: the video
    // is still shown and marked as leaving.
    const { className } = document.getElementById('wallpaper-engine-layer')!;
    // Waiting for the picture makes the count final. If the first choice had been loaded too,
    // there would be two.
    await new Promise<void>(resolve => image.addEventListener('load', () => resolve(), { once: true }));
    return { className, loads: sources.length };
  });
  expect(switched).toEqual({ className: 'ready video-ready leaving', loads: 1 });
  await expect(layer(page)).toHaveClass('ready image-ready');
  await expect(video).toHaveJSProperty('srcObject', null);

  // A picture that moves can't be paused: it's let go and comes back.
  await page.evaluate(() => window.desktopWindow!.minimize!());
  await expect(page.locator('#wallpaper-engine-image')).not.toHaveAttribute('src');
  await page.getByRole('button', { name: '沃澜声', exact: true }).click();
  await expect(layer(page)).toHaveClass('ready image-ready');
});

test('what can’t be shown is told, and the next best thing or the user’s own background shows', async ({ page }) => {
  await openPlayer(page, { query: desktop });
  const restore = page.locator('#wallpaper-engine-restore-btn');
  await choose(page, '什么也没有');
  await expect(toast(page)).toHaveText('该项目没有可安全导入的媒体');
  // Nothing was ever shown, so there is no background to go back to.
  await expect(restore).toBeDisabled();

  await choose(page, '文件损坏，封面完好');
  await expect(toast(page)).toHaveText('动态媒体解码失败，已切换到安全预览');
  await expect(layer(page)).toHaveClass('ready image-ready');
  // The page falls back to the preview for now, but storage keeps 'media'. The next start can
  // therefore try the real file again.
  expect([await page.evaluate(() => wallpaperEngineSelection.kind), (await stored(page, 'selection')).kind]).toEqual([
    'preview',
    'media',
  ]);

  await page.evaluate(() => {
    const item = wallpaperEngineProjects.find(project => project.title === '文件损坏，封面完好')!;
    // Changes the library's own entry in place. With the file broken and no preview left, the
    // user's background is the last resort.
    item.hasPreview = false;
    activateWallpaperEngineItem(item.id);
  });
  await expect(toast(page)).toHaveText('壁纸媒体不可用，已恢复原背景');
  await expect(row(page)).toHaveText('媒体不可用 · 已显示原背景');
  await expect(page.locator('body')).not.toHaveClass(/wallpaper-engine-active/);
  // Although nothing is shown, the choice is still active and can be switched off.
  await expect(restore).toBeEnabled();

  // Without the desktop host there's no library, but the choice stays.
  await openPlayer(page);
  await expect(row(page)).toHaveText('项目离线 · 已显示原背景');
  await page.evaluate(() => openWallpaperEngineLibrary());
  await expect(status(page)).toHaveText('识别失败：仅桌面版支持本地壁纸识别');
  await page.getByRole('button', { name: '导入目录' }).click();
  await expect(toast(page)).toHaveText('当前环境不支持目录导入');

  await page.evaluate(() => deactivateWallpaperEngineBackground());
  await expect(toast(page)).toHaveText('已恢复原背景媒体，原设置没有被覆盖');
  await expect(row(page)).toHaveText('未启用 · 原背景保留');
  // Switching off clears only the active mark; which wallpaper it was stays in storage.
  expect(await stored(page, 'selection')).toMatchObject({ active: false, title: '文件损坏，封面完好' });
});
