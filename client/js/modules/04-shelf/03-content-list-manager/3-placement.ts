// Where the song list and its rows stand in each frame: before the camera, or bound to the cover where the camera keeps
// still. Beside the skull it stands lower and comes in more gently.

type ShelfDetailMode = 'camera' | 'cover' | 'skull';

// The pose that the list's places before the camera were chosen for.
const SHELF_DETAIL_BASE = { x: 1.28, y: 0.18, z: 1.36 };

// x: where the rows stand, how far distance and entering move them. `settle` is how far they spread from after a page
// has come. The rest are the pointer's pull and the tilt.
const SHELF_ROW_POSES = {
  normal: {
    x: -0.04,
    xStep: 0.014,
    xEntry: 0.38,
    settle: 0.12,
    settleStep: 0.012,
    settleZ: 0.08,
    zStep: 0.048,
    zEntry: 0.16,
    pullX: 0.026,
    pullY: 0.036,
    pullZ: 0.024,
    pushZ: 0.02,
    turnY: 0.1,
    turnYEntry: 0.052,
    turnYPull: 0.018,
    turnX: 0,
    turnXStep: 0.022,
    turnXPull: 0.014,
  },
  skull: {
    x: 0.22,
    xStep: 0.03,
    xEntry: 0.58,
    settle: 0.11,
    settleStep: 0.01,
    settleZ: 0.045,
    zStep: 0.046,
    zEntry: 0.1,
    pullX: 0.022,
    pullY: 0.024,
    pullZ: 0.014,
    pushZ: 0.01,
    turnY: -0.07,
    turnYEntry: 0.018,
    turnYPull: 0.01,
    turnX: 0.01,
    turnXStep: 0.01,
    turnXPull: 0.006,
  },
};

var shelfDetailAxis = new THREE.Vector3();

function shelfDetailMode(): ShelfDetailMode {
  if (shouldUseSkullSafeShelfCamera()) return 'skull';
  return shouldUseShelfDynamicCamera('shelf-detail') ? 'camera' : 'cover';
}

// ---- The whole list ----

/** Puts the list where it comes in from, and lets it come. */
function placeShelfDetailAtStart(group: THREE.Group): void {
  const pose = shelfLook.layout.detail;
  const mode = shelfDetailMode();
  const field = particles.rotation;
  if (mode === 'camera') placeDynamicDetailFromCamera(pose, 1, 0, 0);
  else if (mode === 'skull') group.position.set(pose.x + 0.1, pose.y - 0.02, pose.z - 0.05);
  else group.position.set(pose.x + 0.16, pose.y - 0.024, pose.z - 0.07);

  if (mode === 'cover') {
    group.rotation.set(0.72 * field.x + pose.rx, 0.82 * field.y + pose.ry + 0.018, 0.7 * field.z);
  } else {
    turnShelfDetail(group, pose.rx, pose.ry + (mode === 'skull' ? 0.014 : 0.018));
  }
  group.scale.setScalar(0.965 * pose.scale);
  tweenShelfListValue(group, 'detailIntro', pose.openDuration, 'power3.out');
}

/** Brings one of the group's animation values from 1 to 0. */
function tweenShelfListValue(group: THREE.Group, key: 'detailIntro' | 'rowSettle', duration: number, ease: string) {
  const values = group.userData;
  if (typeof gsap === 'undefined') {
    values[key] = 0;
    return;
  }
  if (key === 'detailIntro') gsap.killTweensOf(values);
  else stopValueTween(values, key);
  values[key] = 1;
  gsap.to(values, { [key]: 0, duration, ease });
}

/** Towards the viewer, then by its own tilt. */
function turnShelfDetail(group: THREE.Group, rx: number, ry: number): void {
  group.quaternion.copy(camera.quaternion);
  group.rotateX(rx);
  group.rotateY(ry);
}

function placeShelfDetail(group: THREE.Group): void {
  const pose = shelfLook.layout.detail;
  const { x: px, y: py } = pointerParallax;
  const intro: number = group.userData.detailIntro || 0;
  const entry = intro * pose.intro;
  const pull = pose.parallax;
  const mode = shelfDetailMode();
  const { position, rotation } = group;

  if (mode === 'camera') {
    placeDynamicDetailFromCamera(pose, intro, px, py);
    turnShelfDetail(group, pose.rx - 0.006 * py * pull, pose.ry + 0.012 * entry + 0.008 * px * pull);
  } else if (mode === 'skull') {
    position.set(
      pose.x + 0.1 * entry + 0.024 * px * pull,
      pose.y - 0.02 * entry + 0.026 * py * pull,
      pose.z - 0.05 * entry + (0.014 * py - 0.01 * px) * pull,
    );
    turnShelfDetail(group, pose.rx - 0.004 * py * pull, pose.ry + 0.004 * entry + 0.004 * px * pull);
  } else {
    const field = particles.rotation;
    position.set(
      pose.x + 0.18 * field.y + 0.16 * entry + 0.03 * px * pull,
      pose.y - 0.16 * field.x - 0.024 * entry + 0.026 * py * pull,
      pose.z + 0.03 * Math.abs(field.y) - 0.07 * entry + (0.016 * py - 0.01 * px) * pull,
    );
    rotation.x += (0.72 * field.x + pose.rx - 0.01 * py * pull - rotation.x) * 0.16;
    rotation.y += (0.82 * field.y + pose.ry + 0.018 * entry + 0.014 * px * pull - rotation.y) * 0.16;
    rotation.z += (0.7 * field.z - rotation.z) * 0.14;
  }
  const scale = mode === 'camera' ? Math.min(pose.scale, widestShelfDetail()) : pose.scale;
  group.scale.setScalar(scale * (1 - 0.035 * entry) * (mode === 'skull' ? 1 - 0.02 * entry : 1));
}

/** The scale at which the middle row, buttons and all, still fits a phone's width. */
function widestShelfDetail(): number {
  const { portrait, detail } = shelfLook.layout;
  if (!portrait) return Infinity;
  const viewWidth = 2 * Math.tan((camera.fov * Math.PI) / 360) * camera.aspect * 4.5;
  return (0.9 * viewWidth) / (SHELF_ROW_SIZE[0] * detail.rowScale);
}

/** Puts the list a fixed way ahead of the camera, a little right of the line of sight; it slides in from the right. */
function placeDynamicDetailFromCamera(pose: ShelfDetailPose, intro: number, px: number, py: number): boolean {
  const { group } = shelfList;
  if (!group) return false;
  const { portrait, narrow } = shelfLook.layout;
  const entry = intro * pose.intro;
  const pull = pose.parallax;
  const ahead =
    (portrait ? 5.04 : narrow ? 4.96 : 4.86) +
    clampRange(0.12 * (pose.z - SHELF_DETAIL_BASE.z), -0.2, 0.24) +
    0.12 * entry +
    (0.018 * py - 0.012 * px) * pull;
  const right =
    (portrait ? 0.02 : narrow ? 0.06 : 0.1) +
    clampRange(0.08 * (pose.x - SHELF_DETAIL_BASE.x), -0.24, 0.24) +
    entry * (portrait ? 0.34 : 0.46) +
    px * (portrait ? 0.045 : 0.055) * pull +
    // The tilt carries the rows to the left, where a phone would cut them off.
    (portrait ? widestShelfDetail() * (0.04 - 0.62 * Math.sin(pose.ry)) : 0);
  const up =
    (portrait ? -0.06 : -0.04) +
    clampRange(0.08 * (pose.y - SHELF_DETAIL_BASE.y), -0.16, 0.16) -
    entry * (portrait ? 0.05 : 0.04) +
    py * (portrait ? 0.042 : 0.045) * pull;

  const axis = shelfDetailAxis;
  const { quaternion } = camera;
  group.position
    .copy(camera.position)
    .addScaledVector(axis.set(0, 0, -1).applyQuaternion(quaternion), ahead)
    .addScaledVector(axis.set(1, 0, 0).applyQuaternion(quaternion), right)
    .addScaledVector(axis.set(0, 1, 0).applyQuaternion(quaternion), up);
  return true;
}

// ---- One row ----

function placeContentRow(row: ShelfContentRow): void {
  const { mesh, index, fxPulse } = row;
  const d = index - shelfList.centerSmooth;
  const a = Math.abs(d);
  // A row that has just got another song waits for its face.
  mesh.visible = a <= SHELF_VISIBLE_RADIUS + 0.5 && !!row.drawKey;
  if (a > SHELF_VISIBLE_RADIUS + 0.5) return;
  mesh.renderOrder = 240 + Math.round(14 * (6 - Math.min(a, 6)));

  const { rowDuration, rowStep, rowScale, intro, parallax } = shelfLook.layout.detail;
  const pose = shouldUseSkullSafeShelfCamera() ? SHELF_ROW_POSES.skull : SHELF_ROW_POSES.normal;
  const reveal = easedShelfStep((uniforms.uTime.value - shelfList.rowAnimAt - 0.04 * a) / rowDuration);
  const entry = (1 - reveal) * intro;
  const settle: number = shelfList.group!.userData.rowSettle || 0;
  const pull = Math.max(0, 1 - 0.12 * a) * parallax;
  const px = pointerParallax.x * pull;
  const py = pointerParallax.y * pull;

  mesh.position.set(
    pose.x +
      a * pose.xStep +
      entry * (pose.xEntry + a * pose.xStep) +
      settle * (pose.settle + a * pose.settleStep) +
      px * pose.pullX,
    -d * rowStep + entry * (d < 0 ? 0.1 : 0.3) + settle * (d < 0 ? -0.08 : 0.08) + py * pose.pullY,
    (a < 0.5 ? 0.62 : 0.58 - a * pose.zStep) -
      entry * pose.zEntry -
      settle * pose.settleZ +
      py * pose.pullZ -
      px * pose.pushZ,
  );
  mesh.scale.setScalar(
    (a < 0.5 ? 1 : Math.max(0.66, 0.94 - 0.07 * a)) *
      (0.9 + 0.1 * reveal) *
      (1 + 0.052 * fxPulse) *
      (1 - 0.025 * settle) *
      rowScale,
  );
  mesh.rotation.set(
    pose.turnX - d * pose.turnXStep - py * pose.turnXPull,
    pose.turnY + entry * pose.turnYEntry + px * pose.turnYPull,
    0,
  );
  const { opacity } = shelfLook.settings;
  const shown = (a < 0.5 ? 1 : Math.max(0.34, 1 - 0.12 * a)) * reveal + 0.14 * fxPulse;
  mesh.material.opacity = Math.min(1, shown) * (a < 0.5 ? Math.max(0.94, opacity) : opacity);

  if (row.lastCenter !== a < 0.5 || isShelfCoverFading(row)) {
    row.lastCenter = a < 0.5;
    row.stale = true;
  }
}
