// The small mechanical tick of the 3D shelf, synthesised on an audio context of its own: it passes neither the music's
// gain nor its analysers.

/** None where the platform has no audio graph. */
function ensureUiSfxContext(): AudioContext | null {
  if (typeof AudioContext === 'undefined') return null;
  if (!uiSfxCtx || uiSfxCtx.state === 'closed') uiSfxCtx = new AudioContext();
  applyAudioOutputDevice(audio);
  if (uiSfxCtx.state !== 'running') uiSfxCtx.resume().catch(() => {});
  return uiSfxCtx;
}

/** `direction` below 0 sounds a little lower; "row" is the lighter tick of the list's rows. */
function playShelfSelectTick(direction = 1, variant: 'card' | 'row' = 'card'): void {
  const now = performance.now();
  const row = variant === 'row';
  if (now - lastShelfSelectSfxAt < (row ? 36 : 42)) return;
  const ctx = ensureUiSfxContext();
  if (!ctx) return;
  lastShelfSelectSfxAt = now;

  const pitch = direction < 0 ? 0.965 : 1.035;
  const t0 = ctx.currentTime + 0.002;
  const out = ctx.createGain();
  const peak = 0.058 * (row ? 0.74 : 1) * (0.38 + 0.62 * clamp01(targetVolume));
  shapeShelfTick(out.gain, t0, peak, t0 + 0.082);
  out.connect(ctx.destination);
  playShelfTickNoise(ctx, out, t0, pitch);

  const clicks: [OscillatorType, number, number, number, number, number][] = [
    // wave, Hz, delay, duration, level, bend
    ['triangle', 720, 0, 0.03, 0.18, 0.7],
    ['square', 2180, 0.004, 0.022, 0.3, 0.86],
    ['triangle', 4200, 0.011, 0.018, 0.18, 0.94],
    ['square', 7100, 0.018, 0.012, 0.07, 0.98],
  ];
  for (const [wave, hz, delay, duration, level, bend] of clicks) {
    const start = t0 + delay;
    const end = start + duration;
    const oscillator = ctx.createOscillator();
    oscillator.type = wave;
    oscillator.frequency.setValueAtTime(hz * pitch, start);
    oscillator.frequency.exponentialRampToValueAtTime(hz * pitch * bend, end);
    const gain = ctx.createGain();
    shapeShelfTick(gain.gain, start, level, end);
    oscillator.connect(gain).connect(out);
    oscillator.start(start);
    oscillator.stop(end + 0.004);
  }
  setTimeout(() => out.disconnect(), 160);
}

// Up in 2 ms, then down to silence.
function shapeShelfTick(gain: AudioParam, start: number, peak: number, end: number): void {
  gain.setValueAtTime(AUDIO_SILENCE_GAIN, start);
  gain.linearRampToValueAtTime(peak, start + 0.002);
  gain.exponentialRampToValueAtTime(AUDIO_SILENCE_GAIN, end);
}

function playShelfTickNoise(ctx: AudioContext, out: AudioNode, t0: number, pitch: number): void {
  const rate = ctx.sampleRate || 44100;
  const buffer = ctx.createBuffer(1, Math.max(1, Math.floor(rate * 0.034)), rate);
  const samples = buffer.getChannelData(0);
  for (let i = 0; i < samples.length; i++) samples[i] = (Math.random() * 2 - 1) * (1 - i / samples.length) ** 4.2;

  const noise = ctx.createBufferSource();
  noise.buffer = buffer;
  const highPass = new BiquadFilterNode(ctx, { type: 'highpass', frequency: 4200 * pitch });
  const bandPass = new BiquadFilterNode(ctx, { type: 'bandpass', frequency: 8400 * pitch, Q: 7.2 });
  noise
    .connect(highPass)
    .connect(bandPass)
    .connect(new GainNode(ctx, { gain: 0.56 }))
    .connect(out);
  noise.start(t0);
  noise.stop(t0 + 0.04);
}
