// Names by which others find what the player has under another name, or no longer needs: desktop hosts, the bridge of
// wallpaper pages, tools that watch the player, and older saved pages with the calls in their `onclick` texts. Nothing
// inside the player uses them. What they do mostly has its home elsewhere, so that a function here is a line or two.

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

// ---- The scene's frames, its cursor and the shelf ----

function mainLoopInteractionActive(): boolean {
  return isRenderInteractionActive();
}

function targetMainStageLyricsFps(): number {
  return targetMainLyricsParticleFps();
}

function revealCursorForActivity(): void {
  syncCursorAutoHideMode();
}

function shelfWheelZoneWidth(): number {
  return shelfHotZoneWidth();
}

function canUseSideShelfWithoutPinnedOpen(): boolean {
  return shelfAlwaysVisible();
}

// ---- What the spectrum monitor hears ----

/** Empty and 0 where nothing has played yet. */
function getSonicAudioMonitorSnapshot() {
  const { frame, panelOpen, raw, meta, autoTrack, lastOnsetAt } = sonicAudioMonitorState;
  return {
    frame: { ...frame } as Partial<SonicAudioFrame>,
    panelOpen,
    rawLength: raw.length,
    baseBins: SONIC_AUDIO_BASE_BINS,
    sampleRate: meta?.sampleRate ?? 0,
    fftSize: meta?.fftSize ?? 0,
    autoBandStart: autoTrack.start,
    autoBandEnd: autoTrack.end,
    lastOnsetAt,
  };
}

// ---- Lyrics ----

function normalizeSavedLyricDisplayMode(mode: unknown): LyricDisplayMode {
  return normalizeLyricDisplayMode(mode);
}

function normalizeSavedLyricTranslationMode(mode: unknown): LyricTranslationMode {
  return normalizeLyricTranslationMode(mode);
}

function normalizeSavedLyricMotionStyle(style: unknown): LyricMotionStyle {
  return normalizeLyricMotionStyle(style);
}

function lyricBeatGlowThreeColor(pal?: Partial<LyricPalette> | null, fallback = '#fff0b8', minLum = 0.5): THREE.Color {
  return lyricStageGlowThreeColor(pal, fallback, minLum);
}

function beginLyricMaskLayoutMetricsBuild(
  input?: string | StageLyricPayloadDraft | null,
  layoutOverride?: LyricLayoutOverride | null,
): LyricMaskLayoutBuild {
  return beginLyricMaskLayoutBuild(input, layoutOverride);
}

function stepLyricMaskLayoutMetricsBuild(state?: LyricMaskLayoutBuild | null, maxEntries?: number): boolean {
  return stepLyricMaskLayoutBuild(state, maxEntries);
}

function finishLyricMaskLayoutBuild(state?: LyricMaskLayoutBuild | null): LyricMaskLayout | null {
  return state?.result ?? null;
}

/** Notes the layout's own measures in the record and shrinks a raster that is wider than its budget. */
function compactLyricLineMaskTexture<T extends LyricMaskMetrics | null | undefined>(mask: T): T {
  const texture = mask?.texture;
  const source = texture?.image as HTMLCanvasElement | undefined;
  if (!mask || !texture || !source) return mask;
  noteLogicalLyricMetrics(mask, source.width || mask.width || 1, source.height || mask.height || 1);

  const scale = lyricRowRasterScale(source.width || mask.width || 1);
  if (scale === 1) return mask;
  const ctx = makeLyricCanvas(Math.round(source.width * scale), Math.round(source.height * scale));
  ctx.imageSmoothingQuality = 'high';
  ctx.drawImage(source, 0, 0, ctx.canvas.width, ctx.canvas.height);

  texture.userData.__vorlaneDisposed = true;
  texture.dispose();
  source.width = source.height = 1;
  mask.texture = makeLyricCanvasTexture(ctx.canvas);
  shrinkLyricMaskMetrics(mask, ctx.canvas, scale);
  return mask;
}

function lyricQualityInputPending(): boolean {
  return stageLyricShouldYieldToPendingInput();
}

function stageLyricProgressPreviewActive(): boolean {
  return isProgressDragPreviewActive();
}

// A track on the stage grows in place: no prepared one replaces it, and none that leaves waits for its successor.

function upgradeCurrentStageLyricFromPreparedTrack(): boolean {
  return false;
}

function stageLyricShouldHoldOutgoingForReveal(): boolean {
  return false;
}

function releaseStageLyricRevealHoldsForSuccessor(): void {}

// ---- Songs ----

function currentLyricSong(): Song | null {
  return currentCoverSong();
}

function lyricTimingCurrentSong(): Song | null {
  return currentCoverSong();
}

function homeDashboardCurrentSong(): Song | null {
  return currentCoverSong();
}

function homeDashboardSongKey(song?: Song | null): string {
  return queueItemKey(song);
}

function sourceFallbackSongKey(song?: Song | null): string {
  return queueItemKey(song);
}

function songCustomLyricKey(song?: Song | null): string {
  return songCustomCoverKey(song);
}

function tamskethSongKey(song?: Song | null): string {
  return beatMapSongKey(song);
}

function sourceSwitchArtistParts(song?: Song | null): string[] {
  return artistNameParts(song);
}

function homeDashboardDayKey(time: number): string {
  return listenDayKey(time);
}

// ---- Playback ----

function getPlaybackQualityForSong(song?: Song | null): string {
  return getProviderPlaybackQuality(songProviderKey(song));
}

function playbackRestrictionMessage(song: Song | null | undefined, data?: SongUrlReply | null): string {
  const { title, body } = playbackRestrictionNotice(song, data);
  return body || title;
}

function closeSourceFallbackNotice(): void {
  shownNoticeCards().forEach(removeNoticeCard);
}

/** Whether a stream has changed the QQ account's record. It never does: that one song played shows no membership. */
function applyQQPlaybackStatusEvidence(): boolean {
  return false;
}

function progressSeekMediaStillCurrent(media: HTMLMediaElement | null, mediaSrc: string): boolean {
  return isSameAudioPlaybackTarget(media, mediaSrc);
}

// ---- Screens and scene ----

function renderPlaylistPanelDetailState(): void {
  renderUserPlaylistsList();
}

function isSearchPeekRevealPending(): boolean {
  return searchPeekRevealPending;
}

function organizeFxPanel(): void {
  organizeFxConsoleWorkspace();
}

function sonicMixHex(a: unknown, b: unknown, t: number): string {
  return mixHex(a, b, t);
}

function sonicPaletteHex(value?: string | null, fallback?: string, minLum?: number): string {
  return lyricPaletteColorToHex(value, fallback, minLum);
}

function generateSearchBoxGlassDisplacementMap(width: number, height: number, radius: number): string {
  return generateControlGlassDisplacementMap(width, height, radius);
}

function generateSearchPillGlassDisplacementMap(width: number, height: number, radius: number): string {
  return generateControlGlassDisplacementMap(width, height, radius);
}

// ---- The phone's and the desktop's shells ----

function normalizeDesktopLyricText(text?: string | null): string {
  return normalizeStageLyricText(text);
}

function detectVorlaneAndroidShell(): boolean {
  return isVorlaneAndroidClient();
}

function storeWallpaperEnginePreparedCaptureStream(sessionId: string, stream: MediaStream): void {
  storePreparedWallpaperStream(wallpaperEnginePreparedCaptureStreams, sessionId, stream);
}

function storeWallpaperEnginePreparedGlassCaptureStream(sessionId: string, stream: MediaStream): void {
  storePreparedWallpaperStream(wallpaperEnginePreparedGlassCaptureStreams, sessionId, stream);
}

// ---- State that no longer changes ----

const QUEUE_PANEL_BATCH_SIZE = PLAYLIST_LAZY_BATCH_SIZE;
const PLAYLIST_PANEL_BATCH_SIZE = PLAYLIST_LAZY_BATCH_SIZE;

var dualAccountMode = false;
var queueRenderSeq = 0;
var playlistRenderSeq = 0;
var queuePanelRenderLimit = QUEUE_PANEL_BATCH_SIZE;
var queuePanelRenderKey = '';
// Of the floating layer, which was given up.
var floatGroup: null = null;
var floatAlphaTween: null = null;
