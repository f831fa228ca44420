import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

test.use({ viewport: { width: 1280, height: 720 } });

/** Presses the arrows on every control reached so far, and names what they never come to on a screen. */
const missed = (page: Page, screen = 'body') =>
  page.evaluate(screen => {
    const reached = new Set<Element>();
    const open = [document.body];
    for (const control of open) {
      for (const key of ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'] as const) {
        if (control === document.body) (document.activeElement as HTMLElement).blur();
        else control.focus({ preventScroll: true });
        if (keepsArrowKey(document.activeElement, key) || !moveTvFocus(key)) continue;
        const next = document.activeElement as HTMLElement;
        if (!reached.has(next)) open.push(next);
        reached.add(next);
      }
    }
    return tvFocusCandidates()
      .filter(control => control.closest(screen) && !reached.has(control))
      .filter(control => !control.matches('#fx-panel-tabs *')) // these step by themselves
      .map(control => control.id || control.className || control.textContent);
  }, screen);

test('a remote reaches everything on the home screen, in the console and in a dialog', async ({ page }) => {
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' }, at: 'home', account: true });
  await expect(page.locator('.home-discovery-song').first()).toBeVisible();
  await expect.poll(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true);
  expect(await missed(page)).toEqual([]);
  await page.evaluate(() => toggleFxPanel(true));
  await expect(page.locator('#fx-console-search')).toBeInViewport({ ratio: 1 });
  // It covers a part of the home screen.
  expect(await missed(page, '#fx-panel')).toEqual([]);
  await page.evaluate(() => {
    document.getElementById('hotkey-settings-btn')!.focus(); // it gets the focus back, and has no use for Back
    openAnimatedModal(document.getElementById('collect-modal'));
  });
  await expect(page.locator('#collect-new-name')).toBeVisible();
  expect(await missed(page)).toEqual([]);

  // Playwright's keyboard has no such key.
  const pressBack = () =>
    page.evaluate(() => {
      const key = new KeyboardEvent('keydown', { key: 'BrowserBack', bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(key);
    });
  // Back leaves one layer after the other.
  await page.evaluate(() => document.getElementById('collect-new-name')!.focus());
  await page.keyboard.press('ArrowDown'); // an empty field has no use for it
  expect(await page.evaluate(() => document.activeElement!.id)).not.toBe('collect-new-name');
  await pressBack();
  await expect(page.locator('#collect-modal')).toBeHidden();
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
  await pressBack();
  await expect(page.locator('#fx-panel')).not.toHaveClass(/peek/);
});

test('the arrows go to the nearest control, and each key does one thing', async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    document.getElementById('desktop-window-shell')!.hidden = true;
    const add = (id: string, x: number, y: number, rest = '', size = 40) =>
      document.body.insertAdjacentHTML(
        'beforeend',
        `<button id="${id}" onclick="record('${id}')" ${rest} style="position:fixed;left:${x}px;top:${y}px;
          width:${size}px;height:${size}px"></button>`,
      );
    const pressed: string[] = [];
    Object.assign(window, { pressed, record: (id: string) => pressed.push(id) });
    for (const name of ['togglePlay', 'nextTrack', 'prevTrack']) {
      Object.assign(window, { [name]: () => pressed.push(name) });
    }
    add('start', 200, 200);
    add('straight', 300, 200);
    add('aslant', 260, 240);
    add('off', 250, 200, 'disabled');
    add('small', 250, 216, '', 7);
    add('faint', 250, 200, 'class="faint"');
    document.querySelector<HTMLElement>('.faint')!.style.opacity = '0.05';
    add('hardly', 203, 400);
    document.body.insertAdjacentHTML(
      'beforeend',
      '<input id="field" value="ab" style="position:fixed;left:200px;top:100px;width:40px;height:40px">',
    );
    document.getElementById('start')!.focus();
  });
  const at = () => page.evaluate(() => document.activeElement!.id);
  const walk = async (...keys: string[]) => {
    const stops: string[] = [];
    for (const key of keys) {
      await page.keyboard.press(key);
      stops.push(await at());
    }
    return stops.join(' ');
  };
  expect(await walk('ArrowRight', 'ArrowDown', 'ArrowLeft')).toBe('straight aslant start');
  expect(await walk('Enter', 'Space')).toBe('start start');
  // Text keeps its keys; at the edge of the page an arrow is the player's.
  expect(await walk('ArrowUp', 'ArrowLeft', 'Enter')).toBe('field field field');
  await page.evaluate(() => document.getElementById('straight')!.focus());
  expect(await walk('ArrowRight')).toBe('straight');
  expect(await page.evaluate(() => (window as any).pressed.splice(0))).toEqual(['start', 'start', 'nextTrack']);
  // Whoever uses the mouse has playback on these keys, until Tab, Enter or Back.
  await page.locator('#start').click();
  expect(await walk('ArrowRight', 'Space', 'Enter', 'ArrowRight')).toBe('start start start straight');
  expect(await page.evaluate(() => (window as any).pressed)).toEqual(['start', 'nextTrack', 'togglePlay', 'start']);

  // Who comes by Tab has all of a slider's arrows, and a remote gets out of it again.
  await page.evaluate(() => {
    (document.getElementById('field') as HTMLInputElement).type = 'range';
    document.getElementById('hardly')!.focus();
  });
  expect(await walk('Tab', 'ArrowDown')).toBe('field field');
  await page.evaluate(() => document.getElementById('start')!.focus());
  expect(await walk('ArrowUp', 'ArrowDown')).toBe('field start');
});
