// Chance that repeats: the same seed gives the same song, the same picture and the same ids at every start.

export function hashOf(text: string): number {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  return hash >>> 0;
}

export class Chance {
  private state: number;

  constructor(seed: number | string) {
    this.state = typeof seed === 'string' ? hashOf(seed) : seed >>> 0;
    this.next();
  }

  next = () => {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };

  between = (low: number, high: number) => low + (high - low) * this.next();
  whole = (low: number, high: number) => Math.floor(this.between(low, high + 1));
  pick = <Item>(items: readonly Item[]) => items[Math.floor(this.next() * items.length)];
}
