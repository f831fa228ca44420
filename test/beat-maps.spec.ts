/*
 * Checks how beat maps are named, packed, made from sound, played back and prepared ahead of time.
 * The first tests call the page's functions directly, then real drum files and demo songs go
 * through the whole analysis. The queue tests replace the analysis with a quick one and answer the
 * cache requests themselves, so they can follow which keys get stored. Much of it turns on two
 * globals: beatMapToken, which makes an older analysis give up once it is raised, and beatMapBusy,
 * which keeps a second one from starting.
 */
import { expect, test, type Page } from '@playwright/test';
import { every, hitsFile } from './drums';
import { openPlayer, repliesHeard } from './player';
import { openQueue, song } from './streams';
import { fulfillSound, toneFile } from './tones';

test('a song has one key wherever it comes from, and both maps of a local file their own', async ({ page }) => {
  await openPlayer(page);
  const keys = await page.evaluate(() => [
    beatMapSongKey({ id: 42, name: 'A' }),
    beatMapSongKey({ type: 'kugou', hash: 'H', duration: 215_500 }),
    beatMapSongKey({ type: 'kugou', hash: 'H', duration: 216 }),
    beatMapSongKey({ type: 'qq', mid: 'M', duration: 3 }),
    beatMapSongKey({ type: 'qq', name: 'A', artist: 'B' }),
    beatMapSongKey({ type: 'local', localKey: 'K' }),
    beatMapSongKey({ name: 'A' }),
    localBeatDiskKey('K', 'dj'),
    localBeatDiskKey('K', 'other'),
    localBeatDiskKey('', 'dj'),
  ]);
  // The kugou durations of 215,500 ms and 216 s round to the same second and so share a key. A qq
  // song uses its mid when it has one and falls back to name and artist. A bare name isn't enough
  // for a key, and a disk mode other than dj counts as mr.
  expect(keys).toEqual([
    'song:42',
    'kugou:H:216',
    'kugou:H:216',
    'qq:M',
    'qq:A|B',
    'local:K',
    '',
    'local:K:dj',
    'local:K:mr',
    '',
  ]);
});

test('a packed map keeps what every reader needs, and one that cannot be read costs no other', async ({ page }) => {
  // The entries must be in storage before the page starts, as the cache is filled from them at
  // startup.
  await openPlayer(page, {
    storage: {
      'vorlane-local-beatmaps-v1': JSON.stringify({
        broken: { updatedAt: 2, mr: { v: 1, cameraBeats: [null] }, dj: { v: 1, cameraBeats: [[3]] } },
        whole: { updatedAt: 1, mr: { v: 2, cameraBeats: [[1, 0.5], 2], pulseBeats: [] } },
      }),
    },
  });
  const seen = await page.evaluate(() => {
    const row = packLocalBeatEvent({ time: 12.5, strength: 0.8, combo: 'drop', dj: true });
    // The mr map holds a row that is null and is dropped, while the dj map beside it in the same
    // entry stays.
    const { mr, dj } = localBeatMapCache.broken;
    return {
      row,
      event: unpackLocalBeatEvent(row),
      bare: packLocalBeatEvent(NaN),
      kicksOnly: packLocalBeatMap({ kicks: [1.23456] })!.pulseBeats[0][0],
      noneMeant: packLocalBeatMap({ cameraBeats: [], beats: [1, 2] })!.cameraBeats,
      future: unpackLocalBeatMap({ v: 3, cameraBeats: 'x' }),
      broken: [mr, dj?.kicks],
      whole: localBeatMapCache.whole.mr?.kicks,
    };
  });
  // The ninth number of a row packs yes-or-no marks as bits: 7 stands for primary, camera and
  // pulse, and dj adds 8 to make 15. Without an impact of its own a beat takes its strength, here
  // 0.8. Times keep three decimals, an empty list of camera beats isn't filled from beats, and a
  // map with v 3 comes back as it is.
  expect(seen).toEqual({
    row: [12.5, 0.8, 0.72, 0.8, 0.62, 0.22, 0.16, 3, 15, 0.62, 0.12, 0],
    event: {
      time: 12.5,
      strength: 0.8,
      confidence: 0.72,
      impact: 0.8,
      low: 0.62,
      body: 0.22,
      snap: 0.16,
      combo: 'drop',
      primary: true,
      camera: true,
      pulse: true,
      dj: true,
      grid: false,
      kickOnly: false,
      mass: 0.62,
      sharpness: 0.12,
      step: 0,
    },
    bare: [0, 0.42, 0.72, 0.42, 0.62, 0.22, 0.16, 0, 7, 0.62, 0.12, 0],
    kicksOnly: 1.235,
    noneMeant: [],
    future: { v: 3, cameraBeats: 'x' },
    broken: [undefined, [3]],
    whole: [1, 2],
  });
});

test('beats fire once and on time, and those without a grid give way to kicks heard live', async ({ page }) => {
  await openPlayer(page, { still: true });
  const fired = await page.evaluate(() => {
    const player = { paused: false, currentTime: 0 };
    audio = player as HTMLAudioElement;
    const camera: number[] = [];
    // The ticks look this function up on the window, so replacing it there records the beats meant
    // for the camera instead of moving it.
    Object.assign(window, { scheduleBeatCamera: (beat: BeatEvent | number) => camera.push(beatEventTime(beat)) });
    const play = (map: BeatMap, lastHitAt: number, dj = false) => {
      camera.length = 0;
      const pulses: number[] = [];
      djMode.active = dj;
      if (dj) currentDjBeatMap = map;
      else currentBeatMap = map;
      // The cursor is put at the starting time first, so the beat at 9 counts as past and isn't
      // fired late.
      syncBeatMapPlaybackCursor(9.96, true);
      for (player.currentTime = 9.96; player.currentTime < 12; player.currentTime += 0.02) {
        // With a lastHitAt of 1 the last live kick is kept 0.1 s behind the playhead throughout,
        // as if drums were heard all the time. With 0 none has been heard.
        rtBeat.lastHitAt = lastHitAt && player.currentTime - 0.1;
        if (dj) tickPodcastDjBeatMap();
        else tickBeatMap();
        if (scheduledBeatFlag) pulses.push(Math.round(player.currentTime * 10) / 10);
        // Cleared by hand so that one beat is counted in one step only.
        scheduledBeatFlag = false;
      }
      return [camera.join(' '), pulses.join(' ')];
    };
    const beats = [9, 10, 10.5, 11, 11.5, 13];
    const faint = { time: 11, strength: 0.5, impact: 0.15 };
    // Live kicks silence a map that has no tracker grid, but not one that has. Its faint beat at
    // 11 still moves the camera and only goes without a pulse. The DJ map holds its ground up to
    // partialUntilSec, so 10.5 is fired and 11 is not.
    return {
      own: play({ cameraBeats: beats, pulseBeats: beats }, 0),
      ownWhileKicksAreHeard: play({ cameraBeats: beats, pulseBeats: beats }, 1),
      grid: play({ cameraBeats: beats, pulseBeats: [10, faint, 11.5], tempoSource: TEMPO_TRACKER_SOURCE }, 1),
      djMapThatEnds: play({ cameraBeats: beats, pulseBeats: beats, partialUntilSec: 10.6 }, 1, true),
    };
  });
  expect(fired).toEqual({
    // The first is too near to be met in time.
    own: ['10.5 11 11.5', '10 10.5 11 11.5'],
    ownWhileKicksAreHeard: ['', ''],
    grid: ['10.5 11 11.5', '10 11.5'],
    djMapThatEnds: ['10 10.5', '10 10.5'],
  });
});

test('the grid of the tracker is thinned, and moved only when the drums lie beside it', async ({ page }) => {
  await openPlayer(page);
  const seen = await page.evaluate(() => {
    const beats = Array.from({ length: 40 }, (_, i) => 1 + i * 0.5);
    // A negative value puts the drums before the beats, so -0.06 lays the one for the beat at 1 on
    // 0.94.
    const drums = (late: number) => beats.map(time => ({ time: time + late, strength: 0.9, low: 0.6 }));
    return {
      thinned: normalizeTempoTrackerBeats([0.02, 0.3, 0.6, 0.9, 1.2, 1.5, 1.97], 2),
      gap: medianGap([0, 1, 2, 4], 0.2, 1.2),
      late: estimateTempoPhaseOffset(beats, drums(-0.06), 0.5, 30),
      nearly: estimateTempoPhaseOffset(beats, drums(-0.03), 0.5, 30),
      few: estimateTempoPhaseOffset(beats.slice(0, 7), drums(-0.06), 0.5, 30),
    };
  });
  // Beats at the very edges go, and of those 0.3 s apart every second one stays. The gap of 2 lies
  // outside the range of 0.2 to 1.2, which leaves 1 and 1. Drums 0.03 s off are near enough to
  // leave the grid alone, and seven beats are too few to judge by.
  expect(seen).toEqual({ thinned: [0.3, 0.9, 1.5], gap: 1, late: expect.closeTo(-0.06), nearly: 0, few: 0 });
});

test('beats lie on the drums from the first to the last, with the tracker and without', async ({ page }) => {
  await openPlayer(page);
  for (const bpm of [75, 117, 178]) {
    const times = every(60 / bpm, 0.4, 118);
    const url = await hitsFile(page, times, 120);
    for (const skipTempoTracker of [false, true]) {
      const map = await page.evaluate(
        ([url, skipTempoTracker]) => analyzeAudioBeats(url, 0, beatMapToken, { skipTempoTracker }),
        [url, skipTempoTracker] as const,
      );
      const beats = map!.cameraBeats as BeatEvent[];
      // This finds beats that lie beside the drums but not drums without a beat. The span and the
      // count below cover those.
      const missed = beats.map(({ time }) => Math.min(...times.map(hit => Math.abs(hit - time))));
      const label = `${bpm}, ${skipTempoTracker ? 'alone' : 'tracked'}`;
      expect(Math.max(...missed), label).toBeLessThan(skipTempoTracker ? 0.02 : 0.01);
      expect(beats.at(-1)!.time - beats[0].time, label).toBeGreaterThan(115);
      expect(map!.tempoSource, label).toBe(skipTempoTracker ? 'local' : 'tempo-tracker');
      if (skipTempoTracker) continue;
      // A fast song's beats are all there, but the camera gets no more than it can follow.
      expect(beats.length, label).toBeGreaterThanOrEqual(times.length - 1);
      // At 178 beats a minute there are about 350 beats in 118 seconds. The camera's share must
      // stay under 281, which is one every 0.42 s.
      expect(map!.visualBeatCount, label).toBeLessThan(118 / 0.42);
    }
  }
});

test('a song with a band is met on its beats', async ({ page }) => {
  await openPlayer(page);
  // The demo's songs are played from a score, so their beats are known. The first one has quiet passages, the second one swings.
  for (const name of ['새벽 정원', '七月的海岸线']) {
    const { hits, known } = await page.evaluate(async name => {
      const found = await apiJson(`/api/search?keywords=${encodeURIComponent(name)}`);
      // The address has a query of its own and must be encoded to travel as one parameter. The
      // score and the analysis both start from the same address.
      const { url } = (await resolveAlbumGaplessPlaybackData(found.songs[0]))!;
      const score = await apiJson(`/api/podcast/dj-beatmap?url=${encodeURIComponent(url!)}`);
      const map = await analyzeAudioBeats(`/api/audio?url=${encodeURIComponent(url!)}`, 0, beatMapToken);
      const beats = map!.cameraBeats as BeatEvent[];
      // Only known beats without a match within 0.05 s count against the analysis; extra beats it
      // finds are not looked at here.
      const isHit = ({ time }: BeatEvent) => beats.some(beat => Math.abs(beat.time - time) < 0.05);
      return { hits: score.map.cameraBeats.filter(isHit).length, known: score.map.cameraBeats.length };
    }, name);
    expect(hits / known, name).toBeGreaterThan(0.95);
  }
});

test('a playing track gets its map, which the backend keeps for the next time', async ({ page }) => {
  await openPlayer(page);
  // The time makes the key new in each run, so a map the backend kept from an earlier run can't
  // answer for this one.
  const key = `song:${Date.now()}`;
  const url = await hitsFile(page, every(0.5, 0.4, 29), 30);
  const start = ({ key, url }: { key: string; url: string }) => {
    // The chip shows only for a while and could be gone before the test looks. The wrapper copies
    // its class to the body, where it remains to be checked.
    const show = showBeatChip;
    Object.assign(window, {
      audio: { paused: false, currentTime: 2 },
      showBeatChip: (text: string) => {
        show(text);
        document.body.dataset.chip = document.getElementById('beat-chip')!.className;
      },
    });
    scheduleBeatAnalysis(key, url, ++beatMapToken, { name: 'Drums', artist: 'Ada' });
  };
  // The wait begins before the analysis, as the answer could otherwise pass unseen.
  const stored = page.waitForResponse(
    response => response.request().method() === 'POST' && response.url().endsWith('/api/beatmap/cache'),
  );
  await page.evaluate(start, { key, url });
  await expect(page.locator('#toast')).toContainText('节奏分析完成: ');
  await expect(page.locator('body')).toHaveAttribute('data-chip', /show/);
  await expect(page.locator('#beat-chip')).not.toHaveClass(/show/);
  expect(await (await stored).json()).toMatchObject({ ok: true });
  expect((await stored).request().postDataJSON()).toMatchObject({ key, mode: 'mr', title: 'Drums', map: { v: 1 } });

  await page.reload();
  // The reload has emptied the page's memory and this address can't be read, so a new analysis
  // couldn't provide the map.
  await page.evaluate(start, { key, url: 'blob:gone' });
  await page.waitForFunction(() => currentBeatMap?.cameraBeats?.length);
});

test('without a tracker or a readable file the analysis ends well, and a newer track drops it', async ({ page }) => {
  await openPlayer(page);
  // The request is never answered. It only tells the page that it has been asked for, so that the
  // token changes while the download is under way.
  await page.route('**/api/audio?url=hangs', () => page.evaluate(() => (window as any).asked()));
  const url = await hitsFile(page, every(0.5, 0.4, 29), 30);
  const outcome = await page.evaluate(async url => {
    const answer = { ok: false, error: 'broken' };
    class BrokenTracker {
      onmessage?: (event: object) => void;
      /**
       * The answer comes in a later task, so a handler set after the message was sent still gets
       * it.
       */
      postMessage = () => void setTimeout(() => this.onmessage?.({ data: answer }));
      terminate() {}
    }
    Object.assign(window, { Worker: BrokenTracker });
    const alone = await analyzeAudioBeats(url, 0, beatMapToken);
    const unreadable = await analyzeAudioBeats('/api/audio?url=nothing', 0, beatMapToken);
    const dropped = analyzeAudioBeats(url, 0, beatMapToken);
    // The token is raised right after the call, before the analysis can have finished, so its
    // result must come out as null.
    beatMapToken++;
    await dropped;
    const hanging = analyzeAudioBeats('/api/audio?url=hangs', 0, beatMapToken);
    // The callback is set in the same task that starts the request, so the route can't call it too
    // early.
    await new Promise(asked => Object.assign(window, { asked }));
    beatMapToken++;
    // beatMapBusy has to be false after all these endings; if it stayed true, no later song would
    // be prepared.
    return {
      source: alone?.tempoSource,
      step: alone?.gridStep,
      unreadable,
      dropped: await dropped,
      hanging: await hanging,
      beatMapBusy,
    };
  }, url);
  expect(outcome).toEqual({
    source: 'local',
    step: expect.closeTo(0.5),
    unreadable: null,
    dropped: null,
    hanging: null,
    beatMapBusy: false,
  });
  // An analysis that was dropped or failed must not leave its chip on the screen either.
  await expect(page.locator('#beat-chip')).not.toHaveClass(/show/);
});

// A backend that keeps maps, and an analysis that finds a beat a second in whatever the service sends: half a minute of a
// preview, 200 seconds of a song. A track "slow" is never done. Gives the keys that the backend has been asked to keep.
async function openBeatQueue(page: Page, queue: Song[], stored: Record<string, object>) {
  await openQueue(page, queue);
  const sound = toneFile(200);
  await page.route('**/api/audio?*', route => fulfillSound(route, sound));
  const kept: string[] = [];
  await page.route('**/api/beatmap/cache**', route => {
    // A lookup carries its key in the address, a store request in its body.
    const key = new URL(route.request().url()).searchParams.get('key') ?? '';
    if (route.request().method() === 'POST') kept.push(route.request().postDataJSON().key);
    return route.fulfill({ json: { enabled: true, hit: key in stored, map: stored[key] } });
  });
  await page.evaluate(() => {
    const analyse = async (url: string) => {
      const duration = url.includes('preview') ? 30 : 200;
      const cameraBeats = Array.from({ length: duration }, (_, i) => i);
      // A promise that never settles keeps the analysis under way for as long as the test needs
      // it.
      return url.includes('slow') ? new Promise(() => {}) : { duration, cameraBeats };
    };
    Object.assign(window, { analyzeAudioBeats: analyse });
    // Without the usual delay and minimum playing time the analysis starts as soon as the song
    // does.
    Object.assign(beatAnalysisConfig, { delayMs: 0, minPlaybackSec: 0 });
  });
  // The list goes on filling after the return, so the tests can poll it.
  return kept;
}

const mapLength = (page: Page) => page.evaluate(() => currentBeatMap?.duration);

test('a preview has a map of its own, and the song gets its whole one with the first whole stream', async ({
  page,
}) => {
  const ofPreview = { v: 1, duration: 30, cameraBeats: [[1], [2], [3], [4]] };
  // The map stored under the song's own key covers just 30 of its 200 seconds, so it must not be
  // taken for the whole song later on.
  const kept = await openBeatQueue(page, [song('1', { duration: 200_000 })], { 'song:1': ofPreview });
  // The route reads this variable at each request, so assigning to it changes the next answer.
  let reply = { url: 'http://sound.test/preview', trial: true };
  await page.route('**/song/url?*', route => route.fulfill({ json: reply }));
  await page.evaluate(() => playQueueAt(0, { manual: true }));
  await expect.poll(() => mapLength(page)).toBe(30);
  await expect.poll(() => kept).toEqual(['song:1:preview']);

  reply = { url: 'http://sound.test/slow', trial: false };
  await page.evaluate(() => playQueueAt(0, { qualitySwitch: true }));
  // The preview's map is gone and the stored short one was not taken either. A timer of 0 shows
  // that the new analysis is no longer waiting to start.
  await expect.poll(() => page.evaluate(() => [currentBeatMap, beatAnalysisTimer])).toEqual([null, 0]);
  // Another quality, chosen while the song is being analysed.
  reply.url = 'http://sound.test/1';
  // The analysis of the slow address never ends, so this one has to take its place and not wait
  // for it.
  await page.evaluate(() => playQueueAt(0, { qualitySwitch: true }));
  await expect.poll(() => mapLength(page)).toBe(200);
  await expect.poll(() => kept).toEqual(['song:1:preview', 'song:1']);
});

test('what the chip says of a song goes with it', async ({ page }) => {
  const known = { v: 1, duration: 20, cameraBeats: [[1], [2], [3], [4]] };
  // The second song has a stored map and needs no analysis, so no message of its own would cover
  // one left by the first.
  await openBeatQueue(page, [song('1'), song('2')], { 'song:2': known });
  await page.evaluate(async () => {
    void playQueueAt(0, { manual: true });
    // The wait and the click run inside the page, which leaves no round trip in which the message
    // could go by itself.
    await until(() => document.querySelector('#beat-chip.show')?.textContent?.includes('节奏缓冲中…'));
    document.getElementById('next-btn')!.click();
  });
  await expect.poll(() => mapLength(page)).toBe(20);
  await expect(page.locator('#beat-chip')).not.toHaveClass(/show/);
});

test('leaving a song while the next one’s map is being prepared is no failure', async ({ page }) => {
  const warnings: string[] = [];
  page.on('console', message => void (message.type() === 'warning' && warnings.push(message.text())));
  await openBeatQueue(page, [song('1'), song('2')], {});
  const asked = page.waitForRequest(/song\/url.*id=2/);
  // Only the first request for the second song is left hanging, the one made to prepare its map.
  // The request made by playing it gets an answer.
  await page.route(/song\/url.*id=2/, () => {}, { times: 1 });
  await page.evaluate(() => playQueueAt(0, { manual: true }));
  await asked;
  await page.evaluate(() => playQueueAt(1, { manual: true }));
  await repliesHeard(page);
  expect(warnings.filter(text => text.includes('BeatPrefetch'))).toEqual([]);
});

test('while a song plays, the next two get their maps', async ({ page }) => {
  const known = { v: 1, duration: 20, cameraBeats: [[1], [2], [3], [4]] };
  const kept = await openBeatQueue(
    page,
    ['1', '2', '3', '4', '5'].map(id => song(id)),
    { 'song:2': known },
  );
  await page.evaluate(() => playQueueAt(0, { manual: true }));
  // The second song's map comes from the backend, so it isn't stored again, though it does reach
  // the cache. The fourth song is three places ahead and has to wait.
  await expect.poll(() => kept).toEqual(['song:1', 'song:3']);
  expect(await page.evaluate(() => Object.keys(beatMapCache).sort())).toEqual(['song:1', 'song:2', 'song:3']);

  // What comes next may change at any time.
  await page.evaluate(() => void playQueue.splice(1, 2));
  // With the second and third songs taken out, the next two are now the fourth and fifth.
  await expect.poll(() => kept).toEqual(['song:1', 'song:3', 'song:4', 'song:5']);

  const allowed = await page.evaluate(() => {
    // Change, question and undo run in one go, so the page's own timers never see the altered
    // state.
    const when = (change: () => void, undo: () => void) => {
      change();
      const may = mayPrefetchBeats();
      undo();
      return may;
    };
    const hide = (isHidden: boolean) =>
      Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true });
    return {
      usually: when(
        () => {},
        () => {},
      ),
      ownAnalysisDue: when(
        () => (beatAnalysisTimer = 1),
        () => (beatAnalysisTimer = 0),
      ),
      anotherAnalysis: when(
        () => (beatMapBusy = true),
        () => (beatMapBusy = false),
      ),
      unseen: when(
        () => hide(true),
        () => hide(false),
      ),
    };
  });
  expect(allowed).toEqual({ usually: true, ownAnalysisDue: false, anotherAnalysis: false, unseen: false });
});

for (const [mode, ownText] of [
  ['mr', /^(VO|正在分析|后台锁定|节奏缓冲)/],
  ['dj', /^DJ/],
] as const) {
  test(`a file that the listener has analysed comes before the next songs (${mode})`, async ({ page }) => {
    await openQueue(page, []);
    let release = () => {};
    // Downloads wait for this promise, so the queued song's analysis is surely unfinished when the
    // listener starts one for the file.
    const held = new Promise<void>(resolve => (release = resolve));
    await page.route('**/api/audio?*', async route => {
      await held;
      await fulfillSound(route, toneFile(100));
    });
    await page.setInputFiles('#file-input', { name: 'Mine.wav', mimeType: 'audio/wav', buffer: toneFile(100) });
    await expect(page.locator('#local-beat-modal')).toHaveClass(/show/);
    await page.evaluate(next => void queueSong(next), song('1'));
    await page.waitForFunction(() => beatMapBusy);
    await page.locator(`#local-beat-tab-${mode}`).click();
    await page.evaluate(() => {
      const seen = { texts: new Set<string>(), busy: new Set<boolean>() };
      // Gathers each status text and busy flag seen while the file is analysed, as a wrong one
      // might show only briefly.
      setInterval(() => {
        if (!localBeatAnalysis.active) return;
        seen.texts.add(document.getElementById('local-beat-status')!.textContent);
        seen.busy.add(localBeatAnalysis.mode === 'dj' ? djBeatMapBusy : beatMapBusy);
      });
      Object.assign(window, { seen });
    });
    await page.locator('#local-beat-start-btn').click();
    // The sound is let through only now, when the file's analysis has been asked for and the
    // song's is still waiting.
    release();
    await expect(page.locator('#local-beat-status')).toContainText('分析完成');
    const [texts, busy] = await page.evaluate(() => {
      const { texts, busy } = (window as any).seen;
      return [[...texts], [...busy]];
    });
    expect(texts.filter(text => !ownText.test(text))).toEqual([]);
    // A false in the list would mean that the song's analysis, in giving way, had cleared the flag
    // of the one that replaced it. An empty list fails as well.
    expect(busy).toEqual([true]);
  });
}
