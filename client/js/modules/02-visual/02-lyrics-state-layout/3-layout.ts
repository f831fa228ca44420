// Where the lyric group stands: directions to offset it along, its tilt, and the scale at which lyrics that are locked to
// the camera fit into the picture. All run in every frame and write to the values below: copy what must outlast a call.

/** Share of the user's scale that lyrics locked to the camera keep at most. */
const LYRIC_CAMERA_LOCK_MAX_SCALE = 0.8;

/** The view basis: where the camera looks, or where an object's front faces. */
var lyricCameraDir = new THREE.Vector3();
/** The view basis: to the right. */
var lyricCameraRight = new THREE.Vector3();
/** The view basis: upwards. */
var lyricCameraUp = new THREE.Vector3();
/** Where the lyric group is to stand in this frame. */
var lyricLayoutTarget = new THREE.Vector3();
var lyricCoverWorldPos = new THREE.Vector3();
var lyricCoverWorldQuat = new THREE.Quaternion();
var lyricTiltEuler = new THREE.Euler(0, 0, 0, 'YXZ');
var lyricTiltQuat = new THREE.Quaternion();
var lyricTargetQuat = new THREE.Quaternion();
var lyricBaseQuat = new THREE.Quaternion();

/** Sets the view basis from an object's rotation, else from the camera. */
function setStageLyricViewBasisFromCameraOrQuaternion(rotation?: THREE.Quaternion | null): void {
  const basis = rotation ?? camera?.quaternion ?? lyricBaseQuat;
  lyricCameraRight.set(1, 0, 0).applyQuaternion(basis).normalize();
  lyricCameraUp.set(0, 1, 0).applyQuaternion(basis).normalize();
  if (rotation || !camera) lyricCameraDir.set(0, 0, 1).applyQuaternion(basis).normalize();
  else camera.getWorldDirection(lyricCameraDir);
}

/** Moves the point along the view basis. */
function applyStageLyricLayoutOffset(target: THREE.Vector3, x = 0, y = 0, z = 0): THREE.Vector3 {
  return target
    .addScaledVector(lyricCameraRight, x)
    .addScaledVector(lyricCameraUp, y)
    .addScaledVector(lyricCameraDir, z);
}

/** The rotation tilted by degrees. */
function stageLyricTargetQuaternion(base?: THREE.Quaternion | null, tiltX = 0, tiltY = 0): THREE.Quaternion {
  lyricTiltEuler.set(THREE.MathUtils.degToRad(tiltX), THREE.MathUtils.degToRad(tiltY), 0);
  return lyricTargetQuat.copy(base ?? lyricBaseQuat).multiply(lyricTiltQuat.setFromEuler(lyricTiltEuler));
}

/** Size of the largest text on stage, in the group's units; that of a usual line while there is none. */
function getStageLyricLockBounds(): { w: number; h: number } {
  const bounds = { w: 0, h: 0 };
  includeInStageLyricLockBounds(bounds, stageLyrics.current);
  for (const mesh of stageLyrics.outgoing) includeInStageLyricLockBounds(bounds, mesh);
  bounds.w ||= 5.4;
  bounds.h ||= 0.78;
  return bounds;
}

function includeInStageLyricLockBounds(bounds: { w: number; h: number }, mesh: LyricMesh | null): void {
  const lyric = mesh?.userData.lyric;
  if (!mesh || !lyric) return;
  const larger = Math.max(mesh.scale.x, mesh.scale.y);
  const scale = Number.isFinite(larger) ? larger : 1;
  bounds.w = Math.max(bounds.w, scale * (lyric.textWorldW || lyric.worldW || LYRIC_BLOCK_WORLD_W));
  bounds.h = Math.max(bounds.h, scale * (lyric.textWorldH || lyric.worldH || 1));
}

/** The scale, 1 at most, at which the lyrics on stage stay inside the picture at that distance from the camera. */
function lyricCameraLockFit(layoutScale: number, layoutX: number, layoutY: number, distance: number): number {
  if (!camera?.isPerspectiveCamera) return 1;
  const skull = fx.preset === SKULL_PRESET_INDEX;
  const scale = Math.max(0.1, layoutScale || 1);
  const fov = THREE.MathUtils.degToRad(camera.fov || 45);
  const viewH = 2 * Math.tan(fov / 2) * Math.max(1.4, distance || 4.85);
  const viewW = viewH * (camera.aspect || innerWidth / Math.max(1, innerHeight) || 1.78);

  // What is off centre has less room.
  const offX = Math.abs(layoutX || 0);
  const offY = Math.abs(layoutY || 0);
  const safeW = skull
    ? Math.max(0.36 * viewW, 0.7 * viewW - 1.36 * offX)
    : Math.max(0.42 * viewW, 0.84 * viewW - 1.22 * offX);
  const safeH = skull
    ? Math.max(0.16 * viewH, 0.34 * viewH - 0.98 * offY)
    : Math.max(0.18 * viewH, 0.44 * viewH - 0.82 * offY);

  const { w, h } = getStageLyricLockBounds();
  const viewportFit = Math.min(1, safeW / Math.max(0.01, w * scale), safeH / Math.max(0.01, h * scale));
  const scaleCap = (skull ? 0.94 : LYRIC_CAMERA_LOCK_MAX_SCALE) / scale;
  return clampRange(Math.min(viewportFit, scaleCap), skull ? 0.36 : 0.42, 1);
}
