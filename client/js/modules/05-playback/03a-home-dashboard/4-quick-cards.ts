// The four ways into the music: what was on, the library, the day's songs, the last song. The buttons stay; only what has
// changed on them is written.

interface HomeDashboardCard {
  label: string;
  title: string;
  sub: string;
  /** '' shows a drawn picture. */
  cover: string;
  /** What a press runs: a call by name. */
  action: string;
  tone: 'search' | 'library' | 'mix' | 'playlist';
  className: 'home-card-featured' | 'home-card-quick';
}

// What the cards show now.
var homeDashboardQuickFingerprint = '';

// ---- Drawing ----

function renderHomeDashboardQuickCards(): void {
  const grid = document.querySelector('#empty-home .home-grid');
  if (!grid) return;
  const cards = homeDashboardQuickCards();
  const fingerprint = cards.map(({ title, sub, cover, action }) => [title, sub, cover, action].join('|')).join('||');
  if (fingerprint === homeDashboardQuickFingerprint && grid.classList.contains('home-quick-grid')) return;
  homeDashboardQuickFingerprint = fingerprint;
  grid.classList.add('home-quick-grid');
  const complete = grid.children.length === 4 && [...grid.children].every(card => card.matches('.home-card'));
  if (!complete) grid.innerHTML = cards.map(homeDashboardCardHtml).join('');
  cards.forEach((card, i) => homeDashboardPatchCard(grid.children[i] as HTMLElement, card));
}

function homeDashboardQuickCards(): HomeDashboardCard[] {
  const recent = homeListenSummary().recent;
  const current = currentCoverSong();
  const next = current ?? recent;
  const daily = homeDiscoverState.songs[0];
  const locals = homeDashboardLocalSongs();
  const libraryCount = locals.length + homeDiscoverState.playlists.length + userPlaylists.length;
  return [
    {
      label: 'CONTINUE',
      title: next?.name || current?.title || '开始听歌',
      sub: next ? homeDashboardSubtitle(next) : '从音乐库或每日推荐开始',
      cover: homeDashboardSongCover(current, 360) || recent?.cover || '',
      action: 'resumeHomeDashboardPlayback()',
      tone: 'search',
      className: 'home-card-featured',
    },
    {
      label: 'LIBRARY',
      title: '音乐库',
      sub: libraryCount ? `${libraryCount} 项内容 · 本地音乐与歌单` : '歌单、本地音乐和已登录平台',
      cover: homeDashboardSongCover(locals[0], 260),
      action: 'openHomeDashboardLibrary()',
      tone: 'library',
      className: 'home-card-quick',
    },
    {
      label: 'DAILY MIX',
      title: '每日推荐',
      sub: daily
        ? `${daily.name || daily.title || '今日歌曲'} · ${homeDashboardSubtitle(daily)}`
        : '使用当前 Vorlane 推荐数据',
      cover: homeDashboardSongCover(daily, 260),
      action: 'playHomeDaily()',
      tone: 'mix',
      className: 'home-card-quick',
    },
    {
      label: 'RECENT',
      title: '最近播放',
      sub: recent ? [recent.name || '最近一首', recent.artist].filter(Boolean).join(' · ') : '播放过的歌曲会出现在这里',
      cover: recent?.cover || '',
      action: 'playHomeRecent()',
      tone: 'playlist',
      className: 'home-card-quick',
    },
  ];
}

function homeDashboardCardHtml(card: HomeDashboardCard): string {
  const { label, title, sub, action, tone, className } = card;
  const style = `background-image: url("${cssImageUrl(homeCardPicture(card))}")`;
  return `<button type="button" class="home-card ${className}" data-home-tone="${escHtml(tone || 'playlist')}" onclick="${escHtml(action)}">
    <div class="home-card-label">${escHtml(label)}</div>
    <div class="home-card-title">${escHtml(title)}</div>
    <div class="home-card-sub">${escHtml(sub)}</div>
    <div class="home-card-art has-cover" style="${escHtml(style)}"></div>
  </button>`;
}

function homeCardPicture({ cover, title, label, tone }: HomeDashboardCard): string {
  return cover || homeDashboardGeneratedCover(title, label, tone);
}

function homeDashboardPatchCard(button: HTMLElement, card: HomeDashboardCard): void {
  const attributes = {
    class: card.className ? `home-card ${card.className}` : 'home-card',
    'data-home-tone': card.tone,
    onclick: card.action,
  };
  for (const [name, value] of Object.entries(attributes)) {
    if (button.getAttribute(name) !== value) button.setAttribute(name, value);
  }
  setText(button.querySelector('.home-card-label'), card.label);
  setText(button.querySelector('.home-card-title'), card.title);
  setText(button.querySelector('.home-card-sub'), card.sub);
  const art = button.querySelector<HTMLElement>('.home-card-art');
  if (!art) return;
  if (art.className !== 'home-card-art has-cover') art.className = 'home-card-art has-cover';
  homeDashboardSetStableBackgroundImage(art, homeCardPicture(card));
}

// ---- Presses ----

/** The home screen gives way to what is about to play or open. */
function releaseHome(): void {
  homeForcedOpen = false;
  homeSuppressed = false;
  setHomeControlsLocked(false);
}

/** Starts what a press asked for. It tells the user of failures itself; the log gets them under `tag`. */
async function startFromHome(tag: string, start: () => unknown): Promise<void> {
  try {
    await start();
  } catch (error) {
    console.warn(tag, error);
  }
}

/** Goes on with the current song, else the last one heard, else the day's songs. */
function resumeHomeDashboardPlayback(): void {
  releaseHome();
  const { recent } = homeListenSummary();
  if (currentCoverSong()) {
    forcePlaybackControlsInteractive();
    updateEmptyHomeVisibility();
    if (!playing && !isAudioRunning()) startFromHome('[HomeDashboardResume]', togglePlay);
  } else if (recent) {
    startFromHome('[HomeDashboardRecent]', () => playHomeRecent(recent));
  } else {
    playHomeDaily();
  }
}

/** The playlists of whoever is signed in, else the import of local music. */
function openHomeDashboardLibrary(): void {
  if (hasAnyPlatformLogin() || homeDiscoverState.loggedIn) return openHomeLibrary();
  releaseHome();
  updateEmptyHomeVisibility();
  openUploadPanel();
}
