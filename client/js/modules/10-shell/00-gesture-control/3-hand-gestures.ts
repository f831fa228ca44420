// What a hand does to the particle field: an open palm pushes particles away, a pinch turns the field, a fist pulls it
// together. Landmarks come 21 a hand: 0 is the wrist, 4, 8, 12, 16 and 20 are the tips from thumb to little finger, and
// 5, 9, 13 and 17 the knuckles of the four fingers. x and y are shares of the camera's picture.

const PARTICLE_HAND_SPIN_X = 4.15; // radians for the picture's whole height
const PARTICLE_HAND_SPIN_Y = 4.3;
const HAND_SMOOTH_ALPHA = 0.35;
const HAND_FORGOTTEN_MS = 600;

type SmoothLandmark = Required<HandLandmark>;

/** The hand as the user sees it, mirrored, or null when none has been seen for a while. */
var handLmSmooth: SmoothLandmark[] | null = null;
/** Time of the last picture with a hand. */
var handLmLastSeen = 0;
var handFieldPoint = new THREE.Vector3();

/** Moves `handLmSmooth` towards the tracker's newest landmarks. */
function smoothLandmarks(lm: HandLandmark[]): SmoothLandmark[] {
  if (!handLmSmooth) return (handLmSmooth = lm.map(({ x, y, z }) => ({ x: 1 - x, y, z: z ?? 0 })));
  for (const [i, point] of handLmSmooth.entries()) {
    point.x += (1 - lm[i].x - point.x) * HAND_SMOOTH_ALPHA;
    point.y += (lm[i].y - point.y) * HAND_SMOOTH_ALPHA;
    point.z += ((lm[i].z ?? 0) - point.z) * HAND_SMOOTH_ALPHA;
  }
  return handLmSmooth;
}

function palmCenter(lm: HandLandmark[]) {
  const palm = { x: 0, y: 0 };
  for (const i of [0, 5, 9, 13, 17]) {
    palm.x += lm[i].x / 5;
    palm.y += lm[i].y / 5;
  }
  return palm;
}

function handDistance(a: { x: number; y: number }, b: { x: number; y: number }) {
  return Math.hypot(a.x - b.x, a.y - b.y);
}

/** 0 is a fist, 1 a flat hand. */
function handOpenness(lm: HandLandmark[], palm: { x: number; y: number }) {
  const span = Math.max(0.055, handDistance(lm[5], lm[17]));
  let reach = 0;
  for (const tip of [8, 12, 16, 20]) reach += handDistance(lm[tip], palm) / 4;
  return clamp01((reach / span - 0.62) / 0.78);
}

/** One picture with a hand. */
function processHandFrame(rawLm: HandLandmark[]) {
  handLmLastSeen = performance.now();
  const lm = smoothLandmarks(rawLm);
  const palm = palmCenter(lm);
  const openness = handOpenness(lm, palm);
  const grip = 1 - openness;
  gestureGrip.target = grip > 0.55 ? grip : 0;
  touchFieldWithHand(palm, openness);

  const isPinch = handDistance(lm[8], lm[4]) < 0.075 && openness > 0.28;
  const isFist = !isPinch && grip > 0.68;
  if (isPinch) dragFieldWithPinch(palm);
  else if (pinchState.active) {
    pinchState.active = false;
    showGestureHUD('松开', 0.4, '可继续触碰或捏合');
  } else if (isFist) {
    if (gestureGrip.lastState !== 'fist') {
      gestureGrip.pulse = 1;
      raiseUniform(uniforms.uBurstAmt, 0.26);
    }
    gestureGrip.lastState = 'fist';
    showGestureHUD('握拳收束', Math.max(0.55, grip), '粒子向中心收缩');
  } else {
    if (gestureGrip.lastState === 'fist' && openness > 0.58) raiseUniform(uniforms.uBurstAmt, 0.18);
    const isOpen = openness > 0.62;
    gestureGrip.lastState = isOpen ? 'open' : 'hover';
    showGestureHUD(isOpen ? '张开恢复' : '悬停', 0.3 + 0.34 * openness, '手掌推开粒子 / 捏合旋转 / 握拳收束');
  }
  drawHandSkeleton(lm, isPinch, openness, isFist);
}

function touchFieldWithHand(palm: { x: number; y: number }, openness: number) {
  const ndcX = 2 * palm.x - 1;
  const ndcY = 1 - 2 * palm.y;
  if (!particleLocalPointFromNdc(ndcX, ndcY, handFieldPoint)) {
    handFieldPoint.set(ndcX * PLANE_SIZE * 0.62, ndcY * PLANE_SIZE * 0.62, 0);
  }
  const { uHandXY, uHandActive } = uniforms;
  uHandXY.value.x += (handFieldPoint.x - uHandXY.value.x) * 0.48;
  uHandXY.value.y += (handFieldPoint.y - uHandXY.value.y) * 0.48;
  uHandActive.value += (0.44 + 0.56 * openness - uHandActive.value) * 0.26;
}

function dragFieldWithPinch(palm: { x: number; y: number }) {
  const now = performance.now();
  const isNew = !pinchState.active;
  unlockCenteredView();
  gestureGrip.target = Math.min(0.34, gestureGrip.target);
  if (isNew) {
    particleSpin.vx = particleSpin.vy = 0;
    showGestureHUD('捏合拖动', 1, '移动手掌 -> 旋转封面');
  } else {
    const step = clampRange((now - pinchState.lastT) / 1000 || 1 / 60, 1 / 120, 0.08);
    const x = (palm.y - pinchState.lastY) * PARTICLE_HAND_SPIN_X;
    const y = (palm.x - pinchState.lastX) * PARTICLE_HAND_SPIN_Y;
    gestureRotation.x += x;
    gestureRotation.y += y;
    particleSpin.vx = clampParticleSpinVelocity((x / step) * 0.48);
    particleSpin.vy = clampParticleSpinVelocity((y / step) * 0.48);
    showGestureHUD('拖动中', 1, '松手后保留惯性');
  }
  Object.assign(pinchState, { active: true, lastX: palm.x, lastY: palm.y, lastT: now });
}

/** One picture without a hand. */
function onHandLost() {
  pinchState.active = false;
  gestureGrip.target = 0;
  uniforms.uHandActive.value = fadeOut(uniforms.uHandActive.value, 0.9, 0.02);
  if (performance.now() - handLmLastSeen <= HAND_FORGOTTEN_MS) return;
  handLmSmooth = null;
  clearHandCanvas();
  showGestureHUD('待命', 0, '把手放进视野');
}
