// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

var gestureActive: any;
var handLmLastSeen: any;
var handLmSmooth: any;

function getVorlaneMobileLyricLayout(..._: any[]): any {}
function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
function shouldVorlaneMobileLockLyrics(..._: unknown[]): boolean {
  return false;
}
function startGestureControl(): void {}
function stopGestureControl(): void {}
