// Turns the console's long column of controls into its workspace: toolbar, tabs and groups. The controls are moved, not
// copied, so that what is bound to them stays bound.

/** A control that stands in the workspace. Search and undo know it by this. */
interface FxConsoleEntry {
  /**
   * Has the form `fx-console-entry-3` and is also written to the element's
   * `data-fx-console-entry`; that pair is how an element inside the panel leads back to its entry.
   */
  id: string;
  title: string;
  /**
   * Further search words, separated by spaces. The string grows when the layout names the same
   * block more than once.
   */
  aliases: string;
  /**
   * When false, presses and slider moves on this control leave no undo record.
   */
  history: boolean;
  /**
   * Joined with `group` as `tab:group`, this is the key into `fxConsoleGroups`.
   */
  tab: string;
  tabLabel: string;
  group: string;
  groupLabel: string;
  /**
   * The whole block that was moved, which may hold several inputs, and not necessarily the input
   * the layout refers to.
   */
  element: HTMLElement;
}

/** In the order of the layout. */
var fxConsoleRegistry: FxConsoleEntry[] = [];
/** The groups by tab key, colon and group key. */
var fxConsoleGroups: Record<string, HTMLElement> = {};

/**
 * What counts as one movable unit. `closest` takes the nearest ancestor that matches, whatever the
 * order in this list, so a label, its input and its output travel together. A control outside all
 * of these moves alone.
 */
const FX_CONSOLE_BLOCKS =
  '.fx-slider, .lyric-color-row, .lyric-color-grid, .fx-seg, .preset-grid, .user-archive-grid, .fx-font-grid, ' +
  '.fx-toggle, .lyric-glitch-controls, .lyric-glow-effect-row, .sonic-audio-monitor, .audio-output-section, ' +
  '.cache-storage-panel, .memory-status-chip, .memory-status-sub, .memory-action-row, .fx-actions';

/** Builds the workspace once; after that it only shows the current tab. */
function organizeFxConsoleWorkspace(): void {
  const panel = document.getElementById('fx-panel');
  if (!panel) return;
  if (panel.dataset.consoleLayout) {
    setFxPanelTab(fxPanelTab);
    return;
  }
  const head = panel.querySelector('.fx-head');
  // Taken before the toolbar and the pages are added, because everything in this list is searched
  // for strays and then removed from the panel. Taken later, it would include the new workspace
  // itself.
  const roots = [...panel.children].filter(child => child !== head) as HTMLElement[];
  fxConsoleRegistry = [];
  fxConsoleGroups = {};
  fxConsoleMakeToolbar(panel);

  const pages: Record<string, HTMLElement> = {};
  for (const tab of FX_CONSOLE_TABS) pages[tab.key] = fxConsoleMakePage(panel, tab);
  for (const { key, groups } of FX_CONSOLE_LAYOUT) {
    // Each key of the layout has to exist among the tabs: a page is made only for those, and
    // without one the group has nowhere to go.
    const tab = FX_CONSOLE_TABS.find(known => known.key === key)!;
    for (const group of groups) fxConsoleFillGroup(pages[key], tab, group, group.items);
  }

  // Has to come after the layout is filled, since a placed control is recognised by the mark it
  // got when it was moved.
  const strays = fxConsoleFindUnclassifiedControls(roots);
  if (strays.length) {
    // A stray is named by the first 40 characters of its own text; one without text, such as a
    // bare input, gets the general label.
    const items = strays.map(element =>
      fxConsoleItem({ element }, element.textContent!.trim().slice(0, 40) || '兼容设置', '其他 兼容'),
    );
    // The page is chosen by key but the tab by position, so `system` has to stay last in
    // `FX_CONSOLE_TABS`. Otherwise the group's ids and entries would name a different tab from the
    // page they stand on.
    fxConsoleFillGroup(pages.system, FX_CONSOLE_TABS.at(-1)!, FX_CONSOLE_OTHER_GROUP, items);
    console.warn('[FxConsole] residual controls:', strays.length);
  }
  // A root that was itself moved into a group now has another parent and stays. The others go,
  // with whatever wrappers and headings are left in them.
  for (const root of roots) if (root.parentElement === panel) root.remove();

  bindFxConsoleTabs();
  // Set only once everything is built; from then on a call ends at the check at the top, which
  // keeps the listeners of the tabs from being bound twice.
  panel.dataset.consoleLayout = 'task-first-v2';
  setFxPanelTab(fxPanelTab);
}

// ---- What it's made of ----

function fxConsoleMakeToolbar(panel: HTMLElement): HTMLElement {
  const toolbar = document.createElement('div');
  toolbar.id = toolbar.className = 'fx-console-toolbar';
  const tabs = FX_CONSOLE_TABS.map(
    ({ key, label }) => `<button id="fx-console-tab-${key}" role="tab" data-fx-tab="${key}"
      aria-controls="fx-console-page-${key}" aria-selected="false" tabindex="-1">${label}</button>`,
  );
  toolbar.innerHTML = `
    <div class="fx-console-search-row" role="search">
      <span aria-hidden="true">⌕</span>
      <input id="fx-console-search" type="search" autocomplete="off" spellcheck="false" aria-label="搜索视觉控制台功能"
        placeholder="搜索功能，如：粒子、缓存、歌词" aria-controls="fx-console-search-results" aria-expanded="false" />
      <button id="fx-console-undo" title="撤销上一步设置" aria-label="撤销上一步设置" disabled>↶<span>撤销</span></button>
      <button id="fx-console-history-toggle" title="最近操作" aria-label="最近操作" aria-haspopup="true"
        aria-controls="fx-console-history" aria-expanded="false">◷<span>历史</span></button>
    </div>
    <div id="fx-console-search-results" class="fx-console-popover fx-console-search-results" hidden></div>
    <div id="fx-panel-tabs" class="fx-panel-tabs" role="tablist" aria-label="视觉控制台分类">${tabs.join('')}</div>
    <div id="fx-console-history" class="fx-console-popover fx-console-history-popover" hidden></div>`;
  panel.append(toolbar);
  return toolbar;
}

function fxConsoleMakePage(panel: HTMLElement, { key }: FxConsoleTab): HTMLElement {
  const page = document.createElement('div');
  page.id = `fx-console-page-${key}`;
  page.className = 'fx-tab-page';
  page.dataset.fxPage = key;
  page.role = 'tabpanel';
  page.setAttribute('aria-labelledby', `fx-console-tab-${key}`);
  // Every page starts hidden to assistive technology; the build ends by asking for the current
  // tab.
  page.ariaHidden = 'true';
  panel.append(page);
  return page;
}

/** Adds a group to a tab's page and returns its body, which takes the controls. */
function fxConsoleMakeGroup(page: HTMLElement, tabMeta: FxConsoleTab, groupMeta: FxConsoleGroup): HTMLElement {
  // The head and the body name each other through this id: tab `system` and group `startup` give
  // `fx-console-system-startup-head` and `fx-console-system-startup-body`.
  const id = `fx-console-${tabMeta.key}-${groupMeta.key}`;
  // A group without `open` in the layout starts folded.
  const isOpen = groupMeta.open === true;
  const group = document.createElement('section');
  group.className = 'fx-fold fx-console-group';
  group.classList.toggle('open', isOpen);
  group.dataset.fxConsoleGroup = groupMeta.key;
  group.dataset.fxConsoleTab = tabMeta.key;
  group.setAttribute('aria-labelledby', `${id}-head`);
  group.innerHTML = `
    <button id="${id}-head" class="fx-fold-head fx-console-group-head" aria-expanded="${isOpen}" aria-controls="${id}-body">
      <span><b>${groupMeta.title}</b><small>${groupMeta.hint ?? ''}</small></span><i aria-hidden="true">▶</i>
    </button>
    <div id="${id}-body" class="fx-fold-body fx-console-group-body"></div>`;
  group.querySelector('button')!.addEventListener('click', () => {
    // Reads the class at the moment of the click, so the toggle stays right when search has opened
    // the group in the meantime.
    setFxConsoleGroupOpen(group, !group.classList.contains('open'));
    repositionFxFloatingPanels();
  });
  page.append(group);
  fxConsoleGroups[`${tabMeta.key}:${groupMeta.key}`] = group;
  return group.querySelector<HTMLElement>('.fx-fold-body')!;
}

function setFxConsoleGroupOpen(group: HTMLElement, open: boolean): void {
  group.classList.toggle('open', open);
  group.querySelector('.fx-fold-head')!.ariaExpanded = String(open);
}

function fxConsoleFillGroup(page: HTMLElement, tab: FxConsoleTab, group: FxConsoleGroup, items: FxConsoleItem[]): void {
  const body = fxConsoleMakeGroup(page, tab, group);
  // A fresh state for each group, so that a grid of switches never carries over into the next
  // group.
  const state = { grid: null };
  for (const item of items) fxConsoleAppendItem(body, tab, group, item, state);
}

// ---- Moving the controls ----

function fxConsoleResolveBlock(ref: FxConsoleRef): HTMLElement | null {
  let element: HTMLElement | null;
  if (typeof ref === 'string') element = document.getElementById(ref);
  else if ('element' in ref) element = ref.element;
  else element = document.querySelector(`#fx-panel ${ref.selector}`) ?? document.querySelector(ref.selector);
  return element?.closest<HTMLElement>(FX_CONSOLE_BLOCKS) ?? element;
}

/** Moves a control into a group. `state` holds the grid that switches following each other share. */
function fxConsoleAppendItem(
  body: HTMLElement,
  tabMeta: FxConsoleTab,
  groupMeta: FxConsoleGroup,
  item: FxConsoleItem,
  state: { grid: HTMLElement | null },
): void {
  const { title, aliases, history } = item;
  const element = fxConsoleResolveBlock(item.ref);
  if (!element) {
    console.warn('[FxConsole] control missing:', title, item.ref);
    return;
  }
  // Two references can end in the same block, for example two buttons of one `.fx-seg`. The first
  // keeps its place and title; the second only adds its search words. Moving it again would tear
  // it out of the group it already has.
  const known = fxConsoleRegistry.find(entry => entry.element === element);
  if (known) {
    known.aliases += ` ${aliases}`;
    return;
  }
  // Switches in a row share one grid, and any other control ends it. For switch, switch, slider,
  // switch, the body gets a grid of two, the slider, then a second grid of one.
  if (element.classList.contains('fx-toggle')) {
    if (!state.grid) {
      state.grid = document.createElement('div');
      state.grid.className = 'fx-toggle-grid fx-console-toggle-grid';
      body.append(state.grid);
    }
    state.grid.append(element);
  } else {
    state.grid = null;
    body.append(element);
  }

  // Counts from the length of the registry, so the first entry is 1. The numbers stay unique
  // because entries are only added after a build has emptied the list.
  const id = `fx-console-entry-${fxConsoleRegistry.length + 1}`;
  element.dataset.fxConsoleEntry = id;
  element.dataset.fxConsoleTab = tabMeta.key;
  element.dataset.fxConsoleGroup = groupMeta.key;
  element.dataset.fxConsoleTitle = title;
  element.dataset.fxConsoleHistory = history ? 'on' : 'off';
  fxConsoleRegistry.push({
    id,
    title,
    aliases,
    history,
    tab: tabMeta.key,
    tabLabel: tabMeta.label,
    group: groupMeta.key,
    groupLabel: groupMeta.title,
    element,
  });
}

/** The blocks of the controls that nobody has placed, each once. */
function fxConsoleFindUnclassifiedControls(roots: HTMLElement[]): HTMLElement[] {
  const controls = 'input:not([type="hidden"]), select, textarea, button';
  const placed = '[data-fx-console-entry], .fx-console-toolbar, .fx-fold-head, .fx-advanced-head';
  const blocks = new Set<HTMLElement>();
  for (const root of roots) {
    if (!root.isConnected) continue;
    // `querySelectorAll` finds descendants only, so the root is put in front: it may be a control
    // itself.
    for (const control of [root, ...root.querySelectorAll<HTMLElement>('*')]) {
      if (!control.matches(controls) || control.closest(placed)) continue;
      // The set folds several controls of one block into one stray: three buttons in a
      // `.preset-grid` give that grid once.
      blocks.add(control.closest<HTMLElement>(FX_CONSOLE_BLOCKS) ?? control);
    }
  }
  return [...blocks];
}

// ---- The tab strip ----

function bindFxConsoleTabs(): void {
  // Relies on the toolbar being in the document already. The listeners sit on the strip, so one
  // pair serves all tabs.
  const strip = document.getElementById('fx-panel-tabs')!;
  const tabOf = (event: Event) => (event.target as Element).closest<HTMLElement>('[data-fx-tab]');
  strip.addEventListener('click', event => {
    const tab = tabOf(event);
    if (!tab) return;
    setFxPanelTab(tab.dataset.fxTab);
    closeFxConsolePopovers();
  });
  strip.addEventListener('keydown', event => {
    const tab = tabOf(event);
    if (!tab) return;
    const tabs = [...strip.querySelectorAll<HTMLElement>('[data-fx-tab]')];
    const at = tabs.indexOf(tab);
    const places: Record<string, number> = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 };
    if (!(event.key in places)) return;
    event.preventDefault();
    // The same keys change the song and bring the home screen.
    event.stopPropagation();
    // Wraps at both ends. With five tabs, left from the first gives -1 % 5 = -1, which `at` reads
    // as the last; right from the last gives 5 % 5 = 0, the first. End uses -1 the same way.
    const next = tabs.at(places[event.key] % tabs.length)!;
    next.focus();
    setFxPanelTab(next.dataset.fxTab);
  });
}
