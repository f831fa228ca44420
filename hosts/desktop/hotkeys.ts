// System-wide hotkeys, as far as the page itself gets the keys; the panel has a button for the others.
import { addOutsideAction, sayOnce, Signal } from './kit';

/**
 * The page hands over its full list of hotkeys, and each call replaces the one before. A key press
 * is turned into an accelerator and looked up in that list; a match is swallowed and sent as its
 * action. The panel's buttons send the same signal. One combination counts as taken by another
 * program and comes back as a conflict.
 */
interface Hotkey {
  action: string;
  accelerator: string;
}

const takenElsewhere = { accelerator: 'Control+Alt+S', sourceName: '截图工具' };
const presses = new Signal<{ action: string }>();
const buttons: HTMLElement[] = [];
let registered: Hotkey[] = [];

/**
 * Makes the order of the parts irrelevant: Control+Alt+S and Alt+Control+S both become
 * Alt+Control+S.
 */
const sorted = (accelerator: string) => accelerator.split('+').sort().join('+');

function acceleratorOf({ ctrlKey, altKey, shiftKey, metaKey, code }: KeyboardEvent) {
  const modifiers = [ctrlKey && 'Control', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Super'];
  // The code names the physical key, whatever the layout: KeyS becomes S, Digit1 becomes 1,
  // ArrowLeft becomes Left.
  return [...modifiers.filter(Boolean), code.replace(/^(Key|Digit|Arrow)/, '')].join('+');
}

addEventListener(
  'keydown',
  event => {
    const pressed = sorted(acceleratorOf(event));
    const hotkey = registered.find(({ accelerator }) => sorted(accelerator) === pressed);
    if (!hotkey) return;
    // The system keeps such a key to itself.
    event.preventDefault();
    event.stopImmediatePropagation();
    // Repeats of a held key are swallowed too, but the action is sent once.
    if (!event.repeat) presses.send({ action: hotkey.action });
  },
  true,
);

export const hotkeys = {
  async configureGlobalHotkeys(list: Hotkey[]) {
    sayOnce('Hotkeys work while this page has the focus.');
    const isTaken = ({ accelerator }: Hotkey) => sorted(accelerator) === sorted(takenElsewhere.accelerator);
    registered = list.filter(hotkey => hotkey.accelerator && !isTaken(hotkey));
    // splice(0) empties the list and hands back the old buttons, so none from an earlier
    // configuration stays in the panel.
    buttons.splice(0).forEach(button => button.remove());
    for (const { action } of registered) buttons.push(addOutsideAction(action, () => presses.send({ action })));
    return {
      results: list.map(hotkey =>
        isTaken(hotkey)
          ? { action: hotkey.action, ok: false, conflict: { sourceName: takenElsewhere.sourceName } }
          : { action: hotkey.action, ok: true },
      ),
    };
  },
  onGlobalHotkey: presses.on,
};
