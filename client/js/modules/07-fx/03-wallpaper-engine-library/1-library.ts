// The user's local Wallpaper Engine projects as the desktop host last listed them, and the one behind the player.
// The host finds the projects and serves their pictures; what it sends is put into form here before anybody sees it.

/** One project of the current list. */
interface WallpaperEngineProject {
  /** 24 hex digits. */
  id: string;
  title: string;
  /** "scene", "web" and "application" have meanings; any other word may come. */
  projectType: string;
  /** Of the project's own file; empty when that is neither. */
  mediaType: 'video' | 'image' | '';
  mediaAnimated: boolean;
  /** The project's own picture or video can be shown as it is. */
  playable: boolean;
  /** The user's Wallpaper Engine can run the scene live. */
  enginePlayable: boolean;
  previewOnly: boolean;
  hasPreview: boolean;
  previewAnimated: boolean;
  source: string;
  sourceLabel: string;
  /** Digits; empty for a project that isn't from the workshop. */
  workshopId: string;
  propertyCount: number;
  audioPropertyCount: number;
  mutedAudioPropertyCount: number;
  /** Part of each media address, so that a changed project isn't shown from a cache. */
  updatedAt: number;
  safetyMode: 'native-engine' | 'direct-media' | 'preview-only';
}

/** A folder that the user added by hand. */
interface WallpaperEngineManualRoot {
  id?: string;
  name?: string;
}

/** The host's answer to listing, adding and removing, as received. */
interface WallpaperEngineLibrarySnapshot {
  ok?: boolean;
  error?: string;
  /** The user closed the host's picker. */
  canceled?: boolean;
  projects?: unknown;
  mediaToken?: string;
  manualRoots?: WallpaperEngineManualRoot[];
  count?: number;
  dynamicCount?: number;
  enginePlayableCount?: number;
  previewOnlyCount?: number;
  elapsedMs?: number;
  /** `available` is false when there's no usable Wallpaper Engine. */
  runtime?: { available?: boolean };
}

type WallpaperEnginePropertyValue = boolean | number | string;

interface WallpaperEnginePropertyOption {
  label: string;
  value: WallpaperEnginePropertyValue;
}

/** A setting that a project offers its user. */
interface WallpaperEngineProjectProperty {
  key: string;
  label: string;
  type: string;
  value: WallpaperEnginePropertyValue | null;
  options: WallpaperEnginePropertyOption[];
  /** Controls sound. */
  audio: boolean;
  /** The host silences it on every load. */
  autoMuted: boolean;
}

interface WallpaperEngineProjectDetails {
  id: string;
  title: string;
  projectType: string;
  workshopId: string;
  propertyCount: number;
  audioPropertyCount: number;
  mutedAudioPropertyCount: number;
  properties: WallpaperEngineProjectProperty[];
}

/** How a project is shown: its preview picture, its own picture or video, or its scene run live. */
type WallpaperEngineKind = 'preview' | 'media' | 'engine';

/** The project chosen as background, with what is needed of it before the library has been listed. */
interface WallpaperEngineSelection {
  version: 1;
  active: boolean;
  id: string;
  title: string;
  kind: WallpaperEngineKind;
  mediaType: 'video' | 'image';
  mediaAnimated: boolean;
  hasPreview: boolean;
  previewAnimated: boolean;
  projectType: string;
  updatedAt: number;
}

/** In the host's order. */
var wallpaperEngineProjects: WallpaperEngineProject[] = [];
/** Null before the first listing and after a failed one. */
var wallpaperEngineLibrarySnapshot: WallpaperEngineLibrarySnapshot | null = null;
/** Opens the host's media addresses: 48 hex digits, or empty. */
var wallpaperEngineMediaToken = '';
/** The host is listing, adding or removing; until it answers, nothing else is asked of it. */
var wallpaperEngineLibraryBusy = false;
// Projects that have disappeared stay in both sets: they may come back.
var favoriteWallpaperEngineIds = readWallpaperEngineIdSet(WALLPAPER_ENGINE_FAVORITES_STORE_KEY);
var hiddenWallpaperEngineIds = readWallpaperEngineIdSet(WALLPAPER_ENGINE_HIDDEN_STORE_KEY);
/** In memory it may show the preview of a project whose media failed; storage keeps the user's choice. */
var wallpaperEngineSelection = readWallpaperEngineSelection();

/** Projects and scene sessions have ids of 24 hex digits. */
function isWallpaperEngineId(id: unknown): boolean {
  return typeof id === 'string' && /^[0-9a-f]{24}$/i.test(id);
}

// ---- What the host sends ----

// Control characters become spaces.
function wallpaperEngineText(value: unknown, length: number): string {
  return String(value || '')
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .slice(0, length);
}

// One tidy line, the fallback when nothing is left.
function wallpaperEngineLine(value: unknown, fallback: string): string {
  const line = wallpaperEngineText(value, Infinity).replace(/\s+/g, ' ').trim();
  return line.slice(0, 160) || fallback;
}

// Only the characters that the pattern doesn't match.
function wallpaperEngineWord(value: unknown, unwanted: RegExp, length: number): string {
  return String(value || '')
    .replace(unwanted, '')
    .slice(0, length);
}

function wallpaperEngineProjectId(value: unknown): string {
  return wallpaperEngineWord(value, /[^0-9a-f]/gi, 24);
}

function wallpaperEnginePropertyCount(value: unknown): number {
  return clampRange(Number(value) || 0, 0, 256);
}

/** Null when the id is no project's. */
function normalizeWallpaperEngineProject(entry: any): WallpaperEngineProject | null {
  const id = wallpaperEngineProjectId(entry?.id);
  if (id.length !== 24) return null;
  const projectType = wallpaperEngineWord(String(entry.projectType || '').toLowerCase(), /[^a-z0-9_-]/g, 32);
  const mediaType = ['video', 'image'].includes(entry.mediaType) ? entry.mediaType : '';
  return {
    id,
    title: wallpaperEngineLine(entry.title, 'Wallpaper Engine'),
    projectType: projectType || 'unknown',
    mediaType,
    mediaAnimated: entry.mediaAnimated === true,
    playable: entry.playable === true && mediaType !== '',
    enginePlayable: entry.enginePlayable === true && projectType === 'scene',
    previewOnly: entry.previewOnly === true || (entry.playable !== true && entry.enginePlayable !== true),
    hasPreview: entry.hasPreview === true,
    previewAnimated: entry.previewAnimated === true,
    source: String(entry.source || '').slice(0, 32),
    sourceLabel: wallpaperEngineText(entry.sourceLabel || '本地项目', 80),
    workshopId: wallpaperEngineWord(entry.workshopId, /\D/g, 32),
    propertyCount: wallpaperEnginePropertyCount(entry.propertyCount),
    audioPropertyCount: wallpaperEnginePropertyCount(entry.audioPropertyCount),
    mutedAudioPropertyCount: wallpaperEnginePropertyCount(entry.mutedAudioPropertyCount),
    updatedAt: Math.max(0, Number(entry.updatedAt) || 0),
    safetyMode: ['native-engine', 'direct-media'].includes(entry.safetyMode) ? entry.safetyMode : 'preview-only',
  };
}

/** Null when the id is no project's. */
function normalizeWallpaperEngineProjectDetails(reply: any): WallpaperEngineProjectDetails | null {
  const id = wallpaperEngineProjectId(reply?.id);
  if (id.length !== 24) return null;
  const entries: unknown[] = Array.isArray(reply.properties) ? reply.properties.slice(0, 256) : [];
  const properties = entries.map(normalizeWallpaperEngineProperty).filter(property => property.key);
  return {
    id,
    title: wallpaperEngineLine(reply.title, 'Wallpaper Engine'),
    projectType: wallpaperEngineWord(reply.projectType, /[^\w-]/g, 32) || 'unknown',
    workshopId: wallpaperEngineWord(reply.workshopId, /\D/g, 32),
    propertyCount: Number(reply.propertyCount) ? wallpaperEnginePropertyCount(reply.propertyCount) : properties.length,
    audioPropertyCount: wallpaperEnginePropertyCount(reply.audioPropertyCount),
    mutedAudioPropertyCount: wallpaperEnginePropertyCount(reply.mutedAudioPropertyCount),
    properties,
  };
}

function normalizeWallpaperEngineProperty(entry: any): WallpaperEngineProjectProperty {
  const isValue = (value: unknown) => ['boolean', 'number', 'string'].includes(typeof value);
  const key = wallpaperEngineWord(entry?.key, /[^\w.-]/g, 128);
  const value = isValue(entry?.value) ? entry.value : null;
  const options: any[] = Array.isArray(entry?.options) ? entry.options.slice(0, 64) : [];
  return {
    key,
    label: wallpaperEngineLine(entry?.label, key),
    type: wallpaperEngineWord(entry?.type, /[^\w-]/g, 32) || 'unknown',
    value: typeof value === 'string' ? wallpaperEngineText(value, 512) : value,
    options: options
      .filter(option => isValue(option?.value))
      .map(option => ({ label: wallpaperEngineText(option.label || '选项', 160), value: option.value })),
    audio: entry?.audio === true,
    autoMuted: entry?.autoMuted === true,
  };
}

/** Takes the fields of a project as well as those of a selection. */
function normalizeWallpaperEngineSelection(value: any): WallpaperEngineSelection {
  const id = wallpaperEngineProjectId(value?.id);
  return {
    version: 1,
    active: value?.active === true && id.length === 24,
    id,
    title: wallpaperEngineText(value?.title, 160),
    kind: ['engine', 'media'].includes(value?.kind) ? value.kind : 'preview',
    mediaType: value?.mediaType === 'video' ? 'video' : 'image',
    mediaAnimated: value?.mediaAnimated === true,
    hasPreview: value?.hasPreview === true,
    previewAnimated: value?.previewAnimated === true,
    projectType: String(value?.projectType || 'unknown').slice(0, 32),
    updatedAt: Math.max(0, Number(value?.updatedAt) || 0),
  };
}

// ---- What is kept ----

function readWallpaperEngineSelection(): WallpaperEngineSelection {
  return normalizeWallpaperEngineSelection(readStoredJson(WALLPAPER_ENGINE_SELECTION_STORE_KEY));
}

function saveWallpaperEngineSelection(): void {
  wallpaperEngineSelection = normalizeWallpaperEngineSelection(wallpaperEngineSelection);
  saveStoredJson(WALLPAPER_ENGINE_SELECTION_STORE_KEY, wallpaperEngineSelection);
}

function readWallpaperEngineIdSet(key: string): Set<string> {
  return new Set(readWallpaperEngineIds(readStoredJson(key)));
}

function readWallpaperEngineIds(stored: any): string[] {
  return Array.isArray(stored) ? stored.filter(isWallpaperEngineId) : [];
}

function saveWallpaperEngineIdSet(key: string, ids: Set<string>): void {
  saveStoredJson(key, [...ids]);
}

// ---- Projects and their addresses ----

function wallpaperEngineProjectById(id: unknown): WallpaperEngineProject | null {
  return wallpaperEngineProjects.find(project => project.id === String(id)) ?? null;
}

/** Where the host serves a project's preview picture, or its own picture or video. */
function wallpaperEngineMediaUrl(item: WallpaperEngineProject, kind: WallpaperEngineKind): string {
  const [id, version, token] = [item.id, item.updatedAt || 0, wallpaperEngineMediaToken].map(urlPart);
  return `vorlane-wallpaper://${kind === 'media' ? 'media' : 'preview'}/${id}?v=${version}&token=${token}`;
}

// ---- Asking the host ----

/** The desktop host's bridge; null without a host. An older host lacks members: test each before calling it. */
function wallpaperEngineDesktopApi(): Partial<DesktopWindow> | null {
  try {
    return getDesktopWindowApi();
  } catch {
    return null;
  }
}

/** Lists the library anew; `force` has the host look at the disk again. Gives the projects, none after a failure. */
async function loadWallpaperEngineLibrary(force?: boolean, showNotice?: boolean): Promise<WallpaperEngineProject[]> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.listWallpaperEngineProjects !== 'function') {
    updateWallpaperEngineLibraryStatus(null, '仅桌面版支持本地壁纸识别');
    if (showNotice) showToast('当前环境不支持 Wallpaper Engine 本地识别');
    return [];
  }
  if (wallpaperEngineLibraryBusy) return wallpaperEngineProjects;
  let failure = '';
  setWallpaperEngineLibraryBusy(true);
  try {
    const snapshot = checkWallpaperEngineReply(
      await host.listWallpaperEngineProjects({ force: force === true }),
      '扫描失败',
    );
    consumeWallpaperEngineSnapshot(snapshot);
    const { count } = snapshot;
    if (showNotice) {
      showToast(count ? `已识别 ${count} 个 Wallpaper Engine 项目` : '没有识别到 Wallpaper Engine 项目');
    }
  } catch (error) {
    failure = (error as Error | undefined)?.message || '扫描失败';
    wallpaperEngineProjects = [];
    wallpaperEngineLibrarySnapshot = null;
    wallpaperEngineMediaToken = '';
    renderWallpaperEngineManualRoots();
    if (showNotice) showToast('Wallpaper Engine 识别失败');
  } finally {
    setWallpaperEngineLibraryBusy(false, failure);
  }
  return wallpaperEngineProjects;
}

function refreshWallpaperEngineLibrary(): Promise<WallpaperEngineProject[]> {
  return loadWallpaperEngineLibrary(true, true);
}

async function chooseWallpaperEngineDirectory(): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.chooseWallpaperEngineDirectory !== 'function') return showToast('当前环境不支持目录导入');
  await changeWallpaperEngineLibrary(() => host.chooseWallpaperEngineDirectory!(), {
    done: ({ count }) => `目录已加入壁纸索引，共识别 ${count || 0} 个项目`,
    refused: '导入失败',
    failed: 'Wallpaper Engine 目录导入失败',
    status: '导入失败',
  });
}

async function chooseWallpaperEngineProjectFile(): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.chooseWallpaperEngineProjectFile !== 'function') {
    return showToast('当前环境不支持 Wallpaper Engine 场景包导入');
  }
  await changeWallpaperEngineLibrary(() => host.chooseWallpaperEngineProjectFile!(), {
    done: () => 'Wallpaper Engine 项目已加入索引；Scene 将由本机官方引擎实时运行',
    refused: '导入失败',
    failed: '项目文件导入失败',
  });
}

async function removeWallpaperEngineDirectory(rootId: string): Promise<void> {
  const host = wallpaperEngineDesktopApi();
  if (typeof host?.removeWallpaperEngineDirectory !== 'function') return;
  await changeWallpaperEngineLibrary(() => host.removeWallpaperEngineDirectory!(rootId), {
    done: () => '已移除手动导入目录，Steam 自动识别不受影响',
    refused: '移除失败',
    failed: '目录移除失败',
  });
}

interface WallpaperEngineChangeTexts {
  done: (snapshot: WallpaperEngineLibrarySnapshot) => string;
  /** The host says no without a reason. */
  refused: string;
  /** The call itself breaks without a reason. */
  failed: string;
  /** The same in the status line, where that differs. */
  status?: string;
}

// Adds to the library or takes from it. After a failure it stays as it was.
async function changeWallpaperEngineLibrary(
  ask: () => Promise<WallpaperEngineLibrarySnapshot>,
  texts: WallpaperEngineChangeTexts,
): Promise<void> {
  if (wallpaperEngineLibraryBusy) return;
  let failure = '';
  setWallpaperEngineLibraryBusy(true);
  try {
    const reply = await ask();
    if (reply?.canceled === true) return;
    const snapshot = checkWallpaperEngineReply(reply, texts.refused);
    consumeWallpaperEngineSnapshot(snapshot);
    showToast(texts.done(snapshot));
  } catch (error) {
    const message = (error as Error | undefined)?.message;
    failure = message || texts.status || texts.failed;
    showToast(message || texts.failed);
  } finally {
    setWallpaperEngineLibraryBusy(false, failure);
  }
}

function setWallpaperEngineLibraryBusy(busy: boolean, failure = ''): void {
  wallpaperEngineLibraryBusy = busy;
  updateWallpaperEngineLibraryStatus(wallpaperEngineLibrarySnapshot, failure);
  renderWallpaperEngineLibrary();
}

/** Throws what the host gave as the reason, or the fallback, unless it did what was asked. */
function checkWallpaperEngineReply<Reply extends { ok?: boolean; error?: string }>(
  reply: Reply | null | undefined,
  fallback: string,
): Reply {
  if (!reply || reply.ok === false) throw new Error(reply?.error || fallback);
  return reply;
}

/** Takes over what the host has listed. What plays goes on playing. */
function consumeWallpaperEngineSnapshot(snapshot?: WallpaperEngineLibrarySnapshot | null): void {
  wallpaperEngineLibrarySnapshot = snapshot ?? null;
  const token = String(snapshot?.mediaToken ?? '');
  wallpaperEngineMediaToken = /^[0-9a-f]{48}$/i.test(token) ? token.toLowerCase() : '';
  const entries: unknown[] = Array.isArray(snapshot?.projects) ? snapshot.projects : [];
  wallpaperEngineProjects = entries.map(normalizeWallpaperEngineProject).filter(project => project !== null);
  renderWallpaperEngineManualRoots();
  updateWallpaperEngineLibraryStatus(wallpaperEngineLibrarySnapshot);
  renderWallpaperEngineLibrary();
  renewWallpaperEngineSelection();
}

// The selection keeps what it knows of its project up to date.
function renewWallpaperEngineSelection(): void {
  const { active, id, kind } = wallpaperEngineSelection;
  const project = active && wallpaperEngineProjectById(id);
  if (!project) return;
  const runsNoMore = kind === 'engine' && !project.enginePlayable;
  wallpaperEngineSelection = normalizeWallpaperEngineSelection({
    ...project,
    active,
    kind: runsNoMore ? (project.playable ? 'media' : 'preview') : kind,
    mediaType: kind === 'engine' && !runsNoMore ? 'video' : kind === 'media' ? project.mediaType : 'image',
  });
  saveWallpaperEngineSelection();
}

// ---- Favourites and hidden projects ----

function toggleFavoriteWallpaperEngineItem(id: unknown): void {
  const text = String(id);
  catchUpWithOtherTabs(WALLPAPER_ENGINE_FAVORITES_STORE_KEY);
  if (!favoriteWallpaperEngineIds.delete(text)) favoriteWallpaperEngineIds.add(text);
  saveWallpaperEngineIdSet(WALLPAPER_ENGINE_FAVORITES_STORE_KEY, favoriteWallpaperEngineIds);
  renderWallpaperEngineLibrary();
}

/** Takes the project off the list only: behind the player it stays. */
function hideWallpaperEngineItem(id: unknown): void {
  catchUpWithOtherTabs(WALLPAPER_ENGINE_HIDDEN_STORE_KEY);
  hiddenWallpaperEngineIds.add(String(id));
  saveWallpaperEngineIdSet(WALLPAPER_ENGINE_HIDDEN_STORE_KEY, hiddenWallpaperEngineIds);
  renderWallpaperEngineLibrary();
}

function restoreHiddenWallpaperEngineItems(): void {
  if (!hiddenWallpaperEngineIds.size) return showToast('没有已隐藏的壁纸');
  hiddenWallpaperEngineIds.clear();
  saveWallpaperEngineIdSet(WALLPAPER_ENGINE_HIDDEN_STORE_KEY, hiddenWallpaperEngineIds);
  renderWallpaperEngineLibrary();
  showToast('已恢复全部隐藏壁纸');
}

shareRecord(WALLPAPER_ENGINE_FAVORITES_STORE_KEY, {
  read: readWallpaperEngineIds,
  get: () => [...favoriteWallpaperEngineIds],
  set: ids => {
    favoriteWallpaperEngineIds = new Set(ids);
    renderWallpaperEngineLibrary();
  },
});
shareRecord(WALLPAPER_ENGINE_HIDDEN_STORE_KEY, {
  read: readWallpaperEngineIds,
  get: () => [...hiddenWallpaperEngineIds],
  set: ids => {
    hiddenWallpaperEngineIds = new Set(ids);
    renderWallpaperEngineLibrary();
  },
});
