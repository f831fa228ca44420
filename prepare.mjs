// Installs what a fresh clone lacks: the packages and, with --browser, the Chromium that the tests drive.
import { execFileSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';

const run = (command, args) => execFileSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32' });

const installed = 'node_modules/.package-lock.json';
if (!existsSync(installed) || statSync(installed).mtimeMs < statSync('package-lock.json').mtimeMs) {
  run('npm', ['ci', '--no-audit', '--no-fund']);
}

// On systems that can't say which fonts they have, there's one.
function hasChineseFont() {
  try {
    return execFileSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' }).trim() !== '';
  } catch {
    return !hasApt;
  }
}

const hasApt = existsSync('/usr/bin/apt-get');
if (process.argv.includes('--browser')) {
  const { findChromium } = await import('./test/chromium.mjs');
  const missing = [];
  if (!findChromium()) missing.push('chromium-headless-shell');
  if (!hasChineseFont()) missing.push('fonts-noto-cjk', 'fontconfig');
  if (missing.length) {
    if (!hasApt || process.getuid() !== 0) {
      console.error(
        `The tests need ${missing.join(' and ')}, or the like: Chromium on the PATH or named in CHROMIUM_PATH, and a font for Chinese text.`,
      );
      process.exit(1);
    }
    run('apt-get', ['update', '-q']);
    // Recommended packages would bring a whole desktop along.
    run('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...missing]);
  }
}
