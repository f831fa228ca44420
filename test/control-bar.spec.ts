import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// The scene isn't drawn, so that frames and pointer events come as fast as on a real screen.
async function openBar(page: Page, autoHide = false) {
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-controls-auto-hide-v1': autoHide ? '1' : '0' } });
  await page.evaluate(() => {
    renderer.render = () => {};
  });
}

const barState = (page: Page) =>
  page.evaluate(() =>
    $bottomBar!.matches('.soft-hidden') ? 'away' : $bottomBar!.matches('.visible') ? 'shown' : 'gone',
  );

// Follows the bar for a while and returns each state that it was in.
const barStates = (page: Page, ms: number) =>
  page.evaluate(async ms => {
    const seen: string[] = [];
    for (const end = performance.now() + ms; performance.now() < end; await new Promise(requestAnimationFrame)) {
      const state = $bottomBar!.matches('.soft-hidden') ? 'away' : $bottomBar!.matches('.visible') ? 'shown' : 'gone';
      if (seen.at(-1) !== state) seen.push(state);
    }
    return seen.join(' ');
  }, ms);

test('a bar that hides itself comes to the handle, stays under a resting pointer and leaves a moving one', async ({
  page,
}) => {
  await openBar(page, true);
  await page.mouse.move(400, 420);
  expect(await barState(page)).toBe('gone');

  await page.mouse.move(400, 475);
  expect(await barStates(page, 1800)).toBe('shown');

  // Keeps moving all the while: that must not put the hide off.
  for (let i = 0; i < 20; i++) {
    await page.mouse.move(300 + 5 * i, 200);
    await page.waitForTimeout(16);
  }
  expect(await barState(page)).toBe('away');

  await page.mouse.move(400, 475);
  expect(await barStates(page, 400)).toBe('shown');
});

test('what holds the bar when its time has come', async ({ page }) => {
  await openBar(page, true);
  const usedBy = (use: () => void) => page.evaluate(`revealBottomControls(100); (${use})()`);
  await usedBy(() => (miniQueueOpen = true));
  expect(await barStates(page, 300)).toBe('shown');
  await usedBy(() => {
    miniQueueOpen = false;
    controlSourceSwitcherState.open = true;
  });
  expect(await barStates(page, 300)).toBe('shown');
  await usedBy(() => {
    controlSourceSwitcherState.open = false;
    document.getElementById('next-btn')!.focus();
  });
  expect(await barStates(page, 300)).toBe('shown');
  await page.mouse.move(400, 200); // the pointer takes over from the keyboard
  await expect(page.locator('#bottom-bar')).toHaveClass(/soft-hidden/);

  // The hold grows while the hide is already on its way.
  const heldMs = await page.evaluate(async () => {
    revealBottomControls(60);
    const start = performance.now();
    controlsRevealHoldUntil = start + 500;
    while (!$bottomBar!.matches('.soft-hidden')) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
  expect(heldMs).toBeGreaterThan(500);
});

test('playback brings the bar and its buttons, but no bar that the user let slide away', async ({ page }) => {
  await openBar(page);
  const start = (queue: object[], autoHide: boolean, classes: string) =>
    page.evaluate(
      ([queue, autoHide, classes]) => {
        playQueue = queue as Song[];
        currentIdx = queue.length ? 0 : -1;
        controlsAutoHide = autoHide;
        $bottomBar!.className = classes;
        const button = document.getElementById('heart-btn') as HTMLButtonElement;
        button.disabled = true;
        button.classList.add('busy');
        forcePlaybackControlsInteractive();
        return `${$bottomBar!.className}|${button.disabled || button.matches('.busy') ? 'locked' : 'ready'}`;
      },
      [queue, autoHide, classes] as const,
    );
  expect(await start([], false, '')).toBe('|locked');
  expect(await start([{ id: 1, name: 'a' }], false, '')).toBe('visible|ready');
  expect(await start([{ id: 1, name: 'a' }], true, 'visible soft-hidden')).toBe('visible soft-hidden|ready');
});

test('the shelf takes the bar away whole and gives it back', async ({ page }) => {
  await openBar(page);
  await page.evaluate(() => {
    revealBottomControls();
    suppressBottomControlsForShelf(60_000);
  });
  await page.mouse.move(400, 475);
  await page.locator('#bottom-handle').click();
  expect(await barState(page)).toBe('gone');
  await page.evaluate(() => restoreBottomControlsAfterShelfExit());
  expect(await barState(page)).toBe('shown');
});

test('keys act once, leave text fields alone and undo one layer at a time', async ({ page }) => {
  await openBar(page);
  const pressed = async (key: string) => {
    await page.keyboard.press(key);
    return page.evaluate(() => (window as any).calls.splice(0).join(' '));
  };
  await page.evaluate(() => {
    const calls: string[] = ((window as any).calls = []);
    for (const name of [
      'togglePlay',
      'nextTrack',
      'toggleFullscreen',
      'closeTrackDetailModal',
      'closeMiniQueue',
      'togglePlaylistPanel',
    ]) {
      (window as any)[name] = (value?: unknown) => calls.push(value === undefined ? name : `${name}:${value}`);
    }
    (window as any).handleConfiguredLocalHotkey = () => false;
  });
  await page.keyboard.down('Space');
  await page.keyboard.down('Space'); // held: repeats
  await page.keyboard.up('Space');
  expect(await pressed('Control+ArrowRight')).toBe('togglePlay nextTrack:true');
  expect(await pressed('f')).toBe('toggleFullscreen');

  await page.evaluate(() => {
    document.getElementById('track-detail-modal')!.classList.add('show');
    miniQueueOpen = true;
  });
  expect(await pressed('Escape')).toBe('closeTrackDetailModal');
  await page.evaluate(() => document.getElementById('track-detail-modal')!.classList.remove('show'));
  expect(await pressed('Escape')).toBe('closeMiniQueue');
  await page.evaluate(() => void (miniQueueOpen = false));
  expect(await pressed('Escape')).toBe('togglePlaylistPanel:false');

  await page.evaluate(() => {
    setPeek($searchArea, true, 'search');
    $searchArea.classList.add('peek');
    $input.focus();
  });
  expect(await pressed('Space')).toBe('');
  await expect(page.locator('#search-input')).toHaveValue(' ');
});

test('a button comes to rest again, whatever happened to it meanwhile', async ({ page }) => {
  await openBar(page);
  await page.evaluate(() => revealBottomControls());
  await page.waitForTimeout(500);
  const scale = (id: string) => page.evaluate(id => Number(gsap.getProperty(`#${id}`, 'scale')), id);
  await page.locator('#next-btn').hover();
  await page.waitForTimeout(300);
  expect(await scale('next-btn')).toBeCloseTo(1.08);
  await page.evaluate(() => document.getElementById('next-btn')!.classList.add('busy'));
  await page.locator('#mini-queue-btn').hover();
  await page.waitForTimeout(350);
  expect(await scale('next-btn')).toBe(1);

  await page.evaluate(() => {
    document.getElementById('prev-btn')!.focus();
    pulseControlButton(document.getElementById('prev-btn')!, false);
    clearPlayerControlFocusState('test');
  });
  await page.waitForTimeout(300);
  expect(await scale('prev-btn')).toBe(1);
  await expect(page.locator('#prev-btn')).not.toBeFocused();
  expect(await page.locator('#prev-btn').evaluate(button => button.style.boxShadow)).toBe('');
});

test('glass maps follow the size of their surface', async ({ page }) => {
  await openBar(page);
  const result = await page.evaluate(() => {
    const img = document.getElementById('control-glass-map')!;
    const map = () => decodeURIComponent(img.getAttribute('href')!);
    $bottomBar!.style.cssText = 'width:180px;height:40px;border-radius:20px;box-sizing:border-box;padding:0';
    updateControlGlassDisplacementMap();
    const small = { key: controlGlassState.key, map: map() };
    img.setAttribute('href', 'kept');
    updateControlGlassDisplacementMap();
    const kept = img.getAttribute('href');
    $bottomBar!.style.width = '300px';
    updateControlGlassDisplacementMap();
    return { small, kept, redrawn: controlGlassState.key, frame: img.closest('svg')!.getAttribute('width') };
  });
  expect(result.small.key).toBe('180x40:20');
  for (const part of ['viewBox="0 0 240 48"', 'x="1.68"', 'width="236.64"', 'height="44.64"']) {
    expect(result.small.map).toContain(part);
  }
  expect(result).toMatchObject({ kept: 'kept', redrawn: '300x40:20', frame: '300' });
});

test('the colour fringe keeps to its range', async ({ page }) => {
  await openBar(page);
  const shifts = (value: unknown) =>
    page.evaluate(value => {
      fx.controlGlassChromaticOffset = value as number;
      applyControlGlassChromaticOffset();
      const filter = document.getElementById('vorlane-control-glass-filter')!;
      return ['Red', 'Green', 'Blue']
        .map(name => filter.querySelector(`[result=disp${name}Shifted]`)!)
        .map(shift => `${shift.getAttribute('dx')} ${shift.getAttribute('dy')}`)
        .join(', ');
    }, value);
  expect(await shifts('none')).toBe('-97.86 -0.63, -90 0, -82.14 0.63');
  expect(await shifts(10)).toBe('-94.71 -0.38, -90 0, -85.29 0.38');
  expect(await shifts(500)).toBe('-112 -1.76, -90 0, -68 1.76');
});

test('the desktop host hears where the glass is, at a bearable pace', async ({ page }) => {
  await openBar(page);
  const sent = await page.evaluate(async () => {
    const sent: any[] = [];
    window.desktopWindow = { updateWallpaperEngineGlassSurface: async surface => void sent.push(surface) };
    wallpaperEngineNativeSessionId = '0123456789abcdef0123456'; // one digit short
    syncWallpaperEngineControlGlassSurface(true);
    const refused = sent.length;
    wallpaperEngineNativeSessionId += 'F';
    document.body.classList.add('wallpaper-engine-dwm-active');
    $bottomBar!.style.transition = 'none';
    $bottomBar!.classList.add('visible');
    await new Promise(resolve => setTimeout(resolve, 1500)); // until nothing follows the bar any more
    sent.length = 0;
    syncWallpaperEngineControlGlassSurface(true);
    syncWallpaperEngineControlGlassSurface();
    syncWallpaperEngineControlGlassSurface();
    const atOnce = sent.length;
    await new Promise(resolve => setTimeout(resolve, 300));
    const sampler = document.getElementById('wallpaper-engine-glass-sampler')!;
    return { refused, atOnce, later: sent.length, surface: sent[0], shows: sampler.matches('.bar-visible') };
  });
  expect(sent).toMatchObject({ refused: 0, atOnce: 1, later: 2, shows: true });
  expect(sent.surface).toMatchObject({ active: true, radius: 22, viewportWidth: 800, viewportHeight: 500 });
});
