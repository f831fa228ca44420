// Below the cards: what was heard today, what comes next, and three songs picked for the day out of all that the page
// knows. The figures follow the open listening session.

interface TodayListenMetrics {
  listenMs: number;
  // Different songs.
  songCount: number;
  /** '' for none. */
  topArtist: string;
  /** Days in a row, up to today or yesterday. */
  streak: number;
}

interface NextUpInfo {
  song: Song | null;
  /** Its place in the queue. */
  index: number;
  queued: boolean;
}

// What the pick list shows, and the songs behind its buttons.
var homeDashboardDiscoveryFingerprint = '';
var homeDashboardDiscoveryCache: Song[] = [];

// ---- Today ----

function homeDashboardTodayListenMetrics(): TodayListenMetrics {
  const todayStart = new Date().setHours(0, 0, 0, 0);
  const { history } = listenStatsState;
  const today = history.filter(record => record?.playedAt >= todayStart);
  const songs = new Set<unknown>(today.map(({ key, id, name, artist }) => key || id || `${name}|${artist}`));
  // The history has only the last listen of each song.
  const heardLastMs = today.reduce((sum, record) => sum + Math.max(0, record.listenMs || 0), 0);
  let listenMs = Math.max(heardLastMs, Number(loadListenRollupV2().daily[listenDayKey()]?.listenMs) || 0);
  if (listenSession && listenSession.startedAt >= todayStart) {
    listenMs += Math.max(0, listenSession.listenMs || 0);
    if (listenSession.key) songs.add(listenSession.key);
  }
  return { listenMs, songCount: songs.size, topArtist: topArtistOf(today), streak: listenStreak(today.length > 0) };
}

// The one heard longest; of equals, the one heard last.
function topArtistOf(records: ListenRecord[]): string {
  const weights = new Map<string, number>();
  for (const { artist, listenMs } of records) {
    for (const part of String(artist ?? '').split(/[/,、&]/)) {
      const name = part.trim();
      if (name) weights.set(name, (weights.get(name) ?? 0) + Math.max(1, listenMs || 0));
    }
  }
  let top = '';
  for (const [name, weight] of weights) if (weight > (weights.get(top) ?? 0)) top = name;
  return top;
}

function listenStreak(heardToday: boolean): number {
  const days = new Set(
    listenStatsState.history.filter(record => record?.playedAt).map(({ playedAt }) => listenDayKey(playedAt)),
  );
  const day = new Date();
  day.setHours(12, 0, 0, 0); // noon is on its date whatever the clocks change to
  if (heardToday || listenSession) days.add(listenDayKey(day.getTime()));
  else day.setDate(day.getDate() - 1);
  let streak = 0;
  while (days.has(listenDayKey(day.getTime()))) {
    streak++;
    day.setDate(day.getDate() - 1);
  }
  return streak;
}

function homeDashboardListenDurationText(ms: number): string {
  const minutes = Math.floor(Math.max(0, ms || 0) / 60_000);
  if (minutes < 60) return `${minutes} 分钟`;
  const rest = minutes % 60;
  return `${Math.floor(minutes / 60)} 小时${rest ? `${rest} 分` : ''}`;
}

// ---- Next up ----

/** The next item of the queue, in its order; without a queue, the day's first song or a local one. */
function homeDashboardNextQueueInfo(): NextUpInfo {
  if (playQueue.length) {
    const index = (currentIdx + 1) % playQueue.length;
    return { song: playQueue[index], index, queued: true };
  }
  return { song: homeDiscoverState.songs[0] ?? homeDashboardLocalSongs()[0] ?? null, index: 0, queued: false };
}

function renderHomeInsightDock(): void {
  if (!document.getElementById('home-insight-dock')) return;
  const write = (id: string, text: string) => setText(document.getElementById(id), text);
  const { listenMs, songCount, topArtist, streak } = homeDashboardTodayListenMetrics();
  write('home-today-time', homeDashboardListenDurationText(listenMs));
  write('home-today-count', `${songCount} 首`);
  write('home-today-artist', topArtist || '等待记录');
  write('home-today-streak', streak ? `连续聆听 ${streak} 天` : '开始播放后生成');

  const { song } = homeDashboardNextQueueInfo();
  const title = song ? song.name || song.title || '未知歌曲' : '队列里还没有歌曲';
  write('home-next-title', title);
  write('home-next-sub', song ? homeDashboardSubtitle(song) : '点击打开音乐库');
  homeDashboardSetStableBackgroundImage(document.getElementById('home-next-cover'), homeDashboardSongCover(song, 220));
  const label = song ? `播放下一首：${title}` : '打开音乐库';
  const card = document.getElementById('home-next-card');
  if (card && card.ariaLabel !== label) card.ariaLabel = label;
  renderHomeDashboardDiscovery();
}

// ---- Picks ----

/** The day's picks: the same until midnight, as long as the page knows the same songs. */
function homeDashboardDiscoverySongs(): Song[] {
  const playlistSongs = userPlaylists.flatMap(pl => pl?.songs ?? []);
  const known = [homeDiscoverState.songs, playQueue, playlistSongs, playlist, homeDashboardLocalSongs()].flat();
  const byKey = new Map<string, Song>();
  for (const song of known) {
    const key = queueItemKey(song);
    if (key && !byKey.has(key)) byKey.set(key, song);
  }
  const candidates = [...byKey.values()];
  const count = candidates.length;
  if (count <= 3) return candidates;
  const day = homeDashboardDayNumber();
  const step = Math.max(1, Math.floor(count / 3));
  const picks = new Set<Song>();
  for (let i = 0; i < count && picks.size < 3; i++) picks.add(candidates[(day * 17 + i * step + i * 7) % count]);
  // With some counts the steps meet.
  for (let i = 1; picks.size < 3; i++) picks.add(candidates[(day * 17 + i) % count]);
  return [...picks];
}

function renderHomeDashboardDiscovery(): void {
  const list = document.getElementById('home-discovery-list');
  if (!list) return;
  renderHomeDiscoverChip();
  const picks = homeDashboardDiscoverySongs();
  homeDashboardDiscoveryCache = picks;
  const rows = picks.map(song => ({
    key: queueItemKey(song),
    name: song.name || song.title || '',
    artist: homeDashboardSubtitle(song),
    cover: homeDashboardSongCover(song, 180),
  }));
  const fingerprint = rows.map(row => Object.values(row).join('|')).join('||') || 'empty';
  if (fingerprint === homeDashboardDiscoveryFingerprint) return;
  homeDashboardDiscoveryFingerprint = fingerprint;
  list.classList.toggle('is-empty', !rows.length);
  list.innerHTML = rows.length
    ? rows.map(({ name, artist, cover }, i) => homeDiscoverySongHtml(i, name || '未知歌曲', artist, cover)).join('')
    : `<button type="button" class="home-discovery-empty" onclick="openHomeDashboardLibrary()">
        <b>等待你的音乐</b><span>登录平台或导入本地音乐后生成推荐</span>
      </button>`;
}

// Tells of suggestions that are on their way or didn't come; a press asks for them again.
function renderHomeDiscoverChip(): void {
  const { loading, error } = homeDiscoverState;
  const home = document.getElementById('empty-home')!;
  if (home.ariaBusy !== String(loading)) home.ariaBusy = String(loading);
  const chip = document.getElementById('home-discover-chip') as HTMLButtonElement | null;
  if (!chip) return;
  chip.hidden = !loading && !error;
  chip.disabled = loading;
  setText(chip, loading ? '正在读取今日推荐…' : '今日推荐读取失败 · 重试');
}

function homeDiscoverySongHtml(position: number, name: string, artist: string, cover: string): string {
  const style = cover && ` style="${escHtml(`background-image: url("${cssImageUrl(cover)}")`)}"`;
  return `<button type="button" class="home-discovery-song" onclick="playHomeDashboardDiscoverySong(${position})">
    <span class="home-discovery-cover"${style}></span>
    <span class="home-discovery-song-copy">
      <span class="home-discovery-song-name">${escHtml(name)}</span>
      <span class="home-discovery-song-artist">${escHtml(artist)}</span>
    </span>
  </button>`;
}

// ---- Presses ----

function playHomeNextFromDock(): void {
  const { song, index, queued } = homeDashboardNextQueueInfo();
  if (!song) return openHomeDashboardLibrary();
  releaseHome();
  if (queued) {
    forcePlaybackControlsInteractive();
    const context = { type: 'home-next', playlistName: '接下来播放' };
    startFromHome('[HomeDashboardNext]', () => playQueuedSong(index, { manual: true, context }));
    return;
  }
  const context = { type: 'home-next', playlistName: '首页推荐' };
  startFromHome('[HomeDashboardStart]', () => playSongsFromHome([song], 0, 'home-dashboard-next', { context }));
}

/** Makes the picks the queue and plays the one at this position. */
function playHomeDashboardDiscoverySong(position: number): void {
  if (!homeDashboardDiscoveryCache.length) homeDashboardDiscoveryCache = homeDashboardDiscoverySongs();
  const picks = homeDashboardDiscoveryCache;
  if (!picks.length) return openHomeDashboardLibrary();
  releaseHome();
  const context = { type: 'home-discovery', playlistName: '为你挑选' };
  const play = () => playSongsFromHome(picks, position, 'home-dashboard-discovery', { context, scrollCurrent: true });
  startFromHome('[HomeDashboardDiscovery]', play);
}
