// The player card: cover, title, artist and progress of the song that plays, floating over the terrain.
import type { Settings } from './settings';

/** Pixels. */
const controllerSizePresets = {
  small: { width: 300, cover: 76, padding: 14, gap: 12, title: 14, artist: 11, progressHeight: 4, timeText: 9.5 },
  medium: { width: 360, cover: 92, padding: 16, gap: 14, title: 15.5, artist: 12, progressHeight: 4.5, timeText: 10 },
  large: { width: 420, cover: 110, padding: 20, gap: 18, title: 18, artist: 13.5, progressHeight: 5, timeText: 11 },
};

/**
 * The constructor looks these class names up without checking for a miss, so they have to match.
 * Nothing of the song goes in here: titles are set as text, so a `<` in one shows as it is.
 */
const TEMPLATE = `
  <div class="cover"></div>
  <div class="song">
    <div class="title"></div>
    <div class="artist"></div>
    <div class="progress" hidden>
      <div class="track"><div class="fill"></div></div>
      <span class="time"></span>
    </div>
  </div>`;

/**
 * 185.7 gives 3:05. Hours aren't split off, so 3725 gives 62:05, and NaN counts as 0.
 */
export function formatTime(seconds: number): string {
  const whole = Math.floor(seconds) || 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** Lets what an element shows go, and shows `next` instead: the style sheet moves both. */
function replaceContent(place: Element, next: HTMLElement | null) {
  // Content already on its way out is passed over, so it isn't given a second listener. Quick
  // changes can leave several old elements fading at once.
  for (const old of place.querySelectorAll<HTMLElement>(':scope > :not(.leaving)')) {
    old.classList.add('leaving');
    // Removal waits for the end of an animation, so the style sheet has to run one on `leaving`,
    // or old content would pile up.
    old.addEventListener('animationend', () => old.remove());
  }
  if (next) place.append(next);
}

function showText(line: Element, text: string) {
  // The `title` attribute is both the tooltip and the memory of the last text. It is null at
  // first, so even an empty text gets through once and puts up the dashes.
  if (line.getAttribute('title') === text) return;
  line.setAttribute('title', text);
  const next = document.createElement('span');
  next.textContent = text || '--';
  replaceContent(line, next);
}

/**
 * The app calls these methods several times a second, mostly with nothing new. Text, cover and
 * layout are compared with the last ones first, so that no animation or image load starts again.
 */
export class PlayerCard {
  readonly element = document.createElement('div');
  private cover: Element;
  private title: Element;
  private artist: Element;
  private progress: HTMLElement;
  private fill: HTMLElement;
  private time: Element;
  private thumbnail = '';
  private layout = '';

  constructor() {
    this.element.className = 'card';
    this.element.innerHTML = TEMPLATE;
    const find = (name: string) => this.element.querySelector<HTMLElement>(`.${name}`)!;
    this.cover = find('cover');
    this.title = find('title');
    this.artist = find('artist');
    this.progress = find('progress');
    this.fill = find('fill');
    this.time = find('time');
  }

  layOut(settings: Settings) {
    const sizes: Record<string, Record<string, number>> = controllerSizePresets;
    // An unknown size falls back to large. The preset's keys become CSS variables, as in `--cover:
    // 92px` for medium, so renaming one means changing the style sheet too.
    const measures = Object.entries(sizes[settings.controllerSize] ?? controllerSizePresets.large);
    const layout = [
      ...measures.map(([name, pixels]) => `--${name}: ${pixels}px`),
      `right: ${settings.controllerX}%`,
      `top: ${settings.controllerY}%`,
    ].join('; ');
    // Compared with the string kept here, since the browser may write `cssText` back differently.
    // It replaces all inline styles of the element, so none may be set on it elsewhere.
    if (layout !== this.layout) this.element.style.cssText = this.layout = layout;
  }

  showSong(media: WorkshopMediaState, withCover: boolean) {
    showText(this.title, media.title);
    showText(this.artist, media.artist);
    this.progress.hidden = !(media.duration > 0);
    // Switching covers off counts as a change to no thumbnail, so the old image leaves like any
    // other.
    const thumbnail = withCover ? media.thumbnail : '';
    if (thumbnail === this.thumbnail) return;
    this.thumbnail = thumbnail;
    const image = thumbnail ? new Image() : null;
    if (image) image.src = thumbnail;
    replaceContent(this.cover, image);
  }

  showProgress(seconds: number, duration: number) {
    // Keeps a zero or NaN duration out of the division. `showSong` hides the bar in that case.
    // Otherwise 61 of 244 seconds gives 25.00%.
    if (!(duration > 0)) return;
    const width = `${Math.min((seconds / duration) * 100, 100).toFixed(2)}%`;
    if (this.fill.style.width !== width) this.fill.style.width = width;
    const text = `${formatTime(seconds)}/${formatTime(duration)}`;
    if (this.time.textContent !== text) this.time.textContent = text;
  }

  set visible(visible: boolean) {
    this.element.classList.toggle('shown', visible);
  }
}
