// The intro's sound: a swell, a sweep and four plucked chords, made on the spot.

const SPLASH_SOUND_MS = 5400;

/**
 * Set only once the context runs, so a refused attempt can be repeated. It stays true after the
 * sound has been stopped, so the intro never plays twice.
 */
var splashSoundPlayed = false;
var splashAudioCtx: AudioContext | null = null;
var splashSoundFallbackArmed = false;

/** Plays the intro's sound once, as soon as the platform lets it. */
function playVorlaneIntroSound() {
  if (splashSoundPlayed || !window.AudioContext) return;
  try {
    // Attempts share one context until stopSplashIntroSound drops it.
    splashAudioCtx ??= new AudioContext();
    if (splashAudioCtx.state === 'suspended') {
      // The promise may wait until the user acts. Several calls can each leave one waiting; the
      // first to get through sets splashSoundPlayed, and the others return at the top.
      splashAudioCtx.resume().then(playVorlaneIntroSound, () => {});
      if (splashAudioCtx.state === 'suspended') return;
    }
    splashSoundPlayed = true;
    buildSplashIntroSound(splashAudioCtx);
    // The master gain reaches its end at 5.28 s, plus the 0.02 s lead, so closing at 5.4 s cuts
    // nothing audible.
    setTimeout(stopSplashIntroSound, SPLASH_SOUND_MS);
  } catch {}
}

function buildSplashIntroSound(ctx: AudioContext) {
  // A small lead, so that the first levels and starts are not already in the past when they are
  // scheduled.
  const t0 = ctx.currentTime + 0.02;

  // A gain that follows the given levels, [seconds, level], from the first one on.
  const shape = (param: AudioParam, points: [number, number][]) => {
    points.forEach(([at, level], index) => {
      // An exponential ramp can't reach zero, which is why 0.0001 stands for silence in all the
      // level lists.
      if (index) param.exponentialRampToValueAtTime(level, t0 + at);
      else param.setValueAtTime(level, t0 + at);
    });
  };
  // Returns the node to feed, already connected to its output. The graph is thus built from the
  // speaker backwards.
  const gainTo = (output: AudioNode, points: [number, number][]) => {
    const gain = ctx.createGain();
    shape(gain.gain, points);
    gain.connect(output);
    return gain;
  };
  const play = (node: AudioScheduledSourceNode, output: AudioNode, from: number, to: number) => {
    node.connect(output);
    node.start(t0 + from);
    node.stop(t0 + to);
  };
  const tone = (type: OscillatorType, frequency: number, detune = 0) => {
    const oscillator = ctx.createOscillator();
    oscillator.type = type;
    oscillator.frequency.value = frequency;
    oscillator.detune.value = detune;
    return oscillator;
  };
  const filter = (type: BiquadFilterType, frequencies: [number, number][]) => {
    const node = ctx.createBiquadFilter();
    node.type = type;
    node.Q.value = 0.72;
    shape(node.frequency, frequencies);
    return node;
  };

  const master = gainTo(ctx.destination, [
    [0, 0.0001],
    [0.16, 0.052],
    [3.35, 0.034],
    [5.28, 0.0001],
  ]);

  const length = Math.floor(ctx.sampleRate * 2.45);
  const swell = ctx.createBuffer(1, length, ctx.sampleRate);
  const samples = swell.getChannelData(0);
  // White noise that fades out by itself: halfway through, its amplitude is 0.5 ** 1.35, about
  // 0.39. The band filter's rising frequency then makes it swell upwards in pitch.
  for (let i = 0; i < length; i++) samples[i] = (Math.random() * 2 - 1) * (1 - i / length) ** 1.35;
  const noise = ctx.createBufferSource();
  noise.buffer = swell;
  const band = filter('bandpass', [
    [0, 720],
    [2.2, 2400],
  ]);
  band.connect(
    gainTo(master, [
      [0, 0.0001],
      [0.12, 0.02],
      [1.6, 0.01],
      [2.42, 0.0001],
    ]),
  );
  play(noise, band, 0, 2.46);

  const sweep = tone('sine', 86);
  // Falls one octave in one second, from 86 to 43 Hz.
  shape(sweep.frequency, [
    [0.18, 86],
    [1.18, 43],
  ]);
  const sweepGain = gainTo(master, [
    [0.12, 0.0001],
    [0.3, 0.032],
    [1.34, 0.0001],
  ]);
  play(sweep, sweepGain, 0.12, 1.4);

  const chords: [start: number, duration: number, peak: number, frequencies: number[]][] = [
    [0.48, 0.92, 0.013, [220, 261.63, 329.63, 392]],
    [1.48, 0.96, 0.012, [174.61, 220, 261.63, 329.63]],
    [2.5, 0.98, 0.0115, [261.63, 329.63, 392, 493.88]],
    [3.54, 1.12, 0.0125, [196, 246.94, 293.66, 329.63]],
  ];
  // Here attack is a duration counted from the note's start, while from and to are both times
  // after t0.
  const pluck = (output: AudioNode, from: number, attack: number, peak: number, to: number) => {
    const gain = gainTo(output, [[from, 0.0001]]);
    gain.gain.linearRampToValueAtTime(peak, t0 + from + attack);
    gain.gain.exponentialRampToValueAtTime(0.0001, t0 + to);
    return gain;
  };
  for (const [start, duration, peak, frequencies] of chords) {
    frequencies.forEach((frequency, i) => {
      // Notes of a chord enter one after another. In the first chord the fourth starts at 0.48 +
      // 0.108 = 0.588 s and fades out by 1.40 + 0.054 = 1.454 s.
      const from = start + 0.036 * i;
      const to = start + duration + 0.018 * i;
      const soft = filter('lowpass', [
        [from, 2350],
        [to, 1450],
      ]);
      soft.connect(pluck(master, from, 0.026, peak, to));
      // Alternate notes are 2.5 cents sharp and flat, which makes the chord shimmer. The
      // oscillator stops 0.04 s after the gain has faded, so there is no click.
      play(tone('triangle', frequency, i % 2 ? 2.5 : -2.5), soft, from, to + 0.04);
      // A quiet square wave an octave higher, at 11% of the peak and faded within 0.34 s, gives
      // each note its bright onset.
      const edge = pluck(master, from, 0.012, 0.11 * peak, Math.min(to, from + 0.34));
      play(tone('square', 2 * frequency), edge, from, to + 0.04);
    });
  }
}

/** The platform may refuse sound before the user has done anything: the first press then plays it. */
function armSplashSoundFallback() {
  if (splashSoundFallbackArmed) return;
  splashSoundFallbackArmed = true;
  // Either event removes both listeners. If the sound has already played, the call does nothing.
  const play = () => {
    document.removeEventListener('pointerdown', play, true);
    document.removeEventListener('keydown', play, true);
    playVorlaneIntroSound();
  };
  // Listening in the capture phase gets the press before handlers deeper in the page can stop it.
  // While the splash is up, keepSplashKeys on window stops keys even earlier and plays the sound
  // itself.
  document.addEventListener('pointerdown', play, true);
  document.addEventListener('keydown', play, true);
}

/** Cuts the sound off. */
function stopSplashIntroSound() {
  // Both the timer and the leaving splash call this. Clearing the variable makes the second call
  // harmless.
  splashAudioCtx?.close().catch(() => {});
  splashAudioCtx = null;
}
