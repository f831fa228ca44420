// The same intro without a shader, in layout pixels: dust, streaks, a slit of light that ignites, a flash.

interface SplashDust {
  x: number;
  y: number;
  /**
   * Layout pixels per frame, not per second, so dust drifts faster on a screen with a higher
   * refresh rate. Streaks and shards are placed from the time instead.
   */
  vx: number;
  vy: number;
  radius: number;
  alpha: number;
  phase: number;
}
interface SplashStreak {
  x: number;
  y: number;
  length: number;
  width: number;
  /**
   * Multiplied by 240 to give layout pixels per second: between about 7% and 17% of the canvas
   * width.
   */
  speed: number;
  angle: number;
  phase: number;
  color: string;
  /**
   * Scaled by 0.55 when used, so a delay of 1 makes the streak appear from 0.55 s to 1.07 s.
   */
  delay: number;
  alpha: number;
}
interface SplashShard {
  /**
   * Offset from the middle of the canvas when fully spread. The vertical one counts from the slit
   * of light, which sways a little.
   */
  ox: number;
  oy: number;
  w: number;
  h: number;
  /**
   * How far the lower edge is shifted sideways, in layout pixels. It also tilts the shard
   * slightly.
   */
  skew: number;
  phase: number;
  color: string;
  alpha: number;
}

/**
 * Only the three channels, because each use puts them into rgba() with an alpha of its own.
 */
const SPLASH_GOLD = '244, 210, 138';
const SPLASH_TEAL = '122, 215, 194';
const SPLASH_RED = '255, 83, 103';
const SPLASH_WHITE = '255, 255, 255';
const SPLASH_PALETTE = [SPLASH_GOLD, SPLASH_TEAL, SPLASH_RED, '157, 184, 207'];

var splashDust: SplashDust[] = [];
var splashStreaks: SplashStreak[] = [];
var splashShards: SplashShard[] = [];

function splashClamp01(value: number) {
  return Math.min(1, Math.max(0, value));
}

/**
 * Rises from 0 at edge0 to 1 at edge1, flat at both ends, and stays there outside. With edges 3.52
 * and 4.12, x = 3.82 gives s = 0.5 and a result of 0.5. The lower limit on the divisor avoids
 * dividing by zero when the edges are equal.
 */
function splashSmoothstep(edge0: number, edge1: number, x: number) {
  const s = splashClamp01((x - edge0) / Math.max(0.0001, edge1 - edge0));
  return s * s * (3 - 2 * s);
}

/**
 * Fast at first, then slowing: half the time already gives 1 - 0.125 = 0.875.
 */
function splashEaseOutCubic(t: number) {
  return 1 - (1 - splashClamp01(t)) ** 3;
}

/**
 * 1 at the centre and about 0.37 one width away on either side. It only approaches zero, so
 * callers compare it with a small threshold to skip drawing what can't be seen.
 */
function splashBump(x: number, center: number, width: number) {
  return Math.exp(-(((x - center) / width) ** 2));
}

/** Deals dust, streaks and shards anew over the canvas. */
function scatterSplashParticles() {
  const random = Math.random;
  const w = splashW;
  const h = splashH;
  const turn = 2 * Math.PI;
  splashDust = Array.from({ length: 84 }, () => ({
    x: w * random(),
    y: h * random(),
    vx: (random() - 0.5) * 0.18,
    vy: (random() - 0.5) * 0.11,
    radius: 1.35 * random() + 0.28,
    alpha: 0.105 * random() + 0.025,
    phase: turn * random(),
  }));
  splashStreaks = Array.from({ length: 22 }, (_, index) => ({
    x: w * random(),
    y: h * (0.2 + 0.62 * random()),
    length: w * (0.12 + 0.24 * random()),
    width: 0.75 + 2.1 * random(),
    speed: w * (0.00028 + 0.00042 * random()),
    angle: ((-10 + 20 * random()) * Math.PI) / 180,
    phase: turn * random(),
    color: SPLASH_PALETTE[index % 4],
    delay: 1.1 * random(),
    alpha: 0.18 + 0.36 * random(),
  }));
  splashShards = Array.from({ length: 34 }, (_, index) => ({
    ox: (random() - 0.5) * 0.92 * w,
    oy: (random() - 0.5) * 0.22 * h,
    w: 18 + 86 * random(),
    h: 1 + 5 * random(),
    skew: (random() - 0.5) * 20,
    phase: turn * random(),
    color: SPLASH_PALETTE[index % 4],
    alpha: 0.1 + 0.24 * random(),
  }));
}

/** Draws the frame at `t` seconds. */
function drawVorlaneSplash2d(ctx: CanvasRenderingContext2D, t: number) {
  const w = splashW;
  const h = splashH;
  // Each stop is position, colour channels, alpha. Coordinates follow the transform in force when
  // the fill or stroke is drawn, so a streak's gradient turns with it.
  const gradient = (x0: number, y0: number, x1: number, y1: number, stops: [number, string, number][]) => {
    const fill = ctx.createLinearGradient(x0, y0, x1, y1);
    for (const [at, color, alpha] of stops) fill.addColorStop(at, `rgba(${color}, ${alpha})`);
    return fill;
  };

  // The previous frame leaves the mode at 'lighter' and may leave a shadow blur. Without this
  // reset the background would add itself to the picture and be blurred.
  ctx.globalCompositeOperation = 'source-over';
  ctx.shadowBlur = 0;
  // The background below is translucent, so without clearing, earlier frames would show through.
  ctx.clearRect(0, 0, w, h);
  ctx.fillStyle = gradient(0, 0, w, h, [
    [0, '1, 6, 7', 0.68],
    [0.45, '10, 9, 12', 0.74],
    [1, '0, 0, 0', 0.84],
  ]);
  ctx.fillRect(0, 0, w, h);
  ctx.fillStyle = `rgba(${SPLASH_WHITE}, ${0.035 * 0.22})`;
  for (let y = -((28 * t) % 36); y < h; y += 36) ctx.fillRect(0, y, w, 1);

  for (const mote of splashDust) {
    mote.x += mote.vx;
    mote.y += mote.vy;
    mote.phase += 0.018;
    // Motes leave and return 10 pixels outside the edge. That is more than their largest radius,
    // about 1.6, so the jump isn't seen.
    if (mote.x < -10) mote.x = w + 10;
    else if (mote.x > w + 10) mote.x = -10;
    if (mote.y < -10) mote.y = h + 10;
    else if (mote.y > h + 10) mote.y = -10;
    // Each mote twinkles between 0.24 and 0.92 of its own alpha.
    const alpha = Math.max(0, mote.alpha * (0.58 + 0.34 * Math.sin(mote.phase + 0.8 * t)));
    ctx.fillStyle = `rgba(${SPLASH_WHITE}, ${alpha})`;
    ctx.beginPath();
    ctx.arc(mote.x, mote.y, mote.radius, 0, 2 * Math.PI);
    ctx.fill();
  }

  // Colours add up from here to the end of the frame, so crossing lights grow brighter.
  ctx.globalCompositeOperation = 'lighter';
  for (const streak of splashStreaks) {
    const appear = splashSmoothstep(0.55 * streak.delay, 0.55 * streak.delay + 0.52, t);
    // All streaks fade together from 3.52 s and are gone at 4.12 s, whatever their delay.
    const fade = appear * (1 - splashSmoothstep(3.52, 4.12, t));
    if (fade <= 0) continue;
    const way = t * streak.speed * 240 + streak.x + 28 * Math.sin(0.8 * t + streak.phase);
    // Brings the streak round again. With w = 1000 and length 200 the period is 1380, so the
    // centre travels from -290 to 1090 and starts over.
    const travel = way % (w + streak.length + 180);
    const half = streak.length / 2;
    // Position, rotation and shadow belong to this streak only; restore() keeps them from piling
    // up on the next.
    ctx.save();
    ctx.translate(travel - streak.length - 90, streak.y + 18 * Math.sin(0.75 * t + streak.phase));
    ctx.rotate(streak.angle);
    ctx.strokeStyle = gradient(-half, 0, half, 0, [
      [0, streak.color, 0],
      [0.52, streak.color, streak.alpha * fade],
      [1, SPLASH_WHITE, 0],
    ]);
    ctx.lineWidth = streak.width;
    ctx.shadowColor = `rgba(${streak.color}, ${0.34 * fade})`;
    ctx.shadowBlur = 18;
    ctx.beginPath();
    ctx.moveTo(-half, 0);
    ctx.lineTo(half, 0);
    ctx.stroke();
    ctx.restore();
  }

  // The slit of light; its glow also colours the flash that follows.
  const lineT = splashEaseOutCubic((t - 0.12) / 1.18);
  // Full until 3.58 s and zero from 4.12 s. The slit, the wave and the shards all share it, so
  // they leave together.
  const exitFade = 1 - splashSmoothstep(3.58, 4.12, t);
  const centerY = h / 2 + 1.6 * Math.sin(1.4 * t);
  // The slit grows from 16% to 88% of the width around the middle. At 0.71 s lineT is 0.875, which
  // makes it 79%. The wave below spans the same stretch.
  const slitWidth = w * (0.16 + 0.72 * lineT);
  const slitLeft = (w - slitWidth) / 2;
  if (lineT > 0 && exitFade > 0) {
    ctx.strokeStyle = gradient(slitLeft, 0, slitLeft + slitWidth, 0, [
      [0, SPLASH_RED, 0],
      [0.18, SPLASH_RED, 0.18 * exitFade],
      [0.5, SPLASH_WHITE, (0.34 + 0.58 * lineT) * exitFade],
      [0.68, SPLASH_GOLD, 0.38 * exitFade],
      [0.84, SPLASH_TEAL, 0.2 * exitFade],
      [1, SPLASH_TEAL, 0],
    ]);
    ctx.lineWidth = 1.4 + 2.2 * lineT;
    ctx.lineCap = 'round';
    ctx.shadowColor = `rgba(${SPLASH_GOLD}, ${0.48 * exitFade})`;
    ctx.shadowBlur = 42 + 42 * lineT;
    ctx.beginPath();
    ctx.moveTo(slitLeft, centerY);
    ctx.lineTo(slitLeft + slitWidth, centerY);
    ctx.stroke();
  }

  // Passes the threshold from about 0.20 s to 1.24 s. The band's height follows the same value, so
  // it swells and shrinks as it brightens and dims.
  const ignition = splashBump(t, 0.72, 0.26);
  if (ignition > 0.018) {
    ctx.fillStyle = gradient(0, 0, w, 0, [
      [0, SPLASH_TEAL, 0],
      [0.46, SPLASH_TEAL, 0.07 * ignition],
      [0.5, SPLASH_WHITE, 0.16 * ignition],
      [0.54, SPLASH_RED, 0.08 * ignition],
      [1, SPLASH_GOLD, 0],
    ]);
    ctx.fillRect(0, centerY - 48 * ignition, w, 96 * ignition);
  }

  const waveAlpha = splashSmoothstep(0.72, 1.95, t) * exitFade;
  if (waveAlpha > 0) {
    ctx.strokeStyle = `rgba(${SPLASH_GOLD}, ${0.22 * waveAlpha})`;
    ctx.lineWidth = 1;
    ctx.shadowBlur = 20;
    ctx.beginPath();
    for (let i = 0; i <= 82; i++) {
      const u = i / 82;
      // Tapers the wave to nothing at both ends of the slit. At full strength the middle reaches
      // 22 pixels, and u = 0.25 gives 0.5 ** 1.4, about 0.38 of that. Math.max matters because a
      // negative base with a fractional exponent gives NaN.
      const amplitude = (4 + 18 * lineT) * Math.max(0, 1 - 2 * Math.abs(u - 0.5)) ** 1.4 * waveAlpha;
      // The larger wave runs left and the small ripple on it runs right, so the shape keeps
      // changing.
      const wave = Math.sin(34 * u + 8.2 * t) + 0.18 * Math.sin(87 * u - 5.1 * t);
      // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
      ctx.lineTo(slitLeft + slitWidth * u, centerY + amplitude * wave);
    }
    ctx.stroke();
  }

  // Drives both brightness and distance: shards spread outwards until 2.45 s, then draw back in
  // while exitFade dims them.
  const shardT = splashSmoothstep(0.72, 2.45, t) * exitFade;
  for (const shard of splashShards) {
    const alpha = shard.alpha * shardT * (0.62 + 0.38 * Math.sin(5 * t + shard.phase));
    if (alpha <= 0) continue;
    ctx.save();
    ctx.translate(
      w / 2 + shard.ox * (0.18 + 0.82 * shardT) + 22 * Math.sin(1.7 * t + shard.phase),
      centerY + shard.oy * (0.2 + 0.92 * shardT),
    );
    ctx.rotate(((-6 + 0.1 * shard.skew) * Math.PI) / 180);
    ctx.fillStyle = `rgba(${shard.color}, ${alpha})`;
    ctx.shadowColor = `rgba(${shard.color}, ${Math.min(0.38, 1.2 * alpha)})`;
    ctx.shadowBlur = 14;
    ctx.beginPath();
    // A parallelogram around the shard's own centre, with the lower edge moved sideways by skew.
    ctx.moveTo(-shard.w / 2, -shard.h / 2);
    ctx.lineTo(shard.w / 2, -shard.h / 2);
    ctx.lineTo(shard.w / 2 + shard.skew, shard.h / 2);
    ctx.lineTo(-shard.w / 2 + shard.skew, shard.h / 2);
    ctx.fill();
    ctx.restore();
  }

  // Brightest at 2.52 s and drawn from about 1.74 s to 3.30 s, last of all, so it lies over the
  // slit and the shards.
  const flash = splashBump(t, 2.52, 0.38);
  if (flash > 0.015) {
    ctx.fillStyle = gradient(0, 0, w, 0, [
      [0, SPLASH_RED, 0],
      [0.48, SPLASH_WHITE, 0.2 * flash],
      [0.52, SPLASH_GOLD, 0.24 * flash],
      [1, SPLASH_TEAL, 0],
    ]);
    ctx.fillRect(0, centerY - 46 * flash, w, 92 * flash);
  }
}
