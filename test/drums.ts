/*
 * Makes drum sounds for the beat tests: the file is built inside the page, 16-bit samples behind a
 * 44-byte head, and handed back as a blob address.
 */
import type { Page } from '@playwright/test';
import { waveHead } from './tones';

/**
 * Passed along as an argument, because a function sent to the page can't see this constant.
 */
const rate = 22050;

// Drum hits at these times, as the address of a sound file in the page.
export const hitsFile = (page: Page, times: number[], seconds: number) =>
  page.evaluate(
    ({ head, times, seconds, rate }) => {
      const file = new DataView(new ArrayBuffer(44 + seconds * rate * 2));
      new Uint8Array(file.buffer).set(head);
      for (const time of times) {
        const start = Math.round(time * rate);
        // Cuts a hit off at the end of the file, where setInt16 would throw.
        for (let i = 0; i < 5000 && start + i < seconds * rate; i++) {
          const drum = Math.sin((i / rate) * 2 * Math.PI * 70) * Math.exp(-i / 1200);
          file.setInt16(44 + 2 * (start + i), 26000 * drum, true);
        }
      }
      return URL.createObjectURL(new Blob([file.buffer], { type: 'audio/wav' }));
    },
    { head: [...waveHead(seconds * rate, rate, 2)], times, seconds, rate },
  );

export const every = (step: number, from: number, until: number) =>
  Array.from({ length: Math.floor((until - from) / step) + 1 }, (_, i) => from + i * step);
