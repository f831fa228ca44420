// The console's switches: each flips one truth value of `fx`, brings what it drives to the screen, saves and tells.

type FxSwitchKey = { [K in FxKey]: FxSettings[K] extends boolean ? K : never }[FxKey];

interface FxSwitch {
  /** What the user is told, on and off. */
  notices?: [on: string, off: string];
  /** How a value that is neither true nor false shows; as its truth where nothing is given. */
  isOn?: (value: unknown) => boolean;
  /** Brings the new value to where it counts. */
  apply?: (on: boolean) => void;
  /** What the user is told instead of turning it on where there's no desktop host. */
  desktopOnly?: string;
}

const isNotFalse = (value: unknown) => value !== false;
const isTrue = (value: unknown) => value === true;

const FX_SWITCHES: Partial<Record<FxSwitchKey, FxSwitch>> = {
  lyricCameraLock: { notices: ['歌词已绑定镜头', '歌词已恢复自由漂浮'] },
  lyricGlow: { notices: ['歌词溢光已开启', '歌词溢光已关闭'], apply: applyLyricGlowSwitch },
  lyricGlowBeat: { notices: ['歌词溢光跟随鼓点', '歌词溢光已脱离鼓点'], apply: applyLyricGlowSwitch },
  lyricGlowParticles: { notices: ['歌词光粒已开启', '歌词光粒已关闭'], apply: () => pushDesktopLyricsState(true) },
  lyricVerticalFloat: { notices: ['歌词上下浮动已开启', '歌词上下浮动已关闭'], isOn: isNotFalse },
  lyricPauseHold: { notices: ['暂停时保留歌词', '暂停时隐藏歌词'], isOn: isNotFalse },
  backgroundStarRiver: {
    notices: ['背景星河已开启', '背景星河已关闭'],
    isOn: isNotFalse,
    apply: () => updateBackgroundStarRiverState(0.016, true),
  },
  cinema: { notices: ['已开启电影镜头', '已关闭电影镜头'] },
  bloom: { notices: ['溢光已开启', '溢光已关闭'] },
  edge: { notices: ['已开启轮廓高亮', '已关闭轮廓高亮'] },
  aiDepth: { apply: () => applyAIDepthSetting() },
  // There's no such layer any more: `createFloatLayer` puts the setting back, and the switch stays off.
  floatLayer: { apply: on => (on ? createFloatLayer() : destroyFloatLayer()) },
  desktopLyrics: {
    notices: ['桌面歌词已开启', '桌面歌词已关闭'],
    apply: () => applyDesktopLyricsState(true),
    desktopOnly: '桌面版才支持桌面歌词',
  },
  desktopLyricsClickThrough: {
    notices: ['桌面歌词已锁定', '桌面歌词可移动'],
    isOn: isNotFalse,
    apply: () => pushDesktopLyricsState(true),
  },
  desktopLyricsCinema: {
    notices: ['桌面歌词电影震动已开启', '桌面歌词电影震动已关闭，基础漂浮保留'],
    isOn: isNotFalse,
    apply: () => pushDesktopLyricsState(true),
  },
  desktopLyricsHighlight: {
    notices: ['桌面歌词高亮跟随已开启', '桌面歌词高亮跟随已关闭'],
    isOn: isTrue,
    apply: () => pushDesktopLyricsState(true),
  },
  wallpaperMode: {},
  sonicGroundFloatingEnabled: { isOn: isNotFalse },
  sonicAudioMonitorEnabled: { isOn: isNotFalse, apply: () => refreshSonicAudioMonitorUi() },
  sonicAudioAutoTrack: { isOn: isNotFalse, apply: () => refreshSonicAudioMonitorUi() },
  shelfShowPodcasts: {
    notices: ['3D歌单架已显示播客歌单', '3D歌单架已隐藏播客歌单'],
    isOn: isNotFalse,
    apply: rebuildShelfForSwitch,
  },
  shelfMergeCollections: {
    notices: ['我的歌单与收藏歌单已合并滚动', '收藏歌单恢复滚到底切页'],
    isOn: isTrue,
    apply: rebuildShelfForSwitch,
  },
  liveBackgroundKeep: {
    notices: ['直播后台保持已开启', '直播后台保持已关闭'],
    isOn: isTrue,
    apply: applyLiveBackgroundSwitch,
  },
  memoryAutoTrimApp: {
    notices: ['播放器进程压缩已开启', '播放器进程压缩已关闭'],
    apply: () => followMemorySwitch(false),
  },
  memoryAutoTrimOnBackground: {
    notices: ['最小化后台会自动压缩', '后台自动压缩已关闭'],
    apply: () => followMemorySwitch(false),
  },
  memoryAutoSystemTrim: {
    notices: ['系统级 Mem Reduct 已开启', '系统级 Mem Reduct 已关闭'],
    // Turned on, it shows at once what it does.
    apply: followMemorySwitch,
    desktopOnly: '桌面版才支持系统级释放',
  },
  memorySystemAutoElevate: {
    notices: ['系统释放允许请求管理员权限', '系统释放不再自动提权'],
    apply: () => followMemorySwitch(false),
  },
};

/** For a press of a switch that only the desktop can follow: elsewhere the user is told so. */
function toggleDesktopFx(key: FxSwitchKey): void {
  const { desktopOnly } = FX_SWITCHES[key] ?? {};
  if (desktopOnly && !fx[key] && !getDesktopWindowApi()) showToast(desktopOnly);
  else toggleFx(key);
}

function toggleFx(key: FxSwitchKey): void {
  if (key === 'wallpaperMode') {
    toggleWallpaperModeFromUi();
    return;
  }
  const { notices, apply } = FX_SWITCHES[key] ?? {};
  fx[key] = !fx[key];
  syncFxUniforms();
  apply?.(fx[key]);
  saveLyricLayout({ user: true, reason: key });
  showFxSwitch(key);
  if (notices) showToast(notices[fx[key] ? 0 : 1]);
}

/** Brings the switch in line with its setting. */
function showFxSwitch(key: FxSwitchKey): void {
  const isOn = FX_SWITCHES[key]?.isOn ?? Boolean;
  const id = { floatLayer: 't-float', aiDepth: 't-aidepth' }[key as string] ?? `t-${key}`;
  document.getElementById(id)?.classList.toggle('on', isOn(fx[key]));
}

function applyLyricGlowSwitch(): void {
  updateLyricGlowControls();
  pushDesktopLyricsState(true);
}

function rebuildShelfForSwitch(): void {
  shelfManager?.rebuild?.(true);
  shelfManager?.refreshTheme?.();
}

function applyLiveBackgroundSwitch(on: boolean): void {
  fx.performanceBackground = on ? 'keep' : 'auto';
  updatePerformanceControls();
  if (on) {
    clearTimeout(backgroundCacheTrimTimer);
    backgroundCacheTrimTimer = 0;
  }
  updateRenderPowerClasses();
  applyRendererPowerMode();
  if (on) recoverVisualsAfterBackground('live-background-keep');
}

function followMemorySwitch(runNow: boolean): void {
  updateMemoryControls();
  configureMemoryReductFromFx('toggle', runNow);
}

// ---- The full-desktop mode, which the desktop host grants ----

/** Asks the host for the other state. The switch shows the wish at once, and the host's answer when it comes. */
async function toggleWallpaperModeFromUi(): Promise<WallpaperModeResult> {
  if (desktopWallpaperRuntimeState.supported === false) {
    showToast('当前系统不支持桌面壁纸模式');
    return { ok: false, enabled: false, error: 'WALLPAPER_PLATFORM_UNSUPPORTED' };
  }
  const wanted = !fx.wallpaperMode;
  fx.wallpaperMode = wanted;
  updateFxInputs();
  const outcome = await applyWallpaperModeState(true);
  if (outcome.rendererStale) return outcome;
  if (!outcome.ok || outcome.enabled !== wanted) {
    showToast(`完整桌面模式${wanted ? '启动' : '关闭'}失败：${desktopWallpaperErrorLabel(outcome.error)}`);
  } else {
    showToast(wanted ? `完整桌面模式已开启 · ${desktopInteractionHotkeyHint()}` : '完整桌面模式已关闭');
  }
  return outcome;
}
