import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test.beforeEach(async ({ page }) => {
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    Object.assign(fx, { lyricDisplayMode: 'cinema', lyricTranslationMode: 'multi', lyricGlowParticles: false });
    lyricsLines = Array.from({ length: 12 }, (_, i) => ({
      t: 2 * i,
      duration: 2,
      text: `把月光还给海 ${'啦'.repeat(i)}`,
      translation: i % 3 ? `line ${i}` : '',
      charCount: 1,
    }));
  });
});

test('a build in steps gives the same mesh as one in a single go', async ({ page }) => {
  const meshes = await page.evaluate(() => {
    // All that shows, as far as it isn't left to chance.
    const describe = (object: THREE.Object3D): unknown => {
      // Groups in the tree have neither material nor geometry, hence the partial type and the
      // optional reads below.
      const { material, geometry } = object as Partial<THREE.Mesh>;
      const texture = lyricShaderValues(material as THREE.Material)?.uMap?.value;
      const isDust = object instanceof THREE.Points;
      // An object without a parent reports null as its place, so a detached root is not compared
      // by position.
      return {
        type: object.type,
        order: object.renderOrder,
        visible: object.visible,
        at: object.parent && object.position.toArray(),
        scale: object.scale.x,
        points: geometry?.attributes.position.count,
        size: isDust ? null : (geometry as THREE.PlaneGeometry | undefined)?.parameters,
        raster: texture && [texture.image?.width, texture.image?.height, !!texture.userData.__vorlaneDisposed],
        children: object.children.map(describe),
      };
    };
    const payload = buildStageLyricDisplayPayload(5)!;
    const state = beginCooperativeLyricMeshBuild(payload);
    // Finishing too soon has to give null and leave the state usable, since the same state is
    // stepped on below.
    const early = finishCooperativeLyricMeshBuild(state);
    // The call that returns true ends the loop uncounted, so counting starts at 1: three calls
    // answering false, false, true give 3.
    let steps = 1;
    while (!stepCooperativeLyricMeshBuild(state, 1, 4)) steps++;
    const { totalPhases, completedPhases } = state;
    const inSteps = finishCooperativeLyricMeshBuild(state)!;
    const again = finishCooperativeLyricMeshBuild(state);
    const atOnce = buildLyricMesh(payload);
    const look = (mesh: LyricMesh) => {
      const { mask, activeMask, sparks, rowLayers, basePositions, ...data } = mesh.userData.lyric;
      // typeof null is "object" too, so this keeps only primitives and functions. The active row's
      // mesh drops out here and is compared by identity instead.
      const plain = Object.entries(data).filter(([, value]) => typeof value !== 'object');
      return {
        tree: describe(mesh),
        data: Object.fromEntries(plain),
        active: data.activeRowMesh === rowLayers.find(row => row.isActive)?.mesh,
      };
    };
    return { early, again, steps, totalPhases, completedPhases, inSteps: look(inSteps), atOnce: look(atOnce) };
  });
  expect(meshes.inSteps).toEqual(meshes.atOnce);
  // Equality alone would also hold for two meshes that are wrong in the same way, so some values
  // are pinned. The track ends at 11, the last index of twelve lines.
  expect(meshes.inSteps).toMatchObject({
    active: true,
    data: { usesTrack: true, trackTargetLineIndex: 5, trackEnd: 11 },
  });
  expect(meshes).toMatchObject({ early: null, again: null });
  // The last phase is the one that puts the mesh together.
  expect([meshes.steps, meshes.completedPhases]).toEqual([meshes.totalPhases - 1, meshes.totalPhases - 1]);
});

test('whatever becomes of a build, its textures are freed', async ({ page }) => {
  const left = await page.evaluate(async () => {
    const textures = new Set<THREE.Texture>();
    // The original has to be taken before window is changed, or the replacement would call itself.
    const make = makeLyricCanvasTexture;
    Object.assign(window, {
      makeLyricCanvasTexture(canvas: HTMLCanvasElement) {
        const texture = make(canvas);
        // A texture is in the set from its creation until its dispose event, so the size of the
        // set is the number still held.
        textures.add(texture);
        texture.addEventListener('dispose', () => textures.delete(texture));
        return texture;
      },
    });
    const leftAfter = async (end: () => void) => {
      end();
      // Disposal goes through a queue, so counting right after the call would still find textures
      // waiting there.
      await until(() => !lyricDisposeQueue.length);
      return textures.size;
    };
    lyricsLines = lyricsLines.slice(0, 2);
    const payload = buildStageLyricDisplayPayload(1)!;
    const buildUntil = (phase: string) => {
      const state = beginCooperativeLyricMeshBuild(payload);
      // A phase name that never comes up lets the loop run to the end of the build. A renamed
      // phase would thus quietly test a completed build instead of a partial one.
      while (!stepCooperativeLyricMeshBuild(state) && state.lastPhase !== phase);
      return state;
    };

    const cancelled: number[] = [];
    for (const phase of [
      'layout-entry',
      'row-base-mask',
      'row-line',
      'row-readability-shadow-mid',
      'row-glow-radial-2',
      'end',
    ]) {
      const state = buildUntil(phase);
      cancelled.push(await leftAfter(() => cancelCooperativeLyricMeshBuild(state)));
      // A cancelled build must report itself as done, so that a stepping loop ends, and must hand
      // out no mesh. Otherwise the extra -1 makes the list longer than expected.
      if (!stepCooperativeLyricMeshBuild(state) || finishCooperativeLyricMeshBuild(state)) cancelled.push(-1);
    }
    const shown = await leftAfter(() => disposeLyricMesh(finishCooperativeLyricMeshBuild(buildUntil('end'))));
    const atOnce = await leftAfter(() => disposeLyricMesh(buildLyricMesh(payload)));

    const broken = buildUntil('end');
    // This replacement stays for the rest of the page's life, so the failing case comes last. The
    // steps are already through, which leaves the throw to the finish call.
    Object.assign(window, { makeLyricSparks: () => JSON.parse('!') });
    let error = '';
    const failed = await leftAfter(() => {
      try {
        finishCooperativeLyricMeshBuild(broken);
      } catch (thrown) {
        error = (thrown as Error).name;
      }
    });
    return { cancelled, shown, atOnce, failed, error, isOver: broken.cancelled };
  });
  expect(left).toEqual({
    cancelled: [0, 0, 0, 0, 0, 0],
    shown: 0,
    atOnce: 0,
    failed: 0,
    error: 'SyntaxError',
    isOver: true,
  });
});

// [lines from the line before, height above the resting place in line steps, direction]
const entrances = [
  ['cinema', 0, 0, 0],
  ['cinema', 1, -1, -1],
  ['cinema', -2, 1, 1],
  ['single', 1, 0, 0],
] as const;

test('lines rise or sink into place; a single line appears where it stays', async ({ page }) => {
  const placed = await page.evaluate(
    cases =>
      cases.map(([mode, lineStep]) => {
        fx.lyricDisplayMode = mode;
        stageLyrics.transitionLineStep = lineStep;
        const { position, userData } = buildLyricMesh(buildStageLyricDisplayPayload(5));
        const rise = (position.y - 0.2) / userData.lyric.lineWorldStep;
        // Rounding a tiny negative rise gives -0, which toEqual tells apart from 0; "|| 0" evens
        // that out. A jump of -2 lines still rises by one line step only.
        return [mode, lineStep, Math.round(rise * 1000) / 1000 || 0, userData.enterDirection];
      }),
    entrances,
  );
  expect(placed).toEqual(entrances);
});

test('a mesh enters faint, its other lines fainter still', async ({ page }) => {
  const opacities = await page.evaluate(() => {
    const mesh = buildLyricMesh(buildStageLyricDisplayPayload(5));
    const { rowLayers, textMat } = mesh.userData.lyric;
    const other = rowLayers.find(row => row.isPrimary && !row.isActive)!;
    // A fixed target makes the expected numbers independent of the layout: the row gets 0.31 and
    // its readability material 0.19 of the mesh's opacity, so 0.34 gives 0.1054 and 0.0646.
    other.targetAlpha = 0.5;
    // The same mesh is primed four times, so 0.34 after two zeros also shows that a call doesn't
    // build on the previous one. 1 is capped at 0.72.
    return [1, -1, NaN, 0.34].map(amount => {
      primeLyricMeshOpacity(mesh, amount);
      const shown = [textMat, other.mat, other.readabilityMat].map(getLyricTextureMaterialOpacity);
      return [mesh.userData.lyric.globalOpacity!, ...shown].map(value => Number(value.toFixed(4)));
    });
  });
  expect(opacities).toEqual([
    [0.72, 0.72, 0.2232, 0.1368],
    [0, 0, 0, 0],
    [0, 0, 0, 0],
    [0.34, 0.34, 0.1054, 0.0646],
  ]);
});

test('a track without a row for its line shows the text all the same', async ({ page }) => {
  const shown = await page.evaluate(() => {
    const payload = buildStageLyricDisplayPayload(5)!;
    const trackEntries = payload.trackEntries!.filter(entry => entry.lineIndex !== 5);
    const { lyric } = buildLyricMesh({ ...payload, trackEntries }).userData;
    const { activeRowMesh: plane, textMat, rowLayerGroup, activeMask } = lyric;
    // The second half matters: without it, two missing textures would count as equal.
    const sameText = lyricShaderValues(textMat)?.uMap.value === activeMask?.texture && !!activeMask?.texture;
    return [plane.renderOrder, plane.visible, plane.parent === rowLayerGroup, plane.material === textMat, sameText];
  });
  expect(shown).toEqual([43.4, true, true, true, true]);
});
