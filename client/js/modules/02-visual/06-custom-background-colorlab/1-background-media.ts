// What the console says of the chosen background media, and the blob store that keeps the files of background videos:
// the settings carry only their ids.

const CUSTOM_BG_DB_NAME = 'vorlane-custom-background-v1';
const CUSTOM_BG_STORE = 'media';

interface CustomBackgroundBlobRecord {
  id: string;
  blob: Blob;
  /** Milliseconds since the epoch. */
  savedAt: number;
  name: string;
  mime: string;
  /** Bytes. */
  size: number;
}

/** The address of the stored video that the background plays; empty when it plays none. */
var customBgObjectUrl = '';
/** Rises with every application of the background: what was started under an earlier one is dropped. */
var customBgApplyToken = 0;
/** The data of a background video that no storage has room for: it stays out of the saved settings. */
var customBackgroundUnstoredSrc = '';

/** Whether the background picture makes the stored settings long. */
function hasLargeBackgroundPicture(): boolean {
  return fx?.backgroundImage?.length > 100_000;
}

/** Whether the background shows a video that will be gone after this run. */
function isBackgroundVideoUnstored(): boolean {
  const media = fx?.backgroundMedia;
  return !!customBackgroundUnstoredSrc && media?.type === 'video' && media.src === customBackgroundUnstoredSrc;
}

/** The playing song's cover takes the place of the user's own picture or video. */
function customBackgroundUsesAlbumCover(): boolean {
  return fx?.backgroundAlbumCover === true;
}

function customBackgroundMediaLabel(media: unknown): string {
  if (customBackgroundUsesAlbumCover()) return '封面原图';
  const type = normalizeCustomBackgroundMedia(media)?.type;
  return type ? { album: '封面原图', video: '视频已设置', image: '图片已设置' }[type] : '未设置';
}

function openCustomBackgroundDb(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    if (!window.indexedDB) {
      reject(new Error('indexedDB unavailable'));
      return;
    }
    const request = indexedDB.open(CUSTOM_BG_DB_NAME, 1);
    request.onupgradeneeded = () => {
      const db = request.result;
      if (!db.objectStoreNames.contains(CUSTOM_BG_STORE)) db.createObjectStore(CUSTOM_BG_STORE, { keyPath: 'id' });
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('indexedDB open failed'));
  });
}

/** Resolves once the file is safely stored. */
async function putCustomBackgroundBlob(
  id: string,
  blob: Blob,
  meta: Partial<CustomBackgroundBlobRecord> = {},
): Promise<void> {
  const db = await openCustomBackgroundDb();
  try {
    await new Promise<void>((resolve, reject) => {
      const transaction = db.transaction(CUSTOM_BG_STORE, 'readwrite');
      transaction.oncomplete = () => resolve();
      // Every failure ends here, a full disk included.
      transaction.onabort = () => reject(transaction.error ?? new Error('indexedDB put failed'));
      transaction.objectStore(CUSTOM_BG_STORE).put({ id, blob, savedAt: Date.now(), ...meta });
    });
  } finally {
    db.close();
  }
}

/** Null when nothing is stored under the id. */
async function getCustomBackgroundBlob(id: string): Promise<Blob | null> {
  const db = await openCustomBackgroundDb();
  try {
    return await new Promise((resolve, reject) => {
      const request = db.transaction(CUSTOM_BG_STORE).objectStore(CUSTOM_BG_STORE).get(id);
      request.onsuccess = () => resolve(request.result?.blob ?? null);
      request.onerror = () => reject(request.error ?? new Error('indexedDB get failed'));
    });
  } finally {
    db.close();
  }
}
