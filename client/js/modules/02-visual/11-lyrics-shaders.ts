// The material of a karaoke line: unsung and sung colours with a soft front between them, a sweep of light, shimmer, the
// lift when the music swells, and the slices of the glitch style.

const KARAOKE_VERTEX_SHADER = `
varying vec2 vUv;

void main() {
  vUv = uv;
  gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
}
`;

/** Fills a line with light up to the word that's being sung. */
const KARAOKE_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uMap;
uniform float uTime, uProgress, uTextMin, uTextMax, uOpacity, uFeather, uActiveMix;
uniform vec3 uBaseColor, uHiColor, uGlowColor, uSolarColor;
uniform float uSolar, uSweep, uShimmer, uEdgeBoost;
uniform float uGlitch, uGlitchSlice, uGlitchChroma, uGlitchRate, uGlitchSeed, uGlitchBurst;

varying vec2 vUv;
${SHADER_COLOR}
float hash(float n) {
  return fract(sin(n) * 43758.5453123);
}

float hash(float a, float b) {
  return hash(127.1 * a + 311.7 * b);
}

float share(float value) {
  return clamp(value, 0.0, 1.0);
}

// 1 at the centre of a band, 0 from its half width on.
float band(float offset, float halfWidth) {
  return 1.0 - smoothstep(0.0, halfWidth, abs(offset));
}

void main() {
  // Text reads from its start on both faces.
  vec2 at = gl_FrontFacing ? vUv : vec2(1.0 - vUv.x, vUv.y);
  // The texture begins at the top.
  vec2 from = vec2(at.x, 1.0 - at.y);
  float gate = 0.0;
  float split = 0.0;
  if (uGlitch >= 0.001) {
    // Some slices jump sideways, others in each time slot.
    float row = floor((at.y + 0.035 * hash(uGlitchSeed)) * mix(16.0, 38.0, share(uGlitchSlice / 1.4)));
    float slot = floor(uTime * mix(7.0, 24.0, share(uGlitchRate / 2.2)) + 5.0 * hash(1.37 * uGlitchSeed));
    float pick = hash(row + uGlitchSeed, slot);
    float phase = hash(slot + 0.71 * uGlitchSeed, 3.17 * row);
    float direction = hash(5.11 * row, slot + uGlitchSeed) < 0.5 ? -1.0 : 1.0;
    float micro = hash(floor(19.0 * at.x) + row, 1.31 * slot + uGlitchSeed);
    float wave = (2.0 * phase - 1.0) * (0.55 + 0.95 * micro);
    float reach = (0.0020 + 0.0085 * pick * pick) * (0.55 + 1.85 * uGlitchBurst);
    gate = smoothstep(0.74, 0.99, pick + 0.28 * uGlitchBurst) * uGlitch;
    from.x += gate * direction * wave * uGlitchSlice * reach;
    split = direction * (0.0028 + 0.0048 * phase + 0.0038 * uGlitchBurst) * uGlitch * uGlitchChroma;
  }
  float ink = texture2D(uMap, from).a;
  if (ink < 0.01) discard;

  float current = share(uActiveMix);
  float sung = share((at.x - uTextMin) / max(0.001, uTextMax - uTextMin));
  float filled = (1.0 - smoothstep(uProgress, uProgress + uFeather, sung)) * current;
  float front = band(sung - uProgress, 2.8 * uFeather) * current;
  float pass = fract(uTime * (0.28 + 0.10 * uSweep));
  float sweep = band(at.x + 0.42 * at.y - (1.42 * pass - 0.18), 0.080) * current;
  float stripes = pow(max(0.0, sin(42.0 * (at.x - 0.18 * at.y + 0.82 * uTime))), 24.0) * uShimmer * current;

  vec3 color = mix(uBaseColor, uHiColor, 0.88 * filled);
  color += uGlowColor * (0.14 * uEdgeBoost * front + (0.08 + 0.18 * filled) * stripes);
  color += uSolarColor * sweep * uSweep * (0.12 + 0.30 * filled);
  color += uSolarColor * uSolar * (0.34 * current * (0.25 + 0.45 * filled) + 0.22 * front);

  float alpha = ink;
  if (gate > 0.0) {
    // Red and blue part in the slices that jump.
    float red = texture2D(uMap, from + vec2(split, 0.0)).a;
    float blue = texture2D(uMap, from - vec2(split, 0.0)).a;
    color += vec3(red, 0.18 * ink, blue) * gate * uGlitchChroma * current * (0.20 + 0.22 * uGlitchBurst);
    alpha = max(ink, max(red, blue) * gate * (0.30 + 0.32 * uGlitchBurst));
  }
  color += max(0.0, 0.30 - luma(color));
  gl_FragColor = vec4(color, alpha * uOpacity);
}
`;

/** The material of a lit line, with values of its own. */
function makeLyricShaderMaterial(
  mask: LyricMaskMetrics,
  pal: LyricPalette,
  motionProfile: LyricMotionProfile = lyricMotionProfile(),
): THREE.ShaderMaterial {
  // `uTime` is handed over as the shared uniform object itself, so one clock update reaches every
  // line's material; wrapping its value in a new object, or cloning the material, would cut that
  // tie. Opacity starts at 0, so the line stays invisible until a caller raises it. The `|| 1`
  // fallbacks turn an edge boost or glitch rate of 0 into 1. The feather is a share of the line's
  // text: with 0.03 the light around the front reaches 2.8 × 0.03 = 0.084 to either side, with
  // 0.055 it reaches 0.154. Without depth test or write, drawing order alone decides what covers
  // what. Both sides are drawn because the fragment shader mirrors x on back faces.
  return new THREE.ShaderMaterial({
    uniforms: {
      uMap: { value: mask.texture },
      uTime: uniforms.uTime,
      // Share of the line that is sung; the line's ends are shares of the texture's width.
      uProgress: { value: 0 },
      uTextMin: { value: mask.textMin },
      uTextMax: { value: mask.textMax },
      uOpacity: { value: 0 },
      uActiveMix: { value: 1 },
      uBaseColor: { value: lyricThreeColor(pal.primary, '#d6f8ff', 0.38) },
      uHiColor: { value: lyricThreeColor(pal.highlight || pal.primary, '#fff0b8', 0.48) },
      uGlowColor: { value: lyricStageGlowThreeColor(pal, '#9cffdf', 0.36) },
      uSolarColor: { value: lyricStageGlowThreeColor(pal, '#fff0b8', 0.5) },
      uFeather: { value: lyricsHasNativeKaraoke ? 0.03 : 0.055 },
      uSolar: { value: 0 },
      uSweep: { value: motionProfile.sweep || 0 },
      uShimmer: { value: motionProfile.shimmer || 0 },
      uEdgeBoost: { value: motionProfile.edgeBoost || 1 },
      uGlitch: { value: motionProfile.glitch || 0 },
      uGlitchSlice: { value: motionProfile.glitchSlice || 0 },
      uGlitchChroma: { value: motionProfile.glitchChroma || 0 },
      uGlitchRate: { value: motionProfile.glitchRate || 1 },
      uGlitchSeed: { value: Math.random() * 997 },
      uGlitchBurst: { value: 0 },
    },
    vertexShader: KARAOKE_VERTEX_SHADER,
    fragmentShader: KARAOKE_FRAGMENT_SHADER,
    transparent: true,
    depthTest: false,
    depthWrite: false,
    side: THREE.DoubleSide,
  });
}
