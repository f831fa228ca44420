// The colour lab: the console's one colour picker. It stands in for the system's dialog of every colour input, opens
// beside the input's row and hands each colour to the setter that belongs to the input's id.

interface ColorLabState {
  /** The colour input that is being edited; null while the lab is closed. */
  picker: HTMLInputElement | null;
  id: string;
  /** Hue as a share of a turn, saturation and value, all 0..1. */
  h: number;
  s: number;
  v: number;
  /** The pointer is down on the field of saturation and value. */
  dragging: boolean;
}

const COLOR_LAB_PRESETS = [
  { title: '极黑', color: '#000000' },
  { title: '极白', color: '#ffffff' },
  { title: '克莱因蓝', color: '#002fa7' },
  { title: '正红', color: '#f00000' },
  { title: '香槟金', color: '#c8a96a' },
  { title: '孔雀绿', color: '#006b5b' },
  { title: '午夜紫', color: '#2b164f' },
  { title: '银雾', color: '#d9dde2' },
];

// A click this soon after a press belongs to it.
const COLOR_LAB_CLICK_MS = 260;

/** Open while it has a `picker`. */
var colorLabState: ColorLabState = { picker: null, id: '', h: 0, s: 1, v: 1, dragging: false };
// Until when a click on an input is the end of a press that has opened the lab already.
var colorLabPressEnds = new WeakMap<HTMLInputElement, number>();

// ---- Hue, saturation and value ----

/** Channels 0..255 to hue, saturation and value 0..1. */
function rgbToHsv(r: number, g: number, b: number): { h: number; s: number; v: number } {
  const v = Math.max(r, g, b) / 255;
  const spread = v - Math.min(r, g, b) / 255;
  // The hue is the same in both models.
  return { h: rgbToHsl(r, g, b).h, s: v && spread / v, v };
}

/** Any hue: whole turns count as none. */
function hsvToHex(h: number, s: number, v: number): string {
  const turn = 6 * (h - Math.floor(h));
  const sector = Math.floor(turn);
  const saturation = clamp01(s);
  const most = clamp01(v);
  const least = most * (1 - saturation);
  const falling = most * (1 - (turn - sector) * saturation);
  const rising = most * (1 - (1 - (turn - sector)) * saturation);
  const [r, g, b] = [
    [most, rising, least],
    [falling, most, least],
    [least, most, rising],
    [least, falling, most],
    [rising, least, most],
    [most, least, falling],
  ][sector % 6];
  return rgbToHexColor(255 * r, 255 * g, 255 * b);
}

// ---- Opening and closing ----

/** Opens the lab for a colour input; closes it when it's open for that one. */
function openColorLabForPicker(picker?: HTMLInputElement | null): void {
  const pop = document.getElementById('color-lab-pop');
  if (!picker || !pop) return;
  if (pop.classList.contains('show') && colorLabState.picker === picker) {
    closeColorLab();
    return;
  }
  // What the last colour left behind: a grey takes no hue from it.
  Object.assign(colorLabState, { picker, id: picker.id, h: 0, s: 0, dragging: false });
  const row = picker.closest('.lyric-color-row');
  const name = (row?.textContent ?? '').replace(/#[0-9a-f]{6}/gi, '').trim();
  const title = document.getElementById('color-lab-title');
  if (title) title.textContent = name.slice(0, 24) || 'Color';
  syncColorLabUi(picker.value || '#000000');
  const presets = document.getElementById('color-lab-presets');
  if (presets) presets.innerHTML = COLOR_LAB_PRESETS.map(colorLabPresetHtml).join('');
  pop.classList.add('show');
  noteModalOpener(pop);
  placeFxFloatingPanel(pop, colorLabAnchor(picker));
}

function colorLabPresetHtml({ title, color }: { title: string; color: string }): string {
  return `<button title="${escHtml(title)}" data-color="${color}" style="--c: ${color}"></button>`;
}

function colorLabAnchor(picker: HTMLInputElement): Element {
  return picker.closest('.lyric-color-row') ?? picker;
}

function closeColorLab(): void {
  const pop = document.getElementById('color-lab-pop');
  const { h, s, v } = colorLabState;
  // Edits are applied as they're made; only a colour that is still being typed isn't.
  const typed = colorLabHexInput()?.value.trim() ?? '';
  const isTyped = /^#([0-9a-f]{3}){1,2}$/i.test(typed) && normalizeHexColor(typed) !== hsvToHex(h, s, v);
  if (isTyped) commitColorLabValue(true);
  Object.assign(colorLabState, { picker: null, id: '', dragging: false });
  if (pop?.contains(document.activeElement)) returnModalFocus(pop);
  pop?.classList.remove('show');
}

// ---- What it shows ----

function colorLabHexInput(): HTMLInputElement | null {
  return document.getElementById('color-lab-hex') as HTMLInputElement | null;
}

/** Shows a colour in the whole lab. */
function syncColorLabUi(hex?: string | null): void {
  const lab = colorLabState;
  const color = normalizeHexColor(hex, '#000000');
  // A colour that the state stands for leaves it alone: read back, a grey would lose its hue, and dark colours jump.
  if (color !== hsvToHex(lab.h, lab.s, lab.v)) {
    const { r, g, b } = hexToRgb(color);
    const { h, s, v } = rgbToHsv(r, g, b);
    Object.assign(lab, { h: s ? h : lab.h, s, v });
  }
  const hue = hsvToHex(lab.h, 1, 1);
  const pop = document.getElementById('color-lab-pop');
  pop?.style.setProperty('--lab-color', color);
  pop?.style.setProperty('--lab-hue', hue);
  document.getElementById('color-lab-preview')?.style.setProperty('--lab-color', color);
  const field = document.getElementById('color-lab-sv');
  field?.style.setProperty('--lab-hue', hue);
  field?.setAttribute('aria-valuenow', String(Math.round(100 * lab.s)));
  field?.setAttribute('aria-valuetext', `饱和度 ${Math.round(100 * lab.s)}%，明度 ${Math.round(100 * lab.v)}%`);
  const cursor = document.getElementById('color-lab-cursor');
  if (cursor) {
    cursor.style.left = `${(100 * lab.s).toFixed(2)}%`;
    cursor.style.top = `${(100 * (1 - lab.v)).toFixed(2)}%`;
  }
  const slider = document.getElementById('color-lab-hue') as HTMLInputElement | null;
  if (slider) slider.value = String(Math.round(360 * lab.h));
  const text = colorLabHexInput();
  if (text) text.value = color.toUpperCase();
}

// ---- Editing ----

/** Takes saturation and value from where the pointer is on the field. */
function updateColorLabFromSv(event: { clientX: number; clientY: number }): void {
  const box = document.getElementById('color-lab-sv')?.getBoundingClientRect();
  if (!box) return;
  const s = clamp01((event.clientX - box.left) / Math.max(1, box.width));
  const v = 1 - clamp01((event.clientY - box.top) / Math.max(1, box.height));
  editColorLab({ s, v });
}

function editColorLab(change: Partial<Pick<ColorLabState, 'h' | 's' | 'v'>>): void {
  const { h, s, v } = Object.assign(colorLabState, change);
  chooseColorLabColor(hsvToHex(h, s, v), true);
}

function chooseColorLabColor(color: string, silent?: boolean): void {
  syncColorLabUi(color);
  applyColorLabValue(color, silent);
}

/** Hands a colour to the setting that the lab is open for. */
function applyColorLabValue(hex?: string | null, silent?: boolean): void {
  const color = normalizeHexColor(hex, '#000000');
  const { picker, id } = colorLabState;
  if (picker) picker.value = color;
  setColorOfPicker(id, color);
  if (!silent) showToast(`颜色: ${color.toUpperCase()}`);
}

function setColorOfPicker(id: string, color: string): void {
  if (id === 'ui-accent-picker') setUiAccentColor(color, true);
  else if (id === 'visual-tint-picker') setVisualTintCustom(color, true);
  else if (id === 'home-accent-picker') setHomeAccentColor(color, true);
  else if (id === 'home-icon-picker') setHomeIconColor(color, true);
  else if (id === 'visual-icon-picker') setVisualIconColor(color, true);
  else if (id.startsWith('sonic-ground-')) setSonicGroundColorFromPicker(id, color, true);
  else if (id === 'sonic-workshop-cover-picker') setSonicWorkshopThemeFromPicker(color, true);
  else if (id.startsWith('sonic-workshop-')) setSonicWorkshopRegionColorFromPicker(id, color, true);
  else if (id === 'bg-color-picker') setCustomBackgroundColor(color, true, true);
  else if (id === 'shelf-accent-picker') setShelfAccentColor(color, true);
  else if (id === 'lyric-color-picker') setLyricColorCustom(color, true);
  else if (id === 'lyric-highlight-picker') setLyricHighlightCustom(color, true);
  else if (id === 'lyric-glow-picker') setLyricGlowCustom(color, true);
}

/** Applies what the lab shows, typed text before the state; with a notice only when `silent` is false. */
function commitColorLabValue(silent?: boolean): void {
  const { id, h, s, v } = colorLabState;
  if (id) applyColorLabValue(colorLabHexInput()?.value || hsvToHex(h, s, v), silent !== false);
}

// ---- What opens it ----

/** Lets a colour input open the lab in place of the system's dialog. */
function bindColorLabPicker(picker?: HTMLInputElement | null): void {
  if (!picker || picker.dataset.colorLabPicker) return;
  picker.dataset.colorLabPicker = '1';
  picker.setAttribute('aria-haspopup', 'dialog');
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  picker.addEventListener('pointerdown', event => {
    if (event.pointerType === 'touch') return; // It may become a scroll; a tap ends in a click.
    swallow(event);
    pressColorLabPicker(picker);
  });
  picker.addEventListener('mousedown', swallow);
  picker.addEventListener('click', event => {
    swallow(event);
    if (performance.now() >= (colorLabPressEnds.get(picker) ?? 0)) openColorLabForPicker(picker);
  });
  picker.addEventListener('keydown', event => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    swallow(event);
    if (event.repeat) return;
    openColorLabForPicker(picker);
    if (colorLabState.picker) document.getElementById('color-lab-sv')?.focus({ preventScroll: true });
  });
}

function pressColorLabPicker(picker: HTMLInputElement): void {
  colorLabPressEnds.set(picker, Infinity);
  const endPress = () => colorLabPressEnds.set(picker, performance.now() + COLOR_LAB_CLICK_MS);
  window.addEventListener('pointerup', endPress, { once: true, capture: true });
  openColorLabForPicker(picker);
}

/** Lets the whole row of a colour open the lab, but for the buttons in it. */
function bindColorLabRows(): void {
  for (const row of document.querySelectorAll<HTMLElement>('.lyric-color-row:not(.linked, [data-color-lab-row])')) {
    const picker = row.querySelector<HTMLInputElement>('.lyric-color-picker');
    if (!picker) continue;
    row.dataset.colorLabRow = '1';
    const isForRow = (event: Event) =>
      !(event.target as Element).closest('button, .fx-mini-btn, input[type="range"], select, textarea');
    row.addEventListener('pointerdown', event => {
      if (event.pointerType === 'touch' || !isForRow(event)) return;
      event.preventDefault();
      event.stopPropagation();
      pressColorLabPicker(picker);
    });
    row.addEventListener('click', event => {
      if ((event as PointerEvent).pointerType === 'touch' && isForRow(event)) openColorLabForPicker(picker);
    });
  }
}

/** Binds the lab's own controls, and what closes the floating popovers, once. */
function bindColorLabControls(): void {
  const pop = document.getElementById('color-lab-pop');
  if (!pop || pop.dataset.bound) return;
  pop.dataset.bound = '1';
  bindColorLabField(document.getElementById('color-lab-sv'));

  const hue = document.getElementById('color-lab-hue') as HTMLInputElement | null;
  hue?.addEventListener('input', () => editColorLab({ h: clampRange(Number(hue.value) || 0, 0, 360) / 360 }));
  const text = colorLabHexInput();
  text?.addEventListener('change', () => {
    // Leaving the field after the lab has closed changes nothing more.
    if (colorLabState.picker) chooseColorLabColor(normalizeHexColor(text.value, '#000000'));
  });
  document.getElementById('color-lab-presets')?.addEventListener('click', event => {
    const preset = (event.target as Element).closest<HTMLElement>('[data-color]');
    if (preset) chooseColorLabColor(normalizeHexColor(preset.dataset.color, '#000000'));
  });

  pop.addEventListener('keydown', keepTabInColorLab);
  document.addEventListener('mousedown', closeFloatingPanelsOnPressBeside, true);
  document.addEventListener('keydown', closeFloatingPanelsOnEscape, true);
  window.addEventListener('resize', () => requestAnimationFrame(repositionFxFloatingPanels));
}

function bindColorLabField(field: HTMLElement | null): void {
  field?.addEventListener('pointerdown', event => {
    event.preventDefault();
    field.focus({ preventScroll: true });
    colorLabState.dragging = true;
    try {
      field.setPointerCapture(event.pointerId);
    } catch {
      // The drag then ends where the pointer leaves the field.
    }
    updateColorLabFromSv(event);
  });
  field?.addEventListener('pointermove', event => {
    if (colorLabState.dragging) updateColorLabFromSv(event);
  });
  const endDrag = () => {
    if (!colorLabState.dragging) return;
    colorLabState.dragging = false;
    commitColorLabValue(true);
  };
  field?.addEventListener('pointerup', endDrag);
  field?.addEventListener('pointercancel', endDrag);

  field?.addEventListener('keydown', event => {
    // The arrows never leave the field: a remote goes on with this.
    if (event.key === 'Enter') document.getElementById('color-lab-hue')?.focus();
    const { s, v } = colorLabState;
    const step = event.shiftKey ? 0.1 : 0.01;
    const moves: Record<string, Partial<ColorLabState>> = {
      ArrowLeft: { s: clamp01(s - step) },
      ArrowRight: { s: clamp01(s + step) },
      ArrowUp: { v: clamp01(v + step) },
      ArrowDown: { v: clamp01(v - step) },
    };
    if (!Object.hasOwn(moves, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    editColorLab(moves[event.key]);
    // As from any other control: the console's history records by it.
    field.dispatchEvent(new Event('change', { bubbles: true }));
  });
}

// The lab lies at the end of the page, far from its row: Escape leads back there.
function keepTabInColorLab(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const stops = [...document.querySelectorAll<HTMLElement>('#color-lab-pop :is(button, input, [tabindex])')];
  const [edge, other] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== edge) return;
  event.preventDefault();
  other?.focus();
}

function closeFloatingPanelsOnPressBeside(event: MouseEvent): void {
  const target = event.target as Element;
  const isOpen = (id: string) => document.getElementById(id)?.classList.contains('show');
  if (isOpen('color-lab-pop') && !target.closest('#color-lab-pop, .lyric-color-picker, .lyric-color-row')) {
    closeColorLab();
  }
  if (isOpen('cover-color-pop') && !target.closest('#cover-color-pop, #visual-tint-auto-btn')) closeCoverColorPicker();
}

function closeFloatingPanelsOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || layerOnTop()) return;
  const open = document.querySelector(':is(#color-lab-pop, #cover-color-pop).show');
  if (!open) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (open.id === 'color-lab-pop') closeColorLab();
  else closeCoverColorPicker();
}
