// Stands between the player and the wallpaper in its frame. The wallpaper finds here what a wallpaper host offers its
// pages, and the player feeds it. This is a plain script that runs before the wallpaper: its functions and `var`s are
// the members of the window that both sides call. It keeps the last of everything, for whoever asks later.

const THEME_TRANSITION_MS = 1280;
const THEME_TRANSITION_STEP_MS = 33;
const PROPERTY_RETRY_MS = 120;
const AUDIO_SAMPLES = 512;

/** Properties as the wallpaper takes them. */
type BoxedProperties = Record<string, { value: unknown }>;
type Listener<Event> = (event: Event) => void;

/** The wallpaper installs it. */
declare var wallpaperPropertyListener: { applyUserProperties?(properties: BoxedProperties): void } | undefined;

var wallpaperMediaIntegration = { PLAYBACK_PLAYING: 0, PLAYBACK_PAUSED: 1 };

/** What's playing. The wallpaper adds to the callbacks and removes from them itself. */
var __mediaState: WorkshopMediaState & { _callbacks: Listener<WorkshopMediaState>[] } = {
  ...WORKSHOP_NO_SONG,
  _callbacks: [],
};

/** What the wallpaper is given next, always as a whole. */
const defaultProperties: WorkshopProperties = { ...WORKSHOP_DEFAULT_PROPERTIES };
/** The wallpaper has taken properties. */
let propertyReady = false;
let lastAudio: WorkshopAudioFrame = Array(AUDIO_SAMPLES).fill(0);
const audioListeners: Listener<WorkshopAudioFrame>[] = [];
let displayedTheme: WorkshopCustomTheme | null = null;
let themeTimer = 0;

// A listener that fails keeps nothing from the others.
function tell<Event>(listeners: Listener<Event>[], event: Event): void {
  for (const listener of [...listeners]) {
    try {
      listener(event);
    } catch {}
  }
}

// ---- Sound ----

function wallpaperRegisterAudioListener(listener: Listener<WorkshopAudioFrame>): void {
  if (typeof listener !== 'function') return;
  audioListeners.push(listener);
  tell([listener], lastAudio);
}

/** Without samples the last frame is heard again. */
function __vorlaneApplyAudio(samples?: ArrayLike<number> | null): void {
  const heard = samples?.length ? samples : lastAudio;
  lastAudio = Array.from({ length: AUDIO_SAMPLES }, (_, i) =>
    clamp01(Number(heard[Math.floor((i * heard.length) / AUDIO_SAMPLES)]) || 0),
  );
  tell(audioListeners, lastAudio);
}

// ---- What's playing ----

// Each kind of listener hears its own part of it.
const mediaStreams = {
  properties: mediaStream(({ title, artist }) => ({ title: title || '', artist: artist || '' })),
  thumbnail: mediaStream(({ thumbnail, primaryColor, textColor }) => ({
    thumbnail: thumbnail || '',
    primaryColor: primaryColor || '',
    textColor: textColor || '',
  })),
  playback: mediaStream(({ isPlaying }) => ({
    state: isPlaying ? wallpaperMediaIntegration.PLAYBACK_PLAYING : wallpaperMediaIntegration.PLAYBACK_PAUSED,
  })),
  timeline: mediaStream(({ position, duration }) => ({
    position: Number(position) || 0,
    duration: Number(duration) || 0,
  })),
};

function mediaStream<Event>(read: (media: WorkshopMediaState) => Event) {
  const listeners: Listener<Event>[] = [];
  return {
    register(listener: Listener<Event>) {
      if (typeof listener !== 'function') return;
      listeners.push(listener);
      listener(read(__mediaState));
    },
    notify: () => tell(listeners, read(__mediaState)),
  };
}

var wallpaperRegisterMediaPropertiesListener = mediaStreams.properties.register;
var wallpaperRegisterMediaThumbnailListener = mediaStreams.thumbnail.register;
var wallpaperRegisterMediaPlaybackListener = mediaStreams.playback.register;
var wallpaperRegisterMediaTimelineListener = mediaStreams.timeline.register;

function __notifyMediaChange(): void {
  for (const stream of Object.values(mediaStreams)) stream.notify();
  tell(__mediaState._callbacks, __mediaState);
}

function __vorlaneApplyMedia(media?: Partial<WorkshopMediaState> | null): void {
  for (const key of ['title', 'artist', 'thumbnail', 'primaryColor', 'textColor'] as const) {
    __mediaState[key] = media?.[key] || '';
  }
  __mediaState.isPlaying = !!media?.isPlaying;
  __mediaState.position = Number(media?.position) || 0;
  __mediaState.duration = Number(media?.duration) || 0;
  __notifyMediaChange();
}

// ---- Properties ----

/** Returns whether the wallpaper was there to take them. */
function applyDefaultProperties(): boolean {
  const listener = window.wallpaperPropertyListener;
  if (typeof listener?.applyUserProperties !== 'function') return false;
  const boxed: BoxedProperties = {};
  for (const [key, value] of Object.entries(defaultProperties)) boxed[key] = { value };
  listener.applyUserProperties(boxed);
  return true;
}

function wallpaperReady(): void {
  propertyReady = true;
  applyDefaultProperties();
  __notifyMediaChange();
  try {
    parent.postMessage({ type: WORKSHOP_READY_MESSAGE }, location.origin);
  } catch {} // opened from a file, the page has no origin that can be named
}

/** Takes over the properties that are given, and fades to their theme. */
function __vorlaneApplyProperties(properties?: Partial<WorkshopProperties> | null): void {
  const { vorlaneCustomTheme, ...others } = properties ?? {};
  const hasTheme = !!properties && 'vorlaneCustomTheme' in properties;
  if (hasTheme) delete others.schemecolor; // it follows the theme
  for (const [key, value] of Object.entries(others)) {
    if (Object.hasOwn(defaultProperties, key)) Object.assign(defaultProperties, { [key]: value });
  }
  if (hasTheme) applyThemeTransition(vorlaneCustomTheme);
  else if (propertyReady) applyDefaultProperties();
}

const propertyRetry = setInterval(() => {
  propertyReady ||= applyDefaultProperties();
  if (propertyReady) clearInterval(propertyRetry);
}, PROPERTY_RETRY_MS);

// ---- Themes ----

function showTheme(theme: WorkshopCustomTheme | null): void {
  displayedTheme = defaultProperties.vorlaneCustomTheme = theme;
  if (theme) defaultProperties.schemecolor = hexToSchemeColor(theme.__primaryColor);
  if (propertyReady) applyDefaultProperties();
}

/** The first theme shows at once. */
function applyThemeTransition(theme?: Partial<WorkshopCustomTheme> | null): void {
  clearInterval(themeTimer);
  const source = displayedTheme;
  const target = theme ? cloneWorkshopTheme(theme) : null;
  if (!source || !target || vorlaneThemeSignature(source) === vorlaneThemeSignature(target)) {
    showTheme(target);
    return;
  }
  const start = performance.now();
  const step = () => {
    const progress = clamp01((performance.now() - start) / THEME_TRANSITION_MS);
    if (progress === 1) clearInterval(themeTimer);
    showTheme(progress === 1 ? target : mixVorlaneTheme(source, target, 0.5 - 0.5 * Math.cos(Math.PI * progress)));
  };
  themeTimer = setInterval(step, THEME_TRANSITION_STEP_MS);
  step();
}

/** Equal for themes that look the same. */
function vorlaneThemeSignature(theme: WorkshopCustomTheme): string {
  const colors = WORKSHOP_THEME_COLOR_KEYS.map(key => theme[key]);
  return [...colors, theme.__primaryColor, theme.uGlowIntensity].join();
}

function mixVorlaneTheme(from: WorkshopCustomTheme, to: WorkshopCustomTheme, share: number): WorkshopCustomTheme {
  const glow = from.uGlowIntensity + (to.uGlowIntensity - from.uGlowIntensity) * share;
  const mixed = { ...to, uGlowIntensity: Number(glow.toFixed(3)) };
  for (const key of ['__primaryColor', ...WORKSHOP_THEME_COLOR_KEYS] as const) {
    mixed[key] = mixHex(from[key], to[key], share);
  }
  return mixed;
}

// ---- The player ----

// Posted where it can't call the members above itself.
window.addEventListener('message', ({ source, origin, data }) => {
  if (source !== parent || origin !== location.origin) return;
  if (data?.type === 'vorlane-sonic-workshop-audio') __vorlaneApplyAudio(data.samples);
  else if (data?.type === 'vorlane-sonic-workshop-media') __vorlaneApplyMedia(data.media);
  else if (data?.type === 'vorlane-sonic-workshop-properties') __vorlaneApplyProperties(data.properties);
});
