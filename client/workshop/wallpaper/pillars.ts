// The pillar field: one row of boxes, drawn once for each row. How high each pillar stands is worked out first, into a
// small picture with one pixel a pillar; the pillars' corners only look it up.
import {
  BufferAttribute,
  BufferGeometry,
  Color,
  DoubleSide,
  HalfFloatType,
  InstancedBufferGeometry,
  Mesh,
  OrthographicCamera,
  PlaneGeometry,
  ShaderMaterial,
  Vector2,
  WebGLRenderTarget,
  type WebGLRenderer,
} from 'three';

/** Half the field's side. */
export const HALF_EXTENT = 84;
/**
 * The relief shader is built with this number, both as the length of its ripple array and as its
 * loop's bound, so `uRipples` has to hold exactly as many entries. The scene hands the places out
 * in turn: an eleventh ripple takes the place of the first, even if that one still runs.
 */
export const RIPPLE_COUNT = 10;

/**
 * Sees exactly what the relief's plane of 2 by 2 covers, -1..1 each way, so that each pixel of the
 * small picture is worked out, and none twice.
 */
const FLAT_CAMERA = new OrthographicCamera(-1, 1, 1, -1, 0, 1);

/** A ring that runs outwards on the ground. */
export interface Ripple {
  /**
   * x and z on the ground: the vector's `y` is the scene's z, as in the shaders' `p`.
   */
  pos: Vector2;
  /** When it started, on the scene's clock. */
  time: number;
  /**
   * The shader multiplies it by 0.4 and stops at 1. So 1 gives a pulse of 0.4, and from 2.5 on a
   * stronger one looks no different.
   */
  strength: number;
  /**
   * A number, since the shader's struct holds floats. 0 skips the ripple in the loop. Once it's 1,
   * the ripple needs no switching off: its pulse shrinks as the radius grows, for an ordinary one
   * to about a third at 22 units, after some 1.6 seconds.
   */
  isActive: 0 | 1;
  /** 1: a meteor's, narrow, fast and white. */
  rippleType: 0 | 1;
}

/**
 * The names are those of the shaders' uniforms, and the colours' names those of a theme's keys, by
 * which the scene's `setTheme` finds them. Both passes read the same boxes: change a `value`, and
 * don't replace the box, or the materials keep the old one.
 */
export function makeFieldUniforms() {
  const number = (value = 0) => ({ value });
  // A colour of its own for each call, because themes are written into it in place. With one
  // shared between them, all would end up as the colour written last.
  const color = () => ({ value: new Color() });
  return {
    uTime: number(),
    uSubBass: number(),
    uBass: number(),
    uLowMid: number(),
    uMid: number(),
    uHighMid: number(),
    uSmoothness: number(),
    uDensity: number(),
    uEnergy: number(),
    uPresence: number(),
    uBrilliance: number(),
    uAir: number(),
    uWarmth: number(),
    uBrightness: number(),
    uSharpness: number(),
    uIdleWave: number(),
    uAudioIntensity: number(1),
    uResponseRange: number(1),
    uHalfExtent: number(HALF_EXTENT),
    uRipples: {
      value: Array.from({ length: RIPPLE_COUNT }, (): Ripple => ({
        pos: new Vector2(),
        time: -100,
        strength: 0,
        isActive: 0,
        rippleType: 0,
      })),
    },
    uBaseColor1: color(),
    uBaseColor2: color(),
    uCoolCore: color(),
    uCoolEdge: color(),
    uWarmCore: color(),
    uWarmEdge: color(),
    uRippleColor: color(),
    uPeakColor: color(),
    uGlowIntensity: number(1),
    uPeakEnabled: number(1),
    uPeakIntensity: number(1),
    // Pillars a side, and what `RELIEF_SHADER` says of each.
    uGridSize: number(0),
    uRelief: { value: null as WebGLRenderTarget['texture'] | null },
  };
}
export type FieldUniforms = ReturnType<typeof makeFieldUniforms>;

/**
 * `ground` is where a pillar stands. With 160 a side they're 168 / 160 = 1.05 apart: cell 0 is at
 * -84, cell 80 at 0, cell 159 at 82.95. Both passes have to use this same formula: it makes the
 * pixel that was worked out belong to the pillar that looks it up, and gives both the same
 * `hash(p)` for it.
 */
const TOOLBOX = `${GROUND_TOOLBOX}
uniform float uHalfExtent;
uniform int uGridSize;

vec2 ground(ivec2 cell) {
  return vec2(cell) * (2.0 * uHalfExtent / float(uGridSize)) - uHalfExtent;
}
`;

/** Of each pillar: how far it rises, the light of ordinary and of white ripples, and how far the lowest notes lift it. */
const RELIEF_SHADER = `${TOOLBOX}${GROUND_NOISE}
struct Ripple {
  vec2 pos;
  float time, strength, isActive, rippleType;
};

uniform float uTime, uSubBass, uBass, uLowMid, uMid, uHighMid, uSmoothness, uDensity, uEnergy;
uniform float uIdleWave, uAudioIntensity, uResponseRange;
uniform Ripple uRipples[${RIPPLE_COUNT}];

// A rise that overshoots a little, and a quick one that bulges in the middle.
float bounce(float level) {
  float x = clamp(level, 0.0, 1.0);
  return 1.0 - pow(1.0 - x, 2.5) + 0.15 * sin(1.5 * 6.283 * x) * exp(-4.0 * x);
}
float bulge(float level) {
  float x = clamp(level, 0.0, 1.0);
  return pow(x, 0.75) + 0.12 * sin(3.14159 * x);
}

// What moves the field whether or not there's music.
float idleLift(vec2 p) {
  float base = 0.5 + 0.5 * noise(0.05 * p + uTime * vec2(0.1, 0.05));
  float wave = 0.5 + 0.5 * sin(0.15 * p.x + 0.1 * p.y - 0.6 * uTime);
  return 0.8 * mix(base, wave, 0.5 * uSmoothness + 0.2);
}

float audioLift(vec2 p, float r, float d, float reach, float centre) {
  float ragged = d + 5.0 * noise(0.1 * p - vec2(0.0, 0.2 * uTime));
  float disc = 5.0 * bounce(uBass) * ramp(0.42 * reach, 0.06 * reach, ragged) * ramp(0.0, 1.0, r + 0.5 * uDensity);
  float hills = 3.0 * bulge(uLowMid) * (0.5 + 0.5 * noise(0.05 * p + vec2(0.1 * uTime, 0.0)));
  float river = 4.0 * bulge(uMid) * max(0.0, sin(0.2 * (p.x + p.y) + 2.0 * noise(0.1 * p) - 2.0 * uTime));
  float lift = centre + disc + hills + river;
  if (fract(13.3 * r) > 0.8) lift += 3.0 * bounce(uHighMid) * ramp(0.12 * reach, 0.54 * reach, d) * fract(7.7 * r);
  if (r > 0.99) {
    float e = clamp(uEnergy, 0.0, 1.0);
    lift += 6.0 * (1.0 - pow(1.0 - e, 1.5) + 0.2 * sin(6.283 * 2.0 * e) * exp(-5.0 * e));
  }
  return lift * uAudioIntensity;
}

// What breathes while nothing plays.
float ambientLift(vec2 p, float r) {
  float slow = 0.6 * noise(0.08 * p + vec2(0.12 * uTime, 0.0)) + 0.4 * noise(0.06 * p + vec2(0.0, 0.08 * uTime));
  float middle = 0.5 + 0.3 * noise(0.15 * p + uTime * vec2(0.2, 0.15));
  float fine = 0.3 * noise(0.4 * p + 0.3 * uTime);
  return 2.5 * uIdleWave * ramp(0.1, 0.9, 0.5 * (0.5 + 0.5 * slow) + 0.35 * middle + fine + 0.15 * (r - 0.5));
}

void main() {
  vec2 p = ground(ivec2(gl_FragCoord.xy));
  float r = hash(p);
  float d = length(p);
  float reach = uHalfExtent * uResponseRange;
  float inner = ramp(0.71 * reach, 0.36 * reach, d);
  float centre = 6.0 * bounce(uSubBass) * ramp(0.30 * reach, 0.0, d);

  float elevation = 0.0;
  if (inner > 0.0) {
    elevation = inner * (idleLift(p) + audioLift(p, r, d, reach, centre));
    if (uIdleWave > 0.0) elevation += inner * ambientLift(p, r);
  }

  vec2 light = vec2(0.0);
  for (int i = 0; i < ${RIPPLE_COUNT}; i++) {
    Ripple ripple = uRipples[i];
    if (ripple.isActive == 0.0) continue;
    bool white = ripple.rippleType > 0.5;
    float radius = (uTime - ripple.time) * (white ? 18.0 : 14.0);
    float off = distance(p, ripple.pos) - radius;
    float pulse = exp(-off * off / (white ? 2.5 : 5.0) - radius / (white ? 18.0 : 22.0));
    pulse *= clamp(0.4 * ripple.strength, 0.0, 1.0);
    elevation += pulse * (white ? 1.8 : 3.0);
    light += white ? vec2(0.0, pulse) : vec2(pulse, 0.0);
  }
  gl_FragColor = vec4(elevation, min(light, 1.0), clamp(centre / 6.0, 0.0, 1.0));
}
`;

// A pillar's pixels have little to work out: its colours are made at its corners.
const PILLAR_VARYINGS = `
varying vec2 vFace; // -0.5..0.5 across the top
varying float vHeight; // from the ground (0) to the top (1)
flat varying vec4 vColor; // the top's, or a side's at the ground, and the opacity
flat varying vec4 vRise; // what a side's colour gains on the way up, and 1 on top
flat varying vec4 vLight; // what a lit side turns to, and how far; or the sparkle on the top's rim
flat varying vec3 vEdge; // what the upper edge adds
`;

// Of a pillar, only its top and the two sides at its nearest edge can be seen. These are their corners, in pillar widths,
// the nearest edge first: its upper end has the top's colours and its lower end those of both sides.
const PILLAR_CORNERS = [
  [0.5, 1, 0.5],
  [0.5, 0, 0.5],
  [0.5, 1, -0.5],
  [-0.5, 1, -0.5],
  [-0.5, 1, 0.5],
  [0.5, 0, -0.5],
  [-0.5, 0, 0.5],
];
/** A triangle takes its colours from its last corner. */
const PILLAR_TRIANGLES = [
  [2, 3, 0],
  [3, 4, 0],
  [0, 2, 1],
  [2, 5, 1],
  [0, 4, 1],
  [4, 6, 1],
];

/**
 * The row's vertices run along z and its instances along x. Vertex 17 is corner 3 of pillar 2, as
 * 17 / 7 is 2 and leaves 3; with 160 a side and the camera at a positive z, that pillar becomes
 * cell 157. Only corners 0 and 1 work out colours, so each triangle must end in one of them. A
 * pillar too far out puts all its corners on one point, which leaves its triangles no area to
 * draw. The height is 1 plus the relief, so a pillar at rest still stands 1 high.
 */
const PILLAR_VERTEX_SHADER = `${TOOLBOX}${PILLAR_VARYINGS}
uniform sampler2D uRelief;
uniform float uTime, uPresence, uBrilliance, uAir, uWarmth, uBrightness, uSharpness;
uniform float uGlowIntensity, uPeakEnabled, uPeakIntensity;
uniform vec3 uBaseColor1, uBaseColor2, uCoolCore, uCoolEdge, uWarmCore, uWarmEdge, uRippleColor, uPeakColor;

const vec3 WHITE = vec3(1.0);

// What lifted pillars shine in.
vec3 glowColor(float d, float random, float lift, float peak, vec2 ripple) {
  float warm = ramp(0.0, 1.0, 1.5 * uWarmth + 0.5 - d / 80.0);
  vec3 target = mix(mix(uCoolCore, uWarmCore, warm), mix(uCoolEdge, uWarmEdge, warm), fract(11.0 * random));
  target = mix(target, vec3(0.4, 0.8, 1.0), 0.6 * uBrightness);
  vec3 glow = mix(uBaseColor2, target, lift) * uGlowIntensity * (1.0 - ramp(40.0, 75.0, d));
  glow = mix(mix(glow, uRippleColor, 0.85 * ripple.x), WHITE, 0.9 * ripple.y);
  return mix(glow, uPeakColor, 0.7 * clamp(peak, 0.0, 1.0));
}

void colorTop(float d, float random, float lift, float peak, vec3 glow) {
  // Low pillars far out twinkle less.
  float twinkle = mix(ramp(60.0, 30.0, d), 1.0, ramp(0.01, 0.1, lift));
  float top = ramp(0.0, 0.4, lift) + clamp(0.4 * peak, 0.0, 1.0);
  if (fract(31.0 * random) > 0.95 && lift < 0.1) top += 2.0 * uAir * twinkle;
  vColor.rgb = mix(uBaseColor2, glow, top);
  vRise = vec4(0.0, 0.0, 0.0, 1.0);
  vEdge = 0.8 * (top + 0.3) * glow;
  // The voice flashes, the cymbals sparkle.
  if (fract(53.0 * random) > 0.985 - 0.05 * ramp(0.5, 1.0, uPresence)) {
    float flash = (0.5 + 0.5 * sin(8.0 * uTime + 50.0 * random)) * uPresence * (1.0 + 1.5 * uSharpness);
    vColor.rgb += mix(WHITE, vec3(0.5, 1.0, 1.0), random) * flash * twinkle;
  }
  float phase = 0.5 + 0.5 * sin(1.5 * uTime + 30.0 * random);
  vLight = vec4(phase > 0.7 && fract(89.0 * random) > 0.992 ? 2.0 * uBrilliance * twinkle * phase : 0.0);
}

void colorSide(float d, float lift, float peak, vec3 glow) {
  vColor.rgb = uBaseColor1;
  vRise = vec4((uBaseColor2 - uBaseColor1) * (1.0 - ramp(40.0, 75.0, d)), 0.0);
  vLight = vec4(mix(glow, uPeakColor, clamp(0.4 * peak, 0.0, 1.0)), lift < 0.02 ? 0.0 : 1.5 * lift);
  vEdge = mix(glow, uPeakColor, clamp(0.35 * peak, 0.0, 1.0)) * lift;
}

// The low notes, the ripples and the haze lie over all of a pillar: of its own colours, they leave a share.
void veil(float d, float peak, vec2 ripple) {
  float share = 1.0 - clamp(0.15 * peak, 0.0, 1.0);
  vec3 over = (1.0 - share) * uPeakColor + 0.4 * ripple.x * uRippleColor + 0.7 * ripple.y;
  float haze = 0.5 * ramp(30.0, 65.0, d);
  over = mix(over, mix(uBaseColor1, uBaseColor2, 0.4), haze);
  share *= 1.0 - haze;
  vColor.rgb = share * vColor.rgb + over;
  vRise.rgb *= share;
  vLight.rgb = share * vLight.rgb + (1.0 - vRise.a) * over;
  vEdge *= share;
}

void main() {
  // The nearest come first, so that what they hide needn't be coloured.
  ivec2 cell = ivec2(gl_InstanceID, gl_VertexID / ${PILLAR_CORNERS.length});
  if (cameraPosition.x > 0.0) cell.x = uGridSize - 1 - cell.x;
  if (cameraPosition.z > 0.0) cell.y = uGridSize - 1 - cell.y;
  vec2 p = ground(cell);
  float d = length(p);
  if (d > 78.0) {
    // Invisible from here on.
    gl_Position = vec4(0.0);
    return;
  }

  vec4 relief = texelFetch(uRelief, cell, 0);
  vFace = position.xz;
  vHeight = position.y;
  int corner = gl_VertexID % ${PILLAR_CORNERS.length};
  if (corner < 2) {
    float random = hash(p);
    float lift = clamp(relief.x / 8.0, 0.0, 1.0);
    float peak = pow(relief.w, 0.85) * uPeakEnabled * uPeakIntensity;
    vec3 glow = glowColor(d, random, lift, peak, relief.yz);
    vColor.a = 1.0 - ramp(55.0, 78.0, d);
    if (corner == 0) colorTop(d, random, lift, peak, glow);
    else colorSide(d, lift, peak, glow);
    veil(d, peak, relief.yz);
  }

  vec2 towards = vec2(cameraPosition.x < p.x ? -1.0 : 1.0, cameraPosition.z < p.y ? -1.0 : 1.0);
  // Their feet touch: between rows that lead away from the camera one would look through to the dark.
  vec2 place = p + position.xz * towards * mix(1.0, 0.857, vHeight) * 2.0 * uHalfExtent / float(uGridSize);
  gl_Position = projectionMatrix * viewMatrix * vec4(place.x, vHeight * (1.0 + relief.x), place.y, 1.0);
}
`;

/**
 * `vRise.a` tells the top from a side, and thereby what `vLight` means. On a side, the light
 * starts half the way down at sharpness 0, and a sixth of the way down (0.5 / 3) at sharpness 1.
 * The last step darkens what is below about 0.51 and brightens what is above: 0.25 becomes 0.175,
 * and 1 becomes 1.4. Negative values have to go before it, since their square root is undefined.
 */
const PILLAR_FRAGMENT_SHADER = `${TOOLBOX}${PILLAR_VARYINGS}
uniform float uSharpness;

void main() {
  vec3 color;
  if (vRise.a > 0.5) {
    vec2 near = 0.5 - abs(vFace);
    float rim = min(ramp(0.05, 0.01, near.x) + ramp(0.05, 0.01, near.y), 1.0);
    color = vColor.rgb + rim * vEdge + (rim > 0.6 ? vLight.rgb : vec3(0.0));
  } else {
    float below = 1.0 - vHeight;
    // The sharper the sound, the closer to the top the light stays.
    float lit = vLight.a * ramp(0.5 / mix(1.0, 3.0, uSharpness), 0.0, below);
    color = mix(vColor.rgb + vHeight * vRise.rgb, vLight.rgb, lit) + ramp(0.03, 0.0, below) * vEdge;
  }
  // Light stands out from its ground, as on film: else a cover of one middling colour gives a flat picture.
  color = max(color, 0.0);
  gl_FragColor = vec4(1.4 * color * sqrt(color), vColor.a);
}
`;

/**
 * For each picture, `gridSize` comes first, then `update`, then the drawing of `mesh`. Until
 * `gridSize` is set there's no row to draw, and `ground` would divide by 0.
 */
export class PillarField {
  /**
   * Its geometry is replaced whenever the grid's size changes, so hold on to the mesh and not to
   * the geometry.
   */
  readonly mesh: Mesh<InstancedBufferGeometry, ShaderMaterial>;
  /**
   * It isn't part of the scene: `update` renders it by itself, and the scene's `compile` has to
   * name it separately.
   */
  readonly relief: Mesh<BufferGeometry, ShaderMaterial>;
  /**
   * Half floats, because pillars rise by several units and an ordinary picture's channels end at
   * 1. One flat plane needs no depth.
   */
  private target = new WebGLRenderTarget(1, 1, { type: HalfFloatType, depthBuffer: false });

  constructor(private uniforms: FieldUniforms) {
    // Both sides are drawn because the vertex shader mirrors each pillar towards the camera.
    // Mirrored along one axis only, its triangles turn the other way round, and would be culled as
    // back faces.
    const material = new ShaderMaterial({
      name: 'MapShaderMaterial',
      uniforms,
      vertexShader: PILLAR_VERTEX_SHADER,
      fragmentShader: PILLAR_FRAGMENT_SHADER,
      transparent: true,
      side: DoubleSide,
    });
    this.mesh = new Mesh(new InstancedBufferGeometry(), material);
    // The buffer holds corners within half a unit of the origin, and only the shader spreads them
    // over the field. Judged by those bounds, the whole field could vanish as soon as the origin
    // left the view.
    this.mesh.frustumCulled = false;
    // The library's default vertex shader will do for a flat plane. The material isn't
    // transparent, so the fourth channel is stored as the number it is and not blended as an
    // opacity.
    this.relief = new Mesh(new PlaneGeometry(2, 2), new ShaderMaterial({ uniforms, fragmentShader: RELIEF_SHADER }));
    // Once is enough: a later `setSize` keeps this texture object and only changes its size.
    uniforms.uRelief.value = this.target.texture;
  }

  /** Pillars a side. */
  set gridSize(gridSize: number) {
    // The scene sets this for each picture, mostly perhaps to the same number, and a rebuild would
    // throw away buffers and picture for nothing.
    if (gridSize === this.uniforms.uGridSize.value) return;
    // The number in the shaders, the small picture and the row must change together. Otherwise
    // pillars would look up pixels that aren't theirs, or lie outside the picture.
    this.uniforms.uGridSize.value = gridSize;
    this.target.setSize(gridSize, gridSize);
    // The old row's buffers on the graphics card aren't freed by dropping the object.
    this.mesh.geometry.dispose();
    this.mesh.geometry = buildRow(gridSize);
  }

  /** Works out how high the pillars stand, before they're drawn. */
  update(renderer: WebGLRenderer) {
    // Usually this is the target that `Pictures` has set for the picture being drawn. If it
    // weren't put back, the scene would be drawn into the relief that its own pillars read.
    const picture = renderer.getRenderTarget();
    renderer.setRenderTarget(this.target);
    // One pixel a pillar means that the costly noise and the ripple loop run 160 × 160 = 25,600
    // times, and not again for each of a pillar's seven corners.
    renderer.render(this.relief, FLAT_CAMERA);
    renderer.setRenderTarget(picture);
  }
}

/** Graphics processors, and most of all processors in their place, are slow at thousands of small instances. */
function buildRow(length: number): InstancedBufferGeometry {
  // Each pillar's first vertex: 0, 7, 14 and so on. The shader divides by the same seven, so there
  // may be no gaps.
  const pillars = Array.from({ length }, (_, i) => i * PILLAR_CORNERS.length);
  const row = new InstancedBufferGeometry();
  // The same seven corners for every pillar. What tells them apart is the vertex's number alone,
  // so their order counts.
  row.setAttribute('position', new BufferAttribute(new Float32Array(pillars.flatMap(() => PILLAR_CORNERS.flat())), 3));
  // Pillar 1's first triangle, [2, 3, 0], becomes [9, 10, 7]. The last corner stays last, as the
  // flat colours need it.
  row.setIndex(pillars.flatMap(first => PILLAR_TRIANGLES.flat().map(corner => first + corner)));
  // As many rows as a row has pillars: at 160, 1,120 vertices in memory give 25,600 pillars. The
  // instances have no attributes of their own, since the shader goes by `gl_InstanceID`.
  row.instanceCount = length;
  return row;
}
