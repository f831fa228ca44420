/*
 * Checks the particle field and its companions by drawing them for real and reading back pixels,
 * uniforms and buffers. Most tests first stop the page's loop and put in a known cover, so that
 * nothing moves between steps; they then set the time, bass or preset themselves and call the
 * update functions directly. Steps that belong together run inside one page.evaluate, and plain
 * values are returned, since scene objects can't leave the page. The last test leaves the loop
 * running, because it watches what the canvas shows between frames.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Opens the player, stops its loop and shows a cover of four colours without any relief.
async function openField(page: Page) {
  await openPlayer(page, { draws: true });
  // Their shaders are compiled and have been drawn with.
  await page.waitForFunction(() => particles.layers.mask && !renderer.getRenderTarget());
  await page.evaluate(() => {
    // The loop ends once its next round calls this empty function.
    Object.assign(window, { animate: () => {} });
    const cover = document.createElement('canvas');
    cover.width = cover.height = 64;
    const ctx = cover.getContext('2d')!;
    // Quarters in reading order: red top left, green top right, blue bottom left, yellow bottom
    // right. Later tests tell mirrored from upright by them.
    for (const [i, color] of ['#f00', '#0f0', '#00f', '#ff0'].entries()) {
      ctx.fillStyle = color;
      ctx.fillRect((i % 2) * 32, Math.floor(i / 2) * 32, 32, 32);
    }
    setTextureImage(coverTex, cover);
    uniforms.uHasCover.value = uniforms.uAlpha.value = 1;
    syncFxUniforms();
  });
}

test('every preset draws its form, and the cover stands upright on the sheet', async ({ page }) => {
  await page.setViewportSize({ width: 480, height: 480 });
  const errors: string[] = [];
  page.on('console', message => message.type() === 'error' && errors.push(message.text()));
  await openField(page);
  const seen = await page.evaluate(() => {
    const width = renderer.domElement.width;
    const copy = document.createElement('canvas');
    copy.width = copy.height = width;
    const ctx = copy.getContext('2d', { willReadFrequently: true })!;
    camera.position.set(0, 0, 6.6);
    camera.lookAt(0, 0, 0);
    backgroundStarRiverParticles.visible = false; // it may have come up before the loop stopped
    const draw = (preset: number) => {
      setPreset(preset, { silent: true, noSave: true, skipTransition: true });
      showCoverLayers(true, false, false);
      // The copy keeps its old pixels under a transparent picture, so traces of the last preset
      // would be counted.
      ctx.clearRect(0, 0, width, width);
      renderer.render(scene, camera);
      // Has to follow the render in the same task, as a WebGL canvas may lose its content once the
      // frame has been presented.
      ctx.drawImage(renderer.domElement, 0, 0);
      return ctx.getImageData(0, 0, width, width).data;
    };
    const lit = [0, 1, 2, 3, 4, 5].map(preset => {
      const pixels = draw(preset);
      let count = 0;
      // A pixel counts as lit when its three channels together pass 90 of 765, which ignores a
      // faint background.
      for (let i = 0; i < pixels.length; i += 4) if (pixels[i] + pixels[i + 1] + pixels[i + 2] > 90) count++;
      return count;
    });
    // The copy still holds preset 5 from the loop above; the corners are to be read from preset 0.
    draw(0);
    const corners = [0.3, 0.7].flatMap(y =>
      [0.3, 0.7].map(x => {
        const patch = ctx.getImageData(x * width, y * width, 12, 12).data;
        const sum = [0, 0, 0];
        for (let i = 0; i < patch.length; i++) if (i % 4 < 3) sum[i % 4] += patch[i];
        // A channel is on above half of the strongest: sums of 900, 400 and 100 give '100'. So the
        // test depends on hue and not on brightness.
        return sum.map(value => (value > Math.max(...sum) / 2 ? 1 : 0)).join('');
      }),
    );
    return { lit, corners };
  });
  expect(errors.filter(text => text.includes('Shader') || text.includes('WebGL'))).toEqual([]);
  expect(seen.corners).toEqual(['100', '010', '001', '110']);
  expect(seen.lit[3]).toBeLessThan(100);
  for (const preset of [0, 1, 2, 4, 5]) expect(seen.lit[preset], `preset ${preset}`).toBeGreaterThan(500);
});

test('the field has the form that was stored, once music takes the stage over from the home screen', async ({
  page,
}) => {
  const stored = { visualPresetSchema: 'skull-preset-v2', preset: 4, intensity: 1.2, coverResolution: 1.3 };
  await openPlayer(page, { storage: { 'vorlane-current-fx-autosave-v1': JSON.stringify(stored) } });
  const seen = await page.evaluate(() => {
    // These are the uniform objects, not their numbers, so reading value after the switch shows
    // the new state. The idle preset has to be copied before it.
    const { uPreset, uIntensity, uCoverRes } = uniforms;
    const idle = uPreset.value;
    switchPlaybackVisualToNadri();
    return [idle, uPreset.value, uIntensity.value, uCoverRes.value];
  });
  expect(seen).toEqual([5, 4, 1.2, 1.3]);
});

test('a new cover resolution rebuilds the field at once and loads the cover again once it rests', async ({ page }) => {
  // Installed before the player opens, so that the timers the page sets run on this clock.
  await page.clock.install();
  await openField(page);
  const built = await page.evaluate(() =>
    [1, 1.01, 1.1, 0.5, 'high', 9].map(value => {
      const before = geo;
      // Reset each time, so that a burst of 0.18 can only come from the call below.
      uniforms.uBurstAmt.value = 0;
      applyCoverParticleResolution(value);
      const rebuilt = geo !== before && particles.geometry === geo && bloomParticles.geometry === geo;
      return [fx.coverResolution, Math.sqrt(geo.attributes.position.count), rebuilt, uniforms.uBurstAmt.value];
    }),
  );
  // The field is square, hence the root: 119 points a side at 1. At 1.01 the side stays 119, so
  // the value is kept but nothing is rebuilt. 'high' reads as 1, while 0.5 and 9 are held to 0.75
  // and 1.55.
  expect(built).toEqual([
    [1, 119, true, 0.18],
    [1.01, 119, false, 0],
    [1.1, 131, true, 0.18],
    [0.75, 89, true, 0.18],
    [1, 119, true, 0.18],
    [1.55, 183, true, 0.18],
  ]);

  // Jumping ahead lets timers left by the changes above run out before the recorder is in place.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.evaluate(() => {
    const loads: unknown[] = ((window as any).loads = []);
    Object.assign(window, { loadCoverFromUrl: (src: string, opts: object) => loads.push([src, opts]) });
    currentCoverSource = { kind: 'url', src: 'https://covers.test/a.jpg' };
    trackSwitchToken = 4;
    applyCoverParticleResolution(1);
  });
  await page.clock.runFor(100);
  // The second change comes 100 ms after the first and must replace its pending load: one load is
  // expected, with the newer token 5 and not 4.
  await page.evaluate(() => {
    trackSwitchToken = 5;
    applyCoverParticleResolution(1.2);
  });
  await page.clock.runFor(500);
  expect(await page.evaluate(() => (window as any).loads)).toEqual([
    ['https://covers.test/a.jpg', { trackToken: 5, fromResolutionChange: true }],
  ]);
});

test('ripples start when the bass rises, not while it stays, and free their slots', async ({ page }) => {
  await openField(page);
  const steps = await page.evaluate(() => {
    // A step ages ripples by just 0.01, so earlier ones stay alive and a higher count means a new
    // burst.
    const live = () => ripples.filter(ripple => ripple.str > 0).length;
    const step = (level: number, seconds: number) => {
      const before = live();
      bass = level;
      uniforms.uTime.value += seconds;
      updateRipples(0.01);
      return live() > before;
    };
    uniforms.uTime.value = 10;
    // The first rise to 0.35 starts a burst; staying there doesn't. Falling to 0.25 isn't low
    // enough to allow another, falling to 0.2 is.
    return [
      step(0.2, 1),
      step(0.35, 1),
      step(0.35, 1),
      step(0.25, 1),
      step(0.35, 1),
      step(0.2, 1),
      step(0.35, 1),
      // Within the pause after a burst.
      step(0.2, 0.1),
      step(0.35, 0.1),
    ];
  });
  expect(steps).toEqual([false, true, false, false, false, false, true, false, false]);

  const slots = await page.evaluate(() => {
    bass = 0;
    for (const ripple of ripples) ripple.str = 0;
    // Sends the next ripple to slot 3. The count is then 4 though one ripple lives, because it
    // reaches up to the highest slot in use.
    rippleIdx = 3;
    triggerRipple(1, 2, 0.5);
    updateRipples(0.05);
    const counts = [uniforms.uRippleCount.value];
    // Another 0.02 takes the age to 2.01, which ends the ripple. The strength in its texel, floats
    // 12 to 15, must become 0 and the count must fall back.
    ripples[3].age = 1.99;
    updateRipples(0.02);
    counts.push(uniforms.uRippleCount.value);
    return { counts, texel: [...rippleData.slice(12, 16)] };
  });
  expect(slots).toEqual({ counts: [4, 0], texel: [1, 2, -10, 0] });
});

test('the cloud behind the cover wears its colours mirrored, but upright', async ({ page }) => {
  await openField(page);
  const result = await page.evaluate(() => {
    // Called twice on purpose: a second call must not leave two layers in the scene.
    createBackCoverLayer();
    createBackCoverLayer();
    const layers = scene.children.filter(child => child === backCoverGroup).length;
    const { position } = backCoverGroup!.geometry.attributes;
    refreshBackCoverColorsFromCanvas(coverPickerCanvas ?? coverTex.image);
    const names: Record<string, Set<string>> = {};
    for (let i = 0; i < position.count; i++) {
      // Names a point's quarter as seen from the front. A set with one colour means that no
      // neighbouring quarter bled into it.
      const corner = (position.getY(i) > 0 ? 'top ' : 'bottom ') + (position.getX(i) > 0 ? 'right' : 'left');
      const color = [...backCoverColorArr!.slice(i * 3, i * 3 + 3)].map(value => (value > 0.5 ? 1 : 0)).join('');
      (names[corner] ??= new Set()).add(color);
    }
    const count = scene.children.length;
    destroyBackCoverLayer();
    const corners = Object.fromEntries(Object.entries(names).map(([corner, colors]) => [corner, [...colors]]));
    return { layers, removed: count - scene.children.length, corners };
  });
  // Red, top left on the cover, is expected top right here: left and right change places, top and
  // bottom don't.
  expect(result).toEqual({
    layers: 1,
    removed: 1,
    corners: { 'top left': ['010'], 'top right': ['100'], 'bottom left': ['110'], 'bottom right': ['001'] },
  });
});

test('switching presets pulses the field, keeps the choice as told and marks its card', async ({ page }) => {
  await openField(page);
  const result = await page.evaluate(() => {
    const grid = document.getElementById('preset-grid') ?? document.body.appendChild(document.createElement('div'));
    grid.id = 'preset-grid';
    buildPresetGrid();
    const cards = [...grid.children] as HTMLElement[];
    // Text is read as a number, 12 is held to the last preset, 8, and what is negative or no
    // number becomes 0.
    const numbers = ['3', undefined, -2, 12, 'x'].map(value => {
      setPreset(value, { silent: true, noSave: true });
      return fx.preset;
    });

    // Without noSave, 0 is kept for playback. The 4 then leaves it alone, and the 2 replaces it
    // because commitPlaybackPreset outweighs noSave.
    setPreset(0, { silent: true });
    setPreset(4, { silent: true, noSave: true });
    const kept = [playbackVisualPreset];
    setPreset(2, { silent: true, noSave: true, commitPlaybackPreset: true });
    kept.push(playbackVisualPreset);

    fx.point = 1.2;
    // At 0.12 seconds the pulse shows a scatter of 0.16 and points 4.8 % larger, 1.2576 instead of
    // 1.2. By 0.25 seconds it is over and both are back at rest.
    uniforms.uTime.value = presetTransition.start + 0.12;
    tickPresetTransition();
    const swollen = [uniforms.uScatter.value, uniforms.uPointScale.value];
    uniforms.uTime.value += 0.13;
    tickPresetTransition();
    const settled = [uniforms.uScatter.value, uniforms.uPointScale.value, presetTransition.active];

    // Cards don't stand in numerical order, so this one is found by its data attribute and not by
    // position.
    cards.find(card => card.dataset.preset === '1')!.click();
    const active = cards.filter(card => card.classList.contains('active')).map(card => card.dataset.preset);
    return { order: cards.map(card => card.dataset.preset).join(''), numbers, kept, swollen, settled, active };
  });
  expect(result).toMatchObject({
    order: '067854213',
    numbers: [3, 0, 0, 8, 0],
    kept: [0, 2],
    settled: [0, 1.2, false],
    active: ['1'],
  });
  expect(result.swollen[0]).toBeCloseTo(0.16, 5);
  expect(result.swollen[1]).toBeCloseTo(1.2 * 1.048, 5);
});

test('the star river shines behind covers, with no positions of its own, and leaves room to the galaxy', async ({
  page,
}) => {
  await openField(page);
  const result = await page.evaluate(() => {
    const shown = [0, 5, 7, 8].map(preset => {
      fx.preset = preset;
      // With true the brightness jumps to its goal, so the frame time doesn't matter here; with
      // false, as further down, it fades.
      updateBackgroundStarRiverState(0.016, true);
      return [backgroundStarRiverUniforms.uAlpha.value, backgroundStarRiverParticles.visible];
    });
    fx.preset = 0;
    updateBackgroundStarRiverState(0.016, true);
    // Everything else made of points is hidden, so the renderer's count is that of the river
    // alone.
    showCoverLayers(false, false, false);
    // The lyrics have a river of their own.
    if (stageLyrics.group) stageLyrics.group.visible = false;
    renderer.render(scene, camera);
    const points = renderer.info.render.points;
    fx.backgroundStarRiver = false;
    updateBackgroundStarRiverState(1 / 60, false);
    return { shown, points, fading: backgroundStarRiverUniforms.uAlpha.value };
  });
  expect(result.shown).toEqual([
    [0.34, true],
    [0, false],
    [0, false],
    [0.28, true],
  ]);
  expect(result.points).toBe(1400);
  // One frame of a sixtieth of a second keeps 84 % of the brightness: 0.34 falls to 0.2856.
  expect(result.fading).toBeCloseTo(0.34 * 0.84, 5);
});

test('the canvas keeps its picture while new shaders are first drawn with, however many come', async ({ page }) => {
  await openPlayer(page);
  const emptied = await page.evaluate(async () => {
    // Lets the shaders of the player's own start finish, so that the measurement begins from rest.
    await until(() => !renderer.getRenderTarget() && particles.layers.mask);
    const add = () => {
      const plane = new THREE.Mesh(new THREE.PlaneGeometry(), new THREE.MeshBasicMaterial());
      scene.add(plane);
      drawOnceCompiled(plane);
      return plane;
    };
    // The graphics card takes its time, and more comes meanwhile.
    const gl = renderer.getContext() as WebGL2RenderingContext;
    const looks = new Map<WebGLSync, number>();
    let emptied = false;
    // Pretends that a fence isn't reached for five looks and is at the sixth, which stretches the
    // wait over several polls.
    gl.getSyncParameter = sync => {
      looks.set(sync, (looks.get(sync) ?? 0) + 1);
      // A camera with layer mask 0 sees nothing. Without a render target such a frame would go to
      // the canvas and blank it.
      emptied ||= !camera.layers.mask && !renderer.getRenderTarget();
      return looks.get(sync)! > 5 ? gl.SIGNALED : gl.UNSIGNALED;
    };
    let drawn: THREE.Object3D | undefined;
    const { render } = renderer;
    // Notes what is drawn apart from the main scene. Taken off the renderer, the original needs
    // call to get its this back.
    renderer.render = (object, lens) => {
      if (object !== scene) drawn = object;
      render.call(renderer, object, lens);
    };
    add();
    // The first plane's drawing must be under way before four more come; otherwise they could all
    // be handled as one batch.
    await until(() => renderer.getRenderTarget());
    const last = [add(), add(), add(), add()].at(-1);
    await until(() => drawn === last);
    // Drawing the last plane isn't the end: the target and the camera's layers have to be restored
    // before the verdict counts.
    await until(() => !renderer.getRenderTarget() && camera.layers.mask);
    return emptied;
  });
  expect(emptied).toBe(false);
});
