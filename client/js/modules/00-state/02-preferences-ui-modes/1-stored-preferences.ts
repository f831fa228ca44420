// Reads and writes the small preferences. What can't be read counts as absent; a write that fails is dropped,
// and the change holds until the page is left.

type PlaylistPanelTab = 'queue' | 'playlists' | 'podcasts';
/** What the window's close button does: end the program, or hide it in the tray. */
type CloseBehavior = 'exit' | 'tray';
type StartupResumeMode = 'resume' | 'restart';

/** Stored switches are "1" or "0". */
function readBooleanPreference(key: string, fallback: boolean) {
  const text = readPreferenceText(key);
  return text === null ? fallback : text === '1';
}

/** The counterpart of `readBooleanPreference`. */
function saveBooleanPreference(key: string, on: boolean) {
  savePreferenceText(key, on ? '1' : '0');
}

/** Off until the user has switched DIY mode on. */
function readDiyModePreference() {
  return readBooleanPreference(DIY_MODE_STORE_KEY, false);
}

function saveDiyModePreference(on: boolean) {
  saveBooleanPreference(DIY_MODE_STORE_KEY, on);
}

/** 0..1; full volume when nothing is stored. */
function readSavedVolume() {
  const volume = parseFloat(readPreferenceText(VOLUME_STORE_KEY) ?? '');
  return Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1;
}

/** Whole ms within the limits; `fallback` for what's no number. */
function normalizeAudioFadeMs(value: unknown, fallback: number) {
  const ms = Math.round(Number(value));
  return Math.min(AUDIO_FADE_MAX_MS, Math.max(AUDIO_FADE_MIN_MS, Number.isFinite(ms) ? ms : fallback));
}

/** The stored durations, or the player's own. */
function readAudioFadePreference(stored = readStoredJson(AUDIO_FADE_STORE_KEY)) {
  return {
    fadeInMs: normalizeAudioFadeMs(stored?.fadeInMs, 460),
    fadeOutMs: normalizeAudioFadeMs(stored?.fadeOutMs, 420),
  };
}

/** Stores `AUDIO_FADE_IN_MS` and `AUDIO_FADE_OUT_MS`. */
function saveAudioFadePreference() {
  saveSharedRecord(AUDIO_FADE_STORE_KEY);
}

/** Anything unknown means the queue. */
function normalizePlaylistPanelTab(tab: unknown): PlaylistPanelTab {
  const name = String(tab ?? '').trim();
  return name === 'podcasts' || name === 'playlists' ? name : 'queue';
}

function readPlaylistPanelTabPreference() {
  return normalizePlaylistPanelTab(readPreferenceText(PLAYLIST_PANEL_TAB_STORE_KEY));
}

function savePlaylistPanelTabPreference(tab: unknown) {
  savePreferenceText(PLAYLIST_PANEL_TAB_STORE_KEY, normalizePlaylistPanelTab(tab));
}

/** Anything unknown means "exit". */
function normalizeCloseBehavior(value: unknown): CloseBehavior {
  return value === 'tray' ? 'tray' : 'exit';
}

function readCloseBehaviorPreference() {
  return normalizeCloseBehavior(readPreferenceText(CLOSE_BEHAVIOR_STORE_KEY));
}

function saveCloseBehaviorPreference(value: unknown) {
  savePreferenceText(CLOSE_BEHAVIOR_STORE_KEY, normalizeCloseBehavior(value));
}

/** Anything unknown means "resume". */
function normalizeStartupResumeMode(value: unknown): StartupResumeMode {
  return value === 'restart' ? 'restart' : 'resume';
}

function readStartupResumeModePreference() {
  return normalizeStartupResumeMode(readPreferenceText(STARTUP_RESUME_MODE_STORE_KEY));
}

function saveStartupResumeModePreference(value: unknown) {
  savePreferenceText(STARTUP_RESUME_MODE_STORE_KEY, normalizeStartupResumeMode(value));
}

shareRecord(AUDIO_FADE_STORE_KEY, {
  read: readAudioFadePreference,
  get: () => ({ fadeInMs: AUDIO_FADE_IN_MS, fadeOutMs: AUDIO_FADE_OUT_MS }),
  set: ({ fadeInMs, fadeOutMs }) => {
    AUDIO_FADE_IN_MS = fadeInMs;
    AUDIO_FADE_OUT_MS = fadeOutMs;
    updateAudioFadeUi();
  },
});
