// Search in the five catalogues.
import type { FastifyInstance } from 'fastify';
import { prefixOf, services } from './accounts';
import { searchRecordings, toSong } from './catalogue';
import { moodWords } from './moods';

const maintenance = '维护中'; // searched for, QQ has nothing to give but an explanation

export function searchRoutes(server: FastifyInstance) {
  for (const service of services) {
    server.get(`${prefixOf(service)}/search`, request => {
      const query = request.query as Record<string, string | undefined>;
      const limit = Math.min(100, Math.max(1, Number(query.limit) || 12));
      const offset = Math.max(0, Number(query.offset) || 0);
      const keywords = (query.keywords ?? '').trim();
      if (keywords === maintenance && service === 'qq') return { songs: [], message: '这个服务正在维护，请稍后再来' };
      const found = searchRecordings(service, keywords in moodWords || keywords === maintenance ? '月光' : keywords);
      // QQ's later pages begin with the last song of the page before.
      const start = service === 'qq' && offset > 0 ? offset - 1 : offset;
      const songs = found.slice(start, offset + limit).map(recording => toSong(request, recording, service));
      const nextOffset = Math.min(found.length, offset + limit);
      return { songs, limit, offset, nextOffset, total: found.length, hasMore: nextOffset < found.length };
    });
  }
}
