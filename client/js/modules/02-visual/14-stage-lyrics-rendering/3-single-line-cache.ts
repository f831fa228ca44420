// Where lines show one at a time, each is a mesh of its own. The next ones are built ahead, each in a timer of its own,
// and wait here, hidden, under their prepared keys.

interface StageLyricSingleLineItem {
  // Null until it's built.
  mesh: LyricMesh | null;
  timer: number;
  // When that timer ends on the stage clock.
  dueAt: number;
}

const STAGE_LYRIC_LINES_AHEAD = 6;
// The frames of one line look ahead this often.
const STAGE_LYRIC_LOOK_AHEAD_PAUSE_MS = 100;
// No two lines are built in the same frame.
const STAGE_LYRIC_LINE_BUILD_PAUSE_MS = 17;

// Oldest first. `max` leaves room for the shown line, those ahead of it, and a few passed over.
var stageLyricSingleLinePrewarm = { items: new Map<string, StageLyricSingleLineItem>(), max: 10 };
// The last look ahead: when, and from which line.
var stageLyricLookAheadAt = 0;
var stageLyricLookAheadFrom = -1;
var stageLyricSingleLineBuiltAt = 0;

// ---- The cache ----

function clearStageLyricSingleLinePrewarmItem(key: string): void {
  const { items } = stageLyricSingleLinePrewarm;
  const item = items.get(key);
  if (!item) return;
  clearTimeout(item.timer);
  disposeLyricMesh(item.mesh);
  items.delete(key);
}

function clearStageLyricSingleLinePrewarmCache(): void {
  for (const key of stageLyricSingleLinePrewarm.items.keys()) clearStageLyricSingleLinePrewarmItem(key);
  stageLyricLookAheadFrom = -1;
}

function trimStageLyricSingleLinePrewarmCache(): void {
  const { items, max } = stageLyricSingleLinePrewarm;
  for (const key of items.keys()) {
    if (items.size <= max) return;
    clearStageLyricSingleLinePrewarmItem(key);
  }
}

function stageLyricSingleLinePrewarmCanServePayload(payload?: StageLyricPayload | null): boolean {
  const { items } = stageLyricSingleLinePrewarm;
  return stageLyricPayloadIsSingleLine(payload) && !!items.get(stageLyricPreparedKey(payload))?.mesh;
}

function takeStageLyricSingleLinePrewarmMesh(payload?: StageLyricPayload | null): LyricMesh | null {
  if (!stageLyricPayloadIsSingleLine(payload)) return null;
  const key = stageLyricPreparedKey(payload);
  const mesh = stageLyricSingleLinePrewarm.items.get(key)?.mesh;
  if (!mesh) return null;
  stageLyricSingleLinePrewarm.items.delete(key);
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

function stageLyricSingleLineUpcomingIndexes(index: number, count = 4): number[] {
  const ahead: number[] = [];
  for (let next = stageLyricSingleLineNextIndex(index); next >= 0 && ahead.length < count;) {
    ahead.push(next);
    next = stageLyricSingleLineNextIndex(next);
  }
  return ahead;
}

function stageLyricSingleLineIndexPrewarmReady(index: number): boolean {
  if (index < 0) return true;
  const payload = buildStageLyricDisplayPayload(index);
  if (stageLyricSingleLinePrewarmCanServePayload(payload)) return true;
  return stageLyricPrewarm.targetIndex === index && stageLyricPrewarmCanServePayload(payload);
}

// ---- Building ahead ----

function scheduleStageLyricSingleLineCachePrewarm(index: number, _reason?: string, delay = 0): void {
  if (!stageLyricsWanted()) return;
  const payload = buildStageLyricDisplayPayload(index);
  const key = stageLyricPreparedKey(payload);
  if (!key || !stageLyricPayloadIsSingleLine(payload) || stageLyricPrewarmCanServePayload(payload)) return;

  const { items } = stageLyricSingleLinePrewarm;
  const wait = Math.max(0, delay);
  const dueAt = stageLyricNowMs() + wait;
  const item = items.get(key) ?? { mesh: null, timer: 0, dueAt: 0 };
  if (item.timer && !isSoonerStageLyricRequest(dueAt, item.dueAt)) return;
  clearTimeout(item.timer);
  items.set(key, item);
  item.dueAt = dueAt;
  item.timer = setTimeout(buildStageLyricSingleLineItem, wait, key, item, payload);
  trimStageLyricSingleLinePrewarmCache();
}

function buildStageLyricSingleLineItem(key: string, item: StageLyricSingleLineItem, payload: StageLyricPayload): void {
  const now = stageLyricNowMs();
  const wait = stageLyricSingleLineBuiltAt + STAGE_LYRIC_LINE_BUILD_PAUSE_MS - now;
  if (wait > 0) {
    item.dueAt = now + wait;
    item.timer = setTimeout(buildStageLyricSingleLineItem, wait, key, item, payload);
    return;
  }
  item.timer = item.dueAt = 0;
  if (!stageLyricsWanted()) {
    clearStageLyricSingleLinePrewarmItem(key);
    return;
  }
  // The slot may have prepared the line meanwhile.
  if (stageLyricPrewarmCanServePayload(payload)) return;
  stageLyricSingleLineBuiltAt = now;
  try {
    item.mesh = buildLyricMesh(payload);
    hidePreparedStageLyricMesh(item.mesh);
  } catch {
    clearStageLyricSingleLinePrewarmItem(key); // the next request begins anew
  }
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

/** Keeps the lines after the shown one ready. May be called in every frame. */
function scheduleStageLyricSingleLineNextPrewarm(currentIndex: number, lyricTime: number, reason?: string): void {
  const now = stageLyricNowMs();
  const looked = currentIndex === stageLyricLookAheadFrom;
  if (!fx.particleLyrics || (looked && now - stageLyricLookAheadAt < STAGE_LYRIC_LOOK_AHEAD_PAUSE_MS)) return;
  stageLyricLookAheadAt = now;
  stageLyricLookAheadFrom = currentIndex;
  stageLyricSingleLineUpcomingIndexes(currentIndex, STAGE_LYRIC_LINES_AHEAD).forEach((index, i) => {
    if (stageLyricSingleLineIndexPrewarmReady(index)) return;
    const delay = stageLyricSingleLinePrewarmDelay(currentIndex, index, lyricTime, i);
    scheduleStageLyricSingleLineCachePrewarm(index, reason, delay);
  });
}

/** Prepares the line to begin with, and those after it. */
function scheduleStageLyricSingleLineBootstrapPrewarm(reason?: string, delay = 0): void {
  const first = fx.particleLyrics ? stageLyricSingleLineBootstrapIndex() : -1;
  if (first < 0) return;
  const wait = Math.max(0, delay);
  const { targetIndex, timer, mesh } = stageLyricPrewarm;
  const covered = targetIndex === first && (timer || mesh);
  if (!covered && !stageLyricSingleLineIndexPrewarmReady(first)) {
    scheduleStageLyricSingleLineCachePrewarm(first, reason, Math.min(wait, 8));
  }
  stageLyricSingleLineUpcomingIndexes(first, STAGE_LYRIC_LINES_AHEAD).forEach((index, i) => {
    if (stageLyricSingleLineIndexPrewarmReady(index)) return;
    scheduleStageLyricSingleLineCachePrewarm(index, reason, Math.min(96, wait + 8 + i * 18));
  });
}
