/*
 * Checks how the player's camera behaves while it orbits, flies freely, follows focus zones and
 * answers the mouse. Each test opens the player, works page globals such as orbit, freeCamera and
 * fx inside page.evaluate, and compares the plain values that come back. Where motion or waiting
 * matters, the tests move time themselves, either by replacing performance.now and calling the
 * update functions or through Playwright's clock, so the results don't depend on the machine's
 * speed. What one evaluate sets stays in the page for the next, so the steps of a test build on
 * each other and can't be reordered.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Presses, moves and turns on the canvas at once, so that no frame comes in between.
const onCanvas = (page: Page, events: [type: string, x: number, y: number, more?: object][]) =>
  page.evaluate(list => {
    for (const [type, clientX, clientY, more] of list) {
      // `more` is spread last to add what a single event needs, such as deltaY or button. Bubbling
      // lets listeners above the canvas hear the event too.
      const init = { clientX, clientY, bubbles: true, cancelable: true, ...more };
      renderer.domElement.dispatchEvent(type === 'wheel' ? new WheelEvent(type, init) : new MouseEvent(type, init));
    }
  }, events);

test('a stored free camera comes back held at its place, within bounds', async ({ page }) => {
  // The stored state is bad on purpose: x is out of bounds, y is no number, z and yaw are missing,
  // fov is too small and pitch goes past upright. Each value has to be repaired by itself: x to
  // 80, y to 0, z to 6.6, fov to 26, pitch to just under a quarter turn.
  await openPlayer(page, {
    storage: {
      'vorlane-free-camera-v1': JSON.stringify({ active: true, position: { x: 1000, y: 'up' }, fov: 10, pitch: 9 }),
    },
  });
  const restored = await page.evaluate(() => {
    // Without this call camera.position wouldn't yet show the restored place, and `shown` is there
    // to prove that the view really stands at it.
    updateCamera();
    const { active, locked, position, yaw, pitch, fov } = freeCamera;
    return { active, locked, at: position.toArray(), shown: camera.position.toArray(), yaw, pitch, fov };
  });
  expect(restored).toEqual({
    active: false,
    locked: true,
    at: [80, 0, 6.6],
    shown: [80, 0, 6.6],
    yaw: 0,
    pitch: 0.49 * Math.PI,
    fov: 26,
  });

  // Text that JSON can't parse must give a state that isn't locked, not an exception.
  await page.evaluate(() => localStorage.setItem(FREE_CAMERA_STORE_KEY, '{broken'));
  expect(await page.evaluate(() => readFreeCameraState().locked)).toBe(false);
});

test('the free camera flies level in speed, brakes to a stop and goes home the short way', async ({ page }) => {
  await openPlayer(page, { still: true });
  const flight = await page.evaluate(() => {
    toggleFreeCamera();
    // With yaw and pitch at 0, W leads towards negative z and D towards positive x, which
    // `diagonal` relies on below.
    freeCamera.yaw = freeCamera.pitch = 0;
    freeCamera.keys = { KeyW: true, KeyD: true };
    // Flies whole frames of 1/60 second and returns the speed at their end, so fly(120) is two
    // seconds, enough to reach the full speed.
    const fly = (frames: number) => {
      for (let i = 0; i < frames; i++) updateFreeCamera(1 / 60);
      return freeCamera.velocity.length();
    };
    const walk = fly(120);
    const { x, z } = freeCamera.velocity;
    freeCamera.keys.ShiftLeft = true;
    const run = fly(120);
    freeCamera.keys = {};
    // The properties are evaluated in order, so both last calls brake on from the running speed:
    // after 22 frames some speed is left, and the 23rd frame brings it to exactly 0.
    return { walk, diagonal: x > 0 && z < 0 && Math.abs(x + z) < 1e-6, run, almost: fly(22), stopped: fly(1) };
  });
  expect(flight).toMatchObject({ diagonal: true, stopped: 0 });
  // This is the length of the velocity with both keys held. If each axis reached 2.35 by itself,
  // it would be about 3.32.
  expect(flight.walk).toBeCloseTo(2.35, 4);
  expect(flight.run).toBeCloseTo(6.2, 4);
  expect(flight.almost).toBeGreaterThan(0);

  const home = await page.evaluate(() => {
    let now = 10_000;
    performance.now = () => now;
    // Yaw 3 and the baseline's -3 lie 6 apart through zero, but only about 0.28 apart across the
    // half turn, so the short way leads upwards over pi.
    setOrbitBaseline(-3, 0.2, 7);
    freeCamera.yaw = 3;
    resetFreeCameraToDefault();
    const farthest = { yaw: 3 };
    // The limit ends the loop if the tween never does; the time would then be 1000 and fail the
    // check for 620.
    while (freeCamera.resetTween && now < 11_000) {
      now += 10;
      updateFreeCamera(0.01);
      // A negative yaw counts as 9, so the minimum falls below 3 only if the camera turns back
      // through the values between 0 and 3, the long way round.
      farthest.yaw = Math.min(farthest.yaw, freeCamera.yaw < 0 ? 9 : freeCamera.yaw);
    }
    applyFreeCameraToCamera();
    const { locked } = freeCamera;
    const pose = [orbit.theta, orbit.phi, orbit.radius, orbit.userTheta, orbit.baselineRadius];
    return { ms: now - 10_000, locked, farthest: farthest.yaw, pose: pose.map(value => Number(value.toFixed(6))) };
  });
  expect(home.ms).toBeLessThanOrEqual(620);
  expect(home).toMatchObject({ locked: false, farthest: 3, pose: [-3, 0.2, 7, -3, 7] });
});

test('the keys fly the free camera, and leave typing and the other shortcuts alone', async ({ page }) => {
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    const calls: string[] = [];
    // The targets of the shortcuts become recorders: a key press leaves a name in `calls`, a toast
    // its text.
    Object.assign(window, {
      calls,
      togglePlay: () => calls.push('play'),
      showToast: (text: string) => calls.push(text),
      shelfManager: { next: () => calls.push('next'), prev: () => calls.push('prev') },
    });
    const field = document.createElement('input');
    field.id = 'typed';
    field.style.cssText = 'position: fixed; inset: 0 auto auto 0; z-index: 99999';
    document.body.append(field);
  });
  // splice(0) empties the list as it reads it, so each state holds only the calls since the
  // previous one.
  const state = () =>
    page.evaluate(() => ({
      flying: freeCamera.active,
      held: Object.keys(freeCamera.keys).filter(code => freeCamera.keys[code]),
      calls: (Reflect.get(window, 'calls') as string[]).splice(0),
    }));
  const { keyboard } = page;

  await page.focus('#typed');
  for (const key of ['r', 'k', ']', 'w', 'Space']) await keyboard.press(key);
  expect(await page.inputValue('#typed')).toBe('rk]w ');
  expect(await state()).toEqual({ flying: false, held: [], calls: [] });

  await page.evaluate(() => document.getElementById('typed')!.blur());
  for (const key of ['k', ']', 'PageUp', 'Space']) await keyboard.press(key);
  // K accounts for the first two toasts, as the free camera is off; the other three keys follow in
  // the order pressed.
  expect((await state()).calls).toEqual(['视角回正', '镜头已回正', 'next', 'prev', 'play']);

  // Sends one half of a key press to whatever has the focus, so that a key can stay held or be
  // released elsewhere.
  const send = (type: 'keydown' | 'keyup', code: string, repeat = false) =>
    page.evaluate(
      ([type, code, repeat]) => {
        const key = code === 'Space' ? ' ' : code.at(-1)!.toLowerCase();
        const event = new KeyboardEvent(type, { code, key, repeat, bubbles: true, cancelable: true });
        document.activeElement!.dispatchEvent(event);
      },
      [type, code, repeat] as const,
    );
  await send('keydown', 'KeyR');
  // A held key repeats its keydown. If that counted as a press, R would switch the free camera
  // straight off again.
  await send('keydown', 'KeyR', true);
  await send('keyup', 'KeyR');
  await send('keydown', 'KeyW');
  await send('keydown', 'Space');
  // In flight Space is a held key like W, so 'play' is missing: the one toast must be the whole
  // list, since toMatchObject compares the length of arrays too.
  expect(await state()).toMatchObject({
    flying: true,
    held: ['KeyW', 'Space'],
    calls: [expect.stringMatching('自由镜头: WASD')],
  });
  // Released in a text field.
  await page.evaluate(() => document.getElementById('typed')!.focus());
  // The release has to count even while a field has the focus, else the camera would go on flying
  // with no key down.
  await send('keyup', 'KeyW');
  expect((await state()).held).toEqual(['Space']);
  // A window that loses the focus gets no keyup, so the blur itself has to let go of every key.
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  expect((await state()).held).toEqual([]);

  await page.evaluate(() => document.getElementById('typed')!.blur());
  await send('keydown', 'KeyK');
  expect(await state()).toMatchObject({ flying: false, calls: ['自由镜头正在平滑回正'] });
});

test('focus zones wait before they take the camera and before they let it go', async ({ page }) => {
  await openPlayer(page, { still: true });
  await page.clock.install();
  // From here on timers run only as far as runFor takes them, which makes the waits below exact.
  // The clock can only be paused at a time ahead.
  await page.clock.pauseAt(Date.now() + 10_000);
  const after = async (ms: number) => {
    await page.clock.runFor(ms);
    return page.evaluate(() => orbit.focus.active && orbit.focus.type);
  };
  const ask = (type: FocusZone | null, immediate = false) =>
    page.evaluate(([zone, now]) => setFocusZone(zone, now), [type, immediate] as const);

  await ask('shelf-side');
  expect(await after(200)).toBe(false);
  // Asking again for the same zone doesn't start the wait anew: 61 ms more are enough, so the
  // whole wait lies between 200 and 261 ms. Letting go takes between 119 and 121 ms.
  await ask('shelf-side');
  expect(await after(61)).toBe('shelf-side');
  await ask(null);
  expect(await after(119)).toBe('shelf-side');
  expect(await after(2)).toBe(false);

  await ask('shelf-side');
  // Letting go during the wait cancels the request, so the zone doesn't turn up later either.
  await ask(null);
  expect(await after(600)).toBe(false);

  await page.evaluate(() => (fx.shelfCameraMode = 'dynamic'));
  await ask('shelf-detail', true);
  expect(await after(0)).toBe('shelf-detail');
  await page.evaluate(() => (fx.shelfCameraMode = 'static'));
  // In static mode a shelf zone gets no camera even when asked for at once, and the one held
  // before is gone. The queue's zone doesn't depend on that mode.
  await ask('shelf-side', true);
  expect(await after(0)).toBe(false);
  await ask('queue', true);
  expect(await after(0)).toBe('queue');
});

test('the camera comes to rest where it is sent, also while the beat shakes it', async ({ page }) => {
  await openPlayer(page, { still: true });
  const ends = await page.evaluate(() => {
    let now = 50_000;
    performance.now = () => now;
    // Plays the given time in frames of 1/60 second while `kick` sways the camera. The signs are
    // dropped from the result, since a tiny negative value would print as -0.00.
    const play = (ms: number, kick = 0) => {
      for (const end = now + ms; now < end; now += 1000 / 60) {
        orbit.cineTheta = kick * Math.sin(now);
        updateCamera();
      }
      return camera.position.toArray().map(value => Math.abs(value).toFixed(2));
    };
    switchPlaybackVisualToNadri();
    Object.assign(orbit, { centerLocked: false, cinePhi: 0, cineRadius: 0 }); // as nobody has moved it yet
    applyPresetOrbitBaseline(0, { syncCurrent: true });
    const centred = play(100);
    // A quarter turn at height 0 and distance 5 puts the camera on the x axis, hence 5, 0, 0 for
    // `aside`.
    orbit.userTheta = Math.PI / 2;
    orbit.userPhi = 0;
    orbit.userRadius = 5;
    const aside = play(3000);
    recenterCamera();
    play(1500, 0.2);
    const early = orbit.recentering;
    play(400, 0.2);
    // `late` is read before `back` plays on: the return is over after 1900 ms although the sway
    // never stopped. The last two seconds run without sway, so the resting place can be compared
    // exactly.
    return { centred, aside, early, late: orbit.recentering, back: play(2000), userTheta: orbit.userTheta };
  });
  expect(ends).toEqual({
    centred: ['0.00', '0.53', '6.58'],
    aside: ['5.00', '0.00', '0.00'],
    early: true,
    late: false,
    back: ['0.00', '0.53', '6.58'],
    userTheta: 0,
  });
});

test('the wheel and the buttons on the scene reach whoever they are meant for', async ({ page }) => {
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    // Nothing of the interface lies over the scene.
    for (const element of document.querySelectorAll<HTMLElement>(UI_HIT_SELECTOR)) element.style.display = 'none';
    fx.preset = 0;
    orbit.userRadius = 6.6;
  });
  const read = () =>
    page.evaluate(() => ({ rotating: orbit.rotating, hadDrag: mouseDownAt.hadDrag, centred: orbit.centerLocked }));

  // 100 units of the wheel add 0.5 to the distance. At that rate 5000 would add 25, but the radius
  // stops at 14.
  await onCanvas(page, [['wheel', 400, 250, { deltaY: 100 }]]);
  expect(await page.evaluate(() => orbit.userRadius)).toBeCloseTo(7.1);
  await onCanvas(page, [['wheel', 400, 250, { deltaY: 5000 }]]);
  expect(await page.evaluate(() => orbit.userRadius)).toBe(14);

  await onCanvas(page, [['dblclick', 400, 250]]);
  expect(await read()).toMatchObject({ centred: true });
  await onCanvas(page, [['mousedown', 400, 250, { button: 2 }]]);
  expect(await read()).toMatchObject({ rotating: false, centred: true });
  // The press and 5 pixels of movement already turn the camera and end the centring, but aren't a
  // drag yet; the 7 pixels of the next move are.
  await onCanvas(page, [
    ['mousedown', 400, 250],
    ['mousemove', 405, 250],
  ]);
  expect(await read()).toEqual({ rotating: true, hadDrag: false, centred: false });
  await onCanvas(page, [['mousemove', 407, 250]]);
  expect(await read()).toMatchObject({ rotating: true, hadDrag: true });
  await onCanvas(page, [['mouseup', 407, 250]]);
  expect(await read()).toMatchObject({ rotating: false });

  await page.evaluate(() => {
    freeCamera.active = freeCamera.locked = true;
    freeCamera.fov = 45;
  });
  // While the free camera holds the view, the wheel changes its fov instead, down to the limit of
  // 26, and stores it. The orbit's radius stays at 14.
  await onCanvas(page, [['wheel', 400, 250, { deltaY: -5000 }]]);
  expect(await page.evaluate(() => [freeCamera.fov, readFreeCameraState().fov, orbit.userRadius])).toEqual([
    26, 26, 14,
  ]);

  // A press over the interface is the interface's.
  await page.evaluate(() => {
    freeCamera.active = freeCamera.locked = false;
    const dialog = document.createElement('div');
    // The press is still dispatched on the canvas, so what counts is the element that lies at its
    // coordinates: the inner one covers the window, and its parent has the class of a dialog.
    dialog.innerHTML = '<i style="position: fixed; inset: 0; z-index: 99999"></i>';
    dialog.className = 'modal-mask';
    dialog.style.cssText = 'all: unset';
    document.body.append(dialog);
  });
  await onCanvas(page, [['mousedown', 400, 250]]);
  expect(await read()).toMatchObject({ rotating: false });
});

test('the pointer finds its place on a turned field, but not on its edge', async ({ page }) => {
  await openPlayer(page, { still: true });
  const hits = await page.evaluate(() => {
    fx.preset = 0;
    applyPresetOrbitBaseline(0, { syncCurrent: true });
    updateCamera();
    // project reads the camera's matrices, which three.js otherwise brings up to date when it
    // renders.
    camera.updateMatrixWorld();
    return [0, 0.8, Math.PI / 2].map(turn => {
      particles.rotation.set(0, turn, 0);
      // Takes a known point of the field to the screen and asks for it back. At a quarter turn the
      // camera sees the field edge on, where no point can be told, so the answer is false.
      const point = particles.localToWorld(new THREE.Vector3(1.5, -0.7, 0)).project(camera);
      const out = new THREE.Vector3();
      const hit = particleLocalPointFromNdc(point.x, point.y, out);
      return hit && [out.x.toFixed(3), out.y.toFixed(3)];
    });
  });
  expect(hits).toEqual([['1.500', '-0.700'], ['1.500', '-0.700'], false]);
});
