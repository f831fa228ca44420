// What the rest of the player knows of the workshop wallpaper, preset 8.

interface WorkshopFrame {
  scene?: THREE.Scene;
  fx?: Partial<FxSettings>;
  audio?: WorkshopBands;
}

/** Preset 8, the workshop wallpaper. */
var VorlaneSonicWorkshop = {
  INDEX: SONIC_WORKSHOP_PRESET_INDEX,

  isActive(settings?: Partial<FxSettings> | null): boolean {
    return Number(settings?.preset) === SONIC_WORKSHOP_PRESET_INDEX;
  },

  /** One frame of `dt` seconds. */
  update(dt?: number, frame?: WorkshopFrame): void {
    const active = this.isActive(frame?.fx ?? fx);
    showWorkshopClass(active || sonicWorkshop.opacity > 0.02);
    if (active) ensureWorkshopLayer();
    fadeWorkshopLayer(active ? 1 : 0, Math.max(0.001, dt || 1 / 60));
    if (active) {
      pushWorkshopProperties();
      pushMedia();
      pushAudio(false, frame?.audio);
    } else if (sonicWorkshop.layer && sonicWorkshop.opacity <= 0.01) {
      removeWorkshopLayer();
      showWorkshopClass(false);
    }
  },

  /** Ends the wallpaper at once. */
  clear(): void {
    sonicWorkshop.opacity = 0;
    showWorkshopClass(false);
    removeWorkshopLayer();
  },

  /** Sends the wallpaper its colours and settings, when they have changed or `force` is true. */
  pushProperties(force?: boolean): void {
    pushWorkshopProperties(force === true);
  },

  onPresetChange(previous: unknown, next: unknown, frame?: WorkshopFrame): void {
    if (Number(next) === SONIC_WORKSHOP_PRESET_INDEX) {
      ensureWorkshopLayer();
      returnToWorkshop();
      sonicWorkshop.opacity = Math.max(0.001, sonicWorkshop.opacity);
      showWorkshopClass(true);
      pushWorkshopState(frame?.audio);
    } else if (Number(previous) === SONIC_WORKSHOP_PRESET_INDEX) {
      showWorkshopClass(true); // until it has faded
      leaveWorkshop();
    }
  },
};
