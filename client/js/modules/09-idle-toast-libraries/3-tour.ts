// The tour: six steps that each light one part of the player, with a card that explains it. Simple mode and DIY mode have
// their own. It runs once by itself after the first start with an account, and whenever the user asks for it.

interface VisualGuideStep {
  /** What the step points at: a place in the scene, or an element. */
  target?: 'stage' | 'shelf';
  selector?: string;
  kicker: string;
  title: string;
  body: string;
}

const visualGuideSteps: VisualGuideStep[] = [
  {
    target: 'stage',
    kicker: '01 / Welcome',
    title: '沃澜声是用来听歌的视觉播放器',
    body: '它不是单纯歌单页：搜索或导入一首歌后，封面、歌词、粒子和镜头会跟着音乐一起运动。',
  },
  {
    selector: '#search-box',
    kicker: '02 / Play',
    title: '从搜索开始播放',
    body: '在这里搜索歌曲、歌手或播客，也可以切换平台来源，找到歌曲后直接播放。',
  },
  {
    selector: '#bottom-bar',
    kicker: '03 / Control',
    title: '播放器控制台',
    body: '底部可以控制播放、上一首、下一首、循环、音量、歌词和队列。',
  },
  {
    selector: '#user-btn',
    kicker: '04 / Account',
    title: '登录音乐平台账号',
    body: '这里管理网易云、QQ 音乐、酷狗、汽水和 Spotify 登录状态。',
  },
  {
    target: 'shelf',
    kicker: '05 / Visual',
    title: '歌单和视觉空间',
    body: '右侧歌单架和 3D 舞台会展示当前音乐内容，DIY 模式还能调整视觉效果。',
  },
  {
    selector: '#diy-mode-btn',
    kicker: '06 / DIY',
    title: '进入 DIY 模式',
    body: '打开后可以调整歌词、粒子、封面、背景、性能和桌面模式等细节。',
  },
];

const visualGuideStepsDiy: VisualGuideStep[] = [
  {
    selector: '#diy-mode-btn',
    kicker: '01 / DIY',
    title: 'DIY 模式已开启',
    body: '你可以在这里关闭 DIY，或继续使用高级设置调整播放器的视觉表现。',
  },
  {
    selector: '#search-box',
    kicker: '02 / Search',
    title: '搜索和导入音乐',
    body: '先找一首歌播放，视觉参数会随着音乐能量、歌词和封面变化。',
  },
  {
    selector: '#playlist-panel',
    kicker: '03 / Library',
    title: '管理歌单和队列',
    body: '这里查看当前队列、个人歌单、播客和收藏内容。',
  },
  {
    selector: '#fx-panel',
    kicker: '04 / Visual Lab',
    title: '视觉实验室',
    body: '调整粒子、歌词、封面、景深、颜色、速度和 3D 舞台效果。',
  },
  {
    selector: '#quality-control',
    kicker: '05 / Controls',
    title: '播放质量和平台状态',
    body: '根据账号会员状态选择音质；如果播放失败，可以检查登录或 Cookie。',
  },
  {
    target: 'stage',
    kicker: '06 / Done',
    title: '开始听歌',
    body: '选一首歌播放，然后按自己的习惯调整沃澜声的视觉和控制方式。',
  },
];

// What stands in the control bar, or is the bar.
const VISUAL_GUIDE_BAR_SELECTORS = ['#bottom-bar', '#mini-queue-btn', '#immersive-btn', '#quality-control'];

const $visualGuide = document.getElementById('visual-guide');
const $visualGuideRing = document.getElementById('visual-guide-ring');
const $visualGuideCard = document.getElementById('visual-guide-card');

function activeVisualGuideSteps(): VisualGuideStep[] {
  return diyPlayerMode ? visualGuideStepsDiy : visualGuideSteps;
}

// ---- Seen or not ----

/** Storage that can't be read counts as seen: nobody shall be led round at every start. */
function visualGuideWasSeen(): boolean {
  try {
    return localStorage.getItem(VISUAL_GUIDE_SEEN_STORE_KEY) === '1';
  } catch {
    return true;
  }
}

function markVisualGuideSeen(): void {
  try {
    localStorage.setItem(VISUAL_GUIDE_SEEN_STORE_KEY, '1');
  } catch {} // it then comes once more
}

// ---- Start and end ----

/** Schedules the first visit's tour and tells whether it did. */
function maybeRunStartupVisualGuide(source?: string): boolean {
  if (visualGuideWasSeen() || visualGuideActive || immersiveMode || playing || !hasAnyPlatformLogin()) return false;
  const start = () => {
    if (!visualGuideWasSeen()) startVisualGuide({ source: source || 'startup' });
  };
  setTimeout(start, source === 'splash' ? 3600 : 1400);
  return true;
}

/** Starts the tour at its first step, once the splash has gone. The options only say who asked. */
function startVisualGuide(opts: { manual?: boolean; source?: string } = {}): void {
  const { classList } = document.body;
  if (classList.contains('splash-active')) {
    setTimeout(startVisualGuide, 700, opts);
    return;
  }
  if (immersiveMode) setImmersiveMode(false);
  closeMiniQueue();
  closeUploadTip(false);

  const peeks = (id: string) => !!document.getElementById(id)?.classList.contains('peek');
  visualGuideActive = true;
  classList.add('visual-guide-active');
  visualGuideStep = 0;
  visualGuideState = {
    bottomWasVisible: !!$bottomBar?.classList.contains('visible'),
    searchWasPeek: peeks('search-area'),
    fxWasPeek: peeks('fx-panel'),
    plWasPeek: peeks('playlist-panel'),
  };
  $visualGuide?.classList.add('show');
  $visualGuide?.setAttribute('aria-hidden', 'false');
  if (!visualGuideResizeBound) {
    visualGuideResizeBound = true;
    window.addEventListener('resize', positionVisualGuideStep);
    window.addEventListener('scroll', positionVisualGuideStep, { capture: true, passive: true });
    // A panel may slide for longer than the ring's own follow-ups last.
    window.addEventListener('transitionend', positionVisualGuideStep);
  }
  showVisualGuideStep(0);
  // Enter then goes on like a press. Whoever is typing keeps the field.
  if ($visualGuide && !isTypingTarget(document.activeElement)) focusModal($visualGuide);
}

/** Ends the tour and puts back what it has opened. */
function closeVisualGuide(markSeen?: boolean): void {
  const { bottomWasVisible, searchWasPeek, fxWasPeek, plWasPeek } = visualGuideState;
  visualGuideActive = false;
  if (markSeen) markVisualGuideSeen();
  if ($visualGuide) returnModalFocus($visualGuide);
  $visualGuide?.classList.remove('show');
  $visualGuide?.setAttribute('aria-hidden', 'true');
  document.body.classList.remove('visual-guide-active', 'fullscreen-diy-peek');
  delete document.body.dataset.visualGuide;
  setShelfGuideCueActive(false);
  const searching = document.activeElement?.id === 'search-input';
  if (!searchWasPeek && !searching) setPeek(document.getElementById('search-area'), false, 'search');
  if (!fxWasPeek) setPeek(document.getElementById('fx-panel'), false, 'fx');
  if (!plWasPeek) setPeek(document.getElementById('playlist-panel'), false, 'pl');
  if (!bottomWasVisible && !playing) {
    $bottomBar?.classList.remove('visible', 'soft-hidden');
    updateControlsChromeState();
  }
}

// ---- Steps ----

function showVisualGuideStep(index: number): void {
  const steps = activeVisualGuideSteps();
  visualGuideStep = clampRange(Math.trunc(index) || 0, 0, steps.length - 1);
  const step = steps[visualGuideStep];
  const isLast = visualGuideStep === steps.length - 1;
  prepareVisualGuideStep(step);

  const write = (part: string, text: string) => {
    const element = document.getElementById(`visual-guide-${part}`);
    if (element) element.textContent = text;
  };
  write('kicker', step.kicker);
  write('title', step.title);
  write('body', step.body);
  write('hint', isLast ? '点击空白处完成引导' : '点击空白处也可以继续');
  write('progress', `${visualGuideStep + 1} / ${steps.length}`);
  write('next', isLast ? '完成' : '下一步');
  // High panels leave this much free above them.
  if ($visualGuideCard) document.body.style.setProperty('--guide-room', `${$visualGuideCard.offsetHeight + 34}px`);
  scheduleVisualGuidePositioning();
}

function nextVisualGuideStep(): void {
  if (visualGuideStep >= activeVisualGuideSteps().length - 1) closeVisualGuide(true);
  else showVisualGuideStep(visualGuideStep + 1);
}

/** Opens what the step speaks of, and closes what an earlier step has opened. */
function prepareVisualGuideStep(step: VisualGuideStep): void {
  const { target, selector = '' } = step;
  const { fxWasPeek, plWasPeek } = visualGuideState;
  setShelfGuideCueActive(target === 'shelf');
  if (selector === '#search-box') setPeek(document.getElementById('search-area'), true, 'search');
  const playlists = selector === '#playlist-panel';
  if (playlists || !plWasPeek) setPeek(document.getElementById('playlist-panel'), playlists, 'pl');
  const fx = selector === '#fx-panel';
  if (fx || !fxWasPeek) setPeek(document.getElementById('fx-panel'), fx, 'fx');
  // The style sheet shows the step's subject, whatever hides it otherwise.
  document.body.dataset.visualGuide = target ?? selector.slice(1);
  if (VISUAL_GUIDE_BAR_SELECTORS.includes(selector)) {
    $bottomBar?.classList.add('visible');
    revealBottomControls(1500);
  }
}

// ---- Ring, light and card ----

/** Again when panels have slid open. */
function scheduleVisualGuidePositioning(): void {
  requestAnimationFrame(positionVisualGuideStep);
  setTimeout(positionVisualGuideStep, 180);
  setTimeout(positionVisualGuideStep, 620);
}

/** What the step points at, in pixels of the window. */
function guideTargetRect(step: VisualGuideStep): DOMRect {
  const { target, selector = '' } = step;
  if (target === 'stage') {
    const width = Math.min(620, Math.max(260, innerWidth - 72));
    const height = Math.min(310, Math.max(178, 0.34 * innerHeight));
    return new DOMRect((innerWidth - width) / 2, Math.max(116, 0.32 * innerHeight - height / 2), width, height);
  }
  if (target === 'shelf') {
    const { left, top, right, bottom } = shelfCueRect();
    return new DOMRect(left, top - 26, Math.min(innerWidth - 12, right + 18) - left, bottom - top + 52);
  }
  if (selector === '#bottom-bar' && $bottomBar) {
    const boxes = [document.getElementById('progress-bar'), document.getElementById('controls')]
      .map(part => part?.getBoundingClientRect())
      .filter(box => !!box && box.width > 0 && box.height > 0) as DOMRect[];
    boxes.push($bottomBar.getBoundingClientRect());
    const left = Math.min(...boxes.map(box => box.left));
    const top = Math.min(...boxes.map(box => box.top));
    const right = Math.max(...boxes.map(box => box.right));
    const bottom = Math.max(...boxes.map(box => box.bottom));
    return new DOMRect(left, top, right - left, bottom - top);
  }
  const element = selector ? document.querySelector(selector) : null;
  const box = element?.getBoundingClientRect();
  if (element && box && box.width > 0 && box.height > 0) {
    const { display, visibility } = getComputedStyle(element);
    if (display !== 'none' && visibility !== 'hidden') return box;
  }
  if (selector === '#diy-mode-btn') return new DOMRect(Math.max(116, innerWidth - 26) - 88, 16, 88, 38);
  return new DOMRect((innerWidth - 240) / 2, (innerHeight - 80) / 2, 240, 80);
}

function positionVisualGuideStep(): void {
  if (!visualGuideActive || !$visualGuide || !$visualGuideRing || !$visualGuideCard) return;
  const step = activeVisualGuideSteps()[visualGuideStep];
  const target = guideTargetRect(step);
  const centreX = target.left + target.width / 2;
  const centreY = target.top + target.height / 2;
  const place = (element: HTMLElement, box: Record<string, number>) => {
    for (const [side, pixels] of Object.entries(box)) element.style.setProperty(side, `${pixels}px`);
  };

  const shelf = step.target === 'shelf';
  const bar = step.selector === '#bottom-bar';
  const margin = shelf ? 14 : bar ? 10 : 8;
  const left = Math.max(12, target.left - margin);
  const top = Math.max(12, target.top - margin);
  place($visualGuideRing, {
    left,
    top,
    width: Math.max(44, Math.min(innerWidth - left - 12, target.width + 2 * margin)),
    height: Math.max(38, Math.min(innerHeight - top - 12, target.height + 2 * margin)),
    'border-radius': shelf ? 28 : bar ? 20 : 16,
  });
  $visualGuideRing.classList.toggle('shelf-target', shelf);

  const scrim = $visualGuide.querySelector<HTMLElement>('.visual-guide-scrim');
  scrim?.style.setProperty('--gx', `${((centreX / innerWidth) * 100).toFixed(2)}%`);
  scrim?.style.setProperty('--gy', `${((centreY / innerHeight) * 100).toFixed(2)}%`);

  const width = Math.min(326, innerWidth - 32);
  const height = $visualGuideCard.offsetHeight || 170;
  const below = target.bottom + 18;
  place($visualGuideCard, {
    left: Math.max(16, Math.min(innerWidth - width - 16, centreX - width / 2)),
    top: below + height > innerHeight - 16 ? Math.max(16, target.top - height - 18) : below,
    width,
  });
}

// ---- The overlay ----

/** A press beside the buttons goes on, one on the card's text too. */
function handleVisualGuideSurfaceClick(e: MouseEvent): void {
  // It's no press beside the search or a panel, which would close what the next step has opened.
  e.stopPropagation();
  if (!visualGuideActive || (e.target as Element).closest('button')) return;
  e.preventDefault();
  nextVisualGuideStep();
}

$visualGuide?.addEventListener('click', handleVisualGuideSurfaceClick);
