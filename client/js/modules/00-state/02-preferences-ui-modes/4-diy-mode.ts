// DIY mode and simple mode, and the button that switches them while the desktop window is fullscreen.

interface DiyModeOptions {
  save?: boolean;
  toast?: boolean;
  animate?: boolean;
}

function diyModeButtons() {
  return ['diy-mode-btn', 'fullscreen-diy-btn'].map(id => document.getElementById(id)).filter(button => !!button);
}

function syncDiyModeButton() {
  const label = diyPlayerMode ? '关闭 DIY 玩家模式' : '开启 DIY 玩家模式';
  for (const button of diyModeButtons()) {
    button.classList.toggle('on', diyPlayerMode);
    button.setAttribute('aria-pressed', String(diyPlayerMode));
    button.setAttribute('aria-label', label);
    button.title = label;
  }
}

/** Sets `diyPlayerMode`. Simple mode closes everything that only DIY mode can open. */
function applyDiyMode(on: boolean, opts: DiyModeOptions = {}) {
  diyPlayerMode = on;
  document.documentElement.classList.toggle('diy-mode-preload', on);
  document.documentElement.classList.toggle('simple-mode-preload', !on);
  document.body.classList.toggle('diy-mode', on);
  document.body.classList.toggle('simple-mode', !on);
  syncDiyModeButton();
  if (opts.save) saveDiyModePreference(on);

  if (!on) {
    toggleFxPanel(false);
    togglePlaylistPanel(false);
    closeUploadTip(false);
    document.getElementById('quality-control')?.classList.remove('open');
    document.getElementById('volume-control')?.classList.remove('open');
  }

  if (opts.toast) showToast(on ? 'DIY 玩家模式已开启' : '已切回简约模式');
  if (opts.animate && typeof gsap !== 'undefined') {
    for (const button of diyModeButtons()) {
      gsap.fromTo(button, { scale: 0.94 }, { scale: 1, duration: 0.34, ease: 'back.out(1.8)', overwrite: true });
    }
  }
}

/** The DIY button. */
function toggleDiyMode() {
  applyDiyMode(!diyPlayerMode, { save: true, toast: true, animate: true });
  if (visualGuideActive) showVisualGuideStep(0);
}

/** The fullscreen button hangs below the account pill. A pill that is not shown has no place. */
function fullscreenDiyAnchorBox() {
  const anchor =
    document.querySelector('#top-right .top-account-pill') ??
    document.getElementById('user-btn') ??
    document.getElementById('top-right');
  const box = anchor?.getBoundingClientRect();
  return box && box.width > 0 && box.height > 0 ? box : null;
}

/** Places the fullscreen button's zone and returns its box in the viewport. */
function layoutFullscreenDiyZone(anchor = fullscreenDiyAnchorBox()) {
  const width = innerWidth < 820 ? 104 : 128;
  const height = innerWidth < 720 ? 48 : 52;
  let left = innerWidth - 510;
  let top = 24;
  if (anchor) {
    left = anchor.left + anchor.width / 2 - width / 2;
    top = anchor.bottom + (innerWidth < 820 ? 8 : 12);
  }
  left = Math.max(12, Math.min(innerWidth - width - 12, left));
  top = Math.max(8, Math.min(innerHeight - height - 8, top));

  // Runs on every pointer move: a new value on the root restyles the whole page.
  const root = document.documentElement.style;
  const place = (property: string, value: string) => {
    if (root.getPropertyValue(property) !== value) root.setProperty(property, value);
  };
  place('--fullscreen-diy-left', `${left.toFixed(1)}px`);
  place('--fullscreen-diy-top', `${top.toFixed(1)}px`);
  place('--fullscreen-diy-width', `${width}px`);
  return { left, top, width, height };
}

function shouldSuppressFullscreenDiyPeek() {
  return visualGuideActive || isFxPanelOpen() || !!document.getElementById('hotkey-modal')?.classList.contains('show');
}

/** Shows the fullscreen button while the pointer is near the account pill or the button itself. */
function updateFullscreenDiyPeekFromPointer(x: number, y: number) {
  const { classList } = document.body;
  if (!isPlayerFullscreen() || immersiveMode || shouldSuppressFullscreenDiyPeek()) {
    classList.toggle('fullscreen-diy-peek', false);
    return;
  }

  const anchor = fullscreenDiyAnchorBox();
  const zone = layoutFullscreenDiyZone(anchor);
  const right = zone.left + zone.width;
  const bottom = zone.top + zone.height;
  const near =
    x >= Math.min(zone.left, anchor?.left ?? zone.left) - 26 &&
    x <= Math.max(right, anchor?.right ?? right) + 26 &&
    y >= Math.min(zone.top, anchor?.top ?? zone.top) - 18 &&
    y <= Math.max(bottom, anchor?.bottom ?? bottom) + 16;
  classList.toggle('fullscreen-diy-peek', near);
}
