// The shelf's settings and layout as its frames read them: made anew only when a setting or the window has changed.

const SHELF_SETTING_KEYS = (Object.keys(fxFields) as FxKey[]).filter(key => key === 'preset' || /^shelf/.test(key));

var shelfReducedMotion = matchMedia('(prefers-reduced-motion: reduce)');
/** Every frame reads it; `refreshShelfLook` makes it anew once a setting or the window has changed. */
var shelfLook = readShelfLook();
// What `shelfLook` was made from.
var shelfLookInputs: unknown[] = [];
var shelfWindowInputs: unknown[] = [];

function readShelfLook() {
  const summon = shelfSummonSettings();
  const layout = shelfLayoutProfile();
  const still = shelfReducedMotion.matches;
  if (still) {
    summon.slide = summon.parallax = 0;
    layout.detail.intro = layout.detail.parallax = 0;
  }
  // Large and dense screens show the faces larger than they're drawn for.
  const resolution = clampRange(Math.round((innerHeight * devicePixelRatio) / 360) / 2, 1, 2);
  return { summon, layout, still, resolution, settings: shelfSettings() };
}

function refreshShelfLook(): void {
  const seen = shelfLookInputs;
  const windowInputs = shelfWindowInputs;
  windowInputs[0] = innerWidth;
  windowInputs[1] = innerHeight;
  windowInputs[2] = devicePixelRatio;
  windowInputs[3] = shelfReducedMotion.matches;
  let changed = false;
  for (let i = 0; i < SHELF_SETTING_KEYS.length + windowInputs.length; i++) {
    const input = i < windowInputs.length ? windowInputs[i] : fx[SHELF_SETTING_KEYS[i - windowInputs.length]];
    if (seen[i] === input) continue;
    seen[i] = input;
    changed = true;
  }
  if (changed) shelfLook = readShelfLook();
}
