/*
 * Drives the player's hand control in a real page and checks labels, movement and camera. One test
 * feeds made-up landmarks to `processHandFrame` under its own clock, so its numbers are exact. The
 * next lets the tracker read a drawn hand through a fake camera and counts live tracks, and the
 * last breaks the start in two ways and expects one message.
 */
import { expect, test } from '@playwright/test';
import { fileURLToPath } from 'node:url';
import { browserArgs, findChromium } from './chromium.mjs';
import { openPlayer } from './player';

// The camera shows a drawn hand, held up flat.
const picture = fileURLToPath(new URL('open-hand.mjpeg', import.meta.url));
const camera = ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'];
test.use({
  launchOptions: {
    executablePath: findChromium(),
    args: [...browserArgs, '--disable-gpu-compositing', ...camera, `--use-file-for-fake-video-capture=${picture}`],
  },
});

test('a hand pushes, grabs and spins the field, and is forgotten when it stays away', async ({ page }) => {
  await openPlayer(page);
  const seen = await page.evaluate(() => {
    let now = performance.now();
    // Time moves only where `now` is raised, so the gap between two frames is exactly the `ms`
    // passed to `show`.
    performance.now = () => now;
    // `reach` is how far the fingertips are from the palm, in palm widths.
    const hand = (x: number, reach: number, isPinch = false) => {
      // The points start on one spot, each as an object of its own so that one can move alone.
      // Moving 5 and 17 apart by 0.05 each makes the palm 0.1 wide, so a `reach` of 1.4 puts the
      // fingertips 0.14 above it.
      const lm = Array.from({ length: 21 }, () => ({ x, y: 0.5 }));
      lm[5].x -= 0.05;
      lm[17].x += 0.05;
      for (const tip of [8, 12, 16, 20]) lm[tip].y -= reach * 0.1;
      // A pinch makes thumb and index tip one object, so their distance is 0.
      lm[4] = isPinch ? lm[8] : { x: x + 0.3, y: 0.5 };
      return lm;
    };
    const show = (ms: number, lm: { x: number; y: number }[]) => {
      now += ms;
      handLmSmooth = null;
      processHandFrame(lm);
      return document.getElementById('gesture-label')!.textContent;
    };
    const burst = uniforms.uBurstAmt;
    const steps: unknown[] = [];
    // Reset before each frame, to read that frame's push alone: the second open hand in a row must
    // add 0.
    burst.value = 0;
    steps.push(show(33, hand(0.5, 0.62, true)), burst.value, gestureGrip.pulse); // a fist, though the tips touch
    burst.value = 0;
    steps.push(show(33, hand(0.5, 1.4)), burst.value, gestureGrip.target);
    burst.value = 0;
    steps.push(show(33, hand(0.5, 1.4)), burst.value);

    gestureRotation.y = 0;
    particleSpin.vy = 3;
    steps.push(show(33, hand(0.5, 1.4, true)), particleSpin.vy);
    // To the camera's left is to the user's right.
    steps.push(show(200, hand(0.4, 1.4, true)), gestureRotation.y.toFixed(3), particleSpin.vy.toFixed(3));
    // No time passes before this frame, yet the spin must stay finite, at 6.2. The rotation
    // follows the distance: 0.1 gave 0.430, another 0.06 adds 0.258, together 0.688.
    steps.push(show(0, hand(0.34, 1.4, true)), gestureRotation.y.toFixed(3), particleSpin.vy);
    steps.push(show(33, hand(0.34, 1.4)), particleSpin.vy);

    // Half a second without a hand keeps it, another 200 ms drops it.
    now += 500;
    onHandLost();
    steps.push(!!handLmSmooth);
    now += 200;
    onHandLost();
    steps.push(!!handLmSmooth, document.getElementById('gesture-label')!.textContent);
    return steps;
  });
  expect(seen).toEqual([
    ...['握拳收束', 0.26, 1],
    ...['张开恢复', 0.18, 0],
    ...['张开恢复', 0],
    ...['捏合拖动', 0],
    ...['拖动中', '0.430', '2.580'],
    ...['拖动中', '0.688', 6.2],
    ...['松开', 6.2],
    ...[true, false, '待命'],
  ]);
});

test('the real tracker finds the hand, with one camera however often it is switched', async ({ page }) => {
  // Without a GPU, the tracker counts faster on the processor.
  await page.addInitScript(() => {
    // The setter catches the class when the page's script assigns it, and the page then gets the
    // subclass.
    let Hands: any;
    Object.defineProperty(window, 'Hands', {
      get: () => Hands,
      set: original => {
        Hands = class extends original {
          setOptions(options: object) {
            super.setOptions({ ...options, useCpuInference: true });
          }
        };
      },
    });
    // Keeps the tracks of each opened camera, so that those left running can be counted later.
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    const cameras: MediaStreamTrack[] = [];
    navigator.mediaDevices.getUserMedia = async options => {
      const stream = await open(options);
      cameras.push(...stream.getTracks());
      return stream;
    };
    Object.assign(window, { cameras });
  });
  const requests: string[] = [];
  page.on('request', request => requests.push(request.url()));
  await openPlayer(page);
  expect(requests.filter(url => url.includes('/optional/'))).toEqual([]);

  const running = () =>
    page.evaluate(() => {
      const { cameras } = window as unknown as { cameras: MediaStreamTrack[] };
      return [cameras.filter(track => track.readyState === 'live').length, document.querySelectorAll('video').length];
    });
  const [before, videos] = await running();
  expect(before).toBe(0);
  await page.evaluate(() => {
    // No waiting in between, so the starts overlap.
    for (const mode of ['gesture', 'gesture', 'off', 'gesture']) setCamMode(mode);
  });
  await expect(page.locator('#gesture-label')).toHaveText('张开恢复', { timeout: 90_000 });
  expect(await running()).toEqual([1, videos + 1]);

  // Unplugged, and switched on again but off while the camera opens.
  const unplugged = await page.evaluate(() => {
    // Stopping a track fires no `ended`, so the event is sent by hand.
    (handVideo!.srcObject as MediaStream).getVideoTracks()[0].dispatchEvent(new Event('ended'));
    return [document.getElementById('toast')!.textContent, fx.cam];
  });
  expect(unplugged).toEqual(['摄像头已断开，手势已关闭', 'off']);
  await page.evaluate(async () => {
    // The promise is held, not awaited, so that the switch-off falls into the start.
    const start = startGestureControl();
    setCamMode('off');
    await start;
  });
  expect(await running()).toEqual([0, videos]);
  await expect(page.locator('#gesture-hud')).not.toHaveClass(/show/);
  expect(await page.evaluate(() => gestureActive)).toBe(false);
});

test('a start that fails says so and switches off, be it a changed file or a camera that is refused', async ({
  page,
}) => {
  await page.route('**/hands.binarypb', route => route.fulfill({ body: 'another graph' }));
  // Left on the last time, so the player starts with it.
  await openPlayer(page, { storage: { 'vorlane-lyric-layout-v1': JSON.stringify({ cam: 'gesture' }) } });
  const failure = '手势启动失败 (需要摄像头权限)';
  await expect(page.locator('#toast')).toHaveText(failure);
  await expect(page.locator('#cam-seg .active')).toHaveText('关闭');

  const refused = await page.evaluate(async () => {
    showToast('');
    // With a tracker already there, the start gets as far as the camera.
    handTracker = {} as HandTracker;
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'));
    setCamMode('gesture');
    await gestureStart;
    return [document.getElementById('toast')!.textContent, fx.cam, document.querySelectorAll('body > video').length];
  });
  expect(refused).toEqual([failure, 'off', 0]);
});
