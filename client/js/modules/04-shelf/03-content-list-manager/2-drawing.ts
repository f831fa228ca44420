// What is painted on the panel and on the rows.

const SHELF_PANEL_CANVAS = [900, 1024] as const;
/**
 * In scene units, with nearly the proportions of the canvas (0.868 against 0.879), so the painting
 * is hardly stretched.
 */
const SHELF_PANEL_SIZE = [2.62, 3.02] as const;
const SHELF_ROW_CANVAS = [800, 104] as const;
/**
 * The width also limits the list's size on a phone: widestShelfDetail divides by it, so a wider
 * row shrinks the whole list there.
 */
const SHELF_ROW_SIZE = [2.5, 0.36] as const;
const SHELF_PANEL_COVER = { x: 728, y: 56, size: 96, radius: 22 };
/**
 * The cover ends at 84 + 54 = 138 and paintContentRow starts the text at 154; a larger cover needs
 * that place moved too.
 */
const SHELF_ROW_COVER = { x: 84, y: 25, size: 54, radius: 13 };

// ---- Songs and placeholders ----

function isPodcastRadioEntry({ type }: Song): boolean {
  return type === 'podcast-radio';
}

/**
 * Placeholder rows have a name but no id, so they aren't counted as songs and get no buttons.
 */
function isPlayableEntry(song: Song): boolean {
  return !!song.id && !isPodcastRadioEntry(song);
}

/**
 * The wording itself is the mark: "加载中…" from openContentList matches, while "歌单加载失败" doesn't, so
 * a failed list no longer counts as loading.
 */
function isLoadingLabel(text?: string): boolean {
  return /加载中|正在载入/.test(text ?? '');
}

function isLoadingContent(): boolean {
  const { tracks } = shelfList;
  return tracks.length === 1 && isLoadingLabel(tracks[0].name);
}

/** As much of the text as fits, with dots for the rest. */
function ellipsizeCanvasText(ctx: CanvasRenderingContext2D, text: string | undefined, maxWidth: number): string {
  const whole = text ?? '';
  const fits = (shown: string) => ctx.measureText(shown).width <= maxWidth;
  if (fits(whole)) return whole;
  // Halves the range between a length taken as fitting and one known to be too long. With 10
  // characters of which 6 fit beside the dots, it tries 5 (fits), 7 (too long) and 6 (fits), and
  // stops at 6. Length 1 is never measured, so one character and the dots come back even where
  // they're too wide.
  let kept = 1;
  let tooMany = whole.length;
  while (tooMany - kept > 1) {
    const length = (kept + tooMany) >> 1;
    if (fits(`${whole.slice(0, length)}...`)) kept = length;
    else tooMany = length;
  }
  return `${whole.slice(0, kept)}...`;
}

// ---- Panel ----

function ensureShelfPanel(): void {
  const list = shelfList;
  // Made once for each group. closeContentList gives the panel away and clears the field, so the
  // next opening gets a fresh one.
  if (list.panel || !list.group) return;
  list.panel = makeShelfPlane(...SHELF_PANEL_CANVAS, ...SHELF_PANEL_SIZE, 0.86);
  // Rows stand at a depth of about 0.6 and have render orders from 240 up, so the panel stays
  // behind them in both respects.
  list.panel.mesh.position.set(-0.02, 0, 0.2);
  list.panel.mesh.renderOrder = 232;
  list.group.add(list.panel.mesh);
}

function contentCountLine(): string {
  const { kind, tracks, totalCount, loadingMore } = shelfList;
  if (kind === 'podcast') {
    // Counts by id alone, so whole radios are included here; the playlist count below leaves them
    // out.
    const count = tracks.filter(({ id }) => id).length;
    return count ? `${count} 项播客内容` : isLoadingContent() ? '正在载入' : '暂无播客内容';
  }
  const count = tracks.filter(isPlayableEntry).length;
  // With 50 playable songs of 120 this reads "50/120 loaded". The total is 0 until the first page
  // has answered, so a list that is still opening falls through to the next line.
  if (totalCount > count) return `${count}/${totalCount} ${loadingMore ? 'loading' : 'loaded'}`;
  return count ? `${count} 首歌曲` : isLoadingContent() ? '正在载入' : '暂无可播放歌曲';
}

function drawShelfPanel(): void {
  ensureShelfPanel();
  const { panel, title, card } = shelfList;
  if (!panel) return;
  // Cleared before painting, so that a request raised meanwhile, or later by the cover's callback,
  // isn't wiped out.
  shelfList.panelDirty = false;
  const { ctx } = panel;
  const { bgOpacity } = shelfLook.settings;
  const [W, H] = SHELF_PANEL_CANVAS;
  const black = (alpha: number) => `rgba(0,0,0,${alpha.toFixed(3)})`;
  clearShelfFace(panel, W, H);
  traceRoundRect(ctx, 24, 28, 852, 968, 34);
  ctx.fillStyle = diagonalGradient(
    ctx,
    0,
    0,
    W,
    H,
    [0, black(Math.min(0.98, bgOpacity + 0.02))],
    [0.42, black(bgOpacity)],
    [1, black(Math.max(0.2, bgOpacity - 0.04))],
  );
  ctx.fill();
  ctx.strokeStyle = whiteInk(0.16);
  ctx.lineWidth = 1.4;
  ctx.stroke();

  ctx.fillStyle = 'rgba(255,246,220,0.94)';
  ctx.font = `800 38px ${SHELF_UI_FONT}`;
  // 590 pixels from 72 on: the title ends by 662, clear of the cover at 728.
  ctx.fillText(ellipsizeCanvasText(ctx, title || '歌单详情', W - 310), 72, 92);
  ctx.fillStyle = shelfAccentRgba(0.62);
  ctx.font = `500 18px ${SHELF_UI_FONT}`;
  ctx.fillText(contentCountLine(), 74, 128);

  const cover = card?.item.cover ?? '';
  askForShelfCover(cover, () => (shelfList.panelDirty = true));
  paintShelfCover(ctx, cover, card?.item.title ?? title, SHELF_PANEL_COVER, whiteInk(0.06));

  // Swings between 0 and 0.72 with the scene's clock, which keeps the gradient's stops in order:
  // at 0.72 the bright one lies at 0.86. The light moves only when the panel is repainted, so it
  // runs while loading and otherwise rests between repaints.
  const sweep = 0.72 * (0.5 + 0.5 * Math.sin(1.7 * uniforms.uTime.value));
  ctx.fillStyle = diagonalGradient(
    ctx,
    70,
    0,
    750,
    0,
    [0, shelfAccentRgba(0)],
    [Math.max(0.01, sweep), shelfAccentRgba(0.14)],
    [Math.min(0.99, sweep + 0.14), shelfAccentRgba(0.56)],
    [1, shelfAccentRgba(0)],
  );
  ctx.fillRect(72, 154, 756, 2);
}

// ---- Rows ----

function contentRowSignature({ song, index, lastCenter, coverShare }: ShelfContentRow): string {
  const { settings, resolution } = shelfLook;
  const { accent, bgOpacity } = settings;
  const cover = songCoverSrc(song, 80);
  // Whatever changes the look of a painted row has to be part of this key, or drawContentRow will
  // skip the repaint. The pulse is missing because it acts on the mesh, not on the canvas.
  const content = [index, song.id, song.type, song.name, song.artist, cover, shelfCoverState(cover), coverShare];
  // The like counts only for the middle row, since no other shows the heart.
  return [...content, lastCenter, lastCenter && isSongLiked(song), accent, bgOpacity, resolution].join('|');
}

/** Paints the row's face, unless it shows just that already. */
function drawContentRow(row: ShelfContentRow): boolean {
  // Cleared first, so that a cover's callback can mark the row again without the mark being lost.
  row.stale = false;
  const cover = songCoverSrc(row.song, 80);
  askForShelfCover(cover, markCoverRowsStale);
  fadeShelfCover(row, cover);
  const loading = isLoadingContent();
  // Taken after the fade step, because the signature contains coverShare.
  const key = loading ? 'loading' : contentRowSignature(row);
  // A loading row is painted each time: its running light depends on the clock, which the key
  // doesn't contain.
  if (key === row.drawKey && !loading) return false;
  row.drawKey = key;
  paintContentRow(row);
  return true;
}

// The rows may have come to show other covers since it was asked for.
function markCoverRowsStale(cover: string): void {
  for (const row of shelfList.rows) if (songCoverSrc(row.song, 80) === cover) row.stale = true;
}

function paintContentRow(row: ShelfContentRow): void {
  const { ctx, song, index, lastCenter } = row;
  const [W, H] = SHELF_ROW_CANVAS;
  const radio = isPodcastRadioEntry(song);
  const playable = isPlayableEntry(song);
  const ready = playable || radio;
  clearShelfFace(row, W, H);
  paintContentRowGround(ctx, lastCenter);

  ctx.fillStyle = lastCenter ? shelfAccentRgba(0.95) : whiteInk(0.34);
  ctx.font = `700 18px ${SHELF_TEXT_FONT}`;
  ctx.fillText(String(index + 1).padStart(2, '0'), 32, 52);

  const cover = songCoverSrc(song, 80);
  // A placeholder without a cover leaves no gap for one; its text moves left to 82.
  const hasCover = ready || !!cover;
  if (hasCover) {
    const background = lastCenter ? shelfAccentRgba(0.12) : whiteInk(0.07);
    paintShelfCover(ctx, cover, song.name ?? '', SHELF_ROW_COVER, background, row.coverShare);
  }
  const x = hasCover ? 154 : 82;

  // The playable test comes first, so a real song whose name contains the loading words is still
  // painted as a song.
  if (!playable && isLoadingLabel(song.name)) {
    paintContentSkeleton(ctx, x);
    return;
  }
  const firstButton = radio ? 656 : 500;
  // Text ends 24 pixels before the first button: 500 - 24 - 154 = 322 for a song, 478 for a radio.
  // Rows without buttons have 800 - 154 - 42 = 604.
  const maxWidth = lastCenter && ready ? firstButton - 24 - x : W - x - 42;
  ctx.fillStyle = lastCenter ? 'rgba(255,247,224,0.96)' : whiteInk(0.8);
  ctx.font = `${lastCenter ? '800 24px' : '600 20px'} ${SHELF_UI_FONT}`;
  ctx.fillText(ellipsizeCanvasText(ctx, song.name, maxWidth), x, 44);
  ctx.fillStyle = whiteInk(lastCenter ? 0.88 : 0.64);
  ctx.font = `500 15px ${SHELF_UI_FONT}`;
  ctx.fillText(ellipsizeCanvasText(ctx, song.artist, maxWidth), x, 72);

  if (!lastCenter || !ready) return;
  if (!radio) paintContentRowActions(ctx, song);
  paintContentPlayButton(ctx);
}

function paintContentRowGround(ctx: CanvasRenderingContext2D, isCenter: boolean): void {
  const [W, H] = SHELF_ROW_CANVAS;
  const { bgOpacity } = shelfLook.settings;
  // The middle row stays nearly opaque however transparent the shelf is set: at a setting of 0.5
  // its first stop is still 0.96.
  const solid = Math.max(bgOpacity, 0.92);
  ctx.save();
  traceRoundRect(ctx, 14, 10, 772, 84, 22);
  ctx.fillStyle = isCenter
    ? diagonalGradient(
        ctx,
        0,
        0,
        W,
        H,
        [0, `rgba(8,14,24,${Math.min(0.985, solid + 0.04)})`],
        [0.48, `rgba(0,0,0,${Math.min(0.985, solid + 0.03)})`],
        [1, `rgba(0,0,0,${Math.min(0.98, solid + 0.015)})`],
      )
    : diagonalGradient(
        ctx,
        0,
        0,
        W,
        H,
        [0, `rgba(16,16,20,${Math.max(0.2, bgOpacity - 0.02)})`],
        [1, `rgba(0,0,0,${Math.max(0.2, bgOpacity - 0.04)})`],
      );
  if (isCenter) {
    ctx.shadowColor = shelfAccentRgba(0.2);
    // A canvas doesn't scale shadow blur with its transform, so the resolution has to be
    // multiplied in by hand.
    ctx.shadowBlur = 18 * shelfLook.resolution;
  }
  ctx.fill();
  // Drops the shadow before the outline is drawn. The path isn't part of the saved state, so the
  // stroke below still follows the same rectangle.
  ctx.restore();
  ctx.strokeStyle = isCenter ? shelfAccentRgba(0.48) : whiteInk(0.1);
  ctx.lineWidth = isCenter ? 1.6 : 1;
  ctx.stroke();
}

// Bars where the text will be, with a light running over them.
function paintContentSkeleton(ctx: CanvasRenderingContext2D, x: number): void {
  ctx.fillStyle = 'rgba(255,247,224,0.88)';
  ctx.font = `700 22px ${SHELF_UI_FONT}`;
  ctx.fillText('正在载入歌单', x, 42);
  const flow = 0.85 * uniforms.uTime.value;
  [330, 250, 180].forEach((width, i) => {
    // One run takes 1 / 0.85, about 1.2 seconds; each lower bar is 0.14 of a run ahead of the one
    // above.
    const light = (flow + 0.14 * i) % 1;
    traceRoundRect(ctx, x, 58 + 13 * i, width, 7, 4);
    ctx.fillStyle = diagonalGradient(
      ctx,
      x,
      0,
      width,
      0,
      [0, whiteInk(0.08)],
      [Math.max(0, light - 0.18), shelfAccentRgba(0.1)],
      [Math.min(0.99, light), shelfAccentRgba(0.34)],
      [1, whiteInk(0.08)],
    );
    ctx.fill();
  });
}

// Like, collect and play next. A click looks for them at these places.
function paintContentRowActions(ctx: CanvasRenderingContext2D, song: Song): void {
  const paintButton = (x: number, fill: string | CanvasGradient, stroke: string) => {
    // Buttons are 44 wide and 8 apart, from 500, 552 and 604, which leads up to the play button at
    // 656.
    traceRoundRect(ctx, x, 30, 44, 44, 15);
    ctx.fillStyle = fill;
    ctx.fill();
    ctx.strokeStyle = stroke;
    ctx.lineWidth = 1.1;
    ctx.stroke();
  };
  const liked = isSongLiked(song);
  paintButton(
    500,
    liked ? 'rgba(255,122,144,0.18)' : whiteInk(0.075),
    liked ? 'rgba(255,122,144,0.52)' : whiteInk(0.14),
  );
  drawCanvasHeart(ctx, 522, 54, 20, liked ? '#ff7a90' : whiteInk(0.76));

  const collectFill = diagonalGradient(ctx, 552, 30, 44, 44, [0, whiteInk(0.08)], [1, shelfAccentRgba(0.075)]);
  paintButton(552, collectFill, shelfAccentRgba(0.22));
  // Keeps the round line ends and joins from reaching what is painted on this canvas afterwards.
  ctx.save();
  ctx.lineCap = ctx.lineJoin = 'round';
  ctx.strokeStyle = shelfAccentRgba(0.72);
  ctx.lineWidth = 2.35;
  // Path coordinates belong to the row's canvas, not to the button: 574 is 552 + 22, the button's
  // middle. Moving a button means moving its path as well.
  ctx.stroke(new Path2D('M563 53V64H585V53M574 43V57M567 50H581'));

  const nextShades: [number, string][] = [
    [0, whiteInk(0.082)],
    [0.62, whiteInk(0.045)],
    [1, shelfAccentRgba(0.055)],
  ];
  paintButton(604, diagonalGradient(ctx, 604, 30, 44, 44, ...nextShades), shelfAccentRgba(0.24));
  ctx.strokeStyle = whiteInk(0.9);
  ctx.lineWidth = 2.8;
  ctx.stroke(new Path2D('M626 44V60M618 52H634'));
  ctx.restore();
}

function paintContentPlayButton(ctx: CanvasRenderingContext2D): void {
  traceRoundRect(ctx, 656, 28, 104, 48, 18);
  ctx.fillStyle = diagonalGradient(ctx, 656, 28, 104, 48, ...shelfButtonShades(0.56));
  ctx.fill();
  ctx.strokeStyle = shelfAccentRgba(0.42);
  ctx.lineWidth = 1.2;
  ctx.stroke();
  ctx.fillStyle = readableInkForHex(shelfLook.settings.accent);
  ctx.font = `700 15px ${SHELF_TEXT_FONT}`;
  ctx.fillText('播放', 692, 57);
}
