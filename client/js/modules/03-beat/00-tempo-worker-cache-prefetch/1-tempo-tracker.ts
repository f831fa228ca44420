// Asks the tempo tracker for the beats of a decoded track. The tracker is a script of its own and runs on a worker
// thread that lives for one analysis; this thread only mixes the channels down.

interface TempoTrackerReply {
  ok: boolean;
  /** Beats a minute, 0 when unknown. */
  tempo?: number;
  /** Seconds. */
  beats?: number[];
  /** Those of a fast song that come between `beats`. */
  between?: number[];
  error?: string;
}

const TEMPO_TRACKER_TIMEOUT_MS = 16000;

/** The worker's code, kept for as long as the page. */
var tempoTrackerWorkerUrl = '';

function tempoTrackerScriptUrl(): string {
  return new URL('vendor/tempo-tracker.js?v=%RELEASE%', document.baseURI).href;
}

function getTempoTrackerWorkerUrl(): string {
  // A worker made of text has no folder, so the usual address of the tracker is written into it.
  const code = `(${tempoTrackerWorker})(${JSON.stringify(tempoTrackerScriptUrl())})`;
  tempoTrackerWorkerUrl ||= URL.createObjectURL(new Blob([code], { type: 'text/javascript' }));
  return tempoTrackerWorkerUrl;
}

/** The worker's whole program: it runs as a text of its own, so nothing else of this page exists there. */
function tempoTrackerWorker(usualScript: string): void {
  const worker = self as unknown as {
    importScripts(url: string): void;
    postMessage(reply: TempoTrackerReply): void;
    trackTempo?: typeof trackTempo;
  };
  self.onmessage = ({ data }) => {
    try {
      const { mono, sampleRate, scriptUrl } = data ?? {};
      worker.importScripts(scriptUrl || usualScript);
      if (!worker.trackTempo) throw new Error('The tempo tracker is missing');
      worker.postMessage({ ok: true, ...worker.trackTempo(new Float32Array(mono), sampleRate) });
    } catch (error) {
      worker.postMessage({ ok: false, error: String((error as Error)?.message || error) });
    }
  };
}

/** Null without a result: the analysis then goes by the drums that it finds itself. */
async function analyzeTempoTrackerInWorker(buffer: AudioBuffer, token: number): Promise<TempoTrackerReply | null> {
  if (typeof Worker !== 'function' || typeof URL.createObjectURL !== 'function') return null;
  try {
    showBeatChip('后台锁定电影主拍…');
    await yieldToIdle(document.hidden ? 20 : 180);
    const mono = token === beatMapToken ? await mixToMono(buffer, () => token !== beatMapToken) : null;
    return mono && (await askTempoTracker(mono, buffer.sampleRate));
  } catch (error) {
    console.warn('[TempoTracker]', error);
    return null;
  }
}

/** Null when superseded. */
async function mixToMono(buffer: AudioBuffer, superseded: () => boolean): Promise<Float32Array | null> {
  const { length, numberOfChannels, sampleRate } = buffer;
  const channels = Array.from({ length: numberOfChannels }, (_, i) => buffer.getChannelData(i));
  const share = 1 / Math.max(1, numberOfChannels);
  const mono = new Float32Array(length);
  const mix = (from: number, to: number) => {
    for (const channel of channels) addScaled(mono, channel, share, from, to);
  };
  return (await workInSlices(length, sampleRate, () => !superseded(), mix)) ? mono : null;
}

/** Apart from the waits around it: a loop that an await has broken off starts again in slow code. */
function addScaled(sum: Float32Array, samples: Float32Array, share: number, start: number, end: number): void {
  for (let i = start; i < end; i++) sum[i] += samples[i] * share;
}

/** Gives the samples away to the worker, and ends it after its answer or when it takes too long. */
function askTempoTracker(mono: Float32Array, sampleRate: number): Promise<TempoTrackerReply | null> {
  return new Promise(resolve => {
    const worker = new Worker(getTempoTrackerWorkerUrl());
    const settle = (reply: TempoTrackerReply | null, problem?: unknown) => {
      clearTimeout(timer);
      worker.terminate();
      if (problem) console.warn('[TempoTracker]', problem);
      resolve(reply);
    };
    const timer = setTimeout(() => settle(null), TEMPO_TRACKER_TIMEOUT_MS);
    worker.onmessage = ({ data }) => (data?.ok ? settle(data) : settle(null, data?.error || 'no answer'));
    worker.onerror = event => settle(null, event.message || 'the worker failed');
    worker.postMessage({ mono: mono.buffer, sampleRate, scriptUrl: tempoTrackerScriptUrl() }, [mono.buffer]);
  });
}
