// A thread that plays songs and draws covers for the backend, which goes on answering meanwhile.
import { parentPort } from 'node:worker_threads';
import type { Arrangement } from './arrangement';
import type { Recording } from './catalogue';
import { drawCover, shrinkCover } from './covers';
import { Player } from './synth';

export type Order =
  | { recording: Recording; plan: Arrangement }
  | { scene: string; seed: number }
  | { picture: Uint8Array; width: number };
export interface Delivery {
  job: number;
  part?: Uint8Array<ArrayBuffer>;
  done?: boolean;
  error?: string;
}

const port = parentPort!;
port.on('message', async ({ job, order }: { job: number; order: Order }) => {
  const send = (delivery: Omit<Delivery, 'job'>) => port.postMessage({ job, ...delivery });
  try {
    if ('scene' in order) send({ part: Uint8Array.from(drawCover(order.scene, order.seed)) });
    else if ('picture' in order) send({ part: Uint8Array.from(await shrinkCover(order.picture, order.width)) });
    else {
      for (const bar of new Player(order.recording, order.plan).play()) {
        send({ part: new Uint8Array(bar.buffer as ArrayBuffer, bar.byteOffset, bar.byteLength) });
      }
    }
    send({ done: true });
  } catch (error) {
    send({ error: String(error) });
  }
});
