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
  source?: 'lrc' | 'yrc-word' | 'yrc-line' | 'tlyric' | 'ytlrc' | 'custom-lrc' | 'custom-text';
  words?: LyricWord[];
  // On the title line that stands in for missing lyrics.
  fallback?: boolean;
  translation?: string;
}
