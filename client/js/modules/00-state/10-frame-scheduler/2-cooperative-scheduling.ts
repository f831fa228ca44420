// Long work runs in short pieces between frames. While the page is hidden, idle callbacks and animation frames
// stop or slow down, so short timers take their place.

/** The awaiting code continues in an idle moment, `timeout` ms from now at the latest. */
function yieldToIdle(timeout = 0): Promise<void> {
  return new Promise(resolve => {
    if (isHiddenForBackgroundOptimization()) setTimeout(resolve, Math.min(timeout || 80, 80));
    else if (hasIdleCallbacks()) requestIdleCallback(() => resolve(), { timeout: timeout || 1200 });
    else setTimeout(resolve, timeout ? Math.min(timeout, 600) : 160);
  });
}

/** The awaiting code continues after the next frame has been drawn. */
function yieldToPaint(): Promise<void> {
  return new Promise(resolve => {
    if (framesAreDrawn()) requestAnimationFrame(() => setTimeout(resolve, 0));
    else setTimeout(resolve, 0);
  });
}

/** Runs `fn` in an idle moment. For work that nobody sees. */
function scheduleAnalysisTask(fn: () => void, timeout = 0): void {
  if (typeof fn !== 'function') return;
  if (isHiddenForBackgroundOptimization()) setTimeout(() => fn(), 0);
  else if (hasIdleCallbacks()) requestIdleCallback(() => fn(), { timeout: timeout || 900 });
  else setTimeout(() => fn(), Math.min(timeout || 420, 420));
}

/** Runs `fn` in a frame that follows an idle moment, `delay` ms from now at the earliest. */
function scheduleVisualApply(fn: () => void, delay = 0, timeout = 0): void {
  if (typeof fn !== 'function') return;
  setTimeout(() => {
    if (framesAreDrawn()) runInIdleFrame(fn, timeout || 360);
    else fn();
  }, delay);
}

/** Runs `fn` in the first frame after an idle moment. For what the user may open next. */
function scheduleUiWarmTask(fn: () => void, timeout = 0): void {
  if (typeof fn !== 'function') return;
  if (framesAreDrawn()) runInIdleFrame(fn, timeout || 220);
  else setTimeout(() => fn(), 0);
}

function runInIdleFrame(fn: () => void, timeout: number): void {
  const inFrame = () => requestAnimationFrame(() => fn());
  if (hasIdleCallbacks()) requestIdleCallback(inFrame, { timeout });
  else inFrame();
}

/** How long a beat analysis yields between its steps. */
function beatAnalysisYieldMs(
  options: { prefetch?: boolean; background?: boolean } | null | undefined,
  currentMs = 120,
  prefetchMs = 620,
): number {
  if (options?.prefetch) return prefetchMs;
  return options?.background ? currentMs : Math.min(currentMs, 160);
}

/** Not every browser has them. */
function hasIdleCallbacks(): boolean {
  return typeof requestIdleCallback === 'function';
}

function framesAreDrawn(): boolean {
  return typeof requestAnimationFrame === 'function' && !isHiddenForBackgroundOptimization();
}

function saveVisualStateAtPageExit(): void {
  for (const save of [() => saveLyricLayout(), () => flushFreeCameraState()]) {
    try {
      save();
    } catch {
      // The other one is still saved.
    }
  }
}

window.addEventListener('beforeunload', saveVisualStateAtPageExit);
window.addEventListener('pagehide', saveVisualStateAtPageExit);
