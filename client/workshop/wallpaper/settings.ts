// What the user can set, and what holds until the page has delivered it.
export const startSettings = {
  /** A theme's id, or "cycle". */
  theme: 'nocturnal',
  /** Seconds from theme to theme. */
  themeCycleInterval: 60,
  peakColorEnabled: true,
  peakColorIntensity: 1,
  /** Pillars a side. */
  gridSize: 160,
  audioIntensity: 1,
  responseRange: 1,
  pulseEnabled: true,
  pulseSensitivity: 0.22,
  /** Frames of 1/60 s, as the meteors'. */
  pulseCooldown: 45,
  meteorEnabled: true,
  meteorSensitivity: 0.4,
  meteorCooldown: 180,
  meteorClickEnabled: true,
  idleWaveEnabled: true,
  /** Seconds. */
  idleWaveDebounce: 1,
  idleWaveFadeDuration: 1,
  cameraDistance: 85,
  autoRotateEnabled: false,
  /** Degrees a second. */
  autoRotateSpeed: 10,
  /** Degrees around the field, and above the ground. */
  cameraAngleX: 120,
  cameraAngleY: 25,
  showPlayerController: true,
  showAlbumCover: true,
  controllerSize: 'large',
  /** From the right and from the top, in percent of the window. */
  controllerX: 2,
  controllerY: 3,
};
export type Settings = typeof startSettings;

/** As the page delivers them: each in a box, and any number of them. */
export type Delivery = Record<string, { value?: unknown } | undefined>;
