// The shelf's settings and layout as its frames read them: made anew only when a setting or the window has changed.

const SHELF_SETTING_KEYS = (Object.keys(fxFields) as FxKey[]).filter(key => key === 'preset' || /^shelf/.test(key));

var shelfReducedMotion = matchMedia('(prefers-reduced-motion: reduce)');
var shelfLook = readShelfLook();
// What `shelfLook` was made from.
var shelfLookInputs: unknown[] = [];

function readShelfLook() {
  const summon = shelfSummonSettings();
  const layout = shelfLayoutProfile();
  const still = shelfReducedMotion.matches;
  if (still) {
    summon.slide = summon.parallax = 0;
    layout.detail.intro = layout.detail.parallax = 0;
  }
  return { summon, layout, still, settings: shelfSettings() };
}

function refreshShelfLook(): void {
  const seen = shelfLookInputs;
  const count = SHELF_SETTING_KEYS.length;
  let same =
    seen[count] === innerWidth && seen[count + 1] === innerHeight && seen[count + 2] === shelfReducedMotion.matches;
  for (let i = 0; same && i < count; i++) same = seen[i] === fx[SHELF_SETTING_KEYS[i]];
  if (same) return;
  for (let i = 0; i < count; i++) seen[i] = fx[SHELF_SETTING_KEYS[i]];
  seen[count] = innerWidth;
  seen[count + 1] = innerHeight;
  seen[count + 2] = shelfReducedMotion.matches;
  shelfLook = readShelfLook();
}
