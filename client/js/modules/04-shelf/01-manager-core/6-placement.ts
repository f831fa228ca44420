// Where the cards stand in each frame: an arc at the right edge, or a row low on the stage, both around the middle card.

const SHELF_SPARK_COUNT = 80;
/** What the window shows at the stage's cards, in scene units. */
const STAGE_WINDOW_HEIGHT = 2.8;

/**
 * Each point wanders around its own position on sine waves, by at most 1.5 sideways, 0.2 in height
 * and 0.4 in depth. aPhase shifts the waves, so the points neither move nor twinkle together. The
 * alpha swings between 0 and 0.8, and the point size ignores the distance to the camera.
 */
const SHELF_SPARK_VERTEX_SHADER = `
precision highp float;

attribute float aPhase;
attribute vec3 aColor;

uniform float uTime, uPixel;

varying vec3 vColor;
varying float vAlpha;

void main() {
  vec3 p = position;
  p.x += 1.5 * sin(0.4 * uTime + 6.0 * aPhase);
  p.y += 0.2 * sin(0.6 * uTime + 4.0 * aPhase);
  p.z += 0.4 * cos(0.5 * uTime + 5.0 * aPhase);
  vColor = aColor;
  vAlpha = 0.4 + 0.4 * sin(1.5 * uTime + 7.0 * aPhase);
  gl_Position = projectionMatrix * modelViewMatrix * vec4(p, 1.0);
  gl_PointSize = 4.0 * uPixel;
}
`;

const SHELF_SPARK_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uDotTex;

varying vec3 vColor;
varying float vAlpha;

void main() {
  float spot = texture2D(uDotTex, gl_PointCoord).a;
  if (spot < 0.02) discard;
  gl_FragColor = vec4(vColor, spot * vAlpha);
}
`;

/** What all cards of one frame have in common. */
var shelfFrame = {
  time: 0,
  px: 0,
  py: 0,
  listOpen: false,
  /** Always there, but neither pinned nor in use: it keeps to the background. */
  passive: false,
  /** How strongly the cards breathe. */
  breath: 0,
  /** Whether the pointer's card may lift. */
  lifts: false,
  wallpaper: false,
  skull: false,
};

/**
 * Smooth ramp with a flat start and end: 0.25 gives 0.0625 * 2.5 = 0.156, and 0.5 gives 0.5.
 * Callers pass elapsed time over duration, which is negative before a card's turn and grows past 1
 * afterwards, so the clamp holds the card at either end.
 */
function easedShelfStep(value: number): number {
  const r = clamp01(value);
  return r * r * (3 - 2 * r);
}

/**
 * Takes one snapshot by which the group and the cards are placed. It has to run after
 * easeShelfVisibility, since breath copies shelfVisibility, and before anything is placed.
 */
function readShelfFrame(): void {
  const frame = shelfFrame;
  const alwaysVisible = shelfAlwaysVisible();
  frame.time = uniforms.uTime.value;
  frame.px = pointerParallax.x;
  frame.py = pointerParallax.y;
  frame.listOpen = !!shelfRack.contentList?.isOpen();
  frame.passive = alwaysVisible && !shelfPinnedOpen && !frame.listOpen;
  frame.breath = shelfPinnedOpen || frame.listOpen || shelfLook.still ? 0 : shelfVisibility;
  frame.lifts = shelfRack.selectedIdx >= 0 && !frame.listOpen && !document.body.classList.contains('cursor-hidden');
  frame.wallpaper = shouldUseWallpaperSafeShelfCamera();
  frame.skull = shouldUseSkullSafeShelfCamera();
}

// ---- The whole shelf ----

function shelfVisibilityTarget(cue: number): number {
  // The order of the tests decides. The splash hides everything, an open list keeps even a side
  // shelf without items in view, and a pin outranks the guard during a playback switch, which in
  // turn outranks the always-visible setting.
  const { mode, items, contentList } = shelfRack;
  const listOpen = !!contentList?.isOpen();
  if (document.body.classList.contains('splash-active')) return 0;
  if (mode === 'stage') return items.length ? 1 : 0;
  if (!items.length && !listOpen) return 0;
  if (listOpen || shelfPinnedOpen) return 1;
  if (shelfPlaybackSwitchGuardActive()) return 0;
  if (shelfAlwaysVisible()) return 1;
  // A hover cue alone stays below full strength: 0.1 gives 0.088 and is lifted to 0.16, so that
  // the hint can be seen, while 1 gives 0.88.
  return cue > 0.01 ? Math.max(0.16, 0.88 * cue) : 0;
}

function easeShelfVisibility(target: number, dt: number): void {
  const { openDuration, closeDuration } = shelfLook.summon;
  const seconds = target > shelfVisibility ? 0.45 * openDuration : 0.65 * closeDuration;
  shelfVisibility += (target - shelfVisibility) * durationEaseFactor(Math.max(0.05, seconds), dt);
  // Easing only gets closer to 0 without arriving. updateShelf hides the side shelf at exactly 0,
  // so the last bit is cut off here.
  if (!target && shelfVisibility < 0.01) shelfVisibility = 0;
}

/** Whether the side shelf turns with the cover. */
function shelfFollowsCover(): boolean {
  return (
    !!particles &&
    !shelfRack.contentList?.isOpen() &&
    (shelfAlwaysVisible() || shelfPinnedOpen || shelfVisibility > 0.06)
  );
}

function placeShelfGroup(group: THREE.Group): void {
  const { mode, cards, selectedIdx } = shelfRack;
  const { time, px, py, listOpen, passive, lifts } = shelfFrame;
  if (mode === 'stage') {
    group.renderOrder = listOpen || selectedIdx >= 0 ? 300 : 30;
    // The taskbar raises the control bar, and the cards with it: their buttons stand just above.
    const raised = (STAGE_WINDOW_HEIGHT * desktopSafeBottom) / innerHeight;
    group.position.set(0.1 * px, raised + (shelfLook.still ? 0 : 0.04 * Math.sin(0.3 * time)), 0);
    group.rotation.set(-0.012 * py, 0.025 * px, 0);
    return;
  }
  // A sinking card counts as lifted until floatMix is down to 0.025, so a passive shelf doesn't
  // fall back to order 30 while its card is still visibly raised.
  const lifted = passive && (lifts || cards.some(isShelfCardLifted));
  group.renderOrder = listOpen || shelfPinnedOpen || lifted ? 300 : 30;
  // The same group serves the stage, which moves it, so that offset has to be taken back after a
  // change of mode.
  group.position.set(0, 0, 0);
  const { rotation } = group;
  if (shelfFollowsCover()) {
    const field = particles.rotation;
    const share = time < shelfRack.coverBindResumeUntil ? 0.18 : 0.075;
    rotation.x += (field.x - 0.01 * py - rotation.x) * share;
    rotation.y += (field.y + 0.018 * px - rotation.y) * share;
    rotation.z += (field.z - rotation.z) * share;
  } else {
    rotation.x += (-0.01 * py - rotation.x) * 0.045;
    rotation.y += (0.018 * px - rotation.y) * 0.045;
    rotation.z -= rotation.z * 0.045;
  }
}

function isShelfCardLifted({ floatMix }: ShelfCard): boolean {
  return floatMix > 0.025;
}

// ---- One card ----

function placeShelfCard(card: ShelfCard): void {
  const { mesh } = card;
  const d = card.index - shelfRack.centerSmooth;
  const a = Math.abs(d);
  // A card that has just got another item waits for its face.
  mesh.visible = a <= SHELF_VISIBLE_RADIUS + 0.5 && !!card.drawKey;
  if (a > SHELF_VISIBLE_RADIUS + 0.5) return;
  // Higher numbers are drawn later, so nearer cards cover farther ones: 120 in the middle, 100 at
  // distance 2. placeSideCard replaces this with an order that takes the lift into account.
  mesh.renderOrder = Math.round(60 + 10 * (6 - Math.min(a, 6)));

  if (isShelfCoverFading(card)) card.stale = true;

  dimShelfCard(card);
  if (shelfRack.mode === 'stage') placeStageCard(card, d, a);
  else placeSideCard(card, d, a);
  setShelfCardCenter(card, a < 0.5);
}

/** The further from the middle, the darker is what is painted on a card. */
function dimShelfCard(card: ShelfCard): void {
  // Up to a distance of 0.45 nothing darkens, and 3.65 is darkest. Distance 2 gives 1.55 / 3.2 =
  // 0.48, which is step 2 on the scale of 0 to 5. Only a new step makes the face stale, so small
  // movements while leafing cost no repaint.
  const dim = clamp01((Math.abs(card.index - shelfRack.centerSmooth) - 0.45) / 3.2);
  const step = Math.round(5 * dim);
  if (step === card.dofBucket) return;
  card.dofBucket = step;
  card.dofBlur = dim;
  card.stale = true;
}

function setShelfCardCenter(card: ShelfCard, isCenter: boolean): void {
  if (card.isCenter === isCenter) return;
  card.isCenter = isCenter;
  card.stale = true;
}

function placeSideCard(card: ShelfCard, d: number, a: number): void {
  const { time, px, py, listOpen, passive, breath, lifts, wallpaper, skull } = shelfFrame;
  const { summon, layout, settings } = shelfLook;
  const { index, fxPulse, mesh } = card;
  const { position, rotation, material } = mesh;
  const { slide, stagger, openDuration } = summon;
  const near = Math.max(0, 1 - 0.16 * a);
  const sway = near * summon.parallax;
  const side = d < 0 ? -1 : 1;

  const lift = liftShelfCard(card, lifts && card.selected);
  const layer = 6 - Math.min(a, 6);
  // A passive shelf keeps its resting cards between 30 and 37. A full lift adds 96, which takes
  // that card above its resting neighbours.
  mesh.renderOrder = passive
    ? Math.round(30 + 1.1 * layer) + Math.round(96 * lift)
    : Math.round(60 + 10 * layer) + Math.round(70 * lift);

  // How far the card still has to come in, and how far it is from its place in a pane that has just been switched to.
  const reveal = easedShelfStep((time - shelfOpenAnimAt - 0.035 * a * stagger) / openDuration);
  const away = (1 - reveal) * slide;
  // The pane slide takes a little longer than the reveal, and the floor of 0.12 rules out a
  // division by zero when openDuration is tiny. With a stagger of 1, a card at distance 2 starts
  // 0.06 s late.
  const paneTime = (time - shelfRack.paneSwitchAt - 0.03 * a * stagger) / Math.max(0.12, 1.16 * openDuration);
  const paneSlide = 1 - easedShelfStep(paneTime);
  const pulse = breath * (0.5 + 0.5 * Math.sin(1.22 * time + 0.74 * index));

  position.x =
    layout.sideX +
    a * layout.sideXStep -
    (listOpen ? layout.sideDetailShift : 0) +
    away * (0.82 + 0.075 * a * stagger) * layout.sideEntryX +
    0.6 * paneSlide * shelfRack.paneSwitchDir +
    0.06 * px * sway -
    lift * (skull ? 0.035 : layout.portrait ? 0.065 : 0.145);
  position.y =
    layout.sideY -
    d * layout.sideYStep +
    side * (0.18 * away + 0.16 * paneSlide) +
    0.046 * py * sway +
    0.052 * breath * Math.max(0.2, near) * Math.sin(0.92 * time + 0.64 * index) +
    lift * (skull ? 0.045 : layout.portrait ? 0.075 : 0.105);
  position.z =
    layout.sideZ -
    a * layout.sideZStep -
    0.2 * away -
    0.22 * paneSlide +
    (0.026 * py - 0.028 * px) * sway +
    0.03 * breath * near * Math.cos(0.78 * time + 0.52 * index) +
    lift * (skull ? 0.08 : 0.22);

  mesh.scale.setScalar(
    (a < 0.5 ? 1.12 : Math.max(0.55, 1.04 - 0.14 * a)) *
      (1 - 0.12 * (1 - reveal) * summon.scale) *
      (1 + 0.056 * fxPulse + 0.026 * pulse + lift * (skull ? 0.045 : 0.075)) *
      layout.sideScale *
      (wallpaper ? 1.22 : skull ? 1.04 : 1),
  );

  // rotateX and rotateY turn the mesh on from where it already is, so the camera's orientation
  // must be copied in first on every frame. Otherwise the tilts would add up.
  if (skull) {
    mesh.quaternion.copy(camera.quaternion);
    mesh.rotateX(layout.sideRotX - 0.008 * d - 0.004 * py * sway);
    mesh.rotateY(layout.sideRotY + 0.012 * away + 0.006 * px * sway);
  } else {
    rotation.set(
      -d * (wallpaper ? 0.02 : layout.sideRotX) - py * (wallpaper ? 0.01 : 0.024) * sway,
      (wallpaper ? 0.12 : layout.sideRotY) + away * (wallpaper ? 0.05 : 0.16) + px * (wallpaper ? 0.014 : 0.038) * sway,
      0,
    );
  }

  let opacity = a < 0.5 ? 1 : Math.max(0.22, 1 - 0.3 * a);
  let light = 1;
  if (listOpen) {
    opacity *= isOpenShelfCard(card) ? 0.16 : 0.08;
    light = isOpenShelfCard(card) ? 0.42 : 0.25;
  } else if (passive) {
    opacity *= 0.92 + 0.08 * lift;
    light = 0.96 + 0.04 * lift;
  }
  // The pulse terms are added after the visibility factor, so they brighten a card even while the
  // shelf is faint. The cap at 1 comes before settings.opacity, which therefore remains the upper
  // limit.
  const shown = opacity * shelfVisibility * reveal * (1 - 0.24 * paneSlide) + 0.1 * fxPulse * reveal + 0.035 * pulse;
  material.opacity = Math.min(1, shown) * settings.opacity;
  material.color.setScalar(light);
}

function placeStageCard(card: ShelfCard, d: number, a: number): void {
  const { time, px, py, listOpen } = shelfFrame;
  const { layout, settings } = shelfLook;
  const { fxPulse, mesh } = card;
  const near = Math.max(0, 1 - 0.16 * a);
  const paneSlide = 1 - easedShelfStep((time - shelfRack.paneSwitchAt - 0.03 * a) / 0.72);

  // A phone has no room to spare beside the middle card, so there the usual place is the middle.
  const middle = layout.stageX - (layout.portrait ? fxDefaults.shelfOffsetX : 0);
  mesh.position.set(
    middle + d * layout.stageXStep + 0.8 * paneSlide * shelfRack.paneSwitchDir + 0.11 * px * near,
    layout.stageY + 0.06 * py * near,
    layout.stageZ - (a < 0.5 ? 0 : 0.55 * Math.min(2, a)) - 0.28 * paneSlide + (0.04 * py - 0.035 * px) * near,
  );
  mesh.scale.setScalar((a < 0.5 ? 1.2 : Math.max(0.45, 1 - 0.22 * a)) * (1 + 0.06 * fxPulse) * layout.stageScale);
  mesh.rotation.set(0.1 - 0.04 * a - 0.028 * py * near, -0.22 * d + 0.05 * px * near, 0);

  let opacity = a < 0.5 ? 1 : Math.max(0.18, 1 - 0.32 * a);
  if (listOpen) opacity *= isOpenShelfCard(card) ? 0.16 : 0.08;
  const shown = opacity * shelfVisibility * (1 - 0.24 * paneSlide) + 0.1 * fxPulse;
  mesh.material.opacity = Math.min(1, shown) * settings.opacity;
  mesh.material.color.setScalar(!listOpen ? 1 : isOpenShelfCard(card) ? 0.42 : 0.25);
}

function isOpenShelfCard({ index }: ShelfCard): boolean {
  return index === shelfRack.openCardIdx;
}

/** Raises the card under the pointer, or lets it sink back; gives how far it's up. */
function liftShelfCard(card: ShelfCard, up: boolean): number {
  // Rising closes a fifth of the gap per call, giving 0.2, 0.36, 0.49 and so on, and sinking is
  // slower. The cut below 0.004 brings a sunken card to rest at exactly 0.
  card.floatMix += (Number(up) - card.floatMix) * (up ? 0.2 : 0.13);
  if (!up && card.floatMix < 0.004) card.floatMix = 0;
  return card.floatMix;
}

// ---- The stage's sparks ----

function createStageExtras(): void {
  const position = new Float32Array(SHELF_SPARK_COUNT * 3);
  const color = new Float32Array(SHELF_SPARK_COUNT * 3);
  const phase = new Float32Array(SHELF_SPARK_COUNT);
  for (let i = 0; i < SHELF_SPARK_COUNT; i++) {
    position.set([6 * Math.random() - 3, 1.2 * Math.random() - 0.3, 1 + 1.5 * Math.random()], i * 3);
    color.set([0.56, 0.91, 1], i * 3);
    phase[i] = Math.random();
  }
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute('position', new THREE.BufferAttribute(position, 3));
  geometry.setAttribute('aColor', new THREE.BufferAttribute(color, 3));
  geometry.setAttribute('aPhase', new THREE.BufferAttribute(phase, 1));
  // The uniform objects themselves are handed over, not copies, so the running clock reaches the
  // sparks without any update here.
  const { uTime, uPixel, uDotTex } = uniforms;
  const material = new THREE.ShaderMaterial({
    uniforms: { uTime, uPixel, uDotTex },
    vertexShader: SHELF_SPARK_VERTEX_SHADER,
    fragmentShader: SHELF_SPARK_FRAGMENT_SHADER,
    transparent: true,
    depthWrite: false,
    blending: THREE.AdditiveBlending,
  });
  const sparks = new THREE.Points(geometry, material);
  // The vertex shader moves points beyond the bounds that three.js computes from the position
  // attribute. Culling by those bounds could drop all the sparks while some are still in view.
  sparks.frustumCulled = false;
  sparks.renderOrder = 49;
  sparks.position.set(0, -2.2, 0);
  // The sparks are a sibling of the cards' group, not a child, so they don't tilt with it. In
  // return updateShelf has to pass the group's visibility on to them.
  (shelfRack.group?.parent ?? scene).add(sparks);
  drawOnceCompiled(sparks);
  shelfRack.sparks = sparks;
}

function disposeStageExtras(): void {
  const { sparks } = shelfRack;
  if (!sparks) return;
  // Leaving the scene doesn't free the GPU buffers, so geometry and material are disposed of
  // separately. The dot texture is shared and stays. Setting the field to null lets rebuildShelf
  // create the sparks again.
  sparks.removeFromParent();
  sparks.geometry.dispose();
  sparks.material.dispose();
  shelfRack.sparks = null;
}
