// Measures the running player with music, next to a bare page that draws as many points with the same 3D library. Takes
// about five minutes, in which nothing else should run.
// Usage: npm run bench (with PORT= and BENCH_LOCAL= for another port or build), or npm run bench -- PART … for some parts:
// tasks, bare, drawing, presets, lyrics.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from '@playwright/test';
import { browserArgs, findChromium } from '../test/chromium.mjs';
import { barePage } from './bare-page.mjs';
import {
  drawScene,
  playLyrics,
  playMusic,
  pressPlay,
  runFrames,
  switchAllOn,
  visitPreset,
  watchPage,
} from './in-page.mjs';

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

// The longest tasks while the page comes up, a song starts and the next one follows: how long each kept the page waiting,
// and how much of that it worked.
async function measureTasks(browser) {
  const context = await browser.newContext({ viewport: { width: 1280, height: 720 }, locale: 'zh-CN' });
  const page = await context.newPage();
  await page.addInitScript(() => localStorage.setItem('vorlane-startup-fast-skip-v1', '1'));
  await page.addInitScript(watchPage);
  // Before, the page reads its modules and has nothing to show.
  await page.addInitScript(() => addEventListener('DOMContentLoaded', () => performance.mark('phase start')));
  const mark = name => page.evaluate(name => void performance.mark(name), `phase ${name}`);
  const events = await trace(page, 'disabled-by-default-devtools.timeline', async () => {
    await page.goto(`${origin}/app/`);
    await page.waitForTimeout(3000);
    await mark('song');
    await page.evaluate(playMusic);
    await page.waitForTimeout(6000);
    await mark('switch');
    await page.evaluate(() => void playQueueAt(1));
    await page.waitForTimeout(5000);
    await mark('end');
  });
  await context.close();
  const marks = events.filter(({ name, ph }) => name.startsWith('phase ') && ph !== 'e');
  const { pid, tid } = marks[0];
  const tasks = events.filter(event => event.name === 'RunTask' && event.pid === pid && event.tid === tid);
  return marks.slice(0, -1).map(({ ts }, i) => {
    const inPhase = tasks.filter(task => task.ts + task.dur > ts && task.ts < marks[i + 1].ts);
    const longest = key => Math.max(...inPhase.map(task => (task[key] ?? 0) / 1000));
    return { wall: longest('dur'), cpu: longest('tdur'), long: inPhase.filter(({ dur }) => dur > 50_000).length };
  });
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
    await page.waitForFunction(wholeSong, undefined, { timeout: 300_000 });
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

// ---- What is printed, part by part ----

const cell = (value, unit = 'ms', digits = 0) => `${value.toFixed(digits)} ${unit}`.padStart(12);

async function reportTasks(browser) {
  const phases = ['the page comes up', 'a song starts', 'the next one follows'];
  for (const [i, { wall, cpu, long }] of (await measureTasks(browser)).entries()) {
    const worked = `${cpu.toFixed(0)} ms of work; ${long} above 50 ms`;
    console.log(`Longest task while ${phases[i]}: ${wall.toFixed(0)} ms, ${worked}`);
  }
}

async function reportAgainstBarePage(browser) {
  const player = await openPage(browser, '/app/');
  const music = await player.evaluate(playMusic);
  const ours = await measureFrames(player);
  const playDelay = await player.evaluate(pressPlay);
  const drawn = await player.evaluate(() => renderer.info.render.points);
  const points = drawn || (await player.evaluate(() => coverParticleGridForResolution(fx.coverResolution) ** 2));
  await player.context().close();
  const bare = await openPage(browser, '/app/bare.html', points);
  const theirs = await measureFrames(bare);
  await bare.context().close();

  // In turns, so that a busy machine slows both alike.
  const playerStarts = [];
  const bareStarts = [];
  for (let i = 0; i < starts; i++) {
    playerStarts.push(await measureStart(browser, '/app/'));
    bareStarts.push(await measureStart(browser, '/app/bare.html', points));
  }

  const row = (label, ours, theirs, unit, digits) => {
    console.log(`${label.padEnd(38)}${cell(ours, unit, digits)}${cell(theirs, unit, digits)}`.trimEnd());
  };
  const compare = (label, ours, theirs, digits) => {
    const ratio = ours / theirs;
    const verdict = `${ratio.toFixed(1)} ×${ratio > 2 ? '  over twice the bare page' : ''}`;
    console.log(`${label.padEnd(38)}${cell(ours, 'ms', digits)}${cell(theirs, 'ms', digits)}   ${verdict}`);
  };
  console.log(`\nMusic: ${music}. Press of play to sound: ${playDelay.toFixed(0)} ms`);
  console.log(drawn ? `Points drawn: ${drawn}` : `The player draws no points; the bare page draws ${points}.`);
  console.log(`${''.padEnd(38)}${'player'.padStart(12)}${'bare page'.padStart(12)}`);
  const firstSight = drawn ? 'Navigation to first drawn frame' : 'Navigation to first turn of the loop';
  compare(firstSight, median(playerStarts), median(bareStarts));
  compare('Main loop per frame, median', ours.median, theirs.median, 2);
  compare('Main loop per frame, 95th percentile', ours.p95, theirs.p95, 2);
  row('Frames per second', ours.fps, theirs.fps, '');
  row('Longest task above 50 ms', ours.longestTask, theirs.longestTask, 'ms');
}

async function reportDrawing(browser) {
  const page = await openPage(browser, '/app/');
  await page.evaluate(playMusic);
  console.log('\nDrawing the scene, the graphics card included');
  for (const resolution of coverResolutions) {
    const { points, ms } = await page.evaluate(drawScene, [0, resolution]);
    console.log(`Cover resolution ${resolution}, ${points} points`.padEnd(38) + cell(ms, 'ms', 1));
  }
  const presetCount = await page.evaluate(() => presetMeta.length);
  for (let preset = 0; preset < presetCount; preset++) {
    const { ms, pillars, width } = await page.evaluate(drawScene, [preset, coverResolutions.at(-1)]);
    const fineness = pillars ? `   with ${pillars} pillars, ${width} pixels wide` : '';
    console.log(`Visual preset ${preset}`.padEnd(38) + cell(ms, 'ms', 1) + fineness);
  }
  await page.context().close();
}

async function reportAllOn(browser) {
  const page = await openPage(browser, '/app/');
  await page.evaluate(playMusic);
  await page.evaluate(switchAllOn);
  const reportFrames = async when => {
    const { median, p95, fps, longestTask } = await measureFrames(page);
    const script = `${median.toFixed(2)} ms of script a frame (95th percentile ${p95.toFixed(2)})`;
    console.log(`${when}: ${script}, ${fps.toFixed(0)} frames a second, longest task ${longestTask} ms`);
  };
  console.log('\nWith all switched on and a playlist open');
  await reportFrames('At first');

  console.log(`${'Longest task, longest frame'.padEnd(38)}${'entering'.padStart(20)}${'leaving'.padStart(20)}`);
  const presetCount = await page.evaluate(() => presetMeta.length);
  for (let preset = 1; preset < presetCount; preset++) {
    const { enter, leave, perSecond, lastPicture, gone } = await page.evaluate(visitPreset, preset);
    const pair = ({ task, gap }) => `${task.toFixed(0)}, ${gap.toFixed(0)} ms`.padStart(20);
    console.log(`Visual preset ${preset}`.padEnd(38) + pair(enter) + pair(leave));
    if (gone === undefined) continue;
    const left = `drawn for ${lastPicture.toFixed(0)} ms after leaving, gone after ${(gone / 1000).toFixed(1)} s`;
    console.log(`   its page: ${perSecond.toFixed(1)} pictures a second, ${left}`);
  }
  await reportFrames('After all presets');

  const before = await heapMB(page);
  await page.evaluate(runFrames, tenMinutes);
  const after = await heapMB(page);
  console.log(`Heap: ${before.toFixed(1)} MB, after ten minutes' worth of frames ${after.toFixed(1)} MB`);
  await page.context().close();
}

async function reportLyrics(browser) {
  const { step, ms, title } = await measureLyricSteps(browser);
  console.log(`\nLongest step of building the lyrics of ${lyricSong}: ${ms.toFixed(1)} ms (${step})`);
  console.log(`Its title: ${title.toFixed(1)} ms`);
}

const backend = spawn(process.execPath, [join(local, 'backend.mjs')], {
  env: { ...process.env, PORT: port },
  stdio: ['ignore', 'pipe', 'inherit'],
});
await Promise.race([
  once(backend.stdout, 'data'),
  once(backend, 'exit').then(() => Promise.reject(new Error(`The backend didn't start on port ${port}.`))),
]);
// Without a graphics card, browsers put the page together themselves; on a software one, that would take most of the time.
const args = [...browserArgs, '--disable-gpu-compositing'];
const browser = await chromium.launch({ executablePath: findChromium(), args });

const parts = {
  tasks: reportTasks,
  bare: reportAgainstBarePage,
  drawing: reportDrawing,
  presets: reportAllOn,
  lyrics: reportLyrics,
};
const wanted = process.argv.slice(2);

try {
  for (const [name, report] of Object.entries(parts)) {
    if (!wanted.length || wanted.includes(name)) await report(browser);
  }
} finally {
  await browser.close();
  backend.kill();
}
