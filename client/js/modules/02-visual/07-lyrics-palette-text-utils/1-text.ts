// What lyric texts have in common wherever they show.

/** Every run of blanks becomes one space; none are left at the ends. */
function normalizeStageLyricText(value?: string | null): string {
  return String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();
}
