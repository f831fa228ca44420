// The accounts of the five services, their playlists, and podcasts.

/**
 * What the player knows of one service's account. A change replaces the whole record, so that a reader may keep it for
 * the length of one operation. Every field of the backend's reply is carried along.
 */
interface ProviderLoginStatus {
  provider?: ServiceKey;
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
  /** Signed in, though the service has yet to tell who it is. */
  pendingProfile?: boolean;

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

/** A podcast; its programmes are songs of type "podcast". */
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

/** One of the user's own podcast lists. `itemType` says whether it holds programmes or podcasts. */
interface PodcastCollection {
  key: string;
  title?: string;
  cover?: string;
  count?: number;
  sub?: string;
  itemType?: string;
}

/** "song" asks all services, a service's key that one alone, "podcast" looks for podcasts. */
type SearchMode = 'song' | ServiceKey | 'podcast';

/** NetEase's account. The other services' records follow; `platformStatus` finds the one of a service. */
var loginStatus = signedOutNeteaseStatus();
/** See `loginStatus`. */
var qqLoginStatus = signedOutStatus('qq');
/** Who is signed in may still be unable to play: `playbackKeyReady` tells. */
var kugouLoginStatus = signedOutStatus('kugou', { playbackKeyReady: false });
/** Its songs may be found without an account: `publicCatalog` tells. */
var qishuiLoginStatus = signedOutStatus('qishui', {
  configured: false,
  playbackKeyReady: false,
  playbackMode: 'recommend-match',
});
/** It's reached through an application of the user's own. `oauthMissing` lists what that lacks. */
var spotifyLoginStatus = signedOutStatus('spotify', {
  configured: false,
  oauthConfigured: false,
  oauthMissing: [],
  product: '',
  playbackKeyReady: false,
  playbackMode: 'recommend-match',
});

/** The service that the sign-in dialog shows. */
var loginProvider: ServiceKey = 'netease';
/** The service that the account button stands for. */
var activeAccountProvider: ServiceKey = 'netease';
/** NetEase has answered once, or failed to: until then nobody knows whether the user is signed in. */
var loginStatusChecked = false;
/** The last question for NetEase's account got no answer. */
var loginStatusCheckFailed = false;
/** As last seen: a difference means a sign-in or sign-out. The next three are for the other services. */
var qqLoginWasLoggedIn = false;
/** As `qqLoginWasLoggedIn`. */
var kugouLoginWasLoggedIn = false;
var qishuiLoginWasLoggedIn = false;
var spotifyLoginWasLoggedIn = false;
var qqLoginAutoRefreshTimer = 0;
var kugouLoginAutoRefreshTimer = 0;
var qishuiLoginAutoRefreshTimer = 0;
var spotifyLoginAutoRefreshTimer = 0;
/** When QQ Music was last asked past its cache: that's expensive. */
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
var qrPollTimer: number | null = null;
var qrKey: string | null = null;

/** All services' playlists, in the user's order. Rebuilt from the services' own lists, which follow. */
var userPlaylists: PlaylistRecord[] = [];
var neteasePlaylists: PlaylistRecord[] = [];
var qqPlaylists: PlaylistRecord[] = [];
var kugouPlaylists: PlaylistRecord[] = [];
var qishuiPlaylists: PlaylistRecord[] = [];
var spotifyPlaylists: PlaylistRecord[] = [];
/** NetEase's lists of the user's podcasts. */
var myPodcastCollections: PodcastCollection[] = [];
/** The collections' programmes, by collection key. */
var myPodcastItems: Record<string, (Song | PodcastRadio)[]> = {};
/** Pictures of the shelf and their load state, by address. Trimmed while the player runs. */
var playlistCoverCache: Record<string, PlaylistCoverRecord> = {};

/** See `SearchMode`. */
var searchMode: SearchMode = 'song';
/** The podcasts of the last search. Result buttons name them by index. */
var podcastResults: PodcastRadio[] = [];
/** The opened podcast's programmes. */
var podcastPrograms: Song[] = [];
/** The podcast whose programmes the search shows. */
var podcastCurrentRadio: PodcastRadio | null = null;

function signedOutNeteaseStatus(): ProviderLoginStatus {
  return { loggedIn: false, vipType: 0, vipLevel: 'none', isVip: false, isSvip: false, vipLabel: '无VIP' };
}

function signedOutStatus(provider: ServiceKey, more: Partial<ProviderLoginStatus> = {}): ProviderLoginStatus {
  const nickname = SERVICE_NAMES[provider].name;
  const none = { userId: '', avatar: '', vipType: 0, vipLevel: 'none', isVip: false, isSvip: false };
  return { provider, loggedIn: false, preview: false, nickname, ...none, ...more };
}
