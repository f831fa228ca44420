// The queue, the track that plays, playback's recovery, outputs and listening statistics.

/** What a playback was started from, as its starter describes it. */
interface PlaybackContext {
  type?: string;
  playlistName?: string;
}

/** The page-by-page loading of a long playlist into the queue. */
interface QueueHydrationState {
  token: number;
  active: boolean;
  loading: boolean;
  provider: string;
  playlistId: string;
  sourceId: string;
  title?: string;
  total: number;
  nextOffset: number;
  hasMore: boolean;
  loaded?: number;
  error: string;
  promise: Promise<boolean> | null;
  timer: number;
  /** The very list that is being filled: a new queue ends the loading. */
  queueRef: Song[] | null;
  warmPagesRemaining: number;
  pausedForBuffer?: boolean;
  liked?: boolean;
}

interface PlaybackResumeRecovery {
  serial: number;
  pending: boolean;
  lastAttemptAt: number;
  lastReason: string;
  pausedAt: number;
  pausedSongKey: string;
  pausedSrc: string;
  pausedPosition: number;
  timerIds: number[];
  freshUrlSongKey?: string;
  freshUrlAttemptCount?: number;
  lastQishuiStartNoticeAt?: number;
}

interface AlbumGaplessState {
  enabled: boolean;
  defaultEnabled: boolean;
  albumKey: string;
  disabledAlbumKey: string;
  context: AlbumDetailContext | null;
  preload: AlbumGaplessPreload | null;
  serial: number;
  monitorTimer: number;
  handoff: boolean;
}

interface AudioInputBridgeState {
  enabled: boolean;
  deviceId: string;
}

// Search results, queue, and the queue's current index (-1 for none).
var playlist: Song[] = [];
var playQueue: Song[] = [];
var currentIdx = -1;
var currentLocalSong: Song | null = null;
var playing = false;
var playToggleBusy = false;
// Raised by every track start: steps of an older one stop.
var trackSwitchToken = 0;
var activeRadioContext: PlaybackContext | null = null;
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

var playbackQualityPrefs: PlaybackQualityPreference = readPlaybackQualityPreference();
var playbackQuality: string = playbackQualityPrefs?.netease ?? PLAYBACK_QUALITY_DEFAULTS.netease;
var playbackQualityRuntimeCaps: Record<string, PlaybackQualityCap> = {};

// Outputs by device id; '' is the system's default device.
var audioOutputDeviceId: string = readAudioOutputDevicePreference();
var audioOutputDevices: MediaDeviceInfo[] = [];
var audioInputDevices: MediaDeviceInfo[] = [];
var audioOutputMirrorDeviceIds: string[] = readAudioOutputMirrorPreference();
var audioInputBridgeState: AudioInputBridgeState = readAudioInputBridgePreference();
var audioOutputMirrorElements: Record<string, HTMLAudioElement> = {};
var audioOutputMirrorRuntime: Record<string, AudioOutputMirrorState> = {};
var audioOutputMirrorSyncTimer = 0;

var listenStatsState: ListenStats = loadListenStatsState();
var listenSession: ListenSession | null = null;
