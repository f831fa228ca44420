// The free camera: flown with the keyboard and the mouse, then held where it is, until a reset hands the view back
// to the orbit.

interface FreeCameraPose {
  position: THREE.Vector3;
  /** Turned in this order: about the world's up, the camera's side and its view axis. */
  yaw: number;
  pitch: number;
  roll: number;
  fov: number;
}

interface FreeCameraState extends FreeCameraPose {
  /** Flying. */
  active: boolean;
  /** The view is the free camera's: flying, held, or on its way back. */
  locked: boolean;
  velocity: THREE.Vector3;
  /** By key code. */
  keys: Record<string, boolean>;
  resetTween: { start: number; duration: number; from: FreeCameraPose; to: FreeCameraPose } | null;
}

const FREE_CAMERA_MIN_FOV = 26;
const FREE_CAMERA_MAX_FOV = 72;
/** Radians: straight up or down would make left and right meaningless. */
const FREE_CAMERA_MAX_PITCH = 0.49 * Math.PI;
const FREE_CAMERA_SPEED = 2.35;
const FREE_CAMERA_FAST_SPEED = 6.2;
const FREE_CAMERA_RESET_MS = 620;
const FREE_CAMERA_SAVE_GAP_MS = 720;

/** Flown with WASD and the mouse. Kept for the next start. */
var freeCamera = readFreeCameraState();
var freeCameraDeferredSaveTimer = 0;
// For the frame's own reckoning, which must not allocate.
var freeCameraEuler = new THREE.Euler(0, 0, 0, 'YXZ');
var freeCameraTargetVelocity = new THREE.Vector3();

function defaultFreeCameraState(): FreeCameraState {
  return {
    active: false,
    locked: false,
    position: new THREE.Vector3(0, 0, 6.6),
    yaw: 0,
    pitch: 0,
    roll: 0,
    fov: BASE_FOV,
    velocity: new THREE.Vector3(),
    keys: {},
    resetTween: null,
  };
}

/** A camera that was flying when the page closed comes back held at its place. */
function readFreeCameraState() {
  const state = defaultFreeCameraState();
  try {
    const stored = readStoredJson(FREE_CAMERA_STORE_KEY) ?? {};
    const { position } = stored;
    if (position) {
      state.position.set(
        layoutNumber(position.x, 0, -80, 80),
        layoutNumber(position.y, 0, -80, 80),
        layoutNumber(position.z || 6.6, 6.6, -80, 80),
      );
    }
    state.yaw = layoutNumber(stored.yaw, 0, -8 * Math.PI, 8 * Math.PI);
    state.pitch = layoutNumber(stored.pitch, 0, -FREE_CAMERA_MAX_PITCH, FREE_CAMERA_MAX_PITCH);
    state.roll = layoutNumber(stored.roll, 0, -Math.PI, Math.PI);
    state.fov = layoutNumber(stored.fov || BASE_FOV, BASE_FOV, FREE_CAMERA_MIN_FOV, FREE_CAMERA_MAX_FOV);
    state.locked = !!(stored.locked || stored.active);
  } catch {
    // Broken text counts as none.
  }
  return state;
}

/** Stores the pose at once. */
function saveFreeCameraState() {
  const { locked, active, position, yaw, pitch, roll, fov } = freeCamera;
  const { x, y, z } = position;
  const stored = { locked, active, position: { x, y, z }, yaw, pitch, roll, fov };
  savePreferenceText(FREE_CAMERA_STORE_KEY, JSON.stringify(stored));
}

/** At the end of the page. Every move has been stored; another tab's later pose stays. */
function flushFreeCameraState() {
  if (freeCameraDeferredSaveTimer || !isStoredElsewhere(FREE_CAMERA_STORE_KEY)) saveFreeCameraState();
}

function scheduleFreeCameraStateSave(delay = FREE_CAMERA_SAVE_GAP_MS) {
  if (freeCameraDeferredSaveTimer) return;
  freeCameraDeferredSaveTimer = window.setTimeout(() => {
    freeCameraDeferredSaveTimer = 0;
    saveFreeCameraState();
  }, delay);
}

/** Begins to fly from the present view, or holds the camera where it is. */
function toggleFreeCamera() {
  if (freeCamera.active) {
    stopFreeCameraFlight();
    saveFreeCameraState();
    showToast('自由镜头已固定');
    return;
  }
  captureFreeCameraFromCurrent();
  freeCamera.active = true;
  freeCamera.locked = true;
  freeCamera.resetTween = null;
  freeCamera.keys = {};
  freeCameraPointer.seen = false;
  renderer.domElement.focus({ preventScroll: true });
  saveFreeCameraState();
  updateFreeCameraHint();
  requestFreeCameraPointerLock();
  showToast('自由镜头: WASD 移动 · 鼠标转向 · K 回正');
}

/** From flying to held. */
function stopFreeCameraFlight() {
  freeCamera.active = false;
  freeCamera.locked = true;
  freeCamera.keys = {};
  freeCamera.velocity.set(0, 0, 0);
  releaseFreeCameraPointerLock();
  updateFreeCameraHint();
}

/** Takes over the pose that is on screen. */
function captureFreeCameraFromCurrent() {
  freeCamera.position.copy(camera.position);
  const { x, y, z } = freeCameraEuler.setFromQuaternion(camera.quaternion);
  freeCamera.pitch = x;
  freeCamera.yaw = y;
  freeCamera.roll = z;
  freeCamera.fov = clampFreeCameraFov(camera.fov);
}

/** Degrees. */
function clampFreeCameraFov(fov: number) {
  return clampRange(fov || BASE_FOV, FREE_CAMERA_MIN_FOV, FREE_CAMERA_MAX_FOV);
}

function updateFreeCameraHint() {
  document.getElementById('free-camera-hint')?.classList.toggle('show', freeCamera.active);
}

/** Flies back to the centred view; then the orbit has the camera again. */
function resetFreeCameraToDefault() {
  clearTimeout(freeCameraDeferredSaveTimer);
  freeCameraDeferredSaveTimer = 0;
  const { position, yaw, pitch, roll, fov } = freeCamera;
  freeCamera.resetTween = {
    start: performance.now(),
    duration: FREE_CAMERA_RESET_MS,
    from: { position: position.clone(), yaw, pitch, roll, fov },
    to: getDefaultFreeCameraResetPose(),
  };
  stopFreeCameraFlight();
  showToast('自由镜头正在平滑回正');
}

/** The centred view of the orbit, or the skull's own. */
function getDefaultFreeCameraResetPose(): FreeCameraPose {
  const position = new THREE.Vector3();
  const lookAt = new THREE.Vector3();
  if (fx.preset === SKULL_PRESET_INDEX) {
    setSkullCameraTargetVectors(position, lookAt, isPortraitShelfViewport(), isSkullShelfCompositionActive(), 0);
  } else {
    const phi = clampOrbitPhi(finiteOr(orbit.baselinePhi, 0.08));
    const radius = clampOrbitRadius(finiteOr(orbit.baselineRadius, 6.6));
    position.setFromSphericalCoords(radius, Math.PI / 2 - phi, finiteOr(orbit.baselineTheta, 0));
  }
  const view = new THREE.Matrix4().lookAt(position, lookAt, camera.up);
  const { x, y, z } = new THREE.Euler().setFromRotationMatrix(view, 'YXZ');
  return { position, yaw: y, pitch: x, roll: z, fov: BASE_FOV };
}

/** `dt` in seconds. */
function updateFreeCamera(dt: number) {
  if (freeCamera.resetTween) advanceFreeCameraReset();
  else if (freeCamera.active) flyFreeCamera(Math.max(0.001, dt || 1 / 60));
}

function advanceFreeCameraReset() {
  const { start, duration, from, to } = freeCamera.resetTween!;
  const t = easeOutCubic01((performance.now() - start) / Math.max(1, duration));
  if (t < 0.999) {
    freeCamera.position.lerpVectors(from.position, to.position, t);
    freeCamera.yaw = from.yaw + shortestAngleDelta(from.yaw, to.yaw) * t;
    freeCamera.pitch = from.pitch + (to.pitch - from.pitch) * t;
    freeCamera.roll = from.roll + shortestAngleDelta(from.roll, to.roll) * t;
    freeCamera.fov = from.fov + (to.fov - from.fov) * t;
    return;
  }
  freeCamera.position.copy(to.position);
  freeCamera.yaw = to.yaw;
  freeCamera.pitch = to.pitch;
  freeCamera.roll = to.roll;
  freeCamera.fov = to.fov;
  syncOrbitAfterFreeCameraReset(to);
  freeCamera.resetTween = null;
  freeCamera.locked = false;
  saveFreeCameraState();
  updateFreeCameraHint();
  showToast('自由镜头已回正');
}

/** The orbit goes on where the free camera ended. The skull preset brings its own view back instead. */
function syncOrbitAfterFreeCameraReset(pose?: FreeCameraPose) {
  settleCenteredView(0.08);
  orbit.focus.type = null;
  orbit.focus.lookAt.set(0, 0, 0);
  orbit.lookAt.set(0, 0, 0);
  orbit.recentering = false;
  orbit.recenterStartedAt = 0;
  if (fx.preset === SKULL_PRESET_INDEX || !pose) return;
  const { position } = pose;
  const radius = clampOrbitRadius(position.length() || orbit.baselineRadius || 6.6);
  const phi = Math.asin(clampRange(position.y / radius, -1, 1));
  setOrbitBaseline(Math.atan2(position.x, position.z), phi, radius, true);
}

function flyFreeCamera(dt: number) {
  const { keys, position, velocity } = freeCamera;
  const target = freeCameraTargetVelocity.set(
    keyAxis(keys.KeyD, keys.KeyA),
    keyAxis(keys.Space, keys.ControlLeft || keys.ControlRight),
    keyAxis(keys.KeyS, keys.KeyW),
  );
  const moving = target.lengthSq() > 0;
  if (moving) {
    const speed = keys.ShiftLeft || keys.ShiftRight ? FREE_CAMERA_FAST_SPEED : FREE_CAMERA_SPEED;
    target.setLength(speed).applyEuler(freeCameraEuler.set(freeCamera.pitch, freeCamera.yaw, 0));
  }
  velocity.lerp(target, Math.min(1, (moving ? 8.2 : 13.5) * dt));
  if (velocity.length() < 0.02) velocity.set(0, 0, 0);
  position.addScaledVector(velocity, dt);
  const roll = freeCamera.roll + keyAxis(keys.KeyQ, keys.KeyE) * 0.9 * dt;
  freeCamera.roll = clampRange(roll, -Math.PI, Math.PI);
  scheduleFreeCameraStateSave();
}

/** Opposite keys held together cancel out. */
function keyAxis(plus: boolean, minus: boolean) {
  return (plus ? 1 : 0) - (minus ? 1 : 0);
}

/** Whether the view is the free camera's: then the main camera stands there, shaken by the beat. */
function applyFreeCameraToCamera() {
  if (!freeCamera.active && !freeCamera.locked) return false;
  const shake = cameraShake();
  const { thetaKick, phiKick, rollKick, radiusKick } = beatCam;
  freeCameraEuler.set(
    freeCamera.pitch + phiKick * shake * 0.45,
    freeCamera.yaw + thetaKick * shake * 0.45,
    freeCamera.roll + rollKick * shake,
  );
  camera.position.copy(freeCamera.position);
  camera.quaternion.setFromEuler(freeCameraEuler);
  camera.translateZ(-radiusKick * shake * 0.52);
  punchCameraLens(clampFreeCameraFov(freeCamera.fov), 1.75);
  return true;
}
