// The shelf itself: which cards are in the scene, how the user leafs through them, and what opening one does.

// ---- The window of drawn items ----

/** Brings the cards in line with the items around the target. Faces are painted in the frames that follow. */
function syncRenderedWindow(force: boolean, asyncBuild = false): void {
  const { group, items, cards, centerTarget, renderedStart } = shelfRack;
  if (!group) return;
  if (!items.length) {
    disposeRenderedCards();
    return;
  }
  const { start, end } = shelfRenderWindow(centerTarget, items.length);
  // An unchanged window is left alone unless force is set. A new item list needs that, because the
  // same range may then hold other items. Start 2 and end 8 call for 7 cards.
  if (!force && start === renderedStart && cards.length === end - start + 1) return;

  // Queued builds still aim at the old range, so they are dropped before the new one is taken up.
  cancelCardBuildQueue();
  shelfRack.renderedStart = start;
  // Only a shelf without cards is filled from the queue. Existing cards are moved to the new range
  // at once, whatever asyncBuild says.
  if (asyncBuild && !cards.length) {
    scheduleQueuedCardBuild(start, end);
    return;
  }
  moveShelfFaces(cards, start, end, rebindShelfCard, buildShelfCard);
}

function rebuildShelf(asyncCards = false): void {
  const rack = shelfRack;
  if (!rack.group) return;
  refreshShelfLook();
  cancelCardBuildQueue();
  rack.items = readShelfItems(rack.pane);
  rack.lastSig = shelfItemsSignature(rack.pane);
  rack.lastCardRedrawAt = -10;
  rack.lastCardPulseBucket = -1;
  const last = Math.max(0, rack.items.length - 1);
  // A queue is centred on the current song. Target and eased centre are set together, so the shelf
  // doesn't glide there. The cap covers an index beyond the list, and last is 0 when there are no
  // items.
  if (rack.items.isQueue && currentIdx >= 0) {
    rack.centerTarget = rack.centerSmooth = Math.min(last, currentIdx);
  } else if (rack.centerTarget > last) {
    rack.centerTarget = rack.centerSmooth = last;
  }
  if (rack.selectedIdx >= rack.items.length) rack.selectedIdx = -1;
  syncRenderedWindow(true, asyncCards);
  // Who leaves the cards time gets them painted in the frames that follow.
  if (!asyncCards) {
    // Dimming comes first because it sets the darkness to paint with. The other way round, placing
    // could mark a card stale right after it was painted.
    rack.cards.forEach(dimShelfCard);
    rack.cards.forEach(drawShelfCard);
  }
  readShelfFrame();
  rack.cards.forEach(placeShelfCard);
  if (rack.mode !== 'stage') disposeStageExtras();
  else if (!rack.sparks) createStageExtras();
}

function refreshShelfTheme(): void {
  refreshShelfLook();
  for (const card of shelfRack.cards) {
    card.drawKey = '';
    drawShelfCard(card);
  }
  shelfRack.contentList?.refreshTheme();
}

function setShelfRackMode(mode: ShelfMode): void {
  const rack = shelfRack;
  // The group is part of the test, so a call with the mode already set still builds a shelf that
  // has none. A change between side and stage keeps the group and rebuilds what is in it.
  if (mode === rack.mode && rack.group) return;
  rack.mode = mode;
  if (mode === 'off') {
    disposeRenderedCards();
    disposeStageExtras();
    rack.group?.removeFromParent();
    rack.group = null;
    rack.contentList?.close();
    return;
  }
  if (!rack.group) {
    rack.group = new THREE.Group();
    rack.group.renderOrder = 50;
    scene.add(rack.group);
  }
  rebuildShelf(mode === 'side' && document.body.classList.contains('splash-active'));
}

// ---- Every frame ----

function updateShelf(dt: number): void {
  // The order matters: the hover cue feeds the visibility, the snapshot copies it, and group and
  // cards are placed by the snapshot. Painting stands before placing, so a card that gets its face
  // now can also show now, while one that placing marks stale waits for a later frame.
  const rack = shelfRack;
  const { group } = rack;
  if (!group) return;
  refreshShelfLook();
  rack.centerSmooth = easeShelfCenter(rack.centerSmooth, rack.centerTarget, 0.16);
  easeShelfVisibility(shelfVisibilityTarget(tickShelfHoverCue(dt)), dt);
  readShelfFrame();
  group.visible =
    !document.body.classList.contains('splash-active') &&
    (rack.mode !== 'side' || shelfVisibility > 0) &&
    (rack.items.length > 0 || shelfFrame.listOpen);
  if (rack.sparks) rack.sparks.visible = group.visible;
  placeShelfGroup(group);
  paintStaleFaces(rack.cards, rack.centerSmooth, drawShelfCard);
  rack.cards.forEach(placeShelfCard);
  if (!group.visible) warmHiddenShelfCard();
  if (shelfFrame.time - rack.lastUpdate > 0.8) pollShelfItems();
  rack.contentList?.update(dt);
}

// One after the other, so that the shelf is ready when it's called.
function warmHiddenShelfCard(): void {
  const { cards } = shelfRack;
  if (!cards.length) return;
  shelfRack.warmedCard = (shelfRack.warmedCard + 1) % cards.length;
  warmTextureUpload(cards[shelfRack.warmedCard].texture);
}

/** Looks whether there are other items now, and has the cards follow the music. */
function pollShelfItems(): void {
  const rack = shelfRack;
  const { time } = shelfFrame;
  // followShelfCover reads the same time stamp, so a poll also holds back its rebuild for 0.2 s.
  rack.lastUpdate = time;
  if (shelfItemsSignature(rack.pane) !== rack.lastSig) {
    rebuildShelf(!rack.group?.visible);
    return;
  }
  // Nobody sees a hidden shelf shine with the beat.
  if (!rack.group?.visible) return;
  const pulse = Math.round(10 * (bass + 0.85 * beatPulse));
  // The pulse counts in tenths: bass 0.3 and beatPulse 0.2 give 4.7, rounded to 5. Cards are
  // repainted when that number changes, or once more than 1.35 s have passed while playing and 4 s
  // otherwise.
  if (pulse === rack.lastCardPulseBucket && time - rack.lastCardRedrawAt <= (playing ? 1.35 : 4)) return;
  rack.lastCardPulseBucket = pulse;
  rack.lastCardRedrawAt = time;
  for (const card of rack.cards) {
    card.item = rack.items.at(card.index);
    if (card.isCenter || card.dofBucket <= 1 || card.index === currentIdx) card.stale = true;
  }
}

function followShelfCover(): void {
  const rack = shelfRack;
  const now = uniforms.uTime.value;
  rack.coverBindResumeUntil = now + 1.2;
  if (!rack.group) return;
  if (rack.mode === 'side' && shelfFollowsCover()) {
    const { rotation } = rack.group;
    const field = particles.rotation;
    rotation.x += (field.x - rotation.x) * 0.28;
    rotation.y += (field.y - rotation.y) * 0.28;
    rotation.z += (field.z - rotation.z) * 0.28;
  }
  if (now - rack.lastUpdate > 0.2) {
    rack.lastUpdate = now;
    // A track is starting, which leaves no time to paint all cards at once.
    rebuildShelf(true);
  }
}

// ---- Leafing ----

function shelfCardAt(index: number): ShelfCard | undefined {
  return shelfRack.cards.find(card => card.index === index);
}

function pulseShelfCard(card: ShelfCard | undefined, amount?: number): void {
  pulseObjectValue(card, 'fxPulse', amount, 0.46);
}

function selectShelfCard(index?: number): void {
  // A missing, null or negative index clears the selection. Only cards whose state changes are
  // marked stale, so selecting the same card again causes no repaint.
  const selected = index != null && index >= 0 ? Math.round(index) : -1;
  shelfRack.selectedIdx = selected;
  for (const card of shelfRack.cards) {
    if (card.selected === (card.index === selected)) continue;
    card.selected = !card.selected;
    card.stale = true;
  }
}

function stepShelf(steps: number): void {
  const rack = shelfRack;
  noteShelfStep();
  if (!rack.items.length || pullOtherPane(steps)) return;
  // A step within the pane resets the resistance, so only pulls made in a row at its end add up.
  rack.collectionReveal = 0;
  const before = Math.round(rack.centerTarget);
  rack.centerTarget = clampRange(rack.centerTarget + steps, 0, rack.items.length - 1);
  const index = Math.round(rack.centerTarget);
  rack.paneMemory[rack.pane] = index;
  // The window moves first, so that the card at the new index can be found when it is to be
  // selected and pulsed.
  syncRenderedWindow(false);
  selectShelfCard(index);
  if (index !== before) playShelfSelectTick(steps, 'card');
  pulseShelfCard(shelfCardAt(index), 0.55);
}

// Scrolling on past the end of a pane brings the other one, after some resistance.
function pullOtherPane(steps: number): boolean {
  const rack = shelfRack;
  if (shelfMergesCollections() || !hasAnyPlatformLogin() || !userPlaylists.length) return false;
  const { mine, fav } = splitShelfPlaylists();
  const pastEnd = rack.pane === 'mine' && steps > 0 && rack.centerTarget >= rack.items.length - 1 && fav.length > 0;
  const pastStart = rack.pane === 'fav' && steps < 0 && rack.centerTarget <= 0 && mine.length > 0;
  if (!pastEnd && !pastStart) return false;
  // One call counts for 1.5 at most, so three single steps reach 3 and switch, while one big
  // scroll can't. The result is true during the resistance too, which keeps stepShelf from going
  // on.
  rack.collectionReveal += Math.min(1.5, Math.abs(steps));
  if (rack.collectionReveal >= 3) switchShelfPane(pastEnd ? 'fav' : 'mine');
  return true;
}

function switchShelfPane(pane: ShelfPane): boolean {
  const rack = shelfRack;
  if (shelfMergesCollections() || pane === rack.pane) return false;
  rack.paneMemory[rack.pane] = Math.max(0, Math.round(rack.centerTarget));
  rack.pane = pane;
  rack.collectionReveal = 0;
  rack.paneSwitchDir = pane === 'fav' ? 1 : -1;
  const shown = activeShelfPlaylists(pane).length;
  const target = clampRange(rack.paneMemory[pane], 0, Math.max(0, shown - 1));
  rack.centerTarget = target;
  // The eased centre starts 1.85 cards beyond the target, so the new pane glides into place. That
  // is lost where rebuildShelf sets the centre itself, as it does for a queue with a current song.
  rack.centerSmooth = target + 1.85 * rack.paneSwitchDir;
  rack.paneSwitchAt = shelfOpenAnimAt = uniforms.uTime.value;
  closeShelfList();
  selectShelfCard(target);
  playShelfSelectTick(rack.paneSwitchDir, 'card');
  rebuildShelf();
  showToast(pane === 'fav' ? '收藏歌单' : '我的歌单');
  return true;
}

// ---- Opening and playing ----

function openShelfCard(index: number): void {
  const rack = shelfRack;
  const card = shelfCardAt(index);
  const action: ShelfCardAction | undefined = card?.mesh.userData.action;
  if (!card || !action) return;
  pulseShelfCard(card, 1);
  if (action.kind === 'playQueue') {
    playQueuedSong(action.index).catch(error => console.warn('[ShelfPlayQueue]', error));
  } else if (action.kind === 'loadPlaylist') {
    rack.contentList ??= makeContentListManager();
    rack.openCardIdx = index;
    rack.contentList.open(action.playlistId, action.title || card.item.title, card);
    setShelfPinnedOpen(true, true);
    updateEmptyHomeVisibility({ forceLoad: false });
    setFocusZone('shelf-detail', true);
  } else {
    togglePlaylistPanel(true);
  }
}

function closeShelfList(): void {
  shelfRack.openCardIdx = -1;
  shelfRack.contentList?.close();
  // The list had pinned the shelf; only the side shelf has a pin of its own to keep.
  if (shelfRack.mode !== 'side') shelfPinnedOpen = fx.shelfPinnedOpen = false;
}

function closeShelfContent(): void {
  closeShelfList();
  document.getElementById('hint')?.classList.toggle('shelf-hidden', shelfPinnedOpen);
  // A side shelf that is still pinned gets the focus back. Outside side mode closeShelfList has
  // already cleared the pin, so the focus zone becomes null.
  setFocusZone(shelfPinnedOpen ? 'shelf-side' : null, true);
  updateEmptyHomeVisibility({ forceLoad: false });
}

function playShelfPlaylist(card?: ShelfCard): boolean {
  const action: ShelfCardAction | undefined = card?.mesh.userData.action;
  if (!card || action?.kind !== 'loadPlaylist') return false;
  const { playlistId } = action;
  // False tells the caller that nothing was started. Podcast entries open as a list like playlists
  // do, but can't be loaded into the queue from here.
  if (!playlistId || playlistId.startsWith('podcast:')) return false;
  pulseShelfCard(card, 1.05);
  closeShelfList();
  // closeShelfList leaves the side shelf's pin alone, so it has to be released separately.
  setShelfPinnedOpen(false, true);
  setFocusZone(null, true);
  loadPlaylistIntoQueueById(playlistId, true, action.title || card.item.title || '');
  return true;
}

// ---- Under the pointer ----

function raycastShelfCards(raycaster: THREE.Raycaster): ShelfCardHit | null {
  const { group, cards } = shelfRack;
  // Raycasting in three.js doesn't skip invisible objects by itself, so a hidden shelf is ruled
  // out before the cards are tested.
  const hit = group?.visible ? raycastShelfFaces(cards, raycaster) : null;
  return hit && { card: hit.face, point: hit.point, uv: hit.uv };
}

function pickShelfCardAtScreen(x: number, y: number, margin = 72): ShelfCardHit | null {
  const { group, cards } = shelfRack;
  // The margin applies in both directions, so a near miss can still find a card. Such a hit
  // carries no point in the scene, and screenPick tells it apart from a raycast.
  const hit = group?.visible ? pickShelfFace(cards, x, y, margin, margin) : null;
  return hit && { card: hit.face, uv: hit.uv, screenPick: true };
}

// ---- Operations ----

function makeShelfManager(): ShelfManager {
  return {
    setMode: setShelfRackMode,
    getMode: () => shelfRack.mode,
    update: updateShelf,
    onCoverChange: followShelfCover,
    rebuild: rebuildShelf,
    refreshTheme: refreshShelfTheme,
    raycastCards: raycastShelfCards,
    pickCardAtScreen: pickShelfCardAtScreen,
    next: () => stepShelf(1),
    prev: () => stepShelf(-1),
    scrollBy: stepShelf,
    // This follows the glide, so right after a step it can still name the previous card although
    // centerTarget is already at the new one.
    getCenterIdx: () => Math.round(shelfRack.centerSmooth),
    getCards: () => shelfRack.cards,
    playPlaylistAt: index => playShelfPlaylist(shelfCardAt(index)),
    clearSelected: () => selectShelfCard(),
    setSelected: selectShelfCard,
    openContent: openShelfCard,
    closeContent: closeShelfContent,
    hasOpenContent: () => !!shelfRack.contentList?.isOpen(),
    getContentList: () => shelfRack.contentList,
    canInteract: () => shelfRack.mode !== 'off' && shelfRack.items.length > 0,
  };
}

// Until setMode has made a group, update returns at once and rebuild does nothing.
shelfManager = makeShelfManager();
