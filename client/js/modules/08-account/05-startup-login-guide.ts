// Once a start, when nobody is signed in to NetEase and nothing plays: particles gather in the middle of the screen, and
// the login dialog opens out of them.

const LOGIN_GUIDE_PARTICLES = 92;
const LOGIN_GUIDE_MS = 1050;

interface LoginGuideParticle {
  x: number;
  y: number;
  targetX: number;
  targetY: number;
  radius: number;
  delay: number;
  brightness: number;
  spin: number;
}

/** Set as soon as the guide is planned, whatever becomes of it. */
var loginGuideShown = false;
/** The particles are on the move. */
var loginGuideAnimating = false;

/** Nothing that the dialog would interrupt, and nobody who needs it. */
function isLoginGuideWelcome(): boolean {
  const isSplashActive = document.body.classList.contains('splash-active');
  const isSigningIn = !!document.getElementById('login-modal')?.classList.contains('show');
  const isWriting = isTypingTarget(document.activeElement) || !!$input.value;
  const isBusy = immersiveMode || visualGuideActive || isSplashActive || isSigningIn || isWriting;
  const isSongComing = soundingTrackToken !== trackSwitchToken;
  return !loginStatus.loggedIn && !playing && !isSongComing && !isBusy;
}

function maybeRunStartupLoginGuide(source: 'splash' | 'status'): void {
  if (loginGuideShown || loginGuideAnimating || !isLoginGuideWelcome()) return;
  if (!loginStatusChecked || loginStatusCheckFailed) return;
  loginGuideShown = true;
  setTimeout(
    () => {
      if (!isLoginGuideWelcome()) return;
      runLoginGuideParticles(() => {
        if (isLoginGuideWelcome()) showLoginModal({ source: 'startup', guided: true });
      });
    },
    source === 'splash' ? 6200 : 2600,
  );
}

function runLoginGuideParticles(done: () => void): void {
  const canvas = document.querySelector<HTMLCanvasElement>('#login-guide-canvas');
  const context = canvas?.getContext('2d');
  if (!canvas || !context || reduceSplashMotion) {
    setTimeout(done, 120);
    return;
  }
  if (loginGuideAnimating) {
    setTimeout(done, 720);
    return;
  }
  loginGuideAnimating = true;
  document.body.classList.add('login-guide-active');
  const [width, height] = [innerWidth, innerHeight];
  const ratio = Math.min(devicePixelRatio || 1, 1.8);
  canvas.width = Math.floor(width * ratio);
  canvas.height = Math.floor(height * ratio);
  Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
  context.scale(ratio, ratio);

  const particles = createLoginGuideParticles(width, height);
  const start = performance.now();
  const draw = (now: number) => {
    const t = clampRange((now - start) / LOGIN_GUIDE_MS, 0, 1);
    drawLoginGuide(context, particles, t, width, height);
    if (t < 1) requestAnimationFrame(draw);
    else fadeLoginGuide(canvas, done);
  };
  requestAnimationFrame(draw);
}

function createLoginGuideParticles(width: number, height: number): LoginGuideParticle[] {
  const [centreX, centreY] = [width / 2, height / 2 - 10];
  const { random, PI, sin, cos } = Math;
  return Array.from({ length: LOGIN_GUIDE_PARTICLES }, () => {
    const angle = 2 * PI * random();
    const ring = Math.max(width, height) * (0.3 + 0.35 * random());
    const bias = random() < 0.42 ? PI / 2 : 0;
    return {
      x: centreX + cos(angle + bias) * ring + 80 * (random() - 0.5),
      y: centreY + 0.72 * sin(angle) * ring + 80 * (random() - 0.5),
      targetX: centreX + 172 * (random() - 0.5),
      targetY: centreY + 172 * (random() - 0.5),
      radius: 0.8 + 1.9 * random(),
      delay: 0.22 * random(),
      brightness: 0.18 + 0.18 * random(),
      spin: 2 * PI * random(),
    };
  });
}

/** One frame; `t` goes from 0 to 1. */
function drawLoginGuide(
  context: CanvasRenderingContext2D,
  particles: LoginGuideParticle[],
  t: number,
  width: number,
  height: number,
): void {
  const { sin, cos, PI } = Math;
  const [centreX, centreY] = [width / 2, height / 2 - 10];
  context.clearRect(0, 0, width, height);
  context.globalCompositeOperation = 'lighter';
  const glow = sin(PI * t);
  const halo = context.createRadialGradient(centreX, centreY, 0, centreX, centreY, 0.28 * Math.min(width, height));
  halo.addColorStop(0, `rgb(255 255 255 / ${0.06 * glow})`);
  halo.addColorStop(0.55, `rgb(255 255 255 / ${0.026 * glow})`);
  halo.addColorStop(1, 'rgb(255 255 255 / 0)');
  context.fillStyle = halo;
  context.fillRect(0, 0, width, height);

  context.fillStyle = context.strokeStyle = '#fff';
  context.lineWidth = 1;
  for (const { x, y, targetX, targetY, radius, delay, brightness, spin } of particles) {
    const local = clampRange((t - delay) / (1 - delay), 0, 1);
    const alpha = brightness * sin(PI * local);
    if (alpha <= 0) continue;
    const eased = 1 - (1 - local) ** 3;
    const wobble = 18 * (1 - local) * sin(2 * PI * local + spin);
    const atX = x + (targetX - x) * eased + cos(spin) * wobble;
    const atY = y + (targetY - y) * eased + 0.6 * sin(spin) * wobble;
    context.globalAlpha = alpha;
    context.beginPath();
    context.arc(atX, atY, radius * (0.75 + 0.45 * local), 0, 2 * PI);
    context.fill();
    if (local <= 0.08 || local >= 0.92) continue;
    const behind = Math.max(0, eased - 0.045);
    context.globalAlpha = alpha * 0.2;
    context.beginPath();
    context.moveTo(x + (targetX - x) * behind, y + (targetY - y) * behind);
    context.lineTo(atX, atY);
    context.stroke();
  }
  context.globalAlpha = 1;
}

function fadeLoginGuide(canvas: HTMLCanvasElement, done: () => void): void {
  const finish = () => {
    canvas.width = canvas.height = 0; // gives its memory back
    document.body.classList.remove('login-guide-active');
    loginGuideAnimating = false;
    done();
  };
  if (typeof gsap === 'undefined') return finish();
  gsap.to(canvas, {
    opacity: 0,
    duration: 0.28,
    ease: 'power2.out',
    onComplete() {
      gsap.set(canvas, { clearProps: 'opacity' });
      finish();
    },
  });
}
