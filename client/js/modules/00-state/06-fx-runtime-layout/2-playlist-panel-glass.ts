// The playlist panel's frosted glass and its opening times, as style variables.

/** Hands the panel's settings to the style sheets. */
function applyPlaylistPanelFxSettings(): void {
  // Has to come first: it writes the limited values back into `fx`, and the lines below use them
  // without another check.
  clampPlaylistPanelFxSettings();
  const blur = fx.playlistPanelGlassBlur;
  const openMs = `${Math.round(fx.playlistPanelOpenDuration * 1000)}ms`;
  const closeMs = `${Math.round(fx.playlistPanelCloseDuration * 1000)}ms`;
  // The toolbar's blur is 0.74 of the panel's, kept within 12 to 46: a blur of 30 gives 22.2, so
  // "22px".
  const vars: Record<string, string> = {
    '--vorlane-playlist-panel-open-ms': openMs,
    '--playlist-panel-open-ms': openMs,
    '--vorlane-playlist-panel-close-ms': closeMs,
    '--playlist-panel-close-ms': closeMs,
    '--playlist-sticky-blur': `${blur}px`,
    '--playlist-toolbar-blur': `${Math.round(clampRange(blur * 0.74, 12, 46))}px`,
    ...playlistPanelAlphaVars(fx.playlistPanelGlassDensity),
  };
  for (const name in vars) setPlaylistPanelCssVar(name, vars[name]);
}

function clampPlaylistPanelFxSettings(): void {
  // Changes the four settings inside the same `fx` record; the others stay untouched.
  Object.assign(
    fx,
    readFxSettings(fx, [
      'playlistPanelGlassBlur',
      'playlistPanelGlassDensity',
      'playlistPanelOpenDuration',
      'playlistPanelCloseDuration',
    ]),
  );
  fx.playlistPanelGlassBlur = Math.round(fx.playlistPanelGlassBlur);
}

/** The three alphas of the sticky head's background gradient and the three of the toolbar's. */
function playlistPanelAlphaVars(density: number): Record<string, string> {
  // A density of 0 or NaN takes the default here, not the lower limit 0.55.
  const d = clampRange(density || fxDefaults.playlistPanelGlassDensity, 0.55, 1);
  // Alpha grows linearly with density: for the first sticky one, 0.55 gives 0.52 + 0.46 * 0.55, so
  // "0.773".
  const alpha = (base: number, slope: number, min: number, max: number) =>
    clampRange(base + slope * d, min, max).toFixed(3);
  return {
    '--playlist-sticky-a1': alpha(0.52, 0.46, 0.55, 0.98),
    '--playlist-sticky-a2': alpha(0.46, 0.48, 0.5, 0.94),
    '--playlist-sticky-a3': alpha(0.28, 0.56, 0.36, 0.84),
    '--playlist-toolbar-a1': alpha(0.48, 0.46, 0.52, 0.94),
    '--playlist-toolbar-a2': alpha(0.42, 0.46, 0.46, 0.88),
    '--playlist-toolbar-a3': alpha(0.24, 0.48, 0.3, 0.74),
  };
}

function setPlaylistPanelCssVar(name: string, value: string): void {
  document.documentElement.style.setProperty(name, value);
  // An inline value on the panel outranks the one it would inherit from the root; without a panel
  // only the root is set.
  document.getElementById('playlist-panel')?.style.setProperty(name, value);
}
