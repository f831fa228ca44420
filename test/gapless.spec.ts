/*
 * Checks how one album track hands over to the next: the page prepares the second in
 * albumGaplessState.preload, mixes it in near the end of the first and then goes on with the
 * prepared element as its audio. playAlbum leaves the page with a prepared track and a first one
 * at a tenth of its speed, so a test sets the rate or the position itself to let the end come. The
 * tests then wait for mixStarted, handoff and currentIdx, and step in between with a pause, a seek
 * or a queue edit. The last two set up their own queue.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { openQueue, song } from './streams';
import { serveTones, toneFile } from './tones';

// Plays the first of two tracks of one album, with the second prepared, from so many seconds before its end.
async function playAlbum(page: Page, first: Uint8Array, secondsLeft: number) {
  const asked = await serveTones(page, { 1: first, 2: toneFile(20, { pitch: 440 }) });
  await openPlayer(page);
  await page.evaluate(async secondsLeft => {
    playQueue = [1, 2].map(id => ({ id, name: `Track ${id}`, artist: 'Ada', albumId: 7 }));
    setAlbumGaplessPlaybackContext(true, { albumKey: 'netease:7' });
    await playQueueAt(0, { manual: true });
    // The gain has to be at 1 first, or the fade-in at the start would be taken for part of the
    // mix.
    await until(() => albumGaplessState.preload && currentAudioOutputGain() === 1); // faded in
    // At the tenth of the speed set next, 5 seconds last 50 by the clock and 1.2 last 12.
    audio!.currentTime = audio!.duration - secondsLeft;
    audio!.playbackRate = 0.1; // it waits for the test
  }, secondsLeft);
  return asked;
}

const current = (page: Page) => page.evaluate(() => currentIdx);

test('the next track takes over without a gap and without a second request', async ({ page }) => {
  const asked = await playAlbum(page, toneFile(12), 5);
  const join = await page.evaluate(async () => {
    const outgoing = audio!;
    // Kept now, because the preload may be gone once the element has been adopted.
    const { media: incoming } = albumGaplessState.preload!;
    // The fade goes on when it's told to, and the end of the track waits for it.
    let now = performance.now();
    let step = () => {};
    const { setInterval } = window;
    // Catches only the timer of the fade, whose callback is then run by hand; other intervals go
    // to the real function.
    window.setInterval = ((run: () => void, ms: number) => {
      if (ms !== ALBUM_GAPLESS_GAIN_STEP_MS) return setInterval(run, ms);
      step = run;
      return 0;
    }) as typeof setInterval;
    // The clock stands still except for the 20 ms added in each round, so the fade doesn't depend
    // on how fast the machine is.
    performance.now = () => now;
    outgoing.playbackRate = 0.1;
    outgoing.currentTime = outgoing.duration - 0.5;
    await until(() => albumGaplessState.preload?.mixStarted);
    let quietest = 1;
    let together = false;
    // At most 100 steps; it ends sooner when the fade has cleared its resolver.
    for (let elapsed = 0; elapsed < 2000 && albumGaplessState.preload!.fadeResolve; elapsed += 20) {
      now += 20;
      step();
      const [out, into] = [currentAudioOutputGain(), incoming.muted ? 0 : incoming.volume];
      // Loudness as the root of the summed squares: 0.71 and 0.71 give 1, whereas a linear fade
      // would have 0.5 and 0.5 in its middle, which gives 0.71 and fails the limit of 0.9.
      quietest = Math.min(quietest, Math.hypot(out, into));
      // A hard cut would also keep the sum near 1, so both tracks must be heard in the same step
      // at least once.
      together ||= out > 0.2 && into > 0.8;
    }
    window.setInterval = setInterval;
    // Removes the own property, and the built-in method of the prototype shows again.
    Reflect.deleteProperty(performance, 'now');
    await until(() => currentIdx && !albumGaplessState.handoff);
    return { quietest, together, adopted: audio === incoming, playing };
  });
  expect(join).toMatchObject({ together: true, adopted: true, playing: true });
  expect(join.quietest).toBeGreaterThan(0.9);
  // One request per track: the hand-over uses the element that was prepared and loads nothing
  // again.
  expect(asked).toEqual(['1', '2']);
  await expect.poll(() => page.evaluate(() => currentAudioOutputGain())).toBeCloseTo(1);
});

test('the play button stays as it is while one track ends and the next one goes on', async ({ page }) => {
  await playAlbum(page, toneFile(12), 1.2);
  const shown = await page.evaluate(async () => {
    const outgoing = audio!;
    outgoing.playbackRate = 1;
    const shape = document.querySelector('#play-icon path')!;
    const shown = new Set([shape.getAttribute('d')]);
    await until(() => albumGaplessState.preload?.mixStarted && albumGaplessState.preload.media.volume > 0.2);
    // Each change reports the shape it replaced. If the icon flips and flips back, the second
    // change adds the other shape and the set grows to 2.
    new MutationObserver(changes => changes.forEach(({ oldValue }) => shown.add(oldValue))).observe(shape, {
      attributeOldValue: true,
    });
    outgoing.currentTime = outgoing.duration;
    await until(() => currentIdx === 1 && !albumGaplessState.handoff);
    return shown.size;
  });
  expect(shown).toBe(1);
});

test('a pause between the end of one track and the hand-over holds the next one', async ({ page }) => {
  await playAlbum(page, toneFile(12), 1.2);
  await page.evaluate(async () => {
    const outgoing = audio!;
    outgoing.playbackRate = 1;
    await until(() => albumGaplessState.preload?.mixStarted);
    const now = performance.now();
    performance.now = () => now; // the mix goes on until the press
    // With the clock stopped, the track can end while the fade is unfinished. The press below
    // therefore falls between the end and the hand-over.
    outgoing.currentTime = outgoing.duration;
    await until(() => outgoing.ended);
    await togglePlay();
    Reflect.deleteProperty(performance, 'now');
    await until(() => !albumGaplessState.handoff);
  });
  const state = () => page.evaluate(() => [currentIdx, playing, audio!.paused]);
  // The hand-over still takes place, but the new track is paused. The next press must start this
  // one.
  expect(await state()).toEqual([1, false, true]);
  await page.evaluate(() => togglePlay());
  expect(await state()).toEqual([1, true, false]);
});

test('silence at the end of a track is skipped, silence of a pause is not', async ({ page }) => {
  await playAlbum(page, toneFile(14, { silentSeconds: 4 }), 7);
  const mix = await page.evaluate(async () => {
    const outgoing = audio!;
    outgoing.playbackRate = 1;
    // Held in a variable, because its release reason is read after the hand-over.
    const preload = albumGaplessState.preload!;
    const started = new Promise<number>(resolve => {
      let value = false;
      const set = (starts: boolean) => {
        value = starts;
        if (starts) resolve(outgoing.duration - outgoing.currentTime);
      };
      // An accessor in place of the plain field notes the position at the very moment the page
      // starts the mix; polling would read it later. The getter keeps the page's own checks
      // working.
      Object.defineProperty(preload, 'mixStarted', { get: () => value, set });
    });
    await togglePlay();
    // A paused track gives no sound either. Twenty checks in that state must not leave a mix
    // pending.
    for (let i = 0; i < 20; i++) watchAlbumGaplessTail(trackSwitchToken);
    const pending = preload.mixPending;
    await togglePlay();
    return { pending, left: await started, reason: preload.releaseReason };
  });
  expect(mix).toMatchObject({ pending: false, reason: expect.stringContaining('silence') });
  // Less than 4 seconds left means that the mix began within the silent tail.
  expect(mix.left).toBeLessThan(4);
  await expect.poll(() => current(page)).toBe(1);
});

test('a queue edit in the middle of the mix gives the playing track its volume back', async ({ page }) => {
  await playAlbum(page, toneFile(14, { silentSeconds: 4 }), 4.5);
  await page.evaluate(async () => {
    const { media } = albumGaplessState.preload!;
    audio!.playbackRate = 1;
    // Waits for the middle of the fade, when both volumes have moved away from where they began.
    await until(() => albumGaplessState.preload?.mixStarted && media.volume > 0.5);
    // Replaces the next track by a song without the album, so the mix under way has lost its
    // target.
    playQueue.splice(1, 1, { id: 3, name: 'Another', artist: 'Bo' });
    Object.assign(window, { media });
  });
  // The first track is still current at full gain, nothing is prepared, the dropped element is
  // paused, and the end of the track has its handler again.
  await expect
    .poll(() =>
      page.evaluate(() => {
        const { media } = window as any;
        return [currentIdx, currentAudioOutputGain(), albumGaplessState.preload, media.paused, !!audio!.onended];
      }),
    )
    .toEqual([0, 1, null, true, true]);
});

test('a seek out of the mix, a removed song and another play mode leave an album its joins', async ({ page }) => {
  await playAlbum(page, toneFile(12), 1.2);
  const next = await page.evaluate(async () => {
    // A leftover preload isn't enough; it has to belong to the song that now comes next.
    const prepared = () =>
      until(() => albumGaplessState.preload && isAlbumGaplessPreloadNext(albumGaplessState.preload));
    audio!.playbackRate = 1;
    await until(() => albumGaplessState.preload?.mixStarted);
    seekByKey(new KeyboardEvent('keydown', { key: 'ArrowLeft' }));
    await until(() => !albumGaplessState.preload?.mixStarted);
    // Slowed again, so the track doesn't end during the queue edits.
    audio!.playbackRate = 0.1;
    await prepared();
    // Reuses id 2 because only tones 1 and 2 are served; the name tells the two apart.
    playQueue.push({ id: 2, name: 'Track 3', artist: 'Ada', albumId: 7 });
    // Both ways bring Track 2 back to the next place. Another goes in at index 1 and is either
    // removed or moved to the end, which leaves Track 1, Track 2, Track 3, Another.
    for (const goesOn of [() => removeFromQueue(1), () => moveQueueIndex(1, 3)]) {
      queueSongNext({ id: 4, name: 'Another', artist: 'Bo' });
      await until(() => !albumGaplessState.preload);
      goesOn();
      await prepared();
    }
    // Takes out Track 2, so Track 3 has to be prepared in its place.
    removeFromQueue(1);
    await prepared();
    removeFromQueue(2); // the shuffle could bring it next
    // Steps at least once, so a queue already on loop leaves that mode and comes back to it.
    do cyclePlayMode();
    while (playMode !== 'loop');
    await prepared();
    return albumGaplessState.preload!.song.name;
  });
  expect(next).toBe('Track 3');
});

test('an album waits for a backend that is away at the end of a track', async ({ page }) => {
  await openQueue(page, [song('1', { albumId: 7 }), song('2', { albumId: 7 }), song('3')]);
  let isAway = true;
  // Lets through only sound and the address of song 1, so the first track plays while everything
  // else fails.
  await page.route(/api\/(?!audio|song\/url\?id=1&)/, route => (isAway ? route.abort() : route.fallback()));
  await page.evaluate(async () => {
    setAlbumGaplessPlaybackContext(true, { albumKey: 'netease:7' });
    await playQueueAt(0, { manual: true });
    audio!.currentTime = audio!.duration - 0.2;
  });
  await expect(page.locator('.source-fallback-head b')).toHaveText('连接中断');
  isAway = false;
  // No press in between: the album must go on by itself. The expression stays false until the page
  // plays, and then gives the index.
  await expect.poll(() => page.evaluate(() => playing && currentIdx)).toBe(1);
});

test('only neighbours from one album are joined, and an album that was switched off stays off', async ({ page }) => {
  await openPlayer(page);
  const songs: Song[] = [
    { id: 1, albumId: 7 },
    { id: 2, albumId: 7 },
    { id: 3, albumId: 8 },
    { provider: 'qishui', id: 4, albumId: 7 },
  ];
  const result = await page.evaluate(songs => {
    playQueue = songs;
    const defaults = () => ['a', 'b'].map(albumKey => albumGaplessDefaultEnabledForContext({ albumKey }));
    setAlbumGaplessPlaybackContext(false, { albumKey: 'a' }, { userToggle: true });
    const afterA = defaults();
    // Only the album switched off last is remembered: after b, the default for a is on again.
    setAlbumGaplessPlaybackContext(false, { albumKey: 'b' }, { userToggle: true });
    const afterB = defaults();
    setAlbumGaplessPlaybackContext(true, { albumKey: 'netease:7' });
    // Index -1 has no current song, 0 and 1 share album 7, 1 and 2 don't, the song at 3 has an
    // empty key, and nothing follows it.
    const joined = [-1, 0, 1, 2, 3].map(albumGaplessQueueCanAdvance);
    // Refuses even index 0, which could be joined a moment before.
    playMode = 'single';
    return { afterA, afterB, joined, single: albumGaplessQueueCanAdvance(0), keys: playQueue.map(albumGaplessSongKey) };
  }, songs);
  expect(result).toEqual({
    afterA: [false, true],
    afterB: [true, false],
    joined: [false, true, false, false, false],
    single: false,
    keys: ['netease:7', 'netease:7', 'netease:8', ''],
  });
});
