// The track's beats, played along with the clock: beats for the camera become short envelopes, beats that pulse push
// three levels up that fade again. The player sends its beat map packed, and only when it changes.
import { clamp, currentDesktopPlaybackTime, state, type LyricsPayload } from './state';

/**
 * A packed row gives its combo as a position in this list, so the order is part of the format: 3
 * is 'drop'.
 */
const combos = ['', 'downbeat', 'push', 'drop', 'rebound', 'accent'];

interface DesktopBeatEvent {
  /** Seconds. */
  time: number;
  /** 0..1, as all that follow where nothing else is said. */
  strength: number;
  confidence: number;
  impact: number;
  low: number;
  body: number;
  snap: number;
  /** Its part in the bar; empty for none. */
  combo: string;
  primary: boolean;
  dj: boolean;
  mass: number;
  sharpness: number;
  /** Seconds to the next beat of a DJ mix's grid. */
  step: number;
}

interface DesktopBeatMap {
  cameraBeats: DesktopBeatEvent[];
  pulseBeats: DesktopBeatEvent[];
  /** The map ends here, in seconds, though the track doesn't; 0 for a whole one. */
  partialUntilSec: number;
}

/** Times in seconds. */
interface DesktopBeatEnvelope {
  /**
   * The beat's time less the attack, so that the level is full on the beat.
   */
  start: number;
  amp: number;
  attack: number;
  hold: number;
  release: number;
  low: number;
  body: number;
  mass: number;
}

export interface DesktopBeatSample {
  /** There are beats. */
  active: boolean;
  beat: number;
  glow: number;
  bass: number;
}

export const desktopBeat = {
  key: '',
  map: null as DesktopBeatMap | null,
  camera: [] as DesktopBeatEvent[],
  pulse: [] as DesktopBeatEvent[],
  events: [] as DesktopBeatEnvelope[],
  cameraIdx: 0,
  pulseIdx: 0,
  prevTime: -1,
  lastTriggerAt: -10,
  pulseDrive: 0,
  glowDrive: 0,
  bassDrive: 0,
  // Seconds by which an envelope starts ahead, so that its peak falls on the beat.
  lookahead: 0.075,
};

// ---- The map ----

export function applyDesktopBeatMapPayload(next: LyricsPayload) {
  // Without a key the current one holds, so a payload that says nothing of beats changes nothing.
  // Another key without a map clears the old beats. So does a map of null, since only undefined
  // counts as not sent.
  const key = next.beatMapKey == null ? desktopBeat.key : String(next.beatMapKey || '');
  if (next.beatMap === undefined) {
    if (key !== desktopBeat.key) clearDesktopBeatMap(key);
    return;
  }
  const map = normalizeDesktopBeatMapPayload(next.beatMap);
  clearDesktopBeatMap(key);
  if (!map || !(map.cameraBeats.length || map.pulseBeats.length)) return;
  desktopBeat.map = map;
  desktopBeat.camera = map.cameraBeats;
  desktopBeat.pulse = map.pulseBeats.length ? map.pulseBeats : map.cameraBeats;
  // Without this, the next frame would run through all the beats before the current time at once.
  syncDesktopBeatCursor(currentDesktopPlaybackTime(performance.now()));
}

function clearDesktopBeatMap(key = '') {
  Object.assign(desktopBeat, { key, map: null, camera: [], pulse: [], events: [], cameraIdx: 0, pulseIdx: 0 });
  Object.assign(desktopBeat, { prevTime: -1, lastTriggerAt: -10, pulseDrive: 0, glowDrive: 0, bassDrive: 0 });
}

function normalizeDesktopBeatMapPayload(packed: any): DesktopBeatMap | null {
  if (!packed || typeof packed !== 'object') return null;
  return {
    cameraBeats: sortDesktopBeatEvents(packed.cameraBeats ?? packed.beats ?? packed.kicks),
    pulseBeats: sortDesktopBeatEvents(packed.pulseBeats ?? packed.kicks),
    partialUntilSec: Number(packed.partialUntilSec) || 0,
  };
}

/**
 * The cursors only step forward through these lists, so the beats must be in order of time. Null
 * entries go before unpacking, which reads fields of whatever has the type 'object', and null has
 * it.
 */
export function sortDesktopBeatEvents(list: unknown) {
  if (!Array.isArray(list)) return [];
  return list
    .filter(beat => beat != null)
    .map(unpackDesktopBeatEvent)
    .filter(({ time }) => Number.isFinite(time) && time >= 0)
    .sort((a, b) => a.time - b.time);
}

/** From a packed row, a record or a bare time. */
function unpackDesktopBeatEvent(beat: any): DesktopBeatEvent {
  // In the flags, 1 means primary and 8 a DJ beat, so 9 is both. A row without flags isn't
  // primary, though a record that doesn't say is. Other fields that are undefined get the record's
  // defaults.
  if (Array.isArray(beat)) {
    const [time, strength, confidence, impact, low, body, snap, combo, flags, mass, sharpness, step] = beat;
    return unpackDesktopBeatEvent({
      ...{ time, strength, confidence, low, body, snap, mass, sharpness, step },
      impact: impact ?? (strength || 0.42),
      combo: combos[combo],
      primary: !!(flags & 1),
      dj: !!(flags & 8),
    });
  }
  if (typeof beat !== 'object') return unpackDesktopBeatEvent({ time: beat });
  const strength = Number(beat.strength ?? 0.42);
  return {
    time: Number(beat.time ?? 0),
    strength,
    confidence: Number(beat.confidence ?? 0.72),
    impact: Number(beat.impact ?? strength),
    low: Number(beat.low ?? 0.62),
    body: Number(beat.body ?? 0.22),
    snap: Number(beat.snap ?? 0.16),
    combo: combos.includes(beat.combo) ? beat.combo : '',
    primary: beat.primary !== false,
    dj: !!beat.dj,
    mass: Number(beat.mass ?? 0.62),
    sharpness: Number(beat.sharpness ?? 0.12),
    step: Number(beat.step ?? 0),
  };
}

/** Goes on from `time`, without the beats before it. */
function syncDesktopBeatCursor(time: number) {
  const t = Number.isFinite(time) ? Math.max(0, time) : 0;
  const firstFrom = (beats: DesktopBeatEvent[], from: number) => {
    const index = beats.findIndex(beat => beat.time >= from);
    return index < 0 ? beats.length : index;
  };
  // Beats only just missed still count: at 30 s the camera goes on with those from 29.96 s, the
  // pulse with those from 29.974 s.
  desktopBeat.cameraIdx = firstFrom(desktopBeat.camera, t - 0.04);
  desktopBeat.pulseIdx = firstFrom(desktopBeat.pulse, t - 0.026);
  // Emptied in place, because the tick that calls this goes on with the same array.
  desktopBeat.events.length = 0;
  desktopBeat.prevTime = t;
  // After a jump back the old time would lie ahead and hold back all but the strongest beats. 0.42
  // s is more than the usual gap of 0.385 s, so an ordinary beat right at `t` isn't held back.
  desktopBeat.lastTriggerAt = t - 0.42;
  desktopBeat.pulseDrive = desktopBeat.glowDrive = desktopBeat.bassDrive = 0;
}

// ---- Each frame ----

/** The levels at `t` seconds of playback, `dt` seconds after the last frame. */
export function tickDesktopBeatMap(t: number, dt: number): DesktopBeatSample {
  const { map, camera, pulse, events, lookahead } = desktopBeat;
  const step = clamp(dt, 0.001, 0.12, 1 / 60);
  // Envelopes are dropped at once, but the drives fade, so a pause doesn't cut them off. `active`
  // stays true as long as there is a map.
  if (!map || !state.playing || state.cinema === false) {
    events.length = 0;
    fadeDrives(step, 0.08, 0.1, 0.14);
    return driveSample();
  }
  // More than 0.55 s in either direction counts as a jump. After a smaller step back the cursors
  // stay, so no beat is taken up twice.
  if (desktopBeat.prevTime >= 0 && Math.abs(t - desktopBeat.prevTime) > 0.55) syncDesktopBeatCursor(t);
  desktopBeat.prevTime = t;
  if (map.partialUntilSec && t > map.partialUntilSec + lookahead + 0.12) {
    fadeDrives(step, 0.1, 0.12, 0.16);
    return driveSample();
  }

  // Camera beats are taken early because their attack comes before the beat; a pulse jumps up at
  // once, so it waits until 0.018 s before. Past the end of a list the time is undefined, the
  // comparison false, and the loop ends.
  while (camera[desktopBeat.cameraIdx]?.time <= t + lookahead) {
    scheduleDesktopBeatCamera(camera[desktopBeat.cameraIdx++]);
  }
  while (pulse[desktopBeat.pulseIdx]?.time <= t + 0.018) triggerDesktopBeatPulse(pulse[desktopBeat.pulseIdx++]);

  // Overlapping beats don't add up: for each level the strongest source wins, be it drive or
  // envelope.
  let { beat, glow, bass } = driveSample();
  for (let i = events.length - 1; i >= 0; i--) {
    const { start, amp, attack, hold, release, low, body, mass } = events[i];
    const local = t - start;
    // A fresh envelope starts less than the lookahead from now, so one further ahead is left over
    // from a small step back in time.
    if (local < -lookahead || local > attack + hold + release + 0.06) {
      events.splice(i, 1);
      continue;
    }
    if (local < 0) continue;
    // Rises on a soft curve, stays at 1 during the hold, then falls fast at first: halfway through
    // the release, 0.5 ** 1.72 or about 0.3 is left.
    let level = 1;
    if (local < attack) level = beatEaseInOut(local / attack);
    else if (local > attack + hold) level = (1 - clamp((local - attack - hold) / release, 0, 1)) ** 1.72;
    beat = Math.max(beat, amp * level * 1.38);
    glow = Math.max(glow, (0.18 + 0.92 * amp + 0.12 * mass) * level);
    bass = Math.max(bass, (0.62 * low + 0.18 * body + 0.18 * amp) * level);
  }
  // Comes after the levels are read, so that a pulse triggered in this frame shows at its full
  // height once.
  fadeDrives(step, 0.08, 0.1, 0.14);
  return { active: true, beat: clamp(beat, 0, 1.35), glow: clamp(glow, 0, 1.45), bass: clamp(bass, 0, 1.2) };
}

function driveSample(): DesktopBeatSample {
  const { map, pulseDrive, glowDrive, bassDrive } = desktopBeat;
  return { active: !!map, beat: pulseDrive, glow: glowDrive, bass: bassDrive };
}

// What is left of each after a second.
function fadeDrives(dt: number, pulse: number, glow: number, bass: number) {
  // The power makes the fade independent of the frame rate: 0.08 a second is a factor of about
  // 0.96 for a sixtieth, and two such steps equal one of a thirtieth.
  desktopBeat.pulseDrive *= pulse ** dt;
  desktopBeat.glowDrive *= glow ** dt;
  desktopBeat.bassDrive *= bass ** dt;
}

function beatEaseInOut(x: number) {
  const t = clamp(x, 0, 1);
  return t * t * (3 - 2 * t);
}

/** Weak beats and those that follow too closely are left out. */
export function scheduleDesktopBeatCamera(beat: Partial<DesktopBeatEvent>) {
  const { time, dj } = beat;
  if (!Number.isFinite(time)) return;
  const strength = clamp(beat.strength, 0, 1, 0.72);
  const confidence = clamp(beat.confidence, 0, 1, 0.72);
  const impact = clamp(beat.impact, 0, 1, strength);
  if (beat.primary === false && impact < 0.64) return;
  if (impact < 0.16 && strength < 0.52) return;
  if (confidence < 0.25 && strength < 0.66) return;
  // A DJ beat waits for about half a step: 0.5 s gives 0.27 s, and no step gives 0.315 s. From a
  // strength of 0.88 on, the gap doesn't matter. Beats that are left out don't restart it.
  const minGap = dj ? clamp(beat.step ? 0.54 * beat.step : 0.315, 0.245, 0.43) : 0.385;
  if (time! - desktopBeat.lastTriggerAt < minGap && strength < 0.88) return;
  desktopBeat.lastTriggerAt = time!;

  const low = clamp(beat.low, 0, 1.4, 0.62);
  const body = clamp(beat.body, 0, 1.2, 0.22);
  const snap = clamp(beat.snap, 0, 1.2, 0.16);
  const mass = clamp(beat.mass ?? 0.72 * low + 0.34 * body + 0.18 * strength, 0, 1, 0.62);
  const sharpness = clamp(beat.sharpness, 0, 1, snap);

  let amp = clamp(0.13 + 0.34 * strength + 0.06 * confidence + 0.15 * mass + 0.04 * snap, 0.08, dj ? 0.88 : 0.72);
  // Without a combo the time decides: in slices of 1/2.7 s, beats in every fourth one count as
  // downbeats. At 1.5 s, 4.05 rounds down to 4, so the factor is 1.12; at 1 s it rounds down to 2
  // and the factor is 1.
  amp *= (0.72 + 0.48 * impact) * comboFactor(beat.combo || (Math.floor(time! * 2.7) % 4 ? '' : 'downbeat'));
  let attack = clamp(0.028 * (1.18 - 0.55 * sharpness), 0.014, 0.038);
  let hold = clamp(0.03 * (0.62 + 0.55 * low + 0.25 * body), 0.014, 0.052);
  let release = clamp(0.185 * (0.76 + 0.56 * mass + 0.18 * body - 0.18 * sharpness), 0.11, 0.255);
  if (dj) {
    amp *= 1.1;
    attack = Math.max(0.01, 0.72 * attack);
    hold = Math.max(0.016, 0.82 * hold);
    release = Math.max(0.116, 1.04 * release);
  }
  const { events } = desktopBeat;
  events.push({ start: time! - attack, amp: Math.min(1, amp), attack, hold, release, low, body, mass });
  if (events.length > 10) events.splice(0, events.length - 10);
}

function comboFactor(combo: string) {
  switch (combo) {
    case 'downbeat':
      return 1.12;
    case 'push':
      return 0.84;
    case 'drop':
      return 0.98;
    case 'rebound':
      return 0.74;
    case 'accent':
      return 1.14;
    default:
      return 1;
  }
}

export function triggerDesktopBeatPulse(beat: Partial<DesktopBeatEvent>) {
  const strength = clamp(beat.strength, 0, 1, 0.42);
  const impact = clamp(beat.impact, 0, 1, strength);
  const low = clamp(beat.low, 0, 1.4, 0.62);
  const body = clamp(beat.body, 0, 1.2, 0.22);
  const lift = { downbeat: 0.08, drop: 0.04 }[beat.combo ?? ''] ?? 0;
  const pulse = beat.dj
    ? Math.min(0.98, 0.12 + 0.5 * strength + 0.28 * impact + 0.7 * lift)
    : Math.min(0.82, 0.14 + 0.46 * strength + 0.18 * impact + 0.08 * body + lift);
  const glow = Math.min(1.16, 0.18 + 0.52 * impact + 0.28 * strength);
  const bass = Math.min(1.08, low * (0.4 + 0.42 * impact) + 0.12 * body);
  // A weak beat never lowers a level that is still high from an earlier one, nor does it add to
  // it.
  desktopBeat.pulseDrive = Math.max(desktopBeat.pulseDrive, pulse);
  desktopBeat.glowDrive = Math.max(desktopBeat.glowDrive, glow);
  desktopBeat.bassDrive = Math.max(desktopBeat.bassDrive, bass);
}
