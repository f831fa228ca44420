// The user's own film behind the day's quote. One file is kept in a database of its own; the note beside it in the
// key-value storage says that there is one. The film is in the page only while somebody can see it.

const HOME_DASHBOARD_VIDEO_DB_NAME = 'vorlane-home-dashboard-video-v1';
const HOME_DASHBOARD_VIDEO_STORE = 'media';
const HOME_DASHBOARD_VIDEO_BLOB_ID = 'home-hero-video';
const HOME_DASHBOARD_VIDEO_META_KEY = 'vorlane-home-dashboard-video-meta-v1';
const HOME_DASHBOARD_VIDEO_MAX_BYTES = 300 * 1024 * 1024;

interface HomeVideoMeta {
  version: 1;
  name: string;
  type: string;
  size: number;
  savedAt: number;
}

interface HomeVideoRecord {
  id: typeof HOME_DASHBOARD_VIDEO_BLOB_ID;
  blob: Blob;
  meta: HomeVideoMeta;
}

var homeDashboardVideoDbPromise: Promise<IDBDatabase> | null = null;
/** The address of the film in the page, '' for none. */
var homeDashboardVideoObjectUrl = '';
// Every release raises it, which ends the attempts to show the film that are under way.
var homeDashboardVideoLoadToken = 0;
var homeDashboardVideoAttachBusy = false;
// The browser can't play the file: it isn't tried again until there's another one.
var homeDashboardVideoDecodeFailed = false;
var homeDashboardVideoBodyObserver: MutationObserver | null = null;
// The file input that is listened to.
var homeDashboardVideoBoundInput: HTMLElement | null = null;

// ---- The store ----

function homeDashboardOpenVideoDb(): Promise<IDBDatabase> {
  homeDashboardVideoDbPromise ??= new Promise((resolve, reject) => {
    if (!window.indexedDB) throw new Error('HOME_VIDEO_STORE_UNAVAILABLE');
    const request = indexedDB.open(HOME_DASHBOARD_VIDEO_DB_NAME, 1);
    request.onupgradeneeded = () => {
      if (request.result.objectStoreNames.contains(HOME_DASHBOARD_VIDEO_STORE)) return;
      request.result.createObjectStore(HOME_DASHBOARD_VIDEO_STORE, { keyPath: 'id' });
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => {
      homeDashboardVideoDbPromise = null;
      reject(request.error ?? new Error('HOME_VIDEO_DB_OPEN_FAILED'));
    };
  });
  return homeDashboardVideoDbPromise;
}

// A change counts once its whole transaction has been written.
async function changeHomeVideoStore(label: 'SAVE' | 'DELETE', change: (store: IDBObjectStore) => void): Promise<void> {
  const db = await homeDashboardOpenVideoDb();
  return new Promise((resolve, reject) => {
    const transaction = db.transaction(HOME_DASHBOARD_VIDEO_STORE, 'readwrite');
    transaction.oncomplete = () => resolve();
    transaction.onerror = () => reject(transaction.error ?? new Error(`HOME_VIDEO_${label}_FAILED`));
    transaction.onabort = () => reject(transaction.error ?? new Error(`HOME_VIDEO_${label}_ABORTED`));
    change(transaction.objectStore(HOME_DASHBOARD_VIDEO_STORE));
  });
}

function homeDashboardPutVideoBlob(blob: Blob, meta: HomeVideoMeta): Promise<void> {
  const record: HomeVideoRecord = { id: HOME_DASHBOARD_VIDEO_BLOB_ID, blob, meta };
  return changeHomeVideoStore('SAVE', store => store.put(record));
}

function homeDashboardDeleteVideoBlob(): Promise<void> {
  return changeHomeVideoStore('DELETE', store => store.delete(HOME_DASHBOARD_VIDEO_BLOB_ID));
}

async function homeDashboardGetVideoBlob(): Promise<HomeVideoRecord | null> {
  const db = await homeDashboardOpenVideoDb();
  return new Promise((resolve, reject) => {
    const store = db.transaction(HOME_DASHBOARD_VIDEO_STORE).objectStore(HOME_DASHBOARD_VIDEO_STORE);
    const request = store.get(HOME_DASHBOARD_VIDEO_BLOB_ID);
    request.onsuccess = () => resolve(request.result ?? null);
    request.onerror = () => reject(request.error ?? new Error('HOME_VIDEO_READ_FAILED'));
  });
}

/** What is known of the stored film; null when there's none. */
function homeDashboardReadVideoMeta(): HomeVideoMeta | null {
  const meta = readStoredJson(HOME_DASHBOARD_VIDEO_META_KEY);
  const named = meta?.version === 1 && /\.mp4$/i.test(meta.name);
  return named && /^video\/mp4$/i.test(meta.type || 'video/mp4') ? meta : null;
}

// ---- Choosing and removing ----

function homeDashboardNotify(message: string): void {
  if (typeof showToast === 'function') showToast(message);
  else console.info('[HomeDashboard]', message);
}

function homeDashboardIsMp4File(file?: File | null): boolean {
  return !!file && /\.mp4$/i.test(file.name) && /^(video\/mp4)?$/i.test(file.type || '');
}

function openHomeDashboardVideoPicker(): void {
  document.getElementById('home-dashboard-video-input')?.click();
}

/** Keeps a chosen film and shows it. */
async function handleHomeDashboardVideoFile(file?: File | null): Promise<void> {
  if (!file || !homeDashboardIsMp4File(file)) return homeDashboardNotify('这里只能选择 .mp4 文件');
  if (file.size > HOME_DASHBOARD_VIDEO_MAX_BYTES) return homeDashboardNotify('MP4 不能超过 300 MB');
  const meta: HomeVideoMeta = {
    version: 1,
    name: file.name,
    type: 'video/mp4',
    size: file.size,
    savedAt: Date.now(),
  };
  try {
    await homeDashboardPutVideoBlob(file, meta);
    if (!saveStoredJson(HOME_DASHBOARD_VIDEO_META_KEY, meta)) throw new Error('HOME_VIDEO_META_FAILED');
    showChangedHomeVideo();
    homeDashboardNotify('主页 MP4 已保存');
  } catch (error) {
    console.warn('[HomeDashboardVideoSave]', error);
    homeDashboardNotify('主页 MP4 保存失败');
  }
}

/** There is another film, or none any more. */
function showChangedHomeVideo(): void {
  homeDashboardVideoDecodeFailed = false;
  homeDashboardReleaseVideoSource(true);
  homeDashboardRenderVideoActions();
  homeDashboardUpdateVideoPower();
}

async function clearHomeDashboardVideo(): Promise<void> {
  removeStoredText(HOME_DASHBOARD_VIDEO_META_KEY);
  showChangedHomeVideo();
  try {
    await homeDashboardDeleteVideoBlob();
  } catch (error) {
    console.warn('[HomeDashboardVideoDelete]', error);
  }
  homeDashboardNotify('已恢复主页默认动画');
}

function homeDashboardRenderVideoActions(): void {
  const stored = !!homeDashboardReadVideoMeta();
  const clear = document.getElementById('home-dashboard-video-clear');
  setText(document.getElementById('home-dashboard-video-choose'), stored ? '更换 MP4' : '选择 MP4');
  if (clear) clear.hidden = !stored;
}

// ---- Showing ----

/** Only while somebody can see it. */
function homeDashboardVideoShouldPlay(): boolean {
  return !document.hidden && emptyHomeActive && document.body.classList.contains('empty-home-active');
}

function homeDashboardVideoElement(): HTMLVideoElement | null {
  return document.querySelector('#empty-home .home-dashboard-video');
}

/** Shows, plays or releases the film, as the moment asks. */
function homeDashboardUpdateVideoPower(): void {
  if (!homeDashboardVideoShouldPlay() || !homeDashboardReadVideoMeta()) homeDashboardReleaseVideoSource(true);
  else homeDashboardAttachVideo();
}

/** Lets go of the film: nothing of it stays in memory. */
function homeDashboardReleaseVideoSource(removeElement: boolean): void {
  homeDashboardVideoLoadToken++;
  const video = homeDashboardVideoElement();
  if (video) {
    try {
      video.pause();
      video.removeAttribute('src');
      video.load();
    } catch {} // it's on its way out
    if (removeElement) video.remove();
  }
  if (homeDashboardVideoObjectUrl) URL.revokeObjectURL(homeDashboardVideoObjectUrl);
  homeDashboardVideoObjectUrl = '';
}

async function homeDashboardAttachVideo(): Promise<void> {
  if (!homeDashboardReadVideoMeta() || !homeDashboardVideoShouldPlay() || homeDashboardVideoDecodeFailed) {
    homeDashboardReleaseVideoSource(true);
    return;
  }
  const card = document.querySelector('#empty-home .daily-review-card');
  if (!card) return;
  const shown = homeDashboardVideoElement();
  if (shown && homeDashboardVideoObjectUrl) {
    shown.play().catch(() => {});
    return;
  }
  if (homeDashboardVideoAttachBusy) return;

  homeDashboardVideoAttachBusy = true;
  homeDashboardReleaseVideoSource(true);
  const token = homeDashboardVideoLoadToken;
  let overtaken = false;
  try {
    const record = await homeDashboardGetVideoBlob();
    overtaken = token !== homeDashboardVideoLoadToken || !homeDashboardVideoShouldPlay();
    if (overtaken) return;
    if (!record?.blob) {
      removeStoredText(HOME_DASHBOARD_VIDEO_META_KEY);
      homeDashboardRenderVideoActions();
      return;
    }
    homeDashboardVideoObjectUrl = URL.createObjectURL(record.blob);
    const video = createHomeVideoElement(homeDashboardVideoObjectUrl, token);
    card.prepend(video);
    video.play().catch(() => {});
  } catch (error) {
    console.warn('[HomeDashboardVideo]', error);
    homeDashboardReleaseVideoSource(true);
    homeDashboardNotify('主页 MP4 读取失败，请重新选择');
  } finally {
    homeDashboardVideoAttachBusy = false;
    // Whoever overtook this attempt found it busy and left the film to it.
    if (overtaken && homeDashboardVideoShouldPlay() && !homeDashboardVideoDecodeFailed) {
      setTimeout(homeDashboardUpdateVideoPower, 0);
    }
  }
}

function createHomeVideoElement(address: string, token: number): HTMLVideoElement {
  const video = document.createElement('video');
  video.className = 'home-dashboard-video';
  video.setAttribute('aria-hidden', 'true');
  video.setAttribute('playsinline', '');
  Object.assign(video, { muted: true, defaultMuted: true, loop: true, playsInline: true, preload: 'metadata' });
  const onError = () => {
    if (token !== homeDashboardVideoLoadToken || !video.getAttribute('src')) return;
    homeDashboardVideoDecodeFailed = true;
    homeDashboardReleaseVideoSource(true);
    homeDashboardNotify('这个 MP4 无法解码，请换成 H.264 编码的 MP4');
  };
  video.addEventListener('error', onError, { once: true });
  video.src = address;
  return video;
}

/** Binds the file input, and the moments that show or hide the film. May be called again for a new input. */
function bindHomeDashboardVideoControls(): void {
  const input = document.getElementById('home-dashboard-video-input') as HTMLInputElement | null;
  if (input && input !== homeDashboardVideoBoundInput) {
    homeDashboardVideoBoundInput = input;
    input.addEventListener('change', () => {
      const file = input.files?.[0];
      input.value = ''; // the same file can be chosen again
      if (file) handleHomeDashboardVideoFile(file);
    });
  }
  if (homeDashboardVideoBodyObserver) return;
  let classes = document.body.className;
  homeDashboardVideoBodyObserver = new MutationObserver(() => {
    // It also reports a class that was taken away without having been there.
    if (document.body.className === classes) return;
    classes = document.body.className;
    homeDashboardUpdateVideoPower();
  });
  homeDashboardVideoBodyObserver.observe(document.body, { attributeFilter: ['class'] });
  window.addEventListener('pagehide', () => homeDashboardReleaseVideoSource(true));
}

whenStoredElsewhere(HOME_DASHBOARD_VIDEO_META_KEY, showChangedHomeVideo);
