// Start-up marks, and the state of what is drawn in steps: lists, catalogues, covers, the update panel.

interface QueuePanelVirtualState {
  start: number;
  end: number;
  miniStart: number;
  miniEnd: number;
  raf: number;
}

interface PlaylistCatalogProviderState {
  enabled: boolean;
  loaded: number;
  total: number;
  nextOffset: number;
  hasMore: boolean;
  loading: boolean;
  error: string;
}

interface PlaylistCatalogSyncState {
  token: number;
  loading: boolean;
  timer: number;
  providers: Record<string, PlaylistCatalogProviderState>;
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

var playMode: 'loop' | 'shuffle' | 'single' = 'loop';

var queueViewTab = readPlaylistPanelTabPreference();
var miniQueueOpen = false;
// Raised by each drawing of a list: an older one stops.
var miniQueueRenderSeq = 0;
var queueRenderSeq = 0;
var playlistRenderSeq = 0;
var queuePanelDirty = false;
var queuePanelRenderLimit = QUEUE_PANEL_BATCH_SIZE;
var queuePanelRenderKey = '';
var queuePanelVirtualState: QueuePanelVirtualState = { start: -1, end: -1, miniStart: -1, miniEnd: -1, raf: 0 };
var miniQueueLazyBound = false;
var playlistPanelLazyBound = false;
var smoothWheelScrollBound = false;
var playlistCatalogSyncState: PlaylistCatalogSyncState = {
  token: 0,
  loading: false,
  timer: 0,
  providers: {},
  error: '',
};
var playlistCatalogRevision = 0;

var coverProcessToken = 0;
var aiDepthPipeline: DepthPipeline | null = null;
var aiDepthReady = false;
var aiDepthBusy = false;
var aiDepthFailUntil = 0;
var aiDepthLastRunAt = 0;
var aiDepthMinGapMs = 18000;
// Depth maps by cache id, and the ids from the least to the most recently used.
var coverDepthCache: Record<string, { canvas: ImageData; ai: boolean }> = Object.create(null);
var coverDepthCacheKeys: string[] = [];
var backgroundCacheTrimTimer = 0;

var updatePreviewState: UpdatePreviewState = {
  visible: false,
  open: false,
  status: 'idle',
  progress: 0,
  currentVersion: '2.0.3',
  version: '2.0.3',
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
