// Why a service gives no stream, in the user's words, and the notice cards that tell of playback.

/** Why a song won't play. Other words that services have for it count as the last. */
const PLAYBACK_REFUSALS = [
  'vip_required',
  'paid_required',
  'trial_only',
  'login_required',
  'provider_limited',
  'copyright_unavailable',
  'url_unavailable',
] as const;
type PlaybackRefusal = (typeof PLAYBACK_REFUSALS)[number];

interface PlaybackRestrictionNotice {
  /** A `PlaybackRefusal`, or the service's other word. */
  category: string;
  title: string;
  body: string;
  toast: string;
}

const NOTICE_CARD_MS = 5600;
const NOTICE_CARD_LEAVE_MS = 260;
const NOTICE_CARD_LIMIT = 4;

function playbackProviderLabel(song?: Song | null): string {
  return SERVICE_NAMES[songProviderKey(song)].notice;
}

// ---- The refusal ----

function playbackRestrictionRawCategory(_song: Song | null | undefined, data?: SongUrlReply | null): string {
  const { reason, category, errorCategory, restriction } = data ?? {};
  return String(reason || category || errorCategory || restriction?.category || restriction?.reason || '');
}

/** Signed in, but the service hasn't authorised this player to play. */
function playbackRestrictionMissingPlaybackKey(data?: SongUrlReply | null): boolean {
  return !!(data?.missingPlaybackKey || data?.restriction?.missingPlaybackKey);
}

/** Whether the song or the refusal points to a membership or a purchase. */
function playbackRestrictionLooksVipLocked(song: Song | null | undefined, data?: SongUrlReply | null): boolean {
  const reply = data ?? {};
  if (streamNeedsMembership(song, reply)) return true;
  const { category, reason, message, rawMessage } = reply.restriction ?? {};
  const texts = [reply.error, reply.message, reply.reason, reply.category, category, reason, message];
  texts.push(reply.rawMessage, rawMessage);
  return /vip|member|paid_required|trial_only|会员|付费|购买|专辑/i.test(texts.join(' '));
}

interface PlaybackAccount {
  status: ProviderLoginStatus;
  signedIn: boolean;
  level: MembershipLevel;
  /** QQ Music's account is signed in, and its membership isn't known yet. */
  pending: boolean;
}

/** The service's account as its status and the refusal together tell it. */
function playbackAccount(provider: ServiceKey, data?: SongUrlReply | null): PlaybackAccount {
  const status = platformStatus(provider);
  return {
    status,
    signedIn: !!(status.loggedIn || data?.loggedIn),
    level: providerVipLevel(provider, { ...status, ...data, ...data?.restriction }),
    pending:
      provider === 'qq' &&
      status.loggedIn &&
      (status.membershipKnown === false ||
        !!status.membershipStale ||
        !!status.authorizationIncomplete ||
        status.vipSyncState === 'unknown'),
  };
}

/** What a service's answer without a stream means. Whoever acts on it asks here. */
function playbackRefusal(song: Song | null | undefined, data?: SongUrlReply | null): PlaybackRefusal {
  const raw = playbackRestrictionRawCategory(song, data);
  const { signedIn, level, pending } = playbackAccount(songProviderKey(song), data);
  const vipLocked = playbackRestrictionLooksVipLocked(song, data);
  const lacksMembership = signedIn && level === 'none' && !pending;
  if (vipLocked && lacksMembership && !playbackRestrictionMissingPlaybackKey(data)) {
    // Services often name another reason for a song that only members get.
    if (['', 'login_required', 'url_unavailable', 'copyright_unavailable'].includes(raw)) return 'vip_required';
  }
  if (raw) return PLAYBACK_REFUSALS.find(refusal => refusal === raw) ?? 'url_unavailable';
  const error = String(data?.error ?? '');
  if (/401|403|login_required|auth|cookie|credential|forbidden/i.test(error)) {
    return signedIn && vipLocked ? 'vip_required' : 'login_required';
  }
  if (/vip|member|paid|trial|会员|付费|购买/i.test(error)) return signedIn ? 'vip_required' : 'login_required';
  return 'url_unavailable';
}

function playbackRestrictionCategory(song: Song | null | undefined, data?: SongUrlReply | null): string {
  const refusal = playbackRefusal(song, data);
  return refusal === 'url_unavailable' ? playbackRestrictionRawCategory(song, data) || refusal : refusal;
}

// ---- The refusal in words ----

function playbackProviderMembershipText(provider: ServiceKey, data?: SongUrlReply | null): string {
  const { level, pending } = playbackAccount(provider, data);
  if (level === 'svip') return 'SVIP';
  if (level === 'vip') return provider === 'spotify' ? 'Premium' : 'VIP';
  return pending ? '会员待同步' : '普通账号';
}

/** What to tell about a song that its service refuses. */
function playbackRestrictionNotice(
  song: Song | null | undefined,
  data?: SongUrlReply | null,
): PlaybackRestrictionNotice {
  const refusal = playbackRefusal(song, data);
  const category = playbackRestrictionCategory(song, data);
  const service = playbackProviderLabel(song);
  const provider = songProviderKey(song);
  const { signedIn, pending } = playbackAccount(provider, data);
  const message = data?.message || data?.restriction?.message || '';
  const notice = (title: string, body: string, toast = title) => ({ category, title, body, toast });

  switch (refusal) {
    case 'vip_required':
    case 'paid_required':
    case 'trial_only': {
      const right = {
        vip_required: '会员权限',
        paid_required: '购买、数字专辑或更高权限',
        trial_only: '完整播放权限',
      }[refusal];
      const membership = playbackProviderMembershipText(provider, data);
      let body = message || `${service} 已识别为会员/付费曲目，当前状态是 ${membership}，缺少${right}。`;
      if (signedIn && !body.includes('当前状态')) body += ` 当前状态是 ${membership}。`;
      body += ' 可以登录会员账号、降低音质或切换到其它音源。';
      if (pending) return notice('QQ 会员状态待同步', body);
      return notice(signedIn ? '当前平台没有会员状态' : '当前平台未登录会员', body);
    }
    case 'login_required':
      if (signedIn && playbackRestrictionMissingPlaybackKey(data)) {
        const advice = `${service} 已登录，但还缺少播放授权，请重新打开官方登录窗口完成授权。`;
        return notice('平台播放授权未完成', message || advice, '播放授权未完成');
      }
      return notice('当前平台未登录', `${message || `${service} 需要登录后才能获取播放地址。`} 正在打开对应登录入口。`);
    case 'provider_limited':
      return notice(
        '平台仅作为匹配源',
        message || `${service} 当前只提供搜索/匹配信息，播放会自动寻找其它可播版本。`,
        '正在自动换源',
      );
    case 'copyright_unavailable':
      return notice(
        '当前平台版权不可播',
        `${message || `${service} 当前版权暂不可播。`} 可以换一个平台版本。`,
        '版权不可播',
      );
    case 'url_unavailable':
      return notice(
        '当前平台没有可用音源',
        `${message || `${service} 没有返回可播放地址。`} 可能是版权、地区、会员或网络限制，可以换源或稍后重试。`,
      );
  }
}

// ---- Notice cards: newest on top, each for a few seconds ----

function sourceFallbackStack(): HTMLElement {
  const existing = document.getElementById('source-fallback-stack');
  if (existing) return existing;
  const holder = document.createElement('div');
  holder.id = 'source-fallback-notice';
  holder.innerHTML = '<div id="source-fallback-stack" role="status" aria-live="polite"></div>';
  document.body.append(holder);
  return holder.firstElementChild as HTMLElement;
}

function shownNoticeCards(): Element[] {
  return [...document.querySelectorAll('#source-fallback-stack > :not(.leaving)')];
}

/** A card for what is too long for a toast; it goes by itself. */
function showSourceFallbackNotice(title?: string, body?: string): void {
  const card = document.createElement('div');
  card.className = 'source-fallback-card';
  card.innerHTML = `<div class="source-fallback-head">
    <b>${escHtml(title || '自动换源')}</b><button type="button" class="icon-button" aria-label="关闭">×</button>
  </div><p>${escHtml(body)}</p>`;
  card.querySelector('button')!.onclick = () => removeNoticeCard(card);
  sourceFallbackStack().prepend(card);
  shownNoticeCards().slice(NOTICE_CARD_LIMIT).forEach(removeNoticeCard);
  requestAnimationFrame(() => card.classList.add('show'));
  setTimeout(() => removeNoticeCard(card), NOTICE_CARD_MS);
}

function removeNoticeCard(card: Element): void {
  if (card.classList.contains('leaving')) return;
  card.classList.add('leaving');
  setTimeout(() => card.remove(), NOTICE_CARD_LEAVE_MS);
}
