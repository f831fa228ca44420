// Archives as JSON files, and the paste box, which takes the text of such a file as well as a share code.

const USER_FX_ARCHIVE_EXPORT_TYPE = 'vorlane-user-fx-archive';

/** What stands in the paste box: the area is drawn anew with every change of the list. */
var userFxArchiveShareDraft = '';

// ---- Out ----

function userFxArchiveExportPayload({ name, savedAt, snapshot }: UserFxArchiveSlot): object {
  // normalizeImportedFxArchivePayload reads back only `name`, `savedAt` and `snapshot`, so
  // renaming one of these breaks files already exported. `createdAt` isn't written, and the slot
  // gets a new one on import.
  return {
    type: USER_FX_ARCHIVE_EXPORT_TYPE,
    schema: USER_FX_ARCHIVE_SCHEMA,
    exportedAt: Date.now(),
    name,
    savedAt,
    snapshot,
  };
}

/**
 * Each run of characters that file systems refuse becomes one dash, so `a/b:*c` gives
 * `a-b-c.json`. The cut to 48 comes before the ending is added, so a long name can't lose its
 * `.json`.
 */
function safeArchiveFileName(name: string): string {
  return `${name.replace(/[\\/:*?"<>|]+/g, '-').slice(0, 48)}.json`;
}

async function exportUserFxArchive(index: number): Promise<void> {
  const slot = userFxArchiveAt(index);
  // A missing slot and a slot without a snapshot both end here.
  if (!slot?.snapshot) {
    showToast('空白存档不能导出');
    return;
  }
  const defaultName = safeArchiveFileName(slot.name);
  const text = JSON.stringify(userFxArchiveExportPayload(slot), null, 2);
  const host = getDesktopWindowApi();
  // In a plain browser, or under a host without this function, the file goes out as an ordinary
  // download.
  if (!host?.exportJsonFile) {
    downloadUserFxArchive(defaultName, text);
    return;
  }
  try {
    const answer = await host.exportJsonFile({ defaultName, text });
    // Closing the save dialog is no failure and stays without a notice. No answer at all counts as
    // a failure.
    if (answer?.ok) showToast('用户存档已导出');
    else if (!answer?.canceled) showToast('用户存档导出失败');
  } catch {
    showToast('用户存档导出失败');
  }
}

function downloadUserFxArchive(name: string, text: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json;charset=utf-8' }));
  link.download = name;
  link.click();
  // The click only starts the download, so the address has to outlive it for a moment. Without
  // revoking it the blob would stay in memory as long as the page.
  setTimeout(() => URL.revokeObjectURL(link.href), 1000);
}

// ---- In ----

/** A new slot from a parsed file, which may also be a bare snapshot. Null for what isn't a record. */
function normalizeImportedFxArchivePayload(payload: any, fileName = ''): UserFxArchiveSlot | null {
  // A payload without a `snapshot` of its own is tried as the snapshot itself.
  const snapshot = normalizeFxArchiveSnapshot(payload?.snapshot || payload);
  if (!snapshot) return null;
  // Takes off folders with either kind of slash, then the ending in any case: `C:\fx\Night.JSON`
  // gives `Night`.
  const baseName = fileName.replace(/^.*[\\/]/, '').replace(/\.json$/i, '');
  const now = Date.now();
  // The name inside the file wins over the name of the file. A `savedAt` that's missing, 0 or not
  // a number becomes the time of the import.
  return {
    name: normalizeUserFxArchiveName(payload.name || baseName, userFxArchives.length),
    createdAt: now,
    savedAt: Number(payload.savedAt) || now,
    snapshot,
  };
}

/** Adds the archive of a share code or of a file's text. Returns whether there was one. */
async function importUserFxArchiveText(text: string, fileName?: string): Promise<boolean> {
  // Share codes are sorted out first, because whatever gets past this line has to parse as JSON.
  if (looksLikeUserFxShareCode(text)) return importUserFxArchiveShareCodeText(text);
  let slot: UserFxArchiveSlot | null = null;
  try {
    slot = normalizeImportedFxArchivePayload(JSON.parse(text), fileName);
  } catch {
    // Text that isn't JSON holds no archive.
  }
  if (!slot) showToast('导入失败，文件不是有效的用户存档');
  // A null slot is handed on as well, and the answer of this call is what the caller gets.
  return addImportedUserFxArchiveSlot(slot);
}

async function importUserFxArchiveFromDialog(): Promise<void> {
  const host = getDesktopWindowApi();
  if (!host?.importJsonFile) {
    const picker = document.createElement('input');
    picker.type = 'file';
    picker.accept = '.json,application/json';
    // The function has long returned when this runs, so awaiting it in the browser doesn't wait
    // for the import.
    picker.onchange = () => readUserFxArchiveImportFile(picker.files?.[0]);
    picker.click();
    return;
  }
  try {
    const answer = await host.importJsonFile();
    // The path only serves to name an archive whose text has no name; without a path it becomes
    // `用户存档`.
    if (answer?.ok) await importUserFxArchiveText(answer.text ?? '', answer.filePath || '用户存档.json');
    else if (!answer?.canceled) showToast('导入失败');
  } catch {
    showToast('导入失败');
  }
}

async function readUserFxArchiveImportFile(file: File | undefined): Promise<void> {
  // Goes by the ending of the name, in any case, not by the reported type.
  if (!file || !/\.json$/i.test(file.name)) {
    showToast('请导入 JSON 用户存档');
    return;
  }
  try {
    await importUserFxArchiveText(await file.text(), file.name);
  } catch {
    showToast('导入失败');
  }
}

/** Lets the archive area take dropped files, which the page would otherwise look through for music. */
function bindUserFxArchiveDrop(): void {
  const area = document.getElementById('user-archive-grid');
  // The mark sits on the element itself, so a second call adds no second set of listeners, while a
  // newly created area would be bound again.
  if (!area || area.dataset.takesFiles) return;
  area.dataset.takesFiles = 'yes';
  const carriesFiles = (event: DragEvent) => !!event.dataTransfer?.types.includes('Files');
  area.addEventListener('dragover', event => {
    if (!carriesFiles(event)) return;
    // Without this the browser wouldn't allow a drop here.
    event.preventDefault();
    area.classList.add('dragover');
  });
  area.addEventListener('dragleave', event => {
    // The event also fires when the pointer moves onto a child of the area. Outside the window
    // `relatedTarget` is null, which the area doesn't contain, so the mark goes then too.
    if (!area.contains(event.relatedTarget as Node | null)) area.classList.remove('dragover');
  });
  area.addEventListener('drop', event => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    area.classList.remove('dragover');
    showDropOverlay([]);
    // The files are read side by side, so they may be added in another order than they were
    // dropped in. Each reports its own failure.
    for (const file of event.dataTransfer!.files) readUserFxArchiveImportFile(file);
  });
}

// ---- The paste box ----

function userFxArchiveShareInput(): HTMLTextAreaElement | null {
  return document.querySelector('#user-archive-share-input');
}

function updateUserFxArchiveShareDraft(value: string): void {
  userFxArchiveShareDraft = value;
}

function setUserFxArchiveShareText(text: string): void {
  // The draft is set even when the box isn't on the page.
  updateUserFxArchiveShareDraft(text);
  const input = userFxArchiveShareInput();
  if (input) input.value = text;
}

function focusUserFxArchiveShareInput(selectAll?: boolean): void {
  const input = userFxArchiveShareInput();
  input?.focus();
  if (selectAll) input?.select();
}

/** Puts the clipboard's text into the box, where the user can look at it before it's imported. */
async function pasteUserFxArchiveShareCodeToBox(): Promise<boolean> {
  // A refused clipboard counts as an empty one, and the box then keeps what it had.
  const text = (await readUserFxArchiveClipboard().catch(() => '')).trim();
  if (text) setUserFxArchiveShareText(text);
  focusUserFxArchiveShareInput();
  if (!text) showToast('剪贴板里没有可粘贴的存档码');
  else if (looksLikeUserFxShareCode(text)) showToast('短码已粘到输入框');
  else showToast('已粘到输入框，可尝试作为旧 JSON 导入');
  return !!text;
}

function importUserFxArchiveFromShareCodePrompt(): Promise<boolean> {
  return pasteUserFxArchiveShareCodeToBox();
}

async function importUserFxArchiveShareCodeFromBox(): Promise<boolean> {
  // With `??` a box that the user has emptied counts as empty; the draft stands in only when
  // there's no box.
  const text = userFxArchiveShareInput()?.value ?? userFxArchiveShareDraft;
  updateUserFxArchiveShareDraft(text);
  if (!text.trim()) {
    showToast(`先把 ${USER_FX_SHARE_PREFIX} 短码粘到输入框`);
    focusUserFxArchiveShareInput();
    return false;
  }
  const imported = await importUserFxArchiveText(text, '短代码');
  if (imported) {
    // Emptied before the redraw, which would otherwise bring the imported text back. After a
    // failed import the text stays for another try.
    updateUserFxArchiveShareDraft('');
    renderUserFxArchives();
  }
  return imported;
}

function clearUserFxArchiveShareCodeBox(): void {
  setUserFxArchiveShareText('');
  focusUserFxArchiveShareInput();
}

function handleUserFxArchiveShareInputKey(e: KeyboardEvent): void {
  // Enter alone still starts a new line; only with Ctrl or Cmd does it import.
  if (e.key !== 'Enter' || !(e.ctrlKey || e.metaKey)) return;
  e.preventDefault();
  importUserFxArchiveShareCodeFromBox();
}
