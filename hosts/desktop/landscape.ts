// Draws a landscape for each number, as an SVG that is sharp at any size: mountains or the sea, by day and by night.

interface Light {
  /**
   * Gradient stops from the top down, at 0, 38 and 68 percent of the picture. The low colour also
   * tints the mist and the water at the horizon.
   */
  sky: [high: string, middle: string, low: string];
  sun: string;
  /**
   * Fills the ridges and the deep end of the sea.
   */
  ground: string;
  stars?: boolean;
}
const lights: Light[] = [
  { sky: ['#0b1030', '#3a2f66', '#e08a7c'], sun: '#ffe3c2', ground: '#140f2b', stars: true },
  { sky: ['#12324a', '#3f7f8c', '#f0d9a8'], sun: '#fff6dc', ground: '#0a2430' },
  { sky: ['#040918', '#0d2346', '#3c6a94'], sun: '#eaf3ff', ground: '#030a18', stars: true },
  { sky: ['#3b2047', '#a4506a', '#ffb27a'], sun: '#ffe6b8', ground: '#24102c' },
  { sky: ['#031316', '#0c4048', '#63b39a'], sun: '#e6fff2', ground: '#02100f', stars: true },
  { sky: ['#28406b', '#8d9cc4', '#f6cfd0'], sun: '#fff4ee', ground: '#1b2747' },
  { sky: ['#120b26', '#4b2a7a', '#c86fb0'], sun: '#ffe0f4', ground: '#0d0720', stars: true },
  { sky: ['#1d2a26', '#5d7a5c', '#e9d9a0'], sun: '#fffbe0', ground: '#101c17' },
];
/**
 * Drawing units, not pixels: the SVG shows 640 × 360 at 1920 × 1080, three pixels to a unit. A
 * ridge gets a point every 5 units, 129 in all.
 */
const [width, height, step] = [640, 360, 5];

// Always the same numbers for the same landscape, 0 to 1.
function chance(seed: number) {
  let state = seed * 2654435761 + 40503;
  return () => {
    // Math.imul multiplies in 32 bits; an ordinary product could pass 2^53 and lose its low bits.
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 374761393) | 0;
    // The unsigned shift removes the sign before the division, so results start at 0 and stay
    // below 1.
    return ((state ^ (state >>> 13)) >>> 0) / 2 ** 32;
  };
}

// A ridge's line: slopes of several lengths on top of each other.
function ridge(next: () => number, top: number, rise: number, rough: number) {
  // Each wave is shorter and weaker than the last. With rough at 0.46 the shares are 0.55, 0.253,
  // 0.116 and so on, about 0.998 together, so the summed slope stays within -1 and 1.
  const waves = [1.1, 2.7, 6.1, 13, 29].map((pace, index) => ({
    pace: pace * (0.8 + next() * 0.4),
    start: next() * 7,
    share: 0.55 * rough ** index,
  }));
  let line = `M0 ${height}`;
  for (let x = 0; x <= width; x += step) {
    const slope = waves.reduce((sum, { pace, start, share }) => {
      const turn = (x / width) * pace + start;
      // A triangle wave with sharp peaks: a turn of 0 gives 1, 0.25 gives 0 and 0.5 gives -1.
      return sum + share * (1 - 2 * Math.abs(2 * (turn - Math.floor(turn + 0.5))));
    }, 0);
    // In SVG y grows downwards, so a peak is subtracted: top 226 and rise 26 put it near 200.
    line += `L${x} ${(top - slope * rise).toFixed(1)}`;
  }
  return `${line}L${width} ${height}Z`;
}

export function landscape(index: number, moving: boolean) {
  // All random values come from this one sequence, so the order of the draws is part of the
  // picture: an extra call changes everything drawn after it.
  const next = chance(index + 1);
  const { sky, sun, ground, stars } = lights[index % lights.length];
  // Lights repeat after 8 and seas after 3, so a pairing returns after 24: index 0 is a sea and
  // index 8 has the same light over mountains.
  const isSea = index % 3 === 0;
  const shore = isSea ? 226 : 205 + next() * 30;
  const [x, y, radius] = [110 + next() * 420, 78 + next() * 70, 15 + next() * 15];
  const drift = moving
    ? `<animateTransform attributeName="transform" type="translate" values="0 0;0 26;0 0" dur="9s" repeatCount="indefinite"/>`
    : '';

  const starlight = Array.from({ length: stars ? 90 : 0 }, () => {
    // The powers push stars upwards and make bright ones rare. With the shore at 226, a draw of
    // 0.25 gives 0.125 × 226, about 28, where an even spread would give 56.5.
    const [left, top, bright] = [next() * width, next() ** 1.5 * shore, next() ** 2];
    return `<circle cx="${left.toFixed(1)}" cy="${top.toFixed(1)}" r="${(0.35 + bright * 0.7).toFixed(2)}" opacity="${(0.3 + bright * 0.7).toFixed(2)}"/>`;
  });
  // The nearer, the darker; between two ridges lies mist.
  const layers = isSea ? 2 : 5;
  const ridges = Array.from({ length: layers }, (_, layer) => {
    // Runs up to 1 for the nearest ridge. With five layers the first has 0.2, which gives a shade
    // of 0.37 and mist at 0.40; the last has 0.96 and no mist.
    const near = (layer + 1) / layers;
    // Mountain ridges step down 30 units each, so the farther ones show above the nearer. At sea
    // both start just above the shore and differ in rise, 26 and 14.
    const top = isSea ? shore - 2 : shore + layer * 30;
    const line = ridge(next, top, isSea ? 26 - layer * 12 : 44 - layer * 4, 0.46);
    const shade = isSea ? 0.35 + near * 0.3 : 0.22 + near * 0.74;
    return `<path d="${line}" fill="${ground}" fill-opacity="${shade.toFixed(2)}"/>
      <rect y="${top - 20}" width="${width}" height="${height}" fill="url(#mist)" opacity="${(0.5 * (1 - near)).toFixed(2)}"/>`;
  });
  const ripples = Array.from({ length: isSea ? 64 : 0 }, (_, row) => {
    const deep = row / 64;
    // Ripples get longer and stray further from the sun's x towards the viewer, which spreads its
    // reflection.
    const [long, shift] = [(10 + deep * 90) * (0.4 + next()), (next() - 0.5) * (16 + deep * 70)];
    // The power crowds the rows near the horizon: with the shore at 226, row 32 of 64 lies at 228
    // + 0.354 × 134, about 275, and not at 295.
    const top = shore + 2 + deep ** 1.5 * (height - shore);
    return `<rect x="${(x + shift - long / 2).toFixed(1)}" y="${top.toFixed(1)}" width="${long.toFixed(1)}" height="${(0.6 + deep * 1.6).toFixed(1)}" rx="1" opacity="${(0.62 * (1 - deep) + 0.08).toFixed(2)}"/>`;
  });
  const sea = `<rect y="${shore}" width="${width}" height="${height}" fill="url(#sea)"/><g fill="${sun}">${ripples.join('')}</g>`;

  // Later shapes cover earlier ones: the sun must come before the ridges to set behind them, and
  // the sea after them to hide their feet.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1920" height="1080" viewBox="0 0 ${width} ${height}">
    <defs>
      <linearGradient id="sky" x2="0" y2="1">
        <stop stop-color="${sky[0]}"/><stop offset=".38" stop-color="${sky[1]}"/><stop offset=".68" stop-color="${sky[2]}"/>
      </linearGradient>
      <linearGradient id="sea" x2="0" y2="1">
        <stop stop-color="${sky[2]}"/><stop offset=".12" stop-color="${sky[1]}"/><stop offset=".62" stop-color="${ground}"/>
      </linearGradient>
      <linearGradient id="mist" x2="0" y2="1">
        <stop stop-color="${sky[2]}" stop-opacity="0"/><stop offset=".35" stop-color="${sky[2]}" stop-opacity=".7"/>
        <stop offset="1" stop-color="${sky[2]}" stop-opacity="0"/>
      </linearGradient>
      <radialGradient id="glow">
        <stop stop-color="${sun}" stop-opacity=".75"/><stop offset=".22" stop-color="${sun}" stop-opacity=".28"/>
        <stop offset=".5" stop-color="${sun}" stop-opacity=".08"/>
        <stop offset="1" stop-color="${sun}" stop-opacity="0"/>
      </radialGradient>
    </defs>
    <rect width="${width}" height="${height}" fill="url(#sky)"/>
    <g fill="#fff">${starlight.join('')}</g>
    <g>${drift}<circle cx="${x}" cy="${y}" r="${radius * 7}" fill="url(#glow)"/><circle cx="${x}" cy="${y}" r="${radius}" fill="${sun}"/></g>
    ${ridges.join('')}
    ${isSea ? sea : ''}</svg>`;
}
