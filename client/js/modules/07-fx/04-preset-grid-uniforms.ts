// Switching between visual presets, their cards in the console, and the way of the visual settings into the shaders.

interface PresetSwitchOptions {
  // No notice, and not the user's own change.
  silent?: boolean;
  preserveCamera?: boolean;
  skipTransition?: boolean;
  // Shows the preset without keeping it, unless `commitPlaybackPreset` makes it the one that playback returns to.
  noSave?: boolean;
  commitPlaybackPreset?: boolean;
}

// How far a switch to a preset stirs the field: scatter and burst at once, then at the height of the pulse.
interface PresetPulse {
  duration: number;
  scatter: number;
  burst: number;
  punch: number;
  peakScatter: number;
  peakBurst: number;
  peakSize: number;
}

const SHEET_PULSE: PresetPulse = {
  duration: 0.24,
  scatter: 0.12,
  burst: 0.15,
  punch: 0.12,
  peakScatter: 0.16,
  peakBurst: 0.15,
  peakSize: 0.048,
};
const CALM_PULSE: PresetPulse = { ...SHEET_PULSE, scatter: 0.024, peakScatter: 0.026, peakBurst: 0.12 };
const GALAXY_PULSE: PresetPulse = {
  duration: 0.3,
  scatter: 0.008,
  burst: 0.05,
  punch: 0.04,
  peakScatter: 0.008,
  peakBurst: 0.045,
  peakSize: 0.016,
};

var presetCardPulseTimer = 0;

function buildPresetGrid() {
  const grid = document.getElementById('preset-grid');
  if (!grid) return;
  // A set keeps the order in which it was filled.
  const order = new Set([...presetDisplayOrder, ...presetMeta.keys()].filter(preset => presetMeta[preset]));
  grid.innerHTML = [...order]
    .map(preset => {
      const { name, desc, nameHtml = escHtml(name), descHtml = escHtml(desc) } = presetMeta[preset];
      return `<div class="preset-card" data-preset="${preset}" role="button" tabindex="0">
        <div class="pc-icon">${presetIcons[preset]}</div>
        <div class="pc-name">${nameHtml}</div>
        <div class="pc-desc">${descHtml}</div>
      </div>`;
    })
    .join('');
  for (const card of grid.querySelectorAll<HTMLElement>('.preset-card')) {
    card.onclick = () => setPreset(Number(card.dataset.preset));
    card.onkeydown = e => {
      if (e.key !== 'Enter' && e.key !== ' ') return;
      e.preventDefault();
      e.stopPropagation();
      setPreset(Number(card.dataset.preset));
    };
  }
  refreshPresetGrid();
}

function refreshPresetGrid() {
  for (const card of document.querySelectorAll<HTMLElement>('.preset-card')) {
    const active = Number(card.dataset.preset) === fx.preset;
    card.classList.toggle('active', active);
    card.setAttribute('aria-pressed', String(active));
  }
}

/** Shows the preset of this number; anything that isn't one gives the nearest, or the first. */
function setPreset(p: unknown, opts: PresetSwitchOptions = {}) {
  const previous = fx.preset;
  const preset = clampRange(Math.round(Number(p) || 0), 0, presetMeta.length - 1);
  const changed = preset !== previous;
  fx.preset = preset;

  if (changed && previous === SKULL_PRESET_INDEX) clearSkullPresetResidue();
  if (preset === SKULL_PRESET_INDEX) loadSkullParticleAsset();
  if (changed) {
    VorlaneSonicHalmerisk?.onPresetChange(previous, preset, { scene, fx });
    VorlaneSonicWorkshop?.onPresetChange(previous, preset, { scene, fx });
  }
  uniforms.uPreset.value = preset;
  refreshPresetGrid();
  updateSonicSeriesControlVisibility();
  updateSonicWorkshopColorControls();

  if (changed && !opts.skipTransition) triggerPresetParticleTransition(previous, preset);
  if (changed && !opts.preserveCamera) {
    if (preset === STAR_RIVER_PRESET_INDEX) {
      captureCurrentOrbitAsBaseline();
      requestStageLyricCameraSnap(12);
    } else {
      applyPresetOrbitBaseline(preset);
    }
  }
  if (changed && !opts.silent) showToast(`视觉预设: ${presetMeta[preset].name}`);
  if (opts.commitPlaybackPreset || !opts.noSave) {
    playbackVisualPreset = preset;
    startupVisualPreviewActive = false;
  }
  if (!opts.noSave) saveLyricLayout({ user: !opts.silent, reason: 'preset' });
}

function presetPulse(preset: number) {
  if (preset === STAR_RIVER_PRESET_INDEX) return GALAXY_PULSE;
  return preset >= 4 ? CALM_PULSE : SHEET_PULSE;
}

// Stirs the field for a moment. Every value is only raised, so that of two switches the stronger shows.
function triggerPresetParticleTransition(fromPreset: number, toPreset: number) {
  const { duration, scatter, burst, punch } = presetPulse(toPreset);
  presetTransition = { active: true, start: uniforms.uTime.value, duration, from: fromPreset, to: toPreset };
  raiseUniform(uniforms.uScatter, fx.scatter + scatter);
  raiseUniform(uniforms.uBurstAmt, burst);
  camPunch = Math.max(camPunch, punch);
  for (let i = 0; i < 3; i++) {
    triggerRipple((Math.random() - 0.5) * 3.4, (Math.random() - 0.5) * 3.4, 0.58 + 0.32 * Math.random());
  }
  pulsePresetCard(toPreset);
}

function raiseUniform(uniform: { value: number }, least: number) {
  uniform.value = Math.max(uniform.value, least);
}

function pulsePresetCard(preset: number) {
  const card = document.querySelector<HTMLElement>(`.preset-card[data-preset="${preset}"]`);
  if (!card) return;
  document.querySelector('.preset-card.switching')?.classList.remove('switching');
  // Reading a measure makes the animation start over.
  void card.offsetWidth;
  card.classList.add('switching');
  clearTimeout(presetCardPulseTimer);
  presetCardPulseTimer = window.setTimeout(() => card.classList.remove('switching'), 760);
}

/** Called in every frame, after the burst has decayed. */
function tickPresetTransition() {
  if (!presetTransition.active) return;
  const { start, duration, to } = presetTransition;
  const { peakScatter, peakBurst, peakSize } = presetPulse(to);
  const progress = (uniforms.uTime.value - start) / duration;
  const swell = Math.sin(Math.PI * clamp01(progress));
  raiseUniform(uniforms.uScatter, fx.scatter + swell * peakScatter);
  raiseUniform(uniforms.uBurstAmt, swell * peakBurst);
  uniforms.uPointScale.value = fx.point * (1 + swell * peakSize);
  if (progress < 1) return;
  presetTransition.active = false;
  syncFxUniforms();
}

/** Brings the shaders in line with the visual settings. */
function syncFxUniforms() {
  uniforms.uPreset.value = fx.preset;
  uniforms.uIntensity.value = fx.intensity;
  uniforms.uDepth.value = fx.depth;
  uniforms.uPointScale.value = fx.point;
  uniforms.uSpeed.value = fx.speed;
  uniforms.uTwist.value = fx.twist;
  uniforms.uColorBoost.value = fx.color;
  uniforms.uScatter.value = fx.scatter;
  uniforms.uCoverRes.value = normalizeCoverResolution(fx.coverResolution);
  uniforms.uBgFade.value = fx.bgFade;
  uniforms.uBloomStrength.value = fx.bloom ? fx.bloomStrength : 0;
  bloomParticles.visible = fx.bloom && fx.bloomStrength > 0.01;
  uniforms.uEdgeEnabled.value = fx.edge ? 1 : 0;
  uniforms.uTintColor.value.set(normalizeHexColor(fx.visualTintColor || '#9db8cf'));
  uniforms.uTintStrength.value = fx.visualTintMode === 'custom' ? 0.42 : 0;
  syncSkullParticleColors();
}

syncFxUniforms();
