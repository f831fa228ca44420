// Keeps every control of the console in step with `fx`, whoever has changed it.

/** Shows all settings on their controls, for changes of the whole record: start, reset, archive, an answer of the host.
    Saves nothing, but brings a few values to their valid form and applies what those controls apply. */
function updateFxInputs(): void {
  applyShelfCameraDefaultAngle();
  for (const [id, [key]] of Object.entries(FX_SLIDERS)) setRange(id, fx[key] ?? fxDefaults[key]);
  applyPlaylistPanelFxSettings();

  for (const key of Object.keys(FX_SWITCHES) as FxSwitchKey[]) {
    if (!key.startsWith('memory')) showFxSwitch(key);
  }

  updateDesktopLyricsFpsControls();
  updateWallpaperFpsControls();
  refreshSonicAudioMonitorUi();
  applyStartupAutoplayUi();
  updatePerformanceControls();
  updateMemoryControls();
  updateDevelopmentFxControls();

  syncPreferenceSegment('shelf-seg', 'data-shelf', fx.shelf);
  updateShelfControlUi();
  syncPreferenceSegment('cam-seg', 'data-cam', fx.cam);
  refreshPresetGrid();

  updateLyricsToggleButton();
  updateLyricColorControls();
  updateLyricHighlightControls();
  updateLyricGlowControls();
  updateLyricDisplayModeControls();
  updateLyricTranslationModeControls();
  updateLyricMotionStyleControls();
  updateLyricFontControls();
  updateLyricTextureClarityControls();

  updateUiAccentControls();
  updateHomeAccentControls();
  updateIconAccentControls();
  updateCustomBackgroundControls();
  updateVisualTintControls();
  updateSonicGroundColorControls();
  updateSonicWorkshopColorControls();

  updateSonicSeriesControlVisibility();
  applyControlGlassChromaticOffset();
  syncFxUniforms();
}
