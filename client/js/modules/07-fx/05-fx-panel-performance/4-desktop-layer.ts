// The controls of what lies on the desktop: its lyrics, and the player as its background where the system can do that.

const DESKTOP_LAYER_TOOLTIPS = {
  desktopLyrics: '全屏幕置顶歌词',
  desktopLyricsClickThrough: '锁定后防误触；鼠标移到桌面歌词上按中键可锁定/解锁',
  desktopLyricsCinema: '桌面歌词绑定鼓点电影震动，基础漂浮始终保留',
  desktopLyricsHighlight: '桌面歌词按播放进度高亮',
  wallpaperMode: '把完整 Vorlane 放到 Windows 桌面；右上控制器可显示、隐藏桌面图标；Esc 退出；重启默认关闭',
};

function updateDesktopLyricsFpsControls(): void {
  const fps = normalizeDesktopLyricsFps(fx.desktopLyricsFps);
  syncPreferenceSegment('desktop-lyrics-fps-seg', 'data-desktop-lyrics-fps', String(fps));
}

function updateWallpaperFpsControls(): void {
  fx.wallpaperFps = normalizeWallpaperFps(fx.wallpaperFps);
  syncPressedSegment('wallpaper-fps-seg', 'data-wallpaper-fps', fx.wallpaperFps);
}

/** Locks the full-desktop mode's controls where the host has said that the system can't do it. */
function updateDevelopmentFxControls(): void {
  const unsupported = desktopWallpaperRuntimeState.supported === false;
  for (const [key, tooltip] of Object.entries(DESKTOP_LAYER_TOOLTIPS)) {
    const toggle = document.getElementById(`t-${key}`);
    if (!toggle) continue;
    const locked = unsupported && key === 'wallpaperMode';
    toggle.classList.toggle('dev-locked', locked);
    if (locked) toggle.classList.remove('on');
    toggle.ariaDisabled = locked ? 'true' : null;
    toggle.title = locked ? '当前系统不支持桌面壁纸模式' : tooltip;
  }
  const opacity = document.getElementById('fx-wallpaperopacity') as HTMLInputElement | null;
  if (opacity) opacity.disabled = unsupported;
  opacity?.closest('.fx-slider')?.classList.toggle('dev-locked', unsupported);
  for (const button of document.querySelectorAll<HTMLButtonElement>('#wallpaper-fps-seg button')) {
    button.disabled = unsupported;
  }
}
