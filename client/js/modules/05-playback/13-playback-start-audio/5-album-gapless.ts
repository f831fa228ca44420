// Albums without gaps: while a track plays, the next one is loaded on a second element, which 6-album-gapless-mix.ts
// mixes in and hands over. What was prepared is dropped as soon as the queue or the track has changed. Owns
// `albumGaplessState`.

interface AlbumGaplessPreload {
  // The queue entry, the track start that it was made in, and the state's serial then.
  index: number;
  key: string;
  token: number;
  serial: number;

  // What will sound: the entry itself or another service's copy.
  song: Song;
  data: SongUrlReply;
  proxyAudioUrl: string;
  media: HTMLAudioElement;

  // The muted run-up before the end.
  prerollStarted: boolean;
  prerollPending: boolean;
  prerollPlaying: boolean;
  prerollFailed: boolean;

  // The outgoing track's position at the last look, and since when its tail is silent (0: it isn't).
  position: number;
  quietSince: number;
  directQuietSince: number;

  // The mix: what it leaves and why. While it runs, the outgoing element's end starts nothing.
  mixPending: boolean;
  mixStarted: boolean;
  releaseReason: string;
  transitionToken: number;
  transitionIndex: number;
  previousAudio: HTMLAudioElement | null;
  previousAudioOnEnded: HTMLMediaElement['onended'];
  fadeFrame: number;
  fadeWatchdogTimer: number;
  fadeResolve: ((completed: boolean) => void) | null;
  fadeCompleted: boolean;
  handoffTimer: number;
}

/** How an album's next track starts by itself. */
const ALBUM_GAPLESS_START: PlayQueueOptions = {
  skipShuffleOrder: true,
  suppressPlayFailureNotice: true,
  preserveHomeState: true,
};
const ALBUM_GAPLESS_RESTORE_MS = 120;

// ---- Which songs belong together ----

/** '' when the song has no album that can be told from others. */
function albumGaplessSongKey(song?: Song | null): string {
  if (!song) return '';
  if (song.__albumGaplessKey) return String(song.__albumGaplessKey);
  const provider = songProviderKey(song);
  const ids: Partial<Record<ServiceKey, string | number>> = {
    qq: song.albumMid || song.albummid || song.album_mid,
    spotify: song.albumId || song.spotifyAlbumId,
    netease: song.albumId || song.album_id,
    kugou: song.albumId || song.album_id,
  };
  return ids[provider] ? `${provider}:${ids[provider]}` : '';
}

/** Lets another service's copy stand for the song in its album. */
function keepAlbumPlace(copy: Song, song: Song): void {
  copy.__albumGaplessKey = albumGaplessSongKey(song);
  copy.__albumTrackIndex = song.__albumTrackIndex;
}

function albumGaplessCoverKey(song?: Song | null): string {
  return String(song?.customCover || song?.cover || song?.picUrl || song?.albumCover || song?.coverUrl || '').trim();
}

function albumGaplessSameAlbumCover(previous?: Song | null, next?: Song | null): boolean {
  const album = albumGaplessSongKey(previous);
  const cover = albumGaplessCoverKey(previous);
  return !!album && !!cover && album === albumGaplessSongKey(next) && cover === albumGaplessCoverKey(next);
}

/** Whether the queue entry leads into the next one without a gap. */
function albumGaplessQueueCanAdvance(index: number): boolean {
  const { enabled, albumKey } = albumGaplessState;
  if (!enabled || !albumKey || playMode === 'single' || !playQueue[index] || !playQueue[index + 1]) return false;
  return albumGaplessSongKey(playQueue[index]) === albumKey && albumGaplessSongKey(playQueue[index + 1]) === albumKey;
}

// ---- The album's switch ----

/** Turns gapless play on for one album, or off. True when it's on and the next track is being prepared. */
function setAlbumGaplessPlaybackContext(
  enabled: boolean,
  context?: { albumKey?: string } | null,
  opts: { userToggle?: boolean } = {},
): boolean {
  const state = albumGaplessState;
  const albumKey = String(context?.albumKey || '');
  if (opts.userToggle && albumKey) state.disabledAlbumKey = enabled ? '' : albumKey;
  state.enabled = enabled && !!albumKey;
  state.albumKey = state.enabled ? albumKey : '';
  if (!state.enabled) {
    dropAlbumGaplessPreload(state.preload);
    return false;
  }
  scheduleAlbumGaplessPreloadForCurrent(trackSwitchToken, 'context-enabled');
  return true;
}

/** On for every album but the one that the user has switched off last. */
function albumGaplessDefaultEnabledForContext(context?: { albumKey?: string } | null): boolean {
  const albumKey = String(context?.albumKey || '');
  const { enabled, disabledAlbumKey } = albumGaplessState;
  return !albumKey || (enabled && albumGaplessState.albumKey === albumKey) || disabledAlbumKey !== albumKey;
}

// ---- Preparing the next track ----

/** True when the next track is ready to be mixed in. Each track start asks for it. */
async function scheduleAlbumGaplessPreloadForCurrent(token: number, _label?: string): Promise<boolean> {
  const state = albumGaplessState;
  const from = currentIdx;
  const index = from + 1;
  if (!albumGaplessQueueCanAdvance(from) || token !== trackSwitchToken) {
    if (!state.handoff) dropAlbumGaplessPreload(state.preload);
    return false;
  }
  const next = playQueue[index];
  const key = queueItemKey(next);
  if (state.preload?.index === index && state.preload.key === key) return true;

  dropAlbumGaplessPreload(state.preload);
  const serial = ++state.serial;
  const isWanted = () =>
    serial === state.serial &&
    token === trackSwitchToken &&
    currentIdx === from &&
    queueItemKey(playQueue[index]) === key &&
    albumGaplessQueueCanAdvance(from);
  try {
    const track = await resolveAlbumGaplessTrack(next);
    if (!track || !isWanted()) return false;
    const media = takeSpareDeck();
    media.volume = 0;
    await applyAudioOutputDevice(media);
    if (!isWanted()) return false;
    const proxyAudioUrl = vorlaneApiUrl(`/api/audio?url=${urlPart(track.data.url!)}`);
    media.src = proxyAudioUrl;
    state.preload = {
      index,
      key,
      token,
      serial,
      ...track,
      proxyAudioUrl,
      media,
      prerollStarted: false,
      prerollPending: false,
      prerollPlaying: false,
      prerollFailed: false,
      position: 0,
      quietSince: 0,
      directQuietSince: 0,
      mixPending: false,
      mixStarted: false,
      releaseReason: '',
      transitionToken: 0,
      transitionIndex: -1,
      previousAudio: null,
      previousAudioOnEnded: null,
      fadeFrame: 0,
      fadeWatchdogTimer: 0,
      fadeResolve: null,
      fadeCompleted: false,
      handoffTimer: 0,
    };
    armAlbumGaplessMonitor(token);
    return true;
  } catch (error) {
    if (serial === state.serial) console.warn('[AlbumGapless] preload failed:', error);
    return false;
  }
}

/** The song with its stream, from another service when its own has none. */
async function resolveAlbumGaplessTrack(song: Song): Promise<{ song: Song; data: SongUrlReply } | null> {
  const data = await resolveAlbumGaplessPlaybackData(song);
  if (data?.url) return { song, data };
  const alternate = await searchAlternatePlatformSong(song);
  if (!alternate) return null;
  keepAlbumPlace(alternate, song);
  const alternateData = await resolveAlbumGaplessPlaybackData(alternate);
  return alternateData?.url ? { song: alternate, data: alternateData } : null;
}

/** The track's end came without a mix: the album goes on all the same. False when the play mode decides. */
function playAlbumGaplessNextOnEnded(token: number): boolean {
  if (!albumGaplessQueueCanAdvance(currentIdx)) return false;
  const next = currentIdx + 1;
  setTimeout(() => {
    if (token === trackSwitchToken) playQueueAt(next, ALBUM_GAPLESS_START).then(tellUntoldPlayFailure);
  }, 0);
  return true;
}

// ---- Letting go of it ----

/** Ends the preparation, under way or ready, and with it a mix. */
function clearAlbumGaplessPreload(_label?: string): void {
  const { preload } = albumGaplessState;
  albumGaplessState.serial++;
  consumeAlbumGaplessPreload(preload);
  disposeAlbumGaplessPreload(preload);
}

/** Takes it out of the state, its stream untouched. */
function consumeAlbumGaplessPreload(preload: AlbumGaplessPreload | null): void {
  clearInterval(albumGaplessState.monitorTimer);
  albumGaplessState.monitorTimer = 0;
  if (albumGaplessState.preload === preload) albumGaplessState.preload = null;
}

function disposeAlbumGaplessPreload(preload: AlbumGaplessPreload | null): void {
  if (!preload) return;
  clearTimeout(preload.handoffTimer);
  preload.mixPending = preload.mixStarted = false;
  preload.fadeResolve?.(false);
  const { previousAudio, previousAudioOnEnded } = preload;
  if (previousAudio && previousAudio === audio && previousAudioOnEnded) previousAudio.onended = previousAudioOnEnded;
  preload.previousAudioOnEnded = null;
  emptyMediaElement(preload.media);
}

/** Gives it up in favour of the track that plays, which gets back the volume that a mix has taken from it. */
function dropAlbumGaplessPreload(preload: AlbumGaplessPreload | null): void {
  if (preload !== albumGaplessState.preload) {
    disposeAlbumGaplessPreload(preload);
    return;
  }
  const outgoing = preload?.previousAudio;
  restoreAlbumGaplessOutgoingIfCurrent(preload);
  clearAlbumGaplessPreload();
  // Its end came during the mix, when it started nothing.
  if (outgoing?.ended && outgoing === audio) outgoing.onended?.(new Event('ended'));
}

function restoreAlbumGaplessOutgoingIfCurrent(
  preload: AlbumGaplessPreload | null,
  durationMs = ALBUM_GAPLESS_RESTORE_MS,
): boolean {
  const media = preload?.previousAudio;
  if (!media || media !== audio || media.paused || media.ended) return false;
  if (preload.transitionToken !== trackSwitchToken || preload.transitionIndex !== currentIdx) return false;
  easeAudioOutputBack(Math.max(80, durationMs));
  return true;
}
