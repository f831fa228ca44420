// How the user turns the particle field: a drag, by pointer or by hand, moves the angles that the field eases towards
// and leaves it spinning. Also the grip of a hand, which contracts the field.

const PARTICLE_POINTER_SPIN_X = 0.0032; // radians a pixel
const PARTICLE_POINTER_SPIN_Y = 0.0034;
const PARTICLE_SPIN_MAX = 6.2; // radians a second

/** The angles that the field eases towards, in radians. */
var gestureRotation = { x: 0, y: 0 };
/** Radians a second, and the share of them that's left after a sixtieth of a second. */
var particleSpin = { vx: 0, vy: 0, damping: 0.9 };
/** A pinch that drags the field: the palm's last place in the picture, and when. */
var pinchState = { active: false, lastX: 0, lastY: 0, lastT: 0 };
// `pulse` is what a closing fist adds for a moment.
var gestureGrip = { value: 0, target: 0, lastState: 'open' as 'open' | 'hover' | 'fist', pulse: 0 };

function clampParticleSpinVelocity(v: number) {
  return clampRange(finiteOr(v, 0), -PARTICLE_SPIN_MAX, PARTICLE_SPIN_MAX);
}

/** One step of a drag: pixels, and the seconds that they took. */
function applyParticleSpinDrag(dx: number, dy: number, dt: number) {
  const x = dy * PARTICLE_POINTER_SPIN_X;
  const y = dx * PARTICLE_POINTER_SPIN_Y;
  gestureRotation.x += x;
  gestureRotation.y += y;
  if (dt > 0) {
    particleSpin.vx = clampParticleSpinVelocity((x / dt) * 0.46);
    particleSpin.vy = clampParticleSpinVelocity((y / dt) * 0.46);
  }
}

/** The main loop calls this in every frame. */
function tickGestureRotation(dt: number) {
  const spin = particleSpin;
  if (Math.abs(spin.vx) > 0.0001 || Math.abs(spin.vy) > 0.0001) {
    gestureRotation.x += spin.vx * dt;
    gestureRotation.y += spin.vy * dt;
    rebaseParticleRotationIfNeeded();
  }
  const left = spin.damping ** (dt * 60);
  spin.vx = fadeOut(spin.vx, left, 0.01);
  spin.vy = fadeOut(spin.vy, left, 0.01);

  const grip = gestureGrip;
  const { uGestureGrip, uHandActive } = uniforms;
  grip.value = follow(grip.value, grip.target, 0.18, 0.1);
  grip.pulse *= 0.84 ** (dt * 60);
  uGestureGrip.value = clamp01(grip.value + grip.pulse * 0.16);
  // The tracker has fallen silent: its hand fades away.
  if (gestureActive && handLmSmooth && performance.now() - handLmLastSeen > 200) {
    uHandActive.value = fadeOut(uHandActive.value, 0.94, 0.02);
    grip.target *= 0.92;
  }
}

// The share that's left of a value, or 0 once it's too little to be seen.
function fadeOut(value: number, left: number, least: number) {
  return Math.abs(value * left) < least ? 0 : value * left;
}

// After many turns the angles lose their whole ones, and everything that eases towards them does so too.
function rebaseParticleRotationIfNeeded() {
  rebaseParticleRotationAxis('x');
  rebaseParticleRotationAxis('y');
}

function rebaseParticleRotationAxis(axis: 'x' | 'y') {
  if (Math.abs(gestureRotation[axis]) < 10 * Math.PI) return;
  const turns = Math.round(gestureRotation[axis] / (2 * Math.PI)) * 2 * Math.PI;
  gestureRotation[axis] -= turns;
  const followers: (THREE.Object3D | null | undefined)[] = [
    particles,
    bloomParticles,
    backCoverGroup,
    skullParticleGroup,
    stageLyrics?.group,
  ];
  for (const follower of followers) if (follower) follower.rotation[axis] -= turns;
}

/** Turns the field back to the front, at once with `syncVisual`. */
function resetParticleRotationTarget(syncVisual = false) {
  gestureRotation.x = gestureRotation.y = 0;
  particleSpin.vx = particleSpin.vy = 0;
  if (!syncVisual) return;
  for (const layer of [particles, bloomParticles, backCoverGroup]) layer?.rotation.set(0, 0, 0);
}
