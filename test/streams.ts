import type { Page } from '@playwright/test';
import { openPlayer } from './player';

// Twenty seconds of a quiet tone, as a wav file.
export const tone = (() => {
  const rate = 8000;
  const length = 20 * rate;
  const file = new DataView(new ArrayBuffer(44 + length));
  const text = (at: number, word: string) => [...word].forEach((c, i) => file.setUint8(at + i, c.charCodeAt(0)));
  text(0, 'RIFF');
  file.setUint32(4, 36 + length, true);
  text(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  file.setUint32(20, 0x10001, true); // uncompressed, one channel
  file.setUint32(24, rate, true);
  file.setUint32(28, rate, true);
  file.setUint32(32, 0x80001, true); // eight bits a sample
  text(36, 'data');
  file.setUint32(40, length, true);
  for (let i = 0; i < length; i++) file.setUint8(44 + i, 128 + 40 * Math.sin((i / rate) * 2 * Math.PI * 330));
  return Buffer.from(file.buffer);
})();

export const song = (id: string, more = {}): Song => ({ id, name: `Song ${id}`, artist: 'Ada', ...more });

// Opens the player with a queue. A song whose id begins with "none" has no stream, one with "dead" a stream that fails.
export async function openQueue(page: Page, queue: Song[], storage: Record<string, string> = {}) {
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
    const [, from, to] = /bytes=(\d+)-(\d*)/.exec(route.request().headers().range ?? '') ?? [];
    const end = to ? Number(to) : tone.length - 1;
    return route.fulfill({
      status: from ? 206 : 200,
      contentType: 'audio/wav',
      headers: { 'accept-ranges': 'bytes', 'content-range': `bytes ${from ?? 0}-${end}/${tone.length}` },
      body: tone.subarray(Number(from ?? 0), end + 1),
    });
  });
  await openPlayer(page, { storage });
  await page.evaluate(queue => void (playQueue = JSON.parse(queue)), JSON.stringify(queue));
}
