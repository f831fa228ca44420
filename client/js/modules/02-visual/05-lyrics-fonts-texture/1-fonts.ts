// The fonts that lyrics are drawn in: the families behind each choice, and the font files that the user has imported.
// Those are in `customLyricFonts`, newest first, and in the storage.

/** A font that the user has imported, file and all. */
interface CustomLyricFontRecord {
  id: string;
  name: string;
  /** Under which the page knows the font. */
  family: string;
  /** The whole file, as a base64 data address. */
  dataUrl: string;
  /** Bytes. */
  size: number;
  /** Milliseconds since the epoch. */
  savedAt: number;
  /** The page has the font; means nothing in the storage. */
  loaded?: boolean;
}

const LYRIC_FONT_STACKS: Record<string, string> = {
  sans: 'Inter,"Noto Sans SC","PingFang SC","Microsoft YaHei",Arial,sans-serif',
  hei: '"Noto Sans SC","Microsoft YaHei",SimHei,"PingFang SC",sans-serif',
  song: '"Noto Serif SC","Source Han Serif SC",SimSun,"Songti SC",serif',
  'bold-song':
    '"Source Han Serif SC Heavy","Source Han Serif SC","Noto Serif SC Black","Noto Serif SC","STZhongsong","SimSun",serif',
  'stone-song':
    '"FZYaSongS-B-GB","FZCuSong-B09S","Source Han Serif SC Heavy","Noto Serif SC Black","STZhongsong","SimSun",serif',
  'kai-song': '"Kaiti SC","STKaiti","KaiTi","Source Han Serif SC","Noto Serif SC",serif',
  'serif-en': 'Georgia,"Times New Roman","Noto Serif SC","Source Han Serif SC",serif',
  gothic:
    '"UnifrakturCook","UnifrakturMaguntia","Old English Text MT","Blackletter","Cinzel Decorative","Noto Serif SC",serif',
  editorial: '"Didot","Bodoni 72","Libre Baskerville",Georgia,"Noto Serif SC",serif',
  humanist: '"Avenir Next","Segoe UI","Inter","Noto Sans SC","PingFang SC",sans-serif',
  round: '"HarmonyOS Sans SC","Microsoft YaHei UI","PingFang SC","Noto Sans SC",sans-serif',
  mono: '"JetBrains Mono",Consolas,"Noto Sans SC","Microsoft YaHei",monospace',
  display: '"Alibaba PuHuiTi","Noto Sans SC","PingFang SC","Microsoft YaHei",sans-serif',
};

/** The families of a font choice, in order, as style sheets write them. */
function lyricFontStackForKey(key: unknown): string {
  const known = normalizeLyricFontKey(key);
  const custom = customLyricFontRecordForKey(known);
  if (custom) return `${JSON.stringify(custom.family)},"Noto Sans SC","Microsoft YaHei","PingFang SC",sans-serif`;
  return LYRIC_FONT_STACKS[known];
}

// ---- Imported fonts ----

/** What `fx.lyricFont` holds for an imported font. */
function customLyricFontKey(id: unknown): string {
  const clean = cleanCustomLyricFontId(id);
  return clean && `custom:${clean}`;
}

function cleanCustomLyricFontId(id: unknown): string {
  return String(id ?? '')
    .replace(/[^\w-]/g, '')
    .slice(0, 32);
}

function customLyricFontIdFromKey(key: unknown): string {
  return /^custom:([\w-]{1,32})$/i.exec(String(key))?.[1] ?? '';
}

/** The counterpart of `customLyricFontKey`. */
function customLyricFontRecordForKey(key: unknown): CustomLyricFontRecord | undefined {
  const id = customLyricFontIdFromKey(key);
  return id ? customLyricFonts.find(font => font.id === id) : undefined;
}

/** A name to show, from a file's name or from an earlier result. */
function normalizeCustomLyricFontName(name: unknown): string {
  const words = String(name ?? '')
    // No other endings: in "Song 2.0" the rest belongs to the name.
    .replace(/\.(ttf|otf|woff2?)$/i, '')
    .replace(/[\s_-]+/g, ' ')
    .trim();
  return [...(words || '自定义字体')].slice(0, 18).join('');
}

/** What was stored or imported as a record; null when it can't be used. */
function normalizeCustomLyricFontRecord(raw: any): CustomLyricFontRecord | null {
  const id = cleanCustomLyricFontId(raw?.id);
  const fontAddress =
    /^data:(font\/([ot]tf|woff2?|sfnt)|application\/(font-woff|x-font-[ot]tf|octet-stream|vnd\.ms-fontobject));base64,[a-z0-9+/]+=*$/i;
  if (!id || typeof raw.dataUrl !== 'string' || !fontAddress.test(raw.dataUrl)) return null;
  const family = String(raw.family ?? '')
    .replace(/["\\]/g, '')
    .slice(0, 72);
  return {
    id,
    name: normalizeCustomLyricFontName(raw.name),
    family: family || `VorlaneCustomLyricFont-${id}`,
    dataUrl: raw.dataUrl,
    size: Math.max(0, Number(raw.size) || 0),
    savedAt: Number(raw.savedAt) || Date.now(),
  };
}

/** Valid ones only. */
function readCustomLyricFonts(stored = readStoredJson(CUSTOM_LYRIC_FONT_STORE_KEY)): CustomLyricFontRecord[] {
  if (!Array.isArray(stored)) return [];
  const fonts = stored.map(normalizeCustomLyricFontRecord).filter(font => font !== null);
  return fonts.slice(0, CUSTOM_LYRIC_FONT_MAX_COUNT);
}

/** False when they don't fit into the storage. */
function saveCustomLyricFonts(): boolean {
  return saveSharedRecord(CUSTOM_LYRIC_FONT_STORE_KEY, '[LyricFont] save failed');
}

/** Makes them known to the browser, so that canvases can draw with them. */
function registerSavedCustomLyricFonts(): void {
  for (const font of customLyricFonts) registerCustomLyricFont(font);
}

/** Makes the page know the font; whether it does now. */
async function registerCustomLyricFont(record: CustomLyricFontRecord): Promise<boolean> {
  const font = normalizeCustomLyricFontRecord(record);
  if (!font || typeof FontFace === 'undefined' || !document.fonts) return false;
  if (record.loaded && record.id === font.id) return true;
  let face: FontFace;
  try {
    face = new FontFace(font.family, `url("${font.dataUrl}")`);
  } catch (error) {
    console.warn('[LyricFont] register failed', error);
    return false;
  }
  try {
    document.fonts.add(await face.load());
  } catch (error) {
    console.warn('[LyricFont] load failed', error);
    return false;
  }
  clearLyricTextMeasureCache();
  scheduleLyricTextMeasureWarmup(0);
  if (record.id === font.id) record.loaded = true;
  return true;
}
