// The one way to the backend: JSON over HTTP, at the page's own origin, or at a remote one for the phone shell's pages.

// Longer than any title, short enough to be compared and drawn by the hundred.
const REPLY_NAME_LIMIT = 400;

interface ApiRequestOptions extends RequestInit {
  /** Bounds the wait for the response head. A request with a signal of its own has no time-out. */
  timeoutMs?: number;
  /** Nobody needs the answer any more once another track starts. */
  forTrack?: boolean;
}

// Origin of the backend for pages that a phone shell serves from the device: whoever deploys them sets it on the page
// before this program loads.
var VORLANE_REMOTE_API_ORIGIN: string = globalThis.VORLANE_REMOTE_API_ORIGIN || '';

/**
 * The parsed body, whatever the HTTP status: errors are told in the body. Fails without a network or a JSON body, as when
 * a hotel's sign-in page answers; the messages are those that `playbackFailureToastText` knows.
 */
async function apiJson(url: string, opts: ApiRequestOptions = {}): Promise<any> {
  const { timeoutMs, forTrack, ...fetchOpts } = opts;
  attachVorlaneApiClientHeaders(url, fetchOpts);
  let timer = 0;
  if (Number(timeoutMs) > 0 && !fetchOpts.signal) {
    const timeout = new AbortController();
    fetchOpts.signal = timeout.signal;
    const reason = new DOMException('Network timeout', 'AbortError');
    timer = window.setTimeout(() => timeout.abort(reason), Number(timeoutMs));
  }
  if (forTrack) {
    const { signal } = trackRequests;
    fetchOpts.signal = fetchOpts.signal ? AbortSignal.any([fetchOpts.signal, signal]) : signal;
  }
  try {
    const response = await fetch(vorlaneApiUrl(url), fetchOpts);
    clearTimeout(timer);
    return await response.json();
  } catch (error) {
    if (error instanceof SyntaxError) throw new SyntaxError('Network answer is no JSON');
    // Each browser has its own words for this, some in the user's language.
    if (error instanceof TypeError) throw new TypeError('Failed to fetch', { cause: error });
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** Why a request has failed, in the user's words where the browser has only its own. */
function requestErrorText(error: unknown, unreachable = '连不上服务，请检查网络后重试'): string {
  const message = (error as Error | undefined)?.message ?? '';
  return /^(Failed to fetch|Network )/.test(message) ? unreachable : message;
}

/** A value in an address. Names that were cut through an emoji would make `encodeURIComponent` fail. */
function urlPart(value: unknown): string {
  return encodeURIComponent(String(value ?? '').toWellFormed());
}

/** The records of a reply's list. Gaps are left out, numbers as names become text, and endless names are cut. */
function replyRecords<T extends object>(list: unknown): T[] {
  const records: Record<string, unknown>[] = Array.isArray(list) ? list.filter(item => item instanceof Object) : [];
  for (const record of records) {
    for (const field of ['name', 'title', 'artist', 'album']) {
      const value = record[field];
      if (typeof value === 'number') record[field] = String(value);
      else if (typeof value === 'string' && value.length > REPLY_NAME_LIMIT) {
        record[field] = `${value.slice(0, REPLY_NAME_LIMIT).toWellFormed()}…`;
      }
    }
  }
  return records as T[];
}

/** Every backend address that the page uses, media and pictures too, passes through here. */
function vorlaneApiUrl(url?: string | null): string {
  const address = String(url ?? '');
  if (!isVorlaneRemoteApiPath(address) || !isVorlaneLocalAndroidRuntime()) return address;
  return (VORLANE_REMOTE_API_ORIGIN || '') + address;
}

function isVorlaneRemoteApiPath(url?: string | null): boolean {
  return url === '/api' || !!url?.startsWith('/api/');
}

/** In the phone's shell, and in any browser on Android. */
function isVorlaneAndroidClient(): boolean {
  const bridge = (window as { vorlaneAndroid?: { getPlatform?(): string } }).vorlaneAndroid;
  return /android/i.test(navigator.userAgent) || /android/i.test(String(bridge?.getPlatform?.()));
}

/** Whether the page comes from the phone itself rather than from the remote backend. */
function isVorlaneLocalAndroidRuntime(): boolean {
  return isVorlaneAndroidClient() && window.location.origin !== VORLANE_REMOTE_API_ORIGIN;
}

// ---- The phone shell's client id: tells the backend's clients apart, since they share no cookies ----

function attachVorlaneApiClientHeaders(url: string, fetchOpts: RequestInit): RequestInit {
  const clientId = isVorlaneRemoteApiPath(url) ? getVorlaneApiClientId() : '';
  if (!clientId) return fetchOpts;
  const { headers = {} } = fetchOpts;
  const given: string[][] =
    headers instanceof Headers ? [...headers] : Array.isArray(headers) ? headers : Object.entries(headers);
  const others = given.filter(([name]) => name.toLowerCase() !== 'x-vorlane-client-id');
  fetchOpts.headers = { ...Object.fromEntries(others), 'X-Vorlane-Client-Id': clientId };
  return fetchOpts;
}

function getVorlaneApiClientId(): string {
  if (!isVorlaneAndroidClient()) return '';
  ensureVorlaneAndroidCleanAuthClient();
  try {
    const stored = localStorage.getItem(VORLANE_ANDROID_CLIENT_ID_STORE_KEY);
    if (stored) return stored;
    const created = `android:${randomVorlaneClientPart()}`;
    localStorage.setItem(VORLANE_ANDROID_CLIENT_ID_STORE_KEY, created);
    return created;
  } catch {
    return `android:volatile:${randomVorlaneClientPart()}`;
  }
}

function randomVorlaneClientPart(): string {
  try {
    const bytes = crypto.getRandomValues(new Uint8Array(16));
    return Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('');
  } catch {
    return Date.now().toString(36) + Math.random().toString(36).slice(2, 14);
  }
}

/** Once an installation, forgets what earlier versions knew of accounts. */
function ensureVorlaneAndroidCleanAuthClient(): void {
  if (!isVorlaneAndroidClient()) return;
  try {
    if (localStorage.getItem(VORLANE_ANDROID_CLEAN_AUTH_MARKER) === '1') return;
    resetVorlaneMobileOldAuthOnce();
    const outdated = [
      ...VORLANE_OLD_ANDROID_CLIENT_ID_KEYS,
      'vorlane-mobile-clean-auth-v5',
      'vorlane-mobile-clean-auth-v6',
      'vorlane-mobile-clean-auth-v7',
      PROVIDER_VIP_AUDIT_STORE_KEY,
      QQ_PLAYBACK_VIP_EVIDENCE_STORE_KEY,
      LAST_PLAYBACK_STORE_KEY,
    ];
    for (const key of outdated) {
      try {
        localStorage.removeItem(key);
      } catch {
        // The others go all the same.
      }
    }
    localStorage.setItem(VORLANE_ANDROID_CLEAN_AUTH_MARKER, '1');
  } catch {
    // Without storage there is nothing to forget.
  }
}
