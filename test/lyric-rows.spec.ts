/*
 * Checks where lyric rows stand, how a group of them is built in phases, and how their glow and
 * plain text come out. The placing functions are called with plain numbers and compared with
 * distances worked out in the test. Groups go through begin, then step until it returns true, then
 * finish, or through cancel halfway, after which nothing may be left. The last two tests measure
 * the geometry of a glow and read back the pixels of a rendered row material.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.beforeEach(async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    Object.assign(window, { animate: () => {} });
    Object.assign(fx, { lyricFont: 'sans', lyricContextSpread: 1, lyricTranslationMode: 'dual' });
    // Line 2 is the only one without a translation.
    const texts = ['夜の海に', '海浪把旧日的名字写在沙滩', 'AVA, To Wave', '바람이 불어오는 곳', '短'];
    const lines = texts.map((text, i) => ({
      t: 10 + 2 * i,
      duration: 2,
      text,
      charCount: text.length,
      translation: i === 2 ? '' : `translation ${i}`,
    }));
    applyLyricsState(lines, false, 'lrc-line', [], 'tlyric');
  });
});

test('rows keep their distances, whether they stand on the track of a song or in a window', async ({ page }) => {
  const places = await page.evaluate(() => {
    const gap = lyricTranslationVisualGapValue();
    const [line, translation] = [0.5, 0.4];
    const translationOf = (parentIndex: number) => ({ translationLine: true, parentIndex, lineIndex: parentIndex });
    const focus = lyricPrimaryVirtualIndex(1);
    const onTrack = (place: LyricRowPlace) =>
      lyricTranslationAnchoredY(place, 0, focus, line, translation, focus, 0, false, true);
    const current = { translationLine: true, parentRole: 'current' };
    const between = (lyricPrimaryVirtualIndex(2) + lyricPrimaryVirtualIndex(3)) / 2;
    return {
      // Each as a difference to what the eye expects.
      ownTranslation: onTrack(translationOf(1)) + gap * translation,
      nextTranslation: onTrack(translationOf(3)) + (lyricPrimaryVirtualIndex(3) - focus) * line + gap * translation,
      rowLikeEntry:
        lyricRowVirtualIndex({ isTranslation: true, parentIndex: 3, lineIndex: 3 }) -
        lyricRowVirtualIndex(translationOf(3)),
      windowTranslation: lyricTranslationAnchoredY(current, 3, 2, line, translation) + gap * translation,
      windowSlots: [lyricLayerVirtualIndex(current, 3, 2, false) - gap, lyricLayerVirtualIndex({}, 3, 2, false)],
      steps: [0, 1, 9].map(worldH => lyricTrackLineStepWorld(null, worldH).toFixed(3)),
      planes: [1024, 2048, 6144, 9000].map(logicalWidth => lyricRowLogicalWorldWidth({ logicalWidth }, 6)),
      nearest: [between, 999, -5, NaN].map(at => lyricNearestPrimaryLineIndexForVirtual(at, 4)),
      dual: [4, 5, 6, 7, null].filter(index => lyricLineAllowedForDisplayMode(index, 5, 'dual')),
      cinema: [2, 3, 7, 8].filter(index => lyricLineAllowedForDisplayMode(index, 5, 'cinema')),
    };
  });
  for (const key of ['ownTranslation', 'nextTranslation', 'rowLikeEntry', 'windowTranslation'] as const) {
    expect(places[key], key).toBeCloseTo(0, 9);
  }
  // The translation of the current line goes by the active slot, 2, plus the gap, and not by its
  // own 3. Line steps run from 0.22 for no height to 0.94 for 9. A plane is 6 wide up to 2048 px,
  // and 18 at 6144 as well as at 9000. Halfway between two lines the earlier one is nearest.
  expect(places).toMatchObject({
    windowSlots: [2, 3],
    steps: ['0.220', '0.353', '0.940'],
    planes: [6, 6, 18, 18],
    nearest: [2, 4, 0, 4],
    dual: [5, 6, null],
    cinema: [3, 7],
  });
});

// Builds the rows phase by phase and tells what came of it.
function buildRows(page: Page, payload: Partial<StageLyricPayloadDraft>) {
  return page.evaluate(given => {
    const track = lyricsLines.flatMap(({ text, translation }, lineIndex) => [
      { text, lineIndex },
      { text: translation!, lineIndex, parentIndex: lineIndex, translationLine: true },
    ]);
    // trackEntries comes after the given fields and is filled only for payloads with a trackIndex;
    // the others get their rows from entries.
    const draft = { entries: ['海'], ...given, trackEntries: given.trackIndex === undefined ? null : track };
    const mask = { fontSize: 128, lineHeight: 128, height: 384 };
    const build = beginLyricRowLayerGroupBuild(draft, mask, 6.1, 1.14, stageLyrics.palette, lyricMotionProfile());
    // Starts at 1 because the call that returns true doesn't enter the loop body. A limit of 0
    // still does one phase a call, so steps and phases are equal.
    let steps = 1;
    while (!stepLyricRowLayerGroupBuild(build, 0)) steps++;
    const { group, contextGroup, rows, activeMesh, trackTargetLineIndex } = finishLyricRowLayerGroupBuild(build)!;
    const planes = rows.flatMap(({ mesh, readability, glow }) => [mesh, readability, glow].filter(plane => !!plane));
    return {
      phases: [steps, build.completedPhases, build.totalPhases],
      rows: rows.map(({ text, readability, glow }) => `${text}${readability ? ' shadow' : ''}${glow ? ' glow' : ''}`),
      orders: rows.map(({ mesh }) => Number(mesh.renderOrder.toFixed(3))),
      active: [rows.findIndex(row => row.mesh === activeMesh), trackTargetLineIndex],
      activeStandsInFront: activeMesh?.parent === group,
      context: contextGroup.children.length,
      shown: planes.filter(plane => plane.visible).length,
    };
  }, payload);
}

test('a window of lines is built hidden, one piece of drawing at a time', async ({ page }) => {
  const translation = { text: 'sea', translationLine: true };
  // 17 phases for each row with shadow and glow make 51. The larger order is drawn later, so the
  // active line lies over its neighbours.
  expect(await buildRows(page, { mode: 'triple', entries: ['山', '海', '风'], activeLine: 1 })).toEqual({
    phases: [51, 51, 51],
    rows: ['山 shadow glow', '海 shadow glow', '风 shadow glow'],
    orders: [42.585, 43.4, 42.585],
    active: [1, 1],
    activeStandsInFront: true,
    context: 2,
    shown: 0,
  });
  // Only the translation of the shown line glows.
  const translated = [{ text: '海' }, { ...translation, parentRole: 'current' as const }, '风', translation];
  // Three rows with a glow take 51 phases, and the row with only a shadow adds 6.
  expect(await buildRows(page, { mode: 'triple', entries: translated })).toMatchObject({
    phases: [57, 57, 57],
    rows: ['海 shadow glow', 'sea shadow glow', '风 shadow glow', 'sea shadow'],
  });
});

test('the rows of a track stand for its lines, and can be built as text alone', async ({ page }) => {
  const track = { mode: 'triple', trackIndex: 3, trackTextOnly: true };
  const rows = ['夜の海に', 'translation 0', '海浪把旧日的名字写在沙滩', 'translation 1', 'AVA, To Wave'];
  rows.push('바람이 불어오는 곳', 'translation 3', '短', 'translation 4');
  expect(await buildRows(page, track)).toMatchObject({ phases: [9, 9, 9], rows, active: [5, 3], shown: 0 });
  // Single mode passes over the track and builds from entries. With no entries, below, finishing
  // still gives a bundle, but without an active mesh.
  expect(await buildRows(page, { ...track, mode: 'single' })).toMatchObject({ rows: ['海'] });
  expect(await buildRows(page, { entries: [] })).toMatchObject({ phases: [1, 0, 0], rows: [], active: [-1, 0] });
});

test('a cancelled build frees what it was drawing', async ({ page }) => {
  const left = await page.evaluate(async () => {
    const entries = ['海', '风'];
    const mask = { fontSize: 128, lineHeight: 128 };
    const build = beginLyricRowLayerGroupBuild({ entries }, mask, 6, 1, stageLyrics.palette, lyricMotionProfile());
    // The second row's glow is half done.
    stepLyricRowLayerGroupBuild(build, 17 + 8);
    const { canvas } = build.pendingRow!.glowBuild!;
    // 17 phases finish the first row; the other 8 give the second its text and shadow and get into
    // its glow. So there are five textures, three and two.
    const textures = build.root!.getObjectsByProperty('type', 'Mesh').map(plane => {
      const { uMap } = ((plane as LyricPlane).material as THREE.ShaderMaterial).uniforms;
      return uMap.value as THREE.Texture;
    });
    let freed = 0;
    // The listeners go on before the cancelling, and the queue is waited for afterwards, since
    // textures aren't all disposed of within the call.
    for (const texture of textures) texture.addEventListener('dispose', () => freed++);
    cancelLyricRowLayerGroupBuild(build);
    await until(() => !lyricDisposeQueue.length);
    return {
      canvas: [canvas.width, canvas.height],
      textures: [textures.length, freed],
      goesOn: !stepLyricRowLayerGroupBuild(build, 9),
      bundle: finishLyricRowLayerGroupBuild(build),
    };
  });
  // goesOn is false because a further step reports the build as done; finishing it then gives null
  // instead of half a group.
  expect(left).toEqual({ canvas: [1, 1], textures: [5, 5], goesOn: false, bundle: null });
});

test('the text inside a glow lies right behind that of its row, however long the line is', async ({ page }) => {
  const widths = await page.evaluate(() =>
    ['短', '海浪把旧日的名字写在沙滩', 'A line that nobody could sing in one breath, '.repeat(3)].map(text => {
      const lineMask = makeLyricLineMask({ text, role: 'context', alpha: 1, scale: 1 }, { fontSize: 128 });
      const rowW = lyricRowLogicalWorldWidth(lineMask, 6.1);
      const { mesh, mat } = makeLyricRowGlowMesh({ text, lineMask, baseY: 0, baseZ: 0 }, stageLyrics.palette, rowW)!;
      const { width, textWidth } = (mat as THREE.ShaderMaterial).uniforms.uMap.value.userData;
      const { uv } = mesh.geometry.attributes;
      // The plane may show only a part of its texture, so its width is divided by the span of u: a
      // plane 3 wide from 0.25 to 0.75 belongs to a texture 6 wide. Vertices 0 and 1 are its upper
      // corners.
      const textureW = mesh.geometry.parameters.width / (uv.getX(1) - uv.getX(0));
      return [(textureW * textWidth) / width, (rowW * lineMask.activeTextWidth) / lineMask.width];
    }),
  );
  for (const [glow, text] of widths) expect(glow / text).toBeCloseTo(1, 2);
});

test('plain row text reads from left to right from behind, too, and has the colour of its material', async ({
  page,
}) => {
  const pixels = await page.evaluate(() => {
    // Half a texture: something on the left, nothing on the right. Its own colour doesn't matter.
    const map = new THREE.DataTexture(new Uint8Array([0, 255, 0, 255, 0, 255, 0, 0]), 2, 1);
    map.needsUpdate = true;
    const material = makeLyricBackfaceReadableMaterial({ map, color: '#ff0000', opacity: 1 });
    // Fills the camera's view, so that each half of the texture lands on one of the target's two
    // pixels.
    const plane = new THREE.Mesh(new THREE.PlaneGeometry(2, 2), material);
    const target = new THREE.WebGLRenderTarget(2, 1);
    const camera = new THREE.OrthographicCamera(-1, 1, 1, -1, 0, 2);
    camera.position.z = 1;
    return [0, Math.PI].map(turn => {
      // Half a turn shows the back of the plane. An ordinary double-sided material would show the
      // text mirrored there, with the red pixel on the right.
      plane.rotation.y = turn;
      renderer.setRenderTarget(target);
      renderer.setClearColor('#000000', 1);
      renderer.clear();
      renderer.render(plane, camera);
      const seen = new Uint8Array(8);
      renderer.readRenderTargetPixels(target, 0, 0, 2, 1, seen);
      renderer.setRenderTarget(null);
      return [...seen.slice(0, 3), ...seen.slice(4, 7)];
    });
  });
  expect(pixels).toEqual([
    [255, 0, 0, 0, 0, 0],
    [255, 0, 0, 0, 0, 0],
  ]);
});
