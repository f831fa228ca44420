// The window that shows the library: a grid of cards to choose from, and a drawer with one project's own settings.
// Whatever changes asks for a redraw; while the window is closed nothing is drawn.

/** So many cards are drawn at first, and again each time the user nears the end. */
const WALLPAPER_ENGINE_RENDER_BATCH = 240;
/**
 * Typing again within this time restarts the wait, so a quick run of keys costs one redraw.
 */
const WALLPAPER_ENGINE_SEARCH_PAUSE_MS = 90;
/** Without an intersection observer, scrolling is followed only so often. */
const WALLPAPER_ENGINE_SCROLL_PAUSE_MS = 60;
/** Previews load this near to the visible part of the grid. */
const WALLPAPER_ENGINE_PREVIEW_MARGIN_PX = 220;

/**
 * The number of cards that may be drawn. It grows batch by batch while the user scrolls, and a
 * redraw that isn't told to keep it sets it back to one batch.
 */
var wallpaperEngineRenderLimit = WALLPAPER_ENGINE_RENDER_BATCH;
/**
 * Null while no cards are being watched, and also where the browser has no such observer. The
 * scroll handler takes null to mean that it must load previews itself.
 */
var wallpaperEnginePreviewObserver: IntersectionObserver | null = null;
var wallpaperEngineSearchRenderTimer = 0;
/**
 * Zero means that no update is pending. It has to return to zero after running or being cancelled,
 * or scrolling would never schedule another one.
 */
var wallpaperEnginePreviewScrollTimer = 0;
/** The project whose settings the drawer shows or waits for; empty while it's closed. */
var wallpaperEngineProjectDetailsId = '';

function wallpaperEngineModal(): HTMLElement | null {
  return document.getElementById('wallpaper-engine-modal');
}

function wallpaperEngineGrid(): HTMLElement | null {
  return document.getElementById('wallpaper-engine-grid');
}

function isWallpaperEngineLibraryOpen(): boolean {
  return !!wallpaperEngineModal()?.classList.contains('show');
}

// ---- Open and close ----

async function openWallpaperEngineLibrary(): Promise<void> {
  const modal = wallpaperEngineModal();
  if (!modal) return;
  // This comes before the redraw, which does nothing while the class is missing.
  modal.classList.add('show');
  focusModal(modal);
  renderWallpaperEngineLibrary();
  // The library is read only if there's no snapshot yet; a later opening shows the one at hand.
  if (!wallpaperEngineLibrarySnapshot) await loadWallpaperEngineLibrary();
}

function closeWallpaperEngineLibrary(): void {
  // The drawer goes first, since closing it lifts `inert` from the window's content. It also makes
  // a settings reply that is still under way count as outdated.
  closeWallpaperEngineProjectDetails();
  const modal = wallpaperEngineModal();
  // Activating a project also comes through here, whether or not the window is open. Focus is
  // handed back only if it is.
  if (modal && isWallpaperEngineLibraryOpen()) returnModalFocus(modal);
  modal?.classList.remove('show');
  clearTimeout(wallpaperEngineSearchRenderTimer);
  clearTimeout(wallpaperEnginePreviewScrollTimer);
  wallpaperEnginePreviewScrollTimer = 0;
  disconnectWallpaperEnginePreviewObserver();
  // Animated previews are let go while nobody sees them. Still ones keep their picture, and the
  // next drawing can take them over.
  for (const preview of wallpaperEnginePreviews()) unloadAnimatedWallpaperEnginePreview(preview);
}

// ---- The cards ----

/** The user is typing a search: redraws when there's a pause. */
function scheduleWallpaperEngineLibraryRender(): void {
  clearTimeout(wallpaperEngineSearchRenderTimer);
  wallpaperEngineSearchRenderTimer = window.setTimeout(() => {
    renderWallpaperEngineLibrary();
    // The redraw may put quite different cards in the grid, so the old scroll position means
    // nothing.
    wallpaperEngineGrid()?.scrollTo(0, 0);
  }, WALLPAPER_ENGINE_SEARCH_PAUSE_MS);
}

/** The projects that fit the search, in the order in which they're shown. */
function wallpaperEngineFilteredProjects(): WallpaperEngineProject[] {
  const search = document.getElementById('wallpaper-engine-search') as HTMLInputElement | null;
  const query = search?.value.trim().toLowerCase() ?? '';
  const { active, id: activeId } = wallpaperEngineSelection;
  // Each weight exceeds the sum of those below it, so a lower trait never outweighs a higher one.
  // The active project gets at least 8, against at most 4 + 2 + 1 = 7 for the others; a favourite
  // with nothing playable gets 4 and still precedes a fully playable project with 3.
  const rank = (item: WallpaperEngineProject) =>
    (active && item.id === activeId ? 8 : 0) +
    (favoriteWallpaperEngineIds.has(item.id) ? 4 : 0) +
    (item.playable ? 2 : 0) +
    (item.enginePlayable ? 1 : 0);
  // With `numeric`, "Rain 2" comes before "Rain 10". `compare` can be taken off the collator
  // because it's a getter that returns a bound function.
  const { compare } = new Intl.Collator('zh-CN', { numeric: true });
  // `filter` returns a new array, so the sorting leaves the shared list in its own order.
  return wallpaperEngineProjects
    .filter(({ id, title, projectType, sourceLabel, workshopId }) => {
      // The query is sought as one piece in the joined text, so it may run from the title into the
      // type: "rain scene" finds a scene called "Rain". An empty query fits everything that isn't
      // hidden.
      const text = `${title} ${projectType} ${sourceLabel} ${workshopId}`.toLowerCase();
      return !hiddenWallpaperEngineIds.has(id) && text.includes(query);
    })
    .sort((a, b) => rank(b) - rank(a) || compare(a.title, b.title));
}

/** Starts with the first cards again, unless as many as now are to stay. */
function renderWallpaperEngineLibrary(keepLimit?: boolean): void {
  const grid = wallpaperEngineGrid();
  if (!grid) return;
  // The old observer goes before the check for an open window, so it's dropped even when nothing
  // gets drawn. It also stays off when a message replaces the cards.
  disconnectWallpaperEnginePreviewObserver();
  if (!isWallpaperEngineLibraryOpen()) return;
  if (!keepLimit) wallpaperEngineRenderLimit = WALLPAPER_ENGINE_RENDER_BATCH;
  const projects = wallpaperEngineFilteredProjects();
  // This message replaces the cards together with their loaded pictures, so the drawing after a
  // reading has none to take over.
  if (wallpaperEngineLibraryBusy) {
    grid.innerHTML = '<p class="empty-line">正在读取 project.json 元数据，不扫描素材文件…</p>';
  } else if (!projects.length) {
    // With projects known but none left, the search or the hiding of cards is the reason;
    // otherwise nothing was found at all.
    grid.innerHTML = wallpaperEngineProjects.length
      ? '<p class="empty-line">没有符合筛选条件的壁纸</p>'
      : '<p class="empty-line">没有识别到 Wallpaper Engine 项目<br>可以点击“导入目录”手动选择项目或素材库</p>';
  } else {
    drawWallpaperEngineCards(grid, projects);
    // Only after drawing, since it looks up the pictures that are in the grid now.
    observeWallpaperEnginePreviews();
  }
}

// Every card is made anew. Pictures that have loaded move into the new ones, and so does the focus.
function drawWallpaperEngineCards(grid: HTMLElement, projects: WallpaperEngineProject[]): void {
  // Collected before the markup is replaced: the map keeps the old elements alive once they've
  // left the page. The address in `data-src` tells which new card each belongs to.
  const loaded = new Map(wallpaperEnginePreviews('.loaded').map(preview => [preview.dataset.src, preview]));
  // Also read beforehand, because removing the focused element takes the focus from it.
  const focused = grid.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  const shown = projects.slice(0, wallpaperEngineRenderLimit);
  const more =
    shown.length < projects.length
      ? `<button class="button wallpaper-engine-more" data-wallpaper-action="load-more">继续加载 ${shown.length} / ${projects.length}</button>`
      : '';
  grid.innerHTML = shown.map(wallpaperEngineCardMarkup).join('') + more;
  // A moved element keeps its `src` and its `loaded` class, so its picture neither flickers nor
  // loads again.
  for (const preview of wallpaperEnginePreviews()) {
    const known = loaded.get(preview.dataset.src);
    if (known) preview.replaceWith(known);
  }
  if (!focused) return;
  // Both values must agree. A card has no action, so undefined matches undefined and the card is
  // found rather than one of its buttons. After hiding a card, or pressing the button for more,
  // there's no match and the window itself takes the focus. Comparing through `dataset` also
  // spares escaping the id for a selector.
  const { wallpaperId: id, wallpaperAction: action } = focused.dataset;
  const same = [...grid.querySelectorAll<HTMLElement>('[data-wallpaper-id]')].find(
    ({ dataset }) => dataset.wallpaperId === id && dataset.wallpaperAction === action,
  );
  (same ?? grid.closest<HTMLElement>('.modal'))?.focus({ preventScroll: true });
}

/**
 * The card is a `div` with the role of a button because it contains real buttons, which HTML
 * doesn't let nest. Its keys therefore need a handler of their own, `onWallpaperEngineGridKey`.
 * Titles, ids and labels go through `escHtml`, since the result is set as `innerHTML`; signs and
 * hints are fixed strings from here.
 */
function wallpaperEngineCardMarkup(item: WallpaperEngineProject): string {
  const id = escHtml(item.id);
  const label = wallpaperEngineProjectLabel(item);
  const favorite = favoriteWallpaperEngineIds.has(item.id);
  const active = wallpaperEngineSelection.active && wallpaperEngineSelection.id === item.id;
  const tool = (action: string, sign: string, hint: string, state = '') =>
    `<button class="${state}" data-wallpaper-action="${action}" data-wallpaper-id="${id}" title="${hint}"
      aria-label="${hint}">${sign}</button>`;
  // The address goes in `data-src`, so the browser loads nothing until
  // `showWallpaperEnginePreview` copies it to `src`.
  const preview = item.hasPreview
    ? `<img data-src="${escHtml(wallpaperEngineMediaUrl(item, 'preview'))}"
        data-animated="${item.previewAnimated ? 1 : 0}" alt="" loading="lazy" decoding="async">`
    : '<i class="wallpaper-engine-placeholder" aria-hidden="true"></i>';
  return `<div class="wallpaper-engine-card${favorite ? ' favorite' : ''}${active ? ' active' : ''}" role="button"
    tabindex="0" data-wallpaper-id="${id}" aria-label="${escHtml(`${item.title}，${label}`)}">
    ${preview}
    <div class="wallpaper-engine-card-tools">
      ${favorite ? tool('favorite', '★', '取消星标', 'active') : tool('favorite', '☆', '星标并置顶')}
      ${tool('details', '⚙', '读取项目设置')}
      ${tool('hide', '×', '从列表隐藏')}
    </div>
    <div class="wallpaper-engine-caption"><b>${escHtml(item.title)}</b><small>${escHtml(label)}</small></div>
  </div>`;
}

/** What the project is, and in what form it would show. */
function wallpaperEngineProjectLabel(item: WallpaperEngineProject): string {
  // Playable media decides before the project type does: a web project with a playable video is
  // labelled as a video. The types count only when neither of the first two cases applies.
  const { playable, mediaType, projectType, enginePlayable } = item;
  if (playable && mediaType === 'video') return 'Video · 动态播放';
  if (playable && mediaType === 'image') return '图片 · 原图显示';
  if (projectType === 'scene') {
    return enginePlayable ? 'Scene · Wallpaper Engine 原生实时运行' : 'Scene · 预览（未找到有效 PKGV 场景包）';
  }
  if (projectType === 'web') return 'Web · 安全预览（未执行 HTML）';
  if (projectType === 'application') return 'Application · 安全预览（未运行程序）';
  return '本地项目 · 安全预览';
}

// ---- Their previews, loaded only near the visible part ----

function wallpaperEnginePreviews(which = ''): HTMLImageElement[] {
  // `which` is appended to the selector as it is, so ".loaded" narrows it to pictures that have
  // loaded. The result is a plain array, empty when there's no grid.
  return [...(wallpaperEngineGrid()?.querySelectorAll<HTMLImageElement>(`img[data-src]${which}`) ?? [])];
}

function showWallpaperEnginePreview(preview: HTMLImageElement): void {
  // A picture that already has its `src` is left alone, since setting it again would start the
  // load anew.
  if (!preview.hasAttribute('src')) preview.src = preview.dataset.src!;
}

function unloadAnimatedWallpaperEnginePreview(preview: HTMLImageElement): void {
  // Still pictures stay once loaded. For an animated one the `loaded` class goes along with the
  // `src`, so a redraw doesn't carry over an empty picture; `data-src` remains for loading it
  // again.
  if (preview.dataset.animated !== '1') return;
  preview.removeAttribute('src');
  preview.classList.remove('loaded');
}

function observeWallpaperEnginePreviews(): void {
  disconnectWallpaperEnginePreviewObserver();
  const previews = wallpaperEnginePreviews();
  // Set as a property, so a picture carried over from the last drawing has its handler replaced
  // instead of gaining a second one.
  for (const preview of previews) preview.onload = () => preview.classList.add('loaded');
  if (typeof IntersectionObserver === 'function') {
    // It reports both ways: a preview that comes within the margin loads, and an animated one that
    // leaves it is let go.
    const observer = new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting } of entries) {
          if (isIntersecting) showWallpaperEnginePreview(target as HTMLImageElement);
          else unloadAnimatedWallpaperEnginePreview(target as HTMLImageElement);
        }
      },
      { root: wallpaperEngineGrid(), rootMargin: `${WALLPAPER_ENGINE_PREVIEW_MARGIN_PX}px 0px`, threshold: 0.01 },
    );
    for (const preview of previews) observer.observe(preview);
    wallpaperEnginePreviewObserver = observer;
  }
  // The observer's first report comes later, so the previews in reach are loaded at once. Where
  // there's no observer, this is what fills the first screen.
  loadWallpaperEnginePreviewsNearViewport();
}

function disconnectWallpaperEnginePreviewObserver(): void {
  wallpaperEnginePreviewObserver?.disconnect();
  wallpaperEnginePreviewObserver = null;
}

function loadWallpaperEnginePreviewsNearViewport(): void {
  const grid = wallpaperEngineGrid();
  if (!grid || !isWallpaperEngineLibraryOpen()) return;
  const { top, bottom } = grid.getBoundingClientRect();
  // All boxes first: a picture that starts to load would have the next one measured anew. A preview fills its card, and
  // measuring it would have the browser lay out cards that it leaves out.
  const boxes = wallpaperEnginePreviews().map(preview => ({
    preview,
    box: preview.parentElement!.getBoundingClientRect(),
  }));
  // With the grid from 100 to 700, the reach is from -120 to 920: a card whose top is at 750 loads
  // its preview, one that starts at 950 doesn't.
  for (const { preview, box } of boxes) {
    const isNear =
      box.bottom >= top - WALLPAPER_ENGINE_PREVIEW_MARGIN_PX && box.top <= bottom + WALLPAPER_ENGINE_PREVIEW_MARGIN_PX;
    if (isNear) showWallpaperEnginePreview(preview);
    else unloadAnimatedWallpaperEnginePreview(preview);
  }
}

/** The grid is being scrolled. */
function scheduleWallpaperEnginePreviewViewportUpdate(): void {
  // The observer already looks after the previews, so only the number of cards is left to check.
  if (wallpaperEnginePreviewObserver) return extendWallpaperEngineLibraryNearEnd();
  // A pending timer is kept, not restarted, so updates go on during a long scroll instead of
  // waiting for its end.
  wallpaperEnginePreviewScrollTimer ||= window.setTimeout(() => {
    wallpaperEnginePreviewScrollTimer = 0;
    loadWallpaperEnginePreviewsNearViewport();
    extendWallpaperEngineLibraryNearEnd();
  }, WALLPAPER_ENGINE_SCROLL_PAUSE_MS);
}

function extendWallpaperEngineLibraryNearEnd(): void {
  const grid = wallpaperEngineGrid();
  // The button is there only while cards remain undrawn, so without it there's nothing to add.
  if (!grid?.querySelector('[data-wallpaper-action="load-more"]')) return;
  const { scrollHeight, scrollTop, clientHeight } = grid;
  // In a grid 600 px high, more cards come when 420 px or less remain below; in one of 300 px, 70%
  // would be just 210, so the minimum of 280 applies.
  if (scrollHeight - scrollTop - clientHeight <= Math.max(280, clientHeight * 0.7)) showMoreWallpaperEngineCards();
}

/**
 * The whole grid is drawn again with the higher limit, 480 after 240. Without `true` the redraw
 * would reset the limit and add nothing. A limit beyond the number of projects does no harm, as
 * `slice` stops at the end.
 */
function showMoreWallpaperEngineCards(): void {
  wallpaperEngineRenderLimit += WALLPAPER_ENGINE_RENDER_BATCH;
  renderWallpaperEngineLibrary(true);
}

// ---- Above the grid ----

function updateWallpaperEngineLibraryStatus(snapshot?: WallpaperEngineLibrarySnapshot | null, failure?: string): void {
  const status = document.getElementById('wallpaper-engine-library-status');
  if (!status) return;
  // Whether it's busy comes from the shared flag, not from the arguments, so the flag must be set
  // before this is called.
  status.classList.toggle('loading', wallpaperEngineLibraryBusy);
  status.textContent = wallpaperEngineStatusText(snapshot, failure);
}

function wallpaperEngineStatusText(snapshot?: WallpaperEngineLibrarySnapshot | null, failure?: string): string {
  // A reading in progress hides an earlier failure, and a failure hides the counts of a snapshot.
  if (wallpaperEngineLibraryBusy) return '正在识别 Steam 创意工坊与本地项目…';
  if (failure) return `识别失败：${failure}`;
  if (!snapshot) return '等待识别本机 Wallpaper Engine 库';
  // Missing counts show as 0. The note about the missing program appears only when the host says
  // plainly `false`; an absent `runtime` adds nothing.
  const { count, dynamicCount, enginePlayableCount, previewOnlyCount, elapsedMs, runtime } = snapshot;
  return [
    `已识别 ${count || 0} 个项目`,
    `${dynamicCount || 0} 个媒体动态`,
    `${enginePlayableCount || 0} 个 Scene 原生运行`,
    `${previewOnlyCount || 0} 个安全预览`,
    `用时 ${elapsedMs || 0}ms`,
    ...(runtime?.available === false ? ['未找到可用的 Wallpaper Engine 本体'] : []),
  ].join(' · ');
}

/** The folders that the user added by hand. */
function renderWallpaperEngineManualRoots(): void {
  const list = document.getElementById('wallpaper-engine-manual-roots');
  const roots = wallpaperEngineLibrarySnapshot?.manualRoots;
  if (!list) return;
  // Without a snapshot, or with something other than an array in it, the list is emptied.
  list.innerHTML = (Array.isArray(roots) ? roots : [])
    .map(
      root => `<span class="chip" title="手动导入目录">${escHtml(root?.name || '导入目录')}
        <button data-wallpaper-action="remove-root" data-root-id="${escHtml(root?.id)}" title="移除此索引目录"
          aria-label="移除此索引目录">×</button></span>`,
    )
    .join('');
}

// ---- The drawer ----

async function showWallpaperEngineProjectDetails(id: unknown): Promise<void> {
  const wanted = String(id);
  // Remembered before the host is asked, so that the reply can be compared with what the drawer
  // wants by then.
  wallpaperEngineProjectDetailsId = wanted;
  renderWallpaperEngineProjectDetails(null);
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.getWallpaperEngineProjectDetails !== 'function') {
    return renderWallpaperEngineProjectDetails(null, '当前环境不支持读取 Wallpaper Engine 项目设置');
  }
  let details: WallpaperEngineProjectDetails | null = null;
  let failure = '';
  try {
    const reply = checkWallpaperEngineReply(await host.getWallpaperEngineProjectDetails(wanted), '读取失败');
    // A reply that can't be turned into details counts as a failure too; otherwise the drawer
    // would go on saying that it's reading.
    details = normalizeWallpaperEngineProjectDetails(reply);
    if (!details) failure = '项目设置格式无效';
  } catch (error) {
    failure = (error as Error | undefined)?.message || '读取失败';
  }
  // If the user opens A and then B, a late reply for A is dropped. After closing, the wanted id is
  // empty and the reply is dropped as well; drawing it would open the drawer again.
  if (wanted === wallpaperEngineProjectDetailsId) renderWallpaperEngineProjectDetails(details, failure);
}

/** Opens the drawer: with an error, with a project's settings, or with neither while they're being read. */
function renderWallpaperEngineProjectDetails(details?: WallpaperEngineProjectDetails | null, error?: string): void {
  const drawer = document.getElementById('wallpaper-engine-details-drawer');
  const title = document.getElementById('wallpaper-engine-details-title');
  const summary = document.getElementById('wallpaper-engine-details-summary');
  const list = document.getElementById('wallpaper-engine-details-properties');
  if (!drawer || !title || !summary || !list) return;
  // The drawer is drawn at least twice for one project, first waiting and then with the result.
  // Opening it only once keeps the second drawing from moving the focus.
  if (!drawer.classList.contains('show')) openWallpaperEngineDrawer(drawer);
  if (error) {
    title.textContent = '项目设置';
    summary.textContent = error;
    list.innerHTML = '<p class="empty-line">无法读取此项目的 project.json 设置。</p>';
  } else if (!details) {
    title.textContent = '正在读取项目设置…';
    summary.textContent = '只读取 project.json 元数据，不解包大型 Scene 文件。';
    list.innerHTML = '<p class="empty-line">读取中…</p>';
  } else {
    const { propertyCount, audioPropertyCount, mutedAudioPropertyCount, properties } = details;
    title.textContent = details.title;
    summary.textContent = `已读取 ${propertyCount} 项设置 · 检测到 ${audioPropertyCount} 项音频控制 · 每次加载自动静音 ${mutedAudioPropertyCount} 项`;
    // No properties give an empty string, and the message takes its place.
    list.innerHTML =
      properties.map(wallpaperEnginePropertyMarkup).join('') ||
      '<p class="empty-line">这个项目没有声明可调整的用户属性。</p>';
  }
  // Both buttons need a workshop id of 5 to 32 digits, the one for Wallpaper Engine included.
  // While the settings are being read there's no id, so they're disabled then too.
  const canOpen = !error && /^\d{5,32}$/.test(details?.workshopId ?? '');
  for (const target of ['we', 'workshop']) {
    const button = document.getElementById(`wallpaper-engine-details-${target}`) as HTMLButtonElement | null;
    if (button) button.disabled = !canOpen;
  }
}

function wallpaperEnginePropertyMarkup(property: WallpaperEngineProjectProperty): string {
  const { key, label, type, audio, autoMuted } = property;
  // Used only for audio properties; a property that isn't one shows no badge, even if it's marked
  // as muted.
  const badge = autoMuted ? '<i class="chip">加载时静音</i>' : '<i class="chip warning">音频相关</i>';
  return `<div class="wallpaper-engine-property">
    <b>${escHtml(label)}</b>
    <small>${escHtml(`${key} · ${type}`)}</small>
    ${audio ? badge : ''}
    <span>${escHtml(wallpaperEnginePropertyValueLabel(property))}</span>
  </div>`;
}

/**
 * An option's label wins over the plain value, and both sides are compared as text, so the number
 * 1 finds the option "1". Numbers are rounded to three places without trailing zeros: 0.12345
 * becomes "0.123" and 2.5 stays "2.5". Zero is handled as a number and so doesn't end up as unset.
 */
function wallpaperEnginePropertyValueLabel({ value, options = [] }: WallpaperEngineProjectProperty): string {
  const option = options.find(option => String(option.value) === String(value));
  if (option) return option.label;
  if (typeof value === 'boolean') return value ? '开启' : '关闭';
  if (typeof value === 'number') return String(Number(value.toFixed(3)));
  return value || '未设置';
}

// While it's open, the keyboard stays in it.
function openWallpaperEngineDrawer(drawer: HTMLElement): void {
  drawer.classList.add('show');
  drawer.setAttribute('aria-hidden', 'false');
  focusModal(drawer);
  // Focus has moved to the drawer by now; `inert` then shuts off the content behind it. The drawer
  // must lie outside that element, or it would be shut off too.
  wallpaperEngineModal()?.querySelector('.modal')?.toggleAttribute('inert', true);
}

function closeWallpaperEngineProjectDetails(): void {
  // Cleared even when the drawer isn't showing, so a reply still awaited is ignored.
  wallpaperEngineProjectDetailsId = '';
  const drawer = document.getElementById('wallpaper-engine-details-drawer');
  if (!drawer?.classList.contains('show')) return;
  // `inert` goes first, since an element inside it can't take the focus back. The drawer is hidden
  // only after the focus has left it.
  wallpaperEngineModal()?.querySelector('.modal')?.toggleAttribute('inert', false);
  returnModalFocus(drawer);
  drawer.classList.remove('show');
  drawer.setAttribute('aria-hidden', 'true');
}

/** Has the host show the drawer's project, in Wallpaper Engine or on its workshop page. */
async function launchWallpaperEngineProjectDetails(target: 'we' | 'workshop'): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  // Read once, before waiting: closing the drawer or changing its project meanwhile doesn't affect
  // this call.
  const id = wallpaperEngineProjectDetailsId;
  if (!id || typeof host?.openWallpaperEngineProjectDetails !== 'function') return;
  try {
    const place = target === 'workshop' ? 'workshop' : 'we';
    const { opened, fallback } = checkWallpaperEngineReply<WallpaperEngineLaunchReply>(
      await host.openWallpaperEngineProjectDetails(id, place),
      '打开失败',
    );
    // The message follows what the host reports as opened, not what was asked for.
    if (opened === 'wallpaper-engine') showToast('已在 Wallpaper Engine 中定位此壁纸；可打开项目设置栏调整');
    else showToast(fallback ? '当前 WE 版本无法直接定位，已打开创意工坊详情' : '已打开创意工坊详情');
  } catch (error) {
    // One known error code gets a text for the user; other messages are shown as they come.
    const message = (error as Error | undefined)?.message;
    showToast(
      message === 'WALLPAPER_ENGINE_WORKSHOP_DETAILS_UNAVAILABLE'
        ? '手动导入项目没有 Workshop ID，暂时无法在 WE 中定位'
        : message || '无法打开 Wallpaper Engine 项目详情',
    );
  }
}

interface WallpaperEngineLaunchReply {
  ok?: boolean;
  error?: string;
  /**
   * Only "wallpaper-engine" is told apart; any other value is taken as the workshop page.
   */
  opened?: string;
  /** The workshop page opened instead of Wallpaper Engine. */
  fallback?: boolean;
}

// ---- Presses ----

function onWallpaperEngineGridClick(event: MouseEvent): void {
  const target = event.target as Element;
  // The buttons lie inside the cards, so they're looked for first; otherwise pressing a star would
  // also activate the project. A press between the cards finds neither and does nothing.
  const button = target.closest<HTMLElement>('[data-wallpaper-action]');
  if (!button) {
    const card = target.closest<HTMLElement>('[data-wallpaper-id]');
    if (card) activateWallpaperEngineItem(card.dataset.wallpaperId);
    return;
  }
  event.preventDefault();
  event.stopPropagation();
  const { wallpaperAction: action, wallpaperId: id } = button.dataset;
  if (action === 'favorite') toggleFavoriteWallpaperEngineItem(id);
  else if (action === 'hide') hideWallpaperEngineItem(id);
  else if (action === 'details') showWallpaperEngineProjectDetails(id);
  else if (action === 'load-more') showMoreWallpaperEngineCards();
}

function onWallpaperEngineGridKey(event: KeyboardEvent): void {
  const { dataset } = event.target as HTMLElement;
  // Only the card itself qualifies. Its buttons carry an action and are left to the browser, which
  // turns these keys into a click for `onWallpaperEngineGridClick`.
  if (!['Enter', ' '].includes(event.key) || !dataset.wallpaperId || dataset.wallpaperAction) return;
  event.preventDefault();
  event.stopPropagation(); // Space also pauses the music
  activateWallpaperEngineItem(dataset.wallpaperId);
}

function onWallpaperEngineRootClick({ target }: MouseEvent): void {
  const button = (target as Element).closest<HTMLElement>('[data-wallpaper-action="remove-root"]');
  if (button) removeWallpaperEngineDirectory(button.dataset.rootId ?? '');
}

/** The player's own Escape would go on to close the console, from which the library was opened. */
function leaveWallpaperEngineLibraryByKey(event: KeyboardEvent): void {
  // During composition, Escape belongs to the input method in the search field. It's also left
  // alone while another layer lies on top of the library.
  if (event.key !== 'Escape' || event.isComposing || layerOnTop() !== wallpaperEngineModal()) return;
  event.preventDefault();
  // This also stops later listeners on the same element, but not ones that were registered earlier
  // and have already run.
  event.stopImmediatePropagation();
  // With the drawer open, the first Escape closes just that, and the next one closes the library.
  if (document.querySelector('#wallpaper-engine-details-drawer.show')) closeWallpaperEngineProjectDetails();
  else closeWallpaperEngineLibrary();
}
