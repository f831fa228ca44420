// The skull of preset 6: a sculpture of points, read from a file when it's first wanted. The file holds five numbers a
// point: x, y, z, kind and seed; see the shaders for what they mean and sculpture/skull.mjs for how they're made.

const SKULL_MODEL_BASE_POSITION = { x: 0, y: 0.22, z: 0.1 };
const SKULL_MODEL_SCALE = 2.34;
const SKULL_MODEL_BASE_ROTATION_X = -0.26;
const SKULL_MODEL_BASE_ROTATION_Y = 0;
const SKULL_ASSET_URL = 'assets/skull-decimation-points.bin?v=regular-surface-teeth-soften-20260621';
const SKULL_POINT_NUMBERS = 5;

interface SkullTint {
  /** "#" and six digits. */
  color: string;
  strength: number;
  /** The user's own colour, not the cover's. */
  custom: boolean;
}

/** The bone without any tint: ivory under the cover's colours, cool under the user's own. */
var skullBaseColors = {
  auto: { boneA: '#b8ae98', boneB: '#fff4d8', shadow: '#100d0d', light: '#ffe3a0' },
  custom: { boneA: '#9fb7c8', boneB: '#eef9ff', shadow: '#070b12', light: '#d6f3ff' },
};
var skullTintScratch = {
  tint: new THREE.Color(),
  soft: new THREE.Color(),
  bright: new THREE.Color(),
  dark: new THREE.Color(),
  boneA: new THREE.Color(),
  boneB: new THREE.Color(),
  shadow: new THREE.Color(),
  light: new THREE.Color(),
};

/** After a failure nobody asks again until the page is reloaded. */
var skullParticleAsset = {
  data: null as Float32Array | null,
  promise: null as Promise<Float32Array | null> | null,
  failed: false,
};
/** Null until the preset was shown for the first time, then there for good. */
var skullParticleGroup: THREE.Points<THREE.BufferGeometry, THREE.ShaderMaterial> | null = null;

/** Gives the points, or null where they can't be had. Callers share one request. */
function loadSkullParticleAsset(): Promise<Float32Array | null> {
  const asset = skullParticleAsset;
  if (asset.promise) return asset.promise;
  if (asset.data || asset.failed) return Promise.resolve(asset.data);
  return (asset.promise = fetchSkullPoints().then(
    data => {
      asset.promise = null;
      return (asset.data = data);
    },
    error => {
      console.warn('skull particle asset load failed:', error);
      asset.failed = true;
      asset.promise = null;
      return null;
    },
  ));
}

async function fetchSkullPoints(): Promise<Float32Array> {
  const response = await fetch(SKULL_ASSET_URL, { cache: 'reload' });
  if (!response.ok) throw new Error(`skull asset ${response.status}`);
  const body = await response.arrayBuffer();
  if (!body.byteLength || body.byteLength % (SKULL_POINT_NUMBERS * 4)) throw new Error('invalid skull asset');
  return new Float32Array(body);
}

function buildSkullParticleGeometryFromAsset(points: ArrayLike<number>): THREE.BufferGeometry {
  const count = Math.floor(points.length / SKULL_POINT_NUMBERS);
  const position = new Float32Array(count * 3);
  const kind = new Float32Array(count);
  const seed = new Float32Array(count);
  for (let i = 0; i < count; i++) {
    const at = i * SKULL_POINT_NUMBERS;
    for (let axis = 0; axis < 3; axis++) position[i * 3 + axis] = points[at + axis];
    kind[i] = points[at + 3];
    seed[i] = points[at + 4];
  }
  return new THREE.BufferGeometry()
    .setAttribute('position', new THREE.BufferAttribute(position, 3))
    .setAttribute('seed', new THREE.BufferAttribute(seed, 1))
    .setAttribute('kind', new THREE.BufferAttribute(kind, 1));
}

/** Gives the skull, made and put into the scene on the first call; null while its points are missing. */
function createSkullParticleLayer() {
  if (skullParticleGroup || !skullParticleAsset.data) return skullParticleGroup;
  const { uTime, uPixel, uBass, uMid, uTreble, uBeat, uPointScale, uBloomStrength, uColorBoost } = uniforms;
  const shared = { uTime, uPixel, uBass, uMid, uTreble, uBeat, uPointScale, uBloomStrength, uColorBoost };
  const { boneA, boneB, shadow, light } = skullBaseColors.auto;
  const material = new THREE.ShaderMaterial({
    uniforms: {
      ...shared,
      uMap: { value: dotTexture },
      uJawOpen: { value: 0 },
      uSkullFlash: { value: 0 },
      uOpacity: { value: 0 },
      uColorA: { value: new THREE.Color(boneA) },
      uColorB: { value: new THREE.Color(boneB) },
      uShadow: { value: new THREE.Color(shadow) },
      uLight: { value: new THREE.Color(light) },
    },
    vertexShader: SKULL_VERTEX_SHADER,
    fragmentShader: SKULL_FRAGMENT_SHADER,
    transparent: true,
    depthWrite: false,
  });
  const skull = new THREE.Points(buildSkullParticleGeometryFromAsset(skullParticleAsset.data), material);
  // The program moves the jaw beyond where the geometry has it.
  skull.frustumCulled = false;
  skull.renderOrder = 32;
  skull.visible = false;
  skull.position.copy(SKULL_MODEL_BASE_POSITION);
  skull.rotation.set(SKULL_MODEL_BASE_ROTATION_X, SKULL_MODEL_BASE_ROTATION_Y, 0);
  skull.scale.setScalar(SKULL_MODEL_SCALE);
  skullParticleGroup = skull;
  syncSkullParticleColors();
  scene.add(skull);
  drawOnceCompiled(skull);
  return skull;
}

/** The colour that the bone leans to, and how far. */
function effectiveSkullVisualTint(): SkullTint {
  const palette: Partial<LyricPalette> = stageLyrics.coverPalette || stageLyrics.palette || {};
  const custom = fx.visualTintMode === 'custom';
  const cover = custom ? '' : palette.secondary || palette.primary;
  const color = sonicRawPaletteHex(cover || fx.visualTintColor || fxDefaults.visualTintColor, '#9db8cf');
  return { color, strength: custom ? 0.98 : cover ? 0.3 : 0.14, custom };
}

/** Colours the skull anew after a change of palette or tint. */
function syncSkullParticleColors(): void {
  if (!skullParticleGroup) return;
  const { uColorA, uColorB, uShadow, uLight } = skullParticleGroup.material.uniforms;
  const { tint, soft, bright, dark, boneA, boneB, shadow, light } = skullTintScratch;
  const { color, strength, custom } = effectiveSkullVisualTint();
  const base = custom ? skullBaseColors.custom : skullBaseColors.auto;
  const lean = clampRange(strength, 0, custom ? 0.99 : 0.78);
  tint.set(color);
  soft.set('#e8f5ff').lerp(tint, custom ? 0.95 : 0.72);
  bright.set(custom ? '#f6fbff' : '#fff7d6').lerp(tint, custom ? 0.86 : 0.54);
  dark.set('#05070c').lerp(tint, custom ? 0.26 : 0.28);
  uColorA.value.copy(boneA.set(base.boneA).lerp(soft, lean * (custom ? 0.99 : 0.64)));
  uColorB.value.copy(boneB.set(base.boneB).lerp(bright, lean * (custom ? 0.94 : 0.46)));
  uShadow.value.copy(shadow.set(base.shadow).lerp(dark, lean * (custom ? 0.72 : 0.42)));
  uLight.value.copy(light.set(base.light).lerp(bright, lean * (custom ? 0.98 : 0.76)));
}

/** Ends the skull's part in the picture at once, for a switch to another preset. */
function clearSkullPresetResidue(): void {
  skullParticleOpacity = skullAmpPulse = skullBeatFlash = skullJawOpen = skullCameraBlend = 0;
  if (!skullParticleGroup) return;
  const { uOpacity, uJawOpen, uSkullFlash } = skullParticleGroup.material.uniforms;
  skullParticleGroup.visible = false;
  uOpacity.value = uJawOpen.value = uSkullFlash.value = 0;
}
