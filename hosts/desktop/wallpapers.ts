// A library of wallpapers with drawn pictures, to which the user can add projects from the disk.
import { readProjects } from './imported-wallpapers';
import { pickFiles, sayOnce } from './kit';
import { landscape } from './landscape';
import { runScene, scenes, startScene } from './scenes';

interface Property {
  key: string;
  audio?: boolean;
  autoMuted?: boolean;
}
/**
 * Of the flags, enginePlayable decides whether a scene may be started, and with playable it picks
 * the safetyMode in the listing. mediaAnimated and previewAnimated decide whether a drawn picture
 * moves.
 */
export interface Project {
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
  /**
   * The media address then yields an image that can't be decoded, while the preview still works.
   */
  broken?: boolean;
  // Drawn behind the transparent page rather than captured by it.
  composited?: boolean;
  workshopId?: string;
  properties?: Property[];
  // The user's own files, by their addresses: other projects are drawn.
  files?: { preview?: string; media?: string };
  // The folder that brought it.
  root?: string;
}
type Wish = Omit<Project, 'id' | 'title'> & { title?: string };

const hex = (value: number, length: number) => value.toString(16).padStart(length, '0');
/**
 * The length counts hex digits, two to a byte, so it has to be even: 48 takes 24 random bytes.
 */
const newId = (length: number) =>
  [...crypto.getRandomValues(new Uint8Array(length / 2))].map(byte => hex(byte, 2)).join('');

const image: Wish = { projectType: 'image', mediaType: 'image', playable: true, hasPreview: true };
const wishes: Wish[] = [
  { title: '潮汐', projectType: 'video', mediaType: 'video', mediaAnimated: true, playable: true, hasPreview: true },
  { ...image, title: '雾中的山', workshopId: '1000000001' },
  { ...image, title: '会动的灯', mediaAnimated: true, previewAnimated: true },
  { title: '星轨', projectType: 'scene', enginePlayable: true, hasPreview: true, workshopId: '1000000002' },
  { title: '没有封面的场景', projectType: 'scene', enginePlayable: true, composited: true },
  { title: '缺少资源包的场景', projectType: 'scene', previewOnly: true, hasPreview: true },
  { title: '网页时钟', projectType: 'web', previewOnly: true, hasPreview: true },
  { title: '桌面宠物', projectType: 'application', previewOnly: true, hasPreview: true },
  { title: '什么也没有', projectType: 'unknown' },
  { ...image, title: '文件损坏，封面完好', broken: true },
  ...Array.from({ length: 240 }, () => image),
];
/**
 * A wish's own title replaces the numbered one. Ten wishes have a title, so numbering starts with
 * index 10 as 1 and ends at 240. Ids come from the index, padded to the 24 digits that the address
 * pattern demands, and are the same after a reload.
 */
let projects: Project[] = wishes.map((wish, index) => ({
  title: `山海之间 ${index - 9}`,
  ...wish,
  id: hex(0xabc000 + index, 24),
}));
const projectById = (id: string) => projects.find(project => project.id === id);

const drawnProperties = [
  { key: 'speed', label: '速度', type: 'slider', value: 1 },
  { key: 'volume', label: '音量', type: 'slider', value: 0, audio: true, autoMuted: true },
];

const mediaToken = newId(48);
let manualRoots = [{ id: 'hand-added', name: 'D:\\Wallpapers' }];

const count = (test: (project: Project) => unknown) => projects.filter(test).length;
/**
 * Fields that matter only to the host, such as files and root, are taken out before the page gets
 * the list. The argument changes nothing: the list is built anew on each call.
 */
const library = async (_wish?: { force: boolean }) => ({
  ok: true,
  projects: projects.map(({ broken, composited, properties, files, root, ...project }) => ({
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
  // Encoded because a bare # in the drawing, as in a colour, would end the data address early.
  return `data:image/svg+xml,${encodeURIComponent(landscape(index, moving))}`;
}

// A video is a scene that runs for as long as the element shows it: a film of one would first have to be recorded.
function showFilm(video: HTMLMediaElement) {
  // Still null while runScene() paints its first frame. Without that check the callback would call
  // end before it has a value.
  let film: MediaStream | null = null;
  // Each later frame compares the element's source with the film. Once the element shows something
  // else, the scene's timer stops, so nobody has to end it.
  const { canvas, end } = runScene(640, 360, () => {
    if (film && video.srcObject !== film) end();
  });
  film = canvas.captureStream(30);
  video.srcObject = film;
}

/**
 * Captures the kind and the id. What follows the question mark is ignored, and an address of
 * another form goes to the browser unchanged.
 */
const scheme = /^vorlane-wallpaper:\/\/(preview|media)\/([0-9a-f]{24})\?/;

/**
 * Replaces the setter on the prototype, so assignments to this property pass through here for all
 * such elements. The getter stays the browser's own, and so does the setter that finally receives
 * the address.
 */
function serveAddresses(prototype: object, attribute: 'src' | 'poster') {
  const own = Object.getOwnPropertyDescriptor(prototype, attribute)!;
  Object.defineProperty(prototype, attribute, {
    ...own,
    set(this: HTMLElement, address: string) {
      // Without a match both names are undefined, and the address is passed on as it came.
      const [, kind, id] = scheme.exec(address) ?? [];
      const project = id && projectById(id);
      if (!project) return own.set!.call(this, address);
      // The order of the cases matters: the user's own file comes before anything drawn, and a
      // broken project has to be caught before its media would be drawn.
      const file = project.files?.[kind as 'preview' | 'media'];
      if (file) return own.set!.call(this, file);
      if (kind === 'media' && project.broken) return own.set!.call(this, 'data:image/png,broken');
      if (kind === 'media' && project.mediaType === 'video') return showFilm(this as HTMLMediaElement);
      const moving = Boolean(kind === 'media' ? project.mediaAnimated : project.previewAnimated);
      own.set!.call(this, picture(projects.indexOf(project), moving));
    },
  });
}
// Each call names the prototype that itself defines the property, as inherited ones aren't found:
// video elements get src from HTMLMediaElement but have a poster of their own.
serveAddresses(HTMLImageElement.prototype, 'src');
serveAddresses(HTMLMediaElement.prototype, 'src');
serveAddresses(HTMLVideoElement.prototype, 'poster');

/**
 * Shared by both ways of importing. Without a root, as with single files, the projects belong to
 * no folder, and removing a folder leaves them.
 */
async function addProjects(files: File[], root?: { id: string; name: string }) {
  sayOnce('Imported wallpapers stay until the page reloads.');
  const found = await readProjects(files);
  if (!found.length) return { ok: false, error: '没有找到 project.json' };
  const isNew = ({ id }: Project) => !found.some(project => project.id === id);
  // A project that is imported again replaces the one with the same id and moves to the end, so
  // ids stay unique between old and new.
  projects = [...projects.filter(isNew), ...found.map(project => ({ ...project, root: root?.id }))];
  if (root) manualRoots = [...manualRoots, root];
  return library();
}

export const wallpapers = {
  listWallpaperEngineProjects: library,
  async chooseWallpaperEngineDirectory() {
    const files = await pickFiles({ webkitdirectory: true });
    if (!files.length) return { ok: false, canceled: true };
    // The relative path begins with the chosen folder: "Pictures/sea/project.json" gives
    // "Pictures".
    const [name] = files[0].webkitRelativePath.split('/');
    return addProjects(files, { id: newId(12), name });
  },
  async chooseWallpaperEngineProjectFile() {
    sayOnce('Choose a project.json together with the files that it names.');
    const files = await pickFiles({ multiple: true });
    return files.length ? addProjects(files) : { ok: false, canceled: true };
  },
  removeWallpaperEngineDirectory(id: string) {
    manualRoots = manualRoots.filter(root => root.id !== id);
    // The drawn projects have no root, so they stay.
    projects = projects.filter(project => project.root !== id);
    return library();
  },
  async getWallpaperEngineProjectDetails(id: string) {
    const project = projectById(id);
    if (!project) return { ok: false, error: 'WALLPAPER_ENGINE_PROJECT_NOT_FOUND' };
    // Projects without a list of their own get the two drawn properties, which count as 2
    // properties, 1 for audio and 1 muted.
    const { title, projectType, workshopId, properties = drawnProperties } = project;
    const counts = {
      propertyCount: properties.length,
      audioPropertyCount: properties.filter(({ audio }) => audio).length,
      mutedAudioPropertyCount: properties.filter(({ autoMuted }) => autoMuted).length,
    };
    return { ok: true, id, title, projectType, workshopId, ...counts, properties };
  },
  async openWallpaperEngineProjectDetails(id: string, _where: 'workshop' | 'we') {
    // An unknown id and a project without a workshop id get the same answer.
    if (!projectById(id)?.workshopId) return { ok: false, error: 'WALLPAPER_ENGINE_WORKSHOP_DETAILS_UNAVAILABLE' };
    sayOnce('The workshop page opens only on a real desktop.');
    return { ok: true, opened: 'wallpaper-engine' };
  },

  async startWallpaperEngineScene(request: Parameters<typeof startScene>[0]) {
    const project = projectById(request.id);
    if (!project?.enginePlayable) return { ok: false, error: 'WALLPAPER_SCENE_NOT_FOUND' };
    // The flag is optional, so the comparison turns a missing one into false: such a scene is
    // captured by the page.
    return startScene(request, project.composited === true);
  },
  ...scenes,
};
