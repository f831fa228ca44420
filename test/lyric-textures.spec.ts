/*
 * Checks the canvases and the shader behind lyric text: how lines are fitted, how large rasters
 * may be, how shadow and glow fade, and what the karaoke fill colours. openRasters has to come
 * first in each test, because it fixes the machine profile, the typography and the drawing surface
 * that the expected numbers rest on. The tests then call the player's drawing functions in the
 * page and read back sizes, alpha values or rendered pixels.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Opens the player without its loop, on a strong machine with a drawing surface of 1920 px.
async function openRasters(page: Page) {
  await openPlayer(page);
  await page.evaluate(() => {
    Object.assign(window, { animate: () => {} });
    Object.assign(runtimeHardwareProfile, { lowSpec: false, balancedSpec: false });
    Object.assign(fx, { lyricFont: 'sans', lyricLetterSpacing: 0, lyricLineHeight: 1, lyricContextSpread: 1 });
    // The texture budgets go by the width of this surface, so the tests set it directly.
    renderer.domElement.width = 1920;
  });
}

test('lines are fitted to their raster, and the canvas widens before text is squeezed', async ({ page }) => {
  await openRasters(page);
  const layouts = await page.evaluate(() => {
    // Every text is as many px wide at 128 px as it says.
    Object.assign(window, {
      lyricMeasureTextAtSize: (_: unknown, text: string, size: number) => (parseFloat(text) * size) / 128,
    });
    const lay = (widths: number[], extra: Partial<StageLyricPayload> = {}, override?: LyricLayoutOverride) => {
      const entries = widths.map(width => ({ text: String(width), alpha: 1, scale: 1 }));
      const { fontSize, canvasWidth, canvasHeight, textWidth, fitScaleX, activeTextWidth } = measureLyricMaskLayout(
        { mode: 'cinema', ...extra, entries },
        override,
      );
      const numbers = [fontSize, canvasWidth, canvasHeight, textWidth, activeTextWidth, fitScaleX];
      return numbers.map(value => Number(value.toFixed(3)));
    };
    return {
      short: lay([1500]),
      wide: lay([1900]),
      fitted: lay([2500]),
      three: lay([1500, 1000, 800], { activeLine: 1 }),
      activeLayer: lay([4000, 1000], { activeLine: 1, activeLayer: true }),
      squeezed: lay([25600]),
      lockedLarge: lay([100], {}, { fontSize: 200 }),
      lockedSmall: lay([100], {}, { fontSize: 30 }),
    };
  });
  // No canvas here is narrower than 2048. Text gets a margin of 2.2 font sizes: 1900 + 281.6 gives
  // 2182. 2500 px are too wide, so the size goes down to 100, where they become 2500 * 100 / 128 =
  // 1953.125. 25600 stops at size 40 with 8000 px, which are squeezed by 0.762 to 6096, 48 less
  // than the canvas. With activeLayer only the active entry counts, so 4000 has no effect. Locked
  // sizes of 200 and 30 end at 160 and 42.
  expect(layouts).toEqual({
    short: [128, 2048, 384, 1500, 1500, 1],
    wide: [128, 2182, 384, 1900, 1900, 1],
    fitted: [100, 2174, 384, 1953.125, 1953.125, 1],
    three: [128, 2048, 512, 1500, 1000, 1],
    activeLayer: [128, 2048, 384, 1000, 1000, 1],
    squeezed: [40, 6144, 384, 6096, 6096, 0.762],
    lockedLarge: [160, 2048, 384, 125, 125, 1],
    lockedSmall: [42, 2048, 384, 32.813, 32.813, 1],
  });
});

test('text fills the span that the karaoke fill sweeps, on the row raster and on its sharper redraw', async ({
  page,
}) => {
  await openRasters(page);
  const rows = await page.evaluate(() => {
    // First and last inked column and row, as shares of the raster.
    const inked = ({ image }: THREE.Texture) => {
      const { width, height } = image as HTMLCanvasElement;
      const { data } = (image as HTMLCanvasElement).getContext('2d')!.getImageData(0, 0, width, height);
      let [left, top, right, bottom] = [width, height, 0, 0];
      // Only alpha bytes are looked at, from byte 3 on in steps of 4, and i >> 2 is the pixel's
      // number. At a width of 1920, i = 7683 is pixel 1920, so x is 0 and y is 1.
      for (let i = 3; i < data.length; i += 4) {
        if (data[i] < 128) continue;
        const x = (i >> 2) % width;
        const y = Math.floor((i >> 2) / width);
        [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x), Math.max(bottom, y)];
      }
      return [left / width, top / height, right / width, bottom / height];
    };
    return ['风吹过安静的街道', '桜の花びらが風に舞う', '봄바람이 불어오는 거리', 'Hand in hand, all night'].map(
      text => {
        // Drawn 2048 px wide, the mask is shrunk to the row budget of 1920; tier 2 then draws the
        // text anew at twice that, 3840.
        const mask = compactLyricLineMaskTexture(makeLyricMask(text, { fontSize: 128, lineHeight: 128 }));
        const sharp = makeLyricQualityTexture(mask, 2)!;
        return {
          span: [mask.textMin, mask.textMax],
          base: inked(mask.texture!),
          sharp: inked(sharp.texture),
          widths: [mask.width, mask.logicalWidth, sharp.width],
        };
      },
    );
  });
  for (const { span, base, sharp, widths } of rows) {
    expect(widths).toEqual([1920, 2048, 3840]);
    // 0.016 of the width is about 31 px at 1920, room for the blank space beside glyphs. Row and
    // redraw have to agree more closely, or the text would shift as it gets sharper.
    expect(Math.abs(base[0] - span[0])).toBeLessThan(0.016);
    expect(Math.abs(base[2] - span[1])).toBeLessThan(0.016);
    for (const side of [0, 1, 2, 3]) expect(Math.abs(base[side] - sharp[side])).toBeLessThan(0.006);
  }
});

test('rasters keep to the budgets of the machine, and their layout survives being shrunk', async ({ page }) => {
  await openRasters(page);
  const seen = await page.evaluate(() => {
    const machines = { high: {}, balanced: { balancedSpec: true }, low: { balancedSpec: true, lowSpec: true } };
    const budgets = Object.values(machines).map(machine => {
      // Both flags are put back first, as the machine before may have set them.
      Object.assign(runtimeHardwareProfile, { lowSpec: false, balancedSpec: false }, machine);
      return [1280, 1920, 3840].map(width => {
        renderer.domElement.width = width;
        return [lyricRowTextureWidthBudget(), lyricGlowTextureWidthBudget()];
      });
    });
    const row = { width: 2048, height: 384 } as LyricMaskMetrics;
    // The low machine that the loop ended with is still in force, so this has to come before the
    // flags are reset.
    const lowTarget = lyricQualityTargetMetrics(row, 4)!;
    Object.assign(runtimeHardwareProfile, { lowSpec: false, balancedSpec: false });
    const targets = [1, 2, 4].map(tier => lyricQualityTargetMetrics(row, tier));

    renderer.domElement.width = 1920;
    const mask = makeLyricMask('海', { fontSize: 128, lineHeight: 128 });
    // Compacting puts another texture in the mask, so the first is kept here to see that its
    // canvas is released.
    const drawn = mask.texture!;
    compactLyricLineMaskTexture(mask);
    // Copied now, because the second compacting changes the same mask.
    const once = [mask.width, mask.height, mask.fontSize, mask.rasterScale];
    const measures = (drawnMask: LyricMaskMetrics) => JSON.stringify({ ...drawnMask, texture: null });
    const drawnSmall = makeCompactLyricMask('海', { fontSize: 128, lineHeight: 128 });
    const sameWhenDrawnSmall = measures(drawnSmall) === measures(mask);
    renderer.domElement.width = 1024;
    compactLyricLineMaskTexture(mask);
    return {
      budgets,
      lowBytes: lowTarget.bytes / 1024 / 1024,
      targets: targets.map(target => target && [target.width, target.height]),
      once,
      sameWhenDrawnSmall,
      twice: [mask.width, mask.rasterScale, mask.logicalWidth, mask.logicalFontSize],
      freed: (drawn.image as HTMLCanvasElement).width,
    };
  });
  expect(seen.budgets).toEqual([
    [
      [1280, 2048],
      [1920, 2432],
      [3072, 3072],
    ],
    [
      [1280, 1792],
      [1536, 2176],
      [1536, 2560],
    ],
    [
      [1024, 1536],
      [1024, 1920],
      [1024, 2048],
    ],
  ]);
  // Tier 1 has nothing sharper to offer than the row itself. Tier 2 doubles it; tier 4 ends at
  // 6144, three times the width, and the height follows.
  expect(seen.targets).toEqual([null, [4096, 768], [6144, 1152]]);
  expect(seen.lowBytes).toBeGreaterThan(52);
  expect(seen.lowBytes).toBeLessThanOrEqual(52.8);
  // 1920 / 2048 is 0.9375, so the height of 384 becomes 360 and the font 120. The second time the
  // scale is 1024 / 2048 = 0.5, taken from the logical width and not from the 1920 in between.
  expect(seen.once).toEqual([1920, 360, 120, 0.9375]);
  expect(seen.sameWhenDrawnSmall).toBe(true);
  expect(seen.twice).toEqual([1024, 0.5, 2048, 128]);
  expect(seen.freed).toBe(1);
});

test('shadow and glow are drawn pass by pass around the text, and the glow runs out before its frame', async ({
  page,
}) => {
  await openRasters(page);
  const seen = await page.evaluate(() => {
    const mask = compactLyricLineMaskTexture(makeLyricMask('夜空', { fontSize: 128, lineHeight: 128 }));
    const alphaAt = (canvas: HTMLCanvasElement, x: number, y: number) =>
      canvas.getContext('2d')!.getImageData(x, y, 1, 1).data[3];

    const shadow = beginLyricReadabilityTextureBuild(mask);
    let shadowSteps = 1;
    while (!stepLyricReadabilityTextureBuild(shadow)) shadowSteps++;
    const baseline = mask.lineY0;
    const em = mask.fontSize;
    // In ems above the baseline, through the middle of the left character: from within it to a
    // whole em below, where the shadow must have ended.
    const shadowFall = [0.35, -0.2, -0.4, -1].map(rise =>
      alphaAt(shadow.canvas, mask.width / 2 - em / 2, baseline - rise * em),
    );

    const raster = lyricGlowRasterMetrics(mask);
    const { fontSize, textWidth, lineHeight, scale } = raster;
    const glow = beginLyricGlowTextureBuild(
      '夜空',
      fontSize,
      textWidth,
      mask.lines,
      lineHeight,
      mask.fitScaleX,
      mask.entries,
      0,
      null,
      scale,
    );
    let glowSteps = 1;
    while (!stepLyricGlowTextureBuild(glow)) glowSteps++;
    const { canvas, W, H } = glow;
    // From the middle of the frame straight up to its top edge.
    const glowFall = [0.5, 0.16, 0.1, 0.05, 0].map(y => alphaAt(canvas, W / 2, Math.round(H * y)));
    return { shadowSteps, shadowFall, glowSteps, glowFall, scale, frame: [W, H], size: glow.texture!.userData };
  });
  expect([seen.shadowSteps, seen.glowSteps]).toEqual([4, 12]);
  expect(seen.scale).toBe(1);
  // Two characters of 128 px and one line of 128, with 1.45 and 0.78 font sizes of room on either
  // side: 627.2 and 327.68, rounded up to 628 and 328.
  expect(seen.frame).toEqual([256 + 2 * 185.6, 128 + 2 * 99.84].map(Math.ceil));
  expect(seen.size).toMatchObject({ width: seen.frame[0], height: seen.frame[1], matchMask: false });
  for (const fall of [seen.shadowFall, seen.glowFall]) {
    // Sorting from high to low must change nothing: the alpha may stay level but not rise on the
    // way out.
    expect(fall).toEqual([...fall].sort((a, b) => b - a));
    expect(fall[0]).toBeGreaterThan(90);
    expect(fall.at(-1)).toBeLessThan(3);
  }
});

test('the karaoke material fills from the start of the text, on both faces, and never turns dark', async ({ page }) => {
  const errors: string[] = [];
  // Listens before the player opens, so that shader errors from its start count, too.
  page.on('console', message => message.type() === 'error' && errors.push(message.text()));
  await openRasters(page);
  const seen = await page.evaluate(() => {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = 64;
    const ctx = canvas.getContext('2d')!;
    // Text from 25 % to 75 %, with a gap behind its start.
    ctx.fillRect(16, 0, 4, 64);
    ctx.fillRect(24, 0, 24, 64);
    const mask = { texture: makeLyricCanvasTexture(canvas), textMin: 0.25, textMax: 0.75 } as LyricMaskMetrics;
    const material = makeLyricShaderMaterial(mask, { primary: '#0000ff', secondary: '#000', highlight: '#ff0000' });
    const values = material.uniforms;
    values.uOpacity.value = 1;
    // These three are off, so that only the two plain colours are left to tell apart.
    values.uSweep.value = values.uShimmer.value = values.uEdgeBoost.value = 0;
    values.uBaseColor.value.set('#0000ff');
    values.uHiColor.value.set('#ff0000');

    const stage = new THREE.Scene();
    const plane = new THREE.Mesh(new THREE.PlaneGeometry(2, 2), material);
    stage.add(plane);
    const target = new THREE.WebGLRenderTarget(64, 64);
    const lens = new THREE.OrthographicCamera(-1, 1, 1, -1, 0, 2);
    lens.position.z = 1;
    // Values stay set for the draws that follow, which is why the back is drawn with uActiveMix
    // put to 1 again.
    const draw = (changes: Record<string, number>) => {
      for (const [name, value] of Object.entries(changes)) values[name].value = value;
      renderer.setRenderTarget(target);
      renderer.setClearColor(0, 0);
      renderer.clear();
      renderer.render(stage, lens);
      const pixels = new Uint8Array(64 * 64 * 4);
      renderer.readRenderTargetPixels(target, 0, 0, 64, 64, pixels);
      renderer.setRenderTarget(null);
      // A letter for each column at half height: sung, unsung, or nothing.
      return [18, 22, 28, 44, 60].map(x => {
        const [r, , b, a] = pixels.subarray((32 * 64 + x) * 4);
        return a < 10 ? '-' : r > b ? 'S' : 'u';
      });
    };
    const front = { start: draw({ uProgress: 0 }), half: draw({ uProgress: 0.5 }), end: draw({ uProgress: 1 }) };
    const idle = draw({ uProgress: 0.5, uActiveMix: 0 });
    plane.rotation.y = Math.PI;
    const back = draw({ uProgress: 0.5, uActiveMix: 1 });

    values.uBaseColor.value.set('#000');
    values.uActiveMix.value = 0;
    draw({});
    const pixel = new Uint8Array(4);
    renderer.readRenderTargetPixels(target, 40, 32, 1, 1, pixel);
    return { ...front, idle, back, black: [...pixel] };
  });
  expect(errors.filter(text => /shader|webgl/i.test(text))).toEqual([]);
  expect(seen.start).toEqual(['u', '-', 'u', 'u', '-']);
  // The fill runs from 0.25 to 0.75 of the width, so a progress of 0.5 ends at column 32: 18 and
  // 28 are sung, 44 isn't. Column 22 lies in the gap and 60 behind the text.
  expect(seen.half).toEqual(['S', '-', 'S', 'u', '-']);
  expect(seen.end).toEqual(['S', '-', 'S', 'S', '-']);
  expect(seen.idle).toEqual(['u', '-', 'u', 'u', '-']);
  expect(seen.back).toEqual(seen.half);
  // A black base colour is lifted to a grey of 30 %, 76.5 of 255.
  for (const channel of seen.black.slice(0, 3)) expect(Math.abs(channel - 0.3 * 255)).toBeLessThan(2);
});
