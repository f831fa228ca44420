// The wallpaper's entry: mounts it, and gives the page what it feeds it through.
import { audioAnalyzer } from './analyser';
import { WallpaperApp } from './app';
import type { Delivery } from './settings';
import './wallpaper.css';

/** What the page may offer. Opened alone, the wallpaper does without. */
interface WallpaperPage {
  wallpaperRegisterAudioListener?(listener: (samples: number[]) => void): void;
  __mediaState?: WorkshopMediaState & { _callbacks: ((media: WorkshopMediaState) => void)[] };
  wallpaperReady?(): void;
}
const page: WallpaperPage = window;

const app = new WallpaperApp(document.getElementById('root')!);
Object.assign(window, {
  wallpaperPropertyListener: {
    applyUserProperties: (delivery: Delivery) => app.applyWallpaperProperties(delivery),
    applyGeneralProperties: ({ fps }: Delivery) => {
      if (fps !== undefined) app.fpsLimit = Number(fps.value ?? fps);
    },
  },
});
if (page.__mediaState) {
  app.setMedia(page.__mediaState);
  page.__mediaState._callbacks.push(media => app.setMedia(media));
}
page.wallpaperRegisterAudioListener?.(samples => audioAnalyzer.setWallpaperAudioData(samples));
page.wallpaperReady?.();
