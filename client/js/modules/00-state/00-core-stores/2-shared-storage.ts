// The page's key-value storage, which all open tabs of the player share. Each tab knows the texts that it has read or
// written last: another one under a key is another tab's, and what that tab has changed outlives what this one saves.

/** A record that the tab keeps in a variable. Plain data: what has changed is found by comparing. */
interface SharedRecord<T> {
  /** The valid part of what is stored. */
  read: (stored: any) => T;
  get: () => T;
  /** Puts what several tabs have made of the record in its place, and shows it. */
  set: (record: T) => void;
  /** What is stored for the record, if that isn't the record itself; null for nothing. */
  pack?: (record: T) => unknown;
}

const knownStoredTexts = new Map<string, string | null>();
/** What this tab's last write under a key took the place of. */
const replacedTexts = new Map<string, string | null>();
const sharedRecords = new Map<string, SharedRecord<any>>();
const storageWatchers = new Map<string, () => void>();

function storedText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null when nothing is stored or storage can't be read. Whoever reads a record takes it over. */
function readPreferenceText(key: string): string | null {
  const text = storedText(key);
  knownStoredTexts.set(key, text);
  return text;
}

/** Without storage the change holds until the page is left. A label heads a warning then. */
function savePreferenceText(key: string, text: string, label?: string): boolean {
  const replaced = storedText(key);
  try {
    localStorage.setItem(key, text);
    replacedTexts.set(key, replaced);
    knownStoredTexts.set(key, text);
    return true;
  } catch (error) {
    if (label) console.warn(label, error);
    return false;
  }
}

/** Where the browser refuses to store, it does nothing. */
function removeStoredText(key: string): void {
  try {
    localStorage.removeItem(key);
    knownStoredTexts.set(key, null);
  } catch {} // without storage there is none
}

/** Null for no text and for a broken one. */
function parseStoredJson(text?: string | null): any {
  // A record with a `toString` of its own throws wherever it's taken for a text or a number.
  const withoutToString = (key: string, value: unknown) => (key === 'toString' ? undefined : value);
  try {
    return JSON.parse(text || 'null', text?.includes('"toString"') ? withoutToString : undefined);
  } catch {
    return null;
  }
}

/** Null when nothing is stored or it can't be read. */
function readStoredJson(key: string): any {
  return parseStoredJson(readPreferenceText(key));
}

/** False without storage, or when the value doesn't fit into it; a label then heads a warning. */
function saveStoredJson(key: string, value: unknown, label?: string): boolean {
  return savePreferenceText(key, JSON.stringify(value), label);
}

/** The value if it's a record, else an empty one: whatever comes from storage can be anything. */
function plainRecord(value: unknown): Record<string, any> {
  return value && typeof value === 'object' && !Array.isArray(value) ? value : {};
}

/** Whether it's a record whose fields have their types, as far as they're there. */
function hasFieldTypes(value: unknown, types: Record<string, string>): boolean {
  const record = plainRecord(value);
  const fits = ([field, type]: [string, string]) => record[field] == null || typeof record[field] === type;
  return record === value && Object.entries(types).every(fits);
}

// ---- Several tabs ----

/** Has `act` run whenever another tab has changed what is stored under the key. */
function whenStoredElsewhere(key: string, act: () => void): void {
  storageWatchers.set(key, act);
}

/** From here on the record takes in what other tabs store, and `saveSharedRecord` saves it. */
function shareRecord<T>(key: string, record: SharedRecord<T>): void {
  sharedRecords.set(key, record);
  whenStoredElsewhere(key, () => joinStoredChanges(key));
}

/** Whether another tab has stored something since this one last read or wrote there. */
function isStoredElsewhere(key: string): boolean {
  const text = storedText(key);
  return text !== null && text !== (knownStoredTexts.get(key) ?? null);
}

/** Takes in what other tabs have changed. What was changed here and isn't stored yet stays. */
function joinStoredChanges(key: string): void {
  const known = knownStoredTexts.get(key) ?? null;
  const text = readPreferenceText(key);
  if (text === known) return;
  const { read, get, set } = sharedRecords.get(key)!;
  set(read(mergeChanges(read(parseStoredJson(known)), get(), read(parseStoredJson(text)))));
}

/** Before a change that builds on what is there, like a count. */
function catchUpWithOtherTabs(key: string): void {
  // A record that's gone was removed with the user's data, or by this tab.
  if (isStoredElsewhere(key)) joinStoredChanges(key);
}

/** Stores the record with what other tabs have changed. False as in `saveStoredJson`. */
function saveSharedRecord(key: string, label?: string): boolean {
  catchUpWithOtherTabs(key);
  const { get, pack = record => record } = sharedRecords.get(key)!;
  const stored = pack(get());
  if (stored !== null) return saveStoredJson(key, stored, label);
  removeStoredText(key);
  return true;
}

/**
 * A tab learns of another's write some milliseconds late. When both wrote over the same text, the later write has lost
 * the earlier one: whoever wrote it puts the two together.
 */
function mendOverwrittenText(key: string, replaced: string | null, theirs: string | null): void {
  const mine = storedText(key);
  if (mine !== knownStoredTexts.get(key) || replaced !== replacedTexts.get(key) || mine === theirs) return;
  const [base, ...changes] = [replaced, mine, theirs].map(parseStoredJson);
  if (!changes.every(change => typeof change === 'object' && change)) return;
  try {
    localStorage.setItem(key, JSON.stringify(mergeChanges(base, changes[0], changes[1])));
  } catch {} // without room for both, the later one stays
}

/** Fields that go up in several tabs at once. */
const COUNTED_FIELDS = ['plays', 'listenMs', 'completed'];

/** What two tabs have made of `base`. Where both changed the same thing, this tab's change counts. */
function mergeChanges(base: any, mine: any, theirs: any, field = ''): any {
  if (Array.isArray(mine) && Array.isArray(theirs)) return mergeListChanges(base ?? [], mine, theirs);
  if (mine === plainRecord(mine) && theirs === plainRecord(theirs)) {
    const keys = [...new Set([...Object.keys(theirs), ...Object.keys(mine)])];
    const merged = keys.map(key => [key, mergeChanges(base?.[key], mine[key], theirs[key], key)]);
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
  }
  if (COUNTED_FIELDS.includes(field) && mine >= 0 && theirs >= 0) return theirs + mine - (base ?? 0);
  return mine === base || JSON.stringify(mine) === JSON.stringify(base) ? theirs : mine;
}

/** Their list, without what was taken out here, and with what is new here behind the same neighbour. */
function mergeListChanges(base: unknown[], mine: unknown[], theirs: unknown[]): unknown[] {
  const [known, own, stored] = [base, mine, theirs].map(list => list.map(item => JSON.stringify(item)));
  const kept = stored.filter(item => !known.includes(item) || own.includes(item));
  for (const [i, item] of own.entries()) {
    if (!known.includes(item) && !kept.includes(item)) kept.splice(kept.indexOf(own[i - 1]) + 1, 0, item);
  }
  return kept.map(item => JSON.parse(item));
}

window.addEventListener('storage', ({ key, oldValue, newValue }) => {
  if (key && storageWatchers.has(key)) mendOverwrittenText(key, oldValue, newValue);
  for (const [watched, act] of storageWatchers) if (key === null || key === watched) act();
});
