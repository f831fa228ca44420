// A sparse cloud a little behind the cover, in the cover's mirrored colours: whoever turns the sheet round sees a cover
// there too. It exists only while `fx.backCover` is on.

const BACK_COVER_COUNT = 3000;

const BACK_COVER_VERTEX_SHADER = `
precision highp float;

attribute float aRand;
attribute vec3 aColor;

uniform float uTime, uBass, uPixel;

varying vec3 vColor;
varying float vAlpha;

void main() {
  vec3 p = position;
  p.x += 0.20 * sin(0.20 * uTime + 8.0 * aRand);
  p.y += 0.22 * cos(0.18 * uTime + 6.0 * aRand);
  p.z += 0.18 * sin(0.12 * uTime + 5.0 * aRand) + 0.12 * uBass * sin(11.0 * aRand);
  vColor = aColor;
  vAlpha = clamp(0.30 + 0.4 * sin(0.6 * uTime + 5.0 * aRand), 0.10, 0.65);
  vec4 seen = modelViewMatrix * vec4(p, 1.0);
  gl_Position = projectionMatrix * seen;
  gl_PointSize = clamp(46.0 / max(0.5, -seen.z), 1.4, 4.5) * uPixel;
}
`;

const BACK_COVER_FRAGMENT_SHADER = `
precision highp float;

uniform sampler2D uDotTex;
uniform float uAlpha;

varying vec3 vColor;
varying float vAlpha;

void main() {
  float spot = texture2D(uDotTex, gl_PointCoord).a;
  if (spot < 0.02) discard;
  gl_FragColor = vec4(vColor, spot * vAlpha * uAlpha);
}
`;

/** The cloud behind the cover; null while its setting is off. */
var backCoverGroup: THREE.Points<THREE.BufferGeometry, THREE.ShaderMaterial> | null = null;
var backCoverColorArr: Float32Array | null = null;

/** Adds the layer, in a plain lilac until the next cover colours it. */
function createBackCoverLayer() {
  if (backCoverGroup) return;
  const position = new Float32Array(BACK_COVER_COUNT * 3);
  const uv = new Float32Array(BACK_COVER_COUNT * 2);
  const rand = new Float32Array(BACK_COVER_COUNT);
  const color = new Float32Array(BACK_COVER_COUNT * 3);
  for (let i = 0; i < BACK_COVER_COUNT; i++) {
    const u = Math.random();
    const v = Math.random();
    position.set([(u - 0.5) * PLANE_SIZE, (v - 0.5) * PLANE_SIZE, -1.5 - 0.4 * Math.random()], i * 3);
    uv.set([1 - u, v], i * 2);
    rand[i] = Math.random();
    color.set([0.7, 0.6, 0.8], i * 3);
  }
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute('position', new THREE.BufferAttribute(position, 3));
  geometry.setAttribute('aUv', new THREE.BufferAttribute(uv, 2));
  geometry.setAttribute('aRand', new THREE.BufferAttribute(rand, 1));
  geometry.setAttribute('aColor', new THREE.BufferAttribute(color, 3));

  const { uTime, uBass, uPixel, uDotTex, uAlpha } = uniforms;
  const material = new THREE.ShaderMaterial({
    uniforms: { uTime, uBass, uPixel, uDotTex, uAlpha },
    vertexShader: BACK_COVER_VERTEX_SHADER,
    fragmentShader: BACK_COVER_FRAGMENT_SHADER,
    transparent: true,
    depthWrite: false,
  });
  backCoverGroup = new THREE.Points(geometry, material);
  backCoverGroup.frustumCulled = false;
  backCoverColorArr = color;
  scene.add(backCoverGroup);
  drawOnceCompiled(backCoverGroup);
}

/** The counterpart of `createBackCoverLayer`. */
function destroyBackCoverLayer() {
  if (!backCoverGroup) return;
  scene.remove(backCoverGroup);
  backCoverGroup.geometry.dispose();
  backCoverGroup.material.dispose();
  backCoverGroup = null;
  backCoverColorArr = null;
}

/** Gives the cloud a new cover's colours. */
function refreshBackCoverColorsFromCanvas(coverCanvas: HTMLCanvasElement | null) {
  if (!backCoverGroup || !backCoverColorArr || !coverCanvas) return;
  const { width, height } = coverCanvas;
  const pixels = coverCanvas.getContext('2d')!.getImageData(0, 0, width, height).data;
  const { aUv, aColor } = backCoverGroup.geometry.attributes;
  for (let i = 0; i < BACK_COVER_COUNT; i++) {
    const column = Math.min(width - 1, Math.floor(aUv.getX(i) * width));
    // Canvas rows run down, the cloud's upwards.
    const row = Math.min(height - 1, Math.floor((1 - aUv.getY(i)) * height));
    const pixel = (row * width + column) * 4;
    for (let channel = 0; channel < 3; channel++) {
      backCoverColorArr[i * 3 + channel] = (pixels[pixel + channel] / 255) * 0.85;
    }
  }
  aColor.needsUpdate = true;
}

// ---- A floating layer in front of the cover was given up; its switch stays off ----

/** Switches itself off again. */
function createFloatLayer() {
  fx.floatLayer = false;
  uniforms.uFloatAlpha.value = 0;
}

/** Tools learn that the switch went off by putting a function of their own in this one's place. */
function destroyFloatLayer() {}
