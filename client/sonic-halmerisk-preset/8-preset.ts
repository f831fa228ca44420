// What the rest of the player knows of the sound terrain.

interface TerrainFrame {
  scene?: THREE.Scene;
  fx?: TerrainSettings;
  /** The visual clock in seconds. */
  time?: number;
  /** How the cover's particles are turned, and whether the user is turning the camera. */
  visualRotation?: THREE.Euler | null;
  visualRotationActive?: boolean;
  /** The spectrum monitor's frame, or bass, mid, treble, beat and energy. */
  audio?: object | null;
}

const NO_TERRAIN_SETTINGS: TerrainSettings = {};

/** Preset 7, the sound terrain. */
var VorlaneSonicHalmerisk = {
  INDEX: SONIC_PRESET_INDEX,

  isActive(settings?: TerrainSettings): boolean {
    return Number(settings?.preset) === SONIC_PRESET_INDEX;
  },

  /** One frame of `dt` seconds. */
  update(dt: number, frame: TerrainFrame): void {
    const settings = frame.fx ?? NO_TERRAIN_SETTINGS;
    const active = this.isActive(settings);
    sonicTerrain.presence += ((active ? 1 : 0) - sonicTerrain.presence) * Math.min(1, dt * (active ? 3 : 2.2));
    if (!active && sonicTerrain.presence < 0.01) {
      if (sonicTerrain.layer) sonicTerrain.layer.root.visible = false;
      return;
    }
    ensureTerrainLayer(frame.scene, settings);
    const { layer } = sonicTerrain;
    if (!layer) return;

    const held = orbit.rotating || frame.visualRotationActive;
    const pace = clampRange(Number(settings.speed) || 1, 0.35, 1.8) * (held ? 0.35 : 1);
    sonicTerrain.autoYaw += dt * 0.003 * groundLevel(settings, 'sonicGroundAutoRotate') * pace;
    applyTerrainLayout(layer.root, settings, frame.visualRotation);

    sonicTerrain.time += dt * (0.45 + 0.017 * groundLevel(settings, 'sonicGroundMotionSpeed'));
    const time = sonicTerrain.time || frame.time || 0;
    readVorlaneAudio(frame.audio, sonicTerrain.audio);
    syncTerrainUniforms(layer, settings, dt, time);
    if (active) updateAudioTriggers(sonicTerrain.audio);
    updateFloatingBlocks(layer, settings, dt, time);
    updateMeteorsAndTrails(layer, dt);
    layer.root.visible = sonicTerrain.presence > 0.02;
  },

  /** Releases all that the terrain holds. */
  clear: clearTerrainLayer,

  onPresetChange(previous: number, next: number, frame?: TerrainFrame): void {
    if (previous === SONIC_PRESET_INDEX && next !== SONIC_PRESET_INDEX) clearTerrainLayer();
    if (next !== SONIC_PRESET_INDEX || !frame?.scene) return;
    clearTerrainLayer();
    ensureTerrainLayer(frame.scene, frame.fx ?? NO_TERRAIN_SETTINGS);
  },

  /** A wave from a point of the field, in its own units. */
  pointerRipple(worldX: number, worldZ: number, strength?: number): void {
    addTerrainRipple(worldX, worldZ, strength || 1.2, false);
  },
};
