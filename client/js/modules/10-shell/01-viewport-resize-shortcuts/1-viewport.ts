// Keeps the main camera and the renderer's drawing buffer in step with the window.

// A window still settles for a moment after a fullscreen switch.
const VIEWPORT_FOLLOW_UPS_MS = [48, 140, 320];

function refreshMainRendererViewport(reason: string) {
  if (camera) {
    camera.aspect = Math.max(1, innerWidth) / Math.max(1, innerHeight);
    camera.updateProjectionMatrix();
  }
  applyRendererPowerMode();
  if (desktopRuntimeState.fullscreen || document.fullscreenElement) {
    requestStageLyricCameraSnap(reason === 'resize' ? 4 : 10);
  }
}

/**
 * Fits camera and renderer to the window now, and again while it settles. Only the reason "resize" changes anything.
 */
function scheduleMainRendererViewportRefresh(reason = 'sync') {
  refreshMainRendererViewport(reason);
  for (const delay of VIEWPORT_FOLLOW_UPS_MS) setTimeout(refreshMainRendererViewport, delay, reason);
}

window.addEventListener('resize', () => {
  scheduleMainRendererViewportRefresh('resize');
  if (orbit.focus.active) aimFocus();
  if (isPlayerFullscreen()) layoutFullscreenDiyZone();
});
