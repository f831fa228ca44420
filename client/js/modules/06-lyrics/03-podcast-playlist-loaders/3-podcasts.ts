// Podcast radios and the listener's collections, from the podcasts tab into the queue.

async function loadPodcastRadioIntoQueue(id: unknown, autoplay?: boolean, title = ''): Promise<void> {
  if (!id) return;
  // Taken before the request goes out, so a reply that comes back after a newer choice is dropped
  // by the check below.
  const isWanted = beginQueueChoice();
  showLoading();
  try {
    const query = `id=${urlPart(id)}&limit=${PLAYLIST_LAZY_BATCH_SIZE}`;
    const reply = await apiJson(`/api/podcast/programs?${query}`);
    if (!isWanted()) return;
    const programs = replyRecords<Song>(reply?.programs);
    // A reply that carries an error or has no programmes leaves the present queue as it is.
    if (reply?.error) showToast(`播客加载失败: ${reply.error}`);
    else if (!programs.length) showToast('播客暂无可播放节目');
    else await queuePodcastPrograms(programs, 'podcast-radio', title || '播客', autoplay);
  } catch (error) {
    // Failures while queueing or starting playback land here too, because that call is awaited
    // inside the try.
    reportPodcastFailure(error, isWanted);
  } finally {
    hideLoading();
  }
}

/** Opens a collection: programmes play, radios are shown. */
async function openMyPodcastCollection(key: unknown, title = ''): Promise<void> {
  if (!key) return;
  const isWanted = beginQueueChoice();
  showLoading();
  try {
    const query = `key=${urlPart(key)}&limit=${PLAYLIST_LAZY_BATCH_SIZE}`;
    const reply = await apiJson(`/api/podcast/my/items?${query}`);
    if (!isWanted()) return;
    // Only an explicit false opens the login; a reply without the field goes on as usual.
    if (reply?.loggedIn === false) {
      showLoginModal();
      return;
    }
    const items = replyRecords<any>(reply?.items);
    // The first item speaks for the whole list: without an `itemType` of 'voice', a first item of
    // type 'podcast' is enough to queue them all.
    if (items.length && (reply.itemType === 'voice' || items[0].type === 'podcast')) {
      await queuePodcastPrograms(items, 'podcast-collection-voice', title || '喜欢的声音', true);
      return;
    }
    // An empty collection is still rendered, so the panel gets its heading, the back button and a
    // placeholder line.
    if (!items.length) showToast(`暂无内容: ${title || key}`);
    renderMyPodcastRadioItems(String(key), title, items);
  } catch (error) {
    reportPodcastFailure(error, isWanted);
  } finally {
    hideLoading();
  }
}

function reportPodcastFailure(error: unknown, isWanted: () => boolean): void {
  console.warn('Podcast load failed:', error);
  if (isWanted()) showToast('播客加载失败');
}

/**
 * Both callers pass at least one programme and leave `startIndex` at 0; it isn't clamped here, so
 * another caller must pass an index within the list.
 */
async function queuePodcastPrograms(
  programs: Song[],
  label: string,
  title: string,
  autoplay?: boolean,
  startIndex = 0,
): Promise<void> {
  const queue = programs.map(cloneSong);
  replaceQueue(queue, startIndex);
  showLoadedQueue(label);
  if (autoplay) await playQueueAt(startIndex);
  // Starting playback may take a while; if another list has become the queue by then, the notice
  // is left out.
  if (queue === playQueue) showToast(`载入: ${title}`);
}

// ---- The radios of a collection ----

function renderMyPodcastRadioItems(_key: string, title: string, items: PodcastRadio[]): void {
  const list = document.getElementById('podcast-list');
  if (!list) return;
  const cards = items.length ? items.map(podcastRadioCardHtml).join('') : emptyLineHtml('暂无内容');
  list.innerHTML = `<div class="podcast-list-head">
    <div class="pl-section-label">${escHtml(title || '我的播客')}</div>
    <button type="button" class="fx-mini-btn ghost" data-podcast-back="1">返回</button>
  </div>${cards}`;
  if (items.length) animateVisiblePanelList(list, '.pl-card', playlistPanelElement());
}

function podcastRadioCardHtml({ id, radioId, name, cover, djName, artist, programCount }: PodcastRadio): string {
  // A count of 0 or none is left off: artist 'A' with 12 programmes gives 'A · 12 集', without a
  // count just 'A'.
  const count = programCount ? ` · ${programCount} 集` : '';
  return `<div class="pl-card podcast-card podcast-child" role="button" tabindex="0"
    data-podcast-radio-id="${escHtml(id || radioId)}" data-podcast-title="${escHtml(name)}">
    ${rowCoverHtml(coverUrlWithSize(cover, 88))}
    <div class="pl-name">${escHtml(name)}</div>
    <div class="pl-sub">${escHtml((djName || artist || 'Podcast') + count)}</div>
  </div>`;
}

function onPodcastListClick(event: MouseEvent): void {
  if (event.detail > 1) return; // a double click opens one thing
  const target = event.target as Element;
  if (target.closest('[data-podcast-back]')) {
    renderMyPodcastCollections({ animate: true });
    return;
  }
  // A click outside a card yields an empty object, so neither branch runs.
  const { podcastRadioId, podcastKey, podcastTitle } = target.closest<HTMLElement>('.pl-card')?.dataset ?? {};
  if (podcastRadioId) loadPodcastRadioIntoQueue(podcastRadioId, true, podcastTitle);
  else if (podcastKey) openMyPodcastCollection(podcastKey, podcastTitle);
}

// Bound to the container, because each render replaces the cards inside it and would lose
// listeners of their own.
document.getElementById('podcast-list')?.addEventListener('click', onPodcastListClick);
