/*
 * Checks the page's markup in two ways. The layout tests load it with an empty script in place of
 * the loader, add the state classes of a screen, fill in bulky content and compare the bounding
 * boxes of the parts that show. Faults are collected as text in the browser and expected to be
 * none, so a failure names the elements. The last test runs the real program and looks up the
 * functions that inline handlers call.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

// The markup and its styles alone, without the program: panels are opened by their state classes, as scripts do it.
const screens: Record<string, { open: Record<string, string>; apart: string[] }> = {
  playing: {
    open: { body: 'controls-visible', '#bottom-bar': 'visible', '#playlist-panel': 'peek' },
    apart: ['#top-right', '#bottom-bar', '#playlist-panel'],
  },
  searching: {
    open: { body: 'controls-visible', '#bottom-bar': 'visible', '#search-area': 'peek', '#search-results': 'show' },
    apart: ['#top-right', '#bottom-bar', '#search-box', '#upload-btn', '#search-mode-tabs', '#search-results'],
  },
  home: {
    open: { body: 'empty-home-active home-controls-locked', '#search-area': 'peek' },
    apart: [
      ...['#home-btn', '.top-account-pill', '#search-area'],
      ...['.daily-review-card', '.home-grid', '.home-listening', '#home-next-card'],
    ],
  },
  controls: {
    open: { body: 'controls-visible', '#bottom-bar': 'visible' },
    apart: ['#control-cover', '#control-title', '#time-display', '#progress-bar', '#bottom-bar .ctrl-btn'],
  },
  rating: {
    open: { body: 'controls-visible', '#bottom-bar': 'visible', '#tamsketh-feedback': 'show' },
    apart: ['#bottom-bar', '#tamsketh-feedback', '#top-right'],
  },
};

for (const [width, height] of [
  [1280, 720],
  [1920, 1080],
  [390, 844],
]) {
  test(`nothing overlaps or leaves the window at ${width} × ${height}`, async ({ page }) => {
    await page.setViewportSize({ width, height });
    await page.emulateMedia({ reducedMotion: 'reduce' });
    // Must be in place before the first goto; otherwise the program would start and change the
    // classes set here.
    await page.route('**/js/index-loader.js*', route => route.fulfill({ contentType: 'text/javascript', body: '' }));
    for (const [name, { open, apart }] of Object.entries(screens)) {
      // Loading afresh for each screen drops the classes and content of the one before.
      await page.goto('/app/');
      const faults = await page.evaluate(
        ([open, apart]) => {
          document.documentElement.classList.remove('simple-mode-preload');
          document.head.append(
            Object.assign(document.createElement('style'), { textContent: '*{transition:none!important}' }),
          );
          // Without the program these places would be empty. Five pills, thirty results and a long
          // title make the layout hold at its fullest.
          document.querySelector('#top-right')!.classList.add('account-pill-stack');
          document.querySelector('#user-btn')!.innerHTML = '<span class="top-account-pill"></span>'.repeat(5);
          document.querySelector('#search-results')!.innerHTML = '<div class="search-result"></div>'.repeat(30);
          document.querySelector('#control-title-text')!.textContent =
            '一首名字很长很长很长很长很长很长的歌 (Remastered)';
          for (const [selector, names] of Object.entries(open)) {
            document.querySelector(selector)!.classList.add(...names.split(' '));
          }
          const boxes = apart
            .flatMap(selector => [...document.querySelectorAll<HTMLElement>(selector)])
            .filter(element => element.checkVisibility({ visibilityProperty: true }))
            .map(element => ({ id: element.id || element.className, box: element.getBoundingClientRect() }));
          // Guards against an empty success: if the selectors match next to nothing, there is
          // nothing to overlap.
          const found = boxes.length < 3 ? ['too little shows'] : [];
          boxes.forEach(({ id, box }, index) => {
            if (box.left < 0 || box.right > innerWidth || box.top < 0) found.push(`${id} leaves the window`);
            // Comparing with later boxes alone looks at a pair once and never at a box with
            // itself.
            for (const other of boxes.slice(index + 1)) {
              // Negative means a gap. Boxes ending at 100 and starting at 99.5 share half a pixel,
              // which passes as rounding; a fault needs more than one pixel in both directions.
              const across = Math.min(box.right, other.box.right) - Math.max(box.left, other.box.left);
              const down = Math.min(box.bottom, other.box.bottom) - Math.max(box.top, other.box.top);
              if (across > 1 && down > 1) found.push(`${id} overlaps ${other.id}`);
            }
          });
          return found;
        },
        [open, apart] as const,
      );
      expect(faults, name).toEqual([]);
    }
  });
}

test('every operation that the page calls from its markup is there', async ({ page }) => {
  await openPlayer(page);
  const calls = await page.evaluate(() => {
    const names = new Set<string>();
    for (const element of document.querySelectorAll('*')) {
      for (const { name, value } of element.attributes) {
        if (!name.startsWith('on')) continue;
        // Takes names directly followed by a parenthesis, but not methods or control words: "if(a)
        // event.stopPropagation(); toggle()" yields just toggle.
        for (const [, called] of value.matchAll(/(?<![.\w$])(?!(?:if|for|while|switch)\b)([\w$]+)\s*\(/g))
          names.add(called!);
      }
    }
    // The type is looked up in the page because functions can't be returned from evaluate.
    return [...names].map(name => [name, typeof (window as unknown as Record<string, unknown>)[name]]);
  });
  // Without this floor, a pattern that matched nothing would pass the check below.
  expect(calls.length).toBeGreaterThan(100);
  expect(calls.filter(([, type]) => type !== 'function')).toEqual([]);
});
