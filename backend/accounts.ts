// Who is signed in where: one set of accounts for each phone (it sends an id) and one for everybody else.
// A cookie, a token or a code only chooses the account: none of them is kept, logged or sent back.
import { createHash, randomUUID } from 'node:crypto';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import qrcode from 'qrcode-generator';

/**
 * Service is derived from this list and the route loop walks it, so a new name gets its routes at
 * once and the compiler asks for its row in the tables keyed by every service.
 */
export const services = ['netease', 'qq', 'kugou', 'qishui', 'spotify'] as const;
export type Service = (typeof services)[number];
/** Where a service's requests begin. */
export const prefixOf = (service: Service) => (service === 'netease' ? '/api' : `/api/${service}`);
/** The answer to a change that needs an account. */
export const loginRequired = { success: false, error: 'LOGIN_REQUIRED', message: '请先登录' };

export type Membership = 'none' | 'vip' | 'svip';

export interface Account {
  userId: string;
  /**
   * Held apart from the traits. Those go into the status record as they are, so a level left among
   * them would be sent as a field of its own and miss later changes by setMembership.
   */
  level: Membership;
  // Fields laid over the status record, for accounts that aren't quite in order.
  traits: Record<string, unknown>;
}

interface Client {
  /**
   * A service without a key here is signed out. Keys are deleted rather than set to undefined,
   * because signOut counts what is left.
   */
  accounts: Partial<Record<Service, Account>>;
  /**
   * Empty until saveSpotifyClient fills it; authoriseSpotify refuses as long as it is.
   */
  spotifyClientId: string;
}

const people: Record<Service, { nickname: string; color: string; levels: Record<Membership, string> }> = {
  netease: { nickname: '晚风电台', color: '#d8574f', levels: { none: '无VIP', vip: '黑胶VIP', svip: '黑胶SVIP' } },
  qq: { nickname: '青柠气泡', color: '#3fae7c', levels: { none: '', vip: '绿钻', svip: '豪华绿钻' } },
  kugou: { nickname: '山谷回声', color: '#4a86d9', levels: { none: '', vip: '会员', svip: '超级会员' } },
  qishui: { nickname: '海盐拾音', color: '#d69a3c', levels: { none: '', vip: '会员', svip: '超级会员' } },
  spotify: { nickname: 'Aurora Lane', color: '#57a66a', levels: { none: '', vip: '', svip: '' } },
};

// Words in a pasted cookie, token or client id that choose an account with something special about it.
export const accountWords: Record<string, Record<string, unknown>> = {
  none: { level: 'none' },
  vip: { level: 'vip' },
  svip: { level: 'svip' },
  stale: { stale: true },
  preview: { preview: true },
  pending: { membershipKnown: false, vipSyncState: 'unknown' },
  nokey: { playbackKeyReady: false },
  reauth: { reauthRequired: true },
  faceless: { avatar: '' },
  nameless: { nickname: '10086' },
  expired: { loggedIn: false, error: '登录已过期' },
  refused: { loggedIn: false },
  newcomer: { newcomer: true }, // no playlists, nothing suggested
  collector: { collector: true }, // only other people's playlists
  hoarder: { hoarder: true }, // more than 250 playlists
};

/**
 * Held in memory only, so a restart brings back just the two accounts signed in at the end of the
 * module. Requests without an id share the entry under the empty string.
 */
const clients = new Map<string, Client>();
const newClient = (): Client => ({ accounts: {}, spotifyClientId: '' });

const clientId = (request: FastifyRequest) => String(request.headers['x-vorlane-client-id'] ?? '');
/**
 * An unknown client gets a fresh record that isn't stored, so asking for a status leaves nothing
 * in the map. Code that changes the record must store it, as saveSpotifyClient does.
 */
const clientOf = (request: FastifyRequest) => clients.get(clientId(request)) ?? newClient();

/**
 * Hands out the stored account itself, not a copy: the status route writes into its traits through
 * it.
 */
export const accountOf = (request: FastifyRequest, service: Service) => clientOf(request).accounts[service];
export const signedIn = (request: FastifyRequest, service: Service) => Boolean(accountOf(request, service));
export const membership = (request: FastifyRequest, service: Service): Membership =>
  accountOf(request, service)?.level ?? 'none';

/**
 * The list is new, but the accounts in it are the live ones, and the shared client with the empty
 * id is among them.
 */
export const allClients = () => [...clients].map(([id, { accounts }]) => ({ id, accounts }));

// The same credential always names the same account.
function accountFor(credential: string, level: Membership): Account {
  // The first four bytes of the hash, read as a number, are folded into 100000000 to 999999999, so
  // the id has nine digits: 2000000000 leaves 200000000 and gives 300000000.
  const number = createHash('sha256').update(credential).digest().readUInt32BE();
  // Each run of small letters is looked up, unknown ones add nothing, and later words win over
  // earlier ones. "MUSIC_U=svip-stale" gives the level svip and the trait stale. The fresh target
  // object keeps the shared table from being changed by the delete below or by a status request.
  const traits = Object.assign({}, ...(credential.match(/[a-z]+/g) ?? []).map(word => accountWords[word]));
  const account = { userId: String(100_000_000 + (number % 900_000_000)), level: traits.level ?? level, traits };
  delete traits.level;
  return account;
}

export function signIn(id: string, service: Service, account: Account) {
  const client = clients.get(id) ?? newClient();
  // Replaces an earlier account of this service; the client's other accounts and its Spotify
  // client id stay.
  client.accounts[service] = account;
  clients.set(id, client);
}

// Forgets a client with its last account, so that ids that come and go leave nothing behind.
export function signOut(id: string, service: Service) {
  const client = clients.get(id);
  if (!client) return;
  // This has to come before the count of keys below, or the last account would keep its client in
  // the map.
  delete client.accounts[service];
  if (service === 'spotify') client.spotifyClientId = '';
  // A saved Spotify client id also keeps the client: signing out of netease alone doesn't lose it,
  // signing out of spotify clears it first. The shared entry with the empty id stays even when
  // nothing is left in it.
  if (id && !client.spotifyClientId && !Object.keys(client.accounts).length) clients.delete(id);
}

export function setMembership(id: string, service: Service, level: Membership) {
  const account = clients.get(id)?.accounts[service];
  // Without an account nothing happens. Otherwise the next status record shows the new level,
  // since its membership fields are worked out afresh each time.
  if (account) account.level = level;
}

const avatar = (service: Service) => {
  const { nickname, color } = people[service];
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96"><rect width="96" height="96" fill="${color}"/>
    <circle cx="72" cy="20" r="44" fill="#fff" opacity=".14"/><text x="48" y="63" text-anchor="middle" font-size="42"
    font-family="sans-serif" fill="#fff">${nickname[0]}</text></svg>`;
  // Base64 because the drawing holds "#" in its colours, which would end a plain data URL early,
  // and characters beyond ASCII.
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
};

// The record that the page reads after a status request as well as after a sign-in.
function statusRecord(service: Service, account?: Account, spotifyClientId = '') {
  const signedIn = Boolean(account);
  // Built for all services, though one row is used. These fields are sent signed in or not, so the
  // page can tell what is still to be configured.
  const own: Record<Service, object> = {
    netease: {},
    qq: { playbackKeyReady: signedIn, membershipKnown: signedIn },
    kugou: { playbackKeyReady: signedIn },
    qishui: {
      configured: signedIn,
      publicCatalog: true,
      capabilities: { search: true, playableUrl: Boolean(account?.traits.webSession) },
    },
    spotify: {
      configured: Boolean(spotifyClientId),
      oauthConfigured: Boolean(spotifyClientId),
      oauthMissing: spotifyClientId ? [] : ['clientId'],
      localConfigMissing: !spotifyClientId,
      tokenConfigured: signedIn,
      searchReady: signedIn,
      membershipKnown: signedIn,
      capabilities: { search: signedIn },
    },
  };
  if (!account) return { loggedIn: false, ...own[service] };
  // From here on loggedIn isn't settled yet: an account with the word "refused" gets this far and
  // is turned into a signed-out answer by its traits.
  const { userId, level, traits } = account;
  const person = people[service];
  // Spotify knows only free and premium, so vip and svip look alike there. For the others vip
  // gives vipType 1 with isVip true and isSvip false.
  const member =
    service === 'spotify'
      ? { product: level === 'none' ? 'free' : 'premium' }
      : {
          vipLevel: level,
          vipType: { none: 0, vip: 1, svip: 2 }[level],
          isVip: level !== 'none',
          isSvip: level === 'svip',
          vipLabel: person.levels[level],
        };
  // The order matters: later fields replace earlier ones. For a QQ account with the word "nokey",
  // the service's own row says playbackKeyReady true and the traits turn it to false.
  return {
    loggedIn: true,
    nickname: person.nickname,
    userId,
    avatar: avatar(service),
    ...member,
    ...own[service],
    ...traits,
  };
}

const statusOf = (request: FastifyRequest, service: Service) => {
  const client = clientOf(request);
  return statusRecord(service, client.accounts[service], client.spotifyClientId);
};

// Text fields of a posted record; whatever else was sent counts as empty.
const textOf = (request: FastifyRequest, field: string) => {
  // The body is missing when nothing was posted and null when the JSON says so; both end as an
  // empty text.
  const value = (request.body as Record<string, unknown> | null)?.[field];
  return typeof value === 'string' ? value.trim() : '';
};

const refusal = (message: string) => ({ loggedIn: false, message });

function signInWith(request: FastifyRequest, service: Service, credential: string, traits: object = {}) {
  // Without a word for the level, netease accounts begin as vip and those of the other services as
  // none.
  const account = accountFor(credential, service === 'netease' ? 'vip' : 'none');
  // Words in the credential win over what the way of signing in implies, so they can be tried with
  // any cookie or token.
  account.traits = { ...traits, ...account.traits };
  // A refused or expired account is described in the answer but never stored; whoever was signed
  // in before stays so.
  if (account.traits.loggedIn !== false) signIn(clientId(request), service, account);
  return statusRecord(service, account, clientOf(request).spotifyClientId);
}

// What a cookie must hold to name an account, and what it must hold besides to get streams.
const cookieParts: Partial<Record<Service, { account: RegExp; streams?: RegExp; missing: string }>> = {
  netease: { account: /\bMUSIC_U\b/, missing: '没有找到 MUSIC_U，请复制完整的 Cookie' },
  qq: { account: /\b(wx)?uin\b/, streams: /\b(qqmusic_key|qm_keyst)\b/, missing: '没有找到 uin，请复制完整的 Cookie' },
  kugou: { account: /\b(KuGoo|userid)\b/i, streams: /\btoken\b/, missing: '没有找到 userid，请复制完整的 Cookie' },
  qishui: { account: /\bsession/i, missing: '没有找到汽水音乐的会话' },
};

function cookieSignIn(request: FastifyRequest, service: Service) {
  const cookie = textOf(request, 'cookie');
  // The assertion holds because the cookie route is registered only for services with a row in
  // cookieParts. The patterns carry no g flag, so test keeps no position from one request to the
  // next.
  const { account, streams, missing } = cookieParts[service]!;
  if (!account.test(cookie)) return refusal(missing);
  // webSession is what makes statusRecord report playableUrl as true; signing in with a token
  // doesn't set it.
  if (service === 'qishui') return signInWith(request, service, cookie, { webSession: true, cookieReady: true });
  // A cookie that names the account but lacks the streaming part still signs in, only without a
  // playback key: for QQ, "uin=1" alone does that, and "uin=1; qm_keyst=2" has both.
  return signInWith(request, service, cookie, streams && !streams.test(cookie) ? { playbackKeyReady: false } : {});
}

// QR codes confirm themselves after a few seconds, as if somebody had scanned them; `qrEnding` chooses how they end.
const qrCodes = new Map<string, { madeAt: number; scanned: boolean; done: boolean }>();
/**
 * Milliseconds, so three minutes.
 */
const qrLifetime = 180_000;
export const qrEndings: Record<string, object> = {
  signedIn: { loggedIn: true },
  pendingProfile: { loggedIn: true, pendingProfile: true },
  onlyCookie: { hasCookie: true },
  nothing: {},
  expired: { code: 800 },
};
/**
 * One choice for all clients, read when a code is confirmed and not when it is made.
 */
let qrEnding = 'signedIn';
export const chooseQrEnding = (ending: string) => {
  if (ending in qrEndings) qrEnding = ending;
};

function checkQr(request: FastifyRequest) {
  const key = String((request.query as { key?: unknown }).key ?? '');
  const code = qrCodes.get(key);
  // An unknown key counts as made in 1970; the next line turns it away in any case.
  const age = Date.now() - (code?.madeAt ?? 0);
  if (!code || age > qrLifetime) return { code: 800, message: '二维码已过期' };
  if (code.done) return { code: 0, message: '已经登录过了' };
  if (age < 4000) return { code: 801, message: '等待扫码' };
  // The scanned state is reported at least once, however late the page asks: a first check after
  // ten seconds gets 802, and only the second gets 803.
  if (age < 7000 || !code.scanned) {
    code.scanned = true;
    return { code: 802, message: '已扫码，等待确认' };
  }
  // Set before the ending is carried out, so one code signs in once and later checks get the code
  // 0.
  code.done = true;
  const ending = qrEndings[qrEnding];
  // An ending with only hasCookie signs in too, but its answer leaves the account out, so the page
  // has to ask for the status itself.
  const account = 'loggedIn' in ending || 'hasCookie' in ending ? signInWith(request, 'netease', 'qr') : {};
  // The ending comes last and may replace the code: "expired" turns 803 into 800.
  return { code: 803, ...('loggedIn' in ending ? account : {}), ...ending };
}

// Phone codes: any code counts once one was asked for, but 0000; numbers that end in 0000 get none.
const phonesWithCode = new Set<string>();

function sendPhoneCode(request: FastifyRequest) {
  const phone = textOf(request, 'phone');
  if (!/^\d{5,15}$/.test(phone) || phone.endsWith('0000')) return { ok: false, message: '这个号码收不到验证码' };
  phonesWithCode.add(phone);
  return { ok: true };
}

function phoneSignIn(request: FastifyRequest) {
  const phone = textOf(request, 'phone');
  const code = textOf(request, 'captcha');
  if (!phonesWithCode.has(phone)) return refusal('请先获取验证码');
  // Zeros alone are refused at any length. A wrong code leaves the number in the set, so another
  // try needs no new request.
  if (!/^\d{4,8}$/.test(code) || /^0+$/.test(code)) return refusal('验证码不正确');
  // Used up by the sign-in: the next one has to ask for a code again.
  phonesWithCode.delete(phone);
  return signInWith(request, 'netease', phone);
}

function saveSpotifyClient(request: FastifyRequest) {
  const spotifyClientId = textOf(request, 'clientId');
  if (!/^[\w-]{8,128}$/.test(spotifyClientId)) return { ok: false, message: 'Client ID 的格式不对' };
  const client = clientOf(request);
  client.spotifyClientId = spotifyClientId;
  // Needed for a client that had no entry yet, whose record exists only here until now. statusOf
  // then finds it through the map.
  clients.set(clientId(request), client);
  return statusOf(request, 'spotify');
}

// The authorisation itself happens in a browser window of the host, not through a request of the page.
export function authoriseSpotify(id: string) {
  const credential = clients.get(id)?.spotifyClientId;
  if (!credential) return { ok: false, error: 'SPOTIFY_OAUTH_NOT_CONFIGURED' };
  // The client id serves as the credential, so words in it choose the account, and without one it
  // is vip, which the status shows as premium.
  const account = accountFor(credential, 'vip');
  if (account.traits.loggedIn === false) return { ok: false, error: account.traits.error };
  signIn(id, 'spotify', account);
  return { ok: true };
}

export function accountRoutes(server: FastifyInstance) {
  for (const service of services) {
    const status = service === 'qishui' || service === 'spotify' ? 'status' : 'login/status';
    server.get(`${prefixOf(service)}/${status}`, request => {
      const account = accountOf(request, service);
      // Written into the stored traits, so later status answers carry the time as well, until the
      // account is replaced or signed out.
      if (account && 'forceVip' in (request.query as object)) account.traits.vipCheckedAt = Date.now();
      return statusOf(request, service);
    });
    // Logging out works by GET too; the rules for all requests therefore count any address ending
    // in /logout as a change.
    server.route({
      method: ['GET', 'POST'],
      url: `${prefixOf(service)}/logout`,
      handler: request => {
        signOut(clientId(request), service);
        return { ok: true };
      },
    });
    if (service in cookieParts) {
      server.post(`${prefixOf(service)}/login/cookie`, request => cookieSignIn(request, service));
    }
  }

  server.post('/api/qishui/login/token', request => {
    const token = textOf(request, 'token');
    if (token.length < 8) return refusal('这不是有效的 access-token');
    return signInWith(request, 'qishui', token, { tokenConfigured: true });
  });
  server.post('/api/spotify/config', saveSpotifyClient);

  server.get('/api/login/qr/key', () => {
    // Old codes are cleared away here, whenever a new one is asked for, so no timer is needed.
    for (const [key, { madeAt }] of qrCodes) if (Date.now() - madeAt > qrLifetime) qrCodes.delete(key);
    const key = randomUUID();
    qrCodes.set(key, { madeAt: Date.now(), scanned: false, done: false });
    return { key };
  });
  server.get('/api/login/qr/create', request => {
    const key = String((request.query as { key?: unknown }).key ?? '');
    if (!qrCodes.has(key)) return { message: '二维码已过期' };
    // Type 0 lets the library choose the smallest size that holds the text.
    const code = qrcode(0, 'M');
    code.addData(`vorlane-login:${key}`);
    code.make();
    return { img: code.createDataURL(6, 12) };
  });
  server.get('/api/login/qr/check', checkQr);
  server.post('/api/login/phone/captcha', sendPhoneCode);
  server.post('/api/login/phone/login', phoneSignIn);
}

// Both come from the same credential, so they share one userId and differ in level.
signIn('', 'netease', accountFor('first', 'vip'));
signIn('', 'qq', accountFor('first', 'none'));
