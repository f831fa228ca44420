import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { serveTones, toneFile } from './tones';

// Plays the first of two tracks of one album, with the second prepared, from so many seconds before its end.
async function playAlbum(page: Page, first: Uint8Array, secondsLeft: number) {
  const asked = await serveTones(page, { 1: first, 2: toneFile(20, { pitch: 440 }) });
  await openPlayer(page);
  await page.evaluate(async secondsLeft => {
    playQueue = [1, 2].map(id => ({ id, name: `Track ${id}`, artist: 'Ada', albumId: 7 }));
    setAlbumGaplessPlaybackContext(true, { albumKey: 'netease:7' });
    await playQueueAt(0, { manual: true });
    while (!albumGaplessState.preload) await new Promise(done => setTimeout(done, 20));
    audio!.currentTime = audio!.duration - secondsLeft;
  }, secondsLeft);
  return asked;
}

const current = (page: Page) => page.evaluate(() => currentIdx);

test('the next track takes over without a gap and without a second request', async ({ page }) => {
  const asked = await playAlbum(page, toneFile(12), 2.5);
  const join = await page.evaluate(async () => {
    const outgoing = audio!;
    const incoming = albumGaplessState.preload!.media;
    let quietest = 1;
    let together = false;
    while (outgoing.duration - outgoing.currentTime > 1.2) await new Promise(done => setTimeout(done, 20));
    while (currentIdx === 0 || albumGaplessState.handoff) {
      const [out, into] = [currentAudioOutputGain(), audio === outgoing && !incoming.muted ? incoming.volume : 0];
      quietest = Math.min(quietest, Math.hypot(out, into));
      together ||= out > 0.2 && into > 0.8;
      await new Promise(done => setTimeout(done, 5));
    }
    return { quietest, together, adopted: audio === incoming, playing, at: audio!.currentTime };
  });
  expect(join).toMatchObject({ together: true, adopted: true, playing: true });
  expect(join.quietest).toBeGreaterThan(0.9);
  expect(join.at).toBeLessThan(2);
  expect(asked).toEqual(['1', '2']);
  await expect.poll(() => page.evaluate(() => currentAudioOutputGain())).toBeCloseTo(1);
});

test('silence at the end of a track is skipped, silence of a pause is not', async ({ page }) => {
  await playAlbum(page, toneFile(14, { silentSeconds: 4 }), 7);
  const paused = await page.evaluate(async () => {
    await togglePlay();
    await new Promise(done => setTimeout(done, 700));
    const before = [currentIdx, albumGaplessState.preload?.mixPending, audio!.paused];
    await togglePlay();
    await new Promise(done => setTimeout(done, 700));
    return [...before, currentIdx, audio!.paused];
  });
  expect(paused).toEqual([0, false, true, 0, false]);

  const left = await page.evaluate(async () => {
    const outgoing = audio!;
    while (!albumGaplessState.preload?.mixStarted) await new Promise(done => setTimeout(done, 10));
    return outgoing.duration - outgoing.currentTime;
  });
  expect(left).toBeGreaterThan(2);
  expect(left).toBeLessThan(4);
  await expect.poll(() => current(page)).toBe(1);
});

test('a queue edit in the middle of the mix gives the playing track its volume back', async ({ page }) => {
  await playAlbum(page, toneFile(14, { silentSeconds: 4 }), 4.5);
  const after = await page.evaluate(async () => {
    const { media } = await new Promise<AlbumGaplessPreload>(done => {
      const look = () => {
        const { preload } = albumGaplessState;
        if (preload?.mixStarted && preload.media.volume > 0.5) done(preload);
        else setTimeout(look, 5);
      };
      look();
    });
    playQueue.splice(1, 1, { id: 3, name: 'Another', artist: 'Bo' });
    await new Promise(done => setTimeout(done, 600));
    return [currentIdx, currentAudioOutputGain(), albumGaplessState.preload, media.paused, !!audio!.onended];
  });
  expect(after).toEqual([0, 1, null, true, true]);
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
    setAlbumGaplessPlaybackContext(false, { albumKey: 'b' }, { userToggle: true });
    const afterB = defaults();
    setAlbumGaplessPlaybackContext(true, { albumKey: 'netease:7' });
    const joined = [-1, 0, 1, 2, 3].map(albumGaplessQueueCanAdvance);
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
