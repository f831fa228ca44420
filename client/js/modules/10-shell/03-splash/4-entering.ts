// The splash: an intro picture and sound over the starting player, until the user enters or it enters by itself.
// When it has gone it shows the home screen and tells autoplay, hand control, tour and login guide that they may begin.

const SPLASH_READY_MS = 800;
const SPLASH_AUTO_ENTER_MS = 2200;
const SPLASH_EXIT_MS = 620; // as long as the style sheet's exit
const SPLASH_LATE_ENTER_MS = 1000;

var splashDisabledForAndroid = document.documentElement.classList.contains('vorlane-android-preload');
var reduceSplashMotion = splashDisabledForAndroid;
var splashTimer = 0;
var splashReadyToEnter = false;
/** Until then Enter was meant for the splash, which has just left by itself. */
var splashLateEnterEnd = 0;

/** The Android shell starts without a splash. */
function isVorlaneAndroidStartup(): boolean {
  const root = document.documentElement.classList;
  return splashDisabledForAndroid || root.contains('vorlane-android-preload') || root.contains('vorlane-mobile-shell');
}

// The splash element while it can still be entered.
function openSplashElement(): HTMLElement | null {
  const splash = document.getElementById('splash');
  return splash && !splash.classList.contains('hide') && !splash.classList.contains('exiting') ? splash : null;
}

function markSplashReadyToEnter() {
  const splash = openSplashElement();
  if (!splash) return;
  markAppPerf('splash-ready');
  splashReadyToEnter = true;
  splashTimer = 0;
  splash.classList.add('ready');
  splash.setAttribute('role', 'button');
  splash.setAttribute('tabindex', '0');
  splash.setAttribute('aria-label', '点击进入沃澜声');
}

function hideSplash(splash: HTMLElement) {
  splash.classList.add('hide');
  splash.style.display = 'none';
  stopSplashCanvas();
  document.body.classList.remove('splash-active', 'splash-revealing');
}

function dismissSplash(opts: { instant?: boolean } = {}) {
  const splash = openSplashElement();
  if (!splash) return;
  markAppPerf(opts.instant ? 'splash-skip' : 'splash-dismiss');
  clearTimeout(splashTimer);
  splashTimer = 0;
  splashReadyToEnter = false;
  splash.classList.remove('ready');
  setTimeout(stopSplashIntroSound, opts.instant ? 0 : 240);
  if (opts.instant) {
    hideSplash(splash);
    revealIdleParticles(0, 520);
    finishSplashReveal(true, { fastSkip: true, reason: 'fast-skip' });
    return;
  }
  if (shouldUseIdleWallpaperPreview(true)) activateHomeWallpaperPreview();
  revealIdleParticles(0, 920);
  document.body.classList.add('splash-revealing');
  splash.classList.add('exiting');
  setTimeout(() => {
    hideSplash(splash);
    finishSplashReveal(true, { reason: 'splash-dismiss' });
  }, SPLASH_EXIT_MS);
}

function finishSplashReveal(forceLoad?: boolean, opts: { fastSkip?: boolean; reason?: string } = {}) {
  markAppPerf('home-revealed');
  releaseStartupFastSkipPreload();
  requestAnimationFrame(() => {
    const home = { forceLoad: forceLoad !== false };
    let shown = updateEmptyHomeVisibility(home);
    if (!shown && shouldForceEmptyHomeAfterSplash()) {
      homeSuppressed = false;
      homeForcedOpen = true;
      shown = updateEmptyHomeVisibility(home);
    }
    requestAnimationFrame(() => {
      markStartupHomeReadyForAutoplay(opts.reason || 'splash', opts.fastSkip ? 240 : 100);
      if (fx.cam === 'gesture') startGestureControl();
      if (isVorlaneAndroidStartup()) return;
      const tourStarted = maybeRunStartupVisualGuide('splash');
      if (!tourStarted && (!hasAnyPlatformLogin() || !shown)) maybeRunStartupLoginGuide('splash');
      setTimeout(() => maybeShowUploadTipOnce(), 5200);
    });
  });
}

/**
 * At once, never in an animation frame: while a host hands its window over, frames may not arrive, and the gate hides
 * the scene and all controls.
 */
function releaseStartupFastSkipPreload(): boolean {
  const root = document.documentElement.classList;
  if (!root.contains('startup-fast-skip-preload')) return false;
  document.body.classList.add('startup-fast-skip-revealing');
  root.remove('startup-fast-skip-preload');
  setTimeout(() => document.body.classList.remove('startup-fast-skip-revealing'), 520);
  return true;
}

function isSplashActive(): boolean {
  return document.body.classList.contains('splash-active');
}

function enterPlayer() {
  playVorlaneIntroSound();
  if (!splashReadyToEnter) markSplashReadyToEnter();
  dismissSplash();
}

/** Every key is the splash's while it's there: nobody sees what it would do behind it. */
function keepSplashKeys(event: KeyboardEvent) {
  const isLateEnter = event.key === 'Enter' && performance.now() < splashLateEnterEnd;
  splashLateEnterEnd = 0;
  if (!isSplashActive() && !isLateEnter) return;
  event.stopImmediatePropagation();
  const enters = event.key === 'Enter' || event.code === 'Space';
  if (enters || event.key === 'Tab') event.preventDefault();
  if (isLateEnter) return;
  if (event.key === 'Tab') document.getElementById('splash')?.focus();
  if (enters) enterPlayer();
  else playVorlaneIntroSound(); // the browser may have waited for a key
}

function startSplash() {
  const splash = document.getElementById('splash');
  if (!splash) return;
  markAppPerf('dom-content-loaded');
  if (isVorlaneAndroidStartup()) {
    hideSplash(splash);
    Object.assign(splash.style, { opacity: '0', pointerEvents: 'none' });
    reduceSplashMotion = true;
    finishSplashReveal(true, { fastSkip: true, reason: 'android-no-splash' });
    return;
  }
  if (startupFastSkipPreference) {
    dismissSplash({ instant: true });
    return;
  }
  armSplashSoundFallback();
  prewarmHomeWallpaperPreview();
  splash.addEventListener('click', enterPlayer);
  playVorlaneIntroSound();
  splashTimer = window.setTimeout(markSplashReadyToEnter, SPLASH_READY_MS);
  setTimeout(() => {
    if (!isSplashActive()) return;
    enterPlayer();
    splashLateEnterEnd = performance.now() + SPLASH_EXIT_MS + SPLASH_LATE_ENTER_MS;
  }, SPLASH_AUTO_ENTER_MS);
}

if (!splashDisabledForAndroid) document.body.classList.add('splash-active');
initVorlaneSplashCanvas();
window.addEventListener('keydown', keepSplashKeys, true);
document.addEventListener('DOMContentLoaded', startSplash);
