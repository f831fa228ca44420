/*
 * Tests the mixing of one song into the next at several depths. The fullest runs play tones
 * through the whole player: openMix has a transition planned, jumpToTransition moves to just
 * before it, and meterOutput, which must be installed before the page's scripts run, measures what
 * reaches the loudspeakers. Another run puts made-up decks on a held clock to check the timing
 * alone, and the last tests call the planning engine, the timeline builder and the rating card by
 * themselves. In openMix the playing song is slowed to a tenth, or it could reach the transition
 * before the next one is ready.
 */
import { expect, test, type Page } from '@playwright/test';
import { createServer, get } from 'node:http';
import { openPlayer, repliesHeard } from './player';
import { serveTones, toneFile } from './tones';

/**
 * The spread replaces whole fields, so plan({ exit: {} }) has no exit time at all. By default the
 * fade begins at 12 s of the playing song and lasts 4 s.
 */
const plan = (chosen: object = {}) => ({
  ok: true,
  chosen: {
    transitionRecipe: 'simple-crossfade',
    mixConfidence: 0.9,
    exit: { time: 12 },
    entry: { time: 3 },
    timeline: [
      { t: -1, deck: 'B', op: 'play', at: 3 },
      { t: 0, deck: 'AB', op: 'crossfade', duration: 4000 },
    ],
    ...chosen,
  },
});

// Plays the first of three songs up to just before the transition that the backend plans into the second.
async function openMix(page: Page, answer: unknown = plan(), files: Record<string, Uint8Array> = {}) {
  await page.addInitScript(meterOutput);
  const tones = { 1: toneFile(20), 2: toneFile(20, { pitch: 440 }), 3: toneFile(20, { pitch: 550 }) };
  const asked = await serveTones(page, { ...tones, ...files });
  await page.route('**/api/tamsketh/transition', route =>
    route.fulfill({ contentType: 'application/json', body: JSON.stringify(answer) }),
  );
  await openPlayer(page, { storage: { 'vorlane-tamsketh-automix-v1': '1' } });
  // A real key press, which the patched load takes as permission for the elements loaded during
  // it. Each element that plays later must be one of these.
  await page.keyboard.press('F8'); // the only press
  await page.evaluate(async () => {
    playQueue = [1, 2, 3].map(id => ({ id, name: `Song ${id}`, artist: 'Ada' }));
    for (const song of playQueue) beatMapCache[beatMapSongKey(song)] = {};
    await playQueueAt(0, { manual: true });
    audio!.playbackRate = 0.1; // it waits for the test
    scheduleTamskethAutoMixPrepare(trackSwitchToken, 0, 0);
  });
  return asked;
}

async function jumpToTransition(page: Page) {
  // The seek may come only once the next song is ready to play through, or the transition would
  // start with nothing to fade in.
  await page.waitForFunction(() => tamskethAutoMixPreparedAudio?.readyState === 4);
  await page.evaluate(() => {
    audio!.playbackRate = 1;
    audio!.currentTime = tamskethAutoMix!.snapshot().pending!.triggerAt - 0.5;
  });
}

declare global {
  // The quietest and the loudest 0.15 s of the last 0.7 s: a busy machine drops some hundredths of a second.
  var outputLevels: () => [number, number];
  var playedMedia: Set<HTMLMediaElement>;
}

// Listens to all that the player's graph sends to the loudspeakers.
function meterOutput() {
  // One meter for each audio context. Nodes connected to the destination also feed that meter,
  // which adds them up, so two songs sounding at once are measured together.
  const meters = new Map<BaseAudioContext, AnalyserNode>();
  const { connect } = AudioNode.prototype;
  AudioNode.prototype.connect = function (this: AudioNode, to: any, ...rest: any[]) {
    if (to instanceof AudioDestinationNode) {
      const { context } = this;
      if (!meters.has(context)) meters.set(context, new AnalyserNode(context, { fftSize: 32768 }));
      connect.call(this, meters.get(context)! as any);
    }
    return connect.call(this, to, ...rest);
  } as typeof connect;
  globalThis.outputLevels = () => {
    const wave = new Float32Array(32768);
    meters.get(audioCtx!)!.getFloatTimeDomainData(wave);
    const levels = [];
    // At 48,000 samples a second a part is 7,200 long, so four whole parts fit into the 32,768 and
    // the rest is left out. Each level is the root of the mean square.
    const size = Math.round(audioCtx!.sampleRate * 0.15);
    for (let from = 0; from + size <= wave.length; from += size) {
      const part = wave.subarray(from, from + size);
      levels.push(Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / size));
    }
    return [Math.min(...levels), Math.max(...levels)];
  };
  globalThis.playedMedia = new Set();
  // As in Safari, an element plays by itself only once it was loaded in a press.
  const mayPlay = new Set<HTMLMediaElement>();
  const { load, play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.load = function () {
    // Events that scripts dispatch aren't trusted and give no permission, so a key press faked by
    // the page doesn't count.
    if (window.event?.isTrusted && window.event.type === 'keydown') mayPlay.add(this);
    load.call(this);
  };
  HTMLMediaElement.prototype.play = function () {
    globalThis.playedMedia.add(this);
    return mayPlay.has(this) ? play.call(this) : Promise.reject(new DOMException('No press', 'NotAllowedError'));
  };
}

// A tone at full volume measures 0.33.
const quietest = 0.25;
/**
 * Two tones of different pitch at full level would add up to about 0.47, the root of twice 0.33
 * squared, which is above this limit; a gap falls below the other one.
 */
const loudest = 0.4;

test('each song passes into the next, and nobody hears a gap or both at once', async ({ page }) => {
  // A machine that starves the sound gives a transition up, and its song starts the ordinary way: then once more.
  await expect(async () => {
    const asked = await openMix(page);
    // The order ends with 0, so the queue also has to pass from its last song to its first: for
    // next 0, from is (0 + 2) % 3 = 2.
    for (const next of [1, 2, 0]) {
      const from = (next + 2) % 3;
      await jumpToTransition(page);
      const mix = await page.evaluate(
        async ([from, quietest]) => {
          const incoming = tamskethAutoMixPreparedAudio!;
          let [least, most] = [1, 0];
          let isHeard = false; // until then the levels hold the jump
          // Sampled about every 0.1 s, while a measurement reaches back 0.7 s, so the measurements
          // overlap and a short gap can't slip between them.
          while (currentIdx === from || tamskethAutoMixExecuting) {
            const [low, high] = outputLevels();
            isHeard ||= low > quietest;
            least = Math.min(least, isHeard ? low : 1);
            most = Math.max(most, isHeard ? high : 0);
            await new Promise(done => setTimeout(done, 100));
          }
          audio!.playbackRate = 0.1;
          scheduleTamskethAutoMixPrepare(trackSwitchToken, currentIdx, 0);
          return { least, most, adopted: audio === incoming, index: currentIdx, from: audio!.currentTime };
        },
        [from, quietest] as const,
      );
      expect(mix).toMatchObject({ adopted: true, index: next });
      expect(mix.least).toBeGreaterThan(quietest);
      expect(mix.most).toBeGreaterThan(quietest);
      expect(mix.most).toBeLessThan(loudest);
      // Entered at 3 s and heard through a 4 s fade, the song is near 7 s now; a position below 6
      // would mean that it was started over.
      expect(mix.from).toBeGreaterThan(6);
      await expect(page.locator('#tamsketh-feedback')).toHaveClass('show');
      await expect(page.locator('#tamsketh-feedback-meta')).toHaveText(`Song ${from + 1} → Song ${next + 1}`);
    }
    expect(asked.slice(0, 3)).toEqual(['1', '2', '3']);
  }).toPass();
});

test('real songs pass into each other, wherever the next one is entered', async ({ page, baseURL }) => {
  test.slow();
  // In seconds, else where the backend plans it. A whole stream has no byte ranges.
  const entries: { at?: number; whole?: boolean }[] = [
    {},
    { at: 0 },
    { at: 0.05 },
    { at: 0.3 },
    { at: 3 },
    { at: 3, whole: true },
  ];
  let entry = entries[0];
  await page.route('**/api/tamsketh/transition', async route => {
    const plan = await (await route.fetch()).json();
    // The default applies only where at is missing, so an entry at 0 stays 0. The plan names the
    // entry in three places, and all of them have to agree.
    const { at = plan.chosen.entry.time } = entry;
    plan.chosen.entry.time = plan.chosen.recipeCandidate.bFadeStart = plan.chosen.timeline[0].at = at;
    return route.fulfill({ json: plan });
  });
  // Passes the backend's sound on with status 200 and only its type and length, without a header
  // that offers ranges, so the browser can't seek in it.
  const whole = createServer((request: any, response: any) => {
    get(baseURL + request.url, (stream: any) => {
      const { 'content-type': type, 'content-length': length } = stream.headers;
      stream.pipe(response.writeHead(200, { 'content-type': type, 'content-length': length }));
    });
  }).listen(0);
  await page.route('**/api/audio?*', route => {
    const url = new URL(route.request().url());
    // What already plays goes on from further in.
    if (entry.whole && route.request().headers().range === 'bytes=0-') url.port = whole.address().port;
    return route.continue({ url: url.href });
  });
  await openPlayer(page);
  await page.evaluate(async count => {
    playQueue = (await apiJson('/api/search?keywords=信号')).songs.slice(0, count);
    await playQueueAt(0, { manual: true });
  }, entries.length + 1);
  await page.locator('#tamsketh-automix-btn').click();

  for (entry of entries) {
    // The beats of two songs take their time on a busy machine.
    const isReady = () => tamskethAutoMix!.snapshot().pending?.preparedAudio?.readyState === 4;
    await page.waitForFunction(isReady, undefined, { timeout: 90_000 });
    const mix = await page.evaluate(async () => {
      const from = currentIdx;
      const pending = tamskethAutoMix!.snapshot().pending!;
      const outgoing = audio!;
      const incoming = pending.preparedAudio!;
      outgoing.currentTime = pending.triggerAt - 1;
      let [least, apart] = [1, Infinity];
      while (currentIdx === from) {
        const levels = [currentAudioOutputGain(), incoming.__vorlanePreparedAudioGraph?.gainNode.gain.value ?? 0];
        // The fade keeps the power even: with both gains at 0.71 the root of the summed squares is
        // 1, so a value below 0.8 would be a hole in the sound.
        least = Math.min(least, Math.hypot(...levels));
        // How far the playing song is past its fade start, less how far the next one is past its
        // own; 0 means in step. The offset counts only once the next song's gain is above 0.2.
        const behind = outgoing.currentTime - pending.fadeStartA - (incoming.currentTime - pending.bFadeStart);
        if (levels[1] > 0.2) apart = Math.min(apart, Math.abs(behind));
        await new Promise(done => setTimeout(done, 50));
      }
      await until(() => outgoing.paused);
      return {
        plays: audio === incoming && !incoming.paused && playing,
        song: playQueue[currentIdx].name!,
        at: pending.bFadeStart,
        whole: incoming.seekable.length > 0 && !incoming.seekable.end(0),
        least,
        apart,
      };
    });
    // The case's own fields come last, so the stream without ranges expects whole to be true, and
    // the empty case leaves the entry time unchecked.
    expect(mix).toMatchObject({ plays: true, whole: false, ...entry });
    expect(mix.least).toBeGreaterThan(0.8);
    expect(mix.apart).toBeLessThan(2); // a busy machine starts it late
    await expect(page.locator('#control-title-text')).toHaveText(mix.song);
  }
});

test('the next song is in step before it can be heard, however long it takes to get to its place', async ({ page }) => {
  await openPlayer(page, { held: true });
  // A start at 1 is a second behind, (11 - 12) - (1 - 3) = 1, and a start at 3 is a second ahead,
  // (11 - 12) - (3 - 3) = -1, so both catching up and holding back are tried, each with four
  // lengths of seek.
  const starts = [1, 3].flatMap(place => [0, 300, 700, 1200].map(seekMs => ({ place, seekMs })));
  for (const start of starts) {
    await page.evaluate(({ place, seekMs }) => {
      // Plays by the page's clock; a seek keeps it where it will be for a while.
      class Deck extends EventTarget {
        readyState = 4;
        duration = 60;
        paused = false;
        volume = 1;
        rate = 1;
        from = performance.now();
        constructor(public place: number) {
          super();
        }
        get seeking() {
          return performance.now() < this.from;
        }
        /**
         * from is the moment the position begins to move. With seekMs 300, a seek to 3 reads 3 for
         * 300 ms and 4 after 1300 ms at rate 1.
         */
        get currentTime() {
          return this.place + (Math.max(0, performance.now() - this.from) / 1000) * this.rate;
        }
        set currentTime(place: number) {
          this.place = place;
          this.from = performance.now() + seekMs;
        }
        get playbackRate() {
          return this.rate;
        }
        set playbackRate(rate: number) {
          // The position reached at the old rate is fixed first; with the new rate set earlier,
          // the time already played would be counted at it too. The larger of the two times keeps
          // a seek that is still under way.
          this.place = this.currentTime;
          this.from = Math.max(this.from, performance.now());
          this.rate = rate;
        }
      }
      const [outgoing, incoming] = [new Deck(11), new Deck(place)] as unknown as HTMLAudioElement[];
      audio = outgoing;
      tamskethAutoMixEnabled = true;
      const pending = {
        token: trackSwitchToken,
        currentIndex: currentIdx,
        fadeStartA: 12,
        bFadeStart: 3,
        timelineExecution: { bStart: 3, fadeStartDelayMs: 1000, fadeDurationMs: 4000 },
      } as PendingTransition;
      runTamskethTimeline(pending, incoming, {
        generation: ++tamskethTransitionGeneration,
        outgoingMedia: outgoing,
        outgoingToken: trackSwitchToken,
        outgoingIndex: currentIdx,
      });
      Object.assign(window, { behind: () => outgoing.currentTime - 12 - (incoming.currentTime - 3) });
    }, start);
    await page.clock.runFor(3000);
    expect(Math.abs(await page.evaluate<number>('behind()')), JSON.stringify(start)).toBeLessThan(0.04);
  }
});

// What a listener may do in the middle of it, and which song must play afterwards.
const interruptions: Record<string, { act: () => unknown; index: number }> = {
  'a pause': {
    act: async () => {
      await togglePlay();
      await togglePlay();
    },
    index: 0,
  },
  'a seek': { act: () => $progressBar.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft' })), index: 0 },
  'the next song': { act: () => nextTrack(true), index: 1 },
  'another quality': { act: () => playQueueAt(0, { qualitySwitch: true, resumeAt: 4 }), index: 0 },
  'automix switched off': { act: () => toggleTamskethAutoMix(), index: 0 },
  'the next song taken out of the queue': { act: () => playQueue.splice(1, 1), index: 0 },
  'the next stream dying': { act: () => (tamskethAutoMixPreparedAudio!.src = 'data:audio/wav,'), index: 0 },
  'the playing stream dying': { act: () => Object.defineProperty(audio, 'error', { value: { code: 2 } }), index: 1 },
};
// Each act goes into the page as its source text, so it can use only globals of the page. It runs
// once, as soon as the next song's gain passes 0.6, and the comma with true ends the wait without
// waiting for the act's promise.
for (const [name, { act, index }] of Object.entries(interruptions)) {
  test(`${name} in the middle of the fade leaves one song at its full level`, async ({ page }) => {
    await openMix(page);
    await jumpToTransition(page);
    // At once: the fade doesn't wait for the test.
    await page.waitForFunction(`
      tamskethAutoMixPreparedAudio?.__vorlanePreparedAudioGraph?.gainNode.gain.value > 0.6 && ((${act})(), true)
    `);
    // Counts the elements that were ever played and aren't paused, so a forgotten one shows up as
    // a second song. The result is polled, as the meter still holds the fade for 0.7 s.
    const after = () =>
      page.evaluate(
        ([quietest, loudest]) => {
          const [low, high] = outputLevels();
          return {
            index: currentIdx,
            title: document.getElementById('control-title-text')!.textContent,
            sounding: [...playedMedia].filter(media => !media.paused).length,
            isCurrent: !audio!.paused,
            executing: tamskethAutoMixExecuting,
            isOneSong: low > quietest && high < loudest,
          };
        },
        [quietest, loudest],
      );
    const left = { index, title: `Song ${index + 1}`, sounding: 1, isCurrent: true, executing: false, isOneSong: true };
    await expect.poll(after).toEqual(left);
  });
}

test('a pause as the fading song ends holds the next one, which goes on from there', async ({ page }) => {
  // An exit at 16 with a fade of 4 s ends at 20, just where the song does, so the end of the fade
  // and the end of the song fall together.
  await openMix(page, plan({ exit: { time: 16 } }));
  await jumpToTransition(page);
  const after = await page.evaluate(async () => {
    const outgoing = audio!;
    const incoming = tamskethAutoMixPreparedAudio!;
    await until(() => tamskethMediaFadeDone);
    const press = new Promise<void>(done => outgoing.addEventListener('ended', () => togglePlay().then(done)));
    Object.defineProperty(outgoing, 'duration', { get: () => (outgoing.ended ? 20 : 21) }); // the press comes first
    await press;
    await until(() => !tamskethAutoMixExecuting);
    const paused = [currentIdx, playing, incoming.paused, outgoing.paused];
    await togglePlay();
    return [paused, [currentIdx, playing, audio === incoming, incoming.currentTime > 6]];
  });
  expect(after).toEqual([
    [1, false, true, true],
    [1, true, true, true],
  ]);
});

// What goes wrong with a transition: the second song comes all the same.
const failures: Record<string, unknown> = {
  'a refused plan': plan({ mixConfidence: 0.5 }),
  'a plan without an exit': plan({ exit: {} }),
  'a fade after the end of the song': plan({ exit: { time: 20.5 } }),
  'a next song that ends within the fade': plan({ recipeCandidate: { bFadeStart: 18 } }),
};
// A confidence of 0.5 is too low, an exit at 20.5 lies past the end of a 20 s song, and a fade
// from 18 would run to 22.
for (const [name, answer] of Object.entries(failures)) {
  test(`after ${name}, the song plays to its end and the next one follows`, async ({ page }) => {
    const planned = page.waitForResponse('**/api/tamsketh/transition');
    await openMix(page, answer);
    await planned;
    await repliesHeard(page);
    await page.evaluate(() => void Object.assign(audio!, { playbackRate: 1, currentTime: 11.5 }));
    // Past 17 a fade from 12 to 16 would be over, so the first song still being there at full
    // level proves that none took place.
    const before = await page.waitForFunction(
      () => audio!.currentTime > 17 && !audio!.ended && { index: currentIdx, level: outputLevels()[0] },
    );
    const { index, level } = (await before.jsonValue()) as { index: number; level: number };
    expect(index).toBe(0);
    expect(level).toBeGreaterThan(quietest);
    await page.waitForFunction(() => currentIdx === 1 && audio!.currentTime > 0.1 && audio!.currentTime < 10);
    await expect.poll(() => page.evaluate(() => outputLevels()[0])).toBeGreaterThan(quietest);
  });
}

test('a next song whose stream hangs leaves the playing one as it was', async ({ page }) => {
  await openMix(page);
  // A route added later takes precedence over the earlier ones, and as this handler never answers,
  // the request stays open.
  await page.route('**/api/audio?url=*sound.test%2F2', () => {});
  await page.waitForFunction(() => tamskethAutoMix?.snapshot().pending);
  await page.evaluate(() => {
    // Loaded again, it hangs.
    tamskethAutoMixPreparedAudio!.load();
    Object.assign(audio!, { playbackRate: 1, currentTime: 10.5 });
  });
  await page.waitForFunction(() => tamskethAutoMixExecuting);
  await page.waitForFunction(() => !tamskethAutoMixExecuting);
  await expect.poll(() => page.evaluate(() => outputLevels()[0])).toBeGreaterThan(quietest);
  const after = await page.evaluate(() => [currentIdx, audio!.paused, tamskethAutoMixPreparedAudio]);
  expect(after).toEqual([0, false, null]);
  await expect(page.locator('#tamsketh-automix-btn')).toHaveAttribute('title', /本组歌曲暂不适合混音$/);
});

test('a plan is judged by its recipe, tier, risks and confidence, and gives the moment to start', async ({ page }) => {
  await openPlayer(page);
  const prepare = (chosen: object) =>
    page.evaluate(async chosen => {
      const engine = TamskethAutoMix.createTamskethAutoMix({
        getKey: song => String(song.id),
        planTransition: async () => ({ ok: true, chosen }),
        prepareAudioUrl: async () => '/next',
      });
      engine.setEnabled(true);
      const songs = { currentSong: { id: 1 }, nextSong: { id: 2 } };
      const { status, pending } = await engine.prepare({
        ...songs,
        token: 1,
        currentIndex: 0,
        nextIndex: 1,
        leadSec: 4,
        introBedLeadSec: 12,
      });
      return pending ? [pending.executionMode, pending.triggerAt, pending.entryTime] : status;
    }, chosen);
  const exit = { time: 100 };
  const hard = { tier: 'weak', risks: ['closed outgoing phrase'] };
  const bed = { tier: 'magic', risks: [] };
  // The start is the exit less the lead: 100 - 4 = 96, for intro-bed 100 - 12 = 88, and 94 where
  // the timeline begins at -6. A simple crossfade passes at 0.8 even with a weak tier, but not at
  // 0.79. A confidence of null is refused, while a missing one is taken from the recipe. An entry
  // of -3 is raised to 0.
  const cases: [object, unknown][] = [
    [{ exit, transitionRecipe: 'simple-crossfade', mixConfidence: 0.8, evaluation: hard }, ['simple-crossfade', 96, 0]],
    [{ exit, transitionRecipe: 'simple-crossfade', mixConfidence: 0.79 }, 'fallback'],
    [{ exit, transitionRecipe: 'anchor-aligned-beatmix', mixConfidence: 0.9, evaluation: hard }, 'fallback'],
    [{ exit, mixConfidence: '0.64', evaluation: { tier: 'usable' } }, ['filtered-pickup', 96, 0]],
    [{ exit, mixConfidence: null, recipeCandidate: { confidence: 1 }, evaluation: { tier: 'usable' } }, 'fallback'],
    [{ exit, recipeCandidate: { recipe: 'intro-bed', confidence: 0.7 }, evaluation: bed }, ['intro-bed', 88, 0]],
    [
      {
        exit,
        entry: { time: 9 },
        timeline: [{ t: -6 }, { deck: 'B', op: 'play', at: -3 }],
        mixConfidence: 1,
        evaluation: bed,
      },
      ['filtered-pickup', 94, 0],
    ],
    [{ mixConfidence: 1, evaluation: bed }, 'fallback'],
  ];
  for (const [chosen, result] of cases) expect(await prepare(chosen), JSON.stringify(chosen)).toEqual(result);
});

test('a run that a reset has overtaken stores nothing, not even its failure', async ({ page }) => {
  await openPlayer(page);
  const result = await page.evaluate(async () => {
    let answer = (_: boolean) => {};
    const engine = TamskethAutoMix.createTamskethAutoMix({
      getKey: song => String(song.id),
      ensureBeatMap: () =>
        new Promise((resolve, reject) => (answer = ok => (ok ? resolve(true) : reject(new Error())))),
    });
    engine.setEnabled(true);
    const context = { currentSong: { id: 1 }, nextSong: { id: 2 }, token: 1, currentIndex: 0, nextIndex: 1 };
    // This run hangs on its beat map until answer is called, so the second finds the engine busy.
    // The failure arrives only after the reset, and the last status must still be the reset's
    // reason.
    const first = engine.prepare(context);
    const second = await engine.prepare(context);
    engine.reset('track-switch');
    answer(false);
    return [second.status, (await first).status, engine.snapshot().lastStatus, engine.snapshot().preparing];
  });
  expect(result).toEqual(['busy', 'stale', 'track-switch', false]);
});

test('a timeline comes down to a start, a delay and a length', async ({ page }) => {
  await openPlayer(page);
  // Object.values drops the names, so the results below depend on the order start, delay, length.
  const build = (options: object) =>
    page.evaluate(options => Object.values(TamskethTimelineExecutor.buildTamskethTimelineExecution(options)), options);
  const fade = (t: number, duration: number) => ({ t, deck: 'AB', op: 'crossfade', duration });
  const play = { t: -4, deck: 'B', op: 'play', at: 30 };
  // The delay is the time between the two steps: from -4 to -2 is 2000 ms.
  expect(await build({ timeline: [play, fade(-2, 3000)] })).toEqual([30, 2000, 3000]);
  expect(await build({ timeline: [fade(0, 100)], entryTime: 5 })).toEqual([5, 2800, 320]);
  // The earliest fade counts, not the first in the list, and the null is passed over.
  expect(await build({ timeline: [fade(1, 900), fade(-1, 800), null] })).toEqual([0, 0, 800]);
  // Without a timeline the start lies ahead of the entry, by 2.4 s here and by 2.2 s for
  // intro-bed, but never before 0.
  expect(await build({ entryTime: 10 })).toEqual([7.6, 0, 0]);
  expect(await build({ entryTime: 3, executionMode: 'intro-bed' })).toEqual([0.8, 0, 0]);
  expect(await build({ entryTime: -5 })).toEqual([0, 0, 0]);
});

test('the words go out with times that any reader of lyrics understands', async ({ page }) => {
  await openPlayer(page);
  // Either t or time is read, and lines stay in the order given. Blank text, a time that is no
  // number and fallback lines are left out. Minutes are split off before the seconds are rounded,
  // so 59.9999 gives 00:60.000.
  const text = await page.evaluate(() =>
    tamskethLinesToLrc([
      { t: 0.25, text: 'one\r\ntwo' },
      { time: 65.5, text: ' three ' },
      { t: 59.9999, text: 'four' },
      { t: 6000, text: 'five' },
      { t: 1, text: ' ' },
      { t: NaN, text: 'never' },
      { t: 2, text: 'Title', fallback: true },
    ]),
  );
  expect(text).toBe('[00:00.250]one two\n[01:05.500]three\n[00:60.000]four\n[100:00.000]five');
});

test('a transition is rated once, and again only when the rating was lost', async ({ page }) => {
  const sent: unknown[] = [];
  // shift hands out the failure first, so the card has to stay up for a second click.
  const replies = [{ ok: false, error: 'BAD_RATING' }, { ok: true }];
  await page.route('**/api/tamsketh/feedback', route => {
    sent.push(route.request().postDataJSON());
    return route.fulfill({ contentType: 'application/json', body: JSON.stringify(replies.shift()) });
  });
  await openPlayer(page);
  await page.evaluate(() => {
    playQueue = [{ id: 1 }, { id: 2, name: 'Second', artist: 'Bo' }];
    // The titles come from playQueue through the two indexes. Song 0 has no name: the card shows a
    // general one, but the report sends an empty string.
    const pending = { plan: {}, executionMode: 'intro-bed', fromKey: 'a', toKey: 'b', currentIndex: 0, nextIndex: 1 };
    showTamskethFeedback(tamskethFeedbackContext({ ...pending, exitTime: NaN, entryTime: 3 } as PendingTransition));
  });
  const card = page.locator('#tamsketh-feedback');
  await expect(card).toContainText('当前歌曲 → Second');
  await card.getByText('生硬').click();
  await expect(page.locator('#toast')).toHaveText('Tamsketh 评分保存失败');
  await card.getByText('生硬').click();
  await expect(page.locator('#toast')).toHaveText('Tamsketh 评分已保存');
  await expect(card).not.toHaveClass('show');
  // With the rating kept, this call must send nothing: the count stays at the two clicks.
  await page.evaluate(() => submitTamskethFeedback(1));
  expect(sent).toHaveLength(2);
  expect(sent[1]).toEqual({
    rating: 2,
    pair: { fromKey: 'a', toKey: 'b', fromTitle: '', fromArtist: '', toTitle: 'Second', toArtist: 'Bo' },
    transition: {
      recipe: '',
      transitionRecipe: 'intro-bed',
      executionMode: 'intro-bed',
      tier: '',
      risks: [],
      exitTime: null,
      entryTime: 3,
    },
  });
});
