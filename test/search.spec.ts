/*
 * Drives the player's search in a browser with answers made up by the tests, and checks what
 * becomes of them in the list, the queue and the stored history. Most tests begin with openSearch,
 * which routes the search requests before the player opens and hands back a log that goes on
 * growing; box, list and rows then reach into the page. Other checks call functions of the page
 * directly and compare what they return. The source switcher builds its own helpers on openSearch,
 * because it looks for the current song by the same requests. The last test moves a held clock to
 * watch shelf rebuilds and the queue panel.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer, repliesHeard } from './player';

type Answer = { songs?: Song[]; hasMore?: boolean; nextOffset?: number; message?: string };
/**
 * Keyed by the service's name in the request path. 'fails' breaks the connection instead of
 * answering, and a promise lets a test hold an answer back.
 */
type Services = Record<string, (query: URLSearchParams) => Answer | 'fails' | Promise<Answer>>;

// Opens the player with these answers to searches; a service without one finds nothing. Gives the searches made.
async function openSearch(page: Page, services: Services, storage?: Record<string, string>) {
  // The caller gets this very array, so requests made after openSearch has returned still show up
  // in it and can be polled for.
  const asked: string[] = [];
  // Registered before the player opens, so that a search during its start would be answered here
  // too.
  await page.route(/\/api\/(\w+\/)?search\?/, async route => {
    const url = new URL(route.request().url());
    // The path /api/search names no service and counts as netease, while /api/qq/search gives qq.
    const service = /api\/(\w+)\/search/.exec(url.pathname)?.[1] ?? 'netease';
    // Logged before the answer is awaited, so held and failing requests count as well. A first
    // search for Tide at qq reads 'qq Tide 0'.
    asked.push(`${service} ${url.searchParams.get('keywords')} ${url.searchParams.get('offset')}`);
    // The empty list is for a service without an entry. An answer of {} passes through unchanged,
    // which the test of empty lists relies on.
    const answer = (await services[service]?.(url.searchParams)) ?? { songs: [] };
    if (answer === 'fails') await route.abort();
    else await route.fulfill({ json: answer });
  });
  await openPlayer(page, { storage });
  await page.evaluate(() => {
    document.getElementById('search-area')!.classList.add('peek');
  });
  return asked;
}

/**
 * Provider and number go into both id and name, so no two of these pass for copies of one song.
 * songs('netease', 18, 18) runs from netease18 to netease35.
 */
const songs = (provider: string, from: number, count: number): Song[] =>
  Array.from({ length: count }, (_, i) => ({
    provider,
    id: `${provider}${from + i}`,
    name: `Tide ${provider} ${from + i}`,
    artist: 'Ada',
    playable: true,
  }));

const box = (page: Page) => page.locator('#search-input');
const list = (page: Page) => page.locator('#search-results');
/**
 * Reads the titles in list order at once, without waiting for rows to come; a test that expects a
 * change has to poll this.
 */
const rows = (page: Page) => page.locator('.search-result .search-title > :first-child').allTextContents();

test('songs are scored by words, version and place', async ({ page }) => {
  await openPlayer(page);
  const scores = await page.evaluate(() => {
    const studio = { name: 'Moonlight', artist: 'Nightbird', album: 'Moonlight' };
    const live = { name: 'Moonlight (Live)', artist: 'Nightbird', album: 'Tour' };
    return ['Moonlight', 'Moonlight live'].flatMap(q => [
      scoreSongSearchResult(studio, q, 0),
      scoreSongSearchResult(live, q, 3),
    ]);
  });
  // The order is studio then live, first for 'Moonlight', then for 'Moonlight live'. The plain
  // query puts the studio version ahead, 282 to 222.35; naming the version turns that round, 52 to
  // 174.35, although the live one stands three places further down.
  [282, 222.35, 52, 174.35].forEach((score, i) => expect(scores[i]).toBeCloseTo(score));
  // A separate 'QQ' is dropped from the words, but joined to others it stays, with wide letters
  // made narrow and repeated words given once. 'alive' doesn't count as live. Popularity loses
  // weight further down the list, and heat still counts where popularity is 0.
  expect(
    await page.evaluate(() => [
      searchQueryTokens('QQ 音乐'),
      searchQueryTokens('ＱＱ音乐 Tide tide'),
      searchVersionSignature('Tide (Live Remix) dj version'),
      searchVersionSignature('Discovered alive'),
      searchPopularityScore({ popularity: 100 }, 22),
      searchPopularityScore({ popularity: 0, heat: 5e6 }, 0),
    ]),
  ).toEqual([['音乐'], ['qq音乐', 'tide'], 'live+remix', '', 12, 26]);
});

test('another recording is told from a copy, with the reason', async ({ page }) => {
  await openPlayer(page);
  // Candidate, expected reason and, where it differs from the common one below, the source song.
  // An empty reason means the candidate is accepted: case, spaces, punctuation, a live version and
  // a second artist don't stop the first two.
  const cases: [Song | null, string, Song?][] = [
    [{ name: 'moon light!', artist: 'Ada' }, ''],
    [{ name: 'Moonlight (Live)', artist: 'Bo / Ada' }, ''],
    [null, 'no_source'],
    [{ name: 'Moonlight Bay', artist: 'Ada' }, 'title_mismatch'],
    [{ name: 'Moonlight (伴奏)', artist: 'Ada' }, 'derivative'],
    [{ name: 'Moonlight', artist: 'Bo' }, 'artist_mismatch'],
    [{ name: 'Moonlight' }, 'artist_mismatch'],
    [{ name: 'Moonlight', artist: '苏晚舟 / Bo' }, 'artist_extra', { name: 'Moonlight', artist: '苏晚舟' }],
  ];
  const source: Song = { name: 'Moonlight', artist: 'Ada' };
  // The function exists in the page alone, so the pairs are sent there as data and judged in one
  // go.
  const reasons = await page.evaluate(
    pairs => pairs.map(([from, candidate]) => sourceCandidateRejectReason(from, candidate)),
    cases.map(([candidate, , from]) => [from ?? source, candidate]) as [Song, Song | null][],
  );
  expect(reasons).toEqual(cases.map(([, reason]) => reason));
});

test('one list comes from all services, and plays', async ({ page }) => {
  // Same name and artist under another id: to the player these are one song from several services,
  // differing in popularity.
  const copy = (provider: string, popularity: number): Song => ({
    ...{ provider, id: `${provider}-copy`, name: 'Tide', artist: 'Ada' },
    popularity,
  });
  // A promise runs its executor at once, so answer is already the real resolve when openSearch is
  // called below.
  let answer = () => {};
  const late = new Promise<void>(resolve => (answer = resolve));
  const asked = await openSearch(page, {
    // The two copies of Tide must end up as one row. The one from qq wins with a popularity of 90
    // against 10, as the qq-source class and the id qq-copy show further down.
    netease: () => ({ songs: [...songs('netease', 0, 1), copy('netease', 10)] }),
    qq: async () => {
      await late;
      return { songs: [copy('qq', 90)] };
    },
    // One broken service must not cost the list the songs of the others.
    kugou: () => 'fails',
    // Markup in a name has to appear as plain text; put into the page as HTML it would make an
    // image and run its handler.
    qishui: () => ({ songs: [{ ...songs('qishui', 0, 1)[0], name: '<img src=x onerror=alert(1)>', album: '"Tide"' }] }),
  });
  await box(page).focus();
  // With the page's timers stopped, the wait between typing and searching can't run out between
  // two keys. After resume one search goes out, for the whole word.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000); // however long the four key presses take
  await page.keyboard.type('Tide');
  await page.clock.resume();
  await expect(list(page)).toHaveText('正在搜索 “Tide”…');
  answer();
  await expect.poll(() => rows(page)).toEqual(['Tide', 'Tide netease 0', '<img src=x onerror=alert(1)>']);
  // Spotify isn't signed in. One request for the four key presses.
  expect(asked.sort()).toEqual(['kugou Tide 0', 'netease Tide 0', 'qishui Tide 0', 'qq Tide 0']);
  await expect(page.locator('.search-result').first()).toHaveClass(/qq-source/);

  // The same query again only shows the list again.
  await page.evaluate(() => document.body.click());
  await expect(list(page)).toBeHidden();
  await page.evaluate(() => setPeek($searchArea, true, 'search'));
  await box(page).press('Enter');
  await expect(list(page)).toBeVisible();
  // Still the four requests from before: showing the list again sends nothing.
  expect(asked).toHaveLength(4);

  // The second row is netease0. Adding it fills the queue but starts nothing, so currentIdx stays
  // at -1.
  await page.locator('.search-result .add-btn').nth(1).click();
  expect(await page.evaluate(() => [playQueue.map(song => song.id), currentIdx])).toEqual([['netease0'], -1]);
  // This handler neither answers nor aborts, so the request stays open for the rest of the test.
  await page.route('**/song/url?*', () => {}); // a stream refused would lead on to the next song
  await page
    .locator('.search-play')
    .first()
    .click({ position: { x: 20, y: 20 } });
  // The played song goes in at index 0, ahead of the one that was waiting, and becomes the current
  // one.
  expect(await page.evaluate(() => [playQueue.map(song => song.id), currentIdx])).toEqual([['qq-copy', 'netease0'], 0]);
  await expect(list(page)).toBeHidden();
});

test('scrolling adds songs behind the listed ones, which keep their places', async ({ page }) => {
  const asked = await openSearch(page, {
    netease: query => {
      // Offset 0 gives netease0 to netease17, offset 18 gives netease18 to netease35 and the two
      // extras.
      const offset = Number(query.get('offset'));
      // The second page brings a better answer than all before it, a copy of a listed song, and no third page.
      const extra: Song[] = offset ? [{ id: 'best', name: 'Tide', artist: 'Bo' }, songs('netease', 0, 1)[0]] : [];
      return { songs: [...songs('netease', offset, 18), ...extra], hasMore: !offset };
    },
    qq: () => ({ songs: songs('qq', 0, 12), hasMore: false }),
  });
  await box(page).fill('Tide');
  // 18 songs from netease and 12 from qq make 30, of which the list shows 18 at first and keeps 12
  // for scrolling.
  await expect(page.locator('.search-load-more')).toHaveText('继续滚动加载 · 当前还有 12 首');
  const first = await rows(page);
  expect(first).toHaveLength(18);
  await expect
    .poll(async () => {
      // The list grows in steps, so each poll scrolls to the new end. The sum is 30 from the first
      // answers, 18 from the second page and the one new song 'best'; the copy of netease0 is
      // dropped.
      await list(page).evaluate(element => (element.scrollTop = element.scrollHeight));
      return (await rows(page)).length;
    })
    .toBe(49);
  await expect(page.locator('.search-load-more')).toHaveCount(0);
  // First requests end in ' 0' and are left out here. Since qq said that it has no more, netease
  // alone is asked again.
  expect(asked.filter(request => !request.endsWith(' 0'))).toEqual(['netease Tide 18']);
  const all = await rows(page);
  expect(all.slice(0, 18)).toEqual(first);
  // 'Tide' matches the query exactly and would lead a freshly sorted list, but it may not push
  // aside the 30 songs that came first.
  expect(all.indexOf('Tide')).toBeGreaterThanOrEqual(30);
  // The playlist must follow the rows exactly, or a click on a row could play another song.
  expect(await page.evaluate(() => playlist.map(song => song.name))).toEqual(all);
});

test('an answer shows only for what the box still asks', async ({ page }) => {
  let release = () => {};
  const held = new Promise<void>(resolve => (release = resolve));
  await openSearch(page, {
    netease: async query => {
      // Keeps the first search unanswered until the second one is on the screen.
      if (query.get('keywords') === 'old') await held;
      return { songs: [{ id: 1, name: `Found ${query.get('keywords')}`, artist: 'Ada' }] };
    },
  });
  // The wait starts before the typing, so the request can't slip by unseen. It also proves that
  // 'old' has really gone out; replaced too soon, it might not be sent, and nothing would come
  // late.
  await Promise.all([page.waitForRequest(/keywords=old/), box(page).fill('old')]);
  await box(page).fill('new');
  await expect.poll(() => rows(page)).toEqual(['Found new']);
  release();
  // The rows read 'Found new' even before the release, so the check below means something only
  // once the late reply has arrived.
  await repliesHeard(page);
  expect(await rows(page)).toEqual(['Found new']);
  // Changing the mode keeps the text in the box and has to lead to its results again.
  await page.evaluate(() => setSearchMode('netease'));
  await expect.poll(() => rows(page)).toEqual(['Found new']);
  await box(page).press('Escape');
  await expect(list(page)).toBeHidden();
  expect(await page.evaluate(() => playlist)).toEqual([]);
});

test('the arrows go on from a clicked field into the list, and leave the volume alone', async ({ page }) => {
  await openSearch(page, { netease: () => ({ songs: songs('netease', 0, 3) }) });
  await page.mouse.move(400, 10);
  await box(page).click();
  await page.keyboard.type('Tide');
  await expect(page.locator('.search-play')).toHaveCount(3);
  await expect(page.locator('.search-play').first()).toHaveCSS('visibility', 'visible'); // it slides in
  // The first press goes from the field to the first row, the second to the row with index 1.
  for (const key of ['ArrowDown', 'ArrowDown']) await page.keyboard.press(key);
  await expect(page.locator('.search-result').nth(1).locator(':focus')).toHaveCount(1);
  // An arrow that also worked as a volume key would have moved this away from 1.
  expect(await page.evaluate(() => targetVolume)).toBe(1);
  await page.keyboard.press('Escape');
  await expect(list(page)).toBeHidden();
  await expect(page.locator('#search-area')).not.toHaveClass(/peek/);
});

test('the field keeps a press that comes before it, and one that ends beside it', async ({ page }) => {
  await openSearch(page, {});
  await page.mouse.click(300, 300);
  await expect(page.locator('#search-area')).toBeHidden();
  // The raw mouse presses at once, where a locator's click would first wait for the field to be
  // visible and at rest.
  await page.mouse.move(300, 60);
  await page.mouse.down();
  await page.mouse.up();
  await expect(box(page)).toBeFocused();
  await page.keyboard.type('Tide');
  await expect(list(page)).toHaveText('没有找到相关歌曲');
  // The press begins 30 pixels inside the field and ends 60 pixels left of it. A browser then
  // sends the click to an element around both, which looks like a click outside the search.
  const { x, y } = (await box(page).boundingBox())!;
  await page.mouse.move(x + 30, y + 20);
  await page.mouse.down();
  await page.mouse.move(x - 60, y + 30, { steps: 3 });
  await page.mouse.up();
  await expect(list(page)).toBeVisible();
  await expect(page.locator('#search-area')).toHaveClass(/peek/);
});

test('a double click on a result plays it and leaves the camera alone', async ({ page }) => {
  // The search isn't routed here, so what openPlayer sets up has to yield at least three results
  // for '海'.
  await openPlayer(page);
  await box(page).fill('海');
  // Starts from an unlocked view, so that a double click which got through and centred the camera
  // would show in centerLocked.
  await page.evaluate(() => unlockCenteredView());
  await page.locator('.search-result').nth(2).dblclick();
  await expect(list(page)).not.toHaveClass(/show/);
  expect(await page.evaluate(() => orbit.centerLocked)).toBe(false);
});

test('without tabs, the next search asks all services again', async ({ page }) => {
  const asked = await openSearch(page, {});
  await page.locator('#user-btn').click();
  // Choosing a service here puts the focus in the box and limits the next search to that service.
  await page.locator('#login-provider-qishui').click();
  await expect(box(page)).toBeFocused();
  await page.keyboard.type('a');
  await expect.poll(() => asked).toEqual(['qishui a 0']);
  // Clicking away ends the limit. The letter stays in the box, so clicking into it later searches
  // again without typing.
  await page.mouse.click(640, 450);
  await page.mouse.move(640, 10);
  await box(page).click();
  const everywhere = ['kugou a 0', 'netease a 0', 'qishui a 0', 'qq a 0'];
  // Leaves out the search at qishui alone. The services are asked side by side, so the order is
  // sorted away; slice copies, so the log itself isn't reordered.
  await expect.poll(() => asked.slice(1).sort()).toEqual(everywhere);
  await expect(box(page)).toHaveAttribute('placeholder', '搜索歌曲、歌手...');
});

test('an empty list says why', async ({ page }) => {
  let answer: Answer | 'fails' = {};
  const fallback = { message: '服务维护中' };
  // Both functions read answer when a request comes, so the loop below can change it. The message
  // comes from netease alone, but 'fails' hits the four services together, as the failure text
  // needs.
  const services: Services = { qq: () => (answer === 'fails' ? answer : {}), netease: () => answer };
  services.kugou = services.qishui = services.qq;
  await openSearch(page, services);
  for (const [next, text] of [
    [{}, '没有找到相关歌曲'],
    [fallback, '服务维护中'],
    ['fails', '搜索暂时失败，请稍后重试'],
  ] as const) {
    answer = next;
    // A different query in each round, because the same one again would just show the earlier
    // list.
    await box(page).fill(`Tide ${text}`);
    await expect(list(page)).toHaveText(text);
  }
  await page.evaluate(() => setSearchMode('spotify'));
  await expect(list(page)).toHaveText('Spotify 搜索能力暂未就绪，请先完成该平台连接');
  // None of these searches found a song, so none may enter the history.
  expect(await page.evaluate(() => readSearchHistory())).toEqual([]);
});

test('earlier searches are kept once each, in whatever form they were stored', async ({ page }) => {
  await page.clock.install();
  // An older form with one list per mode. It holds 'a' twice, differing in case and spaces.
  const stored = JSON.stringify({ modes: { qq: ['a', '<b "q">'], song: ['b', ' A '] } });
  const asked = await openSearch(
    page,
    { netease: query => ({ songs: [{ id: 1, name: `Found ${query.get('keywords')}`, artist: 'Ada' }] }) },
    { 'vorlane-search-history': stored },
  );
  await box(page).focus();
  const chips = page.locator('.search-history-chip');
  // The entries under song come before those under qq. ' A ' is trimmed, and the 'a' from qq is
  // dropped as the same search.
  await expect(chips).toHaveText(['b', 'A', '<b "q">']);
  await chips.last().click();
  await expect.poll(() => rows(page)).toEqual(['Found <b "q">']);
  await expect(box(page)).toHaveValue('<b "q">');
  await box(page).fill('B');
  await expect.poll(() => rows(page)).toEqual(['Found B']);
  const kept = JSON.parse((await page.evaluate(() => localStorage.getItem('vorlane-search-history')))!);
  // The latest search stands first, and 'B' has taken the place of 'b' instead of joining it.
  // Saving also turns the stored form into a single list.
  expect(kept).toEqual({ version: 3, items: ['B', '<b "q">', 'A'] });

  // Typed and deleted again: nothing is searched.
  const before = asked.length;
  // Both inputs happen within one call, so no time passes between them, and the search that 'x'
  // has set off must be called off by the empty text.
  await box(page).evaluate((input: HTMLInputElement) => {
    for (input.value of ['x', '']) input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await expect(chips).toHaveCount(3);
  // Gives a search that was still waiting time to go out, so that the unchanged count proves
  // something.
  await page.clock.runFor(1000);
  await repliesHeard(page);
  expect(asked).toHaveLength(before);
  await page.locator('.search-history-clear').click();
  await expect(list(page)).toBeHidden();
  expect(await page.evaluate(() => readSearchHistory())).toEqual([]);
});

test('podcasts open into episodes that play from the list', async ({ page }) => {
  await openSearch(page, {});
  // The pattern in openSearch matches a podcast search too. Playwright tries the route added last
  // first, so this one gets it.
  await page.route('**/api/podcast/**', route => {
    const url = route.request().url();
    if (url.includes('/programs?id=7&limit=48')) {
      const host = { artist: 'Ada', djName: 'Ada', radioName: 'Night' };
      // The duration is in milliseconds: 3725.4 seconds are 1 hour, 2 minutes and 5 seconds, shown
      // as 1:02:05.
      const programs = [{ type: 'podcast', programId: 1, name: 'One', duration: 3725_400, ...host }];
      return route.fulfill({ json: { radio: { djName: 'DJ' }, programs } });
    }
    // The podcast with nothing but an id shows which text fills in for missing details. Requests
    // other than the hot list find nothing, which the last step uses.
    const podcasts = url.includes('/hot') ? [{ id: 7, name: 'Night', programCount: 3, subCount: 1499 }, { id: 8 }] : [];
    return route.fulfill({ json: { podcasts } });
  });
  await page.evaluate(() => setSearchMode('podcast'));
  await expect(page.locator('.search-meta')).toHaveText([/^3 episodes\s+·\s+1k follows$/, 'Hot podcasts']);
  await page.locator('.search-play').first().click();
  await expect(page.locator('.search-meta')).toHaveText(['DJ', /^Night\s+·\s+1:02:05$/]);
  // Opening a podcast leads further into the list, unlike playing a song, which closes it.
  await expect(list(page)).toBeVisible();
  await page.locator('.search-result .add-btn').click();
  expect(await page.evaluate(() => playQueue.map(song => song.name))).toEqual(['One']);
  await page.locator('.podcast-back-btn').click();
  await expect(page.locator('.search-meta')).toHaveText([/^3 episodes/, 'NetEase Radio']);
  await box(page).fill('nothing');
  await expect(list(page)).toHaveText('No podcast found');
});

test.describe('source switcher', () => {
  // The provider doubles as id, so a test can tell from the id in the queue which service a song
  // came from.
  const copy = (provider: string, more: Song = {}): Song => ({
    provider,
    id: provider,
    name: 'Tide',
    artist: 'Ada',
    ...more,
  });
  // In this order the services should be labelled as a cover version, switchable, without a source
  // because the request fails, and merely matching because the song can't be played.
  const found: Record<string, Answer | 'fails'> = {
    qq: { songs: [copy('qq', { name: 'Tide (翻唱)' })] },
    kugou: { songs: [copy('kugou', { artist: 'Bo' }), copy('kugou')] },
    qishui: 'fails',
    spotify: { songs: [copy('spotify', { playable: false })] },
  };

  // Starts are recorded instead of made. The second of the two songs is current.
  async function openSwitcher(page: Page, start: 'plays' | 'throws', answered = Promise.resolve()) {
    // The answers all wait for the same promise. By default it is already resolved; a test that
    // wants to see the switcher while it checks passes its own.
    const later = Object.entries(found).map(([name, answer]) => [name, () => answered.then(() => answer)]);
    const asked = await openSearch(page, Object.fromEntries(later));
    await page.evaluate(start => {
      playQueue = [
        { id: 1, name: 'Other', artist: 'Ada' },
        { id: 2, name: 'Tide', artist: 'Ada / Bo' },
      ];
      currentIdx = 1;
      // Notes the id found in the queue at the moment of the start, which shows whether the new
      // song was put in before playback was asked for.
      const playQueueAt = async (idx: number, opts: object) => {
        Object.assign(window, { started: [idx, opts, playQueue[idx].id] });
        if (start === 'plays') return true;
        // Meanwhile the user moves on.
        playQueue.push({ id: 3, name: 'Next', artist: 'Ada' });
        // By now index 2 is current, so whoever undoes the switch must go by the index of the
        // replaced song and not by currentIdx.
        currentIdx = 2;
        throw new Error('no sound');
      };
      Object.assign(window, { playQueueAt, currentResumeSeconds: () => 42 });
      updateControlTrackInfo(playQueue[1]);
      document.querySelector<HTMLElement>('.control-source-chip')!.click();
    }, start);
    return asked;
  }
  const options = (page: Page) => page.locator('.control-source-option small').allTextContents();
  const choose = (page: Page, key: string) =>
    page.evaluate(key => document.querySelector<HTMLElement>(`[data-source-provider=${key}]`)!.click(), key);

  test('offers the services that have the song and goes on at the same place', async ({ page }) => {
    let answer = () => {};
    const asked = await openSwitcher(page, 'plays', new Promise(resolve => (answer = resolve)));
    // Read once without polling: the answers are held, so the labels can't have moved on.
    expect(await options(page)).toEqual(['当前', '检测中', '检测中', '检测中', '检测中']);
    answer();
    await expect.poll(() => options(page)).toEqual(['当前', '翻唱禁用', '可切换', '无正版音源', '匹配源']);
    expect(asked).toHaveLength(4);
    await choose(page, 'kugou');
    await expect
      .poll(() => page.evaluate(() => (window as any).started))
      .toEqual([1, { manual: true, resumeAt: 42, preserveHomeState: true }, 'kugou']);
    // Choosing uses the song found when the switcher opened, without another search.
    expect(asked).toHaveLength(4);
    await expect(page.locator('#control-source-switcher')).toBeHidden();
  });

  test('puts back only the song that it replaced', async ({ page }) => {
    await openSwitcher(page, 'throws');
    await expect.poll(() => options(page)).toContain('可切换');
    await choose(page, 'kugou');
    // Song 2 returns to its place and song 3 stays. Restoring the whole earlier queue would lose
    // 3, and the queue of two from before the start can't satisfy the poll too early.
    await expect.poll(() => page.evaluate(() => playQueue.map(song => song.id))).toEqual([1, 2, 3]);
  });

  test('closes when another song becomes current', async ({ page }) => {
    await openSwitcher(page, 'plays');
    await page.evaluate(() => {
      currentIdx = 0;
      updateControlTrackInfo(playQueue[0]);
    });
    await expect(page.locator('#control-source-switcher')).toBeHidden();
  });
});

test('a burst of shelf rebuilds becomes one, and a hidden panel is rendered when it shows', async ({ page }) => {
  // Nobody is signed in: playlists that arrive rebuild the shelf too.
  await page.route('**/api/**', route => route.fulfill({ json: {} }));
  await openPlayer(page, { held: true });
  await page.evaluate(() => {
    const calls: unknown[] = ((window as any).calls = []);
    // Keeps the rest of the manager and records the argument of each rebuild.
    shelfManager = { ...shelfManager, rebuild: (asyncCards: boolean) => calls.push(asyncCards) } as typeof shelfManager;
    scheduleShelfRebuild('a');
    scheduleShelfRebuild('b', true);
  });
  await page.clock.runFor(16); // past its frame, before its idle task
  await page.evaluate(() => scheduleShelfRebuild('c', false));
  await page.clock.runFor(2000);
  const calls = await page.evaluate(() => {
    const { calls } = window as any;
    const setRender = (renderQueuePanel: () => void) => Object.assign(window, { renderQueuePanel });
    setRender(() => calls.push('render'));
    // Without these classes the panel counts as hidden, so the call below may mark it as due but
    // not render it.
    document.getElementById('playlist-panel')!.classList.remove('show', 'peek', 'pinned');
    calls.push(safeRenderQueuePanel('queue-song'), queuePanelDirty);
    setRender(() => {
      throw new Error('broken panel');
    });
    // The error must stay inside, or this whole step would fail, and the panel must remain marked
    // as due.
    flushDeferredQueuePanel();
    calls.push(queuePanelDirty);
    setRender(() => calls.push('render'));
    // The first call renders and clears the mark, so the second finds nothing to do.
    flushDeferredQueuePanel();
    flushDeferredQueuePanel();
    return calls;
  });
  // One rebuild with the value of the last request; then the result and the mark of the hidden
  // render, the mark after the failed one, and a single render for two flushes.
  expect(calls).toEqual([false, true, true, true, 'render']);
});
