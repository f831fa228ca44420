// The login dialog: which service it shows, in which of its two ways that one is signed in to, and the drawer in which it
// happens. The sign-ins themselves are in the files that follow.

type LoginMode = 'official' | 'cookie';
/** The services that also take something pasted: a cookie, for Qishui a token. */
type ManualLoginService = Exclude<ServiceKey, 'spotify'>;

/** Raised by each question that the panel asks: an answer that finds another number is dropped. */
var loginRefreshRequestSeq = 0;
/** The service that was pressed and isn't connected yet. */
var loginWorkflowPendingProvider: ServiceKey | '' = '';
/** Services that were signed in to since the page was loaded. A sign-out leaves them here. */
var loginWorkflowVerifiedSession: Partial<Record<ServiceKey, boolean>> = {};

// ---- Opening and closing ----

/** Opens the dialog for a service. That of a signed-in one loads its playlists anew. */
function showLoginModal(opts?: { provider?: ServiceKey; source?: string; guided?: boolean }): void {
  loginProvider = normalizeAccountProviderKey(opts?.provider);
  openAnimatedModal(document.getElementById('login-modal'));
  setLoginAuthDrawerOpen(false);
  updateLoginProviderUi();
  if (hasPlatformLogin(loginProvider)) syncLoginProviderLibraryAfterLogin(loginProvider, loginStatusLine());
}

/** Opens the sign-in dialog at this service. */
function openProviderLogin(provider?: ServiceKey): void {
  showLoginModal({ provider });
}

/** Ends whatever the dialog has under way by itself, and forgets what was pasted. */
function closeLoginModal(): void {
  loginRefreshRequestSeq++;
  clearLoginInput();
  setLoginAuthDrawerOpen(false);
  closeAnimatedModal(document.getElementById('login-modal'));
}

/** Leaves the last message on show for a moment. By then the user may have gone on to another service than `shown`. */
function closeLoginModalSoon(shown: ServiceKey, toast: string): void {
  setTimeout(() => {
    if (loginProvider === shown) closeLoginModal();
    showToast(toast);
  }, 420);
}

function setLoginAuthDrawerOpen(open: boolean): void {
  document.getElementById('login-auth-drawer')?.classList.toggle('show', open);
  document.querySelector('#login-modal .modal')?.classList.toggle('login-details-open', open);
  if (open) return;
  loginWorkflowPendingProvider = '';
  stopQrPoll();
}

/** Opens the drawer and brings it into view: in small windows it lies below the services. */
function revealLoginAuthDrawer(): void {
  setLoginAuthDrawerOpen(true);
  const drawer = document.getElementById('login-auth-drawer');
  const isBelow = drawer && drawer.offsetTop > document.getElementById('login-node-graph')!.offsetTop;
  if (isBelow) drawer.scrollIntoView({ block: 'nearest' });
}

function isLoginAuthDrawerOpen(): boolean {
  return !!document.getElementById('login-auth-drawer')?.classList.contains('show');
}

/** Android phones: nobody can scan the screen that they hold. */
function isVorlaneMobileLoginSurface(): boolean {
  const root = document.documentElement.classList;
  return root.contains('vorlane-mobile-shell') || root.contains('vorlane-mobile-portrait');
}

/** Qishui's session is read, and Spotify's window opened, by the desktop host alone: on a phone neither can be signed in to. */
function isLoginLeftToDesktop(provider: ServiceKey): boolean {
  return isVorlaneMobileLoginSurface() && (provider === 'qishui' || provider === 'spotify');
}

// ---- The service ----

function setLoginProvider(provider: ServiceKey): void {
  const key = normalizeAccountProviderKey(provider);
  if (key !== loginProvider) clearLoginInput(); // one service's cookie is no business of another
  loginProvider = key;
  loginRefreshRequestSeq++;
  updateLoginProviderUi();
}

function isLoginRefreshCurrent(provider: ServiceKey, request: number): boolean {
  return loginProvider === provider && loginRefreshRequestSeq === request;
}

/** A press on a service's node: shows its panel and starts its sign-in, unless another press follows at once. */
function selectLoginProviderNode(provider: ServiceKey): void {
  const key = normalizeAccountProviderKey(provider);
  setLoginProvider(key);
  loginWorkflowPendingProvider = key;
  updateLoginProviderUi();
  revealLoginAuthDrawer();
  continueLoginIn(80, startSelectedLoginConnection);
}

// Unless the dialog has been closed or shows another service by then.
function continueLoginIn(ms: number, step: () => void): void {
  const shown = loginProvider;
  setTimeout(() => {
    if (loginProvider === shown && isLoginAuthDrawerOpen()) step();
  }, ms);
}

function startSelectedLoginConnection(): void {
  setLoginAuthDrawerOpen(true);
  connectLoginMode(loginWorkflowActiveMode());
}

// ---- The way in ----

function loginProviderSupportsCookieMode(provider?: ServiceKey): boolean {
  return provider !== 'spotify';
}

function isManualCookieOpenForProvider(provider: ServiceKey): boolean {
  const isOpen: Record<ManualLoginService, boolean> = {
    netease: neteaseManualCookieOpen,
    qq: qqManualCookieOpen,
    kugou: kugouManualCookieOpen,
    qishui: qishuiManualCookieOpen,
  };
  return provider !== 'spotify' && isOpen[provider];
}

function setManualCookieOpenForProvider(provider: ServiceKey, open: boolean): void {
  if (provider === 'netease') neteaseManualCookieOpen = open;
  else if (provider === 'qq') qqManualCookieOpen = open;
  else if (provider === 'kugou') kugouManualCookieOpen = open;
  else if (provider === 'qishui') qishuiManualCookieOpen = open;
}

function loginWorkflowActiveMode(): LoginMode {
  return isManualCookieOpenForProvider(loginProvider) ? 'cookie' : 'official';
}

/** Shows the drawer in this mode and starts nothing. */
function selectLoginMode(mode: LoginMode): void {
  if (chooseLoginMode(mode)) revealLoginAuthDrawer();
}

function toggleQQCookiePanel(): void {
  if (loginProviderSupportsCookieMode(loginProvider)) {
    chooseLoginMode(loginWorkflowActiveMode() === 'cookie' ? 'official' : 'cookie');
  }
}

function chooseLoginMode(mode: LoginMode): boolean {
  const isManual = mode === 'cookie';
  if (isManual && !loginProviderSupportsCookieMode(loginProvider)) {
    showToast('Spotify 使用官方 OAuth 登录');
    return false;
  }
  setManualCookieOpenForProvider(loginProvider, isManual);
  updateLoginProviderUi();
  return true;
}

/** Starts signing in: the field for something pasted, the phone's form, or the service's own way. */
function connectLoginMode(mode: LoginMode): void {
  setLoginAuthDrawerOpen(true);
  markLoginNodeConnecting();
  if (!chooseLoginMode(mode)) return;
  if (mode === 'cookie') continueLoginIn(80, () => loginInput()?.focus({ preventScroll: true }));
  else if (loginProvider === 'netease' && isVorlaneMobileLoginSurface()) ensureNeteasePhoneInputsUsable(true);
  else continueLoginIn(120, openProviderWebLogin);
}

function markLoginNodeConnecting(): void {
  const graph = document.getElementById('login-node-graph');
  if (!graph) return;
  graph.classList.remove('connecting');
  void graph.offsetWidth; // a layout pass in between replays the pulse
  graph.classList.add('connecting');
  setTimeout(() => graph.classList.remove('connecting'), 980);
}

// ---- What is pasted ----

/** The field for what users paste: a cookie, or Spotify's configuration. */
function loginInput(): HTMLTextAreaElement | null {
  return document.querySelector('#qq-cookie-input');
}

function clearLoginInput(): void {
  const input = loginInput();
  if (input) input.value = '';
}
