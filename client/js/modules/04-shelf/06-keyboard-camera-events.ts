// The keys that fly the free camera, bring the view back and step the shelf's cards, told apart by their place on the
// keyboard. Fills the free camera's held keys. In flight, a key taken here reaches neither the user's hotkeys nor the
// shortcuts; otherwise those that the user has given to an action are left to it.

const FREE_CAMERA_CONTROL_CODES = new Set([
  'KeyW',
  'KeyA',
  'KeyS',
  'KeyD',
  'KeyQ',
  'KeyE',
  'Space',
  'ShiftLeft',
  'ShiftRight',
  'ControlLeft',
  'ControlRight',
]);

function isFreeCameraControlCode(code: string): boolean {
  return FREE_CAMERA_CONTROL_CODES.has(code);
}

/** Whether the event was the free camera's, and has ended here. */
function consumeFreeCameraKeyEvent(e: KeyboardEvent, isDown: boolean): boolean {
  // A hotkey is being chosen: any key may become one.
  if (hotkeyCaptureState || isTypingTarget(e.target)) return false;
  if (!freeCamera.active && localHotkeyAction(e)) return false;
  if (isDown && e.code === 'KeyR') {
    takeKeyEvent(e);
    if (!e.repeat) toggleFreeCamera();
    return true;
  }
  if (!freeCamera.active) return false;
  if (isDown && e.code === 'KeyK') {
    takeKeyEvent(e);
    resetFreeCameraToDefault();
    return true;
  }
  if (!isFreeCameraControlCode(e.code)) return false;
  takeKeyEvent(e);
  freeCamera.keys[e.code] = isDown;
  markRenderInteraction('free-camera-key', 900);
  return true;
}

function takeKeyEvent(e: KeyboardEvent): void {
  e.preventDefault();
  e.stopImmediatePropagation();
}

/** A plain Space, which plays and pauses. */
function isPlaybackSpaceKey(e: KeyboardEvent): boolean {
  const modified = e.ctrlKey || e.altKey || e.shiftKey || e.metaKey;
  return e.code === 'Space' && !modified && !freeCamera.active && !isTypingTarget(e.target);
}

function handleSceneKey(e: KeyboardEvent): void {
  if (isTypingTarget(e.target) || isPlaybackSpaceKey(e)) return;
  markRenderInteraction('keyboard', 700);
  if (localHotkeyAction(e)) return;
  switch (e.code) {
    case 'KeyK':
      e.preventDefault();
      bringViewBack();
      break;
    case 'BracketRight':
    case 'PageDown':
      shelfManager?.next();
      break;
    case 'BracketLeft':
    case 'PageUp':
      shelfManager?.prev();
      break;
  }
}

function bringViewBack(): void {
  if (freeCamera.active || freeCamera.locked) {
    resetFreeCameraToDefault();
    return;
  }
  recenterCamera();
  showToast('镜头已回正');
}

// Bound before the hotkeys and the shortcuts, so that these two are asked first.
document.addEventListener('keydown', e => consumeFreeCameraKeyEvent(e, true), true);
document.addEventListener('keyup', e => consumeFreeCameraKeyEvent(e, false), true);
document.addEventListener('keydown', handleSceneKey);
// A key released in a text field, or after the flight has ended, is no longer held either.
document.addEventListener('keyup', e => {
  if (isFreeCameraControlCode(e.code)) freeCamera.keys[e.code] = false;
});
window.addEventListener('blur', () => (freeCamera.keys = {}));
