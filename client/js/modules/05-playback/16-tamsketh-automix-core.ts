// Automix, the part that thinks: whether one queue entry may pass into the next, and when. It plays and shows nothing;
// what it needs of the player comes in as operations.

/** One step of a planned transition. All that a plan holds comes from outside: `tamskethNumber` reads its numbers. */
interface TimelineAction {
  /** Seconds from the exit point, negative before it. */
  t?: number;
  /** "A" plays now, "B" comes next, "AB" means both. */
  deck?: string;
  /** "play" and "crossfade" are performed. */
  op?: string;
  /** Where deck B starts, in seconds. */
  at?: number;
  /** Milliseconds. */
  duration?: number;
}

/** The backend's proposal for two songs. */
interface TransitionPlan {
  ok?: boolean;
  chosen?: {
    evaluation?: { tier?: string; risks?: string[]; score?: number };
    transitionRecipe?: string;
    /** Only goes back with the listener's rating. */
    recipe?: string;
    recipeCandidate?: {
      recipe?: string;
      confidence?: number;
      mixType?: string;
      /** Seconds: the fade's length, and where it begins in either song. */
      fadeSec?: number;
      fadeStartA?: number;
      bFadeStart?: number;
    };
    /** 0..1 */
    mixConfidence?: number;
    mixType?: string;
    score?: number;
    /** Seconds in the current song and in the next. */
    exit?: { time?: number };
    entry?: { time?: number };
    timeline?: TimelineAction[];
  };
}

/** A transition that waits for its moment. Times are seconds. */
interface PendingTransition {
  /** The track start and the queue entries that it was made for. */
  token: number;
  currentIndex: number;
  nextIndex: number;
  fromKey: string;
  toKey: string;

  plan: TransitionPlan;
  timeline: TimelineAction[];
  audioUrl: AutoMixAudioDescriptor | string;
  executionMode: string;
  /** "beatmix" dips deeper in the middle of the fade. */
  mixType: string;
  fadeSec: number;
  /** Where the fade begins in either song; NaN where the plan leaves it open. */
  fadeStartA: number;
  bFadeStart: number;
  entryTime: number;
  exitTime: number;
  /** The current song's position at which deck B starts, still unheard. */
  triggerAt: number;

  /** Deck B, once it's loaded. */
  preparedAudio?: HTMLAudioElement;
  timelineExecution?: TimelineExecution;
}

/** What a preparation is made for; every operation gets it. */
interface PrepareContext {
  token: number;
  currentIndex: number;
  nextIndex: number;
  currentSong?: Song | null;
  nextSong?: Song | null;
  /** How long before the exit point the transition starts where the plan doesn't say: in general, and for "intro-bed". */
  leadSec?: number;
  introBedLeadSec?: number;
}

interface PrepareResult {
  /** What `lastStatus` becomes, or "busy" or "stale": then another run or a reset has the word. */
  status: string;
  pending?: PendingTransition;
  plan?: TransitionPlan | null;
  error?: string;
}

interface AutoMixEngineDeps {
  minMixConfidence?: number;
  getKey?(song: Song): string;
  /** False while a song's beats aren't known. */
  ensureBeatMap?(song: Song, key: string, context: PrepareContext): Promise<boolean>;
  planTransition?(fromKey: string, toKey: string, context: PrepareContext): Promise<TransitionPlan | null>;
  prepareAudioUrl?(song: Song, context: PrepareContext): Promise<AutoMixAudioDescriptor | string | null>;
}

interface AutoMixEngine {
  setEnabled(on: unknown): boolean;
  /** Drops the pending transition and whatever is being prepared. */
  reset(status?: string): void;
  prepare(context: PrepareContext): Promise<PrepareResult>;
  shouldTrigger(context: { token: number; currentIndex: number; currentTime?: number }): boolean;
  consumePending(): PendingTransition | null;
  snapshot(): AutoMixSnapshot;
}

interface AutoMixSnapshot {
  enabled: boolean;
  preparing: boolean;
  lastStatus: string;
  pending: PendingTransition | null;
}

const EXECUTABLE_TIERS = ['magic', 'usable', 'usable_but_not_magic'];
/** The song would be left in the middle of a phrase. */
const HARD_RISKS = ['closed outgoing phrase', 'near closed outgoing phrase'];
const SURE_CROSSFADE_CONFIDENCE = 0.8;

/** The creator of engines; the player has one. */
var TamskethAutoMix = { createTamskethAutoMix };

/** Takes numbers also from text and from JSON's other plain values; the fallback for anything else. */
function tamskethNumber(value: unknown, fallback: number): number {
  const number = value && typeof value === 'object' ? NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

/** How long before the exit point the first action lies; the fallback when none does. */
function tamskethTimelineLead(timeline: TimelineAction[], fallback: number): number {
  const lead = Math.max(0, ...timeline.map(action => -tamskethNumber(action?.t, 0)));
  return lead || fallback;
}

/** Where deck B starts: the timeline's word goes before the plan's. */
function tamskethTimelineEntry(timeline: TimelineAction[], planEntry: number): number {
  const start = timeline.find(action => action?.deck === 'B' && action.op === 'play');
  return Math.max(0, tamskethNumber(start?.at, planEntry));
}

function tamskethPlanRecipe({ chosen }: TransitionPlan): string {
  return String(chosen?.transitionRecipe || chosen?.recipeCandidate?.recipe || '');
}

/** Whether a transition may be heard. The two named recipes are judged by rules of their own. */
function isExecutablePlan(plan: TransitionPlan | null | undefined, minMixConfidence = 0.64): boolean {
  const chosen = plan?.ok === true && plan.chosen;
  if (!chosen) return false;
  // Without an exit point, the song would be left at once.
  if (chosen.exit?.time == null || !Number.isFinite(tamskethNumber(chosen.exit.time, NaN))) return false;

  const recipe = tamskethPlanRecipe(plan);
  const confidence = tamskethNumber(chosen.mixConfidence, tamskethNumber(chosen.recipeCandidate?.confidence, 0));
  if (recipe === 'simple-crossfade') return confidence >= SURE_CROSSFADE_CONFIDENCE;
  const { tier = '', risks } = chosen.evaluation ?? {};
  if (Array.isArray(risks) && risks.some(risk => HARD_RISKS.includes(risk))) return false;
  const fits = recipe === 'anchor-aligned-beatmix' || EXECUTABLE_TIERS.includes(tier);
  return fits && confidence >= minMixConfidence;
}

/** The plan must be executable. */
function pendingTransitionFromPlan(
  plan: TransitionPlan,
  [fromKey, toKey]: string[],
  audioUrl: AutoMixAudioDescriptor | string,
  context: PrepareContext,
): PendingTransition {
  const { exit, entry, timeline: actions, recipeCandidate, mixType } = plan.chosen!;
  const timeline = Array.isArray(actions) ? actions : [];
  const executionMode = tamskethPlanRecipe(plan) || 'filtered-pickup';
  const shortLead = tamskethNumber(context.leadSec, 1);
  const usualLead = executionMode === 'intro-bed' ? tamskethNumber(context.introBedLeadSec, shortLead) : shortLead;
  const exitTime = tamskethNumber(exit?.time, NaN);
  return {
    token: context.token,
    currentIndex: context.currentIndex,
    nextIndex: context.nextIndex,
    fromKey,
    toKey,
    plan,
    timeline,
    audioUrl,
    executionMode,
    mixType: String(mixType || recipeCandidate?.mixType || ''),
    fadeSec: tamskethNumber(recipeCandidate?.fadeSec, 0),
    fadeStartA: tamskethNumber(recipeCandidate?.fadeStartA, NaN),
    bFadeStart: tamskethNumber(recipeCandidate?.bFadeStart, NaN),
    entryTime: tamskethTimelineEntry(timeline, Math.max(0, tamskethNumber(entry?.time, 0))),
    exitTime,
    triggerAt: Math.max(0, exitTime - tamskethTimelineLead(timeline, usualLead)),
  };
}

function createTamskethAutoMix(deps: AutoMixEngineDeps = {}): AutoMixEngine {
  let enabled = false;
  let preparing = false;
  let pending: PendingTransition | null = null;
  let lastStatus = 'idle';
  // Raised by every reset and every run: a run that finds it changed has been overtaken.
  let serial = 0;

  const reset = (status = 'idle') => {
    serial++;
    preparing = false;
    pending = null;
    lastStatus = status || 'idle';
  };
  const giveUp = (status: string, more: Partial<PrepareResult> = {}): PrepareResult => {
    reset(status);
    return { status, ...more };
  };

  const prepare = async (context: PrepareContext): Promise<PrepareResult> => {
    if (!enabled) return { status: 'disabled' };
    if (preparing) return { status: 'busy' };
    const { currentSong, nextSong } = context;
    if (!currentSong || !nextSong) return giveUp('missing-queue');
    const songs = [currentSong, nextSong];
    const keys = songs.map(song => deps.getKey?.(song) ?? (song as { key?: string }).key ?? '');
    if (!keys[0] || !keys[1] || keys[0] === keys[1]) return giveUp('missing-key');

    const run = ++serial;
    const stale: PrepareResult = { status: 'stale' };
    preparing = true;
    lastStatus = 'preparing';
    try {
      if (deps.ensureBeatMap) {
        for (const [i, song] of songs.entries()) {
          const known = await deps.ensureBeatMap(song, keys[i], context);
          if (run !== serial) return stale;
          if (!known) return giveUp('waiting-beatmap');
        }
      }
      if (!deps.planTransition) throw new Error('PLAN_TRANSITION_REQUIRED');
      const plan = await deps.planTransition(keys[0], keys[1], context);
      if (run !== serial) return stale;
      if (!plan || !isExecutablePlan(plan, deps.minMixConfidence)) return giveUp('fallback', { plan: plan ?? null });

      const audioUrl = await deps.prepareAudioUrl?.(nextSong, context);
      if (run !== serial) return stale;
      if (!audioUrl) return giveUp('missing-audio', { plan });

      pending = pendingTransitionFromPlan(plan, keys, audioUrl, context);
      lastStatus = 'ready';
      return { status: 'ready', pending };
    } catch (error: any) {
      return run === serial ? giveUp('error', { error: error?.message || String(error) }) : stale;
    } finally {
      if (run === serial) preparing = false;
    }
  };

  return {
    setEnabled(on) {
      enabled = !!on;
      if (!enabled) reset('disabled');
      return enabled;
    },
    reset,
    prepare,
    shouldTrigger({ token, currentIndex, currentTime }) {
      if (!enabled || !pending || pending.token !== token || pending.currentIndex !== currentIndex) return false;
      return tamskethNumber(currentTime, 0) >= pending.triggerAt;
    },
    consumePending() {
      const taken = pending;
      pending = null;
      if (taken) lastStatus = 'consumed';
      return taken;
    },
    snapshot: () => ({ enabled, preparing, lastStatus, pending }),
  };
}
