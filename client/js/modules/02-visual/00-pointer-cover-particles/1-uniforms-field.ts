// What the cover particle field is drawn from: the grid of points, the textures they take their colours and waves from,
// and `uniforms`, the one record of shader values. Other point layers put the same holders into their own sets, so that
// one write reaches them all.

/** Side of the cover's square of particles, in the field's own units. */
const PLANE_SIZE = 4.8;
/** Waves at a time; a new one takes the place of the oldest. */
const RIPPLE_MAX = 12;
const COVER_RELOAD_DELAY_MS = 260;

/** A wave on the field, in the field's own units and seconds; free while its strength is 0. */
interface Ripple {
  x: number;
  y: number;
  age: number;
  str: number;
}

/** The soft round sprite of every point layer. */
var dotTexture = makeDotTexture();
/** The grid of the cover's particles; made anew when its resolution changes. */
var geo = buildCoverParticleGeometry(coverParticleGridForResolution(fx.coverResolution));

/** The waves as the program keeps them; `rippleData` is what the shader reads. */
var ripples: Ripple[] = Array.from({ length: RIPPLE_MAX }, () => ({ x: 0, y: 0, age: -10, str: 0 }));
/** One texel a ripple: x, y, age, strength. */
var rippleData = new Float32Array(RIPPLE_MAX * 4);
/** `rippleData` for the shader. */
var rippleTex = new THREE.DataTexture(rippleData, 1, RIPPLE_MAX, THREE.RGBAFormat, THREE.FloatType);
rippleTex.needsUpdate = true;

/** The cover on screen: only its picture is replaced. */
var coverTex = makeCoverTexture('#1c1c28');
/** The cover that `coverTex` fades over from. */
var prevCoverTex = makeCoverTexture('#1c1c28');
/** Red is depth (the plane at 0.5, higher is nearer), green edges, blue the foreground, alpha luminance. */
var coverEdgeTex: THREE.Texture<HTMLCanvasElement | ImageData> = makeCoverTexture('rgb(128, 0, 0)');

/** The address of the cover on screen, from which it can be loaded again. */
var currentCoverSource: { kind: 'url' | 'data'; src: string } | null = null;
/** The cover on screen, for whoever looks for its colours. */
var coverPickerCanvas: HTMLCanvasElement | null = null;
var coverResolutionReloadTimer = 0;

/**
 * The shader values of all point layers, in the `value` of each holder. Holders are never replaced: other layers share
 * them.
 */
var uniforms = {
  /** The visual clock in seconds: it stands still while nothing is drawn. */
  uTime: { value: 0 },
  /** This frame's levels of the music, as `bass`; the next four likewise. */
  uBass: { value: 0 },
  uMid: { value: 0 },
  uTreble: { value: 0 },
  uBeat: { value: 0 },
  uEnergy: { value: 0 },
  /** A short brightening, when the preset changes for instance; dies away by itself. */
  uBurstAmt: { value: 0 },
  uVinylSpin: { value: 0 },

  // The user's settings.
  uPreset: { value: 0 },
  uIntensity: { value: 0.85 },
  uDepth: { value: 1 },
  uPointScale: { value: 1 },
  uSpeed: { value: 1 },
  uTwist: { value: 0 },
  uColorBoost: { value: 1.1 },
  uScatter: { value: 0 },
  uCoverRes: { value: 1 },
  uBgFade: { value: 0.2 },
  uBloomStrength: { value: 0.62 },
  uBloomSize: { value: 2.65 },
  uEdgeEnabled: { value: 1 },
  uTintColor: { value: new THREE.Color('#9db8cf') },
  uTintStrength: { value: 0 },

  // The cover.
  uCoverTex: { value: coverTex },
  uPrevCoverTex: { value: prevCoverTex },
  /** From the previous cover (0) to the current one (1). */
  uColorMixT: { value: 1 },
  uEdgeTex: { value: coverEdgeTex },
  uHasCover: { value: 0 },
  /** How far the cover's relief is raised. */
  uHasDepth: { value: 0 },
  uAiBoost: { value: 0 },

  uRippleTex: { value: rippleTex },
  uRippleCount: { value: 0 },
  uDotTex: { value: dotTexture },

  // Pointer and palm in the field's own units.
  uMouseXY: { value: new THREE.Vector2(-999, -999) },
  uMouseActive: { value: 0 },
  uHandXY: { value: new THREE.Vector2(-999, -999) },
  uHandActive: { value: 0 },
  uGestureGrip: { value: 0 },

  uPixel: { value: renderer.getPixelRatio() },
  /** The field stays invisible until the home preview or the first track raises this. */
  uAlpha: { value: 0 },
  uParticleDim: { value: 1 },
  /** How far the field has dissolved into the loading mist. */
  uLoading: { value: 0 },
  uFloatAlpha: { value: 0 },
};

/** The soft round sprite of every point layer. */
function makeDotTexture() {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 64;
  const ctx = textureContext(canvas);
  const glow = ctx.createRadialGradient(32, 32, 0, 32, 32, 31);
  glow.addColorStop(0, 'rgba(255,255,255,0.96)');
  glow.addColorStop(0.42, 'rgba(255,255,255,0.78)');
  glow.addColorStop(0.72, 'rgba(255,255,255,0.22)');
  glow.addColorStop(1, 'rgba(255,255,255,0)');
  ctx.fillStyle = glow;
  ctx.fillRect(0, 0, 64, 64);
  return makeCanvasTexture(canvas);
}

function makeCoverTexture(color: string) {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 4;
  const ctx = textureContext(canvas);
  ctx.fillStyle = color;
  ctx.fillRect(0, 0, 4, 4);
  return makeCanvasTexture(canvas);
}

function makeCanvasTexture(canvas: HTMLCanvasElement): THREE.Texture<HTMLCanvasElement> {
  const texture = new THREE.CanvasTexture(canvas);
  texture.minFilter = THREE.LinearFilter;
  texture.generateMipmaps = false;
  return texture;
}

/** A square of side x side points, row by row from the bottom. Colours and motion are the vertex program's business. */
function buildCoverParticleGeometry(grid: number) {
  const side = coverParticleGridForResolution(grid / 118);
  const count = side * side;
  const position = new Float32Array(count * 3);
  const uv = new Float32Array(count * 2);
  const rand = new Float32Array(count);
  for (let i = 0; i < count; i++) {
    const column = i % side;
    const row = Math.floor(i / side);
    position[i * 3] = (column / (side - 1) - 0.5) * PLANE_SIZE;
    position[i * 3 + 1] = (row / (side - 1) - 0.5) * PLANE_SIZE;
    uv[i * 2] = (column + 0.5) / side;
    uv[i * 2 + 1] = (row + 0.5) / side;
    rand[i] = Math.random();
  }
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute('position', new THREE.BufferAttribute(position, 3));
  geometry.setAttribute('aUv', new THREE.BufferAttribute(uv, 2));
  geometry.setAttribute('aRand', new THREE.BufferAttribute(rand, 1));
  geometry.userData = { side, count };
  return geometry;
}

/** Sets the cover resolution and, where that changes the grid, builds the field anew and loads the cover again. */
function applyCoverParticleResolution(value: unknown, opts: { reload?: boolean } = {}) {
  fx.coverResolution = normalizeCoverResolution(value);
  const side = coverParticleGridForResolution(fx.coverResolution);
  if (side === geo.userData.side) return;
  const old = geo;
  geo = particles.geometry = bloomParticles.geometry = buildCoverParticleGeometry(side);
  old.dispose();
  uniforms.uBurstAmt.value = Math.max(uniforms.uBurstAmt.value, 0.18);
  if (opts.reload !== false) scheduleCoverResolutionReload();
}

/** Covers are kept at a size that fits the resolution. A slider that moves on puts the reload off. */
function scheduleCoverResolutionReload() {
  if (!currentCoverSource?.src) return;
  clearTimeout(coverResolutionReloadTimer);
  coverResolutionReloadTimer = window.setTimeout(() => {
    if (!currentCoverSource?.src) return;
    const { kind, src } = currentCoverSource;
    const load = kind === 'url' ? loadCoverFromUrl : applyCoverDataUrl;
    load(src, { trackToken: trackSwitchToken, fromResolutionChange: true });
  }, COVER_RELOAD_DELAY_MS);
}

installRenderPowerHooks();
applyRendererPowerMode();
