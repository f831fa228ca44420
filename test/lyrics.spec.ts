/*
 * Checks, in a real page, how the player turns service replies into the lyrics it shows: parsing,
 * pairing of translations, request addresses, caching, custom texts and the timing offset. Most
 * tests call the page's global functions through `page.evaluate` and read its globals back. Tests
 * that need a song use `openWithQueue`, which answers API requests from a table, then
 * `fetchCurrent`, which loads under the current `trackSwitchToken`, and `shown`, which reads the
 * outcome. The queue has to stand before the fetch, and a fetch whose token has been passed over
 * must change nothing on screen.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

/**
 * Lines start four seconds apart from 10 s on: `lrc('a', 'b')` gives `[00:10.00]a` and
 * `[00:14.00]b`. Times expected further down rest on this spacing. The minutes stay 00, so a 14th
 * line would get 62 seconds; keep the lists short.
 */
const lrc = (...lines: string[]) => ({ lyric: lines.map((line, i) => `[00:${10 + i * 4}.00]${line}`).join('\n') });

// Opens the player with a queue whose first song is current. `replies` answers requests by path and query.
async function openWithQueue(page: Page, queue: Song[], replies: Record<string, unknown> = {}) {
  // The caller gets this very array while the route handler goes on pushing to it, so a test can
  // read it later or empty it through `length`.
  const asked: string[] = [];
  // Set up before `openPlayer`, so that requests made while the page starts are answered too.
  await page.route('**/api/**', route => {
    const url = new URL(route.request().url());
    // Decoded, so keys of `replies` are written with plain characters, as in `keywords=Song Ada`.
    const address = decodeURIComponent(url.pathname + url.search);
    if (/lyric\?|search\?/.test(address)) asked.push(address);
    // Looked up at request time, so a test may change `replies` between two fetches. An address
    // without an entry gets `{}`, a successful reply with no lyrics in it, rather than an error.
    return route.fulfill({ json: replies[address] ?? {} });
  });
  await openPlayer(page);
  await page.evaluate(queue => {
    playQueue = JSON.parse(queue);
    currentIdx = 0;
    resetLyricsForTrackSwitch();
  }, JSON.stringify(queue));
  return asked;
}

/**
 * Index and token are read in the page at the moment of the call. `evaluate` waits for the
 * returned promise, but not for work that `fetchLyric` leaves running, which is why some tests
 * poll for the outcome.
 */
const fetchCurrent = (page: Page) => page.evaluate(() => fetchLyric(playQueue[currentIdx], trackSwitchToken));

const shown = (page: Page) =>
  page.evaluate(() => ({ lines: lyricsLines.map(line => line.text), source: lyricsTimingSource }));

test('timed text becomes lines', async ({ page }) => {
  await openPlayer(page);
  // Each line is start, duration, text. A duration is the gap to the next line, held between 0.45
  // s and 12 s: starts at 10 and 80 give 12, starts at 1.8 and 2 give 0.45. The last line gets
  // 4.8, and so does one that shares its start with the last. Equal starts keep the order of the
  // text. The third case holds what must give no line: a colon before the fraction, four fraction
  // digits, an offset tag, a time with blank text and text without a time.
  const cases: [string, [number, number, string][]][] = [
    ['[00:12.5]x', [[12.5, 4.8, 'x']]],
    ['[1:05]x', [[65, 4.8, 'x']]],
    ['[00:12:50]x\n[00:12.1234]x\n[offset:+500]\n[00:01.00]  \nx', []],
    [
      '[00:10.00][01:20.00] A\u3000 b\r\n',
      [
        [10, 12, 'A b'],
        [80, 4.8, 'A b'],
      ],
    ],
    [
      '[00:01.00]Hello [00:01.80]world',
      [
        [1, 0.8, 'Hello'],
        [1.8, 4.8, 'world'],
      ],
    ],
    [
      '[00:02.00]late\n[00:01.80]early\n[00:02.00]later',
      [
        [1.8, 0.45, 'early'],
        [2, 4.8, 'late'],
        [2, 4.8, 'later'],
      ],
    ],
  ];
  for (const [text, expected] of cases) {
    const lines = await page.evaluate(text => parseLyricText(text), text);
    // Rounded to three digits because differences such as 1.8 - 1 aren't exact in floating point.
    // The second argument names the failing case in the report.
    expect(
      lines.map(line => [line.t, Number(line.duration.toFixed(3)), line.text]),
      text,
    ).toEqual(expected);
  }
});

test('timed words know their place in the line', async ({ page }) => {
  await openPlayer(page);
  // Word times come in two kinds. In the first line they count from the start of the song (100 and
  // 180 in a line at 100), in the second from the start of the line (0, 40, 80 in a line at 900).
  // The parser has to tell them apart by itself. `(yeah)` looks like a tag but is sung text.
  const text = [
    '[100,600](100,80,0)Hello (180,80,0)world\r',
    '[900,600](0,40,0) Oh (40,0,0) oh (80,60,0)(yeah)(140,60,0) ',
    '[2000,0]no words',
    '[3000,500](3000,500,0)',
  ].join('\n');
  const lines = await page.evaluate(text => parseYrcText(text), text);
  // Three lines from four: the last has a timed word but no text, so it is dropped. The source
  // tells whether word times were found.
  expect(lines.map(({ text, source }) => [text, source])).toEqual([
    ['Hello world', 'yrc-word'],
    ['Oh oh (yeah)', 'yrc-word'],
    ['no words', 'yrc-line'],
  ]);
  // `c0` and `c1` are the word's range in the line's text, end excluded. `Hello ` with its space
  // fills 0 to 6, so `world` begins at 6 without a gap.
  expect(lines[0].words).toEqual([
    { text: 'Hello ', t: 0.1, d: 0.08, c0: 0, c1: 6 },
    { text: 'world', t: 0.18, d: 0.08, c0: 6, c1: 11 },
  ]);
  // Cutting the trimmed text by these ranges shows that they moved along with the trimming: the
  // line began with a space, yet the first word starts at `O`. The last timed word was only a
  // space and is gone. 40 ms is raised to the shortest length, 0.06 s, and 0.9 + 0.04 gives the
  // second start, 0.94.
  expect(lines[1].words!.map(word => [word.t, word.d, lines[1].text.slice(word.c0, word.c1)])).toEqual([
    [0.9, 0.06, 'Oh '],
    [0.94, 0.06, 'oh '],
    [0.98, 0.06, '(yeah)'],
  ]);
  // A stated length of 0 is replaced by the same 4.8 s that a last line of plain timed text gets.
  expect(lines[2].duration).toBe(4.8);
});

test('credits are told from lyrics', async ({ page }) => {
  await openPlayer(page);
  const credits = ['Producer:', 'Kell Varo & Nim Aster', 'Kell Varo feat. Nim', 'KELL VARO', 'DJ'];
  // A role followed by a name stays a lyric line for this function, while the bare `Producer:`
  // above is a credit. `&` alone proves nothing either: it stands in both lists. An empty line is
  // no credit.
  const lyrics = ['Written by: Kell Varo', 'I love you', 'Oh Baby & Me', '作词：某某', 'Walking slowly home', ''];
  // Returns the lines taken for credits, so a failure shows the very line that was judged wrongly
  // and not just a count.
  const found = (lines: string[]) => page.evaluate(lines => lines.filter(line => isLyricCreditLineText(line)), lines);
  expect(await found(credits)).toEqual(credits);
  expect(await found(lyrics)).toEqual([]);
});

test('translations find their lines by time, then by order', async ({ page }) => {
  await openPlayer(page);
  const translated = (reply: LyricReply) =>
    page.evaluate(reply => {
      // The first entry is the translation source; after it comes one entry for each line, empty
      // where no translation was found.
      const { lines, translationSource } = parseLyricResponseToOriginalState({ name: 'Song', artist: 'Ada' }, reply);
      return [translationSource, ...lines.map(line => line.translation ?? '')];
    }, reply);
  const three = lrc('one', 'two', 'three');
  // The lines stand at 10, 14 and 18 s. The translation at 10.3 is near enough to the first. The
  // one at 25 is seven seconds off the third and finds it only by order. The field `trans` is
  // reported as `tlyric`.
  expect(await translated({ ...three, trans: '[00:10.30]一\n[00:14.00]二\n[00:25.00]三' })).toEqual([
    'tlyric',
    '一',
    '二',
    '三',
  ]);
  // A translation equal to its line and the notice 暂无歌词 (no lyrics yet) both count as none. The
  // gap is then filled from `ytlrc`, whose times are in milliseconds: 18100 falls to the line at
  // 18 s. Both fields appear in the source.
  expect(await translated({ ...three, tlyric: '[00:10.00]one\n[00:14.00]暂无歌词', ytlrc: '[18100,900]三' })).toEqual([
    'tlyric+ytlrc',
    '',
    '',
    '三',
  ]);
  // The notice for instrumental music still leaves one line, without a translation.
  expect(await translated({ lyric: '[00:01.00]纯音乐，请欣赏' })).toEqual(['none', '']);
});

test('each service is asked in its own way', async ({ page }) => {
  await openPlayer(page);
  // A bare number is taken as the song's id. Without a `provider`, the service follows from the
  // field that is present, such as `hash` or `spotifyId`. An `id` for qq that isn't all digits,
  // like `12x`, is sent empty, and `A&B` has to be encoded or it would split the query in two.
  const songs: [Song | number, string][] = [
    [7, '/api/lyric?id=7'],
    [{ provider: 'qq', mid: '002abc', id: '123' }, '/api/qq/lyric?mid=002abc&id=123'],
    [{ provider: 'qq', mid: '002abc', id: '12x' }, '/api/qq/lyric?mid=002abc&id='],
    [{ hash: 'A&B', mixSongId: 5 }, '/api/kugou/lyric?hash=A%26B&albumAudioId=5&duration='],
    [{ provider: 'qishui', providerSongId: 'q' }, '/api/qishui/lyric?id=q'],
    [{ spotifyId: 's' }, '/api/spotify/lyric?id=s'],
  ];
  for (const [song, path] of songs) {
    expect(await page.evaluate(song => lyricEndpointForSong(song), song)).toBe(path);
  }
});

test('only the current track gets its lyrics; without any, its title shows', async ({ page }) => {
  const queue = [
    { id: 1, name: 'One', artist: 'Ada' },
    { id: 2, name: 'Two' },
  ];
  // The second reply holds a number where text belongs, which must count as having no lyrics
  // rather than fail.
  await openWithQueue(page, queue, { '/api/lyric?id=1': lrc('first', 'second'), '/api/lyric?id=2': { lyric: 5 } });
  await fetchCurrent(page);
  expect(await shown(page)).toEqual({ lines: ['first', 'second'], source: 'lrc-line' });

  await page.evaluate(() => {
    // The request starts under the old token, and the track changes before its answer can arrive.
    // Returning `late` makes the test wait until that answer has been handled. Otherwise the state
    // `pending` would prove nothing.
    const late = fetchLyric(playQueue[0], trackSwitchToken);
    trackSwitchToken++;
    currentIdx = 1;
    resetLyricsForTrackSwitch();
    return late;
  });
  expect(await shown(page)).toEqual({ lines: [], source: 'pending' });
  await fetchCurrent(page);
  expect(await shown(page)).toEqual({ lines: ['Two'], source: 'fallback' });
});

test('the host keeps replies: the stored one shows, the fresh one waits for the next start', async ({ page }) => {
  // Runs before the page's own scripts, so the player finds the host from its start. `cache` is
  // put on `window` as well, where `kept` can read it.
  await page.addInitScript(() => {
    const cache: Record<string, unknown> = {};
    const desktopWindow = {
      readLyricCache: async (key: string) => ({ ok: true, hit: key in cache, payload: cache[key] }),
      writeLyricCache: async (key: string, payload: unknown) => void (cache[key] = payload),
    };
    Object.assign(window, { cache, desktopWindow });
  });
  const queue: Song[] = [
    { id: 1, name: 'One', artist: 'Ada' },
    { id: 2, type: 'podcast' },
    { localUrl: 'blob:x', name: 'File' },
    { id: 4, name: 'Silent' },
    { id: 5, name: 'Five', tlyric: '[00:10.00]五' },
  ];
  const replies: Record<string, unknown> = { '/api/lyric?id=1': lrc('old'), '/api/lyric?id=5': lrc('five') };
  const asked = await openWithQueue(page, queue, replies);
  // Gives key, lyric and translation of what the host holds. It is polled after a fetch, as the
  // write may come after the lyrics show.
  const kept = () =>
    page.evaluate(() => {
      const { cache } = window as unknown as { cache: Record<string, LyricReply> };
      return Object.entries(cache).map(([key, reply]) => [key, reply.lyric, reply.tlyric]);
    });
  const one = 'lyrics-v1|netease|1|One|Ada';
  await fetchCurrent(page);
  await expect.poll(kept).toEqual([[one, '[00:10.00]old', '']]);

  // The service now answers differently. The host's copy is replaced, but the lines on screen stay
  // those of the stored reply, so the text doesn't change in the middle of a song.
  replies['/api/lyric?id=1'] = lrc('new');
  await fetchCurrent(page);
  await expect.poll(kept).toEqual([[one, '[00:10.00]new', '']]);
  expect((await shown(page)).lines).toEqual(['old']);

  // Emptied in place, since the route handler holds the same array.
  asked.length = 0;
  // Three runs ask for songs 4 and 5 once each. The podcast and the local file are passed over.
  // Song 4 has no lyrics and isn't stored, yet it must not be asked for again on each run.
  for (let i = 0; i < 3; i++) await page.evaluate(() => runQueueLyricPrefetch(0));
  expect(asked).toEqual(['/api/lyric?id=4', '/api/lyric?id=5']);
  // The translation that song 5 brought along in the queue is stored with the fetched lyric, which
  // had none. A missing artist leaves the end of the key empty.
  expect((await kept()).slice(1)).toEqual([['lyrics-v1|netease|5|Five|', '[00:10.00]five', '[00:10.00]五']]);
});

test('a missing translation is borrowed from the same song on NetEase, once', async ({ page }) => {
  const song = { provider: 'qq', mid: 'm', name: 'Song', artist: 'Ada / Bo' };
  // The search uses only the first artist, `Ada`. Its first hit has another title, so the second,
  // with id 9, has to be chosen.
  const asked = await openWithQueue(page, [song], {
    '/api/qq/lyric?mid=m&id=': lrc('one', 'two'),
    '/api/search?keywords=Song Ada&limit=8': {
      songs: [
        { id: 8, name: 'Another', artist: 'Ada' },
        { id: 9, name: 'Song', artist: 'Ada' },
      ],
    },
    '/api/lyric?id=9': { ...lrc('uno', 'due'), tlyric: lrc('一', '二').lyric },
  });
  const translations = () =>
    page.evaluate(() => [lyricsTranslationSource, ...lyricsLines.map(line => [line.text, line.translation])]);
  // The text stays that of the song's own service; only the translations come over, paired by the
  // times 10 and 14 s.
  const expected = ['netease-fallback+tlyric', ['one', '一'], ['two', '二']];
  await fetchCurrent(page);
  await expect.poll(translations).toEqual(expected);
  // One request each for the own lyric, the search and the borrowed lyric. The second fetch adds
  // just the own lyric, 4 in all, as the borrowed translation is remembered.
  expect(asked).toHaveLength(3);
  await fetchCurrent(page);
  await expect.poll(translations).toEqual(expected);
  expect(asked).toHaveLength(4);
});

test('lyrics that show already are left alone', async ({ page }) => {
  await openWithQueue(page, [{ id: 1, name: 'One' }], { '/api/lyric?id=1': lrc('first', 'second') });
  await fetchCurrent(page);
  const kept = await page.evaluate(() => {
    // The array's identity tells whether the lines were built anew: with nothing changed the same
    // array must stay. A translation added in place must still be noticed and lead to a new array,
    // so comparing references to the source lines wouldn't do.
    const before = lyricsLines;
    applyPreferredLyricsForCurrent(true);
    const same = lyricsLines === before;
    originalLyricsState.lines[1].translation = '二';
    applyPreferredLyricsForCurrent(true);
    return [same, lyricsLines === before, lyricsLines[1].translation];
  });
  expect(kept).toEqual([true, false, '二']);
});

test('own lyrics belong to the song whose editor was opened', async ({ page }) => {
  const queue = [
    { id: 1, name: 'One' },
    { id: 2, name: 'Two' },
  ];
  await openWithQueue(page, queue, { '/api/lyric?id=1': lrc('service') });
  await fetchCurrent(page);
  const input = page.locator('#custom-lyric-input');
  const status = page.locator('#custom-lyric-status');
  // Starts a song in the order a track change needs: a new token first, so that older answers are
  // void, then the index, the reset and the fetch.
  const start = (idx: number) =>
    page.evaluate(idx => {
      trackSwitchToken++;
      currentIdx = idx;
      resetLyricsForTrackSwitch();
      return fetchLyric(playQueue[idx], trackSwitchToken);
    }, idx);

  // Nothing to show yet: the editor opens and the choice stays.
  expect(await page.evaluate(() => setLyricSourceMode('custom'))).toBe(false);
  await expect(page.locator('#custom-lyric-title')).toHaveText('One');
  // This notice is text, but no lyric line can be made of it. Saving has to be refused with a
  // message.
  await input.fill('暂无歌词');
  await page.getByText('保存使用').click();
  await expect(status).toHaveText('没有识别到可显示的歌词行');

  // Gives two lines: the blank one is dropped, and the time tag in angle brackets is taken off
  // `own`.
  await input.fill('mine\n\n<00:05.60>own');
  // Text selected past the editor's end, then a click beside it.
  await input.hover();
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  // The press began in the editor and ended outside. A browser sends such a click to the nearest
  // common ancestor of both places, so the target alone doesn't show that the user was only
  // selecting text.
  expect(await page.evaluate(() => openModalLayer()?.id)).toBe('custom-lyric-modal');
  await page.mouse.click(5, 5);
  await expect(input).toBeHidden();
  await page.evaluate(() => openCustomLyricModal());
  // The track changes while the editor is open. Saving must still go to song 1, for which it was
  // opened, and leave the second song showing its title.
  await start(1);
  await page.getByText('保存使用').click();
  await expect(status).toHaveText('已保存 2 行，并切换为自定义歌词');
  await expect(page.locator('#custom-lyric-modal')).not.toHaveClass(/show/);
  expect(await shown(page)).toEqual({ lines: ['Two'], source: 'fallback' });

  await start(0);
  // The choice of custom lyrics made before the first save is still in force when the song starts
  // again.
  expect(await shown(page)).toEqual({ lines: ['mine', 'own'], source: 'custom-text' });
  await expect(page.locator('#lyric-source-custom')).toHaveClass('has-lyrics active');
  // The text is stored as typed, blank line and tag included, so that the editor can show it
  // again; it is parsed only for display.
  expect(await page.evaluate(() => readCustomLyricMap()['id:1'].text)).toBe('mine\n\n<00:05.60>own');

  // This choice has to outlast a new start of the song as well, with the custom text still stored.
  await page.evaluate(() => setLyricSourceMode('original'));
  await start(0);
  expect((await shown(page)).lines).toEqual(['service']);

  await page.evaluate(() => setLyricSourceMode('custom'));
  await page.locator('#custom-lyric-modal').getByText('删除').click();
  await expect(status).toHaveText('已删除，恢复原歌词');
  expect((await shown(page)).lines).toEqual(['service']);
  // Deleting takes away both text and choice. A choice left behind would point to lyrics that no
  // longer exist.
  expect(await page.evaluate(() => [readCustomLyricMap(), readCustomLyricPrefs()])).toEqual([{}, {}]);
});

test('stored lyrics of an earlier version are read, broken ones dropped', async ({ page }) => {
  // A bare string is the older form and gets 0 as its time. An entry whose text isn't a string, or
  // that is null, is dropped without harm to the others.
  const stored = { a: 'plain', b: { text: 5 }, c: { text: 'x', updatedAt: 3 }, d: null };
  await openPlayer(page, { storage: { 'vorlane-custom-lyrics-v1': JSON.stringify(stored) } });
  expect(await page.evaluate(() => customLyricMap)).toEqual({
    a: { text: 'plain', updatedAt: 0 },
    c: { text: 'x', updatedAt: 3 },
  });
});

test('the straight way from the lyrics button to a button of its pop-up leads there', async ({ page }) => {
  await page.setViewportSize({ width: 1280, height: 720 });
  await openWithQueue(page, [{ id: 1, name: 'One' }]);
  // The bar is made visible by its class, so that the button in it can be pointed at.
  await page.evaluate(() => (document.getElementById('bottom-bar')!.className = 'visible'));
  await page.locator('#lyrics-toggle-btn').hover();
  const button = page.locator('[data-lyric-offset-step="0.1"]');
  const { x, y, width, height } = (await button.boundingBox())!;
  // Four steps send mouse moves at points in between, as a hand would, so the pop-up has to
  // survive the way across. A plain click on the button would jump there and miss this. Press and
  // release then follow without waiting.
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 4 });
  await page.mouse.down();
  await page.mouse.up();
  await expect(page.locator('#lyric-timing-value')).toHaveText('+0.1s');
});

test('the lyrics move against the sound in tenths of a second', async ({ page }) => {
  await openWithQueue(page, [{ id: 1, name: 'One' }]);
  // The desktop lyrics follow the same clock when the stage has none.
  await page.evaluate(() => {
    setParticleLyricsSilently(false);
    document.getElementById('bottom-bar')!.className = 'visible';
    document.getElementById('lyrics-toggle-btn')!.focus();
  });
  await expect(page.locator('#lyric-timing-popover')).toBeVisible();
  const click = (text: string) =>
    page.evaluate(text => {
      const buttons = document.querySelectorAll<HTMLElement>('.lyric-timing-steps button');
      [...buttons].find(button => button.textContent === text)!.click();
    }, text);
  // The clock is read at 0 and at 10 s, to show both the shift and the lower limit. After a reset
  // nothing is stored, so the fallback `{}` leaves `stored` undefined.
  const state = () =>
    page.evaluate(() => ({
      value: document.getElementById('lyric-timing-value')!.textContent,
      toast: document.getElementById('toast')?.textContent?.trim(),
      clock: [0, 10].map(seconds => getAdjustedLyricPlaybackTime(seconds)),
      stored: JSON.parse(localStorage.getItem('vorlane-lyric-timing-offsets-v1') ?? '{}').items?.['song:1'].offset,
    }));
  await page.evaluate(() => updateLyricTimingOffsetUi());
  // Compared exactly, although 0.1 added three times isn't 0.3 in floating point; the offset has
  // to be rounded at each step.
  for (let i = 0; i < 3; i++) await click('+0.1');
  expect(await state()).toEqual({ value: '+0.3s', toast: '歌词提前 0.3s', clock: [0.3, 10.3], stored: 0.3 });
  for (let i = 0; i < 5; i++) await click('-0.1');
  // From +0.3, five steps down give -0.2. Song time 10 becomes 9.8, but at 0 the clock stays 0 and
  // never goes negative.
  expect(await state()).toEqual({ value: '-0.2s', toast: '歌词延后 0.2s', clock: [0, 9.8], stored: -0.2 });
  await click('0');
  expect(await state()).toEqual({ value: '0.0s', toast: '歌词校准已重置', clock: [0, 10], stored: undefined });
  // Resetting the only song removes the whole entry instead of storing a zero.
  expect(await page.evaluate(() => localStorage.getItem('vorlane-lyric-timing-offsets-v1'))).toBeNull();
});
