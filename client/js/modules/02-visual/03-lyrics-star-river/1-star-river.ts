// The group that holds the lyrics in the scene, and in it a river of glowing points under the current line. The river
// is as wide as the line, takes the colours of the palette, and shines while the lyrics' light particles are on.

const LYRIC_RIVER_COUNT = 420;

/**
 * Points have no positions: their place comes from the seeds and the time alone. A lane of 0.5
 * gives band 2 and local 0.5, the middle of the five bands, where both offsets are 0. The glow
 * drops to 0 at both ends of the run, which softens the jump from the right edge back to the left.
 */
const LYRIC_RIVER_VERTEX_SHADER = `
#define TAU 6.2831853

// Numbered as in the background's river.
layout(location = 0) attribute float seed;
layout(location = 3) attribute float lane;
layout(location = 4) attribute float depthSeed;

uniform float uTime, uPixel, uBass, uBeat, uWidth, uHeight;

varying float vSeed;
varying float vLane;
varying float vGlow;

float hash(float n) {
  return fract(sin(n) * 43758.5453123);
}

void main() {
  float band = floor(5.0 * lane);
  float local = fract(5.0 * lane);

  // Each point runs from left to right and starts again.
  float speed = 0.030 + 0.055 * hash(1.71 * seed) + 0.005 * band;
  float flow = fract(hash(2.13 * seed) + uTime * speed);
  float curve = sin(TAU * flow * (0.92 + 0.46 * hash(4.0 * seed)) + 0.071 * seed + 0.34 * uTime);
  float breath = sin(uTime * (0.42 + 0.42 * hash(6.9 * seed)) + 0.093 * seed);
  vec3 p = vec3(
    (flow - 0.5) * uWidth * (1.08 + 0.18 * hash(5.1 * seed)),
    uHeight * (0.135 * (band - 2.0) + curve * (0.20 + 0.18 * hash(9.0 * seed)) + 0.16 * (local - 0.5) + 0.10 * breath),
    -0.08 + 0.44 * (depthSeed - 0.5) + 0.08 * sin(uTime * (0.18 + 0.24 * hash(seed)) + seed)
  );

  float edge = smoothstep(0.0, 0.18, flow) * (1.0 - smoothstep(0.82, 1.0, flow));
  vSeed = seed;
  vLane = lane;
  vGlow = edge * (0.62 + 0.38 * sin(uTime * (0.9 + 0.7 * hash(8.0 * seed)) + seed));

  vec4 seen = modelViewMatrix * vec4(p, 1.0);
  float size = (0.030 + 0.040 * hash(12.0 * seed) + 0.024 * vGlow + 0.010 * uBeat) * (1.0 + 0.18 * uBass);
  gl_Position = projectionMatrix * seen;
  // Large enough to be seen behind the text.
  gl_PointSize = clamp(size * uPixel * 280.0 / max(0.45, -seen.z), 2.0, 7.2);
}
`;

/**
 * The fourth power makes the twinkle a short flash: halfway up its sine it is still only 0.0625.
 * Where the glow is 0, a base alpha of 0.20 remains, times the spot and the opacity.
 */
const LYRIC_RIVER_FRAGMENT_SHADER = `
uniform sampler2D uMap;
uniform float uTime, uBeat, uOpacity;
uniform vec3 uColorA, uColorB;

varying float vSeed;
varying float vLane;
varying float vGlow;

void main() {
  float spot = texture2D(uMap, gl_PointCoord).a;
  if (spot < 0.02) discard;
  float twinkle = pow(0.5 + 0.5 * sin(uTime * (0.55 + 0.35 * fract(vSeed)) + vSeed), 4.0);
  vec3 color = mix(uColorA, uColorB, 0.45 * smoothstep(0.12, 0.92, vLane) + 0.42 * twinkle + 0.26 * vGlow);
  float alpha = spot * uOpacity * (0.20 + 0.78 * vGlow + 0.32 * twinkle + 0.10 * uBeat);
  gl_FragColor = vec4(color * (0.82 + 0.72 * vGlow + 0.32 * twinkle), alpha);
}
`;

/** A colour with the text that it was read from. */
interface LyricRiverColor {
  value: THREE.Color;
  /**
   * Compared with the palette's text, so that a colour is worked out again only when that text
   * changes.
   */
  css: string;
}

/**
 * The first five are the very objects of the shared uniforms, so their changes arrive here without
 * copying. The others belong to the river and are written by its update.
 */
var lyricStarRiverUniforms = {
  uMap: uniforms.uDotTex,
  uTime: uniforms.uTime,
  uPixel: uniforms.uPixel,
  uBass: uniforms.uBass,
  uBeat: uniforms.uBeat,
  uWidth: { value: stageLyrics.starRiverWidth },
  uHeight: { value: stageLyrics.starRiverHeight },
  uOpacity: { value: 0 },
  uColorA: { value: new THREE.Color('#9cffdf'), css: '' },
  uColorB: { value: new THREE.Color('#fff7d2'), css: '' },
};
/** Its shaders are compiled at the start, with the other ones of the lyrics. */
var lyricStarRiver = makeLyricStarRiver();

/** Makes the lyric group and its river where they are missing. */
function createLyricsParticles(): void {
  if (!stageLyrics.group) {
    stageLyrics.group = new THREE.Group();
    // The renderer sorts by the group's order first; the river's own 45 then counts only among the
    // group's contents.
    stageLyrics.group.renderOrder = 38;
    scene.add(stageLyrics.group);
  }
  ensureLyricStarRiver();
}

function ensureLyricStarRiver(): StageLyrics['starRiver'] {
  // While there is no group, the river stays unattached and the update tries again at its next
  // call.
  if (stageLyrics.starRiver || !stageLyrics.group) return stageLyrics.starRiver;
  stageLyrics.group.add(lyricStarRiver);
  return (stageLyrics.starRiver = lyricStarRiver);
}

/**
 * Runs while the script loads, so the shaders, the point count and the uniforms must be set above
 * that call.
 */
function makeLyricStarRiver() {
  const material = new THREE.ShaderMaterial({
    uniforms: lyricStarRiverUniforms,
    vertexShader: LYRIC_RIVER_VERTEX_SHADER,
    fragmentShader: LYRIC_RIVER_FRAGMENT_SHADER,
    transparent: true,
    depthTest: false,
    depthWrite: false,
    blending: THREE.AdditiveBlending,
  });
  const river = new THREE.Points(buildLyricStarRiverGeometry(), material);
  // Without positions there are no bounds to test against the view.
  river.frustumCulled = false;
  river.renderOrder = 45;
  river.position.set(0, 0.2, 1.53);
  return river;
}

function buildLyricStarRiverGeometry(): THREE.BufferGeometry {
  const geometry = new THREE.BufferGeometry();
  // The names must match the shader's attributes. Seeds spread up to 1000 to set the points'
  // phases apart; the other two are fractions.
  for (const [attribute, range] of Object.entries({ seed: 1000, lane: 1, depthSeed: 1 })) {
    const values = Float32Array.from({ length: LYRIC_RIVER_COUNT }, () => Math.random() * range);
    geometry.setAttribute(attribute, new THREE.BufferAttribute(values, 1));
  }
  // Without positions, the renderer draws as many points as it's told to.
  geometry.setDrawRange(0, LYRIC_RIVER_COUNT);
  return geometry;
}

/** Called in every update of the stage, with its step in seconds. */
function updateLyricStarRiver(dt: number): void {
  const river = ensureLyricStarRiver();
  if (!river) return;
  const { uWidth, uHeight, uOpacity, uColorA, uColorB } = lyricStarRiverUniforms;
  // Hidden at once, but the opacity still sinks, to about 14% after ten calls, so that the river
  // fades in again after a longer stay in this preset.
  if (fx.preset === SKULL_PRESET_INDEX) {
    river.visible = false;
    uOpacity.value *= 0.82;
    return;
  }

  const { current, palette } = stageLyrics;
  let width = 3.4;
  let height = 0.58;
  let opacity = 0;
  if (current) {
    const { textWorldW, textWorldH, worldW, worldH }: Partial<LyricMeshData> = current.userData.lyric ?? {};
    // A text 4 wide gives 5.28; one 6 wide would give 7.52 and is held at 7.2. A size of 0 counts
    // as missing.
    width = clampRange((textWorldW || worldW || 4.2) * 1.12 + 0.8, 2.25, 7.2);
    height = clampRange((textWorldH || worldH || 0.58) * 1.85 + 0.18, 0.52, 1.35);
    if (fx.lyricGlowParticles) {
      const light = 0.58 * lyricGlowStrengthValue() + 0.16 * stageLyrics.highBloom + 0.12 * stageLyrics.beatGlow;
      opacity = clampRange(0.22 + light, 0.16, 0.86);
    }
  }
  // At 60 steps a second, each covers about 8.7% of the way. The cap at 1 keeps a long step from
  // overshooting.
  stageLyrics.starRiverWidth += (width - stageLyrics.starRiverWidth) * Math.min(1, 5.2 * dt);
  stageLyrics.starRiverHeight += (height - stageLyrics.starRiverHeight) * Math.min(1, 4.6 * dt);
  uWidth.value = stageLyrics.starRiverWidth;
  uHeight.value = stageLyrics.starRiverHeight;
  // Eased per call, whatever the step, and faster upwards than downwards.
  uOpacity.value += (opacity - uOpacity.value) * (opacity > uOpacity.value ? 0.1 : 0.055);
  setLyricRiverColor(uColorA, palette.secondary || palette.primary, '#9cffdf', 0.42);
  setLyricRiverColor(uColorB, palette.highlight || palette.primary, '#fff7d2', 0.46);
  // Without a line the river stays until it has faded: from 0.5, that takes 70 calls.
  river.visible = !!current || uOpacity.value > 0.01;

  const time = uniforms.uTime.value;
  // Two sines of different pace keep the drift from looking regular; together they stray at most
  // 0.053 from 0.18.
  const y = 0.18 + 0.035 * Math.sin(0.44 * time) + 0.018 * Math.sin(0.91 * time + 1.7);
  const z = 1.54 + 0.06 * Math.cos(0.31 * time);
  river.position.y += 0.08 * (y - river.position.y);
  river.position.z += 0.08 * (z - river.position.z);
  river.rotation.z = 0.012 * Math.sin(0.22 * time);
}

function setLyricRiverColor(color: LyricRiverColor, css: string, fallback: string, minLum: number): void {
  // A different fallback or `minLum` with the same text changes nothing.
  if (color.css === css) return;
  color.css = css;
  color.value.copy(lyricThreeColor(css, fallback, minLum));
}
