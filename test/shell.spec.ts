/*
 * Checks the player around its scene: the splash and its keys, starts under hard conditions (no
 * WebGL, no network, a missing module), and then toasts, dialogs, script loading, resizing and
 * login data. Conditions that the start must meet are set up before openPlayer, through init
 * scripts, routes, storage or a browser context, since the page reads them while loading.
 * Time-dependent tests hold the page's clock and move it by exact amounts. Page functions are
 * often replaced by recorders, so that calls can be counted without their effects.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

const bodyHas = (page: Page, name: string) => page.evaluate(name => document.body.classList.contains(name), name);

// Nothing moves on until the test lets time pass.
async function openSplash(page: Page, storage = {}) {
  // The clock is in place before the page loads, so the splash's timers and animation frames run
  // on it from the start.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  await openPlayer(page, { storage, at: 'splash' });
}

test('the splash gets ready, leaves by itself and hands over to the home screen', async ({ page }) => {
  await openSplash(page);
  expect(await bodyHas(page, 'splash-active')).toBe(true);
  const splash = page.locator('#splash');
  await page.clock.runFor(1000);
  await expect(splash).toHaveClass('ready');
  await expect(splash).toHaveAttribute('aria-label', '点击进入沃澜声');
  await page.clock.runFor(2000);
  await expect(splash).toBeHidden();
  expect(await page.evaluate(() => [document.body.className.includes('splash'), splashAnimating])).toEqual([
    false,
    false,
  ]);
});

test('a key enters before the splash is ready, and a second one changes nothing', async ({ page }) => {
  await openSplash(page);
  await page.keyboard.press('Space');
  expect(await bodyHas(page, 'splash-revealing')).toBe(true);
  await page.evaluate(() => {
    var reveals = 0;
    // The real function is kept before its name is taken over, or the wrapper would call itself.
    // The wrapper goes in after the first key and before the second, so a reveal started by either
    // one is counted in the title.
    const reveal = finishSplashReveal;
    Object.assign(window, {
      finishSplashReveal: (...args: Parameters<typeof reveal>) => {
        document.title = `reveals ${++reveals}`;
        reveal(...args);
      },
    });
  });
  await page.keyboard.press('Enter');
  await page.clock.runFor(5000);
  await expect(page).toHaveTitle('reveals 1');
  await expect(page.locator('#splash')).toBeHidden();
});

test('no key reaches what lies behind the splash', async ({ page }) => {
  await openSplash(page);
  await page.clock.runFor(2000); // a remote's focus waits behind it by now
  const state = () =>
    page.evaluate(() => [diyPlayerMode, fx.particleLyrics, document.activeElement!.id, document.body.className]);
  const [isDiy, hasLyrics, waiting] = await state();
  for (const key of ['l', 'ArrowDown']) await page.keyboard.press(key);
  expect((await state()).slice(0, 3)).toEqual([isDiy, hasLyrics, waiting]);
  // Tab and Enter belong to the splash itself: focus moves onto it and the reveal begins, while
  // the player mode and the lyrics setting stay as they were.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await state()).toEqual([isDiy, hasLyrics, 'splash', expect.stringContaining('splash-revealing')]);
});

test('Enter that comes just after the splash has left opens nothing', async ({ page }) => {
  await page.setViewportSize({ width: 1280, height: 720 }); // the home screen leaves the launcher in view
  await openSplash(page, { 'vorlane-diy-player-mode-v1': '1' });
  await page.clock.runFor(3000);
  await expect(page.locator('#splash')).toBeHidden();
  await expect(page.locator('#fx-fab')).toBeFocused();
  // No time has passed since the splash was found hidden, so this Enter must be ignored although
  // the button has focus. The same key 500 ms later opens the panel.
  await page.keyboard.press('Enter');
  await page.clock.runFor(500);
  await expect(page.locator('#fx-panel')).not.toHaveClass(/peek/);
  await page.keyboard.press('Enter');
  await page.clock.runFor(500);
  await expect(page.locator('#fx-panel')).toHaveClass(/peek/);
});

test('the fast start opens its gate without an animation frame', async ({ page }) => {
  // Callbacks are accepted and never run, so a start that waits for a frame would stay behind its
  // gate.
  await page.addInitScript(() => (window.requestAnimationFrame = () => 0));
  await openPlayer(page, { storage: { 'vorlane-startup-fast-skip-v1': '1' }, at: 'splash' });
  await expect(page.locator('html')).not.toHaveClass(/startup-fast-skip-preload/);
  await expect(page.locator('#splash')).toBeHidden();
  // The gate is open by now, and a further call to release it is expected to answer false.
  expect(await page.evaluate(() => [releaseStartupFastSkipPreload(), splashSoundPlayed])).toEqual([false, false]);
});

test('without a shader the splash is drawn in 2D', async ({ page }) => {
  await page.addInitScript(() => {
    const shaderParameter = WebGLRenderingContext.prototype.getShaderParameter;
    WebGLRenderingContext.prototype.getShaderParameter = function (shader, name) {
      // The splash canvas gets false for whatever is asked about a shader, so compiling seems to
      // have failed. Other canvases get the real answer.
      return (this.canvas as HTMLCanvasElement).id !== 'splash-canvas' && shaderParameter.call(this, shader, name);
    };
  });
  await openPlayer(page, { at: 'splash' });
  const lit = await page.evaluate(() => {
    drawVorlaneSplash2d(splashCtx!, 1.6);
    const { width, height } = splashCanvas!;
    const [r, g, b] = splashCtx!.getImageData(width / 2, height / 2, 1, 1).data;
    // A canvas that has given a WebGL context can't give a 2D one, so the drawing must be on a
    // canvas that is really in the page; a detached one yields false here and fails the check. The
    // middle pixel's colours must add up to more than 300 of 765.
    return splashCanvas!.isConnected && r + g + b;
  });
  expect(lit).toBeGreaterThan(300);
});

// In the first case the WebGL names exist but no context is given; in the second the names are
// gone from window too, so code that merely mentions them would throw.
for (const [what, knows] of [
  ['offers', true],
  ['knows', false],
] as const) {
  test(`where the browser ${what} no WebGL, music plays and a word stands in the scene’s place`, async ({ page }) => {
    const errors: string[] = [];
    page.on('pageerror', error => errors.push(error.message));
    await page.addInitScript(knows => {
      const { getContext } = HTMLCanvasElement.prototype as any;
      // A plain function and not an arrow, because this has to be the canvas that was asked. 2D
      // contexts still come from the real method.
      HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...more: unknown[]) {
        return kind.startsWith('webgl') ? null : getContext.call(this, kind, ...more);
      } as typeof getContext;
      const names = Object.getOwnPropertyNames(window).filter(name => name.startsWith('WebGL'));
      if (!knows) for (const name of names) Reflect.deleteProperty(window, name);
    }, knows);
    await openPlayer(page, { draws: true });
    await expect(page.getByText('浏览器没有提供 WebGL')).toBeVisible();
    await page.locator('#search-input').fill('海');
    await page.locator('#search-input').press('Enter');
    await page.locator('#search-results').getByText('把月光还给海').first().click();
    await page.waitForFunction(() => audio && audio.currentTime > 0.5);
    await page.evaluate(async () => {
      // Each preset gets an animation frame before the next is set, so errors thrown while it runs
      // have a chance to reach the list.
      for (let preset = 0; preset < presetMeta.length; preset++) {
        setPreset(preset, { silent: true });
        await new Promise(requestAnimationFrame);
      }
      // The last one's page has heard what it has to show.
      await until(() => (sonicWorkshop.iframe?.contentWindow as any)?.wallpaperPropertyListener);
    });
    expect(errors).toEqual([]);
  });
}

test('an Android shell shows no splash and drops the fast start', async ({ browser }) => {
  // The user agent belongs to the context, so the test makes its own and has to close it.
  const context = await browser.newContext({ userAgent: 'Mozilla/5.0 (Linux; Android 14) Mobile' });
  const page = await context.newPage();
  await openPlayer(page, { storage: { 'vorlane-startup-fast-skip-v1': '1' }, at: 'splash' });
  await expect(page.locator('#splash')).toBeHidden();
  expect(await bodyHas(page, 'splash-active')).toBe(false);
  await expect(page.locator('html')).toHaveClass(/vorlane-mobile-shell vorlane-mobile-landscape/);
  expect(await page.evaluate(() => localStorage.getItem('vorlane-startup-fast-skip-v1'))).toBeNull();
  await context.close();
});

test('an offline start works after one visit, and starts leave one copy of each module', async ({ page, context }) => {
  await openPlayer(page, { at: 'splash' });
  await page.evaluate(async () => {
    // One cache carries the app's prefix with an older name and has to disappear; the other
    // belongs to someone else on the same origin and has to survive.
    await caches.open('vorlane-app-v1-old');
    await caches.open('a-neighbour');
    await navigator.serviceWorker.register('sw.js');
    // The page was loaded without a worker, so it has no controller until the new worker takes it
    // over.
    await until(() => navigator.serviceWorker.controller);
  });
  const cached = () =>
    page.evaluate(async () => {
      const names = (await caches.keys()).sort();
      // Sorted, a-neighbour comes before the app's cache, so the last name is the one to look
      // into.
      const keys = await (await caches.open(names.at(-1)!)).keys();
      return { names, addresses: keys.map(key => key.url) };
    });
  const { names } = await cached();
  expect(names).toEqual(['a-neighbour', expect.stringMatching(/^vorlane-app-v20260801-tv-release-\w{8}$/)]);

  await page.reload();
  const { addresses } = await cached();
  await page.reload();
  // The same module under another query must not add an entry; otherwise the cache would grow with
  // each new address.
  await page.evaluate(() => fetch(`js/modules/11-main-loop.js?v=${Date.now()}`));
  expect((await cached()).addresses.sort()).toEqual(addresses.sort());
  expect(addresses.filter(address => address.includes('11-main-loop'))).toHaveLength(1);

  await context.setOffline(true);
  await page.goto('/app/');
  await expect(page.locator('#splash')).toHaveClass(/hide/);
  // A frame whose page can't come must not show the player in its place.
  const isPlayer = await page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = 'workshop/vorlane-bridge.html';
    // An iframe's load event also comes for an error page, so this doesn't hang offline. The
    // document of such a page may be out of reach, and the null then counts as no player.
    const loaded = new Promise(done => (frame.onload = done));
    document.body.append(frame);
    await loaded;
    return !!frame.contentDocument?.getElementById('splash');
  });
  expect(isPlayer).toBe(false);
});

test('a library whose tag failed is read again, and a missing module is on record', async ({ page }) => {
  // Just addresses that end in an eight-character version are cut off. The second reading has to
  // use a different address to get through, or typeof gsap would be undefined below.
  await page.route(/vendor\/gsap\.js\?v=\w{8}$/, route => route.abort());
  await page.route(/05-playback\/07-search\.js/, route => route.fulfill({ status: 404 }));
  await openPlayer(page, { at: 'splash' });
  const start = await page.evaluate(() => {
    const errors = (window as any).__vorlaneRuntimeErrors.map((entry: { message: string }) => entry.message);
    return { library: typeof gsap, program: 'animate' in window, errors };
  });
  const message = 'Failed to load Vorlane module: js/modules/05-playback/07-search.js (404)';
  expect(start).toEqual({ library: 'object', program: false, errors: [expect.stringContaining(message)] });
});

test('a toast shows plain text until 2.6 s after the last one', async ({ page }) => {
  await page.clock.install();
  await openPlayer(page);
  // The clock can be paused only at a time that still lies ahead, so the pause is set a minute on.
  await page.clock.pauseAt(Date.now() + 60_000);
  const toast = page.locator('#toast');
  await page.evaluate(() => showToast('<b>第一条</b>'));
  await expect(toast).toHaveText('<b>第一条</b>');
  await page.clock.runFor(1000);
  await page.evaluate(() => showToast(42));
  // The second toast came at 1.0 s, so this is 3.5 s: past 2.6 s, when the first would have gone,
  // and short of 3.6 s, when the second goes. Another 200 ms passes that.
  await page.clock.runFor(2500);
  await expect(toast).toHaveClass(/show/);
  await expect(toast).toHaveText('42');
  await page.clock.runFor(200);
  await expect(toast).not.toHaveClass(/show/);
});

test('a library runs only with the right digest, and an address is fetched once', async ({ page }) => {
  let requests = 0;
  await page.route('**/optional/*.js', route => {
    requests++;
    return route.fulfill({ contentType: 'text/javascript', body: 'document.title = "ran"' });
  });
  await openPlayer(page);
  const load = (src: string, digest: string) =>
    page.evaluate(
      ([src, digest]) => {
        if (digest) RUNTIME_PACKAGE_INTEGRITY[src] = digest;
        return loadScriptOnce(src).then(
          () => 'loaded',
          () => 'rejected',
        );
      },
      [src, digest],
    );
  expect(await load('vendor/optional/unlisted.js', '')).toBe('rejected');
  expect(requests).toBe(0);
  // The digest has the form of a SHA-256 in base64, 43 characters and padding, so it is refused
  // for not matching and not for its shape.
  expect(await load('vendor/optional/wrong.js', `sha256-${'A'.repeat(43)}=`)).toBe('rejected');
  expect(await load('vendor/optional/wrong.js', '')).toBe('loaded'); // not fetched again
  expect([requests, await page.title()]).toEqual([1, '沃澜声']);
  const digest = await page.evaluate(async () => {
    // This text must stay the same as the body served above, or the digest computed here won't
    // fit.
    const hash = await crypto.subtle.digest('SHA-256', new TextEncoder().encode('document.title = "ran"'));
    return `sha256-${btoa(String.fromCharCode(...new Uint8Array(hash)))}`;
  });
  expect(await load('vendor/optional/right.js', digest)).toBe('loaded');
  expect(await page.title()).toBe('ran');
});

test('a dialog opened again while it closes stays open, and only the dark around it closes it', async ({ page }) => {
  await openPlayer(page);
  const calls = await page.evaluate(async () => {
    const mask = document.createElement('div');
    mask.className = 'modal-mask';
    mask.innerHTML = '<div class="modal"><p>…</p></div>';
    document.body.append(mask);
    const calls: string[] = [];
    const standsStill = async () => {
      // A frame goes by first, so that a tween about to start is under way before the wait for
      // none begins.
      await new Promise(requestAnimationFrame);
      await until(() => !gsap.getTweensOf(mask).length);
    };
    // The mask isn't open yet, and its callback is still expected. The one passed two lines on
    // must not be called, because the dialog is opened again first; interrupted is therefore
    // absent from the result.
    closeAnimatedModal(mask, () => calls.push('was closed'));
    openAnimatedModal(mask);
    closeAnimatedModal(mask, () => calls.push('interrupted'));
    openAnimatedModal(mask); // before the closing has drawn a frame
    await standsStill();
    calls.push(`${mask.className} ${mask.style.opacity}`);
    closeAnimatedModal(mask, () => calls.push('closed'));
    await standsStill();
    // After closing, the style attribute is present but empty, so the expected text ends in a
    // space; a leftover opacity would show up here.
    calls.push(`${mask.className} ${mask.getAttribute('style')}`);

    mask.id = 'login-modal';
    // The mask stands at the end of the body, so the lookup finds the player's own dialog with
    // this id first and the mask takes its place.
    document.getElementById('login-modal')?.replaceWith(mask);
    Object.assign(window, { closeLoginModal: () => calls.push('backdrop') });
    bindModalBackdropClose();
    // Bound a second time on purpose of the count: one click on the mask must still give a single
    // backdrop, and the click on the paragraph inside gives none.
    bindModalBackdropClose();
    mask.querySelector('p')!.click();
    mask.click();
    return calls;
  });
  expect(calls).toEqual(['was closed', 'modal-mask show 1', 'closed', 'modal-mask ', 'backdrop']);
});

test('a resize in fullscreen refreshes the view until the window has settled', async ({ page }) => {
  await openPlayer(page, { held: true });
  await page.evaluate(() => {
    const snaps: number[] = ((window as any).snaps = []);
    Object.assign(window, { requestStageLyricCameraSnap: (frames: number) => snaps.push(frames) });
    desktopRuntimeState.fullscreen = true;
    window.dispatchEvent(new Event('resize'));
  });
  await page.clock.runFor(600);
  const snaps = await page.evaluate(() => {
    // This direct call follows the 600 ms, so what it records stands after the entries left by the
    // resize.
    refreshMainRendererViewport('restore');
    return (window as any).snaps;
  });
  expect(snaps).toEqual([4, 4, 4, 4, 10]);
});

test('login lookups', async ({ page }) => {
  await openPlayer(page);
  // For qq, svipType 2 outweighs a vipLevel of none, but vipType 11 doesn't; without a vipLevel,
  // 11 gives vip. The same memberName is svip for qq and vip for netease, and a label that
  // contains VIP can still mean none.
  const levels = await page.evaluate(() =>
    (
      [
        ['qq', { vipLevel: 'none', svipType: 2 }],
        ['qq', { vipLevel: 'none', vipType: 11 }],
        ['qq', { vipType: 11 }],
        ['spotify', { product: 'premium' }],
        ['qq', { memberName: '豪华绿钻' }],
        ['netease', { memberName: '豪华绿钻' }],
        ['netease', { vipLabel: '无VIP' }],
        ['netease', {}],
        ['spotify', normalizeSpotifyLoginStatus({ loggedIn: true, product: 'Premium' })],
        ['spotify', normalizeSpotifyLoginStatus({ product: 'Premium' })],
      ] as [ServiceKey, object][]
    ).map(([provider, status]) => providerVipLevel(provider, status)),
  );
  // A signed-out Premium account keeps its product, but its level says none.
  expect(levels).toEqual(['svip', 'none', 'vip', 'vip', 'svip', 'vip', 'none', 'none', 'vip', 'none']);

  // A nickname that merely repeats the account number gives way to the service's name, or to the
  // profile's name with its spaces trimmed and collapsed. The short 1234, with nothing else to go
  // by, is kept.
  const names = await page.evaluate(() =>
    [
      { nickname: 'QQ 1234567', uin: '1234567' },
      { nickname: '1234567', profile: { name: ' 林  野 ' } },
      { nickname: '1234' },
    ].map(status => providerAccountIdentity('qq', status)),
  );
  expect(names).toEqual(['QQ 音乐', '林 野', '1234']);

  const rest = await page.evaluate(() => {
    // The repeated spotify and the unknown entry are dropped, and the services not mentioned
    // follow at the end. Text that can't be parsed gives an order that begins with netease.
    localStorage.setItem('vorlane-account-provider-order-v1', '["spotify","qq","spotify","?"]');
    const order = accountProviderOrder();
    localStorage.setItem('vorlane-account-provider-order-v1', '{broken');
    const web = normalizeQishuiLoginStatus({ configured: true, webSession: true, capabilities: { playableUrl: true } });
    // A public catalogue alone allows searching without counting as logged in.
    const open = normalizeQishuiLoginStatus({ publicCatalog: true });
    return {
      order,
      broken: accountProviderOrder()[0],
      web: [web.nickname, web.playbackKeyReady, web.searchReady],
      open: [open.loggedIn, open.searchReady],
      badge: providerVipBadge('qq', normalizeQQLoginStatus({ loggedIn: true })),
      text: qqLoginStatusText({ loggedIn: true }),
    };
  });
  expect(rest).toEqual({
    order: ['spotify', 'qq', 'netease', 'kugou', 'qishui'],
    broken: 'netease',
    web: ['汽水音乐账号', true, true],
    open: [false, true],
    badge: '<span class="top-account-vip qq pending">待同步</span>',
    text: 'QQ 会话需要重新授权 · 会员状态待同步',
  });
});
