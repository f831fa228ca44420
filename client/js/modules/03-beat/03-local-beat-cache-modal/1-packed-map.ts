// The form in which a beat map leaves memory: plain JSON whose beats are rows of twelve numbers. The key-value storage,
// the backend's cache and the lyrics window read it, so its layout is fixed.

/**
 * time, strength, confidence, impact, low, body, snap, position in `LOCAL_BEAT_COMBOS`, flags (see
 * `packLocalBeatEvent`), mass, sharpness, step
 */
type PackedBeatRow = number[];

interface PackedBeatMap {
  v: 1;
  duration: number;
  gridStep: number;
  sectionSteps: number[];
  tempoSource: string;
  visualBeatCount: number;
  analyzedAt: number;
  partial: boolean;
  partialUntilSec: number;
  cameraBeats: PackedBeatRow[];
  pulseBeats: PackedBeatRow[];
}

/** To a thousandth, or to 1 / `scale`. What isn't a number becomes 0. */
function localBeatRound(value: unknown, scale?: number): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.round(number * (scale || 1000)) / (scale || 1000) : 0;
}

function packLocalBeatEvent(event?: BeatEntry | null): PackedBeatRow {
  const beat: Partial<BeatEvent> = typeof event === 'number' ? { time: event } : (event ?? {});
  const flags =
    (beat.primary !== false ? 1 : 0) |
    (beat.camera !== false ? 2 : 0) |
    (beat.pulse !== false ? 4 : 0) |
    (beat.dj ? 8 : 0) |
    (beat.grid ? 16 : 0) |
    (beat.kickOnly ? 32 : 0);
  return [
    localBeatRound(beat.time ?? 0),
    localBeatRound(beat.strength ?? 0.42),
    localBeatRound(beat.confidence ?? 0.72),
    localBeatRound(beat.impact ?? beat.strength ?? 0.42),
    localBeatRound(beat.low ?? 0.62),
    localBeatRound(beat.body ?? 0.22),
    localBeatRound(beat.snap ?? 0.16),
    Math.max(0, LOCAL_BEAT_COMBOS.indexOf(beat.combo ?? '')),
    flags,
    localBeatRound(beat.mass ?? 0.62),
    localBeatRound(beat.sharpness ?? 0.12),
    localBeatRound(beat.step ?? 0),
  ];
}

/** Only rows need unpacking: bare times and records stay as they are. */
function unpackLocalBeatEvent(row: any): BeatEntry {
  if (!Array.isArray(row)) return row;
  const [time, strength, confidence, impact, low, body, snap, combo, flags, mass, sharpness, step] = row;
  return {
    time: Number(time) || 0,
    strength: strength ?? 0.42,
    confidence: confidence ?? 0.72,
    impact: impact ?? (strength || 0.42),
    low: low ?? 0.62,
    body: body ?? 0.22,
    snap: snap ?? 0.16,
    combo: LOCAL_BEAT_COMBOS[combo] ?? '',
    // A missing flag was packed as set, so what is missing here was never one.
    primary: !!(flags & 1),
    camera: !!(flags & 2),
    pulse: !!(flags & 4),
    dj: !!(flags & 8),
    grid: !!(flags & 16),
    kickOnly: !!(flags & 32),
    mass: mass ?? 0.62,
    sharpness: sharpness ?? 0.12,
    step: step ?? 0,
  };
}

/** The form in which maps are stored and sent to the lyrics window. */
function packLocalBeatMap(map?: BeatMap | null): PackedBeatMap | null {
  if (!map) return null;
  const cameraBeats = cameraBeatList(map).map(packLocalBeatEvent);
  return {
    v: 1,
    duration: localBeatRound(map.duration),
    gridStep: localBeatRound(map.gridStep),
    sectionSteps: (map.sectionSteps ?? []).map(step => localBeatRound(step)),
    tempoSource: map.tempoSource || 'local',
    visualBeatCount: map.visualBeatCount || cameraBeats.length,
    analyzedAt: map.analyzedAt || Date.now(),
    partial: !!map.partial,
    partialUntilSec: map.partialUntilSec ?? 0,
    cameraBeats,
    pulseBeats: pulseBeatList(map).map(packLocalBeatEvent),
  };
}

/** Throws for a list that holds nothing where a beat should be. */
function unpackLocalBeatMap(stored?: any): BeatMap | null {
  if (!stored) return null;
  if (stored.v && stored.v !== 1 && stored.v !== 2) return stored;
  const unpack = (rows?: unknown[]) =>
    (rows ?? []).map(row => {
      if (row == null) throw new TypeError('unreadable beat map');
      return unpackLocalBeatEvent(row);
    });
  const cameraBeats = unpack(stored.cameraBeats);
  return {
    kicks: cameraBeats.map(beat => (typeof beat === 'number' ? beat : beat.time)),
    beats: cameraBeats,
    cameraBeats,
    pulseBeats: unpack(stored.pulseBeats),
    gridStep: stored.gridStep || 0,
    sectionSteps: stored.sectionSteps ?? [],
    tempoSource: stored.tempoSource || 'local',
    duration: stored.duration || 0,
    visualBeatCount: stored.visualBeatCount || cameraBeats.length,
    analyzedAt: stored.analyzedAt || Date.now(),
    partial: !!stored.partial,
    partialUntilSec: stored.partialUntilSec ?? 0,
  };
}
