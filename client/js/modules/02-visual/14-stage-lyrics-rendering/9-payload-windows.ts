// From a line's number to what the stage shows for it: the rows around the line, and the part of the song's track that
// they scroll on. Meshes and payloads with the same track key share one coordinate system.

/** The lines from `start` to `end`, both included; a lightweight one is a page around a line, quick to build. */
interface StageLyricTrackWindow {
  start: number;
  end: number;
  lightweight: boolean;
}

interface StageLyricRows {
  entries: StageLyricEntry[];
  activeLine: number;
}

type StageLyricTrackRows = StageLyricTrackWindow & StageLyricRows;

/** The whole song's rows. Every payload of the song shares the list, so nobody may change it. */
interface StageLyricTrackCache extends StageLyricTrackWindow {
  key: string;
  entries: StageLyricEntry[];
  /** Where a line's own row stands among the entries. */
  lineMap: Map<number, number> | null;
}

const NO_STAGE_LYRIC_LINES: StageLyricTrackWindow = { start: 0, end: -1, lightweight: false };

/** The rows of the current song in the current mode. */
var stageLyricTrackCache = emptyStageLyricTrackCache();

/** What no song matches. */
function emptyStageLyricTrackCache(): StageLyricTrackCache {
  return { key: '', entries: [], lineMap: null, start: 0, end: -1, lightweight: false };
}

// ---- Lines ----

/** As the stage writes it; empty for a pause. */
function lyricLineDisplayTextAt(index: number): string {
  return normalizeStageLyricText(lyricsLines[index]?.text);
}

function lyricLineTranslationTextAt(index: number): string {
  return normalizeLyricTranslationText(lyricsLines[index]?.translation);
}

/** The line's row beside the current one, paler and smaller with its distance. A line without text has none. */
function stageLyricContextEntry(index: number, currentIndex: number): StageLyricEntry | null {
  const delta = index - currentIndex;
  if (!delta) return stageLyricLineEntry(index, 'current', 1, 1);
  const near = Math.abs(delta) === 1;
  const cinema = normalizeLyricDisplayMode(fx.lyricDisplayMode) === 'cinema';
  const fade = cinema ? (near ? 1 : 0.64) : near ? 0.92 : 0.52;
  const scale = cinema ? (near ? 0.9 : 0.82) : near ? 0.88 : 0.78;
  const alpha = clampRange(lyricContextOpacityValue() * fade, 0.18, 0.92);
  return stageLyricLineEntry(index, delta < 0 ? 'prev' : 'next', alpha, scale);
}

/** A line of the track before anybody knows which one is current. */
function stageLyricTrackBaseEntry(index: number): StageLyricEntry | null {
  return stageLyricLineEntry(index, 'context', clampRange(lyricContextOpacityValue(), 0.18, 0.92), 0.88);
}

function stageLyricLineEntry(
  index: number,
  role: StageLyricRole,
  alpha: number,
  scale: number,
): StageLyricEntry | null {
  const text = lyricLineDisplayTextAt(index);
  if (!text) return null;
  const translation = lyricLineTranslationTextAt(index);
  return { text, role, alpha, scale, translation, lineIndex: index, virtualIndex: lyricPrimaryVirtualIndex(index) };
}

// ---- Translations ----

/** The row below a line; null without a translation. */
function makeStageLyricTranslationEntry(entry: Partial<StageLyricEntry>, isCurrent: boolean): StageLyricEntry | null {
  const text = normalizeLyricTranslationText(entry.translation);
  if (!text) return null;
  const parentIndex = entry.lineIndex ?? entry.parentIndex ?? entry.virtualIndex ?? 0;
  const scale = lyricTranslationScaleValue();
  return {
    text,
    role: 'translation',
    parentRole: entry.role ?? 'context',
    translationLine: true,
    alpha: isCurrent
      ? clampRange(lyricTranslationOpacityValue() + 0.08, 0.48, 1)
      : clampRange((entry.alpha ?? 0.58) * 0.62, 0.24, 0.6),
    scale: isCurrent ? clampRange(scale * 1.08, 0.7, 1.12) : clampRange(scale * 0.92, 0.5, 0.96),
    weight: 650,
    lineOffset: 0,
    parentIndex,
    lineIndex: entry.lineIndex,
    virtualIndex: lyricTranslationVirtualIndex(parentIndex),
  };
}

/** Adds the translations that the mode asks for; none at all when the current line has none. */
function applyLyricTranslationModeToEntries(
  lines: StageLyricEntry[] | null,
  activeAt: number,
  maxRows?: number,
): StageLyricRows {
  const entries = Array.isArray(lines) ? lines : [];
  const mode = normalizeLyricTranslationMode(fx.lyricTranslationMode);
  const activeLine = clampRange(activeAt, 0, Math.max(0, entries.length - 1));
  if (mode === 'off' || !entries.length || !makeStageLyricTranslationEntry(entries[activeLine], true)) {
    return { entries, activeLine };
  }
  const last = mode === 'multi' ? Infinity : mode === 'dual' ? activeLine + 1 : activeLine;
  const first = mode === 'multi' ? 0 : activeLine;
  return insertStageLyricTranslations(
    entries,
    activeLine,
    first,
    last,
    mode === 'dual' ? Infinity : Number(maxRows) || 10,
  );
}

/** On the track, every line that has a translation gets its row. */
function applyLyricTranslationModeToTrackEntries(
  lines: StageLyricEntry[] | null,
  activeAt: number,
  maxRows?: number,
): StageLyricRows {
  const entries = Array.isArray(lines) ? lines : [];
  const activeLine = clampRange(activeAt, 0, Math.max(0, entries.length - 1));
  if (!lyricTranslationLayoutActive() || !entries.length) return { entries, activeLine };
  const active = cloneStageLyricEntryForLayer(entries[activeLine], { role: 'current', alpha: 1, scale: 1 });
  return insertStageLyricTranslations(entries.with(activeLine, active), activeLine, 0, Infinity, Number(maxRows) || 24);
}

/** Puts the translations of the entries from `first` to `last` below them. */
function insertStageLyricTranslations(
  entries: StageLyricEntry[],
  activeAt: number,
  first: number,
  last: number,
  maxRows: number,
): StageLyricRows {
  const room = Math.max(1, Math.round(maxRows));
  const rows: StageLyricEntry[] = [];
  let activeLine = 0;
  for (let i = 0; i < entries.length && rows.length < room; i++) {
    if (i === activeAt) activeLine = rows.length;
    rows.push(entries[i]);
    if (i < first || i > last || rows.length >= room) continue;
    const translation = makeStageLyricTranslationEntry(entries[i], i === activeAt);
    if (translation) rows.push(translation);
  }
  return { entries: rows, activeLine };
}

// ---- The song's track ----

/** Changes with everything that moves a row on the track: the song, its lyrics, and the layout. */
function stageLyricTrackKeyForMode(mode: string): string {
  const song = playQueue[currentIdx];
  const last = lyricsLines.length - 1;
  const startMs = (index: number) => Math.round((lyricsLines[index]?.t || 0) * 1000);
  const percent = (value: number) => Math.round(value * 100);
  return [
    'track',
    song ? songProviderKey(song) : '',
    stageLyricTrackGeneration,
    normalizeLyricDisplayMode(mode),
    normalizeLyricTranslationMode(fx.lyricTranslationMode),
    lyricDisplayLineCountForMode(mode),
    percent(lyricContextOpacityValue()),
    percent(lyricTranslationGapValue()),
    percent(lyricTranslationScaleValue()),
    percent(lyricTranslationOpacityValue()),
    lyricsLines.length,
    startMs(0),
    startMs(last),
    lyricLineDisplayTextAt(0).slice(0, 16),
    lyricLineDisplayTextAt(last).slice(0, 16),
    lyricsTranslationLines.length,
    lyricLineTranslationTextAt(0).slice(0, 16),
    lyricLineTranslationTextAt(last).slice(0, 16),
  ].join('|');
}

/** The page that holds the line. Pages overlap a little, and their size grows with the number of lines shown. */
function lyricMeshTrackWindow(index: number, mode: string): StageLyricTrackWindow {
  const total = lyricsLines.length;
  const translated = lyricTranslationLayoutActive();
  if (total <= (translated ? 6 : 10)) return { start: 0, end: total - 1, lightweight: true };

  const shown = lyricDisplayLineCountForMode(mode);
  const roomy = mode === 'cinema' || mode === 'custom';
  const wanted =
    (translated ? Math.ceil(shown * 0.88) + 4 : Math.ceil(shown * 0.96) + 5) + (roomy ? Math.ceil(shown * 0.3) : 0);
  const smallest = Math.max(shown + 2, translated ? 8 : 9);
  const largest = Math.max(smallest, shown + (translated ? 4 : 6));
  const page = clampRange(Math.min(total, wanted), smallest, largest);
  const overlap = Math.min(Math.ceil(shown * (translated ? 0.3 : 0.26)) + 2, Math.floor(page * 0.3));
  const step = Math.max(5, page - overlap);

  const line = clampRange(Math.round(index), 0, total - 1);
  const start = Math.max(0, Math.floor(line / step) * step - overlap);
  const end = Math.min(total - 1, start + page - 1);
  return { start: Math.max(0, Math.min(start, end - page + 1)), end, lightweight: true };
}

function lyricBufferedTrackWindow(): StageLyricTrackWindow {
  return { start: 0, end: lyricsLines.length - 1, lightweight: false };
}

function buildStageLyricMeshTrackEntries(index: number, mode: string): StageLyricTrackRows {
  return stageLyricTrackRows(index, index < 0 ? NO_STAGE_LYRIC_LINES : lyricMeshTrackWindow(index, mode));
}

/** The whole song's rows, built once for a track key. */
function buildStageLyricTrackEntries(index: number, mode: string): StageLyricTrackRows {
  if (index < 0) return stageLyricTrackRows(index, NO_STAGE_LYRIC_LINES);
  const window = lyricBufferedTrackWindow();
  const key = `${stageLyricTrackKeyForMode(mode)}|win=${window.start}-${window.end}`;
  if (stageLyricTrackCache.key === key) {
    const { entries, lineMap } = stageLyricTrackCache;
    return { ...window, entries, activeLine: lineMap?.get(index) ?? 0 };
  }
  const track = stageLyricTrackRows(index, window);
  stageLyricTrackCache = { key, ...window, entries: track.entries, lineMap: stageLyricLineMap(track.entries) };
  return track;
}

/** The rows of that part of the song. */
function stageLyricTrackRows(index: number, window: StageLyricTrackWindow): StageLyricTrackRows {
  const entries: StageLyricEntry[] = [];
  let activeLine = 0;
  for (let i = window.start; i <= window.end; i++) {
    const entry = stageLyricTrackBaseEntry(i);
    if (!entry) continue;
    if (i === index) activeLine = entries.length;
    entries.push(entry);
  }
  return { ...window, ...applyLyricTranslationModeToTrackEntries(entries, activeLine, 2 * entries.length + 2) };
}

function stageLyricLineMap(entries: StageLyricEntry[]): Map<number, number> {
  const map = new Map<number, number>();
  entries.forEach((entry, i) => {
    if (!entry.translationLine && entry.lineIndex !== undefined) map.set(entry.lineIndex, i);
  });
  return map;
}

// ---- Payloads ----

/** What to show for a line, or null when it has no text. A lightweight track is a page instead of the whole song. */
function buildStageLyricDisplayPayload(index: number, { lightweightTrack = false } = {}): StageLyricPayload | null {
  const current = stageLyricContextEntry(index, index);
  if (!current) return null;
  const mode = normalizeLyricDisplayMode(fx.lyricDisplayMode);
  if (mode === 'single') {
    const shown = applyLyricTranslationModeToEntries([current], 0);
    return stageLyricLinePayload(mode, `single|${index}`, index, shown, '', stageLyricSingleLineTrackStub(index));
  }

  const entries: StageLyricEntry[] = [];
  let activeLine = 0;
  for (const offset of lyricDisplayOffsetsForMode(mode)) {
    const entry = stageLyricContextEntry(index + offset, index);
    if (!entry) continue;
    if (!offset) activeLine = entries.length;
    entries.push(entry);
  }
  // At the end of the song, the line before keeps the last one company.
  const previous = mode === 'dual' && entries.length < 2 && stageLyricContextEntry(index - 1, index);
  if (previous) {
    entries.unshift(previous);
    activeLine++;
  }
  const shown = applyLyricTranslationModeToEntries(entries, activeLine, 2 * entries.length + 2);
  const track = lightweightTrack
    ? buildStageLyricMeshTrackEntries(index, mode)
    : buildStageLyricTrackEntries(index, mode);
  const name = `${mode}|${index}|${shown.activeLine}`;
  return stageLyricLinePayload(mode, name, index, shown, stageLyricTrackKeyForMode(mode), track);
}

/** A line that shows alone stands on no track. */
function stageLyricSingleLineTrackStub(index: number): StageLyricTrackRows {
  const line = Math.max(0, Math.round(index));
  return { entries: [], activeLine: 0, start: line, end: line, lightweight: false };
}

/** What the stage shows where it has no track. */
function stageLyricLinePayload(
  mode: string,
  name: string,
  index: number,
  { entries, activeLine }: StageLyricRows,
  trackKey: string,
  track: StageLyricTrackRows,
): StageLyricPayload {
  return {
    mode,
    key: `${name}|${entries.map(entry => `${entry.role}:${entry.text}`).join('\n')}`,
    entries,
    activeLine,
    activeLayer: false,
    trackIndex: index,
    trackKey,
    trackEntries: track.entries,
    trackStart: track.start,
    trackEnd: track.end,
    trackLightweight: track.lightweight,
    trackTextOnly: false,
    text: entries[activeLine].text,
    combinedText: entries.map(entry => entry.text).join(' / '),
  };
}

/** What to show for the line that's due: at first a page of the song, so that the stage isn't empty for long. */
function buildStageLyricPlaybackPayload(index: number): StageLyricPayload | null {
  return buildStageLyricDisplayPayload(index, { lightweightTrack: stageLyrics.currentIdx < 0 });
}
