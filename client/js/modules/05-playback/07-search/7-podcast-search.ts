// Podcasts in the search list: radios, and the episodes of one. The episodes on screen are also the `playlist`, so they
// play and queue as found songs do.

function isPodcastRequestCurrent(seq: number): boolean {
  // A newer request or a cleared list raises the number, and the mode is tested as well, so a late
  // podcast answer can't land among songs.
  return seq === searchRequestSeq && searchMode === 'podcast';
}

/**
 * Taking a new number first makes answers to earlier requests stale. When such an old request
 * fails, the error is logged but not shown.
 */
async function loadPodcastHot(): Promise<void> {
  const seq = ++searchRequestSeq;
  showSearchMessage('Loading podcasts...');
  try {
    const reply = await apiJson('/api/podcast/hot?limit=18');
    if (isPodcastRequestCurrent(seq)) renderPodcastRadios(reply?.podcasts, 'Hot podcasts');
  } catch (error) {
    console.error('Podcast hot:', error);
    if (isPodcastRequestCurrent(seq)) showSearchMessage('Podcast load failed');
  }
}

async function doPodcastSearch(q: string): Promise<void> {
  const seq = ++searchRequestSeq;
  try {
    const reply = await apiJson(`/api/podcast/search?keywords=${urlPart(q)}&limit=18`);
    if (!isSearchWanted(seq, 'podcast', q)) return;
    // A query that found no radio isn't put into the history here.
    if (reply?.podcasts?.length) rememberSearchQuery(q);
    renderPodcastRadios(reply?.podcasts, 'Search results');
  } catch (error) {
    console.error('Podcast search:', error);
    if (isSearchWanted(seq, 'podcast', q)) showSearchMessage('Podcast search failed');
  }
}

// ---- Radios ----

/** The label stands where a radio has nothing to say of itself. */
function renderPodcastRadios(items?: PodcastRadio[] | null, label?: string): void {
  // The back button of the episodes hands in `podcastResults` itself: the radios are drawn again
  // without a request and, as no label comes along, with the fixed text in its place.
  podcastResults = replyRecords(items);
  podcastPrograms = [];
  // Radio rows call by their index in `podcastResults`, so neither songs nor episodes of the
  // former list may stay behind.
  playlist = [];
  if (!podcastResults.length) return showSearchMessage('No podcast found');
  const rows = podcastResults.map((radio, i) => {
    const meta = escHtml(podcastMetaText(radio) || label || 'NetEase Radio');
    return (
      '<div class="search-result">' +
      searchPlayAreaHtml(`openPodcastPrograms(${i})`, radio.cover, escHtml(radio.name), podcastTagHtml(), meta) +
      `<button type="button" class="add-btn" title="Open" onclick="openPodcastPrograms(${i})">›</button></div>`
    );
  });
  showPodcastRows(rows.join(''), 0.012);
}

function podcastTagHtml(): string {
  return '<span class="tag-podcast">Podcast</span>';
}

/**
 * Parts that are missing or zero drop out: 40 episodes and a `subCount` of 12345 without a host
 * give "40 episodes  ·  12k follows".
 */
function podcastMetaText({ djName, programCount, subCount }: PodcastRadio): string {
  const followers = subCount && `${Math.round(subCount / 1000)}k follows`;
  return [djName, programCount && `${programCount} episodes`, followers].filter(Boolean).join('  ·  ');
}

function showPodcastRows(html: string, stagger: number): void {
  setSearchHistorySurface(false);
  $results.innerHTML = html;
  $results.scrollTop = 0;
  $results.classList.add('show');
  animateListItems($results, '.search-result', { limit: 18, x: 0, y: 6, duration: 0.18, stagger });
}

// ---- Episodes of one radio ----

async function openPodcastPrograms(i: number): Promise<void> {
  const radio = podcastResults[i];
  if (!radio) return;
  const seq = ++searchRequestSeq;
  podcastCurrentRadio = radio;
  showSearchMessage('Loading episodes...');
  try {
    const id = urlPart(radio.id);
    const reply = await apiJson(`/api/podcast/programs?id=${id}&limit=${PLAYLIST_LAZY_BATCH_SIZE}`);
    if (!isPodcastRequestCurrent(seq)) return;
    // The reply's fields win over those from the list of radios; what it lacks, or a reply without
    // a radio, leaves the known ones.
    podcastCurrentRadio = { ...radio, ...reply?.radio };
    // One array under both names: an episode's row index is then also its index in `playlist`,
    // which `playPodcastProgram` relies on.
    podcastPrograms = playlist = replyRecords(reply?.programs);
    renderPodcastPrograms();
  } catch (error) {
    console.error('Podcast programs:', error);
    if (isPodcastRequestCurrent(seq)) showSearchMessage('Episodes load failed');
  }
}

function renderPodcastPrograms(): void {
  const { name, cover, djName } = podcastCurrentRadio ?? {};
  const count = podcastPrograms.length;
  const title = `<span>${escHtml(name || 'Podcast')}</span>`;
  const meta = count ? escHtml(djName || `${count} episodes`) : 'No playable episodes';
  // Drawn even when there are no episodes, then without cover and tag, so that the way back to the
  // radios remains.
  const head =
    '<div class="podcast-result-head">' +
    '<button type="button" class="podcast-back-btn" aria-label="返回" ' +
    'onclick="renderPodcastRadios(podcastResults)">‹</button>' +
    (count ? searchThumbHtml(cover) : '') +
    `<div><div class="search-title">${title}${count ? podcastTagHtml() : ''}</div>` +
    `<div class="search-meta">${meta}</div></div></div>`;
  const rows = podcastPrograms.map(
    (program, i) =>
      '<div class="search-result">' +
      searchPlayAreaHtml(
        `playPodcastProgram(${i})`,
        program.cover,
        escHtml(program.name),
        '',
        escHtml(programMetaText(program)),
      ) +
      `<button type="button" class="add-btn" title="下一首播放" onclick="queuePodcastProgram(${i})">+</button></div>`,
  );
  showPodcastRows(head + rows.join(''), 0.01);
}

/**
 * The host is named only if he isn't the artist, and a length of 0 is left out. Seconds are
 * rounded before they are formatted: 59.6 gives 1:00.
 */
function programMetaText(program: Song): string {
  const { radioName, artist, djName } = program;
  const host = djName !== artist && djName;
  const seconds = Math.round(playbackDurationFromSong(program));
  const length = seconds && formatProgramTime(seconds);
  return [radioName || artist, host, length].filter(Boolean).join('  ·  ');
}

/** 3:07, from one hour on 1:05:09. */
function formatProgramTime(sec: unknown): string {
  // Negative or unreadable lengths count as 0. With 3909 there is 1 hour, 65 % 60 = 5 minutes and
  // 9 seconds: 1:05:09.
  const total = Math.floor(Math.max(0, Number(sec) || 0));
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor(total / 60) % 60;
  const seconds = String(total % 60).padStart(2, '0');
  return hours ? `${hours}:${String(minutes).padStart(2, '0')}:${seconds}` : `${minutes}:${seconds}`;
}

function playPodcastProgram(i: number): void {
  // Goes by the episodes, not by `playlist`: a row left over after the episodes were dropped does
  // nothing.
  if (podcastPrograms[i]) playSearchResult(i);
}

function queuePodcastProgram(i: number): void {
  queueSongNextWithToast(podcastPrograms[i]);
}
