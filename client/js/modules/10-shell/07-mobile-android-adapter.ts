// Fits the player to a phone: in the Android shell, on a compact screen, the root element gets the phone layout's classes,
// the lyrics shrink and stay before the camera, and the Back key leaves what's open. No stored preference changes.

/** The window as the phone layout sees it. `active` and `phone` say that the layout is on. */
var vorlaneMobileViewport = { active: false, phone: false, portrait: false, width: 0, height: 0 };

/** So many presses in a row find something to close. */
const BACK_KEY_ENTRIES = 4;

/** What the phone makes of the user's lyric layout: a factor for the scale, and scene units to add to the offsets. */
type MobileLyricLayout = { active: false } | { active: true; scale: number; x: number; y: number; z: number };

const MOBILE_LYRIC_LAYOUTS = {
  off: { active: false },
  portraitShort: { active: true, scale: 0.44, x: 0, y: 0.62, z: 1.46 },
  portraitTight: { active: true, scale: 0.48, x: 0, y: 0.56, z: 1.34 },
  portrait: { active: true, scale: 0.52, x: 0, y: 0.48, z: 1.34 },
  landscapeNarrow: { active: true, scale: 0.62, x: 0, y: 0.18, z: 1.02 },
  landscape: { active: true, scale: 0.7, x: 0, y: 0.18, z: 1.02 },
} satisfies Record<string, MobileLyricLayout>;

// ---- The viewport ----

/** Also keeps the two style variables up to date that other platforms read. */
function updateVorlaneMobileViewport(): void {
  const root = document.documentElement;
  const width = Math.round(window.visualViewport?.width || innerWidth || root.clientWidth || 0);
  const height = Math.round(window.visualViewport?.height || innerHeight || root.clientHeight || 0);
  const compact = Math.min(width, height) <= 760 || Math.max(width, height) <= 980;
  const phone = isVorlaneAndroidClient() && compact;
  const portrait = height >= width;
  Object.assign(vorlaneMobileViewport, { active: phone, phone, portrait, width, height });
  root.classList.toggle('vorlane-mobile-shell', phone);
  root.classList.toggle('vorlane-mobile-portrait', phone && portrait);
  root.classList.toggle('vorlane-mobile-landscape', phone && !portrait);
  root.style.setProperty('--vorlane-vh', `${(height * 0.01).toFixed(2)}px`);
  root.style.setProperty('--vorlane-mobile-bottom-safe', 'max(10px, env(safe-area-inset-bottom, 0px))');
}

function bindVorlaneMobileViewport(): void {
  const passive = { passive: true };
  window.addEventListener('resize', updateVorlaneMobileViewport, passive);
  window.visualViewport?.addEventListener('resize', updateVorlaneMobileViewport, passive);
  window.visualViewport?.addEventListener('scroll', updateVorlaneMobileViewport, passive);
  const followTurn = () => {
    // The size arrives while the screen still turns.
    setTimeout(updateVorlaneMobileViewport, 80);
    setTimeout(updateVorlaneMobileViewport, 360);
  };
  window.addEventListener('orientationchange', followTurn, passive);
}

// ---- The lyrics ----

/** Asked in every frame. */
function getVorlaneMobileLyricLayout(): MobileLyricLayout {
  const { active, portrait, width, height } = vorlaneMobileViewport;
  if (!active) return MOBILE_LYRIC_LAYOUTS.off;
  const w = Math.max(1, width || innerWidth || 390);
  const h = Math.max(1, height || innerHeight || 780);
  if (!portrait) return w <= 740 ? MOBILE_LYRIC_LAYOUTS.landscapeNarrow : MOBILE_LYRIC_LAYOUTS.landscape;
  if (h <= 700) return MOBILE_LYRIC_LAYOUTS.portraitShort;
  return w <= 380 || h <= 740 ? MOBILE_LYRIC_LAYOUTS.portraitTight : MOBILE_LYRIC_LAYOUTS.portrait;
}

/** Whether the lyrics stay before the camera, whatever the user has chosen. */
function shouldVorlaneMobileLockLyrics(): boolean {
  return vorlaneMobileViewport.active;
}

// ---- The start ----

/** A phone shows the player at once: whatever is left of the splash goes after half a second. */
function runVorlaneMobileFastStartup(): void {
  if (!isVorlaneAndroidClient()) return;
  document.documentElement.classList.add('vorlane-mobile-fast-start');
  setTimeout(() => {
    try {
      endSplashForPhone();
    } catch {} // the player is there all the same
  }, 520);
}

function endSplashForPhone(): void {
  const { classList } = document.body;
  const splash = document.getElementById('splash');
  if (splash && classList.contains('splash-active')) {
    dismissSplash({ instant: true });
    return;
  }
  if (splash) {
    splash.classList.add('hide');
    Object.assign(splash.style, { opacity: '0', pointerEvents: 'none' });
    setTimeout(() => (splash.style.display = 'none'), 260);
  }
  classList.remove('splash-active', 'splash-revealing');
  updateEmptyHomeVisibility({ forceLoad: true });
  classList.add('startup-fast-skip-revealing');
  setTimeout(() => classList.remove('startup-fast-skip-revealing'), 520);
}

// ---- Old sign-ins ----

/**
 * Once an installation, signs the client ids of earlier versions out and forgets them. The request helper calls it ahead
 * of its own clean-up, which would take the ids away unheard.
 */
function resetVorlaneMobileOldAuthOnce(): void {
  if (!isVorlaneAndroidClient()) return;
  const clientIds: string[] = [];
  try {
    if (localStorage.getItem(VORLANE_MOBILE_RESET_MARKER) === '1') return;
    for (const key of VORLANE_OLD_ANDROID_CLIENT_KEYS) {
      const clientId = localStorage.getItem(key);
      if (clientId) clientIds.push(clientId);
      localStorage.removeItem(key);
    }
    for (const key of [PROVIDER_VIP_AUDIT_STORE_KEY, QQ_PLAYBACK_VIP_EVIDENCE_STORE_KEY, LAST_PLAYBACK_STORE_KEY]) {
      localStorage.removeItem(key);
    }
    localStorage.setItem(VORLANE_MOBILE_RESET_MARKER, '1');
  } catch {
    return; // the next start tries again
  }
  for (const clientId of clientIds) {
    for (const path of [
      '/api/logout',
      '/api/qq/logout',
      '/api/kugou/logout',
      '/api/qishui/logout',
      '/api/spotify/logout',
    ]) {
      const headers = { 'X-Vorlane-Client-Id': clientId };
      fetch(vorlaneApiUrl(path), { method: 'POST', headers, keepalive: true }).catch(() => {});
    }
  }
}

// ---- The Back key ----

/**
 * The shell goes back in the page's history: extra entries there catch the key. Browsers pass over entries that nobody's
 * touch has led to, so each touch makes up the full number again.
 */
function bindVorlaneMobileBackKey(): void {
  if (!isVorlaneAndroidClient()) return;
  const entriesLeft = (): number => history.state?.vorlaneBack ?? 0;
  const refill = () => {
    for (let i = entriesLeft() + 1; i <= BACK_KEY_ENTRIES; i++) history.pushState({ vorlaneBack: i }, '');
  };
  window.addEventListener('pointerup', refill, { passive: true, capture: true });
  window.addEventListener('popstate', () => {
    // An earlier press has put the keyboard away, and with it the field.
    const { activeElement } = document;
    if (activeElement !== $input && isTypingTarget(activeElement)) (activeElement as HTMLElement).blur();
    if (leaveLayerByBackKey()) return;
    if (entriesLeft()) history.go(-entriesLeft());
    else showToast('再按一次返回键退出');
  });
}

resetVorlaneMobileOldAuthOnce();
updateVorlaneMobileViewport();
runVorlaneMobileFastStartup();
bindVorlaneMobileViewport();
bindVorlaneMobileBackKey();
