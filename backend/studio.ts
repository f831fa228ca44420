// A thread that plays songs and draws covers for the backend, which goes on answering meanwhile. It does one step when
// it's told to, a bar or a picture, so that whatever is wanted most never waits for long.
import { parentPort } from 'node:worker_threads';
import type { Arrangement } from './arrangement';
import type { Recording } from './catalogue';
import { drawCover, shrinkCover } from './covers';
import { Player } from './synth';

export type Order =
  | { recording: Recording; plan: Arrangement }
  | { scene: string; seed: number }
  | { picture: Uint8Array; width: number };

// The order comes with a job's first step. A job that is left ends without a delivery.
export interface Step {
  job: number;
  order?: Order;
  left?: boolean;
}

export interface Delivery {
  part?: Uint8Array<ArrayBuffer>;
  done?: boolean;
  error?: string;
}

const port = parentPort!;
const performances = new Map<number, Iterator<Int16Array>>();

async function carryOut({ job, order }: Step): Promise<Delivery> {
  if (order && 'scene' in order) return { part: Uint8Array.from(drawCover(order.scene, order.seed)), done: true };
  if (order && 'picture' in order) {
    return { part: Uint8Array.from(await shrinkCover(order.picture, order.width)), done: true };
  }
  if (order) performances.set(job, new Player(order.recording, order.plan).play());
  const { value: bar, done } = performances.get(job)!.next();
  if (!done) return { part: new Uint8Array(bar.buffer as ArrayBuffer, bar.byteOffset, bar.byteLength) };
  performances.delete(job);
  return { done };
}

port.on('message', async (step: Step) => {
  if (step.left) performances.delete(step.job);
  else port.postMessage(await carryOut(step).catch(error => ({ error: String(error) })));
});
