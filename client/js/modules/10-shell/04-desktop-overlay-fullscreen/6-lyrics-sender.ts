// Feeds the lyrics window, a page of its own that the desktop host floats over the desktop: the line and how far it's
// sung, its look, and the beats to move by. Between two payloads that page goes on by itself, so an unchanged one only
// repeats now and then; font files and beat maps, which are large, travel when they change.

/** What the lyrics window is told, whole each time except for the font's file and the beat map. */
interface DesktopLyricsPayload {
  enabled: boolean;
  text: string;
  /** 0..1. */
  progress: number;
  /** Seconds in which the line's progress runs from 0 to 1. */
  progressSpan: number;
  title: string;
  artist: string;
  playing: boolean;
  size: number;
  opacity: number;
  /** Height on the screen, 0..1, for the host. */
  y: number;
  /** Locked. */
  clickThrough: boolean;
  lyricGlowParticles: boolean;
  /** Moves with the beat. */
  cinema: boolean;
  /** Shows what is sung in a colour of its own. */
  highlightFollow: boolean;
  /** 0 sets no limit. */
  frameRate: number;
  fontFamily: string;
  customFont: { id: string; family: string; name: string; dataUrl?: string } | null;
  fontWeight: number;
  /** In font sizes. */
  letterSpacing: number;
  lineHeight: number;
  lyricScale: number;
  /** How soft the edge of what is sung is, in line widths. */
  feather: number;
  motion: {
    lyricGlow: boolean;
    lyricGlowBeat: boolean;
    lyricGlowStrength: number;
    highBloom: number;
    beatGlow: number;
    beatPulse: number;
    bass: number;
  };
  /** Seconds, and seconds per second. */
  playback: { time: number; duration: number; rate: number };
  colors: Record<'primary' | 'secondary' | 'highlight' | 'glow', string>;
  /** Changes with the map; "none" without one. */
  beatMapKey: string;
  beatMap?: PackedBeatMap | null;
}

/** What the lyrics window has been told last. */
var desktopOverlayPushState = {
  /** `performance.now()`. */
  lyricsAt: 0,
  lastLyricsKey: '',
  lastLyricsBeatKey: '',
  lastLyricsCustomFontId: '',
};

// ---- Sending ----

/** Opens or closes the lyrics window as the setting says. */
function applyDesktopLyricsState(force?: boolean): void {
  const host = getDesktopWindowApi();
  if (!host) return;
  normalizeDevelopmentLockedFxState();
  const payload = desktopLyricsPayload(true, true);
  if (host.setDesktopLyricsEnabled) {
    desktopOverlayPushState.lastLyricsCustomFontId = payload.customFont?.id ?? '';
    handDesktopLyricsOver(
      () => host.setDesktopLyricsEnabled!(payload.enabled, payload),
      'desktop lyrics state failed:',
    );
  } else {
    forgetSentDesktopLyricsFiles();
  }
  pushDesktopLyricsState(force);
}

/** Sends what the window is to show now. Unforced calls may come in every frame: what needn't go isn't sent. */
function pushDesktopLyricsState(force?: boolean): void {
  const host = getDesktopWindowApi();
  if (!host?.updateDesktopLyrics) return;
  const sent = desktopOverlayPushState;
  const now = performance.now();
  const sinceLast = now - sent.lyricsAt;
  if (!force && sinceLast < desktopLyricsPushIntervalMs()) return;

  const fontId = desktopLyricsCurrentCustomFontId();
  const payload = desktopLyricsPayload(!!force, !!fontId && fontId !== sent.lastLyricsCustomFontId);
  const key = desktopLyricsChangeKey(payload);
  if (!force && key === sent.lastLyricsKey && sinceLast < 900) {
    if ('beatMap' in payload) sent.lastLyricsBeatKey = ''; // after a failure: the next payload has to carry it
    return;
  }
  sent.lyricsAt = now;
  sent.lastLyricsKey = key;
  sent.lastLyricsCustomFontId = payload.customFont?.id ?? '';
  handDesktopLyricsOver(() => host.updateDesktopLyrics!(payload), 'desktop lyrics update failed:');
}

/** Keeps the lyrics window up to date. It may be called in every frame. */
function syncDesktopOverlayState(): void {
  if (fx.desktopLyrics) pushDesktopLyricsState();
}

/** Call when a beat map has come or changed. */
function notifyDesktopLyricsBeatMapReady(): void {
  try {
    if (fx.desktopLyrics) pushDesktopLyricsState(true);
  } catch {} // the map is worth more than the window
}

async function handDesktopLyricsOver(send: () => unknown, warning: string): Promise<void> {
  try {
    await send();
  } catch (error) {
    forgetSentDesktopLyricsFiles();
    console.warn(warning, error);
  }
}

// The next payload then carries them again.
function forgetSentDesktopLyricsFiles(): void {
  desktopOverlayPushState.lastLyricsCustomFontId = '';
  desktopOverlayPushState.lastLyricsBeatKey = '';
}

function desktopLyricsPushIntervalMs(): number {
  const fps = normalizeDesktopLyricsFps(fx.desktopLyricsFps);
  return fps ? clampRange(1000 / fps, 8, 42) : 8;
}

// Without the playback clock, which always moves and which the window carries on by itself.
function desktopLyricsChangeKey(payload: DesktopLyricsPayload): string {
  const { colors, motion } = payload;
  const hundredths = (value: number) => Math.round(100 * value);
  return [
    payload.enabled,
    payload.text,
    Math.round(1000 * payload.progress),
    hundredths(payload.progressSpan),
    payload.playing,
    payload.size,
    payload.opacity,
    payload.y,
    payload.clickThrough,
    payload.cinema,
    payload.highlightFollow,
    payload.frameRate,
    payload.fontFamily,
    payload.customFont?.id ?? '',
    payload.fontWeight,
    payload.letterSpacing,
    payload.lineHeight,
    payload.lyricScale,
    payload.feather,
    payload.beatMapKey,
    colors.primary,
    colors.secondary,
    colors.highlight,
    colors.glow,
    motion.lyricGlow,
    motion.lyricGlowBeat,
    hundredths(motion.lyricGlowStrength),
    hundredths(motion.highBloom),
    hundredths(motion.beatGlow),
    hundredths(motion.beatPulse),
    hundredths(motion.bass),
  ].join('|');
}

// ---- The payload ----

function desktopLyricsPayload(forceBeatMap?: boolean, includeCustomFontData?: boolean): DesktopLyricsPayload {
  const { title, artist } = currentDesktopSongMeta();
  const settings = readFxSettings(fx, [
    'desktopLyricsSize',
    'desktopLyricsOpacity',
    'desktopLyricsY',
    'desktopLyricsFps',
    'lyricLetterSpacing',
  ]);
  return {
    enabled: fx.desktopLyrics && !isDevelopmentLockedFx('desktopLyrics'),
    ...currentDesktopLyricSnapshot(),
    title,
    artist,
    playing,
    size: settings.desktopLyricsSize,
    opacity: settings.desktopLyricsOpacity,
    y: settings.desktopLyricsY,
    clickThrough: fx.desktopLyricsClickThrough !== false || isDevelopmentLockedFx('desktopLyricsClickThrough'),
    lyricGlowParticles: fx.lyricGlowParticles,
    cinema: fx.desktopLyricsCinema !== false,
    highlightFollow: fx.desktopLyricsHighlight === true,
    frameRate: settings.desktopLyricsFps,
    fontFamily: lyricFontStackForKey(fx.lyricFont),
    customFont: desktopLyricsCustomFontPayload(includeCustomFontData),
    fontWeight: lyricFontWeightValue(),
    letterSpacing: settings.lyricLetterSpacing,
    lineHeight: lyricLineHeightFactor(),
    lyricScale: clampRange(Number(fx.lyricScale) || 1, 0.35, 1.65),
    feather: lyricsHasNativeKaraoke ? 0.03 : 0.055,
    motion: desktopLyricsMotionPayload(),
    playback: desktopLyricsPlaybackPayload(),
    colors: desktopOverlayColors(),
    ...desktopLyricsBeatMapPayload(forceBeatMap),
  };
}

/** The line that is sung now, or what stands in for one. */
function currentDesktopLyricSnapshot(): Pick<DesktopLyricsPayload, 'text' | 'progress' | 'progressSpan'> {
  const time = getAdjustedLyricPlaybackTime(audio?.currentTime ?? 0);
  if (playing && lyricsLines.length) {
    const next = lyricsLines.findIndex(line => line.t > time + 0.05);
    const line = lyricsLines.at(next < 0 ? -1 : next - 1)!;
    const nextLine = lyricsLines[next];
    if (next) {
      return {
        text: normalizeStageLyricText(line.text) || normalizeStageLyricText(currentLyricFallbackText()),
        progress: getLyricLineProgress(line, nextLine, time),
        progressSpan: Math.max(0.75, lyricLineEnd(line, nextLine, time) - line.t),
      };
    }
    const intro = normalizeStageLyricText(currentLyricFallbackText());
    if (intro) {
      const duration = Math.max(0.8, nextLine.t);
      const introLine = { t: 0, duration, text: intro, charCount: intro.length, fallback: true };
      return { text: intro, progress: getLyricLineProgress(introLine, null, time), progressSpan: duration };
    }
  }
  const shown = normalizeStageLyricText(stageLyrics.currentText);
  return {
    text: shown || normalizeStageLyricText(currentDesktopSongMeta().title),
    progress: shown ? clamp01(stageLyrics.current?.userData.shownLyricProgress || 0) : 0,
    progressSpan: 4.8,
  };
}

/** What the windows outside the player say about the song. */
function currentDesktopSongMeta(): { title: string; artist: string; cover: string } {
  const song: (Song & { author?: string }) | null = controlBarSong();
  const artist = song?.artist || song?.ar || song?.author || '';
  return {
    title: String(song?.name || song?.title || 'Vorlane'),
    artist: Array.isArray(artist) ? artist.map(({ name }) => name).join(' / ') : String(artist),
    cover: songCoverSrc(song, 360) || song?.cover || '',
  };
}

function desktopLyricsMotionPayload(): DesktopLyricsPayload['motion'] {
  const level = (value: number, max: number) => (Number.isFinite(value) ? clampRange(value, 0, max) : 0);
  return {
    lyricGlow: fx.lyricGlow,
    lyricGlowBeat: fx.lyricGlowBeat,
    lyricGlowStrength: fx.lyricGlow ? level(fx.lyricGlowStrength, 0.85) : 0,
    highBloom: level(stageLyrics.highBloom, 1.45),
    beatGlow: level(stageLyrics.beatGlow, 1.7),
    beatPulse: level(beatPulse, 1.4),
    bass: level(bass, 1.2),
  };
}

function desktopLyricsPlaybackPayload(): DesktopLyricsPayload['playback'] {
  const seconds = (value?: number) => (Number.isFinite(value) ? Math.max(0, value!) : 0);
  const rate = audio?.playbackRate ?? 1;
  return {
    time: seconds(audio?.currentTime),
    duration: seconds(audio?.duration),
    rate: rate > 0 ? clampRange(rate, 0.25, 4) : 1,
  };
}

/** The colours of the lyrics, for the windows outside the player. */
function desktopOverlayColors(): DesktopLyricsPayload['colors'] {
  const { palette } = stageLyrics;
  return {
    primary: desktopOverlayColorValue(palette.primary || fx.lyricColor),
    secondary: desktopOverlayColorValue(palette.secondary || fx.visualTintColor, '#9cffdf'),
    highlight: desktopOverlayColorValue(palette.highlight || fx.lyricHighlightColor, '#fff0b8'),
    glow: desktopOverlayColorValue(
      palette.glowColor || palette.secondary || palette.primary || fx.lyricGlowColor,
      '#9cffdf',
    ),
  };
}

function desktopOverlayColorValue(value: unknown, fallback = '#d6f8ff'): string {
  const color = String(value ?? '').trim();
  return /^(rgb|hsl)a?\(/i.test(color) ? color : normalizeHexColor(color, fallback);
}

// ---- What travels only when it changes ----

/** Remembers the map as sent. */
function desktopLyricsBeatMapPayload(force?: boolean): Pick<DesktopLyricsPayload, 'beatMapKey' | 'beatMap'> {
  const { source, map } = desktopLyricsActiveBeatMap();
  const beatMapKey = map ? desktopLyricsBeatMapKey(source, map) : 'none';
  const isNew = force || beatMapKey !== desktopOverlayPushState.lastLyricsBeatKey;
  desktopOverlayPushState.lastLyricsBeatKey = beatMapKey;
  return isNew ? { beatMapKey, beatMap: packLocalBeatMap(map) } : { beatMapKey };
}

function desktopLyricsActiveBeatMap(): { source: 'dj' | 'mr'; map: BeatMap | null } {
  const isDj = djMode.active && !!currentDjBeatMap;
  return isDj ? { source: 'dj', map: currentDjBeatMap } : { source: 'mr', map: currentBeatMap };
}

function desktopLyricsBeatMapKey(source: string, map: BeatMap): string {
  const count = (...lists: (BeatEntry[] | undefined)[]) => lists.find(list => list?.length)?.length ?? 0;
  const tenths = (seconds?: number) => (Number.isFinite(seconds) ? Math.round(10 * seconds!) : 0);
  return [
    source,
    map.analyzedAt || 0,
    count(map.cameraBeats, map.beats, map.kicks),
    count(map.pulseBeats, map.kicks),
    tenths(map.duration),
    tenths(map.partialUntilSec),
    map.tempoSource || 'local',
  ].join('|');
}

function desktopLyricsCustomFontPayload(includeDataUrl?: boolean): DesktopLyricsPayload['customFont'] {
  const font = customLyricFontRecordForKey(fx.lyricFont);
  if (!font) return null;
  const { id, family, name, dataUrl } = font;
  return includeDataUrl ? { id, family, name, dataUrl } : { id, family, name };
}

function desktopLyricsCurrentCustomFontId(): string {
  return customLyricFontRecordForKey(fx.lyricFont)?.id ?? '';
}

// Goes on while the player draws nothing, so that neither the lyrics window nor the player on the desktop stays behind.
setInterval(() => {
  syncDesktopOverlayState();
  if (fx.wallpaperMode) ensureDesktopWallpaperFunctionalUi('health-watch');
}, 320);
