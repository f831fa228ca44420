/*
 * Drives the player page through Playwright and checks how visual settings are loaded, mended,
 * saved and restored, then covers the idle schedulers and the small colour and number helpers.
 * Most tests seed localStorage through open, change the page's global fx object inside
 * page.evaluate, and read the result back with storedSettings. A reload serves both as a closing
 * page and as a fresh start, so it shows what really reached storage. Code inside evaluate runs in
 * the browser, so values from this module have to be passed in as arguments.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

const STORE = 'vorlane-current-fx-autosave-v1';
/**
 * Marks seeded settings as up to date. Without these two fields the loader converts the object as
 * an old one: preset 3 becomes 5 and desktopLyricsClickThrough is switched off.
 */
const current = { visualPresetSchema: 'skull-preset-v2', desktopLyricsSchema: 'desktop-lyrics-v3' };

const open = (page: Page, stored?: unknown) =>
  openPlayer(page, { storage: stored === undefined ? {} : { [STORE]: JSON.stringify(stored) } });
/**
 * A missing key gives null, which makes a later toMatchObject fail instead of passing on an empty
 * object.
 */
const storedSettings = (page: Page) => page.evaluate(key => JSON.parse(localStorage.getItem(key) ?? 'null'), STORE);

test('a new profile has the defaults, and the first change leaves the others alone', async ({ page }) => {
  await open(page);
  const changedAtStart = await page.evaluate(() => {
    const defaults = readFxSettings(packagedDefaultLyricLayoutRaw());
    const keys = Object.keys(fxDefaults) as FxKey[];
    // The comparison is by identity, so it suits plain values and null; a field holding a fresh
    // object would count as differing.
    return { count: keys.length, differing: keys.filter(key => defaults[key] !== fxDefaults[key]) };
  });
  // The count is pinned, so adding or removing a setting means changing 195 here too.
  expect(changedAtStart).toEqual({ count: 195, differing: [] });
  const archive = await page.request.get('/app/assets/vorlane/default-user-fx-archive.json');
  // The served archive and the snapshot in the page's code are two copies of the same defaults and
  // have to change together.
  expect((await archive.json()).snapshot).toEqual(await page.evaluate(() => clonePackagedDefaultFxSnapshot()));

  await page.keyboard.press('l');
  expect(await storedSettings(page)).toMatchObject({ particleLyrics: false });
  await page.evaluate(() => {
    fx.uiAccentColor = '#12ab34';
    saveLyricLayout({ user: true, reason: 'uiAccentColor' });
  });
  await page.reload();
  const differing = await page.evaluate(() => {
    const loaded = readSavedLyricLayout();
    // Only the key press and the accent colour may differ after the reload. A save that stored
    // other fields with changed values would lengthen this list.
    return (Object.keys(fxDefaults) as FxKey[]).filter(key => loaded[key] !== fxDefaults[key]);
  });
  expect(differing.sort()).toEqual(['particleLyrics', 'uiAccentColor']);
  expect(await page.evaluate(() => fx.uiAccentColor)).toBe('#12ab34');
});

test('a save writes the fields that its reason names and no others', async ({ page }) => {
  await open(page, { ...current, speed: 1.5, lyricScale: 0.8, lyricDisplayMode: 'dual', shelfAngleY: 20 });
  const save = (reason: FxSaveReason) =>
    page.evaluate(reason => {
      // Every field changes in memory first, so the stored object shows which of them each reason
      // let through.
      Object.assign(fx, { speed: 2, lyricScale: 1.2, lyricCustomLineCount: 4, lyricDisplayMode: 'custom' });
      Object.assign(fx, { shelfAngleY: -15, shelfAngleYManual: false });
      saveLyricLayout({ user: true, reason });
    }, reason);

  await save('reset:lyricScale');
  expect(await storedSettings(page)).toMatchObject({ speed: 1.5, lyricScale: 1.2, lyricDisplayMode: 'dual' });
  // The line count brings its display mode along: the stored mode turns from 'dual' to 'custom',
  // while speed stays at 1.5.
  await save('lyricCustomLineCount');
  expect(await storedSettings(page)).toMatchObject({ speed: 1.5, lyricCustomLineCount: 4, lyricDisplayMode: 'custom' });
  await save('reset:shelfAngleY');
  expect(await storedSettings(page)).toMatchObject({ speed: 1.5, shelfAngleY: -15, shelfAngleYManual: false });
  // An undo can touch any field, so this reason writes the whole state and speed finally becomes
  // 2.
  await save('consoleHistoryUndo');
  expect(await storedSettings(page)).toMatchObject({ speed: 2, autosaveReason: 'consoleHistoryUndo' });
});

test('changes that wait on the timer survive another change, another save and a page that closes', async ({ page }) => {
  await open(page);
  await page.evaluate(() => {
    fx.lyricScale = 1.3;
    scheduleLyricLayoutSave(5000, { user: true, reason: 'lyricScale' });
    fx.lyricOffsetX = 2;
    scheduleLyricLayoutSave(5000, { user: true, reason: 'lyricOffsetX' });
    fx.shelfSize = 1.1;
    // The two timers have 5 seconds left, so this immediate save has to carry their pending fields
    // along with its own.
    saveLyricLayout({ user: true, reason: 'shelfSize' });
  });
  expect(await storedSettings(page)).toMatchObject({ lyricScale: 1.3, lyricOffsetX: 2, shelfSize: 1.1 });
  await page.evaluate(() => {
    fx.bgFade = 0.9;
    scheduleLyricLayoutSave(5000, { user: true, reason: 'bgFade' });
  });
  // Closing the page must flush the waiting bgFade save, since its timer has had no time to fire.
  await page.reload();
  expect(await page.evaluate(() => [fx.lyricScale, fx.lyricOffsetX, fx.shelfSize, fx.bgFade])).toEqual([
    1.3, 2, 1.1, 0.9,
  ]);
});

test('broken and old stored values are mended field by field', async ({ page }) => {
  await open(page);
  const load = (stored: Record<string, unknown>) =>
    page.evaluate(
      ([key, text]) => {
        localStorage.setItem(key, text);
        return readSavedLyricLayout();
      },
      [STORE, JSON.stringify(stored)],
    );
  // Each pair holds the stored object and the fields expected after loading. Numbers out of range
  // are clamped, so point 99 gives 2.2 and preset 12 gives 8, while values of the wrong type fall
  // back, so speed 'fast' gives 1. Fields also depend on each other: a shelf angle of 20 is
  // dropped to 0 without its manual flag, but 40 with the flag is kept and clamped to 30.
  const cases: [Record<string, unknown>, Record<string, unknown>][] = [
    [
      { ...current, speed: 'fast', point: 99, lyricColor: 'red', shelfSize: null, lyricScale: {}, preset: 12, edge: 1 },
      { speed: 1, point: 2.2, lyricColor: '#a9b8c8', shelfSize: 0.92, lyricScale: 1, preset: 8, edge: false },
    ],
    [
      { ...current, performanceBackground: 'auto', liveBackgroundKeep: true, foregroundFpsMode: 'adaptive' },
      { performanceBackground: 'keep', liveBackgroundKeep: true, foregroundFpsMode: 'vsync' },
    ],
    [
      { ...current, shelf: 'stage', shelfPresence: 'always', shelfPinnedOpen: true, shelfAngleY: 20 },
      { shelf: 'stage', shelfPresence: 'always', shelfPinnedOpen: false, shelfAngleY: 0 },
    ],
    [
      { ...current, shelfAngleYManual: true, shelfAngleY: 40 },
      { shelfAngleY: 30, shelfAngleYManual: true },
    ],
    [
      { ...current, preset: 3 },
      { preset: 3, lyricWeight: 900, coverResolution: 1, desktopLyricsCinema: true },
    ],
    [
      { preset: 3, desktopLyricsClickThrough: true, desktopLyricsSize: 1.2 },
      { preset: 5, desktopLyricsClickThrough: false, desktopLyricsSize: 1.2, desktopLyricsCinema: false },
    ],
    [
      { ...current, backgroundMedia: { type: 'cover' }, backgroundImage: 'https://example.org/a.png' },
      { backgroundAlbumCover: true, backgroundMedia: null, backgroundImage: '' },
    ],
    [
      { ...current, backgroundImage: ' https://example.org/a.png', lyricFont: 'custom:gone' },
      { backgroundMedia: { type: 'image', src: 'https://example.org/a.png' }, lyricFont: 'sans' },
    ],
    [{ ...current, backgroundMedia: { type: 'video', src: 'file:///a.mp4' } }, { backgroundMedia: null }],
    [{ backgroundColor: '#123' }, { backgroundColor: '#112233', backgroundColorMode: 'custom' }],
    [{ backgroundOpacity: 0.5 }, { backgroundColorMode: 'custom', backgroundColorCustom: true }],
    [{ backgroundColor: '#123456', backgroundColorCustom: false }, { backgroundColorMode: 'cover' }],
    [
      { backgroundColorMode: 'cover', backgroundColorCustom: true },
      { backgroundColorMode: 'cover', backgroundColorCustom: false },
    ],
  ];
  // The cases run one after another because they share one page and one storage key.
  for (const [stored, loaded] of cases) expect(await load(stored)).toMatchObject(loaded);

  // An array, a null and cut-off JSON all have to load as defaults instead of throwing.
  for (const text of ['[1]', 'null', '{"speed":']) {
    const speed = await page.evaluate(
      ([key, text]) => {
        localStorage.setItem(key, text);
        return readSavedLyricLayout().speed;
      },
      [STORE, text],
    );
    expect(speed).toBe(1);
  }
});

test('a change to old settings keeps the preset that they meant', async ({ page }) => {
  await open(page, { preset: 3, speed: 1.5 });
  // The reason names only speed, yet the converted preset must survive too: if 3 were left beside
  // current schema marks, the next load would take it literally.
  await page.evaluate(() => saveLyricLayout({ user: true, reason: 'speed' }));
  await page.reload();
  expect(await page.evaluate(() => [fx.preset, playbackVisualPreset])).toEqual([5, 5]);
});

test('an automatic save waits out the start and never lays defaults over the user’s colours', async ({ page }) => {
  await open(page, { ...current, lyricColorMode: 'custom', lyricColor: '#ff0000', speed: 1.5 });
  await page.evaluate(() => {
    // Restarts the boot time, so the save below falls inside the start period however long the
    // page took to load.
    currentFxAutosaveBootAt = Date.now();
    fx.speed = 2;
    saveLyricLayout();
  });
  expect(await storedSettings(page)).toMatchObject({ speed: 1.5 });
  await page.evaluate(() => {
    // Moves the boot time back 7 seconds instead of waiting, after which the same automatic save
    // goes through.
    currentFxAutosaveBootAt -= 7000;
    saveLyricLayout();
  });
  expect(await storedSettings(page)).toMatchObject({ speed: 2, lyricColor: '#ff0000' });
  await page.evaluate(() => {
    // Simulates settings that fell back to defaults in memory. The automatic save must then leave
    // the stored speed of 2 and the custom colour mode as they are.
    fx = { ...fxDefaults };
    saveLyricLayout();
  });
  expect(await storedSettings(page)).toMatchObject({ speed: 2, lyricColorMode: 'custom' });
});

test('the host’s disk copy restores lost settings and holds the last change when the page closes', async ({ page }) => {
  // The init script runs again on every navigation, so the fake disk lives in sessionStorage,
  // which outlasts the reload.
  await page.addInitScript(() => {
    const read = () => JSON.parse(sessionStorage.getItem('disk') ?? '{"speed":1.7,"autosavedAt":5}');
    const desktopWindow = {
      isDesktop: true,
      readCurrentFxAutosaveSync: () => ({ payload: read() }),
      saveCurrentFxAutosaveSync: (payload: unknown) => sessionStorage.setItem('disk', JSON.stringify(payload)),
      // This promise never settles and writes nothing, so 2.1 can reach the disk only through the
      // synchronous call.
      saveCurrentFxAutosave: () => new Promise(() => {}),
    };
    Object.assign(window, { desktopWindow });
  });
  await open(page);
  expect(await page.evaluate(() => fx.speed)).toBe(1.7);
  expect(await storedSettings(page)).toMatchObject({ speed: 1.7 });
  await page.evaluate(() => {
    fx.speed = 2.1;
    saveLyricLayout({ user: true, reason: 'speed' });
  });
  await page.reload();
  expect(await page.evaluate(() => JSON.parse(sessionStorage.getItem('disk')!).speed)).toBe(2.1);
});

test('work is scheduled for idle moments, and on timers while the page is hidden', async ({ page }) => {
  // The fake clock must be in place before the page loads, so that the page's own timers use it.
  await page.clock.install();
  await open(page);
  await page.evaluate(async () => {
    const ran: string[] = ((window as any).ran = []);
    scheduleAnalysisTask(() => ran.push('analysis'));
    scheduleUiWarmTask(() => ran.push('warm'));
    scheduleVisualApply(() => ran.push('apply'), 20);
    // A missing task has to be ignored without stopping the others.
    scheduleAnalysisTask(null as any);
    await yieldToPaint();
    while (ran.length < 3) await yieldToIdle(50);
  });
  // Emptying the array in place keeps the reference that page callbacks push to, and each call
  // reports only what ran since the last one.
  const ran = () => page.evaluate(() => (window as any).ran.splice(0).sort());
  expect(await ran()).toEqual(['analysis', 'apply', 'warm']);

  await page.clock.pauseAt(Date.now() + 60_000);
  await page.evaluate(() => {
    const { ran } = window as any;
    window.isHiddenForBackgroundOptimization = () => true;
    // Animation frames never fire from here on, so whatever still runs must have come from a
    // timer.
    window.requestAnimationFrame = () => 0;
    yieldToIdle(2600).then(() => ran.push('idle'));
    scheduleVisualApply(() => ran.push('apply'), 100);
  });
  await page.clock.runFor(70);
  expect(await ran()).toEqual([]);
  // The clock has now advanced 1470 ms in all, so a hidden page ends the idle wait well before the
  // 2600 ms passed in.
  await page.clock.runFor(1400);
  expect(await ran()).toEqual(['apply', 'idle']);
});

test('colours and numbers', async ({ page }) => {
  await open(page);
  // Some results are less than obvious. Channels are clamped and rounded, so -3, 127.6 and 300
  // give 00, 80 and ff. In layoutNumber a null counts as 0 and is raised to the minimum 0.2
  // instead of taking the fallback 1. Frame rates snap to the nearest step, with 27, halfway
  // between 24 and 30, going up.
  const results = await page.evaluate(() => [
    ['#ABC', ' #A1B2C3 ', 'red', '#abcd', undefined].map(value => normalizeHexColor(value, '#010203')),
    normalizeHexColor('red', '#fff'),
    rgbToHexColor(-3, 127.6, 300),
    hslToRgb(0, 0, 0.5),
    [
      [255, 0, 0],
      [12, 200, 99],
      [90, 20, 230],
    ].map(([r, g, b]) => {
      const { h, s, l } = rgbToHsl(r, g, b);
      // The round trip through HSL must return the same three channels; Object.values relies on r,
      // g and b being created in that order.
      return Object.values(hslToRgb(h, s, l));
    }),
    escHtml(`<a href="x">it's & more</a>`),
    [
      layoutNumber('x', 0.5, 0, 1),
      layoutNumber(null, 1, 0.2, 1),
      layoutNumber('x', 'y', 3, 4),
      layoutInteger(7.5, 0, 0, 9),
    ],
    [1.25, 1.5, 2.6, 9, 'x'].map(normalizeLyricTextureClarity),
    [1, 0, 1.55, 0.75].map(coverParticleGridForResolution),
    [26, 27, 46, 91, -5].map(normalizeDesktopLyricsFps),
    [' 120 ', '144', 'VSYNC'].map(normalizeForegroundFpsMode),
  ]);
  expect(results).toEqual([
    ['#aabbcc', '#a1b2c3', '#010203', '#010203', '#010203'],
    '#a9b8c8',
    '#0080ff',
    { r: 128, g: 128, b: 128 },
    [
      [255, 0, 0],
      [12, 200, 99],
      [90, 20, 230],
    ],
    "&lt;a href=&quot;x&quot;&gt;it's &amp; more&lt;/a&gt;",
    [0.5, 0.2, 3, 8],
    [2, 4, 3, 4, 1],
    [119, 119, 183, 89],
    [24, 30, 60, 120, 0],
    ['120', 'vsync', 'vsync'],
  ]);
});
