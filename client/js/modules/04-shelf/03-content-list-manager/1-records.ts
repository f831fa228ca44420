// The songs of an opened card, as a list in the scene: a panel and, before it, one row for each song near the middle.

/** One row in the scene. Rows are few: those that leave the window of drawn songs are given to those that enter. */
interface ShelfContentRow {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  texture: THREE.CanvasTexture<HTMLCanvasElement>;
  mesh: THREE.Mesh<THREE.PlaneGeometry, THREE.MeshBasicMaterial>;
  song: Song;
  // Its place in the list.
  index: number;
  // A decaying highlight, 0..1.
  fxPulse: number;
  // Whether it was last drawn as the middle row, which carries the buttons.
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
