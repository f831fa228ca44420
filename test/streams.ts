import type { Page } from '@playwright/test';
import { openPlayer, type PlayerOptions } from './player';
import { fulfillSound, toneFile } from './tones';

export const tone = toneFile(20);

export const song = (id: string, more = {}): Song => ({ id, name: `Song ${id}`, artist: 'Ada', ...more });

// A song whose id begins with "none" has no stream, one with "dead" a stream that fails.
export async function serveStreams(page: Page) {
  const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });
  await page.route('**/api/**', route => route.fulfill(json({})));
  await page.route('**/song/url?*', route => {
    const query = new URL(route.request().url()).searchParams;
    const id = query.get('mid') ?? query.get('id') ?? '';
    const level = query.get('quality');
    return route.fulfill(json(id.startsWith('none') ? {} : { url: `http://sound.test/${id}`, level }));
  });
  await page.route('**/api/audio?*', route => {
    if (route.request().url().includes('dead')) return route.fulfill({ status: 404 });
    return fulfillSound(route, tone);
  });
}

// Opens the player with a queue.
export async function openQueue(
  page: Page,
  queue: Song[],
  storage: Record<string, string> = {},
  options: PlayerOptions = {},
) {
  await serveStreams(page);
  await openPlayer(page, { ...options, storage });
  await page.evaluate(queue => {
    playQueue = JSON.parse(queue);
    Object.assign(window, { removeNoticeCard() {} }); // a slow test reads them later
  }, JSON.stringify(queue));
}
