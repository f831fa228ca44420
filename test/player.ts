import type { Page } from '@playwright/test';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export interface PlayerOptions {
  // What the key-value storage holds before the first start, besides that a first visit's hints have been seen; a reload
  // keeps what the player has made of it.
  storage?: Record<string, string>;
  query?: string;
  // How far in the test begins. On the scene, nothing opens or moves by itself any more; "splash" is the page as it loads.
  at?: 'splash' | 'home' | 'scene';
  // Stops the main loop: a frame comes when the test calls for it.
  still?: boolean;
  // Time stands still once the player is open, and page.clock moves it on.
  held?: boolean;
  // Signed in to two services, with playlists and suggestions. Else nobody is: drawing those takes a third of a test's time.
  account?: boolean;
  // Draws the scene: without a GPU that takes most of a test's time, so only tests that look at it have it drawn.
  draws?: boolean;
}

// Leaves the screen empty, and the pixel that the player draws with each program once; what a test has drawn into a
// target of its own is there.
function drawNoScreen() {
  for (const { prototype } of [WebGL2RenderingContext, WebGLRenderingContext]) {
    for (const name of ['drawArrays', 'drawElements', 'clear'] as const) {
      const draw: (...args: any[]) => void = prototype[name];
      prototype[name] = function (this: WebGLRenderingContext, ...args: unknown[]) {
        const width = this.getParameter(this.VIEWPORT)[2];
        if (width > 1 && this.getParameter(this.FRAMEBUFFER_BINDING)) draw.apply(this, args);
      };
    }
  }
}

declare global {
  // For waits inside the page: says after half a minute what it waits for.
  var until: (sign: () => unknown) => Promise<void>;
}

// The program's modules by their addresses.
const dist = join(process.env.TEST_LOCAL ?? 'local', '../dist');
const modules = Object.fromEntries(
  readdirSync(dist, { recursive: true, encoding: 'utf8' })
    .filter((path: string) => /^(js.modules|sonic-).*\.js$/.test(path))
    .map((path: string) => [path, readFileSync(join(dist, path), 'utf8')]),
);

// Gives the loader its modules at once: a hundred synchronous requests take a quarter of a test's time.
function bringModules(modules: Record<string, string>) {
  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, ...call: any[]) {
    const responseText = modules[call[1].split('?')[0]];
    if (responseText === undefined) return open.apply(this, call as Parameters<typeof open>);
    const answer = { status: 200, responseText, send() {} };
    for (const [name, value] of Object.entries(answer)) Object.defineProperty(this, name, { value });
  };
}

// The home screen comes up only to be dismissed: drawing it would take a tenth of a test's time.
function drawNoHomeAtStart() {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(':is(.startup-fast-skip-preload, .startup-fast-skip-revealing) #empty-home { visibility: hidden }');
  document.adoptedStyleSheets.push(sheet);
}

function prepareBrowser() {
  globalThis.until = async sign => {
    for (let tries = 0; !sign(); tries++) {
      if (tries > 6000) throw new Error(`Still waiting for ${sign}`);
      await new Promise(done => setTimeout(done, 5));
    }
  };
  // Nobody is signed in: else the dialog for it opens by itself some seconds after the start.
  document.addEventListener('DOMContentLoaded', () => (loginGuideShown = true));
  // A headless browser hangs when it's asked for the pointer.
  Element.prototype.requestPointerLock = () => new Promise(() => {});
}

async function signIn(page: Page) {
  const headers = { 'X-Vorlane-Client-Id': 'listener' };
  await page.setExtraHTTPHeaders(headers);
  for (const [path, cookie] of [
    ['/api/login/cookie', 'MUSIC_U=first'],
    ['/api/qq/login/cookie', 'uin=1; qm_keyst=first'],
  ]) {
    await page.request.post(path, { headers, data: { cookie } });
  }
}

// Opens the player, or opens it anew with what it has stored, and waits until it has come as far as the test wants it.
export async function openPlayer(
  page: Page,
  {
    storage = {},
    query = '',
    at = 'scene',
    still = false,
    held = false,
    account = false,
    draws = false,
  }: PlayerOptions = {},
) {
  if (account) await signIn(page);
  if (!draws) await page.addInitScript(drawNoScreen);
  if (at !== 'splash') await page.addInitScript(bringModules, modules);
  if (at === 'scene') await page.addInitScript(drawNoHomeAtStart);
  await page.addInitScript(prepareBrowser);
  const seen = { 'vorlane-visual-guide-seen-v2': '1', 'vorlane-upload-tip-seen': '1' };
  const start = at === 'splash' ? {} : { 'vorlane-startup-fast-skip-v1': '1' };
  await page.addInitScript(
    entries => {
      if (sessionStorage.getItem('storage-filled')) return;
      sessionStorage.setItem('storage-filled', '1');
      for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value);
    },
    { ...seen, ...start, ...storage },
  );
  if (held) await page.clock.install();
  await page.goto(`/app/${query}`);
  if (at === 'splash') return;
  await page.waitForFunction(() => startupHomeRevealReady, undefined, { timeout: 90_000 });
  await page.evaluate(
    async ([at, still]) => {
      await startupLoginStatusPromise;
      if (at === 'scene') dismissHomePage();
      if (!still) return;
      Object.assign(window, { animate() {} });
      await new Promise(requestAnimationFrame); // one frame was on its way
    },
    [at, still] as const,
  );
  if (held) await page.clock.pauseAt(Date.now() + 60_000);
}

// Waits until what the style sheets move has arrived.
export async function atRest(page: Page) {
  await page.waitForFunction(() => {
    const moves = document.getAnimations().filter(({ timeline }) => timeline === document.timeline);
    return moves.every(({ effect }) => effect!.getComputedTiming().endTime === Infinity);
  });
}

// Waits until the page has heard what the backend had answered before.
export async function repliesHeard(page: Page) {
  await page.evaluate(async () => {
    await fetch('/api/login/status');
    await new Promise(requestAnimationFrame);
  });
}
