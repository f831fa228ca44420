// The user's hotkeys as they're kept and as they're written: for the user, and for the desktop host, which registers the
// global ones with the system. A binding is the held modifiers and the key's place on the keyboard: "Ctrl+Alt+KeyL".

type HotkeyScope = keyof HotkeySettings;

// ---- Kept ----

/** The stored bindings over the defaults: a cleared one stays cleared, and a new action has its own. */
function readHotkeySettings(stored = readStoredJson(HOTKEY_SETTINGS_STORE_KEY)): HotkeySettings {
  const settings = getHotkeyDefaults();
  for (const scope of ['local', 'global'] as const) {
    for (const [action, binding] of Object.entries(plainRecord(stored?.[scope]))) {
      if (typeof binding === 'string') settings[scope][action] = binding;
    }
  }
  return settings;
}

function getHotkeyDefaults(): HotkeySettings {
  return {
    local: Object.fromEntries(HOTKEY_ACTIONS.map(({ key, local }) => [key, local])),
    global: Object.fromEntries(HOTKEY_ACTIONS.map(({ key, global }) => [key, global])),
  };
}

function saveHotkeySettings(): void {
  saveSharedRecord(HOTKEY_SETTINGS_STORE_KEY);
}

function hotkeyActionMeta(key: string): HotkeyAction | null {
  return HOTKEY_ACTIONS.find(action => action.key === key) ?? null;
}

/** An empty `value` takes the action its key. */
function setHotkeyBinding(action: string, scope: HotkeyScope, value: string): void {
  hotkeySettings ??= getHotkeyDefaults();
  hotkeySettings[scope] ??= {};
  hotkeySettings[scope][action] = value;
  saveHotkeySettings();
  renderHotkeySettings();
  if (scope === 'global') registerGlobalHotkeys();
}

function resetHotkeyBinding(action: string, scope: HotkeyScope): void {
  const meta = hotkeyActionMeta(action);
  if (meta) setHotkeyBinding(action, scope, meta[scope]);
}

/** How many actions each binding of the scope belongs to. */
function hotkeyDuplicateMap(scope: HotkeyScope): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const value of Object.values(hotkeySettings?.[scope] ?? {})) {
    const binding = value.trim();
    if (binding) counts[binding] = (counts[binding] ?? 0) + 1;
  }
  return counts;
}

// ---- Pressed ----

/** The binding that a key press stands for; empty for a modifier alone. */
function normalizeHotkeyEvent(event?: KeyboardEvent | null): string {
  if (!event || isModifierKeyCode(event.code)) return '';
  // Some remote controls and screen keyboards send no code.
  const key = event.code || (event.key?.length === 1 ? `Key${event.key.toUpperCase()}` : event.key);
  if (!key) return '';
  const modifiers = [
    event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    event.metaKey && 'Meta',
  ];
  return [...modifiers.filter(Boolean), key].join('+');
}

function isModifierKeyCode(code?: string): boolean {
  return /^(Control|Shift|Alt|Meta)(Left|Right)$/i.test(code ?? '');
}

// ---- Written ----

function formatHotkey(binding?: string): string {
  return binding ? binding.split('+').map(hotkeyDisplayPart).join(' + ') : '未设置';
}

function hotkeyDisplayPart(part: string): string {
  const signs: Record<string, string> = { Meta: 'Win', Equal: '=', Minus: '-' };
  return signs[part] ?? shortHotkeyPart(part).replace(/^Numpad(?=\d$)/, 'Num');
}

/** Empty for no binding. */
function hotkeyToAccelerator(binding?: string): string {
  const names: Record<string, string> = { Ctrl: 'Control', Meta: 'Super' };
  const parts = (binding ?? '').split('+').filter(Boolean);
  return parts.map(part => names[part] ?? shortHotkeyPart(part)).join('+');
}

function shortHotkeyPart(part: string): string {
  return part.replace(/^(Arrow(?=Left|Right|Up|Down)|Key(?=[A-Z]$)|Digit(?=\d$))/, '');
}

shareRecord(HOTKEY_SETTINGS_STORE_KEY, {
  read: readHotkeySettings,
  get: () => hotkeySettings ?? getHotkeyDefaults(),
  set: settings => {
    hotkeySettings = settings;
    renderHotkeySettings();
  },
});
