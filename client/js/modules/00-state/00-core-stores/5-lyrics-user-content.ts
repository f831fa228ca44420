// The current track's lyrics, and what the user has added to songs: covers, lyrics, fonts, beat maps, likes.

var lyricsLines: LyricLine[] = [];
var lyricsTranslationLines: LyricLine[] = [];
var lyricsHasNativeKaraoke = false;
var lyricsTimingSource = 'none';
var lyricsTranslationSource = 'none';
var lyricSourceMode: 'original' | 'custom' = 'original';
// The fetched lyrics, kept while custom ones show.
var originalLyricsState: LyricState = {
  lines: [],
  hasNativeKaraoke: false,
  timingSource: 'none',
  translationLines: [],
  translationSource: 'none',
};
var lyricsVisible = false;

// By song key.
var customCoverMap: Record<string, string> = readCustomCoverMap();
var customLyricMap: Record<string, CustomLyricEntry> = readCustomLyricMap();
var customLyricPrefs: Record<string, 'custom' | 'original'> = readCustomLyricPrefs();

/** Newest first. */
var customLyricFonts: CustomLyricFontRecord[] = readCustomLyricFonts();
registerSavedCustomLyricFonts();

interface LocalBeatAnalysis {
  song: Song | null;
  audioUrl: string;
  mode: 'mr' | 'dj';
  active: boolean;
  token: number;
}

// By local key: "mr" is the map for music, "dj" the one for long mixes.
var localBeatMapCache: Record<string, LocalBeatCacheEntry> = readLocalBeatMapCache();
var localBeatMapPrefs: Record<string, 'mr' | 'dj'> = readLocalBeatPrefs();
var localBeatAnalysis: LocalBeatAnalysis = { song: null, audioUrl: '', mode: 'mr', active: false, token: 0 };

var likedSongMap: Record<string, boolean> = {};
var likeBusyMap: Record<string, boolean> = {};
var likeStatusToken = 0;
var collectTargetSong: Song | null = null;
var collectBusy = false;
var coverCropState: CoverCropState | null = null;
var coverCropBound = false;
