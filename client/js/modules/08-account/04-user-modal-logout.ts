// Signing out: of all services at once, the only way there is.

var logoutAllAccountsResetBusy = false;

/** The account dialog is never opened, but whoever closes all dialogs closes it too. */
function closeUserModal(): void {
  closeAnimatedModal(document.getElementById('user-modal'));
}

/** Signs out everywhere and shows the home screen of a new listener. The song goes on, and the queue stays. */
async function logoutAllAccountsAndResetEasterEgg(): Promise<void> {
  if (logoutAllAccountsResetBusy || !confirm('退出全部平台并清除登录 Cookie？')) return;
  logoutAllAccountsResetBusy = true;
  showLogoutProgress();
  const replies = await Promise.allSettled(
    ACCOUNT_PROVIDER_KEYS.map(key => apiJson(key === 'netease' ? '/api/logout' : `/api/${key}/logout`)),
  );
  // A session that the backend still holds comes back with the next check.
  let isDone = replies.every(reply => reply.status === 'fulfilled' && reply.value?.ok !== false);
  try {
    resetAllProviderRendererLoginState();
    closeCollectModal();
    closeLoginModal();
    showSignedOutPlayer();
  } catch (error) {
    console.warn('[LogoutAll]', error);
    isDone = false;
  }
  showToast(isDone ? '已退出全部账号' : '清理未完成，请重启后重试');
  logoutAllAccountsResetBusy = false;
  showLogoutProgress();
}

function showLogoutProgress(): void {
  const button = document.querySelector<HTMLButtonElement>('#login-reset-all-btn');
  if (!button) return;
  button.disabled = logoutAllAccountsResetBusy;
  button.textContent = logoutAllAccountsResetBusy ? '正在清除...' : '退出登录';
}

function showSignedOutPlayer(): void {
  updateLikeButtons();
  refreshUserPlaylists();
  safeRenderQueuePanel('logout-all-reset', { scrollCurrent: miniQueueOpen });
  renderUserBtn();
  safeShelfRebuild('logout-all-reset');
  homeSuppressed = false;
  homeForcedOpen = true;
  setHomeControlsLocked(true);
  updateEmptyHomeVisibility({ forceLoad: false });
  renderHomeDashboard();
}

/** Forgets all that the page knows from accounts. */
function resetAllProviderRendererLoginState(): void {
  const unconfigured = { oauthConfigured: false, oauthMissing: [] };
  loginStatus = signedOutNeteaseStatus();
  qqLoginStatus = signedOutStatus('qq');
  kugouLoginStatus = signedOutStatus('kugou', { playbackKeyReady: false });
  qishuiLoginStatus = signedOutStatus('qishui', {
    configured: false,
    playbackKeyReady: false,
    playbackMode: 'recommend-match',
    ...unconfigured,
  });
  spotifyLoginStatus = signedOutStatus('spotify', {
    configured: false,
    product: '',
    playbackKeyReady: false,
    playbackMode: 'recommend-match',
    tokenConfigured: false,
    tokenFileExists: false,
    credentialsFileExists: false,
    localConfigMissing: false,
    ...unconfigured,
  });
  // The user knows: the next check announces nothing.
  qqLoginWasLoggedIn = kugouLoginWasLoggedIn = qishuiLoginWasLoggedIn = spotifyLoginWasLoggedIn = false;
  loginStatusChecked = true;
  loginStatusCheckFailed = false;

  for (const provider of ACCOUNT_PROVIDER_KEYS) setPlaylistCatalogProviderArray(provider, []);
  userPlaylists = [];
  myPodcastCollections = [];
  myPodcastItems = {};
  likedSongMap = {};
  activeAccountProvider = 'netease';
  playlistCatalogRevision++;
  clearQQPlaybackVipEvidence();

  homeDiscoverToken++; // suggestions on their way are the old account's
  resetHomeDiscover();
}
