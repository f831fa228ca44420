// What a hotkey does, and the two ways in which it comes: a key pressed in the page, or one that the desktop host has
// registered with the system.

var globalHotkeyListenerBound = false;

function executeHotkeyAction(action: string, _source?: HotkeyScope): void {
  switch (action) {
    case 'togglePlay':
      togglePlay();
      break;
    case 'prevTrack':
      prevTrack(true);
      break;
    case 'nextTrack':
      nextTrack(true);
      break;
    case 'volumeUp':
      adjustVolumeByKeyboard(0.05);
      break;
    case 'volumeDown':
      adjustVolumeByKeyboard(-0.05);
      break;
    case 'toggleFullscreen':
      toggleFullscreen();
      break;
    case 'toggleDesktopInteraction':
      toggleWallpaperModeByHotkey();
      break;
    case 'toggleDesktopLyrics':
      toggleDesktopFx('desktopLyrics');
      break;
  }
}

// The host knows whether the mode is on, also while the console has yet to hear of it.
async function toggleWallpaperModeByHotkey(): Promise<void> {
  const host = getDesktopWindowApi();
  if (!host?.getState) return;
  try {
    const enters = (await host.getState()).isDesktopEmbedded !== true;
    fx.wallpaperMode = enters;
    updateFxInputs();
    const { ok } = await applyWallpaperModeState(true);
    if (ok) showToast(enters ? `完整桌面模式已开启 · ${desktopInteractionHotkeyHint()}` : '已退出完整桌面模式');
  } catch {} // the console shows the state that the host has reported
}

function desktopInteractionHotkeyHint(): string {
  const binding = hotkeySettings?.global?.toggleDesktopInteraction;
  return binding ? `按 ${formatHotkey(binding)} 进入 / 退出完整桌面模式` : '可在热键设置中配置完整桌面模式切换';
}

// ---- In the page ----

/** The action to which the user has given the pressed key; empty where no hotkeys are wanted now. */
function localHotkeyAction(event: KeyboardEvent): string {
  const bindings = hotkeySettings?.local;
  if (!bindings || isTypingTarget(event.target) || hotkeyCaptureState || isHotkeyModalOpen()) return '';
  // It flies by these keys, whatever is held with them.
  if (freeCamera.active && isFreeCameraControlCode(event.code)) return '';
  const pressed = normalizeHotkeyEvent(event);
  return (pressed && HOTKEY_ACTIONS.find(({ key }) => bindings[key] === pressed)?.key) || '';
}

/** Offers a key press to the user's hotkeys. True when it was one, whether or not it did anything. */
function handleConfiguredLocalHotkey(event: KeyboardEvent): boolean {
  const action = localHotkeyAction(event);
  if (!action) return false;
  event.preventDefault();
  event.stopPropagation();
  const repeats = event.repeat && !action.startsWith('volume');
  // With a key for two actions, nobody can say which is meant.
  if (!repeats && hotkeyDuplicateMap('local')[normalizeHotkeyEvent(event)] === 1) executeHotkeyAction(action, 'local');
  return true;
}

/** Whether the key is an action's default that the user has given away: it then does nothing. */
function shouldSuppressDefaultConfiguredHotkey(event: KeyboardEvent): boolean {
  const pressed = normalizeHotkeyEvent(event);
  const bindings = hotkeySettings?.local;
  return (
    !!bindings && !!pressed && HOTKEY_ACTIONS.some(({ key, local }) => local === pressed && bindings[key] !== local)
  );
}

// ---- Everywhere ----

/** Hands the host the whole list and shows what it says of each. Bindings of several actions are left out. */
async function registerGlobalHotkeys(): Promise<void> {
  const host = getDesktopWindowApi();
  let results: GlobalHotkeyResult[] = [];
  if (host?.configureGlobalHotkeys) {
    const bindings = hotkeySettings?.global ?? {};
    const counts = hotkeyDuplicateMap('global');
    const wanted = HOTKEY_ACTIONS.filter(({ key }) => counts[bindings[key]?.trim()] === 1).map(({ key }) => ({
      action: key,
      accelerator: hotkeyToAccelerator(bindings[key]),
    }));
    try {
      results = (await host.configureGlobalHotkeys(wanted))?.results ?? [];
    } catch {} // nothing is known of them then
  }
  hotkeyGlobalStatus = Object.fromEntries(results.map(result => [result.action, result]));
  renderHotkeySettings();
}

/** Called once, when the console is built. */
function bindHotkeySettings(): void {
  ensureHotkeySettingsButton();
  ensureHotkeyModal();
  const host = getDesktopWindowApi();
  if (host?.onGlobalHotkey && !globalHotkeyListenerBound) {
    globalHotkeyListenerBound = true;
    host.onGlobalHotkey(pressed => {
      if (!pressed?.action) return;
      const binding = hotkeySettings?.global[pressed.action];
      // The system keeps the key itself from the window that waits for one.
      if (hotkeyCaptureState && binding) takeCapturedHotkey(binding);
      else executeHotkeyAction(pressed.action, 'global');
    });
  }
  registerGlobalHotkeys();
}
