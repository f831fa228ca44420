// The current track's lyrics, and what the user has added to songs: covers, lyrics, fonts, beat maps, likes.

/** The current track's lines in order of time: the fetched ones or the user's own, see `lyricSourceMode`. */
var lyricsLines: LyricLine[] = [];
/** Lines of the translation, with the times of the lines that they translate. */
var lyricsTranslationLines: LyricLine[] = [];
/** The service has timed single words; otherwise the stage spreads them over the line. */
var lyricsHasNativeKaraoke = false;
/** Where the times come from, as the fetch names it; "fallback" are lines that the player made up. */
var lyricsTimingSource = 'none';
/** Where the translation comes from; "none" without one. */
var lyricsTranslationSource = 'none';
/** Which lyrics are in `lyricsLines`. */
var lyricSourceMode: 'original' | 'custom' = 'original';
/** The fetched lyrics, kept while custom ones show. */
var originalLyricsState: LyricState = {
  lines: [],
  hasNativeKaraoke: false,
  timingSource: 'none',
  translationLines: [],
  translationSource: 'none',
};
/** As `fx.particleLyrics`, for the bar's button. */
var lyricsVisible = false;

/** The user's covers as data addresses, by `songCustomCoverKey`. */
var customCoverMap: Record<string, string> = readCustomCoverMap();
/** The user's lyrics, by `songCustomCoverKey`. */
var customLyricMap: Record<string, CustomLyricEntry> = readCustomLyricMap();
/** For songs that have both, which lyrics the user wants to see; by `songCustomCoverKey`. */
var customLyricPrefs: Record<string, 'custom' | 'original'> = readCustomLyricPrefs();

/** Newest first. */
var customLyricFonts: CustomLyricFontRecord[] = readCustomLyricFonts();
registerSavedCustomLyricFonts();

interface LocalBeatAnalysis {
  song: Song | null;
  audioUrl: string;
  mode: LocalBeatMode;
  active: boolean;
  token: number;
}

/** Local files' beat maps by local key: "mr" is the map for music, "dj" the one for long mixes. */
var localBeatMapCache: Record<string, LocalBeatCacheEntry> = readLocalBeatMapCache();
/** Which of the two the user wants for a file. */
var localBeatMapPrefs: Record<string, LocalBeatMode> = readLocalBeatPrefs();
/** The analysis of a local file's beats that runs. A raised token ends it. */
var localBeatAnalysis: LocalBeatAnalysis = { song: null, audioUrl: '', mode: 'mr', active: false, token: 0 };

/** By song key, as far as the services have told. */
var likedSongMap: Record<string, boolean> = {};
/** Songs whose like is being changed: another press waits. */
var likeBusyMap: Record<string, boolean> = {};
/** Raised by each question which songs are liked: answers to much older ones are dropped. */
var likeStatusToken = 0;
/** The song for which the user picks a playlist. */
var collectTargetSong: Song | null = null;
/** A song is being added to a playlist. */
var collectBusy = false;
/** The open dialog's picture and its place in the frame; null while it's closed. */
var coverCropState: CoverCropState | null = null;
/** The dialog's handlers are in place. */
var coverCropBound = false;
