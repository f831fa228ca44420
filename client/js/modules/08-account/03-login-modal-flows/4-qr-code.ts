// Signing in to NetEase with a QR code, for pages without a host that opens the service's own window. The same refresh
// reads how the other services' accounts stand.

const QR_CHECK_INTERVAL_MS = 2000;

/** Draws the panel anew with what the service says now; for NetEase in a browser, with a new code. */
async function refreshQr(): Promise<void> {
  stopQrPoll();
  qrKey = null;
  setQrPicture('');
  updateLoginProviderUi();
  const provider = loginProvider;
  const request = ++loginRefreshRequestSeq;
  const isCurrent = () => isLoginRefreshCurrent(provider, request);
  if (provider === 'netease') {
    if (!window.desktopWindow?.openNeteaseMusicLogin) await showNewQrCode(isCurrent);
    else if (loginStatus.loggedIn) setLoginStatus(`已保存网易云会话 · ${loginStatus.nickname || ''}`, 'preview');
    return;
  }
  if (provider === 'spotify') await refreshSpotifyLoginStatus();
  else if (provider === 'qishui') await refreshQishuiLoginStatus();
  else if (provider === 'kugou') await refreshKugouLoginStatus();
  else await refreshQQVipStatusNow('login-panel');
  if (isCurrent()) updateLoginProviderUi();
}

function setQrPicture(src: string): void {
  const picture = document.querySelector<HTMLImageElement>('#qr-img');
  if (picture) picture.src = src;
}

async function showNewQrCode(isCurrent: () => boolean): Promise<void> {
  try {
    const { key } = (await apiJson('/api/login/qr/key')) ?? {};
    if (!isCurrent()) return;
    if (!key) throw new Error('获取 key 失败');
    qrKey = key;
    const { img } = (await apiJson(`/api/login/qr/create?key=${urlPart(key)}`)) ?? {};
    if (!isCurrent()) return;
    if (!img) throw new Error('生成二维码失败');
    setQrPicture(img);
    setLoginStatus('请使用网易云音乐 App 扫码', 'preview');
    startQrPoll();
  } catch (error) {
    if (isCurrent()) setLoginStatus(`出错: ${loginErrorText(error, '生成二维码失败')}`, 'fail');
  }
}

function startQrPoll(): void {
  stopQrPoll();
  qrPollTimer = window.setInterval(checkQr, QR_CHECK_INTERVAL_MS);
}

function stopQrPoll(): void {
  if (qrPollTimer) clearInterval(qrPollTimer);
  qrPollTimer = null;
}

/** Asks whether the code was scanned. The user may look at another service meanwhile: then nothing is said of it there. */
async function checkQr(): Promise<void> {
  const [key, poll] = [qrKey, qrPollTimer];
  if (!key) return;
  try {
    const reply = await apiJson(`/api/login/qr/check?key=${urlPart(key)}`);
    // Checks overlap when the backend is slow: a confirmed code counts once, and after the end only as confirmed.
    if (key !== qrKey || (poll !== qrPollTimer && reply?.code !== 803)) return;
    switch (reply?.code) {
      case 800:
        stopQrPoll();
        return reportLogin('netease', '二维码已过期, 请刷新', 'fail');
      case 801:
        return reportLogin('netease', '请在 App 中扫码');
      case 802:
        return reportLogin('netease', '已扫码, 请在手机确认…', 'scan');
      case 803:
        stopQrPoll();
        if (!reply.loggedIn && !reply.hasCookie) {
          return reportLogin('netease', '扫码已确认，但没有拿到登录凭证，请刷新二维码重试', 'fail');
        }
        qrKey = null;
        await takeQrLogin(reply);
    }
  } catch (error) {
    console.warn('[LoginQr]', error);
  }
}

/** Whatever the next status reply says, a confirmed code means signed in: the profile may take the service a while. */
async function takeQrLogin(reply: any): Promise<void> {
  const isPending = !!reply.pendingProfile;
  reportLogin('netease', isPending ? '登录成功，正在同步账号资料…' : '登录成功！', 'scan');
  const unconfirmed = { loggedIn: true, pendingProfile: true };
  setNeteaseLogin(reply.loggedIn ? reply : { ...reply, ...unconfirmed, nickname: reply.nickname || '网易云用户' });
  await new Promise(resolve => setTimeout(resolve, isPending ? 1200 : 500));
  if (!loginStatus.loggedIn) return; // signed out again meanwhile

  const status = await refreshLoginStatus();
  if (!status?.loggedIn) setNeteaseLogin({ ...loginStatus, ...unconfirmed });
  const isShown = loginProvider === 'netease';
  await syncLoginProviderLibraryAfterLogin('netease', isShown ? loginStatusLine() : null);
  if (loginProvider === 'netease') closeLoginModal();
  offerLoginCookieExport('netease', loginStatus);
  showToast(`欢迎 ${loginStatus.nickname || ''}`);
}

function setNeteaseLogin(status: ProviderLoginStatus): void {
  loginStatus = status;
  activeAccountProvider = 'netease';
  renderUserBtn();
}
