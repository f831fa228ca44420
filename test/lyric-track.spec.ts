/*
 * Browser tests of how a track of lyric rows grows, moves to another line and gains or loses its
 * glow. Before each test the row builder is replaced by a fake that notes its builds in rowBuilds,
 * while the page's own code decides which lines to build and when. The tests move the paused clock
 * and the target line, then compare the notes and the rows of the mesh on stage. Reading the notes
 * empties them, so the order of these calls decides which stretch of time an expectation covers.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

declare global {
  // The row builds, like "148-175 text 56": lines, whether with shadow and glow, and rows drawn. What of them was freed.
  var rowBuilds: string[];
  var freed: Set<THREE.Object3D>;
}

// A song of 200 translated lines, five shown, whose line 10 stands on a track of one page. Rows are empty planes that
// take a step each; time stands still unless a test runs it.
test.beforeEach(async ({ page }) => {
  await page.clock.install();
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    interface FakeBuild {
      rows: LyricRowLayer[];
      entries: StageLyricEntry[];
      textOnly: boolean;
    }
    const plane = () => new THREE.Mesh(new THREE.PlaneGeometry(), new THREE.MeshBasicMaterial());
    const makeRow = (entry: StageLyricEntry, textOnly: boolean) => {
      // A text-only row has neither a readability nor a glow mesh. That is how the tests tell lit
      // rows from plain ones.
      const effect = textOnly ? null : plane();
      const mesh = plane();
      return {
        mesh,
        mat: Object.assign(mesh.material, { uniforms: { uProgress: { value: 0 } } }),
        readability: effect,
        glow: effect && plane(),
        isTranslation: !!entry.translationLine,
        isPrimary: !entry.translationLine,
        lineIndex: entry.lineIndex,
        parentIndex: entry.parentIndex,
        virtualIndex: entry.translationLine
          ? lyricTranslationVirtualIndex(entry.parentIndex!)
          : lyricPrimaryVirtualIndex(entry.lineIndex!),
      } as unknown as LyricRowLayer;
    };
    Object.assign(window, {
      rowBuilds: [],
      freed: new Set(),
      // One frame is under way already.
      updateStageLyrics3D() {},
      tickLyricsParticles() {},
      disposeLyricMesh: (object?: THREE.Object3D | null) => object && freed.add(object),
      releaseLyricRowQuality() {},
      beginLyricRowLayerGroupBuild: (payload: StageLyricPayload): FakeBuild => {
        const { trackStart, trackEnd, trackTextOnly: textOnly, trackEntries: entries } = payload;
        rowBuilds.push(`${trackStart}-${trackEnd} ${textOnly ? 'text' : 'effects'} ${entries!.length}`);
        return { entries: entries!, textOnly, rows: [] };
      },
      // Makes the row for the next entry and returns true with the last one, so 56 entries take 56
      // steps. There must be at least one entry, as makeRow reads its fields.
      stepLyricRowLayerGroupBuild: (build: FakeBuild) => {
        const entry = build.entries[build.rows.length];
        build.rows.push(makeRow(entry, build.textOnly));
        return build.rows.length === build.entries.length;
      },
      finishLyricRowLayerGroupBuild: (build: FakeBuild) => ({ rows: build.rows, group: new THREE.Group() }),
      cancelLyricRowLayerGroupBuild: () => rowBuilds.push('cancelled'),
    });

    Object.assign(fx, { particleLyrics: true, lyricDisplayMode: 'cinema', lyricTranslationMode: 'multi' });
    lyricsLines = Array.from({ length: 200 }, (_, i) => ({
      t: 2 * i,
      duration: 2,
      text: `line ${i}`,
      charCount: 6,
      translation: `第${i}句`,
    }));
    const payload = buildStageLyricDisplayPayload(10, { lightweightTrack: true })!;
    const mesh = new THREE.Group() as LyricMesh;
    const target = lyricPrimaryVirtualIndex(10);
    const lyric = {
      usesTrack: true,
      displayMode: payload.mode,
      trackKey: payload.trackKey,
      trackTargetLineIndex: 10,
      trackTargetVirtualIndex: target,
      trackScrollOffset: target,
      lineWorldStep: 0.4,
      rowLayerGroup: new THREE.Group(),
      rowLayers: payload.trackEntries!.map(entry => makeRow(entry, false)),
    };
    // Rows lie 0.4 units apart per virtual index, with the target at height 0 and later rows below
    // it.
    for (const row of lyric.rowLayers) row.mesh.position.y = (target - row.virtualIndex) * 0.4;
    Object.assign(mesh.userData, { payload, lyric });
    // The mesh has to be the current one before its track starts to grow, as a build for a mesh
    // that is off the stage gets cancelled.
    stageLyrics.current = mesh;
    stageLyrics.currentIdx = 10;
    initializeStageLyricPersistentTrack(mesh, payload);
  });
  // pauseAt can only jump forward, and the clock has been running since it was installed. A minute
  // ahead leaves room for a slow load.
  await page.clock.pauseAt(Date.now() + 60_000);
});

const builds = (page: Page) => page.evaluate(() => rowBuilds.splice(0));

const seek = (page: Page, line: number) =>
  page.evaluate(index => setLyricTrackTarget(stageLyrics.current, buildStageLyricDisplayPayload(index)), line);

test('a page grows to the whole song, whose text stays when lines far away lose their glow', async ({ page }) => {
  await page.clock.runFor(10_000);
  const all = await builds(page);
  // The page held the lines 5 to 13. After the text ahead, the rest comes in chunks.
  expect(all.slice(0, 2)).toEqual(['2-36 text 52', '37-60 text 48']);
  // A 'cancelled' note has no "text" in it either, so this also shows that no build was broken
  // off.
  expect(all.filter(build => !/text/.test(build))).toEqual([]);

  const track = () =>
    page.evaluate(() => {
      const data = stageLyrics.current!.userData.lyric;
      const lit = data.rowLayers.filter(row => row.glow).map(row => row.lineIndex!);
      const ordered = data.rowLayers.every((row, i, rows) => !i || row.virtualIndex > rows[i - 1].virtualIndex);
      const span = [data.trackResidentStart, data.trackResidentEnd, data.trackResidentPrimaryCount];
      return { rows: data.rowLayers.length, ordered, span, lit: [Math.min(...lit), Math.max(...lit)] };
    });
  expect(await track()).toEqual({ rows: 400, ordered: true, span: [0, 199, 200], lit: [5, 13] });

  await page.evaluate(() => {
    stageLyrics.current!.userData.lyric.trackTargetLineIndex = 100;
    ensureStageLyricPersistentTrackRows(stageLyrics.current, 100);
  });
  await page.clock.runFor(1000);
  expect(await builds(page)).toEqual(['98-102 effects 10']);
  expect(await track()).toMatchObject({ rows: 400, lit: [98, 102] });
});

test('after a jump, the lines around it come first, and the line takes the stage once they have been drawn', async ({
  page,
}) => {
  await builds(page);
  await seek(page, 150);
  await page.clock.runFor(300);
  const near = () => stageLyrics.current!.userData.lyric.rowLayers.filter(row => row.lineIndex! >= 148).length;
  // Ten of the first build's 56 rows are on the track by now, so rows join in portions and don't
  // wait for the whole build.
  expect(await page.evaluate(near)).toBe(10);
  await page.clock.runFor(900);
  // The rest of the song waits until the jump has ended.
  expect(await builds(page)).toEqual(['cancelled', '148-175 text 56', '142-176 text 14', '148-152 effects 10']);
  const shown = await page.evaluate(() => {
    const mesh = stageLyrics.current!;
    const data = mesh.userData.lyric;
    updateLyricMeshProgress(mesh, 0.4);
    const before = data.trackTargetLineIndex;
    const rows = data.rowLayers.filter(row => Math.abs(row.lineIndex! - 150) <= 2);
    // The filter serves as a loop with a side effect: it asks for the commit, then marks one more
    // row as uploaded. Even the tenth request finds one row unmarked, so all are refused, and the
    // call after the loop goes through.
    const early = rows.filter(row => {
      const ready = commitStageLyricPersistentPendingTarget(mesh);
      row.renderLineUploaded = true;
      return ready;
    });
    commitStageLyricPersistentPendingTarget(mesh);
    const row = rows.find(each => each.isPrimary && each.lineIndex === 150)!;
    const sung = lyricShaderValues(row.mat)!.uProgress.value;

    // It doesn't pass 140 lines on its way there.
    const place = () => row.mesh.position.y / data.lineWorldStep + row.virtualIndex - data.trackScrollOffset;
    // How many slots the row stands off its proper height, 0 being none. Skipping lines has to
    // shift the scroll offset and the rows together, so that this lag stays as it was.
    const lag = place();
    skipFarLyricTrackLines(data);
    const linesLeft = Math.round((row.virtualIndex - data.trackScrollOffset) / lyricPrimarySlotStepValue());
    return { before, early: early.length, now: data.trackTargetLineIndex, sung, linesLeft, drift: place() - lag };
  });
  expect(shown).toEqual({ before: 10, early: 0, now: 150, sung: 0.4, linesLeft: 3, drift: expect.closeTo(0) });
});

test('a fast song gets its glow, too', async ({ page }) => {
  await page.clock.runFor(10_000);
  await builds(page);
  // The target moves on after 50 ms. A glow build under way must survive that, or a fast song
  // could cancel each one before it ends.
  for (let line = 60; line < 70; line++) {
    await page.evaluate(index => {
      stageLyrics.current!.userData.lyric.trackTargetLineIndex = index;
      ensureStageLyricPersistentTrackRows(stageLyrics.current, index);
    }, line);
    await page.clock.runFor(50);
  }
  const lit = await page.evaluate(() => stageLyrics.current!.userData.lyric.rowLayers.filter(row => row.glow).length);
  expect(lit).toBeGreaterThanOrEqual(10);
  expect(await builds(page)).not.toContain('cancelled');
});

test('while the progress bar is dragged, only the lines where it rests are built', async ({ page }) => {
  await page.evaluate(() => {
    cancelStageLyricResidentBuild();
    Object.assign(window, { isProgressDragPreviewActive: () => true });
  });
  await builds(page);
  for (let line = 100; line < 110; line++) await seek(page, line);
  expect(await builds(page)).toEqual([]);
  await page.clock.runFor(66);
  // The ten seeks went from 100 to 109 while time stood still. The build is for the last of them,
  // 109, with two lines on either side.
  expect(await builds(page)).toEqual(['107-111 text 10']);
  await page.clock.runFor(3000);
  expect(await builds(page)).toEqual(['103-115 text 16', '116-121 text 12', '107-111 effects 10']);
});

test('the line that a track was drawn for looks like the others later on', async ({ page }) => {
  // The reload does away with the fake functions, so real rows get built here.
  await page.reload();
  const looks = await page.evaluate(() => {
    Object.assign(fx, { lyricDisplayMode: 'cinema', lyricTranslationMode: 'multi' });
    lyricsLines = ['海', '山', '风'].map((text, t) => ({ t, duration: 1, text, charCount: 1, translation: 'sea' }));
    const payload = { ...buildStageLyricDisplayPayload(1, { lightweightTrack: true })!, trackTextOnly: true };
    const mesh = buildLyricMesh(payload);
    initializeStageLyricPersistentTrack(mesh, payload);
    return mesh.userData.lyric.rowLayers.map(({ isPrimary, fontScale, lineMask, targetAlpha }) => {
      const size = fontScale * lineMask.entries[0].scale;
      return `${isPrimary ? 'line' : 'translation'} ${size.toFixed(3)} ${targetAlpha.toFixed(3)}`;
    });
  });
  expect(looks).toHaveLength(6);
  expect(new Set(looks).size).toBe(2);
});

test('rows join where the track stands on the screen, and never a track that has left', async ({ page }) => {
  const joined = await page.evaluate(() => {
    cancelStageLyricResidentBuild();
    const data = stageLyrics.current!.userData.lyric;
    // The shown rows still stand half a slot above their places.
    for (const row of data.rowLayers) row.mesh.position.y += 0.2;
    startStageLyricResidentBuild(stageLyrics.current!, 20, 20, 20);
    return data.rowLayers.length;
  });
  await page.clock.runFor(100);
  const late = await page.evaluate(() => {
    const { rowLayers } = stageLyrics.current!.userData.lyric;
    const [shown, row] = [5, 20].map(line => rowLayers.find(each => each.isPrimary && each.lineIndex === line)!);
    return (shown.mesh.position.y - row.mesh.position.y) / (row.virtualIndex - shown.virtualIndex);
  });
  expect(late).toBeCloseTo(0.4);

  const left = await page.evaluate(() => {
    const mesh = stageLyrics.current!;
    const data = mesh.userData.lyric;
    cancelStageLyricResidentBuild();
    const rows = data.rowLayers.length;
    startStageLyricResidentBuild(mesh, 90, 90, 90);
    const job = stageLyricResidentBuild.job!;
    stageLyrics.current = new THREE.Group() as LyricMesh;
    // The job is run by hand after its mesh has left the stage. It has to cancel its build and
    // clear the job instead of adding rows to the old track.
    runStageLyricResidentBuild(job);
    return { added: data.rowLayers.length - rows, running: stageLyricResidentBuild.job, cancelled: rowBuilds.at(-1) };
  });
  expect(left).toEqual({ added: 0, running: null, cancelled: 'cancelled' });
  expect(joined).toBe(18);

  // New lyrics are there before their track.
  const grows = await page.evaluate(() => {
    const mesh = new THREE.Group() as LyricMesh;
    Object.assign(mesh.userData, { lyric: { trackPersistent: true, rowLayers: [] } });
    stageLyrics.current = mesh;
    invalidateStageLyricPayloadForNewLyrics();
    // Once the lyrics are replaced, the old mesh must not be extended with lines of the new song,
    // so the call returns false.
    return ensureStageLyricPersistentTrackRows(mesh, 3);
  });
  expect(grows).toBe(false);
});
