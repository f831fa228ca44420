import { expect, test, type Page } from '@playwright/test';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openPlayer } from './player';
import { toneFile } from './tones';

// Opens the player on a machine with these outputs, by label. Choosing "Broken" fails as for a device that is gone.
async function openWithOutputs(page: Page, labels: string[], storage = {}) {
  // An init script runs again on each navigation, so the same outputs are there after page.reload
  // too. The labels go in as an argument because the function is serialised and can't see this
  // scope.
  await page.addInitScript(labels => {
    // Ids are the lower-cased labels: "CABLE Input" is chosen as 'cable input', and "Broken" gets
    // the id that setSinkId refuses.
    const device = (label: string) => ({ kind: 'audiooutput', deviceId: label.toLowerCase(), label });
    Object.assign(window, { outputs: ['Default', ...labels].map(device) });
    // Reads window.outputs at call time, so a test can swap the list and have the page look again.
    navigator.mediaDevices.enumerateDevices = async () => (window as any).outputs;
    const setSinkId = async (id: string) => {
      if (id === 'broken') throw new DOMException('gone', 'NotFoundError');
    };
    HTMLMediaElement.prototype.setSinkId = setSinkId;
    AudioContext.prototype.setSinkId = setSinkId;
  }, labels);
  await openPlayer(page, { storage });
  // The page lists devices asynchronously. Its list leaves out "Default": three labels make four
  // fake devices but a length of 3.
  await expect.poll(() => page.evaluate(() => audioOutputDevices.length)).toBe(labels.length);
}

// A file as the user drops it.
const dropFiles = (page: Page, files: { name: string; type?: string; bytes?: number[] }[]) =>
  page.evaluate(files => {
    // Files can't cross into the page, so they are built there from plain number arrays. Both
    // events share this one DataTransfer.
    const dataTransfer = new DataTransfer();
    for (const { name, type, bytes = [] } of files) {
      dataTransfer.items.add(new File([new Uint8Array(bytes)], name, { type, lastModified: 5 }));
    }
    const fire = (type: string) => document.body.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true }));
    fire('dragenter');
    const invited = document.getElementById('drop-overlay')!.classList.contains('show');
    fire('drop');
    // True if the overlay came up on dragenter and was gone as soon as the drop was dispatched.
    return invited && !document.getElementById('drop-overlay')!.classList.contains('show');
  }, files);

const toast = (page: Page) => page.locator('#toast');

const route = (page: Page) =>
  page.evaluate(() => ({
    primary: readAudioOutputDevicePreference(),
    mirrors: readAudioOutputMirrorPreference(),
    bridge: readAudioInputBridgePreference().enabled,
    status: audioOutputDeviceStatusText(),
  }));

test('primary output, mirrors and bridge give way to each other and survive a restart', async ({ page }) => {
  // Of the stored mirrors, " a " is trimmed to a duplicate of "a", the empty string and null are
  // dropped, and "d" falls to the limit of four. Broken JSON for the bridge must read as disabled
  // rather than throw.
  await openWithOutputs(page, ['Speakers', 'Broken', 'CABLE Input'], {
    'vorlane-audio-output-mirror-v1': '["a"," a ","",null,"b","speakers","c","d"]',
    'vorlane-audio-input-bridge-v1': '{broken',
  });
  expect(await route(page)).toEqual({
    primary: '',
    mirrors: ['a', 'b', 'speakers', 'c'],
    bridge: false,
    status: '当前输出系统默认',
  });
  const set = (id: string) => page.evaluate(id => setAudioOutputDevice(id, true), id);
  // Becoming the primary output takes 'speakers' out of the mirrors, since one device can't be
  // both.
  await set('speakers');
  expect(await route(page)).toMatchObject({
    primary: 'speakers',
    mirrors: ['a', 'b', 'c'],
    status: '当前输出 Speakers',
  });
  await page.evaluate(() => toggleAudioOutputMirrorDevice('speakers'));
  await expect(toast(page)).toHaveText('这个接口已经是主输出');

  // Bridging also makes the cable the primary output, so both values change with this one call.
  await page.evaluate(() => setAudioInputBridgeDevice(recommendedAudioInputBridgeDeviceId(), true));
  expect(await route(page)).toMatchObject({ primary: 'cable input', bridge: true, status: '已桥接到 CABLE Input' });
  await page.reload();
  expect(await route(page)).toMatchObject({ primary: 'cable input', bridge: true });

  // With no devices left, the primary choice is kept for their return, while the bridge is
  // switched off.
  await page.evaluate(async () => {
    (window as any).outputs = [];
    await refreshAudioOutputDevices();
  });
  expect(await route(page)).toMatchObject({ primary: 'cable input', bridge: false, status: '当前输出设备待恢复' });

  // Gives the player a media element whose setSinkId can reject. The void keeps evaluate from
  // trying to send the element back.
  await page.evaluate(() => void (audio = new Audio()));
  await set('broken');
  await expect(toast(page)).toHaveText('当前输出接口暂不可用，已保存选择');
  expect(await route(page)).toMatchObject({ primary: '', status: '当前输出系统默认' });
});

test('a cable drawn to a mirror makes it play along', async ({ page }) => {
  await openWithOutputs(page, ['Speakers', 'Headphones']);
  await dropFiles(page, [{ name: 'tone.wav', bytes: [...toneFile(20)] }]);
  await expect.poll(() => page.evaluate(() => audio?.currentTime)).toBeGreaterThan(0);
  // The analysis dialog opens by itself after the drop. Closing it before it has shown would let
  // it come up later, over the panel that the mouse has to reach.
  await page.waitForSelector('#local-beat-modal.show');
  await page.evaluate(() => {
    audio!.playbackRate = 0.1; // else a slow test would meet its end
    closeAnimatedModal(document.getElementById('local-beat-modal'));
    openAudioOutputWorkflowPanel();
  });
  const mirror = page.locator('[data-output-mirror="headphones"]');
  await mirror.scrollIntoViewIfNeeded();
  // Pulls a cable from the source to a point. The temporary link must exist while the button is
  // down; the intermediate steps make the browser send real movement.
  const drag = async (to: { x: number; y: number }) => {
    await page.locator('[data-audio-route-source]').hover(); // waits until the panel has come to rest
    await page.mouse.down();
    await page.mouse.move(to.x, to.y, { steps: 3 });
    await expect(page.locator('.workflow-link.temp')).toHaveCount(1);
    await page.mouse.up();
  };
  // Let go over empty space, a cable must change nothing.
  await drag({ x: 400, y: 20 });
  expect(await route(page)).toMatchObject({ primary: '', mirrors: [] });
  // Measured after the first drag, when the panel has stopped moving; earlier coordinates could be
  // stale. The 7 pixels added below aim inside the port instead of at its corner.
  const port = (await mirror.locator('.flow-port').boundingBox())!;
  await drag({ x: port.x + 7, y: port.y + 7 });
  await expect(mirror).toContainText('镜像监听已确认');
  await expect(page.locator('.workflow-link.mirror.active')).toHaveCount(1);
  await expect(page.locator('.workflow-link.temp')).toHaveCount(0);

  // The two elements may drift a little: 9.0 against 8.8 seconds counts as together, 9.0 against
  // 8.6 doesn't.
  const follows = () =>
    page.evaluate(() => {
      const mirror = audioOutputMirrorElements.headphones;
      return mirror.paused === audio!.paused && Math.abs(mirror.currentTime - audio!.currentTime) < 0.3;
    });
  await page.evaluate(() => void (audio!.currentTime = 9));
  await expect.poll(follows).toBe(true);
  await page.evaluate(() => audio!.pause());
  // Waiting for this text first lets the pause reach the mirror, so that a single look at
  // follows() is enough.
  await expect(mirror).toContainText('随主播放器暂停');
  expect(await follows()).toBe(true);

  // A click on a playing mirror switches it off, which must remove its media element as well as
  // the stored choice.
  await mirror.click();
  expect(await page.evaluate(() => Object.keys(audioOutputMirrorElements))).toEqual([]);
  expect(await route(page)).toMatchObject({ mirrors: [] });
});

test('a dropped file sounds without a backend', async ({ page }) => {
  // Set before the player opens, so the requests made while it loads fail too.
  await page.route('**/api/**', route => route.abort());
  await openPlayer(page);
  expect(await dropFiles(page, [{ name: '夜航.wav', bytes: [...toneFile(5)] }])).toBe(true);
  // A moving playhead isn't enough: with a gain near zero the file would play unheard.
  await page.waitForFunction(() => audio && audio.currentTime > 0 && currentAudioOutputGain() > 0.1);
  await expect(page.locator('#thumb-title')).toHaveText('夜航');
  await expect(toast(page)).toHaveText('正在播放本地音乐');
});

test('only files that are started by hand ask for an analysis, and nobody who is writing', async ({ page }) => {
  await page.route('**/api/**', route => route.abort());
  await openPlayer(page);
  await page.evaluate(() => {
    const asked: string[] = [];
    // Replaces the dialog with a recorder. This works because the page's own calls find the
    // function on window.
    Object.assign(window, { asked, openLocalBeatModal: (song: Song) => void asked.push(song.name!) });
  });
  await dropFiles(
    page,
    [1, 2, 3, 4].map(name => ({ name: `${name}.wav`, bytes: [...toneFile(5)] })),
  );
  // Song 1 starts from the drop and asks. Seeking to its end lets 2 follow by itself, without
  // asking. Song 3 is started by hand, but while the input has focus; 4 is started by hand after
  // the blur and asks again.
  const asked = await page.evaluate(async () => {
    const { asked } = window as any;
    // Playing past 1.5 seconds gives an unwanted request time to be recorded before the next step.
    const hasPlayed = (idx: number) => until(() => currentIdx === idx && audio!.currentTime > 1.5);
    await until(() => asked.length);
    audio!.currentTime = audio!.duration - 0.1;
    await hasPlayed(1);
    $input.focus();
    nextTrack(true);
    await hasPlayed(2);
    $input.blur();
    nextTrack(true);
    await until(() => asked.length > 1);
    return asked;
  });
  expect(asked).toEqual(['1', '4']);
});

test('the sheet for dropping goes with the drag, whatever leaves the page meanwhile', async ({ page }) => {
  await openPlayer(page);
  await page.evaluate(() => {
    dismissSplash({ instant: true });
    // Covers the left half of the window, so the drag at x 100 is over it when it is removed. A
    // sheet that relied on matching enter and leave events could get out of step there.
    document.body.insertAdjacentHTML(
      'beforeend',
      '<div id="passing" style="position:fixed;inset:0 50% 0 0;z-index:999">',
    );
  });
  // Drags sent this way are hit-tested by the browser like real ones, unlike events dispatched by
  // script. It needs a Chromium browser.
  const session = await page.context().newCDPSession(page);
  const drag = (type: 'dragEnter' | 'dragOver' | 'dragCancel', x: number) => {
    // The protocol takes paths on disk; this test's own file is one that surely exists.
    const data = { items: [], files: [test.info().file], dragOperationsMask: 1 };
    return session.send('Input.dispatchDragEvent', { type, x, y: 250, data });
  };
  const sheet = page.locator('#drop-overlay');
  await drag('dragEnter', 500);
  await drag('dragOver', 100);
  await expect(sheet).toHaveClass('show');
  await page.evaluate(() => document.getElementById('passing')!.remove());
  await drag('dragOver', 101);
  await drag('dragOver', 500);
  await expect(sheet).toHaveClass('show');
  await drag('dragCancel', 500); // the page isn't told
  // An ordinary mouse move can't happen during a drag, so it is the sign by which the sheet learns
  // that the drag is over.
  await page.mouse.move(10, 10);
  await expect(sheet).not.toHaveClass('show');
});

test('of a folder, the audio files come in their order, and other files are told apart', async ({ page }) => {
  await openPlayer(page);
  const songs = await page.evaluate(() => {
    const file = (path: string) => {
      const file = new File(['x'], path.split('/').pop()!, { lastModified: 5 });
      // A constructed File has an empty webkitRelativePath that can't be assigned, so an own
      // property shadows it.
      return Object.defineProperty(file, 'webkitRelativePath', { value: path.includes('/') ? path : '' });
    };
    // Numbers sort by value, so 2 comes before 10, and the upper-case extension counts. ".mp3" has
    // nothing before its extension and takes the fallback title. Keys join path, size and
    // lastModified: one byte 'x' gives ":1:5".
    const names = ['Live/CD 1/10.mp3', 'Live/CD 1/2.FLAC', 'Live/cover.png', 'Live/notes.txt', '.mp3'];
    return sortedAudioUploadFiles(names.map(file))
      .map(localSongFromAudioFile)
      .map(({ name, album, localKey }) => [name, album, localKey]);
  });
  expect(songs).toEqual([
    ['本地音乐', '', '.mp3:1:5'],
    ['2', 'Live / CD 1', 'Live/CD 1/2.FLAC:1:5'],
    ['10', 'Live / CD 1', 'Live/CD 1/10.mp3:1:5'],
  ]);
  await dropFiles(page, [{ name: 'notes.txt' }]);
  await expect(toast(page)).toHaveText('没有找到可导入的音乐或封面文件');
});

test('a dropped folder counts as the songs in it', async ({ page }, info) => {
  const folder = info.outputPath('Live');
  mkdirSync(join(folder, 'CD 2'), { recursive: true });
  // Written out of order on purpose: songs directly in the folder are expected first, by number,
  // then those of the subfolder.
  for (const name of ['10.wav', '2.wav', 'notes.txt', 'CD 2/1.wav']) writeFileSync(join(folder, name), toneFile(5));
  await openPlayer(page);
  const session = await page.context().newCDPSession(page);
  const drop = async () => {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      const data = { items: [], files: [folder], dragOperationsMask: 1 };
      await session.send('Input.dispatchDragEvent', { type, x: 400, y: 250, data });
    }
  };
  await drop();
  const songs = () => page.evaluate(() => playQueue.map(({ name, album }) => `${album} / ${name}`));
  await expect.poll(songs).toEqual(['Live / 2', 'Live / 10', 'Live / CD 2 / 1']);

  // What is chosen while a folder is being listed comes after it.
  await page.evaluate(() => {
    // Holds the listing of the second drop until release() is called, then passes it on to the
    // real function.
    const list = filesOfEntry;
    const held = new Promise<void>(resolve => Object.assign(window, { release: resolve }));
    Object.assign(window, { filesOfEntry: (entry: FileSystemEntry) => held.then(() => list(entry)) });
  });
  await drop();
  await page.evaluate(async () => {
    playlist = [{ id: 1, name: 'Moon', album: 'Night' }];
    playSearchResult(0);
    (window as any).release();
    // A fixed wait, because the late folder must not displace the choice; polling would succeed
    // before it had landed.
    await new Promise(done => setTimeout(done, 500));
  });
  expect((await songs())[0]).toBe('Night / Moon');
});

test('a large folder that is still being looked up leaves the queue to what was chosen since', async ({ page }) => {
  await openPlayer(page);
  const queue = await page.evaluate(async () => {
    // Not awaited, so the choice below is made while the lookup is still under way.
    handleFiles(Array.from({ length: 50 }, (_, i) => new File(['x'], `${i}.mp3`)));
    playlist = [{ id: 1, name: 'Moon' }];
    playSearchResult(0);
    // Nine turns of the event loop give the lookup its chance to go on and overwrite the queue.
    for (let step = 0; step < 9; step++) await new Promise(done => setTimeout(done));
    return playQueue.map(({ name }) => name);
  });
  expect(queue).toEqual(['Moon']);
});

test('the import panel stays while a picker is open, and closes soon after it was left', async ({ page }) => {
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' } });
  await page.evaluate(() => {
    toggleUploadPanel(); // brings the search area in
  });
  const panel = page.locator('#upload-panel');
  await expect(panel).toHaveClass(/show/);
  // Listening has to begin before the click, or the event could be missed.
  const picker = page.waitForEvent('filechooser');
  await panel.getByText('多曲文件夹').click();
  await picker;
  expect(await page.evaluate(() => isUploadImportActive())).toBe(true);
  // Focus returns to the window when a picker closes. Reading the state in the same call leaves no
  // time for a delayed close, so this checks that the panel doesn't vanish at once.
  const staysAtFirst = await page.evaluate(() => {
    window.dispatchEvent(new Event('focus'));
    return isUploadPanelOpen();
  });
  expect(staysAtFirst).toBe(true);
  await expect(panel).not.toHaveClass(/show/);
  expect(await page.evaluate(() => isUploadImportActive())).toBe(false);
});
