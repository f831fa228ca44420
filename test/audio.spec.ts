/*
 * Tests playback on a real audio element: play and pause, the gain, fading out, recovery of a
 * broken stream and moving on at the end of a queue. loadTone puts a song and its element into the
 * page's globals, while the stream and queue tests go through playQueueAt or replace it. The state
 * lives in the page, so the steps read and change it inside page.evaluate.
 */
import { expect, test } from '@playwright/test';
import type { Page } from '@playwright/test';
import { openPlayer } from './player';
import { toneFile } from './tones';

// Loads a tone as the current song, as a track start leaves it: the element carries the song's marks.
async function loadTone(page: Page) {
  const address = `data:audio/wav;base64,${toneFile(8, { pitch: 440 }).toString('base64')}`;
  await page.evaluate(address => {
    playQueue = [{ id: 7, name: '音', artist: '甲' }];
    currentIdx = 0;
    audio = new Audio(address);
    audio.__vorlaneQueueItemKey = queueItemKey(playQueue[0]);
  }, address);
}

test('a press sounds at once, pauses after a fade, and the analysers hear it', async ({ page }) => {
  await openPlayer(page);
  await loadTone(page);
  await page.evaluate(() => togglePlay());
  // The condition refills beatFrequencyData itself on each try, as the analyser writes into the
  // array only when asked.
  await page.waitForFunction(() => {
    beatAnalyser?.getByteFrequencyData(beatFrequencyData);
    const isHeard = readPlaybackAnalyserSignal() > 0.1 && Math.max(...beatFrequencyData) > 150;
    return playing && currentAudioOutputGain() === 1 && isHeard;
  });
  const pressed = await page.evaluate(async () => {
    await togglePlay();
    const paused = audio!.paused && !playing && currentAudioOutputGain() < 0.001;
    const position = audio!.currentTime;
    // This press isn't awaited: the gain is read as soon as the position moves, and a fade-in
    // would show there as less than 1.
    togglePlay();
    await until(() => audio!.currentTime > position);
    return { paused, resumedAt: currentAudioOutputGain() }; // no fade delays a press
  });
  expect(pressed).toEqual({ paused: true, resumedAt: 1 });
});

test('gain is split over element and gain node, and keeps its share of the volume', async ({ page }) => {
  await openPlayer(page);
  await loadTone(page);
  // Element and node each carry the square root of the output, so that their product is the
  // output: volume 0.32 times envelope 0.5 is 0.16, and both stand at 0.4. As long as there is no
  // node, shown as -1, the element carries it all.
  const gains = () =>
    page.evaluate(() =>
      [audio!.volume, gainNode?.gain.value ?? -1, audioFadeEnvelope].map(value => Math.round(value * 1e4) / 1e4),
    );
  // The node takes its value with the next block of sound.
  const leadsTo = async (act: () => unknown, expected: number[]) => {
    await page.evaluate(act);
    await expect.poll(gains).toEqual(expected);
  };
  // Zero is written as 0.0001, which at volume 0.5 is an envelope of 0.0002. Once playing has
  // built the node, both sides go to the root, 0.01.
  await leadsTo(() => {
    setVolume(0.5, true);
    writeAudioOutputGain(0);
  }, [0.0001, -1, 0.0002]);
  await leadsTo(async () => {
    await attemptAudioPlay({ fade: false });
    writeAudioOutputGain(0);
  }, [0.01, 0.01, 0.0002]);
  await leadsTo(() => {
    writeAudioOutputGain(0.25);
    setVolume(0.32, true);
  }, [0.4, 0.4, 0.5]);
  await leadsTo(() => setVolume(0, true), [0, 0, 0]);
  // Unmuting returns to volume 0.32 with a full envelope: the root of 0.32 is 0.5657.
  await leadsTo(() => toggleMute(), [0.5657, 0.5657, 1]);
  const fadesInFrom = await page.evaluate(async () => {
    audio!.pause();
    await attemptAudioPlay();
    return currentAudioOutputGain();
  });
  expect(fadesInFrom).toBeCloseTo(0);
});

test('a fade-out that something overtakes pauses nothing, and near the end it hurries', async ({ page }) => {
  await openPlayer(page, { held: true });
  await loadTone(page);
  await page.evaluate(() => togglePlay());
  // void keeps evaluate from waiting for the fade, which can't go on until the test moves the
  // clock.
  await page.evaluate(() => void togglePlay());
  await page.clock.runFor(100);
  await page.evaluate(() => restorePlaybackGain()); // as a seek does
  await page.clock.runFor(600);
  const state = () =>
    page.evaluate(() => ({ paused: audio!.paused, playing, gain: currentAudioOutputGain(), busy: playToggleBusy }));
  expect(await state()).toEqual({ paused: false, playing: true, gain: 1, busy: false });

  // The fade-out would take 3 s, but only 0.25 s of the song is left, so it has to end within the
  // 250 ms run below. At rate 0.1 that rest lasts 2.5 s, so the pause can't be the song's own end.
  await page.evaluate(async () => {
    AUDIO_FADE_OUT_MS = 3000;
    audio!.playbackRate = 0.1;
    audio!.currentTime = audio!.duration - 0.25;
    await new Promise(done => audio!.addEventListener('seeked', done, { once: true }));
    togglePlay();
  });
  await page.clock.runFor(250);
  expect(await state()).toMatchObject({ paused: true, playing: false });
});

test('a stream that breaks off goes on from a fresh address, and so does every long pause', async ({ page }) => {
  let addresses = 0;
  await page.route('**/api/song/url*', async route => {
    const response = await route.fetch();
    const reply = await response.json();
    if (addresses++) reply.url = reply.url.replace('flaw=stops&', '');
    await route.fulfill({ response, json: reply });
  });
  // The browser would ask for half a minute before it takes the break for an error.
  await page.route(/api.audio.*stops/, route =>
    route.request().headers().range === 'bytes=0-' ? route.continue() : route.fulfill({ status: 404 }),
  );
  await openPlayer(page);
  await page.evaluate(async () => {
    playQueue = (await (await fetch(`/api/search?keywords=${encodeURIComponent('断桥')}`)).json()).songs;
    await playQueueAt(0, { manual: true });
    audio!.currentTime = audio!.duration / 2 - 1; // the break lies at half of it
  });
  await page.waitForFunction(() => audio!.error);
  expect(await page.evaluate(() => isMediaPlaying(audio))).toBe(false);
  const broken = await page.evaluate(() => {
    schedulePlaybackStallRecovery('error');
    return { position: audio!.currentTime, source };
  });
  const goesOnAfter = async (position: number) => {
    await page.waitForFunction(from => playing && audio!.currentTime > from + 1.1, position);
    // The start of the last played stretch tells where playback was taken up again; it has to lie
    // near the break or the pause, not at the beginning.
    const from = await page.evaluate(() => audio!.played.start(audio!.played.length - 1));
    expect(Math.abs(from - position)).toBeLessThan(1);
  };
  await goesOnAfter(broken.position);

  // The first address came with the song and the second after the break, so each long pause
  // accounts for one more. Setting pausedAt back by 13 minutes spares the wait.
  for (const expected of [3, 4]) {
    const position = await page.evaluate(async () => {
      await togglePlay();
      playbackResumeRecovery.pausedAt -= 13 * 60_000;
      const paused = audio!.currentTime;
      await togglePlay();
      return paused;
    });
    await goesOnAfter(position);
    expect(addresses).toBe(expected);
  }
  // A seek back is no standstill.
  await page.evaluate(async () => {
    schedulePlaybackStallRecovery('playing');
    audio!.currentTime = 1;
    await new Promise(done => setTimeout(done, 3900));
  });
  expect(addresses).toBe(4);
  // One element, bound once, through all of it.
  expect(await page.evaluate(() => readPlaybackAnalyserSignal())).toBeGreaterThan(0.02);
});

test('next at the end of a list that is still loading waits for its next page', async ({ page }) => {
  await openPlayer(page);
  const steps = await page.evaluate(async () => {
    const run = async (page: () => void) => {
      playQueue = [{ id: 1 }, { id: 2 }];
      currentIdx = 1;
      const started: number[] = [];
      Object.assign(queueHydrationState, { queueRef: playQueue, active: true, error: '' });
      Object.assign(window, {
        playQueueAt: async (idx: number) => started.push(idx),
        hydratePlaylistQueueNextPage: async () => page(),
      });
      nextTrack(true);
      // Read before the page can arrive: the index must still be 1 in each case. The timeout then
      // lets the promises settle. As playQueueAt is only a recorder here, a later change of
      // currentIdx isn't its doing.
      const whileLoading = currentIdx;
      await new Promise(done => setTimeout(done));
      return [whileLoading, currentIdx, ...started];
    };
    return {
      grows: await run(() => playQueue.push({ id: 3 })),
      fails: await run(() => (queueHydrationState.error = 'offline')),
      isEmpty: await run(() => {}),
      // Another song was chosen meanwhile.
      isLate: await run(() => {
        playQueue.push({ id: 3 });
        trackSwitchToken++;
      }),
    };
  });
  // A third song is entered at index 2, an empty page wraps round to 0, and a failed or overtaken
  // one starts nothing.
  expect(steps).toEqual({ grows: [1, 2, 2], fails: [1, 1], isEmpty: [1, 0, 0], isLate: [1, 1] });
});
