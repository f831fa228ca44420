/*
 * Checks the settings console: its controls, search, keyboard, undo history, snapshots and layout.
 * openConsole answers API requests with an empty object, opens the player, switches to the user's
 * preset and shows the panel. The tests then press controls or call the page's globals, and
 * compare fx, fxConsoleHistory and the panel's elements with what is expected. A second
 * openConsole in the same test loads the page anew, which shows what has been stored. Where a call
 * would reach the desktop host or the player, a stub on window takes its place.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer, type PlayerOptions } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

async function openConsole(page: Page, options: PlayerOptions = {}) {
  // The route has to stand before the page is opened, or the requests made while it loads would
  // miss it.
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' }, ...options });
  await page.evaluate(() => {
    switchPlaybackVisualToNadri(); // from the home screen's preset to the user's
    toggleFxPanel();
  });
}

test('every control changes its setting; undo, redo and a reload know it', async ({ page }) => {
  await openConsole(page);
  const faults = await page.evaluate(async () => {
    // Without a camera, the gestures would turn themselves off again some time later.
    (window as any).startGestureControl = () => {};
    // Some settings are only for the desktop.
    (window as any).desktopWindow = { isDesktop: true };
    // A timer of 1 ms lets pending promises finish, so that the state and the history are read
    // after the control's work is done.
    const settled = () => new Promise(resolve => setTimeout(resolve, 1));
    // As text, two states can be compared with a plain ===.
    const state = () => JSON.stringify(captureFxConsoleState());
    const faults: string[] = [];
    for (const { element, title, history } of fxConsoleRegistry) {
      // One never turns on, one only opens a panel; two belong to the full-desktop mode, which undo leaves alone.
      const apart = ['浮空粒子层', '频谱面板', '24 30 60', '壁纸透明度'];
      if (!history || apart.includes(title)) continue;
      const before = state();
      const input = element.querySelector<HTMLInputElement>('input');
      if (input) {
        // The events come in the order of a real drag: pointerdown, input, change. A slider goes
        // to its minimum, or to its maximum if it already stands there, so its value is sure to
        // change.
        input.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
        if (input.type === 'color') input.value = '#123456';
        else input.value = input.value === input.min ? input.max : input.min;
        input.dispatchEvent(new Event('input', { bubbles: true }));
        input.dispatchEvent(new Event('change', { bubbles: true }));
      } else {
        // Of the archives' buttons only one changes settings.
        const pressed = title === '用户存档' ? '[onclick^="apply"]' : 'button, .preset-card';
        // Pressing the active choice would change nothing, so another one is preferred. If none is
        // left the first must do, and a control without buttons is clicked itself.
        const choices = [...element.querySelectorAll<HTMLElement>(pressed)];
        // A shelf that's off has no presence to set.
        (choices.find(choice => !choice.matches('.active, [data-shelf="off"]')) ?? choices[0] ?? element).click();
      }
      await settled();
      const changed = state();
      if (changed === before) faults.push(`${title} changes nothing`);
      // One press must leave exactly one step: none couldn't be undone, and two would need undo
      // twice.
      if (fxConsoleHistory.length !== 1) faults.push(`${title} leaves ${fxConsoleHistory.length} steps`);
      undoFxConsoleHistory();
      await settled();
      if (state() !== before) faults.push(`${title} isn't undone`);
      redoFxConsoleHistory();
      await settled();
      if (state() !== changed) faults.push(`${title} isn't made again`);
      // Without this the next control would find the old steps and fail the count of 1. The
      // setting itself stays changed, so each control starts from what the previous ones have
      // left.
      fxConsoleHistory = [];
    }
    return faults;
  });
  expect(faults).toEqual([]);

  // The loop passed over this setting, so it's changed here by itself to see whether it also
  // survives the reload.
  await page.locator('#fx-wallpaperopacity').evaluate((input: HTMLInputElement) => {
    input.value = '0.5';
    input.dispatchEvent(new Event('input'));
  });
  const settings = () =>
    page.evaluate(() => {
      // The local fx comes from the captured state and hides the global one, hence window.fx for
      // the live opacity. The camera's keys are dropped, so its place plays no part in the
      // comparison.
      const { fx, ...preferences } = captureFxConsoleState();
      for (const key of Object.keys(fx)) if (isCameraArchiveKey(key)) delete fx[key];
      return { ...fx, ...preferences, wallpaperOpacity: window.fx.wallpaperOpacity };
    });
  const left = await settings();
  await openConsole(page);
  expect(await settings()).toEqual(left);
  expect(left.wallpaperOpacity).toBe(0.5);
});

test('the console holds every control once, in its group', async ({ page }) => {
  const warnings: string[] = [];
  // Listens before the page is opened, as the console reports its leftover controls while it's
  // being set up.
  page.on('console', message => message.type() === 'warning' && warnings.push(message.text()));
  await openConsole(page);
  expect(warnings.filter(text => text.includes('[FxConsole]'))).toEqual(['[FxConsole] residual controls: 2']);
  const found = await page.evaluate(() => {
    // Setting the panel in order a second time must not double anything, which the counts below
    // would show.
    organizeFxPanel();
    const placed = FX_CONSOLE_LAYOUT.flatMap(tab => tab.groups.flatMap(group => group.items)).length;
    const strays = fxConsoleRegistry.filter(entry => entry.group === 'other').map(entry => entry.title);
    // Counts the open groups of each tab; each of the six starts with exactly one.
    const open = [...document.querySelectorAll('.fx-tab-page')].map(tab => tab.querySelectorAll('.open').length);
    const children = [...document.getElementById('fx-panel')!.children].map(child => child.className);
    const unnamed = [...document.querySelectorAll('#fx-panel .fx-slider label')].filter(label => !label.textContent);
    return { placed, strays, open, children, unnamed: unnamed.length };
  });
  // The two strays are the same two controls that the warning above counts: they're in no group of
  // the layout.
  expect(found).toEqual({
    placed: 183,
    strays: ['24 30 60', '壁纸透明度'],
    open: [1, 1, 1, 1, 1, 1],
    children: ['fx-head', 'fx-console-toolbar', 'fx-tab-page active', ...Array(5).fill('fx-tab-page')],
    unnamed: 0,
  });
});

test('search finds a control by any of its names and leads there', async ({ page }) => {
  await openConsole(page);
  const search = page.locator('#fx-console-search');
  const titles = page.locator('.fx-console-search-result b');
  // Other names lead to the Chinese titles as well: English words, a term written without its
  // hyphen, capitals, or the name of one of the fonts.
  for (const [query, title] of [
    ['lyrics colour', '歌词颜色'],
    ['subbass', '中心低频'],
    ['VSYNC', '前台帧率上限'],
    ['石印宋', '歌词字体'],
  ]) {
    await search.fill(query);
    await expect(titles.first()).toHaveText(title);
  }
  await search.fill('歌词');
  await expect(titles).toHaveCount(18);
  // The query has 43 characters: the tag's 3 and 40 more. The message quotes the first 30, so 27
  // remain after the tag, which must show as text and not act as markup.
  await search.fill(`<b>${'没有'.repeat(20)}`);
  await expect(page.locator('#fx-console-search-results')).toHaveText(`没有找到“<b>${'没有'.repeat(14).slice(0, 27)}”`);
  // Separators alone count as an empty query, so the list is hidden instead of reporting that
  // nothing was found.
  await search.fill(' -_./ ');
  await expect(page.locator('#fx-console-search-results')).toBeHidden();

  // Enter takes the first result: its tab is chosen, the control is scrolled into view, marked and
  // given the focus, so that the keyboard can go on from there.
  await search.fill('译文字号');
  await search.press('Enter');
  await expect(page.locator('#fx-lyrictranslationscale')).toBeFocused();
  await expect(page.locator('#fx-lyrictranslationscale')).toBeInViewport();
  await expect(page.locator('.fx-search-hit label')).toHaveText('译文字号');
  await expect(page.locator('#fx-console-tab-lyrics')).toHaveAttribute('aria-selected', 'true');

  // Escape closes the innermost thing only.
  await page.locator('#fx-console-history-toggle').click();
  await page.keyboard.press('Escape');
  await expect(page.locator('#fx-console-history')).toBeHidden();
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
});

test('the console works from the keyboard, and its keys stay in it', async ({ page }) => {
  await openConsole(page);
  await page.evaluate(() => {
    toggleFxPanel(false);
    (window as any).strayed = [];
    for (const name of ['nextTrack', 'prevTrack', 'goHome', 'togglePlay'] as const) {
      // Stands in for the player's actions, so that a key which gets past the console leaves its
      // trace in `strayed`.
      (window as any)[name] = () => (window as any).strayed.push(name);
    }
  });
  // The console has been closed above; P opens it again, and Tab then starts at its head.
  await page.keyboard.press('p');
  await page.keyboard.press('Tab');
  await expect(page.locator('#hotkey-settings-btn')).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(page.locator('#fx-console-search')).toBeFocused();
  await page.locator('#fx-console-tab-home').focus();
  // Each key starts from the tab that the previous one has left, so the order of the list matters:
  // left from the first tab comes round to the last, and right from the last to the first.
  const shown = () => page.evaluate(() => fxPanelTab);
  for (const [key, tab] of [
    ['ArrowLeft', 'system'],
    ['ArrowRight', 'home'],
    ['End', 'system'],
    ['Home', 'home'],
    ['ArrowRight', 'interface'],
    ['ArrowRight', 'lyrics'],
  ]) {
    await page.keyboard.press(key);
    expect(await shown()).toBe(tab);
  }
  await page.evaluate(() => fxConsoleFocusEntry(fxConsoleRegistry.find(({ title }) => title === '歌词上下浮动')!));
  const toggle = page.getByRole('switch', { name: '歌词上下浮动' });
  await expect(toggle).toBeFocused();
  await page.keyboard.press('Space');
  await expect(toggle).toHaveAttribute('aria-checked', 'false');
  // An empty list shows that neither Space on the switch nor the arrows, Home and End on the tabs
  // have also reached the player.
  expect(await page.evaluate(() => [fx.lyricVerticalFloat, (window as any).strayed])).toEqual([false, []]);
  // Nothing smaller is open inside the console now, so Escape closes the console itself, even from
  // a slider.
  await page.locator('#fx-lyricedgefade').press('Escape');
  await expect(page.locator('#fx-panel')).not.toHaveClass(/peek/);
});

test('a tab comes back where it was left', async ({ page }) => {
  await openConsole(page);
  const scroll = (tab: string, top?: number) =>
    page.evaluate(
      async ([tab, top]) => {
        setFxPanelTab(tab);
        // The first callback still runs before the tab has been painted, the second one after it.
        // Only then is the scroll position read.
        await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)));
        const panel = document.getElementById('fx-panel')!;
        if (top != null) panel.scrollTop = top;
        return panel.scrollTop;
      },
      [tab, top] as const,
    );
  await scroll('lyrics', 120);
  expect(await scroll('system')).toBe(0);
  expect(await scroll('lyrics')).toBe(120);
  // An unknown tab falls back to home instead of leaving the panel empty.
  expect(await scroll('nowhere')).toBe(0);
  expect(await page.evaluate(() => fxPanelTab)).toBe('home');
});

test('sliders show what they hold and carry along what depends on them', async ({ page }) => {
  await openConsole(page);
  // Moves a slider as a user would and returns the text beside it.
  const move = (id: string, value: number) =>
    page.locator(`#${id}`).evaluate((slider: HTMLInputElement, value) => {
      slider.value = String(value);
      slider.dispatchEvent(new Event('input', { bubbles: true }));
      return slider.parentElement!.querySelector('output')!.textContent;
    }, value);
  // Each slider has its own notation. At 0.75 the cover's grid shows 0.75 × 119 = 89.25, rounded
  // to 89; the spacing needs three decimals, the weight none.
  for (const [id, value, text] of [
    ['fx-coverres', 0.75, '89x89'],
    ['fx-coverres', 1, '119x119'],
    ['fx-lyricspacing', -0.04, '-0.040'],
    ['fx-intensity', 1.6, '1.60'],
    ['fx-lyricweight', 650, '650'],
    ['fx-lyriccustomlines', 4, '4'],
    ['fx-bgopacity', 0.5, '0.50'],
    ['fx-shelfangle', 12, '12'],
  ] as const) {
    expect(await move(id, value), id).toBe(text);
  }
  // Three of the moves above carry a second setting along: a line count makes the lyrics 'custom',
  // an opacity does the same for the background, and an angle counts as set by hand.
  const { lyricDisplayMode, backgroundColorMode, shelfAngleYManual } = await page.evaluate(() => fx);
  expect({ lyricDisplayMode, backgroundColorMode, shelfAngleYManual }).toEqual({
    lyricDisplayMode: 'custom',
    backgroundColorMode: 'custom',
    shelfAngleYManual: true,
  });
  await expect(page.locator('#lyric-display-mode-seg .active')).toHaveText('自定');

  const shown = await page.evaluate(() => {
    // setRange only shows a value. The slider brings it into its own range and step, 3 lines
    // giving 4 and a glow of 1.2 giving 0.85, while the setting in fx keeps its 0.28.
    const text = (id: string, value: unknown) => {
      setRange(id, value);
      return document.querySelector(`#${id} + output`)!.textContent;
    };
    return [text('fx-lyriccustomlines', 3), text('fx-sonicamp', 42.6), text('fx-lyricglow', 1.2), fx.lyricGlowStrength];
  });
  expect(shown).toEqual(['4', '43', '0.85', 0.28]);

  // Back to the default: the angle to that of its camera, the lines without a change of their mode, and the cover's light
  // to the background.
  await page.evaluate(() => {
    // Both modes are set before the resets, as the outcome hangs on them: the static camera's
    // angle is -15, and 'dual' must remain although the line count goes back to 10.
    fx.lyricDisplayMode = 'dual';
    fx.shelfCameraMode = 'static';
    for (const id of ['fx-shelfangle', 'fx-lyriccustomlines', 'fx-bgopacity']) {
      document.querySelector<HTMLElement>(`#${id} ~ .fx-reset-one`)!.click();
    }
  });
  const reset = await page.evaluate(() => fx);
  expect(reset).toMatchObject({ shelfAngleY: -15, shelfAngleYManual: false, lyricCustomLineCount: 10 });
  expect(reset).toMatchObject({ lyricDisplayMode: 'dual', backgroundColorMode: 'cover', backgroundColorCustom: false });
});

test('the end of the band stays where its start has pushed it, also after a reload', async ({ page }) => {
  await openConsole(page);
  const band = () => page.evaluate(() => [fx.sonicAudioBandStart, fx.sonicAudioBandEnd]);
  // A start of 300 pushes the end to 301, as the band can't be empty. When the start goes back to
  // 20, the end stays: it isn't drawn back to where it was.
  for (const start of ['300', '20']) {
    await page.locator('#fx-sonicaudiobandstart').evaluate((slider: HTMLInputElement, start) => {
      slider.value = start;
      slider.dispatchEvent(new Event('input'));
    }, start);
  }
  expect(await band()).toEqual([20, 301]);
  await openConsole(page);
  expect(await band()).toEqual([20, 301]);
});

test('undo joins one drag, names what was pressed and goes back as far as asked', async ({ page }) => {
  await openConsole(page);
  await page.evaluate(() => setFxPanelTab('motion'));
  const rows = () =>
    page.evaluate(() => fxConsoleHistory.map(({ label, detail }) => (detail ? `${label}: ${detail}` : label)));
  const intensity = page.locator('#fx-intensity');
  // Three steps of the arrow key, close together however busy the machine.
  await intensity.evaluate(async (slider: HTMLInputElement) => {
    // stepUp changes the value without firing any event, so input and change are sent by hand.
    // Three steps of 0.01 lead from 0.85 to 0.88 and must come out as a single entry.
    for (let i = 0; i < 3; i++) {
      slider.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }));
      slider.stepUp();
      slider.dispatchEvent(new Event('input', { bubbles: true }));
      slider.dispatchEvent(new Event('change', { bubbles: true }));
      // Lets promise callbacks run between two presses without giving time for a timer, so a pause
      // can't split the steps.
      await Promise.resolve();
    }
  });
  expect(await rows()).toEqual(['律动强度: 0.85 → 0.88']);
  // The field still turns from the last drag: no part of any step.
  await page.evaluate(() => (particles.rotation.y = 0.3));
  await page.locator('#t-cinema').click();
  await page.evaluate(() => setFxPanelTab('lyrics'));
  await page.locator('#lyric-display-mode-seg').getByText('单行').click();
  await page.locator('#fx-lyriccustomlines ~ .fx-reset-one').click();
  // The reset of the line count adds no row of its own, and the turned field appears in none.
  expect(await rows()).toEqual([
    '律动强度: 0.85 → 0.88',
    '电影镜头开关: 开启 → 关闭',
    '歌词行数 · 单行: cinema → single',
  ]);

  await page.locator('#fx-console-history-toggle').click();
  const list = page.locator('.fx-console-history-row');
  await expect(list.getByRole('button')).toHaveText(['撤销', '撤销至此项前', '撤销至此项前']);
  // Set past the history, as something that changed in the meantime. Undo may only put back what
  // its own steps have changed, so this 2 has to survive.
  await page.evaluate(() => (fx.speed = 2));
  // The newest step stands first, so the second row is the cinema switch. Undoing to before it
  // takes back two steps at once and leaves the intensity's row.
  await list.nth(1).getByRole('button').click();
  await expect(list).toHaveCount(1);
  const { cinema, lyricDisplayMode, intensity: strength, speed } = await page.evaluate(() => fx);
  expect({ cinema, lyricDisplayMode, strength, speed }).toEqual({
    cinema: true,
    lyricDisplayMode: 'cinema',
    strength: 0.88,
    speed: 2,
  });
  await page.locator('#fx-console-undo').click();
  await expect(page.locator('#fx-console-undo')).toBeDisabled();
  await expect(intensity).toHaveValue('0.85');
});

test('undo knows a colour that was dragged, typed or picked in the colour lab', async ({ page }) => {
  await openConsole(page, { held: true });
  const records = () => page.evaluate(() => fxConsoleHistory.map(({ label }) => label));
  await page.evaluate(() => fxConsoleFocusEntry(fxConsoleRegistry.find(({ title }) => title === '界面高亮')!));
  await page.locator('#ui-accent-value').click();
  await page.clock.runFor(50);
  const field = (await page.locator('#color-lab-sv').boundingBox())!;
  await page.mouse.move(field.x + 20, field.y + 20);
  await page.mouse.down();
  await page.mouse.move(field.x + 200, field.y + 60, { steps: 5 });
  await page.mouse.up();
  // Press, five moves and release make a single step.
  expect(await records()).toEqual(['界面高亮']);
  // After this pause the next colour counts as a step of its own; the console must still be open
  // by then.
  await page.clock.runFor(700);
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
  await page.locator('#color-lab-hex').fill('#12AB34');
  await page.locator('#color-lab-hex').press('Enter');
  expect(await records()).toEqual(['界面高亮', '界面高亮']);
  await page.clock.runFor(700);
  await page.locator('#color-lab-presets button').first().click();
  expect(await records()).toHaveLength(3);

  // The clock has to move a little after each undo, since time stands still in this page
  // otherwise.
  const undo = async () => {
    await page.evaluate(() => undoFxConsoleHistory());
    await page.clock.runFor(20);
    return page.evaluate(() => fx.uiAccentColor);
  };
  expect(await undo()).toBe('#12ab34');
  // The dragged colour depends on the size of the field, so it's enough that this isn't the first
  // colour yet. White comes only with the third undo, in the reverse order of the choices.
  expect(await undo()).not.toBe('#ffffff');
  expect(await undo()).toBe('#ffffff');
});

test("undoing a setting doesn't make the start-up preview the user's preset", async ({ page }) => {
  await openConsole(page);
  const kept = await page.evaluate(async () => {
    // The saved preset 4 is the user's own; 5 is merely shown, without being saved, as a start-up
    // preview would be. Undoing the edge switch must leave 5 on show and 4 as the user's choice,
    // in memory and in storage.
    setPreset(4, { silent: true });
    setPreset(5, { silent: true, noSave: true });
    startupVisualPreviewActive = true;
    document.getElementById('t-edge')!.click();
    await new Promise(resolve => setTimeout(resolve, 5));
    undoFxConsoleHistory();
    return [fx.edge, fx.preset, playbackVisualPreset, readSavedLyricLayout().preset];
  });
  expect(kept).toEqual([false, 5, 4, 4]);
});

test('the defaults come back, but for the choice of shelf', async ({ page }) => {
  await openConsole(page);
  const left = await page.evaluate(() => {
    const seen: number[][] = [];
    setPreset(7, { silent: true });
    // Notes each change of preset that is reported, so the reset from 7 to 0 can be seen to be
    // told exactly once.
    Object.assign(VorlaneSonicHalmerisk, { onPresetChange: (from: number, to: number) => seen.push([from, to]) });
    Object.assign(fx, { shelf: 'stage', shelfCameraMode: 'static', speed: 2, desktopLyrics: true });
    // The host frees memory by settings of its own, which follow.
    const intervals: number[] = [];
    (window as any).configureMemoryReductFromFx = () => intervals.push(fx.memorySystemIntervalMin);
    saveUserFxArchive(0);
    // The 90 is set twice, so that both the archive and the reset have something to bring back to
    // 30. The host must be told each time, and not before the setting has its new value.
    fx.memorySystemIntervalMin = 90;
    applyUserFxArchive(0);
    fx.memorySystemIntervalMin = 90;
    // The scene follows at once.
    fx.backCover = shelfPinnedOpen = aiDepthShown = true;
    createBackCoverLayer();
    // A depth image, the pinned shelf and the back cover are all present before the reset, so that
    // their absence afterwards means something.
    setCoverDepthCache('estimated', new ImageData(1, 1), false);
    resetFx();
    const scene = [backCoverGroup, shelfPinnedOpen, Object.keys(coverDepthCache)];
    // Reads what has been stored and not the live fx, which shows that the reset outlasts a
    // restart. The shelf and its camera stay as chosen, and the angle goes to -15, the static
    // camera's.
    const { shelf, shelfCameraMode, shelfAngleY, speed, desktopLyrics, preset } = readSavedLyricLayout();
    return { seen, intervals, scene, shelf, shelfCameraMode, shelfAngleY, speed, desktopLyrics, preset };
  });
  expect(left).toEqual({
    seen: [[7, 0]],
    intervals: [30, 30],
    scene: [null, false, []],
    shelf: 'stage',
    shelfCameraMode: 'static',
    shelfAngleY: -15,
    speed: 1,
    desktopLyrics: false,
    preset: 0,
  });
});

test('the full-desktop switch shows what the host has answered, and only the last word', async ({ page }) => {
  await openConsole(page);
  const toast = page.locator('#toast');
  const toggle = () => page.evaluate(() => toggleWallpaperModeFromUi());
  // Outside the desktop app there's no host to say yes, so the switch has to report failure and
  // stay off instead of showing what was asked for.
  expect(await toggle()).toMatchObject({ ok: false, enabled: false });
  await expect(toast).toHaveText('完整桌面模式启动失败：无法进入完整桌面模式');
  await expect(page.locator('#t-wallpaperMode')).not.toHaveClass(/\bon\b/);
  await page.locator('#t-desktopLyrics').dispatchEvent('click');
  await expect(toast).toHaveText('桌面版才支持桌面歌词');
  expect(await page.evaluate(() => fx.desktopLyrics)).toBe(false);

  // A system without support gets an error and a message of its own.
  await page.evaluate(() => (desktopWallpaperRuntimeState.supported = false));
  expect(await toggle()).toMatchObject({ error: 'WALLPAPER_PLATFORM_UNSUPPORTED' });
  await expect(toast).toHaveText('当前系统不支持桌面壁纸模式');

  await page.evaluate(async () => {
    desktopWallpaperRuntimeState.supported = true;
    showToast('');
    // An answer marked as stale has been overtaken by a later request. It must not raise a
    // message, so the toast that was emptied just before has to stay empty.
    (window as any).applyWallpaperModeState = async () => ({ ok: false, enabled: false, rendererStale: true });
    await toggleWallpaperModeFromUi();
  });
  await expect(toast).toHaveText('');

  const told = await page.evaluate(() => {
    const opacities: number[] = [];
    // Records what the host would be told: the reset has to send the default of 1, and only once.
    (window as any).pushWallpaperState = () => opacities.push(fx.wallpaperOpacity);
    fx.wallpaperOpacity = 0.5;
    document.querySelector<HTMLElement>('#fx-wallpaperopacity ~ .fx-reset-one')!.click();
    return opacities;
  });
  expect(told).toEqual([1]);
});

test('a snapshot is complete and in range, whatever it is read from', async ({ page }) => {
  await openConsole(page);
  const read = await page.evaluate(() => {
    // An empty object must still give a complete snapshot, filled with the defaults.
    const empty = normalizeFxArchiveSnapshot({})!;
    const odd = normalizeFxArchiveSnapshot({
      preset: 3,
      intensity: null,
      speed: 'fast',
      lyricWeight: 733.5,
      lyricColor: 'red',
      uiAccentColor: 'red',
      homeAccentColor: '#ABC',
      foregroundFpsMode: 'adaptive',
      lyricTextureClarity: 1.5,
      desktopLyricsFps: 50,
      shelf: 'off',
      shelfPresence: 'always',
      cameraFreeFov: 90,
      wallpaperOpacity: 0.5,
    })!;
    return {
      none: [normalizeFxArchiveSnapshot(null), applyFxArchiveSnapshot('text')],
      size: Object.keys(empty).length,
      moved: Object.keys(empty).indexOf('lyricTextureClarity') - Object.keys(empty).indexOf('lyricWeight'),
      empty,
      odd,
    };
  });
  expect(read.none).toEqual([null, false]);
  // Only null and text are refused as a whole. The count fixes the complete set of keys, and the
  // difference of 1 says that lyricTextureClarity comes directly after lyricWeight.
  expect([read.size, read.moved]).toEqual([206, 1]);
  expect(read.empty).toMatchObject({
    intensity: 0.85,
    coverResolution: 1,
    performanceBackground: 'auto',
    shelfMergeCollections: false,
    sonicWorkshopCoolColorMode: 'cover',
    cameraViewSaved: false,
    visualRotationSaved: false,
  });
  // null counts as missing and not as 0, and words in place of numbers or colours give the
  // default. 733.5 is within range and stays unrounded, #ABC is written out, a clarity of 1.5
  // becomes 4, 50 frames become 60, and a fov of 90 is cut to 72. A single camera value is enough
  // to make cameraViewSaved true.
  expect(read.odd).toMatchObject({
    preset: 5,
    intensity: 0.85,
    speed: 1,
    lyricWeight: 733.5,
    lyricColor: '#a9b8c8',
    uiAccentColor: '#ffffff',
    homeAccentColor: '#aabbcc',
    foregroundFpsMode: 'vsync',
    lyricTextureClarity: 4,
    desktopLyricsFps: 60,
    shelfPresence: 'auto',
    cameraViewSaved: true,
    cameraFreeFov: 72,
  });
  // This setting isn't part of a snapshot, so applying an archive can't change it.
  expect(read.odd).not.toHaveProperty('wallpaperOpacity');
});

test.describe('with a finger', () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true });

  test('a tap beside the console or on its launcher closes it', async ({ page }) => {
    await openConsole(page);
    const panel = page.locator('#fx-panel');
    const launcher = page.locator('#fx-fab');
    // The search field stands at the same place, and makes way.
    const pressed = await page.evaluate(() => {
      document.getElementById('search-area')!.classList.add('peek');
      return getComputedStyle(document.getElementById('search-input')!).pointerEvents;
    });
    expect(pressed).toBe('none');
    // The launcher closes the open console and opens it again, so each tap must count exactly
    // once.
    await launcher.tap();
    await expect(panel).not.toHaveClass(/peek/);
    await launcher.tap();
    await expect(panel).toHaveClass(/peek/);
    // A tap inside the console must not be taken for one beside it.
    await page.locator('#preset-grid .preset-card').last().tap();
    await expect(panel).toHaveClass(/peek/);
    await page.touchscreen.tap(60, 662);
    await expect(panel).not.toHaveClass(/peek/);
  });
});

test('a short window leaves the console room for its settings', async ({ page }) => {
  await page.setViewportSize({ width: 844, height: 390 });
  await openConsole(page);
  await page.locator('#fx-panel').hover();
  await page.mouse.wheel(0, 150);
  // A ratio of 1 asks for the whole card to be visible after scrolling, not just its edge.
  await expect(page.locator('#preset-grid > *').first()).toBeInViewport({ ratio: 1 });
  const shown = await page.locator('#fx-panel').boundingBox();
  expect(shown!.height).toBeGreaterThan(240);
});

test('the picture stands in the middle of the room beside the open console', async ({ page }) => {
  await openConsole(page);
  const places = await page.evaluate(async () => {
    // With animate emptied, only the calls below move the picture, and their number is known.
    window.animate = () => {};
    const middle = () => {
      // The picture gives way gradually, so 120 frames let it come to rest before it's measured.
      for (let frame = 0; frame < 120; frame++) makeRoomForConsole();
      // Projects a point straight ahead of the camera; its x runs from -1 to 1 and is turned into
      // pixels of the window.
      const ahead = new THREE.Vector3(0, 0, -5).applyMatrix4(camera.matrixWorld).project(camera);
      return Math.round(((ahead.x + 1) / 2) * innerWidth);
    };
    const beside = middle();
    toggleFxPanel(false);
    await Promise.resolve(); // whoever watches the console hears of it
    return { beside, alone: middle() };
  });
  // The open console takes 412 of the 1280 pixels, so the middle of the rest is at 434. Once it's
  // closed, the picture has to return to the window's middle at 640.
  expect(places).toEqual({ beside: (1280 - 412) / 2, alone: 640 });
});
