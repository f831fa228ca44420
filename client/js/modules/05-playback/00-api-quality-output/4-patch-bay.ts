// The routing panel: the player on the left, the outputs in three lanes on the right, and a cable to each that is in
// use. A cable dragged to a port does what a press on the port's node does.

interface AudioRoutePoint {
  /**
   * Both coordinates count from the graph's top left corner, not from the window's.
   */
  x: number;
  y: number;
}

interface AudioRouteNode {
  /** "output-primary", "output-mirror" or "input-bridge", as in the node's data attribute. */
  kind: string;
  /**
   * An empty id is a real value: in the primary lane it's the system's default, in the bridge lane
   * it means that no cable was found.
   */
  id: string;
  icon: string;
  label: string;
  text: string;
  /**
   * The port's tooltip. It goes into the markup unescaped, as `icon` and `classes` do, so these
   * three must stay fixed texts and never carry a device's label.
   */
  port: string;
  /**
   * Besides styling the node, the word "active" in here sets its `aria-pressed`.
   */
  classes: string;
}

/**
 * The markup last given to each container. Reading `innerHTML` back wouldn't do for comparison:
 * the browser writes it in its own form, and the cables drawn since would be in it.
 */
const shownAudioRouteMarkup = new WeakMap<HTMLElement, string>();

// The graph in which a cable is being drawn, and the port that it comes from.
var audioRouteWorkflowDrag: { root: HTMLElement; port: HTMLElement; end?: AudioRoutePoint } | null = null;
var audioRouteCablesRequested = false;

function openAudioOutputWorkflowPanel(): void {
  const modal = document.getElementById('audio-output-workflow-modal');
  if (!modal) return;
  openAnimatedModal(modal);
  // Runs at every opening, so the panel starts with the present state and a fresh reading of the
  // devices.
  bindAudioOutputControls();
  scheduleAudioRouteCables();
  setTimeout(renderAudioRouteWorkflowEdges, 80);
}

function closeAudioOutputWorkflowPanel(): void {
  closeAnimatedModal(document.getElementById('audio-output-workflow-modal'));
}

// ---- The board ----

/** While a cable is being drawn, the board stays as it is. */
function renderAudioRoutePatchBay(status: string): void {
  const body = document.getElementById('audio-output-workflow-body');
  // New markup would detach the graph and the port that the drag holds.
  // `endAudioRouteWorkflowDrag` clears the drag before it renders, which brings in whatever
  // changed meanwhile.
  if (!body || audioRouteWorkflowDrag) return;
  const bridgeOn = audioInputBridgeState.enabled;
  const primary = audioOutputDeviceById(audioOutputDeviceId);
  // The system's default counts as the first output, as in the lanes: an unlabelled device at
  // index 0 is passed as 1 and reads "输出设备 2". Without a listed device, `indexOf` gives -1 and the
  // label is that of the default.
  const primaryLabel = audioOutputDeviceLabel(primary, audioOutputDevices.indexOf(primary!) + 1);
  const mirrors = audioOutputMirrorSummaryText();
  // Names two inputs at most. With none it's an empty string, and the bridge lane falls back to
  // its general hints.
  const inputs = audioInputDevices.slice(0, 2).map(audioInputDeviceLabel).join(' / ');
  showAudioRouteMarkup(
    body,
    `<div class="audio-route-graph${bridgeOn ? ' bridge-on' : ''}">
      <svg id="audio-route-workflow-svg" aria-hidden="true"></svg>
      <div class="audio-route-source" data-audio-node="player">
        <span class="kicker">SOURCE</span>
        <span class="audio-route-icon">VO♪</span>
        <b>Vorlane Player</b>
        <small>${escHtml(status)}</small>
        <div class="audio-route-meter" aria-hidden="true"><i></i><i></i><i></i><i></i></div>
        <span class="flow-port out" data-audio-route-source="player" title="Vorlane 输出"></span>
      </div>
      <div class="audio-route-state">
        <b>Patch Bay</b><small>${audioOutputDeviceId ? '主监听已指定' : '主监听跟随系统默认'}</small>
      </div>
      <div class="audio-route-board">
        <div><b>路由矩阵</b> <small>Patch Bay</small></div>
        <span class="chip active">主监听 ${escHtml(primaryLabel)}</span>
        <span class="chip">镜像监听 ${mirrors}</span>
        <span class="chip${bridgeOn ? ' active' : ''}">虚拟麦克风 ${bridgeOn ? '已接入' : '未接入'}</span>
      </div>
      ${audioRouteLaneMarkup(
        ['01', '主监听', '播放器默认输出端', primary ? '已指定' : '系统默认'],
        primaryAudioRouteNodes(),
      )}
      ${audioRouteLaneMarkup(
        ['02', '镜像监听', '实验功能：复制播放流到另一输出', mirrors],
        mirrorAudioRouteNodes(),
        '镜像监听不是系统级多输出，可能有轻微延迟或因平台音源失效；直播/语音输入建议走虚拟声卡桥接。',
      )}
      ${audioRouteLaneMarkup(
        ['03', '虚拟麦克风', inputs || '游戏 / 语音软件从对应输入端接收', bridgeOn ? '已桥接' : '未接入'],
        [bridgeAudioRouteNode()],
        inputs ? `输入端: ${inputs}` : '真实麦克风不能被直接写入；请在游戏或语音软件里选择虚拟声卡的输入端。',
      )}
    </div>`,
  );
  // New markup comes with an empty cable layer, so the cables have to be drawn again after it.
  scheduleAudioRouteCables();
}

/**
 * `head` holds number, title, subtitle and state, in that order. Only the mirror lane can be
 * without nodes, since the primary lane has the system's default and the bridge lane its single
 * node.
 */
function audioRouteLaneMarkup(head: string[], nodes: AudioRouteNode[], note = ''): string {
  // Escaped here, so callers pass plain text; escaping a label earlier would show its entities.
  const [number, title, subtitle, state] = head.map(escHtml);
  return `<section class="audio-route-lane">
    <div class="audio-route-lane-head">
      <i>${number}</i><div><b>${title}</b><small>${subtitle}</small></div><span>${state}</span>
    </div>
    ${nodes.map(audioRouteNodeMarkup).join('') || '<p>没有可镜像的输出设备</p>'}
    ${note && `<p>${escHtml(note)}</p>`}
  </section>`;
}

/**
 * The id appears twice: on the button, where a click looks for it, and with `-target` on the port,
 * where a dropped cable does. "disabled" is only a class, so such a node still takes presses, and
 * the function behind it answers with a message.
 */
function audioRouteNodeMarkup({ kind, id, icon, label, text, port, classes }: AudioRouteNode): string {
  return `<button type="button" class="audio-route-node ${classes}" data-${kind}="${escHtml(id)}"
      title="${escHtml(label)}" aria-pressed="${classes.includes('active')}">
    <span class="audio-route-icon">${icon}</span>
    <div><b>${escHtml(label)}</b><small>${escHtml(text)}</small></div>
    <span class="flow-port in" data-${kind}-target="${escHtml(id)}" title="${port}"></span>
  </button>`;
}

// The lower rank first, then by label.
function sortedAudioRouteNodes(nodes: (AudioRouteNode & { rank: number })[]): AudioRouteNode[] {
  // Sorts in place, which is fine for the arrays that the callers have just built.
  return nodes.sort((a, b) => a.rank - b.rank || a.label.localeCompare(b.label, 'zh-Hans-CN'));
}

function primaryAudioRouteNodes(): AudioRouteNode[] {
  // The leading `null` stands for the system's default and shifts each device's position by one.
  const nodes = [null, ...audioOutputDevices].map((device, position) => {
    const id = device?.deviceId ?? '';
    // If the chosen device isn't listed, no node matches, not even the default's, whose id is
    // empty. The lane then shows nothing as connected.
    const connected = id === audioOutputDeviceId;
    return {
      kind: 'output-primary',
      id,
      icon: device ? 'OUT' : 'SYS',
      label: audioOutputDeviceLabel(device, position),
      text: connected ? '主输出已连接' : '拖线连接主输出',
      port: '连接为主输出',
      classes: `${connected ? 'active connected' : ''} ${isVirtualMicOutputDevice(device) ? 'virtual' : ''}`,
      rank: connected ? 0 : device ? 2 : 1,
    };
  });
  return sortedAudioRouteNodes(nodes);
}

function mirrorAudioRouteNodes(): AudioRouteNode[] {
  // The primary output is left out of these ids already, so a node can't be both active and
  // disabled.
  const mirrors = activeAudioOutputMirrorIds();
  const nodes = audioOutputDevices.map((device, i) => {
    const id = device.deviceId;
    const disabled = id === audioOutputDeviceId;
    const active = mirrors.includes(id);
    const state = audioOutputMirrorRuntimeFor(id)?.state;
    // The classes add up: a mirror in "sink-error" gets "active connected pending warning", one
    // that plays just "active connected".
    const classes = [
      disabled && 'disabled',
      active && 'active connected',
      active && state !== 'playing' && 'pending',
      active && /error|unsupported/.test(state ?? '') && 'warning',
    ];
    return {
      kind: 'output-mirror',
      id,
      icon: 'MON',
      label: audioOutputDeviceLabel(device, i + 1),
      text: audioOutputMirrorStatusText(id, active, disabled),
      port: '连接为实验镜像监听',
      classes: classes.filter(Boolean).join(' '),
      rank: active ? 0 : disabled ? 3 : isVirtualMicOutputDevice(device) ? 1 : 2,
    };
  });
  // Mirrors in use come first, then virtual cables, other devices, and last the primary output.
  return sortedAudioRouteNodes(nodes);
}

function bridgeAudioRouteNode(): AudioRouteNode {
  const { enabled } = audioInputBridgeState;
  // The bridge's stored device if it's listed, otherwise the first output that looks like a
  // virtual cable.
  const id = recommendedAudioInputBridgeDeviceId();
  return {
    kind: 'input-bridge',
    id,
    icon: 'MIC',
    label: id ? audioOutputDeviceLabel(audioOutputDeviceById(id), 0) : '未检测到 VB-CABLE / VoiceMeeter',
    text: enabled ? '已送入虚拟输入链路' : id ? '可接入虚拟输入链路' : '需要虚拟声卡线缆',
    port: '虚拟麦克风输入',
    classes: `${enabled ? 'active connected' : ''} ${id ? '' : 'disabled'}`,
  };
}

/** Leaves unchanged content alone, and the keyboard's focus on the control that had it. */
function showAudioRouteMarkup(container: HTMLElement, markup: string): void {
  if (shownAudioRouteMarkup.get(container) === markup) return;
  shownAudioRouteMarkup.set(container, markup);
  // Has to be looked up before the content is replaced, since a removed element loses the focus.
  const focused = container.querySelector<HTMLElement>(':focus');
  container.innerHTML = markup;
  if (!focused) return;
  // Nodes change places when the choice changes, so position can't identify a control, but its
  // data attributes can: `{"outputPrimary":""}` is the system's default. The summary card has none
  // and matches as `{}`.
  const purpose = JSON.stringify(focused.dataset);
  const controls = [...container.querySelectorAll('button')];
  controls.find(control => JSON.stringify(control.dataset) === purpose)?.focus({ preventScroll: true });
}

// ---- Cables ----

function scheduleAudioRouteCables(): void {
  // Several requests before the next frame lead to one drawing.
  if (audioRouteCablesRequested) return;
  audioRouteCablesRequested = true;
  requestAnimationFrame(() => {
    audioRouteCablesRequested = false;
    // Behind a closed panel, measuring the ports would only cost time.
    const isOpen = document.getElementById('audio-output-workflow-modal')?.classList.contains('show');
    if (isOpen) renderAudioRouteWorkflowEdges();
  });
}

/** `tempPoint`, relative to the graph, is where the cable that is being drawn ends. */
function renderAudioRouteWorkflowEdges(tempPoint?: AudioRoutePoint): void {
  for (const root of document.querySelectorAll<HTMLElement>('.audio-route-graph')) {
    renderAudioRouteWorkflowEdgesForRoot(root, tempPoint);
  }
}

function renderAudioRouteWorkflowEdgesForRoot(root: HTMLElement, tempPoint?: AudioRoutePoint): void {
  const layer = root.querySelector<SVGSVGElement>('#audio-route-workflow-svg');
  if (!layer) return;
  const bounds = root.getBoundingClientRect();
  // The client size ignores transforms, while `bounds` includes them; their ratio is the scale. At
  // least 1, so that a hidden graph doesn't divide by zero.
  const width = Math.max(1, root.clientWidth);
  const height = Math.max(1, root.clientHeight);
  // While the panel comes in, it's drawn smaller than it is.
  const scale = bounds.width / width || 1;
  // Back to unscaled pixels: in a graph 1000 wide but shown 900 wide, the scale is 0.9, and a port
  // centred 450 from the left edge gets x = 500.
  const centre = (port?: Element | null): AudioRoutePoint | undefined => {
    if (!port) return;
    const rect = port.getBoundingClientRect();
    return {
      x: (rect.left + rect.width / 2 - bounds.left) / scale,
      y: (rect.top + rect.height / 2 - bounds.top) / scale,
    };
  };
  // Device ids are escaped because they may hold characters with a meaning in selectors. An empty
  // id still finds the port of the system's default.
  const target = (kind: string, id: string) => centre(root.querySelector(`[data-${kind}-target="${CSS.escape(id)}"]`));

  const cables: SVGPathElement[] = [];
  const draw = (kind: string, from?: AudioRoutePoint, to?: AudioRoutePoint) => {
    // A device that isn't listed has no port, and so gets no cable.
    if (!from || !to) return;
    // The namespace is needed: a path made with plain `createElement` wouldn't be drawn inside the
    // SVG.
    const cable = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    cable.setAttribute('class', `workflow-link ${kind}`);
    cable.setAttribute('d', audioRouteBezierPath(from, to));
    cables.push(cable);
  };
  const source = centre(root.querySelector('[data-audio-route-source]'));
  draw('active primary', source, target('output-primary', audioOutputDeviceId));
  for (const id of activeAudioOutputMirrorIds()) {
    const plays = audioOutputMirrorRuntimeFor(id)?.state === 'playing';
    draw(plays ? 'active mirror' : 'pending mirror', source, target('output-mirror', id));
  }
  const { enabled, deviceId } = audioInputBridgeState;
  // Switching the bridge on makes its device the primary output too, so that device then has a
  // cable in both lanes.
  if (enabled && deviceId) draw('active bridge', source, target('input-bridge', deviceId));
  if (audioRouteWorkflowDrag?.root === root)
    draw('temp', centre(audioRouteWorkflowDrag.port), tempPoint ?? audioRouteWorkflowDrag.end);
  layer.setAttribute('viewBox', `0 0 ${width} ${height}`);
  // Swaps the whole set at once, which also removes the cables of routes that have ended.
  layer.replaceChildren(...cables);
}

/** Leaves to the right and arrives from the left. */
function audioRouteBezierPath(a: AudioRoutePoint, b: AudioRoutePoint): string {
  // The control points lie 42% of the horizontal distance away, but at least 42. From (100, 50) to
  // (400, 150) that's 126, giving "M 100.0 50.0 C 226.0 50.0, 274.0 150.0, 400.0 150.0".
  const dx = Math.max(42, 0.42 * Math.abs(b.x - a.x));
  const at = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`;
  return `M ${at(a.x, a.y)} C ${at(a.x + dx, a.y)}, ${at(b.x - dx, b.y)}, ${at(b.x, b.y)}`;
}

// ---- Presses and drags. Binding a container again adds nothing: the listeners are the same functions ----

function bindAudioRouteSelectionEvents(container: HTMLElement): void {
  // Listens on the container, because the nodes inside are replaced with each new markup.
  container.addEventListener('click', chooseClickedAudioRoute);
}

function bindAudioRouteWorkflowPointerEvents(container: HTMLElement): void {
  container.addEventListener('pointerdown', beginAudioRouteWorkflowDrag);
  container.addEventListener('pointermove', moveAudioRouteWorkflowDrag);
  container.addEventListener('pointerup', finishAudioRouteWorkflowDrag);
  container.addEventListener('pointercancel', endAudioRouteWorkflowDrag);
  window.addEventListener('resize', scheduleAudioRouteCables);
  window.addEventListener('orientationchange', scheduleAudioRouteCables);
}

function chooseClickedAudioRoute(event: MouseEvent): void {
  // A press may land on an icon or a label, so the node is searched for upwards.
  const node = (event.target as Element).closest<HTMLElement>(
    '[data-output-primary], [data-output-mirror], [data-input-bridge]',
  );
  if (node) chooseAudioRoute(node.dataset.outputPrimary, node.dataset.outputMirror, node.dataset.inputBridge);
}

/** Takes the id of the one that was chosen. */
function chooseAudioRoute(primary?: string, mirror?: string, bridge?: string): void {
  // Compared with null, not tested for truth: an empty id is the valid choice of the system's
  // default.
  if (primary != null) setAudioOutputDevice(primary, true);
  else if (mirror != null) toggleAudioOutputMirrorDevice(mirror);
  else if (bridge != null) setAudioInputBridgeDevice(bridge, true);
}

function beginAudioRouteWorkflowDrag(event: PointerEvent): void {
  const port = (event.target as Element).closest<HTMLElement>('[data-audio-route-source]');
  const root = port?.closest<HTMLElement>('.audio-route-graph');
  if (!port || !root) return;
  // From here until the drag ends, the board isn't rendered anew.
  audioRouteWorkflowDrag = { root, port };
  root.classList.add('dragging-line');
  event.stopPropagation();
  try {
    // The container captures the pointer, since the move and release listeners are on it; they
    // then hear the pointer outside the board as well.
    (event.currentTarget as Element).setPointerCapture(event.pointerId);
  } catch {} // gone already: the cable follows the pointer within the board
  // Draws the cable right away, without waiting for the first movement.
  moveAudioRouteWorkflowDrag(event);
}

function moveAudioRouteWorkflowDrag(event: PointerEvent): void {
  if (!audioRouteWorkflowDrag) return;
  event.preventDefault();
  // Measured at each move, as the graph may have scrolled or changed size since the last one.
  const bounds = audioRouteWorkflowDrag.root.getBoundingClientRect();
  // Kept, since the cables may be drawn anew while the pointer rests.
  audioRouteWorkflowDrag.end = { x: event.clientX - bounds.left, y: event.clientY - bounds.top };
  renderAudioRouteWorkflowEdges(audioRouteWorkflowDrag.end);
}

function finishAudioRouteWorkflowDrag(event: PointerEvent): void {
  if (!audioRouteWorkflowDrag) return;
  // A captured pointer reports the container as its target, so the port is looked up by position.
  // Outside the window there's no element, and nothing is chosen.
  const port = document.elementFromPoint(event.clientX, event.clientY)?.closest<HTMLElement>('.flow-port.in');
  // Only a port of the graph in which the drag began counts. Otherwise all three ids are undefined
  // and `chooseAudioRoute` does nothing.
  const hit = port && audioRouteWorkflowDrag.root.contains(port) ? port.dataset : {};
  // Must come before the choice, whose own rendering would skip the board while a drag is on.
  endAudioRouteWorkflowDrag();
  chooseAudioRoute(hit.outputPrimaryTarget, hit.outputMirrorTarget, hit.inputBridgeTarget);
}

/** The platform releases the pointer by itself. */
function endAudioRouteWorkflowDrag(): void {
  // Also runs for a cancelled pointer, which chooses nothing and may come without a drag.
  audioRouteWorkflowDrag?.root.classList.remove('dragging-line');
  audioRouteWorkflowDrag = null;
  renderAudioOutputDeviceUi();
  // Asked for here as well: without the summary list the render above returns early, and the
  // temporary cable would stay.
  scheduleAudioRouteCables();
}
