// A frame gate lets an updater run less often than the display draws, and hands it the time gathered since its last run.

interface FrameGate {
  readonly name: string;
  /** Taken when a frame gives no valid target. */
  readonly defaultFps: number;
  /** 0 runs in every frame. */
  targetFps: number;
  /** Milliseconds of the page's clock; 0 for never. */
  lastRunAt: number;
  pendingDt: number;
  runs: number;
  skips: number;
  lastDt: number;
  lastReason: string;
  /** The probe's counters, named once. */
  readonly runsCounter: string;
  readonly skipsCounter: string;
}

/** Longer steps would make animations jump. */
const MAX_GATED_STEP_SEC = 0.18;

/** A rate of 0 runs in every frame. */
function createFrameGate(name = 'frame-gate', defaultFps?: number): FrameGate {
  const fps = Math.max(0, Number(defaultFps) || 0);
  return {
    name,
    defaultFps: fps,
    targetFps: fps,
    lastRunAt: 0,
    pendingDt: 0,
    runs: 0,
    skips: 0,
    lastDt: 0,
    lastReason: '',
    runsCounter: `frameGate.${name}.runs`,
    skipsCounter: `frameGate.${name}.skipped`,
  };
}

/** The step in seconds for the updater behind the gate, 0 when it must not run in this frame. */
function consumeFrameGate(
  gate: FrameGate | null | undefined,
  now: number,
  dt: number,
  fps?: number,
  force = false,
  label = '',
) {
  const frameDt = Math.max(0, dt || 0);
  if (!gate) return frameDt;
  const time = now || performance.now();
  gate.targetFps = fps !== undefined && Number.isFinite(fps) && fps >= 0 ? fps : gate.defaultFps;
  gate.pendingDt += frameDt;
  if (label) gate.lastReason = label;

  const due = force || !gate.targetFps || !gate.lastRunAt || time - gate.lastRunAt >= 1000 / gate.targetFps;
  if (!due) {
    gate.skips++;
    PerfProbe?.count(gate.skipsCounter);
    return 0;
  }
  gate.lastDt = Math.min(gate.pendingDt, MAX_GATED_STEP_SEC);
  gate.pendingDt = 0;
  gate.lastRunAt = time;
  gate.runs++;
  PerfProbe?.count(gate.runsCounter);
  return gate.lastDt;
}

/** The time before counts for nothing: after a pause, the next step is a short one. */
function resetFrameGate(gate: FrameGate, now = performance.now()) {
  gate.lastRunAt = now;
  gate.pendingDt = 0;
  gate.lastDt = 0;
  gate.lastReason = 'reset';
}

/** For the diagnostics. */
function collectFrameGateSnapshot(gates?: Record<string, FrameGate | null>) {
  const snapshot: Record<string, object> = {};
  for (const [key, gate] of Object.entries(gates ?? {})) {
    if (!gate) continue;
    const { name, targetFps, runs, skips, lastReason } = gate;
    snapshot[key] = {
      name,
      targetFps,
      runs,
      skips,
      lastDt: roundTo(gate.lastDt, 4),
      pendingDt: roundTo(gate.pendingDt, 4),
      lastReason,
    };
  }
  return snapshot;
}
