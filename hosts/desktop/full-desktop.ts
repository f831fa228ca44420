// The full-desktop mode: the player becomes the desktop's background, under its icons and its taskbar.
import { addOutsideAction, draw, drawButton, sayOnce, shadow, Signal } from './kit';
import { leaveScenesToDesktop, takeScenesBack } from './scenes';
import { changeWindow } from './window';

/**
 * Draws a desktop over the page and keeps the mode's state in one status object. Entering hands
 * the scenes over, waits and then activates; leaving resets the state and takes the scenes back.
 * Both go through change(), which redraws the icons, tells the window part and sends the status to
 * the listeners. The player reports its own areas as rectangles like this one, and icons beneath
 * them let presses through.
 */
interface Shield {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Must equal the height of .taskbar in the kit's styles, as iconSize below must equal that of
 * .icon; the player gets this one as its bottom inset.
 */
const taskbarHeight = 40;
const attachDelay = 500;
const status = {
  supported: true,
  enabled: false,
  active: false,
  attaching: false,
  interactive: false,
  generation: 0,
  softwareInteractionLocked: false,
  desktopIconsVisible: true,
  iconLayerMode: 'explorer-layered-colorkey',
  safeInsets: { top: 0, right: 0, bottom: 0, left: 0 },
};
const changes = new Signal<typeof status>();
let shields: Shield[] = [];
let overControls = false;

const iconSize = 72;
const icons = ['此电脑', '回收站', '音乐', '照片', '旅行计划'].map((name, index) => {
  // Icons stand 84 px apart from y = 72 on, so the third lies at 72 + 2 × 84 = 240.
  const place = { x: 16, y: iconSize + index * 84 };
  const button = drawButton(name, () => sayOnce(`“${name}” is only drawn.`), shadow, 'icon');
  button.style.cssText = `left:${place.x}px;top:${place.y}px`;
  button.hidden = true;
  return { button, ...place };
});
const taskbar = draw('div', 'taskbar');
taskbar.hidden = true;
drawButton('退出完整桌面模式', () => void leave(), taskbar);

/**
 * Tests whether two rectangles overlap; touching edges don't count. An icon spans x from 16 to 88,
 * so a shield that starts at 87 can cover it and one at 88 can't.
 */
const isCovered = ({ x, y }: { x: number; y: number }) =>
  shields.some(
    ({ x: left, y: top, width, height }) =>
      x < left + width && x + iconSize > left && y < top + height && y + iconSize > top,
  );

function showIcons() {
  for (const icon of icons) {
    icon.button.hidden = !status.active || !status.desktopIconsVisible;
    // A covered icon stays visible, but its presses fall through to the player.
    icon.button.style.pointerEvents = isCovered(icon) ? 'none' : 'auto';
  }
}

/**
 * The status is merged before anything reads it, so the taskbar, the icons, the window and the
 * listeners agree. Listeners and callers get shallow copies, not the status object itself.
 */
function change(changed: Partial<typeof status>) {
  Object.assign(status, changed);
  taskbar.hidden = !status.active;
  showIcons();
  changeWindow({ isDesktopEmbedded: status.active, isDesktopInteractive: status.active && status.interactive });
  changes.send({ ...status });
  return { ok: true, enabled: status.enabled, status: { ...status } };
}

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

async function enter() {
  sayOnce('The desktop and its icons are drawn: a browser cannot leave its window.');
  change({ attaching: true });
  await Promise.all([leaveScenesToDesktop(), wait(attachDelay)]);
  // A leave() during the wait clears attaching; a start that finds it cleared must not activate
  // the mode afterwards.
  if (!status.attaching) return { ok: false, enabled: false, error: 'WALLPAPER_START_SUPERSEDED' };
  return change({
    attaching: false,
    enabled: true,
    active: true,
    interactive: true,
    generation: status.generation + 1,
    safeInsets: { top: 0, right: 0, bottom: taskbarHeight, left: 0 },
  });
}

async function leave() {
  // Has to be read before change() clears both flags. The timeout lets the new status go out
  // first, and the scenes come back after it.
  if (status.attaching || status.active) setTimeout(takeScenesBack);
  return change({
    attaching: false,
    enabled: false,
    active: false,
    interactive: false,
    generation: status.generation + 1,
    softwareInteractionLocked: false,
    safeInsets: { top: 0, right: 0, bottom: 0, left: 0 },
  });
}

// The player counts on its host to leave this mode on Escape.
addEventListener('keydown', event => {
  if (event.key === 'Escape' && status.active) void leave();
});
// While the software is locked, presses belong to the desktop: they reach neither the player nor its controls, but
// for those that the player says are the desktop's.
for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'wheel']) {
  const hold = (event: Event) => {
    // Events from the shadow tree arrive here with its host as their target, so the icons, the
    // taskbar and the handle keep working under the lock.
    if (!status.active || !status.softwareInteractionLocked || overControls || event.target === shadow.host) return;
    event.stopImmediatePropagation();
    if (event.cancelable) event.preventDefault();
  };
  // Capturing on the window comes before the page's own elements. Browsers may treat wheel
  // listeners there as passive, and then preventDefault would do nothing.
  addEventListener(type, hold, { capture: true, passive: false });
}
addOutsideAction('桌面：开 / 关', () => void (status.active ? leave() : enter()));

export const fullDesktop = {
  setWallpaperMode: (enabled: boolean, _payload?: unknown) => (enabled ? enter() : leave()),
  updateWallpaperMode: async (_payload?: unknown) => ({ ok: true, status: { ...status } }),
  getWallpaperModeStatus: async () => ({ ...status }),
  onWallpaperModeState: changes.on,
  setDesktopSoftwareLocked: async (locked: boolean) => change({ softwareInteractionLocked: locked }),
  setDesktopIconsVisible: async (visible: boolean) => change({ desktopIconsVisible: visible }),
  requestDesktopKeyboardFocus: async (_reason?: string) => window.focus(),
  async updateDesktopPointerRoute({ overDesktopControls = false }: { overDesktopControls?: boolean }) {
    overControls = overDesktopControls;
  },
  async updateDesktopIconShields({ enabled = true, rects = [] }: { enabled?: boolean; rects?: Shield[] }) {
    // Each call replaces the whole list; switching off empties it, which makes the icons pressable
    // again.
    shields = enabled ? rects : [];
    showIcons();
  },
};
