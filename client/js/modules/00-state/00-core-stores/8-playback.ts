// The queue, the track that plays, playback's recovery, outputs and listening statistics.

/** What a playback was started from, as its starter describes it. The listening statistics keep it. */
interface PlaybackContext {
  type?: string;
  playlistName?: string;
}

/** The page-by-page loading of a long playlist into the queue. */
interface QueueHydrationState {
  /** Raised by each new load: pages of an older one are dropped. */
  token: number;
  active: boolean;
  loading: boolean;
  /** Empty until a playlist is loaded. */
  provider: ServiceKey | '';
  playlistId: string;
  /** The playlist's id; `playlistId` is what its service is asked with. */
  sourceId: string;
  title?: string;
  total: number;
  /** Where the next page begins in the playlist. */
  nextOffset: number;
  hasMore: boolean;
  loaded?: number;
  error: string;
  promise: Promise<boolean> | null;
  timer: number;
  /** The very list that is being filled: a new queue ends the loading. */
  queueRef: Song[] | null;
  /** Pages still fetched ahead of need. */
  warmPagesRemaining: number;
  /** The next page waits until playback comes near the queue's end. */
  pausedForBuffer?: boolean;
  liked?: boolean;
}

/** What's needed to go on after a long pause or a stall, when the stream's address may have expired. */
interface PlaybackResumeRecovery {
  /** Raised by every check for a stall: older ones stop. */
  serial: number;
  /** A recovery is under way. */
  pending: boolean;
  lastAttemptAt: number;
  lastReason: string;
  /**
   * When the pause began, in ms of the page's clock; 0 while playing. The next three say what was paused, and where.
   */
  pausedAt: number;
  pausedSongKey: string;
  pausedSrc: string;
  pausedPosition: number;
  timerIds: number[];
  /** The song that the budget of fresh stream addresses is for. */
  freshUrlSongKey?: string;
  freshUrlAttemptCount?: number;
  lastQishuiStartNoticeAt?: number;
}

/** Albums run without a gap: the next track is fetched early and mixed in. */
interface AlbumGaplessState {
  enabled: boolean;
  defaultEnabled: boolean;
  albumKey: string;
  /** The album for which the user has switched it off. */
  disabledAlbumKey: string;
  context: AlbumDetailContext | null;
  /** The next track, with its own audio element. */
  preload: AlbumGaplessPreload | null;
  serial: number;
  monitorTimer: number;
  /** The prepared element is taking over as `audio`. */
  handoff: boolean;
}

/** Whether playback also goes to a virtual microphone, and to which device. */
interface AudioInputBridgeState {
  enabled: boolean;
  deviceId: string;
}

/** The songs of the last search, not a playlist. Result buttons name them by index. */
var playlist: Song[] = [];
/**
 * What plays, in order. Replaced whole by a new queue and changed in place by edits: keep no reference across an
 * `await`.
 */
var playQueue: Song[] = [];
/** The current item's index in `playQueue`; -1 for none, also while a local file plays on its own. */
var currentIdx = -1;
/** The local file that plays or waits on its own, outside the queue. */
var currentLocalSong: Song | null = null;
/** The player means to play. For whether there's sound, see `isAudioRunning`. */
var playing = false;
/** A press of play or pause is being carried out: the next one is ignored. */
var playToggleBusy = false;
/**
 * Raised by every track start. Whatever awaits something for a track compares it afterwards, and stops if it has
 * changed.
 */
var trackSwitchToken = 0;
/** The starts of the current track: more than one after changes of its quality. */
var currentTrackTokens = { first: 0, last: 0 };
/** Ends the requests made for a track when another starts: its own would queue behind them. */
var trackRequests = new AbortController();
/** What the current item was started from, for the listening statistics. */
var activeRadioContext: PlaybackContext | null = null;
/** The long playlist that's still being loaded into the queue. */
var queueHydrationState: QueueHydrationState = {
  token: 0,
  active: false,
  loading: false,
  provider: '',
  playlistId: '',
  sourceId: '',
  title: '',
  total: 0,
  nextOffset: 0,
  hasMore: false,
  loaded: 0,
  error: '',
  promise: null,
  timer: 0,
  queueRef: null,
  warmPagesRemaining: 0,
  pausedForBuffer: false,
};
/** See `PlaybackResumeRecovery`. */
var playbackResumeRecovery: PlaybackResumeRecovery = {
  serial: 0,
  pending: false,
  lastAttemptAt: 0,
  lastReason: '',
  pausedAt: 0,
  pausedSongKey: '',
  pausedSrc: '',
  pausedPosition: 0,
  timerIds: [],
};
/** See `AlbumGaplessState`. */
var albumGaplessState: AlbumGaplessState = {
  enabled: false,
  defaultEnabled: true,
  albumKey: '',
  disabledAlbumKey: '',
  context: null,
  preload: null,
  serial: 0,
  monitorTimer: 0,
  handoff: false,
};

/** The quality that the user chose for each service. */
var playbackQualityPrefs: PlaybackQualityPreference = readPlaybackQualityPreference();
/** The quality that the bar's chip shows: the chosen one of the service that plays. */
var playbackQuality: string = playbackQualityPrefs?.netease ?? PLAYBACK_QUALITY_DEFAULTS.netease;
/** The best quality that a service has really delivered, learned while playing. */
var playbackQualityRuntimeCaps: Record<string, PlaybackQualityCap> = {};

/** The chosen output; '' is the system's default. */
var audioOutputDeviceId: string = readAudioOutputDevicePreference();
/** As the browser lists them; without the user's permission they have no names. */
var audioOutputDevices: MediaDeviceInfo[] = [];
/** As `audioOutputDevices`, for the virtual microphone. */
var audioInputDevices: MediaDeviceInfo[] = [];
/** Up to four more outputs that play along. */
var audioOutputMirrorDeviceIds: string[] = readAudioOutputMirrorPreference();
/** See `AudioInputBridgeState`. */
var audioInputBridgeState: AudioInputBridgeState = readAudioInputBridgePreference();
/** One element for each output that plays along, by device id. */
var audioOutputMirrorElements: Record<string, HTMLAudioElement> = {};
/** How each of them is doing, by device id. */
var audioOutputMirrorRuntime: Record<string, AudioOutputMirrorState> = {};
/** They drift: this brings them back to `audio`'s time. */
var audioOutputMirrorSyncTimer = 0;

/** What has been listened to, for the home screen's proposals. */
var listenStatsState: ListenStats = loadListenStatsState();
/** The current item's listening time so far; null when nothing counts. */
var listenSession: ListenSession | null = null;
