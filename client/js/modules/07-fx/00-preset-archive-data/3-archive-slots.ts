// The user's archives: named slots, each empty or with a whole look in it. They last beyond the run; the first start
// comes with one that holds the defaults.

interface UserFxArchiveSlot {
  name: string;
  /** Milliseconds since 1970, as `savedAt`. */
  createdAt: number;
  /** 0 while the slot is empty. */
  savedAt: number;
  snapshot: FxArchiveSnapshot | null;
}

const USER_FX_ARCHIVE_STORE_KEY = 'vorlane-user-fx-archives-v1';
const USER_FX_ARCHIVE_NAME_LENGTH = 28;

/** A slot's index is its number in every operation and on its card. */
var userFxArchives: UserFxArchiveSlot[] = readUserFxArchives();
/** The index of the slot that is being renamed, or -1. */
var userFxArchiveEditing = -1;

// ---- Storage ----

function readUserFxArchives(stored = readStoredJson(USER_FX_ARCHIVE_STORE_KEY)): UserFxArchiveSlot[] {
  if (!Array.isArray(stored)) return [];
  return stored.map(readUserFxArchiveSlot).filter(slot => slot.snapshot || slot.savedAt || slot.createdAt);
}

function readUserFxArchiveSlot(stored: any, index: number): UserFxArchiveSlot {
  const snapshot = normalizeFxArchiveSnapshot(stored?.snapshot);
  const savedAt = snapshot ? Number(stored.savedAt) || Date.now() : 0;
  return {
    name: normalizeUserFxArchiveName(stored?.name, index),
    createdAt: Number(stored?.createdAt) || savedAt,
    savedAt,
    snapshot,
  };
}

/** Stores the list and returns whether that went well; if it didn't, the user is told. */
function saveUserFxArchives(): boolean {
  const stored = saveSharedRecord(USER_FX_ARCHIVE_STORE_KEY);
  if (!stored) showToast('用户存档保存失败，本地存储空间可能不足');
  return stored;
}

/** Another tab has changed the list. A slot that is being renamed here is so at its new place, too. */
function takeUserFxArchives(slots: UserFxArchiveSlot[]): void {
  const renamed = userFxArchives[userFxArchiveEditing];
  const typed = userFxArchiveNameField(userFxArchiveEditing)?.value;
  userFxArchives = slots;
  userFxArchiveEditing = renamed ? slots.findIndex(slot => slot.createdAt === renamed.createdAt) : -1;
  renderUserFxArchives();
  const field = userFxArchiveNameField(userFxArchiveEditing);
  if (field && typed !== undefined) field.value = typed;
}

/** Also true when the storage can't be read: what lies there isn't replaced then. */
function hasStoredUserFxArchives(): boolean {
  try {
    return localStorage.getItem(USER_FX_ARCHIVE_STORE_KEY) !== null;
  } catch {
    return true;
  }
}

function createPackagedDefaultUserFxArchiveSlot(): UserFxArchiveSlot {
  return {
    name: PACKAGED_DEFAULT_USER_FX_ARCHIVE_NAME,
    createdAt: PACKAGED_DEFAULT_USER_FX_ARCHIVE_EXPORTED_AT,
    savedAt: PACKAGED_DEFAULT_USER_FX_ARCHIVE_SAVED_AT,
    snapshot: normalizeFxArchiveSnapshot(clonePackagedDefaultFxSnapshot()),
  };
}

function defaultUserFxArchiveName(index: number): string {
  return `用户存档 ${index + 1}`;
}

/** One line without blanks around it; `index` names a slot that has no name of its own. */
function normalizeUserFxArchiveName(name: unknown, index: number): string {
  const text = String(name ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  return (text || defaultUserFxArchiveName(index)).slice(0, USER_FX_ARCHIVE_NAME_LENGTH);
}

function userFxArchiveAt(index: unknown): UserFxArchiveSlot | null {
  return userFxArchives[Math.floor(Number(index))] ?? null;
}

// ---- What the buttons of the archive area do ----

// Stores and draws the changed list. Whoever has just read that it couldn't be stored isn't told of a success.
function keepUserFxArchives(notice: string): void {
  const stored = saveUserFxArchives();
  renderUserFxArchives();
  if (stored) showToast(notice);
}

/** Adds an empty slot and asks for its name. */
function createUserFxArchive(): void {
  const index = userFxArchives.length;
  userFxArchives.push({ name: defaultUserFxArchiveName(index), createdAt: Date.now(), savedAt: 0, snapshot: null });
  userFxArchiveEditing = index;
  keepUserFxArchives('已新建空白用户存档');
}

/** Puts the player's present look into the slot, in place of what it held. */
function saveUserFxArchive(index: number): void {
  const slot = userFxArchiveAt(index);
  if (!slot) return;
  slot.snapshot = captureFxArchiveSnapshot();
  slot.savedAt = Date.now();
  slot.createdAt ||= slot.savedAt;
  slot.name = normalizeUserFxArchiveName(slot.name, index);
  keepUserFxArchives(`已保存到 ${slot.name}`);
}

function applyUserFxArchive(index: number): void {
  const slot = userFxArchiveAt(index);
  if (!slot?.snapshot) {
    showToast('这个用户存档还是空白');
  } else if (applyFxArchiveSnapshot(slot.snapshot)) {
    configureMemoryReductFromFx('archive');
    showToast(`已应用 ${slot.name}`);
  }
}

function renameUserFxArchive(index: number): void {
  if (!userFxArchiveAt(index)) return;
  userFxArchiveEditing = Math.floor(Number(index));
  renderUserFxArchives();
}

function commitUserFxArchiveRename(index: number): void {
  const slot = userFxArchiveAt(index);
  if (!slot) return;
  slot.name = normalizeUserFxArchiveName(userFxArchiveNameField(index)?.value, index);
  slot.createdAt ||= Date.now();
  userFxArchiveEditing = -1;
  keepUserFxArchives(`已命名为 ${slot.name}`);
}

function cancelUserFxArchiveRename(): void {
  userFxArchiveEditing = -1;
  renderUserFxArchives();
}

function handleUserFxArchiveRenameKey(e: KeyboardEvent, index: number): void {
  // Enter also takes a word from an input method, and Escape drops it.
  if (e.isComposing || (e.key !== 'Enter' && e.key !== 'Escape')) return;
  e.preventDefault();
  if (e.key === 'Enter') commitUserFxArchiveRename(index);
  else cancelUserFxArchiveRename();
}

function removeUserFxArchive(index: number): void {
  if (!userFxArchiveAt(index)) return;
  userFxArchives.splice(Math.floor(Number(index)), 1);
  userFxArchiveEditing = -1;
  keepUserFxArchives('已删除用户存档');
}

/** Adds a slot that came by code or file. False when it holds no look. */
function addImportedUserFxArchiveSlot(slot: UserFxArchiveSlot | null, toastLabel = '已导入 '): boolean {
  if (!slot?.snapshot) return false;
  userFxArchives.push(slot);
  keepUserFxArchives(toastLabel + slot.name);
  return true;
}

shareRecord(USER_FX_ARCHIVE_STORE_KEY, {
  read: readUserFxArchives,
  get: () => userFxArchives,
  set: takeUserFxArchives,
});
if (!hasStoredUserFxArchives()) {
  userFxArchives = [createPackagedDefaultUserFxArchiveSlot()];
  saveUserFxArchives();
}
