// The songs of an opened card, as a list in the scene: a panel and, before it, one row for each song near the middle.

/** One row in the scene. */
interface ShelfContentRow extends ShelfFace {
  song: Song;
  /** Whether it was last drawn as the middle row, which carries the buttons. */
  lastCenter: boolean;
}

/** A row under the pointer; `uv` is the place on it, from its lower left corner. */
interface ShelfRowHit {
  row: ShelfContentRow;
  uv: { x: number; y: number };
  screenPick?: boolean;
}

/** The song list, as the shelf and its input use it. */
interface ShelfContentList {
  isOpen(): boolean;
  refreshTheme(): void;
  /** `playlistId` carries its service in front, or "podcast:" for a collection. */
  open(playlistId: string, title: string, fromCard: ShelfCard): Promise<void>;
  close(): void;
  update(dt?: number): void;
  scrollBy(rows: number): void;
  /** The rows in the scene, for reading. */
  getRows(): ShelfContentRow[];
  getCenterIdx(): number;
  pulseRow(row?: ShelfContentRow | null, amount?: number): void;
  raycastRows(raycaster: THREE.Raycaster): ShelfRowHit | null;
  pickRowAtScreen(x: number, y: number): ShelfRowHit | null;
  raycastPanel(raycaster: THREE.Raycaster): THREE.Intersection | null;
  screenContainsPanel(x: number, y: number): boolean;
  playRow(row?: ShelfContentRow | null): void;
}

/** The list's own state; times are seconds of the scene's clock. Everybody else goes through its operations. */
var shelfList = {
  ...emptyContentList(),
  isOpen: false,
  /** Raised by every opening and closing: what was asked for before no longer counts. */
  requestToken: 0,
  title: '',

  group: null as THREE.Group | null,
  panel: null as ShelfPlane | null,
  rows: [] as ShelfContentRow[],
  renderedStart: -1,
  loadingDrawnAt: -10,
  rowsCheckedAt: -10,
  openAnimAt: -10,
  rowAnimAt: -10,
};

function emptyContentList() {
  return {
    kind: 'playlist' as 'playlist' | 'podcast',
    // The card that was opened.
    card: null as ShelfCard | null,
    tracks: [] as Song[],
    // The keys of `tracks`: a further page adds no song twice.
    trackKeys: new Set<string>(),
    // Where the pages come from; podcast collections have only one.
    source: null as PlaylistQueueSource | null,
    nextOffset: 0,
    totalCount: 0,
    hasMore: false,
    loadingMore: false,
    // Until then, in milliseconds of the page's clock, a page that has failed isn't asked for again.
    retryAt: 0,
    warmTimer: 0,
    // Around which place, in a list of which length, covers were last asked for.
    coversAskedAt: { center: -1, count: 0 },
    centerTarget: 0,
    centerSmooth: 0,
    panelDirty: true,
    rowsDirty: true,
  };
}
