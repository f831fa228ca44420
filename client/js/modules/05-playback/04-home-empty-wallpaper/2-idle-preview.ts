// What moves behind the home screen: the particle field at full strength, at start-up in a preset of its own, and the way
// back to the user's preset when music starts.

const STARTUP_PRESET = 5; // the wallpaper of particles
const PREVIEW_ALPHA = 0.96;
const PREVIEW_ALPHA_ENOUGH = 0.88;

var homeWallpaperPrewarmStarted = false;

/** Whether the scene is free to be the home screen's background. The splash doesn't matter: it covers both. */
function shouldUseIdleWallpaperPreview(_ignoreSplash?: boolean): boolean {
  if (immersiveMode || playing || isAudioRunning()) return false;
  if (hasRestoredPlaybackCandidate() && !shouldShowHomeForPausedStartupRestore()) return false;
  return !shelfPinnedOpen && !isShelfContentOpen();
}

function activateHomeWallpaperPreview(opts: { instant?: boolean } = {}): void {
  document.body.classList.add('home-wallpaper-preview');
  const { uAlpha, uFloatAlpha } = uniforms;
  if (opts.instant) uAlpha.value = PREVIEW_ALPHA;
  else if (!(uAlpha.value >= PREVIEW_ALPHA_ENOUGH)) tweenParticleAlpha(uAlpha.value || 0, PREVIEW_ALPHA, 920);
  uFloatAlpha.value = 0;
}

/** The field stays as strong as it is. */
function deactivateHomeWallpaperPreview(_playback?: boolean): void {
  document.body.classList.remove('home-wallpaper-preview');
}

/** Has the scene ready by the time the splash goes. */
function prewarmHomeWallpaperPreview(): void {
  if (homeWallpaperPrewarmStarted) return;
  homeWallpaperPrewarmStarted = true;
  if (!shouldUseIdleWallpaperPreview(true)) return;
  const activate = () => {
    if (shouldUseIdleWallpaperPreview(true)) activateHomeWallpaperPreview({ instant: true });
  };
  scheduleVisualApply(activate, 900, 2600);
}

/** Shows the start-up preset when there's nothing to go on with. */
function applyStartupStarfieldPreset(): void {
  if (playing || currentIdx >= 0 || hasRestoredPlaybackCandidate()) return;
  startupVisualPreviewActive = true;
  if (fx.preset === STARTUP_PRESET) syncFxUniforms();
  else setPreset(STARTUP_PRESET, { silent: true, preserveCamera: false, skipTransition: true, noSave: true });
}

/** Brings the user's own preset back for the music. */
function switchPlaybackVisualToNadri(): void {
  deactivateHomeWallpaperPreview();
  const preset = Number.isFinite(playbackVisualPreset) ? playbackVisualPreset : fxDefaults.preset;
  startupVisualPreviewActive = false;
  if (fx.preset === preset) syncFxUniforms();
  else setPreset(preset, { silent: true, preserveCamera: false, skipTransition: false, noSave: true });
  updateRenderPowerClasses();
  if (!isDeepBackgroundMode()) recoverVisualsAfterBackground('playback-visual');
}
