// The skull in motion: it fades in, flares on beats, chews slowly with the bass, drifts and swells, and gives way to the
// side shelf. The camera leaves its orbit for a low place in front of it.

const SKULL_SHELF_POSITION = { x: -1.18, y: 0.32 };
const SKULL_SHELF_SCALE = 3.02;

/** 0..1, as the layer fades in and out. */
var skullParticleOpacity = 0;
/** 0..1, flares on a beat. */
var skullBeatFlash = 0;
var skullJawOpen = 0;
var skullAmpPulse = 0;
/** How far the camera has left the orbit, 0..1. */
var skullCameraBlend = 0;
/** How much farther away the wheel has put the camera, and where it's going. */
var skullWheelZoom = 0;
var skullWheelZoomTarget = 0;
/** From the skull alone (0) to the skull beside the side shelf (1). */
var skullShelfCameraMix = 0;

/** Where the lyrics hang, in the skull's own frame. */
var skullLyricMouthLocal = new THREE.Vector3(0.025, -0.72, 0.62);
// Scratch values of the stage lyrics, for hanging them there.
var skullLyricMouthTarget = new THREE.Vector3();
var skullLyricMouthForward = new THREE.Vector3();
var skullLyricMouthQuat = new THREE.Quaternion();

// The frame's own reckoning, which must not allocate.
var skullDrift = { x: 0, y: 0, z: 0 };
var skullCameraTargetPos = new THREE.Vector3();
var skullCameraTargetLook = new THREE.Vector3();
var skullCameraShelfPos = new THREE.Vector3();
var skullCameraShelfLook = new THREE.Vector3();
var skullCameraMixedLook = new THREE.Vector3();
var skullCameraCinemaRight = new THREE.Vector3();
var skullCameraCinemaUp = new THREE.Vector3();
var skullCameraCinemaForward = new THREE.Vector3();

/** Moves a value on by a step of `dt` seconds, at one rate while it rises and another while it falls. */
function easeSkullValue(value: number, target: number, dt: number, rise: number, fall = rise): number {
  return value + (target - value) * Math.min(1, dt * (target > value ? rise : fall));
}

/** One step of the layer, which loads it when the preset is first shown. */
function updateSkullParticleLayer(dt: number): void {
  const active = fx.preset === SKULL_PRESET_INDEX;
  if (active && !skullParticleAsset.data) {
    if (!skullParticleAsset.failed) loadSkullParticleAsset();
    return;
  }
  const skull = active ? createSkullParticleLayer() : skullParticleGroup;
  if (!skull) return;

  skullParticleOpacity = easeSkullValue(skullParticleOpacity, active ? 1 : 0, dt, 3.2, 2.4);
  skull.visible = active || skullParticleOpacity >= 0.006;
  if (!skull.visible) return;

  const { uOpacity, uSkullFlash, uJawOpen } = skull.material.uniforms;
  const time = uniforms.uTime.value;
  uOpacity.value = skullParticleOpacity * clampRange(0.78 + 0.18 * (fx.intensity || 0.85), 0.56, 1);

  const hit = clampRange(Math.max(0, beatPulse - 0.16) / 0.84, 0, 1.35);
  const flash = clamp01(1.08 * hit ** 1.34 + 0.18 * hit * Math.max(0, bass - 0.6));
  skullBeatFlash = easeSkullValue(skullBeatFlash, flash, dt, 24, 6.2);
  uSkullFlash.value = skullBeatFlash;

  const chew = 0.05 * (0.5 + 0.5 * Math.sin(0.5 * time));
  const jaw = clampRange(0.6 + chew + 0.06 * bass + 0.09 * skullBeatFlash, 0.52, 0.88);
  skullJawOpen = easeSkullValue(skullJawOpen, jaw, dt, 7.8, 3.4);
  uJawOpen.value = skullJawOpen;

  const swell = clampRange(0.006 * bass + 0.004 * mid + 0.07 * skullBeatFlash, 0, 0.09);
  skullAmpPulse = easeSkullValue(skullAmpPulse, swell, dt, 11, 4);
  placeSkull(skull, dt, time);
}

function placeSkull(skull: THREE.Points, dt: number, time: number): void {
  const besideShelf = isSkullShelfCompositionActive();
  const mix = clamp01(skullShelfCameraMix || (besideShelf ? 1 : 0));
  const drift = skullBreathOffset(time, besideShelf, skullDrift);
  const { position, rotation } = skull;
  const base = SKULL_MODEL_BASE_POSITION;
  position.x = easeSkullValue(position.x, SKULL_SHELF_POSITION.x * mix + drift.x, dt, 4.2);
  position.y = easeSkullValue(position.y, base.y + (SKULL_SHELF_POSITION.y - base.y) * mix + drift.y, dt, 4.8);
  position.z = easeSkullValue(position.z, base.z + drift.z, dt, 4.2);

  let scale = (SKULL_MODEL_SCALE + (SKULL_SHELF_SCALE - SKULL_MODEL_SCALE) * mix) * (1 + skullAmpPulse);
  scale *= clampRange(1 - 0.055 * skullWheelZoom, 0.92, 1.08);
  skull.scale.setScalar(easeSkullValue(skull.scale.x, scale, dt, 4.6));

  const turn = orbit.centerLocked ? null : gestureRotation;
  rotation.x = easeSkullValue(rotation.x, SKULL_MODEL_BASE_ROTATION_X + (turn?.x ?? 0), dt, 7.4);
  rotation.y = easeSkullValue(rotation.y, SKULL_MODEL_BASE_ROTATION_Y + (turn?.y ?? 0), dt, 7.4);
  rotation.z = easeSkullValue(rotation.z, 0, dt, 6);
}

/** The slow drift at a time of the visual clock. Frames hand in the record that it's written to. */
function skullBreathOffset(t: number, shelfComposition: boolean, drift = { x: 0, y: 0, z: 0 }) {
  const strength = shelfComposition ? 0.7 : 1;
  drift.x = strength * (0.028 * Math.sin(0.33 * t + 1.7) + 0.01 * Math.sin(0.61 * t + 0.4));
  drift.y = strength * (0.036 * Math.sin(0.38 * t + 0.2) + 0.012 * Math.sin(0.83 * t + 2.1));
  drift.z = strength * 0.026 * Math.sin(0.24 * t + 2.6);
  return drift;
}

/** Whether the skull shares the screen with the side shelf. */
function isSkullShelfCompositionActive(): boolean {
  if (fx.preset !== SKULL_PRESET_INDEX || shelfManager?.getMode() !== 'side') return false;
  return shelfPinnedOpen || shelfVisibility > 0.18 || shelfManager.hasOpenContent();
}

/** Writes the camera's place in front of the skull and the point it looks at. */
function setSkullCameraTargetVectors(
  pos: THREE.Vector3,
  look: THREE.Vector3,
  portrait: boolean,
  shelfComposition: boolean,
  zoom: number,
): void {
  const back = finiteOr(zoom, 0);
  if (shelfComposition) {
    pos.set(portrait ? -0.06 : 0, portrait ? -2.36 : -2.5, (portrait ? 4.88 : 4.96) + 0.78 * back);
    look.set(portrait ? -0.04 : 0, portrait ? -0.26 : -0.2, 0.03);
  } else {
    pos.set(0, portrait ? -2.38 : -2.52, (portrait ? 4.92 : 4.98) + back);
    look.set(0, portrait ? -0.28 : -0.2, 0.02);
  }
}

/** Takes the camera from its orbit to the skull and back. Runs right after the orbit has placed it. */
function applySkullCameraPose(dt: number): void {
  if (freeCamera.active || freeCamera.locked || freeCamera.resetTween) return;
  skullCameraBlend = easeSkullValue(skullCameraBlend, fx.preset === SKULL_PRESET_INDEX ? 1 : 0, dt, 4.8, 7.2);
  if (skullCameraBlend < 0.002) return;

  skullWheelZoom = easeSkullValue(skullWheelZoom, skullWheelZoomTarget, dt, 8);
  const portrait = isPortraitShelfViewport();
  const besideShelf = isSkullShelfCompositionActive();
  const mix = besideShelf ? 1 : 0;
  skullShelfCameraMix = easeSkullValue(skullShelfCameraMix, mix, dt, 4.6, 5.8);
  if (Math.abs(skullShelfCameraMix - mix) < 0.002) skullShelfCameraMix = mix;

  setSkullCameraTargetVectors(skullCameraTargetPos, skullCameraTargetLook, portrait, false, skullWheelZoom);
  setSkullCameraTargetVectors(skullCameraShelfPos, skullCameraShelfLook, portrait, true, skullWheelZoom);
  skullCameraTargetPos.lerp(skullCameraShelfPos, skullShelfCameraMix);
  skullCameraTargetLook.lerp(skullCameraShelfLook, skullShelfCameraMix);
  camera.position.lerp(skullCameraTargetPos, skullCameraBlend);
  camera.lookAt(skullCameraMixedLook.lerpVectors(orbit.lookAt, skullCameraTargetLook, skullCameraBlend));
  applySkullCameraCinemaMotion(portrait, besideShelf);
  camera.updateProjectionMatrix();
}

/** A gentle sway, and the beat camera's kicks. */
function applySkullCameraCinemaMotion(portrait: boolean, shelfComposition: boolean): void {
  const shake = cameraShake();
  if (!fx.cinema || shake <= 0.001) return;
  const beat = shake * (shelfComposition ? 0.52 : 1);
  const idle = beat * (orbit.rotating ? 0.24 : 1);
  const { thetaKick, phiKick, radiusKick, rollKick } = beatCam;
  const lateral = 0.03 * Math.sin(0.08 * cinemaT) * idle + 0.78 * thetaKick * beat;
  const vertical = 0.024 * Math.sin(0.06 * cinemaT + 1) * idle + 0.68 * phiKick * beat;
  const depth = 0.075 * Math.sin(0.04 * cinemaT + 2) * idle - 0.58 * radiusKick * beat;

  const { position, quaternion } = camera;
  skullCameraCinemaRight.set(1, 0, 0).applyQuaternion(quaternion);
  skullCameraCinemaUp.set(0, 1, 0).applyQuaternion(quaternion);
  skullCameraCinemaForward.set(0, 0, -1).applyQuaternion(quaternion);
  position.addScaledVector(skullCameraCinemaRight, lateral * (portrait ? 0.72 : 1));
  position.addScaledVector(skullCameraCinemaUp, vertical * (portrait ? 0.88 : 1));
  position.addScaledVector(skullCameraCinemaForward, depth);
  camera.lookAt(skullCameraMixedLook);
  camera.rotateZ(rollKick * beat * (shelfComposition ? 0.42 : 0.7));
}

/**
 * Brings the skull's own view back, at once or easing there. Unless told to keep them, the lyrics are hung in the mouth
 * anew.
 */
function resetSkullPresetView(immediate: boolean, opts: { smooth?: boolean; keepLyricLock?: boolean } = {}): void {
  if (fx.preset !== SKULL_PRESET_INDEX) return;
  skullWheelZoomTarget = 0;
  if (!opts.smooth) skullWheelZoom = 0;
  skullCameraBlend = 1;
  if (!opts.keepLyricLock && stageLyrics.group) {
    stageLyrics.group.userData.skullMouthLocked = false;
    requestStageLyricCameraSnap(10);
  }
  if (!immediate) return;
  // Within a whole second, everything arrives.
  applySkullCameraPose(1);
  updateSkullParticleLayer(1);
}
