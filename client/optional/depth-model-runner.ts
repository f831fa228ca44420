// Estimates the depth of pictures in a worker: a picture takes seconds, and the page must go on drawing.
import { env, pipeline, type DepthEstimationPipeline, type RawImage } from '@huggingface/transformers';

// `runtime` is the address of the WebAssembly file.
export type DepthRequest = { load: string; runtime: string } | { image: string };

const wasm = env.backends.onnx.wasm!;
env.allowLocalModels = false;
env.allowRemoteModels = true;
wasm.numThreads = 1;

let estimate: DepthEstimationPipeline;

async function answer(request: DepthRequest): Promise<ImageBitmap | null> {
  if ('load' in request) {
    wasm.wasmPaths = { wasm: request.runtime };
    estimate = await pipeline('depth-estimation', request.load);
    return null;
  }
  const { depth } = (await estimate(request.image)) as { depth: RawImage };
  return depth.toCanvas().transferToImageBitmap();
}

// Each request brings the port for its answer.
self.addEventListener('message', async ({ data, ports: [port] }: MessageEvent<DepthRequest>) => {
  try {
    port.postMessage({ result: await answer(data) });
  } catch (error) {
    port.postMessage({ error: String(error) });
  }
});
