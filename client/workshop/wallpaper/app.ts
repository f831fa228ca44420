// The wallpaper: holds the settings, works out the theme to show, and lays the player card over the terrain.
import { audioAnalyzer } from './analyser';
import { PlayerCard } from './card';
import { startSettings, type Delivery } from './settings';
import { TerrainScene } from './terrain';
import { buildCustomTheme, CUSTOM_THEME, hexColor, terrainThemes, ThemeCycle, type TerrainTheme } from './themes';

/** Music as quiet as this for three seconds counts as none. */
const QUIET_ENERGY = 0.05;

/** The frame clock. */
class FpsLimiter {
  private fps = 0;
  private timer = 0;
  private frame = 0;

  /**
   * The callback gets the browser's frame time in both modes, as both end in
   * `requestAnimationFrame`.
   */
  constructor(private draw: (now: number) => void) {}

  /** Frames a second; with 0, as many as the page shows. */
  set limit(fps: number) {
    // Kept so that `start` can resume at the same rate after a `stop`. 30 gives a timer of 33.3
    // ms.
    this.fps = fps;
    this.start();
  }

  stop() {
    clearInterval(this.timer);
    cancelAnimationFrame(this.frame);
  }

  start() {
    // Clears whatever ran before, so a second `start` or a new limit never leaves two loops
    // drawing.
    this.stop();
    if (this.fps > 0) {
      this.timer = setInterval(() => {
        // A hidden or slow page may not have drawn yet when the timer comes round again. Dropping
        // the waiting frame keeps it to one draw at a time instead of a pile of them.
        cancelAnimationFrame(this.frame);
        this.frame = requestAnimationFrame(this.draw);
      }, 1000 / this.fps);
      return;
    }
    const drawAndGoOn = (now: number) => {
      // The next frame is asked for before drawing, so an error in `draw` doesn't end the loop,
      // and a `stop` called from within `draw` cancels a frame that is already known.
      this.frame = requestAnimationFrame(drawAndGoOn);
      this.draw(now);
    };
    this.frame = requestAnimationFrame(drawAndGoOn);
  }
}

/**
 * Settings, media reports, a hold timer and the sound poll all end in `showTheme` or `showCard`.
 * Both work out the whole result from the current fields, so they may be called at any time and in
 * any order.
 */
export class WallpaperApp {
  /**
   * A copy, because `startSettings` also serves as the list of known keys. The terrain is handed
   * this same object, so it is changed in place and never replaced.
   */
  private settings = { ...startSettings };
  private page = document.createElement('main');
  /** Missing where the browser has no WebGL. */
  private terrain?: TerrainScene;
  private clock = new FpsLimiter(now => this.draw(now));
  private lastFrame = performance.now();

  private theme?: TerrainTheme;
  private cycle = new ThemeCycle();

  private card: PlayerCard | null = null;
  private media = WORKSHOP_NO_SONG;
  /** When the position was reported, or playing went on from it. */
  private positionAt = 0;
  /** A song has played for a second. */
  private playHold = false;
  private holdTimer = 0;
  private audioQuiet = true;
  /** When it will count as quiet; 0 while it's loud. */
  private quietFrom = 0;

  constructor(root: Element) {
    const canvas = document.createElement('canvas');
    this.page.append(canvas);
    root.replaceChildren(this.page);
    // Null without WebGL 2. Each use of `terrain` is therefore optional, and the card works
    // without it.
    const context = canvas.getContext('webgl2', { antialias: false, powerPreference: 'high-performance' });
    if (context) this.terrain = new TerrainScene(canvas, context, this.settings);
    this.showTheme();
    this.showCard();
    // Assigning the limit is what starts the clock.
    this.clock.limit = 0;
    setInterval(() => this.listenForQuiet(), 300);
    setInterval(() => this.moveProgress(), 200);
    // Nobody looks for a while, or ever again.
    document.addEventListener('freeze', () => {
      this.clock.stop();
      this.terrain?.pause();
    });
    document.addEventListener('resume', () => this.clock.start());
    window.addEventListener('click', event => {
      if (!this.audioQuiet || !this.settings.meteorClickEnabled) return;
      this.terrain?.triggerMeteorAt(event.clientX, event.clientY);
    });
  }

  private draw(now: number) {
    // The first frame's time can lie before the `performance.now()` taken when the app was built,
    // so a negative step is cut to 0.
    const step = Math.max(0, now - this.lastFrame) / 1000;
    this.lastFrame = now;
    if (this.settings.theme === 'cycle') this.showTheme();
    this.terrain?.draw(step);
  }

  // ---- Settings ----

  applyWallpaperProperties(delivery: Delivery) {
    const { settings } = this;
    const { theme, themeCycleInterval } = settings;
    // Only keys that have a start value are taken over, and those missing from the delivery keep
    // their value. `theme` waits until below, where an empty one is ignored.
    for (const key of Object.keys(startSettings)) {
      const value = delivery[key]?.value;
      if (value !== undefined && key !== 'theme') Object.assign(settings, { [key]: value });
    }
    const customTheme = delivery.vorlaneCustomTheme?.value;
    if (customTheme) {
      terrainThemes[CUSTOM_THEME] = buildCustomTheme(customTheme);
      settings.theme = CUSTOM_THEME;
    }
    // Comes after the custom theme, so a theme named in the same delivery wins over it.
    if (delivery.theme?.value) settings.theme = String(delivery.theme.value);

    const { pulseTrigger, meteorTrigger } = audioAnalyzer;
    pulseTrigger.enabled = settings.pulseEnabled;
    pulseTrigger.sensitivity = settings.pulseSensitivity;
    pulseTrigger.cooldown = settings.pulseCooldown;
    meteorTrigger.enabled = settings.meteorEnabled;
    meteorTrigger.sensitivity = settings.meteorSensitivity;
    meteorTrigger.cooldown = settings.meteorCooldown;
    audioAnalyzer.setIdleWaveDebounce(settings.idleWaveDebounce);
    audioAnalyzer.setIdleFadeOutDuration(settings.idleWaveFadeDuration);

    // Compared with the values from before the delivery, so one that changes only other settings,
    // or only the colors of a custom theme already showing, leaves the cycle running.
    if (settings.theme !== theme || settings.themeCycleInterval !== themeCycleInterval) {
      this.cycle.restart(performance.now());
    }
    this.showTheme();
    this.showCard();
  }

  /** Frames a second at most; 0 for no limit. */
  set fpsLimit(fps: number) {
    this.clock.limit = fps;
    this.cycle.restart(performance.now());
  }

  private showTheme() {
    const { theme: id, themeCycleInterval } = this.settings;
    const theme =
      id === 'cycle'
        ? this.cycle.at(performance.now(), themeCycleInterval)
        : (terrainThemes[id] ?? terrainThemes.nocturnal);
    // Compared by identity, which keeps the call on every frame of a cycle cheap. A changed theme
    // has to be another object to be noticed.
    if (theme === this.theme) return;
    this.theme = theme;
    this.terrain?.setTheme(theme);
    this.setStyle('--ground', hexColor(theme.uBaseColor1));
    this.setStyle('--accent', hexColor(theme.uRippleColor));
  }

  private setStyle(name: string, value: string) {
    const { style } = this.page;
    if (style.getPropertyValue(name) !== value) style.setProperty(name, value);
  }

  // ---- The player card ----

  private get hasMedia(): boolean {
    return !!(this.media.title || this.media.artist || this.media.thumbnail);
  }

  setMedia(reported: WorkshopMediaState) {
    const { title, artist, thumbnail, primaryColor, textColor, isPlaying, position, duration } = reported;
    const before = this.media;
    // Has to be worked out before `this.media` is replaced, because `hasMedia` reads that field.
    const playedSong = before.isPlaying && this.hasMedia;
    // The fields are copied because the page changes one and the same object and reports it again.
    // With a mere reference, `before` would already hold the new values and no change would be
    // seen.
    this.media = { title, artist, thumbnail, primaryColor, textColor, isPlaying, position, duration };
    const playsSong = isPlaying && this.hasMedia;
    // Going from one playing song straight to the next is no change here, so the card stays held.
    // Stopping within the first second cancels the timer, and the hold never begins.
    if (playsSong !== playedSong) {
      clearTimeout(this.holdTimer);
      this.playHold = false;
      if (playsSong) this.holdTimer = setTimeout(() => this.hold(), 1000);
    }

    const moved = position !== before.position || duration !== before.duration;
    // Playing on counts from now even if the position is the same. Otherwise a song paused at 30 s
    // for a minute would jump to 90 s.
    if (moved || (isPlaying && !before.isPlaying)) this.positionAt = performance.now();
    if (moved) this.card?.showProgress(position, duration);
    this.showCard();
  }

  private hold() {
    this.playHold = true;
    this.showCard();
  }

  private moveProgress() {
    const { isPlaying, position, duration } = this.media;
    if (!isPlaying || !this.card) return;
    // Reckoned from the last report, not added up tick by tick, so late timers cause no drift. A
    // position of 200 reported 5 s ago in a song of 203 s shows 203.
    this.card.showProgress(Math.min(position + (performance.now() - this.positionAt) / 1000, duration), duration);
  }

  private listenForQuiet() {
    const now = performance.now();
    if (audioAnalyzer.getAudioData().energy > QUIET_ENERGY) {
      this.quietFrom = 0;
      this.audioQuiet = false;
    } else {
      // Set once per quiet spell: quiet first heard at 10,000 ms counts from 13,000 ms on. A
      // single loud check in between sets it back to 0, and the wait starts over.
      this.quietFrom ||= now + 3000;
      if (now >= this.quietFrom) this.audioQuiet = true;
    }
    this.showCard();
  }

  private showCard() {
    const { settings, media } = this;
    if (!settings.showPlayerController) {
      this.card?.element.remove();
      this.card = null;
      return;
    }
    if (!this.card) {
      this.card = new PlayerCard();
      // A new card starts empty, and `moveProgress` skips paused songs, so without this a paused
      // song would show no progress.
      this.card.showProgress(media.position, media.duration);
      this.page.append(this.card.element);
    }
    this.card.layOut(settings);
    this.card.showSong(media, settings.showAlbumCover);
    // The hold carries the card through silent passages of a playing song. Once it ends, the card
    // stays until the sound has been quiet for three seconds. Sound without any song details never
    // shows it.
    this.card.visible = this.playHold || (!this.audioQuiet && this.hasMedia);
  }
}
