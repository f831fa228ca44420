// What the shelf holds, what it shows of it, and what it offers to the rest of the program.

/** What stands on a card. */
interface ShelfItem {
  type: 'playlist' | 'podcastCollection' | 'queue';
  title: string;
  sub: string;
  /** The small label above the title. */
  tag: string;
  cover: string;
  // A playlist's id carries its service in front; the provider is the service's key.
  playlistId?: string;
  provider?: ServiceKey;
  podcastKey?: string;
  itemType?: string;
  queueIndex?: number;
}

/** What opening a card does. */
type ShelfCardAction =
  | { kind: 'loadPlaylist'; playlistId: string; title: string }
  | { kind: 'playQueue'; index: number }
  | { kind: 'empty' };

/** One card in the scene. */
interface ShelfCard extends ShelfFace {
  item: ShelfItem;
  isCenter: boolean;
  selected: boolean;
  // How far a hovered card is lifted, and how much distance dims it, each 0..1.
  floatMix: number;
  dofBlur: number;
  /** The dimming in steps of a fifth, -1 before the card is placed. */
  dofBucket: number;
}

/** A card under the pointer; `uv` is the place on it, from its lower left corner. */
interface ShelfCardHit {
  card: ShelfCard;
  uv: { x: number; y: number };
  point?: THREE.Vector3;
  screenPick?: boolean;
}

/** The shelf, as the rest of the program uses it. Every index is an item's place in the shelf's list. */
interface ShelfManager {
  setMode(mode: ShelfMode): void;
  getMode(): ShelfMode;
  /** `dt` are the seconds since the last call. */
  update(dt: number): void;
  onCoverChange(src?: string): void;
  /** Takes the items anew; with `asyncCards` a shelf without cards gets them in idle time. */
  rebuild(asyncCards?: boolean): void;
  refreshTheme(): void;
  raycastCards(raycaster: THREE.Raycaster): ShelfCardHit | null;
  /** The front card within `margin` pixels of a place on screen. */
  pickCardAtScreen(x: number, y: number, margin?: number): ShelfCardHit | null;
  next(): void;
  prev(): void;
  scrollBy(steps: number): void;
  getCenterIdx(): number;
  /** The cards in the scene, for reading. */
  getCards(): ShelfCard[];
  playPlaylistAt(index: number): boolean;
  clearSelected(): void;
  setSelected(index: number): void;
  openContent(index: number): void;
  closeContent(): void;
  hasOpenContent(): boolean;
  getContentList(): ShelfContentList | null;
  canInteract(): boolean;
}

/** The shelf's own state; times are seconds of the scene's clock. Everybody else goes through `shelfManager`. */
var shelfRack = {
  mode: 'side' as ShelfMode,
  /** There while the mode isn't "off". */
  group: null as THREE.Group | null,
  // Those in the scene, in the items' order, from `renderedStart` on.
  cards: [] as ShelfCard[],
  renderedStart: -1,
  items: readShelfItems('mine'),
  // `centerSmooth` glides to `centerTarget`; both are places among the items.
  centerTarget: 0,
  centerSmooth: 0,
  selectedIdx: -1,
  openCardIdx: -1,
  // Made when a card is first opened.
  contentList: null as ShelfContentList | null,
  sparks: null as THREE.Points<THREE.BufferGeometry, THREE.ShaderMaterial> | null,

  pane: 'mine' as ShelfPane,
  // Where each pane was left, and how far the user has scrolled past its end.
  paneMemory: { mine: 0, fav: 0 },
  collectionReveal: 0,
  paneSwitchAt: -10,
  /** 1 towards the collected playlists, -1 towards the user's own. */
  paneSwitchDir: 1,

  lastSig: '',
  lastUpdate: 0,
  lastCardRedrawAt: -10,
  lastCardPulseBucket: -1,
  /** Until then the side shelf turns faster after the cover. */
  coverBindResumeUntil: -10,
  /** The cards that are being made in idle time, by place. */
  cardBuildQueue: null as { next: number; end: number } | null,
  /** The card whose picture the graphics card took last while the shelf was hidden. */
  warmedCard: 0,
};
