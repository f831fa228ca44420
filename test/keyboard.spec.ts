/*
 * Tests where the focus goes and what Escape, Space, Tab and the arrows do in the real page.
 * Dialogs, panels and menus must take the focus, hand it back to what opened them, and close from
 * the top down. Space presses a button only if the keyboard brought the focus there; after a mouse
 * press it plays or pauses. The tests open the page, with songs queued where playing matters, and
 * read much of the state from page globals.
 */
import { expect, test, type Page } from '@playwright/test';
import { atRest, openPlayer } from './player';
import { openQueue, song } from './streams';

/**
 * Falls back to the class name where the element has no id, which is how a dialog shows up as
 * `modal…` below.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement!.id || document.activeElement!.className);

async function playInView(page: Page) {
  await openQueue(page, [song('1'), song('2')]);
  await play(page);
}

async function play(page: Page) {
  await page.evaluate(async () => {
    fx.particleLyrics = false; // else a seek waits for its line, too
    await playQueueAt(0, { manual: true });
    audio!.playbackRate = 0.1; // else a slow test would meet its end
    // Shows the bottom bar, so that its buttons can be reached and pressed.
    document.body.classList.remove('home-controls-locked');
    document.getElementById('bottom-bar')!.classList.add('visible');
  });
}

test('a dialog takes the focus, keeps Tab inside, and gives the focus back', async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    document.getElementById('home-btn')!.focus();
    openAnimatedModal(document.getElementById('cover-crop-modal'));
  });
  await expect.poll(() => focused(page)).toMatch(/^modal/);
  const walk: string[] = [];
  // There are three stops in the dialog. The fourth Tab wraps to the first, and the next Shift+Tab
  // wraps back to the last.
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Shift+Tab', 'Shift+Tab']) {
    await page.keyboard.press(key);
    walk.push(await page.evaluate(() => document.activeElement!.id || document.activeElement!.textContent!));
  }
  expect(walk).toEqual(['cover-crop-zoom', '取消', '使用封面', 'cover-crop-zoom', '使用封面', '取消']);
  const pressed = await page.evaluate(() => {
    closeAnimatedModal(document.getElementById('cover-crop-modal'));
    // Asked while the dialog still fades: a press at this point must already reach what lies
    // behind.
    return document.elementFromPoint(400, 250)!.closest('.modal-mask');
  });
  expect(pressed, 'the dialog that fades').toBe(null);
  expect(await focused(page)).toBe('home-btn');
});

test('Escape leaves the field first, then the dialog, and nothing behind it', async ({ page }) => {
  await openPlayer(page);
  const classes = (id: string) => page.evaluate(id => document.getElementById(id)!.className, id);
  await page.evaluate(() => {
    togglePlaylistPanel(true);
    openAnimatedModal(document.getElementById('collect-modal'));
    openAnimatedModal(document.getElementById('track-detail-modal')); // earlier in the page, but on top now
  });
  await page.keyboard.press('Escape');
  await expect(page.locator('#track-detail-modal')).toBeHidden();
  expect(await classes('collect-modal')).toContain('show');
  await page.locator('#collect-new-name').fill('夜路');
  // Filling puts the focus in the field, so this Escape only moves it to the dialog, and the next
  // one closes.
  await page.keyboard.press('Escape');
  expect(await focused(page)).toMatch(/^modal/);
  expect(await classes('collect-modal')).toContain('show');
  await page.keyboard.press('Escape');
  await expect(page.locator('#collect-modal')).toBeHidden();
  expect(await classes('playlist-panel')).toContain('show');
});

test('Escape closes what lies on top, and nothing below it', async ({ page }) => {
  await openPlayer(page, { storage: { 'vorlane-startup-fast-skip-v1': '1', 'vorlane-diy-player-mode-v1': '1' } });
  const faults = await page.evaluate(() => {
    // A flag takes the part of the shelf's list, so the test needs no shelf on the stage.
    let isListOpen = false;
    Object.assign(window, {
      isShelfContentOpen: () => isListOpen,
      safeShelfCloseContent: () => (isListOpen = false),
    });
    const shows = (id: string) => document.getElementById(id)!.matches('.show, .peek');
    // A dialog that fades may still match `.show`; `closingModals` tells that it's on its way out.
    const isDialogOpen = (id: string) => shows(id) && !closingModals.has(document.getElementById(id)!);
    // Each entry has a way to open the thing and a way to ask whether it is open. `satisfies`
    // keeps the names exact, so a misspelt one in `pairs` won't compile.
    const things = {
      list: [() => (isListOpen = true), () => isListOpen],
      'mini queue': [toggleMiniQueue, () => miniQueueOpen],
      playlists: [() => togglePlaylistPanel(true), () => shows('playlist-panel')],
      upload: [openUploadPanel, isUploadPanelOpen],
      lab: [
        () => {
          toggleFxPanel(true);
          openColorLabForPicker(document.querySelector<HTMLInputElement>('#ui-accent-picker'));
        },
        () => shows('color-lab-pop'),
      ],
      hotkeys: [openHotkeySettings, isHotkeyModalOpen],
      update: [openUpdatePanel, () => isDialogOpen('update-modal')],
      login: [showLoginModal, () => isDialogOpen('login-modal')],
      tour: [() => startVisualGuide({ manual: true }), () => visualGuideActive],
    } satisfies Record<string, [open: () => void, isOpen: () => boolean]>;
    const pairs: [below: keyof typeof things, top: keyof typeof things][] = [
      ['list', 'login'],
      ['mini queue', 'login'],
      ['hotkeys', 'login'],
      ['upload', 'update'],
      ['lab', 'update'],
      ['playlists', 'upload'],
      ['hotkeys', 'tour'],
    ];
    // Keeps the pairs that fail, so a failure names them. For each, both must be open, then only
    // the lower one, then neither: `true,true`, `true,false`, `false,false`, joined to one string.
    // Both end closed, which the next pair relies on.
    return pairs.filter(([below, top]) => {
      for (const name of [below, top]) things[name][0]();
      const states = () => [below, top].map(name => things[name][1]());
      const press = () => {
        // Sent within the page, so the states are read at once, before a timer can close anything
        // late.
        document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true }));
        return String(states());
      };
      return String([String(states()), press(), press()]) !== 'true,true,true,false,false,false';
    });
  });
  expect(faults).toEqual([]);
});

test('Space presses what the keyboard has reached, and pauses after a click', async ({ page }) => {
  await playInView(page);
  const count = () => page.evaluate(() => (window as any).opened);
  await page.evaluate(() => {
    (window as any).opened = 0;
    // Counts the presses instead of opening the dialog, which would take the focus.
    Object.assign(window, { openTrackDetailModal: () => (window as any).opened++ });
  });
  await page.locator('#control-title-text').click();
  // The click left the focus on the title, yet Space must pause and the count stay at 1.
  await page.keyboard.press('Space');
  await expect.poll(() => page.evaluate(() => audio!.paused)).toBe(true);
  expect(await count()).toBe(1);
  const ring = () => page.evaluate(() => getComputedStyle(document.activeElement!).outlineStyle);
  expect(await ring()).toBe('none');
  // Away and back: the same button has the focus, but now by keyboard, so Space presses it.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  expect(await ring()).toBe('solid');
  await page.keyboard.press('Space');
  expect(await count()).toBe(2);
  expect(await page.evaluate(() => audio!.paused)).toBe(true);

  await page.locator('#volume-btn').hover();
  await page.locator('#volume-slider').click();
  await expect.poll(() => focused(page)).not.toBe('volume-slider');
  await page.keyboard.press('Space');
  await expect.poll(() => page.evaluate(() => audio!.paused)).toBe(false);
});

test('Space pauses again once what the mouse has opened is closed', async ({ page }) => {
  await openQueue(page, [song('1')], { 'vorlane-diy-player-mode-v1': '1' });
  await play(page);
  // As at every start: for a remote, and nobody sees it.
  const waiting = () => page.evaluate(() => (focusFirstTvCandidate(), document.activeElement!.id));
  // The button gets the focus here without a key pressed, so Space must not press it; the check of
  // `#fx-panel` after the loop would show it.
  await expect.poll(waiting).toBe('fx-fab');
  const isPaused = () => page.evaluate(() => audio!.paused);
  let paused = false;
  for (const [opener, layer] of [
    ['#collect-btn', '#login-modal'], // nobody is signed in
    ['#control-title-text', '#track-detail-modal'],
    ['.control-source-chip', '#control-source-switcher'],
  ]) {
    await page.locator(opener).click();
    await expect(page.locator(layer)).toBeVisible();
    await expect.poll(() => page.evaluate(layer => !!document.activeElement!.closest(layer), layer)).toBe(true);
    await page.keyboard.press('Escape');
    // Comes straight after Escape, maybe before the layer has gone. The rounds must end paused,
    // playing, paused.
    await page.keyboard.press('Space');
    paused = !paused;
    await expect.poll(isPaused, opener).toBe(paused);
    await expect(page.locator(layer)).toBeHidden();
  }
  await expect(page.locator('#fx-panel')).not.toHaveClass(/peek/);

  const toggle = page.locator('#t-lyricVerticalFloat');
  await page.evaluate(() => {
    toggleFxPanel(true);
    fxConsoleFocusEntry(fxConsoleEntryForElement(document.getElementById('t-lyricVerticalFloat'))!);
  });
  // The click flips the value once. A Space that reached the toggle would flip it back, and the
  // last check would fail.
  const before = (await toggle.getAttribute('aria-checked'))!;
  await toggle.click();
  await expect(toggle).not.toHaveAttribute('aria-checked', before);
  await page.keyboard.press('Space');
  await expect.poll(isPaused).toBe(!paused);
  await expect(toggle).not.toHaveAttribute('aria-checked', before);
});

test('Tab comes to search before the home screen, and a press of the mouse leaves no ring behind', async ({ page }) => {
  await openPlayer(page, { at: 'home' });
  const passed: string[] = [];
  // The limit ends the loop if search is never reached.
  while (!passed.includes('search-input') && passed.length < 9) {
    await page.keyboard.press('Tab');
    passed.push(await focused(page));
  }
  expect(passed.join()).toMatch(/search-input$/);
  expect(passed.join()).not.toMatch(/home-/);

  await page.evaluate(() => openHomePlayerConsole());
  const button = page.locator('#mini-queue-btn');
  await button.focus();
  // A lone Shift moves nothing but counts as the keyboard, so the ring shows.
  await page.keyboard.press('Shift');
  await expect(button).toHaveCSS('outline-style', 'solid');
  await page.locator('#progress-bar').click();
  await expect(button).toBeFocused();
  await expect(button).toHaveCSS('outline-style', 'none');
});

test('the arrows seek while the progress bar has the focus', async ({ page }) => {
  await playInView(page);
  const bar = page.getByRole('slider', { name: '播放进度' });
  await bar.focus();
  // Each arrow moves about 5 seconds: twice right from the start gives 0:10, once left about 0:05.
  // The song runs at a tenth of its speed, so it adds little by itself.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowRight');
  await expect(bar).toHaveAttribute('aria-valuetext', /^0:1\d \/ 0:20$/);
  await page.keyboard.press('ArrowLeft');
  // Only `null` ends the wait: playing, with no preview of a seek left.
  await expect.poll(() => page.evaluate(() => !audio!.paused && getProgressDragPreviewSeconds())).toBe(null);
  const [position, idx] = await page.evaluate(() => [audio!.currentTime, currentIdx]);
  expect(position).toBeGreaterThan(4.9);
  expect(position).toBeLessThan(10);
  expect(idx).toBe(0);
});

test('the source menu takes the focus and gives it back to the tag', async ({ page }) => {
  await playInView(page);
  await page.locator('.control-source-chip').focus();
  await page.keyboard.press('Enter');
  expect(await focused(page)).toBe('control-source-switcher');
  await page.keyboard.press('ArrowDown');
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset.sourceProvider)).toBe('netease');
  await page.evaluate(() => updateControlTrackInfo(playQueue[0])); // as when its stream comes
  await page.keyboard.press('Escape');
  expect(await focused(page)).toContain('control-source-chip');
  await expect(page.locator('#control-source-switcher')).toBeHidden();
});

test('a panel keeps the focus, and gives it back to what opened it', async ({ page }) => {
  await openQueue(page, [song('1'), song('2')], { 'vorlane-diy-player-mode-v1': '1' });
  await play(page);
  await page.locator('#fx-fab').focus();
  await page.keyboard.press('Enter');
  // Another button in the panel now has the focus; Escape must still lead back to the one that
  // opened it.
  await page.locator('#hotkey-settings-btn').focus();
  await page.keyboard.press('Escape');
  await expect(page.locator('#fx-fab')).toBeFocused();

  const opener = page.locator('#mini-queue-btn');
  await opener.focus();
  await page.keyboard.press('Enter');
  const rows = page.locator('.mini-queue-item');
  await rows.nth(1).focus();
  await page.keyboard.press('Enter');
  await expect(rows.nth(1)).toHaveClass(/now/);
  await atRest(page);
  await expect(rows.nth(1)).toBeFocused();
  // Removes the row that holds the focus. It must pass to the remaining row, and from there Escape
  // still finds the opener.
  await rows.nth(1).getByRole('button', { name: '移除' }).press('Enter');
  await expect(rows).toHaveCount(1);
  await expect(rows).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(opener).toBeFocused();
});

test('a picture loads from the web, inline or from the player itself, and from nowhere else', async ({ page }) => {
  await openPlayer(page);
  // The first four are allowed, the rest must give no `<img`. The blank and the line break matter:
  // browsers drop them when reading an address, so both spellings would still be read as
  // `javascript:`.
  const shown = await page.evaluate(() =>
    [
      'https://a.b/c.jpg',
      'data:image/png;base64,AA',
      'blob:https://a.b/c',
      '/api/cover?url=x:y',
      ' javascript:alert(1)',
      'java\nscript:alert(1)',
      'data:text/html,x',
      'file:///etc/passwd',
      '',
    ].map(address => pictureHtml(address, '', '').startsWith('<img')),
  );
  expect(shown).toEqual([true, true, true, true, false, false, false, false, false]);
});
