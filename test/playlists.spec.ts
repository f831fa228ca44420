/*
 * Checks how the catalogue of playlists and the play queue fill from the backend: page by page,
 * through failures, and when a later choice overtakes an earlier request. Two tests run against
 * the local backend with accounts; the others route the API and replace playQueueAt, so that
 * loading can be watched without sound. Requests are noted in arrays that keep growing while a
 * test runs, and page globals such as playQueue and queueHydrationState show the outcome. Replies
 * are delayed on purpose in several places, so the order in which calls start and are awaited
 * matters.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer, repliesHeard } from './player';
import { song } from './streams';

const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });

// A playlist's or a catalogue's rows from one number to another.
const rows = <T>(from: number, to: number, row: (i: number) => T) =>
  Array.from({ length: Math.max(0, to - from) }, (_, i) => row(from + i));

// Opens the player with nobody signed in. Playing a song only notes it.
async function openQuiet(page: Page) {
  // Registered first, so the routes that tests add later take precedence and the rest get an empty
  // object.
  await page.route('**/api/**', route => route.fulfill(json({})));
  await openPlayer(page);
  await page.evaluate(() => {
    window.playQueueAt = async idx => {
      // Playing a song also asks for the songs behind it. This keeps that going, or the queue
      // would stop at its first page.
      ensurePlaylistQueueHydratedAhead(idx);
      return true;
    };
  });
}

// Serves playlists whose id tells their length and, after a dash, how late they answer.
async function servePlaylists(page: Page) {
  const asked: string[] = [];
  await page.route('**/playlist/tracks?*', async route => {
    const { pathname, search, searchParams } = new URL(route.request().url());
    asked.push(pathname + search);
    // '7-500' is a playlist of 7 songs that answers after 500 ms; '500' has 500 songs and no
    // delay.
    const [length, late = 0] = searchParams.get('id')!.split('-').map(Number);
    const offset = Number(searchParams.get('offset'));
    const end = Math.min(length, offset + Number(searchParams.get('limit')));
    await new Promise(resolve => setTimeout(resolve, late));
    // Ids name the playlist's length and the song's place, so '7.0' is the first song of the
    // playlist of 7.
    const tracks = rows(offset, end, i => song(`${length}.${i}`));
    await route.fulfill(json({ tracks, total: length, nextOffset: end, hasMore: end < length }));
  });
  // The caller gets the live array: requests made later still appear in it.
  return asked;
}

const queueLength = (page: Page) => page.evaluate(() => playQueue.length);

test('the local backend: accounts show, playlists load, and 412 songs stream in behind the first', async ({ page }) => {
  await openPlayer(page, { account: true });
  await expect(page.locator('.top-account-pill')).toHaveCount(1);
  // Accounts load independently of each other, so the start doesn't guarantee that this service's
  // playlists are there yet.
  await expect.poll(() => page.evaluate(() => userPlaylists.some(pl => pl.provider === 'qq'))).toBe(true);
  const started = await page.evaluate(async () => {
    const { id, name } = userPlaylists.find(pl => pl.trackCount === 412)!;
    let atStart = 0;
    const play = playQueueAt;
    window.playQueueAt = (idx, opts) => {
      // Keeps the length at the first call only. It shows how many songs the player waited for
      // before it began to play.
      atStart ||= playQueue.length;
      return play(idx, opts);
    };
    await loadPlaylistIntoQueueById(String(id), true, name);
    return atStart;
  });
  // Playback starts with the first page of 96; the other 316 songs come in behind it.
  expect(started).toBe(96);
  await expect.poll(() => page.evaluate(() => playing)).toBe(true);
  await expect.poll(() => queueLength(page)).toBe(412);

  await page.evaluate(() => {
    switchPlaylistTab('playlists');
    togglePlaylistPanel(true);
  });
  // The list of liked songs follows the heart. All tests share the backend's, so this one leaves it as it is.
  await page.route('**/api/song/like', route => route.fulfill(json({ success: true })));
  await page.locator('.pl-card', { hasText: '我喜欢的音乐' }).click();
  const liked = page.locator('[data-pl-detail-row]');
  await expect(liked).not.toHaveCount(0);
  // Read only after the list has filled, or the comparison below would pass by the mere arrival of
  // songs.
  const before = await liked.count();
  await page.locator('#heart-btn').click();
  // The heart may add the song or take it away, depending on what the backend holds, so only a
  // change is expected.
  await expect(liked).not.toHaveCount(before);
  await expect(page.locator('.pl-card.expanded')).toContainText(`${await liked.count()} 首`);

  // A song that is collected into the open playlist is there at once. The backend keeps it, so each run has a playlist of
  // its own.
  const name = `歌单 ${Date.now()}`;
  await page.evaluate(async name => {
    const headers = { 'Content-Type': 'application/json' };
    await apiJson('/api/playlist/create', { method: 'POST', headers, body: JSON.stringify({ name }) });
    void refreshUserPlaylists(true);
    const place = () => userPlaylists.findIndex(pl => pl.name === name);
    // findIndex gives -1 until the refresh has brought the new playlist. until throws after about
    // half a minute, so a playlist that never shows up fails here.
    await until(() => place() > 0);
    moveUserPlaylistIndex(place(), 1); // what lies far below isn't drawn
  }, name);
  await page.locator('.pl-card', { hasText: name }).click();
  await expect(page.locator('.pl-detail-notice')).toBeVisible();
  await page.locator('#collect-btn').click();
  await page.locator('[data-collect-pid]', { hasText: name }).click();
  await expect(page.locator('.pl-detail-row')).toHaveCount(1);

  // The queue stays where it is meanwhile.
  await page.locator('#tab-queue').click();
  await expect(page.locator('.queue-item.now')).toBeInViewport();
  const place = await page.evaluate(async () => {
    const panel = document.getElementById('playlist-panel')!;
    await new Promise(requestAnimationFrame); // it begins to scroll to the song
    // A tween that is still running would overwrite the position set next.
    await until(() => !gsap.isTweening(panel));
    panel.scrollTop = 9000;
    collectTargetSong = playQueue[200];
    // Not awaited: the next line waits for the effect, the second song in the open playlist.
    void addCollectTargetToPlaylist(playlistPanelDetailState.playlist!.id);
    await until(() => playlistPanelDetailState.tracks.length === 2);
    // Two frames give a redraw the chance to move the panel; it must still be at 9000.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    return panel.scrollTop;
  });
  expect(place).toBe(9000);

  // The shelf asks which songs are liked: its hearts would like them again.
  await page.evaluate(async () => {
    // Forgets what is known about likes, so that the shelf has to find out for itself.
    likedSongMap = {};
    // Tries to open the first card again at each check, until the shelf has it and the list is
    // open.
    await until(() => (shelfManager.openContent(0), shelfList.isOpen)); // its cards may still be on their way
    await until(() => shelfList.tracks.some(isSongLiked));
  });
});

test('the catalogue loads page by page, and one failing service leaves the others', async ({ page }) => {
  await openQuiet(page);
  const asked: string[] = [];
  await page.route('**/user/playlists*', route => {
    const { pathname, search, searchParams } = new URL(route.request().url());
    asked.push(pathname + search);
    if (pathname.includes('kugou')) return route.abort();
    // Of these three, only one counts: the second repeats an id and the third has none.
    if (pathname.includes('qq')) return route.fulfill(json({ playlists: [{ id: 1 }, { id: 1 }, {}], hasMore: true }));
    const offset = Number(searchParams.get('offset'));
    const end = Math.min(300, offset + Number(searchParams.get('limit')));
    // Says that there is more even on the last page, so the loading has to stop by the total of
    // 300.
    return route.fulfill(json({ playlists: rows(offset, end, id => ({ id })), total: 300, hasMore: true }));
  });
  await page.evaluate(async () => {
    loginStatus = { loggedIn: true };
    qqLoginStatus = { loggedIn: true };
    kugouLoginStatus = { loggedIn: true };
    // Three calls at once must share one run, or the list of requests below would be longer than
    // five.
    await Promise.all([refreshUserPlaylists(true), refreshUserPlaylists(true), refreshUserPlaylists()]);
  });
  await expect.poll(() => page.evaluate(() => playlistCatalogSyncState.loading)).toBe(false);
  const path = '/api/user/playlists?paged=1&limit=';
  const first = [`${path}48&offset=0`, '/api/kugou/user/playlists', '/api/qq/user/playlists'];
  // Pages begin at 0, 48 and 248: the first is small, so that something shows soon, and the later
  // ones ask for 200. Both sides are sorted because the services may be asked in any order.
  expect(asked.sort()).toEqual([...first, `${path}200&offset=48`, `${path}200&offset=248`].sort());
  const known = await page.evaluate(() => [
    userPlaylists.length,
    userPlaylists.at(-1),
    playlistCatalogSyncState.providers.kugou!.error !== '',
  ]);
  // 300 playlists and the single one from QQ. The failed service leaves an error in its own state
  // and nothing else.
  expect(known).toEqual([301, { id: 1, provider: 'qq', source: 'qq' }, true]);

  await page.evaluate(() => refreshUserPlaylists());
  // Without being forced, a refresh soon after the last one asks for nothing.
  expect(asked).toHaveLength(5);

  // The dialog for collecting a song reads them anew, and has those of the later pages, too.
  await page.evaluate(() => openCollectModal({ id: 2, name: 'Tide' }));
  // The same five requests again.
  await expect.poll(() => asked.length).toBe(10);
  await expect(page.locator('[data-collect-pid]')).toHaveCount(300);
});

test('a refresh that fails or never ends leaves the playlists as they were', async ({ page }) => {
  await openQuiet(page);
  await page.route('**/user/playlists*', route => route.fulfill(json({ playlists: [{ id: 1, name: 'Mine' }] })));
  await page.evaluate(() => {
    loginStatus = { loggedIn: true };
    return refreshUserPlaylists(true);
  });
  let isAsked = false;
  // Notes the request and never answers it, so the refresh started below stays open. That is why
  // its promise isn't awaited.
  await page.route('**/user/playlists*', () => void (isAsked = true));
  await page.evaluate(() => void refreshUserPlaylists(true));
  await expect.poll(() => isAsked).toBe(true);
  await page.route('**/user/playlists*', route => route.abort());
  await page.evaluate(async () => {
    // Makes the hanging refresh look two seconds older. If the next one merely joined it, the
    // await would never end.
    playlistCatalogSyncState.startedAt! -= 2000;
    await refreshUserPlaylists(true);
    openCollectModal({ id: 2, name: 'Tide' });
  });
  // The playlist from the first refresh is still there after one that hung and one that failed.
  await expect(page.locator('#pl-list .pl-card')).toHaveCount(1);
  await expect(page.locator('#collect-list [data-collect-pid]')).toHaveCount(1);
});

test('pages come as playback and browsing need them, in the sizes that each service allows', async ({ page }) => {
  await openQuiet(page);
  const asked = await servePlaylists(page);
  await page.evaluate(() => loadPlaylistIntoQueueById('spotify:500', false, 'Long'));
  // The first page of 96 and one of 100 behind it.
  await expect.poll(() => queueLength(page)).toBe(196);
  const next = await page.evaluate(async () => {
    playQueue.splice(3, 2); // the listener removes two songs: the next page stays the same
    // 194 songs are left. From index 97 on there are 97, the song itself included, which is
    // enough; from index 98 there are 96, and the next page is asked for.
    const far = ensurePlaylistQueueHydratedAhead(97);
    const near = ensurePlaylistQueueHydratedAhead(98);
    requestPlaylistQueueHydrationForBrowse();
    // Both calls get the page that is already on its way, and both report success.
    const shared = await Promise.all([hydratePlaylistQueueNextPage(), hydratePlaylistQueueNextPage()]);
    return [far, near, ...shared];
  });
  expect(next).toEqual([false, true, true, true]);
  await repliesHeard(page);
  const path = '/api/spotify/playlist/tracks?id=500&offset=';
  // The third page starts at 196 although two songs were removed: the offset follows the playlist,
  // not the length of the queue. Otherwise two songs would come twice.
  expect(asked.slice(0, 3)).toEqual([`${path}0&limit=96`, `${path}96&limit=100`, `${path}196&limit=100`]);
});

test('a queue scrolled to its end stays there while more songs come in', async ({ page }) => {
  await openQuiet(page);
  await servePlaylists(page);
  await page.evaluate(async () => {
    await loadPlaylistIntoQueueById('500', false, 'Long');
    setMiniQueueOpen(true);
  });
  // Here the page behind the first 96 songs holds 160.
  await expect.poll(() => queueLength(page)).toBe(256);
  await expect(page.locator('.mini-queue-item.now')).toBeVisible();
  // The list is still scrolling to the current song, which would undo the position set next.
  await expect.poll(() => page.evaluate(() => gsap.getTweensOf('#mini-queue-list').length)).toBe(0);
  const top = await page.evaluate(() => {
    const list = document.getElementById('mini-queue-list')!;
    list.scrollTop = 1e6;
    // 1e6 is clipped, so this is the real end of the list of 256.
    return list.scrollTop;
  });
  // Reaching the end has brought one more page of 160. The position may not fall below what it
  // was.
  await expect.poll(() => queueLength(page)).toBe(416);
  await expect.poll(() => page.evaluate(() => gsap.getTweensOf('#mini-queue-list').length)).toBe(0);
  expect(await page.evaluate(() => document.getElementById('mini-queue-list')!.scrollTop)).toBeGreaterThanOrEqual(top);
});

test('the playlist chosen last plays, and a cleared queue stays empty', async ({ page }) => {
  await openQuiet(page);
  await servePlaylists(page);
  const results = await page.evaluate(async () => {
    const slow = loadPlaylistIntoQueueById('7-500', true, 'A');
    const quick = loadPlaylistIntoQueueById('5', true, 'B');
    // The second playlist is ready at once and has 5 songs. The first answers half a second later,
    // gives false and must not replace them.
    const results = [await quick, await slow, playQueue.length];
    const late = loadPlaylistIntoQueueById('7-300', true, 'A');
    // Runs before the reply can arrive, so the load has to find out afterwards that it no longer
    // counts.
    clearQueue();
    results.push(await late, playQueue.length);
    await loadPlaylistIntoQueueById('200-100', false, 'C');
    // The same for a later page: 96 of 200 songs are here, the next page takes 100 ms, and the
    // queue is cleared meanwhile.
    const page = hydratePlaylistQueueNextPage();
    clearQueue();
    results.push(await page, playQueue.length);
    return results;
  });
  expect(results).toEqual([true, false, 5, false, 0, false, 0]);
});

test('a playlist that comes late leaves the music to what was chosen meanwhile', async ({ page }) => {
  await openQuiet(page);
  await servePlaylists(page);
  const choices = await page.evaluate(async () => {
    const song = { id: 'chosen', name: 'Chosen', localKey: 'file' };
    // The order matters: the row and the next track need a song in the queue, which the choices
    // before them have left there.
    const choices: Record<string, () => void> = {
      album: () => playDetailSongs([song], 0, 'test', 'test'),
      file: () => importLocalAudioSongs([song]),
      result: () => ((playlist = [song]), playSearchResult(0)),
      row: () => document.querySelector<HTMLElement>('#queue-list [data-queue-index]')!.click(),
      next: () => nextTrack(true),
    };
    togglePlaylistPanel(true);
    const heard: Record<string, unknown> = {};
    for (const [name, choose] of Object.entries(choices)) {
      const late = loadPlaylistIntoQueueById('7-100', true, 'A');
      choose();
      // The playlist needs 100 ms, so the choice falls while it is loading. The load must then
      // give false, with the chosen song still current.
      heard[name] = [await late, playQueue[currentIdx]?.id];
    }
    // The end of a track isn't a choice.
    const late = loadPlaylistIntoQueueById('7-100', true, 'A');
    // Without the argument this is what happens when a track ends, so the late playlist still
    // takes over and its first song becomes current.
    nextTrack();
    heard.end = [await late, playQueue[currentIdx]?.id];
    return heard;
  });
  const chosen = [false, 'chosen'];
  const left = { album: chosen, file: chosen, result: chosen, row: chosen, next: chosen };
  expect(choices).toEqual({ ...left, end: [true, '7.0'] });
});

test('a failed page stops the streaming until "重试"', async ({ page }) => {
  await openQuiet(page);
  await page.route('**/playlist/tracks?*', route => route.fulfill(json({ error: 'DOWN', message: '读不到' })));
  await page.evaluate(() => {
    togglePlaylistPanel(true);
    // Starts from one song that is known already. Index 9 lies outside that queue, so currentIdx
    // ends up at 0.
    return loadPlaylistIntoQueueById('120', false, '', { seedTracks: [{ id: 1 }], startIndex: 9, total: 120 });
  });
  const stopped = await page.evaluate(async () => {
    const brought = await hydratePlaylistQueueNextPage();
    // After a failure nothing more is asked for by itself, even though the queue is all but empty.
    // The error shown is the backend's message, not its code.
    return [currentIdx, brought, queueHydrationState.error, ensurePlaylistQueueHydratedAhead(0)];
  });
  expect(stopped).toEqual([0, false, '读不到', false]);

  // Removes the failing route before one with the same pattern is added.
  await page.unroute('**/playlist/tracks?*');
  await servePlaylists(page);
  await page.locator('#queue-list .queue-hydration-retry', { hasText: '重试' }).click();
  // The song given at the start counts as the first of the 120, so 119 are loaded.
  await expect.poll(() => queueLength(page)).toBe(120);
  // Songs of the listener's own don't make the playlist seem longer than it is.
  expect(await page.evaluate(() => [queueHydrationState.active, queueHydrationState.total])).toEqual([false, 120]);

  // Or until a song sounds near the end of what is there.
  await page.evaluate(() => {
    // Goes back to a failure halfway: 60 of 120 songs are here, and the next page would begin at
    // 60. Index 59 is the last song, so there the loading has to start again.
    playQueue.length = 60;
    Object.assign(queueHydrationState, { error: 'DOWN', active: false, hasMore: true, nextOffset: 60 });
    resumePlaylistQueueHydration(59);
  });
  await expect.poll(() => queueLength(page)).toBe(120);
});

test('a podcast opens from its collection and plays; one that lost against a later choice does not', async ({
  page,
}) => {
  await openPlayer(page, { account: true });
  await expect.poll(() => page.evaluate(() => myPodcastCollections.length)).toBeGreaterThan(0);
  await page.evaluate(() => {
    togglePlaylistPanel(true);
    switchPlaylistTab('podcasts');
  });
  await page.locator('[data-podcast-key]').first().click();
  await page.locator('[data-podcast-radio-id]', { hasText: '三分钟花园' }).click();
  // The thirtieth song exists only once the episodes have been loaded; until then this gives
  // undefined and the poll goes on.
  await expect.poll(() => page.evaluate(() => playQueue.map(item => item.type)[29])).toBe('podcast');
  await page.evaluate(() => switchPlaylistTab('podcasts', { refresh: false }));
  await page.locator('[data-podcast-back]').click();
  await expect(page.locator('[data-podcast-key]').first()).toBeVisible();

  const left = await page.evaluate(async () => {
    const answers: ((reply: object) => void)[] = [];
    // Requests now stay open until the test answers them, in the order in which they were made.
    window.apiJson = () => new Promise(resolve => answers.push(resolve));
    window.playQueueAt = async () => true;
    const radio = loadPodcastRadioIntoQueue(1, true, 'old');
    // The song is passed along, so this load ends although no reply comes, while the podcast is
    // still waiting.
    await loadPlaylistIntoQueueById('1', true, '', { seedTracks: [{ id: 'chosen' }] });
    // The first request is the podcast's. Its episode arrives after the later choice and must not
    // enter the queue.
    answers[0]({ programs: [{ id: 'late' }] });
    await radio;
    return playQueue.map(item => item.id);
  });
  expect(left).toEqual(['chosen']);
});
