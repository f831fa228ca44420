/*
 * Checks how the queue is edited, what of the last playback survives a reload, and how listening
 * is counted. The edits run against a queue set up anew in the page and are compared as short
 * strings. The playback tests store a state, by playing or directly, and reload the page to see
 * what is restored. The listening tests play no sound: they move a plain media object and the
 * clock forward together, tick by tick, and read the statistics that result.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';
import { openQueue, song } from './streams';

test('edits keep the list, and the current song current', async ({ page }) => {
  await openPlayer(page);
  // Each edit starts with the queue abcd, c being current; the current song is marked in the result.
  const edit = (name: string, ...args: unknown[]) =>
    page.evaluate(
      ([name, args]) => {
        playQueue = [...'abcd'].map(id => ({ id, name: id }));
        playlist = [
          { id: 'a', name: 'a' },
          { id: 'x', name: 'x' },
        ];
        currentIdx = 2;
        // Keeps the array itself, not a copy, so that the result can end in an exclamation mark
        // when an edit has replaced the list instead of changing it in place.
        const queue = playQueue;
        (window as any)[name](...args);
        return (
          playQueue.map((item, i) => (i === currentIdx ? `(${item.id})` : item.id)).join('') +
          (queue === playQueue ? '' : '!')
        );
      },
      [name, args] as const,
    );
  // Positions count from 0, with c at 2. Queueing a as next moves it, so c slips to 1, while
  // queueSong appends a second a. A target of 99 ends up at the last place, and an index outside
  // the list changes nothing. Removing c itself leaves the index at 2, which makes d current.
  const edits: [string, unknown[], string][] = [
    ['queueSongNext', [{ id: 'x' }], 'ab(c)xd'],
    ['queueSongNext', [{ id: 'a' }], 'b(c)ad'],
    ['queueSongNext', [{ id: 'c' }], 'ab(c)d'],
    ['queueSong', [{ id: 'a' }], 'ab(c)da'],
    ['queueIndexNext', [3], 'ab(c)d'],
    ['queueIndexNext', [9], 'ab(c)d'],
    ['moveQueueIndex', [2, 0], '(c)abd'],
    ['moveQueueIndex', [0, 99], 'b(c)da'],
    ['moveQueueIndex', [3, 1], 'adb(c)'],
    ['moveQueueIndexToTop', [3], 'dab(c)'],
    ['removeFromQueue', [0], 'b(c)d'],
    ['removeFromQueue', [2], 'ab(d)'],
    ['removeFromQueue', [4], 'ab(c)d'],
  ];
  for (const [name, args, queue] of edits) expect([name, args, await edit(name, ...args)]).toEqual([name, args, queue]);

  // The order behind the current song is random, so only the head can be compared: c must come
  // first and still be current.
  expect((await edit('shuffleQueue')).slice(0, 3)).toBe('(c)');
  expect(await edit('clearQueue')).toBe('!');
  // The queue is still empty from the edit before. Adding a song to it gives a length of 1 but
  // makes nothing current, so the index stays -1.
  expect(await page.evaluate(() => (queueSongNext({ id: 'x' }), [currentIdx, playQueue.length]))).toEqual([-1, 1]);
});

test('a search result plays from the head of the queue', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  await page.evaluate(() => {
    playlist = [{ id: '2' }, { id: '3', name: 'Song 3' }];
    // Song 2 is in the queue already and moves to its head, giving 2, 1. The second call doesn't
    // wait for the first, and its song 3 goes in front and has to be the one that plays.
    playSearchResult(0);
    playSearchResult(1);
  });
  await expect.poll(() => page.evaluate(() => playing && playQueue.map(({ id }) => id))).toEqual(['3', '2', '1']);
});

test.describe('the last playback', () => {
  const position = (page: Page) => page.evaluate(() => audio?.currentTime ?? 0);
  const restart = async (page: Page) => {
    await page.reload();
    // The resume position is compared with 12 as a lower bound, since how far the track got before
    // the reload depends on the speed of the test.
    return page.evaluate(() => [playQueue.map(({ id }) => id).join(), currentIdx, pendingPlaybackResumeAt >= 12]);
  };
  const playSecondFrom12 = async (page: Page, storage = {}) => {
    await openQueue(page, [song('1'), song('2'), song('3')], storage);
    await page.evaluate(async () => {
      await playQueueAt(1, { resumeAt: 12 });
      audio!.playbackRate = 0.1; // else a slow test would meet its end
    });
    await expect.poll(() => position(page)).toBeGreaterThan(12);
  };

  test('comes back after a restart and goes on where it was', async ({ page }) => {
    await playSecondFrom12(page);
    expect(await restart(page)).toEqual(['1,2,3', 1, true]);
    await expect(page.locator('#thumb-title')).toHaveText('Song 2');
    await expect(page.locator('#time-display')).toHaveText(/^0:1\d \/ 0:20$/);
    // Closing it again before anything has played changes nothing.
    expect(await restart(page)).toEqual(['1,2,3', 1, true]);
    await page.evaluate(() => togglePlay());
    await expect.poll(() => position(page)).toBeGreaterThan(12);
  });

  test('keeps its position when the stream is gone or another song holds the element', async ({ page }) => {
    await playSecondFrom12(page);
    await page.evaluate(() => {
      // The position is stored while the element still has its stream. Once emptied, the element
      // has no position worth keeping, and the reload must not put that in place of the stored
      // one.
      saveLastPlaybackSnapshot(true);
      emptyMediaElement(audio!);
    });
    expect(await restart(page)).toEqual(['1,2,3', 1, true]);

    // Song 2 is taken out of the queue and plays on: song 3 is current, but wasn't heard.
    await page.evaluate(() => playQueueAt(1));
    await expect.poll(() => position(page)).toBeGreaterThan(12);
    await page.evaluate(() => removeFromQueue(1));
    expect(await restart(page)).toEqual(['1,3', 1, false]);
  });

  test('plays by itself when the user wants that, and skips what fails', async ({ page }) => {
    await openQueue(page, [song('dead'), song('2')], { 'vorlane-startup-autoplay-v1': '1' });
    await page.evaluate(() => {
      // Nothing has played yet; the snapshot merely names the first song as current. After the
      // reload the player has to start with that song by itself and move on to the second.
      currentIdx = 0;
      saveLastPlaybackSnapshot(true);
    });
    await page.reload();
    await expect.poll(() => page.evaluate(() => playing && playQueue[currentIdx].name)).toBe('Song 2');
  });

  test('leaves the music to a user who took over during the retries', async ({ page }) => {
    await playSecondFrom12(page);
    await page.reload();
    const retries = await page.evaluate(async () => {
      startupAutoplayPreference = true;
      scheduleStartupAutoplayFromSnapshot();
      // A timer above 0 shows that a retry was really pending. The user then starts and pauses the
      // music, after which the timer must be gone, or a late retry would start it again.
      const waited = startupAutoplayRetryTimer > 0;
      await togglePlay();
      await togglePlay();
      return [waited, startupAutoplayRetryTimer, audio!.paused];
    });
    expect(retries).toEqual([true, 0, true]);
  });

  test('of a local file asks for the file', async ({ page }) => {
    const current = { type: 'local', name: 'Mine', localKey: 'mine' };
    const snapshot = { version: 1, currentIdx: -1, currentTime: 9, duration: 20, current, queue: [current] };
    await openPlayer(page, { storage: { 'vorlane-last-playback-v1': JSON.stringify(snapshot) } });
    await expect(page.locator('#thumb-artist')).toHaveText('本地文件 · 需要重新导入');
    await page.evaluate(() => togglePlay());
    await expect(page.locator('#toast')).toHaveText('上次播放的是本地文件，请重新导入后继续');
  });

  test('is stored on when the clock has been set back', async ({ page }) => {
    await openPlayer(page);
    const labels = await page.evaluate(() => {
      const date = Date.now();
      playQueue = [{ id: '1', name: 'Song' }];
      currentIdx = 0;
      // The passed time serves as label. One second after a save the next is skipped, so 0 stays.
      // An hour back it's stored at once, though the difference is negative; a second later it's
      // skipped again, and three seconds later it's stored.
      return [0, 1000, -3_600_000, -3_599_000, -3_597_000].map(passed => {
        Date.now = () => date + passed;
        saveLastPlaybackSnapshot(false, `${passed}`);
        return readLastPlaybackSnapshot()!.reason;
      });
    });
    expect(labels).toEqual(['0', '0', '-3600000', '-3600000', '-3597000']);
  });

  test('that is broken restores nothing', async ({ page }) => {
    await openPlayer(page, { storage: { 'vorlane-last-playback-v1': '{"version":1,"queue":' } });
    expect(await page.evaluate(() => [restoreLastPlaybackSnapshot(), playQueue.length, currentIdx])).toEqual([
      false,
      0,
      -1,
    ]);
  });
});

test.describe('listening', () => {
  interface Listen {
    song: Song;
    // Positions in seconds, each ten seconds after the one before, of a track of 300 seconds.
    at: number[];
    completed?: boolean;
  }

  // Listens at a clock of its own.
  const listen = (page: Page, listens: Listen[]) =>
    page.evaluate(listens => {
      const clock = Date.now;
      // Months count from 0, so this is 6 March, one minute before midnight in local time. The
      // first listen ends at 23:59:40 and the second at 0:00:30, so every listen that counts ends
      // on 7 March.
      let now = new Date(2024, 2, 6, 23, 59, 0).getTime();
      Date.now = () => now;
      try {
        for (const { song, at, completed } of listens) {
          const media = { duration: 300, currentTime: 0, paused: false };
          audio = media as HTMLAudioElement;
          playQueue = [song];
          currentIdx = 0;
          beginListenSession(song, { type: 'home' });
          for (const position of at) {
            for (let step = 0; step < 10; step++) {
              now += 1000;
              // Each tick is one second of the clock and one of the track. The tenth sets the
              // position outright: from 9 to 10 that is plain listening, but in the third listen
              // it leaps from 19 to 160.
              media.currentTime += Math.sign(position - media.currentTime);
              if (step === 9) media.currentTime = position;
              updateListenStatsTick(false);
            }
          }
          media.paused = true;
          finalizeListenSession(!!completed);
        }
      } finally {
        Date.now = clock;
        audio = null;
      }
      const { history, songs } = listenStatsState;
      return {
        history: history.map(({ name, listenMs }) => [name, listenMs]),
        plays: Object.values(songs).map(s => s.plays),
      };
    }, listens);

  test('counts from 45 seconds, half the track, or its end; a seek adds no time', async ({ page }) => {
    const reports: any[] = [];
    await page.route('**/api/listen/report', route => {
      reports.push(route.request().postDataJSON());
      return route.fulfill({ json: {} });
    });
    await openPlayer(page);
    // Forty seconds are too few. The third listen heard only 20 seconds but got past 150, half the
    // track, and the fourth reached its end. The long song counts twice, yet has a single history
    // entry, moved to the front with the time of its latest listen.
    const heard = await listen(page, [
      { song: song('short'), at: [10, 20, 30, 40] },
      { song: song('long'), at: [10, 20, 30, 40, 50] },
      { song: song('half'), at: [10, 160] },
      { song: song('end'), at: [10], completed: true },
      { song: song('long'), at: [10, 20, 30, 40, 50] },
    ]);
    expect(heard).toEqual({
      history: [
        ['Song long', 50_000],
        ['Song end', 10_000],
        ['Song half', 20_000],
      ],
      plays: [2, 1, 1],
    });
    // Five listens give four reports, because the short one doesn't count.
    await expect.poll(() => reports.length).toBe(4);
    expect(reports[0]).toMatchObject({
      provider: '',
      durationMs: 300_000,
      completed: false,
      context: { type: 'home' },
    });

    const days = await page.evaluate(() => loadListenRollupV2().daily);
    expect(days).toEqual({
      '2024-03-07': { listenMs: 130_000, sessions: 4, completed: 1 },
    });
  });

  test('credits every artist, whatever their name', async ({ page }) => {
    await openPlayer(page, { storage: { 'vorlane-listen-stats-v1': 'broken' } });
    await listen(page, [
      { song: song('1', { artist: 'Ada / __proto__、constructor&Bo, Bo' }), at: [10], completed: true },
      // Heard most, but it's nobody's name.
      ...Array<Listen>(3).fill({ song: song('2', { artist: '本地文件' }), at: [10], completed: true }),
    ]);
    // The names have to come through being stored and read back, too.
    await page.reload();
    const credited = await page.evaluate(() => [
      Object.values(listenStatsState.artists).map(({ name, plays }) => `${name} ${plays}`),
      homeListenSummary().topArtist?.name,
    ]);
    expect(credited).toEqual([['Ada 1', '__proto__ 1', 'constructor 1', 'Bo 2', '本地文件 3'], 'Bo']);
  });
});
