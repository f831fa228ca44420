// The dialog that asks how to analyse a local file without a beat map, runs the analysis and shows how it goes. While
// one runs, the beat chip's texts show here, too.

function openLocalBeatModal(song?: Song | null, audioUrl?: string): void {
  if (immersiveMode) setImmersiveMode(false);
  const chosen = song ?? currentLocalSong;
  localBeatAnalysis.song = chosen;
  localBeatAnalysis.audioUrl = audioUrl || currentAudioAddress();
  localBeatAnalysis.mode = localBeatMapPrefs[chosen?.localKey ?? ''] === 'dj' ? 'dj' : 'mr';
  localBeatAnalysis.active = false;
  setLocalBeatStatus('');
  updateLocalBeatModal();
  openAnimatedModal(document.getElementById('local-beat-modal'));
}

function currentAudioAddress(): string {
  return audio?.currentSrc || audio?.src || '';
}

/** Brings the dialog in line with `localBeatAnalysis`. */
function updateLocalBeatModal(): void {
  const { active, mode } = localBeatAnalysis;
  const song = localBeatAnalysis.song ?? currentLocalSong;
  const isDj = mode === 'dj';
  const cached = (['mr', 'dj'] as const).filter(kind => getLocalBeatEntry(song?.localKey, kind));
  const element = (id: string) => document.getElementById(`local-beat-${id}`)!;
  const setText = (id: string, text: string) => (element(id).textContent = text);

  element('modal').querySelector('.modal')!.classList.toggle('analyzing', active);
  setText('title', song?.name || '本地歌曲');
  setText('sub', cached.map(kind => `${localBeatModeLabel(kind)} 已缓存`).join(' / ') || '选择一种电影视角分析方式');
  setText(
    'desc',
    isDj
      ? '适合 DJ、长混音或鼓点密集的本地音频，会使用更稳定的低频锁拍并进入 DJ 视觉驱动。'
      : '适合普通歌曲和日常播放，会沿用 Vorlane 电影视角的综合节奏分析。',
  );
  for (const kind of ['mr', 'dj']) {
    const chosen = (kind === 'dj') === isDj;
    element(`tab-${kind}`).classList.toggle('active', chosen);
    element(`tab-${kind}`).ariaPressed = String(chosen);
  }
  setText('start-btn', cached.includes(isDj ? 'dj' : 'mr') ? '使用缓存' : '开始分析');
  (element('start-btn') as HTMLButtonElement).disabled = active;
  element('cancel-btn').hidden = !active;
  element('later-btn').hidden = active;
}

/** What isn't work in progress or a failure is a result. */
function setLocalBeatStatus(text: string, tone?: 'warn' | 'fail' | ''): void {
  const status = document.getElementById('local-beat-status');
  if (!status) return;
  status.textContent = text;
  status.classList.toggle('warn', tone === 'warn');
  status.classList.toggle('fail', tone === 'fail');
}

function selectLocalBeatMode(mode: string): void {
  if (localBeatAnalysis.active) return;
  localBeatAnalysis.mode = mode === 'dj' ? 'dj' : 'mr';
  updateLocalBeatModal();
}

/** A running analysis keeps it open. */
function closeLocalBeatModal(): void {
  if (!localBeatAnalysis.active) closeAnimatedModal(document.getElementById('local-beat-modal'));
}

/** Ends the running analysis and leaves the dialog open; without one, closes it. */
function cancelLocalBeatAnalysis(): void {
  if (!localBeatAnalysis.active) {
    closeLocalBeatModal();
    return;
  }
  localBeatAnalysis.active = false;
  localBeatAnalysis.token++;
  beatMapToken++;
  djBeatMapToken++;
  beatMapBusy = false;
  djBeatMapBusy = false;
  cancelBeatAnalysisTimer();
  cancelDjBeatAnalysisTimer();
  hideBeatChip();
  if (localBeatAnalysis.mode === 'dj') setDjModeActive(false, localBeatAnalysis.song);
  setLocalBeatStatus('已取消分析', 'fail');
  updateLocalBeatModal();
}

// ---- The analysis ----

/** Without a mode, the chosen one. A map that is there already is used at once. */
async function startLocalBeatAnalysis(mode?: string): Promise<void> {
  const state = localBeatAnalysis;
  const song = state.song ?? currentLocalSong;
  const audioUrl = state.audioUrl || song?.localUrl || currentAudioAddress();
  const kind = (mode ?? state.mode) === 'dj' ? 'dj' : 'mr';
  if (!song?.localKey || !audioUrl || state.active) return;
  const cached = getLocalBeatEntry(song.localKey, kind);
  if (cached) {
    applyLocalBeatMap(song, kind, cached, true);
    closeLocalBeatModal();
    return;
  }

  state.active = true;
  state.mode = kind;
  const token = ++state.token;
  const isDj = kind === 'dj';
  const label = localBeatModeLabel(kind);
  updateLocalBeatModal();
  setLocalBeatStatus(`${label} 分析准备中...`, 'warn');
  // The track plays on without beats meanwhile.
  setDjModeActive(isDj, song);
  const mapToken = isDj ? ++djBeatMapToken : ++beatMapToken;
  if (isDj) resetDjBeatMapState();
  currentBeatMap = null;
  beatMapNextIdx = 0;
  resetBeatCameraSync(audio?.currentTime ?? 0);
  const durationSec = finiteOr(audio?.duration ?? 0, 0);
  // After a cancel or a track switch the dialog is settled already.
  const superseded = () => token !== state.token || mapToken !== (isDj ? djBeatMapToken : beatMapToken);
  try {
    const map = isDj
      ? await analyzePodcastDjBeats(audioUrl, mapToken, durationSec)
      : await analyzeAudioBeats(audioUrl, durationSec, mapToken, { background: false, song });
    if (superseded()) return;
    if (!map) throw new Error('The analysis found nothing');
    storeLocalBeatEntry(song.localKey, kind, map, song);
    applyLocalBeatMap(song, kind, map);
    state.active = false;
    setLocalBeatStatus(`${label} 分析完成: ${localBeatVisualCount(map)} 个主拍`);
    updateLocalBeatModal();
    showToast(`${label} 本地节奏分析完成`);
    setTimeout(() => {
      if (state.song === song) closeLocalBeatModal();
    }, 900);
  } catch (error) {
    console.warn('[LocalBeatAnalysis]', song.name, error);
    if (superseded()) return;
    state.active = false;
    hideBeatChip();
    if (isDj) setDjModeActive(false, song);
    setLocalBeatStatus('分析失败，请换另一种模式重试', 'fail');
    updateLocalBeatModal();
    showToast('本地节奏分析失败');
  }
}

/** The beats that the user is told of. */
function localBeatVisualCount(map?: BeatMap | null): number {
  return map?.visualBeatCount ?? map?.cameraBeats?.length ?? map?.beats?.length ?? 0;
}
