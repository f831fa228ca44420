// Small functions of the particle programs, written in the shading language.

/** `hash(p)`, a number of 0..1 that looks random. */
const SHADER_HASH = `
float hash(float p) {
  return fract(sin(127.1 * p) * 43758.5453123);
}
`;

/** Simplex noise, about -1..1. */
const SHADER_NOISE = `
vec4 permute(vec4 x) {
  return mod((34.0 * x + 1.0) * x, 289.0);
}

float noise(vec3 p) {
  // The four corners of the simplex around p, as offsets from each to p.
  vec3 cell = floor(p + dot(p, vec3(1.0 / 3.0)));
  vec3 a = p - cell + dot(cell, vec3(1.0 / 6.0));
  vec3 above = step(a.yzx, a.xyz);
  vec3 below = 1.0 - above;
  vec3 second = min(above, below.zxy);
  vec3 third = max(above, below.zxy);
  vec3 b = a - second + 1.0 / 6.0;
  vec3 c = a - third + 1.0 / 3.0;
  vec3 d = a - 0.5;

  cell = mod(cell, 289.0);
  vec4 pick = permute(cell.z + vec4(0.0, second.z, third.z, 1.0));
  pick = permute(pick + cell.y + vec4(0.0, second.y, third.y, 1.0));
  pick = permute(pick + cell.x + vec4(0.0, second.x, third.x, 1.0));

  // Their gradients: one of 7 x 7 points on a square, folded to an octahedron.
  pick = mod(pick, 49.0);
  vec4 column = floor(pick / 7.0);
  vec4 x = (2.0 * column - 6.5) / 7.0;
  vec4 y = (2.0 * (pick - 7.0 * column) - 6.5) / 7.0;
  vec4 z = 1.0 - abs(x) - abs(y);
  vec4 fold = step(z, vec4(0.0));
  x -= (2.0 * floor(x) + 1.0) * fold;
  y -= (2.0 * floor(y) + 1.0) * fold;
  vec4 slope = vec4(
    dot(vec3(x.x, y.x, z.x), a),
    dot(vec3(x.y, y.y, z.y), b),
    dot(vec3(x.z, y.z, z.z), c),
    dot(vec3(x.w, y.w, z.w), d)
  ) * inversesqrt(x * x + y * y + z * z);

  vec4 reach = max(0.6 - vec4(dot(a, a), dot(b, b), dot(c, c), dot(d, d)), 0.0);
  reach *= reach;
  return 42.0 * dot(reach * reach, slope);
}
`;

/** `luma(color)` and `notBlack(lum)`. */
const SHADER_COLOR = `
float luma(vec3 color) {
  return dot(color, vec3(0.299, 0.587, 0.114));
}

// 0 for what is as good as black, 1 for everything else.
float notBlack(float lum) {
  return smoothstep(0.025, 0.115, lum);
}
`;
