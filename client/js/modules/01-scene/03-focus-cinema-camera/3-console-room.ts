// Slides the picture into the room beside the open console, which would cover a third of each line that it tunes. The
// camera stays where it is: its lens looks past the window's middle.

/** How much of the window the console covers, once it's open and as the lens has it in this frame, 0..1. */
var consoleRoom = { covered: 0, eased: 0 };

/** Where the console covers most of the window, there's no room beside it. */
const CONSOLE_COVERS_MOST = 0.6;

function measureConsoleRoom() {
  const panel = document.getElementById('fx-panel')!;
  const covered = panel.classList.contains('peek') ? 1 - panel.offsetLeft / innerWidth : 0;
  consoleRoom.covered = covered < CONSOLE_COVERS_MOST ? covered : 0;
}

/** In every frame. */
function makeRoomForConsole() {
  const { covered, eased } = consoleRoom;
  if (!covered && !eased) return;
  consoleRoom.eased = Math.abs(covered - eased) < 0.001 ? covered : eased + (covered - eased) * 0.12;
  const { aspect } = camera;
  if (consoleRoom.eased) camera.setViewOffset(aspect, 1, (aspect * consoleRoom.eased) / 2, 0, aspect, 1);
  else camera.clearViewOffset();
}

new MutationObserver(measureConsoleRoom).observe(document.getElementById('fx-panel')!, { attributeFilter: ['class'] });
window.addEventListener('resize', measureConsoleRoom);
