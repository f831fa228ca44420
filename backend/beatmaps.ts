// The beat-map cache: the player's packed maps lie in the data folder as they were sent, and go back untouched.
import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { FastifyInstance, FastifyRequest } from 'fastify';

const folder = join(resolve(process.env.DATA ?? 'data'), 'beatmaps');
const largestMap = 16 * 1024 * 1024; // an hour-long mix takes a few MB

// Keys hold titles and names of files, so they never become a file name themselves.
const fileOf = (key: string) => join(folder, `${createHash('sha256').update(key).digest('hex')}.json`);

const readMap = (key: string) => readFile(fileOf(key), 'utf8').catch(() => '');

// What the automix needs to know of a stored map: its length, its step and its beats, each a row that begins with the time.
export async function storedGrid(
  key: string,
): Promise<{ duration?: number; gridStep?: number; cameraBeats?: number[][] } | null> {
  const text = await readMap(key);
  return text ? JSON.parse(text) : null;
}

async function cacheStatus() {
  try {
    await mkdir(folder, { recursive: true });
    return { enabled: true, mode: 'disk' };
  } catch (error) {
    return { enabled: false, mode: 'memory-only', reason: (error as NodeJS.ErrnoException).code ?? 'UNWRITABLE' };
  }
}

async function writeMap(request: FastifyRequest) {
  const { key, map } = (request.body ?? {}) as { key?: unknown; map?: unknown };
  if (typeof key !== 'string' || !key || !map || typeof map !== 'object' || Array.isArray(map)) {
    return { ok: false, enabled: true, error: 'BAD_BEATMAP' };
  }
  const status = await cacheStatus();
  if (!status.enabled) return { ok: false, ...status };
  // Renamed into place, so that a reader never meets half a map.
  const draft = join(folder, `${randomUUID()}.draft`);
  await writeFile(draft, JSON.stringify(map));
  await rename(draft, fileOf(key));
  return { ok: true, enabled: true };
}

export function beatMapRoutes(server: FastifyInstance) {
  server.get('/api/beatmap/cache/status', cacheStatus);
  server.get('/api/beatmap/cache', async (request, reply) => {
    const map = await readMap(String((request.query as { key?: unknown }).key ?? ''));
    if (!map) return { ok: true, enabled: true, hit: false };
    return reply.type('application/json; charset=utf-8').send(`{"ok":true,"enabled":true,"hit":true,"map":${map}}`);
  });
  server.post('/api/beatmap/cache', { bodyLimit: largestMap }, writeMap);
}
