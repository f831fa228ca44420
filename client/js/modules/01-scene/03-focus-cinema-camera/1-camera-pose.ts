// Moves the main camera in every frame: towards the user's view, the centred one or a focus zone's, adrift and
// shaken by the beat. Owns the focus zones, which turn it to the shelf or the queue while the user works there.

interface FocusView {
  /** theta, phi, radius, then the point looked at. */
  portrait: number[];
  landscape: number[];
  /** What `camPunch` is raised to. */
  punch?: number;
}

const FOCUS_ENTER_MS = 260;
const FOCUS_EXIT_MS = 120;
const RECENTER_MAX_MS = 1800;

const FOCUS_VIEWS: Record<FocusZone, FocusView> = {
  'shelf-side': {
    portrait: [0.24, -0.06, 5.28, 1.08, -0.18, 0.72],
    landscape: [0.42, -0.12, 4.2, 2.32, -0.1, 0.72],
    punch: 0.82,
  },
  'shelf-detail': {
    portrait: [0.16, -0.03, 5.9, 0.62, -0.08, 0.82],
    landscape: [0.34, -0.06, 4.86, 1.74, 0.02, 0.82],
    punch: 0.38,
  },
  'shelf-stage': { portrait: [0, -0.24, 4.8, 0, -1.86, 0.8], landscape: [0, -0.32, 3.8, 0, -1.7, 0.8] },
  queue: { portrait: [0.4, 0.05, 5.8, -1.2, 0, 0], landscape: [0.4, 0.05, 5.8, -1.2, 0, 0] },
};
/** The star river fills the whole window, so there the camera turns less. */
const WALLPAPER_FOCUS_VIEWS: Partial<Record<FocusZone, FocusView>> = {
  'shelf-side': {
    portrait: [0.18, 0, 5.74, 1.04, -0.08, 0.78],
    landscape: [0.24, 0.02, 5.32, 2.24, -0.08, 0.78],
    punch: 0.28,
  },
  'shelf-detail': {
    portrait: [0.16, -0.02, 5.88, 0.72, -0.36, 0.84],
    landscape: [0.26, 0.02, 5.18, 2.28, -0.32, 0.84],
    punch: 0.3,
  },
};

/** The zone last asked for, and the timers on which the focus is entered and left. */
var focusHover = {
  wantType: null as FocusZone | null,
  pendingTimer: null as number | null,
  exitTimer: null as number | null,
};

/** Where the camera eases to in this frame. */
var cameraTarget = { theta: 0, phi: 0, radius: 0, lookAt: new THREE.Vector3() };
var sonicLyricLookAt = new THREE.Vector3();

/** `dt` in seconds. The offsets are made afresh in each frame: a drift too slow to notice, and the beat's kicks. */
function updateCinema(dt: number) {
  cinemaT += dt;
  updateBeatCamera(dt);
  if (!fx.cinema) {
    orbit.cineTheta *= 0.95;
    orbit.cinePhi *= 0.95;
    orbit.cineRadius *= 0.95;
    return;
  }
  const shake = cameraShake();
  const dj = djMode.active;
  const beat = (orbit.focus.active ? (dj ? 0.66 : 0.55) : dj ? 1.12 : 1) * shake;
  const idle = (orbit.rotating ? 0.25 : 1) * (dj ? 0.72 : 1) * shake;
  orbit.cineTheta = Math.sin(0.08 * cinemaT) * 0.012 * idle + beatCam.thetaKick * beat;
  orbit.cinePhi = Math.sin(0.06 * cinemaT + 1) * 0.01 * idle + beatCam.phiKick * beat;
  orbit.cineRadius = Math.sin(0.04 * cinemaT + 2) * 0.08 * idle - beatCam.radiusKick * beat * (dj ? 1.22 : 1.18);
}

/** Places the camera for this frame: centre, user, beat and focus together. */
function updateCamera() {
  if (applyFreeCameraToCamera()) return;
  if (orbit.recentering) stepOrbitRecenter();
  aimCamera();
  easeOrbitToTarget();
  const { lookAt, theta, phi, radius } = orbit;
  camera.position.setFromSphericalCoords(radius, Math.PI / 2 - phi, theta).add(lookAt);
  camera.lookAt(lookAt);
  camera.rotateZ(beatCam.rollKick * cameraShake());
  punchCameraLens(BASE_FOV, djMode.active ? 2.62 : 2.35);
}

/** Brings the user's view back to the centred one, which the camera already heads for. */
function stepOrbitRecenter() {
  const dTheta = shortestAngleDelta(orbit.userTheta, orbit.baselineTheta);
  const dPhi = orbit.baselinePhi - orbit.userPhi;
  const dRadius = orbit.baselineRadius - orbit.userRadius;
  const distance = Math.hypot(dTheta, dPhi, dRadius / Math.max(1, orbit.baselineRadius));
  const ease = clampRange(0.05 + 0.08 * distance, 0.052, 0.135);
  orbit.userTheta += dTheta * ease;
  orbit.userPhi += dPhi * ease;
  orbit.userRadius += dRadius * ease;

  if (Math.abs(dTheta) >= 0.0012 || Math.abs(dPhi) >= 0.0012 || Math.abs(dRadius) >= 0.014) return;
  const settled =
    Math.abs(shortestAngleDelta(orbit.theta, orbit.baselineTheta + orbit.cineTheta)) < 0.0016 &&
    Math.abs(clampOrbitPhi(orbit.baselinePhi + orbit.cinePhi) - orbit.phi) < 0.0016 &&
    Math.abs(clampOrbitRadius(orbit.baselineRadius + orbit.cineRadius) - orbit.radius) < 0.018;
  // Beats can keep the camera from ever coming to rest.
  if (settled || performance.now() - orbit.recenterStartedAt > RECENTER_MAX_MS) settleOrbitRecenterTarget();
}

function settleOrbitRecenterTarget() {
  setOrbitBaseline(orbit.baselineTheta, orbit.baselinePhi, orbit.baselineRadius);
  orbit.recentering = false;
  orbit.recenterStartedAt = 0;
}

/** Sets `cameraTarget`. */
function aimCamera() {
  const { focus, centerLocked, cineTheta, cinePhi, cineRadius } = orbit;
  if (focus.active) {
    cameraTarget.theta = focus.theta;
    cameraTarget.phi = focus.phi;
    cameraTarget.radius = focus.radius;
    cameraTarget.lookAt.copy(focus.lookAt);
  } else {
    cameraTarget.theta = (centerLocked ? orbit.baselineTheta : orbit.userTheta) + cineTheta;
    cameraTarget.phi = clampOrbitPhi((centerLocked ? orbit.baselinePhi : orbit.userPhi) + cinePhi);
    cameraTarget.radius = clampOrbitRadius((centerLocked ? orbit.baselineRadius : orbit.userRadius) + cineRadius);
    cameraTarget.lookAt.set(0, 0, 0);
  }
}

function easeOrbitToTarget() {
  const { focus, lookAt } = orbit;
  const target = cameraTarget;
  const shelfView = isShelfZone(focus.type);
  let angleEase = focus.active ? 0.16 : 0.1;
  let radiusEase = focus.active ? 0.12 : 0.07;
  if (beatCam.punch > 0.01) {
    angleEase = Math.max(angleEase, 0.12 + 0.12 * beatCam.punch);
    radiusEase = Math.max(radiusEase, 0.09 + 0.12 * beatCam.punch);
  }
  if (!focus.active && !shelfView && readSonicLyricLookAtTarget(sonicLyricLookAt)) {
    target.lookAt.copy(sonicLyricLookAt);
    angleEase = Math.max(angleEase, 0.115);
    radiusEase = Math.max(radiusEase, 0.082);
  }
  if (shelfView && (focus.active || !focusHover.wantType)) {
    const speed = normalizedShelfNumber(focus.active ? 'shelfCameraEnterSpeed' : 'shelfCameraExitSpeed');
    angleEase = clampRange(angleEase * speed, 0.018, 0.42);
    radiusEase = clampRange(radiusEase * speed, 0.014, 0.36);
  }

  orbit.theta += (target.theta - orbit.theta) * angleEase;
  orbit.phi += (target.phi - orbit.phi) * angleEase;
  orbit.radius += (target.radius - orbit.radius) * radiusEase;
  lookAt.lerp(target.lookAt, angleEase);

  const backFromShelf =
    shelfView &&
    !focus.active &&
    Math.abs(shortestAngleDelta(orbit.theta, target.theta)) < 0.003 &&
    Math.abs(target.phi - orbit.phi) < 0.003 &&
    Math.abs(target.radius - orbit.radius) < 0.03 &&
    lookAt.distanceToSquared(target.lookAt) < 0.0009;
  if (backFromShelf) focus.type = null;
}

function isShelfZone(type: FocusZone | null) {
  return !!type && type !== 'queue';
}

/**
 * Asks for a zone, or for none. It's entered after a moment, or now with `immediate`, and always left after a moment.
 */
function setFocusZone(type: FocusZone | null, immediate = false) {
  const { focus } = orbit;
  if (type && !shouldUseShelfDynamicCamera(type)) {
    if (isShelfZone(focus.type)) focus.active = false;
    type = null;
  }
  if (type === focusHover.wantType) {
    if (type !== 'queue' || !immediate) return;
    clearFocusTimers();
    if (!focus.active || focus.type !== 'queue') activateFocusZone('queue');
    return;
  }
  clearFocusTimers();
  focusHover.wantType = type;
  if (!type) {
    const delay = focus.type === 'queue' ? PEEK_HIDE_DELAY : FOCUS_EXIT_MS;
    focusHover.exitTimer = window.setTimeout(() => {
      focusHover.exitTimer = null;
      focus.active = false;
    }, delay);
  } else if (immediate) {
    activateFocusZone(type);
  } else {
    focusHover.pendingTimer = window.setTimeout(() => {
      focusHover.pendingTimer = null;
      activateFocusZone(type);
    }, FOCUS_ENTER_MS);
  }
}

function clearFocusTimers() {
  clearTimeout(focusHover.pendingTimer ?? undefined);
  clearTimeout(focusHover.exitTimer ?? undefined);
  focusHover.pendingTimer = null;
  focusHover.exitTimer = null;
}

function activateFocusZone(type: FocusZone) {
  unlockCenteredView();
  orbit.focus.active = true;
  orbit.focus.type = type;
  const view = aimFocus();
  camPunch = Math.max(camPunch, view.punch ?? 0);
  if (view === WALLPAPER_FOCUS_VIEWS[type]) requestStageLyricCameraSnap(10);
}

/** Points the camera at the zone it's held by, as the window is shaped now. */
function aimFocus(): FocusView {
  const { focus } = orbit;
  const type = focus.type!;
  const view = (shouldUseWallpaperSafeShelfCamera() && WALLPAPER_FOCUS_VIEWS[type]) || FOCUS_VIEWS[type];
  const [theta, phi, radius, x, y, z] = isPortraitShelfViewport() ? view.portrait : view.landscape;
  focus.theta = theta;
  focus.phi = phi;
  focus.radius = radius;
  focus.lookAt.set(x, y, z);
  return view;
}

/** Glides back to the centred view and locks it. */
function recenterCamera() {
  settleCenteredView(0.32);
  orbit.recentering = true;
  orbit.recenterStartedAt = performance.now();
  showToast('视角回正');
}

/** Locks the view to the centred one and clears all that would pull it away; leaves `share` of the beat's impulse. */
function settleCenteredView(share: number) {
  orbit.centerLocked = true;
  orbit.focus.active = false;
  focusHover.wantType = null;
  clearFocusTimers();
  dampCameraImpulseForRecenter(share);
  clearCenteredViewOffsets();
  skullWheelZoomTarget = 0;
  if (shouldUseSkullSafeShelfCamera()) {
    resetSkullPresetView(false, { smooth: true, keepLyricLock: true });
  } else {
    skullWheelZoom = 0;
    if (fx.lyricCameraLock) requestStageLyricCameraSnap(14);
  }
}

/** The pointer may turn the view again. */
function unlockCenteredView() {
  orbit.centerLocked = false;
}

/** Takes away what the pointer and the hand do to the scene. */
function clearCenteredViewOffsets() {
  pointerTarget.x = pointerTarget.y = 0;
  pointerParallax.x = pointerParallax.y = 0;
  clearParticlePointer();
  particlePointerSpin.active = false;
  pinchState.active = false;
  resetParticleRotationTarget(false);
  uniforms.uHandXY.value.set(-999, -999);
  uniforms.uHandActive.value = 0;
  uniforms.uGestureGrip.value = 0;
}

/** Lyrics that are locked to the camera sit exactly before it for so many frames instead of gliding there. */
function requestStageLyricCameraSnap(frames?: number) {
  if (stageLyrics) stageLyrics.snapCameraLockFrames = Math.max(stageLyrics.snapCameraLockFrames, frames || 8);
}

/** The star river fills the view: the camera turns to the shelf only a little. */
function shouldUseWallpaperSafeShelfCamera() {
  return fx.preset === STAR_RIVER_PRESET_INDEX;
}

/** The skull has a camera of its own. */
function shouldUseSkullSafeShelfCamera() {
  return fx.preset === SKULL_PRESET_INDEX;
}

/** Lyrics that are locked to the camera don't glide after it in the star river. */
function shouldUseWallpaperLyricCameraLock() {
  return shouldUseWallpaperSafeShelfCamera() && fx.lyricCameraLock;
}

/** Cards in use need a quiet ground. */
function shouldDimWallpaperForShelf() {
  return shouldUseWallpaperSafeShelfCamera() && isSideShelf() && (shelfPinnedOpen || shelfManager.hasOpenContent());
}

/** An opened card needs the lyrics' place. */
function shouldOffsetLyricsForShelfDetail() {
  return isSideShelf() && shelfManager.hasOpenContent();
}

/** The side shelf can be seen: lyrics make room. */
function shouldAvoidStageLyricsForShelf() {
  return (
    isSideShelf() &&
    (shelfAlwaysVisible() ||
      shelfPinnedOpen ||
      shelfManager.hasOpenContent() ||
      shelfVisibility > 0.24 ||
      shelfHoverCue.value > 0.28)
  );
}

function isSideShelf() {
  return shelfManager?.getMode() === 'side';
}

// The first frame, and whatever loads before it, already finds the camera in its place.
updateCamera();
