// One picture at a time, beside the canvas. What is drawn on a canvas goes to the screen with the page's next frame, and
// where the graphics card is slow, or the processor does its work, the player around the wallpaper would have to wait for
// it: for this picture, and for all that were asked for before.
import type { WebGLRenderer, WebGLRenderTarget } from 'three';

const LOOK_MS = 4;
/** After a picture that takes longer, the graphics card is left to others for as long. */
export const QUICK_MS = 25;

export class Pictures {
  /** Milliseconds that the last one took. */
  took = 0;
  private state: 'none' | 'drawing' | 'finished' = 'none';
  private timer = 0;
  private gl: WebGL2RenderingContext;

  constructor(
    private renderer: WebGLRenderer,
    /** Pictures are of its size and kind. It may be changed right after a turn that was taken. */
    readonly target: WebGLRenderTarget,
    private draw: () => void,
  ) {
    this.gl = renderer.getContext() as WebGL2RenderingContext;
  }

  /** For each frame: shows the finished picture and has the next one drawn. False while that isn't due. */
  takeTurn(): boolean {
    if (this.timer || this.state === 'drawing') return false;
    if (this.state === 'finished') this.show();
    // After the browser has taken what is shown: it would wait for the new picture as well.
    this.timer = setTimeout(() => this.begin(), this.took > QUICK_MS ? this.took : 0);
    return true;
  }

  /** Begins none before the next turn. */
  pause() {
    if (this.state === 'drawing') return;
    clearTimeout(this.timer);
    this.timer = 0;
  }

  private begin() {
    const { gl, renderer } = this;
    const begunAt = performance.now();
    this.timer = 0;
    this.state = 'drawing';
    renderer.setRenderTarget(this.target);
    this.draw();
    renderer.setRenderTarget(null);
    const end = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    gl.flush();
    const look = () => {
      if (end && !gl.isContextLost() && gl.getSyncParameter(end, gl.SYNC_STATUS) !== gl.SIGNALED) {
        setTimeout(look, LOOK_MS);
        return;
      }
      gl.deleteSync(end);
      this.took = performance.now() - begunAt;
      this.state = 'finished';
    };
    setTimeout(look);
  }

  private show() {
    const { gl, renderer, target } = this;
    const { width, height } = target;
    if (gl.canvas.width !== width || gl.canvas.height !== height) renderer.setDrawingBufferSize(width, height, 1);
    const { __webglFramebuffer } = renderer.properties.get(target) as { __webglFramebuffer: WebGLFramebuffer };
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, __webglFramebuffer);
    gl.blitFramebuffer(0, 0, width, height, 0, 0, width, height, gl.COLOR_BUFFER_BIT, gl.NEAREST);
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, null);
  }
}
