/*
 * Drives the player page in a real browser to check the bottom control bar: when it shows or
 * slides away, what holds it, how keys and buttons act, and what its glass effect draws and
 * reports. A test opens the page through openBar, then sets the page's own globals or sends
 * pointer and key input. Time is moved on with page.clock.runFor, so a wait has an exact length
 * and the bar can be sampled between steps. barState names the bar's state at one moment, and
 * barStates strings such samples into a short history to compare.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

async function openBar(page: Page, autoHide = false) {
  // Registered before the page opens, so that requests made during loading already get the empty
  // object.
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-controls-auto-hide-v1': autoHide ? '1' : '0' }, held: true });
}

/**
 * The order of the two tests matters, because the bar can carry both classes at once: 'visible
 * soft-hidden' has to count as 'away'. With neither class it is 'gone'.
 */
const barState = (page: Page) =>
  page.evaluate(() =>
    $bottomBar!.matches('.soft-hidden') ? 'away' : $bottomBar!.matches('.visible') ? 'shown' : 'gone',
  );

// Follows the bar for a while and returns each state that it was in.
async function barStates(page: Page, ms: number) {
  const seen: string[] = [];
  // Both ends are sampled, and the clock also runs after the last sample: 300 gives seven samples
  // and moves time on by 350.
  for (let passed = 0; passed <= ms; passed += 50) {
    const state = await barState(page);
    // Only changes are kept, so 'shown' means that no sample differed. A state that comes and goes
    // between two samples is not seen.
    if (seen.at(-1) !== state) seen.push(state);
    await page.clock.runFor(50);
  }
  return seen.join(' ');
}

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
    await page.clock.runFor(16);
  }
  expect(await barState(page)).toBe('away');

  await page.mouse.move(400, 475);
  expect(await barStates(page, 400)).toBe('shown');
});

test('what holds the bar when its time has come', async ({ page }) => {
  await openBar(page, true);
  // The function is pasted as source text behind the reveal, so the hold is in place before the
  // clock moves. It runs in the page and can't use variables of the test.
  const usedBy = (use: () => void) => page.evaluate(`revealBottomControls(100); (${use})()`);
  await usedBy(() => (miniQueueOpen = true));
  expect(await barStates(page, 300)).toBe('shown');
  // Lets go of the previous hold in the same step that sets the next one, so each check rests on a
  // single reason to stay.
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
  await page.clock.runFor(1000);
  await expect(page.locator('#bottom-bar')).toHaveClass(/soft-hidden/);

  // The hold grows while the hide is already on its way.
  await page.evaluate(() => {
    revealBottomControls(60);
    // The first watch takes ten samples and moves the clock by 500, up to the end of this hold.
    // The second therefore still starts with 'shown' and must then see 'away' within its 300 ms.
    controlsRevealHoldUntil = performance.now() + 500;
  });
  expect(await barStates(page, 450)).toBe('shown');
  expect(await barStates(page, 300)).toBe('shown away');
});

test('playback brings the bar and its buttons, but no bar that the user let slide away', async ({ page }) => {
  await openBar(page);
  const start = (queue: object[], autoHide: boolean, classes: string) =>
    page.evaluate(
      ([queue, autoHide, classes]) => {
        playQueue = queue as Song[];
        currentIdx = queue.length ? 0 : -1;
        controlsAutoHide = autoHide;
        // Replaces the whole class list, so nothing is left over from the previous call.
        $bottomBar!.className = classes;
        const button = document.getElementById('heart-btn') as HTMLButtonElement;
        // Locked in two ways, by the property and by the class; 'ready' is returned only if both
        // are gone.
        button.disabled = true;
        button.classList.add('busy');
        forcePlaybackControlsInteractive();
        return `${$bottomBar!.className}|${button.disabled || button.matches('.busy') ? 'locked' : 'ready'}`;
      },
      [queue, autoHide, classes] as const,
    );
  // With an empty queue there is nothing to play, so neither the bar nor the button may change.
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
  // Neither the pointer down here nor a click on the handle may bring the bar back during the
  // suppression; the explicit restore does.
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
    // Reading empties the list, so each result holds just the calls made since the previous read.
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
      // Takes the place of the page's global function and notes its name, with the first argument
      // after a colon if there is one, as in 'nextTrack:true'.
      (window as any)[name] = (value?: unknown) => calls.push(value === undefined ? name : `${name}:${value}`);
    }
    (window as any).handleConfiguredLocalHotkey = () => false;
  });
  await page.keyboard.down('Space');
  await page.keyboard.down('Space'); // held: repeats
  await page.keyboard.up('Space');
  // This is the first read, so it also covers the Space presses above: two key-downs must have
  // left one togglePlay.
  expect(await pressed('Control+ArrowRight')).toBe('togglePlay nextTrack:true');
  expect(await pressed('f')).toBe('toggleFullscreen');

  await page.evaluate(() => {
    document.getElementById('track-detail-modal')!.classList.add('show');
    miniQueueOpen = true;
  });
  expect(await pressed('Escape')).toBe('closeTrackDetailModal');
  // The recorders close nothing, so the test has to take each layer away by hand before the next
  // Escape can reach the one below.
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
  const scale = (id: string) => page.evaluate(id => Number(gsap.getProperty(`#${id}`, 'scale')), id);
  await page.locator('#next-btn').hover();
  await page.clock.runFor(300);
  expect(await scale('next-btn')).toBeCloseTo(1.08);
  // Becomes busy while still enlarged, so the pointer leaves a button that is no longer usable. It
  // must shrink back all the same.
  await page.evaluate(() => document.getElementById('next-btn')!.classList.add('busy'));
  await page.locator('#mini-queue-btn').hover();
  await page.clock.runFor(350);
  expect(await scale('next-btn')).toBe(1);

  await page.evaluate(() => {
    document.getElementById('prev-btn')!.focus();
    // The clock stands between these calls, so the clearing meets a pulse that has only just
    // begun.
    pulseControlButton(document.getElementById('prev-btn')!, false);
    clearPlayerControlFocusState('test');
  });
  await page.clock.runFor(300);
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
    // A marker in place of the map: it survives the next update only if an unchanged size is not
    // drawn again.
    img.setAttribute('href', 'kept');
    updateControlGlassDisplacementMap();
    const kept = img.getAttribute('href');
    $bottomBar!.style.width = '300px';
    updateControlGlassDisplacementMap();
    return { small, kept, redrawn: controlGlassState.key, frame: img.closest('svg')!.getAttribute('width') };
  });
  expect(result.small.key).toBe('180x40:20');
  // The drawing is 240x48 although the bar is 180x40. The inset of 1.68 on both sides gives 240 -
  // 3.36 = 236.64 and 48 - 3.36 = 44.64.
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
  // Green stays at -90 while red and blue move apart by the same amount: 7.86 for a value that is
  // no number, 4.71 for 10, and 22 for 500, which is far out of range.
  expect(await shifts('none')).toBe('-97.86 -0.63, -90 0, -82.14 0.63');
  expect(await shifts(10)).toBe('-94.71 -0.38, -90 0, -85.29 0.38');
  expect(await shifts(500)).toBe('-112 -1.76, -90 0, -68 1.76');
});

test('the desktop host hears where the glass is, at a bearable pace', async ({ page }) => {
  await openBar(page);
  await page.evaluate(() => {
    const sent: any[] = ((window as any).sent = []);
    window.desktopWindow = { updateWallpaperEngineGlassSurface: async surface => void sent.push(surface) };
    wallpaperEngineNativeSessionId = '0123456789abcdef0123456'; // one digit short
    syncWallpaperEngineControlGlassSurface(true);
    // An error thrown in the page rejects the evaluate and so fails the test.
    if (sent.length) throw new Error('told without a session');
    // Completes the 24 digits, with a capital letter, which has to be accepted too.
    wallpaperEngineNativeSessionId += 'F';
    document.body.classList.add('wallpaper-engine-dwm-active');
    $bottomBar!.style.transition = 'none';
    $bottomBar!.classList.add('visible');
  });
  await page.clock.runFor(1500); // until nothing follows the bar any more
  const atOnce = await page.evaluate(() => {
    const { sent } = window as any;
    // Forgets what was sent while the bar settled, so the counts below start from zero.
    sent.length = 0;
    syncWallpaperEngineControlGlassSurface(true);
    syncWallpaperEngineControlGlassSurface();
    syncWallpaperEngineControlGlassSurface();
    return sent.length;
  });
  expect(atOnce).toBe(1);
  await page.clock.runFor(300);
  const sent = await page.evaluate(() => (window as any).sent);
  // The forced call was sent at once; the two calls after it are joined into one later message.
  expect(sent).toHaveLength(2);
  await expect(page.locator('#wallpaper-engine-glass-sampler')).toHaveClass(/bar-visible/);
  expect(sent[0]).toMatchObject({ active: true, radius: 22, viewportWidth: 800, viewportHeight: 500 });
});
