// Sound and pictures: made in the studio's threads when first asked for, kept in memory, served with byte ranges.
import { EventEmitter, once } from 'node:events';
import { availableParallelism } from 'node:os';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { arrange, sampleRate } from './arrangement';
import { originOf, recordings, type Recording } from './catalogue';
import type { Delivery, Order, Step } from './studio';

/**
 * One sample for each of two channels, 16 bits apiece, as waveHeader declares.
 */
const frameBytes = 4;
const headerBytes = 44;
const pieceBytes = 256 * 1024;
const keptSongBytes = 400 * 1024 * 1024;
const slowStart = 4000; // ms
const patience = 5000; // ms, after which a song that nobody reads ends
const previewSeconds = 30;

// ---- The studio: each of its threads takes a step of the job that is wanted most, a bar of a song or a picture ----

// How much a job is wanted. What nobody waits for any more stays where it is.
type Urgency = keyof typeof urgencies;
/**
 * The numbers rank the jobs in assignSteps. Zero must stay with `none`, since the filter there
 * drops a job whose number is falsy.
 */
const urgencies = { none: 0, ahead: 1, picture: 2, sound: 3 };

/**
 * `urgency` is a function so that it can be asked afresh at each assignment: readers and viewers
 * come and go without having to tell the job. `receive` may be called many times, until a delivery
 * is done, brings an error or the job is left.
 */
interface Job {
  number: number;
  order: Order;
  urgency: () => Urgency;
  receive: (delivery: Delivery) => void;
  thread?: Thread; // a song stays with the thread that began it
}
interface Thread {
  worker: Worker;
  job?: Job; // whose step is under way
}
const threads: Thread[] = [];
/**
 * Leaves two processors free, within bounds of 2 and 4: five processors give 3 threads, sixteen
 * give 4, and a single one still gives 2.
 */
const threadLimit = Math.max(2, Math.min(4, availableParallelism() - 2));
const jobs = new Set<Job>(); // the one whose last step is longest ago first
let lastJob = 0;

function startThread() {
  const worker = new Worker(new URL('./studio.mjs', import.meta.url));
  const thread: Thread = { worker };
  // An idle worker would otherwise keep the process from ending.
  worker.unref();
  worker.on('message', (delivery: Delivery) => {
    const job = thread.job!;
    // The thread is freed even when its job has been left meanwhile; otherwise it would count as
    // busy for good.
    thread.job = undefined;
    // Taking the job out and adding it again puts it at the end of the set, which lets equally
    // wanted jobs take turns. If it is no longer in the set it was left during the step, and the
    // delivery is dropped.
    if (jobs.delete(job)) {
      if (!delivery.done && !delivery.error) jobs.add(job);
      job.receive(delivery);
    }
    assignSteps();
  });
  worker.on('error', error => {
    // The dead thread goes first, so that assignSteps below can neither pick it nor count it
    // against the limit. Its songs can't move elsewhere, as the other threads never got their
    // orders, so each of them ends with the error.
    threads.splice(threads.indexOf(thread), 1);
    for (const job of [...jobs].filter(job => job.thread === thread)) {
      jobs.delete(job);
      job.receive({ error: String(error) });
    }
    assignSteps();
  });
  threads.push(thread);
  return thread;
}

// To be called whenever somebody begins to wait.
function assignSteps() {
  // Urgency is read once per round. The sort is stable, so among equals the set's order holds and
  // the job that has waited longest comes first. A job whose step is under way is left out, which
  // keeps it to one step at a time.
  const wanted = [...jobs]
    .map(job => ({ job, urgency: urgencies[job.urgency()] }))
    .filter(({ job, urgency }) => urgency && job.thread?.job !== job)
    .sort((one, other) => other.urgency - one.urgency);
  for (const { job } of wanted) {
    const idle = () => threads.find(thread => !thread.job) ?? (threads.length < threadLimit ? startThread() : null);
    // Only a job that hasn't begun may take any idle thread or start a new one. One that has begun
    // waits for its own, even while others are idle.
    const thread = job.thread ?? idle();
    // Goes on rather than stopping, since a less urgent job further down may belong to a thread
    // that is free.
    if (!thread || thread.job) continue;
    // The order travels with the first step only; after that the number is enough for the thread
    // to know the job.
    const step: Step = { job: job.number, order: job.thread ? undefined : job.order };
    thread.job = job;
    job.thread = thread;
    thread.worker.postMessage(step);
  }
}

/**
 * Only enters the job. Nothing is made until the next assignSteps, which the caller has to bring
 * about once somebody waits.
 */
function commission(order: Order, urgency: Job['urgency'], receive: Job['receive']): Job {
  const job = { number: ++lastJob, order, urgency, receive };
  jobs.add(job);
  return job;
}

/**
 * May be called at any time and more than once: a job that is finished, failed or already left is
 * no longer in the set, and no message goes out. One that never began has no thread to tell.
 */
function leaveJob(job: Job) {
  const left: Step = { job: job.number, left: true };
  if (jobs.delete(job)) job.thread?.worker.postMessage(left);
}

// ---- Songs ----

// One recording's sound, filled from the start while somebody reads it.
class Take {
  /**
   * Allocated at full length without being cleared, so bytes from `ready` onwards are meaningless
   * and must not be handed out.
   */
  readonly sound: Buffer;
  private readonly job: Job;
  /**
   * Each waiting reader is one listener, and there may be many, hence no limit on them.
   */
  private readonly progress = new EventEmitter().setMaxListeners(0);
  private ready = 0;
  private readers = 0;
  private leaving?: NodeJS.Timeout;
  private error = '';

  constructor(private readonly recording: Recording) {
    const plan = arrange(recording);
    this.sound = Buffer.allocUnsafe(plan.frames * frameBytes);
    // A reader that waits for bytes makes the job urgent; one still busy with earlier bytes lets
    // it run ahead. With no reader the job pauses but keeps its place.
    const urgency = () => (this.progress.listenerCount('more') ? 'sound' : this.readers ? 'ahead' : 'none');
    this.job = commission({ recording, plan }, urgency, ({ part, error = '' }) => {
      if (part) {
        // Parts carry no position. They fit because a job has one step at a time and they arrive
        // in order.
        this.sound.set(part, this.ready);
        this.ready += part.length;
      }
      if (error) {
        this.error = error;
        this.forget();
      }
      // Sent after an error too, so that waiting readers wake up and find it.
      this.progress.emit('more');
    });
  }

  // The bytes from `start` to `end`, piece by piece as they come.
  async *read(start: number, end: number, signal: AbortSignal) {
    this.readers++;
    clearTimeout(this.leaving);
    try {
      for (let place = start; place < end;) {
        // One part may not be enough: a reader that starts far into the song waits through all the
        // parts before that place.
        while (this.ready <= place && !this.error) {
          // The listener has to be there before assignSteps runs, or the job would be ranked as
          // merely running ahead. An abort rejects the wait, and `finally` then signs the reader
          // off.
          const more = once(this.progress, 'more', { signal });
          assignSteps();
          await more;
        }
        if (this.error) throw new Error(this.error);
        // A view of the shared buffer, not a copy. With 300,000 bytes ready, a reader from 0 gets
        // 262,144 and then 37,856 before it has to wait.
        const piece = this.sound.subarray(place, Math.min(end, this.ready, place + pieceBytes));
        yield piece;
        place += piece.length;
      }
    } finally {
      // A player reads in several requests, one after the other.
      if (!--this.readers && this.ready < this.sound.length) {
        // Only an unfinished song is given up this way; a finished one stays until takeOf needs
        // the room. The next read cancels the timer.
        this.leaving = setTimeout(() => this.forget(), patience).unref();
      }
    }
  }

  private forget() {
    leaveJob(this.job);
    // By now a newer take may stand under the same number, if this one was pushed out while still
    // being read; that one must stay.
    if (takes.get(this.recording.index) === this) takes.delete(this.recording.index);
  }
}

const takes = new Map<number, Take>(); // the longest unused first

function takeOf(recording: Recording): Take {
  const take = takes.get(recording.index) ?? new Take(recording);
  // Removing and setting again moves the take to the end, which keeps the map ordered by last use.
  takes.delete(recording.index);
  takes.set(recording.index, take);
  let bytes = 0;
  // Counts from the latest used backwards, at full size even for songs still being filled. With
  // three songs of 150 MB the third brings the sum to 450 and is dropped. Readers of a dropped
  // take keep their own hold on it and can finish.
  for (const [index, { sound }] of [...takes].reverse()) {
    bytes += sound.length;
    if (bytes > keptSongBytes && index !== recording.index) takes.delete(index);
  }
  return take;
}

/**
 * `bytes` is the sound alone. The size in the second field leaves out the first 8 bytes of the
 * file, so it is 44 - 8 = 36 more than that.
 */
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

/**
 * Has to agree with the length of a take's buffer, since Content-Length and the places of later
 * songs are reckoned from it before any sound exists.
 */
const soundBytes = (recording: Recording) => arrange(recording).frames * frameBytes;

// The file's bytes from `start` to `end`: a header, then the recordings one after the other.
async function* readFile(tracks: Recording[], header: Buffer, start: number, end: number, signal: AbortSignal) {
  if (start < headerBytes) yield header.subarray(start, Math.min(end, headerBytes));
  let from = headerBytes;
  for (const track of tracks) {
    const until = from + soundBytes(track);
    // Places count in the whole file, ends excluded. If the first song has 1000 bytes it fills 44
    // to 1044, and a request for 1000 to 1100 reads its bytes 956 to 1000, then 0 to 56 of the
    // next. Songs outside the range are never begun.
    if (start < until && end > from) {
      yield* takeOf(track).read(Math.max(start, from) - from, Math.min(end, until) - from, signal);
    }
    from = until;
  }
}

// Passes the file on up to `limit` and then hangs up.
async function* breakOff(request: FastifyRequest, source: AsyncIterable<Buffer>, start: number, limit: number) {
  let place = start;
  for await (const piece of source) {
    // The piece that would cross the limit is not sent at all. As Content-Length has promised
    // more, the player sees a broken transfer and not an early end.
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
/**
 * Several recordings make one file, their numbers joined by dashes, as in 3-7.wav. An empty or
 * missing flaw adds nothing to the query. tracksOf reads the same form back.
 */
export function streamUrl(request: FastifyRequest, tracks: Recording[], flaw?: Flaw | '', level?: string) {
  const query = new URLSearchParams({ ...(flaw && { flaw }), ...(level && { level }) }).toString();
  return `${originOf(request)}/media/songs/${tracks.map(track => track.index).join('-')}.wav${query && `?${query}`}`;
}

export function tracksOf(address: string): { tracks: Recording[]; flaw: string } | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  const name = url?.pathname.match(/^\/media\/songs\/([\d-]{1,400})\.wav$/)?.[1];
  // An empty number, as between two dashes, would turn into 0 and pass for the first recording; -1
  // finds none, so the whole address is refused.
  const tracks = (name ?? '').split('-').map(index => recordings[Number(index || -1)]);
  return url && tracks.every(Boolean) ? { tracks, flaw: url.searchParams.get('flaw') ?? '' } : null;
}

// `bytes=0-99`, `bytes=100-` and `bytes=-100`; null for anything else, which gets the whole file.
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first, last] = header?.match(/^bytes=(\d*)-(\d*)$/) ?? [];
  if (!first && !last) return null;
  // The last bytes of the file: asking for more than there are gives all of it.
  if (!first) return { start: Math.max(0, size - Number(last)), end: size };
  // The header names the last byte itself, while `end` lies one past it: `bytes=0-99` gives 0 and
  // 100. A start beyond the file is passed on, and sendSound answers it with 416.
  return { start: Number(first), end: last ? Math.min(size, Number(last) + 1) : size };
}

async function sendSound(request: FastifyRequest, reply: FastifyReply, address: string) {
  const found = tracksOf(address);
  if (!found || found.flaw === 'dead') return reply.code(404).send({ ok: false, error: 'NO_SUCH_STREAM' });
  const { tracks, flaw } = found;
  const whole = tracks.reduce((sum, track) => sum + soundBytes(track), 0);
  // The header made further down gets this shortened length too, so a preview is a complete file
  // of at most 30 seconds.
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
  // Only the beginning is late; requests for later parts are answered at once.
  if (flaw === 'slow' && start === 0) await wait(slowStart);
  const hangUp = new AbortController();
  // Without this, a reader waiting for bytes would outlive its player and keep the song urgent.
  reply.raw.once('close', () => hangUp.abort());
  const file = readFile(tracks, waveHeader(bytes), start, end, hangUp.signal);
  return reply.send(
    Readable.from(flaw === 'stops' ? breakOff(request, file, start, size / 2) : file, { objectMode: false }),
  );
}

// ---- Covers ----

interface Picture {
  image: Promise<Buffer>;
  viewers: number; // who wait for it
}
const covers = new Map<string, Picture>();
const coverScenes = 'sea|garden|city|ribbons|ridges|aurora|orbit|lotus|dunes|fireworks|portrait';
const coverSize = 720;

/**
 * Calls for the same name share one picture, made or under way, and `order` is used only for the
 * first. The viewer must be counted before assignSteps, which would otherwise see a picture nobody
 * wants. If all viewers leave, the job rests until the next one comes.
 */
function picture(name: string, viewer: FastifyReply, order: () => Order | Promise<Order>): Promise<Buffer> {
  const known = covers.get(name) ?? orderPicture(name, order);
  known.viewers++;
  viewer.raw.once('close', () => known.viewers--);
  assignSteps();
  return known.image;
}

function orderPicture(name: string, order: () => Order | Promise<Order>): Picture {
  const made = Promise.resolve(order()).then(
    ready =>
      new Promise<Buffer>((resolve, reject) => {
        // `ordered` is assigned further down, which works because this callback runs only after
        // orderPicture has returned.
        const urgency = () => (ordered.viewers ? 'picture' : 'none');
        commission(ready, urgency, ({ part, error }) => {
          if (part) resolve(Buffer.from(part));
          if (error) reject(new Error(error));
        });
        // The call in `picture` came before this job was entered, so it needs one of its own.
        assignSteps();
      }),
  );
  const ordered: Picture = { image: made, viewers: 0 };
  covers.set(name, ordered);
  // A failed picture is forgotten so that the next request orders it anew; those already waiting
  // still get the error.
  made.catch(() => covers.delete(name));
  return ordered;
}

// `param=80y80` asks for a small one.
async function sendCover(reply: FastifyReply, address: string) {
  const url = URL.canParse(address) ? new URL(address) : null;
  const [, scene, number] = url?.pathname.match(new RegExp(`^/media/covers/(${coverScenes})-(\\d{1,3})\\.jpg$`)) ?? [];
  if (!url || !scene) return reply.code(404).send({ ok: false, error: 'NO_SUCH_COVER' });
  // As a number, 007 and 7 share one picture.
  const seed = Number(number);
  const asked = Number(url.searchParams.get('param')?.match(/^(\d{2,4})y\1$/)?.[1] ?? coverSize);
  // The smallest step that is large enough: 80 gives 160, 200 gives 320, and 500 gives the full
  // 720. Few widths mean few pictures to make and keep.
  const width = [160, 320].find(step => step >= asked) ?? coverSize;
  const whole = picture(`${scene}-${seed}`, reply, () => ({ scene, seed }));
  // Made from the full picture, so it is ordered only once that is ready. The same reply counts as
  // a viewer of both, which keeps the first one wanted meanwhile.
  const small = () => picture(`${scene}-${seed} ${width}`, reply, async () => ({ picture: await whole, width }));
  const image = await (width < coverSize ? small() : whole);
  return reply.type('image/jpeg').header('Cache-Control', 'public, max-age=3600').send(image);
}

export function mediaRoutes(server: FastifyInstance) {
  startThread(); // so that the first song needn't wait for it
  const asked = (request: FastifyRequest) => String((request.query as { url?: unknown }).url ?? '');
  // Puts the request's own address into the form that the `url` parameter has, so both kinds of
  // route share one parser.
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
