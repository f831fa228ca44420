// Where the shelf stands: at the right edge, along the bottom, and the song list that opens from a card. In scene
// units, radians and seconds.

interface ShelfLayoutProfile {
  portrait: boolean;
  narrow: boolean;
  // The middle card of the side shelf, and what each card further away adds.
  sideX: number;
  sideY: number;
  sideZ: number;
  sideXStep: number;
  sideYStep: number;
  sideZStep: number;
  // How far to the right the cards come in from, and how far they make room for an open song list.
  sideEntryX: number;
  sideDetailShift: number;
  sideScale: number;
  sideRotX: number;
  sideRotY: number;
  stageX: number;
  stageXStep: number;
  stageY: number;
  stageZ: number;
  stageScale: number;
  detail: ShelfDetailPose;
}

/** Pose and timing of the song list. */
interface ShelfDetailPose {
  x: number;
  y: number;
  z: number;
  rx: number;
  ry: number;
  scale: number;
  rowStep: number;
  rowScale: number;
  openDuration: number;
  closeDuration: number;
  rowDuration: number;
  intro: number;
  parallax: number;
}

// Portrait, narrow and wide windows; then the same beside the skull, which needs the middle for itself.
const SHELF_BASE_POSES = {
  sideX: [1.56, 2.48, 3.18, 0.22, 0.46, 0.76],
  sideY: [0, 0, 0, -0.22, -0.3, -0.34],
  sideZ: [0.78, 0.86, 0.86, 0.86, 0.92, 0.92],
  sideXStep: [0.018, 0.04, 0.04, 0.018, 0.034, 0.034],
  sideYStep: [0.52, 0.68, 0.68, 0.46, 0.62, 0.62],
  sideZStep: [0.118, 0.17, 0.17, 0.108, 0.158, 0.158],
  sideEntryX: [0.38, 0.82, 0.82, 0.3, 0.5, 0.5],
  sideDetailShift: [0.38, 0.82, 0.82, 0, 0, 0],
  sideScale: [0.7, 0.86, 1, 0.84, 1.04, 1.22],
  sideRotX: [0.022, 0.042, 0.042, 0.018, 0.03, 0.03],
  sideRotY: [0.12, 0.28, 0.28, -0.085, -0.19, -0.19],
  stageXStep: [0.92, 1.22, 1.55, 0.92, 1.22, 1.55],
  stageY: [-2.46, -2.2, -2.2, -2.46, -2.2, -2.2],
  stageZ: [0.84, 1, 1, 0.84, 1, 1],
  stageScale: [0.72, 0.86, 1, 0.72, 0.86, 1],
  detailX: [0.38, 0.96, 1.28, 0.16, 0.4, 0.64],
  detailY: [0.1, 0.18, 0.18, -0.4, -0.68, -0.68],
  detailZ: [1.28, 1.36, 1.36, 1.1, 1.22, 1.22],
  detailRotX: [-0.004, -0.008, -0.008, 0.006, 0.014, 0.014],
  detailRotY: [0, 0.02, 0.02, -0.07, -0.165, -0.165],
  detailScale: [1, 1, 1, 0.88, 1.02, 1.02],
  rowStep: [0.36, 0.42, 0.42, 0.37, 0.43, 0.43],
  rowScale: [0.88, 0.96, 1, 0.9, 1.02, 1.02],
};

/** Windows that are clearly higher than wide have a shelf layout of their own. */
function isPortraitShelfViewport(): boolean {
  return innerHeight > 1.08 * innerWidth;
}

function shelfLayoutProfile(): ShelfLayoutProfile {
  const portrait = isPortraitShelfViewport();
  const narrow = !portrait && innerWidth < 980;
  const column = (portrait ? 0 : narrow ? 1 : 2) + (shouldUseSkullSafeShelfCamera() ? 3 : 0);
  const base = (key: keyof typeof SHELF_BASE_POSES) => SHELF_BASE_POSES[key][column];
  const windowScale = portrait ? clampRange(innerWidth / 820, 0.7, 0.86) : narrow ? 0.92 : 1.04;
  const { size, x, y, z, angle } = shelfSettings();
  const detail = shelfDetailSettings();
  return {
    portrait,
    narrow,
    sideX: base('sideX') + x,
    sideY: base('sideY') + y,
    sideZ: base('sideZ') + z,
    sideXStep: base('sideXStep'),
    sideYStep: base('sideYStep'),
    sideZStep: base('sideZStep'),
    sideEntryX: base('sideEntryX'),
    sideDetailShift: base('sideDetailShift'),
    sideScale: base('sideScale') * size,
    sideRotX: base('sideRotX'),
    sideRotY: base('sideRotY') + angle,
    stageX: x,
    stageXStep: base('stageXStep'),
    stageY: base('stageY') + y,
    stageZ: base('stageZ') + z,
    stageScale: base('stageScale') * size,
    detail: {
      x: base('detailX') + 0.62 * x + detail.x,
      y: base('detailY') + 0.55 * y + detail.y,
      z: base('detailZ') + 0.45 * z + detail.z,
      rx: base('detailRotX') + detail.rx,
      ry: base('detailRotY') + 0.55 * angle + detail.ry,
      scale: windowScale * base('detailScale') * size * detail.scale,
      rowStep: base('rowStep') * detail.rowGap,
      rowScale: base('rowScale'),
      openDuration: detail.openDuration,
      closeDuration: detail.closeDuration,
      rowDuration: detail.rowDuration,
      intro: detail.intro,
      parallax: detail.parallax,
    },
  };
}

// ---- The strips at the right edge, in pixels of the window ----

function shelfHotZoneWidth(): number {
  return isPortraitShelfViewport()
    ? Math.min(280, Math.max(148, 0.26 * innerWidth))
    : Math.min(360, Math.max(148, 0.18 * innerWidth));
}

function shelfPreviewUseZoneWidth(): number {
  return Math.min(820, Math.max(shelfHotZoneWidth(), 0.56 * innerWidth));
}

function isInRightStrip(e: ShelfPoint | null | undefined, width: number, top: number, bottom: number): boolean {
  return !!e && e.clientX > innerWidth - width && e.clientY > top && e.clientY < innerHeight - bottom;
}

function isShelfClickZone(e?: ShelfPoint | null): boolean {
  return isInRightStrip(e, shelfHotZoneWidth(), 130, 150);
}

/** Wider than the click zone: once the shelf shows, the pointer may travel over its cards. */
function isShelfPreviewUseZone(e?: ShelfPoint | null): boolean {
  return isInRightStrip(e, shelfPreviewUseZoneWidth(), 96, 96);
}

function isShelfWheelZone(e?: ShelfPoint | null): boolean {
  return isInRightStrip(e, shelfHotZoneWidth(), 116, 116);
}

/** Where the glow at the edge hints at the shelf. */
function shelfCueRect() {
  const width = shelfHotZoneWidth();
  const top = Math.max(136, 0.22 * innerHeight);
  const height = Math.min(390, innerHeight - top - 142);
  return { left: innerWidth - width, top, width, height, right: innerWidth, bottom: top + height };
}

function shelfCueCenter() {
  const { left, top, width, height } = shelfCueRect();
  return { x: left + 0.58 * width, y: top + 0.5 * height };
}
