// How strongly beats move the camera: a scale that follows the passage, and one that describes the whole track.
// Owns `cinemaDynamics` and `cinemaTrackProfile`. All shares of the way are per audio step, not scaled by time.

interface CinemaProfileSample {
  energy: number;
  low: number;
  vocal: number;
  melody: number;
  lowOnset: number;
  energyOnset: number;
}

/** How a track's beats are to be analysed. */
interface CinemaAnalysisProfile {
  id: string;
  softGroove: boolean;
  phaseScan: boolean;
  localRefine: boolean;
  sparseCamera: boolean;
  introPattern: boolean;
}

/** Artists whose tracks ask for a calmer or a livelier camera than they sound. */
const CINEMA_NAME_HINTS: [name: string, factor: number][] = [
  ['沈拾音', 0.46],
  ['北岸电台', 1.08],
];
const CINEMA_DYNAMICS_START = { ...cinemaDynamics };
const CINEMA_PROFILE_START = { ...cinemaTrackProfile };

/** Takes the levels of this step, 0..1. */
function updateCinemaDynamics(rawEnergy: number, rawLow: number) {
  const dynamics = cinemaDynamics;
  const dj = djMode.active;
  const energy = clamp01(rawEnergy);
  const low = clamp01(rawLow);
  const level = energy * byMode(0.62, 0.52) + low * byMode(0.38, 0.48);
  if (dj) updateDjSection(energy, low);

  dynamics.avg = follow(dynamics.avg, level, byMode(0.01, 0.018), byMode(0.004, 0.006));
  dynamics.lowAvg = follow(dynamics.lowAvg, low, byMode(0.012, 0.022), byMode(0.005, 0.007));
  dynamics.peak = Math.max(byMode(0.3, 0.36), dynamics.peak * byMode(0.9988, 0.998), level);
  const floor = Math.max(0.1, dynamics.avg * 0.82);
  const lift = easeBeatCamera((level - floor) / Math.max(0.18, dynamics.peak - floor));

  const lowLift = clamp01((low - dynamics.lowAvg) / byMode(0.36, 0.3));
  let target = byMode(0.42, 0.5) + lift * byMode(0.56, 0.66) + lowLift * byMode(0.12, 0.18);
  if (dj) target += clamp01(djMode.sectionChange * 2.4) * 0.08;
  if (dynamics.avg < 0.18 && low < 0.32) target *= byMode(0.78, 0.88);
  if (energy > 0.48 && low > 0.46) target = Math.max(target, byMode(0.92, 1.02));
  target = clampRange(target, byMode(0.34, 0.42), byMode(1.08, 1.24));
  dynamics.scale = follow(dynamics.scale, target, byMode(0.045, 0.07), byMode(0.022, 0.03));
}

/** The levels of the mix's present section, and how much they just changed. */
function updateDjSection(energy: number, low: number) {
  const change = Math.abs(energy - djMode.sectionEnergy) * 0.46 + Math.abs(low - djMode.sectionLow) * 0.62;
  djMode.sectionEnergy = follow(djMode.sectionEnergy, energy, 0.03, 0.01);
  djMode.sectionLow = follow(djMode.sectionLow, low, 0.036, 0.012);
  djMode.sectionChange = follow(djMode.sectionChange, change, 0.055, 0.018);
}

/** The factor on every motion that a beat causes. */
function cameraDynamicsScale(extra = 1) {
  const scale = (cinemaDynamics.scale || 0.82) * (cinemaTrackProfile.scale || 1) * extra;
  if (!djMode.active) return clampRange(scale, 0.18, 1.18);
  const boost = 1.06 + clamp01(djMode.sectionLow) * 0.16 + clamp01(rtBeat.tempoConfidence) * 0.08;
  return clampRange(scale * boost, 0.24, 1.42);
}

/** For a new track; its name may give a first hint. */
function resetCinemaTrackProfile(song?: Song | null) {
  Object.assign(cinemaTrackProfile, CINEMA_PROFILE_START);
  if (isPodcastSong(song)) {
    cinemaTrackProfile.scale = 1.08;
    cinemaTrackProfile.nameHint = 1.12;
  } else {
    cinemaTrackProfile.nameHint = cinemaTrackNameHint(song);
  }
}

function cinemaTrackNameHint(song?: Song | null) {
  const text = compactSongText(song?.name) + compactSongText(song?.artist);
  return CINEMA_NAME_HINTS.find(([name]) => text.includes(name))?.[1] ?? 1;
}

function compactSongText(text?: string) {
  return String(text ?? '')
    .toLowerCase()
    .replace(/\s+/g, '');
}

/** Learns the track's character from one step's levels, faster at its beginning. */
function updateCinemaTrackProfile(sample?: CinemaProfileSample | null) {
  if (!sample) return;
  const profile = cinemaTrackProfile;
  const low = clamp01(sample.low);
  profile.frames++;
  const share = profile.frames < 360 ? 0.02 : 0.006;
  profile.energyAvg += (clamp01(sample.energy) - profile.energyAvg) * share;
  profile.lowAvg += (low - profile.lowAvg) * share;
  profile.vocalAvg += (clamp01(sample.vocal) - profile.vocalAvg) * share * 0.8;
  profile.melodyAvg += (clamp01(sample.melody) - profile.melodyAvg) * share * 0.8;
  const punch = clamp01(sample.lowOnset * 2.4 + sample.energyOnset * 1.5 + low * 0.16);
  profile.punchPeak = Math.max(0.1, profile.punchPeak * 0.9975, punch);

  const { energyAvg, lowAvg, vocalAvg, melodyAvg } = profile;
  const lowDrive = clamp01((lowAvg - 0.2) / 0.42);
  const loudDrive = clamp01((energyAvg - 0.18) / 0.4);
  const punchDrive = clamp01((profile.punchPeak - 0.13) / 0.36);
  const vocalSoft = clamp01((vocalAvg * 0.72 + melodyAvg * 0.42 - lowAvg * 0.34 - 0.08) / 0.42);
  const quietSoft = clamp01((0.24 - energyAvg) / 0.18);
  let target =
    byMode(0.54, 0.72) +
    lowDrive * byMode(0.28, 0.34) +
    loudDrive * byMode(0.22, 0.18) +
    punchDrive * byMode(0.34, 0.42) -
    vocalSoft * byMode(0.34, 0.12) -
    quietSoft * byMode(0.18, 0.06);
  if (profile.density) target += clamp01((profile.density - 0.55) / 1.6) * 0.14;
  target = clampRange(target * (profile.nameHint || 1), byMode(0.28, 0.68), byMode(1.12, 1.26));
  profile.scale = follow(profile.scale, target, byMode(0.03, 0.045), byMode(0.045, 0.03));
}

/** A beat map has heard the whole track: one large step towards what it says. */
function applyCinemaProfileFromBeatMap(map?: BeatMap | null) {
  if (!map?.duration) return;
  const entries: (number | BeatEvent)[] = map.cameraBeats ?? map.beats ?? [];
  const beats = entries.filter((beat): beat is BeatEvent => typeof beat === 'object' && beat.camera !== false);
  if (!beats.length) return;
  const mean = (level: (beat: BeatEvent) => number) => beats.reduce((sum, beat) => sum + level(beat), 0) / beats.length;
  const impact = mean(beat => Math.max(beat.impact || 0, beat.strength || 0));
  const low = mean(beat => beat.low || 0);
  const primary = mean(beat => (beat.primary === false ? 0 : 1));

  const profile = cinemaTrackProfile;
  profile.density = beats.length / Math.max(20, map.duration);
  const target =
    0.44 +
    clamp01((impact - 0.2) / 0.55) * 0.38 +
    clamp01((low - 0.24) / 0.48) * 0.18 +
    clamp01((profile.density - 0.45) / 1.65) * 0.2 +
    primary * 0.08;
  profile.scale = follow(profile.scale, clampRange(target * (profile.nameHint || 1), 0.28, 1.12), 0.22, 0.55);
}

function cinemaAnalysisProfileForSong(song?: Song | null): CinemaAnalysisProfile {
  const text = `${compactSongText(song?.name || song?.title)} ${compactSongText(song?.artist)}`;
  const soft = text.includes('日落大道') || text.includes('sunsetboulevard');
  return {
    id: soft ? 'sunset-boulevard-soft-groove' : 'default',
    softGroove: soft,
    phaseScan: soft,
    localRefine: soft,
    sparseCamera: soft,
    introPattern: soft,
  };
}

/** For a new track. `preserveEnvelope` is for one that was already fading in, so that the scene sees no break. */
function resetAudioVisualState(options: { preserveEnvelope?: boolean } = {}) {
  scheduledBeatPulse = 0;
  scheduledBeatFlag = false;
  if (options.preserveEnvelope) return;
  bass = mid = treble = audioEnergy = beatPulse = prevEnergy = 0;
  smoothBass = smoothMid = smoothTreb = smoothEnergy = 0;
  bassPeak = 0.12;
  midPeak = 0.1;
  treblePeak = 0.08;
  energyPeak = 0.1;
  Object.assign(cinemaDynamics, CINEMA_DYNAMICS_START);
  if (djMode.active) resetDjModeMeter();
}
