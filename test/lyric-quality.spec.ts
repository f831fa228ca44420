/*
 * Checks how the textures of lyric rows reach the graphics card, how sharper ones replace them
 * within a budget, and how a track scrolls to its line. The tests build real meshes and drive them
 * by hand: runFrame moves the time on, renews the upload budget, updates the rows of the given
 * meshes and closes the frame's choice, while runIdle carries out the idle work that was asked
 * for. As time moves only there, a test can compare the state before and after each frame.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

declare global {
  // A page of a song's track, around line 5.
  function makeTestTrack(): LyricMesh;
  // The next frame of the stage, for these meshes; and then a moment in which textures can be drawn.
  function runFrame(meshes: LyricMesh[], options?: LyricRowUpdateOptions): void;
  function runIdle(): void;
}

// Time is counted in frames, and a small machine draws small textures.
test.beforeEach(async ({ page }) => {
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    let now = 1e6;
    let idle: IdleRequestCallback[] = [];
    Object.assign(runtimeHardwareProfile, { balancedSpec: true, lowSpec: true });
    Object.assign(fx, { lyricDisplayMode: 'triple', lyricTranslationMode: 'current' });
    Object.assign(window, {
      lyricQualityNowMs: () => now,
      stageLyricShouldYieldToPendingInput: () => false,
      requestIdleCallback: (callback: IdleRequestCallback) => idle.push(callback),
      cancelIdleCallback: () => (idle = []),
      runIdle() {
        // Emptied before the callbacks run: what they ask for anew waits for the next runIdle, and
        // the loop ends.
        const due = idle;
        idle = [];
        for (const callback of due) callback({ didTimeout: false, timeRemaining: () => 40 });
      },
      makeTestTrack: () => buildLyricMesh(buildStageLyricDisplayPayload(5, { lightweightTrack: true })),
      runFrame(meshes: LyricMesh[], options: LyricRowUpdateOptions = {}) {
        now += 1000 / 60;
        // Once a frame and before the meshes, which share what it grants.
        resetLyricRenderUploadFrameBudget(true);
        meshes.forEach((mesh, i) => {
          // The lower number goes first, so the first mesh is served before the others.
          const rootPriority = i ? 1000 : 0;
          const { lyric } = mesh.userData;
          updateLyricRowLayers(lyric, { opacity: 1, rowGlow: 0.5, qualityRootPriority: rootPriority, ...options });
        });
        finalizeLyricQualitySelectionFrame();
      },
    });
    const lines = Array.from({ length: 60 }, (_, i) => ({
      t: 2 * i,
      duration: 2,
      text: `第${i}句`,
      charCount: 3,
      translation: `line ${i}`,
    }));
    applyLyricsState(lines, false, 'lrc-line', [], 'tlyric');
  });
});

test('a new track uploads one layer a frame, and its lines appear together', async ({ page }) => {
  const { order, most, dark, lit } = await page.evaluate(() => {
    const meshes = [makeTestTrack(), makeTestTrack()];
    const [first] = meshes.map(mesh => mesh.userData.lyric);
    // Gives a list with three places for each row, holding a name or something falsy. The places
    // stay the same from frame to frame, so two lists can be compared by index.
    const uploaded = () =>
      meshes.flatMap(({ userData }) =>
        userData.lyric.rowLayers.flatMap(row => [
          row.renderLineUploaded && row.text,
          row.renderReadabilityUploaded && `${row.text} shadow`,
          row.renderGlowUploaded && `${row.text} glow`,
        ]),
      );
    const opacities = () => first.rowLayers.map(row => getLyricTextureMaterialOpacity(row.mat));

    const order: string[] = [];
    let most = 0;
    let dark = 0;
    let lit: number[] = [];
    for (let frame = 0, before = uploaded(); frame < 60; frame++) {
      runFrame(meshes);
      const after = uploaded();
      const fresh = after.filter((layer, i) => layer && !before[i]) as string[];
      before = after;
      order.push(...fresh);
      most = Math.max(most, fresh.length);
      // Until the first mesh is ready, none of its texts may show at all, so the highest opacity
      // is kept. After that, the first frame with anything visible is taken, and must have the
      // whole group in it.
      if (!first.renderInitialTextReady) dark = Math.max(dark, ...opacities());
      else if (!lit.length) lit = opacities().filter(opacity => opacity > 0);
    }
    return { order, most, dark, lit: lit.length };
  });
  expect(most).toBe(1);
  expect(order.slice(0, 2)).toEqual(['第5句', 'line 5']);
  expect(order.indexOf('第5句 shadow')).toBeGreaterThan(order.indexOf('第6句'));
  expect(dark).toBe(0);
  // The line, its translation and its two neighbours.
  expect(lit).toBe(4);
});

test('the lit line gets sharper step by step, within the budget, and never softer in between', async ({ page }) => {
  const seen = await page.evaluate(() => {
    const mesh = makeTestTrack();
    const { lyric } = mesh.userData;
    const lineRow = lyric.rowLayers.find(row => row.lineIndex === 5 && row.isPrimary)!;
    const textures = new Set<THREE.Texture>();
    let mostSwaps = 0;
    let overBudget = 0;
    const widthsAt = (tier: number) => {
      setLyricTextureClarity(tier);
      // A set keeps the order in which widths first appear. It is new for each tier, so falling
      // back to 1024 px on the way from 2048 to 3072 would show as a third entry.
      const widths = new Set<number>();
      for (let frame = 0; frame < 300; frame++) {
        const before = lyric.rowLayers.map(lyricQualityCurrentMap);
        runFrame([mesh]);
        runIdle();
        const changed = lyric.rowLayers.filter(
          (row, i) => row.qualityTexture && lyricQualityCurrentMap(row) !== before[i],
        );
        for (const row of changed) textures.add(row.qualityTexture!);
        mostSwaps = Math.max(mostSwaps, changed.length);
        const { bytes, transitionBudgetUntil } = lyricQualityState;
        // Frames with a transition budget in force are left out. In the others, 0 or less means
        // that the textures keep within the tier's budget.
        if (!transitionBudgetUntil) overBudget = Math.max(overBudget, bytes - lyricQualityPoolBudgetBytes(tier));
        widths.add((lyricQualityCurrentMap(lineRow)!.image as HTMLCanvasElement).width);
      }
      return [...widths];
    };
    // The tiers follow each other on one mesh, and each starts with what the one before left. The
    // last goes back to 1, where the row's own 1024 px show from the first frame on.
    const widths = [2, 3, 1].map(widthsAt);
    // A released canvas is shrunk to a width of 1, and every sharper texture seen on the way has
    // to end like that.
    const isHeld = (texture: THREE.Texture) => (texture.image as HTMLCanvasElement).width > 1;
    const { bytes, residents, queue } = lyricQualityState;
    return {
      widths,
      mostSwaps,
      overBudget,
      textures: textures.size,
      left: [[...textures].filter(isHeld).length, bytes, residents.length, queue.length],
    };
  });
  expect(seen.widths).toEqual([[1024, 2048], [2048, 3072], [1024]]);
  expect(seen.mostSwaps).toBe(1);
  expect(seen.overBudget).toBeLessThanOrEqual(0);
  expect(seen.textures).toBeGreaterThan(5);
  expect(seen.left).toEqual([0, 0, 0, 0]);
});

test('a mesh that goes takes its sharper textures and their orders along', async ({ page }) => {
  const seen = await page.evaluate(() => {
    fx.lyricTextureClarity = 2;
    const [leaving, staying] = [makeTestTrack(), makeTestTrack()];
    for (let frame = 0; frame < 120; frame++) {
      runFrame([leaving, staying]);
      // Idle time is given only until the first sharper texture is there, so that the mesh leaves
      // with one held and others still waiting in the queue.
      if (!lyricQualityState.residents.length) runIdle();
    }
    // Kept here, since the list of residents is empty after the disposal.
    const sharp = lyricQualityState.residents.map(row => row.qualityTexture!);
    const before = [sharp.length, lyricQualityState.queue.length > 0];
    disposeLyricMesh(leaving);
    const { bytes, residents, queue } = lyricQualityState;
    const after = [bytes, residents.length, queue.filter(job => job.data === leaving.userData.lyric).length];
    for (let frame = 0; frame < 200; frame++) {
      runFrame([staying]);
      runIdle();
    }
    const owners = lyricQualityState.residents.map(row => staying.userData.lyric.rowLayers.includes(row));
    return { before, after, freed: sharp.map(({ image }) => (image as HTMLCanvasElement).width), owners };
  });
  expect(seen).toEqual({ before: [1, true], after: [0, 0, 0], freed: [1], owners: [true, true, true, true] });
});

test('the scroll follows its line: pages jump far, the whole song never does', async ({ page }) => {
  const seen = await page.evaluate(() => {
    fx.lyricTranslationMode = 'off';
    const mesh = makeTestTrack();
    const { lyric } = mesh.userData;
    const scrolled = (distance: number, state: Partial<LyricMeshData>, options: LyricRowUpdateOptions = {}) => {
      // Each case starts again from a scroll of 5 with a radius of 3, unless its own state says
      // otherwise; the result is the way covered in one frame.
      Object.assign(lyric, { trackScrollOffset: 5, trackVisibleRadius: 3, trackPersistent: false }, state);
      runFrame([mesh], { targetLineIndex: 5 + distance, targetVirtualIndex: 5 + distance, ease: 0.16, ...options });
      return +(lyric.trackScrollOffset - 5).toFixed(3);
    };
    const wholeSong = { trackPersistent: true, trackScrollPrimed: true };
    const steps = {
      near: scrolled(5, {}),
      far: scrolled(6, {}),
      lost: scrolled(1, { trackScrollOffset: NaN }),
      dragged: scrolled(6, {}, { previewMotionLock: true }),
      slowFrame: scrolled(1, {}, { deltaTime: 0.1 }),
      wholeSong: scrolled(30, wholeSong),
    };
    // While the user drags far ahead, the lines that pass are lit.
    lyric.rowLayers.forEach(row => (row.mesh.position.y = (7 - row.virtualIndex) * lyric.lineWorldStep));
    scrolled(30, wholeSong, { previewMotionLock: true });
    return { steps, lit: lyric.rowLayers.filter(row => row.isActive).map(row => row.text) };
  });
  // A frame covers 0.1856 of the way, so 5 lines give 0.928. At 6 lines the scroll jumps, except
  // while dragging, where it covers 1.114. A frame of 0.1 s counts as three: 1 - 0.8144 ** 3 is
  // 0.46. The whole song would cover 5.568 of its 30 lines, but is held at 0.68.
  const ease = 1.16 * 0.16;
  expect(seen.steps).toEqual({
    near: +(5 * ease).toFixed(3),
    far: 6,
    lost: 1,
    dragged: +(6 * ease).toFixed(3),
    slowFrame: +(1 - (1 - ease) ** 3).toFixed(3),
    wholeSong: 0.68,
  });
  expect(seen.lit).toEqual(['第7句']);
});

test('a jump to far lines, too, sends one texture a frame to the graphics card', async ({ page }) => {
  const { most, shown } = await page.evaluate(() => {
    applyLyricsState(lyricsLines.slice(0, 12), false, 'lrc-line', [], 'tlyric');
    const mesh = buildLyricMesh(buildStageLyricDisplayPayload(1));
    const { lyric } = mesh.userData;
    lyric.trackPersistent = true;
    const textureOf = (plane: LyricPlane) => lyricShaderValues(plane.material)!.uMap.value as THREE.Texture;
    const planesOf = (rows: LyricRowLayer[]) =>
      rows.flatMap(row => [row.mesh, row.readability, row.glow]).filter(plane => !!plane);
    let most = 0;
    const run = (frames: number) => {
      for (; frames > 0; frames--) {
        // renderer.properties knows a texture once it has been sent. Those missing before the
        // frame and known after it are the ones that this frame has sent.
        const waiting = planesOf(lyric.rowLayers)
          .map(textureOf)
          .filter(texture => !renderer.properties.has(texture));
        runFrame([mesh]);
        // The picture has whatever is visible in it sent.
        const drawn = planesOf(lyric.rowLayers.filter(row => row.renderWindowActive)).filter(plane => plane.visible);
        // No picture is drawn in this test, so this sends what one would send; rows made visible
        // before their turn would push the count above 1.
        for (const plane of drawn) renderer.initTexture(textureOf(plane));
        most = Math.max(most, waiting.filter(texture => renderer.properties.has(texture)).length);
      }
    };
    run(80);
    lyric.trackTargetLineIndex = 9;
    lyric.trackTargetVirtualIndex = lyricPrimaryVirtualIndex(9);
    run(30);
    return { most, shown: lyric.rowLayers.filter(row => row.mesh.visible && row.isPrimary).map(row => row.lineIndex) };
  });
  expect(most).toBe(1);
  // The target line and its two neighbours show, and 30 frames are enough to have their texts
  // sent.
  expect(shown).toEqual([8, 9, 10]);
});
