/*
 * Tests the wallpaper at two levels: its sound analysis, themes and pace as plain objects in Node,
 * and the finished page in a browser. The plain tests feed in made-up spectra, clock times and
 * drawing times, so their results don't hang on the speed of the machine. The browser tests wrap
 * the canvas and WebGL functions before the page loads, then judge the terrain by the boxes it
 * draws and by how bright the picture is. One of them moves the page's clock by hand, frame by
 * frame; the other lets it run.
 */
import { readFileSync } from 'node:fs';
import { runInThisContext } from 'node:vm';
import { expect, test, type Page } from '@playwright/test';
import { transformSync } from 'esbuild';
import { AudioAnalyzer } from '../client/workshop/wallpaper/analyser';
import { Pace } from '../client/workshop/wallpaper/pace';
import { buildCustomTheme, ThemeCycle, terrainThemes } from '../client/workshop/wallpaper/themes';

// What the wallpaper shares with the player, it finds by global names.
for (const shared of ['js/modules/00-state/04-fx-defaults/2-numbers-and-colours', 'sonic-workshop-preset/1-messages']) {
  // Run as a script in the global scope, so that its top-level names are visible to the imported
  // modules. Those modules are loaded before this loop runs, so they can use the names only inside
  // calls, not while loading.
  runInThisContext(transformSync(readFileSync(`client/${shared}.ts`, 'utf8'), { loader: 'ts' }).code);
}

const spectrum = (level: (bin: number) => number) => Array.from({ length: 512 }, (_, bin) => level(bin));

test('the wallpaper tells kicks, hiss and silence apart', () => {
  const analyser = new AudioAnalyzer();
  const fired: string[] = [];
  // Only the action is kept. The order in the list shows what fired and how often.
  analyser.onFreqTrigger = (_value, _kind, action) => fired.push(action);
  let now = 1000;
  const hear = (samples: number[], steps = 1) => {
    // The test runner needs its clock back.
    const { now: realNow } = performance;
    // The analyser reads the time itself, so a made-up clock takes the place of the real one. It
    // moves by a sixtieth of a second per step, and the real one is put back before hear()
    // returns.
    performance.now = () => now;
    // Handed over once and then heard in every step, as a sound that is held.
    analyser.setWallpaperAudioData(samples);
    for (let i = 0; i < steps; i++) {
      now += 1000 / 60;
      analyser.getAudioData(1 / 60);
      analyser.getIdleWaveIntensity(1 / 60);
    }
    performance.now = realNow;
  };
  const silence = spectrum(() => 0);
  const kick = spectrum(bin => (bin <= 12 ? 0.5 : 0));
  const hiss = spectrum(bin => (bin >= 100 && bin <= 300 ? 0.3 : 0));

  // 60 steps are one second of quiet, which is too short for the idle wave. The 90 that follow
  // make it two and a half seconds, and by then it's at full strength.
  hear(silence, 60);
  expect(analyser.currentIdleIntensity).toBe(0);
  hear(silence, 90);
  expect(analyser.currentIdleIntensity).toBe(1);

  // The kick is held for half a second and still fires once, not in every step.
  hear(kick, 30);
  expect(fired).toEqual(['Pulse']);
  expect(analyser.smoothedData).toMatchObject({ subBass: expect.closeTo(0.5, 1), air: 0 });
  // Five steps are about 83 ms. The kick returns too soon after the first one to fire again.
  hear(silence, 5);
  hear(kick, 5); // still at rest
  expect(fired).toEqual(['Pulse']);
  hear(silence, 60);
  hear(hiss, 20);
  expect(fired).toEqual(['Pulse', 'Meteor']);
  // With the 20 steps before, the hiss has lasted 80 steps, time enough for the idle wave to fade
  // out entirely.
  hear(hiss, 60);
  expect(analyser.currentIdleIntensity).toBe(0);

  // A short spectrum is stretched, a long one thinned out, an empty one silent.
  for (const [samples, bin3] of [
    [[0.1, 0.2, ...Array(126).fill(0)], 0.1],
    [Array.from({ length: 1024 }, (_, i) => i), 6],
    [[], 0],
  ] as const) {
    analyser.setWallpaperAudioData(samples);
    // Bin 3 tells the cases apart. 128 values are spread over 512 bins, four to each, so bin 3
    // still gets the first, 0.1. Of 1024 values every second one is taken, so bin 3 gets number 6.
    expect(analyser.getWallpaperAudioData()[3]).toBe(bin3);
  }
});

test('themes blend into each other, and colours that cannot be read fall back', () => {
  const { nocturnal, 'ocean-deep': ocean, 'arctic-aurora': arctic } = terrainThemes;
  const cycle = new ThemeCycle();
  cycle.restart(0);
  // Half of the 50 seconds have passed, so the colours lie midway between the first two themes,
  // while the id already names the one to come.
  const middle = cycle.at(25_000, 50);
  expect(middle.id).toBe('ocean-deep');
  expect(middle.uCoolCore[0]).toBeCloseTo((nocturnal.uCoolCore[0] + ocean.uCoolCore[0]) / 2);
  // Once the time is up, the theme must be reached exactly, with no rest of the blend.
  expect(cycle.at(50_000, 50)).toEqual(ocean);
  cycle.restart(60_000); // goes on where it was left
  expect(cycle.at(60_000, 50)).toEqual(ocean);
  expect(cycle.at(110_000, 50)).toEqual(arctic);

  // Surrounding blanks and the short form with three digits are understood. A colour name and a
  // code of five digits are not, and each falls back to a colour of its own. A glow of 0 comes out
  // as 1.
  const custom = buildCustomTheme({
    uBaseColor1: ' #F00 ',
    uBaseColor2: 'red',
    uCoolCore: '#12345',
    uGlowIntensity: 0,
  });
  expect(custom).toMatchObject({
    id: 'vorlane-custom',
    uBaseColor1: [1, 0, 0],
    uBaseColor2: [0x13 / 255, 0x06 / 255, 0x10 / 255],
    uCoolCore: [0xcb / 255, 0x6c / 255, 0x89 / 255],
    uGlowIntensity: 1,
  });
});

test('the wallpaper is drawn as finely as the machine manages, and does not waver', () => {
  const pace = new Pace();
  const draw = (pictures: number, ms: number) => {
    let fineness = pace.after(ms);
    // Gives the fineness after the last picture. pictures must be at least 1: from 0 the countdown
    // would pass below zero and not stop.
    while (--pictures) fineness = pace.after(ms);
    return [fineness.pillars, fineness.samples];
  };
  // It starts coarse, at half the pillars and no samples, and climbs within the next eight quick
  // pictures.
  expect(draw(1, 0)).toEqual([0.5, 0]);
  expect(draw(8, 0)).toEqual([1, 4]);
  // A single slow picture changes nothing.
  expect(draw(2, 200)).toEqual([1, 4]);
  // One quick picture wipes out the two slow ones before it. Without it, the next slow one would
  // be the third in a row.
  expect(draw(1, 0)).toEqual([1, 4]);
  // Three slow pictures in a row cost one step. The samples go first, and the pillars only with
  // the next three.
  expect(draw(3, 80)).toEqual([1, 0]);
  expect(draw(3, 80)).toEqual([0.7, 0]);
  // Neither quick nor slow: so it stays.
  expect(draw(5000, 40)).toEqual([0.7, 0]);
  // With room again, it gets finer, but later each time that this was too much.
  const until = (pillars: number) => {
    // Counts the quick pictures needed to reach a fineness. The loop has no other end, so ask only
    // for one that will be reached.
    for (let pictures = 1; ; pictures++) if (draw(1, 0)[0] === pillars) return pictures;
  };
  const first = until(1);
  // Three slow pictures right after the step up take it back. That makes the next wait twice as
  // long.
  draw(3, 80);
  expect(first).toBeGreaterThan(100);
  expect(until(1)).toBe(2 * first);
});

// Keeps the picture for reading, and notes how many boxes each call draws. Pillars come in rows, with 18 corners each.
function watchDrawing() {
  // This function is sent to the page as text, so it can't use anything from the file around it.
  // It has to be there before the page makes its canvas.
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, options?: object) {
    // Without this the browser may clear the drawing once it's on the screen, and reading it later
    // would find nothing.
    return getContext.call(this, kind, { ...options, preserveDrawingBuffer: true });
  } as typeof getContext;
  const { drawElementsInstanced } = WebGL2RenderingContext.prototype;
  const drawn = ((window as any).drawn = { pillars: 0, sparks: 0 });
  WebGL2RenderingContext.prototype.drawElementsInstanced = function (...call) {
    const [, corners, , , count] = call;
    // 1080 corners are a row of 60 pillars; drawn 60 times, they make 3600. Calls with 36 corners
    // or fewer count as sparks. The pillars are those of the latest call, while the sparks add up
    // until drawn() resets them.
    if (corners % 18 === 0 && corners > 36) drawn.pillars = (corners / 18) * count;
    else drawn.sparks += count;
    drawElementsInstanced.apply(this, call);
  };
}

/** How bright the picture is around a point, given in parts of its sides. */
const brightness = (page: Page, x: number, y: number) =>
  page.evaluate(
    ([x, y]) => {
      const canvas = document.querySelector('canvas')!;
      const copy = new OffscreenCanvas(1, 1).getContext('2d')!;
      // Shrinks a square of 30 by 30 pixels to a single one, so that one pillar's edge doesn't
      // decide the result. The sum of the three colours runs from 0 to 765.
      copy.drawImage(canvas, canvas.width * x - 15, canvas.height * y - 15, 30, 30, 0, 0, 1, 1);
      const [red, green, blue] = copy.getImageData(0, 0, 1, 1).data;
      return red + green + blue;
    },
    [x, y],
  );

const drawn = (page: Page) =>
  page.evaluate(() => {
    const { drawn } = window as any;
    const { sparks } = drawn;
    // Reading also resets, so each call tells of the sparks since the one before.
    drawn.sparks = 0;
    return { pillars: drawn.pillars, hasSparks: sparks > 0 };
  });

test('the terrain rises with the music, takes clicks while it is quiet, and the card names the song', async ({
  page,
}) => {
  const errors: string[] = [];
  page.on('pageerror', error => errors.push(String(error)));
  await page.addInitScript(watchDrawing);
  await page.clock.install({ time: 0 });
  await page.setViewportSize({ width: 400, height: 240 });
  // From here on the page's time stands still unless run() moves it. Both clock calls come before
  // the page is opened, so it never sees the real time.
  await page.clock.pauseAt(1000);
  await page.goto('/app/workshop/vorlane-bridge.html');
  // A frame at a time: each waits for the picture of the one before, however long that takes.
  const run = async (frames: number) => {
    for (; frames > 0; frames--) {
      // 200 ms is one frame at the five per second that are set below.
      await page.clock.runFor(200);
      await page.evaluate(() => {
        const gl = document.querySelector('canvas')!.getContext('webgl2')!;
        // Reading a pixel makes the browser finish the drawing first. Without it, frames could
        // pile up on a slow machine.
        gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      });
    }
  };
  const play = async (samples: number[], frames: number) => {
    await page.evaluate(heard => (window as any).__vorlaneApplyAudio(heard), samples);
    await run(frames);
  };

  await page.evaluate(() => {
    const { wallpaperPropertyListener, __vorlaneApplyProperties } = window as any;
    wallpaperPropertyListener.applyGeneralProperties({ fps: { value: 5 } });
    // Everything that could make sparks or move the view by itself is off, so the sparks further
    // down can only come from the click.
    __vorlaneApplyProperties({
      theme: 'ocean-deep',
      gridSize: 60,
      autoRotateEnabled: false,
      pulseEnabled: false,
      meteorEnabled: false,
      idleWaveEnabled: false,
      showPlayerController: true,
    });
  });
  await play(Array(512).fill(0), 4);
  expect(await drawn(page)).toEqual({ pillars: 3600, hasSparks: false });
  await expect(page.locator('main')).toHaveCSS('background-color', 'rgb(1, 2, 7)');
  const quiet = await brightness(page, 0.5, 0.45);
  expect(await brightness(page, 0.5, 0.05)).toBeLessThan(20); // above the horizon

  await page.mouse.click(200, 130);
  await run(3);
  expect(await drawn(page)).toMatchObject({ hasSparks: true });

  const card = page.locator('.card');
  await expect(card).toHaveCSS('opacity', '0');
  await page.evaluate(() =>
    (window as any).__vorlaneApplyMedia({ title: '夜航', artist: '甲', isPlaying: true, position: 10, duration: 75.9 }),
  );
  // 13 frames are 2.6 seconds, so the song moves from 10 to 12.6 and the card shows 0:12. The 75.9
  // seconds become 1:15: both are cut, not rounded.
  await play(
    spectrum(bin => (bin < 25 ? 0.5 : 0.06)),
    13,
  );
  expect(await brightness(page, 0.5, 0.45)).toBeGreaterThan(quiet + 150);
  await expect(card).toHaveCSS('opacity', '1');
  await expect(card).toContainText(/夜航\s*甲\s*0:12\/1:15/);

  // Called only to throw away the sparks counted so far. Otherwise those of the first click would
  // pass for new ones.
  await drawn(page);
  await page.mouse.click(200, 130);
  await run(3);
  expect(await drawn(page)).toMatchObject({ hasSparks: false });

  // Paused, the card goes with the last of the sound; switched off, it's gone.
  await page.evaluate(() => (window as any).__vorlaneApplyMedia({ title: '夜航', position: 12, duration: 75.9 }));
  // The song is paused, but the last sound hasn't died away yet. It takes the 23 silent frames
  // below, 4.6 seconds, for the card to fade.
  await expect(card).toHaveCSS('opacity', '1');
  await play(Array(512).fill(0), 23);
  await expect(card).toHaveCSS('opacity', '0');
  await page.evaluate(() => (window as any).__vorlaneApplyProperties({ showPlayerController: false }));
  await expect(card).toHaveCount(0);
  expect(errors).toEqual([]);
});

test('without a page that feeds it, the wallpaper shows its terrain', async ({ page }) => {
  const errors: string[] = [];
  page.on('pageerror', error => errors.push(String(error)));
  await page.addInitScript(watchDrawing);
  // Serves a page with just the root element and the wallpaper's script, so no bridge sends it
  // properties, sound or songs.
  await page.route('**/workshop/alone.html', route =>
    route.fulfill({
      contentType: 'text/html',
      body: '<div id="root"></div><script type="module" src="wallpaper.js"></script>',
    }),
  );
  await page.setViewportSize({ width: 200, height: 120 });
  await page.goto('/app/workshop/alone.html');
  // The clock runs freely here, so the first picture is waited for. With no settings sent, the
  // grid is 160 by 160.
  await expect.poll(() => drawn(page)).toEqual({ pillars: 160 * 160, hasSparks: false });
  expect(errors).toEqual([]);
});
