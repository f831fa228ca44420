/*
 * Works the progress bar with the mouse and checks where the sound, the shown time and the preview
 * end up. Nearly all tests start from playInView and turn shares of the twenty-second track into
 * clicks with pointAt; state then reads the player in a single call. To keep a seek unfinished, a
 * test overrides the element's own seeking property, and to keep a track from loading it holds
 * back a request. It then lets go, or starts something else, and looks at what playback makes of
 * it.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';
import { openQueue, song, tone } from './streams';

// Plays twenty seconds of sound, with the control bar in view.
async function playInView(page: Page) {
  await openQueue(page, [song('1'), song('2')]);
  await page.evaluate(async () => {
    fx.particleLyrics = false; // else the preview waits for their line, too
    await playQueueAt(0, { manual: true });
    audio!.playbackRate = 0.1; // else a slow test would meet its end
    document.body.classList.remove('home-controls-locked');
    document.getElementById('bottom-bar')!.classList.add('visible');
  });
  await atRest(page); // the bar slides in
}

// Where on the bar a share of the track is.
async function pointAt(page: Page, share: number): Promise<[number, number]> {
  // The box is measured on each call and is right only while the bar stands still. A share of 0.6
  // is second 12 of 20.
  const { x, y, width, height } = (await page.locator('#progress-bar').boundingBox())!;
  return [x + width * share, y + height / 2];
}

/**
 * Rounding keeps the comparisons steady: at a rate of 0.1 the position creeps on by a tenth of a
 * second per second, and a fade may end slightly off its target.
 */
const state = (page: Page) =>
  page.evaluate(() => ({
    name: playQueue[currentIdx].name,
    paused: audio!.paused,
    gain: Math.round(currentAudioOutputGain() * 10) / 10,
    position: Math.round(audio!.currentTime),
    shown: document.getElementById('time-display')!.textContent,
    preview: getProgressDragPreviewSeconds(),
  }));

test('while the user drags, the preview follows and the sound rests; then it goes on from there', async ({ page }) => {
  await playInView(page);
  await page.mouse.move(...(await pointAt(page, 0.3)));
  await page.mouse.down();
  const pressed = await state(page);
  expect(pressed).toMatchObject({ paused: true, gain: 0, shown: '0:06 / 0:20' });
  await page.mouse.move(...(await pointAt(page, 0.6)));
  await expect.poll(async () => (await state(page)).shown).toBe('0:12 / 0:20');
  const dragged = await state(page);
  // Moving the pointer changes the preview alone; the element stays near second 6, where the press
  // found it, until the release.
  expect(dragged.position).toBe(pressed.position);
  expect(dragged.preview).toBeCloseTo(12, 0);

  await page.mouse.move(...(await pointAt(page, 0.75)));
  // It's held until the element has arrived.
  const held = await page.evaluateHandle(() => {
    const held: (number | null)[] = [];
    // A bubbling event reaches the window last, so handlers on the elements below have already
    // dealt with the release when the preview is read. Second 15 is the aim, and 14.5 leaves room
    // for whole pixels.
    window.addEventListener('pointerup', () => held.push(getProgressDragPreviewSeconds()), { once: true });
    return held;
  });
  await page.mouse.up();
  expect((await held.jsonValue())[0]).toBeGreaterThan(14.5);
  await expect.poll(() => state(page)).toMatchObject({ paused: false, gain: 1, preview: null });
  const arrived = await page.evaluate(() => [audio!.currentTime, playing, document.querySelector('.is-dragging')]);
  expect(arrived[0]).toBeGreaterThan(14.5);
  expect(arrived.slice(1)).toEqual([true, null]);
});

test('a paused track stays paused, and a cancelled drag stays where it was', async ({ page }) => {
  await playInView(page);
  await page.evaluate(() => {
    commitProgressSeek(5, true);
    return togglePlay(); // before its sound fades in
  });
  expect(await state(page)).toMatchObject({ paused: true, position: 5 });
  await page.mouse.click(...(await pointAt(page, 0.5)));
  await expect.poll(() => state(page)).toMatchObject({ paused: true, position: 10, preview: null });

  await page.mouse.move(...(await pointAt(page, 0.2)));
  await page.mouse.down();
  // The press was at 0.2, second 4. After the cancel, the mouse button still comes up, and that
  // must not commit the drag: the position has to remain 10.
  await page.evaluate(() => void $progressBar.dispatchEvent(new PointerEvent('pointercancel')));
  await page.mouse.up();
  expect(await state(page)).toMatchObject({ paused: true, position: 10, gain: 1, shown: '0:10 / 0:20' });

  // Its place isn't the next song's, whose stream is yet to come.
  await page.route('**/song/url?*', () => {});
  await page.locator('#next-btn').click();
  await expect.poll(() => state(page)).toMatchObject({ name: 'Song 2', shown: '0:00 / 0:00' });
});

test('dragged to its end, a playing track gives way to the next, and a paused one stays', async ({ page }) => {
  await playInView(page);
  await page.evaluate(() => void audio!.pause());
  // 0.999 of 20 seconds is 19.98, which state rounds to 20. A share of 1 would lie on the box's
  // outer edge, where a click no longer hits the bar.
  await page.mouse.click(...(await pointAt(page, 0.999)));
  await expect.poll(() => state(page)).toMatchObject({ paused: true, position: 20, preview: null });
  expect(await state(page)).toMatchObject({ name: 'Song 1' });

  await page.evaluate(() => playQueueAt(0, { manual: true }));
  await page.mouse.click(...(await pointAt(page, 0.999)));
  await expect.poll(() => state(page)).toMatchObject({ name: 'Song 2', paused: false });
});

test('while a seek still loads, a new drag and a pause keep the track silent', async ({ page }) => {
  await playInView(page);
  await page.evaluate(() => {
    // As with a stream that has no data yet: it says that it plays, and gives no sound.
    audio!.play = function () {
      HTMLMediaElement.prototype.play.call(this).catch(() => {});
      // The promise stays open until a pause rejects it with AbortError, as a browser does when a
      // pause interrupts loading. The real play() has been called as well, so the element reports
      // that it isn't paused.
      return new Promise((_, reject) => {
        this.addEventListener('pause', () => reject(new DOMException('', 'AbortError')), { once: true });
      });
    };
    // An own property hides the one from the prototype. As a getter it follows window.loading, so
    // the test can end the seek at a moment of its choosing.
    Object.defineProperty(audio, 'seeking', { get: () => (window as any).loading, configurable: true });
    (window as any).loading = true;
  });
  await page.mouse.click(...(await pointAt(page, 0.2)));
  await page.mouse.move(...(await pointAt(page, 0.5)));
  await page.mouse.down();
  await page.evaluate(() => new Promise(requestAnimationFrame)); // the seek has heard of it
  expect(await state(page)).toMatchObject({ paused: true, gain: 0 });
  await page.mouse.up();
  expect(await state(page)).toMatchObject({ paused: false });

  await page.evaluate(() => {
    // It arrives before the element tells of the pause.
    audio!.pause = function () {
      HTMLMediaElement.prototype.pause.call(this);
      (window as any).loading = false;
      // The browser sends its pause event from a later task, so a seeked event dispatched inside
      // the call overtakes it. A seek that resumed the sound at that point would undo the user's
      // pause.
      this.dispatchEvent(new Event('seeked'));
    };
    return togglePlay();
  });
  await expect.poll(() => state(page)).toMatchObject({ paused: true, preview: null });
  expect(await page.evaluate(() => playing)).toBe(false);
});

test('play, pressed while a paused track’s place loads, plays there', async ({ page }) => {
  await playInView(page);
  await page.evaluate(async () => {
    await togglePlay();
    Object.defineProperty(audio, 'seeking', { value: true, configurable: true });
  });
  await page.mouse.click(...(await pointAt(page, 0.5)));
  await page.locator('#play-btn').click();
  await page.evaluate(() => {
    // Deleting the own property brings the browser's real seeking state back. The real seeked
    // event may have passed while the override still said true, so one is sent by hand.
    Reflect.deleteProperty(audio!, 'seeking');
    audio!.dispatchEvent(new Event('seeked'));
  });
  await expect.poll(() => state(page)).toMatchObject({ preview: null, gain: 1, paused: false, position: 10 });
});

test('after an outage, the music goes on where the last seek led', async ({ page }) => {
  await playInView(page);
  let isAway = true;
  await page.route('**/api/**', route => (isAway ? route.abort() : route.fallback()));
  await page.evaluate(() => {
    Object.defineProperty(audio, 'seeking', { value: true, configurable: true });
    // Loading a source sets playbackRate back to defaultPlaybackRate, so without this line the
    // reloaded track would run at full speed and leave second 10 before it's checked.
    audio!.defaultPlaybackRate = 0.1; // also once it's loaded anew
  });
  await page.mouse.click(...(await pointAt(page, 0.2)));
  await page.locator('.source-fallback-head b', { hasText: '连接中断' }).waitFor();
  // The first seek led to second 4 and this one, made during the outage, to second 10. Playback
  // has to resume at the later one.
  await page.mouse.click(...(await pointAt(page, 0.5)));
  await expect.poll(() => state(page)).toMatchObject({ preview: null });
  await page.evaluate(() => Reflect.deleteProperty(audio!, 'seeking'));
  isAway = false;
  await expect.poll(() => state(page)).toMatchObject({ name: 'Song 1', paused: false, position: 10 });
});

test('a seek that still loads when the next track starts leaves it alone', async ({ page }) => {
  await playInView(page);
  const next = await page.evaluate(async () => {
    // Without configurable the override can't be removed, so this seek doesn't finish by itself.
    // The preview can become null only because the next track has dropped it.
    Object.defineProperty(audio, 'seeking', { value: true });
    commitProgressSeek(15, true);
    const seeking = getProgressDragPreviewSeconds();
    await playQueueAt(1, { manual: true });
    return [seeking, getProgressDragPreviewSeconds()];
  });
  expect(next).toEqual([15, null]);
});

test('a track begins where the bar was clicked while it loaded, and not the one after it', async ({ page }) => {
  await playInView(page);
  await page.evaluate(() => {
    // The rounds below press Next once, once and twice, which takes the player from song 1 to song
    // 5. The durations let the bar show 0:20 before a track has loaded.
    playQueue = ['1', '2', '3', '4', '5'].map(id => ({ id, name: `Song ${id}`, duration: 20 }));
  });
  // Each row tells which request is held back, whether the new track's address is known by then,
  // whether Next is pressed again before loading goes on, and the second at which play must begin.
  // In the last row the click belonged to the skipped track, so the one after it starts at 0.
  for (const [late, hasAddress, goesOn, begins] of [
    ['**/song/url?*', false, false, 10],
    ['**/api/audio?*', true, false, 10],
    ['**/api/audio?*', true, true, 0],
  ] as const) {
    let load = () => {};
    const loads = new Promise<void>(done => (load = done));
    // The newest route is asked first. Handlers of earlier rounds stay in place, but their promise
    // is already resolved, so they pass requests straight on.
    await page.route(late, route => loads.then(() => route.fallback()));
    await page.locator('#next-btn').click();
    await page.waitForFunction(hasAddress => audioHoldsPreviousTrack() !== hasAddress, hasAddress);
    await page.mouse.click(...(await pointAt(page, 0.5)));
    expect(await state(page)).toMatchObject({ shown: '0:10 / 0:20' });
    if (goesOn) await page.locator('#next-btn').click();
    load();
    const from = () =>
      page.evaluate(() => {
        // The start of the last played range tells where the sound began, however far it has come
        // since. Until there is a range the result is false, which toBe doesn't take for 0.
        const { length } = audio!.played;
        return playing && length > 0 && Math.round(audio!.played.start(length - 1));
      });
    await expect.poll(from).toBe(begins);
  }
});

test('without byte ranges, a seek leaves the music where it is', async ({ page }) => {
  await playInView(page);
  // The whole file is sent as a plain answer whatever range was asked for. The seek can't be
  // carried out then, and the music must neither stop nor fall back to its start.
  await page.route('**/api/audio?*', route => route.fulfill({ contentType: 'audio/wav', body: tone }));
  await page.locator('#next-btn').click();
  await page.waitForFunction(() => playing && audio!.currentTime > 1);
  await page.mouse.click(...(await pointAt(page, 0.5)));
  await expect.poll(() => state(page)).toMatchObject({ paused: false, gain: 1, preview: null });
  expect(await page.evaluate(() => audio!.currentTime)).toBeGreaterThan(1);
});

test('durations come in seconds or milliseconds', async ({ page }) => {
  await openPlayer(page);
  // 1000 still counts as seconds while 240,000 is read as milliseconds. A duration of 0 gives way
  // to dt, a negative one becomes 0, and the local file's 10,800 stays three hours.
  const songs: [Song, number][] = [
    [{ duration: 240 }, 240],
    [{ duration: 240_000 }, 240],
    [{ duration: 1000 }, 1000],
    [{ duration: 0, dt: 180_000 }, 180],
    [{ duration: -5 }, 0],
    [{ type: 'local', duration: 10_800 }, 10_800],
  ];
  for (const [song, seconds] of songs) {
    expect(await page.evaluate(song => playbackDurationFromSong(song), song)).toBe(seconds);
  }
  const shown = await page.evaluate(() => {
    // 3725 seconds are 1 hour, 2 minutes and 5 seconds, which is exactly half of 7450.
    renderProgressPreview(3725, 7450);
    return [$timeDisplay.textContent, $progressFill.style.width];
  });
  expect(shown).toEqual(['1:02:05 / 2:04:10', '50%']);
});
