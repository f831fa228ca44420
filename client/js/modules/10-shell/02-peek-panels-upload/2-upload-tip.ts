// A small callout that shows once, in DIY mode, where songs and covers can be imported. It waits until nothing is in its
// way, brings the search bar with it, and leaves by itself.

const UPLOAD_TIP_MS = 6800;
/** After so many looks at an open dialog the tip waits for the next start. */
const UPLOAD_TIP_MOST_ATTEMPTS = 18;
const UPLOAD_TIP_BLOCKING_MODALS = ['login-modal', 'user-modal', 'cover-crop-modal'];

/** Storage that can't be read counts as seen. */
function uploadTipWasSeen(): boolean {
  try {
    return localStorage.getItem(UPLOAD_TIP_STORE_KEY) === '1';
  } catch {
    return true;
  }
}

function markUploadTipSeen(): void {
  try {
    localStorage.setItem(UPLOAD_TIP_STORE_KEY, '1');
  } catch {} // it may then show once more
}

function maybeShowUploadTipOnce(): void {
  const retry = (ms: number) => setTimeout(maybeShowUploadTipOnce, ms);
  const shows = (id: string) => !!document.getElementById(id)?.classList.contains('show');
  if (!diyPlayerMode || uploadTipWasSeen()) return;
  // Under the tour's dark layer nobody would read it.
  if (immersiveMode || visualGuideActive) {
    retry(1800);
    return;
  }
  if (document.body.classList.contains('splash-active') || loginGuideAnimating) {
    retry(900);
    return;
  }
  if (UPLOAD_TIP_BLOCKING_MODALS.some(shows)) {
    if (++uploadTipAttempts < UPLOAD_TIP_MOST_ATTEMPTS) retry(1800);
    return;
  }
  const tip = document.getElementById('upload-tip');
  const searchArea = document.getElementById('search-area');
  if (!tip || !searchArea) return;

  // Before it has been read: a reload must not bring it again.
  markUploadTipSeen();
  setPeek(searchArea, true, 'search');
  tip.classList.add('show');
  animateUploadTipIn(tip);
  uploadTipTimer = window.setTimeout(() => {
    uploadTipTimer = 0;
    closeUploadTip(false);
    if (!searchArea.matches(':hover, :focus-within')) setPeek(searchArea, false, 'search');
  }, UPLOAD_TIP_MS);
}

function animateUploadTipIn(tip: HTMLElement): void {
  if (typeof gsap === 'undefined') return;
  gsap.killTweensOf(tip);
  gsap.fromTo(
    tip,
    { autoAlpha: 0, y: -10, scale: 0.975 },
    { autoAlpha: 1, y: 0, scale: 1, duration: 0.62, ease: 'expo.out' },
  );
  const button = document.getElementById('upload-btn');
  if (!button) return;
  gsap.fromTo(
    button,
    { scale: 1, boxShadow: '0 10px 32px rgba(0, 0, 0, 0.22), 0 0 0 0 rgba(244, 210, 138, 0)' },
    {
      scale: 1.07,
      boxShadow: '0 16px 46px rgba(244, 210, 138, 0.14), 0 0 0 8px rgba(244, 210, 138, 0)',
      duration: 0.58,
      ease: 'sine.inOut',
      repeat: 3,
      yoyo: true,
      overwrite: true,
      clearProps: 'transform,boxShadow',
    },
  );
}

/** `manual` marks the tip as seen: the user has closed it. */
function closeUploadTip(manual?: boolean): void {
  clearTimeout(uploadTipTimer);
  uploadTipTimer = 0;
  if (manual) markUploadTipSeen();
  const tip = document.getElementById('upload-tip');
  if (!tip?.classList.contains('show')) return;
  if (typeof gsap === 'undefined') {
    tip.classList.remove('show');
    return;
  }
  gsap.killTweensOf(tip);
  gsap.to(tip, {
    autoAlpha: 0,
    y: -8,
    scale: 0.98,
    duration: 0.24,
    ease: 'power2.in',
    overwrite: true,
    onComplete() {
      tip.classList.remove('show');
      gsap.set(tip, { clearProps: 'opacity,visibility,transform,filter' });
    },
  });
}
