// The window in which the user gives the actions their hotkeys. A press on a key's button makes the next combination its
// own; while `hotkeyCaptureState` waits for that, no key reaches anything else.

function ensureHotkeySettingsButton(): void {
  const head = document.querySelector('#fx-panel .fx-head');
  // Ends the call when the panel's head is absent or the button already exists, so calling this
  // again adds neither a second button nor a second listener.
  if (!head || document.getElementById('hotkey-settings-btn')) return;
  head.firstElementChild?.classList.add('fx-head-main');
  const actions = document.createElement('div');
  actions.className = 'fx-head-actions';
  actions.innerHTML = '<button id="hotkey-settings-btn" class="fx-mini-btn ghost" title="热键设置">热键</button>';
  actions.firstElementChild!.addEventListener('click', event => {
    event.preventDefault();
    event.stopPropagation();
    openHotkeySettings();
  });
  head.append(actions);
}

/**
 * Builds the window on the first call and returns that same element afterwards. Its single click
 * listener serves the rows too, which `renderHotkeyScope` replaces as markup and which therefore
 * can't hold listeners of their own.
 */
function ensureHotkeyModal(): HTMLElement {
  const known = document.getElementById('hotkey-modal');
  if (known) return known;
  const modal = document.createElement('div');
  modal.id = 'hotkey-modal';
  modal.className = 'hotkey-modal modal-mask';
  // The tab being shown is kept here on the element and nowhere else. Closing doesn't touch it, so
  // the window opens again on the tab it was left on.
  modal.dataset.scope = 'local';
  modal.innerHTML = `
    <div class="modal glass" role="dialog" aria-modal="true" aria-label="热键设置">
      <h2>热键设置</h2>
      <button class="icon-button modal-close" aria-label="关闭" data-hotkey-close>×</button>
      <p class="modal-note">局内热键只在 Vorlane 窗口内生效；全局热键会向系统注册，并检测是否被占用。</p>
      <div class="fx-seg">
        <button class="active" data-hotkey-scope="local">局内热键</button>
        <button data-hotkey-scope="global">全局热键</button>
      </div>
      <div id="hotkey-local-section" class="hotkey-section active"></div>
      <div id="hotkey-global-section" class="hotkey-section"></div>
      <div class="hotkey-foot">
        <p class="modal-note">按 Backspace / Delete 可清空当前功能热键</p>
        <p id="hotkey-capture-tip" role="status">正在录入组合键，按 Esc 取消。</p>
      </div>
    </div>`;
  modal.addEventListener('click', handleHotkeyModalClick);
  document.body.append(modal);
  return modal;
}

function handleHotkeyModalClick(event: MouseEvent): void {
  const target = event.target as HTMLElement;
  // A click on a button's child counts as one on the button. Outside a button the empty object
  // leaves the three choices undefined, and only the closing test below can still match.
  const { hotkeyScope, hotkeyBind, hotkeyReset, hotkeyAction = '' } = target.closest('button')?.dataset ?? {};
  // The id matches only when the mask itself was hit; a click within the dialog has a deeper
  // target and doesn't close.
  if (target.id === 'hotkey-modal' || target.closest('[data-hotkey-close]')) closeHotkeySettings();
  else if (hotkeyScope) setHotkeyModalScope(hotkeyScope);
  else if (hotkeyBind) startHotkeyCapture(hotkeyAction, hotkeyBind);
  else if (hotkeyReset) resetHotkeyBinding(hotkeyAction, asHotkeyScope(hotkeyReset));
}

function asHotkeyScope(scope?: string): HotkeyScope {
  // Everything but 'global' counts as local, a missing value included.
  return scope === 'global' ? 'global' : 'local';
}

// ---- Open and close ----

function isHotkeyModalOpen(): boolean {
  return !!document.getElementById('hotkey-modal')?.classList.contains('show');
}

function openHotkeySettings(): void {
  const modal = ensureHotkeyModal();
  modal.classList.add('show');
  // The rows are drawn before `registerGlobalHotkeys` is called, so a global row first shows the
  // status known from earlier, or that it's still to be checked.
  renderHotkeySettings();
  focusModal(modal);
  registerGlobalHotkeys();
}

function closeHotkeySettings(): void {
  // Comes before the test for an open window: a wait that was left over would make
  // `takeHotkeyModalKey` swallow every further key.
  hotkeyCaptureState = null;
  const modal = document.getElementById('hotkey-modal');
  if (!modal?.classList.contains('show')) return;
  returnModalFocus(modal);
  // No render follows a close, so the capturing mark has to be taken off by hand.
  modal.classList.remove('show', 'capturing');
}

function setHotkeyModalScope(scope?: string): void {
  ensureHotkeyModal().dataset.scope = asHotkeyScope(scope);
  renderHotkeySettings();
}

// ---- What it shows ----

function renderHotkeySettings(): void {
  const modal = ensureHotkeyModal();
  const shown = asHotkeyScope(modal.dataset.scope);
  modal.classList.toggle('capturing', !!hotkeyCaptureState);
  syncPressedSegment('hotkey-modal', 'data-hotkey-scope', shown);
  // Both lists are rebuilt each time; the `active` class alone decides which one is seen.
  for (const scope of ['local', 'global'] as const) {
    document.getElementById(`hotkey-${scope}-section`)?.classList.toggle('active', scope === shown);
    renderHotkeyScope(scope);
  }
}

function renderHotkeyScope(scope: HotkeyScope): void {
  const section = document.getElementById(`hotkey-${scope}-section`);
  if (!section) return;
  const duplicates = hotkeyDuplicateMap(scope);
  // A Set keeps the order of first appearance, so the groups follow `HOTKEY_ACTIONS`, and a
  // category whose actions lie apart still makes one group.
  const categories = [...new Set(HOTKEY_ACTIONS.map(({ category }) => category))];
  // Writing `innerHTML` destroys the focused button, so its place is noted first. Each row has two
  // buttons: index 5 is the reset button of the third row. With the focus elsewhere this is -1,
  // which finds no button afterwards.
  const focused = [...section.querySelectorAll('button')].indexOf(document.activeElement as HTMLButtonElement);
  section.innerHTML = categories
    .map(category => {
      const actions = HOTKEY_ACTIONS.filter(action => action.category === category);
      const rows = actions.map(action => hotkeyRowMarkup(scope, action, duplicates));
      return `<div class="hotkey-group"><h3>${escHtml(category)}</h3>${rows.join('')}</div>`;
    })
    .join('');
  section.querySelectorAll('button')[focused]?.focus({ preventScroll: true });
}

/**
 * `key` goes into ids and attributes as it stands, while label and binding pass through `escHtml`.
 * An action's key must therefore hold no quotes and no spaces, at which `aria-describedby` would
 * split.
 */
function hotkeyRowMarkup(scope: HotkeyScope, { key, label }: HotkeyAction, duplicates: Record<string, number>): string {
  const binding = hotkeySettings?.[scope]?.[key] ?? '';
  // Scope and action must both match, or the same action would show the prompt in both lists.
  const captures = hotkeyCaptureState?.action === key && hotkeyCaptureState.scope === scope;
  const id = `hotkey-${scope}-${key}`;
  return `<div class="hotkey-row">
    <span id="${id}">${escHtml(label)}</span>
    <button class="hotkey-key${captures ? ' capturing' : ''}" data-hotkey-bind="${scope}" data-hotkey-action="${key}"
      aria-describedby="${id}">${captures ? '按下组合键...' : escHtml(formatHotkey(binding))}</button>
    <button class="hotkey-reset" data-hotkey-reset="${scope}" data-hotkey-action="${key}" aria-describedby="${id}">默认</button>
    ${hotkeyStatusMarkup(scope, key, binding, duplicates)}
  </div>`;
}

/** Whether the binding works, and if it doesn't, who has it. */
function hotkeyStatusMarkup(
  scope: HotkeyScope,
  action: string,
  binding: string,
  duplicates: Record<string, number>,
): string {
  const conflict = (holder: string) =>
    `<span class="hotkey-status conflict"><i class="source-icon" aria-hidden="true">!</i>${escHtml(holder)}</span>`;
  if (!binding) return '<span class="hotkey-status">未设置</span>';
  // A combination missing from the map gives undefined, and `undefined > 1` is false. This test
  // comes before the host's answer, so a clash within the app is named first.
  if (duplicates[binding.trim()] > 1) return conflict('Vorlane 内部重复');
  const status = hotkeyGlobalStatus[action];
  if (scope === 'global' && !status) return '<span class="hotkey-status">待检测</span>';
  // A global row has a status here, as the line above has returned otherwise. A local one may have
  // none, which is why its scope is tested before `status.ok` is read.
  if (scope === 'local' || status.ok) return '<span class="hotkey-status ok">可用</span>';
  return conflict(status.conflict?.sourceName || '系统 / 其他软件');
}

// ---- Waiting for a combination ----

function startHotkeyCapture(action: string, scope?: string): void {
  // Set before the render that the next line starts, since the row reads it to show the prompt.
  // Pressing another key's button replaces the wait, so there's one at most.
  hotkeyCaptureState = { action, scope: asHotkeyScope(scope) };
  setHotkeyModalScope(scope);
}

function takeHotkeyModalKey(event: KeyboardEvent): void {
  const capture = hotkeyCaptureState;
  const key = event.code || event.key;
  // Without a wait, only Escape is taken, and only while this window is the top layer; other keys
  // pass on untouched.
  if (!capture && !(key === 'Escape' && layerOnTop()?.id === 'hotkey-modal')) return;
  event.preventDefault();
  // Also stops later listeners on the document itself, which `stopPropagation` alone would let
  // run.
  event.stopImmediatePropagation();
  if (!capture) {
    closeHotkeySettings();
    return;
  }
  const pressed = normalizeHotkeyEvent(event);
  // A modifier alone waits for its key. The key that has pressed the button may still be held.
  if (!pressed || event.repeat) return;
  // Only the key is compared, not its modifiers: Escape cancels and Backspace or Delete clears in
  // any combination, so none of the three can be bound here. Cancelling leaves the old binding.
  if (key === 'Escape') {
    hotkeyCaptureState = null;
    renderHotkeySettings();
  } else {
    takeCapturedHotkey(key === 'Backspace' || key === 'Delete' ? '' : pressed);
  }
}

/** Ends the wait with this binding; an empty one takes the action its key. */
function takeCapturedHotkey(binding: string): void {
  // Must only be called during a wait. Both values are taken out before the state is cleared, and
  // by the time the binding is set no row counts as waiting.
  const { action, scope } = hotkeyCaptureState!;
  hotkeyCaptureState = null;
  setHotkeyBinding(action, scope, binding);
}

// Registered in the capture phase, so that it runs before the listeners of the elements below.
// It's there before the window has been built, so the handler itself decides whether a key
// concerns it.
document.addEventListener('keydown', takeHotkeyModalKey, true);
