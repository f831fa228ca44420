// What's playing, and how the wallpaper is to look.

const WORKSHOP_COVER_SIZE = 512;

/**
 * Works without a song too: title and artist are then empty. Both colours come from the cover's
 * palette, and the fixed ones step in when it has none.
 */
function buildMediaState(): WorkshopMediaState {
  const song = sonicWorkshopCurrentSong();
  const { primary, secondary, highlight } = workshopPalette();
  return {
    title: String(song?.name || song?.title || ''),
    artist: workshopArtistText(song),
    thumbnail: songCoverSrc(song, WORKSHOP_COVER_SIZE),
    primaryColor: cssColorToHex(primary || secondary || highlight, '#6bd9ff'),
    textColor: cssColorToHex(highlight || primary, '#f8fbff'),
    isPlaying: isTrackPlaying(),
    position: finiteOr(Number(audio?.currentTime), 0),
    duration: workshopDuration(song),
  };
}

function workshopArtistText(song: Song | null): string {
  // Two entries named A and B become "A / B"; an `ar` that isn't a list is taken as it is. An
  // empty list gives empty text, so `author` gets its turn.
  const listed = Array.isArray(song?.ar) ? song.ar.map(artist => artist.name).join(' / ') : song?.ar;
  return String(song?.artist || listed || song?.author || '');
}

/** In seconds. What plays knows best, unless it's an endless stream. */
function workshopDuration(song: Song | null): number {
  // Infinity for a stream and NaN before the metadata has loaded both fail this test, and the
  // song's own figures are used.
  if (Number.isFinite(audio?.duration)) return audio!.duration;
  return longMixDurationFromSong(song) || Number(song?.durationSec) || 0;
}

/** A missing setting counts as its default, an unreadable one as the lowest value. */
function workshopSetting(
  key: Extract<keyof FxSettings, `sonicWorkshop${string}`>,
  missing: number,
  min: number,
  max: number,
  settings: Partial<FxSettings> = fx,
): number {
  // Null counts as missing, while 0 is kept as a value. The first `min` is what an unreadable
  // value becomes, the second the lower limit.
  return layoutNumber(settings[key] ?? missing, min, min, max);
}

/**
 * The defaults are spread first so that the derived values replace them. `settings` is handed to
 * each `workshopSetting` call, which would otherwise read `fx`.
 */
function deriveProperties(settings: Partial<FxSettings>): WorkshopProperties {
  const { audioIntensity, responseRange, peakColorIntensity } = WORKSHOP_DEFAULT_PROPERTIES;
  const theme = cloneWorkshopTheme(workshopCustomThemeForRegions(workshopRegionsFromFx(settings)));
  return {
    ...WORKSHOP_DEFAULT_PROPERTIES,
    audioIntensity: workshopSetting('sonicWorkshopAudioIntensity', audioIntensity, 0.3, 2.5, settings),
    responseRange: workshopSetting('sonicWorkshopResponseRange', responseRange, 0.3, 2, settings),
    peakColorIntensity: workshopSetting('sonicWorkshopPeakIntensity', peakColorIntensity, 0, 1.4, settings),
    theme: theme.id,
    vorlaneCustomTheme: theme,
    schemecolor: hexToSchemeColor(theme.__primaryColor),
  };
}
