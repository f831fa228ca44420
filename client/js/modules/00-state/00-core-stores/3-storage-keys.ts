// Where the player keeps things in the page's key-value storage, and the schema tags of stored visual settings.
// Switches are stored as "1" or "0", records and lists as JSON.

// Interface and start-up preferences.
const DIY_MODE_STORE_KEY = 'vorlane-diy-player-mode-v1';
const USER_CAPSULE_AUTO_HIDE_STORE_KEY = 'vorlane-user-capsule-auto-hide-v1';
const FX_FAB_AUTO_HIDE_STORE_KEY = 'vorlane-fx-fab-auto-hide-v1';
const CONTROLS_AUTO_HIDE_STORE_KEY = 'vorlane-controls-auto-hide-v1';
const PLAYLIST_PANEL_PIN_STORE_KEY = 'vorlane-playlist-panel-pinned-v1';
const PLAYLIST_PANEL_TAB_STORE_KEY = 'vorlane-playlist-panel-tab-v1';
const CLOSE_BEHAVIOR_STORE_KEY = 'vorlane-close-behavior-v1';
const STARTUP_AUTOPLAY_STORE_KEY = 'vorlane-startup-autoplay-v1';
const STARTUP_FAST_SKIP_STORE_KEY = 'vorlane-startup-fast-skip-v1';
const STARTUP_RESUME_MODE_STORE_KEY = 'vorlane-startup-resume-mode-v1';
const HOTKEY_SETTINGS_STORE_KEY = 'vorlane-hotkey-settings-v1';
const UPLOAD_TIP_STORE_KEY = 'vorlane-upload-tip-seen';
const VISUAL_GUIDE_SEEN_STORE_KEY = 'vorlane-visual-guide-seen-v2';

/** Stands under the player's first name, so that nobody's volume is lost. */
const VOLUME_STORE_KEY = 'ovik-player-volume';
/** JSON: `fadeInMs` and `fadeOutMs`. */
const AUDIO_FADE_STORE_KEY = 'vorlane-audio-fade-v1';
const PLAYBACK_QUALITY_STORE_KEY = 'vorlane-playback-quality-v1';
const AUDIO_OUTPUT_DEVICE_STORE_KEY = 'vorlane-audio-output-device-v1';
const AUDIO_OUTPUT_MIRROR_STORE_KEY = 'vorlane-audio-output-mirror-v1';
const AUDIO_INPUT_BRIDGE_STORE_KEY = 'vorlane-audio-input-bridge-v1';
/** JSON: the queue and the place in it, for the next start. See `LastPlaybackSnapshot`. */
const LAST_PLAYBACK_STORE_KEY = 'vorlane-last-playback-v1';
const HOME_LISTEN_STATS_KEY = 'vorlane-listen-stats-v1';

// The user's own covers, lyrics, fonts and beat maps.
const CUSTOM_COVER_STORE_KEY = 'vorlane-custom-covers';
const CUSTOM_LYRIC_STORE_KEY = 'vorlane-custom-lyrics-v1';
const CUSTOM_LYRIC_PREF_STORE_KEY = 'vorlane-custom-lyric-prefs-v1';
const CUSTOM_LYRIC_FONT_STORE_KEY = 'vorlane-custom-lyric-fonts-v1';
const LOCAL_BEATMAP_STORE_KEY = 'vorlane-local-beatmaps-v1';
const LOCAL_BEAT_PREF_STORE_KEY = 'vorlane-local-beatmap-prefs-v1';

/** Each service's membership as last seen: the user hears when it changes. */
const PROVIDER_VIP_AUDIT_STORE_KEY = 'vorlane-provider-vip-audit-v1';
/** Earlier versions wrote it; it's only cleared. */
const QQ_PLAYBACK_VIP_EVIDENCE_STORE_KEY = 'vorlane-qq-playback-vip-evidence-v1';

/** All visual settings. See `CurrentFxAutosavePayload`. */
const CURRENT_FX_AUTOSAVE_STORE_KEY = 'vorlane-current-fx-autosave-v1';
/** Their older place, read when the current one is empty. */
const LYRIC_LAYOUT_STORE_KEY = 'vorlane-lyric-layout-v1';
const FREE_CAMERA_STORE_KEY = 'vorlane-free-camera-v1';
/** The form of that record. */
const CURRENT_FX_AUTOSAVE_SCHEMA = 'current-fx-autosave-v2';
/** The numbering of the presets: older records had another one. */
const VISUAL_PRESET_SCHEMA = 'skull-preset-v2';

/** JSON: the wallpaper behind the player. See `WallpaperEngineSelection`. */
const WALLPAPER_ENGINE_SELECTION_STORE_KEY = 'vorlane-wallpaper-engine-selection-v1';
// JSON: lists of project ids.
const WALLPAPER_ENGINE_FAVORITES_STORE_KEY = 'vorlane-wallpaper-engine-favorites-v1';
const WALLPAPER_ENGINE_HIDDEN_STORE_KEY = 'vorlane-wallpaper-engine-hidden-v1';

/** The phone shell's client id. */
const VORLANE_ANDROID_CLIENT_ID_STORE_KEY = 'vorlane-android-client-id-v8';
/** Set once the shell's first clean-up of old sign-ins is done. */
const VORLANE_ANDROID_CLEAN_AUTH_MARKER = 'vorlane-android-clean-auth-v8';
/** Where earlier versions kept the client id. */
const VORLANE_OLD_ANDROID_CLIENT_ID_KEYS = [2, 3, 4, 5, 6, 7].map(version => `vorlane-android-client-id-v${version}`);
/** The same, for the phone adapter, which signs them out. */
const VORLANE_OLD_ANDROID_CLIENT_KEYS = VORLANE_OLD_ANDROID_CLIENT_ID_KEYS;
/** Set once that is done. */
const VORLANE_MOBILE_RESET_MARKER = 'vorlane-mobile-clean-auth-v8';
