// What the shaders of both terrains calculate with: this preset's and the workshop wallpaper's, which is built with this
// file as well.

const GROUND_TOOLBOX = `
// A column's own number, 0..1.
float hash(vec2 column) {
  return fract(sin(dot(column, vec2(12.9898, 78.233))) * 43758.5453123);
}

// As smoothstep, which needn't know how to fall: from 0 at a to 1 at b, wherever b lies.
float ramp(float a, float b, float x) {
  float t = clamp((x - a) / (b - a), 0.0, 1.0);
  return t * t * (3.0 - 2.0 * t);
}
`;

/** Simplex noise of the plane, about -1..1. */
const GROUND_NOISE = `
vec3 permute(vec3 x) {
  return mod((34.0 * x + 1.0) * x, 289.0);
}

float noise(vec2 p) {
  // The three corners of the simplex around p, as offsets from each to p.
  vec2 cell = floor(p + (p.x + p.y) * 0.366025403784439);
  vec2 a = p - cell + (cell.x + cell.y) * 0.211324865405187;
  vec2 second = a.x > a.y ? vec2(1.0, 0.0) : vec2(0.0, 1.0);
  vec2 b = a - second + 0.211324865405187;
  vec2 c = a - 0.577350269189626;

  cell = mod(cell, 289.0);
  vec3 pick = permute(cell.y + vec3(0.0, second.y, 1.0));
  pick = permute(pick + cell.x + vec3(0.0, second.x, 1.0));

  // Their gradients: 41 points on a line, folded to a diamond.
  vec3 x = 2.0 * fract(pick / 41.0) - 1.0;
  vec3 y = abs(x) - 0.5;
  x -= floor(x + 0.5);
  vec3 reach = max(0.5 - vec3(dot(a, a), dot(b, b), dot(c, c)), 0.0);
  reach *= reach;
  reach *= reach * (1.79284291400159 - 0.85373472095314 * (x * x + y * y));
  return 130.0 * dot(reach, x * vec3(a.x, b.x, c.x) + y * vec3(a.y, b.y, c.y));
}
`;
