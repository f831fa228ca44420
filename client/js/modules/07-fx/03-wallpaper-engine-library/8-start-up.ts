// What the library does when the program starts; last, so that all its state exists by then.

/** The first moments belong to the scene. */
const WALLPAPER_ENGINE_START_DELAY_MS = 120;

/** Each element listens once, however often this is called. */
function bindWallpaperEngineLibraryEvents(): void {
  const host = wallpaperEngineDesktopApi();
  if (!wallpaperEngineHostBoundsUnsubscribe && typeof host?.onWallpaperEngineHostBoundsChanged === 'function') {
    wallpaperEngineHostBoundsUnsubscribe = host.onWallpaperEngineHostBoundsChanged(event =>
      handleWallpaperEngineHostBoundsChange(event ?? {}),
    );
  }
  const isNew = (element: HTMLElement | null): element is HTMLElement => {
    if (!element || element.dataset.wallpaperEngineBound) return false;
    element.dataset.wallpaperEngineBound = '1';
    return true;
  };
  const grid = wallpaperEngineGrid();
  if (isNew(grid)) {
    grid.addEventListener('scroll', scheduleWallpaperEnginePreviewViewportUpdate, { passive: true });
    grid.addEventListener('click', onWallpaperEngineGridClick);
    grid.addEventListener('keydown', onWallpaperEngineGridKey);
  }
  const roots = document.getElementById('wallpaper-engine-manual-roots');
  if (isNew(roots)) roots.addEventListener('click', onWallpaperEngineRootClick);
  if (!isNew(document.documentElement)) return;
  for (const move of ['pointermove', 'mousemove'] as const) {
    document.addEventListener(move, queueWallpaperEnginePointerActivity, { capture: true, passive: true });
  }
  document.addEventListener('keydown', leaveWallpaperEngineLibraryByKey);
  document.addEventListener('visibilitychange', handleWallpaperEngineVisibilityChange);
  window.addEventListener('pagehide', handleWallpaperEnginePageHide);
}

/** Brings back the wallpaper of the last time, once the host has listed it. */
function initializeWallpaperEngineLibrary(): void {
  bindWallpaperEngineLibraryEvents();
  updateWallpaperEngineEntryUi();
  if (!wallpaperEngineSelection.active) return;
  setTimeout(async () => {
    await loadWallpaperEngineLibrary();
    if (wallpaperEngineSelection.active) applyWallpaperEngineBackground(null, true);
  }, WALLPAPER_ENGINE_START_DELAY_MS);
}

initializeWallpaperEngineLibrary();
