// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

var gestureActive: any;
var handLmLastSeen: any;
var handLmSmooth: any;

function closeUploadTip(..._: unknown[]): void {}
function closeVisualGuide(_markSeen?: boolean): void {}
function getVorlaneMobileLyricLayout(..._: any[]): any {}
function idleGuidePointerDown(..._: unknown[]): void {}
function idleGuidePointerLeave(..._: unknown[]): void {}
function idleGuidePointerMove(..._: unknown[]): void {}
function idleGuidePointerUp(..._: unknown[]): void {}
function idleGuideWheel(..._: unknown[]): void {}
function initIdleGuideCanvas(..._: unknown[]): void {}
function maybeRunStartupVisualGuide(..._: unknown[]): boolean {
  return false;
}
function maybeShowUploadTipOnce(..._: unknown[]): void {}
function nextVisualGuideStep(): void {}
function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
function shouldVorlaneMobileLockLyrics(..._: unknown[]): boolean {
  return false;
}
function showVisualGuideStep(..._: unknown[]): void {}
function startVisualGuide(_opts?: { manual?: boolean; source?: string }): void {}
function startGestureControl(): void {}
function stopGestureControl(): void {}
