// The look of a stone print: what is drawn in the font "stone-song" is worn by noise, chips, scratches and pits. Equal
// random numbers wear it equally, so their order must stay as it is.

const STONE_NOISE_WIDTH = 300;
const STONE_NOISE_HEIGHT = 110;

/** Wears the printed text off as on a stone, for the fonts that ask for it. */
function applyStonePrintTexture(
  ctx: CanvasRenderingContext2D,
  width: number,
  height: number,
  fontSize: number,
  random: () => number = Math.random,
): void {
  if (normalizeLyricFontKey(fx.lyricFont) !== 'stone-song') return;
  const size = clampRange(fontSize || 128, 42, 180);
  const top = 0.1 * height;
  const band = 0.8 * height;
  ctx.save();
  ctx.globalCompositeOperation = 'destination-out';
  ctx.fillStyle = ctx.strokeStyle = '#fff';
  ctx.globalAlpha = 0.34;
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(makeStoneNoise(random), 0, top, width, band);

  for (let chips = Math.round(7.2 * size); chips > 0; chips--) {
    const x = random() * width;
    const y = top + random() * band;
    const w = 0.7 + random() * size * 0.052;
    const h = 0.45 + random() * size * 0.026;
    ctx.globalAlpha = 0.16 + random() * 0.36;
    const turn = (random() - 0.5) * 0.38;
    ctx.translate(x, y);
    ctx.rotate(turn);
    ctx.fillRect(-w / 2, -h / 2, w, h);
    ctx.rotate(-turn);
    ctx.translate(-x, -y);
  }

  ctx.lineCap = 'round';
  for (let scratches = 44; scratches > 0; scratches--) {
    const x = random() * width;
    const y = top + random() * band;
    ctx.globalAlpha = 0.09 + random() * 0.16;
    ctx.lineWidth = 0.45 + random() * 1.2;
    ctx.beginPath();
    ctx.moveTo(x, y);
    ctx.lineTo(x + 10 + random() * 86, y + (random() - 0.5) * 4.8);
    ctx.stroke();
  }

  for (let pits = 26; pits > 0; pits--) {
    const x = random() * width;
    const y = top + random() * band;
    const radius = 1.8 + random() * size * 0.06;
    ctx.globalAlpha = 0.08 + random() * 0.18;
    const radiusX = radius * (0.7 + random() * 1.4);
    const radiusY = radius * (0.25 + random() * 0.55);
    ctx.beginPath();
    ctx.ellipse(x, y, radiusX, radiusY, random() * Math.PI, 0, 2 * Math.PI);
    ctx.fill();
  }
  ctx.restore();
}

/** Grains in veins. */
function makeStoneNoise(random: () => number): HTMLCanvasElement {
  const tile = makeLyricCanvas(STONE_NOISE_WIDTH, STONE_NOISE_HEIGHT);
  const image = tile.createImageData(STONE_NOISE_WIDTH, STONE_NOISE_HEIGHT);
  image.data.fill(255);
  for (let y = 0, alphaAt = 3; y < STONE_NOISE_HEIGHT; y++) {
    for (let x = 0; x < STONE_NOISE_WIDTH; x++, alphaAt += 4) {
      const grain = random() + 0.1 * Math.sin(0.19 * x + 0.043 * y) + 0.06 * Math.sin(0.31 * y);
      let alpha = 0;
      if (grain > 0.82) alpha = 78 + 92 * random();
      else if (grain > 0.62) alpha = 22 + 54 * random();
      else if (grain > 0.48) alpha = 4 + 24 * random();
      image.data[alphaAt] = alpha;
    }
  }
  tile.putImageData(image, 0, 0);
  return tile.canvas;
}
