// Finds a control of the console by its name, a synonym, its place or its text, and leads the user to it.

const FX_CONSOLE_RESULT_LIMIT = 18;

/** Timers of the flash on a found control, 0 while there's none. */
var fxConsoleSearchHitDelayTimer = 0;
var fxConsoleSearchHitClearTimer = 0;

/**
 * Drops case, spaces and the separators - _ . / so that spelling matters less: `Lyric Glow-2.0`
 * becomes `lyricglow20`. Null and undefined become an empty string.
 */
function fxConsoleNormalizeSearch(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/[\s\-_./]+/g, '');
}

/**
 * Looks upward from the element, so any part of a block finds the entry of that block. Undefined
 * outside of the registered controls.
 */
function fxConsoleEntryForElement(element?: Element | null): FxConsoleEntry | undefined {
  const id = element?.closest<HTMLElement>('[data-fx-console-entry]')?.dataset.fxConsoleEntry;
  return id ? fxConsoleRegistry.find(entry => entry.id === id) : undefined;
}

/** What the control is set to, as text. */
function fxConsoleCurrentValue({ element }: FxConsoleEntry): string {
  // The block can be the input itself or contain it, so both are tried.
  const input = (type: string) => {
    const selector = `input[type="${type}"]`;
    return (element.matches(selector) ? element : element.querySelector(selector)) as HTMLInputElement | null;
  };
  const range = input('range');
  // Prefers the text shown beside the slider, which may carry a unit; an absent or empty `output`
  // leaves the raw value.
  if (range) return range.parentElement?.querySelector('output')?.textContent || range.value;
  const color = input('color');
  if (color) return color.value.toUpperCase();
  if (element.classList.contains('fx-toggle')) return element.classList.contains('on') ? '已开启' : '已关闭';
  return element.querySelector('.active')?.textContent?.trim() ?? '';
}

function renderFxConsoleSearchResults(query: unknown): void {
  const results = document.getElementById('fx-console-search-results');
  if (!results) return;
  const wanted = fxConsoleNormalizeSearch(query);
  // Also true for a query of separators only, such as ` - `. Without this stop, the empty string
  // would be found in every entry.
  if (!wanted) {
    results.replaceChildren();
    showFxConsolePopover('fx-console-search-results', false);
    return;
  }
  showFxConsolePopover('fx-console-history', false);
  // The text of the element is read anew for each query, so option names and shown values can be
  // found too. The spaces between the joined parts are stripped as well, so a match may run from
  // one part into the next.
  const hits = fxConsoleRegistry.filter(({ title, aliases, tabLabel, groupLabel, element }) =>
    fxConsoleNormalizeSearch([title, aliases, tabLabel, groupLabel, element.textContent].join(' ')).includes(wanted),
  );
  // Hits keep the order of the registry; there is no ranking, and those beyond the limit are
  // simply left out.
  results.replaceChildren(...hits.slice(0, FX_CONSOLE_RESULT_LIMIT).map(fxConsoleResultRow));
  if (!hits.length) {
    const none = document.createElement('p');
    none.className = 'empty-line';
    none.textContent = `没有找到“${String(query).trim().slice(0, 30)}”`;
    results.append(none);
  }
  showFxConsolePopover('fx-console-search-results', true);
}

function fxConsoleResultRow(entry: FxConsoleEntry): HTMLElement {
  const row = document.createElement('button');
  row.className = 'fx-console-search-result';
  row.innerHTML =
    `<b>${escHtml(entry.title)}</b><small>${escHtml(`${entry.tabLabel} › ${entry.groupLabel}`)}</small>` +
    `<span>${escHtml(fxConsoleCurrentValue(entry))}</span>`;
  row.addEventListener('click', () => fxConsoleFocusEntry(entry));
  return row;
}

/** Opens the control's tab and group, brings it into view and focuses it. */
function fxConsoleFocusEntry(entry: FxConsoleEntry): void {
  setFxPanelTab(entry.tab);
  const group = fxConsoleGroups[`${entry.tab}:${entry.group}`];
  if (group) setFxConsoleGroupOpen(group, true);
  closeFxConsolePopovers();
  // The tab and the group have just been opened; waiting a frame lets that take effect before the
  // element is measured and scrolled to.
  requestAnimationFrame(() => {
    const moves = !matchMedia('(prefers-reduced-motion: reduce)').matches;
    // A control of another preset is hidden: its group says so.
    const place = entry.element.getClientRects().length ? entry.element : (group ?? entry.element);
    place.scrollIntoView({ block: 'center', behavior: moves ? 'smooth' : 'auto' });
    const focusable = 'input:not([type="hidden"]), button, select, textarea, [tabindex]';
    const target = entry.element.matches(focusable)
      ? entry.element
      : entry.element.querySelector<HTMLElement>(focusable);
    // `preventScroll` keeps the focus from jumping to the element and cutting the smooth scroll
    // short. A block with nothing to focus leaves it to the head of the group.
    (target ?? group?.querySelector<HTMLElement>('.fx-fold-head'))?.focus({ preventScroll: true });
    flashFxConsoleEntry(entry.element, moves);
  });
}

function flashFxConsoleEntry(element: HTMLElement, moves: boolean): void {
  // Both timers belong to the previous hit. Left running, its delay could light the old control
  // after the new one was chosen.
  clearTimeout(fxConsoleSearchHitDelayTimer);
  clearTimeout(fxConsoleSearchHitClearTimer);
  for (const hit of document.querySelectorAll('#fx-panel .fx-search-hit')) hit.classList.remove('fx-search-hit');
  const flash = () => {
    fxConsoleSearchHitDelayTimer = 0;
    // The control may have left the document during the delay.
    if (!element.isConnected) return;
    element.classList.add('fx-search-hit');
    const clear = () => {
      fxConsoleSearchHitClearTimer = 0;
      element.classList.remove('fx-search-hit');
    };
    // With motion, the mark comes after 220 ms and goes 1650 ms later, 1870 ms after the call;
    // with reduced motion it comes at once and stays 1100 ms.
    fxConsoleSearchHitClearTimer = window.setTimeout(clear, moves ? 1650 : 1100);
  };
  if (moves) fxConsoleSearchHitDelayTimer = window.setTimeout(flash, 220);
  else flash();
}

// ---- The two pop-overs of the toolbar ----

function showFxConsolePopover(id: string, shown: boolean): void {
  const popover = document.getElementById(id);
  // The opener is found through its `aria-controls`: the search field for the results, the history
  // button for the list. Its expanded state therefore follows the pop-over.
  const opener = document.querySelector(`[aria-controls="${id}"]`);
  if (popover) popover.hidden = !shown;
  if (opener) opener.ariaExpanded = String(shown);
}

function closeFxConsolePopovers(): void {
  showFxConsolePopover('fx-console-search-results', false);
  showFxConsolePopover('fx-console-history', false);
}

/** The hotkeys' button stands in the head of the console, and is found as if it stood among the settings. */
function fxConsoleRegisterHotkeySearchEntry(): void {
  const button = document.getElementById('hotkey-settings-btn');
  // The mark on the button guards against a second registration. This has to run after the
  // workspace is built, because the build empties the registry.
  if (!button || button.dataset.fxConsoleEntry) return;
  const id = `fx-console-entry-${fxConsoleRegistry.length + 1}`;
  button.dataset.fxConsoleEntry = id;
  // Opening the hotkeys is no change of a setting, so there's nothing to undo.
  button.dataset.fxConsoleHistory = 'off';
  fxConsoleRegistry.push({
    id,
    title: '热键设置',
    aliases: '快捷键 局内热键 全局热键 键盘',
    history: false,
    tab: 'system',
    tabLabel: '系统',
    group: 'startup',
    groupLabel: '启动与退出',
    element: button,
  });
}

function bindFxConsoleSearch(search: HTMLInputElement): void {
  const show = () => renderFxConsoleSearchResults(search.value);
  search.addEventListener('input', show);
  search.addEventListener('focus', () => {
    // Text left in the field brings its results back when the user returns to it.
    if (search.value) show();
  });
  search.addEventListener('keydown', event => {
    if (event.key === 'Escape') {
      search.value = '';
      // With the field now empty, this clears the rows and hides the pop-over.
      show();
      search.blur();
    } else if (event.key === 'Enter') {
      // The line for no results lacks this class, so Enter does nothing then.
      const first = document.querySelector<HTMLElement>('#fx-console-search-results .fx-console-search-result');
      if (!first) return;
      event.preventDefault();
      first.click();
    }
  });

  document.getElementById('fx-console-history-toggle')?.addEventListener('click', () => {
    // Has to be read before both pop-overs are closed; afterwards the list would always count as
    // hidden, and the button could never close it.
    const opens = document.getElementById('fx-console-history')?.hidden === true;
    closeFxConsolePopovers();
    showFxConsolePopover('fx-console-history', opens);
  });
  // The panel behind them eases its own wheel.
  for (const popover of document.querySelectorAll('.fx-console-popover')) {
    popover.addEventListener('wheel', event => event.stopPropagation(), { passive: true });
  }
  document.addEventListener(
    'pointerdown',
    event => {
      // Presses in the toolbar are left to its own handlers: closing the history here would make
      // the click that follows open it again. The target can be the document, which has no
      // `closest`, hence the optional call.
      if (!(event.target as Element).closest?.('#fx-console-toolbar, #color-lab-pop')) closeFxConsolePopovers();
    },
    true,
  );
  document.addEventListener(
    'keydown',
    event => {
      const popover = document.querySelector('.fx-console-popover:not([hidden])');
      if (event.key !== 'Escape' || !popover || layerOnTop()) return;
      // The console itself stays open. In its own field, the search ends as well.
      if (event.target !== search) event.stopPropagation();
      // Focusing the field shows the results again if it holds text, so the closing has to come
      // after. Focus moves first because it would be lost with the hidden pop-over.
      if (popover.contains(document.activeElement)) search.focus();
      closeFxConsolePopovers();
    },
    true,
  );
}
