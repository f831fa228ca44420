// Draws the demo's covers: each scene is a picture of its own for every seed. Runs in the studio's threads.
import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas';
import { Chance } from './seeded';

/**
 * The canvas is a square of 720 by 720 pixels. Many scenes also use plain pixel numbers that
 * assume it, such as 360 for the middle in the portrait, so this value can't change alone.
 */
const size = 720;

type Gradient = ReturnType<SKRSContext2D['createLinearGradient']>;

/**
 * What a scene gets to work with. All draws come from one sequence in `chance`, so adding,
 * dropping or reordering a draw changes whatever is drawn after it for the same seed.
 */
interface Board {
  pen: SKRSContext2D;
  chance: Chance;
  look: <Look>(looks: Look[]) => Look; // neighbouring seeds get different colours
}

// ---- Strokes that several scenes share ----

function wash(pen: SKRSContext2D, colors: string[], top = 0, bottom = size) {
  const gradient = pen.createLinearGradient(0, top, 0, bottom);
  // Spaces the colours evenly from top to bottom: four of them land at 0, 1/3, 2/3 and 1. At least
  // two are needed, as a single one would give 0 / 0, which is no valid stop.
  colors.forEach((color, index) => gradient.addColorStop(index / (colors.length - 1), color));
  pen.fillStyle = gradient;
  pen.fillRect(0, top, size, bottom - top);
}

/**
 * Adds a soft round light. `color` is a bare 'r,g,b' list, since it is put inside rgba() here, and
 * `alpha` scales the whole falloff: at 0.5 the stops become 0.5, 0.275, 0.08 and 0.
 */
function glow(pen: SKRSContext2D, x: number, y: number, radius: number, color: string, alpha = 1) {
  const gradient = pen.createRadialGradient(x, y, 0, x, y, radius);
  for (const [stop, share] of [
    [0, 1],
    [0.25, 0.55],
    [0.55, 0.16],
    [1, 0],
  ]) {
    gradient.addColorStop(stop, `rgba(${color},${share * alpha})`);
  }
  pen.save();
  // Adds the light to what is there instead of covering it. The save and restore around it give
  // the caller back its own blend mode and fill.
  pen.globalCompositeOperation = 'lighter';
  pen.fillStyle = gradient;
  // The square just holds the circle. Its corners lie past the last stop, where the gradient is
  // fully transparent, so no edge shows.
  pen.fillRect(x - radius, y - radius, radius * 2, radius * 2);
  pen.restore();
}

/**
 * Leaves its colour behind as the pen's fill, so a caller has to set `fillStyle` again before its
 * next own shape.
 */
function disc(pen: SKRSContext2D, x: number, y: number, radius: number, color: string | Gradient) {
  pen.fillStyle = color;
  pen.beginPath();
  pen.arc(x, y, radius, 0, Math.PI * 2);
  pen.fill();
}

function stars({ pen, chance }: Board, count: number, bottom: number) {
  for (let index = 0; index < count; index++) {
    // The power draws the stars towards the top: a draw of 0.5 lands at about 0.38 of `bottom`,
    // not halfway.
    const height = chance.next() ** 1.4 * bottom;
    // The cube keeps bright stars rare. A draw of 0.5 gives 0.125, so a radius of about 0.66 and
    // an opacity of about 0.34; a draw near 1 gives a radius near 1.8.
    const bright = chance.next() ** 3;
    const color = chance.next() < 0.25 ? '255,226,196' : '214,230,255';
    disc(pen, chance.between(0, size), height, 0.5 + bright * 1.3, `rgba(${color},${0.25 + bright * 0.75})`);
  }
}

// Smooth noise, -1..1.
function noise(seed: number) {
  // The random values that the noise blends between. The length must stay a power of two, because
  // the lookup below wraps with a bit mask of length minus one.
  const lattice = new Float32Array(4096);
  const chance = new Chance(seed);
  for (let index = 0; index < lattice.length; index++) lattice[index] = chance.next() * 2 - 1;
  // The mask wraps any whole coordinates into the table, negative ones too: (-1, 0) reads entry
  // 4095. One step in y equals 57 steps in x, so the pattern comes back shifted along a row.
  const at = (x: number, y: number) => lattice[(x + y * 57) & 4095];
  const layer = (x: number, y: number) => {
    const [column, row] = [Math.floor(x), Math.floor(y)];
    // Eases the position within a cell, so 0.25 becomes about 0.16. The curve is flat at both
    // ends, which lets neighbouring cells meet without a visible crease.
    const [u, v] = [x - column, y - row].map(share => share * share * (3 - 2 * share));
    const upper = at(column, row) * (1 - u) + at(column + 1, row) * u;
    const lower = at(column, row + 1) * (1 - u) + at(column + 1, row + 1) * u;
    return upper * (1 - v) + lower * v;
  };
  // Sums several sizes of the same noise, large shapes first and fine detail last. Fewer layers
  // give smoother shapes and cost less.
  return (x: number, y: number, layers = 5) => {
    let sum = 0;
    // Each layer has about twice the detail and half the weight. Five weights add up to about
    // 1.01, which keeps the sum within about -1..1. The factor 2.03 and the offsets below keep the
    // layers from lining up on the same lattice points.
    for (let index = 0, scale = 1, share = 0.52; index < layers; index++, scale *= 2.03, share *= 0.5) {
      sum += layer(x * scale + index * 17, y * scale + index * 31) * share;
    }
    return sum;
  };
}

// Lays clouds over a part of the picture: `density` says how thick they are at a place, -1..1 and beyond.
function clouds(
  { pen, chance }: Board,
  color: number[],
  alpha: number,
  top: number,
  bottom: number,
  stretch = [3, 9],
  density = (_x: number, _y: number) => 0,
) {
  // The clouds are worked out on a coarse grid and enlarged afterwards. That takes 57,600 points
  // instead of one for each pixel of the cover, and the enlarging softens them further.
  const grid = 240;
  const canvas = createCanvas(grid, grid);
  const small = canvas.getContext('2d');
  const image = small.createImageData(grid, grid);
  const field = noise(chance.whole(1, 1e6));
  for (let y = 0; y < grid; y++) {
    for (let x = 0; x < grid; x++) {
      const [across, down] = [x / grid, y / grid];
      // A slow noise that pushes the sample point of the next line about, so the clouds curl
      // instead of following the stretched lattice.
      const warp = field(across * 2, down * 2 + 9, 3) * 0.6;
      const thick = field(across * stretch[0] + warp, down * stretch[1] + warp, 5) + density(across, down);
      // Fades the layer out over the top and bottom fifth, so that it doesn't end in a hard line:
      // a tenth of the way down it has half its strength. The sides run on to the edge of the
      // picture.
      const edge = Math.min(1, down * 5, (1 - down) * 5);
      // Turns thickness into opacity. Below about -0.15 the sky stays clear, 0 gives 0.125 and
      // about 0.44 is already solid, each then scaled by the edge fade and `alpha`.
      const share = Math.max(0, Math.min(1, thick * 1.7 + 0.25)) ** 1.5 * edge * alpha;
      image.data.set([color[0], color[1], color[2], share * 255], (y * grid + x) * 4);
    }
  }
  // putImageData replaces pixels without blending, so the clouds go onto their own small canvas
  // first. drawImage then stretches that over the given strip and blends it with the picture.
  small.putImageData(image, 0, 0);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(canvas, 0, 0, grid, grid, 0, top, size, bottom - top);
}

// Fills everything below a line that `height` gives for each x.
function ground(pen: SKRSContext2D, height: (x: number) => number, color: string | Gradient) {
  pen.fillStyle = color;
  pen.beginPath();
  pen.moveTo(0, size);
  // `height` returns a canvas y, so smaller values stand higher. The loop reaches x = 720 itself,
  // which closes the shape at the right edge.
  for (let x = 0; x <= size; x += 2) pen.lineTo(x, height(x));
  pen.lineTo(size, size);
  pen.fill();
}

/**
 * Draws a tree as a single outline whose lowest branches lie at `foot`, with its tip `height`
 * above. It takes 18 draws from `chance`, two for each of nine rows.
 */
function pine({ pen, chance }: Board, x: number, foot: number, height: number, color: string) {
  pen.fillStyle = color;
  pen.beginPath();
  pen.moveTo(x, foot - height);
  // Goes down the right side and back up the left. For that the left side counts its rows from 9
  // to 1 and swaps the two points of each row; otherwise the outline would cross itself.
  for (const side of [1, -1]) {
    const rows = 9;
    for (let step = 1; step <= rows; step++) {
      const row = side > 0 ? step : rows + 1 - step;
      const y = foot - height + (height * row) / rows;
      // The reach to one side grows evenly towards the foot: a tree 100 high spreads 20 to each
      // side in its last row, give or take 15 percent.
      const width = (height * 0.2 * row) / rows;
      const out: [number, number] = [x + side * width * chance.between(0.85, 1.15), y];
      // The notch between two branches: half as far out and slightly higher than the tip, so the
      // branches seem to hang.
      const inner: [number, number] = [x + side * width * 0.5, y - height * 0.025];
      for (const point of side > 0 ? [out, inner] : [inner, out]) pen.lineTo(...point);
    }
  }
  pen.fill();
}

/**
 * Lays a fine speckle over the finished picture. It changes the pixels in place, so it has to come
 * after the scene; anything drawn later would stay smooth.
 */
function grain(pen: SKRSContext2D, chance: Chance, strength: number) {
  const image = pen.getImageData(0, 0, size, size);
  const { data } = image;
  for (let index = 0; index < data.length; index += 4) {
    // One value for all three channels alters brightness without tinting. A strength of 9 moves a
    // pixel by at most 4.5, and the clamped pixel array stops at 0 and 255 instead of wrapping
    // round.
    const speck = (chance.next() - 0.5) * strength;
    data[index] += speck;
    data[index + 1] += speck;
    data[index + 2] += speck;
  }
  pen.putImageData(image, 0, 0);
}

// ---- Scenes ----

function sea(board: Board) {
  const { pen, chance, look } = board;
  // `light` is a bare 'r,g,b' list because it is used three ways: inside rgba() with varying
  // opacity, inside rgb(), and split into numbers for the clouds.
  const [sky, light, water] = look([
    [['#0b1238', '#33306f', '#96527f', '#f0916c', '#ffd19a'], '255,206,150', ['#b4667a', '#4a3a6e', '#0d1436']],
    [['#04172f', '#0f3d5f', '#3d8290', '#a9c9ac', '#f7e6b4'], '255,240,200', ['#6a9c9c', '#1d5068', '#04192f']],
    [['#150a2e', '#4b1f61', '#a83a74', '#f2716a', '#ffc27d'], '255,190,150', ['#a9456f', '#472058', '#120a2c']],
    [['#050b1f', '#0e2149', '#2a4b7c', '#6c8fb4', '#c7d6dd'], '220,234,255', ['#5d81a6', '#1c3a66', '#050d24']],
  ] as [string[], string, string[]][]);
  const horizon = chance.between(400, 455);
  const [moonX, moonY, radius] = [chance.between(190, 530), chance.between(150, 300), chance.between(42, 78)];
  wash(pen, sky, 0, horizon);
  stars(board, 260, horizon * 0.65);
  glow(pen, moonX, moonY, radius * 5.5, light, 0.5);
  // The bright centre sits a third of the radius up and to the left, which makes the flat disc
  // look round.
  const face = pen.createRadialGradient(moonX - radius / 3, moonY - radius / 3, radius / 8, moonX, moonY, radius);
  face.addColorStop(0, '#fffdf2');
  face.addColorStop(1, `rgb(${light})`);
  disc(pen, moonX, moonY, radius, face);
  for (let index = 0; index < 7; index++) {
    // A crater's centre lies at most 0.68 of the radius out and its own radius is at most 0.24,
    // together 0.92, so none sticks out over the moon's rim.
    const [angle, far] = [chance.between(0, 7), chance.between(0, 0.68) * radius];
    const crater = `rgba(150,120,130,${chance.between(0.05, 0.13)})`;
    disc(
      pen,
      moonX + Math.cos(angle) * far,
      moonY + Math.sin(angle) * far,
      radius * chance.between(0.08, 0.24),
      crater,
    );
  }
  clouds(board, light.split(',').map(Number), 0.5, 80, horizon, [2.2, 9]);
  clouds(board, [40, 28, 74], 0.5, 150, horizon - 8, [2, 11]);

  const ridge = noise(chance.whole(1, 1e6));
  // The land rises with the distance from the moon: the second term is -12 right below it and +8
  // at 280 pixels to the side. This tends to leave the coast low where the light meets the water.
  ground(pen, x => horizon - 8 - Math.max(0, ridge(x / 150, 1) * 60 + Math.abs(x - moonX) / 14 - 12), water[1]);
  // Has to follow the coast, since `ground` fills down to the bottom of the picture and the water
  // covers that part.
  wash(pen, water, horizon, size);
  // The moon's road: strokes of light that widen towards the viewer.
  pen.globalCompositeOperation = 'lighter';
  for (let index = 0; index < 900; index++) {
    const depth = chance.next() ** 1.25;
    const y = horizon + 2 + depth * (size - horizon);
    const reach = 16 + depth * 105;
    // Three draws added up gather around the middle, so the road is dense at its centre and frays
    // at the sides. The offset reaches 1.5 times `reach`: 24 pixels at the horizon, about 180 at
    // the bottom.
    const x = moonX + (chance.next() + chance.next() + chance.next() - 1.5) * reach;
    const width = 5 + depth * 46 * chance.next();
    pen.fillStyle = `rgba(${light},${chance.between(0.08, 0.5) * (1 - depth * 0.55)})`;
    pen.beginPath();
    pen.ellipse(x, y, width, 0.7 + depth * 2.2, 0, 0, Math.PI * 2);
    pen.fill();
  }
  // The dark ripples that follow need normal blending; in the adding mode they could only brighten
  // the water.
  pen.globalCompositeOperation = 'source-over';
  for (let index = 0; index < 420; index++) {
    const depth = chance.next() ** 1.1;
    pen.fillStyle = chance.next() < 0.6 ? `rgba(8,10,40,${0.18 * depth + 0.04})` : `rgba(${light},0.07)`;
    pen.beginPath();
    const y = horizon + depth * (size - horizon);
    pen.ellipse(chance.between(0, size), y, 14 + depth * 90, 0.8 + depth * 2.6, 0, 0, Math.PI * 2);
    pen.fill();
  }
  // Keeps the boat 70 to 150 pixels beside the moon's centre line. With the moon between 190 and
  // 530 the boat lands between 40 and 680, inside the picture.
  sailboat(pen, moonX + chance.pick([-1, 1]) * chance.between(70, 150), horizon + chance.between(34, 80), chance);
}

function sailboat(pen: SKRSContext2D, x: number, y: number, chance: Chance) {
  const height = chance.between(48, 76);
  pen.fillStyle = '#0a0b20';
  // Two sails, each given as side, reach and height in shares of the boat's height. The left one
  // is narrower and lower, and the 2 pixels on either side of `x` leave a slit between them.
  for (const [side, reach, top] of [
    [1, 0.42, 1],
    [-1, 0.3, 0.82],
  ]) {
    pen.beginPath();
    pen.moveTo(x + side * 2, y - height * top);
    pen.quadraticCurveTo(x + side * height * reach, y - height * 0.5, x + side * height * reach, y - 7);
    pen.lineTo(x + side * 2, y - 7);
    pen.fill();
  }
  pen.beginPath();
  pen.moveTo(x - height * 0.48, y - 4);
  pen.quadraticCurveTo(x, y + 15, x + height * 0.54, y - 4);
  pen.fill();
  glow(pen, x + height * 0.3, y - 8, 26, '255,190,110', 0.9);
}

/**
 * Draws two rings of petals around a point, then the seeds over their inner ends. `turn` is in
 * radians and `hue` in degrees.
 */
function flower(pen: SKRSContext2D, x: number, y: number, radius: number, hue: number, turn: number, petals: number) {
  // `ring` does double duty: it turns the second ring by half a petal, so that it fills the gaps
  // of the first, and it raises the lightness in the colours below. The smaller ring comes second
  // to lie on top.
  for (const [ring, scale] of [
    [0, 1],
    [0.5, 0.7],
  ]) {
    for (let index = 0; index < petals; index++) {
      pen.save();
      pen.translate(x, y);
      pen.rotate(turn + ((index + ring) / petals) * Math.PI * 2);
      const length = radius * scale;
      // The gradient uses the turned coordinates, in which a petal points to negative y. That way
      // its colours run from root to tip whatever the angle.
      const color = pen.createLinearGradient(0, 0, 0, -length);
      color.addColorStop(0, `hsl(${hue - 18},78%,${34 + ring * 14}%)`);
      color.addColorStop(0.55, `hsl(${hue},84%,${60 + ring * 10}%)`);
      color.addColorStop(1, `hsl(${hue + 14},92%,${80 + ring * 8}%)`);
      pen.fillStyle = color;
      // More petals make each one narrower: the curve's handles stand out 0.42 of the length with
      // 6 petals, but 0.23 with 11.
      const width = (length * 2.5) / petals;
      pen.beginPath();
      pen.moveTo(0, 0);
      pen.bezierCurveTo(-width, -length * 0.45, -width * 0.9, -length * 0.95, 0, -length);
      pen.bezierCurveTo(width * 0.9, -length * 0.95, width, -length * 0.45, 0, 0);
      pen.fill();
      pen.restore();
    }
  }
  for (let index = 0; index < 14; index++) {
    // Steps of 2.4 radians are close to the golden angle, and the square root evens out the
    // spacing, as in the head of a sunflower. The last seed lies about 0.18 of the radius from the
    // centre.
    const [angle, far] = [index * 2.4, radius * 0.05 * Math.sqrt(index)];
    disc(pen, x + Math.cos(angle) * far, y + Math.sin(angle) * far, radius * 0.035, index % 2 ? '#ffe28a' : '#f0a838');
  }
}

function garden(board: Board) {
  const { pen, chance, look } = board;
  const [sky, hues, leaf] = look([
    [['#142a4e', '#4c5b87', '#d98f8a', '#f8cf9a', '#3b5a45'], [340, 20, 48], 140],
    [['#0a2230', '#1c5560', '#6aa38a', '#e8dca0', '#234a3a'], [290, 325, 205], 160],
    [['#2a1645', '#7b3a74', '#ef8a7c', '#ffd9a0', '#4a4a3a'], [12, 38, 330], 110],
    [['#06141f', '#0f3440', '#1e5a55', '#4f8d68', '#0d2a26'], [195, 260, 320], 165],
  ] as [string[], number[], number][]);
  wash(pen, sky);
  const [sunX, sunY] = [chance.between(160, 560), chance.between(170, 290)];
  glow(pen, sunX, sunY, 330, '255,214,150', 0.75);
  disc(pen, sunX, sunY, 44, '#fff3d4');
  clouds(board, [255, 226, 200], 0.4, 20, 400, [2, 6]);
  // Four rows of flowers, from the haze at the back to the large ones in front.
  for (let row = 0; row < 4; row++) {
    const near = row / 3;
    // Each row gets a transparent canvas of its own, so that the blur further down is applied once
    // to the whole row and not to single strokes.
    const layer = createCanvas(size, size);
    // This `pen` hides the scene's own until the loop body ends. Inside the loop the cover itself
    // is reached through `board.pen`.
    const pen = layer.getContext('2d');
    const field = noise(chance.whole(1, 1e6));
    const shade = pen.createLinearGradient(0, 360 + row * 70, 0, size);
    shade.addColorStop(0, `hsla(${leaf},${30 + near * 16}%,${38 - near * 22}%,0.95)`);
    shade.addColorStop(1, `hsl(${leaf + 12},48%,${18 - near * 12}%)`);
    ground(pen, x => 385 + row * 74 + field(x / 170, row) * 34, shade);
    for (let index = 0; index < 130 - row * 12; index++) {
      const x = chance.between(-20, size + 20);
      const foot = 420 + row * 80 + chance.between(0, 60);
      const bend = chance.between(-22, 22) * (0.5 + near);
      pen.strokeStyle = `hsla(${leaf + chance.between(-20, 20)},50%,${chance.between(16, 44) - near * 10}%,0.85)`;
      pen.lineWidth = 1 + near * 2.4;
      pen.beginPath();
      pen.moveTo(x, foot + 60);
      pen.quadraticCurveTo(x, foot - 20, x + bend, foot - chance.between(30, 70) * (0.6 + near));
      pen.stroke();
    }
    const blooms = [46, 30, 18, 9][row];
    for (let index = 0; index < blooms; index++) {
      // Gives each bloom its own slot and a random place within it, so no wide gaps open up. In
      // the front row the 9 slots are about 87 pixels wide, from -30 to 750.
      const x = ((index + chance.next()) / blooms) * (size + 60) - 30;
      const y = 395 + row * 78 + chance.between(-38, 40);
      const radius = [9, 17, 31, 58][row] * chance.between(0.75, 1.25);
      pen.strokeStyle = `hsl(${leaf},45%,${26 - near * 8}%)`;
      pen.lineWidth = 1 + near * 3;
      pen.beginPath();
      pen.moveTo(x, y);
      pen.quadraticCurveTo(x + chance.between(-14, 14), y + radius * 2, x + chance.between(-10, 10), y + radius * 5);
      pen.stroke();
      // Comes after its stem to cover the upper end of it.
      flower(pen, x, y, radius, chance.pick(hues) + chance.between(-10, 10), chance.next(), chance.pick([6, 8, 11]));
    }
    // The back row is blurred by 4.8 pixels, the next two by 3.2 and 1.6, and the front row stays
    // sharp.
    board.pen.filter = row < 3 ? `blur(${(3 - row) * 1.6}px)` : 'none';
    board.pen.drawImage(layer, 0, 0);
  }
  pen.filter = 'none';
  for (let index = 0; index < 46; index++) {
    glow(pen, chance.between(0, size), chance.between(250, 690), chance.between(4, 20), '255,236,160', 0.85);
  }
}

function city(board: Board) {
  const { pen, chance, look } = board;
  const [sky, haze, neon] = look([
    [['#070a20', '#1f1b4d', '#6a2c78', '#e0567a'], '226,90,140', [320, 190, 45]],
    [['#04101c', '#0c2c46', '#1f6a7c', '#7fc0a8'], '90,190,190', [175, 30, 345]],
    [['#0c0818', '#2c1740', '#8a3350', '#f59a5a'], '250,140,90', [28, 350, 200]],
    [['#03060f', '#0b1736', '#22407e', '#6f8fd0'], '110,150,230', [215, 300, 50]],
  ] as [string[], string, number[]][]);
  const street = 540;
  wash(pen, sky, 0, street);
  stars(board, 160, 260);
  const moonX = chance.between(120, 600);
  glow(pen, moonX, 130, 210, haze, 0.7);
  disc(pen, moonX, 130, chance.between(26, 52), '#fff4e2');
  clouds(board, haze.split(',').map(Number), 0.45, 60, 420, [2.4, 8]);
  // Works from the back row to the front. The mist laid after each row also covers the rows behind
  // it, so the rearmost houses look the palest.
  for (let depth = 0; depth < 3; depth++) {
    let x = -chance.between(0, 40);
    while (x < size) {
      const width = chance.between(34, 74) * (0.7 + depth * 0.4);
      const height = (chance.between(130, 330) - depth * 34) * (chance.next() < 0.15 ? 1.3 : 1);
      tower(board, x, street - height, width, height, depth, neon);
      // In the two back rows the towers stand wall to wall; the front row leaves gaps through
      // which they can be seen.
      x += width + (depth === 2 ? chance.between(2, 34) : 0);
    }
    const mist = pen.createLinearGradient(0, 300, 0, street);
    mist.addColorStop(0, `rgba(${haze},0)`);
    mist.addColorStop(1, `rgba(${haze},${0.34 - depth * 0.12})`);
    pen.fillStyle = mist;
    pen.fillRect(0, 300, size, street - 300);
  }
  // The wet street gives it all back, broken into strips.
  const above = createCanvas(size, street);
  above.getContext('2d').drawImage(pen.canvas, 0, 0, size, street, 0, 0, size, street);
  pen.filter = 'blur(2px)';
  // The strips are 3 pixels high but 2 apart, so each overlaps the next and no gaps show between
  // them.
  for (let y = street; y < size; y += 2) {
    const depth = (y - street) / (size - street);
    // Reads upwards as the drawing goes down, 2.1 times as fast, which mirrors and squeezes the
    // view: y = 540 shows the line at 537, y = 600 the one at 411.
    const source = Math.max(0, street - (y - street) * 2.1 - 3);
    // The inner sine makes the outer one uneven, so the ripples don't repeat at a fixed distance.
    // Their swing grows from 2 pixels at the kerb to about 15 at the bottom.
    const shift = Math.sin(y * 0.5 + Math.sin(y * 0.13) * 4) * (2 + depth * 13);
    pen.drawImage(above, 0, source, size, 3, shift - 10, y, size + 20, 3);
  }
  pen.filter = 'none';
  wash(pen, ['rgba(4,5,16,0)', 'rgba(4,5,16,0.5)'], street, size);
  pen.globalCompositeOperation = 'lighter';
  for (let index = 0; index < 26; index++) {
    const x = chance.between(0, size);
    // The fade ends after 60 to 180 pixels, while the rectangle drawn is 180 high each time. Past
    // the last stop the colour adds nothing, so the streaks end at different lengths.
    const streak = pen.createLinearGradient(0, street, 0, street + chance.between(60, 180));
    streak.addColorStop(0, `hsla(${chance.pick(neon)},95%,66%,0.5)`);
    streak.addColorStop(1, 'rgba(0,0,0,0)');
    pen.fillStyle = streak;
    pen.fillRect(x, street, chance.between(2, 8), 180);
  }
  for (let index = 0; index < 130; index++) {
    const [x, y, length] = [chance.between(0, size), chance.between(0, size), chance.between(10, 34)];
    pen.strokeStyle = `rgba(200,215,255,${chance.between(0.03, 0.16)})`;
    pen.lineWidth = 1;
    pen.beginPath();
    pen.moveTo(x, y);
    pen.lineTo(x - length * 0.16, y + length);
    pen.stroke();
  }
  pen.globalCompositeOperation = 'source-over';
}

function tower(board: Board, x: number, top: number, width: number, height: number, depth: number, neon: number[]) {
  const { pen, chance } = board;
  pen.fillStyle = ['#2a2450', '#171633', '#090a1a'][depth];
  pen.fillRect(x, top, width, height);
  if (chance.next() < 0.3) pen.fillRect(x + width * 0.47, top - 28, 2, 28);
  if (chance.next() < 0.4) pen.fillRect(x + width * 0.2, top - 10, width * 0.35, 10);
  // Window spacing grows with nearness: 6, 8.5 and 11 pixels.
  const cell = 6 + depth * 2.5;
  // How much of this tower is lit. A window stays dark when its own draw exceeds this, so a value
  // of 0.2 lights about one in five.
  const lively = chance.between(0.16, 0.6);
  const tint = chance.pick(['255,214,140', '255,190,110', '190,226,255', '255,232,190']);
  for (let row = top + cell; row < top + height - cell; row += cell * 1.45) {
    for (let column = x + 4; column < x + width - cell * 0.7; column += cell) {
      if (chance.next() > lively) continue;
      pen.fillStyle = `rgba(${tint},${chance.between(0.25, 0.95) * (0.45 + depth * 0.28)})`;
      pen.fillRect(column, row, cell * 0.55, cell * 0.72);
    }
  }
  // The back row gets no sign, and of the other towers about one in three does.
  if (depth < 1 || chance.next() > 0.34) return;
  const color = `hsl(${chance.pick(neon)},96%,66%)`;
  // The shadow gives the sign its glow. Without the restore it would spread to whatever is drawn
  // next.
  pen.save();
  pen.shadowColor = color;
  pen.shadowBlur = 22;
  pen.fillStyle = color;
  const sign = x + width * chance.between(0.1, 0.7);
  for (let index = 0; index < 5; index++) pen.fillRect(sign, top + 26 + index * 17, 9, 12);
  pen.restore();
}

function ribbons({ pen, chance, look }: Board) {
  const [base, spread, light] = look([
    [205, 130, '60,70,200'],
    [320, 75, '190,50,120'],
    [170, 90, '30,130,150'],
    [250, 150, '110,60,200'],
    [8, 50, '210,80,50'],
  ] as [number, number, string][]);
  wash(pen, [`hsl(${base},60%,7%)`, `hsl(${base + spread / 2},62%,17%)`, `hsl(${base + spread},60%,6%)`]);
  glow(pen, chance.between(150, 570), chance.between(150, 570), 520, light, 0.75);
  pen.globalCompositeOperation = 'lighter';
  const count = chance.whole(4, 6);
  const tilt = chance.between(-0.9, 0.9);
  for (let ribbon = 0; ribbon < count; ribbon++) {
    const hue = base + (ribbon / count) * spread;
    const [low, high] = [chance.between(1.1, 2.3), chance.between(2.6, 4.4)];
    const [shift, turn, wide] = [chance.between(0, 7), chance.between(0, 7), chance.between(70, 190)];
    // Spreads the ribbons evenly from 120 to 600: four of them lie at 120, 280, 440 and 600. It
    // needs at least two ribbons, or it would divide by zero.
    const middle = 120 + (ribbon / (count - 1)) * 480;
    const threads = 120;
    for (let thread = 0; thread < threads; thread++) {
      const share = thread / threads;
      const bright = 42 + 40 * Math.sin(share * Math.PI) ** 3;
      // Threads at the edges are more opaque than those in the middle, 0.22 against 0.1, while
      // `bright` peaks in the middle. Since the threads add up, the ribbon looks like thin cloth
      // with firm borders.
      pen.strokeStyle = `hsla(${hue + share * 46},88%,${bright}%,${0.1 + 0.24 * Math.abs(share - 0.5)})`;
      pen.lineWidth = 1.5;
      pen.beginPath();
      for (let x = -20; x <= size + 20; x += 12) {
        const along = (x / size) * Math.PI;
        // Moves each thread away from the middle line by its place in the ribbon. Where the cosine
        // passes zero the threads draw together and then swap sides, which looks like the ribbon
        // turning over.
        const twist = Math.cos(along * low + turn) * (share - 0.5) * wide * 1.5;
        const y = middle + (x - size / 2) * tilt * 0.5 + Math.sin(along * low + shift) * 92 + twist;
        const fold = Math.sin(along * high + shift + share * 2.2) * 26;
        // The first two points, at -20 and -8, both only move the pen. The line therefore begins
        // at -8, still outside the picture.
        if (x < 0) pen.moveTo(x, y + fold);
        else pen.lineTo(x, y + fold);
      }
      pen.stroke();
    }
  }
  for (let index = 0; index < 90; index++) {
    disc(pen, chance.between(0, size), chance.between(0, size), chance.between(0.6, 2.4), 'rgba(255,255,255,0.55)');
  }
  pen.globalCompositeOperation = 'source-over';
}

function ridges(board: Board) {
  const { pen, chance, look } = board;
  const [sky, far, near, sun] = look([
    [['#274b78', '#7fa2b8', '#f3cfa4', '#fbe7c6'], [206, 160, 168], [16, 34, 56], '255,232,190'],
    [['#3a1f52', '#a04d78', '#f49a78', '#ffdca6'], [224, 130, 130], [38, 16, 48], '255,214,160'],
    [['#0d2b38', '#2f6b70', '#a5c7a0', '#f2eec0'], [140, 184, 160], [8, 30, 34], '250,246,200'],
    [['#101c3c', '#3c4f86', '#a58fb8', '#f4c6c0'], [150, 136, 186], [14, 18, 44], '255,220,214'],
  ] as [string[], number[], number[], string][]);
  wash(pen, sky, 0, 560);
  const [sunX, sunY] = [chance.between(170, 550), chance.between(170, 270)];
  glow(pen, sunX, sunY, 340, sun, 0.6);
  disc(pen, sunX, sunY, chance.between(40, 74), `rgb(${sun})`);
  clouds(board, [255, 244, 232], 0.5, 30, 400, [2, 8]);
  const rows = 7;
  for (let row = 0; row < rows; row++) {
    const share = row / (rows - 1);
    // Blends from the far colour to the near one, slightly faster at first. Halfway the share is
    // about 0.57, so a red of 206 going to 16 gives 97.
    const color = far.map((value, index) => Math.round(value + (near[index] - value) * share ** 0.8));
    const crest = noise(chance.whole(1, 1e6));
    const level = 285 + row * 62;
    // Folding the noise with Math.abs gives sharp valleys where it crosses zero, and none lies
    // lower than `level` + 34. Nearer rows have a smaller swing, 106 at the front against 190 at
    // the back, and closer features.
    const height = (x: number) => level - Math.abs(crest(x / (300 - row * 16), row, 6)) * (190 - row * 14) + 34;
    const shade = pen.createLinearGradient(0, level - 90, 0, level + 110);
    shade.addColorStop(0, `rgb(${color})`);
    shade.addColorStop(
      1,
      `rgb(${color.map((value, index) => Math.round(value * 0.55 + far[index] * 0.45 * (1 - share)))})`,
    );
    ground(pen, height, shade);
    if (row >= 4) {
      // The fourth to last row counting from zero, rows 4 to 6, carry trees. They stand closer
      // towards the front, and their heights grow from about 11 to 27 pixels to about 34 to 82.
      for (let x = chance.between(0, 8); x < size; x += chance.between(5, 20) + (6 - row) * 2) {
        pine(
          board,
          x,
          height(x) + 6,
          chance.between(14, 34) * (row - 3) * 0.8,
          `rgb(${color.map(value => Math.round(value * 0.8))})`,
        );
      }
    }
    // Fog in the valley behind the next ridge, which is drawn over its lower part. It thins out
    // towards the front, and the last row gets none.
    if (row < rows - 1) clouds(board, [255, 246, 236], 0.42 * (1 - share * 0.7), level - 10, level + 120, [2, 3]);
  }
  pen.strokeStyle = `rgba(${near},0.8)`;
  pen.lineWidth = 2;
  for (let index = 0; index < 9; index++) {
    const [x, y, wing] = [sunX + chance.between(-170, 170), sunY + chance.between(-70, 70), chance.between(5, 12)];
    pen.beginPath();
    pen.moveTo(x - wing, y - wing * 0.4);
    pen.quadraticCurveTo(x - wing * 0.3, y - wing * 0.5, x, y);
    pen.quadraticCurveTo(x + wing * 0.3, y - wing * 0.5, x + wing, y - wing * 0.4);
    pen.stroke();
  }
}

function aurora(board: Board) {
  const { pen, chance, look } = board;
  const hues = look([
    [150, 185, 290],
    [165, 210, 325],
    [120, 165, 260],
    [195, 250, 320],
  ]);
  wash(pen, ['#020614', '#071a34', '#0e3a55', '#2a6a78'], 0, 560);
  stars(board, 520, 470);
  pen.globalCompositeOperation = 'lighter';
  for (let curtain = 0; curtain < 4; curtain++) {
    const field = noise(chance.whole(1, 1e6));
    const base = 250 + curtain * 52;
    const hue = hues[curtain % hues.length];
    // The curtain is built from upright strips, each with its own gradient. They are 2.4 wide but
    // 1.5 apart, and the overlaps add up because of the blend mode.
    for (let x = -10; x < size + 10; x += 1.5) {
      const foot = base + field(x / 210, curtain, 3) * 190;
      // The noise is sampled finely across x, so neighbouring strips differ in brightness and the
      // light breaks into rays. The same value also makes bright rays taller.
      const ray = 0.45 + 0.55 * Math.abs(field(x / 16, 4, 3) * 2);
      const height = (130 + 190 * Math.abs(field(x / 120, 8, 2))) * (0.7 + ray * 0.5);
      const light = pen.createLinearGradient(0, foot - height, 0, foot + 16);
      light.addColorStop(0, `hsla(${hue + 90},90%,55%,0)`);
      light.addColorStop(0.45, `hsla(${hue + 40},85%,50%,${0.09 * ray})`);
      // The strongest light lies close to the lower edge, at 0.9 of the strip. Above it the colour
      // shifts by up to 90 degrees of hue while fading out.
      light.addColorStop(0.9, `hsla(${hue},90%,62%,${0.34 * ray})`);
      light.addColorStop(1, `hsla(${hue},90%,70%,0)`);
      pen.fillStyle = light;
      pen.fillRect(x, foot - height, 2.4, height + 16);
    }
  }
  pen.globalCompositeOperation = 'source-over';
  const hill = noise(chance.whole(1, 1e6));
  ground(pen, x => 500 - Math.abs(hill(x / 190, 2, 6)) * 140, '#123247');
  const snow = pen.createLinearGradient(0, 520, 0, size);
  snow.addColorStop(0, `hsl(${hues[0] + 25},42%,62%)`);
  snow.addColorStop(0.35, `hsl(${hues[1]},38%,38%)`);
  snow.addColorStop(1, '#0c2440');
  // The snow line as a function of x, kept because the trees and the hut stand on it as well.
  const field = (x: number) => 545 + hill(x / 260, 7, 2) * 50;
  ground(pen, field, snow);
  for (let index = 0; index < 64; index++) {
    // Grows with the index, so the trees are painted from back to front, each one lower, taller
    // and darker on average than those before.
    const near = index / 64;
    // Picks a side, then squares the draw to crowd the trees towards the edge: 0.5 lands about 83
    // pixels in. None stands between 330 and 390, which helps to keep the middle open for the hut.
    const x = chance.next() < 0.5 ? chance.next() ** 2 * 330 : size - chance.next() ** 2 * 330;
    pine(
      board,
      x,
      field(x) + 10 + near * 130,
      chance.between(42, 76) + near * 130,
      `rgb(${[4, 16, 28].map(value => value + (1 - near) * 18)})`,
    );
  }
  const hut = chance.between(290, 430);
  const floor = field(hut) + 44;
  pen.fillStyle = '#0b1420';
  pen.fillRect(hut - 25, floor - 27, 50, 27);
  pen.fillStyle = '#d4e8ee';
  pen.beginPath();
  pen.moveTo(hut - 35, floor - 24);
  pen.lineTo(hut, floor - 53);
  pen.lineTo(hut + 35, floor - 24);
  pen.fill();
  pen.fillStyle = '#ffd27a';
  pen.fillRect(hut - 6, floor - 20, 12, 12);
  glow(pen, hut, floor - 12, 90, '255,180,90', 0.8);
}

function orbit(board: Board) {
  const { pen, chance, look } = board;
  const [ground1, ground2, dust, hue] = look([
    ['#05061a', '#24124a', [190, 80, 170], 22],
    ['#020d18', '#0b3148', [60, 170, 190], 345],
    ['#0d0614', '#3c1230', [240, 120, 80], 195],
    ['#04070f', '#16233f', [120, 140, 230], 45],
  ] as [string, string, number[], number][]);
  wash(pen, [ground1, ground2, ground1]);
  // The dust follows the diagonal from the lower left to the upper right corner, where x + y = 1.
  // The density there is 0.1 and falls to -1 in the other two corners; the next layer falls off
  // faster and makes a narrower core.
  clouds(board, dust, 0.8, 0, size, [2.2, 2.2], (x, y) => -Math.abs(x - 1 + y) * 1.1 + 0.1);
  clouds(board, [255, 214, 190], 0.38, 0, size, [3.5, 3.5], (x, y) => -Math.abs(x - 1 + y) * 2.4);
  stars(board, 700, size);
  const [x, y, radius] = [chance.between(280, 440), chance.between(290, 430), chance.between(125, 190)];
  const tilt = chance.between(-0.5, 0.5);
  // Draws half of the rings, beginning at the angle `start`. The upper half is drawn before the
  // planet and the lower half after it, so the rings seem to pass behind and in front.
  const ring = (start: number) => {
    pen.save();
    pen.translate(x, y);
    pen.rotate(tilt);
    // A sequence of its own, seeded from the radius, gives both halves the same bands so that they
    // join up at the sides. It also leaves the scene's sequence where it was.
    const bands = new Chance(Math.round(radius * 1000));
    for (let reach = 1.35; reach < 2.15; reach += 0.012) {
      pen.strokeStyle = `hsla(${hue + 20 + bands.between(-14, 14)},60%,${bands.between(55, 88)}%,${bands.next() ** 1.5 * 0.85})`;
      // Slightly wider than the step between rings, 0.0125 against 0.012 of the radius, so that
      // they close up along the long axis.
      pen.lineWidth = radius * 0.0125;
      pen.beginPath();
      pen.ellipse(0, 0, radius * reach, radius * reach * 0.27, 0, start, start + Math.PI);
      pen.stroke();
    }
    pen.restore();
  };
  glow(pen, x - radius * 0.3, y - radius * 0.3, radius * 2.4, '190,170,255', 0.3);
  ring(Math.PI);
  pen.save();
  pen.beginPath();
  pen.arc(x, y, radius, 0, Math.PI * 2);
  // Keeps the cloud bands and the shading inside the planet. It holds until the matching restore,
  // which has to come before the front half of the rings.
  pen.clip();
  const storm = noise(chance.whole(1, 1e6));
  for (let row = -radius; row < radius; row += 1) {
    // A slow noise sets the hue and saturation of a band, and a faster one in the line below sets
    // its lightness, so fine stripes lie within broad zones.
    const band = storm(row / 46, 3, 4);
    pen.fillStyle = `hsl(${hue + band * 46},${62 + band * 20}%,${54 + storm(row / 13, 9, 3) * 34}%)`;
    pen.save();
    pen.translate(x, y);
    pen.rotate(tilt);
    // Higher than the step of 1, so that the tilted rows overlap and no seams show between them.
    pen.fillRect(-radius, row, radius * 2, 1.8);
    pen.restore();
  }
  // Both circles of the gradient are shifted to the upper left, so the light seems to come from
  // there and the lower right edge sinks into near black.
  const shade = pen.createRadialGradient(
    x - radius * 0.55,
    y - radius * 0.55,
    radius * 0.2,
    x - radius * 0.3,
    y - radius * 0.3,
    radius * 1.55,
  );
  shade.addColorStop(0, 'rgba(255,250,235,0.42)');
  shade.addColorStop(0.4, 'rgba(20,10,40,0.1)');
  shade.addColorStop(1, 'rgba(3,2,14,0.97)');
  pen.fillStyle = shade;
  pen.fillRect(x - radius, y - radius, radius * 2, radius * 2);
  pen.restore();
  ring(0);
  for (let index = 0; index < 3; index++) {
    const [angle, far, moon] = [chance.between(0, 7), radius * chance.between(1.6, 2.3), chance.between(7, 22)];
    const [left, top] = [x + Math.cos(angle) * far, y + Math.sin(angle) * far * 0.8];
    const face = pen.createRadialGradient(left - moon / 2, top - moon / 2, 0, left, top, moon);
    face.addColorStop(0, '#fff6e6');
    face.addColorStop(1, '#3a2a50');
    disc(pen, left, top, moon, face);
  }
}

function lotus(board: Board) {
  const { pen, chance, look } = board;
  const water = look([
    ['#0b3a44', '#0a2638', '#061521'],
    ['#12304f', '#15234a', '#0a1028'],
    ['#14463c', '#0d2f33', '#071a20'],
  ]);
  wash(pen, water);
  glow(pen, chance.between(150, 570), chance.between(100, 400), 480, '120,200,190', 0.4);
  clouds(board, [170, 230, 220], 0.28, 0, size, [3, 5]);
  for (let drop = 0; drop < 6; drop++) {
    const [x, y] = [chance.between(40, 680), chance.between(40, 680)];
    for (let ring = 1; ring < 8; ring++) {
      pen.strokeStyle = `rgba(200,240,235,${0.34 / ring})`;
      pen.lineWidth = 2.2 - ring * 0.2;
      pen.beginPath();
      pen.ellipse(x, y, ring * 17, ring * 12, 0, 0, Math.PI * 2);
      pen.stroke();
    }
  }
  for (let index = 0; index < 5; index++) fish(board, chance.between(90, 630), chance.between(90, 630));
  const leaves: [number, number, number][] = [];
  // Tries random places and keeps the leaves that fit. The limit on tries ends the search when the
  // pond is full, so there may be fewer than 24 leaves.
  for (let tries = 0; tries < 900 && leaves.length < 24; tries++) {
    const leaf: [number, number, number] = [chance.between(0, size), chance.between(0, size), chance.between(26, 92)];
    // Two leaves may overlap by 6 percent of their radii: with radii of 50 and 50 the centres must
    // be more than 94 apart.
    if (leaves.every(([x, y, radius]) => Math.hypot(x - leaf[0], y - leaf[1]) > (radius + leaf[2]) * 0.94))
      leaves.push(leaf);
  }
  for (const [x, y, radius] of leaves) {
    const [turn, hue] = [chance.between(0, 6.3), chance.between(120, 168)];
    const shape = (color: string | Gradient, shift: number) => {
      pen.fillStyle = color;
      pen.beginPath();
      pen.moveTo(x + shift, y + shift * 1.4);
      // The arc leaves out about 0.44 radians around `turn`. As the path starts at the centre,
      // this becomes the notch of the leaf.
      pen.arc(x + shift, y + shift * 1.4, radius, turn + 0.22, turn + 6.06);
      pen.fill();
    };
    shape('rgba(0,8,16,0.42)', 8);
    const light = pen.createRadialGradient(x - radius * 0.3, y - radius * 0.4, 2, x, y, radius);
    light.addColorStop(0, `hsl(${hue - 30},52%,56%)`);
    light.addColorStop(0.8, `hsl(${hue},50%,30%)`);
    light.addColorStop(1, `hsl(${hue - 16},46%,44%)`);
    shape(light, 0);
    pen.strokeStyle = 'rgba(220,255,210,0.2)';
    pen.lineWidth = 1.4;
    // Starts at 1 because vein 0 would run along the notch.
    for (let vein = 1; vein < 12; vein++) {
      const angle = turn + (vein / 12) * 6.28;
      pen.beginPath();
      pen.moveTo(x, y);
      pen.lineTo(x + Math.cos(angle) * radius * 0.92, y + Math.sin(angle) * radius * 0.92);
      pen.stroke();
    }
  }
  // A second choice from the same seed. With three waters and four hues the pairs repeat after 12
  // seeds; seed 7 takes the second water and the last hue.
  const hue = look([335, 20, 290, 350]);
  // Flowers go to leaves with a radius above 44, at most six of them, in the order in which the
  // leaves were placed.
  for (const [x, y, radius] of leaves.filter(leaf => leaf[2] > 44).slice(0, 6)) {
    glow(pen, x, y, radius * 1.9, '255,190,210', 0.35);
    flower(pen, x + radius * 0.2, y - radius * 0.1, radius * chance.between(0.75, 1.05), hue, chance.next(), 9);
  }
}

function fish({ pen, chance }: Board, x: number, y: number) {
  pen.save();
  pen.translate(x, y);
  pen.rotate(chance.between(0, 6.3));
  const length = chance.between(44, 74);
  const color = chance.pick(['#ff7a3c', '#ffe9d6', '#ff5540']);
  // The same outline twice, first as a shadow and then in colour. The shift applies to the turned
  // coordinates, so the side on which the shadow falls turns with the fish.
  for (const [shift, fill] of [
    [7, 'rgba(0,8,16,0.35)'],
    [0, color],
  ] as [number, string][]) {
    pen.fillStyle = fill;
    pen.beginPath();
    pen.moveTo(length, shift);
    // The head is at `length`, the body ends at -0.8 of it and the tail reaches back to -1.45, so
    // the whole fish is nearly two and a half times `length` long.
    pen.bezierCurveTo(length * 0.6, shift - length * 0.34, -length * 0.3, shift - length * 0.26, -length * 0.8, shift);
    pen.quadraticCurveTo(-length * 1.2, shift - length * 0.3, -length * 1.45, shift - length * 0.2);
    pen.quadraticCurveTo(-length * 1.15, shift + length * 0.05, -length * 1.4, shift + length * 0.3);
    pen.quadraticCurveTo(-length * 1.1, shift + length * 0.2, -length * 0.8, shift);
    pen.bezierCurveTo(-length * 0.3, shift + length * 0.26, length * 0.6, shift + length * 0.34, length, shift);
    pen.fill();
  }
  for (let spot = 0; spot < 4; spot++) {
    disc(
      pen,
      chance.between(-length * 0.4, length * 0.6),
      chance.between(-5, 5),
      length * 0.13,
      'rgba(255,250,240,0.85)',
    );
  }
  pen.restore();
}

function dunes(board: Board) {
  const { pen, chance, look } = board;
  const [sky, light, dark, sun] = look([
    [['#27305e', '#8a5a86', '#f08f70', '#ffd59a'], 24, 285, '255,224,170'],
    [['#0c1b3a', '#2c4a7a', '#8b9cc0', '#f0d8c4'], 34, 235, '255,240,220'],
    [['#4a1a3c', '#b8435a', '#ff9a62', '#ffe0a0'], 14, 315, '255,232,180'],
  ] as [string[], number, number, string][]);
  wash(pen, sky, 0, 460);
  stars(board, 90, 180);
  const sunX = chance.between(190, 530);
  const radius = chance.between(70, 125);
  glow(pen, sunX, 285, radius * 3.4, sun, 0.55);
  disc(pen, sunX, 285, radius, `rgb(${sun})`);
  clouds(board, [255, 220, 190], 0.4, 60, 380, [1.8, 10]);
  for (let row = 0; row < 6; row++) {
    const share = row / 5;
    const [shift, wave, level] = [chance.between(0, 7), chance.between(150, 260), 350 + row * 62];
    // The crest line of this dune: one long swell and a small fast one. The fill, the shade, the
    // bright rim and the walkers all use it, which keeps them together.
    const crest = (x: number) => level + Math.sin(x / wave + shift) * (20 + row * 9) + Math.sin(x / 77 + shift * 2) * 7;
    const lit = pen.createLinearGradient(0, level - 50, 0, level + 130);
    lit.addColorStop(0, `hsl(${light},${78 - share * 12}%,${74 - share * 20}%)`);
    lit.addColorStop(1, `hsl(${light - 10},60%,${50 - share * 24}%)`);
    ground(pen, crest, lit);
    // The side away from the sun lies in shade, with a soft edge that winds down from the crest.
    pen.fillStyle = `hsla(${dark},38%,${34 - share * 18}%,0.72)`;
    pen.beginPath();
    pen.moveTo(0, crest(0));
    for (let x = 0; x <= size; x += 3) pen.lineTo(x, crest(x));
    for (let x = size; x >= 0; x -= 3) {
      // Follows the slope of the long swell, moved along a little. Where the cosine is zero or
      // less the shade has no depth, and its lower edge runs along the crest itself.
      const slope = Math.max(0, Math.cos(x / wave + shift + 0.5));
      // The shade reaches up to 70 pixels down on the farthest dune and up to 180 on the nearest.
      pen.lineTo(x, crest(x) + slope ** 1.4 * (70 + row * 22));
    }
    pen.fill();
    pen.strokeStyle = `hsla(${light + 8},90%,86%,0.35)`;
    pen.lineWidth = 1.5;
    pen.beginPath();
    for (let x = 0; x <= size; x += 3) pen.lineTo(x, crest(x));
    pen.stroke();
    // The walkers belong to the third dune. They are drawn before the nearer ones, which can hide
    // them.
    if (row !== 2) continue;
    for (let walker = 0; walker < 4; walker++) {
      const x = sunX - 50 + walker * 25;
      pen.fillStyle = '#2a1430';
      pen.fillRect(x, crest(x) - 16, 4, 17);
      disc(pen, x + 2, crest(x) - 18, 3.4, '#2a1430');
    }
  }
}

function fireworks(board: Board) {
  const { pen, chance } = board;
  const shore = 510;
  wash(pen, ['#03040f', '#0d1238', '#2b2158', '#5a3566'], 0, shore);
  stars(board, 200, 330);
  pen.lineCap = 'round';
  for (let index = 0; index < 6; index++) {
    // One in each field of a loose grid, so that they don't drown each other in light.
    const [x, y] = [
      130 + (index % 3) * 230 + chance.between(-50, 50),
      120 + (index > 2 ? 170 : 0) + chance.between(-45, 45),
    ];
    const [radius, hue] = [chance.between(65, 160), chance.between(0, 360)];
    glow(pen, x, y, radius * 1.5, '255,190,150', 0.3);
    pen.globalCompositeOperation = 'lighter';
    const rays = chance.whole(46, 90);
    for (let ray = 0; ray < rays; ray++) {
      const angle = (ray / rays) * Math.PI * 2 + chance.between(-0.04, 0.04);
      const reach = radius * chance.between(0.7, 1.05);
      // The end of a ray sinks by 0.14 of the radius, and the curve's handle lies above that line,
      // so the sparks seem to fall.
      const [endX, endY] = [x + Math.cos(angle) * reach, y + Math.sin(angle) * reach + radius * 0.14];
      const tail = pen.createLinearGradient(x, y, endX, endY);
      // The first part of a ray stays transparent and it brightens towards the tip, which leaves
      // the centre of the burst from turning into a solid blot.
      tail.addColorStop(0.15, `hsla(${hue},90%,60%,0)`);
      tail.addColorStop(0.8, `hsla(${hue},95%,64%,0.75)`);
      tail.addColorStop(1, `hsla(${hue + 50},100%,84%,1)`);
      pen.strokeStyle = tail;
      pen.lineWidth = chance.between(1, 2.6);
      pen.beginPath();
      pen.moveTo(x, y);
      pen.quadraticCurveTo(x + Math.cos(angle) * reach * 0.6, y + Math.sin(angle) * reach * 0.55, endX, endY);
      pen.stroke();
      disc(pen, endX, endY, chance.between(1, 3), `hsla(${hue + 40},100%,88%,0.9)`);
    }
    // The hills come next and need normal blending: added to the sky, their near black would
    // hardly show.
    pen.globalCompositeOperation = 'source-over';
  }
  const hill = noise(chance.whole(1, 1e6));
  ground(pen, x => shore - 12 - Math.abs(hill(x / 150, 1)) * 74, '#070818');
  // Taken after the hills are drawn, so they are mirrored in the water together with the
  // fireworks.
  const above = createCanvas(size, shore);
  above.getContext('2d').drawImage(pen.canvas, 0, 0, size, shore, 0, 0, size, shore);
  for (let y = shore; y < size; y += 2) {
    const shift = Math.sin(y * 0.35 + Math.sin(y * 0.11) * 3) * (2 + (y - shore) * 0.07);
    // Mirrors at double speed: y = 510 shows the line at 507 and y = 718 the one at 91, so the
    // upper part of the sky is left out.
    pen.drawImage(above, 0, shore - (y - shore) * 2 - 3, size, 3, shift - 9, y, size + 18, 3);
  }
  wash(pen, ['rgba(4,5,20,0.3)', 'rgba(4,5,20,0.65)'], shore, size);
  for (let index = 0; index < 24; index++) {
    const [x, y] = [chance.between(0, size), shore + chance.next() ** 1.5 * 190];
    // Lights lower in the picture are nearer and so larger: 7 pixels high at the shore and about
    // 32 at the lowest place, 190 further down.
    const height = 7 + (y - shore) * 0.13;
    glow(pen, x, y, height * 4.5, '255,150,70', 0.8);
    pen.fillStyle = '#ffcf86';
    pen.fillRect(x - height * 0.4, y - height, height * 0.8, height);
  }
}

// An artist's picture: a figure against the light.
function portrait({ pen, chance, look }: Board) {
  const [hue, shift] = look([
    [215, 40],
    [325, 55],
    [262, 60],
    [18, 24],
    [190, -28],
    [345, 40],
  ]);
  wash(pen, [`hsl(${hue},55%,26%)`, `hsl(${hue + shift / 2},58%,50%)`, `hsl(${hue + shift},78%,74%)`]);
  disc(pen, chance.between(270, 450), 300, 215, 'rgba(255,236,206,0.72)');
  const dark = `hsl(${hue + 15},42%,13%)`;
  // One number decides the hairstyle. Up to 1.2 it widens the round shape; above that the width
  // stays put and a long block is added, 230 pixels wide at 1.25 and about 258 at 1.4.
  const hair = chance.pick([1, 1.12, 1.25, 1.4]);
  pen.fillStyle = dark;
  pen.beginPath();
  pen.ellipse(360, 335, 112 * Math.min(hair, 1.2), 138, 0, 0, Math.PI * 2);
  if (hair > 1.2) pen.roundRect(360 - 92 * hair, 320, 184 * hair, 215, 50);
  pen.fill();
  // The order from here on matters: the coat covers the hair, the neck and face cover both, and
  // the last ellipse lays the front hair over the forehead.
  const coat = pen.createLinearGradient(60, 520, 660, size);
  coat.addColorStop(0, `hsl(${hue + shift},52%,34%)`);
  coat.addColorStop(1, dark);
  pen.fillStyle = coat;
  pen.beginPath();
  pen.moveTo(60, size);
  pen.bezierCurveTo(90, 555, 260, 570, 305, 520);
  pen.lineTo(415, 520);
  pen.bezierCurveTo(460, 570, 630, 555, 660, size);
  pen.fill();
  const skin = pen.createLinearGradient(275, 280, 455, 520);
  skin.addColorStop(0, '#ffdcbc');
  skin.addColorStop(0.55, '#d98f78');
  skin.addColorStop(1, `hsl(${hue},38%,28%)`);
  pen.fillStyle = skin;
  pen.beginPath();
  pen.roundRect(322, 420, 68, 128, 30);
  pen.fill();
  pen.beginPath();
  pen.ellipse(354, 360, 79, 106, 0.06, 0, Math.PI * 2);
  pen.fill();
  pen.fillStyle = dark;
  pen.beginPath();
  pen.ellipse(368, 262, 104, 62, chance.between(-0.35, 0.35), 0, Math.PI * 2);
  pen.fill();
}

/**
 * The keys are the names that `drawCover` accepts. A key is also part of the seed text, so
 * renaming one changes the pictures of that scene.
 */
const scenes: Record<string, (board: Board) => void> = {
  sea,
  garden,
  city,
  ribbons,
  ridges,
  aurora,
  orbit,
  lotus,
  dunes,
  fireworks,
  portrait,
};

/**
 * `scene` has to be a key of `scenes`, or the call below throws. `seed` has to be a whole number
 * from 0 up, because the remainder of a negative or broken one picks no look.
 */
export function drawCover(scene: string, seed: number): Uint8Array {
  const canvas = createCanvas(size, size);
  const board = {
    pen: canvas.getContext('2d'),
    chance: new Chance(`${scene} ${seed}`),
    // Takes nothing from `chance`. With four looks, seed 5 gives the second and seed 6 the third.
    look: <Look>(looks: Look[]) => looks[seed % looks.length],
  };
  scenes[scene](board);
  // The grain goes on with the same sequence, so the speckle also depends on how many draws the
  // scene has used.
  grain(board.pen, board.chance, 9);
  return canvas.toBuffer('image/jpeg', 90);
}

/**
 * `width` serves for both sides, which suits the square covers; a picture of another shape would
 * be squeezed. The result is encoded as JPEG anew, and if decoding fails the promise rejects.
 */
export async function shrinkCover(picture: Uint8Array, width: number): Promise<Uint8Array> {
  const canvas = createCanvas(width, width);
  const pen = canvas.getContext('2d');
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(await loadImage(Buffer.from(picture)), 0, 0, width, width);
  return canvas.toBuffer('image/jpeg', 88);
}
