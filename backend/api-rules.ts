// What holds for every request: it comes under a name of this machine's own, and changes something only from the player's
// own pages. Answers under /api/ are JSON whatever happens, never cached, and readable by the phone shell's page.
import type { FastifyInstance, FastifyRequest } from 'fastify';

// Any site can let its own name lead to this machine: its pages and the backend then are one site to the browser.
const ownNames = /^(localhost|127(\.\d{1,3}){3}|\[::1\])$/i;
const proxyNames = (process.env.HOSTS ?? '')
  .toLowerCase()
  .split(/[\s,]+/)
  .filter(Boolean);
const isOwnName = (name: string) => ownNames.test(name) || proxyNames.includes(name.toLowerCase());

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
    if (isOwnName(request.hostname)) return;
    const message = '播放器只能用本机地址打开。要经代理访问，请在后端的环境变量 HOSTS 里写上域名。';
    reply.code(403);
    if (request.url.startsWith('/api/')) return reply.send({ ok: false, error: 'FOREIGN_HOST', message });
    return reply.type('text/plain; charset=utf-8').send(message);
  });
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
