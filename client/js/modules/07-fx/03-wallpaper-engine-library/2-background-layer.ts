// The layer behind the scene in which the chosen project shows, in place of the user's own background.

/** How long the outgoing picture stays while the layer fades out; its fade takes 420 ms. */
const WALLPAPER_ENGINE_SWITCH_FADE_MS = 440;

/** Raised by whatever starts or ends an attempt to show a project; older work finds another number and stops. */
var wallpaperEngineLayerToken = 0;
/** Waits for the outgoing picture before the next one loads. */
var wallpaperEngineSwitchTimer = 0;
/** The user's text for the last failure; empty when there's none. */
var wallpaperEngineRuntimeError = '';

/** What the layer shows once it's ready; "dwm": nothing, since the host draws the scene behind the window. */
type WallpaperEngineShown = 'image' | 'video' | 'dwm';
