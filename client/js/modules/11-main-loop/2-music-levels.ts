// What the scene hears: the playing track as bass, mid, treble, energy and a beat pulse, which the whole program reads.

// Handed on in every step, so made once.
var sonicMonitorStep = { fx, playing: false, beat: 0, sampleRate: 44100, fftSize: FFT_SIZE, currentTime: 0 };
var cinemaSample = { energy: 0, low: 0, vocal: 0, melody: 0, lowOnset: 0, energyOnset: 0 };

/** The spectrum monitor's latest frame, while the monitor is on. */
function sonicMonitorFrame() {
  // Compared with false itself, so a setting that is missing leaves the monitor on. The result can
  // be null or undefined, and callers treat both as no frame.
  return fx.sonicAudioMonitorEnabled === false ? null : sonicAudioMonitorState?.frame;
}

/** One gated step of `dt` seconds. */
function stepMusicLevels(dt: number) {
  sonicMonitorStep.fx = fx;
  if (analyser && isTrackPlaying()) analysePlayingTrack(analyser, dt);
  else fadeMusicLevels(dt);
}

/**
 * The order matters: onsets compare this step's levels with the smoothed ones of the step before,
 * so the smoothing comes near the end.
 */
function analysePlayingTrack(analyser: AnalyserNode, dt: number) {
  if (isAudioContextAsleep()) resumeAudioAnalysis();
  analyser.getByteFrequencyData(frequencyData);
  analyser.getByteTimeDomainData(timeDomainData);

  // Levels of the bands, 0..1.
  const sampleRate = audioCtx?.sampleRate || 44100;
  // A frequency array holds half as many bins as the FFT size, hence the doubling when the size is
  // missing.
  const fftSize = analyser.fftSize || frequencyData.length * 2;
  const sub = beatBandRms(frequencyData, sampleRate, fftSize, 38, 74);
  const core = beatBandRms(frequencyData, sampleRate, fftSize, 52, 165);
  const body = beatBandRms(frequencyData, sampleRate, fftSize, 165, 420);
  const vocal = beatBandRms(frequencyData, sampleRate, fftSize, 420, 2600);
  const instruments = beatBandRms(frequencyData, sampleRate, fftSize, 2600, 6200);
  // Nothing exists above half the sample rate: at 22050 Hz the band ends at 11025.
  const high = beatBandRms(frequencyData, sampleRate, fftSize, 6200, Math.min(16000, sampleRate / 2));
  const kick = Math.min(1, core * 0.86 + sub * 0.42 + body * 0.1);
  const level = waveformRms(timeDomainData);

  // Measured against the track's own recent peaks, so that quiet masters move the scene as well.
  bassPeak = Math.max(bassPeak * 0.994, kick, 0.03);
  midPeak = Math.max(midPeak * 0.993, instruments, 0.026);
  treblePeak = Math.max(treblePeak * 0.992, high, 0.018);
  energyPeak = Math.max(energyPeak * 0.995, level, 0.03);
  // With a bassPeak of 0.5 a kick of 0.33 already counts as 1, and 0.165 gives about 0.58, since
  // the exponent below 1 lifts the middle. The floor of 0.038 keeps near silence from being blown
  // up to full level.
  const low = Math.min(1, (kick / Math.max(0.038, bassPeak * 0.66)) ** 0.78);
  const melody = Math.min(1, (instruments / Math.max(0.025, midPeak * 0.7)) ** 0.86);
  const air = Math.min(1, (high / Math.max(0.02, treblePeak * 0.74)) ** 0.92);
  const energy = Math.min(1, (level / Math.max(0.034, energyPeak * 0.68)) ** 0.82);

  // smoothBass is still the last step's value here. Under a steady low and energy of 1 it settles
  // at 0.805, so lowOnset rests near 0.195 instead of 0.
  const lowOnset = Math.max(0, low - smoothBass);
  const energyOnset = Math.max(0, energy - prevEnergy);
  // Despite its name this is a running average, which takes in 12% of each new level after the
  // onset was read from it.
  prevEnergy = prevEnergy * 0.88 + energy * 0.12;

  const hit = processRealtimeBeatEngine(dt);
  if (hit?.hit) {
    followLiveBeat(hit, low, lowOnset, energyOnset);
  } else if (lowOnset > 0.075 && low > 0.32 && energyOnset > 0.02) {
    beatPulse = Math.max(beatPulse, Math.min(0.12, lowOnset * 0.18));
  }
  // Raised to dt, so 36% is left after a second at whatever rate the steps come.
  beatPulse *= 0.36 ** dt;

  tickPodcastDjBeatMap();
  tickBeatMap();
  scheduledBeatFlag = false;
  if (scheduledBeatPulse > beatPulse) beatPulse = scheduledBeatPulse;
  scheduledBeatPulse *= 0.32 ** dt;

  sonicMonitorStep.playing = true;
  sonicMonitorStep.beat = beatPulse;
  sonicMonitorStep.sampleRate = sampleRate;
  sonicMonitorStep.fftSize = fftSize;
  sonicMonitorStep.currentTime = audio?.currentTime || 0;
  stepSonicAudioMonitor(frequencyData, dt, sonicMonitorStep);

  // These shares count per step, not per second, so another audio rate changes how fast the levels
  // follow. They rise faster than they fall.
  smoothBass = follow(smoothBass, Math.min(0.82, low * 0.78 + energy * 0.025), 0.28, 0.075);
  smoothMid = follow(smoothMid, Math.min(0.68, melody * 0.64 + energy * 0.025), 0.18, 0.06);
  smoothTreb = follow(smoothTreb, Math.min(0.56, air * 0.54), 0.18, 0.055);
  smoothEnergy = follow(smoothEnergy, Math.min(0.72, energy), 0.16, 0.055);

  // Overwritten before the monitor's turn, because raiseCinemaSampleByMonitor can't lower a value:
  // old maxima would otherwise stay.
  cinemaSample.energy = energy;
  cinemaSample.low = low;
  cinemaSample.vocal = vocal;
  cinemaSample.melody = melody;
  cinemaSample.lowOnset = lowOnset;
  cinemaSample.energyOnset = energyOnset;
  raiseCinemaSampleByMonitor();
  // The monitor's levels count slightly less here than in the track profile: a measured energy of
  // 0.5 against 0.6 from the monitor gives 0.552.
  updateCinemaDynamics(Math.max(energy, cinemaSample.energy * 0.92), Math.max(low, cinemaSample.low * 0.9));
  updateCinemaTrackProfile(cinemaSample);

  updateLyricGlow(vocal);
}

/** Moves a value by one share of the way when the target is higher, by another when it's lower. */
function follow(value: number, target: number, attack: number, release: number) {
  // From 0.2 towards 0.6 with an attack of 0.28 the result is 0.312; a release of 0.075 takes 0.6
  // towards 0.2 only as far as 0.57.
  return value + (target - value) * (target > value ? attack : release);
}

/** 128 is silence. */
function waveformRms(samples: Uint8Array) {
  const stride = runtimeAnalysisStride('time', samples.length);
  let sum = 0;
  let count = 0;
  for (let i = 0; i < samples.length; i += stride) {
    const sample = (samples[i] - 128) / 128;
    sum += sample * sample;
    count++;
  }
  return Math.sqrt(sum / count);
}

/** The camera belongs to a beat map that knows the grid; until there's one, the kicks heard live move it. */
function followLiveBeat(hit: RealtimeBeatHit, low: number, lowOnset: number, energyOnset: number) {
  const dj = djMode.active;
  const position = audio?.currentTime || 0;
  const map = dj ? currentDjBeatMap : currentBeatMap;
  // A missing or zero limit means that the map covers the whole track, as does any map outside DJ
  // mode.
  const partialUntil = (dj && map?.partialUntilSec) || Infinity;
  // The live beats take over 1.25 seconds before a partial map runs out: one that reaches 60 s
  // counts as ready until 58.75.
  const mapReady = (map?.cameraBeats?.length ?? 0) >= 4 && position <= partialUntil - 1.25;
  if (mapReady && (dj || map?.tempoSource === TEMPO_TRACKER_SOURCE)) return;

  // Outside DJ mode the first 18 seconds count as waiting even when no analysis is running.
  const waiting = !mapReady && (dj || beatMapBusy || !!beatAnalysisTimer || position < 18);
  const { confidence, strength, score, tempoAssist } = hit;
  const kick = dj
    ? hit.low > 0.42 && low > 0.32 && lowOnset > 0.04 && energyOnset > 0.006 && hit.lowDominance > 0.72
    : hit.low > 0.42 && low > 0.34 && lowOnset > 0.048 && energyOnset > 0.008;
  const strong = dj
    ? kick && confidence > 0.52 && strength > 0.48 && score > 0.42
    : kick && confidence > 0.62 && strength > 0.54 && score > 0.44;
  // A hit backed by the tempo can pass without a full kick, on a smaller rise of the bass.
  const onTempo = dj
    ? tempoAssist && confidence > 0.5 && strength > 0.46 && hit.low > 0.4 && (kick || lowOnset > 0.034)
    : tempoAssist && confidence > 0.62 && strength > 0.5 && hit.low > 0.4 && lowOnset > 0.036;
  // With no map to wait for, the bar is higher, but a score above 0.52 can stand in for the kick.
  const accepted =
    dj || waiting
      ? strong || onTempo
      : confidence > 0.68 && strength > 0.62 && hit.low > 0.44 && (kick || score > 0.52);
  if (!accepted) return;

  const { time, body, snap, mass, sharpness, combo } = hit;
  const impact = clamp01(strength * 0.46 + confidence * 0.2 + hit.low * 0.28);
  scheduleBeatCamera(
    {
      time,
      strength,
      confidence,
      low: hit.low,
      body,
      snap,
      mass,
      sharpness,
      combo,
      impact,
      preview: waiting,
      primary: true,
      dj,
    },
    'live',
  );

  // A strength of 0.9 without tempo help gives 0.756 normally and about 0.51 while waiting; in DJ
  // mode 0.558 is cut to 0.42.
  const cap = dj ? 0.42 : waiting ? 0.56 : 0.76;
  const factor = dj ? (tempoAssist ? 0.54 : 0.62) : tempoAssist ? 0.76 : 0.84;
  const preview = waiting && !dj ? 0.68 : 1;
  beatPulse = Math.max(beatPulse, Math.min(cap, strength * factor * preview));
}

function raiseCinemaSampleByMonitor() {
  const frame = sonicMonitorFrame();
  if (!frame?.sonicDetailed) return;
  const low = clamp01(
    (frame.subBass || 0) * 0.58 +
      (frame.bass || 0) * 0.78 +
      (frame.lowMid || 0) * 0.26 +
      (frame.kickEnvelope || 0) * 0.24,
  );
  // Capped at 0.18, so the monitor adds at most about 0.13 to the energy and 0.11 to the energy
  // onset.
  const onset = clampRange(
    (frame.kickFlux || 0) * 0.14 + (frame.kickOnset || 0) * 0.065 + (frame.triggerPulse || 0) * 0.085,
    0,
    0.18,
  );
  cinemaSample.energy = Math.max(cinemaSample.energy, clamp01((frame.energy || 0) * 0.88 + onset * 0.74));
  cinemaSample.low = Math.max(cinemaSample.low, low);
  cinemaSample.lowOnset = Math.max(cinemaSample.lowOnset, onset);
  cinemaSample.energyOnset = Math.max(cinemaSample.energyOnset, onset * 0.62);
}

/** Lyrics glow in passages that stay loud and full by the track's own measure. */
function updateLyricGlow(vocal: number) {
  // The weights add up to 1. The parts are full at a smoothEnergy of 0.56, a vocal of 0.45, a
  // smoothMid of 0.43 and a smoothTreb of 0.275.
  const fullness =
    0.36 * clamp01((smoothEnergy - 0.18) / 0.38) +
    0.18 * clamp01((vocal - 0.11) / 0.34) +
    0.26 * clamp01((smoothMid - 0.16) / 0.27) +
    0.2 * clamp01((smoothTreb - 0.105) / 0.17);
  const raw = THREE.MathUtils.smoothstep(fullness, 0, 1);
  lyricSunAvg += (raw - lyricSunAvg) * 0.006;
  lyricSunPeak = Math.max(0.48, lyricSunPeak * 0.9985, raw);
  // Once the slow average passes 0.8 the threshold exceeds 1, which raw can't reach, so a track
  // that is full throughout closes its own gate.
  const threshold = Math.max(0.78, lyricSunAvg + 0.2, lyricSunPeak * 0.74);
  const gate = THREE.MathUtils.smoothstep((raw - threshold) / Math.max(0.08, 1 - threshold), 0, 1);
  lyricSunHold = follow(lyricSunHold, gate, 0.035, 0.014);
  // A hold up to 0.16 gives no glow. With the gate fully open it takes five steps from 0 to get
  // past that, so short bursts stay dark.
  lyricSunTarget = clamp01((lyricSunHold - 0.16) / 0.84);
  lyricSunEnergy = follow(lyricSunEnergy, lyricSunTarget, 0.075, 0.03);
}

function fadeMusicLevels(dt: number) {
  sonicMonitorStep.playing = false;
  stepSonicAudioMonitor(null, dt, sonicMonitorStep);
  // Counted in frames of a 60th of a second and at least one: a step of 0.05 s is three, which
  // leaves about 75% of the smoothed levels.
  const frames = Math.max(1, dt * 60);
  const fade = 0.91 ** frames;
  smoothBass *= fade;
  smoothMid *= fade;
  smoothTreb *= fade;
  smoothEnergy *= fade;
  beatPulse *= 0.82 ** frames;
  lyricSunTarget = 0;
  lyricSunHold *= 0.9 ** frames;
  lyricSunEnergy *= 0.92 ** frames;
  lyricSunAvg *= 0.995 ** frames;
  lyricSunPeak = Math.max(0.48, lyricSunPeak * 0.997 ** frames);
}

/** The levels as the shaders take them, anew in every frame. */
function updateBandOutputs() {
  const { intensity, preset } = fx;
  audioEnergy = Math.max(smoothEnergy, beatPulse * 0.3);
  if (preset < 4) {
    // The cap comes before the intensity, so an intensity above 1 can lift the bass past 0.9.
    bass = Math.min(0.9, smoothBass * 1.05 + beatPulse * 0.18) * intensity;
    mid = Math.min(0.72, smoothMid * 1.12) * intensity;
    treble = Math.min(0.62, smoothTreb * 1.2) * intensity;
  } else {
    // These forms show the bands as rings: each band loses what its neighbours hold of it.
    const calm = preset === STAR_RIVER_PRESET_INDEX;
    const ringBass =
      smoothBass * (calm ? 1.1 : 1.58) + beatPulse * (calm ? 0.18 : 0.42) - smoothMid * 0.16 - smoothTreb * 0.06;
    const ringMid = smoothMid * (calm ? 1.16 : 1.82) - smoothBass * 0.14 - smoothTreb * 0.07;
    const ringTreble = smoothTreb * (calm ? 1.34 : 2.28) - smoothMid * 0.1 - smoothBass * 0.05;
    // The clamp has to come before the power: a negative base with a fractional exponent would
    // give NaN.
    bass = clamp01((ringBass - 0.05) / 0.58) ** 0.72 * intensity;
    mid = clamp01((ringMid - 0.045) / 0.46) ** 0.78 * intensity;
    treble = clamp01((ringTreble - 0.03) / 0.34) ** 0.84 * intensity;
    if (calm) {
      bass = Math.min(bass, 0.46 * intensity);
      mid = Math.min(mid, 0.4 * intensity);
      treble = Math.min(treble, 0.36 * intensity);
      // This shrinks the shared pulse itself, in every frame and not just in audio steps: 0.5
      // becomes 0.17, then about 0.06. audioEnergy was taken before it, while the DJ block below
      // reads the reduced value.
      beatPulse *= 0.34;
    }
  }
  if (djMode.active) {
    // Applied after the intensity, so in DJ mode these caps hold whatever the intensity is.
    bass = Math.min(1, bass * 1.06 + beatPulse * 0.085);
    mid = Math.min(0.76, mid + clamp01(djMode.sectionChange * 1.6) * 0.02);
    treble = Math.min(0.66, treble * 0.98);
    audioEnergy = Math.max(audioEnergy, beatPulse * 0.38, djMode.sectionEnergy * 0.54);
  }
}
