// The audio graph's handles, the analysis buffers and what the main loop hears in them.

/** The element that plays. Hand-overs and the graph's recovery replace it: always read it through this name. */
var audio: HTMLAudioElement | null = null;
/** The context of all that's heard of the music; made anew when the browser has closed it. */
var audioCtx: AudioContext | null = null;
/** What feeds `audio` into the graph: its element source, or a stream captured from it. */
var source: AudioNode | null = null;
/** The element that `source` belongs to; another one than `audio` means that the graph is out of date. */
var audioSourceMedia: HTMLMediaElement | null = null;
/** Smoothed, for the scene. */
var analyser: AnalyserNode | null = null;
/** Hardly smoothed, so that a kick shows at once. */
var beatAnalyser: AnalyserNode | null = null;
/** Volume and fades. Null with a captured stream: then `audio.volume` carries them. */
var gainNode: GainNode | null = null;
/** A silent end that keeps a captured stream flowing through the analysers. */
var analysisSinkNode: GainNode | null = null;
/** The graph is built. */
var audioReady = false;
/** For the interface's own sounds, apart from the music. */
var uiSfxCtx: AudioContext | null = null;
/** Ticks of the shelf keep a distance from each other. */
var lastShelfSelectSfxAt = 0;

/** The spectrum of `analyser`, 0..255. Allocated once and refilled in place, as the next three. */
var frequencyData = new Uint8Array(FFT_SIZE / 2);
/** The waveform of `analyser`; 128 is silence. */
var timeDomainData = new Uint8Array(FFT_SIZE);
/** The spectrum of `beatAnalyser`. */
var beatFrequencyData = new Uint8Array(BEAT_FFT_SIZE / 2);
/** The waveform of `beatAnalyser`. */
var beatTimeDomainData = new Uint8Array(BEAT_FFT_SIZE);

/** This frame's low band as the scene shows it: shaped by the preset, times the intensity setting. */
var bass = 0;
/** As `bass`, of the middle band. */
var mid = 0;
/** As `bass`, of the high band. */
var treble = 0;
/** This frame's loudness as the scene shows it. */
var audioEnergy = 0;
/** 0..1: jumps up on a beat and dies away. */
var beatPulse = 0;
/** The loudness of the moments before: what exceeds it is an onset. */
var prevEnergy = 0;
/** The low band by the track's own measure: quick to rise, slow to fall; not shaped by preset or settings. */
var smoothBass = 0;
/** As `smoothBass`, of the middle band. */
var smoothMid = 0;
/** As `smoothBass`, of the high band. */
var smoothTreb = 0;
/** As `smoothBass`, of the whole. */
var smoothEnergy = 0;
/** What counts as full bass in this track: a peak that sinks slowly. So do the next three for their bands. */
var bassPeak = 0.12;
var midPeak = 0.1;
var treblePeak = 0.08;
var energyPeak = 0.1;

/** 0..1: how much the lyrics glow because the passage stays loud and full. */
var lyricSunEnergy = 0;
/** Where `lyricSunEnergy` is going; the next three are the measure of loud in this track. */
var lyricSunTarget = 0;
var lyricSunHold = 0;
var lyricSunAvg = 0;
var lyricSunPeak = 0.55;

/** Whole ms. The user changes it, whatever its spelling says. */
var AUDIO_FADE_IN_MS = readAudioFadePreference().fadeInMs;
/** Whole ms. The user changes it, whatever its spelling says. */
var AUDIO_FADE_OUT_MS = readAudioFadePreference().fadeOutMs;
/** Runs while the gain node fades. */
var audioFadeTimer = 0;
/** The next frame of a fade of `audio.volume`, where there's no gain node. */
var audioElementFadeFrame = 0;
/** Raised by each fade; an older one stops. */
var audioFadeSerial = 0;
/** 0..1: the fade's share of the volume that the user has chosen. */
var audioFadeEnvelope = 1;
