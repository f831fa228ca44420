/*
 * Steps the lyrics on the 3D stage by hand and checks rows, timing, meshes and layout. beforeEach
 * stops the player's loop and puts a plain object in place of the audio, so time moves when a test
 * sets currentTime. giveLyrics loads the lines, showLineAt moves the clock and runs frames until
 * the line is ready, and the tests read what `stageLyrics` then holds. Calls within a test build
 * on each other, since settings and meshes stay from one to the next.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// The frames are run by hand, over an audio element that is only a clock.
test.beforeEach(async ({ page }) => {
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page);
  await page.evaluate(() => {
    Object.assign(window, { animate: () => {} });
    audio = { src: 'song', currentTime: 0, duration: 200, paused: false, ended: false } as HTMLAudioElement;
    playing = true;
    playQueue = [cloneSong({ id: 1, name: '海　岸', artist: '潮' } as unknown as Song)];
    currentIdx = 0;
  });
});

interface TestSong {
  lines?: number;
  // Numbers of the lines that have a translation.
  translated?: number[] | 'all';
  settings?: Partial<FxSettings>;
}

// Lines start every 2 seconds, from second 10.
async function giveLyrics(page: Page, { lines = 40, translated = 'all', settings = {} }: TestSong = {}) {
  await page.evaluate(
    ([count, withTranslation, fxKeys]) => {
      // Settings go in before the lyrics, so the lines are applied under the mode asked for. They
      // are merged into fx: what an earlier call set and this one leaves out still holds.
      Object.assign(fx, fxKeys);
      const texts = Array.from({ length: count }, (_, i) => ({
        t: 10 + 2 * i,
        duration: 2,
        text: `第${i}句 line`,
        charCount: 8,
        translation: withTranslation === 'all' || withTranslation.includes(i) ? `translation ${i}` : '',
      }));
      applyLyricsState(texts, false, 'lrc-line', [], 'tlyric');
    },
    [lines, translated, settings] as const,
  );
}

// Runs frames at a time of the song until the line stands on the stage, with every row that it shows.
function showLineAt(page: Page, seconds: number) {
  return page.evaluate(async time => {
    audio!.currentTime = time;
    await until(() => {
      tickLyricsParticles();
      updateStageLyrics3D(1 / 60);
      return stageLyricProgressSeekVisualReady(time);
    });
    const { currentIdx: index, currentText: text, transitionLineStep: step, current, outgoing } = stageLyrics;
    // Ids stand in for the meshes, which can't leave the browser; equal ids in two results mean
    // that the same mesh is still in use.
    return { index, text, step, mesh: current?.id, leaving: outgoing.length };
  }, seconds);
}

test('pages of the track, and the rows around a line', async ({ page }) => {
  const build = (index: number, settings: Partial<FxSettings>) =>
    page.evaluate(
      ([at, keys]) => {
        Object.assign(fx, keys);
        const payload = buildStageLyricDisplayPayload(at, { lightweightTrack: true });
        return (
          payload && {
            rows: payload.entries.map(({ role, lineIndex }) => `${role} ${lineIndex}`),
            active: payload.activeLine,
            page: [payload.trackStart, payload.trackEnd],
            trackRows: payload.trackEntries!.length,
          }
        );
      },
      [index, settings] as const,
    );

  await giveLyrics(page, { lines: 200, translated: [36, 37, 38] });
  const cinema = { lyricDisplayMode: 'cinema', lyricTranslationMode: 'dual' } as const;
  expect(await build(37, cinema)).toEqual({
    rows: ['prev 35', 'prev 36', 'current 37', 'translation 37', 'next 38', 'translation 38', 'next 39'],
    active: 2,
    page: [33, 41],
    trackRows: 12,
  });
  // Without a translation of its own, the current line stands among lines without one.
  expect((await build(35, { lyricTranslationMode: 'multi' }))!.rows).toHaveLength(5);
  // At the end of the song the page is pushed back to stay nine lines long, 191 to 199. A song of
  // seven lines, below, gets one page of 0 to 6.
  expect((await build(199, cinema))!.page).toEqual([191, 199]);
  expect(await build(199, { lyricDisplayMode: 'dual' })).toMatchObject({
    rows: ['prev 198', 'current 199'],
    active: 1,
  });
  expect(await build(200, {})).toBeNull();

  await giveLyrics(page, { lines: 7 });
  expect((await build(3, cinema))!.page).toEqual([0, 6]);
});

test('the whole track is built once, and never matches other lyrics', async ({ page }) => {
  await giveLyrics(page);
  const seen = await page.evaluate(() => {
    const track = (index: number) => buildStageLyricTrackEntries(index, 'cinema');
    const [first, second] = [track(3), track(8)];
    // Taken before the invalidation: the lyrics keep their text, yet the key must differ
    // afterwards, or an old track could be taken for that of new lyrics.
    const key = stageLyricTrackKeyForMode('cinema');
    invalidateStageLyricPayloadForNewLyrics('renderLyrics');
    return {
      shared: first.entries === second.entries,
      active: second.entries[second.activeLine].lineIndex,
      rebuilt: track(8).entries !== second.entries,
      sameKey: key === stageLyricTrackKeyForMode('cinema'),
    };
  });
  expect(seen).toEqual({ shared: true, active: 8, rebuilt: true, sameKey: false });
});

test('a line is sung word by word, or in one sweep', async ({ page }) => {
  const seen = await page.evaluate(() => {
    // Half of the first word is one character of five, 0.2; its end gives 0.4, which holds through
    // the gap until 3 s. Half of the second gives (3 + 1) / 5 = 0.8, as its c0 counts the
    // character that no word covers.
    const timed: LyricLine = {
      t: 2,
      duration: 2,
      text: '夜夜夜夜夜',
      charCount: 5,
      words: [
        { text: '夜夜', t: 2, d: 0.5, c0: 0, c1: 2 },
        { text: '夜夜', t: 3, d: 0.4, c0: 3, c1: 5 },
      ],
    };
    // Without words the sweep is halfway 0.98 s into a 2 s gap, so the next line cuts the duration
    // of 3 s short. A next line after 0.5 s doesn't squeeze it that far: halfway still takes 0.355
    // s. The last line goes by its own duration, halfway at 1.48 s.
    const plain: LyricLine = { t: 2, duration: 3, text: 'sea', charCount: 3 };
    const sung = (line: LyricLine, next: LyricLine | null, times: number[]) =>
      times.map(time => Math.round(getLyricLineProgress(line, next, time) * 100) / 100);
    return {
      words: sung(timed, null, [1.9, 2.25, 2.7, 3.2, 3.4]),
      sweep: sung(plain, { ...plain, t: 4 }, [1, 2.98, 5]),
      short: sung(plain, { ...plain, t: 2.5 }, [2.355]),
      last: sung(plain, null, [3.48]),
    };
  });
  expect(seen).toEqual({ words: [0, 0.2, 0.4, 0.8, 1], sweep: [0, 0.5, 1], short: [0.5], last: [0.5] });
});

test('the song plays: title, first line, next line, seek, pause, end', async ({ page }) => {
  await giveLyrics(page);
  // The wide blank in the title must not have it built anew in every frame.
  const title = await showLineAt(page, 1);
  expect(title).toMatchObject({ index: -2, text: '海 岸 - 潮' });
  expect(await showLineAt(page, 2)).toEqual(title);

  const first = await showLineAt(page, 9.96);
  expect(first).toMatchObject({ index: 0, text: '第0句 line', step: 0 });
  // From here on, one mesh carries the whole song.
  expect(await showLineAt(page, 12.5)).toMatchObject({ index: 1, step: 1, mesh: first.mesh });
  // The leaps of 29 lines ahead and 25 back, below, are both cut to a step of two, with the sign
  // giving the direction.
  expect(await showLineAt(page, 70)).toMatchObject({ index: 30, step: 2, mesh: first.mesh });
  expect(await showLineAt(page, 20)).toMatchObject({ index: 5, step: -2, mesh: first.mesh });

  // Ticks without running a stage update, so a line that has just been dismissed is still counted
  // as leaving.
  const state = () =>
    page.evaluate(() => (tickLyricsParticles(), [stageLyrics.currentIdx, stageLyrics.outgoing.length]));
  const leaveStage = () =>
    page.evaluate(() => {
      for (let i = 0; i < 90; i++) updateStageLyrics3D(1 / 60);
      return stageLyrics.outgoing.length;
    });
  expect(await leaveStage()).toBe(0); // the title
  await page.evaluate(() => {
    playing = false;
    Object.assign(audio!, { paused: true });
  });
  expect(await state()).toEqual([5, 0]);
  await page.evaluate(() => Object.assign(audio!, { ended: true }));
  expect(await state()).toEqual([-1, 1]);
  expect(await leaveStage()).toBe(0);
});

test('what is being built for the first line goes on, unless the listener jumps away from it', async ({ page }) => {
  await giveLyrics(page, { lines: 90, settings: { lyricDisplayMode: 'cinema' } });
  const lines = await page.evaluate(async () => {
    const buildAt = async (seconds: number) => {
      audio!.currentTime = seconds;
      // The tick comes before the first look at the build, so after a jump the old build can be
      // dropped before it is read. The short wait lets the page's timers run between ticks.
      do {
        tickLyricsParticles();
        await new Promise(done => setTimeout(done, 1));
      } while (!stageLyricPrewarm.build);
      return stageLyricPrewarm.build;
    };
    const first = await buildAt(1);
    scheduleStageLyricPrewarmForIndex(0, 'intro-first-line', 24);
    const goesOn = stageLyricPrewarm.build === first;
    const next = await buildAt(150);
    return [first.payload.trackIndex, goesOn, next.payload.trackIndex];
  });
  expect(lines).toEqual([0, true, 70]);
});

test('single lines swap; a new style redraws the shown one where it is', async ({ page }) => {
  await giveLyrics(page, { settings: { lyricDisplayMode: 'single' } });
  const first = await showLineAt(page, 10.5);
  const second = await showLineAt(page, 13);
  expect(second).toMatchObject({ index: 1, leaving: 1 });
  expect(second.mesh).not.toBe(first.mesh);

  const redrawn = await page.evaluate(() => {
    const before = stageLyrics.current;
    updateLyricMeshProgress(before, 0.6);
    refreshCurrentLyricStyle();
    const { current, group, outgoing } = stageLyrics;
    const { age, targetLyricProgress } = current!.userData;
    const seen = {
      isNew: current !== before,
      gone: !before!.parent,
      age,
      targetLyricProgress,
      leaving: outgoing.length,
    };
    clearStageLyrics();
    const meshes = group!.children.filter((child: THREE.Object3D) => child.userData.lyric).length;
    return { ...seen, meshes, index: stageLyrics.currentIdx };
  });
  expect(redrawn).toEqual({
    isNew: true,
    gone: true,
    age: 0.48,
    targetLyricProgress: 0.6,
    leaving: 1,
    meshes: 0,
    index: -1,
  });
});

test('another number of lines shows at once, not with the next line', async ({ page }) => {
  await giveLyrics(page, { settings: { lyricDisplayMode: 'cinema' } });
  await showLineAt(page, 20.5);
  const shown = await page.evaluate(() =>
    ['single', 'dual'].map(mode => {
      setLyricDisplayMode(mode);
      tickLyricsParticles();
      const { displayMode, usesTrack } = stageLyrics.current!.userData.lyric;
      return [displayMode, usesTrack, stageLyrics.currentIdx];
    }),
  );
  expect(shown).toEqual([
    ['single', false, 5],
    ['dual', true, 5],
  ]);
});

test('a long line stays inside a narrow picture', async ({ page }) => {
  await page.setViewportSize({ width: 390, height: 600 });
  await page.evaluate(() => {
    const text = 'And then forgets which way it meant to blow across the sleeping harbour';
    applyLyricsState([{ t: 10, duration: 4, text, charCount: text.length }], false, 'lrc-line', [], '');
  });
  await showLineAt(page, 11);
  const edges = await page.evaluate(() => {
    for (let i = 0; i < 90; i++) updateStageLyrics3D(1 / 60);
    const { mesh, lineMask, lineWorldW } = stageLyrics.current!.userData.lyric.rowLayers[0];
    mesh.updateWorldMatrix(true, false);
    // textMin and textMax are shares of the line's width, so 0.5 is its middle, at x = 0. After
    // projection the picture's edges are -1 and 1. The left end must also lie beyond -0.8, so a
    // text shrunk to a tiny size wouldn't pass.
    return [lineMask.textMin, lineMask.textMax].map(
      at => new THREE.Vector3((at - 0.5) * lineWorldW, 0, 0).applyMatrix4(mesh.matrixWorld).project(camera).x,
    );
  });
  expect(edges[0]).toBeGreaterThan(-1);
  expect(edges[0]).toBeLessThan(-0.8);
  expect(edges[1]).toBeLessThan(1);
});
