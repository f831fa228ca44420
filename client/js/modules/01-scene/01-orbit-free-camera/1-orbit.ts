// The orbit: where the main camera circles around the cover, each preset's centred view, and the zoom punch that
// every camera shares. Angles are radians; theta 0 and phi 0 look from the front.

/** What the camera turns to: the side shelf, an opened card, the shelf as the scene's subject, or the queue. */
type FocusZone = 'shelf-side' | 'shelf-detail' | 'shelf-stage' | 'queue';

interface OrbitPose {
  theta: number;
  phi: number;
  radius: number;
}

/** Degrees. */
const BASE_FOV = 45;

const SONIC_ORBIT_BASELINE: OrbitPose = { theta: 0, phi: 0.18, radius: 8.4 };
const PRESET_ORBITS: OrbitPose[] = [
  { theta: 0, phi: 0.08, radius: 6.6 }, // cover
  { theta: 0, phi: 0.03, radius: 6.2 }, // tunnel
  { theta: 0, phi: 0.15, radius: 7 }, // planet
  { theta: 0, phi: 0.05, radius: 8 }, // void
  { theta: 0, phi: 0.04, radius: 6.5 }, // vinyl
  { theta: 0, phi: 0.08, radius: 6.6 }, // star river
  { theta: 0.18, phi: 0.1, radius: 7.4 }, // skull
  SONIC_ORBIT_BASELINE,
  { theta: 0, phi: 0.08, radius: 6.6 }, // workshop
];

/** The camera's place around the centre: what the user turned it to, what the beat adds, and the eased pose of both. */
var orbit = {
  /** Where the user wants the camera. */
  userTheta: 0,
  userPhi: 0.08,
  userRadius: 6.6,
  /** What drift and beat add to that in this frame. */
  cineTheta: 0,
  cinePhi: 0,
  cineRadius: 0,
  /** Where the camera is. */
  theta: 0,
  phi: 0.08,
  radius: 6.6,
  lookAt: new THREE.Vector3(),
  minPhi: -0.45 * Math.PI,
  maxPhi: 0.45 * Math.PI,
  minRadius: 2.4,
  maxRadius: 14,
  /** The centred view. While locked to it, the camera returns there and the field keeps still. */
  baselineTheta: 0,
  baselinePhi: 0.08,
  baselineRadius: 6.6,
  centerLocked: false,
  recentering: false,
  recenterStartedAt: 0,
  /** A drag on the canvas, and its last point in client pixels. */
  rotating: false,
  last: { x: 0, y: 0 },
  /** The view of a focus zone. A shelf zone's type stays until the camera has come back from it. */
  focus: {
    active: false,
    type: null as FocusZone | null,
    theta: 0,
    phi: 0.08,
    radius: 6.6,
    lookAt: new THREE.Vector3(),
  },
};

/** Narrows the view for a moment: raised by whatever strikes, taken down by each frame. */
var camPunch = 0;
/** Seconds of drift. */
var cinemaT = 0;

function defaultOrbitStateForPreset(preset: number): Readonly<OrbitPose> {
  return PRESET_ORBITS[preset] ?? PRESET_ORBITS[0];
}

/**
 * Makes a preset's view the centred one and sends the camera there, at once with `syncCurrent`. The star river keeps
 * the view it's entered with.
 */
function applyPresetOrbitBaseline(preset: number, options: { syncCurrent?: boolean } = {}) {
  if (preset === STAR_RIVER_PRESET_INDEX) return false;
  const { theta, phi, radius } = defaultOrbitStateForPreset(preset);
  setOrbitBaseline(theta, phi, radius, options.syncCurrent);
  return true;
}

/** The present view becomes the centred one. */
function captureCurrentOrbitAsBaseline() {
  setOrbitBaseline(
    finiteOr(orbit.theta - orbit.cineTheta, orbit.userTheta),
    finiteOr(orbit.phi - orbit.cinePhi, orbit.userPhi),
    finiteOr(orbit.radius - orbit.cineRadius, orbit.userRadius),
  );
  orbit.centerLocked = true;
  orbit.recentering = false;
  orbit.recenterStartedAt = 0;
}

/** The view that recentering goes back to. `syncCurrent` jumps there. */
function setOrbitBaseline(theta: number, phi: number, radius: number, syncCurrent = false) {
  orbit.userTheta = orbit.baselineTheta = theta;
  orbit.userPhi = orbit.baselinePhi = clampOrbitPhi(phi);
  orbit.userRadius = orbit.baselineRadius = clampOrbitRadius(radius);
  if (!syncCurrent) return;
  orbit.theta = orbit.baselineTheta;
  orbit.phi = orbit.baselinePhi;
  orbit.radius = orbit.baselineRadius;
}

/** Leaves this share of all that shakes the camera, so that a centred view comes to rest. */
function dampCameraImpulseForRecenter(factor: number) {
  const share = clamp01(factor);
  orbit.cineTheta *= share;
  orbit.cinePhi *= share;
  orbit.cineRadius *= share;
  camPunch *= share;
  beatCam.thetaKick *= share;
  beatCam.phiKick *= share;
  beatCam.radiusKick *= share;
  beatCam.rollKick *= share;
  beatCam.punch *= share;
}

/** Radians above and below, short of the poles. */
function clampOrbitPhi(phi: number) {
  return clampRange(phi, orbit.minPhi, orbit.maxPhi);
}

/** Neither into the cover nor out of sight. */
function clampOrbitRadius(radius: number) {
  return clampRange(radius, orbit.minRadius, orbit.maxRadius);
}

/** The value, or the fallback for NaN and infinity. */
function finiteOr(value: number, fallback: number) {
  return Number.isFinite(value) ? value : fallback;
}

/** Radians from one angle to another, -π..π. */
function shortestAngleDelta(from: number, to: number) {
  return Math.atan2(Math.sin(to - from), Math.cos(to - from));
}

/** Quick at first; takes and gives 0..1. */
function easeOutCubic01(t: number) {
  return 1 - (1 - clamp01(t)) ** 3;
}

/** How strongly the music shakes the camera, 0..1.8. */
function cameraShake() {
  return clampRange(Number(fx.cinemaShake) || 0, 0, 1.8);
}

/**
 * Sets the main camera's lens for this frame: `fov` degrees, narrowed by up to `depth` for a full punch. Takes
 * `camPunch` down a step.
 */
function punchCameraLens(fov: number, depth: number) {
  const punch = Math.max(camPunch * 0.55, beatCam.punch * 0.54 + beatCam.radiusKick * 0.16) * cameraShake();
  const target = fov - punch * depth;
  camera.fov += (target - camera.fov) * (target < camera.fov ? 0.24 : 0.12);
  camera.updateProjectionMatrix();
  camPunch *= 0.86;
}

function sonicPresetCameraActive() {
  return fx.preset === SONIC_PRESET_INDEX;
}

/** In the sound terrain the camera looks after its lyrics: writes where they stand, within what it may look at. */
function readSonicLyricLookAtTarget(out: THREE.Vector3) {
  if (!sonicPresetCameraActive() || fx.lyricCameraLock || !fx.particleLyrics) return false;
  if (!stageLyrics?.group || !(stageLyrics.current || stageLyrics.outgoing.length)) return false;
  stageLyrics.group.getWorldPosition(out);
  if (!Number.isFinite(out.x + out.y + out.z)) return false;
  out.set(clampRange(out.x, -2.4, 2.4), clampRange(out.y - 0.18, -1.55, 1.25), clampRange(out.z + 0.1, -2.6, 1.55));
  return true;
}

applyPresetOrbitBaseline(fx.preset, { syncCurrent: true });
