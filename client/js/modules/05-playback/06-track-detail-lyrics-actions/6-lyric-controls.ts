// The console's choices of how lyrics show: how many lines, their translations and their motion.

function setLyricDisplayMode(mode: string): void {
  fx.lyricDisplayMode = normalizeLyricDisplayMode(mode);
  updateLyricDisplayModeControls();
  applyLyricSetting('lyricDisplayMode', '歌词行数已切换');
}

function setLyricTranslationMode(mode: string): void {
  fx.lyricTranslationMode = normalizeLyricTranslationMode(mode);
  updateLyricTranslationModeControls();
  applyLyricSetting('lyricTranslationMode', '双语翻译已切换');
}

function setLyricMotionStyle(style: string): void {
  fx.lyricMotionStyle = normalizeLyricMotionStyle(style);
  updateLyricMotionStyleControls();
  applyLyricSetting('lyricMotionStyle', '歌词动画已切换');
}

function toggleLyricGlitchCameraBind(): void {
  fx.lyricGlitchCameraBind = !fx.lyricGlitchCameraBind;
  updateLyricGlitchControls();
  applyLyricSetting(
    'lyricGlitchCameraBind',
    fx.lyricGlitchCameraBind ? '故障歌词已跟随鼓点' : '故障歌词已取消鼓点跟随',
  );
}

function applyLyricSetting(reason: FxSaveReason, notice: string): void {
  refreshStageLyricDisplayMode();
  saveLyricLayout({ user: true, reason });
  showToast(notice);
}

/** What the console's lyric settings do to the shown line. Tools follow them by putting a function in this one's place. */
function refreshStageLyricDisplayMode(): void {
  refreshCurrentLyricStyle();
}

function updateLyricDisplayModeControls(): void {
  markLyricModeButton('lyric-display-mode', fx.lyricDisplayMode);
}

function updateLyricTranslationModeControls(): void {
  markLyricModeButton('lyric-translation-mode', fx.lyricTranslationMode);
}

function updateLyricMotionStyleControls(): void {
  markLyricModeButton('lyric-motion-style', fx.lyricMotionStyle);
  const isGlitch = fx.lyricMotionStyle === 'glitch';
  document.getElementById('lyric-motion-style-seg')?.classList.toggle('glitch-selected', isGlitch);
  updateLyricGlitchControls();
}

function updateLyricGlitchControls(): void {
  const panel = document.getElementById('lyric-glitch-controls');
  const bind = document.getElementById('lyric-glitch-camera-bind');
  if (!panel || !bind) return;
  panel.hidden = fx.lyricMotionStyle !== 'glitch';
  bind.classList.toggle('active', fx.lyricGlitchCameraBind);
  bind.textContent = fx.lyricGlitchCameraBind ? '已跟随鼓点故障' : '跟随鼓点故障';
}

/** Shows on the bar's button whether the stage lyrics are on. */
function updateLyricsToggleButton(): void {
  document.getElementById('lyrics-toggle-btn')?.setAttribute('aria-pressed', String(fx.particleLyrics));
}

// A segment's buttons carry their value in the attribute that its id names.
function markLyricModeButton(name: string, value: string): void {
  for (const button of document.querySelectorAll(`#${name}-seg button`)) {
    button.classList.toggle('active', button.getAttribute(`data-${name}`) === value);
  }
}
