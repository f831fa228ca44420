/*
 * Opens the player in several pages of one browser context, which share localStorage, and checks
 * that they don't destroy each other's saves. A page learns of a change by the storage event,
 * which goes to the others and not to the one that wrote, so a save made from old memory is the
 * case to watch. Records, looks and the playback snapshot are each changed from different tabs and
 * then read back from memory, from storage or from both. Since changes take time to arrive,
 * waitForStorage or polling stands between one tab's write and the next step that depends on it.
 */
import { expect, test, type BrowserContext, type Page } from '@playwright/test';
import { openPlayer } from './player';

// A frozen tab hears nothing of the others.
async function openTab(context: BrowserContext, { frozen = false } = {}) {
  // Pages of the same context share localStorage; a context for each tab would keep them apart.
  const page = await context.newPage();
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  if (frozen) {
    // Runs before the player's scripts, so this listener comes first and keeps the event from
    // theirs. The tab can still read localStorage itself.
    await page.addInitScript(() => addEventListener('storage', event => event.stopImmediatePropagation(), true));
  }
  await openPlayer(page, { still: true });
  return page;
}

// How a record gets an entry, and what it then holds.
const records: [name: string, add: (entry: string) => void, entries: () => string[]][] = [
  [
    'covers',
    entry => {
      // These functions are sent to the page as text, so they can use their argument and the
      // page's globals but nothing from this file.
      customCoverMap[entry] = `data:image/png;base64,${entry}`;
      saveCustomCoverMap();
    },
    () => Object.keys(customCoverMap),
  ],
  [
    'lyrics',
    entry => {
      // The time is the same in each tab, so no entry can win by being newer.
      customLyricMap[entry] = { text: entry, updatedAt: 1 };
      saveCustomLyricMap();
    },
    () => Object.values(customLyricMap).map(({ text }) => text),
  ],
  [
    'choices between lyrics',
    entry => {
      customLyricPrefs[entry] = 'custom';
      saveCustomLyricPrefs();
    },
    () => Object.keys(customLyricPrefs),
  ],
  [
    'lyric offsets',
    entry => {
      lyricTimingOffsetMap[entry] = { offset: 0.5, updatedAt: 1, title: '', artist: '' };
      writeLyricTimingOffsetMap();
    },
    () => Object.keys(lyricTimingOffsetMap),
  ],
  ['kinds of beats', entry => setLocalBeatPreference(entry, 'dj'), () => Object.keys(localBeatMapPrefs)],
  [
    'hotkeys',
    entry => setHotkeyBinding({ one: 'togglePlay', two: 'nextTrack', three: 'prevTrack' }[entry]!, 'local', entry),
    () => Object.values(hotkeySettings.local).filter(key => /^(one|two|three)$/.test(key)),
  ],
  [
    'archives',
    entry => {
      // 'one' and 'two' have equal lengths and so the same createdAt; two archives made at the
      // same time must still both survive. The archive filtered out below isn't one of those added
      // here.
      userFxArchives.push({ name: entry, createdAt: entry.length, savedAt: 0, snapshot: null });
      saveUserFxArchives();
    },
    () => userFxArchives.map(({ name }) => name).filter(name => name !== '默认测试'),
  ],
  [
    'fonts',
    entry => {
      const dataUrl = 'data:font/woff2;base64,AAAA';
      customLyricFonts = [{ id: entry, name: entry, family: entry, dataUrl, size: 3, savedAt: 1 }, ...customLyricFonts];
      saveCustomLyricFonts();
    },
    () => customLyricFonts.map(({ name }) => name),
  ],
  [
    'listens',
    entry => {
      // Besides the history, the artist's plays have to add up. With two listens in the history
      // and a count of 1, an extra entry appears and the comparison fails.
      beginListenSession({ id: entry, name: entry, artist: 'Ada' });
      finalizeListenSession(true);
    },
    () => [
      ...listenStatsState.history.map(({ name }) => name),
      // Both tabs' listens make the sum.
      ...(listenStatsState.artists.Ada?.plays === listenStatsState.history.length ? [] : ['a listen is missing']),
    ],
  ],
];

// What one tab stores reaches the others some milliseconds later.
async function waitForStorage(from: Page, to: Page) {
  // The mark is written after the save, so whoever reads it can read the save too. It is random,
  // so one from an earlier call isn't taken for it. Asking the storage and not an event makes this
  // work for the frozen tab.
  const mark = await from.evaluate(() => (localStorage.mark = String(Math.random())));
  await expect.poll(() => to.evaluate(() => localStorage.mark)).toBe(mark);
}

test('what a tab saves outlives the saves of all others', async ({ context }) => {
  const [one, two] = [await openTab(context), await openTab(context)];
  const three = await openTab(context, { frozen: true });
  for (const [name, add, entries] of records) {
    // The second writes before it can know of the first.
    await one.evaluate(add, 'one');
    await two.evaluate(add, 'two');
    // Both tabs must hold both entries in memory, whichever wrote last. The name tells in a
    // failure which record it was.
    for (const tab of [one, two]) {
      await expect.poll(async () => (await tab.evaluate(entries)).sort(), name).toEqual(['one', 'two']);
    }
    // The frozen tab has the saves within reach in storage now, though its memory knows nothing of
    // them. Its own save has to take them in.
    for (const tab of [one, two]) await waitForStorage(tab, three);
    await three.evaluate(add, 'three');
    for (const tab of [one, two, three]) {
      await expect.poll(async () => (await tab.evaluate(entries)).sort(), name).toEqual(['one', 'three', 'two']);
    }
  }
});

test('news of a save that this tab has overwritten brings it back', async ({ context }) => {
  const page = await openTab(context);
  const covers = await page.evaluate(() => {
    // Taken before this tab's own save, so the event below looks as if another tab had saved from
    // the same starting point and been overwritten.
    const before = localStorage.getItem(CUSTOM_COVER_STORE_KEY);
    customCoverMap.mine = 'data:image/png;base64,AA';
    saveCustomCoverMap();
    const newValue = '{"theirs":"data:image/png;base64,BB"}';
    // Listeners run before dispatchEvent returns, so memory and storage can be read straight
    // after.
    dispatchEvent(new StorageEvent('storage', { key: CUSTOM_COVER_STORE_KEY, oldValue: before, newValue }));
    return [Object.keys(customCoverMap), Object.keys(JSON.parse(localStorage.getItem(CUSTOM_COVER_STORE_KEY)!))];
  });
  expect(covers.map(keys => keys.sort())).toEqual(Array(2).fill(['mine', 'theirs']));
});

test('a tab shows what another has changed', async ({ context }) => {
  const [one, other] = [await openTab(context), await openTab(context)];
  const song = { id: '1', name: 'Song', artist: 'Ada' };
  // Covers, lyrics and offsets belong to a song, so both tabs need the same one as current.
  for (const page of [one, other]) {
    await page.evaluate(song => {
      playQueue = [song];
      currentIdx = 0;
      renderUserFxArchives();
    }, song);
  }
  // The new archive is in slot 1. Its name is typed but not saved, so it exists in this tab's
  // field alone.
  await other.evaluate(() => {
    createUserFxArchive();
    userFxArchiveNameField(1)!.value = '远山';
  });
  await expect.poll(() => one.evaluate(() => userFxArchives.length)).toBe(2);
  await one.evaluate(() => {
    setCustomCoverForCurrent('data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==');
    openCustomLyricModal();
    customLyricInput().value = '[00:01.00] 第一行';
    saveCustomLyricForCurrent();
    setCurrentLyricTimingOffset(0.5);
    setCloseBehaviorPreference('tray');
    // Removing slot 0 moves the other tab's archive from 1 to 0 while it is being renamed.
    removeUserFxArchive(0);
  });
  await expect
    .poll(() =>
      other.evaluate(() => [
        playQueue[0].customCover?.slice(0, 14),
        lyricsLines[0]?.text,
        document.getElementById('lyric-timing-value')!.textContent,
        closeBehaviorPreference,
        // The slot that is being renamed has moved up, with what has been typed.
        userFxArchiveNameField(0)?.value,
      ]),
    )
    .toEqual(['data:image/gif', '第一行', '+0.5s', 'tray', '远山']);
  // A removal has to travel as well, and must not be undone by the cover that the first tab still
  // holds.
  await other.evaluate(() => clearCustomCoverForCurrent());
  await expect.poll(() => one.evaluate(() => 'customCover' in playQueue[0])).toBe(false);
});

// With a large picture, quick changes are saved together.
for (const [background, picture] of [
  ['', ''],
  [' over a large picture', `data:image/webp;base64,${'A'.repeat(200_000)}`],
]) {
  test(`a forgotten tab${background} doesn’t put its old look back`, async ({ context }) => {
    const [one, other] = [await openTab(context), await openTab(context)];
    const look = () => one.evaluate(() => JSON.parse(localStorage.getItem(CURRENT_FX_AUTOSAVE_STORE_KEY)!));
    await other.evaluate(picture => {
      if (picture) setCustomBackgroundImage(picture);
      for (const key of ['speed', 'bgFade'] as const) {
        // The state before each change goes into the history, which the two undo steps below
        // return to.
        const before = captureFxConsoleState();
        fx[key] = 0.7;
        saveLyricLayout({ user: true, reason: key });
        pushFxConsoleHistory(key, key, before, captureFxConsoleState());
      }
    }, picture);
    await expect.poll(look).toMatchObject({ speed: 0.7, bgFade: 0.7 });
    await waitForStorage(other, one);
    await one.evaluate(() => {
      fx.uiAccentColor = '#12ab34';
      saveLyricLayout({ user: true, reason: 'uiAccentColor' });
      freeCamera.yaw = 1;
      saveFreeCameraState();
    });
    await waitForStorage(one, other);
    // The other tab hasn't taken over the new colour, so its next save is made from an outdated
    // look.
    expect(await other.evaluate(() => fx.uiAccentColor)).not.toBe('#12ab34');

    const before = await other.evaluate(async () => {
      for (const left of [1, 0]) {
        undoFxConsoleHistory();
        // An undo takes time to apply; the next one starts after the history has shrunk and the
        // look has settled.
        await until(() => fxConsoleHistory.length === left && !fxConsoleHistoryApplying);
      }
      fx.bloomStrength = 0.3;
      saveLyricLayout({ user: true, reason: 'bloomStrength' });
      return { speed: fx.speed, bgFade: fx.bgFade };
    });
    expect(before).toEqual({ speed: 1, bgFade: 0.2 });
    // Lets the page's unload handlers run, which may still save. Playwright doesn't wait for the
    // page to close in this case, so the look is polled for.
    await other.close({ runBeforeUnload: true });
    // The colour from one tab, the new bloom and both undone values from the other must all be
    // there.
    await expect.poll(look).toMatchObject({ uiAccentColor: '#12ab34', bloomStrength: 0.3, ...before });
    expect(await one.evaluate(() => readFreeCameraState().yaw)).toBe(1);
  });
}

test('the queue at the next start is that of the tab that played last', async ({ context }) => {
  const [playing, silent] = [await openTab(context), await openTab(context)];
  const play = (page: Page, id: string) =>
    page.evaluate(id => {
      playQueue = [{ id, name: id }];
      currentIdx = 0;
      // A plain object in place of an audio element, so that paused can be set below; on a real
      // element it can't be assigned.
      audio = { duration: 300, currentTime: 30, paused: false, src: 'blob:x', readyState: 4 } as HTMLAudioElement;
      saveLastPlaybackSnapshot(true);
    }, id);
  await play(silent, 'yesterday');
  await silent.evaluate(() => ((audio as any).paused = true));
  await waitForStorage(silent, playing);
  await play(playing, 'today');
  await waitForStorage(playing, silent);
  // The paused tab saves and then empties its queue. Neither may replace or delete what the
  // playing tab stored.
  await silent.evaluate(() => {
    saveLastPlaybackSnapshot(true);
    clearQueue();
  });
  await waitForStorage(silent, playing);
  expect(await playing.evaluate(() => readLastPlaybackSnapshot()?.current.name)).toBe('today');
  // The same call from the tab that owns the snapshot does remove it.
  await playing.evaluate(() => clearQueue());
  expect(await playing.evaluate(() => readLastPlaybackSnapshot())).toBeNull();
});
