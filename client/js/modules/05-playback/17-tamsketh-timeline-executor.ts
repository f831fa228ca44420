// Reduces a planned transition's timeline to what the player performs: where deck B starts, and when and how long the
// decks cross.

interface TimelineExecution {
  /** Deck B's position when it starts, in seconds. */
  bStart: number;
  /** Counted from the transition's start. Both are 0 when the timeline has no crossfade. */
  fadeStartDelayMs: number;
  fadeDurationMs: number;
}

const TIMELINE_LEAD_SECONDS = 2.8;
const SHORTEST_TIMELINE_FADE_MS = 320;

var TamskethTimelineExecutor = { buildTamskethTimelineExecution };

function buildTamskethTimelineExecution({
  timeline,
  entryTime,
  executionMode,
}: {
  timeline?: TimelineAction[] | null;
  entryTime?: number;
  executionMode?: string;
} = {}): TimelineExecution {
  const entry = Math.max(0, tamskethNumber(entryTime, 0));
  const actions = Array.isArray(timeline) ? timeline : [];
  const toMillis = (seconds: number) => Math.round(seconds * 1000) / 1000;
  if (!actions.length) {
    // Deck B runs up to its entry: the further in that lies, the longer.
    const runUp =
      executionMode === 'intro-bed' ? clampRange(entry * 0.7, 2.2, 5.2) : clampRange(entry * 0.45, 0.8, 2.4);
    return { bStart: toMillis(Math.max(0, entry - runUp)), fadeStartDelayMs: 0, fadeDurationMs: 0 };
  }

  const lead = toMillis(tamskethTimelineLead(actions, TIMELINE_LEAD_SECONDS));
  const fades = actions
    .filter(action => action?.op === 'crossfade')
    .map(({ t, duration }) => {
      const seconds = tamskethNumber(t, 0);
      return {
        t: toMillis(seconds),
        delay: Math.max(0, Math.round((seconds + lead) * 1000)),
        duration: Math.max(SHORTEST_TIMELINE_FADE_MS, Math.round(tamskethNumber(duration, 0))),
      };
    })
    .sort((a, b) => a.delay - b.delay || a.t - b.t);
  return {
    bStart: toMillis(tamskethTimelineEntry(actions, entry)),
    fadeStartDelayMs: fades[0]?.delay ?? 0,
    fadeDurationMs: fades[0]?.duration ?? 0,
  };
}
