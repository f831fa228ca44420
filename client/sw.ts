// Keeps the application shell and the program for offline starts. Backend requests never pass through the cache.
export {};
declare const self: ServiceWorkerGlobalScope;
declare const MODULES: string[]; // addresses of the program's modules, filled in by the build

// A new release takes a new name. The build fills it in here and in the page.
const CACHE_PREFIX = 'vorlane-app-';
const CACHE = `${CACHE_PREFIX}v20260801-tv-release-%RELEASE%`;

// Each address exactly as the page itself asks for it, queries included.
const SHELL = [
  './',
  'index.html',
  'manifest.json',
  'css/index.css?v=20260716-we-continuity-vsync-%RELEASE%',
  'css/responsive.css?v=20260801-web-responsive-%RELEASE%',
  'js/preload-mode.js?v=%RELEASE%',
  'js/index-loader.js?v=20260731-vorlane-loader-guard-fix-%RELEASE%',
  'vendor/three.js?v=%RELEASE%',
  'vendor/tempo-tracker.js?v=%RELEASE%',
  'vendor/gsap.js?v=%RELEASE%',
  'assets/vorlane/vorlane-logo-192.png',
  'assets/vorlane/vorlane-logo-512.png',
  'assets/vorlane/vorlane-logo-256.png',
  'assets/vorlane/daily-review.webp',
];

// What an offline start needs besides.
const PROGRAM = [...MODULES, 'css/mobile-final.css?v=%RELEASE%'];

self.addEventListener('install', event => {
  const storeRelease = async () => {
    const cache = await caches.open(CACHE);
    // Modules and pages keep their addresses, and the browser's own store may still have those of the last release.
    await cache.addAll([...SHELL, ...PROGRAM].map(address => new Request(address, { cache: 'no-cache' })));
    await self.skipWaiting();
  };
  event.waitUntil(storeRelease());
});

self.addEventListener('activate', event => {
  const dropOlder = async () => {
    const names = await caches.keys();
    const older = names.filter(name => name.startsWith(CACHE_PREFIX) && name !== CACHE);
    await Promise.all(older.map(name => caches.delete(name)));
    await self.clients.claim();
  };
  event.waitUntil(dropOlder());
});

self.addEventListener('fetch', event => {
  const { request } = event;
  const url = new URL(request.url);
  if (request.method !== 'GET' || url.pathname.startsWith('/api/')) return;
  // A frame's page is a file like others: the player itself must not start in there.
  if (request.mode === 'navigate' && request.destination === 'document') {
    event.respondWith(fetch(request).catch(offlinePage));
  } else if (url.origin === self.location.origin && url.pathname.startsWith('/app/')) {
    if (url.pathname === '/app/js/stored-modules.js') event.respondWith(storedModules());
    // The loader asks with the time of the start: for the newest file, of which the one stored copy is the reserve.
    else if (/^\?v=\d{13}$/.test(url.search)) event.respondWith(newestOrStored(fetch(request), url.pathname));
    // A frame's page names the files of its release, and so decides like the player's own which one runs.
    else if (request.mode === 'navigate') event.respondWith(newestOrStored(fetchAndStore(event), request));
    else event.respondWith(storedOrNewest(event));
  }
});

async function offlinePage(): Promise<Response> {
  const cache = await caches.open(CACHE);
  return (await cache.match('index.html')) ?? Response.error();
}

// The whole program as the one script that the loader makes of it.
async function storedModules(): Promise<Response> {
  const cache = await caches.open(CACHE);
  const texts = await Promise.all(MODULES.map(async address => (await cache.match(address))!.text()));
  return new Response(texts.join('\n'), { headers: { 'Content-Type': 'text/javascript; charset=utf-8' } });
}

async function newestOrStored(newest: Promise<Response>, address: RequestInfo): Promise<Response> {
  try {
    return await newest;
  } catch (error) {
    const copy = await (await caches.open(CACHE)).match(address);
    if (copy) return copy;
    throw error;
  }
}

async function storedOrNewest(event: FetchEvent): Promise<Response> {
  const cache = await caches.open(CACHE);
  return (await cache.match(event.request)) ?? fetchAndStore(event);
}

async function fetchAndStore(event: FetchEvent): Promise<Response> {
  const cache = await caches.open(CACHE);
  const response = await fetch(event.request);
  // The page gets its answer whether or not storing works: storage may be full.
  if (response.status === 200) event.waitUntil(cache.put(event.request, response.clone()).catch(() => {}));
  return response;
}
