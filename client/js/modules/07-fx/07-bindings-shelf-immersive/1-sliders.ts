// The console's sliders: each holds one number of `fx`, shows it as text and has a button that brings its default back.

/** The sliders by element id: the setting and the caption. Range and step stand in the page. */
const FX_SLIDERS: Record<string, [key: FxNumberKey, caption: string]> = {
  // Scene and particles
  'fx-intensity': ['intensity', '律动强度'],
  'fx-depth': ['depth', '画面景深'],
  'fx-coverres': ['coverResolution', '封面清晰度'],
  'fx-cineshake': ['cinemaShake', '电影镜头'],
  'fx-point': ['point', '粒子尺寸'],
  'fx-speed': ['speed', '运动速度'],
  'fx-twist': ['twist', '粒子扭曲'],
  'fx-color': ['color', '色彩张力'],
  'fx-bloom': ['bloomStrength', '光晕强度'],
  'fx-scatter': ['scatter', '离散感'],
  'fx-bgfade': ['bgFade', '背景压暗'],

  // Sound terrain and what triggers it
  'fx-sonicamp': ['sonicGroundAmplitude', '地面起伏'],
  'fx-sonicspeed': ['sonicGroundMotionSpeed', '起伏速度'],
  'fx-sonicdensity': ['sonicGroundDensity', '地形密度'],
  'fx-sonicrange': ['sonicGroundRange', '地面范围'],
  'fx-soniclower': ['sonicGroundLower', '歌词避让'],
  'fx-sonicdepth': ['sonicGroundDepth', '地面远近'],
  'fx-sonicautorotate': ['sonicGroundAutoRotate', '地形自转'],
  'fx-sonicglow': ['sonicGroundGlow', '音域光强'],
  'fx-sonicaudiosensitivity': ['sonicAudioSensitivity', 'Kick 灵敏'],
  'fx-sonicaudiobandstart': ['sonicAudioBandStart', '范围起点'],
  'fx-sonicaudiobandend': ['sonicAudioBandEnd', '范围终点'],
  'fx-sonicaudiothreshold': ['sonicAudioThreshold', '触发阈值'],
  'fx-sonicaudiopulse': ['sonicAudioPulseStrength', '触发力度'],
  'fx-sonicsubbass': ['sonicGroundSubBass', '中心低频'],
  'fx-sonicbass': ['sonicGroundBass', '低频重量'],
  'fx-soniclowmid': ['sonicGroundLowMid', '慢波流动'],
  'fx-sonicmid': ['sonicGroundMid', '方向流'],
  'fx-sonichighmid': ['sonicGroundHighMid', '尖峰'],
  'fx-sonicpresence': ['sonicGroundPresence', '闪光触发'],
  'fx-sonicbrilliance': ['sonicGroundBrilliance', '边缘微闪'],
  'fx-sonicair': ['sonicGroundAir', '空气颗粒'],
  'fx-sonicfloatcount': ['sonicGroundFloatingCount', '方块数量'],
  'fx-sonicfloatintensity': ['sonicGroundFloatingIntensity', '方块强度'],
  'fx-sonicfloatmin': ['sonicGroundFloatingMinSize', '方块小值'],
  'fx-sonicfloatmax': ['sonicGroundFloatingMaxSize', '方块大值'],
  'fx-sonicfloatspeed': ['sonicGroundFloatingSpeed', '方块速度'],

  // Workshop preset
  'fx-sonicwegain': ['sonicWorkshopInputGain', '输入压制'],
  'fx-sonicweaudio': ['sonicWorkshopAudioIntensity', '音频响应'],
  'fx-sonicwerange': ['sonicWorkshopResponseRange', '响应范围'],
  'fx-sonicwepeak': ['sonicWorkshopPeakIntensity', '中心高光'],

  // Background, window glass and playlist panel
  'fx-bgopacity': ['backgroundOpacity', '背景透明度'],
  'fx-bgcropx': ['backgroundMediaCropX', '裁切左右'],
  'fx-bgcropy': ['backgroundMediaCropY', '裁切上下'],
  'fx-bgzoom': ['backgroundMediaZoom', '裁切缩放'],
  'fx-windowbgopacity': ['windowBackgroundOpacity', '窗口背景透明'],
  'fx-bgglassopacity': ['backgroundGlassOpacity', '毛玻璃透明'],
  'fx-glassaberration': ['controlGlassChromaticOffset', '玻璃色差'],
  'fx-playlistblur': ['playlistPanelGlassBlur', '左栏雾面'],
  'fx-playlistdensity': ['playlistPanelGlassDensity', '左栏遮挡'],
  'fx-playlistopen': ['playlistPanelOpenDuration', '左栏唤出秒数'],
  'fx-playlistclose': ['playlistPanelCloseDuration', '左栏收起秒数'],

  // Desktop lyrics and full-desktop mode
  'fx-desktoplyricssize': ['desktopLyricsSize', '桌面歌词大小'],
  'fx-desktoplyricsopacity': ['desktopLyricsOpacity', '桌面歌词透明度'],
  'fx-desktoplyricsy': ['desktopLyricsY', '桌面歌词高度'],
  'fx-wallpaperopacity': ['wallpaperOpacity', '壁纸透明度'],

  // Shelf
  'fx-shelfsize': ['shelfSize', '歌单架大小'],
  'fx-shelfx': ['shelfOffsetX', '左右位置'],
  'fx-shelfy': ['shelfOffsetY', '上下位置'],
  'fx-shelfz': ['shelfOffsetZ', '前后景深'],
  'fx-shelfangle': ['shelfAngleY', '侧向角度'],
  'fx-shelfopacity': ['shelfOpacity', '整体透明度'],
  'fx-shelfbgalpha': ['shelfBgOpacity', '背景透明度'],
  'fx-shelfdetailx': ['shelfDetailOffsetX', '详情左右'],
  'fx-shelfdetaily': ['shelfDetailOffsetY', '详情上下'],
  'fx-shelfdetailz': ['shelfDetailOffsetZ', '详情前后'],
  'fx-shelfdetailscale': ['shelfDetailScale', '详情大小'],
  'fx-shelfdetailanglex': ['shelfDetailAngleX', '详情俯仰'],
  'fx-shelfdetailangley': ['shelfDetailAngleY', '详情侧旋'],
  'fx-shelfdetailrowgap': ['shelfDetailRowGap', '详情行间距'],
  'fx-shelfdetailopen': ['shelfDetailOpenDuration', '展开秒数'],
  'fx-shelfdetailclose': ['shelfDetailCloseDuration', '关闭秒数'],
  'fx-shelfdetailrowtime': ['shelfDetailRowDuration', '行入场秒数'],
  'fx-shelfdetailintro': ['shelfDetailIntroStrength', '展开位移'],
  'fx-shelfdetailparallax': ['shelfDetailParallax', '悬浮视差'],
  'fx-shelfsummonopen': ['shelfSummonOpenDuration', '唤出秒数'],
  'fx-shelfsummonclose': ['shelfSummonCloseDuration', '收起秒数'],
  'fx-shelfsummonslide': ['shelfSummonSlide', '唤出位移'],
  'fx-shelfsummonstagger': ['shelfSummonStagger', '卡片错层'],
  'fx-shelfsummonscale': ['shelfSummonScale', '唤出缩放'],
  'fx-shelfsummonparallax': ['shelfSummonParallax', '唤出视差'],
  'fx-shelfcamenter': ['shelfCameraEnterSpeed', '镜头进入速度'],
  'fx-shelfcamexit': ['shelfCameraExitSpeed', '镜头离开速度'],

  // Stage lyrics
  'fx-lyricglow': ['lyricGlowStrength', '溢光强度'],
  'fx-lyricbgadapt': ['lyricBackgroundAdapt', '亮底避光'],
  'fx-lyricspacing': ['lyricLetterSpacing', '字间距'],
  'fx-lyriclineheight': ['lyricLineHeight', '行距'],
  'fx-lyricweight': ['lyricWeight', '字重'],
  'fx-lyriccustomlines': ['lyricCustomLineCount', '显示行数'],
  'fx-lyricglitchintensity': ['lyricGlitchIntensity', '故障强度'],
  'fx-lyricglitchslice': ['lyricGlitchSlice', '切片幅度'],
  'fx-lyricglitchchroma': ['lyricGlitchChroma', '色散强度'],
  'fx-lyricglitchrate': ['lyricGlitchRate', '触发速度'],
  'fx-lyricglitchjitter': ['lyricGlitchJitter', '抖动幅度'],
  'fx-lyriccontextopacity': ['lyricContextOpacity', '上下句清晰'],
  'fx-lyriccontextspread': ['lyricContextSpread', '上下句间距'],
  'fx-lyrictranslationgap': ['lyricTranslationGap', '译文间距'],
  'fx-lyrictranslationscale': ['lyricTranslationScale', '译文字号'],
  'fx-lyrictranslationopacity': ['lyricTranslationOpacity', '译文透明'],
  'fx-lyricedgefade': ['lyricEdgeFade', '边缘渐隐'],
  'fx-lyricmotionsoftness': ['lyricMotionSoftness', '动画柔顺'],
  'fx-lyricscale': ['lyricScale', '歌词大小'],
  'fx-lyricx': ['lyricOffsetX', '左右位置'],
  'fx-lyricy': ['lyricOffsetY', '上下位置'],
  'fx-lyricz': ['lyricOffsetZ', '前后景深'],
  'fx-lyrictiltx': ['lyricTiltX', '上下旋转'],
  'fx-lyrictilty': ['lyricTiltY', '左右旋转'],
};

/**
 * The least time between two redraws during a drag, counted from the start of the last one.
 */
const LYRIC_REFRESH_GAP_MS = 120;
// A drag's lyric settings are stored once it pauses.
const LYRIC_SAVE_DELAY_MS = 360;

/** The pending redraw of the stage lyric, 0 for none, and when the last one was. */
var lyricRealtimeRefreshTimer = 0;
var lyricRealtimeLastRefreshAt = 0;

/** The colour that the opacity's slider shows in place of the cover's light, though nobody chose it: its reset goes back. */
var unchosenBackgroundColor = fxDefaults.backgroundColor;

// ---- What a slider shows ----

/** Shows a value on one slider. Neither reads nor writes the setting, but for the lyric lines, which come from `fx`. */
function setRange(id: string, value: unknown): void {
  const slider = document.getElementById(id) as HTMLInputElement | null;
  // A slider that the page doesn't have is passed over, so callers may go through the whole table.
  if (!slider) return;
  const shown = fxSliderValue(slider, value);
  slider.value = String(shown);
  showFxSliderValue(slider, shown);
}

function fxSliderValue(slider: HTMLInputElement, value: unknown): number {
  switch (slider.id) {
    case 'fx-lyricglow':
      // Keeps the glow within 0 to 0.85: a stored 1.2 shows as 0.85.
      return clampRange(Number(value), 0, 0.85);
    case 'fx-lyricbgadapt':
      return clampRange(Number(value), 0, 1);
    case 'fx-coverres':
      return normalizeCoverResolution(value);
    case 'fx-glassaberration':
      return normalizeControlGlassChromaticOffset(value);
    case 'fx-lyriccustomlines':
      return lyricCustomLineCountValue();
  }
  // With a whole step the value is rounded, 2.6 to 3, and something unreadable becomes 0. With a
  // fractional step it's passed on as a number without rounding.
  return fxSliderDecimals(slider) ? Number(value) : Math.round(Number(value) || 0);
}

// As many as its step has.
function fxSliderDecimals(slider: HTMLInputElement): number {
  // A step of "0.05" has "05" after the point and gives 2; "1" or no step at all has no such part
  // and gives 0.
  return slider.step.split('.')[1]?.length ?? 0;
}

/**
 * Called without a value after a drag, when the slider holds the truth; `setRange` hands over the
 * value it has just worked out.
 */
function showFxSliderValue(slider: HTMLInputElement, value = Number(slider.value)): void {
  const min = Number(slider.min);
  // The bar is filled between zero and the value, not from the left edge. From -2 to 2, zero lies
  // at 0.5: a value of 1 fills 0.5 to 0.75, and -1 fills 0.25 to 0.5. If the range starts above
  // zero, `place(0)` is clamped to 0 and the bar starts at the left.
  const place = (at: number) => clamp01((at - min) / (Number(slider.max) - min));
  slider.style.setProperty('--from', String(Math.min(place(0), place(value))));
  slider.style.setProperty('--to', String(Math.max(place(0), place(value))));
  // Found through the shared parent, so a slider and its caption need an element of their own
  // around them.
  const output = slider.parentElement?.querySelector('output');
  if (!output) return;
  // The number gets as many decimals as the step, so with a step of 0.05 a half reads "0.50" and
  // the caption keeps its width of digits while dragging.
  output.textContent =
    slider.id === 'fx-coverres' ? coverParticleCountLabel(value) : value.toFixed(fxSliderDecimals(slider));
}

// ---- Moving one ----

function bindFxSliders(): void {
  // Each call would add another input listener to every slider, so this must run once, as it does
  // from `bindFxPanel`.
  for (const [id, [key]] of Object.entries(FX_SLIDERS)) {
    const slider = document.getElementById(id) as HTMLInputElement | null;
    if (!slider) continue;
    ensureFxSliderResetButton(id, key);
    slider.addEventListener('input', () => followFxSlider(slider, key));
  }
}

/** Takes everything from the slider's value, as undo moves it too. */
function followFxSlider(slider: HTMLInputElement, key: FxNumberKey): void {
  // Written first, because everything below reads the setting from `fx` and not from the slider.
  fx[key] = Number(slider.value);
  showFxSliderValue(slider);
  // Moving the number of lines also chooses the mode that goes with it;
  // `syncLyricRealtimeFxChange` then brings the mode's controls in line.
  if (key === 'lyricCustomLineCount') fx.lyricDisplayMode = 'custom';
  // Marks the angle as set by hand. `resetFx` takes the mark off again.
  if (key === 'shelfAngleY') fx.shelfAngleYManual = true;
  if (key === 'backgroundOpacity') {
    // Must stand before the mode changes. Only the first move of a drag still finds 'cover' and
    // notes the colour; the moves after it find 'custom' and leave the note alone, so
    // `resetFxSliderValue` can later tell whether another colour has been chosen.
    if (fx.backgroundColorMode === 'cover') unchosenBackgroundColor = fx.backgroundColor;
    fx.backgroundColorMode = 'custom';
    fx.backgroundColorCustom = true;
  }
  if (key.startsWith('sonicAudio')) {
    // The end of the band stays above its start.
    sonicAudioNormalizeFx(fx);
    // Both ends are shown again, whichever slider was moved, since the normalizing may have
    // changed either of them.
    setRange('fx-sonicaudiobandstart', fx.sonicAudioBandStart);
    setRange('fx-sonicaudiobandend', fx.sonicAudioBandEnd);
    refreshSonicAudioMonitorUi();
  }
  if (key.startsWith('sonicWorkshop')) VorlaneSonicWorkshop?.pushProperties?.(true);
  applyFxSliderSetting(key);
  syncLyricRealtimeFxChange(key, { deferred: true });
  // These keys aren't among those of `isDesktopLyricRealtimeFxKey`, so the call above hasn't
  // pushed them.
  if (key.startsWith('desktopLyrics')) pushDesktopLyricsState(true);

  // The two crop sliders and the zoom save under one common reason.
  const reason = key.startsWith('backgroundMedia') ? 'backgroundMediaCrop' : key;
  const save = fxSliderSave(key, reason);
  // A drag fires input events in quick succession. The settings that lyrics share with the desktop
  // go through the delayed save; the others are handed to `saveLyricLayout` at each event.
  if (isDesktopLyricRealtimeFxKey(key)) scheduleLyricLayoutSave(LYRIC_SAVE_DELAY_MS, save);
  else saveLyricLayout(save);
}

function fxSliderSave(key: FxNumberKey, reason: FxSaveReason): FxSaveOptions {
  const save = { user: true, reason };
  return key === 'controlGlassChromaticOffset' ? { ...save, syncDisk: true } : save;
}

// Brings to the screen what a slider's setting drives.
function applyFxSliderSetting(key: FxNumberKey): void {
  if (key === 'coverResolution') applyCoverParticleResolution(fx.coverResolution, { reload: true });
  if (key === 'controlGlassChromaticOffset') applyControlGlassChromaticOffset();
  // The prefix covers opacity, crop, zoom and glass. The window's own opacity begins with another
  // word and needs its own test.
  if (key.startsWith('background') || key === 'windowBackgroundOpacity') updateCustomBackgroundControls();
  // Runs for every key. A setting such as `speed`, which matches none of the other tests, gets
  // only this.
  syncFxUniforms();
  if (key.startsWith('playlistPanel')) applyPlaylistPanelFxSettings();
  if (key.startsWith('shelf')) shelfManager?.refreshTheme?.();
  if (key === 'wallpaperOpacity') pushWallpaperState(true);
}

// ---- The stage lyric follows a drag, a few times a second ----

/** Whether the current line must be built anew to show the setting. */
function isStageLyricRealtimeFxKey(key: string): boolean {
  // The pieces are joined and then split at spaces, so every piece but the last must end in one.
  // Without it, two names would run together and neither would be found.
  const rebuilding =
    'lyricLetterSpacing lyricLineHeight lyricWeight lyricCustomLineCount lyricContextOpacity lyricContextSpread ' +
    'lyricTranslationGap lyricTranslationScale lyricTranslationOpacity lyricEdgeFade lyricMotionSoftness ' +
    'lyricBackgroundAdapt';
  return key.startsWith('lyricGlitch') || rebuilding.split(' ').includes(key);
}

/** Whether the desktop lyrics show the setting too. */
function isDesktopLyricRealtimeFxKey(key: string): boolean {
  // Scale and glow strength need no rebuilding of the stage line, but the desktop lyrics must
  // still be told about them.
  return isStageLyricRealtimeFxKey(key) || key === 'lyricScale' || key === 'lyricGlowStrength';
}

/** `deferred` while the slider is being dragged. */
function syncLyricRealtimeFxChange(key: string, opts: { deferred?: boolean } = {}): void {
  if (key === 'lyricCustomLineCount') updateLyricDisplayModeControls();
  if (key === 'lyricMotionSoftness' || key.startsWith('lyricGlitch')) updateLyricMotionStyleControls();
  // A reset passes no `deferred` and so redraws at once, whenever the last redraw was.
  if (isStageLyricRealtimeFxKey(key)) scheduleStageLyricRealtimeRefresh(opts.deferred === true);
  if (isDesktopLyricRealtimeFxKey(key)) pushDesktopLyricsState(true);
}

function scheduleStageLyricRealtimeRefresh(deferred: boolean): void {
  // The wait is measured from the last redraw, not from this event, so a steady drag can't keep
  // putting it off. After a redraw at 1000 ms, an event at 1050 waits 70 and one at 1090 waits 30:
  // both aim at 1120. An event at 1200 gets -80 and redraws immediately.
  const wait = deferred ? lyricRealtimeLastRefreshAt + LYRIC_REFRESH_GAP_MS - performance.now() : 0;
  if (wait <= 0) {
    flushStageLyricRealtimeRefresh();
    return;
  }
  // Leaves one timer at most. Skipped values don't matter, because the redraw takes no value along
  // from the event that scheduled it.
  clearTimeout(lyricRealtimeRefreshTimer);
  lyricRealtimeRefreshTimer = window.setTimeout(flushStageLyricRealtimeRefresh, wait);
}

function flushStageLyricRealtimeRefresh(): void {
  // Matters when the redraw is called directly: a timer still pending would otherwise repeat it
  // shortly after.
  clearTimeout(lyricRealtimeRefreshTimer);
  lyricRealtimeRefreshTimer = 0;
  lyricRealtimeLastRefreshAt = performance.now();
  refreshStageLyricDisplayMode();
}

// ---- Back to the default ----

function ensureFxSliderResetButton(id: string, key: string): void {
  const block = document.getElementById(id)?.parentElement;
  // The button is looked for in the slider's parent, so a second call adds nothing, and two
  // sliders in one parent would get only one button between them.
  if (!block || block.querySelector('.fx-reset-one')) return;
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'fx-reset-one';
  button.title = button.ariaLabel = '恢复当前滑条默认值';
  button.innerHTML =
    '<svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d="M4.5 9a8 8 0 1 1-.5 4.5M4 4.5V9h4.5" /></svg>';
  button.addEventListener('click', event => {
    event.preventDefault();
    event.stopPropagation();
    resetFxSliderValue(id, key, button);
  });
  block.append(button);
}

function resetFxSliderValue(id: string, key: string, btn?: HTMLElement | null): void {
  // `key` is a plain string here, and the cast below relies on this test. Asking for an own
  // property also turns away inherited names such as 'toString'.
  if (!Object.hasOwn(fxDefaults, key)) return;
  const setting = key as FxNumberKey;
  // The angle isn't copied from `fxDefaults`: as in `resetFx`, its default depends on the camera
  // mode. That's why the lines below show `fx[setting]` and not the table's value.
  if (setting === 'shelfAngleY') applyShelfCameraDefaultAngle(true);
  else fx[setting] = fxDefaults[setting];
  // If the colour is still the one noted when the opacity was first moved, nobody has chosen one
  // since, and the cover's light comes back. A different colour was chosen and stays.
  if (setting === 'backgroundOpacity' && fx.backgroundColor === unchosenBackgroundColor) {
    fx.backgroundColorMode = 'cover';
    fx.backgroundColorCustom = false;
  }
  setRange(id, fx[setting]);
  applyFxSliderSetting(setting);
  syncLyricRealtimeFxChange(setting);
  // Saved without the delay of a drag, and under a reason of its own that tells a reset from a
  // move.
  saveLyricLayout(fxSliderSave(setting, `reset:${setting}`));
  animateFxResetButton(btn);
  showToast('已恢复默认数值');
}

function animateFxResetButton(btn?: HTMLElement | null): void {
  // `typeof` is the one test that doesn't throw when the library's global was never declared. The
  // reset itself is done by now and doesn't depend on the animation.
  if (!btn || typeof gsap === 'undefined') return;
  // A second press during the animation would otherwise leave two tweens working on the same
  // properties. `clearProps` removes the inline styles at the end, so that the stylesheet governs
  // the button again.
  gsap.killTweensOf(btn);
  gsap.fromTo(
    btn,
    { rotation: -120, scale: 0.88 },
    { rotation: 0, scale: 1, duration: 0.48, ease: 'expo.out', clearProps: 'transform' },
  );
  // Touches only the shadow, so it can run alongside the turn above.
  gsap.fromTo(
    btn,
    { boxShadow: '0 0 0 0 rgba(244, 210, 138, 0.38)' },
    { boxShadow: '0 0 0 8px rgba(244, 210, 138, 0)', duration: 0.55, ease: 'sine.out', clearProps: 'boxShadow' },
  );
}
