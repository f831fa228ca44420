// The local backend: serves the built page under /app/ and answers the player's requests under /api/.
import fastifyStatic from '@fastify/static';
import Fastify from 'fastify';
import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { accountRoutes } from './accounts';
import { apiRules } from './api-rules';
import { automixRoutes } from './automix';
import { beatMapRoutes } from './beatmaps';
import { demoRoutes } from './demo';
import { detailRoutes } from './details';
import { discoveryRoutes } from './discovery';
import { libraryRoutes } from './library';
import { lyricRoutes } from './lyrics';
import { mediaRoutes } from './media';
import { moodRules } from './moods';
import { podcastRoutes } from './podcasts';
import { searchRoutes } from './search';
import { streamRoutes } from './streams';

/**
 * The folder is taken from this module's own address and not from the working directory, so the
 * paths below hold wherever the process is started.
 */
const local = dirname(fileURLToPath(import.meta.url));
const dist = join(local, '../dist');
/**
 * The slash at the end matters: join keeps it, so the prefix test in the module route accepts
 * 'js/a.js' but not a neighbouring folder such as 'js-old'.
 */
const scripts = join(dist, 'js/');
const port = Number(process.env.PORT ?? 4173);

/**
 * '/app' and '/app/' have to be different routes here, because the first redirects to the second.
 */
const server = Fastify({ routerOptions: { ignoreTrailingSlash: false } });
apiRules(server);
moodRules(server);
accountRoutes(server);
demoRoutes(server);
beatMapRoutes(server);
automixRoutes(server);
mediaRoutes(server);
searchRoutes(server);
streamRoutes(server);
lyricRoutes(server);
libraryRoutes(server);
detailRoutes(server);
discoveryRoutes(server);
podcastRoutes(server);

// The page itself, with a host's stand-in in front of everything when ?host= names one.
server.get('/app/', async (request, reply) => {
  let page = await readFile(join(dist, 'index.html'), 'utf8');
  const host = (request.query as { host?: string }).host;
  // Only these two names reach the script's address; with another value the page goes out
  // unchanged.
  if (host === 'desktop' || host === 'android') {
    page = page.replace('<head>', `<head><script src="/hosts/${host}.js"></script>`);
  }
  return reply.type('text/html; charset=utf-8').header('Cache-Control', 'no-cache').send(page);
});
server.get('/', (_, reply) => reply.redirect('/app/'));
server.get('/app', (_, reply) => reply.redirect('/app/'));

// The page reads its hundred modules one after the other before it starts. Whole files arrive sooner than streams.
server.get('/app/js/*', (request, reply) => {
  // join resolves '..' first, so the prefix test below judges the path that would really be read.
  const file = join(scripts, (request.params as { '*': string })['*']);
  if (!file.startsWith(scripts) || !file.endsWith('.js') || !existsSync(file)) return reply.callNotFound();
  return reply.type('text/javascript; charset=utf-8').send(readFileSync(file));
});
await server.register(fastifyStatic, { root: dist, prefix: '/app/', redirect: true, cacheControl: false });
// The first registration has already added sendFile to replies, and Fastify throws when a
// decorator is added twice.
await server.register(fastifyStatic, { root: join(local, 'hosts'), prefix: '/hosts/', decorateReply: false });

await server.listen({ port, host: '127.0.0.1' });
console.log(`沃澜声 plays at http://127.0.0.1:${port}/app/`);
