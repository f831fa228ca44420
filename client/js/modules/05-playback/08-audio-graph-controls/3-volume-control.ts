// The bottom bar's volume button with its pop-up: volume, mute and the lengths of the fades.

const VOLUME_PANEL_LEAVE_MS = 520;
const VOLUME_PANEL_WHEEL_MS = 1200;
/**
 * Used by a forced close alone: how long `handoff-closing` stays on unless the neighbour still
 * suppresses the pop-up.
 */
const VOLUME_PANEL_HANDOFF_MS = 220;

type AudioFadeKind = 'in' | 'out';

/**
 * Anything that isn't a number counts as 0, the rest is clamped to 0 to 1. `silent` leaves out the
 * toast only: the value is stored, applied and displayed all the same.
 */
function setVolume(value: number, silent = false): void {
  const next = clamp01(Number(value) || 0);
  // Coming back from mute, or from the silence after a fade-out, is heard at once; but not while a pause is due.
  const restoreEnvelope =
    next > SILENT_VOLUME && !audioFadeTimer && (targetVolume <= SILENT_VOLUME || clamp01(audioFadeEnvelope) <= 0.0015);
  // Has to follow the test above, which compares the volume from before the change.
  targetVolume = next;
  // The limit is the one that `toggleMute` uses, so a muted level is never remembered as the one
  // to come back to.
  if (next > 0.01) lastNonZeroVolume = next;
  savePreferenceText(VOLUME_STORE_KEY, String(next));
  // A ramp still running would write its own level over the restored one at the next frame.
  if (restoreEnvelope) cancelAudioElementFadeFrame();
  applyVolumeToAudio({ restoreEnvelope });
  updateVolumeUi();
  if (!silent) showToast(`音量 ${volumePercentText()}`);
}

function volumePercentText(): string {
  return `${Math.round(targetVolume * 100)}%`;
}

/**
 * Muting at 0.6 stores 0 but leaves `lastNonZeroVolume` at 0.6, so the next call brings 0.6 back.
 * A level of 0.01 or less counts as muted; with nothing remembered, it rises to 0.8.
 */
function toggleMute(): void {
  setVolume(targetVolume > 0.01 ? 0 : lastNonZeroVolume || 0.8);
}

function adjustVolumeByKeyboard(delta: number): void {
  if (Number(delta)) setVolume(targetVolume + Number(delta));
}

function adjustVolumeByWheel(event: WheelEvent): void {
  event.preventDefault();
  event.stopPropagation();
  // One event moves one percentage point, however large its `deltaY` is.
  setVolume(targetVolume + (event.deltaY < 0 ? 0.01 : -0.01));
  const wrap = document.getElementById('volume-control');
  wrap?.classList.add('open');
  clearTimeout(volumeCloseTimer);
  // Each turn of the wheel restarts the wait, and a pointer still over the control keeps the
  // pop-up open.
  volumeCloseTimer = setTimeout(() => {
    if (!wrap?.matches(':hover')) wrap?.classList.remove('open');
  }, VOLUME_PANEL_WHEEL_MS);
}

/** The new length holds from the next fade on. */
function setAudioFadeSetting(kind: AudioFadeKind, seconds: number, silent = false): void {
  const fadeIn = kind === 'in';
  const ms = normalizeAudioFadeMs(seconds * 1000, fadeIn ? 460 : 420);
  if (fadeIn) AUDIO_FADE_IN_MS = ms;
  else AUDIO_FADE_OUT_MS = ms;
  saveAudioFadePreference();
  updateAudioFadeUi();
  if (!silent) showToast(`${fadeIn ? '淡入' : '淡出'} ${audioFadeSecondsLabel(ms)}`);
}

/**
 * `Number` drops the trailing zeros: 500 ms becomes "0.50" and then "0.5s", provided that
 * normalising leaves the 500 as it is.
 */
function audioFadeSecondsLabel(ms: number): string {
  return `${Number((normalizeAudioFadeMs(ms, 0) / 1000).toFixed(2))}s`;
}

// ---- Display ----

function updateVolumeUi(): void {
  showRangeValue('volume-slider', targetVolume, String(targetVolume));
  const text = document.getElementById('volume-value');
  if (text) text.textContent = volumePercentText();
  const muted = targetVolume <= 0.01;
  document.getElementById('volume-control')?.classList.toggle('muted', muted);
  // Muted draws a cross, below 0.45 one arc, from 0.45 on two.
  const waves = muted
    ? 'M15.5 9.5l5 5M20.5 9.5l-5 5'
    : `M15 9.3a3.8 3.8 0 0 1 0 5.4${targetVolume < 0.45 ? '' : 'M17.6 6.7a7.5 7.5 0 0 1 0 10.6'}`;
  document.querySelector('#volume-icon path')?.setAttribute('d', `M4.5 9.5v5h3L12 18.5v-13L7.5 9.5Z${waves}`);
  updateAudioFadeUi();
}

function updateAudioFadeUi(): void {
  for (const [kind, ms] of [
    ['in', AUDIO_FADE_IN_MS],
    ['out', AUDIO_FADE_OUT_MS],
  ] as const) {
    // The sliders work in seconds, the settings in milliseconds: 460 is shown as 0.46.
    showRangeValue(`fade-${kind}-slider`, ms / 1000, (ms / 1000).toFixed(2));
    const text = document.getElementById(`fade-${kind}-value`);
    if (text) text.textContent = audioFadeSecondsLabel(ms);
  }
}

// A slider that the user is dragging shows the value already, and is left alone.
function showRangeValue(id: string, value: number, text: string): void {
  const slider = document.getElementById(id) as HTMLInputElement | null;
  if (slider && Math.abs(Number(slider.value) - value) > 0.001) slider.value = text;
}

// ---- Pop-up ----

function toggleVolumePanel(event?: Event): void {
  event?.stopPropagation();
  // A close still pending from the pointer's leaving would shut the pop-up just after this opened
  // it.
  clearTimeout(volumeCloseTimer);
  document.getElementById('volume-control')?.classList.toggle('open');
}

function keepVolumePanelOpen(): void {
  clearTimeout(volumeCloseTimer);
  const wrap = document.getElementById('volume-control');
  if (!wrap?.classList.contains('sibling-suppressed')) wrap?.classList.add('open');
}

function closeVolumePanelSoon(): void {
  clearTimeout(volumeCloseTimer);
  // The `false` reaches `closeVolumePanel` as `force`.
  volumeCloseTimer = setTimeout(closeVolumePanel, VOLUME_PANEL_LEAVE_MS, false);
}

/** With `force`, the pop-up hides even under the pointer, to make room for its neighbour's. */
function closeVolumePanel(force = false): void {
  clearTimeout(volumeCloseTimer);
  const wrap = document.getElementById('volume-control');
  if (!wrap) return;
  wrap.classList.remove('open');
  releaseVolumePanelFocus(wrap);
  wrap.classList.toggle('handoff-closing', force);
  if (!force) return;
  // While the neighbour still suppresses the pop-up, the class stays, and
  // `setVolumePanelSiblingSuppressed(false)` takes it off.
  setTimeout(() => {
    if (!wrap.classList.contains('sibling-suppressed')) wrap.classList.remove('handoff-closing');
  }, VOLUME_PANEL_HANDOFF_MS);
}

// Focus inside would keep the pop-up shown.
function releaseVolumePanelFocus(wrap: HTMLElement): void {
  const focused = document.activeElement;
  // Blurring one of the sliders runs `closeVolumePanelSoon`, so a second, unforced close follows
  // unless something cancels it.
  if (focused instanceof HTMLElement && wrap.contains(focused)) focused.blur();
}

function setVolumePanelSiblingSuppressed(suppressed: boolean): void {
  const wrap = document.getElementById('volume-control');
  // From here on `keepVolumePanelOpen` no longer opens the pop-up, so a pointer entering it can't
  // undo the close below.
  wrap?.classList.toggle('sibling-suppressed', suppressed);
  if (suppressed) closeVolumePanel(true);
  else wrap?.classList.remove('handoff-closing');
}

/** Called once, by the start-up sequence. Opening, muting and the rest of the page's presses meet here. */
function bindVolumeControls(): void {
  const wrap = document.getElementById('volume-control');
  // A finger enters with its press, which then would close the pop-up again.
  const forMouse = (act: () => void) => (event: PointerEvent) => event.pointerType !== 'touch' && act();
  wrap?.addEventListener('pointerenter', forMouse(keepVolumePanelOpen));
  wrap?.addEventListener('pointerleave', forMouse(closeVolumePanelSoon));
  // `adjustVolumeByWheel` calls `preventDefault`, which a passive listener would ignore.
  wrap?.addEventListener('wheel', adjustVolumeByWheel, { passive: false });
  document.getElementById('volume-btn')?.addEventListener('dblclick', toggleMute);
  // Dragging sets the volume without a toast; letting go only announces the value that the last
  // `input` has set.
  bindVolumePanelSlider(
    'volume-slider',
    value => setVolume(value, true),
    () => showToast(`音量 ${volumePercentText()}`),
  );
  for (const kind of ['in', 'out'] as const) {
    bindVolumePanelSlider(
      `fade-${kind}-slider`,
      value => setAudioFadeSetting(kind, value, true),
      value => setAudioFadeSetting(kind, value),
    );
  }
  document.addEventListener('click', event => {
    if (wrap && !wrap.contains(event.target as Node)) closeVolumePanel();
  });
  updateVolumeUi();
  applyVolumeToAudio();
}

function bindVolumePanelSlider(id: string, drag: (value: number) => void, release: (value: number) => void): void {
  const slider = document.getElementById(id) as HTMLInputElement | null;
  slider?.addEventListener('input', () => drag(Number(slider.value)));
  slider?.addEventListener('change', () => release(Number(slider.value)));
  slider?.addEventListener('focus', keepVolumePanelOpen);
  // Moving between two sliders fires `blur` before `focus`: the delay lets the second slider's
  // `focus` cancel the close.
  slider?.addEventListener('blur', closeVolumePanelSoon);
}
