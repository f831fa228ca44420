// Opens and closes the dialogs. The mask's class "show" is the only state; it stays until a closing fade has ended.

function openAnimatedModal(mask?: HTMLElement | null) {
  if (!mask) return;
  mask.classList.add('show');
  if (typeof gsap === 'undefined') {
    Object.assign(mask.style, { display: 'flex', visibility: 'visible', opacity: '1' });
    return;
  }
  const panel = mask.querySelector<HTMLElement>('.modal');
  stopModalMotion(mask, panel);
  gsap.set(mask, { display: 'flex', visibility: 'visible' });
  gsap.fromTo(mask, { autoAlpha: 0 }, { autoAlpha: 1, duration: 0.38, ease: 'power2.out' });
  if (panel) {
    gsap.fromTo(
      panel,
      { autoAlpha: 0, y: 26, scale: 0.965, filter: 'blur(12px)' },
      { autoAlpha: 1, y: 0, scale: 1, filter: 'blur(0px)', duration: 0.68, ease: 'expo.out' },
    );
  }
}

// Each element on its own: a motion that has yet to draw its first frame survives a call that names further elements.
function stopModalMotion(mask: HTMLElement, panel: HTMLElement | null) {
  gsap.killTweensOf(mask);
  if (panel) gsap.killTweensOf(panel);
}

// A mask that isn't open counts as closed: `afterClose` runs at once. An opening in between cancels the callback.
function closeAnimatedModal(mask?: HTMLElement | null, afterClose?: () => void) {
  if (!mask?.classList.contains('show')) {
    afterClose?.();
    return;
  }
  if (typeof gsap === 'undefined') {
    mask.classList.remove('show');
    Object.assign(mask.style, { display: '', visibility: '', opacity: '' });
    afterClose?.();
    return;
  }
  const panel = mask.querySelector<HTMLElement>('.modal');
  stopModalMotion(mask, panel);
  if (panel) {
    gsap.to(panel, { autoAlpha: 0, y: 18, scale: 0.976, filter: 'blur(8px)', duration: 0.28, ease: 'power2.in' });
  }
  gsap.to(mask, {
    autoAlpha: 0,
    duration: 0.34,
    ease: 'power2.inOut',
    onComplete() {
      mask.classList.remove('show');
      gsap.set(mask, { clearProps: 'display,visibility,opacity' });
      if (panel) gsap.set(panel, { clearProps: 'opacity,visibility,transform,filter' });
      afterClose?.();
    },
  });
}

// A click on the dark around a panel closes these dialogs; the others close only through their own controls.
function bindModalBackdropClose() {
  const closers: [string, () => void][] = [
    ['track-detail-modal', () => closeTrackDetailModal()],
    ['login-modal', () => closeLoginModal()],
    ['audio-output-workflow-modal', () => closeAudioOutputWorkflowPanel()],
    ['custom-lyric-modal', () => closeCustomLyricModal()],
    ['update-modal', () => closeUpdatePanel()],
  ];
  for (const [id, close] of closers) {
    const mask = document.getElementById(id);
    if (!mask || mask.dataset.backdropBound) continue;
    mask.dataset.backdropBound = '1';
    mask.addEventListener('click', event => {
      if (event.target === mask) close();
    });
  }
}
