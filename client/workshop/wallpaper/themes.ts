// The wallpaper's colours: ten themes, a cycle through them, and one theme that the player makes from the song's cover.

/** Red, green and blue, 0..1, as the shaders use them. */
export type Rgb = [number, number, number];

export interface TerrainTheme {
  name: string;
  id: string;
  /** The pillars' bodies: the darkest colour, also the page's background, and the one above it. */
  uBaseColor1: Rgb;
  uBaseColor2: Rgb;
  /** What lifted pillars shine in: the music's warmth chooses between cool and warm, each pillar between core and edge. */
  uCoolCore: Rgb;
  uCoolEdge: Rgb;
  uWarmCore: Rgb;
  uWarmEdge: Rgb;
  /** Also the player card's accent. */
  uRippleColor: Rgb;
  /** Where the lowest notes lift the middle. */
  uPeakColor: Rgb;
  uGlowIntensity: number;
}

export const CUSTOM_THEME = 'vorlane-custom';

/** The fixed themes, and under `CUSTOM_THEME` the player's latest. */
export const terrainThemes: Record<string, TerrainTheme> = {};

/** The fixed themes' ids, in the order in which "cycle" goes through them. */
export const themeCycleOrder: string[] = [];

function addTheme(
  id: string,
  name: string,
  uGlowIntensity: number,
  colors: Record<(typeof WORKSHOP_THEME_COLOR_KEYS)[number], Rgb>,
) {
  terrainThemes[id] = { name, id, ...colors, uGlowIntensity };
  themeCycleOrder.push(id);
}

addTheme('nocturnal', 'Nocturnal', 1, {
  uBaseColor1: [0.005, 0.008, 0.025],
  uBaseColor2: [0.015, 0.025, 0.07],
  uCoolCore: [0.35, 0.1, 0.9],
  uCoolEdge: [0.15, 0, 0.45],
  uWarmCore: [0.65, 0.25, 1],
  uWarmEdge: [0.5, 0.1, 0.8],
  uRippleColor: [0.5, 0.2, 1],
  uPeakColor: [1, 0.55, 0.05],
});
addTheme('ocean-deep', 'Ocean Deep', 1.1, {
  uBaseColor1: [0.002, 0.008, 0.028],
  uBaseColor2: [0.005, 0.018, 0.06],
  uCoolCore: [0, 0.25, 1],
  uCoolEdge: [0, 0.08, 0.35],
  uWarmCore: [0.15, 0.55, 1],
  uWarmEdge: [0.05, 0.35, 0.85],
  uRippleColor: [0.1, 0.5, 1],
  uPeakColor: [1, 0.75, 0.1],
});
addTheme('arctic-aurora', 'Arctic Aurora', 1.25, {
  uBaseColor1: [0.003, 0.015, 0.022],
  uBaseColor2: [0.01, 0.03, 0.055],
  uCoolCore: [0, 0.75, 0.85],
  uCoolEdge: [0, 0.3, 0.5],
  uWarmCore: [0.2, 1, 0.85],
  uWarmEdge: [0.05, 0.6, 0.6],
  uRippleColor: [0.1, 0.9, 0.9],
  uPeakColor: [1, 0.25, 0.35],
});
addTheme('cyber-forest', 'Cyber Forest', 1.3, {
  uBaseColor1: [0.003, 0.018, 0.005],
  uBaseColor2: [0.01, 0.045, 0.018],
  uCoolCore: [0, 0.85, 0.35],
  uCoolEdge: [0, 0.35, 0.15],
  uWarmCore: [0.4, 1, 0.3],
  uWarmEdge: [0.15, 0.65, 0.2],
  uRippleColor: [0.3, 1, 0.4],
  uPeakColor: [1, 0.2, 0.5],
});
addTheme('golden-hour', 'Golden Hour', 1.2, {
  uBaseColor1: [0.018, 0.015, 0.005],
  uBaseColor2: [0.045, 0.035, 0.012],
  uCoolCore: [0.85, 0.6, 0.05],
  uCoolEdge: [0.5, 0.3, 0.02],
  uWarmCore: [1, 0.92, 0.35],
  uWarmEdge: [0.85, 0.7, 0.15],
  uRippleColor: [1, 0.85, 0.25],
  uPeakColor: [0.2, 0.5, 1],
});
addTheme('ember-fire', 'Ember Fire', 1.5, {
  uBaseColor1: [0.022, 0.008, 0.002],
  uBaseColor2: [0.05, 0.018, 0.005],
  uCoolCore: [1, 0.45, 0],
  uCoolEdge: [0.6, 0.15, 0],
  uWarmCore: [1, 0.78, 0.15],
  uWarmEdge: [0.9, 0.55, 0.05],
  uRippleColor: [1, 0.65, 0.1],
  uPeakColor: [0.1, 0.4, 1],
});
addTheme('crimson-sunset', 'Crimson Sunset', 1.4, {
  uBaseColor1: [0.025, 0.003, 0.005],
  uBaseColor2: [0.055, 0.01, 0.015],
  uCoolCore: [1, 0.05, 0.08],
  uCoolEdge: [0.65, 0, 0.06],
  uWarmCore: [1, 0.35, 0.2],
  uWarmEdge: [0.85, 0.12, 0.1],
  uRippleColor: [1, 0.15, 0.1],
  uPeakColor: [0.1, 0.9, 0.7],
});
addTheme('coral-mirage', 'Coral Mirage', 1.3, {
  uBaseColor1: [0.02, 0.006, 0.01],
  uBaseColor2: [0.045, 0.015, 0.022],
  uCoolCore: [1, 0.25, 0.3],
  uCoolEdge: [0.7, 0.08, 0.18],
  uWarmCore: [1, 0.55, 0.55],
  uWarmEdge: [0.9, 0.3, 0.35],
  uRippleColor: [1, 0.4, 0.4],
  uPeakColor: [0.1, 0.7, 1],
});
addTheme('neon-tokyo', 'Neon Tokyo', 1.6, {
  uBaseColor1: [0.01, 0.002, 0.025],
  uBaseColor2: [0.03, 0.008, 0.065],
  uCoolCore: [1, 0.05, 0.6],
  uCoolEdge: [0.55, 0.02, 0.85],
  uWarmCore: [1, 0.25, 0.85],
  uWarmEdge: [0.8, 0.1, 0.7],
  uRippleColor: [1, 0.2, 0.75],
  uPeakColor: [0.95, 1, 0.15],
});
addTheme('minimal-monochrome', 'Minimal Monochrome', 0.7, {
  uBaseColor1: [0.012, 0.012, 0.012],
  uBaseColor2: [0.045, 0.045, 0.045],
  uCoolCore: [0.8, 0.8, 0.8],
  uCoolEdge: [0.3, 0.3, 0.3],
  uWarmCore: [1, 1, 1],
  uWarmEdge: [0.6, 0.6, 0.6],
  uRippleColor: [1, 1, 1],
  uPeakColor: [1, 1, 1],
});

/** A new theme between two: `a` at 0, `b` at 1. */
export function blendThemes(a: TerrainTheme, b: TerrainTheme, t: number): TerrainTheme {
  const amount = Math.min(1, Math.max(0, t));
  const between = (from: number, to: number) => from + (to - from) * amount;
  const blend = { ...(amount < 0.5 ? a : b), uGlowIntensity: between(a.uGlowIntensity, b.uGlowIntensity) };
  for (const key of WORKSHOP_THEME_COLOR_KEYS) {
    blend[key] = [between(a[key][0], b[key][0]), between(a[key][1], b[key][1]), between(a[key][2], b[key][2])];
  }
  return blend;
}

/** Reads "#rgb" or "#rrggbb"; whatever else comes gives the fallback. */
export function parseCustomThemeColor(value: unknown, fallback = '#ffffff'): Rgb {
  const { r, g, b } = hexToRgb(normalizeHexColor(value, fallback));
  return [r / 255, g / 255, b / 255];
}

/** The player's theme, whose colours come as text. */
export function buildCustomTheme(payload?: object | null): TerrainTheme {
  const given: Record<string, unknown> = { ...payload };
  return {
    name: String(given.name || 'Vorlane Custom'),
    id: String(given.id || CUSTOM_THEME),
    uBaseColor1: parseCustomThemeColor(given.uBaseColor1, '#05010a'),
    uBaseColor2: parseCustomThemeColor(given.uBaseColor2, '#130610'),
    uCoolCore: parseCustomThemeColor(given.uCoolCore, '#cb6c89'),
    uCoolEdge: parseCustomThemeColor(given.uCoolEdge, '#653247'),
    uWarmCore: parseCustomThemeColor(given.uWarmCore, '#f2a5b9'),
    uWarmEdge: parseCustomThemeColor(given.uWarmEdge, '#9a4a62'),
    uRippleColor: parseCustomThemeColor(given.uRippleColor, '#ef8aa4'),
    uPeakColor: parseCustomThemeColor(given.uPeakColor, '#86d8ff'),
    uGlowIntensity: Number(given.uGlowIntensity) || 1,
  };
}

/** For style sheets. */
export function hexColor([r, g, b]: Rgb): string {
  return rgbToHexColor(255 * r, 255 * g, 255 * b);
}

/** Goes from theme to theme without a pause; where it's left, it goes on later. */
export class ThemeCycle {
  private index = 0;
  private start = 0;

  restart(now: number) {
    this.start = now;
  }

  /** The blend to show, `seconds` being the length of each. */
  at(now: number, seconds: number): TerrainTheme {
    let progress = (now - this.start) / 1000 / seconds;
    if (progress >= 1) {
      this.index = (this.index + 1) % themeCycleOrder.length;
      this.start = now;
      progress = 0;
    }
    const next = themeCycleOrder[(this.index + 1) % themeCycleOrder.length];
    return blendThemes(terrainThemes[themeCycleOrder[this.index]], terrainThemes[next], progress);
  }
}
