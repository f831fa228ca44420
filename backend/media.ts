// Sound and pictures: made in the studio's threads when first asked for, kept in memory, served with byte ranges.
import { availableParallelism } from 'node:os';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { arrange, sampleRate } from './arrangement';
import { originOf, recordings, type Recording } from './catalogue';
import type { Delivery, Order } from './studio';

const frameBytes = 4;
const headerBytes = 44;
const pieceBytes = 256 * 1024;
const keptSongBytes = 400 * 1024 * 1024;
const slowStart = 4000; // ms
const previewSeconds = 30;

// ---- The studio ----

interface Job {
  receive: (delivery: Delivery) => void;
}
const threads: { worker: Worker; jobs: Map<number, Job> }[] = [];
let lastJob = 0;

function startThread() {
  const worker = new Worker(new URL('./studio.mjs', import.meta.url));
  const thread = { worker, jobs: new Map<number, Job>() };
  worker.unref();
  const receive = (delivery: Delivery) => {
    const job = thread.jobs.get(delivery.job);
    if (delivery.done || delivery.error) thread.jobs.delete(delivery.job);
    job?.receive(delivery);
  };
  worker.on('message', receive);
  worker.on('error', error => {
    threads.splice(threads.indexOf(thread), 1);
    for (const job of thread.jobs.keys()) receive({ job, error: String(error) });
  });
  threads.push(thread);
  return thread;
}

// Gives the order to the thread with the least to do.
function commission(order: Order, receive: Job['receive']) {
  const job = ++lastJob;
  const idle = threads.find(({ jobs }) => !jobs.size);
  const limit = Math.max(2, Math.min(4, availableParallelism() - 2));
  const thread =
    idle ??
    (threads.length < limit
      ? startThread()
      : threads.reduce((least, other) => (other.jobs.size < least.jobs.size ? other : least)));
  thread.jobs.set(job, { receive });
  thread.worker.postMessage({ job, order });
}

// ---- Songs ----

// One recording's sound, filled from the start while it's being played in the studio.
class Take {
  readonly sound: Buffer;
  private ready = 0;
  private error = '';
  private waiting: (() => void)[] = [];

  constructor(recording: Recording) {
    const plan = arrange(recording);
    this.sound = Buffer.allocUnsafe(plan.frames * frameBytes);
    commission({ recording, plan }, ({ part, error = '' }) => {
      if (part) {
        this.sound.set(part, this.ready);
        this.ready += part.length;
      }
      if (error) {
        this.error = error;
        takes.delete(recording.index);
      }
      const resume = this.waiting;
      this.waiting = [];
      resume.forEach(go => go());
    });
  }

  // The bytes from `start`, as many as are there, up to `end`.
  async read(start: number, end: number): Promise<Buffer> {
    while (this.ready <= start && !this.error) await new Promise<void>(go => this.waiting.push(go));
    if (this.error) throw new Error(this.error);
    return this.sound.subarray(start, Math.min(end, this.ready, start + pieceBytes));
  }
}

const takes = new Map<number, Take>(); // the longest unused first

function takeOf(recording: Recording): Take {
  const take = takes.get(recording.index) ?? new Take(recording);
  takes.delete(recording.index);
  takes.set(recording.index, take);
  let bytes = 0;
  for (const [index, { sound }] of [...takes].reverse()) {
    bytes += sound.length;
    if (bytes > keptSongBytes && index !== recording.index) takes.delete(index);
  }
  return take;
}

function waveHeader(bytes: number): Buffer {
  const header = Buffer.alloc(headerBytes);
  header.write('RIFF');
  header.writeUInt32LE(bytes + 36, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(2, 22);
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * frameBytes, 28);
  header.writeUInt16LE(frameBytes, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(bytes, 40);
  return header;
}

const soundBytes = (recording: Recording) => arrange(recording).frames * frameBytes;

// The file's bytes from `start` to `end`: a header, then the recordings one after the other.
async function* readFile(tracks: Recording[], header: Buffer, start: number, end: number) {
  if (start < headerBytes) yield header.subarray(start, Math.min(end, headerBytes));
  let from = headerBytes;
  for (const track of tracks) {
    const until = from + soundBytes(track);
    for (let place = Math.max(start, from); place < Math.min(end, until);) {
      const piece = await takeOf(track).read(place - from, Math.min(end, until) - from);
      yield piece;
      place += piece.length;
    }
    from = until;
  }
}

// Passes the file on up to `limit` and then hangs up.
async function* breakOff(request: FastifyRequest, source: AsyncIterable<Buffer>, start: number, limit: number) {
  let place = start;
  for await (const piece of source) {
    if (place + piece.length > limit) {
      request.raw.destroy();
      return;
    }
    yield piece;
    place += piece.length;
  }
}

// What a stream address asks for: the recordings' numbers, and what is wrong with the stream.
export type Flaw = 'slow' | 'stops' | 'dead' | 'preview';
export function streamUrl(request: FastifyRequest, tracks: Recording[], flaw?: Flaw | '', level?: string) {
  const query = new URLSearchParams({ ...(flaw && { flaw }), ...(level && { level }) }).toString();
  return `${originOf(request)}/media/songs/${tracks.map(track => track.index).join('-')}.wav${query && `?${query}`}`;
}

export function tracksOf(address: string): { tracks: Recording[]; flaw: string } | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  const name = url?.pathname.match(/^\/media\/songs\/([\d-]{1,400})\.wav$/)?.[1];
  const tracks = (name ?? '').split('-').map(index => recordings[Number(index || -1)]);
  return url && tracks.every(Boolean) ? { tracks, flaw: url.searchParams.get('flaw') ?? '' } : null;
}

// `bytes=0-99`, `bytes=100-` and `bytes=-100`; null for anything else, which gets the whole file.
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first, last] = header?.match(/^bytes=(\d*)-(\d*)$/) ?? [];
  if (!first && !last) return null;
  if (!first) return { start: Math.max(0, size - Number(last)), end: size };
  return { start: Number(first), end: last ? Math.min(size, Number(last) + 1) : size };
}

async function sendSound(request: FastifyRequest, reply: FastifyReply, address: string) {
  const found = tracksOf(address);
  if (!found || found.flaw === 'dead') return reply.code(404).send({ ok: false, error: 'NO_SUCH_STREAM' });
  const { tracks, flaw } = found;
  const whole = tracks.reduce((sum, track) => sum + soundBytes(track), 0);
  const bytes = flaw === 'preview' ? Math.min(whole, previewSeconds * sampleRate * frameBytes) : whole;
  const size = bytes + headerBytes;
  const range = rangeOf(request.headers.range, size);
  const { start, end } = range ?? { start: 0, end: size };
  reply.header('Accept-Ranges', 'bytes').header('Cache-Control', 'no-store');
  if (start >= end) {
    return reply.code(416).header('Content-Range', `bytes */${size}`).send({ ok: false, error: 'BAD_RANGE' });
  }
  if (range) reply.code(206).header('Content-Range', `bytes ${start}-${end - 1}/${size}`);
  reply.type('audio/wav').header('Content-Length', end - start);
  if (flaw === 'slow' && start === 0) await wait(slowStart);
  const file = readFile(tracks, waveHeader(bytes), start, end);
  return reply.send(
    Readable.from(flaw === 'stops' ? breakOff(request, file, start, size / 2) : file, { objectMode: false }),
  );
}

// ---- Covers ----

const covers = new Map<string, Promise<Buffer>>();
const coverScenes = 'sea|garden|city|ribbons|ridges|aurora|orbit|lotus|dunes|fireworks|portrait';
const coverSize = 720;

function picture(name: string, order: () => Order | Promise<Order>): Promise<Buffer> {
  const known = covers.get(name);
  if (known) return known;
  const made = Promise.resolve(order()).then(
    ready =>
      new Promise<Buffer>((resolve, reject) =>
        commission(ready, ({ part, error }) => {
          if (part) resolve(Buffer.from(part));
          if (error) reject(new Error(error));
        }),
      ),
  );
  covers.set(name, made);
  made.catch(() => covers.delete(name));
  return made;
}

// `param=80y80` asks for a small one.
async function sendCover(reply: FastifyReply, address: string) {
  const url = URL.canParse(address) ? new URL(address) : null;
  const [, scene, number] = url?.pathname.match(new RegExp(`^/media/covers/(${coverScenes})-(\\d{1,3})\\.jpg$`)) ?? [];
  if (!url || !scene) return reply.code(404).send({ ok: false, error: 'NO_SUCH_COVER' });
  const seed = Number(number);
  const asked = Number(url.searchParams.get('param')?.match(/^(\d{2,4})y\1$/)?.[1] ?? coverSize);
  const width = [160, 320].find(step => step >= asked) ?? coverSize;
  const whole = () => picture(`${scene}-${seed}`, () => ({ scene, seed }));
  const small = () => picture(`${scene}-${seed} ${width}`, async () => ({ picture: await whole(), width }));
  const image = await (width < coverSize ? small() : whole());
  return reply.type('image/jpeg').header('Cache-Control', 'public, max-age=3600').send(image);
}

export function mediaRoutes(server: FastifyInstance) {
  startThread(); // so that the first song needn't wait for it
  const asked = (request: FastifyRequest) => String((request.query as { url?: unknown }).url ?? '');
  const own = (request: FastifyRequest) => originOf(request) + request.url;
  server.get('/api/audio', { exposeHeadRoute: false }, (request, reply) => sendSound(request, reply, asked(request)));
  server.get('/api/cover', (request, reply) => sendCover(reply, asked(request)));
  // The addresses themselves: lists load their small pictures straight from there, pages of any origin their sound.
  server.addHook('onRequest', async (request, reply) => {
    if (request.url.startsWith('/media/')) reply.header('Access-Control-Allow-Origin', '*');
  });
  server.get('/media/songs/*', { exposeHeadRoute: false }, (request, reply) => sendSound(request, reply, own(request)));
  server.get('/media/covers/*', (request, reply) => sendCover(reply, own(request)));
}
