// Hands the camera's pictures on, one at a time: the next one comes when the last one is done with.

interface CameraPumpOptions {
  width: number;
  height: number;
  onFrame: () => Promise<unknown>;
  // The camera was taken away while it ran, or a picture couldn't be handled.
  onFailure: (reason: unknown) => void;
}

export class CameraPump {
  private running = false;

  constructor(
    private video: HTMLVideoElement,
    private options: CameraPumpOptions,
  ) {}

  async start() {
    const { width, height, onFailure } = this.options;
    const stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'user', width, height } });
    this.video.srcObject = stream;
    stream.getVideoTracks()[0].addEventListener('ended', onFailure);
    await this.video.play();
    this.running = true;
    this.run().catch(onFailure);
  }

  stop() {
    this.running = false;
  }

  private async run() {
    let shown = -1;
    while (this.running) {
      if (this.video.currentTime !== shown) {
        shown = this.video.currentTime;
        await this.options.onFrame();
      }
      await new Promise(requestAnimationFrame);
    }
  }
}
