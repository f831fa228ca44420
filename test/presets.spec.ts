/*
 * Switches through the presets, one round first and fifty more after it, and compares what the
 * renderer holds before and after them. The page's own frame scheduling is switched off and its
 * clock replaced, so that run() alone moves time on, 50 ms a frame. Both measurements are taken on
 * preset 0, compiled and eighty frames on.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test('fifty rounds through all presets leave nothing behind on the graphics card', async ({ page }) => {
  // No playlists: the shelf would go on drawing their cards.
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page);
  const held = await page.evaluate(async () => {
    await loadSkullParticleAsset();
    // Frames come when they're asked for, on a clock of their own.
    let now = performance.now();
    performance.now = () => now;
    Object.assign(window, { scheduleNextMainLoopFrame: () => {} });
    const run = (frames: number) => {
      for (; frames; frames--) {
        now += 50;
        animate();
      }
    };
    const compiled = () =>
      until(() => {
        let waiting = false;
        // What isn't compiled yet is on no layer.
        scene.traverse(({ layers }) => (waiting ||= !layers.mask));
        return !waiting;
      });
    const round = async (inHaste: boolean) => {
      for (const preset of presetMeta.keys()) {
        setPreset(preset, { silent: true, noSave: true });
        run(3);
        if (!inHaste) await compiled();
        run(3);
      }
    };
    const held = async () => {
      setPreset(0, { silent: true, noSave: true });
      await compiled();
      run(80);
      const { memory, programs } = renderer.info;
      return { ...memory, programs: programs!.length, objects: scene.children.length };
    };
    // What is made on first use and then kept is counted in the first measurement already, so it
    // doesn't pass for a leak.
    await round(false);
    const before = await held();
    // One round in ten waits for compilation; the other nine switch on after six frames, whether a
    // preset is ready or not.
    for (let i = 0; i < 50; i++) await round(i % 10 > 0);
    return { before, after: await held() };
  });
  expect(held.before.geometries).toBeGreaterThan(0);
  expect(held.after).toEqual(held.before);
});
