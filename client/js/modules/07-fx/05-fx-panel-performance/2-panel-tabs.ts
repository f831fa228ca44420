// Which tab of the console is shown, and what its blocks are called.

var fxPanelTab = 'home';
/** Where each tab was left, in pixels. */
var fxPanelTabScroll: Record<string, number> = {};

/** Shows a tab where it was left; an unknown one gives the first. */
function setFxPanelTab(tab?: string): void {
  const panel = document.getElementById('fx-panel');
  const next = FX_CONSOLE_TABS.find(({ key }) => key === tab)?.key ?? 'home';
  const changed = next !== fxPanelTab;
  const keepsPlace = changed && panel?.dataset.consoleLayout === 'task-first-v2';
  if (keepsPlace) fxPanelTabScroll[fxPanelTab] = panel.scrollTop;
  fxPanelTab = next;

  for (const button of document.querySelectorAll<HTMLElement>('#fx-panel-tabs [data-fx-tab]')) {
    const isShown = button.dataset.fxTab === next;
    button.classList.toggle('active', isShown);
    button.ariaSelected = String(isShown);
    button.tabIndex = isShown ? 0 : -1;
    if (isShown && changed) button.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }
  for (const page of document.querySelectorAll<HTMLElement>('#fx-panel .fx-tab-page')) {
    const isShown = page.dataset.fxPage === next;
    page.classList.toggle('active', isShown);
    page.ariaHidden = String(!isShown);
  }
  if (keepsPlace) {
    requestAnimationFrame(() => {
      panel.scrollTop = fxPanelTabScroll[next] ?? 0;
    });
  }
  repositionFxFloatingPanels();
}

// ---- Captions ----

/** Gives title and sliders their captions, and adds what the page lacks. */
function relabelFxPanelControls(): void {
  const title = document.querySelector('#fx-panel .fx-title');
  if (title) title.textContent = '视觉控制台';
  ensureFxRangeControl('fx-lyrictranslationgap', 'fx-lyrictranslationscale', '译文字号', 0.46, 1.12, 0.01);
  ensureFxRangeControl('fx-lyrictranslationscale', 'fx-lyrictranslationopacity', '译文透明', 0.2, 1, 0.01);
  applyBackgroundMediaHint();
  for (const [id, [, caption]] of Object.entries(FX_SLIDERS)) setFxSliderLabel(id, caption);
}

/** The block that the console treats as one control: the nearest one around the element, else the element itself. */
function fxControlBlock(id: string): HTMLElement | null {
  const element = document.getElementById(id);
  const blocks =
    '.fx-slider, .lyric-color-row, .lyric-color-grid, .fx-seg, .preset-grid, .user-archive-grid, .fx-font-grid';
  return element?.closest<HTMLElement>(blocks) ?? element;
}

function setFxSliderLabel(id: string, text: string): void {
  const label = fxControlBlock(id)?.querySelector('label');
  if (label) label.textContent = text;
}

/** Gives a slider its range; one that the page lacks is made, after the anchor's block. */
function ensureFxRangeControl(
  anchorId: string,
  id: string,
  label: string,
  min: number,
  max: number,
  step: number,
): void {
  let slider = document.getElementById(id) as HTMLInputElement | null;
  if (!slider) {
    const anchor = fxControlBlock(anchorId);
    if (!anchor?.parentElement) return;
    const block = document.createElement('div');
    block.className = 'fx-slider';
    block.innerHTML = '<label></label><input type="range" /><output></output>';
    slider = block.querySelector('input')!;
    slider.id = id;
    const caption = block.querySelector('label')!;
    caption.htmlFor = id;
    caption.textContent = label;
    anchor.after(block);
  }
  slider.min = String(min);
  slider.max = String(max);
  slider.step = String(step);
}

function applyBackgroundMediaHint(): void {
  const value = document.getElementById('bg-image-value');
  if (!value) return;
  value.title = '支持封面原图、图片 / 视频上传，已设置媒体可重复裁切';
  if (document.getElementById('bg-media-hint')) return;
  const hint = document.createElement('small');
  hint.id = 'bg-media-hint';
  hint.textContent = '封面原图 / 图片 / 视频';
  value.closest('.fx-color-row-label')?.append(hint);
}
