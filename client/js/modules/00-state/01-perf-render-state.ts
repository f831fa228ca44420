// Start-up marks, and the state of what is drawn in steps: lists, catalogues, covers, the update panel.

interface QueuePanelVirtualState {
  start: number;
  end: number;
  miniStart: number;
  miniEnd: number;
  raf: number;
}

/** How far one service's list of playlists has been loaded. */
interface PlaylistCatalogProviderState {
  enabled: boolean;
  loaded: number;
  total: number;
  nextOffset: number;
  hasMore: boolean;
  loading: boolean;
  error: string;
}

/** The lists of playlists come page by page, service after service. */
interface PlaylistCatalogSyncState {
  token: number;
  loading: boolean;
  timer: number;
  providers: Partial<Record<ServiceKey, PlaylistCatalogProviderState>>;
  error: string;
  startedAt?: number;
}

interface UpdatePreviewState {
  visible: boolean;
  open: boolean;
  status: 'idle' | 'opening' | 'opened' | 'error';
  progress: number;
  currentVersion: string;
  version: string;
  configured: boolean;
  preview: boolean;
  updateAvailable: boolean;
  releaseUrl: string;
  externalUrl: string;
  downloadPageUrl: string;
  downloadPages: { label: string; url: string }[];
  selectedDownloadPageIndex: number;
  errorReason: string;
  message: string;
  hero: string;
  notes: string[];
}

/** Milliseconds since the page's time origin. */
var appPerfMarks: { name: string; value: number }[] = [];

/** What follows the last bar of a song: the next one (and the first after the last), any, or the same again. */
var playMode: 'loop' | 'shuffle' | 'single' = 'loop';

/** The playlist panel's tab. */
var queueViewTab = readPlaylistPanelTabPreference();
/** The queue above the bar is open. */
var miniQueueOpen = false;
/** Raised by each drawing of the list: an older one stops. */
var miniQueueRenderSeq = 0;
/** The queue has changed while its panel was hidden: it's drawn when it next shows. */
var queuePanelDirty = false;
/** Which rows are in the page at the moment: those on screen and a few around them. */
var queuePanelVirtualState: QueuePanelVirtualState = { start: -1, end: -1, miniStart: -1, miniEnd: -1, raf: 0 };
/** The scroll handlers are in place. */
var miniQueueLazyBound = false;
/** The scroll handlers are in place. */
var playlistPanelLazyBound = false;
/** The wheel handlers are in place. */
var smoothWheelScrollBound = false;
/** See `PlaylistCatalogSyncState`. */
var playlistCatalogSyncState: PlaylistCatalogSyncState = {
  token: 0,
  loading: false,
  timer: 0,
  providers: {},
  error: '',
};
/** Raised by every change of the playlists: who keeps something made from them compares it. */
var playlistCatalogRevision = 0;

/** Raised by every new cover: work for an older one stops. */
var coverProcessToken = 0;
/** The depth model, once it's loaded. */
var aiDepthPipeline: DepthPipeline | null = null;
var aiDepthReady = false;
/** The model is being loaded. */
var aiDepthBusy = false;
/** No attempt before this time. 0 allows one at once. */
var aiDepthFailUntil = 0;
/** 0 before the first. */
var aiDepthLastRunAt = 0;
/** Between two estimates: each keeps the machine busy for a while. */
var aiDepthMinGapMs = 18000;
/** Finished reliefs, by `coverDepthCacheId`; `ai` says whether the model has improved it. */
var coverDepthCache: Record<string, { canvas: ImageData; ai: boolean }> = Object.create(null);
/** The ids of `coverDepthCache`, from the least to the most recently used. */
var coverDepthCacheKeys: string[] = [];
var backgroundCacheTrimTimer = 0;

var updatePreviewState: UpdatePreviewState = {
  visible: false,
  open: false,
  status: 'idle',
  progress: 0,
  currentVersion: '%VERSION%',
  version: '%VERSION%',
  configured: false,
  preview: false,
  updateAvailable: false,
  releaseUrl: '',
  externalUrl: '',
  downloadPageUrl: '',
  downloadPages: [],
  selectedDownloadPageIndex: 0,
  errorReason: '',
  message: '',
  hero: '当前版本已是最新。',
  notes: ['修复多行歌词与 3D 歌单架的显示层级', '优化更新入口与安装包获取流程'],
};

/** Records a start-up mark, in `appPerfMarks` and in the browser's own timeline. */
function markAppPerf(name: string) {
  try {
    const value = Math.round(performance.now());
    appPerfMarks.push({ name, value });
    performance.mark(`vorlane:${name}`);
    if (appPerfMarks.length <= 16) console.debug('[VorlanePerf]', name, `${value}ms`);
  } catch {}
}

/** Logs what blocks the page in its first 15 seconds. */
function installStartupLongTaskObserver() {
  try {
    if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return;
    const observer = new PerformanceObserver(list => {
      for (const { startTime, duration } of list.getEntries()) {
        if (startTime > 15000) continue;
        console.debug('[VorlanePerf] longtask', `${Math.round(startTime)}ms`, `${Math.round(duration)}ms`);
      }
    });
    observer.observe({ entryTypes: ['longtask'] });
    setTimeout(() => observer.disconnect(), 16000);
  } catch {}
}

markAppPerf('script-start');
installStartupLongTaskObserver();
