/*
 * Checks the playlist panel in a real browser page, from keyboard focus, dragging and scrolling
 * down to which rows of a long list are drawn. The usual path is to open the panel on a prepared
 * queue and catalogue, act through Playwright, then read either the screen or the player's own
 * globals inside the page. openPanel leaves the page's clock paused, so timers and frames run only
 * when a test moves time by runFor or lets it go with resume. Backend calls end in routes; one
 * added after opening takes precedence over the catch-all, which is why tests register theirs
 * later.
 */
import { expect, test, type Locator, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';
import { serveStreams, song } from './streams';

// High enough for a few rows below the panel's head.
test.use({ viewport: { width: 800, height: 760 } });

const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });
/**
 * The ids count up as strings, so songs(3, 5) holds '5', '6' and '7'. In a fresh queue a song's id
 * equals its index, which lets the drag tests read a new order straight from the ids.
 */
const songs = (count: number, from = 0) => Array.from({ length: count }, (_, i) => song(`${from + i}`));

// Opens the panel on a tab. Time stands still; a test that waits for the backend lets it run.
async function openPanel(page: Page, tab: 'queue' | 'playlists', queue: Song[], playlists: PlaylistRecord[] = []) {
  // Whatever no later route takes is answered with an empty object. It has to be in place before
  // openPlayer, because the start already waits for the login status.
  await page.route('**/api/**', route => route.fulfill(json({})));
  await openPlayer(page, { held: true });
  await page.evaluate(
    ([tab, queue, playlists]) => {
      loginStatus = { loggedIn: true };
      playQueue = queue;
      // An empty queue has no current song, hence -1; otherwise the first song is current without
      // having been played.
      currentIdx = queue.length ? 0 : -1;
      userPlaylists = playlists;
      playlistCatalogRevision++;
      switchPlaylistTab(tab, { animate: false, refresh: false });
      // The panel then stands at its final place as soon as it's opened, so boxes measured
      // afterwards hold.
      document.getElementById('playlist-panel')!.style.transition = 'none';
      applyPlaylistPanelPinState();
      togglePlaylistPanel(true);
      renderUserPlaylistsList();
    },
    [tab, queue, playlists] as const,
  );
  // It draws its list once the page has a moment; then the rows come in and it scrolls to the current song.
  await page.clock.runFor(2000);
  // runFor moves timers and frames, but CSS animations run on the browser's own time. Without this
  // wait, rows could still be on their way when a test measures or presses them.
  await atRest(page);
}

// Unlike hover(), moves once, whatever that does to the element.
async function moveTo(page: Page, target: Locator) {
  // Aims at the middle: a box at x 10 with a width of 40 is met at 30. The element has to be
  // visible, since boundingBox gives null for a hidden one and the destructuring throws.
  const { x, y, width, height } = (await target.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  // With the clock held, the page's timers and frames after the move need these 50 ms to run.
  await page.clock.runFor(50);
}

/**
 * Expects the button or the finger to be down already. 700 ms of page time make the press a long
 * one, and the class shows that the drag has begun before the test moves on.
 */
async function dragStart(page: Page) {
  await page.clock.runFor(700);
  await expect(page.locator('.panel-reordering')).toHaveCount(1);
}

/**
 * Gives the ids of the first songs as one string. Starting from '0 1 2 3 4', a result of '1 2 0 3
 * 4' means that the first song now stands at index 2.
 */
const order = (page: Page, count = 5) =>
  page.evaluate(
    count =>
      playQueue
        .slice(0, count)
        .map(item => item.id)
        .join(' '),
    count,
  );

test('a list that changes under the keyboard keeps its focus', async ({ page }) => {
  await openPanel(page, 'playlists', [], [{ id: 7, provider: 'netease', name: '夜航', trackCount: 3 }]);
  await serveStreams(page);
  await page.route('**/api/playlist/tracks*', route => route.fulfill(json({ tracks: songs(3), total: 3 })));
  // The keys follow each other with no page time between them; the second that runs afterwards
  // covers the redraw they cause.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
    await page.clock.runFor(1000);
  };
  await page.locator('#pl-pane .queue-toolbar button').focus();
  await press('ArrowDown', 'Enter');
  await expect(page.locator('.pl-card.expanded')).toBeFocused();
  await expect(page.locator('.pl-detail-row')).toHaveCount(3);
  // Checked a second time on purpose: the rows have arrived since the first check, and a redraw
  // that replaced the card would have dropped its focus.
  await expect(page.locator('.pl-card.expanded')).toBeFocused();

  // Playing it leads to the queue.
  await press('ArrowDown', 'ArrowDown', 'Enter');
  // The focused row went away with the playlists, so focus moves to the tab of the list that took
  // their place.
  await expect(page.locator('#tab-queue')).toBeFocused();
  // A locator is looked up anew at each use, so this means whichever row stands second at that
  // moment, also after the list has been redrawn.
  const row = page.locator('#queue-list .queue-item').nth(1);
  await row.focus();
  await press('Enter');
  await expect(row).toHaveClass(/now/);
  await expect(row).toBeFocused();
  // Searched within the second row. Once that song is removed, the same locator finds the button
  // of the song that moved up, which is where the focus must be for removing several in a row.
  const remove = row.getByRole('button', { name: '移除' });
  await remove.focus();
  await press('Enter');
  await expect(page.locator('#queue-list .queue-item')).toHaveCount(2);
  await expect(remove).toBeFocused();

  // What the mouse has pressed leaves Space with playback.
  await row.click();
  // The click has made the second row current. After nextTrack has moved on to the other song, one
  // more Space would make this row current again if the key still went to the row; that it isn't
  // current shows that Space didn't act on it.
  await press('Space', 'Space');
  await page.evaluate(() => nextTrack());
  await press('Space');
  await expect(row).not.toHaveClass(/now/);
});

// Calls the window calculation directly with made-up measures, so the numbers don't depend on
// layout. start and end bound the drawn rows, end excluded; top and bottom are the pixels that
// replace the rows left out.
test('the window holds the rows on view, whatever the list is and however it scrolls', async ({ page }) => {
  await openPlayer(page);
  const windows = await page.evaluate(() => {
    // Supplies the three measures that the cases vary: the element's top edge, its visible height
    // and its scroll position.
    const at = (top: number, clientHeight = 0, scrollTop = 0) =>
      ({ clientHeight, scrollTop, getBoundingClientRect: () => ({ top }) }) as unknown as Element;
    // With no songs there are neither rows nor space around them, even though the last case passes
    // index 3.
    const none = { start: 0, end: 0, top: 0, bottom: 0 };
    // Rows are 62 px apart. In the first case the list has moved up 3100 px, so row 50 is on top
    // and ten rows fit into 620 px; eight more on either side give 42 to 68, with 42 × 62 = 2604
    // px above and 932 × 62 = 57784 below. Given index 100, the 26 rows lie around it, from 87.
    // Near the end of 30 songs they shift up to 4 to 30. A height of 0 still yields 25 rows. The
    // case with true goes by scrollTop: 3000 / 62 is row 48, so it starts at 40.
    return [
      [
        queuePanelVirtualWindow(at(-3100), at(0, 620), 1000, false, -1),
        { start: 42, end: 68, top: 2604, bottom: 57784 },
      ],
      [queuePanelVirtualWindow(at(0), at(0, 620), 1000, false, 100), { start: 87, end: 113, top: 5394, bottom: 54994 }],
      [queuePanelVirtualWindow(at(-1240), at(0, 620), 30, false, 30), { start: 4, end: 30, top: 248, bottom: 0 }],
      [queuePanelVirtualWindow(at(0), at(0, 620), 20, false, -1), { start: 0, end: 20, top: 0, bottom: 0 }],
      [queuePanelVirtualWindow(at(0), at(0), 1000, false, -1), { start: 0, end: 25, top: 0, bottom: 60450 }],
      [
        queuePanelVirtualWindow(at(0), at(0, 620, 3000), 500, true, -1),
        { start: 40, end: 66, top: 2480, bottom: 26908 },
      ],
      [queuePanelVirtualWindow(at(0), at(0, 620), 0, false, 3), none],
    ];
  });
  for (const [drawn, expected] of windows) expect(drawn).toEqual(expected);
});

test('a queue of 400 songs scrolls without gaps, and rows on view keep their elements', async ({ page }) => {
  await openPanel(page, 'queue', songs(400));
  // Redraws after a scroll wait for frames, which have to come by themselves here.
  await page.clock.resume();
  await page.evaluate(() => {
    const panel = document.getElementById('playlist-panel')!;
    const list = document.getElementById('queue-list')!;
    // Finds the row that is really painted near the panel's lower edge, by position and not by
    // index. Two points 10 px apart are tried, and the first that lies on a row counts.
    const rowAt = () => {
      const { left, bottom } = panel.getBoundingClientRect();
      const hits = [40, 50].map(up => document.elementFromPoint(left + 150, bottom - up)); // one may hit a gap
      return hits.map(hit => hit?.closest<HTMLElement>('.queue-item')).find(Boolean);
    };
    // Taken before any scrolling. The space around the drawn rows must make up for those left out,
    // or the height would change and the scrollbar would jump.
    const height = list.scrollHeight;
    let before: Element | null | undefined;
    // Remembers the row on view just before the jump, so that look can tell whether that very
    // element is still in the document.
    const scrollTo = (top: number) => {
      before = rowAt();
      panel.scrollTop = top;
    };
    // A row's place in the list, less 4 px, must be its index times 62: row 10 starts at 624 px.
    // Fewer than 30 rows in the document show that the other songs aren't drawn.
    const look = () => {
      const row = rowAt();
      const place = row && Math.round(row.getBoundingClientRect().top - list.getBoundingClientRect().top) - 4;
      return {
        inPlace: place === Number(row?.dataset.queueIndex) * 62,
        fewRows: list.querySelectorAll('.queue-item').length < 30,
        sameHeight: list.scrollHeight === height,
        kept: before!.isConnected,
      };
    };
    // Functions declared within one evaluate are gone for the next unless they hang on window.
    // This takes the place of the browser's own scrollTo.
    Object.assign(window, { scrollTo, look });
  });
  // Steps of 62 px move by a single row, so the row seen before stays and must keep its element.
  // The other jumps pass hundreds of rows; 1e6 is clipped to the end of the list, and 0 comes last
  // so that it is a long way back, not a step from the start.
  for (const top of [62, 124, 5000, 20000, 1e6, 0]) {
    await page.evaluate(top => window.scrollTo(top as any), top);
    const kept = top > 0 && top <= 124;
    // Polls because the redraw follows the scroll some frames later.
    await expect.poll(() => page.evaluate('look()')).toEqual({ inPlace: true, fewRows: true, sameHeight: true, kept });
  }
});

test('the queue tab comes up at the current song, however far down it is', async ({ page }) => {
  await openPanel(page, 'playlists', songs(400));
  // Changed while the playlists are showing, so the queue learns of it only when its tab opens.
  // Row 300 lies 300 × 62 = 18600 px down, far outside the 760 px viewport.
  await page.evaluate(() => (currentIdx = 300));
  await page.locator('#tab-queue').click();
  await page.clock.runFor(1000);
  await expect(page.locator('.queue-item.now')).toBeInViewport();
  // Shuffling gives the songs other places; the current one must be on view again wherever it has
  // landed.
  await page.evaluate(() => shuffleQueue());
  await page.clock.runFor(1000);
  await expect(page.locator('.queue-item.now')).toBeInViewport();
});

test('a song played from far down a playlist is on view in the queue that takes its place', async ({ page }) => {
  await openPanel(page, 'playlists', [], [{ id: 'long', name: 'Long', trackCount: 400 }]);
  await serveStreams(page);
  await page.clock.resume();
  await page.route('**/playlist/tracks?*', route => route.fulfill(json({ tracks: songs(400), total: 400 })));
  await page.locator('.pl-card').click();
  // The wheel acts on what lies under the pointer, so the pointer has to be over the list first.
  await page.locator('.pl-detail-row').first().hover();
  // Rows of an open playlist are 56 px apart, so this scrolls 16800 px, to about row 300.
  await page.mouse.wheel(0, 300 * 56);
  await page.locator('[data-pl-detail-row="300"]').click();
  await expect(page.locator('.queue-item.now')).toBeInViewport();
});

test('names from outside are text in every list', async ({ page }) => {
  // Holds a tag for lists that put names between tags, and a quote that would end an attribute for
  // those that put them inside one. The cover below tries the same with an image's address.
  const name = `<img src=x onerror="window.hit=1">" onclick="x`;
  const cover = `x" onerror="window.hit=1`;
  await openPanel(page, 'queue', [{ id: 1, name, artist: name, cover }], [{ id: name, name, cover, creator: name }]);
  await expect(page.locator('.queue-item .qi-name')).toHaveText(name);
  await expect(page.locator('.queue-artist-link')).toHaveText(name);
  await page.evaluate(() => switchPlaylistTab('playlists'));
  await expect(page.locator('#pl-list .pl-name')).toContainText(name);
  // The id must come back from the attribute character for character, quotes and brackets
  // included.
  await expect(page.locator('#pl-list .pl-card')).toHaveAttribute('data-playlist-id', name);
  // Had a name or a cover been read as markup, the failing image would have set this property.
  expect(await page.evaluate(() => 'hit' in window)).toBe(false);
});

test('a long press drags a song, and only the click that ends the drag is ignored', async ({ page }) => {
  await openPanel(page, 'queue', songs(20));
  // The array stays in the page, and the handle reads it again later. As playQueueAt only notes
  // the index and returns true, currentIdx changes through the drag alone.
  const played = await page.evaluateHandle(() => {
    const played: number[] = [];
    window.playQueueAt = async idx => !!played.push(idx);
    return played;
  });
  const row = (i: number) => page.locator(`.queue-item[data-queue-index="${i}"] .qi-name`);
  // Leaves the button down; the test decides when to release it.
  const press = async (i: number) => {
    await row(i).hover();
    await page.mouse.down();
  };
  await press(1);
  await page.mouse.up();
  expect(await played.jsonValue()).toEqual([1]);

  await press(0);
  await dragStart(page);
  await moveTo(page, row(2));
  // The dragged row takes its new index while the button is still down, not just on release.
  await expect(page.locator('.is-reordering')).toHaveAttribute('data-queue-index', '2');
  await page.mouse.up();
  expect(await order(page)).toBe('1 2 0 3 4');
  // Song 0 is the current one and went to index 2, so currentIdx must follow it there.
  expect(await page.evaluate(() => currentIdx)).toBe(2);
  // The release ends in a click on the row, which must not play it. After another 700 ms, clicks
  // count again: row 3 is played.
  expect(await played.jsonValue()).toEqual([1]);
  await page.clock.runFor(700);
  await row(3).click();
  expect(await played.jsonValue()).toEqual([1, 3]);

  // A press that moves on before it's long, and a press on a row's button, pick nothing up.
  const { x, y } = (await row(1).boundingBox())!;
  await press(0);
  // Moves at once, without moveTo and its 50 ms, so no page time passes between the press and the
  // move. The 700 ms that follow then mustn't start a drag.
  await page.mouse.move(x, y);
  await page.clock.runFor(700);
  await moveTo(page, row(2));
  await page.mouse.up();
  await row(1).hover();
  await page.locator('.queue-item[data-queue-index="1"] .queue-next').hover();
  await page.mouse.down();
  await page.clock.runFor(700);
  await expect(page.locator('.panel-reordering')).toHaveCount(0);
  // Released away from the button, the press doesn't become a click on it, so the order can be
  // compared with the one before.
  await page.mouse.move(10, 10);
  await page.mouse.up();
  expect(await order(page)).toBe('1 2 0 3 4');
});

test.describe('with a finger', () => {
  test.use({ hasTouch: true });

  test('a long press drags a song, and a swipe scrolls', async ({ page }) => {
    await openPanel(page, 'queue', songs(40));
    // Playwright's touchscreen can only tap, so a held and moving finger goes through the DevTools
    // protocol, which exists in Chromium alone.
    const cdp = await page.context().newCDPSession(page);
    // Measured once: later touches start at the same point of the screen, whichever song lies
    // there by then.
    const box = (await page.locator('.queue-item[data-queue-index="1"] .qi-name').boundingBox())!;
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', dy = 0) => {
      // The protocol wants the list of points empty when the last finger lifts.
      const touchPoints = type === 'touchEnd' ? [] : [{ x: box.x + 5, y: box.y + 5 + dy }];
      return cdp.send('Input.dispatchTouchEvent', { type, touchPoints });
    };
    await touch('touchStart');
    await dragStart(page);
    // 124 px are two rows of 62, so song 1 ends behind song 3. The 34 ms after each step leave
    // room for about two frames, as a real finger would.
    for (const dy of [20, 40, 62, 90, 124]) {
      await touch('touchMove', dy);
      await page.clock.runFor(34);
    }
    await touch('touchEnd');
    expect(await order(page)).toBe('0 2 3 1 4');
    // While a song is being dragged, the same finger must not scroll the panel.
    expect(await page.evaluate(() => document.getElementById('playlist-panel')!.scrollTop)).toBe(0);

    await touch('touchStart');
    // No page time passes between these moves, so the press can't become a long one. The finger
    // goes up 80 px and the list follows it.
    for (const dy of [-20, -50, -80]) await touch('touchMove', dy);
    await touch('touchEnd');
    await expect
      .poll(() => page.evaluate(() => document.getElementById('playlist-panel')!.scrollTop))
      .toBeGreaterThan(20);
    expect(await order(page)).toBe('0 2 3 1 4');
  });
});

test('wheel notches add up, and the end of the list lets the page have them', async ({ page }) => {
  await openPanel(page, 'queue', songs(40));
  await page.clock.resume();
  const [first, both, atTop, atEnd, zoom] = await page.evaluate(async () => {
    const panel = document.getElementById('playlist-panel')!;
    // Tells whether the panel took the notch: dispatchEvent returns false once a listener has
    // called preventDefault, which works only on a cancelable event. deltaMode 1 counts in lines,
    // not pixels.
    const wheel = (deltaY: number, more = {}) =>
      !panel.dispatchEvent(new WheelEvent('wheel', { deltaY, deltaMode: 1, cancelable: true, ...more }));
    // Lets a frame pass before it looks, as the tween may only start then, and one more after the
    // tween has ended.
    const rest = async () => {
      do await new Promise(requestAnimationFrame);
      while (gsap.isTweening(panel));
      await new Promise(requestAnimationFrame);
    };
    await rest();
    // Has to come before the notches below, while the panel is still at the top and can't go
    // further up.
    const atTop = wheel(-3);
    const first = wheel(3);
    // Comes while the first notch is still being scrolled. Both must count: two times 3 lines make
    // 108 px, or 18 px a line.
    wheel(3);
    await rest();
    const both = panel.scrollTop;
    // A wheel with Ctrl is the browser's zoom, so the panel leaves it alone.
    const zoom = wheel(3, { ctrlKey: true });
    panel.scrollTop = 1e6;
    await rest();
    // The last wheel runs here, with the panel at its end: nothing is left to scroll, so the event
    // must go on to the page.
    return [first, both, atTop, wheel(3), zoom];
  });
  expect({ first, both, atTop, atEnd, zoom }).toEqual({
    first: true,
    both: 108,
    atTop: false,
    atEnd: false,
    zoom: false,
  });
});

test('an empty queue gives way to the playlists once, unless its tab was asked for', async ({ page }) => {
  await openPlayer(page);
  const tabs = await page.evaluate(async () => {
    const panel = document.getElementById('playlist-panel')!;
    // Starts from the queue tab with the panel closed, sets the mark that keeps the tab, opens the
    // panel and reports the tab shown once a task scheduled after the opening has run.
    const openWith = async (preserve: string) => {
      switchPlaylistTab('queue', { animate: false });
      togglePlaylistPanel(false);
      panel.dataset.preserveTabOnOpen = preserve;
      togglePlaylistPanel(true);
      await new Promise<void>(resolve => scheduleUiWarmTask(resolve, 180));
      return queueViewTab;
    };
    // The elements are evaluated in order: with the mark the empty queue stays, without it the
    // playlists come up. The stored preference is read last and must still be 'queue', as giving
    // way isn't the user's choice.
    return [await openWith('1'), await openWith(''), readPlaylistPanelTabPreference()];
  });
  expect(tabs).toEqual(['queue', 'playlists', 'queue']);
});

test('playlists stand in groups of measured height, in the order the user gave them', async ({ page }) => {
  const playlists: PlaylistRecord[] = [
    { id: 1, name: 'One', provider: 'netease' },
    { id: 2, name: 'Q', provider: 'qq' },
    { id: 9, name: 'Nine' },
    { id: 4, name: 'Liked', provider: 'netease', specialType: 5 },
    { id: 5, name: 'R', provider: 'qq' },
  ];
  await openPanel(page, 'playlists', [], playlists);
  const names = () => page.locator('#pl-list .pl-name').allTextContents();
  // The text of each card is the name followed by the service's badge, so 'QQQ' is the playlist Q
  // with the badge QQ. The liked songs come first, and Nine, which names no provider, stands with
  // NetEase.
  expect(await names()).toEqual(['LikedNE', 'OneNE', 'NineNE', 'QQQ', 'RQQ']);
  // A group's label takes 31 px and a card 69: the first card starts at 31, the next at 100, the
  // second label at 238. The last number, 407, is where the list ends, so it has no element to
  // compare with.
  const offsets = [0, 31, 100, 169, 238, 269, 338, 407];
  expect(await page.evaluate(() => playlistPanelVirtualCache.offsets)).toEqual(offsets);
  const places = () =>
    page.evaluate(() => {
      const rows = [...document.querySelectorAll('#pl-list > :is(.pl-section-label, .pl-card)')];
      const tops = rows.map(row => row.getBoundingClientRect().top);
      return tops.map(top => Math.round(top - tops[0]));
    });
  await expect.poll(places).toEqual(offsets.slice(0, -1)); // once the cards have come in

  // One changes places with Nine, but neither with the liked songs nor with another service's playlists.
  const card = (name: string) => page.locator('#pl-list .pl-name', { hasText: name });
  await card('One').hover();
  await page.mouse.down();
  await dragStart(page);
  // Only passing over Nine changes the order; Liked and R are passed first to show that they don't
  // give way.
  for (const name of ['Liked', 'R', 'Nine']) await moveTo(page, card(name));
  await page.mouse.up();
  expect(await names()).toEqual(['LikedNE', 'NineNE', 'OneNE', 'QQQ', 'RQQ']);

  const kept = await page.evaluate(() => {
    // There are five playlists, so a target of 99 still moves the fourth, index 5 names none, and
    // 2 to 2 changes nothing.
    const moves = [moveUserPlaylistIndex(3, 99), moveUserPlaylistIndex(5, 0), moveUserPlaylistIndex(2, 2)];
    const keys = readPlaylistReorderKeys();
    // Reversed and with an unknown playlist in front, the list must get back its stored order; the
    // newcomer goes to the end and, lacking a provider, has a key that begins with netease.
    userPlaylists = [{ id: 7 }, ...userPlaylists.toReversed()];
    applyUserPlaylistOrder();
    return { moves, keys, applied: userPlaylists.map(playlistReorderKey) };
  });
  expect(kept.moves).toEqual([true, false, false]);
  expect(kept.keys).toHaveLength(5);
  expect(kept.applied).toEqual([...kept.keys, 'netease:7']);
});

test('an open playlist loads ahead page by page and scrolls with the panel', async ({ page }) => {
  await openPanel(page, 'playlists', [], [{ id: 'a:b', name: 'Long', provider: 'spotify', trackCount: 130 }]);
  await page.clock.resume();
  const asked: string[] = [];
  await page.route('**/playlist/tracks?*', route => {
    const url = new URL(route.request().url());
    asked.push(url.pathname + decodeURIComponent(url.search));
    // Pages overlap by one song: offset 48 brings songs 47 to 94, and offset 96 brings 95 to 128.
    const offset = Number(url.searchParams.get('offset'));
    // Each page begins with the last song of the one before.
    const tracks = songs(Math.min(48, 130 - offset), Math.max(0, offset - 1));
    return route.fulfill(json({ tracks, total: 130, hasMore: offset + 48 < 130 }));
  });
  await page.locator('.pl-card').dblclick(); // as many open things
  // Two pages of 48 share song 47, which counts once, hence 95.
  await expect(page.locator('.pl-detail-count')).toHaveText('95/130');
  // Gives a third request time to be made; it must not come before the panel is scrolled.
  await page.clock.runFor(2000);
  const path = '/api/spotify/playlist/tracks?id=a:b&limit=48&offset=';
  expect(asked).toEqual([`${path}0`, `${path}48`]);

  await page.evaluate(() => void (document.getElementById('playlist-panel')!.scrollTop = 1e6));
  // The three pages hold songs 0 to 128, so 129 differ although the backend speaks of 130. Loading
  // has to end here and not go on asking for the missing one.
  await expect(page.locator('.pl-detail-progress')).toHaveText('已加载全部 129 首');
  const heights = await page.evaluate(() => {
    const [row, next] = [...document.querySelectorAll('.pl-detail-row')].map(row => row.getBoundingClientRect().top);
    const detail = document.querySelector<HTMLElement>('.pl-inline-detail')!;
    // No difference between the two heights means that the detail doesn't scroll by itself; the
    // panel moves it.
    return { step: next - row, left: detail.offsetHeight - detail.scrollHeight };
  });
  expect(heights).toEqual({ step: 56, left: 0 });

  // Needed again, as the first scroll went to the end of a shorter list.
  await page.evaluate(() => void (document.getElementById('playlist-panel')!.scrollTop = 1e6));
  await expect(page.locator('[data-pl-detail-row="128"]')).toBeVisible();
  // It says what signing in is for.
  await expect(page.locator('#pl-pane .queue-toolbar > span')).toBeHidden();
  const loaded = await page.evaluate(() => {
    const calls: unknown[] = [];
    // Notes what would be loaded. The id carries its service in front and has a colon of its own,
    // so only the first colon may separate them.
    window.loadPlaylistIntoQueueById = (id, _, title, opts) => calls.push([id, title, opts!.startIndex]) as never;
    document.querySelector<HTMLElement>('[data-pl-detail-row="128"] .pl-detail-row-title')!.click();
    return calls;
  });
  expect(loaded).toEqual([['spotify:a:b', 'Long', 128]]);
});

test('a late or failed reply touches only the playlist that it was for', async ({ page }) => {
  const collected = { provider: 'netease', subscribed: true };
  const playlists = ['slow', 'broken', 'fine'].map(id => ({ id, name: id, ...collected }));
  await openPanel(page, 'playlists', [], playlists);
  await page.route('**/api/user/playlists?*', route => route.fulfill(json({ playlists })));
  let answerLate = () => {};
  // Holds the reply back until the test calls answerLate, by which time another playlist is open.
  const late = new Promise<void>(resolve => (answerLate = resolve));
  await page.route('**/playlist/tracks?*', async route => {
    const id = new URL(route.request().url()).searchParams.get('id');
    if (id === 'slow') await late;
    const reply = id === 'broken' ? { error: 'DOWN' } : { tracks: [song(id!)] };
    await route.fulfill(json(reply)).catch(() => {}); // the page may have given up
  });
  let answer = () => {};
  const uncollected = new Promise<void>(resolve => (answer = resolve));
  await page.route('**/playlist/subscribe', async route => {
    await uncollected;
    await route.fulfill(json({ success: true }));
  });
  const open = (name: string) => page.locator('.pl-card', { hasText: name }).click();
  const list = page.locator('.pl-detail-list');
  await open('slow');
  await open('broken');
  await expect(list).toHaveText('歌单详情加载失败，请稍后重试');
  answerLate();
  await page.clock.runFor(500);
  // The reply for the first playlist has come by now and must not replace the message of the
  // second.
  await expect(list).toHaveText('歌单详情加载失败，请稍后重试');

  // Uncollects 'broken', whose answer waits while 'fine' is opened; on arrival it must not close
  // the playlist now open.
  await page.getByText('取消收藏', { exact: true }).click();
  await open('fine');
  await expect(list).toContainText('Song fine');
  answer();
  await expect(page.locator('#toast')).toHaveText('已取消收藏歌单');
  await expect(list).toContainText('Song fine');

  // Now the open playlist itself is uncollected. The promise has been resolved before, so the
  // answer comes at once and its songs go away.
  await page.getByText('取消收藏', { exact: true }).click();
  await expect(list).toHaveCount(0);
});

test('the mini queue counts what is still to come, and a failed page can be asked for again', async ({ page }) => {
  await openPanel(page, 'queue', songs(96));
  await page.clock.resume();
  await page.evaluate(() => {
    togglePlaylistPanel(false);
    // Puts the queue into the middle of a failed load: 96 songs are here and 300 expected.
    // queueRef ties this state to the present queue.
    Object.assign(queueHydrationState, { queueRef: playQueue, active: true, total: 300, error: 'FAILED' });
    setMiniQueueOpen(true);
  });
  await expect(page.locator('#mini-queue-count')).toHaveText('96/300 首 · 正在播放 1');
  await page.evaluate(() => void (document.getElementById('mini-queue-list')!.scrollTop = 1e6));
  const progress = page.locator('#mini-queue-list .queue-hydration-status');
  await expect(progress).toHaveText(/后续歌曲载入中断 · 已准备 96\/300\s*重试/);
  // With all pages here, songs removed since aren't still to come.
  await page.evaluate(() => {
    Object.assign(queueHydrationState, { active: false, error: '' });
    renderMiniQueuePanel();
  });
  await expect(progress).toHaveCount(0);
  await page.evaluate(() => document.body.click());
  await expect(page.locator('#mini-queue-popover.show')).toHaveCount(0);
});
