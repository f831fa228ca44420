// How much work this machine should do: its hardware and the chosen quality, as factors for the frame and the analysis.

interface RuntimeHardwareProfile {
  cores: number;
  deviceMemoryGB: number;
  devicePixelRatio: number;
  cssPixels: number;
  renderPixels: number;
  lowCore: boolean;
  lowMemory: boolean;
  largeSurface: boolean;
  veryLargeSurface: boolean;
  lowSpec: boolean;
  balancedSpec: boolean;
}

// By budget level.
const RUNTIME_PERF_SCALES = [0.72, 0.84, 1, 1.08];
const RUNTIME_AUDIO_ANALYSIS_SCALES = [0.68, 0.78, 0.9, 1];

/** What the machine can bear, as far as a browser tells. */
var runtimeHardwareProfile = measureRuntimeHardware();

function measureRuntimeHardware(): RuntimeHardwareProfile {
  const cores = navigator.hardwareConcurrency || 0;
  const deviceMemoryGB = Number((navigator as any).deviceMemory) || 0;
  return withMeasuredSurface({
    cores,
    deviceMemoryGB,
    devicePixelRatio: 1,
    cssPixels: 1,
    renderPixels: 1,
    lowCore: cores > 0 && cores <= 4,
    lowMemory: deviceMemoryGB > 0 && deviceMemoryGB <= 4,
    largeSurface: false,
    veryLargeSurface: false,
    lowSpec: false,
    balancedSpec: false,
  });
}

/** Measures the window's surface again, in place. */
function withMeasuredSurface(profile: RuntimeHardwareProfile) {
  const { cores } = profile;
  profile.devicePixelRatio = devicePixelRatio || 1;
  profile.cssPixels = Math.max(1, innerWidth * innerHeight);
  profile.renderPixels = Math.round(profile.cssPixels * profile.devicePixelRatio ** 2);
  profile.largeSurface = profile.renderPixels >= 4_200_000;
  profile.veryLargeSurface = profile.renderPixels >= 7_200_000;
  profile.lowSpec = profile.lowCore || profile.lowMemory || (cores > 0 && cores <= 6 && profile.veryLargeSurface);
  profile.balancedSpec = profile.lowSpec || (cores > 0 && cores <= 8) || profile.largeSurface;
  return profile;
}

/** 0 "eco" to 3 "ultra". Every frame asks, so the setting is compared as it stands. */
function performanceQualityRank() {
  switch (fx.performanceQuality) {
    case 'ultra':
      return 3;
    case 'high':
      return 2;
    case 'balanced':
      return 1;
    default:
      return 0;
  }
}

/** 0..3 */
function runtimePerfBudgetLevel() {
  const rank = performanceQualityRank();
  const { lowSpec, balancedSpec } = runtimeHardwareProfile;
  if (rank === 3) return lowSpec ? 2 : 3;
  if (lowSpec) return 0;
  return balancedSpec ? Math.min(rank, 1) : rank;
}

/** The factor on the frame gates' rates. */
function runtimePerfScale() {
  return RUNTIME_PERF_SCALES[runtimePerfBudgetLevel()];
}

/** The factor on the rate of the audio analysis. */
function runtimeAudioAnalysisScale() {
  if (isDeepBackgroundMode()) return 0.18;
  const level = runtimePerfBudgetLevel();
  return level === 0 && runtimeHardwareProfile.lowMemory ? 0.62 : RUNTIME_AUDIO_ANALYSIS_SCALES[level];
}

/** Every how many samples a waveform ("time") or a wide band of the spectrum is read. */
function runtimeAnalysisStride(kind: string, length: number) {
  const level = runtimePerfBudgetLevel();
  if (level > 1) return 1;
  if (kind === 'wide-band') return level === 0 ? 3 : 2;
  if (kind !== 'time') return 1;
  const samples = Math.max(1, length);
  return level === 0 ? Math.max(2, Math.floor(samples / 512)) : Math.max(1, Math.floor(samples / 768));
}
