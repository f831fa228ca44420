/*
 * Tests scenes that run outside the page and reach it as captured streams. The page is opened with
 * its desktop host, and wrappers put in place beforehand keep two shared records: every canvas
 * stream that was opened, and what the host was told about captures and stops. The tests start,
 * resize, hide, refuse and end scenes, then use those records and the page's globals to check that
 * no stream, timer or session outlives its scene. The last test calls the page's functions
 * directly, with host replies and media devices made up for each case.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Opens the player in its desktop host, which lists scenes; keeps every stream that's opened, and what the host is told.
async function openDesktop(page: Page) {
  await page.addInitScript(() => {
    const streams: MediaStream[] = [];
    const capture = HTMLCanvasElement.prototype.captureStream;
    // A plain function and not an arrow, because this must be the canvas that the stream is taken
    // from.
    HTMLCanvasElement.prototype.captureStream = function (fps) {
      streams.push(capture.call(this, fps));
      return streams.at(-1)!;
    };
    Object.assign(window, { streams, told: [] });
  });
  await openPlayer(page, { query: '?host=desktop' });
  await page.evaluate(async () => {
    const host = window.desktopWindow as Record<string, any>;
    // Wrapped before any scene is chosen, so no message is missed. The record is noted first and
    // then passed on, so the host acts as usual.
    for (const name of ['stopWallpaperEngineScene', 'reportWallpaperEngineCaptureResult'] as const) {
      const own = host[name];
      host[name] = (record: object) => {
        told.push([name, record]);
        return own(record);
      };
    }
    // The tests find scenes by their title in the loaded list, so it has to be there before they
    // begin.
    await loadWallpaperEngineLibrary();
  });
}
declare const streams: MediaStream[];
declare const told: [name: string, record: object][];

const choose = (page: Page, title: string) =>
  page.evaluate(title => {
    activateWallpaperEngineItem(wallpaperEngineProjects.find(project => project.title === title)!.id);
  }, title);
const layer = (page: Page) => page.locator('#wallpaper-engine-layer');
/**
 * Looks at every stream ever opened, not just the current one. A track that was forgotten when its
 * scene was replaced therefore still counts.
 */
const liveTracks = (page: Page) =>
  page.evaluate(
    () => streams.flatMap(stream => stream.getTracks()).filter(track => track.readyState === 'live').length,
  );

test('a live scene follows its window, the pointer and the glass, and leaves nothing behind', async ({ page }) => {
  await openDesktop(page);
  await choose(page, '星轨');
  await expect(layer(page)).toHaveClass(/engine-ready/);
  await expect(page.locator('body')).toHaveClass(/wallpaper-engine-active/);
  expect(await liveTracks(page)).toBe(1);

  // Its last picture covers the change of size, until it runs in the new one.
  const frozen = await page.evaluate(() => {
    // The resize is only announced here, and the state is read in the same turn. So the still
    // picture must be in place, and the old capture ended, before the handler returns.
    dispatchEvent(new Event('resize'));
    const { width, height } = document.getElementById('wallpaper-engine-freeze') as HTMLCanvasElement;
    const { className } = document.getElementById('wallpaper-engine-layer')!;
    return { width, height, className, capture: streams[0].active };
  });
  expect(frozen).toEqual({
    width: 800,
    height: 500,
    className: 'ready video-ready engine-ready freeze-ready',
    capture: false,
  });
  await page.setViewportSize({ width: 900, height: 560 });
  const size = () =>
    page.evaluate(() => {
      const { videoWidth, videoHeight } = document.getElementById('wallpaper-engine-video') as HTMLVideoElement;
      return [videoWidth, videoHeight];
    });
  // The video takes on the new size only when a fresh capture is running. The still picture goes
  // away after that, as the class list below shows.
  await expect.poll(size).toEqual([900, 560]);
  await expect(layer(page)).toHaveClass('ready video-ready engine-ready');

  const reports = await page.evaluateHandle(() => {
    const reports: { sessionId: string; xUnit: number; yUnit: number }[] = [];
    // Takes the host's place for pointer reports, so the test sees just what the page sends. The
    // array stays in the page and is read through its handle.
    window.desktopWindow!.reportWallpaperEnginePointerActivity = async report => void reports.push(report);
    return reports;
  });
  // Positions are sent as 0 to 65535 across the window, whatever its size. The last pixel, 899 of
  // 900, must give the full 65535; dividing by 900 and not by 899 would give only 65462.
  for (const [x, y, xUnit, yUnit] of [
    [0, 0, 0, 0],
    [899, 559, 65535, 65535],
  ]) {
    await page.mouse.move(x, y);
    await expect.poll(() => reports.evaluate(reports => reports.at(-1))).toMatchObject({ xUnit, yUnit });
  }

  await page.evaluate(() => window.desktopWindow!.minimize!());
  await expect(page.locator('body')).not.toHaveClass(/wallpaper-engine-active/);
  // Hiding the window ends the capture and doesn't just pause it; coming back opens a new one.
  expect(await liveTracks(page)).toBe(0);
  await page.getByRole('button', { name: '沃澜声', exact: true }).click();
  await expect(layer(page)).toHaveClass(/engine-ready/);

  // A scene that the host draws behind the page shows through the bar's glass.
  await choose(page, '没有封面的场景');
  await expect(page.locator('body')).toHaveClass(/wallpaper-engine-glass-sampler-ready/);
  // In this mode the page doesn't hold the scene as its own video, so the bar needs a capture of
  // its own.
  expect(await page.evaluate(() => wallpaperEngineCaptureMode)).toBe('dwm-thumbnail');

  await page.evaluate(() => deactivateWallpaperEngineBackground());
  expect(await liveTracks(page)).toBe(0);
  // Gathers everything that could outlive a scene: its session, waits and timers, streams prepared
  // but not yet used, and the classes on the body.
  const left = await page.evaluate(() => ({
    session: wallpaperEngineNativeSessionId,
    waits: [
      wallpaperEngineFirstFrameWait,
      wallpaperEngineVideoRetryTimer,
      wallpaperEngineGlassCaptureRetryTimer,
      wallpaperEnginePointerActivityTimer,
    ].filter(Boolean),
    prepared: wallpaperEnginePreparedCaptureStreams.size + wallpaperEnginePreparedGlassCaptureStreams.size,
    classes: document.body.className.match(/wallpaper-engine/),
    last: told.at(-1),
  }));
  expect(left).toMatchObject({ session: '', waits: [], prepared: 0, classes: null });
  // Switching off asks the host to end all scenes, while a single failed start, tested below, ends
  // only its own.
  expect(left.last).toEqual([
    'stopWallpaperEngineScene',
    { sessionId: expect.stringMatching(/^[0-9a-f]{24}$/), all: true },
  ]);
});

test('a scene that fails is ended, tried three times after a change of the window, and then shows its preview', async ({
  page,
}) => {
  await openDesktop(page);
  const refused = await page.evaluate(async () => {
    const sessionId = 'ab'.repeat(12);
    const host = window.desktopWindow as Record<string, any>;
    const start = host.startWallpaperEngineScene;
    const item = wallpaperEngineProjects.find(project => project.title === '星轨')!;
    const codes: string[] = [];
    const attempt = async (reply: () => object) => {
      // Emptied in place, since the wrappers go on adding to this same array. That's also why
      // attempt() returns a copy.
      told.length = 0;
      host.startWallpaperEngineScene = async () => {
        // A stream is stored before the host answers, as if the capture had been prepared during
        // the start. Whatever the answer, nobody will collect it, so the failing start has to stop
        // it.
        storeWallpaperEnginePreparedCaptureStream(sessionId, document.createElement('canvas').captureStream());
        return reply();
      };
      wallpaperEngineSelection = normalizeWallpaperEngineSelection({ ...item, active: true, kind: 'engine' });
      await startWallpaperEngineNativeBackground(item, wallpaperEngineLayerToken).catch(error =>
        codes.push(error.message),
      );
      return [...told];
    };
    const failed = await attempt(() => ({ ok: false, sessionId, error: 'WALLPAPER_SCENE_NOT_FOUND' }));
    const superseded = await attempt(() => {
      // The token marks which choice is current. It changes while the start is waiting, so even an
      // answer of ok comes too late and the scene must be given up.
      wallpaperEngineLayerToken++; // the user has chosen something else meanwhile
      return { ok: true, sessionId };
    });
    // The real function has to be back before the scene is chosen again below.
    host.startWallpaperEngineScene = start;
    return { codes, failed, superseded, prepared: wallpaperEnginePreparedCaptureStreams.size };
  });
  const sessionId = 'ab'.repeat(12);
  // Both failures must end alike: the capture is reported as failed first, then this one session
  // is stopped.
  const givenUp = [
    ['reportWallpaperEngineCaptureResult', { sessionId, ok: false }],
    ['stopWallpaperEngineScene', { sessionId, all: false }],
  ];
  expect(refused).toEqual({
    codes: ['WALLPAPER_SCENE_NOT_FOUND', 'WALLPAPER_ENGINE_START_SUPERSEDED'],
    failed: givenUp,
    superseded: givenUp,
    prepared: 0,
  });
  expect(await liveTracks(page)).toBe(0);

  // The scene has to run first, because the three tries belong to a restart after the window has
  // changed.
  await choose(page, '星轨');
  await expect(layer(page)).toHaveClass(/engine-ready/);
  const starts = await page.evaluateHandle(() => {
    const starts: string[] = [];
    window.desktopWindow!.startWallpaperEngineScene = async ({ id }) => {
      starts.push(id);
      return { ok: false, error: 'WALLPAPER_ENGINE_WINDOW_TIMEOUT' };
    };
    dispatchEvent(new Event('resize'));
    return starts;
  });
  await expect(layer(page)).toHaveClass(/image-ready/);
  // The preview appears only when the tries are over, so by now the count is final.
  expect(await starts.evaluate(starts => starts.length)).toBe(3);
  await expect(page.locator('#toast')).toContainText('WE 场景窗口启动超时，已切换到项目预览；再次点击可重试');
});

test('what the host asks, hears and reads', async ({ page }) => {
  await openDesktop(page);
  const found = await page.evaluate(async () => {
    const sessionId = 'Ab'.repeat(12);
    const item = wallpaperEngineProjects.find(project => project.title === '星轨')!;
    wallpaperEngineSelection = normalizeWallpaperEngineSelection({ ...item, active: true, kind: 'engine' });

    // Reasons that hide the window end the picture; others would freeze it, and there's none to freeze.
    const suspending = [
      'minimize',
      'window-minimize',
      'Tray',
      'document-hidden',
      'tray_hide',
      'minimizing',
      'unhidden',
      'move',
    ];
    const suspended = suspending.filter(reason => {
      // Each call leaves this mark set, so it's cleared to let every reason start afresh.
      wallpaperEngineHostBoundsPreparing = false;
      return __vorlanePrepareWallpaperEngineHostBoundsChange('', reason).suspended;
    });
    wallpaperEngineHostBoundsPreparing = false;
    wallpaperEngineNativeSessionId = sessionId;
    // A session is running under another id, so a call meant for an older one is turned away and
    // can't stop it.
    const late = __vorlanePrepareWallpaperEngineHostBoundsChange('0'.repeat(24), 'minimize').error;

    // The part of a captured picture that is the scene.
    const video = document.getElementById('wallpaper-engine-video') as HTMLVideoElement;
    // The window is 1920 by 1080. A capture of 2400 by 1350 is 1.25 times as large both ways. 1940
    // is too near to 1920 to count, and 4.5 times the width is too much to believe, so both give
    // 1. Factors of 1.25 and 1.5 are kept apart, but 1.25 and 1.27 are so close that both become
    // 1.26.
    const scales = [
      [2400, 1350],
      [1940, 1080],
      [1920 * 4.5, 1080],
      [2400, 1620],
      [2400, 1371.6],
    ].map(([width, height]) => {
      const hostWindowRect = { left: 100, top: 0, right: 2020, bottom: 1080 };
      const { scaleX, scaleY } = calibrateWallpaperEngineCaptureViewport(video, {
        sourceWindowAligned: true,
        hostWindowRect,
        width,
        height,
      });
      return [scaleX, scaleY].map(scale => Number(scale.toFixed(3)));
    });

    // The two modes without a fixed number give 0; the others give the number itself.
    const rates = ['vsync', 'adaptive', '75', '120'].map(mode => {
      fx.foregroundFpsMode = mode as typeof fx.foregroundFpsMode;
      return wallpaperEngineCaptureFpsPreference();
    });
    // A reason may come as a bare code, an object, an error or a code followed by details. In the
    // object the code wins over the message. What isn't recognised gets the general text.
    const texts = [
      'WALLPAPER_SCENE_NOT_FOUND',
      { code: 'WALLPAPER_ENGINE_NOT_INSTALLED', message: 'other' },
      new Error('permission denied by system'),
      'WALLPAPER_CAPTURE_FAILED: NotReadableError: busy (source: x)',
      'anything',
    ].map(wallpaperEngineRuntimeErrorText);

    // A host that refuses the glass: five tries, ever further apart.
    const wait = window.setTimeout;
    const pauses: number[] = [];
    Object.assign(window, {
      setTimeout: (run: TimerHandler, ms = 0, ...args: unknown[]) => {
        // Only the pauses under test are cut to 0, so the five tries take no time. Other timers
        // keep their delay. Fractions are dropped before comparing, as the pauses needn't be whole
        // numbers.
        const isPause = [90, 468, 842, 1516, 2400].includes(Math.floor(ms));
        if (isPause) pauses.push(Math.floor(ms));
        return wait(run, isPause ? 0 : ms, ...args);
      },
    });
    window.desktopWindow!.prepareWallpaperEngineGlassCapture = async () => ({
      ok: false,
      capturePrepared: false,
      error: 'BUSY',
    });
    // The glass is captured only for a scene that the host draws itself, so that state is set up
    // by hand.
    wallpaperEngineCaptureMode = 'dwm-thumbnail';
    document.body.classList.add('wallpaper-engine-dwm-active');
    scheduleWallpaperEngineGlassSamplerCapture(sessionId, wallpaperEngineLayerToken, 0);
    // Waits with the real timer, so its own 10 ms don't go through the replaced one.
    while (wallpaperEngineGlassCaptureRetryAttempt <= 4) await new Promise(resolve => wait(resolve, 10));
    window.setTimeout = wait;
    const glass = { pauses, error: __vorlaneWallpaperEngineGlassSamplerState?.error };
    return { suspended, late, scales, rates, texts, glass };
  });
  // The pauses read as five pairs. The second number stays at 90, while the first grows from 90 to
  // 468, 842 and 1516, about 1.8 times each after 468. The next would be some 2729, but it stops
  // at 2400.
  expect(found).toEqual({
    suspended: ['minimize', 'window-minimize', 'Tray', 'document-hidden', 'tray_hide'],
    late: 'WALLPAPER_ENGINE_SESSION_MISMATCH',
    scales: [
      [1.25, 1.25],
      [1, 1],
      [1, 1],
      [1.25, 1.5],
      [1.26, 1.26],
    ],
    rates: [0, 0, 75, 120],
    texts: [
      '没有找到该项目的有效场景包',
      '未找到 Wallpaper Engine 本体',
      'WE 实时画面捕获权限被拒绝',
      'WE 实时捕获通道暂时忙，已清理本次会话；请再次点击重连',
      'WE 引擎运行失败',
    ],
    glass: { pauses: [90, 90, 468, 90, 842, 90, 1516, 90, 2400, 90], error: 'BUSY' },
  });

  // Which way a window's stream comes, and what becomes of one that may show the pointer.
  const captures = await page.evaluate(async () => {
    const sessionId = 'cd'.repeat(12);
    const stream = (cursor: string) => {
      const stream = document.createElement('canvas').captureStream();
      // A canvas stream has no pointer in it, so its settings are made up to say whether it might
      // show one.
      stream.getVideoTracks()[0].getSettings = () => ({ cursor });
      return stream;
    };
    const open = async (sourceId: string, cursor: string, options = {}) => {
      const own = stream(cursor);
      const displayed = stream('always');
      const media = { getUserMedia: async () => own, getDisplayMedia: async () => displayed };
      // It must be configurable, or the next case couldn't replace it.
      Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: media });
      const opened = await openWallpaperEngineCaptureStream(sessionId, 60, sourceId, options);
      // Read before the opened stream is stopped, since that may be the same stream and would then
      // look refused every time.
      const refused = own.getTracks()[0].readyState === 'ended';
      stopWallpaperEngineMediaStream(opened);
      return [opened.__vorlaneCapturePath, opened.__vorlaneCursorSuppressed, refused];
    };
    // A window's stream is used directly if it can't show the pointer. If it may, it's ended and
    // the display capture takes over, unless the caller vouches for the surface. A screen goes to
    // the display capture at once.
    const opened = [
      await open('window:12:0', 'never'),
      await open('window:12:0', 'always'),
      await open('window:12:0', 'always', { trustedCursorFreeSurface: true }),
      await open('screen:0:0', 'never'),
    ];
    // The direct way is refused and there is no display capture at all, so the answer has to carry
    // the reasons of both. The id '12' fails before any capture is tried.
    const media = { getUserMedia: async () => Promise.reject(new DOMException('no', 'NotAllowedError')) };
    Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: media });
    const answers = [
      await __vorlanePrepareWallpaperEngineCapture(sessionId, 60, 'window:12:0'),
      await __vorlanePrepareWallpaperEngineCapture('12', 60, 'window:12:0'),
    ];

    const [first, second] = [stream('never'), stream('never')];
    storeWallpaperEnginePreparedCaptureStream(sessionId, first);
    // A session keeps one prepared stream, so storing a second ends the first.
    storeWallpaperEnginePreparedCaptureStream(sessionId, second);
    const replaced = first.getTracks()[0].readyState;
    const taken = takeWallpaperEnginePreparedCaptureStream(sessionId) === second && second.active;
    // Taking a stream also removes it from the store, so a second take finds none.
    return { opened, answers, replaced, taken, none: takeWallpaperEnginePreparedCaptureStream(sessionId) };
  });
  expect(captures).toEqual({
    opened: [
      ['source-id-media', true, false],
      ['display-media', false, true],
      ['source-id-media', false, false],
      ['display-media', false, false],
    ],
    answers: [
      { ok: false, error: 'WALLPAPER_CAPTURE_FAILED: Error: display-media unavailable (source: no)' },
      { ok: false, error: 'WALLPAPER_ENGINE_SESSION_INVALID' },
    ],
    replaced: 'ended',
    taken: true,
    none: null,
  });
});
