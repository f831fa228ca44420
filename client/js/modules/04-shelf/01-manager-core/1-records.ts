// What the shelf holds, what it shows of it, and what it offers to the rest of the program.

/** What stands on a card. */
interface ShelfItem {
  type: 'playlist' | 'podcastCollection' | 'queue';
  title: string;
  sub: string;
  // The small label above the title.
  tag: string;
  cover: string;
  // A playlist's id carries its service in front; the provider is the service's key.
  playlistId?: string;
  provider?: string;
  podcastKey?: string;
  itemType?: string;
  queueIndex?: number;
}

/** What opening a card does. */
type ShelfCardAction =
  | { kind: 'loadPlaylist'; playlistId: string; title: string }
  | { kind: 'playQueue'; index: number }
  | { kind: 'empty' };

/** One card in the scene. Cards are few: those that leave the window of drawn items are given to those that enter. */
interface ShelfCard {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  texture: THREE.CanvasTexture<HTMLCanvasElement>;
  mesh: THREE.Mesh<THREE.PlaneGeometry, THREE.MeshBasicMaterial>;
  item: ShelfItem;
  // Its place among all items.
  index: number;
  isCenter: boolean;
  selected: boolean;
  // How far a hovered card is lifted, a decaying highlight, and how much distance dims it, each 0..1.
  floatMix: number;
  fxPulse: number;
  dofBlur: number;
  // The dimming in steps of a fifth, -1 before the card is placed.
  dofBucket: number;
  // What the last drawing showed; empty to have it drawn anew.
  drawKey: string;
  // To be drawn when there's time.
  stale: boolean;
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
