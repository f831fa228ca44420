import type { Page } from '@playwright/test';

// Drum hits at these times, as the address of a sound file in the page.
export const hitsFile = (page: Page, times: number[], seconds: number) =>
  page.evaluate(
    ({ times, seconds }) => {
      const rate = 22050;
      const file = new DataView(new ArrayBuffer(44 + seconds * rate * 2));
      const text = (at: number, word: string) => [...word].forEach((c, i) => file.setUint8(at + i, c.charCodeAt(0)));
      text(0, 'RIFF');
      file.setUint32(4, file.byteLength - 8, true);
      text(8, 'WAVEfmt ');
      file.setUint32(16, 16, true);
      file.setUint32(20, 0x10001, true); // uncompressed, one channel
      file.setUint32(24, rate, true);
      file.setUint32(28, rate * 2, true);
      file.setUint32(32, 0x100002, true); // two bytes a sample
      text(36, 'data');
      file.setUint32(40, seconds * rate * 2, true);
      for (const time of times) {
        const start = Math.round(time * rate);
        for (let i = 0; i < 5000 && start + i < seconds * rate; i++) {
          const drum = Math.sin((i / rate) * 2 * Math.PI * 70) * Math.exp(-i / 1200);
          file.setInt16(44 + 2 * (start + i), 26000 * drum, true);
        }
      }
      return URL.createObjectURL(new Blob([file.buffer], { type: 'audio/wav' }));
    },
    { times, seconds },
  );

export const every = (step: number, from: number, until: number) =>
  Array.from({ length: Math.floor((until - from) / step) + 1 }, (_, i) => from + i * step);
