// The sound terrain's programs. A column is one number that looks random and one height: idle waves, what the bands
// lift, and the ripples. Columns and floating blocks share the program that colours them.

const GROUND_VARYINGS = `
varying vec2 vFace; // 0..1 across each face
varying float vHeight; // within the box, from the bottom (0) to the top (1)
flat varying vec3 vNormal;
// The column's own, so that its pixels have little to work out: how high it stands (0..1), how bright the ripples are
// here (normal, white), its light, the colour of its top, what the top's edges add to it always and now and then, and
// what is left of its body's colour, its haze and its opacity at this distance from the field's centre.
flat varying float vLift;
flat varying vec2 vRing;
flat varying vec3 vGlow, vTop, vEdge;
flat varying float vSparkle;
flat varying vec3 vFar;
`;

/** The light and the colours of a column, from its random number, its distance from the centre, its height and `vRing`. */
const GROUND_LIGHT = `
uniform float uTime, uPresence, uBrilliance, uAir, uWarmth, uBrightness, uSharpness, uGlowIntensity;
uniform vec3 uBaseColor2, uCoolCore, uCoolEdge, uWarmCore, uWarmEdge, uRippleColor;

const vec3 WHITE = vec3(1.0);

// What high columns shine in: warm towards the centre, and white where ripples pass.
vec3 glowColor(float random, float d) {
  float warm = ramp(0.0, 1.0, 1.5 * uWarmth + 0.5 - d / 80.0);
  vec3 core = mix(uCoolCore, uWarmCore, warm);
  vec3 edge = mix(uCoolEdge, uWarmEdge, warm);
  vec3 target = mix(core, edge, fract(11.0 * random));
  target = mix(target, mix(uCoolCore, WHITE, 0.24), 0.6 * uBrightness);
  vec3 glow = mix(uBaseColor2, target, vLift) * uGlowIntensity * vFar.x;
  glow = mix(glow, uRippleColor, clamp(0.82 * vRing.x, 0.0, 0.72));
  return mix(glow, WHITE, vRing.y);
}

void lightColumn(float random, float d, float elevation) {
  vLift = clamp(elevation / 8.0, 0.0, 1.0);
  vFar = vec3(1.0 - ramp(40.0, 75.0, d), 0.35 * ramp(30.0, 65.0, d), 1.0 - ramp(55.0, 78.0, d));
  vGlow = glowColor(random, d);

  float near = mix(ramp(60.0, 30.0, d), 1.0, ramp(0.01, 0.1, vLift));
  float top = ramp(0.0, 0.4, vLift);
  if (fract(31.0 * random) > 0.95 && vLift < 0.1) top += 2.0 * uAir * near;
  vTop = mix(uBaseColor2, vGlow, top);
  vEdge = 0.8 * (top + 0.3) * vGlow;
  // The voice and the cymbals, as flashes and sparkles.
  if (fract(53.0 * random) > 0.98 - 0.1 * ramp(0.3, 1.0, uPresence)) {
    float flicker = 0.5 + 0.5 * sin(40.0 * uTime + 100.0 * random);
    vTop += mix(WHITE, vec3(0.5, 1.0, 1.0), random) * flicker * uPresence * (1.0 + 2.0 * uSharpness) * near;
  }
  vSparkle = fract(89.0 * random + 2.0 * uTime) > 0.98 ? 3.0 * uBrilliance * near : 0.0;
}
`;

/** Where a column stands, by its number along x and z. */
const COLUMN_PLACE = `
uniform float uSide; // columns along one side of the field

vec2 columnPlace(vec2 column) {
  return (column / uSide - 0.5) * ${TERRAIN_BASE_SIZE.toFixed(1)};
}
`;

/** Works out the height and the ripples of each column once, a pixel for each; its box only looks them up. */
const TERRAIN_RELIEF_SHADER = `
precision highp float;

uniform float uTime, uSubBass, uBass, uLowMid, uMid, uHighMid, uEnergy, uAmplitude, uSmoothness, uDensity;
uniform vec4 uRipples[${TERRAIN_RIPPLE_MAX}]; // centre, start, strength; negative for a white one
${COLUMN_PLACE}${GROUND_TOOLBOX}${GROUND_NOISE}
float idleRelief(vec2 p, float inner) {
  float base = 0.5 + 0.5 * noise(0.05 * p + uTime * vec2(0.1, 0.05));
  float wave = 0.5 + 0.5 * sin(0.15 * p.x + 0.1 * p.y - 0.6 * uTime);
  return 0.8 * inner * mix(base, wave, 0.2 + 0.5 * uSmoothness);
}

float audioRelief(vec2 p, float r, float d, float inner) {
  float centre = 5.0 * uSubBass * ramp(25.0, 0.0, d);
  float ragged = d + 5.0 * noise(0.1 * p - vec2(0.0, 0.2 * uTime));
  float disc = 4.0 * uBass * ramp(35.0, 5.0, ragged) * ramp(0.0, 1.0, r + 0.5 * uDensity);
  float hills = 2.5 * uLowMid * (0.5 + 0.5 * noise(0.05 * p + vec2(0.1 * uTime, 0.0)));
  float flow = 3.0 * uMid * max(0.0, sin(0.2 * (p.x + p.y) + 2.0 * noise(0.1 * p) - 2.0 * uTime));
  float outer = 2.5 * uHighMid * ramp(10.0, 45.0, d) * fract(7.7 * r) * step(0.8, fract(13.3 * r));
  float spikes = 5.0 * uEnergy * step(0.99, r);
  // Faint sound leaves the field at rest.
  return uAmplitude * max(0.0, inner * (centre + disc + hills + flow + outer + spikes) - 0.2);
}

// How far the ripples lift, how bright the usual ones are here, and the white ones.
vec3 ripplesAt(vec2 p) {
  vec3 sum = vec3(0.0);
  for (int i = 0; i < ${TERRAIN_RIPPLE_MAX}; i++) {
    vec4 ripple = uRipples[i];
    if (ripple.w == 0.0) continue;
    bool white = ripple.w < 0.0;
    float age = uTime - ripple.z;
    float radius = age * (white ? 18.0 : 13.0);
    float off = distance(p, ripple.xy) - radius;
    float ring = exp(-off * off / (white ? 1.35 : 5.5)) * exp(-radius / (white ? 12.0 : 26.0));
    ring *= abs(ripple.w) * (1.0 - ramp(2.1, 4.8, age));
    sum += ring * (white ? vec3(1.15, 0.0, 1.0) : vec3(3.35, 1.0, 0.0));
  }
  return sum;
}

void main() {
  vec2 p = columnPlace(floor(gl_FragCoord.xy));
  float d = length(p);
  float inner = ramp(60.0, 30.0, d);
  vec3 ripples = ripplesAt(p);
  float elevation = idleRelief(p, inner) + audioRelief(p, hash(p), d, inner) + ripples.x;
  gl_FragColor = vec4(elevation, clamp(ripples.yz, 0.0, 1.0), 1.0);
}
`;

/**
 * Row by row, the instance number picks the row and the vertex number the column in it. With the
 * viewer beyond the middle on the positive side, counting is reversed: of 100 columns, row 0 takes
 * number 99, the nearest. The texel fetched must be the one the relief pass painted for this
 * column, and both hash the same place, so height and colour share one random number. Each column
 * has just one side per axis, mirrored towards the viewer. The bottom stays at 0 while the top
 * stands at 1 plus the relief, so 3 gives 4. Beyond 78 opacity is already 0, so those corners go
 * outside the clip volume.
 */
const TERRAIN_VERTEX_SHADER = `
precision highp float;

uniform highp sampler2D uRelief;
uniform vec2 uViewer; // the camera's place over the field
${COLUMN_PLACE}${GROUND_VARYINGS}${GROUND_TOOLBOX}${GROUND_LIGHT}
// From the nearest row to the farthest, so that hardly a column is painted over.
vec2 columnInTurn(int row, int place) {
  vec2 column = abs(uViewer.x) < abs(uViewer.y) ? vec2(place, row) : vec2(row, place);
  return mix(column, uSide - 1.0 - column, step(0.0, uViewer));
}

void main() {
  vec2 column = columnInTurn(gl_InstanceID, gl_VertexID / ${COLUMN_VERTICES});
  vec2 p = columnPlace(column);
  vec4 relief = texelFetch(uRelief, ivec2(column), 0);
  vFace = uv;
  vNormal = normal;
  vHeight = position.y + 0.5;
  vRing = relief.yz;
  float d = length(p);
  lightColumn(hash(p), d, relief.x);
  // The two sides are those that face the camera. The bottom stays, the top rises.
  p += position.xz * mix(vec2(-1.0), vec2(1.0), step(p, uViewer));
  vec3 lifted = vec3(p.x, vHeight * (1.0 + relief.x), p.y);
  gl_Position = projectionMatrix * modelViewMatrix * vec4(lifted, 1.0);
  // The field is round: what lies outside would be drawn without being seen.
  if (d > 78.0) gl_Position = vec4(0.0, 0.0, 2.0, 1.0);
}
`;

/**
 * Fills the same varyings as the columns do, since both share one fragment shader, but takes the
 * height from the pulse instead of the relief. 20 times the pulse, divided by 8 in lightColumn,
 * means that a block is fully lit from a pulse of 0.4 on. vRing must be set before lightColumn,
 * whose glow reads it. The random number and the distance come from the translation in the
 * instance matrix, so all corners of a block agree, and a block moved along x or z gets another
 * random number. Its height has no part in either, and blocks fade out towards 78 as columns do.
 */
const FLOATING_BLOCK_VERTEX_SHADER = `
precision highp float;

uniform float uPulse;
${GROUND_VARYINGS}${GROUND_TOOLBOX}${GROUND_LIGHT}
void main() {
  vFace = uv;
  vNormal = normal;
  vHeight = position.y + 0.5;
  vRing = uPulse * vec2(0.8, 0.3);
  vec2 p = instanceMatrix[3].xz;
  lightColumn(hash(p), length(p), 20.0 * uPulse);
  gl_Position = projectionMatrix * modelViewMatrix * instanceMatrix * vec4(position, 1.0);
}
`;

/**
 * The normal only tells the top from everything else, so mirrored sides need no correction. A top
 * brightens within its outer 5%, fully so in the last 1%. On a side the glow starts at the head
 * and reaches down half the height at sharpness 0, a sixth at 1. Ripples are added before the
 * haze, so distance dims them too. In shown, a peak up to 0.65 stays as it is, and a higher one
 * approaches 1 without reaching it: at a peak of 1.0, over is 0.35 and the colour is scaled by
 * 0.825. All three channels share that factor, which keeps the hue.
 */
const GROUND_FRAGMENT_SHADER = `
precision highp float;

uniform float uSharpness;
uniform vec3 uBaseColor1, uBaseColor2, uFogColor, uRippleColor;
${GROUND_VARYINGS}${GROUND_TOOLBOX}
vec3 topColor() {
  vec2 rim = vec2(ramp(0.05, 0.01, vFace.x), ramp(0.05, 0.01, vFace.y));
  rim += vec2(ramp(0.95, 0.99, vFace.x), ramp(0.95, 0.99, vFace.y));
  float edge = min(1.0, rim.x + rim.y);
  return vTop + edge * vEdge + (edge > 0.5 ? vSparkle : 0.0);
}

vec3 sideColor() {
  vec3 body = mix(uBaseColor1, uBaseColor2, vHeight * vFar.x);
  float below = 1.0 - vHeight;
  float lit = vLift < 0.02 ? 0.0 : vLift * ramp(0.5 / mix(1.0, 3.0, uSharpness), 0.0, below);
  return mix(body, vGlow, 1.5 * lit) + vGlow * ramp(0.03, 0.0, below) * vLift;
}

// What is brighter than the screen keeps its hue and its edges, where it would run into one white patch.
vec3 shown(vec3 color) {
  float peak = max(color.r, max(color.g, color.b));
  float over = max(0.0, peak - 0.65);
  return color * (1.0 - over * over / (over + 0.35) / max(peak, 0.65));
}

void main() {
  vec3 color = vNormal.y > 0.5 ? topColor() : sideColor();
  color += 0.86 * vRing.x * uRippleColor + 1.2 * vRing.y;
  color = mix(color, mix(uBaseColor1, uBaseColor2, 0.4), vFar.y);
  gl_FragColor = vec4(shown(mix(color, uFogColor, 0.45 * (1.0 - vFar.z))), vFar.z);
}
`;
