// The stored visual settings: one copy in the page's storage and, in the desktop host, a mirror on disk.

/** What a stored copy holds: the settings and the stamps of the save that wrote it. Older copies lack fields. */
type CurrentFxAutosavePayload = Record<string, any>;

/** Records with another mark had desktop lyrics that meant something else: those settings start anew. */
const DESKTOP_LYRICS_SCHEMA = 'desktop-lyrics-v3';

/** The settings as they are stored, or the packaged ones when nothing is. */
function readCurrentFxAutosaveRaw(): CurrentFxAutosavePayload {
  return readCurrentFxAutosaveStorageRaw() ?? packagedDefaultLyricLayoutRaw();
}

/** The same with today's meaning: older copies numbered the presets differently and had other desktop lyrics. */
function readCurrentFxAutosave(): CurrentFxAutosavePayload {
  const payload = { ...readCurrentFxAutosaveRaw() };
  if (payload.visualPresetSchema !== VISUAL_PRESET_SCHEMA && fxFields.preset.read(payload.preset, payload) === 3) {
    payload.preset = STAR_RIVER_PRESET_INDEX;
  }
  if (payload.desktopLyricsSchema !== DESKTOP_LYRICS_SCHEMA) {
    const { desktopLyricsClickThrough, desktopLyricsCinema, desktopLyricsHighlight, desktopLyricsFps } = fxDefaults;
    Object.assign(payload, {
      desktopLyricsClickThrough,
      desktopLyricsCinema,
      desktopLyricsHighlight,
      desktopLyricsFps,
    });
  }
  return payload;
}

/** Reads both copies and chooses; brings the local one up to date when the disk copy wins. */
function readCurrentFxAutosaveStorageRaw(): CurrentFxAutosavePayload | null {
  let local: CurrentFxAutosavePayload | null = null;
  try {
    local = parseCurrentFxAutosaveText(
      localStorage.getItem(CURRENT_FX_AUTOSAVE_STORE_KEY) || localStorage.getItem(LYRIC_LAYOUT_STORE_KEY),
    );
  } catch {
    // Without storage there is no local copy.
  }
  const disk = readDesktopCurrentFxAutosaveRaw();
  const chosen = chooseCurrentFxAutosaveRaw(local, disk);
  if (disk && chosen === disk) repairCurrentFxAutosaveLocalMirror(disk);
  return chosen;
}

function parseCurrentFxAutosaveText(text: string | null): CurrentFxAutosavePayload | null {
  return plainCurrentFxAutosavePayload(parseStoredJson(text));
}

function readDesktopCurrentFxAutosaveRaw(): CurrentFxAutosavePayload | null {
  try {
    return plainCurrentFxAutosavePayload(getDesktopWindowApi()?.readCurrentFxAutosaveSync?.()?.payload);
  } catch (error) {
    console.warn('[FxAutosave] desktop read failed:', error);
    return null;
  }
}

/** A copy that the user shaped beats one that nobody did; else the newer wins, the disk copy when both are equal. */
function chooseCurrentFxAutosaveRaw(
  localRaw: CurrentFxAutosavePayload | null,
  diskRaw: CurrentFxAutosavePayload | null,
): CurrentFxAutosavePayload | null {
  if (!localRaw || !diskRaw) return localRaw || diskRaw;
  const localIsUsers = currentFxAutosaveHasUserVisualState(localRaw);
  const diskIsUsers = currentFxAutosaveHasUserVisualState(diskRaw);
  if (localIsUsers !== diskIsUsers) return localIsUsers ? localRaw : diskRaw;
  return currentFxAutosaveTimestamp(diskRaw) >= currentFxAutosaveTimestamp(localRaw) ? diskRaw : localRaw;
}

function repairCurrentFxAutosaveLocalMirror(payload: CurrentFxAutosavePayload): void {
  try {
    localStorage.setItem(CURRENT_FX_AUTOSAVE_STORE_KEY, JSON.stringify(payload));
    localStorage.removeItem(LYRIC_LAYOUT_STORE_KEY);
  } catch {
    // The disk copy is still there at the next start.
  }
}

/** Null for everything but a record. */
function plainCurrentFxAutosavePayload(value: any): CurrentFxAutosavePayload | null {
  return value && typeof value === 'object' && !Array.isArray(value) ? value : null;
}

function currentFxAutosaveTimestamp(payload: CurrentFxAutosavePayload | null): number {
  const time = Number(payload?.autosavedAt ?? payload?.savedAt);
  return Number.isFinite(time) ? time : 0;
}

/** Whether it's worth keeping: saved by the user, or no longer as shipped. */
function currentFxAutosaveHasUserVisualState(raw: unknown): boolean {
  const payload = plainCurrentFxAutosavePayload(raw);
  return !!payload && (payload.autosaveUser === true || !currentFxAutosavePayloadLooksDefaultCritical(payload));
}

/** Whether the lyric colours and the glass offset are those that the player ships with. */
function currentFxAutosavePayloadLooksDefaultCritical(raw: unknown): boolean {
  const payload = plainCurrentFxAutosavePayload(raw);
  if (!payload) return true;
  const colours = ['lyricColor', 'lyricHighlightColor', 'lyricGlowColor'] as const;
  return (
    payload.lyricColorMode !== 'custom' &&
    payload.lyricHighlightMode !== 'custom' &&
    payload.lyricGlowLinked !== false &&
    colours.every(key => normalizeHexColor(payload[key] || fxDefaults[key], fxDefaults[key]) === fxDefaults[key]) &&
    fxFields.controlGlassChromaticOffset.read(payload.controlGlassChromaticOffset, payload) ===
      fxDefaults.controlGlassChromaticOffset
  );
}
