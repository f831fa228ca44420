// Two presets have groups of their own among the console's motion settings, which are empty while another one is shown.

/** Shows the controls that the current preset has, and hides those of the others. */
function updateSonicSeriesControlVisibility(): void {
  const presets = { 'sonic-terrain': 7, 'sonic-audio': 7, 'sonic-blocks': 7, 'sonic-we': 8 };
  for (const [group, preset] of Object.entries(presets)) {
    const body = fxConsoleGroups?.[`motion:${group}`]?.querySelector('.fx-fold-body');
    for (const block of body?.children ?? []) block.classList.toggle('fx-sonic-hidden', Number(fx.preset) !== preset);
  }
}
