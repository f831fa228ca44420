// Finds what TypeScript can't see in scripts that share one scope: names that nothing uses, and handlers in markup whose
// functions nobody declares. For that, it reads all scripts as one module.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const words = text => text.trim().split(/\s+/);

const exceptions = {
  'hosts, tools and older pages ask for them by name': words(`
    PLAYLIST_PANEL_BATCH_SIZE __vorlaneLyricDisposeStats __vorlaneLyricUploadBudgetStats __vorlaneMainFrameGates
    __vorlanePerf __vorlanePerfSnapshot __vorlanePrepareWallpaperEngineCapture
    __vorlanePrepareWallpaperEngineDesktopPreview __vorlanePrepareWallpaperEngineGlassCapture __vorlaneRenderPerf
    __vorlaneSyncWallpaperEngineCaptureFrameRate __vorlaneWallpaperEngineCaptureDiagnostics
    __vorlaneWallpaperEngineGlassCaptureDiagnostics __vorlaneWallpaperEngineGlassSamplerState
    applyQQPlaybackStatusEvidence closeSourceFallbackNotice compactLyricLineMaskTexture controlSourceProviderTitle
    dualAccountMode finishLyricMaskLayoutBuild floatAlphaTween getPlaybackQualityForSong getSonicAudioMonitorSnapshot
    isSearchPeekRevealPending myPodcastItems normalizeLoginProviderKey normalizePlaybackProvider
    normalizePlaylistProvider playbackLoginProvider playbackRestrictionMessage playlistProviderLabel
    playlistProviderName playlistRenderSeq providerCookieExportLabel queuePanelRenderKey queuePanelRenderLimit
    queueRenderSeq releaseStageLyricRevealHoldsForSuccessor scheduledBeatFlag searchProviderStatus setHomeArt
    splashGlProgram stageLyricShouldHoldOutgoingForReveal storeWallpaperEnginePreparedCaptureStream
    storeWallpaperEnginePreparedGlassCaptureStream upgradeCurrentStageLyricFromPreparedTrack
    uploadFilePickerFocusArmed VisualPresetModule wallpaperEngineGlassCaptureRetryAttempt`),
  'they add to what the browser declares': ['MediaTrackConstraintSet', 'Window'],
};

const files = readdirSync('client', { recursive: true }).filter(path => /^(js|page|sonic-)|^index\.html/.test(path));
const read = type => files.filter(path => path.endsWith(type)).map(path => readFileSync(join('client', path), 'utf8'));
const scripts = read('.ts').join('\n');

const folder = mkdtempSync(join(tmpdir(), 'vorlane-names-'));
const program = join(folder, 'program.ts');
writeFileSync(program, `${scripts}\nexport {};`);
const options = '--ignoreConfig --noEmit --noUnusedLocals --target es2022 --module esnext --moduleResolution bundler';
const compiler = ['node_modules/typescript/bin/tsc', ...options.split(' '), '--types', '', program];
const { stdout } = spawnSync(process.execPath, compiler, { encoding: 'utf8' });
rmSync(folder, { recursive: true });
const unused = [...stdout.matchAll(/TS61(?:33|96): '(.+?)'/g)].map(match => match[1]);
if (!unused.length) throw new Error(`The compiler hasn't even found the exceptions:\n${stdout}`);

// In attributes, and in the texts that scripts make attributes of: 'playQueuedSong(3)'.
const attributes = [...(read('.html').join('') + scripts).matchAll(/[\s`]on[a-z]+="((?:\$\{[^}]*\}|[^"])*)"/g)];
const texts = [...scripts.matchAll(/['"`](?:event\.\w+\(\); )?([a-z]+[A-Z]\w*)\(/g)];
const handlers = attributes.map(match => match[1].replace(/'.*?'/g, '')).join('\n');
const mentioned = new Set([...handlers.match(/[\w$]+/g), ...texts.map(match => match[1])]);
const quoted = new Set(scripts.match(/(?<=')[\w$]+(?=')/g)); // for globalThis[name]

const excepted = Object.values(exceptions).flat();
const isUsed = name => mentioned.has(name) || quoted.has(name) || excepted.includes(name);
const isDeclared = name => new RegExp(`^(async )?function ${name}\\b`, 'm').test(scripts);
const faults = [
  ...unused.filter(name => !isUsed(name)).map(name => `${name}: nothing uses it`),
  ...excepted.filter(name => !unused.includes(name)).map(name => `${name}: needs no exception any more`),
  ...[...handlers.matchAll(/(?<![.\w$])(?!if\b)([\w$]+) ?\(/g)]
    .filter(match => !isDeclared(match[1]))
    .map(match => `${match[1]}: a handler in markup calls it, and nobody declares it`),
];
for (const fault of faults) console.error(fault);
process.exitCode = faults.length ? 1 : 0;
