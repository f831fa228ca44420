// The console as a whole: bound once at the start, opened and closed, and brought back to the defaults.

/** The colour inputs by element id. `silent` while the colour is still being chosen: the choice is then told once. */
const FX_COLOR_INPUTS: Record<string, (color: string, silent?: boolean) => void> = {
  'ui-accent-picker': setUiAccentColor,
  'visual-tint-picker': setVisualTintCustom,
  'home-accent-picker': setHomeAccentColor,
  'home-icon-picker': setHomeIconColor,
  'visual-icon-picker': setVisualIconColor,
  'bg-color-picker': setCustomBackgroundColor,
  'lyric-color-picker': setLyricColorCustom,
  'lyric-highlight-picker': setLyricHighlightCustom,
  'lyric-glow-picker': setLyricGlowCustom,
  'shelf-accent-picker': setShelfAccentColor,
  'sonic-ground-base-picker': (color, silent) => setSonicGroundColor('sonicGroundBaseColor', color, silent),
  'sonic-ground-cool-picker': (color, silent) => setSonicGroundColor('sonicGroundCoolColor', color, silent),
  'sonic-ground-warm-picker': (color, silent) => setSonicGroundColor('sonicGroundWarmColor', color, silent),
  'sonic-ground-accent-picker': (color, silent) => setSonicGroundColor('sonicGroundAccentColor', color, silent),
  'sonic-workshop-cover-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('theme', color, silent),
  'sonic-workshop-base-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('base', color, silent),
  'sonic-workshop-warm-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('warm', color, silent),
  'sonic-workshop-cool-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('cool', color, silent),
  'sonic-workshop-ripple-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('ripple', color, silent),
  'sonic-workshop-peak-picker': (color, silent) => setSonicWorkshopRegionColorFromPicker('peak', color, silent),
};

const FX_PANEL_CLOSING_MS = 280;

/** Called once, before anything else of the start-up sequence touches the console. */
function bindFxPanel(): void {
  liftFxFloatingPopups();
  relabelFxPanelControls();
  organizeFxConsoleWorkspace();
  bindHotkeySettings();
  bindCloseBehaviorControls();
  bindStartupResumeModeControls();
  bindAudioOutputControls();
  bindSystemMemoryControls();
  buildPresetGrid();
  renderUserFxArchives();
  buildLyricColorControls();
  bindFxSliders();
  bindFxColorInputs();
  bindFxSegments();
  bindFxPanelKeys();
  bindFxPanelTouch();
  updateFxInputs();
  initFxConsoleSearchAndHistory();
}

function bindFxColorInputs(): void {
  for (const [id, choose] of Object.entries(FX_COLOR_INPUTS)) {
    const input = document.getElementById(id) as HTMLInputElement | null;
    if (!input) continue;
    input.addEventListener('input', () => choose(input.value, true));
    input.addEventListener('change', () => choose(input.value));
    bindColorLabPicker(input);
  }
  bindColorLabRows();
  bindColorLabControls();

  const files = document.getElementById('background-image-input') as HTMLInputElement | null;
  files?.addEventListener('change', () => {
    const file = files.files?.[0];
    if (file) readBackgroundMediaFile(file);
    // The same file can then be chosen again.
    files.value = '';
  });
}

function bindFxSegments(): void {
  const segments: [id: string, choose: (value: string) => void][] = [
    ['shelf', setShelfMode],
    ['shelf-camera', setShelfCameraMode],
    ['shelf-presence', setShelfPresence],
    ['cam', setCamMode],
    ['desktop-lyrics-fps', setDesktopLyricsFps],
    ['wallpaper-fps', setWallpaperFps],
    ['performance-background', setPerformanceBackgroundMode],
    ['performance-quality', setPerformanceQualityMode],
    ['foreground-fps', setForegroundFpsMode],
  ];
  for (const [name, choose] of segments) bindPreferenceSegment(`${name}-seg`, `data-${name}`, choose);
}

function setDesktopLyricsFps(value: string): void {
  fx.desktopLyricsFps = normalizeDesktopLyricsFps(value);
  updateDesktopLyricsFpsControls();
  saveLyricLayout({ user: true, reason: 'desktopLyricsFps' });
  pushDesktopLyricsState(true);
  showToast(fx.desktopLyricsFps ? `桌面歌词帧数 ${fx.desktopLyricsFps}` : '桌面歌词帧数无上限');
}

function setWallpaperFps(value: string): void {
  fx.wallpaperFps = normalizeWallpaperFps(value);
  updateWallpaperFpsControls();
  saveLyricLayout({ user: true, reason: 'wallpaperFps' });
  if (fx.wallpaperMode) pushWallpaperState(true);
  showToast(`壁纸帧数 ${fx.wallpaperFps}`);
}

// Switches aren't buttons, so that undo names them by their title alone: keys and screen readers get theirs here.
function bindFxPanelKeys(): void {
  const panel = document.getElementById('fx-panel');
  if (!panel) return;
  panel.addEventListener('keydown', event => {
    const target = event.target as HTMLElement;
    // The shortcuts leave sliders and colours their keys.
    if (event.key === 'Escape' && target.matches('[type="range"], [type="color"]')) toggleFxPanel(false);
    const presses = event.key === 'Enter' || (event.key === ' ' && focusFromKeyboard);
    if (!presses || !target.matches('.fx-toggle')) return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) target.click();
  });
  for (const toggle of panel.querySelectorAll('.fx-toggle')) {
    const tell = () => (toggle.ariaChecked = String(toggle.classList.contains('on')));
    new MutationObserver(tell).observe(toggle, { attributeFilter: ['class'] });
    tell();
  }
}

// A finger can't move away from the console: it taps beside it, or on the launcher again.
function bindFxPanelTouch(): void {
  const panel = document.getElementById('fx-panel');
  let touchedOpen = false;
  document.addEventListener(
    'pointerdown',
    event => (touchedOpen = event.pointerType === 'touch' && !!panel?.classList.contains('peek')),
    true,
  );
  document.addEventListener('click', event => {
    if (!touchedOpen) return;
    touchedOpen = false;
    const staying = '#fx-panel, .popover, .modal-mask';
    if (!event.composedPath().some(node => node instanceof Element && node.matches(staying))) toggleFxPanel(false);
  });
}

/** Opens the console, also when it's open already; only false closes it. */
function toggleFxPanel(force?: boolean): void {
  const panel = document.getElementById('fx-panel');
  if (!panel) return;
  const opens = force !== false;
  if (opens && !diyPlayerMode) {
    showToast('开启 DIY 玩家模式后可打开视觉控制台');
    return;
  }
  cancelPeekHide('fx');
  if (opens) {
    panel.classList.remove('show', 'closing');
    setPeek(panel, true, 'fx');
    noteModalOpener(panel);
    // After a key, Tab goes on inside.
    if (document.activeElement === document.body) panel.focus({ preventScroll: true });
    return;
  }
  closeFxConsolePopovers();
  closeColorLab();
  closeCoverColorPicker();
  const wasOpen = panel.matches('.peek, .show');
  panel.classList.remove('peek', 'show');
  if (wasOpen) {
    panel.classList.add('closing');
    setTimeout(() => panel.classList.remove('closing'), FX_PANEL_CLOSING_MS);
  }
  document.getElementById('fx-fab')?.classList.remove('active');
}

/** Brings every visual setting back to its default, but for what the user has chosen of shelf and camera gestures. */
function resetFx(): void {
  const shelfCameraMode = normalizeShelfCameraMode(fx.shelfCameraMode || fxDefaults.shelfCameraMode);
  fx = {
    ...fxDefaults,
    cam: fx.cam,
    shelf: fx.shelf,
    shelfCameraMode,
    shelfPresence: normalizeShelfPresence(fx.shelfPresence || fxDefaults.shelfPresence),
    shelfAngleY: shelfDefaultAngleForCameraMode(shelfCameraMode),
    shelfAngleYManual: false,
    // It's left below, so that what belongs to it leaves the scene.
    preset: fx.preset,
  };
  applyCoverParticleResolution(fx.coverResolution, { reload: true });
  updateFxInputs();
  refreshStageLyricDisplayMode();
  applyDesktopLyricsState(true);
  pushDesktopLyricsState(true);
  applyWallpaperModeState(true);
  configureMemoryReductFromFx('reset');
  updateRenderPowerClasses();
  applyRendererPowerMode();
  setStageLyricPalette(stageLyrics.coverPalette || stageLyrics.palette);
  setPreset(fxDefaults.preset, { silent: true, preserveCamera: true, skipTransition: true });
  applyFxSceneParts();
  if (shelfPinnedOpen) setShelfPinnedOpen(false, true, false);
  shelfManager?.rebuild?.(true);
  shelfManager?.refreshTheme?.();
  saveLyricLayout({ user: true, reason: 'resetFx' });
  showToast('已恢复默认参数');
}
