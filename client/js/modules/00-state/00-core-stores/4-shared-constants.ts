// Constants that several parts of the player share: presets, audio, playback qualities, hotkeys, list sizes.

/** The last entry of `presetMeta`. */
const MAX_VISUAL_PRESET_INDEX = 8;
/** The galaxy of particles that fills the view. */
const STAR_RIVER_PRESET_INDEX = 5;
/** The skull of points. */
const SKULL_PRESET_INDEX = 6;
/** The sound terrain. */
const SONIC_PRESET_INDEX = 7;
/** The embedded wallpaper page. */
const SONIC_WORKSHOP_PRESET_INDEX = 8;

/** Samples that `analyser` looks at; half as many frequencies come out. */
const FFT_SIZE = 2048;
/** As `FFT_SIZE`, for `beatAnalyser`. */
const BEAT_FFT_SIZE = 2048;
const AUDIO_FADE_MIN_MS = 0;
const AUDIO_FADE_MAX_MS = 3000;
/** Stands for silence in exponential gain ramps, which can't reach 0. */
const AUDIO_SILENCE_GAIN = 0.0001;

/** After a resume, playback is checked for a stall at these times. */
const PLAYBACK_RESUME_STALL_DELAYS = [1600, 3600];
/** After a pause of this length, resuming first asks the service for a fresh stream address. */
const PLAYBACK_RESUME_LONG_PAUSE_MS = 8 * 60 * 1000;
/** The same by service, where addresses expire at another time. */
const PLAYBACK_RESUME_LONG_PAUSE_PROVIDER_MS: Partial<Record<ServiceKey, number>> = {
  qishui: 3 * 60 * 1000,
  qq: 8 * 60 * 1000,
  kugou: 8 * 60 * 1000,
  netease: 12 * 60 * 1000,
};

const CUSTOM_LYRIC_FONT_MAX_COUNT = 6;
/** Fonts lie in the page's small storage, as text. */
const CUSTOM_LYRIC_FONT_MAX_BYTES = 3.6 * 1024 * 1024;
/** Ms without movement until the pointer disappears. */
const CURSOR_HIDE_DELAY = 2500;

interface PlaybackQualityOption {
  key: string;
  title: string;
  sub: string;
  /** Only for members of the service's highest level. */
  svip?: boolean;
}

/** What a service plays at until the user chooses. */
const PLAYBACK_QUALITY_DEFAULTS: PlaybackQualityPreference = {
  netease: 'hires',
  qq: 'lossless',
  kugou: 'lossless',
  qishui: 'standard',
  spotify: 'standard',
};

/** Best first. */
const PLAYBACK_QUALITY_OPTIONS: Record<ServiceKey, PlaybackQualityOption[]> = {
  netease: [
    { key: 'jymaster', title: '超清母带', sub: 'SVIP / 最高规格', svip: true },
    { key: 'hires', title: '高清臻音', sub: '默认 / 细节优先' },
    { key: 'lossless', title: '无损 SQ', sub: 'FLAC 优先' },
    { key: 'exhigh', title: '极高 HQ', sub: '320kbps' },
    { key: 'standard', title: '标准', sub: '128kbps' },
  ],
  qq: [
    { key: 'hires', title: 'Hi-Res FLAC', sub: 'QQ 高解析 / 优先尝试' },
    { key: 'lossless', title: '无损 FLAC', sub: 'QQ SQ / 稳定优先' },
    { key: 'exhigh', title: '320k MP3', sub: 'QQ 高品质' },
    { key: 'standard', title: '128k MP3', sub: '兼容优先' },
  ],
  kugou: [
    { key: 'hires', title: 'Hi-Res / 臻品', sub: '酷狗高解析 / 优先尝试' },
    { key: 'lossless', title: '无损 FLAC', sub: '酷狗 SQ / 稳定优先' },
    { key: 'exhigh', title: '320k MP3', sub: '酷狗高品质' },
    { key: 'standard', title: '128k MP3', sub: '兼容优先' },
  ],
  qishui: [{ key: 'standard', title: '汽水匹配源', sub: 'QS 推荐 / 播放自动换源' }],
  spotify: [{ key: 'standard', title: 'Spotify 匹配源', sub: 'SP 搜索 / 播放自动换源' }],
};

/** Shortcuts are modifiers and a physical key code joined by "+"; none is ''. */
interface HotkeyAction {
  key: string;
  label: string;
  category: string;
  local: string;
  global: string;
}

/** In the order of the hotkey window, with the keys that hold until the user sets others. */
const HOTKEY_ACTIONS: HotkeyAction[] = [
  { key: 'togglePlay', label: '播放 / 暂停', category: '播放', local: 'Space', global: 'Ctrl+Alt+Space' },
  { key: 'prevTrack', label: '上一首', category: '播放', local: 'ArrowLeft', global: 'Ctrl+Alt+ArrowLeft' },
  { key: 'nextTrack', label: '下一首', category: '播放', local: 'ArrowRight', global: 'Ctrl+Alt+ArrowRight' },
  { key: 'volumeUp', label: '音量增加', category: '音量', local: 'ArrowUp', global: 'Ctrl+Alt+ArrowUp' },
  { key: 'volumeDown', label: '音量降低', category: '音量', local: 'ArrowDown', global: 'Ctrl+Alt+ArrowDown' },
  { key: 'toggleFullscreen', label: '全屏', category: '窗口', local: 'KeyF', global: 'Ctrl+Alt+KeyF' },
  {
    key: 'toggleDesktopInteraction',
    label: '切换完整桌面模式',
    category: '窗口',
    local: '',
    global: 'Ctrl+Shift+KeyM',
  },
  { key: 'toggleDesktopLyrics', label: '桌面歌词', category: '歌词', local: 'Alt+KeyL', global: 'Ctrl+Alt+KeyL' },
];

/** A beat map's `tempoSource` when its beats follow the tempo tracker's grid. */
const TEMPO_TRACKER_SOURCE = 'tempo-tracker';

/** What a beat does in its bar. Packed beat maps store the position in this list. */
const LOCAL_BEAT_COMBOS = ['', 'downbeat', 'push', 'drop', 'rebound', 'accent'];

/** Rows or cards that a long list draws at once. */
const PLAYLIST_LAZY_BATCH_SIZE = 48;
const PLAYLIST_CATALOG_FIRST_PAGE_SIZE = PLAYLIST_LAZY_BATCH_SIZE;
const PLAYLIST_DETAIL_INITIAL_RENDER = PLAYLIST_LAZY_BATCH_SIZE;
const PLAYLIST_DETAIL_BATCH_SIZE = PLAYLIST_LAZY_BATCH_SIZE;
/** Playlists that are asked for at once after the first page. */
const PLAYLIST_CATALOG_BACKGROUND_PAGE_SIZE = 200;
/** Px from row to row of the queue. The sheet gives rows just this height. */
const QUEUE_VIRTUAL_ROW_STEP = 62;
/** Rows kept in the page beyond those on screen, on each side. */
const QUEUE_VIRTUAL_OVERSCAN = 8;
/** As `QUEUE_VIRTUAL_OVERSCAN`, for playlist cards. */
const PLAYLIST_CARD_VIRTUAL_OVERSCAN_PX = 760;
/** As `QUEUE_VIRTUAL_ROW_STEP`, for an opened playlist's songs. */
const PLAYLIST_DETAIL_ROW_STEP = 56;
/** As `QUEUE_VIRTUAL_OVERSCAN`, for an opened playlist's songs. */
const PLAYLIST_DETAIL_VIRTUAL_OVERSCAN = 7;
/** Px of an opened playlist above its songs. */
const PLAYLIST_DETAIL_OUTER_CHROME_HEIGHT = 142;
/** Px of an opened playlist below its songs. */
const PLAYLIST_DETAIL_OUTER_FOOTER_HEIGHT = 44;

/** Songs of the first page, after which playback can begin. */
const PLAYLIST_QUEUE_INITIAL_BATCH_SIZE = 96;
/** Songs of every later page. */
const PLAYLIST_QUEUE_BACKGROUND_BATCH_SIZE = 160;
/** The next page comes when fewer songs than this remain. */
const PLAYLIST_QUEUE_PLAYBACK_AHEAD_THRESHOLD = 96;
