// The motion of one lyric mesh: it enters, floats, glitches and is sung, or it plays its exit. Age, glitch timers and the
// return after a drag follow the clock; every other easing moves a share of the way in each update.

/** What the rows of the mesh in turn are told. The motion below reads its jitter and blend here, too. */
var lyricRowOptions = {
  opacity: 0,
  readability: 0,
  contextIntro: 1,
  shownProgress: 0,
  contextDrift: 0,
  style: '',
  time: 0,
  seed: 0,
  jitterX: 0,
  jitterY: 0,
  glitchPulse: 0,
  targetLineIndex: undefined as number | undefined,
  targetVirtualIndex: undefined as number | undefined,
  rowGlow: 0,
  rowGlowBeat: 0,
  renderBase: 0,
  qualityRootPriority: 0,
  deltaTime: 0,
  previewMotionLock: false,
  motionBlend: 1,
  ease: 0,
  lineRoom: Infinity,
};
// How hard the beat shakes a glitching mesh, times its amount.
var lyricGlitchTurn = 0;
/**
 * A scratch colour. `tickLyricSparks` copies the hot colour into it before blending, so the shared
 * `lyricSunHotColor` stays as it is and no new colour is made in the update.
 */
var lyricSparkTint = new THREE.Color();

/** Whether the mesh stays: an outgoing one is finished with its exit. */
function tickMesh(mesh: LyricMesh | null, isCurrent: boolean): boolean {
  if (!mesh) return false;
  const { dt, motion, previewMotionLock } = stageLyricFrame;
  const state = mesh.userData;
  state.age += dt;
  const phase = visualEase(state.age / (isCurrent ? motion.enter : motion.exit));
  // Runs before anything below moves the mesh, so the pose it stores for a drag is the one last
  // shown. It also sets `motionBlend`, which the placement reads later in this update.
  blendLyricMeshMotion(mesh);

  const pending = isCurrent && state.lyric.trackPersistent && state.lyric.trackPendingPayload;
  // A new target for a persistent track waits here until its rows are ready. It's committed before
  // `tickCurrentLyricMesh` reads the target indices, so the rows get them in this same update.
  if (pending && stageLyricPersistentTargetRowsReady(mesh, pending.trackIndex)) {
    commitStageLyricPersistentPendingTarget(mesh);
  }
  if (isCurrent) skipFarLyricTrackLines(state.lyric);

  // One object serves the current and the outgoing meshes alike, so it holds the values of
  // whichever ticked last. What's set here is common to both; each path fills in the rest before
  // it calls `updateLyricRowLayers`.
  const rows = lyricRowOptions;
  rows.style = state.motionStyle || motion.style;
  rows.time = stageLyricFrame.time;
  rows.seed = state.floatSeed || 0;
  rows.renderBase = stageLyricFrame.renderBase;
  rows.deltaTime = dt;
  rows.previewMotionLock = previewMotionLock;
  // Rows are laid out inside the mesh and grow with it, so the room is converted to the mesh's own
  // units: a room of 10 at scale 1.25 leaves 8. The scale is the one from the previous update, as
  // the new one is set further down.
  rows.lineRoom = stageLyricFrame.lineRoom / mesh.scale.x;
  // Needs `rows.style` and `rows.time` set above, and must come before the placement, which adds
  // the jitter to the turn.
  tickLyricGlitch(state);
  // An outgoing mesh isn't sung any further: it keeps the progress it last showed.
  if (isCurrent) tickLyricProgress(state);
  rows.shownProgress = state.shownLyricProgress || 0;

  const follow = isCurrent ? 1 : 0.64;
  const { sparks } = state.lyric;
  sparks?.position.set(0.24 * follow * stageLyrics.glowFollowX, 0.22 * follow * stageLyrics.glowFollowY, 0.01);
  if (sparks) sparks.rotation.z = 0.22 * follow * stageLyrics.glowFollowRoll;

  if (!isCurrent) return tickOutgoingLyricMesh(mesh, phase);
  tickCurrentLyricMesh(mesh, phase);
  return true;
}

/** While the progress bar is dragged, the mesh keeps its pose; afterwards its motion returns within 0.32 s. */
function blendLyricMeshMotion(mesh: LyricMesh): void {
  const state = mesh.userData;
  let blend = 0;
  if (stageLyricFrame.previewMotionLock) {
    if (!state.progressPreviewMotionLocked) {
      state.progressPreviewMotionLocked = true;
      state.progressPreviewHoldX = mesh.position.x;
      state.progressPreviewHoldY = mesh.position.y;
      state.progressPreviewHoldZ = mesh.position.z;
      state.progressPreviewHoldScale = mesh.scale.x;
      state.progressPreviewHoldRotationZ = mesh.rotation.z;
    }
  } else {
    // The first update after a drag starts from 0, whatever blend was stored. At a `dt` of 0.016 s
    // the blend gains 0.05, so full motion is back after 20 updates. A mesh without a stored blend
    // moves fully at once.
    const from = state.progressPreviewMotionLocked ? 0 : state.progressPreviewMotionBlend;
    state.progressPreviewMotionLocked = false;
    blend = Number.isFinite(from) ? Math.min(1, from! + stageLyricFrame.dt / 0.32) : 1;
  }
  state.progressPreviewMotionBlend = lyricRowOptions.motionBlend = blend;
}

/**
 * Relies on `blendLyricMeshMotion` having stored the pose earlier in the same update; that's why
 * the values are taken as present.
 */
function holdLyricMeshPose(mesh: LyricMesh): void {
  const state = mesh.userData;
  mesh.position.set(state.progressPreviewHoldX!, state.progressPreviewHoldY!, state.progressPreviewHoldZ!);
  mesh.scale.setScalar(state.progressPreviewHoldScale!);
  mesh.rotation.z = state.progressPreviewHoldRotationZ!;
}

// ---- Glitch ----

/** Sets the rows' jitter and pulse. Bursts come by chance, and on the beat while they're bound to the camera. */
function tickLyricGlitch(state: LyricMeshState): void {
  const { time, dt, motion, previewMotionLock } = stageLyricFrame;
  const rows = lyricRowOptions;
  // Cleared first, since the values are shared: otherwise a mesh in another style would shake with
  // the jitter of the one before it.
  rows.jitterX = rows.jitterY = rows.glitchPulse = lyricGlitchTurn = 0;
  const glitches = rows.style === 'glitch';
  const amount = glitches && !previewMotionLock ? clampRange(motion.glitch, 0, 1.5) : 0;
  if (amount > 0) {
    const bound = motion.glitchCameraBind;
    const rate = clampRange(motion.glitchRate || 1, 0.45, 2.2);
    const jitter = clampRange(motion.glitchJitter, 0, 1.8);
    const slice = clampRange(motion.glitchSlice, 0, 1.4);
    const drive = bound ? lyricGlitchBeatDrive() : 0;
    // Weak beats are shut out and strong ones pass in full: a drive of 0.14 gives 0, 0.43 gives
    // 0.5, and 0.72 or more gives 1. Unbound glitches have no drive and an open gate.
    const gate = bound ? clamp01((drive - 0.14) / 0.58) : 1;

    // Written as a negation so that a missing, zero, NaN or infinite time counts as unscheduled.
    // At a rate of 1, the first burst then comes 0.09 to 0.41 s from now.
    if (!(state.glitchNextAt > 0 && state.glitchNextAt < Infinity)) {
      state.glitchNextAt = time + (0.09 + 0.34 * Math.random()) / (0.62 + 0.42 * rate);
    }
    // The gap of 0.055 s keeps one beat, which lasts over several updates, from firing in each of
    // them. The `min` below can only bring the next chance burst forward, not put it off.
    if (drive > 0.22 && time - state.glitchLastBeatAt > 0.055) {
      const burst = drive * gate * (0.52 + 0.18 * jitter + 0.58 * Math.random());
      burstLyricGlitch(state, burst, (0.014 + 0.06 * Math.random()) * (0.75 + 0.2 * jitter));
      state.glitchLastBeatAt = time;
      state.glitchNextAt = Math.min(state.glitchNextAt, time + 0.055 + 0.16 * Math.random());
    }
    if (time >= state.glitchNextAt) {
      // While bound, a turn that falls in a quiet moment passes without a burst, but the next one
      // is still scheduled below.
      if (!bound || drive > 0.3) {
        // The exponent below 1 favours the stronger bursts: a random 0.25 becomes about 0.49.
        const burst = 0.12 + Math.random() ** 0.52 * (bound ? 0.48 : 0.66);
        burstLyricGlitch(state, burst * gate, (0.01 + 0.076 * Math.random()) * (0.8 + 0.18 * jitter));
      }
      const wait = bound ? 0.14 + 0.55 * Math.random() : 0.075 + 0.52 * Math.random();
      state.glitchNextAt = time + wait / (0.58 + 0.46 * rate);
    }
    state.glitchHold = Math.max(0, state.glitchHold - dt);
    // Raised to `dt`, the decay is the same at any frame rate. In a second 22% of the burst would
    // remain during the hold and 1.8% after it; at 60 updates a second that's a factor of about
    // 0.975 or 0.935.
    state.glitchBurst *= (state.glitchHold > 0 ? 0.22 : 0.018) ** dt;

    // The drive counts without a burst, too, so a bound mesh trembles with the beat. With a burst
    // of 0.5, a drive of 0.6 (gate 0.79), and jitter and amount at 1, the pulse is about 0.52.
    const pulse = clampRange((state.glitchBurst * gate + drive * (0.16 + 0.045 * jitter)) * amount, 0, 1.95);
    rows.glitchPulse = pulse;
    lyricGlitchTurn = drive * amount;
    if (pulse > 0) {
      const seed = state.glitchSeed || state.floatSeed;
      const reach = 0.5 + 0.62 * jitter;
      // Each burst draws a new seed, so the wave jumps to another phase instead of running on
      // smoothly. The sideways reach is several times the vertical one.
      rows.jitterX = Math.sin(time * (61 + 26 * rate) + seed) * (0.011 + 0.023 * slice) * (0.65 + 0.55 * pulse) * reach;
      rows.jitterY =
        Math.cos(time * (37 + 15 * rate) + 1.7 * seed) * (0.003 + 0.005 * slice) * (0.55 + 0.45 * pulse) * reach;
    }
  }
  const shader = lyricShaderValues(state.lyric.textMat);
  // Written without a glitch as well, so the shader's pulse returns to 0 when the style changes or
  // a drag begins.
  if (shader?.uGlitchBurst) shader.uGlitchBurst.value = rows.glitchPulse;
  if (shader?.uGlitchSeed) shader.uGlitchSeed.value = state.glitchSeed || state.floatSeed || 0;
}

function lyricGlitchBeatDrive(): number {
  const { rollKick, thetaKick, radiusKick, punch } = beatCam;
  const kicks = 1.5 * Math.abs(rollKick) + 0.8 * Math.abs(thetaKick) + 1.25 * Math.abs(radiusKick) + 1.05 * punch;
  // The strongest source counts, not the sum, so one beat that shows in the pulse, the glow and
  // the camera isn't counted three times. A `beatPulse` of 0.5 gives 0.56, and with `cinemaShake`
  // at 1 the result is about 0.54.
  const strongest = Math.max(1.12 * beatPulse, 0.86 * stageLyrics.beatGlow, clampRange(kicks, 0, 1.35));
  return clampRange(strongest * (0.86 + 0.1 * clampRange(fx.cinemaShake, 0, 1.8)), 0, 1.55);
}

function burstLyricGlitch(state: LyricMeshState, burst: number, hold: number): void {
  // A weaker burst can't cut a stronger one short: the greater strength and the longer hold stay.
  // The seed changes in either case.
  state.glitchBurst = Math.max(state.glitchBurst, burst);
  state.glitchHold = Math.max(state.glitchHold, hold);
  state.glitchSeed = 997 * Math.random();
}

// ---- Song ----

/** Word timings are exact, so they show as they are; a sweep over the line is eased. */
function tickLyricProgress(state: LyricMeshState): void {
  const uProgress = lyricShaderValues(state.lyric.textMat)?.uProgress;
  if (!uProgress) return;
  const target = clamp01(state.targetLyricProgress || 0);
  const from = clamp01(uProgress.value || 0);
  let ease = 1;
  if (!state.nativeKaraokeProgress) {
    ease = stageLyricFrame.motion.progressEase;
    // A large jump, as after a seek, covers at least 52% of the way at once: from 0.1 to a target
    // of 0.9, the first update shows 0.516 or more.
    if (Math.abs(target - from) > 0.42) ease = Math.max(0.52, 1.55 * ease);
    if (state.age < 0.16) ease = Math.max(0.28, ease);
  }
  state.shownLyricProgress = uProgress.value = clamp01(from + (target - from) * ease);
}

// ---- The current mesh ----

function tickCurrentLyricMesh(mesh: LyricMesh, phase: number): void {
  const { motion, glowDrive, shelfDetailOpen, shelfProfile } = stageLyricFrame;
  const state = mesh.userData;
  const data = state.lyric;
  const rows = lyricRowOptions;
  const shader = lyricShaderValues(data.textMat);

  // Eases from the opacity remembered on the mesh; the shader's value serves only until there is
  // one.
  const from = Number.isFinite(data.globalOpacity) ? data.globalOpacity! : shader?.uOpacity?.value || 0;
  const fading = shelfDetailOpen && from > shelfProfile.opacity;
  const opacity = clamp01(from + (shelfProfile.opacity - from) * (fading ? shelfProfile.easeDown : 0.16));
  data.globalOpacity = opacity;
  if (shader?.uOpacity) shader.uOpacity.value = opacity;

  const solar = stageLyrics.highBloom * shelfProfile.bloom;
  const beat = fx.lyricGlowBeat ? stageLyrics.beatGlow : 0;
  const lit = 0.1 + 0.4 * solar + 0.24 * beat * shelfProfile.bloom + 0.08 * beatPulse;

  rows.opacity = opacity;
  rows.readability = shelfProfile.readability;
  // The lines around the current one come a moment later.
  rows.contextIntro = visualEase((state.age - 0.04) / 0.48);
  rows.contextDrift = motion.contextDrift + 0.03 * lyricMeshLineStep(data);
  rows.targetLineIndex = data.trackTargetLineIndex;
  rows.targetVirtualIndex = data.trackTargetVirtualIndex;
  rows.rowGlow = Math.min(1.05 * shelfProfile.glowCap, lit * glowDrive * (motion.glowLift || 1));
  rows.rowGlowBeat = beat;
  rows.qualityRootPriority = 0;
  rows.ease = rows.contextIntro < 0.98 ? 0.19 : 0.135;
  updateLyricRowLayers(data, rows);

  // With the shelf detail open, the bloom falls about twice as fast as it otherwise changes.
  if (shader?.uSolar) {
    const value: number = shader.uSolar.value;
    shader.uSolar.value = value + (solar - value) * (shelfDetailOpen && value > solar ? 0.26 : 0.12);
  }
  placeCurrentLyricMesh(mesh, phase);
  tickLyricSparks(state, solar);
}

function placeCurrentLyricMesh(mesh: LyricMesh, phase: number): void {
  const { time, floatAmp, previewMotionLock, skullMouth } = stageLyricFrame;
  if (previewMotionLock) {
    holdLyricMeshPose(mesh);
    return;
  }
  const state = mesh.userData;
  const { seed, style, jitterX, motionBlend: blend, shownProgress } = lyricRowOptions;
  const { position } = mesh;
  const breath = (0.05 * Math.sin(0.92 * time + seed) + 0.028 * Math.sin(0.41 * time + 0.7 * seed)) * floatAmp * blend;

  if (skullMouth) {
    const y = -0.07 + (0.018 * Math.sin(0.5 * time + seed) + 0.006 * Math.sin(1.12 * time + seed)) * blend;
    const z = 0.018 + 0.007 * Math.cos(0.46 * time + seed) * blend;
    // The first update in the mouth puts the mesh there directly; later ones ease towards the
    // spot. The flag is cleared below once the mesh is placed elsewhere, so the next entry jumps
    // again.
    if (!state.skullMouthMeshLocked) {
      state.skullMouthMeshLocked = true;
      position.set(0, y, z);
    }
    position.x -= 0.18 * position.x;
    position.y += 0.16 * (y - position.y);
    position.z += 0.18 * (z - position.z);
    const turn = 0.01 * Math.sin(0.3 * time + seed) + 0.2 * jitterX + 0.012 * lyricGlitchTurn;
    poseLyricMesh(mesh, 1.08 + 0.04 * phase + 0.12 * breath + 0.024 * bass + 0.014 * beatPulse, turn * blend);
    return;
  }

  state.skullMouthMeshLocked = false;
  // `floatAmp` is only a switch here; its size matters in `breath` alone.
  const float = floatAmp ? blend : 0;
  if (stageLyricUsesSingleLineSwap(mesh)) {
    const y = 0.18 + (0.055 * Math.sin(0.55 * time + seed) + 0.014 * Math.sin(1.35 * time + seed)) * float;
    const z = STAGE_LYRIC_REST_Z + 0.08 * Math.cos(0.48 * time + seed) * float;
    position.y += 0.075 * (y - position.y);
    position.z += 0.08 * (z - position.z);
  } else {
    const enter = state.enterDirection;
    // The mesh starts up to one line step off and closes in as the phase grows: with a direction
    // of 1, a step of 0.5 and a phase of 0.6, 0.2 is left. Singing lowers it by up to 0.026.
    const y =
      0.2 +
      enter * lyricMeshLineStep(state.lyric) * (1 - phase) -
      0.026 * shownProgress +
      (0.046 * Math.sin(0.55 * time + seed) + 0.012 * Math.sin(1.35 * time + seed)) * float;
    const z = STAGE_LYRIC_REST_Z - 0.045 * Math.abs(enter) * (1 - phase) + 0.07 * Math.cos(0.48 * time + seed) * float;
    position.y += (enter ? 0.115 : 0.08) * (y - position.y);
    position.z += 0.09 * (z - position.z);
  }
  const sway = style === 'smooth' ? 0.006 : style === 'float' ? 0.026 : 0.018;
  const turn = sway * Math.sin(0.34 * time + seed) + 0.18 * jitterX + 0.014 * lyricGlitchTurn;
  poseLyricMesh(mesh, 0.96 + 0.055 * phase + breath + 0.038 * bass + 0.014 * beatPulse, turn * blend);
}

/** Takes on the scale and the turn, or nears them while its motion returns after a drag. */
function poseLyricMesh(mesh: LyricMesh, scale: number, turn: number): void {
  // Without this, the scale and turn would leap from the held pose to the live one on release.
  // Otherwise they're taken directly, so the bass and the beat show without lag.
  const returning = lyricRowOptions.motionBlend < 1;
  mesh.scale.setScalar(returning ? mesh.scale.x + 0.06 * (scale - mesh.scale.x) : scale);
  mesh.rotation.z = returning ? mesh.rotation.z + 0.18 * (turn - mesh.rotation.z) : turn;
}

// ---- The sparks around the current line ----

function tickLyricSparks(state: LyricMeshState, solar: number): void {
  const { glowStrength, glowDrive, shelfDetailOpen } = stageLyricFrame;
  const data = state.lyric;
  const { sparks } = data;
  if (!sparks) return;
  const { beatGlow } = stageLyrics;
  const lively = fx.lyricGlowParticles && !shelfDetailOpen;

  const glow = (0.1 + 0.14 * solar + 0.1 * beatGlow) * Math.min(1.6, glowDrive);
  const target = lively && glowStrength > 0 ? Math.min(0.42, glow) : 0;
  const opacity = getLyricSparkOpacity(data);
  const ease = target > opacity ? 0.13 : shelfDetailOpen ? 0.22 : 0.075;
  setLyricSparkOpacity(data, opacity + (target - opacity) * ease);
  const size = getLyricSparkSize(data);
  const wantedSize = lively ? 0.05 + 0.016 * solar + 0.026 * beatGlow + 0.008 * bass : 0.035;
  setLyricSparkSize(data, size + 0.12 * (wantedSize - size));
  setLyricSparkColor(data, lyricSparkTint.copy(lyricSunHotColor).lerp(lyricSunColor, 0.22 + 0.18 * solar));

  // After the particles are switched off, the sparks stay visible until they have faded to 0.015.
  sparks.visible = fx.lyricGlowParticles || getLyricSparkOpacity(data) > 0.015;
  if (data.basePositions) driftLyricSparks(data);
}

function driftLyricSparks(data: LyricMeshData): void {
  const { time: t, dt } = stageLyricFrame;
  const { seed } = lyricRowOptions;
  const { sparks, basePositions: rest } = data;
  const glows = fx.lyricGlowParticles;
  const beat = glows ? stageLyrics.beatGlow : 0;
  const drift = glows ? 1 : 0.3;
  const reachX = (0.045 + 0.03 * bass + 0.052 * beat) * drift;
  const reachY = (0.042 + 0.026 * mid + 0.046 * beat) * drift;
  const reachZ = (0.036 + 0.028 * beat) * drift;

  sparks.rotation.z += ((glows ? 0.0009 : 0.00025) + 0.0007 * stageLyrics.beatGlow) * dt * 60;
  sparks.rotation.x = 0.012 * Math.sin(0.12 * t + seed);
  const attribute = sparks.geometry.attributes.position as THREE.BufferAttribute;
  const positions = attribute.array;
  for (let i = 0, at = 0; at < rest.length; i++, at += 3) {
    // The index shifts the phase of each spark, and the remainders below vary its speed, so they
    // don't sway in step. Offsets are added to the resting positions, not to the last ones, so the
    // sparks can't wander off.
    const s = 12.989 * i + seed;
    const dust = glows ? 0.62 + 0.38 * Math.sin(t * (0.32 + 0.025 * (i % 7)) + s) : 0.18;
    positions[at] =
      rest[at] + Math.sin(t * (0.18 + 0.025 * (i % 5)) + s) * reachX + 0.018 * Math.cos(0.11 * t + s) * dust;
    positions[at + 1] =
      rest[at + 1] + Math.cos(t * (0.16 + 0.024 * (i % 6)) + s) * reachY + 0.016 * Math.sin(0.13 * t + s) * dust;
    positions[at + 2] = rest[at + 2] + Math.sin(t * (0.24 + 0.035 * (i % 4)) + s) * reachZ;
  }
  // three.js uploads the changed array to the GPU only when this is set.
  attribute.needsUpdate = true;
}

// ---- A mesh that leaves ----

function tickOutgoingLyricMesh(mesh: LyricMesh, phase: number): boolean {
  const { dt, motion, previewMotionLock, glowStrength, shelfDetailOpen, shelfProfile } = stageLyricFrame;
  const state = mesh.userData;
  const data = state.lyric;
  const rows = lyricRowOptions;
  const shader = lyricShaderValues(data.textMat);
  // Starts at 0.72 of the shelf's share and falls to 0: halfway, with `outgoing` at 1, it's 0.36.
  const opacity = (1 - phase) * 0.72 * shelfProfile.outgoing;
  if (shader?.uOpacity) shader.uOpacity.value = opacity;

  rows.opacity = opacity;
  rows.readability = shelfDetailOpen ? shelfProfile.readability : 0.58;
  rows.contextIntro = 1;
  rows.contextDrift = 0.42 * motion.contextDrift;
  // The current mesh may have left its targets in the shared options; they mustn't steer the rows
  // of this one.
  rows.targetLineIndex = rows.targetVirtualIndex = undefined;
  rows.rowGlow = rows.rowGlowBeat = 0;
  rows.qualityRootPriority = 1000;
  rows.ease = 0.22;
  updateLyricRowLayers(data, rows);

  if (shader?.uSolar) shader.uSolar.value *= shelfDetailOpen ? 0.72 : 0.86;
  const sparkling = glowStrength > 0 && fx.lyricGlowParticles && !shelfDetailOpen;
  // The second term ignores the shelf: with `outgoing` at 1 the first gives 0.173 at the start and
  // the second 0.18, so dimmed text doesn't take the sparks down with it.
  setLyricSparkOpacity(data, sparkling ? Math.max(0.24 * opacity, 0.18 * (1 - phase)) * glowStrength : 0);
  setLyricSparkSize(data, 0.046 + 0.02 * (1 - phase));

  if (previewMotionLock) {
    holdLyricMeshPose(mesh);
    // Kept even when its exit time is over, so nothing vanishes during a drag. The age runs on, so
    // it may be finished in the first update after release.
    return true;
  }
  if (stageLyricUsesSingleLineSwap(mesh)) {
    mesh.position.z -= 0.26 * dt;
    mesh.position.y += 0.08 * dt;
  } else {
    // Taken once, in the first update that moves the exit. The target is measured from this start;
    // measured from the current position it would run ahead of the mesh.
    state.exitStartY ??= mesh.position.y;
    state.exitStartZ ??= mesh.position.z;
    const y = state.exitStartY + state.exitDirection * lyricMeshLineStep(data) * 1.02 * phase + 0.05 * phase;
    mesh.position.y += (motion.style === 'quick' ? 0.24 : 0.18) * (y - mesh.position.y);
    mesh.position.z += 0.16 * (state.exitStartZ - 0.24 * phase - mesh.position.z);
  }
  mesh.scale.setScalar(0.98 - 0.06 * phase);
  return phase < 1;
}
