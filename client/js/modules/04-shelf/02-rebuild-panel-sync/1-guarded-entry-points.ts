// The doors to the shelf and the queue panel. What fails behind them is logged and never reaches the caller, whose own
// work (a queue edit, a track start, a login) goes on. A burst of scheduled rebuilds becomes one, and a panel that
// nobody sees is rendered once it shows again.

interface QueuePanelRenderOptions {
  animate?: boolean;
  scrollCurrent?: boolean;
  /** False renders a hidden panel too. */
  deferWhenHidden?: boolean;
}

var deferredShelfRebuild = { raf: 0, reason: '', asyncCards: true, token: 0 };

// ---- Shelf ----

/** Takes the cards' items anew. With `asyncCards` a shelf without cards gets them in idle time. */
function safeShelfRebuild(label?: string, asyncCards = false): boolean {
  if (typeof shelfManager?.rebuild !== 'function') return false;
  try {
    shelfManager.rebuild(asyncCards);
    return true;
  } catch (error) {
    console.warn('[ShelfRebuild]', label || 'unknown', error);
    return false;
  }
}

/** Rebuilds in idle time, as the latest request of a burst asks. */
function scheduleShelfRebuild(label?: string, asyncCards?: boolean): void {
  const pending = deferredShelfRebuild;
  pending.reason = label || pending.reason || 'deferred';
  pending.asyncCards = asyncCards !== false;
  const token = ++pending.token;
  cancelAnimationFrame(pending.raf);
  pending.raf = requestAnimationFrame(() => {
    pending.raf = 0;
    scheduleUiWarmTask(() => {
      if (token === pending.token) safeShelfRebuild(pending.reason, pending.asyncCards);
    }, 260);
  });
}

/** Closes the song list that a card has opened. */
function safeShelfCloseContent(label?: string): boolean {
  if (typeof shelfManager?.closeContent !== 'function') return false;
  try {
    shelfManager.closeContent();
    if (!shelfPinnedOpen) {
      requestAnimationFrame(() => restoreBottomControlsAfterShelfExit(label || 'shelf-content-close'));
    }
    return true;
  } catch (error) {
    console.warn('[ShelfCloseContent]', label || 'unknown', error);
    return false;
  }
}

// ---- Queue panel ----

function isPlaylistPanelVisibleForRender(): boolean {
  const classes = document.getElementById('playlist-panel')?.classList;
  return miniQueueOpen || ['show', 'peek', 'pinned'].some(name => !!classes?.contains(name));
}

/** After every change of the queue. A hidden panel is drawn once it shows. */
function safeRenderQueuePanel(label?: string, opts: QueuePanelRenderOptions = {}): boolean {
  if (opts.deferWhenHidden !== false && !isPlaylistPanelVisibleForRender()) {
    queuePanelDirty = true;
    return true;
  }
  try {
    renderQueuePanel(opts);
    queuePanelDirty = false;
    return true;
  } catch (error) {
    console.warn('[QueuePanelRender]', label || 'unknown', error);
    return false;
  }
}

/** Makes up for the renders skipped while the panel was hidden. */
function flushDeferredQueuePanel(label?: string): void {
  if (!queuePanelDirty) return;
  const opts = { animate: false, scrollCurrent: miniQueueOpen, deferWhenHidden: false };
  safeRenderQueuePanel(label || 'flush-deferred-queue', opts);
}

function safeSwitchPlaylistTab(tab: string, label?: string): boolean {
  try {
    switchPlaylistTab(tab);
    return true;
  } catch (error) {
    console.warn('[PlaylistTabSwitch]', label || tab || 'unknown', error);
    return false;
  }
}

// The side shelf's preview follows the pointer, and goes when that leaves the window.
window.addEventListener('blur', event => clearShelfPreviewOnPointerExit(event));
document.addEventListener('mouseleave', event => clearShelfPreviewOnPointerExit(event));
document.addEventListener('mouseout', event => {
  if (!event.relatedTarget) clearShelfPreviewOnPointerExit(event);
});
