import type { Page } from '@playwright/test';

interface PlayerOptions {
  // What the key-value storage holds before the first start, besides that the tour has been seen; a reload keeps what
  // the player has made of it.
  storage?: Record<string, string>;
  query?: string;
  // Draws the scene: without a GPU that takes most of a test's time, so only tests that look at it have it drawn.
  draws?: boolean;
}

// Leaves the screen empty; what a test has drawn into a target of its own is there.
function drawNoScreen() {
  for (const { prototype } of [WebGL2RenderingContext, WebGLRenderingContext]) {
    for (const name of ['drawArrays', 'drawElements', 'clear'] as const) {
      const draw: (...args: any[]) => void = prototype[name];
      prototype[name] = function (this: WebGLRenderingContext, ...args: unknown[]) {
        if (this.getParameter(this.FRAMEBUFFER_BINDING)) draw.apply(this, args);
      };
    }
  }
}

// Opens the player and waits until its program has started.
export async function openPlayer(page: Page, { storage = {}, query = '', draws = false }: PlayerOptions = {}) {
  if (!draws) await page.addInitScript(drawNoScreen);
  await page.addInitScript(
    entries => {
      if (sessionStorage.getItem('storage-filled')) return;
      sessionStorage.setItem('storage-filled', '1');
      for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value);
    },
    { 'vorlane-visual-guide-seen-v2': '1', ...storage },
  );
  await page.goto(`/app/${query}`);
}
