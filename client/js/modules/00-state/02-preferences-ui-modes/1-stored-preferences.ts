// Reads and writes the small preferences. What can't be read counts as absent; a write that fails is dropped,
// and the change holds until the page is left.

type PlaylistPanelTab = 'queue' | 'playlists' | 'podcasts';
type CloseBehavior = 'exit' | 'tray';
type StartupResumeMode = 'resume' | 'restart';

function readPreferenceText(key: string) {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function savePreferenceText(key: string, text: string) {
  try {
    localStorage.setItem(key, text);
  } catch {}
}

function readBooleanPreference(key: string, fallback: boolean) {
  const text = readPreferenceText(key);
  return text === null ? fallback : text === '1';
}

function saveBooleanPreference(key: string, on: boolean) {
  savePreferenceText(key, on ? '1' : '0');
}

function readDiyModePreference() {
  return readBooleanPreference(DIY_MODE_STORE_KEY, false);
}

function saveDiyModePreference(on: boolean) {
  saveBooleanPreference(DIY_MODE_STORE_KEY, on);
}

function readSavedVolume() {
  const volume = parseFloat(readPreferenceText(VOLUME_STORE_KEY) ?? '');
  return Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1;
}

function normalizeAudioFadeMs(value: unknown, fallback: number) {
  const ms = Math.round(Number(value));
  return Math.min(AUDIO_FADE_MAX_MS, Math.max(AUDIO_FADE_MIN_MS, Number.isFinite(ms) ? ms : fallback));
}

function readAudioFadePreference() {
  let stored: any;
  try {
    stored = JSON.parse(readPreferenceText(AUDIO_FADE_STORE_KEY) ?? 'null');
  } catch {}
  return {
    fadeInMs: normalizeAudioFadeMs(stored?.fadeInMs, 460),
    fadeOutMs: normalizeAudioFadeMs(stored?.fadeOutMs, 420),
  };
}

function saveAudioFadePreference() {
  savePreferenceText(
    AUDIO_FADE_STORE_KEY,
    JSON.stringify({ fadeInMs: AUDIO_FADE_IN_MS, fadeOutMs: AUDIO_FADE_OUT_MS }),
  );
}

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

function normalizeCloseBehavior(value: unknown): CloseBehavior {
  return value === 'tray' ? 'tray' : 'exit';
}

function readCloseBehaviorPreference() {
  return normalizeCloseBehavior(readPreferenceText(CLOSE_BEHAVIOR_STORE_KEY));
}

function saveCloseBehaviorPreference(value: unknown) {
  savePreferenceText(CLOSE_BEHAVIOR_STORE_KEY, normalizeCloseBehavior(value));
}

function normalizeStartupResumeMode(value: unknown): StartupResumeMode {
  return value === 'restart' ? 'restart' : 'resume';
}

function readStartupResumeModePreference() {
  return normalizeStartupResumeMode(readPreferenceText(STARTUP_RESUME_MODE_STORE_KEY));
}

function saveStartupResumeModePreference(value: unknown) {
  savePreferenceText(STARTUP_RESUME_MODE_STORE_KEY, normalizeStartupResumeMode(value));
}
