// Makes the skull's points, client/assets/skull-decimation-points.bin: `node sculpture/skull.mjs`, a minute or two.
//
// The player lights the points by their place alone, so the relief has to lie in the points themselves: where the bone
// catches light they stand close and are large, and hollows are left empty. Every run gives the same file.
import { writeFile } from 'node:fs/promises';
import { jawDistance, skullDistance } from './shape.mjs';

const POINTS = 150_000;
const TRIES = 13_000_000;
const OUT = new URL('../client/assets/skull-decimation-points.bin', import.meta.url);

const { abs, hypot, max, min, sqrt } = Math;
const clamp = (value, low, high) => max(low, min(high, value));
const ramp = (value, from, to) => {
  const t = clamp((value - from) / (to - from), 0, 1);
  return t * t * (3 - 2 * t);
};

// A number of 0..1 from a seed that goes on from call to call.
let randomState = 20_260_621;
const random = () => {
  randomState = (randomState + 0x6d2b79f5) | 0;
  let t = Math.imul(randomState ^ (randomState >>> 15), 1 | randomState);
  t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
  return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
};

// The distances of one half on a grid, from which directions and shadows are read fast.
const STEP = 0.01;
const LOW = [0, -1.12, -0.94];
const SIZE = [72, 194, 176];

function bake(distance) {
  const grid = new Float32Array(SIZE[0] * SIZE[1] * SIZE[2]);
  let at = 0;
  for (let k = 0; k < SIZE[2]; k++) {
    for (let j = 0; j < SIZE[1]; j++) {
      for (let i = 0; i < SIZE[0]; i++) {
        grid[at++] = distance(LOW[0] + i * STEP, LOW[1] + j * STEP, LOW[2] + k * STEP);
      }
    }
  }
  return grid;
}

function read(grid, x, y, z) {
  const u = clamp((abs(x) - LOW[0]) / STEP, 0, SIZE[0] - 1.001);
  const v = clamp((y - LOW[1]) / STEP, 0, SIZE[1] - 1.001);
  const w = clamp((z - LOW[2]) / STEP, 0, SIZE[2] - 1.001);
  const [i, j, k] = [u | 0, v | 0, w | 0];
  const row = SIZE[0];
  const layer = SIZE[0] * SIZE[1];
  const at = i + j * row + k * layer;
  const along = index => grid[index] + (grid[index + 1] - grid[index]) * (u - i);
  const across = index => along(index) + (along(index + row) - along(index)) * (v - j);
  return across(at) + (across(at + layer) - across(at)) * (w - k);
}

function normalAt(grid, x, y, z) {
  const reach = 0.008;
  const nx = read(grid, x + reach, y, z) - read(grid, x - reach, y, z);
  const ny = read(grid, x, y + reach, z) - read(grid, x, y - reach, z);
  const nz = read(grid, x, y, z + reach) - read(grid, x, y, z - reach);
  const length = hypot(nx, ny, nz) || 1;
  return [nx / length, ny / length, nz / length];
}

// ---- The pose ----

// The player looks up at the skull from below. It bows its head a little to that, and fits between the window's edges.
const BOW = 0.14;
const SCALE = 0.85;
const BITE = { y: -0.722, z: 0.675 };
const POSED_BITE = { y: -0.72, z: 0.62 };
const [bowCos, bowSin] = [Math.cos(BOW), Math.sin(BOW)];

const pose = ([x, y, z]) => {
  const up = SCALE * (y - BITE.y);
  const out = SCALE * (z - BITE.z);
  return [SCALE * x, POSED_BITE.y + up * bowCos - out * bowSin, POSED_BITE.z + up * bowSin + out * bowCos];
};
const unpose = ([x, y, z]) => {
  const up = (y - POSED_BITE.y) / SCALE;
  const out = (z - POSED_BITE.z) / SCALE;
  return [x / SCALE, BITE.y + up * bowCos + out * bowSin, BITE.z - up * bowSin + out * bowCos];
};

// Where the player's camera usually stands, in the skull's own frame, and how far it has the mouth open.
const CAMERA = unpose([0, -1.67, 1.71]);
const [jawCos, jawSin] = [Math.cos(0.32), Math.sin(0.32)];
const HINGE = unpose([0, -0.45, 0.18]);
const DROP = 0.055;
const openJaw = ([x, y, z]) => {
  const up = y - HINGE[1];
  const out = z - HINGE[2];
  return [x, HINGE[1] + up * jawCos - out * jawSin - DROP, HINGE[2] + up * jawSin + out * jawCos];
};
const closeJaw = ([x, y, z]) => {
  const up = y + DROP - HINGE[1];
  const out = z - HINGE[2];
  return [x, HINGE[1] + up * jawCos + out * jawSin, HINGE[2] - up * jawSin + out * jawCos];
};

// ---- Light and shadow ----

// A lamp in front of the face, a little above and to the left.
const LAMP = [-0.3, 0.3, 0.906];

// How bright the lamp leaves a place on a shape, 0..1: dark in hollows, brighter on ridges.
function toneAt(grid, [x, y, z]) {
  const [nx, ny, nz] = normalAt(grid, x, y, z);
  let hidden = 0;
  for (let i = 1; i <= 7; i++) {
    const away = 0.008 + 0.0085 * i * i;
    hidden += max(0, away - read(grid, x + nx * away, y + ny * away, z + nz * away)) / away / 7;
  }
  let ridge = -0.12;
  for (const reach of [0.014, 0.03]) {
    for (const side of [-reach, reach]) {
      const around = read(grid, x + side, y, z) + read(grid, x, y + side, z) + read(grid, x, y, z + side);
      ridge += (1.6 * around) / 6 / reach;
    }
  }
  const open = clamp(1 - 1.35 * hidden, 0, 1);
  const facing = 0.5 + 0.5 * (nx * LAMP[0] + ny * LAMP[1] + nz * LAMP[2]);
  const enamel = z > 0.25 && abs(y - BITE.y) < 0.09 ? 1.3 : 1;
  return clamp(enamel * open ** 1.5 * (0.19 + 0.81 * facing ** 2.2) * (1 + clamp(ridge, -0.35, 0.5)), 0, 1);
}

// How much of a place is left to be seen. The player draws no solid bone, so what lies behind the face would shine
// through it, and worst of all through the eyes.
function presenceAt(place, normal) {
  const way = place.map((value, i) => value - CAMERA[i]);
  const length = hypot(...way);
  for (let gone = 0.6; gone < length - 0.03;) {
    const here = CAMERA.map((value, i) => value + (way[i] * gone) / length);
    const toSkull = read(skullGrid, ...here);
    const closed = closeJaw(here);
    const toJaw = read(jawGrid, ...closed);
    if (min(toSkull, toJaw) < 0.004) {
      const front = toSkull < toJaw ? toneAt(skullGrid, here) : toneAt(jawGrid, closed);
      // Seen from its edge, a surface would draw a line across the face. Only the crown may: it's above all that.
      const facing = abs(way.reduce((sum, value, i) => sum + value * normal[i], 0)) / length;
      return 0.03 + 0.67 * ramp(front, 0.12, 0.45) * max(facing ** 1.5, ramp(place[1], 0.1, 0.3));
    }
    gone += max(0.004, 0.9 * min(toSkull, toJaw));
  }
  return 1;
}

// ---- The points ----

// Strews candidates over a surface, the more the brighter and the better seen a place is.
function strew(grid, isJaw, tries) {
  const cells = [];
  for (let at = 0; at < grid.length; at++) if (abs(grid[at]) < 1.5 * STEP) cells.push(at);
  const found = [];
  // Each try hits a shell around the surface or misses it.
  for (; tries > 0; tries--) {
    const at = cells[(random() * cells.length) | 0];
    const x = LOW[0] + ((at % SIZE[0]) + random() - 0.5) * STEP;
    const y = LOW[1] + ((((at / SIZE[0]) | 0) % SIZE[1]) + random() - 0.5) * STEP;
    const z = LOW[2] + (((at / (SIZE[0] * SIZE[1])) | 0) + random() - 0.5) * STEP;
    const side = random() < 0.5 ? -1 : 1;
    const chance = random();
    if (x < 0 || abs(read(grid, x, y, z)) > 0.6 * STEP) continue;
    const place = ontoSurface((...at) => read(grid, ...at), grid, [x * side, y, z]);
    const tone = toneAt(grid, place);
    let weight = clamp(1.2 * tone ** 1.5 - 0.006, 0, 1);
    if (chance > weight) continue;
    weight *= presenceAt(isJaw ? openJaw(place) : place, normalAt(grid, ...place));
    if (chance < weight) found.push({ place, isJaw, tone, weight });
  }
  return found;
}

function ontoSurface(distance, grid, [x, y, z]) {
  for (let pass = 0; pass < 2; pass++) {
    const normal = normalAt(grid, x, y, z);
    const off = distance(x, y, z);
    x -= normal[0] * off;
    y -= normal[1] * off;
    z -= normal[2] * off;
  }
  return [x, y, z];
}

// Keeps points that have room around them: the heavier, the less they need.
function thinOut(candidates, spacing) {
  const cell = spacing * 3;
  const seats = new Map();
  const seatOf = (i, j, k) => (i * 1024 + j) * 1024 + k;
  const hasRoom = ({ place: [x, y, z] }, room, i, j, k) => {
    for (let a = i - 1; a <= i + 1; a++) {
      for (let b = j - 1; b <= j + 1; b++) {
        for (let c = k - 1; c <= k + 1; c++) {
          for (const other of seats.get(seatOf(a, b, c)) ?? []) {
            const apart = min(room, other.room);
            const [ox, oy, oz] = other.place;
            if ((ox - x) ** 2 + (oy - y) ** 2 + (oz - z) ** 2 < apart * apart) return false;
          }
        }
      }
    }
    return true;
  };
  return candidates.filter(point => {
    const [i, j, k] = point.place.map(value => Math.floor((value + 2) / cell));
    point.room = min(spacing / sqrt(point.weight), cell);
    if (!hasRoom(point, point.room, i, j, k)) return false;
    const seat = seatOf(i, j, k);
    if (!seats.has(seat)) seats.set(seat, []);
    seats.get(seat).push(point);
    return true;
  });
}

const skullGrid = bake(skullDistance);
const jawGrid = bake(jawDistance);
const candidates = [...strew(skullGrid, false, 0.75 * TRIES), ...strew(jawGrid, true, 0.25 * TRIES)];
for (const point of candidates) point.turn = random();
candidates.sort((a, b) => a.turn - b.turn);

let tight = 0.0005;
let loose = 0.01;
let points = [];
while (abs(points.length - POINTS) > POINTS * 0.01 && loose - tight > 1e-5) {
  const spacing = (tight + loose) / 2;
  points = thinOut(candidates, spacing);
  if (points.length > POINTS) tight = spacing;
  else loose = spacing;
}
for (const point of points) {
  const [distance, grid] = point.isJaw ? [jawDistance, jawGrid] : [skullDistance, skullGrid];
  point.place = ontoSurface(distance, grid, point.place);
}

// Points don't hide each other, they're painted over: the far ones first.
const farness = ({ place, isJaw }) => hypot(...(isJaw ? openJaw(place) : place).map((value, i) => value - CAMERA[i]));
for (const point of points) point.farness = farness(point);
points.sort((a, b) => b.farness - a.farness);

const file = new Float32Array(points.length * 5);
points.forEach(({ place, isJaw, tone }, i) => {
  const bone = clamp(0.02 + 0.88 * ramp(tone, 0.05, 0.85) + 0.1 * (random() - 0.5), 0, 0.98);
  // Short numbers pack well, in the repository and on their way.
  const short = (value, steps) => Math.round(value * steps) / steps;
  const kind = short(bone, 64) + (isJaw ? 1 : 0);
  file.set([...pose(place).map(value => short(value, 8192)), kind, short(random(), 256)], i * 5);
});
await writeFile(OUT, new Uint8Array(file.buffer));
console.log(`${points.length} points of ${candidates.length} candidates`);
