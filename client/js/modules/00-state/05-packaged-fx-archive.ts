// The visual settings that the player ships with, as the first user archive and the baseline of share codes.

const PACKAGED_DEFAULT_USER_FX_ARCHIVE_NAME = '默认测试';
const PACKAGED_DEFAULT_USER_FX_ARCHIVE_EXPORTED_AT = 1784607916226;
const PACKAGED_DEFAULT_USER_FX_ARCHIVE_SAVED_AT = 1784607916226;
const PACKAGED_DEFAULT_FX_SNAPSHOT = Object.freeze({
  visualPresetSchema: VISUAL_PRESET_SCHEMA as string,
  ...fxDefaults,
});

function clonePackagedDefaultFxSnapshot(): { visualPresetSchema: string } & FxSettings {
  return { ...PACKAGED_DEFAULT_FX_SNAPSHOT };
}

/** What the load reads when nothing is stored. */
function packagedDefaultLyricLayoutRaw(): CurrentFxAutosavePayload {
  return { desktopLyricsSchema: DESKTOP_LYRICS_SCHEMA, ...PACKAGED_DEFAULT_FX_SNAPSHOT };
}
