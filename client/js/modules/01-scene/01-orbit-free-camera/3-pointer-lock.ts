// Holds the mouse pointer while the free camera flies. The browser may refuse or end the lock at any time, so it's
// asked for again until the flight ends; without it the pointer's position steers.

/** `seen`: x and y (client px) hold the pointer's last position. */
var freeCameraPointer = { seen: false, x: 0, y: 0 };
var freeCameraPointerLock = { desired: false, retryTimer: 0, lastRequestAt: 0 };

function freeCameraPointerLockElement() {
  return renderer.domElement;
}

/** Whether the browser has given the pointer to the scene. */
function freeCameraPointerLockActive() {
  const holder = document.pointerLockElement;
  return holder === freeCameraPointerLockElement() || holder === document.body;
}

/** Whether the pointer is held or has just been asked for. */
function requestFreeCameraPointerLock() {
  if (!freeCamera.active) return false;
  const element = freeCameraPointerLockElement();
  if (!element.requestPointerLock || freeCameraPointerLockActive()) return freeCameraPointerLockActive();
  const lock = freeCameraPointerLock;
  const now = performance.now();
  lock.desired = true;
  if (now - lock.lastRequestAt < 180) return false;
  lock.lastRequestAt = now;
  element.focus({ preventScroll: true });
  try {
    // Older browsers answer nothing and report by event alone.
    element.requestPointerLock()?.catch(() => retryLostPointerLock(360));
    return true;
  } catch {
    retryLostPointerLock(360);
    return false;
  }
}

function retryLostPointerLock(delay: number) {
  freeCameraPointer.seen = false;
  scheduleFreeCameraPointerLockRetry(delay);
}

function scheduleFreeCameraPointerLockRetry(delay = 260) {
  clearFreeCameraPointerLockRetry();
  if (!freeCamera.active || !freeCameraPointerLock.desired) return;
  freeCameraPointerLock.retryTimer = window.setTimeout(
    () => {
      freeCameraPointerLock.retryTimer = 0;
      requestFreeCameraPointerLock();
    },
    Math.max(120, delay),
  );
}

function clearFreeCameraPointerLockRetry() {
  clearTimeout(freeCameraPointerLock.retryTimer);
  freeCameraPointerLock.retryTimer = 0;
}

/** Gives the pointer back. */
function releaseFreeCameraPointerLock() {
  freeCameraPointerLock.desired = false;
  freeCameraPointer.seen = false;
  clearFreeCameraPointerLockRetry();
  if (document.pointerLockElement) document.exitPointerLock();
}

document.addEventListener('pointerlockchange', () => {
  if (freeCameraPointerLockActive()) freeCameraPointer.seen = false;
  else retryLostPointerLock(240);
});
document.addEventListener('pointerlockerror', () => retryLostPointerLock(420));
