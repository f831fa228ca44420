// Counts what is really heard. A track opens a listening session; one that ends as an effective listen goes into the
// history, the totals and the day's sum, and is reported to the backend.

const HOME_LISTEN_ROLLUP_V2_KEY = 'vorlane-listen-rollup-v2';
const LISTEN_REPORT_TIMEOUT_MS = 3500;
// The most that one step of the position counts for, and a forced one whose position stood still.
const MAX_LISTEN_STEP_MS = 4200;
const MAX_FORCED_LISTEN_STEP_MS = 1500;
// What makes a listen effective, besides reaching the track's end.
const EFFECTIVE_LISTEN_MS = 45_000;
const EFFECTIVE_LISTEN_UNKNOWN_LENGTH_MS = 30_000;
const EFFECTIVE_LISTEN_PROGRESS = 0.5;
/** Stands where a file's artist would: it's nobody's name. */
const LOCAL_FILE_ARTIST = '本地文件';

// What is kept of a song. Texts are '' where the song has none.
interface ListenSongSnapshot {
  key: string;
  id: string | number;
  mid: string;
  mediaMid: string;
  hash: string;
  mixSongId: string | number;
  albumId: string | number;
  providerSongId: string;
  spotifyId: string;
  uri: string;
  type: string;
  sourceKey: string;
  name: string;
  artist: string;
  cover: string;
  /** The service's display name; `provider` is its key. */
  source: string;
  provider: string;
  resolvedPlaybackProvider: string;
  /** As the song has it. */
  duration: number;
}

interface ListenSession {
  sessionId: string;
  key: string;
  song: ListenSongSnapshot;
  context: PlaybackContext | null;
  startedAt: number;
  lastWallAt: number;
  /** Seconds. */
  lastAudioTime: number;
  listenMs: number;
  // The furthest position, as a share of the track.
  maxProgress: number;
}

interface ListenRecord extends Omit<ListenSongSnapshot, 'duration'> {
  sessionId: string;
  playedAt: number;
  listenMs: number;
  completed: boolean;
  context: PlaybackContext | null;
}

interface ArtistListenStat {
  name: string;
  plays: number;
  listenMs: number;
  lastPlayedAt: number;
}

interface SongListenStat extends ArtistListenStat {
  key: string;
  artist: string;
  cover: string;
  source: string;
  completed: number;
}

interface ListenStats {
  /** Newest first, one record a song. */
  history: ListenRecord[];
  songs: Record<string, SongListenStat>;
  artists: Record<string, ArtistListenStat>;
  updatedAt: number;
}

interface ListenDayTotals {
  listenMs: number;
  sessions: number;
  completed: number;
}

interface ListenRollup {
  version: 2;
  totalListenMs: number;
  sessions: number;
  /** By local date, like 2024-03-07. */
  daily: Record<string, ListenDayTotals>;
  updatedAt: number;
}

interface HomeListenSummary {
  recent: ListenRecord | null;
  topSong: SongListenStat | null;
  topArtist: ArtistListenStat | null;
  totalPlays: number;
}

var listenSessionSerial = 0;

// ---- The session ----

/** Opens the session of a song that has started to sound. */
function beginListenSession(song?: Song | null, context?: PlaybackContext | null): void {
  if (!song) return;
  const snapshot = listenSongSnapshot(song);
  if (!snapshot.key) return;
  if (listenSession && listenSession.key !== snapshot.key) finalizeListenSession(false);
  const now = Date.now();
  listenSession = {
    sessionId: createListenSessionId(),
    key: snapshot.key,
    song: snapshot,
    context: context ?? activeRadioContext ?? null,
    startedAt: now,
    lastWallAt: now,
    lastAudioTime: audio?.currentTime || 0,
    listenMs: 0,
    maxProgress: 0,
  };
}

function listenSongSnapshot(song: Song): ListenSongSnapshot {
  const album = typeof song.album === 'object' ? song.album : null;
  return {
    key: queueItemKey(song),
    id: firstPresent(song.id) ?? '',
    mid: firstPresent(song.mid, song.songmid) ?? '',
    mediaMid: firstPresent(song.mediaMid, song.media_mid) ?? '',
    hash: firstPresent(song.hash, song.fileHash, song.audioHash) ?? '',
    mixSongId: firstPresent(song.mixSongId, song.mix_song_id) ?? '',
    albumId: firstPresent(song.albumId, song.album_id, album?.id) ?? '',
    providerSongId: firstPresent(song.providerSongId, song.provider_song_id) ?? '',
    spotifyId: firstPresent(song.spotifyId, song.spotify_id) ?? '',
    uri: firstPresent(song.spotifyUri, song.uri) ?? '',
    type: song.type || 'song',
    sourceKey: song.source || song.provider || '',
    name: song.name || song.title || '未知歌曲',
    artist: song.artist || '',
    cover: listenCoverSrc(song),
    source: songSourceLabel(song),
    provider: song.provider || song.source || song.type || '',
    resolvedPlaybackProvider:
      song.resolvedPlaybackProvider || song.playbackProvider || song.audioProvider || song.providerResolved || '',
    duration: Number(song.duration) || 0,
  };
}

// A custom cover is a whole picture. Copied into every record it would fill the storage; the song's key finds it again.
function listenCoverSrc(song: Song): string {
  const cover = songCoverSrc(song, 220);
  return isInlineCoverSrc(cover) ? coverUrlWithSize(song.cover, 220) : cover;
}

function createListenSessionId(): string {
  try {
    if (crypto.randomUUID) return crypto.randomUUID();
    const bytes = crypto.getRandomValues(new Uint8Array(16));
    bytes[6] = (bytes[6] & 0x0f) | 0x40;
    bytes[8] = (bytes[8] & 0x3f) | 0x80;
    const hex = Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('');
    return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
  } catch {
    const random = Math.random().toString(36).slice(2, 12);
    return `mr-${Date.now().toString(36)}-${(++listenSessionSerial).toString(36)}-${random}`;
  }
}

/** Keeps the session in step with the track that sounds. */
function updateListenStatsTick(force?: boolean): void {
  if (!audio?.duration || audio.paused) return;
  const song = currentCoverSong();
  if (!song) return;
  const currentKey = queueItemKey(song);
  // A song taken out of the queue plays on: its time isn't that of the item in its place.
  const soundingKey = audio.__vorlaneQueueItemKey || currentKey;
  if (listenSession?.key !== soundingKey) {
    if (soundingKey !== currentKey) return;
    beginListenSession(song, activeRadioContext);
  }
  tickListenSessionSnapshot(listenSession, force);
}

/** Time counts while the position moves on, and never faster than the clock: a seek adds nothing of its own. */
function tickListenSessionSnapshot(session: ListenSession | null, force?: boolean): void {
  if (!session || !audio?.duration || audio.paused) return;
  const now = Date.now();
  const position = audio.currentTime || 0;
  const audioDelta = Math.max(0, position - session.lastAudioTime) * 1000;
  const wallDelta = Math.max(0, now - session.lastWallAt);
  let delta = audioDelta && Math.min(audioDelta, wallDelta || audioDelta, MAX_LISTEN_STEP_MS);
  if (force && !delta) delta = Math.min(wallDelta, MAX_FORCED_LISTEN_STEP_MS);
  session.listenMs += delta;
  session.lastWallAt = now;
  session.lastAudioTime = position;
  session.maxProgress = Math.max(session.maxProgress, position / audio.duration);
}

/** Ends the open session, and keeps and reports it when it was an effective listen. */
function finalizeListenSession(completed: boolean): void {
  const session = listenSession;
  if (!session) return;
  tickListenSessionSnapshot(session, true);
  const lengthKnown = !!audio?.duration;
  const durationMs =
    lengthKnown && Number.isFinite(audio!.duration)
      ? Math.round(audio!.duration * 1000)
      : listenSnapshotDurationMs(session.song);
  listenSession = null;

  const effective =
    completed ||
    session.listenMs >= EFFECTIVE_LISTEN_MS ||
    session.maxProgress >= EFFECTIVE_LISTEN_PROGRESS ||
    (!lengthKnown && session.listenMs >= EFFECTIVE_LISTEN_UNKNOWN_LENGTH_MS);
  if (!effective) return;

  const { duration, ...song } = session.song;
  const record: ListenRecord = {
    sessionId: session.sessionId,
    ...song,
    playedAt: Date.now(),
    listenMs: Math.round(session.listenMs),
    completed: !!completed,
    context: storableListenContext(session.context),
  };
  // Counts go on from what other tabs have counted.
  catchUpWithOtherTabs(HOME_LISTEN_STATS_KEY);
  addToListenStats(record);
  recordListenRollupV2(record);
  saveListenStatsState();
  reportListenSession(record, session, durationMs);
  if (emptyHomeActive) renderHomeDiscover();
}

function listenSnapshotDurationMs(song: ListenSongSnapshot): number {
  return Math.round(longMixDurationFromSong(song) * 1000);
}

// One context that can't be written as JSON would keep the whole history from being stored.
function storableListenContext(context: PlaybackContext | null): PlaybackContext | null {
  try {
    JSON.stringify(context);
    return context;
  } catch {
    return null;
  }
}

// ---- History and totals ----

function addToListenStats(record: ListenRecord): void {
  const { history, songs, artists } = listenStatsState;
  listenStatsState.history = trimListenHistory([record, ...history.filter(old => old && old.key !== record.key)]);

  const { key, name, artist, cover, source } = record;
  const song = (songs[key] ??= {
    key,
    name,
    artist,
    cover,
    source,
    plays: 0,
    listenMs: 0,
    completed: 0,
    lastPlayedAt: 0,
  });
  song.name = name;
  song.artist = artist;
  song.cover = cover || song.cover || '';
  song.source = source || song.source || '';
  if (record.completed) song.completed = (song.completed || 0) + 1;
  countListen(song, record);

  for (const part of artist.split(/[/,、&]/)) {
    const artistName = part.trim();
    if (!artistName) continue;
    countListen((artists[artistName] ??= { name: artistName, plays: 0, listenMs: 0, lastPlayedAt: 0 }), record);
  }
}

function countListen(stat: ArtistListenStat, { listenMs, playedAt }: ListenRecord): void {
  stat.plays = (stat.plays || 0) + 1;
  stat.listenMs = (stat.listenMs || 0) + listenMs;
  stat.lastPlayedAt = playedAt;
}

function trimListenHistory(history: ListenRecord[]): ListenRecord[] {
  return history.slice(0, 180);
}

/** The core reads the statistics with it before this module has started. */
function loadListenStatsState(stored = readStoredJson(HOME_LISTEN_STATS_KEY)): ListenStats {
  const texts = 'key mid mediaMid hash spotifyId uri type sourceKey name artist cover source provider'.split(' ');
  const numbers = ['plays', 'listenMs', 'playedAt', 'lastPlayedAt'];
  const types = Object.fromEntries([
    ...texts.map(field => [field, 'string']),
    ...numbers.map(field => [field, 'number']),
  ]);
  const isReadable = (value: unknown) => hasFieldTypes(value, types);
  // Artists can be called anything, "constructor" too: the maps have no prototype.
  const mapOf = <T>(stored: unknown): Record<string, T> => {
    const readable = Object.entries(plainRecord(stored)).filter(([, stat]) => isReadable(stat));
    return Object.assign(Object.create(null), Object.fromEntries(readable));
  };
  return {
    history: Array.isArray(stored?.history) ? trimListenHistory(stored.history.filter(isReadable)) : [],
    songs: mapOf(stored?.songs),
    artists: mapOf(stored?.artists),
    updatedAt: Number(stored?.updatedAt) || 0,
  };
}

function saveListenStatsState(): void {
  listenStatsState.updatedAt = Date.now();
  saveSharedRecord(HOME_LISTEN_STATS_KEY);
}

/** What the home screen tells about the user's listening. */
function homeListenSummary(): HomeListenSummary {
  const { history, songs } = listenStatsState;
  return {
    recent: history[0] ?? null,
    topSong: mostPlayedSong(),
    topArtist: topListenArtist(),
    totalPlays: Object.values(songs).reduce((sum, { plays }) => sum + (plays || 0), 0),
  };
}

function mostPlayedSong(): SongListenStat | null {
  return mostListened(listenStatsState.songs);
}

function topListenArtist(): ArtistListenStat | null {
  const { [LOCAL_FILE_ARTIST]: _files, ...artists } = listenStatsState.artists;
  return mostListened(artists);
}

// Of equals, the one that was first heard.
function mostListened<T extends ArtistListenStat>(stats: Record<string, T>): T | null {
  const ranked = Object.values(stats).sort(
    (a, b) => b.plays - a.plays || b.listenMs - a.listenMs || b.lastPlayedAt - a.lastPlayedAt,
  );
  return ranked[0] ?? null;
}

// ---- Days ----

function recordListenRollupV2(record: ListenRecord): void {
  try {
    const rollup = loadListenRollupV2();
    const dayKey = listenDayKey(record.playedAt);
    const day = rollup.daily[dayKey];
    rollup.totalListenMs += record.listenMs;
    rollup.sessions++;
    rollup.daily[dayKey] = {
      listenMs: Math.max(0, Number(day?.listenMs) || 0) + record.listenMs,
      sessions: (Number(day?.sessions) || 0) + 1,
      completed: (Number(day?.completed) || 0) + (record.completed ? 1 : 0),
    };
    rollup.updatedAt = Date.now();
    saveStoredJson(HOME_LISTEN_ROLLUP_V2_KEY, rollup);
  } catch {} // the sums are a luxury
}

function loadListenRollupV2(): ListenRollup {
  const stored = readStoredJson(HOME_LISTEN_ROLLUP_V2_KEY);
  if (!stored) return emptyListenRollupV2();
  const { daily } = stored;
  return {
    version: 2,
    totalListenMs: Math.max(0, Number(stored.totalListenMs) || 0),
    sessions: Math.max(0, Number(stored.sessions) || 0),
    daily: plainRecord(daily),
    updatedAt: Number(stored.updatedAt) || 0,
  };
}

function emptyListenRollupV2(): ListenRollup {
  return { version: 2, totalListenMs: 0, sessions: 0, daily: {}, updatedAt: 0 };
}

/** The local date of a time, like 2026-12-19; without one, today's. */
function listenDayKey(timestamp?: number): string {
  const date = new Date(timestamp || Date.now());
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

// ---- The report ----

/** Sent once, even while the page closes. Nobody waits for the answer. */
function reportListenSession(record: ListenRecord | null, session: ListenSession | null, durationMs: number): void {
  if (!record || !session) return;
  const { cover, source, provider, duration, ...identity } = session.song;
  const body = {
    sessionId: record.sessionId,
    provider: listenReportProvider(session.song),
    song: identity,
    listenMs: record.listenMs,
    durationMs: Math.max(0, durationMs),
    completed: record.completed,
    context: record.context,
  };
  fetch(vorlaneApiUrl('/api/listen/report'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    keepalive: true,
    signal: AbortSignal.timeout(LISTEN_REPORT_TIMEOUT_MS),
  }).catch(() => {});
}

function listenReportProvider(song: Partial<ListenSongSnapshot>): string {
  const key = (song.provider || song.sourceKey || song.resolvedPlaybackProvider || '').trim().toLowerCase();
  return key === 'song' || key === 'music' ? 'netease' : key;
}

shareRecord(HOME_LISTEN_STATS_KEY, {
  read: loadListenStatsState,
  get: () => listenStatsState,
  set: stats => {
    listenStatsState = stats;
    if (emptyHomeActive) renderHomeDiscover();
  },
});
