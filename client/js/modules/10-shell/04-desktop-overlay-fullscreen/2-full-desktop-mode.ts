// The full-desktop mode: the host lays the whole player over the desktop's ground, under its icons. The page asks for it,
// follows what the host reports, and keeps its own controls inside the work area and within reach.

/** The host's report on the mode. It may leave any field out. */
interface WallpaperRuntimeStatus {
  /** False where the system can't do it. */
  supported?: boolean;
  /** Either one means that the mode is on. */
  enabled?: boolean;
  active?: boolean;
  /** The window is still on its way to the desktop or back. */
  attaching?: boolean;
  /** The player takes input there. */
  interactive?: boolean;
  /** Counts the reports: an older one that arrives late is dropped. */
  generation?: number;
  /** The player has handed its input to the desktop. */
  softwareInteractionLocked?: boolean;
  /** Missing means that they show. */
  desktopIconsVisible?: boolean;
  iconLayerMode?: string;
  /** What taskbars cover at the window's edges, in px. */
  safeInsets?: Partial<Record<WindowEdge, number>> | null;
  /** Where the host doesn't say the insets, they follow from these two. */
  bounds?: ScreenBox;
  workArea?: ScreenBox;
  /** Why the last request failed; only the page writes it. */
  lastError?: string;
}

type WindowEdge = 'top' | 'right' | 'bottom' | 'left';

interface ScreenBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The host's answer to a wish to enter or leave the mode. */
interface WallpaperModeResult {
  ok: boolean;
  /** Whether the mode is on now. */
  enabled: boolean;
  error?: string;
  status?: WallpaperRuntimeStatus;
  /** A newer request has been made since, so this answer changed nothing. */
  rendererStale?: boolean;
}

const WALLPAPER_HUD_PRIME_MS = 900;
const WALLPAPER_DOCK_PEEK_MS = 1800;
const WALLPAPER_CONTROLS_SHOWN_MS = 4200;
/** Longer than the pause between two calls of whoever keeps the controls shown. */
const WALLPAPER_CONTROLS_HOLD_MS = 900;

/** How much the taskbar covers of the window's lower edge, in px. */
var desktopSafeBottom = 0;

/** All reports taken together. A change makes a new record. */
var desktopWallpaperRuntimeState: WallpaperRuntimeStatus = {
  supported: true,
  active: false,
  enabled: false,
  attaching: false,
  generation: -1,
  lastError: '',
};
var desktopWallpaperStatusGeneration = -1;
/** Set once the page listens to the host's reports. */
var desktopWallpaperStatusUnsubscribe: unknown = null;
/** Counts the requests to enter or leave: only the last one's answer is applied. */
var desktopWallpaperRendererOperation = 0;
/** Whether the mode took input at the last report. */
var desktopWallpaperUiActivationState = false;
var desktopWallpaperHudPrimeTimer = 0;

// ---- Asking the host ----

function wallpaperPayload() {
  const { title, artist, cover } = currentDesktopSongMeta();
  return {
    enabled: fx.wallpaperMode && !isDevelopmentLockedFx('wallpaperMode'),
    title,
    artist,
    cover,
    playing,
    preset: fx.preset,
    opacity: layoutNumber(fx.wallpaperOpacity, 1, 0.35, 1),
    frameRate: normalizeWallpaperFps(fx.wallpaperFps),
    colors: desktopOverlayColors(),
  };
}

/** Has the host enter or leave the mode, as `fx.wallpaperMode` says. The host's answer then sets that. */
async function applyWallpaperModeState(_force?: boolean): Promise<WallpaperModeResult> {
  const host = getDesktopWindowApi();
  if (!host?.setWallpaperMode) {
    showWallpaperMode(false);
    return { ok: false, enabled: false, error: 'WALLPAPER_DESKTOP_API_UNAVAILABLE' };
  }
  normalizeDevelopmentLockedFxState();
  const payload = wallpaperPayload();
  const operation = ++desktopWallpaperRendererOperation;
  if (payload.enabled) mergeWallpaperState({ attaching: true, enabled: true, lastError: '' });

  let result: WallpaperModeResult;
  try {
    await null; // whoever asks shows its wish first
    result = (await host.setWallpaperMode(payload.enabled, payload)) as WallpaperModeResult;
    if (!result || typeof result !== 'object')
      result = { ok: false, enabled: false, error: 'WALLPAPER_RESULT_INVALID' };
  } catch (error: any) {
    result = { ok: false, enabled: false, error: error?.message || String(error) };
  }
  if (operation !== desktopWallpaperRendererOperation) return { ...result, rendererStale: true };

  const { ok, enabled, error, status } = result;
  if (status) applyDesktopWallpaperRuntimeStatus(status);
  if (ok === true) {
    if (!status) showWallpaperMode(enabled === true);
    return result;
  }
  const stillOn = enabled === true || isWallpaperStatusOn(status);
  if (!status)
    mergeWallpaperState({ active: stillOn, enabled: stillOn, attaching: false, lastError: String(error ?? '') });
  showWallpaperMode(stillOn);
  return result;
}

/** Brings setting and console in line with what the host has made of the mode. Saves nothing. */
function showWallpaperMode(on: boolean): void {
  fx.wallpaperMode = on;
  updateFxInputs();
}

function mergeWallpaperState(change: WallpaperRuntimeStatus): void {
  desktopWallpaperRuntimeState = { ...desktopWallpaperRuntimeState, ...change };
  updateDesktopWallpaperRuntimeControls();
}

/** Tells the host of changed settings. Only a forced call sends. */
async function pushWallpaperState(force?: boolean): Promise<void> {
  const host = getDesktopWindowApi();
  if (!force || !host?.updateWallpaperMode) return;
  try {
    const answer = (await host.updateWallpaperMode({
      ...wallpaperPayload(),
      reason: 'renderer-status-refresh',
    })) as Partial<WallpaperModeResult> | null;
    if (answer?.status) applyDesktopWallpaperRuntimeStatus(answer.status);
    if (answer?.ok === false) console.warn('wallpaper update failed:', answer.error || 'WALLPAPER_UPDATE_FAILED');
  } catch (error) {
    console.warn('wallpaper update failed:', error);
  }
}

/** What the user is told of a failed request. The error is a code, or a longer text with a code in it. */
function desktopWallpaperErrorLabel(error: unknown): string {
  const text = String(error || 'WALLPAPER_FAILED');
  const labels: [codes: string[], label: string][] = [
    [['WALLPAPER_PLATFORM_UNSUPPORTED'], '当前系统不支持'],
    [['WALLPAPER_WORKERW_NOT_FOUND'], '未找到桌面 WorkerW'],
    [['WALLPAPER_PROGMAN_NOT_FOUND'], '未找到 Windows 桌面宿主'],
    [['WALLPAPER_NATIVE_ATTACH_ABORTED', 'WALLPAPER_START_SUPERSEDED'], '启动已取消'],
    [['FULL_DESKTOP_RECOVERY_TRAY_UNAVAILABLE'], '无法创建桌面模式恢复入口'],
    [
      [
        'FULL_DESKTOP_WALLPAPER_ENGINE_SUSPEND_FAILED',
        'FULL_DESKTOP_WALLPAPER_ENGINE_HELPER_EXIT_TIMEOUT',
        'WALLPAPER_ENGINE_DESKTOP_TRANSITION_BUSY',
        'WALLPAPER_DESKTOP_PREVIEW',
        'WALLPAPER_ENGINE_SESSION_MISMATCH',
      ],
      'Wallpaper Engine 项目未能安全切换到桌面预览',
    ],
    [['DESKTOP_MODE_DETACH', 'FULL_DESKTOP_DETACH'], '主窗口恢复失败'],
  ];
  const known = labels.find(([codes]) => codes.some(code => text.includes(code)));
  return known ? known[1] : '无法进入完整桌面模式';
}

// ---- What the host reports ----

function isWallpaperStatusOn(status?: WallpaperRuntimeStatus): boolean {
  return status?.enabled === true || status?.active === true;
}

/** Reports come bare, or as the `status` of a record. */
function readWallpaperStatus(payload: any): WallpaperRuntimeStatus {
  const status = payload?.status && typeof payload.status === 'object' ? payload.status : payload;
  return status && typeof status === 'object' ? status : {};
}

/** Takes a report of the host, unless a newer one has come before it, and brings the whole page in line with it. */
function applyDesktopWallpaperRuntimeStatus(payload?: unknown): WallpaperRuntimeStatus {
  const status = readWallpaperStatus(payload);
  if (Number.isFinite(status.generation)) {
    if (status.generation! < desktopWallpaperStatusGeneration) return desktopWallpaperRuntimeState;
    desktopWallpaperStatusGeneration = status.generation!;
  }
  // These two hold only while the host says so.
  const merged = { ...desktopWallpaperRuntimeState, attaching: false, interactive: false, ...status };
  desktopWallpaperRuntimeState = merged;
  const on = isWallpaperStatusOn(status) || (status.attaching === true && fx.wallpaperMode);
  const interactive = on && status.interactive === true;
  if (on !== fx.wallpaperMode) showWallpaperMode(on);

  desktopWindowState.isDesktopEmbedded = on;
  desktopWindowState.isDesktopInteractive = interactive;
  syncDesktopWallpaperBodyClasses(merged, on, interactive);
  applyDesktopWallpaperSafeArea(merged, on);
  revealDesktopWallpaperUiOnActivation(on, interactive);
  if (!on) desktopSoftwareLockPending = desktopIconVisibilityPending = false;

  updateDesktopModeControl(merged);
  updateDesktopWallpaperRuntimeControls(merged);
  scheduleDesktopIconShieldReport(!interactive);
  scheduleDesktopPointerRouteReport(null, true);
  return merged;
}

function syncDesktopWallpaperBodyClasses(
  status: WallpaperRuntimeStatus | undefined,
  enabled: boolean,
  interactive: boolean,
): void {
  const on = enabled === true;
  const takesInput = on && interactive === true;
  const body = document.body.classList;
  const layered = on && desktopUsesLayeredExplorerColorkey(status);
  document.documentElement.classList.toggle('desktop-explorer-layered-colorkey-root', layered);
  body.toggle('desktop-explorer-layered-colorkey', layered);
  body.toggle('desktop-wallpaper-mode', on);
  body.toggle('desktop-wallpaper-interactive', takesInput);
  body.toggle('desktop-icons-hidden', on && !desktopIconsAreVisible(status));
  body.toggle('desktop-software-locked', takesInput && status?.softwareInteractionLocked === true);
  if (takesInput) return;
  setDesktopModeControlsOpen(false);
  setDesktopModeControlPeek(false);
}

/** Keeps the page's edges off the taskbar: the style sheets add these insets to what stands at an edge. */
function applyDesktopWallpaperSafeArea(status: WallpaperRuntimeStatus | undefined, enabled: boolean): void {
  const insets = (enabled === true && wallpaperSafeInsets(status)) || {};
  for (const edge of ['top', 'right', 'bottom', 'left'] as const) {
    const inset = Math.max(0, Number(insets[edge]) || 0);
    document.documentElement.style.setProperty(`--desktop-safe-${edge}`, `${inset}px`);
    if (edge === 'bottom') desktopSafeBottom = inset;
  }
}

function wallpaperSafeInsets(status?: WallpaperRuntimeStatus) {
  const { safeInsets, bounds, workArea } = status ?? {};
  if (safeInsets && typeof safeInsets === 'object') return safeInsets;
  if (!bounds || !workArea) return null;
  return {
    top: workArea.y - bounds.y,
    right: bounds.x + bounds.width - (workArea.x + workArea.width),
    bottom: bounds.y + bounds.height - (workArea.y + workArea.height),
    left: workArea.x - bounds.x,
  };
}

/** Shows the mode's state on the console's switch, and locks its controls where the system can't do it. */
function updateDesktopWallpaperRuntimeControls(status = desktopWallpaperRuntimeState): void {
  const supported = status.supported !== false;
  const attaching = status.attaching === true;
  const toggle = document.getElementById('t-wallpaperMode');
  if (toggle) {
    toggle.classList.toggle('runtime-pending', attaching);
    toggle.classList.toggle('runtime-unavailable', !supported);
    toggle.classList.toggle('runtime-interactive', status.interactive === true);
    toggle.ariaBusy = String(attaching);
    toggle.ariaDisabled = supported ? null : 'true';
    if (!supported) toggle.title = '当前系统不支持完整桌面模式';
    else if (attaching) toggle.title = '正在切换完整桌面模式';
    else toggle.title = '把完整 Vorlane 放到 Windows 桌面；右上角控制器可显示或隐藏桌面图标，Esc 退出';
  }
  const controls = document.querySelectorAll<HTMLInputElement | HTMLButtonElement>(
    '#fx-wallpaperopacity, #wallpaper-fps-seg [data-wallpaper-fps]',
  );
  for (const control of controls) control.disabled = !supported;
}

// ---- Keeping the player usable on the desktop ----

/** The fast start hides the page behind a gate, which must not outlast the window's move. True where it was there. */
function releaseDesktopWallpaperStartupVisibilityGate(): boolean {
  const root = document.documentElement.classList;
  if (!root.contains('startup-fast-skip-preload')) return false;
  try {
    releaseStartupFastSkipPreload();
  } catch {} // the gate goes below in any case
  root.remove('startup-fast-skip-preload');
  return true;
}

/** Brings and keeps the control bar on the screen while the mode takes input. True where the user can reach controls. */
function ensureDesktopWallpaperFunctionalUi(_label: string): boolean {
  const body = document.body.classList;
  if (!body.contains('desktop-wallpaper-mode') || !body.contains('desktop-wallpaper-interactive')) return false;
  releaseDesktopWallpaperStartupVisibilityGate();
  if (immersiveMode) setImmersiveMode(false);
  if (body.contains('empty-home-active')) {
    updateControlsChromeState();
    return true;
  }
  if (isBottomControlsSuppressedForShelf()) return true;
  if (body.contains('home-controls-locked')) setHomeControlsLocked(false);
  cancelControlsHide();
  controlsRevealHoldUntil = Math.max(controlsRevealHoldUntil, performance.now() + WALLPAPER_CONTROLS_HOLD_MS);
  const bar = document.getElementById('bottom-bar');
  if (bar) {
    // Unlike the other two ways, this changes nothing, and wakes no observer, where nothing is to change.
    bar.classList.toggle('visible', true);
    bar.classList.toggle('soft-hidden', false);
    bar.style.pointerEvents = '';
  }
  setControlsHidden(false);
  updateControlsChromeState();
  return !!bar;
}

/** Shows where everything is when the mode begins to take input. True for that moment only. */
function revealDesktopWallpaperUiOnActivation(enabled: boolean, interactive: boolean): boolean {
  const active = enabled === true && interactive === true;
  const wasActive = desktopWallpaperUiActivationState;
  const body = document.body.classList;
  desktopWallpaperUiActivationState = active;
  if (!active) {
    clearTimeout(desktopWallpaperHudPrimeTimer);
    body.remove('desktop-wallpaper-hud-prime');
    controlsRevealHoldUntil = 0;
    setDesktopModeControlsOpen(false);
    setDesktopModeControlPeek(false);
    return false;
  }
  ensureDesktopWallpaperFunctionalUi('runtime-status');
  if (wasActive) return false;

  setDesktopModeControlPeek(true);
  scheduleDesktopModeControlPeekHide(WALLPAPER_DOCK_PEEK_MS);
  body.add('desktop-wallpaper-hud-prime');
  if (immersiveMode) setImmersiveMode(false);
  const onHome = body.contains('empty-home-active');
  if (onHome) {
    updateControlsChromeState();
  } else {
    if (body.contains('home-controls-locked')) setHomeControlsLocked(false);
    cancelControlsHide();
    holdBottomControlsVisible(WALLPAPER_CONTROLS_SHOWN_MS);
  }
  // Reading its look makes the browser take it now, while transitions are off.
  const surface = document.getElementById(onHome ? 'empty-home' : 'bottom-bar');
  if (surface) void [surface.offsetWidth, getComputedStyle(surface).opacity];
  clearTimeout(desktopWallpaperHudPrimeTimer);
  desktopWallpaperHudPrimeTimer = window.setTimeout(() => {
    body.remove('desktop-wallpaper-hud-prime');
  }, WALLPAPER_HUD_PRIME_MS);
  return true;
}

// ---- Start ----

/** Listens to the host's reports and asks for the present one. */
function initDesktopWallpaperRuntimeBridge(host: Partial<DesktopWindow>): void {
  if (host.onWallpaperModeState && !desktopWallpaperStatusUnsubscribe) {
    try {
      desktopWallpaperStatusUnsubscribe = host.onWallpaperModeState(applyDesktopWallpaperRuntimeStatus);
    } catch {} // reports then come with the answers to requests
  }
  if (host.getWallpaperModeStatus) readHostWallpaperStatus(host);
}

async function readHostWallpaperStatus(host: Partial<DesktopWindow>): Promise<void> {
  try {
    await null; // the whole program has to stand
    applyDesktopWallpaperRuntimeStatus(await host.getWallpaperModeStatus!());
  } catch {} // the next report says it too
}
