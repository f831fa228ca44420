// The window: its state, sent whole after each change, and what is seen of the desktop while it's away.
import { draw, drawButton, keep, recall, sayOnce, Signal } from './kit';

/**
 * One object for the whole module. Changes go through changeWindow(), since a direct write would
 * reach no listener.
 */
const state = {
  isMinimized: false,
  isVisible: !document.hidden,
  isFocused: true,
  isMaximized: false,
  isFullScreen: false,
  isNativeFullScreen: false,
  isHtmlFullScreen: false,
  isWindowFullScreen: false,
  isDesktopEmbedded: false,
  isDesktopInteractive: false,
  isPrimaryDisplay: true,
  hasDisplayOnLeft: false,
};
export type WindowState = typeof state;

const changes = new Signal<WindowState>();

/**
 * Sends nothing if all the given values are already set, so repeated focus or visibility events
 * stay quiet. The state is updated first, so listeners that call windowIsAway() get the new
 * answer, and they receive a copy.
 */
export function changeWindow(change: Partial<WindowState>) {
  const changed = Object.entries(change).some(([field, value]) => state[field as keyof WindowState] !== value);
  Object.assign(state, change);
  if (changed) changes.send({ ...state });
}

/**
 * Tells a window in the tray from one in a hidden tab. Without it, the visibilitychange that
 * close() sends would mark the window visible again.
 */
let inTray = false;
export const windowIsAway = () => state.isMinimized || !state.isVisible;

const desktop = draw('div', 'desktop');
desktop.hidden = true;
const taskbar = draw('div', 'taskbar', '', desktop);

// A browser hides the page of a window that's away.
const tabIsHidden = (): boolean => Reflect.get(Document.prototype, 'hidden', document);
// Defined on the document itself, in front of the prototype's getter. tabIsHidden() reads that
// getter directly, as document.hidden would call this one without end.
Object.defineProperty(document, 'hidden', { configurable: true, get: () => tabIsHidden() || !desktop.hidden });
const tellVisibility = () => document.dispatchEvent(new Event('visibilitychange'));

function showDesktop(button: string, back: () => void) {
  // The last button goes first, so the taskbar holds a single one.
  taskbar.replaceChildren();
  drawButton(button, back, taskbar);
  desktop.hidden = false;
}

/**
 * The desktop and inTray are reset before the event is sent, because its listeners read both.
 */
function restore() {
  desktop.hidden = true;
  inTray = false;
  changeWindow({ isMinimized: false, isVisible: !tabIsHidden(), isFocused: true });
  tellVisibility();
}

// A player that has exited neither sounds nor draws: its page ends here, ahead of everything else.
const exitedKey = 'desktop-host:exited';
// Session storage survives a reload of the tab, so the player stays exited until the button
// removes the key.
if (sessionStorage.getItem(exitedKey)) {
  showDesktop('沃澜声已退出 · 重新打开', () => {
    sessionStorage.removeItem(exitedKey);
    location.reload();
  });
  document.write('<plaintext hidden>'); // what follows is only text
}

document.addEventListener('visibilitychange', () => changeWindow({ isVisible: !tabIsHidden() && !inTray }));
document.addEventListener('fullscreenchange', () =>
  changeWindow({ isHtmlFullScreen: Boolean(document.fullscreenElement) }),
);
addEventListener('focus', () => changeWindow({ isFocused: true }));
addEventListener('blur', () => changeWindow({ isFocused: false }));

export const windowControl = {
  getState: async () => ({ ...state }),
  onStateChange: changes.on,
  async minimize() {
    // Shown before the state is sent, so document.hidden is already true for whoever listens.
    showDesktop('沃澜声', restore);
    changeWindow({ isMinimized: true, isFocused: false });
    tellVisibility();
  },
  // Without an argument the stored choice is read at each call, with the tray as the default.
  async close(behavior: 'tray' | 'exit' = recall('close-behavior', 'tray')) {
    if (behavior === 'exit') {
      // Has to be stored before the reload, since the next start looks for it.
      sessionStorage.setItem(exitedKey, '1');
      location.reload();
      return;
    }
    inTray = true;
    showDesktop('托盘：沃澜声', restore);
    changeWindow({ isVisible: false, isFocused: false });
    tellVisibility();
  },
  async toggleFullscreen() {
    sayOnce('Fullscreen changes only the page: F11 has the browser fill the screen.');
    changeWindow({ isFullScreen: !state.isFullScreen });
  },
  exitFullscreenWindowed: async () => changeWindow({ isFullScreen: false }),
  setCloseBehavior: async (behavior: 'tray' | 'exit') => keep('close-behavior', behavior),
  restartApp: async () => location.reload(),
};
