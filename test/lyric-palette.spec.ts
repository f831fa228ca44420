/*
 * Checks how the stage's input is brought into order and how lyric colours are found and applied.
 * The first test follows a payload draft through normalisation, the next two turn colour texts
 * into colours, palettes and inks, and the last two take a palette from a cover image and blend it
 * into a shown mesh. All of them run on a freshly opened player whose animate does nothing, so the
 * colours and palettes they read come from their own calls. In the cover and blending tests each
 * step starts from the palette the previous one left, so their calls can't be reordered.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test.beforeEach(async ({ page }) => {
  await page.setViewportSize({ width: 480, height: 300 });
  await openPlayer(page);
  await page.evaluate(() => void Object.assign(window, { animate: () => {} }));
});

test('what the stage shows is put in order without being changed itself', async ({ page }) => {
  const seen = await page.evaluate(() => {
    // The draft breaks one rule after another: a blank entry, values beyond their limits, an index
    // that is no number, a track with only blank text and an active line past the end.
    const draft: StageLyricPayloadDraft = {
      mode: 'cinema',
      activeLine: 7,
      entries: [
        { text: ' \n ' },
        { text: '  夜の \u3000 海 ', lineIndex: 0, alpha: 1.7, scale: 0.1, weight: 1000, lineOffset: -1 },
        { text: 'sea at night', role: 'translation', translationLine: true, lineIndex: NaN, parentIndex: 0 },
      ],
      trackEntries: [{ text: '' }],
      trackStart: 0,
    };
    const before = JSON.stringify(draft);
    const payload = normalizeStageLyricPayload(draft)!;
    return {
      payload,
      again: normalizeStageLyricPayload(payload),
      isDraftKept: JSON.stringify(draft) === before,
      active: activeStageLyricPayload({ ...draft, activeLine: 0 })!.entries.map(entry => entry.alpha),
      base: normalizeStageLyricPayload(rowBaseStageLyricPayload(draft)),
      plain: normalizeStageLyricPayload('  Night \n Sea ')!.entries,
      blank: normalizeStageLyricPayload(' \t'),
    };
  });
  const line = { text: '夜の 海', role: 'context', alpha: 1, scale: 0.3, weight: 900, lineOffset: -0.58, lineIndex: 0 };
  const translation = { text: 'sea at night', role: 'translation', alpha: 0.42, scale: 0.48, translationLine: true };
  expect(seen.payload).toMatchObject({
    key: 'cinema|1|context:夜の 海\ntranslation:sea at night',
    activeLine: 1,
    trackEntries: null,
    trackStart: 0,
    trackEnd: null,
    text: 'sea at night',
  });
  expect(seen.payload.entries).toEqual([line, { ...translation, parentIndex: 0 }]);
  // Normalising twice must change nothing, so a payload that is already in order may pass through
  // again.
  expect(seen.again).toEqual(seen.payload);
  expect(seen.isDraftKept).toBe(true);
  expect(seen.active).toEqual([1, 0]);
  // The base has the line alone, without its translation, and at full scale with no offset,
  // whatever the draft asked for.
  expect(seen.base!.entries).toEqual([
    { text: '夜の 海', role: 'current', alpha: 1, scale: 1, weight: 900, lineOffset: 0, lineIndex: 0, virtualIndex: 0 },
  ]);
  expect(seen.plain).toEqual([{ text: 'Night Sea', role: 'current', alpha: 1, scale: 1 }]);
  expect(seen.blank).toBeNull();
});

test('colour texts of every form give the same colour, and an unreadable one the fallback', async ({ page }) => {
  const colors = await page.evaluate(() =>
    ['#804020', 'rgb(128,64,32)', 'rgba(128, 64, 32, 0.2)', 'teal', 'hsl(120, 100%, 50%)', 'no colour', ''].map(text =>
      cssColorToThreeColor(text, '#123456').getHexString(),
    ),
  );
  expect(colors).toEqual(['804020', '804020', '804020', '008080', '00ff00', '123456', '123456']);
});

test('any colour gives text that carries; dark red covers fall back to silver blue', async ({ page }) => {
  const seen = await page.evaluate(() => {
    // The same red is tried with 0.25 and 0.35 as the second argument; only the lower value leads
    // to the fallback.
    const red = { h: 0.02, s: 0.8, l: 0.4 };
    return {
      glacier: lyricPaletteFromHex('#7ec8d8'),
      grey: lyricPaletteFromHex('#808080'),
      darkRed: lyricTextPaletteFromHsl(red, 0.25, 0.5).primary,
      red: lyricTextPaletteFromHsl(red, 0.35, 0.5).primary,
      inks: ['#00f5d4', 'nonsense', '#000'].map(readableInkForHex),
    };
  });
  expect(seen.glacier).toEqual({
    primary: 'rgb(113,221,244)',
    secondary: 'rgb(71,152,235)',
    highlight: 'rgb(175,224,243)',
  });
  // Equal channels have to stay equal: grey gets lighter, from 128 to 205, but takes on no tint.
  expect(seen.grey).toEqual({
    primary: 'rgb(205,205,205)',
    secondary: 'rgb(179,179,179)',
    highlight: 'rgb(235,235,235)',
  });
  expect(seen.darkRed).toBe('#d8f1ff');
  expect(seen.red).toMatch(/^rgb\(2\d\d,1\d\d,1\d\d\)$/);
  expect(seen.inks).toEqual(['#06100f', '#06100f', '#f8fbff']);
});

test('the cover colours the lyrics, unless the user chose a colour or nothing can be seen on it', async ({ page }) => {
  const seen = await page.evaluate(() => {
    const cover = (...colors: string[]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
      const ctx = canvas.getContext('2d')!;
      colors.forEach((color, i) => {
        ctx.fillStyle = color;
        // Each band is drawn 64 high and runs off the canvas, and the next one paints over its
        // lower part. Four colours thus end up with 16 rows each.
        ctx.fillRect(0, (i * 64) / colors.length, 64, 64);
      });
      updateLyricPaletteFromCover(canvas);
      return { ...stageLyrics.coverPalette, onStage: stageLyrics.palette.primary };
    };
    fx.lyricColorMode = 'auto';
    const green = cover('#0f0');
    // Nothing on this cover is opaque enough to count, so the palette from the green cover has to
    // stay. That is why green goes first.
    const empty = cover('rgba(255,0,0,0.4)');
    const grey = cover('#999', '#555');
    fx.lyricColorMode = 'custom';
    // In custom mode the cover's palette is still worked out, but the stage keeps the colour that
    // the grey cover left. The dark blue fills two of four bands and so leads by area.
    const mixed = cover('#101830', '#101830', '#e08030', '#f4f0e0');
    return { green, empty, grey, mixed };
  });
  const green = 'rgb(0,255,0)';
  expect(seen.green).toMatchObject({ primary: 'rgb(153,255,153)', onStage: 'rgb(153,255,153)', rawAreaAccent: green });
  expect(seen.green.coverColors).toEqual([green, 'rgb(110,247,176)', 'rgb(153,255,153)', 'rgb(218,251,224)']);
  expect(seen.empty).toEqual(seen.green);
  expect(seen.grey).toMatchObject({ primary: '#d8f1ff', rawWarm: seen.grey.rawAverage, onStage: '#d8f1ff' });
  expect(seen.mixed).toMatchObject({
    onStage: '#d8f1ff',
    rawAreaPrimary: 'rgb(16,24,48)',
    rawAreaWarm: 'rgb(224,128,48)',
    rawAreaCool: 'rgb(16,24,48)',
    rawDark: 'rgb(16,24,48)',
  });
});

test('a new palette blends in on the shown lyrics, and a later one takes over from there', async ({ page }) => {
  await page.clock.install();
  // With the clock stopped, a blend moves on only by the milliseconds that runFor is given.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.evaluate(() => {
    const color = () => ({ value: new THREE.Color() });
    // The NaN is there to be overwritten: the last expectation wants 0, which shows that blending
    // sets this uniform too.
    const textMat = new THREE.ShaderMaterial({ uniforms: { uBaseColor: color(), uSolar: { value: NaN } } });
    const glowMat = new THREE.ShaderMaterial({ uniforms: { uColor: color() } });
    const mesh = Object.assign(new THREE.Group(), {
      userData: { lyric: { textMat, rowLayers: [{ mat: textMat, glowMat, isTranslation: false }] } },
    }) as unknown as LyricMesh;
    const shown = () => (textMat.uniforms.uBaseColor.value as THREE.Color).getHexString();
    const glow = () => (glowMat.uniforms.uColor.value as THREE.Color).getHexString();
    const palette = (primary: string) => ({ primary, secondary: primary, highlight: primary });
    // Later evaluate calls can't reach these local functions, so they are put on window.
    Object.assign(window, { shown, glow, palette, solar: () => textMat.uniforms.uSolar.value });

    // White is set before the mesh is put on stage, as the known colour the first blend starts
    // from.
    setStageLyricPalette(palette('#ffffff'));
    stageLyrics.current = mesh;
    fx.lyricGlowLinked = false;
    fx.lyricGlowColor = '#ff8040';
  });
  const blend = async (color: string, opts: object, ms: number) => {
    await page.evaluate(([color, opts]) => setStageLyricPalette((window as any).palette(color), opts), [
      color,
      opts,
    ] as const);
    await page.clock.runFor(ms);
    return page.evaluate('shown()');
  };
  const midway = await blend('#80ff80', { durationMs: 5000 }, 400);
  // Green and white share the full green channel, so only red and blue move. Red must lie above 80
  // and the whole must no longer be white, which means the blend is under way.
  expect(midway).toMatch(/^(?!80)[89a-f].ff/);
  expect(midway).not.toBe('ffffff');
  // The 5000 ms blend would still be running here. That the new colour stands 150 ms later shows
  // the old blend no longer writes to the mesh.
  expect(await blend('#ffc0c0', { immediate: true }, 150)).toBe('ffc0c0');
  expect(await blend('#80ff80', { durationMs: 5 }, 600)).toBe('80ff80');
  // A finished blend clears its tween, and the glow, being unlinked, keeps the user's own colour
  // through all three palettes.
  expect(await page.evaluate('[lyricPaletteTween, glow(), solar()]')).toEqual([null, 'ff8040', 0]);
});
