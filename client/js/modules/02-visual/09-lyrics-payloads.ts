// What the stage shows at one moment: a few rows around the active line and, where several lines show at once, a window
// of the whole song's rows. Builders hand over drafts or a plain text; everyone who reads one normalises it first.

type StageLyricEntryDraft = string | Partial<StageLyricEntry> | null;

/** What `normalizeStageLyricPayload` makes a payload of. */
type StageLyricPayloadDraft = Partial<Omit<StageLyricPayload, 'entries' | 'trackEntries'>> & {
  entries: StageLyricEntryDraft[];
  trackEntries?: StageLyricEntryDraft[] | null;
};

/** One layer of a payload; it has no track. */
type StageLyricLayerPayload = Pick<StageLyricPayload, 'mode' | 'key' | 'activeLine' | 'entries'> & {
  activeLayer?: boolean;
};

const stageLyricRoles: readonly StageLyricRole[] = ['current', 'prev', 'next', 'context', 'translation'];

/** A new, normalised payload, or null when there is nothing to show. */
function normalizeStageLyricPayload(input?: string | StageLyricPayloadDraft | null): StageLyricPayload | null {
  const draft: Partial<StageLyricPayloadDraft> = typeof input === 'object' ? (input ?? {}) : { entries: [input ?? ''] };
  const wantedLine = Math.max(0, Math.trunc(Number(draft.activeLine) || 0));
  const entries = normalizeStageLyricEntries(draft.entries, i => (i === wantedLine ? 'current' : 'context'));
  if (!entries.length) return null;

  const mode = normalizeLyricDisplayMode(draft.mode || fx.lyricDisplayMode);
  const activeLine = Math.min(wantedLine, entries.length - 1);
  const trackEntries = normalizeStageLyricEntries(draft.trackEntries, () => 'context');
  return {
    mode,
    key: draft.key || `${mode}|${activeLine}|${entries.map(entry => `${entry.role}:${entry.text}`).join('\n')}`,
    entries,
    activeLine,
    activeLayer: draft.activeLayer === true,
    trackIndex: givenNumber(draft.trackIndex) ?? null,
    trackKey: draft.trackKey || '',
    trackEntries: trackEntries.length ? trackEntries : null,
    trackStart: givenNumber(draft.trackStart) ?? null,
    trackEnd: givenNumber(draft.trackEnd) ?? null,
    trackLightweight: draft.trackLightweight === true,
    trackTextOnly: draft.trackTextOnly === true,
    text: entries[activeLine].text,
    combinedText: entries.map(entry => entry.text).join(' / '),
  };
}

function normalizeStageLyricEntries(
  drafts: StageLyricEntryDraft[] | null | undefined,
  fallbackRole: (position: number) => StageLyricRole,
): StageLyricEntry[] {
  return (drafts ?? []).flatMap((draft, i) => normalizeStageLyricEntry(draft, fallbackRole(i)) ?? []);
}

/** A new entry with every value in its range, or null without a text. What the draft lacks stays absent. */
function normalizeStageLyricEntry(
  draft?: StageLyricEntryDraft,
  fallbackRole: StageLyricRole = 'context',
): StageLyricEntry | null {
  const source: Partial<StageLyricEntry> = typeof draft === 'string' ? { text: draft } : (draft ?? {});
  const text = normalizeStageLyricText(source.text);
  if (!text) return null;

  const role = oneOf(source.role, stageLyricRoles, fallbackRole);
  const alpha = role === 'current' ? 1 : 0.42;
  const scale = role === 'current' ? 1 : role === 'translation' ? 0.48 : 0.86;
  const entry: StageLyricEntry = {
    text,
    role,
    alpha: layoutNumber(source.alpha ?? alpha, alpha, 0, 1),
    scale: layoutNumber(source.scale ?? scale, scale, 0.3, 1.08),
  };
  const weight = givenNumber(source.weight);
  if (weight !== undefined) entry.weight = clampRange(weight, 500, 900);
  const lineOffset = givenNumber(source.lineOffset);
  if (lineOffset !== undefined) entry.lineOffset = clampRange(lineOffset, -0.58, 0.2);
  if (source.translation) entry.translation = normalizeLyricTranslationText(source.translation);
  if (source.translationLine) entry.translationLine = true;
  if (source.parentRole) entry.parentRole = source.parentRole;
  for (const field of ['parentIndex', 'lineIndex', 'virtualIndex'] as const) {
    const index = givenNumber(source[field]);
    if (index !== undefined) entry[field] = index;
  }
  return entry;
}

/** The value as a number; undefined when it's missing or isn't one. An index of 0 is a value. */
function givenNumber(value: unknown): number | undefined {
  const number = Number(value ?? NaN);
  return Number.isFinite(number) ? number : undefined;
}

/** A copy with some fields of its own: entries are shared. */
function cloneStageLyricEntryForLayer(
  entry?: StageLyricEntry | null,
  overrides?: Partial<StageLyricEntry>,
): StageLyricEntry {
  return { ...entry, ...overrides } as StageLyricEntry;
}

/** The same rows with only the active one visible, so that it stands where it does among the others. */
function activeStageLyricPayload(input?: string | StageLyricPayloadDraft | null): StageLyricLayerPayload | null {
  const payload = normalizeStageLyricPayload(input);
  return (
    payload && {
      mode: payload.mode,
      key: `${payload.key}|active`,
      activeLine: payload.activeLine,
      activeLayer: true,
      entries: payload.entries.map((entry, i) =>
        cloneStageLyricEntryForLayer(
          entry,
          i === payload.activeLine ? { role: 'current', alpha: 1, scale: 1 } : { alpha: 0 },
        ),
      ),
    }
  );
}

/** The active line alone, at full size: the measure for every row. A translation stands in for nothing but itself. */
function rowBaseStageLyricPayload(input?: string | StageLyricPayloadDraft | null): StageLyricLayerPayload | null {
  const payload = normalizeStageLyricPayload(input);
  if (!payload) return null;
  const { entries, activeLine } = payload;
  const isPrimary = (entry: StageLyricEntry) => !entry.translationLine && entry.role !== 'translation';
  const row = entries.slice(0, activeLine + 1).findLast(isPrimary) ?? entries.find(isPrimary) ?? entries[activeLine];
  return {
    mode: 'single',
    key: `${payload.key}|row-base`,
    activeLine: 0,
    entries: [
      cloneStageLyricEntryForLayer(row, {
        role: 'current',
        alpha: 1,
        scale: 1,
        lineOffset: 0,
        translationLine: false,
        parentRole: '',
        parentIndex: undefined,
        virtualIndex: 0,
      }),
    ],
  };
}

/** The row's own font weight, or the user's. */
function lyricEntryWeight(entry?: Pick<StageLyricEntry, 'weight'> | null): number {
  const weight = givenNumber(entry?.weight);
  return weight === undefined ? lyricFontWeightValue() : clampRange(weight, 500, 900);
}

/** In line heights. */
function lyricEntryLineOffset(entry?: StageLyricEntry | null): number {
  return clampRange(Number(entry?.lineOffset) || 0, -0.58, 0.2);
}
