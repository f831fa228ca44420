// Waves on the cover: each time the bass rises, two or three start somewhere on the plane. The field's vertex program
// reads them from `rippleTex`.

const BASS_THRESHOLD = 0.3;
const RIPPLE_COOLDOWN = 0.32;
const RIPPLE_LIFE = 2;

/** Where bursts may start: nine points of the plane. */
const regions = [-0.36, 0, 0.36].flatMap(y => [-0.36, 0, 0.36].map(x => ({ x: x * PLANE_SIZE, y: y * PLANE_SIZE })));

/** The slot that the next ripple overwrites. */
var rippleIdx = 0;
/** On the visual clock. */
var lastRippleAt = 0;
var lastBassRising = false;
var rippleActiveCount = 0;

/** Starts a wave, at a place in the field's own units. */
function triggerRipple(x: number, y: number, strength: number) {
  const ripple = ripples[rippleIdx];
  ripple.x = x;
  ripple.y = y;
  ripple.age = 0;
  ripple.str = strength;
  rippleIdx = (rippleIdx + 1) % RIPPLE_MAX;
}

/** Called in every frame with its step in seconds. */
function updateRipples(dt: number) {
  const hit = bass > BASS_THRESHOLD && !lastBassRising;
  lastBassRising = bass > 0.75 * BASS_THRESHOLD;
  if (!hit && !ripples.some(isRippleLive)) {
    uniforms.uRippleCount.value = 0;
    return;
  }
  if (hit && uniforms.uTime.value - lastRippleAt > RIPPLE_COOLDOWN) startRippleBurst();

  const wasActive = rippleActiveCount > 0;
  rippleActiveCount = 0;
  let end = 0;
  for (let i = 0; i < RIPPLE_MAX; i++) {
    const ripple = ripples[i];
    if (isRippleLive(ripple)) {
      ripple.age += dt;
      if (ripple.age > RIPPLE_LIFE) {
        ripple.str = 0;
        ripple.age = -10;
      } else {
        rippleActiveCount++;
        end = i + 1;
      }
    }
    rippleData[i * 4] = ripple.x;
    rippleData[i * 4 + 1] = ripple.y;
    rippleData[i * 4 + 2] = ripple.age;
    rippleData[i * 4 + 3] = ripple.str;
  }
  if (rippleActiveCount || wasActive || hit) rippleTex.needsUpdate = true;
  uniforms.uRippleCount.value = end;
}

function isRippleLive(ripple: Ripple) {
  return ripple.str > 0.005;
}

function startRippleBurst() {
  lastRippleAt = uniforms.uTime.value;
  const count = Math.random() < 0.5 ? 2 : 3;
  // The regions taken, one bit each.
  let taken = 0;
  for (let i = 0; i < count; i++) {
    let region = 0;
    for (let draw = 0; draw < 12; draw++) {
      region = Math.floor(Math.random() * regions.length);
      if (!(taken & (1 << region))) break;
    }
    taken |= 1 << region;
    const x = regions[region].x + (Math.random() - 0.5) * 0.7;
    const y = regions[region].y + (Math.random() - 0.5) * 0.7;
    triggerRipple(x, y, 0.65 + 1.4 * bass + 0.25 * Math.random());
  }
}
