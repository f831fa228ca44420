/*
 * Calls the player's own request functions inside a browser page, while page routes stand in for
 * the backend and note what was sent. The first tests run as an ordinary browser; the last group
 * takes an Android user agent, with which requests carry a client id and can lead to a remote
 * backend. A route has to be in place before the request it answers, and whatever the page reads
 * at its start has to be set before openPlayer.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

const REMOTE = 'http://backend.test:9000';
/**
 * In lower case, as Playwright gives the names of request headers.
 */
const header = 'x-vorlane-client-id';

test('a browser asks its own origin, and an error answer is an answer', async ({ page }) => {
  await openPlayer(page);
  let sent = {};
  await page.route('**/api/fails', route => {
    sent = route.request().headers();
    return route.fulfill({ status: 500, json: { error: 'busy' } });
  });
  expect(await page.evaluate(() => apiJson('/api/fails', { headers: { 'X-Own': '1' } }))).toEqual({ error: 'busy' });
  expect(sent).toMatchObject({ 'x-own': '1' });
  expect(sent).not.toHaveProperty(header);
});

test('a time-out ends the wait for an answer, unless the caller has a signal of its own', async ({ page }) => {
  await openPlayer(page, { held: true });
  let answer = () => {};
  await page.route('**/api/slow', async route => {
    // Holds the request until the test calls `answer`, which is replaced at each request.
    await new Promise<void>(done => (answer = done));
    // After a time-out the page has dropped the request, and an error from answering it then
    // mustn't fail the test.
    await route.fulfill({ json: 'late' }).catch(() => {});
  });
  const ask = async (own: boolean) => {
    // Starts listening before the page asks, or the request could be missed.
    const asked = page.waitForRequest('**/api/slow');
    const result = page.evaluate(
      own =>
        apiJson('/api/slow', { timeoutMs: 80, signal: own ? new AbortController().signal : undefined }).catch(
          error => error.name,
        ),
      own,
    );
    await asked;
    // Moves the page's clock past the 80 ms before the answer is let go. Without a signal the wait
    // has ended by then; with the caller's own it goes on, and 'late' arrives.
    await page.clock.runFor(100);
    answer();
    return result;
  };
  expect(await ask(false)).toBe('AbortError');
  expect(await ask(true)).toBe('late');
});

test('a backend that gives no answer, or a sign-in page for one, is told as out of reach', async ({ page }) => {
  await openPlayer(page);
  // Never answers, so the time-out has to end the wait.
  await page.route('**/api/mute', () => {});
  await page.route('**/api/hotel', route => route.fulfill({ contentType: 'text/html', body: '<h1>Welcome</h1>' }));
  const tell = (path: string) =>
    page.evaluate(path => apiJson(path, { timeoutMs: 80 }).catch(playbackFailureToastText), path);
  // The failure itself goes through the function that words the toast. Had apiJson resolved, its
  // answer would be compared here and wouldn't match.
  expect(await tell('/api/mute')).toBe('播放失败：音频网络请求超时或服务端不可用');
  expect(await tell('/api/hotel')).toBe('播放失败：音频网络请求超时或服务端不可用');
  // As Safari puts it.
  await page.evaluate(() => (window.fetch = () => Promise.reject(new TypeError('Load failed'))));
  expect(await tell('/api/away')).toBe('播放失败：音频网络请求超时或服务端不可用');
});

test('what a service sends amiss holds nothing up: cut emoji, gaps, numbers as names, endless names', async ({
  page,
}) => {
  await openPlayer(page);
  const asked: string[] = [];
  await page.route('**/api/**', route => {
    asked.push(decodeURIComponent(route.request().url()));
    // One answer serves all the requests, so each reader also meets fields meant for another.
    const songs = [null, { id: 1, name: 1989, artist: 'Ada' }, { id: 2, name: '长'.repeat(1e5), artist: 'Ada' }];
    return route.fulfill({ json: { songs, collections: [null, { key: 'k', title: 'Mine' }] } });
  });
  const found = await page.evaluate(async () => {
    // Half of a surrogate pair, on which encodeURIComponent throws.
    const cut = '\u{1F3B5}'.slice(0, 1);
    const song: Song = { id: 7, name: `Tide ${cut}`, artist: 'Ada' };
    loginStatus = { loggedIn: true };
    playlist = [];
    $input.value = `Tide ${cut}`;
    await Promise.all([
      resolveAlbumGaplessPlaybackData(song),
      fetchLyric(song, trackSwitchToken),
      doSearch($input.value),
      loadPodcastCatalog(),
    ]);
    // `slice` exists on strings and not on numbers, so 1989 must have become text by now. Of three
    // songs two remain, as the null is dropped.
    return {
      names: playlist.map(({ name }) => name!.slice(0, 4)),
      words: playlist.map(song => lyricFallbackTextForSong(song).length < 1000),
      podcasts: document.querySelectorAll('#podcast-list .podcast-card').length,
    };
  });
  expect(found).toEqual({ names: ['1989', '长长长长'], words: [true, true], podcasts: 1 });
  // The half character must reach the address as U+FFFD, the replacement character.
  for (const path of ['/api/song/url?', '/api/search?']) {
    expect(asked.filter(url => url.includes(path) && url.includes('Tide \uFFFD'))).not.toEqual([]);
  }
});

test.describe('in the phone shell', () => {
  test.use({ userAgent: 'Mozilla/5.0 (Linux; Android 14)' });

  test('backend addresses lead to the remote backend, and no others', async ({ page }) => {
    // Runs before the page's own scripts, so the origin is there when they start.
    await page.addInitScript(origin => Object.assign(window, { VORLANE_REMOTE_API_ORIGIN: origin }), REMOTE);
    await page.route(`${REMOTE}/**`, route =>
      route.fulfill({ json: {}, headers: { 'access-control-allow-origin': '*' } }),
    );
    await openPlayer(page);
    // '/apix' merely begins like '/api', and 'api/x' lacks the slash: both stay as they are. No
    // address gives an empty text.
    const addresses = ['/api', '/api/audio?url=x', '/apix', 'api/x', 'https://a.test/api/x', undefined];
    expect(await page.evaluate(list => list.map(address => vorlaneApiUrl(address)), addresses)).toEqual([
      `${REMOTE}/api`,
      `${REMOTE}/api/audio?url=x`,
      '/apix',
      'api/x',
      'https://a.test/api/x',
      '',
    ]);
  });

  test('an installation keeps one id and forgets old accounts once', async ({ page }) => {
    const ids: string[] = [];
    await page.route('**/api/who', route => {
      ids.push(route.request().headers()[header]);
      return route.fulfill({ json: {} });
    });
    await openPlayer(page);
    const left = await page.evaluate(async () => {
      // Puts the storage back to how it was before the clean-up, with an old id and an old
      // playback record for the first request to clear.
      localStorage.removeItem(VORLANE_ANDROID_CLEAN_AUTH_MARKER);
      localStorage.setItem('vorlane-android-client-id-v4', 'old');
      localStorage.setItem(LAST_PLAYBACK_STORE_KEY, '{}');
      await apiJson('/api/who');
      const afterFirst = [
        localStorage.getItem('vorlane-android-client-id-v4'),
        localStorage.getItem(LAST_PLAYBACK_STORE_KEY),
      ];
      // Stored again to show that the second request leaves it alone.
      localStorage.setItem(LAST_PLAYBACK_STORE_KEY, '{}');
      await apiJson('/api/who', { headers: { 'X-Vorlane-Client-Id': 'mine' } });
      return [...afterFirst, localStorage.getItem(LAST_PLAYBACK_STORE_KEY)];
    });
    expect(left).toEqual([null, null, '{}']);
    expect(ids[0]).toMatch(/^android:[0-9a-f]{32}$/);
    // The caller's own 'mine' doesn't replace the installation's id.
    expect(ids[1]).toBe(ids[0]);
  });
});
