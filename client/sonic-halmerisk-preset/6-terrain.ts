// The sound terrain in the scene: what it's built of, how it's built anew and released, and what the music does to the
// ground. Every visit to the preset starts with a new layer; clock, rotation and levels go on from visit to visit.

type TerrainUniforms = ReturnType<typeof makeTerrainUniforms>;
type TerrainMesh<M extends THREE.Material> = THREE.InstancedMesh<THREE.BufferGeometry, M>;

interface TerrainLayer {
  root: THREE.Group;
  gridSize: number;
  floatingCount: number;
  terrain: TerrainMesh<THREE.ShaderMaterial>;
  relief: TerrainRelief;
  floatingBlocks: TerrainMesh<THREE.ShaderMaterial>;
  meteors: TerrainMesh<THREE.MeshBasicMaterial>;
  trails: TerrainMesh<THREE.MeshBasicMaterial>;
  ripples: TerrainRipple[];
  blockData: FloatingBlock[];
  meteorData: Meteor[];
  trailData: TrailParticle[];
}

/** The picture that holds the height and the ripples of each column, and the plane that paints it. */
interface TerrainRelief {
  target: THREE.WebGLRenderTarget;
  plane: THREE.Mesh<THREE.PlaneGeometry, THREE.ShaderMaterial>;
}

/** In the field's own units, from its centre. */
interface TerrainRipple {
  x: number;
  z: number;
  /** On the terrain's clock. */
  start: number;
  /** 0 while the slot is free. */
  strength: number;
  /** Narrow, fast and bright. */
  white: boolean;
}

/** The preset's own state. */
var sonicTerrain = {
  /** Null while nothing is built. */
  layer: null as TerrainLayer | null,
  /** Rises while the preset is shown and falls afterwards; the layer disappears at its low end. */
  presence: 0,
  /** The terrain's clock, in seconds: it runs at the speed that the user chose. */
  time: 0,
  /** Radians that the field has turned by itself. */
  autoYaw: 0,
  rippleIdx: 0,
  meteorIdx: 0,
  trailIdx: 0,
  lastMeteorAt: -999,
  /** 0..1, follows the kick. */
  floatingPulse: 0,
  kickHeld: false,
  snareHeld: false,
  audio: {} as TerrainAudio,
  /** From the lowest, as `TERRAIN_BANDS`: the sliders, where the levels should go and where they are. */
  responses: new Float64Array(TERRAIN_BANDS.length),
  targets: new Float64Array(TERRAIN_BANDS.length),
  levels: new Float64Array(TERRAIN_BANDS.length),
};

// ---- The layer ----

function makeTerrainUniforms() {
  return {
    uTime: { value: 0 },
    uSubBass: { value: 0 },
    uBass: { value: 0 },
    uLowMid: { value: 0 },
    uMid: { value: 0 },
    uHighMid: { value: 0 },
    uPresence: { value: 0 },
    uBrilliance: { value: 0 },
    uAir: { value: 0 },
    uEnergy: { value: 0 },
    uAmplitude: { value: 1 },
    uWarmth: { value: 0 },
    uBrightness: { value: 0 },
    uSharpness: { value: 0 },
    uSmoothness: { value: 0 },
    uDensity: { value: 0 },
    uRipples: { value: Array.from({ length: TERRAIN_RIPPLE_MAX }, () => new THREE.Vector4(0, 0, -100, 0)) },
    uBaseColor1: { value: new THREE.Color(0.01, 0.02, 0.04) },
    uBaseColor2: { value: new THREE.Color(0.03, 0.05, 0.09) },
    uFogColor: { value: new THREE.Color(0.01, 0.02, 0.04) },
    uCoolCore: { value: new THREE.Color(0, 0.3, 1) },
    uCoolEdge: { value: new THREE.Color(0.6, 0.2, 1) },
    uWarmCore: { value: new THREE.Color(1, 0.2, 0.1) },
    uWarmEdge: { value: new THREE.Color(1, 0.6, 0) },
    uRippleColor: { value: new THREE.Color(0.2, 0.9, 1) },
    uGlowIntensity: { value: 1 },
  };
}

/** Builds the layer, anew where the settings ask for another number of columns or blocks. */
function ensureTerrainLayer(target: THREE.Scene | undefined, settings: TerrainSettings): void {
  const grid = deriveTerrainGridSettings(settings);
  const built = sonicTerrain.layer;
  if (built?.gridSize === grid.gridSize && built.floatingCount === grid.floatingCount) return;
  clearTerrainLayer();
  if (!target) return;

  const terrain = buildTerrainColumns(grid);
  const relief = buildTerrainRelief(terrain, grid.gridSize);
  const floatingBlocks = new THREE.InstancedMesh(
    new THREE.BoxGeometry(),
    new THREE.ShaderMaterial({
      uniforms: { ...makeTerrainUniforms(), uPulse: { value: 0 } },
      vertexShader: FLOATING_BLOCK_VERTEX_SHADER,
      fragmentShader: GROUND_FRAGMENT_SHADER,
      transparent: true,
      depthWrite: false,
    }),
    grid.floatingCount,
  );
  const meteors = buildSparkMesh(new THREE.BoxGeometry(0.4, 1.2, 0.4), METEOR_MAX, '#ffffff', 1);
  const trails = buildSparkMesh(new THREE.BoxGeometry(0.8, 0.8, 0.8), TRAIL_MAX, '#a8ecff', 0.6);

  const root = new THREE.Group();
  root.name = 'sonic-halmerisk-root';
  root.visible = false;
  for (const mesh of [terrain, floatingBlocks, meteors, trails]) {
    mesh.frustumCulled = false;
    root.add(mesh);
  }
  sonicTerrain.layer = {
    root,
    gridSize: grid.gridSize,
    floatingCount: grid.floatingCount,
    terrain,
    relief,
    floatingBlocks,
    meteors,
    trails,
    ripples: Array.from({ length: TERRAIN_RIPPLE_MAX }, () => ({ x: 0, z: 0, start: -100, strength: 0, white: false })),
    blockData: layOutFloatingBlocks(grid.floatingCount),
    meteorData: Array.from({ length: METEOR_MAX }, makeMeteor),
    trailData: Array.from({ length: TRAIL_MAX }, makeTrailParticle),
  };
  applyTerrainLayout(root, settings);
  target.add(root);
  for (const mesh of root.children) drawOnceCompiled(mesh);
  const shown = renderer.getRenderTarget();
  renderer.setRenderTarget(relief.target);
  drawOnceCompiled(relief.plane);
  renderer.setRenderTarget(shown);
}

/**
 * Each column is an instance, but graphics cards are slow at thousands of small ones, so whole rows are drawn as if they
 * were one. The places of the columns come from the shader then, in an order of its own.
 */
function buildTerrainColumns({ gridSize, spacing, columnWidth }: TerrainGrid) {
  const count = gridSize * gridSize;
  const columns = new THREE.InstancedMesh(
    buildColumnRow(gridSize, columnWidth),
    new THREE.ShaderMaterial({
      uniforms: {
        ...makeTerrainUniforms(),
        uRelief: { value: null as THREE.Texture | null },
        uSide: { value: gridSize },
        uViewer: { value: new THREE.Vector2() },
      },
      vertexShader: TERRAIN_VERTEX_SHADER,
      fragmentShader: GROUND_FRAGMENT_SHADER,
      transparent: true,
      // Which sides are drawn turns their corners round.
      side: THREE.DoubleSide,
      forceSinglePass: true,
    }),
    count,
  );
  const place = new THREE.Matrix4();
  const offset = TERRAIN_BASE_SIZE / 2;
  for (let x = 0; x < gridSize; x++) {
    for (let z = 0; z < gridSize; z++) {
      columns.setMatrixAt(x * gridSize + z, place.setPosition(x * spacing - offset, 0.5, z * spacing - offset));
    }
  }
  columns.onAfterRender = () => (columns.count = count);
  return columns;
}

/** A top and two sides for each column: more of a box can't be seen at once. */
function buildColumnRow(length: number, width: number): THREE.BufferGeometry {
  const box = new THREE.BoxGeometry(width, 1, width).toNonIndexed();
  const faces = [0, 2, 4];
  const row = new THREE.BufferGeometry();
  for (const [name, { array, itemSize }] of Object.entries(box.attributes)) {
    const column = faces.flatMap(face => [...array.slice(6 * itemSize * face, 6 * itemSize * (face + 1))]);
    const values = new Float32Array(column.length * length);
    for (let i = 0; i < length; i++) values.set(column, i * column.length);
    row.setAttribute(name, new THREE.BufferAttribute(values, itemSize));
  }
  return row;
}

/** Has the relief painted right before the columns that read it. */
function buildTerrainRelief(terrain: TerrainLayer['terrain'], side: number): TerrainRelief {
  const { uniforms } = terrain.material;
  const target = new THREE.WebGLRenderTarget(side, side, {
    type: THREE.HalfFloatType,
    minFilter: THREE.NearestFilter,
    magFilter: THREE.NearestFilter,
    depthBuffer: false,
  });
  uniforms.uRelief.value = target.texture;
  const plane = new THREE.Mesh(
    new THREE.PlaneGeometry(2, 2),
    new THREE.ShaderMaterial({
      uniforms,
      vertexShader: 'void main() { gl_Position = vec4(position.xy, 0.0, 1.0); }',
      fragmentShader: TERRAIN_RELIEF_SHADER,
      depthTest: false,
      depthWrite: false,
      toneMapped: false,
    }),
  );
  plane.frustumCulled = false;
  const viewer = new THREE.Vector3();
  terrain.onBeforeRender = (renderer, _scene, camera) => {
    terrain.worldToLocal(viewer.setFromMatrixPosition(camera.matrixWorld));
    uniforms.uViewer.value.set(viewer.x, viewer.z);
    terrain.count = side;
    const shown = renderer.getRenderTarget();
    renderer.setRenderTarget(target);
    renderer.render(plane, camera);
    renderer.setRenderTarget(shown);
  };
  return { target, plane };
}

function buildSparkMesh(geometry: THREE.BufferGeometry, count: number, color: string, opacity: number) {
  const material = new THREE.MeshBasicMaterial({
    color,
    opacity,
    transparent: true,
    depthWrite: false,
    toneMapped: false,
  });
  const mesh = new THREE.InstancedMesh(geometry, material, count);
  for (let i = 0; i < count; i++) parkInstance(mesh, i);
  return mesh;
}

function clearTerrainLayer(): void {
  const { layer } = sonicTerrain;
  if (!layer) return;
  const { relief, terrain, floatingBlocks, meteors, trails } = layer;
  layer.root.removeFromParent();
  relief.target.dispose();
  for (const mesh of [relief.plane, terrain, floatingBlocks, meteors, trails]) {
    mesh.geometry.dispose();
    mesh.material.dispose();
    // The instances' places are a buffer of their own.
    if (mesh instanceof THREE.InstancedMesh) mesh.dispose();
  }
  sonicTerrain.layer = null;
  sonicTerrain.presence = 0;
}

/** Puts the field below and behind the lyrics, turned as the cover's particles are. */
function applyTerrainLayout(root: THREE.Group, settings: TerrainSettings, turn: THREE.Euler | null = null): void {
  const rotation = turn ?? particles.rotation;
  root.rotation.set(finiteOr(rotation.x, 0), finiteOr(rotation.y, 0) + sonicTerrain.autoYaw, 0);
  const y = -4.05 - 0.034 * groundLevel(settings, 'sonicGroundLower');
  root.position.set(0, y, -4.2 - 0.055 * groundLevel(settings, 'sonicGroundDepth'));
  root.scale.setScalar(0.096 + 0.00072 * groundLevel(settings, 'sonicGroundRange'));
}

// ---- What the music does to the ground ----

/** One step of the shaders' values; `audio` is the record of this frame, unsmoothed. */
function syncTerrainUniforms(layer: TerrainLayer, settings: TerrainSettings, dt: number, time: number): void {
  const { audio, responses, targets, levels, floatingPulse } = sonicTerrain;
  let responseSum = 0;
  for (let i = 0; i < responses.length; i++) {
    responses[i] = groundLevel(settings, GROUND_BAND_KEYS[i]);
    responseSum += responses[i];
  }
  deriveGroundBands(audio, responses, targets);
  const rate = 2.2 + 0.578 * groundLevel(settings, 'sonicGroundMotionSpeed');
  const blend = clamp01(1 - Math.exp(-rate * terrainStep(dt)));
  for (let i = 0; i < levels.length; i++) levels[i] += (targets[i] - levels[i]) * blend;

  const ground = layer.terrain.material.uniforms as TerrainUniforms;
  ground.uTime.value = time;
  ground.uSubBass.value = levels[0];
  ground.uBass.value = levels[1];
  ground.uLowMid.value = levels[2];
  ground.uMid.value = levels[3];
  ground.uHighMid.value = levels[4];
  ground.uPresence.value = levels[5];
  ground.uBrilliance.value = levels[6];
  ground.uAir.value = levels[7];
  ground.uEnergy.value = clamp01(audio.energy * (0.25 + (0.75 * responseSum) / responses.length / 50));
  ground.uAmplitude.value = groundAmplitude(groundLevel(settings, 'sonicGroundAmplitude'));
  const theme = currentGroundTheme(settings);
  syncTerrainTheme(ground, theme, settings, dt);
  syncRippleUniforms(layer.ripples, ground.uRipples.value, time);

  const blocks = layer.floatingBlocks.material.uniforms as TerrainUniforms & { uPulse: { value: number } };
  syncTerrainTheme(blocks, theme, settings, dt);
  blocks.uTime.value = time;
  blocks.uPulse.value = floatingPulse;

  layer.meteors.material.color.lerpColors(theme.warmCore, GROUND_WHITE, 0.7);
  layer.trails.material.color.copy(theme.ripple);
}

/** Seconds of a step, or a usual frame's where none are known. */
function terrainStep(dt: number): number {
  return Math.max(0.001, dt || 1 / 60);
}

/** The upper half of the slider reaches far: 1 in the middle, 15 at its end. */
function groundAmplitude(level: number): number {
  return level <= 50 ? level / 50 : 1 + 14 * ((level - 50) / 50) ** 2;
}

function syncTerrainTheme(uniforms: TerrainUniforms, theme: GroundTheme, settings: TerrainSettings, dt: number): void {
  const { levels, audio } = sonicTerrain;
  const ease = clamp01(3 * terrainStep(dt));
  uniforms.uBaseColor1.value.lerp(theme.base1, ease);
  uniforms.uFogColor.value.lerp(theme.base1, ease);
  uniforms.uBaseColor2.value.lerp(theme.base2, ease);
  uniforms.uCoolCore.value.lerp(theme.coolCore, ease);
  uniforms.uCoolEdge.value.lerp(theme.coolEdge, ease);
  uniforms.uWarmCore.value.lerp(theme.warmCore, ease);
  uniforms.uWarmEdge.value.lerp(theme.warmEdge, ease);
  uniforms.uRippleColor.value.lerp(theme.ripple, ease);

  const glow = 0.55 + 0.014 * groundLevel(settings, 'sonicGroundGlow') + 0.22 * (settings.bloomStrength || 0);
  uniforms.uGlowIntensity.value += (clampRange(glow, 0.45, 2.2) - uniforms.uGlowIntensity.value) * ease;

  const low = levels[0] + levels[1] + levels[2] + levels[3];
  const high = levels[5] + levels[6] + levels[7];
  uniforms.uWarmth.value = low / Math.max(0.001, low + high);
  uniforms.uBrightness.value = high / Math.max(0.001, low + high);
  uniforms.uSharpness.value = audio.sharpness;
  uniforms.uSmoothness.value = audio.smoothness;
  uniforms.uDensity.value = audio.density;
}

/** The eleventh ripple takes the place of the oldest. */
function addTerrainRipple(x: number, z: number, strength: number, white: boolean): void {
  const ripple = sonicTerrain.layer?.ripples[sonicTerrain.rippleIdx];
  if (!ripple) return;
  ripple.x = x;
  ripple.z = z;
  ripple.start = sonicTerrain.time;
  ripple.strength = clampRange(strength, 0.1, 3);
  ripple.white = white;
  sonicTerrain.rippleIdx = (sonicTerrain.rippleIdx + 1) % TERRAIN_RIPPLE_MAX;
}

function syncRippleUniforms(ripples: TerrainRipple[], vectors: THREE.Vector4[], time: number): void {
  for (let i = 0; i < ripples.length; i++) {
    const ripple = ripples[i];
    const age = time - ripple.start;
    if (ripple.strength <= 0.001 || age < 0 || age >= RIPPLE_LIFETIME) {
      ripple.strength = 0;
      vectors[i].set(0, 0, -100, 0);
      continue;
    }
    const strength = ripple.strength * (1 - THREE.MathUtils.smoothstep(age, RIPPLE_SOFT_FADE_START, RIPPLE_LIFETIME));
    vectors[i].set(ripple.x, ripple.z, ripple.start, ripple.white ? -strength : strength);
  }
}

/** A kick sends a wave out, a snare a white one, and a strong kick now and then brings a meteor down. */
function updateAudioTriggers({ kickEnvelope, presence, brilliance }: TerrainAudio): void {
  if (kickEnvelope > 0.58 && !sonicTerrain.kickHeld) addRippleAround(0, 20, 2 * kickEnvelope, false);
  sonicTerrain.kickHeld = kickEnvelope > 0.32;

  const snare = presence > 0.52 || brilliance > 0.56;
  if (snare && !sonicTerrain.snareHeld && Math.random() < 0.55) {
    addRippleAround(10, 45, 1.2 * (presence + brilliance), true);
  }
  sonicTerrain.snareHeld = presence > 0.38 || brilliance > 0.42;

  if (kickEnvelope > 0.62 && Math.random() < 0.045) addMeteor(clampRange(kickEnvelope, 0.28, 0.9));
}

function addRippleAround(nearest: number, farthest: number, strength: number, white: boolean): void {
  const angle = 2 * Math.PI * Math.random();
  const distance = nearest + (farthest - nearest) * Math.random();
  addTerrainRipple(Math.cos(angle) * distance, Math.sin(angle) * distance, strength, white);
}
