/*
 * Feeds the terrain made-up sound levels and settings, and reads back what it built or set in its
 * shaders. `openTerrain` replaces the page's `animate`, so that time passes in the terrain by
 * direct calls of `update` with a sixtieth of a second. The three tests look at the reaction to
 * sound, at when the layer is rebuilt, and at what the renderer still holds after leaving.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Opens the player with its loop stopped, so that the terrain moves only when a test says so.
async function openTerrain(page: Page) {
  await openPlayer(page);
  await page.evaluate(() => Object.assign(window, { animate: () => {} }));
}

test('the ground strikes with the kick, flows with the voice and lies still in the quiet', async ({ page }) => {
  await openTerrain(page);
  const heard = await page.evaluate(() => {
    setPreset(7, { silent: true });
    const ground = () => sonicTerrain.layer!.terrain.material.uniforms;
    // A slot whose `w` is 0 holds no ripple, so this counts the strikes that left one.
    const ripples = () => ground().uRipples.value.filter((ripple: THREE.Vector4) => ripple.w !== 0).length;
    const listen = (audio: object, frames = 30) => {
      // Thirty frames make half a second of terrain time without waiting for the screen. The
      // rounds share one layer, so their order matters.
      for (let i = 0; i < frames; i++) VorlaneSonicHalmerisk.update(1 / 60, { scene, fx, audio });
      const { uSubBass, uMid, uPresence } = ground();
      return [uSubBass, uMid, uPresence].map(({ value }) => Number(value.toFixed(2)));
    };
    Math.random = () => 0.99; // neither snares nor meteors
    const quiet = listen({ bass: 0.02, mid: 0.04, treble: 0, beat: 0, energy: 0.03 });
    const none = ripples();
    const kick = listen({ sonicDetailed: true, subBass: 0.6, kickEnvelope: 0.9 });
    const one = ripples();
    const voice = listen({ sonicDetailed: true, mid: 0.7, presence: 0.5, kickEnvelope: 0.2 });
    // Five levels do, too, where there's no spectrum.
    const fiveLevels = listen({ bass: 0.5, mid: 0.6, treble: 0.2, beat: 0.9, energy: 0.5 });
    return { quiet, none, kick, one, voice, fiveLevels, two: ripples() };
  });
  expect(heard).toEqual({
    quiet: [0.01, 0.04, 0],
    none: 0,
    kick: [1.2, 0, 0],
    one: 1,
    voice: [0.83, 0.7, 0.27],
    fiveLevels: [1.2, 0.56, 0.03],
    two: 2,
  });
});

test('the settings decide how many columns there are, and only a new number builds them anew', async ({ page }) => {
  await openTerrain(page);
  const built = await page.evaluate(() => {
    const settings = (density: number | null, quality?: string) =>
      ({ preset: 7, sonicGroundDensity: density, performanceQuality: quality }) as any;
    let previous: unknown;
    return [
      settings(46),
      settings(47),
      settings(50),
      settings(50, 'eco'),
      settings(null, 'eco'),
      settings(100, 'ultra'),
      { ...settings(100, 'ultra'), sonicGroundFloatingCount: 0 },
    ].map(fx => {
      // The layer is built or kept within this call, which is why it can be compared right after.
      VorlaneSonicHalmerisk.update(1 / 60, { scene, fx });
      const { layer } = sonicTerrain;
      const isNew = layer !== previous;
      previous = layer;
      // The columns form a square, so the root gives those along one side. Densities 46 and 47
      // both end at 156 and share a layer, while 50 gives 160 and a new one. A change in the
      // floating blocks alone, from 80 to 0, brings a new layer, too.
      return [Math.sqrt(layer!.terrain.count), layer!.floatingBlocks.count, isNew];
    });
  });
  expect(built).toEqual([
    [156, 80, true],
    [156, 80, false],
    [160, 80, true],
    [112, 80, true],
    [112, 80, false],
    [224, 80, true],
    [224, 0, true],
  ]);
});

test('leaving the terrain frees all that it made, even while its shaders are compiled', async ({ page }) => {
  await openTerrain(page);
  const [before, after] = await page.evaluate(async () => {
    const held = () => [renderer.info.memory.geometries, renderer.info.programs!.length, scene.children.length];
    // Nothing waits for its shaders any more, and all that shows has been drawn.
    const settled = async () => {
      await until(() => {
        // New shaders are first drawn with beside the canvas.
        let waiting = !!renderer.getRenderTarget();
        // An object with an empty layer mask is drawn by no camera, so one that is held back this
        // way still counts as waiting.
        scene.traverse(({ layers }) => (waiting ||= !layers.mask));
        return !waiting;
      });
      renderer.render(scene, camera);
    };
    const visit = async (pause: number) => {
      setPreset(7, { silent: true, noSave: true });
      if (pause) await new Promise(resolve => setTimeout(resolve, pause));
      VorlaneSonicHalmerisk.update(1 / 60, { scene, fx });
      renderer.render(scene, camera);
      setPreset(0, { silent: true, noSave: true });
    };
    setShelfMode('off'); // its cards would come in the meantime
    // What a first visit leaves in the renderer for good is part of the measure, so the count
    // begins after it.
    await visit(300);
    await settled();
    const before = held();
    // `i % 2 && 60` gives 0 and 60 in turn: three visits are left at once and three after 60 ms.
    for (let i = 0; i < 6; i++) await visit(i % 2 && 60);
    await settled();
    return [before, held()];
  });
  expect(after).toEqual(before);
});
