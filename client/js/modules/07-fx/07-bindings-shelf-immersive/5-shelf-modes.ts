// What the console's shelf and camera segments choose: where the playlist shelf stands, whether it stays, whether the
// camera goes to it, its colour; and whether hands before the camera move the scene.

/** Where the shelf stands; anything unknown means at the side. */
function setShelfMode(mode: unknown): void {
  const state = () => [fx.shelf, fx.shelfPinnedOpen, fx.shelfPresence].join();
  const before = state();
  fx.shelf = savedShelfMode(mode);
  if (fx.shelf !== 'side') putSideShelfAway('shelf-mode-off');
  if (fx.shelf === 'off') {
    fx.shelfPresence = 'auto';
    updateShelfControlUi();
  }
  syncPreferenceSegment('shelf-seg', 'data-shelf', fx.shelf);
  shelfManager?.setMode(fx.shelf);
  for (const id of ['search-area', 'bottom-bar']) {
    document.getElementById(id)?.classList.toggle('stage-mode', fx.shelf === 'stage');
  }
  if (state() !== before) saveLyricLayout({ user: true, reason: 'shelfMode' });
}

/** Lets go of whatever holds the side shelf open: pin, pointer, selection and an open card. Saves nothing. */
function putSideShelfAway(label: string): void {
  if (shelfPinnedOpen) setShelfPinnedOpen(false, true, false);
  fx.shelfPinnedOpen = false;
  shelfVisibility = 0;
  updateShelfHoverCueFromPointer(null);
  resetShelfHoverCue();
  shelfManager?.clearSelected();
  if (isShelfContentOpen()) safeShelfCloseContent(label);
}

function setShelfCameraMode(mode: unknown): void {
  fx.shelfCameraMode = normalizeShelfCameraMode(mode);
  applyShelfCameraDefaultAngle(true);
  setRange('fx-shelfangle', fx.shelfAngleY);
  updateShelfControlUi();
  const isStatic = fx.shelfCameraMode === 'static';
  if (isStatic && isShelfZone(orbit.focus.type)) setFocusZone(null, true);
  saveLyricLayout({ user: true, reason: 'shelfCameraMode' });
  showToast(`3D歌单架: ${isStatic ? '静态镜头' : '动态镜头'}`);
}

/** Whether the side shelf stays or hides until it's called. */
function setShelfPresence(mode: unknown): void {
  fx.shelfPresence = normalizeShelfPresence(mode);
  updateShelfControlUi();
  shelfManager?.setMode(fx.shelf);
  const stays = fx.shelfPresence === 'always';
  if (!stays) {
    putSideShelfAway('shelf-presence-auto');
    setFocusZone(null, true);
    updateShelfControlUi();
  }
  saveLyricLayout({ user: true, reason: 'shelfPresence' });
  showToast(`3D歌单架: ${stays ? '常驻' : '自动隐藏'}`);
}

/** `silent` while the colour is still being chosen. */
function setShelfAccentColor(color: unknown, silent?: boolean): void {
  fx.shelfAccentColor = normalizeHexColor(color, fxDefaults.shelfAccentColor);
  refreshShelfVisuals('color');
  saveLyricLayout({ user: true, reason: 'shelfAccentColor' });
  if (!silent) showToast(`歌单架颜色: ${fx.shelfAccentColor.toUpperCase()}`);
}

function resetShelfAccentColor(): void {
  setShelfAccentColor(fxDefaults.shelfAccentColor);
}

function refreshShelfVisuals(reason?: 'mode' | 'color'): void {
  updateShelfControlUi();
  shelfManager?.refreshTheme();
  if (reason === 'mode') shelfManager?.rebuild(true);
}

function updateShelfControlUi(): void {
  fx.shelfCameraMode = normalizeShelfCameraMode(fx.shelfCameraMode);
  fx.shelfPresence = normalizeShelfPresence(fx.shelfPresence);
  syncPreferenceSegment('shelf-camera-seg', 'data-shelf-camera', fx.shelfCameraMode);
  syncPreferenceSegment('shelf-presence-seg', 'data-shelf-presence', fx.shelfPresence);
  showColorRow('shelf-accent', shelfAccentHex());
}

/** Starts or stops the control by hand gestures. "head" is an earlier name of it. */
function setCamMode(mode: string): void {
  fx.cam = (mode === 'head' ? 'gesture' : mode) as FxSettings['cam'];
  syncPreferenceSegment('cam-seg', 'data-cam', fx.cam);
  if (fx.cam === 'off') stopGestureControl();
  if (fx.cam === 'gesture') startGestureControl();
  saveLyricLayout({ user: true, reason: 'cam' });
}
