/*
 * Starts queue items in a real browser and follows them to audible sound, or through what gets in
 * the way: newer starts, pauses, outages, removals, unreadable files and dead streams. A test
 * opens its queue with `openQueue`, lays its own routes over the general ones, and starts an item
 * with `play`. Playwright asks the latest route first, and `route.fallback()` passes a request on
 * to the earlier ones. `state` and `notices` then read what became of it, often by polling, as
 * sound can come later than the start's answer. Promises that a test releases by hand fix the
 * order of events.
 */
import { expect, test, type Page, type Request, type Route } from '@playwright/test';
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { openPlayer } from './player';
import { shortVideo } from './short-video';
import { openQueue, song, tone } from './streams';
import { fulfillSound, toneFile } from './tones';

/**
 * There's no `id` here. `serveStreams` looks at `mid` first, so the stream's address ends in the
 * `mid`.
 */
const onQq = (mid: string, name: string): Song => ({ provider: 'qq', mid, name, artist: 'Ada' });

const play = (page: Page, idx: number, opts: { manual?: boolean; resumeAt?: number } = {}) =>
  page.evaluate(([idx, opts]) => playQueueAt(idx, opts), [idx, opts] as const);

/**
 * Cards pile up, as `openQueue` turns `removeNoticeCard` into a function that does nothing. The
 * newest comes first: a finished switch stands before the note that it had begun.
 */
const notices = (page: Page) => page.locator('.source-fallback-head b').allTextContents();

/**
 * `playing` is the player's own word, while `sounds` asks the element itself: it has to be
 * unpaused and past 0.05 seconds. `stream` is what follows the escaped host, so an address ending
 * in `sound.test%2F2` gives `2`, and one of a local file gives an empty string.
 */
const state = (page: Page) =>
  page.evaluate(() => ({
    name: playQueue[currentIdx]?.name,
    playing,
    sounds: !!audio && !audio.paused && audio.currentTime > 0.05,
    stream: audio?.src.split('sound.test%2F')[1] ?? '',
  }));

const signInToQq = (page: Page) =>
  page.evaluate(() => void Object.assign(qqLoginStatus, { loggedIn: true, playbackKeyReady: true }));

test('a queue item sounds, shows itself, and its end leads on to the next', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  // The queue has the indexes 0 and 1, so 2 and -1 lie just outside. They are refused before a
  // token is taken, which is why it is still 0 below.
  expect(await play(page, 2)).toBe(false);
  expect(await play(page, -1)).toBe(false);
  expect(await page.evaluate(() => [trackSwitchToken, currentIdx])).toEqual([0, -1]);

  // `hasContext` is read after the call but before its promise is awaited, so it tells what the
  // start did at once, within the press.
  const start = await page.evaluate(async () => {
    const plays = playQueueAt(0, { manual: true });
    return { hasContext: !!audioCtx, plays: await plays };
  });
  expect(start, 'Safari wants the context made in the press').toEqual({ hasContext: true, plays: true });
  await expect.poll(() => state(page)).toEqual({ name: 'Song 1', playing: true, sounds: true, stream: '1' });
  await expect(page.locator('#thumb-title')).toHaveText('Song 1');

  const home = () => page.evaluate(() => emptyHomeActive);
  expect(await home()).toBe(false);
  await page.evaluate(() => goHome());

  // The backend is away when the track ends, and comes back.
  let isAway = true;
  // `isAway` is read at each request, so the outage ends by setting the variable, without a change
  // of routes.
  await page.route('**/api/**', route => (isAway ? route.abort() : route.fallback()));
  // A jump to 0.2 seconds before the end lets the track end by itself without playing its 20
  // seconds.
  await page.evaluate(() => void (audio!.currentTime = audio!.duration - 0.2));
  await expect.poll(() => notices(page)).toEqual(['连接中断']);
  expect(await state(page)).toMatchObject({ name: 'Song 2', playing: false });
  isAway = false;
  await expect.poll(() => state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
  expect(await home(), 'whoever is on the home screen stays there').toBe(true);

  // A song that is chosen during an outage waits, too.
  isAway = true;
  // `void` keeps `evaluate` from waiting for the start, which can't finish while the backend is
  // away.
  await page.evaluate(() => void playQueuedSong(0));
  await expect.poll(() => notices(page)).toEqual(['连接中断', '连接中断']);
  // The stream hasn't come yet, so the song gets its length by hand. The seek to second 10 has to
  // be kept until there's something to seek in.
  await page.evaluate(() => {
    playQueue[0].duration = 20;
    return commitProgressSeek(10);
  });
  isAway = false;
  await expect.poll(() => state(page)).toEqual({ name: 'Song 1', playing: true, sounds: true, stream: '1' });
  expect(await page.evaluate(() => audio!.currentTime), 'begins where the bar was clicked').toBeGreaterThan(9);

  // A cleared queue lets the track end, and the player rests.
  await page.evaluate(() => {
    clearQueue();
    audio!.currentTime = audio!.duration - 0.2;
  });
  // The element ran to its end, and with no item left `playing` has to follow it.
  await expect.poll(() => page.evaluate(() => [audio!.ended, playing])).toEqual([true, false]);
});

test('a start that a newer one overtook leaves no trace, even when it fails', async ({ page }) => {
  await openQueue(page, [song('slow'), song('2'), song('broken')]);
  // A promise runs its callback at once, so `release` is the real one before it can be called. The
  // empty function is there for the type checker, which can't see that.
  let release = () => {};
  const held = new Promise<void>(resolve => (release = resolve));
  await page.route('**/song/url?id=slow*', async route => {
    await held;
    await route.fulfill({ json: { url: 'http://sound.test/slow', level: 'standard', trial: true } });
  });
  await page.route('**/song/url?id=broken*', async route => {
    await held;
    await route.abort();
  });
  // The starts are made in one go, in the order 0, 2, 1. Song 2 at index 1 comes last and has to
  // win, while the other two hang on `held`.
  const overtaken = page.evaluate(() => Promise.all([playQueueAt(0), playQueueAt(2), playQueueAt(1)]));
  await expect.poll(() => state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
  // Both late answers arrive when the winner already plays: one is good and marked as a trial, the
  // other is a failure. Neither may change the track, write `trial` into its song or raise a
  // notice.
  release();
  // An overtaken start needn't answer with `false`, so the answers are reduced to whether they are
  // `true`.
  expect((await overtaken).map(plays => plays === true)).toEqual([false, false, true]);
  expect(await state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
  expect(await notices(page)).toEqual([]);
  expect(await page.evaluate(() => playQueue[0].trial)).toBeUndefined();
  await expect(page.locator('#trial-banner')).not.toHaveClass(/show/);
});

test('what a skipped song has asked for is called off, so that the next one needn’t wait behind it', async ({
  page,
}) => {
  await openQueue(page, [song('held', { cover: 'http://covers.test/held.jpg' }), song('2')]);
  await page.evaluate(() => void (loginStatus = { loggedIn: true }));
  const asked = new Set<string>();
  const calledOff = new Set<string>();
  const path = (request: Request) => new URL(request.url()).pathname;
  // The route notes the path and gives no answer, so the requests stay open until the page calls
  // them off. Both the song's id and its cover contain "held", which lets one pattern catch them.
  // A set is used because a path may be asked for more than once.
  await page.route(/held/, route => void asked.add(path(route.request())));
  // Playwright reports a request that the page cancels as failed, too.
  page.on('requestfailed', request => calledOff.add(path(request)));
  const errors: string[] = [];
  page.on('console', message => message.type() === 'error' && errors.push(message.text()));
  // This start isn't awaited: its stream's address never comes.
  page.evaluate(() => playQueueAt(0));
  const paths = ['/api/cover', '/api/lyric', '/api/song/like/check', '/api/song/url'];
  await expect.poll(() => [...asked].sort()).toEqual(paths);
  expect(await play(page, 1)).toBe(true);
  await expect.poll(() => [...calledOff].sort()).toEqual(paths);
  expect(errors).toEqual([]);
});

test('words and cover that are on their way when the quality changes still arrive', async ({ page }) => {
  await openQueue(page, [song('1', { cover: 'http://covers.test/1.jpg' })]);
  // The routes are kept unanswered and fulfilled after the change of quality, so the answers
  // belong to requests that the first start made.
  const held: Route[] = [];
  await page.route(/api\/(lyric|cover)\?/, route => void held.push(route));
  expect(await play(page, 0)).toBe(true);
  await expect.poll(() => held.length).toBeGreaterThan(1);
  // The same item starts again with a new token. Words and cover must not be thrown away for their
  // older token, as the song is still the same.
  expect(await page.evaluate(() => playQueueAt(0, { qualitySwitch: true, qualityOverride: 'standard' }))).toBe(true);
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
  for (const route of held) {
    if (route.request().url().includes('lyric')) await route.fulfill({ json: { lyric: '[00:01.00]still wanted' } });
    else await route.fulfill({ contentType: 'image/svg+xml', body: picture });
  }
  await expect.poll(() => page.evaluate(() => lyricsLines[0]?.text)).toBe('still wanted');
  await expect.poll(() => page.evaluate(() => currentCoverSource?.src)).toContain('http://covers.test/1.jpg');
});

test.describe('a song that is paused before it sounds waits for the next press of play', () => {
  // The first `failures` requests get a 503, later ones wait for `held`. With 1, the first request
  // fails and the second hangs, which puts the pause into the second attempt.
  const holdStream = async (page: Page, held: Promise<void>, failures = 0) => {
    await page.route('**/api/audio?*', async route => {
      if (failures-- > 0) return route.fulfill({ status: 503 });
      await held;
      await route.fallback();
    });
  };
  // The prototype is changed, so a context that exists already is held up as well.
  // `exposeFunction` brings the test's promise into the page: `resume` waits for it, and `state`
  // reads `suspended` until then.
  const holdLoudspeaker = async (page: Page, held: Promise<void>) => {
    await page.exposeFunction('loudspeaker', () => held);
    await page.evaluate(() => {
      let state = 'suspended';
      Object.defineProperty(AudioContext.prototype, 'state', { get: () => state });
      AudioContext.prototype.resume = async () => {
        await (window as any).loudspeaker();
        state = 'running';
      };
    });
  };
  // The cache is marked as checked and enabled, so that the start asks it for beats and has to
  // wait for the held answer.
  const holdBeats = async (page: Page, held: Promise<void>) => {
    await page.evaluate(() => void Object.assign(beatDiskCacheStatus, { checked: true, enabled: true }));
    await page.route('**/api/beatmap/cache?*', async route => {
      await held;
      await route.fulfill({ json: {} });
    });
  };
  // What holds its start up, how often its stream has been asked for by then, and how much of it is there.
  for (const [when, hold, requests, readyState] of [
    ['while it loads', holdStream, 1, 0],
    ['while it loads for the second time', (page, held) => holdStream(page, held, 1), 2, 0],
    ['while its beats are looked up', holdBeats, 1, 4],
    ['while the loudspeaker wakes up', holdLoudspeaker, 1, 4],
  ] as [string, typeof holdLoudspeaker, number, number][]) {
    // Two marks tell that the start has reached the moment in question: the number of requests for
    // its sound, and `readyState`, which is 0 with nothing loaded and 4 with enough to play on.
    // The beats and the loudspeaker hold up a start whose sound is already there.
    test(when, async ({ page }) => {
      await openQueue(page, [song('1'), song('2')]);
      // The first song plays before anything is held, so the delay hits the second one alone.
      await play(page, 0);
      let release = () => {};
      await hold(page, new Promise<void>(resolve => (release = resolve)));
      let asked = 0;
      // The listener comes after the first song's start, so that its requests aren't counted.
      page.on('request', request => request.url().includes('/api/audio?') && asked++);
      const start = play(page, 1);
      await expect.poll(() => asked).toBeGreaterThanOrEqual(requests);
      // The element must carry the token of the new start and be unpaused. Earlier, the press
      // below could still act on the first song, or mean play instead of pause.
      await page.waitForFunction(readyState => {
        const isNew = audio!.__vorlaneTrackSwitchToken === trackSwitchToken;
        return isNew && !audio!.paused && !audio!.error && audio!.readyState === readyState;
      }, readyState);
      // The press comes before the release, so the start learns of the pause only when it goes on.
      // It must then end without sound and without a notice.
      await page.evaluate(() => togglePlay());
      release();
      await start;
      // The paused stream still loads. Silence proves something only once there's enough to play.
      await expect.poll(() => page.evaluate(() => audio!.readyState)).toBe(4);
      expect(await state(page)).toMatchObject({ name: 'Song 2', playing: false, sounds: false });
      expect(await notices(page)).toEqual([]);
      await page.evaluate(() => togglePlay());
      await expect.poll(() => state(page)).toMatchObject({ name: 'Song 2', playing: true, sounds: true });
    });
  }
});

test('a start succeeds on the fresh element that a closed audio graph needs', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  await play(page, 0);
  // An element can be tied to one source node only, and that node belongs to its context. With the
  // context closed, the old element can't be brought into a new graph.
  await page.evaluate(() => audioCtx!.close());
  expect(await play(page, 1)).toBe(true);
  await expect.poll(() => state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
});

test('a start follows its item when the queue changes meanwhile', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  const plays = await page.evaluate(() => {
    // The queue changes in the same task as the call. Song 2 moves from index 1 to 0, so a start
    // that went by its number would find no item there. `shift` bypasses the player, hence
    // `currentIdx` is moved by hand.
    const start = playQueueAt(1);
    playQueue.shift();
    currentIdx = 0;
    return start;
  });
  expect(plays).toBe(true);
  await expect.poll(() => state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
});

test('a song that is removed while it loads gives way to the next, unless it was paused', async ({ page }) => {
  await openQueue(page, [song('held 1'), song('held 2'), song('3'), song('4')]);
  await page.route(/held/, () => {}); // no answer, ever
  await page.evaluate(() => {
    // Neither of the first two songs gets an address. Removing index 0 twice takes away the one
    // that loads and then the one that followed it, which leaves Song 3 at index 0.
    playQueueAt(0, { manual: true });
    removeFromQueue(0);
    removeFromQueue(0);
  });
  await expect.poll(() => state(page)).toEqual({ name: 'Song 3', playing: true, sounds: true, stream: '3' });
  // Song 3 is paused before it is removed. Song 4 takes its place by name, but isn't loaded: the
  // element still has stream 3.
  await page.evaluate(async () => {
    await togglePlay();
    removeFromQueue(0);
  });
  expect(await state(page)).toMatchObject({ name: 'Song 4', playing: false, stream: '3' });
});

test('the position restored at start-up is used once, for its song, and stays inside it', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  // The snapshot names the song that the position belongs to, here the first of the queue.
  const restore = (seconds: number) =>
    page.evaluate(seconds => {
      restoredLastPlaybackSnapshot = { current: playQueue[0] } as LastPlaybackSnapshot;
      pendingPlaybackResumeAt = seconds;
    }, seconds);
  const position = () => page.evaluate(() => audio!.currentTime);

  // Second 12 belongs to index 0. The start of index 1 must begin at its own beginning and leave
  // the position alone, the first start of index 0 uses it, and the second one begins anew. The
  // bounds of 11 and 11.9 leave room for a little playing and rounding.
  await restore(12);
  await play(page, 1);
  expect(await position()).toBeLessThan(11);
  await play(page, 0);
  await expect.poll(position).toBeGreaterThan(11.9);
  await play(page, 0);
  expect(await position()).toBeLessThan(11);

  // Overtaken before the element knows its track, the position isn't left to the next one.
  await page.evaluate(() => {
    // Setting `src` again, even to the same value, makes the element load anew. Its length is
    // unknown for now, so the position has to wait, and the newer start comes in between.
    audio!.src = audio!.src;
    scheduleAudioResumePosition(audio, 12, trackSwitchToken);
    return playQueueAt(1);
  });
  expect(await position()).toBeLessThan(11);

  // Nor does a press of play lose it meanwhile, also when the song that played starts anew.
  for (let round = 0; round < 2; round++) {
    // `times: 1` swallows one request for an address. The start for index 0 hangs while the
    // element still holds the track before, and the press of play can ask again and be answered.
    // In the first round that track is Song 2, in the second it is Song 1 itself.
    await page.route('**/song/url?*', () => {}, { times: 1 });
    play(page, 0, { resumeAt: 12 });
    await expect.poll(() => page.evaluate(() => currentIdx)).toBe(0);
    await page.evaluate(() => togglePlay());
    expect(await position()).toBeGreaterThan(11.9);
    expect(await page.evaluate(() => audioHoldsPreviousTrack())).toBe(false);
  }
});

test('a mixed hand-over goes on with the prepared element and lets the old one go', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  await play(page, 0);
  const handover = await page.evaluate(async () => {
    const outgoing = audio!;
    const prepared = new Audio('/api/audio?url=http%3A%2F%2Fsound.test%2F2');
    prepared.crossOrigin = 'anonymous';
    prepared.volume = 0.5;
    await prepared.play();
    // The place serves as a mark: a hand-over that started the stream again would fall back below
    // 8.
    prepared.currentTime = 8;
    let reloads = 0;
    // `emptied` fires when an element drops its media to load again, so a reload that ends near
    // the same place is noticed as well.
    prepared.onemptied = () => reloads++;
    const plays = await playQueueAt(1, {
      albumGaplessHandoff: true,
      albumGaplessMixed: true,
      preloadedAudio: prepared,
      preloadedData: { url: 'http://sound.test/2' },
    });
    const goesOn = audio === prepared && prepared.currentTime >= 8 && !reloads;
    // `audio` now names the prepared element, so the old one is kept on `window` for the wait
    // below.
    Object.assign(window, { outgoing });
    return { plays, goesOn };
  });
  expect(handover).toEqual({ plays: true, goesOn: true });
  // The hand-over goes on after the start has answered. It is over when the output is at full gain
  // and the old element is paused and without its `src`, which lets go of its stream.
  await page.waitForFunction(() => {
    const { outgoing } = window as any;
    return currentAudioOutputGain() === 1 && outgoing.paused && !outgoing.hasAttribute('src');
  });
});

test('the track after an adopted audio graph is heard, too', async ({ page }) => {
  await openQueue(page, [song('1'), song('2'), song('3')]);
  await play(page, 0);
  await page.evaluate(async () => {
    const prepared = new Audio('/api/audio?url=http%3A%2F%2Fsound.test%2F2');
    prepared.crossOrigin = 'anonymous';
    const context = audioCtx!;
    // The element gets its source node here, in the player's own context. It can't get a second
    // one, so the player has to take over this graph instead of building its own.
    const source = context.createMediaElementSource(prepared);
    const [analyser, beatAnalyser, gainNode] = [
      context.createAnalyser(),
      context.createAnalyser(),
      context.createGain(),
    ];
    source.connect(analyser).connect(gainNode).connect(context.destination);
    prepared.__vorlanePreparedAudioGraph = { context, source, analyser, beatAnalyser, gainNode, adopted: false };
    await playQueueAt(1, {
      albumGaplessHandoff: true,
      preloadedAudio: prepared,
      preloadedData: { url: 'http://sound.test/2' },
    });
    // The third song has no prepared element and starts on the one that was adopted. The wait
    // below asks for that same element and for a signal in the analyser, because an element can
    // run without reaching the graph.
    await playQueueAt(2);
    Object.assign(window, { prepared });
  });
  await page.waitForFunction(() => audio === (window as any).prepared && readPlaybackAnalyserSignal() > 0.02);
});

test('a local file plays without the backend and learns its length', async ({ page }) => {
  // The item has a key but no `localUrl`, so there's nothing to play, and the user is told to
  // import it again.
  await openQueue(page, [{ type: 'local', name: 'Lost', localKey: 'lost' }]);
  expect(await play(page, 0)).toBe(false);
  await expect(page.locator('#toast')).toHaveText('本地文件已失效，请重新导入后继续');

  // Arguments of `evaluate` are serialized, so the tone travels as base64 and becomes a blob in
  // the page.
  const plays = await page.evaluate(async tone => {
    const file = await (await fetch(`data:audio/wav;base64,${tone}`)).blob();
    playQueue = [{ type: 'local', name: 'Mine', localKey: 'mine', localUrl: URL.createObjectURL(file) }];
    return playQueueAt(0);
  }, tone.toString('base64'));
  expect(plays).toBe(true);
  await expect.poll(() => state(page)).toMatchObject({ name: 'Mine', playing: true, sounds: true });
  // The item was made without a length; the 20 seconds come from the loaded tone.
  expect(await page.evaluate(() => [playQueue[0].duration, currentLocalSong?.name])).toEqual([20, 'Mine']);
});

test('local files that can’t be read are named and passed over, and a queue of nothing else ends', async ({ page }) => {
  await openQueue(page, []);
  // A file's name says what it holds: a tone, nothing, text, or that there's no file any more.
  await page.evaluate(async tone => {
    const sound = await (await fetch(`data:audio/wav;base64,${tone}`)).blob();
    const told: string[] = [];
    // The wrapper notes title and text and then calls the real function, so the notices still
    // appear.
    const show = showSourceFallbackNotice;
    window.showSourceFallbackNotice = (title, body) => (told.push(`${title}：${body}`), show(title, body));
    const songs = (names: string[]) =>
      names.map(name => {
        // The first word of the name picks the content. `Gone` isn't in the table and gives
        // `undefined`, which takes its address away below. `Empty` gives an empty text and stays a
        // real file without bytes, hence the comparison with `undefined`.
        const content = { Tone: sound, Empty: '', Text: 'no sound' }[name.split(' ')[0]];
        const song = localSongFromAudioFile(new File([content ?? ''], `${name}.mp3`));
        return content === undefined ? { ...song, localUrl: undefined } : song;
      });
    Object.assign(window, { told, songs });
  }, tone.toString('base64'));
  // `splice(0)` empties the list as it reads it, so each call gives only what was told since the
  // last one. The text is cut before its explanation.
  const told = () => page.evaluate(() => (window as any).told.splice(0).map((text: string) => text.split('可能')[0]));
  const sounds = (name: string) => expect.poll(() => state(page)).toMatchObject({ name, playing: true, sounds: true });

  const names = ['Empty 1', 'Tone 2', 'Text 3', 'Empty 4', 'Gone 5', 'Text 6', 'Tone 7'];
  await page.evaluate(names => importLocalAudioSongs((window as any).songs(names)), names);
  await sounds('Tone 2');
  expect(await told()).toEqual(['已跳过无法读取的本地文件：“Empty 1”']);
  // Four unreadable files lie between the two tones. They make one notice, which names the first
  // three and gives the number, 4.
  await page.evaluate(() => void (audio!.currentTime = audio!.duration - 0.2));
  await sounds('Tone 7');
  expect(await told()).toEqual(['已跳过无法读取的本地文件：“Text 3”、“Empty 4”、“Gone 5” 等 4 个文件']);
  // The way back passes the same four files, and they aren't told a second time.
  await page.evaluate(() => prevTrack(true));
  await sounds('Tone 2');
  expect(await told()).toEqual([]);

  // A lost file shows no time of the song before, and a seek in it none of its own to the song after.
  await page.evaluate(() => (playQueue[4].duration = 40));
  expect(await play(page, 4, { manual: true })).toBe(false);
  await expect(page.locator('#time-display')).toHaveText('0:00 / 0:40');
  // The click hits the middle of the bar, second 20 of the 40 that were set. If that place, or the
  // same share of the next song, were carried over, Tone 7 would begin at 10 or later and miss the
  // bound of 8 below.
  await page.locator('#progress-bar').click();
  await page.evaluate(() => void nextTrack(true));
  await sounds('Tone 7');
  expect(await page.evaluate(() => audio!.currentTime)).toBeLessThan(8);
  await told();

  // Whoever chooses such a file hears why it doesn't play, and nothing else.
  expect(await play(page, 2, { manual: true })).toBe(false);
  await expect(page.locator('#toast')).toHaveText('播放启动失败，请重新选择本地音乐');
  expect(await state(page)).toMatchObject({ name: 'Text 3', playing: false });
  expect(await told()).toEqual(['无法读取本地文件：“Text 3”']);

  const ending = await page.evaluate(async () => {
    playQueue = (window as any).songs(['Text 1', 'Gone 2', 'Empty 3']);
    // The difference of 1 shows that the way through all three files belongs to one start. The
    // lone notice names them together.
    const starts = trackSwitchToken;
    return [await playQueueAt(0), trackSwitchToken - starts];
  });
  expect(ending).toEqual([false, 1]);
  expect(await told()).toEqual(['无法读取本地文件：“Text 1”、“Gone 2”、“Empty 3”']);
});

test('a local file that is moved while it plays makes way for the next', async ({ page }, info) => {
  const folder = info.outputPath('songs');
  mkdirSync(folder, { recursive: true });
  // At 8000 bytes a second this makes about 12 MB, so second 1400 has to be read from the disk
  // after the file is gone.
  writeFileSync(join(folder, '1.wav'), toneFile(1500)); // more than the browser reads ahead
  writeFileSync(join(folder, '2.wav'), tone);
  await openQueue(page, []);
  // The folder goes through the page's own input, whose import starts the first file without a
  // call of `playQueueAt` here.
  await page.setInputFiles('#folder-input', folder);
  await expect.poll(() => state(page)).toMatchObject({ name: '1', sounds: true });
  rmSync(join(folder, '1.wav'));
  await page.evaluate(() => void (audio!.currentTime = 1400));
  await expect.poll(() => state(page)).toMatchObject({ name: '2', sounds: true });
  expect(await notices(page)).toEqual(['已跳过无法读取的本地文件']);
});

test('a paused local file that breaks off waits for the next press of play', async ({ page }) => {
  await openQueue(page, [{ type: 'local', name: 'Broken', localKey: 'broken' }, song('2')]);
  await page.evaluate(async bytes => {
    const file = new MediaSource();
    // A `MediaSource` lets the test choose when the file breaks: the bytes allow it to start, and
    // `endOfStream('decode')` later puts a decoding error on the element.
    file.onsourceopen = () => {
      file.addSourceBuffer('video/webm; codecs="vp8"').appendBuffer(Uint8Array.from(atob(bytes), c => c.charCodeAt(0)));
    };
    playQueue[0].localUrl = URL.createObjectURL(file);
    await playQueueAt(0);
    await togglePlay();
    file.endOfStream('decode');
    await until(() => audio!.error);
    // The test expects that nothing happens, which can't be polled for. The pause gives a wrong
    // skip to `Song 2` the time to show.
    await new Promise(done => setTimeout(done, 100));
  }, shortVideo);
  expect(await state(page)).toMatchObject({ name: 'Broken', playing: false });
  expect(await notices(page)).toEqual([]);
  // With the broken file chosen again by a press, the failure is told and the player stays with
  // it.
  await page.evaluate(() => togglePlay());
  await expect(page.locator('#toast')).toHaveText('播放启动失败，请重新选择本地音乐');
  expect(await state(page)).toMatchObject({ name: 'Broken', playing: false });
});

test('a browser that refuses to start a local file’s sound asks for a press of play', async ({ page }) => {
  await openQueue(page, []);
  await page.evaluate(tone => {
    // `play` is replaced for all media elements, so it doesn't matter which one the player uses.
    // `NotAllowedError` is what browsers give when sound needs a gesture first.
    HTMLMediaElement.prototype.play = () => Promise.reject(new DOMException('no gesture', 'NotAllowedError'));
    playQueue = [{ type: 'local', name: 'Mine', localKey: 'mine', localUrl: `data:audio/wav;base64,${tone}` }];
    return playQueueAt(0);
  }, tone.toString('base64'));
  expect(await notices(page)).toEqual(['本地音乐已载入']);
});

test.describe('a song without a stream', () => {
  test('plays from another service, whose copy takes its place', async ({ page }) => {
    await openQueue(page, [song('none', { name: 'Tide (Live)', albumId: 7 }), song('2')]);
    await signInToQq(page);
    // The right copy comes second, so taking the first result would fail. `Tide` matches `Tide
    // (Live)` because the addition in brackets doesn't count.
    const found = [onQq('other', 'Ebb'), onQq('twin', 'Tide')];
    await page.route('**/api/qq/search?*', route => route.fulfill({ json: { songs: found } }));
    expect(await play(page, 0)).toBe(true);
    await expect.poll(() => state(page)).toEqual({ name: 'Tide', playing: true, sounds: true, stream: 'twin' });
    expect(await notices(page)).toEqual(['已自动切换音源', '正在自动换源']);
    const [copy] = await page.evaluate(() => playQueue);
    // The copy comes from another service but keeps the album key of the song it replaces, so its
    // place in the album isn't lost.
    expect(copy).toMatchObject({ autoFallbackFrom: 'netease', __albumGaplessKey: 'netease:7' });
  });

  test('keeps its place when the copy fails as well, and the next one plays from its beginning', async ({ page }) => {
    await openQueue(page, [song('none'), song('2')]);
    await signInToQq(page);
    await page.route('**/api/qq/search?*', route => route.fulfill({ json: { songs: [onQq('dead', 'Song none')] } }));
    // The copy is found but its stream fails, so the start moves on to Song 2 and answers `true`
    // for that. The 15 seconds were meant for the first song and mustn't reach the second, and the
    // first item has to stay what it was.
    expect(await play(page, 0, { resumeAt: 15 })).toBe(true);
    await expect.poll(() => state(page)).toEqual({ name: 'Song 2', playing: true, sounds: true, stream: '2' });
    expect(await page.evaluate(() => [playQueue[0].id, audio!.currentTime < 5])).toEqual(['none', true]);
  });

  test('is skipped twice at most', async ({ page }) => {
    // Four songs without a stream stand before one that has it. The start goes from index 0 over 1
    // to 2 and then gives up, although index 4 would play.
    await openQueue(
      page,
      ['none1', 'none2', 'none3', 'none4', '5'].map(id => song(id)),
    );
    expect(await play(page, 0)).toBe(false);
    expect(await state(page)).toEqual({ name: 'Song none3', playing: false, sounds: false, stream: '' });
    expect(await notices(page)).toEqual(['当前没有可用音源', '已跳过受限歌曲', '已跳过受限歌曲']);
    // Indexes 0 and 2 were tried and failed. Index 3 was never reached, so it isn't marked.
    expect(await page.evaluate(() => [0, 2, 3].map(isQueueItemRecentlyPlaybackFailed))).toEqual([true, true, false]);
  });

  test('leaves the search alone once the user has picked something else', async ({ page }) => {
    await openQueue(page, [song('none'), song('2')]);
    await signInToQq(page);
    // Two promises hold the order: `searched` tells the test that the search has begun, and `move`
    // lets its answer through only after the other song plays.
    let searched = () => {};
    const search = new Promise<void>(resolve => (searched = resolve));
    let move = () => {};
    const moved = new Promise<void>(resolve => (move = resolve));
    await page.route('**/api/qq/search?*', async route => {
      searched();
      await moved;
      await route.fulfill({ json: { songs: [onQq('twin', 'Song none')] } });
    });
    const first = play(page, 0);
    await search;
    expect(await play(page, 1)).toBe(true);
    move();
    // The late answer holds a good match, yet the first start ends with `false` and leaves its
    // queue item as it was.
    expect(await first).toBe(false);
    expect(await state(page)).toMatchObject({ name: 'Song 2', playing: true, stream: '2' });
    expect(await page.evaluate(() => playQueue[0].id)).toBe('none');
  });
});

test('a stream that fails is the user’s to replace when they picked it, else it is skipped', async ({ page }) => {
  await openQueue(page, [song('dead'), song('2')]);
  // `manual` makes the difference: the same dead song stays in place with a message here, and
  // gives way to Song 2 in the call without it below.
  expect(await play(page, 0, { manual: true })).toBe(false);
  await expect(page.locator('#toast')).toHaveText('播放启动失败，请重新选择歌曲');
  expect(await state(page)).toMatchObject({ name: 'Song dead', playing: false });
  expect(await play(page, 0)).toBe(true);
  expect(await state(page)).toMatchObject({ name: 'Song 2', playing: true });
});

test('a press of next that leads to silence is told', async ({ page }) => {
  await openQueue(page, [song('1'), song('dead'), song('lost')]);
  // The two failures differ: `dead` gets an address whose sound fails, while `lost` gets no
  // address at all. The user reads a different text for each.
  await page.route('**/song/url?id=lost*', route => route.abort());
  expect(await play(page, 0)).toBe(true);
  const toast = page.locator('#toast');
  // The click is made in the page, so the button needn't be visible or in reach of the pointer.
  const press = (selector: string) =>
    page.evaluate(selector => document.querySelector<HTMLElement>(selector)!.click(), selector);
  await press('#next-btn');
  await expect(toast).toHaveText('播放启动失败，请重新选择歌曲');
  await press('#next-btn');
  await expect(toast).toHaveText('播放失败：音频网络请求超时或服务端不可用');
});

test('a stream that never sends a byte gives way to the next song', async ({ page }) => {
  await openQueue(page, [song('mute'), song('2')]);
  await page.route(/api.audio.*mute/, () => {});
  const plays = await page.evaluate(async () => {
    // Less patient than the player, but no less than the stall watch.
    const wait = awaitMediaPlayWithTimeout;
    // The player's own function still does the waiting, with 2.5 seconds as its limit. The
    // assignment to `window` replaces the global name by which the player calls it.
    window.awaitMediaPlayWithTimeout = (media, request, token) => wait(media, request, token, 2500);
    const start = playQueueAt(0);
    // The event has to come after the element got its address, or it would belong to no stream of
    // this start.
    await until(() => audio?.src);
    audio!.dispatchEvent(new Event('stalled')); // as the browser does after three seconds
    return start;
  });
  expect(plays).toBe(true);
  expect(await state(page)).toMatchObject({ name: 'Song 2', playing: true });
});

test('a stream that can’t be had again is told, and keeps its place for the next press of play', async ({ page }) => {
  await openQueue(page, [song('1')]);
  expect(await play(page, 0, { resumeAt: 12 })).toBe(true);
  const position = () => page.evaluate(() => audio!.currentTime);
  await expect.poll(position).toBeGreaterThan(12);
  await page.route('**/api/audio?*', route => route.fulfill({ status: 404 }));
  await page.evaluate(() => recoverCurrentTrackPlaybackFromFreshUrl('stalled', { silent: true }));
  expect(await notices(page)).toEqual(['当前没有可用音源']);
  expect(await state(page)).toMatchObject({ playing: false });
  // This press meets the 404 as well. The failed attempt mustn't use up the position, which the
  // next press needs.
  await page.evaluate(() => togglePlay()); // still out of reach
  await page.route('**/api/audio?*', route => fulfillSound(route, tone));
  await page.evaluate(() => togglePlay());
  await expect.poll(position).toBeGreaterThan(12);
});

test('a stream that comes back without the place where it broke off is told, too', async ({ page }) => {
  await openQueue(page, [song('1')]);
  expect(await play(page, 0, { resumeAt: 12 })).toBe(true);
  await expect.poll(() => page.evaluate(() => audio!.currentTime)).toBeGreaterThan(12);
  // Its first five seconds come, and then nothing.
  const server = createServer((request: any, response: any) => {
    // Without a range, or with one that begins at 0, the answer starts at the first byte.
    const from = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0);
    const range = `bytes ${from}-${tone.length - 1}/${tone.length}`;
    response.writeHead(206, { 'content-type': 'audio/wav', 'accept-ranges': 'bytes', 'content-range': range });
    // At 8000 bytes a second, 40,000 bytes are about five seconds. A request for second 12 begins
    // near byte 96,000, where `Math.max` makes the piece empty instead of turning the range round.
    // The headers promise the full length all the same.
    response.write(tone.subarray(from, Math.max(from, 40_000)));
    response.flushHeaders();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  await page.route('**/api/audio?*', route => route.continue({ url: `http://127.0.0.1:${server.address().port}/` }));
  const plays = await page.evaluate(() => {
    // Less patient than the player.
    const wait = awaitMediaPlayWithTimeout;
    window.awaitMediaPlayWithTimeout = (media, request, token) => wait(media, request, token, 1500);
    return recoverCurrentTrackPlaybackFromFreshUrl('stalled', { silent: true });
  });
  // The answers are never ended, so their connections are cut first; `close` alone would leave
  // them open.
  server.closeAllConnections();
  server.close();
  expect(plays).toBe(false);
  expect(await notices(page)).toEqual(['当前没有可用音源']);
  expect(await state(page)).toMatchObject({ playing: false });
});

test('QQ Music steps down until a quality plays', async ({ page }) => {
  await openQueue(page, [onQq('1', 'Tide')]);
  const asked: string[] = [];
  await page.route('**/api/qq/song/url?*', route => {
    const level = new URL(route.request().url()).searchParams.get('quality')!;
    asked.push(level);
    // Only `standard` gets a stream that plays. The level is sent back as it was asked for, so the
    // steps down come from the failing sound and not from the answer.
    return route.fulfill({ json: { level, url: `http://sound.test/${level === 'standard' ? 'fine' : 'dead'}` } });
  });
  expect(await play(page, 0, { manual: true })).toBe(true);
  expect(asked).toEqual(['lossless', 'exhigh', 'standard']);
  expect(await state(page)).toMatchObject({ playing: true, stream: 'fine' });
});

test('copies of a NetEase track are tried until one sounds', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')]);
  const copies = ['dead-a', 'dead-b', 'fine'];
  await page.route('**/api/song/url?*', route => {
    // The number of excluded ids picks the next copy: none gives `dead-a`, `dead-a` gives
    // `dead-b`, and both give `fine`. `filter(Boolean)` is needed because an empty text splits
    // into one empty piece, which would skip the first copy.
    const tried = new URL(route.request().url()).searchParams.get('excludeIds')!.split(',').filter(Boolean);
    const copy = copies[tried.length];
    const url = `http://sound.test/${copy}`;
    return route.fulfill({ json: { url, sourceMatch: true, resolvedNeteaseId: copy, sourceMatchTriedIds: tried } });
  });
  expect(await play(page, 0)).toBe(true);
  // The song keeps its name and its place; only the stream behind it is another one.
  expect(await state(page)).toMatchObject({ name: 'Song 1', playing: true, stream: 'fine' });
  expect(await notices(page)).toEqual(['网易云已匹配可播音源']);
});

test('songs match by title and artist across spellings', async ({ page }) => {
  await openPlayer(page);
  // Case, spaces and additions in brackets don't separate two titles, and one shared artist is
  // enough. Two empty artists are no match, as they prove nothing. `(One)` and `(Two)` differ, so
  // a title that is nothing but brackets isn't reduced to an empty one.
  const pairs: [Song, Song, boolean][] = [
    [{ name: '夜航 (Live)', artist: 'Ada/Bo' }, { title: '夜 航【现场】', artists: [{ name: 'bo' }] }, true],
    [{ name: 'Tide', artist: 'Ada feat. Cy' }, { name: 'tide [2020]', artist: 'Cy' }, true],
    [{ name: 'Tide', artist: 'Ada' }, { name: 'Tide', artist: 'Bo' }, false],
    [{ name: 'Tide', artist: '' }, { name: 'Tide', artist: '' }, false],
    [{ name: '(One)', artist: 'Ada' }, { name: '(Two)', artist: 'Ada' }, false],
  ];
  for (const [a, b, same] of pairs) {
    expect(await page.evaluate(([a, b]) => isSameTitleArtist(a, b), [a, b] as const)).toBe(same);
  }
});

test('errors are told in the user’s words', async ({ page }) => {
  await openPlayer(page);
  // The first four rows are recognised by their wording. An unknown text is passed on behind the
  // general words, as with `odd`, and an empty one gets a sentence of its own.
  const texts: [string, string][] = [
    ['play() failed because the user did not interact', '播放失败：浏览器拦截了自动播放，请点一次播放按钮'],
    ['The play() request was interrupted by a new load request', '播放已被新的切歌操作中断'],
    ['HTTP 503', '播放失败：音频网络请求超时或服务端不可用'],
    ['Maximum call stack size exceeded', '播放准备异常，已保持播放器可操作'],
    ['odd', '播放失败：odd'],
    ['', '播放失败：未知原因，请尝试换源或重新登录'],
  ];
  for (const [error, text] of texts) {
    expect(await page.evaluate(error => playbackFailureToastText(error), error)).toBe(text);
  }
  // An `Error` is accepted as well as a text. A 403 is told as a missing login, unlike the 503
  // above.
  expect(await page.evaluate(() => playbackFailureToastText(new Error('HTTP 403')))).toContain('当前平台未登录：');
});
