// The state behind everything that moves with the beat: beat maps and their cursors, DJ mode, the beat camera,
// the live kick detector. Records are changed field by field, never replaced.

interface BeatCameraState {
  /** The beats whose swing isn't over, in order of time. */
  events: BeatCameraEvent[];
  /** The next beat of the map. */
  nextIdx: number;
  /** Beats are taken from the map this long before they sound. */
  lookahead: number;
  /** 0..1: how hard the present beat pushes. The four kicks that follow are the way it moves the camera. */
  punch: number;
  thetaKick: number;
  phiKick: number;
  radiusKick: number;
  rollKick: number;
  /** The last beat that was taken, from a map or heard live. */
  lastTriggerAt: number;
  lastRealtimeAt: number;
  /** Beats closer than this to the last one leave the camera alone. */
  minInterval: number;
  realtimeMinInterval: number;
  /** A beat heard this near to one from the map is the same. */
  realtimeMergeWindow: number;
  /** Rise, stay and fall of a swing, unless the beat wants its own. */
  attack: number;
  hold: number;
  release: number;
  /** Shows a jump of playback. */
  prevAudioTime: number;
}

/** 0..1: the volume that the user has chosen. What's heard may be less, while it fades. */
var targetVolume = readSavedVolume();
/** What a press on the mute button goes back to. */
var lastNonZeroVolume = targetVolume > 0.01 ? targetVolume : 0.8;
var volumeCloseTimer = 0;

/** Music's beat maps, by `beatMapSongKey`. Trimmed while the player runs. */
var beatMapCache: Record<string, BeatMap> = {};
/** The playing track's; null until it's there, and in DJ mode. */
var currentBeatMap: BeatMap | null = null;
/** The map's next beat. */
var beatMapNextIdx = 0;
/** An analysis runs. */
var beatMapBusy = false;
/** Raising it makes an analysis under way drop its result. */
var beatMapToken = 0;
/** The analysis that will begin a little into the track. */
var beatAnalysisTimer = 0;
/** The next look at whether the next songs have their maps. */
var beatPrefetchTimer = 0;
var beatAnalysisConfig = {
  delayMs: 1600,
  minPlaybackSec: 1.2,
  idleTimeout: 1400,
  skipTempoTrackerWhilePlaying: false,
};
var beatDiskCacheStatus = { checked: false, enabled: false, mode: 'unknown', reason: '' };
var beatDiskCacheNoticeLogged = false;

/** DJ maps take the place of beat maps in podcasts and long mixes; by `djSongKey`. */
var djBeatMapCache: Record<string, BeatMap> = {};
/**
 * The playing track's; null until it's there, and outside DJ mode. It may cover only the track's beginning at first.
 */
var currentDjBeatMap: BeatMap | null = null;
var djBeatMapNextIdx = 0;
var djBeatPulseNextIdx = 0;
/** A DJ map is being made. The next songs' maps wait for it. */
var djBeatMapBusy = false;
/** As `beatMapToken`, for DJ maps. */
var djBeatMapToken = 0;
var djBeatAnalysisTimer = 0;
/** On while a podcast or a long mix plays. The section levels tell its calm passages from its full ones. */
var djMode = {
  active: false,
  songKey: '',
  lastNoticeAt: -100000,
  sectionEnergy: 0,
  sectionLow: 0,
  sectionChange: 0,
};

/** Times in seconds of playback, angles in radians. */
var beatCam: BeatCameraState = {
  events: [],
  nextIdx: 0,
  lookahead: 0.075,
  punch: 0,
  thetaKick: 0,
  phiKick: 0,
  radiusKick: 0,
  rollKick: 0,
  lastTriggerAt: -10,
  lastRealtimeAt: -10,
  minInterval: 0.5,
  realtimeMinInterval: 0.46,
  realtimeMergeWindow: 0.135,
  attack: 0.028,
  hold: 0.03,
  release: 0.185,
  prevAudioTime: -1,
};

/** Each band's fast and slow follower, previous level and decaying peak; then the onset's floor and the tempo found. */
var rtBeat = {
  subFast: 0,
  subSlow: 0,
  lowFast: 0,
  lowSlow: 0,
  bodyFast: 0,
  bodySlow: 0,
  vocalFast: 0,
  vocalSlow: 0,
  snapFast: 0,
  snapSlow: 0,
  prevSub: 0,
  prevLow: 0,
  prevBody: 0,
  prevVocal: 0,
  prevSnap: 0,
  prevRms: 0,
  onsetAvg: 0.012,
  onsetPeak: 0.06,
  subPeak: 0.14,
  lowPeak: 0.18,
  bodyPeak: 0.16,
  vocalPeak: 0.16,
  snapPeak: 0.14,
  lastHitAt: -10,
  tempoGap: 0,
  tempoConfidence: 0,
  beatCount: 0,
  primedFrames: 0,
  warmupUntil: 0,
};

/** How much the camera moves in this passage: `scale`, from the passage's levels against the track's own. */
var cinemaDynamics = { avg: 0, lowAvg: 0, peak: 0.3, scale: 0.82 };
/** How much the camera moves in this track: `scale`, from its averages and a hint by its name. */
var cinemaTrackProfile = {
  scale: 1,
  nameHint: 1,
  frames: 0,
  energyAvg: 0,
  lowAvg: 0,
  vocalAvg: 0,
  melodyAvg: 0,
  punchPeak: 0.1,
  density: 0,
  /** Where the track's DJ map moves `scale`. */
  target: undefined as number | undefined,
};

/** Programmes of podcasts play as songs: this tells them apart. */
function isPodcastSong(song?: Song | null) {
  return song?.type === 'podcast';
}

/** The key of a track's DJ map. */
function djSongKey(song?: Song | null) {
  if (!song) return '';
  if (song.localKey) return `local:${song.localKey}`;
  return `podcast:${song.programId || song.id || song.name || ''}`;
}

/** Switches DJ mode on for a song, or off. Either way the other kind of map and its analysis are dropped. */
function setDjModeActive(active: boolean, song?: Song | null) {
  active = Boolean(active);
  const songKey = active ? djSongKey(song) : '';
  if (djMode.active !== active || djMode.songKey !== songKey) resetDjModeMeter();
  djMode.active = active;
  djMode.songKey = songKey;

  if (active) {
    currentBeatMap = null;
    beatMapNextIdx = 0;
    cancelBeatAnalysisTimer();
    hideBeatChip();
  } else {
    djBeatMapToken++;
    cancelDjBeatAnalysisTimer();
    resetDjBeatMapState();
  }
}

/** The next section is measured anew. */
function resetDjModeMeter() {
  djMode.sectionEnergy = 0;
  djMode.sectionLow = 0;
  djMode.sectionChange = 0;
}

/** Lets go of the map in use; the cache keeps it. */
function resetDjBeatMapState() {
  currentDjBeatMap = null;
  djBeatMapNextIdx = 0;
  djBeatPulseNextIdx = 0;
}

/** An analysis that has begun goes on: `beatMapToken` ends it. */
function cancelBeatAnalysisTimer() {
  clearTimeout(beatAnalysisTimer);
  beatAnalysisTimer = 0;
}

/** An analysis that has begun goes on: `djBeatMapToken` ends it. */
function cancelDjBeatAnalysisTimer() {
  clearTimeout(djBeatAnalysisTimer);
  djBeatAnalysisTimer = 0;
}

/** Tells the user of DJ mode, at most once in 8 seconds. */
function maybeAnnounceDjMode() {
  const now = performance.now();
  if (!djMode.active || now - djMode.lastNoticeAt <= 8000) return;
  djMode.lastNoticeAt = now;
  showToast('DJ Mode · 离线锁拍');
}

/** The time of one entry of a beat list. An entry without one lies after everything, so that cursors stop at it. */
function beatEventTime(beat: any): number {
  const time = typeof beat === 'number' ? beat : beat?.time;
  return Number.isFinite(time) ? time : Infinity;
}

/** Ends the look-out for next songs without a beat map. Each track start begins it anew. */
function cancelBeatPrefetchTimer() {
  clearTimeout(beatPrefetchTimer);
  beatPrefetchTimer = 0;
}
