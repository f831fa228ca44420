// Measures the running player with music, next to a bare page that draws as many points with the same 3D library.
// Usage: npm run bench (with PORT= and BENCH_LOCAL= for another port or build)
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from '@playwright/test';
import { browserArgs, findChromium } from '../test/chromium.mjs';
import { barePage } from './bare-page.mjs';
import { drawScene, playLyrics, playMusic, pressPlay, runFrames, switchAllOn, watchPage } from './in-page.mjs';

const port = process.env.PORT ?? '4189';
const local = process.env.BENCH_LOCAL ?? join(dirname(fileURLToPath(import.meta.url)), '../local');
const origin = `http://127.0.0.1:${port}`;
const starts = 5;
const playSeconds = 10;
// More than 200 lines, each with a translation.
const lyricSong = '把月光还给海';
const coverResolutions = [0.75, 1, 1.25, 1.55];
const tenMinutes = 10 * 60 * 60;

const quantile = (values, share) => [...values].sort((a, b) => a - b)[Math.floor((values.length - 1) * share)] ?? NaN;
const median = values => quantile(values, 0.5);

// A fresh profile each time, so that nothing comes out of a cache.
async function openPage(browser, path, points = 0) {
  const context = await browser.newContext({ viewport: { width: 1280, height: 720 }, locale: 'zh-CN' });
  const page = await context.newPage();
  // The player is left alone: on a page with a route, every request makes a detour through the test driver.
  if (points) {
    await page.route('**/app/bare.html', route => route.fulfill({ contentType: 'text/html', body: barePage(points) }));
  }
  await page.addInitScript(() => localStorage.setItem('vorlane-startup-fast-skip-v1', '1'));
  await page.addInitScript(watchPage);
  await page.goto(origin + path);
  await page.waitForFunction(() => bench.firstFrame > 0);
  // What the player draws first may come a little after its loop's first turn.
  await page.waitForFunction(() => bench.firstDraw > 0, undefined, { timeout: 3000 }).catch(() => {});
  return page;
}

async function measureStart(browser, path, points) {
  const page = await openPage(browser, path, points);
  const { firstDraw, firstFrame } = await page.evaluate(() => bench);
  await page.context().close();
  return firstDraw || firstFrame;
}

async function measureFrames(page) {
  await page.waitForTimeout(2000);
  await page.evaluate(() => bench.reset());
  await page.waitForTimeout(playSeconds * 1000);
  const { costs, longestTask, since } = await page.evaluate(() => ({
    ...bench,
    since: performance.now() - bench.since,
  }));
  return {
    median: median(costs),
    p95: quantile(costs, 0.95),
    fps: (costs.length * 1000) / since,
    longestTask,
  };
}

async function trace(page, category, run) {
  const session = await page.context().newCDPSession(page);
  const events = [];
  session.on('Tracing.dataCollected', ({ value }) => events.push(...value));
  await session.send('Tracing.start', { traceConfig: { includedCategories: ['blink.user_timing', category] } });
  await run();
  const traced = new Promise(resolve => session.once('Tracing.tracingComplete', resolve));
  await session.send('Tracing.end');
  await traced;
  await session.detach();
  return events.sort((a, b) => a.ts - b.ts);
}

// The longest task while the next track starts and settles, in processor time, too.
async function measureTrackSwitch(page) {
  const events = await trace(page, 'disabled-by-default-devtools.timeline', async () => {
    await page.evaluate(() => {
      performance.mark('switch');
      return playQueueAt(1);
    });
    await page.waitForTimeout(3000);
  });
  const { pid, tid, ts } = events.find(({ name }) => name === 'switch');
  const tasks = events.filter(event => event.name === 'RunTask' && event.pid === pid && event.tid === tid);
  return Math.max(...tasks.filter(task => task.ts + task.dur > ts).map(task => (task.tdur ?? 0) / 1000));
}

// The longest step until every line of the song has its row on the stage, and a few more lines have been sung. In
// processor time, since on a busy machine any step may have to wait.
async function measureLyricSteps(browser) {
  const page = await openPage(browser, '/app/');
  // The first title of a session also loads the fonts.
  await page.evaluate(playMusic);
  await page.waitForTimeout(3000);

  const wholeSong = () =>
    lyricsLines.length > 200 && stageLyrics.current?.userData.lyric.trackResidentPrimaryCount >= lyricsLines.length;
  const events = await trace(page, 'blink.user_timing', async () => {
    await page.evaluate(playLyrics, lyricSong);
    await page.waitForFunction(wholeSong, undefined, { timeout: 120_000 });
    await page.waitForTimeout(playSeconds * 1000);
  });
  await page.context().close();

  const begun = {};
  const longest = {};
  for (const { name, tts } of events.filter(event => /^(begin|end) /.test(event.name))) {
    const [edge, step] = name.split(' ');
    const ms = (tts - begun[step]) / 1000;
    if (edge === 'begin') begun[step] = tts;
    // A few marks come without a time.
    else if (ms > (longest[step] ?? 0)) longest[step] = ms;
  }
  // The title that stands there before the first line is a mesh of its own, built at once.
  const { tickStageLyricIntro: title = 0, ...steps } = longest;
  const [step, ms] = Object.entries(steps).sort((a, b) => b[1] - a[1])[0];
  return { step, ms, title };
}

async function heapMB(page) {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize / 2 ** 20;
}

const backend = spawn(process.execPath, [join(local, 'backend.mjs')], {
  env: { ...process.env, PORT: port },
  stdio: ['ignore', 'pipe', 'inherit'],
});
await Promise.race([
  once(backend.stdout, 'data'),
  once(backend, 'exit').then(() => Promise.reject(new Error(`The backend didn't start on port ${port}.`))),
]);
const browser = await chromium.launch({ executablePath: findChromium(), args: browserArgs });

try {
  const player = await openPage(browser, '/app/');
  const music = await player.evaluate(playMusic);
  const playerFrames = await measureFrames(player);
  const playDelay = await player.evaluate(pressPlay);
  const switchTask = await measureTrackSwitch(player);
  const drawn = await player.evaluate(() => renderer.info.render.points);
  const points = drawn || (await player.evaluate(() => coverParticleGridForResolution(fx.coverResolution) ** 2));
  const fields = [];
  for (const resolution of coverResolutions) fields.push(await player.evaluate(drawScene, [0, resolution]));
  const presets = [];
  const presetCount = await player.evaluate(() => presetMeta.length);
  for (let preset = 0; preset < presetCount; preset++) {
    presets.push((await player.evaluate(drawScene, [preset, coverResolutions.at(-1)])).ms);
  }
  await player.evaluate(() => setPreset(0, { silent: true, noSave: true }));
  await player.evaluate(switchAllOn);
  const fullFrames = await measureFrames(player);
  const heapBefore = await heapMB(player);
  await player.evaluate(runFrames, tenMinutes);
  const heapAfter = await heapMB(player);
  await player.context().close();

  const lyrics = await measureLyricSteps(browser);

  const bare = await openPage(browser, '/app/bare.html', points);
  const bareFrames = await measureFrames(bare);
  await bare.context().close();

  // In turns, so that a busy machine slows both alike.
  const playerStarts = [];
  const bareStarts = [];
  for (let i = 0; i < starts; i++) {
    playerStarts.push(await measureStart(browser, '/app/'));
    bareStarts.push(await measureStart(browser, '/app/bare.html', points));
  }

  const row = (label, ours, theirs, unit, digits = 0, compare = false) => {
    const ratio = ours / theirs;
    const verdict = compare ? `${ratio.toFixed(1)} ×${ratio > 2 ? '  over twice the bare page' : ''}` : '';
    const cell = value => `${value.toFixed(digits)} ${unit}`.padStart(12);
    console.log(`${label.padEnd(38)}${cell(ours)}${cell(theirs)}   ${verdict}`.trimEnd());
  };
  console.log(`Music: ${music}`);
  console.log(drawn ? `Points drawn: ${drawn}` : `The player draws no points; the bare page draws ${points}.`);
  console.log(`${''.padEnd(38)}${'player'.padStart(12)}${'bare page'.padStart(12)}`);
  row(
    drawn ? 'Navigation to first drawn frame' : 'Navigation to first turn of the loop',
    median(playerStarts),
    median(bareStarts),
    'ms',
    0,
    true,
  );
  row('Main loop per frame, median', playerFrames.median, bareFrames.median, 'ms', 2, true);
  row('Main loop per frame, 95th percentile', playerFrames.p95, bareFrames.p95, 'ms', 2, true);
  row('Frames per second', playerFrames.fps, bareFrames.fps, '');
  row('Longest task above 50 ms', playerFrames.longestTask, bareFrames.longestTask, 'ms');
  console.log(
    `With all switched on and a playlist open: ${fullFrames.median.toFixed(2)} ms a frame, longest task ${fullFrames.longestTask} ms`,
  );
  console.log(`Press of play to sound: ${playDelay.toFixed(0)} ms`);
  console.log(`Longest task of a track switch: ${switchTask.toFixed(1)} ms`);
  coverResolutions.forEach((resolution, i) => {
    const { points, ms } = fields[i];
    console.log(`Drawing the scene at cover resolution ${resolution}, ${points} points: ${ms.toFixed(1)} ms`);
  });
  console.log(`${''.padEnd(38)}${'preset'.padStart(12)}${'cover field'.padStart(12)}`);
  presets.forEach((ms, preset) => row(`Drawing visual preset ${preset}`, ms, presets[0], 'ms', 1));
  console.log(`Longest step of building the lyrics of ${lyricSong}: ${lyrics.ms.toFixed(1)} ms (${lyrics.step})`);
  console.log(`Its title: ${lyrics.title.toFixed(1)} ms`);
  console.log(`Heap: ${heapBefore.toFixed(1)} MB, after ten minutes' worth of frames ${heapAfter.toFixed(1)} MB`);
} finally {
  await browser.close();
  backend.kill();
}
