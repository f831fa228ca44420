// The beat maps of podcasts and DJ mixes. Long podcasts are analysed by the backend, whose quick map of the first minutes
// plays until the whole one is there; everything else is downloaded and analysed here. A newer job raises
// `djBeatMapToken`, and older work drops out at its next step.

/** What the backend answers; without `ok` there's an `error` for the log. */
interface PodcastDjBeatMapReply {
  ok?: boolean;
  map?: BeatMap;
  error?: string;
}

/** A longer podcast isn't downloaded for its beats. */
const DJ_MAX_LOCAL_SEC = 3300;
const DJ_INTRO_SEC = 180;
const DJ_START_DELAY_MS = 900;

/** Whether a job's result still counts: for DJ mode as it is, or for one song of it. */
function isDjAnalysisWanted(token: number, songKey?: string): boolean {
  return token === djBeatMapToken && djMode.active && (songKey === undefined || songKey === djMode.songKey);
}

function isRemoteAudio(audioUrl: string): boolean {
  return /^https?:\/\//i.test(audioUrl);
}

function needsBackendDjMap(audioUrl: string, durationSec: number): boolean {
  return isRemoteAudio(audioUrl) && !(durationSec > 0 && durationSec <= DJ_MAX_LOCAL_SEC);
}

/** For a podcast that has just started without a known map. `audioUrl` is the stream's own address. */
function schedulePodcastDjAnalysis(songKey: string, audioUrl: string, token: number, durationSec: number): void {
  cancelDjBeatAnalysisTimer();
  if (!songKey || !audioUrl) return;
  const isDue = () => isDjAnalysisWanted(token, songKey) && !djBeatMapCache[songKey];
  const startLater = () => {
    djBeatAnalysisTimer = window.setTimeout(() => {
      djBeatAnalysisTimer = 0;
      if (isDue()) scheduleAnalysisTask(start, 900);
    }, DJ_START_DELAY_MS);
  };
  const start = () => {
    if (!isDue()) return;
    if (djBeatMapBusy) {
      startLater();
      return;
    }
    if (needsBackendDjMap(audioUrl, durationSec)) void prepareDjIntro(songKey, audioUrl, token, durationSec);
    void prepareDjMap(songKey, audioUrl, token, durationSec);
  };
  startLater();
}

async function prepareDjIntro(songKey: string, audioUrl: string, token: number, durationSec: number): Promise<void> {
  try {
    const map = await analyzePodcastDjIntroBeats(audioUrl, token, durationSec);
    if (token === djBeatMapToken) smoothPodcastDjIntroHandoff(songKey, map, token);
  } catch (error) {
    console.warn('[PodcastDjIntro]', error);
  }
}

async function prepareDjMap(songKey: string, audioUrl: string, token: number, durationSec: number): Promise<void> {
  const map = await analyzePodcastDjBeats(audioUrl, token, durationSec);
  if (token === djBeatMapToken) smoothPodcastDjMapHandoff(songKey, map, token);
}

// ---- Making maps ----

/** The backend's map of a remote podcast's beginning. */
async function analyzePodcastDjIntroBeats(
  audioUrl: string,
  token: number,
  durationSec?: number,
): Promise<BeatMap | null> {
  if (!isRemoteAudio(audioUrl) || !isDjAnalysisWanted(token)) return null;
  const map = await requestPodcastDjMap(audioUrl, durationSec, DJ_INTRO_SEC);
  return isDjAnalysisWanted(token) && (map?.cameraBeats?.length ?? 0) >= 4 ? map : null;
}

/** A whole track's map; null when that fails, or when the job has become stale. One runs at a time. */
async function analyzePodcastDjBeats(audioUrl: string, token: number, durationSec?: number): Promise<BeatMap | null> {
  djBeatMapBusy = true;
  let map: BeatMap | null = null;
  try {
    map = await makeDjBeatMap(audioUrl, token, durationSec);
  } catch (error) {
    console.warn('[PodcastDjAnalysis]', error);
  } finally {
    djBeatMapBusy = false;
  }
  if (!map) hideBeatChip();
  return map;
}

async function makeDjBeatMap(audioUrl: string, token: number, durationSec?: number): Promise<BeatMap | null> {
  const superseded = () => !isDjAnalysisWanted(token);
  showBeatChip('DJ 离线锁拍…');
  await yieldToIdle(520);
  if (superseded()) return null;
  if (needsBackendDjMap(audioUrl, Number(durationSec))) {
    showBeatChip('DJ 长播客后端锁拍...');
    const request = (signal: AbortSignal) => requestPodcastDjMap(audioUrl, durationSec, 0, signal);
    const map = await requestUntilSuperseded(superseded, request);
    return superseded() ? null : map;
  }
  const address = isRemoteAudio(audioUrl) ? `/api/audio?url=${urlPart(audioUrl)}` : audioUrl;
  const track = await downloadTrack(vorlaneApiUrl(address), superseded, () => showBeatChip('DJ 解码音频…'));
  return track && buildPodcastDjLowOnlyBeatMap(track, token);
}

async function requestPodcastDjMap(
  audioUrl: string,
  durationSec = 0,
  introSec = 0,
  signal?: AbortSignal,
): Promise<BeatMap | null> {
  const duration = Math.max(0, finiteOr(Number(durationSec), 0));
  const query = `url=${urlPart(audioUrl)}&duration=${duration}${introSec ? `&intro=${introSec}` : ''}`;
  const response = await fetch(vorlaneApiUrl(`/api/podcast/dj-beatmap?${query}`), { signal });
  const reply: PodcastDjBeatMapReply | null = await response.json().catch(() => null);
  if (response.ok && reply?.ok === true && reply.map) return reply.map;
  console.warn('[PodcastDjAnalysis]', reply?.error ?? response.status);
  return null;
}

// ---- Handing them over ----

/** Sets how much the camera moves in this track, by how dense its beats are. */
function applyPodcastDjProfileFromMap(map?: BeatMap | null): void {
  if (!map || !djMode.active) return;
  const profile = cinemaTrackProfile;
  profile.density = (map.cameraBeats?.length ?? 0) / Math.max(20, map.duration || 0);
  profile.target = 0.82 + 0.16 * clamp01((profile.density - 1.25) / 1.8);
  profile.scale += (profile.target - profile.scale) * 0.34;
}

/** Makes a whole map current in a calm moment, and keeps it for the next time. */
function smoothPodcastDjMapHandoff(songKey: string, map: BeatMap | null | undefined, token: number): void {
  if (!map) return;
  showBeatChip('DJ 锁拍完成…');
  const apply = () => {
    if (!isDjAnalysisWanted(token, songKey)) return;
    djBeatMapCache[songKey] = map;
    takeOverDjBeatMap(map);
    hideBeatChip();
    showToast(`DJ 离线锁拍完成: ${map.visualBeatCount || 0} 个主拍`);
  };
  scheduleVisualApply(apply, 260, 360);
}

/** The same for the map of a track's beginning, unless the whole one has come first. */
function smoothPodcastDjIntroHandoff(songKey: string, map: BeatMap | null | undefined, token: number): void {
  const hasWholeMap = () => !!currentDjBeatMap && !currentDjBeatMap.partial;
  if (!map?.partial || hasWholeMap()) return;
  const apply = () => {
    if (!isDjAnalysisWanted(token, songKey) || hasWholeMap()) return;
    takeOverDjBeatMap(map);
    showBeatChip('DJ 开头已锁拍，全曲继续分析…');
  };
  scheduleVisualApply(apply, 0, 240);
}

function takeOverDjBeatMap(map: BeatMap): void {
  currentDjBeatMap = map;
  applyPodcastDjProfileFromMap(map);
  syncPodcastDjMapCursor(audio?.currentTime ?? 0, true);
  notifyDesktopLyricsBeatMapReady();
}
