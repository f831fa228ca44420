// The form that each visual preset gives the cover particles, in the shading language. Every form places a point and
// may set its colour `vColor`, its opacity `vAlpha` and `wave`, which later drives brightness, glow and size.
// `art` is the cover's colour at the point, `plain` the one that stands for a missing cover.

/** Preset 0: the cover as a sheet. */
const SHEET_FORM = `
// Several ripples meet on every beat: together they may lift the cover, not tear it past the camera. Its light follows
// the full wave.
const float RIPPLE_HEIGHT = 0.18;

// A bulge and a ring that runs out from it, for every ripple that lives.
float rippleHeight(vec2 p) {
  float height = 0.0;
  for (int i = 0; i < min(uRippleCount, ${RIPPLE_MAX}); i++) {
    vec4 ripple = texelFetch(uRippleTex, ivec2(0, i), 0);
    float age = ripple.z;
    if (ripple.w < 0.005 || age < 0.0 || age > 2.0) continue;
    float r = distance(p, ripple.xy);
    float life = age / 2.0;
    float width = 0.55 + 0.80 * age;
    float bulge = exp(-r * r / (2.0 * width * width)) * (1.0 - smoothstep(0.0, 0.55, life));
    float front = (r - 2.10 * age) / (0.40 + 0.22 * age);
    float envelope = smoothstep(0.0, 0.06, age) * (1.0 - smoothstep(0.7, 1.0, life));
    float value = (2.4 * bulge + 1.30 * exp(-front * front)) * envelope * ripple.w;
    height += value;
    wave = max(wave, abs(value));
  }
  return RIPPLE_HEIGHT * height;
}

// The cover as a sheet that the music lifts.
vec3 sheetForm(float t, float gain, float depth) {
  vec2 p = position.xy;
  float swell = 0.6 * noise(vec3(1.4 * p, 0.55 * t)) + 0.4 * noise(vec3(2.8 * p + vec2(5.0, -3.0), 0.85 * t));
  float z = 1.30 * rippleHeight(p);
  z += swell * uMid * 0.55 * (0.55 + 0.45 * noise(vec3(0.4 * p, 0.18 * t))) * gain;
  z += noise(vec3(6.5 * p, 3.5 * t + 4.0 * aRand)) * uTreble * 0.18 * gain;
  z += noise(vec3(0.35 * p, 0.4 * t)) * uBass * 0.42 * gain;
  z += (depth - 0.5) * uAiBoost * uDepth * 1.40 * uHasDepth;
  return vec3(p, z);
}
`;

/** Presets 1 to 3: tunnel, planet and nothing at all. */
const SOLID_FORMS = `
// The cover around a tube, along which the points run away from the viewer.
vec3 tunnelForm(float t, float gain, vec3 plain) {
  float angle = TAU * aUv.x + 0.12 * t;
  float flow = fract(aUv.y - 0.08 * t * (1.0 + 0.55 * uBass));
  float z = (flow - 0.5) * 9.0;
  float radius = 2.0 - 0.28 * uBass * gain;
  radius += sin(5.0 * angle + 1.4 * z + 2.2 * t) * 0.10 * (uMid + uTreble) * gain;
  vColor = mix(plain, cover(vec2(aUv.x, flow)), uHasCover) * (0.4 + 0.7 * smoothstep(-4.5, 4.5, z));
  return vec3(radius * cos(angle), radius * sin(angle), z);
}

// The cover on a globe.
vec3 planetForm(float t, float gain) {
  float longitude = TAU * aUv.x;
  float latitude = (aUv.y - 0.5) * PI;
  float radius = 2.2 * (1.0 + 0.35 * uBass * gain);
  radius += noise(vec3(1.5 * longitude, 1.5 * latitude, 0.7 * t)) * uTreble * 0.85 * gain;
  vec2 around = turn(cos(latitude) * vec2(cos(longitude), sin(longitude)), 0.18 * t);
  return radius * vec3(around.x, sin(latitude), around.y);
}

// Nothing to see: the room belongs to the user's background.
vec3 voidForm() {
  vColor = vec3(0.0);
  vAlpha = 0.0;
  return vec3((aUv - 0.5) * 0.01, -90.0);
}
`;

/** Preset 4: the record. */
const RECORD_FORM = `
float recordSoftening() {
  return smoothstep(1.08, 1.55, uCoverRes);
}

vec3 softCover(vec2 uv, float softening) {
  vec3 color = cover(uv);
  if (softening <= 0.001) return color;
  vec2 d = vec2(0.0026, 0.0);
  vec3 around = cover(uv + d) + cover(uv - d) + cover(uv + d.yx) + cover(uv - d.yx);
  return mix(color, 0.25 * around, 0.42 * softening);
}

// A turning record whose label is the cover.
vec3 recordForm(float gain, vec3 art, vec3 plain) {
  const float LABEL = 1.18;
  float bass = smoothstep(0.08, 0.78, uBass + 0.82 * uBeat);
  float treble = smoothstep(0.05, 0.46, uTreble);
  float softening = recordSoftening();
  float edgeGuard = mix(1.0, 0.38, softening);
  float depthGuard = mix(1.0, 0.44, softening);
  float grooveGuard = mix(1.0, 0.48, softening);
  float beatGuard = mix(1.0, 0.36, softening);

  vec2 p = (aUv - 0.5) * 5.12;
  float d = length(p);
  float label = 1.0 - smoothstep(LABEL - 0.012, LABEL + 0.018, d);
  float border = exp(-pow2((d - LABEL) / 0.064)) * edgeGuard;
  float z;

  if (label > 0.02) {
    vec3 picture = mix(plain, softCover(p / (2.0 * LABEL) + 0.5, softening), uHasCover);
    vColor = mix(picture * (1.02 + 0.10 * (1.0 - smoothstep(0.0, LABEL, d))), vec3(1.0), 0.54 * border);
    z = 0.040 + 0.026 * border * depthGuard + 0.018 * uBeat * beatGuard;
    wave = 0.30 * border + (0.075 * bass + 0.075 * uBeat) * beatGuard;
  } else {
    float rim = exp(-pow2((d - 2.41) / 0.055)) * edgeGuard;
    // 0 at the label, 1 at the record's edge.
    float outward = clamp((d - LABEL) / 1.28, 0.0, 1.0);
    float groove = 0.5 + 0.5 * sin((d - LABEL) * mix(98.0, 58.0, softening));
    float fine = 0.5 + 0.5 * sin((d - LABEL) * mix(170.0, 92.0, softening) + 3.0 * aRand);
    float spot = floor((atan(p.y, p.x) + PI) * 38.0) + 2.1 * floor(72.0 * d);
    float glint = smoothstep(0.82, 0.995, hash(spot)) * treble * grooveGuard;
    vec3 vinyl = vec3(0.052, 0.054, 0.058) + (0.052 * groove + 0.026 * fine) * grooveGuard;
    vinyl = mix(vinyl, 0.32 * art, 0.18 * (1.0 - outward));
    vColor = mix(vinyl, vec3(0.92, 0.94, 0.94), max(0.92 * border, 0.26 * rim));
    vColor = mix(vColor, vec3(1.0), glint * (0.06 + 0.12 * border));
    z = 0.010 * groove * grooveGuard + 0.024 * border * depthGuard + 0.016 * bass * outward * gain * beatGuard;
    z += 0.010 * glint;
    wave = 0.32 * border + 0.12 * rim + 0.10 * glint + (0.11 * bass + 0.08 * uBeat) * outward * beatGuard;
  }

  vAlpha = 1.0 - smoothstep(2.44, 2.51, d);
  return vec3(turn(p, uVinylSpin) * (1.0 + (0.012 * bass + 0.026 * uBeat) * beatGuard), z);
}
`;

/** Preset 5 and all after it: the star river. */
const GALAXY_FORM = `
// About six ribbons of light, each with a bright ridge, along which the points drift.
vec3 auroraForm(float t, vec3 art, float bass, float mid, float treble) {
  float x = aUv.x;
  float y = aUv.y;
  float warp = 0.11 * noise(vec3(0.42 * x, 1.7 * y, 0.026 * t)) + 0.045 * (hash(73.1 * aRand) - 0.5);
  float lane = clamp(y + warp, 0.0, 0.80) / 0.80 * 5.65 + 0.62 * noise(vec3(0.82 * x, 2.25 * y, 0.032 * t));
  float band = floor(lane);
  float local = fract(lane + 0.18 * hash(9.13 * band + 2.4 * aRand));
  float b = clamp((band + 0.5) / 5.65, 0.0, 1.0);
  float seed = hash(19.17 * band + 31.0 * aRand);

  float flow = fract(x + t * (0.0034 + 0.0038 * b + 0.0022 * seed) + 0.53 * seed);
  float arc = (flow - 0.5) * PI * (1.35 + 0.72 * b + 0.24 * seed);
  float arm = sin(arc + 2.2 * b + 5.3 * seed);
  float radius = 9.2 + 11.8 * b + 6.0 * seed + 2.9 * local;
  float phase = flow * TAU * (0.55 + 0.24 * b + 0.10 * seed) + t * (0.010 + 0.007 * b) + 5.7 * seed;
  float broad = 0.92 * sin(phase);
  float fine = 0.045 * sin(phase * (1.36 + 0.62 * seed) - 0.044 * t + 5.0 * seed);
  float ridge = exp(-pow2((local - (0.43 + 0.18 * (seed - 0.5))) / (0.25 + 0.04 * seed)));
  float ripple = 0.74 * noise(vec3(1.18 * flow + seed, 2.0 * b, 0.018 * t));
  float pulse = (0.5 + 0.5 * sin(phase * (1.7 + 0.9 * seed) - 0.32 * t + 6.0 * seed)) * treble;

  vec3 aurora = mix(vec3(0.52, 0.86, 1.0), vec3(0.70, 0.58, 1.0), b);
  aurora = mix(aurora, vec3(0.96, 0.98, 0.92), 0.05 * bass);
  vColor = mix(art, aurora, 0.62 + 0.22 * ridge) * (0.76 + 0.86 * ridge + 0.05 * pulse + 0.04 * bass);
  vAlpha = (0.18 + 0.78 * ridge + 0.035 * pulse + 0.025 * bass) * (0.96 + 0.02 * clamp(uBurstAmt, 0.0, 1.0));
  vAlpha *= smoothstep(0.010, 0.12, y) * (1.0 - smoothstep(0.72, 0.81, y));
  wave = ridge * (0.12 + 0.05 * mid) + 0.045 * pulse + 0.030 * bass;

  return vec3(
    cos(0.72 * arc + 0.92 * b + 1.3 * seed) * radius + (flow - 0.5) * (13.5 + 9.5 * b) + 1.40 * ripple
      + 0.22 * sin(0.012 * t + 8.0 * seed),
    (b - 0.5) * 13.2 + arm * (2.3 + 1.6 * b) + 1.85 * (seed - 0.5) + 0.92 * noise(vec3(2.0 * b, 0.62 * flow, seed))
      + broad + fine + (local - 0.5) * (0.58 + 0.14 * ridge),
    mix(-23.5, 15.5, b) + 6.0 * (seed - 0.5) + 1.35 * broad + 1.85 * ripple
  );
}

// Far grains that twinkle.
vec3 stardustForm(float t, vec3 art, float bass, float treble) {
  float row = (aUv.y - 0.80) / 0.20;
  float seed = hash(917.0 * aRand + floor(130.0 * row));
  float drift = fract(aUv.x + t * (0.0014 + 0.0048 * seed) + 0.63 * seed);
  float cluster = noise(vec3(2.0 * seed, 3.2 * row, 0.007 * t));
  float twinkle = pow(0.5 + 0.5 * sin(t * (0.24 + 0.42 * seed) + 17.0 * aRand), 5.0);
  float dust = smoothstep(0.22, 0.98, hash(661.0 * aRand + floor(160.0 * row)));

  vColor = mix(art, vec3(0.92, 0.97, 1.0), 0.62 + 0.14 * twinkle) * (0.72 + 0.62 * twinkle + 0.025 * bass);
  vAlpha = dust * (0.16 + 0.46 * twinkle + 0.025 * treble + 0.018 * bass) * (1.0 - 0.06 * row);
  wave = 0.055 * twinkle * treble + 0.030 * dust * bass;
  return vec3(
    (drift - 0.5) * (45.0 + 22.0 * seed) + 3.4 * cluster,
    22.0 * (hash(331.0 * aRand + 5.0 * seed) - 0.5) + 0.86 * sin(t * (0.018 + 0.028 * seed) + 7.0 * seed),
    mix(-32.0, 18.0, seed) + 1.05 * sin(t * (0.020 + 0.032 * seed) + 8.0 * aRand)
  );
}

vec3 galaxyForm(float t, vec3 art) {
  float bass = 0.34 * smoothstep(0.07, 0.78, uBass) + 0.014 * uBeat;
  float mid = 0.42 * smoothstep(0.07, 0.62, uMid);
  float treble = 0.46 * smoothstep(0.04, 0.46, uTreble);
  vec3 p = aUv.y < 0.80 ? auroraForm(t, art, bass, mid, treble) : stardustForm(t, art, bass, treble);

  float burst = clamp(uBurstAmt, 0.0, 1.0);
  if (burst > 0.001) {
    float w = smoothstep(0.0, 1.0, burst);
    vec2 outward = p.xy + 0.75 * (vec2(hash(31.0 * aRand), hash(47.0 * aRand)) - 0.5);
    p.xy += 0.026 * w * outward / max(0.001, length(outward));
    p.xy += 0.06 * w * vec2(noise(vec3(aRand, 0.014 * t, 1.0)), noise(vec3(aRand, 0.014 * t, 5.0)));
    p.xy *= 1.0 + 0.014 * w;
    p.z += 0.18 * w * (hash(123.0 * aRand) - 0.5);
    vAlpha *= 0.86 + 0.22 * w;
    wave = max(wave, 0.10 * w);
  }
  return p;
}
`;
