// A slow band of stars far behind the cover. All of it is computed from three random numbers a star.

const BACKGROUND_STAR_RIVER_COUNT = 1400;

/**
 * `aLane` carries two values: 0.45 times 6 is 2.7, so the star is in band 2 at 0.7 of its width,
 * and `b` is 2.5 / 6 = 0.42. Position, twinkle and dust follow from the attributes and `uTime`
 * alone, so no buffer changes after it's built. `ridge` peaks a little around the middle of a band
 * and makes stars there brighter and larger. The size is clamped after the pixel ratio, so 5.60 is
 * the final limit.
 */
const STAR_RIVER_VERTEX_SHADER = `
precision highp float;

#define TAU 6.2831853

// The numbers are those of the other points' attributes. Where the processor draws, it builds the large program of the
// cover's field anew once another program has used a higher one.
layout(location = 0) attribute float aSeed;
layout(location = 3) attribute float aLane;
layout(location = 4) attribute float aDepthSeed;

uniform float uTime, uBass, uTreble, uBeat, uEnergy, uPixel, uPointScale, uParticleDim, uAlpha;
uniform vec3 uTintColor;

varying vec3 vColor;
varying float vAlpha;
varying float vTwinkle;
${SHADER_HASH}
void main() {
  float band = floor(6.0 * aLane);
  float local = fract(6.0 * aLane);
  float b = (band + 0.5) / 6.0;
  float seed = aSeed + 19.17 * band;

  float flow = fract(hash(2.13 * seed) + uTime * (0.0022 + 0.0028 * b + 0.0034 * hash(5.1 * seed)));
  float arc = (flow - 0.5) * TAU * (0.68 + 0.46 * b) + 2.4 * b + TAU * hash(seed);
  float wave = sin(arc * (1.18 + 0.28 * b) + uTime * (0.014 + 0.012 * b) + 0.07 * seed);
  float radius = 7.2 + 15.8 * b + 6.2 * hash(3.7 * seed) + 1.8 * local;
  vec3 p = vec3(
    cos(0.76 * arc + 0.84 * b) * radius + (flow - 0.5) * (18.0 + 14.0 * b),
    (b - 0.5) * 13.2 + wave * (1.5 + 1.4 * b) + (local - 0.5) * 1.2,
    mix(-31.0, -4.8, aDepthSeed) + 1.2 * wave + sin(uTime * (0.018 + 0.032 * hash(seed)) + seed)
  );

  float twinkle = pow(0.5 + 0.5 * sin(uTime * (0.22 + 0.44 * hash(4.0 * seed)) + 9.0 * seed), 5.0);
  float offRidge = (local - (0.42 + 0.16 * hash(6.0 * seed))) / (0.22 + 0.10 * hash(7.0 * seed));
  float ridge = exp(-offRidge * offRidge);
  float dust = smoothstep(0.20, 0.98, hash(8.0 * seed + band));

  vec3 color = mix(vec3(0.34, 0.76, 1.0), vec3(0.60, 0.44, 1.0), b);
  color = mix(color, vec3(1.0, 0.78, 0.58), 0.35 * ridge + 0.06 * uBass);
  vColor = mix(color, max(uTintColor, 0.08), 0.22);
  vAlpha = uAlpha * uParticleDim * dust * (0.88 + 0.18 * uEnergy);
  vAlpha *= 0.10 + 0.52 * ridge + 0.32 * twinkle + 0.05 * uBeat;
  vTwinkle = twinkle;

  vec4 seen = modelViewMatrix * vec4(p, 1.0);
  float size = 1.10 + 2.40 * ridge + 2.80 * twinkle + 0.80 * uTreble + 0.50 * uBeat;
  gl_Position = projectionMatrix * seen;
  gl_PointSize = clamp(size * 30.0 / max(0.65, -seen.z) * uPixel * uPointScale, 0.75, 5.60);
}
`;

/**
 * `vAlpha` already holds the river's fade and the dimming, so they must not be applied again here.
 */
const STAR_RIVER_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uDotTex;

varying vec3 vColor;
varying float vAlpha;
varying float vTwinkle;

void main() {
  float spot = texture2D(uDotTex, gl_PointCoord).a;
  if (spot < 0.02) discard;
  gl_FragColor = vec4(clamp(vColor * (0.66 + 0.72 * vTwinkle), 0.0, 1.45), spot * vAlpha);
}
`;

/**
 * These entries are the cover field's own uniform objects, not copies: a new `value` set there
 * reaches the river too. Putting a new object in `uniforms` later would cut that link.
 */
var backgroundStarRiverUniforms = {
  uDotTex: uniforms.uDotTex,
  uTime: uniforms.uTime,
  uBass: uniforms.uBass,
  uTreble: uniforms.uTreble,
  uBeat: uniforms.uBeat,
  uEnergy: uniforms.uEnergy,
  uPixel: uniforms.uPixel,
  uPointScale: uniforms.uPointScale,
  uParticleDim: uniforms.uParticleDim,
  uTintColor: uniforms.uTintColor,
  /** Its own: the river shines whether or not there's a cover. */
  uAlpha: { value: 0 },
};
/**
 * This must stay below the uniforms and the shader texts, which the call reads at once.
 */
var backgroundStarRiverParticles = createBackgroundStarRiver();

function createBackgroundStarRiver() {
  const material = new THREE.ShaderMaterial({
    uniforms: backgroundStarRiverUniforms,
    vertexShader: STAR_RIVER_VERTEX_SHADER,
    fragmentShader: STAR_RIVER_FRAGMENT_SHADER,
    transparent: true,
    depthTest: false,
    depthWrite: false,
    blending: THREE.AdditiveBlending,
  });
  const points = new THREE.Points(buildBackgroundStarRiverGeometry(BACKGROUND_STAR_RIVER_COUNT), material);
  // The geometry has no positions, so a bounding sphere can't tell where the program puts the
  // stars, and culling by it could drop the whole river.
  points.frustumCulled = false;
  // Drawn before both copies of the cover field, which have 0 and 1. With the depth test off, this
  // order alone puts the river behind them.
  points.renderOrder = -2;
  scene.add(points);
  drawOnceCompiled(points);
  return points;
}

function buildBackgroundStarRiverGeometry(count: number) {
  const seed = new Float32Array(count);
  const lane = new Float32Array(count);
  const depthSeed = new Float32Array(count);
  for (let i = 0; i < count; i++) {
    // The index adds up to 0.37 * 1399 = 517.63 to the random part, so seeds stay below about
    // 1518.
    seed[i] = Math.random() * 1000 + 0.37 * i;
    lane[i] = Math.random();
    depthSeed[i] = Math.random();
  }
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute('aSeed', new THREE.BufferAttribute(seed, 1));
  geometry.setAttribute('aLane', new THREE.BufferAttribute(lane, 1));
  geometry.setAttribute('aDepthSeed', new THREE.BufferAttribute(depthSeed, 1));
  // Without positions, the renderer draws as many points as it's told to.
  geometry.setDrawRange(0, count);
  return geometry;
}

/**
 * The opacity to ease towards, 0 while the setting is off or `fx` isn't there.
 */
function backgroundStarRiverTargetAlpha() {
  if (!fx?.backgroundStarRiver) return 0;
  switch (fx.preset) {
    // These have stars of their own.
    case 5:
    case SONIC_PRESET_INDEX:
      return 0;
    case SONIC_WORKSHOP_PRESET_INDEX:
      return 0.28;
    case SKULL_PRESET_INDEX:
      return 0.38;
    default:
      return 0.34;
  }
}

/** Called in every frame with its step in seconds. */
function updateBackgroundStarRiverState(dt: number, immediate: boolean) {
  // The uniform object itself is kept, not its number, so that writing `value` below reaches the
  // material.
  const alpha = backgroundStarRiverUniforms.uAlpha;
  const target = backgroundStarRiverTargetAlpha();
  // The river appears more slowly than it goes.
  const ease = target > alpha.value ? 0.085 : 0.16;
  // A frame of 1/60 s or less moves one whole share: from 0 towards 0.34 the first step is 0.34 *
  // 0.085 = 0.029. A frame of 0.1 s counts as six, a share of 0.51. The inner limit of 1 keeps a
  // long frame from overshooting, and a step of 0 or NaN counts as 0.016.
  alpha.value += (target - alpha.value) * (immediate ? 1 : Math.min(1, ease * Math.max(1, 60 * (dt || 0.016))));
  // Easing only creeps towards 0, so a small threshold ends the drawing: from 0.34 it takes 24
  // frames at 60 a second.
  backgroundStarRiverParticles.visible = alpha.value > 0.006;
}
