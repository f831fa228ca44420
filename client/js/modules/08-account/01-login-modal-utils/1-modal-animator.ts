// Opens and closes the dialogs. The mask's class "show" says that one is open; it stays until a closing fade has ended.
// An open dialog has the keyboard: it takes the focus, Tab stays inside, Escape leaves first a field, then the dialog, and
// closing gives the focus back.

/** What had the focus before the dialog took it, and whether the keyboard led then. */
var modalOpeners = new WeakMap<HTMLElement, { opener: HTMLElement; byKeyboard: boolean }>();
/** Dialogs that only fade out still: whatever lies behind them has its turn already. */
var closingModals = new WeakSet<HTMLElement>();

/** Shows a dialog and lets it take the focus. */
function openAnimatedModal(mask?: HTMLElement | null) {
  if (!mask) return;
  raiseModal(mask);
  closingModals.delete(mask);
  mask.inert = false;
  mask.classList.add('show');
  if (typeof gsap === 'undefined') Object.assign(mask.style, { display: 'flex', visibility: 'visible', opacity: '1' });
  else fadeModalIn(mask);
  focusModal(mask);
}

// Dialogs lie over each other in the page's order. A song that needs an account can ask for it while any other is open.
function raiseModal(mask: HTMLElement) {
  const top = openModalLayer();
  if (top && top.compareDocumentPosition(mask) & Node.DOCUMENT_POSITION_PRECEDING) top.after(mask);
}

function fadeModalIn(mask: HTMLElement) {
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

/** A mask that isn't open counts as closed: `afterClose` runs at once. An opening in between cancels the callback. */
function closeAnimatedModal(mask?: HTMLElement | null, afterClose?: () => void) {
  if (!mask?.classList.contains('show')) {
    afterClose?.();
    return;
  }
  returnModalFocus(mask);
  if (typeof gsap === 'undefined') {
    mask.classList.remove('show');
    Object.assign(mask.style, { display: '', visibility: '', opacity: '' });
    afterClose?.();
    return;
  }
  closingModals.add(mask);
  mask.inert = true;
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
      mask.inert = false;
      gsap.set(mask, { clearProps: 'display,visibility,opacity' });
      if (panel) gsap.set(panel, { clearProps: 'opacity,visibility,transform,filter' });
      afterClose?.();
    },
  });
}

// ---- The focus ----

/** Notes where the focus goes back to once this layer closes. */
function noteModalOpener(layer: HTMLElement): void {
  const opener = document.activeElement;
  if (opener instanceof HTMLElement && opener !== document.body && !layer.contains(opener)) {
    modalOpeners.set(layer, { opener, byKeyboard: focusFromKeyboard });
  }
}

/** Gives the focus to the dialog's card as soon as that can be seen, unless a field inside has it by then. */
function focusModal(mask: HTMLElement): void {
  const panel = mask.querySelector<HTMLElement>('.modal') ?? mask;
  const byKeyboard = focusFromKeyboard;
  noteModalOpener(mask);
  panel.tabIndex = -1;
  let framesLeft = 12;
  const take = () => {
    if (!mask.classList.contains('show') || mask.contains(document.activeElement)) return;
    giveFocus(panel, byKeyboard);
    if (document.activeElement !== panel && framesLeft--) requestAnimationFrame(take);
  };
  take();
}

/** Back to whatever opened the dialog, unless the focus has gone elsewhere already. */
function returnModalFocus(mask: HTMLElement): void {
  const from = modalOpeners.get(mask);
  modalOpeners.delete(mask);
  const { activeElement } = document;
  if (activeElement !== document.body && !mask.contains(activeElement)) return;
  if (from?.opener.checkVisibility({ visibilityProperty: true })) giveFocus(from.opener, from.byKeyboard);
  else if (activeElement instanceof HTMLElement) activeElement.blur();
}

/** The dialog on top, if one is open. */
function openModalLayer(): HTMLElement | null {
  const prompt = document.querySelector<HTMLElement>('#cookie-export-prompt.show');
  const masks = [...document.querySelectorAll<HTMLElement>('.modal-mask.show')];
  return prompt ?? masks.findLast(mask => !closingModals.has(mask) && mask.checkVisibility()) ?? null;
}

/** The tour or the dialog on top: what lies behind it can't be used, and Escape isn't meant for it. */
function layerOnTop(): HTMLElement | null {
  return document.querySelector<HTMLElement>('#visual-guide.show') ?? openModalLayer();
}

function keepTabInModal(event: KeyboardEvent): void {
  const layer = event.key === 'Tab' && layerOnTop();
  if (!layer) return;
  const controls = [
    ...layer.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea, [tabindex]'),
  ].filter(
    el => el.tabIndex >= 0 && !el.matches(':disabled, [inert] *') && el.checkVisibility({ visibilityProperty: true }),
  );
  const { activeElement } = document;
  const inside = controls.includes(activeElement as HTMLElement);
  const end = event.shiftKey ? controls[0] : controls.at(-1);
  if (inside ? activeElement !== end : layer.contains(activeElement) && !event.shiftKey) return;
  event.preventDefault();
  (event.shiftKey ? controls.at(-1) : controls[0])?.focus();
}

// The shortcuts leave a field's keys alone, so Escape in one would lead nowhere.
function leaveFieldInModal(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || !isTypingTarget(event.target)) return;
  const layer = openModalLayer();
  if (layer?.contains(event.target as Node)) layer.querySelector<HTMLElement>('.modal')?.focus({ preventScroll: true });
}

/** The dialog, or the search's results, in which the newest click began. */
var pressedLayer: Element | null = null;

// The second press of a double click that has closed these isn't meant for what lies behind them, nor takes the focus there.
function ignorePressAfterClosing(event: MouseEvent): void {
  if (event.type === 'mousedown' && event.detail === 1) {
    pressedLayer = (event.target as Element).closest('.modal-mask, #search-results');
  }
  if (event.detail < 2 || !pressedLayer?.matches(':not(.show), [inert]')) return;
  event.stopPropagation();
  if (event.type === 'mousedown') event.preventDefault();
}

/** Closes the dialog on top, as its "cancel" would. The login dialog goes with the panels where nothing else is open. */
function cancelModalOnTop(): boolean {
  const isSearching = $results.classList.contains('show');
  const isLast =
    document.querySelectorAll('.modal-mask.show').length < 2 && !isSearching && !miniQueueOpen && !isShelfContentOpen();
  const cancels: Record<string, (() => void) | false> = {
    'local-beat-modal': localBeatAnalysis.active ? cancelLocalBeatAnalysis : closeLocalBeatModal,
    'custom-lyric-modal': closeCustomLyricModal,
    'track-detail-modal': closeTrackDetailModal,
    'login-modal': !isLast && closeLoginModal,
    'collect-modal': closeCollectModal,
    'cover-crop-modal': closeCoverCropModal,
    'background-crop-modal': cancelCustomBackgroundCropModal,
    'audio-output-workflow-modal': closeAudioOutputWorkflowPanel,
    'update-modal': closeUpdatePanel,
    'cookie-export-prompt': () => {}, // it waits for an answer, and whatever is behind it stays as it is
  };
  const cancel = cancels[openModalLayer()?.id ?? ''];
  if (cancel) cancel();
  return !!cancel;
}

document.addEventListener('keydown', keepTabInModal);
document.addEventListener('keydown', leaveFieldInModal);
for (const type of ['mousedown', 'click', 'dblclick'] as const) {
  document.addEventListener(type, ignorePressAfterClosing, true);
}

/** A click on the dark around a panel closes these dialogs; the others close only through their own controls. */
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
    // Who selects text in the panel may let go beside it.
    let pressed: EventTarget | null = mask;
    mask.addEventListener('pointerdown', event => (pressed = event.target));
    mask.addEventListener('click', event => {
      if (event.target === mask && pressed === mask) close();
    });
  }
}
