/*
 * Checks how the player drives an embedded wallpaper page: what it sends and when, how the page
 * fades and goes, and how the bridge keeps and passes on what it is given. The first two tests
 * work from the player with a stub script in the frame; the last opens the bridge page by itself
 * and calls its functions directly. Steps within a test build on state left on the page's window,
 * so their order matters. The first test moves performance.now and the frame steps by hand, while
 * the last uses Playwright's clock.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

// In the wallpaper's place: it only says that it's there.
const QUIET_WALLPAPER = 'window.wallpaperPropertyListener = { applyUserProperties() {} }; wallpaperReady();';

test('the preset feeds its wallpaper while it shows, fades it out and ends it', async ({ page }) => {
  // The route has to stand before the page opens, or the real script could load first. The
  // trailing star also matches a query string.
  await page.route('**/workshop/wallpaper.js*', route =>
    route.fulfill({ contentType: 'text/javascript', body: QUIET_WALLPAPER }),
  );
  await openPlayer(page);

  // The loop stands still, and the clock moves only when told.
  const given = await page.evaluate(async () => {
    // Kept on window because the later evaluate calls need the same clock and frame window, and a
    // live window can't be returned to the test process.
    const test = Object.assign(window as any, { animate: () => {}, clock: 10_000, sent: [] });
    performance.now = () => test.clock;
    playQueue = [{ name: '夜航', ar: [{ name: '甲' }, { name: '乙' }], cover: 'https://a.b/c.jpg', duration: 215_000 }];
    currentIdx = 0;
    playing = true;
    // Own properties hide the accessors of the audio prototype, so the element looks as if it
    // plays at 12.3 seconds without loading any sound.
    audio = Object.defineProperties(new Audio(), { paused: { value: false }, currentTime: { value: 12.3 } });
    stageLyrics.coverPalette = {} as CoverPalette;
    frequencyData.fill(255);

    VorlaneSonicWorkshop.pushProperties(true); // to nobody
    setPreset('8', { silent: true });
    const frame = document.querySelector<HTMLIFrameElement>('#sonic-workshop-layer iframe')!;
    // Both listeners are added in the same run as setPreset, before either event can be delivered.
    // Adding them after an await could miss one and hang the test.
    await Promise.all([
      new Promise(done => frame.addEventListener('load', done)),
      new Promise(done => addEventListener('message', done, { once: true })),
    ]);
    const wallpaper = (test.wallpaper = frame.contentWindow as any);
    // The frame's own eval reads its global names even where they aren't properties of its window.
    return {
      next: frame.parentElement!.nextElementSibling!.id,
      isInert: frame.inert && frame.parentElement!.inert,
      properties: wallpaper.eval('defaultProperties'),
      media: { ...wallpaper.__mediaState, _callbacks: undefined },
      level: wallpaper.eval('lastAudio[100]'),
    };
  });
  // The player's 215000 ms arrive as 215 seconds, the two artists are joined with a slash, and a
  // full 255 in the spectrum comes out as 0.4 * 0.82 = 0.328.
  expect(given).toMatchObject({
    next: 'canvas-container',
    isInert: true,
    properties: {
      theme: 'vorlane-custom',
      audioIntensity: 1.15,
      vorlaneCustomTheme: {
        uBaseColor1: '#040103',
        uBaseColor2: '#3e1c2a',
        uWarmEdge: '#723c4d',
        uGlowIntensity: 0.758,
      },
    },
    media: {
      title: '夜航',
      artist: '甲 / 乙',
      thumbnail: 'https://a.b/c.jpg?param=512y512',
      primaryColor: '#6bd9ff',
      textColor: '#f8fbff',
      isPlaying: true,
      position: 12.3,
      duration: 215,
    },
    level: expect.closeTo(0.4 * 0.82, 5),
  });

  const sent = await page.evaluate(async () => {
    const test = window as any;
    const { wallpaper } = test;
    let sent: string[] = [];
    // The recorders push to the variable, not to one fixed array, so giving sent a new array
    // starts a fresh record without replacing them again.
    for (const kind of ['Audio', 'Media', 'Properties']) {
      wallpaper[`__vorlaneApply${kind}`] = () => sent.push(kind);
    }
    // Frames advance the fade by 1/60 second each but leave the clock alone; only wait moves that.
    // Sending intervals and fading can thus be tested apart.
    const after = (change: () => void, frames = 1) => {
      sent = [];
      change();
      for (let i = 0; i < frames; i++) VorlaneSonicWorkshop.update(1 / 60, { fx });
      return sent.join();
    };
    const wait = (ms: number) => () => (test.clock += ms);
    // The message comes from the player's own window instead of the frame, so it must not set off
    // a new round of sending.
    const answered = async (type: string) => {
      sent = [];
      const heard = new Promise(done => addEventListener('message', done, { once: true }));
      postMessage({ type }, location.origin);
      await heard;
      return sent.join();
    };
    // Entries run from top to bottom, each from the clock and preset the last one left. Thirty
    // frames of leaving are half a second, too short to remove the frame, so coming back finds the
    // same window and sends everything again.
    const log = {
      atOnce: after(() => {}),
      sound: after(wait(33)),
      media: after(wait(220)),
      colour: after(() => Object.assign(fx, { sonicWorkshopColorMode: 'custom', sonicWorkshopCustomColor: '#ff0000' })),
      all: after(wait(1000)),
      stranger: await answered('vorlane-sonic-workshop-ready'),
      leaving: after(() => setPreset(0, { silent: true }), 30),
      back: after(() => setPreset(8, { silent: true })),
    };
    const isSame = document.querySelector('iframe')!.contentWindow === wallpaper;

    // A page that can't be called is posted to.
    wallpaper.__vorlaneApplyProperties = () => {
      throw new Error('not now');
    };
    // Listens before the push, since the direct call throws and the message that replaces it would
    // otherwise go unheard.
    const posted = new Promise(done => wallpaper.addEventListener('message', (event: any) => done(event.data.type)));
    VorlaneSonicWorkshop.pushProperties(true);
    return { ...log, isSame, posted: await posted };
  });
  expect(sent).toEqual({
    atOnce: '',
    sound: 'Audio',
    media: 'Media,Audio',
    colour: 'Properties',
    all: 'Properties,Media,Audio',
    stranger: '',
    leaving: '',
    back: 'Properties,Media,Audio',
    isSame: true,
    posted: 'vorlane-sonic-workshop-properties',
  });

  const gone = await page.evaluate(() => {
    setPreset(0, { silent: true });
    const isShown = () => [
      !!document.getElementById('sonic-workshop-layer'),
      document.body.className.includes('workshop'),
    ];
    const fading = isShown();
    // Sixty steps of 1/60 make one second, enough to finish the fade that has only begun when
    // isShown is first called.
    for (let i = 0; i < 60; i++) VorlaneSonicWorkshop.update(1 / 60, { fx });
    return { fading, after: isShown() };
  });
  expect(gone).toEqual({ fading: [true, true], after: [false, false] });
});

test('another preset ends the drawing of the wallpaper at once and its page soon, however slowly frames come', async ({
  page,
}) => {
  await page.route('**/workshop/wallpaper.js*', route =>
    route.fulfill({ contentType: 'text/javascript', body: QUIET_WALLPAPER }),
  );
  await openPlayer(page, { still: true });
  const heard = await page.evaluate(async () => {
    const heard: string[] = [];
    setPreset(8, { silent: true });
    const frame = document.querySelector<HTMLIFrameElement>('#sonic-workshop-layer iframe')!;
    // Before load, contentDocument may still be the frame's initial blank document, and listeners
    // put there would be lost.
    await new Promise(done => frame.addEventListener('load', done));
    for (const type of ['freeze', 'resume']) {
      frame.contentDocument!.addEventListener(type, () => heard.push(type));
    }
    // No frame can come between these calls, so the three events must be sent from within
    // setPreset itself.
    for (const preset of [0, 8, 3]) setPreset(preset, { silent: true });
    return heard;
  });
  expect(heard).toEqual(['freeze', 'resume', 'freeze']);
  // This assertion retries, which leaves the page a short while to go.
  await expect(page.locator('#sonic-workshop-layer')).toHaveCount(0);
});

test('the bridge keeps what the player says for whoever asks later, and fades from theme to theme', async ({
  page,
}) => {
  await page.route('**/workshop/wallpaper.js*', route => route.fulfill({ contentType: 'text/javascript', body: '' }));
  // Installed before the page opens so that its scripts get the fake timers; from the pause on,
  // they fire only through runFor.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  await page.goto('/app/workshop/vorlane-bridge.html');

  const before = await page.evaluate(() => {
    const bridge = window as any;
    bridge.heard = {};
    const listen = (kind: string) => (event: unknown) => (bridge.heard[kind] = event);
    // Nobody listens yet. The listeners registered below must still get these values, at once and
    // without a new call.
    bridge.__vorlaneApplyProperties({ schemecolor: '1 1 1', gridSize: 160, unknown: 1 });
    bridge.__vorlaneApplyMedia({ title: '夜航', isPlaying: true, duration: 'x' });
    bridge.__vorlaneApplyAudio([0, 2, -1, 0.5]);
    // Registered first on purpose: its error must not keep the later listeners from being called.
    bridge.wallpaperRegisterAudioListener(() => {
      throw new Error('deaf');
    });
    bridge.wallpaperRegisterAudioListener(listen('audio'));
    bridge.wallpaperRegisterAudioListener('no function');
    bridge.wallpaperRegisterMediaPropertiesListener(listen('song'));
    bridge.wallpaperRegisterMediaPlaybackListener(listen('playback'));
    bridge.wallpaperRegisterMediaTimelineListener(listen('timeline'));
    const { audio, ...media } = bridge.heard;
    // Four levels are stretched over 512 slots, 128 for each, and held between 0 and 1. Slot 128
    // falls on the 2 and gives 1, slot 256 on the -1 and gives 0.
    const levels = [0, 127, 128, 256, 511].map(i => audio[i]);
    bridge.__vorlaneApplyAudio([]);
    bridge.wallpaperPropertyListener = { applyUserProperties: listen('properties') };
    // An empty list must bring a new array with the old levels; slot 200 lies in the second
    // quarter, so repeated is 1.
    return { media, levels, repeated: bridge.heard.audio !== audio && bridge.heard.audio[200] };
  });
  expect(before).toEqual({
    media: { song: { title: '夜航', artist: '' }, playback: { state: 0 }, timeline: { position: 0, duration: 0 } },
    levels: [0, 0, 1, 0, 0.5],
    repeated: 1,
  });

  const properties = () => page.evaluate(() => (window as any).heard.properties);
  const apply = (patch: object) => page.evaluate(patch => (window as any).__vorlaneApplyProperties(patch), patch);
  const theme = (color: string) => ({
    vorlaneCustomTheme: { __primaryColor: color, uCoolCore: color },
    schemecolor: '',
  });
  await page.clock.runFor(120);
  const first = await properties();
  expect([first.schemecolor.value, first.gridSize.value, first.unknown]).toEqual(['1 1 1', 160, undefined]);

  const shown = async () => {
    const { vorlaneCustomTheme, schemecolor } = await properties();
    return [vorlaneCustomTheme.value?.uCoolCore, schemecolor.value];
  };
  // The first theme shows at once, having none to fade from. The second leaves the old colour in
  // place until the clock runs.
  await apply(theme('#000000'));
  expect(await shown()).toEqual(['#000000', '0 0 0']);
  await apply(theme('#ffffff'));
  expect(await shown()).toEqual(['#000000', '0 0 0']);
  await page.clock.runFor(640);
  const [half] = await shown();
  // Halfway from 00 to ff is about 128, and the range leaves room for timer steps. After 1340 ms
  // in all the fade must be over.
  expect(parseInt(half.slice(1, 3), 16)).toBeGreaterThan(110);
  expect(parseInt(half.slice(1, 3), 16)).toBeLessThan(140);
  await page.clock.runFor(700);
  expect(await shown()).toEqual(['#ffffff', '1 1 1']);
  // Taking the theme away doesn't fade, and the last scheme colour stays.
  await apply({ vorlaneCustomTheme: null });
  expect(await shown()).toEqual([undefined, '1 1 1']);
});
