// The skull's programs. They light the bone from fixed directions by a normal that is only guessed from a point's place,
// roughen the teeth, swing the lower jaw open, and let the points breathe with the music and flare on beats. Where
// teeth and jaw are is known from the place, too: the sculpture keeps to this frame. A point has one colour all over, so
// that its pixels cost next to nothing.

const SKULL_VERTEX_SHADER = `
precision highp float;

#define TAU 6.2831853

attribute float seed;
attribute float kind; // from 1 on it belongs to the lower jaw; the fraction is the bone class

uniform float uTime, uPixel, uBass, uMid, uTreble, uBeat, uPointScale, uBloomStrength, uJawOpen, uSkullFlash;
uniform float uColorBoost, uOpacity;
uniform vec3 uColorA, uColorB, uShadow, uLight;

varying vec4 vColor;

const vec2 HINGE = vec2(-0.45, 0.18); // y and z

float hash(float p) {
  return fract(sin(p) * 43758.5453);
}

// From 0 at a to 1 at b, wherever b lies.
float ramp(float x, float a, float b) {
  float t = clamp((x - a) / (b - a), 0.0, 1.0);
  return t * t * (3.0 - 2.0 * t);
}

float lit(vec3 normal, vec3 light) {
  return max(dot(normal, normalize(light)), 0.0);
}

// Every tooth stands a little higher or deeper than its neighbour.
vec3 roughened(vec3 p, float side, float tooth) {
  float teeth = ramp(p.z, 0.48, 0.70) * (1.0 - ramp(side, 0.27, 0.48)) * (1.0 - ramp(abs(p.y + 0.72), 0.18, 0.46));
  float grain = fract(sin(seed * 17.923 + p.y * 31.0) * 24634.6345);
  return p + teeth * vec3(0.0, 0.020 * (tooth - 0.5), 0.012 * (grain - 0.5));
}

// Narrows the jaw towards the chin, turns it about its hinge and lowers it. Its rear corners move less.
vec3 opened(vec3 p, float side) {
  vec3 rest = position;
  float narrow = ramp(rest.y, -0.42, -1.06) * ramp(side, 0.24, 0.62) * (1.0 - ramp(side, 0.78, 1.04));
  p.x *= 1.0 - 0.10 * narrow * ramp(rest.z, 0.16, 0.70);

  float anchor = ramp(side, 0.36, 0.66) * (1.0 - ramp(side, 0.78, 0.98));
  anchor *= ramp(rest.y, -0.34, -0.74) * (1.0 - ramp(rest.z, 0.62, 0.86));
  float motion = 1.0 - 0.32 * anchor;
  float angle = 0.52 * uJawOpen * motion;
  vec2 arm = p.yz - HINGE;
  vec2 turned = HINGE + vec2(arm.x * cos(angle) - arm.y * sin(angle), arm.x * sin(angle) + arm.y * cos(angle));
  p.yz = mix(p.yz, turned, motion);

  float drop = motion * ramp(rest.y, -0.32, -0.88) * (0.58 + 0.04 * ramp(side, 0.18, 0.62));
  float open = clamp(uJawOpen, 0.0, 1.25);
  p.yz += drop * vec2(-0.038 - 0.100 * open, 0.003 + 0.014 * open);
  return p;
}

vec4 shown(float bone, float light, float rim, float glow, float density, float flash) {
  // More colour boost brightens the middle tones.
  float contrast = (clamp(uColorBoost, 0.50, 2.00) - 0.50) / 1.50;
  float tone = clamp(pow(light, mix(1.18, 0.74, contrast)), 0.0, 1.28);
  vec3 color = mix(uColorA, uColorB, clamp(2.0 * (bone - 0.34) + 0.18 * tone, 0.0, 1.0));
  color = mix(uShadow, color, clamp(tone, 0.0, 1.0));
  color = mix(color, uLight, clamp(rim * (0.14 + 0.035 * uBloomStrength + 0.40 * flash), 0.0, 0.54));
  color = mix(color, uLight, clamp(glow * (0.09 + 0.025 * uBloomStrength) + 0.56 * flash, 0.0, 0.68));
  float alpha = clamp(0.20 + 0.44 * tone + 0.40 * density + 0.10 * rim + 0.46 * flash, 0.12, 1.56);
  return vec4(color, uOpacity * alpha);
}

void main() {
  float side = abs(position.x);
  float tooth = hash(seed * 21.731 + floor((position.x + 0.52) * 21.0) * 5.137);
  vec3 p = roughened(position, side, tooth);
  if (kind >= 1.0) p = opened(p, side);

  float drive = ramp(0.44 * uBass + 0.22 * uMid + 0.72 * uBeat, 0.20, 0.82);
  float breath = 0.5 + 0.5 * sin(uTime * (1.05 + 0.30 * uMid) + seed * TAU);
  float bone = fract(kind);
  float flash = clamp(uSkullFlash * (0.68 + 0.32 * breath), 0.0, 1.0);
  float glow = clamp(0.045 * drive + 0.92 * flash + 0.012 * uTreble, 0.0, 1.0);

  vec3 normal = normalize(normalMatrix * normalize(vec3(0.82, 0.68, 1.22) * position + vec3(0.0, 0.0, 0.16)));
  float key = pow(lit(normal, vec3(-0.48, 0.64, 0.60)), 1.18);
  float low = 0.10 * pow(lit(normal, vec3(-0.10, -0.78, 0.34)), 1.34);
  float fill = 0.055 * lit(normal, vec3(0.36, -0.04, 0.64));
  float shade = ramp(dot(normal, normalize(vec3(0.44, -0.06, -0.58))), -0.10, 0.36);
  float rim = pow(lit(normal, vec3(0.88, 0.18, -0.44)), 2.5) * (0.24 + 0.08 * uBloomStrength + 0.62 * flash);

  float dental = ramp(position.z, 0.48, 0.72) * (1.0 - ramp(side, 0.30, 0.54));
  dental *= (1.0 - ramp(abs(position.y + 0.70), 0.18, 0.48)) * (0.62 + 0.20 * tooth);
  float dust = hash(seed * 13.871 + position.x * 19.7 + position.y * 7.1);
  float density = 0.30 + 0.70 * key + 0.24 * rim - 0.24 * shade + 0.025 * dust + 0.08 * flash;
  density = clamp(density, 0.16, 1.20);
  float light = 0.115 + 1.02 * key + low + fill + 0.20 * dental + 0.070 * bone + 0.56 * glow - 0.08 * shade;
  light = clamp(light, 0.035, 1.72);

  vColor = shown(bone, light, rim, glow, density, flash);

  vec4 seen = modelViewMatrix * vec4(p, 1.0);
  float size = 0.84 + 0.22 * density + 0.13 * light + 0.030 * uBloomStrength + 0.18 * flash;
  size *= (0.035 + 0.026 * bone) * uPixel * clamp(uPointScale, 0.48, 2.35);
  gl_Position = projectionMatrix * seen;
  gl_PointSize = clamp(size * 128.0 / max(0.55, -seen.z), 0.95, 7.60);
}
`;

/**
 * Only the alpha of `uMap` counts here; its own colours are ignored, and `gl_PointCoord` spreads
 * the map once over each point's square. The cut at 0.070 tests the map alone, before the point's
 * opacity, so a fading skull keeps the outline of its points and merely blends them more weakly.
 * The alpha in `vColor` may exceed 1, as `shown` lets it reach 1.56 at full opacity: at 1.5, a map
 * value of 0.5 gives 0.75, while 0.8 gives 1.2, which an ordinary 8-bit target stores as 1. Bright
 * points thus grow a broader solid core without growing in size. `vColor` must keep the same type
 * in both programs, or they won't link.
 */
const SKULL_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uMap;

varying vec4 vColor;

void main() {
  float spot = texture2D(uMap, gl_PointCoord).a;
  if (spot < 0.070) discard;
  gl_FragColor = vec4(vColor.rgb, spot * vColor.a);
}
`;
