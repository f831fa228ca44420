/*
 * Drives the server's sign-in, sign-out, cross-origin and beat-map addresses over HTTP and checks
 * what they answer. The account tests make fresh client ids and send them as a header, and the
 * server keeps sign-ins apart by that id. The two small helpers hand back the parsed body and drop
 * the status, so a refusal shows as loggedIn: false or an error code; where status or headers
 * matter, the tests use the response itself. A sign-in lasts from one request to the next, so the
 * order of calls within a test counts.
 */
import { expect, test, type APIRequestContext } from '@playwright/test';
import { randomUUID } from 'node:crypto';

// Each test is a phone of its own, so that none signs another out.
const phone = () => ({ 'X-Vorlane-Client-Id': `android:${randomUUID().replaceAll('-', '')}` });
/**
 * By default Playwright doesn't reject on a 4xx or 5xx answer, so an error body is returned like
 * any other; a body that isn't JSON rejects.
 */
const read = async (request: APIRequestContext, path: string, headers = {}) =>
  (await request.get(path, { headers })).json();
const send = async (request: APIRequestContext, path: string, data: object, headers = {}) =>
  (await request.post(path, { data, headers })).json();

/**
 * `has` lists what the answer must hold beyond loggedIn. The two qq rows differ in qm_keyst:
 * without it the account still signs in, but playbackKeyReady is false.
 */
const signIns = [
  {
    name: 'netease',
    path: '/api/login/cookie',
    data: { cookie: 'MUSIC_U=a1 svip; __csrf=b' },
    status: '/api/login/status',
    out: '/api/logout',
    has: { vipLevel: 'svip' },
  },
  {
    name: 'qq',
    path: '/api/qq/login/cookie',
    data: { cookie: 'uin=1; qm_keyst=secret' },
    status: '/api/qq/login/status',
    out: '/api/qq/logout',
    has: { playbackKeyReady: true, membershipKnown: true },
  },
  {
    name: 'qq without streams',
    path: '/api/qq/login/cookie',
    data: { cookie: 'uin=1' },
    status: '/api/qq/login/status',
    out: '/api/qq/logout',
    has: { playbackKeyReady: false },
  },
  {
    name: 'kugou',
    path: '/api/kugou/login/cookie',
    data: { cookie: 'KuGoo=x; userid=2; token=secret' },
    status: '/api/kugou/login/status',
    out: '/api/kugou/logout',
    has: { playbackKeyReady: true },
  },
  {
    name: 'qishui from its client',
    path: '/api/qishui/login/cookie',
    data: { cookie: 'sessionid=secret' },
    status: '/api/qishui/status',
    out: '/api/qishui/logout',
    has: { webSession: true },
  },
  {
    name: 'qishui by token',
    path: '/api/qishui/login/token',
    data: { token: 'Bearer secret-token' },
    status: '/api/qishui/status',
    out: '/api/qishui/logout',
    has: { configured: true },
  },
];

// Names must differ from row to row, as Playwright refuses two tests of the same title in a file.
for (const { name, path, data, status, out, has } of signIns) {
  test(`signs in and out: ${name}`, async ({ request }) => {
    const one = phone();
    const other = phone();
    expect(await read(request, status, one)).toMatchObject({ loggedIn: false });
    // Carries both a cookie and a token, so that one bad body suits the cookie paths and the token
    // path alike.
    expect(await send(request, path, { cookie: 'nothing', token: 'no' }, one)).toMatchObject({
      loggedIn: false,
      message: expect.stringMatching(/./),
    });
    const answer = await send(request, path, data, one);
    expect(answer).toMatchObject({ loggedIn: true, ...has });
    // Searching the whole answer as text finds a leaked credential in nested fields too.
    expect(JSON.stringify(answer)).not.toContain('secret');
    expect(await read(request, status, one)).toEqual(answer);

    // Now both phones hold the same account. Signing one out must leave the other in, so a session
    // hangs on the client id and not on the credentials.
    await send(request, path, data, other);
    await request.post(out, { headers: other });
    expect(await read(request, status, other)).toMatchObject({ loggedIn: false });
    expect(await read(request, status, one)).toMatchObject({ loggedIn: true });
    // Signing out works by GET as well as by the POST above.
    await request.get(out, { headers: one });
    expect(await read(request, status, one)).toMatchObject({ loggedIn: false });
  });
}

test('a QR code signs in once, after it was scanned', async ({ request }) => {
  const headers = phone();
  const { key } = await read(request, '/api/login/qr/key', headers);
  expect((await read(request, `/api/login/qr/create?key=${key}`, headers)).img).toMatch(/^data:image\/gif;base64,/);
  const codes: number[] = [];
  let answer;
  do {
    answer = await read(request, `/api/login/qr/check?key=${key}`, headers);
    // Notes a code when it changes, so the number of polls doesn't matter: 801, 801, 802, 803
    // leaves [801, 802, 803]. Any code but 801 and 802 ends the loop.
    if (codes.at(-1) !== answer.code) codes.push(answer.code);
    await new Promise(resolve => setTimeout(resolve, 250));
  } while (answer.code === 801 || answer.code === 802);
  expect(codes).toEqual([801, 802, 803]);
  expect(answer).toMatchObject({ loggedIn: true, nickname: expect.stringMatching(/./) });
  expect(await read(request, '/api/login/status', headers)).toMatchObject({ loggedIn: true, userId: answer.userId });
  // The key is spent by the sign-in: the same question now gives code 0.
  expect((await read(request, `/api/login/qr/check?key=${key}`, headers)).code).toBe(0);
});

test('a phone needs a code that was sent to it', async ({ request }) => {
  const headers = phone();
  const login = { phone: '13812345678', captcha: '2468', countrycode: '86' };
  // This code is the right one, yet it's refused, as none has been sent so far.
  expect(await send(request, '/api/login/phone/login', login, headers)).toMatchObject({ loggedIn: false });
  expect(await send(request, '/api/login/phone/captcha', login, headers)).toMatchObject({ ok: true });
  expect(await send(request, '/api/login/phone/login', { ...login, captcha: '0000' }, headers)).toMatchObject({
    loggedIn: false,
  });
  // The wrong attempt before this one must not use up the code that was sent.
  expect(await send(request, '/api/login/phone/login', login, headers)).toMatchObject({ loggedIn: true });
});

test('Spotify takes a client id first and the authorisation after it', async ({ request }) => {
  const headers = phone();
  // Here the client id travels in the body, and has to be the one in the header for both requests
  // to concern the same phone.
  const authorise = { action: 'spotify', client: headers['X-Vorlane-Client-Id'] };
  expect(await send(request, '/demo/', authorise)).toMatchObject({ error: 'SPOTIFY_OAUTH_NOT_CONFIGURED' });
  const saved = await send(request, '/api/spotify/config', { clientId: '0123456789abcdef' }, headers);
  expect(saved).toMatchObject({ loggedIn: false, oauthConfigured: true });
  expect(saved).not.toHaveProperty('error');
  expect(await send(request, '/demo/', authorise)).toMatchObject({ ok: true });
  expect(await read(request, '/api/spotify/status', headers)).toMatchObject({ loggedIn: true, product: 'premium' });
});

test('only a page of this device may ask from another origin', async ({ request }) => {
  // The third origin begins like an allowed one, so comparing beginnings isn't enough. 'null' is
  // the text browsers send for a page without an origin of its own.
  for (const [origin, allowed] of [
    ['https://localhost', 'https://localhost'],
    ['http://127.0.0.1:9999', 'http://127.0.0.1:9999'],
    ['https://localhost.example.com', undefined],
    ['null', undefined],
  ]) {
    const response = await request.fetch('/api/login/status', { method: 'OPTIONS', headers: { Origin: origin! } });
    expect(response.headers()['access-control-allow-origin'], origin).toBe(allowed);
  }
  const unknown = await request.get('/api/nothing-here');
  expect(await unknown.json()).toMatchObject({ ok: false });
});

test('another website can’t sign its listener out, the player’s own pages can', async ({ request, page }) => {
  const headers = phone();
  await send(request, '/api/login/cookie', { cookie: 'MUSIC_U=a1' }, headers);
  const signedIn = async () => (await read(request, '/api/login/status', headers)).loggedIn;
  // The first two are told by Sec-Fetch-Site alone, the others by Origin alone, so either header
  // must be enough for a refusal.
  const foreign: Record<string, string>[] = [
    { 'Sec-Fetch-Site': 'cross-site' }, // a picture's address, a link
    { 'Sec-Fetch-Site': 'same-site' },
    { Origin: 'https://elsewhere.example', 'Content-Type': 'text/plain' }, // a form
    { Origin: 'null' },
  ];
  for (const site of foreign) {
    for (const method of ['GET', 'POST', 'HEAD']) {
      // %6F is an escaped "o": the address still means /api/logout, and the refusal must hold for
      // this spelling too.
      const answer = await request.fetch('/api/log%6Fut', { method, headers: { ...headers, ...site } });
      // The method stands on both sides so that a failure shows which one got through.
      expect([method, answer.status()]).toEqual([method, 403]);
    }
  }
  // A 403 alone wouldn't prove that the session was left as it was.
  expect(await signedIn()).toBe(true);

  await page.goto('/demo/');
  // Asked from within the page, the request has the server's own origin. The headers are passed in
  // as an argument because the function runs in the browser and can't see the test's variables.
  await page.evaluate(headers => fetch('/api/logout', { headers }), headers);
  expect(await signedIn()).toBe(false);
});

test('beat maps come back as they were stored, whatever their key', async ({ request }) => {
  // Slashes, dots, colons and Chinese characters would upset a file name or an address. The random
  // part makes sure that the first look-up misses, even if entries of earlier runs are still
  // stored.
  const key = `local:../../晚风/${randomUUID()}:mr`;
  const map = {
    v: 1,
    duration: 62.5,
    gridStep: 0.5,
    cameraBeats: [[0.5, 0.8, 0.7, 0.6, 0.5, 0.4, 0.3, 1, 3, 0.5, 0.2, 0.5]],
  };
  const address = `/api/beatmap/cache?key=${encodeURIComponent(key)}`;
  expect(await read(request, '/api/beatmap/cache/status')).toMatchObject({ enabled: true });
  expect(await read(request, address)).toMatchObject({ hit: false });
  expect(await send(request, '/api/beatmap/cache', { key, mode: 'mr', map })).toMatchObject({ ok: true });
  expect(await read(request, address)).toMatchObject({ hit: true, map });
});
