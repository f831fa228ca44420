// The popover that takes a colour from the current cover: from any point of it, under a magnifier, or from suggestions.

var coverColorPickerState: { target: string; canvas: HTMLCanvasElement | null } = {
  target: 'visualTint',
  canvas: null,
};

/** Opens the popover for the colour that it's to set; a second press closes it. */
function openCoverColorPicker(target = 'visualTint'): void {
  const pop = document.getElementById('cover-color-pop');
  if (pop?.classList.contains('show') && coverColorPickerState.target === target) {
    closeCoverColorPicker();
    return;
  }
  const canvas = currentCoverPickerCanvas();
  coverColorPickerState = { target, canvas };
  const art = document.getElementById('cover-color-art');
  if (!pop || !art) return;
  if (!canvas) {
    fallBackToAutoTint('暂无封面，已切换为自动封面取色');
    return;
  }

  // One picture for both: encoding it takes too long to do with every move of the magnifier.
  const picture = cssBackgroundUrl(coverPickerImageSrc(canvas));
  art.style.backgroundImage = picture;
  const loupe = document.getElementById('cover-color-loupe');
  if (loupe) loupe.style.backgroundImage = picture;
  setCoverPickerPreview(fx.visualTintColor || stageLyrics.coverPalette?.primary || '#9db8cf');
  renderCoverPickerSwatches();
  pop.classList.add('show');
  placeFxFloatingPanel(pop, document.getElementById('visual-tint-auto-btn') ?? art);
}

function closeCoverColorPicker(): void {
  document.getElementById('cover-color-pop')?.classList.remove('show');
  hideCoverColorLoupe();
}

/** The cover that the scene shows; null before the first one. */
function currentCoverPickerCanvas(): HTMLCanvasElement | null {
  return coverPickerCanvas;
}

function coverPickerImageSrc(canvas: HTMLCanvasElement): string {
  try {
    return canvas.toDataURL('image/jpeg', 0.84);
  } catch {
    return currentCoverSource?.src ?? '';
  }
}

// ---- Suggestions ----

function coverPickerSwatchColors(): string[] {
  const { primary, secondary, highlight } = stageLyrics.coverPalette || stageLyrics.palette;
  const { visualTintColor, uiAccentColor, homeAccentColor } = fx;
  const colors = [primary, secondary, highlight, visualTintColor, uiAccentColor, homeAccentColor]
    // A colourful cover's palette is written as rgb(): its colours are picked from the cover itself.
    .filter(color => /^#([0-9a-f]{3}){1,2}$/i.test(color))
    .map(color => normalizeHexColor(color));
  return [...new Set(colors)].slice(0, 5);
}

function renderCoverPickerSwatches(): void {
  const swatches = document.getElementById('cover-color-swatches');
  if (!swatches) return;
  swatches.innerHTML = coverPickerSwatchColors()
    .map(
      color =>
        `<button style="--c: ${color}" title="${color.toUpperCase()}" onclick="applyCoverPickerColor('${color}')"></button>`,
    )
    .join('');
}

// ---- Picking ----

function moveCoverColorLoupe(event: MouseEvent): void {
  const loupe = document.getElementById('cover-color-loupe');
  if (!loupe) return;
  const { x, y } = coverArtPoint(event);
  loupe.style.backgroundPosition = `${(100 * x).toFixed(2)}% ${(100 * y).toFixed(2)}%`;
  loupe.style.left = `${Math.min(event.clientX + 18, innerWidth - 128)}px`;
  loupe.style.top = `${Math.min(event.clientY + 18, innerHeight - 128)}px`;
  loupe.classList.add('show');
}

function hideCoverColorLoupe(): void {
  document.getElementById('cover-color-loupe')?.classList.remove('show');
}

function pickCoverColorFromArt(event: MouseEvent): void {
  const canvas = coverColorPickerState.canvas ?? currentCoverPickerCanvas();
  if (!canvas) return;
  const { x, y } = coverArtPoint(event);
  const column = Math.min(Math.floor(x * canvas.width), canvas.width - 1);
  const row = Math.min(Math.floor(y * canvas.height), canvas.height - 1);
  try {
    const [r, g, b] = canvas.getContext('2d')!.getImageData(column, row, 1, 1).data;
    applyCoverPickerColor(rgbToHexColor(r, g, b));
  } catch {
    fallBackToAutoTint('封面取色不可用，已保留自动取色');
  }
}

/** Where the pointer is on the shown cover, as shares of its sides. */
function coverArtPoint(event: MouseEvent): { x: number; y: number } {
  const box = document.getElementById('cover-color-art')!.getBoundingClientRect();
  return { x: clamp01((event.clientX - box.left) / box.width), y: clamp01((event.clientY - box.top) / box.height) };
}

function applyCoverPickerColor(hex?: string): void {
  const color = normalizeHexColor(hex || '#9db8cf');
  setCoverPickerPreview(color);
  if (coverColorPickerState.target === 'visualTint') {
    setVisualTintCustom(color, true);
    showToast(`视觉主色: ${color.toUpperCase()}`);
  }
  closeCoverColorPicker();
}

function setCoverPickerPreview(hex: string): void {
  document.getElementById('cover-color-preview')?.style.setProperty('--picked', normalizeHexColor(hex));
}

function fallBackToAutoTint(notice: string): void {
  setVisualTintAuto();
  closeCoverColorPicker();
  showToast(notice);
}
