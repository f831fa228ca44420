// What moves above the sound terrain: a loose ring of blocks that swell with the kick, and meteors that fall on strong
// ones, strike a white wave out of the ground and burst into sparks. Places are in the field's own units.

interface FloatingBlock {
  x: number;
  y: number;
  z: number;
  /**
   * Runs from 0.75 to 1.15 in steps of 0.05; the swell of the frame multiplies it.
   */
  baseScale: number;
  phase: number;
  /**
   * Radians per second of the terrain's clock, from 0.18 to 0.495; it also sets how fast the block
   * bobs.
   */
  rotationSpeed: number;
}

/**
 * A reusable slot: an inactive meteor keeps its old values until `addMeteor` fills them in again.
 */
interface Meteor {
  active: boolean;
  x: number;
  y: number;
  z: number;
  /** Units a sixtieth of a second. */
  speed: number;
  /**
   * Makes the meteor fall faster and sets the height of its wave, where it counts up to 1.2.
   */
  strength: number;
}

interface TrailParticle {
  active: boolean;
  x: number;
  y: number;
  z: number;
  vx: number;
  vy: number;
  vz: number;
  /** Seconds. */
  life: number;
  maxLife: number;
  scale: number;
}

/** Seconds of the terrain's clock between two meteors. */
const METEOR_GAP = 0.55;

// One place for all instances: each is written and handed over at once.
var instanceSeat = new THREE.Object3D();

/** Hides an instance: it stays in its mesh, without any size. */
function parkInstance(mesh: THREE.InstancedMesh, index: number): void {
  seatInstance(mesh, index, 0, -1000, 0, 0);
}

/**
 * Leaves the rotation of the shared seat as it is, so a caller that wants a turned instance sets
 * it first and resets it afterwards. The mesh shows the new matrix only once the caller has set
 * `instanceMatrix.needsUpdate`.
 */
function seatInstance(mesh: THREE.InstancedMesh, index: number, x: number, y: number, z: number, scale: number): void {
  instanceSeat.position.set(x, y, z);
  instanceSeat.scale.setScalar(scale);
  instanceSeat.updateMatrix();
  mesh.setMatrixAt(index, instanceSeat.matrix);
}

/** Five turns of a spiral around the field. */
function layOutFloatingBlocks(count: number): FloatingBlock[] {
  return Array.from({ length: count }, (_, i) => {
    const angle = (i / Math.max(1, count)) * 2 * Math.PI * 5 + 0.7 * Math.sin(12.9898 * i);
    // The remainders scatter neighbours without random numbers, so a layout is the same each time.
    // Block 1 lies at 14 + 37 = 51 and block 2 at 14 + 74 % 62 = 26; the range is 14 to 75.
    const radius = 14 + ((37 * i) % 62);
    return {
      x: Math.cos(angle) * radius,
      y: 6 + ((17 * i) % 19),
      z: Math.sin(angle) * radius,
      baseScale: 0.75 + 0.05 * ((11 * i) % 9),
      phase: 0.73 * i,
      rotationSpeed: 0.18 + 0.035 * ((7 * i) % 10),
    };
  });
}

function updateFloatingBlocks(layer: TerrainLayer, settings: TerrainSettings, dt: number, time: number): void {
  const intensity = groundLevel(settings, 'sonicGroundFloatingIntensity') / 100;
  const minSize = groundLevel(settings, 'sonicGroundFloatingMinSize');
  const maxSize = Math.max(minSize, groundLevel(settings, 'sonicGroundFloatingMaxSize'));
  const rate = 3 + 0.33 * groundLevel(settings, 'sonicGroundFloatingSpeed');
  const kick = sonicTerrain.audio.kickEnvelope;
  // The exponential makes the pulse close the same share of the gap to the kick in a given time,
  // however that time is cut into frames.
  const pulse = (sonicTerrain.floatingPulse +=
    (kick - sonicTerrain.floatingPulse) * (1 - Math.exp(-rate * terrainStep(dt))));

  const smallest = 0.12 + 0.0063 * minSize;
  const largest = Math.max(smallest + 0.05, 0.45 + 0.0275 * maxSize);
  // At full intensity the factor is 2.2, so a pulse of about 0.45 already gives the largest size.
  // At intensity 0 half of the pulse still counts.
  const swell = smallest + (largest - smallest) * clamp01(pulse * (0.5 + 1.7 * intensity));
  // Only an explicit false hides the blocks; a missing setting shows them. The pulse runs on while
  // they're hidden, so they come back at the size of the moment.
  const size = settings.sonicGroundFloatingEnabled === false ? 0 : swell;
  const { floatingBlocks, blockData } = layer;
  for (let i = 0; i < blockData.length; i++) {
    const { x, y, z, baseScale, phase, rotationSpeed } = blockData[i];
    const turn = time * rotationSpeed;
    const bob = 0.45 * Math.sin(time * (0.55 + rotationSpeed) + phase);
    instanceSeat.rotation.set(turn + phase, 0.7 * turn + phase, 0.45 * turn);
    seatInstance(floatingBlocks, i, x, y + bob + 1.4 * pulse * intensity, z, baseScale * size);
  }
  // Meteors and sparks are seated with the same object and set no rotation of their own: without
  // this they would take the last block's.
  instanceSeat.rotation.set(0, 0, 0);
  floatingBlocks.instanceMatrix.needsUpdate = true;
}

function makeMeteor(): Meteor {
  return { active: false, x: 0, y: -1000, z: 0, speed: 0, strength: 0 };
}

/**
 * Does nothing without a layer or within the gap. Slots are taken in turn, so when all are in use
 * the oldest meteor is replaced in mid-fall. `meteorData` needs METEOR_MAX entries for the index
 * to be valid.
 */
function addMeteor(strength: number): void {
  const { layer, time } = sonicTerrain;
  if (!layer || time - sonicTerrain.lastMeteorAt < METEOR_GAP) return;
  sonicTerrain.lastMeteorAt = time;
  const meteor = layer.meteorData[sonicTerrain.meteorIdx];
  sonicTerrain.meteorIdx = (sonicTerrain.meteorIdx + 1) % METEOR_MAX;
  const angle = 2 * Math.PI * Math.random();
  // Even in distance, not in area, so meteors fall more densely towards the middle.
  const distance = 25 * Math.random();
  meteor.active = true;
  meteor.x = Math.cos(angle) * distance;
  meteor.y = 30 + 10 * Math.random();
  meteor.z = Math.sin(angle) * distance;
  // Strength 1 gives 2.5 to 3, thus 150 to 180 units a second: a fall from 30 takes at most 0.2
  // seconds.
  meteor.speed = 1 + 0.5 * Math.random() + 1.5 * strength;
  meteor.strength = strength;
}

function makeTrailParticle(): TrailParticle {
  return { active: false, x: 0, y: 0, z: 0, vx: 0, vy: 0, vz: 0, life: 0, maxLife: 0, scale: 0 };
}

/**
 * Takes the next slot in turn, even one whose spark still glows. `speedFactor` only adds to the
 * upward speed.
 */
function spawnTrail({ trailData }: TerrainLayer, x: number, y: number, z: number, speedFactor: number): void {
  const trail = trailData[sonicTerrain.trailIdx];
  sonicTerrain.trailIdx = (sonicTerrain.trailIdx + 1) % TRAIL_MAX;
  trail.active = true;
  trail.x = x + 1.5 * (Math.random() - 0.5);
  trail.y = y + 1.5 * (Math.random() - 0.5);
  trail.z = z + 1.5 * (Math.random() - 0.5);
  trail.vx = 2 * (Math.random() - 0.5);
  trail.vy = 2 * Math.random() + 10 * speedFactor;
  trail.vz = 2 * (Math.random() - 0.5);
  trail.life = 0;
  trail.maxLife = 0.5 + 0.5 * Math.random();
  trail.scale = 0.2 + 0.6 * Math.random();
}

/**
 * Meteors go first, so sparks that they throw off are moved and drawn in the same frame.
 */
function updateMeteorsAndTrails(layer: TerrainLayer, dt: number): void {
  const { meteors, meteorData, trails, trailData } = layer;
  for (let i = 0; i < meteorData.length; i++) {
    const meteor = meteorData[i];
    if (meteor.active) dropMeteor(layer, meteor, dt);
    // Asked again because `dropMeteor` may just have ended the fall; the slot is then parked at
    // once.
    if (meteor.active) seatInstance(meteors, i, meteor.x, meteor.y, meteor.z, 1.5);
    else parkInstance(meteors, i);
  }
  for (let i = 0; i < trailData.length; i++) {
    const trail = trailData[i];
    trail.life += dt;
    // Has to come before the division below: past this point `life` is less than `maxLife`, so
    // `maxLife` isn't 0 and the size stays above 0.
    if (trail.life >= trail.maxLife) trail.active = false;
    if (!trail.active) {
      parkInstance(trails, i);
      continue;
    }
    trail.x += trail.vx * dt * 10;
    trail.y += trail.vy * dt * 10;
    trail.z += trail.vz * dt * 10;
    seatInstance(trails, i, trail.x, trail.y, trail.z, trail.scale * (1 - trail.life / trail.maxLife));
  }
  meteors.instanceMatrix.needsUpdate = true;
  trails.instanceMatrix.needsUpdate = true;
}

function dropMeteor(layer: TerrainLayer, meteor: Meteor, dt: number): void {
  meteor.y -= meteor.speed * 60 * dt;
  if (meteor.y > 0) {
    // Drawn once a frame, with a spark in about 70 % of them, so a higher frame rate leaves a
    // denser trail.
    if (Math.random() > 0.3) spawnTrail(layer, meteor.x, meteor.y, meteor.z, 0.2 * meteor.speed);
    return;
  }
  meteor.active = false;
  addTerrainRipple(meteor.x, meteor.z, Math.min(meteor.strength, 1.2), true);
  for (let i = 0; i < 10; i++) spawnTrail(layer, meteor.x, 0.5, meteor.z, 1.5 * meteor.speed);
}
