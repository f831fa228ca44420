// The control bar's buttons lift under the pointer, sink when pressed, spring back, and send out a ring when clicked.

const CONTROL_ICON_SELECTOR = 'svg, .lyrics-word-icon, #quality-btn-label';

function controlButtons(): HTMLButtonElement[] {
  return [...document.querySelectorAll<HTMLButtonElement>('#bottom-bar .ctrl-btn')];
}

/** May run again: each button is bound once. */
function bindPlayerControlAnimations(): void {
  if (typeof gsap === 'undefined' || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  for (const button of controlButtons()) {
    if (button.dataset.controlAnimBound === '1') continue;
    button.dataset.controlAnimBound = '1';
    bindControlButtonAnimation(button);
  }
}

function bindControlButtonAnimation(button: HTMLButtonElement): void {
  const icon = button.querySelector(CONTROL_ICON_SELECTOR);
  const isPlay = button.id === 'play-btn';
  const lifted = { y: -2, scale: isPlay ? 1.07 : 1.08 };
  const mayAnimate = () => !button.disabled && !button.classList.contains('busy');
  // The newest gesture takes a property over from the one before.
  const tween = (target: Element | null, duration: number, to: gsap.TweenVars, ease = 'power2.out') => {
    if (target) gsap.to(target, { overwrite: 'auto', duration, ease, ...to });
  };

  const lift = () => {
    if (!mayAnimate()) return;
    tween(button, 0.2, lifted);
    tween(icon, 0.22, { scale: isPlay ? 1.08 : 1.1 });
  };
  const settle = () => {
    tween(button, 0.26, { y: 0, scale: 1, rotation: 0 });
    tween(icon, 0.22, { scale: 1, rotation: 0 });
  };
  button.addEventListener('pointerenter', e => {
    if (e.pointerType !== 'touch') lift();
  });
  button.addEventListener('focus', lift);
  for (const type of ['pointerleave', 'pointercancel', 'blur']) button.addEventListener(type, settle);

  // A mouse press leaves the keyboard's focus where it is.
  button.addEventListener('mousedown', e => e.preventDefault());
  button.addEventListener('pointerdown', () => {
    if (!mayAnimate()) return;
    tween(button, 0.1, { y: 0, scale: isPlay ? 0.91 : 0.9 });
    tween(icon, 0.1, { scale: 0.88 });
  });
  button.addEventListener('pointerup', e => {
    if (!mayAnimate()) return;
    const hovered = e.pointerType !== 'touch' && button.matches(':hover');
    tween(button, 0.24, hovered ? lifted : { y: 0, scale: 1 }, 'back.out(1.9)');
    tween(icon, 0.22, { scale: hovered ? 1.06 : 1 }, 'back.out(1.8)');
  });
  // The play mode's button has an animation of its own.
  button.addEventListener('click', () => {
    if (!mayAnimate() || button.id === 'play-mode-btn') return;
    pulseControlButton(button, isPlay);
    if (!icon) return;
    const swing = { rotation: 0, duration: 0.34, ease: 'elastic.out(1, 0.55)', overwrite: 'auto' as const };
    gsap.fromTo(icon, { rotation: isPlay ? 0 : -5 }, swing);
  });
}

function pulseControlButton(button: HTMLElement, isPlay: boolean): void {
  const colour = isPlay ? 'rgba(255, 63, 85, 0.34)' : 'rgba(255, 255, 255, 0.22)';
  gsap.killTweensOf(button, 'boxShadow');
  gsap.fromTo(
    button,
    { boxShadow: `0px 0px 0px 0px ${colour}` },
    {
      boxShadow: `0px 0px 0px ${isPlay ? 18 : 10}px rgba(255, 63, 85, 0)`,
      duration: isPlay ? 0.58 : 0.42,
      ease: 'sine.out',
      overwrite: false,
      clearProps: 'boxShadow',
    },
  );
}

/** Puts every button to rest, without focus. */
function clearPlayerControlFocusState(label?: string): void {
  try {
    for (const button of controlButtons()) {
      if (document.activeElement === button) button.blur();
      if (typeof gsap === 'undefined') {
        button.style.transform = '';
        button.style.boxShadow = '';
        continue;
      }
      const icon = button.querySelector(CONTROL_ICON_SELECTOR);
      gsap.killTweensOf(button); // one by one: killed together, a ring would leave its first shadow behind
      gsap.set(button, { y: 0, scale: 1, rotation: 0, clearProps: 'boxShadow' });
      if (!icon) continue;
      gsap.killTweensOf(icon);
      gsap.set(icon, { scale: 1, rotation: 0 });
    }
  } catch (error) {
    console.warn('[ControlFocusClear]', label || 'unknown', error);
  }
}
