/*
 * Drives a running backend over HTTP and checks its answers on sound, pictures, lyrics, accounts,
 * playlists and planned crossings between songs. Most tests look a song up by its exact title with
 * `find`, hand its id to the route for the sound's address, and read that address through
 * `/api/audio`. Accounts are kept apart by a client id header that `listener` puts on its calls;
 * calls on the bare `request` carry none. Within a test, a sign-in has to come before the calls
 * that rely on it.
 */
import { expect, test, type APIRequestContext } from '@playwright/test';

const services = ['netease', 'qq', 'kugou', 'qishui', 'spotify'];
/**
 * Netease has no path segment of its own: its search is `/api/search`, while that of qq is
 * `/api/qq/search`.
 */
const prefix = (service: string) => (service === 'netease' ? '/api' : `/api/${service}`);

// A listener of one's own, signed in with the word that chooses the account.
function listener(request: APIRequestContext, name: string) {
  // The name travels with each call, so several listeners can share one `request` and still be
  // signed in differently, as `free` and `member` are below.
  const headers = { 'X-Vorlane-Client-Id': `android:${name}` };
  return {
    get: async (path: string, params: Record<string, string | number> = {}) =>
      (await request.get(path, { params, headers })).json(),
    // The body is read as JSON whatever the status, so a refusal comes back as an object to
    // compare and not as a thrown error.
    post: async (path: string, data: object) => (await request.post(path, { data, headers })).json(),
  };
}

async function find(request: APIRequestContext, title: string, service = 'netease') {
  const { songs } = await (await request.get(`${prefix(service)}/search`, { params: { keywords: title } })).json();
  // A search may bring other songs too, so only an exact title counts. Without one the result is
  // undefined, and the caller fails as soon as it reads `id`.
  return songs.find((song: { name: string }) => song.name === title);
}

test('sound comes in any byte range', async ({ request }) => {
  const song = await find(request, '三十秒日落');
  const { url } = await (await request.get('/api/song/url', { params: { id: song.id } })).json();
  // Without an argument no range header is sent at all; that call fetches the whole file, against
  // which the parts are compared.
  const read = (range?: string) => request.get('/api/audio', { params: { url }, headers: range ? { range } : {} });
  const answer = await read();
  const whole = await answer.body();
  expect(answer.status()).toBe(200);
  expect(answer.headers()['accept-ranges']).toBe('bytes');
  // 30 s of 44,100 frames with 4 bytes each make 5,292,000 bytes, so the file must be longer than
  // a 30-second preview.
  expect(whole.length).toBeGreaterThan(30 * 44100 * 4);
  const size = whole.length;
  // Each row holds the header, the first byte and the end, which is not included. HTTP counts the
  // last byte in, so `bytes=0-99` becomes 0 and 100, and the answer's header is built with `end -
  // 1`. `bytes=-50` means the last 50 bytes, and an end beyond the file is cut to its size.
  const ranges: [string, number, number][] = [
    ['bytes=0-99', 0, 100],
    ['bytes=40-300000', 40, 300001],
    [`bytes=${size - 5000}-`, size - 5000, size],
    ['bytes=-50', size - 50, size],
    [`bytes=10-${size * 2}`, 10, size],
  ];
  for (const [range, start, end] of ranges) {
    const part = await read(range);
    expect(part.status(), range).toBe(206);
    expect(part.headers()['content-range'], range).toBe(`bytes ${start}-${end - 1}/${size}`);
    expect((await part.body()).equals(whole.subarray(start, end)), range).toBe(true);
  }
  // The last byte is `size - 1`, so a range that begins at `size` has nothing to deliver.
  expect((await read(`bytes=${size}-`)).status()).toBe(416);
});

test('songs that nobody reads any more make way for the one that is waited for', async ({ baseURL }) => {
  // The promise settles only when the whole requested range has arrived, and the signal lets a
  // reader leave before that.
  const read = (song: number, range: string, signal?: AbortSignal) =>
    fetch(`${baseURL}/media/songs/${song}.wav`, { headers: { range }, signal }).then(answer => answer.arrayBuffer());
  // Numbers run from 200 to 9199, and one run uses the 17 from `song` to `song + 16`.
  const song = 200 + (Date.now() % 9000); // a kept song needn't be made again
  const leave = new AbortController();
  const left = Array.from({ length: 16 }, (_, index) => read(song + index, 'bytes=0-', leave.signal));
  // Waiting for these bytes makes sure the backend is already at work on the songs before their
  // readers leave.
  await read(song, 'bytes=0-99');
  leave.abort();
  // Aborted reads reject, which `Promise.all` would turn into a failure of the test. Here they
  // only have to be over before the race begins.
  await Promise.allSettled(left);
  // Both reads start together and the first to finish gives its name. If work on the songs that
  // were left still went first, the end of `song` could overtake the start of the wanted one.
  const first = await Promise.race([
    read(song + 16, 'bytes=0-99').then(() => 'the start of the wanted song'),
    read(song, 'bytes=-99').then(() => 'the end of a song that was left'),
  ]);
  expect(first).toBe('the start of the wanted song');
});

test('the proxies serve nothing but their own addresses', async ({ request }) => {
  for (const url of ['http://127.0.0.1:1/secret', 'file:///etc/passwd', 'http://x/media/covers/../../x.jpg', '', 'x']) {
    for (const proxy of ['/api/audio', '/api/cover']) {
      expect((await request.get(proxy, { params: { url } })).status(), `${proxy} ${url}`).toBe(404);
    }
  }
});

test("a folder's address leads to its page", async ({ request }) => {
  // Redirects are followed, so a path without its last slash may answer directly or lead on to the
  // page.
  for (const path of ['/app', '/app/', '/app/desktop-lyrics', '/app/desktop-lyrics/']) {
    expect(await (await request.get(path)).text(), path).toContain('<html');
  }
  expect((await request.get('/app/css/')).status()).toBe(404);
});

test('nothing is served under a foreign name that leads here', async ({ request, baseURL }) => {
  const { port } = new URL(baseURL!);
  // Even `/none` has to give 403 and not 404, so the host name is judged before the path is looked
  // up.
  for (const path of ['/app/', '/app/manifest.json', '/api/login/status', '/media/covers/sea-1.jpg', '/none']) {
    // Two of these names begin with a local one, so comparing only the beginning would let them
    // through.
    for (const name of [`rebound.test:${port}`, 'localhost.rebound.test', '127.0.0.1.rebound.test', '10.0.0.1']) {
      const answer = await request.get(path, { headers: { host: name } });
      expect(answer.status(), `${name}${path}`).toBe(403);
      expect(await answer.text()).toContain('HOSTS');
    }
  }
  for (const name of [`localhost:${port}`, '[::1]', '127.0.0.1']) {
    expect((await request.get('/api/login/status', { headers: { host: name } })).ok(), name).toBe(true);
  }
});

test('one recording plays from every service, with its picture and its words', async ({ request }) => {
  const { get, post } = listener(request, 'everywhere');
  const guest = listener(request, 'guest');
  // Spotify has no entry: its turn signs nobody in and skips the two checks on a signed-in stream.
  const signIns: Record<string, [string, object]> = {
    netease: ['/api/login/cookie', { cookie: 'MUSIC_U=vip' }],
    qq: ['/api/qq/login/cookie', { cookie: 'uin=1; qqmusic_key=vip; qm_keyst=vip' }],
    kugou: ['/api/kugou/login/cookie', { cookie: 'KuGoo=vip; token=vip; userid=1; kg_mid=1' }],
    qishui: ['/api/qishui/login/token', { token: 'Bearer vip-token' }],
  };
  for (const service of services) {
    if (signIns[service]) await post(...signIns[service]);
    const song = await find(request, '霓虹慢车', service);
    expect(song, service).toMatchObject({ provider: service, artist: '北岸电台' });
    // The services know a song by different fields. Missing ones are sent as empty strings, so one
    // query fits every route.
    const ids = { id: song.id, mid: song.mid ?? '', hash: song.hash ?? '' };
    const lyrics = await get(`${prefix(service)}/lyric`, ids);
    expect(lyrics.lyric, service).toContain(']末班车驶过没有名字的站');
    const picture = await request.get('/api/cover', { params: { url: song.cover } });
    expect(picture.headers()['content-type']).toBe('image/jpeg');
    const stream = await get(`${prefix(service)}/song/url`, ids);
    if (signIns[service]) expect(stream, service).toMatchObject({ provider: service, loggedIn: true });
    if (signIns[service]) expect(stream.url, service).toMatch(/^http/);
    if (service === 'qishui' || service === 'spotify') {
      // The guest has another client id, so the sign-in made a moment ago under `everywhere` must
      // not count for it.
      expect(await guest.get(`${prefix(service)}/song/url`, ids)).toMatchObject({ reason: 'login_required' });
    }
  }
});

test('memberships and refusals', async ({ request }) => {
  const free = listener(request, 'free');
  const member = listener(request, 'member');
  await free.post('/api/login/cookie', { cookie: 'MUSIC_U=none' });
  await member.post('/api/login/cookie', { cookie: 'MUSIC_U=svip' });
  const { id } = await find(request, '金色剧场');
  const preview = await free.get('/api/song/url', { id });
  expect(preview).toMatchObject({ trial: true, vipLevel: 'none' });
  // One byte is enough, because the answer's header also tells the full size: a 44-byte WAV header
  // and 30 s of sound, 5,292,044 bytes.
  const clip = await request.get('/api/audio', { params: { url: preview.url }, headers: { range: 'bytes=0-0' } });
  expect(clip.headers()['content-range']).toBe(`bytes 0-0/${44 + 30 * 44100 * 4}`);
  expect(await member.get('/api/song/url', { id, quality: 'jymaster' })).toMatchObject({ level: 'jymaster' });

  // The member has the `svip` cookie, so these refusals come from the song and not from a lacking
  // membership.
  for (const [title, reason] of [
    ['只卖一次', 'paid_required'],
    ['下架的夏天', 'copyright_unavailable'],
    ['无人接听', 'url_unavailable'],
  ]) {
    const song = await find(request, title);
    const answer = await member.get('/api/song/url', { id: song.id });
    expect(answer, title).toMatchObject({ reason });
    expect(answer.url, title).toBeUndefined();
  }

  // The first copy is broken; asked again without it, the second plays.
  const copied = await find(request, '第二替身');
  const first = await member.get('/api/song/url', { id: copied.id });
  expect((await request.get('/api/audio', { params: { url: first.url } })).status()).toBe(404);
  // The ids tried the first time go back as a comma-separated list, so that the broken copy isn't
  // chosen again.
  const second = await member.get('/api/song/url', {
    id: copied.id,
    excludeIds: first.sourceMatchTriedIds.join(','),
    skipDirect: 1,
  });
  expect(second.sourceMatch).toBe(true);
  const sound = await request.get('/api/audio', { params: { url: second.url }, headers: { range: 'bytes=0-9' } });
  expect(sound.status()).toBe(206);
});

test('the movements of an album flow into each other', async ({ request }) => {
  // A frame is 4 bytes, of which only the first 16-bit sample is read. The range must therefore
  // begin on a frame and hold a multiple of 4 bytes.
  const samples = async (title: string, range: string) => {
    const { id } = await find(request, title);
    const { url } = await (await request.get('/api/song/url', { params: { id } })).json();
    const body = await (await request.get('/api/audio', { params: { url }, headers: { range } })).body();
    return Array.from({ length: body.length / 4 }, (_, frame) => body.readInt16LE(frame * 4));
  };
  // The last 2000 bytes of one song and the first 2000 after the other's 44-byte header give 500
  // samples each.
  const joined = [...(await samples('春汛', 'bytes=-2000')), ...(await samples('长夏', 'bytes=44-2043'))];
  const steps = joined.slice(1).map((value, index) => Math.abs(value - joined[index]));
  // `steps[i]` is the jump from sample `i` to `i + 1`, so 499 is the one from the last sample of
  // the first song to the first of the second.
  const atJoin = steps[499];
  // Silence would join without a jump too, so the sound must be loud enough for the next check to
  // mean something.
  expect(Math.max(...joined.map(Math.abs))).toBeGreaterThan(1000);
  expect(atJoin).toBeLessThanOrEqual(Math.max(...steps.slice(0, 499)) * 1.5);
});

test('a long playlist comes page by page, and keeps what is added', async ({ request }) => {
  const { get, post } = listener(request, 'keeper');
  await post('/api/login/cookie', { cookie: 'MUSIC_U=hoarder' });
  const lists = await get('/api/user/playlists', { paged: 1, limit: 200, offset: 200 });
  expect(lists.total).toBeGreaterThan(250);
  // The second page holds what the first 200 leave: with a total of 260 it would be 60 lists.
  expect(lists.playlists).toHaveLength(lists.total - 200);

  const { playlists } = await get('/api/user/playlists', { limit: 48, offset: 0 });
  const long = playlists.find((list: { trackCount: number }) => list.trackCount > 400);
  const ids = new Set<number>();
  // The backend's `nextOffset` moves the loop on. More than 400 songs at 160 a page take at least
  // three rounds.
  for (let offset = 0, more = true; more;) {
    const page = await get('/api/playlist/tracks', { id: long.id, offset, limit: 160 });
    page.tracks.forEach((song: { id: number }) => ids.add(song.id));
    [offset, more] = [page.nextOffset, page.hasMore];
  }
  // The set drops repeated ids, so the sizes agree only if no page repeats or leaves out a song.
  expect(ids.size).toBe(long.trackCount);

  const id = [...ids].at(-1)!;
  expect(await post('/api/song/like', { id, like: true })).toEqual({ success: true, liked: true });
  expect(await get('/api/song/like/check', { ids: id })).toEqual({ liked: { [id]: true } });

  const { playlist } = await post('/api/playlist/create', { name: '新歌单' });
  const song = await find(request, 'Slow Light');
  const add = () => post('/api/playlist/add-song', { pid: playlist.id, id: song.id, song });
  expect(await add()).toEqual({ success: true });
  // The second attempt is refused with a message, and the list read below must still hold the song
  // once.
  expect((await add()).message).toContain('已存在');
  const { tracks } = await get('/api/playlist/tracks', { id: playlist.id, limit: 200 });
  expect(tracks.map(({ name }: { name: string }) => name)).toEqual(['Slow Light']);
});

test('two songs cross on a bar, after the last word of one and before the first of the other', async ({ request }) => {
  const { get, post } = listener(request, 'mixer');
  const song = await find(request, '月光港');
  const { lyric } = await get('/api/lyric', { id: song.id });
  // A song that only its beat map tells of: two beats a second from 0.3 s on.
  const cameraBeats = Array.from({ length: 400 }, (_, index) => [0.3 + index / 2, 0.8]);
  // The map is kept under the key that the plans below name; its last beat falls at 199.8 s.
  await post('/api/beatmap/cache', { key: 'qq:mixer', map: { v: 1, duration: 200, gridStep: 0.5, cameraBeats } });
  const plan = async (fromKey: string, fromLrc: string, toKey: string, toLrc: string) => {
    const answer = await post('/api/tamsketh/transition', { fromKey, fromLrc, toKey, toLrc, maxEntryTime: 32 });
    expect(answer).toMatchObject({ ok: true, chosen: { evaluation: { risks: [] } } });
    return answer.chosen;
  };

  // The line at 0 s must not pass for the first sung word: the way back may use the time up to 12
  // s.
  const words = '[00:00.00]Ada\n[00:12.00]first\n[02:50.00]next to last\n[02:54.00]last';
  const away = await plan('qq:mixer', words, `song:${song.id}`, lyric);
  // The last line begins at 174 s, so the crossing has to leave it at least 3 s.
  expect(away.exit.time).toBeGreaterThanOrEqual(177);
  // Four beats of half a second make a bar of 2 s, counted from 0.3 s. An exit at 178.3 s fits:
  // 178 leaves no remainder.
  expect((away.exit.time - 0.3) % 2).toBeCloseTo(0);
  expect(away.exit.time + away.recipeCandidate.fadeSec).toBeLessThan(200);

  const back = await plan(`song:${song.id}`, lyric, 'qq:mixer', words);
  expect(back.entry.time + back.recipeCandidate.fadeSec).toBeLessThanOrEqual(12);
  // The song's duration is in milliseconds, the plan's times are in seconds.
  expect(back.exit.time + back.recipeCandidate.fadeSec).toBeLessThan(song.duration / 1000);
  const unknown = { fromKey: 'qq:nobody', toKey: 'qq:mixer' };
  expect(await post('/api/tamsketh/transition', unknown)).toMatchObject({ ok: false });
});
