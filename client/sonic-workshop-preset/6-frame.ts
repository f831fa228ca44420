// The wallpaper's frame, in a layer behind the scene, and what's sent there.

const MOUNT_ID = 'sonic-workshop-layer';
const BRIDGE_SRC = 'workshop/vorlane-bridge.html';
const AUDIO_PUSH_INTERVAL_MS = 33;
const MEDIA_PUSH_INTERVAL_MS = 250;
const PROPERTIES_PUSH_INTERVAL_MS = 1000;
/** The wallpaper has all but faded by then, if frames come in time. */
const WORKSHOP_FADE_MS = 800;

/** What the frame's page offers for each message: quicker than posting it. */
const WORKSHOP_ENTRY_POINTS = {
  'vorlane-sonic-workshop-audio': '__vorlaneApplyAudio',
  'vorlane-sonic-workshop-media': '__vorlaneApplyMedia',
  'vorlane-sonic-workshop-properties': '__vorlaneApplyProperties',
} as const;

const WORKSHOP_SETTINGS = Object.keys(fxDefaults).filter(key =>
  key.startsWith('sonicWorkshop'),
) as (keyof FxSettings)[];

var sonicWorkshop = {
  /** Both are there while the wallpaper shows or fades. */
  layer: null as HTMLElement | null,
  iframe: null as HTMLIFrameElement | null,
  /** Runs while another preset has been chosen and the wallpaper still fades. */
  endTimer: 0,
  /** Of the layer; the style has it in thousandths. */
  opacity: 0,
  styledOpacity: 0,
  /** When each kind was last sent, in ms of the page's clock. */
  lastAudioAt: 0,
  lastMediaAt: 0,
  lastPropertiesAt: 0,
  /** What was last sent, as text. */
  lastMediaKey: '',
  lastPropertiesKey: '',
  /** What it was made from: only what has changed is put together in between. */
  mediaSources: [] as unknown[],
  propertySources: [] as unknown[],
};

// ---- Layer ----

function ensureWorkshopLayer(): void {
  if (sonicWorkshop.layer && sonicWorkshop.iframe) return;
  const layer = document.getElementById(MOUNT_ID) ?? insertWorkshopLayer();
  layer.style.opacity = '0';
  sonicWorkshop.styledOpacity = 0;
  let iframe = layer.querySelector('iframe');
  if (!iframe) {
    iframe = document.createElement('iframe');
    iframe.title = 'Sonic Workshop Visual';
    iframe.allow = 'autoplay';
    iframe.draggable = false;
    iframe.src = BRIDGE_SRC;
    layer.append(iframe);
  }
  for (const element of [layer, iframe]) {
    element.setAttribute('aria-hidden', 'true');
    element.tabIndex = -1;
    element.inert = true;
    element.style.pointerEvents = 'none';
  }
  // A page that didn't come leaves the layer black, instead of the browser's own page about it.
  iframe.onload = () => {
    iframe.hidden = !workshopEntryPoint('vorlane-sonic-workshop-audio');
    pushWorkshopState();
  };
  sonicWorkshop.layer = layer;
  sonicWorkshop.iframe = iframe;
}

function insertWorkshopLayer(): HTMLElement {
  const layer = document.createElement('div');
  layer.id = MOUNT_ID;
  const canvas = document.getElementById('canvas-container');
  if (canvas) canvas.before(layer);
  else document.body.prepend(layer);
  return layer;
}

function fadeWorkshopLayer(target: 0 | 1, dt: number): void {
  const rate = target > sonicWorkshop.opacity ? 7.5 : 5;
  sonicWorkshop.opacity += (target - sonicWorkshop.opacity) * (1 - Math.exp(-rate * dt));
  const styled = Math.round(1000 * sonicWorkshop.opacity);
  if (!sonicWorkshop.layer || styled === sonicWorkshop.styledOpacity) return;
  sonicWorkshop.styledOpacity = styled;
  sonicWorkshop.layer.style.opacity = (styled / 1000).toFixed(3);
}

/** The class hides the other backgrounds. */
function showWorkshopClass(shown: boolean): void {
  document.body?.classList.toggle('sonic-workshop-active', shown);
}

/** From here on, the wallpaper only fades: it isn't drawn any more, and it goes soon, however slowly frames come. */
function leaveWorkshop(): void {
  tellWorkshopPage('freeze');
  clearTimeout(sonicWorkshop.endTimer);
  sonicWorkshop.endTimer = setTimeout(() => {
    if (!VorlaneSonicWorkshop.isActive(fx)) VorlaneSonicWorkshop.clear();
  }, WORKSHOP_FADE_MS);
}

function returnToWorkshop(): void {
  clearTimeout(sonicWorkshop.endTimer);
  tellWorkshopPage('resume');
}

/** As browsers tell pages that nobody sees for a while. */
function tellWorkshopPage(event: 'freeze' | 'resume'): void {
  try {
    sonicWorkshop.iframe?.contentDocument?.dispatchEvent(new Event(event));
  } catch {} // a page that didn't come has nothing to stop
}

/** Ends the wallpaper, too. */
function removeWorkshopLayer(): void {
  clearTimeout(sonicWorkshop.endTimer);
  sonicWorkshop.layer?.remove();
  sonicWorkshop.layer = sonicWorkshop.iframe = null;
  sonicWorkshop.lastMediaKey = sonicWorkshop.lastPropertiesKey = '';
}

// ---- Messages ----

/** What the frame's page offers for a message; null while it hasn't loaded, or couldn't. */
function workshopEntryPoint(type: keyof WorkshopPayloads): ((payload: unknown) => void) | null {
  try {
    const page: any = sonicWorkshop.iframe?.contentWindow;
    const apply = page?.[WORKSHOP_ENTRY_POINTS[type]];
    return typeof apply === 'function' ? apply : null;
  } catch {
    return null; // the browser's own page about a failure may not be looked into
  }
}

/** Calls the frame's page, or posts the message where that fails. Nobody hears it before the page has loaded. */
function postToWorkshop<Type extends keyof WorkshopPayloads>(type: Type, payload: WorkshopPayloads[Type]): void {
  const [value] = Object.values(payload);
  try {
    const apply = workshopEntryPoint(type);
    if (apply) {
      apply(value);
      return;
    }
  } catch {}
  try {
    sonicWorkshop.iframe?.contentWindow?.postMessage({ type, ...payload }, location.origin);
  } catch {}
}

function pushWorkshopProperties(force = false): void {
  if (!sonicWorkshop.iframe) return;
  const now = performance.now();
  const isDue = force || now - sonicWorkshop.lastPropertiesAt >= PROPERTIES_PUSH_INTERVAL_MS;
  if (!workshopPropertiesChanged() && !isDue && sonicWorkshop.lastPropertiesKey) return;
  const properties = deriveProperties(fx);
  const key = JSON.stringify(properties);
  if (key === sonicWorkshop.lastPropertiesKey && !isDue) return;
  sonicWorkshop.lastPropertiesKey = key;
  sonicWorkshop.lastPropertiesAt = now;
  postToWorkshop('vorlane-sonic-workshop-properties', { properties });
}

function workshopPropertiesChanged(): boolean {
  const { propertySources } = sonicWorkshop;
  let changed = noteValue(propertySources, 0, stageLyrics.coverPalette || stageLyrics.palette);
  for (let i = 0; i < WORKSHOP_SETTINGS.length; i++) {
    changed = noteValue(propertySources, i + 1, fx[WORKSHOP_SETTINGS[i]]) || changed;
  }
  return changed;
}

function pushMedia(force = false): void {
  if (!sonicWorkshop.iframe) return;
  const now = performance.now();
  const isDue = force || now - sonicWorkshop.lastMediaAt >= MEDIA_PUSH_INTERVAL_MS;
  if (!workshopMediaChanged() && !isDue && sonicWorkshop.lastMediaKey) return;
  const media = buildMediaState();
  const { title, artist, thumbnail, primaryColor, textColor, isPlaying, position, duration } = media;
  const colors = `${primaryColor}|${textColor}`;
  const time = `${Math.round(duration)}|${Math.floor(2 * position) / 2}`;
  const key = `${title}|${artist}|${thumbnail}|${colors}|${Number(isPlaying)}|${time}`;
  if (key === sonicWorkshop.lastMediaKey && !isDue) return;
  sonicWorkshop.lastMediaKey = key;
  sonicWorkshop.lastMediaAt = now;
  postToWorkshop('vorlane-sonic-workshop-media', { media });
}

function workshopMediaChanged(): boolean {
  const { mediaSources } = sonicWorkshop;
  const song = sonicWorkshopCurrentSong();
  const changed = noteValue(mediaSources, 0, song);
  const renamed = noteValue(mediaSources, 1, song?.name);
  const measured = noteValue(mediaSources, 2, workshopDuration(song));
  const paused = noteValue(mediaSources, 3, isTrackPlaying());
  const recoloured = noteValue(mediaSources, 4, stageLyrics.coverPalette || stageLyrics.palette);
  const moved = noteValue(mediaSources, 5, Math.floor(2 * (audio?.currentTime || 0)));
  return changed || renamed || measured || paused || recoloured || moved;
}

function pushAudio(force: boolean, bands?: WorkshopBands): void {
  if (!sonicWorkshop.iframe) return;
  const now = performance.now();
  if (!force && now - sonicWorkshop.lastAudioAt < AUDIO_PUSH_INTERVAL_MS) return;
  sonicWorkshop.lastAudioAt = now;
  postToWorkshop('vorlane-sonic-workshop-audio', { samples: buildAudioSamples(bands) });
}

/** Everything at once, whenever it was last sent. */
function pushWorkshopState(bands?: WorkshopBands): void {
  pushWorkshopProperties(true);
  pushMedia(true);
  pushAudio(true, bands);
}

window.addEventListener('message', ({ source, origin, data }) => {
  const page = sonicWorkshop.iframe?.contentWindow;
  if (!page || source !== page || origin !== location.origin) return;
  if (data?.type === WORKSHOP_READY_MESSAGE) pushWorkshopState();
});
