/*
 * Plays songs in the served app and measures how long the sung line takes to be visible after each
 * gesture. stageTakes asks stageNow inside the page again and again until the song plays and its
 * line stands. The gestures run in list order on one page, so each one starts from the position
 * and the settings that the earlier ones left. The times are judged together at the end, so a slow
 * gesture doesn't keep the later ones from being tried.
 */
import { expect, test, type Page } from '@playwright/test';

// An evening as a listener has it: the page as it's served, its own backend, the running clock, and nothing but mouse and
// keys. After each gesture, the line that's sung has to stand on the stage.

const STAGE_MS = 2000;

/** What is sung now, and whether it can be seen. Only reads. */
function stageNow() {
  const now = getAdjustedLyricPlaybackTime(audio?.currentTime ?? 0);
  // The last line that has begun, or -1 before the first one. Of lines with the same time, the
  // last wins.
  const line = lyricsLines.findLastIndex(({ t }) => t <= now);
  const mesh = stageLyrics.current;
  const rows = mesh?.userData.lyric.rowLayers ?? [];
  // Before the first line, the song's title stands there.
  const row = line < 0 ? rows[0] : rows.find(({ isPrimary, lineIndex }) => isPrimary && lineIndex === line);
  // Climbs from the row to its parents as long as each is visible. Only an unbroken chain ends at
  // the scene; a hidden group or a detached mesh stops it earlier. A row that isn't uploaded
  // starts as null, and the comparison below then fails before row is touched.
  let object: THREE.Object3D | null = row?.renderLineUploaded ? row.mesh : null;
  while (object?.visible && object.parent) object = object.parent;
  return {
    sings: !!audio && !audio.paused && lyricsLines.length > 0,
    line: line < 0 ? playQueue[currentIdx]?.name : lyricsLines[line].text,
    stands: object === scene && getLyricTextureMaterialOpacity(row!.mat) > 0.4,
  };
}

async function click(page: Page, selector: string) {
  await page.locator(selector).filter({ visible: true }).first().click();
}

/** The control bar comes with the pointer. */
async function control(page: Page, selector: string) {
  const { width, height } = page.viewportSize()!;
  // Two different places, so that at least one move is a real one wherever the pointer was.
  await page.mouse.move(width / 2, height - 60);
  await page.mouse.move(width / 2, height - 50);
  await click(page, selector);
}

async function seek(page: Page, share: number) {
  const { x, y, width, height } = (await page.locator('#progress-bar').boundingBox())!;
  await page.mouse.click(x + width * share, y + height / 2);
}

/** The visual console belongs to the DIY mode. */
async function choose(page: Page, tab: string, selector: string) {
  // Each step is taken only if its result isn't on screen yet, so this works from any state an
  // earlier gesture left.
  if (!(await page.locator('#fx-fab').isVisible())) await click(page, '[aria-label*="DIY"]');
  if (!(await page.locator('#fx-panel').isVisible())) await click(page, '#fx-fab');
  await click(page, `#fx-console-tab-${tab}`);
  const button = page.locator(selector);
  // A button in a folded group is reached by opening the group that contains it.
  if (!(await button.isVisible())) {
    await page.locator('.fx-console-group', { has: button }).locator('.fx-fold-head').click();
  }
  await button.click();
}

const lines = (mode: string) => (page: Page) => choose(page, 'lyrics', `[data-lyric-display-mode=${mode}]`);
const translation = (mode: string) => (page: Page) => choose(page, 'lyrics', `[data-lyric-translation-mode=${mode}]`);
/**
 * Expects a playing song: if it were paused, the first press would start it and the poll would
 * fail.
 */
const pauseAndPlay = async (page: Page) => {
  await control(page, '#play-btn');
  await expect.poll(() => page.evaluate(() => audio!.paused)).toBe(true);
  await page.waitForTimeout(500);
  await control(page, '#play-btn');
};

/**
 * The names are the keys of the measured times, so they must differ; a second use would overwrite
 * the first result.
 */
const GESTURES: [string, (page: Page) => Promise<void>][] = [
  ['pause and play', pauseAndPlay],
  ['far ahead', page => seek(page, 0.6)],
  ['pause and play there', pauseAndPlay],
  ['back', page => seek(page, 0.2)],
  ['one line', lines('single')],
  ['one line, pause and play', pauseAndPlay],
  ['one line, far ahead', page => seek(page, 0.5)],
  ['two lines', lines('dual')],
  ['three lines', lines('triple')],
  ['many lines', lines('custom')],
  ['five lines', lines('cinema')],
  ['no translation', translation('off')],
  ['all translations', translation('multi')],
  ['another font', page => choose(page, 'lyrics', '#lyric-font-grid [data-font=song]')],
  ['another preset', page => choose(page, 'home', '#preset-grid > :nth-child(4)')],
  ['lines leave with a pause', page => choose(page, 'lyrics', '#t-lyricPauseHold')],
  ['these, pause and play', pauseAndPlay],
  [
    'no lyrics, and lyrics',
    async page => {
      await control(page, '#lyrics-toggle-btn');
      await page.waitForTimeout(1000);
      await control(page, '#lyrics-toggle-btn');
    },
  ],
  [
    'home and back',
    async page => {
      await click(page, '#home-btn');
      await expect(page.locator('#empty-home')).toBeVisible();
      await click(page, '#home-btn');
    },
  ],
  ['next', page => control(page, '#next-btn')],
  ['previous', page => control(page, '#prev-btn')],
  [
    'reload',
    async page => {
      await page.reload();
      await expect(page.locator('#splash')).toBeHidden();
      await control(page, '#play-btn');
    },
  ],
];

async function search(page: Page, text: string) {
  await page.locator('#search-input').fill(text);
  await page.keyboard.press('Enter');
  await expect(page.locator('.search-title').first()).toContainText(text);
}

/** How long the sung line takes to stand on the stage. */
async function stageTakes(page: Page): Promise<number> {
  // Taken before the wait below, so that second counts: no result is under about 1000 ms, and a
  // gesture has roughly one more second until STAGE_MS.
  const start = Date.now();
  // At first, the old line may still be leaving.
  await page.waitForTimeout(1000);
  for (;;) {
    const { sings, stands } = await page.evaluate(stageNow);
    const ms = Date.now() - start;
    // After 15 seconds it returns the time instead of throwing, so the gesture is listed by name
    // with the other slow ones.
    if ((sings && stands) || ms > 15_000) return ms;
  }
}

test('the words stay with the song, whatever the listener does', async ({ page }) => {
  const faults: string[] = [];
  // The listener belongs to the page object and so outlasts the reload among the gestures.
  page.on('pageerror', error => faults.push(error.message));
  await page.goto('/app/');
  await expect(page.locator('#splash')).toBeHidden();
  await search(page, '把月光还给海');
  await click(page, '.search-play');
  // Measuring starts once the song really runs, so loading it isn't counted.
  await expect.poll(() => page.evaluate(() => (audio?.currentTime ?? 0) > 0)).toBe(true);

  const took: Record<string, number> = { 'a song': await stageTakes(page) };
  for (const [gesture, act] of GESTURES) {
    await act(page);
    took[gesture] = await stageTakes(page);
  }
  console.log(took);
  // Keeps only the slow ones, so a failure shows just those gestures with their times.
  expect(Object.entries(took).filter(([, ms]) => ms > STAGE_MS)).toEqual([]);
  expect(faults).toEqual([]);
});

test('a song passes into the next one', async ({ page }) => {
  await page.goto('/app/');
  await expect(page.locator('#splash')).toBeHidden();
  await search(page, '失眠的海岸线');
  await click(page, '.search-play');
  await search(page, '旧时雨季');
  await click(page, '.add-btn');
  await control(page, '#tamsketh-automix-btn');
  // The seek has to wait for this class, since it brings the transition close.
  await expect(page.locator('#tamsketh-automix-btn')).toHaveClass(/automix-ready/, { timeout: 60_000 });
  await seek(page, 0.6);

  // It asks how the transition was.
  await expect(page.locator('#tamsketh-feedback')).toHaveClass(/show/, { timeout: 60_000 });
  await expect(page.locator('#control-title-text')).toHaveText('旧时雨季');
  expect(await stageTakes(page)).toBeLessThan(STAGE_MS);
});
