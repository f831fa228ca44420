/*
 * Checks how the player is steered: hotkeys within the page and through the desktop host,
 * immersive mode, shelf, power settings and the cache panel. `openModes` opens the page with
 * settings already stored and puts recorders in place of actions such as `togglePlay`; `calls`
 * tells which of them ran. The tests then press keys or call the page's setters, and compare the
 * live state with what was saved. Settings stored for a test have to be in place before the page
 * starts, while a host is either there from the start or added later.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

async function openModes(page: Page, storage: Record<string, string> = {}) {
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  // The settings of a test come last and so win over the default.
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1', ...storage } });
  await page.evaluate(() => {
    // Nothing is drawn, as only state and page elements are checked.
    renderer.render = () => {};
    (window as any).calls = [];
    for (const name of [
      'togglePlay',
      'nextTrack',
      'prevTrack',
      'toggleFullscreen',
      'startGestureControl',
      'recenterCamera',
      'toggleFreeCamera',
    ] as const) {
      // Replacing the property on `window` reaches the page's own callers too, since they look
      // these global functions up when they call them. The real actions no longer run, so a test
      // that needs their effect sets the state itself.
      (window as any)[name] = () => (window as any).calls.push(name);
    }
  });
}

/** What the stand-ins were called for since the last question. */
const calls = (page: Page) => page.evaluate(() => (window as any).calls.splice(0) as string[]);
const stored = (page: Page, key: string) => page.evaluate(key => JSON.parse(localStorage.getItem(key)!), key);

test('a hotkey does its action once, and a key that is taken from its action does nothing', async ({ page }) => {
  // An empty binding is a choice and leaves F without an action. A binding that isn't text is
  // ignored, and `nextTrack` keeps its default, the right arrow. The unknown action `old` does
  // nothing but must survive saving.
  await openModes(page, { 'vorlane-hotkey-settings-v1': '{"local":{"toggleFullscreen":"","old":"F9","nextTrack":7}}' });
  await page.keyboard.down('Space');
  // A second press without a release is sent as a repeat, as from a held key, and must not toggle
  // playback again.
  await page.keyboard.down('Space');
  await page.keyboard.up('Space');
  // After a press of the mouse the arrows don't move the focus.
  await page.mouse.click(5, 700);
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('f');
  expect(await calls(page)).toEqual(['togglePlay', 'nextTrack']);

  // Held, only the volume goes on.
  await page.evaluate(() => setVolume(0.5, true));
  await page.keyboard.down('ArrowUp');
  await page.keyboard.down('ArrowUp');
  await page.keyboard.up('ArrowUp');
  // Both the press and the repeat count: together they raise the volume from 0.5 to 0.6.
  expect(await page.evaluate(() => targetVolume)).toBeCloseTo(0.6);

  // Space now belongs to two actions, and a key that is bound twice does neither. The right arrow
  // has lost its action with the new binding.
  await page.evaluate(() => setHotkeyBinding('nextTrack', 'local', 'Space'));
  await page.keyboard.press('Space');
  await page.keyboard.press('ArrowRight');
  await page.evaluate(() => setHotkeyBinding('nextTrack', 'local', 'Ctrl+KeyK'));
  await page.evaluate(() => setHotkeyBinding('togglePlay', 'local', ''));
  await page.keyboard.press('Space');
  // The camera leaves its own keys to the actions that have them.
  await page.keyboard.press('Control+k');
  await page.evaluate(() => setHotkeyBinding('toggleFullscreen', 'local', 'KeyR'));
  await page.keyboard.press('r');
  // `nextTrack` comes from Ctrl+K alone, and the presses of Space and the arrow before it have
  // left nothing.
  expect(await calls(page)).toEqual(['nextTrack', 'toggleFullscreen']);
  expect((await stored(page, 'vorlane-hotkey-settings-v1')).local).toMatchObject({
    togglePlay: '',
    nextTrack: 'Ctrl+KeyK',
    prevTrack: 'ArrowLeft',
    old: 'F9',
  });

  // The free camera flies by W, whatever is bound to it.
  const taken = await page.evaluate(() => {
    setHotkeyBinding('togglePlay', 'local', 'KeyW');
    const press = () => handleConfiguredLocalHotkey(new KeyboardEvent('keydown', { code: 'KeyW' }));
    const before = press();
    // Set by hand, since `toggleFreeCamera` is only a recorder here. The handler's answer tells
    // whether it took the key: `false` leaves W to the camera.
    freeCamera.active = true;
    return [before, press()];
  });
  expect(taken).toEqual([true, false]);
});

test('the next combination becomes the hotkey, and no key goes anywhere else', async ({ page }) => {
  await openModes(page);
  await page.evaluate(() => {
    toggleFxPanel();
    document.getElementById('hotkey-settings-btn')!.click();
  });
  const modal = page.locator('#hotkey-modal');
  const row = modal.locator('#hotkey-local-section .hotkey-row').filter({ hasText: '下一首' });
  const key = row.locator('.hotkey-key');
  // Clicks the key, presses the given keys and returns the label with its status. Waiting for the
  // class before and after ensures that no press comes too early or too late.
  const capture = async (...keys: string[]) => {
    await key.click();
    await expect(modal).toHaveClass(/capturing/);
    for (const pressed of keys) await page.keyboard.press(pressed);
    await expect(modal).not.toHaveClass(/capturing/);
    return `${await key.textContent()} ${await row.locator('.hotkey-status').textContent()}`;
  };
  // Control alone doesn't end the capture; the combination is complete only with K.
  expect(await capture('Control', 'Control+k')).toBe('Ctrl + K 可用');
  // Escape ends the capture without changing the binding, and without closing the dialog around
  // it.
  expect(await capture('Escape')).toBe('Ctrl + K 可用');
  // Keys of the free camera and of another action.
  expect(await capture('r')).toBe('R 可用');
  // A key that another action has is taken over all the same, but marked as a repetition within
  // the player.
  expect(await capture('Space')).toBe('Space !Vorlane 内部重复');
  // Backspace empties the binding instead of becoming it.
  expect(await capture('Backspace')).toBe('未设置 未设置');
  await row.locator('.hotkey-reset').click();
  await expect(key).toHaveText('Right');
  expect(await page.evaluate(() => freeCamera.active)).toBe(false);
  // Space and R were pressed during the captures, yet no action ran: a key being captured must not
  // also act.
  expect(await calls(page)).toEqual([]);

  await modal.getByText('全局热键', { exact: true }).click();
  // Without a host nobody can tell whether a global key is free, so all eight are shown as still
  // to be checked.
  await expect(modal.locator('#hotkey-global-section .hotkey-status')).toHaveText(Array(8).fill('待检测'));
  // Outside a capture, Escape closes the dialog, but only this topmost layer: the panel beneath
  // stays open.
  await page.keyboard.press('Escape');
  await expect(modal).not.toHaveClass(/show/);
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
});

test('the desktop host registers the global hotkeys, says who has one already and passes presses on', async ({
  page,
}) => {
  // The host has to exist before the page's scripts run, so that they find it and hand over their
  // listener.
  await page.addInitScript(() => {
    const host = {
      isDesktop: true,
      async configureGlobalHotkeys(list: { action: string; accelerator: string }[]) {
        (window as any).registered = list.map(({ action, accelerator }) => `${action} ${accelerator}`);
        // Sent along with every result, including the successful ones, so the page has to go by
        // `ok`. The markup in the name must appear as plain text and not become an element.
        const conflict = { sourceName: '<b>截图</b>' };
        return { results: list.map(({ action }) => ({ action, ok: action !== 'volumeUp', conflict })) };
      },
      onGlobalHotkey: (listener: unknown) => ((window as any).pressGlobal = listener),
    };
    Object.assign(window, { desktopWindow: host });
  });
  await openModes(page);
  const registered = await page.evaluate(async () => {
    // The same combination that `togglePlay` has by default. Both are then left out, so six of the
    // eight actions are registered.
    setHotkeyBinding('nextTrack', 'global', 'Ctrl+Alt+Space');
    setHotkeyBinding('toggleFullscreen', 'global', 'Ctrl+Meta+Numpad1');
    await registerGlobalHotkeys();
    // Just the first name is an action. The others must be ignored without an error.
    for (const action of ['prevTrack', 'unknown', '']) (window as any).pressGlobal({ action });
    return (window as any).registered;
  });
  // The host gets other names than the page stores: `Ctrl` becomes `Control`, `Meta` becomes
  // `Super`, and the arrows lose their prefix.
  expect(registered).toEqual([
    'prevTrack Control+Alt+Left',
    'volumeUp Control+Alt+Up',
    'volumeDown Control+Alt+Down',
    'toggleFullscreen Control+Super+Numpad1',
    'toggleDesktopInteraction Control+Shift+M',
    'toggleDesktopLyrics Control+Alt+L',
  ]);
  expect(await calls(page)).toEqual(['prevTrack']);
  const repeated = '!Vorlane 内部重复';
  await expect(page.locator('#hotkey-global-section .hotkey-status')).toHaveText(
    [repeated, '可用', repeated, '!<b>截图</b>', '可用', '可用', '可用', '可用'], // prettier-ignore
  );

  // The page doesn't get a registered key, but may be waiting for it.
  await page.evaluate(() => {
    startHotkeyCapture('volumeDown', 'global');
    // While a key is being captured, a registered combination arrives only by way of the host. It
    // has to become the new binding, shown as `Ctrl + Alt + Left`, and not skip back a track.
    (window as any).pressGlobal({ action: 'prevTrack' });
  });
  await expect(page.locator('[data-hotkey-bind="global"][data-hotkey-action="volumeDown"]')).toHaveText(
    'Ctrl + Alt + Left',
  );
  expect(await calls(page)).toEqual([]);
});

test('immersive mode gives back what it has changed, and stores nothing of it', async ({ page }) => {
  await openModes(page);
  const seen = await page.evaluate(() => {
    // The four values that immersive mode may change or has to give back. Read live, while the
    // checks of storage below read what would survive a restart.
    const state = () => [fx.shelf, shelfPinnedOpen, fx.particleLyrics, controlsAutoHide];
    setShelfMode('side');
    setParticleLyricsSilently(false);
    setShelfPinnedOpen(true, true);
    const before = state();
    toggleFxPanel();
    setImmersiveMode(true);
    // Entering twice must not take the immersive state for the one to return to.
    setImmersiveMode(true);
    const inside = [...state(), document.getElementById('fx-panel')!.matches('.peek, .closing')];
    // Saving from inside must store the user's own value, `false`, although the lyrics are on at
    // that moment. The automatic hiding of the controls isn't stored at all.
    saveLyricLayout({ user: true });
    const { particleLyrics } = readSavedLyricLayout();
    const kept = [particleLyrics, localStorage.getItem('vorlane-controls-auto-hide-v1')];
    toggleImmersiveMode();
    const after = state();

    // The right button brings the shelf for the time being.
    setShelfMode('off');
    setImmersiveMode(true);
    setShelfMode('side');
    setShelfPinnedOpen(true, true);
    setImmersiveMode(false);
    return { before, inside, kept, after, last: state() };
  });
  expect(seen).toEqual({
    before: ['side', true, false, false],
    inside: ['side', true, true, true, false],
    kept: [false, null],
    after: ['side', true, false, false],
    last: ['off', false, false, false],
  });
  await expect(page.locator('#immersive-btn')).toHaveAttribute('aria-pressed', 'false');
});

test('the shelf lets go of what held it open when it changes its place', async ({ page }) => {
  await openModes(page);
  const seen = await page.evaluate(() => {
    // Reads the saved layout and not the live one, so each setter has to save before it returns.
    const saved = () => {
      const { shelf, shelfPinnedOpen, shelfPresence, shelfAngleY } = readSavedLyricLayout();
      return [shelf, shelfPinnedOpen, shelfPresence, shelfAngleY];
    };
    setShelfPresence('always');
    setShelfPinnedOpen(true, true);
    // The new place releases the pin, both live and saved, but keeps the presence `always`.
    // Turning the shelf off sets that back to `auto` as well.
    setShelfMode('stage');
    const stage = [...saved(), shelfPinnedOpen];
    setShelfMode('off');
    const off = saved();
    // An unknown mode ends up as `side`.
    setShelfMode('anywhere');
    // An angle set by hand gives way to the default of the chosen camera mode, -15 for `static`,
    // in the saved layout and on the slider alike.
    Object.assign(fx, { shelfAngleY: 20, shelfAngleYManual: true });
    setShelfCameraMode('static');
    const angle = (document.getElementById('fx-shelfangle') as HTMLInputElement).value;
    // The short form is spelled out and put in lower case, `#aabbcc`; the panel shows it in
    // capitals.
    setShelfAccentColor('#ABC');
    // The value `head` is turned into `gesture`, which also starts the gesture control.
    setCamMode('head');
    return { stage, off, last: saved(), angle, color: fx.shelfAccentColor, cam: readSavedLyricLayout().cam };
  });
  expect(seen).toEqual({
    stage: ['stage', false, 'always', -11, false],
    off: ['off', false, 'auto', -11],
    last: ['side', false, 'auto', -15],
    angle: '-15',
    color: '#aabbcc',
    cam: 'gesture',
  });
  expect(await calls(page)).toEqual(['startGestureControl']);
  await expect(page.locator('#shelf-presence-seg .active')).toHaveText('自动隐藏');
  await expect(page.locator('#shelf-accent-value')).toHaveText('#AABBCC');
});

test('power settings count at once, and each preset has its own controls', async ({ page }) => {
  await openModes(page);
  const seen = await page.evaluate(() => {
    const trims: unknown[] = [];
    (window as any).trimRuntimeCaches = (label: string, aggressive: boolean) => trims.push([label, aggressive]);
    const ratio = renderer.getPixelRatio();
    setPerformanceQualityMode('ultra');
    const sharper = renderer.getPixelRatio() > ratio;
    // Called in the foreground, this must not trim. The same call in deep background trims at
    // once, so exactly one entry is expected.
    setPerformanceBackgroundMode('release');
    (window as any).isDeepBackgroundMode = () => true;
    setPerformanceBackgroundMode('release');
    (window as any).isDeepBackgroundMode = () => false;
    // Values as they might come from a loaded setting. `updateFxInputs` brings them into order:
    // the flag decides the background mode, `keep`, the unknown quality becomes `eco`, and the
    // spaces around 60 go.
    Object.assign(fx, { liveBackgroundKeep: true, performanceQuality: 'best', foregroundFpsMode: ' 60 ' });
    updateFxInputs();
    const { performanceBackground, performanceQuality, foregroundFpsMode } = fx;

    const shown = (preset: number) => {
      setPreset(preset, { silent: true });
      const ids = [
        'fx-sonicamp',
        't-sonicAudioAutoTrack',
        'fx-sonicwegain',
        'sonic-workshop-theme-seg',
        'fx-lyricbgadapt',
      ];
      // A control counts as shown if neither it nor anything around it carries the hiding class.
      return ids.filter(id => !document.getElementById(id)!.closest('.fx-sonic-hidden'));
    };
    return {
      trims,
      sharper,
      settings: [performanceBackground, performanceQuality, foregroundFpsMode],
      presets: [0, 7, 8].map(shown),
    };
  });
  expect(seen).toEqual({
    trims: [['performance-release', true]],
    sharper: true,
    settings: ['keep', 'eco', '60'],
    presets: [
      ['fx-lyricbgadapt'],
      ['fx-sonicamp', 't-sonicAudioAutoTrack', 'fx-lyricbgadapt'],
      ['fx-sonicwegain', 'sonic-workshop-theme-seg', 'fx-lyricbgadapt'],
    ],
  });
  await expect(page.locator('#t-liveBackgroundKeep')).toHaveClass(/\bon\b/);
  await expect(page.locator('#foreground-fps-seg [aria-pressed="true"]')).toHaveText('60');
});

test('the cache panel shows what the desktop host says, and keeps it when the next answer fails', async ({ page }) => {
  await openModes(page);
  const text = (id: string) => page.locator(`#cache-storage-${id}`);
  // There is no host yet, so the panel has to give the reason instead of staying empty.
  await expect(text('total')).toHaveText('读取失败');
  await expect(text('note')).toHaveText('缓存设置不可用：仅桌面版支持本地缓存路径设置');
  await expect(text('lyrics-path')).toHaveText('—');

  await page.evaluate(async () => {
    let rootPath = 'D:\\Cache';
    // Built anew on each call from the current `rootPath`, so the host's answers change once a
    // directory has been chosen. `activeChromiumPath` stays, as the running browser can't move its
    // cache.
    const answer = () => ({
      ok: true,
      settings: { rootPath, chromiumPath: `${rootPath}\\new`, activeChromiumPath: 'D:\\Cache\\web', restartRequired: rootPath !== 'D:\\Cache' }, // prettier-ignore
      usage: {
        totalManagedBytes: 5 * 2 ** 30,
        lyricsBytes: 1536,
        chromiumBytes: 150 * 2 ** 20,
        beatmapsBytes: 2 ** 20,
      },
    });
    const host = {
      getCacheSettings: async () => answer(),
      chooseCacheDirectory: async () => ({ ok: true, canceled: false, rootPath: 'E:\\Music' }),
      // Sets the path first and answers after it, so the reply already holds the new directory.
      setCacheSettings: async (wish: { rootPath: string }) => ((rootPath = wish.rootPath), answer()),
    };
    // Added to a running page: the refresh has to look for the host when it is called and not only
    // at the start.
    Object.assign(window, { desktopWindow: host });
    await refreshVorlaneCacheSettings();
  });
  // Sizes go by steps of 1024. 1536 bytes are 1.5 KB, shown rounded as 2 KB; megabytes have a
  // decimal at 1.0 but none at 150. The wallpaper size is missing from the answer and counts as 0.
  await expect(text('total')).toHaveText('已占用 5.0 GB');
  await expect(text('lyrics-size')).toHaveText('2 KB');
  await expect(text('chromium-size')).toHaveText('150 MB');
  await expect(text('beatmaps-size')).toHaveText('1.0 MB');
  await expect(text('wallpaper-size')).toHaveText('0 B');
  await expect(text('userdata-path')).toHaveText('系统安全数据目录');
  await expect(text('restart')).toHaveJSProperty('hidden', true);

  await page.evaluate(() => chooseVorlaneCacheRoot());
  await expect(text('root')).toHaveText('E:\\Music');
  // The path in use, not the coming one, is shown until the restart that the now visible notice
  // asks for.
  await expect(text('chromium-path')).toHaveText('D:\\Cache\\web');
  await expect(text('restart')).toHaveJSProperty('hidden', false);

  await page.evaluate(() => {
    (window as any).desktopWindow.getCacheSettings = async () => Promise.reject(new Error('磁盘忙'));
    return refreshVorlaneCacheSettings();
  });
  await expect(text('note')).toHaveText('缓存设置不可用：磁盘忙');
  // The failed answer only changes the note. The paths known from the last good one stay in place.
  await expect(text('root')).toHaveText('E:\\Music');
});
