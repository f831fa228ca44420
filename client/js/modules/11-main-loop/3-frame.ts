// One frame of the scene, the only place where it's advanced and drawn. Nothing in here allocates.

/** The splash hides the scene: it's drawn just often enough to be warm when the curtain rises. */
const SPLASH_RENDER_GAP_MS = 520;
/** The cover in the control bar beats in steps that the eye can't tell apart. */
const THUMB_PULSE_STEPS = 500;

/**
 * The time of the last frame that wasn't skipped, from which the next one measures its length.
 */
var prevTime = performance.now();
var splashWarmRenderLast = 0;
/** Where the stage that is being measured began. */
var frameStageStart = 0;

// Handed on in every frame, so made once.
var frameBands = { bass: 0, mid: 0, treble: 0, beat: 0, energy: 0 };
/**
 * Holds the same frameBands object as terrainFrame does at first, so one call of setFrameBands
 * reaches both.
 */
var workshopFrame = { scene, fx, time: 0, audio: frameBands };
var terrainFrame = {
  scene,
  fx,
  time: 0,
  screenHeight: 1,
  dpr: 1,
  visualRotation: null as THREE.Euler | null,
  visualRotationActive: false,
  audio: frameBands as object,
};

var thumbCover = document.getElementById('thumb-cover');
var thumbPulseStep = 0;
/**
 * Filled as steps come up, with the step as index, so each string is built once.
 */
var thumbPulseScales: string[] = [];

/** One turn of the main loop. */
function animate() {
  mainLoopFrameRequested = false;
  // Asked for before any work, so that the early returns below don't have to keep the loop going.
  scheduleNextMainLoopFrame();
  const now = performance.now();
  const elapsed = (now - prevTime) / 1000;
  if (mainLoopDeepBackgroundSleeping()) {
    // Moved on while asleep too, or the first frame after waking would measure the whole sleep.
    prevTime = now;
    tickDeepBackgroundFrame(now, Math.min(elapsed, 0.25));
    return;
  }
  // A skipped frame leaves `prevTime` alone: the next one covers its time.
  if (shouldSkipAdaptiveRenderFrame(now)) return;
  // After a stall of 0.4 s the scene moves on by 0.05 s rather than jumping.
  const dt = Math.min(elapsed, 0.05);
  prevTime = now;
  sampleRenderPerf(now, dt);
  if (!uniforms) return;
  uniforms.uTime.value += dt;

  frameStageStart = now;
  const { classList } = document.body;
  // While the splash is being revealed, full frames are drawn already, although it is still
  // active.
  if (classList.contains('splash-active') && !classList.contains('splash-revealing')) drawSplashFrame(now, dt);
  else drawFullFrame(now, dt);

  const cost = performance.now() - now;
  // Zero counts as unknown here: the target rate gives way to the display's, and that to 60.
  const load = sampleAdaptiveFrameCost(cost, renderPerfState.targetFps || renderPerfState.displayHz || 60);
  renderPerfState.adaptiveFrameCostMs = load.avgMs;
  renderPerfState.adaptivePressure = load.level;
  PerfProbe.mark('frame.total', cost);
}

/** Closes the stage that began where the last one ended. */
function markFrameStage(name: string) {
  const now = performance.now();
  PerfProbe.mark(name, now - frameStageStart);
  frameStageStart = now;
}

function drawSplashFrame(now: number, dt: number) {
  if (VorlaneSonicWorkshop) {
    // The smoothed levels go in directly, because neither stepMusicLevels nor updateBandOutputs
    // runs during the splash.
    setFrameBands(smoothBass, smoothMid, smoothTreb, smoothEnergy);
    updateWorkshopPreset(dt);
    if (VorlaneSonicWorkshop.isActive(fx)) showCoverLayers(false, false, false);
  }
  if (now - splashWarmRenderLast <= SPLASH_RENDER_GAP_MS) return;
  splashWarmRenderLast = now;
  // Restarted here so that the splash mark covers the drawing alone.
  frameStageStart = performance.now();
  renderer.render(scene, camera);
  markFrameStage('renderer.render.splash');
}

/**
 * Data runs from the audio levels through the uniforms and the camera to the layers, and the
 * drawing comes last. A gate that yields 0 skips its part for this frame, and the marks between
 * the stages rely on this order.
 */
function drawFullFrame(now: number, dt: number) {
  const gates = mainFrameGates;
  pointerParallax.x += (pointerTarget.x - pointerParallax.x) * 0.04;
  pointerParallax.y += (pointerTarget.y - pointerParallax.y) * 0.04;

  const audioStep = consumeFrameGate(gates.audio, now, dt, targetMainAudioFps(), false, 'audio-analysis');
  if (audioStep > 0) stepMusicLevels(audioStep);
  // Runs in frames without an audio step as well, so changed settings reach the bands at once.
  updateBandOutputs();
  setFrameBands(bass, mid, treble, audioEnergy);
  markFrameStage('audio.analysis');

  const skull = fx.preset === SKULL_PRESET_INDEX;
  const terrain = !!VorlaneSonicHalmerisk?.isActive(fx);
  const workshop = !!VorlaneSonicWorkshop?.isActive(fx);
  updateParticlePointerFrame();
  writeFrameUniforms(dt, skull ? 0.58 : terrain || workshop ? 0.82 : 1);
  updateBackgroundStarRiverState(dt, false);
  // A share per frame, whatever its length: after seven frames less than half of the burst is
  // left.
  uniforms.uBurstAmt.value *= 0.9;
  tickPresetTransition();
  updateRipples(dt);
  markFrameStage('visual.uniforms-preset');

  const shelfStep = consumeFrameGate(gates.shelf, now, dt, targetMainShelfFps(), false, 'shelf-manager');
  if (shelfStep > 0) shelfManager?.update(shelfStep);
  markFrameStage('visual.shelf-manager');

  const linesFps = targetMainLyricsParticleFps();
  const linesStep = consumeFrameGate(gates.lyricsParticles, now, dt, linesFps, false, 'lyrics-particles');
  if (linesStep > 0) tickLyricsParticles();
  markFrameStage('visual.lyrics-particles');

  const homeStep = consumeFrameGate(gates.homeAudio, now, dt, targetMainHomeAudioFps(), false, 'home-audio');
  if (homeStep > 0) updateHomeAudioVisual(homeStep);
  markFrameStage('visual.home-audio');

  updateCinema(dt);
  updateFreeCamera(dt);
  updateCamera();
  applySkullCameraPose(dt);
  makeRoomForConsole();
  markFrameStage('camera.update');

  tickGestureRotation(dt);
  // These two presets hide the cover unless the background river is on. The back cover doesn't
  // depend on this and stays visible.
  const riverMuted =
    (fx.preset === STAR_RIVER_PRESET_INDEX || fx.preset === SONIC_PRESET_INDEX) && !fx.backgroundStarRiver;
  const coverShown = !skull && !workshop && !riverMuted;
  showCoverLayers(coverShown, coverShown && fx.bloom && fx.bloomStrength > 0.01, !skull && !workshop);
  // Has to precede updateTerrainPreset, which hands on the rotation set here.
  turnCoverLayers();
  markFrameStage('visual.cover-layers');

  const skullFps = targetMainSkullParticleFps();
  const skullStep = consumeFrameGate(gates.skullParticles, now, dt, skullFps, false, 'skull-particles');
  if (skullStep > 0) updateSkullParticleLayer(skullStep);
  markFrameStage('visual.skull-particles');

  updateTerrainPreset(dt);
  markFrameStage('visual.sonic-halmerisk');
  updateWorkshopPreset(dt);
  markFrameStage('visual.sonic-workshop');

  const stageFps = targetMainLyricsParticleFps();
  // The same rate as the lyrics particles but a gate of its own, so neither uses up the other's
  // time.
  const stageStep = consumeFrameGate(gates.stageLyrics, now, dt, stageFps, false, 'stage-lyrics');
  if (stageStep > 0) updateStageLyrics3D(stageStep);
  markFrameStage('visual.stage-lyrics');

  const overlayFps = targetMainDesktopOverlayFps();
  const overlayStep = consumeFrameGate(gates.desktopOverlay, now, dt, overlayFps, false, 'desktop-overlay');
  if (overlayStep > 0) syncDesktopOverlayState();
  pulseThumbCover();
  markFrameStage('desktop.overlay-sync');

  renderer.render(scene, camera);
  markFrameStage('renderer.render');
}

/** Nothing on the home screen moves with the music. Tools that want to put a function of their own in this one's place. */
function updateHomeAudioVisual(_seconds: number) {}

/**
 * The beat is read from the shared pulse, so in a full frame this follows updateBandOutputs, which
 * may shrink it.
 */
function setFrameBands(bassLevel: number, midLevel: number, trebleLevel: number, energy: number) {
  frameBands.bass = bassLevel;
  frameBands.mid = midLevel;
  frameBands.treble = trebleLevel;
  frameBands.beat = beatPulse;
  frameBands.energy = energy;
}

/** `backdrop` is how bright the field stays behind the preset; a shelf in front of it dims it further. */
function writeFrameUniforms(dt: number, backdrop: number) {
  // A speed of 0 still turns at 0.05, and a value that isn't a finite number counts as 1.
  const speed = Number.isFinite(fx.speed) ? Math.max(0.05, fx.speed) : 1;
  // Kept within one turn, so the angle doesn't lose precision as it grows. In silence at speed 1 a
  // turn takes about 15.7 s.
  uniforms.uVinylSpin.value = (uniforms.uVinylSpin.value + dt * (0.4 + smoothBass * 0.09) * speed) % (2 * Math.PI);
  uniforms.uBass.value = bass;
  uniforms.uMid.value = mid;
  uniforms.uTreble.value = treble;
  uniforms.uBeat.value = beatPulse;
  uniforms.uEnergy.value = audioEnergy;
  uniforms.uMouseXY.value.set(mouseWorld.x, mouseWorld.y);
  uniforms.uMouseActive.value = mouseActive ? 1 : 0;

  const dim = uniforms.uParticleDim;
  const target = shouldDimWallpaperForShelf() ? 0.48 : backdrop;
  const ease = target < dim.value ? 0.18 : 0.1;
  // Dims faster than it brightens. The share grows with the frame's length, 0.54 for dimming over
  // 0.05 s, and is capped at 1 so that it can't overshoot.
  dim.value += (target - dim.value) * Math.min(1, ease * Math.max(1, dt * 60));
}

function showCoverLayers(cover: boolean, bloom: boolean, back: boolean) {
  particles.visible = cover;
  bloomParticles.visible = bloom;
  if (backCoverGroup) backCoverGroup.visible = back;
}

function turnCoverLayers() {
  const { rotation } = particles;
  // When the centre is locked the layers ease back to 0 instead of jumping there.
  const target = orbit.centerLocked ? null : gestureRotation;
  rotation.x += ((target?.x ?? 0) - rotation.x) * 0.055;
  rotation.y += ((target?.y ?? 0) - rotation.y) * 0.055;
  bloomParticles.rotation.copy(rotation);
  backCoverGroup?.rotation.copy(rotation);
}

function updateTerrainPreset(dt: number) {
  if (!VorlaneSonicHalmerisk) return;
  terrainFrame.fx = fx;
  terrainFrame.time = uniforms.uTime.value;
  // The window's height as the renderer knows it: asking the window could force a layout.
  terrainFrame.screenHeight = renderPowerState.height;
  terrainFrame.dpr = renderer.getPixelRatio();
  terrainFrame.visualRotation = particles.rotation;
  terrainFrame.visualRotationActive = orbit.rotating;
  // The monitor's richer frame if there is one, otherwise the plain bands. Chosen anew each time,
  // as the monitor can be switched while running.
  terrainFrame.audio = sonicMonitorFrame() ?? frameBands;
  VorlaneSonicHalmerisk.update(dt, terrainFrame);
}

function updateWorkshopPreset(dt: number) {
  if (!VorlaneSonicWorkshop) return;
  workshopFrame.fx = fx;
  workshopFrame.time = uniforms.uTime.value;
  VorlaneSonicWorkshop.update(dt, workshopFrame);
}

function pulseThumbCover() {
  // A bass of 0.5 gives step 20 and so scale(1.04). Without a current track the step is 0, which
  // brings the cover back to its normal size.
  const step = currentIdx < 0 ? 0 : Math.round(bass * 0.08 * THUMB_PULSE_STEPS);
  // The style is written when the step changes and otherwise left alone, which spares the browser
  // needless work.
  if (step === thumbPulseStep || !thumbCover) return;
  thumbPulseStep = step;
  thumbPulseScales[step] ??= `scale(${1 + step / THUMB_PULSE_STEPS})`;
  thumbCover.style.transform = thumbPulseScales[step];
}

// The event fires on hiding as well as on showing, hence the check.
document.addEventListener('visibilitychange', () => {
  if (!mainLoopDeepBackgroundSleeping()) wakeMainLoopFromBackground();
});
window.addEventListener('focus', wakeMainLoopFromBackground);
// Starts the loop after the state above is set up; from then on animate asks for its own next
// turn.
requestMainLoopAnimationFrame();
