import { defineConfig } from '@playwright/test';
import { browserArgs, findChromium } from './test/chromium.mjs';

const port = Number(process.env.TEST_PORT ?? 4187);

export default defineConfig({
  testDir: 'test',
  globalSetup: './test/backend-setup.ts',
  fullyParallel: true,
  // A page keeps nearly two cores busy: more of them at once only make each other late.
  workers: '50%',
  // A busy machine takes its time, to open the page and to show what a test waits for.
  timeout: 180_000,
  expect: { timeout: 30_000 },
  reporter: 'list',
  use: {
    actionTimeout: 30_000,
    navigationTimeout: 90_000,
    baseURL: `http://127.0.0.1:${port}`,
    viewport: { width: 800, height: 500 },
    locale: 'zh-CN',
    // Putting the page together on a software GPU would cost far more than drawing it.
    launchOptions: { executablePath: findChromium(), args: [...browserArgs, '--disable-gpu-compositing'] },
  },
  // A machine that stands still for a moment isn't a fault. Look for luck in a test with --retries=0.
  retries: 1,
  // An everyday evening runs by itself: it has to find the machine as a listener does.
  projects: [
    { name: 'everyday', testMatch: 'everyday.spec.ts', workers: 1 },
    { name: 'details', testIgnore: 'everyday.spec.ts' },
  ],
  webServer: {
    command: `node ${process.env.TEST_LOCAL ?? 'local'}/backend.mjs`,
    env: { PORT: String(port) },
    url: `http://127.0.0.1:${port}/app/`,
    reuseExistingServer: !process.env.CI,
  },
});
