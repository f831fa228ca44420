// Moves the focus with the arrow keys, for a TV remote or a keyboard alone. The page is read afresh at each press, so new
// screens need no registration. A key that was used here goes no further: the player's shortcuts share these keys.

const TV_FOCUS_SELECTOR = `button, [role="button"]:not([aria-disabled="true"]), a[href], input, select, textarea,
  [tabindex]:not([tabindex="-1"]), .home-card, .home-insight-card, .home-discovery-song, .home-ranking-entry`;
const TV_FOCUS_LEAST_PX = 8;
const TV_FOCUS_LEAST_STEP_PX = 4;

type ArrowKey = 'ArrowLeft' | 'ArrowRight' | 'ArrowUp' | 'ArrowDown';

/**
 * What the user moves with. After a press of the mouse, arrows mean song and volume. Who came by Tab has all of a field's
 * arrows, while a remote must get out of the field again.
 */
var focusLeader: 'mouse' | 'tab' | 'remote' = 'tab';

// ---- Where the focus can go ----

function tvFocusCandidates(): HTMLElement[] {
  const candidates = [...(layerOnTop() ?? document).querySelectorAll<HTMLElement>(TV_FOCUS_SELECTOR)].filter(
    isTvFocusCandidate,
  );
  for (const element of candidates) {
    if (!element.matches('button, a, input, select, textarea, [tabindex]')) element.tabIndex = 0;
  }
  return candidates;
}

function isTvFocusCandidate(element: HTMLElement): boolean {
  // The scene behind everything can take the focus, too, and would always be the nearest.
  if (element.matches(':disabled') || element.closest('[inert], #canvas-container')) return false;
  const { width, height } = element.getBoundingClientRect();
  if (width < TV_FOCUS_LEAST_PX || height < TV_FOCUS_LEAST_PX) return false;
  const { display, visibility, opacity } = getComputedStyle(element);
  return display !== 'none' && visibility !== 'hidden' && Number(opacity || 1) > 0.05;
}

/** What a step from one box to another costs, or infinity when it doesn't lie in the key's direction. */
function tvFocusScore(key: ArrowKey, from: DOMRect, to: DOMRect): number {
  const dx = to.left + to.width / 2 - (from.left + from.width / 2);
  const dy = to.top + to.height / 2 - (from.top + from.height / 2);
  const ahead = { ArrowLeft: -dx, ArrowRight: dx, ArrowUp: -dy, ArrowDown: dy }[key];
  if (ahead <= TV_FOCUS_LEAST_STEP_PX) return Infinity;
  const sideways = key === 'ArrowLeft' || key === 'ArrowRight';
  // A wide card above or below a button isn't beside it, wherever its middle lies.
  const spans = sideways ? to.left < from.left && to.right > from.right : to.top < from.top && to.bottom > from.bottom;
  if (spans) return Infinity;
  const aside = sideways ? dy : dx;
  return 1.15 * ahead + 1.85 * Math.abs(aside);
}

/** Focuses the nearest control in the key's direction and tells whether there was one. */
function moveTvFocus(key: ArrowKey): boolean {
  const candidates = tvFocusCandidates();
  const focused = candidates.find(element => element === document.activeElement);
  const current = focused ?? candidates[0];
  if (!current) return false;
  const from = current.getBoundingClientRect();
  let [nearest, least] = [null as HTMLElement | null, Infinity];
  for (const element of candidates) {
    if (element === current) continue;
    const score = tvFocusScore(key, from, element.getBoundingClientRect());
    if (score < least) [nearest, least] = [element, score];
  }
  // A dialog with a single button has the focus itself at first.
  if (!nearest && !focused && layerOnTop()) nearest = current;
  if (!nearest) return false;
  focusLeader = 'remote';
  nearest.focus({ preventScroll: true });
  nearest.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  return true;
}

// ---- The keys ----

/** Whether a control uses this arrow itself. For a remote, up and down leave what has no use for them. */
function keepsArrowKey(element: Element | null, key: ArrowKey): boolean {
  if (focusLeader !== 'remote' && isTypingTarget(element)) return true;
  if (!element || element.matches('input[type="color"]')) return false;
  const sideways = key === 'ArrowLeft' || key === 'ArrowRight';
  if (element.matches('input[type="range"], select, #progress-bar, #fx-panel-tabs [role="tab"]')) return sideways;
  if (isTypingTarget(element)) return sideways || (element as HTMLInputElement).value !== '';
  return !!element.closest('[role="slider"], [role="menu"]');
}

function handleTvRemoteKey(e: KeyboardEvent): void {
  const { key, target } = e;
  if (e.defaultPrevented || e.altKey || e.ctrlKey || e.metaKey || hotkeyCaptureState || freeCamera.active) return;
  const focused = target instanceof Element && target !== document.body ? target : document.activeElement;
  if (key === 'Tab') focusLeader = 'tab';
  if (key === 'Enter' || key === 'GoBack' || key === 'BrowserBack') focusLeader = 'remote';
  let used = false;
  if (key === 'Enter' || key === ' ') used = pressByTvRemote(e, focused);
  else if (key === 'GoBack' || key === 'BrowserBack') used = leaveLayerByBackKey();
  else if (key === 'ArrowLeft' || key === 'ArrowRight' || key === 'ArrowUp' || key === 'ArrowDown') {
    used = focusLeader !== 'mouse' && !keepsArrowKey(focused, key) && moveTvFocus(key);
  }
  if (!used) return;
  e.preventDefault();
  e.stopPropagation();
}

/** Space plays and pauses, unless the keyboard has brought the focus here. */
function pressByTvRemote(e: KeyboardEvent, focused: Element | null): boolean {
  if (!(focused instanceof HTMLElement) || focused === document.body || isTypingTarget(focused)) return false;
  if (focused.closest('[role="slider"], #canvas-container') || (e.key === ' ' && !focusFromKeyboard)) return false;
  markFocusLeader(true); // Enter also presses what the mouse has reached
  if (!e.repeat) focused.click();
  return true;
}

/** Gives a page that nobody has touched a place to start from. A field would open a phone's keyboard. */
function focusFirstTvCandidate(): void {
  const { activeElement } = document;
  if (activeElement && activeElement !== document.body) return;
  const first = tvFocusCandidates().find(element => !isTypingTarget(element));
  if (!first) return;
  document.documentElement.classList.add('vorlane-tv-focus-waiting');
  first.focus({ preventScroll: true });
  focusFromKeyboard = false;
  const wait = new AbortController();
  const start = (event: KeyboardEvent | PointerEvent) => {
    if (isOnSplash(event.target)) return;
    wait.abort();
    document.documentElement.classList.remove('vorlane-tv-focus-waiting');
    const key = event instanceof KeyboardEvent ? event.key : '';
    if (key === 'Tab' && [first, document.body].includes(document.activeElement as HTMLElement)) startTabbingAtTop();
    // The mouse and all other keys mean the whole page.
    if (document.activeElement === first && !/^(Arrow|Enter|Tab)/.test(key)) first.blur();
  };
  for (const type of ['keydown', 'pointerdown'] as const) {
    window.addEventListener(type, start, { capture: true, signal: wait.signal });
  }
}

function isOnSplash(target: EventTarget | null): boolean {
  return !!(target as Element).closest?.('#splash');
}

/** The key that is being pressed goes to the page's first control. */
function startTabbingAtTop(): void {
  document.body.tabIndex = -1;
  document.body.focus({ preventScroll: true });
  document.body.removeAttribute('tabindex');
}

function installVorlaneTvRemoteFocus(): void {
  document.documentElement.classList.add('vorlane-tv-focus-ready');
  window.addEventListener('keydown', handleTvRemoteKey, true);
  const followMouse = ({ target }: MouseEvent) => {
    if (!isOnSplash(target)) focusLeader = 'mouse';
  };
  window.addEventListener('mouseup', followMouse, true);
  setTimeout(focusFirstTvCandidate, 1400);
}

installVorlaneTvRemoteFocus();
