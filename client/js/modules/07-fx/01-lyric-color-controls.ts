// The three colours of the stage lyrics: their text, the highlight of what has been sung and the glow behind them. Each
// comes from the cover or follows another until the user chooses one.

/** Fills the grid of named colours. */
function buildLyricColorControls(): void {
  const grid = document.getElementById('lyric-color-grid');
  if (!grid) return;
  const swatches = lyricColorPresets.map(
    ({ name, color }, i) =>
      `<button class="lyric-swatch" data-color="${color}" title="${escHtml(name)}" style="--swatch: ${color}"
        onclick="setLyricColorPreset(${i})"></button>`,
  );
  grid.innerHTML =
    '<button class="lyric-swatch auto" data-auto="1" title="封面取色" onclick="setLyricColorAuto()">AUTO</button>' +
    swatches.join('');
}

// ---- What the controls show ----

/** Shows the lyrics' colour in the console, and whether it follows the cover. */
function updateLyricColorControls(): void {
  const isCustom = fx.lyricColorMode === 'custom';
  const color = normalizeHexColor(fx.lyricColor);
  const tone = isCustom ? color : lyricPaletteColorToHex(lyricControlPalette().primary, '#a9b8c8', 0.38);
  showColorRow('lyric-color', tone, isCustom ? color.toUpperCase() : '封面取色');
  document.getElementById('lyric-auto-btn')?.classList.toggle('active', !isCustom);
  for (const swatch of document.querySelectorAll<HTMLElement>('.lyric-swatch')) {
    const own = swatch.dataset.color;
    swatch.classList.toggle('active', own ? isCustom && own === color : !isCustom);
  }
}

/** Shows the sung words' colour in the console, and whether it follows the lyrics'. */
function updateLyricHighlightControls(): void {
  const isCustom = fx.lyricHighlightMode === 'custom';
  const color = normalizeHexColor(fx.lyricHighlightColor);
  const tone = isCustom ? color : lyricPaletteColorToHex(lyricControlPalette().highlight, '#fff0b8', 0.48);
  showColorRow('lyric-highlight', tone, isCustom ? color.toUpperCase() : '跟随歌词');
  document.getElementById('lyric-highlight-auto-btn')?.classList.toggle('active', !isCustom);
}

/** Shows the glow's colour and switches in the console. */
function updateLyricGlowControls(): void {
  const isLinked = fx.lyricGlowLinked !== false;
  const color = normalizeHexColor(fx.lyricGlowColor || '#9db8cf');
  const tone = lyricGlowControlTone();
  showColorRow('lyric-glow', isLinked ? tone : color, isLinked ? '跟随高亮' : color.toUpperCase());

  document.getElementById('lyric-glow-row')?.classList.toggle('linked', isLinked);
  for (const id of ['lyric-glow-row', 'lyric-glow-picker', 'lyric-glow-value']) {
    document.getElementById(id)?.style.setProperty('--lyric-glow-color', tone);
  }
  const link = showLyricGlowButton(
    'lyric-glow-link-btn',
    tone,
    isLinked,
    isLinked ? '点击后单独设置溢光颜色' : '点击后让溢光跟随高亮',
  );
  if (link) link.textContent = isLinked ? '链接' : '独立';
  const { lyricGlow, lyricGlowBeat } = fx;
  const glowTitle = lyricGlow ? '关闭歌词背后的溢光层' : '开启歌词背后的溢光层';
  showLyricGlowButton('lyric-glow-enable-btn', tone, lyricGlow, glowTitle);
  const beatTitle = lyricGlowBeat ? '后层溢光正在跟随鼓点' : '让后层溢光跟随鼓点';
  showLyricGlowButton('lyric-glow-beat-btn', tone, lyricGlowBeat, beatTitle);
}

function showLyricGlowButton(id: string, tone: string, isOn: boolean, title: string): HTMLElement | null {
  const button = document.getElementById(id);
  button?.classList.toggle('active', isOn);
  button?.style.setProperty('--lyric-glow-color', tone);
  if (button) button.title = title;
  return button;
}

function lyricGlowControlTone(): string {
  if (fx.lyricGlowLinked === false) return lyricPaletteColorToHex(fx.lyricGlowColor);
  return lyricPaletteColorToHex(lyricControlPalette().glowColor, '#9db8cf', 0.4);
}

/** The colour as the stage shows it: never darker than `minLum`. */
function lyricPaletteColorToHex(value?: string | null, fallback = '#9db8cf', minLum = 0.36): string {
  return `#${lyricThreeColor(value, fallback, minLum).getHexString()}`;
}

function lyricControlPalette(): LyricPalette {
  return effectiveLyricPalette(currentLyricPaletteSource());
}

/** The palette that the user's highlight and glow are laid over. */
function currentLyricPaletteSource(): LyricPalette {
  if (fx.lyricColorMode === 'custom') return lyricPaletteFromHex(fx.lyricColor);
  return stageLyrics.coverPalette || stageLyrics.palette;
}

// ---- Choosing; `silent` while the colour is still being dragged ----

function setLyricColorAuto(): void {
  fx.lyricColorMode = 'auto';
  commitLyricColors('lyricColorAuto', '歌词颜色: 封面取色');
}

function setLyricColorCustom(color: unknown, silent?: boolean): void {
  fx.lyricColorMode = 'custom';
  fx.lyricColor = normalizeHexColor(color);
  commitLyricColors('lyricColorCustom', !silent && `歌词颜色: ${fx.lyricColor.toUpperCase()}`);
}

function setLyricColorPreset(index: number): void {
  const preset = lyricColorPresets[index];
  if (preset) setLyricColorCustom(preset.color);
}

function setLyricHighlightAuto(): void {
  fx.lyricHighlightMode = 'auto';
  commitLyricColors('lyricHighlightAuto', '高亮颜色: 跟随歌词');
}

function setLyricHighlightCustom(color: unknown, silent?: boolean): void {
  fx.lyricHighlightMode = 'custom';
  fx.lyricHighlightColor = normalizeHexColor(color);
  commitLyricColors('lyricHighlightCustom', !silent && `高亮颜色: ${fx.lyricHighlightColor.toUpperCase()}`);
}

function setLyricGlowCustom(color: unknown, silent?: boolean): void {
  fx.lyricGlowLinked = false;
  fx.lyricGlowColor = normalizeHexColor(color || '#9db8cf');
  commitLyricColors('lyricGlowColor', !silent && `溢光颜色: ${fx.lyricGlowColor.toUpperCase()}`);
}

/** Lets the glow follow the highlight, or parts them, with the choice of its colour opened where that's wanted. */
function setLyricGlowLinked(linked: boolean, openPicker?: boolean): void {
  fx.lyricGlowLinked = linked !== false;
  if (!fx.lyricGlowLinked) {
    fx.lyricGlowColor = normalizeHexColor(fx.lyricGlowColor || fx.lyricHighlightColor || '#9db8cf');
  }
  keepLyricColors('lyricGlowLinked');
  // Once the press that asked for it is over: it would reach the row again.
  if (openPicker) setTimeout(() => document.getElementById('lyric-glow-picker')?.click());
}

function toggleLyricGlowLink(event: Event): void {
  event.stopPropagation();
  setLyricGlowLinked(fx.lyricGlowLinked === false);
}

function handleLyricGlowRowClick(event: Event): void {
  if (fx.lyricGlowLinked === false) return;
  event.preventDefault();
  setLyricGlowLinked(false, true);
}

function commitLyricColors(reason: FxSaveReason, notice?: string | false): void {
  keepLyricColors(reason);
  pushDesktopLyricsState(true);
  if (notice) showToast(notice);
}

function keepLyricColors(reason: FxSaveReason): void {
  applyLyricPaletteLive(reason);
  updateLyricColorControls();
  updateLyricHighlightControls();
  updateLyricGlowControls();
  saveLyricLayout({ syncDisk: true, user: true, reason });
}

function applyLyricPaletteLive(label = 'live'): void {
  setStageLyricPalette(currentLyricPaletteSource(), { immediate: true, durationMs: 1, label });
}

buildLyricColorControls();
