// Wallpapers that the user brings from the disk: each lies in a folder with a project.json that tells what it is. A browser
// forgets the folder, so they're gone after a reload.
import type { Project } from './wallpapers';

interface Description {
  title?: string;
  type?: string;
  file?: string;
  preview?: string;
  workshopid?: string;
  general?: { properties?: Record<string, { text?: string }> };
}

const pathOf = (file: File) => file.webkitRelativePath || file.name;

/** The same place has the same id, so that a favourite is one again when it comes back. */
function idOf(path: string) {
  const bytes = new Uint8Array(12);
  new TextEncoder().encode(path).forEach((byte, index) => (bytes[index % 12] = bytes[index % 12] * 31 + byte));
  return [...bytes].map(byte => byte.toString(16).padStart(2, '0')).join('');
}

async function readProject(description: File, files: File[]): Promise<Project> {
  const told: Description = JSON.parse(await description.text());
  const folder = pathOf(description).slice(0, -description.name.length);
  const fileAt = (name?: string) => files.find(file => pathOf(file) === folder + name);
  const [media, preview] = [fileAt(told.file), fileAt(told.preview)];
  const mediaType = (['video', 'image'] as const).find(kind => media?.type.startsWith(kind));
  const enginePlayable = told.type === 'scene';
  return {
    id: idOf(folder + told.title),
    title: told.title ?? folder,
    projectType: told.type ?? 'unknown',
    mediaType,
    mediaAnimated: mediaType === 'video' || media?.type === 'image/gif',
    playable: mediaType !== undefined,
    enginePlayable,
    previewOnly: !mediaType && !enginePlayable,
    hasPreview: preview !== undefined,
    previewAnimated: preview?.type === 'image/gif',
    workshopId: told.workshopid,
    properties: Object.entries(told.general?.properties ?? {}).map(([key, property]) => ({
      ...property,
      key,
      label: property.text,
    })),
    files: {
      media: mediaType && URL.createObjectURL(media!),
      preview: preview && URL.createObjectURL(preview),
    },
  };
}

/** What can't be read doesn't keep the others out. */
export async function readProjects(files: File[]) {
  const descriptions = files.filter(({ name }) => name === 'project.json');
  const read = await Promise.allSettled(descriptions.map(description => readProject(description, files)));
  return read.flatMap(result => (result.status === 'fulfilled' ? result.value : []));
}
