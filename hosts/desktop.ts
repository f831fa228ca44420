// A desktop host in the browser: the object that the player's real window would inject, ahead of the page's scripts.
// Files live in the browser's storage under names of their own; what a browser can't do is said once in the console.
import { accounts } from './desktop/accounts';
import { files } from './desktop/files';
import { fullDesktop } from './desktop/full-desktop';
import { hotkeys } from './desktop/hotkeys';
import { lyrics } from './desktop/lyrics';
import { machine } from './desktop/machine';
import { wallpapers } from './desktop/wallpapers';
import { windowControl } from './desktop/window';

const desktopWindow = {
  isDesktop: true,
  ...windowControl,
  ...machine,
  ...files,
  ...hotkeys,
  ...accounts,
  ...lyrics,
  ...fullDesktop,
  ...wallpapers,
};

export type DesktopWindow = typeof desktopWindow;

Object.assign(window, { desktopWindow });
