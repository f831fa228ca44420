// Names by which others find what the player has under another name, or no longer needs: desktop hosts, the bridge of
// wallpaper pages, tools that watch the player, and older saved pages with the calls in their `onclick` texts. Nothing
// inside the player uses them. What they do has its home elsewhere, so a function here is a line or two.

// ---- Services ----

interface PlatformMeta {
  key: ServiceKey;
  short: string;
  label: string;
  app: string;
  dot: string; // key of the service's colour mark in the style sheets
}

function platformMeta(provider?: ServiceKey): PlatformMeta {
  const key = normalizeAccountProviderKey(provider);
  const { tag, name } = SERVICE_NAMES[key];
  return { key, short: tag, label: name, app: key === 'spotify' ? name : `${name} App`, dot: key };
}

function playlistProviderLabel(provider?: ServiceKey): string {
  return platformMeta(provider).short;
}

function playlistProviderName(provider?: ServiceKey): string {
  return platformMeta(provider).label;
}

function providerCookieExportLabel(provider?: ServiceKey): string {
  return platformMeta(provider).label;
}

function controlSourceProviderTitle(provider: string): string {
  return isServiceKey(provider) ? SERVICE_NAMES[provider].menu : provider;
}

function searchProviderStatus(provider: ServiceKey): ProviderLoginStatus {
  return platformStatus(provider);
}

function playbackLoginProvider(song?: Song | null): ServiceKey {
  return songProviderKey(song);
}

function normalizePlaybackProvider(provider: unknown): ServiceKey {
  return normalizeAccountProviderKey(provider);
}

function normalizePlaylistProvider(provider: unknown): ServiceKey {
  return normalizeAccountProviderKey(provider);
}

function normalizeLoginProviderKey(provider: unknown): ServiceKey {
  return normalizeAccountProviderKey(provider);
}

// ---- State that no longer changes ----

const QUEUE_PANEL_BATCH_SIZE = PLAYLIST_LAZY_BATCH_SIZE;
const PLAYLIST_PANEL_BATCH_SIZE = PLAYLIST_LAZY_BATCH_SIZE;

var dualAccountMode = false;
var queueRenderSeq = 0;
var playlistRenderSeq = 0;
var queuePanelRenderLimit = QUEUE_PANEL_BATCH_SIZE;
var queuePanelRenderKey = '';
/** Like `alphaTween`, for the floating layer, which has nothing to fade. */
var floatAlphaTween: null = null;
