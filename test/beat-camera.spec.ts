/*
 * Drives the page's beat detector, beat camera and particle field in a browser and checks what
 * they leave in the page's globals. Sound runs through an offline audio graph into the detector,
 * planned beats go into beatCam, and the camera is read after updates that the test steps itself.
 * Except in the drag test, the page has no main loop, so results depend on those steps and not on
 * the speed of the machine. The globals outlive each evaluate call, which is why detector,
 * schedule and profile are reset between cases.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Without the main loop, a test alone moves time on.
const openStill = (page: Page) => openPlayer(page, { still: true });

// Plays eight seconds through a real analyser, faster than the clock, and steps the detector sixty times a second.
const listen = (page: Page, track: { kickEvery?: number; voice?: boolean; dj?: boolean }) =>
  page.evaluate(async ({ kickEvery = 0, voice = false, dj = false }) => {
    const seconds = 8;
    // One channel at 44,100 samples a second makes 352,800 samples, rendered as fast as the
    // machine can.
    const context = new OfflineAudioContext(1, seconds * 44100, 44100);
    const tap = context.createAnalyser();
    tap.fftSize = BEAT_FFT_SIZE;
    tap.smoothingTimeConstant = 0.1;
    tap.connect(context.destination);
    const sound = (type: OscillatorType, from: number, hz: number, level: number, shape: object = {}) => {
      // The gain climbs during attack, stays level until hold and then decays. The pitch reaches
      // hz * fall after 0.08 s: a kick with 0.36 slides from 150 Hz down to 54 Hz, while the
      // default of 1 leaves a note where it is.
      const { attack, hold, fall } = { attack: 0.06, hold: 0.12, fall: 1, ...shape };
      const tone = new OscillatorNode(context, { type, frequency: hz });
      const gain = new GainNode(context, { gain: 0 });
      tone.frequency.setValueAtTime(hz, from);
      tone.frequency.exponentialRampToValueAtTime(hz * fall, from + 0.08);
      gain.gain.setValueAtTime(0, from);
      gain.gain.linearRampToValueAtTime(level, from + attack);
      gain.gain.setTargetAtTime(0, from + hold, 0.05);
      tone.connect(gain).connect(tap);
      tone.start(from);
      // The decay has a time constant of 0.05 s, so after 0.3 s only about 0.25 % of the level is
      // left and the cut makes practically no click.
      tone.stop(from + hold + 0.3);
    };
    // A song has a bass that holds its note, maybe kicks, maybe syllables.
    sound('triangle', 0, 55, 0.05, { hold: seconds });
    // A kickEvery of 0 ends the loop at once; otherwise a step of 0 would never reach the end.
    // With 0.5 the kicks lie at 0.1, 0.6 and so on up to 7.6, which makes sixteen.
    for (let t = 0.1; kickEvery && t < seconds; t += kickEvery)
      sound('sine', t, 150, 0.8, { attack: 0.004, fall: 0.36 });
    for (let t = 0.3; voice && t < seconds; t += 0.37) sound('sawtooth', t, 330 + 90 * Math.sin(9 * t), 0.25);

    const player = { paused: false, currentTime: 0 };
    audio = player as HTMLAudioElement;
    audioCtx = context as unknown as AudioContext;
    beatAnalyser = tap;
    djMode.active = dj;
    // One page plays several tracks in turn, so the tempo and hits of the last one must be gone
    // before the next is heard.
    resetRealtimeBeatEngine();
    const hits: RealtimeBeatHit[] = [];
    // The suspensions are booked before rendering starts, because one for a time already passed is
    // rejected. They aren't awaited here, as they only resolve during rendering. A step is 735
    // samples, more than the 128-sample block to which suspend rounds, so no two fall on the same
    // block.
    for (let t = 1 / 60; t < seconds; t += 1 / 60) {
      context.suspend(t).then(() => {
        player.currentTime = t;
        const heard = processRealtimeBeatEngine(1 / 60);
        if (heard?.hit) hits.push(heard);
        // Rendering stands still until this call, so the analyser can't move on while the detector
        // reads it.
        context.resume();
      });
    }
    await context.startRendering();
    return { hits, tempo: rtBeat.tempoGap };
  }, track);

test('kicks are heard on time with and without a voice over them, and a voice alone is no kick', async ({ page }) => {
  await openStill(page);
  for (const track of [{ kickEvery: 0.5 }, { kickEvery: 0.5, voice: true }, { kickEvery: 0.5, dj: true }]) {
    const { hits, tempo } = await listen(page, track);
    // The first second is left out. What remains is the place of a hit within the half second
    // between kicks, counted from the first kick at 0.1.
    const late = hits.filter(({ time }) => time > 1).map(({ time }) => (time - 0.1) % 0.5);
    expect(hits.length, JSON.stringify(track)).toBeGreaterThanOrEqual(12);
    expect(hits.length).toBeLessThanOrEqual(16);
    // A hit may also come early: one at 1.58 gives 0.48, which is 0.02 before the next kick and
    // not 0.48 after the last.
    expect(Math.max(...late.map(time => Math.min(time, 0.5 - time)))).toBeLessThan(0.07);
    expect(tempo).toBeCloseTo(0.5, 1);
    expect(hits[4].combo).toBe('downbeat');
  }
  expect((await listen(page, { voice: true })).hits).toEqual([]);
  expect((await listen(page, {})).hits).toEqual([]);

  // Kicks a second apart are still expected to give a tempo gap of half a second, so the gap found
  // is not simply the distance between hits.
  const slow = await listen(page, { kickEvery: 1 });
  expect(slow.hits.length).toBeGreaterThanOrEqual(5);
  expect(slow.tempo).toBeCloseTo(0.5, 1);
});

test('a pause leaves the detector as it is', async ({ page }) => {
  await openStill(page);
  // This leaves its player object in the global audio, so the next call can pause that very
  // object.
  await listen(page, { kickEvery: 0.5 });
  const same = await page.evaluate(() => {
    const before = JSON.stringify(rtBeat);
    (audio as any).paused = true;
    return processRealtimeBeatEngine(1 / 60) === null && JSON.stringify(rtBeat) === before;
  });
  expect(same).toBe(true);
});

test('beats are taken, dropped, merged and pushed out as their time and strength ask for', async ({ page }) => {
  await openStill(page);
  const hits = await page.evaluate(() => {
    audio = { paused: false, currentTime: 0 } as HTMLAudioElement;
    // Each case starts from an empty plan at time 0 and gives the hit times that are still planned
    // after all its beats have been offered.
    const schedule = (source: CameraBeatSource, beats: CameraBeatInput[], dj = false) => {
      djMode.active = dj;
      resetBeatCameraSync(0);
      for (const beat of beats) scheduleBeatCamera(beat, source);
      return beatCam.events.map(({ hit }) => hit);
    };
    // The beats lie a second apart, far enough not to crowd each other out. Nine of them leave the
    // latest eight in the music plan, and thirteen leave the latest twelve in the DJ plan.
    const beats = (count: number) => Array.from({ length: count }, (_, i) => ({ time: i + 1, step: 0.5 }));
    const seen = {
      bare: schedule('map', [5]),
      noTime: schedule('map', [NaN, {} as CameraBeat]),
      // A strength of 0 is an unknown one.
      unknownStrength: schedule('map', [{ time: 1, strength: 0 }]),
      faint: schedule('map', [{ time: 1, strength: 0.5, impact: 0.1 }]),
      secondary: schedule('map', [{ time: 1, primary: false }]),
      close: schedule('map', [1, 1.3, 1.5]),
      closeButStrong: schedule('map', [1, { time: 1.3, strength: 0.9 }]),
      music: schedule('map', beats(9)),
      dj: schedule('djmap', beats(13), true),
    };
    schedule('map', [3, 4]);
    // The live beat lies 0.1 s before the planned one at 4. The two become a single event at 3.9,
    // whose amp must stay within 0.62.
    scheduleBeatCamera(3.9, 'live');
    const merged = beatCam.events.map(({ hit }) => hit);
    const { amp } = beatCam.events[1];
    // With the cinema effect off a new beat is not taken, but the two already planned stay.
    fx.cinema = false;
    scheduleBeatCamera(8, 'map');
    return { ...seen, merged, capped: amp <= 0.62, off: beatCam.events.length };
  });
  expect(hits).toEqual({
    bare: [5],
    noTime: [],
    unknownStrength: [1],
    faint: [],
    secondary: [],
    close: [1, 1.5],
    closeButStrong: [1, 1.3],
    music: [2, 3, 4, 5, 6, 7, 8, 9],
    dj: [2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13],
    merged: [3, 3.9],
    capped: true,
    off: 2,
  });
});

test('the camera strikes on the beat, swings back, and forgets its beats in a pause or a jump', async ({ page }) => {
  await openStill(page);
  const swing = await page.evaluate(() => {
    const player = { paused: false, currentTime: 0 };
    audio = player as HTMLAudioElement;
    const play = (seconds: number) => {
      // The lowest fov and radius start from values that the camera is expected to go below, and
      // the peak starts afresh with each call, so the last call tells how much punch is left.
      let peak = { punch: 0, at: 0, fov: 45, near: 99 };
      for (const end = player.currentTime + seconds; player.currentTime < end; player.currentTime += 1 / 60) {
        updateCinema(1 / 60);
        updateCamera();
        if (beatCam.punch > peak.punch) peak = { ...peak, punch: beatCam.punch, at: player.currentTime };
        peak.fov = Math.min(peak.fov, camera.fov);
        peak.near = Math.min(peak.near, orbit.radius);
      }
      return peak;
    };
    resetBeatCameraSync(0);
    // The camera settles for a second first, so the radius read next is its resting distance.
    play(1);
    const calm = orbit.radius;
    scheduleBeatCamera({ time: 2, strength: 0.9, impact: 0.9 }, 'map');
    const peak = play(1.5);
    const back = play(1).punch;

    scheduleBeatCamera(player.currentTime + 0.05, 'map');
    play(0.1);
    // The number is taken out before the pause, since beatCam.punch itself goes on falling during
    // the sixty updates.
    const { punch } = beatCam;
    player.paused = true;
    for (let i = 0; i < 60; i++) updateBeatCamera(1 / 60);
    const paused = { left: beatCam.punch / punch, events: beatCam.events.length };

    player.paused = false;
    const plan = (jump: number) => {
      // Twenty seconds ahead the beat can't come due during the test, so a count of 0 means that
      // it was forgotten.
      scheduleBeatCamera(player.currentTime + 20, 'map');
      updateBeatCamera(1 / 60);
      player.currentTime += jump;
      updateBeatCamera(1 / 60);
      return beatCam.events.length;
    };
    currentBeatMap = { cameraBeats: [1, 40.05, 40.075, 41] };
    // The beat at 40.05 is already too near to be prepared for, so the cursor goes to the one at
    // 40.075, index 2.
    alignBeatCameraCursorToTime(40);
    const { nextIdx } = beatCam;
    // A leap of 0.6 s clears the plan, while 0.5 s passes for a stall and keeps it. The leap goes
    // first, so the second count starts from an empty plan.
    const [jump, stall] = [plan(0.6), plan(0.5)];

    // Back to a place whose beats have been before.
    player.paused = true;
    player.currentTime = 3;
    updateBeatCamera(1 / 60);
    player.paused = false;
    updateBeatCamera(1 / 60);
    // The new beat lies at about 23 s, before those planned near 24 s earlier on, and must still
    // be taken.
    return { calm, peak, back, paused, stall, jump, nextIdx, again: plan(0) };
  });
  expect(swing.peak.punch).toBeGreaterThan(0.3);
  expect(Math.abs(swing.peak.at - 2)).toBeLessThan(0.06);
  expect(swing.peak.fov).toBeLessThan(44.85);
  expect(swing.peak.near).toBeLessThan(swing.calm - 0.02);
  expect(swing.back).toBeLessThan(0.01);
  expect(swing.paused.left).toBeCloseTo(0.08);
  expect(swing).toMatchObject({ paused: { events: 0 }, stall: 1, jump: 0, nextIdx: 2, again: 1 });
});

test('loud passages and driving tracks move the camera more, and a new track starts afresh', async ({ page }) => {
  await openStill(page);
  const scales = await page.evaluate(() => {
    const initial = cameraDynamicsScale();
    const hear = (energy: number, low: number, vocal: number) => {
      resetAudioVisualState();
      resetCinemaTrackProfile({ id: 1, name: 'Song' });
      const onset = low * 0.2;
      // The scales move gradually, so the same sound is fed in 900 times before the result is
      // read.
      for (let i = 0; i < 900; i++) {
        updateCinemaDynamics(energy, low);
        updateCinemaTrackProfile({ energy, low, vocal, melody: vocal, lowOnset: onset, energyOnset: onset });
      }
      return cameraDynamicsScale();
    };
    const drum = hear(0.8, 0.8, 0.1);
    const voice = hear(0.3, 0.1, 0.7);
    const { scale } = cinemaTrackProfile;
    // A map without a duration and one with only three beats must both leave the scale of the
    // quiet voice track as it was.
    applyCinemaProfileFromBeatMap({ duration: 0, cameraBeats: [{ time: 1 }] });
    applyCinemaProfileFromBeatMap({ duration: 10, cameraBeats: [1, 2, 3] });
    const unmoved = cinemaTrackProfile.scale === scale;
    const beats = Array.from({ length: 10 }, (_, time) => ({ time, strength: 0.9, low: 0.9 }));
    applyCinemaProfileFromBeatMap({ duration: 10, cameraBeats: beats });
    const { density } = cinemaTrackProfile;
    const raised = cinemaTrackProfile.scale > scale;
    resetCinemaTrackProfile({ id: 2, name: 'Talk', type: 'podcast' });
    const podcast = cinemaTrackProfile.scale;

    smoothBass = 0.5;
    scheduledBeatPulse = 0.5;
    resetAudioVisualState({ preserveEnvelope: true });
    // The envelope of the bass carries over into a mixed transition, but the pulse of the old
    // track's beat does not.
    const mixed = [smoothBass, scheduledBeatPulse];
    return { initial, drum, voice, unmoved, density, raised, podcast, mixed };
  });
  expect(scales).toMatchObject({
    initial: 0.82,
    unmoved: true,
    density: 0.5,
    raised: true,
    podcast: 1.08,
    mixed: [0.5, 0],
  });
  expect(scales.drum).toBeGreaterThan(0.9);
  expect(scales.voice).toBeLessThan(0.3);
});

test('a drag turns the field, which spins on to a stop and turns back to the front when centred', async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    // Interface elements under the pointer would take the drag away from the field.
    for (const element of document.querySelectorAll<HTMLElement>(UI_HIT_SELECTOR)) element.style.display = 'none';
    fx.preset = 0;
  });
  const turn = () => page.evaluate(() => particles.rotation.y);
  await page.mouse.move(300, 250);
  await page.mouse.down();
  await page.mouse.move(500, 250, { steps: 8 });
  await page.mouse.up();
  const dragged = await page.evaluate(() => gestureRotation.y);
  // The drag covers 200 pixels at 0.0034 radians each, 0.68 in all. The field may have spun on
  // before this is read, so only a lower bound holds.
  expect(dragged).toBeGreaterThan(200 * 0.0034 - 1e-6);
  await expect.poll(() => page.evaluate(() => particleSpin.vy)).toBe(0);
  await expect.poll(turn).toBeGreaterThan(0.6);
  await page.evaluate(() => recenterCamera());
  await expect.poll(turn).toBeLessThan(0.3);
});

test('whole turns are taken off the field without a visible jump', async ({ page }) => {
  await openStill(page);
  const turned = await page.evaluate(() => {
    gestureRotation.y = 10 * Math.PI - 0.01;
    particles.rotation.y = bloomParticles.rotation.y = 10 * Math.PI - 0.5;
    applyParticleSpinDrag(5000, 0, 1 / 60);
    // The drag has turned the field too. Setting the angle again leaves only its speed for the
    // tick to add.
    gestureRotation.y = 10 * Math.PI - 0.01;
    const speed = particleSpin.vy;
    tickGestureRotation(1 / 60);
    return [speed, gestureRotation.y, particles.rotation.y, bloomParticles.rotation.y].map(value => value.toFixed(3));
  });
  // The speed is capped at 6.2, which adds 0.103 in one frame: 10π - 0.01 becomes 10π + 0.093.
  // Five whole turns then come off all three angles alike, so the distance the particles still
  // have to travel stays the same.
  expect(turned).toEqual(['6.200', '0.093', '-0.500', '-0.500']);
});
