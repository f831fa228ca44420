// The console's memory section: compacts the player's process and has the desktop host release system memory.

type MemoryMaskPart = keyof typeof MEMORY_REDUCT_MASK_BITS;

interface MemorySnapshot {
  totalMB?: number;
  usedMB?: number;
  freeMB?: number;
  usedPercent?: number;
  process?: { rssMB?: number };
}

/** The host's answers, merged field by field. */
interface MemoryStatus {
  ok?: boolean;
  snapshot?: MemorySnapshot;
  elevated?: boolean;
  /**
   * Only an explicit false locks the release buttons; as long as the host hasn't said, they count
   * as available.
   */
  systemPurgeAvailable?: boolean;
  /**
   * `showPurgeResult` judges a purge by the `ok` in here, while a snapshot is judged by the outer
   * one.
   */
  result?: {
    ok?: boolean;
    freedMB?: number;
    partial?: boolean;
    skipped?: boolean;
    reason?: string;
    needAdmin?: boolean;
    message?: string;
  };
  error?: string;
}

const MEMORY_REDUCT_MASK_BITS = { workingSet: 1, modifiedList: 4, standbyList: 8, standbyLow: 16 };
/**
 * The bits above together: 1 + 4 + 8 + 16. A new part needs its bit here too, or the normaliser
 * strips it.
 */
const MEMORY_REDUCT_FULL_MASK = 29;
const MEMORY_SNAPSHOT_GAP_MS = 5000;
const MEMORY_READING_TEXT = '系统内存读取中...';

var memoryStatus: MemoryStatus | null = null;
/**
 * One gap in the past: sending the settings may fill `memoryStatus` before any snapshot was asked
 * for, and the first request must still get through.
 */
var memorySnapshotAskedAt = -MEMORY_SNAPSHOT_GAP_MS;
var memoryFirstRefreshTimer = 0;

function ensureMemoryFxDefaults() {
  // The mask isn't in the list below; it has its own normaliser and is assigned last.
  const mask = normalizeMemorySystemMask(fx.memorySystemMask);
  Object.assign(
    fx,
    readFxSettings(fx, [
      'memoryAutoTrimApp',
      'memoryAutoTrimOnBackground',
      'memoryAutoSystemTrim',
      'memorySystemAutoElevate',
      'memorySystemIntervalMin',
      'memorySystemThresholdPercent',
      'memorySafetyRevision',
    ]),
    { memorySystemMask: mask },
  );
}

/** At least one part is always chosen: none means all. */
function normalizeMemorySystemMask(mask: unknown) {
  // `&` binds before `||`, so an empty result falls back to all parts. 31 loses the unknown 2 and
  // gives 29; 2 alone leaves 0 and gives 29 as well; 12 stays 12.
  return Math.round(Number(mask) || 0) & MEMORY_REDUCT_FULL_MASK || MEMORY_REDUCT_FULL_MASK;
}

function memoryAutoConfigPayload(runNow?: boolean) {
  // Missing counts as on here and for `appTrimEnabled`, but as off for `memoryAutoSystemTrim` and
  // `memorySystemAutoElevate`, which need a real true. The system release also needs background
  // trimming: switching that off sends `enabled: false`. An interval of 0 becomes 30 and one of 3
  // becomes 5; a threshold of 40 becomes 50.
  const inBackground = fx.memoryAutoTrimOnBackground !== false;
  return {
    appTrimEnabled: fx.memoryAutoTrimApp !== false,
    backgroundTrimEnabled: inBackground,
    enabled: fx.memoryAutoSystemTrim === true && inBackground,
    mask: normalizeMemorySystemMask(fx.memorySystemMask),
    intervalMin: Math.max(5, Math.round(Number(fx.memorySystemIntervalMin) || 30)),
    thresholdPercent: clampRange(Math.round(Number(fx.memorySystemThresholdPercent) || 78), 50, 98),
    autoElevate: fx.memorySystemAutoElevate === true,
    runNow: runNow === true,
  };
}

/** Sends the settings. */
async function configureMemoryReductFromFx(_label?: string, runNow?: boolean): Promise<MemoryStatus | null> {
  const host = getDesktopWindowApi();
  if (!host?.configureMemoryReduct) return null;
  ensureMemoryFxDefaults();
  try {
    const status = await host.configureMemoryReduct(memoryAutoConfigPayload(runNow));
    rememberMemoryStatus(status);
    updateMemoryControls();
    return status;
  } catch (error) {
    showMemoryStatus(`Mem Reduct 配置失败: ${memoryErrorText(error)}`);
    return null;
  }
}

function rememberMemoryStatus(status?: MemoryStatus | null) {
  // An answer with neither field is ignored, so a bare error doesn't wipe the known figures. The
  // merge is shallow: a new `snapshot` replaces the old one whole, and fields the answer lacks
  // keep their earlier values.
  if (status?.snapshot || (status && 'systemPurgeAvailable' in status)) memoryStatus = { ...memoryStatus, ...status };
}

async function refreshMemorySnapshot(force?: boolean): Promise<MemoryStatus | null> {
  const host = getDesktopWindowApi();
  if (!host?.getMemorySnapshot) {
    showMemoryStatus('当前不是桌面版，系统内存优化不可用');
    return null;
  }
  const now = performance.now();
  // Inside the gap the last status is returned and the text stays as it is. With no status known,
  // the host is asked regardless of the gap.
  if (!force && memoryStatus && now - memorySnapshotAskedAt < MEMORY_SNAPSHOT_GAP_MS) return memoryStatus;
  // Noted before the await, so calls made while the host is answering are held back too, once a
  // status is known.
  memorySnapshotAskedAt = now;
  try {
    const status: MemoryStatus | null = await host.getMemorySnapshot();
    // Forgetting the status lets the next call ask again without waiting for the gap.
    if (status) rememberMemoryStatus(status);
    else memoryStatus = null;
    const text = status?.ok ? memoryFormatSnapshot(status.snapshot) : '系统内存读取失败';
    showMemoryStatus(status?.elevated ? `${text} | 管理员` : text);
    // Must not be `updateMemoryControls`: with no status known, that one would schedule another
    // refresh, and an empty answer would repeat every 300 ms.
    drawMemoryControls();
    return status;
  } catch (error) {
    showMemoryStatus(`系统内存读取失败: ${memoryErrorText(error)}`);
    return null;
  }
}

function memoryFormatSnapshot(snapshot?: MemorySnapshot | null) {
  if (!snapshot) return MEMORY_READING_TEXT;
  // Missing or unreadable figures show as 0: 8123.6 gives 8124, undefined gives 0.
  const whole = (value?: number) => Math.round(Number(value) || 0);
  const { usedMB, totalMB, usedPercent, freeMB, process } = snapshot;
  const system = `系统 ${whole(usedMB)}/${whole(totalMB)} MB (${whole(usedPercent)}%)`;
  return `${system}, 可用 ${whole(freeMB)} MB, 播放器 ${whole(process?.rssMB)} MB`;
}

function showMemoryStatus(text: string) {
  const line = document.getElementById('memory-status-chip');
  if (line) line.textContent = text || MEMORY_READING_TEXT;
}

function memoryErrorText(error: any) {
  // Anything can be thrown, so a value without a message is shown as text.
  return error?.message || String(error);
}

/** Shows the settings, and asks the host once for its figures. */
function updateMemoryControls() {
  drawMemoryControls();
  // Calls within the 300 ms share one timer. If that request brings no status, the next call
  // schedules another.
  if (memoryStatus || memoryFirstRefreshTimer) return;
  memoryFirstRefreshTimer = setTimeout(() => {
    memoryFirstRefreshTimer = 0;
    refreshMemorySnapshot();
  }, 300);
}

function drawMemoryControls() {
  // The controls below read `fx` directly, so the settings must be in order first. Nothing in here
  // asks the host, which is why a refresh can call it.
  ensureMemoryFxDefaults();
  const available = memoryStatus?.systemPurgeAvailable !== false;

  for (const key of ['memoryAutoTrimApp', 'memoryAutoTrimOnBackground'] as const) {
    // The setting has to be a real boolean: with undefined, `toggle` would flip the class at each
    // draw instead of setting it.
    document.getElementById(`t-${key}`)?.classList.toggle('on', fx[key]);
  }
  for (const key of ['memoryAutoSystemTrim', 'memorySystemAutoElevate'] as const) {
    const toggle = document.getElementById(`t-${key}`);
    if (!toggle) continue;
    toggle.classList.toggle('on', fx[key]);
    // These two stay usable even when the purge is unavailable; just the tooltip differs. The
    // release buttons further down do get locked.
    toggle.classList.remove('dev-locked');
    toggle.ariaDisabled = 'false';
    toggle.title = available
      ? 'Mem Reduct will run only after Vorlane is hidden/minimized and threshold/interval allow it.'
      : 'System-level Mem Reduct is not confirmed by the desktop process yet; app trim remains active.';
  }

  document.getElementById('memory-mask-seg')?.classList.remove('dev-locked');
  for (const button of memoryMaskButtons()) {
    const bit = MEMORY_REDUCT_MASK_BITS[button.dataset.memoryMask as MemoryMaskPart];
    button.classList.toggle('active', (fx.memorySystemMask & bit) !== 0);
  }

  const titles = [
    'Manual system memory release. Vorlane skips it while the main window is visible to avoid CPU spikes.',
    'Manual elevated release. Minimize or hide Vorlane first; the foreground window is skipped to avoid CPU spikes.',
  ];
  const actions = document.querySelectorAll<HTMLButtonElement>('.memory-action-row button');
  // The buttons are found by position: the second and third must stay the manual and the elevated
  // release, in the order of `titles`. The first is left alone.
  [actions[1], actions[2]].forEach((button, index) => {
    if (!button) return;
    button.disabled = !available;
    button.classList.toggle('dev-locked', !available);
    button.title = available ? titles[index] : 'System-level purge is unavailable; background app trim remains active.';
  });

  setRange('fx-memory-interval', fx.memorySystemIntervalMin);
  setRange('fx-memory-threshold', fx.memorySystemThresholdPercent);
}

function memoryMaskButtons() {
  return document.querySelectorAll<HTMLButtonElement>('#memory-mask-seg [data-memory-mask]');
}

function toggleMemoryMaskPart(part: string) {
  const bit = MEMORY_REDUCT_MASK_BITS[part as MemoryMaskPart];
  // An unknown part has no bit and changes nothing.
  if (!bit) return;
  // XOR flips the one part: 29 without 8 is 21. Switching off the last part, 8 ^ 8, gives 0, which
  // the normaliser turns into 29, so all parts light up again.
  fx.memorySystemMask = normalizeMemorySystemMask(normalizeMemorySystemMask(fx.memorySystemMask) ^ bit);
  saveLyricLayout({ user: true, reason: 'memorySystemMask' });
  // Draws the choice at once; without a host, the call below returns before it draws anything.
  updateMemoryControls();
  configureMemoryReductFromFx('mask');
}

/** The button that compacts the player's own process. In plain sight, the host does so for "manual" only. */
async function runAppMemoryTrim(reason?: string) {
  const host = getDesktopWindowApi();
  if (!host?.trimAppMemory) {
    showToast('桌面版才支持进程内存压缩');
    return;
  }
  showMemoryStatus('正在压缩播放器工作集...');
  try {
    const answer = await host.trimAppMemory({ reason: reason || 'manual' });
    if (answer?.ok && answer.after) showMemoryStatus(`播放器已压缩: ${memoryFormatSnapshot(answer.after)}`);
    else if (answer?.skipped && answer.reason === 'foreground-visible') {
      showMemoryStatus('前台可见时不压缩，避免操作卡顿；最小化/隐藏后自动处理');
    } else showMemoryStatus('播放器压缩未完成');
    // Forced, because figures less than 5 seconds old would otherwise be kept although they
    // predate the trim.
    refreshMemorySnapshot(true);
  } catch (error) {
    showMemoryStatus(`播放器压缩失败: ${memoryErrorText(error)}`);
  }
}

/** The button that has the host free the system's memory, as administrator if the user allows. */
async function runSystemMemoryPurge(autoElevate?: boolean) {
  ensureMemoryFxDefaults();
  const host = getDesktopWindowApi();
  if (!host?.purgeSystemMemory) {
    showToast('桌面版才支持系统级释放');
    return;
  }
  showMemoryStatus(
    autoElevate ? '正在请求提权系统释放（前台可见时会跳过）...' : '正在尝试系统级手动释放（前台可见时会跳过）...',
  );
  try {
    const mask = normalizeMemorySystemMask(fx.memorySystemMask);
    const answer: MemoryStatus | null = await host.purgeSystemMemory({
      mask,
      autoElevate: !!autoElevate,
      manual: true,
    });
    rememberMemoryStatus(answer);
    showPurgeResult(answer, !!autoElevate);
    refreshMemorySnapshot(true);
  } catch (error) {
    showMemoryStatus(`系统释放失败: ${memoryErrorText(error)}`);
  }
}

function showPurgeResult(answer: MemoryStatus | null, elevated: boolean) {
  const result = answer?.result;
  // Comes before `ok`, so a skipped purge isn't reported as done even if the answer also says ok.
  if (result?.skipped && result.reason === 'foreground-visible') {
    showMemoryStatus('前台可见时不执行系统释放；先最小化/隐藏再用，避免操作卡顿');
    showToast('前台已跳过系统释放，最小化后再用');
  } else if (result?.ok) {
    showMemoryStatus(`系统释放完成，约释放 ${result.freedMB || 0} MB${result.partial ? '（部分权限）' : ''}`);
    showToast('系统释放完成');
  } else if (result?.needAdmin && elevated) {
    showMemoryStatus('提权释放未完成：可能取消了管理员权限或被系统拦截');
    showToast('提权释放未完成');
  } else if (result?.needAdmin) {
    showMemoryStatus('当前权限只能完成部分释放；需要时可最小化后点提权释放');
    showToast('需要管理员权限的部分已跳过');
  } else {
    showMemoryStatus(`系统释放未完成: ${result?.message || answer?.error || ''}`);
  }
}

/** May run again at any time: each control has one handler, which is set, not added. */
function bindSystemMemoryControls() {
  for (const button of memoryMaskButtons()) {
    button.onclick = () => toggleMemoryMaskPart(button.dataset.memoryMask!);
  }
  bindMemorySlider('fx-memory-interval', 'memorySystemIntervalMin', 5, 180);
  bindMemorySlider('fx-memory-threshold', 'memorySystemThresholdPercent', 50, 98);
  refreshMemorySnapshot();
  // Gives the host the stored settings at startup, before the user touches a control.
  configureMemoryReductFromFx('bind');
}

function bindMemorySlider(
  id: string,
  key: 'memorySystemIntervalMin' | 'memorySystemThresholdPercent',
  min: number,
  max: number,
) {
  const slider = document.getElementById(id) as HTMLInputElement | null;
  if (!slider) return;
  slider.oninput = () => {
    // An unreadable value or 0 takes the default before clamping. For the interval, 3 becomes 5
    // and 200 becomes 180; the next line shows the corrected value on the slider.
    fx[key] = clampRange(Math.round(Number(slider.value) || fxDefaults[key]), min, max);
    setRange(id, fx[key]);
    saveLyricLayout({ user: true, reason: key });
    configureMemoryReductFromFx('slider');
  };
}

// The controls are looked up by id, so the document must be parsed first. The timeout also lets
// the running code finish before anything is bound.
if (document.readyState === 'loading') {
  document.addEventListener('DOMContentLoaded', () => setTimeout(bindSystemMemoryControls));
} else {
  setTimeout(bindSystemMemoryControls);
}
