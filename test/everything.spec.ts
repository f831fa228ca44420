import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

// What a press would leave the page by, or wait for an answer that nobody gives.
function stayOnPage() {
  window.open = () => null;
  window.confirm = () => true;
  window.prompt = () => null;
  document.addEventListener(
    'click',
    event => {
      const target = event.target as HTMLElement;
      if (target.matches('input[type=file], input[type=color], a[href]:not([href^="#"])')) event.preventDefault();
    },
    true,
  );
}

// Presses whatever can be seen, once of each kind; what a press opens counts as well.
function makePresser() {
  const screens = [
    goHome,
    showImmersiveControls,
    () => togglePlaylistPanel(true),
    () => toggleFxPanel(true),
    toggleMiniQueue,
    toggleQualityPanel,
    toggleVolumePanel,
    openAudioOutputWorkflowPanel,
    openUploadPanel,
    () => openTrackDetailModal('song'),
    () => openTrackDetailModal('artist'),
    openCustomLyricModal,
    openCollectModalForCurrent,
    openHotkeySettings,
    () => showLoginModal(),
    openUpdatePanel,
    () => openHomePlatformRecommendations(),
    openWallpaperEngineLibrary,
    () => startVisualGuide({ manual: true }),
  ];
  const pressed = new Set<string>();

  // Its id, or what it looks like and does.
  const kindOf = (element: HTMLElement) =>
    element.id || `${element.className} ${element.getAttribute('onclick') ?? ''}`.replace(/\d+|active|busy/g, '');
  // What leads elsewhere is pressed after the rest, and what closes or hides a screen last.
  const rankOf = (element: HTMLElement) =>
    /close|cancel|back|dismiss|skip|immersive|diy|minimi/i.test(kindOf(element))
      ? 2
      : /tab|mode|provider|head/.test(kindOf(element))
        ? 1
        : 0;
  // One switch loads a model from far away.
  const nextTarget = () =>
    [...document.querySelectorAll<HTMLElement>('button, [role=button], [role=tab], [onclick], input, select')]
      .filter(
        element =>
          !pressed.has(kindOf(element)) &&
          !element.matches(':disabled, #t-aidepth') &&
          element.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
      )
      .sort((a, b) => rankOf(a) - rankOf(b))[0];
  const press = (target: HTMLElement) => {
    if (target instanceof HTMLInputElement && target.type === 'range') target.value = target.max;
    else if (target instanceof HTMLSelectElement) target.selectedIndex = target.options.length - 1;
    else return target.click();
    target.dispatchEvent(new Event('input', { bubbles: true }));
    target.dispatchEvent(new Event('change', { bubbles: true }));
  };
  return {
    screens: screens.length,
    open(index: number) {
      applyDiyMode(true); // a press may have hidden the console
      screens[index]();
    },
    // False when nothing new can be seen.
    pressNext() {
      const target = nextTarget();
      if (!target) return false;
      pressed.add(kindOf(target));
      console.debug('pressed', kindOf(target));
      press(target);
      return true;
    },
    leave: () =>
      void document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true })),
    count: () => pressed.size,
  };
}

for (const [name, query] of Object.entries({ browser: '', 'desktop host': '?host=desktop', phone: '?host=android' })) {
  test(`every button can be pressed: ${name}`, async ({ page }) => {
    test.setTimeout(480_000); // some 200 presses
    const errors: string[] = [];
    let last = '';
    page.on('pageerror', error => errors.push(`${last}: ${error.stack}`));
    page.on('console', message => {
      if (message.text().startsWith('pressed')) last = message.text();
      if (message.type() === 'error') errors.push(`${last}: ${message.text()}`);
    });
    await page.addInitScript(stayOnPage);
    // The other tests' backend keeps its accounts, playlists and likes.
    await page.route('**/api/**', route =>
      route.request().method() === 'GET' && !/log(in|out)/.test(route.request().url().replace('/login/status', ''))
        ? route.fallback()
        : route.fulfill({ json: { ok: true } }),
    );
    await page.clock.install();
    await openPlayer(page, { query, account: true });
    await page.evaluate(async () => {
      if (window.desktopWindow) window.desktopWindow.close = async () => {}; // it would leave the page
      const reply = await (await fetch('/api/search?keywords=海')).json();
      replaceQueue(reply.songs);
      await playQueueAt(0);
    });
    // The way into the console: a desktop window has it in its title bar, everybody else beside the scene.
    await page.locator('#fullscreen-diy-btn, #diy-mode-btn').filter({ visible: true }).click();
    // Without a GPU, glass and whatever moves by itself would take most of the time.
    const plain = 'transition: none !important; animation: none !important; backdrop-filter: none !important';
    await page.addStyleTag({ content: `*, ::before, ::after { ${plain} }` });
    await page.clock.pauseAt(Date.now() + 60_000);
    const presser = await page.evaluateHandle(makePresser);
    const pressAll = async () => {
      // What has just been opened may still be coming.
      for (let tries = 0; tries < 5; tries++) {
        while (await presser.evaluate(presser => presser.pressNext())) {
          await page.clock.runFor(60);
          tries = 0;
        }
        await page.clock.runFor(100);
      }
    };
    const screens = await presser.evaluate(({ screens }) => screens);
    for (let screen = 0; screen < screens; screen++) {
      // A press may close the screen before all of it was pressed, so it's opened until nothing new is there.
      const count = () => presser.evaluate(presser => presser.count());
      for (let before = -1; before < (await count());) {
        before = await count();
        await presser.evaluate((presser, screen) => presser.open(screen), screen);
        await page.clock.runFor(60);
        await pressAll();
        await presser.evaluate(presser => presser.leave());
        await page.clock.runFor(60);
      }
    }
    expect(errors).toEqual([]);
    expect(await presser.evaluate(presser => presser.count())).toBeGreaterThan(150);
  });
}
