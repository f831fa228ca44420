/*
 * Builds a second release from a marked copy of the sources, then serves the present build and the
 * new one in turn under the same address. It needs a finished build in dist. The service worker
 * must control the page before the switch, and the old store must be gone before the browser goes
 * offline, since the last reload has to live on what was stored.
 */
import { expect, test, type Page } from '@playwright/test';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFile, cp, readFile, rm, symlink } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, join, resolve } from 'node:path';
import { openPlayer } from './player';

const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

// A release whose style sheets, library and program each say that they belong to it. Gives its page's folder.
async function buildNextRelease(folder: string) {
  for (const name of ['build.mjs', 'package.json', 'client', 'backend', 'hosts']) {
    await cp(name, join(folder, name), { recursive: true });
  }
  // A relative link target would be looked up from the link's own folder, hence the absolute path.
  await symlink(resolve('node_modules'), join(folder, 'node_modules'), 'dir');
  const client = join(folder, 'client');
  await appendFile(join(client, 'css/tokens.css'), ':root { --styles: next }');
  await appendFile(join(client, 'css/mobile-final.css'), ':root { --phone-styles: next }');
  await appendFile(join(client, 'tempo-tracker.ts'), 'document.documentElement.dataset.library = "next";');
  await appendFile(join(client, 'js/modules/11-main-loop/3-frame.ts'), 'document.body.dataset.program = "next";');
  execFileSync('node', [join(folder, 'build.mjs')]);
  return join(folder, 'dist');
}

const partsOf = (page: Page) =>
  page.evaluate(() => {
    const style = getComputedStyle(document.documentElement);
    return {
      styles: style.getPropertyValue('--styles'),
      phoneStyles: style.getPropertyValue('--phone-styles'),
      library: document.documentElement.dataset.library,
      program: document.body.dataset.program,
    };
  });

test('an installed player changes over to a new release as a whole, also for offline starts', async ({
  browser,
}, testInfo) => {
  test.slow();
  const next = await buildNextRelease(testInfo.outputPath('next'));
  let served = 'dist';
  // Lets the browser keep everything, as some servers do.
  const server = createServer(async (request: any, response: any) => {
    const path = new URL(request.url, 'http://localhost').pathname;
    // The folder is read on each request, so assigning served is enough to publish the next
    // release.
    const file = join(served, path.replace('/app/', '') || 'index.html');
    const body = path.startsWith('/app/') ? await readFile(file).catch(() => null) : null;
    // Scripts and styles may be reused for a day without asking, so files of the old release can
    // linger in the browser's cache while the page itself is checked each time.
    const keep = file.endsWith('.html') ? 'no-cache' : 'max-age=86400';
    response.writeHead(body ? 200 : 404, { 'Content-Type': types[extname(file)] ?? '', 'Cache-Control': keep });
    response.end(body);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening');
  const baseURL = `http://127.0.0.1:${server.address().port}`;
  const context = await browser.newContext({ baseURL });
  const page = await context.newPage();

  await openPlayer(page, { at: 'splash' });
  await page.evaluate(async () => {
    await navigator.serviceWorker.register('sw.js');
    await until(() => navigator.serviceWorker.controller);
  });
  await page.reload();
  // Library and program are undefined here, and toEqual passes over undefined properties.
  expect(await partsOf(page)).toEqual({ styles: '', phoneStyles: '' });
  const stores = () => page.evaluate(() => caches.keys());
  const [first] = await stores();

  served = next;
  await page.reload();
  const whole = { styles: 'next', phoneStyles: 'next', library: 'next', program: 'next' };
  expect(await partsOf(page)).toEqual(whole);
  // Exactly one store may remain, under another name than the first. Replacing it can take longer
  // than the reload, so this is polled.
  await expect.poll(stores).toEqual([expect.not.stringMatching(first)]);

  await context.setOffline(true);
  await page.reload();
  await expect(page.locator('#splash')).toHaveClass(/hide/);
  expect(await partsOf(page)).toEqual(whole);

  await context.close();
  server.close();
  await rm(testInfo.outputPath('next'), { recursive: true });
});
