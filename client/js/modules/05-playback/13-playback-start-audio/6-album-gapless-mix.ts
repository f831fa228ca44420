// The join itself: a monitor listens to the end of the playing track. When it has gone silent, or shortly before it's
// over, the prepared track is mixed in with equal power and then handed to the ordinary track start.

const ALBUM_GAPLESS_MONITOR_MS = 70;

// The muted run-up, the latest moment for the mix, and its length.
const ALBUM_GAPLESS_MUTED_PREROLL_SECONDS = 1.05;
const ALBUM_GAPLESS_MIX_SECONDS = 0.72;
const ALBUM_GAPLESS_BOUNDARY_RELEASE_SECONDS = ALBUM_GAPLESS_MIX_SECONDS;
const ALBUM_GAPLESS_MIN_MIX_MS = 360;

// The incoming track is nearly at full volume within its attack.
const ALBUM_GAPLESS_NEXT_ENTRY_FLOOR = 0.9;
const ALBUM_GAPLESS_NEXT_ATTACK_MS = 56;
const ALBUM_GAPLESS_GAIN_STEP_MS = 8;
const ALBUM_GAPLESS_BIND_AFTER_MIX_MS = 40;
const ALBUM_GAPLESS_LAST_MOMENT_SECONDS = 0.15;
const ALBUM_GAPLESS_ADOPT_SLEW_MS = 180;

// Silence counts in the last seconds only. With more than LONG_SILENCE_SECONDS to go, the rest is skipped.
const ALBUM_GAPLESS_PREROLL_SECONDS = 8.5;
const ALBUM_GAPLESS_LONG_SILENCE_SECONDS = 1.05;

// By the main loop's levels.
const ALBUM_GAPLESS_SILENCE_LEVEL = 0.018;
const ALBUM_GAPLESS_SILENCE_HOLD_MS = 180;
const ALBUM_GAPLESS_FAST_SILENCE_HOLD_MS = 48;

// By a sample of our own.
const ALBUM_GAPLESS_DIRECT_SILENCE_RMS = 0.0065;
const ALBUM_GAPLESS_DIRECT_SILENCE_PEAK = 0.03;
const ALBUM_GAPLESS_DIRECT_SILENCE_HOLD_MS = 112;
const ALBUM_GAPLESS_DEEP_SILENCE_RMS = 0.0032;
const ALBUM_GAPLESS_DEEP_SILENCE_PEAK = 0.017;
const ALBUM_GAPLESS_DEEP_SILENCE_HOLD_MS = 56;
const ALBUM_GAPLESS_RESIDUAL_FREQ_AVG = 0.01;
const ALBUM_GAPLESS_RESIDUAL_FREQ_PEAK = 0.075;

// Music played more softly than this can't be told from silence. For the element, before the graph's gain.
const ALBUM_GAPLESS_MIN_JUDGED_VOLUME = 0.2;

interface AlbumGaplessTailSample {
  rms: number;
  peak: number;
  freqAvg: number;
  freqPeak: number;
}

interface AlbumGaplessTailProbe extends AlbumGaplessTailSample {
  quiet: boolean;
  smoothedQuiet: boolean;
  directQuiet: boolean;
  deepQuiet: boolean;
  // Quiet, but still sounding: a fade-out, hiss or reverberation.
  residualTail: boolean;
  level: number;
}

var albumGaplessTailWave = new Uint8Array(0);
var albumGaplessTailSpectrum = new Uint8Array(0);

// ---- The monitor ----

function armAlbumGaplessMonitor(token: number): void {
  clearInterval(albumGaplessState.monitorTimer);
  albumGaplessState.monitorTimer = setInterval(watchAlbumGaplessTail, ALBUM_GAPLESS_MONITOR_MS, token);
}

function isAlbumGaplessPreloadNext({ index, key, token }: AlbumGaplessPreload): boolean {
  return (
    token === trackSwitchToken &&
    index === currentIdx + 1 &&
    queueItemKey(playQueue[index]) === key &&
    albumGaplessQueueCanAdvance(currentIdx)
  );
}

function watchAlbumGaplessTail(token: number): void {
  const { preload } = albumGaplessState;
  if (!preload || token !== preload.token || !isAlbumGaplessPreloadNext(preload)) {
    dropAlbumGaplessPreload(preload);
    if (token === trackSwitchToken) scheduleAlbumGaplessPreloadForCurrent(token, 'queue-changed');
    return;
  }
  const media = audio;
  if (!media || !(media.duration > 0 && media.duration < Infinity)) return;
  if (preload.mixPending || preload.mixStarted) return;

  // A pause, a seek, a stall and the fade before a pause are silent too, and none of them is the track's end.
  const position = media.currentTime;
  const runs = position > preload.position && !media.paused && !media.seeking && !audioFadeTimer;
  preload.position = position;
  const remaining = media.duration - position;
  if (runs && remaining <= ALBUM_GAPLESS_MUTED_PREROLL_SECONDS) startAlbumGaplessPreroll(preload);
  else stopAlbumGaplessPreroll(preload);
  if (!runs || preload.media.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) {
    preload.quietSince = preload.directQuietSince = 0;
    return;
  }
  const reason = albumGaplessReleaseReason(preload, media, remaining);
  if (reason) startAlbumGaplessMix(preload, reason, remaining);
}

/** Why the next track comes in. Only after a silent end does it go on from where its run-up has got to. */
type AlbumGaplessRelease =
  | 'tail-silence-preroll-mix'
  | `tail-${'direct-silence' | 'silence-fast'}-crossmix`
  | 'boundary-crossmix-reset'
  | 'crossmix';

/** Why the next track may come in now; '' when it may not. */
function albumGaplessReleaseReason(
  preload: AlbumGaplessPreload,
  media: HTMLMediaElement,
  remaining: number,
): AlbumGaplessRelease | '' {
  const now = performance.now();
  const isLong = remaining > ALBUM_GAPLESS_LONG_SILENCE_SECONDS;
  // In a fade-in, the track is quiet by our doing.
  const isHeard = audioFadeEnvelope > 0.98 && media.volume >= ALBUM_GAPLESS_MIN_JUDGED_VOLUME;
  const probe = isHeard ? albumGaplessTailSilenceProbe(remaining) : null;
  const smoothedQuiet = probe?.smoothedQuiet && !(isLong && probe.residualTail);
  preload.quietSince = smoothedQuiet ? preload.quietSince || now : 0;
  preload.directQuietSince = probe?.directQuiet ? preload.directQuietSince || now : 0;

  const hasLasted = (since: number, ms: number) => since > 0 && now - since >= ms;
  const directHold = probe?.deepQuiet ? ALBUM_GAPLESS_DEEP_SILENCE_HOLD_MS : ALBUM_GAPLESS_DIRECT_SILENCE_HOLD_MS;
  const smoothedHold = isLong ? ALBUM_GAPLESS_FAST_SILENCE_HOLD_MS : ALBUM_GAPLESS_SILENCE_HOLD_MS;
  if (isLong && hasLasted(preload.directQuietSince, directHold)) return 'tail-direct-silence-crossmix';
  if (hasLasted(preload.quietSince, smoothedHold)) {
    return isLong ? 'tail-silence-fast-crossmix' : 'tail-silence-preroll-mix';
  }
  return remaining <= ALBUM_GAPLESS_BOUNDARY_RELEASE_SECONDS ? 'boundary-crossmix-reset' : '';
}

// ---- How silent the tail is ----

function albumGaplessTailSilenceProbe(remaining: number): AlbumGaplessTailProbe {
  const isTail = remaining <= ALBUM_GAPLESS_PREROLL_SECONDS;
  const sample = isTail ? albumGaplessDirectTailSample() : null;
  const { rms, peak, freqAvg, freqPeak } = sample ?? { rms: 1, peak: 1, freqAvg: 1, freqPeak: 1 };
  const level = isTail ? albumGaplessTailLevel() : 1;
  const deepQuiet = rms <= ALBUM_GAPLESS_DEEP_SILENCE_RMS && peak <= ALBUM_GAPLESS_DEEP_SILENCE_PEAK;
  const sounds = freqAvg > ALBUM_GAPLESS_RESIDUAL_FREQ_AVG || freqPeak > ALBUM_GAPLESS_RESIDUAL_FREQ_PEAK;
  const residualTail = !!sample && !deepQuiet && sounds;
  const directQuiet =
    !residualTail && rms <= ALBUM_GAPLESS_DIRECT_SILENCE_RMS && peak <= ALBUM_GAPLESS_DIRECT_SILENCE_PEAK;
  const smoothedQuiet = level <= ALBUM_GAPLESS_SILENCE_LEVEL;
  const quiet = smoothedQuiet || directQuiet;
  return { quiet, smoothedQuiet, directQuiet, deepQuiet, residualTail, level, rms, peak, freqAvg, freqPeak };
}

/** The main loop's latest analysis, as one level. */
function albumGaplessTailLevel(): number {
  return Math.max(
    Math.abs(audioEnergy),
    Math.abs(smoothEnergy),
    0.55 * Math.abs(bass),
    0.42 * Math.abs(mid),
    0.32 * Math.abs(treble),
  );
}

/** Reads about 384 values of the wave and 256 of the spectrum. Nothing without an analyser or while paused. */
function albumGaplessDirectTailSample(): AlbumGaplessTailSample | null {
  if (!analyser || !audio || audio.paused) return null;
  const { fftSize, frequencyBinCount } = analyser;
  if (albumGaplessTailWave.length !== fftSize) albumGaplessTailWave = new Uint8Array(fftSize);
  if (albumGaplessTailSpectrum.length !== frequencyBinCount) {
    albumGaplessTailSpectrum = new Uint8Array(frequencyBinCount);
  }
  analyser.getByteTimeDomainData(albumGaplessTailWave);
  analyser.getByteFrequencyData(albumGaplessTailSpectrum);

  const sample = { rms: 0, peak: 0, freqAvg: 0, freqPeak: 0 };
  const waveStep = Math.max(1, Math.floor(fftSize / 384));
  for (let i = 0; i < fftSize; i += waveStep) {
    const value = Math.abs(albumGaplessTailWave[i] - 128) / 128;
    sample.rms += value * value;
    sample.peak = Math.max(sample.peak, value);
  }
  sample.rms = Math.sqrt(sample.rms / Math.ceil(fftSize / waveStep));

  const spectrumStep = Math.max(1, Math.floor(frequencyBinCount / 256));
  for (let i = 0; i < frequencyBinCount; i += spectrumStep) {
    const value = albumGaplessTailSpectrum[i] / 255;
    sample.freqAvg += value;
    sample.freqPeak = Math.max(sample.freqPeak, value);
  }
  sample.freqAvg /= Math.ceil(frequencyBinCount / spectrumStep);
  return sample;
}

// ---- The muted run-up: the stream is running by the time it's needed ----

function startAlbumGaplessPreroll(preload: AlbumGaplessPreload | null): boolean {
  if (!preload || preload.prerollStarted || preload.prerollFailed) return false;
  preload.prerollStarted = preload.prerollPending = true;
  const { media } = preload;
  media.muted = true;
  media.volume = 0;
  media
    .play()
    .then(() => {
      preload.prerollPlaying = preload.prerollPending;
      preload.prerollPending = false;
    })
    .catch(error => {
      if (!preload.prerollPending) return; // stopped by us
      preload.prerollPending = false;
      preload.prerollFailed = true;
      console.warn('[AlbumGapless] preroll play failed:', error);
    });
  return true;
}

/** Back to the beginning, from where it may run up again. */
function stopAlbumGaplessPreroll(preload: AlbumGaplessPreload): void {
  if (!preload.prerollStarted) return;
  preload.prerollStarted = preload.prerollPending = preload.prerollPlaying = false;
  preload.media.pause();
  preload.media.currentTime = 0;
}

// ---- The mix ----

/** Lets the prepared track in. False when it can't come now. */
function startAlbumGaplessMix(
  preload: AlbumGaplessPreload | null,
  reason: AlbumGaplessRelease = 'crossmix',
  remaining = 0,
): boolean {
  if (!preload || preload.mixPending || preload.mixStarted || albumGaplessState.handoff) return false;
  if (!audio || tamskethAutoMixExecuting || !albumGaplessQueueCanAdvance(currentIdx)) return false;
  preload.mixPending = true;
  preload.releaseReason = reason;
  if (reason !== 'tail-silence-preroll-mix') stopAlbumGaplessPreroll(preload);
  mixAlbumGaplessTracks(preload, audio, remaining);
  return true;
}

async function mixAlbumGaplessTracks(
  preload: AlbumGaplessPreload,
  outgoing: HTMLAudioElement,
  remaining: number,
): Promise<void> {
  const isPrepared = () => albumGaplessState.preload === preload;
  const { media } = preload;
  try {
    media.volume = 0;
    media.muted = false;
    await media.play();
    if (!isPrepared() || audio !== outgoing || !isAlbumGaplessPreloadNext(preload)) {
      dropAlbumGaplessPreload(preload);
      return;
    }
    preload.mixPending = false;
    preload.mixStarted = true;
    preload.transitionToken = trackSwitchToken;
    preload.transitionIndex = currentIdx;
    preload.previousAudio = outgoing;
    preload.previousAudioOnEnded = outgoing.onended;
    outgoing.onended = null;

    const longest = ALBUM_GAPLESS_MIX_SECONDS * 1000;
    const rest = remaining > 0 ? Math.round(remaining * 1000 + 80) : longest;
    const duration = Math.min(longest, Math.max(ALBUM_GAPLESS_MIN_MIX_MS, rest));
    if (!(await runAlbumGaplessBalancedCrossfade(preload, duration))) {
      dropAlbumGaplessPreload(preload);
      return;
    }
    preload.handoffTimer = setTimeout(() => {
      if (isPrepared()) startAlbumGaplessHandoff(preload, preload.releaseReason);
    }, ALBUM_GAPLESS_BIND_AFTER_MIX_MS);
  } catch (error) {
    if (isPrepared()) console.warn('[AlbumGapless] crossmix play failed:', error);
    dropAlbumGaplessPreload(preload);
  }
}

/**
 * Completes with whether it came to its end: another fade or the end of the preparation stops it. Each step follows the
 * clock, so that the timer can drive it where no frames are drawn.
 */
function runAlbumGaplessBalancedCrossfade(preload: AlbumGaplessPreload | null, durationMs: number): Promise<boolean> {
  if (!preload) return Promise.resolve(false);
  const { media } = preload;
  const duration = Math.max(1, durationMs);
  const serial = ++audioFadeSerial;
  clearAudioFadeTimers();
  // The outgoing track keeps the share of the volume that a fade had left it.
  const outgoingShare = clamp01(
    currentAudioOutputGain() / Math.max(AUDIO_SILENCE_GAIN, albumGaplessDirectVolumeTarget()),
  );
  media.muted = false;
  media.volume = 0;
  const start = performance.now();

  return new Promise(resolve => {
    const finish = (completed: boolean) => {
      cancelAnimationFrame(preload.fadeFrame);
      clearInterval(preload.fadeWatchdogTimer);
      preload.fadeFrame = preload.fadeWatchdogTimer = 0;
      preload.fadeResolve = null;
      preload.fadeCompleted = completed;
      resolve(completed);
    };
    const step = () => {
      if (serial !== audioFadeSerial || !preload.mixStarted || albumGaplessState.preload !== preload) {
        finish(false);
        return;
      }
      const elapsed = performance.now() - start;
      const volume = albumGaplessDirectVolumeTarget();
      const progress = albumGaplessEqualPowerEntryProgress(elapsed, duration);
      const gains = albumGaplessEqualPowerGains(progress, volume * outgoingShare, volume);
      writeAudioOutputGain(gains.outgoing);
      media.volume = gains.incoming;
      if (elapsed >= duration) finish(true);
    };
    const onFrame = () => {
      preload.fadeFrame = requestAnimationFrame(onFrame);
      step();
    };
    preload.fadeResolve = finish;
    preload.fadeFrame = requestAnimationFrame(onFrame);
    preload.fadeWatchdogTimer = setInterval(step, ALBUM_GAPLESS_GAIN_STEP_MS);
  });
}

function albumGaplessDirectVolumeTarget(): number {
  return clamp01(targetVolume);
}

function albumGaplessEqualPowerGains(
  progress: number,
  outgoingStart: number,
  incomingTarget: number,
): { outgoing: number; incoming: number } {
  const angle = (clamp01(progress) * Math.PI) / 2;
  return {
    outgoing: clamp01(outgoingStart * Math.cos(angle)),
    incoming: clamp01(incomingTarget * Math.sin(angle)),
  };
}

/** How far the mix is: steep until the incoming track stands at the entry floor, then gentle. */
function albumGaplessEqualPowerEntryProgress(elapsedMs: number, durationMs: number): number {
  const duration = Math.max(1, durationMs);
  const elapsed = clampRange(elapsedMs, 0, duration);
  if (elapsed === duration) return 1;
  const ease = (x: number) => x * x * (3 - 2 * x);
  const attack = Math.min(ALBUM_GAPLESS_NEXT_ATTACK_MS, Math.max(1, duration - 1));
  const floor = Math.asin(ALBUM_GAPLESS_NEXT_ENTRY_FLOOR) / (Math.PI / 2);
  if (elapsed <= attack) return floor * ease(elapsed / attack);
  return floor + (1 - floor) * ease((elapsed - attack) / Math.max(1, duration - attack));
}

// ---- The hand-over ----

/** Makes the prepared element the current one by way of an ordinary track start. False when it's out of date. */
function startAlbumGaplessHandoff(preload: AlbumGaplessPreload | null, label = 'boundary'): boolean {
  if (!preload || albumGaplessState.handoff) return false;
  if (!isAlbumGaplessPreloadNext(preload)) {
    dropAlbumGaplessPreload(preload);
    return false;
  }
  preload.releaseReason = label;
  albumGaplessState.handoff = true;
  consumeAlbumGaplessPreload(preload);
  handOverAlbumGaplessTrack(preload).finally(() => void (albumGaplessState.handoff = false));
  return true;
}

/** For a press of play: in the outgoing track's last moment, it means the one that is heard. */
function finishAlbumGaplessMix(): void {
  const { preload } = albumGaplessState;
  const outgoing = preload?.mixStarted && preload.previousAudio;
  if (!outgoing || outgoing.duration - outgoing.currentTime > ALBUM_GAPLESS_LAST_MOMENT_SECONDS) return;
  preload.fadeResolve?.(true);
  startAlbumGaplessHandoff(preload, preload.releaseReason);
}

async function handOverAlbumGaplessTrack(preload: AlbumGaplessPreload): Promise<void> {
  const { index, media, song } = preload;
  const outgoing = preload.previousAudio ?? audio;
  const outgoingToken = trackSwitchToken;
  song.__albumGaplessKey = albumGaplessState.albumKey;
  playQueue[index] = hydrateCustomCover(song);
  try {
    const plays = await playQueueAt(index, {
      ...ALBUM_GAPLESS_START,
      albumGaplessHandoff: true,
      albumGaplessMixed: preload.mixStarted,
      albumGaplessReleaseReason: preload.releaseReason,
      preloadedAudio: media,
      preloadedData: preload.data,
      preloadedProxyAudioUrl: preload.proxyAudioUrl,
    });
    const isAsWanted = isMediaPlaying(media) || pressedTrackToken === trackSwitchToken; // the listener may have paused it
    if (plays && audio === media && currentIdx === index && isAsWanted) return;
  } catch (error) {
    console.warn('[AlbumGapless] handoff failed:', error);
  }
  // Started by something else meanwhile: that's what plays.
  const isOurs = trackSwitchToken === outgoingToken + 1 && currentIdx === index;
  if (isOurs && audio && (audio === media || audio === outgoing)) restartAlbumGaplessTrack(preload, outgoing);
  else if (audio !== media) disposeAlbumGaplessPreload(preload);
}

/** The hand-over failed: the same track starts with a request of its own. */
function restartAlbumGaplessTrack({ index, media }: AlbumGaplessPreload, outgoing: HTMLAudioElement | null): void {
  const owner = audio;
  const token = trackSwitchToken;
  emptyMediaElement(media);
  if (owner === media && outgoing && outgoing !== media) emptyMediaElement(outgoing);
  setTimeout(() => {
    if (token !== trackSwitchToken || currentIdx !== index || audio !== owner) return;
    playQueueAt(index, ALBUM_GAPLESS_START).then(tellUntoldPlayFailure);
  }, 0);
}
