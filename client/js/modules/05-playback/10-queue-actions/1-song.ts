// The one record for a track of any source, as the backend sends it, and the identity of a queue item.

interface SongArtist {
  id?: string | number;
  mid?: string;
  name?: string;
}

interface SongAlbum {
  id?: string | number;
  name?: string;
}

interface Song {
  // Kind and service: a service key, "local", "podcast" or "podcast-radio".
  type?: string;
  provider?: string;
  source?: string;

  // Identifiers, each service's own.
  id?: string | number;
  mid?: string;
  songmid?: string;
  mediaMid?: string;
  media_mid?: string;
  qqId?: string | number;
  hash?: string;
  fileHash?: string;
  audioHash?: string;
  albumAudioId?: string | number;
  album_audio_id?: string | number;
  mixSongId?: string | number;
  mix_song_id?: string | number;
  hqHash?: string;
  hq_hash?: string;
  sqHash?: string;
  sq_hash?: string;
  resHash?: string;
  res_hash?: string;
  providerSongId?: string;
  provider_song_id?: string;
  trackId?: string;
  track_id?: string;
  spotifyId?: string;
  spotify_id?: string;
  spotifyUri?: string;
  uri?: string;
  spotifyAlbumId?: string;
  albumId?: string | number;
  album_id?: string | number;
  albumMid?: string;
  albummid?: string;
  album_mid?: string;
  artistId?: string | number;
  artist_id?: string | number;
  artistMid?: string;
  singerMid?: string;
  programId?: string | number;
  radioId?: string | number;
  radioName?: string;
  djName?: string;
  localKey?: string;
  localUrl?: string;
  localPath?: string;

  // Titles, artists and artwork.
  name?: string;
  title?: string;
  artist?: string;
  artistName?: string;
  singer?: string;
  author?: string;
  artists?: SongArtist[];
  ar?: SongArtist[];
  album?: string | SongAlbum;
  albumName?: string | SongAlbum;
  cover?: string;
  picUrl?: string;
  albumCover?: string;
  coverUrl?: string;
  customCover?: string;
  customCoverKey?: string;

  // Its length, in a unit that `playbackDurationFromSong` finds out.
  duration?: number;
  durationMs?: number;
  durationSec?: number;
  dt?: number;

  // Rights hints.
  fee?: string | number;
  Fee?: string | number;
  privilege?: string | number;
  Privilege?: string | number;
  mediaPrivilege?: string | number;
  media_privilege?: string | number;
  vipRequired?: boolean;
  needVip?: boolean;
  need_vip?: boolean;
  onlyVipPlayable?: boolean;
  only_vip_playable?: boolean;
  vip?: boolean;
  isVip?: boolean;
  isVIP?: boolean;
  trial?: boolean;
  preview?: boolean;
  label_info?: { only_vip_playable?: boolean; onlyVipPlayable?: boolean; vip?: boolean };
  labelInfo?: { only_vip_playable?: boolean; onlyVipPlayable?: boolean; vip?: boolean };
  restriction?: { category?: string; reason?: string; error?: string; message?: string };
  category?: string;
  reason?: string;
  error?: string;
  message?: string;
  playable?: boolean;

  // Popularity, as the services name it.
  popularity?: number;
  hot?: number;
  heat?: number;
  hotScore?: number;
  score?: number;
  playCount?: number;
  playcount?: number;
  listenCount?: number;
  rankScore?: number;
  /** How well the song answered the search that found it. */
  _searchScore?: number;

  // Inline lyrics.
  lyric?: string;
  tlyric?: string;
  trans?: string;
  translatedLyric?: string;
  translation?: string;
  translated_lyric?: string;
  yrc?: string;
  qrc?: string;
  ytlrc?: string;

  // Carried along.
  radioContext?: PlaybackContext;
  playbackProvider?: string;
  audioProvider?: string;
  providerResolved?: string;
  spotifyUrl?: string;
  albumUri?: string;
  playbackMode?: string;
  recommendationSource?: string;

  // Marks that the player sets on queue items while it plays them.
  resolvedPlaybackProvider?: string;
  playbackLevel?: string;
  playbackSource?: string;
  neteaseSourceMatched?: boolean;
  resolvedNeteaseId?: string;
  neteaseSourceMatchKind?: string;
  neteaseSourceMatchScore?: number;
  neteaseSourceMatchAlbum?: string;
  neteaseSourceMatchNotified?: boolean;
  autoFallbackFrom?: string;
  _lastPlaybackFailAt?: number;
  _lastPlaybackFailRecoveryId?: string;
  __albumGaplessKey?: string;
  __albumTrackIndex?: number;
  localMissing?: boolean;
}
