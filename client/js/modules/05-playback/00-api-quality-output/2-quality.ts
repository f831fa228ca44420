// At which quality streams are asked for: the user's preference for each service, the ceilings that tracks have shown,
// and the quality chip with its menu. Owns `playbackQualityPrefs`, `playbackQuality` and `playbackQualityRuntimeCaps`.

/** A level for each service. */
type PlaybackQualityPreference = Record<ServiceKey, string>;

/** A service delivered less than was asked for: it isn't asked for more again until the player restarts. */
interface PlaybackQualityCap {
  provider: ServiceKey;
  /**
   * Always a normalized level, since `markPlaybackQualityRuntimeCap` converts the service's word
   * before it stores the record.
   */
  ceiling: string;
  reason: string;
  /**
   * Milliseconds since the epoch.
   */
  at: number;
}

/**
 * The menu markup last written to the page. `updatePlaybackQualityUi` compares against this string
 * and not against `innerHTML`, which a browser may write back differently.
 */
var qualityOptionsMarkup = '';

// ---- Levels. The stored preference is read before this module has started: no constants here ----

/** One of "standard", "exhigh", "lossless", "hires" and "jymaster", from any name that a service has for it. */
function normalizePlaybackQuality(value: unknown): string {
  // `String` lets null, undefined and numbers through without an error; they match no case and end
  // as "hires".
  switch (String(value).toLowerCase()) {
    case 'jymaster':
    case 'master':
    case 'svip':
      return 'jymaster';
    case 'lossless':
    case 'flac':
    case 'sq':
      return 'lossless';
    case 'exhigh':
    case 'high':
    case '320k':
    case 'hq':
      return 'exhigh';
    case 'standard':
    case 'normal':
    case 'std':
      return 'standard';
    default:
      // Covers "hires" itself and every unknown or missing word, so callers always get one of the
      // five levels.
      return 'hires';
  }
}

/** QQ Music has no master level. */
function normalizePlaybackQualityForProvider(value: unknown, provider?: ServiceKey): string {
  // Normalized first, so that aliases such as "master" or "svip" are lowered for QQ Music too.
  const level = normalizePlaybackQuality(value);
  return level === 'jymaster' && provider === 'qq' ? 'hires' : level;
}

/**
 * Ranks run from 1 for "standard" to 5 for "jymaster". 0 can't occur, because normalizing yields
 * only words of this list. "sq" becomes "lossless" and ranks 3; for QQ Music "jymaster" ranks 4,
 * the same as "hires".
 */
function playbackQualityRank(value: unknown, provider?: ServiceKey): number {
  const levels = ['standard', 'exhigh', 'lossless', 'hires', 'jymaster'];
  return levels.indexOf(normalizePlaybackQualityForProvider(value, provider)) + 1;
}

/**
 * Both sides are ranked for the same service, so "hires" in answer to "jymaster" is no downgrade
 * at QQ Music (4 and 4), but is one at NetEase (4 and 5).
 */
function playbackQualityWasDowngraded(requested: unknown, resolved: unknown, provider?: ServiceKey): boolean {
  return playbackQualityRank(resolved, provider) < playbackQualityRank(requested, provider);
}

/**
 * Hands out the shared table's own list, not a copy, so callers must not change it.
 */
function playbackQualityOptions(provider?: ServiceKey): PlaybackQualityOption[] {
  return PLAYBACK_QUALITY_OPTIONS[normalizeAccountProviderKey(provider)];
}

// ---- The user's preference ----

function readPlaybackQualityPreference(): PlaybackQualityPreference {
  // Earlier versions kept one level word for all services.
  const word = readPreferenceText(PLAYBACK_QUALITY_STORE_KEY)?.trim();
  // A stored record starts with a brace; other text, except "null", is taken for a level word.
  const isWord = word && word !== 'null' && !word.startsWith('{');
  // A lone word is given to three services, and the others get their defaults. "jymaster" thus
  // stays for NetEase and Kugou and becomes "hires" for QQ Music.
  return normalizePlaybackQualityPreference(
    isWord ? { netease: word, qq: word, kugou: word } : readStoredJson(PLAYBACK_QUALITY_STORE_KEY),
  );
}

/**
 * Accepts anything that was stored, null included. A missing or empty level falls back to the
 * service's default, an unknown word to "hires", and services outside `ACCOUNT_PROVIDER_KEYS`
 * aren't taken over from the stored record.
 */
function normalizePlaybackQualityPreference(stored: any): PlaybackQualityPreference {
  // A copy, or the loop would overwrite the defaults themselves.
  const prefs = { ...PLAYBACK_QUALITY_DEFAULTS };
  for (const provider of ACCOUNT_PROVIDER_KEYS) {
    prefs[provider] = normalizePlaybackQualityForProvider(stored?.[provider] || prefs[provider], provider);
  }
  return prefs;
}

/**
 * Passes only the key, so `playbackQualityPrefs` must hold the new levels before this is called.
 */
function savePlaybackQualityPreference(): void {
  saveSharedRecord(PLAYBACK_QUALITY_STORE_KEY);
}

function getProviderPlaybackQuality(provider?: ServiceKey): string {
  const key = normalizeAccountProviderKey(provider);
  // The default also serves while `playbackQualityPrefs` isn't filled yet.
  return normalizePlaybackQualityForProvider(playbackQualityPrefs?.[key] || PLAYBACK_QUALITY_DEFAULTS[key], key);
}

/** Here and below, a service that doesn't exist counts as NetEase: tools name them, too. */
function setProviderPlaybackQuality(provider: ServiceKey, value: unknown): void {
  const key = normalizeAccountProviderKey(provider);
  playbackQuality = normalizePlaybackQualityForProvider(value, key);
  // Builds a new record in which later parts win: defaults, then the known levels, then the new
  // one. Each service with a default keeps a level even if nothing was known before.
  playbackQualityPrefs = { ...PLAYBACK_QUALITY_DEFAULTS, ...playbackQualityPrefs, [key]: playbackQuality };
  savePlaybackQualityPreference();
}

function currentPlaybackQualityProvider(): ServiceKey {
  return songProviderKey(playQueue[currentIdx]);
}

// ---- A track's ceiling ----

function playbackQualityTrackKey(song: Song, provider = songProviderKey(song)): string {
  // The order of the fields is part of the key: the same track must be looked up with the same
  // fields that it was marked with, or its ceiling isn't found.
  const id = firstPresent(
    song.id,
    song.mid,
    song.songmid,
    song.hash,
    song.fileHash,
    song.audioHash,
    song.providerSongId,
  );
  // Stands in when the song has no id at all: title, artist and album together.
  const byName = [song.name || song.title || '', song.artist || '', songAlbumTitle(song)].join('|');
  const media = firstPresent(
    song.mediaMid,
    song.media_mid,
    song.albumAudioId,
    song.album_audio_id,
    song.mixSongId,
    song.mix_song_id,
  );
  // A NetEase song with id 123 and no media id gives "netease:123:". The service comes first
  // because ids of different services may be equal.
  return [normalizeAccountProviderKey(provider), id ?? byName, media ?? ''].map(part => String(part).trim()).join(':');
}

function playbackQualityRuntimeCapForSong(song?: Song | null, provider?: ServiceKey): PlaybackQualityCap | null {
  // An undefined provider makes the key fall back to the song's own service. No song and no known
  // ceiling both give null.
  return (song && playbackQualityRuntimeCaps[playbackQualityTrackKey(song, provider)]) || null;
}

/**
 * An empty string means that no ceiling is known; callers test for that before they compare.
 */
function playbackQualityCapValue(song?: Song | null, provider?: ServiceKey): string {
  const cap = playbackQualityRuntimeCapForSong(song, provider);
  return cap ? normalizePlaybackQualityForProvider(cap.ceiling, provider ?? cap.provider) : '';
}

function playbackQualityAboveCap(value: unknown, provider: ServiceKey, cap: string): boolean {
  // The test for an empty ceiling is needed: ranked, it would count as "hires" and wrongly forbid
  // "jymaster". A level equal to the ceiling isn't above it.
  return !!cap && playbackQualityRank(value, provider) > playbackQualityRank(cap, provider);
}

/** The requested level, else the preferred one, but never above the track's ceiling. */
function effectivePlaybackQualityForSong(
  song?: Song | null,
  provider = songProviderKey(song),
  requested?: string,
): string {
  const level = normalizePlaybackQualityForProvider(requested || getProviderPlaybackQuality(provider), provider);
  const cap = playbackQualityCapValue(song, provider);
  // With a ceiling of "exhigh", a wish for "hires" (4 over 2) becomes "exhigh", while "standard"
  // stays as it is.
  return playbackQualityAboveCap(level, provider, cap) ? cap : level;
}

/** The level that a stream request for the song asks for. `override` stands in for the user's preference. */
function requestedPlaybackQuality(song: Song, override?: string): string {
  const provider = songProviderKey(song);
  let level = normalizePlaybackQualityForProvider(override || getProviderPlaybackQuality(provider), provider);
  // Membership is applied before the ceiling. Without SVIP "jymaster" becomes "hires", and a track
  // whose ceiling is "lossless" then lowers that further. The stored preference stays untouched.
  if (provider === 'netease' && level === 'jymaster' && !hasProviderSvip('netease', loginStatus)) level = 'hires';
  return effectivePlaybackQualityForSong(song, provider, level);
}

/** Remembers what the service gave at most. True when that is less than was known. */
function markPlaybackQualityRuntimeCap(
  song: Song | null | undefined,
  provider: ServiceKey | undefined,
  ceiling: string | undefined,
  label = '',
): boolean {
  if (!song || !ceiling) return false;
  const service = normalizeAccountProviderKey(provider || songProviderKey(song));
  const level = normalizePlaybackQualityForProvider(ceiling, service);
  const known = playbackQualityCapValue(song, service);
  // A ceiling only ever sinks. With "lossless" known, a report of "hires" or again "lossless"
  // changes nothing, and "exhigh" replaces it. The first report for a track is kept whatever its
  // level.
  if (known && !playbackQualityAboveCap(known, service, level)) return false;
  playbackQualityRuntimeCaps[playbackQualityTrackKey(song, service)] = {
    provider: service,
    ceiling: level,
    reason: label,
    at: Date.now(),
  };
  // The marked song may be the current one, whose chip and menu then have to show the new limit.
  updatePlaybackQualityUi();
  return true;
}

// ---- Levels in words ----

function playbackQualityLabels(value: unknown, provider = currentPlaybackQualityProvider()): [string, string] {
  const service = normalizeAccountProviderKey(provider);
  // These two services have one label for all levels and must return here, as the table below has
  // no entry for them.
  if (service === 'qishui') return ['汽水音质', 'QS'];
  if (service === 'spotify') return ['Spotify 匹配源', 'SP'];
  // Each pair holds the long label for menus and messages, then the short one for the chip.
  const labels: Record<'netease' | 'qq' | 'kugou', Record<string, [string, string]>> = {
    netease: {
      jymaster: ['超清母带', '母带'],
      hires: ['高清臻音', '臻音'],
      lossless: ['无损', 'SQ'],
      exhigh: ['极高', 'HQ'],
      standard: ['标准', 'STD'],
    },
    qq: {
      hires: ['Hi-Res FLAC', 'QQ Hires'],
      lossless: ['无损 FLAC', 'QQ SQ'],
      exhigh: ['320k MP3', 'QQ 320'],
      standard: ['128k MP3', 'QQ 128'],
    },
    kugou: {
      jymaster: ['酷狗无损', 'KG SQ'],
      hires: ['酷狗 Hi-Res', 'KG Hires'],
      lossless: ['酷狗无损', 'KG SQ'],
      exhigh: ['酷狗 320k', 'KG 320'],
      standard: ['酷狗 128k', 'KG 128'],
    },
  };
  // QQ Music needs no "jymaster" entry, because normalizing has already turned that level into
  // "hires".
  return labels[service][normalizePlaybackQualityForProvider(value, service)];
}

function playbackQualityLabel(value: unknown, provider?: ServiceKey): string {
  return playbackQualityLabels(value, provider)[0];
}

function playbackQualityShortLabel(value: unknown, provider?: ServiceKey): string {
  return playbackQualityLabels(value, provider)[1];
}

/** Takes bits per second. */
function playbackBitrateLabel(bitrate: unknown): string {
  const rate = Number(bitrate);
  // Written this way round so that NaN, from a missing or unreadable bitrate, is turned away along
  // with zero and negative numbers.
  if (!(rate > 0)) return '';
  if (rate < 1e6) return `${Math.round(rate / 1000)} kbps`;
  // 1411000 gives "1.41 Mbps" and 4608000 gives "4.6 Mbps". Only a fraction made wholly of zeros
  // is dropped: 2000000 gives "2 Mbps", but 1500000 keeps "1.50".
  return `${(rate / 1e6).toFixed(rate >= 2e6 ? 1 : 2).replace(/\.0+$/, '')} Mbps`;
}

function playbackResolvedQualityText(data?: SongUrlReply | null, provider?: ServiceKey): string {
  const service = normalizeAccountProviderKey(provider || data?.provider || currentPlaybackQualityProvider());
  // For QQ Music the reply's own wording goes before the label of its level.
  const named = service === 'qq' && data?.quality;
  // A reply without a level is described by the preference, so the text then tells what was
  // wanted, not what was delivered.
  const label = named || playbackQualityLabel(data?.level || getProviderPlaybackQuality(service), service);
  const bitrate = playbackBitrateLabel(data?.br);
  return bitrate ? `${label} · ${bitrate}` : label;
}

// ---- The chip and its menu ----

function updatePlaybackQualityUi(): void {
  const provider = currentPlaybackQualityProvider();
  const song = playQueue[currentIdx];
  const cap = playbackQualityCapValue(song, provider);
  const capLabel = cap && playbackQualityLabel(cap, provider);
  // `playbackQuality` mirrors the preference of the current track's service, so it has to be set
  // anew whenever that service may have changed.
  playbackQuality = getProviderPlaybackQuality(provider);
  const hasSvip = provider === 'netease' && hasProviderSvip('netease', loginStatus);
  const lacksSvip = provider === 'netease' && !hasSvip;
  const effective = effectivePlaybackQualityForSong(song, provider);
  // `effectivePlaybackQualityForSong` knows ceilings but not memberships. This repeats the step
  // down that `requestedPlaybackQuality` makes, so that the chip shows the level that will be
  // asked for.
  const shown = lacksSvip && effective === 'jymaster' ? 'hires' : effective;

  const prefixes: Record<ServiceKey, string> = {
    netease: '网易云音质: ',
    qq: 'QQ 音质: ',
    kugou: '酷狗音质: ',
    qishui: '汽水音质: ',
    spotify: 'Spotify 匹配源: ',
  };
  const button = document.getElementById('quality-btn')!;
  document.getElementById('quality-btn-label')!.textContent = playbackQualityShortLabel(shown, provider);
  button.title =
    prefixes[provider] +
    playbackQualityLabel(shown, provider) +
    (lacksSvip && playbackQuality === 'jymaster' ? ' · 超清母带需网易云 SVIP' : '') +
    (cap ? ` | 当前歌曲最高: ${capLabel}` : '');

  const markup = playbackQualityOptions(provider)
    .map(({ key, title, sub, svip }) => {
      const capLocked = playbackQualityAboveCap(key, provider, cap);
      const locked = capLocked || (!!svip && !hasSvip);
      // The keys are the class names. The mark for the active option follows the shown level, so a
      // preference for "jymaster" without SVIP marks "hires".
      const states = { 'svip-only': svip, 'cap-locked': capLocked, locked, active: key === shown };
      const classes = ['quality-option', ...Object.keys(states).filter(name => states[name as keyof typeof states])];
      let tooltip = playbackQualityLabel(key, provider);
      // The ceiling is named first where both reasons apply, since a membership wouldn't unlock
      // the level for this track.
      if (capLocked) tooltip = `当前歌曲最高: ${capLabel}`;
      else if (locked) tooltip = '需要网易云 SVIP 账号';
      return (
        `<button type="button" class="${classes.join(' ')}" data-quality="${key}" data-svip="${svip ? 1 : 0}" ` +
        `title="${escHtml(tooltip)}"${locked ? ' disabled' : ''} onclick="setPlaybackQuality(this.dataset.quality)">` +
        `${escHtml(title)}<small>${escHtml(capLocked ? `当前最高 ${capLabel}` : sub)}</small></button>`
      );
    })
    .join('');
  // An unchanged menu stays: it may be under the pointer.
  if (markup === qualityOptionsMarkup) return;
  qualityOptionsMarkup = markup;
  document.getElementById('quality-option-list')!.innerHTML = markup;
}

/** The menu's choice: kept for the service, and heard at once when a track plays. */
function setPlaybackQuality(value: unknown): void {
  const provider = currentPlaybackQualityProvider();
  const level = normalizePlaybackQualityForProvider(value, provider);
  const cap = playbackQualityCapValue(playQueue[currentIdx], provider);
  // Checked here as well as in the menu, because a caller can pass any value. A refused choice
  // returns before anything is stored.
  if (playbackQualityAboveCap(level, provider, cap)) {
    const capLabel = playbackQualityLabel(cap, provider);
    showSourceFallbackNotice('音质已锁定上限', `当前歌曲最高可播 ${capLabel}，更高档位已禁用。`);
    updatePlaybackQualityUi();
    return;
  }
  if (provider === 'netease' && level === 'jymaster' && !hasProviderSvip('netease', loginStatus)) {
    if (loginStatus.loggedIn) {
      showToast('超清母带需要网易云 SVIP');
    } else {
      showToast('登录网易云 SVIP 后可用超清母带');
      openProviderLogin('netease');
    }
    return;
  }
  // Stored before the redraw, which reads the preference again.
  setProviderPlaybackQuality(provider, level);
  updatePlaybackQualityUi();
  const control = document.getElementById('quality-control')!;
  control.classList.remove('open');
  control.querySelector<HTMLElement>(':focus')?.blur(); // the menu shows while anything in it has the focus
  // Not awaited: the menu is finished by now, and the function reports its own failures.
  applyPlaybackQualityToCurrentTrack(level, provider);
}

function canReloadCurrentTrackForQuality(): boolean {
  const song = playQueue[currentIdx];
  // Also guarantees that `audio` exists for the caller, which reads its position without a further
  // check.
  if (!song || songOutOfQueue || !isMediaPlaying(audio)) return false;
  if (isLocalSong(song)) return false;
  return ['netease', 'qq', 'kugou'].includes(songProviderKey(song));
}

async function applyPlaybackQualityToCurrentTrack(level?: string, provider?: ServiceKey): Promise<void> {
  const service = provider || currentPlaybackQualityProvider();
  const quality = level || getProviderPlaybackQuality(service);
  const label = playbackQualityLabel(quality, service);
  if (!canReloadCurrentTrackForQuality()) {
    showToast(`音质偏好: ${label} · 下次播放生效`);
    return;
  }
  // Read before the restart, which would lose the place in the track.
  const position = audio!.currentTime;
  showToast(`正在切换音质: ${label}`);
  try {
    const plays = await playQueueAt(currentIdx, {
      qualityOverride: quality,
      qualitySwitch: true,
      resumeAt: Number.isFinite(position) ? position : 0,
      preserveHomeState: true,
    });
    if (!plays) return;
    // The restart has dropped what was being prepared for the next song.
    scheduleTamskethAutoMixPrepare(trackSwitchToken, currentIdx, tamskethAutoMixPostSwitchDelay());
    scheduleQueueBeatPrefetch();
  } catch (error) {
    console.warn('[QualitySwitch]', error);
    // The preference isn't rolled back: `setPlaybackQuality` stored it before the reload began.
    showToast('音质切换失败，已保留偏好');
  } finally {
    // Runs after success, after a failure and after the early return above.
    forcePlaybackControlsInteractive();
  }
}

function toggleQualityPanel(event?: Event): void {
  // Otherwise a click on something outside the control would go on to the document's listener,
  // which would close the menu at once.
  event?.stopPropagation();
  document.getElementById('quality-control')?.classList.toggle('open');
}

function bindQualityControl(): void {
  const control = document.getElementById('quality-control');
  if (control) {
    // A finger enters with its press, which then would close the menu again.
    control.addEventListener('pointerenter', event => {
      if (event.pointerType !== 'touch') control.classList.add('open');
    });
    control.addEventListener('pointerleave', () => {
      // The delay lets the pointer slip off briefly: the menu closes only if the pointer isn't
      // back after 260 ms.
      setTimeout(() => control.matches(':hover') || control.classList.remove('open'), 260);
    });
    document.addEventListener('click', event => {
      if (!control.contains(event.target as Node)) control.classList.remove('open');
    });
  }
  updatePlaybackQualityUi();
}

shareRecord(PLAYBACK_QUALITY_STORE_KEY, {
  read: normalizePlaybackQualityPreference,
  get: () => playbackQualityPrefs,
  // Redraws but doesn't save, and takes the levels as given; normalizing is left to `read`.
  set: prefs => {
    playbackQualityPrefs = prefs;
    updatePlaybackQualityUi();
  },
});
