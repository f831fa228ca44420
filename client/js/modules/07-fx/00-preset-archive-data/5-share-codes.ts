// Share codes: an archive as one line of text that goes through any chat. It holds only what differs from the player's
// defaults, and a checksum, so that a damaged code is refused.
//
//   VO ??2 : version . codec letter and payload in base64url . checksum of what stands between ":" and the last "."
//
// The payload is JSON, plain or gzipped: [schema, [mode, values]]. In mode "d" the values are pairs of a member's number
// in USER_FX_SHARE_KEYS and its value, in mode "f" the values of all members.

const USER_FX_SHARE_PREFIX = 'VO ??2';
const USER_FX_SHARE_VERSION = 1;
const USER_FX_SHARE_CODEC_JSON = 'J';
const USER_FX_SHARE_CODEC_GZIP = 'G';
const USER_FX_SHARE_COMPACT_DELTA = 'd';
const USER_FX_SHARE_COMPACT_FULL = 'f';
/** Of the archive in share codes and export files. */
const USER_FX_ARCHIVE_SCHEMA = 1;
const USER_FX_SHARE_CODE_PATTERN = /VO \?\?2:\d+\.[A-Za-z][\w-]+\.[A-Za-z\d]+/;
// Codes come from strangers: the longest has about 6,000 characters, but a short one could unpack without end.
const USER_FX_SHARE_MAX_LENGTH = 64 * 1024;
const USER_FX_SHARE_MAX_PAYLOAD = 1024 * 1024;
const USER_FX_SHARE_LONG_CODE = 12_000;

// ---- Snapshots and their compact form ----

function userFxShareBaselineSnapshot(): FxArchiveSnapshot {
  return normalizeFxArchiveSnapshot(clonePackagedDefaultFxSnapshot())!;
}

function userFxShareValueEqual(a: unknown, b: unknown): boolean {
  if (typeof a !== 'number' && typeof b !== 'number') return a === b;
  return Math.abs(Number(a) - Number(b)) < 0.000001;
}

function compactUserFxArchiveSnapshot(snapshot: unknown): [mode: string, values: unknown[]] | null {
  const data = normalizeFxArchiveSnapshot(snapshot);
  if (!data) return null;
  const baseline = userFxShareBaselineSnapshot();
  const full = USER_FX_SHARE_KEYS.map(key => data[key]);
  const delta = USER_FX_SHARE_KEYS.flatMap((key, i) =>
    userFxShareValueEqual(data[key], baseline[key]) ? [] : [i, data[key]],
  );
  const isShorter = JSON.stringify(delta).length <= JSON.stringify(full).length;
  return isShorter ? [USER_FX_SHARE_COMPACT_DELTA, delta] : [USER_FX_SHARE_COMPACT_FULL, full];
}

function expandUserFxArchiveSnapshot(compact: unknown): FxArchiveSnapshot | null {
  if (!Array.isArray(compact)) return null;
  const [mode, values] = typeof compact[0] === 'string' ? compact : [USER_FX_SHARE_COMPACT_FULL, compact];
  if (!Array.isArray(values)) return null;
  if (mode !== USER_FX_SHARE_COMPACT_DELTA) {
    return normalizeFxArchiveSnapshot(Object.fromEntries(USER_FX_SHARE_KEYS.map((key, i) => [key, values[i]])));
  }
  const data = userFxShareBaselineSnapshot();
  for (let i = 0; i + 1 < values.length; i += 2) {
    const key = USER_FX_SHARE_KEYS[Math.floor(Number(values[i]))];
    if (key) data[key] = values[i + 1];
  }
  return normalizeFxArchiveSnapshot(data);
}

// ---- Codes ----

async function encodeUserFxArchiveShareCode(slot: UserFxArchiveSlot | null): Promise<string> {
  if (!slot?.snapshot) throw new Error('EMPTY_ARCHIVE');
  const compact = compactUserFxArchiveSnapshot(slot.snapshot);
  if (!compact) throw new Error('INVALID_ARCHIVE');
  const text = JSON.stringify([USER_FX_ARCHIVE_SCHEMA, compact]);
  const plain = USER_FX_SHARE_CODEC_JSON + bytesToBase64Url(new TextEncoder().encode(text));
  const zipped = await gzipUserFxShareText(text).catch(() => null);
  const short = zipped ? USER_FX_SHARE_CODEC_GZIP + bytesToBase64Url(zipped) : plain;
  const content = `${USER_FX_SHARE_VERSION}.${short.length < plain.length ? short : plain}`;
  return `${USER_FX_SHARE_PREFIX}:${content}.${userFxShareChecksum(content)}`;
}

/** The first code in the text, or ''. */
function extractUserFxShareCode(text: unknown): string {
  return USER_FX_SHARE_CODE_PATTERN.exec(String(text ?? ''))?.[0] ?? '';
}

function looksLikeUserFxShareCode(text: unknown): boolean {
  return !!extractUserFxShareCode(text);
}

/** A new slot, not yet in the list. The error's message says what's wrong with the code. */
async function decodeUserFxArchiveShareCode(text: unknown): Promise<UserFxArchiveSlot> {
  const code = extractUserFxShareCode(text);
  if (!code || code.length > USER_FX_SHARE_MAX_LENGTH) throw new Error('INVALID_SHARE_CODE');
  const [version, body, checksum] = code.slice(USER_FX_SHARE_PREFIX.length + 1).split('.');
  if (version !== String(USER_FX_SHARE_VERSION)) throw new Error('UNSUPPORTED_SHARE_VERSION');
  if (checksum.toUpperCase() !== userFxShareChecksum(`${version}.${body}`)) throw new Error('BAD_SHARE_CHECKSUM');
  const { schema, name, savedAt, compact } = readUserFxSharePayload(JSON.parse(await unpackUserFxShareBody(body)));
  if (schema !== USER_FX_ARCHIVE_SCHEMA) throw new Error('INVALID_SHARE_PAYLOAD');
  const snapshot = expandUserFxArchiveSnapshot(compact);
  if (!snapshot) throw new Error('INVALID_SHARE_SNAPSHOT');
  const now = Date.now();
  return {
    name: normalizeUserFxArchiveName(name || '短代码存档', userFxArchives.length),
    createdAt: now,
    savedAt: Number(savedAt) || now,
    snapshot,
  };
}

async function unpackUserFxShareBody(body: string): Promise<string> {
  const bytes = base64UrlToBytes(body.slice(1));
  if (body[0] === USER_FX_SHARE_CODEC_GZIP) return gunzipUserFxShareText(bytes);
  if (body[0] === USER_FX_SHARE_CODEC_JSON) return new TextDecoder().decode(bytes);
  throw new Error('UNSUPPORTED_SHARE_CODEC');
}

// Also reads two forms that carry the archive's name; the player itself never writes them.
function readUserFxSharePayload(payload: any): { schema: number; name?: unknown; savedAt?: unknown; compact: unknown } {
  if (!Array.isArray(payload)) {
    return { schema: Number(payload?.s), name: payload?.n, savedAt: payload?.a, compact: payload?.v };
  }
  const schema = Number(payload[0]);
  if (Array.isArray(payload[1])) return { schema, compact: payload[1] };
  return { schema, name: payload[1], compact: payload[2] };
}

/** FNV-1a of 32 bits over the text's UTF-16 units, as seven characters. */
function userFxShareChecksum(text: string): string {
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return (hash >>> 0).toString(36).toUpperCase().padStart(7, '0');
}

function bytesToBase64Url(bytes: Uint8Array): string {
  const binary = Array.from(bytes, byte => String.fromCharCode(byte)).join('');
  return btoa(binary).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

function base64UrlToBytes(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), char => char.charCodeAt(0));
}

/** Null where the browser can't compress. */
async function gzipUserFxShareText(text: string): Promise<Uint8Array | null> {
  if (typeof CompressionStream !== 'function') return null;
  const zipped = new Blob([text]).stream().pipeThrough(new CompressionStream('gzip'));
  return new Uint8Array(await new Response(zipped).arrayBuffer());
}

async function gunzipUserFxShareText(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  if (typeof DecompressionStream !== 'function') throw new Error('NO_DECOMPRESSION_STREAM');
  const reader = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip')).getReader();
  const decoder = new TextDecoder();
  let text = '';
  for (let size = 0; ;) {
    const { done, value } = await reader.read();
    if (done) return text + decoder.decode();
    size += value.length;
    if (size > USER_FX_SHARE_MAX_PAYLOAD) {
      reader.cancel();
      throw new Error('INVALID_SHARE_PAYLOAD');
    }
    text += decoder.decode(value, { stream: true });
  }
}

// ---- The clipboard ----

/** Returns whether the text has got there; a browser that refuses makes it fail. */
async function writeUserFxArchiveClipboard(text: string | Promise<string>): Promise<boolean> {
  const host = getDesktopWindowApi();
  if (host?.copyText && (await host.copyText(await text))?.ok !== false) return true;
  if (!navigator.clipboard?.writeText) return copyTextFromField(await text);
  // Safari takes nothing later than the press itself, but a promise will do.
  if (navigator.vendor.startsWith('Apple')) {
    await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })]);
  } else await navigator.clipboard.writeText(await text);
  return true;
}

/** For pages that aren't served securely, as on the home network: there the browser has no clipboard to offer. */
function copyTextFromField(text: string): boolean {
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; left: -9999px';
  document.body.append(field);
  field.select();
  try {
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    field.remove();
  }
}

async function readUserFxArchiveClipboard(): Promise<string> {
  const host = getDesktopWindowApi();
  if (host?.readText) {
    const answer = await host.readText();
    if (answer?.ok !== false) return answer?.text ?? '';
  }
  return (await navigator.clipboard?.readText?.()) ?? '';
}

// ---- What the user does with codes ----

async function copyUserFxArchiveShareCode(index: number): Promise<void> {
  const slot = userFxArchiveAt(index);
  if (!slot?.snapshot) {
    showToast('空白存档不能复制短码');
    return;
  }
  try {
    const encoding = encodeUserFxArchiveShareCode(slot);
    const isWritten = await writeUserFxArchiveClipboard(encoding);
    const code = await encoding;
    if (isWritten) {
      showToast(code.length > USER_FX_SHARE_LONG_CODE ? '完整短码已复制，配置较长' : '用户存档短码已复制');
    } else {
      prompt(`复制这段 ${USER_FX_SHARE_PREFIX} 短代码`, code);
      showToast('已打开完整短码');
    }
  } catch {
    showToast('短码生成失败');
  }
}

/** Adds the archive of the code in the text. Returns whether there was a sound one. */
async function importUserFxArchiveShareCodeText(text: string): Promise<boolean> {
  try {
    return addImportedUserFxArchiveSlot(await decodeUserFxArchiveShareCode(text), '已导入短码 ');
  } catch (error) {
    const isDamaged = (error as Error).message === 'BAD_SHARE_CHECKSUM';
    showToast(isDamaged ? '短码校验失败，未导入' : '短码无效，未导入');
    return false;
  }
}
