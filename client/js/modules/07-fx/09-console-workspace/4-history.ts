// The undo history of the console, for the current run. It doesn't know what a control does: it compares all visual
// settings before and after a press or a drag, and brings back the ones that differ.

interface FxConsoleState {
  fx: FxArchiveSnapshot;
  closeBehavior: string;
  startupResumeMode: string;
  startupAutoplay: boolean;
  startupFastSkip: boolean;
  /** Only with presses: no slider changes it. */
  background?: FxConsoleBackground;
}

/** The user's own picture, video or cover behind the scene, which snapshots leave out. */
type FxConsoleBackground = Pick<FxSettings, (typeof FX_CONSOLE_BACKGROUND_KEYS)[number]>;

type FxConsolePrefKey = (typeof FX_CONSOLE_PREF_KEYS)[number];

/** The settings and the preferences that differ between two states. */
interface FxConsoleChanges {
  fx: string[];
  prefs: FxConsolePrefKey[];
}

/** The slider or colour input that made a change: undo moves it back as the user would. */
interface FxConsoleInputAdapter {
  kind: 'input';
  controlId: string;
  beforeValue: string;
  afterValue: string;
}

interface FxConsoleHistoryRecord {
  label: string;
  /** A later change of the same control may join this one. */
  controlKey: string;
  before: FxConsoleState;
  after: FxConsoleState;
  changes: FxConsoleChanges;
  adapter?: FxConsoleInputAdapter;
  time: number;
  detail: string;
}

/** A slider or a colour under the user's hand. */
interface FxConsoleRangeTxn {
  control: HTMLInputElement;
  entry: FxConsoleEntry;
  before: FxConsoleState;
  beforeValue: string;
  label: string;
  key: string;
}

const FX_CONSOLE_PREF_KEYS = ['closeBehavior', 'startupResumeMode', 'startupAutoplay', 'startupFastSkip'] as const;
const FX_CONSOLE_EXCLUDED_FX_KEYS = ['backgroundAlbumCover'];
const FX_CONSOLE_BACKGROUND_KEYS = ['backgroundMedia', 'backgroundImage', 'backgroundAlbumCover'] as const;
const FX_CONSOLE_HISTORY_LIMIT = 40;
const FX_CONSOLE_MERGE_MS = 650;
/** A finger that taps may slip as far as this, as browsers see it. */
const FX_CONSOLE_TAP_SLACK_PX = 15;

/** Oldest first. */
var fxConsoleHistory: FxConsoleHistoryRecord[] = [];
/** What has been taken back since the last change, the next to bring again last. */
var fxConsoleUndone: FxConsoleHistoryRecord[] = [];
var fxConsoleHistoryTxn: FxConsoleRangeTxn | null = null;
/** True while a state is brought back, until all that this sets off is over. */
var fxConsoleHistoryApplying = false;

// ---- States and how they differ ----

function captureFxConsoleState(): FxConsoleState {
  return {
    fx: captureFxArchiveSnapshot(),
    closeBehavior: closeBehaviorPreference,
    startupResumeMode: startupResumeModePreference,
    startupAutoplay: !!startupAutoplayPreference,
    startupFastSkip: !!startupFastSkipPreference,
  };
}

function captureFxConsoleBackground(): FxConsoleBackground {
  const { backgroundMedia, backgroundImage, backgroundAlbumCover } = fx;
  return { backgroundMedia, backgroundImage, backgroundAlbumCover };
}

function fxConsoleSameBackground(a?: FxConsoleBackground, b?: FxConsoleBackground): boolean {
  return FX_CONSOLE_BACKGROUND_KEYS.every(key => a?.[key] === b?.[key]);
}

function fxConsoleValueEqual(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

function fxConsoleChangedKeys(before: FxConsoleState, after: FxConsoleState): FxConsoleChanges {
  const keys = new Set([...Object.keys(before.fx), ...Object.keys(after.fx)]);
  for (const key of FX_CONSOLE_EXCLUDED_FX_KEYS) keys.delete(key);
  return {
    fx: [...keys].filter(key => !fxConsoleValueEqual(before.fx[key], after.fx[key])),
    prefs: FX_CONSOLE_PREF_KEYS.filter(key => !fxConsoleValueEqual(before[key], after[key])),
  };
}

function fxConsoleChangesEmpty({ fx, prefs }: FxConsoleChanges): boolean {
  return !fx.length && !prefs.length;
}

function fxConsoleStepEmpty({ before, after, changes }: Pick<FxConsoleHistoryRecord, 'before' | 'after' | 'changes'>) {
  return fxConsoleChangesEmpty(changes) && fxConsoleSameBackground(before.background, after.background);
}

function fxConsoleMergeChanges(records: FxConsoleHistoryRecord[]): FxConsoleChanges {
  return {
    fx: [...new Set(records.flatMap(record => record.changes.fx))],
    prefs: [...new Set(records.flatMap(record => record.changes.prefs))],
  };
}

function fxConsoleStateMatchesChanges(state: FxConsoleState, target: FxConsoleState, changes: FxConsoleChanges) {
  return (
    changes.fx.every(key => fxConsoleValueEqual(state.fx[key], target.fx[key])) &&
    changes.prefs.every(key => fxConsoleValueEqual(state[key], target[key]))
  );
}

function fxConsoleHistoryDetail({ before, after, changes }: FxConsoleHistoryRecord): string {
  const pairs = [
    ...changes.fx.map(key => [before.fx[key], after.fx[key]]),
    ...changes.prefs.map(key => [before[key], after[key]]),
  ];
  if (pairs.length > 1) return `${pairs.length} 项参数`;
  return pairs.length ? pairs[0].map(fxConsoleFormatHistoryValue).join(' → ') : '';
}

function fxConsoleFormatHistoryValue(value: unknown): string {
  if (value === true) return '开启';
  if (value === false) return '关闭';
  if (value == null) return '无';
  if (typeof value !== 'number') return String(value);
  const whole = Math.round(value);
  return String(Math.abs(value - whole) < 0.0001 ? whole : Number(value.toFixed(2)));
}

// ---- Recording ----

function pushFxConsoleHistory(
  label: string,
  controlKey: string,
  before: FxConsoleState,
  after: FxConsoleState,
  mergeable?: boolean,
  adapter?: FxConsoleInputAdapter,
): void {
  const changes = fxConsoleChangedKeys(before, after);
  if (fxConsoleHistoryApplying || fxConsoleStepEmpty({ before, after, changes })) return;
  const time = Date.now();
  const last = fxConsoleHistory.at(-1);
  if (mergeable && last?.controlKey === controlKey && time - last.time < FX_CONSOLE_MERGE_MS) {
    last.after = after;
    last.changes = fxConsoleChangedKeys(last.before, after);
    last.time = time;
    last.detail = fxConsoleHistoryDetail(last);
    if (adapter) last.adapter = { ...(last.adapter ?? adapter), afterValue: adapter.afterValue };
    // The control is back where it started.
    if (fxConsoleChangesEmpty(last.changes)) fxConsoleHistory.pop();
  } else {
    fxConsoleUndone = [];
    const record = { label, controlKey, before, after, changes, adapter, time, detail: '' };
    record.detail = fxConsoleHistoryDetail(record);
    fxConsoleHistory.push(record);
    if (fxConsoleHistory.length > FX_CONSOLE_HISTORY_LIMIT) fxConsoleHistory.shift();
  }
  renderFxConsoleHistory();
}

/** Whether a press on the element changes a setting for good, and not only for the eye. */
function fxConsoleClickIsReversible(element: Element, entry = fxConsoleEntryForElement(element)): boolean {
  if (!entry?.history || element.matches('input[type="range"], input[type="color"]')) return false;
  const outside =
    '.fx-console-toolbar, .fx-console-group-head, #audio-output-panel, #cache-storage-panel, .memory-action-row, ' +
    '.bg-media-row, .wallpaper-engine-row';
  if (element.closest(outside)) return false;
  if (element.closest('#user-archive-grid')) return element.closest('button')?.textContent?.trim() === '应用';
  const pressed = 'button, .fx-toggle, .fx-seg, .lyric-color-row, .fx-font-grid, .preset-card, .fx-actions';
  return !!element.closest(pressed);
}

function fxConsoleHistoryControlLabel(entry: FxConsoleEntry, element: Element): string {
  const button = element.closest('button:not(.fx-reset-one)');
  const text = button?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
  return text && text !== entry.title && text.length < 22 ? `${entry.title} · ${text}` : entry.title;
}

// Runs before the control's own handlers; what they have made of the settings is seen once they're through.
function recordFxConsoleClick(event: Event): void {
  const element = event.target as Element;
  const entry = fxConsoleEntryForElement(element);
  if (fxConsoleHistoryApplying || !entry || !fxConsoleClickIsReversible(element, entry)) return;
  const label = fxConsoleHistoryControlLabel(entry, element);
  const capture = () => ({ ...captureFxConsoleState(), background: captureFxConsoleBackground() });
  const before = capture();
  setTimeout(() => {
    const after = capture();
    if (!element.closest('#preset-grid, #user-archive-grid')) keepFxConsoleView(before, after);
    pushFxConsoleHistory(label, `${entry.id}:${label}`, before, after);
  });
}

// The scene turns by itself while a setting is changed. Only presets and archives move the view.
function keepFxConsoleView(before: FxConsoleState, after: FxConsoleState): void {
  for (const key of Object.keys(after.fx)) if (isCameraArchiveKey(key)) after.fx[key] = before.fx[key];
}

// ---- Sliders and colours: from the first touch to the end of it ----

function isFxConsoleRangeInput(element: EventTarget | null): element is HTMLInputElement {
  return element instanceof HTMLInputElement && (element.type === 'range' || element.type === 'color');
}

function fxConsoleBeginRangeTxn(control: HTMLInputElement): void {
  const entry = fxConsoleEntryForElement(control);
  if (fxConsoleHistoryApplying || !entry?.history || fxConsoleHistoryTxn?.control === control) return;
  fxConsoleHistoryTxn = {
    control,
    entry,
    before: captureFxConsoleState(),
    beforeValue: control.value,
    label: entry.title,
    key: control.id || entry.id,
  };
}

/** Records what the pending change has come to. A target that has no part in it leaves it pending. */
function fxConsoleCommitRangeTxn(target?: EventTarget | null): void {
  const txn = fxConsoleHistoryTxn;
  if (!txn || fxConsoleHistoryApplying) return;
  if (target && target !== txn.control && !isInColorLab(target)) return;
  fxConsoleHistoryTxn = null;
  const after = captureFxConsoleState();
  keepFxConsoleView(txn.before, after);
  pushFxConsoleHistory(txn.label, txn.key, txn.before, after, true, {
    kind: 'input',
    controlId: txn.control.id,
    beforeValue: txn.beforeValue,
    afterValue: txn.control.value,
  });
}

// A slider jumps to the finger that comes down on it, which may only want to scroll. The browser says so by taking the
// touch over, but not of a quick flick.
function bindScrollOverSliders(panel: HTMLElement): void {
  let down: PointerEvent | null = null;
  panel.addEventListener('pointerdown', event => (down = event.pointerType === 'touch' ? event : null), true);
  panel.addEventListener('pointermove', ({ target, clientX, clientY }) => {
    if (!down) return;
    const [x, y] = [Math.abs(clientX - down.clientX), Math.abs(clientY - down.clientY)];
    if (Math.max(x, y) <= FX_CONSOLE_TAP_SLACK_PX) return;
    down = null;
    if (y > x) putBackScrolledSlider(target);
  });
  panel.addEventListener('pointercancel', ({ target }) => putBackScrolledSlider(target));
}

function putBackScrolledSlider(target: EventTarget | null): void {
  const txn = fxConsoleHistoryTxn;
  if (txn?.control !== target || txn.control.type !== 'range' || txn.control.value === txn.beforeValue) return;
  txn.control.value = txn.beforeValue;
  txn.control.dispatchEvent(new Event('input', { bubbles: true }));
  // Some sliders also choose a mode, or push another.
  const after = captureFxConsoleState();
  keepFxConsoleView(txn.before, after);
  const fields = fxConsoleChangedKeys(txn.before, after).fx;
  if (fields.length) fxConsoleApplySettings(txn.before, fields, { user: true, reason: 'consoleHistoryUndo', fields });
}

function isInColorLab(target: EventTarget | null): boolean {
  return target instanceof Element && !!target.closest('#color-lab-pop');
}

function bindFxConsoleRecording(panel: HTMLElement): void {
  const begin = ({ target }: Event) => {
    if (isFxConsoleRangeInput(target)) fxConsoleBeginRangeTxn(target);
  };
  const commit = (target?: EventTarget | null) => queueMicrotask(() => fxConsoleCommitRangeTxn(target));
  panel.addEventListener('click', recordFxConsoleClick, true);
  panel.addEventListener('pointerdown', begin, true);
  bindScrollOverSliders(panel);
  panel.addEventListener('focusin', begin);
  panel.addEventListener('keydown', event => {
    if ((event.target as HTMLInputElement).type === 'range') begin(event);
  });
  panel.addEventListener('change', event => commit(event.target));
  panel.addEventListener('focusout', event => commit(event.target));

  const lab = document.getElementById('color-lab-pop');
  const beginInLab = () => {
    if (!fxConsoleHistoryTxn && colorLabState.picker) fxConsoleBeginRangeTxn(colorLabState.picker);
  };
  lab?.addEventListener('pointerdown', beginInLab, true);
  // A colour can be typed, too.
  lab?.addEventListener('keydown', beginInLab, true);
  for (const type of ['click', 'change']) lab?.addEventListener(type, event => commit(event.target));

  document.addEventListener('pointerup', ({ target }) => {
    const type = fxConsoleHistoryTxn?.control.type;
    const inLab = isInColorLab(target);
    if (inLab && (target as Element).closest('button')) return;
    if (type === 'range' || (type === 'color' && inLab)) commit();
  });
  document.addEventListener('pointercancel', () => commit());
  window.addEventListener('blur', () => fxConsoleCommitRangeTxn());
}

// ---- Going back ----

function undoFxConsoleHistory(): void {
  const record = fxConsoleHistory.at(-1);
  if (!record || !fxConsoleApplyState(record.before, record.label, [record], true)) return;
  fxConsoleUndone.push(fxConsoleHistory.pop()!);
  renderFxConsoleHistory();
}

/** Makes the change again that was taken back last. */
function redoFxConsoleHistory(): void {
  const record = fxConsoleUndone.at(-1);
  if (!record) return;
  // The way back from the state before it.
  const { before, after, adapter } = record;
  const reversed = { ...record, before: after, after: before };
  if (adapter) reversed.adapter = { ...adapter, beforeValue: adapter.afterValue, afterValue: adapter.beforeValue };
  if (!fxConsoleApplyState(after, record.label, [reversed], true)) return;
  showToast(`已重做：${record.label}`);
  fxConsoleHistory.push(fxConsoleUndone.pop()!);
  renderFxConsoleHistory();
}

/** Takes back the record at the index, 0 the oldest, and every newer one. */
function rollbackFxConsoleHistoryTo(index: number): void {
  if (!fxConsoleHistory.length) return;
  const from = clampRange(Math.trunc(Number(index)) || 0, 0, fxConsoleHistory.length - 1);
  const { before, label } = fxConsoleHistory[from];
  if (!fxConsoleApplyState(before, label, fxConsoleHistory.slice(from))) return;
  fxConsoleUndone.push(...fxConsoleHistory.splice(from).reverse());
  renderFxConsoleHistory();
}

/** Brings back what the records changed, and nothing else. Returns whether it did. */
function fxConsoleApplyState(
  state: FxConsoleState | null | undefined,
  label: string,
  records: FxConsoleHistoryRecord[],
  allowAdapter?: boolean,
): boolean {
  if (!state || fxConsoleHistoryApplying) return false;
  if (records.every(fxConsoleStepEmpty)) return false;
  const changes = fxConsoleMergeChanges(records);
  const background = fxConsoleBackgroundBefore(records);
  const fields = background ? [...changes.fx, ...FX_CONSOLE_BACKGROUND_KEYS] : changes.fx;
  const save: FxSaveOptions = { user: true, reason: 'consoleHistoryUndo', fields };
  fxConsoleHistoryApplying = true;
  try {
    if (background) {
      Object.assign(fx, background);
      updateCustomBackgroundControls();
    }
    const adapter = allowAdapter && records.length === 1 && !changes.prefs.length ? records[0].adapter : undefined;
    if (!(adapter && fxConsoleReplayInput(adapter, state, changes)) && changes.fx.length) {
      fxConsoleApplySettings(state, changes.fx, save);
    }
    fxConsoleApplyPreferences(state, changes.prefs);
    configureMemoryReductFromFx('history-undo', false);
    saveLyricLayout(save);
    showToast(`已回退：${label}`);
    return true;
  } catch (error) {
    console.error('[FxConsole] history rollback failed', error);
    showToast('回退失败，请重试');
    return false;
  } finally {
    setTimeout(() => {
      fxConsoleHistoryApplying = false;
      renderFxConsoleHistory();
    });
  }
}

/** What the records have taken from behind the scene; null when nothing, or when another has been chosen since. */
function fxConsoleBackgroundBefore(records: FxConsoleHistoryRecord[]): FxConsoleBackground | null {
  const now = captureFxConsoleBackground();
  let background = now;
  for (const { before, after } of records.toReversed()) {
    if (before.background && fxConsoleSameBackground(after.background, background)) background = before.background;
  }
  return fxConsoleSameBackground(background, now) ? null : background;
}

/** Moves the control back as the user would. Tells whether that was enough. */
function fxConsoleReplayInput(adapter: FxConsoleInputAdapter, state: FxConsoleState, changes: FxConsoleChanges) {
  const control = document.getElementById(adapter.controlId);
  if (!isFxConsoleRangeInput(control)) return false;
  control.value = adapter.beforeValue;
  control.dispatchEvent(new Event('input', { bubbles: true }));
  control.dispatchEvent(new Event('change', { bubbles: true }));
  return fxConsoleStateMatchesChanges(captureFxConsoleState(), state, changes);
}

// Sets `playbackVisualPreset` and `startupVisualPreviewActive` back where the preset isn't part of the step: applying a
// snapshot would otherwise make the preset of the start-up preview the user's own.
function fxConsoleApplySettings(state: FxConsoleState, keys: string[], save: FxSaveOptions): void {
  const snapshot = captureFxArchiveSnapshot();
  // A preset brings its own view along, over which the one from before or the present one is laid.
  const movesView = keys.some(key => key === 'preset' || isCameraArchiveKey(key));
  for (const key of Object.keys(snapshot)) if (!movesView && isCameraArchiveKey(key)) delete snapshot[key];
  for (const key of keys) snapshot[key] = state.fx[key];
  const kept = [playbackVisualPreset, startupVisualPreviewActive] as const;
  if (!applyFxArchiveSnapshot(snapshot, save)) throw new Error('视觉状态恢复失败');
  if (!keys.includes('preset')) [playbackVisualPreset, startupVisualPreviewActive] = kept;
}

function fxConsoleApplyPreferences(state: FxConsoleState, keys: FxConsolePrefKey[]): void {
  for (const key of keys) {
    if (state[key] == null) continue;
    if (key === 'closeBehavior') setCloseBehaviorPreference(state.closeBehavior, { toast: false });
    if (key === 'startupResumeMode') setStartupResumeModePreference(state.startupResumeMode, { toast: false });
    if (key === 'startupAutoplay' && startupAutoplayPreference !== state.startupAutoplay) toggleStartupAutoplay();
    if (key === 'startupFastSkip' && startupFastSkipPreference !== state.startupFastSkip) toggleStartupFastSkip();
  }
}

// ---- The list ----

function renderFxConsoleHistory(): void {
  const undo = document.getElementById('fx-console-undo') as HTMLButtonElement | null;
  if (undo) undo.disabled = !fxConsoleHistory.length || fxConsoleHistoryApplying;
  showFxConsoleRedo(undo);
  const list = document.getElementById('fx-console-history');
  if (!list) return;
  list.innerHTML =
    '<div class="fx-console-history-head"><b>最近操作</b><small>当前会话 · 最多 40 条</small></div>' +
    (fxConsoleHistory.map(fxConsoleHistoryRow).reverse().join('') ||
      '<p class="empty-line">调整设置后会在这里留下可回退记录</p>');
}

// Its button stands beside undo as long as there is something to make again: before it, where it doesn't push undo away
// from the pointer.
function showFxConsoleRedo(undo: HTMLElement | null): void {
  const shown = document.getElementById('fx-console-redo') as HTMLButtonElement | null;
  if (!fxConsoleUndone.length) {
    // Whoever works with keys stays in the row.
    if (shown === document.activeElement) document.getElementById('fx-console-history-toggle')?.focus();
    shown?.remove();
    return;
  }
  const redo = shown ?? document.createElement('button');
  redo.disabled = fxConsoleHistoryApplying;
  if (shown) return;
  redo.id = 'fx-console-redo';
  redo.title = redo.ariaLabel = '重做刚撤销的设置';
  redo.textContent = '↷';
  redo.addEventListener('click', redoFxConsoleHistory);
  undo?.before(redo);
}

function fxConsoleHistoryRow({ label, time, detail }: FxConsoleHistoryRecord, index: number): string {
  const isNewest = index === fxConsoleHistory.length - 1;
  const clock = new Date(time).toTimeString().slice(0, 8);
  return `<div class="fx-console-history-row">
    <b>${escHtml(label)}</b><small>${escHtml([clock, detail].filter(Boolean).join(' · '))}</small>
    <button class="fx-mini-btn" onclick="${isNewest ? 'undoFxConsoleHistory()' : `rollbackFxConsoleHistoryTo(${index})`}"
      >${isNewest ? '撤销' : '撤销至此项前'}</button></div>`;
}

/** Binds search and history, once, when everything else of the console stands. */
function initFxConsoleSearchAndHistory(): void {
  const panel = document.getElementById('fx-panel');
  const search = document.getElementById('fx-console-search') as HTMLInputElement | null;
  if (!panel || !search || panel.dataset.consoleHistory) return;
  panel.dataset.consoleHistory = 'bound';
  bindFxConsoleSearch(search);
  document.getElementById('fx-console-undo')?.addEventListener('click', undoFxConsoleHistory);
  bindFxConsoleRecording(panel);
  fxConsoleRegisterHotkeySearchEntry();
  renderFxConsoleHistory();
}
