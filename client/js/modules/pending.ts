// What finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its lines here.

function scheduleQueueBeatPrefetch(..._: unknown[]): void {}
