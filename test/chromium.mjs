import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

// The browser that tests and bench drive: CHROMIUM_PATH, else the first known name on the PATH. The headless shell opens
// a page at half the cost: it draws no window of its own around it.
export function findChromium() {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH;
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of [
      'chromium-headless-shell',
      'chromium',
      'chromium-browser',
      'google-chrome',
      'google-chrome-stable',
    ]) {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return join(folder, name);
      } catch {}
    }
  }
  return undefined;
}

// Draws without a GPU and plays sound without a gesture.
export const browserArgs = [
  '--use-angle=swiftshader',
  '--enable-unsafe-swiftshader',
  '--autoplay-policy=no-user-gesture-required',
];
