// How far a line is sung, as the share of its text's width: word by word where the words are timed, else in one sweep.

/** Where a word starts and ends in the text's width, 0 to 1. */
interface LyricWordRange {
  p0: number;
  p1: number;
}

/** Measured once for a font. */
interface LyricLine {
  _karaokeMetricKey?: string;
  _karaokeWordRanges?: LyricWordRange[];
}

var lyricKaraokeMeasureCtx: CanvasRenderingContext2D | null = null;

/** Share of the line that's sung at `now` (seconds), 0..1. */
function getLyricLineProgress(line?: LyricLine | null, nextLine?: LyricLine | null, now = 0): number {
  if (!line) return 0;
  return lyricLineHasNativeKaraoke(line)
    ? wordTimedLyricProgress(line, Math.max(0, Number(now) || 0))
    : sweptLyricProgress(line, nextLine, now + 0.02);
}

/** Whether the service has timed the line's words. */
function lyricLineHasNativeKaraoke(line?: LyricLine | null): boolean {
  return !!line?.words?.length && line.charCount > 0;
}

/** Between words it waits. */
function wordTimedLyricProgress(line: LyricLine, time: number): number {
  const words = line.words!;
  const ranges = lyricKaraokeWordRanges(line);
  let sung = 0;
  for (let i = 0; i < words.length; i++) {
    const word = words[i];
    if (time < word.t) return sung;
    const span = Math.max(0.08, word.d || 0.24);
    const part = time < word.t + span ? (time - word.t) / span : 1;
    const p0 = ranges ? ranges[i].p0 : word.c0 / line.charCount;
    const p1 = ranges ? ranges[i].p1 : word.c1 / line.charCount;
    sung = Math.max(sung, p0 + (p1 - p0) * part);
    if (part < 1) return sung;
  }
  return 1;
}

function sweptLyricProgress(line: LyricLine, nextLine: LyricLine | null | undefined, time: number): number {
  const start = line.t || 0;
  return visualEase((time - start) / Math.max(0.75, lyricLineEnd(line, nextLine, time) - start));
}

/** Where the next line begins; the last line ends with the track or its own length. */
function lyricLineEnd(line: LyricLine, nextLine: LyricLine | null | undefined, time: number): number {
  const start = line.t || 0;
  if (nextLine && nextLine.t > start) return nextLine.t;
  return Math.min(audio?.duration || time + 4, start + (line.duration || 4.8));
}

function lyricKaraokeWordRanges(line?: LyricLine | null): LyricWordRange[] | null {
  if (!line?.text || !line.words?.length) return null;
  const key = lyricKaraokeMetricsKey(line);
  if (line._karaokeMetricKey === key && line._karaokeWordRanges) return line._karaokeWordRanges;

  const { text } = line;
  const weight = lyricFontWeightValue();
  const widthOf = (chars: number): number =>
    lyricMeasureTextAtSize(lyricKaraokeMeasureContext(), text.slice(0, chars), 128, weight);
  const full = Math.max(1, widthOf(text.length));
  const shareOf = (chars: number) => {
    const share = widthOf(chars) / full;
    return clamp01(Number.isFinite(share) ? share : chars / Math.max(1, line.charCount || text.length));
  };
  line._karaokeMetricKey = key;
  line._karaokeWordRanges = line.words.map(word => {
    const c0 = clampRange(Math.floor(word.c0 || 0), 0, text.length);
    const p0 = shareOf(c0);
    return { p0, p1: Math.max(p0, shareOf(clampRange(Math.ceil(word.c1 ?? c0), c0, text.length))) };
  });
  return line._karaokeWordRanges;
}

function lyricKaraokeMetricsKey(line: LyricLine): string {
  const spacing = Math.round((fx.lyricLetterSpacing || 0) * 10000);
  const font = normalizeLyricFontKey(fx.lyricFont);
  return [line.text, line.words?.length ?? 0, font, Math.round(lyricFontWeightValue()), spacing].join('|');
}

function lyricKaraokeMeasureContext(): CanvasRenderingContext2D {
  return (lyricKaraokeMeasureCtx ??= document.createElement('canvas').getContext('2d')!);
}
