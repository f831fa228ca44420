/*
 * Plays made-up spectra to the sound monitor inside the page and checks which kicks, bands and
 * labels come out. openMonitor puts `hear` on the window, and `hear` feeds stepSonicAudioMonitor
 * one spectrum per 20 ms and collects the resulting frames. The monitor's state stays in the page
 * between calls, so within a test the times run forward unless a jump back is what is being
 * tested.
 */
import { expect, test, type Page } from '@playwright/test';
import { openPlayer } from './player';

// Stops the main loop, so that only the test steps the monitor: `hear` plays seconds of sound at 50 steps a second.
async function openMonitor(page: Page) {
  await openPlayer(page, { still: true });
  await page.evaluate(() => {
    // Levels by frequency range; the kick's falls within 0.1 s.
    const spectrumAt = (ranges: [number, number, number][]) => {
      const bytes = new Uint8Array(1024);
      for (const [startHz, endHz, level] of ranges) {
        // 44100 Hz over an FFT of 2048 makes bins 21.533 Hz wide. For 43 to 130 Hz the loop fills
        // bins 2 to 6, as 43 / 21.533 rounds to 2 and 130 / 21.533 is 6.04.
        for (let bin = Math.round(startHz / 21.533); bin <= endHz / 21.533; bin++) bytes[bin] = 255 * level;
      }
      return bytes;
    };
    const hear = (
      from: number,
      until: number,
      settings: object,
      rangesAt: (time: number) => [number, number, number][],
    ) => {
      const steps = [];
      for (let i = Math.round(from * 50); i < until * 50; i++) {
        const now = performance.now;
        // The steps run faster than the sound they stand for, so the clock is set to 20 ms per
        // step to agree with the 0.02 s passed in, then put back for the rest of the page.
        performance.now = () => 100_000 + i * 20;
        const opts = { fx: settings, playing: true, sampleRate: 44100, fftSize: 2048, currentTime: i / 50 };
        steps.push({ time: i / 50, ...stepSonicAudioMonitor(spectrumAt(rangesAt(i / 50)), 0.02, opts)! });
        performance.now = now;
      }
      return steps;
    };
    Object.assign(window, { hear });
  });
}
declare function hear(
  from: number,
  until: number,
  settings: object,
  rangesAt: (time: number) => [number, number, number][],
): (SonicAudioFrame & { time: number })[];

test('each kick counts once, and neither a voice nor a held bass does', async ({ page }) => {
  await openMonitor(page);
  const heard = await page.evaluate(() => {
    // A kick starts at 0.8 every half second and is down to about 0.2 after 0.1 s, as exp(-1.4) is
    // 0.25. The 0.2 above it is steady.
    const kicks = (time: number): [number, number, number][] => [
      [43, 130, 0.8 * Math.exp(-(time % 0.5) * 14)],
      [420, 2600, 0.2],
    ];
    const voice = (time: number): [number, number, number][] => [[180, 2600, 0.5 + 0.4 * Math.sin(time * 9)]];
    const timesOf = (steps: ReturnType<typeof hear>, field: 'kickOnset' | 'triggerOnset') =>
      steps.filter(step => step[field]).map(({ time }) => time);
    const drums = hear(0.3, 6, {}, kicks);
    const last = drums.at(-1)!;
    const singing = hear(7, 12, {}, voice);
    const held = hear(13, 18, {}, () => [[43, 130, 0.7]]);
    return {
      kicks: timesOf(drums, 'kickOnset'),
      triggers: timesOf(drums, 'triggerOnset'),
      window: [last.kickWindowName, last.triggerHzEnd < 170, last.lowDominance <= 1],
      singing: timesOf(singing, 'kickOnset'),
      // Its beginning is one.
      held: timesOf(held, 'kickOnset'),
    };
  });
  const beats = [0.5, 1, 1.5, 2, 2.5, 3, 3.5, 4, 4.5, 5, 5.5];
  expect(heard.kicks.slice(-11)).toEqual(beats);
  expect(heard.triggers.slice(-11)).toEqual(beats);
  expect(heard).toMatchObject({ singing: [], held: [13] });
  expect(heard.window).toEqual([expect.stringMatching(/Deep|Club|Kick/), true, true]);
});

test('the band of the user fires by its threshold', async ({ page }) => {
  await openMonitor(page);
  const fired = await page.evaluate(() => {
    const settings = { sonicAudioAutoTrack: false, sonicAudioBandStart: 100, sonicAudioBandEnd: 110 };
    const steps = hear(0, 1, settings, time => [[4000, 5000, time < 0.5 ? 0.3 : 0.5]]);
    const onsets = steps.filter(({ triggerOnset }) => triggerOnset);
    return [
      onsets[0].time,
      onsets[1].time,
      onsets[0].triggerPulse,
      onsets[0].triggerBandStart,
      onsets[0].triggerHzStart,
    ];
  });
  // The band's positions are 22050 / 512 = 43.066 Hz apart, so 100 gives 4306.6 Hz, inside the
  // sounding 4000 to 5000. At level 0.3 nothing fires; at 0.5 it does at once, and again some 0.18
  // s later although the level is held.
  expect(fired).toEqual([0.5, expect.closeTo(0.68, 1), expect.closeTo(0.55, 1), 100, expect.closeTo(4306.6, 1)]);
});

test('the frame sinks in a pause, and only a jump back makes the monitor listen anew', async ({ page }) => {
  await openMonitor(page);
  const seen = await page.evaluate(() => {
    const empty = getSonicAudioMonitorSnapshot();
    hear(10, 12, {}, time => [[43, 130, 0.8 * Math.exp(-(time % 0.5) * 14)]]);
    const frame = sonicAudioMonitorState.frame!;
    frame.bass = 0.5;
    const { warmth } = frame;
    // One second of pause takes bass from 0.5 to about 0.04, roughly 5% per step, in the very
    // object taken above, while warmth keeps its value.
    for (let i = 0; i < 50; i++) stepSonicAudioMonitor(null, 0.02, { playing: false });
    const heardFrom = (time: number) => {
      const { beat } = sonicAudioMonitorState;
      hear(time, time + 0.02, {}, () => []);
      // A restart replaces the beat object, so identity tells whether the monitor went on. The
      // calls below depend on their order: 0.18 s back from the last step is tolerated, so is a
      // leap ahead to 80, but going back to 79.5 starts it anew.
      return sonicAudioMonitorState.beat === beat;
    };
    return {
      empty: [empty.frame, empty.sampleRate],
      paused: [frame.bass, frame.warmth === warmth],
      goesOn: [heardFrom(11.8), heardFrom(80), heardFrom(79.5)],
    };
  });
  expect(seen).toEqual({ empty: [{}, 0], paused: [expect.closeTo(0.04), true], goesOn: [true, true, false] });
});

test('settings out of range become valid ones', async ({ page }) => {
  await openPlayer(page);
  const bands = await page.evaluate(() =>
    [
      [100, 100],
      [510, 2],
      [-5, 900],
      [null, undefined],
      ['x', 'x'],
    ].map(([sonicAudioBandStart, sonicAudioBandEnd]) => {
      const given = { sonicAudioBandStart, sonicAudioBandEnd, sonicAudioSensitivity: sonicAudioBandStart };
      const { bandStart, bandEnd, sensitivity } = normalizeSonicAudioSettings(given as Partial<FxSettings>);
      return [bandStart, bandEnd, sensitivity].join(' ');
    }),
  );
  // The end stays at least one above the start, within 0 to 512, and sensitivity stops at 100.
  // Missing values take the defaults 1, 4 and 100, whereas text that is no number ends up as 0, 2
  // and 0.
  expect(bands).toEqual(['100 101 100', '510 511 100', '0 512 0', '1 4 100', '0 2 0']);
});

test('the panel shows what the trigger hears, and rests while it is closed', async ({ page }) => {
  await openMonitor(page);
  const label = page.locator('#sonic-audio-monitor-label');
  const panel = page.locator('#sonic-audio-monitor-panel');
  const press = () => page.locator('#sonic-audio-monitor-toggle').dispatchEvent('click');
  await press();
  await expect(panel).toHaveClass('open');
  await expect(label).toHaveText('AUTO 1-4 / Classic');
  await page.evaluate(() => {
    hear(0, 3, fx, time => [[43, 130, 0.8 * Math.exp(-(time % 0.5) * 14)]]);
  });
  await expect(label).toHaveText(/^AUTO \d+-\d+Hz \/ (Deep|Club|Kick)$/);
  await press();
  await expect(panel).not.toHaveClass('open');
  // The panel has a frame request of its own, apart from the main loop; closing has to end it, not
  // merely take away the class.
  await page.waitForFunction(() => !sonicAudioMonitorState.raf);
});
