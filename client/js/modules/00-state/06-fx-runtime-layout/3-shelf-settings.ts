// How the playlist shelf reads its settings: always valid, angles in radians.

/** Place and look of the cards. Made anew for each call: not for use in every frame. */
function shelfSettings() {
  const angle =
    fx?.shelfAngleYManual === true
      ? normalizedShelfNumber('shelfAngleY', shelfDefaultAngleForCameraMode(fx.shelfCameraMode))
      : shelfDefaultAngleForCameraMode(fx?.shelfCameraMode);
  return {
    size: normalizedShelfNumber('shelfSize'),
    x: normalizedShelfNumber('shelfOffsetX'),
    y: normalizedShelfNumber('shelfOffsetY'),
    z: normalizedShelfNumber('shelfOffsetZ'),
    angle: (angle * Math.PI) / 180,
    opacity: normalizedShelfNumber('shelfOpacity'),
    bgOpacity: normalizedShelfNumber('shelfBgOpacity'),
    accent: shelfAccentHex(),
  };
}

/** The song list of an opened card. */
function shelfDetailSettings() {
  return {
    x: normalizedShelfNumber('shelfDetailOffsetX'),
    y: normalizedShelfNumber('shelfDetailOffsetY'),
    z: normalizedShelfNumber('shelfDetailOffsetZ'),
    scale: normalizedShelfNumber('shelfDetailScale'),
    rx: (normalizedShelfNumber('shelfDetailAngleX') * Math.PI) / 180,
    ry: (normalizedShelfNumber('shelfDetailAngleY') * Math.PI) / 180,
    rowGap: normalizedShelfNumber('shelfDetailRowGap'),
    openDuration: normalizedShelfNumber('shelfDetailOpenDuration'),
    closeDuration: normalizedShelfNumber('shelfDetailCloseDuration'),
    rowDuration: normalizedShelfNumber('shelfDetailRowDuration'),
    intro: normalizedShelfNumber('shelfDetailIntroStrength'),
    parallax: normalizedShelfNumber('shelfDetailParallax'),
  };
}

/** How the shelf comes and goes. */
function shelfSummonSettings() {
  return {
    openDuration: normalizedShelfNumber('shelfSummonOpenDuration'),
    closeDuration: normalizedShelfNumber('shelfSummonCloseDuration'),
    slide: normalizedShelfNumber('shelfSummonSlide'),
    stagger: normalizedShelfNumber('shelfSummonStagger'),
    scale: normalizedShelfNumber('shelfSummonScale'),
    parallax: normalizedShelfNumber('shelfSummonParallax'),
    cameraEnterSpeed: normalizedShelfNumber('shelfCameraEnterSpeed'),
    cameraExitSpeed: normalizedShelfNumber('shelfCameraExitSpeed'),
  };
}

/** A setting within its range. */
function normalizedShelfNumber(key: FxNumberKey, fallback: number = fxDefaults[key]): number {
  const value = Number(fx?.[key] ?? fallback);
  return fxFields[key].read(Number.isFinite(value) ? value : fallback, fx);
}

/** Whether the user wants the side shelf to stay. */
function shelfAlwaysVisible(): boolean {
  return normalizeShelfPresence(fx?.shelfPresence) === 'always';
}

/** Whether the camera moves for a focus zone; the shelf's own zones can be set to leave it alone. */
function shouldUseShelfDynamicCamera(type: unknown): boolean {
  return !String(type).startsWith('shelf-') || normalizeShelfCameraMode(fx?.shelfCameraMode) !== 'static';
}

function shelfAccentHex(): string {
  return normalizeHexColor(fx?.shelfAccentColor, fxDefaults.shelfAccentColor);
}

/** As colour text, for canvases and markup. */
function shelfAccentRgba(alpha: number): string {
  return rgbCss(hexToRgb(shelfAccentHex()), alpha);
}

/** Gives the side angle back to the camera mode, unless the user has set one and `force` is off. */
function applyShelfCameraDefaultAngle(force?: boolean): void {
  if (!fx) return;
  fx.shelfCameraMode = normalizeShelfCameraMode(fx.shelfCameraMode);
  if (force || fx.shelfAngleYManual !== true) {
    fx.shelfAngleYManual = false;
    fx.shelfAngleY = shelfDefaultAngleForCameraMode(fx.shelfCameraMode);
  } else {
    fx.shelfAngleY = Math.round(clampRange(Number(fx.shelfAngleY) || 0, -30, 30));
  }
}
