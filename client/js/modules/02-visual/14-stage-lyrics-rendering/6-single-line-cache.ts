// Where lines show one at a time, each is a mesh of its own, as a song's title is. The next ones are built ahead, one after
// the other in short slices, and wait here, hidden, under their prepared keys.

interface StageLyricSingleLineItem {
  targetIndex: number;
  payload: StageLyricPayload;
  build: LyricMeshBuildState | null;
  /** When the build began, and when its last slice ended. */
  startedAt: number;
  slicedAt: number;
  /** Null until it's built. */
  mesh: LyricMesh | null;
  /** Until the build begins or goes on. */
  timer: number;
  /** When that timer ends on the stage clock. */
  dueAt: number;
}

const STAGE_LYRIC_LINES_AHEAD = 6;
/** The frames of a line look ahead this often. */
const STAGE_LYRIC_LOOK_AHEAD_PAUSE_MS = 100;
/** Between two slices, and before a line looks again whether another one's build is over. */
const STAGE_LYRIC_LINE_SLICE_PAUSE_MS = 10;

var stageLyricSingleLinePrewarm = {
  items: {} as Record<string, StageLyricSingleLineItem>,
  /** Their keys, oldest first. */
  order: [] as string[],
  /** Room for the shown line, those ahead of it, and a few passed over. */
  max: 10,
};
var stageLyricLookedAheadAt = 0;
/** What a line takes at most that the stage waits for: a bit more than the last one took. */
var stageLyricSingleLineBuildSeconds = 0;

// ---- The cache ----

function clearStageLyricSingleLinePrewarmItem(key: string): void {
  const { items, order } = stageLyricSingleLinePrewarm;
  const item = items[key];
  if (!item) return;
  clearTimeout(item.timer);
  if (item.build) cancelCooperativeLyricMeshBuild(item.build);
  disposeLyricMesh(item.mesh);
  delete items[key];
  order.splice(order.indexOf(key), 1);
}

/** Frees all lines that are ready. */
function clearStageLyricSingleLinePrewarmCache(): void {
  const { order } = stageLyricSingleLinePrewarm;
  while (order.length) clearStageLyricSingleLinePrewarmItem(order[0]);
}

function trimStageLyricSingleLinePrewarmCache(): void {
  const { order, max } = stageLyricSingleLinePrewarm;
  while (order.length > Math.max(1, max || 4)) clearStageLyricSingleLinePrewarmItem(order[0]);
}

/** Whether the line waits ready. */
function stageLyricSingleLinePrewarmCanServePayload(payload?: StageLyricPayload | null): boolean {
  const { items } = stageLyricSingleLinePrewarm;
  return stageLyricPayloadIsSingleLine(payload) && !!items[stageLyricPreparedKey(payload)]?.mesh;
}

/** Hands the line's mesh over; null when it isn't ready. */
function takeStageLyricSingleLinePrewarmMesh(payload?: StageLyricPayload | null): LyricMesh | null {
  const key = stageLyricPreparedKey(payload);
  const item = stageLyricSingleLinePrewarm.items[key];
  if (!item?.mesh) return null;
  const { mesh } = item;
  item.mesh = null;
  clearStageLyricSingleLinePrewarmItem(key);
  return mesh;
}

// ---- Lines ahead ----

/** The first line with text after this one, or -1. */
function stageLyricSingleLineNextIndex(index: number): number {
  if (stageLyricMultiLineWarmupLoad()) return -1;
  for (let i = Math.max(0, Math.round(index)) + 1; i < lyricsLines.length; i++) {
    if (lyricLineDisplayTextAt(i)) return i;
  }
  return -1;
}

function stageLyricSingleLineUpcomingIndexes(index: number, count = 0): number[] {
  const wanted = Math.max(1, count || 4);
  const ahead: number[] = [];
  let next = stageLyricSingleLineNextIndex(index);
  while (next >= 0 && ahead.length < wanted) {
    ahead.push(next);
    next = stageLyricSingleLineNextIndex(next);
  }
  return ahead;
}

/** Whether nothing is left to do for the line. */
function stageLyricSingleLineIndexPrewarmReady(index: number): boolean {
  if (index < 0) return true;
  const payload = buildStageLyricDisplayPayload(index);
  if (stageLyricSingleLinePrewarmCanServePayload(payload)) return true;
  return stageLyricPrewarm.targetIndex === index && stageLyricPrewarmCanServePayload(payload);
}

// ---- Building ahead ----

/** Prepares a line that comes later. */
function scheduleStageLyricSingleLineCachePrewarm(index: number, _label?: string, delay = 0): void {
  if (!stageLyricsWanted()) return;
  const payload = buildStageLyricDisplayPayload(index);
  if (!payload || !stageLyricPayloadIsSingleLine(payload) || stageLyricPrewarmCanServePayload(payload)) return;
  scheduleStageLyricSingleLineItem(payload, index, Math.max(0, delay));
}

/**
 * Whether to wait for the title's mesh: the first call has it built between frames. Where the stage is empty and nothing
 * is on its way there, the title is to be built and shown at once.
 */
function stageLyricTitleIsAwaited(title: string): boolean {
  const payload = normalizeStageLyricPayload(title)!;
  const item = stageLyricSingleLinePrewarm.items[stageLyricPreparedKey(payload)];
  if (item) return !item.mesh;
  if (!stageLyrics.current && !stageLyricPrewarm.mesh && !stageLyricWarmupPending()) return false;
  scheduleStageLyricSingleLineItem(payload, STAGE_LYRIC_INTRO, 0);
  return true;
}

function scheduleStageLyricSingleLineItem(payload: StageLyricPayload, targetIndex: number, wait: number): void {
  const { items, order } = stageLyricSingleLinePrewarm;
  const key = stageLyricPreparedKey(payload);
  let item = items[key];
  if (item?.timer && !isSoonerStageLyricRequest(stageLyricNowMs() + wait, item.dueAt)) return;
  if (!item) {
    item = items[key] = {
      targetIndex,
      payload,
      build: null,
      startedAt: 0,
      slicedAt: 0,
      mesh: null,
      timer: 0,
      dueAt: 0,
    };
    order.push(key);
  }
  startStageLyricSingleLineTimer(key, item, wait);
  trimStageLyricSingleLinePrewarmCache();
}

function startStageLyricSingleLineTimer(key: string, item: StageLyricSingleLineItem, wait: number): void {
  clearTimeout(item.timer);
  item.dueAt = stageLyricNowMs() + wait;
  item.timer = setTimeout(() => {
    item.timer = item.dueAt = 0;
    buildStageLyricSingleLineItem(key, item);
  }, wait);
}

/** Runs one slice of the item's build. */
function buildStageLyricSingleLineItem(key: string, item: StageLyricSingleLineItem): void {
  if (!stageLyricsWanted()) {
    clearStageLyricSingleLinePrewarmItem(key);
    return;
  }
  // The slot may have prepared the line meanwhile.
  if (!item.build && stageLyricPrewarmCanServePayload(item.payload)) return;
  const now = stageLyricNowMs();
  try {
    if (item.build?.rowState?.done) {
      item.mesh = finishCooperativeLyricMeshBuild(item.build)!;
      item.build = null;
      hidePreparedStageLyricMesh(item.mesh);
      if (stageLyricLineIsLate()) stageLyricSingleLineBuildSeconds = (1.3 * (now - item.startedAt)) / 1000;
      return;
    }
    if (!item.build && isStageLyricSingleLineNext(item)) {
      item.build = beginCooperativeLyricMeshBuild(item.payload);
      item.startedAt = item.slicedAt = now;
    }
    if (item.build) {
      runStageLyricBuildPhases(item.build, stageLyricSliceMs(STAGE_LYRIC_LINE_PHASES_MS, now - item.slicedAt));
      item.slicedAt = stageLyricNowMs();
    }
    startStageLyricSingleLineTimer(key, item, STAGE_LYRIC_LINE_SLICE_PAUSE_MS);
  } catch {
    clearStageLyricSingleLinePrewarmItem(key); // the next request begins anew
  }
}

/** The line that will be sung when a build that begins now is over. */
function stageLyricSingleLineInReach(): number {
  const seconds = stageLyricPlaybackSeconds() + stageLyricSingleLineBuildSeconds;
  return findStageLyricIndexAtTime(getAdjustedLyricPlaybackTime(seconds));
}

/**
 * Lines are built one at a time, the nearest first. Those that would be over before they're ready wait until nothing else
 * does: a slow machine that began with them would run after the song for good.
 */
function isStageLyricSingleLineNext(item: StageLyricSingleLineItem): boolean {
  const inReach = stageLyricSingleLineInReach();
  const rank = ({ targetIndex }: StageLyricSingleLineItem) =>
    inReach >= 0 && targetIndex < inReach ? lyricsLines.length + targetIndex : targetIndex;
  return Object.values(stageLyricSingleLinePrewarm.items).every(
    other => other === item || (!other.build && (!other.timer || rank(other) > rank(item))),
  );
}

/**
 * Makes room for the lines after `from`: else these would push out each other's builds. The due line stays, and what's
 * ready for later.
 */
function dropUnwantedStageLyricSingleLines(due: number, from: number): void {
  const wanted = [due, ...stageLyricSingleLineUpcomingIndexes(from, STAGE_LYRIC_LINES_AHEAD)];
  const last = wanted.at(-1)!;
  for (const [key, { targetIndex, mesh, build }] of Object.entries(stageLyricSingleLinePrewarm.items)) {
    const isReady = mesh && targetIndex >= due && targetIndex <= last;
    if (!build && !isReady && !wanted.includes(targetIndex)) clearStageLyricSingleLinePrewarmItem(key);
  }
}

/** The lines ahead are checked now and then, not in every frame. */
function stageLyricLookAheadIsDue(): boolean {
  return stageLyricNowMs() - stageLyricLookedAheadAt >= STAGE_LYRIC_LOOK_AHEAD_PAUSE_MS;
}

/** In ms, for the line at place `slot` ahead: a close one at once, the others spread over the coming frames. */
function stageLyricSingleLinePrewarmDelay(
  currentIndex: number,
  targetIndex: number,
  lyricTime: number,
  slot: number,
): number {
  const now = lyricTime || lyricsLines[currentIndex]?.t || 0;
  const secondsLeft = Math.max(0, (lyricsLines[targetIndex]?.t ?? now) - now);
  if (slot <= 0) return secondsLeft > 2 ? 32 : secondsLeft > 1 ? 8 : 0;
  if (secondsLeft < 1.2) return slot * 18;
  if (secondsLeft < 2.4) return 36 + slot * 34;
  return Math.min(180, 52 + slot * 46);
}

/** Keeps the lines after the shown one ready. */
function scheduleStageLyricSingleLineNextPrewarm(currentIndex: number, lyricTime: number, label?: string): void {
  if (!fx.particleLyrics) return;
  stageLyricLookedAheadAt = stageLyricNowMs();
  stageLyricSingleLineUpcomingIndexes(currentIndex, STAGE_LYRIC_LINES_AHEAD).forEach((index, i) => {
    if (stageLyricSingleLineIndexPrewarmReady(index)) return;
    const delay = stageLyricSingleLinePrewarmDelay(currentIndex, index, lyricTime, i);
    scheduleStageLyricSingleLineCachePrewarm(index, label, delay);
  });
}

/** Prepares the line to begin with, and those after it. */
function scheduleStageLyricSingleLineBootstrapPrewarm(label?: string, delay = 0): void {
  const first = fx.particleLyrics ? stageLyricSingleLineBootstrapIndex() : -1;
  if (first < 0) return;
  const wait = Math.max(0, delay);
  const { targetIndex, mesh } = stageLyricPrewarm;
  const covered = targetIndex === first && (stageLyricPrewarmUnderWay() || mesh);
  if (!covered && !stageLyricSingleLineIndexPrewarmReady(first)) {
    scheduleStageLyricSingleLineCachePrewarm(first, label, Math.min(wait, 8));
  }
  stageLyricSingleLineUpcomingIndexes(first, STAGE_LYRIC_LINES_AHEAD).forEach((index, i) => {
    if (stageLyricSingleLineIndexPrewarmReady(index)) return;
    scheduleStageLyricSingleLineCachePrewarm(index, label, Math.min(96, wait + 8 + i * 18));
  });
}
