// Two corner controls can hide until the pointer comes near: the account capsule (top right) and the
// visual console's button (bottom right).

function syncAutoHideButton(id: string, on: boolean, what: string) {
  const button = document.getElementById(id);
  if (!button) return;
  button.classList.toggle('on', on);
  button.textContent = on ? '›' : '‹';
  button.title = `${on ? '取消自动隐藏' : '自动隐藏'}${what}`;
  button.setAttribute('aria-label', button.title);
}

/** Shows `userCapsuleAutoHide` on the page and on its button. */
function applyUserCapsuleAutoHideState() {
  document.body.classList.toggle('user-capsule-auto-hide', userCapsuleAutoHide);
  syncAutoHideButton('user-capsule-hide-btn', userCapsuleAutoHide, '账号胶囊');
}

/** Flips and stores `userCapsuleAutoHide`. */
function toggleUserCapsuleAutoHide(event?: Event) {
  event?.stopPropagation();
  userCapsuleAutoHide = !userCapsuleAutoHide;
  saveBooleanPreference(USER_CAPSULE_AUTO_HIDE_STORE_KEY, userCapsuleAutoHide);
  applyUserCapsuleAutoHideState();
  showToast(userCapsuleAutoHide ? '账号胶囊已自动隐藏' : '账号胶囊已固定显示');
}

/** Every pointer move calls this: in its corner, a hidden capsule comes out. */
function updateUserCapsuleAutoHideFromPointer(x: number, y: number) {
  const near = x > innerWidth - 112 && y < 126;
  document.body.classList.toggle('user-capsule-peek', userCapsuleAutoHide && !immersiveMode && near);
}

/** `forceHidden` hides the button even under the pointer, until the pointer has left the corner once. */
function applyFxFabAutoHideState(opts: { forceHidden?: boolean } = {}) {
  document.body.classList.toggle('fx-fab-auto-hide', fxFabAutoHide);
  if (!fxFabAutoHide || opts.forceHidden) {
    document.body.classList.toggle('fx-fab-peek', false);
    fxFabAutoHideRevealArmed = !fxFabAutoHide;
  }
  syncAutoHideButton('fx-fab-hide-btn', fxFabAutoHide, '视觉控制台');
}

/** Flips and stores `fxFabAutoHide`. */
function toggleFxFabAutoHide(event?: Event) {
  event?.stopPropagation();
  fxFabAutoHide = !fxFabAutoHide;
  saveBooleanPreference(FX_FAB_AUTO_HIDE_STORE_KEY, fxFabAutoHide);
  applyFxFabAutoHideState({ forceHidden: fxFabAutoHide });
  showToast(fxFabAutoHide ? '视觉控制台按钮已自动隐藏' : '视觉控制台按钮已固定显示');
}

/** As `updateUserCapsuleAutoHideFromPointer`, for the console's button. */
function updateFxFabAutoHideFromPointer(x: number, y: number) {
  const hides = fxFabAutoHide && diyPlayerMode && !immersiveMode;
  const near = x > innerWidth - 126 && y > innerHeight - 158;
  if (!hides || !near) fxFabAutoHideRevealArmed = true;
  const peek = hides && (isFxPanelOpen() || (near && fxFabAutoHideRevealArmed));
  document.body.classList.toggle('fx-fab-peek', peek);
}

/** Whether the visual console is open, pinned or for the pointer. */
function isFxPanelOpen() {
  const classes = document.getElementById('fx-panel')?.classList;
  return !!classes && (classes.contains('peek') || classes.contains('show'));
}
