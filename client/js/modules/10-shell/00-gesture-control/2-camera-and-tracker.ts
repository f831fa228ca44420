// Control by one hand in front of the camera: opens and closes the camera and the hand tracker. Both are optional
// libraries, so nothing of them is loaded before the control is switched on.

const CAMERA_PUMP_FILE = 'camera-pump.js';
/** The tracker's own script, and the support files that it asks for by name, lie in this folder. */
const HAND_TRACKER_FOLDER = 'hand-tracker/';
const HAND_TRACKER_FILE = `${HAND_TRACKER_FOLDER}hands.js`;

interface HandLandmark {
  x: number;
  y: number;
  z?: number;
}

interface HandTracker {
  initialize(): Promise<void>;
  setOptions(options: Record<string, number>): void;
  onResults(listener: (result: { multiHandLandmarks?: HandLandmark[][] }) => void): void;
  send(picture: { image: HTMLVideoElement }): Promise<void>;
}

interface CameraPump {
  start(): Promise<void>;
  stop(): void;
}

/** The camera runs and its hand steers the scene. */
var gestureActive = false;
// What the user asked for last, and the start that is under way: there's never more than one.
var gestureWanted = false;
var gestureStart: Promise<void> | null = null;
var handVideo: HTMLVideoElement | null = null;
var handCamera: CameraPump | null = null;
// Stays for the page's life once it has loaded: each new one would take another of the browser's few WebGL contexts.
var handTracker: HandTracker | null = null;

/** Settles when the control runs or has failed. A call during a start joins it. */
function startGestureControl(): Promise<void> {
  gestureWanted = true;
  if (gestureActive) return Promise.resolve();
  gestureStart ??= openGestureControl().finally(() => (gestureStart = null));
  return gestureStart;
}

async function openGestureControl(): Promise<void> {
  showToast('正在加载手势识别…');
  try {
    await loadScriptOnce(RUNTIME_PACKAGE_BASE + CAMERA_PUMP_FILE);
    await loadScriptOnce(RUNTIME_PACKAGE_BASE + HAND_TRACKER_FILE);
    handTracker ??= await createHandTracker();
    if (!gestureWanted) return;
    await openHandCamera(handTracker);
    if (!gestureWanted) return closeHandCamera();
  } catch (error) {
    closeHandCamera();
    if (gestureWanted) failGestureControl(error, '手势启动失败 (需要摄像头权限)');
    return;
  }
  gestureActive = true;
  showHandCanvas();
  showToast('手势已开启: 手掌推开 · 捏合旋转 · 握拳收束');
  showGestureHUD('待命', 0, '把手放进视野');
}

async function createHandTracker(): Promise<HandTracker> {
  const files = await fetchHandTrackerFiles();
  const locateFile = (name: string) => {
    const file = files.get(RUNTIME_PACKAGE_BASE + HAND_TRACKER_FOLDER + name);
    if (!file) throw new Error(`No integrity value for ${name}`);
    return file;
  };
  const tracker: HandTracker = new (window as any).Hands({ locateFile });
  tracker.setOptions({
    maxNumHands: 1,
    modelComplexity: 1,
    minDetectionConfidence: 0.7,
    minTrackingConfidence: 0.7,
  });
  tracker.onResults(({ multiHandLandmarks }) => {
    if (!gestureActive) return;
    const hand = multiHandLandmarks?.[0];
    if (hand) processHandFrame(hand);
    else onHandLost();
  });
  try {
    await tracker.initialize();
  } finally {
    for (const file of files.values()) URL.revokeObjectURL(file);
  }
  return tracker;
}

// The tracker fetches by itself and checks nothing, so it gets copies that have been checked: by package address.
async function fetchHandTrackerFiles(): Promise<Map<string, string>> {
  const folder = RUNTIME_PACKAGE_BASE + HAND_TRACKER_FOLDER;
  const script = RUNTIME_PACKAGE_BASE + HAND_TRACKER_FILE;
  const listed = Object.keys(RUNTIME_PACKAGE_INTEGRITY).filter(src => src.startsWith(folder) && src !== script);
  return new Map(await Promise.all(listed.map(async src => [src, await fetchVerifiedFile(src)] as const)));
}

function openHandCamera(tracker: HandTracker): Promise<void> {
  const video = document.createElement('video');
  video.playsInline = video.muted = true;
  video.style.display = 'none';
  document.body.append(video);
  handVideo = video;
  const camera: CameraPump = new (window as any).cameraPump.CameraPump(video, {
    width: 480,
    height: 360,
    onFrame: () => tracker.send({ image: video }),
    onFailure: (reason: unknown) => {
      if (camera !== handCamera) return;
      stopGestureControl();
      failGestureControl(reason, '摄像头已断开，手势已关闭');
    },
  });
  handCamera = camera;
  return camera.start();
}

function closeHandCamera() {
  handCamera?.stop();
  for (const track of (handVideo?.srcObject as MediaStream | null)?.getTracks() ?? []) track.stop();
  handVideo?.remove();
  handCamera = handVideo = null;
}

function failGestureControl(reason: unknown, message: string) {
  console.warn('Gesture failed:', reason);
  showToast(message);
  fx.cam = 'off';
  syncPreferenceSegment('cam-seg', 'data-cam', 'off');
}

function stopGestureControl() {
  gestureWanted = false;
  if (!gestureActive) return;
  gestureActive = false;
  closeHandCamera();
  pinchState.active = false;
  handLmSmooth = null;
  uniforms.uHandActive.value = uniforms.uGestureGrip.value = 0;
  gestureGrip.value = gestureGrip.target = 0;
  document.getElementById('gesture-hud')?.classList.remove('show');
  handCanvas?.classList.remove('show');
  clearHandCanvas();
}
