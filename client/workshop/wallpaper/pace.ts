// How finely the wallpaper is drawn: as finely as the machine manages beside the player.
import { QUICK_MS } from './pictures';

/** Samples for smooth edges, and how much of the full number of pixels and of pillars there is along each side. */
interface Fineness {
  samples: number;
  pixels: number;
  pillars: number;
}

/** From the finest on; each takes about half the time of the one before. It's the pillars that take it. */
const LEVELS: Fineness[] = [
  { samples: 4, pixels: 1, pillars: 1 },
  { samples: 0, pixels: 1, pillars: 1 },
  { samples: 0, pixels: 1, pillars: 0.7 },
  { samples: 0, pixels: 0.7, pillars: 0.5 },
];

/** A picture that takes longer is too fine, when it isn't the only one. */
const SLOW_MS = 50;
const SLOW_PICTURES = 3;
// So many quick ones make the next finer: more each time that it was too much, or the picture would waver.
const FIRST_PATIENCE = 120;
const LAST_PATIENCE = 1920;

export class Pace {
  // What is still coming up may be coarse.
  private level = LEVELS.length - 1;
  private patience = 2;
  private quick = 0;
  private slow = 0;

  /** For the next picture, after one that took so many milliseconds. */
  after(ms: number): Fineness {
    this.slow = ms > SLOW_MS ? this.slow + 1 : 0;
    this.quick = ms < QUICK_MS ? this.quick + 1 : 0;
    if (this.slow === SLOW_PICTURES && this.level < LEVELS.length - 1) {
      this.level++;
      this.slow = 0;
      this.patience = Math.min(Math.max(FIRST_PATIENCE, 2 * this.patience), LAST_PATIENCE);
    } else if (this.quick >= this.patience && this.level > 0) {
      this.level--;
      this.quick = 0;
    }
    return LEVELS[this.level];
  }
}
