// The podcasts tab: the NetEase account's collections. What a press on one opens is the podcast loader's affair.

function renderMyPodcastCollections(opts: { animate?: boolean } = {}): void {
  const list = document.getElementById('podcast-list');
  if (!list) return;
  // Signed-out users get the login hint even when collections are still in memory; a signed-in
  // account without any gets the other text.
  if (!loginStatus.loggedIn || !myPodcastCollections.length) {
    list.innerHTML = emptyLineHtml(loginStatus.loggedIn ? '暂无播客数据' : '登录后显示我的播客');
    return;
  }
  list.innerHTML = myPodcastCollections.map(podcastCollectionHtml).join('');
  if (opts.animate) animateVisiblePanelList(list, '.pl-card', playlistPanelElement());
}

/**
 * Key and title are escaped because they go into attributes of one HTML string. A missing or
 * non-numeric count is shown as 0.
 */
function podcastCollectionHtml({ key, title, cover, count, sub }: PodcastCollection): string {
  return `<div class="pl-card podcast-card" role="button" tabindex="0"
    data-podcast-key="${escHtml(key)}" data-podcast-title="${escHtml(title)}">
    ${rowCoverHtml(coverUrlWithSize(cover, 88))}
    <div class="pl-name">${escHtml(title)}</div>
    <div class="pl-sub">${Number(count) || 0} 项${rowOwnerHtml(sub)}</div>
  </div>`;
}
