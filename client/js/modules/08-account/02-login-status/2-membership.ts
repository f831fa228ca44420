// Whether an account's membership has changed since it was last seen, be it in an earlier session, and what a stream
// tells about the account that it was played with.

interface VipSnapshot {
  provider: ServiceKey;
  loggedIn: boolean;
  userId: string;
  vipLevel: MembershipLevel;
  isVip: boolean;
  checkedAt: number;
}

/** Tells the listener when a membership was lost or has come back. */
function auditProviderVipState(provider: ServiceKey, status?: ProviderLoginStatus | null): void {
  if (!status) return;
  const snapshots = readVipSnapshots();
  const before = snapshots[provider];
  const vipLevel = providerVipLevel(provider, status);
  const userId = [status.userId, status.uid, status.uin, status.openId, status.id].find(Boolean) ?? '';
  const now: VipSnapshot = {
    provider,
    loggedIn: !!status.loggedIn,
    userId: String(userId),
    vipLevel,
    isVip: vipLevel !== 'none',
    checkedAt: Date.now(),
  };
  const isSameUser = !before?.userId || !now.userId || before.userId === now.userId;
  if (before?.loggedIn && now.loggedIn && isSameUser && before.isVip !== now.isVip) {
    const level = (now.isVip ? now : before).vipLevel === 'svip' ? 'SVIP' : 'VIP';
    const membership = `${SERVICE_NAMES[provider].name} ${level}`;
    if (now.isVip) showToast(`${membership} 已同步`);
    else {
      const notice = '本次启动复验时已变为普通账号，会员曲目可能只能试听或需要换源。';
      showSourceFallbackNotice(`${membership} 状态掉了`, notice);
    }
  }
  saveStoredJson(PROVIDER_VIP_AUDIT_STORE_KEY, { ...snapshots, [provider]: now });
}

function readVipSnapshots(): Partial<Record<ServiceKey, VipSnapshot>> {
  return readStoredJson(PROVIDER_VIP_AUDIT_STORE_KEY) ?? {};
}

/** A stream proves its Kugou account signed in, but tells the membership only where the service has verified it. */
function applyKugouPlaybackStatusEvidence(reply?: any): boolean {
  if (reply?.provider !== 'kugou' || !reply.loggedIn) return false;
  const status: ProviderLoginStatus = { ...kugouLoginStatus, provider: 'kugou', loggedIn: true };
  status.playbackKeyReady = !!(reply.playbackReady || reply.playbackKeyReady || status.playbackKeyReady);
  const { membershipSource, vipLevel } = reply;
  if (reply.membershipVerified === true && ['kugou-vip-api', 'kugou-cookie-explicit'].includes(membershipSource)) {
    Object.assign(status, {
      vipType: Number(reply.vipType) || 0,
      svipType: Number(reply.svipType) || 0,
      vipLevel: vipLevel === 'svip' || vipLevel === 'vip' ? vipLevel : 'none',
      isVip: reply.isVip === true,
      isSvip: reply.isSvip === true,
      membershipVerified: true,
      membershipSource,
    });
  }
  kugouLoginStatus = normalizeKugouLoginStatus(status);
  kugouLoginWasLoggedIn = true;
  renderUserBtn();
  return true;
}

/** Earlier versions kept such evidence. */
function clearQQPlaybackVipEvidence(): void {
  removeStoredText(QQ_PLAYBACK_VIP_EVIDENCE_STORE_KEY);
}
