// The mouse on the scene: the field bulges under the pointer and turns with a drag, the wheel and the double click go
// to the cameras, a click makes waves in the sound terrain.

/** A press that moves farther than this, in pixels, is a drag. */
const CLICK_THRESHOLD = 6;
const FREE_CAMERA_TURN_PER_PX = 0.00125;
const SONIC_TERRAIN_SIZE = 34;
/** Past this distance from the field's middle there's nothing to push. */
const FIELD_REACH = 8.5;

const UI_HIT_SELECTOR = `#search-area, #upload-panel, #top-right, #fullscreen-diy-zone, #fx-panel, #fx-fab,
  #fx-fab-hide-btn, #playlist-panel, #bottom-bar, #thumb-wrap, #empty-home, #visual-guide, #trial-banner,
  #source-fallback-notice, #toast, #ai-depth-chip, #beat-chip, #drop-overlay, .popover, .modal-mask`;

/** The pointer on the field, in the field's own units; far outside while it's elsewhere. */
var mouseWorld = new THREE.Vector3(-999, -999, 0);
/** The pointer is over the scene. */
var mouseActive = false;
/** The pointer's newest place in device coordinates, until the next frame takes it. */
var particlePointerFrame = { dirty: false, ndcX: 0, ndcY: 0 };
/** The last press on the scene. Who takes a click asks here whether it was a drag. */
var mouseDownAt = { x: 0, y: 0, t: 0, hadDrag: false };
/** Whether a drag turns the field, and when it last did. */
var particlePointerSpin = { active: false, lastT: 0 };

var particlePointerLocalHit = new THREE.Vector3();
var particlePointerRaycaster = new THREE.Raycaster();
var particlePointerNdc = new THREE.Vector2();
var particlePointerPlane = new THREE.Plane();
var particlePointerNormal = new THREE.Vector3();
var particlePointerOrigin = new THREE.Vector3();

/** Whether a pointer event belongs to the interface: the scene then leaves it alone. */
function isPointerOverUi(e?: { clientX: number; clientY: number } | null) {
  return !!e && !!document.elementFromPoint(e.clientX, e.clientY)?.closest(UI_HIT_SELECTOR);
}

/** Writes the field's point under a place on screen; false when the field is missed or seen edge-on. */
function particleLocalPointFromNdc(ndcX: number, ndcY: number, out: THREE.Vector3) {
  const { ray } = castCameraRay(ndcX, ndcY);
  const plane = particlePointerPlane;
  if (particles) {
    particles.updateWorldMatrix(true, false);
    const normal = particlePointerNormal.set(0, 0, 1).transformDirection(particles.matrixWorld);
    if (Math.abs(normal.dot(ray.direction)) < 0.16) return false;
    plane.setFromNormalAndCoplanarPoint(normal, particlePointerOrigin.setFromMatrixPosition(particles.matrixWorld));
    if (ray.intersectPlane(plane, out)) return withinFieldReach(particles.worldToLocal(out));
  }
  plane.normal.set(0, 0, 1);
  plane.constant = 0;
  return !!ray.intersectPlane(plane, out) && withinFieldReach(out);
}

function castCameraRay(ndcX: number, ndcY: number) {
  particlePointerRaycaster.setFromCamera(particlePointerNdc.set(ndcX, ndcY), camera);
  return particlePointerRaycaster;
}

/** False for what isn't a number, too. */
function withinFieldReach({ x, y }: THREE.Vector3) {
  return Math.abs(x) < FIELD_REACH && Math.abs(y) < FIELD_REACH;
}

/** From client px to the picture's -1..1. */
function pointerNdcX(clientX: number) {
  return (2 * clientX) / innerWidth - 1;
}

/** From client px to the picture's -1..1, upwards. */
function pointerNdcY(clientY: number) {
  return 1 - (2 * clientY) / innerHeight;
}

function queueParticlePointerFrame(clientX: number, clientY: number) {
  particlePointerFrame.ndcX = pointerTarget.x = pointerNdcX(clientX);
  particlePointerFrame.ndcY = pointerTarget.y = pointerNdcY(clientY);
  particlePointerFrame.dirty = true;
}

/** The main loop calls this once a frame, however often the pointer moved. */
function updateParticlePointerFrame() {
  const { dirty, ndcX, ndcY } = particlePointerFrame;
  if (!dirty) return;
  particlePointerFrame.dirty = false;
  if (particleLocalPointFromNdc(ndcX, ndcY, particlePointerLocalHit)) {
    mouseWorld.set(particlePointerLocalHit.x, particlePointerLocalHit.y, 0);
    mouseActive = true;
  } else {
    clearParticlePointer();
  }
}

/** The field forgets the pointer. */
function clearParticlePointer() {
  particlePointerFrame.dirty = false;
  mouseWorld.set(-999, -999, 0);
  mouseActive = false;
}

function beginParticlePointerDrag(e: MouseEvent) {
  if (e.button === 2 || isPointerOverUi(e)) return;
  const { clientX: x, clientY: y } = e;
  const now = performance.now();
  markRenderInteraction('canvas-drag', 1200);
  idleGuidePointerDown(e);
  orbit.rotating = true;
  orbit.last.x = x;
  orbit.last.y = y;
  particlePointerSpin = { active: true, lastT: now };
  // A step without movement holds a field that still spins.
  applyParticleSpinDrag(0, 0, 1 / 60);
  mouseDownAt = { x, y, t: now, hadDrag: false };
}

function dragParticleField({ clientX: x, clientY: y }: MouseEvent) {
  markRenderInteraction('canvas-drag', 900);
  unlockCenteredView();
  orbit.recentering = false;
  const spin = particlePointerSpin;
  if (spin.active) {
    const now = performance.now();
    const step = clampRange((now - spin.lastT) / 1000 || 1 / 60, 1 / 120, 0.08);
    applyParticleSpinDrag(x - orbit.last.x, y - orbit.last.y, step);
    spin.lastT = now;
  }
  orbit.last.x = x;
  orbit.last.y = y;
  if (Math.hypot(x - mouseDownAt.x, y - mouseDownAt.y) > CLICK_THRESHOLD) mouseDownAt.hadDrag = true;
}

function turnFreeCamera(e: MouseEvent) {
  markRenderInteraction('free-camera', 900);
  const held = freeCameraPointerLockActive();
  if (!held) requestFreeCameraPointerLock();
  let dx = e.movementX || 0;
  let dy = e.movementY || 0;
  const pointer = freeCameraPointer;
  if (!held && !dx && !dy && pointer.seen) {
    dx = e.clientX - pointer.x;
    dy = e.clientY - pointer.y;
  }
  pointer.seen = true;
  pointer.x = e.clientX;
  pointer.y = e.clientY;
  freeCamera.yaw -= dx * FREE_CAMERA_TURN_PER_PX;
  const pitch = freeCamera.pitch - dy * FREE_CAMERA_TURN_PER_PX;
  freeCamera.pitch = clampRange(pitch, -FREE_CAMERA_MAX_PITCH, FREE_CAMERA_MAX_PITCH);
}

/** A click makes a wave where it falls, the stronger the longer it was held. */
function rippleSonicTerrain(e: MouseEvent) {
  const heldSec = Math.max(0, performance.now() - mouseDownAt.t) / 1000;
  VorlaneSonicHalmerisk.pointerRipple(
    (e.clientX / Math.max(1, innerWidth) - 0.5) * SONIC_TERRAIN_SIZE,
    (0.5 - e.clientY / Math.max(1, innerHeight)) * SONIC_TERRAIN_SIZE,
    Math.min(0.25 + 2.6 * heldSec, 3),
  );
}

function bindScenePointerInput() {
  const canvas = renderer.domElement;

  canvas.addEventListener('mousedown', e => {
    if (freeCamera.active) {
      requestFreeCameraPointerLock();
      e.preventDefault();
    } else {
      beginParticlePointerDrag(e);
    }
  });

  // The skull also turns by whatever lies over the canvas and isn't interface.
  window.addEventListener(
    'mousedown',
    e => {
      const skull = fx.preset === SKULL_PRESET_INDEX;
      if (skull && !orbit.rotating && e.target !== canvas) beginParticlePointerDrag(e);
    },
    true,
  );

  window.addEventListener('mousemove', e => {
    updateControlsAutoHideFromPointer(e.clientX, e.clientY);
    idleGuidePointerMove(e);
    if (freeCamera.active) {
      turnFreeCamera(e);
    } else if (!orbit.rotating && isPointerOverUi(e)) {
      clearParticlePointer();
    } else {
      if (orbit.rotating) dragParticleField(e);
      queueParticlePointerFrame(e.clientX, e.clientY);
    }
  });

  window.addEventListener('mouseup', e => {
    idleGuidePointerUp();
    const clicked = orbit.rotating && !mouseDownAt.hadDrag;
    orbit.rotating = false;
    particlePointerSpin.active = false;
    if (clicked && VorlaneSonicHalmerisk?.isActive(fx) && !isPointerOverUi(e)) rippleSonicTerrain(e);
  });

  canvas.addEventListener('mouseleave', () => {
    idleGuidePointerLeave();
    clearParticlePointer();
  });

  canvas.addEventListener(
    'wheel',
    e => {
      if (isPointerOverUi(e)) return;
      e.preventDefault();
      markRenderInteraction('canvas-wheel', 900);
      if (freeCamera.active) {
        freeCamera.fov = clampFreeCameraFov(freeCamera.fov + 0.018 * e.deltaY);
        saveFreeCameraState();
      } else if (fx.preset === SKULL_PRESET_INDEX) {
        skullWheelZoomTarget = clampRange(skullWheelZoomTarget + 0.00155 * e.deltaY, -0.95, 1.28);
      } else {
        idleGuideWheel(e);
        unlockCenteredView();
        orbit.recentering = false;
        orbit.userRadius = clampOrbitRadius(orbit.userRadius + 0.005 * e.deltaY);
      }
    },
    { passive: false },
  );

  canvas.addEventListener('dblclick', e => {
    if (isPointerOverUi(e)) return;
    if (freeCamera.locked) {
      resetFreeCameraToDefault();
      resetSkullPresetView(false, { smooth: true, keepLyricLock: true });
      return;
    }
    const ray = castCameraRay(pointerNdcX(e.clientX), pointerNdcY(e.clientY));
    // The shelf takes the clicks on its cards.
    if (shelfManager && shelfManager.getMode() !== 'off' && shelfManager.raycastCards(ray)) return;
    recenterCamera();
  });
}

bindScenePointerInput();
