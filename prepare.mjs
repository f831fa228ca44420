// Installs what a fresh clone lacks: the packages and, with --browser, the Chromium that the tests drive.
import { execFileSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';

const run = (command, args) => execFileSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32' });

const installed = 'node_modules/.package-lock.json';
if (!existsSync(installed) || statSync(installed).mtimeMs < statSync('package-lock.json').mtimeMs) {
  run('npm', ['ci', '--no-audit', '--no-fund']);
}

if (process.argv.includes('--browser')) {
  const { findChromium } = await import('./test/chromium.mjs');
  if (!findChromium()) {
    const isRoot = process.getuid?.() === 0;
    if (!existsSync('/usr/bin/apt-get') || !isRoot) {
      console.error('The tests need Chromium: put one on the PATH, or name it in CHROMIUM_PATH.');
      process.exit(1);
    }
    run('apt-get', ['update', '-q']);
    run('apt-get', ['install', '-y', '-q', 'chromium-headless-shell', 'fonts-noto-cjk']);
  }
}
