// How loud the playing element is: one output gain from 0 to 1, and the fades around play and pause. With a gain node,
// element and node each carry its square root, so that the analysers between them still see quiet music.

const SILENT_VOLUME = 0.001;
const AUDIBILITY_CHECK_DELAYS = [520, 1400, 3200];
// The pause comes this long after the fade-out's end.
const FADE_OUT_PAUSE_MARGIN_MS = 80;

var audioAudibilityRecoveryTimers: number[] = [];
// The fade-in (an `audioFadeSerial`) that is meant to be silent: until it starts, and then until its first check.
var silentFadeIn = { serial: -1, until: 0 };
// Completes the fade-out that waits for its pause.
var audioFadeOutDone: ((paused: boolean) => void) | null = null;

function audioSilentFloor(): number {
  return targetVolume > SILENT_VOLUME ? AUDIO_SILENCE_GAIN : 0;
}

function normalizeAudioFadeTarget(value: number): number {
  const gain = clamp01(Number(value) || 0);
  return gain > SILENT_VOLUME ? gain : audioSilentFloor();
}

function currentAudioOutputGain(): number {
  if (Number.isFinite(audioFadeEnvelope)) return clamp01(targetVolume * audioFadeEnvelope);
  return clamp01(audio?.volume ?? gainNode?.gain.value ?? targetVolume);
}

// What each of the stages carries of an output gain.
function audioStageGain(gain: number): number {
  return gainNode && audioCtx ? Math.sqrt(gain) : gain;
}

/** Sets `audioFadeEnvelope`. A running ramp goes on. */
function writeAudioOutputGain(value: number): void {
  const gain = normalizeAudioFadeTarget(value);
  if (targetVolume > SILENT_VOLUME) audioFadeEnvelope = clamp01(gain / targetVolume);
  else audioFadeEnvelope = gain > SILENT_VOLUME ? 1 : 0;
  const stage = audioStageGain(gain);
  if (audio) {
    audio.muted = false;
    audio.volume = stage;
  }
  if (gainNode && audioCtx) setGainNodeAt(stage, audioCtx.currentTime);
}

function setGainNodeAt(value: number, time: number): void {
  try {
    gainNode!.gain.cancelScheduledValues(time);
    gainNode!.gain.setValueAtTime(value, time);
  } catch {} // the element carries the volume in any case
}

function holdAudioOutputGain(now: number): number {
  const gain = currentAudioOutputGain();
  if (!gainNode || !audioCtx) return gain;
  try {
    gainNode.gain.cancelAndHoldAtTime(now);
  } catch {
    setGainNodeAt(audioStageGain(gain), now);
  }
  return gain;
}

/** Moves on display frames only: it stands still while the page draws none. */
function rampAudioOutputGain(value: number, durationMs: number): void {
  const to = normalizeAudioFadeTarget(value);
  const duration = Math.max(0, Number(durationMs) || 0);
  clearAudioFadeTimers();
  const serial = audioFadeSerial;
  if (gainNode && audioCtx) holdAudioOutputGain(audioCtx.currentTime);
  if (!duration) {
    writeAudioOutputGain(to);
    return;
  }
  const from = currentAudioOutputGain();
  const start = performance.now();
  const step = (now: number) => {
    audioElementFadeFrame = 0;
    if (serial !== audioFadeSerial) return;
    const t = clamp01((now - start) / duration);
    writeAudioOutputGain(from + (to - from) * (1 - (1 - t) ** 3));
    if (t < 1) audioElementFadeFrame = requestAnimationFrame(step);
  };
  audioElementFadeFrame = requestAnimationFrame(step);
}

function setAudioOutputGainImmediate(value: number): void {
  const gain = normalizeAudioFadeTarget(value);
  clearAudioFadeTimers();
  writeAudioOutputGain(gain);
}

/** Brings the user's volume to the output; a fade keeps its share of it unless the envelope is restored. */
function applyVolumeToAudio(opts: { restoreEnvelope?: boolean } = {}): void {
  if (opts.restoreEnvelope && targetVolume > SILENT_VOLUME) audioFadeEnvelope = 1;
  writeAudioOutputGain(targetVolume * clamp01(audioFadeEnvelope));
}

/** Leaves the level where a fade has brought it. A pause that was to follow the fade doesn't come. */
function clearAudioFadeTimers(): void {
  clearTimeout(audioFadeTimer);
  audioFadeTimer = 0;
  cancelAudioElementFadeFrame();
  clearAudioAudibilityRecoveryTimers();
  audioFadeOutDone?.(false);
  audioFadeOutDone = null;
}

function cancelAudioElementFadeFrame(): void {
  cancelAnimationFrame(audioElementFadeFrame);
  audioElementFadeFrame = 0;
}

function clearAudioAudibilityRecoveryTimers(): void {
  audioAudibilityRecoveryTimers.forEach(clearTimeout);
  audioAudibilityRecoveryTimers = [];
}

// ---- Fades ----

function preparePlaybackFadeIn(): void {
  silentFadeIn = { serial: ++audioFadeSerial, until: Infinity };
  setAudioOutputGainImmediate(0);
}

function startPlaybackFadeIn(): void {
  audioFadeSerial++;
  if (targetVolume <= SILENT_VOLUME) {
    setAudioOutputGainImmediate(0);
  } else if (isBackgroundAudioFadeConstrained()) {
    setAudioOutputGainImmediate(targetVolume);
  } else {
    silentFadeIn = { serial: audioFadeSerial, until: performance.now() + AUDIBILITY_CHECK_DELAYS[0] };
    rampAudioOutputGain(targetVolume, AUDIO_FADE_IN_MS);
    scheduleAudioAudibilityRecovery('fade-in-watchdog');
  }
}

/** Ends any fade at the user's volume. */
function restorePlaybackGain(): void {
  audioFadeSerial++;
  setAudioOutputGainImmediate(targetVolume);
}

/** Completes with whether it paused the element: another fade, a seek or a new track cancels it. */
function fadeOutAndPauseAudio(): Promise<boolean> {
  if (!audio || audio.paused) return Promise.resolve(false);
  const serial = ++audioFadeSerial;
  // Near the track's end the pause comes sooner, at last without a fade, or the end would start the next track.
  const untilEndMs = Math.max(0, (audio.duration - audio.currentTime) * 1000 - 2 * FADE_OUT_PAUSE_MARGIN_MS);
  const fadeMs = untilEndMs < AUDIO_FADE_OUT_MS ? untilEndMs : AUDIO_FADE_OUT_MS;
  const pauseMs = untilEndMs === 0 ? 0 : fadeMs + FADE_OUT_PAUSE_MARGIN_MS;
  rampAudioOutputGain(0, fadeMs);
  return new Promise(resolve => {
    audioFadeOutDone = resolve;
    audioFadeTimer = setTimeout(() => {
      audioFadeTimer = 0;
      audioFadeOutDone = null;
      if (serial !== audioFadeSerial || !audio) {
        resolve(false);
        return;
      }
      try {
        audio.pause();
      } catch (error) {
        console.warn('[TogglePlayPause]', error);
      }
      setAudioOutputGainImmediate(0);
      resolve(true);
    }, pauseMs);
  });
}

// No frames are drawn then, so no ramp would move.
function isBackgroundAudioFadeConstrained(): boolean {
  return (
    document.hidden || isDeepBackgroundMode() || desktopRuntimeState.minimized || desktopRuntimeState.visible === false
  );
}

/** Brings a track back that a transition had turned down. */
function easeAudioOutputBack(durationMs: number): void {
  if (isBackgroundAudioFadeConstrained()) setAudioOutputGainImmediate(targetVolume);
  else rampAudioOutputGain(targetVolume, durationMs);
}

// ---- Audibility: playback that stayed near silence after a fade is lifted ----

/** True when it restored the gain. */
function ensureAudiblePlaybackGain(label?: string): boolean {
  if (!audio || audio.paused || audio.ended || !mediaSourceAddress(audio)) return false;
  if (targetVolume <= SILENT_VOLUME || tamskethAutoMixExecuting) return false;
  if (silentFadeIn.serial === audioFadeSerial && performance.now() < silentFadeIn.until) return false;
  // A fade-out that is waiting for its pause is meant to be silent, too.
  if (audioFadeTimer) return false;
  const { preload } = albumGaplessState;
  if (preload?.mixPending || preload?.mixStarted) return false;
  if (progressDragState.active || progressDragState.previewHoldUntil > performance.now()) return false;
  if (currentAudioOutputGain() > Math.max(0.004, targetVolume * 0.1)) return false;
  setAudioOutputGainImmediate(targetVolume);
  console.warn('[AudioFade] restored silent playback gain:', label || 'playback');
  return true;
}

function scheduleAudioAudibilityRecovery(label?: string): void {
  clearAudioAudibilityRecoveryTimers();
  if (targetVolume <= SILENT_VOLUME) return;
  const serial = audioFadeSerial;
  const token = trackSwitchToken;
  const check = () => {
    if (serial === audioFadeSerial && token === trackSwitchToken) ensureAudiblePlaybackGain(label || 'track-switch');
  };
  audioAudibilityRecoveryTimers = AUDIBILITY_CHECK_DELAYS.map(delay => setTimeout(check, delay));
}
