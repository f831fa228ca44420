/*
 * Checks the DJ beat analysis in a running page: the analyser on drum files whose hit times are
 * known, the scheduler on long and short podcasts, and the dialog for local files. Each test first
 * puts a plain object in place of the audio, then works through the page's own globals or buttons
 * and judges by the beat map, the chip, the toast or the dialog's status. Where the order of
 * answers matters, routes wait on promises that the test resolves, so that passing states hold
 * still long enough to be read.
 */
import { expect, test, type Page } from '@playwright/test';
import { every, hitsFile } from './drums';
import { openPlayer } from './player';
import { toneFile } from './tones';

// A track that plays without a sound, so that nothing but the test moves.
async function openSilentPlayer(page: Page) {
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    Object.assign(window, { audio: { paused: false, currentTime: 2, duration: 30 } });
  });
}

test('the DJ grid lies on the kicks from the first to the last, whatever their tempo', async ({ page }) => {
  await openSilentPlayer(page);
  for (const bpm of [61, 118, 179]) {
    // At 61 bpm the hits are 0.984 s apart, which makes floor(117.6 / 0.984) + 1 = 120 of them.
    // They stop before second 118 of 120, so the last drum still fits into the file.
    const times = every(60 / bpm, 0.4, 118);
    const url = await hitsFile(page, times, 120);
    const map = await page.evaluate(url => {
      setDjModeActive(true, { localKey: 'K' });
      return analyzePodcastDjBeats(url, djBeatMapToken, 120);
    }, url);
    const beats = map!.beats as BeatEvent[];
    // For each hit, the distance to the nearest beat. One lost beat shows up in the maximum below,
    // while surplus beats don't count here.
    const missed = times.map(hit => Math.min(...beats.map(({ time }) => Math.abs(time - hit))));
    expect(Math.max(...missed), `${bpm}`).toBeLessThan(0.01);
    // A lower bound only: of 120 hits, at least 117 need a visual beat.
    expect(map!.visualBeatCount! / times.length, `${bpm}`).toBeGreaterThan(0.97);
    expect(map!.tempoSource).toBe('podcast-dj-low-offline');
    expect(beats.slice(0, 8).map(({ combo }) => combo)).toEqual(
      expect.arrayContaining(['downbeat', expect.stringMatching(/push|accent/)]),
    );
  }
  // A file without hits must still give a map, an empty one, and not null.
  const silence = await hitsFile(page, [], 20);
  expect(await page.evaluate(url => analyzePodcastDjBeats(url, djBeatMapToken, 20), silence)).toMatchObject({
    tempoSource: 'podcast-dj-low-empty',
    beats: [],
    visualBeatCount: 0,
  });
});

test('a long podcast plays on the map of its opening until the backend has the whole', async ({ page }) => {
  await openSilentPlayer(page);
  const asked: string[] = [];
  // Promise executors run at once, so both placeholders are replaced by the real resolvers before
  // the route can use them.
  let [noteWhole, answerWhole] = [() => {}, () => {}];
  const wholeAsked = new Promise<void>(resolve => (noteWhole = resolve));
  const wholeDue = new Promise<void>(resolve => (answerWhole = resolve));
  await page.route('**/api/podcast/dj-beatmap?*', async route => {
    const query = new URL(route.request().url()).searchParams;
    asked.push(`${query.get('url')} ${query.get('duration')} ${query.get('intro')}`);
    const intro = query.has('intro');
    if (!intro) noteWhole();
    // The opening is answered only once the whole has been asked for too. A page that asked for
    // one after the other would wait here forever, so this also proves that both requests are
    // under way together.
    await (intro ? wholeAsked : wholeDue);
    const reach = intro ? { partial: true, partialUntilSec: 180 } : { visualBeatCount: 5 };
    await route.fulfill({ json: { ok: true, map: { cameraBeats: [1, 2, 3, 4, 5], duration: 4000, ...reach } } });
  });
  await page.evaluate(() => {
    setDjModeActive(true, { type: 'podcast', id: 7 });
    schedulePodcastDjAnalysis('podcast:7', 'https://radio.example/7.mp3', djBeatMapToken, 4000);
  });
  const chip = page.locator('#beat-chip');
  await expect(chip).toHaveText(/DJ 开头已锁拍，全曲继续分析…/);
  // The partial map is in use but stays out of the cache, where it would later pass for the whole.
  expect(await page.evaluate(() => [currentDjBeatMap!.partial, 'podcast:7' in djBeatMapCache])).toEqual([true, false]);
  answerWhole();
  await expect(page.locator('#toast')).toContainText('DJ 离线锁拍完成: 5 个主拍');
  await expect(chip).not.toHaveClass(/show/);
  // Compared inside the page, because identity is lost when a value is sent to the test.
  expect(await page.evaluate(() => currentDjBeatMap === djBeatMapCache['podcast:7'])).toBe(true);
  // Sorted, since either request may come first. A missing intro reads as "null".
  expect(asked.sort()).toEqual(['https://radio.example/7.mp3 4000 180', 'https://radio.example/7.mp3 4000 null']);
});

test('a short podcast is analysed here, and one that has been left changes nothing', async ({ page }) => {
  await openSilentPlayer(page);
  const fetched: string[] = [];
  let leave = () => {};
  const left = new Promise<void>(resolve => (leave = resolve));
  await page.route('**/api/{audio,podcast}**', async route => {
    fetched.push(route.request().url().split('/api/')[1]);
    if (fetched.at(-1)!.startsWith('podcast')) return; // it never answers
    // Holds back the sound of podcast 1 until the test has moved on to another one.
    if (fetched.at(-1)!.endsWith('1')) await left;
    await route.fulfill({ body: Buffer.from(toneFile(20, { pitch: 60 })) });
  });
  const start = (id: number, seconds: number) =>
    page.evaluate(
      ([id, seconds]) => {
        // The mode is set first because the song key is read from it in the next line. Each start
        // also raises the token, so work begun earlier carries an outdated one.
        setDjModeActive(true, { type: 'podcast', id });
        schedulePodcastDjAnalysis(djMode.songKey, `http://radio.example/${id}`, ++djBeatMapToken, seconds);
      },
      [id, seconds],
    );
  await start(1, 3300);
  await expect(page.locator('#beat-chip')).toHaveText(/DJ 离线锁拍…|DJ 解码音频…|DJ kick scan/);
  // One second decides: 3300 seconds are analysed in the page, 3301 go to the backend.
  await start(3, 3301);
  await expect(page.locator('#beat-chip')).toHaveText('DJ 长播客后端锁拍...');
  // The sound of podcast 1 arrives only now, after its listener has left. The cache below must end
  // up with podcast 2 alone.
  leave();
  await start(2, 3300);
  await expect(page.locator('#toast')).toContainText('DJ 离线锁拍完成: ');
  const known = await page.evaluate(() => [
    Object.keys(djBeatMapCache),
    currentDjBeatMap === djBeatMapCache['podcast:2'],
  ]);
  expect(known).toEqual([['podcast:2'], true]);
  expect(fetched.at(-1)).toBe('audio?url=http%3A%2F%2Fradio.example%2F2');
});

test('a local file is analysed as its listener chooses, and asks no second time', async ({ page }) => {
  await openSilentPlayer(page);
  // 58 hits, from 0.4 to 28.9 s, hence the two digits expected in the status later.
  const url = await hitsFile(page, every(0.5, 0.4, 29), 30);
  const modal = page.locator('#local-beat-modal');
  const status = page.locator('#local-beat-status');
  const open = (url: string) =>
    page.evaluate(url => {
      const song = { type: 'local', localKey: `${url}`, name: 'Drums', localUrl: url };
      currentLocalSong = song;
      openLocalBeatModal(song, url);
    }, url);
  await open(url);
  await expect(page.locator('#local-beat-title')).toHaveText('Drums');
  await page.locator('#local-beat-tab-dj').click();
  // Start, look and cancel happen in one go without an await, so the analysis can't finish in
  // between.
  const whileAnalysing = await page.evaluate(() => {
    document.getElementById('local-beat-start-btn')!.click();
    const { className } = document.getElementById('local-beat-status')!;
    const mayWait = document.getElementById('local-beat-later-btn')!.checkVisibility();
    cancelLocalBeatAnalysis();
    return [className, mayWait];
  });
  expect(whileAnalysing).toEqual([expect.stringContaining('warn'), false]);
  await expect(status).toHaveText('已取消分析');
  expect(await page.evaluate(() => [djMode.active, localBeatAnalysis.active])).toEqual([false, false]);

  await page.locator('#local-beat-start-btn').click();
  await expect(status).toHaveText(/^DJ 分析完成: \d\d 个主拍$/);
  await expect(modal).toBeHidden();
  expect(await page.evaluate(() => [currentDjBeatMap!.tempoSource, djMode.active])).toEqual([
    'podcast-dj-low-offline',
    true,
  ]);

  // The address is also the song's localKey, so the same address finds the map made before.
  await open(url);
  await expect(page.locator('#local-beat-sub')).toHaveText('DJ 已缓存');
  await page.getByRole('button', { name: '使用缓存' }).click();
  await expect(modal).toBeHidden();

  // No such blob exists, so loading fails. The dialog then stays open with its message until it's
  // dismissed.
  await open('blob:gone');
  await page.locator('#local-beat-start-btn').click();
  await expect(status).toHaveText('分析失败，请换另一种模式重试');
  await expect(status).toHaveClass(/fail/);
  await page.locator('#local-beat-later-btn').click();
  await expect(modal).toBeHidden();
});
