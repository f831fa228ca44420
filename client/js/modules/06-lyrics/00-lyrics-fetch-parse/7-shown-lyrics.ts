// What the stage shows: the service's lyrics or the user's own. The shown lines are copies, so that a later change of
// either source leaves them alone. Lyrics that are shown already aren't handed over again.

interface LyricRenderOptions {
  // Keep what the stage shows when it's the same.
  preserveSame?: boolean;
  reason?: StageLyricPrewarmReason;
}

interface PreparedLyricState extends LyricState {
  signature: string;
}

/** Replaces the fetched lyrics; shows nothing. */
function setOriginalLyricsState(
  lines?: LyricLine[] | null,
  hasNativeKaraoke = false,
  timingSource?: string,
  translationLines?: LyricLine[] | null,
  translationSource?: string,
): void {
  originalLyricsState = {
    lines: cloneLyricLines(lines),
    hasNativeKaraoke,
    timingSource: timingSource || 'fallback',
    translationLines: cloneLyricLines(translationLines),
    translationSource: translationSource || 'none',
  };
}

function setShownLyricsState(state: LyricState): void {
  lyricsLines = cloneLyricLines(state.lines);
  lyricsHasNativeKaraoke = state.hasNativeKaraoke;
  lyricsTimingSource = state.timingSource;
  lyricsTranslationLines = cloneLyricLines(state.translationLines);
  lyricsTranslationSource = state.translationSource;
}

function applyLyricsState(
  lines: LyricLine[] = [],
  hasNativeKaraoke = false,
  timingSource = '',
  translationLines: LyricLine[] = [],
  translationSource = '',
  renderOptions?: LyricRenderOptions,
): void {
  const state = { lines, hasNativeKaraoke, timingSource, translationLines, translationSource };
  const prepared = preparedLyricStateForApply(state);
  if (!skipSameLyricStateRender(prepared, renderOptions)) {
    setShownLyricsState(prepared);
    renderLyrics(renderOptions);
  }
  updateCustomLyricControls();
}

function preparedLyricStateForApply(state: LyricState): PreparedLyricState {
  const lines = state.lines.length ? state.lines : withLyricFallback([]);
  const prepared = {
    ...state,
    lines,
    timingSource: lines[0]?.fallback ? 'fallback' : state.timingSource || 'fallback',
    translationSource: state.translationSource || (state.translationLines.length ? 'translation' : 'none'),
  };
  return { ...prepared, signature: lyricStateRenderSignature(prepared) };
}

function skipSameLyricStateRender(
  prepared: PreparedLyricState,
  renderOptions?: LyricRenderOptions,
  reason: StageLyricPrewarmReason = 'same-lyrics-state',
): boolean {
  if (!renderOptions?.preserveSame || prepared.signature !== currentAppliedLyricRenderSignature()) return false;
  markStageLyricsPlaybackResume(renderOptions.reason || reason);
  return true;
}

function applyOriginalLyricsState(renderOptions?: LyricRenderOptions): void {
  lyricSourceMode = 'original';
  const { lines, hasNativeKaraoke, timingSource, translationLines, translationSource } = originalLyricsState;
  applyLyricsState(lines, hasNativeKaraoke, timingSource, translationLines, translationSource, renderOptions);
}

/** The user's choice for the song; without one, their own lyrics step in where the service has none. */
function preferredLyricSourceForSong(song?: Song | null): 'custom' | 'original' {
  if (!hasCustomLyricForSong(song)) return 'original';
  const chosen = customLyricPrefs[songCustomCoverKey(song)];
  return chosen ?? (originalLyricsState.timingSource === 'fallback' ? 'custom' : 'original');
}

/** Shows the service's lyrics or the user's own, as chosen for the current song. */
function applyPreferredLyricsForCurrent(silent = true): void {
  const song = currentCoverSong();
  const renderOptions: LyricRenderOptions = { preserveSame: true, reason: 'applyPreferredLyricsForCurrent' };
  if (preferredLyricSourceForSong(song) === 'custom' && applyCustomLyricState(song, silent, renderOptions)) return;
  applyOriginalLyricsState(renderOptions);
}

// ---- Signatures: equal for lyrics that look the same ----

function currentAppliedLyricRenderSignature(): string {
  return lyricStateRenderSignature({
    lines: lyricsLines,
    hasNativeKaraoke: lyricsHasNativeKaraoke,
    timingSource: lyricsTimingSource,
    translationLines: lyricsTranslationLines,
    translationSource: lyricsTranslationSource,
  });
}

function lyricStateRenderSignature(state: LyricState): string {
  return [
    songCustomCoverKey(currentCoverSong()),
    lyricSourceMode,
    state.hasNativeKaraoke ? '1' : '0',
    state.timingSource,
    state.translationSource,
    lyricLinesSignature(state.lines),
    lyricLinesSignature(state.translationLines),
  ].join('\u001d');
}

function lyricLinesSignature(lines: LyricLine[]): string {
  return lines.map(lyricLineSignaturePart).join('\u001e');
}

function lyricLineSignaturePart(line: LyricLine): string {
  const ms = (seconds = 0) => Math.round(seconds * 1000);
  const first = line.words?.[0];
  const last = line.words?.at(-1);
  return [
    ms(line.t),
    ms(line.duration),
    line.text,
    line.fallback ? '1' : '0',
    line.source,
    line.words?.length ?? 0,
    ms(first?.t),
    ms(first?.d),
    ms(last?.t),
    ms(last?.d),
    line.translation,
  ].join('\u001f');
}

// ---- Hand-over to the stage, which draws the lines frame by frame ----

function renderLyrics(options?: LyricRenderOptions | null): void {
  const signature = stageLyricRenderSignatureForCurrentState();
  if (options?.preserveSame && stageLyricCanPreserveSameRender(signature)) {
    markStageLyricsPlaybackResume(options.reason || 'preserve-same-lyrics');
    return;
  }
  const titleOnly = lyricsAreFallbackTitleOnly(lyricsLines);
  const reason = titleOnly ? 'renderLyrics-title' : 'renderLyrics';
  const restoring = stageLyricRestoreWarmupSeconds() != null;
  const prewarmReason = restoring ? 'startup-restore-lyrics' : reason;

  invalidateStageLyricPayloadForNewLyrics('renderLyrics');
  if (signature) stageLyrics.renderSignature = signature;
  requestStageLyricWarmup(prewarmReason, titleOnly ? 120 : 900);
  if (restoring) scheduleStageLyricRestorePrewarm(prewarmReason, titleOnly ? 40 : 16);
  else scheduleStageLyricPrewarm(reason, titleOnly ? 56 : 32);
  if (titleOnly) return;
  scheduleStageLyricSingleLineBootstrapPrewarm(prewarmReason, restoring ? 24 : 44);
  if (restoring) scheduleStageLyricFullTrackWarmup('track-ready-fast', 120);
  else scheduleStageLyricFullTrackWarmup('lyrics-ready-preload', 24);
}

/** Each progress tick calls it, for tools that replace it to listen: the stage moves its highlight in its own frames. */
function updateLyricsHighlight(): void {}

/** Switches the stage lyrics on or off; without `force`, the other way. */
function toggleLyricsPanel(force?: boolean): void {
  showStageLyrics(force ?? !fx.particleLyrics, 'toggleLyricsPanel');
  saveLyricLayout({ user: true, reason: 'particleLyrics' });
  showToast(lyricsVisible ? '歌词已开启' : '歌词已关闭');
}

/** For those who switch them along with other things. */
function setParticleLyricsSilently(on: boolean): void {
  showStageLyrics(on, 'setParticleLyricsSilently');
}

function showStageLyrics(on: boolean, reason: StageLyricPrewarmReason): void {
  lyricsVisible = fx.particleLyrics = !!on;
  updateLyricsToggleButton();
  if (!on) {
    clearStageLyrics();
    return;
  }
  createLyricsParticles();
  requestStageLyricWarmup(reason, 150);
  scheduleStageLyricPrewarm(reason, 48);
  scheduleStageLyricFullTrackWarmup('track-ready', 220);
}
