// What the bench runs inside the measured pages. Each function is sent over by itself, so it uses no other.

// Before the page's own scripts: notes the first drawn frame and times each turn of the loop, a function `animate`. In the
// frame of preset 8, it counts the pictures of the pillar field.
export function watchPage() {
  if (window !== top) {
    window.pictures = { count: 0, pillars: 0, width: 0, times: null };
    const { prototype } = WebGL2RenderingContext;
    const { drawElementsInstanced } = prototype;
    prototype.drawElementsInstanced = function (...call) {
      const start = performance.now();
      drawElementsInstanced.apply(this, call);
      const [, corners, , , instances] = call;
      const pillars = (corners * instances) / 18;
      if (pillars < 1000) return; // sparks
      pictures.count++;
      pictures.pillars = pillars;
      pictures.width = this.getParameter(this.VIEWPORT)[2];
      if (!pictures.times) return;
      this.finish();
      pictures.times.push(performance.now() - start);
    };
    return;
  }

  const bench = {
    firstFrame: 0,
    firstDraw: 0,
    costs: [],
    longestTask: 0,
    since: 0,
    reset() {
      bench.costs = [];
      bench.longestTask = 0;
      bench.since = performance.now();
    },
  };
  window.bench = bench;
  const request = window.requestAnimationFrame.bind(window);

  window.requestAnimationFrame = callback =>
    request(time => {
      if (callback.name !== 'animate') return callback(time);
      const start = performance.now();
      callback(time);
      const end = performance.now();
      bench.firstFrame ||= end;
      bench.costs.push(end - start);
    });

  const { prototype } = WebGL2RenderingContext;
  for (const name of ['drawArrays', 'drawElements']) {
    const draw = prototype[name];
    prototype[name] = function (...args) {
      draw.apply(this, args);
      if (this.canvas.parentElement?.id !== 'canvas-container') return;
      // The next frame begins when this one has been handed over.
      request(() => (bench.firstDraw ||= performance.now()));
      prototype[name] = draw;
    };
  }

  new PerformanceObserver(list => {
    for (const { duration } of list.getEntries()) bench.longestTask = Math.max(bench.longestTask, duration);
  }).observe({ entryTypes: ['longtask'] });
}

// Plays a song of the backend's catalogue, or a made-up beat where the player can't play one. Says which.
export async function playMusic() {
  const answer = await fetch('/api/search?keywords=a&limit=20').then(
    response => response.json(),
    () => null,
  );
  if (answer?.songs?.length) {
    playQueue = answer.songs;
    if ((await playQueueAt(0)) === true) return playQueue[currentIdx].name;
  }

  // Eight seconds of a kick on every half second, a chord and some noise, as a mono WAV file.
  const rate = 22050;
  const length = rate * 8;
  const file = new DataView(new ArrayBuffer(44 + length * 2));
  const header = [0x52494646, 36 + length * 2, 0x57415645, 0x666d7420, 16, 0x00010001, rate, rate * 2, 0x00100002];
  header.push(0x64617461, length * 2);
  header.forEach((value, i) => file.setUint32(i * 4, value, ![0, 2, 3, 9].includes(i)));
  for (let i = 0; i < length; i++) {
    const time = i / rate;
    const kick = Math.sin(2 * Math.PI * 60 * (time % 0.5)) * Math.exp(-12 * (time % 0.5));
    const chord = [220, 277, 330].reduce((sum, hz) => sum + Math.sin(2 * Math.PI * hz * time), 0);
    file.setInt16(44 + i * 2, 30000 * (0.6 * kick + 0.08 * chord + 0.1 * (Math.random() - 0.5)), true);
  }
  audio = new Audio(URL.createObjectURL(new Blob([file], { type: 'audio/wav' })));
  audio.loop = true;
  if (!globalThis.initAudio?.()) {
    audioCtx = new AudioContext();
    analyser = new AnalyserNode(audioCtx, { fftSize: FFT_SIZE, smoothingTimeConstant: 0.58 });
    audioCtx.createMediaElementSource(audio).connect(analyser).connect(audioCtx.destination);
  }
  await audio.play();
  playing = true;
  return 'a made-up beat';
}

// Pauses the playing track and presses play again. Gives the milliseconds until it moves and can be heard.
export async function pressPlay() {
  const wait = ms => new Promise(resolve => setTimeout(resolve, ms));
  await togglePlay();
  await wait(500);
  const position = audio.currentTime;
  const pressed = performance.now();
  togglePlay();
  while (audio.currentTime <= position || currentAudioOutputGain() < targetVolume / 10) await wait(4);
  return performance.now() - pressed;
}

// Shows a preset at a resolution of the cover. Gives the cover field's points and the milliseconds that it takes to draw the
// scene, the graphics card's work included, and with preset 8 also its page.
export async function drawScene([preset, resolution]) {
  const wait = ms => new Promise(resolve => setTimeout(resolve, ms));
  const median = times => times.sort((a, b) => a - b)[times.length >> 1];
  setPreset(preset, { silent: true, noSave: true });
  applyCoverParticleResolution(resolution);
  // Long enough for what fades in, from when it's compiled.
  do await wait(1500);
  while (renderer.info.programs.some(program => !program.isReady()));
  const gl = renderer.getContext();
  const pixel = new Uint8Array(4);
  const { render } = renderer;
  const times = Array.from({ length: 9 }, () => {
    const start = performance.now();
    render.call(renderer, scene, camera);
    gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
    return performance.now() - start;
  });
  const drawn = { points: coverParticleGridForResolution(resolution) ** 2, ms: median(times), pillars: 0, width: 0 };
  const pictures = document.querySelector('#sonic-workshop-layer iframe')?.contentWindow.pictures;
  if (!pictures) return drawn;

  // By itself, once it's as fine as it gets.
  await wait(6000);
  renderer.render = () => {};
  pictures.times = [];
  const end = performance.now() + 20_000;
  while (pictures.times.length < 6 && performance.now() < end) await wait(50);
  renderer.render = render;
  const [, ...later] = pictures.times;
  pictures.times = null;
  return { ...drawn, ms: drawn.ms + median(later), pillars: pictures.pillars, width: pictures.width };
}

// Shows a preset and goes back to the first. Gives, for both, the longest task and the longest time from frame to frame in
// milliseconds; and for preset 8 how often its page is drawn, and how soon after the change it was for the last time and
// the page was gone.
export async function visitPreset(preset) {
  const layer = () => document.getElementById('sonic-workshop-layer');
  const change = async (to, ms) => {
    bench.reset();
    const start = performance.now();
    let last = start;
    let gap = 0;
    while (last - start < ms || (to === 0 && layer() && last - start < 15_000)) {
      if (last === start) setPreset(to, { silent: true, noSave: true });
      await new Promise(resolve => requestAnimationFrame(resolve));
      const now = performance.now();
      gap = Math.max(gap, now - last);
      last = now;
    }
    // The browser tells of a task after it.
    await new Promise(resolve => setTimeout(resolve, 100));
    return { gap, task: bench.longestTask };
  };
  const enter = await change(preset, 3000);
  const pictures = layer()?.querySelector('iframe').contentWindow.pictures;
  if (!pictures) return { enter, leave: await change(0, 1500) };

  const before = pictures.count;
  await new Promise(resolve => setTimeout(resolve, 5000));
  const perSecond = (pictures.count - before) / 5;
  const start = performance.now();
  let [count, lastPicture, gone] = [pictures.count, 0, 0];
  const watch = setInterval(() => {
    const now = performance.now() - start;
    if (pictures.count > count) [count, lastPicture] = [pictures.count, now];
    if (!layer()) gone ||= now;
  }, 10);
  const leave = await change(0, 1500);
  clearInterval(watch);
  return { enter, leave, perSecond, lastPicture, gone: gone || Infinity };
}

// Switches on all that adds to a frame, and opens a playlist on the shelf.
export async function switchAllOn() {
  const looks = ['cinema', 'floatLayer', 'bloom', 'edge', 'backgroundStarRiver', 'sonicAudioMonitorEnabled'];
  const lyrics = ['lyricGlow', 'lyricGlowBeat', 'lyricGlowParticles', 'lyricVerticalFloat'];
  for (const key of [...looks, ...lyrics]) if (!fx[key]) toggleFx(key);
  setLyricDisplayMode('cinema');
  setLyricTranslationMode('multi');
  setShelfMode('stage');
  const isPlaylist = ({ mesh }) => mesh.userData.action?.kind === 'loadPlaylist';
  while (!shelfManager.getCards().some(isPlaylist)) await new Promise(resolve => setTimeout(resolve, 200));
  openShelfCard(shelfManager.getCards().find(isPlaylist).index);
}

// Plays a song by its name, and marks the beginning and the end of each step in which its lyrics are built. They grow with
// each frame, and a machine without a graphics card draws few: here frames come from a timer, and one in 30 is drawn.
export async function playLyrics(name) {
  window.requestAnimationFrame = callback => setTimeout(() => callback(performance.now()), 16);
  window.cancelAnimationFrame = clearTimeout;
  const draw = renderer.render;
  let frame = 0;
  renderer.render = (...scene) => {
    if (frame++ % 30 === 0) draw.apply(renderer, scene);
  };
  const steps = [
    'prepareStageLyricLine',
    'runStageLyricCooperativePrewarm',
    'runStageLyricResidentBuild',
    'runLyricQualityBuildTurn',
    'flushLyricDisposeQueue',
    'updateStageLyrics3D',
    'tickStageLyricIntro',
    'showDueStageLyric',
  ];
  for (const step of steps) {
    const run = window[step];
    window[step] = (...args) => {
      performance.mark(`begin ${step}`);
      try {
        return run(...args);
      } finally {
        performance.mark(`end ${step}`);
      }
    };
  }
  const answer = await fetch(`/api/search?keywords=${encodeURIComponent(name)}&limit=5`);
  playQueue = (await answer.json()).songs;
  await playQueueAt(0);
}

// Runs so many frames as fast as they go, by a clock of their own at 60 a second. Only one a second is drawn, as
// drawing leaves nothing behind that the other frames don't. The page is of no other use afterwards.
export async function runFrames(count) {
  const request = window.requestAnimationFrame;
  const draw = renderer.render;
  let now = performance.now();
  let frame = 0;
  let lastId = 2 ** 31;
  let waiting = new Map();
  window.requestAnimationFrame = callback => {
    waiting.set(++lastId, callback);
    return lastId;
  };
  window.cancelAnimationFrame = id => waiting.delete(id);
  // The loop's outstanding request still comes from the browser.
  await new Promise(resolve => request(() => request(resolve)));

  performance.now = () => now;
  renderer.render = (...scene) => {
    if (frame % 60 === 0) draw.apply(renderer, scene);
  };
  for (; frame < count; frame++) {
    now += 1000 / 60;
    const due = waiting;
    waiting = new Map();
    for (const callback of due.values()) callback(now);
    // Timers, promises and the sound get their turn.
    if (frame % 60 === 0) await new Promise(resolve => setTimeout(resolve));
  }
}
