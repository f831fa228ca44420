// The account button at the top right: a pill for each account that the listener wants there. The pills can be dragged
// into another order, which every list of services follows.

const ACCOUNT_PROVIDER_VISIBLE_STORE_KEY = 'vorlane-account-provider-visible-v1';
/**
 * In pixels, measured straight from where the press began: 4 across and 5 down is about 6.4 and
 * stays a click, 5 and 5 is about 7.1 and starts a drag.
 */
const ACCOUNT_PILL_DRAG_PX = 7;

/**
 * Lives from pointerdown to release. x and y keep the starting point. `target` is undefined until
 * the drag first finds a place, so even the empty string for the end counts as a change then.
 */
interface AccountPillPress {
  provider: ServiceKey;
  x: number;
  y: number;
  isDrag: boolean;
  /** The pill above which the dragged one last came to stand; empty for the end. */
  target?: ServiceKey | '';
}

type AccountProviderPlaces = Map<string, { left: number; top: number }>;

var accountPillPress: AccountPillPress | null = null;
// The pill that the coming click belongs to.
var clickedAccountPill: ServiceKey | '' = '';
// The click that ends a drag opens nothing.
var accountPillClickSuppressed = false;
// A picture's address holds the time at which it was made: a new one would load the picture anew.
const accountPillAvatars = new Map<string, string>();

// ---- The accounts shown ----

function accountProviderVisibleList(): ServiceKey[] {
  const stored = readStoredJson(ACCOUNT_PROVIDER_VISIBLE_STORE_KEY);
  // An empty list doesn't mean an empty corner: renderUserBtn then shows one signed-in account.
  return Array.isArray(stored) ? [...new Set(stored.map(normalizeAccountProviderKey))] : [];
}

function saveAccountProviderVisibleList(list: ServiceKey[]): ServiceKey[] {
  const visible = [...new Set(list.map(normalizeAccountProviderKey))];
  // Stored first, because renderUserBtn reads the list back from storage.
  saveStoredJson(ACCOUNT_PROVIDER_VISIBLE_STORE_KEY, visible);
  updateLoginProviderUi();
  renderUserBtn();
  return visible;
}

function isAccountProviderExternallyVisible(provider?: ServiceKey): boolean {
  return accountProviderVisibleList().includes(normalizeAccountProviderKey(provider));
}

function toggleAccountProviderExternal(provider?: ServiceKey): ServiceKey[] {
  const key = normalizeAccountProviderKey(provider);
  const list = accountProviderVisibleList();
  // A newly chosen service goes to the end of this list, but its pill stands where
  // accountProviderOrder puts it.
  return saveAccountProviderVisibleList(list.includes(key) ? list.filter(other => other !== key) : [...list, key]);
}

function accountProviderExternalRenderList(): ServiceKey[] {
  const visible = accountProviderVisibleList();
  return accountProviderOrder().filter(key => visible.includes(key));
}

// ---- Drawing ----

/** The accounts at the top right. Sets `activeAccountProvider`. */
function renderUserBtn(): void {
  const button = document.getElementById('user-btn');
  if (!button) return;
  const signedIn = hasAnyPlatformLogin();
  const chosen = accountProviderExternalRenderList().filter(key => hasPlatformLogin(key));
  // Chosen services that are signed out get no pill but stay in the stored list, so they return
  // with the next sign-in. If none is left while someone is signed in, one account is shown
  // instead.
  const shown = signedIn && !chosen.length ? [firstLoggedProvider()] : chosen;
  document.getElementById('top-right')?.classList.toggle('account-pill-stack', shown.length > 1);
  button.classList.remove('login-eye-avatar');
  button.classList.toggle('logged-out', !signedIn);
  for (const name of ['logged-in', 'multi-account', 'external-account-pills']) button.classList.toggle(name, signedIn);
  if (signedIn) {
    // firstLoggedProvider keeps the present account while it is signed in, so a mere redraw
    // doesn't switch accounts. The title below needs the new value.
    activeAccountProvider = firstLoggedProvider();
    button.title = `${providerAccountIdentity(activeAccountProvider)} / 账号与登录接入`;
    setListRows(button, shown.map(renderTopAccountPill));
  } else {
    button.title = '登录账号';
    setListRows(button, ['<span class="login-word">登录</span>']);
  }
  bindTopAccountPillSorting();
  requestAnimationFrame(() => {
    updateAccountPillGlassDisplacementMap();
    updateLoginNodeGraphUi();
  });
  updatePlaybackQualityUi();
}

function renderTopAccountPill(provider: ServiceKey): string {
  const status = platformStatus(provider);
  if (!status?.loggedIn) return '';
  const key = normalizeAccountProviderKey(provider);
  const name = key === 'qq' && status.preview ? '待接入' : providerAccountIdentity(key, status);
  // Name and address come from the service and are escaped for the markup. draggable="false" keeps
  // the browser's own picture drag from breaking off the pill's drag.
  return `<span class="top-account-pill online" data-account-provider="${key}">
    <img src="${escHtml(accountPillAvatarSrc(key, status))}" alt="" draggable="false" onerror="this.src = BLANK_PICTURE" />
    <span class="top-account-name">${escHtml(name)}</span>${providerVipBadge(key, status, '', true)}
  </span>`;
}

function accountPillAvatarSrc(provider: ServiceKey, status: ProviderLoginStatus): string {
  // The service is part of the key, because accounts without a picture would otherwise share one
  // entry and show the same drawn badge. A changed picture makes a new key and so a new address.
  const key = `${provider} ${status.avatar || ''}`;
  const src = accountPillAvatars.get(key) ?? providerAvatarSrc(provider, status);
  accountPillAvatars.set(key, src);
  return src;
}

// ---- Clicks and drags ----

/** Opens the login dialog on the account that was clicked. */
function onUserBtnClick(): void {
  const clicked = clickedAccountPill;
  clickedAccountPill = '';
  if (accountPillClickSuppressed) {
    accountPillClickSuppressed = false;
    return;
  }
  // A click that didn't begin on a pill opens the first signed-in account, or, with nobody signed
  // in, the service the dialog was last set to.
  showLoginModal({ provider: clicked || (hasAnyPlatformLogin() ? firstLoggedProvider() : loginProvider) });
}

function bindTopAccountPillSorting(): void {
  const button = document.getElementById('user-btn');
  // renderUserBtn calls this at each redraw; the mark keeps the listeners from being added twice.
  // They sit on the button, so they also serve pills drawn later.
  if (!button || button.dataset.pillSorting) return;
  button.dataset.pillSorting = '1';
  button.addEventListener('pointerdown', event => {
    clickedAccountPill = '';
    const pill = (event.target as Element).closest<HTMLElement>('.top-account-pill');
    if (!pill || event.button) return;
    const provider = normalizeAccountProviderKey(pill.dataset.accountProvider);
    accountPillPress = { provider, x: event.clientX, y: event.clientY, isDrag: false };
    try {
      // Capture keeps the moves and the release coming when the pointer leaves the button. They
      // then name the button as their target, which is why the pill is noted at the press.
      button.setPointerCapture(event.pointerId);
    } catch {} // the pointer has gone already
  });
  button.addEventListener('pointermove', event => dragAccountPill(button, event));
  const release = () => {
    const press = accountPillPress;
    accountPillPress = null;
    button.classList.remove('pill-sorting');
    // The click comes after pointerup, so the block must outlast the release for a moment. The
    // timer lifts it in case no click follows, or the next real one would be lost.
    if (press?.isDrag) setTimeout(() => (accountPillClickSuppressed = false), 120);
    else if (press) loginProvider = clickedAccountPill = press.provider;
  };
  button.addEventListener('pointerup', release);
  button.addEventListener('pointercancel', release);
}

function dragAccountPill(button: HTMLElement, event: PointerEvent): void {
  const press = accountPillPress;
  if (!press) return;
  if (!press.isDrag) {
    if (Math.hypot(event.clientX - press.x, event.clientY - press.y) < ACCOUNT_PILL_DRAG_PX) return;
    press.isDrag = true;
    accountPillClickSuppressed = true;
    button.classList.add('pill-sorting');
  }
  // Just the height counts, as the pills stand in a stack. The first pill whose middle is below
  // the pointer is taken: with middles at 15, 55 and 95, a pointer at 60 finds the third.
  const below = [...button.querySelectorAll<HTMLElement>('.top-account-pill')].find(pill => {
    const { top, height } = pill.getBoundingClientRect();
    return top + height / 2 > event.clientY;
  });
  const target = below ? normalizeAccountProviderKey(below.dataset.accountProvider) : '';
  if (target === press.target) return;
  // Noted even when it is the dragged pill itself, so that going back to the earlier neighbour
  // counts as a change again.
  press.target = target;
  if (target === press.provider) return;
  event.preventDefault();
  moveAccountProviderBefore(press.provider, target);
}

// ---- Order ----

/** Without a service to stand before, it goes to the end. */
function moveAccountProviderBefore(provider: ServiceKey, beforeProvider?: string): ServiceKey[] {
  const moved = normalizeAccountProviderKey(provider);
  const order = accountProviderOrder().filter(key => key !== moved);
  // Looked up after the moved service has been taken out, so the index fits the shortened list.
  // Moving spotify before qq in netease, qq, kugou, qishui, spotify gives netease, spotify, qq,
  // kugou, qishui.
  const place = beforeProvider ? order.indexOf(normalizeAccountProviderKey(beforeProvider)) : -1;
  order.splice(place < 0 ? order.length : place, 0, moved);
  return saveAccountProviderOrder(order);
}

function saveAccountProviderOrder(order: ServiceKey[]): ServiceKey[] {
  const button = document.getElementById('user-btn');
  // Places must be measured before the redraw and the motion started after it. The order is stored
  // in between, since both the tabs and the pills are drawn from storage.
  const before = captureAccountProviderRects(button, '.top-account-pill');
  const saved = normalizeAccountProviderList(order);
  saveStoredJson(ACCOUNT_PROVIDER_ORDER_STORE_KEY, saved);
  syncAccountProviderOrderUi();
  renderUserBtn();
  animateAccountProviderReorder(button, '.top-account-pill', before);
  return saved;
}

/** The login dialog's tabs stand in the same order. One that is taken out and put back loses the focus. */
function syncAccountProviderOrderUi(): void {
  const tabs = document.getElementById('login-platform-tabs');
  if (!tabs) return;
  const ordered = accountProviderOrder()
    .map(key => document.getElementById(`login-provider-${key}`))
    .filter(tab => tab?.parentElement === tabs);
  const shown = [...tabs.children].filter(tab => ordered.includes(tab as HTMLElement));
  // Tabs that already stand in order are left alone, which also spares the focus on redraws that
  // change nothing.
  if (ordered.every((tab, i) => tab === shown[i])) return;
  const before = captureAccountProviderRects(tabs, '[data-login-provider]');
  for (const tab of ordered) tabs.append(tab!);
  animateAccountProviderReorder(tabs, '[data-login-provider]', before);
}

function accountProviderItemKey({ dataset, id }: HTMLElement): string {
  // The key names the service rather than the element, so a pill can be matched with its successor
  // after a redraw.
  return dataset.loginProvider || dataset.accountProvider || id;
}

function captureAccountProviderRects(root: Element | null, selector: string): AccountProviderPlaces {
  const items = [...(root?.querySelectorAll<HTMLElement>(selector) ?? [])].filter(accountProviderItemKey);
  return new Map(items.map(item => [accountProviderItemKey(item), item.getBoundingClientRect()]));
}

/** Lets what has moved glide from where it was seen last. */
function animateAccountProviderReorder(
  root: Element | null,
  selector: string,
  beforeRects: AccountProviderPlaces,
  movingClass = 'provider-reorder-moving',
): void {
  if (!listsMayMove()) return;
  for (const item of root?.querySelectorAll<HTMLElement>(selector) ?? []) {
    const before = beforeRects.get(accountProviderItemKey(item));
    if (!before) continue;
    // A running motion would falsify the measurement below, as the rectangle includes transforms.
    // The earlier places were taken with it still running, so an interrupted glide goes on from
    // where it was seen.
    for (const motion of item.getAnimations()) motion.cancel();
    item.classList.remove(movingClass);
    const now = item.getBoundingClientRect();
    // The way back to the old place: an item that went from top 40 to top 0 gets y = 40, starts 40
    // pixels lower and glides up to rest.
    const [x, y] = [before.left - now.left, before.top - now.top];
    if (Math.abs(x) < 0.5 && Math.abs(y) < 0.5) continue;
    item.classList.add(movingClass);
    const path = [{ transform: `translate(${x}px, ${y}px)` }, { transform: 'none' }];
    const motion = item.animate(path, { duration: 260, easing: 'cubic-bezier(0.18, 0.86, 0.24, 1)' });
    // A cancelled motion doesn't finish, so its class is taken off above, when the next reorder
    // begins.
    motion.onfinish = () => item.classList.remove(movingClass);
  }
}

// Follows a change that was stored elsewhere. It draws but stores nothing, so windows don't set
// each other off.
whenStoredElsewhere(ACCOUNT_PROVIDER_ORDER_STORE_KEY, () => {
  syncAccountProviderOrderUi();
  renderUserBtn();
});
whenStoredElsewhere(ACCOUNT_PROVIDER_VISIBLE_STORE_KEY, () => {
  updateLoginProviderUi();
  renderUserBtn();
});
