// What the host's parts share: its storage, its listeners, and the layer above the page in which it draws.

const prefix = 'desktop-host:';

/**
 * A missing entry, a stored null and broken JSON all give the fallback, while false and 0 are kept
 * as values. The type is the caller's word: nothing checks what was stored.
 */
export function recall<Value>(name: string, fallback: Value): Value {
  try {
    return JSON.parse(localStorage.getItem(prefix + name) ?? 'null') ?? fallback;
  } catch {
    return fallback;
  }
}

/**
 * Throws when the storage is full or blocked, and leaves that to the caller.
 */
export const keep = (name: string, value: unknown) => localStorage.setItem(prefix + name, JSON.stringify(value));

// An event that the page can listen to. Listening returns the way to stop it.
export class Signal<Value> {
  /**
   * A set, so a listener added twice is called once, and the first stop removes it.
   */
  private listeners = new Set<(value: Value) => void>();
  /**
   * An arrow function keeps its this, because the host's parts hand out on by itself, as in
   * onGlobalHotkey: presses.on.
   */
  on = (listener: (value: Value) => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };
  clear = () => this.listeners.clear();
  /**
   * Calls the listeners synchronously in the order they were added, so they have run by the time
   * send returns.
   */
  send(value: Value) {
    for (const listener of this.listeners) listener(value);
  }
}

const said = new Set<string>();
/**
 * The text itself is the key: a message with a changing part appears once for each variant.
 */
export function sayOnce(text: string) {
  if (said.has(text)) return;
  said.add(text);
  console.info(`[desktop host] ${text}`);
}

const layer = document.createElement('div');
// Covers the whole page but lets presses through; only parts that set pointer-events to auto catch
// them.
layer.style.cssText = 'position:fixed;inset:0;z-index:2147483000;pointer-events:none';
/**
 * The shadow root keeps the page's selectors away from the host's controls, and these styles away
 * from the page.
 */
export const shadow = layer.attachShadow({ mode: 'open' });
shadow.innerHTML = `<style>
  * { box-sizing: border-box; font: 14px/1.5 system-ui, sans-serif; color: #e8edf3; }
  [hidden] { display: none !important; }
  button { pointer-events: auto; border: 1px solid #ffffff2e; border-radius: 8px; background: #ffffff14; padding: 6px 14px; cursor: pointer; }
  button:hover { background: #ffffff2b; }
  .desktop, .dialog { position: absolute; inset: 0; pointer-events: auto; display: grid; place-items: center; }
  .desktop { background: linear-gradient(160deg, #1d3148, #4a5672 55%, #8f7280); }
  .dialog { background: #0008; }
  .box { background: #1a212c; border: 1px solid #ffffff26; border-radius: 14px; padding: 20px 24px; display: grid; gap: 10px; min-width: 280px; }
  .taskbar { position: absolute; inset: auto 0 0; height: 40px; background: #10151dd9; display: flex; justify-content: center; align-items: center; gap: 8px; pointer-events: auto; }
  .taskbar button { padding: 3px 16px; }
  .handle { position: absolute; top: 0; left: calc(50% - 24px); width: 48px; height: 6px; padding: 0; border-radius: 0 0 6px 6px; border-top: 0; opacity: 0.5; }
  .panel { position: absolute; top: 12px; left: 50%; transform: translateX(-50%); pointer-events: auto; display: flex; flex-wrap: wrap; gap: 6px; width: min(560px, 92vw); }
  .icon { position: absolute; width: 72px; height: 72px; padding: 0; border-color: transparent; background: none; font-size: 12px; }
  .icon::before { content: ''; display: block; width: 34px; height: 34px; margin: 0 auto 4px; border-radius: 8px; background: linear-gradient(#9fc2e8, #5b7fb0); }
  iframe { position: absolute; border: 0; background: none; color-scheme: normal; pointer-events: none; }
</style>`;
document.documentElement.style.background = 'linear-gradient(160deg, #1d3148, #4a5672 55%, #8f7280) fixed';
// At once: a frame has a window only in the page, and the player opens its lyrics while the page still loads.
document.documentElement.append(layer);

export function draw<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  text = '',
  parent: Node = shadow,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  element.className = className;
  // Set as text, so markup in a title or name is shown and not parsed.
  element.textContent = text;
  parent.appendChild(element);
  return element;
}

export function drawButton(text: string, press: () => void, parent: Node, className = '') {
  const button = draw('button', className, text, parent);
  button.onclick = press;
  return button;
}

// Asks as a window of the host would; answers with the chosen value.
export function ask<Value>(title: string, choices: [text: string, value: Value][]) {
  // Stays pending until a button is pressed: there is no timeout and no other way to close the
  // dialog. Callers that need a way out must offer it as a choice.
  return new Promise<Value>(resolve => {
    const dialog = draw('div', 'dialog');
    const box = draw('div', 'box', title, dialog);
    for (const [text, value] of choices) {
      const answer = () => {
        dialog.remove();
        resolve(value);
      };
      drawButton(text, answer, box);
    }
  });
}

// What a person does outside the player's window: behind the small handle at the upper edge.
const panel = draw('div', 'panel box');
// Works although .panel sets display: flex, because the [hidden] rule in the styles is marked
// important.
panel.hidden = true;
const handle = drawButton('', () => (panel.hidden = !panel.hidden), shadow, 'handle');
handle.title = '桌面主机';
handle.setAttribute('aria-label', '桌面主机');
/**
 * Returns the button so that its owner can remove it again, as the hotkeys do with each new list.
 */
export const addOutsideAction = (text: string, press: () => void) => drawButton(text, press, panel);

/** None when the user closes the picker. */
export function pickFiles(options: { accept?: string; multiple?: boolean; webkitdirectory?: boolean }) {
  return new Promise<File[]>(resolve => {
    const picker = Object.assign(document.createElement('input'), options, { type: 'file' });
    // Without this, closing the picker would leave the caller waiting for good, since no change
    // event follows.
    picker.oncancel = () => resolve([]);
    picker.onchange = () => resolve([...picker.files!]);
    picker.click();
  });
}

export function download(name: string, text: string, type: string) {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type }));
  link.download = name;
  link.click();
  // The address must outlive the click, as the browser may fetch the blob a little later. Never
  // revoking it would hold the text in memory as long as the page lives.
  setTimeout(() => URL.revokeObjectURL(link.href), 10_000);
}
