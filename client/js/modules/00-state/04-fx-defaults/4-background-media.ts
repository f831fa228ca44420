// What can lie behind the scene: a picture, a looping video or the current album cover.

/** What the user has put behind the scene. */
type CustomBackgroundMedia =
  | { type: 'album' }
  // `album` where the picture is the current cover.
  | { type: 'image'; src: string; album?: true }
  | { type: 'video'; src: string; id?: string; name?: string; mime?: string; size?: number };

/** The address when it is a picture's data or stands on the web, else the empty text. */
function normalizeCustomBackgroundImage(value: unknown): string {
  const src = String(value ?? '').trim();
  return /^(data:image\/(png|jpeg|jpg|webp);base64,|https?:\/\/)/i.test(src) ? src : '';
}

/** A video's file lies in the blob store under `id`, or `src` holds its data or address. */
function normalizeCustomBackgroundMedia(value: any): CustomBackgroundMedia | null {
  if (!value) return null;
  const videoData = /^data:video\/(mp4|webm|quicktime);base64,/i;
  if (typeof value === 'string') {
    const src = normalizeCustomBackgroundImage(value);
    if (src) return { type: 'image', src };
    return videoData.test(value) ? { type: 'video', src: value } : null;
  }
  if (value.type === 'album' || value.type === 'cover') return { type: 'album' };
  if (value.type === 'image') {
    const src = normalizeCustomBackgroundImage(value.src || value.url);
    return src ? { type: 'image', src } : null;
  }
  if (value.type !== 'video') return null;
  const src = String(value.src ?? '').trim();
  const id = String(value.id ?? '').trim();
  if (!id && !videoData.test(src) && !/^https?:\/\//i.test(src)) return null;
  return {
    type: 'video',
    id,
    src,
    name: String(value.name ?? '').slice(0, 120),
    mime: String(value.mime ?? '').slice(0, 80),
    size: Math.max(0, Number(value.size) || 0),
  };
}
