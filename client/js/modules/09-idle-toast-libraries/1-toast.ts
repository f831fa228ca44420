// The page's one channel for short messages: a new one replaces the one on show, nothing is queued.
const TOAST_MS = 2600;

var toastTimer = 0;

/** One line for a moment. The next toast takes its place. */
function showToast(msg?: unknown) {
  const toast = document.getElementById('toast');
  if (!toast) return;
  toast.textContent = String(msg ?? '');
  toast.classList.remove('show');
  void toast.offsetWidth; // a layout pass in between replays the entry
  toast.classList.add('show');
  clearTimeout(toastTimer);
  toastTimer = window.setTimeout(() => toast.classList.remove('show'), TOAST_MS);
}
