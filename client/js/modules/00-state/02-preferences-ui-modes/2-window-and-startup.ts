// What the window's close button does, and how playback comes back at the next start.

interface PreferenceOptions {
  toast?: boolean;
}

/** Marks the segmented control's button that carries the value. */
function syncPreferenceSegment(id: string, attribute: string, value: string) {
  for (const button of document.querySelectorAll(`#${id} [${attribute}]`)) {
    button.classList.toggle('active', button.getAttribute(attribute) === value);
  }
}

/** Hands the value of a pressed button to `choose`. Tells whether the control was there and not yet bound. */
function bindPreferenceSegment(id: string, attribute: string, choose: (value: string) => void) {
  const segment = document.getElementById(id);
  if (!segment || segment.dataset.bound) return false;
  segment.dataset.bound = 'true';
  segment.addEventListener('click', event => {
    const button = (event.target as Element).closest(`[${attribute}]`);
    if (button) choose(button.getAttribute(attribute)!);
  });
  return true;
}

function syncCloseBehaviorUi() {
  syncPreferenceSegment('close-behavior-seg', 'data-close-behavior', closeBehaviorPreference);
}

/** Sets `closeBehaviorPreference`, stores it and tells the desktop host. */
function setCloseBehaviorPreference(value: unknown, opts: PreferenceOptions = {}) {
  closeBehaviorPreference = normalizeCloseBehavior(value);
  saveCloseBehaviorPreference(closeBehaviorPreference);
  syncCloseBehaviorUi();
  sendCloseBehaviorToHost(closeBehaviorPreference);
  if (opts.toast) {
    showToast(closeBehaviorPreference === 'tray' ? '关闭按钮将放到后台托盘' : '关闭按钮将直接退出');
  }
}

async function sendCloseBehaviorToHost(value: CloseBehavior) {
  try {
    await getDesktopWindowApi()?.setCloseBehavior?.(value);
  } catch (error) {
    console.warn('[CloseBehavior]', error);
  }
}

/** May run again: a control is bound once. */
function bindCloseBehaviorControls() {
  const choose = (value: string) => {
    if (value === 'tray' && !getDesktopWindowApi()) showToast('桌面版才支持后台托盘');
    else setCloseBehaviorPreference(value, { toast: true });
  };
  if (bindPreferenceSegment('close-behavior-seg', 'data-close-behavior', choose)) syncCloseBehaviorUi();
}

/** Binds the control and tells the host the stored choice. */
function initializeDesktopCloseBehavior() {
  bindCloseBehaviorControls();
  setCloseBehaviorPreference(closeBehaviorPreference);
}

/** Where a restored track starts, in seconds. */
function startupResumeSecondsFromSnapshot(snapshot?: { currentTime?: unknown } | null) {
  if (startupResumeModePreference === 'restart') return 0;
  return Math.max(0, Number(snapshot?.currentTime) || 0);
}

/** Moves the restored track's start, as long as nothing has been loaded. Sets `pendingPlaybackResumeAt`. */
function applyStartupResumeModeToRestoredSnapshot() {
  if (!restoredLastPlaybackSnapshot || audio?.src) return;
  pendingPlaybackResumeAt = startupResumeSecondsFromSnapshot(restoredLastPlaybackSnapshot);
  applyRestoredPlaybackProgressUi({ ...restoredLastPlaybackSnapshot, currentTime: pendingPlaybackResumeAt });
}

function syncStartupResumeModeUi() {
  syncPreferenceSegment('startup-resume-mode-seg', 'data-startup-resume-mode', startupResumeModePreference);
}

/** Sets `startupResumeModePreference` and stores it. */
function setStartupResumeModePreference(value: unknown, opts: PreferenceOptions = {}) {
  startupResumeModePreference = normalizeStartupResumeMode(value);
  saveStartupResumeModePreference(startupResumeModePreference);
  syncStartupResumeModeUi();
  applyStartupResumeModeToRestoredSnapshot();
  if (opts.toast) {
    showToast(startupResumeModePreference === 'restart' ? '恢复播放将重播整首' : '恢复播放将按上次进度继续');
  }
}

/** May run again: a control is bound once. */
function bindStartupResumeModeControls() {
  const choose = (value: string) => setStartupResumeModePreference(value, { toast: true });
  if (bindPreferenceSegment('startup-resume-mode-seg', 'data-startup-resume-mode', choose)) syncStartupResumeModeUi();
}

/** Shows the start-up preferences on their switches. */
function applyStartupAutoplayUi() {
  document.getElementById('t-startupAutoplay')?.classList.toggle('on', startupAutoplayPreference);
  document.getElementById('t-startupFastSkip')?.classList.toggle('on', startupFastSkipPreference);
  syncStartupResumeModeUi();
}

/** Flips `startupAutoplayPreference`; on starts the waiting playback, off stops an attempt under way. */
function toggleStartupAutoplay() {
  startupAutoplayPreference = !startupAutoplayPreference;
  saveBooleanPreference(STARTUP_AUTOPLAY_STORE_KEY, startupAutoplayPreference);
  applyStartupAutoplayUi();
  showToast(startupAutoplayPreference ? '启动自动播放已开启' : '启动自动播放已关闭');

  if (startupAutoplayPreference) {
    startupAutoplayAttempted = false;
    queueStartupAutoplayAfterHomeReveal('setting-toggle');
  } else {
    startupAutoplayHomeQueuedReason = '';
    startupAutoplayJobId++;
    clearStartupAutoplayRetryTimer();
  }
}

/** Flips `startupFastSkipPreference`, which counts from the next start on. */
function toggleStartupFastSkip() {
  startupFastSkipPreference = !startupFastSkipPreference;
  saveBooleanPreference(STARTUP_FAST_SKIP_STORE_KEY, startupFastSkipPreference);
  applyStartupAutoplayUi();
  showToast(startupFastSkipPreference ? '秒启动已开启' : '秒启动已关闭');
}

whenStoredElsewhere(CLOSE_BEHAVIOR_STORE_KEY, () => {
  closeBehaviorPreference = readCloseBehaviorPreference();
  syncCloseBehaviorUi();
});
whenStoredElsewhere(STARTUP_RESUME_MODE_STORE_KEY, () => {
  startupResumeModePreference = readStartupResumeModePreference();
  syncStartupResumeModeUi();
  applyStartupResumeModeToRestoredSnapshot();
});
whenStoredElsewhere(STARTUP_AUTOPLAY_STORE_KEY, () => {
  startupAutoplayPreference = readBooleanPreference(STARTUP_AUTOPLAY_STORE_KEY, false);
  applyStartupAutoplayUi();
});
whenStoredElsewhere(STARTUP_FAST_SKIP_STORE_KEY, () => {
  startupFastSkipPreference = readBooleanPreference(STARTUP_FAST_SKIP_STORE_KEY, false);
  applyStartupAutoplayUi();
});
