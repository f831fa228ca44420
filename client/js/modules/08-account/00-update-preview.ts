// News of a newer version: an icon in the desktop window's title bar, and a panel that opens a download page in the
// system's browser. The player itself downloads nothing. State: `updatePreviewState`.

const UPDATE_DOWNLOAD_LIMIT = 6;
/**
 * Written to the ring as its `stroke-dashoffset` on each panel render, together with a progress of
 * 0.
 */
const UPDATE_RING_LENGTH = 55.29;

type UpdateDownloadPage = UpdatePreviewState['downloadPages'][number];

// ---- Pages ----

/** The address if it may be opened, else nothing. */
function safeUpdatePageUrl(value: unknown): string {
  // Null and undefined become an empty string, which fails the parse below; any other value is
  // judged by its text.
  const address = String(value ?? '').trim();
  // `new URL` throws on text it can't parse, so `canParse` has to come first.
  if (address.length > 2048 || !URL.canParse(address)) return '';
  // The address goes back as it was written, not in the parser's normal form, so later comparisons
  // for duplicates work on the plain text.
  return new URL(address).protocol === 'https:' ? address : '';
}

/**
 * Takes bare addresses as well as records, drops bad and repeated ones, and keeps the order. Its
 * own output can go through it again, which the readers of `downloadPages` rely on: an index means
 * a position in this cleaned list.
 */
function normalizeUpdateDownloadPages(list: unknown): UpdateDownloadPage[] {
  const pages: UpdateDownloadPage[] = [];
  for (const [i, entry] of (Array.isArray(list) ? list : []).entries()) {
    // A bare string is wrapped as a record; null is wrapped too, finds no address and is skipped.
    const record = entry instanceof Object ? entry : { url: entry };
    const url = safeUpdatePageUrl(record.url || record.href || record.downloadPageUrl || record.externalUrl);
    if (!url || pages.some(page => page.url === url)) continue;
    const label = String(record.label || record.name || '').replace(/[<>|]/g, '');
    // The fallback label counts places in the input, not in the result: if the first entry is
    // rejected, an unnamed second one is still called `下载线路 2`.
    pages.push({ label: label.trim().slice(0, 24) || `下载线路 ${i + 1}`, url });
  }
  // Cut only after the filtering, so rejected entries don't use up any of the six places.
  return pages.slice(0, UPDATE_DOWNLOAD_LIMIT);
}

/**
 * A whole-number argument beats the stored selection. An index outside the list falls back to the
 * first page, and an empty list gives undefined.
 */
function chosenUpdateDownloadPage(preferredIndex?: number): UpdateDownloadPage | undefined {
  const { downloadPages, selectedDownloadPageIndex } = updatePreviewState;
  const pages = normalizeUpdateDownloadPages(downloadPages);
  return pages[Number.isInteger(preferredIndex) ? preferredIndex! : selectedDownloadPageIndex] ?? pages[0];
}

function currentUpdatePageUrl(preferredIndex?: number): string {
  const { downloadPageUrl, externalUrl, releaseUrl } = updatePreviewState;
  // These three are stored as the reply gave them, so they are checked here; the first that passes
  // serves when there is no page in the list.
  const others = [downloadPageUrl, externalUrl, releaseUrl].map(safeUpdatePageUrl);
  return chosenUpdateDownloadPage(preferredIndex)?.url || others.find(Boolean) || '';
}

// ---- The check ----

/** Asks once a start. */
async function initUpdatePreview(): Promise<void> {
  // Draws the panel from the initial state and hides the icon, so neither waits for the network.
  renderUpdatePanel();
  setUpdateEntryVisible(false);
  try {
    // The changing `t` makes each request's address new, so an earlier cached answer isn't reused.
    applyUpdateReply(await apiJson(`/api/update/latest?t=${Date.now()}`));
  } catch (error) {
    // A failed check clears both flags that could show the icon, so the last line below keeps it
    // hidden.
    Object.assign(updatePreviewState, {
      preview: false,
      updateAvailable: false,
      hero: '暂时无法检查更新。',
      message: (error as Error)?.message || 'UPDATE_CHECK_FAILED',
    });
  }
  renderUpdatePanel();
  // A preview shows the icon even without an update; the panel's main button stays disabled in
  // that case.
  setUpdateEntryVisible(updatePreviewState.updateAvailable || updatePreviewState.preview);
}

function applyUpdateReply(reply: any): void {
  const state = updatePreviewState;
  const info = reply ?? {};
  const release = info.release ?? {};
  state.currentVersion = info.currentVersion || state.currentVersion;
  state.version = info.latestVersion || release.version || state.currentVersion;
  state.configured = !!info.configured;
  state.preview = !!info.preview;
  state.updateAvailable = !!info.updateAvailable;
  state.releaseUrl = release.htmlUrl || info.htmlUrl || '';
  state.externalUrl = release.externalUrl || info.externalUrl || '';

  // `??` passes over only null and undefined, so an empty list in `release` still wins over the
  // one in `info`.
  const pages = normalizeUpdateDownloadPages(release.downloadPages ?? info.downloadPages);
  const drive = safeUpdatePageUrl(state.externalUrl);
  // The drive page goes to the front unless the list has its address already, which makes it the
  // default at index 0.
  if (drive && !pages.some(page => page.url === drive)) pages.unshift({ label: '网盘下载', url: drive });
  // The second pass restores the limit: six pages plus the drive page make seven, and the last one
  // is dropped.
  state.downloadPages = normalizeUpdateDownloadPages(pages);
  // An earlier selection survives a new reply only while its index still exists.
  if (state.selectedDownloadPageIndex >= state.downloadPages.length) state.selectedDownloadPageIndex = 0;
  state.downloadPageUrl =
    release.downloadPageUrl || info.downloadPageUrl || state.externalUrl || state.releaseUrl || '';

  state.status = 'idle';
  state.errorReason = '';
  state.hero = release.summary || (state.updateAvailable ? '发现新版本，建议更新。' : '当前版本已是最新。');
  // At most four notes are taken; a reply without any leaves the former ones in place.
  if (Array.isArray(release.notes) && release.notes.length) state.notes = release.notes.slice(0, 4).map(String);
}

// ---- The panel ----

function renderUpdatePanel(): void {
  const { version, hero, notes, updateAvailable, downloadPages } = updatePreviewState;
  const byId = (id: string) => document.getElementById(id);
  setText(byId('update-modal-version'), `v${version}`);
  setText(byId('update-hero-main'), hero || '当前版本已是最新。');
  const rows = (notes.length ? notes : ['更新检测已就绪']).map((note, i) => {
    // Row numbers have two digits: the first note gets `01`.
    const number = String(i + 1).padStart(2, '0');
    return `<div class="update-item"><i data-index="${number}"></i><span>${escHtml(note)}</span></div>`;
  });
  const list = byId('update-list');
  if (list) setListRows(list, rows);

  const sources = byId('update-download-sources');
  const pages = normalizeUpdateDownloadPages(downloadPages);
  // A single page needs no choice, as the main button leads there already.
  const offersChoice = updateAvailable && pages.length > 1;
  if (sources) {
    sources.hidden = !offersChoice;
    sources.replaceChildren(...(offersChoice ? pages.map(createUpdateDownloadButton) : []));
  }

  updatePreviewState.progress = 0;
  byId('update-btn-fill')?.style.setProperty('width', '0%');
  byId('update-progress-ring')?.style.setProperty('stroke-dashoffset', String(UPDATE_RING_LENGTH));
  // Must come after the source buttons are replaced, because it marks the active one and disables
  // them while a page is opening.
  showUpdateStatus();
}

function createUpdateDownloadButton({ label }: UpdateDownloadPage, index: number): HTMLElement {
  const button = document.createElement('button');
  button.className = 'update-download-source';
  button.dataset.index = String(index);
  button.textContent = label;
  button.title = `使用${label}下载`;
  // The index is the position in the cleaned list, the same one `selectedDownloadPageIndex` refers
  // to.
  button.onclick = () => openUpdateDownloadSource(index);
  return button;
}

/** Texts and states that follow from `status`. */
function showUpdateStatus(): void {
  const { status, updateAvailable, selectedDownloadPageIndex } = updatePreviewState;
  const isOpening = status === 'opening';
  const entry = document.getElementById('update-entry');
  entry?.classList.toggle('downloading', isOpening);
  entry?.classList.toggle('ready', status === 'opened');
  const panel = document.querySelector('.update-modal');
  panel?.classList.toggle('ready', status === 'opened');
  panel?.classList.toggle('error', status === 'error');

  setText(document.getElementById('update-btn-label'), updateButtonText());
  setText(document.getElementById('update-footnote'), updateFootnoteText());
  const primary = document.querySelector<HTMLButtonElement>('#update-primary-btn');
  // Besides an update it takes an address that passes the check, so the button can't be pressed
  // with nowhere to go.
  if (primary) primary.disabled = isOpening || !updateAvailable || !currentUpdatePageUrl();
  for (const [i, source] of document.querySelectorAll<HTMLButtonElement>('.update-download-source').entries()) {
    source.disabled = isOpening;
    source.classList.toggle('active', i === selectedDownloadPageIndex);
  }
}

/**
 * The status is asked before the availability: a running, finished or failed opening decides the
 * text first.
 */
function updateButtonText(): string {
  const { status, updateAvailable, externalUrl } = updatePreviewState;
  if (status === 'opening') return '正在打开下载页';
  if (status === 'opened') return '下载页已打开';
  if (status === 'error') return '重试打开';
  if (!updateAvailable) return '当前已是最新';
  const page = chosenUpdateDownloadPage();
  if (page) return `前往${page.label}`;
  return safeUpdatePageUrl(externalUrl) ? '前往网盘下载' : '查看更新页面';
}

/**
 * `opened` has no text of its own here and shows the same hint as `idle`.
 */
function updateFootnoteText(): string {
  const { status, updateAvailable, errorReason, downloadPages, externalUrl } = updatePreviewState;
  if (status === 'opening') return '正在调用系统浏览器。';
  if (status === 'error') return `无法打开下载页：${errorReason || '请稍后重试'}`;
  if (!updateAvailable) return '当前版本已是最新。';
  const nothingLocal = '软件不会在本地下载或应用补丁。';
  if (normalizeUpdateDownloadPages(downloadPages).length > 1) return `可选择任一网盘线路；${nothingLocal}`;
  const page = safeUpdatePageUrl(externalUrl) ? '网盘下载页' : ' GitHub 更新页面';
  return `将在浏览器打开${page}；${nothingLocal}`;
}

function openUpdatePanel(): void {
  updatePreviewState.open = true;
  openAnimatedModal(document.getElementById('update-modal'));
  animateUpdatePanel();
}

function closeUpdatePanel(): void {
  closeAnimatedModal(document.getElementById('update-modal'));
  // Set at once, while the dialog may still be fading out.
  updatePreviewState.open = false;
}

// ---- Opening a page ----

async function startUpdatePreviewDownload(preferredIndex?: number): Promise<void> {
  const state = updatePreviewState;
  // The buttons are disabled during an opening, but a call can come from elsewhere; this keeps two
  // from overlapping.
  if (state.status === 'opening') return;
  if (!state.updateAvailable) return showToast('当前版本已是最新');
  // Stored before the address is read, since `currentUpdatePageUrl` is called without an index and
  // goes by the selection.
  if (Number.isInteger(preferredIndex)) state.selectedDownloadPageIndex = preferredIndex!;
  const address = currentUpdatePageUrl();
  if (!address) return showToast('这个版本还没有可用下载页面');
  // Set before the first await, so that a second call already meets the guard above.
  state.status = 'opening';
  state.errorReason = '';
  showUpdateStatus();
  try {
    await openUpdatePage(address);
  } catch (error) {
    // The error stays on show until the next attempt or the next reply sets another status.
    state.status = 'error';
    state.errorReason = (error as Error)?.message || 'OPEN_UPDATE_PAGE_FAILED';
    showUpdateStatus();
    return showToast('无法打开更新页面');
  }
  state.status = 'opened';
  showUpdateStatus();
  pulseUpdateEntry();
  showToast(safeUpdatePageUrl(state.externalUrl) ? '已在浏览器打开网盘下载页' : '已在浏览器打开更新页面');
  setTimeout(() => {
    // Within the 1.6 seconds a new attempt may have begun or failed; its status must not be
    // overwritten.
    if (state.status !== 'opened') return;
    state.status = 'idle';
    showUpdateStatus();
  }, 1600);
}

function openUpdateDownloadSource(index: number): void {
  // Without this check an index outside the list would quietly open the first page instead.
  if (!normalizeUpdateDownloadPages(updatePreviewState.downloadPages)[index]) return;
  startUpdatePreviewDownload(index);
}

async function openUpdatePage(address: string): Promise<void> {
  const host = window.desktopWindow;
  if (host?.openUpdatePage) {
    const answer = await host.openUpdatePage(address);
    // No answer at all counts as a failure, just like `ok: false`; the throw ends up in the
    // caller's `error` state.
    if (!answer || answer.ok === false) throw new Error(answer?.error || 'OPEN_UPDATE_PAGE_FAILED');
    return;
  }
  // Asked for without an opener, a window that did open is told as none: so it loses its way back afterwards.
  const page = window.open(address, '_blank');
  // The browser returns null when it blocks the new window.
  if (!page) throw new Error('OPEN_UPDATE_PAGE_BLOCKED');
  page.opener = null;
}

// ---- Motion ----

function setUpdateEntryVisible(visible: boolean): void {
  updatePreviewState.visible = visible;
  const entry = document.getElementById('update-entry');
  if (!entry) return;
  entry.classList.toggle('available', visible);
  // Without motion the class `available` alone shows or hides the icon.
  if (!listsMayMove()) return;
  const ring = entry.querySelector('.update-ring');
  // The swaying below repeats without end, so it has to be stopped before each change or the
  // motions would pile up.
  gsap.killTweensOf([entry, ring]);
  if (!visible) {
    gsap.set(entry, { opacity: 0, clearProps: 'transform,boxShadow,filter' });
    return;
  }
  gsap.fromTo(
    entry,
    { opacity: 0, y: -6, scale: 0.92, filter: 'blur(6px)' },
    { opacity: 1, y: 0, scale: 1, filter: 'blur(0px)', duration: 0.62, delay: 0.18, ease: 'expo.out' },
  );
  // The entrance ends at 0.18 + 0.62 = 0.80 seconds, so these loops set in at 0.76, just before it
  // is over.
  const forever = { repeat: -1, yoyo: true, ease: 'sine.inOut', delay: 0.76 };
  const glow = '0 0 22px rgba(255, 212, 138, 0.34)';
  // `overwrite: false` lets the entrance finish its last moments on the same element.
  gsap.to(entry, { y: -1.4, boxShadow: glow, duration: 2.6, overwrite: false, ...forever });
  gsap.to(ring, { rotation: '+=18', transformOrigin: '50% 50%', duration: 3.8, ...forever });
}

/** What the panel holds comes in after it, from the head down. */
function animateUpdatePanel(): void {
  if (!listsMayMove()) return;
  const entry = document.getElementById('update-entry');
  gsap.fromTo(entry, { scale: 0.93 }, { scale: 1, duration: 0.42, ease: 'back.out(1.7)' });
  const comeIn = (parts: string, from: object, duration: number, stagger: number, delay: number) => {
    const targets = document.querySelectorAll(`#update-modal ${parts}`);
    // The source buttons exist only when there is a choice, so this group can be empty.
    if (!targets.length) return;
    // Clearing the inline styles at the end hands the look back to the stylesheet.
    const to = { opacity: 1, x: 0, y: 0, filter: 'blur(0px)', clearProps: 'all' };
    gsap.fromTo(targets, { opacity: 0, ...from }, { ...to, duration, stagger, delay, ease: 'power3.out' });
  };
  comeIn('.update-head > *', { x: -7, filter: 'blur(5px)' }, 0.5, 0.045, 0.1);
  comeIn('.update-item', { x: -8 }, 0.34, 0.055, 0.25);
  comeIn('.update-download-source', { y: 6 }, 0.3, 0.045, 0.34);
  comeIn('.modal-actions', { y: 8 }, 0.36, 0, 0.42);
}

function pulseUpdateEntry(): void {
  if (!listsMayMove()) return;
  // One repeat with `yoyo` plays the change there and back, so the entry's pulse takes 0.52
  // seconds.
  const once = { repeat: 1, yoyo: true };
  gsap.fromTo(
    '#update-entry',
    { scale: 0.96, filter: 'brightness(1)' },
    { scale: 1.05, filter: 'brightness(1.28)', duration: 0.26, ease: 'power2.out', ...once },
  );
  gsap.fromTo('#update-primary-btn', { scale: 0.985 }, { scale: 1.015, duration: 0.22, ease: 'sine.inOut', ...once });
}
