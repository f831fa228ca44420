// The song list itself: opening and closing, scrolling, what lies under the pointer, and playing from a row.

// How often the loading state moves on, and how often the middle row is checked for a like given elsewhere.
const CONTENT_LOADING_STEP = 1 / 30;
const CONTENT_CHECK_STEP = 0.25;

/**
 * The object holds nothing itself: its operations work on shelfList, so a second manager would
 * steer the same list.
 */
function makeContentListManager(): ShelfContentList {
  return {
    isOpen: () => shelfList.isOpen,
    refreshTheme: refreshContentTheme,
    open: openContentList,
    close: closeContentList,
    update: updateContentList,
    scrollBy: scrollContentList,
    // The live array, not a copy; closing the list puts a new one in its place.
    getRows: () => shelfList.rows,
    // Follows the eased middle, not the target: while the list glides from 3 to 5 and has reached
    // 3.4, this gives 3.
    getCenterIdx: () => Math.round(shelfList.centerSmooth),
    pulseRow: pulseContentRow,
    raycastRows: raycastContentRows,
    pickRowAtScreen: pickContentRowAtScreen,
    raycastPanel: raycastContentPanel,
    screenContainsPanel: contentPanelContains,
    playRow: playContentRow,
  };
}

// ---- Opening and closing ----

async function openContentList(playlistId: string, title: string, fromCard: ShelfCard): Promise<void> {
  const list = shelfList;
  const id = String(playlistId ?? '');
  // Has to come before the fields below are set, since it puts card, kind and source back to
  // empty. It also raises the token that loadFirstContentPage takes at its start.
  resetContentList();
  refreshShelfLook();
  list.isOpen = true;
  list.title = title || '';
  list.card = fromCard;
  list.openAnimAt = list.rowAnimAt = uniforms.uTime.value;
  list.kind = id.startsWith('podcast:') ? 'podcast' : 'playlist';
  // Without a source, loadFirstContentPage asks the podcast address and loadMoreContentRows does
  // nothing.
  list.source = list.kind === 'podcast' ? null : playlistQueueSource(id);
  // Opening another card without closing keeps the group, the panel and the rows, and fills them
  // anew.
  if (!list.group) {
    list.group = new THREE.Group();
    list.group.renderOrder = 320;
    scene.add(list.group);
  }
  placeShelfDetailAtStart(list.group);
  // A failure to paint the loading state is only logged, so that the songs are still asked for.
  try {
    setContentSongs([{ name: '加载中…', artist: '' }]);
    drawShelfPanel();
    syncContentRows(true);
  } catch (error) {
    console.warn('[ShelfContentLoadingRender]', id, error);
  }
  await loadFirstContentPage(id);
}

/** Back to an empty list; whatever was asked for before no longer counts. */
function resetContentList(): void {
  clearTimeout(shelfList.warmTimer);
  // Open state, title, group, panel and rows aren't touched. A load begun under token 4 finds 5
  // when its answer comes and drops it; loadingMore is already false again, so the new list can
  // load its own pages.
  Object.assign(shelfList, emptyContentList(), { requestToken: shelfList.requestToken + 1 });
}

/** A single row that says why there are no others. */
function showContentPlaceholder(name: string, label: string): void {
  try {
    setContentSongs([{ name, artist: '' }]);
    showLoadedContent();
  } catch (error) {
    console.warn(label, name, error);
  }
}

/** Lets what has been loaded come in. */
function showLoadedContent(): void {
  const list = shelfList;
  list.centerTarget = list.centerSmooth = 0;
  list.rowAnimAt = uniforms.uTime.value;
  const { rowDuration } = shelfLook.layout.detail;
  if (list.group) tweenShelfListValue(list.group, 'rowSettle', rowDuration + 0.04, 'expo.out');
  // Needed because a placeholder may replace the loading row: start 0 and one row both times, so
  // syncContentRows would otherwise see no change and keep the old song.
  list.rowsDirty = true;
  drawShelfPanel();
  // The rows come in one after another, so they needn't all be painted in this frame.
  syncContentRows(false);
}

function closeContentList(): void {
  const { group, panel, rows } = shelfList;
  shelfList.isOpen = false;
  resetContentList();
  // The fields are let go before the fade begins, so a list opened meanwhile builds its own group
  // and the old one disposes of its planes by itself.
  shelfList.group = null;
  shelfList.panel = null;
  shelfList.rows = [];
  shelfList.renderedStart = -1;
  if (group) animateContentListAway(group, panel ? [...rows, panel] : rows);
}

function animateContentListAway(group: THREE.Group, planes: ShelfPlane[]): void {
  const dispose = () => {
    group.removeFromParent();
    planes.forEach(disposeShelfPlane);
  };
  if (typeof gsap === 'undefined') {
    dispose();
    return;
  }
  const { closeDuration: duration, intro } = shelfLook.layout.detail;
  const { x, y, z } = group.position;
  const ease = 'power2.in';
  // Stops an entrance that is still running, so that it doesn't compete with the way out.
  gsap.killTweensOf([group.position, group.scale, group.userData]);
  gsap.to(group.scale, { x: 0.965, y: 0.965, z: 0.965, duration, ease });
  gsap.to(group.position, { x: x + 0.18 * intro, y: y - 0.02 * intro, z: z - 0.1 * intro, duration, ease });
  const materials = planes.map(({ mesh }) => mesh.material);
  // The fade takes 0.88 of the closing time, at least 0.06 seconds, and the planes are disposed of
  // when it ends. With 0.4 seconds that is after 0.352, when the list can no longer be seen.
  gsap.to(materials, { opacity: 0, duration: Math.max(0.06, 0.88 * duration), ease, onComplete: dispose });
}

// ---- Rows ----

function makeContentRow(index: number): ShelfContentRow {
  const plane = makeShelfPlane(...SHELF_ROW_CANVAS, ...SHELF_ROW_SIZE, 0.96);
  plane.mesh.renderOrder = 240 + index;
  // Needs an open group and an index inside the list; syncContentRows returns early when there's
  // no group.
  shelfList.group!.add(plane.mesh);
  const song = shelfList.tracks[index];
  const lastCenter = index === Math.round(shelfList.centerSmooth);
  // An empty drawKey keeps the row invisible in placeContentRow until it has been painted once.
  return { ...plane, song, index, fxPulse: 0, lastCenter, drawKey: '', stale: true, coverShare: 0 };
}

/** Has a row show the song that stands at its place now. */
function rebindContentRow(row: ShelfContentRow, index: number): void {
  row.song = shelfList.tracks[index];
  // The same test as in placeContentRow, so a row bound anew isn't marked stale again just for its
  // place.
  row.lastCenter = Math.abs(index - shelfList.centerSmooth) < 0.5;
  row.stale = true;
}

/** Brings the rows in line with the list and its middle; with `force` they're painted at once. */
function syncContentRows(force: boolean): void {
  const list = shelfList;
  if (!list.group) return;
  // Built around the target, not the eased middle, so rows already exist where the list is
  // heading. `end` is included: 3 to 13 makes 11 rows.
  const { start, end } = shelfRenderWindow(list.centerTarget, list.tracks.length);
  if (list.rowsDirty || start !== list.renderedStart || list.rows.length !== end - start + 1) {
    list.renderedStart = start;
    list.rowsDirty = false;
    moveShelfFaces(list.rows, start, end, rebindContentRow, makeContentRow);
  }
  if (force) list.rows.forEach(drawContentRow);
}

function refreshContentTheme(): void {
  if (!shelfList.isOpen || !shelfList.group) return;
  // Binds the rows again and so marks them stale; the signature contains accent, opacity and
  // resolution, so changed settings lead to a repaint.
  shelfList.rowsDirty = true;
  drawShelfPanel();
  syncContentRows(true);
}

function updateContentList(): void {
  const list = shelfList;
  // `rows` is read before syncContentRows and used after it, so moving the faces must change this
  // array in place.
  const { group, rows } = list;
  if (!list.isOpen || !group) return;
  const now = uniforms.uTime.value;
  placeShelfDetail(group);
  list.centerSmooth = easeShelfCenter(list.centerSmooth, list.centerTarget, 0.18);

  if (isLoadingContent() && now - list.loadingDrawnAt >= CONTENT_LOADING_STEP) {
    list.loadingDrawnAt = now;
    // Dirty rows are bound again, which marks them stale and lets the skeleton's light move on.
    list.panelDirty = list.rowsDirty = true;
  }
  if (list.panelDirty) drawShelfPanel();
  if (now - list.rowsCheckedAt >= CONTENT_CHECK_STEP) {
    list.rowsCheckedAt = now;
    // This only has the signature compared; the row is painted again if its like or something else
    // in the key has changed.
    for (const row of rows) if (row.lastCenter) row.stale = true;
  }
  syncContentRows(false);
  paintStaleFaces(rows, list.centerSmooth, drawContentRow);
  prefetchContentCoversAround(list.centerTarget);
  maybeLoadMoreContentRows('update');

  const { openDuration } = shelfLook.layout.detail;
  const reveal = easedShelfStep((now - list.openAnimAt) / openDuration);
  if (list.panel) list.panel.mesh.material.opacity = 0.86 * reveal * shelfLook.settings.opacity;
  // Comes after painting, so a row that has just got its first face shows in this frame. A change
  // of the middle noticed here is painted in a later one.
  rows.forEach(placeContentRow);
}

// ---- Scrolling and playing ----

function scrollContentList(rows: number): void {
  const list = shelfList;
  if (!list.tracks.length) return;
  noteShelfStep();
  // Steps may be fractions: from 4.3 by 0.4 to 4.7 the rounded place goes from 4 to 5 and the tick
  // sounds; from 4.0 to 4.4 it doesn't.
  const before = Math.round(list.centerTarget);
  list.centerTarget = clampRange(list.centerTarget + rows, 0, list.tracks.length - 1);
  const index = Math.round(list.centerTarget);
  // Before the search below, so that the row scrolled to has been made.
  syncContentRows(false);
  // Scrolling lifts the wait after a failed page: it may be asked for at once, and another failure
  // is shown to the user again.
  list.retryAt = 0;
  maybeLoadMoreContentRows('scroll');
  if (index !== before) playShelfSelectTick(rows, 'row');
  const row = list.rows.find(candidate => candidate.index === index);
  pulseObjectValue(row, 'fxPulse', 0.48, 0.36);
}

function pulseContentRow(row?: ShelfContentRow | null, amount?: number): void {
  pulseObjectValue(row, 'fxPulse', amount, 0.42);
}

/** Makes the list the queue and starts at the row. */
function playContentRow(row?: ShelfContentRow | null): void {
  if (!row) return;
  pulseObjectValue(row, 'fxPulse', 1, 0.34);
  const { song, index } = row;
  const { tracks, source, title, kind, totalCount, nextOffset, hasMore } = shelfList;
  if (isPodcastRadioEntry(song)) {
    loadPodcastRadioIntoQueue(song.id || song.radioId, true, song.name || title);
    safeShelfCloseContent('content-play-podcast-radio');
    return;
  }
  const seedTracks = tracks.filter(({ id }) => id).map(cloneSong);
  // Counts again without the entries that have no id, as seedTracks lacks them: for index 3 with
  // one such entry before it, the start is 2. A lone placeholder gives -1 and nothing plays.
  const startIndex = tracks.slice(0, index + 1).filter(({ id }) => id).length - 1;
  if (startIndex < 0 || (kind === 'playlist' && !source?.id)) return;
  const opts = { seedTracks, startIndex, total: totalCount, nextOffset, hasMore, preserveHomeState: true };
  const loading = source
    ? loadPlaylistIntoQueueById(source.requestId, true, title, opts)
    : queuePodcastPrograms(seedTracks, 'podcast-collection-voice', title, true, startIndex);
  Promise.resolve(loading as unknown).catch(error => console.warn('[ContentPlayRow]', error));
  // Closes without waiting for the queue. That works because the list's values were read above,
  // before closing resets them.
  safeShelfCloseContent('content-play-row');
}

// ---- Under the pointer ----

function raycastContentRows(raycaster: THREE.Raycaster): ShelfRowHit | null {
  const hit = raycastShelfFaces(shelfList.rows, raycaster);
  return hit && { row: hit.face, uv: hit.uv };
}

function pickContentRowAtScreen(x: number, y: number): ShelfRowHit | null {
  const hit = pickShelfFace(shelfList.rows, x, y, 24, 16);
  return hit && { row: hit.face, uv: hit.uv, screenPick: true };
}

function raycastContentPanel(raycaster: THREE.Raycaster): THREE.Intersection | null {
  const mesh = shelfList.panel?.mesh;
  // The group is moved in each frame, and a raycast uses world matrices; this brings the panel's
  // and its parents' up to date first.
  mesh?.updateWorldMatrix(true, false);
  return (mesh && raycaster.intersectObject(mesh, false)[0]) ?? null;
}

function contentPanelContains(x: number, y: number): boolean {
  const { panel } = shelfList;
  return !!panel && !!shelfPlaneUvAt(panel.mesh, x, y, 42, 42);
}
