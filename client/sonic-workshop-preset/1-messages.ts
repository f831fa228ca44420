// What the player tells the workshop wallpaper, which runs in a frame of its own. The frame's page is built with this
// file and the next as well, so they use nothing of the player but `2-numbers-and-colours`.

/** 512 levels 0..1, the lowest frequency first. */
type WorkshopAudioFrame = number[];

/** Colours are "#rrggbb". */
interface WorkshopMediaState {
  /** Empty without a song, as the artist. */
  title: string;
  artist: string;
  /** The cover's address, or empty. */
  thumbnail: string;
  primaryColor: string;
  /** For text on the player card. */
  textColor: string;
  isPlaying: boolean;
  /** Seconds, as the duration; 0 when unknown. */
  position: number;
  duration: number;
}

/** Without a song. */
const WORKSHOP_NO_SONG: WorkshopMediaState = {
  title: '',
  artist: '',
  thumbnail: '',
  primaryColor: '',
  textColor: '',
  isPlaying: false,
  position: 0,
  duration: 0,
};

/** The eight colours of a theme, from the ground up. */
const WORKSHOP_THEME_COLOR_KEYS = [
  'uBaseColor1',
  'uBaseColor2',
  'uCoolCore',
  'uCoolEdge',
  'uWarmCore',
  'uWarmEdge',
  'uRippleColor',
  'uPeakColor',
] as const;

type WorkshopThemeColors = Record<(typeof WORKSHOP_THEME_COLOR_KEYS)[number], string>;

interface WorkshopCustomTheme extends WorkshopThemeColors {
  name: string;
  id: string;
  __primaryColor: string;
  uGlowIntensity: number;
}

type WorkshopProperties = typeof WORKSHOP_DEFAULT_PROPERTIES;

const WORKSHOP_DEFAULT_PROPERTIES = {
  /** Red, green and blue 0..1, with blanks between them. */
  schemecolor: '0.3333333333333333 0.0196078431372549 0.3333333333333333',
  theme: 'coral-mirage',
  vorlaneCustomTheme: null as WorkshopCustomTheme | null,
  themeCycleInterval: 50,
  peakColorEnabled: true,
  peakColorIntensity: 0.62,
  gridSize: 320,
  audioIntensity: 1.15,
  responseRange: 1.3,
  pulseEnabled: true,
  pulseSensitivity: 0.05,
  pulseCooldown: 0,
  meteorEnabled: true,
  meteorSensitivity: 0.3,
  meteorCooldown: 60,
  meteorClickEnabled: true,
  idleWaveEnabled: true,
  idleWaveDebounce: 1,
  idleWaveFadeDuration: 1,
  cameraDistance: 80,
  autoRotateEnabled: true,
  autoRotateSpeed: 7,
  cameraAngleX: 150,
  cameraAngleY: 30,
  showPlayerController: false,
  showAlbumCover: true,
  controllerSize: 'large',
  controllerX: 2,
  controllerY: 3,
};

/** One of these to the frame; the frame itself only says that it's ready. */
interface WorkshopPayloads {
  'vorlane-sonic-workshop-audio': { samples: WorkshopAudioFrame };
  'vorlane-sonic-workshop-media': { media: WorkshopMediaState };
  'vorlane-sonic-workshop-properties': { properties: WorkshopProperties };
}

const WORKSHOP_READY_MESSAGE = 'vorlane-sonic-workshop-ready';
