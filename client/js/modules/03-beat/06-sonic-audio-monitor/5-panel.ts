// The console's spectrum panel: the spectrum as it sounds, the trigger's band, its threshold and its level. It draws on
// a loop of its own, and only while it's open.

const SONIC_PANEL_DRAW_MS = 48;
/**
 * An upper limit: a spectrum with fewer bins gets one bar for each bin.
 */
const SONIC_PANEL_BARS = 160;

/**
 * Closing cancels no animation frame. The one still pending finds `panelOpen` false, sets `raf` to
 * 0 and so ends the loop; the meter is emptied here because that last frame draws nothing.
 */
function setSonicAudioMonitorPanelOpen(open: boolean): void {
  const state = sonicAudioMonitorState;
  state.panelOpen = !!open;
  document.getElementById('sonic-audio-monitor-panel')?.classList.toggle('open', state.panelOpen);
  const button = document.getElementById('sonic-audio-monitor-toggle');
  button?.classList.toggle('active', state.panelOpen);
  button?.setAttribute('aria-expanded', String(state.panelOpen));
  if (state.panelOpen) startSonicAudioMonitorDrawing();
  else showSonicKickLevel(0);
}

/** Flips it without `force`. */
function toggleSonicAudioMonitorPanel(force?: boolean): void {
  setSonicAudioMonitorPanelOpen(force ?? !sonicAudioMonitorState.panelOpen);
}

/** After any change of the monitor's settings. */
function refreshSonicAudioMonitorUi(): void {
  sonicAudioNormalizeFx();
  showFxSwitch('sonicAudioMonitorEnabled');
  showFxSwitch('sonicAudioAutoTrack');
  // Also revives a loop that stopped for want of a canvas; one that runs is left alone.
  if (sonicAudioMonitorState.panelOpen) startSonicAudioMonitorDrawing();
}

function startSonicAudioMonitorDrawing(): void {
  // A non-zero `raf` means that a frame is already pending, so closing and reopening quickly can't
  // start a second loop.
  sonicAudioMonitorState.raf ||= requestAnimationFrame(drawSonicAudioMonitorPanel);
}

function showSonicKickLevel(level: number): void {
  const fill = document.getElementById('sonic-audio-meter-fill');
  if (fill) fill.style.transform = `scaleX(${sonicAudioClamp01(level).toFixed(3)})`;
}

function drawSonicAudioMonitorPanel(): void {
  const state = sonicAudioMonitorState;
  const now = performance.now();
  // Skipped frames leave `lastDrawAt` alone. At 60 Hz, frames 17 and 33 ms after a drawing are
  // passed over and the one at 50 ms draws. A closed panel skips this wait and stops below.
  if (state.panelOpen && now - state.lastDrawAt < SONIC_PANEL_DRAW_MS) {
    state.raf = requestAnimationFrame(drawSonicAudioMonitorPanel);
    return;
  }
  const canvas = document.getElementById('sonic-audio-monitor-canvas') as HTMLCanvasElement | null;
  if (!state.panelOpen || !canvas) {
    state.raf = 0;
    return;
  }
  state.raf = requestAnimationFrame(drawSonicAudioMonitorPanel);
  state.lastDrawAt = now;

  // Until the first analysed step there is no frame, and the fallbacks below stand in for it.
  const frame: Partial<SonicAudioFrame> = state.frame ?? {};
  const bandStart = frame.triggerBandStart ?? 1;
  const bandEnd = frame.triggerBandEnd ?? 4;
  drawSonicSpectrum(canvas, state.raw, frame, bandStart, bandEnd);
  // Despite its name this is the combined beat, so the trigger and the main loop's pulse move the
  // meter too.
  showSonicKickLevel(frame.kickEnvelope ?? 0);

  // Only an explicit false reads as manual; an unset setting counts as automatic.
  const mode = fx.sonicAudioAutoTrack === false ? 'MANUAL' : 'AUTO';
  const startHz = Math.round(frame.triggerHzStart || frame.kickHzStart || 0);
  const endHz = Math.round(frame.triggerHzEnd || frame.kickHzEnd || 0);
  // Gives "52-165Hz" when both ends are known, and base bins such as "1-4" when either is 0.
  const band = startHz && endHz ? `${startHz}-${endHz}Hz` : `${bandStart}-${bandEnd}`;
  const label = document.getElementById('sonic-audio-monitor-label');
  if (label) label.textContent = `${mode} ${band} / ${frame.kickWindowName || 'Classic'}`;
}

function drawSonicSpectrum(
  canvas: HTMLCanvasElement,
  spectrum: SonicSpectrum,
  frame: Partial<SonicAudioFrame>,
  bandStart: number,
  bandEnd: number,
): void {
  const context = canvas.getContext('2d')!;
  const { width, height } = canvas;
  context.clearRect(0, 0, width, height);
  context.fillStyle = 'rgba(5,8,14,0.92)';
  context.fillRect(0, 0, width, height);

  const toX = (base: number) => (sonicAudioClamp(base, 0, SONIC_AUDIO_BASE_BINS) / SONIC_AUDIO_BASE_BINS) * width;
  const [left, right] = [toX(bandStart), toX(bandEnd)];
  context.fillStyle = 'rgba(244,210,138,0.14)';
  // A very narrow band still gets two pixels, so that it can be seen.
  context.fillRect(Math.min(left, right), 0, Math.max(2, Math.abs(right - left)), height);

  // The low end, where the kick lies, gets more of the bars.
  const bars = Math.min(SONIC_PANEL_BARS, spectrum.length);
  for (let i = 0; i < bars; i++) {
    // A single bar would otherwise divide by zero.
    const ratio = bars > 1 ? i / (bars - 1) : 0;
    // The exponent bends the axis: the bar at ratio 0.5 reads the bin about 42 % of the way up,
    // since 0.5 ** 1.24 is 0.42.
    const level = spectrum[Math.round(ratio ** 1.24 * (spectrum.length - 1))] / 255;
    const barHeight = Math.max(1, level * (height - 14));
    context.fillStyle = `hsla(${194 + 120 * ratio}, 92%, ${Math.round(54 + 18 * level)}%, 0.86)`;
    context.fillRect((i / bars) * width, height - barHeight, Math.max(1, width / bars - 1), barHeight);
  }

  // The automatic threshold is scaled by 8 and may pass 1; the line then stays at the top edge.
  const thresholdY = height - sonicAudioClamp01(frame.triggerThreshold) * height;
  context.fillStyle = 'rgba(255,255,255,0.34)';
  context.fillRect(0, thresholdY, width, 1);

  // The centre keeps 8 pixels from the edges, so the dot of radius 4.5 is never cut off. In
  // automatic mode it may stand above the line without a firing, as the drum's level also lifts
  // it.
  const dotX = clampRange((left + right) / 2, 8, width - 8);
  const dotY = clampRange(height - sonicAudioClamp01(frame.triggerEnergy) * height, 8, height - 8);
  context.fillStyle = 'rgba(255,85,88,0.95)';
  context.beginPath();
  context.arc(dotX, dotY, 4.5, 0, 2 * Math.PI);
  context.fill();
}

/** Binds the panel's button once, however often it's called. */
function bindSonicAudioMonitorControls(): void {
  // A named function, because the browser ignores a listener that is added twice; a new closure
  // for each call would flip the panel several times per click.
  document.getElementById('sonic-audio-monitor-toggle')?.addEventListener('click', followSonicPanelButton);
  refreshSonicAudioMonitorUi();
}

function followSonicPanelButton(event: Event): void {
  event.preventDefault();
  toggleSonicAudioMonitorPanel();
}

document.addEventListener('DOMContentLoaded', bindSonicAudioMonitorControls);
