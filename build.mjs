// Builds the page into dist/, file by file as client/ lays it out, and the local backend with its hosts into local/.
// `node build.mjs --out DIR` builds both below DIR instead.
import { build, transform } from 'esbuild';
import { createHash } from 'node:crypto';
import { cp, mkdir, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { existsSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(fileURLToPath(import.meta.url));
const outFlag = process.argv.indexOf('--out');
const out = outFlag > 0 ? process.argv[outFlag + 1] : root;
const dist = join(out, 'dist');
const local = join(out, 'local');
const client = join(root, 'client');

const write = async (path, text) => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
};

// Top-level names are the program's own interface, so they stay as written: no bundling, no renaming. Nor is syntax
// minified: calls of an empty function would go, and with them those of the function that takes its place at run time.
const toScript = async (path, define) => {
  const { code } = await transform(await readFile(path, 'utf8'), {
    loader: 'ts',
    target: 'es2022',
    sourcefile: path,
    charset: 'utf8',
    minifyWhitespace: true,
    define,
  });
  return code;
};

// A module is one file, or a folder whose files are joined in the order of their numbers.
const moduleFiles = async path => {
  if (existsSync(`${path}.ts`)) return [`${path}.ts`];
  const names = (await readdir(path)).filter(name => name.endsWith('.ts'));
  names.sort((a, b) => parseInt(a) - parseInt(b));
  const misnamed = names.find((name, i) => i > 0 && !(parseInt(name) > parseInt(names[i - 1])));
  if (misnamed) throw new Error(`${path}: ${misnamed} needs a number of its own, which gives its place in the order`);
  return names.map(name => join(path, name));
};

const loader = await readFile(join(client, 'js/index-loader.ts'), 'utf8');
const modules = [...loader.matchAll(/^ {4}'((?:js\/modules\/|sonic-)[^']+)',$/gm)].map(match => match[1]);

const buildModules = async () => {
  const define = { OPTIONAL_LIBRARIES: JSON.stringify(await buildOptionalLibraries()) };
  await Promise.all(
    modules.map(async name => {
      const files = await moduleFiles(join(client, name));
      await write(join(dist, `${name}.js`), (await Promise.all(files.map(file => toScript(file, define)))).join('\n'));
    }),
  );
};

const buildPage = async () => {
  const index = await readFile(join(client, 'index.html'), 'utf8');
  const names = [...index.matchAll(/<!-- (page\/[\w-]+\.html) -->/g)].map(match => match[1]);
  const fragments = new Map();
  for (const name of names) fragments.set(name, (await readFile(join(client, name), 'utf8')).trim());
  await write(
    join(dist, 'index.html'),
    index.replace(/<!-- (page\/[\w-]+\.html) -->/g, (_, name) => fragments.get(name)),
  );
  await cp(join(client, 'manifest.json'), join(dist, 'manifest.json'));
  await cp(join(client, 'assets'), join(dist, 'assets'), { recursive: true });
  await write(join(dist, 'js/preload-mode.js'), await toScript(join(client, 'js/preload-mode.ts')));
  await write(join(dist, 'js/index-loader.js'), await toScript(join(client, 'js/index-loader.ts')));
};

const bundle = options => build({ bundle: true, minify: true, charset: 'utf8', logLevel: 'warning', ...options });

const asGlobal = (name, contents) =>
  bundle({
    stdin: { contents, resolveDir: root },
    format: 'iife',
    outfile: join(dist, `vendor/${name}.js`),
  });

const buildLibraries = () =>
  Promise.all([
    bundle({
      stdin: { contents: "export * from 'three'", resolveDir: root },
      format: 'iife',
      globalName: 'THREE',
      outfile: join(dist, 'vendor/three.js'),
    }),
    asGlobal('gsap', "import { gsap } from 'gsap'; globalThis.gsap = gsap;"),
  ]);

// Of the hand tracker's package, what browsers with SIMD ask for.
const handTrackerFiles = [
  'hands.js',
  'hands.binarypb',
  'hand_landmark_full.tflite',
  'hands_solution_packed_assets_loader.js',
  'hands_solution_packed_assets.data',
  'hands_solution_simd_wasm_bin.js',
  'hands_solution_simd_wasm_bin.wasm',
];

// What the page loads only when it's wanted. Gives the folder's address and the digest of each file in it, by address.
const buildOptionalLibraries = async () => {
  const files = {};
  for (const name of handTrackerFiles) {
    files[`hand-tracker/${name}`] = await readFile(join(root, 'node_modules/@mediapipe/hands', name));
  }
  const programs = await Promise.all([
    bundle({
      entryPoints: [join(client, 'optional/camera-pump.ts')],
      format: 'iife',
      globalName: 'cameraPump',
      write: false,
    }),
    // Runs on the processor alone: that runtime is half as large. What the library needs in Node instead is kept out by
    // the overrides in package.json.
    bundle({
      entryPoints: [join(client, 'optional/depth-model-runner.ts')],
      format: 'esm',
      alias: { 'onnxruntime-web/webgpu': 'onnxruntime-web/wasm' },
      write: false,
    }),
  ]);
  [files['camera-pump.js'], files['depth-model-runner.js']] = programs.map(
    ({ outputFiles }) => outputFiles[0].contents,
  );
  files['depth-model-runtime.wasm'] = await readFile(
    join(root, 'node_modules/onnxruntime-web/dist/ort-wasm-simd-threaded.wasm'),
  );

  const digests = Object.values(files).map(bytes => createHash('sha384').update(bytes).digest('base64'));
  // The service worker keeps what it has once fetched, so other files need another address.
  const release = createHash('sha256').update(digests.join()).digest('hex').slice(0, 8);
  const base = `vendor/optional/${release}/`;
  const integrity = {};
  for (const [i, name] of Object.keys(files).entries()) {
    await write(join(dist, base, name), files[name]);
    integrity[base + name] = `sha384-${digests[i]}`;
  }
  return { base, integrity };
};

// Some properties have names of their own there: the build adds them.
const oldestSafari = 'safari17.4';

const buildStyles = () =>
  bundle({
    entryPoints: ['index', 'responsive', 'mobile-final'].map(name => join(client, `css/${name}.css`)),
    target: oldestSafari,
    outdir: join(dist, 'css'),
    external: ['*.png', '*.svg', '*.webp'],
  });

// The page in the workshop preset's frame: a plain script that feeds the wallpaper, and the wallpaper itself.
const buildWorkshop = async () => {
  const toScripts = async paths =>
    (await Promise.all(paths.map(path => toScript(join(client, `${path}.ts`))))).join('\n');
  const shared = ['js/modules/00-state/04-fx-defaults/2-numbers-and-colours', 'sonic-workshop-preset/1-messages'];
  await write(
    join(dist, 'workshop/vorlane-bridge.js'),
    await toScripts([...shared, 'sonic-workshop-preset/2-colours', 'workshop/vorlane-bridge']),
  );
  for (const file of ['workshop/vorlane-bridge.html', 'workshop/project.json', 'workshop/preview.gif']) {
    await cp(join(client, file), join(dist, file));
  }
  await bundle({
    entryPoints: { wallpaper: join(client, 'workshop/wallpaper/main.ts') },
    format: 'esm',
    // What it shares with the player has no exports, so it stands before the bundle.
    banner: { js: await toScripts([...shared, 'sonic-halmerisk-preset/2-shader-toolbox']) },
    outdir: join(dist, 'workshop'),
  });
};

// Its script keeps its names and runs as a plain one, so that the program can be called by name, like the player's.
const buildLyricsWindow = async () => {
  const source = join(client, 'desktop-lyrics');
  const target = join(dist, 'desktop-lyrics');
  await bundle({
    entryPoints: { 'desktop-lyrics': join(source, 'index.ts') },
    format: 'esm',
    minify: false,
    minifyWhitespace: true,
    outdir: target,
  });
  await bundle({ entryPoints: [join(source, 'desktop-lyrics.css')], target: oldestSafari, outdir: target });
  await cp(join(source, 'index.html'), join(target, 'index.html'));
};

const buildPrograms = async () => {
  const hosts = (await readdir(join(root, 'hosts'))).filter(name => name.endsWith('.ts') && !name.endsWith('.d.ts'));
  await Promise.all([
    bundle({
      entryPoints: [join(client, 'sw.ts')],
      format: 'iife',
      define: { MODULES: JSON.stringify(modules.map(name => `${name}.js`)) },
      outfile: join(dist, 'sw.js'),
    }),
    bundle({
      entryPoints: [join(client, 'tempo-tracker.ts')],
      format: 'iife',
      outfile: join(dist, 'vendor/tempo-tracker.js'),
    }),
    ...hosts.map(name =>
      bundle({
        entryPoints: [join(root, 'hosts', name)],
        format: 'iife',
        outfile: join(local, 'hosts', `${basename(name, '.ts')}.js`),
      }),
    ),
    bundle({
      entryPoints: { backend: join(root, 'backend/server.ts'), studio: join(root, 'backend/studio.ts') },
      platform: 'node',
      format: 'esm',
      packages: 'external',
      minify: false,
      outdir: local,
      outExtension: { '.js': '.mjs' },
    }),
  ]);
};

// Fills in what the sources leave open. %VERSION% is the one in package.json. %RELEASE% names all that was built: with it
// in the addresses and in the name of their store, an installed player never runs the parts of two builds together.
const fillInRelease = async () => {
  const { version } = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'));
  const digest = createHash('sha256').update(version);
  const openFiles = new Map();
  const paths = (await readdir(dist, { recursive: true })).map(name => join(dist, name)).sort();
  for (const path of paths.filter(path => statSync(path).isFile())) {
    const bytes = await readFile(path);
    digest.update(bytes);
    const text = /\.(html|js)$/.test(path) ? bytes.toString() : '';
    if (/%(VERSION|RELEASE)%/.test(text)) openFiles.set(path, text);
  }
  const release = digest.digest('hex').slice(0, 8);
  for (const [path, text] of openFiles) {
    await write(path, text.replaceAll('%VERSION%', version).replaceAll('%RELEASE%', release));
  }
};

await Promise.all([dist, local].map(folder => rm(folder, { recursive: true, force: true })));
await Promise.all([
  buildModules(),
  buildPage(),
  buildLibraries(),
  buildStyles(),
  buildWorkshop(),
  buildLyricsWindow(),
  buildPrograms(),
]);
await fillInRelease();
