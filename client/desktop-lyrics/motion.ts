// The line floats all the time; beats lift it, bring it nearer and light it up.
import type { DesktopBeatSample } from './beats';
import { setRootVar, stage } from './look';
import { clamp, state } from './state';

/** The levels that the stage shows, each easing after its target. */
const live = { solar: 0, beat: 0, bass: 0, scale: 1, lift: 0 };

/**
 * Covers a share of the remaining gap on each call: from 0 to 1 at 0.62 gives 0.62, then about
 * 0.86. Shares below 1 never overshoot.
 */
const ease = (from: number, to: number, rising: number, falling: number) =>
  from + (to - from) * (to > from ? rising : falling);

/**
 * Only an explicit false turns the beat off; undefined still counts as on.
 */
const followsBeat = () => state.cinema !== false;

/** Takes the louder of the window's own beats and the player's. `now` in seconds. */
export function updateMotion(now: number, sample: DesktopBeatSample) {
  const bound = followsBeat();
  const beat = bound ? clamp(sample.beat, 0, 1.35) : 0;
  const glow = bound ? clamp(sample.glow, 0, 1.45) : 0;
  // The player's bass counts even when the beat is off; `applyStageMotion` then shows it as 0.
  const bass = Math.max(state.bass, bound ? clamp(sample.bass, 0, 1.2) : 0);
  const playerBeat = bound && state.lyricGlowBeat ? Math.max(state.beatGlow, 0.86 * state.beatPulse) : 0;
  const cameraBeat = Math.max(playerBeat, beat);
  // A soft pulse of its own, for tracks whose beats aren't known.
  const ownBeat = bound && state.playing ? Math.max(0, Math.sin(2.35 * now)) ** 8 * (sample.active ? 0.1 : 0.44) : 0;

  let solar = 0.12 * ownBeat;
  const glowStrength = state.lyricGlow ? state.lyricGlowStrength : 0;
  if (glowStrength > 0) {
    const breath = 0.18 + 0.16 * (0.5 + 0.5 * Math.sin(1.05 * now));
    // With bass and beat at 0.5 and no glow: 0.16 + 0.59 = 0.75.
    const music = Math.max(0.32 * bass, 0.12 * cameraBeat) + 1.18 * cameraBeat + 0.22 * glow;
    // A strength of 0.35 scales by 0.7; the cap of 1.7 is reached at 0.85.
    const lit = (breath + music) * clamp(glowStrength / 0.5, 0, 1.7);
    // `highBloom` and the glow act as floors, so a weak beat can't dim the line below them.
    solar = Math.min(1.45, Math.max(state.highBloom, glow, 0.56 * lit + 0.18 * ownBeat));
  }
  const push = bound ? Math.min(1.35, Math.max(state.lyricGlowBeat ? cameraBeat : 0.72 * beat, ownBeat)) : 0;

  live.solar = ease(live.solar, solar, 0.36, 0.1);
  live.beat = ease(live.beat, push, 0.62, 0.18);
  live.bass = ease(live.bass, bass, 0.22, 0.22);
}

/** `now` in seconds. */
export function applyStageMotion(now: number) {
  const bound = followsBeat();
  const beat = bound ? live.beat : 0;
  const solar = bound ? live.solar : 0;
  const bass = bound ? live.bass : 0;
  // Eased a second time, on top of levels already eased. All three at 1 would give 27.6, so 22
  // holds. It's subtracted from `y`, since CSS counts downwards.
  live.lift = ease(live.lift, Math.min(22, 18 * beat + 5.2 * solar + 4.4 * bass), 0.46, 0.16);
  live.scale = ease(live.scale, 1 + 0.115 * beat + 0.034 * solar + 0.026 * bass, 0.46, 0.16);

  const x = 6.2 * Math.sin(0.7 * now + 0.4) + 2.6 * Math.sin(1.18 * now + 1.1) + 3.4 * beat * Math.sin(1.55 * now);
  const y = -9.8 * Math.sin(1.08 * now) + 3.1 * Math.sin(2.1 * now + 0.7) - live.lift;
  const tiltX = 3.25 * Math.sin(0.86 * now + 0.2) - 0.92 * beat;
  const tiltY = -2.75 * Math.sin(0.74 * now + 1.3) + 0.34 * beat;
  // Translation stands first, so tilt and scale don't alter the pixel offsets.
  stage.style.transform =
    `translate3d(${x.toFixed(2)}px, ${y.toFixed(2)}px, 0) ` +
    `rotateX(${tiltX.toFixed(3)}deg) rotateY(${tiltY.toFixed(3)}deg) scale(${live.scale.toFixed(4)})`;
  const brightness = 1.04 + 0.12 * beat + 0.05 * solar;
  stage.style.filter = `brightness(${brightness.toFixed(3)}) saturate(${(1.08 + 0.1 * beat).toFixed(3)})`;
  const glow = state.lyricGlow ? clamp(8 * beat + 3 * solar, 0, 12) : 0;
  setRootVar('--lyric-css-beat-glow', `${glow.toFixed(2)}px`);
}
