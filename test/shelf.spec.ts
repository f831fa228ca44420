/*
 * Works the 3D shelf in a real page: a test sets the page's global state, acts through mouse,
 * wheel, keys or direct calls to the managers, and compares what they then hold with fixed
 * expectations. Where songs or covers matter, the test answers the requests itself and records
 * what was asked for, so loading is checked along with display. Clicks go to projected screen
 * positions, so answers have to be in first, then the scene has to be settled, and then a face can
 * be clicked.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

// Opens the player on its scene, signed in, with so many playlists on a shelf that is pinned open and at rest.
async function openShelf(page: Page, { playlists = 30, mode = 'side' as ShelfMode } = {}) {
  await openPlayer(page);
  await page.evaluate(
    ([playlists, mode]) => {
      // Nothing is drawn, because the tests read positions, texture versions and state, not
      // pixels. The updates still run.
      renderer.render = () => {};
      loginStatus = { loggedIn: true };
      userPlaylists = Array.from({ length: playlists }, (_, i) => ({
        id: `p${i}`,
        provider: 'qq',
        name: `歌单 ${i}`,
        cover: `https://covers.test/${i}`,
      }));
      playlistCatalogRevision++;
      shelfManager.setMode(mode);
      shelfManager.rebuild();
      if (mode === 'side') setShelfPinnedOpen(true, true, false);
    },
    [playlists, mode] as const,
  );
  await settle(page);
}

// Runs the scene's clock on until everything has come to rest.
async function settle(page: Page, frames = 260) {
  // By default 260 steps of 1/60 s, about 4.3 s of scene time, run in one synchronous loop. No
  // network answer gets in between two steps, so data the scene should show must have arrived
  // beforehand.
  await page.evaluate(frames => {
    for (let i = 0; i < frames; i++) {
      uniforms.uTime.value += 1 / 60;
      shelfManager.update(1 / 60);
      updateCamera();
    }
    camera.updateMatrixWorld();
  }, frames);
}

// Where a place on a card or row, from its lower left corner, is on screen.
function screenPlace(page: Page, kind: 'card' | 'row', index: number, u = 0.5, v = 0.5) {
  return page.evaluate(
    ([kind, index, u, v]) => {
      const faces: ShelfFace[] = kind === 'card' ? shelfManager.getCards() : shelfManager.getContentList()!.getRows();
      // Faces are looked up by the index they carry now, not by their place in the array, as a few
      // meshes serve a long list. An index without a face at the moment makes this throw.
      const { mesh } = faces.find(face => face.index === index)!;
      const { width, height } = mesh.geometry.parameters;
      mesh.updateWorldMatrix(true, false);
      camera.updateMatrixWorld();
      // The face is centred on its own origin, so u = 0.5 becomes 0, and u = 0.8 on a face 2 wide
      // becomes 0.6 to the right.
      const place = new THREE.Vector3((u - 0.5) * width, (v - 0.5) * height, 0);
      place.applyMatrix4(mesh.matrixWorld).project(camera);
      // Projected coordinates run from -1 to 1 with y upwards, while pixels count downwards from
      // the top. At 1280 by 720, a projected (0, 0.5) becomes x = 640, y = 180.
      return { x: ((place.x + 1) * innerWidth) / 2, y: ((1 - place.y) * innerHeight) / 2 };
    },
    [kind, index, u, v] as const,
  );
}

async function clickFace(page: Page, kind: 'card' | 'row', index: number, u?: number, v?: number, clickCount = 1) {
  const { x, y } = await screenPlace(page, kind, index, u, v);
  await page.mouse.click(x, y, { clickCount });
}

test('cards are leafed through with the wheel, the keys and clicks', async ({ page }) => {
  await openShelf(page);
  const center = () => page.evaluate(() => shelfRack.centerTarget);
  const { x, y } = await screenPlace(page, 'card', 0);
  await page.mouse.move(x, y);
  await page.mouse.wheel(0, 100);
  await expect.poll(center).toBe(1);
  // Thirty times the distance in one event still moves one card, from 1 to 2. The wheel call
  // doesn't wait for the page to handle the event, hence the polling.
  await page.mouse.wheel(0, 3000);
  await expect.poll(center).toBe(2);
  // So it comes with Shift held.
  await page.mouse.wheel(100, 0);
  await expect.poll(center).toBe(3);
  await page.keyboard.press(']');
  await page.keyboard.press('PageDown');
  await page.keyboard.press('[');
  expect(await center()).toBe(4);
  // The target changes ahead of the cards, which take time to glide to it, and card 5 must be at
  // rest before its place is worked out.
  await settle(page);
  await clickFace(page, 'card', 5, 0.2, 0.2);
  expect(await center()).toBe(5);
});

// Answers for the songs of playlists: `total` of them in pages of 48, each page as `change` makes it.
async function serveSongs(page: Page, total: number, change: (offset: number) => object | null = () => null) {
  // The array is handed out empty and grows with each request, so callers can poll it for later
  // pages.
  const offsets: number[] = [];
  await page.route('**/api/qq/playlist/tracks?*', route => {
    const offset = Number(new URL(route.request().url()).searchParams.get('offset'));
    offsets.push(offset);
    // With a total of 60, offset 0 gives 48 songs, nextOffset 48 and hasMore true; offset 48 gives
    // the last 12, nextOffset 60 and hasMore false.
    const count = Math.min(48, total - offset);
    const tracks = Array.from({ length: count }, (_, i) => ({
      id: offset + i + 1,
      provider: 'qq',
      name: `歌 ${offset + i}`,
    }));
    const nextOffset = offset + count;
    const body = change(offset) ?? { tracks, total, nextOffset, hasMore: nextOffset < total };
    return route.fulfill({ json: body });
  });
  return offsets;
}

async function openFirstCard(page: Page) {
  await clickFace(page, 'card', 0, 0.8, 0.2, 2); // many open things with a double click
  await page.waitForFunction(() => shelfList.tracks.length > 0 && !isLoadingContent());
  await settle(page);
}

test('a card opens into its songs; the middle row is liked, collected and queued, and any row plays', async ({
  page,
}) => {
  await serveSongs(page, 60);
  await openShelf(page);
  await page.evaluate(() => {
    const calls: string[] = ((window as any).calls = []);
    const names = ['toggleLikeDetailSong', 'collectDetailSong', 'queueDetailSongNext', 'loadPlaylistIntoQueueById'];
    for (const name of names) {
      // A song is noted by its name, while a string such as qq:p0 has none and is noted as it is.
      // The start index is looked for in the fourth argument; without one the entry ends in a
      // space, as the expected strings do.
      (window as any)[name] = async (...args: any[]) =>
        calls.push(`${name} ${args[0].name ?? args[0]} ${args[3]?.startIndex ?? ''}`);
    }
  });
  await openFirstCard(page);
  const { x, y } = await screenPlace(page, 'row', 0);
  await page.mouse.move(x, y);
  await page.mouse.wheel(0, 100);
  await page.mouse.wheel(0, 100);
  await settle(page);
  // The three places along row 2, which two wheel notches brought to the middle, hit its like,
  // collect and queue buttons in turn. On row 3, outside the middle, the first of these places
  // plays the list from that row instead.
  for (const u of [0.65, 0.715, 0.78]) await clickFace(page, 'row', 2, u);
  await clickFace(page, 'row', 3, 0.65);
  expect(await page.evaluate(() => (window as any).calls)).toEqual([
    'toggleLikeDetailSong 歌 2 ',
    'collectDetailSong 歌 2 ',
    'queueDetailSongNext 歌 2 ',
    'loadPlaylistIntoQueueById qq:p0 3',
  ]);
  expect(await page.evaluate(() => shelfManager.hasOpenContent())).toBe(false);
});

test('however long the lists, few faces are in the scene and few are painted in a frame', async ({ page }) => {
  const offsets = await serveSongs(page, 10_000);
  const covers = new Set<string>();
  await page.route('**/api/cover?url=*covers.test*', route => {
    covers.add(route.request().url());
    return route.abort();
  });
  await openShelf(page, { playlists: 500 });
  const leaf = (kind: 'card' | 'row') =>
    page.evaluate(kind => {
      const list = kind === 'card' ? shelfManager : shelfManager.getContentList()!;
      const faces = (): ShelfFace[] =>
        kind === 'card' ? shelfManager.getCards() : shelfManager.getContentList()!.getRows();
      const meshes = new Set(faces().map(({ mesh }) => mesh));
      let mostPainted = 0;
      let mostHidden = 0;
      // A hundred steps forward and a hundred back end where they began, so card 0 can be clicked
      // afterwards. The run is synchronous, so answers to requests it causes arrive after it.
      for (let frame = 0; frame < 200; frame++) {
        // A texture's version goes up when it is marked for upload, so a changed version means a
        // repaint in this frame. A texture that is new after the step has no entry in the map and
        // counts as painted too.
        const versions = new Map(faces().map(({ texture }) => [texture, texture.version]));
        list.scrollBy(frame < 100 ? 1 : -1);
        uniforms.uTime.value += 1 / 60;
        shelfManager.update(1 / 60);
        const painted = faces().filter(({ texture }) => texture.version !== versions.get(texture)).length;
        mostPainted = Math.max(mostPainted, painted);
        // What the eye is on has its face.
        const center = kind === 'card' ? shelfRack.centerSmooth : shelfList.centerSmooth;
        const near = faces().filter(({ index }) => Math.abs(index - center) < 2.5);
        mostHidden = Math.max(mostHidden, near.filter(({ mesh }) => !mesh.visible).length);
        for (const { mesh } of faces()) meshes.add(mesh);
      }
      return { meshes: meshes.size, mostPainted, mostHidden };
    }, kind);
  expect(await leaf('card')).toEqual({ meshes: 11, mostPainted: 2, mostHidden: 0 });

  await settle(page);
  await openFirstCard(page);
  await page.waitForFunction(() => shelfList.tracks.length >= 96);
  expect(await leaf('row')).toEqual({ meshes: 11, mostPainted: 2, mostHidden: 0 });
  // Only what is near is loaded: of a hundred playlists passed in a spin, those where it began and ended.
  expect(covers.size).toBeLessThan(30);
  // Pages begin at multiples of 48, so the sixth, at 240, must not be asked for; 192 is the
  // farthest start allowed.
  expect(Math.max(...offsets)).toBeLessThan(240);
});

test('a page that fails is asked for again with the next scroll, not with every frame', async ({ page }) => {
  let broken = true;
  // Offset 0 is falsy, so the first page arrives even while broken is true, and the one at 48
  // fails.
  const offsets = await serveSongs(page, 96, offset => (offset && broken ? { error: 'BUSY', tracks: [] } : null));
  await openShelf(page);
  await openFirstCard(page);
  await expect.poll(() => offsets).toEqual([0, 48]);
  // The failure has to be dealt with before the scroll, or the first request could still be under
  // way when the second is due.
  await page.waitForFunction(() => !shelfList.loadingMore);
  await page.evaluate(() => shelfManager.getContentList()!.scrollBy(20));
  await expect.poll(() => offsets).toEqual([0, 48, 48]);
  await page.waitForFunction(() => !shelfList.loadingMore);
  await settle(page);
  expect(offsets).toEqual([0, 48, 48]);
  broken = false;
  await page.evaluate(() => shelfManager.getContentList()!.scrollBy(1));
  await page.waitForFunction(() => shelfList.tracks.length === 96);
});

test('a list without songs says why, and a late answer reaches no other list', async ({ page }) => {
  let answer: object = { tracks: [] };
  let answerLate = () => {};
  const late = new Promise<void>(resolve => (answerLate = resolve));
  await openShelf(page);
  await page.route('**/api/qq/playlist/tracks?*', async route => {
    // This would match p10 as well, but just p0 and p1 are opened here. The other branch reads
    // answer when it responds, so reassigning it changes the next reply.
    const slow = route.request().url().includes('id=p1');
    if (slow) await late;
    await route.fulfill({ json: slow ? { tracks: [{ id: 1, name: 'late' }] } : answer });
  });
  const shown = () =>
    page.evaluate(() =>
      shelfManager
        .getContentList()!
        .getRows()
        .map(row => row.song.name),
    );
  await page.evaluate(() => shelfManager.openContent(0));
  await expect.poll(shown).toEqual(['歌单为空']);
  answer = { error: 'EXPIRED', tracks: [] };
  // The same list is opened for p1, whose answer is held back, and then for card 0. The function
  // returns nothing, so evaluate doesn't wait for the held request; its promise stays on window to
  // be awaited once the answer is let go.
  await page.evaluate(() => {
    const list = shelfManager.getContentList()!;
    (window as any).lateList = list.open('qq:p1', '', shelfManager.getCards()[1]);
    shelfManager.openContent(0);
  });
  await expect.poll(shown).toEqual(['歌单加载失败']);
  answerLate();
  await page.evaluate(() => (window as any).lateList);
  expect(await shown()).toEqual(['歌单加载失败']);
});

test('a list opened on the stage leaves no pin behind', async ({ page }) => {
  await serveSongs(page, 3);
  // openShelf sets a pin in side mode alone, so the pin seen below comes from openContent.
  await openShelf(page, { mode: 'stage' });
  await page.evaluate(() => shelfManager.openContent(0));
  expect(await page.evaluate(() => shelfPinnedOpen)).toBe(true);
  await page.keyboard.press('Escape');
  expect(await page.evaluate(() => [shelfPinnedOpen, fx.shelfPinnedOpen, shelfManager.hasOpenContent()])).toEqual([
    false,
    false,
    false,
  ]);
});

test('a programme of a podcast collection plays with its list as the queue', async ({ page }) => {
  const items = [1, 2, 3].map(id => ({ id, type: 'podcast', programId: id, name: `节目 ${id}` }));
  await page.route('**/api/podcast/my/items?*', route => route.fulfill({ json: { items } }));
  await openShelf(page);
  const queued = await page.evaluate(async () => {
    (window as any).playQueueAt = async () => true;
    fx.shelfShowPodcasts = true;
    userPlaylists = [];
    myPodcastCollections = [{ key: 'liked', title: '喜欢的声音' }];
    playlistCatalogRevision++;
    shelfManager.rebuild();
    shelfManager.openContent(0);
    const list = shelfManager.getContentList()!;
    await until(() => list.getRows().length === 3);
    list.playRow(list.getRows()[1]);
    return { names: playQueue.map(({ name }) => name), currentIdx };
  });
  expect(queued).toEqual({ names: ['节目 1', '节目 2', '节目 3'], currentIdx: 1 });
});

test('the shelf shows what there is: playlists by pane, else the queue', async ({ page }) => {
  await openShelf(page);
  const read = (change: string) =>
    page.evaluate(change => {
      // The text runs in the global scope, so the strings below can assign the page's own
      // variables by name.
      new Function(change)();
      playlistCatalogRevision++;
      shelfManager.rebuild();
      return shelfManager.getCards().map(({ item }) => [item.playlistId ?? item.queueIndex, item.tag, item.sub]);
    }, change);
  const playlists = `userPlaylists = [
    { id: 7, provider: 'netease', trackCount: 32, playCount: 12000 },
    { id: 'a', provider: 'spotify', subscribed: true },
    { id: 'spotify:b', provider: 'spotify', subscribed: true, shelfPane: 'mine' },
    { id: 'c', provider: 'qishui' },
  ]`;
  // spotify:b is subscribed, yet its shelfPane puts it among the user's own lists, and its prefix
  // isn't doubled. The bare a and c gain a prefix, while 7 stays as it is. 12000 plays are shown
  // in units of ten thousand, as 1.2.
  expect(await read(playlists)).toEqual(
    [
      [7, '我的歌单', 'NE · 32 首 · 播放 1.2万'],
      ['spotify:b', '我的歌单', 'SP · 0 首 · 播放 0'],
      ['qishui:c', '汽水歌单', 'QS · 0 首 · 播放 0'],
      ['spotify:a', '收藏歌单', 'SP · 0 首 · 播放 0'],
    ].map(([id, ...rest]) => [String(id), ...rest]),
  );
  expect((await read('fx.shelfMergeCollections = false')).length).toBe(3);
  const queue = `userPlaylists = []; myPodcastCollections = [];
    playQueue = [{ name: 'a' }, { name: 'b', artist: 'B' }]; currentIdx = 1`;
  // These cards have no playlistId, so the first value is the queue index. Index 0 is labelled
  // from one as #1, and index 1 equals currentIdx, so it is marked as playing.
  expect(await read(queue)).toEqual([
    [0, '#1', '未知歌手'],
    [1, '正在播放', 'B'],
  ]);
});

test('resting at the edge brings the hidden shelf out, and a track that starts sends it away', async ({ page }) => {
  await openShelf(page);
  await page.evaluate(() => setShelfPinnedOpen(false, true, false));
  const visibility = () => page.evaluate(() => shelfVisibility);
  await page.mouse.move(600, 300);
  await settle(page);
  expect(await visibility()).toBe(0);
  await page.mouse.move(1200, 360);
  await expect.poll(visibility).toBeGreaterThan(0.5);
  await settle(page);
  // Its buttons want the shelf pinned first.
  await clickFace(page, 'card', 0, 0.6, 0.25);
  await expect(page.locator('#toast')).toHaveText(/右键/);
  // The mouse still rests where it clicked the card, and the shelf must go all the same, within 30
  // frames or half a second.
  await page.evaluate(() => suppressShelfPreviewForPlaybackSwitch());
  await settle(page, 30);
  expect(await visibility()).toBe(0);
});

test('a cover is loaded once for all who ask, and one that fails leaves a sleeve', async ({ page }) => {
  const asked: string[] = [];
  await page.route('**/api/cover?*', route => {
    asked.push(new URL(route.request().url()).searchParams.get('url')!);
    return route.abort();
  });
  await openPlayer(page);
  const got = await page.evaluate(async () => {
    const url = 'https://covers.test/a.jpg';
    const ask = (address: string) => new Promise(resolve => requestPlaylistCover(address, resolve));
    // Promise.all waits for each asker to be called back, so a caller forgotten in favour of the
    // shared request would hang the test.
    const answers = await Promise.all([ask(url), ask(url), ask('ftp://covers.test/b'), ask('')]);
    return { answers, failed: playlistCoverCache[url].failed };
  });
  expect(got).toEqual({ answers: [null, null, null, null], failed: true });
  expect(asked.filter(url => url.includes('covers.test'))).toEqual(['https://covers.test/a.jpg']);
});
