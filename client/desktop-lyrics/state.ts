// What the lyrics window shows, as the player has told it last. The window draws by itself between two payloads, so the
// record also says when the line's progress and the playback clock were true.

export interface Playback {
  time?: unknown;
  duration?: unknown;
  rate?: unknown;
}

export interface CustomFont {
  id?: unknown;
  family?: unknown;
  /** Comes once: later payloads name the font only. */
  dataUrl?: unknown;
}

/** Any part of it may be missing, and nothing in it is trusted. */
export type LyricsPayload = Partial<Record<keyof typeof state, unknown>> & {
  colors?: Partial<typeof state.colors>;
  customFont?: CustomFont | null;
  motion?: Partial<Record<(typeof motionFields)[number], unknown>>;
  playback?: Playback;
  beatMap?: unknown;
};

export const motionFields = [
  'lyricGlow',
  'lyricGlowBeat',
  'lyricGlowStrength',
  'highBloom',
  'beatGlow',
  'beatPulse',
  'bass',
] as const;

export const defaultFont = 'Inter,"Noto Sans SC","PingFang SC","Microsoft YaHei",Arial,sans-serif';
export const defaultColors = { primary: '#f6fdff', secondary: '#a8f6ff', highlight: '#fff0b8', glow: '#9cffdf' };

export const state = {
  enabled: false,
  text: 'Vorlane',
  // 0..1, and the seconds in which it gets there
  progress: 0,
  progressSpan: 4.8,
  progressReceivedAt: 0,
  playing: false,
  playbackTime: 0,
  playbackDuration: 0,
  playbackRate: 1,
  playbackReceivedAt: 0,

  size: 1,
  opacity: 0.92,
  clickThrough: true,
  // moves with the beat
  cinema: true,
  // shows what is sung in a colour of its own
  highlightFollow: false,
  // 0 sets no limit
  frameRate: 60,

  lyricGlow: true,
  lyricGlowBeat: true,
  lyricGlowStrength: 0.35,
  highBloom: 0,
  beatGlow: 0,
  beatPulse: 0,
  bass: 0,

  feather: 0.055,
  fontFamily: defaultFont,
  customFont: null as CustomFont | null,
  fontWeight: 900,
  letterSpacing: 0,
  lineHeight: 1,
  colors: { ...defaultColors },
  displayColors: { ...defaultColors },
  beatMapKey: '',
};

export const isLocked = () => state.clickThrough !== false;

/** What isn't a finite number becomes the fallback. */
export function clamp(value: unknown, min: number, max: number, fallback = min) {
  const number = Number(value);
  return Math.min(max, Math.max(min, Number.isFinite(number) ? number : fallback));
}

/** Seconds into the track, carried on from the last payload. */
export function currentDesktopPlaybackTime(nowMs: number) {
  let time = Math.max(0, state.playbackTime);
  if (state.playing && state.playbackReceivedAt) {
    time += Math.max(0, nowMs - state.playbackReceivedAt) * 0.001 * clamp(state.playbackRate, 0.25, 4, 1);
  }
  return state.playbackDuration > 0 ? Math.min(time, state.playbackDuration + 0.12) : time;
}

/** How far the line is sung, 0..1, carried on from the last payload. */
export function currentRawProgress() {
  let progress = state.progress;
  if (state.playing && state.progressSpan > 0 && state.progressReceivedAt) {
    progress += Math.max(0, performance.now() - state.progressReceivedAt) / (1000 * state.progressSpan);
  }
  return clamp(progress, 0, 1);
}
