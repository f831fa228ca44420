// The end of a lyric mesh: it leaves the scene at once, and its many textures, materials and geometries are freed in
// small slices between frames. A texture that several meshes share isn't marked as owned, and stays.

interface LyricDisposeJob {
  objects: THREE.Object3D[];
  /** The next object to free. */
  index: number;
  masks: (LyricMaskMetrics | null)[];
}

const LYRIC_DISPOSE_SLICE_OBJECTS = 12;
const LYRIC_DISPOSE_SLICE_MS = 4.5;
const LYRIC_DISPOSE_PAUSE_MS = 8;

var lyricDisposeQueue: LyricDisposeJob[] = [];
var lyricDisposeTimer = 0;
/** Of the last slice, to look at in the console. */
var __vorlaneLyricDisposeStats = { pendingMeshes: 0, lastChunkObjects: 0, lastChunkMs: 0 };

/** Retires a lyric mesh, a group of rows or a single row. */
function disposeLyricMesh(mesh?: THREE.Object3D | null): void {
  if (!mesh || mesh.userData.__vorlaneDisposeQueued) return;
  mesh.userData.__vorlaneDisposeQueued = true;
  const lyric: LyricMeshData | undefined = mesh.userData.lyric;
  if (lyric) disposeLyricQualityOwner(lyric);
  mesh.removeFromParent();
  const objects: THREE.Object3D[] = [];
  mesh.traverse(object => objects.push(object));
  lyricDisposeQueue.push({ objects, index: 0, masks: lyric ? [lyric.mask, lyric.activeMask] : [] });
  lyricDisposeTimer ||= setTimeout(flushLyricDisposeQueue, 0);
}

function flushLyricDisposeQueue(): void {
  lyricDisposeTimer = 0;
  const start = performance.now();
  let freed = 0;
  while (lyricDisposeQueue.length && freed < LYRIC_DISPOSE_SLICE_OBJECTS) {
    const job = lyricDisposeQueue[0];
    if (job.index < job.objects.length) {
      disposeLyricObject(job.objects[job.index++]);
      freed++;
    } else {
      for (const mask of job.masks) disposeOwnedLyricTexture(mask?.texture);
      lyricDisposeQueue.shift();
    }
    if (freed && performance.now() - start >= LYRIC_DISPOSE_SLICE_MS) break;
  }
  __vorlaneLyricDisposeStats = {
    pendingMeshes: lyricDisposeQueue.length,
    lastChunkObjects: freed,
    lastChunkMs: performance.now() - start,
  };
  if (lyricDisposeQueue.length) lyricDisposeTimer = setTimeout(flushLyricDisposeQueue, LYRIC_DISPOSE_PAUSE_MS);
}

function disposeLyricObject(object: THREE.Object3D): void {
  const { geometry, material } = object as Partial<THREE.Mesh>;
  for (const each of [material ?? []].flat()) disposeLyricMaterial(each);
  geometry?.dispose();
}

function disposeLyricMaterial(material?: THREE.Material | null): void {
  if (!material) return;
  const { map, uniforms: values } = material as Partial<THREE.MeshBasicMaterial & THREE.ShaderMaterial>;
  disposeOwnedLyricTexture(map);
  disposeOwnedLyricTexture(values?.uMap?.value);
  material.dispose();
}

/** Frees a texture that the lyrics made themselves, once. */
function disposeOwnedLyricTexture(texture?: THREE.Texture | null): void {
  if (!texture?.userData.__vorlaneLyricOwned || texture.userData.__vorlaneDisposed) return;
  texture.userData.__vorlaneDisposed = true;
  texture.dispose();
}
