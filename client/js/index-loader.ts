// The program's entry: reads every module in start-up order and runs them as one script that shares one scope.

{
  // The order fixes when each module's start-up code runs. A module's source is one file or one folder of this name.
  const MODULES = [
    'js/modules/00-state/00-core-stores',
    'js/modules/00-state/01-perf-render-state',
    'js/modules/00-state/02-preferences-ui-modes',
    'js/modules/00-state/03-beat-dj-state',
    'js/modules/00-state/04-fx-defaults',
    'js/modules/00-state/05-packaged-fx-archive',
    'js/modules/00-state/06-fx-runtime-layout',
    'js/modules/00-state/07-ui-playback-runtime',
    'js/modules/00-state/08-desktop-render-power',
    'js/modules/00-state/09-performance-probe',
    'js/modules/00-state/10-frame-scheduler',
    'js/modules/00-state/11-system-memory-controls',
    'js/modules/01-scene/00-renderer-quality',
    'js/modules/01-scene/01-orbit-free-camera',
    'js/modules/01-scene/02-beat-camera-runtime',
    'js/modules/01-scene/03-focus-cinema-camera',
    'js/modules/01-scene/04-bottom-controls-cursor',
    'js/modules/02-visual/00-pointer-cover-particles',
    'js/modules/02-visual/01-float-skull-backcover',
    'js/modules/02-visual/02-lyrics-state-layout',
    'js/modules/02-visual/03-lyrics-star-river',
    'js/modules/02-visual/04-visual-settings-persistence',
    'js/modules/02-visual/05-lyrics-fonts-texture',
    'js/modules/02-visual/06-custom-background-colorlab',
    'js/modules/02-visual/07-lyrics-palette-text-utils',
    'js/modules/02-visual/08-lyrics-display-modes',
    'js/modules/02-visual/09-lyrics-payloads',
    'js/modules/02-visual/10-lyrics-mask-textures',
    'js/modules/02-visual/11-lyrics-shaders',
    'js/modules/02-visual/12-lyrics-row-layers',
    'js/modules/02-visual/13-lyrics-mesh-build',
    'js/modules/02-visual/14-stage-lyrics-rendering',
    'js/modules/02-visual/15-ripples-cover-depth',
    'sonic-halmerisk-preset',
    'sonic-workshop-preset',
    'js/modules/03-beat/00-tempo-worker-cache-prefetch',
    'js/modules/03-beat/01-audio-beat-analysis',
    'js/modules/03-beat/02-podcast-dj-analysis',
    'js/modules/03-beat/03-local-beat-cache-modal',
    'js/modules/03-beat/04-beat-map-runtime',
    'js/modules/03-beat/05-cover-loading-crop',
    'js/modules/03-beat/06-sonic-audio-monitor',
    'js/modules/04-shelf/00-layout-hover',
    'js/modules/04-shelf/01-manager-core',
    'js/modules/04-shelf/02-rebuild-panel-sync',
    'js/modules/04-shelf/03-content-list-manager',
    'js/modules/04-shelf/04-cover-api-helpers',
    'js/modules/04-shelf/05-card-interactions',
    'js/modules/04-shelf/06-keyboard-camera-events',
    'js/modules/05-playback/00-api-quality-output',
    'js/modules/05-playback/01-cover-custom-map',
    'js/modules/05-playback/02-listen-stats',
    'js/modules/05-playback/03-home-discover-weather',
    'js/modules/05-playback/03a-home-dashboard',
    'js/modules/05-playback/04-home-empty-wallpaper',
    'js/modules/05-playback/05-home-actions',
    'js/modules/05-playback/06-track-detail-lyrics-actions',
    'js/modules/05-playback/07-search',
    'js/modules/05-playback/08-audio-graph-controls',
    'js/modules/05-playback/09-queue-snapshot-autoplay',
    'js/modules/05-playback/10-queue-actions',
    'js/modules/05-playback/11-provider-fallback',
    'js/modules/05-playback/12-playback-switch-core',
    'js/modules/05-playback/13-playback-start-audio',
    'js/modules/05-playback/14-player-controls',
    'js/modules/05-playback/15-control-glass-animations',
    'js/modules/05-playback/16-tamsketh-automix-core',
    'js/modules/05-playback/17-tamsketh-timeline-executor',
    'js/modules/05-playback/18-tamsketh-automix-integration',
    'js/modules/06-lyrics/00-lyrics-fetch-parse',
    'js/modules/06-lyrics/01-playlist-panel-shell',
    'js/modules/06-lyrics/02-playlist-detail',
    'js/modules/06-lyrics/03-podcast-playlist-loaders',
    'js/modules/06-lyrics/04-progress-seek',
    'js/modules/06-lyrics/05-upload-dragdrop',
    'js/modules/06-lyrics/06-lyric-timing-offset',
    'js/modules/07-fx/00-preset-archive-data',
    'js/modules/07-fx/01-lyric-color-controls',
    'js/modules/07-fx/02-accent-background-controls',
    'js/modules/07-fx/03-wallpaper-engine-library',
    'js/modules/07-fx/03-cover-picker-fonts',
    'js/modules/07-fx/04-preset-grid-uniforms',
    'js/modules/07-fx/05-fx-panel-performance',
    'js/modules/07-fx/06-hotkeys',
    'js/modules/07-fx/07-bindings-shelf-immersive',
    'js/modules/07-fx/08-cache-storage-settings',
    'js/modules/07-fx/09-console-workspace',
    'js/modules/08-account/00-update-preview',
    'js/modules/08-account/01-login-modal-utils',
    'js/modules/08-account/02-login-status',
    'js/modules/08-account/03-login-modal-flows',
    'js/modules/08-account/04-user-modal-logout',
    'js/modules/08-account/05-startup-login-guide',
    'js/modules/09-idle-toast-libraries',
    'js/modules/10-shell/00-gesture-control',
    'js/modules/10-shell/01-viewport-resize-shortcuts',
    'js/modules/10-shell/02-peek-panels-upload',
    'js/modules/10-shell/03-splash',
    'js/modules/10-shell/04-desktop-overlay-fullscreen',
    'js/modules/10-shell/05-startup-bindings',
    'js/modules/10-shell/06-tv-remote-focus',
    'js/modules/10-shell/07-mobile-android-adapter',
    'js/modules/11-main-loop',
  ];

  // The list stays short however often an error repeats: the 31st entry logged pushes out the
  // first.
  const MAX_RUNTIME_ERRORS = 30;
  // One value for the whole load: all modules carry the same `v`, and a copy cached under an
  // earlier start's address isn't reused.
  const cacheBust = String(Date.now());
  const page = window as any;
  // Must be read now: the browser sets `currentScript` only while the script itself runs, and in a
  // later callback it would be null.
  const loaderScript = document.currentScript!;
  const runtimeErrors: object[] = [];
  // The page gets the same array, not a copy, so it sees later entries too. Change it in place;
  // assigning a new array here would cut that link.
  page.__vorlaneRuntimeErrors = runtimeErrors;

  const logRuntimeError = (entry: object) => {
    runtimeErrors.push(entry);
    if (runtimeErrors.length > MAX_RUNTIME_ERRORS) runtimeErrors.shift();
  };
  // Listens before any library or module runs. An error inside an inserted script doesn't reach
  // the code that inserted it; it arrives here as a window event.
  window.addEventListener('error', event => {
    logRuntimeError({
      message: event.message || event.error?.message || '',
      source: event.filename || '',
      line: event.lineno || 0,
      column: event.colno || 0,
      stack: event.error?.stack || '',
    });
  });
  window.addEventListener('unhandledrejection', event => {
    // A promise can be rejected with anything: an Error gives its message, the text "x" gives "x",
    // and null or undefined gives an empty message.
    const reason = event.reason;
    logRuntimeError({
      message: reason?.message || (reason == null ? '' : String(reason)),
      source: 'unhandledrejection',
      line: 0,
      column: 0,
      stack: reason?.stack || '',
    });
  });

  // Synchronous on purpose: the page must not be parsed to its end before the program runs.
  function readModule(path: string): string {
    const request = new XMLHttpRequest();
    // "js/a.js" becomes "js/a.js?v=…", while a path that already has a query gets "&v=…". The
    // final `false` makes the request block until the answer is there.
    request.open('GET', `${path}${path.includes('?') ? '&' : '?'}v=${cacheBust}`, false);
    // When the network fails, a synchronous `send` throws a DOMException. The catch around the
    // modules relies on that to tell being offline from a bad answer.
    request.send();
    // Status 0 passes, because schemes without HTTP, such as `file:`, report 0 even when the read
    // succeeded.
    if (request.status !== 0 && (request.status < 200 || request.status > 299)) {
      // A plain Error, not a DOMException, so a 404 on a module is thrown on and doesn't lead to
      // the stored modules.
      throw new Error(`Failed to load Vorlane module: ${path} (${request.status})`);
    }
    return request.responseText;
  }

  // An inline script made this way runs as soon as it's inserted, so its globals exist when this
  // returns. A `src` script would load asynchronously and break the order.
  const runInPage = (text: string, label: string) => {
    const script = document.createElement('script');
    // The line break keeps a comment at the end of the text from swallowing the label, which is
    // the name that stack traces and developer tools show.
    script.textContent = `${text}\n//# sourceURL=${label}`;
    loaderScript.after(script);
  };

  // Runs a library in the page's global scope, with no module system to register with.
  function loadVendorAsGlobal(path: string) {
    runInPage(readModule(path), path);
  }

  // Only where the page's own tag failed.
  for (const [name, label, path] of [
    ['THREE', '3D library', 'vendor/three.js'],
    ['gsap', 'Tweening library', 'vendor/gsap.js'],
  ]) {
    // The modules come after this loop, so a library that's missing here is put in place before
    // they run.
    if (page[name]) continue;
    try {
      loadVendorAsGlobal(path);
    } catch (error: any) {
      // Noted but not thrown, so the other library and the modules still get their turn. This
      // catches a failed read; an error while the library runs goes to the window listener.
      runtimeErrors.push({
        message: `${label} fallback failed: ${error?.message || error}`,
        source: 'index-loader',
        stack: error?.stack || '',
      });
    }
  }

  try {
    // All files are read before any of them runs, so one failed read means none start. Joined as
    // one script, they share top-level names, and a function declared in a late module can already
    // be called by an early one. In turn, a syntax error in one stops them all, and two modules
    // can't declare the same `const`.
    runInPage(MODULES.map(path => readModule(`${path}.js`)).join('\n'), 'vorlane-index-modules');
  } catch (error) {
    // Offline. Synchronous reads may pass the service worker by, so it hands over its stored modules as one script.
    if (!(error instanceof DOMException && navigator.serviceWorker?.controller)) throw error;
    // `document.write` puts the tag into the page still being parsed, so the parser waits for it
    // and the script runs before the rest of the page. This holds only while the loader itself
    // runs during parsing.
    document.write('<script src="js/stored-modules.js"></script>');
  }

  // Takes a snapshot of the start and hands it to the desktop host.
  function reportStartupDiag(label: string) {
    try {
      const splash = document.getElementById('splash');
      // What's read through `page` must be a property of window: a top-level `var` or function is
      // one, a `const` or `let` isn't and would read as undefined. The errors are copied, so later
      // entries don't change this report. Lengths are null, not 0, where the list doesn't exist,
      // which tells "not there" from "empty".
      const payload = {
        label,
        runtimeErrors: runtimeErrors.slice(),
        vendorState: { three: typeof page.THREE, gsap: typeof page.gsap },
        bodyClass: document.body.className,
        splashDisplay: splash && getComputedStyle(splash).display,
        loginStatus: page.loginStatus
          ? {
              loggedIn: !!page.loginStatus.loggedIn,
              userId: page.loginStatus.userId,
              nickname: page.loginStatus.nickname,
            }
          : null,
        userPlaylistsLength: page.userPlaylists?.length ?? null,
        neteasePlaylistsLength: page.neteasePlaylists?.length ?? null,
        playlistCatalogLoading: !!page.playlistCatalogSyncState?.loading,
        location: location.href,
      };
      // In a page without the desktop host both optional steps end quietly, and nothing is sent.
      page.desktopWindow?.reportStartupDiag?.(payload);
    } catch (error) {
      // Only a warning: thrown from a timer, the failure would land in the very error list that
      // the report carries.
      console.warn('[Vorlane] Startup diag failed:', error);
    }
  }
  // The third argument reaches the function as its label. The delay counts from here, after the
  // blocking reads and the modules' start-up code, not from the page's opening.
  setTimeout(reportStartupDiag, 4500, 'startup-4s');
  // A second look with the same fields, so that a slow start can be told from one that is stuck.
  setTimeout(reportStartupDiag, 12000, 'startup-12s');
}
