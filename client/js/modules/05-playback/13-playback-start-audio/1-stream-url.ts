// Where a song's sound is: the one request for a stream address, and the next try when NetEase served another copy of
// the track that won't play.

/** The backend's answer as it came. Without `url` there is no stream, and the other fields say why. */
interface SongUrlReply {
  url?: string;
  level?: string;
  quality?: string;
  br?: number;
  provider?: string;
  source?: string;
  /** Only a preview clip. */
  trial?: boolean;

  // The stream is that of another NetEase copy of the track.
  sourceMatch?: boolean;
  resolvedNeteaseId?: string | number;
  resolvedSongId?: string | number;
  matchKind?: string;
  matchScore?: number;
  matchedSong?: { album?: string };
  sourceMatchTriedIds?: (string | number)[];

  // Why there is none, or only a part.
  loggedIn?: boolean;
  needVip?: boolean;
  need_vip?: boolean;
  vipRequired?: boolean;
  onlyVipPlayable?: boolean;
  only_vip_playable?: boolean;
  missingPlaybackKey?: boolean;
  category?: string;
  reason?: string;
  errorCategory?: string;
  error?: string;
  message?: string;
  rawMessage?: string;
  restriction?: {
    category?: string;
    reason?: string;
    message?: string;
    rawMessage?: string;
    missingPlaybackKey?: boolean;
  };
  /** The account's: "svip", "vip", "none". */
  vipLevel?: string;
}

/** Whether the whole song takes a membership, by its record and the service's answer. */
function streamNeedsMembership(song: Song | null | undefined, reply: SongUrlReply): boolean {
  const { trial, needVip, need_vip, vipRequired, onlyVipPlayable, only_vip_playable } = reply;
  if (trial || needVip || need_vip || vipRequired || onlyVipPlayable || only_vip_playable) return true;
  return songRequiresVip({ ...song, ...reply } as Song);
}

const NETEASE_MATCH_MAX_RETRIES = 3;
const NETEASE_MATCH_MAX_COPIES = 4;

const BACKEND_OUTAGE_MS = 3 * 60 * 1000;
const BACKEND_PROBE_MS = 4000;
const BACKEND_PROBE_GAP_MS = 1500;

/** Nothing for a local file. Fails when the request does. `qualityOverride` stands in for the user's preference. */
async function resolveAlbumGaplessPlaybackData(
  song?: Song | null,
  qualityOverride?: string,
): Promise<SongUrlReply | null> {
  if (!song || isLocalSong(song)) return null;
  const { path, query, timeoutMs } = streamUrlRequest(song);
  const quality = requestedPlaybackQuality(song, qualityOverride);
  return apiJson(`${path}?${(query + streamUrlQuery({ quality })).slice(1)}`, { timeoutMs, forTrack: true });
}

/**
 * Between two songs, or when a stream breaks off, nobody may be there to press play again: the player waits for a backend
 * that can't be reached, and says so. True when it has come back; false when it was never away, stays away for minutes or
 * isn't wanted any more.
 */
async function waitForLostBackend(isWanted: () => boolean): Promise<boolean> {
  const end = performance.now() + BACKEND_OUTAGE_MS;
  for (let wasAway = false; isWanted() && performance.now() < end; wasAway = true) {
    try {
      await fetch(vorlaneApiUrl('/api/login/status'), {
        method: 'HEAD',
        signal: AbortSignal.timeout(BACKEND_PROBE_MS),
      });
      return wasAway && isWanted();
    } catch {
      if (!wasAway) showSourceFallbackNotice('连接中断', '播放服务暂时连不上，恢复后会接着播放。');
      await new Promise(resolve => setTimeout(resolve, BACKEND_PROBE_GAP_MS));
    }
  }
  return false;
}

function streamUrlRequest(song: Song): { path: string; query: string; timeoutMs: number } {
  switch (songProviderKey(song)) {
    case 'qq':
      return {
        path: '/api/qq/song/url',
        query:
          streamUrlQuery({
            mid: song.mid || song.songmid || song.id,
            mediaMid: song.mediaMid || song.media_mid,
          }) + qqPlaybackEvidenceQuery(song),
        timeoutMs: 15000,
      };
    case 'kugou':
      return {
        path: '/api/kugou/song/url',
        query: streamUrlQuery({
          hash: song.hash || song.fileHash || song.audioHash || song.id,
          albumId: song.albumId || song.album_id,
          albumAudioId: song.albumAudioId || song.album_audio_id || song.mixSongId,
          mixSongId: song.mixSongId,
          hqHash: song.hqHash || song.hq_hash,
          sqHash: song.sqHash || song.sq_hash,
          resHash: song.resHash || song.res_hash,
          vipRequired: !!(song.vipRequired || song.needVip || song.onlyVipPlayable || song.only_vip_playable),
          privilege: songPrivilege(song),
          fee: song.fee || song.Fee,
        }),
        timeoutMs: 9000,
      };
    case 'qishui':
      return {
        path: '/api/qishui/song/url',
        query: streamUrlQuery({ id: song.id || song.providerSongId }) + qqPlaybackEvidenceQuery(song),
        timeoutMs: 9000,
      };
    case 'spotify':
      return {
        path: '/api/spotify/song/url',
        query: streamUrlQuery({
          id: song.id || song.providerSongId || song.spotifyId,
          spotifyId: song.spotifyId,
          uri: song.spotifyUri || song.uri,
        }),
        timeoutMs: 9000,
      };
    default:
      return {
        path: '/api/song/url',
        query: streamUrlQuery({ id: song.id }) + neteasePlaybackMatchQuery(song),
        timeoutMs: 14000,
      };
  }
}

/** Each begins with "&". Nothing, 0 and false are sent as empty values, true as "1". */
function streamUrlQuery(params: Record<string, string | number | boolean | undefined>): string {
  return Object.entries(params)
    .map(([name, value]) => `&${name}=${value === true ? '1' : urlPart(value || '')}`)
    .join('');
}

function songPrivilege(song: Song): string | number | undefined {
  return song.privilege || song.Privilege || song.mediaPrivilege || song.media_privilege;
}

/** What the record says of the rights that the track needs, for QQ Music and Qishui. */
function qqPlaybackEvidenceQuery(song: Song): string {
  const needVip = !!(song.needVip || song.need_vip);
  const onlyVipPlayable = !!(song.onlyVipPlayable || song.only_vip_playable);
  return streamUrlQuery({
    vipRequired: !!song.vipRequired || needVip || onlyVipPlayable || songRequiresVip(song),
    needVip,
    onlyVipPlayable,
    privilege: songPrivilege(song),
    fee: song.fee || song.Fee,
  });
}

/** What lets the backend find another NetEase copy of the track. */
function neteasePlaybackMatchQuery(
  song: Song,
  opts: { excludeIds?: (string | number)[] | string; skipDirect?: boolean } = {},
): string {
  const artists = (song.artists?.length ? song.artists : song.ar) ?? [];
  const artist = song.artist || song.artistName;
  const artistId = song.artistId || song.artist_id || song.artists?.[0]?.id || song.ar?.[0]?.id;
  const listed = (field: 'id' | 'name', separator: string) =>
    artists
      .map(record => record[field])
      .filter(Boolean)
      .join(separator);
  return streamUrlQuery({
    name: song.name || song.title,
    artist,
    artistId,
    artistIds: listed('id', ',') || artistId,
    artistNames: listed('name', '\x1f') || artist,
    album: songAlbumTitle(song),
    duration: String(song.durationMs || song.dt || song.duration || 0),
    excludeIds: String(opts.excludeIds ?? ''),
    skipDirect: !!opts.skipDirect,
  });
}

// ---- Another copy of the track ----

function applyNeteaseSourceMatchMetadata(song: Song, data?: SongUrlReply | null): Song {
  if (!song || !data?.sourceMatch) return song;
  song.neteaseSourceMatched = true;
  song.resolvedNeteaseId = String(data.resolvedNeteaseId || data.resolvedSongId || song.resolvedNeteaseId || '');
  song.neteaseSourceMatchKind = data.matchKind || 'netease_same_track_metadata';
  song.neteaseSourceMatchScore = Number(data.matchScore) || 0;
  song.neteaseSourceMatchAlbum = data.matchedSong?.album || '';
  song.playbackSource = data.source || 'netease-same-track';
  return song;
}

function clearNeteaseSourceMatchMetadata(song: Song): Song {
  if (!song) return song;
  song.neteaseSourceMatched = false;
  song.resolvedNeteaseId = '';
  song.neteaseSourceMatchKind = '';
  song.neteaseSourceMatchScore = 0;
  song.neteaseSourceMatchAlbum = '';
  song.neteaseSourceMatchNotified = false;
  return song;
}

function neteaseSourceMatchTriedIds(data?: SongUrlReply | null): (string | number)[] {
  const tried = Array.isArray(data?.sourceMatchTriedIds) ? [...data.sourceMatchTriedIds] : [];
  const served = String(data?.resolvedNeteaseId || data?.resolvedSongId || '');
  if (served && !tried.some(id => String(id) === served)) tried.push(served);
  return tried.filter(Boolean).slice(0, NETEASE_MATCH_MAX_COPIES);
}

/**
 * After a copy's stream wouldn't start, starts the queue item again with the next copy. Tells whether that plays;
 * null when there is no next copy, so that the failed start goes on with its other ways out.
 */
async function retryNeteaseSourceMatchPlayback(
  song: Song | null | undefined,
  data: SongUrlReply | null | undefined,
  idx: number,
  token: number,
  opts: PlayQueueOptions,
  requestedQuality: string,
): Promise<boolean | null> {
  if (!song || !data?.sourceMatch) return null;
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  const outOfTime = () => !!recovery && !sourceFallbackRecoveryCanContinue(recovery);
  if (outOfTime()) return null;
  const depth = Math.max(0, Number(opts?.neteaseSourceMatchRetryDepth) || 0);
  const excludeIds = neteaseSourceMatchTriedIds(data);
  if (depth >= NETEASE_MATCH_MAX_RETRIES || excludeIds.length >= NETEASE_MATCH_MAX_COPIES) return null;

  const query =
    streamUrlQuery({ id: song.id }) +
    neteasePlaybackMatchQuery(song, { excludeIds, skipDirect: true }) +
    streamUrlQuery({ quality: requestedQuality });
  let next: any;
  try {
    next = await awaitSourceFallbackBudget(apiJson(`/api/song/url?${query.slice(1)}`, { timeoutMs: 10000 }), recovery);
  } catch (error) {
    console.warn('[NeteaseSourceMatch] next candidate lookup failed:', error);
    return token === trackSwitchToken ? null : false;
  }
  if (token !== trackSwitchToken) return false;
  if (next === sourceFallbackBudgetTimeoutResult || outOfTime()) return null;
  if (!next?.url || !next.sourceMatch) return null;

  const plays = await playQueueAt(idx, {
    ...opts,
    albumGaplessHandoff: false,
    albumGaplessMixed: false,
    preloadedAudio: null,
    preloadedData: null,
    preloadedProxyAudioUrl: '',
    preResolvedPlaybackData: next,
    neteaseSourceMatchRetryDepth: depth + 1,
    qualityOverride: requestedQuality,
    suppressPlayFailureNotice: true,
  });
  return plays === true;
}
