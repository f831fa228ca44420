// The accounts of the five services, their playlists, and podcasts.

/**
 * What the player knows of one service's account. A change replaces the whole record, so that a reader may keep it for
 * the length of one operation. Every field of the backend's reply is carried along.
 */
interface ProviderLoginStatus {
  provider?: string;
  loggedIn: boolean;
  preview?: boolean;
  nickname?: string;
  userId?: string | number;
  /** Other names that services give the user id. */
  id?: string | number;
  uid?: string | number;
  uin?: string | number;
  openId?: string;
  avatar?: string;
  vipType?: number;
  svipType?: number;
  vipLevel?: string;
  vipLabel?: string;
  isVip?: boolean;
  isSvip?: boolean;
  /** The session may have expired. */
  stale?: boolean;
  /** The account can obtain playable streams. */
  playbackKeyReady?: boolean;
  playbackMode?: string;

  /** Whether the membership is known, and how and when it was checked. */
  membershipKnown?: boolean;
  membershipStale?: boolean;
  membershipVerified?: boolean;
  membershipSource?: string;
  authorizationIncomplete?: boolean;
  vipCheckedAt?: number;
  vipSource?: string;
  vipProbeAvailable?: boolean;
  vipSyncState?: string;

  /** Services that are reached through an application of the user's own. */
  configured?: boolean;
  oauthConfigured?: boolean;
  oauthMissing?: string[];
  webSession?: boolean;
  cookieReady?: boolean;
  tokenConfigured?: boolean;
  tokenFileExists?: boolean;
  credentialsFileExists?: boolean;
  localConfigMissing?: boolean;
  reauthRequired?: boolean;
  searchReady?: boolean;
  capabilities?: { search?: boolean };
  publicCatalog?: boolean;
  accountId?: string;
  product?: string;
}

/** One playlist of a signed-in account. */
interface PlaylistRecord {
  id: string | number;
  provider?: string;
  source?: string;
  name?: string;
  title?: string;
  cover?: string;
  picUrl?: string;
  trackCount?: number;
  playCount?: number;
  creator?: string;
  /** Collected from somebody else. */
  subscribed?: boolean;
  /** A list that the service composes: nothing can be written into it. */
  virtual?: boolean;
  /** 5 marks NetEase's liked songs. */
  specialType?: number;
  shelfPane?: string;
  shelf_pane?: string;
  spotifyUri?: string;
  songs?: Song[];
}

interface PodcastRadio {
  id: string | number;
  radioId?: string | number;
  name?: string;
  djName?: string;
  artist?: string;
  category?: string;
  cover?: string;
  programCount?: number;
  subCount?: number;
}

interface PodcastCollection {
  key: string;
  title?: string;
  cover?: string;
  count?: number;
  sub?: string;
  itemType?: string;
}

var loginStatus: ProviderLoginStatus = {
  loggedIn: false,
  vipType: 0,
  vipLevel: 'none',
  isVip: false,
  isSvip: false,
  vipLabel: '无VIP',
};
var qqLoginStatus: ProviderLoginStatus = {
  provider: 'qq',
  loggedIn: false,
  preview: false,
  nickname: 'QQ 音乐',
  userId: '',
  avatar: '',
  vipType: 0,
  vipLevel: 'none',
  isVip: false,
  isSvip: false,
};
var kugouLoginStatus: ProviderLoginStatus = {
  provider: 'kugou',
  loggedIn: false,
  preview: false,
  nickname: '酷狗音乐',
  userId: '',
  avatar: '',
  vipType: 0,
  vipLevel: 'none',
  isVip: false,
  isSvip: false,
  playbackKeyReady: false,
};
var qishuiLoginStatus: ProviderLoginStatus = {
  provider: 'qishui',
  loggedIn: false,
  configured: false,
  preview: false,
  nickname: '汽水音乐',
  userId: '',
  avatar: '',
  vipType: 0,
  vipLevel: 'none',
  isVip: false,
  isSvip: false,
  playbackKeyReady: false,
  playbackMode: 'recommend-match',
};
var spotifyLoginStatus: ProviderLoginStatus = {
  provider: 'spotify',
  loggedIn: false,
  configured: false,
  oauthConfigured: false,
  oauthMissing: [],
  preview: false,
  nickname: 'Spotify',
  userId: '',
  avatar: '',
  product: '',
  vipType: 0,
  vipLevel: 'none',
  isVip: false,
  isSvip: false,
  playbackKeyReady: false,
  playbackMode: 'recommend-match',
};

var loginProvider = 'netease';
var activeAccountProvider = 'netease';
var dualAccountMode = false;
var loginStatusChecked = false;
var loginStatusCheckFailed = false;
var qqLoginWasLoggedIn = false;
var kugouLoginWasLoggedIn = false;
var qishuiLoginWasLoggedIn = false;
var spotifyLoginWasLoggedIn = false;
var qqLoginAutoRefreshTimer = 0;
var kugouLoginAutoRefreshTimer = 0;
var qishuiLoginAutoRefreshTimer = 0;
var spotifyLoginAutoRefreshTimer = 0;
var qqLoginStatusLastForcedAt = 0;

// Login steps under way, and manual entries that are open.
var qqCookieBusy = false;
var kugouCookieBusy = false;
var qishuiTokenBusy = false;
var qishuiOAuthBusy = false;
var spotifyConfigBusy = false;
var spotifyOAuthBusy = false;
var neteaseWebLoginBusy = false;
var qqWebLoginBusy = false;
var kugouWebLoginBusy = false;
var neteaseManualCookieOpen = false;
var qqManualCookieOpen = false;
var kugouManualCookieOpen = false;
var qishuiManualCookieOpen = false;
var qrPollTimer = 0;
var qrKey = '';

// All services' playlists in the user's order, and each service's own.
var userPlaylists: PlaylistRecord[] = [];
var neteasePlaylists: PlaylistRecord[] = [];
var qqPlaylists: PlaylistRecord[] = [];
var kugouPlaylists: PlaylistRecord[] = [];
var qishuiPlaylists: PlaylistRecord[] = [];
var spotifyPlaylists: PlaylistRecord[] = [];
var myPodcastCollections: PodcastCollection[] = [];
/** The collections' programmes, by collection key. */
var myPodcastItems: Record<string, (Song | PodcastRadio)[]> = {};
/** By cover address. */
var playlistCoverCache: Record<string, PlaylistCoverRecord> = {};

var searchMode = 'song';
var podcastResults: PodcastRadio[] = [];
var podcastPrograms: Song[] = [];
var podcastCurrentRadio: PodcastRadio | null = null;
