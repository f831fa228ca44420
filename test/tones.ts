import type { Page, Route } from '@playwright/test';

// A wav file with a tone and then silence, as a song that fades into nothing has.
export function toneFile(seconds: number, { silentSeconds = 0, pitch = 330 } = {}) {
  const rate = 8000;
  const length = (seconds + silentSeconds) * rate;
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
  for (let i = 0; i < length; i++) {
    const level = i < seconds * rate ? 60 * Math.sin((i / rate) * 2 * Math.PI * pitch) : 0;
    file.setUint8(44 + i, 128 + level);
  }
  return Buffer.from(file.buffer);
}

// Answers as a server of media does: with the part that was asked for.
export function fulfillSound(route: Route, file: Uint8Array) {
  const [, from, to] = /bytes=(\d+)-(\d*)/.exec(route.request().headers().range ?? '') ?? [];
  const end = to ? Number(to) : file.length - 1;
  return route.fulfill({
    status: from ? 206 : 200,
    contentType: 'audio/wav',
    headers: { 'accept-ranges': 'bytes', 'content-range': `bytes ${from ?? 0}-${end}/${file.length}` },
    body: file.subarray(Number(from ?? 0), end + 1),
  });
}

// Answers for the backend: a song's stream is the file of its id. Gives the ids whose stream was asked for.
export async function serveTones(page: Page, files: Record<string, Uint8Array>): Promise<string[]> {
  const asked: string[] = [];
  const json = (body: unknown) => ({ contentType: 'application/json', body: JSON.stringify(body) });
  await page.route('**/api/**', route => route.fulfill(json({})));
  await page.route('**/song/url?*', route => {
    const id = new URL(route.request().url()).searchParams.get('id')!;
    asked.push(id);
    return route.fulfill(json(files[id] ? { url: `http://sound.test/${id}` } : {}));
  });
  await page.route('**/api/audio?*', route =>
    fulfillSound(route, files[route.request().url().split('sound.test%2F')[1]]),
  );
  return asked;
}
