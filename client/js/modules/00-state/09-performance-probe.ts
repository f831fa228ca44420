// A recorder of named costs and counters for the diagnostics; nothing in the player decides anything from it.

/** The render state of the main loop, as seen from here. */
const PERF_RENDER_FIELDS = [
  'mode',
  'fps',
  'frames',
  'skipped',
  'longFrames',
  'targetFps',
  'displayHz',
  'adaptiveDivisor',
  'adaptiveKind',
  'adaptivePressure',
  'adaptiveFrameCostMs',
  'foregroundFpsMode',
  'interactionBoost',
  'lastRenderAt',
  'lastSampleAt',
] as const;

/** `begin(name)` gives a function that ends the measurement; `mark` takes ms that are known already. */
var PerfProbe = (() => {
  const MAX_SAMPLES = 90;
  const MAX_TOP_METRICS = 24;
  const SUMMARY_SAMPLES = 18;

  // The totals cover everything since the last reset, while `samples` holds just the newest 90
  // costs.
  interface Metric {
    name: string;
    count: number;
    totalMs: number;
    avgMs: number;
    maxMs: number;
    lastMs: number;
    samples: number[];
  }

  const now = () => performance.now();
  const startedAt = now();
  // Handed out on the probe, so `enabled` can be switched there. While it's off, `mark` and
  // `count` record nothing, but what was gathered stays readable.
  const state = {
    version: 'foreground-cpu-phase-a',
    enabled: true,
    startedAt,
    lastResetAt: startedAt,
    renderState: null as RenderPerfState | null,
    metrics: new Map<string, Metric>(),
    counters: new Map<string, number>(),
  };

  const mark = (name: string, costMs: number) => {
    // A refused cost returns before the lookup, so it leaves no empty metric behind.
    if (!state.enabled || !Number.isFinite(costMs) || costMs < 0) return null;
    const key = String(name || 'unknown');
    let metric = state.metrics.get(key);
    if (!metric) {
      metric = { name: key, count: 0, totalMs: 0, avgMs: 0, maxMs: 0, lastMs: 0, samples: [] };
      state.metrics.set(key, metric);
    }
    metric.count++;
    metric.totalMs += costMs;
    metric.lastMs = costMs;
    metric.maxMs = Math.max(metric.maxMs, costMs);
    metric.avgMs = metric.totalMs / metric.count;
    // Makes room before the push, so the list never exceeds 90. After 100 marks `count` is 100 and
    // the first 10 samples are gone.
    if (metric.samples.length === MAX_SAMPLES) metric.samples.shift();
    // Rounded here only; the totals keep full precision, so rounding errors don't add up.
    metric.samples.push(roundTo(costMs, 3));
    return metric;
  };

  // Without a start it measures from the zero of the page's clock.
  const markSince = (name: string, start?: number) => mark(name, now() - (start || 0));

  // The start lives in the returned function, so measurements of the same name may overlap.
  // Calling that function twice marks twice.
  const begin = (name: string) => {
    const start = now();
    return () => markSince(name, start);
  };

  // A throwing `fn` is still measured, and its error goes on to the caller. For an async `fn` the
  // time ends when it returns its promise, not when that settles.
  const measure = <T>(name: string, fn: () => T): T => {
    const start = now();
    try {
      return fn();
    } finally {
      markSince(name, start);
    }
  };

  const count = (name: string, amount = 1) => {
    if (!state.enabled) return 0;
    const key = String(name || 'unknown');
    // An amount that isn't finite counts as 1, so one bad value can't turn the counter into NaN
    // for good.
    const total = (state.counters.get(key) ?? 0) + (Number.isFinite(amount) ? amount : 1);
    state.counters.set(key, total);
    return total;
  };

  const rounded = ({ count, totalMs, avgMs, maxMs, lastMs }: Metric) => ({
    count,
    totalMs: roundTo(totalMs, 3),
    avgMs: roundTo(avgMs, 3),
    maxMs: roundTo(maxMs, 3),
    lastMs: roundTo(lastMs, 3),
  });

  const summary = () => {
    const { renderState, metrics, counters } = state;
    // The two times come after the spread so that their rounded values replace the raw ones.
    const render = renderState && {
      ...Object.fromEntries(PERF_RENDER_FIELDS.map(field => [field, renderState[field]])),
      lastRenderAt: roundTo(renderState.lastRenderAt, 2),
      lastSampleAt: roundTo(renderState.lastSampleAt, 2),
    };
    // Sorts a copy by total cost: 1000 runs of 0.2 ms (200 ms) rank above a single run of 50 ms.
    const byTotal = [...metrics.values()].sort((a, b) => b.totalMs - a.totalMs);
    return {
      version: state.version,
      enabled: state.enabled,
      uptimeMs: roundTo(now() - state.startedAt, 1),
      sinceResetMs: roundTo(now() - state.lastResetAt, 1),
      render,
      counters: Object.fromEntries(counters),
      topByTotal: byTotal.slice(0, MAX_TOP_METRICS).map(metric => ({ name: metric.name, ...rounded(metric) })),
      metrics: Object.fromEntries(
        [...metrics].map(([name, metric]) => [
          name,
          { ...rounded(metric), samples: metric.samples.slice(-SUMMARY_SAMPLES) },
        ]),
      ),
    };
  };

  const snapshot = () => {
    try {
      return { ...summary(), runtimeSnapshot: collectRuntimePerfSnapshot() };
    } catch (error: any) {
      // Reached, for example, while there's no renderer yet; the probe's own figures still come
      // through.
      return { ...summary(), runtimeSnapshotError: String(error?.message || error) };
    }
  };

  // `startedAt` and the registered render state survive, so `uptimeMs` runs on while
  // `sinceResetMs` starts again.
  const reset = () => {
    state.metrics.clear();
    state.counters.clear();
    state.lastResetAt = now();
    return summary();
  };

  // Readers find the render state's fields on the probe itself, too.
  const registerRenderState = (renderState: RenderPerfState) => {
    state.renderState = renderState;
    for (const field of PERF_RENDER_FIELDS) {
      // Without `configurable`, registering a second render state would throw here. The accessors
      // aren't enumerable, so listing the probe's keys doesn't show them.
      Object.defineProperty(probe, field, {
        configurable: true,
        get: () => renderState[field],
        // Writes go through to the render state; the probe holds no copy that could drift from it.
        set: value => ((renderState as any)[field] = value),
      });
    }
    return probe;
  };

  const probe = {
    version: state.version,
    state,
    now,
    mark,
    markSince,
    begin,
    measure,
    count,
    summary,
    snapshot,
    reset,
    registerRenderState,
  };
  return probe;
})();

var __vorlanePerf = PerfProbe;
