// What cards and the rows of a song list have in common: planes with a canvas for a face, a few of which show whatever
// part of a long list is near. A face is painted when what it shows has changed, and only so many in a frame.

interface ShelfPlane {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  texture: THREE.CanvasTexture<HTMLCanvasElement>;
  mesh: THREE.Mesh<THREE.PlaneGeometry, THREE.MeshBasicMaterial>;
}

interface ShelfFace extends ShelfPlane {
  /** The place in the list of what it shows. */
  index: number;
  /** A decaying highlight, 0..1. */
  fxPulse: number;
  /** What the last painting showed; empty to have it painted anew. */
  drawKey: string;
  /** To be looked at when there's time. */
  stale: boolean;
  /** How much of its cover shows, 0..1: one that arrives late fades in. */
  coverShare: number;
}

/** A cover's square on a face, and its corners. */
interface ShelfCoverPlace {
  x: number;
  y: number;
  size: number;
  radius: number;
}

/** A face under the pointer; `uv` is the place on it, from its lower left corner. */
interface ShelfFaceHit<T> {
  face: T;
  uv: { x: number; y: number };
  point?: THREE.Vector3;
}

// Faces on each side of the middle one.
const SHELF_VISIBLE_RADIUS = 5;
const SHELF_MAX_RENDER = 2 * SHELF_VISIBLE_RADIUS + 1;
// How far the middle may fall behind in a spin: faces further from the target aren't in the scene.
const SHELF_MAX_LAG = 2.6;
const SHELF_PAINTS_PER_FRAME = 2;
// Steps that follow each other like this are a spin, and it has ended when none has come for a moment.
const SHELF_SPIN_STEP_MS = 60;
const SHELF_SPIN_END_MS = 150;

const SHELF_UI_FONT = 'Inter, "Microsoft YaHei", Arial, sans-serif';
const SHELF_TEXT_FONT = 'Inter, Arial, sans-serif';

var shelfFaceCorner = new THREE.Vector3();
var shelfSpin = { fast: false, lastAt: 0 };

// ---- Planes ----

/** The canvas is painted in its own pixels, of which large screens give it more: see clearShelfFace. */
function makeShelfPlane(
  canvasWidth: number,
  canvasHeight: number,
  width: number,
  height: number,
  opacity: number,
): ShelfPlane {
  const canvas = document.createElement('canvas');
  canvas.width = canvasWidth;
  canvas.height = canvasHeight;
  const ctx = textureContext(canvas);
  const texture = new THREE.CanvasTexture(canvas);
  texture.minFilter = texture.magFilter = THREE.LinearFilter;
  texture.generateMipmaps = false;
  texture.anisotropy = Math.min(8, renderer.capabilities.getMaxAnisotropy() || 1);
  // The card turns the picture over: done on the way there, it takes as long as sending it.
  texture.flipY = false;
  texture.repeat.y = -1;
  texture.offset.y = 1;
  const material = new THREE.MeshBasicMaterial({
    map: texture,
    transparent: true,
    opacity,
    depthWrite: false,
    depthTest: false,
    side: THREE.DoubleSide,
  });
  const mesh = new THREE.Mesh(new THREE.PlaneGeometry(width, height, 1, 1), material);
  return { canvas, ctx, texture, mesh };
}

function disposeShelfPlane({ mesh, texture }: ShelfPlane): void {
  mesh.removeFromParent();
  texture.dispose();
  mesh.material.dispose();
  mesh.geometry.dispose();
}

// ---- The window of shown places ----

/** At most eleven places, around the middle where the list's ends allow it. */
function shelfRenderWindow(center: number, count: number): { start: number; end: number } {
  const first = Math.max(0, Math.round(center) - SHELF_VISIBLE_RADIUS);
  const end = Math.min(count - 1, first + SHELF_MAX_RENDER - 1);
  return { start: Math.max(0, end - SHELF_MAX_RENDER + 1), end };
}

/** Has the faces show the places from `start` to `end`: those that leave the window are given to those that enter. */
function moveShelfFaces<T extends ShelfFace>(
  faces: T[],
  start: number,
  end: number,
  rebind: (face: T, index: number) => void,
  make: (index: number) => T,
): void {
  const live = new Map<number, T>();
  const free: T[] = [];
  for (const face of faces) {
    if (face.index >= start && face.index <= end) live.set(face.index, face);
    else free.push(face);
  }
  faces.length = 0;
  for (let index = start; index <= end; index++) {
    const face = live.get(index) ?? free.shift();
    if (face && face.index !== index) {
      face.index = index;
      face.drawKey = '';
    }
    if (face) rebind(face, index);
    faces.push(face ?? make(index));
  }
  free.forEach(disposeShelfPlane);
}

/** One frame's glide of the middle towards its target. */
function easeShelfCenter(value: number, target: number, share: number): number {
  const eased = value + (target - value) * share;
  if (Math.abs(target - eased) < 0.001) return target;
  if (!isShelfSpinning()) return eased;
  return clampRange(eased, target - SHELF_MAX_LAG, target + SHELF_MAX_LAG);
}

/** Paints some of the stale faces: first those that show nothing yet, then from the middle out. `draw` says whether
    there was something to paint. */
function paintStaleFaces<T extends ShelfFace>(faces: T[], center: number, draw: (face: T) => boolean): void {
  let left = SHELF_PAINTS_PER_FRAME;
  while (left > 0) {
    let next: T | null = null;
    let nearest = Infinity;
    for (const face of faces) {
      const rank = Math.abs(face.index - center) + (face.drawKey ? SHELF_MAX_RENDER : 0);
      if (!face.stale || rank >= nearest) continue;
      next = face;
      nearest = rank;
    }
    if (!next) return;
    if (draw(next)) left--;
  }
}

// ---- Under the pointer ----

/** The nearest face that a ray meets. */
function raycastShelfFaces<T extends ShelfFace>(faces: T[], raycaster: THREE.Raycaster): ShelfFaceHit<T> | null {
  const meshes = faces.map(({ mesh }) => mesh).filter(({ visible }) => visible);
  for (const mesh of meshes) mesh.updateWorldMatrix(true, false);
  const [hit] = raycaster.intersectObjects(meshes, false);
  const face = hit && faces.find(({ mesh }) => mesh === hit.object);
  return face ? { face, uv: hit.uv!, point: hit.point } : null;
}

/** The front face whose box on screen, widened by the margins, holds a place in the window. */
function pickShelfFace<T extends ShelfFace>(
  faces: T[],
  x: number,
  y: number,
  marginX: number,
  marginY: number,
): ShelfFaceHit<T> | null {
  const shown = faces.filter(({ mesh }) => mesh.visible);
  for (const face of shown.sort((a, b) => b.mesh.renderOrder - a.mesh.renderOrder)) {
    const uv = shelfPlaneUvAt(face.mesh, x, y, marginX, marginY);
    if (uv) return { face, uv };
  }
  return null;
}

function shelfPlaneUvAt(mesh: ShelfPlane['mesh'], x: number, y: number, marginX: number, marginY: number) {
  const { width, height } = mesh.geometry.parameters;
  const xs: number[] = [];
  const ys: number[] = [];
  camera.updateMatrixWorld();
  mesh.updateWorldMatrix(true, false);
  for (const [side, end] of [
    [-0.5, -0.5],
    [-0.5, 0.5],
    [0.5, -0.5],
    [0.5, 0.5],
  ]) {
    const corner = shelfFaceCorner.set(side * width, end * height, 0);
    corner.applyMatrix4(mesh.matrixWorld).project(camera);
    xs.push(((corner.x + 1) * innerWidth) / 2);
    ys.push(((1 - corner.y) * innerHeight) / 2);
  }
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  if (x < left - marginX || x > right + marginX || y < top - marginY || y > bottom + marginY) return null;
  return {
    x: clamp01((x - left) / Math.max(1, right - left)),
    y: 1 - clamp01((y - top) / Math.max(1, bottom - top)),
  };
}

// ---- Drawing ----

/** Empties a face of so many pixels, and gives it as many more as the screen can show. */
function clearShelfFace({ canvas, ctx, texture }: Omit<ShelfPlane, 'mesh'>, width: number, height: number): void {
  const { resolution } = shelfLook;
  if (canvas.width !== width * resolution) {
    canvas.width = width * resolution;
    canvas.height = height * resolution;
    ctx.scale(resolution, resolution);
    texture.dispose(); // on the graphics card it can't grow
  }
  // In two halves: Chromium loses the clearing of a whole canvas that it hasn't shown since the last painting.
  ctx.clearRect(0, 0, width / 2, height);
  ctx.clearRect(width / 2, 0, width / 2, height);
  texture.needsUpdate = true;
}

function whiteInk(alpha: number): string {
  return `rgba(255,255,255,${alpha})`;
}

function traceRoundRect(
  ctx: CanvasRenderingContext2D,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
): void {
  ctx.beginPath();
  ctx.roundRect(x, y, width, height, radius);
}

/** From one corner of a box to the opposite one. */
function diagonalGradient(
  ctx: CanvasRenderingContext2D,
  x: number,
  y: number,
  width: number,
  height: number,
  ...stops: [number, string][]
): CanvasGradient {
  const gradient = ctx.createLinearGradient(x, y, x + width, y + height);
  for (const [position, color] of stops) gradient.addColorStop(position, color);
  return gradient;
}

// ---- Covers ----

/** Has a cover loaded that isn't there yet. In a fast spin nobody sees it: `whenLoaded` then comes soon, for those that
    still show it to ask again. */
function askForShelfCover(cover: string, whenLoaded: (cover: string) => void): void {
  const record = playlistCoverCache[cover];
  if (!cover || record?.loaded || record?.failed) return;
  if (isShelfSpinning()) setTimeout(whenLoaded, SHELF_SPIN_END_MS, cover);
  else requestPlaylistCover(cover, () => whenLoaded(cover));
}

/** Called with every step through cards or rows. */
function noteShelfStep(): void {
  const now = performance.now();
  shelfSpin.fast = now - shelfSpin.lastAt < SHELF_SPIN_STEP_MS;
  shelfSpin.lastAt = now;
}

function isShelfSpinning(): boolean {
  return shelfSpin.fast && performance.now() - shelfSpin.lastAt < SHELF_SPIN_END_MS;
}

/** Moves a late cover's fading on; called before each painting. */
function fadeShelfCover(face: ShelfFace, cover: string): void {
  if (!playlistCoverCache[cover]?.loaded) face.coverShare = 0;
  else face.coverShare = face.drawKey ? Math.min(1, face.coverShare + 0.2) : 1;
}

function isShelfCoverFading({ coverShare }: ShelfFace): boolean {
  return coverShare > 0 && coverShare < 1;
}

/** The cover in its square, over a sleeve of our own while there's none. */
function paintShelfCover(
  ctx: CanvasRenderingContext2D,
  cover: string,
  title: string,
  { x, y, size, radius }: ShelfCoverPlace,
  background: string,
  share = 1,
): void {
  const img = playlistCoverCache[cover]?.img;
  traceRoundRect(ctx, x, y, size, size, radius);
  ctx.fillStyle = background;
  ctx.fill();
  ctx.save();
  ctx.clip();
  if (!img || share < 1) paintBlankSleeve(ctx, title, x, y, size);
  ctx.globalAlpha = share;
  if (img) ctx.drawImage(img, x, y, size, size);
  ctx.restore();
}

/** A plain record sleeve: the edge of a disc, and the title's first letter, in a colour of its own. */
function paintBlankSleeve(ctx: CanvasRenderingContext2D, title: string, x: number, y: number, size: number): void {
  const hue = lyricStableHash(title) % 360;
  const shades: [number, string][] = [
    [0, `hsl(${hue} 26% 30% / 0.9)`],
    [1, `hsl(${(hue + 46) % 360} 30% 11% / 0.95)`],
  ];
  ctx.fillStyle = diagonalGradient(ctx, x, y, size, size, ...shades);
  ctx.fillRect(x, y, size, size);
  const traceRing = (radius: number) => {
    ctx.beginPath();
    ctx.arc(x + 0.86 * size, y + 0.86 * size, radius * size, 0, 2 * Math.PI);
  };
  ctx.lineWidth = 0.004 * size;
  for (let ring = 0; ring < 9; ring++) {
    ctx.strokeStyle = whiteInk(ring % 4 ? 0.05 : 0.1);
    traceRing(0.16 + 0.06 * ring);
    ctx.stroke();
  }
  ctx.fillStyle = `hsl(${hue} 42% 74% / 0.5)`;
  traceRing(0.1);
  ctx.fill();
  const [letter = '♪'] = title.trim();
  ctx.fillStyle = `hsl(${hue} 40% 88% / 0.82)`;
  ctx.font = `600 ${0.34 * size}px ${SHELF_UI_FONT}`;
  ctx.fillText(letter.toUpperCase(), x + 0.09 * size, y + 0.4 * size);
}

function shelfCoverState(cover: string): 'none' | 'ready' | 'fail' | 'wait' {
  const record = playlistCoverCache[cover];
  return !cover ? 'none' : record?.loaded ? 'ready' : record?.failed ? 'fail' : 'wait';
}
