// The console's grid of lyric fonts: the built-in ones and those that the user uploads.

function setLyricFont(key: unknown): void {
  fx.lyricFont = normalizeLyricFontKey(key);
  const font = customLyricFontRecordForKey(fx.lyricFont);
  // Not awaited: the choice takes effect at once, and the lyrics are drawn a second time when the
  // font has loaded.
  if (font && !font.loaded) redrawOnceLyricFontLoads(font);
  applyLyricFont('lyricFont', '歌词字体已切换');
}

async function redrawOnceLyricFontLoads(font: CustomLyricFontRecord): Promise<void> {
  // Another font may have been selected during the wait. Then, or if registering fails, nothing is
  // redrawn.
  if (!(await registerCustomLyricFont(font)) || fx.lyricFont !== customLyricFontKey(font.id)) return;
  refreshCurrentLyricStyle();
  pushDesktopLyricsState(true);
}

/**
 * Callers set fx.lyricFont first, since the mark in the grid is read from it.
 */
function applyLyricFont(reason: FxSaveReason, notice: string): void {
  updateLyricFontControls();
  applyLyricSetting(reason, notice);
  pushDesktopLyricsState(true);
}

// ---- The grid ----

function updateLyricFontControls(): void {
  // Must come before the marking, because a newly made button doesn't have the "active" class yet.
  renderCustomLyricFontButtons();
  const key = normalizeLyricFontKey(fx.lyricFont);
  for (const button of document.querySelectorAll<HTMLElement>('#lyric-font-grid button')) {
    button.classList.toggle('active', button.dataset.font === key);
  }
}

function renderCustomLyricFontButtons(): void {
  const grid = document.getElementById('lyric-font-grid');
  if (!grid) return;
  const shown = [...grid.querySelectorAll<HTMLElement>('[data-custom-font]')];
  // The pressed button keeps the focus unless the list has changed.
  if (
    String(shown.map(button => button.dataset.font)) ===
    String(customLyricFonts.map(font => customLyricFontKey(font.id)))
  )
    return;
  for (const button of shown) button.remove();
  const upload = grid.querySelector('.font-upload-btn');
  // Inserting each one just before the upload button keeps the list's order. Without that button
  // insertBefore gets null and appends.
  for (const font of customLyricFonts) grid.insertBefore(makeLyricFontButton(font), upload);
}

function makeLyricFontButton({ id, name }: CustomLyricFontRecord): HTMLElement {
  const key = customLyricFontKey(id);
  const button = document.createElement('button');
  button.dataset.font = key;
  button.dataset.customFont = '1';
  button.title = `${name} / 点右侧小叉删除`;
  button.style.fontFamily = lyricFontStackForKey(key);
  button.onclick = () => setLyricFont(key);
  // The name is parsed as HTML here, so it's escaped; `title` above takes it as plain text.
  button.innerHTML = `${escHtml(name)}<span class="font-remove" role="button" tabindex="0" title="删除字体">×</span>`;
  button.querySelector<HTMLElement>('.font-remove')!.onclick = event => removeCustomLyricFont(event, id);
  return button;
}

// ---- The user's own fonts ----

function triggerLyricFontUpload(): void {
  document.getElementById('lyric-font-input')?.click();
}

/** Adds the first font among the files and selects it. */
async function handleLyricFontFiles(files: Iterable<File>): Promise<void> {
  // Only the first font counts: if it's too large, later ones aren't tried.
  const file = [...files].find(isSupportedLyricFontFile);
  if (!file) showToast('没有找到可用字体文件');
  else if (file.size > CUSTOM_LYRIC_FONT_MAX_BYTES) showToast('字体文件太大，建议小于 3.6MB');
  else {
    try {
      showToast(await addCustomLyricFont(file));
    } catch (error) {
      console.warn('[LyricFont] upload failed', error);
      showToast('字体上传失败');
    }
  }
}

function isSupportedLyricFontFile(file: File): boolean {
  // Either test is enough: "A.WOFF2" passes by its name even when the browser gives no type.
  return /\.([ot]tf|woff2?)$/i.test(file.name) || /^font\/([ot]tf|woff2?)$/i.test(file.type);
}

/** Puts the font first in the list, in the place of one of the same name. Returns what to tell the user. */
async function addCustomLyricFont(file: File): Promise<string> {
  const dataUrl = await readFileAsDataUrl(file);
  const font = normalizeCustomLyricFontRecord({
    id: `f${Date.now().toString(36)}${Math.random().toString(36).slice(2, 7)}`,
    name: file.name,
    dataUrl,
    size: file.size,
  });
  if (!font) return '字体文件读取失败';
  // Both checks come before the list is touched, so a font that fails leaves list and selection as
  // they were.
  if (!(await registerCustomLyricFont(font))) return '字体加载失败，请换一个字体文件';

  const others = customLyricFonts.filter(({ name }) => name !== font.name);
  // The cut falls on the end of the list: with a limit of 3, adding d to a, b, c leaves d, a, b.
  customLyricFonts = [font, ...others].slice(0, CUSTOM_LYRIC_FONT_MAX_COUNT);
  const isSaved = saveCustomLyricFonts();
  // The list must hold the font by now, since this redraws the grid from it. A failed save doesn't
  // stop the selection; only the notice differs.
  setLyricFont(customLyricFontKey(font.id));
  return isSaved ? '歌词字体已上传' : '字体已临时加载，文件过大无法保存';
}

function removeCustomLyricFont(event: Event, id: string): void {
  event.preventDefault();
  // The mark lies on the button that selects the font.
  event.stopPropagation();
  const key = customLyricFontKey(id);
  if (!key) return;
  customLyricFonts = customLyricFonts.filter(font => customLyricFontKey(font.id) !== key);
  // Checked again after the list has shrunk, as the selected key may be that of the removed font.
  fx.lyricFont = normalizeLyricFontKey(fx.lyricFont);
  saveCustomLyricFonts();
  applyLyricFont('lyricFontRemove', '已删除上传字体');
}

updateLyricFontControls();

shareRecord(CUSTOM_LYRIC_FONT_STORE_KEY, {
  read: readCustomLyricFonts,
  // Whether the page has a font is known to this tab alone.
  get: () => customLyricFonts.map(({ loaded, ...font }) => font),
  set: fonts => {
    // A font known here keeps its own record, and with it `loaded`, which `get` leaves out. If a
    // and b are here and c and a arrive, the result is the new c and the old a.
    customLyricFonts = fonts.map(font => customLyricFonts.find(({ id }) => id === font.id) ?? font);
    registerSavedCustomLyricFonts();
    updateLyricFontControls();
  },
});
