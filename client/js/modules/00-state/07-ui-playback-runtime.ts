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

/** The user's keys by action: `local` ones work in the player, `global` ones everywhere on the desktop. */
var hotkeySettings: HotkeySettings = readHotkeySettings();
/** Set while the settings wait for a new shortcut. */
var hotkeyCaptureState: { action: string; scope: 'local' | 'global' } | null = null;
/** The desktop host's last answer by action. */
var hotkeyGlobalStatus: Record<string, GlobalHotkeyResult> = {};

/** The change from one preset to another, on the visual clock. */
var presetTransition: PresetTransition = { active: false, start: -10, duration: 0.92, from: 0, to: 0 };

/** The bottom bar hides by itself. */
var controlsAutoHide = readBooleanPreference(CONTROLS_AUTO_HIDE_STORE_KEY, false);
/** The pointer is over the bottom bar. */
var controlsHovering = false;
/** The bar hides when it ends. */
var controlsHideTimer = 0;
/** The lit handle below the bar goes dim when it ends. */
var controlsHandleDimTimer = 0;
/** The pointer disappears when it ends. */
var cursorHideTimer = 0;
/** The bar stays until then, ms on the page's clock. */
var controlsRevealHoldUntil = 0;
/** The shelf keeps the bar away until then, ms on the page's clock. */
var controlsShelfSuppressUntil = 0;
/** The playlist panel stays open without the pointer. */
var playlistPanelPinned = readBooleanPreference(PLAYLIST_PANEL_PIN_STORE_KEY, false);
/** The account capsule hides until the pointer comes near. */
var userCapsuleAutoHide = readBooleanPreference(USER_CAPSULE_AUTO_HIDE_STORE_KEY, false);
/** The console's button hides until the pointer comes near. */
var fxFabAutoHide = readBooleanPreference(FX_FAB_AUTO_HIDE_STORE_KEY, false);
/**
 * Switching auto-hide on hides the button under the pointer: it shows again once the pointer has left and come back.
 */
var fxFabAutoHideRevealArmed = true;
/** What the window's close button does. */
var closeBehaviorPreference = readCloseBehaviorPreference();

/** Playback goes on by itself at the next start. */
var startupAutoplayPreference = readBooleanPreference(STARTUP_AUTOPLAY_STORE_KEY, false);
/** The next start goes without the splash. */
var startupFastSkipPreference = readBooleanPreference(STARTUP_FAST_SKIP_STORE_KEY, false);
/** Whether a restored track goes on where it was or begins anew. */
var startupResumeModePreference = readStartupResumeModePreference();
/** This start's playback has been tried: it isn't tried again. */
var startupAutoplayAttempted = false;
/** Raised to cancel pending attempts. */
var startupAutoplayJobId = 0;
/** The next attempt. */
var startupAutoplayRetryTimer = 0;
/** Browsers refuse sound before the first press, so attempts are counted. */
var startupAutoplayAttemptCount = 0;
/** With nothing left of the last queue, the home screen's songs were tried. */
var startupAutoplayHomeFallbackTried = false;
/** Why playback waits for the home screen; empty when nothing does. */
var startupAutoplayHomeQueuedReason: StartupAutoplayReason | '' = '';
/** The splash is over. */
var startupHomeRevealReady = false;
/** A track is restored and paused: the home screen shows until it plays. */
var startupRestoreHomePending = false;
/** Seconds: where the next track that loads begins. */
var pendingPlaybackResumeAt = 0;
/** Where the last session ended, as long as nothing else has played. */
var restoredLastPlaybackSnapshot: LastPlaybackSnapshot | null = null;
/** Playback saves its place now and then, not at every tick. */
var lastPlaybackSnapshotSavedAt = 0;

/** Only the scene is to be seen. */
var immersiveMode = false;
var immersiveState: ImmersiveState = {
  shelfMode: null,
  shelfPinnedOpen: false,
  lyrics: true,
  controlsAutoHide: true,
  bottomVisible: false,
};

/** The scene leans after the pointer: x and y from -1 to 1, eased. */
var pointerParallax = { x: 0, y: 0 };
/** Where `pointerParallax` is going. */
var pointerTarget = { x: 0, y: 0 };
