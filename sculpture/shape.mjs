// The skull as a signed distance: how far a point lies outside the bone (or, below 0, inside). Up is +y, the face looks
// towards +z, and a unit is about twelve centimetres, so the measures are those of an anatomy book. Both halves are
// alike: shapes are given for x >= 0.

const { abs, cos, hypot, max, min, sin, sqrt } = Math;

const clamp = (value, low, high) => max(low, min(high, value));
const mix = (a, b, t) => a + (b - a) * t;

// ---- Building blocks ----

// Joins two shapes, or cuts the second out of the first, with a fillet of about k.
const join = (a, b, k) => {
  const h = max(k - abs(a - b), 0) / k;
  return min(a, b) - (h * h * k) / 4;
};
const cut = (a, b, k) => -join(-a, b, k);

const ellipsoid = (x, y, z, [cx, cy, cz, rx, ry, rz]) => {
  const px = (x - cx) / rx;
  const py = (y - cy) / ry;
  const pz = (z - cz) / rz;
  const k = hypot(px, py, pz);
  return (k * (k - 1)) / (hypot(px / rx, py / ry, pz / rz) || 1e-6);
};

// Rounds a row of points off: a curve through all of them, as a longer row.
const curve = (points, pieces = 4) => {
  const rows = [points[0]];
  for (let i = 1; i < points.length; i++) {
    const [a, b, c, d] = [points[i - 2] ?? points[i - 1], points[i - 1], points[i], points[i + 1] ?? points[i]];
    for (let piece = 1; piece <= pieces; piece++) {
      const t = piece / pieces;
      rows.push(
        b.map((_, k) => {
          const bend = 2 * a[k] - 5 * b[k] + 4 * c[k] - d[k];
          return b[k] + (t * (c[k] - a[k] + t * (bend + t * (3 * b[k] - a[k] - 3 * c[k] + d[k])))) / 2;
        }),
      );
    }
  }
  return rows;
};

// A rod through points x, y, z with a radius at each.
const rod = (x, y, z, points) => {
  let nearest = Infinity;
  for (let i = 1; i < points.length; i++) {
    const [ax, ay, az, ar] = points[i - 1];
    const [bx, by, bz, br] = points[i];
    const dx = bx - ax;
    const dy = by - ay;
    const dz = bz - az;
    const t = clamp(((x - ax) * dx + (y - ay) * dy + (z - az) * dz) / (dx * dx + dy * dy + dz * dz), 0, 1);
    nearest = min(nearest, hypot(x - ax - dx * t, y - ay - dy * t, z - az - dz * t) - mix(ar, br, t));
  }
  return nearest;
};

const box = (x, y, z, hx, hy, hz, round) => {
  const qx = abs(x) - hx + round;
  const qy = abs(y) - hy + round;
  const qz = abs(z) - hz + round;
  return hypot(max(qx, 0), max(qy, 0), max(qz, 0)) + min(max(qx, qy, qz), 0) - round;
};

// The dental arch seen from above: half an ellipse with straight ends that run back.
const arch = (x, z, width, depth, centre) => {
  const pz = max(z - centre, 0) / depth;
  const px = x / width;
  const k = hypot(px, pz);
  return (k * (k - 1)) / (hypot(px / width, pz / depth) || 1e-6);
};

// A plate between two heights, from its distance in the plane.
const slab = (flat, y, low, high, round) => {
  const qx = flat + round;
  const qy = abs(y - (low + high) / 2) - (high - low) / 2 + round;
  return hypot(max(qx, 0), max(qy, 0)) + min(max(qx, qy), 0) - round;
};

// ---- Teeth ----

// Width, height and thickness of the crowns from the middle outwards.
const UPPER_TEETH = [
  [0.071, 0.1, 0.045],
  [0.055, 0.088, 0.042],
  [0.062, 0.1, 0.058],
  [0.057, 0.078, 0.072],
  [0.055, 0.072, 0.074],
  [0.082, 0.066, 0.086],
  [0.078, 0.062, 0.084],
];
const LOWER_TEETH = [
  [0.046, 0.085, 0.042],
  [0.05, 0.085, 0.042],
  [0.056, 0.096, 0.054],
  [0.058, 0.078, 0.062],
  [0.06, 0.07, 0.066],
  [0.09, 0.064, 0.082],
  [0.086, 0.06, 0.08],
];

// Stands the teeth side by side along the arch: each with its place, its turn and its size.
function standTeeth(teeth, width, depth, centre) {
  const places = [];
  let reach = 0; // along the arch to the next tooth's near side
  let walked = 0;
  let angle = 0;
  let [x, z] = [0, centre + depth];
  const walkTo = target => {
    while (walked < target) {
      const step = 0.0005;
      if (angle < Math.PI / 2) {
        angle += step / hypot(width * cos(angle), depth * sin(angle));
        x = width * sin(angle);
        z = centre + depth * cos(angle);
      } else {
        z -= step;
      }
      walked += step;
    }
  };
  for (const [w, h, t] of teeth) {
    walkTo(reach + w / 2);
    const turn = angle < Math.PI / 2 ? Math.atan2(sin(angle) / width, cos(angle) / depth) : Math.PI / 2;
    places.push({ x, z, sin: sin(turn), cos: cos(turn), w, h, t });
    reach += w;
  }
  return places;
}

const upperTeeth = standTeeth(UPPER_TEETH, 0.232, 0.345, 0.335);
const lowerTeeth = standTeeth(LOWER_TEETH, 0.215, 0.322, 0.335);

const BITE = -0.722;

// `up` is 1 for the upper row, whose crowns hang down from the gum. The roots show as ridges in the bone.
function toothRow(x, y, z, teeth, up) {
  let crown = Infinity;
  let root = Infinity;
  for (const tooth of teeth) {
    const dx = x - tooth.x;
    const dz = z - tooth.z;
    if (dx * dx + dz * dz > 0.03) continue;
    const along = dx * tooth.cos - dz * tooth.sin;
    const out = dx * tooth.sin + dz * tooth.cos;
    // 0 at the biting edge, 1 at the gum: crowns grow thicker and narrower towards it.
    const height = (up * (y - BITE)) / tooth.h;
    const near = clamp(height, 0, 1);
    const half = tooth.w * (0.475 - 0.1 * near);
    const thick = tooth.t * (tooth.t > 0.05 ? 0.5 : 0.26 + 0.22 * near);
    const middle = y - BITE - (up * tooth.h) / 2;
    const lean = out + 0.012 * near;
    crown = min(crown, box(along, middle, lean, half, tooth.h * 0.56, thick, min(half, thick) * 0.72));
    const rise = clamp(up * (y - BITE) - tooth.h * 0.8, 0, 0.15);
    root = min(root, hypot(along, up * (y - BITE) - tooth.h * 0.8 - rise, out + 0.015 + 0.1 * rise) - tooth.w * 0.36);
  }
  return [crown, root];
}

// ---- Skull ----

const BROW = curve([
  [0.02, 0.01, 0.645, 0.05],
  [0.15, 0.052, 0.645, 0.05],
  [0.3, 0.052, 0.595, 0.047],
  [0.4, -0.02, 0.51, 0.043],
  [0.425, -0.12, 0.47, 0.038],
  [0.412, -0.23, 0.485, 0.046],
]);
const CHEEK_RIM = curve([
  [0.13, -0.3, 0.6, 0.04],
  [0.24, -0.318, 0.59, 0.05],
  [0.35, -0.3, 0.545, 0.066],
  [0.43, -0.272, 0.455, 0.058],
]);
const CHEEK_BUTTRESS = curve([
  [0.42, -0.3, 0.465, 0.05],
  [0.34, -0.375, 0.48, 0.048],
  [0.25, -0.46, 0.47, 0.05],
]);
const CHEEK_ARCH = curve([
  [0.44, -0.275, 0.43, 0.048],
  [0.512, -0.268, 0.28, 0.033],
  [0.54, -0.25, 0.12, 0.031],
  [0.52, -0.228, -0.04, 0.04],
]);
const NOSE_SIDE = curve([
  [0.06, -0.02, 0.62, 0.045],
  [0.1, -0.2, 0.63, 0.042],
  [0.148, -0.36, 0.6, 0.052],
]);
const NOSE_BRIDGE = curve([
  [0, 0, 0.635, 0.05],
  [0, -0.1, 0.668, 0.042],
  [0, -0.228, 0.72, 0.037],
]);
const NOSE_SPINE = [
  [0, -0.478, 0.62, 0.04],
  [0, -0.474, 0.715, 0.014],
];

// The socket narrows inwards, towards the middle; its outer corners hang.
function eyeSocket(x, y, z) {
  const dx = x - 0.25;
  const dy = y + 0.118;
  const dz = z - 0.6;
  const depth = -(dx * 0.36 + dz * 0.933);
  const across = dx * 0.933 - dz * 0.36;
  const u = abs(across * 0.985 - dy * 0.17) / 0.166;
  const v = abs(dy * 0.985 + across * 0.17) / 0.14;
  const size = (u ** 2.7 + v ** 2.7) ** (1 / 2.7);
  const reach = depth > 0 ? sqrt(max(0, 1 - (depth / 0.46) ** 2)) : 1 - 0.5 * depth;
  return (size - reach) * 0.135;
}

function noseHole(x, y, z) {
  const lobe = ellipsoid(x, y, z, [0.046, -0.392, 0.68, 0.06, 0.07, 0.34]);
  const top = ellipsoid(x, y, z, [0, -0.31, 0.7, 0.062, 0.115, 0.32]);
  return join(lobe, top, 0.035);
}

export function skullDistance(x, y, z) {
  x = abs(x);
  // Crown, forehead and the back of the head.
  let d = join(
    ellipsoid(x, y, z, [0, 0.17, -0.16, 0.55, 0.545, 0.6]),
    ellipsoid(x, y, z, [0, 0.15, 0.16, 0.44, 0.47, 0.51]),
    0.16,
  );
  d = join(d, ellipsoid(x, y, z, [0, 0.04, -0.42, 0.42, 0.36, 0.4]), 0.14);
  d = join(d, ellipsoid(x, y, z, [0.26, 0.27, -0.26, 0.28, 0.27, 0.32]), 0.12);
  // The temples' muscles left a flat field with a fine edge.
  d = cut(d, ellipsoid(x, y, z, [0.8, -0.02, 0.1, 0.325, 0.44, 0.62]), 0.035);
  d = cut(d, ellipsoid(x, y, z, [0.6, -0.12, 0.26, 0.2, 0.24, 0.2]), 0.1);
  d = join(d, ellipsoid(x, y, z, [0.42, -0.36, -0.1, 0.075, 0.13, 0.09]), 0.06);
  d = join(d, ellipsoid(x, y, z, [0.345, -0.1, 0.36, 0.06, 0.2, 0.17]), 0.06);
  d = join(d, rod(x, y, z, BROW), 0.09);
  d = join(d, ellipsoid(x, y, z, [0, 0.04, 0.615, 0.12, 0.07, 0.065]), 0.07);

  // The upper jaw, hollow above the tongue.
  let jaw = ellipsoid(x, y, z, [0, -0.36, 0.4, 0.27, 0.3, 0.235]);
  jaw = join(jaw, slab(max(arch(x, z, 0.238, 0.342, 0.335), 0.2 - z), y, -0.632, -0.42, 0.03), 0.08);
  jaw = cut(jaw, ellipsoid(x, y, z, [0, -0.68, 0.3, 0.155, 0.16, 0.3]), 0.03);
  d = join(d, jaw, 0.05);

  d = join(d, rod(x, y, z, CHEEK_RIM), 0.05);
  d = join(d, rod(x, y, z, CHEEK_BUTTRESS), 0.07);
  d = join(d, rod(x, y, z, CHEEK_ARCH), 0.04);
  d = join(d, rod(x, y, z, NOSE_SIDE), 0.045);
  d = join(d, rod(x, y, z, NOSE_BRIDGE), 0.035);

  d = cut(d, eyeSocket(x, y, z), 0.022);
  d = cut(d, noseHole(x, y, z), 0.016);
  d = join(d, box(x, y + 0.37, z - 0.44, 0.009, 0.12, 0.16, 0.006), 0.012);
  d = join(d, rod(x, y, z, NOSE_SPINE), 0.03);
  // Holes for nerves and ears.
  d = cut(d, ellipsoid(x, y, z, [0.235, -0.375, 0.62, 0.016, 0.013, 0.05]), 0.012);
  d = cut(d, ellipsoid(x, y, z, [0.54, -0.245, -0.085, 0.06, 0.03, 0.028]), 0.015);

  if (y < -0.4) {
    const [crown, root] = toothRow(x, y, z, upperTeeth, 1);
    d = join(d, root, 0.03);
    d = join(d, crown, 0.008);
  }
  return d;
}

// ---- Lower jaw ----

// The body from the chin back to the corner: x and z, lower and upper edge, half its thickness.
const BODY = curve([
  [0, 0.6, -1.038, -0.83, 0.046],
  [0.1, 0.588, -1.036, -0.83, 0.047],
  [0.195, 0.515, -1.02, -0.82, 0.049],
  [0.27, 0.4, -0.996, -0.8, 0.05],
  [0.335, 0.27, -0.962, -0.79, 0.048],
  [0.385, 0.14, -0.91, -0.76, 0.038],
]);
// The branch that rises to the joint, from the side: z and y.
const BRANCH = curve(
  [
    [0.005, -0.78],
    [0.05, -0.875],
    [0.15, -0.925],
    [0.29, -0.925],
    [0.37, -0.85],
    [0.315, -0.74],
    [0.268, -0.58],
    [0.265, -0.41],
    [0.228, -0.29],
    [0.19, -0.35],
    [0.14, -0.41],
    [0.095, -0.395],
    [0.07, -0.345],
    [0.06, -0.29],
    [0.01, -0.29],
    [0.0, -0.38],
    [0.015, -0.55],
    [0.0, -0.68],
    [0.005, -0.78],
  ],
  2,
);

function jawBody(x, y, z) {
  let nearest = Infinity;
  for (let i = 1; i < BODY.length; i++) {
    const a = BODY[i - 1];
    const b = BODY[i];
    const dx = b[0] - a[0];
    const dz = b[1] - a[1];
    const t = clamp(((x - a[0]) * dx + (z - a[1]) * dz) / (dx * dx + dz * dz), 0, 1);
    const flat = hypot(x - a[0] - dx * t, z - a[1] - dz * t) - mix(a[4], b[4], t);
    nearest = min(nearest, slab(flat, y, mix(a[2], b[2], t), mix(a[3], b[3], t), 0.042));
  }
  return nearest;
}

function jawBranch(x, y, z) {
  let nearest = Infinity;
  let sign = 1;
  for (let i = 1; i < BRANCH.length; i++) {
    const [az, ay] = BRANCH[i];
    const [bz, by] = BRANCH[i - 1];
    const ez = bz - az;
    const ey = by - ay;
    const pz = z - az;
    const py = y - ay;
    const t = clamp((pz * ez + py * ey) / (ez * ez + ey * ey), 0, 1);
    nearest = min(nearest, hypot(pz - ez * t, py - ey * t));
    if (y >= ay !== y >= by && ez * py > ey * pz === by > ay) sign = -sign;
  }
  // It leans outwards as it rises, and its corner stands out a little.
  const height = clamp((y + 0.92) / 0.6, 0, 1);
  const middle = mix(mix(0.392, 0.44, height), 0.34, clamp((z - 0.2) / 0.2, 0, 1) * (1 - height));
  const off = abs(x - middle) - mix(0.038, 0.012, height);
  const flat = sign * nearest + 0.012;
  return hypot(max(flat, 0), max(off + 0.012, 0)) + min(max(flat, off + 0.012), 0) - 0.012;
}

export function jawDistance(x, y, z) {
  x = abs(x);
  let d = jawBody(x, y, z);
  const rim = max(arch(x, z, 0.238, 0.345, 0.335), -arch(x, z, 0.16, 0.265, 0.335), 0.29 - z);
  d = join(d, slab(rim, y, -0.9, -0.79, 0.025), 0.07);
  d = join(d, jawBranch(x, y, z), 0.09);
  d = join(d, ellipsoid(x, y, z, [0.442, -0.298, 0.034, 0.056, 0.034, 0.038]), 0.07);
  d = join(d, ellipsoid(x, y, z, [0, -0.985, 0.64, 0.075, 0.06, 0.045]), 0.06);
  d = join(d, ellipsoid(x, y, z, [0.08, -1.012, 0.615, 0.06, 0.034, 0.042]), 0.05);
  d = cut(d, ellipsoid(x, y, z, [0.205, -0.92, 0.57, 0.015, 0.012, 0.04]), 0.012);
  const [crown, root] = toothRow(x, y, z, lowerTeeth, -1);
  d = join(d, root, 0.03);
  return join(d, crown, 0.008);
}
