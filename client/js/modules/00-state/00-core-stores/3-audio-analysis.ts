// The audio graph's handles, the analysis buffers and what the main loop hears in them.

// The element that plays. Hand-overs and the graph's recovery replace it: always read it through this name.
var audio: HTMLAudioElement | null = null;
var audioCtx: AudioContext | null = null;
var source: AudioNode | null = null;
var audioSourceMedia: HTMLMediaElement | null = null;
var analyser: AnalyserNode | null = null;
var beatAnalyser: AnalyserNode | null = null;
var gainNode: GainNode | null = null;
var analysisSinkNode: GainNode | null = null;
var audioReady = false;
var uiSfxCtx: AudioContext | null = null;
var lastShelfSelectSfxAt = 0;

// Allocated once, refilled in place.
var frequencyData = new Uint8Array(FFT_SIZE / 2);
var timeDomainData = new Uint8Array(FFT_SIZE);
var beatFrequencyData = new Uint8Array(BEAT_FFT_SIZE / 2);
var beatTimeDomainData = new Uint8Array(BEAT_FFT_SIZE);

// This frame's bands as the shaders see them, their envelopes, and the slow peaks that normalise them.
var bass = 0;
var mid = 0;
var treble = 0;
var audioEnergy = 0;
var beatPulse = 0;
var prevEnergy = 0;
var smoothBass = 0;
var smoothMid = 0;
var smoothTreb = 0;
var smoothEnergy = 0;
var bassPeak = 0.12;
var midPeak = 0.1;
var treblePeak = 0.08;
var energyPeak = 0.1;

// The lyrics' glow in sustained loud passages.
var lyricSunEnergy = 0;
var lyricSunTarget = 0;
var lyricSunHold = 0;
var lyricSunAvg = 0;
var lyricSunPeak = 0.55;

// Fades in whole milliseconds. The user changes both durations, whatever their spelling says.
var AUDIO_FADE_IN_MS = readAudioFadePreference().fadeInMs;
var AUDIO_FADE_OUT_MS = readAudioFadePreference().fadeOutMs;
var audioFadeTimer = 0;
var audioElementFadeFrame = 0;
// Raised by each fade; an older one stops.
var audioFadeSerial = 0;
var audioFadeEnvelope = 1;
