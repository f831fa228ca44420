/*
 * Checks the stage lyrics' settings and helpers one by one in a real page: row spacing, display
 * modes and motion styles, imported fonts, letter spacing, the stone print, mesh disposal and the
 * fit to the camera. Each test opens its own player through one helper, which also puts an empty
 * function in place of the page's animate. The tests then set the shared fx, stage and camera
 * globals, call the player's functions directly and return plain values to compare. Because those
 * globals keep their last value, the order of calls within a test matters.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { wideFont } from './wide-font';

async function openStill(page: Page, storage?: Record<string, string>) {
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page, { storage });
  // With animate emptied, calls that look it up by name change nothing between a test's own steps.
  // void keeps evaluate from trying to send the whole window back.
  await page.evaluate(() => void Object.assign(window, { animate: () => {} }));
}

test('rows keep apart by the translations of the song that plays', async ({ page }) => {
  await openStill(page);
  const at = await page.evaluate(() => {
    // "t" has a translation, "-" has none.
    const play = (pattern: string) => {
      lyricsLines = [...pattern].map(
        (mark, t) => ({ t, text: 'line', translation: mark === 't' ? 'Zeile' : '' }) as LyricLine,
      );
      return [0, 3, 6].map(lyricPrimaryVirtualIndex);
    };
    Object.assign(fx, { lyricTranslationMode: 'multi', lyricTranslationGap: 0.92, lyricTranslationScale: 0.65 });
    // A step between two lines is wide as soon as either of them has a translation. In "t--t--t"
    // the way from 0 to 3 is wide, narrow, wide, and from 3 to 6 the same again.
    const songs = ['ttttttt', 't-----t', 't--t--t', '-------'].map(play);
    // From here on the song is still the last pattern, the one without translations.
    fx.lyricContextSpread = 0.6;
    const tighter = lyricPrimaryVirtualIndex(3);
    const gap = lyricTranslationVirtualIndex(3) - tighter;
    // Index -2 lies before the song, where wide steps are expected although the current song has
    // no translations.
    const before = lyricPrimaryVirtualIndex(-2);
    fx.lyricTranslationMode = 'off';
    return { songs, tighter, gap, before, off: [-2, 5].map(lyricPrimaryVirtualIndex) };
  });
  const gap = 0.98 + 0.64 * 0.36;
  const wide = gap + 0.82 + 0.65 * 0.14;
  const narrow = 1.04 + 0.096;
  [
    [0, 3 * wide, 6 * wide],
    [0, wide + 2 * narrow, 2 * wide + 4 * narrow],
    [0, 2 * wide + narrow, 4 * wide + 2 * narrow],
    [0, 3 * narrow, 6 * narrow],
  ].forEach((song, i) => song.forEach((place, k) => expect(at.songs[i][k]).toBeCloseTo(place)));
  // The tighter spread brings three narrow steps down from 3.408 to 3, one whole step per line.
  expect(at.tighter).toBeCloseTo(3);
  expect(at.gap).toBeCloseTo(gap);
  expect(at.before).toBeCloseTo(-2 * wide);
  expect(at.off).toEqual([-2, 5]);
});

test('each mode shows its lines, each style moves in its own way', async ({ page }) => {
  await openStill(page);
  const seen = await page.evaluate(() => {
    // The comma sets the count first and then returns the offsets, so each count in the list is in
    // force for its own result.
    const custom = (count: any) => ((fx.lyricCustomLineCount = count), lyricDisplayOffsetsForMode('custom'));
    const profile = (style: any, soft: number) => {
      Object.assign(fx, { lyricMotionStyle: style, lyricMotionSoftness: soft, lyricGlitchIntensity: 1.5 });
      return lyricMotionProfile();
    };
    return {
      modes: ['single', 'dual', 'triple', 'cinema', 'unknown'].map(lyricDisplayOffsetsForMode),
      custom: [0, 2, 10, 11, 'many'].map(count => custom(count)),
      shine: profile('shine', 1.2),
      float: profile('unknown', 0),
      glitch: profile('glitch', 1),
    };
  });
  expect(seen.modes).toEqual([[0], [0, 1], [-1, 0, 1], [-2, -1, 0, 1, 2], [0]]);
  // An even number of lines puts the extra one before the current line, so ten run from -5 to 4. A
  // count of 0 still shows one line, while 11 and text that is no number end up at ten.
  const ten = [-5, -4, -3, -2, -1, 0, 1, 2, 3, 4];
  expect(seen.custom).toEqual([[0], [-1, 0], ten, ten, ten]);
  // The glitch intensity of 1.5 is set for all three styles but must show up in the glitch style
  // alone.
  expect(seen.shine).toMatchObject({ glitch: 0, glitchRate: 1, glitchCameraBind: false, glowLift: 1.3 });
  expect(seen.shine.enter).toBeCloseTo(0.6);
  expect(seen.shine.progressEase).toBeCloseTo((0.18 * 1.02) / 1.2);
  expect(seen.float).toMatchObject({ style: 'float', floatAmp: 1.45 });
  // A softness of 0 counts as 0.35, which keeps the division finite: 0.18 * 0.66 / 0.35 is about
  // 0.339.
  expect(seen.float.progressEase).toBeCloseTo((0.18 * 0.66) / 0.35);
  expect(seen.glitch).toMatchObject({ glitch: 1.5, glitchCameraBind: true });
  expect(seen.glitch.glowLift).toBeCloseTo(1.23);
});

test('an imported font is there again after a restart, and unusable ones are left out', async ({ page }) => {
  const font = (id: string, more = {}) => ({
    id,
    name: 'My_Font--2.0 Bold',
    dataUrl: `data:font/woff;base64,${wideFont}`,
    ...more,
  });
  // One reason each: no object at all, an id without a usable character, a type that is no font,
  // and data that doesn't stay base64 to its end.
  const unusable = [
    null,
    font('!?'),
    font('text', { dataUrl: 'data:text/plain;base64,AAAA' }),
    font('outside', { dataUrl: 'data:font/woff;base64,AAAA"), url("https://example.com/a.woff' }),
  ];
  // Twelve entries are stored. Four are dropped as unusable and six is the limit for the rest, so
  // "f" and "g" fall off the end.
  const stored = [...unusable, font('wide one', { family: 'a"b\\', size: -1 }), ...'abcdefg'].map(each =>
    typeof each === 'string' ? font(each) : each,
  );
  await openStill(page, { 'vorlane-custom-lyric-fonts-v1': JSON.stringify(stored) });
  // Measuring before the font has loaded would give the width of a fallback font.
  await page.waitForFunction(() => customLyricFonts.every(font => font.loaded));
  const seen = await page.evaluate(() => {
    // The key stays in fx after each call, and "kept" below reads what the last one left: the
    // capitalised key matches no font and becomes "sans".
    const width = (key: string) => {
      fx.lyricFont = normalizeLyricFontKey(key);
      return lyricMeasureTextAtSize(makeLyricCanvas(1, 1), 'AAA', 100);
    };
    return {
      fonts: customLyricFonts.map(font => font.id),
      first: customLyricFonts[0],
      widths: ['custom:wideone', 'custom:WIDEONE'].map(width),
      kept: fx.lyricFont,
      saved: saveCustomLyricFonts() && readCustomLyricFonts()[0].name,
      names: ['My_Font--Bold.TTF', ' _.otf', 'x'.repeat(30)].map(normalizeCustomLyricFontName),
    };
  });
  expect(seen.fonts).toEqual(['wideone', 'a', 'b', 'c', 'd', 'e']);
  expect(seen.first).toMatchObject({ name: 'My Font 2.0 Bold', family: 'ab', size: 0 });
  // Three letters at size 100 come to 900 in the imported font, 300 each, far beyond what the
  // fallback may reach.
  expect(seen.widths[0]).toBe(900);
  expect(seen.widths[1]).toBeLessThan(400);
  expect(seen.kept).toBe('sans');
  expect(seen.saved).toBe('My Font 2.0 Bold');
  // The file extension goes in either case, a name with nothing left gets the default one, and
  // long names are cut to 18 characters.
  expect(seen.names).toEqual(['My Font Bold', '自定义字体', 'x'.repeat(18)]);
});

test('spaced text is drawn as wide as it is measured, from any anchor', async ({ page }) => {
  await openStill(page);
  const seen = await page.evaluate(() => {
    const ctx = makeLyricCanvas(900, 100);
    const ink = (align: CanvasTextAlign, spacing: number) => {
      ctx.clearRect(0, 0, 900, 100);
      Object.assign(fx, { lyricLetterSpacing: spacing });
      ctx.font = lyricFontCss(50);
      ctx.textAlign = align;
      lyricFillText(ctx, 'HAVE 夜の海H', 450, 70, 50);
      const { data } = ctx.getImageData(0, 0, 900, 100);
      // A column counts as inked when one of its pixels has an alpha above 60, which skips faint
      // smoothing at the edges. The fourth of the four bytes per pixel is the alpha.
      const columns = Array.from({ length: 900 }, (_, x) => x).filter(x => {
        for (let y = 0; y < 100; y++) if (data[4 * (900 * y + x) + 3] > 60) return true;
        return false;
      });
      const width = lyricMeasureText(ctx, 'HAVE 夜の海H', 50);
      // The anchor stays at 450, so a centred text 400 wide would start at 250 and an end-aligned
      // one at 50.
      const start = 450 - width * { left: 0, center: 0.5, right: 1, start: 0, end: 1 }[align];
      // What is left between the ink and the measured ends: the bearings of "H".
      return [columns[0] - start, start + width - columns.at(-1)!];
    };
    return [0.18, -0.04].flatMap(spacing => (['left', 'center', 'end'] as const).flatMap(align => ink(align, spacing)));
  });
  // A negative value would mean ink outside the measured width, a large one a width with empty
  // room at an end. Two spacings, three anchors and two ends give twelve values.
  for (const bearing of seen) {
    expect(bearing).toBeGreaterThan(0);
    expect(bearing).toBeLessThan(8);
  }
});

test('stone print wears a text, the same lines always in the same way', async ({ page }) => {
  await openStill(page);
  const seen = await page.evaluate(() => {
    const worn = (font: string, seed: number) => {
      fx.lyricFont = font;
      const ctx = makeLyricCanvas(300, 120);
      // The canvas starts fully opaque, so whatever is missing afterwards was taken away by the
      // texture.
      ctx.fillRect(0, 0, 300, 120);
      applyStonePrintTexture(ctx, 300, 120, 100, lyricSeededRandom(seed));
      // This leaves one alpha per pixel, so row y begins at 300 * y in the slices below.
      const alphas = ctx.getImageData(0, 0, 300, 120).data.filter((_, i) => i % 4 === 3);
      const at = (from: number, to: number) => alphas.slice(300 * from, 300 * to).reduce((a, b) => a + b / 255, 0);
      return { text: alphas.join(), edges: at(0, 11) + at(110, 120), share: at(12, 108) / (300 * 96) };
    };
    const [first, again, other, plain] = [
      worn('stone-song', 1),
      worn('stone-song', 1),
      worn('stone-song', 2),
      worn('song', 1),
    ];
    return {
      same: first.text === again.text,
      differs: first.text !== other.text,
      first: first.share,
      plain: plain.share,
    };
  });
  expect(seen).toMatchObject({ same: true, differs: true, plain: 1 });
  // Between 3 and 30 percent of the opacity may wear off, so the text is visibly worn yet still
  // readable. The other font has to stay untouched at exactly 1.
  expect(seen.first).toBeGreaterThan(0.7);
  expect(seen.first).toBeLessThan(0.97);
});

test('a retired mesh leaves at once and is freed in slices; what others share stays', async ({ page }) => {
  await openStill(page);
  const seen = await page.evaluate(async () => {
    const freed: string[] = [];
    const note = (what: THREE.Texture | THREE.Material, label: string) =>
      (what as THREE.Texture).addEventListener('dispose', () => freed.push(label));
    const texture = (label: string, owned: boolean) => {
      const made = new THREE.Texture();
      made.userData.__vorlaneLyricOwned = owned;
      note(made, label);
      return made;
    };
    const mask = texture('mask', true);
    const shared = texture('shared', false);
    const mesh = new THREE.Group();
    mesh.userData.lyric = { mask: { texture: mask }, activeMask: null, rowLayers: [] };
    for (let i = 0; i < 29; i++) {
      // Only the first material uses the owned mask, which the lyric data refers to as well. The
      // other 28 use the shared texture.
      const material = new THREE.MeshBasicMaterial({ map: i ? shared : mask });
      note(material, 'material');
      mesh.add(new THREE.Mesh(new THREE.PlaneGeometry(), material));
    }
    scene.add(mesh);
    disposeLyricMesh(mesh);
    // Neither a second call nor null may add to the queue, which therefore holds a single entry
    // below.
    disposeLyricMesh(mesh);
    disposeLyricMesh(null);
    const atOnce = [mesh.parent, lyricDisposeQueue.length, freed.length];
    const slices = [];
    while (lyricDisposeQueue.length) {
      const before = __vorlaneLyricDisposeStats;
      await new Promise(resolve => setTimeout(resolve, 1));
      // A new stats object marks a new slice, so comparing references avoids counting the same
      // slice twice.
      if (__vorlaneLyricDisposeStats !== before) slices.push(__vorlaneLyricDisposeStats.lastChunkObjects);
    }
    return { atOnce, slices, freed: freed.toSorted().join() };
  });
  expect(seen.atOnce).toEqual([null, 1, 0]);
  expect(seen.slices.length).toBeGreaterThanOrEqual(3);
  expect(Math.max(...seen.slices)).toBeLessThanOrEqual(12);
  // The group and its 29 meshes make 30 objects. At no more than 12 per slice that takes at least
  // three slices.
  expect(seen.slices.reduce((a, b) => a + b)).toBe(30);
  // The mask is freed once although two places refer to it, and "shared" is absent because it
  // isn't marked as owned.
  expect(seen.freed).toBe(['mask', ...Array(29).fill('material')].toSorted().join());
});

test('lyrics locked to the camera fit into the picture', async ({ page }) => {
  await openStill(page);
  const seen = await page.evaluate(() => {
    fx.preset = 0;
    Object.assign(camera, { fov: 45, aspect: 1.6 });
    const [current, outgoing] = [stageLyrics.current, stageLyrics.outgoing];
    const stage = (...widths: number[]) => {
      const meshes = widths.map(textWorldW =>
        Object.assign(new THREE.Group(), { userData: { lyric: { textWorldW } } }),
      );
      // The first width becomes the current mesh and the others the outgoing ones. Without widths
      // the stage is empty, which has to work too.
      Object.assign(stageLyrics, { current: meshes[0] ?? null, outgoing: meshes.slice(1) });
    };
    const fits: number[] = [];
    stage();
    fits.push(lyricCameraLockFit(1, 0, 0, 4.85));
    stage(1);
    fits.push(lyricCameraLockFit(1, 0, 0, 4.85), lyricCameraLockFit(0.5, 0, 0, 4.85));
    stage(1, 7);
    fits.push(lyricCameraLockFit(1, 0, 0, 4.85), lyricCameraLockFit(1, -4, 0, 4.85));
    Object.assign(stageLyrics, { current, outgoing });

    // A forward offset brings lyrics nearer on the cover and takes them away from the camera.
    const turned = new THREE.Quaternion().setFromAxisAngle(new THREE.Vector3(0, 1, 0), Math.PI / 2);
    setStageLyricViewBasisFromCameraOrQuaternion(turned);
    const onCover = applyStageLyricLayoutOffset(new THREE.Vector3(), 1, 2, 3).toArray();
    camera.position.set(0, 0, 5);
    camera.lookAt(0, 0, 0);
    setStageLyricViewBasisFromCameraOrQuaternion();
    const beforeCamera = applyStageLyricLayoutOffset(new THREE.Vector3(), 1, 2, 3).toArray();
    // The basis already has a quarter turn and 90 degrees more make it a half turn, so the z axis
    // ends up pointing to -1.
    const tilted = new THREE.Vector3(0, 0, 1).applyQuaternion(stageLyricTargetQuaternion(turned, 0, 90)).toArray();
    return { fits, onCover, beforeCamera, tilted };
  });
  // This is the width the camera sees at distance 4.85, about 6.43. A text 7 wide may fill 84
  // percent of it, which gives 0.77. A shift of 4 exceeds half that width, and the fit stops at
  // its lower bound of 0.42.
  const room = 2 * Math.tan(Math.PI / 8) * 4.85 * 1.6;
  [0.8, 0.8, 1, (0.84 * room) / 7, 0.42].forEach((fit, i) => expect(seen.fits[i]).toBeCloseTo(fit));
  [3, 2, -1].forEach((value, i) => expect(seen.onCover[i]).toBeCloseTo(value));
  [1, 2, -3].forEach((value, i) => expect(seen.beforeCamera[i]).toBeCloseTo(value));
  [0, 0, -1].forEach((value, i) => expect(seen.tilted[i]).toBeCloseTo(value));
});
