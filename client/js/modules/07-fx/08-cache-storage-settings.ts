// The console's panel for the caches on disk: where they lie, how much they take, and a way to move them. The desktop
// host owns them; the panel shows its answers and keeps nothing.

const CACHE_STORAGE_FIRST_READ_MS = 450;

type HostCacheSettings = Awaited<ReturnType<DesktopWindow['getCacheSettings']>>;

/** Where the desktop host's caches lie and how many bytes each takes, or why that can't be said. */
interface CacheSettingsSnapshot {
  ok: boolean;
  error?: string;
  settings?: Partial<HostCacheSettings['settings']>;
  usage?: Partial<HostCacheSettings['usage']>;
}

// ---- Asking the host ----

async function refreshVorlaneCacheSettings(): Promise<void> {
  const host = window.desktopWindow;
  if (!host?.getCacheSettings) {
    applyVorlaneCacheSettings({ ok: false, error: '仅桌面版支持本地缓存路径设置' });
    return;
  }
  setVorlaneCacheStorageText('cache-storage-total', '正在统计...');
  try {
    applyVorlaneCacheSettings(await host.getCacheSettings());
  } catch (error) {
    showVorlaneCacheFailure(error, '读取失败');
  }
}

/** Lets the user pick another folder for all caches. */
async function chooseVorlaneCacheRoot(): Promise<void> {
  const host = window.desktopWindow;
  if (!host?.chooseCacheDirectory) return;
  try {
    const choice = await host.chooseCacheDirectory();
    if (!choice?.ok || choice.canceled || !choice.rootPath) return;
    applyVorlaneCacheSettings(await host.setCacheSettings?.({ rootPath: choice.rootPath }));
  } catch (error) {
    showVorlaneCacheFailure(error, '保存失败');
  }
}

/** The caches that are in use move with the next start. */
function restartVorlaneForCachePath(): void {
  window.desktopWindow?.restartApp?.();
}

// ---- Showing its answer ----

function applyVorlaneCacheSettings(snapshot?: CacheSettingsSnapshot | null): void {
  if (snapshot?.ok !== true) {
    setVorlaneCacheStorageText('cache-storage-total', '读取失败');
    setVorlaneCacheStorageText('cache-storage-note', ['缓存设置不可用', snapshot?.error].filter(Boolean).join('：'));
    return;
  }
  const { settings = {}, usage = {} } = snapshot;
  const show = (name: string, path: string | undefined, bytes: number | undefined) => {
    setVorlaneCacheStorageText(`cache-storage-${name}-path`, path);
    setVorlaneCacheStorageText(`cache-storage-${name}-size`, formatVorlaneCacheBytes(bytes));
  };
  setVorlaneCacheStorageText('cache-storage-root', settings.rootPath);
  setVorlaneCacheStorageText('cache-storage-total', `已占用 ${formatVorlaneCacheBytes(usage.totalManagedBytes)}`);
  show('lyrics', settings.lyricsPath, usage.lyricsBytes);
  show('chromium', settings.activeChromiumPath || settings.chromiumPath, usage.chromiumBytes);
  show('beatmaps', settings.activeBeatmapsPath || settings.beatmapsPath, usage.beatmapsBytes);
  show('wallpaper', settings.activeWallpaperEnginePath || settings.wallpaperEnginePath, usage.wallpaperEngineBytes);
  show('userdata', settings.userDataPath || '系统安全数据目录', usage.userDataBytes);

  const waitsForRestart = settings.restartRequired === true;
  const restart = vorlaneCacheStorageNode('cache-storage-restart');
  if (restart) restart.hidden = !waitsForRestart;
  setVorlaneCacheStorageText(
    'cache-storage-note',
    waitsForRestart
      ? '歌词缓存已切换；封面、网络、音频分片、节奏分析与 WE 静音场景将在重启后改用新目录。'
      : '歌词缓存立即生效；封面、网络、音频分片、节奏分析与 WE 静音场景已使用此目录。',
  );
}

function showVorlaneCacheFailure(error: unknown, fallback: string): void {
  applyVorlaneCacheSettings({ ok: false, error: (error as Error)?.message || fallback });
}

function vorlaneCacheStorageNode(id: string): HTMLElement | null {
  return document.getElementById(id);
}

function setVorlaneCacheStorageText(id: string, value?: string | number | null): void {
  const node = vorlaneCacheStorageNode(id);
  if (node) node.textContent = String(value ?? '') || '—';
}

/** Whole kilobytes, and tenths of the larger units below a hundred. */
function formatVorlaneCacheBytes(value: unknown): string {
  let size = Math.max(0, Number(value) || 0);
  if (size < 1024) return `${size} B`;
  const units = ['KB', 'MB', 'GB', 'TB'];
  let unit = -1;
  while (size >= 1024 && unit < units.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${size.toFixed(size >= 100 || unit === 0 ? 0 : 1)} ${units[unit]}`;
}

setTimeout(refreshVorlaneCacheSettings, CACHE_STORAGE_FIRST_READ_MS);
