/*
 * Starts the player with damaged entries in its storage and checks that it still starts, draws and
 * plays. One well-formed example of each entry is kept in a table, and each fault turns the whole
 * table into broken texts, so a test meets the same damage everywhere at once. The page then draws
 * the parts that read those entries and plays a song. Errors are gathered from the console and
 * from the page's own list, and both must stay empty.
 */
import { expect, test } from '@playwright/test';
import { openQueue, song } from './streams';

const wallpaper = 'a'.repeat(24);
const beats = {
  v: 1,
  duration: 20,
  gridStep: 0.5,
  sectionSteps: [0.5],
  cameraBeats: [[1, 0.5]],
  pulseBeats: [[1, 0.5]],
};
const look = { preset: 1, speed: 1, lyricColor: '#ffffff', backgroundMedia: { type: 'image', src: '/none.png' } };
const heard = { key: 'song:7', name: 'Song', artist: 'Ada', cover: '/none.png', source: 'x', listenMs: 5 };
const queued = {
  ...{ id: '7', provider: 'netease', name: 'Song', artist: 'Ada', album: 'Al', cover: '/none.png', duration: 200 },
  ...{ fee: 0, playable: true, artists: [{ id: 1, name: 'Ada' }] },
};

// What the player keeps, with something of everything.
const kept: Record<string, unknown> = {
  'vorlane-last-playback-v1': { version: 1, currentIdx: 0, currentTime: 5, current: queued, queue: [queued, queued] },
  'vorlane-listen-stats-v1': {
    history: [{ ...heard, id: '7', playedAt: 5, context: { type: 'home' } }],
    songs: { 'song:7': { ...heard, plays: 3, completed: 1, lastPlayedAt: 5 } },
    artists: { Ada: { name: 'Ada', plays: 3, listenMs: 5, lastPlayedAt: 5 } },
  },
  'vorlane-listen-rollup-v2': { version: 2, totalListenMs: 1, sessions: 1, daily: { '2026-01-01': { listenMs: 1 } } },
  'vorlane-custom-covers': { 'id:7': 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==' },
  'vorlane-custom-lyrics-v1': { 'id:7': { text: '[00:01.00] a', updatedAt: 1 } },
  'vorlane-custom-lyric-prefs-v1': { 'id:7': 'custom' },
  'vorlane-lyric-timing-offsets-v1': { version: 1, items: { 'song:7': { offset: 0.5, updatedAt: 1, title: 'a' } } },
  'vorlane-custom-lyric-fonts-v1': [{ id: 'f', name: 'f', family: 'f', dataUrl: 'data:font/woff2;base64,' }],
  'vorlane-local-beatmaps-v1': { file: { updatedAt: 1, mr: beats, dj: { ...beats, v: 3 } } },
  'vorlane-local-beatmap-prefs-v1': { file: 'mr' },
  'vorlane-user-fx-archives-v1': [{ name: 'a', createdAt: 1, savedAt: 1, snapshot: look }],
  'vorlane-current-fx-autosave-v1': { autosaveUser: true, autosavedAt: 1, ...look },
  'vorlane-free-camera-v1': { locked: true, position: { x: 1, y: 1, z: 1 }, yaw: 1, fov: 50 },
  'vorlane-hotkey-settings-v1': { local: { togglePlay: 'KeyP' }, global: { togglePlay: 'Ctrl+KeyP' } },
  'vorlane-search-history': { version: 3, items: ['a', 'b'] },
  'vorlane-daily-review-quotes-v1': [{ text: 'a', source: 'b' }],
  'vorlane-home-dashboard-video-meta-v1': { version: 1, name: 'a.mp4', type: 'video/mp4', size: 1 },
  'vorlane-wallpaper-engine-selection-v1': { version: 1, active: true, id: wallpaper, title: 'a', kind: 'media' },
  'vorlane-wallpaper-engine-favorites-v1': [wallpaper],
  'vorlane-wallpaper-engine-hidden-v1': [wallpaper],
  'vorlane-account-provider-order-v1': ['qq', 'netease'],
  'vorlane-account-provider-visible-v1': ['qq'],
  'vorlane-provider-vip-audit-v1': { netease: { loggedIn: true, userId: '1', isVip: true } },
  'vorlane-playlist-reorder-v1': ['netease:1'],
  'vorlane-playback-quality-v1': { netease: 'hires' },
  'vorlane-audio-fade-v1': { fadeInMs: 100, fadeOutMs: 100 },
  'vorlane-audio-output-mirror-v1': ['device'],
  'vorlane-audio-input-bridge-v1': { enabled: true, deviceId: 'device' },
};

// The same with `wrong` in place of everything that lies `depth` levels deep, or of the single values when there's less.
// Without the mark of its form a record would be left out whole.
function spoil(value: unknown, depth: number, wrong: unknown): unknown {
  // The recursion stops at the wanted depth or at a single value, whichever comes first. At depth
  // 1 the listening statistics become { history: null, songs: null, artists: null }; at depth 2
  // they keep their list and records, but each entry inside is null.
  if (!depth || typeof value !== 'object') return wrong;
  if (Array.isArray(value)) return value.map(item => spoil(item, depth - 1, wrong));
  // The version is kept in each record the recursion enters. At depth 0 the record itself is
  // replaced, and its version goes with it.
  const spoilt = ([key, item]: [string, unknown]) => [key, key === 'version' ? item : spoil(item, depth - 1, wrong)];
  return Object.fromEntries(Object.entries(value!).map(spoilt));
}

/**
 * Cutting two characters takes the closing bracket, so the text no longer parses, while the other
 * faults parse and fail later in use. A depth of 9 lies below the deepest value in the table, so
 * just the single values change. A list holding null turns quietly into an empty text, whereas an
 * object whose toString is a number throws as soon as it is made into one.
 */
const faults: [name: string, spoilt: (value: unknown) => string][] = [
  ['texts cut short', value => JSON.stringify(value).slice(0, -2)],
  ['other types', value => JSON.stringify(spoil(value, 0, 7))],
  ['empty entries', value => JSON.stringify(spoil(value, 1, null))],
  ['empty entries in lists and records', value => JSON.stringify(spoil(value, 2, null))],
  ['numbers for records', value => JSON.stringify(spoil(value, 3, 7))],
  ['numbers for texts', value => JSON.stringify(spoil(value, 9, 7))],
  ['lists for single values', value => JSON.stringify(spoil(value, 9, [null]))],
  ['records for single values', value => JSON.stringify(spoil(value, 9, { toString: 1 }))],
];

for (const [name, spoilt] of faults) {
  test(`with ${name} in its storage the player starts, draws and plays`, async ({ page }) => {
    const failures: string[] = [];
    // What a guard has caught is a warning.
    page.on('console', message => {
      // The names of the error types are looked for in the text of a message at any level, so an
      // error that was caught and merely logged counts too.
      if (/(Type|Range|Reference)Error/.test(message.text())) failures.push(message.text());
    });
    const entries = Object.entries(kept).map(([key, value]) => [key, spoilt(value)]);
    // The startup entry is written as it is, outside the spoilt table, so it works the same under
    // each fault.
    await openQueue(page, [song('1')], { 'vorlane-startup-fast-skip-v1': '1', ...Object.fromEntries(entries) });
    await page.evaluate(async () => {
      restoredLastPlaybackSnapshot = null;
      restoreLastPlaybackSnapshot();
      // These calls draw the shelf, queue, home page, archives, history and track details from
      // whatever was read, and then the beat maps are packed and written back. An exception in any
      // of them rejects the evaluate call and fails the test.
      shelfManager.rebuild(false);
      renderQueuePanel();
      renderHomeDashboard();
      renderUserFxArchives();
      renderSearchHistory();
      openTrackDetailModal();
      saveLocalBeatMapCache();
      // A whole song replaces whatever queue came out of storage, so playing depends on the state
      // of the player and not on a damaged entry.
      playQueue = [{ id: '1', name: 'Song 1', artist: 'Ada' }];
      await playQueueAt(0);
    });
    // The flag alone could be set without any sound, so the playing time must have moved as well.
    await expect.poll(() => page.evaluate(() => playing && audio!.currentTime > 0)).toBe(true);
    expect(failures).toEqual([]);
    expect(await page.evaluate(() => (window as any).__vorlaneRuntimeErrors)).toEqual([]);
  });
}
