// Elements for songs that begin while another one still plays. Safari lets an element sound by itself only once it was
// loaded in a press: so every press loads some, and each of them serves again after its song.

/** As many as are at work at once: the playing one, the one before it on its way out, and the next. */
const SPARE_DECKS = 3;

/** The one taken last stands last: whoever had it before has long let go of it when its turn comes again. */
var spareDecks: HTMLAudioElement[] = [];

function createDeck(): HTMLAudioElement {
  const media = new Audio();
  media.crossOrigin = 'anonymous';
  media.preload = 'auto';
  return media;
}

function loadSpareDecks(): void {
  spareDecks = spareDecks.filter(isDeckUsable);
  while (spareDecks.length < SPARE_DECKS) spareDecks.push(createDeck());
  for (const media of spareDecks) if (!mediaSourceAddress(media)) media.load();
}

/** A closed context takes the elements bound to it along. */
function isDeckUsable(media: HTMLAudioElement): boolean {
  if (!media.__vorlaneMediaSourceBound) return true;
  return media.__vorlaneMediaSource?.context === audioCtx && !media.__vorlanePreparedGraphFailed;
}

/** An empty element that is heard as if it were new. Emptied again, it's free for the next song. */
function takeSpareDeck(): HTMLAudioElement {
  const index = spareDecks.findIndex(deck => deck !== audio && !mediaSourceAddress(deck) && isDeckUsable(deck));
  if (index < 0) return createDeck();
  const [media] = spareDecks.splice(index, 1);
  spareDecks.push(media);
  media.autoplay = false;
  // Bound while it sounds, it would be silent for a moment in Firefox.
  if (audioCtx) {
    media.__vorlaneMediaSource?.disconnect();
    media.__vorlanePreparedAudioGraph = null;
    const graph = tamskethCreatePreparedAudioGraph(media);
    if (graph) graph.gainNode.gain.value = 1;
  }
  return media;
}

for (const press of ['click', 'keydown']) document.addEventListener(press, loadSpareDecks, true);
