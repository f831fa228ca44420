// Meteors and the sparks that they trail and throw up. Both live in fixed pools, where the newest takes the oldest's
// place; only those in the air are drawn.
import { BoxGeometry, Color, InstancedMesh, Matrix4, MeshBasicMaterial, type Scene } from 'three';

const METEOR_COUNT = 20;
const SPARK_COUNT = 200;

const random = (from: number, to: number) => from + Math.random() * (to - from);

/**
 * Functions rather than constants, so that each place in a pool gets an object of its own.
 */
const makeMeteor = () => ({ active: false, x: 0, y: 0, z: 0, speed: 0, strength: 0 });
const makeSpark = () => ({ active: false, x: 0, y: 0, z: 0, vx: 0, vy: 0, vz: 0, life: 0, maxLife: 1, scale: 1 });

/**
 * Shared by all boxes: `setMatrixAt` copies its numbers into the mesh, so it is free again at
 * once.
 */
const place = new Matrix4();
const WHITE = new Color(1, 1, 1);

function addBoxes(scene: Scene, geometry: BoxGeometry, count: number, opacity: number) {
  const material = new MeshBasicMaterial({ toneMapped: false, transparent: opacity < 1, opacity });
  const mesh = new InstancedMesh(geometry, material, count);
  // Culling would go by bounds that don't follow the single boxes as they move, and could hide
  // ones that are in view.
  mesh.frustumCulled = false;
  // The constructor's count is the room that is reserved; this one is how many are drawn.
  mesh.count = 0;
  scene.add(mesh);
  return mesh;
}

function drawBox(mesh: InstancedMesh, x: number, y: number, z: number, scale: number) {
  // `count` is both the next free slot and the number drawn, so it has to be set to 0 before each
  // pass. A box's slot can change from frame to frame. The pools are as large as the meshes, so it
  // can't run over.
  mesh.setMatrixAt(mesh.count++, place.makeScale(scale, scale, scale).setPosition(x, y, z));
  mesh.instanceMatrix.needsUpdate = true;
}

export class Meteors {
  private meteors = Array.from({ length: METEOR_COUNT }, makeMeteor);
  private nextMeteor = 0;
  private sparks = Array.from({ length: SPARK_COUNT }, makeSpark);
  private nextSpark = 0;
  private meteorMesh;
  private sparkMesh;

  constructor(
    scene: Scene,
    private onImpact: (x: number, z: number, strength: number) => void,
  ) {
    this.meteorMesh = addBoxes(scene, new BoxGeometry(0.4, 1.2, 0.4), METEOR_COUNT, 1);
    this.sparkMesh = addBoxes(scene, new BoxGeometry(0.8, 0.8, 0.8), SPARK_COUNT, 0.6);
  }

  setColor(warmCore: Color) {
    // Seven tenths of the way to white: a channel of 0.2 becomes 0.76. Copying first leaves the
    // caller's color as it was.
    this.meteorMesh.material.color.copy(warmCore).lerp(WHITE, 0.7);
    this.sparkMesh.material.color.copy(this.meteorMesh.material.color);
  }

  /** Drops a meteor onto a point of the ground. */
  drop(x: number, z: number, strength: number) {
    const meteor = this.meteors[this.nextMeteor];
    this.nextMeteor = (this.nextMeteor + 1) % METEOR_COUNT;
    // The speed is in units per 1/60 s. A strength of 0.5 gives 2.25 to 2.75, so the fall takes
    // about 0.2 to 0.3 seconds.
    Object.assign(meteor, { active: true, x, y: random(30, 40), z, speed: random(1, 1.5) + 2.5 * strength, strength });
  }

  spawnSpark(x: number, y: number, z: number, lift: number) {
    const spark = this.sparks[this.nextSpark];
    this.nextSpark = (this.nextSpark + 1) % SPARK_COUNT;
    // Every field is set anew, because the place may still hold an older spark, even one in
    // flight.
    spark.active = true;
    spark.x = x + random(-0.75, 0.75);
    spark.y = y + random(-0.75, 0.75);
    spark.z = z + random(-0.75, 0.75);
    spark.vx = random(-1, 1);
    spark.vy = random(0, 2) + 10 * lift;
    spark.vz = random(-1, 1);
    spark.life = 0;
    spark.maxLife = random(0.5, 1);
    spark.scale = random(0.2, 0.8);
  }

  /**
   * Meteors go first because they throw up sparks, which then fly and are drawn within the same
   * step.
   */
  update(step: number) {
    this.meteorMesh.count = 0;
    for (const meteor of this.meteors) if (meteor.active) this.fall(meteor, step);
    this.sparkMesh.count = 0;
    for (const spark of this.sparks) if (spark.active) this.fly(spark, step);
  }

  private fall(meteor: ReturnType<typeof makeMeteor>, step: number) {
    const { x, z, speed } = meteor;
    // At a speed of 2.5 and 60 frames a second, a meteor from a height of 35 lands on the 14th
    // step.
    meteor.y -= speed * 60 * step;
    if (meteor.y <= 0) {
      meteor.active = false;
      this.onImpact(x, z, meteor.strength * 1.5);
      // Sparks of an impact shoot up far faster than those of the trail: at a speed of 2.5 their
      // lift is 3.75 against 0.5.
      for (let i = 0; i < 10; i++) this.spawnSpark(x, 0.5, z, speed * 1.5);
    } else if (Math.random() < 0.7) {
      this.spawnSpark(x, meteor.y, z, speed * 0.2);
    }
    // Drawn once more on the ground in the step in which it lands, though it is no longer active.
    drawBox(this.meteorMesh, x, Math.max(0, meteor.y), z, 1.5);
  }

  private fly(spark: ReturnType<typeof makeSpark>, step: number) {
    spark.life += step;
    // Spent sparks leave before they are drawn, so the scale below stays above 0. It shrinks
    // evenly: 0.6 at two fifths of its life is drawn at 0.36.
    if (spark.life >= spark.maxLife) {
      spark.active = false;
      return;
    }
    spark.x += spark.vx * step * 10;
    spark.y += spark.vy * step * 10;
    spark.z += spark.vz * step * 10;
    drawBox(this.sparkMesh, spark.x, spark.y, spark.z, spark.scale * (1 - spark.life / spark.maxLife));
  }
}
