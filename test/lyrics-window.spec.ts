/*
 * Tests of the desktop lyrics window, from the state it is told to what it shows, and of the
 * player that feeds it. The window takes partial payloads through a direct call, through
 * postMessage or from a host object, and the tests read the result from CSS variables, classes and
 * element boxes. The beat test needs no page: it calls the module's functions in the test process,
 * where desktopBeat and state carry over from one step to the next, so their order matters. The
 * last two tests start the player, which holds the lyrics window in an iframe.
 */
import { expect, test, type Page } from '@playwright/test';
import {
  applyDesktopBeatMapPayload,
  desktopBeat,
  scheduleDesktopBeatCamera,
  sortDesktopBeatEvents,
  tickDesktopBeatMap,
  triggerDesktopBeatPulse,
} from '../client/desktop-lyrics/beats';
import { state, type LyricsPayload } from '../client/desktop-lyrics/state';
import { openPlayer } from './player';
import { wideFont } from './wide-font';

// The page's clock then only moves when told to.
async function openWindow(page: Page) {
  await page.clock.install({ time: 0 });
  await page.setViewportSize({ width: 1280, height: 300 });
  await page.goto('/app/desktop-lyrics/index.html');
  await page.clock.pauseAt(3_600_000);
}

const tell = (page: Page, payload: LyricsPayload) =>
  page.evaluate(payload => (window as any).__vorlaneDesktopLyricsApplyState(payload), payload);

const styles = (page: Page, ...names: string[]) =>
  page.evaluate(names => names.map(name => document.documentElement.style.getPropertyValue(`--lyric-${name}`)), names);

test('the lyrics window shows what it is told, as far as that makes sense', async ({ page }) => {
  await openWindow(page);
  const body = page.locator('body');
  const line = page.locator('#line');
  await expect(body).toHaveCSS('opacity', '0');

  await tell(page, { enabled: true });
  await expect(line).toHaveText('Vorlane');
  // The lookaheads make the order of the classes irrelevant. The word boundary before "locked"
  // matters, since "unlocked" would match without it.
  await expect(body).toHaveClass(/^(?=.*show)(?=.*paused)(?=.*\blocked)(?!.*highlight)/);
  expect(await styles(page, 'size', 'weight', 'primary', 'feather')).toEqual([
    '58px',
    '900',
    'rgb(246,253,255)',
    '5.50%',
  ]);

  await tell(page, {
    text: ' 晚风 \n 吹  过 ',
    size: 2,
    fontWeight: 730,
    opacity: null,
    clickThrough: null,
    feather: 9,
  });
  await expect(line).toHaveText('晚风 吹 过');
  await expect(line).toHaveAttribute('data-text', '晚风 吹 过');
  await expect(body).toHaveClass(/\blocked/);
  // Values out of range end at a limit and not in an error: size 2 gives 90px and feather 9 gives
  // 7.5%. A null opacity gives 0.28, and the weight 730 becomes 750.
  expect(await body.evaluate(body => body.style.opacity)).toBe('0.28');
  expect(await styles(page, 'size', 'weight', 'feather')).toEqual(['90px', '750', '7.50%']);

  // 'yes' isn't taken for true, and an empty colour leaves the glow at its default. The hex pairs
  // 10, 20 and 30 are 16, 32 and 48, which shadow-soft takes over from primary.
  await tell(page, { clickThrough: false, highlightFollow: 'yes', colors: { primary: '#102030', glow: '' } });
  await expect(body).toHaveClass(/unlocked/);
  await expect(body).not.toHaveClass(/highlight/);
  await expect(page.locator('#lockText')).toHaveText('中键锁定');
  expect(await styles(page, 'primary', 'highlight', 'glow', 'shadow-soft')).toEqual([
    'rgb(16,32,48)',
    'rgb(255,240,184)',
    'rgb(168,246,255)',
    'rgba(16,32,48,0.36)',
  ]);

  // A font's file is loaded once, until a payload comes without any font.
  const customFont = { id: 'f1', family: 'Wide', dataUrl: `data:font/woff;base64,${wideFont}` };
  const fonts = () => page.evaluate(() => document.fonts.size);
  const width = () => page.locator('#lyricScroller').evaluate(({ clientWidth }) => clientWidth);
  await tell(page, { text: 'AA', size: 1, fontFamily: 'Wide,Arial', customFont });
  await expect.poll(width).toBe(348);
  await tell(page, { customFont });
  await tell(page, { customFont: { id: 'f1', family: 'Wide' } });
  // The same font came again with its data and then without it, and neither adds a second face.
  expect(await fonts()).toBe(1);
  await tell(page, {});
  await tell(page, { customFont });
  // The payload without a font made the window forget f1, so the same data counts as new. The
  // earlier face is still in document.fonts, which makes 2.
  await expect.poll(fonts).toBe(2);

  await page.evaluate(() => {
    postMessage({ type: 'something else', payload: { text: '不是给我的' } });
    postMessage({ type: 'vorlane-desktop-lyrics-state', payload: { text: '留言', enabled: false } });
  });
  await expect(line).toHaveText('留言');
  await expect(body).not.toHaveClass(/show/);
});

test('a line fits its window, or scrolls from its first word to its last', async ({ page }) => {
  await openWindow(page);
  // A DOMRect can't cross from the page to the test as it is, since its values aren't own
  // properties. toJSON turns it into a plain object.
  const box = (selector: string) =>
    page.locator(selector).evaluate(element => element.getBoundingClientRect().toJSON());
  await tell(page, { enabled: true, text: '晚风' });
  for (const [width, height, edge, viewport] of [
    [400, 200, 54, 312],
    [1280, 300, 108, 1114],
  ]) {
    await page.setViewportSize({ width, height });
    await expect.poll(() => styles(page, 'edge-width', 'mask-edge-width')).toEqual([`${edge}px`, `${edge}px`]);
    // offsetWidth leaves out transforms, so the movement of the stage doesn't disturb the exact
    // number.
    expect(await page.locator('#lyricViewport').evaluate(element => (element as HTMLElement).offsetWidth)).toBe(
      viewport,
    );
  }

  // Two lengths: one that only scrolls, and one that is also small and squeezed.
  for (const [length, squeezed] of [
    [22, false],
    [80, true],
  ] as const) {
    const text = '海'.repeat(length);
    const song = { text, playing: true, highlightFollow: true, progressSpan: 6 };
    await tell(page, { ...song, progress: 0 });
    await page.clock.runFor(100);
    const seen = await box('#lyricViewport');
    const start = await box('#lyricScroller');
    const offsets = [];
    // Seven readings a second apart, the first after 0.1 s, span the 6 seconds of the line. The
    // end box is measured one second after the last reading.
    for (let i = 0; i < 7; i++) {
      offsets.push(parseFloat((await styles(page, 'scroll-x'))[0]));
      await page.clock.runFor(1000);
    }
    const end = await box('#lyricScroller');
    const fade = parseFloat((await styles(page, 'mask-edge-width'))[0]);
    expect(parseFloat((await styles(page, 'fit-x'))[0]) < 1).toBe(squeezed);
    // The stage floats a little between two looks.
    expect(start.left).toBeGreaterThan(seen.left + fade - 20);
    expect(start.right).toBeGreaterThan(seen.right);
    expect(end.left).toBeLessThan(seen.left);
    expect(end.right).toBeLessThan(seen.right - fade + 20);
    expect(offsets[0]).toBe(0);
    // Sorted downwards, the list has to equal itself: the text moves left or stands still, but
    // doesn't go back.
    expect(offsets).toEqual([...offsets].sort((a, b) => b - a));

    // The same words again start anew; a late correction within the line only makes the fill creep back.
    await tell(page, { ...song, progress: 0.02 });
    expect((await styles(page, 'scroll-x'))[0]).toBe('0.00px');
    await page.clock.runFor(3000);
    const before = parseFloat((await styles(page, 'progress'))[0]);
    expect(before).toBeGreaterThan(40);
    // After 3 of 6 seconds, an even fill that began at 0.02 stands near 52. Jumping to 0.2 would
    // take over 30 off at once, while one frame of 17 ms may take less than 0.7.
    await tell(page, { ...song, progress: 0.2 });
    await page.clock.runFor(17);
    const after = parseFloat((await styles(page, 'progress'))[0]);
    expect(before - after).toBeLessThan(0.7);
    expect(after).toBeLessThanOrEqual(before);
  }
});

test('beats lift the line when they sound, strong ones more than weak ones', () => {
  const camera = (beat: object) => {
    // Each case starts with no events and a last trigger at -10, which is 11 seconds before the
    // beat at 1, so that no case holds back the next.
    Object.assign(desktopBeat, { events: [], lastTriggerAt: -10 });
    scheduleDesktopBeatCamera({ ...sortDesktopBeatEvents([1])[0], ...beat });
    const [event] = desktopBeat.events;
    return event && [event.amp, event.attack * 1000, event.hold * 1000, event.release * 1000];
  };
  for (const [beat, expected] of [
    [{}, [0.383, 31.2, 30.5, 208.2]],
    [{ combo: 'downbeat' }, [0.429, 31.2, 30.5, 208.2]],
    [{ dj: true }, [0.421, 22.5, 25, 216.5]],
    [{ primary: false, impact: 0.6 }, undefined],
    [{ time: 0.37 }, [0.429, 31.2, 30.5, 208.2]],
  ] as const) {
    const made = camera(beat);
    expect(made?.map((value, i) => +value.toFixed(i ? 1 : 3))).toEqual(expected);
  }
  Object.assign(desktopBeat, { pulseDrive: 0, glowDrive: 0, bassDrive: 0 });
  triggerDesktopBeatPulse(sortDesktopBeatEvents([1])[0]);
  expect(desktopBeat.pulseDrive).toBeCloseTo(0.426, 3);
  expect(desktopBeat.glowDrive).toBeCloseTo(0.516, 3);
  expect(desktopBeat.bassDrive).toBeCloseTo(0.384, 3);

  // A map whose third beat comes too soon, and that covers the beginning only.
  Object.assign(state, { playing: true, cinema: true, playbackTime: 0 });
  const row = (time: number, strength: number) => [time, strength, 0.9, 0.8, 0.6, 0.2, 0.2, 0, 7, 0.6, 0.1, 0];
  // The rows are out of order, and some are no use as beats: [NaN], null and the negative time are
  // dropped, which leaves 4 of 7. The beat at 1.3 stays in the map, though it doesn't sound.
  const rows = [row(3, 0.8), row(1, 0.8), row(1.3, 0.5), row(2, 0.8), [NaN], null, row(-1, 1)];
  applyDesktopBeatMapPayload({ beatMapKey: 'mr|1', beatMap: { v: 1, cameraBeats: rows, partialUntilSec: 4 } });
  const sounded = new Set<number>();
  for (let t = 0; t < 6; t += 0.02) {
    tickDesktopBeatMap(t, 0.02);
    sounded.add(desktopBeat.lastTriggerAt);
  }
  // The set begins with the trigger time from before the first beat, which slice removes.
  expect([...sounded].slice(1)).toEqual([1, 2, 3]);
  expect(tickDesktopBeatMap(6, 0.02).beat).toBeLessThan(0.01);

  // Back to the start: the beats sound again. Paused: they fade.
  tickDesktopBeatMap(0.9, 0.02);
  expect(tickDesktopBeatMap(1, 0.02).beat).toBeGreaterThan(0.5);
  // A payload that names the key without a map keeps the map that is there. An explicit null takes
  // it away, as the last step shows.
  applyDesktopBeatMapPayload({ beatMapKey: 'mr|1' });
  expect(desktopBeat.camera).toHaveLength(4);
  state.playing = false;
  for (let i = 0; i < 60; i++) tickDesktopBeatMap(1, 0.02);
  expect(tickDesktopBeatMap(1, 0.02)).toMatchObject({ active: true, beat: expect.closeTo(0, 1) });
  applyDesktopBeatMapPayload({ beatMapKey: 'none', beatMap: null });
  expect(tickDesktopBeatMap(1, 0.02)).toEqual({ active: false, beat: 0, glow: 0, bass: 0 });
});

test('the pointer drags and closes the unlocked window, and only reads a hint on the locked one', async ({ page }) => {
  await page.addInitScript(() => {
    const calls: unknown[] = [];
    // Each call is noted before it fails, so the test sees it, while the page has to cope with a
    // rejected promise from the host.
    const note =
      (name: string) =>
      async (...args: unknown[]) => {
        calls.push([name, ...args]);
        throw new Error('the host is busy');
      };
    const desktopOverlay = {
      onLyricsState: (listener: (payload: object) => void) => listener({ enabled: true, text: '把月光还给海' }),
      setLyricsPointerCapture: note('capture'),
      moveLyricsBy: note('move'),
      closeLyrics: note('close'),
    };
    Object.assign(window, { calls, desktopOverlay });
  });
  await openWindow(page);
  const calls = () => page.evaluate(() => (window as any).calls.splice(0));
  const stage = page.locator('#stage');

  await page.mouse.move(640, 150);
  await page.clock.runFor(1600);
  await expect(stage).toHaveClass(/hint-visible/);
  await expect(page.locator('#lockText')).toHaveText('中键解锁');
  await expect(page.locator('#closeLyricsBtn')).toBeHidden();
  await page.mouse.down();
  await expect(stage).not.toHaveClass(/hint-visible/);
  await page.mouse.move(700, 150);
  await page.mouse.up();
  expect(await calls()).toEqual([]);

  await tell(page, { clickThrough: false });
  await page.mouse.move(640, 150);
  await page.mouse.move(641, 150);
  await page.mouse.down();
  await page.mouse.move(661, 145);
  await page.mouse.move(661, 145);
  await page.evaluate(() => dispatchEvent(new PointerEvent('pointerup', { pointerId: 77 })));
  await page.mouse.move(660, 145);
  await page.mouse.up();
  // The press was at 641,150, so 661,145 is a move of 20 and -5, and the repeat at the same spot
  // sends nothing. The pointerup of pointer 77 doesn't end the drag, which is why -1 is still
  // sent.
  expect(await calls()).toEqual([
    ['capture', true],
    ['move', 20, -5],
    ['move', -1, 0],
    ['capture', false],
  ]);

  await page.mouse.move(650, 150);
  await page.clock.runFor(1600);
  await page.locator('#closeLyricsBtn').dispatchEvent('click');
  expect(await calls()).toEqual([['capture', true], ['capture', false], ['close']]);
  await expect(page.locator('body')).not.toHaveClass(/show/);
  await page.mouse.move(640, 150);
  expect(await calls()).toEqual([]);
});

test('a reload brings the lyrics window back', async ({ page }) => {
  await openPlayer(page, { query: '?host=desktop', storage: { 'vorlane-diy-player-mode-v1': '1' } });
  await page.evaluate(() => toggleFxPanel(true));
  await page.locator('#fx-console-tab-lyrics').click();
  await page.locator('#fx-console-lyrics-desktop-head').click();
  await page.locator('#t-desktopLyrics').click();
  // A frame locator is looked up anew at each use, so this one also finds the iframe that the
  // reloaded page makes.
  const line = page.frameLocator('iframe[title="桌面歌词"]').locator('#line');
  await expect(line).not.toBeEmpty();
  await page.reload();
  await expect(line).not.toBeEmpty();
});

test('the player feeds the lyrics window, and what is large only when it changes', async ({ page }) => {
  await openPlayer(page, { query: '?host=desktop', still: true });
  await page.evaluate(() => {
    lyricsLines = parseLyricText('[00:08.00]把月光还给海\n[00:12.00]晚风\n[00:14.00]再见');
    audio = Object.assign(new Audio(), { play: async () => {} });
    playing = true;
    // Own properties hide the element's accessors: the test can set the time by hand, and there is
    // a duration without any sound file.
    Object.defineProperties(audio, { currentTime: { value: 9, writable: true }, duration: { value: 16 } });
    fx.desktopLyrics = true;
    applyDesktopLyricsState(true);
  });
  const lyrics = page.frameLocator('iframe[title="桌面歌词"]');
  await expect(lyrics.locator('#line')).toHaveText('把月光还给海');
  await expect(lyrics.locator('body')).toHaveClass(/show.*unlocked/);
  await page.evaluate(() => (audio!.currentTime = 12.5));
  await expect(lyrics.locator('#line')).toHaveText('晚风');
  // The box is in the coordinates of the outer page, although the line is inside an iframe, so the
  // mouse can use it as it is.
  const { x, y, width, height } = (await lyrics.locator('#line').boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2 - 5);
  await page.mouse.click(x + width / 2, y + height / 2, { button: 'middle' });
  await expect(lyrics.locator('body')).toHaveClass(/\blocked/);
  expect(await page.evaluate(() => fx.desktopLyricsClickThrough)).toBe(true);

  const told = await page.evaluate(async () => {
    fx.desktopLyrics = false; // no timer joins in
    const sent: DesktopLyricsPayload[] = [];
    let fails = false;
    window.desktopWindow!.updateDesktopLyrics = async payload => {
      sent.push(payload as DesktopLyricsPayload);
      if (fails) throw new Error('gone');
    };
    // Setting lyricsAt back stands in for waiting. The fake notes the payload before it returns
    // its promise, so sent[0] is there at once, or undefined if nothing was sent.
    const push = (msAgo: number, force = false) => {
      desktopOverlayPushState.lyricsAt = performance.now() - msAgo;
      sent.length = 0;
      pushDesktopLyricsState(force);
      return sent[0];
    };
    const carries = (payload?: DesktopLyricsPayload) =>
      payload && [
        !!payload.customFont?.dataUrl,
        payload.beatMap === undefined ? '-' : payload.beatMap?.cameraBeats.length,
      ];

    playQueue = [{ name: '归途', artist: '晚风电台' }];
    currentIdx = 0;
    // The lines start at 8, 12 and 14 in a song of 16 seconds. At 7.96 the first line is already
    // up, with progress 0 and a span of 12 - 8 = 4. The last one spans 16 - 14 = 2, and at 40 its
    // progress stops at 1.
    const lines = [1, 7.96, 12.5, 15, 40].map(time => {
      audio!.currentTime = time;
      const { text, progress, progressSpan } = push(0, true);
      return [text, +progress.toFixed(1), progressSpan];
    });
    playing = false;
    stageLyrics.currentText = '';
    fx.desktopLyricsFps = 24;
    const idle = push(0, true).text;
    const timing = [push(30), push(500), push(950)].map(Boolean);
    currentBeatMap = { cameraBeats: [1, 2, 3], analyzedAt: 5 };
    // While paused, 500 ms are too short for an ordinary push, but a new map goes out then. The
    // next push leaves it out, shown as '-'. Fonts follow the same pattern.
    const maps = [push(500), push(950)].map(carries);
    customLyricFonts = [{ id: 'f1', name: '手写', family: 'Hand', dataUrl: 'data:,', size: 1, savedAt: 1 }];
    fx.lyricFont = 'custom:f1';
    const fonts = [push(500), push(950)].map(carries);
    fails = true;
    push(950);
    await Promise.resolve();
    fails = false;
    // A failed push makes both large parts due again. The await before lets the rejection be
    // handled, and this push at 500 ms doesn't use them up: the one at 950 carries them.
    push(500);
    const afterFailure = carries(push(950));
    currentBeatMap = null;
    const withoutMap = push(950);
    return { lines, idle, timing, maps, fonts, afterFailure, withoutMap: [withoutMap.beatMapKey, withoutMap.beatMap] };
  });
  expect(told).toEqual({
    lines: [
      ['归途 - 晚风电台', expect.any(Number), 8],
      ['把月光还给海', 0, 4],
      ['晚风', expect.any(Number), 2],
      ['再见', expect.any(Number), 2],
      ['再见', 1, 2],
    ],
    idle: '归途',
    timing: [false, false, true],
    maps: [
      [false, 3],
      [false, '-'],
    ],
    fonts: [
      [true, '-'],
      [false, '-'],
    ],
    afterFailure: [true, 3],
    withoutMap: ['none', null],
  });
});
