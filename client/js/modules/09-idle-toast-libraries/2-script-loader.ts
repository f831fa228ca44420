// Brings optional libraries into the page while the player runs. Only files with a known digest come in, and each is
// compared with it before anything uses it.

// Filled in by the build.
declare const OPTIONAL_LIBRARIES: { base: string; integrity: Record<string, string> };

/** Where the optional libraries lie. */
const RUNTIME_PACKAGE_BASE = OPTIONAL_LIBRARIES.base;
/** The digest ("sha384-…") of each of their files, by full address. */
const RUNTIME_PACKAGE_INTEGRITY = OPTIONAL_LIBRARIES.integrity;

function expectedIntegrity(src: string): string {
  const integrity = RUNTIME_PACKAGE_INTEGRITY[src];
  if (!integrity) throw new Error(`No integrity value for ${src}`);
  return integrity;
}

/**
 * The script elements in the head are the record of what was asked for, so an address is fetched once, whether it loaded
 * or not.
 */
async function loadScriptOnce(src: string): Promise<void> {
  if ([...document.scripts].some(script => script.getAttribute('src') === src)) return;
  const integrity = expectedIntegrity(src);
  await new Promise((resolve, reject) => {
    const script = document.createElement('script');
    script.async = true;
    script.integrity = integrity;
    script.crossOrigin = 'anonymous';
    script.onload = resolve;
    script.onerror = reject;
    script.src = src;
    document.head.append(script);
  });
}

/** For a library that fetches files by itself: gives a verified copy's address, to be revoked after use. */
async function fetchVerifiedFile(src: string): Promise<string> {
  const response = await fetch(src, { integrity: expectedIntegrity(src) });
  if (!response.ok) throw new Error(`${src} answered ${response.status}`);
  return URL.createObjectURL(await response.blob());
}
