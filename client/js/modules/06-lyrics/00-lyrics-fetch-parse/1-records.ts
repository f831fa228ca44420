// The records of timed lyrics. Times are seconds on the song's lyric clock.

interface LyricWord {
  text: string;
  t: number;
  d: number;
  // Start and end offset inside the line's text.
  c0: number;
  c1: number;
}

interface LyricLine {
  t: number;
  duration: number;
  text: string;
  charCount: number;
  source?: 'lrc' | 'yrc-word' | 'yrc-line' | 'tlyric' | 'ytlrc' | 'custom-lrc' | 'custom-text' | 'translation';
  words?: LyricWord[];
  /** On the title line that stands in for missing lyrics. */
  fallback?: boolean;
  translation?: string;
}

interface LyricState {
  lines: LyricLine[];
  /** The lines carry word timings. */
  hasNativeKaraoke: boolean;
  /**
   * "yrc-word", "yrc-line", "lrc-line", "custom-lrc", "custom-text", "fallback" for a title line, "pending" or "none".
   */
  timingSource: string;
  translationLines: LyricLine[];
  /** "tlyric", "ytlrc", both joined by "+", "none"; borrowed ones begin with "netease-fallback+". */
  translationSource: string;
}

/** What the backend answers to a lyric request. The desktop host keeps it as it came. */
interface LyricReply {
  lyric?: string;
  yrc?: string;
  tlyric?: string;
  ytlrc?: string;
  // Other names for `tlyric`.
  trans?: string;
  translatedLyric?: string;
  translation?: string;
  translated_lyric?: string;
}

function cloneLyricLine(line: LyricLine): LyricLine {
  return line.words ? { ...line, words: line.words.map(word => ({ ...word })) } : { ...line };
}

function cloneLyricLines(lines?: LyricLine[] | null): LyricLine[] {
  return (lines ?? []).map(cloneLyricLine);
}
