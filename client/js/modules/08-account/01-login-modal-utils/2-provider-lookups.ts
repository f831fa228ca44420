// The accounts of the five services: the builders that turn a backend's status reply into a login record, and the
// read-only questions that the rest of the program asks about accounts.

const ACCOUNT_PROVIDER_ORDER_STORE_KEY = 'vorlane-account-provider-order-v1';

/**
 * The words rank from high to low. providerVipBadge also uses them as class names, except that
 * 'none' becomes 'normal' there.
 */
type MembershipLevel = 'svip' | 'vip' | 'none';

/** The service's account as last heard. Without a key, NetEase's. */
function platformStatus(provider?: ServiceKey): ProviderLoginStatus {
  // NetEase has no case of its own: its key and a missing one both end in the default. The caller
  // gets the record itself, not a copy.
  switch (provider) {
    case 'qq':
      return qqLoginStatus;
    case 'kugou':
      return kugouLoginStatus;
    case 'qishui':
      return qishuiLoginStatus;
    case 'spotify':
      return spotifyLoginStatus;
    default:
      return loginStatus;
  }
}

function setPlatformStatus(provider: ServiceKey, status: ProviderLoginStatus): void {
  // This swaps the whole record and redraws nothing, so the caller has to follow with
  // renderUserBtn. A key without a branch here would land in Spotify's record.
  if (provider === 'netease') loginStatus = status;
  else if (provider === 'qq') qqLoginStatus = status;
  else if (provider === 'kugou') kugouLoginStatus = status;
  else if (provider === 'qishui') qishuiLoginStatus = status;
  else spotifyLoginStatus = status;
}

/** As last heard from the service. Without a key, NetEase. */
function hasPlatformLogin(provider?: ServiceKey): boolean {
  return !!platformStatus(provider)?.loggedIn;
}

/** Asked by start-up code of earlier modules too, so it reads no constant of this one. */
function hasAnyPlatformLogin(): boolean {
  const records = [loginStatus, qqLoginStatus, kugouLoginStatus, qishuiLoginStatus, spotifyLoginStatus];
  // The `?.` passes over a record that has no value yet.
  return records.some(status => status?.loggedIn);
}

/** Whether signing out would clear anything: an account, a lapsed session, or what the user has set up to get one. */
function hasAnythingToSignOutOf(): boolean {
  // A signed-out service can count too: a Spotify record with loggedIn false and
  // credentialsFileExists true gives true. Unlike hasAnyPlatformLogin, this needs all the records
  // to be set.
  return ACCOUNT_PROVIDER_KEYS.map(platformStatus).some(
    status =>
      status.loggedIn ||
      status.stale ||
      status.reauthRequired ||
      status.cookieReady ||
      status.oauthConfigured ||
      status.tokenConfigured ||
      status.tokenFileExists ||
      status.credentialsFileExists,
  );
}

/** Every service once: those listed first, then the missing ones in default order. */
function normalizeAccountProviderList(list: unknown): ServiceKey[] {
  // Anything but an array, such as null, leaves the default order. The Set keeps the first place
  // of a duplicate: ['spotify', 'qq', 'spotify'] gives spotify, qq, then the other three in
  // default order.
  const listed = Array.isArray(list) ? list.map(normalizeAccountProviderKey) : [];
  return [...new Set([...listed, ...ACCOUNT_PROVIDER_KEYS])];
}

/** All five services, in the user's order. */
function accountProviderOrder(): ServiceKey[] {
  return normalizeAccountProviderList(readStoredJson(ACCOUNT_PROVIDER_ORDER_STORE_KEY));
}

/**
 * The active account stays as long as it is signed in; otherwise the user's order decides. With
 * nobody signed in the answer is still 'netease', so a result is no proof of a login.
 */
function firstLoggedProvider(): ServiceKey {
  if (hasPlatformLogin(activeAccountProvider)) return activeAccountProvider;
  return accountProviderOrder().find(hasPlatformLogin) ?? 'netease';
}

// ---- Membership ----

function providerFlagEnabled(status: any, keys: string[]): boolean {
  return keys.some(key => {
    const value = status?.[key];
    // Numbers and words both count: true, 1, '2' and ' VIP ' switch a flag on, while 0, '', null
    // and a missing field leave it off, as Number gives 0 or NaN and the pattern doesn't match.
    return Number(value) > 0 || /^\s*(true|yes|svip|vip|premium)\s*$/i.test(String(value));
  });
}

function providerVipType(provider?: ServiceKey, status?: any): number {
  const record: any = status ?? platformStatus(provider) ?? {};
  // The first field with a truthy value is taken. A flag of true becomes 1; a word such as 'vip'
  // becomes NaN and so ends as 0.
  return Number([record.vipType, record.vip_type, record.vip, record.isVip, record.is_vip].find(Boolean)) || 0;
}

/** Services tell it in many ways: a level, flags, a type number, or words in a membership's name. */
function providerVipLevel(provider?: ServiceKey, status?: any): MembershipLevel {
  const record: any = status ?? platformStatus(provider) ?? {};
  const text = (value: unknown) => String(value ?? '').toLowerCase();
  const levels = [record.vipLevel, record.vip_level, record.vipLabel, record.vip_label, record.product];
  // The first field that holds any text gives the level. If it is exactly an SVIP or VIP word,
  // that settles the matter before flags and names are looked at.
  const level = text(levels.find(value => text(value))).trim();
  if (/^(svip|super_?vip)$/.test(level)) return 'svip';
  if (/^(vip|premium)$/.test(level)) return 'vip';

  // The label and the product are read again here, because `level` holds just the first field with
  // text: with vipLevel 'none' and vipLabel '超级会员' the label still leads to 'svip'.
  const names = [record.vipName, record.vip_name, record.memberName, record.member_name, record.memberType];
  names.push(record.member_type, record.vipLabel, record.vip_label, record.product);
  const words = [level, ...names.map(text)].join(' ');
  // SVIP signs come before the words for "none", so { vipLevel: 'none', svipType: 1 } gives
  // 'svip'. The name 豪华绿钻 counts as SVIP too, but not when the provider is 'netease'.
  if (
    providerFlagEnabled(record, ['isSvip', 'is_svip', 'svip', 'superVip', 'super_vip', 'svipType', 'svip_type']) ||
    /svip|super_?vip|超级会员|超级vip/.test(words) ||
    (provider !== 'netease' && words.includes('豪华绿钻'))
  ) {
    return 'svip';
  }
  // This has to stand before the search for 'vip' below, since 'no vip' and '无vip' contain that
  // word and would pass for a membership. It also outranks the plain VIP signs: { vipLevel:
  // 'none', vipType: 1 } gives 'none'.
  if (/^(none|free|open|unknown|no[ _-]vip|normal|无vip)$/.test(level)) return 'none';
  // Reached when the level is empty or an unknown wording. One sign is enough: a flag, a type
  // number above 0, or a membership word in any of the names.
  const isVip =
    providerFlagEnabled(record, ['isVip', 'is_vip', 'vip', 'vipFlag', 'vipflag']) ||
    providerVipType(provider, record) > 0 ||
    /vip|premium|会员|黑胶|绿钻/.test(words);
  return isVip ? 'vip' : 'none';
}

/**
 * SVIP counts as VIP here; ask hasProviderSvip to tell the two apart.
 */
function hasProviderVip(provider?: ServiceKey, status?: any): boolean {
  return providerVipLevel(provider, status) !== 'none';
}

function hasProviderSvip(provider?: ServiceKey, status?: any): boolean {
  return providerVipLevel(provider, status) === 'svip';
}

function qqLoginNeedsAuthorizationRefresh(status?: any): boolean {
  const record: any = status ?? qqLoginStatus;
  if (!record?.loggedIn) return false;
  // The last two tests ask for a strict false, so a raw reply without these fields passes.
  // normalizeQQLoginStatus turns missing fields into false: { loggedIn: true } needs no refresh as
  // a raw reply, but does once it is a record.
  return (
    !!record.authorizationIncomplete ||
    !!record.membershipStale ||
    record.membershipKnown === false ||
    record.playbackKeyReady === false
  );
}

function qqMembershipLabel(status?: any): string {
  // Asked before the level, because a membership that isn't synced may read 'none' and would show
  // as an ordinary account.
  if (qqLoginNeedsAuthorizationRefresh(status)) return '会员待同步';
  return { svip: 'SVIP 会员', vip: 'VIP 会员', none: '普通账号' }[providerVipLevel('qq', status)];
}

function qqLoginStatusText(reply?: any): string {
  // A raw reply and the stored record both go through the normalizer, so the nickname has a
  // fallback and vipCheckedAt is a number. Fields missing from the reply thus count as false in
  // the check for renewed authorization.
  const status = normalizeQQLoginStatus(reply ?? qqLoginStatus);
  if (!status.loggedIn) return '点击“扫码登录”打开 QQ 音乐官方窗口';
  if (qqLoginNeedsAuthorizationRefresh(status)) return 'QQ 会话需要重新授权 · 会员状态待同步';
  const checked = status.vipCheckedAt ? ' · 会员已复验' : '';
  return `已保存 QQ 音乐会话 · ${status.nickname} · ${qqMembershipLabel(status)}${checked}`;
}

// ---- How an account is shown ----

function generatedProviderAvatar(provider?: ServiceKey): string {
  const key = normalizeAccountProviderKey(provider);
  // The Record type makes the compiler ask for a pair of colours when a service is added to
  // ServiceKey.
  const colors: Record<ServiceKey, [mark: string, ground: string]> = {
    netease: ['#d95b67', '#180b0f'],
    qq: ['#bfd66b', '#11150b'],
    kugou: ['#56e0ff', '#071722'],
    qishui: ['#45d68f', '#071a12'],
    spotify: ['#1ed760', '#06140a'],
  };
  const [mark, ground] = colors[key];
  // A corner radius of 48 on a square of 96 makes a full circle. The mark colour serves twice:
  // faintly for the inner disc and fully for the service's tag.
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="96" viewBox="0 0 96 96">` +
    `<rect width="96" height="96" rx="48" fill="${ground}"/>` +
    `<circle cx="48" cy="48" r="34" fill="${mark}" opacity="0.16"/>` +
    `<text x="48" y="56" text-anchor="middle" font-family="Arial, sans-serif" font-size="26" font-weight="700" ` +
    `fill="${mark}">${SERVICE_NAMES[key].tag}</text></svg>`;
  // The encoding is needed: a bare # from the colours would start a fragment and cut the picture's
  // address short.
  return `data:image/svg+xml;charset=UTF-8,${encodeURIComponent(svg)}`;
}

function providerAvatarSrc(provider?: ServiceKey, status?: any): string {
  // The picture is passed through avatarSrc; without one, the service's drawn badge takes its
  // place, so there is an address in either case.
  const avatar = (status ?? platformStatus(provider))?.avatar;
  return avatar ? avatarSrc(avatar) : generatedProviderAvatar(provider);
}

function providerVipBadge(provider?: ServiceKey, status?: any, idAttr = '', includeNormal = false): string {
  const record = status ?? platformStatus(provider);
  if (!record?.loggedIn) return '';
  // For QQ, an unsynced membership outranks the level: an SVIP account with membershipStale set
  // shows 待同步. It also shows without includeNormal, although an ordinary account would then get no
  // badge.
  const pending = provider === 'qq' && qqLoginNeedsAuthorizationRefresh(record);
  const level = providerVipLevel(provider, record);
  if (level === 'none' && !includeNormal && !pending) return '';
  const kind = pending ? 'pending' : level === 'none' ? 'normal' : level;
  const text = { pending: '待同步', normal: '普通', svip: 'SVIP', vip: 'VIP' }[kind];
  const id = idAttr ? ` id="${escHtml(idAttr)}"` : '';
  return `<span${id} class="top-account-vip ${normalizeAccountProviderKey(provider)} ${kind}">${text}</span>`;
}

/** The first name that a person chose: no account id, no bare number, no service name with an id behind it. */
function providerAccountIdentity(provider?: string, status?: any): string {
  const key = normalizeAccountProviderKey(provider);
  const record: any = status ?? platformStatus(key) ?? {};
  const { tag, name: label } = SERVICE_NAMES[key];
  const compact = (text: string) => text.replace(/[\s·:_-]+/g, '').toLowerCase();
  const ids = [record.userId, record.uid, record.uin, record.openId, record.open_id, record.id]
    .map(id => String(id ?? '').trim())
    .filter(Boolean);
  const services = ['QQ 音乐', 'QQ', '酷狗音乐', '酷狗', '汽水音乐', '网易云音乐', '网易云', 'Spotify'];
  services.push(label, tag, provider ?? '');
  // Made-up names are a service's name joined to an id. Both sides are compacted before they are
  // compared, so with the id 12345 the nicknames 'QQ 音乐 · 12345' and 'qq音乐_12345' both become
  // 'qq音乐12345' and are passed over.
  const synthetic = new Set(services.flatMap(service => ids.map(id => compact(service) + compact(id))));

  const fields = ['nickname', 'nickName', 'nick_name', 'displayName', 'display_name', 'userName', 'user_name'];
  fields.push('username', 'publicName', 'public_name', 'name');
  // All fields of the record are tried before those of its profile, in the order listed. Runs of
  // white space shrink to one space first. A bare number is passed over from five digits on, so
  // '1234' can still be a name.
  const name = [record, record.profile ?? {}]
    .flatMap(source =>
      fields.map(field =>
        String(source[field] ?? '')
          .replace(/\s+/g, ' ')
          .trim(),
      ),
    )
    .find(text => text && !ids.includes(text) && !/^\d{5,}$/.test(text) && !synthetic.has(compact(text)));
  if (name) return name;
  // A known service falls back to its label, any other text to itself, and a missing provider to
  // 账号.
  return isServiceKey(provider) ? label : provider || '账号';
}

// ---- Records from backend replies ----
// Every field of a reply stays on its record; the named ones are set after it. No reply gives a signed-out record.

function normalizeQQLoginStatus(reply?: any): ProviderLoginStatus {
  const info = reply ?? {};
  const loggedIn = !!info.loggedIn;
  // An unavailable profile matters just when the name or the picture is missing from the reply.
  // For a signed-in account the record is then marked stale; with both present it isn't.
  const profileMissing = !!info.profileUnavailable && (!info.nickname || !info.avatar);
  // `preview` stands before the spread, so a reply that carries it wins; the fields after the
  // spread replace the reply's own. The other normalizers keep the same order.
  return {
    preview: false,
    ...info,
    provider: 'qq',
    loggedIn,
    nickname: info.nickname || SERVICE_NAMES.qq.name,
    userId: info.userId || info.uin || '',
    avatar: info.avatar || '',
    vipType: Number(info.vipType || info.vip_type) || 0,
    svipType: Number(info.svipType || info.svip_type) || 0,
    vipLevel: info.vipLevel || info.vip_level || 'none',
    isVip: !!info.isVip,
    isSvip: !!info.isSvip,
    stale: !!info.stale || (loggedIn && profileMissing),
    playbackKeyReady: !!info.playbackKeyReady,
    vipCheckedAt: Number(info.vipCheckedAt) || 0,
    vipSource: info.vipSource || '',
    vipProbeAvailable: !!info.vipProbeAvailable,
    membershipKnown: !!info.membershipKnown,
    membershipStale: !!info.membershipStale,
    authorizationIncomplete: !!info.authorizationIncomplete,
    vipSyncState: info.vipSyncState || '',
  };
}

/** The account as a reply tells it; without one, signed out. */
function normalizeKugouLoginStatus(reply?: any): ProviderLoginStatus {
  const info = reply ?? {};
  // The level is worked out from the raw reply, because a record's default of 'none' would end
  // providerVipLevel before it read the VIP signs. { loggedIn: true, vipType: 1 } gives 'vip' and
  // thereby isVip. Signed out, the reply's own word is kept.
  const level = info.loggedIn ? providerVipLevel('kugou', info) : info.vipLevel || info.vip_level || 'none';
  return {
    preview: false,
    ...info,
    provider: 'kugou',
    loggedIn: !!info.loggedIn,
    nickname: info.nickname || SERVICE_NAMES.kugou.name,
    userId: info.userId || info.userid || '',
    avatar: info.avatar || '',
    vipType: Number(info.vipType || info.vip_type) || 0,
    svipType: Number(info.svipType || info.svip_type) || 0,
    vipLevel: level,
    isVip: level !== 'none' || !!info.isVip,
    isSvip: level === 'svip' || !!info.isSvip,
    stale: !!info.stale,
    playbackKeyReady: !!info.playbackKeyReady,
  };
}

/** Signed in means configured here; the public catalogue can be searched without an account. */
function normalizeQishuiLoginStatus(reply?: any): ProviderLoginStatus {
  const info = reply ?? {};
  const configured = !!(info.configured || info.loggedIn);
  const webSession = !!info.webSession;
  // Search can be ready without an account: { publicCatalog: true } gives searchReady true and
  // loggedIn false. The record's publicCatalog then says that search rests on the public catalogue
  // alone, and turns false once configured.
  const searchReady = configured || !!info.capabilities?.search || !!info.publicCatalog;
  const defaultName = webSession ? '汽水音乐账号' : configured ? '汽水开放平台' : SERVICE_NAMES.qishui.name;
  // The userId can fall back to the token's source or its scope, so it need not identify a person.
  // A playback key counts as ready when there is a web session and the reply also reports playable
  // addresses.
  return {
    preview: false,
    ...info,
    provider: 'qishui',
    loggedIn: configured,
    configured,
    oauthConfigured: !!(info.oauthConfigured || info.oauth?.configured),
    oauthMissing: Array.isArray(info.oauthMissing) ? info.oauthMissing : [],
    nickname: info.nickname || defaultName,
    userId: info.userId || info.openId || info.open_id || info.tokenSource || info.scope || '',
    avatar: info.avatar || '',
    vipType: Number(info.vipType || info.vip_type) || 0,
    vipLevel: info.vipLevel || info.vip_level || 'none',
    isVip: !!info.isVip,
    isSvip: !!info.isSvip,
    stale: false,
    playbackKeyReady: webSession && !!info.capabilities?.playableUrl,
    playbackMode: info.playbackMode || 'recommend-match',
    searchReady,
    webSession,
    cookieReady: !!info.cookieReady,
    tokenConfigured: !!info.tokenConfigured,
    publicCatalog: !configured && searchReady,
  };
}

/** The account as a reply tells it; without one, signed out. */
function normalizeSpotifyLoginStatus(reply?: any): ProviderLoginStatus {
  const info = reply ?? {};
  const loggedIn = !!info.loggedIn;
  const product = String(info.product ?? '').toLowerCase();
  // Membership rests on the product alone: 'Premium' on a signed-in account gives vipType 1 and
  // 'vip', while any isVip or vipLevel in the reply is overwritten below.
  const premium = loggedIn && product === 'premium';
  // Here playbackKeyReady simply follows the login, and playbackMode is fixed whatever the reply
  // says. A product of any kind, 'free' too, makes the membership known.
  return {
    preview: false,
    ...info,
    provider: 'spotify',
    loggedIn,
    configured: !!info.configured || loggedIn,
    oauthConfigured: !!(info.oauthConfigured || info.oauth?.configured),
    oauthMissing: Array.isArray(info.oauthMissing) ? info.oauthMissing : [],
    nickname: info.nickname || info.displayName || info.display_name || SERVICE_NAMES.spotify.name,
    userId: info.userId || info.id || '',
    accountId: info.accountId || info.account_id || '',
    avatar: info.avatar || '',
    product,
    membershipKnown: !!info.membershipKnown || !!product,
    vipType: premium ? 1 : 0,
    vipLevel: premium ? 'vip' : 'none',
    isVip: premium,
    isSvip: false,
    tokenConfigured: !!info.tokenConfigured,
    tokenFileExists: !!info.tokenFileExists,
    credentialsFileExists: !!info.credentialsFileExists,
    localConfigMissing: !!info.localConfigMissing,
    stale: !!info.stale,
    reauthRequired: !!info.reauthRequired,
    playbackKeyReady: loggedIn,
    playbackMode: 'recommend-match',
    searchReady: !!info.capabilities?.search || !!info.searchReady,
  };
}
