// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

var gestureActive: any;
var handLmLastSeen: any;
var handLmSmooth: any;

function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
function startGestureControl(): void {}
function stopGestureControl(): void {}
