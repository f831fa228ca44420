/*
 * Runs the player page in a browser and checks it from two sides: what it shows, and what it asks
 * of the host object `window.desktopWindow`. Three of the four tests open the page through
 * `openInHost`; the last opens it bare. Inside the page the tests put recorders or prepared
 * answers in place of host methods and globals, then call the page's own functions or use mouse
 * and keyboard. Recorders kept on `window` are emptied as they are read, so a reading covers what
 * happened since the one before. Steps within a test build on the state left by earlier ones, so
 * their order matters.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer, type PlayerOptions } from './player';

/**
 * The caller's options are spread last, so a `query` among them replaces `?host=desktop` instead
 * of adding to it.
 */
const openInHost = (page: Page, options: PlayerOptions = {}) =>
  openPlayer(page, { query: '?host=desktop', ...options });
/**
 * Matches a whole class name between spaces or the ends of the attribute. A word boundary wouldn't
 * do, as it also falls at a hyphen: `desktop-wallpaper` would then be found in
 * `desktop-wallpaper-mode`. The name enters the pattern unescaped, so it must hold no regex signs.
 */
const hasClass = (name: string) => new RegExp(`(^| )${name}( |$)`);

test('the player becomes the desktop, with a dock that comes to the pointer and a lock that hands the mouse over', async ({
  page,
}) => {
  await openInHost(page, { held: true });
  // Moves the page's clock, waits for `atRest`, then moves it 100 ms more for timers set in the
  // meantime. A `pass(50)` therefore stands for at least 150 ms of page time.
  const pass = async (ms: number) => {
    await page.clock.runFor(ms);
    await atRest(page);
    await page.clock.runFor(100);
  };
  const body = page.locator('body');
  const handle = page.locator('#desktop-mode-control-handle');
  const lock = page.locator('#desktop-software-lock-toggle');
  const icon = page.getByRole('button', { name: '回收站' });
  await page.evaluate(() => {
    const calls: unknown[][] = ((window as any).calls = []);
    const host = window.desktopWindow!;
    // The originals are taken out before they are replaced, or the wrappers would call themselves.
    // Both wrappers log first and then pass the call on, so the host still answers. A focus
    // request leaves one reason in the log, a pointer route a pair of values.
    const { requestDesktopKeyboardFocus, updateDesktopPointerRoute } = host;
    host.requestDesktopKeyboardFocus = async reason => {
      calls.push([reason]);
      return requestDesktopKeyboardFocus!(reason);
    };
    host.updateDesktopPointerRoute = async route => {
      calls.push([(route as any).overSoftwareUi, route.overDesktopControls]);
      return updateDesktopPointerRoute!(route);
    };
  });
  // `splice(0)` empties the log while returning it. A bare `await calls()` further down throws
  // away what came before the step to be measured.
  const calls = () => page.evaluate(() => (window as any).calls.splice(0));

  // `void` drops the promise, so evaluate returns at once. Waiting for it here could hang, because
  // the clock is moved by the `pass` that comes next.
  await page.evaluate(() => void toggleWallpaperModeFromUi());
  await pass(2000);
  await expect(body).toHaveClass(hasClass('desktop-wallpaper-interactive'));
  await expect(page.locator('#desktop-titlebar')).toBeHidden();
  await expect(icon).toBeVisible();
  expect(await page.evaluate(() => document.documentElement.style.getPropertyValue('--desktop-safe-bottom'))).toBe(
    '40px',
  );
  // In every mode of the shelf, the control bar stands on the taskbar.
  const belowBar = await page.evaluate(() =>
    (['stage', 'side'] as const).map(mode => {
      setShelfMode(mode);
      return innerHeight - document.getElementById('bottom-bar')!.getBoundingClientRect().bottom;
    }),
  );
  // The bottom inset is 40 px, which leaves a gap of 8 px in stage mode (48 - 40) and 16 px in
  // side mode (56 - 40).
  expect(belowBar).toEqual([48, 56]);
  await pass(4000); // it shows itself for a moment only
  await expect(handle).toBeHidden();
  await calls();

  await page.mouse.move(790, 40);
  await pass(50);
  await expect(handle).toBeVisible();
  // Exactly one entry: reaching the corner is reported once, as over the desktop controls but not
  // over the software UI.
  expect(await calls()).toEqual([[false, true]]);
  await handle.click();
  await pass(50);
  await page.locator('#desktop-icons-visible-toggle').click();
  await pass(50);
  await expect(page.locator('#toast')).toHaveText('桌面图标已隐藏');
  await expect(icon).toBeHidden();
  await lock.click();
  await pass(50);
  await expect(page.locator('#desktop-software-lock-state')).toHaveText('软件操作已锁定，可在此解锁');
  await calls();

  // The focus that the click has left behind doesn't keep the dock, and presses belong to the desktop.
  await page.mouse.move(400, 250);
  await pass(300);
  await expect(body).not.toHaveClass(hasClass('desktop-mode-controls-open'));
  // In the capture phase the document hears a click before the elements below it can stop it. An
  // unchanged title means that the press didn't get even that far.
  await page.evaluate(() => document.addEventListener('click', () => (document.title = 'pressed'), true));
  await page.mouse.click(400, 250);
  await expect(page).not.toHaveTitle('pressed');
  // `flat` puts focus reasons and route values into one list, so the reason can be looked for
  // alone: a press while locked must not ask for keyboard focus.
  expect((await calls()).flat()).not.toContain('pointerdown');

  // Opened by a key, the panel comes up under a pointer that waits there, and a press on it counts.
  const { x, y, height } = (await lock.boundingBox())!;
  await page.mouse.move(790, 40);
  await pass(50);
  await handle.press('ArrowDown');
  await page.mouse.move(x + 5, y + height / 2);
  await pass(50);
  // Opening and moving may each send a report, so just the last route before the press is
  // compared.
  expect((await calls()).at(-1)).toEqual([false, true]);
  // Raw button events press wherever the pointer already is. `lock.click()` would wait for the
  // element and place the pointer itself, and so wouldn't show that the waiting pointer is enough.
  await page.mouse.down();
  await page.mouse.up();
  await pass(50);
  await expect(page.locator('#toast')).toHaveText('软件操作已恢复');
  expect((await calls()).flat()).toContain('software-unlocked');
  await page.keyboard.press('Escape');
  await expect(handle).toBeFocused();
  await expect(body).toHaveClass(hasClass('desktop-wallpaper-mode'));
  await handle.press('ArrowDown');
  await expect(lock).toBeFocused();
  // After a press outside the panel a single Escape leaves the mode. Further down, with the panel
  // still open, it takes two.
  await page.mouse.click(400, 250);
  await page.keyboard.press('Escape');
  await pass(500);
  await expect(body).not.toHaveClass(hasClass('desktop-wallpaper-mode'));
  expect(await page.evaluate(() => fx.wallpaperMode)).toBe(false);

  // One Escape closes the panel, the next one leaves the mode.
  await page.evaluate(() => void toggleWallpaperModeFromUi());
  await pass(2000);
  await page.mouse.move(790, 40);
  await pass(50);
  await handle.press('ArrowDown');
  await page.keyboard.press('Escape');
  await expect(handle).toBeFocused();
  await page.keyboard.press('Escape');
  await pass(500);
  await expect(body).not.toHaveClass(hasClass('desktop-wallpaper-mode'));
});

test('whatever a host answers or reports, the full-desktop switch ends up true to it', async ({ page }) => {
  await openInHost(page);
  const seen = await page.evaluate(async () => {
    const host = window.desktopWindow!;
    // Acts out one switch-on against a host that gives `answer`. The last two values returned show
    // whether the setting kept the wish and whether an attach was left pending. An async function
    // adopts a promise it returns, so the rejected one below behaves like a host call that fails.
    const wish = async (answer: unknown) => {
      host.setWallpaperMode = (async () => answer) as any;
      fx.wallpaperMode = true;
      const { ok, error } = await applyWallpaperModeState();
      return [ok, error, fx.wallpaperMode, desktopWallpaperRuntimeState.attaching];
    };
    const answers = [
      await wish('done'),
      await wish({ ok: false, enabled: false, error: 'X' }),
      await wish(Promise.reject(new Error('lost'))),
      await wish({ ok: true, enabled: true, status: { enabled: true } }),
    ];

    // The first wish is overtaken, so its answer counts for nothing.
    host.setWallpaperMode = (async (enabled: boolean) => ({ ok: true, enabled, status: { enabled } })) as any;
    // Neither call is awaited before both are made, so the second wish is out while the first
    // still waits. The host would confirm both; the first must come back stale, and the setting
    // must stay at the later `false`.
    fx.wallpaperMode = true;
    const first = applyWallpaperModeState();
    fx.wallpaperMode = false;
    const second = applyWallpaperModeState();
    const overtaken = [(await first).rendererStale, (await second).rendererStale, fx.wallpaperMode];
    // With the method gone there is no host to ask, and the setting has to fall back to `false` by
    // itself.
    delete host.setWallpaperMode;
    fx.wallpaperMode = true;
    const missing = [(await applyWallpaperModeState()).error, fx.wallpaperMode];

    const area = {
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 0, width: 1920, height: 1040 },
    };
    // Applies one report and reads the four edges back in the order top, right, bottom, left.
    const insets = (status: object) => {
      applyDesktopWallpaperRuntimeStatus({ status });
      return ['top', 'right', 'bottom', 'left'].map(edge =>
        document.documentElement.style.getPropertyValue(`--desktop-safe-${edge}`),
      );
    };
    // The entries run in order on shared state. Without insets the edges come from the areas: 1080
    // - 1040 gives 40px at the bottom. Given insets win, but `'wide'` and -4 count as 0.
    // Generation 104 is older than 105 and changes nothing, so the mode stays on; 106 is newer,
    // clears the edges and turns it off.
    const reports = [
      insets({ active: true, generation: 105, safeInsets: null, ...area }),
      insets({ active: true, generation: 105, safeInsets: { top: 30, left: 'wide', bottom: -4 } }),
      insets({ active: false, generation: 104 }),
      [fx.wallpaperMode],
      insets({ active: false, generation: 106 }),
      [fx.wallpaperMode],
    ];
    const labels = ['', 'Error: WALLPAPER_START_SUPERSEDED (3)', 'FULL_DESKTOP_DETACH'].map(desktopWallpaperErrorLabel);
    return { answers, overtaken, missing, reports, labels };
  });
  expect(seen).toEqual({
    answers: [
      [false, 'WALLPAPER_RESULT_INVALID', false, false],
      [false, 'X', false, false],
      [false, 'lost', false, false],
      [true, undefined, true, false],
    ],
    overtaken: [true, undefined, false],
    missing: ['WALLPAPER_DESKTOP_API_UNAVAILABLE', false],
    reports: [
      ['0px', '0px', '40px', '0px'],
      ['30px', '0px', '0px', '0px'],
      ['30px', '0px', '0px', '0px'],
      [true],
      ['0px', '0px', '0px', '0px'],
      [false],
    ],
    labels: ['无法进入完整桌面模式', '启动已取消', '主窗口恢复失败'],
  });

  const shields = await page.evaluate(() => {
    const host = window.desktopWindow!;
    const sent: any[] = [];
    host.updateDesktopIconShields = async payload => void sent.push(payload);
    // The status may come bare, as here, or wrapped in `{ status }`, as above. Four flushes follow
    // but three reports go out: the repeat within generation 107 is dropped, a new generation
    // sends again, and `true` sends an empty list.
    applyDesktopWallpaperRuntimeStatus({ active: true, interactive: true, generation: 107, safeInsets: {} });
    flushDesktopIconShieldReport();
    flushDesktopIconShieldReport();
    applyDesktopWallpaperRuntimeStatus({ active: true, interactive: true, generation: 108 });
    flushDesktopIconShieldReport();
    flushDesktopIconShieldReport(true);

    // Clipping rounds outwards: 10.4 to 20.2 becomes 10 to 21, a width of 11. A box from -9 to 0
    // has nothing left on the screen and gives null, and one from 990 to 1200 is cut at 1000.
    const box = (left: number, right: number) => ({ left, right, top: 0, bottom: 10 });
    // A small plane four units straight ahead of the camera, so that its padded rectangle isn't
    // cut by the screen's edges.
    const mesh = new THREE.Mesh(new THREE.PlaneGeometry(0.1, 0.1));
    mesh.position.copy(camera.getWorldDirection(new THREE.Vector3()).multiplyScalar(4).add(camera.position));
    // Half the difference in width is the extra padding on one side. Compared with 12, a pad of
    // 200 adds 84 and not 188, so large pads are capped; 5 adds nothing, so small ones are raised;
    // and 0 adds 20, so it doesn't mean "no padding".
    const width = (pad?: number) => desktopIconShieldMeshRect(mesh, 1000, 800, 'card', pad)!.width;
    // An open shelf without cards has no meshes to measure, so a fixed band stands in: in side
    // mode it ends at the right edge (580 + 420 = 1000), in stage mode at the bottom (368 + 432 =
    // 800).
    const band = (mode: ShelfMode) => {
      Object.assign(shelfManager!, { getMode: () => mode, canInteract: () => true, getCards: () => [] });
      shelfPinnedOpen = true;
      return desktopIconShieldShelfRects(1000, 800);
    };
    const { innerWidth: right } = window;
    return {
      sent: sent.map(({ runtimeGeneration, rects }) => [runtimeGeneration, rects.length > 0]),
      clipped: [box(10.4, 20.2), box(-9, 0), box(990, 1200)].map(rect => desktopIconShieldClippedRect(rect, 1000, 800)),
      padded: [200, 5, 0].map(pad => Math.round((width(pad) - width(12)) / 2)),
      bands: [band('side'), band('stage')],
      edge: [
        [right - 92, 0],
        [right - 93, 0],
        [right - 92, 104],
      ].map(([x, y]) => desktopControlPointState(x, y).overControls),
    };
  });
  expect(shields).toEqual({
    sent: [
      [107, true],
      [108, true],
      [108, false],
    ],
    clipped: [
      { x: 10, y: 0, width: 11, height: 10, kind: 'ui' },
      null,
      { x: 990, y: 0, width: 10, height: 10, kind: 'ui' },
    ],
    padded: [84, 0, 20],
    bands: [
      [{ x: 580, y: 56, width: 420, height: 660, kind: 'shelf-side-fallback' }],
      [{ x: 0, y: 368, width: 1000, height: 432, kind: 'shelf-stage-fallback' }],
    ],
    edge: [true, false, false],
  });
});

test('the window follows its host: title bar, partial reports, and the lyrics window', async ({ page }) => {
  await openInHost(page);
  await page.evaluate(() => {
    const log: unknown[] = ((window as any).log = []);
    // Makes a recorder that keeps its name and the first argument, which is the reason given by
    // the caller.
    const note = (name: string) => (value?: unknown) => void log.push([name, value]);
    Object.assign(window, {
      saveLastPlaybackSnapshot: (_force: boolean, label: string) => log.push(['save', label]),
      scheduleMainRendererViewportRefresh: note('refresh'),
      clearPlayerControlFocusState: note('focus'),
    });
    const { minimize } = window.desktopWindow!;
    window.desktopWindow!.minimize = async () => {
      log.push(['minimize']);
      return minimize!();
    };
    // The real one would leave the page.
    window.desktopWindow!.close = async behavior => void log.push(['close', behavior]);
  });
  const log = () => page.evaluate(() => (window as any).log.splice(0));
  const body = page.locator('body');

  const windowButton = (action: string) => page.locator(`[data-window-action="${action}"]`);
  await windowButton('minimize').dblclick();
  await page.getByRole('button', { name: '沃澜声', exact: true }).click();
  // A double click must reach the host as one minimize. The filter passes over whatever else was
  // logged.
  expect((await log()).flat().filter((entry: string) => entry === 'minimize')).toHaveLength(1);

  await windowButton('maximize').click();
  await expect(body).toHaveClass(hasClass('desktop-fullscreen'));
  // This report says nothing of full screen, so that state has to survive it. The maximized flag
  // is remembered all the same and shows once full screen ends below.
  await page.evaluate(() => applyDesktopWindowState({ isMaximized: true }));
  await expect(body).toHaveClass(hasClass('desktop-fullscreen'));
  await log();
  await page.evaluate(() => applyDesktopWindowState({ isFullScreen: false }));
  await expect(body).toHaveClass(hasClass('desktop-maximized'));
  // The poll looks at the length without emptying the log, so the entries are still there for the
  // comparison.
  await expect.poll(() => page.evaluate(() => (window as any).log.length)).toBe(2);
  expect(await log()).toEqual([
    ['refresh', 'desktop-shell-state'],
    ['focus', 'desktop-fullscreen-exit'],
  ]);

  // The toast is emptied first, so a message wrongly shown for the null report would be noticed.
  await page.evaluate(() => {
    fx.desktopLyricsClickThrough = true;
    showToast('');
    followDesktopLyricsLock(null); // locked, as it was
  });
  await expect(page.locator('#toast')).toHaveText('');
  await page.evaluate(() => followDesktopLyricsLock({ locked: false }));
  await expect(page.locator('#toast')).toHaveText('桌面歌词可移动');

  await windowButton('close').click();
  // The order matters: the playback snapshot is saved before the host is told to close.
  expect((await log()).slice(0, 2)).toEqual([
    ['save', 'window-close'],
    ['close', 'exit'],
  ]);
});

test('without a host the page fills the screen by itself, and nothing of a window shows', async ({ page }) => {
  await openPlayer(page);
  const isFullscreen = () => page.evaluate(() => !!document.fullscreenElement);
  await page.keyboard.press('f');
  await expect.poll(isFullscreen).toBe(true);
  await page.keyboard.press('f');
  await expect.poll(isFullscreen).toBe(false);
  expect(await page.evaluate(() => document.body.className)).not.toContain('desktop');
  await expect(page.locator('#desktop-titlebar')).toBeHidden();
  await page.evaluate(() => {
    // The second `f` has left full screen, so the toggle asks to enter again and meets this
    // rejection, which it has to turn into a message.
    document.documentElement.requestFullscreen = () => Promise.reject(new TypeError('no'));
    toggleFullscreen();
  });
  await expect(page.locator('#toast')).toHaveText('全屏被浏览器拒绝');
});
