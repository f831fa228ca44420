// The beat map: one track's analysed rhythm, the keys under which it's kept, and the chip that tells of work on one.

/** What every list of a map holds: a record, or the bare time in seconds. */
type BeatEntry = BeatEvent | number;

/** One beat. Levels and shares lie within 0..1; a missing flag counts as set. */
interface BeatEvent {
  /** Seconds from the track's start. */
  time: number;
  strength?: number;
  /** How sure the analysis is. */
  confidence?: number;
  /** How much the beat moves the picture; without it, as much as its strength. */
  impact?: number;
  /** A main beat: the camera ignores the others. */
  primary?: boolean;
  /** Counts among the beats that the user is told of, and in the track's profile. */
  camera?: boolean;
  /** Makes a pulse. */
  pulse?: boolean;
  /** Its role in the bar, one of `LOCAL_BEAT_COMBOS`. */
  combo?: string;
  /** Shares of its sound: kick drum, drum body, high transient. */
  low?: number;
  body?: number;
  snap?: number;
  mass?: number;
  /** Of the attack. */
  sharpness?: number;
  /** Place in the sequence it came from; packed maps don't keep it. */
  index?: number;
  /** Of a DJ map, with the seconds between two lines of its grid here, and how that grid was found. */
  dj?: boolean;
  step?: number;
  grid?: boolean;
  kickOnly?: boolean;
  /** How clearly the drums rise here; only in maps fresh from the analysis. */
  grooveEvidence?: number;
}

/** Once published, a map is never changed. Maps come from disk and from the backend, too, so any field may be missing. */
interface BeatMap {
  kicks?: number[];
  beats?: BeatEntry[];
  /** What the camera is offered, with the beats that it leaves out. */
  cameraBeats?: BeatEntry[];
  pulseBeats?: BeatEntry[];
  /** Seconds between two beats; 0 when no grid was found. DJ maps have one for each section, too. */
  gridStep?: number;
  sectionSteps?: number[];
  /** `TEMPO_TRACKER_SOURCE`, "local" for the analysis' own onsets, or a DJ analysis. */
  tempoSource?: string;
  /** Seconds. */
  duration?: number;
  visualBeatCount?: number;
  /** Milliseconds since 1970. */
  analyzedAt?: number;
  /** It covers the track's beginning only, up to so many seconds. */
  partial?: boolean;
  partialUntilSec?: number;
}

// ---- Keys ----

/** Empty for a song without any identifier: it gets no map. Stored maps are found by it, so its parts stay as they are. */
function beatMapSongKey(song?: Song | null): string {
  if (!song) return '';
  if (song.type === 'local' && song.localKey) return `local:${song.localKey}`;
  const provider = songProviderKey(song);
  if (provider === 'qq') {
    return `qq:${firstPresent(song.mid, song.songmid, song.id) ?? `${song.name ?? ''}|${song.artist ?? ''}`}`;
  }
  const id = firstPresent<unknown>(song.hash, song.fileHash, song.spotifyId, song.providerSongId, song.id);
  if (id === undefined) return '';
  if (provider === 'netease') return `song:${id}`;
  return `${provider}:${id}:${Math.round(normalizePlaybackDurationSeconds(song.duration || song.dt, 10000))}`;
}

/** False for a map that ends long before its song: it was made of a preview. An unknown length fits. */
function beatMapCoversSong(map: BeatMap, song?: Song | null): boolean {
  return !map.duration || map.duration > 0.8 * longMixDurationFromSong(song);
}

/** The backend keeps both of a local file's maps. */
function localBeatDiskKey(localKey: string | undefined, mode: string): string {
  return localKey ? `local:${localKey}:${mode === 'dj' ? 'dj' : 'mr'}` : '';
}

// ---- The chip ----

/** A running analysis of a local file shows the text in its dialog as well. */
function showBeatChip(text?: string): void {
  if (localBeatAnalysis.active) setLocalBeatStatus(text || '分析中...', 'warn');
  const chip = document.getElementById('beat-chip');
  if (!chip) return;
  document.getElementById('beat-text')!.textContent = text || '分析节奏…';
  chip.classList.add('show');
}

/** Failures of an analysis show only in this. */
function hideBeatChip(): void {
  document.getElementById('beat-chip')?.classList.remove('show');
}
