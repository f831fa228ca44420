// The stored visual settings: one copy in the page's storage and, in the desktop host, a mirror on disk.

/** What a stored copy holds: the settings and the stamps of the save that wrote it. Older copies lack fields. */
type CurrentFxAutosavePayload = Record<string, any>;

const DESKTOP_LYRICS_SCHEMA = 'desktop-lyrics-v3';

/** The stored settings in today's form, or the packaged ones when nothing is stored. */
function readCurrentFxAutosaveRaw(): CurrentFxAutosavePayload {
  const stored = readCurrentFxAutosaveStorageRaw();
  return stored ? upgradeCurrentFxAutosave(stored) : packagedDefaultLyricLayoutRaw();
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
  try {
    return plainCurrentFxAutosavePayload(JSON.parse(text || 'null'));
  } catch {
    return null;
  }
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

function plainCurrentFxAutosavePayload(value: any): CurrentFxAutosavePayload | null {
  return value && typeof value === 'object' && !Array.isArray(value) ? value : null;
}

function currentFxAutosaveTimestamp(payload: CurrentFxAutosavePayload | null): number {
  const time = Number(payload?.autosavedAt ?? payload?.savedAt);
  return Number.isFinite(time) ? time : 0;
}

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

/** Older copies numbered the presets differently, had other desktop lyrics and named no background mode. */
function upgradeCurrentFxAutosave(stored: CurrentFxAutosavePayload): CurrentFxAutosavePayload {
  const payload = { ...stored };
  if (payload.visualPresetSchema !== VISUAL_PRESET_SCHEMA) {
    const preset = fxFields.preset.read(payload.preset, payload);
    payload.preset = preset === 3 ? 5 : preset;
    payload.visualPresetSchema = VISUAL_PRESET_SCHEMA;
  }
  if (payload.desktopLyricsSchema !== DESKTOP_LYRICS_SCHEMA) {
    const { desktopLyricsClickThrough, desktopLyricsCinema, desktopLyricsHighlight, desktopLyricsFps } = fxDefaults;
    Object.assign(payload, {
      desktopLyricsSchema: DESKTOP_LYRICS_SCHEMA,
      desktopLyricsClickThrough,
      desktopLyricsCinema,
      desktopLyricsHighlight,
      desktopLyricsFps,
    });
  }
  if (payload.backgroundColorMode !== 'cover' && payload.backgroundColorMode !== 'custom') {
    const coloured = fxFields.backgroundColor.read(payload.backgroundColor, payload) !== '#000000';
    const custom =
      payload.backgroundColorCustom === true ||
      (payload.backgroundColorCustom !== false && coloured) ||
      fxFields.backgroundOpacity.read(payload.backgroundOpacity, payload) < 1;
    payload.backgroundColorMode = custom ? 'custom' : 'cover';
  }
  payload.backgroundColorCustom = payload.backgroundColorMode === 'custom';
  return payload;
}
