/*
 * Checks the song, album and artist views, comments, likes and playlist collecting against an API
 * that is answered inside the test. `openDetails` intercepts the page's requests, answers them
 * from a table of paths and returns a list that goes on filling while the test runs. `held` keeps
 * a reply back, which lets a test act while a request is still open. Tests then compare what the
 * page shows with what it sent. The test of song identifiers makes no use of the table and calls
 * the page's functions directly.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer, repliesHeard } from './player';

// Answers by path; a function sees the request's address and body. What isn't listed gets an empty reply.
type Answer = unknown | ((url: URL, body: any) => unknown);
/**
 * `body` is the parsed JSON of a POST and null for other methods, which is how tests tell a write
 * from a read on the same path.
 */
interface Request {
  path: string;
  query: Record<string, string>;
  body: any;
}

/**
 * The route is set before the player opens, so requests made during loading are caught too. The
 * login states are set after it, over whatever loading left there.
 */
async function openDetails(page: Page, answers: Record<string, Answer>): Promise<Request[]> {
  const requests: Request[] = [];
  await page.route('**/api/**', async route => {
    const url = new URL(route.request().url());
    const answer = answers[url.pathname];
    const body = route.request().method() === 'POST' ? route.request().postDataJSON() : null;
    // Recorded before the answer is awaited, so a request shows up in the list while its reply is
    // still held. Paths missing from the table aren't recorded and can't upset the counts.
    if (answer) requests.push({ path: url.pathname, query: Object.fromEntries(url.searchParams), body });
    // A null answer ends up as an empty object too, because `??` comes after the await.
    const reply = (await (typeof answer === 'function' ? answer(url, body) : answer)) ?? {};
    await route.fulfill({ contentType: 'application/json', body: JSON.stringify(reply) });
  });
  await openPlayer(page);
  await page.evaluate(() => {
    loginStatus = { ...loginStatus, loggedIn: true };
    spotifyLoginStatus = { ...spotifyLoginStatus, loggedIn: true };
    qishuiLoginStatus = { ...qishuiLoginStatus, loggedIn: true, webSession: true };
    // Logged in but without the playback key: the like test relies on this to be told to log in
    // for a Kugou song.
    kugouLoginStatus = { ...kugouLoginStatus, loggedIn: true, playbackKeyReady: false };
  });
  return requests;
}

const toast = (page: Page) => page.locator('#toast');
const heading = (page: Page) => page.locator('#track-detail-heading');
const song: Song = { id: 7, name: 'Seven', artist: 'Ada / Bo', albumId: 70, artistId: 700 };

// A reply that waits until the test lets it go.
function held(reply: unknown) {
  // The promise runs its executor at once, so `release` is the real resolver by the time `held`
  // returns. The gate opens for good: requests made after the release are answered without
  // waiting.
  let release = () => {};
  const gate = new Promise<void>(resolve => (release = resolve));
  return { answer: () => gate.then(() => reply), release: () => release() };
}

test('a reply or a search that comes late leaves the view opened since alone', async ({ page }) => {
  const album = held({ album: { name: 'Late album' }, songs: [] });
  const search = held({ songs: [{ id: 1, name: 'Other', artist: 'Cy', artistId: 5 }] });
  await openDetails(page, { '/api/album/detail': album.answer, '/api/search': search.answer });

  await page.evaluate(song => openTrackDetailModal('album', song), song);
  await page.evaluate(song => openTrackDetailModal('song', song), song);
  // The wait is set up before the release, or the response could pass unnoticed.
  const albumReply = page.waitForResponse('**/api/album/detail*');
  album.release();
  await albumReply;
  await expect(page.locator('.detail-title')).toHaveText('Seven');

  // The song has no artist id, so the page must search for one first. `void` keeps evaluate from
  // waiting for that held search, and the next step opens another view meanwhile.
  await page.evaluate(() => void openArtistDetailForSong({ name: 'Nameless', artist: 'Cy & Di' }));
  await page.evaluate(song => openTrackDetailModal('song', song), song);
  const searchReply = page.waitForResponse('**/api/search*');
  search.release();
  await searchReply;
  await repliesHeard(page);
  await expect(heading(page)).toHaveText('歌曲详情');

  // The same request again with nothing opened in between. It shows that the search does lead to
  // the artist view, so the check above didn't pass just because the search was useless.
  await page.evaluate(() => openArtistDetailForSong({ name: 'Nameless', artist: 'Cy & Di' }));
  await expect(heading(page)).toHaveText('歌手详情');
  await expect(page.locator('.detail-sub')).toHaveText('来自当前播放 · Other');
});

test('an album plays in its own order, and its gapless switch stays as the listener set it', async ({ page }) => {
  // The angle brackets would vanish from the row if the name were inserted as markup.
  const songs = [1, 2, 3].map(id => ({ id, name: `Track <${id}>`, artist: 'Ada', albumId: 70, duration: 65_000 }));
  const album = held({ provider: 'netease', album: { name: 'Album', artist: 'Ada', id: 70 }, songs });
  // A stream that never comes keeps the queue at the song that was chosen; one refused would move it on.
  await openDetails(page, { '/api/album/detail': album.answer, '/api/song/url': held(null).answer });
  await page.evaluate(song => openTrackDetailModal('album', song), song);
  const gapless = page.locator('#album-gapless-toggle');
  await expect(gapless).toHaveText('无缝衔接 开');
  // Switched off while the album is still loading, so that the reply arriving next has a chance to
  // undo the choice.
  await gapless.click();
  album.release();
  const rows = page.locator('#album-song-list .media-row');
  await expect(rows).toHaveCount(3);
  await expect(rows.nth(2)).toContainText('Track <3>');
  await expect(gapless).toHaveText('无缝衔接 关');

  // Shuffle is on to show that it doesn't touch an album: the third row gives index 2 in a queue
  // still ordered 1, 2, 3. The songs carry their album key and a place counted from 0 even with
  // the gapless switch off.
  await page.evaluate(() => void (playMode = 'shuffle'));
  await rows.nth(2).press('Enter');
  const queued = await page.evaluate(() => ({
    currentIdx,
    marks: playQueue.map(song => [song.id, song.__albumGaplessKey, song.__albumTrackIndex]),
  }));
  expect(queued).toEqual({
    currentIdx: 2,
    marks: [
      [1, 'netease:70', 0],
      [2, 'netease:70', 1],
      [3, 'netease:70', 2],
    ],
  });
  await expect(page.locator('#track-detail-modal')).toBeHidden();

  // A song with no album id leaves nothing to link or collect, so the switch is off and disabled
  // and the collection button is absent.
  await page.evaluate(() => openTrackDetailModal('album', { provider: 'kugou', hash: 'AB', name: 'No album' }));
  await expect(gapless).toBeDisabled();
  await expect(gapless).toHaveText('无缝衔接 关');
  await expect(page.locator('#album-collection-toggle')).toHaveCount(0);
});

test('an artist page is shown only when it is the song’s artist', async ({ page }) => {
  // The answer returns this same object for each request, so changing the name below changes the
  // next reply.
  const reply = { artist: { name: 'Zed', avatar: '' }, songs: [{ id: 1, name: 'Hit' }] };
  await openDetails(page, { '/api/artist/detail': () => reply });
  await page.evaluate(song => openTrackDetailModal('artist', song), song);
  await expect(page.locator('#artist-hot-songs')).toHaveText('歌手资料与当前歌曲不匹配，已停止展示错误主页。');
  await expect(page.locator('.detail-title')).toHaveText('Ada / Bo');
  // Case, spaces and brackets don't count in the comparison, and matching one of the two artists
  // in `Ada / Bo` is enough.
  reply.artist.name = ' (BO) ';
  await page.evaluate(song => openTrackDetailModal('artist', song), song);
  await expect(page.locator('#artist-hot-songs .media-row')).toHaveCount(1);
});

test('comments are read as text and written with the service’s reason when it refuses', async ({ page }) => {
  // Months count from 0 here, so 2 is March and the label reads 3月5日. The second comment has no
  // user, likes or time, and its line shrinks to the default name.
  const comments = [
    { user: { nickname: '<i>Bo</i>' }, likedCount: 3, time: new Date(2026, 2, 5).getTime(), content: '<b>hi</b>' },
    { content: 'plain' },
  ];
  // `success` alone isn't enough: with `created: false` the comment counts as refused.
  let refusal: object | null = { success: true, created: false, message: 'too loud' };
  const requests = await openDetails(page, {
    '/api/song/comments': (_: URL, body: unknown) => (body ? (refusal ?? { success: true }) : { comments }),
  });
  await page.evaluate(song => openTrackDetailModal('song', song), song);
  const items = page.locator('.detail-comment');
  await expect(items.locator('small')).toHaveText(['<i>Bo</i> · 3 赞 · 3月5日', '音乐用户']);
  await expect(items.first().locator('p')).toHaveText('<b>hi</b>');

  const input = page.locator('#detail-comment-input');
  const send = page.locator('#detail-comment-submit');
  await input.fill('   ');
  await send.click();
  await expect(toast(page)).toHaveText('先输入评论内容');
  // The text is trimmed for sending but stays as typed in the box after a refusal, so the listener
  // can try again.
  await input.fill(' lovely ');
  await send.click();
  await expect(toast(page)).toHaveText('评论发布失败: too loud');
  await expect(input).toHaveValue(' lovely ');
  refusal = null;
  await send.click();
  await expect(toast(page)).toHaveText('评论已发布');
  await expect(input).toHaveValue('');
  await expect(send).toHaveText('发送');
  // Two posts, one refused and one accepted. The blank comment was stopped in the page, and the
  // numeric id travels as a string.
  expect(requests.filter(({ body }) => body).map(({ body }) => body)).toEqual(
    Array(2).fill({ id: '7', content: 'lovely' }),
  );
});

test('a song is known to its account by the identifiers of its service', async ({ page }) => {
  await openPlayer(page);
  // Each case holds a song, its key and its identifiers. Kugou hashes are lowered, so `ABC` and
  // `abc` become one; a Spotify id is cut from the end of the URI; a repeated `p` is kept once;
  // and a local file has no account identity at all.
  const cases: [Song, string, string[]][] = [
    [{ id: 7 }, 'netease:7', ['7']],
    [{ provider: 'kugou', hash: 'ABC', fileHash: 'abc' }, 'kugou:abc', ['abc']],
    [{ provider: 'spotify', uri: 'spotify:track:xyz' }, 'spotify:xyz', ['xyz']],
    [{ provider: 'qishui', providerSongId: 'p', trackId: 't', id: 'p' }, 'qishui:p', ['p', 't']],
    [{ type: 'local', name: 'Mine' }, '', []],
  ];
  const seen = await page.evaluate(
    songs => songs.map(song => [songAccountStateKey(song), songAccountIdentityValues(song)]),
    cases.map(([song]) => song),
  );
  expect(seen).toEqual(cases.map(([, key, values]) => [key, values]));
});

test('a like shows at once, is sent once and goes back when refused', async ({ page }) => {
  const like = held({ success: false, message: 'AUTH_REQUIRED' });
  const requests = await openDetails(page, { '/api/song/like': like.answer });
  // The song starts out liked, so the first toggle takes the heart away. The second comes while
  // the first is still waiting and must be ignored: the single request below has `like` false.
  await page.evaluate(song => {
    playQueue = [song];
    currentIdx = 0;
    markSongsLiked([song], true);
    void toggleLikeCurrent();
    void toggleLikeCurrent();
  }, song);
  const heart = page.locator('#heart-btn');
  await expect(heart).toHaveClass(/busy/);
  await expect(heart).not.toHaveClass(/liked/);
  like.release();
  await expect(toast(page)).toHaveText('网易云音乐登录状态已失效，请重新登录');
  await expect(heart).toHaveClass(/liked/);
  await expect(heart).not.toHaveClass(/busy/);
  expect(requests.map(({ body }) => [body.id, body.like])).toEqual([['7', false]]);

  // Out of the queue, the song still stands in the control bar.
  await page.evaluate(() => {
    // Song 8 would become the current one when 7 is removed, yet the like must still go to 7.
    // Returning the promise makes evaluate wait, so the request is in the list when it is
    // compared.
    playQueue.push({ id: 8 });
    removeFromQueue(0);
    clearQueue();
    return toggleLikeCurrent();
  });
  expect(requests.map(({ body }) => body.id)).toEqual(['7', '7']);

  // Emptied so that a refusal which asks for a login can't open a dialog during the loop.
  await page.evaluate(() => Object.assign(window, { showLoginModal() {} }));
  const refusals: [Song, string][] = [
    [{ provider: 'qq', mid: 'm' }, 'QQ 音乐当前仅支持读取账号收藏，暂不支持写回'],
    [{ type: 'local' }, '本地文件暂不支持同步红心'],
    [{ provider: 'kugou', hash: 'h' }, '登录酷狗音乐后可同步账号收藏'],
  ];
  for (const [song, message] of refusals) {
    await page.evaluate(song => toggleLikeSong(song), song);
    await expect(toast(page)).toHaveText(message);
  }
});

test('liked states are asked for in batches, and an incomplete list takes no heart away', async ({ page }) => {
  // Builds an answer that gives the same value to every id asked for and says that the list is
  // incomplete.
  const liked = (value: boolean) => (url: URL) => ({
    complete: false,
    liked: Object.fromEntries((url.searchParams.get('ids') ?? '').split(',').map(id => [id, value])),
  });
  const requests = await openDetails(page, {
    '/api/song/like/check': liked(true),
    '/api/spotify/song/like/check': liked(false),
    '/api/qishui/song/like/check': liked(false),
  });
  await page.evaluate(() => {
    const from = (count: number, provider: string) =>
      Array.from({ length: count }, (_, i): Song => ({ provider, id: `${provider}${i}` }));
    const songs = [...from(450, 'netease'), ...from(41, 'spotify'), ...from(1, 'qishui')];
    markSongsLiked(songs.slice(450), true);
    // The songs are passed twice to show that duplicates aren't asked for again. 450 Netease songs
    // go out as 200, 200 and 50, 41 Spotify songs as 40 and 1, and the Qishui song alone: six
    // requests. Their order isn't fixed, so the sizes are sorted.
    syncLikeStatusForSongs([...songs, ...songs]);
  });
  await expect.poll(() => requests.length).toBe(6);
  expect(requests.map(({ query }) => query.ids.split(',').length).sort((a, b) => a - b)).toEqual([
    1, 1, 40, 50, 200, 200,
  ]);
  const state = () =>
    page.evaluate(() => ['netease:netease449', 'spotify:spotify40', 'qishui:qishui0'].map(key => likedSongMap[key]));
  // Spotify and Qishui both answer false for songs marked as liked. Spotify's answer is taken,
  // while for Qishui an incomplete list proves nothing and the heart stays.
  await expect.poll(state).toEqual([true, false, true]);
});

test('a song is collected into a playlist, or the listener reads why not', async ({ page }) => {
  let refusal: object = { success: false, message: 'playlist does not exist' };
  const requests = await openDetails(page, {
    '/api/playlist/add-song': () => refusal,
    '/api/playlist/create': { success: true, playlist: { id: 99 } },
    '/api/playlist/tracks': { tracks: [], total: 1000 },
  });
  await page.evaluate(song => {
    // The account has no playlists until the test gives it some.
    Object.assign(window, { refreshUserPlaylists: async () => {} });
    openCollectModal(song);
  }, song);
  const rows = page.locator('[data-collect-pid]');
  await expect(page.locator('#collect-list')).toHaveText('还没有可写入的歌单，可以先新建一个');

  // One row remains of three: a followed playlist can't be written to, and a Spotify playlist
  // can't take this song, which without a provider counts as Netease.
  await page.evaluate(() => {
    userPlaylists = [
      { id: 1, name: 'Mine "&" <yours>', trackCount: 3 },
      { id: 2, name: 'Followed', subscribed: true },
      { id: 3, name: 'Elsewhere', provider: 'spotify' },
    ];
    renderCollectModal();
  });
  await expect(rows).toHaveCount(1);
  await expect(rows).toContainText('Mine "&" <yours>');

  // "Already there" must not be read from the word "exist" alone: the first two answers contain it
  // and mean a missing playlist. The last has no `success` field and is known by its error code.
  const answers: [object, string][] = [
    [refusal, '收藏失败: playlist does not exist'],
    [{ success: false, error: 'PLAYLIST_NOT_EXIST' }, '收藏失败: PLAYLIST_NOT_EXIST'],
    [{ success: false, message: 'Track already there' }, '歌曲已在歌单中'],
    [{ success: false, message: '歌曲已存在' }, '歌曲已在歌单中'],
    [{ error: 'INSUFFICIENT_SCOPE' }, '当前授权缺少收藏写入权限，请重新授权'],
  ];
  for (const [answer, message] of answers) {
    refusal = answer;
    await rows.click();
    await expect(toast(page)).toHaveText(message);
  }

  refusal = { success: true };
  await page.locator('#collect-new-name').fill(' New ');
  // Two presses almost at once must create one playlist, with its name trimmed. The song then goes
  // into the new playlist by the id from the reply, 99.
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.press('Enter')]);
  await expect(toast(page)).toHaveText('已收藏到歌单');
  await expect(page.locator('#collect-modal')).toBeHidden();
  const created = requests.filter(({ path }) => path.endsWith('create')).map(({ body }) => body);
  expect(created).toEqual([{ name: 'New' }]);
  expect(requests.findLast(({ path }) => path.endsWith('add-song'))?.body).toEqual({ pid: 99, id: '7', song });

  // Looked for on the first and the last page.
  const pages = () => requests.filter(({ path }) => path.endsWith('tracks')).map(({ query }) => query);
  await expect.poll(() => pages().length).toBeGreaterThan(1);
  // With 1000 tracks and pages of 200 the last page starts at 800. Further looks may follow, so
  // just the first two are compared.
  expect(pages().slice(0, 2)).toEqual([
    { id: '99', limit: '200' },
    { id: '99', limit: '200', offset: '800' },
  ]);
});
