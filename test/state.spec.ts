/*
 * Checks how preferences are read, brought into range, saved and acted on. Stored values come in
 * through openPlayer's `storage` option or are written to localStorage in the page; the tests then
 * read the player's globals by name inside page.evaluate. Playwright gives every test a fresh
 * browser context, so nothing stored by one reaches the next, while a reload within a test keeps
 * the storage and starts the globals over.
 */
import { expect, test } from '@playwright/test';
import { openPlayer } from './player';

test('an empty storage gives every preference its default', async ({ page }) => {
  await openPlayer(page, { at: 'splash' });
  const state = await page.evaluate(() => ({
    diyPlayerMode,
    userCapsuleAutoHide,
    fxFabAutoHide,
    controlsAutoHide,
    playlistPanelPinned,
    startupAutoplayPreference,
    startupFastSkipPreference,
    closeBehaviorPreference,
    startupResumeModePreference,
    queueViewTab,
    playMode,
    fades: [AUDIO_FADE_IN_MS, AUDIO_FADE_OUT_MS],
    volumes: [targetVolume, lastNonZeroVolume],
  }));
  expect(state).toEqual({
    diyPlayerMode: false,
    userCapsuleAutoHide: false,
    fxFabAutoHide: false,
    controlsAutoHide: false,
    playlistPanelPinned: false,
    startupAutoplayPreference: false,
    startupFastSkipPreference: false,
    closeBehaviorPreference: 'exit',
    startupResumeModePreference: 'resume',
    queueViewTab: 'queue',
    playMode: 'loop',
    fades: [460, 420],
    volumes: [1, 1],
  });
});

test('what the user sets is there after a reload', async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    toggleDiyMode();
    toggleUserCapsuleAutoHide();
    toggleFxFabAutoHide();
    toggleStartupAutoplay();
    setCloseBehaviorPreference('tray');
    setStartupResumeModePreference('restart');
    savePlaylistPanelTabPreference('podcasts');
    // Fade-out isn't touched, so the 420 after the reload shows that saving a new fade-in leaves
    // it as it was.
    AUDIO_FADE_IN_MS = 800;
    saveAudioFadePreference();
  });
  await page.reload();
  const state = await page.evaluate(() => [
    diyPlayerMode,
    userCapsuleAutoHide,
    fxFabAutoHide,
    startupAutoplayPreference,
    closeBehaviorPreference,
    startupResumeModePreference,
    queueViewTab,
    AUDIO_FADE_IN_MS,
    AUDIO_FADE_OUT_MS,
  ]);
  expect(state).toEqual([true, true, true, true, 'tray', 'restart', 'podcasts', 800, 420]);
  await expect(page.locator('body')).toHaveClass(/diy-mode/);
});

test('a broken stored value loses only itself', async ({ page }) => {
  // Flags are stored as '1', so 'true' reads as off while the pinned panel is on. 'Tray' fails on
  // its capital letter, and 'songs' isn't accepted as a tab. A volume of 0.005 is kept, yet is too
  // low to become the last non-zero one, which is 0.8 instead.
  await openPlayer(page, {
    storage: {
      'vorlane-audio-fade-v1': '{"fadeInMs":',
      'vorlane-diy-player-mode-v1': 'true',
      'vorlane-close-behavior-v1': 'Tray',
      'vorlane-playlist-panel-tab-v1': 'songs',
      'vorlane-playlist-panel-pinned-v1': '1',
      'ovik-player-volume': '0.005',
    },
  });
  const state = await page.evaluate(() => [
    [AUDIO_FADE_IN_MS, AUDIO_FADE_OUT_MS],
    diyPlayerMode,
    closeBehaviorPreference,
    queueViewTab,
    playlistPanelPinned,
    [targetVolume, lastNonZeroVolume],
  ]);
  expect(state).toEqual([[460, 420], false, 'exit', 'queue', true, [0.005, 0.8]]);
});

test('stored numbers are brought into range', async ({ page }) => {
  await openPlayer(page);
  const read = await page.evaluate(() => {
    // '2' and '-1' are cut to 1 and 0, while 'loud' is no number and gives full volume, the same
    // as an empty storage.
    const volumes = ['0.5', '2', '-1', 'loud'].map(text => {
      localStorage.setItem('ovik-player-volume', text);
      return readSavedVolume();
    });
    // 5000 is cut to 3000, -5 raised to 0 and 12.5 rounded to 13. A null inside the object counts
    // as the number 0, unlike text or a missing key, which give the default; a bare null gives
    // both defaults.
    const fades = [
      '{"fadeInMs":5000,"fadeOutMs":-5}',
      '{"fadeInMs":12.5,"fadeOutMs":"x"}',
      '{"fadeInMs":null}',
      'null',
    ].map(text => {
      localStorage.setItem('vorlane-audio-fade-v1', text);
      return Object.values(readAudioFadePreference());
    });
    return { volumes, fades };
  });
  expect(read.volumes).toEqual([0.5, 1, 0, 1]);
  expect(read.fades).toEqual([
    [3000, 0],
    [13, 420],
    [0, 420],
    [460, 420],
  ]);
});

test('the console button hides under the pointer and comes back with it', async ({ page }) => {
  await openPlayer(page);
  const peeks = await page.evaluate(() => {
    const peekAt = (x: number, y: number) => {
      updateFxFabAutoHideFromPointer(x, y);
      return document.body.classList.contains('fx-fab-peek');
    };
    const corner = [innerWidth - 10, innerHeight - 10] as const;
    applyDiyMode(true);
    toggleFxFabAutoHide();
    // The order matters: hiding was switched on with no pointer seen yet, and the first visit to
    // the corner doesn't bring the button back. The pointer has to be elsewhere and return.
    // Immersive mode then keeps it hidden even there.
    const steps = [peekAt(...corner), peekAt(10, 10), peekAt(...corner)];
    immersiveMode = true;
    return [...steps, peekAt(...corner)];
  });
  expect(peeks).toEqual([false, false, true, false]);
});

test('the DIY button peeks in fullscreen only, and its zone stays in the window', async ({ page }) => {
  await openPlayer(page);
  const result = await page.evaluate(() => {
    const zone = layoutFullscreenDiyZone();
    const peekAt = (x: number, y: number) => {
      updateFullscreenDiyPeekFromPointer(x, y);
      return document.body.classList.contains('fullscreen-diy-peek');
    };
    // The same point is tried before and after the fullscreen class is set, so the class alone
    // makes the difference. The zone's own left and top edges count as inside it.
    const windowed = peekAt(zone.left, zone.top);
    document.body.classList.add('desktop-fullscreen');
    return {
      peeks: [windowed, peekAt(zone.left, zone.top), peekAt(20, innerHeight - 20)],
      inside: zone.left >= 12 && zone.left + zone.width <= innerWidth - 12 && zone.top >= 8,
    };
  });
  expect(result).toEqual({ peeks: [false, true, false], inside: true });
});

test('the desktop host learns the close behaviour, and its refusal harms nothing', async ({ page }) => {
  await openPlayer(page);
  const sent = await page.evaluate(async () => {
    const sent: string[] = [];
    (window as any).desktopWindow = {
      isDesktop: true,
      // The value is noted before the refusal, and in an async function the throw becomes a
      // rejected promise, so the caller isn't interrupted and the preference stays 'tray'.
      setCloseBehavior: async (value: string) => {
        sent.push(value);
        throw new Error('refused');
      },
    };
    initializeDesktopCloseBehavior();
    setCloseBehaviorPreference('tray');
    return [...sent, closeBehaviorPreference];
  });
  expect(sent).toEqual(['exit', 'tray', 'tray']);
});

test('the resume mode moves a restored position until a track is loaded', async ({ page }) => {
  await openPlayer(page);
  const positions = await page.evaluate(() => {
    restoredLastPlaybackSnapshot = { currentTime: 42 } as LastPlaybackSnapshot;
    const choose = (mode: string) => {
      setStartupResumeModePreference(mode);
      return pendingPlaybackResumeAt;
    };
    const before = [choose('resume'), choose('restart')];
    // From here on there is an audio element with a source, so choosing 'resume' leaves the
    // position at 0 and doesn't bring back 42.
    audio = new Audio('data:audio/wav;base64,');
    return [...before, choose('resume')];
  });
  expect(positions).toEqual([42, 0, 0]);
});

test('switching start-up autoplay off stops an attempt under way', async ({ page }) => {
  await openPlayer(page, { storage: { 'vorlane-startup-autoplay-v1': '1' } });
  const state = await page.evaluate(() => {
    startupAutoplayHomeQueuedReason = 'startup-restore';
    const job = startupAutoplayJobId;
    toggleStartupAutoplay();
    return [startupAutoplayPreference, startupAutoplayHomeQueuedReason, startupAutoplayJobId - job];
  });
  expect(state).toEqual([false, '', 1]);
});

test('DJ mode follows its song', async ({ page }) => {
  await openPlayer(page);
  const state = await page.evaluate(() => {
    // A local key goes before all else, then programId, then id, and the name serves when none of
    // these is there.
    const keys = [
      { type: 'podcast', programId: 7, id: 8, name: 'n' },
      { type: 'podcast', id: 8, name: 'n' },
      { type: 'podcast', name: 'n' },
      { type: 'podcast', id: 8, localKey: 'file' },
    ].map(song => djSongKey(song));

    // Only a change of song starts the meters anew.
    const energyAfter = (id: number) => {
      djMode.sectionEnergy = 0.5;
      setDjModeActive(true, { type: 'podcast', id });
      return djMode.sectionEnergy;
    };
    // Filled in order: song 1 is new and zeroes the energy, song 1 again leaves it at 0.5, and
    // song 2 zeroes it.
    const energies = [energyAfter(1), energyAfter(1), energyAfter(2)];

    // Off drops the analysis under way, also when DJ mode was off already.
    const token = djBeatMapToken;
    setDjModeActive(false);
    setDjModeActive(false);
    // A bare number is its own time, and Infinity stands for an event without one. Playwright
    // carries Infinity across from the page, which plain JSON couldn't.
    return { keys, energies, raised: djBeatMapToken - token, times: [3, { time: 4 }, {}, null].map(beatEventTime) };
  });
  expect(state).toEqual({
    keys: ['podcast:7', 'podcast:8', 'podcast:n', 'local:file'],
    energies: [0, 0.5, 0],
    raised: 2,
    times: [3, 4, Infinity, Infinity],
  });
});
