// The dock of the full-desktop mode: a handle in the work area's corner, and behind it the switches that hand the input
// to the desktop and show its icons. It comes when the pointer comes near and leaves by itself.

/** A peeking dock shows its handle, an open one its switches too. Timers are 0 while none is pending. */
var desktopModeControlDockState = { open: false, hideTimer: 0, peek: false, peekTimer: 0 };

/** Each switch counts its requests, so that a late answer to an older one changes nothing. */
var desktopSoftwareLockOperation = 0;
var desktopIconVisibilityOperation = 0;
var desktopSoftwareLockPending = false;
var desktopIconVisibilityPending = false;

/** One of the dock's switches: which of the host's members does it, where its state stands, and what the user is told. */
interface DesktopSwitch {
  member: 'setDesktopSoftwareLocked' | 'setDesktopIconsVisible';
  operation: 'desktopSoftwareLockOperation' | 'desktopIconVisibilityOperation';
  pending: 'desktopSoftwareLockPending' | 'desktopIconVisibilityPending';
  field: 'softwareInteractionLocked' | 'desktopIconsVisible';
  /** What its error codes begin with. */
  code: string;
  unavailable: string;
  done: [on: string, off: string];
  failed: [on: string, off: string];
  settle: () => void;
}

interface DesktopSwitchAnswer {
  ok: boolean;
  error?: string;
  status?: WallpaperRuntimeStatus;
}

const DESKTOP_SOFTWARE_LOCK: DesktopSwitch = {
  member: 'setDesktopSoftwareLocked',
  operation: 'desktopSoftwareLockOperation',
  pending: 'desktopSoftwareLockPending',
  field: 'softwareInteractionLocked',
  code: 'DESKTOP_SOFTWARE_LOCK',
  unavailable: '当前软件操作锁定不可用',
  done: ['软件操作已锁定；移到右上角可随时解锁', '软件操作已恢复'],
  failed: ['软件操作锁定失败', '软件操作解锁失败'],
  settle: () => scheduleDesktopPointerRouteReport(null, true),
};

const DESKTOP_ICON_VISIBILITY: DesktopSwitch = {
  member: 'setDesktopIconsVisible',
  operation: 'desktopIconVisibilityOperation',
  pending: 'desktopIconVisibilityPending',
  field: 'desktopIconsVisible',
  code: 'DESKTOP_ICON_VISIBILITY',
  unavailable: '当前桌面图标显示控制不可用',
  done: ['桌面图标已显示', '桌面图标已隐藏'],
  failed: ['桌面图标显示失败', '桌面图标隐藏失败'],
  settle: () => scheduleDesktopIconShieldReport(false),
};

// ---- What the host's status says ----

function desktopIconsAreVisible(status: WallpaperRuntimeStatus | null = desktopWallpaperRuntimeState): boolean {
  return status?.desktopIconsVisible !== false;
}

/** Whether the desktop lays its icons over the window by a colour key. */
function desktopUsesLayeredExplorerColorkey(status?: WallpaperRuntimeStatus | null): boolean {
  return status?.iconLayerMode === 'explorer-layered-colorkey';
}

/** Shows a status, the present one unless given, on both switches. */
function updateDesktopModeControl(status = desktopWallpaperRuntimeState): void {
  const locked = status.softwareInteractionLocked === true;
  const iconsVisible = desktopIconsAreVisible(status);
  const { active } = desktopIconShieldModeState();
  document.body.classList.toggle('desktop-software-locked', active && locked);
  showDesktopSwitch(
    DESKTOP_SOFTWARE_LOCK,
    'desktop-software-lock',
    locked,
    locked ? '恢复 Vorlane 操作' : '暂时把操作交给 Windows 桌面',
    locked ? '软件操作已锁定，可在此解锁' : '软件可正常操作',
  );
  showDesktopSwitch(
    DESKTOP_ICON_VISIBILITY,
    'desktop-icons-visible',
    iconsVisible,
    iconsVisible ? '隐藏 Windows 桌面图标' : '显示 Windows 桌面图标',
    iconsVisible ? '图标已显示' : '图标已隐藏',
  );
}

function showDesktopSwitch(control: DesktopSwitch, id: string, on: boolean, title: string, stateText: string): void {
  const toggle = document.getElementById(`${id}-toggle`) as HTMLButtonElement | null;
  const pending = globalThis[control.pending];
  if (toggle) {
    toggle.ariaChecked = String(on);
    toggle.ariaBusy = String(pending);
    toggle.disabled = pending || !desktopIconShieldModeState().active || !getDesktopWindowApi()?.[control.member];
    toggle.title = title;
  }
  const state = document.getElementById(`${id}-state`);
  if (state) state.textContent = stateText;
}

// ---- The switches ----

function consumeDesktopModeControlEvent(event?: Event | null): void {
  event?.preventDefault();
  event?.stopPropagation();
}

/** Has the host take the player's input away, or give it back. */
function setDesktopSoftwareInteractionLocked(desired: boolean, event?: Event | null): Promise<DesktopSwitchAnswer> {
  // The user goes on with the player, so its keys are to work at once.
  const userUnlocks = desired !== true && event?.isTrusted === true;
  return operateDesktopSwitch(DESKTOP_SOFTWARE_LOCK, desired === true, event, () => {
    if (userUnlocks) requestDesktopKeyboardFocus('software-unlocked');
  });
}

function toggleDesktopSoftwareInteractionLocked(event?: Event | null): Promise<DesktopSwitchAnswer> {
  return setDesktopSoftwareInteractionLocked(desktopWallpaperRuntimeState.softwareInteractionLocked !== true, event);
}

function setDesktopIconsVisibility(desired: boolean, event?: Event | null): Promise<DesktopSwitchAnswer> {
  return operateDesktopSwitch(DESKTOP_ICON_VISIBILITY, desired !== false, event);
}

function toggleDesktopIconsVisibility(event?: Event | null): Promise<DesktopSwitchAnswer> {
  return setDesktopIconsVisibility(!desktopIconsAreVisible(), event);
}

async function operateDesktopSwitch(
  control: DesktopSwitch,
  desired: boolean,
  event?: Event | null,
  afterSuccess?: () => void,
): Promise<DesktopSwitchAnswer> {
  consumeDesktopModeControlEvent(event);
  const host = getDesktopWindowApi();
  if (!host?.[control.member] || !desktopIconShieldModeState().active) {
    showToast(control.unavailable);
    return { ok: false, error: `${control.code}_INACTIVE` };
  }
  if (globalThis[control.pending]) return { ok: false, error: `${control.code}_BUSY` };

  const operation = ++globalThis[control.operation];
  const isCurrent = () => operation === globalThis[control.operation];
  const choice = desired ? 0 : 1;
  globalThis[control.pending] = true;
  updateDesktopModeControl();
  try {
    let answer = (await host[control.member]!(desired)) as DesktopSwitchAnswer;
    if (!isCurrent()) return answer;
    if (!answer || typeof answer !== 'object') answer = { ok: false, error: `${control.code}_RESULT_INVALID` };
    const done = answer.ok === true;
    if (answer.status) {
      applyDesktopWallpaperRuntimeStatus(answer.status);
    } else if (done) {
      desktopWallpaperRuntimeState[control.field] = desired;
      updateDesktopModeControl();
    }
    showToast((done ? control.done : control.failed)[choice]);
    if (done) afterSuccess?.();
    return answer;
  } catch (error: any) {
    if (isCurrent()) showToast(control.failed[choice]);
    return { ok: false, error: error?.message || String(error) };
  } finally {
    if (isCurrent()) {
      globalThis[control.pending] = false;
      updateDesktopModeControl();
      control.settle();
    }
  }
}

/** On the desktop the window gets no keys by itself. True when the host was asked for them. */
function requestDesktopKeyboardFocus(reason: 'pointerdown' | 'software-unlocked'): boolean {
  const host = getDesktopWindowApi();
  if (!host?.requestDesktopKeyboardFocus || !desktopIconShieldModeState().active) return false;
  if (desktopWallpaperRuntimeState.softwareInteractionLocked === true) return false;
  try {
    const answer: unknown = host.requestDesktopKeyboardFocus(reason);
    Promise.resolve(answer).catch(() => {}); // a later refusal leaves the keys where they were
    return true;
  } catch {
    return false;
  }
}

// ---- Coming and going ----

/** Whether the pointer or the keyboard keeps the dock where it is. The focus that a click has left behind doesn't. */
function isDesktopModeControlDockInUse(): boolean {
  return !!document.getElementById('desktop-mode-control-dock')?.matches(':hover, :has(:focus-visible)');
}

/** Shows or hides the handle. Outside the active mode it stays hidden. */
function setDesktopModeControlPeek(peek: boolean): void {
  const shown = peek === true && desktopIconShieldModeState().active;
  if (shown) cancelDesktopModeControlPeekHide();
  if (shown === desktopModeControlDockState.peek) return;
  desktopModeControlDockState.peek = shown;
  document.body.classList.toggle('desktop-mode-control-peek', shown);
  scheduleDesktopIconShieldReport();
}

function scheduleDesktopModeControlPeekHide(delay?: number): void {
  cancelDesktopModeControlPeekHide();
  desktopModeControlDockState.peekTimer = window.setTimeout(
    () => {
      desktopModeControlDockState.peekTimer = 0;
      if (!desktopModeControlDockState.open && !isDesktopModeControlDockInUse()) setDesktopModeControlPeek(false);
    },
    Math.max(180, Number(delay) || 980),
  );
}

function cancelDesktopModeControlPeekHide(): void {
  clearTimeout(desktopModeControlDockState.peekTimer);
  desktopModeControlDockState.peekTimer = 0;
}

/** Opens or closes the panel with the switches. Outside the active mode it stays closed. */
function setDesktopModeControlsOpen(open: boolean): void {
  const opens = open === true && desktopIconShieldModeState().active;
  cancelDesktopModeControlHide();
  if (opens) setDesktopModeControlPeek(true);
  if (opens === desktopModeControlDockState.open) return;
  desktopModeControlDockState.open = opens;
  document.getElementById('desktop-mode-control-dock')?.classList.toggle('is-open', opens);
  document.getElementById('desktop-mode-control-handle')?.setAttribute('aria-expanded', String(opens));
  const panel = document.getElementById('desktop-mode-control-panel');
  if (panel) {
    panel.ariaHidden = String(!opens);
    panel.inert = !opens;
    for (const button of panel.querySelectorAll('button')) button.tabIndex = opens ? 0 : -1;
  }
  document.body.classList.toggle('desktop-mode-controls-open', opens);
  if (!opens) scheduleDesktopModeControlPeekHide(900);
  scheduleDesktopIconShieldReport();
  scheduleDesktopPointerRouteReport(null, true);
}

function scheduleDesktopModeControlHide(delay?: number): void {
  cancelDesktopModeControlHide();
  desktopModeControlDockState.hideTimer = window.setTimeout(
    () => {
      desktopModeControlDockState.hideTimer = 0;
      if (!isDesktopModeControlDockInUse()) setDesktopModeControlsOpen(false);
    },
    Math.max(120, Number(delay) || 680),
  );
}

function cancelDesktopModeControlHide(): void {
  clearTimeout(desktopModeControlDockState.hideTimer);
  desktopModeControlDockState.hideTimer = 0;
}

// ---- Wiring ----

/** Binds the dock, and follows the pointer over the whole page. Called once, inside the desktop host. */
function initDesktopModeControls(_host: Partial<DesktopWindow>): void {
  const dock = document.getElementById('desktop-mode-control-dock');
  const handle = document.getElementById('desktop-mode-control-handle');
  const panel = document.getElementById('desktop-mode-control-panel');
  if (!dock || !handle || !panel) return;
  const lockToggle = document.getElementById('desktop-software-lock-toggle');
  const iconsToggle = document.getElementById('desktop-icons-visible-toggle');
  setDesktopModeControlsOpen(false);

  handle.addEventListener('click', event => {
    consumeDesktopModeControlEvent(event);
    setDesktopModeControlsOpen(!desktopModeControlDockState.open);
  });
  handle.addEventListener('keydown', event => {
    if (event.key !== 'ArrowDown') return;
    consumeDesktopModeControlEvent(event);
    setDesktopModeControlsOpen(true);
    (lockToggle ?? iconsToggle)?.focus();
  });
  dock.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !desktopModeControlDockState.open) return;
    consumeDesktopModeControlEvent(event);
    setDesktopModeControlsOpen(false);
    handle.focus();
  });

  const hold = () => {
    setDesktopModeControlPeek(true);
    cancelDesktopModeControlHide();
    cancelDesktopModeControlPeekHide();
  };
  const release = () => {
    scheduleDesktopModeControlHide(680);
    scheduleDesktopModeControlPeekHide(980);
  };
  dock.addEventListener('pointerenter', hold);
  dock.addEventListener('focusin', hold);
  dock.addEventListener('pointerleave', release);
  dock.addEventListener('focusout', release);

  // Until it shows, the panel doesn't count as the player's own, and the pointer may be waiting there.
  panel.addEventListener('transitionend', () => scheduleDesktopPointerRouteReport());

  lockToggle?.addEventListener('click', toggleDesktopSoftwareInteractionLocked);
  iconsToggle?.addEventListener('click', toggleDesktopIconsVisibility);

  const pressAnywhere = (event: PointerEvent) => {
    if (event.isTrusted) requestDesktopKeyboardFocus('pointerdown');
    if (!desktopModeControlDockState.open || dock.contains(event.target as Node)) return;
    const focused = document.activeElement as HTMLElement | null;
    if (panel.contains(focused)) focused!.blur();
    setDesktopModeControlsOpen(false);
  };
  document.addEventListener('pointerdown', pressAnywhere, true);
  document.addEventListener('mousemove', event => scheduleDesktopPointerRouteReport(event), { passive: true });
  window.addEventListener('blur', () => {
    setDesktopModeControlsOpen(false);
    scheduleDesktopModeControlPeekHide(360);
  });
  window.addEventListener('pagehide', endDesktopPointerRoute, { once: true });

  updateDesktopModeControl();
  setDesktopModeControlPeek(false);
  scheduleDesktopPointerRouteReport(null, true);
}
