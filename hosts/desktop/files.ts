// Files that outlive a reload: the copy of the settings, the lyric cache, JSON exports; and the clipboard.
import { download, keep, pickFiles, recall } from './kit';

/**
 * Small values, the settings and the cache root, go to the kit's storage and can be read at once;
 * lyrics go to IndexedDB and are awaited. The cache paths are only reported: a chosen root is
 * stored and compared with the one read at load. Exports and imports pass through the browser's
 * download and file picker.
 */
const settingsFile = 'settings';
const startedIn = recall('cache-root', 'D:\\Vorlane\\Cache'); // a new root counts from the next start on

// Lyrics grow with every song, so they stay out of the small storage that the page's own settings need.
const database = new Promise<IDBDatabase>((resolve, reject) => {
  const request = indexedDB.open('desktop-host', 1);
  // Runs only when the browser has no database of this version yet, so a further store needs a
  // higher version number.
  request.onupgradeneeded = () => request.result.createObjectStore('lyrics');
  request.onsuccess = () => resolve(request.result);
  request.onerror = () => reject(request.error);
});
// Keeps a failed opening from being reported as an unhandled rejection. Whoever awaits the
// database itself still gets the error.
database.catch(() => {});

/**
 * Each call opens its own transaction. Work must return its request at once, since a transaction
 * with nothing pending closes by itself.
 */
async function lyrics<Result>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<Result>) {
  const store = (await database).transaction('lyrics', mode).objectStore('lyrics');
  return new Promise<Result>((resolve, reject) => {
    const request = work(store);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

async function cacheSnapshot() {
  const rootPath = recall('cache-root', startedIn);
  const used = (await navigator.storage?.estimate?.())?.usage ?? 0;
  // An estimate of 6000 bytes an entry: 12 cached songs count as 72,000.
  const lyricsBytes = (await lyrics('readonly', store => store.count())) * 6000;
  // The user data is reported but stays out of the managed total below.
  const other = { chromiumBytes: used, beatmapsBytes: 38_400_000, wallpaperEngineBytes: 0, userDataBytes: 1_200_000 };
  return {
    ok: true,
    settings: {
      rootPath,
      lyricsPath: `${rootPath}\\lyrics`,
      chromiumPath: `${rootPath}\\chromium`,
      activeChromiumPath: `${startedIn}\\chromium`,
      beatmapsPath: `${rootPath}\\beatmaps`,
      activeBeatmapsPath: `${startedIn}\\beatmaps`,
      wallpaperEnginePath: `${rootPath}\\wallpapers`,
      activeWallpaperEnginePath: `${startedIn}\\wallpapers`,
      userDataPath: 'C:\\Users\\demo\\AppData\\Roaming\\Vorlane',
      restartRequired: rootPath !== startedIn,
    },
    usage: {
      lyricsBytes,
      ...other,
      totalManagedBytes: lyricsBytes + other.chromiumBytes + other.beatmapsBytes + other.wallpaperEngineBytes,
    },
  };
}

export const files = {
  readCurrentFxAutosaveSync: () => ({ payload: recall<unknown>(settingsFile, null) }),
  saveCurrentFxAutosaveSync: (settings: unknown) => keep(settingsFile, settings),
  // When the storage is full, this rejects where the synchronous twin above throws.
  saveCurrentFxAutosave: async (settings: unknown) => keep(settingsFile, settings),

  async readLyricCache(key: string) {
    const payload: unknown = await lyrics('readonly', store => store.get(key));
    // The store answers undefined for an unknown key, so a stored null still counts as a hit.
    return { ok: true, hit: payload !== undefined, payload };
  },
  async writeLyricCache(key: string, payload: unknown) {
    await lyrics('readwrite', store => store.put(payload, key));
    return { ok: true };
  },

  async exportJsonFile({ defaultName, text }: { defaultName: string; text: string }) {
    download(defaultName, text, 'application/json');
    return { ok: true, canceled: false };
  },
  async importJsonFile() {
    const [file] = await pickFiles({ accept: '.json,application/json' });
    // A closed picker gives an empty list, which leaves file undefined.
    if (!file) return { ok: false, canceled: true };
    return { ok: true, canceled: false, text: await file.text(), filePath: file.name };
  },

  readText: async () => ({ ok: true, text: await navigator.clipboard.readText() }),
  async copyText(text: string) {
    await navigator.clipboard.writeText(text);
    return { ok: true };
  },

  getCacheSettings: cacheSnapshot,
  async chooseCacheDirectory() {
    // Cancelling gives null and blanks are trimmed away; both end as cancelled. Nothing is stored
    // until setCacheSettings gets the path.
    const rootPath = prompt('缓存文件夹', recall('cache-root', startedIn))?.trim();
    return rootPath ? { ok: true, canceled: false, rootPath } : { ok: false, canceled: true };
  },
  setCacheSettings({ rootPath }: { rootPath: string }) {
    // Stored first, so that the snapshot already shows the new root and whether a restart is due.
    keep('cache-root', rootPath);
    return cacheSnapshot();
  },
};
