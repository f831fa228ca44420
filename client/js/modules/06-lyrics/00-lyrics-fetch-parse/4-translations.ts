// Finds the translations in a reply and lays each beside the line it translates.

interface LyricTranslationPayload {
  lines: LyricLine[];
  source: string;
}

/** "" for a notice that there are no words. */
function normalizeLyricTranslationText(text?: string | null): string {
  return isNoLyricText(text) ? '' : normalizeStageLyricText(text);
}

function usableLyricTranslationLines(lines?: LyricLine[] | null): LyricLine[] {
  return (lines ?? []).filter(line => normalizeLyricTranslationText(line.text));
}

function lyricTranslationTextFromAliases(from?: LyricReply | Song | null): string {
  return from?.tlyric || from?.trans || from?.translatedLyric || from?.translation || from?.translated_lyric || '';
}

function buildLyricTranslationPayload(reply?: LyricReply | null): LyricTranslationPayload {
  const plain = markLyricLineSource(parseLyricText(lyricTranslationTextFromAliases(reply)), 'tlyric');
  const timed = markLyricLineSource(parseYrcText(reply?.ytlrc), 'ytlrc');
  const sources = [plain.length && 'tlyric', timed.length && 'ytlrc'].filter(Boolean);
  return { lines: mergeLyricTranslationLineSources(plain, timed), source: sources.join('+') || 'none' };
}

function markLyricLineSource(lines: LyricLine[], source?: LyricLine['source']): LyricLine[] {
  return usableLyricTranslationLines(lines).map(line => ({
    ...cloneLyricLine(line),
    source: source || line.source || 'translation',
  }));
}

/** The same text at nearly the same time counts once; earlier lists win. */
function mergeLyricTranslationLineSources(...lists: LyricLine[][]): LyricLine[] {
  const merged: LyricLine[] = [];
  for (const line of lists.flatMap(usableLyricTranslationLines)) {
    const text = normalizeLyricTranslationText(line.text);
    const isKnown = merged.some(
      other => Math.abs(other.t - line.t) <= 0.12 && normalizeLyricTranslationText(other.text) === text,
    );
    if (!isKnown) merged.push(line);
  }
  return finalizeLyricLineDurations(merged);
}

/**
 * Copies of the lines with their translations: first by time, then, when there are about as many translations as lines,
 * by their order.
 */
function attachLyricTranslations(primary: LyricLine[], translations: LyricLine[]): LyricLine[] {
  const lines = cloneLyricLines(primary);
  const usable = usableLyricTranslationLines(translations);
  const toleranceOf = (line: LyricLine) =>
    clampRange(clampRange(line.duration || 3.2, 0.9, 5.5) * 0.62 + 0.18, 0.55, 2.4);
  // A line that was left untranslated stands among the translations as it is: it's nobody's translation.
  const repeatsLine = (t: number, text: string) =>
    lines.some(line => Math.abs(line.t - t) <= toleranceOf(line) && normalizeStageLyricText(line.text) === text);
  const free = new Set(
    usable
      .map((line, index) => ({ index, t: line.t, text: normalizeLyricTranslationText(line.text) }))
      .filter(({ t, text }) => !isLyricCreditLineText(text) && !repeatsLine(t, text)),
  );
  type Translation = { index: number; t: number; text: string };

  // Gives the line the free translation that costs least; Infinity rules one out.
  const pair = (line: LyricLine, costOf: (translation: Translation) => number): boolean => {
    const own = normalizeStageLyricText(line.text);
    let best: Translation | undefined;
    let lowest = Infinity;
    for (const translation of free) {
      const cost = translation.text === own ? Infinity : costOf(translation);
      if (cost >= lowest) continue;
      best = translation;
      lowest = cost;
    }
    if (!best) return false;
    line.translation = best.text;
    return free.delete(best);
  };

  const sung = lines.filter(line => !line.fallback && !isLyricCreditLineText(line.text));
  const paired = sung.map(line =>
    pair(line, ({ t }) => {
      const distance = Math.abs(t - line.t);
      return distance <= toleranceOf(line) ? distance : Infinity;
    }),
  );
  if (usable.length < Math.max(2, lines.length * 0.58)) return lines;

  const lastIndex = Math.max(1, usable.length - 1);
  const lastSung = Math.max(1, sung.length - 1);
  const isDense = usable.length > lines.length * 1.25;
  sung.forEach((line, k) => {
    if (paired[k]) return;
    const expected = Math.round((k / lastSung) * lastIndex);
    pair(line, ({ index, t }) => {
      const gap = Math.abs(index - expected);
      const distance = Math.abs(t - line.t);
      if (gap > 5 && !isDense) return Infinity;
      if (gap > 2 && distance > Math.max(2.8, toleranceOf(line) * 1.35)) return Infinity;
      return gap * 0.72 + Math.min(distance, 8) * 0.22;
    });
  });
  return lines;
}

/** Names of writers, producers or guests in Latin script, such as "Producer:" or "Kell Varo & Nim Aster". */
function isLyricCreditLineText(text?: string | null): boolean {
  const line = normalizeStageLyricText(text);
  if (!line || line.length > 96 || /[\u3400-\u9fff\u3040-\u30ff\uac00-\ud7af]/.test(line)) return false;
  const names = line
    .replace(/^[\s"'([{]+/, '')
    .replace(/[\s"')\]}]+$/, '')
    .replace(/[.:：;；]+$/, '')
    .trim();
  const tokens = names
    .split(/[/,&+;]|\b(?:and|feat|ft)\b\.?|\bwith\b/i)
    .flatMap(piece => piece.split(/\s+/))
    .map(token => token.replace(/^[^a-z\d]+/i, '').replace(/[^a-z\d.'-]+$/i, ''))
    .filter(Boolean);
  if (!tokens.length || tokens.length > 10) return false;

  const nameLike = tokens.filter(token => /^(?:the|THE|[A-Z][A-Za-z\d.'-]*|\d[A-Z\d.'-]*)$/.test(token)).length;
  const isMostlyNames = nameLike >= Math.max(1, tokens.length - 1);
  if (/[:：]$/.test(line)) return isMostlyNames;
  if (tokens.length > 1 && hasLyricWord(names)) return false;
  if (tokens.length <= 2 && /^[A-Z\d .,'-]+$/.test(line)) return true;
  return tokens.length > 1 && isMostlyNames && /[/,&+]|\b(?:and|feat|ft|with)\b/i.test(names);
}

// Words that songs are full of and credits are not.
function hasLyricWord(text: string): boolean {
  return /\b(?:i|me|my|mine|you|yours?|we|us|ours?|he|him|his|she|her|they|them|it|love|die|want|need|know|gotta|gonna|wanna|would|could|should|can|can'?t|don'?t|ain't|is|are|am|be|been|being|was|were|do|does|did|go|come|make|take|throw|lock|away|world|force|key|place|baby|girl|boy|night|heart|life)\b/i.test(
    text,
  );
}
