// Marks the root element before the first paint, so that the first picture already has the right layout.
{
  const root = document.documentElement.classList;
  try {
    if (/android/i.test(navigator.userAgent)) {
      const portrait = innerHeight >= innerWidth;
      root.add('vorlane-android-preload', 'vorlane-mobile-shell');
      root.add(portrait ? 'vorlane-mobile-portrait' : 'vorlane-mobile-landscape');
      localStorage.removeItem('vorlane-startup-fast-skip-v1');
    } else if (localStorage.getItem('vorlane-startup-fast-skip-v1') === '1') {
      root.add('startup-fast-skip-preload');
    }
    root.add(localStorage.getItem('vorlane-diy-player-mode-v1') === '1' ? 'diy-mode-preload' : 'simple-mode-preload');
  } catch {
    root.add('simple-mode-preload');
  }
}
