// Turns lyric texts into timed lines: plain text with a time tag to a line, and text that times every word.

const LYRIC_LAST_LINE_SECONDS = 4.8;

// What the parsers make of a line before its neighbours tell how long it lasts.
type UnfinishedLyricLine = Omit<LyricLine, 'duration' | 'charCount'> & Partial<LyricLine>;

interface LyricParseResult extends LyricState {
  /** There is more than a title line or a notice. */
  usableLyric: boolean;
}

/** "[a]text[b]text" gives two lines, "[a][b]text" the same line twice. */
function parseLyricText(text: string): LyricLine[] {
  const timeTag = /\[(\d{1,2}):(\d{1,2})(?:\.(\d{1,3}))?\]/g;
  const lines: UnfinishedLyricLine[] = [];
  for (const row of text.split('\n')) {
    const tags = [...row.matchAll(timeTag)];
    const pieces = tags.map((tag, i) => row.slice(tag.index + tag[0].length, tags[i + 1]?.index));
    const splits = pieces.slice(0, -1).some(piece => piece.trim());
    const whole = row.replace(timeTag, '');
    tags.forEach(([, minutes, seconds, fraction], i) => {
      const text = normalizeStageLyricText(splits ? pieces[i] : whole);
      if (text) lines.push({ t: lyricTagTimeToSeconds(minutes, seconds, fraction), text, source: 'lrc' });
    });
  }
  return finalizeLyricLineDurations(lines);
}

function lyricTagTimeToSeconds(minutes: string, seconds: string, fraction = ''): number {
  return Number(minutes) * 60 + Number(seconds) + Number(`0.${fraction || 0}`);
}

/** Rows "[start,duration](start,duration,0)word(start,duration,0)word…" in milliseconds. */
function parseYrcText(text?: string | null): LyricLine[] {
  const lines: UnfinishedLyricLine[] = [];
  for (const row of (text || '').split(/\r?\n/)) {
    const [, start, duration, body] = /^\[(\d+),(\d+)\](.*)$/s.exec(row) ?? [];
    if (!start) continue;
    const timed = timedLyricWords(body, Number(start));
    const text = (timed.text || normalizeStageLyricText(body.replace(/\(\d+,\d+,\d+\)/g, ''))).trimEnd();
    if (!text) continue;
    const words = timed.words
      .map(word => ({ ...word, c1: Math.min(word.c1, text.length) }))
      .filter(word => word.c1 > word.c0);
    const source = words.length ? 'yrc-word' : 'yrc-line';
    lines.push({ t: Number(start) / 1000, duration: Number(duration) / 1000, text, words, source });
  }
  return finalizeLyricLineDurations(lines);
}

// A word runs up to the next word's tag, so that brackets in the text stay. Blanks that meet count as one.
function timedLyricWords(body: string, lineStart: number): { text: string; words: LyricWord[] } {
  const words: LyricWord[] = [];
  let line = '';
  for (const [, start, duration, raw] of body.matchAll(/\((\d+),(\d+),\d+\)(.*?)(?=\(\d+,\d+,\d+\)|$)/gs)) {
    const text = raw.replace(/\s+/g, ' ');
    if (!text) continue;
    const c0 = line.length;
    line += !line || line.endsWith(' ') ? text.trimStart() : text;
    // Some services count a word's start from its line's.
    const ms = Number(start) >= lineStart - 500 ? Number(start) : lineStart + Number(start);
    words.push({ text, t: ms / 1000, d: Math.max(0.06, Number(duration) / 1000), c0, c1: line.length });
  }
  return { text: line, words };
}

/** Sorts the lines and completes them in place. */
function finalizeLyricLineDurations(lines: UnfinishedLyricLine[] = []): LyricLine[] {
  lines.sort((a, b) => a.t - b.t);
  lines.forEach((line, i) => {
    const { duration = 0 } = line;
    const untilNext = i + 1 < lines.length ? lines[i + 1].t - line.t : 0;
    const lasts = Number.isFinite(duration) && duration > 0 ? duration : untilNext || LYRIC_LAST_LINE_SECONDS;
    line.duration = clampRange(lasts, 0.45, 12);
    line.charCount = Math.max(1, line.charCount || line.text.length);
  });
  return lines as LyricLine[];
}

/** Blank text, and what services send in place of words. */
function isNoLyricText(text?: string | null): boolean {
  const notices = ['', '纯音乐请欣赏', '暂无歌词', '暂无歌词敬请期待', '此歌曲为没有填词的纯音乐请您欣赏'];
  return notices.includes((text || '').replace(/[\s，,。.!！?？、~～]/g, ''));
}

function hasUsableLyricLines(lines?: LyricLine[] | null): boolean {
  return !!lines?.some(line => !line.fallback && !isNoLyricText(line.text));
}

// ---- The title line: stands in for missing words ----

/** Title and artist; what the record lacks is taken from the track display. */
function lyricFallbackTextForSong(song?: Song | null): string {
  const shown = (id: string) => document.getElementById(id)?.textContent?.trim();
  // A stored song may have a number for a name.
  const text = (value?: string) => String(value ?? '').trim();
  const title = text(song?.name) || text(song?.title) || shown('thumb-title');
  const artist = text(song?.artist) || shown('thumb-artist');
  return title && artist ? `${title} - ${artist}` : title || '';
}

function currentLyricFallbackText(): string {
  return lyricFallbackTextForSong(currentCoverSong());
}

function withLyricFallbackForSong(song?: Song | null, lines: LyricLine[] = []): LyricLine[] {
  const kept = lines.filter(line => line.text.trim());
  if (kept.some(line => !isNoLyricText(line.text))) return kept;
  const text = lyricFallbackTextForSong(song);
  return text ? [{ t: 0, duration: 9999, text, charCount: text.length, fallback: true }] : [];
}

function withLyricFallback(lines?: LyricLine[]): LyricLine[] {
  return withLyricFallbackForSong(currentCoverSong(), lines);
}

function lyricsAreFallbackTitleOnly(lines: LyricLine[] = []): boolean {
  const shown = lines.filter(line => line.text.trim());
  return shown.length === 1 && !!shown[0].fallback;
}

// ---- Whole replies ----

/** Text that isn't text makes it throw. */
function parseLyricResponseToOriginalState(song?: Song | null, reply?: LyricReply | null): LyricParseResult {
  const timedLines = parseYrcText(reply?.yrc);
  const primary = timedLines.length ? timedLines : parseLyricText(reply?.lyric || '');
  const translations = buildLyricTranslationPayload(reply);
  const lines = withLyricFallbackForSong(song, attachLyricTranslations(primary, translations.lines));
  const hasNativeKaraoke = timedLines.some(line => !!line.words?.length);
  let timingSource = 'fallback';
  if (primary.length && !lines[0]?.fallback) {
    timingSource = hasNativeKaraoke ? 'yrc-word' : timedLines.length ? 'yrc-line' : 'lrc-line';
  }
  return {
    lines,
    hasNativeKaraoke,
    timingSource,
    translationLines: translations.lines,
    translationSource: translations.source,
    usableLyric: hasUsableLyricLines(lines),
  };
}
