// What holds for every answer under /api/: JSON whatever happens, never cached, and readable by the phone shell's page.
// Requests that change something count only from the player's own pages.
import type { FastifyInstance, FastifyRequest } from 'fastify';

// The phone shell serves its page from the device itself, so its origin is a loopback name with any scheme or port.
// Every other site stays shut out of the accounts.
const fromThisDevice = (origin: string) => /^[a-z][a-z+.-]*:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(origin);

// Another site can send forms here, and have addresses opened as pictures: the browser then names the site or its kind.
// Programs that aren't browsers name nothing.
function fromOwnPage({ headers }: FastifyRequest) {
  const { origin, host, 'sec-fetch-site': site } = headers;
  if (site === 'same-origin') return true;
  if (origin) return fromThisDevice(origin) || origin.replace(/^https?:\/\//, '') === host;
  return !site || site === 'none';
}

const changesSomething = ({ method, routeOptions }: FastifyRequest) =>
  !['GET', 'OPTIONS'].includes(method) || Boolean(routeOptions.url?.endsWith('/logout'));

export function apiRules(server: FastifyInstance) {
  server.addHook('onRequest', async (request, reply) => {
    if (!changesSomething(request) || fromOwnPage(request)) return;
    return reply.code(403).send({ ok: false, error: 'FOREIGN_PAGE', message: '只有播放器自己的页面可以这样做' });
  });
  server.addHook('onRequest', async (request, reply) => {
    if (!request.url.startsWith('/api/')) return;
    reply.header('Cache-Control', 'no-store').header('Vary', 'Origin');
    const { origin } = request.headers;
    if (!origin || !fromThisDevice(origin)) return;
    reply.header('Access-Control-Allow-Origin', origin);
    if (request.method !== 'OPTIONS') return;
    return reply
      .header('Access-Control-Allow-Methods', 'GET, POST')
      .header('Access-Control-Allow-Headers', 'X-Vorlane-Client-Id, Content-Type')
      .header('Access-Control-Max-Age', '600')
      .code(204)
      .send();
  });

  server.setNotFoundHandler((request, reply) => {
    reply.code(404);
    if (!request.url.startsWith('/api/')) return reply.type('text/plain; charset=utf-8').send('没有这个页面');
    return reply.send({ ok: false, error: 'NOT_FOUND', message: '后端没有这个请求' });
  });
  server.setErrorHandler((error: { statusCode?: number; code?: string; message: string }, request, reply) => {
    const status = error.statusCode ?? 500;
    if (status >= 500) console.error(`${request.method} ${request.url.split('?')[0]}:`, error);
    return reply.code(status).send({ ok: false, error: error.code ?? 'FAILED', message: error.message });
  });
}
