/*
 * Runs the skull layer inside a real page and reads back its numbers: the shape of the sculpture's
 * points, what a useless file leads to, the pose under beat and shelf, and the colour. openSkull
 * sets up its route before it opens the player, then stops the loop, so the layer moves when a
 * test steps it. Callbacks given to page.evaluate run in the browser on the player's globals, and
 * what they return crosses back as plain data.
 */
import { expect, test, type Page, type Route } from '@playwright/test';
import { openPlayer } from './player';

// x, y, z, kind and seed of two points: the forehead and the chin.
const TWO_POINTS = new Float32Array([0, 0.5, 0.5, 0.5, 0.1, 0, -1, 0.5, 1.5, 0.2]);

// Opens the player with its loop stopped. The skull's file answers as told; without an answer it's the real one.
async function openSkull(page: Page, answer?: Parameters<Route['fulfill']>[0]) {
  // The same array is handed back while the route handler still holds it, so requests made after
  // openSkull returns are counted too.
  const requests: string[] = [];
  await page.route('**/skull-decimation-points.bin*', route => {
    requests.push(route.request().url());
    return answer ? route.fulfill(answer) : route.continue();
  });
  await openPlayer(page);
  await page.evaluate(() => Object.assign(window, { animate: () => {} }));
  return requests;
}

test('the sculpture keeps to the frame in which the shaders find its teeth and turn its jaw', async ({ page }) => {
  await openSkull(page);
  const skull = await page.evaluate(async () => {
    const points = (await loadSkullParticleAsset())!;
    const bounds = { jaw: [0, -9], head: [9, -9], teeth: 0, finite: points.every(Number.isFinite) };
    for (let i = 0; i < points.length; i += 5) {
      const [x, y, z, kind] = points.subarray(i, i + 4);
      // `part` is the array inside bounds, not a copy, so the two writes below land in the result.
      // The kind has to decide, since the heights allowed at the end overlap between -0.76 and
      // -0.2.
      const part = kind >= 1 ? bounds.jaw : bounds.head;
      part[0] = Math.min(part[0], y);
      part[1] = Math.max(part[1], y);
      // The box for teeth spans y from -0.78 to -0.66: a point at -0.7 is 0.02 from the middle and
      // counts, one at -0.8 is 0.08 away and doesn't.
      if (Math.abs(y + 0.72) < 0.06 && z > 0.48 && z < 0.72 && Math.abs(x) < 0.48) bounds.teeth++;
    }
    return bounds;
  });
  expect(skull.finite).toBe(true);
  expect(skull.teeth).toBeGreaterThan(5000);
  expect(skull.jaw[0]).toBeGreaterThan(-1.07);
  expect(skull.jaw[1]).toBeLessThan(-0.2);
  expect(skull.head[0]).toBeGreaterThan(-0.76);
});

// Thirty bytes are seven and a half floats, so the cut file holds neither whole numbers nor whole
// points of 20 bytes.
for (const [name, answer, reason] of [
  ['missing', { status: 404, body: Buffer.from('') }, 'skull asset 404'],
  ['empty', { body: Buffer.from('') }, 'invalid skull asset'],
  ['cut off', { body: Buffer.alloc(30) }, 'invalid skull asset'],
] as const) {
  test(`a file that is ${name} is asked for once and leaves the preset without a skull`, async ({ page }) => {
    const warnings: string[] = [];
    page.on('console', message => message.type() === 'warning' && warnings.push(message.text()));
    const requests = await openSkull(page, answer);
    const loaded = await page.evaluate(async () => {
      // Two calls overlap and a third follows the failure; one request for all of them shows that
      // the pending load is shared and its failure is kept.
      const both = await Promise.all([loadSkullParticleAsset(), loadSkullParticleAsset()]);
      setPreset(6, { silent: true, noSave: true });
      updateSkullParticleLayer(0.1);
      return [...both, await loadSkullParticleAsset(), skullParticleGroup];
    });
    expect(loaded).toEqual([null, null, null, null]);
    expect(requests).toHaveLength(1);
    expect(warnings.filter(text => text.includes('skull particle asset load failed:'))).toEqual([
      expect.stringContaining(reason),
    ]);
  });
}

test('the skull flares and opens its mouth on a beat, gives way to the shelf and goes at once', async ({ page }) => {
  await openSkull(page, { body: Buffer.from(TWO_POINTS.buffer) });
  const seen = await page.evaluate(async () => {
    await loadSkullParticleAsset();
    setPreset(6, { silent: true, noSave: true, skipTransition: true });
    fx.cinema = false;
    // 200 steps of 0.05 s give ten seconds for eased values to settle, and rounding to one decimal
    // drops what is left of the easing.
    const rest = (beat: number, low: number) => {
      beatPulse = beat;
      bass = low;
      for (let i = 0; i < 200; i++) {
        updateCamera();
        applySkullCameraPose(0.05);
        updateSkullParticleLayer(0.05);
      }
      const { uSkullFlash, uJawOpen, uOpacity } = skullParticleGroup!.material.uniforms;
      const { position, scale } = skullParticleGroup!;
      const numbers = [uSkullFlash.value, uJawOpen.value, uOpacity.value, position.x, scale.x, camera.position.z];
      return numbers.map(value => Number(value.toFixed(1)));
    };
    uniforms.uTime.value = 0;
    const quiet = rest(0, 0);
    const kick = rest(1, 0.9);
    skullWheelZoomTarget = 1.28;
    const far = rest(0, 0);
    resetSkullPresetView(false, { smooth: true, keepLyricLock: true });
    shelfManager.getMode = () => 'side';
    shelfPinnedOpen = true;
    const shelf = rest(0, 0);
    const isShared = skullParticleGroup!.material.uniforms.uTime === uniforms.uTime;
    // No step runs between this call and the reading, so setPreset itself has to hide the skull
    // and bring its blend and jaw to zero.
    setPreset(0, { silent: true, noSave: true });
    return { quiet, kick, far, shelf, isShared, after: [skullParticleGroup!.visible, skullCameraBlend, skullJawOpen] };
  });
  // Flash, jaw, opacity, x, scale, and the camera's distance.
  expect(seen).toEqual({
    quiet: [0, 0.6, 0.9, 0, 2.3, 5],
    kick: [1, 0.8, 0.9, 0, 2.5, 5],
    far: [0, 0.6, 0.9, 0, 2.2, 6.3],
    shelf: [0, 0.6, 0.9, -1.2, 3, 5],
    isShared: true,
    after: [false, 0, 0],
  });
});

test("the bone leans a little to the cover's colour and takes on the user's own", async ({ page }) => {
  await openSkull(page, { body: Buffer.from(TWO_POINTS.buffer) });
  const colors = await page.evaluate(async () => {
    await loadSkullParticleAsset();
    createSkullParticleLayer();
    const bone = (palette: object | null, mode: 'auto' | 'custom') => {
      Object.assign(stageLyrics, { coverPalette: palette, palette });
      Object.assign(fx, { visualTintMode: mode, visualTintColor: '#ff0000' });
      syncSkullParticleColors();
      const { color, strength } = effectiveSkullVisualTint();
      return [color, strength, skullParticleGroup!.material.uniforms.uColorA.value.getHexString()];
    };
    return [
      bone({ primary: '#fff', secondary: 'rgba(0, 0, 255, 0.4)' }, 'auto'),
      bone({ primary: '#0f0' }, 'auto'),
      bone(null, 'auto'),
      bone({ primary: '#0f0' }, 'custom'),
    ];
  });
  // The secondary colour wins where there is one and loses its alpha: 'rgba(0, 0, 255, 0.4)' gives
  // '#0000ff'. Otherwise the primary counts, and without a palette the user's red at a weak 0.14.
  // Custom mode passes over the palette at 0.98.
  expect(colors.map(([color, strength]) => [color, strength])).toEqual([
    ['#0000ff', 0.3],
    ['#00ff00', 0.3],
    ['#ff0000', 0.14],
    ['#ff0000', 0.98],
  ]);
  expect(colors[3][2]).toMatch(/^f[0-9a-f]1[0-9a-f]1[0-9a-f]$/);
});
