/*
 * Checks when the player prepares lyric meshes ahead of need, which requests it keeps, and when a
 * prepared mesh is taken or disposed of. The page's clock is faked, and the functions that build,
 * step and dispose of meshes are replaced by small ones that note line numbers in the global
 * `meshes`. A test sets its lyrics with giveLyrics, which also empties that record, then schedules
 * work, runs the clock and compares the record.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

declare global {
  // What became of the stand-in meshes, by their payloads' lines.
  var meshes: { built: number[]; disposed: number[]; cancelled: number; painted: number };
}

// Time stands still unless a test runs it, the audio is only a clock, and meshes are empty groups. Each takes 20 steps of
// 2 ms.
test.beforeEach(async ({ page }) => {
  // Installed before the player opens, so the timers it sets while loading are fake ones, too.
  await page.clock.install();
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    const line = (mesh?: LyricMesh | null) => mesh?.userData.payload?.trackIndex ?? -1;
    const buildMesh = (payload: StageLyricPayload) => {
      const { trackKey, trackStart, trackEnd, trackLightweight } = payload;
      const mesh = new THREE.Group() as LyricMesh;
      const lyric = { usesTrack: !!trackKey, rowLayers: [{}], trackKey, trackStart, trackEnd, trackLightweight };
      Object.assign(mesh.userData, { payload, lyric });
      meshes.built.push(line(mesh));
      return mesh;
    };
    // Counts the steps of all builds in the page and is not set back. 20 steps put the stage's
    // time 40 ms ahead, while the paused performance.now() stands still within one call; code that
    // looks at the time between steps would otherwise see none pass.
    let steps = 0;
    Object.assign(window, {
      stageLyricNowMs: () => performance.now() + 2 * steps,
      meshes: { built: [], disposed: [], cancelled: 0, painted: 0 },
      buildLyricMesh: buildMesh,
      disposeLyricMesh: (mesh?: LyricMesh | null) => mesh && meshes.disposed.push(line(mesh)),
      primeLyricMeshOpacity() {},
      applyLyricPaletteToMesh: () => meshes.painted++,
      setLyricTrackTarget: () => true,
      beginCooperativeLyricMeshBuild: (payload: StageLyricPayload) => ({
        payload,
        rowState: { cursor: 0, done: false },
      }),
      stepCooperativeLyricMeshBuild: ({ rowState }: { rowState: LyricRowLayerBuildState }) => {
        steps++;
        return (rowState.done = ++rowState.cursor >= 20);
      },
      finishCooperativeLyricMeshBuild: (state: { payload: StageLyricPayload }) => buildMesh(state.payload),
      cancelCooperativeLyricMeshBuild: () => meshes.cancelled++,
    });
    audio = { src: 'song', currentTime: 0, duration: 400, paused: false, ended: false } as HTMLAudioElement;
    fx.particleLyrics = true;
  });
  // pauseAt can only go forward. The page's clock has been running since install, so the target
  // lies a minute ahead.
  await page.clock.pauseAt(Date.now() + 60_000);
});

// Lines start every 2 seconds, from second 0. Nothing is under way for them yet.
async function giveLyrics(page: Page, texts: string[], mode: LyricDisplayMode = 'cinema') {
  await page.evaluate(
    ([lineTexts, displayMode]) => {
      fx.lyricDisplayMode = displayMode;
      lyricsLines = lineTexts.map((text, i) => ({ t: 2 * i, duration: 2, text, charCount: 1 }));
      clearStageLyrics();
      invalidateStageLyricPayloadForNewLyrics();
      // Comes last, so that whatever the two calls above dispose of or cancel isn't counted in the
      // test.
      Object.assign(meshes, { built: [], disposed: [], cancelled: 0, painted: 0 });
    },
    [texts, mode] as const,
  );
}

const song = (lines: number) => Array.from({ length: lines }, (_, i) => `line ${i}`);

test('the clock shows a restored position until the audio is there, and follows it from then on', async ({ page }) => {
  await page.evaluate(() => (trackSwitchToken = 5));
  const clock = (times: number[], restored = 95) =>
    page.evaluate(
      ([heard, position]) => {
        requestStageLyricRestoreWarmup(position, trackSwitchToken);
        return heard.map(time => {
          audio!.currentTime = time;
          return stageLyricPlaybackSeconds();
        });
      },
      [times, restored] as const,
    );
  // 0 and 1 are far from 95, so 95 stays; 94.2 is near enough and ends the wait, after which even
  // 30 is followed. Below, 96.8 still counts as near, and with 0.3 to restore the audio's 0 does
  // so from the start.
  expect(await clock([0, 1, 94.2, 95.4, 30, 95])).toEqual([95, 95, 94.2, 95.4, 30, 95]);
  expect(await clock([96.8, 20])).toEqual([96.8, 20]);
  expect(await clock([0, 0.4], 0.3)).toEqual([0, 0.4]);

  expect(await clock([0])).toEqual([95]);
  const otherTrack = await page.evaluate(() => {
    trackSwitchToken++;
    return stageLyricPlaybackSeconds();
  });
  expect(otherTrack).toBe(0);
  expect(await clock([0])).toEqual([95]);
  // The audio doesn't get to 95 here; after 18 seconds the restored position is given up.
  await page.clock.runFor(18_001);
  expect(await page.evaluate(() => stageLyricPlaybackSeconds())).toBe(0);
});

test('a track is built between frames, and dropped when its style changes', async ({ page }) => {
  await giveLyrics(page, song(60));
  const state = () =>
    page.evaluate(() => {
      const { mesh, build, key } = stageLyricPrewarm;
      const served = !!mesh && stageLyricPrewarmCanServePayload(buildStageLyricDisplayPayload(12));
      return { ...meshes, builds: !!build, served, current: !!mesh && key.endsWith(stageLyricPrewarmStyleKey()) };
    });
  const request = () => page.evaluate(() => scheduleStageLyricPrewarmForIndex(7, 'track-boundary-next', 20));

  await request();
  await page.clock.runFor(100);
  expect(await state()).toMatchObject({ builds: true, built: [] });
  // No new request follows the change: the running build has to notice by itself that its style is
  // out of date.
  await page.evaluate(() => (fx.lyricLetterSpacing = 0.1));
  await page.clock.runFor(100);
  expect(await state()).toMatchObject({ builds: false, built: [], cancelled: 1 });

  // New colours end up on the finished mesh.
  await request();
  await page.clock.runFor(100);
  await page.evaluate(() => (stageLyrics.palette = { ...stageLyrics.palette, primary: '#ff0000' }));
  await page.clock.runFor(1000);
  expect(await state()).toMatchObject({ builds: false, built: [7], painted: 1, served: true, current: true });

  // The whole track serves its pages, too, so none is built; lyrics switched off leave nothing behind.
  await page.evaluate(() => scheduleStageLyricPrewarmForIndex(3, 'playback-resume', 0));
  await page.clock.runFor(1000);
  expect(await state()).toMatchObject({ built: [7], disposed: [] });
  await page.evaluate(() => {
    fx.particleLyrics = false;
    // No time is run after this call, so the mesh must be gone before it returns.
    scheduleStageLyricPrewarmForIndex(3, 'track-ready', 0);
  });
  expect(await state()).toMatchObject({ disposed: [7], served: false });
});

test('requests for the same line join; only a clearly earlier one replaces a waiting one', async ({ page }) => {
  await giveLyrics(page, song(60));
  const waits = await page.evaluate(() => {
    // Read once, so that all due times count from the same moment.
    const now = stageLyricNowMs();
    const due = (line: number | null, reason: StageLyricPrewarmReason, delay?: number) => {
      scheduleStageLyricPrewarmForIndex(line, reason, delay);
      return [stageLyricPrewarm.targetIndex, Math.round(stageLyricPrewarm.dueAt - now)];
    };
    return [
      due(7, 'track-ready'),
      due(7, 'track-ready', 85),
      due(7, 'track-ready', 70),
      due(7, 'track-ready', 200),
      due(8, 'track-ready', 200),
      due(null, 'track-ready', 250),
    ];
  });
  expect(waits).toEqual([
    [7, 90],
    [7, 90],
    [7, 70],
    [7, 70],
    [8, 200],
    [null, 250],
  ]);
});

test('a prepared mesh is taken for the lines it holds, and never outlives its lyrics', async ({ page }) => {
  await giveLyrics(page, song(60));
  const take = (prepared: number, wanted: number, pages: [boolean, boolean]) =>
    page.evaluate(
      async ([from, to, [preparedPage, wantedPage]]) => {
        // Takes away what the previous call left, before the list is emptied, so the list names
        // only what the taking itself disposes of.
        disposeStageLyricPrewarmMesh();
        meshes.disposed = [];
        const payload = buildStageLyricDisplayPayload(from, { lightweightTrack: preparedPage })!;
        installStageLyricPrewarmMesh(buildLyricMesh(payload), stageLyricPreparedKey(payload), preparedPage);
        const mesh = takeStageLyricPrewarmMesh(buildStageLyricDisplayPayload(to, { lightweightTrack: wantedPage }));
        return mesh ? 'taken' : `disposed ${meshes.disposed}`;
      },
      [prepared, wanted, pages] as const,
    );
  // The first page starts at line 0.
  expect(await take(3, 0, [true, true])).toBe('taken');
  expect(await take(3, 50, [true, true])).toBe('disposed 3');
  expect(await take(3, 3, [true, false])).toBe('disposed 3');
  expect(await take(3, 59, [false, true])).toBe('taken');

  const afterSwitch = await page.evaluate(() => {
    const old = buildStageLyricDisplayPayload(3)!;
    installStageLyricPrewarmMesh(buildLyricMesh(old), stageLyricPreparedKey(old), false);
    meshes.disposed = [];
    audio!.currentTime = 50;
    invalidateStageLyricPayloadForNewLyrics('track-switch-pending');
    // The line texts are unchanged, yet a mesh with a payload from before the switch no longer
    // fits.
    const fits = stageLyricMeshCanServePayload(buildLyricMesh(old), buildStageLyricDisplayPayload(3));
    return { disposed: meshes.disposed, fits, first: chooseStageLyricPrewarmIndex() };
  });
  expect(afterSwitch).toEqual({ disposed: [3], fits: false, first: 0 });
  await page.clock.runFor(4801);
  expect(await page.evaluate(() => chooseStageLyricPrewarmIndex())).toBe(25);
});

test('single lines: the next six with text wait ready, and the oldest make room', async ({ page }) => {
  await giveLyrics(page, ['a', 'b', '', 'd', 'e', ' ', 'g', 'h', 'i', 'j', 'k', 'l', 'm', 'n', 'o'], 'single');
  const lookAhead = async (index: number) => {
    await page.evaluate(line => scheduleStageLyricSingleLineNextPrewarm(line, 2 * line), index);
    await page.clock.runFor(2000);
    return page.evaluate(() => meshes);
  };
  expect((await lookAhead(0)).built.sort((a, b) => a - b)).toEqual([1, 3, 4, 6, 7, 8]);
  const taken = await page.evaluate(() => {
    const payload = buildStageLyricDisplayPayload(3);
    return [payload, payload].map(wanted => takeStageLyricSingleLinePrewarmMesh(wanted)?.userData.payload?.text);
  });
  expect(taken).toEqual(['d', undefined]);

  const later = await lookAhead(8);
  expect(later.built.slice(6).sort((a, b) => a - b)).toEqual([9, 10, 11, 12, 13, 14]);
  expect(later.disposed).toEqual([1]);
  await page.evaluate(() => clearStageLyricSingleLinePrewarmCache());
  const { built, disposed } = await page.evaluate(() => meshes);
  expect(built.length - disposed.length).toBe(1);
});

test('the whole track waits longer the heavier it is', async ({ page }) => {
  const delay = (lines: number, settings: Partial<FxSettings>, ms: number, reason: StageLyricPrewarmReason) =>
    page.evaluate(
      ([count, keys, wait, why]) => {
        // Both defaults are set again each time, or a case would inherit the settings of the one
        // before.
        Object.assign(fx, { lyricDisplayMode: 'cinema', lyricTranslationMode: 'multi' }, keys);
        lyricsLines = Array.from({ length: count }, (_, t) => ({ t, duration: 1, text: 'a', charCount: 1 }));
        return stageLyricFullTrackWarmupDelay(wait, why);
      },
      [lines, settings, ms, reason] as const,
    );
  expect(await delay(60, {}, 220, 'track-ready')).toBe(1498);
  expect(await delay(400, {}, 220, 'track-ready')).toBe(2410);
  expect(await delay(20, { lyricDisplayMode: 'dual', lyricTranslationMode: 'off' }, 220, 'track-ready')).toBe(896);
  expect(await delay(60, {}, 24, 'lyrics-ready-preload')).toBe(64);
  expect(await delay(60, {}, 0, 'track-ready-fast')).toBe(420);
  expect(await delay(60, {}, 500, 'track-demand-light')).toBe(500);
  expect(await delay(60, { lyricDisplayMode: 'single' }, 24, 'track-ready')).toBe(64);
});
