import type { Page, Route } from '@playwright/test';

// The first 44 bytes of a wav file with one channel.
export function waveHead(samples: number, rate: number, sampleBytes: number) {
  const head = Buffer.from('RIFF    WAVEfmt                     data    ');
  head.writeUInt32LE(36 + samples * sampleBytes, 4);
  head.writeUInt32LE(16, 16);
  head.writeUInt32LE(0x10001, 20); // uncompressed, one channel
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate * sampleBytes, 28);
  head.writeUInt16LE(sampleBytes, 32);
  head.writeUInt16LE(8 * sampleBytes, 34);
  head.writeUInt32LE(samples * sampleBytes, 40);
  return head;
}

// A wav file with a tone and then silence, as a song that fades into nothing has.
export function toneFile(seconds: number, { silentSeconds = 0, pitch = 330 } = {}) {
  const rate = 8000;
  const samples = Buffer.alloc((seconds + silentSeconds) * rate, 128);
  for (let i = 0; i < seconds * rate; i++) samples[i] += 60 * Math.sin((i / rate) * 2 * Math.PI * pitch);
  return Buffer.concat([waveHead(samples.length, rate, 1), samples]);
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
