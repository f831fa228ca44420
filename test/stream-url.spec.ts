/*
 * Checks which address the player asks for when it wants a song's stream, and what it makes of the
 * answer. The tests answer `song/url` with canned replies, call the page's own global functions
 * through `page.evaluate`, and compare either the request that left the page or the value that
 * came back. `streamRequest` ties both ends together and serves the first two tests. The retry
 * tests swap the page's `playQueueAt` for a stub, so that a start is recorded instead of played.
 * The last test is about queue keys and needs no answer from the backend.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.beforeEach(({ page }) => openPlayer(page));

// Asks for the song's stream and tells what reached the backend, undecoded.
async function streamRequest(page: Page, song: Song, quality?: string) {
  // The wait is set up before the page makes its call, since a request that left earlier would be
  // missed. `Promise.all` also waits for that call to end, so the request needs an answer before
  // this goes on.
  const [request] = await Promise.all([
    page.waitForRequest(/song\/url/),
    page.evaluate(([song, quality]) => resolveAlbumGaplessPlaybackData(song, quality), [song, quality] as const),
  ]);
  // `search` keeps the escapes as they were sent, where `searchParams` would decode them and hide
  // a missing `%2F` or `%1F`.
  const { pathname, search } = new URL(request.url());
  return pathname + search;
}

const artists = [
  { id: 11, name: 'A' },
  { id: 12, name: 'B' },
];

/**
 * Whole strings are compared, so the order of the parameters counts as well. A flag that is 0 or
 * absent is sent empty: `fee: 1` gives `fee=1`, but `fee: 0` gives `fee=`. In the first row `dt:
 * 2000` and `duration: 2` lead to `duration=2000`. `need_vip` leaves Kugou's `vipRequired` empty,
 * while Qishui turns it into two flags.
 */
const requests: [what: string, song: Song, address: string][] = [
  [
    'NetEase gets what it takes to find another copy',
    { id: 5, name: 'Moon & Sun', artist: 'A/B', artists, album: { id: 3, name: 'Sky' }, dt: 2000, duration: 2 },
    '/api/song/url?id=5&name=Moon%20%26%20Sun&artist=A%2FB&artistId=11&artistIds=11%2C12&artistNames=A%1FB&album=Sky' +
      '&duration=2000&excludeIds=&skipDirect=&quality=hires',
  ],
  [
    'raw artist records stand in for an empty list',
    { id: 5, title: 'Moon', artists: [], ar: [artists[1]] },
    '/api/song/url?id=5&name=Moon&artist=&artistId=12&artistIds=12&artistNames=B&album=&duration=0&excludeIds=' +
      '&skipDirect=&quality=hires',
  ],
  [
    'QQ Music learns of a membership from the fee alone',
    { provider: 'qq', mid: 'm1', media_mid: 'f1', fee: 1, privilege: 0 },
    '/api/qq/song/url?mid=m1&mediaMid=f1&vipRequired=1&needVip=&onlyVipPlayable=&privilege=&fee=1&quality=lossless',
  ],
  [
    'Kugou reads fewer flags',
    { hash: 'h', mixSongId: 9, need_vip: true, fee: 0 },
    '/api/kugou/song/url?hash=h&albumId=&albumAudioId=9&mixSongId=9&hqHash=&sqHash=&resHash=&vipRequired=&privilege=' +
      '&fee=&quality=lossless',
  ],
  [
    'Qishui',
    { source: 'qishui', id: '7', need_vip: true },
    '/api/qishui/song/url?id=7&vipRequired=1&needVip=1&onlyVipPlayable=&privilege=&fee=&quality=standard',
  ],
  [
    'Spotify, by its address only',
    { spotifyUri: 'spotify:track:x' },
    '/api/spotify/song/url?id=&spotifyId=&uri=spotify%3Atrack%3Ax&quality=standard',
  ],
];

test('each service is asked in its own words', async ({ page }) => {
  await page.route(/song\/url/, route => route.fulfill({ json: {} }));
  for (const [what, song, address] of requests) expect(await streamRequest(page, song), what).toBe(address);
  expect(
    await page.evaluate(() => resolveAlbumGaplessPlaybackData({ localUrl: 'blob:x', id: 1 })),
    'a local file has its own address',
  ).toBeNull();
});

test('a request asks for what the account and the track allow', async ({ page }) => {
  await page.route(/song\/url/, route => route.fulfill({ json: {} }));
  const quality = async (song: Song, override?: string) =>
    new URLSearchParams(await streamRequest(page, song, override)).get('quality');
  // The steps build on one another: the same wish is sent as `hires` before the login and as
  // `jymaster` after it.
  await page.evaluate(() => setProviderPlaybackQuality('netease', 'master'));
  expect(await quality({ id: 1 })).toBe('hires');
  await page.evaluate(() => (loginStatus = { loggedIn: true, vipLevel: 'svip' }));
  expect(await quality({ id: 1 })).toBe('jymaster');
  expect(await quality({ id: 1 }, 'sq')).toBe('lossless');
  // The cap belongs to one track: id 1 falls from `jymaster` to `lossless`, and id 2 keeps
  // `jymaster`.
  await page.evaluate(() => markPlaybackQualityRuntimeCap({ id: 1 }, 'netease', 'lossless'));
  expect(await quality({ id: 1 })).toBe('lossless');
  expect(await quality({ id: 1 }, 'hires'), 'the ceiling holds for an override too').toBe('lossless');
  expect(await quality({ id: 2 })).toBe('jymaster');
});

test.describe('the next copy of a track whose stream will not start', () => {
  // Starts of queue items are recorded, and play as `plays` says.
  const retry = (page: Page, data: SongUrlReply, { depth = 0, plays = true, superseded = false } = {}) =>
    page.evaluate(
      async ([data, depth, plays, superseded]) => {
        const starts: any[] = [];
        Object.assign(window, {
          sourceFallbackRecoveryFromOptions: () => null,
          awaitSourceFallbackBudget: (result: unknown) => result,
          playQueueAt: async (idx: number, opts: any) => {
            starts.push([
              idx,
              opts.neteaseSourceMatchRetryDepth,
              opts.preResolvedPlaybackData.url,
              opts.qualityOverride,
            ]);
            // The retry's own start moves the token on, as a foreign one would. To answer `true`
            // here, the retry can't take a changed token alone for a sign that it was overtaken.
            trackSwitchToken++;
            await null;
            return superseded ? undefined : plays;
          },
        });
        const opts = { neteaseSourceMatchRetryDepth: depth };
        const result = await retryNeteaseSourceMatchPlayback({ id: 1 }, data, 4, trackSwitchToken, opts, 'lossless');
        return { result, starts };
      },
      [data, depth, plays, superseded] as const,
    );
  // Text and numbers are mixed, and the served copy, 7, isn't among the tried ones yet. The
  // request has to name all three, as `5,6,7`.
  const served: SongUrlReply = { url: 'a', sourceMatch: true, sourceMatchTriedIds: ['5', 6], resolvedNeteaseId: 7 };
  const next = { url: 'b', sourceMatch: true };

  test('is asked for without those that were tried, and played', async ({ page }) => {
    let asked = '';
    await page.route(/song\/url/, route => {
      asked = route.request().url();
      return route.fulfill({ json: next });
    });
    expect(await retry(page, served, { depth: 1 })).toEqual({ result: true, starts: [[4, 2, 'b', 'lossless']] });
    const params = new URL(asked).searchParams;
    expect([params.get('excludeIds'), params.get('skipDirect'), params.get('quality')]).toEqual([
      '5,6,7',
      '1',
      'lossless',
    ]);
    expect((await retry(page, served, { plays: false })).result).toBe(false);
    expect((await retry(page, served, { superseded: true })).result).toBe(false);
  });

  test('is left to the other services when there is none', async ({ page }) => {
    await page.route(/song\/url/, route => route.fulfill({ json: { url: 'c' } }));
    const none = { result: null, starts: [] };
    // The reply has an address but no `sourceMatch`, so it doesn't count as another copy.
    expect(await retry(page, served), 'an answer with another source').toEqual(none);
    expect(await retry(page, served, { depth: 3 }), 'the third retry failed').toEqual(none);
    // Three tried ids and the served 7 make four.
    expect(await retry(page, { ...served, sourceMatchTriedIds: [1, 2, 3] }), 'four were tried').toEqual(none);
    await page.unroute(/song\/url/);
    await page.route(/song\/url/, route => route.abort());
    expect(await retry(page, served), 'no network').toEqual(none);
  });

  test('is forgotten when another track starts meanwhile', async ({ page }) => {
    await page.route(/song\/url/, async route => {
      // The token moves while the answer is under way. The result is then `false`, unlike the
      // `null` of a search that found no copy.
      await page.evaluate(() => trackSwitchToken++);
      await route.fulfill({ json: next });
    });
    expect(await retry(page, served)).toEqual({ result: false, starts: [] });
  });
});

test('a track keeps its identity whatever its record calls it', async ({ page }) => {
  // Where several ids compete, the row shows which one wins: `songmid` before `hash` and `id` for
  // `qq`. An empty `hash` is passed over, but 0 counts as an id, as in `podcast:0` and `song:0`.
  const keys: [Song, string][] = [
    [{ provider: 'qq', hash: 'h', songmid: 's', id: 1 }, 'qq:s'],
    [{ hash: '', audioHash: 'a', id: 1 }, 'kugou:a'],
    [{ spotifyUri: 'spotify:track:x' }, 'spotify:spotify:track:x'],
    [{ type: 'podcast', programId: 0, id: 3 }, 'podcast:0'],
    [{ type: 'local', localKey: 'a.mp3:1:2', id: 1 }, 'local:a.mp3:1:2'],
    [{ source: 'qishui', id: 0 }, 'song:0'],
    [{ name: 'Moon' }, 'Moon|'],
  ];
  expect(
    await page.evaluate(
      songs => songs.map(song => queueItemKey(song)),
      keys.map(([song]) => song),
    ),
  ).toEqual(keys.map(([, key]) => key));
});
