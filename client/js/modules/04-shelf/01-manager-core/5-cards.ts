// The cards: how they're made, and what is painted on them.

const SHELF_CARD_WIDTH = 720;
const SHELF_CARD_HEIGHT = 360;
/**
 * The same two-to-one shape as the canvas, so the picture isn't stretched on its plane.
 */
const SHELF_CARD_SIZE = [2.05, 1.025] as const;
const SHELF_CARD_COVER = { x: 24, y: 22, size: 316, radius: 26 };
const SHELF_BUILD_STEP_MS = 7;

// ---- Making ----

function buildShelfCard(index: number): ShelfCard {
  const { selectedIdx, centerSmooth, group, items } = shelfRack;
  const plane = makeShelfPlane(SHELF_CARD_WIDTH, SHELF_CARD_HEIGHT, ...SHELF_CARD_SIZE, 0.96);
  const item = items.at(index);
  // Planes ignore depth, so the drawing order decides which card covers another, and
  // `pickShelfFace` reads the same number to find the front one.
  plane.mesh.renderOrder = 50 + index;
  plane.mesh.userData.action = shelfCardAction(item);
  group!.add(plane.mesh);
  return {
    ...plane,
    item,
    index,
    isCenter: Math.abs(index - centerSmooth) < 0.5,
    selected: index === selectedIdx,
    floatMix: 0,
    fxPulse: 0,
    dofBlur: 0,
    dofBucket: -1,
    drawKey: '',
    stale: true,
    coverShare: 0,
  };
}

/** Has a card show the item that stands at its place now. */
function rebindShelfCard(card: ShelfCard, index: number): void {
  // An empty key here means the card was just given another place or was never painted: the old
  // item's lift mustn't carry over. A card that stays keeps its lift.
  if (!card.drawKey) card.floatMix = 0;
  card.item = shelfRack.items.at(index);
  card.selected = index === shelfRack.selectedIdx;
  card.isCenter = Math.abs(index - shelfRack.centerSmooth) < 0.5;
  card.mesh.userData.action = shelfCardAction(card.item);
  card.mesh.renderOrder = 50 + index;
  // Even a card that keeps its place may have a changed item. Looking again costs little, since
  // `drawShelfCard` compares keys before it paints.
  card.stale = true;
}

/** Has the graphics card take the picture now rather than in the frame that first shows it. */
function warmTextureUpload(texture: THREE.Texture): void {
  try {
    renderer.initTexture(texture);
  } catch {} // it's taken when it's shown
}

/** Makes the cards from `start` to `end` between frames, a few at a time. */
function scheduleQueuedCardBuild(start: number, end: number): void {
  const job = { next: start, end };
  // The job object is its own token: a later call or a cancel puts something else here, and a step
  // still waiting for the old job then quits without building.
  shelfRack.cardBuildQueue = job;
  const step = () => {
    if (job !== shelfRack.cardBuildQueue || !shelfRack.group) return;
    const startedAt = performance.now();
    for (let built = 0; built < 2 && job.next <= end; built++) {
      // The first card is built however long it takes, so each step gets on. If it took 9 ms, the
      // second waits for the next step.
      if (built && performance.now() - startedAt >= SHELF_BUILD_STEP_MS) break;
      const card = buildShelfCard(job.next++);
      shelfRack.cards.push(card);
      // Painting reads the dimming, so that comes first; the upload comes last, when the canvas
      // holds the finished face.
      dimShelfCard(card);
      drawShelfCard(card);
      placeShelfCard(card);
      warmTextureUpload(card.texture);
    }
    if (job.next <= end) scheduleAnalysisTask(step, 180);
    else shelfRack.cardBuildQueue = null;
  };
  scheduleAnalysisTask(step, 180);
}

function cancelCardBuildQueue(): void {
  shelfRack.cardBuildQueue = null;
}

function disposeRenderedCards(): void {
  // This has to come first: a waiting step would otherwise add cards to the emptied shelf.
  cancelCardBuildQueue();
  for (const card of shelfRack.cards.splice(0)) disposeShelfPlane(card);
  shelfRack.renderedStart = -1;
}

// ---- When a face is painted ----

function cardDrawSignature({ item, isCenter, selected, dofBucket, coverShare }: ShelfCard): string {
  const { settings, resolution } = shelfLook;
  const { accent, bgOpacity } = settings;
  // The beat counts in whole steps, so small changes don't repaint the card: bass 0.5 and
  // beatPulse 0.4 give 6 × 0.84 = 5.04, thus 5. Away from the middle it's 0, and the music alone
  // repaints nothing there.
  const pulse = isCenter ? Math.round(6 * (bass + 0.85 * beatPulse)) : 0;
  const { type, title, sub, tag, playlistId, podcastKey, queueIndex, cover } = item;
  const content = [type, title, sub, tag, playlistId, podcastKey, queueIndex, cover, shelfCoverState(cover)];
  const look = [Number(isCenter), Number(selected), dofBucket, pulse, accent, bgOpacity, resolution, coverShare];
  return [...content, ...look].join('|');
}

/** Paints the card's face, unless it shows just that already. */
function drawShelfCard(card: ShelfCard): boolean {
  card.stale = false;
  askForShelfCover(card.item.cover, markCoverCardsStale);
  // Before the key is made, because the key contains the share, and before `drawKey` is set,
  // because an empty one shows a loaded cover in full at once. On a painted card a late cover
  // takes five calls, 0.2 each.
  fadeShelfCover(card, card.item.cover);
  const key = cardDrawSignature(card);
  // False tells `paintStaleFaces` that this card used up none of the frame's paintings.
  if (key === card.drawKey) return false;
  card.drawKey = key;
  paintShelfCard(card);
  return true;
}

// The cards may have come to show other covers since it was asked for.
function markCoverCardsStale(cover: string): void {
  for (const card of shelfRack.cards) if (card.item.cover === cover) card.stale = true;
}

// ---- The face ----

function paintShelfCard(card: ShelfCard): void {
  const { ctx, item, isCenter, selected, dofBlur } = card;
  const { accent, bgOpacity } = shelfLook.settings;
  const playing = isPlayingShelfItem(item);
  const W = SHELF_CARD_WIDTH;
  const H = SHELF_CARD_HEIGHT;
  // Afterwards the context is scaled, so all places below are in 720 by 360 units, even when the
  // canvas is 1440 by 720.
  clearShelfFace(card, W, H);

  traceRoundRect(ctx, 18, 18, 684, 324, 32);
  ctx.fillStyle = `rgba(0,0,0,${bgOpacity.toFixed(3)})`;
  ctx.fill();
  ctx.fillStyle = diagonalGradient(ctx, 0, 0, W, H, [0, whiteInk(0.1)], [1, whiteInk(0.018)]);
  ctx.fill();
  ctx.strokeStyle = playing ? shelfAccentRgba(0.72) : whiteInk(0.14);
  ctx.lineWidth = playing ? 1.8 + 0.28 * Math.sin(3 * uniforms.uTime.value) + 1.2 * bass : 1.1;
  ctx.stroke();

  if (selected) {
    // Saved and restored so that the glow doesn't spread to everything drawn after it.
    ctx.save();
    traceRoundRect(ctx, 20, 20, 680, 320, 30);
    ctx.strokeStyle = shelfAccentRgba(0.72);
    ctx.lineWidth = 2.2;
    ctx.shadowColor = shelfAccentRgba(0.58);
    ctx.shadowBlur = 18 * shelfLook.resolution; // in pixels, whatever the scale
    ctx.stroke();
    ctx.restore();
  }

  const { cover, title } = item;
  paintShelfCover(ctx, cover, title, SHELF_CARD_COVER, whiteInk(0.04), card.coverShare);

  ctx.fillStyle = playing ? shelfAccentRgba(0.92) : whiteInk(0.92);
  ctx.font = `700 17px ${SHELF_TEXT_FONT}`;
  ctx.fillText(item.tag, 366, 54);
  ctx.fillStyle = whiteInk(0.96);
  ctx.font = `700 30px ${SHELF_TEXT_FONT}`;
  fillWrappedText(ctx, title, 366, 96, 322, 36);
  ctx.fillStyle = whiteInk(0.52);
  ctx.font = `400 17px ${SHELF_TEXT_FONT}`;
  fillWrappedText(ctx, item.sub, 366, 174, 322, 24);

  ctx.strokeStyle = playing ? shelfAccentRgba(0.9) : whiteInk(0.3);
  ctx.lineWidth = 3.5;
  ctx.beginPath();
  ctx.moveTo(366, 320);
  // The bar follows the bass: 0.25 makes it 160 long, and from 0.5625 on it stays at 260.
  ctx.lineTo(366 + Math.min(260, 80 + 320 * bass), 320);
  ctx.stroke();

  if (isCenter && item.type === 'playlist') {
    paintShelfPlaylistButtons(ctx, accent);
  } else if (isCenter && item.type === 'queue') {
    ctx.fillStyle = shelfAccentRgba(0.84);
    ctx.font = `600 14px ${SHELF_UI_FONT}`;
    ctx.fillText('点击播放', 366, 289);
  }

  // Painted last, so the shade covers text and cover alike; a `dofBlur` of 0.5 gives an alpha of
  // 0.09.
  if (dofBlur > 0.12) {
    traceRoundRect(ctx, 18, 18, 684, 324, 32);
    ctx.fillStyle = `rgba(0,0,0,${Math.min(0.28, 0.18 * dofBlur).toFixed(3)})`;
    ctx.fill();
  }
}

// A click looks for them at these places.
function paintShelfPlaylistButtons(ctx: CanvasRenderingContext2D, accent: string): void {
  // Hits count upwards from the lower edge: this button's top at 264 is a `uv.y` of 1 - 264 / 360,
  // about 0.27.
  traceRoundRect(ctx, 366, 264, 138, 38, 18);
  ctx.fillStyle = diagonalGradient(ctx, 366, 264, 138, 0, ...shelfButtonShades(0.55));
  ctx.fill();
  ctx.strokeStyle = shelfAccentRgba(0.44);
  ctx.lineWidth = 1.1;
  ctx.stroke();
  ctx.fillStyle = readableInkForHex(accent);
  ctx.font = `800 14px ${SHELF_UI_FONT}`;
  ctx.fillText('▶ 播放歌单', 391, 288);

  traceRoundRect(ctx, 516, 264, 104, 38, 18);
  ctx.fillStyle = whiteInk(0.055);
  ctx.fill();
  ctx.strokeStyle = whiteInk(0.14);
  ctx.stroke();
  ctx.fillStyle = whiteInk(0.78);
  ctx.font = `700 14px ${SHELF_UI_FONT}`;
  ctx.fillText('详情', 550, 288);
}

/** White that takes on the accent colour towards the right. */
function shelfButtonShades(middle: number): [number, string][] {
  return [
    [0, whiteInk(0.88)],
    [middle, shelfAccentRgba(0.94)],
    [1, shelfAccentRgba(0.58)],
  ];
}

/** Two lines at most, each filled as far as it goes. */
function fillWrappedText(
  ctx: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  maxWidth: number,
  lineHeight: number,
): void {
  const lines = [''];
  // Goes by code points, so an emoji made of a surrogate pair isn't cut in half.
  for (const char of text) {
    const line = lines.at(-1)!;
    // An empty line takes its first character even if that is too wide; what doesn't fit on the
    // second line is dropped.
    if (!line || ctx.measureText(line + char).width <= maxWidth) lines[lines.length - 1] = line + char;
    else if (lines.length < 2) lines.push(char);
    else break;
  }
  lines.forEach((line, i) => ctx.fillText(line, x, y + i * lineHeight));
}
