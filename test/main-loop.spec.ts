/*
 * Checks the timing of the player's drawing loop and the state around it: frame limits, pixel
 * ratio, sleep in the background, trimming of caches, live beats and memory settings. The timing
 * tests feed made-up timestamps to the page's functions in a loop, so they don't depend on how
 * fast the machine draws. The others set the page's globals, replace the functions that lead
 * outside with recorders and compare what comes back. Gates, caches and cadence keep state between
 * calls, so the order of the steps within a test counts.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test('a frame gate keeps its rate and hands over all the time since its last run', async ({ page }) => {
  await openPlayer(page);
  const runs = await page.evaluate(() => {
    const run = (fps: number, defaultFps = 60) => {
      const gate = createFrameGate('test', defaultFps);
      // Adds up the seconds handed over by the gate; a frame on which it stays closed adds 0.
      let time = 0;
      // Two seconds at 60 Hz.
      for (let frame = 1; frame <= 120; frame++) time += consumeFrameGate(gate, (frame * 1000) / 60, 1 / 60, fps);
      return { runs: gate.runs, time: Math.round(time * 100) / 100 };
    };
    return { every: run(0), half: run(45), slow: run(5), nan: run(NaN, 40), negative: run(-5, 40) };
  });
  // At 45 the gate needs 22.2 ms and frames come every 16.7 ms, so it opens on every second one:
  // frames 1, 3 and so on to 119. That is 1/60 + 59 × 2/60 = 1.98 s, with frame 120 still waiting.
  // At 5 it opens on 10 frames, 12 apart: 1/60 + 9 × 0.18 = 1.64 s. NaN and negative rates fall
  // back to the default of 40, which also means every second frame.
  expect(runs).toEqual({
    every: { runs: 120, time: 2 },
    half: { runs: 60, time: 1.98 },
    // A step is 0.18 s at most: what lies beyond is dropped.
    slow: { runs: 10, time: 1.64 },
    nan: { runs: 60, time: 1.98 },
    negative: { runs: 60, time: 1.98 },
  });
});

test('a frame-rate cap is kept on average, whatever the display', async ({ page }) => {
  await openPlayer(page);
  const drawn = await page.evaluate(() =>
    [
      [45, 60],
      [60, 144],
      [60, 59.94],
      [90, 60],
    ].map(([fps, hz]) => {
      // The cadence is kept in one shared state, so each pair has to start afresh.
      resetFixedRenderCadenceState();
      let count = 0;
      for (let frame = 1; frame <= 1200; frame++) {
        // The function tells whether to skip, so the negated answer counts the frames drawn.
        if (!shouldSkipFixedRenderCadenceFrame((frame * 1000) / hz, 'test', fps, hz)) count++;
      }
      return Math.round((count / 1200) * 100);
    }),
  );
  // Shares in percent. A cap of 45 at 60 Hz draws 900 of 1200 frames; waiting for a full interval
  // each time, as the gate above does, would give only 50. 60 of 144 is 41.7, rounded to 42. A cap
  // at or above the display's rate must lose no frame, nor may one a hair above, such as 60 at
  // 59.94.
  expect(drawn).toEqual([75, 42, 100, 100]);
});

test('a capped picture keeps its rhythm and its cap, though frames come early, late and slowly', async ({ page }) => {
  await openPlayer(page);
  const seen = await page.evaluate(() => {
    // One clock for all runs, going only forward, as the cadence isn't reset between them.
    let now = 1000;
    const draws = (fps: number, hz: number) => !shouldSkipFixedRenderCadenceFrame(now, `${fps}`, fps, hz);
    const gapsAt = (fps: number, hz: number) => {
      const gaps = new Set<number>();
      const start = now;
      let last = 0;
      for (let frame = 1; frame <= 3000; frame++) {
        // Each frame is up to 0.7 ms late, by an amount that varies but is the same on every run
        // of the test.
        now = start + (frame * 1000) / hz + 0.7 * Math.abs(Math.sin(frame * 7));
        if (!draws(fps, hz)) continue;
        // The first second is left out, since the cadence may still be settling from the run
        // before. A set with a single member then means that every gap was equal.
        if (frame > hz) gaps.add(frame - last);
        last = frame;
      }
      return [...gaps];
    };
    const gaps = [gapsAt(60, 120), gapsAt(60, 240), gapsAt(45, 90)];

    // After ten seconds at 30 frames, three at 60.
    for (let frame = 0; frame < 300; frame++, now += 1000 / 30) draws(45, 60);
    let drawn = 0;
    for (let frame = 0; frame < 180; frame++, now += 1000 / 60) drawn += Number(draws(45, 60));
    return { gaps, drawn };
  });
  expect(seen.gaps).toEqual([[2], [4], [2]]);
  // Three seconds at 45 make 135 frames, with two to spare for the change. With the shortfall made
  // up, up to all 180 would be drawn.
  expect(seen.drawn).toBeLessThanOrEqual(137);
});

test('the pixel ratio follows quality, window and machine', async ({ page }) => {
  await openPlayer(page);
  const ratios = await page.evaluate(() => {
    const qualities = ['eco', 'balanced', 'high', 'ultra'] as const;
    return [
      [1920, 1080, 1, false],
      [3840, 2160, 1, false],
      [1280, 720, 2, false],
      [3840, 2160, 1, true],
    ].map(([width, height, ratio, lowSpec]) => {
      // Only the values the function reads are replaced; the real window keeps its size.
      Object.assign(window, { innerWidth: width, innerHeight: height, devicePixelRatio: ratio });
      runtimeHardwareProfile.lowSpec = lowSpec as boolean;
      return qualities.map(quality => {
        fx.performanceQuality = quality;
        return getRenderPixelRatio().toFixed(2);
      });
    });
  });
  // Rows follow the cases, columns the qualities from `eco` to `ultra`. On a plain screen the
  // ratio never passes 1, and on a dense one it stays below the screen's own 2. The large window
  // goes under 1 at all qualities, as its pixels cost too much. A weak machine lowers the first
  // three further but leaves `ultra` at 0.97.
  expect(ratios).toEqual([
    ['0.95', '1.00', '1.00', '1.00'],
    ['0.54', '0.68', '0.79', '0.97'],
    ['0.95', '1.12', '1.35', '1.75'],
    ['0.52', '0.62', '0.66', '0.97'],
  ]);
});

test('minimised, the player sleeps, gives memory back and wakes into one single loop', async ({ page }) => {
  // With the clock held, time passes only through `runFor`, so the delay before sleep takes no
  // real waiting.
  await openPlayer(page, { query: '?host=desktop', held: true });
  await page.evaluate(() => {
    const trims: string[] = ((window as any).trims = []);
    window.desktopWindow!.trimAppMemory = async ({ reason = '' } = {}) => {
      trims.push(reason);
      return { ok: true, skipped: true, reason: '' };
    };
    // More entries than the trimming on sleep leaves behind: 12 of the 90 remain.
    for (let i = 0; i < 90; i++) beatMapCache[`song:${i}`] = {};
    updateDesktopRuntimeState({ isMinimized: true });
  });
  await page.clock.runFor(2600);
  const asleep = await page.evaluate(() => ({
    trims: (window as any).trims,
    canvas: renderer.domElement.width,
    marked: document.body.classList.contains('render-deep-sleep'),
    beatMaps: Object.keys(beatMapCache).length,
    busy: renderPerfState.frames > 4,
  }));
  // A single trim is asked of the host. The canvas shrinks to one pixel, which frees its buffers,
  // and hardly any frames are counted.
  expect(asleep).toEqual({ trims: ['deep-background'], canvas: 1, marked: true, beatMaps: 12, busy: false });

  await page.evaluate(() => {
    // A state without `isMinimized` counts as not minimised and wakes the player. The five extra
    // calls must not each start a loop of their own.
    updateDesktopRuntimeState({});
    for (let i = 0; i < 5; i++) wakeMainLoopFromBackground();
    const original = window.requestAnimationFrame;
    const counts = ((window as any).counts = { requests: 0, ticks: 0 });
    // Counts requests for the main loop only. The counter's own `tick` goes through `original`, so
    // it measures frames without adding to the requests.
    window.requestAnimationFrame = callback => {
      if (callback === (window as any).animate) counts.requests++;
      return original(callback);
    };
    const tick = () => {
      counts.ticks++;
      original(tick);
    };
    tick();
  });
  await page.clock.runFor(500);
  const { requests, ticks } = await page.evaluate(() => (window as any).counts);
  expect(ticks).toBeGreaterThan(25);
  // With 0 digits the difference may be up to 0.5, so a pause at the start is forgiven, while two
  // loops, with a ratio near 2, would fail.
  expect(requests / ticks).toBeCloseTo(1, 0);
  expect(await page.evaluate(() => renderer.domElement.width)).toBeGreaterThan(400);
});

test('a host that shows the window outweighs a hidden page, and "keep" outweighs both', async ({ page }) => {
  await openPlayer(page);
  const deep = await page.evaluate(() => {
    // Stays hidden for the rest of the test. Each step adds one condition to those before, so the
    // answers show which of them wins.
    Object.defineProperty(document, 'hidden', { get: () => true });
    const browser = isDeepBackgroundMode();
    desktopRuntimeState.desktop = true;
    const visibleWindow = isDeepBackgroundMode();
    desktopRuntimeState.minimized = true;
    const minimised = isDeepBackgroundMode();
    fx.liveBackgroundKeep = true;
    return { browser, visibleWindow, minimised, kept: isDeepBackgroundMode() };
  });
  expect(deep).toEqual({ browser: true, visibleWindow: false, minimised: true, kept: false });
});

test('trimming drops the oldest entries but spares what is in use', async ({ page }) => {
  await openPlayer(page);
  const left = await page.evaluate(() => {
    // The first 30 entries are the oldest and still loading. Object keys like these keep their
    // order of insertion, which serves as their age.
    for (let i = 0; i < 200; i++) playlistCoverCache[`cover-${i}`] = { loading: i < 30 } as PlaylistCoverRecord;
    const dropped = trimRuntimeCaches();
    const keys = Object.keys(playlistCoverCache);
    return { dropped, count: keys.length, loading: keys.includes('cover-0'), firstOther: keys[30] };
  });
  // 180 may stay, so 20 have to go. The oldest that aren't loading are 30 to 49, hence `cover-50`
  // follows right after the 30 spared ones.
  expect(left).toEqual({ dropped: 20, count: 180, loading: true, firstOther: 'cover-50' });
});

test('kicks heard live move the camera until a map that knows the grid takes over', async ({ page }) => {
  await openPlayer(page);
  const outcomes = await page.evaluate(() => {
    const beats: any[] = [];
    // Catches the camera beats instead of playing them; a beat's `preview` mark tells a guess from
    // a confirmed beat.
    (window as any).scheduleBeatCamera = (beat: any) => beats.push(beat);
    const hit: any = { hit: true, time: 1, strength: 0.6, confidence: 0.65, low: 0.6, score: 0.5, lowDominance: 1 };
    // Plays one kick against a map and says what became of it. Beats and pulse are cleared first,
    // so that no result depends on the call before. `dj` also decides in which of the two slots
    // the map is put.
    const hear = (map: any, change = {}, dj = false) => {
      beats.length = 0;
      beatPulse = 0;
      djMode.active = dj;
      if (dj) currentDjBeatMap = map;
      else currentBeatMap = map;
      followLiveBeat({ ...hit, ...change }, 0.6, 0.2, 0.1);
      return beats.length ? (beats[0].preview ? 'preview' : 'beat') : 'none';
    };
    audio = { currentTime: 20, paused: false } as HTMLAudioElement;
    const cameraBeats = [1, 2, 3, 4];
    beatMapBusy = true;
    return {
      shortMap: hear({ cameraBeats: [1, 2, 3] }),
      ownGrid: hear({ cameraBeats, tempoSource: 'local' }),
      ownGridStrongHit: hear({ cameraBeats, tempoSource: 'local' }, { strength: 0.8, confidence: 0.8 }),
      trackerGrid: hear({ cameraBeats, tempoSource: TEMPO_TRACKER_SOURCE }, { strength: 0.8, confidence: 0.8 }),
      djMap: hear({ cameraBeats, partialUntilSec: 21.5 }, {}, true),
      djMapEnding: hear({ cameraBeats, partialUntilSec: 21 }, {}, true),
    };
  });
  // Three camera beats are too few for a map, so kicks give previews. With four and a grid of its
  // own, only a strong kick (0.8) gets through, and as a full beat. A tracker's grid admits not
  // even that. A partial DJ map holds while it reaches far enough ahead: at 20 s, an end at 21.5
  // is enough and one at 21 isn't.
  expect(outcomes).toEqual({
    shortMap: 'preview',
    ownGrid: 'none',
    ownGridStrongHit: 'beat',
    trackerGrid: 'none',
    djMap: 'none',
    djMapEnding: 'preview',
  });
});

test('the memory settings reach the host as the user sets them', async ({ page }) => {
  await openPlayer(page, { query: '?host=desktop' });
  await expect(page.locator('#memory-status-chip')).toContainText('系统 9800/16384 MB (60%)');
  const sent = await page.evaluate(() => {
    const configurations: any[] = [];
    // Taken before the replacement, which records the settings and then passes them on, so the
    // page still gets the host's real answer.
    const { configureMemoryReduct } = window.desktopWindow!;
    window.desktopWindow!.configureMemoryReduct = settings => {
      configurations.push(settings);
      return configureMemoryReduct!(settings);
    };
    for (const part of ['workingSet', 'modifiedList', 'standbyList', 'standbyLow']) {
      document.querySelector<HTMLElement>(`[data-memory-mask=${part}]`)!.click();
    }
    const slider = document.getElementById('fx-memory-threshold') as HTMLInputElement;
    slider.value = '98';
    // Setting `value` from a script fires no event, so the page would not notice the slider
    // without this one.
    slider.dispatchEvent(new Event('input'));
    // Read in the same turn as the clicks, so every change has to reach the host at once and not
    // after a delay.
    return configurations.map(({ mask, thresholdPercent }) => [mask, thresholdPercent]);
  });
  // With the last part switched off, all are on again.
  expect(sent).toEqual([
    [28, 78],
    [24, 78],
    [16, 78],
    [29, 78],
    [29, 98],
  ]);
});
