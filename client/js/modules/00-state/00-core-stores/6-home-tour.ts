// The interface's mode, the home screen, the visual tour and the upload tip.

interface HomeDiscoverState {
  loading: boolean;
  loaded: boolean;
  loggedIn: boolean;
  mode: string;
  songs: Song[];
  playlists: PlaylistRecord[];
  podcasts: PodcastRadio[];
  error: string;
  updatedAt: number;
}

/** What the tour found open when it started. */
interface VisualGuideState {
  bottomWasVisible: boolean;
  searchWasPeek: boolean;
  fxWasPeek: boolean;
  plWasPeek: boolean;
}

/** DIY mode shows every control, simple mode only those for listening. */
var diyPlayerMode = readDiyModePreference();

/** The home screen is what's seen. */
var emptyHomeActive = false;
/** The user has opened the home screen: it stays although there's something to play. */
var homeForcedOpen = false;
/** The user has left the home screen: it doesn't come back by itself. */
var homeSuppressed = false;
/** What the home screen proposes: songs, playlists and podcasts for the account, or a starter set. */
var homeDiscoverState: HomeDiscoverState = {
  loading: false,
  loaded: false,
  loggedIn: false,
  mode: 'starter',
  songs: [],
  playlists: [],
  podcasts: [],
  error: '',
  updatedAt: 0,
};
var homeDiscoverToken = 0;

/** The tour of the interface is open: bars and panels stay where it puts them. */
var visualGuideActive = false;
var visualGuideStep = 0;
var visualGuideState: VisualGuideState = {
  bottomWasVisible: false,
  searchWasPeek: false,
  fxWasPeek: false,
  plWasPeek: false,
};
var visualGuideResizeBound = false;
var uploadTipTimer = 0;
var uploadTipAttempts = 0;
