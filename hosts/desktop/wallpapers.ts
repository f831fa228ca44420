// A library of wallpapers with drawn pictures, and live scenes on a canvas that the page captures like a window.
import { addOutsideAction, sayOnce, Signal } from './kit';

interface Project {
  id: string;
  title: string;
  projectType: string;
  mediaType?: 'video' | 'image';
  mediaAnimated?: boolean;
  playable?: boolean;
  enginePlayable?: boolean;
  previewOnly?: boolean;
  hasPreview?: boolean;
  previewAnimated?: boolean;
  broken?: boolean;
  workshopId?: string;
}
type Wish = Omit<Project, 'id' | 'title'> & { title?: string };

interface SceneRequest {
  id: string;
  width: number;
  height: number;
  fps: number;
}
interface Session {
  sessionId: string;
}
type PrepareCapture = (sessionId: string, fps: number, sourceId: string) => Promise<{ ok: boolean; error?: string }>;

const hex = (value: number, length: number) => value.toString(16).padStart(length, '0');
const newId = (length: number) =>
  [...crypto.getRandomValues(new Uint8Array(length / 2))].map(byte => hex(byte, 2)).join('');

const image: Wish = { projectType: 'image', mediaType: 'image', playable: true, hasPreview: true };
const wishes: Wish[] = [
  { title: '潮汐', projectType: 'video', mediaType: 'video', mediaAnimated: true, playable: true, hasPreview: true },
  { ...image, title: '雾中的山', workshopId: '1000000001' },
  { ...image, title: '会动的灯', mediaAnimated: true, previewAnimated: true },
  { title: '星轨', projectType: 'scene', enginePlayable: true, hasPreview: true, workshopId: '1000000002' },
  { title: '没有封面的场景', projectType: 'scene', enginePlayable: true },
  { title: '缺少资源包的场景', projectType: 'scene', previewOnly: true, hasPreview: true },
  { title: '网页时钟', projectType: 'web', previewOnly: true, hasPreview: true },
  { title: '桌面宠物', projectType: 'application', previewOnly: true, hasPreview: true },
  { title: '什么也没有', projectType: 'unknown' },
  { ...image, title: '文件损坏，封面完好', broken: true },
  ...Array.from({ length: 240 }, () => image),
];
const projects: Project[] = wishes.map((wish, index) => ({
  title: `色彩练习 ${index - 9}`,
  ...wish,
  id: hex(0xabc000 + index, 24),
}));
const projectById = (id: string) => projects.find(project => project.id === id);

const mediaToken = newId(48);
let manualRoots = [{ id: 'hand-added', name: 'D:\\Wallpapers' }];

const count = (test: (project: Project) => unknown) => projects.filter(test).length;
const library = async (_wish?: { force: boolean }) => ({
  ok: true,
  projects: projects.map(({ broken, ...project }) => ({
    ...project,
    source: project.workshopId ? 'workshop' : 'local',
    sourceLabel: project.workshopId ? '创意工坊' : '本地',
    propertyCount: 2,
    audioPropertyCount: 1,
    mutedAudioPropertyCount: 1,
    updatedAt: 1_780_000_000_000,
    safetyMode: project.enginePlayable ? 'native-engine' : project.playable ? 'direct-media' : 'preview-only',
  })),
  mediaToken,
  manualRoots,
  count: projects.length,
  dynamicCount: count(project => project.mediaAnimated || project.enginePlayable),
  enginePlayableCount: count(project => project.enginePlayable),
  previewOnlyCount: count(project => project.previewOnly),
  elapsedMs: 12,
  runtime: { available: true },
});

// The page asks for pictures under an address scheme that only a host can serve, so they are drawn as it asks.
function picture(index: number, moving: boolean) {
  const hue = (index * 47) % 360;
  const motion = moving ? '<animate attributeName="cy" values="60;150;60" dur="4s" repeatCount="indefinite"/>' : '';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360" viewBox="0 0 320 180">
    <rect width="320" height="180" fill="hsl(${hue} 38% 22%)"/>
    <circle cx="${60 + ((index * 71) % 200)}" cy="80" r="46" fill="hsl(${hue + 40} 70% 66%)">${motion}</circle>
    <path d="M0 130 Q80 ${90 + (index % 5) * 9} 160 128 T320 118 V180 H0Z" fill="hsl(${hue + 14} 42% 32%)"/>
    <path d="M0 156 Q90 128 190 152 T320 146 V180 H0Z" fill="hsl(${hue - 12} 44% 14%)"/></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

function paintScene(canvas: HTMLCanvasElement, seconds: number) {
  const context = canvas.getContext('2d')!;
  const { width, height } = canvas;
  context.fillStyle = '#0b1426';
  context.fillRect(0, 0, width, height);
  for (let star = 0; star < 90; star++) {
    const angle = star * 2.4 + seconds * (0.05 + (star % 7) * 0.01);
    const distance = (Math.sqrt(star / 90) * Math.hypot(width, height)) / 2;
    context.fillStyle = `hsl(${200 + star} 80% 76%)`;
    context.beginPath();
    context.arc(width / 2 + Math.cos(angle) * distance, height / 2 + Math.sin(angle) * distance, 2 + (star % 4), 0, 7);
    context.fill();
  }
}

function runScene(width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const paint = () => paintScene(canvas, performance.now() / 1000);
  paint();
  const timer = setInterval(paint, 1000 / 30);
  return { canvas, end: () => clearInterval(timer) };
}

// A few seconds of a scene as a film, made when a video is first asked for.
let film: Promise<string> | null = null;
const recordFilm = () =>
  new Promise<string>(resolve => {
    const { canvas, end } = runScene(640, 360);
    const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: 'video/webm' });
    recorder.ondataavailable = ({ data }) => resolve(URL.createObjectURL(data));
    recorder.onstop = end;
    recorder.start();
    setTimeout(() => recorder.stop(), 3000);
  });

const scheme = /^vorlane-wallpaper:\/\/(preview|media)\/([0-9a-f]{24})\?/;

function serveAddresses(prototype: object, attribute: 'src' | 'poster') {
  const own = Object.getOwnPropertyDescriptor(prototype, attribute)!;
  Object.defineProperty(prototype, attribute, {
    ...own,
    set(this: HTMLElement, address: string) {
      const [, kind, id] = scheme.exec(address) ?? [];
      const project = id && projectById(id);
      if (!project) return own.set!.call(this, address);
      if (kind === 'media' && project.broken) return own.set!.call(this, 'data:image/png,broken');
      if (kind === 'media' && project.mediaType === 'video') {
        void (film ??= recordFilm()).then(source => own.set!.call(this, source));
        return;
      }
      const moving = Boolean(kind === 'media' ? project.mediaAnimated : project.previewAnimated);
      own.set!.call(this, picture(projects.indexOf(project), moving));
    },
  });
}
serveAddresses(HTMLImageElement.prototype, 'src');
serveAddresses(HTMLMediaElement.prototype, 'src');
serveAddresses(HTMLVideoElement.prototype, 'poster');

// One scene at a time. While it runs, the page's capture request gets its canvas and nobody is asked.
let scene: (ReturnType<typeof runScene> & { sessionId: string }) | null = null;
const boundsChanges = new Signal<object>();

if (navigator.mediaDevices) {
  const askForScreen = navigator.mediaDevices.getDisplayMedia?.bind(navigator.mediaDevices);
  navigator.mediaDevices.getDisplayMedia = async options =>
    scene ? scene.canvas.captureStream(30) : askForScreen(options);
}

async function prepare(name: string, sessionId: string, fps: number) {
  const prepareCapture = (window as unknown as Record<string, PrepareCapture | undefined>)[name];
  return (
    (await prepareCapture?.(sessionId, fps, '')) ?? { ok: false, error: 'WALLPAPER_CAPTURE_PREPARE_HANDLER_MISSING' }
  );
}

function endScene() {
  scene?.end();
  scene = null;
}

async function startScene({ id, width, height, fps }: SceneRequest) {
  endScene();
  if (!projectById(id)?.enginePlayable) return { ok: false, error: 'WALLPAPER_SCENE_NOT_FOUND' };
  sayOnce('Live scenes are drawn on a canvas: there is no wallpaper program to run them.');
  const sessionId = newId(24);
  scene = { ...runScene(width, height), sessionId };
  const { ok, error } = await prepare('__vorlanePrepareWallpaperEngineCapture', sessionId, fps);
  return { ok: true, sessionId, width, height, captureMode: 'main-prepared', ...(!ok && { captureError: error }) };
}

addOutsideAction('窗口：改变大小', () => {
  if (!scene) return;
  const { sessionId } = scene;
  boundsChanges.send({ phase: 'prepare', sessionId, reason: 'resize' });
  setTimeout(() => boundsChanges.send({ phase: 'restart', sessionId, reason: 'resize' }), 600);
});

const isRunning = ({ sessionId }: Session) => scene?.sessionId === sessionId;

export const wallpapers = {
  listWallpaperEngineProjects: library,
  async chooseWallpaperEngineDirectory() {
    const name = prompt('壁纸文件夹')?.trim();
    if (!name) return { ok: false, canceled: true };
    manualRoots = [...manualRoots, { id: newId(12), name }];
    return library();
  },
  async chooseWallpaperEngineProjectFile() {
    sayOnce('Wallpaper project files cannot be read here.');
    return { ok: false, canceled: true };
  },
  removeWallpaperEngineDirectory(id: string) {
    manualRoots = manualRoots.filter(root => root.id !== id);
    return library();
  },
  async getWallpaperEngineProjectDetails(id: string) {
    const project = projectById(id);
    if (!project) return { ok: false, error: 'WALLPAPER_ENGINE_PROJECT_NOT_FOUND' };
    const { title, projectType, workshopId } = project;
    const properties = [
      { key: 'speed', label: '速度', type: 'slider', value: 1 },
      { key: 'volume', label: '音量', type: 'slider', value: 0, audio: true, autoMuted: true },
    ];
    const counts = { propertyCount: 2, audioPropertyCount: 1, mutedAudioPropertyCount: 1 };
    return { ok: true, id, title, projectType, workshopId, ...counts, properties };
  },
  async openWallpaperEngineProjectDetails(id: string, _where: 'workshop' | 'we') {
    if (!projectById(id)?.workshopId) return { ok: false, error: 'WALLPAPER_ENGINE_WORKSHOP_DETAILS_UNAVAILABLE' };
    sayOnce('The workshop page opens only on a real desktop.');
    return { ok: true, opened: 'wallpaper-engine' };
  },

  startWallpaperEngineScene: startScene,
  async stopWallpaperEngineScene({ sessionId, all }: Session & { all?: boolean }) {
    if (all || isRunning({ sessionId })) endScene();
    return { ok: true };
  },
  async reportWallpaperEngineCaptureResult({ sessionId, ok }: Session & { ok: boolean }) {
    const accepted = isRunning({ sessionId });
    return { ok: true, accepted, captureReady: accepted && ok };
  },
  async prepareWallpaperEngineGlassCapture({ sessionId, fps }: Session & { fps: number }) {
    if (!isRunning({ sessionId })) return { ok: false, error: 'WALLPAPER_ENGINE_SESSION_MISMATCH' };
    const { ok, error } = await prepare('__vorlanePrepareWallpaperEngineGlassCapture', sessionId, fps);
    return { ok, capturePrepared: ok, error };
  },
  activateWallpaperEngineDwmSurface: async (session: Session) => ({
    ok: isRunning(session),
    active: isRunning(session),
  }),
  updateWallpaperEngineGlassSurface: async (_surface: unknown) => {},
  reportWallpaperEnginePointerActivity: async (_pointer: unknown) => {},
  onWallpaperEngineHostBoundsChanged: boundsChanges.on,
};
