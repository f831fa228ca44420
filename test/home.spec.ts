/*
 * Tests the home screen in the real page: when it shows and how it's dismissed, what its tiles and
 * cards play or open, and how it copes with failing, late or silent replies. Many tests either use
 * the local backend through `openHome`, or answer API calls with an empty object through
 * `openQuietHome` and then set page globals such as `playQueue`, `loginStatus` and
 * `homeDiscoverState` directly. With the quiet one nothing is really played: a press leaves its
 * queue and song on the body, where `played` reads them.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { song, tone } from './streams';

test.use({ viewport: { width: 1280, height: 720 } });

const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });

// Opens the player past its splash, with the local backend's account and songs.
async function openHome(page: Page, storage: Record<string, string> = {}) {
  await openPlayer(page, { storage, at: 'home', account: true });
  // The songs come after the page is up. Without this wait a test could read an empty list.
  await expect.poll(() => page.evaluate(() => homeDiscoverState.songs.length)).toBeGreaterThan(9);
}

// The same with nobody signed in and nothing in the backend. Playing only notes the queue and the song.
async function openQuietHome(page: Page) {
  // Set before the page opens, so that the requests of the start get `{}` too. A route added later
  // by a test is tried first, which lets it answer one path itself.
  await page.route('**/api/**', route => route.fulfill(json({})));
  await openPlayer(page, { at: 'home' });
  await page.evaluate(() => {
    // Leaves for instance `Song 0,Song 1 > Song 1`: the names joined by commas, then the one at
    // `idx`.
    window.playQueueAt = async idx => {
      document.body.dataset.played = `${playQueue.map(({ name }) => name)} > ${playQueue[idx]?.name}`;
      return true;
    };
  });
}

/**
 * Read in one go, so that the four values belong to the same moment when a poll compares them.
 */
const now = (page: Page) =>
  page.evaluate(() => ({
    home: emptyHomeActive,
    playing,
    queue: playQueue.length,
    name: playQueue[currentIdx]?.name,
  }));

const played = (page: Page) => page.locator('body').getAttribute('data-played');

test('each thing on the home screen plays, opens or resumes what it says', async ({ page }) => {
  await openHome(page);
  const home = page.locator('#home-btn');
  const songs = await page.evaluate(() => homeDiscoverState.songs.map(({ name }) => name));

  await page.locator('[data-home-tone="mix"]').click();
  await expect.poll(() => now(page)).toEqual({ home: false, playing: true, queue: songs.length, name: songs[0] });

  // Back home while it plays: the next one waits there, and no big words stand behind the cards.
  const lyricsShow = () => page.evaluate(() => !!stageLyrics.group?.visible);
  // Waits for the words first, else their absence on the home screen would prove nothing.
  await expect.poll(lyricsShow).toBe(true);
  await home.click();
  await expect.poll(lyricsShow).toBe(false);
  await expect(page.locator('#home-next-title')).toHaveText(songs[1]!);
  await page.locator('#home-next-card').click();
  await expect.poll(() => now(page)).toEqual({ home: false, playing: true, queue: songs.length, name: songs[1] });

  await home.click();
  // Pressing the second suggestion queues three songs but must start at the pressed one, whatever
  // its place in the queue.
  const pick = page.locator('.home-discovery-song').nth(1);
  const picked = await pick.locator('.home-discovery-song-name').textContent();
  await pick.click();
  await expect.poll(() => now(page)).toEqual({ home: false, playing: true, queue: 3, name: picked });

  // A paused song goes on where it was.
  await page.evaluate(() => togglePlay());
  await home.click();
  await expect(page.locator('.home-card-featured .home-card-title')).toHaveText(picked!);
  // Still three songs in the queue and the same name afterwards: the card resumes instead of
  // starting a new list.
  await page.locator('.home-card-featured').click();
  await expect.poll(() => now(page)).toEqual({ home: false, playing: true, queue: 3, name: picked });
});

test('the recommended playlists and the library open from the home screen', async ({ page }) => {
  await openHome(page);
  await page.getByLabel('打开音乐发现').click();
  await page.locator('[data-home-recommend-kind="netease-playlist"]').first().click();
  await expect(page.locator('#home-platform-recommend-mask')).toBeHidden();
  await expect.poll(() => now(page)).toMatchObject({ home: false, playing: true, queue: 40 });

  await page.locator('#home-btn').click();
  await page.locator('[data-home-tone="library"]').click();
  await expect(page.locator('#playlist-panel')).toHaveClass(/show|peek/);
  await expect(page.locator('#tab-pl')).toHaveClass(/active/);

  // The pointer has a way to go to the panel.
  await page.mouse.move(600, 300, { steps: 4 });
  // Time enough for a panel that hides too early to be gone while the pointer is still on its way;
  // the hover below needs it there.
  await page.waitForTimeout(200);
  await page.locator('#pl-list .pl-card').first().hover();
  // Once the pointer has been on the panel, leaving closes it.
  await page.mouse.move(600, 300);
  await expect(page.locator('#playlist-panel')).not.toHaveClass(/peek/);

  // So has the keyboard, and the same way back.
  await page.locator('[data-home-tone="library"]').press('Enter');
  await expect(page.locator('#tab-pl')).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(page.locator('[data-home-tone="library"]')).toBeFocused();
});

test('the home screen comes up although the backend is silent and the splash is pressed again and again', async ({
  page,
}) => {
  await page.route('**/api/**', () => {}); // no answer, ever
  await openPlayer(page, { at: 'splash' });
  // Made before the splash is pressed, so its time stamp is older than the home screen it reaches
  // later. Its point lies beside the cards, where a fresh click would dismiss the screen.
  const late = await page.evaluateHandle(() => new MouseEvent('click', { bubbles: true, clientX: 5, clientY: 300 }));
  await page.locator('#splash').dispatchEvent('click');
  await expect(page.locator('body')).toHaveClass(/empty-home-active/);
  await page.locator('#splash').dispatchEvent('click');
  await page.evaluate(late => document.getElementById('empty-home')!.dispatchEvent(late), late);
  expect(await page.evaluate(() => emptyHomeActive)).toBe(true);
  await page.mouse.move(5, 300);
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await expect(page.locator('#empty-home')).toBeVisible();
  expect(await page.evaluate(() => emptyHomeActive)).toBe(true);
});

test('a press beside the home screen shows the scene, and the Home button brings it back', async ({ page }) => {
  await openQuietHome(page);
  // The title tells whether a click got as far as the document.
  await page.evaluate(() => document.addEventListener('click', () => (document.title = 'heard')));
  const shown = () => page.evaluate(() => emptyHomeActive);
  // The edge for a dismissing press lies between 11 and 13 pixels left of this card: the first
  // must keep the screen, the second must close it.
  const left = (await page.locator('.daily-review-card').boundingBox())!.x;

  await page.mouse.click(left - 11, 300);
  expect(await shown()).toBe(true);
  await page.keyboard.down('Shift');
  // Far enough out to dismiss, but not while Shift is held.
  await page.mouse.click(left - 40, 300);
  await page.keyboard.up('Shift');
  expect(await shown()).toBe(true);
  // Text selected past the end of the search field.
  await page.locator('#search-input').hover();
  await page.mouse.down();
  await page.mouse.move(left - 13, 300);
  await page.mouse.up();
  expect(await shown()).toBe(true);

  // Earlier clicks may have set the title. It must stay empty now, as the press that dismisses the
  // screen is not passed on to listeners on the document.
  await page.evaluate(() => (document.title = ''));
  await page.mouse.click(left - 13, 300);
  expect(await shown()).toBe(false);
  expect(await page.title()).toBe('');
  // Dismissed, it stays away until it's asked for.
  expect(await page.evaluate(() => updateEmptyHomeVisibility())).toBe(false);

  await page.locator('#home-btn').click();
  await expect(page.locator('#toast')).toHaveText('已回到 Home');
  expect(await shown()).toBe(true);
  await page.locator('#home-btn').click();
  await expect(page.locator('#toast')).toHaveText('已关闭 Home');
  expect(await shown()).toBe(false);
});

test('the home screen shows when the stage is free, or when it’s asked for', async ({ page }) => {
  await openQuietHome(page);
  const shown = await page.evaluate(() => {
    // The cases build on each other: each changes what the one before left, so their order
    // matters. `immersive and asked for` still has the queue and `homeForcedOpen` from the two
    // before, and shows that immersive mode wins.
    const cases: Record<string, () => void> = {
      nothing: () => {},
      queue: () => (playQueue = [{ id: 1 }]),
      'queue and asked for': () => (homeForcedOpen = true),
      'immersive and asked for': () => (immersiveMode = true),
      // Here the two answers part: a dismissed screen stays away with an empty queue, but is still
      // forced after the splash.
      dismissed: () => {
        immersiveMode = homeForcedOpen = false;
        homeSuppressed = true;
        playQueue = [];
      },
      'pinned shelf': () => {
        homeSuppressed = false;
        shelfPinnedOpen = true;
      },
      'restored and paused': () => {
        // The queue isn't empty, so it's the pending restore that brings the screen up. The next
        // case clears that one flag and it is gone.
        shelfPinnedOpen = false;
        playQueue = [{ id: 1 }];
        currentIdx = 0;
        restoredLastPlaybackSnapshot = {} as typeof restoredLastPlaybackSnapshot;
        startupRestoreHomePending = true;
      },
      'restored to play': () => (startupRestoreHomePending = false),
    };
    return Object.entries(cases).map(([name, change]) => {
      change();
      return `${name}: ${shouldShowEmptyHome()} ${shouldForceEmptyHomeAfterSplash()}`;
    });
  });
  expect(shown).toEqual([
    'nothing: true true',
    'queue: false false',
    'queue and asked for: true false',
    'immersive and asked for: false false',
    'dismissed: false true',
    'pinned shelf: false false',
    'restored and paused: true true',
    'restored to play: false false',
  ]);
});

test('signed out, the home screen asks the backend nothing and leads to the sign-in and the import', async ({
  page,
}) => {
  // Collected from before the page opens, so that a request made during the start would be seen
  // too.
  const asked: string[] = [];
  page.on('request', request => asked.push(new URL(request.url()).pathname));
  await openQuietHome(page);
  await page.evaluate(() => {
    window.showLoginModal = () => (document.title = 'login');
    listenStatsState.history = [];
  });
  await page.locator('[data-home-tone="mix"]').click();
  await expect(page).toHaveTitle('login');
  // Waited for before the press, as the event would be lost to a later listener.
  const files = page.waitForEvent('filechooser');
  await page.locator('[data-home-tone="library"]').click();
  await files;
  await page.locator('[data-home-tone="playlist"]').click();
  await expect(page.locator('#toast')).toHaveText('还没有听歌记录');
  expect(asked).not.toContain('/api/discover/home');
});

test('suggestions that fail to load leave the old ones and can be asked for again', async ({ page }) => {
  await openQuietHome(page);
  // Read anew at each request, so assigning `reply` changes the next answer and `null` cuts the
  // connection. Of this one, the `null` among the songs is skipped, which leaves two, and
  // `podcasts`, not a list, counts as none.
  let reply: object | null = { dailySongs: [song('1'), null, song('2')], playlists: [], podcasts: 'none' };
  await page.route('**/discover/home?*', route => (reply ? route.fulfill(json(reply)) : route.abort()));
  const read = () =>
    page.evaluate(() => {
      const { loaded, error, songs, playlists, podcasts } = homeDiscoverState;
      return [loaded, error, songs.length, playlists.length, podcasts.length];
    });
  await page.evaluate(async () => {
    loginStatus.loggedIn = true; // the backend doesn't say so
    // With no playlists in the reply, the user's own fill in, ten of the twelve.
    userPlaylists = Array.from({ length: 12 }, (_, i) => ({ id: i + 1, name: `Mine ${i}` }));
    await loadHomeDiscover(true);
  });
  expect(await read()).toEqual([true, '', 2, 10, 0]);

  reply = null;
  await page.evaluate(() => loadHomeDiscover(true));
  expect(await read()).toEqual([true, 'DISCOVER_FAILED', 2, 10, 0]);
  expect(await page.getByText('重试').isVisible()).toBe(true); // at once, not with the next refresh
  // One suggested playlist is enough to leave the user's own out.
  reply = { dailySongs: [song('3')], playlists: [{ id: 7 }] };
  await page.getByText('重试').click();
  await expect.poll(read).toEqual([true, '', 1, 1, 0]);
  await expect(page.locator('#home-discover-chip')).toBeHidden();

  // A sign-out in the middle: what comes late is another user's.
  await page.evaluate(async () => {
    const late = loadHomeDiscover(true);
    loginStatus.loggedIn = false;
    updateEmptyHomeVisibility();
    await late;
  });
  expect(await read()).toEqual([true, '', 0, 0, 0]);
});

test('the hero turns its quotes, and the dock tells today from yesterday', async ({ page }) => {
  // Two of the four are usable: the blank text and the number are dropped, and `eins` loses its
  // spaces. So two turns lead back to the first.
  const quotes = [' eins ', { text: 'zwei' }, { text: '  ' }, 5];
  await page.clock.setFixedTime('2026-12-19T09:05:00');
  await page.route('**/api/**', route => route.fulfill(json({})));
  await openPlayer(page, { storage: { 'vorlane-daily-review-quotes-v1': JSON.stringify(quotes) } });
  const shown = await page.evaluate(() => {
    const text = (selector: string) => document.querySelector(selector)!.textContent;
    const turn = () => {
      homeDashboardNextReview();
      return text('.daily-review-quote');
    };
    const first = text('.daily-review-quote');
    const heard = (hoursAgo: number, artist: string, minutes: number) =>
      ({
        key: artist,
        artist,
        listenMs: minutes * 60_000,
        playedAt: Date.now() - hoursAgo * 3_600_000,
      }) as ListenRecord;
    // At 09:05, the first two fall on today: 20 + 105 minutes are 2 hours 5. Ten hours ago is
    // yesterday, which makes the streak 2 days, and 60 hours ago lies beyond a gap and doesn't
    // extend it.
    listenStatsState.history = [
      heard(1, 'A / B、C & D', 20),
      heard(2, 'C', 105),
      heard(10, 'E', 300),
      heard(60, 'F', 9),
    ];
    renderHomeInsightDock();
    const dock = ['time', 'count', 'artist', 'streak'].map(name => text(`#home-today-${name}`));
    // One song again and again.
    for (let i = 0; i < 3; i++) recordListenRollupV2(heard(0, 'C', 60));
    renderHomeInsightDock();
    dock.push(text('#home-today-time'));
    return { clock: text('#daily-review-time') + text('#daily-review-date'), turns: [turn(), turn() === first], dock };
  });
  expect(shown.clock).toBe('09:052026年12月19日星期六');
  expect(shown.turns[0]).toMatch(/^“(eins|zwei)”$/);
  expect(shown.turns[1]).toBe(true);
  expect(shown.dock).toEqual(['2 小时5 分', '2 首', 'C', '连续聆听 2 天', '3 小时']);
});

test('the hero’s film is kept, and in the page only while somebody can see it', async ({ page }) => {
  await openQuietHome(page);
  const video = page.locator('.home-dashboard-video');
  const choose = (name: string, mimeType: string, buffer: typeof tone) =>
    page.locator('#home-dashboard-video-input').setInputFiles({ name, mimeType, buffer });
  await choose('clip.mov', 'video/quicktime', tone);
  await expect(page.locator('#toast')).toHaveText('这里只能选择 .mp4 文件');

  await choose('clip.MP4', 'video/mp4', tone); // the element plays whatever the file holds
  await expect(video).toBeAttached();
  await expect(page.locator('#home-dashboard-video-choose')).toHaveText('更换 MP4');
  await page.evaluate(() => dismissHomePage());
  await expect(video).not.toBeAttached();
  expect(await page.evaluate(() => homeDashboardVideoObjectUrl)).toBe('');
  // One task with no pause: the read begun by the first `goHome` can only finish after the second.
  await page.evaluate(() => {
    goHome();
    dismissHomePage(); // while the film is being read
    goHome();
  });
  await expect(video).toBeAttached();

  // The name passes the check, but the contents don't play: the element must go again.
  await choose('broken.mp4', '', Buffer.from('no film'));
  await expect(page.locator('#toast')).toContainText('无法解码');
  await expect(video).not.toBeAttached();
  await page.locator('#home-dashboard-video-clear').click();
  await expect(page.locator('#toast')).toHaveText('已恢复主页默认动画');
  await expect(page.locator('#home-dashboard-video-clear')).toBeHidden();
});

test('the recommendation centre draws a window of the daily songs, and plays the one pressed', async ({ page }) => {
  await openQuietHome(page);
  await page.evaluate(() => {
    loginStatus.loggedIn = true;
    const songs = Array.from({ length: 101 }, (_, i) => ({ id: i + 1, name: `Song ${i}`, artist: 'Ada' }));
    Object.assign(homeDiscoverState, { loaded: true, loggedIn: true, songs });
    openHomeDashboardRadio();
  });
  const list = page.locator('#home-platform-recommend-list');
  const grid = page.locator('#home-platform-daily-grid');
  await expect(grid.locator('button')).toHaveCount(22);
  const height = () => grid.evaluate(grid => grid.scrollHeight);
  const atTop = await height();
  // Far past the end; the browser stops at the last row. The height must not change with the
  // window, or the scroll position would slip.
  await list.evaluate(list => (list.scrollTop = 1e5));
  await expect(page.locator('#home-platform-daily-count')).toHaveText(' · 81–101 / 101');
  expect(await height()).toBe(atTop);
  await grid.getByText('Song 100').click();
  await expect(page.locator('#home-platform-recommend-mask')).toBeHidden();
  // The queue begins with `Song 0`, which is outside the window by then: it comes from the full
  // list, not from the buttons.
  expect(await played(page)).toMatch(/^Song 0,.* > Song 100$/);
});

test('a service’s feed says whether it failed, waits for an account or shows the user’s own songs', async ({
  page,
}) => {
  await openQuietHome(page);
  // `null` makes the connection fail, which is shown as an error. The third reply carries an error
  // of its own, yet only counts as nothing to recommend.
  const replies: Record<string, object | null> = {
    'qishui/feed': { tracks: [song('1', { name: '<b>Eins' })], fallback: true },
    'kugou/recommendations': null,
    'spotify/recommendations': { songs: [], error: 'SPOTIFY_OAUTH_NOT_CONFIGURED' },
  };
  const asked: string[] = [];
  for (const [path, reply] of Object.entries(replies)) {
    await page.route(`**/api/${path}?*`, route => {
      asked.push(path);
      return reply ? route.fulfill(json(reply)) : route.abort();
    });
  }
  await page.getByLabel('打开平台推荐').click();
  const status = page.locator('#home-platform-recommend-status');
  const select = (name: string) => page.getByRole('tab', { name }).click();
  await select('酷狗');
  await expect(status).toHaveText('酷狗音乐推荐读取失败');
  await expect(status).toHaveClass(/is-error/);
  await select('Spotify');
  await expect(status).toHaveText('Spotify暂未返回推荐内容');
  await expect(status).not.toHaveClass(/is-error/);
  await select('QQ');
  await expect(status).toHaveText('QQ 音乐 暂无平台推荐接口');
  await select('汽水');
  await expect(page.locator('#home-platform-recommend-list h3')).toHaveText('你的音乐');
  await select('QQ');
  await select('汽水');
  // The second visit to `qishui` asked nothing: its reply was kept until the refresh asks again.
  expect(asked).toEqual(['kugou/recommendations', 'spotify/recommendations', 'qishui/feed']);
  await page.getByText('刷新当前平台').click();
  await expect.poll(() => asked.length).toBe(4);
  // Found as literal text, so the name was escaped; as markup the page would show just `Eins`.
  await page.getByText('<b>Eins').click();
  expect(await played(page)).toBe('<b>Eins > <b>Eins');
});

test('a listening record gives the same song again, whatever its service', async ({ page }) => {
  await openQuietHome(page);
  const lost = await page.evaluate(async () => {
    const songs: Song[] = [
      { provider: 'netease', id: 12 },
      { provider: 'qq', id: 'a', mid: 'm1', mediaMid: 'x' },
      { provider: 'kugou', id: 'k', hash: 'H1', albumId: 4 },
      { provider: 'qishui', id: 'q', providerSongId: 'p' },
      { provider: 'spotify', id: 's', spotifyId: 's', spotifyUri: 'spotify:track:s' },
      { type: 'podcast', id: 31, programId: 9 },
      { type: 'local', localKey: 'file', localUrl: 'blob:file', name: 'Mine' },
    ];
    // Only the local song is queued before each round. So a record of another service passes only
    // if it is turned back into a song and put at the front.
    playQueue = songs.slice(-1);
    const lost: string[] = [];
    for (const song of songs) {
      const record = { ...listenSongSnapshot(song), playedAt: 1 } as unknown as ListenRecord;
      await playHomeRecent(record);
      if (queueItemKey(playQueue[0]) !== record.key) lost.push(record.key);
      playQueue = songs.slice(-1);
    }
    return lost;
  });
  expect(lost).toEqual([]);
});
