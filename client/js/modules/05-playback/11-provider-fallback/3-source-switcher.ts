// The menu over the control bar's service tag: which other services have the current song. A choice takes the song's
// place in the queue and goes on at the same position.

const CONTROL_SOURCE_SEARCH_TIMEOUT_MS = 6000;
/**
 * Compared with the final score, after the bonus and the deduction in
 * `findControlSourceMatchResult`; a candidate at exactly 24 still counts.
 */
const CONTROL_SOURCE_LEAST_SCORE = 24;

/**
 * Either `song` is set and `issue` is empty, or `song` is null and `issue` says why.
 */
interface ControlSourceMatch {
  song: Song | null;
  // Why there's no song: a reason of sourceCandidateRejectReason.
  issue: string;
}

/**
 * A service without an entry has no result yet. Readers treat that like a failed search with the
 * issue `no_source`.
 */
type ControlSourceMatches = Partial<Record<ServiceKey, ControlSourceMatch>>;

interface ControlSourceSwitcherState {
  open: boolean;
  loading: boolean;
  // Counts openings, choices and changes of the current song: an older search finds it moved.
  requestId: number;
  anchor: Element | null;
  // The queue item that the matches were searched for.
  song: Song | null;
  matches: ControlSourceMatches;
}

/**
 * Changed in place and not replaced: searches keep a reference to this object while they wait and
 * then compare their `requestId` with it.
 */
var controlSourceSwitcherState: ControlSourceSwitcherState = {
  open: false,
  loading: false,
  requestId: 0,
  anchor: null,
  song: null,
  matches: {},
};

function currentControlSong(): Song | null {
  return playQueue[currentIdx] ?? null;
}

function controlSourceMatchSong(match?: ControlSourceMatch | null): Song | null {
  return match?.song ?? null;
}

function controlSourceMatchIssue(match?: ControlSourceMatch | null): string {
  return match?.issue || 'no_source';
}

/**
 * Reasons not named here, `no_source` among them, fall through to the last label.
 */
function controlSourceIssueLabel(issue: string): string {
  if (issue === 'blocked_artist' || issue === 'derivative') return '翻唱禁用';
  return issue === 'artist_mismatch' || issue === 'artist_extra' ? '非原唱版本' : '无正版音源';
}

// ---- Matches ----

function controlSourceSearchUrl(provider: ServiceKey, query: string): string {
  return serviceSearchUrl(provider, query, provider === 'netease' ? 10 : 8);
}

/**
 * Searches with the first artist only: the name "Song" by "A / B & C" becomes "Song A". Without a
 * title and an artist the query is empty, and the caller then makes no request.
 */
function controlSourceSwitchQuery(song: Song): string {
  const [artist] = (song.artist ?? '').split(/\s*[/,&]\s*/);
  return `${song.name || song.title || ''} ${artist}`.trim();
}

/** The song as the service has it. Fails when the request does. */
async function findControlSourceMatchResult(song: Song, provider: ServiceKey): Promise<ControlSourceMatch> {
  const query = controlSourceSwitchQuery(song);
  if (!query) return { song: null, issue: 'no_source' };
  const candidates = await fetchFoundSongs(controlSourceSearchUrl(provider, query), CONTROL_SOURCE_SEARCH_TIMEOUT_MS);
  // Ends as the reason shown when nothing fits. `derivative` followed by `artist_mismatch` gives
  // `artist_mismatch`, and so does the reverse order.
  let issue = 'no_source';
  let best: Song | null = null;
  let bestScore = -Infinity;
  candidates.forEach((candidate, i) => {
    const reason = sourceCandidateRejectReason(song, candidate, provider);
    if (reason) {
      // Another artist's version says more than another title does.
      if (issue === 'no_source' || /artist/.test(reason)) issue = reason;
      return;
    }
    let score = scoreSongSearchResult(candidate, query, i);
    // A preference and not a condition, unlike in `searchAlternatePlatformSong`. A base score of
    // 10 becomes 130 with the same title and artist, or 112 if the copy is also marked unplayable,
    // and still beats a plain 30.
    if (isSameTitleArtist(song, candidate)) score += 120;
    if (candidate.playable === false) score -= 18;
    // Strictly greater, so of two equal scores the earlier search result stays.
    if (score > bestScore) [best, bestScore] = [candidate, score];
  });
  return best && bestScore >= CONTROL_SOURCE_LEAST_SCORE ? { song: cloneSong(best), issue: '' } : { song: null, issue };
}

async function loadControlSourceMatches(song: Song, requestId: number): Promise<void> {
  const state = controlSourceSwitcherState;
  const matches: ControlSourceMatches = {};
  // Each service catches its own failure, so one failed request can't reject the whole and hide
  // what the others found. The menu gets its results together, once the slowest service has
  // answered.
  await Promise.all(
    controlSourceProviders().map(async ({ key }) => {
      try {
        // The song's own service needs no search: the song itself is the match.
        const isOwn = key === songProviderKey(song);
        matches[key] = isOwn ? { song, issue: '' } : await findControlSourceMatchResult(song, key);
      } catch (error) {
        console.warn('[SourceSwitchSearch]', key, error);
        matches[key] = { song: null, issue: 'no_source' };
      }
    }),
  );
  // Closing the menu leaves `requestId` as it was, so `open` has to be checked as well.
  if (requestId !== state.requestId || !state.open) return;
  state.loading = false;
  state.matches = matches;
  renderControlSourceSwitcher(matches);
}

// ---- The menu ----

function ensureControlSourceSwitcher(): HTMLElement {
  const existing = document.getElementById('control-source-switcher');
  if (existing) return existing;
  const switcher = document.createElement('div');
  switcher.id = switcher.className = 'control-source-switcher';
  switcher.setAttribute('role', 'menu');
  switcher.setAttribute('aria-label', '切换音源');
  switcher.tabIndex = -1;
  // Keeps clicks inside the menu from the document's listener at the end, which would close it.
  switcher.addEventListener('click', event => event.stopPropagation());
  switcher.addEventListener('keydown', followControlSourceKey);
  return document.body.appendChild(switcher);
}

/** Above the anchor, inside the window. */
function controlSourcePositionSwitcher(anchor = controlSourceSwitcherState.anchor): void {
  if (!anchor) return;
  const { left, width: anchorWidth, top } = anchor.getBoundingClientRect();
  const width = Math.min(276, innerWidth - 24);
  const { style } = ensureControlSourceSwitcher();
  style.width = `${width}px`;
  // Centred on the anchor but at least 12 px from either side. In a window 360 px wide, an anchor
  // at 300 that is 40 wide asks for 300 + 20 - 138 = 182; the limit is 360 - 276 - 12 = 72, so 72
  // it is.
  style.left = `${clampRange(left + anchorWidth / 2 - width / 2, 12, innerWidth - width - 12)}px`;
  // Measured from the window's lower edge: with a height of 800 and the anchor's top at 740, the
  // menu ends at 70, 10 px above the anchor.
  style.bottom = `${Math.max(18, innerHeight - top + 10)}px`;
}

function renderControlSourceSwitcher(matches: ControlSourceMatches): void {
  const { loading } = controlSourceSwitcherState;
  const current = songProviderKey(currentControlSong());
  const options = controlSourceProviders().map(({ key, title }) => {
    const match = controlSourceMatchSong(matches[key]);
    const issue = controlSourceIssueLabel(controlSourceMatchIssue(matches[key]));
    const isActive = key === current;
    // The current service counts as ready even before the search has filled `matches`.
    const isReady = isActive || !!match;
    let [status, tooltip] = [loading ? '检测中' : issue, `${title}: ${issue}`];
    if (isActive) [status, tooltip] = ['当前', '当前音源'];
    else if (match && key === 'spotify' && match.playable === false) {
      // Such a match stays selectable although it's marked unplayable; only the wording differs.
      [status, tooltip] = ['匹配源', `${title}: 播放将自动换源`];
    } else if (match) [status, tooltip] = ['可切换', `切换到 ${title}`];
    return (
      `<button type="button" role="menuitem" data-source-provider="${key}" title="${escHtml(tooltip)}" ` +
      `class="control-source-option${isActive ? ' active' : ''}${isReady ? '' : ' disabled'}" ` +
      `onclick="switchCurrentSongSource('${key}')"${isReady ? '' : ' disabled'}>${songSourceTagHtml({ provider: key })}` +
      `<span class="control-source-option-title">${escHtml(title)}</span><small>${status}</small></button>`
    );
  });
  const switcher = ensureControlSourceSwitcher();
  // Writing `innerHTML` below removes the focused button, so its service is noted first. Focus
  // then goes to that service's new button, or to the menu itself when the button is now disabled.
  const focused = switcher.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  switcher.classList.toggle('loading', loading);
  switcher.innerHTML =
    `<div><span>切换音源</span><small>${loading ? '正在匹配' : '保留当前进度'}</small></div>` + options.join('');
  if (focused && focused !== switcher) {
    const option = `[data-source-provider="${focused.dataset.sourceProvider}"]:enabled`;
    (switcher.querySelector<HTMLElement>(option) ?? switcher).focus();
  }
  controlSourcePositionSwitcher();
}

/** Up and down walk through the services, Escape closes; neither reaches the player's shortcuts. */
function followControlSourceKey(event: KeyboardEvent): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step && event.key !== 'Escape') return;
  event.preventDefault();
  event.stopPropagation();
  if (!step) return closeControlSourceSwitcher();
  const options = [...ensureControlSourceSwitcher().querySelectorAll<HTMLElement>('.control-source-option:enabled')];
  const at = options.indexOf(document.activeElement as HTMLElement);
  // With three options and none focused, Up gives 2 and Down gives -1 + 1 = 0.
  const next = at < 0 && step < 0 ? options.length - 1 : at + step;
  // Wraps at both ends: from the last of three, (3 + 3) % 3 = 0; from the first upwards, (-1 + 3)
  // % 3 = 2. Without options the index is NaN and nothing gets focus.
  options[(next + options.length) % options.length]?.focus();
}

function closeControlSourceSwitcher(): void {
  const switcher = document.getElementById('control-source-switcher');
  // Only when focus is inside the menu; a click elsewhere keeps the focus it has set.
  if (switcher?.contains(document.activeElement)) returnModalFocus(switcher);
  Object.assign(controlSourceSwitcherState, { open: false, loading: false, anchor: null });
  switcher?.classList.remove('show', 'loading');
}

function toggleControlSourceSwitcher(event: Event): void {
  event.preventDefault();
  // Otherwise the same click would go on to the document's listener and close the menu just
  // opened.
  event.stopPropagation();
  const state = controlSourceSwitcherState;
  const song = currentControlSong();
  if (!song || songOutOfQueue || song.type === 'podcast' || isLocalSong(song)) {
    showToast('当前歌曲不支持切换音源');
    return;
  }
  const anchor = event.currentTarget as Element;
  if (state.open && state.anchor === anchor) return closeControlSourceSwitcher();
  const requestId = state.requestId + 1;
  Object.assign(state, { open: true, loading: true, requestId, anchor, song, matches: {} });
  // Drawn with no matches first, so the services are listed while the search runs.
  renderControlSourceSwitcher({});
  const switcher = ensureControlSourceSwitcher();
  switcher.classList.add('show');
  noteModalOpener(switcher);
  // The arrow keys and Escape are heard on the menu element, so focus has to be within it.
  switcher.focus({ preventScroll: true });
  loadControlSourceMatches(song, requestId);
}

/** Opens the menu for a song that can't play from its own service, if the control bar is there to hold it. */
function offerOtherSources(song: Song): void {
  const tag = document.querySelector<HTMLElement>('#control-title-badges .control-source-chip');
  // With the menu already open on this tag, the click would close it.
  if (song !== currentControlSong() || controlSourceSwitcherState.open) return;
  if (tag?.checkVisibility({ visibilityProperty: true })) tag.click();
}

/** After the control bar drew its track anew: another song closes the menu, the same one has a new tag to hang on. */
function followControlSongInSourceSwitcher(): void {
  const state = controlSourceSwitcherState;
  if (!state.open) return;
  const anchor = document.querySelector('#control-title-badges .control-source-chip');
  // Compared by object: a copy from another service put in the song's place counts as another
  // song.
  if (state.song === currentControlSong() && anchor) {
    state.anchor = anchor;
    controlSourcePositionSwitcher();
  } else {
    // Closing alone wouldn't stop a choice that is still searching, since that checks `requestId`
    // and not `open`.
    state.requestId++;
    closeControlSourceSwitcher();
  }
}

// ---- The switch ----

async function switchCurrentSongSource(provider: ServiceKey): Promise<void> {
  const state = controlSourceSwitcherState;
  const key = normalizeAccountProviderKey(provider);
  const song = currentControlSong();
  if (!song) return;
  if (key === songProviderKey(song)) return closeControlSourceSwitcher();
  // Matches found for another song must not be put in this one's place.
  if (state.song !== song) Object.assign(state, { song, matches: {} });
  // Also makes the opening's search drop its results if it's still under way.
  const requestId = ++state.requestId;
  state.loading = true;
  renderControlSourceSwitcher(state.matches);

  const title = SERVICE_NAMES[key].menu;
  let replacement: Song | null = null;
  try {
    // An earlier match is used as it is; a service that gave none is asked again.
    if (!controlSourceMatchSong(state.matches[key])) {
      const match = await findControlSourceMatchResult(song, key);
      // The user may have chosen again or the track may have changed during the search. Nothing
      // waits between here and the replacement, so `currentIdx` still points at `song` there.
      if (requestId !== state.requestId || song !== currentControlSong()) return;
      state.matches[key] = match;
    }
    const match = controlSourceMatchSong(state.matches[key]);
    if (!match) {
      const issue = controlSourceIssueLabel(controlSourceMatchIssue(state.matches[key]));
      showSourceFallbackNotice('未找到可切换音源', `${title} 暂时没有匹配到同名同歌手版本。`);
      showSourceFallbackNotice('该平台无正版音源', `${title}: ${issue}`);
      return;
    }
    replacement = hydrateCustomCover(match);
    keepAlbumPlace(replacement, song);
    playQueue[currentIdx] = replacement;
    closeControlSourceSwitcher();
    safeRenderQueuePanel('manual-source-switch', { scrollCurrent: miniQueueOpen });
    updateControlTrackInfo(replacement);
    showSourceFallbackNotice('正在切换音源', `${song.name || '当前歌曲'} -> ${title}`);
    // The position is read before the new start begins. The options carry no recovery, so for
    // `beginSourceFallbackPlaybackInvocation` this is a start of its own that ends an active one.
    await playQueueAt(currentIdx, { manual: true, resumeAt: currentResumeSeconds(0), preserveHomeState: true });
  } catch (error) {
    console.warn('[SourceSwitch]', key, error);
    // The queue may have moved on: the song returns to its own place only.
    const idx = replacement ? playQueue.indexOf(replacement) : -1;
    // -1 when the failure came before the replacement was made, or when that item has since left
    // the queue; the queue is then left alone.
    if (idx >= 0) {
      playQueue[idx] = hydrateCustomCover(song);
      safeRenderQueuePanel('manual-source-switch-restore', { scrollCurrent: miniQueueOpen });
      if (idx === currentIdx) updateControlTrackInfo(song);
    }
    showSourceFallbackNotice('音源切换失败', '已保留当前播放队列，请稍后再试。');
  } finally {
    // Runs after the early returns in the `try` too. A newer opening or choice owns the loading
    // state, so an older one leaves it alone.
    if (requestId === state.requestId) {
      state.loading = false;
      if (state.open) renderControlSourceSwitcher(state.matches);
    }
    forcePlaybackControlsInteractive();
  }
}

document.addEventListener('click', () => {
  if (controlSourceSwitcherState.open) closeControlSourceSwitcher();
});
// The menu's place is computed from the window's size and the anchor's position, and both may
// change here.
window.addEventListener('resize', () => {
  if (controlSourceSwitcherState.open) controlSourcePositionSwitcher();
});
