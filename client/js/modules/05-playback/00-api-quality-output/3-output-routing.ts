// Where the sound goes: the primary output, up to four mirrors that each play a copy of the stream, and the bridge that
// makes a virtual cable the primary output. Owns the routing state, whose start values the stored choices give.

const AUDIO_MIRROR_MAX_DRIFT_SECONDS = 0.22;
const AUDIO_MIRROR_SYNC_MS = 2200;

interface AudioOutputMirrorState {
  state:
    | 'unsupported'
    | 'waiting'
    | 'sink-pending'
    | 'sink-ready'
    | 'sink-error'
    | 'play-pending'
    | 'playing'
    | 'paused'
    | 'play-error';
  /** For the routing panel, where something is wrong. */
  message: string;
  at: number;
}

interface HTMLMediaElement {
  _vorlaneAudioMirrorBound?: boolean;

  // On mirrors: the device last asked for, whether it's chosen, and whether a choice is under way.
  _vorlaneSinkId?: string;
  _vorlaneSinkReady?: boolean;
  _vorlaneSinkBusy?: boolean;
}

/** Not every platform lets contexts choose. */
interface AudioContext {
  readonly sinkId?: string | object;
  setSinkId?(id: string): Promise<void>;
}

var audioOutputRenderRequested = false;

// ---- Stored choices. Read before this module has started: no constants of its own here ----

/** At most four distinct ids, without blanks. */
function normalizeAudioOutputIdList(ids: unknown): string[] {
  if (!Array.isArray(ids)) return [];
  return [...new Set(ids.map(id => String(id ?? '').trim()).filter(Boolean))].slice(0, 4);
}

function readAudioOutputDevicePreference(): string {
  return readPreferenceText(AUDIO_OUTPUT_DEVICE_STORE_KEY) ?? '';
}

function readAudioOutputMirrorPreference(): string[] {
  return normalizeAudioOutputIdList(readStoredJson(AUDIO_OUTPUT_MIRROR_STORE_KEY));
}

function readAudioInputBridgePreference(): AudioInputBridgeState {
  const stored = readStoredJson(AUDIO_INPUT_BRIDGE_STORE_KEY);
  return { enabled: !!stored?.enabled, deviceId: String(stored?.deviceId ?? '') };
}

/** Each tab plays where it was told to; what another one has stored since stays where nothing has changed here. */
function saveAudioOutputRoute(): void {
  const saveChoice = (key: string, text: string, unset: string) => {
    const known = knownStoredTexts.get(key) ?? unset;
    if (text !== known || !isStoredElsewhere(key)) savePreferenceText(key, text);
  };
  saveChoice(AUDIO_OUTPUT_DEVICE_STORE_KEY, audioOutputDeviceId, '');
  saveChoice(AUDIO_OUTPUT_MIRROR_STORE_KEY, JSON.stringify(audioOutputMirrorDeviceIds), '[]');
  saveChoice(AUDIO_INPUT_BRIDGE_STORE_KEY, JSON.stringify(audioInputBridgeState), '{"enabled":false,"deviceId":""}');
}

// ---- Devices ----

function audioOutputDeviceById(id: string): MediaDeviceInfo | undefined {
  return audioOutputDevices.find(device => device.deviceId === id);
}

function audioOutputDeviceLabel(device: MediaDeviceInfo | null | undefined, index: number): string {
  return device?.deviceId ? device.label || `输出设备 ${index + 1}` : '系统默认';
}

function audioInputDeviceLabel(device: MediaDeviceInfo | null | undefined, index: number): string {
  return device?.deviceId ? device.label || `输入设备 ${index + 1}` : '输入设备';
}

function isVirtualMicOutputDevice(device?: MediaDeviceInfo | null): boolean {
  const makers = /cable input|vb-audio|voicemeeter|virtual|loopback|blackhole|sonar|stereo mix|立体声混音|虚拟|线缆/i;
  return makers.test(device?.label ?? '');
}

/** The output that the bridge would use; '' when there is no virtual cable. */
function recommendedAudioInputBridgeDeviceId(): string {
  const device = audioOutputDeviceById(audioInputBridgeState.deviceId);
  return (device ?? audioOutputDevices.find(isVirtualMicOutputDevice))?.deviceId ?? '';
}

async function refreshAudioOutputDevices(notice = false): Promise<void> {
  let message = '当前环境不支持输出接口选择';
  let devices: MediaDeviceInfo[] = [];
  let areKnown = false;
  try {
    if (navigator.mediaDevices?.enumerateDevices) {
      devices = await navigator.mediaDevices.enumerateDevices();
      areKnown = devices.every(device => device.deviceId);
      message = '输出接口已刷新';
    }
  } catch {
    message = '输出接口读取失败';
  }
  // Until the page may see them, devices come without ids.
  const isListed = ({ deviceId }: MediaDeviceInfo) => deviceId && deviceId !== 'default';
  audioOutputDevices = devices.filter(device => device.kind === 'audiooutput' && isListed(device));
  audioInputDevices = devices.filter(device => device.kind === 'audioinput' && isListed(device));
  if (areKnown && audioInputBridgeState.enabled && !audioOutputDeviceById(audioInputBridgeState.deviceId)) {
    audioInputBridgeState.enabled = false;
    saveAudioOutputRoute();
  }
  renderAudioOutputDeviceUi();
  if (notice) showToast(message);
}

// A function with a name: however often the controls are bound, it listens once.
function refreshChangedAudioDevices(): void {
  refreshAudioOutputDevices();
}

// ---- The primary output ----

/**
 * Puts the element, the audio graph and the interface sounds on the primary output. Whether the music is routed, or
 * nothing when there was nothing to route. A device that is gone gives way to the system's default.
 */
async function applyAudioOutputDevice(media?: HTMLMediaElement | null): Promise<boolean | undefined> {
  const id = audioOutputDeviceId;
  const nothingToRoute = !media && !audioCtx && !uiSfxCtx;
  if (media) bindAudioOutputMirrorEvents(media);

  const failures: Record<string, any> = {};
  const choose = async (label: string, target?: HTMLMediaElement | AudioContext | null) => {
    if (!target?.setSinkId) return false;
    // Choosing its own device again interrupts a context, and suspends it where there's no device.
    if (target instanceof AudioContext && target.sinkId === id) return true;
    try {
      await target.setSinkId(id);
      return true;
    } catch (error) {
      failures[label] = error;
      return false;
    }
  };
  const element = await choose('audio', media);
  const context = await choose('audio-context', audioCtx);
  const sfx = await choose('ui-sfx', uiSfxCtx);
  const graphRoute = audioReady && !!audioCtx && !!gainNode;
  const routed = context || (!graphRoute && (element || (!media && sfx)));

  syncAudioOutputMirrors('apply-device');
  const errors = Object.values(failures);
  if (!routed && errors.length) {
    console.warn('[AudioOutput]', failures);
    if (errors.some(error => error?.name === 'NotFoundError') && audioOutputDeviceId === id) {
      audioOutputDeviceId = '';
      saveAudioOutputRoute();
    }
  }
  renderAudioOutputDeviceUi();
  return nothingToRoute ? undefined : routed;
}

/** '' is the system's default device. Choosing another device than the bridge's ends the bridge. */
async function setAudioOutputDevice(id: string, notice = false): Promise<void> {
  audioOutputDeviceId = String(id ?? '');
  if (!audioOutputDeviceId || audioOutputDeviceId !== audioInputBridgeState.deviceId) {
    audioInputBridgeState.enabled = false;
  }
  const routed = await applyChangedAudioOutput();
  if (!notice) return;
  if (!id) showToast('已切回系统默认输出');
  else if (routed) showToast('输出接口已切换');
  else if (routed === undefined) showToast('输出接口已保存，播放时自动启用');
  else if (audioReady && !audioCtx?.setSinkId) showToast('当前内核不支持频谱输出实时切换，已保存选择');
  else showToast('当前输出接口暂不可用，已保存选择');
}

function applyChangedAudioOutput(): Promise<boolean | undefined> {
  audioOutputMirrorDeviceIds = normalizeAudioOutputIdList(audioOutputMirrorDeviceIds).filter(
    id => id !== audioOutputDeviceId,
  );
  saveAudioOutputRoute();
  renderAudioOutputDeviceUi();
  return applyAudioOutputDevice(audio);
}

/** The same device switches the bridge on and off, another one moves it. */
async function setAudioInputBridgeDevice(id: string, notice = false): Promise<void> {
  if (!id) {
    if (notice) showToast('未检测到虚拟麦克风线缆输出端');
    renderAudioOutputDeviceUi();
    return;
  }
  const enabled = !(audioInputBridgeState.enabled && audioInputBridgeState.deviceId === id);
  audioInputBridgeState = { enabled, deviceId: id };
  if (enabled) audioOutputDeviceId = id;
  else if (audioOutputDeviceId === id) audioOutputDeviceId = '';
  const applied = applyChangedAudioOutput();
  if (enabled) await applied;
  if (notice) showToast(enabled ? '已连接到虚拟麦克风桥接' : '已关闭虚拟麦克风桥接');
}

// ---- Mirrors: each is an element of its own that plays the same address ----

function audioOutputMirrorSinkSupported(): boolean {
  return 'setSinkId' in HTMLMediaElement.prototype;
}

function activeAudioOutputMirrorIds(): string[] {
  return normalizeAudioOutputIdList(audioOutputMirrorDeviceIds).filter(id => id !== audioOutputDeviceId);
}

function audioOutputMirrorRuntimeFor(id: string): AudioOutputMirrorState | undefined {
  return audioOutputMirrorRuntime[id];
}

function audioOutputMirrorConfirmedCount(ids: unknown): number {
  return normalizeAudioOutputIdList(ids).filter(id => audioOutputMirrorRuntimeFor(id)?.state === 'playing').length;
}

function toggleAudioOutputMirrorDevice(id: string): void {
  if (!id) return;
  if (!audioOutputMirrorSinkSupported()) {
    markAudioOutputMirrorRuntime(id, 'unsupported', '内核不支持');
    showToast('当前内核不支持实验镜像监听');
    return;
  }
  if (id === audioOutputDeviceId) {
    showToast('这个接口已经是主输出');
    return;
  }
  const listed = normalizeAudioOutputIdList(audioOutputMirrorDeviceIds);
  if (listed.includes(id)) {
    audioOutputMirrorDeviceIds = listed.filter(other => other !== id);
    removeAudioOutputMirror(id);
    showToast('已关闭实验镜像监听');
  } else {
    audioOutputMirrorDeviceIds = normalizeAudioOutputIdList([...listed, id]);
    if (!audioOutputMirrorDeviceIds.includes(id)) {
      showToast(`最多同时镜像 ${listed.length} 个接口`);
      return;
    }
    if (mediaSourceAddress(audio)) {
      markAudioOutputMirrorRuntime(id, 'sink-pending', '正在尝试');
      showToast('正在尝试实验镜像监听');
    } else {
      markAudioOutputMirrorRuntime(id, 'waiting', '待播放时尝试');
      showToast('已保存实验镜像监听，播放时尝试启用');
    }
  }
  saveAudioOutputRoute();
  renderAudioOutputDeviceUi();
  syncAudioOutputMirrors('mirror-toggle');
}

function bindAudioOutputMirrorEvents(media: HTMLMediaElement): void {
  if (media._vorlaneAudioMirrorBound) return;
  media._vorlaneAudioMirrorBound = true;
  const changes = 'play playing pause ended seeking seeked ratechange volumechange emptied';
  for (const type of changes.split(' ')) media.addEventListener(type, () => syncAudioOutputMirrors(type));
}

/** Makes the mirrors do what the current element does. */
function syncAudioOutputMirrors(_label?: string): void {
  const ids = activeAudioOutputMirrorIds();
  for (const id in audioOutputMirrorRuntime) if (!ids.includes(id)) delete audioOutputMirrorRuntime[id];
  const stream = mediaSourceAddress(audio);
  const supported = audioOutputMirrorSinkSupported();
  if (!ids.length || !supported || !stream) {
    clearAudioOutputMirrors();
    for (const id of ids) {
      if (supported) markAudioOutputMirrorRuntime(id, 'waiting', '待播放时尝试');
      else markAudioOutputMirrorRuntime(id, 'unsupported', '内核不支持');
    }
    return;
  }
  for (const id in audioOutputMirrorElements) if (!ids.includes(id)) removeAudioOutputMirror(id);
  for (const id of ids) followWithAudioOutputMirror(id, audio!, stream);
  audioOutputMirrorSyncTimer ||= setInterval(syncAudioOutputMirrors, AUDIO_MIRROR_SYNC_MS, 'clock');
}

function followWithAudioOutputMirror(id: string, media: HTMLAudioElement, stream: string): void {
  const mirror = (audioOutputMirrorElements[id] ??= createAudioOutputMirror());
  if (mirror._vorlaneSinkId !== id || !mirror._vorlaneSinkReady) chooseAudioOutputMirrorSink(mirror, id);
  if (mirror.src !== stream) mirror.src = stream;
  mirror.muted = media.muted;
  mirror.volume = media.volume;
  mirror.playbackRate = media.playbackRate || 1;
  if (Math.abs(mirror.currentTime - media.currentTime) > AUDIO_MIRROR_MAX_DRIFT_SECONDS) {
    mirror.currentTime = media.currentTime;
  }
  if (!mirror._vorlaneSinkReady) return;
  if (media.paused || media.ended) {
    mirror.pause();
    markAudioOutputMirrorRuntime(id, 'paused', '随主播放器暂停');
  } else if (!mirror.ended) {
    // Asked to play, one that has come to its end a little early would begin again.
    playAudioOutputMirror(id, mirror);
  }
}

function createAudioOutputMirror(): HTMLAudioElement {
  const mirror = new Audio();
  mirror.crossOrigin = 'anonymous';
  mirror.preload = 'auto';
  return mirror;
}

async function chooseAudioOutputMirrorSink(mirror: HTMLAudioElement, id: string): Promise<void> {
  mirror._vorlaneSinkId = id;
  if (mirror._vorlaneSinkBusy) return;
  mirror._vorlaneSinkBusy = true;
  mirror._vorlaneSinkReady = await applyAudioOutputMirrorSink(mirror, id);
  mirror._vorlaneSinkBusy = false;
  if (mirror._vorlaneSinkReady) syncAudioOutputMirrors('mirror-sink-ready');
}

async function applyAudioOutputMirrorSink(mirror: HTMLAudioElement, id: string): Promise<boolean> {
  if (!mirror.setSinkId) {
    markAudioOutputMirrorRuntime(id, 'unsupported', '内核不支持');
    return false;
  }
  markAudioOutputMirrorRuntime(id, 'sink-pending', '正在选择设备');
  const choice = audioOutputMirrorRuntimeFor(id);
  // The mirror may be gone when the device has answered, and its record with it.
  const isWanted = () => audioOutputMirrorRuntimeFor(id) === choice;
  try {
    await mirror.setSinkId(id);
    if (isWanted()) markAudioOutputMirrorRuntime(id, 'sink-ready', '设备已选');
    return true;
  } catch (error) {
    console.warn('[AudioOutputMirror]', error);
    if (isWanted()) markAudioOutputMirrorRuntime(id, 'sink-error', audioOutputMirrorReadableError(error));
    return false;
  }
}

async function playAudioOutputMirror(id: string, mirror: HTMLAudioElement): Promise<void> {
  if (audioOutputMirrorRuntimeFor(id)?.state !== 'playing') {
    markAudioOutputMirrorRuntime(id, 'play-pending', '正在播放');
  } else if (!mirror.paused) {
    return;
  }
  const isUsed = () => audioOutputMirrorElements[id] === mirror;
  try {
    await mirror.play();
    if (isUsed() && !mirror.paused) markAudioOutputMirrorRuntime(id, 'playing', '已确认');
  } catch (error: any) {
    // A pause or another stream of ours came in between.
    if (error?.name === 'AbortError' || !isUsed()) return;
    console.warn('[AudioOutputMirror] play failed:', error);
    markAudioOutputMirrorRuntime(id, 'play-error', audioOutputMirrorReadableError(error));
  }
}

function removeAudioOutputMirror(id: string): void {
  const mirror = audioOutputMirrorElements[id];
  delete audioOutputMirrorElements[id];
  delete audioOutputMirrorRuntime[id];
  if (mirror) emptyMediaElement(mirror);
}

function clearAudioOutputMirrors(): void {
  for (const id in audioOutputMirrorElements) removeAudioOutputMirror(id);
  clearInterval(audioOutputMirrorSyncTimer);
  audioOutputMirrorSyncTimer = 0;
}

/** Changes that come together are shown together, with the next frame. */
function markAudioOutputMirrorRuntime(id: string, state: AudioOutputMirrorState['state'], message: string): void {
  const known = audioOutputMirrorRuntime[id];
  if (!id || (known?.state === state && known.message === message)) return;
  audioOutputMirrorRuntime[id] = { state, message, at: Date.now() };
  if (audioOutputRenderRequested) return;
  audioOutputRenderRequested = true;
  requestAnimationFrame(() => {
    audioOutputRenderRequested = false;
    renderAudioOutputDeviceUi();
  });
}

// ---- In words ----

function audioOutputMirrorReadableError(error: any): string {
  switch (error?.name) {
    case 'NotAllowedError':
      return '没有输出权限';
    case 'NotFoundError':
      return '设备不可用';
    case 'AbortError':
      return '切换失败';
    case 'NotSupportedError':
      return '内核不支持';
    default:
      return '播放失败';
  }
}

function audioOutputDeviceStatusText(): string {
  const { enabled, deviceId } = audioInputBridgeState;
  const device = audioOutputDeviceById(enabled ? deviceId : audioOutputDeviceId);
  if (enabled) return device ? `已桥接到 ${audioOutputDeviceLabel(device, 0)}` : '输入桥接等待虚拟设备';
  if (!audioOutputDeviceId) return '当前输出系统默认';
  return device ? `当前输出 ${audioOutputDeviceLabel(device, 0)}` : '当前输出设备待恢复';
}

/** For a mirror's node: `active` when it's a mirror, `disabled` when it's the primary output. */
function audioOutputMirrorStatusText(id: string, active: boolean, disabled: boolean): string {
  if (disabled) return '已作为主输出，不能再镜像';
  if (!active) return '实验：复制播放流，不是系统级路由';
  if (!audioOutputMirrorSinkSupported()) return '当前内核不支持镜像监听';
  if (!mediaSourceAddress(audio)) return '待播放时尝试镜像';
  const mirror = audioOutputMirrorRuntimeFor(id);
  switch (mirror?.state) {
    case 'playing':
      return '镜像监听已确认';
    case 'paused':
      return '随主播放器暂停';
    case 'sink-ready':
      return '设备已选，等待播放';
    case 'sink-pending':
    case 'play-pending':
      return '正在尝试镜像监听';
    case 'waiting':
      return '待播放时尝试镜像';
    case 'sink-error':
    case 'play-error':
    case 'unsupported':
      return `镜像失败：${mirror.message || '请换接口'}`;
    default:
      return '待确认镜像监听';
  }
}

function audioOutputMirrorSummaryText(): string {
  const count = activeAudioOutputMirrorIds().length;
  const confirmed = audioOutputMirrorConfirmedCount(audioOutputMirrorDeviceIds);
  if (!count) return '关闭';
  return confirmed ? `已确认 ${confirmed}/${count}` : `待确认 ${count} 路`;
}

// ---- The summary card and the panel ----

function renderAudioOutputDeviceUi(): void {
  const list = document.getElementById('audio-output-list');
  if (!list) return;
  const status = audioOutputDeviceStatusText();
  const primary = audioOutputDeviceById(audioOutputDeviceId) ? '主输出已指定' : '主输出使用系统默认';
  const bridge = audioInputBridgeState.enabled ? '开启' : '关闭';
  showAudioRouteMarkup(
    list,
    `<button type="button" class="audio-output-card" onclick="openAudioOutputWorkflowPanel()">
      <span class="audio-route-icon">VO♪</span>
      <div><b>${escHtml(status)}</b><small>${primary} / 镜像监听 ${audioOutputMirrorSummaryText()} / 桥接 ${bridge}</small></div>
      <span>路由</span>
    </button>`,
  );
  const subtitle = document.getElementById('audio-output-workflow-subtitle');
  if (subtitle) subtitle.textContent = status;
  renderAudioRoutePatchBay(status);
}

/** Every call but the first only shows the state and reads the devices anew. */
function bindAudioOutputControls(): void {
  for (const id of ['audio-output-list', 'audio-output-workflow-body']) {
    const container = document.getElementById(id);
    if (!container) continue;
    bindAudioRouteSelectionEvents(container);
    bindAudioRouteWorkflowPointerEvents(container);
  }
  renderAudioOutputDeviceUi();
  refreshAudioOutputDevices();
  navigator.mediaDevices?.addEventListener('devicechange', refreshChangedAudioDevices);
}
