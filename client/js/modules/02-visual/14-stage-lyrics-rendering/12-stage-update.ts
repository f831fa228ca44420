// One update of the lyrics on stage: how much light the music puts on them, where their group stands, and then each
// mesh's own motion. Easings move a share of the way in every update, whatever its length.

/** What gives way while the shelf shows a playlist's content in front of the lyrics. */
interface ShelfDetailLyricProfile {
  opacity: number;
  readability: number;
  bloom: number;
  glowCap: number;
  /** Of a line that leaves. */
  outgoing: number;
  /** How fast the opacity falls. */
  easeDown: number;
}

/** What every mesh needs of the update in progress. */
interface StageLyricFrame {
  /** Of the visual clock, in seconds. */
  time: number;
  dt: number;
  motion: LyricMotionProfile;
  /** The progress bar is being dragged: poses freeze. */
  previewMotionLock: boolean;
  /** 0 while the lines don't float. */
  floatAmp: number;
  glowStrength: number;
  glowDrive: number;
  shelfDetailOpen: boolean;
  shelfProfile: ShelfDetailLyricProfile;
  renderBase: number;
  skullMouth: boolean;
  /** Width of the picture where the lyrics stand, in their group's units. */
  lineRoom: number;
}

const SHELF_CLOSED_LYRICS: ShelfDetailLyricProfile = {
  opacity: 0.96,
  readability: 0.86,
  bloom: 1,
  glowCap: 1,
  outgoing: 1,
  easeDown: 0.16,
};
const SHELF_DETAIL_LYRICS: ShelfDetailLyricProfile = {
  opacity: 0.38,
  readability: 0.26,
  bloom: 0.24,
  glowCap: 0.07,
  outgoing: 0.42,
  easeDown: 0.34,
};
const SHELF_DETAIL_SKULL_LYRICS: ShelfDetailLyricProfile = {
  opacity: 0.3,
  readability: 0.2,
  bloom: 0.2,
  glowCap: 0.05,
  outgoing: 0.34,
  easeDown: 0.34,
};
// In front of everything, or behind the open shelf.
const STAGE_LYRIC_RENDER_BASE = 260;
const STAGE_LYRIC_SHELF_RENDER_BASE = 24;
/** How far a line stands in front of the group's place. */
const STAGE_LYRIC_REST_Z = 1.48;

/** What all meshes need to know of the frame; filled once for all. */
var stageLyricFrame: StageLyricFrame = {
  time: 0,
  dt: 0,
  motion: lyricMotionProfile(),
  previewMotionLock: false,
  floatAmp: 0,
  glowStrength: 0,
  glowDrive: 0,
  shelfDetailOpen: false,
  shelfProfile: SHELF_CLOSED_LYRICS,
  renderBase: STAGE_LYRIC_RENDER_BASE,
  skullMouth: false,
  lineRoom: Infinity,
};
/** The user's layout with the scene's adjustments, along the directions that the group faces. Tilts in degrees. */
var stageLyricLayout = { scale: 1, x: 0, y: 0, z: 0, tiltX: 0, tiltY: 0 };

/** The stage's turn in a frame. */
function updateStageLyrics3D(dt: number): void {
  const { group, outgoing } = stageLyrics;
  if (!group || (!fx.particleLyrics && !stageLyrics.current && !outgoing.length)) return;
  resetLyricRenderUploadFrameBudget(true);
  beginStageLyricFrame(dt);
  updateStageLyricLight();
  updateLyricStarRiver(dt);

  group.renderOrder = stageLyricFrame.renderBase;
  // Between the home screen's cards, only scraps of the words could be seen.
  group.visible = !emptyHomeActive;
  updateStageLyricLayout();
  placeStageLyricGroup(group);
  stageLyricFrame.lineRoom = stageLyricLineRoom(group);

  tickMesh(stageLyrics.current, true);
  for (let i = outgoing.length - 1; i >= 0; i--) {
    if (tickMesh(outgoing[i], false)) continue;
    disposeLyricMesh(outgoing[i]);
    outgoing.splice(i, 1);
  }
  finalizeLyricQualitySelectionFrame();
}

/** Whether lines float up and down. */
function lyricVerticalFloatEnabled(): boolean {
  return fx.lyricVerticalFloat !== false;
}

function beginStageLyricFrame(dt: number): void {
  const frame = stageLyricFrame;
  const skull = fx.preset === SKULL_PRESET_INDEX;
  frame.time = uniforms.uTime.value;
  frame.dt = dt;
  frame.motion = lyricMotionProfile();
  frame.previewMotionLock = isProgressDragPreviewActive();
  frame.floatAmp = !frame.previewMotionLock && lyricVerticalFloatEnabled() ? frame.motion.floatAmp || 1 : 0;
  frame.glowStrength = lyricGlowStrengthValue();
  frame.glowDrive = clampRange(frame.glowStrength / 0.5, 0, 1.7);
  frame.shelfDetailOpen = !!shelfManager?.hasOpenContent();
  frame.shelfProfile = !frame.shelfDetailOpen
    ? SHELF_CLOSED_LYRICS
    : skull
      ? SHELF_DETAIL_SKULL_LYRICS
      : SHELF_DETAIL_LYRICS;
  frame.renderBase = frame.shelfDetailOpen ? STAGE_LYRIC_SHELF_RENDER_BASE : STAGE_LYRIC_RENDER_BASE;
  frame.skullMouth = skull && !!camera && !!skullParticleGroup?.visible;
}

// ---- Light ----

/** Sets the stage's `beatGlow`, `highBloom` and the offsets with which the glow follows the beat camera. */
function updateStageLyricLight(): void {
  const stage = stageLyrics;
  const { time, glowStrength, glowDrive } = stageLyricFrame;
  const skull = fx.preset === SKULL_PRESET_INDEX;
  const beatLit = fx.lyricGlowBeat && glowStrength > 0;

  const beat = beatLit ? Math.max(1.22 * beatPulse, 0.86 * beatCam.punch + 1.85 * beatCam.radiusKick) : 0;
  stage.beatGlow = easedLyricLight(stage.beatGlow, beat, 0.32, 0.1);

  let bloom = 0;
  if (glowStrength > 0) {
    const breath = 0.5 + 0.5 * Math.sin(1.05 * time);
    const music = Math.max(lyricSunEnergy, 0.1 * beatPulse);
    bloom = skull
      ? 0.035 +
        0.03 * breath +
        0.11 * music +
        1.45 * Math.max(0, stage.beatGlow) ** 1.26 +
        1.18 * Math.max(0, skullBeatFlash) ** 1.08
      : 0.18 + 0.16 * breath + 0.9 * music + 1.18 * stage.beatGlow + 0.035 * Math.sin(0.37 * time + 1.2);
  }
  bloom = clampRange(bloom * glowDrive, 0, 1.45);
  stage.highBloom = easedLyricLight(stage.highBloom, bloom, skull ? 0.22 : 0.075, skull ? 0.07 : 0.05);

  const drive = beatLit ? Math.min(1.35, stage.beatGlow) : 0;
  const { thetaKick, phiKick, radiusKick, rollKick } = beatCam;
  const x = drive * (34 * thetaKick + 8 * rollKick);
  const y = drive * (42 * phiKick - 0.48 * radiusKick);
  const roll = drive * (22 * rollKick + 10 * thetaKick);
  stage.glowFollowX = 0.92 * easedLyricLight(stage.glowFollowX, x, 0.26);
  stage.glowFollowY = 0.92 * easedLyricLight(stage.glowFollowY, y, 0.24);
  stage.glowFollowRoll = 0.9 * easedLyricLight(stage.glowFollowRoll, roll, 0.22);
}

/** One step toward the target. A value that has gone astray starts at 0 again. */
function easedLyricLight(value: number, target: number, rising: number, falling = rising): number {
  const from = Number.isFinite(value) ? value : 0;
  const next = from + (target - from) * (target > from ? rising : falling);
  return Number.isFinite(next) ? next : 0;
}

// ---- Layout ----

/** Sets `stageLyricLayout`: the user's choice, then what the phone, the shelf and the presets make of it. */
function updateStageLyricLayout(): void {
  const { skullMouth, shelfDetailOpen } = stageLyricFrame;
  const skull = fx.preset === SKULL_PRESET_INDEX;
  const avoidsShelf = shouldAvoidStageLyricsForShelf();

  stageLyricLayout.scale = clampRange(fx.lyricScale || 1, 0.35, 1.65);
  stageLyricLayout.x = stageLyricLayout.y = stageLyricLayout.z = 0;
  stageLyricLayout.tiltX = clampRange(fx.lyricTiltX || 0, -84, 84);
  stageLyricLayout.tiltY = clampRange(fx.lyricTiltY || 0, -84, 84);
  adjustStageLyricLayout(1, fx.lyricOffsetX || 0, fx.lyricOffsetY || 0, fx.lyricOffsetZ || 0);
  const phone = getVorlaneMobileLyricLayout();
  // Its offsets are from the middle of the screen. In the skull's mouth they would lift the words out of the picture.
  if (phone.active && skullMouth) adjustStageLyricLayout(phone.scale);
  else if (phone.active) adjustStageLyricLayout(phone.scale, phone.x, phone.y, phone.z);

  if (shouldUseWallpaperLyricCameraLock()) {
    if (shouldDimWallpaperForShelf()) adjustStageLyricLayout(0.6, -1.34, -0.04, 1.02);
    else adjustStageLyricLayout(0.84, 0, 0.08, 1.15);
  } else if (!skullMouth && avoidsShelf && fx.lyricCameraLock) {
    adjustStageLyricLayout(0.72, -1.36, 0.06, 0.72);
  } else if (!skullMouth && shouldOffsetLyricsForShelfDetail()) {
    if (skull) adjustStageLyricLayout(0.7, -1.58, 0.08, 0.84);
    else adjustStageLyricLayout(0.56, -1.78, 0.18, 0.84);
  }

  if (skullMouth) {
    if (shelfDetailOpen) adjustStageLyricLayout(0.52);
    else if (avoidsShelf) adjustStageLyricLayout(0.58, -0.36, 0.02, 0.18);
    else adjustStageLyricLayout(0.66);
  }
  if (fx.preset === SONIC_PRESET_INDEX && !fx.lyricCameraLock) adjustStageLyricLayout(1, 0, -0.34, 0.16);
}

/** The offsets stay where the user could have put them. */
function adjustStageLyricLayout(scale: number, x = 0, y = 0, z = 0): void {
  const layout = stageLyricLayout;
  layout.scale *= scale;
  layout.x = clampRange(layout.x + x, -4, 4);
  layout.y = clampRange(layout.y + y, -2.4, 2.7);
  layout.z = clampRange(layout.z + z, -3.2, 3.2);
}

/** Puts the group before the camera, into the skull's mouth, or in front of the cover. */
function placeStageLyricGroup(group: THREE.Group): void {
  const { scale, x, y, z, tiltX, tiltY } = stageLyricLayout;
  const { skullMouth } = stageLyricFrame;
  const wallpaperLock = shouldUseWallpaperLyricCameraLock();
  const wallpaperDim = wallpaperLock && shouldDimWallpaperForShelf();
  const baseDistance = wallpaperDim ? 5.58 : 4.85;
  const cameraLock = !!camera && (fx.lyricCameraLock || wallpaperLock || shouldVorlaneMobileLockLyrics());
  const skullEdgeGuard = fx.preset === SKULL_PRESET_INDEX && (orbit.centerLocked || orbit.recentering);

  // In a tall window, whole lines have less room.
  let fit = camera ? clampRange(1.2 * camera.aspect, 0.5, 1) : 1;
  // The shelf pushes the lyrics to the left edge.
  if (orbit.focus.active && orbit.focus.type === 'shelf-side') fit = Math.min(fit, 0.72);
  if (cameraLock || skullEdgeGuard || skullMouth) {
    fit = lyricCameraLockFit(scale, x, y, skullMouth ? Math.max(2.2, 4.4 + z) : baseDistance + z);
  }
  const fitNow = Number.isFinite(stageLyrics.lockFitScale) ? stageLyrics.lockFitScale : 1;
  stageLyrics.lockFitScale = fitNow + (fit - fitNow) * (fit < fitNow ? 0.18 : 0.1);
  group.scale.setScalar(scale * stageLyrics.lockFitScale);

  if (skullMouth) {
    placeStageLyricsInSkullMouth(group);
    return;
  }
  group.userData.skullMouthLocked = false;
  if (cameraLock) {
    const position = wallpaperDim ? 0.42 : wallpaperLock ? 0.34 : 0.24;
    const rotation = wallpaperDim ? 0.44 : wallpaperLock ? 0.36 : 0.22;
    placeStageLyricsBeforeCamera(group, baseDistance, position, rotation);
  } else {
    stageLyrics.snapCameraLockFrames = 0;
    // Without a cover, around the middle of the scene.
    lyricCoverWorldPos.set(0, 0, 0);
    lyricCoverWorldQuat.identity();
    particles?.getWorldPosition(lyricCoverWorldPos);
    particles?.getWorldQuaternion(lyricCoverWorldQuat);
    setStageLyricViewBasisFromCameraOrQuaternion(lyricCoverWorldQuat);
    group.position.copy(applyStageLyricLayoutOffset(lyricCoverWorldPos, x, y, z));
    group.quaternion.copy(stageLyricTargetQuaternion(lyricCoverWorldQuat, tiltX, tiltY));
  }
}

/** Long lines would run out of the picture, most of all on a phone. */
function stageLyricLineRoom(group: THREE.Group): number {
  if (!camera) return Infinity;
  lyricLayoutTarget.set(0, 0, stageLyricFrame.skullMouth ? 0 : STAGE_LYRIC_REST_Z);
  group.localToWorld(lyricLayoutTarget).sub(camera.position);
  setStageLyricViewBasisFromCameraOrQuaternion();
  const depth = Math.max(0.5, lyricLayoutTarget.dot(lyricCameraDir));
  const aside = Math.abs(lyricLayoutTarget.dot(lyricCameraRight));
  const seen = 2 * Math.tan(THREE.MathUtils.degToRad(camera.fov) / 2) * depth * camera.aspect;
  const width = seen * (1 - consoleRoom.eased);
  // In the mouth the next lines lean towards the camera, and look wider than the current one.
  const usable = stageLyricFrame.skullMouth ? 0.84 : 0.94;
  return (usable * Math.max(0.42 * width, width - 2 * aside)) / group.scale.x;
}

/** Eases after the camera, or jumps with it for the frames that a camera move has asked for. */
function placeStageLyricsBeforeCamera(
  group: THREE.Group,
  baseDistance: number,
  positionEase: number,
  rotationEase: number,
): void {
  const { x, y, z, tiltX, tiltY } = stageLyricLayout;
  setStageLyricViewBasisFromCameraOrQuaternion();
  lyricLayoutTarget.copy(camera.position).addScaledVector(lyricCameraDir, baseDistance);
  applyStageLyricLayoutOffset(lyricLayoutTarget, x, y, z);
  const rotation = stageLyricTargetQuaternion(camera.quaternion, tiltX, tiltY);
  if (stageLyrics.snapCameraLockFrames > 0) {
    stageLyrics.snapCameraLockFrames--;
    group.position.copy(lyricLayoutTarget);
    group.quaternion.copy(rotation);
  } else {
    group.position.lerp(lyricLayoutTarget, positionEase);
    group.quaternion.slerp(rotation, rotationEase);
  }
}

function placeStageLyricsInSkullMouth(group: THREE.Group): void {
  const { x, y, z, tiltX, tiltY } = stageLyricLayout;
  stageLyrics.snapCameraLockFrames = 0;
  const skull = skullParticleGroup!;
  skull.getWorldQuaternion(skullLyricMouthQuat);
  skullLyricMouthForward.set(0, 0, 1).applyQuaternion(skullLyricMouthQuat);
  skullLyricMouthTarget
    .copy(skullLyricMouthLocal)
    .applyMatrix4(skull.matrixWorld)
    .addScaledVector(skullLyricMouthForward, 0.02);
  setStageLyricViewBasisFromCameraOrQuaternion(skullLyricMouthQuat);
  applyStageLyricLayoutOffset(skullLyricMouthTarget, x, y, z);
  const rotation = stageLyricTargetQuaternion(skullLyricMouthQuat, tiltX, tiltY);
  if (!group.userData.skullMouthLocked) {
    group.userData.skullMouthLocked = true;
    group.position.copy(skullLyricMouthTarget);
    group.quaternion.copy(rotation);
  }
  group.position.lerp(skullLyricMouthTarget, 0.26);
  group.quaternion.slerp(rotation, 0.3);
}
