/*
 * Follows the preferred sound quality from its stored text to the level in use, the menu, the
 * restart of a playing track and the labels. The preference is kept for each service, while
 * account and track may allow less than it asks for. The tests set the page's globals or its
 * storage and compare what the player makes of them.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

const STORE = 'vorlane-playback-quality-v1';
const defaults = { netease: 'hires', qq: 'lossless', kugou: 'lossless', qishui: 'standard', spotify: 'standard' };

test('whatever is stored, each service has a level', async ({ page }) => {
  await openPlayer(page);
  // A bare word such as 'flac' sets netease, qq and kugou, while the other two keep their
  // defaults. In an object each service is read for itself: null gives the default, 'master'
  // becomes hires for qq, and the unknown '?' becomes hires for spotify. Text that can't be parsed
  // gives the defaults.
  const stored: [text: string, levels: object][] = [
    ['flac', { ...defaults, netease: 'lossless', qq: 'lossless', kugou: 'lossless' }],
    ['[1]', { ...defaults, qq: 'hires', kugou: 'hires' }],
    ['null', defaults],
    [
      '{"netease":null,"qq":"master","kugou":"svip","spotify":"?"}',
      { ...defaults, qq: 'hires', kugou: 'jymaster', spotify: 'hires' },
    ],
    ['{', defaults],
  ];
  for (const [text, levels] of stored) {
    await page.evaluate(([key, text]) => localStorage.setItem(key, text), [STORE, text]);
    expect(await page.evaluate(() => readPlaybackQualityPreference()), text).toEqual(levels);
  }
});

// What the menu shows: each option's level with the states it is in, and its small text.
const menu = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLButtonElement>('#quality-option-list button')].map(option =>
      [
        option.dataset.quality,
        ...['active', 'locked', 'cap-locked'].filter(state => option.classList.contains(state)),
        option.disabled ? 'disabled' : '',
      ]
        .filter(Boolean)
        .join(' '),
    ),
  );

test('the menu offers what account and track allow', async ({ page }) => {
  await openPlayer(page, { storage: { [STORE]: '{"netease":"jymaster"}' } });
  const chip = page.locator('#quality-btn');
  await expect(chip).toHaveText('臻音');
  await expect(chip).toHaveAttribute('title', '网易云音质: 高清臻音 · 超清母带需网易云 SVIP');
  // The stored jymaster needs a membership that this account lacks, so hires is the active level.
  expect(await menu(page)).toEqual(['jymaster locked disabled', 'hires active', 'lossless', 'exhigh', 'standard']);

  const marked = await page.evaluate(() => {
    playQueue = [{ id: 1, name: 'Moon' }];
    currentIdx = 0;
    // The first call sets the ceiling to lossless. Hires would raise it and the second lossless
    // changes nothing, so both return false.
    return ['lossless', 'hires', 'lossless'].map(level =>
      markPlaybackQualityRuntimeCap(playQueue[0], undefined, level, 'test'),
    );
  });
  expect(marked, 'a ceiling only comes down').toEqual([true, false, false]);
  await expect(chip).toHaveText('SQ');
  await expect(chip).toHaveAttribute('title', '网易云音质: 无损 · 超清母带需网易云 SVIP | 当前歌曲最高: 无损');
  expect(await menu(page)).toEqual([
    'jymaster locked cap-locked disabled',
    'hires locked cap-locked disabled',
    'lossless active',
    'exhigh',
    'standard',
  ]);
  await expect(page.locator('#quality-option-list small').first()).toHaveText('当前最高 无损');
  await page.evaluate(() => setPlaybackQuality('hires'));
  await expect(page.locator('.source-fallback-card')).toContainText('当前歌曲最高可播 无损');
  // The refused choice has not been stored, and neither has the ceiling: the preference is still
  // the one from the start.
  expect(await page.evaluate(() => getProviderPlaybackQuality())).toBe('jymaster');
});

test('a choice is kept, and restarts the track that plays where it stands, with its way into the next', async ({
  page,
}) => {
  await openPlayer(page);
  const starts = await page.evaluate(async () => {
    const starts: unknown[] = [];
    Object.assign(window, {
      playQueueAt: async (...start: unknown[]) => starts.push(start),
      scheduleTamskethAutoMixPrepare: (_: number, index: number) => starts.push(`automix from ${index}`),
    });
    playQueue = [{ provider: 'qq', mid: 'm' }];
    currentIdx = 0;
    const element = Object.assign(new Audio('/x.mp3'), { preload: 'none' });
    const state = { paused: true, ended: false, currentTime: 42 };
    // Own properties hide the read-only ones of the media element, so it can pass for paused or
    // playing at 42 seconds without a sound file.
    for (const [name, value] of Object.entries(state)) Object.defineProperty(element, name, { value, writable: true });
    audio = element;
    setPlaybackQuality('320k');
    starts.push(document.getElementById('toast')!.textContent);
    Object.assign(element, { paused: false });
    setPlaybackQuality('flac');
    // Gives the work that follows the awaited start a turn before the list is returned.
    await new Promise(done => setTimeout(done));
    return starts;
  });
  expect(starts).toEqual([
    '音质偏好: 320k MP3 · 下次播放生效',
    [0, { qualityOverride: 'lossless', qualitySwitch: true, resumeAt: 42, preserveHomeState: true }],
    'automix from 0',
  ]);
  // The last choice, flac, is stored as lossless, which is also the default for qq. The 320k
  // chosen before it has left no trace.
  expect(await page.evaluate(key => JSON.parse(localStorage.getItem(key)!), STORE)).toEqual(defaults);
});

test('served qualities read well', async ({ page }) => {
  await openPlayer(page);
  // The unit is chosen before rounding, so 999,999 reads as 1000 kbps and 1e6 as 1 Mbps. Zero and
  // text that is no number give an empty label.
  const texts = await page.evaluate(() => [
    ...[0, 'x', 320_000, 999_999, 1e6, 1.5e6, 2_304_000, 2e6].map(playbackBitrateLabel),
    playbackResolvedQualityText({ provider: 'qq', quality: 'SQ FLAC', br: 1e6 }),
    playbackResolvedQualityText({ level: 'jymaster' }, 'kugou'),
  ]);
  const rates = ['', '', '320 kbps', '1000 kbps', '1 Mbps', '1.50 Mbps', '2.3 Mbps', '2 Mbps'];
  expect(texts).toEqual([...rates, 'SQ FLAC · 1 Mbps', '酷狗无损']);
});
