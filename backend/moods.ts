// Bad days of the services: one answers late or not at all, as chosen at /demo/ or by the word searched for.
import { setTimeout as wait } from 'node:timers/promises';
import type { FastifyInstance } from 'fastify';
import { services, type Service } from './accounts';

export const moods = ['well', 'slow', 'failing'] as const;
type Mood = (typeof moods)[number];

const lateness = 3000; // ms
/**
 * Holds for all requests until changed; a service without an entry is well.
 */
const chosen = new Map<Service, Mood>();
export const setMood = (service: Service, mood: Mood) => chosen.set(service, mood);
export const moodOf = (service: Service) => chosen.get(service) ?? 'well';

export const moodWords: Record<string, Partial<Record<Service, Mood>>> = {
  慢吞吞: { qishui: 'slow' },
  断线: { kugou: 'failing' },
  全部断线: Object.fromEntries(services.map(service => [service, 'failing'])),
};

/**
 * The service is captured only where the path names one. Paths without a name belong to netease,
 * hence the fallback below.
 */
const musicPath = /^\/api\/(?:(qq|kugou|qishui|spotify)\/)?(?:search|song|lyric|user|playlist|album|artist)\b/;

export function moodRules(server: FastifyInstance) {
  server.addHook('preHandler', async (request, reply) => {
    const found = request.url.match(musicPath);
    if (!found) return;
    const service = (found[1] ?? 'netease') as Service;
    const { keywords = '' } = request.query as { keywords?: string };
    // A word counts only if it is the entire search text, and only for the services it lists;
    // there it outranks the chosen mood.
    const mood = moodWords[keywords]?.[service] ?? moodOf(service);
    if (mood === 'slow') await wait(lateness);
    if (mood !== 'failing') return;
    // Tells Fastify to send nothing itself, so the caller meets a cut connection instead of an
    // error status.
    reply.hijack();
    request.raw.socket.destroy();
  });
}
