// The interface's and start-up playback's running state, created once preferences and visual settings stand.

interface HotkeySettings {
  local: Record<string, string>;
  global: Record<string, string>;
}

type GlobalHotkeyResult = Awaited<ReturnType<DesktopWindow['configureGlobalHotkeys']>>['results'][number];

interface PresetTransition {
  active: boolean;
  start: number;
  duration: number;
  from: number;
  to: number;
}

/** What immersive mode restores when it ends. */
interface ImmersiveState {
  shelfMode: string | null;
  shelfPinnedOpen: boolean;
  lyrics: boolean;
  controlsAutoHide: boolean;
  bottomVisible: boolean;
}

var hotkeySettings: HotkeySettings = readHotkeySettings();
/** Set while the settings wait for a new shortcut. */
var hotkeyCaptureState: { action: string; scope: 'local' | 'global' } | null = null;
/** The desktop host's last answer by action. */
var hotkeyGlobalStatus: Record<string, GlobalHotkeyResult> = {};

var presetTransition: PresetTransition = { active: false, start: -10, duration: 0.92, from: 0, to: 0 };

var controlsAutoHide = readBooleanPreference(CONTROLS_AUTO_HIDE_STORE_KEY, false);
var controlsHovering = false;
var controlsHideTimer = 0;
var controlsHandleDimTimer = 0;
var cursorHideTimer = 0;
var controlsRevealHoldUntil = 0;
var controlsShelfSuppressUntil = 0;
var playlistPanelPinned = readBooleanPreference(PLAYLIST_PANEL_PIN_STORE_KEY, false);
var userCapsuleAutoHide = readBooleanPreference(USER_CAPSULE_AUTO_HIDE_STORE_KEY, false);
var fxFabAutoHide = readBooleanPreference(FX_FAB_AUTO_HIDE_STORE_KEY, false);
// Switching auto-hide on hides the button under the pointer: it shows again once the pointer has left and come back.
var fxFabAutoHideRevealArmed = true;
var closeBehaviorPreference = readCloseBehaviorPreference();

var startupAutoplayPreference = readBooleanPreference(STARTUP_AUTOPLAY_STORE_KEY, false);
var startupFastSkipPreference = readBooleanPreference(STARTUP_FAST_SKIP_STORE_KEY, false);
var startupResumeModePreference = readStartupResumeModePreference();
var startupAutoplayAttempted = false;
// A raise cancels pending attempts.
var startupAutoplayJobId = 0;
var startupAutoplayRetryTimer = 0;
var startupAutoplayAttemptCount = 0;
var startupAutoplayHomeFallbackTried = false;
var startupAutoplayHomeQueuedReason = '';
var startupHomeRevealReady = false;
var startupRestoreHomePending = false;
// Seconds; used by the next load.
var pendingPlaybackResumeAt = 0;
var restoredLastPlaybackSnapshot: LastPlaybackSnapshot | null = null;
var lastPlaybackSnapshotSavedAt = 0;

var immersiveMode = false;
var immersiveState: ImmersiveState = {
  shelfMode: null,
  shelfPinnedOpen: false,
  lyrics: true,
  controlsAutoHide: true,
  bottomVisible: false,
};

// The scene leans after the pointer: where it leans now, and where to.
var pointerParallax = { x: 0, y: 0 };
var pointerTarget = { x: 0, y: 0 };

/** The main loop calls this with its step in seconds; the home screen has nothing that moves with the music. */
function updateHomeAudioVisual(dt: number) {}
