// Finds what TypeScript can't see in scripts that share one scope: names that nothing uses, and handlers in markup whose
// functions nobody declares. For that, it reads all scripts as one module. Names that only others around the player ask for
// stand in a file of their own, and nothing else may use them.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const outsideNames = 'js/modules/00-state/00-core-stores/10-outside-names.ts';

const words = text => text.trim().split(/\s+/);

/**
 * Only the names are used; each key just gives the reason. An entry has to stay unused: once the
 * compiler no longer reports it, it becomes a fault itself.
 */
const exceptions = {
  'hosts and tools read or call them, where the player keeps them up to date': words(`
    __vorlaneLyricDisposeStats __vorlaneLyricUploadBudgetStats __vorlaneMainFrameGates __vorlanePerf
    __vorlanePerfSnapshot __vorlanePrepareWallpaperEngineCapture __vorlanePrepareWallpaperEngineDesktopPreview
    __vorlanePrepareWallpaperEngineGlassCapture __vorlaneRenderPerf __vorlaneSyncWallpaperEngineCaptureFrameRate
    __vorlaneWallpaperEngineCaptureDiagnostics __vorlaneWallpaperEngineGlassCaptureDiagnostics
    __vorlaneWallpaperEngineGlassSamplerState myPodcastItems scheduledBeatFlag setHomeArt splashGlProgram
    uploadFilePickerFocusArmed wallpaperEngineGlassCaptureRetryAttempt`),
  'the workshop wallpaper uses them': ['WORKSHOP_NO_SONG'],
  'they add to what the browser declares': ['MediaTrackConstraintSet', 'Window'],
};

const files = readdirSync('client', { recursive: true }).filter(path => /^(js|page|sonic-)|^index\.html/.test(path));
const read = type => files.filter(path => path.endsWith(type)).map(path => readFileSync(join('client', path), 'utf8'));
const scripts = read('.ts').join('\n');
const outside = readFileSync(join('client', outsideNames), 'utf8');
/**
 * The outside file stands in `scripts` word for word, so cutting its text out leaves the rest.
 * Comments go too, because a mention there isn't a use. The space after `//` is required so that
 * the slashes in a web address don't count as a comment.
 */
const inside = [...read('.html'), scripts.replace(outside, '')].join('\n').replace(/\/\*\*.*?\*\/|\/\/ .*/g, '');
const forOthers = [...outside.matchAll(/^(?:async )?(?:function|var|const|interface|type) ([\w$]+)/gm)].map(m => m[1]);

const folder = mkdtempSync(join(tmpdir(), 'vorlane-names-'));
const program = join(folder, 'program.ts');
// The empty export makes the joined scripts a module. Without it their top-level names would be
// globals, and the compiler doesn't report those as unused.
writeFileSync(program, `${scripts}\nexport {};`);
const options = '--ignoreConfig --noEmit --noUnusedLocals --target es2022 --module esnext --moduleResolution bundler';
const compiler = ['node_modules/typescript/bin/tsc', ...options.split(' '), '--types', '', program];
/**
 * The exit code isn't looked at: unused names are errors to the compiler, so a run that works ends
 * with one, too.
 */
const { stdout } = spawnSync(process.execPath, compiler, { encoding: 'utf8' });
rmSync(folder, { recursive: true });
const unused = [...stdout.matchAll(/TS61(?:33|96): '(.+?)'/g)].map(match => match[1]);
// The exceptions are unused names themselves, so an empty list means that the compiler never got
// as far as checking.
if (!unused.length) throw new Error(`The compiler hasn't even found the exceptions:\n${stdout}`);

// In attributes, and in the texts that scripts make attributes of: 'playQueuedSong(3)'.
const attributes = [...(read('.html').join('') + scripts).matchAll(/[\s`]on[a-z]+="((?:\$\{[^}]*\}|[^"])*)"/g)];
/**
 * A name counts when a string begins with its call, also after an event call:
 * 'event.stopPropagation(); playQueuedSong(3)' gives playQueuedSong. It needs a capital letter
 * inside, which keeps out plain words such as 'rotate('.
 */
const texts = [...scripts.matchAll(/['"`](?:event\.\w+\(\); )?([a-z]+[A-Z]\w*)\(/g)];
/**
 * Quoted arguments are taken out so that words in them count neither as names nor as calls.
 */
const handlers = attributes.map(match => match[1].replace(/'.*?'/g, '')).join('\n');
const mentioned = new Set([...handlers.match(/[\w$]+/g), ...texts.map(match => match[1])]);
const quoted = new Set(scripts.match(/(?<=')[\w$]+(?=')/g)); // for globalThis[name]

const excepted = Object.values(exceptions).flat();
const isUsed = name => forOthers.includes(name) || mentioned.has(name) || quoted.has(name) || excepted.includes(name);
const isDeclared = name => new RegExp(`^(async )?function ${name}\\b`, 'm').test(scripts);
/**
 * The handler check passes over methods and `if`: in `if (ok) playQueuedSong(3);
 * event.stopPropagation()` only playQueuedSong has to be declared.
 */
const faults = [
  ...forOthers
    .filter(name => new RegExp(`(?<![\\w$.])${name}\\b`).test(inside))
    .map(name => `${name}: stands in ${outsideNames}, and the player uses it itself`),
  ...unused.filter(name => !isUsed(name)).map(name => `${name}: nothing uses it`),
  ...excepted.filter(name => !unused.includes(name)).map(name => `${name}: needs no exception any more`),
  ...[...handlers.matchAll(/(?<![.\w$])(?!if\b)([\w$]+) ?\(/g)]
    .filter(match => !isDeclared(match[1]))
    .map(match => `${match[1]}: a handler in markup calls it, and nobody declares it`),
];
for (const fault of faults) console.error(fault);
process.exitCode = faults.length ? 1 : 0;
