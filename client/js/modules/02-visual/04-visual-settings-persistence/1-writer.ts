// Writes finished payloads to the stored copies: the page's storage at once, the host's disk mirror soon after.

/** The settings that wait for the host's disk. */
var currentFxDiskPayload: CurrentFxAutosavePayload | null = null;
var currentFxDiskTimer = 0;

/** Returns whether the page's storage took the payload; the disk mirror is written in any case. */
function writeCurrentFxAutosavePayload(payload: unknown, opts: { syncDisk?: boolean } = {}): boolean {
  const plain = plainCurrentFxAutosavePayload(payload);
  if (!plain) return false;
  const warning = '[FxAutosave] localStorage write failed, disk mirror will be used:';
  const stored = saveStoredJson(CURRENT_FX_AUTOSAVE_STORE_KEY, plain, warning);
  if (stored) {
    removeStoredText(LYRIC_LAYOUT_STORE_KEY);
    currentFxAutosaveWrittenAt = currentFxAutosaveTimestamp(plain);
  }
  if (opts.syncDisk) persistCurrentFxAutosaveDisk(plain, true);
  else queueCurrentFxAutosaveDiskWrite(plain);
  return stored;
}

function queueCurrentFxAutosaveDiskWrite(payload: CurrentFxAutosavePayload): void {
  clearTimeout(currentFxDiskTimer);
  currentFxDiskPayload = payload;
  currentFxDiskTimer = window.setTimeout(() => persistCurrentFxAutosaveDisk(payload, false), 220);
}

/** Takes the place of a write that still waits. */
function persistCurrentFxAutosaveDisk(payload: CurrentFxAutosavePayload, syncDisk: boolean): void {
  clearTimeout(currentFxDiskTimer);
  currentFxDiskPayload = null;
  try {
    const host = getDesktopWindowApi();
    if (syncDisk && host?.saveCurrentFxAutosaveSync) host.saveCurrentFxAutosaveSync(payload);
    else
      Promise.resolve(host?.saveCurrentFxAutosave?.(payload)).catch((error: unknown) =>
        console.warn('[FxAutosave] async disk write failed:', error),
      );
  } catch (error) {
    console.warn('[FxAutosave] disk write failed:', error);
  }
}
