// The cover particles' programs. One vertex program serves all presets and both copies of the field; the copy for the
// bloom defines BLOOM and draws larger, softer points.

const PARTICLE_VARYINGS = `varying vec3 vColor;
varying float vBright;
varying float vRipple;
varying float vEdgeBoost;
varying float vAlpha;
// The luminance before grading: what is black in the cover stays black.
varying float vSourceLum;
`;

/**
 * The chunks are pasted below the uniforms, `wave`, `pow2`, `turn` and `cover`, because the
 * shading language needs a name declared before its use. `main` runs exactly one form, picked by
 * comparing `uPreset` halfway between whole numbers, so 4 falls between 3.5 and 4.5. The order
 * after that matters: `grade` reads the `vColor` and `wave` the form left, and `intoMist` then
 * blends over the `vBright` that `grade` set. `pointSize` clamps before the mist, pixel and
 * setting factors, which may exceed its limit. A sheet point at depth 12 gets 36 / 12 = 3, and a
 * full beat alone makes that 3.9.
 */
const PARTICLE_VERTEX_SHADER = `
precision highp float;
precision highp int;

#define PI 3.14159265
#define TAU 6.2831853

attribute vec2 aUv;
attribute float aRand;

uniform float uTime, uBass, uMid, uTreble, uBeat, uEnergy, uBurstAmt, uVinylSpin;
uniform float uPreset, uIntensity, uDepth, uPointScale, uSpeed, uTwist, uColorBoost, uScatter, uCoverRes, uBgFade;
uniform float uBloomSize, uEdgeEnabled, uTintStrength;
uniform vec3 uTintColor;
uniform sampler2D uCoverTex, uPrevCoverTex, uEdgeTex;
uniform float uColorMixT, uHasCover, uHasDepth, uAiBoost;
uniform highp sampler2D uRippleTex;
uniform int uRippleCount;
uniform vec2 uMouseXY, uHandXY;
uniform float uMouseActive, uHandActive, uGestureGrip, uPixel, uLoading;

${PARTICLE_VARYINGS}
// The strongest wave that lifts this point.
float wave = 0.0;

float pow2(float x) {
  return x * x;
}

vec2 turn(vec2 p, float angle) {
  float c = cos(angle);
  float s = sin(angle);
  return vec2(p.x * c + p.y * s, p.y * c - p.x * s);
}

vec2 insideCover(vec2 uv) {
  return clamp(uv, 0.0012, 0.9988);
}

vec3 cover(vec2 uv) {
  uv = insideCover(uv);
  return mix(texture2D(uPrevCoverTex, uv).rgb, texture2D(uCoverTex, uv).rgb, clamp(uColorMixT, 0.0, 1.0));
}
${SHADER_HASH}${SHADER_NOISE}${SHADER_COLOR}${SHEET_FORM}${SOLID_FORMS}${RECORD_FORM}${GALAXY_FORM}
// Pointer, hand and settings push the form about.
vec3 pushed(vec3 p, bool isSheet) {
  if (isSheet && uMouseActive > 0.5) {
    p.z += 0.55 * pow2(max(0.0, 1.0 - distance(p.xy, uMouseXY)));
  }
  if (uHandActive > 0.01) {
    vec2 away = p.xy - uHandXY;
    float r = length(away);
    float push = pow2(max(0.0, 1.55 - r) / 1.55) * uHandActive;
    p += vec3(0.28 * push * away / max(0.001, r), 1.10 * push);
  }
  if (uGestureGrip > 0.001) {
    float grip = clamp(uGestureGrip, 0.0, 1.0);
    float sway = 0.5 + 0.5 * sin(2.2 * uTime + TAU * aRand);
    p.xy *= mix(1.0, 0.66 + 0.035 * sway, grip);
    p.z += grip * (0.18 + 0.22 * uBass + 0.10 * sway);
  }
  if (uScatter > 0.001) {
    p.xy += vec2(cos(TAU * aRand), sin(TAU * aRand)) * uScatter * (0.05 + 0.10 * uTreble);
  }
  if (isSheet && uTwist > 0.001) p.xy = turn(p.xy, 0.6 * uTwist * p.z);
  return p;
}

// Sets all that the fragment program needs of the point's colour.
void grade(float edge, float foreground) {
  bool isSheet = uPreset < 0.5;
  bool isRecord = uPreset > 3.5 && uPreset < 4.5;
  bool isCalm = uPreset > 3.5;
  vec3 color = max(vColor, 0.0);
  vSourceLum = luma(color);
  float lit = notBlack(vSourceLum);
  vEdgeBoost = edge * (isCalm ? 0.22 : 1.0) * lit;

  color = pow(color, vec3(1.0 / max(0.35, uColorBoost)));
  color += 0.20 * edge * (isCalm ? 0.20 : 0.50) * lit;
  float brightest = max(color.r, max(color.g, color.b));
  vColor = mix(color, uTintColor * max(0.24, 1.12 * brightest), clamp(uTintStrength, 0.0, 1.0) * lit);

  if (isRecord) {
    vBright = 0.94 + 0.64 * wave + 0.08 * uBass + 0.12 * edge + 0.05 * uEnergy + 0.16 * uBeat + 0.16 * uBurstAmt;
  } else if (isCalm) {
    vBright = 0.94 + 0.34 * wave + 0.020 * uBass + 0.026 * uEnergy + 0.025 * uBurstAmt;
  } else {
    vBright = 0.82 + 0.55 * wave + 0.10 * uBass + 0.30 * edge + 0.05 * uEnergy + 0.40 * uBurstAmt;
  }
  if (isSheet && uHasDepth > 0.5) vBright *= mix(1.0, 0.55, uBgFade * (1.0 - foreground));
  vBright += 0.22 * uGestureGrip;
  vRipple = clamp(1.5 * wave, 0.0, 1.0);
}

// Blends the point into the drifting mist that stands for loading; gives the factor of its size.
float intoMist(inout vec3 p) {
  if (uLoading <= 0.001) return 1.0;
  float seed = hash(931.7 * aRand);
  float layer = floor(4.0 * seed);
  float depth = (layer + 0.5) / 4.0;
  float angle = TAU * aRand + uTime * (0.16 + 0.18 * seed) + 1.85 * noise(vec3(2.1 * aRand, 0.24 * uTime, 2.0));
  float radius = mix(1.35, 3.15, sqrt(hash(127.3 * aRand))) * (1.0 + 0.13 * sin(0.42 * uTime + 7.0 * aRand));
  vec2 curl = vec2(noise(vec3(4.1 * aRand, 0.32 * uTime, 3.0)), noise(vec3(4.7 * aRand, 0.30 * uTime, 8.0)));
  float breath = 0.5 + 0.5 * sin(uTime * (0.82 + 0.55 * seed) + 17.0 * aRand);
  float ribbon = sin(angle * (1.35 + 0.55 * depth) + 0.34 * uTime + 4.0 * seed);
  float glow = smoothstep(0.88, 0.997, hash(1501.0 * aRand + 17.0 * layer));

  vec3 place = vec3(
    cos(angle) * radius * (1.24 + 0.16 * curl.x) + 0.72 * curl.x,
    sin(0.82 * angle + 0.25 * ribbon) * radius * (0.56 + 0.10 * depth) + 0.62 * curl.y,
    (depth - 0.5) * 4.85 + 0.56 * curl.x + 0.36 * breath + 0.24 * ribbon
  );
  vec3 color = mix(vec3(0.62, 0.86, 0.84), vec3(0.36, 0.46, 0.78), seed);
  color = mix(color, vec3(0.94, 1.0, 0.97), glow * (0.45 + 0.35 * breath));
  float bright = 0.20 + 0.18 * breath + 0.06 * abs(curl.x) + glow * (0.72 + 0.24 * abs(ribbon));
  float alpha = 0.08 + 0.11 * breath + 0.11 * (0.34 + 0.66 * glow) + 0.30 * glow;
  float size = 1.26 + 0.24 * breath + 0.14 * abs(ribbon) + 0.78 * glow;

  p = mix(p, place, uLoading);
  vColor = mix(vColor, color, 0.78 * uLoading);
  vBright = mix(vBright, bright, uLoading);
  vAlpha = mix(vAlpha, alpha, uLoading);
  return mix(1.0, size, uLoading);
}

// Before the pixel ratio.
float pointSize(float depth, float edge) {
  float size = 36.0 / max(0.5, depth);
  if (uPreset > 4.5) {
    size *= 1.05 + 0.070 * uBass + 0.046 * uMid + 0.060 * uTreble + 0.090 * uBurstAmt + 0.055 * uBeat;
    return clamp(size, 1.00, 5.45);
  }
  if (uPreset > 3.5) {
    size *= 0.90 + 0.62 * (0.30 * uBass + 0.18 * uMid + 0.22 * uTreble + 0.30 * uBeat);
    return clamp(size, 1.05, 3.90);
  }
  return clamp(size * (1.0 + 0.7 * wave + 0.55 * edge + 0.30 * uBeat + 0.5 * uBurstAmt), 1.05, 4.95);
}

void main() {
  float t = uTime * uSpeed;
  float gain = 1.6 * uIntensity;
  vec3 art = cover(aUv);
  vec3 relief = texture2D(uEdgeTex, insideCover(aUv)).rgb;
  vec3 plain = mix(vec3(0.36, 0.28, 0.72), mix(vec3(0.85, 0.55, 0.95), vec3(0.45, 0.78, 0.95), aUv.x), aUv.y);
  vColor = mix(plain, art, uHasCover);
  vAlpha = 1.0;

  bool isSheet = uPreset < 0.5;
  float edge = uEdgeEnabled * relief.g;
  vec3 p;
  if (isSheet) {
    p = sheetForm(t, gain, relief.r);
  } else if (uPreset < 1.5) {
    p = tunnelForm(t, gain, plain);
  } else if (uPreset < 2.5) {
    p = planetForm(t, gain);
  } else if (uPreset < 3.5) {
    p = voidForm();
  } else if (uPreset < 4.5) {
    p = recordForm(gain, art, plain);
    edge *= mix(1.0, 0.42, recordSoftening());
  } else {
    p = galaxyForm(t, art);
  }

  p = pushed(p, isSheet);
  grade(edge, relief.b);
  float mistSize = intoMist(p);
  vec4 seen = modelViewMatrix * vec4(p, 1.0);
  gl_Position = projectionMatrix * seen;
  gl_PointSize = pointSize(-seen.z, edge) * mistSize * uPixel * uPointScale;
#ifdef BLOOM
  gl_PointSize *= uBloomSize;
#endif
}
`;

/**
 * Dividing by the brightest channel holds bright points back: at `vBright` 1.5 a white point ends
 * at 1.5 / 1.4 = 1.07, while a grey one of 0.2 rises to 0.3 / 1.08 = 0.28, nearly the full gain.
 * The rim is measured with `r`, which is 1 at the middle of the square's sides and about 1.41 in
 * its corners. `lum` is taken once, before either rim is mixed in, and the two ranges meet at
 * 0.50, so a point gets a dark rim or a light one but not both. `lit` is 0 for black parts of the
 * cover, which therefore get no rim.
 */
const PARTICLE_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uDotTex;
uniform float uAlpha, uParticleDim;

${PARTICLE_VARYINGS}${SHADER_COLOR}
void main() {
  float spot = texture2D(uDotTex, gl_PointCoord).a;
  if (spot < 0.02) discard;
  // A beat lights dark parts of the cover more than bright ones: lit alike, the picture would drown in white.
  vec3 color = vColor * vBright;
  color /= 1.0 + 0.8 * max(vBright - 1.0, 0.0) * max(vColor.r, max(vColor.g, vColor.b));
  color = mix(color, 1.3 * color + 0.05, 0.35 * vEdgeBoost);
  color = mix(color, 1.2 * color, 0.4 * vRipple);

  // A dark rim around bright points and a light one around dark points: both read on any background.
  float lit = notBlack(vSourceLum);
  float r = 2.0 * distance(gl_PointCoord, vec2(0.5));
  float rim = smoothstep(0.44, 0.94, r) * (1.0 - smoothstep(0.94, 1.08, r)) * spot;
  float lum = luma(color);
  color = mix(color, vec3(0.0), 0.38 * rim * smoothstep(0.50, 0.82, lum) * lit);
  color = mix(color, vec3(1.0), 0.20 * rim * (1.0 - smoothstep(0.20, 0.50, lum)) * lit);
  gl_FragColor = vec4(clamp(color, 0.0, 1.6), spot * uAlpha * uParticleDim * vAlpha);
}
`;

/**
 * This runs on the enlarged copy, which is blended additively, so alpha here says how much light a
 * point adds to the picture. Squaring `spot` draws the light towards the middle: where the dot has
 * 0.5, only 0.25 is left. Points that were black in the cover keep 0.08 of their shine, or dark
 * areas would turn grey under many overlapping dots. A full ripple raises the alpha by 65 percent.
 * `vBright` counts only in part: 1 gives a factor of 1.17 and 2 gives 1.79. The varyings come from
 * the same text as in the vertex program, because both sides must declare them alike.
 */
const BLOOM_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uDotTex;
uniform float uAlpha, uParticleDim, uBloomStrength;

${PARTICLE_VARYINGS}${SHADER_COLOR}
void main() {
  float spot = texture2D(uDotTex, gl_PointCoord).a;
  if (spot < 0.01) discard;
  vec3 color = vColor * (0.55 + 0.62 * vBright);
  color = clamp(color + 0.35 * vEdgeBoost * vec3(0.22, 0.18, 0.10), 0.0, 1.8);
  float alpha = spot * spot * uAlpha * uBloomStrength * uParticleDim * vAlpha;
  alpha *= 0.55 * (1.0 + 0.65 * vRipple) * mix(0.08, 1.0, notBlack(vSourceLum));
  gl_FragColor = vec4(color, alpha);
}
`;
