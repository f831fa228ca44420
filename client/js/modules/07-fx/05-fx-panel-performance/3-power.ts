// What drawing may cost: pixels, frames a second, and whether it goes on while nobody sees the window.

function setPerformanceBackgroundMode(mode: unknown): void {
  const next = normalizePerformanceBackgroundMode(mode);
  fx.performanceBackground = next;
  fx.liveBackgroundKeep = next === 'keep';
  updatePerformanceControls();
  saveLyricLayout({ user: true, reason: 'performanceBackground' });
  updateRenderPowerClasses();
  applyRendererPowerMode();
  if (next === 'keep') recoverVisualsAfterBackground('performance-background-keep');
  if (next === 'release' && isDeepBackgroundMode()) trimRuntimeCaches('performance-release', true);
  showToast(`后台策略: ${{ auto: '自动优化', keep: '保持运行', release: '停止并释放' }[next]}`);
}

function setPerformanceQualityMode(mode: unknown): void {
  fx.performanceQuality = normalizePerformanceQuality(mode);
  updatePerformanceControls();
  applyRendererPowerMode();
  saveLyricLayout({ user: true, reason: 'performanceQuality' });
  showToast(`画质档位: ${{ eco: '低', balanced: '中', high: '高', ultra: '超高' }[fx.performanceQuality]}`);
}

function setForegroundFpsMode(mode: unknown): void {
  const next = normalizeForegroundFpsMode(mode);
  fx.foregroundFpsMode = next;
  updatePerformanceControls();
  saveLyricLayout({ user: true, reason: 'foregroundFpsMode' });
  wakeMainLoopFromBackground();
  // A wallpaper that can't follow keeps its own rate.
  syncWallpaperEngineCaptureFrameRate().catch(() => {});
  showToast(next === 'vsync' ? '前台帧率: 跟随屏幕垂直同步' : `前台帧率上限: ${next} FPS`);
}

/** Brings the settings to their valid form on the way, also those of `liveBackgroundKeep`, the older switch for "keep". */
function updatePerformanceControls(): void {
  fx.performanceBackground = normalizePerformanceBackgroundMode(fx.performanceBackground, fx.liveBackgroundKeep);
  fx.liveBackgroundKeep = fx.performanceBackground === 'keep';
  fx.performanceQuality = normalizePerformanceQuality(fx.performanceQuality);
  fx.foregroundFpsMode = normalizeForegroundFpsMode(fx.foregroundFpsMode);
  syncPreferenceSegment('performance-background-seg', 'data-performance-background', fx.performanceBackground);
  syncPressedSegment('performance-quality-seg', 'data-performance-quality', fx.performanceQuality);
  syncPressedSegment('foreground-fps-seg', 'data-foreground-fps', fx.foregroundFpsMode);
  showFxSwitch('liveBackgroundKeep');
}

/** Marks the button of the value, for screen readers too. */
function syncPressedSegment(id: string, attribute: string, value: unknown): void {
  syncPreferenceSegment(id, attribute, String(value));
  for (const button of document.querySelectorAll(`#${id} [${attribute}]`)) {
    button.ariaPressed = String(button.classList.contains('active'));
  }
}
