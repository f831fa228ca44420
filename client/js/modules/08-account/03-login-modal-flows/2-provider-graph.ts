// The login dialog's nodes: a service each, with whose account it is and what that may play, and the two ways in.

/** The dialog's nodes. */
const LOGIN_WORKFLOW_PROVIDERS = ACCOUNT_PROVIDER_KEYS;
// Earlier versions kept the connections.
const LOGIN_WORKFLOW_CONNECTION_STORE_KEY = 'vorlane-login-workflow-connections-v1';

interface LoginModeTexts {
  official: [title: string, caption: string];
  cookie: [title: string, caption: string];
}

// ---- Who is connected ----

/** Signed in, or signed in to since the page was loaded. */
function providerHasLiveLogin(provider: ServiceKey): boolean {
  return !!loginWorkflowVerifiedSession[provider] || hasPlatformLogin(provider);
}

function loginWorkflowConnectedProviders(): ServiceKey[] {
  return accountProviderOrder().filter(providerHasLiveLogin);
}

/** Every service that the user signs in to shows in the account button, until it's switched off there. */
function markLoginWorkflowConnected(provider: ServiceKey): void {
  const key = normalizeAccountProviderKey(provider);
  loginWorkflowVerifiedSession[key] = true;
  const visible = accountProviderVisibleList();
  if (!visible.includes(key)) saveAccountProviderVisibleList([...visible, key]);
}

// ---- Drawing ----

/** Shows in the sign-in dialog how each service stands, the ways in, and the way out where there is one. */
function updateLoginNodeGraphUi(): void {
  syncAccountProviderOrderUi();
  removeStoredText(LOGIN_WORKFLOW_CONNECTION_STORE_KEY);
  const connected = loginWorkflowConnectedProviders();
  for (const key of LOGIN_WORKFLOW_PROVIDERS) {
    const node = document.getElementById(`login-provider-${key}`);
    if (!node) continue;
    updateLoginProviderCapsuleStatus(key, node);
    node.classList.toggle('active', key === loginProvider);
    node.classList.toggle('external-on', isAccountProviderExternallyVisible(key));
    node.classList.toggle('connected', connected.includes(key));
    node.classList.toggle('pending', key === loginWorkflowPendingProvider && !connected.includes(key));
  }
  document.getElementById('login-reset-all-btn')?.toggleAttribute('hidden', !hasAnythingToSignOutOf());
  const texts = loginModeTexts(loginProvider);
  for (const mode of ['official', 'cookie'] as const) {
    const node = document.querySelector<HTMLButtonElement>(`#login-mode-${mode}`);
    if (!node) continue;
    setText(node.querySelector('b'), texts[mode][0]);
    setText(node.querySelector('small'), texts[mode][1]);
    node.classList.toggle('active', mode === loginWorkflowActiveMode());
    node.disabled = mode === 'cookie' && !loginProviderSupportsCookieMode(loginProvider);
  }
}

function loginModeTexts(provider: ServiceKey): LoginModeTexts {
  const cookie: LoginModeTexts['cookie'] = ['Cookie', '连接后打开手动导入'];
  switch (provider) {
    case 'kugou':
      return { official: ['官网', '弹出酷狗官方窗口'], cookie };
    case 'qishui':
      return { official: ['本地会话', '读取汽水 PC 登录态'], cookie: ['Token', cookie[1]] };
    case 'spotify':
      return { official: ['OAuth', '弹出 Spotify 授权窗口'], cookie: ['Cookie', '该平台不支持 Cookie 导入'] };
    default:
      return { official: ['扫码', '连接后弹出官方窗口'], cookie };
  }
}

/** A node's avatar, membership badge and switch. */
function updateLoginProviderCapsuleStatus(provider: ServiceKey, node: HTMLElement): void {
  const status = platformStatus(provider);
  const logo = node.querySelector('.provider-logo');
  if (logo) {
    logo.classList.toggle('has-avatar', status.loggedIn);
    const avatar = () =>
      `<img src="${escHtml(accountPillAvatarSrc(provider, status))}" alt="" onerror="this.src = BLANK_PICTURE" />`;
    setListRows(logo, [status.loggedIn ? avatar() : `<span>${SERVICE_NAMES[provider].tag}</span>`]);
  }

  const badge = node.querySelector('.login-provider-state-badge') ?? node.appendChild(document.createElement('span'));
  const label = loginProviderVipLabel(provider, status);
  const level = providerVipLevel(provider, status);
  setText(badge, label);
  badge.className = `login-provider-state-badge ${!label ? 'hidden' : level === 'none' ? 'normal' : level}`;

  const toggle =
    node.querySelector<HTMLElement>('.login-provider-external-switch') ??
    node.appendChild(createLoginProviderSwitch(provider));
  const isShown = isAccountProviderExternallyVisible(provider);
  toggle.ariaChecked = String(isShown);
  toggle.title = isShown ? '已在右上角展示，点击关闭' : '未在右上角展示，点击开启';
}

function loginProviderVipLabel(provider: ServiceKey, status: ProviderLoginStatus): string {
  return status.loggedIn ? { svip: 'SVIP', vip: 'VIP', none: '普通' }[providerVipLevel(provider, status)] : '';
}

// ---- The switch: whether a service shows in the account button ----

function createLoginProviderSwitch(provider: ServiceKey): HTMLElement {
  const toggle = document.createElement('span');
  toggle.className = 'login-provider-external-switch';
  toggle.role = 'switch';
  toggle.tabIndex = 0;
  toggle.ariaLabel = '展示到右上角账号胶囊';
  toggle.innerHTML = '<span>展示</span><i></i>';
  toggle.addEventListener('pointerdown', event => event.stopPropagation());
  toggle.addEventListener('click', event => handleLoginProviderExternalSwitchEvent(event, provider));
  toggle.addEventListener('keydown', event => {
    if (event.key === 'Enter' || event.key === ' ') handleLoginProviderExternalSwitchEvent(event, provider);
  });
  return toggle;
}

/** The node around the switch must not notice. */
function handleLoginProviderExternalSwitchEvent(event: Event, provider: ServiceKey): void {
  event.preventDefault();
  event.stopPropagation();
  toggleAccountProviderExternal(provider);
}
